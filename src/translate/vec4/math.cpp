// Functions of the math unit, and what is made of them.
#include "il_instruction.h"
#include "ir/program/vec4_contexts.h"
#include "native/packing.h"
#include "translate/vec4/translator.h"

#include <numbers>

namespace OXA {
namespace {

using enum IROpcode;

constexpr IRValue kLog2OfE = IRValue::Immediate(std::numbers::log2e_v<float>);
constexpr IRValue kLogOf2 = IRValue::Immediate(std::numbers::ln2_v<float>);

} // namespace

void CVec4Translator::TranslateExponentNatural(IL il, IR ir)
{
    FetchOperands(il, ir, 1);
    const uint32_t exponent = SourceTemporary(0);
    Intermediate(il, ir, Vec4Multiply, exponent).Src(Source(il, 0)).Src(kLog2OfE);
    Compute(il, ir, Vec4Exp2).Src(exponent);
    StoreDestinationOperand(il, ir, 0);
}

void CVec4Translator::TranslateLogarithmNatural(IL il, IR ir)
{
    FetchOperands(il, ir, 1);
    const IRValue value = SourceFor(Vec4Log2, il, ir, 0);
    Intermediate(il, ir, Vec4Log2, value.reg).Src(value);
    Compute(il, ir, Vec4Multiply).Src(value.reg).Src(kLogOf2);
    StoreDestinationOperand(il, ir, 0);
}

// The math unit loses precision for large angles. OpenGL programs get what is left of them after
// fifty full turns.
IRValue CVec4Translator::ReducedAngle(IL il, IR ir)
{
    constexpr float kPeriod = 100 * std::numbers::pi_v<float>;
    const IRValue angle = SourceFor(Vec4Sin, il, ir, 0);
    if (setup.client != COMPILER_CLIENT_TYPE::OpenGL)
        return angle;
    const uint32_t period = AddressRegister(0);
    const uint32_t periods = AddressRegister(1);
    ir.Op(Vec4Move).Dst({period, kAllComponents, IRDataType::F32}).Src(IRValue::Immediate(kPeriod));
    Intermediate(il, ir, Vec4Multiply, periods).Src(angle.reg).Src(IRValue::Immediate(1 / kPeriod));
    Intermediate(il, ir, Vec4RoundToZero, periods).Src(periods);
    Intermediate(il, ir, Vec4MultiplyAdd, angle.reg).Src(period).Src(-IRValue(periods)).Src(angle.reg);
    return angle;
}

// FamC returns values slightly beyond 1, which OpenGL does not allow.
void CVec4Translator::ComputeWave(const IRTarget& target, IL il, IR ir, IROpcode opcode, const IRValue& angle)
{
    if (setup.client != COMPILER_CLIENT_TYPE::OpenGL || setup.generation != Generation::FamC) {
        ComputeInto(target, il, ir, opcode).Src(angle);
        return;
    }
    const uint32_t wave = AddressRegister(0);
    Intermediate(il, ir, opcode, wave).Src(angle);
    Intermediate(il, ir, Vec4Maximum, wave).Src(wave).Src(IRValue::Immediate(-1.0f));
    ComputeInto(target, il, ir, Vec4Minimum).Src(wave).Src(IRValue::Immediate(1.0f));
}

void CVec4Translator::TranslateWave(IL il, IR ir, Operation operation)
{
    FetchOperands(il, ir, 1);
    const IRValue angle = ReducedAngle(il, ir);
    ComputeWave({ResultTemporary(), il.GetDestinationRegister(0)}, il, ir, operation.opcode, angle);
    StoreDestinationOperand(il, ir, 0);
}

void CVec4Translator::TranslateSinCos(IL il, IR ir)
{
    FetchPairOperands(il, ir, 1);
    const IRValue angle = SourceFor(Vec4Sin, il, ir, 0);
    ComputeWave(PairTarget(il, 0), il, ir, Vec4Sin, angle);
    ComputeWave(PairTarget(il, 1), il, ir, Vec4Cos, angle);
    StorePair(il, ir);
}

// The vector (cosine, sine, 0, 1).
void CVec4Translator::TranslateSinCosXY(IL il, IR ir)
{
    FetchOperands(il, ir, 1);
    const IRValue angle = SourceFor(Vec4Sin, il, ir, 0);
    const auto part = [&](uint8_t components) {
        IRTarget target(ResultTemporary(), il.GetDestinationRegister(0));
        target.writeMask &= components;
        return target;
    };
    ComputeWave(part(SShaderWriteMask::X), il, ir, Vec4Cos, angle);
    ComputeWave(part(SShaderWriteMask::Y), il, ir, Vec4Sin, angle);
    uint32_t constants = 0;
    PackVectorFloat4({0, 0, 0, 1}, constants);
    ComputeInto(part(SShaderWriteMask::Z | SShaderWriteMask::W), il, ir, Vec4LoadPackedImmediate)
        .Src(IRValue::Immediate(constants));
    StoreDestinationOperand(il, ir, 0);
}

void CVec4Translator::TranslateTangent(IL il, IR ir)
{
    FetchOperands(il, ir, 1);
    const IRValue angle = ReducedAngle(il, ir);
    const uint32_t sine = AddressRegister(0);
    const uint32_t cosine = AddressRegister(1);
    Intermediate(il, ir, Vec4Sin, sine).Src(angle);
    Intermediate(il, ir, Vec4Cos, cosine).Src(angle);
    Compute(il, ir, Vec4Divide).Src(sine).Src(cosine);
    StoreDestinationOperand(il, ir, 0);
}

// Their native sequences need a flag.
void CVec4Translator::TranslateArcFunction(IL il, IR ir, Operation operation)
{
    FetchOperands(il, ir, 1);
    Compute(il, ir, operation.opcode).Src(Source(il, 0)).ExtraDst(FlagRegister(1));
    StoreDestinationOperand(il, ir, 0);
}

void CVec4Translator::TranslateDivide(IL il, IR ir, Operation operation)
{
    if (!setup.fastDivide || il.GetHeader().precise) {
        TranslateOperation(il, ir, operation);
        return;
    }
    FetchOperands(il, ir, 2);
    const IRValue divisor = SourceFor(Vec4Reciprocal, il, ir, 1);
    Intermediate(il, ir, Vec4Reciprocal, divisor.reg).Src(divisor);
    Compute(il, ir, Vec4Multiply).Src(Source(il, 0)).Src(divisor.reg);
    StoreDestinationOperand(il, ir, 0);
}

void CVec4Translator::TranslatePower(IL il, IR ir, Operation operation)
{
    if (!setup.hardware.Has(Workaround::PowerThroughLogarithm)) {
        TranslateOperation(il, ir, operation);
        return;
    }
    FetchOperands(il, ir, 2);
    const IRValue base = SourceFor(Vec4Log2, il, ir, 0);
    Intermediate(il, ir, Vec4Log2, base.reg).Src(base);
    Intermediate(il, ir, Vec4Multiply, base.reg).Src(base.reg).Src(Source(il, 1));
    Compute(il, ir, Vec4Exp2).Src(base.reg);
    StoreDestinationOperand(il, ir, 0);
}

} // namespace OXA
