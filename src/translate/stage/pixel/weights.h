// Weights of a pixel's place between the corners of its primitive. The hardware has two registers for each
// eight pixels: the first weights, then the second ones. Sixteen pixels have such pairs side by side, which
// no ordinary instruction can write for some pixels only. Where pixels differ, they become components x and y
// of a value.
#pragma once

#include "translate/common/flow_control.h"
#include "translate/scalar/operation.h"

namespace OXA {

void UnpackWeights(ScalarOperation& op, uint32_t weights, uint32_t value, uint32_t half);
void PackWeights(ScalarOperation& op, uint32_t value, uint32_t weights, uint32_t half);
// In a value, for the pixels whose flag says so.
void ReplaceWeights(ScalarOperation& op, uint32_t value, uint32_t by, const BranchCondition& where,
                    uint32_t half);

// At the sample that component x of another value names for each pixel, shifted left by 4. `atSample` is one
// of the opcodes BarycentricsAtSample*. Pixels that are elsewhere keep the weights that they have in the
// value.
void FindWeightsAtSamples(ScalarOperation& op, IROpcode atSample, uint32_t samples, uint32_t value);

} // namespace OXA
