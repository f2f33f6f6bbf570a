// The way of a shader's program from what its front end wrote to what its stage translates.
#include "device/compiler.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/ordered_accesses.h"
#include "ilrewrite/program_structure.h"
#include "ilrewrite/register_budgets.h"
#include "ilrewrite/resource_index_lowering.h"
#include "ilrewrite/rewrites.h"
#include "shader/shader.h"

#include <algorithm>
#include <optional>

namespace OXA {
namespace {

using Control = CompileControl;

struct Preparation
{
    const CShaderCompiler& compiler;
    CShader& shader;
    SShaderILState& program;
    uint32_t found = 0;   // a bit for each Occurrence
    bool changed = false; // by the last propagation of constants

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
    ConditionalCall,
    Return,
    Call,
    InterfaceCall,
    Loop,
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
    case ILOpcode::CallConditional:
        return BitsOf(ConditionalCall);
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
    case ILOpcode::RepeatLoop:
    case ILOpcode::EndRepeatLoop:
        return BitsOf(Branch);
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
            if (opcode == ILOpcode::If && il.GetSourceRegister(0).kind == ILRegister::Temporary &&
                !p.program.use.usesPredicates)
                p.found |= BitOf(Occurrence::ShortIf);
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
    return Ok(status) && readsFormats ? p.shader.BuildEntryTable() : status;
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
    const bool hasHalfRate = p.compiler.platform.product == ProductFamily::TUL ||
                             p.IsFrom(Generation::FamD) ||
                             p.compiler.platform.renderCore == RenderCoreFamily::Next;
    return hasHalfRate && p.IsClient({Direct3D10, Direct3D12}) ? p.program.ApplyPartialPrecision()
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
    return PropagateILConstants(p.program, p.shader.controls[Control::PropagationCleanUp] != 0, p.changed);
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

ErrorCode LowerIndices(Preparation& p)
{
    // Only this version has arrays of resources.
    return p.shader.version == SHADER_VERSION_TYPE::V5
               ? LowerResourceIndices(p.program, p.shader.bindings, p.shader.stage)
               : ErrorCode::Success;
}

ErrorCode PromoteArrays(Preparation& p)
{
    PromoteIndexedTempArrays(p.compiler, p.shader);
    return ErrorCode::Success;
}

ErrorCode CountPushedRegisters(Preparation& p)
{
    const CShaderFiniteDecl& constants = *p.program.constantRegisters;
    if (p.shader.CheckStageLimits())
        p.shader.pushedRegisters = constants.GetCount() ? constants.GetMaxNumber() + 1 : 0;
    return ErrorCode::Success;
}

struct Step
{
    ErrorCode (*run)(Preparation& p); // kLater: what stage translators get is then longer, or refused
    std::optional<Control> control = {};
    uint32_t occurrences = BitOf(Occurrence::Any); // one of them is enough
};
constexpr ErrorCode (*kLater)(Preparation&) = nullptr;

constexpr uint32_t kAnyCall =
    BitsOf(Occurrence::Call, Occurrence::ConditionalCall, Occurrence::InterfaceCall);

// The order matters: each step counts on what those before it leave.
constexpr Step kSteps[] = {
    // The main program, as its front end wrote it
    {NumberInstructions},
    {InsertCounters},
    {AnalyzeProgram},
    {HashKnownPrograms},
    {SettlePrecision},
    {[](Preparation& p) { return p.program.RecordInputUses(); }},
    {kLater /* double expansion */},
    {kLater /* precision opcodes */, Control::LowerPrecisionOpcodes},

    // Its functions
    {[](Preparation& p) { return SplitFunctions(p.shader); }},
    {[](Preparation& p) { return BuildCallGraph(p.program); }},
    {[](Preparation& p) { return LowerShaderExtensions(p.program, p.shader.stage); },
     Control::LowerExtensions},
    {RemoveOutputs, Control::RemoveUnconsumedOutputs},
    {FindOccurrences},

    // Calls
    {kLater /* conditional calls */, {}, BitOf(Occurrence::ConditionalCall)},
    {[](Preparation& p) { return StructureReturns(p.program); }, {}, BitOf(Occurrence::Return)},
    {kLater /* call depth */, {}, BitsOf(Occurrence::Call, Occurrence::InterfaceCall)},
    {kLater /* interface calls */, {}, BitsOf(Occurrence::Call, Occurrence::InterfaceCall)},
    {kLater /* inlining */, Control::InlineFunctions, kAnyCall},
    {[](Preparation& p) { return ConvertSubroutines(p.program); }, Control::ConvertSubroutines,
     BitOf(Occurrence::Call)},
    {[](Preparation& p) { return BuildCallGraph(p.program); }, Control::ConvertSubroutines,
     BitOf(Occurrence::Call)},
    {ShortenSequences, Control::Peephole},
    {kLater /* constant pointers */, Control::FoldConstantPointers},
    {PropagateConstants, Control::PropagateConstants},

    // Loops, arrays and branches
    {[](Preparation& p) { return ConvertRepeatLoops(p.program); }, {}, BitOf(Occurrence::Branch)},
    {kLater /* loop unrolling */, Control::UnrollLoops, BitOf(Occurrence::Loop)},
    {MarkOrderedAccesses},
    {[](Preparation& p) { return ScalarizeConstantIndexedTemps(p.program); },
     Control::ScalarizeIndexedTemporaries},
    {[](Preparation& p) {
        return RefineIndexedRegisters(p.program, p.shader.stage != SHADER_TYPE::Compute);
    }},
    {PromoteArrays, Control::PromoteIndexedTemporaries},
    {LowerIndices, Control::LowerIndexedResources},
    {kLater /* decided branches */, Control::RemoveDecidedBranches, BitOf(Occurrence::Branch)},
    {kLater /* constant switches */, Control::FoldConstantSwitches, BitOf(Occurrence::Switch)},
    {kLater /* empty branches */, Control::SimplifyEmptyBranches, BitOf(Occurrence::Branch)},

    // What stages don't translate
    {kLater /* predication */, Control::PredicationLimit, BitOf(Occurrence::ShortIf)},
    {[](Preparation& p) { return LowerSwitches(p.program); }, Control::LowerSwitches,
     BitOf(Occurrence::Switch)},
    {kLater /* printf */, Control::LowerPrintf, BitOf(Occurrence::Printf)},
    {PropagateConstants, Control::PropagateConstants},
    {kLater /* loop unrolling, again */, Control::UnrollLoops, BitOf(Occurrence::Loop)},
    {kLater /* constants to push */, Control::PushConstants},
    {CountPushedRegisters, Control::PushConstants},
    {[](Preparation& p) { return p.shader.PackDeclarations(); }},
};

} // namespace

ErrorCode CShaderCompiler::PrepareShader(CShader& shader) const
{
    SShaderILState& program = *shader.program;
    if (program.isPacked || program.mainProgram->GetInstructionCount() == 0)
        return ErrorCode::Success;
    shader.FillControls();
    Preparation preparation{*this, shader, program};
    preparation.found = BitOf(Occurrence::Any);
    for (const Step& step : kSteps) {
        if (!step.run || (step.control && !shader.controls[*step.control]) ||
            !(preparation.found & step.occurrences))
            continue;
        if (const ErrorCode status = step.run(preparation); !Ok(status)) {
            // Some of them may be rewritten by half. The next attempt begins with the main program.
            for (RefPtr<CShaderILFunctionList>& list : program.functions)
                list.Reset();
            return status;
        }
    }
    return ErrorCode::Success;
}

} // namespace OXA
