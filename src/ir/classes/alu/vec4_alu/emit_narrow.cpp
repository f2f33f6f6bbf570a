// Elements of 8 and 16 bits, which only the align1 form can name.
#include "ir/classes/alu/vec4_alu/emitters.h"

namespace OXA {

// Each component lies in the low part of its own 32 bits.
void EmitVec4Widening(EmitContext& code, const AluEmission& row)
{
    code.Op(row.As<NativeOpcode>(), row.type).Dst(0).Src(0, row.sourceType);
}

// The operands name native registers, and the element counts bytes.
void EmitVec4ByteExtract(EmitContext& code, const AluEmission& row)
{
    if (!code.Require(code.ir.width == 1 && !code.ir.IsPredicated()))
        return;
    const SIRSource& source = code.ir.Source(0);
    NativeOperand byte = GeneralRegister(source.reg, source.element);
    byte.negate = source.negate;
    byte.absolute = source.absolute;
    code.Op(row.As<NativeOpcode>(), row.type)
        .Dst(GeneralRegister(code.ir.Destination(0).reg))
        .Src(byte.As(row.sourceType))
        .Saturate(code.ir.Destination(0).saturate);
}

} // namespace OXA
