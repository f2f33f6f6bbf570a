// The geometry stage on the scalar path of FamC and FamD. A thread works on eight primitives, or on eight
// instances of the program for one primitive.
//
// What a thread leaves in the data of its stage, in rows of four dwords:
//
//     the number of vertices, in two rows      when the program decides about it at run time
//     the marks of the vertices                see VertexMark
//     the vertices                             see vertex/outputs.h; each begins with an even row
#pragma once

#include "translate/scalar/operands.h"
#include "translate/stage/geometry/last_vertex.h"
#include "translate/stage/scalar_stage.h"

#include <span>

namespace OXA {

class CScalarGeometryTranslationContext;

class CScalarGeometryShaderTranslator : public CScalarStageTranslator
{
public:
    // Both states outlive the translator.
    CScalarGeometryShaderTranslator(const STranslationSetup& setup, const SVertexCompileState& state,
                                    const SGeometryDispatch& dispatch);

    uint32_t RowsOfVertex() const { return rowsOfVertex_; }

    ErrorCode Initialize() override;
    ErrorCode DeclarePayloadRegisters() override;
    ErrorCode PrepareInputRegisters() override;
    uint32_t CountVertices() const override { return dispatch_.vertices; }
    bool FetchesInputs() const override { return dispatch_.pullsInputs || dispatch_.sharesPrimitive; }
    void FetchInput(ScalarOperation& op, uint32_t input, uint32_t into) override;
    uint32_t GetVertexPitch() const override;
    void ReadObjectId(ScalarOperation& op, ILRegister kind, uint32_t into) override;

protected:
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) override;
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;

private:
    // scalar_inputs.cpp
    void ListInputRegisters(uint32_t vertex, Array<uint32_t>& registers, ErrorCode& status);
    uint32_t LoadSharedHandle(ScalarOperation& op, uint32_t vertex);
    void RotateInputs(ScalarOperation& op);
    void TurnSharedHandles(ScalarOperation& op, uint32_t step);

    // scalar_emits.cpp
    void StartCounting(ScalarOperation& op);
    void EmitVertex(ScalarVertexPath& path, uint32_t stream);
    void WriteCountedVertex(ScalarVertexPath& path);
    void WriteNextVertex(ScalarVertexPath& path);
    void MarkLastVertex(ScalarOperation& op, uint32_t mark);
    void CutStrip(ScalarOperation& op);
    void WriteMarks(ScalarOperation& op);
    void EndThread(ScalarVertexPath& path);
    void WriteDwords(ScalarOperation& op, uint32_t row, std::span<const uint32_t> values, bool endsThread);
    ArrayElement MarksAt(uint32_t dword) const;

    const SGeometryDispatch& dispatch_;
    CScalarGeometryTranslationContext& geometry_;
    uint32_t rowsOfVertex_ = 0;
    uint32_t emitted_ = 0;       // while they are counted here
    Array<uint32_t> knownMarks_; // likewise
    // The thread has ended, whatever follows in the main program.
    bool IsBehindEnd() const { return isFinished_ && IsMainFunction(); }
    bool isFinished_ = false;

    // Registers that functions may name before the prologue fills them.
    SIndexedArray marks_;                   // when the kernel counts
    std::optional<uint32_t> turnedHandles_; // of the vertices, if instances share turned ones: the first
};

} // namespace OXA
