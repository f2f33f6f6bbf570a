// Sets of bits that fit one word most of the time.
#pragma once

#include "support/status.h"

#include <cstdint>

namespace OXA {

// Up to 64 bits need no memory. Bits past the size are clear.
class CDynamicBitSet
{
public:
    CDynamicBitSet() = default;
    CDynamicBitSet(const CDynamicBitSet&) = delete;
    CDynamicBitSet(CDynamicBitSet&& other) noexcept { Swap(other); }
    CDynamicBitSet& operator=(const CDynamicBitSet&) = delete;
    CDynamicBitSet& operator=(CDynamicBitSet&& other) noexcept
    {
        CDynamicBitSet(static_cast<CDynamicBitSet&&>(other)).Swap(*this);
        return *this;
    }
    ~CDynamicBitSet();

    uint32_t Size() const { return size_; }
    bool Test(uint32_t bit) const
    {
        return bit < size_ && (Words()[bit / kWordBits] >> (bit % kWordBits) & 1) != 0;
    }
    // The first set bit from here on, or the size when there is none.
    uint32_t FindNext(uint32_t bit) const;
    uint32_t CountSet() const;

    // These grow the set where needed; a failed growth changes nothing.
    ErrorCode Set(uint32_t bit);
    ErrorCode ClearBit(uint32_t bit);
    ErrorCode Resize(uint32_t size);
    ErrorCode CopyFrom(const CDynamicBitSet& other);
    // `added` becomes true when a bit is new.
    ErrorCode UnionWith(const CDynamicBitSet& other, bool& added);

    void SetAll();
    void ClearAll();
    void Swap(CDynamicBitSet& other) noexcept;

private:
    static constexpr uint32_t kWordBits = 64;
    static uint32_t WordsFor(uint32_t bits) { return bits / kWordBits + (bits % kWordBits != 0); }

    bool IsInline() const { return size_ <= kWordBits; }
    uint64_t* Words() { return IsInline() ? &inline_ : words_; }
    const uint64_t* Words() const { return IsInline() ? &inline_ : words_; }
    void ClearPastSize();

    union {
        uint64_t inline_ = 0;
        uint64_t* words_;
    };
    uint32_t size_ = 0;
};

} // namespace OXA
