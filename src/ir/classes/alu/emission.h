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

} // namespace OXA
