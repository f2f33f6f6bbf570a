#include "support/system.h"

#include <cstdint>
#include <cstdlib>
#include <malloc.h>
#include <sys/mman.h>

namespace OXA {

void* SystemAllocate(size_t bytes) noexcept { return std::malloc(bytes); }

void* SystemAllocateZeroed(size_t bytes) noexcept { return std::calloc(1, bytes); }

void SystemFree(void* block) noexcept { std::free(block); }

size_t SystemBlockBytes(void* block) noexcept { return malloc_usable_size(block); }

void* AllocateSegment() noexcept
{
    // Twice the size always holds an aligned segment; the rest goes back at once.
    void* mapping =
        mmap(nullptr, 2 * kSegmentBytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (mapping == MAP_FAILED)
        return nullptr;
    auto* start = static_cast<unsigned char*>(mapping);
    const size_t before = -reinterpret_cast<uintptr_t>(start) % kSegmentBytes;
    if (before)
        munmap(start, before);
    munmap(start + before + kSegmentBytes, kSegmentBytes - before);
    return start + before;
}

void FreeSegment(void* segment) noexcept { munmap(segment, kSegmentBytes); }

} // namespace OXA
