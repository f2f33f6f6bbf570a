/*
 * Walks a block once in code order and removes render target writes for which no colour was
 * computed. Such a write must first pass its end-of-thread and last-target marks to an earlier one
 * that stays, so the walk remembers the last kept write of each half and the last kept one
 * overall. A write that can't pass its marks on stays, empty as it is.
 */
#include "passes/late/redundant_outputs.h"

#include "ir/classes/message/render_target_write.h"

#include <algorithm>

namespace OXA {
namespace {

CIRRenderTargetWrite* AsOutput(CIRInstruction* ir)
{
    return ir && ir->kind == IRKind::RenderTargetWrite ? As<CIRRenderTargetWrite>(ir) : nullptr;
}

} // namespace

void CRedundantOutputsPass::VisitBlock(CBasicBlock& block)
{
    if (!block.kinds.Has(IRKind::RenderTargetWrite))
        return;
    CIRRenderTargetWrite* previous[2] = {}; // of each half of a wide dispatch
    CIRRenderTargetWrite* last = nullptr;
    const CIRRenderTargetWrite* first = nullptr; // with a header, which names the target
    for (CIRInstruction& ir : block.Instructions()) {
        CIRRenderTargetWrite* write = AsOutput(&ir);
        if (!write) {
            // Any other instruction ends the run, so marks are never handed back across it. The
            // first write with a header is remembered for the whole block.
            if (ir.opcode != IROpcode::DeclareRegister)
                previous[0] = previous[1] = last = nullptr;
            continue;
        }
        if (write->access.hasHeader && !first)
            first = write;
        // Of messages with headers, only repeated ones to the first one's target can go.
        const bool isNeeded =
            write->access.hasHeader &&
            (write == first || write->access.target != first->access.target || write->endsThread);
        CIRRenderTargetWrite*& before = previous[write->isHighHalf];
        // HandOver comes last because it changes the previous write, which must not happen for a
        // write that stays. Several empty writes in a row all hand over to the same kept one.
        if (isNeeded || HasValues(*write) || !HandOver(*write, before, last)) {
            before = last = write;
            continue;
        }
        Remove(*write);
    }
}

bool CRedundantOutputsPass::HasValues(const CIRRenderTargetWrite& write) const
{
    const auto isDefined = [this](const SIRSource& source) {
        const CIRInstruction* definition = source.IsRegister() ? chains.Definition(source.reg) : nullptr;
        return source.isImmediate || (definition && !definition->Has(IRTrait::Undefined));
    };
    const bool hasAlpha = RenderTargetValuesOf(write.opcode).sourceAlpha;
    // With six sources, of which one is source alpha and one per-sample, and no header, end is 5
    // and sources 1 to 4 count. Alpha alone doesn't keep a message.
    const uint32_t end = write.SourceCount() - write.access.isPerSample -
                         (write.access.hasHeader ? kTargetHeaderRegisters : 0);
    if (end <= hasAlpha) // a message without values is wanted for itself
        return true;
    return std::ranges::any_of(write.Sources().subspan(hasAlpha, end - hasAlpha), isDefined) ||
           std::ranges::any_of(write.AllSources().subspan(write.SourceCount()), isDefined);
}

bool CRedundantOutputsPass::HandOver(const CIRRenderTargetWrite& write, CIRRenderTargetWrite* previous,
                                     const CIRRenderTargetWrite* last)
{
    // If a write of one half is followed by a kept one of the other half, it can't end the thread,
    // as the other would then come after the end.
    const bool canEndThread = previous && previous == last;
    if ((write.endsThread && !canEndThread) || (write.isLastTarget && !previous))
        return false;
    if (write.endsThread)
        previous->endsThread = true;
    if (!write.isLastTarget)
        return true;
    previous->isLastTarget = true;
    // Colours for dual-source blending take two messages, which must both say so.
    if (RenderTargetValuesOf(previous->opcode).form != RenderTargetForm::DualSourceHigh)
        return true;
    for (CIRInstruction* at = previous->previous; at; at = at->previous) {
        CIRRenderTargetWrite* low = AsOutput(at);
        if (low && RenderTargetValuesOf(low->opcode).form == RenderTargetForm::DualSourceLow) {
            low->isLastTarget = true;
            break;
        }
    }
    return true;
}

} // namespace OXA
