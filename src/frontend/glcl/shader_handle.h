// A shader as OpenGL's driver holds it: its program, and what the program is for. Nothing here is compiled;
// every compile starts from the program.
#pragma once

#include "builder.h"
#include "client_types.h"
#include "support/heap.h"

namespace OXA {

class CShaderCompiler;

struct SOpenGLShaderHandle : HeapAllocated
{
    SOpenGLShaderHandle(SHADER_TYPE stage, CShaderCompiler* compiler, s_shader* program)
        : stage(stage), compiler(compiler), program(program)
    {
    }
    ~SOpenGLShaderHandle()
    {
        if (ownsProgram)
            FreeShaderOpenGL(program);
    }
    SOpenGLShaderHandle(const SOpenGLShaderHandle&) = delete;

    const SHADER_TYPE stage;
    // The driver's.
    CShaderCompiler* const compiler;
    s_shader* program;
    bool ownsProgram = false; // it came out of the driver's storage, and nobody else knows it
};

template <class InputState>
struct SOpenGLStageHandle : SOpenGLShaderHandle
{
    using SOpenGLShaderHandle::SOpenGLShaderHandle;

    InputState inputState; // stored with the shader; compiles get their own
};

} // namespace OXA
