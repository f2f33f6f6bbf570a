// A row says when a step runs and what it does. A row with Then belongs to the one above it, and runs only
// when that one did. To add a pass, add a row with Run<ThePass, arguments...>; a pass that must know more of
// the compile gets a function in pipeline_steps.h.
#include "pipeline/step_table.h"

#include "passes/analysis/aligned_accesses.h"
#include "passes/analysis/infer_types.h"
#include "passes/analysis/number_accesses.h"
#include "passes/analysis/remove_dead_code.h"
#include "passes/base/recompute_features.h"
#include "passes/late/chain_compares.h"
#include "passes/late/clean_jumps.h"
#include "passes/late/constant_arms.h"
#include "passes/late/join_loops.h"
#include "passes/late/mark_batches.h"
#include "passes/late/output_channels.h"
#include "passes/late/partial_writes.h"
#include "passes/late/promote_constants.h"
#include "passes/late/redundant_outputs.h"
#include "passes/late/trim_results.h"
#include "passes/late/trim_write_masks.h"
#include "passes/late/unmask_call_targets.h"
#include "passes/late/use_accumulator.h"
#include "passes/memory/combine_loads.h"
#include "passes/memory/combine_stores.h"
#include "passes/memory/combine_strided_loads.h"
#include "passes/memory/merge_uniform_reads.h"
#include "passes/memory/scattered_reads.h"
#include "passes/memory/share_texel_reads.h"
#include "passes/motion/cluster_samples.h"
#include "passes/motion/sink_instructions.h"
#include "passes/regalloc/link_blocks.h"
#include "passes/rewrite/rewrite.h"
#include "passes/ssa/resolve_phis.h"
#include "passes/transform/agree_on_precision.h"
#include "passes/transform/combine_word_pairs.h"
#include "passes/transform/forward_bytes.h"
#include "passes/transform/forward_components.h"
#include "passes/transform/lower_precision.h"
#include "passes/transform/merge_word_pairs.h"
#include "passes/transform/propagate_moves.h"
#include "passes/transform/remove_unreachable.h"
#include "passes/transform/separate_words.h"
#include "passes/transform/sink_planes.h"
#include "passes/transform/small_numbers.h"
#include "passes/transform/split_wide.h"
#include "passes/transform/use_halves.h"
#include "passes/transform/value_numbering.h"
#include "passes/transform/widened_form.h"
#include "pipeline/pipeline_steps.h"
#include "pipeline/step_conditions.h"

namespace OXA {
namespace {

using namespace Conditions;

// --- Steps that several rows run.
constexpr SPipelineStep::Action Lifetimes = FindLifetimes;
constexpr auto DeadCode = Run<CRemoveDeadCodePass>;
constexpr auto AccessVersions = Run<CNumberAccessesPass>;
constexpr auto NumberValues = Run<CValueNumberingPass>;
constexpr auto MoveValues = Run<CPropagateMovesPass>;
constexpr auto ForwardCopies = Run<CForwardComponentsPass>;
constexpr auto SinkPlanesEarly = Run<CSinkPlanesPass, CSinkPlanesPass::Neighbours::MayBeAway>;
constexpr auto SinkPlanesLate = Run<CSinkPlanesPass, CSinkPlanesPass::Neighbours::AsKnown>;
constexpr SPipelineStep::Action UniformValues = FindUniformValues;
constexpr auto ForwardBytes = Run<CForwardBytesPass>;
constexpr auto SeparateWords = Run<CSeparateWordsPass, WordRound::All>;

// clang-format off

// Flow graphs, unique names and definition-use chains: what every pass relies on.
constexpr SPipelineStep kSetUp[] = {
    Step("dominator trees",          Always,                                               FindDominators),
    Step("regions",                  On<AnalyzeRegions>,                                   FindRegions),
    Step("lifetimes",                !SingleBlock,                                         Lifetimes),
    Step("unique names",             Always,                                               NameUniquely),
    Step("redundant phis",           !SingleBlock,                                         Run<CResolvePhisPass>),
    Step("definition-use chains",    Always,                                               EnableChains),
};

constexpr SPipelineStep kMain[] = {
    Step("dead code",                Always,                                               DeadCode),
    Step("call targets",             !Vec4 && Is<&R::DeclaresInterfaces>,                  Run<CUnmaskCallTargetsPass>),
    // Those of several blocks were counted with their chains, for the lifetimes left no dead code there.
    Step("features",                 SingleBlock,                                          Run<CRecomputeFeaturesPass>),
    Step("costly passes off",        Has<RequestHeader>,                                   SwitchOff<HoistFromLoops, SchedulePressure>),
    Step("write masks",              On<TrimUnusedResults> && Vec4,                        Run<CTrimWriteMasksPass>),
    Then("dead code",                LastChanged,                                          DeadCode),
    Step("unused results",           On<TrimUnusedResults> && !Vec4 && Has<LongLatency>,   Run<CTrimResultsPass, TrimRound::First>),
    Then("dead code",                LastChanged,                                          DeadCode),
    Step("component copies",         On<ForwardComponents> && !Vec4 && Has<Broadcast>,     ForwardCopies),
    Step("types of results",         !Vec4,                                                Run<CInferTypesPass>),
    Step("precision seeds",          MaySeedPrecision,                                     Run<CAgreeOnPrecisionPass>),
    Step("partial writes",           On<ForwardPartialWrites> && Has<Vec4Alu>,             Run<CBypassPartialWritesPass>),
    Step("moves",                    MayPropagateMoves,                                    MoveValues),
    Step("component copies",         MayForwardCopies && Vec4,                             ForwardCopies),
    Step("dead code",                Always,                                               DeadCode),
    Step("bytes",                    On<TrackRegisterValues>,                              ForwardBytes),
    Step("unread words",             On<IntegerWidth>,                                     Run<CSeparateWordsPass, WordRound::Unread>),
    Step("word pairs",               On<CombineWordPairs> && On<WordPairs> && HasWideData, Run<CCombineWordPairsPass>),
    Then("merged word pairs",        OpenCL,                                               Run<CMergeWordPairsPass>),
    Step("separate words",           On<IntegerWidth>,                                     SeparateWords),
    Step("small numbers",            On<IntegerByteRange>,                                 Run<CSmallNumbersPass>),
    Step("rewriting, first round",   On<FoldConstants>,                                    Run<CRewritePass, RewriteRound::First>),
    Then("moves",                    LastChanged && MayPropagateMoves,                     MoveValues),
    Step("merged loads, early",      On<MergeLoadsEarly> && Has<GroupedRead>,              MergeConstantReads),
    // Loops carry some that nothing reads.
    Step("additions with carry",     On<TraceAddCarries> && Has<AddWithCarry> && !SingleBlock, Lifetimes),

    Step("folding",                  On<LowerInstructions> && Has<Alu>,                    Fold),
    Then("moves",                    LastChanged && MayPropagateMoves,                     MoveValues),
    Then("constant branches",        Is<&R::foundConstantCompares> && On<CutAtConstantBranches>, Run<CRemoveUnreachablePass>),
    Then("dead code",                Always,                                               DeadCode),
    Then("separate words",           On<IntegerWidth>,                                     SeparateWords),
    Step("aligned accesses",         MayAlign && Has<UnalignedAccess>,                     Run<CAlignedAccessesPass>),
    Step("component copies",         On<ForwardComponents> && Has<Broadcast>,              ForwardCopies),
    Step("dead code",                Always,                                               DeadCode),
    Step("access versions",          On<ValueNumbering> || MayHoist || MaySink,            AccessVersions),
    Then("equal values",             On<ValueNumbering>,                                   NumberValues),
    Then("dead code",                On<ValueNumbering>,                                   DeadCode),
    Step("plane equations",          On<SinkPlanes> && Has<PlaneEquation>,                 SinkPlanesEarly),
    Step("dead code",                Always,                                               DeadCode),

    Step("preferred dimension",      Compute && Direct3D10,                                FindPreferredDimension),
    Step("group dimension",          Compute && On<ChooseGroupDimension>,                  ArrangeThreadGroup),
    Step("uniform values",           Always,                                               UniformValues),
    Step("narrow execution",         MayNarrow && (!OpenCL || Simd32),                     NarrowUniformValues),
    Then("equal values",             On<ValueNumbering> && OpenCL,                         NumberValues),
    Then("dead code",                On<ValueNumbering> && OpenCL,                         DeadCode),
    Step("neighbouring reads",       (On<CoalesceReads> || On<ReadCoalescingLimit>) && Has<ScatteredRead>, ShareScatteredReads),
    Step("component copies",         MayForwardCopies,                                     ForwardCopies),
    Then("dead code",                LastChanged,                                          DeadCode),
    Step("message operations",       MayExpandMessages,                                    SumUpInSingleLanes),
    Step("compute messages",         Compute,                                              LowerAccesses),
    Then("flow graphs",              LastChanged,                                          RebuildFlowGraphs),
    Then("dead code",                LastChanged,                                          DeadCode),
    Then("access versions",          LastChanged && (MayHoist || MaySink),                 AccessVersions),

    Step("rewriting, second round",  On<FoldConstants>,                                    RewriteAgain),
    Then("equal values",             On<ValueNumbering> && (Is<&R::foundEqualValues> || Simd32), NumberValues),
    Then("folding",                  LastChanged && On<LowerInstructions> && Has<Alu>,     Fold),
    Then("moves",                    LastChanged && MayPropagateMoves,                     MoveValues),
    Step("bytes",                    On<TrackRegisterValues>,                              ForwardBytes),
    Step("unreachable code",         On<RemoveUnreachable> && Has<SeveralBlocks>,          Run<CRemoveUnreachablePass>),
};

// These depend on the width of the dispatch, and on how many registers the program needs.
constexpr SPipelineStep kLate[] = {
    Step("strided loads",            MayCombineAlongGroup,                                 Run<CCombineStridedLoadsPass>),
    Then("dead code",                LastChanged,                                          DeadCode),
    Step("memory loads",             Compute && On<CombineMemoryLoads>,                    CombineLoads),
    Step("memory stores",            Compute && On<CombineMemoryStores> && Has<SurfaceWrite>, Run<CCombineStoresPass>),
    Step("dead code",                Always,                                               DeadCode),
    Step("equal values",             On<ValueNumbering> && Is<&R::combinedLoads>,          NumberValues),
    Step("constant-offset loads",    On<CombineConstantOffsetLoads> && Has<RemovableRead>, Run<CMergeUniformReadsPass>),
    // Of the new messages many have the same addresses.
    Then("equal values",             LastChanged && On<ValueNumbering>,                    NumberValues),
    Then("component copies",         LastChanged && MayForwardCopies,                      ForwardCopies),
    Step("merged loads, late",       On<MergeLoadsLate> && Has<GroupedRead>,               MergeIndexedReads),
    Then("dead code",                AddedRegisters,                                       DeadCode),
    Step("merged scattered loads",   MayMergeComponentReads,                               Run<CMergeScatteredReadsPass>),
    Then("pairs of them",            LastChanged && On<PairSimd8Loads>,                    Run<CPairVectorLoadsPass>),
    Then("dead code",                AddedRegisters,                                       DeadCode),
    Step("dead code",                On<CombineResourceLoads> && Has<CombinableLoad>,      DeadCode),
    Step("resource loads",           On<CombineResourceLoads> && Has<CombinableLoad>,      Run<CShareTexelReadsPass>),
    Step("dead code",                Always,                                               DeadCode),
    Step("width of instructions",    MaySplitWide,                                         Run<CSplitWidePass>),
    Then("dead code",                LastChanged,                                          DeadCode),
    Step("write masks",              On<TrimUnusedResults> && Vec4,                        Run<CTrimWriteMasksPass>),
    Then("dead code",                LastChanged,                                          DeadCode),
    Step("unused results",           MayTrimResults,                                       Run<CTrimResultsPass, TrimRound::Second>),
    Then("dead code",                LastChanged,                                          DeadCode),
};

// In place of all of the above, where a kernel for eight pixels left its program for one for sixteen.
constexpr SPipelineStep kWidened[] = {
    Step("widened form",             Always,                                               TakeWidenedForm),
    // Most programs that have moved before only get their registers now.
    Step("uses of values",           !MovedBefore || MaySplitWide || MaySchedule || Has<PrivateMemoryAccess>, FindUses),
    Step("access versions",          !MovedBefore && (On<HoistFromLoops> || On<SinkInstructions>), AccessVersions),
    Step("width of instructions",    MaySplitWide,                                         Run<CSplitWidePass>),
    Then("dead code",                LastChanged,                                          DeadCode),
};

// These fill the registers that are left. Sinking spares some, so that it comes before they are counted.
constexpr SPipelineStep kMotion[] = {
    Step("sinking",                  MaySink,                                              Run<CSinkInstructionsPass>),
    Step("lifetimes",                !SingleBlock,                                         Lifetimes),
    Then("dead code",                Always,                                               DeadCode),
    Step("pressure",                 CanMeasure,                                           MeasurePressure),
    Step("narrow execution may go",  Is<&R::narrowsInBranches> && HadRoom,                 RetryWithout<MarkUniformClasses>),
    Step("room for both widths",     SavesForSimd16 && MayMoveForBoth,                     MoveForBothWidths),
    Step("snapshot",                 SavesForSimd16 && !Is<&R::movesForBoth>,              Run<CSaveWidenedFormPass>),
    Step("constants in the payload", On<PromoteConstants> && (HasSpareRegisters || HasPromotedConstants), Run<CPromoteConstantsPass>),
    Step("values of several arms",   On<ValueNumbering> && !SingleBlock && CanMeasure,     ShareBetweenArms),
    Step("hoisting from loops",      MayHoist,                                             MoveOutOfLoops),
    Then("may go",                   LastChanged && HadRoom,                               RetryWithout<HoistFromLoops>),
    Step("lifetimes",                LacksLifetimes && Has<Reorderable>,                   Lifetimes),

    Step("long latencies",           On<HoistLatency> && Has<Reorderable>,                 HoistLatencies),
    Then("may go",                   LastChanged && HadRoom,                               RetryWithout<HoistLatency>),
    Step("clusters",                 On<ClusterInstructions> && Has<Reorderable> && HadRoom, Run<CClusterSamplesPass>),
    Then("may go",                   LastChanged && HadRoom,                               RetryWithout<ClusterInstructions>),
    Step("uniform values",           OpenCL && MayNarrow && !Simd32,                       UniformValues),
    Step("narrow execution",         OpenCL && MayNarrow && !Simd32,                       NarrowUniformValues),
    Then("may go",                   Is<&R::narrowsInBranches>,                            RetryWithout<MarkUniformClasses>),
    Step("memory loads",             OpenCL && MayNarrow && On<CombineMemoryLoadsLate>,    Run<CCombineLoadsPass, LoadRound::Late>),
    Step("dead code",                OpenCL && MayNarrow,                                  DeadCode),
    Step("plane equations",          On<SinkPlanes> && Has<PlaneEquation>,                 SinkPlanesLate),
    Step("partial writes",           On<ForwardPartialWrites> && Has<Vec4Alu>,             Run<CForwardPartialWritesPass>),
    Step("chains of compares",       On<FoldCompares>,                                     Run<CChainComparesPass>),
    Step("compares",                 On<FoldCompares>,                                     CompareResults),
    Step("precision",                MaySeedPrecision,                                     Run<CLowerPrecisionPass>),
    Then("use of halves",            Always,                                               Run<CUseHalvesPass>),
    Step("equal values in blocks",   On<ValueNumbering> && !Vec4 && Has<Move>,             Run<CValueNumberingPass, ValueScope::Block>),
    // The accumulator would be written for eight pixels, and read for all that the widened form has.
    Step("accumulator",              On<UseAccumulator> && Has<PlainAdd> && !Is<&R::movesForBoth>, Run<CUseAccumulatorPass>),
    Step("write masks",              On<TrimUnusedResults> && Vec4,                        Run<CTrimWriteMasksPass>),
    Then("dead code",                LastChanged,                                          DeadCode),
    Step("unused results",           MayTrimResults,                                       Run<CTrimResultsPass, TrimRound::Last>),
    Then("dead code",                LastChanged,                                          DeadCode),
    Step("rewriting, last round",    On<TrackRegisterValues> && On<FoldConstants>,         Run<CRewritePass, RewriteRound::Last>),
};

constexpr SPipelineStep kBudget[] = {
    // The narrower kernel that moved the code has told them, and uses may be unknown here.
    Step("inputs read",              Pixel && !MovedBefore,                                MarkInputsRead),
    Step("linear scan wanted",       Always,                                               ConsiderLinearScan),
    Step("single-block allocator",   Always,                                               ConsiderSingleBlockAllocator),
    Step("links off",                !OpenCL && !Has<ControlFlow>,                         SwitchOff<LinkBlocks>),
    // They stay from a narrower kernel that moved the code.
    Step("links between blocks",     On<LinkBlocks> && !MovedBefore,                       Run<CLinkBlocksPass>),
    Step("phis apart, early",        !SingleBlock && MaySchedule && !MovedBefore,          IsolatePhis),
    // A narrower kernel that moved the code left room for this one. The scan finds out whether it is enough.
    Step("lifetimes",                LacksLifetimes && !MovedBefore,                       Lifetimes),
    Then("dead code",                Always,                                               DeadCode),
    Step("pressure",                 MaySchedule && On<RequestRetries>,                    MeasurePressure),
    Step("schedule",                 MaySchedule,                                          ScheduleBlocks),
    Then("pressure",                 LastChanged && On<RequestRetries>,                    MeasurePressure),
    Then("may go",                   LastChanged && HigherPressure,                        RetryWithout<SchedulePressure>),
    Step("budget",                   CanCheckBudget,                                       CheckBudget),
    // Their copies double many programs, so that whatever does without them comes before.
    Step("phis apart",               !SingleBlock && !MaySchedule && !IsLost && !MovedBefore, IsolatePhis),
    Step("snapshot",                 Is<&R::movesForBoth>,                                 SaveMovedForm),
    Step("width of the dispatch",    CanCheckBudget && Simd32 && FitsWithoutSpills,        JudgeWidth),
};

constexpr SPipelineStep kAllocation[] = {
    Step("output channels",          Pixel && FamD,                                        Run<COutputChannelsPass>),
    Step("redundant outputs",        Pixel,                                                Run<CRedundantOutputsPass>),
    Step("arrays in registers",      !UsesLinearScan && On<PromoteRegisterArrays> && Has<PrivateMemoryAccess>, PromoteArrays),
    Then("dead code",                LastChanged,                                          DeadCode),
    Then("may go",                   LastChanged,                                          RetryWithout<PromoteRegisterArrays>),
    Step("no spills",                WillBeRetried,                                        ForbidSpills),
    Step("chains off",               Always,                                               DisableChains),
    Step("linear scan",              Always,                                               ScanLinearly),
    Step("graph colouring",          ColorsGraph && !IsLost,                               ColorRegisters),
    Step("constant arms",            !Vec4 && Has<ControlFlow>,                            Run<CConstantArmsPass>),
    Step("jumps and joins",          On<CleanUpJumps> || On<CleanUpJumps70>,               Run<CCleanJumpsPass>),
    Step("joins of loops",           Has<ControlFlow>,                                     Run<CJoinLoopsPass>),
    Step("batches",                  Has<BatchCandidate> && Is<&R::batchesMessages>,       Run<CMarkBatchesPass>),
    Step("halves of wide logic",     Compute && On<HalveWideLogic>,                        HalveLogic),
};
// clang-format on

} // namespace

const std::span<const SPipelineStep> kSetUpSteps = kSetUp;
const std::span<const SPipelineStep> kMainSteps = kMain;
const std::span<const SPipelineStep> kLateSteps = kLate;
const std::span<const SPipelineStep> kWidenedSteps = kWidened;
const std::span<const SPipelineStep> kMotionSteps = kMotion;
const std::span<const SPipelineStep> kBudgetSteps = kBudget;
const std::span<const SPipelineStep> kAllocationSteps = kAllocation;

} // namespace OXA
