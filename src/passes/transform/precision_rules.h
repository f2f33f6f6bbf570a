// Values of 8 and 16 bits: how they lie in registers, and what operations take them as they are.
#pragma once

#include "ir/program/ir_program.h"
#include "support/bit_set.h"

namespace OXA {

// Dense values fill their registers. Others have a dword each, of which they leave a part.
struct StoredForm
{
    Packing packing = Packing::Dword;
    bool isDense = false;

    bool operator==(const StoredForm&) const = default;
};

inline StoredForm FormOf(const SIROperand& operand) { return {operand.packing, operand.halfStride}; }

enum class PrecisionUse : uint8_t
{
    Whole,      // wants dwords
    Any,        // takes every form
    Prescribed, // the operand says which form the message has
    Carried,    // hands registers on, so that both sides have the same form
    Spread,     // as Carried, but never dense
};

PrecisionUse UseOfResult(const CIRInstruction& ir);
PrecisionUse UseOfSource(const CIRInstruction& ir, uint32_t source);

// What some chips ask of some operations: floats of one size.
bool WantsOneSize(const CIRInstruction& ir);
// Whether the instruction can't compute with halves: the math unit takes them as vectors, which know no
// single elements, and some chips have choices that know no signs of halves.
bool WantsWholeFloats(const CIRInstruction& ir);

// Whether the instruction gives the bits of a half, and nothing above them.
inline bool GivesBitsOfHalf(const CIRInstruction& ir) { return ir.opcode == IROpcode::ScalarF32ToF16; }

// Small elements of memory get the low bits of each value, whatever it is.
inline bool ReadsBits(const CIRInstruction& reader, uint32_t source)
{
    return reader.kind == IRKind::BlockTransfer && reader.Source(source).IsPacked();
}

// The registers that hold floats, even if a phi or a move that hands them on has been given another type.
ErrorCode FindFloats(const CIRProgram& program, CDynamicBitSet& floats);

} // namespace OXA
