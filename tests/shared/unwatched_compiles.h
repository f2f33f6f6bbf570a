// Hides compiles from the observer of all compiles while it lives: searches for the smallest program make
// hundreds, and STEPS=1 shall write only what they find.
#pragma once

#include "pipeline/pass_pipeline.h"

#include <utility>

namespace OXA::TestTools {

class UnwatchedCompiles
{
public:
    UnwatchedCompiles() : observer_(std::exchange(IPipelineObserver::ofAllCompiles, nullptr)) {}
    ~UnwatchedCompiles() { IPipelineObserver::ofAllCompiles = observer_; }
    UnwatchedCompiles(const UnwatchedCompiles&) = delete;

private:
    IPipelineObserver* const observer_;
};

} // namespace OXA::TestTools
