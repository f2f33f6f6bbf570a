// The handlers of the operations, by the source that holds them. dispatch.cpp says which operation takes
// which.
#pragma once

#include "translate/vec4/operation.h"

namespace OXA {

// arithmetic.cpp
Vec4Handler TranslateTypedMove;
Vec4Handler TranslateArcFunction;
Vec4Handler TranslateDot2;
Vec4Handler TranslateNormalize;

// select.cpp
Vec4Handler TranslateCompare;

// color_conversion.cpp
Vec4Handler TranslateColorSpaceConversion;

// indexed_temporaries.cpp
Vec4Handler TranslateAddressedLoad;
Vec4Handler TranslateAddressedStore;

// Null for an operation that this path does not have.
const Vec4Row* FindVec4Row(Generation generation, ILOpcode opcode);

} // namespace OXA
