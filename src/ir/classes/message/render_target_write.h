// Kind 31, RenderTargetWrite: one message that writes the colours of a pixel, or two sets of them for
// blending, with depth, stencil and a coverage mask beside them.
#pragma once

#include "ir/message.h"

namespace OXA {

// What a write brings along, in the order of its sources.
struct SRenderTargetValues
{
    bool sourceAlpha = false; // of the first target
    bool mask = false;
    uint8_t colors = 0; // registers' worth: 4, 1 for all channels together, 8 for two sets
    bool depth = false;
    bool stencil = false;
    // Messages with two sets take eight channels each.
    bool lowChannels = false;
    bool highChannels = false;
};

SRenderTargetValues RenderTargetValuesOf(IROpcode opcode);

class CIRRenderTargetWrite : public CIRMessage
{
public:
    CIRRenderTargetWrite(const SIRHome& home, IROpcode opcode, uint32_t width)
        : CIRMessage(home, IRKind::RenderTargetWrite, opcode, width)
    {
    }

    uint32_t target = 0;
    bool hasHeader = false; // two registers, the last of the regular sources
    bool endsThread = false;
    bool isLastTarget = false; // lets the next thread have the pixels
    bool isHighHalf = false;   // of a dispatch of 32 channels

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEndOfThread() const override { return endsThread; }
    bool HasMaskValue() const override { return RenderTargetValuesOf(opcode).mask; }
    uint32_t GetHeaderRegisterCount() const override { return hasHeader; }
};

} // namespace OXA
