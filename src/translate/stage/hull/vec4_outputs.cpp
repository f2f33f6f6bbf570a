// What a vec4 kernel reads of its patch and leaves there: see dispatch.h. Each of the two objects has its own
// place in every message, behind the handle of the patch.
#include "ir/classes/alu/field_write.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/stage_message.h"
#include "translate/stage/hull/factor_corrections.h"
#include "translate/stage/hull/vec4_translator.h"
#include "translate/stage/vertex/vec4_path.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kMostInMessage = 14;

} // namespace

// Components that the objects write, and what their offsets are.
uint32_t CVec4HullShaderTranslator::HeaderFor(CIRBuilder& ir, uint32_t from, uint32_t mask,
                                              const std::optional<uint32_t>& offset)
{
    if (mask == kAllComponents && !offset)
        return from;
    const uint32_t header = hull_.translated.Take(1);
    if (mask != kAllComponents) {
        ir.Op(IROpcode::FieldWriteImmediate)
            .NoMask()
            .Set(&CIRFieldWrite::field,
                 {.dword = 5, .firstBit = 8, .bits = 8, .value = mask | mask << kChannelCount})
            .Dst(header)
            .Src(from);
        from = header;
    }
    for (uint32_t object = 0; object < 2 && offset; ++object) {
        ir.Op(IROpcode::FieldWriteRegister)
            .NoMask()
            .Set(&CIRFieldWrite::field, {.dword = 3 + object, .readsSecondHalf = object == 1})
            .Dst(header)
            .Src(from)
            .Src(IRValue(*offset).Channel(0));
        from = header;
    }
    return header;
}

void CVec4HullShaderTranslator::ReadRow(CIRBuilder& ir, uint32_t row,
                                        const std::optional<uint32_t>& furtherRows, uint32_t into)
{
    const uint32_t header = HeaderFor(ir, hull_.writeHeader(), kAllComponents, furtherRows);
    ir.Op(IROpcode::Vec4StageRead)
        .Set(&CIRVec4StageMessage::access, {.offset = row, .addsHeaderOffset = furtherRows.has_value()})
        .Dst(into)
        .Src(header);
}

void CVec4HullShaderTranslator::WriteRow(CIRBuilder& ir, uint32_t row,
                                         const std::optional<uint32_t>& furtherRows, uint32_t mask,
                                         uint32_t from)
{
    const uint32_t header = HeaderFor(ir, hull_.writeHeader(), mask, furtherRows);
    ir.Op(IROpcode::Vec4StageWritePatched)
        .Set(&CIRVec4StageMessage::access, {.offset = row, .addsHeaderOffset = furtherRows.has_value()})
        .Src(header)
        .Src(from);
}

// Whole registers, which begin with an even row.
void CVec4HullShaderTranslator::WriteRun(CIRBuilder& ir, uint32_t header, uint32_t row, bool addsOffset,
                                         uint32_t first, uint32_t count)
{
    for (uint32_t i = 0; i < count; i += kMostInMessage) {
        const uint32_t size = std::min(count - i, kMostInMessage);
        CIRStep write = ir.Op(IROpcode::Vec4StageWrite, {.sources = size + 1});
        write
            .Set(&CIRVec4StageMessage::access,
                 {.offset = (row + first + i) / 2, .addsHeaderOffset = addsOffset})
            .Src(header);
        for (uint32_t k = 0; k < size; ++k)
            write.Src(hull_.outputs(first + i + k));
    }
}

SPatchRegister CVec4HullShaderTranslator::KeepInPatch(CIRBuilder& ir, const SPatchRegister& place)
{
    const uint32_t rows = dispatch_.CountRows(place.kind);
    if (!place.index)
        return {place.kind, std::min(place.number, rows - 1), {}};
    return {place.kind, 0, ChooseNumber(ir, IRValue(*place.index).Channel(0), place.number, rows)};
}

void CVec4HullShaderTranslator::ReadPatchRegister(CIRBuilder& ir, const SPatchRegister& place, uint32_t into)
{
    const SPatchRegister kept = KeepInPatch(ir, place);
    ReadRow(ir, dispatch_.patch.RowOf(kept), kept.index, into);
}

void CVec4HullShaderTranslator::WritePatchRegister(CIRBuilder& ir, const SPatchRegister& place, uint32_t from,
                                                   uint8_t mask)
{
    const SPatchRegister kept = KeepInPatch(ir, place);
    if (!PatchWrites::CanWait(*this, kept))
        return WriteRow(ir, dispatch_.patch.RowOf(kept), kept.index, mask, from);
    PatchWrites::Write& write = writes_.Of(kept);
    const bool isFirst = write.components == 0;
    if (isFirst)
        write.value = hull_.translated.Take(1);
    ir.Op(IROpcode::Vec4Move).Dst({write.value, isFirst ? kAllComponents : mask, IRDataType::S32}).Src(from);
    write.components |= mask;
}

void CVec4HullShaderTranslator::FlushWrites(CIRBuilder& ir)
{
    writes_.Flush([&](uint32_t reg, const PatchWrites::Write& write) {
        WriteRow(ir, SPatchLayout::kFirstConstant + reg, {}, write.components, write.value);
    });
}

void CVec4HullShaderTranslator::WriteControlPoint(CIRBuilder& ir)
{
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    if (outputs.GetCount() == 0) {
        if (role_.isAwaited) // what they have written for their patch
            AwaitWrites(ir, 0, {});
        return;
    }
    const auto offsetOf = [&](uint32_t rows) {
        const uint32_t offset = hull_.translated.Take(1);
        ir.Op(IROpcode::Vec4MultiplyImmediateS32)
            .Dst(offset)
            .Src(IRValue(hull_.controlPointId()).Channel(0))
            .Src(IRValue::Immediate(rows));
        return offset;
    };
    const uint32_t rows = dispatch_.patch.RowsOfPoint(), row = dispatch_.patch.FirstPoint();
    const uint32_t header = HeaderFor(ir, hull_.writeHeader(), kAllComponents, offsetOf(rows / 2));
    Vec4VertexPath path(*vec4_, ir);
    VertexSteps(path, setup, state_).WithClampedColors([&] {
        // Nobody reads what lies between them.
        for (uint32_t first = 0; first <= outputs.GetMaxNumber();) {
            uint32_t end = first;
            while (outputs.IsDeclared(end) || outputs.IsDeclared(end + 1))
                end += 2;
            if (end == first)
                end += 2;
            else
                WriteRun(ir, header, row, true, first, std::min(end, outputs.GetMaxNumber() + 1) - first);
            first = end;
        }
    });
    if (role_.isAwaited)
        AwaitWrites(ir, row, offsetOf(rows));
}

// Phases may share a register, and each writes its own components of it.
void CVec4HullShaderTranslator::WriteConstants(CIRBuilder& ir)
{
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    const auto isWhole = [&](uint32_t reg) {
        return WrittenComponents(outputs, reg) == kAllComponents &&
               WrittenComponents(outputs, reg + 1) == kAllComponents;
    };
    constexpr uint32_t kRow = SPatchLayout::kFirstConstant;
    for (uint32_t first = 0; outputs.GetCount() != 0 && first <= outputs.GetMaxNumber();) {
        uint32_t end = first;
        while (isWhole(end))
            end += 2;
        if (end != first)
            WriteRun(ir, hull_.writeHeader(), kRow, false, first, end - first);
        for (const uint32_t reg : {end, end + 1})
            if (const uint32_t mask = WrittenComponents(outputs, reg))
                WriteRow(ir, kRow + reg, {}, mask, hull_.outputs(reg));
        first = end + 2;
    }
    if (role_.isAwaited && outputs.GetCount() != 0)
        AwaitWrites(ir, kRow + outputs.GetMaxNumber(), {});
}

// The others may read what is written as soon as it can be read here.
void CVec4HullShaderTranslator::AwaitWrites(CIRBuilder& ir, uint32_t row,
                                            const std::optional<uint32_t>& furtherRows)
{
    const uint32_t written = hull_.translated.Take(1), arrived = hull_.translated.Take(1);
    ReadRow(ir, row, furtherRows, written);
    ir.Op(IROpcode::Vec4Or).Dst(arrived).Src(written).Src(IRValue::Immediate(1u));
    ir.Op(IROpcode::KeepAlive).Src(arrived);
}

// --- Tessellation factors

void CVec4HullShaderTranslator::WriteFactors(CIRBuilder& ir, const STessellationFactors& factors,
                                             const Factors& registers)
{
    if (!factors.HasAny())
        return;
    const uint32_t rows[] = {hull_.translated.Take(1), hull_.translated.Take(1)};
    uint32_t components = 0;
    for (const uint32_t row : rows)
        ir.Op(IROpcode::Vec4Move).Dst(row).Src(IRValue::Immediate(0u));
    for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i)
        if (const auto& source = factors.sources[i]) {
            components |= 1u << i;
            ir.Op(IROpcode::Vec4Move)
                .Dst({rows[i / kChannelCount], static_cast<uint8_t>(1 << i % kChannelCount), IRDataType::F32})
                .Src(IRValue(registers[i]).Channel(source->channel));
        }
    Vec4Operation op(*vec4_, ir);
    components |= CorrectFactors(op, dispatch_, factors, rows[0], rows[1]);
    for (uint32_t row = 0; row < 2; ++row)
        if (const uint32_t mask = components >> row * kChannelCount & kAllComponents)
            WriteRow(ir, row, {}, mask, rows[row]);
}

void CVec4HullShaderTranslator::WriteFactorsOfPhase(CIRBuilder& ir)
{
    const STessellationFactors factors(*setup.program->outputs);
    Factors registers = {};
    for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i)
        if (factors.sources[i])
            registers[i] = hull_.outputs(factors.sources[i]->reg);
    WriteFactors(ir, factors, registers);
}

// OpenGL: the client's driver sends them where the program has none of its own.
void CVec4HullShaderTranslator::WriteDefaultLevels(CIRBuilder& ir)
{
    const STessellationFactors factors(*phase_.patchOutputs);
    Vec4Operation op(*vec4_, ir);
    frame_.OpenForThread(op, 0);
    for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i) {
        if (!factors.sources[i])
            continue;
        const uint32_t value = hull_.translated.Take(1);
        ir.Op(IROpcode::Vec4Move)
            .Dst(value)
            .Src(IRValue(hull_.tessellationLevels())
                     .Channel(i % kChannelCount)
                     .Quad(i / kChannelCount * kChannelCount));
        WritePatchRegister(ir, {ILRegister::PatchOutput, factors.sources[i]->reg, {}}, value,
                           static_cast<uint8_t>(1 << factors.sources[i]->channel));
    }
    FlushWrites(ir);
    CloseConditional(op);
}

// OpenGL: any control point may have written the factors, which lie among the constants of the patch.
void CVec4HullShaderTranslator::FinishPatch(CIRBuilder& ir)
{
    const STessellationFactors factors = FactorsOfPatch(dispatch_, phase_);
    if (!factors.HasAny())
        return;
    if (dispatch_.threads > 1)
        frame_.AwaitOthers(ir, hull_.savedHeader());
    LoadPointNumbers(ir);
    Vec4Operation op(*vec4_, ir);
    frame_.OpenForThread(op, 0);
    Factors registers = {};
    for (uint32_t i = 0; i < STessellationFactors::kDwords; ++i) {
        if (!factors.sources[i])
            continue;
        const uint32_t first = factors.FirstOfRegister(i);
        if (first == i)
            ReadRow(ir, SPatchLayout::kFirstConstant + factors.sources[i]->reg, {},
                    registers[i] = hull_.translated.Take(1));
        registers[i] = registers[first];
    }
    WriteFactors(ir, factors, registers);
    CloseConditional(op);
}

} // namespace OXA
