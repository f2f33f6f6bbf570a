// RenderTargetRead: the colours that pixels of a render target have now. FamD.
//
// Sources are the sample of an access that names one, and the two registers of the header. Destinations are
// four values a pixel, and the payload.
#pragma once

#include "ir/classes/factories.h"
#include "ir/classes/message/render_target_access.h"

namespace OXA {

class CIRRenderTargetRead : public CIRMessage
{
public:
    CIRRenderTargetRead(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments);
    ErrorCode Initialize(const SIRArguments& arguments);

    RenderTargetAccess access;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }

    bool IsScratchDestination(uint32_t destination) const override { return destination == 1; }
    uint32_t GetHeaderRegisterCount() const override { return 1; }
    bool NeedsTiedSources() const override { return true; }
    SIRTie GetTiedRegister(uint32_t destination, uint32_t offset) const override;

    void Emit(EmitContext& code) override;
};

} // namespace OXA
