#include "translate/stage/scalar_stage.h"

#include "il/functions.h"
#include "il/instruction_fields.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/scalar_stage_message.h"
#include "translate/payload_registers.h"
#include "translate/profiling.h"
#include "translate/stage/initial_values.h"
#include "translate/stage/vertex/scalar_path.h"

namespace OXA {
CScalarStageTranslator::CScalarStageTranslator(const STranslationSetup& setup,
                                               const SVertexCompileState& state)
    : CILTranslator(setup), state_(state),
      context_(static_cast<CScalarStageTranslationContext&>(setup.context)), outputs_(*setup.program->outputs)
{
}

CScalarStageTranslator::~CScalarStageTranslator() = default;

ErrorCode CScalarStageTranslator::Initialize()
{
    scalar_ = CScalarTranslator::Create(setup, *this);
    return scalar_ ? ListVertexRows(setup, state_, outputs_, false, rows_) : ErrorCode::OutOfMemory;
}

ErrorCode CScalarStageTranslator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    return scalar_->TranslateInstruction(il, block);
}

void CScalarStageTranslator::DeclareDriverValues(ErrorCode& status, PayloadKind clipPlanes,
                                                 PayloadKind constants)
{
    for (uint32_t i = 0; i < static_cast<uint32_t>(std::popcount(state_.clipPlanes) + 1) / 2; ++i)
        context_.DeclareSpecialRegister(status, {clipPlanes, i}, context_.clipPlanes(i));
    DeclareScalarConstants(status, context_, *setup.program->constantRegisters, constants);
    Merge(status, DeclarePreparedRegisters(context_, GetInputDescriptor(), false));
}

void CScalarStageTranslator::ClearRegisters(ScalarOperation& op)
{
    const auto clear = [&](const IRTarget& value) {
        op.Op(IROpcode::Vec4Move).Dst(value).Src(IRValue::Immediate(0u));
    };
    Array<uint8_t> components;
    op.ir.Check(FindInitialValues(*setup.program, components));
    for (uint32_t i = 0; i < components.Size(); ++i)
        if (components[i] && setup.program->temporaries->IsDeclared(i))
            clear({context_.temporaries(i, 0, 0, 0), components[i]});
    const CShaderDecl& outputs = *setup.program->outputs;
    for (uint32_t i = 0; setup.client == COMPILER_CLIENT_TYPE::OpenGL && i <= outputs.GetMaxNumber(); ++i)
        if (outputs.IsDeclared(i))
            clear(context_.outputs(i, 0, 0, 0));
}

void CScalarStageTranslator::BeginProgram(ScalarOperation& op)
{
    StoreIndexedInputs(op);
    if (setup.client == COMPILER_CLIENT_TYPE::OpenGL)
        StoreIndexedOutputs(op);
    EmitProfilingStart(setup, *this, op.ir);
    if (context_.returnStackSize != 0)
        op.ir.Op(IROpcode::ReturnStackInitialise).Src(context_.returnStack());
}

void CScalarStageTranslator::EndProgram(CIRBuilder& ir)
{
    if (setup.hardware.Has(Workaround::KeepsHeaderToThreadEnd))
        ir.Op(IROpcode::KeepAlive)
            .Set(&CIRTransfer::access, {.readsDeclaredRegisters = true})
            .Src(context_.threadHeader());
}

uint32_t CScalarStageTranslator::CountInputsBefore(uint32_t input) const
{
    uint32_t count = 0;
    for (uint32_t reg = 0; reg < input; ++reg)
        count += setup.program->inputs->IsDeclared(reg);
    return count;
}

void CScalarStageTranslator::ReadStageRow(ScalarOperation& op, uint32_t handle, uint32_t row, uint32_t into,
                                          const std::optional<uint32_t>& furtherRows)
{
    const SScalarStageAccess access = {.row = row, .addsRows = furtherRows.has_value()};
    const uint32_t components = context_.translated.Take(kChannelCount);
    CIRStep read =
        op.ir.Op(IROpcode::ScalarStageRead,
                 {.sources = 1u + access.addsRows, .blockRegisters = kChannelCount, .stage = &access});
    read.Dst(components).Src(handle);
    if (furtherRows)
        read.Src(*furtherRows);
    CIRStep split = op.ir.Op(IROpcode::RegisterSplit, {.parts = kChannelCount});
    split.Src(components);
    for (uint32_t channel = 0; channel < kChannelCount; ++channel)
        split.Dst(op.RegisterOf(into, channel, 0));
}

// Behind the last one lies what belongs to others.
uint32_t CScalarStageTranslator::ChooseNumber(ScalarOperation& op, uint32_t index, uint32_t number,
                                              uint32_t count)
{
    const uint32_t chosen = context_.translated.Take(1);
    op.One(IROpcode::ScalarAddU32, 0).Dst(chosen).Src(index).Src(IRValue::Immediate(number));
    op.One(IROpcode::ScalarMinimumU32, 0).Dst(chosen).Src(chosen).Src(IRValue::Immediate(count - 1));
    return chosen;
}

bool CScalarStageTranslator::CheckInput(ScalarOperation& op, uint32_t input) const
{
    if (input < CountVertices() * GetVertexPitch())
        return true;
    op.Refuse();
    return false;
}

void CScalarStageTranslator::WriteVertex(ScalarVertexPath& path, const SVertexPlace& place)
{
    LoadIndexedOutputs(path.op);
    VertexSteps steps(path, setup, state_);
    steps.WriteHeader(outputs_);
    steps.WithClampedColors(place.endsThread, [&] { WriteRows(path, place); });
}

void CScalarStageTranslator::WriteRows(ScalarVertexPath& path, const SVertexPlace& place)
{
    constexpr uint32_t kRowsOfMessage = 2;
    CIRBuilder& ir = path.op.ir;
    for (uint32_t first = 0; first < rows_.Size() && ir; first += kRowsOfMessage) {
        const uint32_t count = std::min(rows_.Size() - first, kRowsOfMessage);
        const SScalarStageAccess access = {.row =
                                               place.row + first + (first != 0 ? place.rowsBehindHeader : 0),
                                           .addsRows = place.furtherRows.has_value(),
                                           .endOfThread = place.endsThread && first + count == rows_.Size()};
        if (access.endOfThread)
            EmitProfilingEnd(setup, *this, ir);
        const uint32_t fixed = 1u + access.addsRows;
        CIRStep write =
            ir.Op(IROpcode::ScalarStageWrite, {.sources = fixed + count * kChannelCount, .stage = &access});
        write.Src(context_.outputHandle());
        if (place.furtherRows)
            write.Src(*place.furtherRows);
        uint32_t invariant = 0;
        for (uint32_t i = 0; i < count; ++i) {
            const SVertexRow& row = rows_[first + i];
            const uint32_t value = row.isHeader ? path.Header(row.number) : path.Output(row.number);
            for (uint32_t channel = 0; channel < kChannelCount; ++channel)
                write.Src(path.op.RegisterOf(value, channel, 0));
            invariant |= row.isInvariant ? 0b1111u << (fixed + i * kChannelCount) : 0;
        }
        write.Set(&CIRScalarStageMessage::unfoldedSources, invariant);
    }
}

} // namespace OXA
