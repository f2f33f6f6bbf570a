#include "passes/ssa/phi_placement.h"

#include "ir/program/translation_context.h"
#include "passes/analysis/lifetimes.h"
#include "passes/analysis/operand_registers.h"
#include "passes/base/program_walks.h"
#include "support/word_set.h"

#include <algorithm>
#include <bit>
#include <ranges>
#include <span>
#include <utility>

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
    ErrorCode Fill(uint32_t block, const Set& set)
    {
        ErrorCode status = ErrorCode::Success;
        const uint32_t first = words_.Size();
        set.ForEachWord([&](const SetWord& word) { Merge(status, words_.PushBack({word})); });
        ranges_[block] = {first, words_.Size() - first};
        return status;
    }
    bool IsFilled(uint32_t block) const { return ranges_[block].count != kNotFilled; }
    std::span<Word> operator[](uint32_t block)
    {
        const Range& range = ranges_[block];
        return {words_.begin() + range.first, range.count};
    }

private:
    static constexpr uint32_t kNotFilled = UINT32_MAX;
    struct Range
    {
        uint32_t first = 0;
        uint32_t count = kNotFilled;
    };
    Array<Word> words_;
    Array<Range> ranges_; // by block number
};

// All registers at once: which of them each block writes, and which it merges.
//
// A join merges what is written on the ways to it from the block that dominates it at once. Only the blocks
// count that dominate the end of such a way: what others write there, these merge. Whoever climbs from the
// end through these takes the part that somebody climbed before in one step, for thousands of jumps may lead
// around one another.
class CPhiPlacement
{
public:
    explicit CPhiPlacement(CIRFunction& function)
        : program_(function.program), graph_(*function.flowGraph), tables_(graph_.Tables())
    {
    }

    ErrorCode Run()
    {
        const uint32_t count = tables_.code.Size();
        for (const ErrorCode status : {room_.Resize(graph_.entry->registers.liveIn.Size()),
                                       written_.Resize(count), alive_.Resize(count), places_.Resize(count)})
            Merge(status_, status);
        // Each block comes behind all that it dominates, so that what these merge is known.
        for (const CBasicBlock* block : std::views::reverse(graph_.ForwardOrder())) {
            if (!Ok(status_))
                return status_;
            const uint32_t number = block->number, dominator = tables_.dominators[number];
            Merge(status_, alive_.Fill(number, block->registers.liveIn));
            places_[number].climbed = dominator;
            places_[number].nextBelow = std::exchange(places_[dominator].firstBelow, number);
            MergeBelow(number);
        }
        for (uint32_t block = 0; block < count && Ok(status_); ++block)
            for (const Alive& word : alive_[block])
                for (uint64_t bits = word.merged; bits != 0; bits &= bits - 1)
                    Merge(status_,
                          InsertPhi(*tables_.code[block],
                                    word.set.index * 64 + static_cast<uint32_t>(std::countr_zero(bits)),
                                    tables_.predecessors.Of(block).size()));
        return status_;
    }

private:
    // Registers that a block needs from the blocks before it.
    struct Alive
    {
        SetWord set;
        uint64_t merged = 0;  // those of them that bring several values along
        uint64_t climbed = 0; // those that are written or merged between here and where its climb ended
    };
    struct Place
    {
        uint32_t climbed = kNone;    // up to this block
        uint32_t firstBelow = kNone; // that it dominates at once, in forward order
        uint32_t nextBelow = kNone;
        bool hasMerged = false;
    };
    static constexpr uint32_t kNone = UINT32_MAX;

    // For the joins that a block dominates at once.
    void MergeBelow(uint32_t block)
    {
        bool isNew, hasCircle = false; // loops with several entries
        do {
            isNew = false;
            for (uint32_t join = places_[block].firstBelow; join != kNone; join = places_[join].nextBelow) {
                for (const uint32_t from : tables_.predecessors.Of(join)) {
                    if (from == block)
                        continue;
                    const uint32_t top = Climb(from, block);
                    isNew |= PassOn(from, join, &Alive::merged);
                    isNew |= top != from && PassOn(top, join, &Alive::merged);
                    hasCircle |= top != join && !places_[top].hasMerged;
                }
                places_[join].hasMerged = true;
            }
        } while (isNew && hasCircle);
    }

    // Returns the last block in front of the dominator.
    uint32_t Climb(uint32_t from, uint32_t dominator)
    {
        uint32_t top = from;
        for (; tables_.dominators[top] != dominator; top = places_[top].climbed)
            Merge(status_, path_.PushBack(top));
        for (; !path_.Empty(); path_.PopBack()) {
            const uint32_t block = path_.Back(), before = std::exchange(places_[block].climbed, top);
            if (before != top)
                PassOn(before, block, &Alive::climbed);
        }
        return top;
    }

    // What one block writes, merges or found on its climb. Whether the other one learns something.
    bool PassOn(uint32_t from, uint32_t to, uint64_t Alive::*known)
    {
        if (!written_.IsFilled(from))
            CollectWritten(from);
        bool isNew = false;
        for (const SetWord& word : written_[from])
            isNew |= Add(word, to, known);
        for (const Alive& word : alive_[from])
            if (const uint64_t bits = word.merged | word.climbed; bits != 0)
                isNew |= Add({word.set.index, bits}, to, known);
        return isNew;
    }

    bool Add(const SetWord& written, uint32_t to, uint64_t Alive::*known)
    {
        const std::span<Alive> alive = alive_[to];
        const auto word = std::ranges::lower_bound(alive, written.index, {},
                                                   [](const Alive& known) { return known.set.index; });
        if (word == alive.end() || word->set.index != written.index)
            return false;
        const uint64_t before = (*word).*known;
        (*word).*known |= written.bits & word->set.bits;
        return (*word).*known != before;
    }

    void CollectWritten(uint32_t block)
    {
        room_.ClearAll();
        for (const CIRInstruction& ir : tables_.code[block]->Instructions()) {
            for (const SIRDestination& destination : ir.AllDestinations())
                if (destination.IsRegister())
                    room_.SetBit(destination.reg);
            if (const CIRFunction* callee = FindCallee(program_, ir))
                room_.UnionWith(callee->registers.outputs);
        }
        Merge(status_, room_.Status());
        Merge(status_, written_.Fill(block, room_));
    }

    CIRProgram& program_;
    CFlowGraph& graph_;
    const SFlowTables& tables_;
    Array<Place> places_;         // by block number, as all others
    BlockWords<SetWord> written_; // of blocks on a way to a join
    BlockWords<Alive> alive_;
    WorkingSet room_;
    Array<uint32_t> path_;
    ErrorCode status_ = ErrorCode::Success;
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
