// Constants of the program that OpenGL's driver sends to the kernel in registers.
#pragma once

#include "il/il_state.h"

namespace OXA {

// Fills the last fields of a stage's record, once its core is there.
template <class Output>
void DescribeConstantRegisters(const SShaderILState& program, Output& output)
{
    constexpr uint32_t kPairBytes = 32;
    using PairMask = decltype(output.constantRegisterPairs);
    const CShaderFiniteDecl& declared = *program.constantRegisters;
    for (uint32_t i = 0; declared.GetCount() != 0 && i <= declared.GetMaxNumber(); i += 2) {
        if (!declared.IsDeclared(i) && !declared.IsDeclared(i + 1))
            continue;
        output.constantRegisterBytes += kPairBytes;
        output.constantRegisterPairs |= PairMask{1} << i / 2 % (8 * sizeof(PairMask));
    }
    output.driverConstantBlocks = output.driverConstantBytes / kPairBytes;
    output.remainingRegisterBlocks =
        output.constantRegisterBytes / kPairBytes - output.core->common.gatheredRegisters;
}

} // namespace OXA
