// Heap memory that answers null when there is none: nothing in the library throws.
#pragma once

#include <cstddef>

namespace OXA {

void* AllocateBytes(size_t bytes) noexcept;
void* AllocateZeroedBytes(size_t bytes) noexcept;
void FreeBytes(void* block) noexcept;

// Asked before every allocation, from the heap or of a page; false makes that allocation fail.
// Tests install one to prove that every layer reports a status and leaks nothing.
using AllocationGate = bool (*)() noexcept;
void SetAllocationGate(AllocationGate gate) noexcept;
bool AllocationAllowed() noexcept;

// Debug builds ask for each block of a pool as well: there a test wants to see every request
// fail, not only the few that find their pool empty.
#ifdef NDEBUG
inline bool BlockAllowed() noexcept { return true; }
#else
inline bool BlockAllowed() noexcept { return AllocationAllowed(); }
#endif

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
