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
    const CCompileLock lock(*this);
    if (!Ok(lock.Status()))
        return lock.Status();
    optimizerLevel = level;
    if (!IsRecordOf<Output, SCompilerOutputHullShader_FamA, SCompilerOutputHullShader_FamC,
                    SCompilerOutputHullShader_FamD>(GenerationOf(compiler->platform)) ||
        !Ok(PreparePhases()))
        return ErrorCode::Failure;
    const auto compile = [&] {
        for (const RefPtr<CHullPhase>& phase : properties->programs) {
            phase->optimizerLevel = level;
            phase->profiling = profiling;
        }
        return CHullCompileDriver::Create(*this, state);
    };
    // On FamD clients measure all threads.
    const RefPtr<CHullCompileDriver> driver =
        GenerationOf(compiler->platform) == Generation::FamD ? compile() : CompileMeasured(*this, compile);
    output = driver ? static_cast<Output*>(AllocateZeroedBytes(sizeof *output)) : nullptr;
    return SuccessIf(output && Ok(FillHullOutput(*this, *driver, *output)), ErrorCode::Failure);
}

template ErrorCode CHullShader::Compile(OPTIMIZER_LEVEL, const SHullCompileState&,
                                        SCompilerOutputHullShader_FamA*&);
template ErrorCode CHullShader::Compile(OPTIMIZER_LEVEL, const SHullCompileState&,
                                        SCompilerOutputHullShader_FamC*&);
template ErrorCode CHullShader::Compile(OPTIMIZER_LEVEL, const SHullCompileState&,
                                        SCompilerOutputHullShader_FamD*&);

} // namespace OXA
