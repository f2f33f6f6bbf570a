#include "passes/ssa/phi_placement.h"

#include "ir/program/translation_context.h"
#include "passes/analysis/block_worklist.h"
#include "passes/analysis/dominance_frontiers.h"
#include "passes/analysis/lifetimes.h"
#include "passes/analysis/operand_registers.h"
#include "passes/base/program_walks.h"
#include "support/tree_bit_set_array.h"

namespace OXA {
namespace {

ErrorCode InsertPhi(CBasicBlock& block, uint32_t reg, uint32_t sources)
{
    const CIRProgram& program = block.graph->program;
    const bool isFlag = program.extraRegisters.TestBit(reg);
    RefPtr<CIRInstruction> phi =
        CreatePhi(program.home, isFlag ? IROpcode::PhiFlag : IROpcode::Phi, sources, reg);
    if (!phi)
        return ErrorCode::OutOfMemory;
    phi->Destination(0).reg = reg;
    if (const CIRInstruction* first = block.Instructions().First())
        phi->sourceIndex = first->sourceIndex;
    return block.InsertAtHead(std::move(phi));
}

// All registers at once: which of them each block writes, and which it merges.
class CPhiPlacement
{
public:
    explicit CPhiPlacement(CIRFunction& function) : program_(function.program), graph_(*function.flowGraph) {}

    ErrorCode Run()
    {
        const uint32_t registers = graph_.entry->registers.liveIn.Size();
        ErrorCode status = frontiers_.Find(graph_, kForward);
        Merge(status, written_.Reset(program_.pool, graph_.BlockNumberLimit(), registers));
        Merge(status, merged_.Reset(program_.pool, graph_.BlockNumberLimit(), registers));
        Merge(status, blocks_.Fill(graph_));
        if (!Ok(status))
            return status;
        for (const CBasicBlock& block : graph_.Blocks())
            CollectWritten(block);
        while (const CBasicBlock* block = blocks_.Take())
            Spread(*block);
        for (CBasicBlock& block : graph_.Blocks())
            for (const uint32_t reg : merged_[block.number])
                Merge(status, InsertPhi(block, reg, block.predecessors.Size()));
        Merge(status, program_.pool.Status());
        return status;
    }

private:
    void CollectWritten(const CBasicBlock& block)
    {
        CTreeBitSet& written = written_[block.number];
        for (const CIRInstruction& ir : block.Instructions()) {
            for (const SIRDestination& destination : ir.AllDestinations())
                if (destination.IsRegister())
                    written.SetBit(destination.reg);
            if (const CIRFunction* callee = FindCallee(program_, ir))
                written.UnionWith(callee->registers.outputs);
        }
    }

    void Spread(const CBasicBlock& block)
    {
        frontiers_.ForEach(block, [&](CBasicBlock& join) {
            CTreeBitSet needed(program_.pool);
            needed.CopyFrom(written_[block.number]);
            KeepMembersOf(join.registers.liveIn, needed);
            if (!Grow(merged_[join.number], needed))
                return;
            written_[join.number].UnionWith(needed);
            blocks_.Add(join);
        });
    }

    CIRProgram& program_;
    const CFlowGraph& graph_;
    CDominanceFrontiers frontiers_;
    CBlockWorklist blocks_;
    CTreeBitSetArray written_; // by block number
    CTreeBitSetArray merged_;
};

// Written by one function and used by another, or by the same one in another round of a recursion.
void FindSharedRegisters(CIRProgram& program, CTreeBitSet& shared)
{
    CObjectAllocator& pool = program.pool;
    CTreeBitSet used(pool), written(pool);
    ForEachFunction(program, [&](const CIRFunction& function) {
        const SRegisterUse& own = function.registers.own;
        CTreeBitSet all(pool), again(pool);
        for (const CTreeBitSet* set : {&own.written, &own.writtenExtra})
            all.UnionWith(*set);
        written.UnionWith(all);
        if (function.IsRecursive())
            shared.UnionWith(all);
        for (const CTreeBitSet* set : {&own.read, &own.readExtra})
            all.UnionWith(*set);
        again.CopyFrom(all);
        again.IntersectWith(used);
        shared.UnionWith(again);
        used.UnionWith(all);
    });
    shared.IntersectWith(written);
}

} // namespace

ErrorCode PlacePhis(CIRFunction& function) { return CPhiPlacement(function).Run(); }

ErrorCode ConnectFunctions(CIRProgram& program)
{
    ErrorCode status = FindFunctionRegisters(program, {.count = program.context->translated.Bound()});
    CTreeBitSet shared(program.pool);
    FindSharedRegisters(program, shared);
    ForEachFunction(program, [&](CIRFunction& function) {
        SFunctionRegisters& known = function.registers;
        known.callSite = 0;
        known.outputs.ClearAll();
        if (function.callers.Empty())
            return;
        CTreeBitSet& outputs = known.outputs;
        outputs.CopyFrom(known.all.written);
        outputs.UnionWith(known.all.writtenExtra);
        CTreeBitSet inputs(program.pool);
        inputs.CopyFrom(outputs);
        inputs.UnionWith(known.all.read);
        inputs.UnionWith(known.all.readExtra);

        CBasicBlock& entry = *function.flowGraph->entry;
        KeepMembersOf(entry.registers.liveIn, inputs);
        inputs.IntersectWith(shared);
        outputs.IntersectWith(known.liveOut);
        outputs.IntersectWith(shared);
        for (const uint32_t reg : inputs)
            Merge(status, InsertPhi(entry, reg, function.callers.Size()));
        uint32_t count = 0;
        for ([[maybe_unused]] const uint32_t reg : outputs)
            ++count;
        known.firstOutputName = program.NewRegister(count);
    });
    Merge(status, program.pool.Status());
    return status;
}

} // namespace OXA
