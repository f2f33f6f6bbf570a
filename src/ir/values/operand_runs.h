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

} // namespace OXA
