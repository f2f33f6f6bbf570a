#include "shader/geometry_shader.h"

namespace OXA {

RefPtr<CGeometryShader> CGeometryShader::Create(CShaderCompiler* compiler,
                                                const SShaderInputDescriptor& bindings,
                                                SHADER_VERSION_TYPE version)
{
    return Initialized(MakeRef<CGeometryShader>(compiler, bindings, version));
}

ErrorCode CGeometryShader::Initialize()
{
    // Of all vertices of a primitive.
    const uint32_t inputs = version < SHADER_VERSION_TYPE::V2 ? 108 : 204;
    const ErrorCode status = CShader::Initialize();
    if (!properties)
        properties = MakeRef<SGeometryProperties>();
    if (!properties)
        return ErrorCode::OutOfMemory;
    return Ok(status) ? program->CreateStageDeclarations(inputs, kOutputs) : status;
}

} // namespace OXA
