#include "shader/domain_shader.h"

namespace OXA {

ErrorCode SDomainProperties::Initialize()
{
    const ErrorCode status = patchConstants.Create(CDomainShader::kRegisters);
    return Ok(status) ? patchConstantSignature.Create(CDomainShader::kRegisters) : status;
}

RefPtr<CDomainShader> CDomainShader::Create(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                                            SHADER_VERSION_TYPE version)
{
    return Initialized(MakeRef<CDomainShader>(compiler, bindings, version));
}

ErrorCode CDomainShader::Initialize()
{
    const ErrorCode status = CShader::Initialize();
    if (!properties)
        properties = Initialized(MakeRef<SDomainProperties>());
    if (!properties)
        return ErrorCode::OutOfMemory;
    return Ok(status) ? program->CreateStageDeclarations(kRegisters, kRegisters) : status;
}

} // namespace OXA
