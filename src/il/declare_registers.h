// How front ends declare inputs and outputs, whichever declaration they stand in.
#pragma once

#include "il/declarations_in_out.h"

namespace OXA {

// Channels add up.
void DeclareRegister(CShaderInputDecl& declaration, uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels,
                     uint32_t usageIndex = 0);
void DeclareRegister(CShaderInOutDecl& declaration, uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels,
                     uint32_t usageIndex = 0);

// Registers that the program addresses by an index. Those beyond the declaration don't count.
void DeclareIndexed(CShaderInputDecl& declaration, uint32_t first, uint32_t last);
void DeclareIndexed(CShaderInOutDecl& declaration, uint32_t first, uint32_t last);

} // namespace OXA
