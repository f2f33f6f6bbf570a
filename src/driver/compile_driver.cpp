/*
 * Supplies what the compile drivers of the stages share: descriptions for translation, the emitter
 * that writes native code, and the closing steps once kernels are built. CountRegisters and
 * DescribeTranslation turn the program, its options and the compiler's flags into plain structures
 * for a stage's context and translator. PrepareEmitter points the emitter at the code buffer and
 * source map of the current kernel, or at those of the first program's driver when a kernel has
 * several programs.
 */
#include "driver/compile_driver.h"

#include "device/compiler.h"
#include "il/declarations_functions.h"
#include "il/declarations_indexed_temp.h"
#include "ir/program/translation_context.h"
#include "native/emitter.h"
#include "native/kernel_join.h"
#include "shader/shader.h"
#include "translate/translator.h"

#include <algorithm>
#include <cassert>

namespace OXA {

// The shader must have its compiler and program by now, as both are dereferenced here. isMeasured
// is settled once, so later changes to the profiling don't reach this driver.
CCompileDriver::CCompileDriver(CShader& shader)
    : sourceMap(shader.stage), isMeasured(shader.profiling.IsActive()), shader_(shader),
      compiler_(*shader.compiler), program_(*shader.program), resources_(shader)
{
}

CCompileDriver::~CCompileDriver() = default;

ErrorCode CCompileDriver::CopyInstructionMaps(SCompilerOutputCommon& output) const
{
    return isMeasured ? sourceMap.CopyMaps(output.instructionMaps, output.instructionMapBytes)
                      : ErrorCode::Success;
}

// One launch figure serves both kernels, so the scratch memory has to suffice for the hungrier
// one: 1024 and 4096 bytes give 4096.
ErrorCode CCompileDriver::JoinPlainKernel(CCompileDriver& plain)
{
    assert(plain.findings.ReadsInputsOf(findings)); // or it stays apart: see CompileMeasured
    scratchBytes = std::max(scratchBytes, plain.scratchBytes);
    return JoinKernels(code.Bytes(), plain.code.Bytes(), compiler_.platform);
}

ErrorCode CCompileDriver::CloseProgram()
{
    // options_ are those of the program compiled last. Pruning changes the program and therefore
    // comes before packing.
    if (options_[CompileOption::PruneInputs])
        program_.PruneInputs(findings.inputChannels);
    return PackProgram();
}

ErrorCode CCompileDriver::PackProgram()
{
    const ErrorCode status = program_.mainProgram->Pack();
    // Functions are packed only if the main program was and the compiler keeps its shaders;
    // otherwise the first status stands.
    return Ok(status) && compiler_.KeepsShaders() ? program_.PackFunctions() : status;
}

SCompileSubject CCompileDriver::Subject() const
{
    return {shader_.stage, compiler_.client, &shader_, shader_.locations.Get()};
}

CShaderILFunctionList* CCompileDriver::Functions(ILFunctionKind kind) const
{
    return program_.FunctionsOf(kind).Get();
}

void CCompileDriver::FillOptions(bool isVec4, SCompileOptions& options) const
{
    shader_.FillOptions(isVec4, options);
}

SRegisterCounts CCompileDriver::CountRegisters() const
{
    // Numbers start at 0 and gaps count, too: temporaries 0, 1 and 5 give 6.
    return {.temporaries = program_.temporaries->GetMaxNumber() + 1,
            .inputs = program_.inputs->GetMaxNumber() + 1,
            .outputs = program_.outputs->GetMaxNumber() + 1,
            .arrays = program_.indexedTemporaries->GetMaxNumber() + 1};
}

STranslationSetup CCompileDriver::DescribeTranslation(CTranslationContext& context, bool isVec4,
                                                      uint32_t simdMode) const
{
    // Filled afresh, because options_ belongs to the program being compiled and this one may be
    // for the other kind of code, vec4 or scalar.
    SCompileOptions options;
    FillOptions(isVec4, options);
    return {.context = context,
            .hardware = compiler_.flags,
            .platform = compiler_.platform,
            .client = compiler_.client,
            .stage = shader_.stage,
            .isVec4 = isVec4,
            .simdMode = simdMode,
            .fastDivide = options[CompileOption::FastDivide] != 0,
            .program = &program_,
            .bindings = &shader_.bindings,
            .profiling = shader_.profiling.mode == ProfilingMode::None ? nullptr : &shader_.profiling,
            .callVariant = callVariant_,
            .ignoresNonFinite = options[CompileOption::IgnoreNonFinite] != 0,
            .sharesCounters = options[CompileOption::ExpandMessagesWithDiscard] != 0 &&
                              (isVec4 || options[CompileOption::ExpandMessages] != 0) &&
                              GenerationOf(compiler_.platform) != Generation::FamA,
            // Only branches end the runs in which one read does for others, see CKnownReads.
            .sharesReads = options[CompileOption::ValueNumbering] != 0 &&
                           compiler_.client != COMPILER_CLIENT_TYPE::OpenCL && !program_.use.hasCalls &&
                           program_.interfaces->GetCount() == 0};
}

ErrorCode CCompileDriver::PrepareEmitter(const SKernelForm& form)
{
    CCompileDriver& owner = form.partOf ? *form.partOf : *this;
    if (form.partOf)
        emitter_ = owner.emitter_;
    // The emitter stays with the driver, so further kernels reuse it, and a later program of a
    // kernel takes over its owner's.
    if (!emitter_)
        emitter_ = CreateNativeCodeEmitter(compiler_.platform, compiler_.flags, compiler_.hardware);
    if (!emitter_)
        return ErrorCode::OutOfMemory;
    const SShaderInputDescriptor& bindings = shader_.bindings;
    // A reused emitter still has the settings of the kernel before, so all of them are set again
    // for each form.
    emitter_->stage = {.dispatchWidth = form.channels,
                       .layout = bindings.IsPresent() ? &bindings.Layout() : nullptr,
                       .resources = &resources_,
                       .inputs = program_.inputs.Get(),
                       .renderTargets = form.renderTargets,
                       .isOpenGL = compiler_.client == COMPILER_CLIENT_TYPE::OpenGL};
    emitter_->SetRegisterLayout(form.hasHalfRegisters ? RegisterLayout::Pairs : RegisterLayout::Whole);
    emitter_->SetCode(form.code ? form.code : &owner.code);
    emitter_->sourceMap = shader_.HasDebugLocations() ? &owner.sourceMap : nullptr;
    return ErrorCode::Success;
}

} // namespace OXA
