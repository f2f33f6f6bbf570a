// Registers that channels elsewhere still need while a block runs.
#pragma once

#include "ir/graph/basic_block.h"
#include "support/sparse_set.h"

namespace OXA {

// Keeps the registers of one block, and moves on to the next. Neighbouring blocks mostly share their waiting
// places: only those that one of the two lacks are visited.
class CWaitingRegisters
{
public:
    // Callers give each register a number below this limit. Several registers may share a number.
    ErrorCode Initialize(uint32_t numbers) { return placeCounts_.Resize(numbers); }

    // Calls begin(number) for registers that are needed from this block on, and end(number) for those that no
    // longer are. A number may end and begin again.
    template <class NumberOf, class Begin, class End>
    ErrorCode MoveTo(const SWaitingPlace* places, NumberOf numberOf, Begin begin, End end)
    {
        // Blocks without waiting places often stand between others with thousands, which are kept meanwhile.
        if (!places) {
            if (!isPaused_)
                std::ranges::for_each(needed_, end);
            isPaused_ = true;
            return ErrorCode::Success;
        }
        ErrorCode status = ErrorCode::Success;
        const auto add = [&](uint32_t reg) {
            const uint32_t number = numberOf(reg);
            if (placeCounts_[number]++ != 0)
                return;
            Merge(status, needed_.Insert(number));
            if (!isPaused_)
                begin(number);
        };
        const auto remove = [&](uint32_t reg) {
            const uint32_t number = numberOf(reg);
            if (--placeCounts_[number] != 0)
                return;
            needed_.Remove(number);
            if (!isPaused_)
                end(number);
        };
        const SWaitingPlace* added = places;
        while (places_ != added) {
            // One place mostly needs nearly the same as the one that it follows.
            const uint32_t before = places_ ? places_->count : 0;
            const uint32_t now = added ? added->count : 0;
            const WordSet none;
            const WordSet& old = before >= now ? places_->block->registers.liveIn : none;
            const WordSet& next = now >= before ? added->block->registers.liveIn : none;
            next.ForEachBeside(old, add);
            old.ForEachBeside(next, remove);
            if (now >= before)
                added = added->others;
            if (before >= now)
                places_ = places_->others;
        }
        places_ = places;
        if (isPaused_)
            std::ranges::for_each(needed_, begin);
        isPaused_ = false;
        return status;
    }
    template <class NumberOf>
    ErrorCode MoveTo(const SWaitingPlace* places, NumberOf numberOf)
    {
        constexpr auto ignore = [](uint32_t) {};
        return MoveTo(places, numberOf, ignore, ignore);
    }

    bool Contains(uint32_t number) const { return !isPaused_ && needed_.Contains(number); }
    uint32_t Count() const { return isPaused_ ? 0 : needed_.Size(); }

private:
    const SWaitingPlace* places_ = nullptr; // of the last block that had some
    bool isPaused_ = true;                  // the block at hand has none
    Array<uint32_t> placeCounts_;           // by number: how many places need it
    CSparseSet needed_;                     // numbers that some place needs
};

} // namespace OXA
