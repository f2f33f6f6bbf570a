// Native code of 64-bit operations. Both paths have most of them and share their rows; what differs is where
// the values lie, which the functions here know.
#pragma once

#include "ir/classes/alu/emission.h"

namespace OXA {

// The rows of operations on 64-bit floats that both paths have, under either name. Each path has a table of
// its own for the others.
const AluEmission* FindSharedWideEmission(IROpcode opcode);

inline bool IsVec4(const EmitContext& code)
{
    return code.ir.kind == IRKind::Vec4Alu || code.ir.kind == IRKind::Vec4Compare;
}
// On the scalar path: what a 64-bit value takes at the instruction's width.
constexpr uint32_t WideRegisters(uint32_t width) { return width <= 8 ? 2 : width / 4; }
constexpr bool IsInteger64(IRDataType type) { return Is64Bit(type) && !IsFloat(type); }
// 64-bit integers came with FamC.
bool HasWideOperation(Generation generation, IROpcode opcode);

// An instruction on the values of the current part. The type has 64 bits, if only for a source.
NativeStep WideStep(EmitContext& code, NativeOpcode opcode, NativeType type);
// Operands of such an instruction, where each value takes 64 bits.
NativeOperand WideSource(const EmitContext& code, uint32_t index, NativeType type);
NativeOperand WideResult(const EmitContext& code);
// Components are what the vec4 path counts, though a value takes two of them.
NativeOperand InComponents(NativeOperand operand);
// On the scalar path: the lower or the upper half of each value. Constants have no upper half.
NativeOperand HalfOfWide(const NativeOperand& value, uint32_t half);

// As many values as one instruction takes.
//
// On the vec4 path the channels of a wide instruction are its values: with both vertices, the first two
// belong to one of them and the last two to the other. Enabled channels and flags are those of components, so
// where they matter each vertex has an instruction of its own.
template <class Body>
void ForEachWidePart(EmitContext& code, Body body, bool usesFlags = false)
{
    if (IsVec4(code))
        code.ForEachPart(usesFlags || code.ir.MayMissChannels() ? 4 : 8, body);
    else
        code.ForEachWidePart(body);
}

AluEmission::Emitter EmitWide; // one native instruction with the operands of the IR instruction
AluEmission::Emitter EmitWideSelectByValue;
AluEmission::Emitter EmitWideConditionalMove;

} // namespace OXA
