// What a render target holds, for programs that ask for it and for blending in the kernel.
#include "ir/classes/message/render_target_read.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_payload.h"
#include "shader/pixel_shader.h"
#include "translate/common/flow_control.h"
#include "translate/scalar/rounds.h"
#include "translate/scalar/sampler_request.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/operations.h"
#include "translate/stage/pixel/translator.h"

namespace OXA {

uint32_t CPixelShaderTranslator::ReadThroughSampler(ScalarOperation& op, uint32_t target,
                                                    const std::optional<IRValue>& sample)
{
    const uint32_t place = context_.TakeValue(), color = context_.TakeValue();
    op.ForEachRegister(SShaderWriteMask::XY, [&](uint32_t axis, uint32_t half) {
        const uint32_t coordinate = op.RegisterOf(place, axis, half);
        op.One(axis == 0 ? IROpcode::PixelPositionX : IROpcode::PixelPositionY, half)
            .Dst(coordinate)
            .Dst(context_.translated.Take(1))
            .Src(PayloadRegister(PayloadKind::PixelHeader, half));
        op.One(IROpcode::ScalarF32ToU32, half).Dst(coordinate).Src(coordinate);
    });
    const Sampling texel{.slot = target, .stage = SHADER_TYPE::Pixel};
    const auto load = [&](IROpcode opcode, auto complete) {
        SamplerRequest request(op, opcode, texel);
        request.SetCoordinates(place);
        request.Set(SamplerParameter::Level, IRValue::Immediate(0u));
        complete(request);
        request.Send(color);
    };
    if (!payload_.runsPerSample && !sample) {
        load(IROpcode::SampleLoadTarget, [](auto&) {});
        return color;
    }
    const IRValue index = sample ? *sample : IRValue(context_.TakeValue());
    if (!sample)
        SetUpSampleIndex(op, index.reg, SHADER_CHANNEL::X);
    load(IROpcode::SampleTargetMultisampleControl, [](auto&) {});
    const IRValue control(context_.TakeValue());
    op.WithComponents(SShaderWriteMask::XY, [&] {
        op.Op(IROpcode::RegisterMove).Dst({control.reg, SShaderWriteMask::XY}).Src(color);
    });
    load(IROpcode::SampleLoadTargetMultisample, [&](auto& request) {
        request.Set(SamplerParameter::SampleIndex, index);
        request.Set(SamplerParameter::Control, control.Channel(0));
        request.Set(SamplerParameter::ControlHigh, control.Channel(1));
    });
    return color;
}

// A message that only the last generation has. It takes one sample for all pixels, whose number belongs into
// the header.
uint32_t CPixelShaderTranslator::ReadDirectly(ScalarOperation& op, uint32_t target,
                                              const std::optional<IRValue>& sample)
{
    constexpr uint32_t kSampleShift = 6, kLastSample = 15;
    const bool isWide = setup.simdMode == 16;
    const uint32_t color = context_.TakeValue(), parts = context_.registersPerValue;
    const bool isPerSample = sample || IsInPhase();
    const RenderTargetAccess access{.target = target, .hasHeader = true, .isPerSample = isPerSample};
    const auto read = [&](uint32_t number) {
        for (uint32_t half = 0; half < op.HalfCount(); ++half) {
            const uint32_t answer = context_.translated.Take(4 * parts);
            CIRStep message =
                op.One(isWide ? IROpcode::RenderTargetReadWide : IROpcode::RenderTargetReadNarrow, half,
                       {.renderTarget = &access});
            message.Dst(answer).Dst(context_.translated.Take(kTargetHeaderRegisters));
            if (isPerSample)
                message.Src(number);
            message.Src(context_.threadHeader()).Src(PayloadRegister(PayloadKind::PixelHeader, half));
            CIRStep split = op.One(IROpcode::RegisterSplit, half, {.parts = kChannelCount});
            split.Src(answer);
            for (uint32_t c = 0; c < kChannelCount; ++c)
                split.Dst(op.RegisterOf(color, c, half));
        }
    };
    if (!sample) {
        read(sampleOfWrites_);
        return color;
    }
    const uint32_t samples = context_.TakeValue();
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4And).Dst(samples).Src(*sample).Src(IRValue::Immediate(kLastSample));
        op.Op(IROpcode::Vec4ShiftLeft).Dst(samples).Src(samples).Src(IRValue::Immediate(kSampleShift));
    });
    op.Op(IROpcode::Vec4Move).Dst({color, kAllComponents, IRDataType::U32}).Src(IRValue::Immediate(0u));
    ForEachNumber(op, samples, read); // pixels leave with the colour of their own round
    return color;
}

uint32_t CPixelShaderTranslator::ReadTarget(ScalarOperation& op, uint32_t target,
                                            const std::optional<IRValue>& sample)
{
    if (setup.generation == Generation::FamD && shader_.properties->use.readsRenderTargets)
        return ReadDirectly(op, target, sample);
    return ReadThroughSampler(op, target, sample || !IsInPhase() ? sample : std::optional<IRValue>(sample_));
}

void TranslateTargetRead(ScalarOperation& op)
{
    constexpr uint32_t kTargets = 8;
    auto& stage = static_cast<CPixelShaderTranslator&>(op.stage);
    const uint32_t into = op.ResultTemporary();
    std::optional<IRValue> sample;
    if (op.il.GetHeader().opcode == ILOpcode::ReadRenderTargetSample) {
        op.FetchSource(1, SShaderWriteMask::X);
        sample = op.Source(1);
    }
    const auto read = [&](uint32_t target) {
        const uint32_t color = stage.ReadTarget(op, target, sample);
        op.Op(IROpcode::RegisterMove).Dst({into, op.il.GetDestinationRegister(0).WriteMask()}).Src(color);
    };
    if (op.il.GetSourceRegister(0).kind == ILRegister::Immediate) {
        const uint32_t target = op.il.GetSourceImmediateValue(0, 0);
        if (target >= kTargets)
            op.Refuse();
        read(target);
        return op.Store();
    }
    // Only the targets that the kernel writes are bound.
    op.FetchSource(0, SShaderWriteMask::X);
    op.Op(IROpcode::ScalarMove).Dst({into, kAllComponents, IRDataType::U32}).Src(IRValue::Immediate(0u));
    for (uint32_t target = 0; target < kTargets; ++target) {
        if (!stage.WritesTarget(target))
            continue;
        op.Test(IROpcode::Vec4CompareU32, ILComparison::Equal, op.Source(0).Channel(0),
                IRValue::Immediate(target));
        OpenConditional(op, {op.Tested(kIdentitySwizzle)});
        read(target);
        CloseConditional(op);
    }
    op.Store();
}

} // namespace OXA
