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
// Blocks stay where they are if none behind which lanes have to be together stands wrong. So do the arms of a
// loop, through which some of its lanes leave: what these see of others there belongs to their round. Where
// lanes enter a loop at several places, no order suits all of them.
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
    BlockOrder(CShaderInstructionList& program, FreeLabels& labels, Company calls)
        : program_(program), labels_(labels), calls_(calls)
    {
    }

    // Whether some block has to move, or a loop needs another end.
    bool IsWrong()
    {
        FindBlocks();
        if (!Ok(status_))
            return false;
        FindReached();
        FindWaysInto();
        FindWhatLeadsToAll();
        if (!blocks_[0].leadsToAll)
            return false;
        FindLoops();
        ListLoops();
        if (Ok(status_))
            TakeArmsIntoLoops();
        if (!Ok(status_))
            return false;
        ListMembers();
        Sort(&Block::leadsToAll);
        bool isWrong = !std::ranges::is_sorted(order_);
        for (uint32_t loop = 1; loop < loops_.Size(); ++loop)
            isWrong |= NeedsEnd(loop);
        if (isWrong)
            Sort(&Block::isReached);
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
        Company needs = Company::None;
        bool leadsToAll = false, isReached = false;

        // In the order in which ways lead to blocks for the first time: its own number, and that of the last
        // one that was found from here.
        uint32_t number = kNone, lastNumber = 0;

        // While loops are found: the outermost head so far, another head right around it, and ways into its
        // loop that pass by the head.
        uint32_t outermost = kNone, around = kNone, passing = kNone;
        bool isHead = false;

        uint32_t loop = 0;              // the innermost; a head's own
        uint32_t outermostOpen = kNone; // see TakeArmsIntoLoops
        uint32_t nextMember = kNone;
        uint32_t waits = 0; // for so many before it may follow
    };
    struct Loop
    {
        uint32_t around = 0;
        uint32_t head = kNone;           // stands first
        uint32_t first = kNone;          // where the program began
        uint32_t last = 0, farthest = 0; // where it ended, and where lanes go on behind that
        Company needs = Company::None;
        uint32_t count = 0;                // of loops, with those within
        uint32_t number = 0, nextFree = 0; // those within have the next ones
        uint32_t members = kNone;          // blocks, and heads of loops within
        uint32_t label = kNone;            // of an end that it needs
    };
    struct OpenLoop
    {
        uint32_t loop;
        uint32_t outermost; // place in the list of open ones
    };
    struct Step
    {
        uint32_t block, way;
    };
    struct Ready
    {
        uint32_t loop, block; // the number of the loop that it is a member of

        // What comes first is the greatest.
        bool operator<(const Ready& other) const
        {
            return loop != other.loop ? loop < other.loop : block > other.block;
        }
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
    void ForEachWayInto(uint32_t block, Visit visit) const
    {
        for (uint32_t way = blocks_[block].into; way != kNone; way = ways_[way])
            visit(way);
    }
    template <class Visit>
    void ForEachBefore(uint32_t block, Visit visit) const
    {
        ForEachWayInto(block, [&visit](uint32_t way) { visit(way / 2); });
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
            block.needs = std::max(block.needs, IsCall(opcode) ? calls_ : CompanyOf(il));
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
            Check(AcceptIf(target != nullptr));
            if (target)
                (jump.GetHeader().opcode == Op::Jump ? block.next : block.target) = *target;
        }
    }

    // The end is always there: functions return from it.
    void FindReached()
    {
        const auto open = [this](uint32_t block) {
            if (std::exchange(blocks_[block].isReached, true))
                return;
            blocks_[block].number = found_.Size();
            Check(found_.PushBack(block));
            Check(open_.PushBack({block, 0}));
        };
        for (const uint32_t first : {0u, blocks_.Size() - 1}) {
            open(first);
            while (Ok(status_) && !open_.Empty()) {
                Step& step = open_.Back();
                if (step.way == 2)
                    blocks_[open_.PopBack().block].lastNumber = found_.Size() - 1;
                else if (const uint32_t to = Way(step.block, step.way++); to != kNone)
                    open(to);
            }
        }
    }

    void FindWaysInto()
    {
        Check(ways_.Resize(2 * blocks_.Size()));
        for (uint32_t way = 0; way < ways_.Size(); ++way)
            if (const uint32_t to = Way(way / 2, way % 2); to != kNone && blocks_[way / 2].isReached)
                ways_[way] = std::exchange(blocks_[to].into, way);
    }

    void FindWhatLeadsToAll()
    {
        Array<uint32_t> open;
        const auto visit = [&](uint32_t block) {
            if (!std::exchange(blocks_[block].leadsToAll, true))
                Check(open.PushBack(block));
        };
        for (const uint32_t block : found_)
            if (blocks_[block].needs != Company::None)
                visit(block);
        while (Ok(status_) && !open.Empty())
            ForEachBefore(open.PopBack(), visit);
    }

    // --- Loops

    // A block heads a loop if ways lead back to it from blocks that were found from there. What leads to
    // those is in the loop, too. Loops within have been found before, and are one with their heads.
    void FindLoops()
    {
        Check(passing_.Resize(ways_.Size()));
        for (uint32_t i = found_.Size(); i-- > 0 && Ok(status_);) {
            const uint32_t head = found_[i];
            ForEachWayInto(head, [&](uint32_t way) { blocks_[head].isHead |= TakeIntoLoop(head, way / 2); });
            while (Ok(status_) && !members_.Empty()) {
                const uint32_t member = members_.PopBack();
                const auto take = [&](uint32_t way) {
                    if (!TakeIntoLoop(head, way / 2))
                        passing_[way] = std::exchange(blocks_[head].passing, way);
                };
                ForEachWayInto(member, take);
                for (uint32_t way = blocks_[member].passing; way != kNone;) {
                    const uint32_t next = passing_[way];
                    take(way);
                    way = next;
                }
            }
        }
    }
    bool TakeIntoLoop(uint32_t head, uint32_t block)
    {
        if (blocks_[block].number < blocks_[head].number || blocks_[block].number > blocks_[head].lastNumber)
            return false;
        while (blocks_[block].outermost != kNone) {
            uint32_t& outermost = blocks_[block].outermost;
            if (blocks_[outermost].outermost != kNone)
                outermost = blocks_[outermost].outermost;
            block = outermost;
        }
        if (block != head) {
            blocks_[block].outermost = blocks_[block].around = head;
            Check(members_.PushBack(block));
        }
        return true;
    }

    // The first one is the whole function.
    void ListLoops()
    {
        Check(loops_.PushBack({}));
        for (uint32_t i = 0; i < found_.Size() && Ok(status_); ++i) {
            Block& block = blocks_[found_[i]];
            block.loop = block.around == kNone ? 0 : blocks_[block.around].loop;
            if (block.isHead) {
                Check(loops_.PushBack({.around = block.loop, .head = found_[i]}));
                block.loop = loops_.Size() - 1;
            }
            Loop& loop = loops_[block.loop];
            loop.first = std::min(loop.first, found_[i]);
            loop.last = std::max(loop.last, found_[i]);
            for (const uint32_t to : {block.next, block.target})
                loop.farthest = std::max(loop.farthest, to == kNone ? 0 : to);
        }
        if (!Ok(status_))
            return;
        for (uint32_t i = loops_.Size(); i-- > 1;) {
            Loop& around = loops_[loops_[i].around];
            around.first = std::min(around.first, loops_[i].first);
            around.last = std::max(around.last, loops_[i].last);
            around.farthest = std::max(around.farthest, loops_[i].farthest);
        }
        NumberLoops();
    }

    void NumberLoops()
    {
        for (Loop& loop : loops_) {
            loop.count = 1;
            loop.needs = Company::None;
        }
        for (const uint32_t block : found_) {
            Company& needs = loops_[blocks_[block].loop].needs;
            needs = std::max(needs, blocks_[block].needs);
        }
        for (uint32_t i = loops_.Size(); i-- > 1;) {
            Loop& around = loops_[loops_[i].around];
            around.count += loops_[i].count;
            around.needs = std::max(around.needs, loops_[i].needs);
        }
        for (uint32_t i = 0; i < loops_.Size(); ++i) {
            Loop& loop = loops_[i];
            if (i != 0)
                loop.number =
                    std::exchange(loops_[loop.around].nextFree, loops_[loop.around].nextFree + loop.count);
            loop.nextFree = loop.number + 1;
        }
    }

    // An arm stands in the midst of a loop and leads only out of it, while other lanes leave the loop
    // elsewhere. It counts as if it led back, but for one with barriers, where lanes of all rounds have to
    // meet. Clients that write a loop as a construct tell by this alone what belongs to it.
    void TakeArmsIntoLoops()
    {
        Array<OpenLoop> open;
        Array<uint32_t> beginning;
        Check(open.PushBack({0, 0}));
        for (uint32_t i = 0; i < blocks_.Size() && Ok(status_); ++i) {
            if (!blocks_[i].isReached)
                continue;
            while (loops_[open.Back().loop].last < i)
                open.PopBack();
            uint32_t loop = blocks_[i].loop;
            for (; loop != 0 && loops_[loop].first == i; loop = loops_[loop].around)
                Check(beginning.PushBack(loop));
            while (Ok(status_) && !beginning.Empty()) {
                Loop& inner = loops_[beginning.Back()];
                const uint32_t outermost = TakeArm(inner.head, inner.needs, inner.around, open);
                Check(open.PushBack({beginning.PopBack(), outermost}));
            }
            if (Ok(status_))
                blocks_[i].outermostOpen = TakeArm(i, blocks_[i].needs, blocks_[i].loop, open);
        }
        NumberLoops();
    }
    // Gives the outermost open loop that this block or loop is in, with all between.
    uint32_t TakeArm(uint32_t first, Company needs, uint32_t& around, const Array<OpenLoop>& open) const
    {
        const uint32_t loop = open.Back().loop, outermost = open.Back().outermost;
        if (around == loop)
            return outermost;
        const uint32_t own = blocks_[first].loop;
        // Ways past the head of a loop come from anywhere, also from behind the one around it.
        bool isArm = needs != Company::Group && HasOtherEnd(loops_[loop]) && blocks_[first].passing == kNone;
        ForEachBefore(first, [&](uint32_t before) {
            isArm &= IsIn(loop, before) || (own != around && IsIn(own, before)) ||
                     (before >= loops_[loop].first && blocks_[before].outermostOpen < open.Size());
        });
        if (!isArm)
            return open.Size();
        around = loop;
        return outermost;
    }
    bool HasOtherEnd(const Loop& loop) const
    {
        return loop.farthest > loop.last || !labels_.IsUsed(blocks_[loop.head].label);
    }

    void ListMembers()
    {
        for (uint32_t i = 1; i < loops_.Size(); ++i)
            ChooseHead(i);
        for (const uint32_t block : found_)
            blocks_[block].nextMember = std::exchange(loops_[LoopAround(block)].members, block);
    }

    // A loop whose condition stands at its end may begin behind that.
    void ChooseHead(uint32_t loop)
    {
        const uint32_t first = loops_[loop].first;
        for (uint32_t block = loops_[loop].head; block != kNone; block = FindOnlyNext(loop, block))
            if (block == first) {
                loops_[loop].head = first;
                return;
            }
    }
    // The only block of the loop that this one leads to, if no other leads there.
    uint32_t FindOnlyNext(uint32_t loop, uint32_t block) const
    {
        const uint32_t next = blocks_[block].next, target = blocks_[block].target;
        const bool goesOn = next != kNone && IsIn(loop, next);
        if (goesOn == (target != kNone && IsIn(loop, target)))
            return kNone;
        const uint32_t only = goesOn ? next : target;
        uint32_t count = 0;
        ForEachBefore(only, [&](uint32_t before) { count += IsIn(loop, before); });
        return count == 1 ? only : kNone;
    }

    bool IsIn(uint32_t loop, uint32_t block) const
    {
        return loops_[blocks_[block].loop].number - loops_[loop].number < loops_[loop].count;
    }
    uint32_t LoopAround(uint32_t block) const
    {
        const uint32_t loop = blocks_[block].loop;
        return loops_[loop].head == block ? loops_[loop].around : loop;
    }

    // --- Order

    // Blocks follow all that lead to them, but for the ways back to a loop's head. Of those that may follow,
    // the ones in the innermost loop come first, and the others as they stood: a right order stays.
    void Sort(bool Block::*isWanted)
    {
        order_.Clear();
        const auto release = [&](uint32_t block) {
            if (!(blocks_[block].*isWanted) || --blocks_[block].waits != 0)
                return;
            Check(ready_.PushBack({loops_[LoopAround(block)].number, block}));
            std::push_heap(ready_.begin(), ready_.end());
        };
        const auto releaseMembers = [&](uint32_t loop) {
            for (uint32_t block = loops_[loop].members; block != kNone; block = blocks_[block].nextMember)
                release(block);
        };
        for (const uint32_t block : found_)
            blocks_[block].waits = 1; // for the loop's head
        for (const uint32_t block : found_)
            ForEachBehind(block, [this](uint32_t behind) { ++blocks_[behind].waits; });
        releaseMembers(0);
        while (Ok(status_) && !ready_.Empty()) {
            std::pop_heap(ready_.begin(), ready_.end());
            const uint32_t block = ready_.PopBack().block;
            Check(order_.PushBack(block));
            ForEachBehind(block, release);
            if (loops_[blocks_[block].loop].head == block)
                releaseMembers(blocks_[block].loop);
        }
    }
    // A loop that a way leads into has its head in front.
    template <class Visit>
    void ForEachBehind(uint32_t block, Visit visit) const
    {
        for (uint32_t way = 0; way < 2; ++way) {
            const uint32_t to = Way(block, way);
            if (to == kNone)
                continue;
            uint32_t loop = blocks_[to].loop;
            if (!IsIn(loop, block)) {
                while (!IsIn(loops_[loop].around, block))
                    loop = loops_[loop].around;
                visit(loops_[loop].head);
            } else if (loops_[loop].head != to) {
                visit(to);
            }
        }
    }

    // Lanes that have done a round wait for the others if all come back from the same place.
    bool NeedsEnd(uint32_t loop) const
    {
        uint32_t count = 0;
        bool isWithin = false; // another loop
        ForEachBefore(loops_[loop].head, [&](uint32_t before) {
            count += IsIn(loop, before);
            isWithin |= IsIn(loop, before) && blocks_[before].loop != loop;
        });
        return loops_[loop].needs != Company::None && (count > 1 || isWithin);
    }

    // --- The new program: blocks, and behind them ends of loops

    void ListPlaces()
    {
        Array<uint32_t> last;           // places in the order, by loop
        Array<uint32_t> lastAt, before; // of the loops that end there, the outermost first
        Check(last.Resize(loops_.Size()));
        Check(lastAt.Resize(order_.Size()));
        Check(before.Resize(loops_.Size()));
        if (!Ok(status_))
            return;
        for (uint32_t i = 0; i < order_.Size(); ++i)
            last[blocks_[order_[i]].loop] = i;
        for (uint32_t i = loops_.Size(); i-- > 1;)
            last[loops_[i].around] = std::max(last[loops_[i].around], last[i]);
        for (uint32_t i = 1; i < loops_.Size(); ++i)
            if (NeedsEnd(i)) {
                loops_[i].label = labels_.Take();
                before[i] = std::exchange(lastAt[last[i]], i);
            }
        for (uint32_t i = 0; i < order_.Size(); ++i) {
            Check(places_.PushBack(order_[i]));
            for (uint32_t loop = lastAt[i]; loop != 0; loop = before[loop])
                Check(places_.PushBack(blocks_.Size() + loop));
        }
    }

    uint32_t PlaceOf(uint32_t from, uint32_t to) const
    {
        if (to == kNone)
            return to;
        const uint32_t loop = blocks_[to].loop;
        const bool isRound = loops_[loop].label != kNone && loops_[loop].head == to && IsIn(loop, from);
        return isRound ? blocks_.Size() + loop : to;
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
            return {kNone, loops_[place - blocks_.Size()].head};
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
    const Company calls_;
    ErrorCode status_ = ErrorCode::Success;
    Array<Block> blocks_;
    Array<uint32_t> ways_;  // two of each block: the one before into the same
    Array<uint32_t> found_; // blocks, by number
    Array<Loop> loops_;     // those that others are in come first
    Array<uint32_t> order_; // blocks
    Array<uint32_t> places_;

    // While loops are found, and blocks are sorted
    Array<Step> open_;
    Array<uint32_t> passing_; // as ways_
    Array<uint32_t> members_; // of the loop, that weren't looked at
    Array<Ready> ready_;      // a heap
};

} // namespace

Company CompanyOf(const CShaderInstruction& il)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    if (header.opcode == Op::SynchroniseWithResult ||
        (header.opcode == Op::Synchronise && (header.scope & ILScope::ThreadsInGroup) != 0))
        return Company::Group;
    return InfoOf(header).Has(ILOpcodeInfo::OfWholeThread) ? Company::Thread : Company::None;
}

ErrorCode OrderBlocks(SShaderILState& program, CShaderILFunction& function, FreeLabels& labels, Company calls)
{
    BlockOrder order(*function.GetInstructions(), labels, calls);
    if (!order.IsWrong())
        return order.Status();
    return RewriteFunction(program, function,
                           [&order](CShaderInstructionList&, CILEmitter& emit) { order.Write(emit); });
}

} // namespace OXA
