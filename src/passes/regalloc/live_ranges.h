// Groups of registers whose values are alive in pieces of the code, with holes in between.
#pragma once

#include "passes/regalloc/group_building.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <utility>

namespace OXA {

class CLiveRanges : public CRegisterGroupSet
{
public:
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    // From one position of the code to another; both belong to it. It begins where the register is written,
    // or at the start of a block that others jump to.
    struct Segment
    {
        int32_t first = 0;
        int32_t last = 0;
        uint32_t previous = kNone; // in the order of the code
        uint32_t next = kNone;
        // The last read that doesn't end early when a result takes the value's place.
        int32_t lastRead = std::numeric_limits<int32_t>::min();
        // The register whose value it begins with. Both may be one when that one is needed no longer than up
        // to the end of the instruction, or when this is nothing but a copy.
        uint32_t original = kNone;
        int32_t end = 0;
        bool isWritten = false;
        bool isCopy = false;
        bool ignoresChannels = false; // writes for channels that follow another branch, too
        bool isOpen = false;          // where it begins is still to be found
    };

    // Without footprints, channels never follow different branches.
    CLiveRanges(uint32_t registers, CRegisterFootprints* footprints)
        : CRegisterGroupSet(registers), footprints_(footprints)
    {
    }
    ErrorCode Initialize() override;

    // --- Whoever finds the segments goes through the code from its end to its start, and names the registers
    // that stand for their classes.
    // The register is alive here, from a place that is still to be found. In front of a result that takes its
    // place it may be read for the last time. Returns whether it was not alive behind this.
    bool Need(uint32_t reg, int32_t position, int32_t lastRead)
    {
        Value& value = values_[reg];
        if (value.alive.first == kNone)
            return NeedAgain(value, position, lastRead);
        Segment& segment = segments_[value.alive.first];
        if (!segment.isOpen || position >= segment.last)
            return NeedAgain(value, position, lastRead);
        value.first = std::min(value.first, position);
        segment.first = std::min(segment.first, position);
        segment.lastRead = std::max(segment.lastRead, std::min(lastRead, position));
        return false;
    }
    bool Need(uint32_t reg, int32_t position) { return Need(reg, position, position); }
    void Begin(uint32_t reg, const Segment& start);
    // Channels that are elsewhere still need the register while these positions run.
    void Wait(uint32_t reg, int32_t first, int32_t last);
    // The register holds one value from the start of the code to its end, whatever it did before.
    void KeepThroughout(uint32_t reg);
    ErrorCode Status() const { return status_; }

    // Of the values that share a register: where the first one begins and the last one ends. A register that
    // is never alive begins behind its end.
    int32_t FirstOf(uint32_t reg) const { return values_[classes.Find(reg)].first; }
    int32_t LastOf(uint32_t reg) const { return values_[classes.Find(reg)].last; }
    // Null when it is never alive.
    const Segment* FirstSegment(uint32_t reg) const
    {
        const uint32_t first = values_[classes.Find(reg)].alive.first;
        return first == kNone ? nullptr : &segments_[first];
    }
    // Null when the register is not alive there.
    const Segment* SegmentAt(uint32_t reg, int32_t position) const
    {
        const uint32_t found = FindFrom(values_[classes.Find(reg)].alive, position);
        return found == kNone || segments_[found].first > position ? nullptr : &segments_[found];
    }
    // The first one that doesn't end in front of a position; null when there is none.
    const Segment* SegmentFrom(uint32_t reg, int32_t position) const
    {
        return SegmentFrom(values_[classes.Find(reg)].alive, position);
    }
    // The same for channels that are elsewhere.
    const Segment* WaitFrom(uint32_t reg, int32_t position) const
    {
        return SegmentFrom(values_[classes.Find(reg)].waiting, position);
    }
    template <class Visit>
    void ForEachSegment(uint32_t reg, Visit visit) const
    {
        for (uint32_t i = values_[classes.Find(reg)].alive.first; i != kNone; i = segments_[i].next)
            visit(segments_[i]);
    }
    bool HasFewParts(uint32_t reg) const
    {
        constexpr uint32_t kFew = 100;
        return values_[classes.Find(reg)].count <= kFew;
    }
    // Visits all parts of the code in which anybody needs the register, until one ends the search.
    template <class Visit>
    void FindPart(uint32_t reg, Visit isWanted) const
    {
        const Value& value = values_[classes.Find(reg)];
        for (const uint32_t first : {value.alive.first, value.waiting.first})
            for (uint32_t i = first; i != kNone; i = segments_[i].next)
                if (isWanted(segments_[i]))
                    return;
    }

    struct SSample
    {
        int32_t position; // where it is taken
        uint32_t result;
    };
    // The last one first:
    Array<SSample> samples;
    Array<CIRInstruction*> ties; // instructions with sources that may lie where a result does
    int32_t start = 0;           // of the code, which ends at 0

    // Where the first value of a group begins.
    struct SStart
    {
        int32_t position;
        uint32_t group;
    };
    int32_t StartOf(const SRegisterGroup& group) const;
    // Fills the order, once no more groups join.
    ErrorCode SortGroups();
    // In the order of the code, and of the groups where several start together. Those whose values nobody
    // needs come last.
    Array<SStart> order;

    // Whether neither of two registers changes what the other one holds for channels that wait elsewhere.
    // Those that do so with a third one do so with each other.
    bool SpareEachOther(uint32_t a, uint32_t b) const;
    // Two registers do when one is written while the other one is needed, unless it takes that one over.
    bool Interferes(uint32_t a, uint32_t b) const override;
    void JoinGroups(uint32_t from, uint32_t into, uint32_t offset) override;

private:
    // Segments in the order of the code. A value that is carried along a program has many, and whoever asks
    // for them mostly goes on near the place that was asked for last.
    struct Segments
    {
        uint32_t first = kNone;
        uint32_t last = kNone;
        uint32_t known = kNone; // where the next search begins, or at the other one if that is nearer
        uint32_t other = kNone;

        // Back at the other place, the search keeps both.
        uint32_t Note(uint32_t found)
        {
            if (found == other)
                std::swap(known, other);
            return known = found;
        }
    };

    struct Value
    {
        Segments alive;
        Segments waiting; // the same for channels that are elsewhere
        int32_t first = std::numeric_limits<int32_t>::max();
        int32_t last = std::numeric_limits<int32_t>::min();
        uint32_t count = 0;           // of the segments that it began with
        bool ignoresChannels = false; // some segment does
        int32_t lastWrite = std::numeric_limits<int32_t>::min();
        // The last value that it met, and where.
        uint32_t rival = kNone;
        int32_t clash = 0;
    };

    bool NeedAgain(Value& value, int32_t position, int32_t lastRead);
    bool Clash(const Segment& segment, uint32_t reg, const Segment& other, uint32_t otherReg) const;
    // These look at no more segments than they are told to.
    bool MeetAgain(uint32_t a, uint32_t b, uint32_t steps) const;
    bool MeetAlive(uint32_t a, uint32_t b, int32_t start, uint32_t steps) const;
    bool WritesLike(uint32_t writer, uint32_t waiting) const;
    bool Overwrites(uint32_t writer, uint32_t waiting, uint32_t steps) const;
    bool Continues(const Segment& segment, uint32_t reg) const;
    void Prepend(Segments& segments, const Segment& segment);
    // The first segment that doesn't end in front of a position.
    uint32_t FindFrom(Segments& segments, int32_t position) const
    {
        const uint32_t known = segments.known;
        if (known == segments.first)
            return known == kNone || segments_[known].last >= position ? known
                                                                       : FindBehindFirst(segments, position);
        // In a long program the first segment and the last one are far from all that was looked at before.
        if (segments_[known].last >= position && segments_[segments_[known].previous].last < position)
            return known;
        return segments_[segments.first].last >= position ? segments.first
                                                          : FindBehindFirst(segments, position);
    }
    const Segment* SegmentFrom(Segments& segments, int32_t position) const
    {
        const uint32_t found = FindFrom(segments, position);
        return found == kNone ? nullptr : &segments_[found];
    }
    uint32_t FindBehindFirst(Segments& segments, int32_t position) const;
    // How far it is from the end of a segment to a position.
    int64_t Distance(uint32_t segment, int32_t position) const
    {
        return std::abs(int64_t{segments_[segment].last} - position);
    }
    uint32_t FindNext(Segments& segments, uint32_t before, int32_t position) const
    {
        const uint32_t next = segments_[before].next;
        return next == kNone || segments_[next].last >= position ? next : FindBehindFirst(segments, position);
    }
    Segments MergeSegments(Segments a, Segments b, const Segments& longer, uint32_t reg);
    void BeginWith(Segments& segments, uint32_t first) const;

    CRegisterFootprints* const footprints_;
    Array<Value> values_; // by the register that stands for a class
    Array<Segment> segments_;
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
