// Vertices leave while the program runs: see scalar_emits.cpp, which says the same of eight objects.
#include "ir/classes/alu/field_write.h"
#include "ir/classes/message/stage_message.h"
#include "translate/common/flow_control.h"
#include "translate/profiling.h"
#include "translate/stage/geometry/vec4_translator.h"
#include "translate/stage/vertex/vec4_path.h"

#include <algorithm>

namespace OXA {
namespace {

// The count register keeps the number of vertices in x and the place of the next one, in pairs of
// rows, in w.
constexpr uint8_t kX = SShaderWriteMask::X, kW = 0b1000;
constexpr uint32_t kDwordBits = 32;

} // namespace

void CVec4GeometryShaderTranslator::StartCounting(CIRBuilder& ir)
{
    if (dispatch_.emits.isCounted)
        return;
    ir.Op(IROpcode::Vec4Move).Dst(context_.vertexCount()).Src(IRValue::Immediate(0u));
    // MarkLastVertex merges its bits with OR, so whatever a register held before would show up as
    // marks.
    for (uint32_t i = 0; i < MarkRows(); ++i)
        ir.Op(IROpcode::Vec4Move).Dst(marks_ + i).Src(IRValue::Immediate(0u));
}

// With a known count the limit is checked during translation, otherwise by a test in the program.
// Either way the vertex is written before it is marked, since MarkLastVertex marks the one at the
// count less one.
void CVec4GeometryShaderTranslator::EmitVertex(CIRBuilder& ir, uint32_t stream)
{
    const SGeometryEmits& emits = dispatch_.emits;
    const bool marksStream = emits.mark == VertexMark::Stream;
    if (emits.isCounted) {
        if (emitted_ == emits.vertices)
            return;
        WriteCountedVertex(ir);
        if (marksStream)
            MarkLastVertex(ir, stream);
        // Nothing that follows can be seen from outside.
        if (emitted_ == emits.vertices && !setup.program->use.writesUAVs)
            EndThread(ir);
        return;
    }

    // More than were declared are dropped.
    Vec4Operation op(*vec4_, ir);
    op.Test(IROpcode::Vec4CompareU32, ILComparison::Less, IRValue(context_.vertexCount()).Channel(0),
            IRValue::Immediate(emits.vertices));
    // Writing, marking and counting share this conditional, so a dropped vertex neither moves the
    // count nor adds its stream to the marks of the last one kept.
    OpenConditional(op, {op.Tested(0)});
    WriteNextVertex(ir);
    if (marksStream)
        MarkLastVertex(ir, stream);
    CloseConditional(op);
}

void CVec4GeometryShaderTranslator::WriteCountedVertex(CIRBuilder& ir)
{
    constexpr uint32_t kMostRows = 4096; // that a message can name
    const uint32_t header = context_.writeHeader();
    SVertexPlace place = {.row = dispatch_.FirstRowOfVertices() + emitted_++ * rowsOfVertex_};
    // If vertices start at row 4 and take 6 rows, vertex 681, counted from zero, ends at row 4096
    // and still fits. Vertex 682 would start there, so the header gets 4096 / 2 = 2048 and the
    // message names no row of its own.
    if (place.row + rowsOfVertex_ > kMostRows) {
        for (uint32_t object = 0; object < Objects(); ++object)
            WriteHeaderField(ir, header, {.dword = 3 + object, .value = place.row / 2});
        place = {.furtherRows = header};
    }
    WriteVertex(ir, header, place);
}

// The write needs w as it stands, so the adds come after it. They follow the execution mask: an
// object that the conditional has switched off keeps its count.
void CVec4GeometryShaderTranslator::WriteNextVertex(CIRBuilder& ir)
{
    const uint32_t count = context_.vertexCount(), header = context_.writeHeader();
    for (uint32_t object = 0; object < Objects(); ++object)
        WriteHeaderField(ir, header, {.dword = 3 + object, .readsSecondHalf = object == 1},
                         IRValue(count).Channel(3));
    WriteVertex(ir, header, {.row = dispatch_.FirstRowOfVertices(), .furtherRows = count});
    const auto add = [&](uint8_t component, uint32_t number) {
        ir.Op(IROpcode::Vec4AddS32).Dst({count, component}).Src(count).Src(IRValue::Immediate(number));
    };
    add(kX, 1);
    add(kW, rowsOfVertex_ / 2);
}

// At run time every component looks whether it has the bit.
void CVec4GeometryShaderTranslator::MarkLastVertex(CIRBuilder& ir, uint32_t mark)
{
    const uint32_t bits = dispatch_.emits.BitsOfMark();
    if (dispatch_.emits.isCounted) {
        // A cut in front of the first vertex has nothing to mark. With two bits for a mark, the
        // 18th vertex has bit 17 * 2 = 34, which is bit 2 of dword 1, so stream 3 adds 3 << 2 = 12
        // there.
        if (emitted_ != 0)
            knownMarks_[(emitted_ - 1) * bits / kDwordBits] |= mark << (emitted_ - 1) * bits % kDwordBits;
        return;
    }
    Vec4Operation op(*vec4_, ir);
    const uint32_t bit = context_.bitOfMark(), dword = op.Scratch(0), chosen = op.Scratch(1);
    const auto step = [&](IROpcode opcode, const IRTarget& into, const IRValue& a, const IRValue& b) {
        ir.Op(opcode).Dst(into).Src(a).Src(b);
    };
    step(IROpcode::Vec4AddS32, bit, IRValue(context_.vertexCount()).Channel(0), IRValue::Immediate(~0u));
    // This multiplies by the bits of a mark, which holds for one bit or two.
    step(IROpcode::Vec4ShiftLeft, bit, bit, IRValue::Immediate(bits - 1));
    // The dword must be taken out before the next step cuts the bit down to its place within it:
    // 34 gives dword 1, then bit 2.
    step(IROpcode::Vec4ShiftRight, dword, bit, IRValue::Immediate(5u));
    step(IROpcode::Vec4And, bit, bit, IRValue::Immediate(kDwordBits - 1));
    ir.Op(IROpcode::Vec4Move).Dst(chosen).Src(IRValue::Immediate(mark));
    step(IROpcode::Vec4ShiftLeft, bit, chosen, bit);
    for (uint32_t i = 0; i < MarkRows(); ++i) {
        // First chosen holds the numbers of the row's four dwords, 4 to 7 for row 1. The select
        // then leaves the bit where the number matches and zero elsewhere, so the OR changes no
        // other dword.
        for (uint32_t c = 0; c < kChannelCount; ++c)
            ir.Op(IROpcode::Vec4Move)
                .Dst({chosen, static_cast<uint8_t>(1 << c)})
                .Src(IRValue::Immediate(i * kChannelCount + c));
        op.Compare(IROpcode::Vec4CompareU32, ILComparison::Equal, dword, chosen);
        op.Select({chosen, kAllComponents, IRDataType::U32}, bit, IRValue::Immediate(0u), 0);
        step(IROpcode::Vec4Or, marks_ + i, marks_ + i, chosen);
    }
}

void CVec4GeometryShaderTranslator::CutStrip(CIRBuilder& ir)
{
    if (dispatch_.emits.mark != VertexMark::Cut)
        return;
    if (dispatch_.emits.isCounted)
        return MarkLastVertex(ir, 1);
    Vec4Operation op(*vec4_, ir);
    // Without a vertex, the count less one would wrap to 0xFFFFFFFF, which names no vertex.
    op.Test(IROpcode::Vec4CompareU32, ILComparison::NotEqual, IRValue(context_.vertexCount()).Channel(0),
            IRValue::Immediate(0u));
    OpenConditional(op, {op.Tested(0)});
    MarkLastVertex(ir, 1);
    CloseConditional(op);
}

// --- The end

// Sixteen bits for each object.
void CVec4GeometryShaderTranslator::WriteCountIntoHeader(CIRBuilder& ir)
{
    constexpr uint32_t kCountDword = 2;
    const uint32_t header = context_.writeHeader();
    if (dispatch_.emits.isCounted) {
        // Both objects have the same count here, and the factor puts it into both halves: 5
        // becomes 0x00050005.
        WriteHeaderField(ir, header, {.dword = kCountDword, .value = emitted_ * 0x10001});
        return;
    }
    for (uint32_t object = 0; object < Objects(); ++object)
        WriteHeaderField(
            ir, header,
            {.dword = kCountDword, .firstBit = 16 * object, .bits = 16, .readsSecondHalf = object == 1},
            IRValue(context_.vertexCount()).Channel(0));
}

// Runs right after the last counted vertex, or else from the epilogue. isFinished_ keeps the
// epilogue from ending the thread a second time.
void CVec4GeometryShaderTranslator::EndThread(CIRBuilder& ir)
{
    const uint32_t mostInMessage = 14 * HeaderRegisters(), firstMark = dispatch_.FirstRowOfMarks();
    const SGeometryEmits& emits = dispatch_.emits;
    isFinished_ = true;
    if (dispatch_.releasesInputs)
        ReleaseInputs(ir);
    // An object that has emitted nothing gets one vertex here. This has to come before the count
    // goes into the header, which then says 1 instead of 0.
    if (!emits.isCounted && emits.mark == VertexMark::Cut &&
        setup.hardware.Has(Workaround::ClosesOpenStrips)) {
        Vec4Operation op(*vec4_, ir);
        op.Test(IROpcode::Vec4CompareU32, ILComparison::Equal, IRValue(context_.vertexCount()).Channel(0),
                IRValue::Immediate(0u));
        OpenConditional(op, {op.Tested(0)});
        WriteNextVertex(ir);
        CloseConditional(op);
    }
    WriteCountIntoHeader(ir);
    const uint32_t markRows = MarkRows(), rows = markRows != 0 ? firstMark + markRows : firstMark / 2;
    const uint32_t marks = emits.isCounted ? context_.translated.Take(markRows) : marks_;
    for (uint32_t i = 0; i < markRows * kChannelCount && emits.isCounted; ++i)
        ir.Op(IROpcode::Vec4Move)
            .Dst({marks + i / kChannelCount, static_cast<uint8_t>(1 << i % kChannelCount)})
            .Src(IRValue::Immediate(knownMarks_[i]));
    const uint32_t vertices = context_.translated.Take(1);
    if (dispatch_.countsInData)
        ir.Op(IROpcode::Vec4Move).Dst(vertices).Src(IRValue(context_.vertexCount()).Channel(0));
    // Even without rows the loop runs once, because a message has to end the thread. With one
    // header register, 18 rows leave as 14 at offset 0 and 4 at offset 7, as offsets count pairs
    // of rows.
    for (uint32_t first = 0; first == 0 || first < rows; first += mostInMessage) {
        const uint32_t count = std::min(rows - first, mostInMessage);
        const bool isLast = first + count == rows;
        // Nothing runs after the message that ends the thread, so profiling has to close before
        // it.
        if (isLast)
            EmitProfilingEnd(setup, *this, ir);
        CIRStep write =
            ir.Op(IROpcode::Vec4StageWrite, {.registers = HeaderRegisters(), .sources = count + 1});
        write.Set(&CIRVec4StageMessage::access, {.offset = first / 2, .endOfThread = isLast})
            .Src(context_.writeHeader());
        for (uint32_t i = first; i < first + count; ++i)
            write.Src(i < firstMark ? vertices : marks + i - firstMark);
    }
    EndProgram(ir);
}

} // namespace OXA
