// The edges of an interference graph: a row of bits for each register.
#pragma once

#include "support/arrays.h"
#include "support/tree_bit_set_array.h"

#include <bit>

namespace OXA {

// A plain square of bits is fastest. It grows with the square of the program, so long programs have trees.
class InterferenceRows
{
public:
    // No edges; whatever there was is gone.
    ErrorCode Reset(CObjectAllocator& pool, uint32_t registers);
    void Clear();

    bool Test(uint32_t reg, uint32_t other) const
    {
        return IsSquare() ? (Words(reg)[other / 64] >> (other % 64) & 1) != 0 : trees_[reg].TestBit(other);
    }
    // Whether the register has neighbours from a number up to below another.
    bool TestRange(uint32_t reg, uint32_t from, uint32_t to) const;
    void Add(uint32_t reg, uint32_t other)
    {
        if (IsSquare())
            Words(reg)[other / 64] |= uint64_t{1} << (other % 64);
        else
            trees_[reg].SetBit(other);
    }
    void Remove(uint32_t reg, uint32_t other)
    {
        if (IsSquare())
            Words(reg)[other / 64] &= ~(uint64_t{1} << (other % 64));
        else
            trees_[reg].ClearBit(other);
    }

    // Every register becomes a neighbour of those in its row.
    void CompletePairs();

    // The neighbours of one register become those of another.
    void Move(uint32_t from, uint32_t into);

    // Calls visit for every neighbour from a number on. The row must stay as it is meanwhile.
    template <class Visit>
    void ForEachFrom(uint32_t reg, uint32_t from, Visit visit) const
    {
        if (!IsSquare()) {
            trees_[reg].ForEachFrom(from, visit);
            return;
        }
        const uint64_t* words = Words(reg);
        uint64_t mask = ~uint64_t{0} << (from % 64);
        for (uint32_t i = from / 64; i < wordsPerRow_; ++i, mask = ~uint64_t{0})
            for (uint64_t word = words[i] & mask; word != 0; word &= word - 1)
                visit(i * 64 + static_cast<uint32_t>(std::countr_zero(word)));
    }

private:
    static constexpr uint32_t kMostInSquare = 8192; // 8 MB

    bool IsSquare() const { return trees_.Size() == 0; }
    uint64_t* Words(uint32_t reg) const { return square_.Data() + size_t{reg} * wordsPerRow_; }

    uint32_t registers_ = 0;
    uint32_t wordsPerRow_ = 0;
    Array<uint64_t> square_;
    CTreeBitSetArray trees_;
};

} // namespace OXA
