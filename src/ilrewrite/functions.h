// Walks over a shader's functions for the rewrites of its program.
//
// A rewrite that fails may leave a function with half its instructions: the shader's preparation then drops
// all functions, and the next one cuts the main program anew.
#pragma once

#include "il/declarations_functions.h"
#include "il/il_state.h"
#include "ilrewrite/emitter.h"

namespace OXA {

// In the order of the lists, until one fails.
template <class Visit>
ErrorCode ForEachFunction(SShaderILState& program, Visit visit)
{
    for (const RefPtr<CShaderILFunctionList>& list : program.functions)
        for (uint32_t i = 0; list && i < list->Size(); ++i)
            if (const ErrorCode status = visit(*list->GetFunction(i)); !Ok(status))
                return status;
    return ErrorCode::Success;
}

// Instructions may be changed in place.
template <class Visit>
ErrorCode ForEachInstruction(CShaderILFunction& function, Visit visit)
{
    CShaderInstructionList* instructions = function.GetInstructions();
    if (!instructions)
        return ErrorCode::OutOfMemory;
    for (uint32_t i = 0; i < instructions->GetInstructionCount(); ++i)
        if (const ErrorCode status = visit(*instructions->GetInstruction(i)); !Ok(status))
            return status;
    return ErrorCode::Success;
}

inline uint32_t MethodOf(const CShaderInstruction& call) { return call.GetSourceImmediateValue(1, 0); }

// For calls through interfaces.
template <class Visit>
ErrorCode ForEachBody(SShaderILState& program, const CShaderInstruction& call, Visit visit)
{
    bool areWritten = true;
    const ErrorCode status = ForEachBody(
        *program.interfaces, *program.functionTables, call.GetLabel(), MethodOf(call), [&](uint32_t number) {
            if (CShaderILFunction* body = program.FindFunction(ILFunctionKind::InterfaceBody, number))
                visit(*body);
            else
                areWritten = false;
        });
    return Ok(status) ? AcceptIf(areWritten) : status;
}

// Puts a new program in the place of the function's old one: rewrite(old, emit) writes it.
template <class Rewrite>
ErrorCode RewriteFunction(SShaderILState& program, CShaderILFunction& function, Rewrite rewrite)
{
    CShaderInstructionList* old = function.GetInstructions();
    RefPtr<CShaderInstructionList> rewritten = CShaderInstructionList::Create(program.version);
    if (!old || !rewritten)
        return ErrorCode::OutOfMemory;
    CILEmitter emit(*rewritten, program.version);
    rewrite(*old, emit);
    if (emit)
        function.SetInstructions(std::move(rewritten));
    return emit.Status();
}

// The same for a main program that isn't cut into functions yet: write(old) fills the new one.
template <class Write>
ErrorCode WriteAnew(SShaderILState& program, Write write)
{
    RefPtr<CShaderInstructionList> rewritten = CShaderInstructionList::Create(program.version);
    if (!rewritten)
        return ErrorCode::OutOfMemory;
    const RefPtr<CShaderInstructionList> old = std::exchange(program.mainProgram, std::move(rewritten));
    return write(*old);
}

// The operations that leave a function. Interface bodies have their own.
struct ReturnOpcodes
{
    ILOpcode plain;
    ILOpcode conditional;
};
constexpr ReturnOpcodes ReturnsOf(ILFunctionKind kind)
{
    if (kind == ILFunctionKind::InterfaceBody)
        return {ILOpcode::InterfaceBodyReturn, ILOpcode::InterfaceBodyReturnConditional};
    return {ILOpcode::Return, ILOpcode::ReturnConditional};
}

inline uint32_t DeclareNewTemporary(SShaderILState& program)
{
    const uint32_t temporary = program.temporaries->GetMaxNumber() + 1;
    program.temporaries->Declare(temporary);
    return temporary;
}

} // namespace OXA
