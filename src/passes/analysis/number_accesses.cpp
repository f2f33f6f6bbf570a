/*
 * Computes access versions for each visited function from its flow graph, and marks them valid
 * once the base class's walk has returned without error.
 */
#include "passes/analysis/number_accesses.h"

#include "ir/values/access_versions.h"

namespace OXA {

void CNumberAccessesPass::VisitProgram()
{
    CPass::VisitProgram();
    program.valid.accessVersions = Ok(Status());
}

void CNumberAccessesPass::VisitFunction(CIRFunction& function)
{
    function.accessVersions = MakeRef<CAccessVersions>(*function.flowGraph);
    Check(function.accessVersions ? function.accessVersions->Compute() : ErrorCode::OutOfMemory);
}

} // namespace OXA
