// One value for all channels is computed in eight of them, and read from there by the others.
#pragma once

#include "ir/graph/instruction_index.h"
#include "passes/base/pass.h"
#include "support/bit_set.h"

namespace OXA {

// Wants the marks of CUniformValuesPass. An instruction that it narrows fills one register with its value,
// whichever channels are enabled.
class CNarrowExecutionPass : public CPass
{
public:
    using CPass::CPass;

    // Some narrowed values are the same only for channels that went the same way. They may need registers
    // that channels on other ways would share.
    bool narrowsInBranches = false;

private:
    void VisitFunction(CIRFunction& function) override;

    void ChooseFromLoops();
    void FindReadAddresses();
    // Leaves the instruction at its full width. WidenNeighbours then looks at those around it.
    void Widen(CIRInstruction& ir);
    void WidenNeighbours();

    bool IsNarrow(uint32_t reg) const;
    bool MayNarrow(const CIRInstruction& ir) const;
    bool PaysOff(const CIRInstruction& ir) const;
    bool IsShortConstant(const CIRInstruction& ir) const;
    bool IsWideConstant(const CIRInstruction& ir) const;
    bool ReadsWideLoad(const CIRInstruction& reader, uint32_t source) const;
    bool AreReadersNarrow(uint32_t reg) const;
    bool ReadsFirstElement(const CIRInstruction& reader, uint32_t source) const;
    bool AllReadFirstElement(uint32_t reg) const;

    void Narrow(CIRInstruction& ir);
    void HandOver(CIRInstruction& ir, const SIRDestination& result);
    uint32_t CopyToAllChannels(CIRInstruction& ir, const SIRDestination& result);

    CInstructionIndex candidates_;
    CDynamicBitSet addresses_; // registers from which reads get their addresses
    Array<CIRInstruction*> waiting_;
};

} // namespace OXA
