// How arithmetic becomes native code: one row an operation, on the vec4 path and on the scalar one.
#pragma once

#include "ir/emit/emit_helpers.h"
#include "support/opcode_table.h"

namespace OXA {

struct AluEmission
{
    using Emitter = void(EmitContext& code, const AluEmission& row);

    IROpcode opcode;
    Emitter* emit;
    uint8_t operation; // what the emitter makes of it: NativeOpcode, MathFunction or ConditionModifier
    NativeType type;   // of the result
    NativeType sourceType;

    template <class Operation>
    constexpr AluEmission(IROpcode opcode, Emitter* emit, Operation operation, NativeType type,
                          NativeType sourceType)
        : opcode(opcode), emit(emit), operation(static_cast<uint8_t>(operation)), type(type),
          sourceType(sourceType)
    {
    }
    template <class Operation>
    constexpr AluEmission(IROpcode opcode, Emitter* emit, Operation operation, NativeType type)
        : AluEmission(opcode, emit, operation, type, type)
    {
    }
    // What happens follows from the instruction.
    constexpr AluEmission(IROpcode opcode, Emitter* emit) : AluEmission(opcode, emit, NativeType::U32) {}
    constexpr AluEmission(IROpcode opcode, Emitter* emit, NativeType type)
        : AluEmission(opcode, emit, 0, type, type)
    {
    }

    template <class Operation>
    constexpr Operation As() const
    {
        return static_cast<Operation>(operation);
    }
};

// The row of an operation that both paths have, under either name. Each path has a table of its own for the
// others, and looks there first.
const AluEmission* FindSharedEmission(IROpcode opcode);

// A native instruction in the form of the path.
NativeStep AluStep(EmitContext& code, NativeOpcode opcode, NativeType type);
// Of an instruction that also compares its result with zero.
void PutCondition(EmitContext& code, NativeStep& step);
// The result, under the flag if there is one, and all sources in order.
void PutOperands(EmitContext& code, NativeStep& step, const AluEmission& row);

AluEmission::Emitter EmitOperation; // one native instruction with the operands of the IR instruction
AluEmission::Emitter EmitMath;
// A select under a condition is a maximum or a minimum; the flag only decides whether to write.
AluEmission::Emitter EmitSelectByValue;

// accumulator.cpp: 64-bit intermediate results
AluEmission::Emitter EmitIntegerMultiplyAdd;
AluEmission::Emitter EmitWideMultiply;
AluEmission::Emitter EmitWithCarry;

} // namespace OXA
