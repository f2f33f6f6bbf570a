// Steps of the pipeline that work on the run itself: they prepare the flow graphs, weigh the need for
// registers and choose an allocator.
#pragma once

#include "pipeline/pipeline_run.h"

namespace OXA {

// --- Flow graphs.
void FindDominators(CPipelineRun& run);
void FindRegions(CPipelineRun& run);
// After passes moved and merged code.
void RebuildFlowGraphs(CPipelineRun& run);
void NameUniquely(CPipelineRun& run);
void EnableChains(CPipelineRun& run);
void DisableChains(CPipelineRun& run);
void MoveForBothWidths(CPipelineRun& run);
void SaveMovedForm(CPipelineRun& run);
void TakeWidenedForm(CPipelineRun& run);
void FindUses(CPipelineRun& run);

// --- Options.
template <CompileOption... unusable>
void SwitchOff(CPipelineRun& run)
{
    ((run.options[unusable] = 0), ...);
}
// The last step may have raised the need for registers: a program that needs too many is compiled again
// without it.
template <CompileOption costly>
void RetryWithout(CPipelineRun& run)
{
    if (run.options[CompileOption::RequestRetries])
        run.result.retryWithout.set(static_cast<uint32_t>(costly));
}

// --- Values. Tells whether branches may go one way only.
void Fold(CPipelineRun& run);
void RewriteAgain(CPipelineRun& run);
void CompareResults(CPipelineRun& run);
void ShareBetweenArms(CPipelineRun& run);
void MoveOutOfLoops(CPipelineRun& run);
void HoistLatencies(CPipelineRun& run);

// --- Memory.
void SumUpInSingleLanes(CPipelineRun& run);
void LowerAccesses(CPipelineRun& run);
void CombineLoads(CPipelineRun& run);
void MergeConstantReads(CPipelineRun& run);
void MergeIndexedReads(CPipelineRun& run);
void ShareScatteredReads(CPipelineRun& run);
void PromoteArrays(CPipelineRun& run);

// --- Registers.
void FindLifetimes(CPipelineRun& run);
void IsolatePhis(CPipelineRun& run);
void ScheduleBlocks(CPipelineRun& run);
void MeasurePressure(CPipelineRun& run);
void FindUniformValues(CPipelineRun& run);
void NarrowUniformValues(CPipelineRun& run);
void CheckBudget(CPipelineRun& run);
void JudgeWidth(CPipelineRun& run);
void ConsiderLinearScan(CPipelineRun& run);
void ConsiderSingleBlockAllocator(CPipelineRun& run);
void ColorRegisters(CPipelineRun& run);
// Leaves the program to ColorRegisters when it gives up.
void ScanLinearly(CPipelineRun& run);
inline void ForbidSpills(CPipelineRun& run) { run.maySpill = false; }

// --- What driver_steps.h offers, with what the run knows.
void FindPreferredDimension(CPipelineRun& run);
void ArrangeThreadGroup(CPipelineRun& run);
void MarkInputsRead(CPipelineRun& run);
void HalveLogic(CPipelineRun& run);

} // namespace OXA
