#include "passes/regalloc/live_ranges.h"

#include <algorithm>
#include <functional>

namespace OXA {

ErrorCode CLiveRanges::Initialize()
{
    ErrorCode status = CRegisterGroupSet::Initialize();
    Merge(status, values_.Resize(registerCount));
    Merge(status, fillings.Resize(registerCount));
    Merge(status, segments_.Reserve(registerCount));
    return status;
}

void CLiveRanges::Prepend(Segments& segments, const Segment& segment)
{
    Merge(status_, segments_.PushBack(segment));
    if (!Ok(status_))
        return;
    const uint32_t added = segments_.Size() - 1;
    segments_.Back().next = segments.first;
    (segments.first == kNone ? segments.last : segments_[segments.first].previous) = added;
    segments.first = segments.known = segments.other = added;
}

// Searches from the nearer known segment and from the end of the list beyond the position, in turns: two
// values that are carried along the whole program would otherwise lead each other through all of it.
uint32_t CLiveRanges::FindBehindFirst(Segments& segments, int32_t position) const
{
    if (const uint32_t next = segments_[segments.known].next;
        next != kNone && segments_[segments.known].last < position && segments_[next].last >= position)
        return segments.Note(next);
    if (segments_[segments.last].last < position)
        return kNone;
    // Searches alternate between the places where nested constructs begin and those where they end.
    if (Distance(segments.other, position) < Distance(segments.known, position))
        std::swap(segments.known, segments.other);
    uint32_t found = segments.known;
    if (segments_[found].last >= position) {
        constexpr uint32_t kNear = 16;
        uint32_t steps = 0;
        for (uint32_t first = segments.first;; first = segments_[first].next, ++steps) {
            if (segments_[first].last >= position)
                return steps < kNear ? first : segments.Note(first);
            const uint32_t before = segments_[found].previous;
            if (segments_[before].last < position)
                return segments.Note(found);
            found = before;
        }
    }
    for (uint32_t last = segments.last;; last = segments_[last].previous) {
        found = segments_[found].next;
        if (segments_[found].last >= position)
            return segments.Note(found);
        if (segments_[segments_[last].previous].last < position)
            return segments.Note(last);
    }
}

// The case of Need where no segment is open, or where the open one ends no later than the position.
bool CLiveRanges::NeedAgain(Value& value, int32_t position, int32_t lastRead)
{
    const uint32_t known = value.alive.first;
    const bool isOpen = known != kNone && segments_[known].isOpen;
    const uint32_t next = isOpen ? segments_[known].next : known;
    // An instruction may read late what it also writes: the old value ends where the new one begins.
    const int32_t last = next == kNone ? position : std::min(position, segments_[next].first - 1);
    value.first = std::min(value.first, last);
    value.last = std::max(value.last, last);
    lastRead = std::min(lastRead, last);
    if (!isOpen) {
        Prepend(value.alive, {.first = last, .last = position, .lastRead = lastRead, .isOpen = true});
        ++value.count;
        return true;
    }
    Segment& segment = segments_[known];
    segment.first = std::min(segment.first, last);
    segment.last = std::max(segment.last, last);
    segment.lastRead = std::max(segment.lastRead, lastRead);
    return false;
}

void CLiveRanges::Begin(uint32_t reg, const Segment& start)
{
    Value& value = values_[reg];
    if (value.alive.first == kNone)
        return;
    Segment& segment = segments_[value.alive.first];
    value.first = std::min(value.first, start.first);
    value.ignoresChannels |= start.ignoresChannels;
    if (start.isWritten)
        value.lastWrite = std::max(value.lastWrite, start.first);
    const Segment known = segment;
    segment = start;
    segment.last = std::max(known.last, start.first);
    segment.lastRead = known.lastRead;
    segment.next = known.next;
}

void CLiveRanges::Wait(uint32_t reg, int32_t first, int32_t last)
{
    Value& value = values_[reg];
    value.first = std::min(value.first, first);
    value.last = std::max(value.last, last);
    Segments& waiting = value.waiting;
    // Where the register is alive between two loops, one waiting segment does for both.
    const uint32_t alive = value.alive.first;
    const int32_t aliveTo = alive != kNone && segments_[alive].isOpen ? segments_[alive].last : last;
    if (waiting.first != kNone && segments_[waiting.first].first <= std::max(last, aliveTo) + 1)
        segments_[waiting.first].first = std::min(segments_[waiting.first].first, first);
    else
        Prepend(waiting, {.first = first, .last = last});
}

void CLiveRanges::KeepThroughout(uint32_t reg)
{
    Merge(status_, AddRange(reg, 1, RegisterSpace::Ordinary));
    Value& value = values_[classes.Find(reg)];
    value.first = start - 1;
    value.last = -1;
    value.alive = {};
    Prepend(value.alive,
            {.first = value.first, .last = value.last, .lastRead = value.last, .isWritten = true});
}

// Segments that overlap clash when the later one begins with a write, unless that takes over the other value.
// If it begins with a block, both values come from other blocks, where a clash is found.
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

// Looks where the two values clashed last, for long programs ask for the same two again and again. If a value
// that joined one of them since has settled that clash, the next one is mostly a little further on.
bool CLiveRanges::MeetAgain(uint32_t a, uint32_t b, uint32_t steps) const
{
    const Value &value = values_[a], &other = values_[b];
    if (value.rival != b && other.rival != a)
        return false;
    return MeetAlive(a, b, value.rival == b ? value.clash : other.clash, steps);
}

bool CLiveRanges::MeetAlive(uint32_t a, uint32_t b, int32_t start, uint32_t steps) const
{
    Value &value = values_[a], &other = values_[b];
    for (uint32_t i = FindFrom(value.alive, start), k = FindFrom(other.alive, start);
         i != kNone && k != kNone && steps != 0; --steps) {
        const Segment &x = segments_[i], &y = segments_[k];
        if (x.last >= y.first && y.last >= x.first && Clash(x, a, y, b)) {
            value.rival = b;
            other.rival = a;
            value.clash = other.clash = std::max(x.first, y.first);
            return true;
        }
        if (x.last < y.last)
            i = FindNext(value.alive, i, y.first);
        else
            k = FindNext(other.alive, k, x.first);
    }
    return false;
}

// Whether writes to one register spare channels that wait for the other. Flags have a bit for each.
bool CLiveRanges::WritesLike(uint32_t writer, uint32_t waiting) const
{
    return footprints_ &&
           (footprints_->Agree(writer, waiting) || Group(GroupOf(writer)).space == RegisterSpace::Extra);
}

bool CLiveRanges::SpareEachOther(uint32_t a, uint32_t b) const
{
    if (!footprints_) // no channels wait
        return true;
    const uint32_t x = classes.Find(a), y = classes.Find(b);
    return WritesLike(x, y) && !values_[x].ignoresChannels && !values_[y].ignoresChannels;
}

bool CLiveRanges::Overwrites(uint32_t writer, uint32_t waiting, uint32_t steps) const
{
    uint32_t i = FindFrom(values_[waiting].waiting, values_[writer].first);
    if (i == kNone)
        return false;
    const bool sparesChannels = WritesLike(writer, waiting);
    if (sparesChannels && !values_[writer].ignoresChannels)
        return false;
    const int32_t lastWrite = values_[writer].lastWrite;
    for (uint32_t k = FindFrom(values_[writer].alive, segments_[i].first);
         i != kNone && k != kNone && segments_[i].first <= lastWrite && steps != 0; --steps) {
        const Segment &place = segments_[i], &written = segments_[k];
        if (place.last < written.first) {
            i = FindNext(values_[waiting].waiting, i, written.first);
            continue;
        }
        if (written.first >= place.first && written.isWritten && (written.ignoresChannels || !sparesChannels))
            return true;
        k = FindNext(values_[writer].alive, k, place.first);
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
    const auto overwrites = [this](uint32_t writer, uint32_t waiting, uint32_t steps = kNone) {
        return values_[waiting].waiting.first != kNone && Overwrites(writer, waiting, steps);
    };
    // A value that is written all over the program mostly overwrites a waiting one within a few segments.
    constexpr uint32_t kMany = 64; // segments
    constexpr uint32_t kFew = 8;
    if (value.count + other.count > kMany &&
        (overwrites(x, y, kFew) || overwrites(y, x, kFew) || MeetAgain(x, y, kMany)))
        return true;
    return MeetAlive(x, y, std::max(value.first, other.first), kNone) || overwrites(x, y) || overwrites(y, x);
}

// Whether a segment of the register only keeps what was there before.
bool CLiveRanges::Continues(const Segment& segment, uint32_t reg) const
{
    return !segment.isWritten ||
           (segment.isCopy && segment.original != kNone && classes.Same(segment.original, reg));
}

const CLiveRanges::SFunctionPlace* CLiveRanges::CodeAt(int32_t position) const
{
    const auto found = std::ranges::lower_bound(code, position, std::greater(), &SFunctionPlace::position);
    return found != code.end() ? &*found : &code.Back(); // inputs come in front of the code
}

int32_t CLiveRanges::LastIn(const CIRFunction& function, const Segment& segment) const
{
    int32_t last = segment.last;
    for (const SFunctionPlace* place = CodeAt(last); last >= segment.first; ++place) {
        if (place->function == &function)
            return last;
        if (place + 1 == code.end())
            break;
        last = place->position - 1;
    }
    return std::numeric_limits<int32_t>::min();
}

int32_t CLiveRanges::StartOf(const SRegisterGroup& group) const
{
    int32_t start = std::numeric_limits<int32_t>::max();
    for (uint32_t reg = group.first; reg < group.End(); ++reg)
        start = std::min(start, FirstOf(reg));
    return start;
}

ErrorCode CLiveRanges::SortGroups()
{
    constexpr int32_t kNeverAlive = std::numeric_limits<int32_t>::max();
    Array<SStart> starts;
    ErrorCode status = starts.Resize(GroupCount());
    int32_t first = kNeverAlive, end = std::numeric_limits<int32_t>::min();
    uint32_t count = 0;
    for (uint32_t i = 0; i < starts.Size(); ++i) {
        if (Group(i).count == 0)
            continue;
        const int32_t position = StartOf(Group(i));
        first = std::min(first, position);
        end = std::max(end, position != kNeverAlive ? position + 1 : end);
        starts[count++] = {position, i};
    }
    Merge(status, starts.Resize(count));
    const uint32_t positions = first < end ? static_cast<uint32_t>(end - first) : 0;
    const auto indexOf = [&](const SStart& group) {
        return group.position == kNeverAlive ? positions : static_cast<uint32_t>(group.position - first);
    };
    Array<uint32_t> next; // by position: where the next group that starts there goes
    Merge(status, next.Resize(positions + 2));
    Merge(status, order.Resize(starts.Size()));
    if (!Ok(status))
        return status;
    for (const SStart& group : starts)
        ++next[indexOf(group) + 1];
    for (uint32_t i = 0; i < positions; ++i)
        next[i + 1] += next[i];
    for (const SStart& group : starts)
        order[next[indexOf(group)]++] = group;
    return status;
}

// Merges two lists in the order of the code, without overlaps. Segments in front of the other list's next one
// stay linked as they are.
CLiveRanges::Segments CLiveRanges::MergeSegments(Segments a, Segments b, const Segments& longer, uint32_t reg)
{
    Segments merged;
    uint32_t places[] = {longer.known, longer.other};
    while (a.first != kNone || b.first != kNone) {
        const bool takesFirst =
            b.first == kNone || (a.first != kNone && segments_[a.first].first <= segments_[b.first].first);
        Segments& source = takesFirst ? a : b;
        const uint32_t taken = source.first, other = (takesFirst ? b : a).first;
        Segment& segment = segments_[taken];
        uint32_t last = taken;
        if (merged.last != kNone && segments_[merged.last].last + 1 >= segment.first) {
            Segment& earlier = segments_[merged.last];
            const int32_t lastRead = std::max(earlier.lastRead, segment.lastRead);
            if (Continues(segment, reg)) {
                earlier.last = std::max(earlier.last, segment.last);
                earlier.lastRead = lastRead;
                std::ranges::replace(places, taken, merged.last);
                BeginWith(source, segment.next);
                continue;
            }
            segment.last = std::max(earlier.last, segment.last);
            segment.lastRead = lastRead;
            earlier.last = segment.first - 1;
            earlier.lastRead = std::min(earlier.lastRead, earlier.last);
        } else if (other == kNone) {
            last = source.last;
        } else if (const uint32_t next = FindFrom(source, segments_[other].first - 1); next != taken) {
            last = next == kNone ? source.last : segments_[next].previous;
        }
        BeginWith(source, segments_[last].next);
        segment.previous = merged.last;
        (merged.last == kNone ? merged.first : segments_[merged.last].next) = taken;
        merged.last = last;
        merged.known = taken; // the next search goes on near the place where the two met last
    }
    segments_[merged.last].next = kNone;
    const int32_t met = segments_[merged.known].last;
    merged.other = places[Distance(places[0], met) < Distance(places[1], met)];
    return merged;
}

// Drops the segments in front of this one.
void CLiveRanges::BeginWith(Segments& segments, uint32_t first) const
{
    segments.first = first;
    for (uint32_t* const place : {&segments.known, &segments.other})
        if (first != kNone && segments_[*place].first < segments_[first].first)
            *place = first;
}

void CLiveRanges::JoinGroups(uint32_t from, uint32_t into, uint32_t offset)
{
    const SRegisterGroup gone = Group(from);
    const uint32_t target = Group(into).first + offset;
    CRegisterGroupSet::JoinGroups(from, into, offset);
    for (uint32_t i = 0; i < gone.count; ++i) {
        const Value& old = values_[gone.first + i];
        Value& value = values_[target + i];
        for (Segments Value::*const list : {&Value::alive, &Value::waiting}) {
            const Segments& added = old.*list;
            Segments& known = value.*list;
            if (known.first == kNone)
                known = added;
            else if (added.first != kNone)
                known = MergeSegments(added, known, old.count > value.count ? added : known, target + i);
        }
        value.first = std::min(old.first, value.first);
        value.last = std::max(old.last, value.last);
        value.ignoresChannels |= old.ignoresChannels;
        value.lastWrite = std::max(old.lastWrite, value.lastWrite);
        value.count += old.count;
    }
}

} // namespace OXA
