#include "ir/values/value_fold.h"

#include <bit>
#include <cmath>
#include <cstdint>

namespace OXA {

float FlushDenormal(float value, bool keepsDenormals)
{
    return !keepsDenormals && std::fpclassify(value) == FP_SUBNORMAL ? std::copysign(0.0f, value) : value;
}

namespace {

float Result(float value, bool keepsDenormals)
{
    constexpr uint32_t kNan = 0x7FFFFFFF;
    return std::isnan(value) ? std::bit_cast<float>(kNan) : FlushDenormal(value, keepsDenormals);
}

// Whether a is above b. Denormals are as good as zeros here.
bool IsAbove(float a, float b)
{
    if (a == 0 && b == 0)
        return std::signbit(b) && !std::signbit(a);
    return FlushDenormal(a, false) > FlushDenormal(b, false);
}

} // namespace

float FoldFloatAdd(float a, float b, bool keepsDenormals)
{
    return Result(FlushDenormal(a, keepsDenormals) + FlushDenormal(b, keepsDenormals), keepsDenormals);
}

float FoldFloatMultiply(float a, float b, bool keepsDenormals)
{
    return Result(FlushDenormal(a, keepsDenormals) * FlushDenormal(b, keepsDenormals), keepsDenormals);
}

float FoldFloatDivide(float a, float b, bool keepsDenormals)
{
    return Result(FlushDenormal(a, keepsDenormals) / FlushDenormal(b, keepsDenormals), keepsDenormals);
}

float FoldFloatMad(float a, float b, float c, bool keepsDenormals)
{
    return Result(std::fma(FlushDenormal(a, keepsDenormals), FlushDenormal(b, keepsDenormals),
                           FlushDenormal(c, keepsDenormals)),
                  keepsDenormals);
}

float FoldFloatRsq(float x, bool keepsDenormals)
{
    return Result(static_cast<float>(1 / std::sqrt(double{FlushDenormal(x, keepsDenormals)})),
                  keepsDenormals);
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
