// Compute shaders of OpenGL, from the driver's program to the record that it gets.
#include "frontend/glcl/constant_registers.h"
#include "frontend/glcl/program_replay.h"
#include "frontend/glcl/stage_entry.h"
#include "frontend/glcl/texture_input.h"

#include "builder_record.h"
#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/compute_output.h"
#include "opengl.h"
#include "shader/compute_compile_state.h"
#include "shader/compute_shader.h"

namespace OXA {
namespace {

using InputState = SCompilerInputStateComputeShaderOpenGL;

// Declares what stands beside the instructions, the group size and shared memory, before
// ReplayProgram runs on the same shader.
ErrorCode BuildShader(const s_shader& from, CComputeShader& shader)
{
    const uint32_t(&size)[3] = from.compute.threadGroupSize;
    shader.DeclareGroupSize(size[0], size[1], size[2]);
    // The index is the register; slots without a variable are null and are skipped.
    for (uint32_t reg = 0; reg < from.sharedMemory.capacity; ++reg)
        if (const SShaderIfcSharedMemoryRecord* variable = from.sharedMemory.entries[reg])
            shader.DeclareSharedMemory(reg, SHADER_RESOURCE_RETURN_TYPE::Raw, 0, variable->byteCount,
                                       variable->alignment);
    return ReplayProgram(from, shader);
}

// The driver adds the numbers of groups to the constants, or the place where the GPU has them.
template <class Output>
void PlaceDriverConstants(const CComputeShader& shader, const SComputeCompileState& state, Output& output)
{
    constexpr uint32_t kRegisterBytes = 32;
    // Both places start as absent, so a shader without group counts reports none.
    // driverConstantBytes isn't touched then.
    output.driverConstants[0] = output.driverConstants[1] = kNoDriverConstants;
    if (shader.properties->groupCount == 0)
        return;
    // The flag picks the slot: false puts offset 0 in the first, true in the second, and the other
    // one stays kNoDriverConstants.
    output.driverConstants[state.readsGroupCount] = 0;
    output.driverConstantBytes = kRegisterBytes;
}

// Builds, emulates textures, compiles and then describes the result in output. A step runs only if
// the one before it succeeded, and the first error is returned.
template <class Output>
ErrorCode CompileProgram(const SOpenGLShaderHandle& handle, OPTIMIZER_LEVEL level, const InputState* state,
                         Output& output)
{
    constexpr auto isRecordOf =
        IsRecordOf<Output, SCompilerOutputComputeShaderOpenGL_FamA, SCompilerOutputComputeShaderOpenGL_FamC,
                   SCompilerOutputComputeShaderOpenGL_FamD>;
    // The record's type has to fit the generation of the compiler's platform; otherwise nothing is
    // created.
    if (!isRecordOf(GenerationOf(handle.compiler->platform)))
        return Refused();
    const RefPtr<CComputeShader> shader = CComputeShader::Create(
        handle.compiler, {true, handle.compiler->layout[SHADER_TYPE::Compute]}, handle.program->version);
    if (!shader)
        return ErrorCode::OutOfMemory;
    SComputeCompileState compileState;
    // The state is optional; without it the defaults of SComputeCompileState hold.
    if (state)
        compileState = {.readsGroupCount = state->usesSecondOffset,
                        .limitsThreads = state->optionFamD,
                        .mostThreads = state->valueFamD};
    ErrorCode status = BuildShader(*handle.program, *shader);
    // Works on the replayed program, so it stands between the build and the compile.
    if (Ok(status))
        status = EmulateTextures(*shader, state ? &state->common : nullptr);
    if (Ok(status))
        status = shader->Compile(level, compileState, output.core);
    if (!Ok(status))
        return status;
    // After a failure these are not reached, so the constants of a failed record stay undescribed.
    PlaceDriverConstants(*shader, compileState, output);
    DescribeConstantRegisters(*shader->program, output);
    return status;
}

// One way to free the core, for CompileRecord and for DeleteRecord alike.
constexpr auto kDeleteCore = [](auto*& core) { DeleteComputeOutput(core); };

template <class Output>
void Delete(Output*& output)
{
    DeleteRecord(output, kDeleteCore);
}

template <class Output>
int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, Output*& output)
{
    // CompileRecord takes the untyped handle and passes the lambda a typed one with the record to
    // fill. The lambda holds references to level and state, so it must not be kept beyond this
    // call.
    return CompileRecord(shader, SHADER_TYPE::Compute, output, kDeleteCore,
                         [&](const SOpenGLShaderHandle& handle, Output& record) {
                             return CompileProgram(handle, level, state, record);
                         });
}

} // namespace

// The overloads differ in the record alone: its type chooses the instance of Compile, and
// CompileProgram checks it against the platform.
int CompileComputeShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, const InputState* state,
                               SCompilerOutputComputeShaderOpenGL_FamA*& output)
{
    return Compile(shader, level, state, output);
}
int CompileComputeShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, const InputState* state,
                               SCompilerOutputComputeShaderOpenGL_FamC*& output)
{
    return Compile(shader, level, state, output);
}
int CompileComputeShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, const InputState* state,
                               SCompilerOutputComputeShaderOpenGL_FamD*& output)
{
    return Compile(shader, level, state, output);
}

void DeleteCompilerOutputComputeShaderOpenGL(SCompilerOutputComputeShaderOpenGL_FamA*& output)
{
    Delete(output);
}
void DeleteCompilerOutputComputeShaderOpenGL(SCompilerOutputComputeShaderOpenGL_FamC*& output)
{
    Delete(output);
}
void DeleteCompilerOutputComputeShaderOpenGL(SCompilerOutputComputeShaderOpenGL_FamD*& output)
{
    Delete(output);
}

} // namespace OXA
