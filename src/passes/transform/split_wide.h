// Sixteen channels computed in two halves.
#pragma once

#include "passes/base/pass.h"

#include <array>

namespace OXA {

// Some messages serve eight channels. Around them, values of sixteen are split and joined; computed in halves
// as well, they need neither.
class CSplitWidePass : public CPass
{
public:
    using CPass::CPass;

private:
    using Halves = std::array<uint32_t, 2>; // registers

    bool Visit(CIRInstruction& ir) override;
    bool PaysOff(const CIRInstruction& ir) const;
    // The halves of a value that the instruction reads.
    Halves SplitFor(CIRInstruction& reader, const SIRSource& value);
    // Readers that split the result get its halves; for the others these are joined.
    void HandOver(CIRInstruction& ir, const SIRDestination& result, const Halves& halves);
};

} // namespace OXA
