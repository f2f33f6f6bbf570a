// What 16 bits keep of a float.
#pragma once

#include <algorithm>
#include <cmath>

namespace OXA {

// The nearest one that has them, as chips write it: of two, the even one. Threads have the mode of
// StandardFloats.
inline float RoundToHalf(float value)
{
    constexpr int kLowest = -14, kDigits = 10;
    constexpr float kMost = 65504;
    const int last = std::max(std::ilogb(value), kLowest) - kDigits;
    const float rounded = std::ldexp(std::nearbyint(std::ldexp(value, -last)), last);
    return std::abs(rounded) > kMost ? std::copysign(HUGE_VALF, value) : rounded;
}

} // namespace OXA
