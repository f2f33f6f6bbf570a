// From a domain shader to the record that its client gets.
#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/domain_driver.h"
#include "driver/domain_output.h"
#include "shader/domain_shader.h"
#include "shader/vertex_compile_state.h"

namespace OXA {
namespace {

template <class Output>
ErrorCode CompileShader(CDomainShader& shader, OPTIMIZER_LEVEL level, const SVertexCompileState& state,
                        Output*& output)
{
    constexpr auto isRecordOf =
        IsRecordOf<Output, SCompilerOutputDomainShader_FamA, SCompilerOutputDomainShader_FamC,
                   SCompilerOutputDomainShader_FamD>;
    ErrorCode status = SuccessIf(isRecordOf(GenerationOf(shader.compiler->platform)), ErrorCode::Failure);
    if (Ok(status))
        status = shader.compiler->PrepareShader(shader);
    if (!Ok(status))
        return status;
    shader.optimizerLevel = level;
    shader.program->hasClipOutputs |= state.clipPlanes != 0;
    const RefPtr<CDomainCompileDriver> driver = CDomainCompileDriver::Create(shader, state);
    if (!driver)
        return ErrorCode::Failure;
    output = static_cast<Output*>(AllocateZeroedBytes(sizeof *output));
    return output ? FillDomainOutput(shader, *driver, state, *output) : ErrorCode::OutOfMemory;
}

} // namespace

template <class Output>
ErrorCode CDomainShader::Compile(OPTIMIZER_LEVEL level, const SVertexCompileState& state, Output*& output)
{
    const CCompileLock lock(*this);
    if (!Ok(lock.Status()))
        return lock.Status();
    return SuccessIf(Ok(CompileShader(*this, level, state, output)), ErrorCode::Failure);
}

template ErrorCode CDomainShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                          SCompilerOutputDomainShader_FamA*&);
template ErrorCode CDomainShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                          SCompilerOutputDomainShader_FamC*&);
template ErrorCode CDomainShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                          SCompilerOutputDomainShader_FamD*&);

} // namespace OXA
