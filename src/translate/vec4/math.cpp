// Functions of the math unit, and what is made of them.
#include "native/packing.h"
#include "translate/translator.h"
#include "translate/vec4/handlers.h"

#include <numbers>

namespace OXA {
namespace {

using enum IROpcode;

// The math unit works with base 2. Thus e^x becomes 2^(x * log2(e)), and ln(x) becomes log2(x) *
// ln(2).
constexpr IRValue kLog2OfE = IRValue::Immediate(std::numbers::log2e_v<float>);
constexpr IRValue kLogOf2 = IRValue::Immediate(std::numbers::ln2_v<float>);

// The math unit loses precision for large angles. OpenGL programs get what is left of them after
// fifty full turns.
IRValue ReducedAngle(Vec4Operation& op)
{
    constexpr float kPeriod = 100 * std::numbers::pi_v<float>;
    const IRValue angle = op.SourceFor(Vec4Sin, 0);
    if (op.setup.client != COMPILER_CLIENT_TYPE::OpenGL)
        return angle;
    const uint32_t period = op.Scratch(0);
    const uint32_t periods = op.Scratch(1);
    op.Op(Vec4Move).Dst({period, kAllComponents, IRDataType::F32}).Src(IRValue::Immediate(kPeriod));
    // Subtracts the whole periods from the angle. For 1000, the quotient by 314.159 is 3.18, cut
    // to 3, and 1000 - 942.478 leaves 57.522. Cutting toward zero keeps the sign, so -1000 gives
    // -57.522. The work is done on the unswizzled register, and the returned value still carries
    // the swizzle.
    op.Intermediate(Vec4Multiply, periods).Src(angle.reg).Src(IRValue::Immediate(1 / kPeriod));
    op.Intermediate(Vec4RoundToZero, periods).Src(periods);
    op.Intermediate(Vec4MultiplyAdd, angle.reg).Src(period).Src(-IRValue(periods)).Src(angle.reg);
    return angle;
}

// FamC returns values slightly beyond 1, which OpenGL does not allow.
void ComputeWave(Vec4Operation& op, const IRTarget& target, IROpcode opcode, const IRValue& angle)
{
    if (op.setup.client != COMPILER_CLIENT_TYPE::OpenGL || op.setup.generation != Generation::FamC) {
        op.ComputeInto(target, opcode).Src(angle);
        return;
    }
    // Scratch 0 also held the period of ReducedAngle, which is used up by now.
    const uint32_t wave = op.Scratch(0);
    op.Intermediate(opcode, wave).Src(angle);
    op.Intermediate(Vec4Maximum, wave).Src(wave).Src(IRValue::Immediate(-1.0f));
    // The lower limit was applied in scratch. The upper one comes last and carries the mask and
    // the predicate of the target.
    op.ComputeInto(target, Vec4Minimum).Src(wave).Src(IRValue::Immediate(1.0f));
}

} // namespace

void TranslateExponentNatural(Vec4Operation& op)
{
    op.Fetch(1);
    const uint32_t exponent = op.SourceTemporary(0);
    // The source temporary is a copy, so it can be overwritten. The swizzle is applied here, and
    // the next step reads the product without one.
    op.Intermediate(Vec4Multiply, exponent).Src(op.Source(0)).Src(kLog2OfE);
    op.Compute(Vec4Exp2).Src(exponent);
    op.Store();
}

void TranslateLogarithmNatural(Vec4Operation& op)
{
    op.Fetch(1);
    const IRValue value = op.SourceFor(Vec4Log2, 0);
    // The logarithm replaces its own operand with the swizzle already applied, hence the plain
    // register in the multiplication.
    op.Intermediate(Vec4Log2, value.reg).Src(value);
    op.Compute(Vec4Multiply).Src(value.reg).Src(kLogOf2);
    op.Store();
}

void TranslateWave(Vec4Operation& op)
{
    op.Fetch(1);
    const IRValue angle = ReducedAngle(op);
    ComputeWave(op, {op.ResultTemporary(), op.il.GetDestinationRegister(0)}, op.row.opcode, angle);
    op.Store();
}

void TranslateSinCos(Vec4Operation& op)
{
    op.FetchPair(1);
    // Both functions read this angle, so nothing may overwrite it between them. ComputeWave writes
    // just its target and scratch 0.
    const IRValue angle = op.SourceFor(Vec4Sin, 0);
    ComputeWave(op, op.PairTarget(0), Vec4Sin, angle);
    ComputeWave(op, op.PairTarget(1), Vec4Cos, angle);
    op.StorePair();
}

// The vector (cosine, sine, 0, 1).
void TranslateSinCosXY(Vec4Operation& op)
{
    op.Fetch(1);
    const IRValue angle = op.SourceFor(Vec4Sin, 0);
    // Narrows the program's mask so that the three steps fill separate components of one result. A
    // mask of xz leaves x to the cosine and z to the constants.
    const auto part = [&](uint8_t components) {
        IRTarget target(op.ResultTemporary(), op.il.GetDestinationRegister(0));
        target.writeMask &= components;
        return target;
    };
    ComputeWave(op, part(SShaderWriteMask::X), Vec4Cos, angle);
    ComputeWave(op, part(SShaderWriteMask::Y), Vec4Sin, angle);
    uint32_t constants = 0;
    PackVectorFloat4({0, 0, 0, 1}, constants);
    op.ComputeInto(part(SShaderWriteMask::Z | SShaderWriteMask::W), Vec4LoadPackedImmediate)
        .Src(IRValue::Immediate(constants));
    op.Store();
}

void TranslateTangent(Vec4Operation& op)
{
    op.Fetch(1);
    const IRValue angle = ReducedAngle(op);
    // ReducedAngle has put its result into the angle's own register, so both of its scratch
    // registers are free again.
    const uint32_t sine = op.Scratch(0);
    const uint32_t cosine = op.Scratch(1);
    op.Intermediate(Vec4Sin, sine).Src(angle);
    op.Intermediate(Vec4Cos, cosine).Src(angle);
    op.Compute(Vec4Divide).Src(sine).Src(cosine);
    op.Store();
}

// Their native sequences need a flag.
void TranslateArcFunction(Vec4Operation& op)
{
    op.Fetch(1);
    op.Compute(op.row.opcode).Src(op.Source(0)).ExtraDst(op.Flag(1));
    op.Store();
}

void TranslateDivide(Vec4Operation& op)
{
    // The fast form rounds twice, once for the reciprocal and once for the product, and can differ
    // from a true quotient in the last bits. Precise instructions therefore do not take it.
    if (!op.setup.fastDivide || op.il.GetHeader().precise) {
        TranslateOperation(op);
        return;
    }
    op.Fetch(2);
    const IRValue divisor = op.SourceFor(Vec4Reciprocal, 1);
    op.Intermediate(Vec4Reciprocal, divisor.reg).Src(divisor);
    op.Compute(Vec4Multiply).Src(op.Source(0)).Src(divisor.reg);
    op.Store();
}

void TranslatePower(Vec4Operation& op)
{
    if (!op.setup.hardware.Has(Workaround::PowerThroughLogarithm)) {
        TranslateOperation(op);
        return;
    }
    // x^y is 2^(y * log2(x)): for 8 and 2, the logarithm 3 becomes 6, and the result is 64. The
    // temporary of the base holds each stage in turn.
    op.Fetch(2);
    const IRValue base = op.SourceFor(Vec4Log2, 0);
    op.Intermediate(Vec4Log2, base.reg).Src(base);
    op.Intermediate(Vec4Multiply, base.reg).Src(base.reg).Src(op.Source(1));
    op.Compute(Vec4Exp2).Src(base.reg);
    op.Store();
}

} // namespace OXA
