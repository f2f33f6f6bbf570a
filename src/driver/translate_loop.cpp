// From a shader's program to a finished kernel. A program that needs too many registers is translated once
// more, without the steps that raised the need, or with its arrays farther off, and one whose loops are too
// long for their branches in sections.
#include "device/compiler.h"
#include "driver/compile_driver.h"
#include "driver/packing.h"
#include "driver/return_places.h"
#include "il/declarations_functions.h"
#include "ilrewrite/rewrites.h"
#include "ir/classes/stage/profiling.h"
#include "ir/program/translation_context.h"
#include "native/counter_code.h"
#include "native/emitter.h"
#include "native/finishing.h"
#include "native/jump_distance.h"
#include "shader/shader.h"
#include "translate/translator.h"

#include <bit>

namespace OXA {
namespace {

// How much room the next translation has to leave for spills in front of its arrays, so that short code
// reaches them. 0 where it does already, or never will, or where the thread has no more memory.
uint32_t FindSpillRoom(const SScratchAreas& scratch, uint32_t reach, uint32_t memory)
{
    if (scratch.EndOfSpills() <= reach || scratch.spills > reach)
        return 0;
    const uint32_t room =
        std::min(scratch.spills + scratch.spills / 8, reach); // it may need a few more there
    const uint32_t others = scratch.Total() - std::max(scratch.spills, scratch.spillRoom);
    return others + room <= memory ? room : 0;
}

} // namespace

// Each member refers to those before it.
struct CCompileDriver::Attempt
{
    RefPtr<CTranslationContext> context;
    RefPtr<CILTranslator> translator;
    RefPtr<CIRProgram> program;
};

ErrorCode CCompileDriver::BuildKernel(const SKernelForm& form, SKernelFigures* figures)
{
    SKernelFigures own;
    SKernelFigures& result = figures ? *figures : own;
    callVariant_ = SharesCallDistances(form) ? 0 : form.callVariant;
    ErrorCode status = PrepareEmitter(form);
    // To find this out at the end takes a whole compile. A kernel that starts from another one's program has
    // that one's loops.
    bool isLong = false, isDivided = false;
    if (Ok(status) && !widened_)
        status =
            FindLoopsBeyond(program_, ReachOfBranches(emitter_->GetGeneration(), emitter_->Limits()), isLong);
    if (Ok(status) && isLong)
        status = DivideLoops(form, isDivided);
    const uint32_t memory = compiler_.hardware.maxScratchBytes / compiler_.hardware.registerBytes;
    uint32_t spillRoom = 0;
    while (Ok(status)) {
        Attempt attempt;
        result = {};
        status = Translate(attempt, spillRoom);
        if (Ok(status))
            status = RunPassPipeline(
                *attempt.program,
                {.limits = compiler_.hardware,
                 .simdWidth = form.simdWidth,
                 .maySpill = form.isRequired,
                 .without = without_,
                 .reservedRegisters = CountReservedRegisters(shader_.profiling),
                 .threadGroup = form.threadGroup,
                 .privateBytes = form.privateBytes,
                 .isPlainPixelShader = form.isPlainPixelShader,
                 .savesForSimd16 = form.isWidenedNext && !attempt.translator->counters.countsChannels},
                result.pipeline);
        if (!Ok(status))
            break;
        const SScratchAreas& scratch = attempt.context->scratch;
        const bool lacksMemory = scratch.Total() > memory;
        result.isGivenUp = (result.pipeline.overBudget || lacksMemory) && !form.isRequired;
        if (result.pipeline.overBudget && form.isRequired && without_.none() &&
            result.pipeline.retryWithout.any()) {
            without_ = result.pipeline.retryWithout;
            continue;
        }
        const uint32_t room = FindSpillRoom(scratch, compiler_.hardware.spillRegisters, memory);
        if (room != 0 && !result.isGivenUp) {
            spillRoom = room;
            continue;
        }
        if (lacksMemory && form.isRequired) {
            status = Refused();
            break;
        }
        result.isSingleBlock = attempt.program->IsSingleBlock();
        result.scratchRegisters = scratch.Total();
        result.firstGroupDimension = attempt.program->groupDimensions.chosen;
        if (!result.isGivenUp)
            status = Emit(attempt, form, result);
        if (status == ErrorCode::Failure && emitter_->Code()->hasFarTargets) {
            status = BringTargetsCloser(form);
            if (Ok(status))
                continue;
        }
        program_.promotedConstants.isSettled |= Ok(status) && !result.isGivenUp;
        if (attempt.program->HasWidenedForm())
            widened_ = attempt.program;
        break;
    }
    if (emitter_)
        emitter_->SetCode(nullptr);
    return status;
}

ErrorCode CCompileDriver::BringTargetsCloser(const SKernelForm& form)
{
    bool isDivided = false;
    if (const ErrorCode status = DivideLoops(form, isDivided); !Ok(status))
        return status;
    if (!isDivided)
        return Refused();
    emitter_->Code()->Reset();
    if (emitter_->sourceMap)
        emitter_->sourceMap->Restart();
    return ErrorCode::Success;
}

// Other programs of the same kernel stand in front of one that continues it.
ErrorCode CCompileDriver::DivideLoops(const SKernelForm& form, bool& isDivided)
{
    constexpr uint32_t kMostNative = 16; // instructions for one of the program, on average
    const uint32_t reach = ReachOfBranches(emitter_->GetGeneration(), emitter_->Limits());
    isDivided = false;
    return form.partOf ? ErrorCode::Success : DivideLongLoops(program_, reach / kMostNative, isDivided);
}

// A plain kernel stands behind each one that filters its threads. And a table has one distance to a body,
// however many interfaces are bound to it.
bool CCompileDriver::SharesCallDistances(const SKernelForm& form) const
{
    return form.sharesCallDistances || shader_.profiling.HasFilters() || program_.interfaces->ShareTables();
}

ErrorCode CCompileDriver::Translate(Attempt& attempt, uint32_t spillRoom)
{
    attempt.context = CreateContext();
    if (!attempt.context)
        return ErrorCode::OutOfMemory;
    attempt.context->scratch.spillRoom = spillRoom;
    const ErrorCode status = PlaceReturnAddresses(*this, *attempt.context);
    if (!Ok(status))
        return status;
    attempt.translator = CreateTranslator(*attempt.context);
    if (attempt.translator)
        attempt.program = ProgramFor(attempt);
    if (!attempt.program)
        return ErrorCode::OutOfMemory;
    PackLongFunctions();
    attempt.program->emitter = emitter_.Get();
    options_ = attempt.program->options;
    return ErrorCode::Success;
}

// Passes get the memory of their instructions. Another attempt, for which the packed form does, is rare.
void CCompileDriver::PackLongFunctions()
{
    for (const RefPtr<CShaderILFunctionList>& list : program_.functions)
        for (uint32_t i = 0; list && i < list->Size(); ++i)
            if (CShaderILFunction& function = *list->GetFunction(i);
                function.Length() >= SPackingLimits::shortest)
                (void)function.Pack(); // it stays as it is where that fails
}

RefPtr<CIRProgram> CCompileDriver::ProgramFor(const Attempt& attempt)
{
    if (!widened_)
        return CIRProgram::Create(*this, *attempt.translator, *attempt.context);
    widened_->Reuse(*attempt.translator, *attempt.context);
    return std::move(widened_);
}

void CCompileDriver::LeaveOut(std::initializer_list<CompileOption> steps)
{
    for (const CompileOption step : steps)
        without_.set(static_cast<uint32_t>(step));
}

uint32_t CCompileDriver::ScratchSizeFor(uint32_t bytes) const
{
    constexpr uint32_t kKilobyte = 1024;
    if (shader_.stage == SHADER_TYPE::Pixel && compiler_.flags.Has(Workaround::ScratchInKilobytes))
        return (bytes + kKilobyte - 1) / kKilobyte * kKilobyte;
    return std::max(std::bit_ceil(bytes), compiler_.hardware.minScratchBytes);
}

// Those that a client doesn't want to measure leave before anything changes.
ErrorCode CCompileDriver::FilterThreads(const CIRProgram& program)
{
    if (!shader_.profiling.HasPlainKernel())
        return ErrorCode::Success;
    const uint32_t first = emitter_->Code()->Count();
    ErrorCode status =
        EmitThreadFilters(*emitter_, program.home, {.info = shader_.profiling, .client = compiler_.client});
    if (Ok(status))
        status = emitter_->Code()->EndBlock();
    if (Ok(status) && emitter_->sourceMap)
        status = emitter_->sourceMap->Record(emitter_->Code()->Count() - first,
                                             CInstructionMapRecorder::kInstrumentation);
    return status;
}

ErrorCode CCompileDriver::Emit(Attempt& attempt, const SKernelForm& form, SKernelFigures& figures)
{
    ErrorCode status = form.partOf ? ErrorCode::Success : FilterThreads(*attempt.program);
    if (Ok(status) && !form.partOf)
        status = BeginKernel(*emitter_);
    emitter_->Code()->BeginProgram();
    emitter_->Code()->subroutines.variant = callVariant_;
    emitter_->Code()->subroutines.areShared = SharesCallDistances(form);
    if (Ok(status))
        status = attempt.program->EmitNativeCode(*emitter_);
    usedCounters = emitter_->usedCounters;
    findings.sendsToDataPort |= emitter_->SendsToDataPort();
    findings.asksAboutTargets |= emitter_->asksAboutTargets;
    if (compiler_.client == COMPILER_CLIENT_TYPE::Direct3D12)
        findings.reportedMinimum = std::min(emitter_->highestBinding, SCompileFindings().reportedMinimum);
    findings.emitsFence |= attempt.translator->counters.hasFence;
    if (GenerationOf(compiler_.platform) >= Generation::FamD)
        findings.layeredUAVs |= attempt.translator->counters.layeredUAVs;
    findings.isProfiled |= shader_.profiling.mode != ProfilingMode::None;
    findings.prunesInputChannels = options_[CompileOption::PruneInputChannels] != 0;
    if (!Ok(status))
        return Fail(status, ErrorCode::OutOfMemory);

    // All kernels of a shader have the same.
    if (const uint32_t registers = attempt.context->scratch.Total())
        scratchBytes = std::max(scratchBytes, ScratchSizeFor(registers * compiler_.hardware.registerBytes));

    // The programs of a kernel are finished together.
    MemoryOrder& order = (form.partOf ? *form.partOf : *this).order_;
    order.joinsBindings |= attempt.program->mayWriteResources;
    order.joinsReads |= HasCoherentView(*program_.uavs);
    if (form.isContinued)
        return ErrorCode::Success;
    const SubroutineDeclarations subroutines{*program_.interfaces, *program_.functionTables,
                                             *program_.functionBodies};
    return FinishCode(*emitter_, {.isPixel = shader_.stage == SHADER_TYPE::Pixel,
                                  .isGeometry = shader_.stage == SHADER_TYPE::Geometry,
                                  .schedules = options_[CompileOption::NativeScheduling] != 0,
                                  .order = order,
                                  .marksPayloadReuse = options_[CompileOption::MarkPayloadReuse] != 0,
                                  .variant = form.variant,
                                  .subroutines = &subroutines,
                                  .profiling = &shader_.profiling,
                                  .cyclesPerQuarter = &figures.cyclesPerQuarter});
}

} // namespace OXA
