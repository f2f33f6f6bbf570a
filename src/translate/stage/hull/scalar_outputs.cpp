// What a hull kernel leaves in the memory of the patch: see dispatch.h.
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/scalar_stage_message.h"
#include "translate/common/flow_control.h"
#include "translate/scalar/operands.h"
#include "translate/stage/hull/factor_corrections.h"
#include "translate/stage/hull/scalar_translator.h"
#include "translate/stage/vertex/scalar_path.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kFirstComponentBit = 16; // in the number that chooses components

} // namespace

SPatchRegister CScalarHullShaderTranslator::KeepInPatch(ScalarOperation& op, const SPatchRegister& place)
{
    const uint32_t rows = dispatch_.CountRows(place.kind);
    if (!place.index)
        return {place.kind, std::min(place.number, rows - 1), {}};
    return {place.kind, 0, ChooseNumber(op, *place.index, place.number, rows)};
}

void CScalarHullShaderTranslator::ReadPatchRegister(ScalarOperation& op, const SPatchRegister& place,
                                                    uint32_t into)
{
    const SPatchRegister kept = KeepInPatch(op, place);
    ReadStageRow(op, hull_.outputHandle(), dispatch_.patch.RowOf(kept), into, kept.index);
}

void CScalarHullShaderTranslator::WritePatchRegister(ScalarOperation& op, const SPatchRegister& place,
                                                     uint32_t from, uint8_t mask)
{
    const SPatchRegister kept = KeepInPatch(op, place);
    if (!PatchWrites::CanWait(*this, kept))
        return WriteRegister(op, kept, from, mask);
    PatchWrites::Write& write = writes_.Of(kept);
    if (write.components == 0)
        write.value = op.NewValue();
    op.Op(IROpcode::Vec4Move).Dst({write.value, mask, IRDataType::S32}).Src(from);
    write.components |= mask;
}

void CScalarHullShaderTranslator::FlushWrites(ScalarOperation& op)
{
    writes_.Flush([&](uint32_t reg, const PatchWrites::Write& write) {
        WriteRegister(op, {ILRegister::PatchOutput, reg, {}}, write.value, write.components);
    });
}

void CScalarHullShaderTranslator::WriteRegister(ScalarOperation& op, const SPatchRegister& place,
                                                uint32_t from, uint8_t mask)
{
    const SScalarStageAccess access = {
        .row = dispatch_.patch.RowOf(place), .addsRows = place.index.has_value(), .choosesComponents = true};
    CIRStep write = op.ir.Op(IROpcode::ScalarStageWrite,
                             {.sources = 2u + access.addsRows + kChannelCount, .stage = &access});
    write.Src(hull_.outputHandle());
    if (place.index)
        write.Src(*place.index);
    write.Src(IRValue::Immediate(uint32_t{mask} << kFirstComponentBit));
    for (uint32_t channel = 0; channel < kChannelCount; ++channel)
        write.Src(op.RegisterOf(from, channel, 0));
}

// Two registers leave with each message.
void CScalarHullShaderTranslator::WriteRows(ScalarOperation& op, uint32_t row,
                                            const std::optional<uint32_t>& furtherRows,
                                            bool choosesComponents)
{
    constexpr uint32_t kRowsOfMessage = 2;
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    if (outputs.GetCount() == 0)
        return;
    for (uint32_t first = 0; first <= outputs.GetMaxNumber(); first += kRowsOfMessage) {
        const uint32_t masks[] = {WrittenComponents(outputs, first), WrittenComponents(outputs, first + 1)};
        if (masks[0] == 0 && masks[1] == 0)
            continue;
        const uint32_t begin = masks[0] == 0, end = masks[1] == 0 ? 1 : 2;
        const uint32_t components = begin == 0 ? masks[0] | masks[1] << kChannelCount : masks[1];
        const SScalarStageAccess access = {.row = row + first + begin,
                                           .addsRows = furtherRows.has_value(),
                                           .choosesComponents = choosesComponents};
        CIRStep write =
            op.ir.Op(IROpcode::ScalarStageWrite,
                     {.sources = 1u + access.addsRows + choosesComponents + (end - begin) * kChannelCount,
                      .stage = &access});
        write.Src(hull_.outputHandle());
        if (furtherRows)
            write.Src(*furtherRows);
        if (choosesComponents)
            write.Src(IRValue::Immediate(components << kFirstComponentBit));
        for (uint32_t i = begin; i < end; ++i)
            for (uint32_t channel = 0; channel < kChannelCount; ++channel)
                write.Src(hull_.outputs(first + i, channel, 0, 0));
    }
}

void CScalarHullShaderTranslator::WriteControlPoint(ScalarOperation& op)
{
    if (setup.program->outputs->GetCount() == 0) {
        if (role_.isAwaited) // what they have written for their patch
            AwaitWrites(op, 0, {});
        return;
    }
    const uint32_t rows = hull_.translated.Take(1);
    op.One(IROpcode::ScalarMultiplyAddS32, 0)
        .Dst(rows)
        .Src(hull_.controlPoint())
        .Src(IRValue::Immediate(dispatch_.patch.RowsOfPoint()))
        .Src(IRValue::Immediate(0u));
    ScalarVertexPath path(*scalar_, op.ir);
    VertexSteps(path, setup, state_).WithClampedColors([&] {
        WriteRows(op, dispatch_.patch.FirstPoint(), rows, false);
    });
    if (role_.isAwaited)
        AwaitWrites(op, dispatch_.patch.FirstPoint(), rows);
}

void CScalarHullShaderTranslator::WriteConstants(ScalarOperation& op)
{
    // Phases may share a register, and each writes its own components of it.
    WriteRows(op, SPatchLayout::kFirstConstant, {}, true);
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    if (role_.isAwaited && outputs.GetCount() != 0)
        AwaitWrites(op, SPatchLayout::kFirstConstant + outputs.GetMaxNumber(), {});
}

// The others may read what is written as soon as it can be read here.
void CScalarHullShaderTranslator::AwaitWrites(ScalarOperation& op, uint32_t row,
                                              const std::optional<uint32_t>& furtherRows)
{
    const uint32_t written = op.NewValue(), arrived = hull_.translated.Take(1);
    ReadStageRow(op, hull_.outputHandle(), row, written, furtherRows);
    op.One(IROpcode::ScalarOr, 0).Dst(arrived).Src(written).Src(IRValue::Immediate(1u));
    op.One(IROpcode::KeepAlive, 0).Src(arrived);
}

void CScalarHullShaderTranslator::WriteFactors(ScalarOperation& op, const STessellationFactors& factors,
                                               const Factors& values)
{
    if (!factors.HasAny())
        return;
    const uint32_t low = op.NewValue(), high = op.NewValue();
    uint32_t components = 0;
    for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i) {
        const uint32_t reg = op.RegisterOf(i < kChannelCount ? low : high, i % kChannelCount, 0);
        components |= uint32_t{factors.sources[i].has_value()} << i;
        if (factors.sources[i])
            op.One(IROpcode::RegisterMove, 0).Dst(reg).Src(values[i]);
        else
            op.One(IROpcode::ScalarMove, 0).Dst(reg).Src(IRValue::Immediate(0u));
    }
    components |= CorrectFactors(op, dispatch_, factors, low, high);

    const SScalarStageAccess access = {.row = 0, .choosesComponents = true};
    CIRStep write = op.ir.Op(IROpcode::ScalarStageWrite,
                             {.sources = 2 + STessellationFactors::kDwords, .stage = &access});
    write.Src(hull_.outputHandle()).Src(IRValue::Immediate(components << kFirstComponentBit));
    for (const uint32_t value : {low, high})
        for (uint32_t channel = 0; channel < kChannelCount; ++channel)
            write.Src(op.RegisterOf(value, channel, 0));
}

void CScalarHullShaderTranslator::WriteFactorsOfPhase(ScalarOperation& op)
{
    const STessellationFactors factors(*setup.program->outputs);
    Factors values = {};
    for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i)
        if (factors.sources[i])
            values[i] = hull_.outputs(factors.sources[i]->reg, factors.sources[i]->channel, 0, 0);
    WriteFactors(op, factors, values);
}

// OpenGL: the client's driver sends them where the program has none of its own.
void CScalarHullShaderTranslator::WriteDefaultLevels(ScalarOperation& op)
{
    const STessellationFactors factors(*phase_.patchOutputs);
    frame_.OpenForThread(op, 0);
    for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i) {
        if (!factors.sources[i])
            continue;
        const SOutputChannel& place = *factors.sources[i];
        const uint32_t value = op.NewValue();
        op.One(IROpcode::BroadcastElement, 0)
            .Dst(op.RegisterOf(value, place.channel, 0))
            .Src(IRValue(hull_.tessellationLevels()).Element(i));
        WritePatchRegister(op, {ILRegister::PatchOutput, place.reg, {}}, value,
                           static_cast<uint8_t>(1 << place.channel));
    }
    FlushWrites(op);
    CloseConditional(op);
}

// OpenGL: any control point may have written the factors, which lie among the constants of the patch.
void CScalarHullShaderTranslator::FinishPatch(ScalarOperation& op)
{
    const STessellationFactors factors = FactorsOfPatch(dispatch_, phase_);
    if (!factors.HasAny())
        return;
    if (dispatch_.threads > 1)
        frame_.AwaitOthers(op.ir, hull_.savedHeader());
    LoadThreadValues(op);
    frame_.OpenForThread(op, 0);
    Factors values = {};
    for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i) {
        if (!factors.sources[i])
            continue;
        const uint32_t first = factors.FirstOfRegister(i);
        if (first == i) {
            values[i] = op.NewValue();
            ReadPatchRegister(op, {ILRegister::PatchOutput, factors.sources[i]->reg, {}}, values[i]);
        }
        values[i] = values[first];
    }
    Factors channels = {};
    for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i)
        if (factors.sources[i])
            channels[i] = op.RegisterOf(values[i], factors.sources[i]->channel, 0);
    WriteFactors(op, factors, channels);
    CloseConditional(op);
}

void CScalarHullShaderTranslator::EndThread(ScalarOperation& op)
{
    const SScalarStageAccess access = {.row = 0, .choosesComponents = true, .endOfThread = true};
    op.ir.Op(IROpcode::ScalarStageWrite, {.sources = 2, .stage = &access})
        .Src(hull_.savedHeader())
        .Src(IRValue::Immediate(0u));
}

} // namespace OXA
