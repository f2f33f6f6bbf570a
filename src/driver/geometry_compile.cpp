// From a geometry shader to the record that its client gets.
#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/geometry_driver.h"
#include "driver/geometry_output.h"
#include "shader/vertex_compile_state.h"

namespace OXA {
namespace {

template <class Output>
ErrorCode CompileShader(CGeometryShader& shader, OPTIMIZER_LEVEL level, const SVertexCompileState& state,
                        Output*& output)
{
    constexpr auto isRecordOf =
        IsRecordOf<Output, SCompilerOutputGeometryShader_FamA, SCompilerOutputGeometryShader_FamC,
                   SCompilerOutputGeometryShader_FamD>;
    ErrorCode status = SuccessIf(isRecordOf(GenerationOf(shader.compiler->platform)), ErrorCode::Failure);
    if (Ok(status))
        status = shader.compiler->PrepareShader(shader);
    if (!Ok(status))
        return status;
    shader.optimizerLevel = level;
    shader.program->hasClipOutputs |= state.clipPlanes != 0;
    const RefPtr<CGeometryCompileDriver> driver = CGeometryCompileDriver::Create(shader, state);
    if (!driver)
        return ErrorCode::Failure;
    output = static_cast<Output*>(AllocateZeroedBytes(sizeof *output));
    return output ? FillGeometryOutput(shader, *driver, state, *output) : ErrorCode::OutOfMemory;
}

} // namespace

template <class Output>
ErrorCode CGeometryShader::Compile(OPTIMIZER_LEVEL level, const SVertexCompileState& state, Output*& output)
{
    const CCompileLock lock(*this);
    if (!Ok(lock.Status()))
        return lock.Status();
    return SuccessIf(Ok(CompileShader(*this, level, state, output)), ErrorCode::Failure);
}

template ErrorCode CGeometryShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                            SCompilerOutputGeometryShader_FamA*&);
template ErrorCode CGeometryShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                            SCompilerOutputGeometryShader_FamC*&);
template ErrorCode CGeometryShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                            SCompilerOutputGeometryShader_FamD*&);

} // namespace OXA
