/*
 * Chooses which groups of steps one compile goes through and runs them over a single CPipelineRun,
 * which carries their findings along; after a failure the later groups do nothing.
 */
#include "pipeline/pass_pipeline.h"

#include "pipeline/step_table.h"

namespace OXA {

ErrorCode RunPassPipeline(CIRProgram& program, const SPipelineRequest& request, SPipelineResult& result)
{
    result = {};
    program.simdWidth = request.simdWidth;
    program.awaitsRegisters = program.context != nullptr;
    CPipelineRun run(program, request, result);
    if (run.IsOptimizedBefore()) {
        run.Run(kWidenedSteps);
    } else {
        run.Run(kSetUpSteps);
        run.Run(kMainSteps);
        run.Run(kLateSteps);
    }
    if (!run.HasMovedBefore())
        run.Run(kMotionSteps);
    run.Run(kBudgetSteps);
    if (!result.overBudget || request.maySpill)
        run.Run(kAllocationSteps);
    // Read last, since allocation may replace the measured pressure.
    result.pressure = run.pressure;
    return run.status;
}

} // namespace OXA
