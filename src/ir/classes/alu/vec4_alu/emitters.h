// What is more than one native instruction on the vec4 path.
#pragma once

#include "ir/classes/alu/emission.h"

namespace OXA {

// emit_narrow.cpp: elements of 8 and 16 bits
AluEmission::Emitter EmitVec4Widening;
AluEmission::Emitter EmitVec4ByteExtract;

// emit_arc.cpp
AluEmission::Emitter EmitVec4ArcTangent;
AluEmission::Emitter EmitVec4ArcSine;
AluEmission::Emitter EmitVec4ArcCosine;

} // namespace OXA
