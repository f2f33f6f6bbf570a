// Inputs that tell of the samples of a pixel: which one the thread works on, where it lies, and which of them
// the primitive covers.
#include "ir/classes/stage/pixel_auxiliary.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_compile_state.h"
#include "shader/pixel_payload.h"
#include "translate/common/sample_positions.h"
#include "translate/scalar/sampler_request.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/translator.h"

namespace OXA {
namespace {

constexpr uint32_t kMaskWord = 14; // of a pixel header
constexpr float kSixteenth = 0.0625f;

} // namespace

// The client's driver knows the samples of a thread of FamA and FamB.
CIRStep CPixelShaderTranslator::ReadSampleIndex(ScalarOperation& op, uint32_t half)
{
    if (setup.generation >= Generation::FamC) {
        CIRStep step = op.One(IROpcode::PixelSampleIndexFromHeader, half);
        step.Src(PayloadRegister(PayloadKind::PixelHeader, half));
        return step;
    }
    constexpr uint32_t kAllSamples = 32; // of so many pixels
    CIRStep step = op.One(IROpcode::PixelSampleIndex, half);
    step.Src(PayloadRegister(PayloadKind::SampleInfo, half))
        .Src(context_.threadHeader())
        .Set(&CIRPixelAuxiliary::samples, {.areAll = scalar_->DispatchedChannels() == kAllSamples});
    return step;
}

void CPixelShaderTranslator::SetUpSampleIndex(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel)
{
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        ReadSampleIndex(op, half).Dst(op.RegisterOf(into, static_cast<uint32_t>(channel), half));
}

// In the pixel, from its corner, which is the one that lines are counted from.
void CPixelShaderTranslator::SetUpSamplePosition(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel)
{
    const uint32_t axis = channel == SHADER_CHANNEL::X ? 0 : 1;
    const IRTarget result(into, static_cast<uint8_t>(MaskOf(channel)));
    const uint32_t sample = op.Scratch(0), position = op.Scratch(1);
    SetUpSampleIndex(op, sample, SHADER_CHANNEL::X);
    const bool isTurned = axis == 1 && TurnsPositions();

    if (setup.generation >= Generation::FamC) {
        FindSamplePosition(op, CountTargetSamples(op), sample, position);
        op.Op(IROpcode::Vec4Add)
            .Dst(result)
            .Src(isTurned ? -IRValue(position).Channel(axis) : IRValue(position).Channel(axis))
            .Src(IRValue::Immediate(0.5f));
        return;
    }
    // A nibble for each sample, in sixteenths: x in one dword, y in the next.
    constexpr uint32_t kPositions = 2, kNibble = 15;
    const IRValue nibbles = IRValue(PayloadRegister(PayloadKind::SampleInfo, 0)).Element(kPositions + axis);
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4ShiftLeft).Dst(sample).Src(sample).Src(IRValue::Immediate(2u));
        op.Op(IROpcode::Vec4ShiftRight).Dst(position).Src(nibbles).Src(sample);
        op.Op(IROpcode::Vec4And).Dst(position).Src(position).Src(IRValue::Immediate(kNibble));
        op.Op(IROpcode::Vec4U32ToF32).Dst(position).Src(position);
    });
    op.Op(IROpcode::Vec4Multiply)
        .Dst(result)
        .Src(IRValue(position).Channel(0))
        .Src(IRValue::Immediate(isTurned ? -kSixteenth : kSixteenth));
    if (isTurned)
        op.Op(IROpcode::Vec4Add).Dst(result).Src(into).Src(IRValue::Immediate(1.0f));
}

// Whether the primitive misses the pixel, which then runs for its neighbours only.
void CPixelShaderTranslator::SetUpHelperMark(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel)
{
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const uint32_t flag = context_.flags(op.Flag(), 0, half);
        op.One(IROpcode::FlagLoadWordOrNot, half)
            .Src(-IRValue(PayloadRegister(PayloadKind::PixelHeader, half)).Element(kMaskWord))
            .ExtraDst(flag);
        op.One(IROpcode::FlagToInteger, half)
            .Dst(op.RegisterOf(into, static_cast<uint32_t>(channel), half))
            .ExtraSrc(flag);
    }
}

std::optional<uint32_t> CPixelShaderTranslator::GetCoverage(uint32_t half)
{
    return PayloadRegister(PayloadKind::SampleCoverage, half);
}

void CPixelShaderTranslator::LimitCoverageToSample(ScalarOperation& op, uint32_t whole, uint32_t sample,
                                                   uint32_t half)
{
    const uint32_t bit = context_.translated.Take(context_.registersPerValue);
    op.One(IROpcode::ScalarMove, half)
        .Dst({bit, kAllComponents, IRDataType::U32})
        .Src(IRValue::Immediate(1u));
    op.One(IROpcode::ScalarShiftLeft, half).Dst(bit).Src(bit).Src(sample);
    op.One(IROpcode::ScalarAnd, half).Dst(*GetCoverage(half)).Src(bit).Src(whole);
}

// Programs see no more than their thread works on.
void CPixelShaderTranslator::LimitCoverage(ScalarOperation& op)
{
    const bool isFamA = setup.generation == Generation::FamA;
    const bool seesOneSample = setup.client == COMPILER_CLIENT_TYPE::OpenGL &&
                               (payload_.runsPerSample || (state_.needsSampleInfo && !isFamA)) &&
                               (isFamA || !state_.seesWholeCoverage);
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const IRTarget coverage(*GetCoverage(half), kAllComponents, IRDataType::U32);
        if (isFamA) { // the driver tells of which pixels there is one sample alone
            const uint32_t flag = context_.flags(op.Flag(), 0, half);
            op.One(IROpcode::FlagAndWords, half)
                .Src(IRValue(PayloadRegister(PayloadKind::PixelHeader, half)).Element(kMaskWord))
                .Src(IRValue(PayloadRegister(PayloadKind::MaskSelect, half)).Element(0))
                .ExtraDst(flag);
            op.One(IROpcode::ScalarMove, half, {.predicated = true})
                .Dst(coverage)
                .Src(IRValue::Immediate(1u))
                .Predicate(flag);
        }
        if (wholeCoverage_[half] != 0)
            op.One(IROpcode::RegisterMove, half).Dst(wholeCoverage_[half]).Src(coverage.reg);
        if (!seesOneSample)
            continue;
        const uint32_t sample = context_.translated.Take(context_.registersPerValue);
        ReadSampleIndex(op, half).Dst(sample);
        LimitCoverageToSample(op, coverage.reg, sample, half);
    }
}

} // namespace OXA
