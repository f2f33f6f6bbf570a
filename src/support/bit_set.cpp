/*
 * Grows, searches and combines a bit set that keeps up to 64 bits inside the object and more in a
 * heap array, both in the same storage. The size alone says which of the two is live, so Resize
 * moves the words first and changes the size last. All growth goes through Resize. CountSet and
 * FindNext take whole words without masking the end, which works because Resize and SetAll finish
 * with ClearPastSize.
 */
#include "support/bit_set.h"

#include "support/heap.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace OXA {

CDynamicBitSet::~CDynamicBitSet()
{
    if (!IsInline())
        FreeBytes(words_);
}

uint32_t CDynamicBitSet::FindNext(uint32_t bit) const
{
    if (bit >= size_)
        return size_;
    const uint64_t* words = Words();
    uint32_t word = bit / kWordBits;
    // Drops the bits below the start: for bit 70 that is word 1 without its lowest 6 bits.
    uint64_t rest = words[word] & (~uint64_t{0} << (bit % kWordBits));
    while (rest == 0) {
        if (++word == WordsFor(size_))
            return size_;
        rest = words[word];
    }
    return word * kWordBits + std::countr_zero(rest);
}

uint32_t CDynamicBitSet::CountSet() const
{
    uint32_t count = 0;
    for (uint32_t word = 0; word < WordsFor(size_); ++word)
        count += std::popcount(Words()[word]);
    return count;
}

ErrorCode CDynamicBitSet::Set(uint32_t bit)
{
    // For UINT32_MAX, bit + 1 would wrap to 0 and empty the set, so that bit fails like a lack of
    // memory.
    if (bit >= size_ && (bit == UINT32_MAX || !Ok(Resize(bit + 1))))
        return ErrorCode::OutOfMemory;
    Words()[bit / kWordBits] |= uint64_t{1} << (bit % kWordBits);
    return ErrorCode::Success;
}

ErrorCode CDynamicBitSet::ClearBit(uint32_t bit)
{
    if (bit >= size_)
        return bit == UINT32_MAX ? ErrorCode::OutOfMemory : Resize(bit + 1);
    Words()[bit / kWordBits] &= ~(uint64_t{1} << (bit % kWordBits));
    return ErrorCode::Success;
}

ErrorCode CDynamicBitSet::Resize(uint32_t size)
{
    // An empty set counts as one word, its inline one: going from 0 to 64 bits allocates nothing,
    // going to 65 takes two words.
    const uint32_t oldWords = std::max(1u, WordsFor(size_));
    const uint32_t newWords = std::max(1u, WordsFor(size));
    if (newWords != oldWords) {
        uint64_t first = 0;
        uint64_t* target = &first;
        // A single word is gathered in `first`, since writing inline_ here would overwrite the
        // pointer that is still to be copied from and freed.
        if (newWords > 1 &&
            !(target = static_cast<uint64_t*>(AllocateZeroedBytes(newWords * sizeof(uint64_t)))))
            return ErrorCode::OutOfMemory;
        std::copy_n(Words(), std::min(oldWords, newWords), target);
        if (!IsInline())
            FreeBytes(words_);
        if (newWords > 1)
            words_ = target;
        else
            inline_ = first;
    }
    size_ = size;
    // Shrinking from 10 bits to 3 keeps the word, so bits 3 to 9 have to go or they would be set
    // again after the next growth.
    ClearPastSize();
    return ErrorCode::Success;
}

ErrorCode CDynamicBitSet::UnionWith(const CDynamicBitSet& other, bool& added)
{
    if (other.size_ > size_)
        if (const ErrorCode status = Resize(other.size_); !Ok(status))
            return status;
    for (uint32_t i = 0; i < WordsFor(other.size_); ++i) {
        added |= (other.Words()[i] & ~Words()[i]) != 0;
        Words()[i] |= other.Words()[i];
    }
    return ErrorCode::Success;
}

ErrorCode CDynamicBitSet::CopyFrom(const CDynamicBitSet& other)
{
    if (!Ok(Resize(other.size_)))
        return ErrorCode::OutOfMemory;
    std::copy_n(other.Words(), WordsFor(size_), Words());
    return ErrorCode::Success;
}

void CDynamicBitSet::SetAll()
{
    std::fill_n(Words(), WordsFor(size_), ~uint64_t{0});
    ClearPastSize();
}

void CDynamicBitSet::ClearAll() { std::fill_n(Words(), WordsFor(size_), 0); }

void CDynamicBitSet::Swap(CDynamicBitSet& other) noexcept
{
    std::swap(inline_, other.inline_); // or the pointer in its place
    std::swap(size_, other.size_);
}

void CDynamicBitSet::ClearPastSize()
{
    if (size_ == 0)
        inline_ = 0;
    else if (size_ % kWordBits)
        Words()[size_ / kWordBits] &= (uint64_t{1} << (size_ % kWordBits)) - 1;
}

} // namespace OXA
