// Operations of the input language that only pixel shaders have, by the source that holds their handlers.
#pragma once

#include "ir/program/scalar_contexts.h"
#include "translate/scalar/handlers.h"

namespace OXA {

// Null for an operation that every stage has.
const ScalarRow* FindPixelRow(ILOpcode opcode);

// Of the flags: running pixels that the program has not discarded, also those that the primitive doesn't
// cover. Only some loops ask for them, see KeepsDiscards.
constexpr uint32_t kUndiscarded = CPixelTranslationContext::kPixelMask - 2;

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
