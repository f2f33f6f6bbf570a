// From a hull shader to the record that its client gets.
#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/hull_driver.h"
#include "driver/hull_output.h"
#include "driver/measured_kernels.h"
#include "shader/hull_compile_state.h"
#include "shader/hull_shader.h"

namespace OXA {

template <class Output>
ErrorCode CHullShader::Compile(OPTIMIZER_LEVEL level, const SHullCompileState& state, Output*& output)
{
    // Declared outside the lambdas because compile stores the kernel here and fill reads it. Fill
    // dereferences it, so it may run only after compile has succeeded.
    RefPtr<CHullCompileDriver> driver;
    // Each call copies the level and the profiling setting into the phases anew, so they follow
    // what the shader holds at that moment. The parameter isn't used.
    const auto compileKernel = [&](const CHullCompileDriver*) {
        for (const RefPtr<CHullPhase>& phase : properties->programs) {
            phase->optimizerLevel = level;
            phase->profiling = profiling;
        }
        return CHullCompileDriver::Create(*this, state);
    };
    const auto compile = [&] {
        optimizerLevel = level;
        const Generation generation = GenerationOf(compiler->platform);
        // The phases are prepared as a step of this call. If it fails, no driver is made.
        const ErrorCode status =
            PrepareFor<Output, SCompilerOutputHullShader_FamA, SCompilerOutputHullShader_FamC,
                       SCompilerOutputHullShader_FamD>(*this, [this](CShader&) { return PreparePhases(); });
        if (!Ok(status))
            return status;
        // On FamD clients measure all threads.
        driver = generation == Generation::FamD ? compileKernel(nullptr)
                                                : CompileMeasured<CHullCompileDriver>(*this, compileKernel);
        // A null driver carries no reason, so each such case becomes the same general failure.
        return driver ? ErrorCode::Success : ErrorCode::Failure;
    };
    const auto fill = [&](Output& record) { return FillHullOutput(*this, *driver, record); };
    return HideReason(CompileToRecord(*this, output, compile, fill));
}

// The template's body is visible only here, so each record type that clients ask for has to be
// instantiated.
template ErrorCode CHullShader::Compile(OPTIMIZER_LEVEL, const SHullCompileState&,
                                        SCompilerOutputHullShader_FamA*&);
template ErrorCode CHullShader::Compile(OPTIMIZER_LEVEL, const SHullCompileState&,
                                        SCompilerOutputHullShader_FamC*&);
template ErrorCode CHullShader::Compile(OPTIMIZER_LEVEL, const SHullCompileState&,
                                        SCompilerOutputHullShader_FamD*&);

} // namespace OXA
