/*
 * Hands out memory from a kept block if there is one and from the system otherwise, or null when
 * AllocationAllowed refuses.
 */
#include "support/heap.h"

#include "support/system.h"

#include <cstring>

namespace OXA {

AllocationGate g_allocationGate = nullptr;

void* AllocateBytes(size_t bytes) noexcept
{
    if (!AllocationAllowed())
        return nullptr;
    void* const kept = TakeKeptBlock(bytes);
    return kept ? kept : SystemAllocate(bytes);
}

void* AllocateZeroedBytes(size_t bytes) noexcept
{
    if (!AllocationAllowed())
        return nullptr;
    void* const kept = TakeKeptBlock(bytes);
    // A kept block has to be cleared here.
    return kept ? std::memset(kept, 0, bytes) : SystemAllocateZeroed(bytes);
}

} // namespace OXA
