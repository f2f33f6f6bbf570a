// RenderTargetWrite: one message that writes the colours of a pixel, or two sets of them for
// blending, with depth, stencil and a coverage mask beside them.
//
// Sources are the values in the order of OutputRole, the sample of an access that names one, and the two
// registers of the header. The destination is the payload.
#pragma once

#include "ir/classes/factories.h"
#include "ir/classes/message/render_target_access.h"
#include "ir/message.h"
#include "native/message_codes.h"

namespace OXA {

// What a write brings along.
struct SRenderTargetValues
{
    bool sourceAlpha = false; // of the first target
    bool mask = false;
    uint8_t colors = 0; // values: 4, 1 for all channels together, 8 for two sets
    bool depth = false;
    bool stencil = false;
    RenderTargetForm form = RenderTargetForm::Lanes16;
};

SRenderTargetValues RenderTargetValuesOf(IROpcode opcode);
// None where no message brings just these.
IROpcode RenderTargetWriteOf(const SRenderTargetValues& values);

enum class OutputRole : uint8_t
{
    SourceAlpha,
    Mask,
    Color,
    SecondColor,
    Depth,
    Stencil,
};

class CIRRenderTargetWrite : public CIRMessage
{
public:
    CIRRenderTargetWrite(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments);
    ErrorCode Initialize(const SIRArguments& arguments);

    RenderTargetAccess access;
    bool endsThread = false;
    bool isLastTarget = false; // lets the next thread have the pixels
    bool isHighHalf = false;   // of a dispatch of 32 channels
    bool lacksColor = false;   // and leaves the target as it is: goes to the null surface
    uint8_t saturated = 0;     // a bit for each OutputRole whose values are cut to 0..1 on their way

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    RefPtr<CIRInstruction> Widened() const override;
    // Whether a source is a colour, and the message could take that as 16-bit floats.
    bool MayBeHalf(uint32_t source) const;
    // The same write for such colours. The sources are the caller's.
    RefPtr<CIRInstruction> WithHalves() const;
    bool IsEndOfThread() const override { return endsThread; }
    IRDataType GetSourceDataType(uint32_t) const override { return IRDataType::Bits32; }
    bool HasMaskValue() const override { return RenderTargetValuesOf(opcode).mask; }
    bool GetPredicateInverse() const override { return predicateInverse_; }
    void SetPredicateInverse(bool inverse, uint32_t) override { predicateInverse_ = inverse; }

    bool IsScratchDestination(uint32_t) const override { return true; }
    uint32_t GetHeaderRegisterCount() const override { return access.hasHeader; }
    bool NeedsTiedSources() const override { return !noMask; }
    SIRTie GetTiedRegister(uint32_t destination, uint32_t offset) const override;

    void Emit(EmitContext& code) override;

private:
    RefPtr<CIRInstruction> CopyAs(IROpcode form, uint32_t channels, const RenderTargetAccess& what) const;

    const bool isPredicated_;
};

} // namespace OXA
