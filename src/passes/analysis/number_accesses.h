// Numbers the accesses to memory, so that a pass can tell whether a write may lie between two of them.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

// For every function, see CIRFunction::accessVersions.
class CNumberAccessesPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitProgram() override;
    void VisitFunction(CIRFunction& function) override;
};

} // namespace OXA
