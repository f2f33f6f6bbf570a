// The pixel stage, where a thread works on 8, 16 or 32 pixels.
//
// Operations that every stage has are the scalar back translator's. The stage adds its own (operations.h),
// and surrounds the program: it declares what the thread brings (payload.cpp), computes the inputs of each
// pixel (inputs.cpp) and writes the outputs to the render targets (outputs.cpp).
#pragma once

#include "declaration_codes.h"
#include "shader/loop_to_leave.h"
#include "support/arrays.h"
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
    const Array<SLoopToLeave>& loopsToLeave; // by address
};

class CPixelShaderTranslator : public CILTranslator
{
public:
    // What the translation names outlives it.
    CPixelShaderTranslator(const STranslationSetup& setup, const SPixelTranslation& translation);
    ~CPixelShaderTranslator() override;

    ErrorCode Initialize() override;
    ErrorCode DeclarePayloadRegisters() override;
    ErrorCode PrepareInputRegisters() override;
    bool HasDiscard() const override;
    bool HasReplaceableComparisons() const override;
    bool HasColorKey(uint32_t sampler) const override;
    void ApplyColorKey(ScalarOperation& op, uint32_t sampler) override;
    bool CountsLinesFromBelow() const override;
    std::optional<uint32_t> FindOwnRegister(ILRegister kind, uint32_t number) override;
    uint32_t HeaderWithMask(ScalarOperation& op, uint32_t half) override
    {
        return HeaderWithMask(op, half, false);
    }
    std::optional<uint32_t> GetCoverage(uint32_t half) override;
    uint32_t GetStageValue() const override;

    bool WritesTarget(uint32_t target) const;
    // loop_exits.cpp: whether pixels without an effect stay in loops for a while. Those without the flag have
    // been discarded.
    bool HasPatience() const { return patience_.has_value(); }
    void LimitPatience(ScalarOperation& op, uint32_t kept);
    // target_read.cpp: the colour that a pixel of a render target has now. Without a number, it is that of
    // the sample that the thread or the phase runs for.
    uint32_t ReadTarget(ScalarOperation& op, uint32_t target, const std::optional<IRValue>& sample);
    // evaluation.cpp: an operation of the program asks for an input at another place.
    void EvaluateInput(ScalarOperation& op);

protected:
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) override;
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;

private:
    ErrorCode TranslateOperation(const CShaderInstruction& il, CIRBlock& block);

    // --- payload.cpp
    uint32_t PayloadRegister(PayloadKind kind, uint32_t half);

    // --- inputs.cpp
    // Programs may want positions counted from the other side than the target's lines, but not differences.
    bool TurnsPositions() const;
    void SetUpInputs(ScalarOperation& op);
    void SetUpChannel(ScalarOperation& op, uint32_t reg, SHADER_CHANNEL channel);
    struct AttributeChannel
    {
        uint32_t input;
        uint32_t channel;
        SHADER_INTERPOLATION_MODE mode;
    };
    void Interpolate(ScalarOperation& op, const AttributeChannel& from, uint32_t into, uint32_t half);
    void InterpolateBy(ScalarOperation& op, uint32_t weights, const AttributeChannel& from, uint32_t into,
                       uint32_t half);
    void SetUpAttribute(ScalarOperation& op, uint32_t reg, SHADER_CHANNEL channel, SHADER_USAGE usage);
    void SetUpPosition(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel);
    void SetUpFrontFacing(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel);

    // --- samples.cpp
    CIRStep ReadSampleIndex(ScalarOperation& op, uint32_t half);
    void SetUpSampleIndex(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel);
    void SetUpSamplePosition(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel);
    void SetUpHelperMark(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel);
    void LimitCoverage(ScalarOperation& op);
    void LimitCoverageToSample(ScalarOperation& op, uint32_t whole, uint32_t sample, uint32_t half);

    // --- centroids.cpp
    void CorrectCentroids(ScalarOperation& op);
    void ReplaceUncovered(ScalarOperation& op, PayloadKind centroid, PayloadKind pixel, IROpcode atSample);
    void ComputeCentroids(ScalarOperation& op, PayloadKind centroid, IROpcode atSample);

    // --- evaluation.cpp
    uint32_t FindWeights(ScalarOperation& op, bool isLinear);
    std::optional<SHADER_INTERPOLATION_MODE> FindMode(uint32_t input, SHADER_CHANNEL channel) const;

    // --- outputs.cpp
    struct Outputs;
    struct Target;
    Outputs ListOutputs() const;
    bool KnowsSharedValues(const Outputs& outputs) const;
    void LimitDepth(ScalarOperation& op, const Outputs& outputs);
    void WriteOutputs(ScalarOperation& op);
    void WriteNothing(ScalarOperation& op);

    // --- early_exit.cpp
    void FindEarlyDiscards();
    void NoteDiscard(ILOpcode opcode);
    ErrorCode EndEmptyThread(CIRBlock& block);

    // --- loop_exits.cpp
    const SLoopToLeave* FindLoopToLeave(const CShaderInstruction& il) const;
    bool NeighboursEndLoops() const;
    void BeginWithPatience(ScalarOperation& op);
    void StartPatience(ScalarOperation& op);
    ErrorCode LeaveWithoutEffect(const SLoopToLeave& loop, CIRBlock& block);

    // --- phases.cpp
    bool IsInPhase() const;
    bool HasPhases() const;
    void FindWrittenOutputs();
    void FindOutputsWrittenBy(CShaderILFunction& function);
    void OpenPhase(ScalarOperation& op);
    void KeepCoveredSamples(ScalarOperation& op);
    void ClosePhase(ScalarOperation& op);
    void EndPhases(ScalarOperation& op);
    void SetUpSampleOfPhase(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel, SHADER_USAGE usage);
    void MoveToSample(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel);

    // --- byte_test.cpp
    void ReadTestedBytes(ScalarOperation& op);
    void TestBytes(ScalarOperation& op);
    void TestBytesOf(ScalarOperation& op, uint32_t face);

    // --- fog.cpp
    void SetUpFog(ScalarOperation& op);
    void ApplyFog(ScalarOperation& op, const Outputs& outputs);

    // --- blending.cpp
    void Blend(ScalarOperation& op, Target& target);

    // --- target_read.cpp
    uint32_t ReadThroughSampler(ScalarOperation& op, uint32_t target, const std::optional<IRValue>& sample);
    uint32_t ReadDirectly(ScalarOperation& op, uint32_t target, const std::optional<IRValue>& sample);

    // --- round_points.cpp
    void RoundPoints(ScalarOperation& op, bool onlyDiscards = false);

    // --- target_write.cpp
    struct TargetWrite;
    void WriteTarget(ScalarOperation& op, const Outputs& outputs, const Target& target, uint32_t half);
    void AddColors(ScalarOperation& op, const Outputs& outputs, const Target& target, uint32_t half,
                   TargetWrite& write);
    void AddClearColor(ScalarOperation& op, const Target& target, uint32_t half, TargetWrite& write);
    void Send(ScalarOperation& op, const TargetWrite& write, const Target& target, uint32_t half);
    uint32_t HeaderWithMask(ScalarOperation& op, uint32_t half, bool isEmpty);

    const CPixelShader& shader_;
    const SPixelCompileState& state_;
    const SPixelPayload& payload_;
    const Array<SLoopToLeave>& loopsToLeave_;
    CPixelTranslationContext& context_;
    RefPtr<CScalarTranslator> scalar_;
    // Of a phase: its sample, as the program counts it and as writes name it, where it lies in the pixel, and
    // the weights of inputs there.
    uint32_t sample_ = 0;
    uint32_t sampleOfWrites_ = 0;
    uint32_t samplePlace_ = 0;
    uint32_t sampleWeights_[6][2] = {};
    // What the phase, which is translated first, wants of the whole pixel, for each half; 0 for nothing.
    uint32_t wholeCoverage_[2] = {};
    static constexpr uint32_t kStencilOutput = 31;
    uint32_t writtenOutputs_ =
        0; // by the function that is translated: a bit for each register, and for stencil
    uint32_t earlyDiscards_ = 0; // those to come after which the thread may end
    bool mayBeEmpty_ = false;
    uint32_t byteTestValues_ = 0;      // the driver's constants for it
    uint32_t testedBytes_[2] = {};     // by half, with their place
    std::optional<uint32_t> patience_; // a value with one component: see loop_exits.cpp
    float limitedPatience_ = 0;        // of pixels without an effect, with what any loop leaves to others
    uint32_t fog_ = 0;                 // a value of the translator: the input of the formula, and its result
};

} // namespace OXA
