// Lets messages carry 16-bit floats where the program needs no more: that saves conversions and registers.
#pragma once

#include "passes/analysis/remove_dead_code.h"

namespace OXA {

class CIRRenderTargetWrite;
class CIRSample;

// Wants values in the forms that CLowerPrecisionPass gives them.
class CHalfMessagesPass : public CTidyPass
{
public:
    using CTidyPass::CTidyPass;

private:
    bool Visit(CIRInstruction& ir) override;

    bool ReturnHalves(CIRSample& sample);
    bool HasOnlyHalves(const CIRSample& sample);

    bool WriteHalves(CIRRenderTargetWrite& write);

    Array<CIRInstruction*> splits_;      // of the texel
    Array<CIRInstruction*> conversions_; // of its components
};

} // namespace OXA
