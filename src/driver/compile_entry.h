// What the compiles of all stages begin with.
#pragma once

#include "device/hardware_info.h"
#include "shader/shader.h"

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

} // namespace OXA
