// From a vertex shader to the record that its client gets.
#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/measured_kernels.h"
#include "driver/vertex_driver.h"
#include "driver/vertex_output.h"
#include "shader/vertex_compile_state.h"
#include "shader/vertex_shader.h"

namespace OXA {

// CompileToRecord is handed two steps, one that builds the kernel and one that fills the client's
// record.
template <class Output>
ErrorCode CVertexShader::Compile(OPTIMIZER_LEVEL level, const SVertexCompileState& state, Output*& output)
{
    // Both steps capture this by reference: the first sets it, the second takes null to mean that
    // no kernel was built.
    RefPtr<CVertexCompileDriver> driver;
    const auto compile = [&] {
        const ErrorCode status =
            PrepareFor<Output, SCompilerOutputVertexShader_FamA, SCompilerOutputVertexShader_FamC,
                       SCompilerOutputVertexShader_FamD>(*this, PrepareProgram);
        if (!Ok(status))
            return status;
        // Without outputs nothing would leave the thread.
        if (program->CountLeavingOutputs() == 0)
            return ErrorCode::Success;
        optimizerLevel = level;
        // A flag that is already set survives a state whose clipPlanes is 0. This comes before the
        // driver is created, since that translates the program.
        program->hasClipOutputs |= state.clipPlanes != 0;
        driver = CompileMeasured<CVertexCompileDriver>(
            *this, [&](const CVertexCompileDriver*) { return CVertexCompileDriver::Create(*this, state); });
        // A null driver is a failure here, so success without one comes only from the shader
        // without outputs.
        return driver ? driver->CloseProgram() : ErrorCode::Failure;
    };
    const auto fill = [&](Output& record) {
        if (driver)
            return FillVertexOutput(*this, *driver, state, record);
        record.inputReadLength = 1;
        return ErrorCode::Success;
    };
    return HideReason(CompileToRecord(*this, output, compile, fill));
}

// The template's body is visible in this file alone, so a record type without an instance here
// would not link for callers elsewhere.
template ErrorCode CVertexShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                          SCompilerOutputVertexShader_FamA*&);
template ErrorCode CVertexShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                          SCompilerOutputVertexShader_FamC*&);
template ErrorCode CVertexShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                          SCompilerOutputVertexShader_FamD*&);

} // namespace OXA
