// What passes do to the operands of an instruction in place.
#pragma once

#include "ir/instruction.h"

namespace OXA {

bool HasSourceModifiers(const CIRInstruction& instruction);
// Whether a destination may take over the registers of the source.
bool IsSourceTiedToDestination(const CIRInstruction& instruction, uint32_t source);

// Lets all readers of a flag take its opposite. False, and nothing has changed, where one needs the flag
// itself: only predicates can be inverted, and those of compares cost more then.
bool InvertPredicates(const CDefUseChains& chains, uint32_t flag);

// Lets an instruction for 16 channels compute one value for all of them, on 8.
void NarrowToSimd8(CIRInstruction& instruction);

} // namespace OXA
