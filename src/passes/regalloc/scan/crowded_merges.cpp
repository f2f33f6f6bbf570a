// Webs where very many ways meet: cases of a switch, breaks and `continue`s. A copy on each of them would
// take longer than all the rest of the program. Mostly a few values arrive, and one of them again and again:
//
//     result = phi a (ways 0 to 6), b (way 7), a (ways 8 to 999)
//
// 1. FindValueToCopy: where `a` can't share the result's register, one copy ahead of all ways does so
// instead.
// 2. AddToMany, for up to four values: those that are repeated share the register. Others do if they can, or
//    get copies.
// 3. AddToUsualValue, for all other phis: only the value that comes on most ways shares it.
//
// The end of a loop has no place for copies. There, AddRounds puts the phis of its end and its start
// together.
#include "passes/regalloc/scan/merge_queries.h"
#include "passes/regalloc/scan/merge_webs.h"

#include <algorithm>
#include <array>

namespace OXA {
namespace {

uint32_t CountWays(const CIRPhi& phi, uint32_t source)
{
    return phi.PastWaysOf(source) - phi.FirstWayOf(source);
}

struct SFrequentValue
{
    uint32_t reg = 0;
    uint32_t ways = 0;
};

// The value that arrives on most ways, if these are more than a fifth of all; 0: none.
uint32_t FindUsualValue(const CIRPhi& phi)
{
    // Four values at a time, each with the ways that it has left. Where a fifth one comes, all lose as many:
    // a value with more than a fifth of all ways still has some at the end.
    std::array<SFrequentValue, 4> values;
    bool hasLost = false;
    for (uint32_t i = 0; i < phi.AllSourceCount(); ++i) {
        const uint32_t reg = phi.Source(i).IsRegister() ? phi.Source(i).reg : 0, ways = CountWays(phi, i);
        if (const auto known = std::ranges::find(values, reg, &SFrequentValue::reg); known != values.end()) {
            known->ways += ways;
            continue;
        }
        SFrequentValue& rarest = *std::ranges::min_element(values, {}, &SFrequentValue::ways);
        const uint32_t lost = std::min(ways, rarest.ways);
        hasLost |= lost != 0;
        for (SFrequentValue& value : values)
            value.ways -= lost;
        if (ways > lost)
            rarest = {reg, ways - lost};
    }
    for (SFrequentValue& value : values)
        value.ways = hasLost ? 0 : value.ways;
    for (uint32_t i = 0; i < phi.AllSourceCount() && hasLost; ++i)
        for (SFrequentValue& value : values)
            value.ways += phi.Source(i).IsRegister(value.reg) ? CountWays(phi, i) : 0;
    const SFrequentValue& usual = *std::ranges::max_element(values, {}, &SFrequentValue::ways);
    return 5 * usual.ways > phi.WayCount() ? usual.reg : 0;
}

// Whether a block leads to both phis. Then each has its copy there.
bool ShareWay(const CIRInstruction& phi, const CIRInstruction& other)
{
    const BlockEdges& ways = phi.block->predecessors;
    return !CMergeWebs::IsCrowded(*phi.block) && std::ranges::any_of(ways, [&](const CBasicBlock* way) {
        return std::ranges::find(way->successors, other.block) != way->successors.end();
    });
}

// Whether the next round of a loop gets what it begins with from another phi of this block. The variable
// keeps its register for that one then.
bool IsFollowedByOther(const CIRProgram& program, const CIRInstruction& begun, const CIRPhi& phi)
{
    return !CMergeWebs::IsCrowded(*begun.block) &&
           std::ranges::any_of(begun.AllSources(), [&](const SIRSource& source) {
               const CIRInstruction* const next =
                   source.IsRegister() ? program.chains.Definition(source.reg) : nullptr;
               return next && next != &phi && next->IsPhi() && next->block == phi.block;
           });
}

// Whether the phi's result could have the register of this value, if nothing else needs that.
bool SuitsResult(const CIRProgram& program, const CIRInstruction& value, const CIRPhi& phi)
{
    if (!value.block || value.block->graph != phi.block->graph)
        return false;
    return value.IsPhi() ? !ShareWay(value, phi) && !IsFollowedByOther(program, value, phi)
                         : IsPlainComputation(value) && IsWrittenLike(value, phi);
}

} // namespace

bool CMergeWebs::SArrivals::Find(const CIRPhi& phi)
{
    for (uint32_t i = 0; i < phi.AllSourceCount(); ++i) {
        const SIRSource& source = phi.Source(i);
        SValue* const last = all.begin() + count;
        SValue* const known =
            std::find_if(all.begin(), last, [&](const SValue& value) { return value.reg == source.reg; });
        const uint32_t way = phi.FirstWayOf(i);
        if (known != last)
            known->isRepeated = true;
        else if (count == kMost || !source.IsRegister())
            return false;
        else
            all[count++] = {source.reg, way, phi.PastWaysOf(i) - way > 1};
    }
    return true;
}

bool CMergeWebs::MayAddToMany(const CIRPhi& phi) const
{
    return phi.opcode == IROpcode::Phi && (!phi.noMask || ServesThread(phi)) && !phi.HasPhiMark() &&
           IsReadPlainly(phi, *phi.block->graph);
}

// Repeated values join at once. Others have a copy in the web until they take its place, see Join.
void CMergeWebs::AddToMany(CIRPhi& phi)
{
    SArrivals arrivals;
    if (!arrivals.Find(phi))
        return;
    const SValue merged{.block = phi.block, .reg = phi.Destination(0).reg};
    SWeb web{.holdsRepeated = true};
    for (const SArrivals::SValue& arrival : arrivals)
        if (!arrival.isRepeated && !AddCopies(web, *phi.block->predecessors[arrival.way]))
            return;
    for (uint32_t i = web.first; i != 0; i = values_[i].next)
        if (!MayWriteFor(phi, *values_[i].block) ||
            (Dominates(*phi.block, *values_[i].block) && Meets(merged, values_[i])))
            return;
    const uint32_t added = webs_.Size();
    if (!Insert(web, merged))
        return;
    Merge(status_, webs_.PushBack(web));
    for (const SArrivals::SValue& arrival : arrivals)
        if (!Ok(status_) || (arrival.isRepeated && !TakeRepeated(added, arrival.reg, phi)))
            return;
    phi.value = added;
    Merge(status_, webOf_.SetAt(merged.reg, added));
}

// Where hundreds of `continue`s meet at the end of a loop, most leave a variable as it was when the round
// began.
void CMergeWebs::AddRounds(const CBasicBlock& end)
{
    for (const CBasicBlock* start : end.successors) {
        if (start->number >= end.number || !HasNumber(*start) || !Dominates(*start, end))
            continue;
        const auto from =
            static_cast<uint32_t>(std::ranges::find(start->predecessors, &end) - start->predecessors.begin());
        for (CIRPhi& begun : start->Phis()) {
            CIRInstruction* const merged = program_.chains.Definition(begun.FromWay(from).reg);
            if (merged && merged->IsPhi() && merged->block == &end && Ok(status_))
                AddRound(begun, As<CIRPhi>(*merged));
        }
    }
}

// Lets a variable keep its register from one round to the next. Both phis are in one web, or in none: the end
// of the loop has no place for a copy.
void CMergeWebs::AddRound(CIRPhi& begun, CIRPhi& merged)
{
    if (Has(begun) || Has(merged) || begun.noMask || merged.noMask || !MayAddToMany(begun) ||
        !MayAddToMany(merged))
        return;
    const SValue value{.block = begun.block, .reg = begun.Destination(0).reg};
    SWeb web{.holdsRepeated = true};
    for (const CBasicBlock* before : begun.block->predecessors)
        if (before != merged.block && !AddCopies(web, *before))
            return;
    for (uint32_t i = web.first; i != 0; i = values_[i].next)
        if (Dominates(*begun.block, *values_[i].block) && Meets(value, values_[i]))
            return;
    if (!Insert(web, value))
        return;
    begun.value = webs_.Size();
    Merge(status_, webOf_.SetAt(value.reg, begun.value));
    Merge(status_, webs_.PushBack(web));
    if (Ok(status_))
        AddToMany(merged);
    if (Ok(status_) && Has(merged) && TakeRepeated(merged.value, value.reg, merged))
        return;
    for (CIRPhi* phi : {&begun, &merged}) {
        phi->value = 0;
        Merge(status_, webOf_.SetAt(phi->Destination(0).reg, 0));
    }
}

// For a phi with too many different sources: only the usual one shares its register, and phis on the ways
// that have it in common. The others get copies.
void CMergeWebs::AddToUsualValue(CIRPhi& phi)
{
    const uint32_t value = FindUsualValue(phi), result = phi.Destination(0).reg;
    uint32_t web = reads_.byOneMerge.Test(value) ? WebOfPlainValue(value, phi) : 0;
    if (web == 0)
        return;
    if (!MayTakeResult(web, phi)) {
        // Without those phis, which get copies of the value then, unless it can't take the result either.
        const uint32_t shared = web;
        web = webs_[shared].count > 1 ? AddValue(*program_.chains.Definition(value), value) : 0;
        if (web == 0)
            return;
        if (!MayTakeResult(web, phi)) {
            Merge(status_, webOf_.SetAt(value, shared));
            return;
        }
    }
    // The copies aren't among its values, so that no others may join.
    webs_[web].count = kMostValues;
    webs_[web].holdsRepeated = true;
    phi.value = web;
    Merge(status_, webOf_.SetAt(result, web));
}

// Whether the web's register may also hold the result, and copies of all sources that aren't in the web.
bool CMergeWebs::MayTakeResult(uint32_t web, const CIRPhi& phi) const
{
    const CBasicBlock& block = *phi.block;
    const SValue merged{.block = &block, .reg = phi.Destination(0).reg};
    const auto meetsWeb = [this, web](const SValue& written) {
        uint32_t i = webs_[web].first;
        while (i != 0 && !Meets(values_[i], written))
            i = values_[i].next;
        return i != 0;
    };
    bool isApart = webs_[web].count < kMostValues && !meetsWeb(merged);
    // In a loop, the variable may still be read behind the place where a value of the web is written.
    for (uint32_t i = webs_[web].first; i != 0 && isApart; i = values_[i].next)
        isApart = !Dominates(block, *values_[i].block) || !Meets(merged, values_[i]);
    for (uint32_t i = 0; i < phi.WayCount() && isApart; ++i) {
        const SIRSource& source = phi.FromWay(i);
        if (source.IsRegister() && FindWeb(webOf_.Get(source.reg)) == web)
            continue;
        // The last case of a switch ends in front of the loop's end that closes the switch.
        const CBasicBlock& predecessor = *block.predecessors[i];
        const CBasicBlock& copying = CopyingBlock(predecessor);
        const SValue copy{.block = &copying, .place = EndOf(copying)};
        isApart = !IsBareLoopEnd(copying) && (&copying == &predecessor || !block.HasPredecessor(copying)) &&
                  MayWriteFor(phi, copying) && !meetsWeb(copy) && !Meets(merged, copy);
    }
    return isApart;
}

uint32_t CMergeWebs::FindValueToCopy(const CIRPhi& phi, CSparseSet& taken)
{
    if (!MayAddToMany(phi) || Is64Bit(phi.Destination(0).type))
        return 0;
    SArrivals arrivals;
    const bool hasFew = arrivals.Find(phi);
    const auto needsCopy = [&](uint32_t value) {
        const CIRInstruction* const definition = program_.chains.Definition(value);
        if (!definition || reads_.behindCalls.Test(value) || reads_.byOneMerge.Test(value))
            return false;
        const bool isTaken = taken.Contains(value) || ArrivingIn(*phi.block).TestBit(value);
        return !hasFew || isTaken || !SuitsResult(program_, *definition, phi);
    };
    const uint32_t usual = FindUsualValue(phi);
    if (usual != 0 && needsCopy(usual))
        return usual;
    for (const SArrivals::SValue& arrival : arrivals)
        if (hasFew && arrival.isRepeated && arrival.reg != usual && needsCopy(arrival.reg))
            return arrival.reg;
    Merge(status_, taken.Insert(usual));
    for (const SArrivals::SValue& arrival : arrivals)
        if (arrival.isRepeated)
            Merge(status_, taken.Insert(arrival.reg));
    return 0;
}

bool CMergeWebs::TakeRepeated(uint32_t web, uint32_t reg, const CIRPhi& phi)
{
    const uint32_t own = FindWeb(web), other = WebOfPlainValue(reg, phi);
    if (other == own)
        return true;
    if (other == 0 || webs_[own].count + webs_[other].count > kMostValues)
        return false;
    SCopies copies;
    const CIRPhi* next = FindRoundCopies(own, reg, copies);
    if (!next)
        next = FindRoundCopies(other, phi.Destination(0).reg, copies);
    if (!MayShare(webs_[own].first, webs_[other].first, copies))
        return false;
    if (next)
        webs_[next->value].holdsRepeated = true;
    Unite(own, other);
    return true;
}

// In a loop, one of both values is mostly what the next round takes from the other one's web. It needs no
// copies there once it is in that web: one, or where `continue`s lead to the loop's end, one on each way.
// Returns the phi that they are for.
const CIRPhi* CMergeWebs::FindRoundCopies(uint32_t web, uint32_t reg, SCopies& copies) const
{
    for (uint32_t i = webs_[web].first; i != 0; i = values_[i].next) {
        const SValue& value = values_[i];
        if (value.place != 0 || value.reg == 0 || IsCrowded(*value.block))
            continue;
        const CIRPhi& phi = As<CIRPhi>(*program_.chains.Definition(value.reg));
        for (uint32_t way = 0; way < phi.WayCount() && Has(phi); ++way) {
            if (!phi.FromWay(way).IsRegister(reg))
                continue;
            FindCopiesOn(web, *value.block->predecessors[way], copies);
            return copies.count != 0 ? &phi : nullptr;
        }
    }
    return nullptr;
}

// The copies that a phi needs for what arrives on the way, as AddCopies put them into its web. Without the
// merge at a loop's end, those in front of it have left, and others may stand in their places.
void CMergeWebs::FindCopiesOn(uint32_t web, const CBasicBlock& way, SCopies& copies) const
{
    const CBasicBlock& copying = CopyingBlock(way);
    if (!IsBareLoopEnd(copying)) {
        if (const uint32_t copy = FindCopy(web, copying); copy != 0)
            copies.Add(copy);
        return;
    }
    uint32_t merge = webs_[web].first;
    while (merge != 0 && (values_[merge].block != &copying || values_[merge].place != 0))
        merge = values_[merge].next;
    if (merge == 0 || values_[merge].reg != 0)
        return;
    copies.Add(merge);
    for (const CBasicBlock* before : copying.predecessors)
        if (const uint32_t copy = FindCopy(web, *before); copy != 0)
            copies.Add(copy);
}

} // namespace OXA
