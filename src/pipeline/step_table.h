// The steps of the pass pipeline, in their order.
#pragma once

#include "pipeline/step.h"

namespace OXA {

// Flow graphs, unique names and definition-use chains: what every pass relies on.
extern const std::span<const SPipelineStep> kSetUpSteps;
extern const std::span<const SPipelineStep> kMainSteps;
// These depend on the width of the dispatch, and on how many registers the program needs.
extern const std::span<const SPipelineStep> kLateSteps;
extern const std::span<const SPipelineStep> kWidenedSteps;
extern const std::span<const SPipelineStep> kMotionSteps;
extern const std::span<const SPipelineStep> kBudgetSteps;
extern const std::span<const SPipelineStep> kAllocationSteps;

} // namespace OXA
