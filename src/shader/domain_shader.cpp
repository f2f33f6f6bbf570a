/*
 * Makes the declarations of a domain program and readies them for the compile. Initialize creates
 * the properties and the stage's register sets; PrepareStage later copies the numbers of the
 * registers the program reads into the records of points and patch constants, then runs the common
 * preparation. HasStageRegister answers from the patch constants the client declared.
 */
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
    // The status of the base class waits until the properties exist, so a failure to make them is
    // reported in its place. program is touched after both have succeeded.
    const ErrorCode status = CShader::Initialize();
    properties = Initialized(MakeRef<SDomainProperties>());
    if (!properties)
        return ErrorCode::OutOfMemory;
    return Ok(status) ? program->CreateStageDeclarations(kRegisters, kRegisters) : status;
}

// The hull shader leaves its registers side by side, whichever this program reads.
ErrorCode CDomainShader::PrepareStage()
{
    const CShaderInputDecl& inputs = *program->inputs;
    CShaderInOutDecl& points = *program->extraInputs;
    CShaderInOutDecl& constants = *properties->patchConstantSignature;
    // With nothing declared, the count ends the loop before the highest number is asked for.
    // Inputs 0 and 2 declare points 0 and 2, and leave 1 alone.
    for (uint32_t reg = 0; inputs.GetCount() != 0 && reg <= inputs.GetMaxNumber(); ++reg)
        if (inputs.IsDeclared(reg))
            points.Declare(reg);
    const CShaderInputDecl& read = *properties->patchConstants;
    for (uint32_t reg = 0; read.GetCount() != 0 && reg <= read.GetMaxNumber(); ++reg)
        if (read.IsDeclared(reg))
            constants.Declare(reg);
    return CShader::PrepareStage();
}

bool CDomainShader::HasStageRegister(ILRegister kind, uint32_t number, bool isIndexed) const
{
    const CShaderInputDecl& constants = *properties->patchConstants;
    // An indexed read has no single register to look up: number is ignored, and a range declared
    // for indexing is enough.
    return kind == ILRegister::PatchConstant &&
           (isIndexed ? constants.HasIndexing() : constants.IsDeclared(number));
}

} // namespace OXA
