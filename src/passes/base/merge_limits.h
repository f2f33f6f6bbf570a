// How many ways may meet in a block until passes stop looking at each of them for every variable.
#pragma once

#include <cstdint>

namespace OXA {

struct SMergeLimits
{
    // Where more meet, ways that bring the same value share a phi's source, and variables share a register
    // with what most ways leave as it is. Only tests set it: with few, short programs do as otherwise only
    // those with hundreds of ways.
    static inline uint32_t mostWays = 16;
    // Declarations and copies that a program may have on its ways, until one in front of such a block does
    // for all of them though it takes a register there. Thousands of them take no time that counts.
    static uint32_t MostOnWays() { return 16 * mostWays * mostWays; }
};

} // namespace OXA
