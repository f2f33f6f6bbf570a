#include "passes/regalloc/live_registers.h"

#include "ir/classes/control/subroutine.h"
#include "pipeline/ir_program.h"

#include <algorithm>

namespace OXA {
namespace {

void Add(CTreeBitSet& set, const SIROperand& operand)
{
    set.SetRange(operand.reg, operand.reg + operand.span);
}

void Remove(CTreeBitSet& set, const SIROperand& operand)
{
    set.ClearRange(operand.reg, operand.reg + operand.span);
}

class CLiveRegisters
{
public:
    CLiveRegisters(CIRProgram& program, uint32_t registers)
        : program_(program), registers_(registers), live_(program.pool, registers)
    {
    }

    ErrorCode Run()
    {
        Reset(program_.extraRegisters);
        ForEachFunction([this](CIRFunction& function) { Prepare(function); });
        do {
            changed_ = false;
            ForEachFunction([this](CIRFunction& function) { Solve(function); });
        } while (changed_ && Ok(program_.pool.Status()));
        ForEachFunction([this](CIRFunction& function) {
            for (CBasicBlock& block : function.flowGraph->Blocks()) {
                block.PurgeRemovedInstructions();
                Reset(block.registers.usedBelow);
                for (const CBasicBlock* other : block.elsewhere)
                    block.registers.usedBelow.UnionWith(other->registers.liveIn);
            }
        });
        return program_.pool.Status();
    }

private:
    template <class Visit>
    void ForEachFunction(Visit visit)
    {
        for (const RefPtr<CIRFunction>& function : program_.functions)
            if (function && function->flowGraph)
                visit(*function);
    }

    void Reset(CTreeBitSet& set) const
    {
        set.ClearAll();
        set.Resize(registers_);
    }

    void Prepare(CIRFunction& function)
    {
        SFunctionRegisters& known = function.registers;
        for (CTreeBitSet* set : {&known.liveIn, &known.liveOut, &known.all.written, &known.all.writtenExtra})
            Reset(*set);
        for (CBasicBlock& block : function.flowGraph->Blocks()) {
            Reset(block.registers.liveIn);
            Reset(block.registers.liveOut);
            for (const CIRInstruction& ir : block.Instructions()) {
                for (const SIRDestination& destination : ir.Destinations())
                    Add(known.all.written, destination);
                for (uint32_t i = 0; i < ir.ExtraDestinationCount(); ++i)
                    Add(known.all.writtenExtra, ir.ExtraDestination(i));
                for (uint32_t i = 0; i < ir.ExtraSourceCount(); ++i)
                    Add(program_.extraRegisters, ir.ExtraSource(i));
            }
        }
        program_.extraRegisters.UnionWith(known.all.writtenExtra);
    }

    void Solve(CIRFunction& function)
    {
        SFunctionRegisters& known = function.registers;
        bool isStable = false;
        while (!isStable && Ok(program_.pool.Status())) {
            isStable = true;
            for (CBasicBlock& block : function.flowGraph->Blocks().Reversed())
                isStable &= !Update(block, function);
        }
        const CTreeBitSet& entry = function.flowGraph->entry->registers.liveIn;
        if (!(known.liveIn == entry)) {
            known.liveIn.CopyFrom(entry);
            changed_ = true;
        }
    }

    bool Update(CBasicBlock& block, CIRFunction& function)
    {
        live_.ClearAll();
        if (&block == function.flowGraph->exit && !function.isMain)
            live_.CopyFrom(function.registers.liveOut);
        for (const CBasicBlock* successor : block.successors)
            live_.UnionWith(successor->registers.liveIn);
        block.registers.liveOut.CopyFrom(live_);
        for (CIRInstruction& ir : block.Instructions().Reversed()) {
            ir.removed = !IsNeeded(ir);
            if (!ir.removed)
                Pass(ir, function);
        }
        if (block.registers.liveIn == live_)
            return false;
        block.registers.liveIn.CopyFrom(live_);
        return true;
    }

    bool IsNeeded(const CIRInstruction& ir) const
    {
        if (ir.MustKeep() || ir.IsControlFlow() || ir.AllDestinationCount() == 0 ||
            ir.kind == IRKind::Label || ir.kind == IRKind::NoOperation)
            return true;
        return std::ranges::any_of(ir.AllDestinations(), [this](const SIRDestination& destination) {
            return live_.FindNextSetIndex(destination.reg) < destination.reg + destination.span;
        });
    }

    void Pass(const CIRInstruction& ir, CIRFunction& caller)
    {
        for (const SIRDestination& destination : ir.AllDestinations())
            Remove(live_, destination);
        if (ir.IsCall())
            PassCall(static_cast<const CIRKind5Instruction&>(ir), caller);
        for (const SIRSource& source : ir.AllSources())
            Add(live_, source);
    }

    void PassCall(const CIRKind5Instruction& call, CIRFunction& caller)
    {
        CIRFunction* callee = program_.FindFunctionById(call.function);
        if (!callee || !callee->flowGraph)
            return;
        SFunctionRegisters& known = callee->registers;
        CTreeBitSet after(program_.pool, registers_);
        after.CopyFrom(known.liveOut);
        after.UnionWith(live_);
        if (!(after == known.liveOut)) {
            known.liveOut.Swap(after);
            changed_ = true;
        }
        live_.UnionWith(known.liveIn);
        caller.registers.all.written.UnionWith(known.all.written);
        caller.registers.all.writtenExtra.UnionWith(known.all.writtenExtra);
    }

    CIRProgram& program_;
    const uint32_t registers_;
    CTreeBitSet live_;
    bool changed_ = false;
};

} // namespace

ErrorCode FindLiveRegisters(CIRProgram& program, uint32_t registers)
{
    return CLiveRegisters(program, registers).Run();
}

} // namespace OXA
