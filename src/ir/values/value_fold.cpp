#include "ir/values/value_fold.h"

#include <bit>
#include <cmath>
#include <cstdint>

namespace OXA {
namespace {

float Flush(float value, bool keepsDenormals)
{
    return !keepsDenormals && std::fpclassify(value) == FP_SUBNORMAL ? std::copysign(0.0f, value) : value;
}

float Result(float value, bool keepsDenormals)
{
    constexpr uint32_t kNan = 0x7FFFFFFF;
    return std::isnan(value) ? std::bit_cast<float>(kNan) : Flush(value, keepsDenormals);
}

// Whether a is above b. Denormals are as good as zeros here.
bool IsAbove(float a, float b)
{
    if (a == 0 && b == 0)
        return std::signbit(b) && !std::signbit(a);
    return Flush(a, false) > Flush(b, false);
}

} // namespace

float FoldFloatAdd(float a, float b, bool keepsDenormals)
{
    return Result(Flush(a, keepsDenormals) + Flush(b, keepsDenormals), keepsDenormals);
}

float FoldFloatMultiply(float a, float b, bool keepsDenormals)
{
    return Result(Flush(a, keepsDenormals) * Flush(b, keepsDenormals), keepsDenormals);
}

float FoldFloatDivide(float a, float b, bool keepsDenormals)
{
    return Result(Flush(a, keepsDenormals) / Flush(b, keepsDenormals), keepsDenormals);
}

float FoldFloatMad(float a, float b, float c, bool keepsDenormals)
{
    return Result(std::fma(Flush(a, keepsDenormals), Flush(b, keepsDenormals), Flush(c, keepsDenormals)),
                  keepsDenormals);
}

float FoldFloatRsq(float x, bool keepsDenormals)
{
    return Result(static_cast<float>(1 / std::sqrt(double{Flush(x, keepsDenormals)})), keepsDenormals);
}

float FoldFloatMax(float a, float b)
{
    if (std::isnan(a) || std::isnan(b))
        return std::isnan(a) ? b : a;
    return IsAbove(b, a) ? b : a;
}

float FoldFloatMin(float a, float b)
{
    if (std::isnan(a) || std::isnan(b))
        return std::isnan(a) ? b : a;
    return IsAbove(b, a) ? a : b;
}

} // namespace OXA
