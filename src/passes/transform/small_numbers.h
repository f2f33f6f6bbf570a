// Removes masks and conversions of numbers that are small enough to stay the same.
#pragma once

#include "passes/analysis/remove_dead_code.h"
#include "passes/analysis/value_bits.h"

namespace OXA {

class CSmallNumbersPass : public CTidyPass
{
public:
    using CTidyPass::CTidyPass;

private:
    void VisitProgram() override;
    bool Visit(CIRInstruction& ir) override;
    // Lets the readers of a result read the source that it equals.
    bool ForwardNumber(CIRInstruction& ir, uint32_t index);

    CValueBits bits_;
};

} // namespace OXA
