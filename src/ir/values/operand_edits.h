// What passes do to the operands of an instruction in place.
#pragma once

#include "ir/instruction.h"

namespace OXA {

// While the precision passes run, an operand may still take any packing.
constexpr Packing kUnconstrained = static_cast<Packing>(3);

// Names one operand; an index past the regular ones goes on into the extra ones.
struct SIROperandRef
{
    bool isSource = false;
    uint32_t index = 0;
};

bool HasSourceModifiers(const CIRInstruction& instruction);
// Whether a destination may take over the registers of the source.
bool IsSourceTiedToDestination(const CIRInstruction& instruction, uint32_t source);
void MarkTiedSources(CIRInstruction& instruction); // as unconstrained

// Packs an operand no tighter than it is packed already, or leaves it unconstrained.
void SetOperandPacking(CIRInstruction& instruction, SIROperandRef ref, Packing packing, bool halfStride);
bool CanTakePacking(const CIRInstruction& instruction, SIROperandRef ref, PackedFormat wanted);

// Negates an immediate by the type that the instruction reads it as.
void NegateImmediateSource(CIRInstruction& instruction, uint32_t source);

// Lets an instruction for 16 channels compute one value for all of them, on 8.
void NarrowToSimd8(CIRInstruction& instruction);

} // namespace OXA
