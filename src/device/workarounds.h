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

// Flag n is bit n % 32 of table word n / 32, also written WA_<word>_<bit>.
enum class Workaround : uint16_t
{
    // Input language and translation to IR
    PowerThroughLogarithm = 235,      // WA_07_11
    NoTexelLoadOffsets = 255,         // WA_07_31
    Dot2AsDot3 = 260,                 // WA_08_04
    FractionAbsolute = 261,           // WA_08_05
    FractionBelowOne = 262,           // WA_08_06
    ConstantsThroughSampler = 292,    // WA_09_04
    ArrayIndexAlsoInZ = 294,          // WA_09_06: of addresses of 1-D arrays
    GradientCompareEmulated = 320,    // WA_10_00
    DoubleMathExpanded = 371,         // WA_11_19: division and square root
    MultisampleLayoutsFromFour = 724, // WA_22_20
    NoMacroDivide = 1159,             // WA_36_07: nor macro square root
    NoWideMultiplyModifiers = 1221,   // WA_38_05
    UntypedStructuredAccess = 1304,   // WA_40_24

    // Stages
    PackedThreadIds = 267,               // WA_08_11
    CentroidFromPayloadSelection = 270,  // WA_08_14
    CallBeforeMainEnd = 272,             // WA_08_16: in kernels with subroutines
    RotatesStripTriangles = 282,         // WA_08_26: odd ones, in geometry shaders of OpenGL
    RotatesAdjacencyTriangles = 283,     // WA_08_27
    VertexFormatFixUp = 286,             // WA_08_30
    PullsLargePatches = 297,             // WA_09_09: geometry shaders with five or more points
    SingleAdjacencyPrimitive = 298,      // WA_09_10: geometry dispatch of triangles with adjacency
    SharedMemoryState = 318,             // WA_09_30: kept alive from the thread's start to its end
    NoRefactoring = 319,                 // WA_09_31
    HullInSingleThread = 328,            // WA_10_08
    AdjustsInsideTessFactors = 329,      // WA_10_09
    AdjustsFactorsForPartitioning = 330, // WA_10_10
    LimitsGeometryConstants = 343,       // WA_10_23
    HeaderForFlatBinding = 358,          // WA_11_06
    NoTwoKernelDomain = 375,             // WA_11_23
    ReportsDomainDispatch = 392,         // WA_12_08
    ClosesOpenStrips = 395,              // WA_12_11: with one more vertex at the geometry thread's end
    CentroidFromPayload = 401,           // WA_12_17
    BindingsBeforeThreadIds = 402,       // WA_12_18: order of the compute payload
    ReportsSampledResources = 409,       // WA_12_25
    ReportsResourceUse = 461,            // WA_14_13
    SingleObjectForPrimitiveId = 823,    // WA_25_23: geometry dispatch
    VertexInputNeverEmpty = 1172,        // WA_36_20
    HeaderForDiscard = 234,              // WA_07_10
    HeaderForDualSource = 326,           // WA_10_06

    // Native sequences
    HeaderMaskShift = 252,             // WA_07_28: the pixel mask of the upper channels moves down
    Vec4PayloadZeroFill = 276,         // WA_08_20
    FlagWritesInHalves = 287,          // WA_08_31
    ThreeSourcesInHalves = 296,        // WA_09_08
    BitFieldInsertInHalves = 299,      // WA_09_11
    AccumulatorInHalves = 301,         // WA_09_13
    SwitchAfterFlagCompare = 322,      // WA_10_02: when the compare has no other result
    CompareNeedsDestination = 323,     // WA_10_03
    NopAtGeometryLabel = 335,          // WA_10_15
    FloatToHalfAlign1 = 340,           // WA_10_20
    AccumulatorProductAlign1 = 342,    // WA_10_22
    SwitchAtCall = 344,                // WA_10_24
    CallsEndNativeBlocks = 345,        // WA_10_25
    NopAfterBranchToIndirect = 347,    // WA_10_27
    MixedPackingInHalves = 374,        // WA_11_22
    ImmediateVectorInParts = 377,      // WA_11_25: and 64-bit immediates
    Immediate64InParts = 378,          // WA_11_26
    NoReuseMarkBeforeThreadEnd = 379,  // WA_11_27
    PackedSampleNeedsHeader = 383,     // WA_11_31
    KeepsMaskedSampleChannels = 408,   // WA_12_24
    SendWithConditionSequence = 454,   // WA_14_06
    MarksWritesBeforeThreadEnd = 1158, // WA_36_06
    NoNarrowMultiplyHigh = 1203,       // WA_37_19
    FenceReturnsData = 1204,           // WA_37_20
    SpacesIndirectReads = 1207,        // WA_37_23
    ComputeSampleNeedsHeader = 1207,   // the same chips

    // Passes and compile options
    MaximumKeepsDenormals = 134,   // WA_04_06: and minimum; matters to OpenCL
    SetsMessageExpansion = 290,    // WA_09_02: compile option 39
    MergesComponentReads = 293,    // WA_09_05
    ForcesMessageExpansion = 365,  // WA_11_13: compile option 38
    NoSignedHalvesInChoices = 372, // WA_11_20: in selects, minima and maxima
    NoRoundedHalvesAtSimd16 = 380, // WA_11_28: side by side, from larger numbers
    OnlyPackedAtSimd16 = 388,      // WA_12_04
    NoHalfSecondImmediate = 390,   // WA_12_06
    NoSelectByZeroCompare = 391,   // WA_12_07
    NoHullGeometryControl12 = 407, // WA_12_23
    LogarithmOfOneSize = 1192,     // WA_37_08: halves don't mix with larger floats
    PowerOfOneSize = 1193,         // WA_37_09
    DivisionOfOneSize = 1194,      // WA_37_10
    HalfRuleForBlends = 1195,      // WA_37_11
    LimitsNestedUnrolling = 1347,  // WA_42_03

    // Read by the hardware description only
    NoJoinedGroups = 314,       // WA_09_26
    EightGeometryThreads = 451, // WA_14_03

    // Known to the code generators, but no product so far has them
    ScratchInKilobytes = 194,       // WA_06_02
    GatherClampsArrayIndex = 221,   // WA_06_29
    EvenConstantRegisters = 230,    // WA_07_06
    HeaderForDepthOutput = 233,     // WA_07_09
    TypedWritesPerLane = 249,       // WA_07_25
    AdjustsAlphaForOpenGL = 277,    // WA_08_21
    BindingsFirstWhenLarge = 403,   // WA_12_19
    BindingsFirstAlways = 404,      // WA_12_20
    NopAfterMath = 413,             // WA_12_29
    MessagesThroughDataCache = 630, // WA_19_22
    SystemRoutineExtraArea = 649,   // WA_20_09
    TwoSamplesReportFour = 723,     // WA_22_19
    LayoutWithoutSamples = 787,     // WA_24_19
    KeepsHeaderToThreadEnd = 825,   // WA_25_25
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
