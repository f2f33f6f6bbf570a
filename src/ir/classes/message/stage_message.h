// Vec4StageMessage: what vertex, hull, domain and geometry kernels of the vec4 path write to
// the data of their stage, and read from it. Each instruction is one message: a header register, then
// the values.
#pragma once

#include "ir/classes/factories.h"
#include "ir/message.h"

namespace OXA {

struct SStageAccess
{
    uint32_t offset = 0;           // into the stage's data, in registers
    bool addsHeaderOffset = false; // each object's own offset, in dword 3 or 4 of the header
    bool endOfThread = false;
    bool releasesInput = false; // a read after which nothing needs that input
    bool isInterleaved = true;  // the values of two objects lie side by side; only while a register holds two
};

class CIRVec4StageMessage : public CIRMessage
{
public:
    CIRVec4StageMessage(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRMessage(home, IRKind::Vec4StageMessage, opcode, width)
    {
    }
    // The argument `registers` is the size of the header. A write of several values has `sources`, the
    // header among them.
    ErrorCode Initialize(const SIRArguments& arguments);

    SStageAccess access;
    uint32_t unfoldedSources = 0; // a bit each: whatever computes them stays as it is

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool MustKeep() const override { return access.releasesInput || CIRMessage::MustKeep(); }
    bool IsEndOfThread() const override { return access.endOfThread; }
    bool IsIndexMarked(uint32_t source) const override
    {
        return source < 32 && (unfoldedSources >> source & 1) != 0;
    }

    // The payload is the last destination.
    bool IsScratchDestination(uint32_t destination) const override
    {
        return destination + 1 == DestinationCount();
    }
    uint32_t GetHeaderRegisterCount() const override { return 1; }
    uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const override;
    bool NeedsTiedSources() const override { return true; }
    SIRTie GetTiedRegister(uint32_t destination, uint32_t offset) const override;

    void Emit(EmitContext& code) override;

private:
    bool PatchesHeader() const;
};

} // namespace OXA
