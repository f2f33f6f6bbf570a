// Hardware workarounds and product traits: one bit each, set once per compiler from the product
// and its revision, tested wherever an instruction sequence, a limit or a code path depends on it.
#pragma once

#include "client_types.h"

#include <cstdint>

namespace OXA {

constexpr uint32_t kWorkaroundWords = 43;

constexpr uint16_t WorkaroundBit(uint32_t word, uint32_t bit)
{
    return static_cast<uint16_t>(word * 32 + bit);
}

// Each workaround has its word of the table and the bit in it.
enum class Workaround : uint16_t
{
    // Input language and translation to IR
    PowerThroughLogarithm = WorkaroundBit(7, 11),
    NoTexelLoadOffsets = WorkaroundBit(7, 31),
    Dot2AsDot3 = WorkaroundBit(8, 4),
    FractionAbsolute = WorkaroundBit(8, 5),
    FractionBelowOne = WorkaroundBit(8, 6),
    ConstantsThroughSampler = WorkaroundBit(9, 4),
    ArrayIndexAlsoInZ = WorkaroundBit(9, 6), // of addresses of 1-D arrays
    GradientCompareEmulated = WorkaroundBit(10, 0),
    DoubleMathExpanded = WorkaroundBit(11, 19), // division and square root
    MultisampleLayoutsFromFour = WorkaroundBit(22, 20),
    NoMacroDivide = WorkaroundBit(36, 7), // nor macro square root
    NoWideMultiplyModifiers = WorkaroundBit(38, 5),
    UntypedStructuredAccess = WorkaroundBit(40, 24),

    // Stages
    PackedThreadIds = WorkaroundBit(8, 11),
    CentroidFromPayloadSelection = WorkaroundBit(8, 14),
    CallBeforeMainEnd = WorkaroundBit(8, 16),     // in kernels with subroutines
    RotatesStripTriangles = WorkaroundBit(8, 26), // odd ones, in geometry shaders of OpenGL
    RotatesAdjacencyTriangles = WorkaroundBit(8, 27),
    VertexFormatFixUp = WorkaroundBit(8, 30),
    PullsLargePatches = WorkaroundBit(9, 9),         // geometry shaders with five or more points
    SingleAdjacencyPrimitive = WorkaroundBit(9, 10), // geometry dispatch of triangles with adjacency
    SharedMemoryState = WorkaroundBit(9, 30),        // kept alive from the thread's start to its end
    NoRefactoring = WorkaroundBit(9, 31),
    HullInSingleThread = WorkaroundBit(10, 8),
    AdjustsInsideTessFactors = WorkaroundBit(10, 9),
    AdjustsFactorsForPartitioning = WorkaroundBit(10, 10),
    LimitsGeometryConstants = WorkaroundBit(10, 23),
    HeaderForFlatBinding = WorkaroundBit(11, 6),
    NoTwoKernelDomain = WorkaroundBit(11, 23),
    ReportsDomainDispatch = WorkaroundBit(12, 8),
    ClosesOpenStrips = WorkaroundBit(12, 11), // with one more vertex at the geometry thread's end
    CentroidFromPayload = WorkaroundBit(12, 17),
    BindingsBeforeThreadIds = WorkaroundBit(12, 18), // order of the compute payload
    ReportsSampledResources = WorkaroundBit(12, 25),
    ReportsResourceUse = WorkaroundBit(14, 13),
    SingleObjectForPrimitiveId = WorkaroundBit(25, 23), // geometry dispatch
    VertexInputNeverEmpty = WorkaroundBit(36, 20),
    HeaderForDiscard = WorkaroundBit(7, 10),
    HeaderForDualSource = WorkaroundBit(10, 6),

    // Native sequences
    HeaderMaskShift = WorkaroundBit(7, 28), // the pixel mask of the upper channels moves down
    Vec4PayloadZeroFill = WorkaroundBit(8, 20),
    FlagWritesInHalves = WorkaroundBit(8, 31),
    ThreeSourcesInHalves = WorkaroundBit(9, 8),
    BitFieldInsertInHalves = WorkaroundBit(9, 11),
    AccumulatorInHalves = WorkaroundBit(9, 13),
    SwitchAfterFlagCompare = WorkaroundBit(10, 2), // when the compare has no other result
    CompareNeedsDestination = WorkaroundBit(10, 3),
    NopAtGeometryLabel = WorkaroundBit(10, 15),
    FloatToHalfAlign1 = WorkaroundBit(10, 20),
    AccumulatorProductAlign1 = WorkaroundBit(10, 22),
    SwitchAtCall = WorkaroundBit(10, 24),
    CallsEndNativeBlocks = WorkaroundBit(10, 25),
    NopAfterBranchToIndirect = WorkaroundBit(10, 27),
    MixedPackingInHalves = WorkaroundBit(11, 22),
    ImmediateVectorInParts = WorkaroundBit(11, 25), // and 64-bit immediates
    Immediate64InParts = WorkaroundBit(11, 26),
    NoReuseMarkBeforeThreadEnd = WorkaroundBit(11, 27),
    PackedSampleNeedsHeader = WorkaroundBit(11, 31),
    KeepsMaskedSampleChannels = WorkaroundBit(12, 24),
    SendWithConditionSequence = WorkaroundBit(14, 6),
    MarksWritesBeforeThreadEnd = WorkaroundBit(36, 6),
    NoNarrowMultiplyHigh = WorkaroundBit(37, 19),
    FenceReturnsData = WorkaroundBit(37, 20),
    SpacesIndirectReads = WorkaroundBit(37, 23),
    ComputeSampleNeedsHeader = SpacesIndirectReads, // the same chips

    // Passes and compile options
    MaximumKeepsDenormals = WorkaroundBit(4, 6), // and minimum; matters to OpenCL
    SetsMessageExpansion = WorkaroundBit(9, 2),  // compile option 39
    MergesComponentReads = WorkaroundBit(9, 5),
    ForcesMessageExpansion = WorkaroundBit(11, 13),  // compile option 38
    NoSignedHalvesInChoices = WorkaroundBit(11, 20), // in selects, minima and maxima
    NoRoundedHalvesAtSimd16 = WorkaroundBit(11, 28), // side by side, from larger numbers
    OnlyPackedAtSimd16 = WorkaroundBit(12, 4),
    NoHalfSecondImmediate = WorkaroundBit(12, 6),
    NoSelectByZeroCompare = WorkaroundBit(12, 7),
    NoHullGeometryControl12 = WorkaroundBit(12, 23),
    LogarithmOfOneSize = WorkaroundBit(37, 8), // halves don't mix with larger floats
    PowerOfOneSize = WorkaroundBit(37, 9),
    DivisionOfOneSize = WorkaroundBit(37, 10),
    HalfRuleForBlends = WorkaroundBit(37, 11),
    LimitsNestedUnrolling = WorkaroundBit(42, 3),

    // Read by the hardware description only
    NoJoinedGroups = WorkaroundBit(9, 26),
    EightGeometryThreads = WorkaroundBit(14, 3),

    // Known to the code generators, but no product so far has them
    ScratchInKilobytes = WorkaroundBit(6, 2),
    GatherClampsArrayIndex = WorkaroundBit(6, 29),
    EvenConstantRegisters = WorkaroundBit(7, 6),
    HeaderForDepthOutput = WorkaroundBit(7, 9),
    TypedWritesPerLane = WorkaroundBit(7, 25),
    AdjustsAlphaForOpenGL = WorkaroundBit(8, 21),
    BindingsFirstWhenLarge = WorkaroundBit(12, 19),
    BindingsFirstAlways = WorkaroundBit(12, 20),
    NopAfterMath = WorkaroundBit(12, 29),
    MessagesThroughDataCache = WorkaroundBit(19, 22),
    SystemRoutineExtraArea = WorkaroundBit(20, 9),
    TwoSamplesReportFour = WorkaroundBit(22, 19),
    LayoutWithoutSamples = WorkaroundBit(24, 19),
    KeepsHeaderToThreadEnd = WorkaroundBit(25, 25),
};

class WorkaroundTable
{
public:
    bool Has(Workaround flag) const { return TestBit(static_cast<uint32_t>(flag)); }
    bool TestBit(uint32_t bit) const { return (words_[bit / 32] >> (bit % 32) & 1) != 0; }
    void Set(Workaround flag, bool on = true) { SetBit(static_cast<uint32_t>(flag), on); }
    void SetBit(uint32_t bit, bool on)
    {
        const uint32_t mask = 1u << (bit % 32);
        words_[bit / 32] = on ? words_[bit / 32] | mask : words_[bit / 32] & ~mask;
    }
    void SetWordBits(uint32_t word, uint32_t bits) { words_[word] |= bits; }
    friend bool operator==(const WorkaroundTable&, const WorkaroundTable&) = default;

private:
    uint32_t words_[kWorkaroundWords] = {};
};

// Sets what the product and its revision call for in a cleared table. False for a product that
// its render-core family does not have.
bool SetProductWorkarounds(const PLATFORM_STR& platform, uint32_t adapterFeatures, WorkaroundTable& table);

} // namespace OXA
