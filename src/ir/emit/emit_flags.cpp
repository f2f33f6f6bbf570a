#include "ir/emit/emit_flags.h"

#include "ir/graph/basic_block.h"

namespace OXA {

void SetFlagsOfEnabledChannels(EmitContext& code, uint32_t flag, bool value)
{
    const NativeOperand same = GeneralRegister(0).Element(0);
    ForEachCompare(code, [&](uint32_t part) {
        code.Op(NativeOpcode::Compare, NativeType::U32)
            .NoMask(false)
            .Condition(value ? ConditionModifier::Equal : ConditionModifier::NotEqual,
                       flag + part * code.Width() / 16)
            .Dst(code.Null())
            .Src(same)
            .Src(same);
    });
}

void MoveFlags(EmitContext& code, uint32_t to, uint32_t from)
{
    if (from == to)
        return;
    const NativeOperand result = code.Flag(to), old = code.Flag(from);
    const CBasicBlock* block = code.ir.block;
    if (!block || !block->elsewhere) {
        code.SetUp(NativeOpcode::Move, NativeType::U16, 1).Dst(result).Src(old);
        return;
    }
    // Other channels wait with flags of their own in the register. They see it change twice, back to what it
    // was; in between, the enabled ones get 0.
    code.SetUp(NativeOpcode::Xor, NativeType::U16, 1).Dst(result).Src(result).Src(old);
    SetFlagsOfEnabledChannels(code, to, false);
    code.SetUp(NativeOpcode::Xor, NativeType::U16, 1).Dst(result).Src(result).Src(old);
}

void NumberFlags(EmitContext& code, uint32_t flag, const NativeOperand& into)
{
    code.Op(NativeOpcode::Move, NativeType::U32).Dst(into).Src(Immediate(0));
    code.Op(NativeOpcode::Move, NativeType::U32).If(flag).Dst(into).Src(Immediate(1));
}

void CopyFlagsOfChannels(EmitContext& code, uint32_t to, uint32_t from, const NativeOperand& scratch)
{
    NumberFlags(code, from, scratch);
    ForEachCompare(code, [&](uint32_t part) {
        NativeOperand value = scratch;
        value.firstChannel += static_cast<uint8_t>(part * code.Width());
        code.Op(NativeOpcode::Compare, NativeType::U32)
            .Condition(ConditionModifier::Equal, to)
            .Dst(code.Null().In(scratch.format))
            .Src(value)
            .Src(Immediate(1));
    });
}

} // namespace OXA
