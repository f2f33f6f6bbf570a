/*
 * Keeps the waiting blocks of a program as bits and hands them out in rounds. Fill sorts the
 * functions by their calls, lines up their blocks and makes all of them wait; TakePosition then
 * clears one bit at a time. A block added ahead of next_ still comes in this round, one behind it
 * in the next. Positions rest on firstPosition in the flow graphs, which all lists of a program
 * share, so the latest Fill decides them.
 */
#include "passes/analysis/block_worklist.h"

#include "passes/base/program_walks.h"

#include <algorithm>
#include <bit>

namespace OXA {

ErrorCode CBlockWorklist::Fill(const CIRProgram& program, uint32_t order)
{
    blocks_.Clear();
    isFromEnd_ = (order & kFromEnd) != 0;
    Array<CIRFunction*> functions;
    ErrorCode status = SortByCalls(program, functions);
    const bool areCallersFirst = (order & kCallersFirst) != 0;
    // Turns run against the positions with kFromEnd, which already reverses the functions. So
    // kCallersFirst alone keeps the sorted order, but together with kFromEnd it needs the callees
    // at the front.
    if (areCallersFirst == isFromEnd_)
        std::ranges::reverse(functions);
    for (const CIRFunction* function : functions)
        Merge(status, Append(*function->flowGraph));
    return Ok(status) ? Start() : status;
}

ErrorCode CBlockWorklist::SortByCalls(const CIRProgram& program, Array<CIRFunction*>& functions)
{
    ErrorCode status = ErrorCode::Success;
    // Until blocks have their positions, firstPosition counts the calls of a function whose callers are not
    // yet in the list.
    ForEachFunction(program, [&](CIRFunction& function) {
        // This overwrites the positions of an earlier Fill, so PositionOf is of no use until
        // Append sets them again.
        function.flowGraph->firstPosition = function.callers.Size();
        if (function.callers.Empty())
            Merge(status, functions.PushBack(&function));
    });
    if (program.functions.Size() == 1)
        return status;
    // The list grows while it is walked: a function joins once the last call to it was counted
    // off.
    for (uint32_t i = 0; i < functions.Size() && Ok(status); ++i)
        for (const CBasicBlock& block : functions[i]->flowGraph->Blocks())
            ForEachCall(program, block, [&](const CIRInstruction&, CIRFunction& callee) {
                if (--callee.flowGraph->firstPosition == 0)
                    Merge(status, functions.PushBack(&callee));
            });
    // What still has a count is in a circle of calls, or called from one.
    ForEachFunction(program, [&](CIRFunction& function) {
        if (function.flowGraph->firstPosition != 0)
            Merge(status, functions.PushBack(&function));
    });
    return status;
}

// Reads only the tables of the graph, not the blocks, of which long programs have many.
ErrorCode CBlockWorklist::Append(CFlowGraph& graph)
{
    const Array<CBasicBlock*>& code = graph.Tables().code;
    // Taken before the blocks are added: behind a function of 5 blocks, block 2 of the next one
    // has position 7.
    graph.firstPosition = blocks_.Size();
    ErrorCode status = blocks_.Reserve(blocks_.Size() + code.Size());
    for (CBasicBlock* block : code)
        Merge(status, blocks_.PushBack(block));
    return status;
}

// Makes all blocks wait for the first round.
ErrorCode CBlockWorklist::Start()
{
    waiting_.Clear();
    waitingWords_.Clear();
    ErrorCode status = waiting_.Resize((blocks_.Size() + 63) / 64);
    Merge(status, waitingWords_.Resize((waiting_.Size() + 63) / 64));
    for (uint32_t position = 0; position < blocks_.Size() && Ok(status); ++position)
        Add(position);
    next_ = 0;
    isLaterRound_ = false;
    return status;
}

uint32_t CBlockWorklist::TakePosition()
{
    uint32_t turn = FindFrom(next_);
    if (turn == kNone) {
        isLaterRound_ = true;
        next_ = 0;
        turn = FindFrom(0);
        if (turn == kNone)
            return kNone;
    }
    uint64_t& word = waiting_[turn / 64];
    word &= ~(uint64_t{1} << (turn % 64));
    // A bit here stays set exactly as long as its word holds a waiting turn; FindFrom relies on
    // that.
    if (word == 0)
        waitingWords_[turn / 4096] &= ~(uint64_t{1} << (turn / 64 % 64));
    next_ = turn + 1;
    return TurnOf(turn);
}

// The first waiting turn from this one on.
uint32_t CBlockWorklist::FindFrom(uint32_t turn) const
{
    // After the last turn, next_ equals the number of blocks and may lie behind the last word,
    // hence Get.
    const uint64_t bits = waiting_.Get(turn / 64) >> (turn % 64);
    if (bits != 0)
        return turn + static_cast<uint32_t>(std::countr_zero(bits));
    // The two shifts drop the words already passed: from turn 70 on, the search goes on at word 2.
    uint32_t word = turn / 64 + 1, group = word / 64;
    uint64_t words = waitingWords_.Get(group) >> (word % 64) << (word % 64);
    while (words == 0 && ++group < waitingWords_.Size())
        words = waitingWords_[group];
    if (words == 0)
        return kNone;
    // Bit 2 of group 1 is word 66, which holds the turns from 4224 on.
    word = group * 64 + static_cast<uint32_t>(std::countr_zero(words));
    return word * 64 + static_cast<uint32_t>(std::countr_zero(waiting_[word]));
}

} // namespace OXA
