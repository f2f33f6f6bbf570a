// Heap memory that answers null when there is none: nothing in the library throws.
#pragma once

#include "support/kept_blocks.h"

#include <cstddef>

namespace OXA {

void* AllocateBytes(size_t bytes) noexcept;
void* AllocateZeroedBytes(size_t bytes) noexcept;
inline void FreeBytes(void* block) noexcept
{
    if (block)
        ReleaseBlock(block);
}

// Asked before every allocation, from the heap, of a page or of a block of a pool; false makes that
// allocation fail. Tests install one to prove that every layer reports a status and leaks nothing.
using AllocationGate = bool (*)() noexcept;
extern AllocationGate g_allocationGate;

inline void SetAllocationGate(AllocationGate gate) noexcept
{
    __atomic_store_n(&g_allocationGate, gate, __ATOMIC_RELAXED);
}
inline bool AllocationAllowed() noexcept
{
    const AllocationGate gate = __atomic_load_n(&g_allocationGate, __ATOMIC_RELAXED);
    return !gate || gate();
}

// Base of everything created with new: the expression yields null instead of throwing, and
// the constructor does not run.
class HeapAllocated
{
public:
    static void* operator new(size_t bytes) noexcept { return AllocateBytes(bytes); }
    static void* operator new(size_t, void* place) noexcept { return place; }
    static void operator delete(void* block) noexcept { FreeBytes(block); }
    static void operator delete(void*, void*) noexcept {}
};

} // namespace OXA
