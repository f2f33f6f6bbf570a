// The vertex stage on the vec4 path, where a thread works on two vertices.
//
// All operations of the program are the back translator's. The stage surrounds them: it declares what
// the thread brings (payload.cpp), brings the inputs into the form that the program expects
// (prologue.cpp, attributes.cpp), and hands the vertex over (header.cpp, epilogue.cpp). A vertex leaves as
// a header followed by the program's outputs:
//
//     0        render target index, viewport index and point size in y, z and w
//     1        position
//     2, 3     distances to clip planes, when there are any
//     then     the outputs that the program declares, in their order
#pragma once

#include "translate/ir_building.h"
#include "translate/translator.h"

#include <optional>

namespace OXA {

class CVec4Translator;
class CVertexTranslationContext;
template <uint32_t... Extents>
class NamedRegisters;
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
    static constexpr uint32_t kDistances = 8;

    struct Channel
    {
        uint32_t reg = 0;
        uint32_t channel = 0;
    };

    void ScanOutputs();
    std::optional<uint32_t> FindInput(SHADER_USAGE usage) const;
    std::optional<uint32_t> FindOutput(SHADER_USAGE usage) const;

    // What of the client's state applies here.
    bool IsOpenGL() const { return setup.client == COMPILER_CLIENT_TYPE::OpenGL; }
    bool FixesInputs() const;
    bool AddsVertexId() const;
    bool WritesExtraPosition() const;

    // --- prologue.cpp
    void FixInputs(CIRBuilder& ir);
    void AddVertexId(CIRBuilder& ir);
    void JoinIndexedInputs(CIRBuilder& ir);
    void TransformPosition(CIRBuilder& ir);
    void SetOutputDefaults(CIRBuilder& ir);
    void WriteIndexMaps(CIRBuilder& ir);
    // An input vector times a matrix of the payload, whose rows lie two in a register.
    void Transform(CIRBuilder& ir, uint32_t into, NamedRegisters<2>& rows, uint32_t input);

    // --- attributes.cpp
    void ConvertAttributes(CIRBuilder& ir);
    void ConvertInteger(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format);
    void ConvertFixedPoint(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format);
    void UnpackInteger(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format);

    // --- header.cpp
    void WriteHeader(CIRBuilder& ir);
    void WriteRenderTargetIndex(CIRBuilder& ir);
    void CopyDistances(CIRBuilder& ir);
    void ComputeDistances(CIRBuilder& ir); // to the client's planes

    // --- epilogue.cpp
    struct VertexRegister;
    ErrorCode ListVertex(Array<VertexRegister>& vertex);
    void WriteExtraPosition(CIRBuilder& ir);
    void ClampColors(CIRBuilder& ir);
    void WriteVertex(CIRBuilder& ir);

    const SVertexCompileState& state_;
    CVertexTranslationContext& context_;
    RefPtr<CVec4Translator> vec4_;

    std::optional<uint32_t> position_;
    std::optional<Channel> pointSize_;
    std::optional<Channel> renderTargetIndex_;
    std::optional<Channel> viewportIndex_;
    Channel distances_[kDistances];
    uint32_t distanceCount_ = 0;
};

} // namespace OXA
