// What IRKind::Sample has besides samples: a fence of the sampler's path to memory, and filters that media
// programs run on a block of texels. FamC and FamD.
//
// Sources of a filter are x and y, up to two values more, and the thread's header. Destination 0 is the
// answer, destination 1 the payload, and some have a third one to spread the answer with.
#pragma once

#include "ir/classes/factories.h"
#include "ir/message.h"

namespace OXA {

class CIRSamplerRequest : public CIRMessage
{
public:
    CIRSamplerRequest(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments);
    ErrorCode Initialize(const SIRArguments& arguments);

    struct Subject
    {
        uint32_t number = 0; // of the resource register; with the slot as
        uint32_t slot = 0;   // IResourceBindings has them
        uint32_t sampler = 0;
        uint32_t control = 0; // 22 bits, for the filter alone

        bool operator==(const Subject&) const = default;
    };
    Subject subject;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction& other) const override;
    bool IsScratchDestination(uint32_t destination) const override
    {
        return destination != 0 || opcode == IROpcode::SampleFence;
    }
    uint32_t GetHeaderRegisterCount() const override { return 1; }
    ILRegister GetResourceKind() const override;
    uint32_t GetResourceIndex() const override { return subject.number; }
    uint32_t GetResourceSlot() const override { return subject.slot; }

    void Emit(EmitContext& code) override;
};

// The create function of IRKind::Sample.
IRCreateFunction CreateSample;

// Other opcodes of the kind are of class CIRSample.
bool IsSamplerRequest(IROpcode opcode);

} // namespace OXA
