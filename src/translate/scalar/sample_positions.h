// Where the samples of a pixel lie.
#pragma once

#include "translate/scalar/operation.h"

namespace OXA {

struct MemoryOperand;

// A value whose component x is the number of samples that a surface has, or the render target without one.
uint32_t AskForSamples(ScalarOperation& op, const MemoryOperand* surface);

// Writes the place of one of `count` samples, from the pixel's centre and in pixels, to components x and y of
// the value. Of count and sample, the first component is meant. A sample that the pixel lacks lies in the
// centre.
void FindSamplePosition(ScalarOperation& op, const IRValue& count, const IRValue& sample, uint32_t into);

} // namespace OXA
