/*
 * Wraps a phase of a hull program in what a vec4 thread has to do before and after it. The payload
 * registers, the control point numbers and the message header are kept in hull_, where the
 * prologue prepares them for the program's instructions and for the epilogue. Outputs stay in
 * registers while the program runs and go to the patch at a barrier or at the end. role_ says
 * which kind of phase it is and whether the thread ends with it; if not, the payload is kept for
 * what follows.
 */
#include "translate/stage/hull/vec4_translator.h"

#include "ir/classes/alu/field_write.h"
#include "ir/classes/message/stage_message.h"
#include "translate/profiling.h"
#include "translate/stage/vertex/vec4_path.h"
#include "translate/vec4/operands.h"

namespace OXA {

// The cast is unchecked, so setup.context has to be a CVec4HullTranslationContext. frame_ gets its
// register from hull_, which must therefore stay declared before it in the class.
CVec4HullShaderTranslator::CVec4HullShaderTranslator(const STranslationSetup& setup,
                                                     const SVertexCompileState& state,
                                                     const SHullDispatch& dispatch, const SHullRole& role,
                                                     const CHullPhase& phase)
    : CVec4StageTranslator(setup, state), dispatch_(dispatch), role_(role), phase_(phase),
      hull_(static_cast<CVec4HullTranslationContext&>(setup.context)), frame_{dispatch, role,
                                                                              hull_.controlPointId()}
{
}

ErrorCode CVec4HullShaderTranslator::DeclarePayloadRegisters()
{
    ErrorCode status = ErrorCode::Success;
    const auto declare = [&](const SPayloadItem& item, uint32_t reg, uint32_t span = 1) {
        hull_.DeclareSpecialRegister(status, item, reg, span);
    };
    declare({PayloadKind::ThreadHeader}, hull_.threadHeader());
    if (dispatch_.hasDefaultLevels)
        declare({PayloadKind::HullTessellationLevels}, hull_.tessellationLevels());
    DeclareDriverValues(status, PayloadKind::None, PayloadKind::HullConstants);
    declare({PayloadKind::HullHeader}, hull_.savedHeader());

    if (const uint32_t handles = dispatch_.HandleRegisters()) {
        hull_.inputHandleCount = handles;
        hull_.inputHandles.Set(hull_.translated.Take(handles));
        declare({PayloadKind::HullInputHandles}, hull_.inputHandles(), handles);
    }
    const uint32_t inputs = dispatch_.InputRegisters();
    if (inputs == 0)
        return status;
    for (uint32_t i = 0; i < inputs; ++i)
        declare(HullInputItem(dispatch_, PayloadKind::HullInput, i), hull_.inputs(i));
    // The same rows are declared a second time as one run. With 6 rows, items 0 to 5 first get a
    // register each in inputs, and then item 0 spans six neighbouring registers in allInputs.
    hull_.allInputCount = inputs;
    hull_.allInputs.Set(hull_.translated.Take(inputs));
    declare(HullInputItem(dispatch_, PayloadKind::HullInput, 0), hull_.allInputs(), inputs);
    return status;
}

// --- Around the program

// The thread's number lies in its header, and is 0 where a patch has no others.
void CVec4HullShaderTranslator::LoadPointNumbers(Vec4Operation& op)
{
    CIRBuilder& ir = op.ir;
    constexpr uint32_t kThreadElement = 2, kMostThreads = 0x7F;
    // The thread's number begins at this bit. Shifting by one bit less leaves it doubled, as each
    // thread has two points.
    const uint32_t firstBit = setup.generation == Generation::FamA ? 16 : 17;
    const uint32_t point = hull_.controlPointId();
    ir.Op(IROpcode::Vec4Move).NoMask().Dst(point).Src(IRValue::Immediate(0u));
    // The register is its own source, so the other dwords keep their 0. From here the first object
    // has point 0 and the second has point 1.
    ir.Op(IROpcode::FieldWriteImmediate)
        .NoMask()
        .Set(&CIRFieldWrite::field, {.dword = kChannelCount, .value = 1})
        .Dst(point)
        .Src(point);
    if (dispatch_.threads == 1)
        return;
    const uint32_t first = hull_.translated.Take(1);
    ir.Op(IROpcode::Vec4ShiftRight)
        .NoMask()
        .Dst(first)
        .Src(IRValue(hull_.savedHeader()).Channel(kThreadElement).Quad(0))
        .Src(IRValue::Immediate(firstBit - 1));
    // Clears bit 0, which the shift filled from below the number, and what lies above it. Thread 3
    // gives 6 here, so its points become 6 and 7.
    ir.Op(IROpcode::Vec4And).NoMask().Dst(first).Src(first).Src(IRValue::Immediate(2 * kMostThreads));
    ir.Op(IROpcode::Vec4AddS32).NoMask().Dst(point).Src(point).Src(first);
}

// Of all messages. Both objects have the same patch.
void CVec4HullShaderTranslator::PrepareHeader(CIRBuilder& ir)
{
    // Has to run before the first message with this header, so the prologue calls it ahead of the
    // default levels and the outputs.
    const uint32_t header = hull_.writeHeader(), thread = hull_.threadHeader();
    ir.Op(IROpcode::FieldWriteRegister)
        .NoMask()
        .Set(&CIRFieldWrite::field, {.dword = 1})
        .Dst(header)
        .Src(thread)
        .Src(IRValue(thread).Channel(0));
    EnableAllChannels(ir, header);
}

void CVec4HullShaderTranslator::LoadOutputs(Vec4Operation& op)
{
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    // GetMaxNumber is the last number and not a count, so GetCount has to catch an empty
    // declaration.
    for (uint32_t reg = 0; outputs.GetCount() != 0 && reg <= outputs.GetMaxNumber(); ++reg) {
        if (!outputs.IsDeclared(reg))
            continue;
        // Outputs begun by an earlier phase are fetched from the patch: register 2 comes from row
        // kFirstConstant + 2.
        if (role_.continuesOutputs)
            ReadRow(op, SPatchLayout::kFirstConstant + reg, {}, hull_.outputs(reg));
        else
            SetOutputDefault(op.ir, reg);
    }
}

ErrorCode CVec4HullShaderTranslator::EmitPrologue(CIRBlock& block)
{
    constexpr uint32_t kPrimitiveElement = 1;
    CIRBuilder ir(block, setup.simdMode);
    Vec4Operation op(*vec4_, ir);
    EmitDenormModeSetup(setup, *this, ir);
    LoadPointNumbers(op);
    PrepareHeader(ir);
    if (setup.program->usesPrimitiveId)
        ir.Op(IROpcode::Vec4Move)
            .Dst({hull_.primitiveId(), kAllComponents, IRDataType::S32})
            .Src(IRValue(hull_.threadHeader()).Channel(kPrimitiveElement).Quad(0));
    // Comes before LoadOutputs, which may read rows of the patch that other threads write.
    if (role_.waits)
        frame_.AwaitOthers(ir, hull_.savedHeader());
    if (dispatch_.hasDefaultLevels)
        PatchSteps(*this, op).WriteDefaultLevels();
    BeginProgram(ir);
    // Stays open across the whole program until the epilogue calls Close.
    frame_.Open(op);
    LoadOutputs(op);
    return ir.Status();
}

ErrorCode CVec4HullShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    Vec4Operation op(*vec4_, ir);
    if (role_.IsForControlPoints()) {
        PatchSteps(*this, op).FlushWrites();
        WriteControlPoint(op);
    } else {
        WriteConstants(op);
        PatchSteps(*this, op).WriteFactorsOfPhase();
    }
    frame_.Close(op);
    if (role_.IsForControlPoints() && IsOpenGL())
        PatchSteps(*this, op).FinishPatch();
    // Returning here skips the release of the inputs and the message that ends the thread, as the
    // same thread goes on.
    if (!role_.endsThread) {
        KeepPayload(ir, hull_);
        return ir.Status();
    }
    if (dispatch_.pullsInputs && setup.generation <= Generation::FamB)
        ReleaseInputs(ir);
    EmitProfilingEnd(setup, *this, ir);
    ir.Op(IROpcode::Vec4StageWrite, {.sources = 1})
        .Set(&CIRVec4StageMessage::access, {.endOfThread = true, .isInterleaved = false})
        .Src(hull_.savedHeader());
    return ir.Status();
}

// OpenGL's programs wait in the middle for what the others write.
ErrorCode CVec4HullShaderTranslator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    Vec4Operation op(*vec4_, ir);
    // Writes that are held back go out before an instruction that can't pass them.
    if (writes_.HinderedBy(il))
        PatchSteps(*this, op).FlushWrites();
    const bool isBarrier = AwaitsControlPoints(il.GetHeader());
    if (isBarrier && !IsOpenGL())
        return Refused();
    // Nothing is translated where the flush has already failed.
    if (ir) // a barrier may order memory, too
        ir.Check(CVec4StageTranslator::TranslateInstruction(il, block));
    if (!isBarrier)
        return ir.Status();
    // Written before the wait, so that the outputs are on their way to the patch when other
    // threads go on. A lone thread writes them too, but has nobody to wait for.
    WriteControlPoint(op);
    if (dispatch_.threads > 1)
        frame_.AwaitOthers(ir, hull_.savedHeader());
    return ir.Status();
}

} // namespace OXA
