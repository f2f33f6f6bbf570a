// What vertex and geometry shaders have in common on the vec4 path, where a thread works on two objects.
#pragma once

#include "ir/program/vec4_contexts.h"
#include "translate/ir_building.h"
#include "translate/stage/vertex/outputs.h"
#include "translate/stage/vertex_place.h"
#include "translate/translator.h"

namespace OXA {

class CVec4Translator;
struct SRegisterField;
struct SStageAccess;
struct SVertexCompileState;
struct Vec4VertexPath;

class CVec4StageTranslator : public CILTranslator
{
public:
    CVec4StageTranslator(const STranslationSetup& setup, const SVertexCompileState& state);
    ~CVec4StageTranslator() override;

    ErrorCode Initialize() override;
    ErrorCode PrepareInputRegisters() override;

protected:
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) override;
    bool IsOpenGL() const { return setup.client == COMPILER_CLIENT_TYPE::OpenGL; }

    // What the client's driver fills for all of these stages.
    void DeclareDriverValues(ErrorCode& status, PayloadKind clipPlanes, PayloadKind constants);
    // For outputs that a program may never write.
    void SetOutputDefault(CIRBuilder& ir, uint32_t output);
    void WriteIndexMaps(CIRBuilder& ir);
    // The last steps in front of the program.
    void BeginProgram(CIRBuilder& ir);
    // All that leaves with the outputs as they are now, and the outputs themselves. The header is that of the
    // messages; further rows stand in it.
    void WriteVertex(CIRBuilder& ir, uint32_t header, const SVertexPlace& place);
    void EndProgram(CIRBuilder& ir);
    // Of a header, which is a whole register of the thread.
    uint32_t HeaderRegisters() const { return registers_.registersPerValue; }
    // Without a value, the field has one.
    void WriteHeaderField(CIRBuilder& ir, uint32_t header, const SRegisterField& field,
                          const std::optional<IRValue>& value = {}) const;
    // --- What the thread reads from the data of its stage: the row of the access, behind the handles in the
    // context's header of reads. Answers its first register.
    uint32_t FetchRow(CIRBuilder& ir, const SStageAccess& access);
    // Rows that component x of a register adds for each object.
    void AddRows(CIRBuilder& ir, SStageAccess& access, uint32_t rows);
    // A number in component x of a new register, at most the last one of `count`.
    uint32_t ChooseNumber(CIRBuilder& ir, const std::optional<IRValue>& index, uint32_t number,
                          uint32_t count);
    uint32_t Objects() const { return setup.HasHalfRegisters() ? 1 : 2; }

    // Of the messages with this header.
    void EnableAllChannels(CIRBuilder& ir, uint32_t header);
    // Of a vertex that leaves.
    virtual ErrorCode ListRows(Array<SVertexRow>& rows) const;

    const SVertexCompileState& state_;
    RefPtr<CVec4Translator> vec4_;
    const SVertexOutputs outputs_;

private:
    void WriteRows(Vec4VertexPath& path, uint32_t header, const SVertexPlace& place);

    CVec4TranslationContext& registers_;
};

} // namespace OXA
