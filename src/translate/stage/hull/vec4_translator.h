// The hull stage on the vec4 path, where a thread works on two control points of a patch.
// What belongs to the patch itself, the first of them does.
#pragma once

#include "translate/stage/hull/steps.h"
#include "translate/stage/vec4_stage.h"

namespace OXA {

// Answers the questions of the shared vec4 stage code for hull programs. Questions about the
// layout are answered from dispatch_, while inputs and patch rows are reached by code that is
// added to the block. The overrides and the shared steps work together through the registers named
// in hull_.
class CVec4HullShaderTranslator : public CVec4StageTranslator
{
public:
    // All but the setup outlive the translator.
    CVec4HullShaderTranslator(const STranslationSetup& setup, const SVertexCompileState& state,
                              const SHullDispatch& dispatch, const SHullRole& role, const CHullPhase& phase);

    ErrorCode DeclarePayloadRegisters() override;
    StageStorage GetStorageKind() const override { return StageStorage::HullPatch; }
    uint32_t CountVertices() const override { return dispatch_.inputPoints; }
    uint32_t GetInputCount() const override { return dispatch_.RowsOfInputs(); }
    // EndOfInputs is one past the last register. Without inputs it is raised to 1, so the answer
    // is 0 and doesn't wrap around to the largest number.
    uint32_t GetMaxInputRegister() const override { return std::max(dispatch_.EndOfInputs(), 1u) - 1; }
    // The same flag makes the epilogue release the inputs on the generations that need it.
    bool FetchesInputs() const override { return dispatch_.pullsInputs; }
    using IStageServices::FetchInput;
    void FetchInput(Vec4Operation& op, const SStageInput& input, uint32_t into) override;
    // The kind of register makes no difference here: the pitch is the same for all of them.
    uint32_t GetControlPointPitch(ILRegister) const override { return dispatch_.patch.RowsOfPoint(); }
    using IStageServices::ReadPatchRegister;
    void ReadPatchRegister(CIRBuilder& ir, const SPatchRegister& place, uint32_t into) override;
    using IStageServices::WritePatchRegister;
    void WritePatchRegister(CIRBuilder& ir, const SPatchRegister& place, uint32_t from,
                            uint8_t mask) override;

protected:
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) override;
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;

private:
    using PatchSteps = HullSteps<CVec4HullShaderTranslator, Vec4Operation>;
    // The steps are built on the translator itself and call its private methods.
    friend PatchSteps;

    void LoadPointNumbers(Vec4Operation& op);
    void PrepareHeader(CIRBuilder& ir);
    void LoadOutputs(Vec4Operation& op);

    // vec4_outputs.cpp
    uint32_t ChooseRow(Vec4Operation& op, const SPatchRegister& place, uint32_t rows);
    uint32_t HeaderFor(CIRBuilder& ir, uint32_t from, uint32_t mask, const std::optional<uint32_t>& offset);
    void WriteRun(CIRBuilder& ir, uint32_t header, uint32_t row, bool addsOffset, uint32_t first,
                  uint32_t count);
    // The outputs are loaded without furtherRows, because their rows are known during translation.
    void ReadRow(Vec4Operation& op, uint32_t row, const std::optional<uint32_t>& furtherRows, uint32_t into);
    void WriteRow(Vec4Operation& op, uint32_t row, const std::optional<uint32_t>& furtherRows, uint32_t mask,
                  uint32_t from);
    // Runs at the end of a control point phase and also at each barrier, so it can be called more
    // than once for a program.
    void WriteControlPoint(Vec4Operation& op);
    void WriteConstants(Vec4Operation& op);
    void AwaitWrites(Vec4Operation& op, uint32_t row, const std::optional<uint32_t>& furtherRows);
    void WriteFactorRows(Vec4Operation& op, uint32_t components, uint32_t low, uint32_t high);
    void LoadLevel(Vec4Operation& op, uint32_t factor, uint32_t component, uint32_t into);
    uint32_t Output(uint32_t reg);

    // vec4_inputs.cpp
    void ReadHandle(CIRBuilder& ir, uint32_t header, uint32_t point, uint32_t into);
    void ReleaseInputs(CIRBuilder& ir);
    void ReleaseHandles(CIRBuilder& ir);

    const SHullDispatch& dispatch_;
    const SHullRole& role_;
    const CHullPhase& phase_;
    // The same object as the setup's context, under its full type. Its place before frame_
    // matters, since members are initialised in the order of their declaration.
    CVec4HullTranslationContext& hull_;
    const HullFrame frame_;
    // Has to be flushed before the control point is written at the end, or held writes would be
    // lost.
    PatchWrites writes_;
};

} // namespace OXA
