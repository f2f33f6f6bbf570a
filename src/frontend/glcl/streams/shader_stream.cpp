// Shaders go out to the driver's storage, and come back.
#include "frontend/glcl/shader_handle.h"
#include "frontend/glcl/streams/program_coding.h"
#include "frontend/glcl/streams/state_coding.h"
#include "il/builder_tables.h"
#include "opengl.h"
#include "support/status.h"

namespace OXA {
namespace {

// What a stream begins with. A later form of it would have another one.
constexpr uint32_t kForm = 0;

template <class Stream>
bool CodeForm(Stream& stream)
{
    return CBitFields(stream).Number(kForm) == kForm && stream.IsGood();
}

template <class InputState>
int Write(SOpenGLShaderHandle& shader, Serialization::XRLdataSink& sink)
{
    CBitStreamWriter stream(sink);
    CodeForm(stream);
    CodeProgram(stream, *shader.program);
    CodeState(stream, static_cast<SOpenGLStageHandle<InputState>&>(shader).inputState);
    return stream.Finish();
}

template <class InputState>
int Read(SHADER_TYPE stage, const uint8_t* bytes, uint32_t size, void* compiler, void*& shader)
{
    if (!bytes || !compiler)
        return Ok(Refused());
    CBitStreamReader stream({bytes, size});
    if (!CodeForm(stream))
        return Ok(Refused());
    s_shader* program = AllocateShaderIfc();
    if (!program)
        return 0;
    CodeProgram(stream, *program);
    if (program->stage != stage)
        stream.Fail();
    InputState state;
    CodeState(stream, state);
    auto* const handle =
        stream.Finish()
            ? new SOpenGLStageHandle<InputState>(stage, static_cast<CShaderCompiler*>(compiler), program)
            : nullptr;
    if (!handle) {
        FreeShaderOpenGL(program);
        return 0;
    }
    handle->inputState = state;
    handle->ownsProgram = true;
    shader = static_cast<SOpenGLShaderHandle*>(handle);
    return 1;
}

} // namespace

int WriteToStreamShaderOpenGL(void* shader, SHADER_TYPE stage, Serialization::XRLdataSink& sink)
{
    constexpr struct
    {
        SHADER_TYPE stage;
        int (*write)(SOpenGLShaderHandle& shader, Serialization::XRLdataSink& sink);
    } kStages[] = {
        {SHADER_TYPE::Vertex, Write<SCompilerInputStateVertexShaderOpenGL>},
        {SHADER_TYPE::Hull, Write<SCompilerInputStateHullShaderOpenGL>},
        {SHADER_TYPE::Domain, Write<SCompilerInputStateDomainShaderOpenGL>},
        {SHADER_TYPE::Geometry, Write<SCompilerInputStateGeometryShaderOpenGL>},
        {SHADER_TYPE::Pixel, Write<SCompilerInputStatePixelShaderOpenGL>},
        {SHADER_TYPE::Compute, Write<SCompilerInputStateComputeShaderOpenGL>},
    };
    auto* const handle = static_cast<SOpenGLShaderHandle*>(shader);
    for (const auto& row : kStages)
        if (handle && handle->stage == stage && row.stage == stage)
            return row.write(*handle, sink);
    return Ok(Refused());
}

int CreateFromStreamVertexShaderOpenGL(const uint8_t* bytes, uint32_t size, void* compiler, void*& shader)
{
    return Read<SCompilerInputStateVertexShaderOpenGL>(SHADER_TYPE::Vertex, bytes, size, compiler, shader);
}
int CreateFromStreamHullShaderOpenGL(const uint8_t* bytes, uint32_t size, void* compiler, void*& shader)
{
    return Read<SCompilerInputStateHullShaderOpenGL>(SHADER_TYPE::Hull, bytes, size, compiler, shader);
}
int CreateFromStreamDomainShaderOpenGL(const uint8_t* bytes, uint32_t size, void* compiler, void*& shader)
{
    return Read<SCompilerInputStateDomainShaderOpenGL>(SHADER_TYPE::Domain, bytes, size, compiler, shader);
}
int CreateFromStreamGeometryShaderOpenGL(const uint8_t* bytes, uint32_t size, void* compiler, void*& shader)
{
    return Read<SCompilerInputStateGeometryShaderOpenGL>(SHADER_TYPE::Geometry, bytes, size, compiler,
                                                         shader);
}
int CreateFromStreamPixelShaderOpenGL(const uint8_t* bytes, uint32_t size, void* compiler, void*& shader)
{
    return Read<SCompilerInputStatePixelShaderOpenGL>(SHADER_TYPE::Pixel, bytes, size, compiler, shader);
}
int CreateFromStreamComputeShaderOpenGL(const uint8_t* bytes, uint32_t size, void* compiler, void*& shader)
{
    return Read<SCompilerInputStateComputeShaderOpenGL>(SHADER_TYPE::Compute, bytes, size, compiler, shader);
}

} // namespace OXA
