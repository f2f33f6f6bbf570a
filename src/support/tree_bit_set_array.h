// One set for each register or block.
#pragma once

#include "support/heap.h"
#include "support/status.h"
#include "support/tree_bit_set.h"

#include <cassert>
#include <new>

namespace OXA {

// The sets are built by hand in one raw block, and size_ counts those constructed. Their nodes lie
// in the pool, which has to outlive them.
class CTreeBitSetArray
{
public:
    CTreeBitSetArray() = default;
    CTreeBitSetArray(const CTreeBitSetArray&) = delete;
    CTreeBitSetArray& operator=(const CTreeBitSetArray&) = delete;
    ~CTreeBitSetArray() { Clear(); }

    // Empty sets; whatever the array held is gone.
    ErrorCode Reset(CObjectAllocator& pool, uint32_t sets, uint32_t bits)
    {
        Clear();
        if (sets == 0)
            return ErrorCode::Success;
        sets_ = static_cast<CTreeBitSet*>(AllocateBytes(sizeof(CTreeBitSet) * sets));
        if (!sets_)
            return ErrorCode::OutOfMemory;
        // An empty set takes no node whatever its size, so only the block itself can lack memory.
        while (size_ < sets)
            new (&sets_[size_++]) CTreeBitSet(pool, bits);
        return ErrorCode::Success;
    }
    void Clear()
    {
        // Each set returns its nodes before the block that holds it is freed.
        while (size_ > 0)
            sets_[--size_].~CTreeBitSet();
        FreeBytes(sets_);
        // Lets Clear run again, as the destructor does, without freeing the block twice.
        sets_ = nullptr;
    }

    uint32_t Size() const { return size_; }
    CTreeBitSet& operator[](uint32_t index) const
    {
        assert(index < size_);
        return sets_[index];
    }

private:
    CTreeBitSet* sets_ = nullptr;
    uint32_t size_ = 0;
};

} // namespace OXA
