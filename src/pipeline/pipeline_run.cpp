/*
 * Settles the facts and options of one compile before its first step, then walks tables of steps
 * against them. The constructor copies the program's options and switches off those that the
 * request or the kind of program rules out, so that conditions can ask the run alone. Run goes
 * through a table in order and keeps what the last independent step did, for the steps that depend
 * on it. The status outlives a table: once it is a failure, further calls of Run do nothing.
 */
#include "pipeline/pipeline_run.h"

#include "device/products.h"
#include "il/declarations_functions.h"
#include "il/il_state.h"
#include "pipeline/step.h"

#include <algorithm>

namespace OXA {
namespace {

bool HasFunctions(const CIRProgram& program, ILFunctionKind kind)
{
    const CShaderILFunctionList* list = program.host ? program.host->Functions(kind) : nullptr;
    return list && list->Size() != 0;
}

// Kernels of OpenCL call functions as other stages call recursive ones: through memory.
bool HasTiedFunctions(const CIRProgram& program)
{
    const bool isKernel = program.isOpenCL && program.subject.stage == SHADER_TYPE::Compute;
    return std::ranges::any_of(program.functions, [isKernel](const RefPtr<CIRFunction>& function) {
        return function && (function->IsRecursive() || (isKernel && function->GetCallSiteCount() != 0));
    });
}

SCompileOptions RemainingOptions(const CIRProgram& program, const SPipelineRequest& request)
{
    SCompileOptions options = program.options;
    for (uint32_t i = 0; i < kCompileOptionCount; ++i)
        if (request.without.test(i))
            options.values[i] = 0;
    // Nobody compiles a third time.
    if (request.without.any())
        options[CompileOption::RequestRetries] = 0;
    return options;
}

} // namespace

// The initialisers rely on the order of the members in the class: hasSharedFunctions must stand
// before hasTiedFunctions, which reads it. Registers count in halves where the path has them: 128
// less 8 reserved make 120, or 240 halves.
CPipelineRun::CPipelineRun(CIRProgram& program, const SPipelineRequest& request, SPipelineResult& result)
    : program(program), request(request), result(result), options(RemainingOptions(program, request)),
      stage(program.subject.stage), isVec4(program.path.isVec4), simdMode(program.path.simdMode),
      registers((request.limits.generalRegisters - request.reservedRegisters) *
                (program.path.hasHalfRegisters ? 2 : 1)),
      hasSharedFunctions(HasFunctions(program, ILFunctionKind::Shared)),
      hasTiedFunctions(hasSharedFunctions || HasTiedFunctions(program)),
      batchesMessages(program.options[CompileOption::BatchMessages] &&
                      program.options[CompileOption::HoistLatency]),
      maySpill(request.maySpill)
{
    const auto switchOff = [this](std::initializer_list<CompileOption> unusable) {
        for (const CompileOption option : unusable)
            options[option] = 0;
    };
    if (hasSharedFunctions)
        switchOff({CompileOption::HoistFromLoops, CompileOption::SchedulePressure,
                   CompileOption::SinkInstructions, CompileOption::RemoveUnreachable});
    if (isVec4 || simdMode < 16)
        switchOff({CompileOption::SplitWideInstructions});
    if (simdMode == 4) // of geometry shaders that work on one object
        switchOff({CompileOption::LinkBlocks});
}

bool CPipelineRun::IsOptimizedBefore() const { return program.isReused && request.simdWidth == 16; }

bool CPipelineRun::HasPromotedConstants() const
{
    const SShaderILState* state = program.path.shader;
    return state && state->promotedConstants.count != 0;
}

bool CPipelineRun::DeclaresInterfaces() const
{
    const SShaderILState* state = program.path.shader;
    return state && state->interfaces->GetCount() != 0;
}

bool CPipelineRun::IsShortPixelShader() const
{
    // A program of 49 still counts as short, one of 50 doesn't.
    constexpr uint32_t kShort = 50; // operations
    const SShaderILState* state = program.path.shader;
    return options[CompileOption::FoldShortPixelShaders] && stage == SHADER_TYPE::Pixel &&
           WritesSamplesAsColors(program.platform) && request.isPlainPixelShader && state &&
           state->mainProgram->GetInstructionCount() < kShort;
}

bool CPipelineRun::RunStep(const SPipelineStep& step)
{
    // An observer that does the step itself answers false as well. The step then counts as not
    // run: dependent steps stay out, and AfterStep isn't called.
    if (!step.isWanted(*this) || (request.observer && !request.observer->MayRun(step.name, *this)))
        return false;
    step.run(*this);
    if (request.observer && Ok(status))
        request.observer->AfterStep(step.name, program);
    return true;
}

void CPipelineRun::Run(std::span<const SPipelineStep> steps)
{
    bool ranLast = false;
    for (const SPipelineStep& step : steps) {
        if (!Ok(status))
            return;
        // Dependent steps leave ranLast, changed and addedRegisters alone, so that several in a
        // row judge the same step before them.
        if (step.belongsToLast) {
            if (ranLast)
                RunStep(step);
            continue;
        }
        // Without a translation context both bounds are 0, and addedRegisters stays false.
        const uint32_t bound = RegisterBound();
        // Cleared first, or a change by an earlier step would be credited to this one.
        program.features.Set(IRFeature::Changed, false);
        ranLast = RunStep(step);
        changed = program.features.Has(IRFeature::Changed);
        addedRegisters = RegisterBound() != bound;
    }
}

} // namespace OXA
