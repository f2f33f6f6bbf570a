// What OpenGL's entry points do around the compile of any stage. A stage says how it fills a record, and how
// the core of that is deleted:
//
//     constexpr auto kDeleteCore = [](auto*& core) { DeleteVertexOutput(core); };
//
//     OXA_STAGE_ENTRIES(Vertex, FamA) // calls the stage's own Compile
#pragma once

#include "frontend/glcl/shader_handle.h"
#include "support/status.h"
#include "support/system.h"

#include <utility>

namespace OXA {

template <class Output, class DeleteCore>
void DeleteRecord(Output*& output, DeleteCore deleteCore)
{
    if (!output)
        return;
    deleteCore(output->core);
    FreeBytes(std::exchange(output, nullptr));
}

// A failed compile leaves no record.
template <class Output, class DeleteCore, class Fill>
int CompileRecord(void* shader, SHADER_TYPE stage, Output*& output, DeleteCore deleteCore, Fill fill)
{
    output = nullptr;
    const auto* const handle = static_cast<const SOpenGLShaderHandle*>(shader);
    if (!handle || handle->stage != stage)
        return Ok(Refused());
    auto* compiled = static_cast<Output*>(AllocateZeroedBytes(sizeof(Output)));
    if (compiled && !Ok(fill(*handle, *compiled)))
        DeleteRecord(compiled, deleteCore);
    output = compiled;
    return compiled != nullptr;
}

} // namespace OXA

// The operations that drivers call for the records of one generation.
#define OXA_STAGE_ENTRIES(Stage, Generation)                                                                 \
    int Compile##Stage##ShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, const InputState* state,           \
                                     SCompilerOutput##Stage##ShaderOpenGL_##Generation*& output)             \
    {                                                                                                        \
        return Compile(shader, level, state, output);                                                        \
    }                                                                                                        \
    void DeleteCompilerOutput##Stage##ShaderOpenGL(                                                          \
        SCompilerOutput##Stage##ShaderOpenGL_##Generation*& output)                                          \
    {                                                                                                        \
        DeleteRecord(output, kDeleteCore);                                                                   \
    }
