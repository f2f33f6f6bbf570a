// The switches that steer what is done to a shader's program before it is compiled.
#pragma once

#include <cstdint>

namespace OXA {

// Clients set them by number. Numbers without a name here have no reader, and neither have the reserved ones:
// clients find those switched on.
enum class CompileControl : uint8_t
{
    ScalarizeIndexedTemporaries = 0,
    Reserved1 = 1,
    UnrollLoops = 2,
    Peephole = 3,
    RemoveDecidedBranches = 4,
    FoldConstantSwitches = 5,
    SimplifyEmptyBranches = 6,
    Reserved7 = 7,
    LowerSwitches = 8,
    Reserved9 = 9,
    InlineFunctions = 10,
    ConvertSubroutines = 11,
    PushConstants = 12,
    PushRawLoads = 13, // too
    LowerPrecisionOpcodes = 14,
    PromoteIndexedTemporaries = 15,
    PropagateConstants = 16,
    PropagationCleanUp = 17,
    LowerPrintf = 18,
    LowerExtensions = 19,
    RemoveUnconsumedOutputs = 20,
    MarkOrderedAccesses = 21,
    FoldConstantPointers = 22,
    // Rules of the peephole pass.
    FuseMultiplyAdds = 23,
    MovesToSelect = 24,
    DecideConditionalMoves = 25,
    MergeStructuredLoads = 26,
    MergeExponents = 27,
    SelectToMinMax = 28,
    DiscardUnderIf = 29,
    BreakUnderIf = 30,
    ContinueBeforeBreak = 31,
    MoveToMinMax = 32,
    KeepMovesAtReturns = 33,
    // Numbers.
    UnrollLimit = 34, // instructions of an unrolled loop
    PushedRegisterPairs = 35,
    PartialUnrollFactor = 36,
    LowerIndexedResources = 37,
    PredicationLimit = 38, // instructions of a branch that become predicated; 0 turns it off
};
constexpr uint32_t kCompileControlCount = 39;

struct SCompileControls
{
    uint32_t values[kCompileControlCount] = {};

    uint32_t& operator[](CompileControl control) { return values[static_cast<uint32_t>(control)]; }
    uint32_t operator[](CompileControl control) const { return values[static_cast<uint32_t>(control)]; }
};

} // namespace OXA
