// Domain shaders of OpenGL, from the driver's program to the record that it gets.
#include "frontend/glcl/constant_registers.h"
#include "frontend/glcl/program_replay.h"
#include "frontend/glcl/shader_handle.h"
#include "frontend/glcl/texture_input.h"

#include "builder_record.h"
#include "device/compiler.h"
#include "driver/domain_output.h"
#include "opengl.h"
#include "shader/domain_shader.h"
#include "shader/vertex_compile_state.h"

#include <bit>
#include <utility>

namespace OXA {
namespace {

using InputState = SCompilerInputStateDomainShaderOpenGL;

// Registers that the patch has in common.
template <class Declaration>
void DeclareConstants(const CShaderInOutDeclIfc& table, Declaration& declared)
{
    for (uint32_t reg = 0; reg < table.capacity; ++reg)
        if (table.entries[reg])
            declared.Declare(reg);
}

ErrorCode BuildShader(const s_shader& from, CDomainShader& shader)
{
    SDomainProperties& properties = *shader.properties;
    properties.domain = from.domain.domain;
    properties.partitioning = from.domain.partitioning;
    properties.outputPrimitive = from.domain.outputPrimitive;
    properties.domainChannels = from.domain.domainMask;
    properties.inputControlPoints = from.domain.inputControlPointCount;
    DeclareConstants(from.patchConstantInputs, *properties.patchConstants);
    DeclareConstants(from.domainPatchConstantSignature, *properties.patchConstantSignature);
    shader.program->usesPrimitiveId = from.domain.usesPrimitiveID;
    return ReplayProgram(from, shader);
}

ErrorCode ApplyInputState(const InputState& state, RefPtr<CDomainShader>& shader,
                          SVertexCompileState& compileState)
{
    compileState.clipPlanes = state.clipPlanes;
    compileState.clampsColors = state.option;
    compileState.controlPoints = state.controlPoints;
    ErrorCode status = ErrorCode::Success;
    if (RefPtr<CShader> emulating = EmulateTextures(*shader, state.common, status))
        shader = RefPtr<CDomainShader>::Adopt(static_cast<CDomainShader*>(emulating.Detach()));
    return status;
}

template <class Output>
ErrorCode CompileProgram(const SOpenGLShaderHandle& handle, OPTIMIZER_LEVEL level, const InputState* state,
                         Output& output)
{
    constexpr uint32_t kPairBytes = 32; // of clip planes
    RefPtr<CDomainShader> shader = CDomainShader::Create(
        handle.compiler, {true, handle.compiler->layout[SHADER_TYPE::Domain]}, handle.program->version);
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
    DeleteDomainOutput(output->core);
    FreeBytes(std::exchange(output, nullptr));
}

template <class Output>
int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, Output*& output)
{
    output = nullptr;
    const auto* const handle = static_cast<const SOpenGLShaderHandle*>(shader);
    if (!handle || handle->stage != SHADER_TYPE::Domain)
        return 0;
    auto* compiled = static_cast<Output*>(AllocateZeroedBytes(sizeof(Output)));
    if (compiled && !Ok(CompileProgram(*handle, level, state, *compiled)))
        Delete(compiled);
    output = compiled;
    return compiled != nullptr;
}

} // namespace

int CompileDomainShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, const InputState* state,
                              SCompilerOutputDomainShaderOpenGL_FamA*& output)
{
    return Compile(shader, level, state, output);
}
int CompileDomainShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, const InputState* state,
                              SCompilerOutputDomainShaderOpenGL_FamC*& output)
{
    return Compile(shader, level, state, output);
}
int CompileDomainShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, const InputState* state,
                              SCompilerOutputDomainShaderOpenGL_FamD*& output)
{
    return Compile(shader, level, state, output);
}

void DeleteCompilerOutputDomainShaderOpenGL(SCompilerOutputDomainShaderOpenGL_FamA*& output)
{
    Delete(output);
}
void DeleteCompilerOutputDomainShaderOpenGL(SCompilerOutputDomainShaderOpenGL_FamC*& output)
{
    Delete(output);
}
void DeleteCompilerOutputDomainShaderOpenGL(SCompilerOutputDomainShaderOpenGL_FamD*& output)
{
    Delete(output);
}

} // namespace OXA
