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
    Merge(status, waiting_.Resize((blocks_.Size() + 63) / 64));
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

CBasicBlock* CBlockWorklist::Take()
{
    if (!FindNext()) {
        next_ = 0;
        isLaterRound_ = true;
        if (!FindNext())
            return nullptr;
    }
    waiting_[next_ / 64] &= ~(uint64_t{1} << (next_ % 64));
    return blocks_[next_++];
}

// Whether somebody waits from there on.
bool CBlockWorklist::FindNext()
{
    uint32_t word = next_ / 64;
    if (word >= waiting_.Size())
        return false;
    uint64_t bits = waiting_[word] >> (next_ % 64) << (next_ % 64);
    while (bits == 0 && ++word < waiting_.Size())
        bits = waiting_[word];
    next_ = word * 64 + static_cast<uint32_t>(std::countr_zero(bits));
    return bits != 0;
}

} // namespace OXA
