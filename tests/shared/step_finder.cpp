#include "shared/step_finder.h"

#include "pipeline/pass_pipeline.h"
#include "shared/unwatched_compiles.h"

#include <algorithm>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace OXA::TestTools {
namespace {

// Leaves out all steps of a name, if any. A pass often has several, of which each breaks the program.
class StepFilter : public IPipelineObserver
{
public:
    explicit StepFilter(std::string leftOut = "") : leftOut_(std::move(leftOut)), other_(ofAllCompiles)
    {
        ofAllCompiles = this;
    }
    ~StepFilter() override { ofAllCompiles = other_; }
    StepFilter(const StepFilter&) = delete;

    bool MayRun(const char* step, CPipelineRun& run) override
    {
        if (std::ranges::find(steps, step) == steps.end())
            steps.push_back(step);
        return step != leftOut_ && (!other_ || other_->MayRun(step, run));
    }
    void AfterStep(const char* step, const CIRProgram& program) override
    {
        if (other_)
            other_->AfterStep(step, program);
    }

    std::vector<std::string> steps; // that would run, each name once

private:
    const std::string leftOut_;
    IPipelineObserver* const other_; // that was there before
};

bool IsRightWithout(const std::string& step, const std::function<bool()>& isRight)
{
    constexpr unsigned kMostSeconds = 10;
    const pid_t child = fork();
    if (child == 0) {
        alarm(kMostSeconds);
        (void)!freopen("/dev/null", "w", stderr);
        const UnwatchedCompiles unwatched;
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
    for (const std::string& step : steps)
        if (IsRightWithout(step, isRight))
            blamed += "right without " + step + "\n";
    return blamed;
}

} // namespace OXA::TestTools
