// Operations of the input language that only pixel shaders have, by the source that holds their handlers.
#pragma once

#include "ir/program/scalar_contexts.h"
#include "translate/scalar/handlers.h"

namespace OXA {

// Null for an operation that every stage has.
const ScalarRow* FindPixelRow(ILOpcode opcode);

// Of the flags, up to the mask of pixels that the program has not discarded.
enum PixelFlags : uint32_t
{
    kKeptNeededPixels = CPixelTranslationContext::kPixelMask - 3,
    // Pixels whose values somebody may need, be it only for a derivative. Only some loops ask for them, see
    // KnowsNeeded.
    kNeededPixels,
    kKeptPixelMask, // a sample may lose pixels for itself: the phase keeps both sets for the next one
    kPixelMask,
};
static_assert(kPixelMask == CPixelTranslationContext::kPixelMask);

// discard.cpp
ScalarHandler TranslateDiscardOnCompare;
ScalarHandler TranslateDiscard;
ScalarHandler TranslateDiscardPerChannel;
// The pixels that the thread begins with, in the flags that operations take pixels from.
void KeepPixelMask(ScalarOperation& op);
// Discards the others.
void KeepPixelsWhere(ScalarOperation& op, IROpcode opcode, ILComparison comparison, const IRValue& a,
                     const IRValue& b);
void CopyFlags(ScalarOperation& op, uint32_t from, uint32_t to);
// As bits of a new register's element 0.
uint32_t ReadFlags(ScalarOperation& op, uint32_t flags, uint32_t half);
uint32_t CombineBits(ScalarOperation& op, IROpcode opcode, const IRValue& a, const IRValue& b);

// target_read.cpp
ScalarHandler TranslateTargetRead;

// evaluation.cpp
ScalarHandler TranslateEvaluation;

} // namespace OXA
