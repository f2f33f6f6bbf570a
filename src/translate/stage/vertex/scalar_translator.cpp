#include "translate/stage/vertex/scalar_translator.h"

#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/scalar_stage_message.h"
#include "translate/payload_registers.h"
#include "translate/profiling.h"
#include "translate/stage/vertex/scalar_path.h"

namespace OXA {

RefPtr<CScalarVertexShaderTranslator> CScalarVertexShaderTranslator::Create(const STranslationSetup& setup,
                                                                            const SVertexCompileState& state)
{
    return Initialized(MakeRef<CScalarVertexShaderTranslator>(setup, state));
}

CScalarVertexShaderTranslator::CScalarVertexShaderTranslator(const STranslationSetup& setup,
                                                             const SVertexCompileState& state)
    : CILTranslator(setup), state_(state),
      context_(static_cast<CScalarVertexTranslationContext&>(setup.context)),
      outputs_(*setup.program->outputs)
{
}

CScalarVertexShaderTranslator::~CScalarVertexShaderTranslator() = default;

ErrorCode CScalarVertexShaderTranslator::Initialize()
{
    scalar_ = CScalarTranslator::Create(setup, *this);
    return SuccessIf(static_cast<bool>(scalar_), ErrorCode::OutOfMemory);
}

bool CScalarVertexShaderTranslator::AddsVertexId() const
{
    return state_.addsVertexId && setup.program->vertexId.isDeclared;
}

ErrorCode CScalarVertexShaderTranslator::DeclarePayloadRegisters()
{
    const SShaderILState& program = *setup.program;
    ErrorCode status = ErrorCode::Success;
    const auto declare = [&](const SPayloadItem& item, uint32_t reg) {
        context_.DeclareSpecialRegister(status, item, reg);
    };
    declare({PayloadKind::ThreadHeader}, context_.threadHeader());
    declare({PayloadKind::ScalarVertexOutputHandle}, context_.outputHandle());
    for (uint32_t i = 0; i < static_cast<uint32_t>(std::popcount(state_.clipPlanes) + 1) / 2; ++i)
        declare({PayloadKind::ScalarVertexClipPlanes, i}, context_.clipPlanes(i));
    if (AddsVertexId())
        declare({PayloadKind::ScalarVertexMarkedInput}, context_.markedInput());
    for (uint32_t i = 0; i < 2; ++i) {
        if (state_.transformsPosition)
            declare({PayloadKind::ScalarVertexTransform, i}, context_.positionTransform(i));
        if (state_.transformsForPlanes)
            declare({PayloadKind::ScalarVertexPlanePosition, i}, context_.planePosition(i));
    }
    DeclareScalarConstants(status, context_, *program.constantRegisters, PayloadKind::ScalarVertexConstants);
    Merge(status, DeclarePreparedRegisters(context_, GetInputDescriptor(), false));

    const CShaderInputDecl& inputs = *program.inputs;
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber() && !ReadsInputsFromStageData(); ++reg)
        for (uint32_t channel = 0; inputs.IsDeclared(reg) && channel < kChannelCount; ++channel)
            declare({PayloadKind::ScalarVertexInput, reg, channel}, context_.inputs(reg, channel, 0, 0));
    return status;
}

ErrorCode CScalarVertexShaderTranslator::PrepareInputRegisters()
{
    return PlaceScalarArrays(context_, *setup.program);
}

ErrorCode CScalarVertexShaderTranslator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    return scalar_->TranslateInstruction(il, block);
}

// --- Inputs

bool CScalarVertexShaderTranslator::ReadsInputsFromStageData() const
{
    return setup.program->inputs->GetCount() > kMostInputsInPayload;
}

void CScalarVertexShaderTranslator::ReadStageInput(ScalarOperation& op, uint32_t input, uint32_t into)
{
    const CShaderInputDecl& inputs = *setup.program->inputs;
    SScalarStageAccess access;
    for (uint32_t reg = 0; reg < input; ++reg)
        access.row += inputs.IsDeclared(reg);
    const uint32_t row = context_.translated.Take(kChannelCount);
    op.ir.Op(IROpcode::ScalarStageRead, {.sources = 1, .blockRegisters = kChannelCount, .stage = &access})
        .Dst(row)
        .Src(context_.outputHandle());
    CIRStep split = op.ir.Op(IROpcode::RegisterSplit, {.parts = kChannelCount});
    split.Src(row);
    for (uint32_t channel = 0; channel < kChannelCount; ++channel)
        split.Dst(op.RegisterOf(into, channel, 0));
    if (AddsVertexId() && input == setup.program->vertexId.reg)
        AddVertexId(op, into);
}

// The hardware counts from 0 in each draw call.
void CScalarVertexShaderTranslator::AddVertexId(ScalarOperation& op, uint32_t value)
{
    const auto channels = static_cast<uint32_t>(setup.program->vertexId.channels);
    if (channels == 0)
        return;
    const uint32_t id = op.RegisterOf(value, std::countr_zero(channels), 0);
    op.One(IROpcode::ScalarAddS32, 0).Dst(id).Src(IRValue(context_.markedInput()).Element(0)).Src(id);
}

ErrorCode CScalarVertexShaderTranslator::EmitPrologue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarVertexPath path(*scalar_, ir);
    EmitDenormModeSetup(setup, *this, ir);
    if (AddsVertexId() && !ReadsInputsFromStageData())
        AddVertexId(path.op, context_.inputs(setup.program->vertexId.reg, 0, 0, 0));
    ClearRegisters(path.op);
    if (state_.transformsPosition)
        VertexSteps(path, setup, state_).TransformPosition();
    StoreIndexedInputs(path.op);
    EmitProfilingStart(setup, *this, ir);
    if (context_.returnStackSize != 0)
        ir.Op(IROpcode::ReturnStackInitialise).Src(context_.returnStack());
    return ir.Status();
}

// Temporaries, and the outputs that OpenGL's programs may leave out.
void CScalarVertexShaderTranslator::ClearRegisters(ScalarOperation& op)
{
    const auto clear = [&](const CShaderDecl& declared, RegisterTable<4>& registers) {
        for (uint32_t i = 0; declared.GetCount() != 0 && i <= declared.GetMaxNumber(); ++i)
            if (declared.IsDeclared(i))
                op.Op(IROpcode::Vec4Move).Dst(registers(i, 0, 0, 0)).Src(IRValue::Immediate(0u));
    };
    clear(*setup.program->temporaries, context_.temporaries);
    if (setup.client == COMPILER_CLIENT_TYPE::OpenGL)
        clear(*setup.program->outputs, context_.outputs);
}

// --- Outputs

ErrorCode CScalarVertexShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarVertexPath path(*scalar_, ir);
    LoadIndexedOutputs(path.op);
    VertexSteps steps(path, setup, state_);
    steps.WriteHeader(outputs_);
    if (state_.clampsColors && setup.client == COMPILER_CLIENT_TYPE::OpenGL)
        steps.ClampColors();
    WriteVertex(path);
    if (setup.hardware.Has(Workaround::KeepsHeaderToThreadEnd))
        ir.Op(IROpcode::KeepAlive)
            .Set(&CIRTransfer::access, {.readsDeclaredRegisters = true})
            .Src(context_.threadHeader());
    return ir.Status();
}

void CScalarVertexShaderTranslator::WriteVertex(ScalarVertexPath& path)
{
    constexpr uint32_t kRowsOfMessage = 2;
    CIRBuilder& ir = path.op.ir;
    Array<SVertexRow> rows;
    ir.Check(ListVertexRows(setup, state_, outputs_, rows));
    for (uint32_t first = 0; first < rows.Size() && ir; first += kRowsOfMessage) {
        const uint32_t count = std::min(rows.Size() - first, kRowsOfMessage);
        const SScalarStageAccess access = {.row = first, .endOfThread = first + count == rows.Size()};
        if (access.endOfThread)
            EmitProfilingEnd(setup, *this, ir);
        CIRStep write =
            ir.Op(IROpcode::ScalarStageWrite, {.sources = 1 + count * kChannelCount, .stage = &access});
        write.Src(context_.outputHandle());
        uint32_t invariant = 0;
        for (uint32_t i = 0; i < count; ++i) {
            const SVertexRow& row = rows[first + i];
            const uint32_t value = row.isHeader ? path.Header(row.number) : path.Output(row.number);
            for (uint32_t channel = 0; channel < kChannelCount; ++channel)
                write.Src(path.op.RegisterOf(value, channel, 0));
            invariant |= row.isInvariant ? 0b1111u << (1 + i * kChannelCount) : 0;
        }
        write.Set(&CIRScalarStageMessage::unfoldedSources, invariant);
    }
}

} // namespace OXA
