// What an instruction reads of its sources, component by component.
#pragma once

#include "ir/instruction.h"

namespace OXA {

// Masks of four components; none of an operand that is no register. Extra sources count from 0.
uint32_t GetSourceChannelsRead(const CIRInstruction& instruction, uint32_t source);
uint32_t GetExtraSourceChannelsRead(const CIRInstruction& instruction, uint32_t source);

// All of a register, as it is.
inline bool ReadsPlainRegister(const SIRSource& source)
{
    return source.IsRegister() && !source.elementSelected && !source.quadReplicated &&
           !source.elementScaled && !source.HasModifier();
}

inline bool ReadsPlainDwords(const SIRSource& source)
{
    return ReadsPlainRegister(source) && !source.IsPacked();
}

// A constant that is the same for all channels goes into a register.
inline bool LoadsOneValue(const CIRInstruction& instruction)
{
    return instruction.IsImmediateLoad() && instruction.opcode != IROpcode::ScalarConstantVector;
}

// As values of 64 bits are read: xy and zw.
constexpr bool NamesPairs(uint8_t swizzle)
{
    const auto isPair = [](uint32_t two) { return two == 0x4 || two == 0xE; };
    return isPair(swizzle & 0xF) && isPair(swizzle >> 4);
}

} // namespace OXA
