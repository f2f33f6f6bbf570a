// ScalarStageMessage: what vertex, hull, domain and geometry kernels of the scalar path write to the
// data of their stage, and read from it. Each register holds one component for eight objects. FamC and FamD.
//
// Sources are the handles of the objects, what the access says, and the components: those of one row of the
// stage's data, then those of the next.
#pragma once

#include "ir/classes/factories.h"
#include "ir/message.h"

namespace OXA {

struct SScalarStageAccess
{
    uint32_t row = 0;               // of the stage's data: four components each
    bool addsRows = false;          // source 1 has further rows for each object
    bool choosesComponents = false; // the next one has a bit for each component, in its upper half
    bool endOfThread = false;

    bool operator==(const SScalarStageAccess&) const = default;
};

class CIRScalarStageMessage : public CIRMessage
{
public:
    CIRScalarStageMessage(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRMessage(home, IRKind::ScalarStageMessage, opcode, width)
    {
    }
    // The argument `sources` counts all of them. A read returns as many registers as `blockRegisters` says.
    ErrorCode Initialize(const SIRArguments& arguments);

    SScalarStageAccess access;
    uint32_t unfoldedSources = 0; // a bit each: whatever computes them stays as it is

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction& other) const override;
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
    bool NeedsTiedSources() const override { return true; }
    SIRTie GetTiedRegister(uint32_t destination, uint32_t offset) const override;
    ErrorCode Fold(SIRFolding& propagation) override;

    void Emit(EmitContext& code) override;

private:
    uint32_t PayloadRegisters() const;
};

} // namespace OXA
