// The native code of one kernel while it is made, and all that points into it.
#pragma once

#include "native/instruction_format.h"
#include "native/labels.h"
#include "native/subroutine_positions.h"
#include "support/arrays.h"
#include "support/chunk_buffer.h"

#include <span>

namespace OXA {

class CNativeCode : public HeapAllocated
{
public:
    // --- Appending
    ErrorCode Append(const SNativeInstruction& instruction, const JumpLabels& labels = {});
    uint32_t Count() const { return bytes_.Size() / sizeof(SNativeInstruction); }

    uint32_t NewLabel() { return labels_.New(); }
    // The label names the next instruction.
    ErrorCode MarkLabel(uint32_t label) { return labels_.Mark(label, Count()); }

    // Blocks bound what later passes may reorder. They are runs of the code, each known by its last
    // instruction.
    ErrorCode EndBlock();
    ErrorCode IsolateLastInstruction();
    std::span<const uint32_t> BlockEnds() const { return {blockEnds_.Data(), blockEnds_.Size()}; }

    CSubroutinePositions subroutines;

    // --- Finishing
    // The whole code; empty without memory.
    std::span<SNativeInstruction> Instructions();
    // Puts a copy of the instruction in front of each of the given ones, which ascend. Labels, jumps
    // and blocks move along; a jump to one of the given instructions skips the new one. Distances
    // that stand in the code are wrong afterwards, until ResolveJumps runs again.
    ErrorCode InsertBefore(std::span<const uint32_t> places, const SNativeInstruction& instruction);
    // Writes the distance to its labels into every branch. Fails for a label that was never marked,
    // for a target that is not what the opcode expects there, and for a distance outside its field.
    ErrorCode ResolveJumps(Generation generation, const SExecutionLimits& limits);

    // What the driver takes, padding included.
    CChunkBuffer& Bytes() { return bytes_; }

    // Empty again, for the next attempt.
    void Reset();

private:
    struct LabelledJump
    {
        uint32_t instruction;
        JumpLabels labels;
        bool oneEarlier; // lands on the instruction in front of the label
    };
    class Resolver;

    CChunkBuffer bytes_;
    CCodeLabels labels_;
    Array<LabelledJump> jumps_; // ascending, as they were appended
    Array<uint32_t> blockEnds_;
};

} // namespace OXA
