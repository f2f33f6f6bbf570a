/*
 * Doubles an array's capacity, or rounds the wanted size up to a multiple of 32 where doubling
 * isn't enough: from 32, a size of 40 gives 64, and 100 gives 128.
 */
#include "support/arrays.h"

#include <algorithm>

namespace OXA {

uint32_t GrownCapacity(uint32_t capacity, uint32_t size)
{
    constexpr uint32_t kStep = 32;
    if (capacity <= UINT32_MAX / 2 && size <= 2 * capacity)
        return 2 * capacity;
    return size <= UINT32_MAX - kStep ? (size + kStep - 1) / kStep * kStep : size;
}

} // namespace OXA
