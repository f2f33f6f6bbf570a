// Sums of products over the components of a vector.
#include "il_instruction.h"
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/translator.h"

namespace OXA {
namespace {

// What the value reads, in another order.
IRValue Reordered(const IRValue& value, uint32_t x, uint32_t y, uint32_t z)
{
    // The order is applied on top of the value's own swizzle. If the value reads yzx, the order 2,
    // 0, 1 makes it read xyz. The fourth component stays as it was.
    const SShaderSwizzle swizzle = value.swizzle;
    return value.Swizzled(SShaderSwizzle::Of(swizzle[x], swizzle[y], swizzle[z], swizzle[3]));
}

// A component of the register that neither x nor y reads.
uint32_t UnreadComponent(const IRValue& value)
{
    // Two components can be taken at most, so the search ends by its third candidate. For xy it
    // gives 2; for zw it passes 2 and 3 and gives 0.
    const SShaderSwizzle swizzle = value.swizzle;
    uint32_t component = 2;
    while (swizzle[0] == component || swizzle[1] == component)
        component = (component + 1) % kChannelCount;
    return component;
}

} // namespace

// Some products only have the sum of three, and get a third component that is zero.
void CVec4Translator::TranslateDot2(IL il, IR ir, Operation operation)
{
    // Hardware without this restriction takes the ordinary path.
    if (!setup.hardware.Has(Workaround::Dot2AsDot3)) {
        TranslateOperation(il, ir, operation);
        return;
    }
    FetchOperands(il, ir, operation.sources, operation.components);
    // Puts the zero into the value's own register, where x and y don't read, and points z at it.
    // The third product is then 0: (3, 4) and (5, 6) give 15 + 24 + 0 = 39.
    const auto withZero = [&](uint32_t source) {
        const IRValue value = Source(il, source);
        const uint32_t zero = UnreadComponent(value);
        ir.Op(IROpcode::Vec4Move)
            .Dst({value.reg, static_cast<uint8_t>(1 << zero), IRDataType::F32})
            .Src(IRValue::Immediate(0.0f));
        const SShaderSwizzle swizzle = value.swizzle;
        return value.Swizzled(SShaderSwizzle::Of(swizzle[0], swizzle[1], zero, swizzle[3]));
    };
    const IRValue a = withZero(0);
    const IRValue b = withZero(1);
    Compute(il, ir, IROpcode::Vec4Dot3).Src(a).Src(b);
    StoreDestinationOperand(il, ir, 0);
}

// The cross product has three components; the fourth becomes 1.
void CVec4Translator::TranslateCrossProduct(IL il, IR ir)
{
    FetchOperands(il, ir, 2, SShaderWriteMask::XYZ);
    const IRValue a = Source(il, 0);
    const IRValue b = Source(il, 1);
    // Holds the products to subtract, a.zxy * b.yzx. They have to be complete before the
    // multiply-add below, which forms a.yzx * b.zxy minus them. For the x and y axes, z becomes 1
    // * 1 - 0 * 0 = 1.
    const uint32_t subtracted = AddressRegister(0);
    Intermediate(il, ir, IROpcode::Vec4Multiply, subtracted)
        .Src(Reordered(a, 2, 0, 1))
        .Src(Reordered(b, 1, 2, 0));

    IRTarget result(ResultTemporary(), il.GetDestinationRegister(0));
    const bool hasFourth = il.GetDestinationRegister(0).Writes(3);
    // Just x, y and z of the sources were fetched, so the multiply-add must not write w.
    result.writeMask &= SShaderWriteMask::XYZ;
    ComputeInto(result, il, ir, IROpcode::Vec4MultiplyAdd)
        .Src(Reordered(a, 1, 2, 0))
        .Src(Reordered(b, 2, 0, 1))
        .Src(-IRValue(subtracted));
    if (hasFourth) {
        result.writeMask = SShaderWriteMask::W;
        result.type = IRDataType::F32;
        ComputeInto(result, il, ir, IROpcode::Vec4Move).Src(IRValue::Immediate(1.0f));
    }
    StoreDestinationOperand(il, ir, 0);
}

void CVec4Translator::TranslateNormalize(IL il, IR ir, Operation operation)
{
    FetchOperands(il, ir, 1, operation.components);
    const IRValue vector = Source(il, 0);
    // Takes register and swizzle without modifiers, since a sign has no effect on a square. The
    // multiplication at the end uses the value with its modifiers.
    const IRValue plain(vector.reg, vector.swizzle);
    const uint32_t length = AddressRegister(0);
    Intermediate(il, ir, operation.opcode, length).Src(plain).Src(plain);
    // From here the register holds the reciprocal of the length, so scaling needs no division. For
    // (3, 4) it goes from 25 to 0.2, and the result is (0.6, 0.8).
    Intermediate(il, ir, IROpcode::Vec4Rsqrt, length).Src(length);
    Compute(il, ir, IROpcode::Vec4Multiply).Src(vector).Src(length);
    StoreDestinationOperand(il, ir, 0);
}

} // namespace OXA
