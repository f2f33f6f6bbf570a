// What the compiles of all stages have in common: how they begin, and how the client gets its record.
#pragma once

#include "device/compiler.h"
#include "shader/shader.h"
#include "support/float_mode.h"

#include <type_traits>

namespace OXA {

// Each generation has a record of its own, and FamB that of FamA.
template <class Output, class FamA, class FamC, class FamD>
constexpr bool IsRecordOf(Generation generation)
{
    if constexpr (std::is_same_v<Output, FamA>)
        return generation == Generation::FamA || generation == Generation::FamB;
    else
        return generation == (std::is_same_v<Output, FamC> ? Generation::FamC : Generation::FamD);
}

// A thread may have something to do, and has to end, also where a program writes nothing.
inline ErrorCode CloseEmptyProgram(const CShader& shader)
{
    CShaderInstructionList& program = *shader.program->mainProgram;
    if (program.GetInstructionCount() != 0)
        return ErrorCode::Success;
    CShaderInstruction end;
    end.SetHeader(ILOpcode::EndProgram);
    return program.AddInstruction(end);
}

inline ErrorCode PrepareProgram(CShader& shader)
{
    const ErrorCode status = CloseEmptyProgram(shader);
    return Ok(status) ? shader.compiler->PrepareShader(shader) : status;
}

// Refuses the record of another generation. Hull shaders have phases to prepare in place of a program.
template <class Output, class FamA, class FamC, class FamD, class Prepare>
ErrorCode PrepareFor(CShader& shader, Prepare prepare)
{
    const bool isServed = IsRecordOf<Output, FamA, FamC, FamD>(GenerationOf(shader.compiler->platform));
    return isServed ? prepare(shader) : Refused();
}

// `compile()` makes the kernel, while no other compile of the shader runs, and `fill(record)` tells of it.
template <class Output, class Compile, class Fill>
ErrorCode CompileToRecord(CShader& shader, Output*& output, Compile compile, Fill fill)
{
    const StandardFloats floats;
    const CCompileLock lock(shader);
    ErrorCode status = lock.Status();
    if (Ok(status))
        status = compile();
    if (!Ok(status))
        return status;
    output = static_cast<Output*>(AllocateZeroedBytes(sizeof *output));
    return output ? fill(*output) : ErrorCode::OutOfMemory;
}

// Only runtimes of OpenCL learn why a compile failed; the others, whether to try again.
constexpr ErrorCode HideReason(ErrorCode status)
{
    return Ok(status) || status == ErrorCode::Busy ? status : ErrorCode::Failure;
}

} // namespace OXA
