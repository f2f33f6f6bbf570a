/*
 * Frames a geometry program on the vec4 path, where a thread has one or two objects: declares its
 * payload, sends emits and cuts to their own methods and other instructions to the base class, and
 * adds a prologue and an epilogue. The prologue takes instance numbers and topology from the
 * thread's header before PrepareHeader overwrites the topology and builds the header for writes.
 * Inputs have two names, single registers and one run over all of them, which RotateInputs has to
 * keep in step. The thread ends in the epilogue unless isFinished_ says that it has ended already.
 */
#include "translate/stage/geometry/translator.h"

#include "ir/classes/alu/field_write.h"
#include "translate/common/flow_control.h"
#include "translate/payload_registers.h"
#include "translate/stage/vertex/vec4_path.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kTopologyDword = 2; // of the thread's header

} // namespace

RefPtr<CGeometryShaderTranslator> CGeometryShaderTranslator::Create(const STranslationSetup& setup,
                                                                    const SVertexCompileState& state,
                                                                    const SGeometryDispatch& dispatch)
{
    return Initialized(MakeRef<CGeometryShaderTranslator>(setup, state, dispatch));
}

// The cast is unchecked: setup.context must be a CGeometryTranslationContext. The dispatch is kept
// by reference and has to outlive the translator.
CGeometryShaderTranslator::CGeometryShaderTranslator(const STranslationSetup& setup,
                                                     const SVertexCompileState& state,
                                                     const SGeometryDispatch& dispatch)
    : CVec4StageTranslator(setup, state), dispatch_(dispatch),
      context_(static_cast<CGeometryTranslationContext&>(setup.context))
{
}

ErrorCode CGeometryShaderTranslator::Initialize()
{
    Array<SVertexRow> rows;
    ErrorCode status = CVec4StageTranslator::Initialize();
    Merge(status, ListRows(rows));
    Merge(status, knownMarks_.Resize(8 * dispatch_.emits.MarkBlocks()));
    // Rounded up to an even number of rows. If the base class lists 7 and two are left out, the 5
    // that remain take 6.
    rowsOfVertex_ = (rows.Size() + 1) & ~1u;
    return status;
}

ErrorCode CGeometryShaderTranslator::ListRows(Array<SVertexRow>& rows) const
{
    constexpr uint32_t kSelectionsAndPosition = 2;
    Array<SVertexRow> all;
    ErrorCode status = CVec4StageTranslator::ListRows(all);
    // Rows are left out by their place, so the base class has to list the selections and the
    // position first. A list of two rows or fewer comes out empty.
    for (uint32_t i = dispatch_.leavesOutPosition ? kSelectionsAndPosition : 0; i < all.Size(); ++i)
        Merge(status, rows.PushBack(all[i]));
    return status;
}

uint32_t CGeometryShaderTranslator::InputRegistersOfVertex() const
{
    // Five inputs take 3 registers where the objects share them, two inputs to a register, and 6
    // otherwise, since the number is rounded up to pairs. Without inputs the result is still 1 or
    // 2, never zero.
    const uint32_t pairs = std::max((setup.program->inputs->GetCount() + 1) / 2, 1u);
    return dispatch_.sharesPrimitive ? pairs : 2 * pairs;
}

// Each input has a register, or half of one; all together are a run, for programs that choose among them.
ErrorCode CGeometryShaderTranslator::DeclarePayloadRegisters()
{
    ErrorCode status = ErrorCode::Success;
    const auto declare = [&](const SPayloadItem& item, uint32_t reg, uint32_t span = 1) {
        context_.DeclareSpecialRegister(status, item, reg, span);
    };
    declare({PayloadKind::ThreadHeader}, context_.threadHeader(), HeaderRegisters());
    if (dispatch_.BringsPrimitiveId(*setup.program))
        declare({PayloadKind::GeometryPrimitiveId}, context_.primitiveId());
    DeclareDriverValues(status, PayloadKind::GeometryClipPlanes, PayloadKind::GeometryConstants);

    const CShaderInputDecl& inputs = *setup.program->inputs;
    const uint32_t registers = InputRegistersOfVertex(), last = inputs.GetMaxNumber();
    // Without inputs there is no run to declare, and allInputCount isn't set here.
    if (inputs.GetCount() == 0)
        return status;
    for (uint32_t vertex = 0; vertex < dispatch_.vertices; ++vertex) {
        // Starts anew for each vertex, which skips the register that pads an odd number of inputs.
        // With inputs 0, 1 and 4, a vertex has 4 registers: vertex 1 begins at place 4, and its
        // inputs get places 4, 5 and 6 under the numbers 5, 6 and 9.
        uint32_t place = vertex * registers;
        for (uint32_t i = 0; i < registers && dispatch_.sharesPrimitive; ++i, ++place)
            declare({PayloadKind::GeometryInput, vertex, place}, context_.inputs(place));
        for (uint32_t reg = 0; reg <= last && !dispatch_.sharesPrimitive; ++reg)
            if (inputs.IsDeclared(reg))
                declare({PayloadKind::GeometryInput, vertex, place++},
                        context_.inputs(vertex * (last + 1) + reg));
    }
    // The run covers the same payload as the single registers above, padding included, beginning
    // at place 0.
    context_.allInputCount = dispatch_.vertices * registers;
    context_.allInputs.Set(context_.translated.Take(context_.allInputCount));
    declare({PayloadKind::GeometryInput, 0, 0}, context_.allInputs(), context_.allInputCount);
    return status;
}

ErrorCode CGeometryShaderTranslator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    const ILOpcode opcode = il.GetHeader().opcode;
    // A dropped program loses its instructions only; prologue and epilogue still run.
    if ((isFinished_ && IsMainFunction()) || dispatch_.emits.isDropped)
        return ErrorCode::Success;
    // Relies on the order of ILOpcode: only cuts and emits may lie in this range, and those below
    // EmitVertex only cut.
    if (opcode < ILOpcode::CutPrimitive || opcode > ILOpcode::EmitVertexThenCutStream)
        return CVec4StageTranslator::TranslateInstruction(il, block);

    CIRBuilder ir(block, setup.simdMode);
    if (opcode >= ILOpcode::EmitVertex)
        EmitVertex(ir, il.GetAddressableStreamOutNo() % 4);
    // The emit above comes first, so that a cut in the same opcode applies to the new vertex. It
    // may have ended the thread, behind which no cut may follow.
    if (opcode != ILOpcode::EmitVertex && opcode != ILOpcode::EmitVertexStream && !isFinished_)
        CutStrip(ir);
    return ir.Status();
}

// --- In front of the program

ErrorCode CGeometryShaderTranslator::EmitPrologue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    EmitDenormModeSetup(setup, *this, ir);
    if (setup.program->allowsGeometryInstanceId)
        ReadInstanceIds(ir);
    // Needs the topology in the thread's header, so it has to stay in front of PrepareHeader.
    // RotateInputs also divides by the number of registers of a vertex's inputs further on, and
    // counts on at least one input.
    if (dispatch_.rotatesInputs && setup.program->inputs->GetCount() != 0)
        RotateInputs(ir);
    PrepareHeader(ir);
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    for (uint32_t i = 0; i <= outputs.GetMaxNumber(); ++i)
        if (outputs.IsDeclared(i))
            SetOutputDefault(ir, i);
    StartCounting(ir);
    BeginProgram(ir);
    return ir.Status();
}

// They lie above the handles, which the header has in its first two dwords.
void CGeometryShaderTranslator::ReadInstanceIds(CIRBuilder& ir)
{
    constexpr uint32_t kHandleBits = 27;
    const uint32_t ids = context_.instanceId();
    IRValue handles = context_.threadHeader();
    // Two objects have their handles side by side in dwords 0 and 1, but component x of the second
    // object is dword 4. Each handle is therefore copied to the x of its own object before the
    // shift. An object that is alone finds its handle in place.
    if (!dispatch_.isAlone) {
        ir.Op(IROpcode::Vec4Move).NoMask().Dst(ids).Src(IRValue::Immediate(0u));
        for (uint32_t object = 0; object < 2; ++object)
            WriteHeaderField(ir, ids, {.dword = 4 * object}, handles.Channel(object));
        handles = ids;
    }
    // Leaves the upper five bits: a handle of 0x10000123 gives instance 2.
    ir.Op(IROpcode::Vec4ShiftRight)
        .NoMask()
        .Dst({ids, SShaderWriteMask::X})
        .Src(handles)
        .Src(IRValue::Immediate(kHandleBits));
}

// The hardware turns every other triangle of a strip, where OpenGL counts on the order of its vertices.
void CGeometryShaderTranslator::RotateInputs(CIRBuilder& ir)
{
    const uint32_t strip = dispatch_.hasAdjacency ? 0xC0000 : 0x50000, step = dispatch_.hasAdjacency ? 2 : 1;
    Vec4Operation op(*vec4_, ir);
    const uint32_t odd = op.Scratch(0), topology = op.Scratch(1);
    op.Op(IROpcode::Vec4And).Dst(odd).Src(IRValue(context_.primitiveId(), 0)).Src(IRValue::Immediate(1u));
    op.Op(IROpcode::Vec4And)
        .Dst(topology)
        .Src(IRValue(context_.threadHeader()).Channel(kTopologyDword).Quad(0))
        .Src(IRValue::Immediate(strip));
    // Joins both conditions into one compare: the bits of strip must all be set and the
    // primitive's number must be odd. Other bits of the topology were masked away and don't count.
    op.Op(IROpcode::Vec4Or).Dst(odd).Src(odd).Src(topology);
    op.Test(IROpcode::Vec4CompareU32, ILComparison::Equal, odd, IRValue::Immediate(strip | 1));
    OpenConditional(op, {op.Tested(0)});

    Array<uint32_t> registers;
    const CShaderInputDecl& inputs = *setup.program->inputs;
    // Shared inputs lie without gaps, so each register is listed. Otherwise the numbers run up to
    // the highest input, and those not declared are passed over.
    const uint32_t pitch = dispatch_.sharesPrimitive ? InputRegistersOfVertex() : inputs.GetMaxNumber() + 1;
    for (uint32_t i = 0; i < dispatch_.vertices * pitch; ++i)
        if (dispatch_.sharesPrimitive || inputs.IsDeclared(i % pitch))
            ir.Check(registers.PushBack(context_.inputs(i)));
    // For a triangle with two registers a vertex, 2 of 6 registers move and the vertices 0, 1, 2
    // become 2, 0, 1. With adjacency two vertices move: 0 to 5 become 4, 5, 0, 1, 2, 3.
    const uint32_t count = registers.Size(), moved = count / dispatch_.vertices * step;
    const uint32_t last = context_.translated.Take(moved);
    // What both objects share moves as a whole.
    const auto move = [&](uint32_t into, uint32_t from) {
        CIRStep moves = ir.Op(IROpcode::RegisterMove);
        moves.Dst(into).Src(from);
        if (dispatch_.sharesPrimitive)
            moves.NoMask();
    };
    // The last registers are saved first, as the next loop overwrites them.
    for (uint32_t i = 0; i < moved; ++i)
        move(last + i, registers[count - moved + i]);
    // Goes downwards, so that each register is read before it is overwritten.
    for (uint32_t i = count; i > moved; --i)
        move(registers[i - 1], registers[i - 1 - moved]);
    for (uint32_t i = 0; i < moved; ++i)
        move(registers[i], last + i);
    CloseConditional(op);

    // The run has the order of the payload, and an empty register where a vertex has an odd number.
    if (!setup.program->use.indexesInputs && !inputs.HasIndexing())
        return;
    // Lies behind the conditional, so the run is built again for turned and straight primitives
    // alike. The moves above changed the single registers, and a program that computes the number
    // of an input reads the run.
    CIRStep join = ir.Op(IROpcode::RegisterJoinPacked, {.parts = context_.allInputCount});
    join.Dst(context_.allInputs());
    const uint32_t ofVertex = count / dispatch_.vertices, registersOfVertex = InputRegistersOfVertex();
    // With 3 inputs in 4 registers, place 4 takes entry 3, the first of vertex 1. Place 7 is
    // padding and repeats entry 5, the last of that vertex, so the index stays inside the list.
    for (uint32_t i = 0; i < context_.allInputCount; ++i)
        join.Src(registers[i / registersOfVertex * ofVertex + std::min(i % registersOfVertex, ofVertex - 1)]);
}

// The header of all writes, without the numbers of instances, for all channels.
void CGeometryShaderTranslator::PrepareHeader(CIRBuilder& ir)
{
    // The first two fields are the bits from which ReadInstanceIds takes the numbers. They are
    // cleared in the copy only, so the thread's own header keeps them.
    constexpr SRegisterField kFields[] = {
        {.dword = 0, .firstBit = 27, .bits = 5, .value = 0},
        {.dword = 1, .firstBit = 27, .bits = 5, .value = 0},
        {.dword = 5, .firstBit = 8, .bits = 8, .value = 0xFF},
    };
    const uint32_t thread = context_.threadHeader(), header = context_.writeHeader();
    // Messages to scratch memory take this dword for a part of their address.
    WriteHeaderField(ir, thread, {.dword = kTopologyDword});
    // Copies behind the write above, so that both headers have the new topology dword. The fields
    // follow the copy, which would otherwise overwrite them.
    ir.Op(IROpcode::RegisterMove, 8, {.registers = HeaderRegisters()}).NoMask().Dst(header).Src(thread);
    for (const SRegisterField& field : kFields)
        WriteHeaderField(ir, header, field);
}

ErrorCode CGeometryShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    // An emit may have ended the thread already, and it must not end twice.
    if (!isFinished_)
        EndThread(ir);
    return ir.Status();
}

} // namespace OXA
