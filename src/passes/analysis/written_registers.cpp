// What functions write, whichever way they take.
#include "passes/analysis/block_worklist.h"
#include "passes/analysis/lifetimes.h"
#include "passes/base/program_walks.h"

namespace OXA {
namespace {

class CWrittenRegisters
{
public:
    CWrittenRegisters(CIRProgram& program, const SOperandRegisters& registers)
        : program_(program), registers_(registers), written_(program.pool, registers.count)
    {
    }

    ErrorCode Run()
    {
        ForEachFunction(program_, [this](CIRFunction& function) {
            registers_.Reset(function.registers.alwaysWritten);
            for (CBasicBlock& block : function.flowGraph->Blocks())
                registers_.Reset(block.registers.writtenAtExit);
        });
        ErrorCode status = blocks_.Fill(program_, CBlockWorklist::kCalleesFirst);
        while (Ok(status)) {
            CBasicBlock* block = blocks_.Take();
            if (!block)
                break;
            // Nothing calls the main program.
            if (!block->graph->function.isMain)
                Visit(*block);
            status = program_.pool.Status();
        }
        return status;
    }

private:
    void Visit(CBasicBlock& block)
    {
        written_.ClearAll();
        if (!block.predecessors.Empty())
            written_.CopyFrom(block.predecessors[0]->registers.writtenAtExit);
        for (uint32_t i = 1; i < block.predecessors.Size(); ++i)
            written_.IntersectWith(block.predecessors[i]->registers.writtenAtExit);
        for (const CIRInstruction& ir : block.Instructions()) {
            for (const SIRDestination& destination : ir.AllDestinations())
                registers_.Add(written_, destination);
            if (const CIRFunction* callee = FindCallee(program_, ir))
                written_.UnionWith(callee->registers.alwaysWritten);
        }
        if (written_ == block.registers.writtenAtExit)
            return;
        written_.Swap(block.registers.writtenAtExit);
        blocks_.Add(block.successors);
        if (&block != block.graph->exit)
            return;
        CIRFunction& function = block.graph->function;
        function.registers.alwaysWritten.CopyFrom(block.registers.writtenAtExit);
        blocks_.Add(function.callers);
    }

    CIRProgram& program_;
    const SOperandRegisters& registers_;
    CTreeBitSet written_;
    CBlockWorklist blocks_;
};

} // namespace

ErrorCode FindWrittenRegisters(CIRProgram& program, const SOperandRegisters& registers)
{
    return CWrittenRegisters(program, registers).Run();
}

} // namespace OXA
