/*
 * Sets up the payload of a vertex program on the scalar path and emits the code before and after
 * it. Inputs come in one of two ways, and FetchesInputs decides which for the whole translation:
 * either the payload has them and the prologue corrects them once, or FetchInput reads and
 * corrects them at each use. Declaration, prologue and fetch must agree on that choice.
 */
#include "translate/stage/vertex/scalar_translator.h"

#include "translate/payload_registers.h"
#include "translate/stage/vertex/scalar_path.h"

namespace OXA {

// The context in the setup has to be that of a scalar vertex program, as the cast doesn't check
// it.
CScalarVertexShaderTranslator::CScalarVertexShaderTranslator(const STranslationSetup& setup,
                                                             const SVertexCompileState& state)
    : CScalarStageTranslator(setup, state),
      vertex_(static_cast<CScalarVertexTranslationContext&>(setup.context))
{
}

// Also decides whether markedInput is declared, so code that reads this register has to ask here
// first.
bool CScalarVertexShaderTranslator::AddsVertexId() const
{
    return state_.addsVertexId && setup.program->vertexId.isDeclared;
}

ErrorCode CScalarVertexShaderTranslator::DeclarePayloadRegisters()
{
    ErrorCode status = ErrorCode::Success;
    const auto declare = [&](const SPayloadItem& item, uint32_t reg) {
        vertex_.DeclareSpecialRegister(status, item, reg);
    };
    declare({PayloadKind::ThreadHeader}, vertex_.threadHeader());
    declare({PayloadKind::ScalarVertexOutputHandle}, vertex_.outputHandle());
    if (AddsVertexId())
        declare({PayloadKind::ScalarVertexMarkedInput}, vertex_.markedInput());
    // Each matrix takes two registers, declared only if the state asks for the transform.
    for (uint32_t i = 0; i < 2; ++i) {
        if (state_.transformsPosition)
            declare({PayloadKind::ScalarVertexTransform, i}, vertex_.positionTransform(i));
        if (state_.transformsForPlanes)
            declare({PayloadKind::ScalarVertexPlanePosition, i}, vertex_.planePosition(i));
    }
    DeclareDriverValues(status, PayloadKind::ScalarVertexClipPlanes, PayloadKind::ScalarVertexConstants);

    const CShaderInputDecl& inputs = *setup.program->inputs;
    // Inputs that are fetched have no place in the payload, so the loop ends at once for them.
    // Otherwise all four channels of a declared input are declared, whatever the program reads.
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber() && !FetchesInputs(); ++reg)
        for (uint32_t channel = 0; inputs.IsDeclared(reg) && channel < kChannelCount; ++channel)
            declare({PayloadKind::ScalarVertexInput, reg, channel}, vertex_.inputs(reg, channel, 0, 0));
    return status;
}

ErrorCode CScalarVertexShaderTranslator::PrepareInputRegisters()
{
    return PlaceScalarArrays(vertex_, *setup.program, FetchesInputs() ? 0 : kNoInputArray);
}

// --- Inputs

bool CScalarVertexShaderTranslator::FetchesInputs() const
{
    // The count decides, not the highest register number: 16 inputs still come in the payload, 17
    // are fetched.
    return setup.program->inputs->GetCount() > kMostInputsInPayload;
}

// The row is the number of inputs before this one, not its register number. The row holds the
// hardware's own count, so the vertex id is corrected after each fetch.
void CScalarVertexShaderTranslator::FetchInput(ScalarOperation& op, uint32_t input, uint32_t into)
{
    ReadStageRow(op, vertex_.outputHandle(), CountInputsBefore(input), into);
    if (AddsVertexId() && input == setup.program->vertexId.reg)
        AddVertexId(op, into);
}

// The hardware counts from 0 in each draw call.
void CScalarVertexShaderTranslator::AddVertexId(ScalarOperation& op, uint32_t value)
{
    const auto channels = static_cast<uint32_t>(setup.program->vertexId.channels);
    // Without a channel, the count of trailing zeros below would be 32, which names no component.
    if (channels == 0)
        return;
    const uint32_t id = op.RegisterOf(value, std::countr_zero(channels), 0);
    // Element 0 is one number for all vertices of the thread: with 100 there, a vertex that the
    // hardware counts as 3 gets 103.
    op.One(IROpcode::ScalarAddS32, 0).Dst(id).Src(IRValue(vertex_.markedInput()).Element(0)).Src(id);
}

// --- Around the program

ErrorCode CScalarVertexShaderTranslator::EmitPrologue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarVertexPath path(*scalar_, ir);
    EmitDenormModeSetup(setup, *this, ir);
    // Fetched inputs have no payload register to correct here; FetchInput does it for them.
    if (AddsVertexId() && !FetchesInputs())
        AddVertexId(path.op, vertex_.inputs(setup.program->vertexId.reg, 0, 0, 0));
    ClearRegisters(path.op);
    if (state_.transformsPosition)
        VertexSteps(path, setup, state_).TransformPosition();
    BeginProgram(path.op);
    return ir.Status();
}

uint32_t CScalarVertexShaderTranslator::RowsBehindHeader() const
{
    constexpr uint32_t kHeaderRows = 2;
    const uint32_t outputs = CountRows() - kHeaderRows;
    // Without clip outputs the header is exactly the two rows subtracted above. The gap appears
    // when the outputs are a multiple of four or one short of it: 3 and 4 give 2 free rows, 5 and
    // 6 none.
    const bool leavesGap = setup.client == COMPILER_CLIENT_TYPE::Direct3D9 &&
                           !setup.program->hasClipOutputs && (outputs + 1) % 4 <= 1;
    return leavesGap ? 2 : 0;
}

ErrorCode CScalarVertexShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarVertexPath path(*scalar_, ir);
    // The write itself ends the thread, so work on the outputs has to come before it.
    WriteVertex(path, {.rowsBehindHeader = RowsBehindHeader(), .endsThread = true});
    EndProgram(ir);
    return ir.Status();
}

} // namespace OXA
