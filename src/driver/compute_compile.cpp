// From a compute shader to the record that its client gets.
#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/compute_driver.h"
#include "driver/compute_output.h"
#include "driver/measured_kernels.h"
#include "shader/compute_shader.h"

namespace OXA {

// A measured driver fixes the width of the plain kernel, since both are to be joined: after a
// measured one of 16 lanes, only 16 is tried. Without one, 0 leaves the choice to the driver.
RefPtr<CComputeCompileDriver> CompileComputeKernels(CComputeShader& shader, const SComputeCompileState& state)
{
    return CompileMeasured<CComputeCompileDriver>(shader, [&](const CComputeCompileDriver* measured) {
        return CComputeCompileDriver::Create(shader, state, measured ? measured->width : 0);
    });
}

ErrorCode CComputeShader::Compile(OPTIMIZER_LEVEL level, const SComputeCompileState& state,
                                  SCompilerOutputComputeShader_FamA*& output)
{
    // Shared by both steps: compile sets it, and fill may dereference it because it runs only
    // after compile succeeded.
    RefPtr<CComputeCompileDriver> driver;
    const auto compile = [&] {
        const ErrorCode status = compiler ? PrepareProgram(*this) : Refused();
        if (!Ok(status))
            return status;
        // Must precede the driver, which compiles as soon as it is created.
        optimizerLevel = level;
        driver = CompileComputeKernels(*this, state);
        return driver ? ErrorCode::Success : ErrorCode::Failure;
    };
    const auto fill = [&](SCompilerOutputComputeShader_FamA& record) {
        return FillComputeOutput(*this, *driver, record);
    };
    return HideReason(CompileToRecord(*this, output, compile, fill));
}

} // namespace OXA
