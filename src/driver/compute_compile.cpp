// From a compute shader to the record that its client gets.
#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/compute_driver.h"
#include "driver/compute_output.h"
#include "native/kernel_join.h"
#include "shader/compute_shader.h"

#include <algorithm>
#include <utility>

namespace OXA {

RefPtr<CComputeCompileDriver> CompileComputeKernels(CComputeShader& shader, const SComputeCompileState& state)
{
    RefPtr<CComputeCompileDriver> driver = CComputeCompileDriver::Create(shader, state);
    if (!driver || !shader.profiling.HasPlainKernel())
        return driver;
    // The next compile of the shader measures again.
    const ProfilingMode mode = std::exchange(shader.profiling.mode, ProfilingMode::None);
    const RefPtr<CComputeCompileDriver> plain = CComputeCompileDriver::Create(shader, state, driver->width);
    shader.profiling.mode = mode;
    if (!plain || !Ok(JoinKernels(driver->Code(), plain->Code(), shader.compiler->platform)))
        return nullptr;
    driver->scratchBytes = std::max(driver->scratchBytes, plain->scratchBytes);
    return driver;
}

namespace {

ErrorCode CompileShader(CComputeShader& shader, OPTIMIZER_LEVEL level, const SComputeCompileState& state,
                        SCompilerOutputComputeShader_FamA*& output)
{
    if (!shader.compiler || !Ok(CloseEmptyProgram(shader)))
        return ErrorCode::Failure;
    const ErrorCode status = shader.compiler->PrepareShader(shader);
    if (!Ok(status))
        return status;
    shader.optimizerLevel = level;
    const RefPtr<CComputeCompileDriver> driver = CompileComputeKernels(shader, state);
    if (!driver)
        return ErrorCode::Failure;
    output = static_cast<SCompilerOutputComputeShader_FamA*>(AllocateZeroedBytes(sizeof *output));
    return output ? FillComputeOutput(shader, *driver, *output) : ErrorCode::OutOfMemory;
}

} // namespace

ErrorCode CComputeShader::Compile(OPTIMIZER_LEVEL level, const SComputeCompileState& state,
                                  SCompilerOutputComputeShader_FamA*& output)
{
    const CCompileLock lock(*this);
    if (!Ok(lock.Status()))
        return lock.Status();
    return SuccessIf(Ok(CompileShader(*this, level, state, output)), ErrorCode::Failure);
}

} // namespace OXA
