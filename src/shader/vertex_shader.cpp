#include "shader/vertex_shader.h"

namespace OXA {

RefPtr<CVertexShader> CVertexShader::Create(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                                            SHADER_VERSION_TYPE version)
{
    return Initialized(MakeRef<CVertexShader>(compiler, bindings, version));
}

ErrorCode CVertexShader::Initialize()
{
    const uint32_t registers = version < SHADER_VERSION_TYPE::V2 ? 18 : 34;
    const ErrorCode status = CShader::Initialize();
    return Ok(status) ? program->CreateStageDeclarations(registers, registers) : status;
}

ErrorCode CVertexShader::PrepareStage()
{
    ErrorCode status = RelocateSystemValues();
    if (Ok(status))
        status = CShader::PrepareStage();
    // Shaders without outputs don't run, but these have an effect.
    if (Ok(status) && program->outputs->GetCount() == 0 && program->use.writesUAVs)
        DeclareOutput(0, SHADER_USAGE::None, SHADER_MASK::X);
    return status;
}

} // namespace OXA
