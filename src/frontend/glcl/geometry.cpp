// Geometry shaders of OpenGL, from the driver's program to the record that it gets.
#include "frontend/glcl/constant_registers.h"
#include "frontend/glcl/program_replay.h"
#include "frontend/glcl/shader_handle.h"
#include "frontend/glcl/texture_input.h"

#include "builder_record.h"
#include "device/compiler.h"
#include "driver/geometry_output.h"
#include "opengl.h"
#include "shader/geometry_shader.h"
#include "shader/vertex_compile_state.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace OXA {
namespace {

using InputState = SCompilerInputStateGeometryShaderOpenGL;

ErrorCode BuildShader(const s_shader& from, CGeometryShader& shader)
{
    SGeometryProperties& properties = *shader.properties;
    properties.inputPrimitive = from.geometry.inputPrimitive;
    properties.outputTopology = from.geometry.outputTopology;
    properties.mostVertices = from.geometry.maxOutputVertexCount;
    properties.invocations = std::max(from.geometry.invocationCount, 1u);
    shader.program->usesPrimitiveId = from.geometry.usesPrimitiveID;
    shader.program->allowsGeometryInstanceId = from.geometry.usesInvocationID;
    return ReplayProgram(from, shader);
}

ErrorCode ApplyInputState(const InputState& state, RefPtr<CGeometryShader>& shader,
                          SVertexCompileState& compileState)
{
    compileState.clipPlanes = state.clipPlanes;
    compileState.clampsColors = state.option;
    ErrorCode status = ErrorCode::Success;
    if (RefPtr<CShader> emulating = EmulateTextures(*shader, state.common, status))
        shader = RefPtr<CGeometryShader>::Adopt(static_cast<CGeometryShader*>(emulating.Detach()));
    return status;
}

template <class Output>
ErrorCode CompileProgram(const SOpenGLShaderHandle& handle, OPTIMIZER_LEVEL level, const InputState* state,
                         Output& output)
{
    constexpr uint32_t kPairBytes = 32; // of clip planes
    RefPtr<CGeometryShader> shader = CGeometryShader::Create(
        handle.compiler, {true, handle.compiler->layout[SHADER_TYPE::Geometry]}, handle.program->version);
    if (!shader)
        return ErrorCode::OutOfMemory;
    SVertexCompileState compileState;
    ErrorCode status = BuildShader(*handle.program, *shader);
    if (Ok(status) && state)
        status = ApplyInputState(*state, shader, compileState);
    if (Ok(status))
        status = shader->Compile(level, compileState, output.core);
    if (!Ok(status))
        return status;
    output.driverConstantBytes = (std::popcount(compileState.clipPlanes) + 1) / 2 * kPairBytes;
    DescribeConstantRegisters(*shader->program, output);
    return status;
}

template <class Output>
void Delete(Output*& output)
{
    if (!output)
        return;
    DeleteGeometryOutput(output->core);
    FreeBytes(std::exchange(output, nullptr));
}

template <class Output>
int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, Output*& output)
{
    output = nullptr;
    const auto* const handle = static_cast<const SOpenGLShaderHandle*>(shader);
    if (!handle || handle->stage != SHADER_TYPE::Geometry)
        return 0;
    auto* compiled = static_cast<Output*>(AllocateZeroedBytes(sizeof(Output)));
    if (compiled && !Ok(CompileProgram(*handle, level, state, *compiled)))
        Delete(compiled);
    output = compiled;
    return compiled != nullptr;
}

} // namespace

int CompileGeometryShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, const InputState* state,
                                SCompilerOutputGeometryShaderOpenGL_FamA*& output)
{
    return Compile(shader, level, state, output);
}
int CompileGeometryShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, const InputState* state,
                                SCompilerOutputGeometryShaderOpenGL_FamC*& output)
{
    return Compile(shader, level, state, output);
}
int CompileGeometryShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, const InputState* state,
                                SCompilerOutputGeometryShaderOpenGL_FamD*& output)
{
    return Compile(shader, level, state, output);
}

void DeleteCompilerOutputGeometryShaderOpenGL(SCompilerOutputGeometryShaderOpenGL_FamA*& output)
{
    Delete(output);
}
void DeleteCompilerOutputGeometryShaderOpenGL(SCompilerOutputGeometryShaderOpenGL_FamC*& output)
{
    Delete(output);
}
void DeleteCompilerOutputGeometryShaderOpenGL(SCompilerOutputGeometryShaderOpenGL_FamD*& output)
{
    Delete(output);
}

} // namespace OXA
