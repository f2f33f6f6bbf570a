// How the operations of kind 9 become native code: one row an operation.
#pragma once

#include "ir/emit/emit_helpers.h"

namespace OXA {

struct Vec4Emission
{
    using Emitter = void(EmitContext& code, const Vec4Emission& row);

    IROpcode opcode;
    Emitter* emit;
    uint8_t operation; // what the emitter makes of it: NativeOpcode, MathFunction or ConditionModifier
    NativeType type;   // of the result
    NativeType sourceType;

    template <class Operation>
    constexpr Vec4Emission(IROpcode opcode, Emitter* emit, Operation operation, NativeType type,
                           NativeType sourceType)
        : opcode(opcode), emit(emit), operation(static_cast<uint8_t>(operation)), type(type),
          sourceType(sourceType)
    {
    }
    template <class Operation>
    constexpr Vec4Emission(IROpcode opcode, Emitter* emit, Operation operation, NativeType type)
        : Vec4Emission(opcode, emit, operation, type, type)
    {
    }
    constexpr Vec4Emission(IROpcode opcode, Emitter* emit, NativeType type)
        : Vec4Emission(opcode, emit, 0, type, type)
    {
    }

    template <class Operation>
    constexpr Operation As() const
    {
        return static_cast<Operation>(operation);
    }
};

// emit_accumulator.cpp: 64-bit intermediate results
Vec4Emission::Emitter EmitVec4IntegerMultiplyAdd;
Vec4Emission::Emitter EmitVec4WideMultiply;
Vec4Emission::Emitter EmitVec4WithCarry;

// emit_narrow.cpp: elements of 8 and 16 bits
Vec4Emission::Emitter EmitVec4Widening;
Vec4Emission::Emitter EmitVec4ByteExtract;

// emit_arc.cpp
Vec4Emission::Emitter EmitVec4ArcTangent;
Vec4Emission::Emitter EmitVec4ArcSine;
Vec4Emission::Emitter EmitVec4ArcCosine;

} // namespace OXA
