#include "passes/analysis/value_sections.h"

#include <algorithm>

namespace OXA {

ErrorCode CValueSections::Compute(const CFlowGraph& graph)
{
    blocks_.Clear();
    const ErrorCode status = blocks_.Resize(graph.BlockNumberLimit());
    const auto isBarrier = [](const CBasicBlock& block) {
        return block.isMarked || block.holdsCall || block.holdsSubroutineCall;
    };
    if (!Ok(status) || std::ranges::none_of(graph.Blocks(), isBarrier))
        return status;
    for (const CBasicBlock& block : graph.Blocks())
        At(block).startsSection = isBarrier(block);

    const auto meetsBarrier = [this](const CBasicBlock& block, bool alongLoops) {
        return std::ranges::any_of(block.predecessors, [&](const CBasicBlock* from) {
            return (from->order >= block.order) == alongLoops &&
                   At(*from).section != At(*block.ImmediateDominator()).section;
        });
    };
    const auto behindEntry = graph.ForwardOrder().subspan(1);
    for (bool changed = true; changed;) {
        changed = false;
        for (const CBasicBlock* block : behindEntry) {
            State& state = At(*block);
            state.startsSection |= meetsBarrier(*block, false);
            state.section = state.startsSection ? block->order : At(*block->ImmediateDominator()).section;
        }
        // A barrier on a loop's way back counts from the next round on.
        for (const CBasicBlock* block : behindEntry)
            if (State& state = At(*block); !state.startsSection && meetsBarrier(*block, true))
                state.startsSection = changed = true;
    }
    return status;
}

} // namespace OXA
