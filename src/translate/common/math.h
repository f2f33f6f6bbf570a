// Functions of the math unit, and what is made of them; for both paths.
#pragma once

#include "translate/common/arithmetic.h"
#include "translate/translator.h"

#include <numbers>

namespace OXA {
// Emits exponentials, logarithms, waves, division, powers and cross products as short runs of IR
// instructions. Each handler fetches its sources, works in scratch values or the temporaries of
// its sources, computes into the result temporary and stores last. The handlers for a single wave
// and for the tangent first pass their angle through ReducedAngle, and the wave handlers emit
// through ComputeWave, which holds the limits for OpenGL on FamC. Division and power take their
// own sequence only under certain settings and otherwise hand over to TranslateOperation.
inline constexpr IRValue kLog2OfE = IRValue::Immediate(std::numbers::log2e_v<float>);
inline constexpr IRValue kLogOf2 = IRValue::Immediate(std::numbers::ln2_v<float>);

// The math unit loses precision for large angles. OpenGL programs get what is left of them after
// fifty full turns.
template <class Operation>
IRValue ReducedAngle(Operation& op)
{
    // Fifty turns are 100 pi, about 314.16. An angle of 1000 holds 3.18 of them, rounded to 3,
    // which leaves 1000 - 942.48 = 57.52. Rounding towards zero keeps the sign, so -1000 leaves
    // -57.52.
    constexpr float kPeriod = 100 * std::numbers::pi_v<float>;
    const IRValue angle = op.SourceFor(IROpcode::Vec4Sin, 0);
    if (op.setup.client != COMPILER_CLIENT_TYPE::OpenGL)
        return angle;
    const uint32_t period = op.Scratch(0);
    const uint32_t periods = op.Scratch(1);
    // The result can't stay in a scratch value: ComputeWave takes scratch 0 again, and
    // TranslateTangent both, while the angle is still to be read.
    const uint32_t reduced = op.SourceTemporary(0);
    op.Op(IROpcode::Vec4Move).Dst({period, kAllComponents, IRDataType::F32}).Src(IRValue::Immediate(kPeriod));
    op.Intermediate(IROpcode::Vec4Multiply, periods).Src(angle).Src(IRValue::Immediate(1 / kPeriod));
    op.Intermediate(IROpcode::Vec4RoundToZero, periods).Src(periods);
    op.Intermediate(IROpcode::Vec4MultiplyAdd, reduced).Src(period).Src(-IRValue(periods)).Src(angle);
    return reduced;
}

// FamC returns values slightly beyond 1, which OpenGL does not allow.
template <class Operation>
void ComputeWave(Operation& op, const IRTarget& target, IROpcode opcode, const IRValue& angle)
{
    if (op.setup.client != COMPILER_CLIENT_TYPE::OpenGL || op.setup.generation != Generation::FamC) {
        op.ComputeInto(target, opcode).Src(angle);
        return;
    }
    const uint32_t wave = op.Scratch(0);
    op.Intermediate(opcode, wave).Src(angle);
    // Both limits are applied in the scratch value's chain, so only the last instruction writes
    // the target: 1.0001 becomes 1, and -1.0001 becomes -1.
    op.Intermediate(IROpcode::Vec4Maximum, wave).Src(wave).Src(IRValue::Immediate(-1.0f));
    op.ComputeInto(target, IROpcode::Vec4Minimum).Src(wave).Src(IRValue::Immediate(1.0f));
}

template <class Operation>
void TranslateExponentNatural(Operation& op)
{
    op.Fetch(1);
    const uint32_t exponent = op.SourceTemporary(0);
    // e^x is 2^(x * log2 e). For x = 2 the exponent is 2.885, and 2^2.885 is 7.389.
    op.Intermediate(IROpcode::Vec4Multiply, exponent).Src(op.Source(0)).Src(kLog2OfE);
    op.Compute(IROpcode::Vec4Exp2).Src(exponent);
    op.Store();
}

template <class Operation>
void TranslateLogarithmNatural(Operation& op)
{
    op.Fetch(1);
    const IRValue value = op.SourceFor(IROpcode::Vec4Log2, 0);
    const uint32_t logarithm = op.SourceTemporary(0);
    // ln x is log2 x * ln 2: for 8 that is 3 * 0.693 = 2.079.
    op.Intermediate(IROpcode::Vec4Log2, logarithm).Src(value);
    op.Compute(IROpcode::Vec4Multiply).Src(logarithm).Src(kLogOf2);
    op.Store();
}

template <class Operation>
void TranslateWave(Operation& op)
{
    op.Fetch(1);
    const IRValue angle = ReducedAngle(op);
    ComputeWave(op, {op.ResultTemporary(), op.il.GetDestinationRegister(0)}, op.row.opcode, angle);
    op.Store();
}

template <class Operation>
void TranslateSinCos(Operation& op)
{
    op.FetchPair(1);
    const IRValue angle = op.SourceFor(IROpcode::Vec4Sin, 0);
    // Scratch 0 serves both calls, because the sine has reached its target before the cosine
    // begins.
    ComputeWave(op, op.PairTarget(0), IROpcode::Vec4Sin, angle);
    ComputeWave(op, op.PairTarget(1), IROpcode::Vec4Cos, angle);
    op.StorePair();
}

template <class Operation>
void TranslateTangent(Operation& op)
{
    op.Fetch(1);
    const IRValue angle = ReducedAngle(op);
    const uint32_t sine = op.Scratch(0);
    const uint32_t cosine = op.Scratch(1);
    op.Intermediate(IROpcode::Vec4Sin, sine).Src(angle);
    op.Intermediate(IROpcode::Vec4Cos, cosine).Src(angle);
    if constexpr (Operation::kIsVec4) {
        op.Compute(IROpcode::Vec4Divide).Src(sine).Src(cosine);
    } else {
        // The cosine is overwritten by its reciprocal, as nothing reads it afterwards.
        op.Intermediate(IROpcode::Vec4Reciprocal, cosine).Src(cosine);
        op.Compute(IROpcode::Vec4Multiply).Src(sine).Src(cosine);
    }
    op.Store();
}

template <class Operation>
void TranslateDivide(Operation& op)
{
    // Multiplying by a reciprocal rounds twice, so the last bits can differ from a true quotient.
    // An operation marked precise therefore never takes this way, even where the setup wants fast
    // division.
    if (!op.setup.fastDivide || op.il.GetHeader().precise) {
        TranslateOperation(op);
        return;
    }
    op.Fetch(2);
    const IRValue divisor = op.SourceFor(IROpcode::Vec4Reciprocal, 1);
    const uint32_t reciprocal = op.SourceTemporary(1);
    op.Intermediate(IROpcode::Vec4Reciprocal, reciprocal).Src(divisor);
    op.Compute(IROpcode::Vec4Multiply).Src(op.Source(0)).Src(reciprocal);
    op.Store();
}

template <class Operation>
void TranslatePower(Operation& op)
{
    if (!op.setup.hardware.Has(Workaround::PowerThroughLogarithm)) {
        TranslateOperation(op);
        return;
    }
    op.Fetch(2);
    // x^y is 2^(y * log2 x): 8^2 gives 3 * 2 = 6, then 2^6 = 64.
    const IRValue base = op.SourceFor(IROpcode::Vec4Log2, 0);
    const uint32_t exponent = op.SourceTemporary(0);
    op.Intermediate(IROpcode::Vec4Log2, exponent).Src(base);
    op.Intermediate(IROpcode::Vec4Multiply, exponent).Src(exponent).Src(op.Source(1));
    op.Compute(IROpcode::Vec4Exp2).Src(exponent);
    op.Store();
}

// The vector (cosine, sine, 0, 1).
template <class Operation>
void TranslateSinCosXY(Operation& op)
{
    op.Fetch(1);
    const IRValue angle = op.SourceFor(IROpcode::Vec4Sin, 0);
    // Narrows the program's write mask to the given components. All four parts share one result
    // temporary, and their masks don't overlap, so none overwrites another.
    const auto part = [&](uint8_t components) {
        IRTarget target(op.ResultTemporary(), op.il.GetDestinationRegister(0), IRDataType::F32);
        target.writeMask &= components;
        return target;
    };
    ComputeWave(op, part(SShaderWriteMask::X), IROpcode::Vec4Cos, angle);
    ComputeWave(op, part(SShaderWriteMask::Y), IROpcode::Vec4Sin, angle);
    op.ComputeInto(part(SShaderWriteMask::Z), IROpcode::Vec4Move).Src(IRValue::Immediate(0.0f));
    op.ComputeInto(part(SShaderWriteMask::W), IROpcode::Vec4Move).Src(IRValue::Immediate(1.0f));
    op.Store();
}

// What the value reads, in another order.
inline IRValue Reordered(const IRValue& value, uint32_t x, uint32_t y, uint32_t z)
{
    // The new order goes through the swizzle the value already has. With yzwx, the order 2, 0, 1
    // reads w, y, z, and the fourth stays x.
    const SShaderSwizzle swizzle = value.swizzle;
    return value.Swizzled(SShaderSwizzle::Of(swizzle[x], swizzle[y], swizzle[z], swizzle[3]));
}

// The cross product has three components; the fourth becomes 1.
template <class Operation>
void TranslateCrossProduct(Operation& op)
{
    op.Fetch(2, SShaderWriteMask::XYZ);
    const IRValue a = op.Source(0);
    const IRValue b = op.Source(1);
    const uint32_t subtracted = op.Scratch(0);
    // This is the half to subtract, a.zxy * b.yzx; the multiply-add below forms a.yzx * b.zxy
    // minus it. For (1, 0, 0) and (0, 1, 0) this half is 0 and the other (0, 0, 1), which is the
    // result.
    op.Intermediate(IROpcode::Vec4Multiply, subtracted).Src(Reordered(a, 2, 0, 1)).Src(Reordered(b, 1, 2, 0));

    IRTarget result(op.ResultTemporary(), op.il.GetDestinationRegister(0));
    const bool hasFourth = op.il.GetDestinationRegister(0).Writes(3);
    result.writeMask &= SShaderWriteMask::XYZ;
    op.ComputeInto(result, IROpcode::Vec4MultiplyAdd)
        .Src(Reordered(a, 1, 2, 0))
        .Src(Reordered(b, 2, 0, 1))
        .Src(-IRValue(subtracted));
    // The target is used again for w alone, and as a float, since the constant is one whatever
    // type the destination gave.
    if (hasFourth) {
        result.writeMask = SShaderWriteMask::W;
        result.type = IRDataType::F32;
        op.ComputeInto(result, IROpcode::Vec4Move).Src(IRValue::Immediate(1.0f));
    }
    op.Store();
}

} // namespace OXA
