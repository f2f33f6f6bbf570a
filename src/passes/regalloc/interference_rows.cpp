#include "passes/regalloc/interference_rows.h"

#include <algorithm>
#include <utility>

namespace OXA {

ErrorCode InterferenceRows::Reset(CObjectAllocator& pool, uint32_t registers)
{
    registers_ = registers;
    trees_.Clear();
    square_.Clear();
    if (registers > kMostInSquare)
        return trees_.Reset(pool, registers, registers);
    wordsPerRow_ = (registers + 63) / 64;
    return square_.Resize(registers * wordsPerRow_);
}

void InterferenceRows::Clear()
{
    std::ranges::fill(square_, 0);
    for (uint32_t reg = 0; reg < trees_.Size(); ++reg)
        trees_[reg].ClearAll();
}

bool InterferenceRows::TestRange(uint32_t reg, uint32_t from, uint32_t to) const
{
    if (!IsSquare())
        return trees_[reg].FindNextSetIndex(from) < to;
    const uint64_t* words = Words(reg);
    uint64_t mask = ~uint64_t{0} << (from % 64);
    for (uint32_t i = from / 64; i < to / 64; ++i, mask = ~uint64_t{0})
        if ((words[i] & mask) != 0)
            return true;
    return to % 64 != 0 && (words[to / 64] & mask & ~(~uint64_t{0} << (to % 64))) != 0;
}

void InterferenceRows::CompletePairs()
{
    for (uint32_t reg = 0; reg < registers_; ++reg)
        ForEachFrom(reg, 0, [this, reg](uint32_t other) { Add(other, reg); });
}

void InterferenceRows::Move(uint32_t from, uint32_t into)
{
    ForEachFrom(from, 0, [this, from, into](uint32_t neighbour) {
        Remove(neighbour, from);
        Add(neighbour, into);
    });
    if (IsSquare()) {
        for (uint32_t i = 0; i < wordsPerRow_; ++i)
            Words(into)[i] |= std::exchange(Words(from)[i], 0);
    } else {
        trees_[into].UnionWith(trees_[from]);
        trees_[from].ClearAll();
    }
}

} // namespace OXA
