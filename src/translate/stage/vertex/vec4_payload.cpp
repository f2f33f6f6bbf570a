// What a vertex thread brings: the registers that are filled when it starts.
#include "il/il_state.h"
#include "ir/program/vec4_contexts.h"
#include "shader/vertex_compile_state.h"
#include "translate/payload_registers.h"
#include "translate/stage/vertex/vec4_translator.h"

namespace OXA {
namespace {

// Gathers the outcome of the declarations in one status, so that the caller lists the registers
// one after another and returns the status once.
class Payload
{
public:
    explicit Payload(CVec4VertexTranslationContext& context) : context_(context) {}

    void Declare(PayloadKind kind, uint32_t reg, uint32_t index = 0, uint32_t span = 1)
    {
        context_.DeclareSpecialRegister(status, {kind, index}, reg, span);
    }
    template <class Table>
    void DeclareFirst(uint32_t count, PayloadKind kind, Table& table)
    {
        for (uint32_t i = 0; i < count; ++i)
            Declare(kind, table(i), i);
    }

    // Each has a register, and all together are a run, for programs that index them.
    void DeclareInputs(const CShaderInputDecl& inputs)
    {
        // Without inputs no run is taken, and allInputCount and allInputs keep what they had.
        if (inputs.GetCount() == 0)
            return;
        for (uint32_t i = 0; i <= inputs.GetMaxNumber(); ++i)
            if (inputs.IsDeclared(i))
                Declare(PayloadKind::VertexInput, context_.inputs(i), i);
        // The run has registers besides the single ones but is declared with the same payload
        // kind, from the lowest number on. JoinIndexedInputs later takes this count for its parts.
        context_.allInputCount = inputs.GetCount();
        context_.allInputs.Set(context_.translated.Take(context_.allInputCount));
        Declare(PayloadKind::VertexInput, context_.allInputs(), inputs.GetMinNumber(),
                context_.allInputCount);
    }

    ErrorCode status = ErrorCode::Success;

private:
    CVec4VertexTranslationContext& context_;
};

} // namespace

ErrorCode CVec4VertexShaderTranslator::DeclarePayloadRegisters()
{
    constexpr uint32_t kBytesInRegister = 32;
    // Four rows of four elements, two rows to a register, as PayloadRow counts them: row 3 starts
    // at element 4 of register 1.
    constexpr uint32_t kMatrixRegisters = 2;
    const SShaderILState& program = *setup.program;

    Payload payload(context_);
    payload.Declare(PayloadKind::ThreadHeader, context_.threadHeader());
    // One byte for each input: 32 inputs fit in one register, 33 take two. FixInputs divides by
    // the same number, so both must change together.
    if (FixesInputs())
        payload.DeclareFirst(program.inputs->GetCount() > kBytesInRegister ? 2 : 1, PayloadKind::VertexFixUp,
                             context_.fixUps);
    if (AddsVertexId())
        payload.Declare(PayloadKind::VertexId, context_.vertexId());
    if (state_.transformsPosition)
        payload.DeclareFirst(kMatrixRegisters, PayloadKind::VertexTransform, context_.positionTransform);
    if (state_.transformsForPlanes)
        payload.DeclareFirst(kMatrixRegisters, PayloadKind::VertexPlanePosition, context_.planePosition);
    if (WritesExtraPosition()) {
        payload.Declare(PayloadKind::VertexExtraPosition, context_.extraPositions(0));
        // WriteExtraPosition reads the second register only for the flip, so it is declared only
        // then.
        if (state_.flipsExtraPosition)
            payload.Declare(PayloadKind::VertexSecondExtraPosition, context_.extraPositions(1));
    }
    DeclareDriverValues(payload.status, PayloadKind::VertexClipPlanes, PayloadKind::VertexConstants);
    payload.DeclareInputs(*program.inputs);
    return payload.status;
}

} // namespace OXA
