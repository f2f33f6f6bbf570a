#include "passes/analysis/block_worklist.h"

#include "passes/base/program_walks.h"

#include <algorithm>
#include <bit>

namespace OXA {

ErrorCode CBlockWorklist::Fill(const CIRProgram& program, uint32_t order)
{
    blocks_.Clear();
    Array<CIRFunction*> functions;
    ErrorCode status = SortByCalls(program, functions);
    if ((order & kCallersFirst) == 0)
        std::ranges::reverse(functions);
    for (const CIRFunction* function : functions) {
        const uint32_t first = blocks_.Size();
        for (CBasicBlock& block : function->flowGraph->Blocks())
            Merge(status, blocks_.PushBack(&block));
        if ((order & kFromEnd) != 0)
            std::reverse(blocks_.begin() + first, blocks_.end());
    }
    return Start(status);
}

// Callers first. Those that call one another in a circle come last.
ErrorCode CBlockWorklist::SortByCalls(const CIRProgram& program, Array<CIRFunction*>& functions)
{
    ErrorCode status = ErrorCode::Success;
    // Until the blocks have their positions, that of its entry tells how many calls of a function are still
    // to come.
    ForEachFunction(program, [&](CIRFunction& function) {
        function.flowGraph->entry->position = function.callers.Size();
        if (function.callers.Empty())
            Merge(status, functions.PushBack(&function));
    });
    if (program.functions.Size() == 1)
        return status;
    for (uint32_t i = 0; i < functions.Size() && Ok(status); ++i)
        for (const CBasicBlock& block : functions[i]->flowGraph->Blocks())
            ForEachCall(program, block, [&](const CIRInstruction&, CIRFunction& callee) {
                if (--callee.flowGraph->entry->position == 0)
                    Merge(status, functions.PushBack(&callee));
            });
    ForEachFunction(program, [&](CIRFunction& function) {
        if (function.flowGraph->entry->position != 0)
            Merge(status, functions.PushBack(&function));
    });
    return status;
}

ErrorCode CBlockWorklist::Fill(const CFlowGraph& graph)
{
    blocks_.Clear();
    ErrorCode status = ErrorCode::Success;
    for (CBasicBlock& block : graph.Blocks())
        Merge(status, blocks_.PushBack(&block));
    return Start(status);
}

// All of them wait.
ErrorCode CBlockWorklist::Start(ErrorCode status)
{
    waiting_.Clear();
    waitingWords_.Clear();
    Merge(status, waiting_.Resize((blocks_.Size() + 63) / 64));
    Merge(status, waitingWords_.Resize((waiting_.Size() + 63) / 64));
    if (!Ok(status))
        return status;
    for (uint32_t i = 0; i < blocks_.Size(); ++i) {
        blocks_[i]->position = i;
        Add(*blocks_[i]);
    }
    next_ = 0;
    isLaterRound_ = false;
    return status;
}

uint32_t CBlockWorklist::TakePosition()
{
    uint32_t position = FindFrom(next_);
    if (position == kNone) {
        isLaterRound_ = true;
        position = FindFrom(0);
        if (position == kNone)
            return kNone;
    }
    uint64_t& word = waiting_[position / 64];
    word &= ~(uint64_t{1} << (position % 64));
    if (word == 0)
        waitingWords_[position / 4096] &= ~(uint64_t{1} << (position / 64 % 64));
    next_ = position + 1;
    return position;
}

// The first one that waits there or behind.
uint32_t CBlockWorklist::FindFrom(uint32_t position) const
{
    const uint64_t bits = waiting_.Get(position / 64) >> (position % 64);
    if (bits != 0)
        return position + static_cast<uint32_t>(std::countr_zero(bits));
    uint32_t word = position / 64 + 1, group = word / 64;
    uint64_t words = waitingWords_.Get(group) >> (word % 64) << (word % 64);
    while (words == 0 && ++group < waitingWords_.Size())
        words = waitingWords_[group];
    if (words == 0)
        return kNone;
    word = group * 64 + static_cast<uint32_t>(std::countr_zero(words));
    return word * 64 + static_cast<uint32_t>(std::countr_zero(waiting_[word]));
}

} // namespace OXA
