// Finds out which functions of a shader call each other, how deep, and how often.
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

// Collects for the functions of a program who calls them and whom they call, and then counts call
// sites. BuildCallGraph clears the old results, links callers and callees from the instructions,
// starts the analysis of depths at the main function, and counts last. A link joins a pair of
// functions once, however many calls there are between them, while the count goes up with each
// Subroutine call in a reachable caller.
bool IsCall(const CShaderInstruction& instruction)
{
    const ILOpcode opcode = instruction.GetHeader().opcode;
    return opcode == ILOpcode::Call || opcode == ILOpcode::CallConditional;
}

// A call by a number that no function has leads nowhere.
ErrorCode Link(CShaderILFunction& caller, CShaderILFunction* callee)
{
    if (!callee)
        return ErrorCode::Success;
    // All calls of one caller are linked in a row.
    Array<CShaderILFunction*>& callers = callee->Calls().callers;
    // The row makes a look at the last entry enough: if A calls B, C and B again, the last caller
    // of B is still A, so the pair is not added twice.
    if (!callers.Empty() && callers.Back() == &caller)
        return ErrorCode::Success;
    const ErrorCode status = callers.PushBack(&caller);
    return Ok(status) ? caller.Calls().callees.PushBack(callee) : status;
}

ErrorCode LinkInterfaceCall(SShaderILState& program, CShaderILFunction& caller,
                            const CShaderInstruction& call)
{
    ErrorCode status = ErrorCode::Success;
    // The callback returns nothing, so errors of the links go into status from within it, next to
    // the error of the walk itself.
    Merge(status,
          ForEachBody(program, call, [&](CShaderILFunction& body) { Merge(status, Link(caller, &body)); }));
    return status;
}

ErrorCode LinkCalls(SShaderILState& program, CShaderILFunction& caller)
{
    return ForEachInstruction(caller, [&](const CShaderInstruction& instruction) {
        if (IsCall(instruction))
            return Link(caller, program.FindFunction(ILFunctionKind::Subroutine, instruction.GetLabel()));
        if (instruction.GetHeader().opcode == ILOpcode::InterfaceCall)
            return LinkInterfaceCall(program, caller, instruction);
        if (instruction.GetHeader().opcode != ILOpcode::Kind5FunctionCall)
            return ErrorCode::Success;
        return Link(caller, program.FindFunction(ILFunctionKind::Shared, instruction.GetLabel()));
    });
}

ErrorCode CountCallSites(SShaderILState& program, CShaderILFunction& caller)
{
    if (!caller.Calls().reachable || caller.Calls().callees.Empty())
        return ErrorCode::Success;
    return ForEachInstruction(caller, [&](const CShaderInstruction& instruction) {
        // Calls through interfaces and to Shared functions have links but add nothing here.
        if (IsCall(instruction))
            if (CShaderILFunction* callee =
                    program.FindFunction(ILFunctionKind::Subroutine, instruction.GetLabel()))
                ++callee->Calls().callSites;
        return ErrorCode::Success;
    });
}

} // namespace

ErrorCode BuildCallGraph(SShaderILState& program)
{
    // All lists are cleared before any link is made, since a link also writes to the callee, which
    // may come later in the program.
    ErrorCode status = ForEachFunction(program, [](CShaderILFunction& function) {
        function.ResetCalls();
        return ErrorCode::Success;
    });
    Merge(status, ForEachFunction(program, [&](CShaderILFunction& f) { return LinkCalls(program, f); }));
    if (!Ok(status))
        return status;
    if (CShaderILFunction* main = program.GetMainFunction())
        main->AnalyzeCallDepth();
    return ForEachFunction(program, [&](CShaderILFunction& f) { return CountCallSites(program, f); });
}

} // namespace OXA
