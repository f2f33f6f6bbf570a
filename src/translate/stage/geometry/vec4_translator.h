// The geometry stage on the vec4 path. A thread works on two primitives, or on two instances of the program
// for one primitive.
//
// What a thread leaves in the data of its stage is what the other path leaves. FamA and FamB have the number
// of vertices in the header of the last message only.
#pragma once

#include "ir/classes/alu/register_arrays.h"
#include "translate/stage/geometry/last_vertex.h"
#include "translate/stage/vec4_stage.h"

namespace OXA {

struct SStageAccess;

class CVec4GeometryShaderTranslator : public CVec4StageTranslator
{
public:
    // Both states outlive the translator.
    CVec4GeometryShaderTranslator(const STranslationSetup& setup, const SVertexCompileState& state,
                                  const SGeometryDispatch& dispatch);

    ErrorCode Initialize() override;
    ErrorCode DeclarePayloadRegisters() override;
    StageStorage GetStorageKind() const override
    {
        return dispatch_.sharesPrimitive ? StageStorage::Domain : StageStorage::OfObjects;
    }
    uint32_t CountVertices() const override { return dispatch_.vertices; }
    bool FetchesInputs() const override { return dispatch_.pullsInputs; }
    void FetchInput(Vec4Operation& op, const SStageInput& input, uint32_t into) override;
    uint32_t RowsOfVertex() const { return rowsOfVertex_; }

protected:
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) override;
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;
    ErrorCode ListRows(Array<SVertexRow>& rows) const override;

private:
    // vec4_inputs.cpp
    void ReadInstanceIds(CIRBuilder& ir);
    void RotateInputs(CIRBuilder& ir);
    void RotateRegisters(CIRBuilder& ir, uint32_t step);
    void JoinRotated(CIRBuilder& ir);
    void LoadHandle(CIRBuilder& ir, CIRArrayElementRead::Handle handle,
                    const std::optional<uint32_t>& index = {});
    void FindFinishCounter(CIRBuilder& ir);
    void ReleaseInputs(CIRBuilder& ir);
    uint32_t CountThreads() const; // of a primitive

    void PrepareHeader(CIRBuilder& ir);
    void StartCounting(CIRBuilder& ir);
    void EmitVertex(CIRBuilder& ir, uint32_t stream);
    void WriteCountedVertex(CIRBuilder& ir);
    void WriteNextVertex(CIRBuilder& ir);
    void MarkLastVertex(CIRBuilder& ir, uint32_t mark);
    void CutStrip(CIRBuilder& ir);
    void EndThread(CIRBuilder& ir);
    void WriteCountIntoHeader(CIRBuilder& ir);
    // The vec4s of marks, whose registers lie side by side.
    uint32_t MarkRows() const { return 2 * dispatch_.emits.MarkBlocks(); }
    uint32_t InputRegistersOfVertex() const;

    static constexpr uint32_t kTopologyDword = 2; // of the thread's header

    const SGeometryDispatch& dispatch_;
    CVec4GeometryTranslationContext& context_;
    uint32_t rowsOfVertex_ = 0;
    uint32_t emitted_ = 0; // while they are counted here
    Array<uint32_t> knownMarks_;
    // The thread has ended, whatever follows in the main program.
    bool IsBehindEnd() const { return isFinished_ && IsMainFunction(); }
    bool isFinished_ = false;

    // Registers that functions may name before the prologue fills them.
    uint32_t marks_ = 0;               // the first one, when the kernel counts
    std::optional<uint32_t> turnedBy_; // as many vertices, while the thread fetches inputs
};

} // namespace OXA
