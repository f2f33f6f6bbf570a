/*
 * Turns the input program's calls, entries and returns into IR steps. A call and the entry of its
 * function meet in a label, which both get from the stage's label table by the function's number.
 * A call and its return meet in the place of the return address, which both look up in the
 * context's returnAddresses; whoever changes one side must change the other alike. Interface calls
 * use neither: they jump through a table of bodies and go on at a label behind the call.
 */
#include "translate/calls.h"

#include "il/declarations_functions.h"
#include "il_instruction.h"
#include "ir/classes/control/subroutine.h"
#include "ir/program/translation_context.h"
#include "translate/ir_building.h"
#include "translate/stage_services.h"

namespace OXA {
namespace {

// Return addresses lie in one register, where the stack takes several.
void ReadPlace(CIRStep& step, const IRValue& place)
{
    // The source must be added first, since the last one of the instruction is then the one to
    // narrow to a span of 1. There may be no instruction to narrow.
    step.Src(place);
    if (CIRInstruction* instruction = step.Get())
        instruction->Source(instruction->SourceCount() - 1).span = 1;
}

// A function that never runs twice at a time returns by a place of its own, the others by the stack.
void AddReturnAddress(CTranslationContext& context, uint32_t function, CIRStep& step)
{
    // Adds two sources in either case: the element and its register, or kOnReturnStack and the
    // stack. The first thus tells a reader of the step which kind the second is.
    if (const SRegisterPart* place = context.returnAddresses.Find(function)) {
        step.Src(IRValue::Immediate(place->element));
        ReadPlace(step, place->reg);
    } else {
        step.Src(IRValue::Immediate(kOnReturnStack)).Src(context.returnStack());
    }
}

// For steps that carry the function's number in a field. EmitSharedCall and
// EmitSharedFunctionEntry pass it as a source instead.
CIRStep Op(CIRBuilder& ir, IROpcode opcode, uint32_t function)
{
    CIRStep step = ir.Op(opcode, ir.dispatched);
    step.Set(&CIRSubroutine::function, function);
    return step;
}

} // namespace

void EmitCall(CTranslationContext& context, IStageServices& stage, const CShaderInstruction& il,
              CIRBuilder& ir)
{
    uint32_t label = 0;
    ir.Check(stage.labels.GetFunctionLabel(il.GetLabel(), label));
    CIRStep call = Op(ir, IROpcode::FunctionCall, il.GetLabel());
    call.Src(IRValue::Immediate(label));
    AddReturnAddress(context, il.GetLabel(), call);
}

void EmitFunctionEntry(IStageServices& stage, const CShaderInstruction& il, CIRBuilder& ir)
{
    if (stage.IsMainFunction())
        return;
    uint32_t label = 0;
    ir.Check(stage.labels.GetFunctionLabel(il.GetLabel(), label));
    ir.Label(label);
    // Comes behind the label, so that a call which jumps there runs it.
    Op(ir, IROpcode::FunctionEntry, il.GetLabel());
}

void EmitReturn(CTranslationContext& context, IStageServices& stage, const CShaderInstruction& il,
                CIRBuilder& ir)
{
    if (stage.IsMainFunction())
        return;
    CIRStep step = Op(ir, IROpcode::FunctionReturn, il.GetLabel());
    // The place is looked up by the function being translated, not by the label of the
    // instruction.
    AddReturnAddress(context, stage.GetCurrentFunctionId(), step);
}

void EmitSharedCall(CTranslationContext& context, IStageServices& stage, const CShaderInstruction& il,
                    CIRBuilder& ir)
{
    uint32_t label = 0;
    ir.Check(stage.labels.GetFunctionLabel(il.GetLabel(), label));
    CIRStep call = ir.Op(IROpcode::SubroutineCall, ir.dispatched);
    call.Src(IRValue::Immediate(label)).Src(IRValue::Immediate(il.GetLabel()));
    // Here the element is part of the one source that names the place. There is no way by the
    // stack, so a function without a place is refused.
    if (const SRegisterPart* place = context.returnAddresses.Find(il.GetLabel()))
        ReadPlace(call, IRValue(place->reg).Element(place->element));
    else
        ir.Refuse();
}

void EmitSharedFunctionEntry(IStageServices& stage, const CShaderInstruction& il, CIRBuilder& ir)
{
    uint32_t label = 0;
    ir.Check(stage.labels.GetFunctionLabel(il.GetLabel(), label));
    ir.Label(label);
    ir.Op(IROpcode::SubroutineEntry, ir.dispatched).Src(IRValue::Immediate(il.GetLabel()));
}

void EmitSharedFunctionReturn(CTranslationContext& context, const CShaderInstruction& il, CIRBuilder& ir)
{
    CIRStep step = Op(ir, IROpcode::SubroutineReturn, il.GetLabel());
    AddReturnAddress(context, il.GetLabel(), step);
}

void EmitInterfaceCall(IStageServices& stage, const CShaderInstruction& il, CIRBuilder& ir,
                       const IRValue& type, bool isVec4)
{
    const uint32_t interface = il.GetLabel();
    const uint32_t method = il.GetSourceImmediateValue(1, 0);
    const CShaderInterfaceDecl* interfaces = stage.GetInterfaces();
    SShaderInterfaceDeclType declared = {};
    // Fills declared, whose methodCount then bounds the method before it serves as an index into
    // the bodies.
    if (!interfaces || !interfaces->IsDeclared(interface) || !interfaces->GetInterface(interface, declared) ||
        method >= declared.methodCount)
        return ir.Refuse();

    CIRStep call = ir.Op(isVec4 ? IROpcode::Vec4InterfaceCall : IROpcode::InterfaceCall);
    call.NoMask().Src(type).Src(IRValue::Immediate(interface)).Src(IRValue::Immediate(method));
    if (CIRInstruction* instruction = call.Get()) {
        // The bodies lie method by method, tableCount for each. With 3 tables, method 2 starts at
        // entry 6 and takes 6 to 8.
        ir.Check(
            instruction->SetJumpTable(declared.tableCount, declared.bodies + method * declared.tableCount));
        As<CIRSubroutine>(*instruction).tables = declared.tables;
    }
    // The bodies return to the next instruction.
    uint32_t behind = 0;
    ir.Check(stage.labels.AllocateLabel(behind));
    ir.Label(behind);
}

void EmitInterfaceBody(const CShaderInstruction& il, CIRBuilder& ir)
{
    // Places no label, unlike the function entries.
    Op(ir, IROpcode::InterfaceBody, il.GetLabel());
}

void EmitInterfaceReturn(CIRBuilder& ir)
{
    ir.Op(IROpcode::InterfaceReturn).NoMask().Src(IRValue::Immediate(0u));
}

} // namespace OXA
