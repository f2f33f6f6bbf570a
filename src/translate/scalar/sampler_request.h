// A message to the sampler, put together from values of the scalar path:
//
//     SamplerRequest request(op, IROpcode::SampleLod, texture.sampling);
//     request.SetCoordinates(place);
//     request.Set(SamplerParameter::Level, IRValue(level).Channel(0));
//     request.Send(texel);
#pragma once

#include "ir/classes/message/sampling.h"
#include "translate/scalar/operation.h"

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
    // What the program adds to the numbers of texture and sampler: one index for all channels.
    void SetIndices(std::optional<uint32_t> resource, std::optional<uint32_t> sampler);

    // One message for each half, or two where sixteen channels have too many parameters. All components of
    // the value are written.
    void Send(uint32_t into);

private:
    using Values = std::array<std::optional<IRValue>, kSamplerParameterCount>;
    using Components = std::array<uint32_t, kChannelCount>;

    Values ValuesOf(uint32_t half) const;
    // Sixteen channels go out as two messages.
    void SendEighths(const Values& values, uint8_t group, const Components& into);
    void SendPart(const Values& values, uint32_t width, uint8_t group, const Components& into);

    ScalarOperation& op_;
    const IROpcode opcode_;
    Sampling sampling_;
    Values parameters_;
    std::optional<uint32_t> resourceIndex_, samplerIndex_;
    const uint32_t batch_;
};

} // namespace OXA
