// The thread's scratch memory while spilled values get their places there. Long programs spill more values
// than messages can reach, but few are needed at a time.
#pragma once

#include "passes/regalloc/live_ranges.h"

namespace OXA {

struct SScratchAreas;

class CScratchPlaces
{
public:
    // Without live ranges, no values share their memory.
    CScratchPlaces(SScratchAreas& areas, const CLiveRanges* ranges) : areas_(areas), ranges_(ranges) {}

    // The first of so many places side by side. Groups come in the order in which their values begin.
    uint32_t Take(const SRegisterGroup& group, uint32_t places, ErrorCode& status);

private:
    // Where a value is needed last. Between functions that is far on, for a function keeps what any of its
    // callers needs. But two values that a single function writes are only in each other's way where its own
    // code needs both.
    struct SEnd
    {
        int32_t last;
        const CIRFunction* writer; // null where several functions write the value
        int32_t lastAtWriter;
    };
    // Places side by side, which one group takes.
    struct SRow
    {
        SEnd end;
        uint32_t place;
    };

    SEnd EndOf(const SRegisterGroup& group) const;
    const CIRFunction* WriterOf(const SRegisterGroup& group) const;

    SScratchAreas& areas_;
    const CLiveRanges* const ranges_;
    Array<SRow> rows_[17]; // by their length: heaps that begin with the one that is free first
};

} // namespace OXA
