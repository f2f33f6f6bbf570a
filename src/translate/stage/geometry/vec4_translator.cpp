/*
 * Builds the frame around a translated program: its registers, the work in front of it, the
 * routing of its instructions and the end of the thread. Initialize has to run first, since it
 * fixes the size of a vertex and takes registers that emits and input fetches rely on. The
 * prologue then readies inputs, headers and counts, after which emits and cuts go to EmitVertex
 * and CutStrip and other instructions to the base class. Once a vertex has ended the thread early,
 * isFinished_ makes the rest of the main program and the epilogue add nothing.
 */
#include "translate/stage/geometry/vec4_translator.h"

#include "il/opcode_table.h"
#include "ir/classes/alu/field_write.h"
#include "translate/common/flow_control.h"
#include "translate/payload_registers.h"
#include "translate/stage/vertex/vec4_path.h"

#include <algorithm>

namespace OXA {

CVec4GeometryShaderTranslator::CVec4GeometryShaderTranslator(const STranslationSetup& setup,
                                                             const SVertexCompileState& state,
                                                             const SGeometryDispatch& dispatch)
    : CVec4StageTranslator(setup, state), dispatch_(dispatch),
      context_(static_cast<CVec4GeometryTranslationContext&>(setup.context))
{
}

ErrorCode CVec4GeometryShaderTranslator::Initialize()
{
    Array<SVertexRow> rows;
    ErrorCode status = CVec4StageTranslator::Initialize();
    Merge(status, ListRows(rows));
    // Eight dwords for each block match the two vec4s that MarkRows counts for it.
    Merge(status, knownMarks_.Resize(8 * dispatch_.emits.MarkBlocks()));
    // Places are counted in pairs of rows, so a vertex of 5 rows takes up 6.
    rowsOfVertex_ = (rows.Size() + 1) & ~1u;
    if (!dispatch_.emits.isCounted)
        marks_ = context_.translated.Take(MarkRows());
    // With this register FetchInput corrects the vertex number at each fetch; while it is empty,
    // RotateInputs moves the input registers themselves.
    if (dispatch_.pullsInputs && dispatch_.rotatesInputs)
        turnedBy_ = context_.translated.Take(1);
    return status;
}

ErrorCode CVec4GeometryShaderTranslator::ListRows(Array<SVertexRow>& rows) const
{
    constexpr uint32_t kSelectionsAndPosition = 2;
    Array<SVertexRow> all;
    ErrorCode status = CVec4StageTranslator::ListRows(all);
    // Relies on the base class listing these two rows first. Of 5 rows 3 remain, and a vertex then
    // takes up 4.
    for (uint32_t i = dispatch_.leavesOutPosition ? kSelectionsAndPosition : 0; i < all.Size(); ++i)
        Merge(status, rows.PushBack(all[i]));
    return status;
}

uint32_t CVec4GeometryShaderTranslator::InputRegistersOfVertex() const
{
    // Five inputs make 3 pairs: 3 registers if the objects share the primitive, otherwise 6, with
    // the last one empty.
    const uint32_t pairs = std::max((setup.program->inputs->GetCount() + 1) / 2, 1u);
    return dispatch_.sharesPrimitive ? pairs : 2 * pairs;
}

// Each input has a register, or half of one; all together are a run, for programs that choose among them.
ErrorCode CVec4GeometryShaderTranslator::DeclarePayloadRegisters()
{
    ErrorCode status = ErrorCode::Success;
    const auto declare = [&](const SPayloadItem& item, uint32_t reg, uint32_t span = 1) {
        context_.DeclareSpecialRegister(status, item, reg, span);
    };
    declare({PayloadKind::ThreadHeader}, context_.threadHeader(), HeaderRegisters());
    if (dispatch_.BringsPrimitiveId(*setup.program))
        declare({PayloadKind::GeometryPrimitiveId}, context_.primitiveId());
    DeclareDriverValues(status, PayloadKind::GeometryClipPlanes, PayloadKind::GeometryConstants);
    if (dispatch_.pullsInputs) {
        context_.inputHandles.Set(context_.translated.Take(context_.inputHandleCount));
        declare({PayloadKind::GeometryInputHandles}, context_.inputHandles(), context_.inputHandleCount);
        return status;
    }

    const CShaderInputDecl& inputs = *setup.program->inputs;
    const uint32_t registers = InputRegistersOfVertex(), last = inputs.GetMaxNumber();
    if (inputs.GetCount() == 0)
        return status;
    // Places run through the payload without gaps, while context_.inputs goes by declared numbers.
    // With inputs 0, 2 and 3, vertex 1 has places 4, 5 and 6 under the keys 4, 6 and 7, and place
    // 7 stays empty.
    for (uint32_t vertex = 0; vertex < dispatch_.vertices; ++vertex) {
        uint32_t place = vertex * registers;
        for (uint32_t i = 0; i < registers && dispatch_.sharesPrimitive; ++i, ++place)
            declare({PayloadKind::GeometryInput, vertex, place}, context_.inputs(place));
        for (uint32_t reg = 0; reg <= last && !dispatch_.sharesPrimitive; ++reg)
            if (inputs.IsDeclared(reg))
                declare({PayloadKind::GeometryInput, vertex, place++},
                        context_.inputs(vertex * (last + 1) + reg));
    }
    // The run names the same payload registers a second time. When RotateInputs moves the single
    // registers the run does not follow, so JoinRotated fills it anew.
    context_.allInputCount = dispatch_.vertices * registers;
    context_.allInputs.Set(context_.translated.Take(context_.allInputCount));
    declare({PayloadKind::GeometryInput, 0, 0}, context_.allInputs(), context_.allInputCount);
    return status;
}

ErrorCode CVec4GeometryShaderTranslator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    const ILOpcode opcode = il.GetHeader().opcode;
    if (IsBehindEnd() || dispatch_.emits.isDropped)
        return ErrorCode::Success;
    CIRBuilder ir(block, setup.simdMode);
    Vec4Operation op(*vec4_, ir);
    if (!EmitsVertex(opcode) && !CutsStrip(opcode)) {
        ir.Check(CVec4StageTranslator::TranslateInstruction(il, block));
        if (ir)
            LeaveLoopBehindLastVertex(op, il, dispatch_.emits, context_.vertexCount());
        return ir.Status();
    }
    if (EmitsVertex(opcode))
        EmitVertex(ir, il.GetAddressableStreamOutNo() % 4);
    // One opcode may do both, and the cut belongs to the vertex just emitted. If that vertex ended
    // the thread, its marks have already been sent.
    if (CutsStrip(opcode) && !IsBehindEnd())
        CutStrip(ir);
    return ir.Status();
}

// --- In front of the program

ErrorCode CVec4GeometryShaderTranslator::EmitPrologue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    EmitDenormModeSetup(setup, *this, ir);
    if (setup.program->allowsGeometryInstanceId)
        ReadInstanceIds(ir);
    // This and FindFinishCounter read the topology dword of the thread's header, so both have to
    // come before PrepareHeader, which clears it.
    if (dispatch_.rotatesInputs && setup.program->inputs->GetCount() != 0)
        RotateInputs(ir);
    if (dispatch_.releasesInputs && CountThreads() > 1)
        FindFinishCounter(ir);
    PrepareHeader(ir);
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    for (uint32_t i = 0; i <= outputs.GetMaxNumber(); ++i)
        if (outputs.IsDeclared(i))
            SetOutputDefault(ir, i);
    StartCounting(ir);
    BeginProgram(ir);
    return ir.Status();
}

// The header of all writes, without the numbers of instances, for all channels.
void CVec4GeometryShaderTranslator::PrepareHeader(CIRBuilder& ir)
{
    // Clearing the top five bits of the first two dwords leaves the 27 bits of the handles.
    constexpr SRegisterField kFields[] = {
        {.dword = 0, .firstBit = 27, .bits = 5, .value = 0},
        {.dword = 1, .firstBit = 27, .bits = 5, .value = 0},
        {.dword = 5, .firstBit = 8, .bits = 24, .value = 0xFF},
    };
    const uint32_t thread = context_.threadHeader(), header = context_.writeHeader();
    // Messages to scratch memory take this dword for a part of their address.
    WriteHeaderField(ir, thread, {.dword = kTopologyDword});
    ir.Op(IROpcode::RegisterMove, 8, {.registers = HeaderRegisters()}).NoMask().Dst(header).Src(thread);
    for (const SRegisterField& field : kFields)
        WriteHeaderField(ir, header, field);
    // Reads need a copy of their own, because LoadHandle puts the handles of input vertices into
    // it.
    if (dispatch_.pullsInputs)
        ir.Op(IROpcode::RegisterMove, 8, {.registers = HeaderRegisters()})
            .NoMask()
            .Dst(context_.readHeader())
            .Src(header);
}

ErrorCode CVec4GeometryShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    if (!isFinished_)
        EndThread(ir);
    return ir.Status();
}

} // namespace OXA
