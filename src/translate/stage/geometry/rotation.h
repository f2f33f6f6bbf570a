// Puts the last vertices of a primitive in front of the others.
#pragma once

#include "support/arrays.h"

#include <cstdint>

namespace OXA {

// Between registers, in the order of the vertices. As many as move are free from `free` on.
template <class Move>
void MoveLastToFront(const Array<uint32_t>& registers, uint32_t moved, uint32_t free, Move move)
{
    const uint32_t count = registers.Size();
    for (uint32_t i = 0; i < moved; ++i)
        move(free + i, registers[count - moved + i]);
    for (uint32_t i = count; i > moved; --i)
        move(registers[i - 1], registers[i - 1 - moved]);
    for (uint32_t i = 0; i < moved; ++i)
        move(registers[i], free + i);
}

} // namespace OXA
