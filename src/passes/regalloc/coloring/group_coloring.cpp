/*
 * Tries once to colour an interference graph. Groups with known places are pinned first; the
 * others are put in an order and take places from its back. The order comes from taking groups out
 * of the graph one by one, which lets neighbours move from the uncertain lists to the certain
 * stack once their demand fits. A group without a free place goes to eviction, with the spilled
 * set and its file's flag at hand. When HasSpills is true after a run, the caller decides from
 * GainsFromSpills and MayGoOn whether to spill or to colour again with urgent groups.
 */
#include "passes/regalloc/coloring/group_coloring.h"

#include "ir/program/translation_context.h"
#include "passes/regalloc/constant_definitions.h"
#include "passes/regalloc/spill_costs.h"

#include <algorithm>

namespace OXA {

ErrorCode CGroupColoring::Run(const CSparseSet& urgent)
{
    // The graph outlives this object, and OrderGroups takes groups out of it, so a further
    // colouring of the same graph must count the degrees afresh.
    ErrorCode status = graph_.ComputeDegrees();
    Merge(status, places.Resize(graph_.registerCount));
    Merge(status, spilled.Resize(graph_.registerCount));
    Merge(status, graph_.PrepareSearch(std::max(rules_.registers, rules_.extraRegisters)));
    if (Ok(status))
        status = PlaceFixedGroups();
    if (Ok(status))
        status = SpillOverlappedInputs();
    if (Ok(status))
        status = SortGroups();
    if (Ok(status))
        status = OrderGroups();
    if (Ok(status))
        status = Prefer(urgent);
    for (const RegisterSpace space : {RegisterSpace::Ordinary, RegisterSpace::Extra})
        if (Ok(status))
            status = PlaceGroups(space);
    CountPlaces();
    return status;
}

// The payload of the last message may overlap the inputs of the thread. Inputs that are still needed while it
// is written are spilled.
ErrorCode CGroupColoring::SpillOverlappedInputs()
{
    ErrorCode status = ErrorCode::Success;
    if (graph_.lastMessage == CRegisterGroupSet::kNoGroup)
        return status;
    const SRegisterGroup& message = graph_.Group(graph_.lastMessage);
    for (uint32_t reg = message.first; reg < message.End(); ++reg) {
        // Inputs lie at the places of their own numbers, so a place below the base also names the
        // input there. With a base of 5, a message register at place 3 is checked against input 3.
        const uint32_t input = places[reg];
        if (input >= context_.registers.base || !graph_.Interferes(reg, input))
            continue;
        const SRegisterGroup& group = graph_.Group(graph_.GroupOf(input));
        // A group stays in one piece, so one overlapped register spills all of it.
        for (uint32_t i = group.first; i < group.End(); ++i)
            Merge(status, spilled.Set(i));
        spillsOrdinary = true;
    }
    return status;
}

void CGroupColoring::CountPlaces()
{
    // The payload counts even if no group lies in it. With a base of 2 and a last group of 4
    // registers at place 10, the result is 14.
    registersUsed = context_.registers.base;
    for (uint32_t i = 0; i < graph_.GroupCount(); ++i)
        if (const SRegisterGroup& group = graph_.Group(i); group.count != 0 &&
                                                           group.space == RegisterSpace::Ordinary &&
                                                           places.Get(group.first) != unplaced_)
            registersUsed = std::max(registersUsed, places.Get(group.first) + group.count);
}

ErrorCode CGroupColoring::PlaceFixedGroups()
{
    const uint32_t base = context_.registers.base;
    // The larger limit lies behind both files, so it can't be mistaken for a place in either:
    // limits of 128 and 16 give 128.
    unplaced_ = std::max(rules_.registers, rules_.extraRegisters);
    std::ranges::fill(places, unplaced_);
    if (base > rules_.registers)
        return Refused();
    for (uint32_t reg = 0; reg < std::min(base, places.Size()); ++reg)
        places[reg] = reg;
    PlaceLastMessage(graph_, {.limit = rules_.registers, .places = places});

    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < graph_.GroupCount(); ++i) {
        const SRegisterGroup& group = graph_.Group(i);
        if (group.count == 0 || places[group.first] == unplaced_)
            continue;
        // The group begins in the thread's payload, and the rest of it would have to lie behind that.
        if (places[group.End() - 1] == unplaced_)
            return Refused();
        // Pinned groups stay out of the order and out of the urgent ones, and eviction is told of
        // them.
        Merge(status, fixed_.Insert(i));
    }
    return status;
}

void CGroupColoring::AddToList(uint32_t group)
{
    constexpr uint32_t kNone = CRegisterGroupSet::kNoGroup;
    const uint32_t demand = Demand(graph_.Group(group));
    uint32_t& first = firstUncertain_[demand];
    // New groups go to the front of their list. The link keeps the demand it was filed under,
    // since the group's degree may change before it is unlinked.
    links_[group] = {kNone, first, demand};
    if (first != kNone)
        links_[first].previous = group;
    first = group;
    leastDemand_ = std::min(leastDemand_, demand);
}

void CGroupColoring::RemoveFromList(uint32_t group)
{
    constexpr uint32_t kNone = CRegisterGroupSet::kNoGroup;
    // By now the degree may have dropped, so the list head must be looked up by the stored demand;
    // a fresh one could name the wrong list.
    const Link link = links_[group];
    (link.previous == kNone ? firstUncertain_[link.demand] : links_[link.previous].next) = link.next;
    if (link.next != kNone)
        links_[link.next].previous = link.previous;
}

uint32_t CGroupColoring::FindLeastDemand()
{
    // The search goes on from where it last stopped. That is enough because AddToList moves the
    // mark back whenever it files a group with less demand.
    while (leastDemand_ < firstUncertain_.Size() &&
           firstUncertain_[leastDemand_] == CRegisterGroupSet::kNoGroup)
        ++leastDemand_;
    return firstUncertain_.Size() == leastDemand_ ? CRegisterGroupSet::kNoGroup
                                                  : firstUncertain_[leastDemand_];
}

ErrorCode CGroupColoring::SortGroups()
{
    uint32_t mostDemand = 0;
    for (uint32_t i = 0; i < graph_.GroupCount(); ++i)
        mostDemand = std::max(mostDemand, Demand(graph_.Group(i)));
    ErrorCode status = links_.Resize(graph_.GroupCount());
    Merge(status, firstUncertain_.Resize(mostDemand + 1));
    std::ranges::fill(firstUncertain_, CRegisterGroupSet::kNoGroup);
    leastDemand_ = mostDemand;
    // Both the lists and the certain stack give out what came last, so going backwards lets groups
    // with low numbers leave first.
    for (uint32_t i = graph_.GroupCount(); i-- > 0 && Ok(status);) {
        SRegisterGroup& group = graph_.Group(i);
        group.savedDegree = group.degree;
        if (group.count == 0 || fixed_.Contains(i))
            continue;
        // Two registers, a degree of 5 and an alignment make a demand of 2 + 5 + 1 = 8: certain
        // with a limit of 8, uncertain with 7.
        if (IsCertain(i)) {
            Merge(status, certain_.PushBack(i));
        } else {
            Merge(status, uncertain_.Insert(i));
            AddToList(i);
        }
    }
    return status;
}

// Groups that find a place whatever their neighbours get choose last, so that the others needn't count them.
// When there is none, the one with the least demand comes next, for it may still be lucky.
ErrorCode CGroupColoring::OrderGroups()
{
    ErrorCode status = ErrorCode::Success;
    while (Ok(status)) {
        uint32_t group = CRegisterGroupSet::kNoGroup;
        if (!certain_.Empty()) {
            group = certain_.PopBack();
        } else {
            group = FindLeastDemand();
            if (group == CRegisterGroupSet::kNoGroup)
                break;
            RemoveFromList(group);
            uncertain_.Remove(group);
        }
        Merge(status, order_.PushBack(group));
        // With no uncertain group left, lower degrees can't change anything, and the rest of the
        // stack is just emptied into the order.
        if (uncertain_.Empty())
            continue;
        Merge(status, graph_.RemoveGroup(group, uncertain_));
        for (const uint32_t neighbour : graph_.LastNeighbours()) {
            // The neighbour's demand has changed, so it leaves its old list before it is judged
            // again, and then joins either the stack or the list for its new demand.
            RemoveFromList(neighbour);
            if (IsCertain(neighbour)) {
                uncertain_.Remove(neighbour);
                Merge(status, certain_.PushBack(neighbour));
            } else {
                AddToList(neighbour);
            }
        }
    }
    return status;
}

// Moves the urgent groups to the back of the order, where placing begins, and keeps the others in
// sequence. An order of 4, 7, 2, 9 with 7 urgent becomes 4, 2, 9, 7.
ErrorCode CGroupColoring::Prefer(const CSparseSet& urgent)
{
    uint32_t kept = 0;
    for (const uint32_t group : order_)
        if (!urgent.Contains(group))
            order_[kept++] = group;
    ErrorCode status = order_.Resize(kept);
    for (const uint32_t group : urgent)
        Merge(status, order_.PushBack(group));
    return status;
}

bool CGroupColoring::GainsFromSpills() const
{
    // One spilled register that isn't marked unspillable is enough.
    for (uint32_t reg = spilled.FindNext(0); reg < spilled.Size(); reg = spilled.FindNext(reg + 1))
        if (!costs_.unspillable.Test(reg))
            return true;
    return false;
}

ErrorCode CGroupColoring::AddSpilledGroups(CSparseSet& groups) const
{
    ErrorCode status = ErrorCode::Success;
    for (uint32_t reg = spilled.FindNext(0); reg < spilled.Size(); reg = spilled.FindNext(reg + 1)) {
        const uint32_t group = graph_.GroupOf(reg);
        if (fixed_.Contains(group))
            continue;
        // Inserting again puts a group that is already in the set at its end, so one that failed
        // once more chooses before the earlier ones.
        groups.Remove(group);
        Merge(status, groups.Insert(group));
    }
    return status;
}

// Without memory at hand, only constants may leave their registers, and flags, which go to ordinary ones.
bool CGroupColoring::MayGoOn() const
{
    if (rules_.maySpill || !HasSpills())
        return true;
    // One register stands for its whole group here. Without known constants, any spilled ordinary
    // group ends the attempt.
    for (uint32_t reg = spilled.FindNext(0); reg < spilled.Size();) {
        const SRegisterGroup& group = graph_.Group(graph_.GroupOf(reg));
        if (group.space == RegisterSpace::Ordinary && (!constants_ || !constants_->DefinitionOf(group)))
            return false;
        reg = spilled.FindNext(group.End());
    }
    return true;
}

ErrorCode CGroupColoring::PlaceGroups(RegisterSpace space)
{
    const bool isOrdinary = space == RegisterSpace::Ordinary;
    const uint32_t limit = isOrdinary ? rules_.registers : rules_.extraRegisters;
    const SRegisterPlaces file{limit, unplaced_, places};
    SRegisterSearch search{.useBank = isOrdinary && rules_.balancesBanks};
    bool& spillsSome = isOrdinary ? spillsOrdinary : spillsExtra;

    ErrorCode status = ErrorCode::Success;
    // Runs from the back of the order. MayGoOn is asked before each group, so placing stops soon
    // after a spill that isn't allowed.
    for (uint32_t i = order_.Size(); i-- > 0 && Ok(status) && MayGoOn();) {
        const SRegisterGroup& group = graph_.Group(order_[i]);
        if (group.space != space)
            continue;
        // A group with an old place starts its search there, and the preferred bank is then left
        // aside.
        const std::optional<uint32_t> old = isOrdinary ? rules_.OldPlaceOf(group) : std::nullopt;
        const uint32_t place =
            graph_.PlaceWhereFree(group, file, old ? SRegisterSearch{.start = *old} : search);
        // The limit itself as a place means that nothing was free. Ordinary groups may be moved to
        // make room only until the first ordinary spill.
        if (place == limit) {
            status = graph_.PlaceWithEviction(order_[i], file,
                                              {.mayMove = isOrdinary && !spillsSome,
                                               .fixedGroups = fixed_,
                                               .unspillable = costs_.unspillable,
                                               .spilled = spilled,
                                               .spilledSome = spillsSome});
            continue;
        }
        // The next search starts behind this group and wraps around: with a limit of 128, two
        // registers at 126 lead back to 0.
        if (isOrdinary && rules_.rotates)
            search.start = (place + group.count) % limit;
    }
    return status;
}

} // namespace OXA
