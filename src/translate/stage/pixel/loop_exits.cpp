// Loops end when no pixel is left in them that has an effect. What these wait for may never come to the
// others: memory doesn't answer them, and keeps nothing of what they store.
#include "ir/program/scalar_contexts.h"
#include "translate/common/flow_control.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/operations.h"
#include "translate/stage/pixel/translator.h"

#include <algorithm>

namespace OXA {

bool CPixelShaderTranslator::KeepsDiscards() const
{
    return std::ranges::any_of(loopsToLeave_, &SLoopToLeave::servesNeighbours);
}

ErrorCode CPixelShaderTranslator::EndLoopWithoutEffect(const CShaderInstruction& il, CIRBlock& block)
{
    const SLoopToLeave* const loop =
        std::ranges::lower_bound(loopsToLeave_, &il, std::less(), &SLoopToLeave::begin);
    if (loop == loopsToLeave_.end() || loop->begin != &il)
        return ErrorCode::Success;
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    BreakWithoutEffect(op, *loop);
    return ir.Status();
}

// At the begin of each round, where the channels that go on are together.
void CPixelShaderTranslator::BreakWithoutEffect(ScalarOperation& op, const SLoopToLeave& loop)
{
    constexpr uint32_t kMaskElement = 7, kRegisterDwords = 8;
    const auto combine = [&](IROpcode opcode, const IRValue& a, const IRValue& b) {
        const uint32_t result = context_.translated.Take(1);
        op.ir.Op(opcode, kRegisterDwords).NoMask().Dst(result).Src(a).Src(b);
        return IRValue(result);
    };
    const auto read = [&](uint32_t flag, uint32_t half) {
        const uint32_t bits = context_.translated.Take(1);
        op.ir.Op(IROpcode::FlagRead, kRegisterDwords)
            .NoMask()
            .Dst(bits)
            .ExtraSrc(context_.flags(flag, 0, half));
        return IRValue(bits);
    };
    std::optional<IRValue> left;
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        op.One(IROpcode::EnabledChannelsToFlag, half).ExtraDst(context_.flags(op.Flag(), 0, half));
        IRValue counted = IRValue(HeaderWithMask(op, half)).Element(kMaskElement);
        if (loop.servesNeighbours)
            counted = combine(IROpcode::ScalarOr, read(kUndiscarded, half), counted);
        const IRValue found = combine(IROpcode::ScalarAnd, read(op.Flag(), half), counted);
        left = left ? combine(IROpcode::ScalarOr, *left, found) : found;
    }
    counters.countsChannels = true; // those of the flags
    op.Test(IROpcode::Vec4CompareU32, ILComparison::Equal, left->Element(0), IRValue::Immediate(0u));
    const IRValue isOver = op.Tested(kIdentitySwizzle); // which may take an instruction, in front of the jump
    JumpOut(op, IROpcode::LoopBreakConditional, labels.GetBreakLabel()).Predicate(isOver);
}

} // namespace OXA
