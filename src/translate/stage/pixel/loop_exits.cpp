// Loops lose the pixels that have no effect. What they wait for may never come to these: they were discarded
// because of it, or memory doesn't answer them, and keeps nothing of what they store. Nobody can tell which
// loops wait, so such pixels have patience for some rounds, and leave when it ends.
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_shader.h"
#include "translate/common/flow_control.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/operations.h"
#include "translate/stage/pixel/translator.h"

#include <algorithm>

namespace OXA {

// Nobody needs the values of pixels without an effect where the program has no derivatives.
float CPixelShaderTranslator::Patience() const
{
    return shader_.properties->use.needsDerivatives ? kPatience : 0;
}

void CPixelShaderTranslator::StartPatience(ScalarOperation& op)
{
    constexpr float kEndless = 0x1p100f; // for pixels with an effect: no price makes it smaller
    if (!HasDiscard())
        LoadPixelMask(op, op.Flag());
    const IRTarget patience(*patience_, SShaderWriteMask::X, IRDataType::F32);
    op.Op(IROpcode::Vec4Move).Dst(patience).Src(IRValue::Immediate(kEndless));
    op.Select(patience, *patience_, IRValue::Immediate(Patience()), HasDiscard() ? kPixelMask : op.Flag());
}

// Pixels may be discarded again and again, and must not gain any.
void CPixelShaderTranslator::LimitPatience(ScalarOperation& op)
{
    if (!patience_)
        return;
    const IRTarget limited(op.NewValue(), SShaderWriteMask::X, IRDataType::F32);
    op.Op(IROpcode::Vec4Minimum).Dst(limited).Src(*patience_).Src(IRValue::Immediate(Patience()));
    op.Select({*patience_, SShaderWriteMask::X, IRDataType::F32}, *patience_, limited.reg, kPixelMask);
}

const SLoopToLeave* CPixelShaderTranslator::FindLoopToLeave(const CShaderInstruction& il) const
{
    const SLoopToLeave* const loop =
        std::ranges::lower_bound(loopsToLeave_, &il, std::less(), &SLoopToLeave::begin);
    return loop != loopsToLeave_.end() && loop->begin == &il ? loop : nullptr;
}

// At the begin of each round.
ErrorCode CPixelShaderTranslator::LosePatience(uint32_t price, CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    op.Op(IROpcode::Vec4Add)
        .Dst({*patience_, SShaderWriteMask::X, IRDataType::F32})
        .Src(*patience_)
        .Src(IRValue::Immediate(-static_cast<float>(price)));
    op.Test(IROpcode::Vec4Compare, ILComparison::Less, IRValue(*patience_).Channel(0),
            IRValue::Immediate(0.0f));
    const IRValue goes = op.Tested(kIdentitySwizzle); // which may take an instruction, in front of the jump
    JumpOut(op, IROpcode::LoopBreakConditional, labels.GetBreakLabel()).Predicate(goes);
    return ir.Status();
}

} // namespace OXA
