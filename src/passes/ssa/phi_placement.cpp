#include "passes/ssa/phi_placement.h"

#include "ir/program/translation_context.h"
#include "passes/analysis/lifetimes.h"
#include "passes/analysis/operand_registers.h"
#include "passes/base/merge_limits.h"
#include "passes/base/program_walks.h"
#include "support/word_set.h"

#include <algorithm>
#include <bit>
#include <ranges>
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

// Places the phis of all registers at once.
//
// A join needs phis for what is written on the ways to it from its immediate dominator. To find that, each
// predecessor climbs up the dominator tree: what other blocks on these ways write has phis in those that it
// passes. It takes what an earlier climb has passed in one step, for thousands of jumps may lead around one
// another.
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
        for (const ErrorCode status :
             {room_.Resize(graph_.entry->registers.liveIn.Size()), places_.Resize(count), found_.Resize(1)})
            Merge(status_, status);
        // Each block comes behind all that it dominates, so that the phis of these are known.
        for (const CBasicBlock* block : std::views::reverse(graph_.ForwardOrder())) {
            if (!Ok(status_))
                return status_;
            const uint32_t number = block->number, dominator = tables_.dominators[number];
            places_[number].alive = block->registers.liveIn;
            places_[number].climbed = dominator;
            places_[number].nextBelow = std::exchange(places_[dominator].firstBelow, number);
            MergeBelow(number);
        }
        for (uint32_t block = 0; block < count && Ok(status_); ++block)
            for (uint32_t i = places_[block].firstFound; i != 0; i = found_[i].next)
                for (uint64_t bits = found_[i].merged; bits != 0; bits &= bits - 1)
                    Merge(status_,
                          InsertPhi(*tables_.code[block],
                                    found_[i].index * 64 + static_cast<uint32_t>(std::countr_zero(bits)),
                                    CountSources(block)));
        return status_;
    }

private:
    // A word of the registers that are alive where a block begins. There may be thousands, of which few
    // need a phi.
    struct Found
    {
        uint32_t index = 0;   // of the word, see SetWord
        uint32_t next = 0;    // word of the block, in their order; 0 behind the last one
        uint64_t merged = 0;  // registers that need a phi
        uint64_t climbed = 0; // registers that are written or get a phi on the climb from here
    };
    struct Place
    {
        WordSet alive;             // where the block begins
        uint32_t firstWritten = 0; // of the words that it writes, in written_
        uint32_t pastWritten = 0;
        uint32_t firstFound = 0;
        uint32_t lastFound = 0;      // where the next search begins
        uint32_t climbed = kNone;    // so far, up to this block
        uint32_t firstBelow = kNone; // that it dominates at once, in forward order
        uint32_t nextBelow = kNone;
        bool hasMerged = false;
        bool knowsWritten = false;
    };
    static constexpr uint32_t kNone = UINT32_MAX;

    // Where many ways meet, they share sources: whoever fills them in tells how many there are.
    uint32_t CountSources(uint32_t block) const
    {
        const auto ways = static_cast<uint32_t>(tables_.predecessors.Of(block).size());
        return ways > SMergeLimits::mostWays ? 0 : ways;
    }

    // Finds the phis of all joins whose immediate dominator is this block.
    void MergeBelow(uint32_t block)
    {
        bool isNew, hasCircle = false; // joins in a loop with several entries depend on one another
        do {
            isNew = false;
            for (uint32_t join = places_[block].firstBelow; join != kNone; join = places_[join].nextBelow) {
                for (const uint32_t from : tables_.predecessors.Of(join)) {
                    if (from == block)
                        continue;
                    const uint32_t top = Climb(from, block);
                    isNew |= PassOn(from, join, &Found::merged);
                    isNew |= top != from && PassOn(top, join, &Found::merged);
                    hasCircle |= top != join && !places_[top].hasMerged;
                }
                places_[join].hasMerged = true;
            }
        } while (isNew && hasCircle);
    }

    // Goes up the dominator tree. Returns the last block below the dominator.
    uint32_t Climb(uint32_t from, uint32_t dominator)
    {
        uint32_t top = from;
        for (; tables_.dominators[top] != dominator; top = places_[top].climbed)
            Merge(status_, path_.PushBack(top));
        for (; !path_.Empty(); path_.PopBack()) {
            const uint32_t block = path_.Back(), before = std::exchange(places_[block].climbed, top);
            if (before != top)
                PassOn(before, block, &Found::climbed);
        }
        return top;
    }

    // Tells one block what another writes, has phis for or found on its climb. Returns whether that was new.
    bool PassOn(uint32_t from, uint32_t to, uint64_t Found::*known)
    {
        if (!places_[from].knowsWritten)
            CollectWritten(from);
        bool isNew = false;
        for (uint32_t i = places_[from].firstWritten; i < places_[from].pastWritten; ++i)
            isNew |= Add(written_[i], to, known);
        for (uint32_t i = places_[from].firstFound; i != 0; i = found_[i].next)
            isNew |= Add({found_[i].index, found_[i].merged | found_[i].climbed}, to, known);
        return isNew;
    }

    bool Add(const SetWord& written, uint32_t to, uint64_t Found::*known)
    {
        const uint64_t bits = written.bits & places_[to].alive.BitsOf(written.index);
        if (bits == 0)
            return false;
        uint64_t& found = found_[FindOrAdd(places_[to], written.index)].*known;
        const uint64_t before = found;
        found |= bits;
        return found != before;
    }

    // The word of a block, which is added if need be. Words mostly come in their order.
    uint32_t FindOrAdd(Place& place, uint32_t index)
    {
        uint32_t last = found_[place.lastFound].index <= index ? place.lastFound : 0;
        uint32_t next = last != 0 ? found_[last].next : place.firstFound;
        for (; next != 0 && found_[next].index <= index; next = found_[next].next)
            last = next;
        place.lastFound = last;
        if (last != 0 && found_[last].index == index)
            return last;
        const uint32_t added = found_.Size();
        if (const ErrorCode status = found_.PushBack({.index = index, .next = next}); !Ok(status)) {
            Merge(status_, status);
            return 0; // which belongs to no block
        }
        (last != 0 ? found_[last].next : place.firstFound) = added;
        return place.lastFound = added;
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
        room_.Sort();
        Merge(status_, room_.Status());
        places_[block].knowsWritten = true;
        places_[block].firstWritten = written_.Size();
        room_.ForEachWord([this](const SetWord& word) { Merge(status_, written_.PushBack(word)); });
        places_[block].pastWritten = written_.Size();
    }

    CIRProgram& program_;
    CFlowGraph& graph_;
    const SFlowTables& tables_;
    Array<Place> places_;    // by block number
    Array<SetWord> written_; // by blocks on a way to a join
    Array<Found> found_;     // the first one belongs to no block
    WorkingSet room_;
    Array<uint32_t> path_;
    ErrorCode status_ = ErrorCode::Success;
};

// Finds registers that one function writes and another one uses, or the same one when it is called again:
// such a register may get its first value in one call, and have readers in the next one.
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
        if (function.IsRecursive()) {
            shared.UnionWith(all);
        } else if (!function.callers.Empty()) {
            again.CopyFrom(all);
            KeepMembersOf(function.flowGraph->entry->registers.liveIn, again);
            shared.UnionWith(again);
        }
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
