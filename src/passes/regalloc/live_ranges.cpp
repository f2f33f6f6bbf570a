#include "passes/regalloc/live_ranges.h"

#include <algorithm>

namespace OXA {

ErrorCode CLiveRanges::Initialize()
{
    ErrorCode status = CRegisterGroupSet::Initialize();
    Merge(status, values_.Resize(registerCount));
    Merge(status, segments_.Reserve(registerCount));
    return status;
}

uint32_t CLiveRanges::Prepend(uint32_t next, const Segment& segment)
{
    Merge(status_, segments_.PushBack(segment));
    if (!Ok(status_))
        return next;
    segments_.Back().next = next;
    return segments_.Size() - 1;
}

void CLiveRanges::Need(uint32_t reg, int32_t position, int32_t lastRead)
{
    Value& value = values_[classes.Find(reg)];
    if (value.alive == kNone || !segments_[value.alive].isOpen)
        value.alive = Prepend(value.alive, {.first = position, .last = position, .isOpen = true});
    if (!Ok(status_))
        return;
    Segment& segment = segments_[value.alive];
    // An instruction may read late what it writes itself.
    const int32_t last =
        segment.next == kNone ? position : std::min(position, segments_[segment.next].first - 1);
    segment.first = std::min(segment.first, last);
    segment.last = std::max(segment.last, last);
    segment.lastRead = std::max(segment.lastRead, std::min(lastRead, last));
    value.first = std::min(value.first, last);
    value.last = std::max(value.last, last);
}

void CLiveRanges::Begin(uint32_t reg, const Segment& start)
{
    Value& value = values_[classes.Find(reg)];
    if (value.alive == kNone)
        return;
    Segment& segment = segments_[value.alive];
    value.first = std::min(value.first, start.first);
    const Segment known = segment;
    segment = start;
    segment.last = std::max(known.last, start.first);
    segment.lastRead = known.lastRead;
    segment.next = known.next;
}

void CLiveRanges::Wait(uint32_t reg, int32_t first, int32_t last)
{
    Value& value = values_[classes.Find(reg)];
    value.first = std::min(value.first, first);
    value.last = std::max(value.last, last);
    uint32_t& waiting = value.waiting;
    if (waiting != kNone && segments_[waiting].first <= last + 1)
        segments_[waiting].first = std::min(segments_[waiting].first, first);
    else
        waiting = Prepend(waiting, {.first = first, .last = last});
}

// The one that begins later is written while the other one is alive. When both come from other blocks, they
// meet there, too.
bool CLiveRanges::Clash(const Segment& segment, uint32_t reg, const Segment& other, uint32_t otherReg) const
{
    if (segment.first == other.first)
        return segment.isWritten && other.isWritten;
    const bool isLater = segment.first > other.first;
    const Segment& later = isLater ? segment : other;
    const Segment& earlier = isLater ? other : segment;
    const bool isFree = later.isCopy || (earlier.last <= later.end && earlier.lastRead < later.first);
    const bool takesOver =
        later.original != kNone && isFree && classes.Same(later.original, isLater ? otherReg : reg);
    return later.isWritten && !takesOver;
}

bool CLiveRanges::MeetAlive(uint32_t a, uint32_t b) const
{
    for (uint32_t i = values_[a].alive, k = values_[b].alive; i != kNone && k != kNone;) {
        const Segment &x = segments_[i], &y = segments_[k];
        if (x.last >= y.first && y.last >= x.first && Clash(x, a, y, b))
            return true;
        if (x.last < y.last)
            i = x.next;
        else
            k = y.next;
    }
    return false;
}

bool CLiveRanges::Overwrites(uint32_t writer, uint32_t waiting) const
{
    uint32_t i = values_[waiting].waiting;
    if (i == kNone)
        return false;
    // Flags have a bit for each channel.
    const bool sparesChannels = footprints_ && (Group(GroupOf(writer)).space == RegisterSpace::Second ||
                                                footprints_->Agree(writer, waiting));
    for (uint32_t k = values_[writer].alive; i != kNone && k != kNone;) {
        const Segment &place = segments_[i], &written = segments_[k];
        if (place.last < written.first) {
            i = place.next;
            continue;
        }
        if (written.first >= place.first && written.isWritten && (written.ignoresChannels || !sparesChannels))
            return true;
        k = written.next;
    }
    return false;
}

bool CLiveRanges::Interferes(uint32_t a, uint32_t b) const
{
    const uint32_t x = classes.Find(a), y = classes.Find(b);
    if (x == y)
        return true;
    const Value &value = values_[x], &other = values_[y];
    if (value.last < other.first || other.last < value.first)
        return false;
    return MeetAlive(x, y) || Overwrites(x, y) || Overwrites(y, x);
}

// Whether a segment of the register only keeps what was there before.
bool CLiveRanges::Continues(const Segment& segment, uint32_t reg) const
{
    return !segment.isWritten ||
           (segment.isCopy && segment.original != kNone && classes.Same(segment.original, reg));
}

// In the order of the code, without overlaps.
uint32_t CLiveRanges::MergeSegments(uint32_t a, uint32_t b, uint32_t reg)
{
    uint32_t first = kNone, end = kNone;
    while (a != kNone || b != kNone) {
        const bool takesFirst = b == kNone || (a != kNone && segments_[a].first <= segments_[b].first);
        uint32_t& source = takesFirst ? a : b;
        const uint32_t taken = source;
        Segment& segment = segments_[taken];
        source = segment.next;
        if (end != kNone && segments_[end].last + 1 >= segment.first) {
            Segment& before = segments_[end];
            const int32_t lastRead = std::max(before.lastRead, segment.lastRead);
            if (Continues(segment, reg)) {
                before.last = std::max(before.last, segment.last);
                before.lastRead = lastRead;
                continue;
            }
            segment.last = std::max(before.last, segment.last);
            segment.lastRead = lastRead;
            before.last = segment.first - 1;
            before.lastRead = std::min(before.lastRead, before.last);
        }
        (end == kNone ? first : segments_[end].next) = taken;
        end = taken;
        segment.next = kNone;
    }
    return first;
}

void CLiveRanges::JoinGroups(uint32_t from, uint32_t into, uint32_t offset)
{
    const SRegisterGroup gone = Group(from);
    const uint32_t target = Group(into).first + offset;
    CRegisterGroupSet::JoinGroups(from, into, offset);
    for (uint32_t i = 0; i < gone.count; ++i) {
        const Value& old = values_[gone.first + i];
        Value& value = values_[target + i];
        value.alive = MergeSegments(old.alive, value.alive, target + i);
        value.waiting = MergeSegments(old.waiting, value.waiting, target + i);
        value.first = std::min(old.first, value.first);
        value.last = std::max(old.last, value.last);
    }
}

} // namespace OXA
