#include "support/heap.h"

#include "support/system.h"

#include <atomic>

namespace OXA {

namespace {

std::atomic<AllocationGate> g_gate{nullptr};

} // namespace

void SetAllocationGate(AllocationGate gate) noexcept { g_gate.store(gate, std::memory_order_relaxed); }

bool AllocationAllowed() noexcept
{
    const AllocationGate gate = g_gate.load(std::memory_order_relaxed);
    return !gate || gate();
}

void* AllocateBytes(size_t bytes) noexcept { return AllocationAllowed() ? SystemAllocate(bytes) : nullptr; }

void* AllocateZeroedBytes(size_t bytes) noexcept
{
    return AllocationAllowed() ? SystemAllocateZeroed(bytes) : nullptr;
}

void FreeBytes(void* block) noexcept { SystemFree(block); }

} // namespace OXA
