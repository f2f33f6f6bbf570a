// Values that end and begin at different times may leave enough registers free, but none of them side by
// side. Some values then go elsewhere in the middle of their lives, which costs a copy each and no memory.
#pragma once

#include "passes/regalloc/live_ranges.h"
#include "support/bit_set.h"

namespace OXA {

class CBasicBlock;
class CIRInstruction;
class CIRProgram;

class CValueMoves
{
public:
    // The places are those of all groups that begin before the one that found none.
    CValueMoves(CIRProgram& program, const CLiveRanges& ranges, const Array<uint32_t>& places,
                uint32_t registers)
        : program_(program), ranges_(ranges), places_(places), registers_(registers)
    {
    }

    // Clears the run of registers whose values are the cheapest to move, in front of the instruction that
    // writes the group. Adds the places of their new registers, counted from 1. The live registers are to be
    // found anew then. Returns false when nothing could be moved.
    bool MakeRoom(const SRegisterGroup& group, Array<uint32_t>& newPlaces, ErrorCode& status);

private:
    struct SPlace
    {
        const SRegisterGroup* occupant = nullptr; // when the group begins
        bool stays = false;
        int32_t reserved = std::numeric_limits<int32_t>::max(); // from here on
    };
    struct SMove
    {
        const SRegisterGroup* group;
        uint32_t place;
    };

    CIRInstruction* FindWriter(const SRegisterGroup& group);
    ErrorCode FindOccupants();
    ErrorCode FindNeeded();
    bool MayMove(const SRegisterGroup& group) const;
    uint32_t CostOf(const SRegisterGroup& group) const;
    uint32_t CostOfWindow(const SRegisterGroup& group, uint32_t start) const;
    bool FindMoves(const SRegisterGroup& group, uint32_t start, Array<SMove>& moves, ErrorCode& status) const;
    uint32_t FindPlace(const SRegisterGroup& group, uint32_t start, uint32_t end,
                       const Array<SMove>& moves) const;
    ErrorCode Apply(const Array<SMove>& moves, Array<uint32_t>& newPlaces);

    CIRProgram& program_;
    const CLiveRanges& ranges_;
    const Array<uint32_t>& places_;
    const uint32_t registers_;
    CBasicBlock* block_ = nullptr;
    CIRInstruction* writer_ = nullptr;
    int32_t start_ = 0;     // where it writes the group
    CDynamicBitSet needed_; // registers that the writer names, others read or tables point to
    Array<SPlace> file_;
};

} // namespace OXA
