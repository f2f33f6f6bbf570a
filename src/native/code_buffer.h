// The native code of one kernel while it is made, and all that points into it.
#pragma once

#include "native/instruction_format.h"
#include "native/labels.h"
#include "native/subroutine_positions.h"
#include "support/arrays.h"
#include "support/chunk_buffer.h"

#include <span>

namespace OXA {

struct CodeLayout;

class CNativeCode : public HeapAllocated
{
public:
    struct Jump
    {
        uint32_t instruction;
        // Labels at first, then instructions.
        uint32_t jump;
        uint32_t update = kNoLabel;
        bool oneEarlier = false; // lands on the instruction in front of its label
    };

    // --- Appending
    ErrorCode Append(const SNativeInstruction& instruction, const JumpLabels& labels = {});
    uint32_t Count() const { return bytes_.Size() / sizeof(SNativeInstruction); }

    // Another program of the same kernel follows, with labels of its own.
    void BeginProgram()
    {
        ++runs_;
        labels_.BeginProgram();
        bodyLabels_.Clear();
    }
    uint32_t NewLabel() { return labels_.New(); }
    // The label names the next instruction.
    ErrorCode MarkLabel(uint32_t label)
    {
        ++runs_;
        return labels_.Mark(label, Count());
    }
    // Counts the places behind which execution may come from elsewhere.
    uint32_t Runs() const { return runs_; }
    // A call takes copies of its bodies along, in which other calls may have copies of the same body. They
    // come first, so each copy takes the newest label that is left. kNoLabel without memory.
    uint32_t NewLabelOfBody(uint32_t body);
    uint32_t TakeLabelOfBody(uint32_t body);

    // The branch leads to the last instruction. Branches to that one land on the new one, as do those to the
    // label, if there is one.
    ErrorCode InsertBranchBeforeLast(const SNativeInstruction& branch, uint32_t label);

    // Blocks bound what later passes may reorder. They are runs of the code, each known by its last
    // instruction.
    ErrorCode EndBlock();
    ErrorCode IsolateLastInstruction();
    std::span<const uint32_t> BlockEnds() const { return {blockEnds_.Data(), blockEnds_.Size()}; }

    CSubroutinePositions subroutines;

    // --- Finishing, in this order
    // The whole code; empty without memory.
    std::span<SNativeInstruction> Instructions();
    // Finds the instructions where branches land. Fails for a label that was never marked and for a
    // place that is not what the opcode expects.
    ErrorCode BindLabels();
    // Puts a copy of the instruction in front of each of the given ones, which ascend and don't close
    // blocks. Branches and blocks move along; a branch to one of the given instructions lands on the
    // new one, or skips it where its channels can wait behind that. Distances that stand in the code
    // already are wrong until WriteDistances runs again.
    ErrorCode InsertBefore(std::span<const uint32_t> places, const SNativeInstruction& instruction,
                           bool branchesSkip = false);
    std::span<Jump> Jumps() { return {jumps_.Data(), jumps_.Size()}; }
    // A branch that takes its distance from a register stands right behind the move that loads it. Such
    // kernels keep the form in which the distance was counted.
    bool LoadsDistances();
    // The given instruction becomes the jumps of the layout.
    ErrorCode Rearrange(const CodeLayout& layout, const SNativeInstruction& jump);
    // Fails for a distance that its field can't hold.
    ErrorCode WriteDistances(Generation generation, const SExecutionLimits& limits);
    bool hasFarTargets = false; // that was so
    // Gives instructions their 8-byte form where they have one. Only Bytes() is of use then.
    ErrorCode Compact(const PLATFORM_STR& platform, const SExecutionLimits& limits);

    // What the driver takes, padding included.
    CChunkBuffer& Bytes() { return bytes_; }

    // Empty again, for the next attempt.
    void Reset();

private:
    // In bytes; of the first instruction behind the code, too.
    uint32_t PositionOf(uint32_t instruction) const
    {
        constexpr uint32_t kBytes = sizeof(SNativeInstruction);
        return positions_.Empty() ? instruction * kBytes : positions_[instruction];
    }

    CChunkBuffer bytes_;
    uint32_t runs_ = 0;
    CCodeLabels labels_;
    HashMap<uint32_t, uint32_t> bodyLabels_;
    Array<Jump> jumps_;
    Array<uint32_t> blockEnds_;
    Array<uint32_t> positions_; // while they are not all 16 bytes apart
};

} // namespace OXA
