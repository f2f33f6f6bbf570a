/*
 * Connects passes and analyses to the run: hands them budgets worked out from its registers and
 * pressure, merges their status into it and keeps their findings for later steps. Flow graphs come
 * first, since trees, regions and lifetimes are marked valid on the program and conditions rely on
 * those marks. The measured pressure then decides how much code may move and whether the program
 * is over budget. The choice of an allocator needs that measurement too, and a linear scan that
 * finds no places hands the program over to the colouring.
 */
#include "pipeline/pipeline_steps.h"

#include "passes/analysis/lifetimes.h"
#include "passes/analysis/register_pressure.h"
#include "passes/analysis/uniform_values.h"
#include "passes/analysis/wide_threads.h"
#include "passes/base/program_walks.h"
#include "passes/base/recompute_features.h"
#include "passes/late/fold_compares.h"
#include "passes/memory/combine_loads.h"
#include "passes/memory/merge_vector_reads.h"
#include "passes/memory/promote_arrays.h"
#include "passes/memory/scattered_reads.h"
#include "passes/motion/hoist_from_loops.h"
#include "passes/motion/hoist_latency.h"
#include "passes/motion/share_between_arms.h"
#include "passes/regalloc/coloring/graph_coloring.h"
#include "passes/regalloc/scan/isolate_phis.h"
#include "passes/regalloc/scan/linear_scan.h"
#include "passes/rewrite/rewrite.h"
#include "passes/schedule/schedule_blocks.h"
#include "passes/ssa/unique_names.h"
#include "passes/transform/fold.h"
#include "passes/transform/lower_accesses.h"
#include "passes/transform/narrow_execution.h"
#include "passes/transform/single_lane_sums.h"
#include "passes/transform/widened_form.h"
#include "pipeline/driver_steps.h"

#include <algorithm>
#include <optional>

namespace OXA {
namespace {

// Empty slots in the list of functions are skipped. The status can be assigned instead of merged
// because a graph is visited only while it is good; the first failure is thus kept.
template <class Visit>
void ForEachGraph(CPipelineRun& run, Visit visit)
{
    for (const RefPtr<CIRFunction>& function : run.program.functions)
        if (function && Ok(run.status))
            run.status = visit(*function->flowGraph);
}

// The entry block must have no predecessors before the trees are computed. If a loop leads back to
// it, an empty entry is put in front, which changes the graph that the trees describe.
ErrorCode ComputeTrees(CFlowGraph& graph)
{
    ErrorCode status = ErrorCode::Success;
    // What a function starts with meets the values of a loop where the loop begins.
    if (!graph.entry->predecessors.Empty())
        status = SuccessIf(graph.PrependEntryBlock() != nullptr, ErrorCode::OutOfMemory);
    if (Ok(status))
        status = graph.ComputeTrees();
    if (Ok(status) && graph.hasGotos)
        status = graph.ResolveJoinTargets();
    return status;
}

bool HasGotos(const CPipelineRun& run)
{
    return std::ranges::any_of(run.program.functions, [](const RefPtr<CIRFunction>& function) {
        return function && function->flowGraph->hasGotos;
    });
}

// Whether branches and loops are all that the main function consists of.
bool IsStructured(CPipelineRun& run)
{
    // Looks at the first function only, so the caller must have checked that it is there and that
    // it is alone. Regions are built here on demand, because FindRegions leaves them out for
    // programs without gotos.
    CFlowGraph& graph = *run.program.functions[0]->flowGraph;
    if (!run.program.valid.regions) {
        Merge(run.status, graph.regions.Build(graph));
        run.program.valid.regions = Ok(run.status);
    }
    return graph.regions.IsStructured();
}

// Takes maySpill from the run, not from the request, as ForbidSpills may have cleared it since.
// Scratch memory counts in whole registers: 2048 bytes make 64 of 32 bytes each.
SRegisterBudget BudgetOf(const CPipelineRun& run)
{
    const SExecutionLimits& limits = run.request.limits;
    return {.registers = run.registers,
            .extraRegisters = limits.allocationParameter,
            .scratchRegisters = limits.maxScratchBytes / limits.registerBytes,
            .simdWidth = run.request.simdWidth,
            .maySpill = run.maySpill};
}

// Of a program that has them all.
void NoteRegisters(CPipelineRun& run, uint32_t used, uint32_t pressure)
{
    // With 128 registers, a program that uses 90 still reports 128; only a higher use would raise
    // the number.
    run.result.generalRegisters = std::max(run.registers, used); // a thread gets all of them
    run.result.extraRegisters = run.request.limits.allocationParameter;
    run.pressure = pressure;
    // Copies that share registers were measured apart. Where nothing had to leave, another translation gains
    // nothing.
    if (run.request.maySpill && !run.maySpill)
        run.result.overBudget = false;
}

// Of a list that begins with its length.
uint32_t LargestOf(std::span<const uint32_t> sizes)
{
    // For {2, 4, 8, 16} the length is 2, so the answer is 8 and the 16 is ignored. A length of 0
    // is answered apart, since the maximum of an empty range is undefined.
    return sizes[0] == 0 ? 0 : std::ranges::max(sizes.subspan(1, sizes[0]));
}

} // namespace

void FindDominators(CPipelineRun& run)
{
    ForEachGraph(run, ComputeTrees);
    run.program.valid.dominators = Ok(run.status);
    // The option stays off for the rest of the run; RebuildFlowGraphs doesn't turn it on again.
    if (!std::ranges::any_of(run.program.functions, [](const RefPtr<CIRFunction>& function) {
            return function && function->flowGraph->hasLoops;
        }))
        run.options[CompileOption::HoistFromLoops] = 0;
}

// Only regions show the loops that jumps make. Programs without them rarely need regions.
void FindRegions(CPipelineRun& run)
{
    if (!HasGotos(run))
        return;
    ForEachGraph(run, [](CFlowGraph& graph) { return graph.regions.Build(graph); });
    run.program.valid.regions = Ok(run.status);
}

// Blocks are split before the trees are computed, since the trees have to describe the final
// blocks. A graph that can't be split fails without new trees.
void RebuildFlowGraphs(CPipelineRun& run)
{
    ForEachGraph(run, [](CFlowGraph& graph) {
        const ErrorCode status = graph.SplitBlocks();
        return Ok(status) ? ComputeTrees(graph) : status;
    });
    run.program.valid.dominators = Ok(run.status);
    // Has to be cleared before FindRegions, which returns early when there are no gotos. The old
    // regions would otherwise still pass for valid.
    run.program.valid.regions = false;
    if (run.options[CompileOption::AnalyzeRegions] && Ok(run.status))
        FindRegions(run);
}

void NameUniquely(CPipelineRun& run)
{
    if (run.program.context)
        Merge(run.status, RunPass<CUniqueNamesPass>(run.program, run.simdMode));
}

void EnableChains(CPipelineRun& run) { run.program.chains.enabled = true; }
// Whoever gives the registers their places needs the memory.
void DisableChains(CPipelineRun& run) { run.program.chains = {}; }

// From here on RegistersToFill gives half, for instance 64 of 128. That limits sharing, hoisting
// and the isolation of phis, while ScheduleBlocks and CheckBudget go on with the full number.
void MoveForBothWidths(CPipelineRun& run) { run.movesForBoth = true; }

void SaveMovedForm(CPipelineRun& run)
{
    Merge(run.status, RunPass<CSaveWidenedFormPass>(run.program));
    // Tells the SIMD16 compile, through HasMovedBefore, that it can leave out the motion steps.
    run.program.savedCodeHasMoved = true;
}

// Its instructions tell their features as they come.
void TakeWidenedForm(CPipelineRun& run)
{
    CIRFeatures& features = run.program.features;
    // Conditions of later steps ask these features. What the replaced code had must go first, and
    // the restored blocks are then recorded one by one.
    features.Clear();
    features.enabled = true;
    Merge(run.status, RestoreWidenedForm(run.program));
    ForEachBlock(run.program,
                 [&](const CBasicBlock& block) { CRecomputeFeaturesPass::RecordBlock(features, block); });
}

void FindUses(CPipelineRun& run) { Merge(run.status, BuildChains(run.program)); }

// Translators number the registers; passes rename them and count on.
void FindLifetimes(CPipelineRun& run)
{
    const CTranslationContext* context = run.program.context;
    if (!context)
        return;
    // If the translator numbered 500 registers and passes went on to 800, lifetimes cover 800 with
    // chains enabled and the first 500 without.
    const uint32_t bound =
        run.program.chains.enabled ? context->registers.Bound() : context->translated.Bound();
    run.status = FindLifetimes(run.program, {.count = bound});
    // Steps under LacksLifetimes stay out while this mark holds.
    run.program.valid.liveness = Ok(run.status);
}

void Fold(CPipelineRun& run)
{
    CFoldPass pass(run.program);
    Merge(run.status, pass.Run());
    // Added up over repeated folds: one that finds nothing doesn't wipe out what an earlier one
    // found.
    run.foundConstantCompares |= pass.constantCompares != 0;
}

void RewriteAgain(CPipelineRun& run)
{
    CRewritePass pass(run.program, RewriteRound::Second, run.IsShortPixelShader());
    Merge(run.status, pass.Run());
    run.foundEqualValues |= pass.foundEqualValues;
}

void CompareResults(CPipelineRun& run)
{
    // With 128 registers, sparing begins at a pressure of 64, and only for code translated at
    // sixteen lanes or more.
    const bool sparesRegisters = run.simdMode >= 16 && run.pressure >= run.registers / 2;
    Merge(run.status, RunPass<CFoldComparesPass>(run.program, sparesRegisters));
}

// Merges and channels that wait for others bind values to places that the pressure doesn't tell of.
uint32_t CountSpareRegisters(const CPipelineRun& run)
{
    // Of 128 registers, 112 may be filled, so a pressure of 100 leaves 12. At 112 or above the
    // answer is 0, as the unsigned difference would wrap around.
    const uint32_t registers = run.RegistersToFill() * 7 / 8;
    return registers > run.pressure ? registers - run.pressure : 0;
}

void ShareBetweenArms(CPipelineRun& run)
{
    const uint32_t spare = CountSpareRegisters(run);
    CShareBetweenArmsPass pass(run.program, spare);
    Merge(run.status, pass.Run());
    // Adds what the pass has used up: given 12 and left with 5, it raises the pressure by 7.
    // CountSpareRegisters then offers the next step less without a new measurement.
    run.pressure += spare - pass.SpareRegisters();
}

void MoveOutOfLoops(CPipelineRun& run)
{
    // Doesn't correct the pressure as ShareBetweenArms does. Later decisions see the effect only
    // after MeasurePressure has run again.
    Merge(run.status, RunPass<CHoistFromLoopsPass>(run.program, CountSpareRegisters(run)));
}

void HoistLatencies(CPipelineRun& run)
{
    // The limit is a total, not what is left beside the present pressure: 96 of 128 registers, or
    // 48 when the code moves for both widths.
    Merge(run.status,
          RunPass<CHoistLatencyPass>(run.program, run.RegistersToFill() * 3 / 4, run.batchesMessages));
}

void IsolatePhis(CPipelineRun& run)
{
    Merge(run.status, RunPass<CIsolatePhisPass>(run.program, run.RegistersToFill()));
}

void ScheduleBlocks(CPipelineRun& run)
{
    Merge(run.status, RunPass<CScheduleBlocksPass>(run.program, run.registers));
}

void MeasurePressure(CPipelineRun& run)
{
    SRegisterPressure measured;
    Merge(run.status, MeasureRegisterPressure(run.program, measured));
    // The old value stays for HigherPressure, which compares the two: after 90 and then 104 it
    // holds. The old value may also be the estimate that ShareBetweenArms left.
    run.previousPressure = std::exchange(run.pressure, measured.highest);
    run.widestInstruction = measured.widestInstruction;
}

void FindUniformValues(CPipelineRun& run)
{
    const bool marksClasses = run.options[CompileOption::MarkUniformClasses] != 0;
    Merge(run.status, RunPass<CUniformValuesPass>(run.program, marksClasses));
}

void NarrowUniformValues(CPipelineRun& run)
{
    CNarrowExecutionPass pass(run.program);
    Merge(run.status, pass.Run());
    // Replaced on each run, unlike the findings of Fold, so that it describes the latest
    // narrowing.
    run.narrowsInBranches = pass.narrowsInBranches;
}

// A pressure equal to the number of registers still fits. An earlier verdict of over budget is
// kept.
void CheckBudget(CPipelineRun& run) { run.result.overBudget |= run.pressure > run.registers; }

// A narrower kernel takes the place of one that gives up.
void JudgeWidth(CPipelineRun& run)
{
    run.result.overBudget |= IsBetterNarrow(run.program, run.pressure, run.registers);
}

// That allocator takes simple pixel shaders only.
void ConsiderLinearScan(CPipelineRun& run)
{
    CIRProgram& program = run.program;
    const CIRFeatures& features = program.features;
    const auto isOn = [&run](CompileOption option) { return run.options[option] != 0; };
    // Leaves usesLinearScan as it was, which is false unless an earlier step set it.
    if (!program.allowsLinearScan || !isOn(CompileOption::LinearScan))
        return;
    const bool needsSingleBlock = isOn(CompileOption::LinearScanSingleBlock);
    const bool wantsNarrow = isOn(CompileOption::LinearScanSimd8);

    // The order of the tests matters: the number of functions and the null check protect the
    // access to the first one, and IsStructured comes last because it may have to build regions.
    // Typed operands above eight lanes rule the scan out only while spills are allowed, so the
    // answer can differ after ForbidSpills.
    run.usesLinearScan =
        run.stage == SHADER_TYPE::Pixel && isOn(CompileOption::AnalyzeRegions) && !run.hasSharedFunctions &&
        program.functions.Size() == 1 && program.functions[0] && !program.functions[0]->flowGraph->hasGotos &&
        !features.Has(IRFeature::Loop) && (run.IsSingleBlock() || !needsSingleBlock) &&
        (run.request.simdWidth == 8 || !wantsNarrow) &&
        !(features.Has(IRFeature::TypedOperands) && run.request.simdWidth > 8 && run.maySpill) &&
        !(features.Has(IRFeature::EarlyEndOfThread) && features.Has(IRFeature::MaskedEndOfThread)) &&
        !run.DeclaresInterfaces() && IsStructured(run);
    // A refusal stays with the program: the next call for it returns at the first test.
    program.allowsLinearScan = run.usesLinearScan;
}

void ConsiderSingleBlockAllocator(CPipelineRun& run)
{
    const uint32_t width = run.request.simdWidth;
    // Needs the choice about the linear scan and a measurement first, since an unmeasured
    // widestInstruction of 0 would pass as narrow. At sixteen lanes an instruction may name up to
    // 7 registers, and OpenCL also needs a pressure below 16. On the vec4 path the width is 0, and
    // the test fails.
    run.usesSingleBlockAllocator =
        !run.usesLinearScan && run.IsSingleBlock() && run.widestInstruction < width / 2 &&
        (!run.IsFor(COMPILER_CLIENT_TYPE::OpenCL) || (run.pressure < width && width < 32));
}

void ColorRegisters(CPipelineRun& run)
{
    if (!run.program.context)
        return;
    CGraphColoringRegisterPass pass(run.program, BudgetOf(run), run.options);
    Merge(run.status, pass.Run());
    // Without success the pressure stays as last measured, and the verdict below is added to
    // earlier ones.
    if (!pass.overBudget)
        NoteRegisters(run, pass.registersUsed, pass.pressure);
    run.result.overBudget |= pass.overBudget;
}

// Where all values of a program have room, that takes a fraction of the time that colouring its graph would.
void ScanLinearly(CPipelineRun& run)
{
    if (!run.program.context)
        return;
    // Each attempt gets a fresh pass, and the last one is read after the loop. The second attempt,
    // without shared loads, happens only if the first lacked room for them.
    std::optional<CLinearScanRegisterPass> pass;
    // Where thousands of values change places, each instruction has to load its own. The colouring would get
    // there, too, but later, and with more scratch memory than a thread has.
    for (const bool sharesLoads : {true, false}) {
        pass.emplace(run.program, BudgetOf(run), run.options);
        // True when neither of the two quicker allocators was chosen. It has to be read here,
        // because both choices are overwritten below.
        pass->onlyPlaces = run.ColorsGraph();
        pass->isOptional = !run.request.maySpill;
        pass->sharesLoads = sharesLoads;
        Merge(run.status, pass->Run());
        if (!pass->lacksRoomForLoads)
            break;
    }
    // A scan that gave up may still have measured the pressure, which then replaces the older
    // value. A 0 means that it has none to offer.
    if (pass->hasPlaces)
        NoteRegisters(run, pass->registersUsed, pass->pressure);
    else if (pass->pressure != 0)
        run.pressure = pass->pressure;
    if (!pass->hasPlaces && !run.request.maySpill)
        CheckBudget(run); // the colouring would find no more registers
    // With both choices settled here, ColorsGraph holds exactly when the scan found no places, and
    // the colouring takes over.
    run.usesLinearScan = pass->hasPlaces;
    run.usesSingleBlockAllocator = false;
    // The colouring would find room for a few of them, but take longer than all the rest.
    run.isTooLong = pass->isLong && !pass->hasPlaces && !run.maySpill;
    // Together with isTooLong this makes IsLost hold while spills are forbidden.
    run.result.overBudget |= run.isTooLong;
}

void SumUpInSingleLanes(CPipelineRun& run)
{
    const uint32_t channels =
        std::max(run.request.simdWidth, run.simdMode); // none are asked for on the vec4 path
    Merge(run.status, RunPass<CSingleLaneSumsPass>(run.program, channels));
}

void LowerAccesses(CPipelineRun& run)
{
    // The second argument is true where the kernel is wider than its translation, as with 32 lanes
    // from code for 16.
    CLowerAccessesPass pass(run.program, run.request.simdWidth > run.simdMode);
    Merge(run.status, pass.Run());
    run.result.wantsOtherMessages |= pass.needsNarrowDispatch;
    run.result.reachesOtherMemory |= pass.reachesOtherMemory;
}

void CombineLoads(CPipelineRun& run)
{
    CCombineLoadsPass pass(run.program);
    Merge(run.status, pass.Run());
    // Counts only at 32 lanes; at other widths the flag is cleared even if narrow loads were
    // combined.
    run.combinedLoads = pass.combinedNarrowLoads && run.request.simdWidth == 32;
}

void MergeConstantReads(CPipelineRun& run)
{
    Merge(run.status, RunPass<CMergeVectorReadsPass>(run.program, VectorReads::AtImmediates,
                                                     LargestOf(run.request.limits.mergedLoadSizes)));
}

void MergeIndexedReads(CPipelineRun& run)
{
    Merge(run.status, RunPass<CMergeVectorReadsPass>(run.program, VectorReads::AtIndices,
                                                     LargestOf(run.request.limits.mergedComponentSizes)));
}

void ShareScatteredReads(CPipelineRun& run)
{
    Merge(run.status,
          RunPass<CShareScatteredReadsPass>(run.program, run.options[CompileOption::ReadCoalescingLimit]));
}

// Each lane has an array of its own, so that a narrower kernel may have room for what this one leaves in
// memory.
void PromoteArrays(CPipelineRun& run)
{
    // Arrays may take up to half of the registers as room, 64 of 128.
    const SArrayRoom room{run.request.privateBytes, run.request.simdWidth, run.registers / 2};
    CPromoteArraysPass pass(run.program, room);
    Merge(run.status, pass.Run());
    // Where spills are allowed, the wish for a narrower kernel doesn't put this one over budget.
    run.result.overBudget |= pass.wantsNarrowDispatch && !run.request.maySpill;
    run.result.promotedArrays |= pass.Changes() != 0;
}

// The argument selects the overload for programs from driver_steps.h, so this doesn't call itself.
// HalveLogic and MarkInputsRead work the same way.
void FindPreferredDimension(CPipelineRun& run) { FindPreferredDimension(run.program); }

void ArrangeThreadGroup(CPipelineRun& run)
{
    // The pass works on the caller's own structure, through which the answer about the order of x
    // and y gets back. Without one there is nothing to arrange.
    if (run.request.threadGroup)
        ArrangeThreadGroup(run.program, run.simdMode, *run.request.threadGroup);
}

void HalveLogic(CPipelineRun& run) { HalveLogic(run.program); }

void MarkInputsRead(CPipelineRun& run)
{
    if (run.program.context)
        MarkInputsRead(run.program);
}

} // namespace OXA
