// The memory of one compile: IR instructions, their operands and other small objects.
#pragma once

#include "support/ref_ptr.h"
#include "support/status.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace OXA {

// Slabs of memory for all the pools of a compile, aligned on their size: a block finds its pool at the start
// of its slab, so that no block has a header. The heap gets everything back at once.
class SlabSource
{
public:
    SlabSource() = default;
    ~SlabSource();
    SlabSource(const SlabSource&) = delete;
    SlabSource& operator=(const SlabSource&) = delete;

    // At most so many, one behind the other; none without memory.
    std::span<unsigned char> Take(size_t slabs) noexcept;

private:
    struct Region
    {
        Region* next;
        size_t slabs;
    };

    Region* regions_ = nullptr;
    unsigned char* untouched_ = nullptr;
    unsigned char* end_ = nullptr;
};

// Blocks of one size. The one released last is handed out next.
class SFixedBlockPool
{
public:
    SFixedBlockPool(SlabSource& slabs, size_t blockBytes) : slabs_(slabs), blockBytes_(blockBytes) {}
    SFixedBlockPool(const SFixedBlockPool&) = delete;
    SFixedBlockPool& operator=(const SFixedBlockPool&) = delete;

    void* Allocate() noexcept;
    void Release(void* block) noexcept;

private:
    struct Released
    {
        Released* next;
    };

    bool AddSlab() noexcept;

    SlabSource& slabs_;
    const size_t blockBytes_;
    Released* released_ = nullptr;
    unsigned char* untouched_ = nullptr;
    unsigned char* end_ = nullptr;
    std::span<unsigned char> run_; // slabs to use next
    size_t slabsInRun_ = 1;
};

// Serves one compile, on its thread, and outlives all objects made from it. What wasn't freed by then goes
// with it.
class CObjectAllocator
{
public:
    CObjectAllocator();
    ~CObjectAllocator();
    CObjectAllocator(const CObjectAllocator&) = delete;
    CObjectAllocator& operator=(const CObjectAllocator&) = delete;

    // Aligned on 8 bytes and not cleared; null without memory.
    void* Allocate(size_t bytes) noexcept;
    // Finds the pool of the block by itself.
    static void Free(void* block) noexcept;

    // OutOfMemory for good once a request failed. Steps that can't report it themselves (sets of
    // registers, for one) rely on whoever runs them to ask here at the end.
    ErrorCode Status() const { return status_; }

private:
    struct LargeBlock;

    SlabSource slabs_;
    LargeBlock* largeBlocks_ = nullptr;
    std::array<SFixedBlockPool, 20> pools_; // one for each size class
    ErrorCode status_ = ErrorCode::Success;
};

// Base of shared objects that live in such a pool: new (pool) T(...).
class PooledObject : public RefCounted
{
public:
    static void* operator new(size_t bytes, CObjectAllocator& pool) noexcept { return pool.Allocate(bytes); }
    static void operator delete(void* block, CObjectAllocator&) noexcept { CObjectAllocator::Free(block); }
    static void operator delete(void* block) noexcept { CObjectAllocator::Free(block); }
};

// A new object from the pool, or an empty pointer. With an Initialize that can fail:
// return Initialized(MakePooled<T>(pool, ...), ...).
template <class T, class... Arguments>
RefPtr<T> MakePooled(CObjectAllocator& pool, Arguments&&... arguments)
{
    static_assert(alignof(T) <= 8);
    return RefPtr<T>(new (pool) T(std::forward<Arguments>(arguments)...));
}

} // namespace OXA
