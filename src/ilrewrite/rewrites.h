// What the compiler does to a shader's program before any stage translates it. The order stands in
// preparation.cpp; all of them need the main program cut into functions.
#pragma once

#include "client_types.h"
#include "il/program.h"
#include "support/status.h"

#include <cstdint>

namespace OXA {

struct SCompileControls;
struct SShaderILState;
struct SShaderInputDescriptor;
struct SPixelProperties;

// Fills CShaderILFunction::Calls. A step that changes calls runs it again.
ErrorCode BuildCallGraph(SShaderILState& program);

// Leaves only indices that stages read: no constant buffer has one.
bool HasIndexToLoad(const CShaderInstruction& il);
ErrorCode LoadIndices(SShaderILState& program);

// Computes with integers of 8 and 16 bits in 32.
ErrorCode LowerNarrowIntegers(SShaderILState& program);

// OpenCL: halves that pointers lead to become floats when they are loaded, and halves again when stored, or
// when the program takes their bits.
ErrorCode ConvertHalfAccesses(SShaderILState& program);

// OpenCL, in front of that: labels get the size of what chooses them.
ErrorCode FitShortIntegers(SShaderILState& program);
// Behind that: operations that mind the bits above short integers read the number alone.
ErrorCode ReadShortIntegers(SShaderILState& program);

// Copies keep all bits of what may be an integer, though the program says that 16 will do: only floats have a
// smaller form.
ErrorCode WidenCopiedIntegers(SShaderILState& program);

// Writes out operations on 64-bit floats that the hardware does not have. Some has square roots.
ErrorCode ExpandDoubles(SShaderILState& program, bool hasRoots);

// Leaves no branches, loops and returns from within to functions that jump between labels: only jumps.
ErrorCode ConvertConstructsToJumps(SShaderILState& program);

// Puts calls under a condition into blocks of their own.
ErrorCode LowerConditionalCalls(SShaderILState& program);

// Puts what an OpenGL hull program writes for its patch under a predicate into blocks of its own.
ErrorCode LowerPredicatedPatchWrites(SShaderILState& program);

// Leaves each function one return, at its end.
ErrorCode StructureReturns(SShaderILState& program);

// Leaves fewer copies of the bodies that interface calls may reach. Fails where they would still have more
// instructions than this.
constexpr uint32_t kMostCopiedInstructions = 1 << 22;
ErrorCode SimplifyInterfaceCalls(SShaderILState& program);

// Calls that lead too deep are passed over when the program runs.
ErrorCode GuardCallDepth(SShaderILState& program);

// Puts functions in the place of their calls. Programs that would grow beyond all bounds keep some.
enum class ILInlining : uint8_t
{
    All,      // fails for programs that call in cycles
    Safe,     // what is on no cycle
    Budgeted, // what has one caller, and what doesn't make the program much longer
};
ErrorCode InlineFunctions(SShaderILState& program, ILInlining inlining);
ErrorCode FindWhetherInlinedIsLarge(SShaderILState& program, bool& isLarge);

// Lets every continue of a repeat loop ask the loop's condition.
ErrorCode ConvertRepeatLoops(SShaderILState& program);

// Puts copies of their bodies in the place of loops, once each round. What loops within loops become shows
// when it is done again.
struct SUnrollLimits
{
    uint32_t loop = 0;          // instructions that one may add
    uint32_t function = 0;      // that a function may have
    uint32_t partialFactor = 1; // rounds in one, of loops that stay
    bool avoidsDeepNests = false;
    bool roundsHalves = false; // the chip computes with them, and the program counts on it
};
ErrorCode UnrollLoops(SShaderILState& program, const SUnrollLimits& limits, bool& changed);

// Turns switches into branches.
ErrorCode LowerSwitches(SShaderILState& program);

// For generations that only leave loops whose end is near: cuts long ones into sections of so many
// instructions, once.
ErrorCode DivideLongLoops(SShaderILState& program, uint32_t section, bool& changed);
// Whether a loop surely needs that when branches reach so many instructions of the kernel.
ErrorCode FindLoopsBeyond(SShaderILState& program, uint32_t reach, bool& hasOne);

// Replaces short sequences of instructions by shorter ones. `isPrecise` keeps all rounding as it is.
ErrorCode PeepholeOptimizeIL(SShaderILState& program, const SCompileControls& controls, bool isPrecise);

// Programs of functions, in their order, that constants went through: nothing more is to be found in them.
// Rewrites put a new program in the place of the old one. Those that change values in place clear this.
using SettledPrograms = Array<RefPtr<CShaderInstructionList>>;

// Computes what is known before the program runs. `replaceReads` also puts constants in the place of
// temporaries that hold them.
ErrorCode PropagateILConstants(SShaderILState& program, bool replaceReads, bool& changed,
                               SettledPrograms* settled = nullptr);

// Hull: what holds the number of the control point is read from the register that has it.
ErrorCode PropagateControlPointNumber(SShaderILState& program);

// Drops branches that never run, and ifs that always do. The conditions around them and in front of them
// tell; the first makes constants of those.
ErrorCode DecideILConditions(SShaderILState& program, SettledPrograms* settled);
ErrorCode RemoveDecidedBranches(SShaderILState& program, bool& changed, SettledPrograms* settled = nullptr);

// Leaves of a switch on a constant what it chooses, and makes an if of one with a single case.
ErrorCode FoldConstantSwitches(SShaderILState& program);

// Drops ifs around nothing.
ErrorCode SimplifyEmptyBranches(SShaderILState& program);

// Reads constant buffers where pointers, or loads of raw memory, lead to a known place in them.
ErrorCode FoldConstantPointers(SShaderILState& program);
ErrorCode FoldConstantLoads(SShaderILState& program);

// Lets the constants that the program reads most reach it in registers.
struct SPushLimits
{
    uint32_t registers = 0;     // of four channels, that they may take
    uint32_t lastRegister = 62; // that there is
    uint32_t rows = 256;        // of a buffer, from which they come
};
ErrorCode PushConstants(SShaderILState& program, const SPushLimits& limits);

// Gives each element of an array a register of its own when no index is chosen at run time.
ErrorCode ScalarizeConstantIndexedTemps(SShaderILState& program);

// Narrows what the client declared as indexed to what the program indexes.
ErrorCode RefineIndexedRegisters(SShaderILState& program, bool hasOutputs);

// Runs branches of up to so many instructions under predicates, where the program has none of its own.
ErrorCode PredicateShortIfs(SShaderILState& program, uint32_t limit);

// Carries out the requests that a program writes into the compiler's own UAV. Only pixel shaders have
// properties.
ErrorCode LowerShaderExtensions(SShaderILState& program, SPixelProperties* pixel);
// Whether the program may have such requests.
bool HasExtensionView(const SShaderILState& program);

// Direct3D 12: reads 0 beyond the constants that a thread has in registers, or of the program's own, and lets
// an index choose among the first.
ErrorCode CheckPipelineConstants(SShaderILState& program, const SShaderInputDescriptor& bindings);

// Drops the work for outputs without a reader.
ErrorCode RemoveUnconsumedOutputs(SShaderILState& program);
// What the driver knows about them: a bit for each register that has an entry in `channels`, which names
// the channels that are read. Without a call, and for the first constant, all are.
constexpr uint32_t kAllOutputsConsumed = 0xFFFFFFFF;
void SetConsumedOutputs(SShaderILState& program, uint32_t registers, const uint32_t* channels);

} // namespace OXA
