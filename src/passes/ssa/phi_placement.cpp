#include "passes/ssa/phi_placement.h"

#include "ir/program/translation_context.h"
#include "passes/analysis/block_worklist.h"
#include "passes/analysis/dominance_frontiers.h"
#include "passes/analysis/lifetimes.h"
#include "passes/analysis/operand_registers.h"
#include "passes/base/program_walks.h"
#include "support/word_set.h"

#include <algorithm>
#include <bit>
#include <span>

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

// A list of words for each block, all in one array.
template <class Word>
class BlockWords
{
public:
    ErrorCode Resize(uint32_t blocks) { return ranges_.Resize(blocks); }
    // In the order in which the set tells its words.
    template <class Set>
    ErrorCode Fill(const CBasicBlock& block, const Set& set)
    {
        ErrorCode status = ErrorCode::Success;
        Range& range = ranges_[block.number];
        range.first = words_.Size();
        set.ForEachWord([&](const SetWord& word) { Merge(status, words_.PushBack({word})); });
        range.count = words_.Size() - range.first;
        return status;
    }
    std::span<Word> operator[](const CBasicBlock& block)
    {
        const Range& range = ranges_[block.number];
        return {words_.begin() + range.first, range.count};
    }

private:
    struct Range
    {
        uint32_t first = 0;
        uint32_t count = 0;
    };
    Array<Word> words_;
    Array<Range> ranges_; // by block number
};

// All registers at once: which of them each block writes, and which it merges.
class CPhiPlacement
{
public:
    explicit CPhiPlacement(CIRFunction& function) : program_(function.program), graph_(*function.flowGraph) {}

    ErrorCode Run()
    {
        WorkingSet written;
        ErrorCode status = frontiers_.Find(graph_, kForward);
        Merge(status, written.Resize(graph_.entry->registers.liveIn.Size()));
        Merge(status, written_.Resize(graph_.BlockNumberLimit()));
        Merge(status, alive_.Resize(graph_.BlockNumberLimit()));
        Merge(status, blocks_.Fill(graph_));
        if (!Ok(status))
            return status;
        for (const CBasicBlock& block : graph_.Blocks()) {
            if (frontiers_.HasAny(block)) { // others write nothing that meets other values
                CollectWritten(block, written);
                Merge(status, written_.Fill(block, written));
            }
            Merge(status, alive_.Fill(block, block.registers.liveIn));
        }
        Merge(status, written.Status());
        if (!Ok(status))
            return status;
        while (const CBasicBlock* block = blocks_.Take())
            Spread(*block);
        for (CBasicBlock& block : graph_.Blocks())
            for (const Alive& word : alive_[block])
                for (uint64_t bits = word.merged; bits != 0; bits &= bits - 1)
                    Merge(status,
                          InsertPhi(block,
                                    word.set.index * 64 + static_cast<uint32_t>(std::countr_zero(bits)),
                                    block.predecessors.Size()));
        return status;
    }

private:
    // Registers that a block needs from the blocks before it.
    struct Alive
    {
        SetWord set;
        uint64_t merged = 0; // those of them that bring several values along
    };

    void CollectWritten(const CBasicBlock& block, WorkingSet& written) const
    {
        written.ClearAll();
        for (const CIRInstruction& ir : block.Instructions()) {
            for (const SIRDestination& destination : ir.AllDestinations())
                if (destination.IsRegister())
                    written.SetBit(destination.reg);
            if (const CIRFunction* callee = FindCallee(program_, ir))
                written.UnionWith(callee->registers.outputs);
        }
    }

    // A merge is another value of its register, which the next joins see.
    void Spread(const CBasicBlock& block)
    {
        frontiers_.ForEach(block, [&](const CBasicBlock& join) {
            bool hasNew = false;
            for (const SetWord& word : written_[block])
                hasNew |= MergeAt(join, word);
            for (const Alive& word : alive_[block])
                hasNew |= word.merged != 0 && MergeAt(join, {word.set.index, word.merged});
            if (hasNew)
                blocks_.Add(join);
        });
    }

    // Returns whether it did not merge all of these before.
    bool MergeAt(const CBasicBlock& join, const SetWord& written)
    {
        const std::span<Alive> alive = alive_[join];
        const auto word = std::ranges::lower_bound(alive, written.index, {},
                                                   [](const Alive& known) { return known.set.index; });
        if (word == alive.end() || word->set.index != written.index)
            return false;
        const uint64_t before = word->merged;
        word->merged |= written.bits & word->set.bits;
        return word->merged != before;
    }

    CIRProgram& program_;
    CFlowGraph& graph_;
    CDominanceFrontiers frontiers_;
    CBlockWorklist blocks_;
    BlockWords<SetWord> written_;
    BlockWords<Alive> alive_;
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
