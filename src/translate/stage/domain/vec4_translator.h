// The domain stage on the vec4 path, where a thread works on two points of one patch. They share what belongs
// to the patch: two vec4s lie in each register of the payload.
#pragma once

#include "translate/stage/domain/patch.h"
#include "translate/stage/vec4_stage.h"

namespace OXA {

class CVec4DomainShaderTranslator : public CVec4StageTranslator
{
public:
    // Both states outlive the translator.
    CVec4DomainShaderTranslator(const STranslationSetup& setup, const SVertexCompileState& state,
                                const SDomainPatch& patch);

    ErrorCode DeclarePayloadRegisters() override;
    StageStorage GetStorageKind() const override { return StageStorage::Domain; }
    uint32_t CountVertices() const override { return patch_.points; }
    bool FetchesInputs() const override { return !patch_.bringsPoints; }
    void FetchInput(Vec4Operation& op, const SStageInput& input, uint32_t into) override;
    uint32_t GetInputCount() const override { return patch_.inputs; }
    uint32_t GetMaxInputRegister() const override { return patch_.inputs ? patch_.inputs - 1 : 0; }

protected:
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;

private:
    void PrepareReads(CIRBuilder& ir);

    const SDomainPatch& patch_;
    CVec4DomainTranslationContext& context_;
};

} // namespace OXA
