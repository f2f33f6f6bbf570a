// Shader objects of the domain stage: what clients declare. They aren't compiled yet.
#pragma once

#include "shader/shader.h"

namespace OXA {

// What the client declared. Clones have it in common.
struct SDomainProperties : RefCounted
{
    ErrorCode Initialize();

    TESSELLATOR_DOMAIN_TYPE domain = TESSELLATOR_DOMAIN_TYPE::Quad;
    SHADER_MASK domainChannels = SHADER_MASK::None; // of the point that the program reads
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

    static constexpr uint32_t kRegisters = 32; // of each sort

    RefPtr<SDomainProperties> properties;

protected:
    RefPtr<CShader> Copy() const override { return MakeRef<CDomainShader>(*this); }
};

} // namespace OXA
