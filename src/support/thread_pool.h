// Blocks for the small objects that a compile makes and drops by the thousand: list nodes, map
// entries. Every thread has pools of its own, so nothing is locked.
#pragma once

#include <cstddef>
#include <cstdint>

namespace OXA {

constexpr size_t kLargestThreadBlock = 208;

// Aligned on 8 bytes and not cleared; null without memory. A block goes back on the thread that
// took it.
void* AllocateThreadBlock(size_t bytes) noexcept;
void FreeThreadBlock(void* block) noexcept;

// Pages in which this thread has blocks. What a finished compile left behind shows here.
uint32_t ThreadPagesInUse() noexcept;

} // namespace OXA
