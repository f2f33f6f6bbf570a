// Values of 64 bits that translators hold as two words: where the words of one value only come together
// again, the value itself will do, and arithmetic on both words becomes one operation on the whole.
#pragma once

#include "passes/analysis/remove_dead_code.h"

namespace OXA {

class CCombineWordPairsPass : public CTidyPass
{
public:
    using CTidyPass::CTidyPass;

private:
    bool Visit(CIRInstruction& ir) override;

    // The instruction that computes a source, if it is that operation and runs on the same channels.
    const CIRInstruction* Operand(const CIRInstruction& reader, uint32_t source, IROpcode opcode) const;
    // The 64-bit value of which two sources are the low and the high word.
    const SIRSource* FindWhole(const CIRInstruction& reader, const SIRSource& low,
                               const SIRSource& high) const;

    struct Multiple
    {
        SIRSource word;
        uint32_t factor;
    };
    std::optional<Multiple> FindMultiple(const CIRInstruction& reader, uint32_t source,
                                         uint32_t result) const;

    bool IsSameValue(const SIRSource& a, const SIRSource& b) const;

    bool ReadWhole(CIRInstruction& pack);
    bool WidenUnsigned(CIRInstruction& pack);
    bool WidenSigned(CIRInstruction& pack);
    bool ShiftWhole(CIRInstruction& pack);
    bool MultiplyWhole(CIRInstruction& pack);
};

} // namespace OXA
