// Defaults of all switches, one row for each compile that turns one on. A switch without a row is off.
#include "shader/compile_defaults.h"

#include "device/products.h"

namespace OXA {
namespace {

// Each value of each property has a bit, and a compile has the bits of its own values. A value that is not
// known here has none, and meets every condition on its property.
struct Property
{
    // The ranges must not overlap: each begins where the one before it ends, so the path begins at
    // 0 + 3 = 3, the client at 3 + 2 = 5 and the stage at 5 + 5 = 10. Bits 0 to 25 are taken. One
    // more value in an early range moves all ranges behind it, and the whole has to fit the 32
    // bits of a mask.
    uint32_t firstBit;
    uint32_t valueCount;
};
constexpr Property kLevel = {0, 3};
constexpr Property kPath = {3, 2};
enum class Path
{
    Scalar,
    Vec4,
};
// The counts must cover the enumerations they stand for. A client with a number of 5 or more would
// get no bit, and would meet kOpenCL as well as kDirect3D12.
constexpr Property kClient = {5, 5};
constexpr Property kStage = {10, 6};
constexpr Property kFamily = {16, 5};
// FamilyOf reaches the first four by subtraction, so they must keep the order that
// RenderCoreFamily has from FamA on. Next is mapped by name.
enum class Family
{
    FamA,
    FamB,
    FamC,
    FamD,
    Next,
};
// These have one bit, for compiles that a condition on them excludes.
constexpr Property kIsFixed = {21, 1}; // no rewrite may change the program's rounding
constexpr Property kHasFastWideIntegers = {22, 1};
// Named for the absence, since a condition can only exclude a bit and not demand one. A compile
// gets this bit when the workaround is not set, and kForcesExpansion then excludes it.
constexpr Property kNeverForcesExpansion = {23, 1};
constexpr Property kNeverSetsExpansion = {24, 1};
constexpr Property kCannotPush = {25, 1};

template <class Value>
constexpr uint32_t Bit(Property property, Value value)
{
    // Unsigned, so that a number below the range wraps to a large one and a single comparison
    // catches both ends. Path::Vec4 is 1 and gives 1 << (3 + 1) = 0x10.
    const auto number = static_cast<uint32_t>(value);
    return number < property.valueCount ? 1u << (property.firstBit + number) : 0;
}

// `a & b` asks for both. `a | b` joins values of one property.
class When
{
public:
    // Starts from all ones, clears the bits of the property and puts back those of the values
    // named. For kVec4 it clears 0x18 and puts back 0x10, so allowed_ is 0xFFFFFFF7 and only bit
    // 3, the scalar path, excludes a compile. With no values named the whole property stays
    // cleared, which is how a property of one bit becomes an exclusion.
    template <class... Value>
    explicit constexpr When(Property property, Value... values)
        : allowed_(~(((1u << property.valueCount) - 1) << property.firstBit) |
                   (0 | ... | Bit(property, values)))
    {
    }
    // A range of no bits clears nothing, so every bit stays allowed.
    static constexpr When Always() { return When({0, 0}); }

    // Looks for a bit of the compile outside the allowed ones. Under kVec4 a scalar compile leaves
    // 0x8 and fails, and a vec4 compile leaves 0 and holds.
    constexpr bool Holds(uint32_t compile) const { return (compile & ~allowed_) == 0; }

    // An intersection of the allowed bits, so what either side excludes stays excluded.
    friend constexpr When operator&(When a, When b) { return When(a.allowed_ & b.allowed_); }
    // A union of the allowed bits, which is right only if both sides cleared the same range.
    // Across properties it would allow everything: kPixel leaves both path bits set and kScalar
    // all stage bits, so kPixel | kScalar would hold for a compute shader on the vec4 path.
    friend constexpr When operator|(When a, When b) { return When(a.allowed_ | b.allowed_); }

private:
    explicit constexpr When(uint32_t allowed) : allowed_(allowed) {}

    uint32_t allowed_;
};

constexpr When kLevel1(kLevel, OPTIMIZER_LEVEL::Default);
constexpr When kOptimized(kLevel, OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full);
constexpr When kScalar(kPath, Path::Scalar);
constexpr When kVec4(kPath, Path::Vec4);

constexpr When kDirect3D9(kClient, COMPILER_CLIENT_TYPE::Direct3D9);
constexpr When kDirect3D10(kClient, COMPILER_CLIENT_TYPE::Direct3D10);
constexpr When kDirect3D12(kClient, COMPILER_CLIENT_TYPE::Direct3D12);
constexpr When kOpenGL(kClient, COMPILER_CLIENT_TYPE::OpenGL);
constexpr When kOpenCL(kClient, COMPILER_CLIENT_TYPE::OpenCL);
// There is no negation, so the other clients are listed. A new client has to be added here by
// hand, and to kGraphics if it belongs there.
constexpr When kNotDirect3D12 = kDirect3D9 | kDirect3D10 | kOpenGL | kOpenCL;
constexpr When kGraphics = kDirect3D9 | kDirect3D10 | kDirect3D12 | kOpenGL;

constexpr When kVertex(kStage, SHADER_TYPE::Vertex);
constexpr When kPixel(kStage, SHADER_TYPE::Pixel);
constexpr When kDomain(kStage, SHADER_TYPE::Domain);
constexpr When kCompute(kStage, SHADER_TYPE::Compute);
constexpr When kGeometryOrHull(kStage, SHADER_TYPE::Geometry, SHADER_TYPE::Hull);
constexpr When kGeometryPipeline = kVertex | kGeometryOrHull | kDomain;
constexpr When kNotCompute = kGeometryPipeline | kPixel;
constexpr When kNotVertex = kGeometryOrHull | kDomain | kPixel | kCompute;
// Takes the geometry stage by itself, because kGeometryOrHull would let the hull stage in and a
// union can't take it out again.
constexpr When kNotHullOrCompute = kVertex | kDomain | kPixel | When(kStage, SHADER_TYPE::Geometry);

constexpr When kFamA(kFamily, Family::FamA);
constexpr When kFamB(kFamily, Family::FamB);
constexpr When kFamC(kFamily, Family::FamC);
constexpr When kFamD(kFamily, Family::FamD);
constexpr When kNext(kFamily, Family::Next);
constexpr When kFamAB = kFamA | kFamB;
constexpr When kFromFamC = kFamC | kFamD | kNext;
constexpr When kFromFamB = kFamB | kFromFamC;
// Leaves out FamD alone. Next stands with the older families here, though kFromFamC groups it with
// FamD.
constexpr When kNotFamD = kFamAB | kFamC | kNext;

// No value is named, so this fails for a compile in which Describe has set bit 21.
constexpr When kMayRefactor(kIsFixed);
constexpr When kSlowWideIntegers(kHasFastWideIntegers);
constexpr When kForcesExpansion(kNeverForcesExpansion);
constexpr When kSetsExpansion(kNeverSetsExpansion);
constexpr When kMayPush(kCannotPush);

// Where several rows turn a switch on, one that holds is enough.
template <class Switch>
struct Row
{
    // The type ties a row to its table: an option can't stand among the controls, whose numbers
    // mean other switches.
    Switch number;
    When when = When::Always();
    uint32_t value = 1;
};

namespace Options {
using enum CompileOption;

// clang-format off
constexpr Row<CompileOption> kRows[] = {
    {ValueNumbering, kOptimized},
    {MergeLoadsEarly, kOptimized},
    {MergeLoadsLate, kOptimized},
    {MergeScatteredLoads, kOptimized & (kFamAB | kNext)},
    {MergeScatteredLoads, kOptimized & kFamC & kNotHullOrCompute},
    {MergeScatteredLoads, kOptimized & kFamD & kNotCompute},
    {ForwardComponents, kOptimized},
    {ForwardElementPairs, kOpenCL},
    {HoistLatency, kGraphics & kOptimized},
    {ClusterInstructions, kOpenCL & kNotVertex},
    {SinkPlanes, kPixel & kScalar & kLevel1},
    {BatchMessages, kFamB & kCompute & kScalar},
    {CoalesceCopies},
    {CoalesceMoves},
    {CoalesceTypedMoves},
    {CoalesceSplits},
    {CoalesceJoins},
    {CoalesceMessagesFreely, kNotCompute},
    {CoalesceHeadersLast},
    {CombineConstantOffsetLoads, kFamAB & (kPixel | kCompute) & kScalar & kLevel1},
    {CombineConstantOffsetLoads, kFromFamC & kScalar},
    {NativeScheduling, kOptimized},
    {IntegerWidth, kFromFamC & kOpenCL},
    {IntegerByteRange, kFromFamB & kOpenCL},
    {IntegerWidthWide, kFromFamC & kOpenCL},
    {IntegerWidthHalves, kFromFamC & kOpenCL},
    {IntegerWidthSplits, kFromFamC & kOpenCL},
    {CombineWordPairs},
    {TrackRegisterValues, kOpenCL},
    {LowerInstructions, kOptimized},
    {HoistFromLoops, kOptimized},
    {Reserved28, kGraphics & (kVertex | kPixel)},
    {ChooseGroupDimension, kCompute & kScalar},
    {NarrowExecution, kFamAB & (kPixel | kCompute) & kScalar},
    {NarrowExecution, kFromFamC & kScalar},
    {MarkUniformClasses, kFamAB & (kPixel | kCompute) & kScalar},
    {MarkUniformClasses, kFromFamC & kScalar},
    {CombineResourceLoads, kGeometryPipeline & kVec4 & kOptimized},
    {RotateRegisters, kOptimized},
    {FoldConstants, kOptimized},
    {FoldShortPixelShaders},
    {BalanceBanks, kOptimized},
    {Reserved37, kOptimized},
    {ExpandMessagesWithDiscard, kForcesExpansion & kNotDirect3D12},
    {ExpandMessages, kSetsExpansion & kFamAB & (kPixel | kCompute) & kScalar & kLevel1},
    {ExpandMessages, kSetsExpansion & kFromFamC & kScalar},
    {SplitWideInstructions, kFamAB & (kPixel | kCompute) & kScalar & kLevel1},
    {SplitWideInstructions, kFromFamC & kScalar},
    {AlignAccesses, kCompute & kLevel1},
    {ForwardPartialWrites, kGeometryPipeline & kVec4},
    {CombineMemoryLoads, kFamAB & (kPixel | kCompute) & kScalar & kLevel1},
    {CombineMemoryLoads, kFromFamC & kScalar},
    {CombineMemoryLoadsLate, kOpenCL},
    {CombineMemoryStores, kFamAB & (kPixel | kCompute) & kScalar & kLevel1},
    {CombineMemoryStores, kFromFamC & kScalar},
    {SpillOnce},
    {RequestRetries},
    {SinkInstructions},
    {PropagateMoves},
    {FoldCompares, kScalar},
    {PromoteConstants, kFamAB},
    {PromoteConstants, kFromFamC & kNotCompute},
    {PromoteArithmeticConstants, kFamAB},
    {TraceAddCarries, kOpenCL},
    {CutAtConstantBranches},
    {SpillConstants},
    {SchedulePressure, kOpenCL & kOptimized},
    {TrimUnusedResults},
    {RemoveUnreachable},
    {MarkPayloadReuse, kFamD | kNext},
    {PruneInputChannels, kFamD & kGraphics & kVertex & kScalar},
    {PruneInputs, (kDirect3D9 | kOpenGL) & (kVertex | kPixel)},
    {PromoteRegisterArrays, kOpenCL},
    {LinearScan},
    {CleanUpJumps, kFromFamC & kOpenCL},
    {FoldFirstRoundFlag, kNotFamD},
    {PackImmediateMoves, kOptimized},
    {FoldRawMoves, kOptimized},
    {InterpolateInHalves, kFromFamC},
    {HalveWideLogic, kSlowWideIntegers & kOpenCL},
    {RejectCostlyLoops, kOpenCL},
    {RejectManyClusters, kOpenCL},
    {IgnoreZeroSign, kGraphics & kMayRefactor},
    {IgnoreNonFinite, kGraphics & kMayRefactor},
    {ChangeRounding, kGraphics & kMayRefactor},
    {LinkBlocks},
    {CoalesceReads, kCompute},
    {AnalyzeRegions},
    {ReadCoalescingLimit, kScalar, 5},
    {ConstantPromotionMinimum, kFamAB, 5},
    {ConstantPromotionMinimum, kFromFamC & kNotCompute, 5},
    {PowerBudget, kOptimized & kFamA, 1},
    {PowerBudget, kOptimized & kFamB, 3},
    {PowerBudget, kOptimized & kFromFamC, 4},
    {SquareRootCost, kOptimized & kFamA, 1},
    {SquareRootCost, kOptimized & kFamB, 2},
    {SquareRootCost, kOptimized & kFromFamC, 4},
    {ReciprocalCost, kOptimized & kFamA, 1},
    {ReciprocalCost, kOptimized & kFamB, 2},
    {ReciprocalCost, kOptimized & kFromFamC, 4},
    {FastDivide, kGraphics & kMayRefactor},
    {GatherComponents},
    {RecognizePowers},
    {UseSampleAsColor},
    {SimplifyCompares},
    {SimplifyFlagConsumers},
    {FactorSharedOperands},
    {FactorMultipliers},
    {FoldReciprocalRoots},
    {SimplifySelects},
    {ReassociateMinMax},
    {CancelProducts},
    {Reserved108},
    {FoldDotProducts},
    {Reserved110},
    {FuseMultiplyAdds, kGraphics & kMayRefactor},
    {MergeBitFields},
    {FormInterpolations},
    {SimplifyInterpolations},
    {FoldInterpolationsOfOne},
    {FoldBitFieldShifts},
    {FoldShiftPairs},
    {DistributeShifts, kOpenCL},
    {MergeAddImmediates, kOpenCL},
    {FoldMaskedShifts},
    {WordPairs},
    {NarrowWideIntegers},
    {ForwardIndexedReads},
    {FuseZeroCompares},
    {ForwardMoveComponents},
    {FoldDotProductAdds},
    {ForwardExtractedComponents},
    {FormFloor, kScalar & kMayRefactor},
    {Reserved129},
    {ExpandPowers},
    {FoldRepeatedAddends},
    {MergeComponents},
};
// clang-format on
} // namespace Options

namespace Controls {
using enum CompileControl;

// clang-format off
constexpr Row<CompileControl> kRows[] = {
    {ScalarizeIndexedTemporaries},
    {Reserved1},
    {UnrollLoops},
    {Peephole},
    {RemoveDecidedBranches},
    {FoldConstantSwitches},
    {SimplifyEmptyBranches},
    {Reserved7, kGraphics & kNotCompute},
    {LowerSwitches},
    {Reserved9},
    {InlineFunctions},
    {ConvertSubroutines, kDirect3D12 & (kPixel | kCompute)},
    {PushConstants, kNotDirect3D12 & kGraphics & (kVertex | kPixel | kDomain)},
    {PushConstants, kNotDirect3D12 & kGraphics & kGeometryOrHull & kMayPush},
    {LowerPrecisionOpcodes, kOpenCL},
    {PromoteIndexedTemporaries},
    {PropagateConstants, kOptimized},
    {PropagationCleanUp, kOptimized},
    {LowerPrintf, kOpenCL},
    {LowerExtensions},
    {RemoveUnconsumedOutputs, (kDirect3D9 | kOpenGL) & kVertex},
    {MarkOrderedAccesses, kOpenGL},
    {FoldConstantPointers, kFamAB & kOpenCL},
    {FuseMultiplyAdds},
    {MovesToSelect},
    {DecideConditionalMoves},
    {MergeStructuredLoads, kGraphics},
    {MergeStructuredLoads, kFromFamC},
    {MergeExponents, kGraphics},
    {MergeExponents, kFromFamC},
    {SelectToMinMax},
    {DiscardUnderIf, kGraphics},
    {DiscardUnderIf, kFromFamC},
    {BreakUnderIf},
    {ContinueBeforeBreak},
    {MoveToMinMax},
    {KeepMovesAtReturns, kOpenCL},
    {UnrollLimit, When::Always(), 512},
    {PushedRegisterPairs, When::Always(), 32},
    {PartialUnrollFactor},
    {LowerIndexedResources},
};
// clang-format on
} // namespace Controls

// The distance from FamA is the place within the property, so FamC gives 2 and, from 16 on, bit
// 18. A family before FamA wraps to a large number, for which Bit gives 0, and such a compile
// meets the conditions of all families at once.
Family FamilyOf(RenderCoreFamily family)
{
    return family == RenderCoreFamily::Next
               ? Family::Next
               : static_cast<Family>(static_cast<uint32_t>(family) -
                                     static_cast<uint32_t>(RenderCoreFamily::FamA));
}

uint32_t Describe(const SCompileProperties& compile)
{
    // Gives the bit when the workaround is absent, the reverse of what the flag says, because rows
    // with kForcesExpansion or kSetsExpansion must fail then.
    const auto lacks = [&compile](Property property, Workaround workaround) {
        return compile.flags.Has(workaround) ? 0 : Bit(property, 0);
    };
    // kCannotPush comes from a workaround that is present, so it doesn't go through lacks. It
    // matters only to the PushConstants row for geometry and hull shaders; the row for the other
    // stages doesn't ask for kMayPush.
    return Bit(kLevel, compile.level) | Bit(kPath, compile.isVec4 ? Path::Vec4 : Path::Scalar) |
           Bit(kClient, compile.client) | Bit(kStage, compile.stage) |
           Bit(kFamily, FamilyOf(compile.platform.renderCore)) |
           (compile.forbidsRefactoring ? Bit(kIsFixed, 0) : 0) |
           (HasSlowWideIntegers(compile.platform) ? 0 : Bit(kHasFastWideIntegers, 0)) |
           lacks(kNeverForcesExpansion, Workaround::ForcesMessageExpansion) |
           lacks(kNeverSetsExpansion, Workaround::SetsMessageExpansion) |
           (compile.flags.Has(Workaround::NoHullGeometryControl12) ? Bit(kCannotPush, 0) : 0);
}

template <class Switches, class Switch, size_t rows>
void SetDefaults(const SCompileProperties& compile, const Row<Switch> (&table)[rows], Switches& switches)
{
    const uint32_t properties = Describe(compile);
    // Drops everything the caller had in the switches, so the client's own settings have to be
    // applied after this, as CClientSettings::ApplyTo does.
    switches = {};
    // A later row that holds overwrites an earlier one. The rows of PowerBudget give 1, 3 or 4,
    // and for a known family at most one of them holds. For an unknown family in an optimized
    // compile all three hold, and the last one leaves 4.
    for (const Row<Switch>& row : table)
        if (row.when.Holds(properties))
            switches[row.number] = row.value;
}

} // namespace

// Options and controls have tables in namespaces of their own, since both enumerations have names
// such as FuseMultiplyAdds. SetDefaults takes the type of the switch from the table it is given.
void SetDefaultCompileOptions(const SCompileProperties& compile, SCompileOptions& options)
{
    SetDefaults(compile, Options::kRows, options);
}

void SetDefaultCompileControls(const SCompileProperties& compile, SCompileControls& controls)
{
    SetDefaults(compile, Controls::kRows, controls);
}

} // namespace OXA
