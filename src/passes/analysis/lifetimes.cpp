#include "passes/analysis/lifetimes.h"

#include "passes/base/program_walks.h"

namespace OXA {
namespace {

void AddUses(SRegisterUse& use, const SOperandRegisters& registers, const CIRInstruction& ir)
{
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i) {
        const bool isExtra = i >= ir.DestinationCount();
        // No instruction reads a scratch result, but its register is lost once it has a place.
        if (isExtra || registers.countsSingly || !ir.IsScratchDestination(i))
            registers.Add(isExtra ? use.writtenExtra : use.written, ir.Destination(i));
    }
    for (uint32_t i = 0; i < ir.AllSourceCount(); ++i)
        registers.Add(i < ir.SourceCount() ? use.read : use.readExtra, ir.Source(i));
}

constexpr CTreeBitSet SRegisterUse::*kUses[] = {&SRegisterUse::written, &SRegisterUse::writtenExtra,
                                                &SRegisterUse::read, &SRegisterUse::readExtra};

} // namespace

ErrorCode FindCallers(CIRProgram& program)
{
    ErrorCode status = ErrorCode::Success;
    ForEachFunction(program, [](CIRFunction& function) { function.callers.Clear(); });
    if (program.functions.Size() > 1)
        ForEachBlock(program, [&](CBasicBlock& block) {
            ForEachCall(program, block, [&](const CIRInstruction&, CIRFunction& callee) {
                Merge(status, callee.callers.PushBack(&block));
            });
        });
    return status;
}

ErrorCode FindFunctionRegisters(CIRProgram& program, const SOperandRegisters& registers)
{
    Array<CIRFunction*> changed;
    ErrorCode status = ErrorCode::Success;
    ForEachFunction(program, [&](CIRFunction& function) {
        SFunctionRegisters& known = function.registers;
        for (const auto use : kUses)
            registers.Reset(known.own.*use);
        for (const CBasicBlock& block : function.flowGraph->Blocks())
            for (const CIRInstruction& ir : block.Instructions())
                AddUses(known.own, registers, ir);
        for (const auto use : kUses)
            (known.all.*use).CopyFrom(known.own.*use);
        Merge(status, changed.PushBack(&function));
    });
    while (Ok(status) && !changed.Empty()) {
        const CIRFunction& callee = *changed.PopBack();
        for (const CBasicBlock* block : callee.callers) {
            CIRFunction& caller = block->graph->function;
            bool isNew = false;
            for (const auto use : kUses)
                isNew |= Grow(caller.registers.all.*use, callee.registers.all.*use);
            if (isNew)
                Merge(status, changed.PushBack(&caller));
        }
        Merge(status, program.pool.Status());
    }
    return status;
}

ErrorCode DeclareEntryRegisters(CIRProgram& program, uint32_t payloadRegisters)
{
    CIRFunction& main = *program.functions[0];
    ErrorCode status = ErrorCode::Success;
    for (CBasicBlock& block : main.flowGraph->Blocks()) {
        if (!block.predecessors.Empty())
            continue;
        WordSet& live = block.registers.liveIn;
        WorkingSet others;
        const bool hasPayload = &block == main.flowGraph->entry;
        for (const uint32_t reg : live) {
            const bool isFlag = program.extraRegisters.TestBit(reg);
            if (!isFlag && hasPayload && reg < payloadRegisters) {
                others.SetBit(reg);
                continue;
            }
            const CIRInstruction* declaration =
                block.InsertDeclarationBefore(block.Instructions().First(), reg, 1,
                                              isFlag ? IROpcode::DeclareFlag : IROpcode::DeclareRegister);
            Merge(status, SuccessIf(declaration, ErrorCode::OutOfMemory));
        }
        live = {{}, live.Size()};
        program.liveSets.Grow(live, others);
        Merge(status, others.Status());
        Merge(status, program.liveSets.Status());
    }
    return status;
}

ErrorCode FindLifetimes(CIRProgram& program, const SOperandRegisters& registers)
{
    ErrorCode status = FindCallers(program);
    if (Ok(status) && program.functions.Size() > 1)
        status = FindWrittenRegisters(program, registers);
    if (Ok(status))
        status = FindLiveRegisters(program, registers);
    program.valid.liveness = Ok(status);
    // All instructions that are left are needed, until the allocator, which counts singly, changes the code.
    program.valid.allNeeded = Ok(status) && !registers.countsSingly;
    return status;
}

} // namespace OXA
