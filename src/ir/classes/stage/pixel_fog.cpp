// The factor by which fog covers a pixel: 1 where there is none. Source 0 is the pixel's depth, source 1 has
// what the client chose: dword 4 and 5 of the linear form, 6 and 7 the densities of the others.
#include "ir/classes/stage/pixel_auxiliary.h"
#include "ir/emit/emit_helpers.h"

namespace OXA {
namespace {

NativeOperand Absolute(NativeOperand value)
{
    value.absolute = true;
    return value;
}

NativeOperand Parameter(const EmitContext& code, uint32_t dword)
{
    return GeneralRegister(code.Source(1).reg).Element(dword);
}

// As a power of two, cut to 0..1.
void Raise(EmitContext& code)
{
    NativeOperand factor = code.Destination(0);
    factor.saturate = true;
    code.Math(MathFunction::Exp2, NativeType::F32).Dst(factor).Src(code.Destination(0)).Src(code.Null());
}

} // namespace

void EmitPixelFogLinear(EmitContext& code, const CIRPixelAuxiliary&)
{
    NativeOperand factor = code.Destination(0);
    code.Op(NativeOpcode::Multiply, NativeType::F32)
        .Dst(factor)
        .Src(Absolute(code.Source(0)))
        .Src(-Parameter(code, 5));
    factor.saturate = true;
    code.Op(NativeOpcode::Add, NativeType::F32).Dst(factor).Src(code.Destination(0)).Src(Parameter(code, 4));
}

void EmitPixelFogExponential(EmitContext& code, const CIRPixelAuxiliary&)
{
    code.Op(NativeOpcode::Multiply, NativeType::F32)
        .Dst(0)
        .Src(Absolute(code.Source(0)))
        .Src(-Parameter(code, 6));
    Raise(code);
}

void EmitPixelFogExponentialSquared(EmitContext& code, const CIRPixelAuxiliary&)
{
    const NativeOperand distance = code.Destination(0);
    code.Op(NativeOpcode::Multiply, NativeType::F32).Dst(0).Src(0).Src(Parameter(code, 7));
    code.Op(NativeOpcode::Multiply, NativeType::F32).Dst(0).Src(distance).Src(-distance);
    Raise(code);
}

} // namespace OXA
