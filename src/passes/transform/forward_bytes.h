// Conversions can read any byte of a dword, so that it needn't be extracted first. Where phis merge bytes,
// they merge the dwords instead, and the byte is extracted behind them.
#pragma once

#include "passes/analysis/remove_dead_code.h"

namespace OXA {

class CForwardBytesPass : public CTidyPass
{
public:
    using CTidyPass::CTidyPass;

private:
    // One of the phis through which a value comes.
    struct Merge
    {
        CIRInstruction* bytes;
        uint32_t dwords = 0; // result of the phi that merges the dwords instead
    };

    bool Visit(CIRInstruction& ir) override;

    bool IsZero(uint32_t reg) const;
    const Merge* FindMerge(uint32_t reg) const;
    const CIRInstruction* FindSameMerge(const CBasicBlock& block, const CIRPhi& merge) const;
    bool FindMerges(CIRInstruction& merge, uint8_t& index);
    void MergeDwords(CIRInstruction& merge);
    void Extract(const Merge& merge, uint8_t index);

    Array<Merge> merges_;
};

} // namespace OXA
