// Memory that a pool holds ready: the address sanitizer reports whoever still uses it, and other
// builds do nothing. Without this, pools would hide uses after release.
#pragma once

#include <cstddef>
// Some compilers have this header only where their sanitizers are installed.
#if __has_include(<sanitizer/asan_interface.h>)
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(start, bytes)
#define ASAN_UNPOISON_MEMORY_REGION(start, bytes)
#endif

namespace OXA {

inline void Poison([[maybe_unused]] void* start, [[maybe_unused]] size_t bytes)
{
    ASAN_POISON_MEMORY_REGION(start, bytes);
}

inline void Unpoison([[maybe_unused]] void* start, [[maybe_unused]] size_t bytes)
{
    ASAN_UNPOISON_MEMORY_REGION(start, bytes);
}

} // namespace OXA
