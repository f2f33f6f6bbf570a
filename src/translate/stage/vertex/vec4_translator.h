// The vertex stage on the vec4 path, where a thread works on two vertices.
//
// All operations of the program are the back translator's. The stage surrounds them: it declares what the
// thread brings (vec4_payload.cpp), brings the inputs into the form that the program expects
// (vec4_prologue.cpp, vec4_attributes.cpp), and hands the vertex over (steps.h, vec4_epilogue.cpp).
#pragma once

#include "translate/stage/vec4_stage.h"

namespace OXA {

struct SVertexAttributeFormat;

class CVec4VertexShaderTranslator : public CVec4StageTranslator
{
public:
    // The state outlives the translator.
    CVec4VertexShaderTranslator(const STranslationSetup& setup, const SVertexCompileState& state);

    ErrorCode DeclarePayloadRegisters() override;

protected:
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;

private:
    // What of the client's state applies here.
    bool FixesInputs() const;
    bool AddsVertexId() const;
    bool WritesExtraPosition() const;
    // All channels of an input but IDs that lie beside what the client sent. They stay as they come.
    uint8_t SentChannels(uint32_t input) const;

    // --- vec4_prologue.cpp
    void FixInputs(CIRBuilder& ir);
    void AddVertexId(CIRBuilder& ir);
    void JoinIndexedInputs(CIRBuilder& ir);
    void SetOutputDefaults(CIRBuilder& ir);

    // --- vec4_attributes.cpp
    void ConvertAttributes(CIRBuilder& ir);
    void ConvertInteger(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format);
    void ConvertFixedPoint(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format);
    void UnpackInteger(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format);

    // --- vec4_epilogue.cpp
    void WriteExtraPosition(CIRBuilder& ir);

    CVec4VertexTranslationContext& context_;
};

} // namespace OXA
