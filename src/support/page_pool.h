// Pages of 4 KB for the block pools of all threads.
#pragma once

#include <cstddef>
#include <cstdint>

namespace OXA {

constexpr size_t kPoolPageBytes = 4096;
// The last page of a segment ends with the segment's own record, so no page is used to its end.
constexpr size_t kUsablePageBytes = kPoolPageBytes - 24;

// The start of the block, aligned on its size, in which the address lies.
inline unsigned char* AlignDown(void* address, size_t blockBytes)
{
    return static_cast<unsigned char*>(address) - reinterpret_cast<uintptr_t>(address) % blockBytes;
}

// Aligned on its size and not cleared; null without memory.
void* AllocatePoolPage() noexcept;
void FreePoolPage(void* page) noexcept;

// Pages that are handed out now, to all threads.
uint32_t PoolPagesInUse() noexcept;

} // namespace OXA
