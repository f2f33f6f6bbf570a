// The domain stage on the scalar path of FamC and FamD, where a thread works on eight points of one patch.
// They share what belongs to the patch: two vec4s lie in each register of the payload. FamD also has threads
// for two patches, see SDomainPatch.
#pragma once

#include "translate/stage/domain/patch.h"
#include "translate/stage/scalar_stage.h"

namespace OXA {

class CScalarDomainTranslationContext;

class CScalarDomainShaderTranslator : public CScalarStageTranslator
{
public:
    // Both states outlive the translator.
    CScalarDomainShaderTranslator(const STranslationSetup& setup, const SVertexCompileState& state,
                                  const SDomainPatch& patch);

    ErrorCode DeclarePayloadRegisters() override;
    ErrorCode PrepareInputRegisters() override;
    uint32_t CountVertices() const override { return patch_.points; }
    bool FetchesInputs() const override { return true; }
    void FetchInput(ScalarOperation& op, uint32_t input, uint32_t into) override;
    uint32_t GetVertexPitch() const override { return patch_.inputs; }
    void ReadObjectId(ScalarOperation& op, ILRegister kind, uint32_t into) override;
    void ReadPatchConstant(ScalarOperation& op, uint32_t number, const std::optional<uint32_t>& index,
                           uint32_t into) override;
    bool IsInputDeclared(uint32_t input) const override { return input < patch_.inputs; }

protected:
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;

private:
    void ReadShared(ScalarOperation& op, uint32_t reg, uint32_t vec4, uint32_t into);
    IROpcode SharedRead() const;

    const SDomainPatch& patch_;
    CScalarDomainTranslationContext& domain_;
    const uint32_t patchHandle_; // a register with it for each object, while the thread fetches something
};

} // namespace OXA
