// Sums over channels, and offsets that follow from them.
#include "ir/classes/alu/header_mask.h"
#include "ir/classes/alu/scalar_alu/emitters.h"

namespace OXA {
namespace {

// Each channel's value becomes the sum of all up to it: of two channels, of four, of eight, and of sixteen.
// What is added always lies below what changes, so no other register is needed.
void SumUp(EmitContext& code)
{
    const uint32_t width = code.Width();
    const NativeOperand sums = code.Destination(0).Plain();
    const auto add = [&](uint32_t count, const NativeOperand& to, const NativeOperand& from) {
        code.SetUp(NativeOpcode::Add, NativeType::U32, count).Dst(to).Src(to).Src(from);
    };
    const NativeOperand everySecond = sums.Rows(8, 4, 2), everyFourth = sums.Rows(8, 2, 4);
    add(width / 2, everySecond.At(1), everySecond);
    add(width / 4, everyFourth.At(2), everyFourth.At(1));
    add(width / 4, everyFourth.At(3), everyFourth.At(1));
    for (uint32_t eight = 0; eight < width; eight += 8)
        add(4, sums.At(eight + 4), sums.Element(eight + 3));
    if (width == 16)
        add(8, sums.At(8), sums.Element(7));
}

void ClearSums(EmitContext& code)
{
    code.SetUp(NativeOpcode::Move, NativeType::U32, code.Width())
        .Dst(code.Destination(0).Plain())
        .Src(Immediate(0));
}

} // namespace

// Only enabled channels count, but all are told.
void EmitPrefixSum(EmitContext& code, const AluEmission& row)
{
    ClearSums(code);
    code.Op(NativeOpcode::Move, row.type).NoMask(false).Dst(0).Src(0);
    SumUp(code);
}

// Of the enabled channels those count whose bit in the header's mask is set.
void EmitMaskedPrefixSum(EmitContext& code, const AluEmission& row)
{
    const NativeOperand value = code.Source(0), bit = code.Source(1), header = code.Source(2);
    const NativeOperand counts = code.Destination(1).Plain();
    const uint32_t width = code.Width();

    code.SetUp(NativeOpcode::ShiftRight, row.type, width).Dst(counts).Src(MaskWord(header)).Src(bit);
    code.SetUp(NativeOpcode::And, row.type, width).Dst(counts).Src(counts).Src(Immediate(1));
    code.SetUp(NativeOpcode::Move, NativeType::S32, width).Dst(counts).Src(-counts);
    ClearSums(code);
    code.Op(NativeOpcode::And, row.type).NoMask(false).Dst(0).Src(counts).Src(value);
    SumUp(code);
}

// The second source is one value for all channels.
void EmitOffsetUpdate(EmitContext& code, const AluEmission& row)
{
    const NativeOperand offset = code.Destination(0).Plain(), back = code.Source(2);
    code.Op(NativeOpcode::Add, row.type).Dst(offset).Src(0).Src(code.Source(1).Element(0));
    if (back.file != RegisterFile::Immediate || back.reg != 0)
        code.Op(NativeOpcode::Add, row.type).Dst(offset).Src(offset).Src(Negative(back));
}

} // namespace OXA
