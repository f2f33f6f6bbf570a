// Vertex shaders of OpenGL, from the driver's program to the record that it gets.
#include "frontend/glcl/constant_registers.h"
#include "frontend/glcl/program_replay.h"
#include "frontend/glcl/stage_entry.h"
#include "frontend/glcl/texture_input.h"
#include "frontend/glcl/vertex_state.h"

#include "device/compiler.h"
#include "driver/vertex_output.h"
#include "ilrewrite/rewrites.h"
#include "opengl.h"
#include "shader/vertex_compile_state.h"
#include "shader/vertex_shader.h"

namespace OXA {
namespace {

using InputState = SCompilerInputStateVertexShaderOpenGL;

// For the pixel shader, which can't see the position itself. The client counts on the output: it stays
// whatever the mask of those that are read says.
void DeclareScreenPosition(SShaderILState& program)
{
    const uint32_t reg = program.outputs->GetNextUndeclared(0);
    program.DeclareOutput(reg, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW, 1);
    program.extraAttributeOutput = reg;
    for (uint32_t& registers : program.consumedOutputs)
        registers |= reg < 32 ? 1u << reg : 0;
}

// The kernel computes the distances from planes itself, whether or not the next stage reads the vertex that
// they clip.
void KeepClipVertex(SShaderILState& program)
{
    constexpr uint32_t kMaskedRegisters = 32;
    for (uint32_t reg = 0; reg < kMaskedRegisters; ++reg) {
        if (program.outputs->GetUsage(reg, SHADER_CHANNEL::X) != SHADER_USAGE::ClipVertex)
            continue;
        for (uint32_t& registers : program.consumedOutputs)
            registers |= 1u << reg;
        program.internalOutputs |= ~program.keptOutputs & 1u << reg;
    }
}

ErrorCode ApplyInputState(const InputState& state, SShaderILState& program, SVertexCompileState& compileState)
{
    SetConsumedOutputs(program, state.common.readOutputs, state.common.readOutputChannels);
    if (state.clipPlanes != 0)
        KeepClipVertex(program);
    if (state.writesScreenPosition)
        DeclareScreenPosition(program);
    return TranslateVertexState(state, compileState);
}

template <class Output>
ErrorCode CompileProgram(const SOpenGLShaderHandle& handle, OPTIMIZER_LEVEL level, const InputState* state,
                         Output& output)
{
    const RefPtr<CVertexShader> shader = CVertexShader::Create(
        handle.compiler, {true, handle.compiler->layout[SHADER_TYPE::Vertex]}, handle.program->version);
    if (!shader)
        return ErrorCode::OutOfMemory;
    SVertexCompileState compileState;
    ErrorCode status = ReplayProgram(*handle.program, *shader);
    if (Ok(status))
        status = EmulateTextures(*shader, state ? &state->common : nullptr);
    if (Ok(status) && state)
        status = ApplyInputState(*state, *shader->program, compileState);
    if (Ok(status))
        status = handle.compiler->PrepareShader(*shader);
    // The compile drops those that the program doesn't read, after it has laid out the payload.
    const uint32_t inputs = shader->program->inputs->GetCount();
    if (Ok(status))
        status = shader->Compile(level, compileState, output.core);
    if (!Ok(status))
        return status;
    output.driverConstantBytes =
        PlaceVertexDriverConstants(compileState, *shader, inputs, output.driverConstants);
    DescribeConstantRegisters(*shader->program, output);
    return status;
}

constexpr auto kDeleteCore = [](auto*& core) { DeleteVertexOutput(core); };

template <class Output>
int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, Output*& output)
{
    return CompileRecord(shader, SHADER_TYPE::Vertex, output, kDeleteCore,
                         [&](const SOpenGLShaderHandle& handle, Output& record) {
                             return CompileProgram(handle, level, state, record);
                         });
}

} // namespace

OXA_STAGE_ENTRIES(Vertex, FamA)
OXA_STAGE_ENTRIES(Vertex, FamC)
OXA_STAGE_ENTRIES(Vertex, FamD)

} // namespace OXA
