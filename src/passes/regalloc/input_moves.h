// Values of the payload lie where they arrive. One that is needed for long may so cut the register file into
// pieces that are too short for a run of registers. It then leaves its place when the program starts.
#pragma once

#include "passes/regalloc/register_groups.h"

#include <optional>
#include <span>

namespace OXA {

class CBasicBlock;
class CDynamicBitSet;
class CIRInstruction;
class CIRProgram;

// All of it, whichever channels run, or what those that do have in it of a group of eight.
ErrorCode CopyRegister(CIRProgram& program, CBasicBlock& block, CIRInstruction* place, uint32_t to,
                       uint32_t from, std::optional<uint32_t> channelGroup = {});

// Moves inputs that lie in the way of these groups to registers that an allocator may choose: each to the
// register that lies as far behind the returned one as the input behind register 0. The live registers are to
// be found anew then. Returns 0 when there were none. Operands name classes, and the fixed registers stay.
uint32_t MoveInputs(CIRProgram& program, const CRegisterGroupSet& groups, const CDynamicBitSet& fixed,
                    std::span<const uint32_t> homeless, ErrorCode& status);

} // namespace OXA
