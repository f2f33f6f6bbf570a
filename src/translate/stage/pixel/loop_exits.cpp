// Loops lose the pixels that have no effect. What they wait for may never come to these: they were discarded
// because of it, or memory doesn't answer them, and keeps nothing of what they store. Nobody can tell which
// loops wait, so such pixels have patience for some rounds, and leave when it ends. Where the program has no
// derivatives, they leave at once.
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_shader.h"
#include "translate/common/flow_control.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/operations.h"
#include "translate/stage/pixel/translator.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr float kEndless = 0x1p100f; // no price makes it smaller

} // namespace

// Whether only discarded pixels may wait in vain. Memory answers none without an effect.
bool CPixelShaderTranslator::NeighboursEndLoops() const
{
    return setup.program->uavs->GetCount() == 0 && !HasPhases();
}

void CPixelShaderTranslator::BeginWithPatience(ScalarOperation& op)
{
    if (HasPatience() && NeighboursEndLoops())
        op.Op(IROpcode::Vec4Move)
            .Dst({*patience_, SShaderWriteMask::X, IRDataType::F32})
            .Src(IRValue::Immediate(kEndless));
}

// In front of an outermost loop, or of a call.
void CPixelShaderTranslator::StartPatience(ScalarOperation& op)
{
    const IRTarget patience(*patience_, SShaderWriteMask::X, IRDataType::F32);
    const IRValue little = IRValue::Immediate(limitedPatience_);
    if (NeighboursEndLoops()) {
        op.Op(IROpcode::Vec4Maximum).Dst(patience).Src(*patience_).Src(little);
        return;
    }
    if (!HasDiscard())
        LoadPixelMask(op, op.Flag());
    op.Op(IROpcode::Vec4Move).Dst(patience).Src(IRValue::Immediate(kEndless));
    op.Select(patience, *patience_, little, HasDiscard() ? kPixelMask : op.Flag());
}

// Pixels may be discarded again and again, and must not gain any. OpenGL promises nothing of what their
// neighbours find, so there they leave the loop at once. In functions they would leave the next one, too.
void CPixelShaderTranslator::LimitPatience(ScalarOperation& op, uint32_t kept)
{
    const bool leavesAtOnce = setup.client == COMPILER_CLIENT_TYPE::OpenGL && IsMainFunction();
    const IRValue most = IRValue::Immediate(leavesAtOnce ? 0 : limitedPatience_);
    const IRTarget limited(op.NewValue(), SShaderWriteMask::X, IRDataType::F32);
    op.Op(IROpcode::Vec4Minimum).Dst(limited).Src(*patience_).Src(most);
    op.Select({*patience_, SShaderWriteMask::X, IRDataType::F32}, *patience_, limited.reg, kept);
}

const SLoopToLeave* CPixelShaderTranslator::FindLoopToLeave(const CShaderInstruction& il) const
{
    const SLoopToLeave* const loop =
        std::ranges::lower_bound(loopsToLeave_, &il, std::less(), &SLoopToLeave::begin);
    return loop != loopsToLeave_.end() && loop->begin == &il ? loop : nullptr;
}

// At the begin of each round.
ErrorCode CPixelShaderTranslator::LeaveWithoutEffect(const SLoopToLeave& loop, CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    if (HasPatience()) {
        op.Op(IROpcode::Vec4Add)
            .Dst({*patience_, SShaderWriteMask::X, IRDataType::F32})
            .Src(*patience_)
            .Src(IRValue::Immediate(-static_cast<float>(loop.price)));
        op.Test(IROpcode::Vec4Compare, ILComparison::GreaterEqual, IRValue(*patience_).Channel(0),
                IRValue::Immediate(static_cast<float>(loop.reserve)));
    } else
        CopyFlags(op, kPixelMask, op.Flag());
    const IRValue stays = op.Tested(kIdentitySwizzle); // which may take an instruction, in front of the jump
    JumpOut(op, IROpcode::LoopBreakConditional, labels.GetBreakLabel()).Predicate(stays, true);
    return ir.Status();
}

} // namespace OXA
