// The pixel stage, where a thread works on 8, 16 or 32 pixels.
//
// Operations that every stage has are the scalar back translator's. The stage adds its own (operations.h),
// and surrounds the program: it declares what the thread brings (payload.cpp), computes the inputs of each
// pixel (inputs.cpp) and writes the outputs to the render targets (outputs.cpp).
#pragma once

#include "declaration_codes.h"
#include "translate/ir_building.h"
#include "translate/translator.h"

namespace OXA {

class CPixelShader;
class CPixelTranslationContext;
class CScalarTranslator;
struct ScalarOperation;
struct SPixelCompileState;
struct SPixelPayload;
enum class PayloadKind : uint8_t;

struct SPixelTranslation
{
    const CPixelShader& shader;
    const SPixelCompileState& state;
    const SPixelPayload& payload;
};

class CPixelShaderTranslator : public CILTranslator
{
public:
    // Empty without memory, or when there is no such generation. What the translation names outlives it.
    static RefPtr<CPixelShaderTranslator> Create(const STranslationSetup& setup,
                                                 const SPixelTranslation& translation);
    CPixelShaderTranslator(const STranslationSetup& setup, const SPixelTranslation& translation);
    ~CPixelShaderTranslator() override;

    ErrorCode Initialize() override;
    ErrorCode DeclarePayloadRegisters() override;
    ErrorCode PrepareInputRegisters() override;
    bool HasDiscard() const override;
    bool CountsLinesFromBelow() const override;

protected:
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) override;
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;

private:
    // --- payload.cpp
    uint32_t PayloadRegister(PayloadKind kind, uint32_t half);

    // --- inputs.cpp
    void SetUpInputs(ScalarOperation& op);
    void SetUpChannel(ScalarOperation& op, uint32_t reg, SHADER_CHANNEL channel);
    void SetUpAttribute(ScalarOperation& op, uint32_t reg, SHADER_CHANNEL channel, SHADER_USAGE usage);
    void SetUpPosition(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel);
    void SetUpFrontFacing(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel);

    // --- outputs.cpp
    struct Outputs;
    struct Target;
    Outputs ListOutputs() const;
    void LimitDepth(ScalarOperation& op, const Outputs& outputs);
    void WriteOutputs(ScalarOperation& op);
    void WriteTarget(ScalarOperation& op, const Outputs& outputs, const Target& target, uint32_t half);
    uint32_t HeaderWithMask(ScalarOperation& op, uint32_t half);

    const CPixelShader& shader_;
    const SPixelCompileState& state_;
    const SPixelPayload& payload_;
    CPixelTranslationContext& context_;
    RefPtr<CScalarTranslator> scalar_;
};

} // namespace OXA
