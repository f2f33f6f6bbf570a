// The handlers of the operations, by the source that holds them. dispatch.cpp says which operation takes
// which.
#pragma once

#include "translate/vec4/operation.h"

namespace OXA {

// arithmetic.cpp
Vec4Handler TranslateTypedMove;

// select.cpp
Vec4Handler TranslateCompare;

// dot.cpp
Vec4Handler TranslateDot2;
Vec4Handler TranslateCrossProduct;
Vec4Handler TranslateNormalize;

// color_conversion.cpp
Vec4Handler TranslateColorSpaceConversion;

// math.cpp
Vec4Handler TranslateSinCosXY;
Vec4Handler TranslateArcFunction;

// flow_control.cpp
Vec4Handler TranslateConditionalBranch;
Vec4Handler TranslateCompareBranch;
Vec4Handler TranslateElse;
Vec4Handler TranslateEndIf;
Vec4Handler TranslateLoop;
Vec4Handler TranslateEndLoop;
Vec4Handler TranslateContinue;
Vec4Handler TranslateBreak;
Vec4Handler TranslateConditionalLoopEnd;
Vec4Handler TranslateWhileLoopBegin;
Vec4Handler TranslateCountedLoopBegin;
Vec4Handler TranslateCall;
Vec4Handler TranslateFunctionEntry;
Vec4Handler TranslateReturn;
Vec4Handler TranslateInterfaceCall;
Vec4Handler TranslateLabeledMarker;
Vec4Handler TranslateInterfaceReturn;

// indexed_temporaries.cpp
Vec4Handler TranslateAddressedLoad;
Vec4Handler TranslateAddressedStore;

// translator.cpp
Vec4Handler TranslateProfiling;
Vec4Handler TranslateNothing;

// Null for an operation that this path does not have.
const Vec4Row* FindVec4Row(Generation generation, ILOpcode opcode);

} // namespace OXA
