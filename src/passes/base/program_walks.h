// Walks over all that a program consists of.
#pragma once

#include "ir/classes/control/subroutine.h"
#include "ir/program/ir_program.h"

namespace OXA {

template <class Visit>
void ForEachFunction(const CIRProgram& program, Visit visit)
{
    for (const RefPtr<CIRFunction>& function : program.functions)
        if (function && function->flowGraph)
            visit(*function);
}

template <class Visit>
void ForEachBlock(const CIRProgram& program, Visit visit)
{
    ForEachFunction(program, [&visit](const CIRFunction& function) {
        for (CBasicBlock& block : function.flowGraph->Blocks())
            visit(block);
    });
}

// Every operand that names a register.
template <class Visit>
void ForEachRegisterOperand(CIRInstruction& ir, Visit visit)
{
    for (SIRDestination& destination : ir.AllDestinations())
        if (destination.IsRegister())
            visit(static_cast<SIROperand&>(destination));
    for (SIRSource& source : ir.AllSources())
        if (source.IsRegister())
            visit(static_cast<SIROperand&>(source));
}

template <class Visit>
void ForEachRegisterOperand(const CIRProgram& program, Visit visit)
{
    ForEachBlock(program, [&visit](CBasicBlock& block) {
        for (CIRInstruction& ir : block.Instructions())
            ForEachRegisterOperand(ir, visit);
    });
}

// Whether calls lead to the block, which then has a phi for each argument.
inline bool IsFunctionEntry(const CBasicBlock& block)
{
    return &block == block.graph->entry || block.isSubroutineEntry;
}

// The function that an instruction calls; null when it calls none.
inline CIRFunction* FindCallee(const CIRProgram& program, const CIRInstruction& ir)
{
    CIRFunction* callee = ir.IsCall() ? program.FindFunctionById(As<CIRSubroutine>(ir).function) : nullptr;
    return callee && callee->flowGraph ? callee : nullptr;
}

// The calls of a block, each with the function that it calls.
template <class Visit>
void ForEachCall(const CIRProgram& program, const CBasicBlock& block, Visit visit)
{
    if (!block.holdsCall)
        return;
    for (CIRInstruction& ir : block.Instructions())
        if (CIRFunction* callee = FindCallee(program, ir))
            visit(ir, *callee);
}

// Visits the registers in which a called function leaves results: they are not alive in front of the call.
template <class Visit>
void ForEachCallResult(const CIRProgram& program, const CIRInstruction& ir, Visit visit)
{
    if (const CIRFunction* callee = FindCallee(program, ir))
        for (const uint32_t reg : callee->registers.results)
            visit(reg);
}

} // namespace OXA
