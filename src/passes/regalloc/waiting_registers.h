// Registers that channels elsewhere still need while a block runs.
#pragma once

#include "ir/graph/basic_block.h"

namespace OXA {

// Goes from block to block. Neighbours mostly have the same constructs around them, so that only the places
// are visited that one of both lacks.
class CWaitingRegisters
{
public:
    // Callers know registers by numbers below this one. Several may have the same.
    ErrorCode Initialize(uint32_t numbers) { return needs_.Resize(numbers); }

    // Tells the numbers that are needed from this block on, with a register, and those that no longer are.
    // One may end and begin again.
    template <class NumberOf, class Begin, class End>
    void MoveTo(const SWaitingPlace* places, NumberOf numberOf, Begin begin, End end)
    {
        const SWaitingPlace* added = places;
        while (places_ != added) {
            if (added && (!places_ || added->count >= places_->count)) {
                for (const uint32_t reg : added->block->registers.liveIn)
                    if (needs_[numberOf(reg)]++ == 0)
                        begin(numberOf(reg), reg);
                added = added->others;
            } else {
                for (const uint32_t reg : places_->block->registers.liveIn)
                    if (--needs_[numberOf(reg)] == 0)
                        end(numberOf(reg));
                places_ = places_->others;
            }
        }
        places_ = places;
    }

private:
    const SWaitingPlace* places_ = nullptr;
    Array<uint32_t> needs_; // places that need a register, by its number
};

} // namespace OXA
