// Shader objects of the domain stage.
#pragma once

#include "output_domain.h"
#include "shader/shader.h"

namespace OXA {

struct SVertexCompileState;

// What the client declared.
struct SDomainProperties : RefCounted
{
    ErrorCode Initialize();

    TESSELLATOR_DOMAIN_TYPE domain = TESSELLATOR_DOMAIN_TYPE::Quad;
    TESSELLATOR_PARTITIONING_TYPE partitioning = TESSELLATOR_PARTITIONING_TYPE::Integer;
    TESSELLATOR_OUTPUT_PRIMITIVE_TYPE outputPrimitive = TESSELLATOR_OUTPUT_PRIMITIVE_TYPE::Point;
    uint32_t inputControlPoints = 0;
    OwnedDeclaration<CShaderInputDecl> patchConstants;
    OwnedDeclaration<CShaderInOutDecl> patchConstantSignature; // as the hull shader wrote them
};

class CDomainShader : public CShader
{
public:
    // Empty without memory.
    static RefPtr<CDomainShader> Create(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                                        SHADER_VERSION_TYPE version);
    CDomainShader(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                  SHADER_VERSION_TYPE version)
        : CShader(SHADER_TYPE::Domain, version, compiler, bindings)
    {
    }

    ErrorCode Initialize() override;
    ErrorCode PrepareStage() override;
    bool HasStageRegister(ILRegister kind, uint32_t number, bool isIndexed) const override;

    static constexpr uint32_t kRegisters = 32; // of each sort

    RefPtr<SDomainProperties> properties;

    // domain_compile.cpp. The record is that of the compiler's generation. It belongs to the caller, even
    // when a later step fails.
    template <class Output>
    ErrorCode Compile(OPTIMIZER_LEVEL level, const SVertexCompileState& state, Output*& output);
};

} // namespace OXA
