// Loops lose the pixels that have no effect. What they wait for may never come to these: they were discarded
// because of it, or memory doesn't answer them, and keeps nothing of what they store.
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_shader.h"
#include "translate/common/flow_control.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/operations.h"
#include "translate/stage/pixel/translator.h"

#include <algorithm>

namespace OXA {

bool CPixelShaderTranslator::KnowsNeeded() const
{
    return shader_.properties->use.needsDerivatives &&
           !std::ranges::all_of(loopsToLeave_, &SLoopToLeave::waitsForMemory);
}

ErrorCode CPixelShaderTranslator::EndLoopWithoutEffect(const CShaderInstruction& il, CIRBlock& block)
{
    const SLoopToLeave* const loop =
        std::ranges::lower_bound(loopsToLeave_, &il, std::less(), &SLoopToLeave::begin);
    if (loop == loopsToLeave_.end() || loop->begin != &il)
        return ErrorCode::Success;
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    const bool waits = loop->waitsForMemory;
    if (waits)
        FindWhetherNobodyIsLeft(op);
    else
        CopyFlags(op, KnowsNeeded() ? kNeededPixels : CPixelTranslationContext::kPixelMask, op.Flag());
    const IRValue goes = op.Tested(kIdentitySwizzle); // which may take an instruction, in front of the jump
    JumpOut(op, IROpcode::LoopBreakConditional, labels.GetBreakLabel()).Predicate(goes, !waits);
    return ir.Status();
}

// At the begin of each round, where the channels that go on are together.
void CPixelShaderTranslator::FindWhetherNobodyIsLeft(ScalarOperation& op)
{
    constexpr uint32_t kMaskElement = 7;
    std::optional<uint32_t> left;
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        op.One(IROpcode::EnabledChannelsToFlag, half).ExtraDst(context_.flags(op.Flag(), 0, half));
        const IRValue living = IRValue(HeaderWithMask(op, half)).Element(kMaskElement);
        const uint32_t found = CombineBits(op, IROpcode::ScalarAnd, ReadFlags(op, op.Flag(), half), living);
        left = left ? CombineBits(op, IROpcode::ScalarOr, *left, found) : found;
    }
    counters.countsChannels = true; // those of the flags
    op.Test(IROpcode::Vec4CompareU32, ILComparison::Equal, IRValue(*left).Element(0), IRValue::Immediate(0u));
}

} // namespace OXA
