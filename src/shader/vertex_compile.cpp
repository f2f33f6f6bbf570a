// From a vertex shader to the record that its client gets.
#include "compiler/compiler.h"
#include "driver/kernel_join.h"
#include "driver/vertex_driver.h"
#include "shader/vertex_compile_state.h"
#include "shader/vertex_output.h"
#include "shader/vertex_shader.h"

namespace OXA {
namespace {

// Threads that a client does not want to measure run a kernel without the measuring, behind the first one.
RefPtr<CVertexCompileDriver> CompileKernels(CVertexShader& shader, const SVertexCompileState& state)
{
    // This driver alone is the result when it failed or when no second kernel is wanted, so
    // callers test one pointer for both cases.
    RefPtr<CVertexCompileDriver> driver = CVertexCompileDriver::Create(shader, state);
    if (!driver || !shader.profiling.HasPlainKernel())
        return driver;
    // Both Create calls get the same shader and state, so this mode is the only thing changed
    // between them. It isn't put back, and stays None for what follows.
    shader.profiling.mode = ProfilingMode::None;
    const RefPtr<CVertexCompileDriver> plain = CVertexCompileDriver::Create(shader, state);
    // If the second kernel fails or can't be joined, the first is dropped too, and CompileShader
    // then reports a failure.
    if (!plain || !Ok(JoinKernels(driver->code.Bytes(), plain->code.Bytes(), shader.compiler->platform)))
        driver.Reset();
    return driver;
}

ErrorCode CompileShader(CVertexShader& shader, OPTIMIZER_LEVEL level, const SVertexCompileState& state,
                        SCompilerOutputVertexShader_FamA*& output)
{
    const ErrorCode status = shader.compiler->PrepareShader(shader);
    if (!Ok(status))
        return status;
    // Without outputs nothing would leave the thread.
    const bool runs = shader.program->outputs->GetCount() != 0;
    RefPtr<CVertexCompileDriver> driver;
    if (runs) {
        shader.optimizerLevel = level;
        // Has to be set before the kernels are compiled. The flag is only ever added here: a
        // program with clip outputs of its own keeps it when the client has no planes.
        shader.program->hasClipOutputs |= state.clipPlanes != 0;
        driver = CompileKernels(shader, state);
        if (!driver)
            return ErrorCode::Failure;
    }
    // Allocated only after the kernels compiled, so a failed compile leaves the caller's pointer
    // as it was. Zeroed, because the fields that a path doesn't fill are read as zero.
    output = static_cast<SCompilerOutputVertexShader_FamA*>(AllocateZeroedBytes(sizeof *output));
    if (!output)
        return ErrorCode::OutOfMemory;
    // From here the caller has a record to delete, whatever status comes back.
    if (runs)
        return FillVertexOutput(shader, *driver, state, *output);
    // A shader that doesn't run has a null kernel of 0 bytes, and this is the only field set.
    output->inputReadLength = 1;
    return ErrorCode::Success;
}

} // namespace

ErrorCode CVertexShader::Compile(OPTIMIZER_LEVEL level, const SVertexCompileState& state,
                                 SCompilerOutputVertexShader_FamA*& output)
{
    const CCompileLock lock(*this);
    if (!Ok(lock.Status()))
        return lock.Status();
    // Any error of the compile itself becomes Failure, even OutOfMemory. Only a status of the lock
    // passes through unchanged.
    return SuccessIf(Ok(CompileShader(*this, level, state, output)), ErrorCode::Failure);
}

} // namespace OXA
