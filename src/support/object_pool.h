// The memory of one compile: IR instructions, their operands and other small objects.
#pragma once

#include "support/ref_ptr.h"
#include "support/status.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace OXA {

struct SPooledBlockHeader;

// Blocks of one size, cut from large chunks of the heap. The block released last is handed out
// next; the heap gets everything back at once, when the pool goes.
class SFixedBlockPool
{
public:
    explicit SFixedBlockPool(size_t blockBytes) : blockBytes_(blockBytes) {}
    ~SFixedBlockPool();
    SFixedBlockPool(const SFixedBlockPool&) = delete;
    SFixedBlockPool& operator=(const SFixedBlockPool&) = delete;

    void* Allocate() noexcept;
    void Release(void* block) noexcept;

private:
    struct Chunk;

    bool AddChunk() noexcept;

    const size_t blockBytes_;
    Chunk* chunks_ = nullptr;
    SPooledBlockHeader* released_ = nullptr;
    unsigned char* untouched_ = nullptr;
    unsigned char* end_ = nullptr;
};

// Serves one compile, on its thread, and outlives all objects made from it.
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
    std::array<SFixedBlockPool, 22> pools_; // one for each size class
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
