#include "translate/scalar/sampler_request.h"

#include "ir/program/scalar_contexts.h"
#include "support/compile_input.h"
#include "translate/scalar/operands.h"
#include "translate/stage_services.h"
#include "translate/translator.h"

namespace OXA {
namespace {

constexpr uint32_t kRegisterDwords = 8, kRegisterBytes = 32;
constexpr uint32_t kStatesElement = 3; // of a header: where the states of samplers lie

} // namespace

SamplerRequest::SamplerRequest(ScalarOperation& op, IROpcode opcode, const Sampling& sampling)
    : op_(op), opcode_(opcode), sampling_(sampling), header_(op.context.threadHeader()),
      batch_(++op.stage.counters.samplerRequests)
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

void SamplerRequest::SetTextureIndex(std::optional<uint32_t> index)
{
    textureIndex_ = index;
    sampling_.hasResourceIndex = index.has_value();
}

// --- Samplers

// A descriptor names one of the first sixteen. For the others a header moves the place from which they are
// counted.
void SamplerRequest::SetSampler(const SamplerOperand& sampler)
{
    const CCompilerInput* input = op_.stage.GetInputDescriptor().input.Get();
    if (input && input->constantsInRegisters)
        return SetSamplerOfTable(*input, sampler);

    constexpr uint32_t kNamed = 16, kStateBytes = 16;
    // That place is a multiple of two states. An index can move it when samplers lie as far apart.
    const bool isPair = op_.stage.HasIndexedHighSamplers();
    const uint32_t number = sampler.location.number * (1 + isPair);
    sampling_.sampler = number % kNamed;
    const uint32_t passed = (number - sampling_.sampler) * kStateBytes;
    if ((passed != 0 || isPair) && op_.setup.generation == Generation::FamA)
        return op_.Refuse();
    const IRValue states = IRValue(op_.context.threadHeader()).Element(kStatesElement);
    if (!sampler.index) {
        if (passed != 0)
            CountSamplersFrom(states, IRValue::Immediate(passed));
        return;
    }
    const uint32_t index = op_.context.translated.Take(1);
    LoadTableIndex(op_, *sampler.index, index);
    const auto shift = [&](uint32_t places) {
        op_.ir.Op(IROpcode::ScalarShiftLeft, kRegisterDwords)
            .NoMask()
            .Dst(index)
            .Src(index)
            .Src(IRValue::Immediate(places));
    };
    if (!isPair) {
        shift(8); // to where the descriptor has it
        samplerIndex_ = index;
        sampling_.hasSamplerIndex = true;
        return;
    }
    shift(5);
    CountSamplersFrom(states, IRValue(index).Element(0));
    if (passed != 0)
        CountSamplersFrom(IRValue(header_).Element(kStatesElement), IRValue::Immediate(passed));
}

// Pipelines of Direct3D 12 have pointers to their tables in the payload.
void SamplerRequest::SetSamplerOfTable(const CCompilerInput& input, const SamplerOperand& sampler)
{
    const SResourceBinding found = ResolveSampler(input, sampler.location);
    if (!found || sampler.index)
        return op_.Refuse();
    CountSamplersFrom(IRValue(op_.context.prepared98(found.first)).Element(found.second),
                      IRValue::Immediate(found.third * CCompilerInput::kSamplerBytes));
}

void SamplerRequest::CountSamplersFrom(const IRValue& place, const IRValue& offset)
{
    const uint32_t states = op_.context.translated.Take(1), header = op_.context.translated.Take(1);
    op_.ir.Op(IROpcode::ScalarAddU32, kRegisterDwords).NoMask().Dst(states).Src(place).Src(offset);
    op_.ir.Op(IROpcode::ScalarInsertElement, kRegisterDwords)
        .NoMask()
        .Dst(header)
        .Src(header_)
        .Src(IRValue::Immediate(kStatesElement))
        .Src(states);
    header_ = header;
    sampling_.asksHeader = true;
}

// --- Messages

void SamplerRequest::ReturnStatus(uint32_t into)
{
    status_ = into;
    sampling_.status = Sampling::Status::Returned;
}

void SamplerRequest::Send(uint32_t into)
{
    const bool fits = op_.setup.simdMode <= WidestSample(opcode_, op_.setup.generation, sampling_);
    for (uint32_t half = 0; half < op_.HalfCount(); ++half) {
        const uint8_t group = op_.ChannelGroup(half);
        Components components;
        for (uint32_t c = 0; c < kChannelCount; ++c)
            components[c] = op_.RegisterOf(into, c, half);
        const uint32_t mapped = fits ? SendPart(ValuesOf(half), op_.setup.simdMode, group, components)
                                     : SendEighths(ValuesOf(half), group, components);
        if (status_)
            op_.One(IROpcode::FlagLoadWord, half)
                .Src(mapped)
                .ExtraDst(op_.context.flags(op_.Flag(), 0, half));
    }
    if (status_)
        op_.WithComponents(SShaderWriteMask::X, [&] {
            const IRTarget status(*status_, SShaderWriteMask::X, IRDataType::U32);
            op_.Op(IROpcode::Vec4Move).Dst(status).Src(IRValue::Immediate(~0u));
            op_.Select(status, *status_, IRValue::Immediate(0u), op_.Flag());
        });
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

uint32_t SamplerRequest::SendEighths(const Values& values, uint8_t group, const Components& into)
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
    uint32_t mapped[2];
    for (uint8_t i = 0; i < 2; ++i) {
        for (uint32_t& component : components[i])
            component = op_.context.translated.Take(1);
        mapped[i] = SendPart(valuesOf[i], 8, static_cast<uint8_t>(group + i), components[i]);
    }
    for (uint32_t c = 0; c < kChannelCount; ++c)
        op_.JoinEighths(into[c], {components[0][c], components[1][c]}, group);
    if (!status_)
        return 0;
    const uint32_t joined = op_.context.translated.Take(1);
    op_.ir.Op(IROpcode::ScalarShiftLeft, kRegisterDwords)
        .NoMask()
        .Dst(joined)
        .Src(mapped[1])
        .Src(IRValue::Immediate(8u));
    op_.ir.Op(IROpcode::ScalarOr, kRegisterDwords).NoMask().Dst(joined).Src(joined).Src(mapped[0]);
    return joined;
}

uint32_t SamplerRequest::SendPart(const Values& values, uint32_t width, uint8_t group, const Components& into)
{
    const uint32_t registers = width / 8;
    const uint32_t texel = kChannelCount * registers;
    uint32_t answer = op_.context.translated.Take(texel + status_.has_value());
    CIRStep step = op_.ir.Op(opcode_, width, {.registers = registers, .sampling = &sampling_});
    if (!step.Get())
        return 0;
    step.ChannelGroup(group).Dst(answer);
    auto& message = static_cast<CIRSample&>(*step.Get());
    message.batch = batch_;
    for (uint32_t i = 0; i < message.ParameterCount(); ++i)
        if (const auto& value = values[static_cast<size_t>(message.Form()->parameters[i])])
            step.Src(*value);
        else
            step.SkipSrc();
    if (textureIndex_)
        step.Src(*textureIndex_);
    if (samplerIndex_)
        step.Src(*samplerIndex_);
    if (message.GetHeaderRegisterCount() != 0)
        step.Src(header_);

    uint32_t mapped = 0;
    if (status_) { // behind the texel
        const uint32_t whole = answer;
        const auto take = [&](uint32_t first, uint32_t count, uint32_t channels) {
            const uint32_t part = op_.context.translated.Take(count);
            CIRStep copy = op_.ir.Op(IROpcode::RegisterBlockCopy, channels,
                                     {.blockRegisters = count, .arrayRegisters = texel + 1});
            copy.Dst(part).Src(IRValue::Immediate(first * kRegisterBytes)).Src(whole);
            return std::pair(part, copy);
        };
        auto [status, statusCopy] = take(texel, 1, kRegisterDwords);
        statusCopy.NoMask();
        mapped = status;
        auto [components, copy] = take(0, texel, width);
        copy.ChannelGroup(group);
        answer = components;
    }
    CIRStep split =
        op_.ir.Op(IROpcode::RegisterSplit, width, {.registers = registers, .parts = kChannelCount});
    split.ChannelGroup(group).Src(answer);
    for (const uint32_t component : into)
        split.Dst(component);
    return mapped;
}

} // namespace OXA
