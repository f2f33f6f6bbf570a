// A message to the sampler, put together from values of the scalar path:
//
//     SamplerRequest request(op, IROpcode::SampleLod, DescribeSampling(...));
//     request.SetSampler(sampler);
//     request.SetCoordinates(place);
//     request.Set(SamplerParameter::Level, IRValue(level).Channel(0));
//     request.Send(texel);
#pragma once

#include "ir/classes/message/sampling.h"
#include "translate/scalar/operation.h"
#include "translate/textures.h"

#include <array>
#include <optional>

namespace OXA {

class SamplerRequest
{
public:
    SamplerRequest(ScalarOperation& op, IROpcode opcode, const Sampling& sampling);

    // What the message doesn't take is left out. Of a value, the first component is meant.
    void Set(SamplerParameter parameter, const IRValue& value);
    void SetCoordinates(const IRValue& value);
    // What the program adds to the texture's place: one index for all channels.
    void SetTextureIndex(std::optional<uint32_t> index);
    void SetSampler(const SamplerOperand& sampler);
    // Component x of that value becomes all ones where every texel is mapped to memory, else 0.
    void ReturnStatus(uint32_t into);

    // One message for each half, or two where sixteen channels have too many parameters. All components of
    // the value are written.
    void Send(uint32_t into);

private:
    using Values = std::array<std::optional<IRValue>, kSamplerParameterCount>;
    using Components = std::array<uint32_t, kChannelCount>;

    Values ValuesOf(uint32_t half) const;
    // Sixteen channels go out as two messages. These return what SendPart does.
    uint32_t SendEighths(const Values& values, uint8_t group, const Components& into);
    // A register whose first bits tell the status of each channel; 0 when nobody asks.
    uint32_t SendPart(const Values& values, uint32_t width, uint8_t group, const Components& into);
    void SetSamplerOfTable(const CCompilerInput& input, const SamplerOperand& sampler);
    // Their first state lies at the sum of both.
    void CountSamplersFrom(const IRValue& place, const IRValue& offset);

    ScalarOperation& op_;
    const IROpcode opcode_;
    Sampling sampling_;
    Values parameters_;
    std::optional<uint32_t> textureIndex_, samplerIndex_, status_;
    uint32_t header_;
    const uint32_t batch_;
};

} // namespace OXA
