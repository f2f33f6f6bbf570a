#include "passes/base/program_walks.h"

#include "ir/classes/control/subroutine.h"

namespace OXA {

CIRFunction* FindCallee(const CIRProgram& program, const CIRInstruction& ir)
{
    CIRFunction* callee =
        ir.IsCall() ? program.FindFunctionById(static_cast<const CIRSubroutine&>(ir).function) : nullptr;
    return callee && callee->flowGraph ? callee : nullptr;
}

} // namespace OXA
