// Where a lane stands among all, and what a loop needs that serves lanes with equal values together.
#include "ir/classes/compute/emitters.h"
#include "ir/emit/emit_flags.h"

namespace OXA {
namespace {

// Sixteen-bit values of all lanes lie side by side in one register.
NativeOperand PackedWords(const NativeOperand& words)
{
    return words.As(NativeType::U16).In({Packing::Dword, true});
}

} // namespace

// The multiplier takes 16 bits of source 1 at a time, and the accumulator holds eight lanes.
void EmitMultiplyAddWord(EmitContext& code)
{
    const NativeOperand words = PackedWords(code.Source(2));
    code.ForEachHalf([&](uint32_t half) {
        const bool isOld = code.emitter.GetGeneration() < Generation::FamC;
        code.Op(NativeOpcode::Multiply, NativeType::U32)
            .Dst(code.Accumulator())
            .Src(0)
            .Src(isOld ? code.Source(1) : code.Source(1).As(NativeType::U16));
        code.Op(NativeOpcode::MultiplyHigh, NativeType::U32)
            .WriteAccumulator()
            .Dst(code.Null())
            .Src(0)
            .Src(1);
        code.Op(NativeOpcode::Add, NativeType::U32)
            .Dst(0)
            .Src(code.Accumulator())
            .Src(words.isScalar ? words : words.At(8 * half));
    });
}

void EmitWidenWord(EmitContext& code)
{
    code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(PackedWords(code.Source(0)));
}

// Of a flag without a channel, that of lane 0: it must lead into the register, too.
void EmitHighestLaneOffset(EmitContext& code)
{
    constexpr uint32_t kDwordBytes = 4, kHighestBit = 31;
    const NativeOperand offset = code.Destination(0).Element(0);
    const NativeOperand flag = code.Flag(code.ir.ExtraSource(0).reg);
    const auto step = [&](NativeOpcode opcode) { return code.SetUp(opcode, NativeType::U32, 1); };
    if (code.ir.secondHalf)
        step(NativeOpcode::ShiftRight).Dst(offset).Src(flag).Src(Immediate(8));
    step(NativeOpcode::Or).Dst(offset).Src(code.ir.secondHalf ? offset : flag).Src(Immediate(1));
    step(NativeOpcode::LeadingZeros).Dst(offset).Src(offset);
    step(NativeOpcode::Add).Dst(offset).Src(-offset.As(NativeType::S32)).Src(Immediate(kHighestBit));
    step(NativeOpcode::Multiply).Dst(offset).Src(offset).Src(Immediate(kDwordBytes).As(ImmediateType::U16));
}

// A value that is the same for all lanes has no place among others.
void EmitIndirectRead(EmitContext& code)
{
    const NativeOperand value = code.Source(0), result = code.Destination(0).Element(0);
    if (value.file == RegisterFile::Immediate || value.isScalar) {
        code.SetUp(NativeOpcode::Move, NativeType::U32, 1).Dst(result).Src(value);
        return;
    }
    code.SetUp(NativeOpcode::Add, NativeType::U16, 1)
        .Dst(code.Address())
        .Src(code.Source(1).Plain().Element(0))
        .Src(Immediate(ByteAddress(value)).As(ImmediateType::U16));
    code.SetUp(NativeOpcode::Move, NativeType::U32, 1).Dst(result).Src(Indirect(0));
}

// Only lanes whose flag is set keep it.
void EmitCompareNotEqualToFlag(EmitContext& code)
{
    const uint32_t flag = code.ir.ExtraDestination(0).reg;
    MoveFlags(code, flag, code.ir.ExtraSource(0).reg);
    const NativeOperand shared = code.Source(1).Plain().Element(0); // the upper lanes read no further
    ForEachCompare(code, [&] {
        code.Op(NativeOpcode::Compare, NativeType::U32)
            .Condition(ConditionModifier::NotEqual, flag)
            .If(flag)
            .Dst(code.Null())
            .Src(0)
            .Src(shared);
    });
}

void EmitMaskNineBits(EmitContext& code)
{
    code.SetUp(NativeOpcode::And, NativeType::U32, 1).Dst(0).Src(0).Src(Immediate(0x1FF));
}

// The scaled value is the same for all lanes, but computing it in each of them needs no register more.
void EmitScaledIndex(EmitContext& code)
{
    code.Op(NativeOpcode::Multiply, NativeType::U32).Dst(0).Src(code.Source(0).Plain().Element(0)).Src(2);
    code.Op(NativeOpcode::Add, NativeType::U32).Dst(0).Src(code.Destination(0)).Src(1);
}

void EmitScaledIndexWord(EmitContext& code)
{
    const auto shared = [&code](uint32_t source) {
        const NativeOperand value = code.Source(source).Plain();
        return value.file == RegisterFile::Immediate ? value : value.Element(0);
    };
    const NativeOperand sum = code.Destination(0);
    code.Op(NativeOpcode::Multiply, NativeType::U32).Dst(0).Src(shared(0)).Src(shared(1));
    code.Op(NativeOpcode::Add, NativeType::U32).Dst(0).Src(sum).Src(shared(3));
    code.Op(NativeOpcode::Add, NativeType::U32).Dst(0).Src(sum).Src(PackedWords(code.Source(2)));
}

} // namespace OXA
