// Messages to the sampler on this path, where a parameter is a register for each component.
#pragma once

#include "translate/common/sampler_request.h"
#include "translate/scalar/operation.h"

namespace OXA {

template <>
class SamplerRequest<ScalarOperation> : public SamplerRequestBase<ScalarOperation>
{
public:
    SamplerRequest(ScalarOperation& op, IROpcode opcode, const Sampling& sampling);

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
    // These return a register with a bit for each channel, which Send leaves in op.Flag(): its status, or
    // whether a colour key lets its pixel stay. 0 when there is none.
    uint32_t SendPart(const Values& values, uint32_t width, uint8_t group, const Components& into);
    bool ReturnsMask() const { return status_ || opcode_ == IROpcode::SampleInstrumented; }

    std::optional<uint32_t> status_;
    const uint32_t batch_;
};

} // namespace OXA
