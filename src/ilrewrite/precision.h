// What the precision of its operands makes of an instruction.
#pragma once

#include "il/il_state.h"
#include "il/opcode_table.h"
#include "il_instruction.h"

namespace OXA {

inline bool IsModified(const SShaderSourceRegisterToken& token) { return token.negate || token.absolute; }

// Sources that a result has the bits of. What changes on the way is no copy: the sign or the size of an
// integer, and floats of different sizes.
ILCopied CopiedBy(const CShaderInstruction& il);

// What the texels of a texture or an image are for programs; None where the program doesn't say it.
ILData DataOfTexels(const SShaderILState& program, ILRegister kind, uint32_t number);

// What an operation takes a source for. None: it copies or stores whatever is there.
ILData NumberReadBy(const SShaderILState& program, const CShaderInstruction& il, uint32_t source);

} // namespace OXA
