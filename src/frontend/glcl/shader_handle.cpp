/*
 * Creates and deletes the handles through which an OpenGL client refers to its shaders. A handle
 * ties a program to its stage, its compiler and a copy of the input state, and reaches the client
 * as a plain void pointer. The public functions for the stages only choose the stage and the type
 * of the state; the two templates do the work. Because the pointer carries no type, a handle has
 * to be deleted by the function of the stage that created it.
 */
#include "frontend/glcl/shader_handle.h"

#include "support/status.h"

#include "opengl.h"

#include <utility>

namespace OXA {
namespace {

// Returns 1 on success and 0 otherwise, and writes the client's pointer only on success. The
// handle gets the pointers to the program and the compiler, not copies of them, so both must still
// exist when the shader is compiled.
template <class InputState>
int Create(SHADER_TYPE stage, s_shader* program, const InputState* state, void* compiler, void*& shader)
{
    // The stage recorded in the program has to agree with the function that was called. The status
    // of the refusal is turned into the 0 that the client expects.
    if (!program || !compiler || program->stage != stage)
        return Ok(Refused());
    auto* const handle =
        new SOpenGLStageHandle<InputState>(stage, static_cast<CShaderCompiler*>(compiler), program);
    if (!handle)
        return 0;
    // The state is optional. If there is one, the structure is copied, so later changes to the
    // client's structure don't reach the handle; without one the handle keeps its initial state.
    if (state)
        handle->inputState = *state;
    // The cast to the base comes before the conversion to void, since the pointer is later read
    // back as that base. Storing the derived pointer directly would rely on both having the same
    // address.
    shader = static_cast<SOpenGLShaderHandle*>(handle);
    return 1;
}

template <class InputState>
void Delete(void*& shader)
{
    // Clears the client's pointer before the handle is deleted. A pointer that is already null
    // stays null through both casts, and deleting it does nothing, so a second call has no effect.
    auto* const handle = static_cast<SOpenGLShaderHandle*>(std::exchange(shader, nullptr));
    // Goes back to the type that Create allocated, so InputState has to be the one of the same
    // stage.
    delete static_cast<SOpenGLStageHandle<InputState>*>(handle);
}

} // namespace

int CreateVertexShaderOpenGL(CVertexShaderIfc* program, const SCompilerInputStateVertexShaderOpenGL* state,
                             void* compiler, void*& shader)
{
    return Create(SHADER_TYPE::Vertex, program, state, compiler, shader);
}
// This overload accepts a program of any stage, so here the check in Create decides whether the
// program fits.
int CreateVertexShaderOpenGL(s_shader* program, const SCompilerInputStateVertexShaderOpenGL* state,
                             void* compiler, void*& shader)
{
    return Create(SHADER_TYPE::Vertex, program, state, compiler, shader);
}
void DeleteVertexShaderOpenGL(void*& shader) { Delete<SCompilerInputStateVertexShaderOpenGL>(shader); }

int CreateHullShaderOpenGL(CHullShaderIfc* program, const SCompilerInputStateHullShaderOpenGL* state,
                           void* compiler, void*& shader)
{
    return Create(SHADER_TYPE::Hull, program, state, compiler, shader);
}
int CreateHullShaderOpenGL(s_shader* program, const SCompilerInputStateHullShaderOpenGL* state,
                           void* compiler, void*& shader)
{
    return Create(SHADER_TYPE::Hull, program, state, compiler, shader);
}
void DeleteHullShaderOpenGL(void*& shader) { Delete<SCompilerInputStateHullShaderOpenGL>(shader); }

int CreateDomainShaderOpenGL(CDomainShaderIfc* program, const SCompilerInputStateDomainShaderOpenGL* state,
                             void* compiler, void*& shader)
{
    return Create(SHADER_TYPE::Domain, program, state, compiler, shader);
}
int CreateDomainShaderOpenGL(s_shader* program, const SCompilerInputStateDomainShaderOpenGL* state,
                             void* compiler, void*& shader)
{
    return Create(SHADER_TYPE::Domain, program, state, compiler, shader);
}
void DeleteDomainShaderOpenGL(void*& shader) { Delete<SCompilerInputStateDomainShaderOpenGL>(shader); }

int CreateGeometryShaderOpenGL(CGeometryShaderIfc* program,
                               const SCompilerInputStateGeometryShaderOpenGL* state, void* compiler,
                               void*& shader)
{
    return Create(SHADER_TYPE::Geometry, program, state, compiler, shader);
}
int CreateGeometryShaderOpenGL(s_shader* program, const SCompilerInputStateGeometryShaderOpenGL* state,
                               void* compiler, void*& shader)
{
    return Create(SHADER_TYPE::Geometry, program, state, compiler, shader);
}
void DeleteGeometryShaderOpenGL(void*& shader) { Delete<SCompilerInputStateGeometryShaderOpenGL>(shader); }

int CreatePixelShaderOpenGL(CPixelShaderIfc* program, const SCompilerInputStatePixelShaderOpenGL* state,
                            void* compiler, void*& shader)
{
    return Create(SHADER_TYPE::Pixel, program, state, compiler, shader);
}
int CreatePixelShaderOpenGL(s_shader* program, const SCompilerInputStatePixelShaderOpenGL* state,
                            void* compiler, void*& shader)
{
    return Create(SHADER_TYPE::Pixel, program, state, compiler, shader);
}
void DeletePixelShaderOpenGL(void*& shader) { Delete<SCompilerInputStatePixelShaderOpenGL>(shader); }

int CreateComputeShaderOpenGL(CComputeShaderIfc* program, const SCompilerInputStateComputeShaderOpenGL* state,
                              void* compiler, void*& shader)
{
    return Create(SHADER_TYPE::Compute, program, state, compiler, shader);
}
int CreateComputeShaderOpenGL(s_shader* program, const SCompilerInputStateComputeShaderOpenGL* state,
                              void* compiler, void*& shader)
{
    return Create(SHADER_TYPE::Compute, program, state, compiler, shader);
}
void DeleteComputeShaderOpenGL(void*& shader) { Delete<SCompilerInputStateComputeShaderOpenGL>(shader); }

} // namespace OXA
