// What a vec4 kernel reads of its patch and leaves there: see dispatch.h. Each of the two objects has its own
// place in every message, behind the handle of the patch.
#include "ir/classes/alu/field_write.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/stage_message.h"
#include "translate/stage/hull/vec4_translator.h"
#include "translate/stage/vertex/vec4_path.h"

#include <algorithm>

namespace OXA {
namespace {

// Registers of data beside the header. The number is even, so a run that is split goes on at an
// even row.
constexpr uint32_t kMostInMessage = 14;

} // namespace

// Components that the objects write, and what their offsets are.
uint32_t CVec4HullShaderTranslator::HeaderFor(CIRBuilder& ir, uint32_t from, uint32_t mask,
                                              const std::optional<uint32_t>& offset)
{
    // Nothing to change, so the caller's header serves as it is and no register is taken.
    if (mask == kAllComponents && !offset)
        return from;
    const uint32_t header = hull_.translated.Take(1);
    if (mask != kAllComponents) {
        // The mask stands there twice, once for each object: 0x3 becomes 0x33 in bits 8 to 15 of
        // dword 5.
        ir.Op(IROpcode::FieldWriteImmediate)
            .NoMask()
            .Set(&CIRFieldWrite::field,
                 {.dword = 5, .firstBit = 8, .bits = 8, .value = mask | mask << kChannelCount})
            .Dst(header)
            .Src(from);
        // The offsets below build on the changed header; starting from the old one again would
        // lose the mask.
        from = header;
    }
    // Runs not at all without an offset. The first object's offset goes to dword 3, the second's
    // to dword 4, taken from the second half of the register.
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

// The offset counts rows here, unlike in WriteRun.
void CVec4HullShaderTranslator::ReadRow(Vec4Operation& op, uint32_t row,
                                        const std::optional<uint32_t>& furtherRows, uint32_t into)
{
    const uint32_t header = HeaderFor(op.ir, hull_.writeHeader(), kAllComponents, furtherRows);
    op.Op(IROpcode::Vec4StageRead)
        .Set(&CIRVec4StageMessage::access, {.offset = row, .addsHeaderOffset = furtherRows.has_value()})
        .Dst(into)
        .Src(header);
}

// The mask travels in the header, so a partial one costs a further register and instruction.
void CVec4HullShaderTranslator::WriteRow(Vec4Operation& op, uint32_t row,
                                         const std::optional<uint32_t>& furtherRows, uint32_t mask,
                                         uint32_t from)
{
    const uint32_t header = HeaderFor(op.ir, hull_.writeHeader(), mask, furtherRows);
    op.Op(IROpcode::Vec4StageWritePatched)
        .Set(&CIRVec4StageMessage::access, {.offset = row, .addsHeaderOffset = furtherRows.has_value()})
        .Src(header)
        .Src(from);
}

// Whole registers, which begin with an even row.
void CVec4HullShaderTranslator::WriteRun(CIRBuilder& ir, uint32_t header, uint32_t row, bool addsOffset,
                                         uint32_t first, uint32_t count)
{
    // A run of 20 registers makes messages of 14 and 6. From row 2 on, their offsets are 1 and 8.
    for (uint32_t i = 0; i < count; i += kMostInMessage) {
        const uint32_t size = std::min(count - i, kMostInMessage);
        CIRStep write = ir.Op(IROpcode::Vec4StageWrite, {.sources = size + 1});
        // Offsets count pairs of rows, so row + first has to be even, or the division would move
        // the data by a row. An offset in the header has to count pairs as well.
        write
            .Set(&CIRVec4StageMessage::access,
                 {.offset = (row + first + i) / 2, .addsHeaderOffset = addsOffset})
            .Src(header);
        for (uint32_t k = 0; k < size; ++k)
            write.Src(hull_.outputs(first + i + k));
    }
}

void CVec4HullShaderTranslator::ReadPatchRegister(CIRBuilder& ir, const SPatchRegister& place, uint32_t into)
{
    Vec4Operation op(*vec4_, ir);
    PatchSteps(*this, op).Read(place, into);
}

// As on the scalar path, the write may be held back until the next flush.
void CVec4HullShaderTranslator::WritePatchRegister(CIRBuilder& ir, const SPatchRegister& place, uint32_t from,
                                                   uint8_t mask)
{
    Vec4Operation op(*vec4_, ir);
    PatchSteps(*this, op).Write(place, from, mask);
}

// Needs place.index to be set. The index is taken from the first channel of its register.
uint32_t CVec4HullShaderTranslator::ChooseRow(Vec4Operation& op, const SPatchRegister& place, uint32_t rows)
{
    return ChooseNumber(op.ir, IRValue(*place.index).Channel(0), place.number, rows);
}

void CVec4HullShaderTranslator::WriteControlPoint(Vec4Operation& op)
{
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    // Without outputs per point, what the program wrote for the patch is still awaited, on row 0.
    if (outputs.GetCount() == 0) {
        if (role_.isAwaited) // what they have written for their patch
            AwaitWrites(op, 0, {});
        return;
    }
    // Each call takes a new register, because the two uses below need offsets in different units.
    const auto offsetOf = [&](uint32_t rows) {
        const uint32_t offset = hull_.translated.Take(1);
        op.Op(IROpcode::Vec4MultiplyImmediateS32)
            .Dst(offset)
            .Src(IRValue(hull_.controlPointId()).Channel(0))
            .Src(IRValue::Immediate(rows));
        return offset;
    };
    const uint32_t rows = dispatch_.patch.RowsOfPoint(), row = dispatch_.patch.FirstPoint();
    // WriteRun counts pairs of rows, hence half the pitch. With 6 rows to a point, point 3 lies 9
    // pairs on, which is 18 rows. RowsOfPoint() has to be even for this.
    const uint32_t header = HeaderFor(op.ir, hull_.writeHeader(), kAllComponents, offsetOf(rows / 2));
    Vec4VertexPath path(*vec4_, op.ir);
    VertexSteps(path, setup, state_).WithClampedColors(false, [&] {
        // Rows without an output are never read.
        for (uint32_t first = 0; first <= outputs.GetMaxNumber();) {
            uint32_t end = first;
            // A run goes on while either register of a pair is declared, so it keeps to even
            // starts and may include an undeclared one. With 0, 1 and 5 declared, the runs are 0
            // to 1 and 4 to 5.
            while (outputs.IsDeclared(end) || outputs.IsDeclared(end + 1))
                end += 2;
            // A pair without outputs is stepped over; otherwise the loop would stand still.
            if (end == first)
                end += 2;
            else
                WriteRun(op.ir, header, row, true, first, std::min(end, outputs.GetMaxNumber() + 1) - first);
            first = end;
        }
    });
    // This read counts single rows, so it takes the full pitch and not the half used above.
    if (role_.isAwaited)
        AwaitWrites(op, row, offsetOf(rows));
}

// Phases may share a register, and each writes its own components of it.
void CVec4HullShaderTranslator::WriteConstants(Vec4Operation& op)
{
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    // WriteRun has no mask, so a pair may join a run only if all components of both registers are
    // written here. Otherwise it would overwrite what another phase has put there.
    const auto isWhole = [&](uint32_t reg) {
        return WrittenComponents(outputs, reg) == kAllComponents &&
               WrittenComponents(outputs, reg + 1) == kAllComponents;
    };
    constexpr uint32_t kRow = SPatchLayout::kFirstConstant;
    // With masks 0xF, 0xF, 0xF and 0x3, registers 0 and 1 leave as a run, then 2 and 3 one by one
    // with their masks.
    for (uint32_t first = 0; outputs.GetCount() != 0 && first <= outputs.GetMaxNumber();) {
        uint32_t end = first;
        while (isWhole(end))
            end += 2;
        if (end != first)
            WriteRun(op.ir, hull_.writeHeader(), kRow, false, first, end - first);
        // The pair that ended the run. A register of which nothing is written has mask 0 and sends
        // nothing.
        for (const uint32_t reg : {end, end + 1})
            if (const uint32_t mask = WrittenComponents(outputs, reg))
                WriteRow(op, kRow + reg, {}, mask, hull_.outputs(reg));
        // Goes past that pair too, as it has just been dealt with.
        first = end + 2;
    }
    if (role_.isAwaited && outputs.GetCount() != 0)
        AwaitWrites(op, kRow + outputs.GetMaxNumber(), {});
}

// The others may read what is written as soon as it can be read here.
void CVec4HullShaderTranslator::AwaitWrites(Vec4Operation& op, uint32_t row,
                                            const std::optional<uint32_t>& furtherRows)
{
    // The read has to come after the writes. Its value does not matter, just that it has come
    // back.
    const uint32_t written = hull_.translated.Take(1), arrived = hull_.translated.Take(1);
    ReadRow(op, row, furtherRows, written);
    // Makes the thread depend on the answer, and KeepAlive makes the result count as used.
    op.Op(IROpcode::Vec4Or).Dst(arrived).Src(written).Src(IRValue::Immediate(1u));
    op.Op(IROpcode::KeepAlive).Src(arrived);
}

// A mask covers one row here, so each row has its own message, and one without factors sends none.
// Components 0xC3 give mask 0x3 for row 0 and 0xC for row 1.
void CVec4HullShaderTranslator::WriteFactorRows(Vec4Operation& op, uint32_t components, uint32_t low,
                                                uint32_t high)
{
    if (const uint32_t mask = components & kAllComponents)
        WriteRow(op, 0, {}, mask, low);
    if (const uint32_t mask = components >> kChannelCount)
        WriteRow(op, 1, {}, mask, high);
}

// The component is not needed: one channel of the levels is spread to all of the value, and the
// caller's mask picks the right one. Factor 6 is channel 2 of the quad that begins at 4.
void CVec4HullShaderTranslator::LoadLevel(Vec4Operation& op, uint32_t factor, uint32_t, uint32_t into)
{
    op.Op(IROpcode::Vec4Move)
        .Dst(into)
        .Src(IRValue(hull_.tessellationLevels())
                 .Channel(factor % kChannelCount)
                 .Quad(factor / kChannelCount * kChannelCount));
}

uint32_t CVec4HullShaderTranslator::Output(uint32_t reg) { return hull_.outputs(reg); }

} // namespace OXA
