// The vertex stage on the vec4 path, where a thread works on two vertices.
//
// All operations of the program are the back translator's. The stage surrounds them: it declares what the
// thread brings (payload.cpp), brings the inputs into the form that the program expects (prologue.cpp,
// attributes.cpp), and hands the vertex over (steps.h, epilogue.cpp).
#pragma once

#include "translate/stage/vec4_stage.h"

namespace OXA {

struct SVertexAttributeFormat;

class CVertexShaderTranslator : public CVec4StageTranslator
{
public:
    // Empty without memory, or when there is no such generation. The state outlives the translator.
    static RefPtr<CVertexShaderTranslator> Create(const STranslationSetup& setup,
                                                  const SVertexCompileState& state);
    CVertexShaderTranslator(const STranslationSetup& setup, const SVertexCompileState& state);

    ErrorCode DeclarePayloadRegisters() override;
    StageStorage GetStorageKind() const override { return StageStorage::Vertex; }

protected:
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;

private:
    // What of the client's state applies here.
    bool FixesInputs() const;
    bool AddsVertexId() const;
    bool WritesExtraPosition() const;

    // --- prologue.cpp
    void FixInputs(CIRBuilder& ir);
    void AddVertexId(CIRBuilder& ir);
    void JoinIndexedInputs(CIRBuilder& ir);
    void SetOutputDefaults(CIRBuilder& ir);

    // --- attributes.cpp
    void ConvertAttributes(CIRBuilder& ir);
    void ConvertInteger(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format);
    void ConvertFixedPoint(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format);
    void UnpackInteger(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format);

    // --- epilogue.cpp
    void WriteExtraPosition(CIRBuilder& ir);

    CVertexTranslationContext& context_;
};

} // namespace OXA
