#include "shared/step_finder.h"

#include "pipeline/pass_pipeline.h"

#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace OXA::TestTools {
namespace {

// Leaves out one of the steps that would run, if any.
class StepFilter : public IPipelineObserver
{
public:
    explicit StepFilter(size_t leftOut = ~size_t{0}) : leftOut_(leftOut), other_(ofAllCompiles)
    {
        ofAllCompiles = this;
    }
    ~StepFilter() override { ofAllCompiles = other_; }
    StepFilter(const StepFilter&) = delete;

    bool MayRun(const char* step, CPipelineRun& run) override
    {
        steps.push_back(step);
        return steps.size() != leftOut_ + 1 && (!other_ || other_->MayRun(step, run));
    }
    void AfterStep(const char*, const CIRProgram&) override {}

    std::vector<std::string> steps;

private:
    const size_t leftOut_;
    IPipelineObserver* const other_; // that was there before
};

bool IsRightWithout(size_t step, const std::function<bool()>& isRight)
{
    constexpr unsigned kMostSeconds = 10;
    const pid_t child = fork();
    if (child == 0) {
        alarm(kMostSeconds);
        (void)!freopen("/dev/null", "w", stderr);
        const StepFilter filter(step);
        _exit(isRight() ? 0 : 1);
    }
    int status = 1;
    return child > 0 && waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

} // namespace

std::string StepsToBlame(const std::function<bool()>& isRight)
{
    std::vector<std::string> steps;
    {
        StepFilter filter;
        if (isRight())
            return "";
        steps = std::move(filter.steps);
    }
    std::string blamed;
    for (size_t i = 0; i < steps.size(); ++i)
        if (IsRightWithout(i, isRight))
            blamed += "right without step " + std::to_string(i) + ", " + steps[i] + "\n";
    return blamed;
}

} // namespace OXA::TestTools
