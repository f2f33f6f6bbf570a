// Operands of an instruction seen as one run of registers: each covers as many as it spans.
#pragma once

#include "ir/instruction.h"

namespace OXA {

template <class Operand>
uint32_t CountRegisters(std::span<const Operand> operands)
{
    uint32_t count = 0;
    for (const Operand& operand : operands)
        count += operand.span;
    return count;
}

// The register at that place of the run; 0 behind its end.
template <class Operand>
uint32_t RegisterAt(std::span<const Operand> operands, uint32_t index)
{
    for (const Operand& operand : operands) {
        if (index < operand.span)
            return operand.reg + index;
        index -= operand.span;
    }
    return 0;
}

// One value for all channels among the sources that the operation itself reads.
bool HasScalarSource(const CIRInstruction& instruction);
// Both run on the same channels under the same rules, so that one may stand for the other.
bool ExecuteAlike(const CIRInstruction& a, const CIRInstruction& b);
// Components that the old value of a destination keeps. An immediate keeps none.
void SetTiedMask(CIRInstruction& instruction, uint32_t tiedSource, uint8_t components);

} // namespace OXA
