// What passes do to the operands of an instruction in place.
#pragma once

#include "ir/instruction.h"

namespace OXA {

bool HasSourceModifiers(const CIRInstruction& instruction);
// Whether a destination may take over the registers of the source.
bool IsSourceTiedToDestination(const CIRInstruction& instruction, uint32_t source);

// Lets an instruction for 16 channels compute one value for all of them, on 8.
void NarrowToSimd8(CIRInstruction& instruction);

} // namespace OXA
