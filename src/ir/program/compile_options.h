// The switches that steer a compile. Most turn one pass or one rewrite on; a few carry a number.
#pragma once

#include <cstdint>

namespace OXA {

// Clients set them by number. Numbers without a name here have no reader, and neither have the reserved ones:
// clients find those switched on.
enum class CompileOption : uint8_t
{
    ValueNumbering = 0,
    MergeLoadsEarly = 1,
    MergeLoadsLate = 2,
    MergeScatteredLoads = 3,
    ForwardComponents = 4,
    ForwardElementPairs = 5, // together with it: halves of a 64-bit value
    HoistLatency = 6,
    ClusterInstructions = 7,
    SinkPlanes = 8,
    BatchMessages = 9, // together with HoistLatency
    CoalesceCopies = 10,
    // Which copies that concerns. Messages may then share what they were given.
    CoalesceMoves = 11,
    CoalesceTypedMoves = 12,
    CoalesceSplits = 13,
    CoalesceJoins = 14,
    CoalesceMessagesFreely = 15,
    CoalesceHeadersLast = 16,
    CombineConstantOffsetLoads = 17,
    NativeScheduling = 18,
    IntegerWidth = 19,
    IntegerByteRange = 20,
    IntegerWidthWide = 21,
    IntegerWidthHalves = 22,
    IntegerWidthSplits = 23,
    CombineWordPairs = 24,
    TrackRegisterValues = 25,
    LowerInstructions = 26,
    HoistFromLoops = 27,
    Reserved28 = 28,
    ChooseGroupDimension = 29,
    NarrowExecution = 30,
    MarkUniformClasses = 31,
    CombineResourceLoads = 32,
    RotateRegisters = 33,
    FoldConstants = 34,
    FoldShortPixelShaders = 35,
    BalanceBanks = 36,
    Reserved37 = 37,
    ExpandMessagesWithDiscard = 38,
    ExpandMessages = 39,
    UseAccumulator = 40,
    SplitWideInstructions = 41,
    AlignAccesses = 42, // loads and stores
    ReadSharedBlocks = 43,
    ForwardPartialWrites = 44,
    CombineMemoryLoads = 45,
    CombineStridedLoads = 46, // together with ChooseGroupDimension
    CombineMemoryLoadsLate = 47,
    CombineMemoryStores = 48,
    SpillOnce = 49,
    RequestRetries = 50,
    SinkInstructions = 51,
    PropagateMoves = 52,
    FoldCompares = 53,
    PromoteConstants = 54,
    PromoteArithmeticConstants = 55,
    TraceAddCarries = 56,
    CutAtConstantBranches = 57,
    SpillConstants = 58, // finds constants that need no spill
    SchedulePressure = 59,
    TrimUnusedResults = 60,
    RemoveUnreachable = 61,
    MarkPayloadReuse = 62,
    PruneInputChannels = 63,
    PruneInputs = 64,
    PromoteRegisterArrays = 65,
    LinearScan = 66,
    LinearScanSingleBlock = 67, // restrict it
    LinearScanSimd8 = 68,
    CleanUpJumps = 69, // either of these two
    CleanUpJumps70 = 70,
    LegacyMemoryLowering = 71, // that of FamA, on later generations
    FoldFirstRoundFlag = 72,
    PairSimd8Loads = 73,
    PackImmediateMoves = 74,
    FoldRawMoves = 75,
    InterpolateInHalves = 76,
    HalveWideLogic = 77,
    // A SIMD32 kernel is given up when ...
    RejectCostlyLoops = 78,
    RejectManyClusters = 79,
    RejectPressure = 80,
    RejectDenseBlocks = 81,
    // What arithmetic rewrites may ignore, see SIRFolding.
    IgnoreZeroSign = 82,
    IgnoreNonFinite = 83,
    ChangeRounding = 84,
    LinkBlocks = 85,
    AlignLoads = 86,
    AlignStores = 87,
    CoalesceReads = 88,
    AnalyzeRegions = 89,
    ReadCoalescingLimit = 90,      // a number; 0 turns it off
    ConstantPromotionMinimum = 91, // uses that a constant needs
    // Costs of replacing a power.
    PowerBudget = 92,
    SquareRootCost = 93,
    ReciprocalCost = 94,
    FastDivide = 95,
    // Rules of the rewriting pass.
    GatherComponents = 96,
    RecognizePowers = 97,
    UseSampleAsColor = 98,
    SimplifyCompares = 99,
    SimplifyFlagConsumers = 100,
    FactorSharedOperands = 101,
    FactorMultipliers = 102,
    FoldReciprocalRoots = 103,
    FormDivisions = 104,
    SimplifySelects = 105,
    ReassociateMinMax = 106,
    CancelProducts = 107,
    Reserved108 = 108,
    FoldDotProducts = 109,
    Reserved110 = 110,
    FuseMultiplyAdds = 111,
    MergeBitFields = 112,
    FormInterpolations = 113,
    SimplifyInterpolations = 114,
    FoldInterpolationsOfOne = 115,
    FoldBitFieldShifts = 116,
    FoldShiftPairs = 117,
    DistributeShifts = 118,
    MergeAddImmediates = 119,
    FoldMaskedShifts = 120,
    WordPairs = 121, // second switch of CombineWordPairs
    NarrowWideIntegers = 122,
    ForwardIndexedReads = 123,
    FuseZeroCompares = 124,
    ForwardMoveComponents = 125,
    FoldDotProductAdds = 126,
    ForwardExtractedComponents = 127,
    FormFloor = 128,
    Reserved129 = 129,
    ExpandPowers = 130,
    FoldRepeatedAddends = 131,
    MergeComponents = 132,
};
constexpr uint32_t kCompileOptionCount = 133;

struct SCompileOptions
{
    uint32_t values[kCompileOptionCount] = {};

    uint32_t& operator[](CompileOption option) { return values[static_cast<uint32_t>(option)]; }
    uint32_t operator[](CompileOption option) const { return values[static_cast<uint32_t>(option)]; }
};

} // namespace OXA
