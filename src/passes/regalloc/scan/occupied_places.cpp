/*
 * Answers whether a register can lie in a place without conflict, and searches for the first start
 * where a whole group can. The occupants of a place are kept in lists sorted by where they begin,
 * and searched from the last one back. Shortcuts spare most of that: a known value and a bit for
 * each place, then its gap and rival, and a crowd built on demand for long lists. Questions fill
 * the shortcuts in, while Add and Remove keep them true, so occupants may change only through
 * these two. Resize comes first, since places index the arrays directly.
 */
#include "passes/regalloc/scan/occupied_places.h"

#include <ranges>

namespace OXA {

ErrorCode COccupiedPlaces::Resize(uint32_t places)
{
    ErrorCode status = all_.Resize(places);
    Merge(status, known_.Resize(places));
    Merge(status, taken_.Resize(places / kPlaceBits + 1));
    return status;
}

ErrorCode COccupiedPlaces::Add(uint32_t reg, uint32_t place)
{
    ErrorCode status = ErrorCode::Success;
    SPlace& added = all_[place];
    // Goes before the new occupant, which would raise the end of the place, so that it could no
    // longer be cleared as a whole.
    if (passed_ != kNowhere)
        added.Pass(passed_);
    added.Add({reg, ranges_.FirstOf(reg), ranges_.LastOf(reg)}, status);
    if (!added.gap.IsEmpty())
        Narrow(added.gap, reg);
    // Only a crowd that exists is kept up to date. FindCrowd builds a missing one from the
    // occupants, this register included.
    if (place < crowds_.Size() && crowds_[place].sample != kNone)
        Merge(status, Join(crowds_[place], reg));
    const CLiveRanges::Segment* const value = ranges_.FirstSegment(reg);
    known_[place] = value ? SValue{reg, value->first, value->last} : SValue{};
    return status;
}

// The crowd is dropped as a whole and built again when needed. The known value goes even if it is
// another register's, which costs no more than a search. The gap can stay, because the place only
// becomes freer.
void COccupiedPlaces::Remove(uint32_t reg, uint32_t place)
{
    all_[place].Remove(reg, ranges_.FirstOf(reg));
    if (place < crowds_.Size())
        crowds_[place] = {};
    known_[place] = {};
    MayBeFree(place);
}

// Without a written value the position is kNowhere. Nothing begins in front of that, so no known
// value counts as in the way.
COccupiedPlaces::SBeginning COccupiedPlaces::BeginningOf(const SRegisterGroup& group) const
{
    const CLiveRanges::Segment* const value = ranges_.FirstSegment(group.first);
    return value && value->isWritten ? SBeginning{value->first, ranges_.classes.Find(value->original)}
                                     : SBeginning{};
}

void COccupiedPlaces::FindTaken(int32_t position)
{
    constexpr int32_t kLong = 128;
    // The bits hold for all positions in this window. At position 1000 a known value from 900 to
    // 1128 sets its bit, one that ends at 1127 doesn't, and the window becomes 901 to 1128 if no
    // other value taken begins later.
    if (takenAfter_ < position && position <= takenUntil_)
        return;
    std::ranges::fill(taken_, 0);
    takenAfter_ = std::numeric_limits<int32_t>::min();
    takenUntil_ = position + kLong;
    for (uint32_t place = 0; place < known_.Size(); ++place)
        if (known_[place].first < position && known_[place].last >= takenUntil_)
            Take(place);
}

uint32_t COccupiedPlaces::PlaceWhereFree(const SRegisterGroup& group, const SRegisterPlaces& file,
                                         SRegisterSearch search, const SPlaceRun& spared)
{
    const SBeginning beginning = BeginningOf(group);
    if (beginning.position != SBeginning().position) {
        FindTaken(beginning.position);
        // The group may take over the value of this register and so start in its place, which a
        // set bit would hide from the search.
        if (beginning.original < file.places.Size() && file.places[beginning.original] < Size())
            MayBeFree(file.places[beginning.original]);
        search.taken = {taken_.begin(), taken_.end()};
    }
    return PlaceAtFirst(group, file, search, [&](uint32_t start) {
        SValue& known = known_[start];
        // Such a value begins in front of the position, so Take leaves the position inside the
        // window.
        if (known.IsInTheWayOf(beginning)) { // which spares a closer look at most places
            if (known.last >= takenUntil_)
                Take(start);
            return true;
        }
        const SOccupant* const other = FindOccupant(all_[start], group.first);
        if (!other)
            return spared.Contains(start) || !IsFreeFrom(1, group, start);
        // Only a value alive at the position is worth remembering. If the conflict lies elsewhere,
        // the old entry stays.
        if (const CLiveRanges::Segment* alive = ranges_.SegmentAt(other->reg, beginning.position))
            known = {other->reg, alive->first, alive->last};
        return true;
    });
}

// --- The occupants of a place

void COccupiedPlaces::SOccupants::MeasureFrom(uint32_t index)
{
    // With ends at 50, 20 and 30, the third occupant skips the second and gets 1, the index behind
    // the first. Find may jump that way, since whatever ends in front of a position at 30 takes
    // the one at 20 with it. Entries in front of the index must be right already.
    for (; index < all_.Size(); ++index) {
        uint32_t longer = index;
        while (longer > 0 && all_[longer - 1].last <= all_[index].last)
            longer = all_[longer - 1].longer;
        all_[index].longer = longer;
    }
}

void COccupiedPlaces::SOccupants::Add(const SOccupant& occupant, ErrorCode& status)
{
    const uint32_t index = CountUpTo(occupant.first);
    Merge(status, all_.PushBack(occupant));
    if (!Ok(status) || all_.Size() == 1)
        return;
    if (index + 1 != all_.Size())
        std::rotate(all_.begin() + index, all_.end() - 1, all_.end());
    MeasureFrom(index);
}

bool COccupiedPlaces::SOccupants::Remove(uint32_t reg, int32_t first)
{
    uint32_t index = CountUpTo(first);
    // Several occupants may begin at the same position, so all of these are compared by register.
    do {
        if (index == 0 || all_[--index].first != first)
            return false;
    } while (all_[index].reg != reg);
    std::move(all_.begin() + index + 1, all_.end(), all_.begin() + index);
    all_.PopBack();
    MeasureFrom(index);
    return true;
}

void COccupiedPlaces::SOccupants::Pass(int32_t position)
{
    // After 10 were kept, the next cleanup waits for 20, so its cost is spread over the additions
    // between.
    if (all_.Size() < most_)
        return;
    uint32_t kept = 0;
    for (const SOccupant& occupant : all_)
        if (occupant.last >= position)
            all_[kept++] = occupant;
    while (all_.Size() > kept)
        all_.PopBack();
    MeasureFrom(0);
    most_ = 2 * kept;
}

// --- Places with many occupants

// The next part of the code, from a position on, that a gap can't contain because of the register.
const CLiveRanges::Segment* COccupiedPlaces::PartFrom(const SGap& gap, uint32_t reg, int32_t position) const
{
    const CLiveRanges::Segment* const alive = ranges_.SegmentFrom(reg, position);
    if (gap.MaySpare() && ranges_.SpareEachOther(gap.sample, reg))
        return alive;
    const CLiveRanges::Segment* const waiting = ranges_.WaitFrom(reg, position);
    return !alive || (waiting && waiting->first < alive->first) ? waiting : alive;
}

// Notes the gap in which a register finds the place free.
void COccupiedPlaces::FindGap(const SPlace& place, uint32_t reg) const
{
    const int32_t first = ranges_.FirstOf(reg), last = ranges_.LastOf(reg);
    // For a register from 100 to 140, a next occupant at 200 ends the gap at 199. An earlier one
    // that is needed again at 170 shortens it to 169, which still covers the register.
    SGap gap{first, place.NextBehind(first) - 1, ranges_.SpareEachOther(reg, reg) ? reg : kNone};
    place.Find(first, first, [&](const SOccupant& occupant) {
        if (const CLiveRanges::Segment* const part = PartFrom(gap, occupant.reg, first))
            gap.last = std::min(gap.last, part->first - 1);
        return gap.last < last;
    });
    if (gap.last >= last)
        place.gap = gap;
}

// Shortens the gap when the register becomes an occupant of its place.
void COccupiedPlaces::Narrow(SGap& gap, uint32_t reg) const
{
    if (gap.last < ranges_.FirstOf(reg) || ranges_.LastOf(reg) < gap.first)
        return;
    const CLiveRanges::Segment* const part = PartFrom(gap, reg, gap.first);
    if (!part || part->first > gap.last)
        return;
    // Parts at 120 to 130 and 160 to 170 turn a gap from 100 to 200 into 131 to 159. The free
    // stretch in front is given up, as a gap is a single range.
    gap.first = part->last + 1;
    if (const CLiveRanges::Segment* const next = PartFrom(gap, reg, gap.first))
        gap.last = std::min(gap.last, next->first - 1);
}

const COccupiedPlaces::SCrowd* COccupiedPlaces::FindCrowd(const SPlace& place) const
{
    if (!Ok(crowds_.Resize(Size())))
        return nullptr;
    SCrowd& crowd = crowds_[static_cast<uint32_t>(&place - all_.begin())];
    if (crowd.sample != kNone)
        return &crowd;
    Array<uint32_t> all;
    ErrorCode status = ErrorCode::Success;
    place.Find(kNowhere, std::numeric_limits<int32_t>::max(), [&](const SOccupant& occupant) {
        Merge(status, all.PushBack(occupant.reg));
        return false;
    });
    // Find lists late beginnings first. Reversed, each list's occupants are mostly appended,
    // without moving others.
    for (const uint32_t reg : std::views::reverse(all))
        Merge(status, Join(crowd, reg));
    if (Ok(status))
        return &crowd;
    // A crowd that lacks occupants would report a taken place as free.
    crowd = {};
    return nullptr;
}

ErrorCode COccupiedPlaces::Join(SCrowd& crowd, uint32_t reg) const
{
    ErrorCode status = ErrorCode::Success;
    if (crowd.sample == kNone)
        crowd.sample = reg;
    // The live segments leave out where the register waits, so that list may answer only for
    // registers that spare the sample too.
    if (ranges_.HasFewParts(reg) && ranges_.SpareEachOther(crowd.sample, reg))
        ranges_.ForEachSegment(reg, [&](const CLiveRanges::Segment& alive) {
            crowd.alive.Add({reg, alive.first, alive.last}, status);
        });
    else
        crowd.others.Add({reg, ranges_.FirstOf(reg), ranges_.LastOf(reg)}, status);
    return status;
}

// Groups placed one after the other mostly meet the same occupant (`rival`), or find the place free (`gap`):
// both are remembered.
const COccupiedPlaces::SOccupant* COccupiedPlaces::FindAmongMany(const SPlace& place, uint32_t reg) const
{
    if (place.rival.reg != kNone && ranges_.Interferes(place.rival.reg, reg))
        return &place.rival;
    constexpr uint32_t kMany = 64;
    uint32_t asked = 0;
    const SOccupant* found =
        place.Find(ranges_.FirstOf(reg), ranges_.LastOf(reg), [&](const SOccupant& occupant) {
            return ++asked > kMany || ranges_.Interferes(occupant.reg, reg);
        });
    // The 65th occupant only stopped the search and was never compared, so what was found says
    // nothing yet.
    if (asked > kMany)
        found = FindFarConflict(place, reg);
    if (found)
        place.rival = *found;
    else
        FindGap(place, reg);
    return found;
}

// A register needed here and there all over a long program has thousands of occupants between its parts.
const COccupiedPlaces::SOccupant* COccupiedPlaces::FindFarConflict(const SPlace& place, uint32_t reg) const
{
    const auto interferes = [&](const SOccupant& occupant) { return ranges_.Interferes(occupant.reg, reg); };
    if (!ranges_.HasFewParts(reg))
        return place.Find(ranges_.FirstOf(reg), ranges_.LastOf(reg), interferes);
    const SOccupant* found = nullptr;
    const SCrowd* const crowd = FindCrowd(place);
    if (crowd && ranges_.SpareEachOther(crowd->sample, reg)) {
        found = crowd->others.Find(ranges_.FirstOf(reg), ranges_.LastOf(reg), interferes);
        ranges_.ForEachSegment(reg, [&](const CLiveRanges::Segment& alive) {
            if (!found)
                found = crowd->alive.Find(alive.first, alive.last, interferes);
        });
        return found;
    }
    int32_t start = kNowhere, asked = kNowhere;
    ranges_.FindPart(reg, [&](const CLiveRanges::Segment& part) {
        // Interferes compares whole registers, not parts. After a part from 10 to 20, occupants
        // that begin up to 20 either met it or ended before 10, so the next part skips them. When
        // the parts start over further in front, that no longer holds.
        if (part.first < start) // from here on it only waits
            asked = kNowhere;
        // Occupants that begin in an earlier part, or in front of it, were compared there.
        found = place.Find(part.first, part.last, interferes, asked);
        start = part.first;
        asked = std::max(asked, part.last);
        return found != nullptr;
    });
    return found;
}

} // namespace OXA
