// Conditions that the table of steps calls by name.
#pragma once

#include "pipeline/step.h"

#include <algorithm>

namespace OXA::Conditions {

using enum CompileOption;
using enum IRFeature;
using R = CPipelineRun;

constexpr auto Vec4 = Is<&R::isVec4>;
constexpr auto SingleBlock = Is<&R::IsSingleBlock>;
constexpr auto OneFunction = When([](const R& run) { return run.program.functions.Size() == 1; });
constexpr auto OpenCL = When([](const R& run) { return run.IsFor(COMPILER_CLIENT_TYPE::OpenCL); });
constexpr auto Direct3D10 =
    When([](const R& run) { return run.IsFor(COMPILER_CLIENT_TYPE::Direct3D10); }); // and 11
constexpr auto Pixel = When([](const R& run) { return run.stage == SHADER_TYPE::Pixel; });
constexpr auto Compute = When([](const R& run) { return run.stage == SHADER_TYPE::Compute; });
constexpr auto FamD =
    When([](const R& run) { return run.program.platform.renderCore == RenderCoreFamily::FamD; });
constexpr auto Simd32 = When([](const R& run) { return run.request.simdWidth > 16; });
constexpr auto Discards = When([](const R& run) { return run.program.path.hasDiscard; });

// What the last step did that stands for itself.
constexpr auto LastChanged = Is<&R::changed>;
constexpr auto AddedRegisters = Is<&R::addedRegisters>;

constexpr auto MovedBefore = Is<&R::HasMovedBefore>;
constexpr auto SavesForSimd16 = When([](const R& run) { return run.request.savesForSimd16; });
constexpr auto MayPropagateMoves = On<PropagateMoves> && (Has<RegisterCopy> || Has<TypedMove>);
// A pair of halves is as good as an element for all channels.
constexpr auto MayForwardCopies =
    On<ForwardComponents> && (Has<Broadcast> || (On<ForwardElementPairs> && Has<WidePair>));
constexpr auto MayTrimResults = On<TrimUnusedResults> && !Vec4 && Has<SpareResult>;
constexpr auto HasWideData = When([](const R& run) {
    return std::ranges::any_of(run.program.functions, [](const RefPtr<CIRFunction>& function) {
        return function && function->flowGraph->hasWideData;
    });
});
constexpr auto MaySeedPrecision = !Vec4 && Has<TypedOperands>;
constexpr auto MayNarrow = On<NarrowExecution> && Has<MovesOrPhis> && OneFunction;
// Without any joins or splits, that never pays off.
constexpr auto MaySplitWide =
    On<SplitWideInstructions> && Has<Width8> && Has<PlainWidth16> && Has<SplitOrJoin>;
constexpr auto MaySink = On<SinkInstructions> && Has<DominatorTree>;
constexpr auto MayHoist = On<HoistFromLoops> && Has<Loop>;
constexpr auto MayAlign = On<AlignAccesses> || On<AlignLoads> || On<AlignStores>;
constexpr auto MayExpandMessages =
    On<ExpandMessages> && Has<SurfaceAccess> && (On<ExpandMessagesWithDiscard> || !Discards);
constexpr auto MayMergeComponentReads =
    On<MergeScatteredLoads> && Has<ComponentRead> && When([](const R& run) {
        return run.program.hardware.Has(Workaround::MergesComponentReads) && run.simdMode >= 8;
    });
constexpr auto MayCombineAlongGroup =
    Compute && On<CombineStridedLoads> && On<ChooseGroupDimension> && Has<SurfaceRead> &&
    When([](const R& run) { return run.program.groupDimensions.lowestMarked != SGroupDimensions::kNone; });
constexpr auto HasSpareRegisters = When([](const R& run) { return run.pressure + 10 < run.registers; });
// Values of sixteen channels take twice the registers. Dense ones have no such form.
constexpr auto MayMoveForBoth =
    !Has<TypedOperands> && When([](const R& run) { return 2 * run.pressure <= run.registers; });
constexpr auto HasPromotedConstants = Is<&R::HasPromotedConstants>;

// Not found yet, or the program has changed since. A single block has no use for lifetimes.
constexpr auto LacksLifetimes =
    !SingleBlock && When([](const R& run) { return !run.program.valid.liveness; });

constexpr auto CanMeasure = !Is<&R::hasSharedFunctions>;
// Otherwise hoisting moved only what takes no register, and the program needs too many with or without it.
constexpr auto HadRoom = When([](const R& run) { return run.pressure < run.registers; });
constexpr auto HigherPressure = When([](const R& run) { return run.pressure > run.previousPressure; });
// Callers and callees that share their registers are measured together only in halves of SIMD16.
constexpr auto CanCheckBudget =
    CanMeasure && When([](const R& run) { return !run.hasTiedFunctions || run.request.simdWidth >= 16; });
constexpr auto FitsWithoutSpills =
    When([](const R& run) { return !run.request.maySpill && !run.result.overBudget; });
constexpr auto UsesLinearScan = Is<&R::usesLinearScan>;
constexpr auto ColorsGraph = Is<&R::ColorsGraph>;
// Another translation, or a narrower one, takes the place of this one.
constexpr auto IsLost = When([](const R& run) {
    return run.result.overBudget && !run.maySpill && (run.pressure > run.registers || run.isTooLong);
});
constexpr auto WillBeRetried = When([](const R& run) { return run.result.retryWithout.any(); });
constexpr auto MaySchedule =
    On<SchedulePressure> && !Simd32 && !Is<&R::usesSingleBlockAllocator> && When([](const R& run) {
        return !run.IsFor(COMPILER_CLIENT_TYPE::OpenCL) || !run.IsSingleBlock() ||
               run.pressure >= run.request.simdWidth;
    });

} // namespace OXA::Conditions
