// Geometry shaders of OpenGL, from the driver's program to the record that it gets.
#include "frontend/glcl/middle_stage.h"

#include "driver/geometry_output.h"
#include "opengl.h"
#include "shader/geometry_shader.h"

#include <algorithm>

namespace OXA {
namespace {

using InputState = SCompilerInputStateGeometryShaderOpenGL;

// Passed to CompileMiddleStage, which calls it before the instructions are replayed. It copies
// plain values only, so it ends in success.
ErrorCode Declare(const s_shader& from, CGeometryShader& shader)
{
    SGeometryProperties& properties = *shader.properties;
    properties.inputPrimitive = from.geometry.inputPrimitive;
    properties.outputTopology = from.geometry.outputTopology;
    properties.mostVertices = from.geometry.maxOutputVertexCount;
    // A count of 0 is taken as one invocation; 1 and above are kept, so 4 stays 4.
    properties.invocations = std::max(from.geometry.invocationCount, 1u);
    shader.program->usesPrimitiveId = from.geometry.usesPrimitiveID;
    // The invocation ID of OpenGL is carried by the program's geometry instance ID.
    shader.program->allowsGeometryInstanceId = from.geometry.usesInvocationID;
    return ErrorCode::Success;
}

// Takes any family's core by reference and leaves the choice of overload to its type.
constexpr auto kDeleteCore = [](auto*& core) { DeleteGeometryOutput(core); };

template <class Output>
int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, Output*& output)
{
    return CompileRecord(shader, SHADER_TYPE::Geometry, output, kDeleteCore,
                         [&](const SOpenGLShaderHandle& handle, Output& record) {
                             // The stage's own part is just Declare; creating the shader,
                             // replaying, compiling and filling the record are shared with domain
                             // shaders.
                             return CompileMiddleStage<CGeometryShader>(handle, level, state, record,
                                                                        Declare);
                         });
}

} // namespace

OXA_STAGE_ENTRIES(Geometry, FamA)
OXA_STAGE_ENTRIES(Geometry, FamC)
OXA_STAGE_ENTRIES(Geometry, FamD)

} // namespace OXA
