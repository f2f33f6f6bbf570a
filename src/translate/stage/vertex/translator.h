// The vertex stage on the vec4 path, where a thread works on two vertices.
//
// All operations of the program are the back translator's. The stage surrounds them: it declares what the
// thread brings (payload.cpp), brings the inputs into the form that the program expects (prologue.cpp,
// attributes.cpp), and hands the vertex over (steps.h, epilogue.cpp).
#pragma once

#include "translate/ir_building.h"
#include "translate/stage/vertex/outputs.h"
#include "translate/translator.h"

#include <optional>

namespace OXA {

class CVec4Translator;
class CVertexTranslationContext;
struct SVertexAttributeFormat;
struct SVertexCompileState;

class CVertexShaderTranslator : public CILTranslator
{
public:
    // Empty without memory, or when there is no such generation. The state outlives the translator.
    static RefPtr<CVertexShaderTranslator> Create(const STranslationSetup& setup,
                                                  const SVertexCompileState& state);
    CVertexShaderTranslator(const STranslationSetup& setup, const SVertexCompileState& state);
    ~CVertexShaderTranslator() override;

    ErrorCode Initialize() override;
    ErrorCode DeclarePayloadRegisters() override;
    ErrorCode PrepareInputRegisters() override;
    StageStorage GetStorageKind() const override { return StageStorage::Vertex; }

protected:
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) override;
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;

private:
    // What of the client's state applies here.
    bool IsOpenGL() const { return setup.client == COMPILER_CLIENT_TYPE::OpenGL; }
    bool FixesInputs() const;
    bool AddsVertexId() const;
    bool WritesExtraPosition() const;

    // --- prologue.cpp
    void FixInputs(CIRBuilder& ir);
    void AddVertexId(CIRBuilder& ir);
    void JoinIndexedInputs(CIRBuilder& ir);
    void SetOutputDefaults(CIRBuilder& ir);
    void WriteIndexMaps(CIRBuilder& ir);

    // --- attributes.cpp
    void ConvertAttributes(CIRBuilder& ir);
    void ConvertInteger(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format);
    void ConvertFixedPoint(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format);
    void UnpackInteger(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format);

    // --- epilogue.cpp
    void WriteExtraPosition(CIRBuilder& ir);
    void WriteVertex(CIRBuilder& ir);

    const SVertexCompileState& state_;
    CVertexTranslationContext& context_;
    RefPtr<CVec4Translator> vec4_;

    const SVertexOutputs outputs_;
};

} // namespace OXA
