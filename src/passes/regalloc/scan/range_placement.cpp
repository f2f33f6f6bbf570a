#include "passes/regalloc/scan/range_placement.h"

#include "ir/program/translation_context.h"
#include "passes/regalloc/constant_definitions.h"
#include "passes/regalloc/spill_costs.h"

#include <algorithm>
#include <functional>
#include <ranges>
#include <utility>

namespace OXA {

ErrorCode CRangePlacement::Run(const CSpillCosts* costs, const CConstantDefinitions* constants,
                               const CSparseSet& urgent)
{
    costs_ = costs;
    constants_ = constants;
    status_ = places.Resize(ranges_.registerCount);
    Merge(status_, spilled.Resize(ranges_.registerCount));
    Merge(status_, leaving.Resize(costs ? ranges_.registerCount : 0));
    Merge(status_, ordinary_.Resize(rules_.registers));
    Merge(status_, extra_.Resize(rules_.extraRegisters));
    Merge(status_, payloads_.Resize(rules_.registers));
    Merge(status_, leavings_.Resize(leaving.Size()));
    if (!Ok(status_))
        return status_;
    for (uint32_t i = 0; costs && i < ranges_.GroupCount(); ++i)
        if (const SRegisterGroup& group = ranges_.Group(i); group.count != 0)
            std::fill_n(leavings_.begin() + group.first, group.count, LeavingOf(group));
    if (!PlaceFixedGroups()) {
        // The last message finds no place where inputs are still needed.
        if (ranges_.lastMessage != CRegisterGroupSet::kNoGroup)
            Merge(status_, homeless.PushBack(ranges_.lastMessage));
        return status_;
    }
    if (rules_.keepsPlaces && !beginsWithStaying)
        KeepPlaces();
    for (uint32_t i = urgent.Size(); i-- > 0 && !IsOver();)
        PlaceAhead(urgent.begin()[i]);
    if (beginsWithStaying) {
        PlaceStaying();
        if (rules_.keepsPlaces)
            KeepPlaces();
    }
    PlaceOthers();
    hasPlaces = Ok(status_) && homeless.Empty();
    return status_;
}

// Before its turn in the order of the code.
void CRangePlacement::PlaceAhead(uint32_t index)
{
    const SRegisterGroup& group = ranges_.Group(index);
    if (places[group.first] != unplaced_)
        return;
    Merge(status_, ahead_.Set(index));
    start_ = ranges_.StartOf(group);
    if (!Place(group))
        Merge(status_, homeless.PushBack(index));
}

void CRangePlacement::PlaceStaying()
{
    Array<uint32_t> staying;
    for (const CLiveRanges::SStart& start : ranges_.order)
        if (leavings_[ranges_.Group(start.group).first].surcharge != 0 && !ahead_.Test(start.group))
            Merge(status_, staying.PushBack(start.group));
    std::ranges::stable_sort(staying, std::greater(),
                             [this](uint32_t index) { return ranges_.Group(index).count; });
    for (uint32_t i = 0; i < staying.Size() && !IsOver(); ++i)
        PlaceAhead(staying[i]);
}

// Groups whose old place is taken are placed later, so that they don't take that of another group.
void CRangePlacement::KeepPlaces()
{
    for (const CLiveRanges::SStart& start : ranges_.order) {
        const SRegisterGroup& group = ranges_.Group(start.group);
        const std::optional<uint32_t> old = rules_.OldPlaceOf(group);
        if (!old || group.space != RegisterSpace::Ordinary || places[group.first] != unplaced_ ||
            spilled.Test(group.first) || *old + group.count > rules_.registers || !MayStartAt(group, *old) ||
            !ordinary_.IsFree(group, *old))
            continue;
        OXA::Place(group, places, *old);
        Occupy(ordinary_, group);
    }
}

// Places all groups that have no place yet, in the order of the code.
void CRangePlacement::PlaceOthers()
{
    for (uint32_t i = 0; i < ranges_.order.Size() && !IsOver(); ++i) {
        const CLiveRanges::SStart& start = ranges_.order[i];
        const SRegisterGroup& group = ranges_.Group(start.group);
        if (places[group.first] != unplaced_ || spilled.Test(group.first) || ahead_.Test(start.group))
            continue;
        if (!rules_.repacks && !rules_.keepsPlaces)
            for (COccupiedPlaces* file : {&ordinary_, &extra_})
                file->Pass(start.position);
        start_ = start.position;
        if (Place(group))
            continue;
        Merge(status_, ahead_.Set(start.group));
        const uint32_t first = goesBack ? GoBack(i) : i;
        if (first == i || !Place(group))
            Merge(status_, homeless.PushBack(start.group));
        i = first - 1;
    }
}

// Takes their places from the groups that were placed last, so that the one at hand can go before them.
// Returns the index of the first of them.
uint32_t CRangePlacement::GoBack(uint32_t index)
{
    constexpr uint32_t kMost = 4096;
    const uint32_t count = std::min(index, kMost);
    // Altogether this takes no longer than another order would.
    if (count > ranges_.order.Size() - placedAgain_)
        return index;
    placedAgain_ += count;
    banksFrom_ = std::max(banksFrom_, start_);
    for (uint32_t i = index; i-- > index - count;) {
        const uint32_t other = ranges_.order[i].group;
        const SRegisterGroup& group = ranges_.Group(other);
        if (!ahead_.Test(other) && !MustStay(group))
            Leave(group.space == RegisterSpace::Ordinary ? ordinary_ : extra_, group);
    }
    return index - count;
}

// The payload lies where it arrives, and the last message at the end of the file.
bool CRangePlacement::PlaceFixedGroups()
{
    const uint32_t base = context_.registers.base;
    registersUsed = base;
    std::ranges::fill(places, unplaced_);
    if (base > rules_.registers)
        return false;
    for (uint32_t reg = 0; reg < std::min(base, places.Size()); ++reg) {
        places[reg] = reg;
        // An input that no operand names leaves its place free, though calls may list it for removed code.
        if (ranges_.GroupOf(reg) != CRegisterGroupSet::kNoGroup)
            Merge(status_, ordinary_.Add(reg, reg));
    }
    PlaceLastMessage(ranges_, {.limit = rules_.registers, .places = places});
    if (ranges_.lastMessage == CRegisterGroupSet::kNoGroup)
        return true;
    const SRegisterGroup& group = ranges_.Group(ranges_.lastMessage);
    start_ = ranges_.StartOf(group);
    for (uint32_t reg = group.first; reg < group.End(); ++reg)
        if (places[reg] >= rules_.registers || !SpillInputs(reg))
            return false;
    Occupy(ordinary_, group);
    return true;
}

// Spills the inputs that lie where the last message will, and are still needed then.
bool CRangePlacement::SpillInputs(uint32_t reg)
{
    for (;;) {
        const uint32_t input = ordinary_.FindConflict(reg, places[reg]);
        if (input == COccupiedPlaces::kNone)
            return true;
        if (!costs_ || CostOf(input) == kNever)
            return false;
        Spill(ranges_.Group(ranges_.GroupOf(input)), ordinary_);
    }
}

void CRangePlacement::Occupy(COccupiedPlaces& file, const SRegisterGroup& group)
{
    for (uint32_t reg = group.first; reg < group.End(); ++reg)
        Merge(status_, file.Add(reg, places[reg]));
    if (&file == &ordinary_)
        registersUsed = std::max(registersUsed, places[group.first] + group.count);
}

void CRangePlacement::Leave(COccupiedPlaces& file, const SRegisterGroup& group)
{
    for (uint32_t reg = group.first; reg < group.End(); ++reg)
        if (const uint32_t place = std::exchange(places[reg], unplaced_); place != unplaced_)
            file.Remove(reg, place);
    if (!startsOf_.Empty())
        startsOf_.Clear();
}

uint32_t CRangePlacement::FindPlace(const SRegisterGroup& group, COccupiedPlaces& file, uint32_t limit,
                                    const SRegisterSearch& search, const SPlaceRun& spared)
{
    const SRegisterPlaces all = {limit, unplaced_, places};
    const uint32_t place = file.PlaceWhereFree(group, all, search, spared);
    return place == limit && spared.count != 0 ? file.PlaceWhereFree(group, all, search, {}) : place;
}

// Places the group where most of its registers find the values that they begin with, which spares copies, and
// more than it costs the next message.
uint32_t CRangePlacement::PlaceWithOriginals(const SRegisterGroup& group, const COccupiedPlaces& file,
                                             uint32_t limit, const SPlaceRun& spared)
{
    const auto wanted = [&](uint32_t i) {
        const CLiveRanges::Segment* value = ranges_.FirstSegment(group.first + i);
        if (!value || value->original == CLiveRanges::kNone)
            return limit;
        const uint32_t original = ranges_.classes.Find(value->original);
        const uint32_t place = places[original];
        return place != unplaced_ && !spilled.Test(original) ? place - i : limit;
    };
    uint32_t best = limit, mostCopies = 0;
    for (uint32_t i = 0; i < group.count; ++i) {
        const uint32_t start = wanted(i);
        if (start > limit - group.count || !MayStartAt(group, start))
            continue;
        uint32_t copies = 0;
        for (uint32_t k = i; k < group.count; ++k)
            copies += wanted(k) == start;
        if (copies > mostCopies && (!spared.Contains(start) || copies > payloads_.KeptMoves()) &&
            file.IsFree(group, start)) {
            mostCopies = copies;
            best = start;
        }
    }
    if (best != limit)
        OXA::Place(group, places, best);
    return best;
}

// Places a payload where an earlier message left most of what this one moves there.
uint32_t CRangePlacement::PlaceWhereFilled(const SRegisterGroup& group, uint32_t limit)
{
    const uint32_t place = payloads_.FindFilled(group, limit, start_, Rotates());
    if (place != limit)
        OXA::Place(group, places, place);
    return place;
}

bool CRangePlacement::Place(const SRegisterGroup& group)
{
    const bool isOrdinary = group.space == RegisterSpace::Ordinary;
    COccupiedPlaces& file = isOrdinary ? ordinary_ : extra_;
    // Spilled values need registers again wherever they are stored or read.
    constexpr uint32_t kSpare = 3;
    const uint32_t spare = isOrdinary && costs_ && !settled_.Test(group.first) ? kSpare : 0;
    const uint32_t limit = file.Size() - (group.count + spare <= file.Size() / 2 ? spare : 0);
    // A group that is too long finds no place, nor does one whose end lies in the payload.
    if (group.count > limit || places[group.End() - 1] != unplaced_)
        return false;
    const std::optional<uint32_t> old = isOrdinary ? rules_.OldPlaceOf(group) : std::nullopt;
    const SPlaceRun spared = isOrdinary && !old ? payloads_.SparedBy(group, start_) : SPlaceRun{};
    uint32_t place = old ? limit : PlaceWithOriginals(group, file, limit, spared);
    if (place == limit && !old && group.messages != 0)
        place = PlaceWhereFilled(group, limit);
    const bool joinsOriginals = place != limit;
    if (place == limit)
        place = FindPlace(group, file, limit,
                          {.start = old.value_or(isOrdinary ? nextStart_ : 0),
                           .useBank = isOrdinary && !old && rules_.balancesBanks && start_ > banksFrom_},
                          spared);
    if (place == limit && rules_.repacks && group.count > 1)
        place = Repack(group, file, limit);
    if (place == limit) {
        if (!costs_)
            return false;
        place = MakeRoom(group, file, limit);
        if (place == limit)
            return spilled.Test(group.first);
        OXA::Place(group, places, place);
    }
    Occupy(file, group);
    if (group.messages != 0)
        NotePayload(group);
    // Searches from behind groups that joined their originals would come back to the same few places.
    if (isOrdinary && !joinsOriginals)
        nextStart_ = Rotates() ? (place + group.count) % limit : 0;
    return true;
}

// Other values leave payloads alone where later messages want what lies there. Where places are rare, they do
// so only between messages that share one. Spills need all places.
void CRangePlacement::NotePayload(const SRegisterGroup& group)
{
    const uint32_t start = places[group.first];
    payloads_.Note(group, start);
    if (costs_ || rules_.keepsPlaces)
        return;
    if (!rules_.repacks)
        payloads_.KeepForNext(group, start, Rotates());
    else if (group.messages > 1)
        payloads_.KeepBeginning(group, start);
}

bool CRangePlacement::Rotates() const
{
    if (!rules_.rotates || !rules_.rotatesBehindSamples)
        return rules_.rotates;
    constexpr int32_t kLatency = 2 * 15; // in positions, two for each instruction
    const auto last =
        std::ranges::lower_bound(ranges_.samples, start_, std::greater(), &CLiveRanges::SSample::position);
    return last != ranges_.samples.end() && int64_t{start_} - last->position <= kLatency;
}

// --- Other places

// Makes room for a run of registers by finding other places for the groups that are in the way.
uint32_t CRangePlacement::Repack(const SRegisterGroup& group, COccupiedPlaces& file, uint32_t limit)
{
    // After so many moves there is hardly any room to be found.
    const uint32_t mostMoves = std::max(2000u, ranges_.order.Size() / 16);
    for (uint32_t start = FirstStart(group); start + group.count <= limit && triedMoves_ < mostMoves;
         start += Stride(group)) {
        SMoves others;
        if (CollectMoves(group, file, start, others) && Move(group, file, limit, start, others))
            return start;
    }
    return limit;
}

bool CRangePlacement::CollectMoves(const SRegisterGroup& group, const COccupiedPlaces& file, uint32_t start,
                                   SMoves& others) const
{
    return !file.VisitConflicts(group, start, [&](uint32_t occupant) {
        const SRegisterGroup& other = ranges_.Group(ranges_.GroupOf(occupant));
        if (others.Contains(other))
            return false;
        if (MustStay(other) || others.count == SMoves::kMost)
            return true;
        others.all[others.count++] = {&other, places[other.first], unplaced_};
        return false;
    });
}

// Gives all groups in the way new places, if there are any. Most tries fail, so none takes groups from their
// places to find out.
bool CRangePlacement::Move(const SRegisterGroup& group, COccupiedPlaces& file, uint32_t limit, uint32_t start,
                           SMoves& others)
{
    others.all[others.count] = {&group, start, start};
    uint32_t moved = 0;
    for (; moved < others.count; ++moved) {
        others.all[moved].newPlace = FindNewPlace(others, moved, file, limit);
        if (others.all[moved].newPlace == limit)
            break;
    }
    triedMoves_ += moved + 1;
    if (moved != others.count)
        return false;
    for (uint32_t i = 0; i < others.count; ++i)
        Leave(file, *others.all[i].group);
    for (uint32_t i = 0; i < others.count; ++i) {
        OXA::Place(*others.all[i].group, places, others.all[i].newPlace);
        Occupy(file, *others.all[i].group);
    }
    OXA::Place(group, places, start);
    return true;
}

// Whether a group in the way could lie there, beside the run of registers and the groups that moved before.
bool CRangePlacement::FitsBeside(const SMoves& others, uint32_t index, uint32_t place) const
{
    const SRegisterGroup& group = *others.all[index].group;
    const auto clashes = [&](const SMoves::SMove& placed) {
        for (uint32_t i = 0; i < group.count; ++i)
            if (const uint32_t at = place + i - placed.newPlace;
                at < placed.group->count && ranges_.Interferes(placed.group->first + at, group.first + i))
                return true;
        return false;
    };
    return !clashes(others.all[others.count]) && std::none_of(others.all, others.all + index, clashes);
}

// The first place for a group in the way once all of them have left.
uint32_t CRangePlacement::FindNewPlace(const SMoves& others, uint32_t index, const COccupiedPlaces& file,
                                       uint32_t limit)
{
    const SRegisterGroup& group = *others.all[index].group;
    if (group.count > limit)
        return limit;
    const uint32_t end = limit - group.count + 1;
    uint32_t best = limit;
    for (const uint32_t place : FindFreeStarts(group, file))
        if (place < end && FitsBeside(others, index, place) && file.IsFree(group, place)) {
            best = place;
            break;
        }
    const auto stays = [&](uint32_t occupant) {
        return !others.Contains(ranges_.Group(ranges_.GroupOf(occupant)));
    };
    for (uint32_t i = 0; i < others.count; ++i) {
        const uint32_t left = others.all[i].place, behind = left + others.all[i].group->count;
        for (uint32_t place = left - std::min(left, group.count - 1); place < std::min({behind, end, best});
             ++place)
            if (MayStartAt(group, place) && FitsBeside(others, index, place) &&
                !file.VisitConflicts(group, place, stays))
                best = place;
    }
    return best;
}

// Where a group finds all places free, as long as no other group leaves its own. Some may have been taken
// since.
std::span<const uint32_t> CRangePlacement::FindFreeStarts(const SRegisterGroup& group,
                                                          const COccupiedPlaces& file)
{
    if (startsOf_.Empty())
        freeStarts_.Clear();
    if (const uint32_t* const known = startsOf_.Find(group.first))
        return {freeStarts_.begin() + *known + 1, freeStarts_[*known]};
    const uint32_t first = freeStarts_.Size();
    Merge(status_, freeStarts_.PushBack(0));
    file.ForEachStart(group, file.Size(), [&](uint32_t start, uint32_t occupant) {
        if (occupant == COccupiedPlaces::kNone && file.IsFree(group, start))
            Merge(status_, freeStarts_.PushBack(start));
    });
    if (Ok(status_))
        status_ = startsOf_.Insert(group.first, first);
    if (!Ok(status_))
        return {};
    freeStarts_[first] = freeStarts_.Size() - first - 1;
    return {freeStarts_.begin() + first + 1, freeStarts_[first]};
}

// --- Spills

CRangePlacement::SLeaving CRangePlacement::LeavingOf(const SRegisterGroup& group) const
{
    constexpr float kLastResort = 1e9f; // spilling it would free no register
    const auto needsMemory = [&] {
        return group.space == RegisterSpace::Ordinary && !(constants_ && constants_->DefinitionOf(group));
    };
    if (IsFixed(group) || (!rules_.maySpill && needsMemory()))
        return {.surcharge = kNever};
    int32_t last = std::numeric_limits<int32_t>::min();
    bool gains = false;
    for (uint32_t reg = group.first; reg < group.End(); ++reg) {
        last = std::max(last, ranges_.LastOf(reg));
        gains |= !costs_->unspillable.Test(reg);
        if (settled_.Test(reg) || costs_->data[reg] >= ScratchData::Mixed)
            return {.surcharge = kNever};
    }
    return {.surcharge = gains ? 0 : kLastResort, .cost = group.cost, .last = last};
}

// What it costs to spill the register's group, for each position at which that frees its place.
float CRangePlacement::CostOf(uint32_t reg) const
{
    const SLeaving& leaving = leavings_[ranges_.classes.Find(reg)];
    const float gain = static_cast<float>(std::max(leaving.last, start_) - start_ + 1);
    return leaving.surcharge + leaving.cost / gain;
}

bool CRangePlacement::IsFixed(const SRegisterGroup& group) const
{
    const uint32_t index = ranges_.GroupOf(group.first);
    return index == ranges_.lastMessage || context_.IsReservedRegister(group.first);
}

bool CRangePlacement::MustStay(const SRegisterGroup& group) const
{
    return IsFixed(group) || group.first < context_.registers.base;
}

// Finds the place where it is cheapest to spill the groups in the way, or spills the group itself.
uint32_t CRangePlacement::MakeRoom(const SRegisterGroup& group, COccupiedPlaces& file, uint32_t limit)
{
    float cheapest = CostOf(group.first);
    uint32_t winner = limit;
    const auto isBetter = [&](float cost, uint32_t start) {
        return cost < cheapest || (cost == cheapest && winner != limit && start < winner);
    };
    const auto consider = [&](uint32_t start) {
        float cost = 0;
        uint32_t last = CRegisterGroupSet::kNoGroup;
        file.VisitConflicts(group, start, [&](uint32_t occupant) {
            const uint32_t other = ranges_.GroupOf(occupant);
            if (other != last)
                cost += CostOf(ranges_.Group(other).first);
            last = other;
            return !isBetter(cost, start); // the others only add to it
        });
        if (isBetter(cost, start)) {
            cheapest = cost;
            winner = start;
        }
    };
    // The register that is known to lie in a place tells what the place costs at least. Once the place where
    // that is least has been considered, hardly any other needs to be.
    uint32_t likely = limit;
    Merge(status_, leastCosts_.Resize(limit));
    if (!Ok(status_))
        return limit;
    file.ForEachStart(group, limit, [&](uint32_t start, uint32_t occupant) {
        leastCosts_[start] = occupant != COccupiedPlaces::kNone ? CostOf(occupant) : 0;
        if (likely == limit || leastCosts_[start] < leastCosts_[likely])
            likely = start;
    });
    if (likely != limit)
        consider(likely);
    for (uint32_t start = FirstStart(group); start + group.count <= limit; start += Stride(group))
        if (start != likely && isBetter(leastCosts_[start], start))
            consider(start);
    if (winner == limit) {
        if (cheapest == kNever)
            return limit;
        Spill(group, file);
        return limit;
    }
    Array<uint32_t> victims;
    file.VisitConflicts(group, winner, [&](uint32_t occupant) {
        Merge(status_, victims.PushBack(ranges_.GroupOf(occupant)));
        return false;
    });
    for (const uint32_t victim : victims)
        Spill(ranges_.Group(victim), file);
    return winner;
}

void CRangePlacement::Spill(const SRegisterGroup& group, COccupiedPlaces& file)
{
    hasSpills = true;
    for (uint32_t reg = group.first; reg < group.End(); ++reg) {
        Merge(status_, spilled.Set(reg));
        leaving[reg] = static_cast<uint32_t>(1 - start_);
    }
    const uint32_t place = places[group.first];
    Leave(file, group);
    if (place != unplaced_)
        OXA::Place(group, places, place);
}

Array<uint32_t> CRangePlacement::FindRoom(bool leavesLate, ErrorCode& status) const
{
    constexpr uint32_t kNone = CLiveRanges::kNone;
    struct SStay
    {
        int32_t last;
        uint32_t place;
        uint32_t next; // stay that begins at the same position
    };
    const uint32_t positions = static_cast<uint32_t>(2 - ranges_.start);
    Array<SStay> stays;
    Array<uint32_t> firstStay, room;
    Array<int32_t> changes, busyUntil;
    for (Array<uint32_t>* all : {&firstStay, &room})
        Merge(status, all->Resize(positions + 1));
    Merge(status, changes.Resize(positions + 1));
    Merge(status, busyUntil.Resize(rules_.registers));
    if (!Ok(status))
        return {};
    std::ranges::fill(firstStay, kNone);
    std::ranges::fill(busyUntil, kNowhere);
    for (uint32_t i = 0; i < ranges_.GroupCount(); ++i) {
        const SRegisterGroup& group = ranges_.Group(i);
        for (uint32_t reg = group.first; reg < group.End() && group.space == RegisterSpace::Ordinary; ++reg) {
            if (places[reg] >= rules_.registers || (spilled.Test(reg) && !leavesLate))
                continue;
            const int32_t end = spilled.Test(reg) ? -static_cast<int32_t>(leaving[reg]) : -1;
            ranges_.FindPart(reg, [&](const CLiveRanges::Segment& part) {
                uint32_t& first = firstStay[static_cast<uint32_t>(-part.first)];
                Merge(status, stays.PushBack({std::min(part.last, end), places[reg], first}));
                first = stays.Size() - 1;
                return !Ok(status);
            });
        }
    }
    int32_t busy = 0;
    for (uint32_t i = positions; i-- > 1 && Ok(status);) {
        const int32_t position = -static_cast<int32_t>(i);
        for (uint32_t stay = firstStay[i]; stay != kNone; stay = stays[stay].next) {
            int32_t& until = busyUntil[stays[stay].place];
            const int32_t first = std::max(position, until + 1);
            if (first > stays[stay].last)
                continue;
            until = stays[stay].last;
            ++changes[static_cast<uint32_t>(-first)];
            --changes[static_cast<uint32_t>(-until - 1)];
        }
        busy += changes[i];
        room[i + 1] = rules_.registers - static_cast<uint32_t>(busy);
    }
    return room;
}

} // namespace OXA
