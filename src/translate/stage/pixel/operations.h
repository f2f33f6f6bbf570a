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
    // A sample may lose pixels for itself: the phase keeps them for the next one.
    kKeptPixelMask = CPixelTranslationContext::kPixelMask - 1,
    kPixelMask,
};
static_assert(kPixelMask == CPixelTranslationContext::kPixelMask);

// discard.cpp
ScalarHandler TranslateDiscardOnCompare;
ScalarHandler TranslateDiscard;
ScalarHandler TranslateDiscardPerChannel;
// The pixels that the thread begins with, without those that run only for their neighbours.
void LoadPixelMask(ScalarOperation& op, uint32_t flags);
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
