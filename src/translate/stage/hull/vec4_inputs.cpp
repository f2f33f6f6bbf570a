// Control points of which the payload of a vec4 thread has handles only: the thread reads them, and gives the
// handles back.
#include "ir/classes/alu/field_write.h"
#include "ir/classes/alu/register_arrays.h"
#include "ir/classes/message/stage_message.h"
#include "translate/stage/hull/vec4_translator.h"
#include "translate/vec4/operands.h"

#include <algorithm>

namespace OXA {

// Works in two steps: it first gets the handle of the control point out of the payload, then reads
// the row of the input through that handle.
void CVec4HullShaderTranslator::FetchInput(Vec4Operation& op, const SStageInput& input, uint32_t into)
{
    // Without points or inputs there is no handle to read and no row to choose.
    if (dispatch_.inputPoints == 0 || dispatch_.inputs == 0)
        return op.Refuse();
    CIRBuilder& ir = op.ir;
    const uint32_t header = hull_.translated.Take(1);
    CIRArrayElementRead::Handle element = {.element = input.vertex};
    std::optional<uint32_t> point, furtherRows;
    // The chosen number already includes input.vertex, so the fixed element goes back to 0;
    // otherwise the vertex would count twice.
    if (input.vertexIndex) {
        element.element = 0;
        point = ChooseNumber(ir, input.vertexIndex, input.vertex, dispatch_.inputPoints);
    }
    CIRStep handle = ir.Op(point ? IROpcode::ArrayElementReadIndexed : IROpcode::ArrayElementRead,
                           {.arrayRegisters = hull_.inputHandleCount});
    // The number of operands differs with the opcode: the indexed read takes a second destination
    // to work in and the index as a third source.
    handle.NoMask().Set(&CIRArrayElementRead::handle, element).Dst(header);
    if (point)
        handle.Dst(hull_.translated.Take(1));
    // The write header is the base, and the handle replaces its part of it.
    handle.Src(hull_.writeHeader()).Src(hull_.inputHandles());
    if (point)
        handle.Src(IRValue(*point).Channel(0));

    uint32_t row = dispatch_.inputHeaderRows;
    // A number known now goes into the message's own offset; one that the program computes has to
    // travel in the header instead.
    if (!input.numberIndex) {
        row += dispatch_.RowOfInput(input.number);
    } else {
        furtherRows = ChooseNumber(ir, input.numberIndex, input.number, dispatch_.EndOfInputs());
        // Where registers are missing in between, a number is not yet a row. The map translates it
        // in place, so furtherRows holds rows from here on.
        if (dispatch_.HasInputGaps())
            FindPlace(op, *furtherRows, hull_.inputMap, *furtherRows);
    }
    // Hands back the same header if there is no offset to add, so the common read needs no copy.
    const uint32_t readHeader = HeaderFor(ir, header, kAllComponents, furtherRows);
    ir.Op(IROpcode::Vec4StageRead)
        .Set(&CIRVec4StageMessage::access, {.offset = row, .addsHeaderOffset = furtherRows.has_value()})
        .Dst(into)
        .Src(readHeader);
}

// Into the dwords of both objects.
void CVec4HullShaderTranslator::ReadHandle(CIRBuilder& ir, uint32_t header, uint32_t point, uint32_t into)
{
    // The other dwords of the result come from header, which lets the caller choose what surrounds
    // the handle.
    ir.Op(IROpcode::ArrayElementRead, {.arrayRegisters = hull_.inputHandleCount})
        .NoMask()
        .Set(&CIRArrayElementRead::handle, {.element = point})
        .Dst(into)
        .Src(header)
        .Src(hull_.inputHandles());
}

// A message takes two of them.
void CVec4HullShaderTranslator::ReleaseHandles(CIRBuilder& ir)
{
    constexpr uint32_t kThreadElement = 2, kControlDword = 5;
    const uint32_t nothing = hull_.translated.Take(1);
    ir.Op(IROpcode::Vec4Move).NoMask().Dst(nothing).Src(IRValue::Immediate(0u));
    // Five points make three messages: points 0 and 1, 2 and 3, then 4 alone.
    for (uint32_t point = 0; point < dispatch_.inputPoints; point += 2) {
        const bool isPair = point + 1 < dispatch_.inputPoints;
        const uint32_t header = hull_.translated.Take(1), second = hull_.translated.Take(1);
        // Replaces one dword and keeps the rest, as the header is both source and destination.
        const auto write = [&](uint32_t dword, const IRValue& value) {
            ir.Op(IROpcode::FieldWriteRegister)
                .NoMask()
                .Set(&CIRFieldWrite::field, {.dword = dword})
                .Dst(header)
                .Src(header)
                .Src(value);
        };
        // Starts from zeros, so the header has nothing in it but the handle and what is written
        // below.
        ReadHandle(ir, nothing, point, header);
        // ReadHandle has put the first handle into the dwords of both objects; the second one now
        // replaces dword 1.
        if (isPair) {
            ReadHandle(ir, nothing, point + 1, second);
            write(1, IRValue(second).Channel(0));
        }
        write(kControlDword, IRValue(hull_.savedHeader()).Channel(kThreadElement));
        // Nobody reads the answer, but the message needs a register for it. A pair is marked as
        // interleaved because its two handles differ.
        ir.Op(IROpcode::Vec4StageRead)
            .NoMask()
            .Set(&CIRVec4StageMessage::access,
                 {.addsHeaderOffset = true, .releasesInput = true, .isInterleaved = isPair})
            .Dst(hull_.translated.Take(1))
            .Src(header);
    }
}

// The last thread of the patch does it. A counter tells: the header says where it lies, for all threads alike
// beside their own number.
void CVec4HullShaderTranslator::ReleaseInputs(CIRBuilder& ir)
{
    // A single thread is also the last, so no counter is needed.
    if (dispatch_.threads == 1)
        return ReleaseHandles(ir);
    constexpr uint32_t kThreadElement = 2, kHandleBits = 0xFFFF;
    // The shift brings bit 24 down to bit 3, and the mask drops the three bits below it, which
    // belong to the thread's own number. An element of 0x05000003 gives the handle 3 and the place
    // 0x28.
    constexpr uint32_t kPlaceShift = 21, kPlaceBits = 0x3FF8; // in the message's descriptor
    const uint32_t handle = hull_.translated.Take(1), place = hull_.translated.Take(1);
    const uint32_t header = hull_.translated.Take(1), count = hull_.translated.Take(1);
    const IRValue thread = IRValue(hull_.savedHeader()).Channel(kThreadElement).Quad(0);
    const auto step = [&](IROpcode opcode, uint32_t into, const IRValue& value, uint32_t number) {
        ir.Op(opcode).NoMask().Dst(into).Src(value).Src(IRValue::Immediate(number));
    };
    step(IROpcode::Vec4And, handle, thread, kHandleBits);
    step(IROpcode::Vec4ShiftRight, place, thread, kPlaceShift);
    step(IROpcode::Vec4And, place, place, kPlaceBits);
    // Clears the header first, so that the counter's message carries just the handle, in dword 0.
    ir.Op(IROpcode::Vec4Move).NoMask().Dst(header).Src(IRValue::Immediate(0u));
    ir.Op(IROpcode::FieldWriteRegister)
        .NoMask()
        .Set(&CIRFieldWrite::field, {})
        .Dst(header)
        .Src(header)
        .Src(handle);
    // Counts this thread and returns what the counter held before.
    ir.Op(IROpcode::Vec4StageIndirectWithResponse).NoMask().Dst(count).Src(header).Src(place);

    Vec4Operation op(*vec4_, ir);
    // With three threads the answers are 0, 1 and 2, and the one that gets 2 releases. Both
    // objects compare the same dword, so the thread enters or skips the block as a whole, which
    // the unmasked steps inside depend on.
    op.Test(IROpcode::Vec4CompareU32, ILComparison::GreaterEqual, IRValue(count).Channel(0).Quad(0),
            IRValue::Immediate(dispatch_.threads - 1));
    OpenConditional(op, {op.Tested(0)});
    ReleaseHandles(ir);
    // Stays inside the conditional: an earlier reset would lose the count of threads still to
    // come.
    ir.Op(IROpcode::Vec4StageIndirect).NoMask().Src(header).Src(place); // 0 again
    CloseConditional(op);
}

} // namespace OXA
