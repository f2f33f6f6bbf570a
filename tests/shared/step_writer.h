// Writes a program as it was translated, and behind each step of the pipeline that changed it. STEPS=1 in
// front of a test's call does so for all that the test compiles.
#pragma once

#include "pipeline/pass_pipeline.h"

#include <ostream>
#include <string>

namespace OXA::TestTools {

class StepWriter : public IPipelineObserver
{
public:
    explicit StepWriter(std::ostream& stream) : stream_(stream) {}
    bool MayRun(const char* step, CPipelineRun& run) override;
    void AfterStep(const char* step, const CIRProgram& program) override;

private:
    std::ostream& stream_;
    std::string text_; // behind the last step
};

} // namespace OXA::TestTools
