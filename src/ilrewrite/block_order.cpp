// Lanes that jump meet again in the order of the program: those that have come far wait until no other lane
// is before them. At a barrier all are together if every loop has its blocks side by side, in front of what
// follows it, and one jump back at its end. Clients write blocks in any order:
//
//     JumpTarget #1                            JumpTarget #1
//     JumpConditional.NonZero r0.x #2          JumpConditional.Zero r0.x #3
//     Synchronise, behind the loop             a
//     Return                                   Jump #1
//     JumpTarget #2                            JumpTarget #3
//     a                                        Synchronise
//     Jump #1                                  Return
//
// Blocks stay where they are if none behind which lanes have to be together stands wrong. Where lanes enter a
// loop at several places, no order suits all of them.
#include "ilrewrite/block_order.h"

#include "il/opcode_table.h"
#include "ilrewrite/constants.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

using Op = ILOpcode;
constexpr uint32_t kNone = 0xFFFFFFFF;

class BlockOrder
{
public:
    BlockOrder(CShaderInstructionList& program, FreeLabels& labels, bool callsNeedAll)
        : program_(program), labels_(labels), callsNeedAll_(callsNeedAll)
    {
    }

    // Whether some block has to move, or a loop needs another end.
    bool IsWrong()
    {
        FindBlocks();
        if (!Ok(status_))
            return false;
        FindWaysInto();
        FindReached();
        FindWhatLeadsToAll();
        Sort([](const Block& block) { return block.leadsToAll; });
        bool isWrong = !std::ranges::is_sorted(order_) ||
                       std::ranges::any_of(loops_, [this](const Loop& loop) { return NeedsEnd(loop); });
        if (isWrong)
            Sort([](const Block& block) { return block.isReached; });
        return isWrong && Ok(status_);
    }
    ErrorCode Status() const { return status_; }

    void Write(CILEmitter& emit)
    {
        ListPlaces();
        emit.Check(status_);
        for (uint32_t i = 0; i < places_.Size() && emit; ++i)
            for (const uint32_t to : {EndOf(i).jumpIf, EndOf(i).jump})
                if (to != kNone && LabelOf(to) == kNone)
                    blocks_[to].newLabel = labels_.Take();
        for (uint32_t i = 0; i < places_.Size() && emit; ++i)
            WritePlace(i, emit);
    }

private:
    struct Block
    {
        uint32_t begin, end; // instructions, without the jump at the end
        uint32_t jump = kNone;
        uint32_t label = kNone, newLabel = kNone;
        uint32_t next = kNone, target = kNone; // of a conditional jump
        uint32_t into = kNone;                 // the last way, see ways_
        bool needsAll = false, leadsToAll = false, isReached = false;

        // While blocks are sorted
        uint32_t region = 0, number = 0, lowest = 0;
        uint32_t component = kNone;
        uint32_t loop = kNone; // the innermost
        uint32_t position = kNone;
    };
    struct Loop
    {
        uint32_t first, end; // positions; the head stands first
        bool needsAll;
        uint32_t label = kNone; // of an end that it needs
    };
    struct Range
    {
        uint32_t first, end;
    };
    struct Step
    {
        uint32_t block, way;
    };
    // What follows a block: another place may follow without a jump.
    struct End
    {
        uint32_t jumpIf = kNone, jump = kNone;
        bool isInverse = false;
    };

    void Check(ErrorCode status) { Merge(status_, status); }
    uint32_t Way(uint32_t block, uint32_t way) const
    {
        return way == 0 ? blocks_[block].next : blocks_[block].target;
    }
    template <class Visit>
    void ForEachBefore(uint32_t block, Visit visit) const
    {
        for (uint32_t way = blocks_[block].into; way != kNone; way = ways_[way])
            visit(way / 2);
    }

    // --- The flow of the function

    void FindBlocks()
    {
        const uint32_t count = program_.GetInstructionCount();
        HashMap<uint32_t, uint32_t> places; // of labels
        bool isOpen = false;
        for (uint32_t i = 0; i < count && Ok(status_); ++i) {
            const CShaderInstruction& il = *program_.GetInstruction(i);
            const Op opcode = il.GetHeader().opcode;
            if (!isOpen || opcode == Op::JumpTarget)
                Check(blocks_.PushBack({i, i}));
            if (!Ok(status_))
                return;
            Block& block = blocks_.Back();
            isOpen = opcode != Op::Jump && opcode != Op::JumpConditional;
            (isOpen ? block.end : block.jump) = isOpen ? i + 1 : i;
            block.needsAll |= NeedsAllLanes(il) || (callsNeedAll_ && IsCall(opcode));
            if (opcode == Op::JumpTarget) {
                block.label = il.GetLabel();
                Check(places.Insert(il.GetLabel(), blocks_.Size() - 1));
            }
        }
        if (blocks_.Empty() || blocks_.Back().jump != kNone) // lanes may leave the function there
            Check(blocks_.PushBack({count, count}));
        for (uint32_t i = 0; i < blocks_.Size() && Ok(status_); ++i) {
            Block& block = blocks_[i];
            block.next = i + 1 < blocks_.Size() ? i + 1 : kNone;
            if (block.jump == kNone)
                continue;
            const CShaderInstruction& jump = *program_.GetInstruction(block.jump);
            const uint32_t* const target = places.Find(jump.GetLabel());
            Check(SuccessIf(target != nullptr, ErrorCode::Failure));
            if (target)
                (jump.GetHeader().opcode == Op::Jump ? block.next : block.target) = *target;
        }
    }

    void FindWaysInto()
    {
        Check(ways_.Resize(2 * blocks_.Size()));
        for (uint32_t way = 0; way < ways_.Size(); ++way)
            if (const uint32_t to = Way(way / 2, way % 2); to != kNone)
                ways_[way] = std::exchange(blocks_[to].into, way);
    }

    // The end is always there: functions return from it.
    void FindReached()
    {
        for (const uint32_t first : {0u, blocks_.Size() - 1})
            Spread(first, &Block::isReached, [this](uint32_t block, const auto& visit) {
                for (uint32_t way = 0; way < 2; ++way)
                    if (Way(block, way) != kNone)
                        visit(Way(block, way));
            });
    }
    void FindWhatLeadsToAll()
    {
        for (uint32_t i = 0; i < blocks_.Size(); ++i)
            if (blocks_[i].needsAll && blocks_[i].isReached)
                Spread(i, &Block::leadsToAll, [this](uint32_t block, const auto& visit) {
                    ForEachBefore(block, [&](uint32_t before) {
                        if (blocks_[before].isReached)
                            visit(before);
                    });
                });
    }
    template <class ForEach>
    void Spread(uint32_t first, bool Block::*mark, ForEach forEach)
    {
        const auto visit = [&](uint32_t block) {
            if (!std::exchange(blocks_[block].*mark, true))
                Check(open_.PushBack({block, 0}));
        };
        visit(first);
        while (Ok(status_) && !open_.Empty())
            forEach(open_.PopBack().block, visit);
    }

    // --- Order

    // Blocks that the program has in a right order keep it.
    template <class Takes>
    void Sort(Takes takes)
    {
        order_.Clear();
        loops_.Clear();
        for (uint32_t i = 0; i < blocks_.Size(); ++i) {
            blocks_[i].loop = blocks_[i].position = kNone;
            if (takes(blocks_[i]))
                Check(order_.PushBack(i));
        }
        Check(ranges_.PushBack({0, order_.Size()}));
        while (Ok(status_) && !ranges_.Empty())
            SortRange(ranges_.PopBack());
        if (!Ok(status_))
            return;
        for (uint32_t i = 0; i < order_.Size(); ++i)
            blocks_[order_[i]].position = i;
    }

    // Blocks that lead to each other become neighbours, in front of those that they lead to.
    void SortRange(const Range& range)
    {
        ++region_;
        sorted_.Clear();
        for (uint32_t i = range.first; i < range.end; ++i) {
            Block& block = blocks_[order_[i]];
            block.region = region_;
            block.number = 0;
            block.component = kNone;
            Check(sorted_.PushBack(order_[i]));
        }
        ends_.Clear();
        uint32_t count = 0;
        for (uint32_t i = sorted_.Size(); i-- > 0 && Ok(status_);)
            if (blocks_[sorted_[i]].number == 0)
                FindComponents(sorted_[i], count);
        if (!Ok(status_))
            return;
        // The last component comes first.
        uint32_t begin = range.first;
        for (uint32_t i = ends_.Size(); i-- > 0;)
            begin += std::exchange(ends_[i], begin);
        for (const uint32_t block : sorted_)
            order_[ends_[blocks_[block].component]++] = block;
        begin = range.first;
        for (uint32_t i = ends_.Size(); i-- > 0; begin = ends_[i])
            AddLoop({begin, ends_[i]});
    }

    // Blocks get numbers as they are found. `ends_` tells how many each component has.
    void FindComponents(uint32_t first, uint32_t& count)
    {
        const auto open = [&](uint32_t block) {
            blocks_[block].number = blocks_[block].lowest = ++count;
            Check(open_.PushBack({block, 0}));
            Check(waiting_.PushBack(block));
        };
        open(first);
        while (Ok(status_) && !open_.Empty()) {
            Step& step = open_.Back();
            Block& block = blocks_[step.block];
            if (step.way < 2) {
                const uint32_t to = Way(step.block, step.way++);
                if (to == kNone || blocks_[to].region != region_)
                    continue;
                if (blocks_[to].number == 0)
                    open(to);
                else if (blocks_[to].component == kNone)
                    block.lowest = std::min(block.lowest, blocks_[to].number);
                continue;
            }
            const uint32_t done = open_.PopBack().block;
            if (!open_.Empty()) {
                Block& before = blocks_[open_.Back().block];
                before.lowest = std::min(before.lowest, blocks_[done].lowest);
            }
            if (blocks_[done].lowest != blocks_[done].number)
                continue;
            Check(ends_.PushBack(0));
            for (uint32_t last = kNone; last != done && Ok(status_); ++ends_.Back()) {
                last = waiting_.PopBack();
                blocks_[last].component = ends_.Size() - 1;
            }
        }
    }

    bool IsIn(const Range& range, uint32_t block) const
    {
        return blocks_[block].region == region_ &&
               blocks_[block].component == blocks_[order_[range.first]].component;
    }

    // Of blocks that lead to each other, those behind the head are sorted without the ways to it.
    void AddLoop(const Range& range)
    {
        const uint32_t first = order_[range.first];
        if (range.end - range.first == 1 && blocks_[first].next != first && blocks_[first].target != first)
            return;
        const uint32_t head = FindHead(range);
        Loop loop = {range.first, range.end, false};
        for (uint32_t i = range.first; i < range.end; ++i) {
            blocks_[order_[i]].loop = loops_.Size();
            loop.needsAll |= blocks_[order_[i]].needsAll;
        }
        Check(loops_.PushBack(loop));
        uint32_t* const begin = order_.begin() + range.first;
        uint32_t* const at = std::find(begin, order_.begin() + range.end, head);
        std::rotate(begin, at, at + 1);
        Check(ranges_.PushBack({range.first + 1, range.end}));
    }

    // Where lanes enter the loop. A loop whose condition stands at its end may begin behind that.
    uint32_t FindHead(const Range& range) const
    {
        const uint32_t first = order_[range.first];
        uint32_t entry = kNone;
        for (uint32_t i = range.first; i < range.end && entry == kNone; ++i) {
            bool isEntered = order_[i] == 0;
            ForEachBefore(order_[i], [&](uint32_t before) {
                isEntered |= blocks_[before].isReached && !IsIn(range, before);
            });
            entry = isEntered ? order_[i] : entry;
        }
        for (uint32_t block = entry; block != kNone; block = FindOnlyNext(range, block))
            if (block == first)
                return first;
        return entry == kNone ? first : entry;
    }
    // The only block of the range that this one leads to, if no other leads there.
    uint32_t FindOnlyNext(const Range& range, uint32_t block) const
    {
        const uint32_t next = blocks_[block].next, target = blocks_[block].target;
        const bool goesOn = next != kNone && IsIn(range, next);
        if (goesOn == (target != kNone && IsIn(range, target)))
            return kNone;
        const uint32_t only = goesOn ? next : target;
        uint32_t count = 0;
        ForEachBefore(only, [&](uint32_t before) { count += IsIn(range, before); });
        return count == 1 ? only : kNone;
    }

    bool Has(const Loop& loop, uint32_t block) const
    {
        return blocks_[block].position >= loop.first && blocks_[block].position < loop.end;
    }

    // Lanes that have done a round wait for the others if all come back from the same place.
    bool NeedsEnd(const Loop& loop) const
    {
        uint32_t count = 0;
        bool isWithin = false; // another loop
        ForEachBefore(order_[loop.first], [&](uint32_t before) {
            if (!Has(loop, before))
                return;
            ++count;
            isWithin |= blocks_[before].loop != blocks_[order_[loop.first]].loop;
        });
        return loop.needsAll && (count > 1 || isWithin);
    }

    // --- The new program: blocks, and behind them ends of loops

    void ListPlaces()
    {
        Array<uint32_t> lastAt, before; // of the loops that end there, the outermost first
        Check(lastAt.Resize(order_.Size()));
        Check(before.Resize(loops_.Size()));
        if (!Ok(status_))
            return;
        for (uint32_t i = 0; i < loops_.Size(); ++i)
            if (NeedsEnd(loops_[i])) {
                loops_[i].label = labels_.Take();
                before[i] = std::exchange(lastAt[loops_[i].end - 1], i + 1);
            }
        for (uint32_t i = 0; i < order_.Size(); ++i) {
            Check(places_.PushBack(order_[i]));
            for (uint32_t loop = lastAt[i]; loop != 0; loop = before[loop - 1])
                Check(places_.PushBack(blocks_.Size() + loop - 1));
        }
    }

    uint32_t PlaceOf(uint32_t from, uint32_t to) const
    {
        if (to == kNone || blocks_[to].loop == kNone)
            return to;
        const Loop& loop = loops_[blocks_[to].loop];
        const bool isRound = loop.label != kNone && order_[loop.first] == to && Has(loop, from);
        return isRound ? blocks_.Size() + blocks_[to].loop : to;
    }
    uint32_t LabelOf(uint32_t place) const
    {
        if (place >= blocks_.Size())
            return loops_[place - blocks_.Size()].label;
        return blocks_[place].label != kNone ? blocks_[place].label : blocks_[place].newLabel;
    }
    End EndOf(uint32_t index) const
    {
        const uint32_t place = places_[index],
                       following = places_.Size() > index + 1 ? places_[index + 1] : kNone;
        if (place >= blocks_.Size())
            return {kNone, order_[loops_[place - blocks_.Size()].first]};
        const uint32_t next = PlaceOf(place, blocks_[place].next),
                       target = PlaceOf(place, blocks_[place].target);
        const uint32_t jump = next == following ? kNone : next;
        if (target == kNone || target == next)
            return {kNone, jump};
        return target == following ? End{next, kNone, true} : End{target, jump};
    }

    void WritePlace(uint32_t index, CILEmitter& emit)
    {
        const uint32_t place = places_[index];
        const End end = EndOf(index);
        if (place >= blocks_.Size() || blocks_[place].newLabel != kNone)
            SetLabel(emit.Op(Op::JumpTarget), LabelOf(place));
        if (place < blocks_.Size()) {
            const Block& block = blocks_[place];
            for (uint32_t i = block.begin; i < block.end; ++i) {
                emit.InPlaceOf(*program_.GetInstruction(i));
                emit.Move(program_, i);
            }
            if (block.jump != kNone)
                emit.InPlaceOf(*program_.GetInstruction(block.jump));
            if (end.jumpIf != kNone) {
                emit.Move(program_, block.jump);
                if (CShaderInstruction* const jump = emit.Last()) {
                    jump->SetLabel(LabelOf(end.jumpIf));
                    if (end.isInverse)
                        jump->GetHeader().test = Opposite(jump->GetHeader().test);
                }
            }
        }
        if (end.jump != kNone)
            SetLabel(emit.Op(Op::Jump), LabelOf(end.jump));
    }
    static void SetLabel(const CILStep& step, uint32_t label)
    {
        if (step.Get())
            step.Get()->SetLabel(label);
    }

    CShaderInstructionList& program_;
    FreeLabels& labels_;
    const bool callsNeedAll_;
    ErrorCode status_ = ErrorCode::Success;
    Array<Block> blocks_;
    Array<uint32_t> ways_;  // two of each block: the one before into the same
    Array<uint32_t> order_; // blocks
    Array<Loop> loops_;     // those that others are in come first
    Array<uint32_t> places_;

    // While blocks are sorted
    uint32_t region_ = 0;
    Array<Range> ranges_; // still to do
    Array<uint32_t> sorted_, ends_, waiting_;
    Array<Step> open_;
};

} // namespace

bool NeedsAllLanes(const CShaderInstruction& il)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    return (header.opcode == Op::Synchronise && (header.scope & ILScope::ThreadsInGroup) != 0) ||
           InfoOf(header).Has(ILOpcodeInfo::OfWholeThread);
}

ErrorCode OrderBlocks(SShaderILState& program, CShaderILFunction& function, FreeLabels& labels,
                      bool callsNeedAll)
{
    BlockOrder order(*function.GetInstructions(), labels, callsNeedAll);
    if (!order.IsWrong())
        return order.Status();
    return RewriteFunction(program, function,
                           [&order](CShaderInstructionList&, CILEmitter& emit) { order.Write(emit); });
}

} // namespace OXA
