// The vertices of a primitive, and what else a thread knows of it. Where the payload has no room for all
// inputs, it has the handles of the vertices instead, and the thread fetches each input when the program
// reads it.
#include "ir/classes/alu/field_write.h"
#include "ir/classes/alu/register_arrays.h"
#include "ir/classes/message/stage_message.h"
#include "translate/common/flow_control.h"
#include "translate/stage/geometry/rotation.h"
#include "translate/stage/geometry/vec4_translator.h"
#include "translate/vec4/operands.h"
#include "translate/vec4/translator.h"

#include <algorithm>

namespace OXA {

// They lie above the handles, which the header has in its first two dwords.
void CVec4GeometryShaderTranslator::ReadInstanceIds(CIRBuilder& ir)
{
    constexpr uint32_t kHandleBits = 27;
    const uint32_t ids = context_.instanceId();
    IRValue handles = context_.threadHeader();
    if (!dispatch_.isAlone) {
        ir.Op(IROpcode::Vec4Move).NoMask().Dst(ids).Src(IRValue::Immediate(0u));
        for (uint32_t object = 0; object < 2; ++object)
            WriteHeaderField(ir, ids, {.dword = 4 * object}, handles.Channel(object));
        handles = ids;
    }
    ir.Op(IROpcode::Vec4ShiftRight)
        .NoMask()
        .Dst({ids, SShaderWriteMask::X})
        .Src(handles)
        .Src(IRValue::Immediate(kHandleBits));
}

// The hardware turns every other triangle of a strip, where OpenGL counts on the order of its vertices.
void CVec4GeometryShaderTranslator::RotateInputs(CIRBuilder& ir)
{
    const uint32_t strip = dispatch_.hasAdjacency ? 0xC0000 : 0x50000, step = dispatch_.hasAdjacency ? 2 : 1;
    Vec4Operation op(*vec4_, ir);
    const uint32_t odd = op.Scratch(0), topology = op.Scratch(1);
    op.Op(IROpcode::Vec4And).Dst(odd).Src(IRValue(context_.primitiveId(), 0)).Src(IRValue::Immediate(1u));
    op.Op(IROpcode::Vec4And)
        .Dst(topology)
        .Src(IRValue(context_.threadHeader()).Channel(kTopologyDword).Quad(0))
        .Src(IRValue::Immediate(strip));
    op.Op(IROpcode::Vec4Or).Dst(odd).Src(odd).Src(topology);
    if (turnedBy_) {
        op.Compare(IROpcode::Vec4CompareU32, ILComparison::Equal, odd, IRValue::Immediate(strip | 1));
        op.Op(IROpcode::Vec4Move).Dst(topology).Src(IRValue::Immediate(step));
        op.Select({*turnedBy_, kAllComponents, IRDataType::U32}, topology, IRValue::Immediate(0u), 0);
        return;
    }
    op.Test(IROpcode::Vec4CompareU32, ILComparison::Equal, odd, IRValue::Immediate(strip | 1));
    OpenConditional(op, {op.Tested(0)});
    RotateRegisters(ir, step);
    CloseConditional(op);
    JoinRotated(ir);
}

void CVec4GeometryShaderTranslator::RotateRegisters(CIRBuilder& ir, uint32_t step)
{
    const CShaderInputDecl& inputs = *setup.program->inputs;
    const uint32_t pitch = dispatch_.sharesPrimitive ? InputRegistersOfVertex() : inputs.GetMaxNumber() + 1;
    Array<uint32_t> registers;
    for (uint32_t i = 0; i < dispatch_.vertices * pitch; ++i)
        if (dispatch_.sharesPrimitive || inputs.IsDeclared(i % pitch))
            ir.Check(registers.PushBack(context_.inputs(i)));
    const uint32_t moved = registers.Size() / dispatch_.vertices * step;
    // What both objects share moves as a whole.
    const auto move = [&](uint32_t into, uint32_t from) {
        CIRStep moves = ir.Op(IROpcode::RegisterMove);
        moves.Dst(into).Src(from);
        if (dispatch_.sharesPrimitive)
            moves.NoMask();
    };
    MoveLastToFront(registers, moved, context_.translated.Take(moved), move);
}

// The run has the order of the payload, and an empty register where a vertex has an odd number.
void CVec4GeometryShaderTranslator::JoinRotated(CIRBuilder& ir)
{
    const CShaderInputDecl& inputs = *setup.program->inputs;
    if (!setup.program->use.indexesInputs && !inputs.HasIndexing())
        return;
    CIRStep join = ir.Op(IROpcode::RegisterJoinPacked, {.parts = context_.allInputCount});
    join.Dst(context_.allInputs());
    if (dispatch_.sharesPrimitive)
        join.NoMask();
    const uint32_t registers = InputRegistersOfVertex();
    for (uint32_t vertex = 0; vertex < dispatch_.vertices; ++vertex) {
        uint32_t last = 0, joined = 0;
        const uint32_t pitch = dispatch_.sharesPrimitive ? registers : inputs.GetMaxNumber() + 1;
        for (uint32_t i = 0; i < pitch; ++i)
            if (dispatch_.sharesPrimitive || inputs.IsDeclared(i)) {
                last = context_.inputs(vertex * pitch + i);
                join.Src(last);
                ++joined;
            }
        for (; joined < registers; ++joined)
            join.Src(last);
    }
}

// --- Inputs that the thread fetches

void CVec4GeometryShaderTranslator::FetchInput(Vec4Operation& op, const SStageInput& input, uint32_t into)
{
    const CShaderInputDecl& inputs = *setup.program->inputs;
    SStageAccess access = {.offset = dispatch_.headerRows};
    if (input.numberIndex) {
        const uint32_t last = inputs.GetMaxNumber();
        const uint32_t place = ChooseNumber(op.ir, input.numberIndex, input.number, last + 1);
        if (inputs.GetCount() != last + 1)
            FindPlace(op, place, context_.inputMap, place);
        AddRows(op.ir, access, place);
    } else {
        for (uint32_t i = 0; i < input.number; ++i)
            access.offset += inputs.IsDeclared(i);
    }

    if (!input.vertexIndex && !turnedBy_) {
        LoadHandle(op.ir, {.element = input.vertex});
    } else {
        const uint32_t vertex = ChooseNumber(op.ir, input.vertexIndex, input.vertex, dispatch_.vertices);
        if (turnedBy_) { // what would lie in front of the first one is the last one
            const uint32_t wrapped = context_.translated.Take(1), vertices = dispatch_.vertices;
            const auto step = [&](IROpcode opcode, uint32_t into, const IRValue& by) {
                op.Op(opcode).NoMask().Dst(into).Src(vertex).Src(by);
            };
            step(IROpcode::Vec4AddS32, vertex, -IRValue(*turnedBy_));
            step(IROpcode::Vec4AddS32, wrapped, IRValue::Immediate(vertices));
            step(IROpcode::Vec4MinimumU32, vertex, wrapped);
            // Nobody may have turned the vertices of an object that is switched off.
            step(IROpcode::Vec4MinimumU32, vertex, IRValue::Immediate(vertices - 1));
        }
        LoadHandle(op.ir, {}, vertex);
    }
    const uint32_t row = FetchRow(op.ir, access);
    op.Op(IROpcode::RegisterMove).Dst(into).Src(row);
}

// Of a vertex for each object, into the header of reads.
void CVec4GeometryShaderTranslator::LoadHandle(CIRBuilder& ir, CIRArrayElementRead::Handle handle,
                                               const std::optional<uint32_t>& index)
{
    handle.isPerObject = !dispatch_.isAlone && !dispatch_.sharesPrimitive;
    const uint32_t header = context_.readHeader();
    CIRStep read = ir.Op(index ? IROpcode::ArrayElementReadIndexed : IROpcode::ArrayElementRead,
                         {.registers = HeaderRegisters(), .arrayRegisters = context_.inputHandleCount});
    read.NoMask().Set(&CIRArrayElementRead::handle, handle).Dst(header);
    if (index)
        read.Dst(context_.translated.Take(1));
    read.Src(header).Src(context_.inputHandles());
    if (index)
        read.Src(IRValue(*index).Channel(0));
}

// --- Handles go back when the last thread of the primitive has read its inputs. The threads count how many
// are done, at a place that the header names in the dword of the topology.

uint32_t CVec4GeometryShaderTranslator::CountThreads() const
{
    return dispatch_.isAlone ? dispatch_.instances : (dispatch_.instances + 1) / 2;
}

void CVec4GeometryShaderTranslator::FindFinishCounter(CIRBuilder& ir)
{
    constexpr uint32_t kNumberBits = 21, kNumberMask = 0x3FF8; // in the descriptor of the message
    const uint32_t header = context_.counterHeader(), place = context_.counterPlace();
    const IRValue counter = IRValue(context_.threadHeader()).Channel(kTopologyDword);
    ir.Op(IROpcode::RegisterMove, 8, {.registers = HeaderRegisters()})
        .NoMask()
        .Dst(header)
        .Src(context_.threadHeader());
    WriteHeaderField(ir, header, {.dword = 0}, counter);
    WriteHeaderField(ir, header, {.dword = kTopologyDword});
    ir.Op(IROpcode::Vec4ShiftRight).NoMask().Dst(place).Src(counter).Src(IRValue::Immediate(kNumberBits));
    ir.Op(IROpcode::Vec4And).NoMask().Dst(place).Src(place).Src(IRValue::Immediate(kNumberMask));
}

void CVec4GeometryShaderTranslator::ReleaseInputs(CIRBuilder& ir)
{
    Vec4Operation op(*vec4_, ir);
    const bool hasCounter = CountThreads() > 1;
    const SIRArguments wholeHeader = {.registers = HeaderRegisters()};
    if (hasCounter) {
        const uint32_t done = context_.translated.Take(HeaderRegisters());
        ir.Op(IROpcode::Vec4StageIndirectWithResponse, wholeHeader)
            .Dst(done)
            .Src(context_.counterHeader())
            .Src(context_.counterPlace());
        // The answer is one dword, for the whole thread.
        op.Test(IROpcode::Vec4CompareU32, ILComparison::GreaterEqual, IRValue(done).Channel(0).Quad(0),
                IRValue::Immediate(CountThreads() - 1));
        OpenConditional(op, {op.Tested(0)});
    }
    // Objects that share the vertices must not give them back twice.
    for (uint32_t vertex = 0; vertex < dispatch_.vertices; ++vertex) {
        LoadHandle(ir, {.element = vertex});
        FetchRow(ir, {.releasesInput = true, .isInterleaved = !dispatch_.sharesPrimitive});
    }
    if (!hasCounter)
        return;
    ir.Op(IROpcode::Vec4StageIndirect, wholeHeader)
        .Src(context_.counterHeader())
        .Src(context_.counterPlace());
    CloseConditional(op);
}

} // namespace OXA
