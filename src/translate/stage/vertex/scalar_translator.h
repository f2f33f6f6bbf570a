// The vertex stage on the scalar path of FamC and FamD, where a thread works on eight vertices. It says the
// same of a vertex as the other path: see steps.h and outputs.h.
#pragma once

#include "translate/stage/scalar_stage.h"

namespace OXA {

class CScalarVertexTranslationContext;

class CScalarVertexShaderTranslator : public CScalarStageTranslator
{
public:
    // Programs with more inputs read them from the data of the stage where they need them.
    static constexpr uint32_t kMostInputsInPayload = 16;

    // The state outlives the translator.
    CScalarVertexShaderTranslator(const STranslationSetup& setup, const SVertexCompileState& state);

    ErrorCode DeclarePayloadRegisters() override;
    ErrorCode PrepareInputRegisters() override;
    // Some numbers of outputs begin with a pair of rows of their own for Direct3D 9: those before them stay
    // free.
    uint32_t RowsBehindHeader() const;
    bool FetchesInputs() const override;
    void FetchInput(ScalarOperation& op, uint32_t input, uint32_t into) override;

protected:
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;

private:
    bool AddsVertexId() const;
    void AddVertexId(ScalarOperation& op, uint32_t value);

    CScalarVertexTranslationContext& vertex_;
};

} // namespace OXA
