// What only the scalar path has, or does in its own way.
#pragma once

#include "ir/classes/alu/emission.h"

namespace OXA {

// Null for an opcode without native code on this generation.
const AluEmission* FindScalarEmission(IROpcode opcode, Generation generation);

// The native code has no subtraction, and an immediate no sign that could be changed.
NativeOperand Negative(const NativeOperand& term);

// emit_derivatives.cpp
AluEmission::Emitter EmitDerivativeXCoarse;
AluEmission::Emitter EmitDerivativeYCoarse;
AluEmission::Emitter EmitDerivativeXFine;
AluEmission::Emitter EmitDerivativeYFine;

// emit_elements.cpp
AluEmission::Emitter EmitIndexedRead;
AluEmission::Emitter EmitConstantVector;
AluEmission::Emitter EmitInsertElement;
AluEmission::Emitter EmitRegisterWindowMove;

// emit_floats.cpp
AluEmission::Emitter EmitOnHalfPairs;
AluEmission::Emitter EmitPlane;
AluEmission::Emitter EmitPlaneInSteps;
AluEmission::Emitter EmitMathMacro;
AluEmission::Emitter EmitMacroMultiplyAdd;

// emit_products.cpp
AluEmission::Emitter EmitScalarWideMultiply;
AluEmission::Emitter EmitScalarMultiplyAdd; // of 32 bits
AluEmission::Emitter EmitNarrowMultiplyAdd;

// emit_sums.cpp
AluEmission::Emitter EmitPrefixSum;
AluEmission::Emitter EmitMaskedPrefixSum;
AluEmission::Emitter EmitOffsetUpdate;

// emit_thread_state.cpp
AluEmission::Emitter EmitScratchHeader;
AluEmission::Emitter EmitTiledOffset;
AluEmission::Emitter EmitReadLowNineBits;
AluEmission::Emitter EmitReadStateField;
AluEmission::Emitter EmitReadFixedRegister;
AluEmission::Emitter EmitReadFlagRegister;
AluEmission::Emitter EmitReadControlRegister;

} // namespace OXA
