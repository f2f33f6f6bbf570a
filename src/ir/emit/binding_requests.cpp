#include "ir/emit/binding_requests.h"

#include "declarations.h"
#include "ir/message.h"

namespace OXA {

ErrorCode BuildBindingRequest(const CIRMessage& message, ILRegister kind, const SDeclaredBindings& declared,
                              SRegisterBinding& wanted)
{
    const uint32_t number = message.GetResourceIndex();
    wanted = {.kind = kind, .number = number};
    if (declared.bindsRanges) {
        const CShaderResourceBaseDecl* ranges = declared.ranges;
        if (!ranges || !ranges->IsDeclared(number))
            return ErrorCode::Failure;
        // The declaration is a range; the second binding word names the register within it.
        wanted.number = message.GetResourceSlot();
        wanted.space = ranges->GetSpace(number);
        if (wanted.number < ranges->GetLBound(number) || wanted.number > ranges->GetUBound(number))
            return ErrorCode::Failure;
    }
    if (kind == ILRegister::ConstantBuffer && number == declared.driverConstants)
        wanted.use = SRegisterBinding::Use::DriverConstants;
    return ErrorCode::Success;
}

ErrorCode BuildBindingRangeRequests(const CIRMessage& message, ILRegister kind,
                                    const SDeclaredBindings& declared, SRegisterBinding& first,
                                    SRegisterBinding& last)
{
    constexpr uint32_t kOpen = 0xFFFFFFFF;
    const uint32_t number = message.GetResourceIndex();
    first = last = {.kind = kind, .number = number};
    if (declared.bindsRanges) {
        const CShaderResourceBaseDecl* ranges = declared.ranges;
        if (!ranges || !ranges->IsDeclared(number))
            return ErrorCode::Failure;
        first.number = ranges->GetLBound(number);
        last.number = ranges->GetUBound(number);
        first.space = last.space = ranges->GetSpace(number);
    } else if (message.HasDynamicDescriptor()) {
        first.number = 0;
        last.number = kOpen;
    }
    return ErrorCode::Success;
}

} // namespace OXA
