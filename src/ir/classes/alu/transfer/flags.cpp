// Flag registers: one bit for each channel. A value of thirty-two channels has two of them.
#include "ir/classes/alu/transfer/emitters.h"
#include "ir/emit/emit_flags.h"

namespace OXA {
namespace {

// Emits the native code that copies, reads, combines and computes flag registers. The flags are
// named by the instruction's extra sources and extra destinations, while ordinary values and words
// come from its plain operands. Emitters that replace a whole flag word mostly go through
// LoadFlag, which writes sixteen bits with a one-element instruction. The compare and the reads
// into a value go through code.Op instead.
NativeOperand Word(uint32_t value) { return Immediate(value).As(ImmediateType::U16); }

// The element of such a source counts words.
NativeOperand WordOfSource(const EmitContext& code, uint32_t index)
{
    const SIRSource& source = code.ir.Source(index);
    const NativeOperand first = code.Register(source.reg);
    // The register's own element counts units of two words, so it is doubled before the word is
    // added: element 3 with word 1 gives word 7 of the register.
    return GeneralRegister(first.reg, 2 * first.element + source.element).As(NativeType::U16).Element(0);
}

void LoadFlag(EmitContext& code, NativeOpcode opcode, const NativeOperand& value)
{
    code.SetUp(opcode, NativeType::U16, 1).Dst(code.Flag(code.ir.ExtraDestination(0).reg)).Src(value);
}

} // namespace

void EmitFlagCopy(EmitContext& code, const CIRTransfer& ir)
{
    // A copy of a flag register onto itself emits nothing, which is valid because the word would
    // not change.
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
    NumberFlags(code, ir.ExtraSource(0).reg, code.Destination(0));
}

// Only the condition matters: the compare's numeric result goes to the null register, and the flag
// named by the extra destination receives the outcome of source 0 != 0.
void EmitNonZeroToFlag(EmitContext& code, const CIRTransfer& ir)
{
    ForEachCompare(code, [&](uint32_t) {
        code.Op(NativeOpcode::Compare, NativeType::U32)
            .Condition(ConditionModifier::NotEqual, ir.ExtraDestination(0).reg)
            .Dst(code.Null())
            .Src(0)
            .Src(Immediate(0));
    });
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
    // The mask is cut into words at this point, so it must be an immediate. With two flag
    // registers, 0x00030001 masks the first with 0x0001 and the second with 0x0003. A span of 0
    // still makes one pass.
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
    // The negate mark counts for FlagLoadWordOrNot alone; FlagLoadWord moves the word unchanged
    // even if the mark is set.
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
    // The word is cleared before the enabled channels are marked, so that bits which the marking
    // leaves untouched read as disabled.
    LoadFlag(code, NativeOpcode::Move, Word(0));
    SetFlagsOfEnabledChannels(code, ir.ExtraDestination(0).reg, true);
}

} // namespace OXA
