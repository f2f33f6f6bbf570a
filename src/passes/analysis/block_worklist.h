// Blocks of a program that an analysis still has to look at.
#pragma once

#include "ir/program/ir_program.h"

#include <span>

namespace OXA {

// Hands the blocks out as they stand in the code, or from its end, and goes on with the next round as long as
// some are waiting. A fact then travels the whole way to the next loop in one round.
class CBlockWorklist
{
public:
    enum Order : uint8_t
    {
        kCalleesFirst = 0,
        kCallersFirst = 1,
        kFromEnd = 2, // the blocks of each function
    };

    // Makes all blocks wait. Needs FindCallers: sorted by their calls, most functions need only one round for
    // facts that travel along these.
    ErrorCode Fill(const CIRProgram& program, uint32_t order);

    // Callers first. Functions that call one another in a circle come last. Needs FindCallers.
    static ErrorCode SortByCalls(const CIRProgram& program, Array<CIRFunction*>& functions);

    // The positions of a function's blocks follow one another as they stand in the code.
    static uint32_t PositionOf(const CBasicBlock& block) { return block.graph->firstPosition + block.number; }
    void Add(const CBasicBlock& block) { Add(PositionOf(block)); }
    void Add(uint32_t position)
    {
        const uint32_t turn = TurnOf(position);
        waiting_[turn / 64] |= uint64_t{1} << (turn % 64);
        waitingWords_[turn / 4096] |= uint64_t{1} << (turn / 64 % 64);
    }
    void Add(std::span<CBasicBlock* const> blocks)
    {
        for (const CBasicBlock* block : blocks)
            Add(*block);
    }
    uint32_t Size() const { return blocks_.Size(); }
    CBasicBlock& At(uint32_t position) const { return *blocks_[position]; }
    // Null when no block is waiting.
    CBasicBlock* Take()
    {
        const uint32_t position = TakePosition();
        return position != kNone ? blocks_[position] : nullptr;
    }
    static constexpr uint32_t kNone = UINT32_MAX;
    uint32_t TakePosition();
    // Whether the first round is over, so that blocks come again.
    bool HasHandedOutAll() const { return isLaterRound_; }

private:
    ErrorCode Append(CFlowGraph& graph);
    ErrorCode Start();
    // The turn of a position, and the position of a turn: blocks come in their order or against it.
    uint32_t TurnOf(uint32_t position) const { return isFromEnd_ ? blocks_.Size() - 1 - position : position; }
    uint32_t FindFrom(uint32_t turn) const;
    Array<CBasicBlock*> blocks_; // by their position
    // Bits of the turns that wait, and of the words of waiting_ that hold some: where loops lie in loops, a
    // round has little to do, but all blocks to look through.
    Array<uint64_t> waiting_;
    Array<uint64_t> waitingWords_;
    uint32_t next_ = 0; // turn
    bool isFromEnd_ = false;
    bool isLaterRound_ = false;
};

} // namespace OXA
