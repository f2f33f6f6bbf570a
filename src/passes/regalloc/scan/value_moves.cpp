/*
 * Frees adjacent registers for a group that found none, by copying live values to other places
 * partway through their lives. MakeRoom drives it: it finds the writing instruction, sorts what
 * occupies each place into file_, joins linked places into runs_, and then tries windows of places
 * from the cheapest up. The first window whose runs all find new places is applied, by renaming
 * the later uses and inserting copies. FollowValues decides where the copies go and leaves its
 * answer in arriving_, copies_ and firstCopy_, which hold one run at a time. An object serves a
 * single call of MakeRoom, since runs_ and file_ are filled without being emptied first.
 */
#include "passes/regalloc/scan/value_moves.h"

#include "ir/program/translation_context.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/input_moves.h"
#include "passes/regalloc/register_places.h"
#include "passes/regalloc/scan/isolate_phis.h"

#include <algorithm>

namespace OXA {
namespace {

// Marks a window that can't be cleared at any price; real costs are small sums of register counts,
// so they stay far below it.
constexpr uint32_t kNever = std::numeric_limits<uint32_t>::max();

// In the order of the code.
int32_t PositionOf(const CIRInstruction& ir) { return -static_cast<int32_t>(ir.position); }

} // namespace

bool CValueMoves::MakeRoom(const SRegisterGroup& group, Array<uint32_t>& newPlaces, ErrorCode& status)
{
    writer_ = FindWriter(group);
    if (!writer_)
        return false;
    Merge(status, FindPinned());
    if (Ok(status))
        status = FindOccupants();
    if (Ok(status))
        status = FindRuns();
    struct SWindow
    {
        // The defaulted comparison goes by the order of the members, so cost has to stay in front
        // of start. Windows of equal cost are then tried from the lowest place up.
        uint32_t cost;
        uint32_t start;
        auto operator<=>(const SWindow&) const = default;
    };
    Array<SWindow> windows;
    for (uint32_t start = FirstStart(group); start + group.count <= registers_ && Ok(status);
         start += Stride(group)) {
        const uint32_t cost = CostOfWindow(group, start);
        // A cost of 0 means that no run lies in the window, so there is nothing here to move.
        if (cost != 0 && cost != kNever) // some run has to move, and may
            Merge(status, windows.PushBack({cost, start}));
    }
    // The cheapest first, because it takes long to find out where values may go.
    std::ranges::sort(windows);
    Array<SMove> moves;
    for (const SWindow& window : windows) {
        if (!FindMoves(group, window.start, moves, status))
            continue;
        Merge(status, Apply(moves, newPlaces));
        return Ok(status);
    }
    return false;
}

// Also notes the block and the position where the group starts. Null when it begins with values that come
// from elsewhere.
CIRInstruction* CValueMoves::FindWriter(const SRegisterGroup& group)
{
    start_ = ranges_.StartOf(group);
    // Keeps the last block that begins at or before the group, so this relies on the blocks coming
    // in the order of their positions. Empty blocks are passed over.
    for (CBasicBlock& block : program_.functions[0]->flowGraph->Blocks())
        if (const CIRInstruction* first = block.Instructions().First(); first && PositionOf(*first) <= start_)
            block_ = &block;
    CIRInstruction* writer = nullptr;
    if (block_)
        for (CIRInstruction& ir : block_->Instructions())
            if (PositionOf(ir) <= start_)
                writer = &ir;
    const auto writes = [&](const SIRDestination& destination) {
        return destination.IsRegister() && &ranges_.Group(ranges_.GroupOf(destination.reg)) == &group;
    };
    // The last instruction at or before the start counts only if one of its destinations belongs
    // to this very group; otherwise there is no instruction to put the copies in front of.
    return writer && std::ranges::any_of(writer->Destinations(), writes) ? writer : nullptr;
}

// The copies go in front of the writer and Rename usually starts behind it, so the writer goes on
// using the old registers. Whatever it names therefore has to stay where it is.
ErrorCode CValueMoves::FindPinned()
{
    ErrorCode status = pinned_.CopyFrom(fixed_);
    const auto pin = [&](const SIROperand& operand) {
        for (uint32_t part = 0; part < operand.span && operand.IsRegister(); ++part)
            Merge(status, pinned_.Set(ranges_.classes.Find(operand.reg + part)));
    };
    ForEachRegisterOperand(*writer_, pin);
    return status;
}

// --- What lies where when the group begins

bool CValueMoves::IsAlive(uint32_t reg) const
{
    bool isAlive = false;
    ranges_.ForEachSegment(reg, [&](const CLiveRanges::Segment& segment) {
        isAlive |= segment.first <= start_ && start_ <= segment.last;
    });
    return isAlive;
}

// A group moves as a whole, so one pinned register keeps all of it in place.
bool CValueMoves::MayMove(const SRegisterGroup& group) const
{
    constexpr uint32_t kMostRegisters = 2;
    const uint32_t index = ranges_.GroupOf(group.first);
    if (group.count > kMostRegisters || group.first < program_.context->registers.base ||
        index == ranges_.lastMessage)
        return false;
    for (uint32_t reg = group.first; reg < group.End(); ++reg)
        if (pinned_.Test(reg))
            return false;
    return true;
}

// Values of other blocks are likely to be needed for longer.
uint32_t CValueMoves::CostOf(const SRegisterGroup& group) const
{
    constexpr uint32_t kFromElsewhere = 4;
    // A group of two registers that begins in this block costs 2, and one that begins before it
    // costs 8.
    const int32_t blockStart = PositionOf(*block_->Instructions().First());
    return group.count * (ranges_.FirstOf(group.first) < blockStart ? kFromElsewhere : 1);
}

ErrorCode CValueMoves::FindOccupants()
{
    ErrorCode status = file_.Resize(registers_);
    for (uint32_t i = 0; i < ranges_.GroupCount() && Ok(status); ++i) {
        const SRegisterGroup& group = ranges_.Group(i);
        if (group.count == 0 || group.space != RegisterSpace::Ordinary || places_[group.first] >= registers_)
            continue;
        // The registers of a group move together, unless one has to stay.
        bool comesAlong = false;
        // One live register is enough to take a movable group along. If only the second of two
        // registers at places 5 and 6 is alive, both count as moving, and place 5 goes on into
        // place 6.
        for (uint32_t reg = group.first; reg < group.End() && MayMove(group); ++reg)
            comesAlong |= IsAlive(reg);
        for (uint32_t reg = group.first; reg < group.End() && Ok(status); ++reg) {
            SPlace& place = file_[places_[reg]];
            // A live register of a group that may not move is put under moving as well. FindRuns
            // then marks its run as staying, which rules out each window that touches it.
            status = (comesAlong || IsAlive(reg) ? place.moving : place.others).PushBack(reg);
            place.goesOn |= comesAlong && reg + 1 < group.End();
        }
    }
    return status;
}

ErrorCode CValueMoves::FindRuns()
{
    ErrorCode status = ErrorCode::Success;
    for (uint32_t place = 0; place < registers_ && Ok(status); ++place) {
        if (file_[place].moving.Empty())
            continue;
        SRun run;
        run.first = place;
        // Follows the links from place to place. A group at 4 and 5 and another at 5 and 6 give
        // one run of three places from 4 on, because moving either group alone would tear apart
        // the registers that share place 5.
        while (file_[place].goesOn)
            ++place;
        run.count = place - run.first + 1;
        uint32_t known = CRegisterGroupSet::kNoGroup;
        ForEachRegister(run, [&](uint32_t reg, uint32_t) {
            const uint32_t index = ranges_.GroupOf(reg);
            // The registers of a group usually come one after another here, and its cost is to be
            // added once, not once per register.
            if (std::exchange(known, index) == index)
                return;
            const SRegisterGroup& group = ranges_.Group(index);
            run.cost += CostOf(group);
            run.stays |= !MayMove(group);
            run.isAligned |= group.alignment != RegisterAlignment::Any;
        });
        for (uint32_t i = 0; i < run.count; ++i)
            file_[run.first + i].run = runs_.Size();
        Merge(status, runs_.PushBack(std::move(run)));
    }
    return status;
}

// Finds the places that are free from the copies on. To find the copies takes long, so it comes last.
ErrorCode CValueMoves::FindTargets(SRun& run)
{
    run.hasTargets = true;
    ErrorCode status = run.targets.Resize(registers_);
    if (!Ok(status))
        return status;
    run.targets.SetAll();
    // A run with an aligned group may shift only by an even distance, so that each group in it
    // keeps its parity. The subtraction may wrap, which does no harm: from 4 to 3 gives the
    // highest 32-bit number, which is odd, so 3 is dropped.
    for (uint32_t place = 0; place < registers_; ++place)
        if (place + run.count > registers_ || (run.isAligned && (place - run.first) % 2 != 0))
            Merge(status, run.targets.ClearBit(place));
    // A cheap first pass with the latest position possible. FollowValues can only move firstCopy_
    // to an earlier one, so what is dropped here would be dropped below as well, and an empty
    // result saves the search.
    LeaveOutTaken(run, start_, status);
    if (run.targets.FindNext(0) >= registers_)
        return status;
    if (FollowValues(run, status))
        LeaveOutTaken(run, firstCopy_, status);
    else
        run.targets.ClearAll();
    return status;
}

// Drops the targets that are taken by values which are needed from a position on.
void CValueMoves::LeaveOutTaken(SRun& run, int32_t position, ErrorCode& status) const
{
    for (uint32_t place = 0; place < registers_; ++place)
        ForEachRegister(run, [&](uint32_t reg, uint32_t offset) {
            // A value that ends before the position has left its place by the time the new
            // registers are written, so it doesn't count, even if it once lay there.
            const auto isInTheWay = [&](uint32_t other) {
                return ranges_.LastOf(other) >= position && ranges_.Interferes(reg, other);
            };
            const SPlace& taken = file_[place];
            // Each register rules out the beginning that would put it on this place. For a run of
            // two and a taken place 9, offset 0 drops target 9 and offset 1 drops target 8. Places
            // with moving values are dropped whatever their registers, so a run never lands on its
            // own old places or on those of another run.
            if (place >= offset && run.targets.Test(place - offset) &&
                (!taken.moving.Empty() || std::ranges::any_of(taken.others, isInTheWay)))
                Merge(status, run.targets.ClearBit(place - offset));
        });
}

// --- Where the values go on

template <class Visit>
void CValueMoves::ForEachRegister(const SRun& run, Visit visit) const
{
    for (uint32_t i = 0; i < run.count; ++i)
        for (const uint32_t reg : file_[run.first + i].moving)
            visit(reg, i);
}

bool CValueMoves::Arrives(const SRun& run, const CBasicBlock& block) const
{
    bool arrives = false;
    ForEachRegister(run, [&](uint32_t reg, uint32_t) { arrives |= block.registers.liveIn.TestBit(reg); });
    return arrives;
}

// Channels that wait elsewhere may have copied their values already, so a copy must leave these alone. For
// some registers it is not known which part belongs to which channels.
bool CValueMoves::MayCopyAt(const SRun& run, const CBasicBlock& block) const
{
    // Where channels wait at more places than this, a register counts as used, which is nearly always true.
    constexpr uint32_t kMostPlaces = 64;
    const auto isUsedElsewhere = [&block](uint32_t reg) {
        const SWaitingPlace* place = block.elsewhere;
        // The walk stops at a place that needs the register or at one with too high a count. Both
        // leave a place that isn't null, and so both count as used.
        while (place && place->count <= kMostPlaces && !place->block->registers.liveIn.TestBit(reg))
            place = place->others;
        return place != nullptr;
    };
    bool mayCopy = true;
    ForEachRegister(run, [&](uint32_t reg, uint32_t) {
        mayCopy &= !footprints_ || footprints_->QuarterOf(reg) || !isUsedElsewhere(reg);
    });
    return mayCopy;
}

// Behind the copy in front of the writer, all blocks find the values in their new registers. So the other
// predecessors of these blocks copy them, too. False when there would be no copy at all.
bool CValueMoves::FollowValues(const SRun& run, ErrorCode& status)
{
    arriving_.ClearAll();
    copies_.Clear();
    firstCopy_ = start_;
    Array<CBasicBlock*> blocks; // whose neighbours are still to be visited
    const auto add = [&](CBasicBlock& block) {
        if (arriving_.Test(block.number))
            return;
        Merge(status, arriving_.Set(block.number));
        Merge(status, blocks.PushBack(&block));
    };
    const auto addSuccessors = [&](const CBasicBlock& block) {
        for (CBasicBlock* successor : block.successors)
            if (Arrives(run, *successor))
                add(*successor);
    };
    // If no copy may stand in front of the writer, the block itself has to find the values in
    // their new registers, which pushes the copies up into its predecessors.
    if (MayCopyAt(run, *block_))
        addSuccessors(*block_);
    else
        add(*block_);
    // The list grows while it is walked, until no block adds another. Each block enters once, as
    // arriving_ remembers it.
    for (uint32_t i = 0; i < blocks.Size() && Ok(status); ++i) {
        const CBasicBlock& block = *blocks[i];
        addSuccessors(block);
        if (!Arrives(run, block))
            continue;
        // A predecessor that can't hold a copy has to receive the new registers itself, so the
        // search goes on above it.
        for (CBasicBlock* predecessor : block.predecessors)
            if (IsBareLoopEnd(*predecessor) || !MayCopyAt(run, *predecessor))
                add(*predecessor);
    }

    CDynamicBitSet copying; // blocks, by number
    const auto copyIn = [&](CBasicBlock& block, CIRInstruction* place) {
        if (arriving_.Test(block.number) || copying.Test(block.number))
            return;
        Merge(status, copying.Set(block.number));
        Merge(status, copies_.PushBack({&block, place}));
    };
    // Comes before the loop so that this block, when it turns up as a predecessor, doesn't get a
    // second copy at its end. If it is among the arriving blocks, it gets none.
    copyIn(*block_, writer_);
    for (const CBasicBlock* block : blocks) {
        if (const CIRInstruction* first = block->Instructions().First())
            firstCopy_ = std::min(firstCopy_, PositionOf(*first));
        for (uint32_t i = 0; i < block->predecessors.Size() && Arrives(run, *block); ++i) {
            CBasicBlock& predecessor = *block->predecessors[i];
            copyIn(predecessor, predecessor.FindEndPlace());
            if (const CIRInstruction* last = predecessor.Instructions().Last())
                firstCopy_ = std::min(firstCopy_, PositionOf(*last));
        }
    }
    return Ok(status) && !copies_.Empty();
}

// --- Choosing and moving

uint32_t CValueMoves::CostOfWindow(const SRegisterGroup& group, uint32_t start) const
{
    uint32_t cost = 0, last = kNone;
    for (uint32_t i = 0; i < group.count; ++i) {
        const SPlace& place = file_[start + i];
        const auto isInTheWay = [&](uint32_t other) { return ranges_.Interferes(group.first + i, other); };
        if ((place.run != kNone && runs_[place.run].stays) || std::ranges::any_of(place.others, isInTheWay))
            return kNever;
        // The places of a run lie side by side, so comparing with the previous place is enough to
        // count each run once, however much of the window it covers.
        if (place.run != kNone && place.run != last)
            cost += runs_[place.run].cost;
        last = place.run;
    }
    return cost;
}

// Finds new places for the runs in the window: outside of it, and apart from one another.
bool CValueMoves::FindMoves(const SRegisterGroup& group, uint32_t start, Array<SMove>& moves,
                            ErrorCode& status)
{
    moves.Clear();
    for (uint32_t i = start; i < start + group.count; ++i) {
        const uint32_t index = file_[i].run;
        if (index == kNone || (!moves.Empty() && moves.Back().run == index))
            continue;
        SRun& run = runs_[index];
        if (!run.hasTargets)
            Merge(status, FindTargets(run));
        if (!Ok(status))
            return false;
        // Two ranges overlap if each begins before the other ends. With a window of four places
        // from 8 on, a run of two meets it at 7 but not at 6.
        const auto meets = [&](uint32_t place, uint32_t first, uint32_t count) {
            return place < first + count && first < place + run.count;
        };
        const auto isTaken = [&](uint32_t place) {
            return meets(place, start, group.count) || std::ranges::any_of(moves, [&](const SMove& move) {
                       return meets(place, move.place, runs_[move.run].count);
                   });
        };
        // Takes the lowest target that is still free. Earlier choices are not revised, so a single
        // run without a place gives up the whole window.
        uint32_t place = run.targets.FindNext(0);
        while (place < registers_ && isTaken(place))
            place = run.targets.FindNext(place + 1);
        if (place >= registers_)
            return false;
        Merge(status, moves.PushBack({index, place}));
    }
    return true;
}

ErrorCode CValueMoves::Apply(const Array<SMove>& moves, Array<uint32_t>& newPlaces)
{
    ErrorCode status = ErrorCode::Success;
    for (const SMove& move : moves) {
        const SRun& run = runs_[move.run];
        const uint32_t first = program_.NewRegister(run.count);
        for (uint32_t i = 0; i < run.count; ++i)
            Merge(status, newPlaces.SetAt(first + i, move.place + i + 1));
        // Has to run again for each move, because FindTargets left behind the blocks and copies of
        // whichever run it looked at last.
        if (!FollowValues(run, status))
            return status;
        Rename(run, first);
        for (const SCopyPlace& copy : copies_)
            Merge(status, CopyValues(run, first, copy));
    }
    program_.context->allocated = program_.context->registers.Bound();
    return status;
}

void CValueMoves::Rename(const SRun& run, uint32_t to)
{
    const auto rename = [&](SIROperand& operand) {
        // A place below the run wraps to a huge number, so the one comparison below rejects places
        // on both sides of it. Registers that share the place without moving are told apart by the
        // search in moving.
        const uint32_t place = places_.Get(operand.reg) - run.first;
        if (place < run.count && file_[run.first + place].moving.Contains(operand.reg))
            operand.reg = to + place;
    };
    for (CBasicBlock& block : program_.functions[0]->flowGraph->Blocks()) {
        // Arriving blocks are renamed from their first instruction on. The writer's block, if it
        // isn't one of them, is renamed only behind the writer, since the copies stand in front of
        // it.
        CIRInstruction* ir = arriving_.Test(block.number) ? block.Instructions().First()
                             : &block == block_           ? writer_->next
                                                          : nullptr;
        for (; ir; ir = ir->next)
            ForEachRegisterOperand(*ir, rename);
    }
}

// Registers that share a place have the same value.
ErrorCode CValueMoves::CopyValues(const SRun& run, uint32_t to, const SCopyPlace& at)
{
    // In front of the writer, a register is needed if it is alive there; at the end of a block, if
    // a successor that expects the new registers takes it in.
    const auto isNeeded = [&](uint32_t reg) {
        if (at.instruction == writer_)
            return IsAlive(reg);
        return std::ranges::any_of(at.block->successors, [&](const CBasicBlock* successor) {
            return arriving_.Test(successor->number) && successor->registers.liveIn.TestBit(reg);
        });
    };
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < run.count; ++i) {
        const Array<uint32_t>& sharing = file_[run.first + i].moving;
        // One needed register is enough for all that share the place. If none is needed, the place
        // gets no copy here, as with the dead half of a group that only came along.
        const uint32_t* const reg = std::ranges::find_if(sharing, isNeeded);
        if (reg != sharing.end())
            Merge(status, CopyRegister(program_, *at.block, at.instruction, to + i, *reg,
                                       footprints_ ? footprints_->QuarterOf(*reg) : std::nullopt));
    }
    return status;
}

} // namespace OXA
