// A simpler instruction in the place of another, as passes and folding make them.
#pragma once

#include "ir/instruction.h"

namespace OXA {

// Gives an instruction the channels of another, and its place in the input program.
void RunLike(CIRInstruction& ir, const CIRInstruction& other);

// Runs on the same channels under the same predicate and writes what the given destination of the old
// instruction wrote. Its sources are the caller's. Stands in no block and not in the chains; empty
// without memory.
RefPtr<CIRInstruction> CreateReplacement(const CIRInstruction& old, IROpcode opcode,
                                         uint32_t destination = 0);

// The type by which a move makes of a source what its reader does.
IRDataType TypeOfCopy(const CIRInstruction& reader, uint32_t source);

} // namespace OXA
