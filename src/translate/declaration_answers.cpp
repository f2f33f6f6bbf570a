// What a stage tells its back translator from the shader's declarations.
#include "il/il_state.h"
#include "translate/translator.h"

#include <iterator>

namespace OXA {

const CShaderResourceDecl* CILTranslator::FindResources(ILRegister kind) const
{
    const SShaderILState& program = *setup.program;
    return kind == ILRegister::Resource       ? program.resources.Get()
           : kind == ILRegister::UAV          ? program.uavs.Get()
           : kind == ILRegister::SharedMemory ? program.sharedMemory.Get()
                                              : nullptr;
}

uint32_t CILTranslator::GetPrecisionsOfDenormMode(OXA_FLOAT_DENORM_MODE mode) const
{
    const SShaderILState& program = *setup.program;
    const bool uses[] = {program.use.usesPrecision, true, program.use.usesDoubles};
    uint32_t precisions = 0;
    for (uint32_t i = 0; i < std::size(uses); ++i)
        precisions |= (uses[i] && program.denormModes[i] == mode) << i;
    return precisions;
}

ErrorCode CILTranslator::ResolveResourceBinding(const SResourceOperand& operand,
                                                SRegisterBinding& binding) const
{
    return setup.program->ResolveBinding(GetInputDescriptor(), operand, binding);
}

const SShaderInputDescriptor& CILTranslator::GetInputDescriptor() const
{
    static const SShaderInputDescriptor kNone;
    return setup.bindings ? *setup.bindings : kNone;
}

uint32_t CILTranslator::GetConstantBufferSize(uint32_t buffer) const
{
    return setup.program->constantBuffers->GetSize(buffer);
}

SHADER_RESOURCE_TYPE CILTranslator::GetResourceType(ILRegister kind, uint32_t number) const
{
    const CShaderResourceDecl* resources = FindResources(kind);
    return resources ? resources->GetResourceType(number) : SHADER_RESOURCE_TYPE::Undeclared;
}

SHADER_RESOURCE_RETURN_TYPE CILTranslator::GetReturnType(ILRegister kind, uint32_t number) const
{
    const CShaderResourceDecl* resources = FindResources(kind);
    return resources && resources->IsDeclared(number) ? resources->GetReturnType(number)
                                                      : SHADER_RESOURCE_RETURN_TYPE::None;
}

uint32_t CILTranslator::GetResourceStride(ILRegister kind, uint32_t number) const
{
    constexpr uint32_t kNoStride = 0x7FFFFFFF;
    const CShaderResourceDecl* resources = FindResources(kind);
    if (!resources)
        return kNoStride;
    return resources->IsDeclared(number) ? resources->GetResourceStride(number) : 0;
}

SURFACE_FORMAT CILTranslator::GetSurfaceFormat(uint32_t uav) const
{
    return setup.program->uavs->GetSurfaceFormat(uav);
}

// Atomic operations have no such messages, and the client binds a surface in one way for all.
bool CILTranslator::HasSampledUAV(uint32_t uav) const
{
    // The other path has no such messages.
    return setup.generation >= Generation::FamD && !setup.isVec4 &&
           (setup.program->use.plainUAVs >> uav % 32 & 1) != 0;
}

SharedPlace CILTranslator::FindSharedVariable(uint32_t number) const
{
    return {FindResources(ILRegister::SharedMemory)->GetOffset(number)};
}

uint32_t CILTranslator::GetInputCount() const { return setup.program->inputs->GetCount(); }

uint32_t CILTranslator::GetMaxInputRegister() const { return setup.program->inputs->GetMaxNumber(); }

bool CILTranslator::IsInputDeclared(uint32_t input) const { return setup.program->inputs->IsDeclared(input); }

bool CILTranslator::IsInputIndexed(uint32_t input) const
{
    return setup.program->inputs->IsDeclared(input) && setup.program->inputs->IsIndexed(input);
}

bool CILTranslator::IsOutputDeclared(uint32_t output) const
{
    return setup.program->outputs->IsDeclared(output);
}

bool CILTranslator::IsOutputIndexed(uint32_t output) const
{
    return setup.program->outputs->IsIndexed(output);
}

const CShaderInterfaceDecl* CILTranslator::GetInterfaces() const { return setup.program->interfaces.Get(); }

bool CILTranslator::UsesIndexedResourceAccess() const
{
    const SProgramUse& use = setup.program->use;
    return !setup.HasHalfRegisters() && (use.indexesResources || use.indexesWrittenUAVs ||
                                         use.indexesSamplers || use.indexesConstantBuffers);
}

bool CILTranslator::HasIndexedHighSamplers() const { return setup.program->HasIndexedHighSamplers(); }

} // namespace OXA
