// Vertices leave while the program runs. Their number and their marks are constants where the program always
// emits the same; otherwise the kernel counts for each object.
#include "ir/classes/message/scalar_stage_message.h"
#include "translate/common/flow_control.h"
#include "translate/profiling.h"
#include "translate/scalar/operands.h"
#include "translate/stage/geometry/scalar_translator.h"
#include "translate/stage/vertex/scalar_path.h"

#include <bit>

namespace OXA {
namespace {

constexpr uint8_t kX = SShaderWriteMask::X;
// Two rows of four dwords, which is why WriteMarks moves on by two rows for each message.
constexpr uint32_t kMessageDwords = 8;

} // namespace

// The element has no computed index; MarkLastVertex adds one where the dword is known only at run
// time.
ArrayElement CScalarGeometryShaderTranslator::MarksAt(uint32_t dword) const { return {marks_, dword, {}}; }

// vertexCount has to be zero before the marks are cleared, because its register is the source that
// clears them. Where the count is a constant nothing is prepared: emitted_ and knownMarks_ take
// the place of these registers.
void CScalarGeometryShaderTranslator::StartCounting(ScalarOperation& op)
{
    if (dispatch_.emits.isCounted)
        return;
    const auto clear = [&](uint32_t reg) {
        op.One(IROpcode::ScalarMove, 0).Dst(reg).Src(IRValue::Immediate(0u));
    };
    clear(geometry_.vertexCount());
    clear(geometry_.firstRow());
    const uint32_t dwords = dispatch_.emits.MarkDwords();
    if (dwords == 0)
        return;
    for (uint32_t i = 0; i < dwords; ++i)
        WriteElement(op, MarksAt(i), geometry_.vertexCount(), kX);
}

void CScalarGeometryShaderTranslator::EmitVertex(ScalarVertexPath& path, uint32_t stream)
{
    const SGeometryEmits& emits = dispatch_.emits;
    // Vertices past the declared number are dropped while translating, so emitted_ stays within
    // emits.vertices.
    if (emits.isCounted && emitted_ == emits.vertices)
        return;
    // Runs behind the write, since MarkLastVertex takes the vertex in front of the current count:
    // emitted_ or vertexCount must already include it.
    const auto mark = [&] {
        if (emits.mark == VertexMark::Stream)
            MarkLastVertex(path.op, stream % 4);
    };
    if (emits.isCounted) {
        WriteCountedVertex(path);
        mark();
        // Nothing that follows can be seen from outside.
        if (emitted_ == emits.vertices && !setup.program->use.writesUAVs && !isFinished_)
            EndThread(path);
        return;
    }
    // More than were declared are dropped.
    path.op.Test(IROpcode::Vec4CompareU32, ILComparison::Less, geometry_.vertexCount(),
                 IRValue::Immediate(emits.vertices));
    // Count and first row change inside the conditional, so an object at the limit keeps both
    // while others go on emitting.
    OpenConditional(path.op, {path.op.Tested(1)});
    WriteNextVertex(path);
    mark();
    CloseConditional(path.op);
}

void CScalarGeometryShaderTranslator::WriteCountedVertex(ScalarVertexPath& path)
{
    constexpr uint32_t kMostRows = 2048; // that a message can name
    const SGeometryEmits& emits = dispatch_.emits;
    // emitted_ is raised while the row is computed, so the test for endsThread already counts this
    // vertex. The vertex can end the thread itself only if no marks have to follow and the program
    // writes no UAVs.
    SVertexPlace place = {.row = dispatch_.FirstRowOfVertices() + emitted_++ * rowsOfVertex_};
    place.endsThread =
        emitted_ == emits.vertices && emits.mark == VertexMark::None && !setup.program->use.writesUAVs;
    // With one block of marks from row 0 on and 10 rows a vertex, vertex 203 (from 0) begins at 2
    // + 2030 = 2032 and fits. Vertex 204 begins at 2042 and would end at 2052, so its row goes
    // into a register and the constant becomes 0.
    if (place.row + rowsOfVertex_ > kMostRows) {
        place.furtherRows = geometry_.firstRow();
        path.op.One(IROpcode::ScalarMove, 0).Dst(*place.furtherRows).Src(IRValue::Immediate(place.row));
        place.row = 0;
    }
    WriteVertex(path, place);
    if (!place.endsThread)
        return;
    // Keeps EmitVertex and EmitEpilogue from ending the thread a second time.
    isFinished_ = true;
    EndProgram(path.op.ir);
}

// Nothing here checks the limit, so callers open a conditional first. The constant row is the same
// for all vertices, and firstRow adds what the object has written so far: 0, 6 and 12 for the
// first three vertices of 6 rows.
void CScalarGeometryShaderTranslator::WriteNextVertex(ScalarVertexPath& path)
{
    const auto add = [&](uint32_t reg, uint32_t number) {
        path.op.One(IROpcode::ScalarAddU32, 0).Dst(reg).Src(reg).Src(IRValue::Immediate(number));
    };
    WriteVertex(path, {.row = dispatch_.FirstRowOfVertices(), .furtherRows = geometry_.firstRow()});
    add(geometry_.firstRow(), rowsOfVertex_);
    add(geometry_.vertexCount(), 1);
}

void CScalarGeometryShaderTranslator::MarkLastVertex(ScalarOperation& op, uint32_t mark)
{
    // Both ways put the mark at bit (n - 1) * bits, n being the number of vertices so far. With 2
    // bits and n = 18 that is bit 34: dword 1, shifted by 2. Marks are ORed in, so those of
    // earlier vertices stay.
    constexpr uint32_t kDwordBits = 32;
    const uint32_t bits = dispatch_.emits.BitsOfMark();
    if (dispatch_.emits.isCounted) {
        // A cut in front of the first vertex has nothing to mark, and emitted_ - 1 would wrap.
        if (emitted_ != 0)
            knownMarks_[(emitted_ - 1) * bits / kDwordBits] |= mark << (emitted_ - 1) * bits % kDwordBits;
        return;
    }
    const uint32_t bit = geometry_.translated.Take(1), dword = geometry_.translated.Take(1),
                   marks = geometry_.translated.Take(1);
    const auto step = [&](IROpcode opcode, uint32_t into, const IRValue& a, const IRValue& b) {
        op.One(opcode, 0).Dst(into).Src(a).Src(b);
    };
    // Adding ~0u subtracts one, which needs a count of at least 1: EmitVertex has just raised it,
    // and CutStrip tests it.
    step(IROpcode::ScalarAddU32, bit, geometry_.vertexCount(), IRValue::Immediate(~0u));
    // Stands for a product with bits, which is right for one or two bits only.
    step(IROpcode::ScalarShiftLeft, bit, bit, IRValue::Immediate(bits - 1));
    step(IROpcode::ScalarShiftRight, dword, bit, IRValue::Immediate(5u));
    step(IROpcode::ScalarAnd, bit, bit, IRValue::Immediate(kDwordBits - 1));
    op.One(IROpcode::ScalarMove, 0).Dst(marks).Src(IRValue::Immediate(mark));
    // From here on this register holds the shifted mark, no longer its position.
    step(IROpcode::ScalarShiftLeft, bit, marks, bit);
    ArrayElement element = MarksAt(0);
    element.computedIndex = IRValue(dword);
    ReadElement(op, element, marks, kX);
    step(IROpcode::ScalarOr, marks, marks, bit);
    WriteElement(op, element, marks, kX);
}

void CScalarGeometryShaderTranslator::CutStrip(ScalarOperation& op)
{
    const SGeometryEmits& emits = dispatch_.emits;
    if (emits.mark != VertexMark::Cut)
        return;
    if (emits.isCounted)
        return MarkLastVertex(op, 1);
    op.Test(IROpcode::Vec4CompareU32, ILComparison::NotEqual, geometry_.vertexCount(),
            IRValue::Immediate(0u));
    OpenConditional(op, {op.Tested(1)});
    MarkLastVertex(op, 1);
    CloseConditional(op);
}

// --- The end

void CScalarGeometryShaderTranslator::EndThread(ScalarVertexPath& path)
{
    // The last message carries the end of the thread: the last block of marks if there are any;
    // without them the count or, where that is a constant, a message that brings nothing but the
    // end.
    ScalarOperation& op = path.op;
    const SGeometryEmits& emits = dispatch_.emits;
    isFinished_ = true;
    // Under this workaround an object without vertices writes one, which raises its count to 1.
    // That has to happen before the count leaves below.
    if (!emits.isCounted && emits.mark == VertexMark::Cut &&
        setup.hardware.Has(Workaround::ClosesOpenStrips)) {
        op.Test(IROpcode::Vec4CompareU32, ILComparison::Equal, geometry_.vertexCount(),
                IRValue::Immediate(0u));
        OpenConditional(op, {op.Tested(1)});
        WriteNextVertex(path);
        CloseConditional(op);
    }
    if (!emits.isCounted) {
        const uint32_t count = geometry_.vertexCount();
        WriteDwords(op, 0, {&count, 1}, emits.mark == VertexMark::None);
    }
    if (emits.mark != VertexMark::None)
        WriteMarks(op);
    else if (emits.isCounted) {
        const SScalarStageAccess access = {.addsRows = true, .endOfThread = true};
        const uint32_t none = geometry_.translated.Take(1);
        op.One(IROpcode::ScalarMove, 0).Dst(none).Src(IRValue::Immediate(0u));
        // Has to precede the message that ends the thread, as nothing runs behind it.
        EmitProfilingEnd(setup, *this, op.ir);
        op.ir.Op(IROpcode::ScalarStageWrite, {.sources = 2, .stage = &access})
            .Src(geometry_.outputHandle())
            .Src(none);
    }
    EndProgram(op.ir);
}

void CScalarGeometryShaderTranslator::WriteMarks(ScalarOperation& op)
{
    // Only the last block ends the thread, so vertices with marks need at least one block.
    const uint32_t blocks = dispatch_.emits.MarkBlocks();
    for (uint32_t block = 0; block < blocks; ++block) {
        uint32_t values[kMessageDwords];
        for (uint32_t i = 0; i < kMessageDwords; ++i) {
            const uint32_t dword = block * kMessageDwords + i;
            values[i] = geometry_.translated.Take(1);
            // Fills up the message: with 10 dwords of marks in two blocks, dwords 10 to 15 are
            // zero.
            if (dword < marks_.registers)
                ReadElement(op, MarksAt(dword), values[i], kX);
            else
                op.One(IROpcode::ScalarMove, 0)
                    .Dst(values[i])
                    .Src(IRValue::Immediate(dispatch_.emits.isCounted ? knownMarks_[dword] : 0));
        }
        WriteDwords(op, dispatch_.FirstRowOfMarks() + 2 * block, values, block + 1 == blocks);
    }
}

void CScalarGeometryShaderTranslator::WriteDwords(ScalarOperation& op, uint32_t row,
                                                  std::span<const uint32_t> values, bool endsThread)
{
    const SScalarStageAccess access = {.row = row, .endOfThread = endsThread};
    if (endsThread)
        EmitProfilingEnd(setup, *this, op.ir);
    CIRStep write = op.ir.Op(IROpcode::ScalarStageWrite,
                             {.sources = 1 + static_cast<uint32_t>(values.size()), .stage = &access});
    write.Src(geometry_.outputHandle());
    for (const uint32_t value : values)
        write.Src(value);
}

} // namespace OXA
