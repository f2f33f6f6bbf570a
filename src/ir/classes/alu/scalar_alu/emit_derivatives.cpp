// Differences between neighbouring pixels: four channels are two by two of them.
#include "ir/classes/alu/scalar_alu/emitters.h"

namespace OXA {
namespace {

void Subtract(EmitContext& code, const NativeOperand& minuend, const NativeOperand& subtrahend)
{
    code.Op(NativeOpcode::Add, NativeType::F32).Dst(0).Src(minuend).Src(-subtrahend);
}

// Of the two by two pixels all get the difference between one neighbour of the first pixel and that pixel.
void EmitCoarse(EmitContext& code, uint32_t neighbour)
{
    const NativeOperand value = code.Source(0);
    const NativeOperand first = value.Rows(4, 4, 0);
    Subtract(code, value.isScalar ? value : first.At(neighbour), value.isScalar ? value : first);
}

} // namespace

void EmitDerivativeXCoarse(EmitContext& code, const AluEmission&) { EmitCoarse(code, 1); }
void EmitDerivativeYCoarse(EmitContext& code, const AluEmission&) { EmitCoarse(code, 2); }

void EmitDerivativeXFine(EmitContext& code, const AluEmission&)
{
    const NativeOperand value = code.Source(0);
    const NativeOperand left = value.Rows(2, 2, 0);
    Subtract(code, value.isScalar ? value : left.At(1), value.isScalar ? value : left);
}

// Only vec4 operands can repeat a row of pixels, and they have eight channels.
void EmitDerivativeYFine(EmitContext& code, const AluEmission&)
{
    constexpr uint8_t kUpperRow = 0x44; // x, y, x, y
    constexpr uint8_t kLowerRow = 0xEE; // z, w, z, w
    code.ForEachHalf([&] {
        NativeOperand upper = code.Source(0);
        NativeOperand lower = upper;
        upper.swizzle = kUpperRow;
        lower.swizzle = kLowerRow;
        code.Vec4Op(NativeOpcode::Add, NativeType::F32).Dst(0).Src(lower).Src(-upper);
    });
}

} // namespace OXA
