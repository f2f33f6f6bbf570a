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
    const ErrorCode status = RelocateSystemValues();
    return Ok(status) ? CShader::PrepareStage() : status;
}

// Shaders without outputs don't run, but writes to memory have an effect. They keep a row for that, also
// where the next stage reads none.
ErrorCode CVertexShader::PackDeclarations()
{
    constexpr uint32_t kKept = 0;
    if (program->CountLeavingOutputs() == 0 && program->use.writesUAVs) {
        program->internalOutputs &= ~(1u << kKept);
        DeclareOutput(kKept, SHADER_USAGE::None, SHADER_MASK::X);
    }
    return CShader::PackDeclarations();
}

} // namespace OXA
