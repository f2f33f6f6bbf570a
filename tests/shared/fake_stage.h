// A stage whose answers a test sets, for translators that ask one.
#pragma once

#include "translate/stage_services.h"

namespace OXA::TestTools {

class FakeStage : public IStageServices
{
public:
    bool isMainFunction = true;
    uint32_t function = 0;
    StageStorage storage = StageStorage::OfObjects;
    uint32_t inputs = 0;  // bit n: declared
    uint32_t outputs = 0; // the same
    uint32_t indexedOutputs = 0;
    bool hasIndexedResources = false;
    uint32_t denormPrecisions[3] = {}; // by OXA_FLOAT_DENORM_MODE
    SShaderInputDescriptor descriptor;
    const CShaderInterfaceDecl* interfaces = nullptr;

    bool IsMainFunction() const override { return isMainFunction; }
    uint32_t GetCurrentFunctionId() const override { return function; }
    const CShaderInterfaceDecl* GetInterfaces() const override { return interfaces; }
    const SShaderProfilingInfo* GetProfilingInfo() const override { return nullptr; }
    StageStorage GetStorageKind() const override { return storage; }
    uint32_t GetInputCount() const override { return std::popcount(inputs); }
    uint32_t GetMaxInputRegister() const override { return inputs ? std::bit_width(inputs) - 1 : 0; }
    bool IsInputDeclared(uint32_t input) const override { return inputs >> input & 1; }
    bool IsInputIndexed(uint32_t) const override { return false; }
    bool IsOutputDeclared(uint32_t output) const override { return outputs >> output & 1; }
    bool IsOutputIndexed(uint32_t output) const override { return indexedOutputs >> output & 1; }
    bool UsesIndexedResourceAccess() const override { return hasIndexedResources; }
    bool HasIndexedHighSamplers() const override { return false; }
    uint32_t GetPrecisionsOfDenormMode(OXA_FLOAT_DENORM_MODE mode) const override
    {
        return denormPrecisions[static_cast<uint32_t>(mode)];
    }
    const SShaderInputDescriptor& GetInputDescriptor() const override { return descriptor; }
    // Everything is declared, at the number that the program gives it.
    ErrorCode ResolveResourceBinding(const SResourceOperand& operand,
                                     SRegisterBinding& binding) const override
    {
        binding = {operand.kind, operand.number};
        return ErrorCode::Success;
    }
    uint32_t GetConstantBufferSize(uint32_t) const override { return 0; }
    SHADER_RESOURCE_TYPE GetResourceType(ILRegister, uint32_t) const override
    {
        return SHADER_RESOURCE_TYPE::Undeclared;
    }
    SHADER_RESOURCE_RETURN_TYPE GetReturnType(ILRegister, uint32_t) const override
    {
        return SHADER_RESOURCE_RETURN_TYPE::None;
    }
    uint32_t GetResourceStride(ILRegister, uint32_t) const override { return 0; }
    SURFACE_FORMAT GetSurfaceFormat(uint32_t) const override { return SURFACE_FORMAT::Undeclared; }
    bool HasSampledUAV(uint32_t) const override { return false; }
    SharedPlace FindSharedVariable(uint32_t) const override { return {}; }
};

} // namespace OXA::TestTools
