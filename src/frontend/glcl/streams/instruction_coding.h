// Instructions in a stored shader: far fewer bits than their own stored form has, for what an opcode doesn't
// use is left out, and common operands are short.
#pragma once

#include "frontend/glcl/streams/bit_stream.h"
#include "il_instruction.h"

namespace OXA {

// The writer fails for an instruction that would not come back as it is. Whoever reads one compiles it.
template <class Stream>
void CodeInstruction(Stream& stream, CShaderInstruction& il);

extern template void CodeInstruction(CBitStreamWriter&, CShaderInstruction&);
extern template void CodeInstruction(CBitStreamReader&, CShaderInstruction&);

} // namespace OXA
