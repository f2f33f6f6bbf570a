/*
 * Surrounds a hull program on the scalar path with the work that its thread needs before, during
 * and after it. The prologue works out from the payload which control point and patch each lane
 * has, waits for other threads if the role asks for it, and opens the frame in which the program
 * runs. Instructions then pass through TranslateInstruction, which sends held writes in time and
 * handles barriers. The epilogue sends what is left, closes the frame and ends the thread or keeps
 * its payload. The steps share the registers of the context, and later ones rely on the point
 * number and output handle that LoadPointNumbers sets.
 */
#include "translate/stage/hull/scalar_translator.h"

#include "translate/payload_registers.h"
#include "translate/profiling.h"
#include "translate/scalar/operands.h"
#include "translate/stage/vertex/scalar_path.h"

namespace OXA {

// The cast is not checked: the setup has to bring a CScalarHullTranslationContext. frame_ takes
// the control point register from hull_, so hull_ has to stay declared before frame_ in the class.
CScalarHullShaderTranslator::CScalarHullShaderTranslator(const STranslationSetup& setup,
                                                         const SVertexCompileState& state,
                                                         const SHullDispatch& dispatch, const SHullRole& role,
                                                         const CHullPhase& phase)
    : CScalarStageTranslator(setup, state), dispatch_(dispatch), role_(role), phase_(phase),
      hull_(static_cast<CScalarHullTranslationContext&>(setup.context)), frame_{dispatch, role,
                                                                                hull_.controlPoint()}
{
}

// Each declaration reports into the one status, which is returned at the end.
ErrorCode CScalarHullShaderTranslator::DeclarePayloadRegisters()
{
    ErrorCode status = ErrorCode::Success;
    const auto declare = [&](const SPayloadItem& item, uint32_t reg) {
        hull_.DeclareSpecialRegister(status, item, reg);
    };
    declare({PayloadKind::ThreadHeader}, hull_.threadHeader());
    // In the other modes the handles lie in the thread header, and LoadPointNumbers fetches them
    // from there.
    if (dispatch_.mode == Mode::EightPatches)
        declare({PayloadKind::ScalarHullOutputHandle}, hull_.outputHandle());
    if (dispatch_.bringsPrimitiveId)
        declare({PayloadKind::ScalarHullPrimitiveId}, hull_.patchIds());
    if (dispatch_.hasDefaultLevels)
        declare({PayloadKind::ScalarHullTessellationLevels}, hull_.tessellationLevels());
    DeclareDriverValues(status, PayloadKind::None, PayloadKind::ScalarHullConstants);
    DeclareInputs(status);
    declare({PayloadKind::HullHeader}, hull_.savedHeader());
    return status;
}

// No array is placed for inputs, as the program gets them through FetchInput and FetchChosenInput.
ErrorCode CScalarHullShaderTranslator::PrepareInputRegisters()
{
    return PlaceScalarArrays(hull_, *setup.program, kNoInputArray);
}

// Kinds other than the control point and the primitive are refused. Where the primitive's number
// lies depends on the mode: one element of the header for one patch, a lane each for eight, and
// for two patches an entry of patchIds() that the lane's place chooses.
void CScalarHullShaderTranslator::ReadObjectId(ScalarOperation& op, ILRegister kind, uint32_t into)
{
    constexpr uint32_t kPrimitiveElement = 1; // of the thread's header
    if (kind == ILRegister::OutputControlPointID)
        op.One(IROpcode::RegisterMove, 0).Dst(into).Src(hull_.controlPoint());
    else if (kind != ILRegister::PrimitiveID)
        op.Refuse();
    else if (dispatch_.mode == Mode::OnePatch)
        op.One(IROpcode::BroadcastElement, 0)
            .Dst(into)
            .Src(IRValue(hull_.threadHeader()).Element(kPrimitiveElement));
    else if (dispatch_.mode == Mode::EightPatches)
        op.One(IROpcode::RegisterMove, 0).Dst(into).Src(hull_.patchIds());
    else
        op.One(IROpcode::ScalarIndirectRead, 0).Dst(into).Src(hull_.patchIds()).Src(hull_.placeInRegister());
}

// --- Around the program

// The kernel's number of the thread is 0 where a patch has no others.
void CScalarHullShaderTranslator::LoadPointNumbers(ScalarOperation& op)
{
    // Seven bits from bit 17 of element 2 hold the thread's number: 0x00060000 shifted right by 17
    // gives 3.
    constexpr uint32_t kThreadElement = 2, kFirstBit = 17, kMostThreads = 0x7F;
    const auto one = [&](IROpcode opcode, uint32_t into, const IRValue& a, uint32_t b) {
        op.One(opcode, 0).Dst(into).Src(a).Src(IRValue::Immediate(b));
    };
    const uint32_t point = hull_.controlPoint(), place = hull_.placeInRegister();
    const uint32_t lane = hull_.translated.Take(1), thread = hull_.translated.Take(1);
    op.One(IROpcode::ChannelIndex, 0).Dst(lane);
    // With a single thread the header is not asked and the number is a constant 0.
    if (dispatch_.threads > 1) {
        op.One(IROpcode::BroadcastElement, 0)
            .Dst(thread)
            .Src(IRValue(hull_.savedHeader()).Element(kThreadElement));
        one(IROpcode::ScalarShiftRight, thread, thread, kFirstBit);
        one(IROpcode::ScalarAnd, thread, thread, kMostThreads);
    } else {
        op.One(IROpcode::ScalarMove, 0).Dst(thread).Src(IRValue::Immediate(0u));
    }

    switch (dispatch_.mode) {
    case Mode::OnePatch:
        // Eight lanes to a thread: lane 5 of thread 2 works on point 2 * 8 + 5 = 21.
        one(IROpcode::ScalarShiftLeft, point, thread, 3);
        op.One(IROpcode::ScalarAddS32, 0).Dst(point).Src(point).Src(lane);
        // All lanes work on the same patch, so one handle is spread to all of them.
        op.One(IROpcode::BroadcastElement, 0)
            .Dst(hull_.outputHandle())
            .Src(IRValue(hull_.threadHeader()).Element(0));
        return;
    case Mode::TwoPatches: {
        const uint32_t patch = hull_.translated.Take(1);
        // Lanes 0 to 3 belong to the first patch and 4 to 7 to the second. Lane 6 gets point 2 and
        // patch 1, so its place is 16 and its offset into the header is 4.
        one(IROpcode::ScalarAnd, point, lane, 3);
        one(IROpcode::ScalarShiftRight, patch, lane, 2);
        one(IROpcode::ScalarShiftLeft, place, patch, 4);
        // Turns the patch number into the offset for the read below, in the same register. The
        // place has to be computed before this.
        one(IROpcode::ScalarShiftLeft, patch, patch, 2);
        op.One(IROpcode::ScalarIndirectRead, 0)
            .Dst(hull_.outputHandle())
            .Src(hull_.threadHeader())
            .Src(patch);
        return;
    }
    case Mode::EightPatches:
        // All lanes have the same point, each of another patch, so the thread's number is the
        // point's. The place is four per lane: 12 for lane 3.
        op.One(IROpcode::RegisterMove, 0).Dst(point).Src(thread);
        one(IROpcode::ScalarShiftLeft, place, lane, 2);
        return;
    }
}

// A patch has outputs that no phase writes, too.
void CScalarHullShaderTranslator::LoadOutputs(ScalarOperation& op)
{
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    // The count is asked first, since without outputs there is no greatest number.
    for (uint32_t reg = 0; outputs.GetCount() != 0 && reg <= outputs.GetMaxNumber(); ++reg) {
        if (!outputs.IsDeclared(reg))
            continue;
        const uint32_t value = hull_.outputs(reg, 0, 0, 0);
        // A role that continues the outputs starts from what the patch already holds; otherwise
        // they start as 0, so that sending an output the program skipped sends a defined value.
        if (role_.continuesOutputs)
            ReadStageRow(op, hull_.outputHandle(), SPatchLayout::kFirstConstant + reg, value);
        else
            op.Op(IROpcode::Vec4Move).Dst(value).Src(IRValue::Immediate(0u));
    }
    // Comes after the loop, when the registers have their first values. LoadIndexedOutputs is its
    // counterpart before outputs are sent.
    StoreIndexedOutputs(op);
}

ErrorCode CScalarHullShaderTranslator::EmitPrologue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    EmitDenormModeSetup(setup, *this, ir);
    // Has to come first: the frame tests the control point, and the default levels are written
    // through the output handle.
    LoadPointNumbers(op);
    if (role_.waits)
        frame_.AwaitOthers(ir, hull_.savedHeader());
    if (dispatch_.hasDefaultLevels)
        PatchSteps(*this, op).WriteDefaultLevels();
    ClearRegisters(op);
    BeginProgram(op);
    // EmitEpilogue closes this again, so both have to be emitted for the same kernel.
    frame_.Open(op);
    if (!role_.IsForControlPoints())
        LoadOutputs(op);
    return ir.Status();
}

// The order matters: indexed outputs return to their registers first, then outputs are sent, then
// the frame is closed, and the thread ends last.
ErrorCode CScalarHullShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    LoadIndexedOutputs(op);
    if (role_.IsForControlPoints()) {
        // Held writes leave before WriteControlPoint, because the read at its end is to show that
        // they have arrived as well.
        PatchSteps(*this, op).FlushWrites();
        WriteControlPoint(op);
    } else {
        WriteConstants(op);
        PatchSteps(*this, op).WriteFactorsOfPhase();
    }
    frame_.Close(op);
    // Stands outside the frame, as it loads the point numbers anew and opens a conditional of its
    // own for thread 0.
    if (role_.IsForControlPoints() && IsOpenGL())
        PatchSteps(*this, op).FinishPatch();
    // The thread runs on after this kernel's part, so its payload is kept and no closing message
    // is sent.
    if (!role_.endsThread) {
        KeepPayload(ir, hull_);
        return ir.Status();
    }
    EmitProfilingEnd(setup, *this, ir);
    EndThread(op);
    return ir.Status();
}

// OpenGL's programs wait in the middle for what the others write.
ErrorCode CScalarHullShaderTranslator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    // Held writes go out before an instruction that must not overtake them.
    if (writes_.HinderedBy(il))
        PatchSteps(*this, op).FlushWrites();
    // Barriers are accepted for OpenGL alone; for other clients the translation is refused.
    const bool isBarrier = AwaitsControlPoints(il.GetHeader());
    if (isBarrier && !IsOpenGL())
        return Refused();
    // Skipped once the builder has failed, so that the first error is the one returned.
    if (ir) // a barrier may order memory, too
        ir.Check(CScalarStageTranslator::TranslateInstruction(il, block));
    if (!isBarrier)
        return ir.Status();
    LoadIndexedOutputs(op);
    // Sends the outputs as they stand at the barrier. The epilogue sends them again, so changes
    // made after the barrier arrive too.
    WriteControlPoint(op);
    // Own writes have to be out before this, or threads that pass the barrier could miss them. A
    // single thread has no others to wait for.
    if (dispatch_.threads > 1)
        frame_.AwaitOthers(ir, hull_.savedHeader());
    return ir.Status();
}

} // namespace OXA
