// Operations of the input language that only pixel shaders have, by the source that holds their handlers.
#pragma once

#include "translate/scalar/handlers.h"

namespace OXA {

// Null for an operation that every stage has.
const ScalarRow* FindPixelRow(ILOpcode opcode);

// discard.cpp
ScalarHandler TranslateDiscardOnCompare;
ScalarHandler TranslateDiscard;
ScalarHandler TranslateDiscardPerChannel;
// The pixels that the thread begins with, in the flags that operations take pixels from.
void KeepPixelMask(ScalarOperation& op);
// Discards the others.
void KeepPixelsWhere(ScalarOperation& op, IROpcode opcode, ILComparison comparison, const IRValue& a,
                     const IRValue& b);

// target_read.cpp
ScalarHandler TranslateTargetRead;

// evaluation.cpp
ScalarHandler TranslateEvaluation;

} // namespace OXA
