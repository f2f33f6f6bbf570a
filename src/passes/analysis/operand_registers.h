// Which registers the operands of a program stand for.
#pragma once

#include "ir/operand.h"
#include "support/word_set.h"

namespace OXA {

struct SOperandRegisters
{
    uint32_t count = 0; // above every number in use
    // Allocators number the registers one by one, so that an operand names as many as it spans. Until then
    // one number stands for the whole value.
    bool countsSingly = false;

    // From the operand's first one on.
    uint32_t CountOf(const SIROperand& operand) const
    {
        return countsSingly ? operand.span : operand.IsRegister();
    }
    void Add(CTreeBitSet& set, const SIROperand& operand) const
    {
        for (uint32_t i = 0; i < CountOf(operand); ++i)
            set.SetBit(operand.reg + i);
    }
    void Add(WorkingSet& set, const SIROperand& operand) const { set.SetRun(operand.reg, CountOf(operand)); }
    void Remove(WorkingSet& set, const SIROperand& operand) const
    {
        set.ClearRun(operand.reg, CountOf(operand));
    }
    bool Meets(const WorkingSet& set, const SIROperand& operand) const
    {
        return set.MeetsRun(operand.reg, CountOf(operand));
    }

    // An empty set with room for all.
    void Reset(CTreeBitSet& set) const
    {
        set.ClearAll();
        set.Resize(count);
    }
};

// Adds registers to a set. Whether there were new ones among them.
inline bool Grow(CTreeBitSet& set, const CTreeBitSet& more)
{
    for (const uint32_t reg : more) {
        if (!set.TestBit(reg)) {
            set.UnionWith(more);
            return true;
        }
    }
    return false;
}
inline bool Grow(CTreeBitSet& set, const WorkingSet& more)
{
    bool isNew = false;
    more.ForEachWord([&](const SetWord& word) {
        for (uint64_t bits = word.bits; bits != 0; bits &= bits - 1)
            isNew |= !set.TestAndSet(word.index * 64 + static_cast<uint32_t>(std::countr_zero(bits)));
    });
    return isNew;
}

} // namespace OXA
