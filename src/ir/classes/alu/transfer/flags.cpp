// Flag registers: one bit for each channel. A value of thirty-two channels has two of them.
#include "ir/classes/alu/transfer/emitters.h"
#include "ir/emit/emit_flags.h"

namespace OXA {
namespace {

NativeOperand Word(uint32_t value) { return Immediate(value).As(ImmediateType::U16); }

// The element of such a source counts words.
NativeOperand WordOfSource(const EmitContext& code, uint32_t index)
{
    const SIRSource& source = code.ir.Source(index);
    const NativeOperand first = code.Register(source.reg);
    return GeneralRegister(first.reg, 2 * first.element + source.element).As(NativeType::U16).Element(0);
}

void LoadFlag(EmitContext& code, NativeOpcode opcode, const NativeOperand& value)
{
    code.SetUp(opcode, NativeType::U16, 1).Dst(code.Flag(code.ir.ExtraDestination(0).reg)).Src(value);
}

// How many channels of a value one flag register serves; 0 where the value tells nothing.
uint32_t ChannelsOfFlag(const CIRInstruction& ir, const SIROperand& value)
{
    if (ir.width == 4 || ir.width == 8 || ir.width == 16)
        return ir.width;
    return value.span == 1 || value.span == 2 ? 8u * value.span : 0;
}

} // namespace

void EmitFlagCopy(EmitContext& code, const CIRTransfer& ir)
{
    const uint32_t from = ir.ExtraSource(0).reg;
    if (ir.ExtraDestination(0).reg != from)
        LoadFlag(code, NativeOpcode::Move, code.Flag(from));
}

void EmitFlagCopyPerChannel(EmitContext& code, const CIRTransfer& ir)
{
    const uint32_t to = ir.ExtraDestination(0).reg;
    const uint32_t from = ir.ExtraSource(0).reg;
    if (to != from)
        CopyFlagsOfChannels(code, to, from, code.Destination(0).Plain());
}

void EmitFlagToInteger(EmitContext& code, const CIRTransfer& ir)
{
    const SIRSource& flags = ir.ExtraSource(0);
    const uint32_t channels = ChannelsOfFlag(ir, ir.Destination(0));
    if (!code.Require(channels != 0))
        return;
    for (uint32_t i = 0; i < flags.span; ++i) {
        const uint32_t quarter = ir.QuarterControl(channels, i);
        code.Op(NativeOpcode::Move, NativeType::U32, channels).Quarter(quarter).Dst(i).Src(Immediate(0));
        code.Op(NativeOpcode::Move, NativeType::U32, channels)
            .Quarter(quarter)
            .If(flags.reg + i)
            .Dst(i)
            .Src(Immediate(1));
    }
}

void EmitNonZeroToFlag(EmitContext& code, const CIRTransfer& ir)
{
    const uint32_t channels = ChannelsOfFlag(ir, ir.Source(0));
    if (!code.Require(channels != 0))
        return;
    const SIRDestination& flags = ir.ExtraDestination(0);
    const uint32_t step = std::min(channels, ChannelsOfCompare(code));
    for (uint32_t i = 0; i < flags.span; ++i)
        for (uint32_t first = 0; first < channels; first += step) {
            // Some products compare only into a register, which the instruction then has.
            NativeOperand result = code.Null();
            if (ir.Destination(0).IsRegister())
                result = code.Destination(0, i).Plain();
            NativeOperand value = code.Source(i);
            value.firstChannel = static_cast<uint8_t>(first);
            code.Op(NativeOpcode::Compare, NativeType::U32, step)
                .Quarter(ir.QuarterControl(channels, i) + first / 8)
                .Condition(ConditionModifier::NotEqual, flags.reg + i)
                .Dst(result)
                .Src(value)
                .Src(Immediate(0));
        }
}

void EmitFlagRead(EmitContext& code, const CIRTransfer& ir)
{
    code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(code.Flag(ir.ExtraSource(0).reg));
}

void EmitFlagAndImmediate(EmitContext& code, const CIRTransfer& ir)
{
    if (!code.Require(ir.Source(0).isImmediate))
        return;
    const SIRSource& flags = ir.ExtraSource(0);
    const uint32_t mask = ir.Source(0).Immediate();
    // The second flag register fills the upper halves.
    for (uint32_t i = 0; i < std::max<uint32_t>(flags.span, 1); ++i) {
        NativeOperand result = code.Destination(0);
        if (flags.span == 2)
            result = PartOf(result, NativeType::U16, i);
        code.Op(NativeOpcode::And, NativeType::U32)
            .Dst(result)
            .Src(code.Flag(flags.reg + i))
            .Src(Word(mask >> 16 * i));
    }
}

void EmitFlagLoadWord(EmitContext& code, const CIRTransfer& ir)
{
    const bool isComplement = ir.opcode == IROpcode::FlagLoadWordOrNot && ir.Source(0).negate;
    LoadFlag(code, isComplement ? NativeOpcode::Not : NativeOpcode::Move, WordOfSource(code, 0));
}

void EmitFlagAndWords(EmitContext& code, const CIRTransfer& ir)
{
    code.SetUp(NativeOpcode::And, NativeType::U16, 1)
        .Dst(code.Flag(ir.ExtraDestination(0).reg))
        .Src(WordOfSource(code, 0))
        .Src(WordOfSource(code, 1));
}

void EmitEnabledChannelsToFlag(EmitContext& code, const CIRTransfer& ir)
{
    if (!code.Require(ir.width == 8 || ir.width == 16))
        return;
    LoadFlag(code, NativeOpcode::Move, Word(0));
    SetFlagsOfEnabledChannels(code, ir.ExtraDestination(0).reg, true);
}

} // namespace OXA
