// Lets every instruction simplify itself by the constants that it reads. What it can do stands in its class:
// CIRInstruction::Fold.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

struct SIRFolding;

class CFoldPass : public CPass
{
public:
    using CPass::CPass;

    uint32_t constantCompares = 0; // branches on them go one way only

private:
    void VisitFunction(CIRFunction& function) override;
    bool Visit(CIRInstruction& ir) override;

    SIRFolding* propagation_ = nullptr; // of the function that is visited
};

} // namespace OXA
