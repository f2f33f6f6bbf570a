/*
 * Frees a run of neighbouring registers for a group by copying the values that lie there to other
 * registers before the group is written. MakeRoom first looks for the writer, which sets start_,
 * block_ and writer_. From these come the registers that must stay (needed_) and then the state of
 * each place at that moment (file_). The search for the cheapest window that can be cleared reads
 * this snapshot, and the program is left alone until Apply inserts the copies and renames the
 * later uses.
 */
#include "passes/regalloc/value_moves.h"

#include "ir/program/translation_context.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/input_moves.h"
#include "passes/regalloc/register_places.h"
#include "passes/regalloc/spill_costs.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kNever = std::numeric_limits<uint32_t>::max();

} // namespace

bool CValueMoves::MakeRoom(const SRegisterGroup& group, Array<uint32_t>& newPlaces, ErrorCode& status)
{
    writer_ = FindWriter(group);
    if (!writer_)
        return false;
    // Must come before FindOccupants, which asks MayMove, and that tests these registers.
    Merge(status, FindNeeded());
    Merge(status, FindOccupants());
    uint32_t cheapest = kNever;
    Array<SMove> best, moves;
    for (uint32_t start = FirstStart(group); start + group.count <= registers_ && Ok(status);
         start += Stride(group)) {
        const uint32_t cost = CostOfWindow(group, start);
        // The strict comparison also drops windows that can't be cleared, as kNever is never below
        // cheapest. Of equal costs, the earlier window stays.
        if (cost >= cheapest || !FindMoves(group, start, moves, status))
            continue;
        cheapest = cost;
        best.Swap(moves);
    }
    // A window without occupants costs 0 and leaves best empty, too: there is nothing to move
    // then.
    if (!Ok(status) || best.Empty())
        return false;
    Merge(status, Apply(best, newPlaces));
    return Ok(status);
}

// Null when the group begins with values that come from elsewhere.
CIRInstruction* CValueMoves::FindWriter(const SRegisterGroup& group)
{
    start_ = std::numeric_limits<int32_t>::max();
    for (uint32_t reg = group.first; reg < group.End(); ++reg)
        start_ = std::min(start_, ranges_.FirstOf(reg));
    CIRInstruction* writer = nullptr;
    for (CBasicBlock& block : program_.functions[0]->flowGraph->Blocks())
        for (CIRInstruction& ir : block.Instructions()) {
            // Negated positions grow along the program, as those of the ranges do. The break
            // leaves just this block, but later blocks stop at their first instruction, so that
            // the last one at or before start_ remains.
            if (-static_cast<int32_t>(ir.position) > start_)
                break;
            block_ = &block;
            writer = &ir;
        }
    const auto writes = [&](const SIRDestination& destination) {
        // Compares addresses, so the group must be the element of ranges_ itself and not a copy.
        return destination.IsRegister() && &ranges_.Group(ranges_.GroupOf(destination.reg)) == &group;
    };
    return writer && std::ranges::any_of(writer->Destinations(), writes) ? writer : nullptr;
}

ErrorCode CValueMoves::FindNeeded()
{
    ErrorCode status = needed_.Resize(ranges_.registerCount);
    // A need for one register holds for its whole class.
    const auto need = [&](uint32_t reg) { Merge(status, needed_.Set(ranges_.classes.Find(reg))); };
    // Apply renames no further than the end of the block, so a value that is read beyond it has to
    // keep its register.
    for (const uint32_t reg : block_->registers.liveOut)
        need(reg);
    for (const uint32_t reg : block_->registers.usedElsewhere)
        need(reg);
    const auto needAll = [&](const SIROperand& operand) {
        for (uint32_t part = 0; part < operand.span && operand.IsRegister(); ++part)
            need(operand.reg + part);
    };
    // Renaming begins behind the writer, which goes on using the old registers.
    ForEachRegisterOperand(*writer_, needAll);
    ForEachBlock(program_, [&](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            std::ranges::for_each(FindFixedSources(ir), needAll);
    });
    return status;
}

ErrorCode CValueMoves::FindOccupants()
{
    const ErrorCode status = file_.Resize(registers_);
    for (uint32_t i = 0; i < ranges_.GroupCount() && Ok(status); ++i) {
        const SRegisterGroup& group = ranges_.Group(i);
        if (group.count == 0 || group.space != RegisterSpace::Ordinary)
            continue;
        const bool mayMove = MayMove(group);
        for (uint32_t reg = group.first; reg < group.End(); ++reg) {
            // A value that ends right at the writer still counts as an occupant.
            if (places_[reg] >= registers_ || ranges_.LastOf(reg) < start_)
                continue;
            SPlace& place = file_[places_[reg]];
            // Not there yet: the place can be used until the earliest of these values begins.
            if (ranges_.FirstOf(reg) > start_) {
                place.reserved = std::min(place.reserved, ranges_.FirstOf(reg));
                continue;
            }
            // Two that share a register would have to move together.
            place.stays |= !mayMove || place.occupant;
            place.occupant = &group;
        }
    }
    return status;
}

bool CValueMoves::MayMove(const SRegisterGroup& group) const
{
    constexpr uint32_t kMostRegisters = 2;
    const uint32_t index = ranges_.GroupOf(group.first);
    if (group.count > kMostRegisters || group.first < program_.context->registers.base ||
        index == ranges_.pending[0] || index == ranges_.pending[1])
        return false;
    for (uint32_t reg = group.first; reg < group.End(); ++reg)
        if (needed_.Test(reg))
            return false;
    return true;
}

// Values of other blocks are likely to be needed for longer.
uint32_t CValueMoves::CostOf(const SRegisterGroup& group) const
{
    constexpr uint32_t kFromElsewhere = 4;
    const int32_t blockStart = -static_cast<int32_t>(block_->Instructions().First()->position);
    // A pair that began before this block costs 8, one that began in it 2.
    return group.count * (ranges_.FirstOf(group.first) < blockStart ? kFromElsewhere : 1);
}

uint32_t CValueMoves::CostOfWindow(const SRegisterGroup& group, uint32_t start) const
{
    uint32_t cost = 0;
    const SRegisterGroup* last = nullptr;
    for (uint32_t i = 0; i < group.count; ++i) {
        const SPlace& place = file_[start + i];
        // With a last use at 40, a value that begins at 40 already rules the window out.
        if (place.stays || place.reserved <= ranges_.LastOf(group.first + i))
            return kNever;
        // A pair with both registers in the window counts once. One that only reaches into it
        // counts in full, since groups move as a whole.
        if (place.occupant && place.occupant != last)
            cost += CostOf(*place.occupant);
        last = place.occupant;
    }
    return cost;
}

bool CValueMoves::FindMoves(const SRegisterGroup& group, uint32_t start, Array<SMove>& moves,
                            ErrorCode& status) const
{
    moves.Clear();
    const uint32_t end = start + group.count;
    for (uint32_t i = start; i < end; ++i) {
        const SRegisterGroup* const occupant = file_[i].occupant;
        if (!occupant || (!moves.Empty() && moves.Back().group == occupant))
            continue;
        // Takes the first place that fits, and the choices before it stand. One occupant without a
        // place rules out the window.
        const uint32_t place = FindPlace(*occupant, start, end, moves);
        if (place == registers_)
            return false;
        Merge(status, moves.PushBack({occupant, place}));
    }
    return true;
}

// Outside of the window, and where none of the others goes.
uint32_t CValueMoves::FindPlace(const SRegisterGroup& group, uint32_t start, uint32_t end,
                                const Array<SMove>& moves) const
{
    // The last test is a range check by unsigned wrapping: for a pair that goes to 6, places 6 and
    // 7 give 0 and 1, while 5 wraps to a huge number.
    const auto isFree = [&](uint32_t place, uint32_t reg) {
        return (place < start || place >= end) && !file_[place].occupant &&
               file_[place].reserved > ranges_.LastOf(reg) &&
               std::ranges::none_of(
                   moves, [place](const SMove& move) { return place - move.place < move.group->count; });
    };
    for (uint32_t place = FirstStart(group); place + group.count <= registers_; place += Stride(group)) {
        uint32_t i = 0;
        while (i < group.count && isFree(place + i, group.first + i))
            ++i;
        if (i == group.count)
            return place;
    }
    return registers_;
}

ErrorCode CValueMoves::Apply(const Array<SMove>& moves, Array<uint32_t>& newPlaces)
{
    ErrorCode status = ErrorCode::Success;
    for (const SMove& move : moves) {
        const SRegisterGroup& group = *move.group;
        const uint32_t first = program_.NewRegister(group.count);
        // The end of the block is far enough, since MayMove refuses values that are needed
        // elsewhere.
        for (CIRInstruction* ir = writer_->next; ir; ir = ir->next)
            ForEachRegisterOperand(*ir, [&](SIROperand& operand) {
                // If the pair 100, 101 becomes 340, 341, then 101 - 100 is below 2 and 101 + 240
                // gives 341. Registers below 100 wrap and stay as they are.
                if (operand.reg - group.first < group.count)
                    operand.reg += first - group.first;
            });
        for (uint32_t i = 0; i < group.count; ++i) {
            Merge(status, CopyRegister(program_, *block_, writer_, first + i, group.first + i));
            // For a pair that moves to place 6, the entries are 7 and 8.
            Merge(status, newPlaces.SetAt(first + i, move.place + i + 1));
        }
    }
    // Read after the loop, so that the bound takes in the new registers.
    program_.context->allocated = program_.context->registers.Bound();
    return status;
}

} // namespace OXA
