// A stage whose answers a test sets, for translators that ask one.
#pragma once

#include "translate/stage_services.h"

namespace OXA::TestTools {

class FakeStage : public IStageServices
{
public:
    bool isMainFunction = true;
    uint32_t function = 0;
    StageStorage storage = StageStorage::Vertex;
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
    StageStorage GetStorageKind() const override { return storage; }
    uint32_t GetInputCount() const override { return std::popcount(inputs); }
    uint32_t GetMaxInputRegister() const override { return inputs ? std::bit_width(inputs) - 1 : 0; }
    bool IsInputDeclared(uint32_t input) const override { return inputs >> input & 1; }
    bool IsOutputDeclared(uint32_t output) const override { return outputs >> output & 1; }
    bool IsOutputIndexed(uint32_t output) const override { return indexedOutputs >> output & 1; }
    bool UsesIndexedResourceAccess() const override { return hasIndexedResources; }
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
};

} // namespace OXA::TestTools
