// Numbers the accesses to memory, so that a pass can tell whether a write may lie between two of them.
#pragma once

#include "ir/values/access_versions.h"
#include "passes/base/pass.h"

namespace OXA {

// For every function, see CIRFunction::accessVersions.
class CNumberAccessesPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitProgram() override
    {
        CPass::VisitProgram();
        program.valid.accessVersions = Ok(Status());
    }
    void VisitFunction(CIRFunction& function) override
    {
        function.accessVersions = MakeRef<CAccessVersions>(*function.flowGraph);
        Check(function.accessVersions ? function.accessVersions->Compute() : ErrorCode::OutOfMemory);
    }
};

} // namespace OXA
