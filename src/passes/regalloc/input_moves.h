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

// Copies all of a register, or only what the running channels of one group of eight have in it.
ErrorCode CopyRegister(CIRProgram& program, CBasicBlock& block, CIRInstruction* place, uint32_t to,
                       uint32_t from, std::optional<uint32_t> channelGroup = {});

// Moves inputs that are in the way of homeless groups, which found no place, to new registers, which an
// allocator may place: input n to the returned register + n. Returns 0 when there are none; otherwise the
// live registers must be found anew. Operands must name classes. Fixed registers stay.
uint32_t MoveInputs(CIRProgram& program, const CRegisterGroupSet& groups, const CDynamicBitSet& fixed,
                    std::span<const uint32_t> homeless, ErrorCode& status);

} // namespace OXA
