// Which functions of a program give their memory to the passes that compile it.
#pragma once

#include <cstdint>

namespace OXA {

struct SPackingLimits
{
    // The shortest ones, by their instructions. Only tests set it: with less, short programs find their
    // instructions elsewhere in each translation, as otherwise only long ones do.
    static inline uint32_t shortest = 8192;
};

} // namespace OXA
