// The hull stage on the scalar path of FamC and FamD. A thread works on eight control points of a patch, on
// up to four of each of two patches, or on one after the other of eight patches.
#pragma once

#include "translate/stage/hull/steps.h"
#include "translate/stage/scalar_stage.h"

namespace OXA {

class CScalarHullTranslationContext;

// Joins three parts: the scalar stage translator it derives from, HullSteps for what both paths do
// alike with the patch, and the row functions below, through which HullSteps reaches the memory.
class CScalarHullShaderTranslator : public CScalarStageTranslator
{
public:
    // All but the setup outlive the translator.
    CScalarHullShaderTranslator(const STranslationSetup& setup, const SVertexCompileState& state,
                                const SHullDispatch& dispatch, const SHullRole& role,
                                const CHullPhase& phase);

    ErrorCode DeclarePayloadRegisters() override;
    ErrorCode PrepareInputRegisters() override;
    StageStorage GetStorageKind() const override { return StageStorage::HullPatch; }
    // The points that come in with the patch, which need not be as many as the program puts out.
    uint32_t CountVertices() const override { return dispatch_.inputPoints; }
    uint32_t GetVertexPitch() const override { return dispatch_.PitchOfInputs(); }
    // The same for each kind of register, hence the unnamed parameter.
    uint32_t GetControlPointPitch(ILRegister) const override { return dispatch_.patch.RowsOfPoint(); }
    bool FetchesInputs() const override { return true; }
    void FetchInput(ScalarOperation& op, uint32_t input, uint32_t into) override;
    bool FetchChosenInput(ScalarOperation& op, const SVertexInput& input, uint32_t into) override;
    void ReadObjectId(ScalarOperation& op, ILRegister kind, uint32_t into) override;
    using IStageServices::ReadPatchRegister;
    // An override hides the other overloads of its name, so the using-declaration above brings
    // them back; the same goes for WritePatchRegister.
    void ReadPatchRegister(ScalarOperation& op, const SPatchRegister& place, uint32_t into) override;
    using IStageServices::WritePatchRegister;
    // Bit i of mask stands for component i. The write may be held in writes_ for a while.
    void WritePatchRegister(ScalarOperation& op, const SPatchRegister& place, uint32_t from,
                            uint8_t mask) override;

protected:
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) override;
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;

private:
    using Mode = SHullDispatch::Mode;
    using PatchSteps = HullSteps<CScalarHullShaderTranslator, ScalarOperation>;
    // HullSteps uses private members by name, among them dispatch_, phase_, hull_, frame_, writes_
    // and setup. Renaming one here means changing the template and the vec4 translator with it.
    friend PatchSteps;

    // Emitted in the prologue, and once more by FinishPatch.
    void LoadPointNumbers(ScalarOperation& op);
    void LoadOutputs(ScalarOperation& op);
    // Decides whether barriers are accepted and whether the epilogue calls FinishPatch.
    bool IsOpenGL() const { return setup.client == COMPILER_CLIENT_TYPE::OpenGL; }

    // scalar_inputs.cpp
    void DeclareInputs(ErrorCode& status);
    uint32_t InputRegister(uint32_t place);
    uint32_t ChooseInputRow(ScalarOperation& op, uint32_t index, uint32_t number);

    // scalar_outputs.cpp
    void ReadRow(ScalarOperation& op, uint32_t row, const std::optional<uint32_t>& furtherRows,
                 uint32_t into);
    void WriteRow(ScalarOperation& op, uint32_t row, const std::optional<uint32_t>& furtherRows,
                  uint32_t mask, uint32_t from);
    uint32_t ChooseRow(ScalarOperation& op, const SPatchRegister& place, uint32_t rows);
    // Register n goes to row + n, plus furtherRows if present. Without choosesComponents whole
    // registers are written, over whatever the row held.
    void WriteRows(ScalarOperation& op, uint32_t row, const std::optional<uint32_t>& furtherRows,
                   bool choosesComponents);
    // Has to follow the writes it waits for.
    void AwaitWrites(ScalarOperation& op, uint32_t row, const std::optional<uint32_t>& furtherRows);
    void WriteControlPoint(ScalarOperation& op);
    void WriteConstants(ScalarOperation& op);
    void WriteFactorRows(ScalarOperation& op, uint32_t components, uint32_t low, uint32_t high);
    void LoadLevel(ScalarOperation& op, uint32_t factor, uint32_t component, uint32_t into);
    uint32_t Output(uint32_t reg);
    void EndThread(ScalarOperation& op);

    const SHullDispatch& dispatch_;
    // Says which part of the hull stage this kernel has: whether it waits, is awaited, goes on
    // with earlier outputs, or ends the thread.
    const SHullRole& role_;
    const CHullPhase& phase_;
    // The setup's context under its own type. It stays above frame_, whose initializer reads it.
    CScalarHullTranslationContext& hull_;
    const HullFrame frame_;
    // Writes to constants that have not been sent yet. It changes from instruction to instruction,
    // and has to be flushed before the thread reads back or ends.
    PatchWrites writes_;
};

} // namespace OXA
