// A message to the sampler, put together from values of either path:
//
//     SamplerRequest request(op, IROpcode::Vec4SampleLod, DescribeSampling(...));
//     request.SetSampler(sampler);
//     request.SetCoordinates(place);
//     request.Set(SamplerParameter::Level, IRValue(level).Channel(0));
//     request.Send(texel);
//
// Opcodes of the vec4 path mean their twins.
#pragma once

#include "ir/classes/message/sampling.h"
#include "support/compile_input.h"
#include "translate/textures.h"

#include <array>
#include <optional>

namespace OXA {

struct ScalarOperation;
struct Vec4Operation;

// Of a message's header: where the states of samplers lie.
constexpr uint32_t kSamplerStatesDword = 3;
// Of its descriptor: where the sampler's number begins.
constexpr uint32_t kSamplerBit = 8;

// --- What the paths do in their own way.
// What the program adds to the number of a sampler, for all channels, at the place where the message wants
// it.
uint32_t LoadSamplerIndex(ScalarOperation& op, const RegisterIndex& index);
uint32_t LoadSamplerIndex(Vec4Operation& op, const RegisterIndex& index);
// The same for tables of Direct3D 12: the bytes in front of the sampler's states.
uint32_t LoadSamplerPlace(ScalarOperation& op, const RegisterIndex& index);
uint32_t LoadSamplerPlace(Vec4Operation& op, const RegisterIndex& index);
// A dword that holds for all channels.
IRValue DwordOf(const ScalarOperation& op, uint32_t reg, uint32_t dword);
IRValue DwordOf(const Vec4Operation& op, uint32_t reg, uint32_t dword);
// A copy of a message's header by which the states of samplers lie at the sum of both.
uint32_t MoveSamplerStates(ScalarOperation& op, uint32_t header, const IRValue& place, const IRValue& offset);
uint32_t MoveSamplerStates(Vec4Operation& op, uint32_t header, const IRValue& place, const IRValue& offset);

template <class Operation>
class SamplerRequestBase
{
public:
    SamplerRequestBase(Operation& op, IROpcode opcode, const Sampling& sampling)
        : op_(op), opcode_(opcode), sampling_(sampling), header_(op.context.threadHeader())
    {
    }

    // What the message doesn't take is left out. Of a value, the first component is meant. It has no signs:
    // messages take values as they are.
    void Set(SamplerParameter parameter, const IRValue& value)
    {
        parameters_[static_cast<size_t>(parameter)] = value;
    }
    void SetCoordinates(const IRValue& value)
    {
        for (uint32_t i = 0; i < sampling_.coordinates; ++i)
            Set(static_cast<SamplerParameter>(static_cast<uint32_t>(SamplerParameter::U) + i),
                value.Channel(i));
    }
    // What the program adds to the texture's place: one index for all channels.
    void SetTextureIndex(std::optional<uint32_t> index)
    {
        textureIndex_ = index;
        sampling_.hasResourceIndex = index.has_value();
    }
    void SetSampler(const SamplerOperand& sampler);

protected:
    void SetSamplerOfTable(const CCompilerInput& input, const SamplerOperand& sampler);
    void MoveStates(const IRValue& place, const IRValue& offset)
    {
        header_ = MoveSamplerStates(op_, header_, place, offset);
        sampling_.asksHeader = true;
    }

    Operation& op_;
    const IROpcode opcode_;
    Sampling sampling_;
    std::array<std::optional<IRValue>, kSamplerParameterCount> parameters_;
    std::optional<uint32_t> textureIndex_, samplerIndex_;
    uint32_t header_;
};

template <class Operation>
class SamplerRequest;

template <class Operation>
SamplerRequest(Operation&, IROpcode, const Sampling&) -> SamplerRequest<Operation>;

// A descriptor names one of the first sixteen. For the others a header moves the place from which they are
// counted.
template <class Operation>
void SamplerRequestBase<Operation>::SetSampler(const SamplerOperand& sampler)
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
    if (sampler.index) {
        RegisterIndex limited = *sampler.index;
        if (!isPair) // a descriptor has other bits behind it
            limited.most = kNamed - 1 - sampling_.sampler;
        const uint32_t index = LoadSamplerIndex(op_, limited);
        if (isPair) {
            MoveStates(DwordOf(op_, header_, kSamplerStatesDword), DwordOf(op_, index, 0));
        } else {
            samplerIndex_ = index;
            sampling_.hasSamplerIndex = true;
        }
    }
    if (passed != 0)
        MoveStates(DwordOf(op_, header_, kSamplerStatesDword), IRValue::Immediate(passed));
}

// Pipelines of Direct3D 12 have pointers to their tables in the payload.
template <class Operation>
void SamplerRequestBase<Operation>::SetSamplerOfTable(const CCompilerInput& input,
                                                      const SamplerOperand& sampler)
{
    const SResourceBinding found = ResolveSampler(input, sampler.location);
    if (!found)
        return op_.Refuse();
    constexpr uint32_t kDwords = CCompilerInput::kBlockDwords;
    const uint32_t unit = op_.setup.HasHalfRegisters() ? kDwords / 2 : kDwords;
    const uint32_t dword = found.first * kDwords + found.second;
    const IRValue table = DwordOf(op_, op_.context.prepared98(dword / unit), dword % unit);
    if (!sampler.index)
        return MoveStates(table, IRValue::Immediate(found.third * CCompilerInput::kSamplerBytes));
    uint32_t last = 0;
    op_.ir.Check(FindRangeEnd(input, sampler.location, last));
    RegisterIndex index = *sampler.index;
    index.offset += found.third;
    index.most = found.third + last - sampler.location.number;
    MoveStates(table, DwordOf(op_, LoadSamplerPlace(op_, index), 0));
}

} // namespace OXA
