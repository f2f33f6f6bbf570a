// The thread's scratch memory while spilled values get their places there. Long programs spill more values
// than it holds, but few are needed at a time.
#pragma once

#include "passes/regalloc/live_ranges.h"
#include "support/hash_map.h"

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
    // When a row is free: for all values, or for others of its writer.
    struct SFree
    {
        int32_t last;
        uint32_t row;
    };
    using Heap = Array<SFree>; // begins with the one that is free first
    struct SRows
    {
        Array<SRow> rows;
        Heap forAll;
        HashMap<const CIRFunction*, Heap> forWriters;
    };

    static uint32_t TakeRow(const SRows& rows, Heap& heap, const CIRFunction* writer, int32_t start);
    static ErrorCode Free(SRows& rows, uint32_t row);
    SEnd EndOf(const SRegisterGroup& group) const;
    const CIRFunction* WriterOf(const SRegisterGroup& group) const;

    SScratchAreas& areas_;
    const CLiveRanges* const ranges_;
    SRows rows_[17]; // by their length
};

} // namespace OXA
