// From a vertex shader to the record that its client gets.
#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/measured_kernels.h"
#include "driver/vertex_driver.h"
#include "driver/vertex_output.h"
#include "shader/vertex_compile_state.h"
#include "shader/vertex_shader.h"

namespace OXA {
namespace {

template <class Output>
ErrorCode CompileShader(CVertexShader& shader, OPTIMIZER_LEVEL level, const SVertexCompileState& state,
                        Output*& output)
{
    constexpr auto isRecordOf =
        IsRecordOf<Output, SCompilerOutputVertexShader_FamA, SCompilerOutputVertexShader_FamC,
                   SCompilerOutputVertexShader_FamD>;
    ErrorCode status = SuccessIf(isRecordOf(GenerationOf(shader.compiler->platform)), ErrorCode::Failure);
    if (Ok(status))
        status = CloseEmptyProgram(shader);
    if (Ok(status))
        status = shader.compiler->PrepareShader(shader);
    if (!Ok(status))
        return status;
    // Without outputs nothing would leave the thread.
    const bool runs = shader.program->CountLeavingOutputs() != 0;
    RefPtr<CVertexCompileDriver> driver;
    if (runs) {
        shader.optimizerLevel = level;
        shader.program->hasClipOutputs |= state.clipPlanes != 0;
        driver = CompileMeasured(shader, [&] { return CVertexCompileDriver::Create(shader, state); });
        if (!driver || !Ok(driver->CloseProgram()))
            return ErrorCode::Failure;
    }
    output = static_cast<Output*>(AllocateZeroedBytes(sizeof *output));
    if (!output)
        return ErrorCode::OutOfMemory;
    if (runs)
        return FillVertexOutput(shader, *driver, state, *output);
    output->inputReadLength = 1;
    return ErrorCode::Success;
}

} // namespace

template <class Output>
ErrorCode CVertexShader::Compile(OPTIMIZER_LEVEL level, const SVertexCompileState& state, Output*& output)
{
    const CCompileLock lock(*this);
    if (!Ok(lock.Status()))
        return lock.Status();
    return SuccessIf(Ok(CompileShader(*this, level, state, output)), ErrorCode::Failure);
}

template ErrorCode CVertexShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                          SCompilerOutputVertexShader_FamA*&);
template ErrorCode CVertexShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                          SCompilerOutputVertexShader_FamC*&);
template ErrorCode CVertexShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                          SCompilerOutputVertexShader_FamD*&);

} // namespace OXA
