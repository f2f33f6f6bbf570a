// Lets messages carry 16-bit floats where the program needs no more: that saves conversions and registers.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CIRSample;

// Wants values in the forms that CLowerPrecisionPass gives them.
class CHalfMessagesPass : public CPass
{
public:
    using CPass::CPass;

private:
    bool Visit(CIRInstruction& ir) override;

    bool ReturnHalves(CIRSample& sample);
    bool HasOnlyHalves(const CIRSample& sample);

    Array<CIRInstruction*> splits_;      // of the texel
    Array<CIRInstruction*> conversions_; // of its components
};

} // namespace OXA
