// A small program of the input language for tests of what holds, stores and translates programs.
#pragma once

#include "il_instruction.h"

#include <cstdint>
#include <iterator>

namespace OXA::TestTools {

inline void MakeMove(CShaderInstruction& instruction)
{
    instruction.SetHeader(ILOpcode::Move);
    instruction.SetDestinationRegister(0, {ILRegister::Temporary, 1, SShaderWriteMask::XY});
    instruction.SetSourceRegister(0, {ILRegister::Input, 2});
}

inline void MakeAddImmediate(CShaderInstruction& instruction)
{
    instruction.SetHeader(ILOpcode::AddFloat);
    instruction.SetDestinationRegister(0, {ILRegister::Output, 0});
    instruction.SetSourceRegister(0, {ILRegister::Temporary, 1, SShaderSwizzle::XXXX});
    instruction.SetSourceRegister(1, {ILRegister::Immediate, 1});
    const uint32_t half = 0x3F000000;
    instruction.SetSourceImmediateValue(1, 0, &half);
}

inline void MakeReturn(CShaderInstruction& instruction)
{
    instruction.SetHeader(ILOpcode::Return);
    instruction.SetILInstructionIndex(3);
}

// Copies an input into a temporary, adds a constant to it and returns.
using MakeInstruction = void (*)(CShaderInstruction&);
constexpr MakeInstruction kProgram[] = {MakeMove, MakeAddImmediate, MakeReturn};

} // namespace OXA::TestTools
