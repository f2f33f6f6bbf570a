// The handlers of operations that only this path translates in its own way, by the source that holds them.
// dispatch.cpp says which operation takes which.
#pragma once

#include "translate/scalar/operation.h"

namespace OXA {

using ScalarHandler = void(ScalarOperation& op);

// select.cpp
ScalarHandler TranslateCompare;
ScalarHandler TranslateMappingCheck;

// conversions.cpp
ScalarHandler TranslateTypedMove;
ScalarHandler TranslateRoundedConversion;
ScalarHandler TranslateRoundedMove;

// half_pairs.cpp
ScalarHandler TranslateHalfPairs;

// vectors.cpp
ScalarHandler TranslateDotProduct;
ScalarHandler TranslateNormalize;
ScalarHandler TranslateLerp;
ScalarHandler TranslateColorSpaceConversion;
ScalarHandler TranslateDerivative;

// calls.cpp
ScalarHandler TranslateSharedCall;
ScalarHandler TranslateSharedFunctionEntry;
ScalarHandler TranslateSharedFunctionReturn;
ScalarHandler TranslateJump;
ScalarHandler TranslateJumpTarget;

// arc.cpp
ScalarHandler TranslateArcSine; // and cosine
ScalarHandler TranslateArcTangent;

// operands_arrays.cpp
ScalarHandler TranslateAddressedLoad;
ScalarHandler TranslateAddressedStore;

// wide_integers.cpp
ScalarHandler TranslateWideSum;
ScalarHandler TranslateWideCompare;

// float_macros.cpp
ScalarHandler TranslateFloatMacro;

// lanes.cpp
ScalarHandler TranslateLaneCount;
ScalarHandler TranslateLaneIndex;
ScalarHandler TranslateLaneBallot;
ScalarHandler TranslateActiveLaneMask;
ScalarHandler TranslateLaneRead;
ScalarHandler TranslateLaneReadRelative;
ScalarHandler TranslateLaneWindow;
ScalarHandler TranslateRegisterRead;
ScalarHandler TranslateThreadField;
ScalarHandler TranslateStateField;

} // namespace OXA
