// Arc sine, arc cosine and arc tangent. The argument is brought into a range where a quotient of polynomials
// comes close, and quadrant and sign are put right afterwards.
#include "ir/classes/alu/arc_approximation.h"
#include "translate/scalar/handlers.h"

#include <numbers>

namespace OXA {
namespace {

using enum IROpcode;

constexpr IRValue Float(float value) { return IRValue::Immediate(value); }
constexpr IRValue kPi = Float(std::numbers::pi_v<float>);
constexpr IRValue kHalfPi = Float(std::numbers::pi_v<float> / 2);

// Steps on the components and halves that the operation is at.
struct Arc
{
    // Must stay the first member, because the initializers below read it. An Arc is built anew in
    // each round of ForEach, so its registers belong to the channels of that round.
    ScalarOperation& op;
    const IRValue x = op.Source(0);
    const uint32_t reduced = op.Scratch(0); // the argument in the range of the approximation
    const uint32_t result = op.ResultTemporary();
    static constexpr uint32_t kFlag = 1;

    void Step(IROpcode opcode, uint32_t into, const IRValue& a, const IRValue& b)
    {
        op.Op(opcode).Dst({into, kAllComponents, IRDataType::F32}).Src(a).Src(b);
    }
    // Runs where the last Test passed if `holds` is true, and in the other channels if it is
    // false. Channels left out keep what the register had.
    void StepWhere(bool holds, IROpcode opcode, uint32_t into, const IRValue& a)
    {
        op.Op(opcode, {.predicated = true})
            .Dst({into, kAllComponents, IRDataType::F32})
            .Src(a)
            .Predicate(op.Flag(kFlag), !holds);
    }
    void StepWhere(bool holds, IROpcode opcode, uint32_t into, const IRValue& a, const IRValue& b)
    {
        op.Op(opcode, {.predicated = true})
            .Dst({into, kAllComponents, IRDataType::F32})
            .Src(a)
            .Src(b)
            .Predicate(op.Flag(kFlag), !holds);
    }
    // There is one flag, and each test overwrites it. Steps that depend on a test must come before
    // the next one.
    void Test(const IRValue& value, ILComparison comparison, float limit)
    {
        op.Compare(Vec4Compare, comparison, value, Float(limit), kFlag);
    }

    template <size_t kDegree>
    void Approximate(const ArcApproximation<kDegree>& approximation)
    {
        // Both polynomials are evaluated by Horner's rule in the square s of the reduced argument
        // r. The leading coefficient of the divisor is an implied 1. With degree 2 the loop leaves
        // s * (p0 * s + p1) in the result and s * s + q0 * s + q1 in the divisor.
        const auto& [p, q] = approximation;
        const uint32_t square = op.Scratch(1), divisor = op.Scratch(2);
        Step(Vec4Multiply, square, reduced, reduced);
        Step(Vec4Multiply, result, square, Float(p[0]));
        Step(Vec4Add, divisor, square, Float(q[0]));
        for (size_t i = 1; i < kDegree; ++i) {
            Step(Vec4Add, result, result, Float(p[i]));
            Step(Vec4Multiply, divisor, square, divisor);
            Step(Vec4Multiply, result, square, result);
            Step(Vec4Add, divisor, divisor, Float(q[i]));
        }
        // The value is r + r * P / Q, so `reduced` must stay intact until the last addition. The
        // flag isn't touched either, and callers go on using their test afterwards.
        Step(Vec4Multiply, result, reduced, result);
        op.Op(Vec4Reciprocal).Dst(divisor).Src(divisor);
        Step(Vec4Multiply, result, divisor, result);
        Step(Vec4Add, result, reduced, result);
    }
};

// Only the last value may be clamped.
template <class Body>
void TranslateArc(ScalarOperation& op, Body body)
{
    op.Fetch(1);
    op.ForEach([&] {
        Arc arc{op};
        body(arc);
    });
    // Steps in between may leave the range from 0 to 1. A steep arc sine is negative before half
    // of pi is added, and clamping it there would lose the value. So saturation is a separate move
    // once all channels are done.
    if (op.il.GetDestinationRegister(0).saturate)
        op.Compute(Vec4Move, IRDataType::F32).Src(op.ResultTemporary());
    op.Store();
}

} // namespace

void TranslateArcSine(ScalarOperation& op)
{
    const bool isCosine = op.il.GetHeader().opcode == ILOpcode::ArcCosine;
    TranslateArc(op, [isCosine](Arc& arc) {
        // Works on the magnitude m and uses asin(m) = pi/2 - 2 * asin(sqrt((1 - m) / 2)) near 1,
        // where the curve is steep. If 0.8 counts as steep, the reduced argument is sqrt(0.1) =
        // 0.316, its arc sine 0.322, and the result 1.571 - 0.644 = 0.927.
        const IRValue magnitude = arc.x.Absolute();
        arc.Step(Vec4Add, arc.reduced, -magnitude, Float(1));
        arc.Step(Vec4Multiply, arc.reduced, arc.reduced, Float(0.5f));
        arc.Test(magnitude, ILComparison::Greater, kSteepArcSine);
        arc.StepWhere(true, Vec4Sqrt, arc.reduced, arc.reduced);
        // Replaces the halved difference, which was computed for all channels, where the curve is
        // flat enough to use m itself.
        arc.StepWhere(false, Vec4Move, arc.reduced, magnitude);
        arc.Approximate(kArcSineApproximation);

        const uint32_t result = arc.result;
        if (isCosine) {
            // Steep channels have acos(m) as twice the approximation, the others as pi/2 minus it.
            arc.StepWhere(true, Vec4Multiply, result, result, Float(2));
            arc.StepWhere(false, Vec4Add, result, -IRValue(result), kHalfPi);
            arc.Test(arc.x, ILComparison::GreaterEqual, 0);
            // For negative x, acos(x) = pi - acos(m): -0.5 gives 3.142 - 1.047 = 2.094.
            arc.StepWhere(false, Vec4Add, result, -IRValue(result), kPi);
        } else {
            arc.StepWhere(true, Vec4Multiply, result, result, Float(-2));
            arc.StepWhere(true, Vec4Add, result, result, kHalfPi);
            // From here on the flag tells the sign of x, so both steep steps have to be done by
            // now.
            arc.Test(arc.x, ILComparison::GreaterEqual, 0);
            arc.StepWhere(false, Vec4Move, result, -IRValue(result).Absolute());
        }
    });
}

void TranslateArcTangent(ScalarOperation& op)
{
    TranslateArc(op, [](Arc& arc) {
        const uint32_t result = arc.result;
        // Above 1 the reciprocal is approximated and taken from pi/2. For x = -2 the reduced
        // argument is 0.5, its arc tangent 0.464, and 1.571 - 0.464 = 1.107 becomes -1.107 at the
        // end.
        arc.op.Op(Vec4Move).Dst({arc.reduced, kAllComponents, IRDataType::F32}).Src(arc.x.Absolute());
        arc.Test(arc.reduced, ILComparison::Greater, 1);
        arc.StepWhere(true, Vec4Reciprocal, arc.reduced, arc.reduced);
        arc.Approximate(kArcTangentApproximation);
        // Still relies on the test against 1, from before the approximation.
        arc.StepWhere(true, Vec4Add, result, -IRValue(result), kHalfPi);
        arc.Test(arc.x, ILComparison::GreaterEqual, 0);
        arc.StepWhere(false, Vec4Move, result, -IRValue(result).Absolute());
    });
}

} // namespace OXA
