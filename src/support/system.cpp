#include "support/system.h"

#include <cstdint>
#include <cstdlib>
#include <malloc.h>
#include <sys/mman.h>

namespace OXA {

namespace {

// Long programs fill blocks of megabytes, which takes a tenth less time in pages of 2 MB. The advice does
// nothing where the system has none.
void AskForLargePages(void* block, size_t bytes)
{
    constexpr uintptr_t kLargePage = 2 << 20;
    const auto address = reinterpret_cast<uintptr_t>(block);
    const uintptr_t start = (address + kLargePage - 1) / kLargePage * kLargePage;
    const uintptr_t end = (address + bytes) / kLargePage * kLargePage;
    if (start < end)
        madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
}

} // namespace

void* SystemAllocate(size_t bytes) noexcept
{
    void* const block = std::malloc(bytes);
    if (block)
        AskForLargePages(block, bytes);
    return block;
}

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
