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

    template <class Visit>
    void ForEach(const SIROperand& operand, Visit visit) const
    {
        if (!operand.IsRegister())
            return;
        visit(operand.reg); // mostly the only one
        if (countsSingly)
            for (uint32_t i = 1; i < operand.span; ++i)
                visit(operand.reg + i);
    }
    template <class Set>
    void Add(Set& set, const SIROperand& operand) const
    {
        ForEach(operand, [&set](uint32_t reg) { set.SetBit(reg); });
    }
    template <class Set>
    void Remove(Set& set, const SIROperand& operand) const
    {
        ForEach(operand, [&set](uint32_t reg) { set.ClearBit(reg); });
    }
    template <class Set>
    bool Meets(const Set& set, const SIROperand& operand) const
    {
        bool found = false;
        ForEach(operand, [&](uint32_t reg) { found |= set.TestBit(reg); });
        return found;
    }

    // Empties a set, and makes room for all registers.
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
