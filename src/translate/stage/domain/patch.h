// What a domain kernel finds of its patch, in registers of the program.
#pragma once

#include <cstdint>

namespace OXA {

struct SDomainPatch
{
    uint32_t points = 0;    // that control the surface
    uint32_t inputs = 0;    // of each
    uint32_t constants = 0; // of the patch

    uint32_t PairsOfPoint() const { return (inputs + 1) / 2; }
    uint32_t PairsOfConstants() const { return (constants + 1) / 2; }
    uint32_t Pairs() const { return points * PairsOfPoint() + PairsOfConstants(); }
};

} // namespace OXA
