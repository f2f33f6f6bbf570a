// The base of the kinds that send messages: memory, sampling, stage data.
#pragma once

#include "ir/instruction.h"

namespace OXA {

class CIRMessage : public CIRInstruction
{
public:
    uint32_t accessVersion = 0; // tells two accesses apart when a write lies between them
    uint32_t batch = 0;         // messages of one number may go out back to back; 0: none
    bool batched = false;       // sent without a thread switch behind it

    bool HasFixedLastSources() const override { return true; }
    bool IsBatchCandidate() const override;
    bool IsBatched() const override { return batched; }
    uint32_t GetAccessVersion() const override { return accessVersion; }
    void SetAccessVersion(uint32_t version) override { accessVersion = version; }

    // The binding is a run-time index, loaded into the address register before the send.
    virtual bool HasDynamicDescriptor() const { return false; }
    virtual bool UsesNoBindingTable() const { return false; }
    virtual uint32_t GetPayloadSourceIndex() const { return 0; }
    virtual uint32_t GetResourceSlot() const { return 0; }

    // The payload lies in the last destination.
    uint32_t GetPayloadElementRegister(uint32_t index) const
    {
        return Destination(PayloadDestination()).reg + index;
    }
    // Whether some of these payload registers do not hold their values yet, because no source
    // shares the register with them.
    bool NeedsPayloadCopy(uint32_t first, uint32_t count) const;

protected:
    using CIRInstruction::CIRInstruction;
    // For GetTiedRegister: a source's register can be the payload's own if it holds just what is sent.
    SIRTie TieToWhole(uint32_t source, uint32_t offset, PackedFormat sent = {}) const;

private:
    uint32_t PayloadDestination() const { return DestinationCount() - 1; }
};

// The number that the members of a batch share; 0 for what cannot be part of one.
uint32_t BatchOf(const CIRInstruction& ir);

} // namespace OXA
