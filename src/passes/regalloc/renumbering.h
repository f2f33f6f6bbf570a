// The numbers under which allocators know the registers of a program.
#pragma once

#include "pipeline/ir_program.h"

namespace OXA {

// Numbers the registers densely: those of the payload get the places where they arrive, every other
// value as many numbers as it takes registers. From here on an operand names a run of consecutive
// registers. The values that meet in a head merge become one register, and the merges are gone.
ErrorCode RenumberRegisters(CIRProgram& program);

// The function that an instruction calls, if it calls one.
const CIRFunction* FindCallee(const CIRProgram& program, const CIRInstruction& ir);

template <class Visit>
void ForEachBlock(const CIRProgram& program, Visit visit)
{
    for (const RefPtr<CIRFunction>& function : program.functions)
        if (function && function->flowGraph)
            for (CBasicBlock& block : function->flowGraph->Blocks())
                visit(block);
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

} // namespace OXA
