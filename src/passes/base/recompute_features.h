// Tells again what kinds of instruction the program holds.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

// Features only grow while passes edit the program, and an instruction that was changed in place adds
// none. This adds those that are missing; after Clear the features are exact.
class CRecomputeFeaturesPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitFunction(CIRFunction& function) override;
    void VisitBlock(CBasicBlock& block) override;
};

} // namespace OXA
