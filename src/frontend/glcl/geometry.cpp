// Geometry shaders of OpenGL, from the driver's program to the record that it gets.
#include "frontend/glcl/middle_stage.h"

#include "driver/geometry_output.h"
#include "opengl.h"
#include "shader/geometry_shader.h"

#include <algorithm>

namespace OXA {
namespace {

using InputState = SCompilerInputStateGeometryShaderOpenGL;

ErrorCode Declare(const s_shader& from, CGeometryShader& shader)
{
    SGeometryProperties& properties = *shader.properties;
    properties.inputPrimitive = from.geometry.inputPrimitive;
    properties.outputTopology = from.geometry.outputTopology;
    properties.mostVertices = from.geometry.maxOutputVertexCount;
    properties.invocations = std::max(from.geometry.invocationCount, 1u);
    shader.program->usesPrimitiveId = from.geometry.usesPrimitiveID;
    shader.program->allowsGeometryInstanceId = from.geometry.usesInvocationID;
    return ErrorCode::Success;
}

constexpr auto kDeleteCore = [](auto*& core) { DeleteGeometryOutput(core); };

template <class Output>
void Delete(Output*& output)
{
    DeleteRecord(output, kDeleteCore);
}

template <class Output>
int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, Output*& output)
{
    return CompileRecord(shader, SHADER_TYPE::Geometry, output, kDeleteCore,
                         [&](const SOpenGLShaderHandle& handle, Output& record) {
                             return CompileMiddleStage<CGeometryShader>(handle, level, state, record,
                                                                        Declare);
                         });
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
