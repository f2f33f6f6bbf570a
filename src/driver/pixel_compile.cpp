// From a pixel shader to the record that its client gets.
#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/measured_kernels.h"
#include "driver/pixel_driver.h"
#include "driver/pixel_output.h"
#include "native/kernel_join.h"
#include "shader/pixel_shader.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

// Threads that a client does not want to measure run kernels without the measuring, behind the first ones.
RefPtr<CPixelCompileDriver> CompileKernels(CPixelShader& shader, const SPixelCompileState& state,
                                           SIMD_LEVEL widths)
{
    RefPtr<CPixelCompileDriver> driver = CPixelCompileDriver::Create(shader, state, widths);
    if (!driver || !shader.profiling.HasPlainKernel())
        return driver;
    // No width has a plain kernel alone.
    if (!driver->kernels[1].isBuilt && !driver->kernels[2].isBuilt)
        widths = SIMD_LEVEL::Simd8Only;
    const ProfilingMode mode = std::exchange(shader.profiling.mode, ProfilingMode::None);
    const RefPtr<CPixelCompileDriver> plain = CPixelCompileDriver::Create(shader, state, widths);
    shader.profiling.mode = mode;
    if (!plain)
        return nullptr;
    driver->scratchBytes = std::max(driver->scratchBytes, plain->scratchBytes);
    for (uint32_t i = 0; i < CPixelCompileDriver::kKernels; ++i) {
        SPixelKernel& kernel = driver->kernels[i];
        kernel.isBuilt &= plain->kernels[i].isBuilt;
        if (kernel.isBuilt &&
            !Ok(JoinKernels(kernel.code.Bytes(), plain->kernels[i].code.Bytes(), shader.compiler->platform)))
            return nullptr;
    }
    return driver;
}

template <class Output>
ErrorCode CompileShader(CPixelShader& shader, OPTIMIZER_LEVEL level, SIMD_LEVEL widths,
                        const SPixelCompileState& state, Output*& output)
{
    constexpr auto isRecordOf = IsRecordOf<Output, SCompilerOutputPixelShader_FamA,
                                           SCompilerOutputPixelShader_FamC, SCompilerOutputPixelShader_FamD>;
    ErrorCode status = SuccessIf(isRecordOf(GenerationOf(shader.compiler->platform)), ErrorCode::Failure);
    if (Ok(status))
        status = CloseEmptyProgram(shader);
    if (Ok(status))
        status = shader.compiler->PrepareShader(shader);
    if (!Ok(status))
        return status;
    // Who wants no optimisation wants one kernel.
    shader.optimizerLevel = level == OPTIMIZER_LEVEL::None ? OPTIMIZER_LEVEL{1} : level;
    if (level == OPTIMIZER_LEVEL::None)
        widths = SIMD_LEVEL::Simd8Only;
    const RefPtr<CPixelCompileDriver> driver = CompileKernels(shader, state, widths);
    if (!driver || !Ok(driver->CloseProgram()))
        return ErrorCode::Failure;
    output = static_cast<Output*>(AllocateZeroedBytes(sizeof *output));
    if (!output)
        return ErrorCode::OutOfMemory;
    const bool hasKernel = driver->kernels[0].isBuilt || driver->kernels[1].isBuilt;
    return hasKernel ? FillPixelOutput(shader, *driver, state, *output) : ErrorCode::Success;
}

} // namespace

template <class Output>
ErrorCode CPixelShader::Compile(OPTIMIZER_LEVEL level, SIMD_LEVEL widths, const SPixelCompileState& state,
                                Output*& output)
{
    const CCompileLock lock(*this);
    if (!Ok(lock.Status()))
        return lock.Status();
    return SuccessIf(Ok(CompileShader(*this, level, widths, state, output)), ErrorCode::Failure);
}

template ErrorCode CPixelShader::Compile(OPTIMIZER_LEVEL, SIMD_LEVEL, const SPixelCompileState&,
                                         SCompilerOutputPixelShader_FamA*&);
template ErrorCode CPixelShader::Compile(OPTIMIZER_LEVEL, SIMD_LEVEL, const SPixelCompileState&,
                                         SCompilerOutputPixelShader_FamC*&);
template ErrorCode CPixelShader::Compile(OPTIMIZER_LEVEL, SIMD_LEVEL, const SPixelCompileState&,
                                         SCompilerOutputPixelShader_FamD*&);

} // namespace OXA
