// ComputeMessage: requests of media programs. One message names two or three surfaces that lie side
// by side in the binding table, and returns a block of registers whose fields ComputeSetup reads.
//
// Destination 0 is the answer, destination 1 the payload.
#pragma once

#include "ir/classes/factories.h"
#include "ir/message.h"

#include <array>

namespace OXA {

class CIRComputeMessage : public CIRMessage
{
public:
    CIRComputeMessage(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRMessage(home, IRKind::ComputeMessage, opcode, width)
    {
        noMask = true; // fields belong to no channel
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    struct Subject
    {
        // Resource registers. An opcode needs one to three.
        std::array<uint32_t, 3> surfaces{};
        uint8_t control = 0; // of ComputeRequest, three bits

        bool operator==(const Subject&) const = default;
    };
    Subject subject;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction& other) const override;
    bool IsScratchDestination(uint32_t destination) const override { return destination != 0; }
    bool NeedsTiedSources() const override { return true; }
    ILRegister GetResourceKind() const override;
    SIRTie GetTiedRegister(uint32_t destination, uint32_t offset) const override;

    void Emit(EmitContext& code) override;
};

} // namespace OXA
