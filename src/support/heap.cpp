#include "support/heap.h"

#include "support/system.h"

namespace OXA {

AllocationGate g_allocationGate = nullptr;

void* AllocateBytes(size_t bytes) noexcept { return AllocationAllowed() ? SystemAllocate(bytes) : nullptr; }

void* AllocateZeroedBytes(size_t bytes) noexcept
{
    return AllocationAllowed() ? SystemAllocateZeroed(bytes) : nullptr;
}

void FreeBytes(void* block) noexcept { SystemFree(block); }

} // namespace OXA
