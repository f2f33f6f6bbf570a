// Conversions can read any byte of a dword, so that nobody must extract it first. Bytes that merge are
// extracted from the merged dwords.
#pragma once

#include "passes/analysis/remove_dead_code.h"

namespace OXA {

class CForwardBytesPass : public CTidyPass
{
public:
    using CTidyPass::CTidyPass;

private:
    // The web of merges through which a value comes.
    struct Merge
    {
        CIRInstruction* bytes;
        uint32_t dwords = 0; // the register of what merges instead
    };

    bool Visit(CIRInstruction& ir) override;

    bool IsZero(uint32_t reg) const;
    const Merge* FindMerge(uint32_t reg) const;
    const CIRInstruction* FindSameMerge(const CBasicBlock& block, const CIRInstruction& merge) const;
    bool FindMerges(CIRInstruction& merge, uint8_t& index);
    void MergeDwords(CIRInstruction& merge);
    void Extract(const Merge& merge, uint8_t index);

    Array<Merge> merges_;
};

} // namespace OXA
