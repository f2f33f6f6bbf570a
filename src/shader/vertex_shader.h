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

    // --- vertex_compile.cpp. For the GPUs of FamA and FamB. The record belongs to the caller, even when a
    // later step fails.
    ErrorCode Compile(OPTIMIZER_LEVEL level, const SVertexCompileState& state,
                      SCompilerOutputVertexShader_FamA*& output);

protected:
    RefPtr<CShader> Copy() const override { return MakeRef<CVertexShader>(*this); }
    RefPtr<CShader> CreateSibling() const override { return Create(compiler, bindings, version); }

private:
    ErrorCode RelocateSystemValues(); // vertex_system_values.cpp
};

} // namespace OXA
