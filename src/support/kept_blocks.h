// Large blocks of the heap that one compile gave back and the next will want. The system takes the pages of
// what is freed, and every page that it gives anew costs more time than the compile spends on what lies
// there.
#pragma once

#include <cstddef>

namespace OXA {

// A block that the library holds and that has room for so many bytes; null when none fits.
void* TakeKeptBlock(size_t bytes) noexcept;
// Frees a block of the heap, or holds it for later; never null.
void ReleaseBlock(void* block) noexcept;

} // namespace OXA
