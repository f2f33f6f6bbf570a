/*
 * Frames a geometry program on the scalar path: reserves registers, lays out the payload, and puts
 * a prologue in front of the translated instructions and an epilogue behind them. Initialize fixes
 * the size of a vertex and takes the registers for marks and turned handles, on which the later
 * steps rely. The prologue turns the inputs and starts the count, emits and cuts go to EmitVertex
 * and CutStrip, and the epilogue ends the thread. Once isFinished_ is set, the rest of the main
 * program is left out.
 */
#include "translate/stage/geometry/scalar_translator.h"

#include "il/opcode_table.h"
#include "translate/payload_registers.h"
#include "translate/scalar/operands.h"
#include "translate/stage/vertex/scalar_path.h"

namespace OXA {

// The cast is unchecked: setup.context must be a CScalarGeometryTranslationContext.
CScalarGeometryShaderTranslator::CScalarGeometryShaderTranslator(const STranslationSetup& setup,
                                                                 const SVertexCompileState& state,
                                                                 const SGeometryDispatch& dispatch)
    : CScalarStageTranslator(setup, state), dispatch_(dispatch),
      geometry_(static_cast<CScalarGeometryTranslationContext&>(setup.context))
{
}

ErrorCode CScalarGeometryShaderTranslator::Initialize()
{
    ErrorCode status = CScalarStageTranslator::Initialize();
    Merge(status, knownMarks_.Resize(8 * dispatch_.emits.MarkBlocks()));
    // Rounded up, so that each vertex begins with an even row: 5 rows become 6, 4 stay 4.
    rowsOfVertex_ = (CountRows() + 1) & ~1u;
    if (const uint32_t dwords = dispatch_.emits.MarkDwords(); dwords != 0 && !dispatch_.emits.isCounted)
        marks_ = {.firstRegister = geometry_.translated.Take(dwords),
                  .registers = dwords,
                  .components = SShaderWriteMask::X,
                  .registerComponents = SShaderWriteMask::X};
    // RotateInputs and FetchInput choose their way by whether this is set. Without it, turning
    // moves the payload's own registers.
    if (dispatch_.pullsInputs && dispatch_.sharesPrimitive && dispatch_.rotatesInputs)
        turnedHandles_ = geometry_.translated.Take(dispatch_.vertices);
    return status;
}

ErrorCode CScalarGeometryShaderTranslator::DeclarePayloadRegisters()
{
    ErrorCode status = ErrorCode::Success;
    const auto declare = [&](const SPayloadItem& item, uint32_t reg) {
        geometry_.DeclareSpecialRegister(status, item, reg);
    };
    declare({PayloadKind::ThreadHeader}, geometry_.threadHeader());
    declare({PayloadKind::ScalarGeometryOutputHandle}, geometry_.outputHandle());
    if (dispatch_.BringsPrimitiveId(*setup.program))
        declare({PayloadKind::ScalarGeometryPrimitiveId}, geometry_.primitiveId());
    DeclareDriverValues(status, PayloadKind::ScalarGeometryClipPlanes, PayloadKind::ScalarGeometryConstants);

    const PayloadKind kind =
        dispatch_.pullsInputs ? PayloadKind::ScalarGeometryInputHandle : PayloadKind::ScalarGeometryInput;
    // Runs on over all vertices. Shared handles lie eight to a register, so vertices 1 to 7 list
    // none and leave it as it is.
    uint32_t place = 0;
    for (uint32_t vertex = 0; vertex < dispatch_.vertices; ++vertex) {
        Array<uint32_t> registers;
        ListInputRegisters(vertex, registers, status);
        for (const uint32_t reg : registers)
            declare(dispatch_.pullsInputs ? SPayloadItem{kind, place} : SPayloadItem{kind, vertex, place},
                    reg),
                ++place;
    }
    return status;
}

ErrorCode CScalarGeometryShaderTranslator::PrepareInputRegisters()
{
    // Inputs are numbered vertex * pitch + register: three vertices with a highest register of 4
    // give 15 numbers.
    return PlaceScalarArrays(geometry_, *setup.program, dispatch_.vertices * GetVertexPitch());
}

ErrorCode CScalarGeometryShaderTranslator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    const ILOpcode opcode = il.GetHeader().opcode;
    // A dropped program loses its instructions only; prologue and epilogue still run, so the
    // thread still ends.
    if (IsBehindEnd() || dispatch_.emits.isDropped)
        return ErrorCode::Success;
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarVertexPath path(*scalar_, ir);
    if (!EmitsVertex(opcode) && !CutsStrip(opcode)) {
        ir.Check(CScalarStageTranslator::TranslateInstruction(il, block));
        if (ir)
            LeaveLoopBehindLastVertex(path.op, il, dispatch_.emits, geometry_.vertexCount());
        return ir.Status();
    }
    // An opcode may emit and cut. The emit goes first, so that the cut marks the new vertex; it
    // may also end the thread, hence the second test below.
    if (EmitsVertex(opcode))
        EmitVertex(path, il.GetAddressableStreamOutNo());
    if (CutsStrip(opcode) && !IsBehindEnd())
        CutStrip(path.op);
    return ir.Status();
}

ErrorCode CScalarGeometryShaderTranslator::EmitPrologue(CIRBlock& block)
{
    constexpr uint32_t kTopologyElement = 2;
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarVertexPath path(*scalar_, ir);
    EmitDenormModeSetup(setup, *this, ir);
    // Has to run before the insert below, which overwrites the topology that RotateInputs reads.
    if (dispatch_.rotatesInputs && setup.program->inputs->GetCount() != 0)
        RotateInputs(path.op);
    // Messages to scratch memory take this element for a part of their address.
    ir.Op(IROpcode::ScalarInsertElement, 8u)
        .NoMask()
        .Dst(geometry_.threadHeader())
        .Src(geometry_.threadHeader())
        .Src(IRValue::Immediate(kTopologyElement))
        .Src(IRValue::Immediate(0u));
    ClearRegisters(path.op);
    StartCounting(path.op);
    BeginProgram(path.op);
    return ir.Status();
}

ErrorCode CScalarGeometryShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarVertexPath path(*scalar_, ir);
    if (!isFinished_)
        EndThread(path);
    return ir.Status();
}

} // namespace OXA
