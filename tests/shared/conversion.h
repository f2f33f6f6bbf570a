// Floats as integers.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

namespace OXA::TestTools {

// The nearest value that the type can hold, and 0 for no number.
template <class T>
uint32_t Convert(double value)
{
    const double limited = std::isnan(value)
                               ? 0.0
                               : std::clamp<double>(std::trunc(value), std::numeric_limits<T>::min(),
                                                    std::numeric_limits<T>::max());
    return static_cast<uint32_t>(static_cast<T>(limited));
}

} // namespace OXA::TestTools
