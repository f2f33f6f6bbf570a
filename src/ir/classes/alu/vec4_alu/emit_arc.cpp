// Arc sine, arc cosine and arc tangent. The hardware has none: the argument is brought into a range
// where a quotient of polynomials comes close, and quadrant and sign are put right afterwards.
#include "ir/classes/alu/arc_approximation.h"
#include "ir/classes/alu/vec4_alu/emitters.h"

#include <bit>
#include <numbers>

namespace OXA {
namespace {

// Immediates are passed as raw 32 bits, so the float is reinterpreted, not converted.
constexpr NativeOperand Float(float value) { return Immediate(std::bit_cast<uint32_t>(value)); }
constexpr NativeOperand kPi = Float(std::numbers::pi_v<float>);
constexpr NativeOperand kHalfPi = Float(std::numbers::pi_v<float> / 2);

// Registers and flag that the steps of one arc function share. The initializers build on one
// another, so the order of the members matters: x needs code, magnitude needs x, and result needs
// hasOwnResult.
struct ArcSequence
{
    EmitContext& code;
    const NativeOperand x = code.Source(0);
    const NativeOperand magnitude = Magnitude(x);
    const NativeOperand reduced = Scratch(1); // the argument in the range of the approximation
    // Half of the steps run under a flag of their own, so they cannot serve that of the instruction.
    const bool hasOwnResult = code.ir.IsPredicated();
    // Without a predicate the steps build the value in destination 0 itself. The callers test the
    // sign of x after that, so destination 0 must not overlap source 0.
    const NativeOperand result = hasOwnResult ? Scratch(3) : Unclamped(code.Destination(0));
    const uint32_t flag = code.ir.ExtraDestination(0).reg;

    static NativeOperand Magnitude(NativeOperand value)
    {
        // Negation applies on top of the absolute value, so a negate left in place would give
        // -|x|.
        value.absolute = true;
        value.negate = false;
        return value;
    }
    static NativeOperand Unclamped(NativeOperand value)
    {
        // Intermediate values may lie outside 0 to 1, and clamping them would spoil the steps that
        // follow. Finish applies the clamp.
        value.saturate = false;
        return value;
    }
    NativeOperand Scratch(uint32_t index) const { return code.Register(code.ir.Destination(1).reg + index); }

    NativeStep Op(NativeOpcode opcode) { return code.Vec4Op(opcode, NativeType::F32); }
    // Only the flag is written. There is one flag for the whole sequence, so each step that
    // depends on a comparison must come before the next Compare.
    void Compare(const NativeOperand& value, ConditionModifier condition, float limit)
    {
        Op(NativeOpcode::Compare).Condition(condition, flag).Dst(code.Null()).Src(value).Src(Float(limit));
    }
    // Works in place: components whose flag is clear keep their value.
    void MathWhere(MathFunction function, const NativeOperand& value)
    {
        code.Math(function, NativeType::F32).If(flag).Dst(value).Src(value).Src(code.Null());
    }

    template <size_t kDegree>
    void Approximate(const ArcApproximation<kDegree>& approximation)
    {
        // Computes r + r * s * P(s) / Q(s) with s = r * r, both polynomials by Horner's rule. For
        // a degree of 2 that is r + r * (p0*s*s + p1*s) / (s*s + q0*s + q1). The leading
        // coefficient of Q is an implied 1, which is why the divisor starts with an addition. The
        // flag is left alone, as the callers still need it.
        const auto& [p, q] = approximation;
        const NativeOperand square = Scratch(2);
        const NativeOperand divisor = Scratch(4);
        Op(NativeOpcode::Multiply).Dst(square).Src(reduced).Src(reduced);
        Op(NativeOpcode::Multiply).Dst(result).Src(square).Src(Float(p[0]));
        Op(NativeOpcode::Add).Dst(divisor).Src(square).Src(Float(q[0]));
        // Steps on result and divisor alternate, so none in the loop reads what the step just
        // before it wrote.
        for (size_t i = 1; i < kDegree; ++i) {
            Op(NativeOpcode::Add).Dst(result).Src(result).Src(Float(p[i]));
            Op(NativeOpcode::Multiply).Dst(divisor).Src(square).Src(divisor);
            Op(NativeOpcode::Multiply).Dst(result).Src(square).Src(result);
            Op(NativeOpcode::Add).Dst(divisor).Src(divisor).Src(Float(q[i]));
        }
        Op(NativeOpcode::Multiply).Dst(result).Src(reduced).Src(result);
        code.Math(MathFunction::Reciprocal, NativeType::F32).Dst(divisor).Src(divisor).Src(code.Null());
        Op(NativeOpcode::Multiply).Dst(result).Src(divisor).Src(result);
        Op(NativeOpcode::Add).Dst(result).Src(reduced).Src(result);
    }

    // Only the last value may be clamped.
    void Finish()
    {
        // Without a predicate, result is already destination 0, and the move onto itself is needed
        // only to clamp.
        if (hasOwnResult || code.ir.Destination(0).saturate)
            Op(NativeOpcode::Move).Dst(0).Src(result);
    }
};

// Uses asin(a) = pi/2 - 2 * asin(sqrt((1 - a) / 2)) where a = |x| is above the limit. If 0.92 is
// steep, it is reduced to sqrt(0.04) = 0.2. On return the flag still marks the steep components,
// and the caller must undo the reduction before it compares again.
void ReduceArcSine(ArcSequence& arc)
{
    arc.Op(NativeOpcode::Add).Dst(arc.reduced).Src(-arc.magnitude).Src(Float(1));
    arc.Op(NativeOpcode::Multiply).Dst(arc.reduced).Src(arc.reduced).Src(Float(0.5f));
    arc.Compare(arc.magnitude, ConditionModifier::Greater, kSteepArcSine);
    arc.MathWhere(MathFunction::SquareRoot, arc.reduced);
    // The inverted flag selects the components that are not steep; their halved difference is
    // dropped for |x| itself.
    arc.Op(NativeOpcode::Move).If(arc.flag, true).Dst(arc.reduced).Src(arc.magnitude);
    arc.Approximate(kArcSineApproximation);
}

} // namespace

void EmitVec4ArcTangent(EmitContext& code, const AluEmission&)
{
    ArcSequence arc{code};
    // For x = -2 the reciprocal gives 0.5, the approximation about 0.464, the subtraction from
    // pi/2 about 1.107, and the sign test -1.107.
    arc.Op(NativeOpcode::Move).Dst(arc.reduced).Src(arc.magnitude);
    arc.Compare(arc.reduced, ConditionModifier::Greater, 1);
    arc.MathWhere(MathFunction::Reciprocal, arc.reduced);
    arc.Approximate(kArcTangentApproximation);
    arc.Op(NativeOpcode::Add).If(arc.flag).Dst(arc.result).Src(-arc.result).Src(kHalfPi);
    // Reuses the flag, which is free once the reciprocal has been undone above.
    arc.Compare(arc.x, ConditionModifier::Less, 0);
    arc.Op(NativeOpcode::Move).If(arc.flag).Dst(arc.result).Src(-arc.result);
    arc.Finish();
}

void EmitVec4ArcSine(EmitContext& code, const AluEmission&)
{
    ArcSequence arc{code};
    ReduceArcSine(arc);
    // Completes pi/2 - 2 * asin(reduced) for steep components: 0.2 gives about 0.201, then -0.403,
    // then 1.168, the arc sine of 0.92.
    arc.Op(NativeOpcode::Multiply).If(arc.flag).Dst(arc.result).Src(arc.result).Src(Float(-2));
    arc.Op(NativeOpcode::Add).If(arc.flag).Dst(arc.result).Src(arc.result).Src(kHalfPi);
    arc.Compare(arc.x, ConditionModifier::GreaterEqual, 0);
    // Taking the magnitude first makes the result negative for negative x, whatever sign the
    // approximation left.
    arc.Op(NativeOpcode::Move).If(arc.flag, true).Dst(arc.result).Src(-arc.Magnitude(arc.result));
    arc.Finish();
}

void EmitVec4ArcCosine(EmitContext& code, const AluEmission&)
{
    ArcSequence arc{code};
    ReduceArcSine(arc);
    // For steep components the pi/2 of the reduction cancels out, leaving acos(|x|) = 2 *
    // asin(reduced). The others take pi/2 - asin(|x|).
    arc.Op(NativeOpcode::Multiply).If(arc.flag).Dst(arc.result).Src(arc.result).Src(Float(2));
    arc.Op(NativeOpcode::Add).If(arc.flag, true).Dst(arc.result).Src(-arc.result).Src(kHalfPi);
    arc.Compare(arc.x, ConditionModifier::GreaterEqual, 0);
    // Negative x uses acos(x) = pi - acos(|x|): for -0.92, about 3.142 - 0.403 = 2.739.
    arc.Op(NativeOpcode::Add).If(arc.flag, true).Dst(arc.result).Src(-arc.result).Src(kPi);
    arc.Finish();
}

} // namespace OXA
