// Some of a function's instructions by their blocks, for passes that would otherwise look for them among all
// others again and again.
#pragma once

#include "ir/graph/flow_graph.h"

#include <span>

namespace OXA {

// True as long as none of them leaves its block.
class CInstructionIndex
{
public:
    ErrorCode Reset(const CFlowGraph& graph)
    {
        all_.Clear();
        runs_.Clear();
        return runs_.Resize(graph.BlockNumberLimit());
    }
    // Those of a block come one behind the other.
    ErrorCode Add(CIRInstruction& ir)
    {
        Run& run = runs_[ir.block->number];
        if (run.end == 0)
            run.first = all_.Size();
        const ErrorCode status = all_.PushBack(&ir);
        run.end = all_.Size();
        return status;
    }

    std::span<CIRInstruction* const> All() const { return {all_.Data(), all_.Size()}; }
    std::span<CIRInstruction* const> Of(const CBasicBlock& block) const
    {
        const Run& run = runs_[block.number];
        return All().subspan(run.first, run.end - run.first);
    }

private:
    struct Run
    {
        uint32_t first = 0;
        uint32_t end = 0;
    };

    Array<CIRInstruction*> all_;
    Array<Run> runs_; // by the numbers of blocks
};

} // namespace OXA
