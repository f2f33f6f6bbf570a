// Sets of registers for the dataflow analyses: thousands of numbers, mostly all or none of a range.
#pragma once

#include "support/object_pool.h"
#include "support/set_word.h"

#include <algorithm>
#include <bit>
#include <cstdint>

namespace OXA {

// A tree of 64-bit words in which a uniform subtree takes no memory. Its nodes come from the pool
// of the compile. An operation that gets no node leaves out what it can't store; the pool's
// Status tells whether that ever happened, and an analysis ends by asking it.
class CTreeBitSet
{
public:
    explicit CTreeBitSet(CObjectAllocator& pool, uint32_t size = 0) : pool_(&pool) { Resize(size); }
    CTreeBitSet(const CTreeBitSet&) = delete;
    CTreeBitSet& operator=(const CTreeBitSet&) = delete;
    ~CTreeBitSet() { Replace(root_, depth_, 0); }

    uint32_t Size() const { return size_; }
    // Bits that appear are clear.
    void Resize(uint32_t size);

    bool TestBit(uint32_t bit) const;
    // These grow the set where needed. The last one returns what the bit was before.
    void SetBit(uint32_t bit) { Exchange(bit, true); }
    void ClearBit(uint32_t bit) { Exchange(bit, false); }
    bool TestAndSet(uint32_t bit) { return Exchange(bit, true); }

    // Bits from..to-1, as far as they lie in the set.
    void SetRange(uint32_t from, uint32_t to);
    void ClearRange(uint32_t from, uint32_t to);
    void ClearAll() { Replace(root_, depth_, 0); }

    // A set smaller than the other one first grows to its size.
    void UnionWith(const CTreeBitSet& other);
    void IntersectWith(const CTreeBitSet& other);
    void SubtractWith(const CTreeBitSet& other);
    void CopyFrom(const CTreeBitSet& other);
    void Swap(CTreeBitSet& other) noexcept;

    // Whether both have the same size and bits.
    bool operator==(const CTreeBitSet& other) const;

    // The first set bit from here on, or the size when there is none.
    uint32_t FindNextSetIndex(uint32_t from) const;

    // Calls visit for every set bit from here on. Faster than the iterator, but the set must stay as it is.
    template <class Visit>
    void ForEachFrom(uint32_t from, Visit visit) const
    {
        for (uint32_t bit = FindNextSetIndex(from); bit < size_; bit = FindNextSetIndex((bit | 63) + 1))
            for (uint64_t word = WordOf(bit) >> (bit % 64) << (bit % 64); word != 0; word &= word - 1)
                if (const uint32_t found = (bit & ~63u) + static_cast<uint32_t>(std::countr_zero(word));
                    found < size_)
                    visit(found);
    }

    // The words that have members, in their order.
    template <class Visit>
    void ForEachWord(Visit visit) const
    {
        for (uint32_t bit = FindNextSetIndex(0); bit < size_; bit = FindNextSetIndex((bit | 63) + 1)) {
            const uint32_t past = std::max(size_, bit | 63) - size_; // whose bits may be any
            visit(SetWord{bit / 64, WordOf(bit) << past >> past});
        }
    }

    // Visits the set bits in ascending order; the set may change meanwhile.
    class Iterator
    {
    public:
        uint32_t operator*() const { return bit_; }
        Iterator& operator++()
        {
            bit_ = set_->FindNextSetIndex(bit_ + 1);
            return *this;
        }
        bool operator==(const Iterator& other) const { return bit_ == other.bit_; }

    private:
        friend CTreeBitSet;
        Iterator(const CTreeBitSet* set, uint32_t bit) : set_(set), bit_(bit) {}
        const CTreeBitSet* set_;
        uint32_t bit_;
    };
    Iterator begin() const { return {this, FindNextSetIndex(0)}; }
    Iterator end() const { return {this, size_}; }

private:
    // At level 0 a word of bits. Above, a node, or the same value as a word without any or with all
    // bits where the whole subtree is so.
    using Slot = uint64_t;
    struct Node;

    static Node& NodeOf(Slot slot) { return *reinterpret_cast<Node*>(slot); }

    uint64_t WordOf(uint32_t bit) const;
    static Slot Child(Slot slot, uint32_t index);
    static bool Equal(Slot a, Slot b, uint32_t level);

    bool Exchange(uint32_t bit, bool value);
    bool Expand(Slot& slot);
    void Replace(Slot& slot, uint32_t level, Slot replacement);
    void CollapseUniform(Slot& slot);
    void Fill(Slot& slot, uint32_t level, uint64_t start, uint64_t from, uint64_t to, Slot uniform);
    template <class Operation>
    void Combine(Slot& slot, uint32_t level, Slot other, uint32_t otherLevel, Operation operation);
    template <class Operation>
    void CombineWith(const CTreeBitSet& other, Operation operation);

    CObjectAllocator* pool_;
    Slot root_ = 0;
    uint32_t size_ = 0;
    uint32_t depth_ = 0; // levels above the words
};

} // namespace OXA
