// Floats as integers.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <type_traits>

namespace OXA::TestTools {

// The nearest value that the type can hold, and 0 for no number.
template <class T>
std::conditional_t<sizeof(T) == sizeof(uint64_t), uint64_t, uint32_t> Convert(double value)
{
    using Limits = std::numeric_limits<T>;
    T result = 0;
    if (value >= std::ldexp(1.0, Limits::digits)) // the largest value may have no float of its own
        result = Limits::max();
    else if (value <= static_cast<double>(Limits::min()))
        result = Limits::min();
    else if (!std::isnan(value))
        result = static_cast<T>(value);
    return static_cast<decltype(Convert<T>(value))>(result);
}

} // namespace OXA::TestTools
