// Shader objects of the vertex stage.
#pragma once

#include "output_vertex.h"
#include "shader/shader.h"

namespace OXA {

struct SVertexCompileState;

class CVertexShader : public CShader
{
public:
    // Empty without memory.
    static RefPtr<CVertexShader> Create(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                                        SHADER_VERSION_TYPE version);
    CVertexShader(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                  SHADER_VERSION_TYPE version)
        : CShader(SHADER_TYPE::Vertex, version, compiler, bindings)
    {
    }

    ErrorCode Initialize() override;
    ErrorCode PrepareStage() override;
    ErrorCode PackDeclarations() override;

    // vertex_compile.cpp. The record is that of the compiler's generation. It belongs to the caller, even
    // when a later step fails.
    template <class Output>
    ErrorCode Compile(OPTIMIZER_LEVEL level, const SVertexCompileState& state, Output*& output);

private:
    ErrorCode RelocateSystemValues(); // vertex_system_values.cpp
};

} // namespace OXA
