// Arithmetic that only whole vectors have.
#include "translate/common/arithmetic.h"
#include "translate/translator.h"
#include "translate/vec4/handlers.h"

namespace OXA {
namespace {

// A component of the register that neither x nor y reads.
uint32_t UnreadComponent(const IRValue& value)
{
    const SShaderSwizzle swizzle = value.swizzle;
    uint32_t component = 2;
    while (swizzle[0] == component || swizzle[1] == component)
        component = (component + 1) % kChannelCount;
    return component;
}

} // namespace

// Some products only have the sum of three, and get a third component that is zero.
void TranslateDot2(Vec4Operation& op)
{
    if (!op.setup.hardware.Has(Workaround::Dot2AsDot3)) {
        TranslateOperation(op);
        return;
    }
    op.Fetch(2, op.row.components);
    const auto withZero = [&](uint32_t source) {
        const IRValue value = op.Source(source);
        const uint32_t zero = UnreadComponent(value);
        op.Op(IROpcode::Vec4Move)
            .Dst({value.reg, static_cast<uint8_t>(1 << zero), IRDataType::F32})
            .Src(IRValue::Immediate(0.0f));
        const SShaderSwizzle swizzle = value.swizzle;
        return value.Swizzled(SShaderSwizzle::Of(swizzle[0], swizzle[1], zero, swizzle[3]));
    };
    const IRValue a = withZero(0);
    const IRValue b = withZero(1);
    op.Compute(IROpcode::Vec4Dot3).Src(a).Src(b);
    op.Store();
}

void TranslateNormalize(Vec4Operation& op)
{
    op.Fetch(1, op.row.components);
    const IRValue vector = op.Source(0);
    IRValue plain(vector.reg, vector.swizzle);
    const uint32_t length = op.Scratch(0);
    IROpcode sumOfSquares = op.row.opcode;
    if (sumOfSquares == IROpcode::Vec4Dot2 && op.setup.hardware.Has(Workaround::Dot2AsDot3)) {
        sumOfSquares = IROpcode::Vec4Dot3;
        op.Op(IROpcode::Vec4Move).Dst({length, 0b0011, IRDataType::F32}).Src(plain);
        op.Op(IROpcode::Vec4Move).Dst({length, 0b0100, IRDataType::F32}).Src(IRValue::Immediate(0.0f));
        plain = length;
    }
    op.Intermediate(sumOfSquares, length).Src(plain).Src(plain);
    op.Intermediate(IROpcode::Vec4Rsqrt, length).Src(length);
    op.Compute(IROpcode::Vec4Multiply).Src(vector).Src(length);
    op.Store();
}

// Gives a whole register another type. What the program does with single components comes behind it.
void TranslateTypedMove(Vec4Operation& op)
{
    op.Fetch(1);
    const uint32_t typed = op.ResultTemporary(CopiesWhole(op) ? 0 : 1);
    op.Op(op.row.opcode).Dst({typed, kAllComponents, op.row.type}).Src(op.SourceTemporary(0));
    if (!CopiesWhole(op))
        op.Compute(IROpcode::Vec4Move, op.row.type).Src({typed, op.il.GetSourceRegister(0)});
    op.Store();
}

// Their native sequences need a flag.
void TranslateArcFunction(Vec4Operation& op)
{
    op.Fetch(1);
    op.Compute(op.row.opcode).Src(op.Source(0)).ExtraDst(op.Flag(1));
    op.Store();
}

} // namespace OXA
