// Live ranges of registers: the segments of the code where each one holds a value, with holes in between.
//
// Positions grow in the order of the code up to its end, which is 0, because the ranges are built from there:
// all others are negative. An instruction reads at one position and writes at the next, or has more such
// pairs where it goes register by register. CIRInstruction::position has the first of them without its sign.
#pragma once

#include "passes/regalloc/group_building.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <utility>

namespace OXA {

class CIRFunction;

class CLiveRanges : public CRegisterGroupSet
{
public:
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    // A stretch of the code, with its first and last position, where a register is alive. It begins where the
    // register is written, or at the start of a block that others jump to.
    struct Segment
    {
        int32_t first = 0;
        int32_t last = 0;
        uint32_t previous = kNone; // in the order of the code
        uint32_t next = kNone;
        // Where the value is needed last if a result takes over its register. Otherwise it may be needed for
        // longer: an instruction that keeps a part of its old value copies that part.
        int32_t lastRead = std::numeric_limits<int32_t>::min();
        // The register whose value this write takes over. The two may share a register when that value is
        // needed no longer than up to the end of the instruction, or when the write only copies it.
        uint32_t original = kNone;
        int32_t end = 0; // the last position of the instruction that writes it
        bool isWritten = false;
        bool isCopy = false;
        bool ignoresChannels = false; // writes for channels that follow another branch, too
        bool isOpen = false;          // where it begins is still to be found
    };

    // Footprints are null where channels never follow different branches.
    CLiveRanges(uint32_t registers, CRegisterFootprints* footprints)
        : CRegisterGroupSet(registers), footprints_(footprints)
    {
    }
    ErrorCode Initialize() override;

    // --- To build the segments, walk through the code from its end to its start, and name the registers that
    // stand for their classes.
    // The register is alive up to this position; Begin will tell from where. See Segment::lastRead. Returns
    // whether this opened a segment.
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
    // Channels that wait elsewhere need the register while these positions run.
    void Wait(uint32_t reg, int32_t first, int32_t last);
    // The register holds one value from the start of the code to its end, whatever it did before.
    void KeepThroughout(uint32_t reg);
    ErrorCode Status() const { return status_; }

    // Where the first of the values that share a register begins, and where the last one ends. The first
    // position of a register that is never alive lies behind its last one.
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
    // The first segment that doesn't end in front of a position; null when there is none.
    const Segment* SegmentFrom(uint32_t reg, int32_t position) const
    {
        return SegmentFrom(values_[classes.Find(reg)].alive, position);
    }
    // Like SegmentFrom, but where channels that wait elsewhere need the register.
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
    // Visits all segments where running or waiting channels need the register, until isWanted accepts one.
    template <class Visit>
    void FindPart(uint32_t reg, Visit isWanted) const
    {
        const Value& value = values_[classes.Find(reg)];
        for (const uint32_t first : {value.alive.first, value.waiting.first})
            for (uint32_t i = first; i != kNone; i = segments_[i].next)
                if (isWanted(segments_[i]))
                    return;
    }

    // What a message moves to a register of its payload.
    struct SFilling
    {
        uint32_t value = 0;  // stands for its header or constants, or for its channels; 0: nothing
        bool isCopy = false; // of a value in these channels, unless that takes the register itself
    };
    Array<SFilling> fillings; // by register

    struct SPayload
    {
        int32_t end; // of the message that sends it
        uint32_t first;
    };
    // Payloads with fillings, the last one in the code first:
    Array<SPayload> payloads;

    struct SSample
    {
        int32_t position; // of the message
        uint32_t result;
    };
    // Sampling messages, the last one in the code first:
    Array<SSample> samples;
    Array<CIRInstruction*> ties; // instructions with sources that may share registers with results
    int32_t start = 0;           // of the code, which ends at 0

    struct SFunctionPlace
    {
        int32_t position;
        const CIRFunction* function;
    };
    // Of programs with several functions, the last place in the code first: where each function is called,
    // and from where on each one's own code runs, up to the next such place.
    Array<SFunctionPlace> calls, code;
    const CIRFunction* FunctionAt(int32_t position) const { return CodeAt(position)->function; }
    // The last position of a segment in the function's own code, or one in front of the whole program.
    int32_t LastIn(const CIRFunction& function, const Segment& segment) const;

    // Where the first value of a group begins.
    struct SStart
    {
        int32_t position;
        uint32_t group;
    };
    int32_t StartOf(const SRegisterGroup& group) const;
    // Fills the order, once no more groups join.
    ErrorCode SortGroups();
    // Groups by where they start in the code, then by number. Those that are never alive come last.
    Array<SStart> order;

    // Whether writes to either of two registers spare what the other one holds for channels that wait
    // elsewhere. Registers that do so with a third one do so with each other.
    bool SpareEachOther(uint32_t a, uint32_t b) const;
    // Registers interfere when one is written while the other is needed, unless it takes over that value.
    bool Interferes(uint32_t a, uint32_t b) const override;
    void JoinGroups(uint32_t from, uint32_t into, uint32_t offset) override;

private:
    // A list of segments in the order of the code. A value that is carried along a program has many, and most
    // searches end near the segment that was found last.
    struct Segments
    {
        uint32_t first = kNone;
        uint32_t last = kNone;
        uint32_t known = kNone; // found last; searches begin here, or at `other` if that is nearer
        uint32_t other = kNone;

        // Finding `other` again swaps the two, so that both stay known.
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
        Segments waiting; // where channels that wait elsewhere need it
        int32_t first = std::numeric_limits<int32_t>::max();
        int32_t last = std::numeric_limits<int32_t>::min();
        uint32_t count = 0;           // of the segments in `alive`, before joins made one of several
        bool ignoresChannels = false; // some segment does
        int32_t lastWrite = std::numeric_limits<int32_t>::min();
        // The last value that it was found to interfere with, and where.
        uint32_t rival = kNone;
        int32_t clash = 0;
    };

    const SFunctionPlace* CodeAt(int32_t position) const;
    bool NeedAgain(Value& value, int32_t position, int32_t lastRead);
    bool Clash(const Segment& segment, uint32_t reg, const Segment& other, uint32_t otherReg) const;
    // These look at no more segments than `steps`.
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
        // `known` goes first: in a long program the first segment and the last one lie far off in memory.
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
