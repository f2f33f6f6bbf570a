// From a pixel shader to the record that its client gets.
#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/measured_kernels.h"
#include "driver/pixel_driver.h"
#include "driver/pixel_output.h"
#include "shader/pixel_shader.h"

namespace OXA {

template <class Output>
ErrorCode CPixelShader::Compile(OPTIMIZER_LEVEL level, SIMD_LEVEL widths, const SPixelCompileState& state,
                                Output*& output)
{
    // Lives outside the lambdas because compile sets it and fill reads its kernels afterwards.
    RefPtr<CPixelCompileDriver> driver;
    // When the measured driver has no kernel for 16 or 32 pixels, the plain one compiles for 8
    // only: JoinPlainKernel drops each width that either side lacks, so wider plain kernels would
    // be thrown away.
    const auto compileKernels = [&](const CPixelCompileDriver* measured) {
        // Plain kernels have the widths of measured ones.
        const bool isNarrow = measured && !measured->kernels[1].isBuilt && !measured->kernels[2].isBuilt;
        return CPixelCompileDriver::Create(*this, state, isNarrow ? SIMD_LEVEL::Simd8Only : widths);
    };
    const auto compile = [&] {
        const ErrorCode status =
            PrepareFor<Output, SCompilerOutputPixelShader_FamA, SCompilerOutputPixelShader_FamC,
                       SCompilerOutputPixelShader_FamD>(*this, PrepareProgram);
        if (!Ok(status))
            return status;
        // Clients that want no optimisation want one kernel.
        optimizerLevel = level == OPTIMIZER_LEVEL::None ? OPTIMIZER_LEVEL{1} : level;
        // compileKernels captures widths by reference, so this has to happen before
        // CompileMeasured calls it.
        if (level == OPTIMIZER_LEVEL::None)
            widths = SIMD_LEVEL::Simd8Only;
        driver = CompileMeasured<CPixelCompileDriver>(*this, compileKernels);
        return driver ? driver->CloseProgram() : ErrorCode::Failure;
    };
    const auto fill = [&](Output& record) {
        // The kernel for 32 pixels needs no test, as TriesWidth32 demands one for 16 first. With
        // neither, the record stays unfilled and fill still reports success.
        const bool hasKernel = driver->kernels[0].isBuilt || driver->kernels[1].isBuilt;
        return hasKernel ? FillPixelOutput(*this, *driver, state, record) : ErrorCode::Success;
    };
    return HideReason(CompileToRecord(*this, output, compile, fill));
}

// The template is defined in this source only, so each record type that callers use has to be
// instantiated here.
template ErrorCode CPixelShader::Compile(OPTIMIZER_LEVEL, SIMD_LEVEL, const SPixelCompileState&,
                                         SCompilerOutputPixelShader_FamA*&);
template ErrorCode CPixelShader::Compile(OPTIMIZER_LEVEL, SIMD_LEVEL, const SPixelCompileState&,
                                         SCompilerOutputPixelShader_FamC*&);
template ErrorCode CPixelShader::Compile(OPTIMIZER_LEVEL, SIMD_LEVEL, const SPixelCompileState&,
                                         SCompilerOutputPixelShader_FamD*&);

} // namespace OXA
