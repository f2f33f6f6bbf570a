// The way of a shader's program from what its front end wrote to what its stage translates.
#include "device/compiler.h"
#include "device/products.h"
#include "il/declarations_indexed_temp.h"
#include "il/gather_list.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/ordered_accesses.h"
#include "ilrewrite/printf.h"
#include "ilrewrite/program_structure.h"
#include "ilrewrite/resource_index_lowering.h"
#include "ilrewrite/rewrites.h"
#include "ilrewrite/small_arrays.h"
#include "shader/compute_shader.h"
#include "shader/pixel_shader.h"
#include "support/float_mode.h"

#include <algorithm>
#include <optional>

namespace OXA {
namespace {

using Control = CompileControl;

struct IndexedArray
{
    uint32_t number, size;
};

struct Preparation
{
    const CShaderCompiler& compiler;
    CShader& shader;
    SShaderILState& program;
    uint32_t found = 0;   // a bit for each Occurrence
    bool changed = false; // by the last propagation of constants
    SettledPrograms settled = {};
    Array<IndexedArray> arrays = {}; // as the client declared them, once rewrites begin to change them

    bool IsClient(std::initializer_list<COMPILER_CLIENT_TYPE> clients) const
    {
        return std::ranges::find(clients, compiler.client) != clients.end();
    }
    bool IsFrom(Generation generation) const { return GenerationOf(compiler.platform) >= generation; }
};

using enum COMPILER_CLIENT_TYPE;

// --- What rewrites look for. One that finds nothing in the program need not walk through it.

enum class Occurrence : uint8_t
{
    Any, // runs for every program
    IndexToLoad,
    Jump,
    ConditionalCall,
    Return,
    Call,
    InterfaceCall,
    Loop,
    RepeatLoop,
    Branch, // of any sort
    Switch,
    Printf,
    ShortIf, // that could become predicated instructions
};
constexpr uint32_t BitOf(Occurrence occurrence) { return 1u << static_cast<uint32_t>(occurrence); }

template <class... Occurrences>
constexpr uint32_t BitsOf(Occurrences... occurrences)
{
    return (0 | ... | BitOf(occurrences));
}

uint32_t FindIn(ILOpcode opcode)
{
    using enum Occurrence;
    switch (opcode) {
    case ILOpcode::JumpTarget:
        return BitsOf(Jump);
    case ILOpcode::CallConditional: // becomes a call in a block
        return BitsOf(ConditionalCall, Call, Branch);
    case ILOpcode::Label:
    case ILOpcode::Return:
    case ILOpcode::ReturnConditional:
    case ILOpcode::InterfaceBodyLabel:
    case ILOpcode::InterfaceBodyReturn:
    case ILOpcode::InterfaceBodyReturnConditional:
        return BitsOf(Return);
    case ILOpcode::Call:
        return BitsOf(Call);
    case ILOpcode::InterfaceCall:
        return BitsOf(InterfaceCall);
    case ILOpcode::Loop:
    case ILOpcode::CountedLoop:
        return BitsOf(Loop, Branch);
    case ILOpcode::Switch:
        return BitsOf(Switch, Branch);
    case ILOpcode::IfCompareFloat:
    case ILOpcode::IfCompareInt:
    case ILOpcode::IfCompareUInt:
    case ILOpcode::If:
    case ILOpcode::WhileLoop:
        return BitsOf(Branch);
    case ILOpcode::RepeatLoop:
    case ILOpcode::EndRepeatLoop:
        return BitsOf(RepeatLoop, Branch);
    case ILOpcode::Printf:
        return BitsOf(Printf);
    default:
        return 0;
    }
}

ErrorCode FindOccurrences(Preparation& p)
{
    p.found = BitOf(Occurrence::Any);
    return ForEachFunction(p.program, [&](CShaderILFunction& function) {
        return ForEachInstruction(function, [&](const CShaderInstruction& il) {
            const ILOpcode opcode = il.GetHeader().opcode;
            p.found |= FindIn(opcode);
            if (opcode == ILOpcode::If && il.GetHeader().comparison == ILComparison::None &&
                il.GetSourceRegister(0).kind == ILRegister::Temporary && !p.program.use.usesPredicates)
                p.found |= BitOf(Occurrence::ShortIf);
            if (HasIndexToLoad(il))
                p.found |= BitOf(Occurrence::IndexToLoad);
            return ErrorCode::Success;
        });
    });
}

// --- Steps

ErrorCode NumberInstructions(Preparation& p)
{
    return p.shader.HasDebugLocations() ? FillILInstructionIndices(p.program) : ErrorCode::Success;
}

ErrorCode InsertCounters(Preparation& p)
{
    const bool isWanted = p.shader.profiling.mode != ProfilingMode::None && p.IsClient({OpenCL});
    return isWanted ? p.shader.InsertInstrumentationMarkers() : ErrorCode::Success;
}

ErrorCode AnalyzeProgram(Preparation& p)
{
    const ErrorCode status = p.shader.PrepareStage();
    const bool readsFormats = p.IsClient({Direct3D10, OpenGL}) && p.shader.stage != SHADER_TYPE::Hull &&
                              !p.IsFrom(Generation::FamD);
    return Ok(status) && readsFormats ? p.shader.FindUavSubstitutes() : status;
}

// Drivers recognise two geometry programs, which have these lengths, by their hash.
ErrorCode HashKnownPrograms(Preparation& p)
{
    const uint32_t length = p.program.mainProgram->GetInstructionCount();
    if (p.IsClient({Direct3D10, Direct3D12}) && p.shader.stage == SHADER_TYPE::Geometry &&
        (length == 284 || length == 91))
        p.shader.hashCode = p.program.mainProgram->HashCode();
    return ErrorCode::Success;
}

// Only some chips compute with less precision than the program could ask for.
ErrorCode SettlePrecision(Preparation& p)
{
    if (!p.IsClient({OpenCL}) && !p.IsFrom(Generation::FamC))
        return p.program.ResetPrecision();
    const bool hasHalfRate =
        HasPackedHalves(p.compiler.platform) || p.compiler.platform.renderCore == RenderCoreFamily::Next;
    return hasHalfRate && p.IsClient({Direct3D10, Direct3D12}) ? p.program.ApplyPartialPrecision()
                                                               : ErrorCode::Success;
}

ErrorCode ExpandWideOperations(Preparation& p)
{
    const bool hasRoots = p.IsFrom(Generation::FamC) && !p.compiler.flags.Has(Workaround::DoubleMathExpanded);
    return p.program.use.needsDoubleExpansion ? ExpandDoubles(p.program, hasRoots) : ErrorCode::Success;
}

ErrorCode LowerNarrowOperations(Preparation& p)
{
    return p.program.use.usesNarrowData ? LowerNarrowIntegers(p.program) : ErrorCode::Success;
}

ErrorCode ConvertHalves(Preparation& p)
{
    if (!p.program.use.usesPrecision || p.IsClient({Direct3D9})) // which has floats only
        return ErrorCode::Success;
    if (!p.IsClient({OpenCL}))
        return WidenCopiedIntegers(p.program);
    ErrorCode status = FitShortIntegers(p.program);
    if (Ok(status))
        status = ConvertHalfAccesses(p.program);
    return Ok(status) ? ReadShortIntegers(p.program) : status;
}

ErrorCode LowerExtensions(Preparation& p)
{
    const auto* const shader = dynamic_cast<const CPixelShader*>(&p.shader);
    SPixelProperties* const pixel = shader ? shader->properties.Get() : nullptr;
    const ErrorCode status = LowerShaderExtensions(p.program, pixel);
    if (!Ok(status) || !pixel || !pixel->pairing.makesRequests)
        return status;
    pixel->use = {}; // requests looked like writes to memory
    return ForEachFunction(p.program, [&](CShaderILFunction& function) {
        return ForEachInstruction(function, [&](const CShaderInstruction& il) {
            p.shader.RecordInstructionUsage(il);
            return ErrorCode::Success;
        });
    });
}

ErrorCode ConvertConstructs(Preparation& p)
{
    const ErrorCode status = ConvertConstructsToJumps(p.program);
    return Ok(status) ? FindOccurrences(p) : status;
}

ErrorCode BranchToPatchWrites(Preparation& p)
{
    return p.IsClient({OpenGL}) && p.shader.stage == SHADER_TYPE::Hull ? LowerPredicatedPatchWrites(p.program)
                                                                       : ErrorCode::Success;
}

ErrorCode RemoveOutputs(Preparation& p)
{
    const ErrorCode status = RemoveUnconsumedOutputs(p.program);
    if (Ok(status))
        p.program.PruneOutputs();
    return status;
}

ErrorCode ShortenSequences(Preparation& p)
{
    return PeepholeOptimizeIL(p.program, p.shader.controls, p.shader.needsPrecise);
}

ErrorCode PropagateConstants(Preparation& p)
{
    return PropagateILConstants(p.program, p.shader.controls[Control::PropagationCleanUp] != 0, p.changed,
                                &p.settled);
}

// How much, the client's drivers count on. OpenCL keeps its calls, and large programs also their loops.
ErrorCode Inline(Preparation& p)
{
    if (p.IsClient({OpenCL})) {
        bool isLarge = false;
        const ErrorCode status = FindWhetherInlinedIsLarge(p.program, isLarge);
        if (isLarge)
            p.shader.controls[Control::UnrollLimit] = 32;
        return status;
    }
    return InlineFunctions(p.program, p.IsClient({OpenGL})       ? ILInlining::Safe
                                      : p.IsClient({Direct3D10}) ? ILInlining::Budgeted
                                                                 : ILInlining::All);
}

SUnrollLimits UnrollLimitsOf(const Preparation& p)
{
    const bool isWide = p.shader.stage == SHADER_TYPE::Pixel || p.shader.stage == SHADER_TYPE::Compute;
    return {.loop = p.shader.controls[Control::UnrollLimit],
            .function = p.compiler.hardware.unrollBudget / (isWide ? 36 : 12),
            .avoidsDeepNests = p.compiler.flags.Has(Workaround::LimitsNestedUnrolling),
            .roundsHalves = p.IsClient({OpenCL}) && p.IsFrom(Generation::FamC)};
}

// Loops around unrolled ones may tell their rounds then.
ErrorCode Unroll(Preparation& p)
{
    constexpr uint32_t kMostRounds = 5;
    const SUnrollLimits limits = UnrollLimitsOf(p);
    ErrorCode status = ErrorCode::Success;
    bool changed = true;
    for (uint32_t round = 0; round < kMostRounds && changed && Ok(status); ++round) {
        status = UnrollLoops(p.program, limits, changed);
        if (Ok(status) && changed && p.shader.controls[Control::PropagateConstants])
            status = PropagateConstants(p);
    }
    return status;
}

// Of the loops that are left.
ErrorCode UnrollPartly(Preparation& p)
{
    SUnrollLimits limits = UnrollLimitsOf(p);
    limits.partialFactor = p.shader.controls[Control::PartialUnrollFactor];
    return limits.partialFactor >= 2 ? UnrollLoops(p.program, limits, p.changed) : ErrorCode::Success;
}

// What a dropped branch did no longer hides what is known in front of it.
ErrorCode RemoveBranches(Preparation& p)
{
    constexpr uint32_t kMostRounds = 8;
    ErrorCode status = ErrorCode::Success;
    for (uint32_t round = 0; round == 0 || (round < kMostRounds && Ok(status) && p.changed); ++round) {
        status = RemoveDecidedBranches(p.program, p.changed, &p.settled);
        if (Ok(status) && p.changed && p.shader.controls[Control::PropagateConstants])
            status = PropagateConstants(p);
    }
    return status;
}

ErrorCode MarkOrderedAccesses(Preparation& p)
{
    const bool isPixel = p.shader.stage == SHADER_TYPE::Pixel;
    ErrorCode status = ErrorCode::Success;
    if (isPixel && p.shader.controls[Control::MarkOrderedAccesses])
        status = MarkAccessesAfterOrderingBegin(p.program);
    if (isPixel && p.IsClient({Direct3D10, Direct3D12}) && Ok(status))
        status = MarkRasterizerOrderedAccesses(p.program);
    return status;
}

ErrorCode ScalarizeArrays(Preparation& p)
{
    if (!p.program.use.indexesTemporaries && !p.program.use.offsetsTemporaries)
        return ErrorCode::Success;
    p.settled.Clear();
    const CShaderIndexedTempDecl& declared = *p.program.indexedTemporaries;
    ErrorCode status = ErrorCode::Success;
    for (uint32_t array = 0; array <= declared.GetMaxNumber(); ++array)
        if (declared.IsDeclared(array))
            Merge(status, p.arrays.PushBack({array, declared.GetArraySize(array)}));
    return Ok(status) ? ScalarizeConstantIndexedTemps(p.program) : status;
}

ErrorCode LowerIndices(Preparation& p)
{
    // Only this version has arrays of resources.
    return p.shader.version == SHADER_VERSION_TYPE::V5
               ? LowerResourceIndices(p.program, p.shader.bindings, p.shader.stage)
               : ErrorCode::Success;
}

ErrorCode CheckConstants(Preparation& p) { return CheckPipelineConstants(p.program, p.shader.bindings); }

ErrorCode RefineIndices(Preparation& p)
{
    return RefineIndexedRegisters(p.program, p.shader.stage != SHADER_TYPE::Compute);
}

ErrorCode PromoteArrays(Preparation& p)
{
    PromoteIndexedTempArrays(p.compiler, p.shader);
    return ErrorCode::Success;
}

ErrorCode Predicate(Preparation& p)
{
    return PredicateShortIfs(p.program, p.shader.controls[Control::PredicationLimit]);
}

ErrorCode LowerPrints(Preparation& p)
{
    return p.shader.stage == SHADER_TYPE::Compute ? LowerPrintf(static_cast<CComputeShader&>(p.shader))
                                                  : Refused();
}

// Indices of a thread's own outputs have to name the number itself.
ErrorCode FollowControlPoint(Preparation& p)
{
    return p.IsClient({OpenGL}) && p.shader.stage == SHADER_TYPE::Hull
               ? PropagateControlPointNumber(p.program)
               : ErrorCode::Success;
}

uint32_t LastPushedRegister(const Preparation& p)
{
    return p.program.version == SHADER_VERSION_TYPE::V0 ? 31 : p.IsClient({OpenCL}) ? 95 : 62;
}

ErrorCode Push(Preparation& p)
{
    if (!p.shader.CheckStageLimits())
        return ErrorCode::Success;
    const uint32_t most = 2 * p.shader.controls[Control::PushedRegisterPairs];
    // Other programs of the kernel may have some already.
    const auto taken = static_cast<uint32_t>(
        std::ranges::count_if(p.program.pushedConstants.Registers(), &SPushedRegister::isUsed));
    return PushConstants(p.program, {.registers = most - std::min(most, taken),
                                     .lastRegister = LastPushedRegister(p),
                                     .rows = p.IsClient({Direct3D9}) ? 2 * kGatheredRows : kGatheredRows});
}

using Action = ErrorCode (*)(Preparation&);

struct Step
{
    const char* name;
    Action run;
    std::optional<Control> control = {};
    uint32_t occurrences = BitOf(Occurrence::Any); // one of them is enough
};

// A rewrite that needs nothing but the program.
template <ErrorCode (*rewrite)(SShaderILState&)>
ErrorCode Run(Preparation& p)
{
    return rewrite(p.program);
}

constexpr uint32_t kAnyCall =
    BitsOf(Occurrence::Call, Occurrence::InterfaceCall, Occurrence::ConditionalCall);

// The order matters: each step counts on what those before it leave.
// clang-format off
constexpr Step kSteps[] = {
    // The main program, as its front end wrote it
    {"numbers of instructions",  NumberInstructions},
    {"counters",                 InsertCounters},
    {"analysis",                 AnalyzeProgram},
    {"known programs",           HashKnownPrograms},
    {"precision",                SettlePrecision},
    {"uses of inputs",           [](Preparation& p) { return p.program.RecordInputUses(); }},

    // Its functions
    {"functions",                [](Preparation& p) { return SplitFunctions(p.shader); }},
    {"64-bit operations",        ExpandWideOperations},
    {"halves",                   ConvertHalves},
    {"8 and 16 bits",            LowerNarrowOperations, Control::LowerPrecisionOpcodes},
    {"call graph",               Run<BuildCallGraph>},
    {"extensions",               LowerExtensions, Control::LowerExtensions},
    {"unread outputs",           RemoveOutputs, Control::RemoveUnconsumedOutputs},
    {"writes for a patch",       BranchToPatchWrites},
    {"occurrences",              FindOccurrences},
    {"jumps",                    ConvertConstructs, {}, BitOf(Occurrence::Jump)},
    {"indices",                  Run<LoadIndices>, {}, BitOf(Occurrence::IndexToLoad)},

    // Calls
    {"conditional calls",        Run<LowerConditionalCalls>, {}, BitOf(Occurrence::ConditionalCall)},
    {"returns",                  Run<StructureReturns>, {}, BitOf(Occurrence::Return)},
    {"interface calls",          Run<SimplifyInterfaceCalls>, {}, BitOf(Occurrence::InterfaceCall)},
    {"call depth",               Run<GuardCallDepth>, {}, kAnyCall},
    {"inlining",                 Inline, Control::InlineFunctions, kAnyCall},
    {"subroutines",              Run<ConvertSubroutines>, Control::ConvertSubroutines, BitOf(Occurrence::Call)},
    {"call graph",               Run<BuildCallGraph>, Control::ConvertSubroutines, BitOf(Occurrence::Call)},
    {"short sequences",          ShortenSequences, Control::Peephole},
    {"constant pointers",        Run<FoldConstantPointers>, Control::FoldConstantPointers},
    {"constants",                PropagateConstants, Control::PropagateConstants},

    // Loops, arrays and branches
    {"repeat loops",             Run<ConvertRepeatLoops>, {}, BitOf(Occurrence::RepeatLoop)},
    {"loop unrolling",           Unroll, Control::UnrollLoops, BitOf(Occurrence::Loop)},
    {"ordered accesses",         MarkOrderedAccesses},
    {"arrays without an index",  ScalarizeArrays, Control::ScalarizeIndexedTemporaries},
    {"indexed registers",        RefineIndices},
    {"small arrays",             PromoteArrays, Control::PromoteIndexedTemporaries},
    {"indices of resources",     LowerIndices, Control::LowerIndexedResources},
    {"constants of pipelines",   CheckConstants},
    {"decided branches",         RemoveBranches, Control::RemoveDecidedBranches, BitOf(Occurrence::Branch)},
    {"constant switches",        Run<FoldConstantSwitches>, Control::FoldConstantSwitches, BitOf(Occurrence::Switch)},
    {"decided branches, again",  RemoveBranches, Control::RemoveDecidedBranches, BitOf(Occurrence::Switch)},
    {"empty branches",           Run<SimplifyEmptyBranches>, Control::SimplifyEmptyBranches, BitOf(Occurrence::Branch)},

    // What stages don't translate
    {"predication",              Predicate, Control::PredicationLimit, BitOf(Occurrence::ShortIf)},
    {"switches",                 Run<LowerSwitches>, Control::LowerSwitches, BitOf(Occurrence::Switch)},
    {"printf",                   LowerPrints, Control::LowerPrintf, BitOf(Occurrence::Printf)},
    {"constants",                PropagateConstants, Control::PropagateConstants},
    {"control point's number",   FollowControlPoint},
    {"loop unrolling, again",    Unroll, Control::UnrollLoops, BitOf(Occurrence::Loop)},
    {"partial unrolling",        UnrollPartly, Control::UnrollLoops, BitOf(Occurrence::Loop)},
    {"raw loads of constants",   Run<FoldConstantLoads>, Control::PushRawLoads},
    {"constants to push",        Push, Control::PushConstants},
    // Some lost their last call with a branch. One that goes on calling itself has no arguments from outside then.
    {"functions without callers", Run<BuildCallGraph>, {}, kAnyCall},
    {"declarations",             [](Preparation& p) { return p.shader.PackDeclarations(); }},
};
// clang-format on

// The next attempt begins with the main program, for others may be rewritten by half, and with the arrays
// that the client declared. It may be for another GPU, which keeps other arrays in registers.
void StartOver(Preparation& p)
{
    for (RefPtr<CShaderILFunctionList>& list : p.program.functions)
        list.Reset();
    for (const IndexedArray& array : p.arrays) {
        p.program.indexedTemporaries->Declare(array.number);
        p.program.indexedTemporaries->SetArraySize(array.number, array.size);
    }
}

} // namespace

ErrorCode CShaderCompiler::PrepareShader(CShader& shader) const
{
    SShaderILState& program = *shader.program;
    if (program.isPacked || program.mainProgram->GetInstructionCount() == 0)
        return ErrorCode::Success;
    const StandardFloats floats; // some front ends prepare a program before its compile
    shader.FillControls();
    Preparation preparation{*this, shader, program};
    preparation.found = BitOf(Occurrence::Any);
    for (const Step& step : kSteps) {
        if ((step.control && !shader.controls[*step.control]) || !(preparation.found & step.occurrences))
            continue;
        if (const ErrorCode status = step.run(preparation); !Ok(status)) {
            StartOver(preparation);
            return status;
        }
    }
    return ErrorCode::Success;
}

} // namespace OXA
