#include "translate/scalar/sampler_request.h"

#include "ir/program/scalar_contexts.h"
#include "translate/stage_services.h"
#include "translate/translator.h"

namespace OXA {

SamplerRequest::SamplerRequest(ScalarOperation& op, IROpcode opcode, const Sampling& sampling)
    : op_(op), opcode_(opcode), sampling_(sampling), batch_(++op.stage.counters.samplerRequests)
{
}

void SamplerRequest::Set(SamplerParameter parameter, const IRValue& value)
{
    parameters_[static_cast<size_t>(parameter)] = value;
}

void SamplerRequest::SetCoordinates(const IRValue& value)
{
    for (uint32_t i = 0; i < sampling_.coordinates; ++i)
        Set(static_cast<SamplerParameter>(static_cast<uint32_t>(SamplerParameter::U) + i), value.Channel(i));
}

void SamplerRequest::SetIndices(std::optional<uint32_t> resource, std::optional<uint32_t> sampler)
{
    resourceIndex_ = resource;
    samplerIndex_ = sampler;
    sampling_.hasResourceIndex = resource.has_value();
    sampling_.hasSamplerIndex = sampler.has_value();
}

void SamplerRequest::Send(uint32_t into)
{
    const bool fits = op_.setup.simdMode <= WidestSample(opcode_, op_.setup.generation, sampling_);
    for (uint32_t half = 0; half < op_.HalfCount(); ++half) {
        Components components;
        for (uint32_t c = 0; c < kChannelCount; ++c)
            components[c] = op_.RegisterOf(into, c, half);
        if (fits)
            SendPart(ValuesOf(half), op_.setup.simdMode, op_.ChannelGroup(half), components);
        else
            SendEighths(ValuesOf(half), op_.ChannelGroup(half), components);
    }
}

SamplerRequest::Values SamplerRequest::ValuesOf(uint32_t half) const
{
    Values values;
    for (size_t i = 0; i < values.size(); ++i) {
        if (!parameters_[i] || !sampling_.HasParameter(static_cast<SamplerParameter>(i)))
            continue;
        IRValue value = *parameters_[i];
        if (!value.isImmediate) {
            value.reg = op_.RegisterOf(value.reg, SwizzleComponent(value.swizzle, 0), half);
            value.swizzle = kIdentitySwizzle;
        }
        values[i] = value;
    }
    return values;
}

void SamplerRequest::SendEighths(const Values& values, uint8_t group, const Components& into)
{
    Values valuesOf[2] = {values, values};
    Components components[2];
    for (size_t i = 0; i < values.size(); ++i) {
        if (!values[i] || values[i]->isImmediate)
            continue;
        const std::array<uint32_t, 2> eighths = op_.SplitEighths(values[i]->reg, group);
        for (uint32_t eighth = 0; eighth < 2; ++eighth)
            valuesOf[eighth][i]->reg = eighths[eighth];
    }
    for (uint8_t i = 0; i < 2; ++i) {
        for (uint32_t& component : components[i])
            component = op_.context.translated.Take(1);
        SendPart(valuesOf[i], 8, static_cast<uint8_t>(group + i), components[i]);
    }
    for (uint32_t c = 0; c < kChannelCount; ++c)
        op_.JoinEighths(into[c], {components[0][c], components[1][c]}, group);
}

void SamplerRequest::SendPart(const Values& values, uint32_t width, uint8_t group, const Components& into)
{
    const uint32_t registers = width / 8;
    const uint32_t answer = op_.context.translated.Take(kChannelCount * registers);
    CIRStep step = op_.ir.Op(opcode_, width, {.registers = registers, .sampling = &sampling_});
    if (!step.Get())
        return;
    step.ChannelGroup(group).Dst(answer);
    auto& message = static_cast<CIRSample&>(*step.Get());
    message.batch = batch_;
    for (uint32_t i = 0; i < message.ParameterCount(); ++i)
        if (const auto& value = values[static_cast<size_t>(message.Form()->parameters[i])])
            step.Src(*value);
        else
            step.SkipSrc();
    if (resourceIndex_)
        step.Src(*resourceIndex_);
    if (samplerIndex_)
        step.Src(*samplerIndex_);
    if (message.GetHeaderRegisterCount() != 0)
        step.Src(op_.context.threadHeader());

    CIRStep split =
        op_.ir.Op(IROpcode::RegisterSplit, width, {.registers = registers, .parts = kChannelCount});
    split.ChannelGroup(group).Src(answer);
    for (const uint32_t component : into)
        split.Dst(component);
}

} // namespace OXA
