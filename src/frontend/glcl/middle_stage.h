// From a program to the record of a domain or geometry shader: their drivers send clip planes and nothing
// else.
#pragma once

#include "builder_record.h"
#include "device/compiler.h"
#include "frontend/glcl/constant_registers.h"
#include "frontend/glcl/program_replay.h"
#include "frontend/glcl/stage_entry.h"
#include "frontend/glcl/texture_input.h"
#include "shader/vertex_compile_state.h"

#include <bit>

namespace OXA {

// Takes a domain or geometry program through creation, the stage's own declarations, replay,
// texture emulation and the compile, and then completes the driver's record. The caller supplies
// the declare function, the one step that differs by stage. A failed step skips those that follow
// and its status is returned. The driver's input state is optional; without it the defaults of
// SVertexCompileState apply.
template <class InputState>
void ApplyInputState(const InputState& state, SVertexCompileState& compileState)
{
    compileState.clipPlanes = state.clipPlanes;
    compileState.clampsColors = state.option;
    // Decided at compile time, so that input states without this field can use the same function.
    if constexpr (requires { state.controlPoints; })
        compileState.controlPoints = state.controlPoints;
}

template <class Shader, class InputState, class Output>
ErrorCode CompileMiddleStage(const SOpenGLShaderHandle& handle, OPTIMIZER_LEVEL level,
                             const InputState* state, Output& output,
                             ErrorCode (*declare)(const s_shader&, Shader&))
{
    constexpr uint32_t kPairBytes = 32; // of clip planes
    const RefPtr<Shader> shader = Shader::Create(
        handle.compiler, {true, handle.compiler->layout[handle.stage]}, handle.program->version);
    if (!shader)
        return ErrorCode::OutOfMemory;
    SVertexCompileState compileState;
    ErrorCode status = declare(*handle.program, *shader);
    if (Ok(status))
        status = ReplayProgram(*handle.program, *shader);
    if (Ok(status))
        status = EmulateTextures(*shader, state ? &state->common : nullptr);
    if (state)
        ApplyInputState(*state, compileState);
    if (Ok(status))
        status = shader->Compile(level, compileState, output.core);
    if (!Ok(status))
        return status;
    // Two planes share a pair of registers, and an odd one takes a whole pair: three planes give
    // (3 + 1) / 2 = 2 pairs or 64 bytes, and none gives 0.
    output.driverConstantBytes = (std::popcount(compileState.clipPlanes) + 1) / 2 * kPairBytes;
    // Reads driverConstantBytes and output.core, so both must be there already.
    DescribeConstantRegisters(*shader->program, output);
    return status;
}

} // namespace OXA
