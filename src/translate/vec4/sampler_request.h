// Messages to the sampler on this path, where a source has parameters in its components.
#pragma once

#include "translate/common/sampler_request.h"
#include "translate/vec4/operation.h"

namespace OXA {

template <>
class SamplerRequest<Vec4Operation> : public SamplerRequestBase<Vec4Operation>
{
public:
    using SamplerRequestBase::SamplerRequestBase;

    // No message tells on this path.
    void ReturnStatus(uint32_t) { op_.Refuse(); }

    void Send(uint32_t into);

private:
    using Components = std::array<std::optional<IRValue>, kChannelCount>;
    Components ComponentsOf(const Vec4SamplerForm& form, uint32_t source) const;
};

} // namespace OXA
