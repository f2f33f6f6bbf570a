// How an operand of the input program names a register of its kind.
#pragma once

#include "il_instruction.h"

namespace OXA {

struct SVec4RegisterIndex
{
    uint32_t number;
    uint32_t offset;                              // added to it
    const SShaderSourceRegisterToken* addressing; // its value is added at run time; null: nothing is
    uint32_t addressingOffset;                    // of the addressing register in its own array
    bool isPlain;                                 // the number alone, which names no array

    uint32_t Fixed() const { return number + offset; }

    static SVec4RegisterIndex OfSource(const CShaderInstruction& il, uint32_t i)
    {
        const SShaderSourceRegisterToken& token = il.GetSourceRegister(i);
        return {token.number, static_cast<uint32_t>(il.GetSourceIndirectOffset(i)),
                token.hasIndirect ? &il.GetSourceIndirectRegister(i) : nullptr,
                static_cast<uint32_t>(il.GetSourceIndirectRegisterOffset(i)),
                !token.hasIndirect && !token.hasIndirectOffset};
    }
    static SVec4RegisterIndex OfDestination(const CShaderInstruction& il, uint32_t i)
    {
        const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(i);
        return {token.number, static_cast<uint32_t>(il.GetDestinationIndirectOffset(i)),
                token.hasIndirect ? &il.GetDestinationIndirectRegister(i) : nullptr,
                static_cast<uint32_t>(il.GetDestinationIndirectRegisterOffset(i)),
                !token.hasIndirect && !token.hasIndirectOffset};
    }
};

} // namespace OXA
