// What vertex and geometry shaders have in common on the scalar path of FamC and FamD, where a thread works
// on eight objects: how the program starts, and how a vertex leaves.
#pragma once

#include "ir/payload_kinds.h"
#include "support/arrays.h"
#include "translate/ir_building.h"
#include "translate/stage/vertex/outputs.h"
#include "translate/stage/vertex_place.h"
#include "translate/translator.h"

namespace OXA {

class CScalarStageTranslationContext;
class CScalarTranslator;
struct ScalarOperation;
struct ScalarVertexPath;
struct SVertexCompileState;

class CScalarStageTranslator : public CILTranslator
{
public:
    CScalarStageTranslator(const STranslationSetup& setup, const SVertexCompileState& state);
    ~CScalarStageTranslator() override;

    ErrorCode Initialize() override;
    // Rows of a vertex that leaves.
    uint32_t CountRows() const { return rows_.Size(); }

protected:
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) override;

    // What the client's driver fills for all of these stages.
    void DeclareDriverValues(ErrorCode& status, PayloadKind clipPlanes, PayloadKind constants);
    // Temporaries, and the outputs that OpenGL's programs may leave out.
    void ClearRegisters(ScalarOperation& op);
    // The last steps in front of the program.
    void BeginProgram(ScalarOperation& op);
    // All that leaves with the outputs as they are now, and the outputs themselves.
    void WriteVertex(ScalarVertexPath& path, const SVertexPlace& place);
    // The data of a stage leaves out inputs that are not declared.
    uint32_t CountInputsBefore(uint32_t input) const;
    // Further rows are those that a register adds for each object.
    void ReadStageRow(ScalarOperation& op, uint32_t handle, uint32_t row, uint32_t into,
                      const std::optional<uint32_t>& furtherRows = {});
    // A number that a register adds to, at most the last one of `count`.
    uint32_t ChooseNumber(ScalarOperation& op, uint32_t index, uint32_t number, uint32_t count);
    // Refuses inputs that no vertex has.
    bool CheckInput(ScalarOperation& op, uint32_t input) const;
    void EndProgram(CIRBuilder& ir);

    const SVertexCompileState& state_;
    CScalarStageTranslationContext& context_;
    RefPtr<CScalarTranslator> scalar_;
    const SVertexOutputs outputs_;

private:
    void WriteRows(ScalarVertexPath& path, const SVertexPlace& place);

    Array<SVertexRow> rows_; // of a vertex that leaves
};

} // namespace OXA
