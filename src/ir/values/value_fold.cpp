#include "ir/values/value_fold.h"

#include <bit>
#include <cmath>
#include <cstdint>

namespace OXA {

bool IsDenormal(float value) { return std::fpclassify(value) == FP_SUBNORMAL; }

float FlushDenormal(float value, bool keepsDenormals)
{
    return !keepsDenormals && IsDenormal(value) ? std::copysign(0.0f, value) : value;
}

namespace {

float Result(float value, bool keepsDenormals)
{
    constexpr uint32_t kNan = 0x7FFFFFFF;
    return std::isnan(value) ? std::bit_cast<float>(kNan) : FlushDenormal(value, keepsDenormals);
}

// Neither is a NaN.
bool IsAbove(float a, float b) { return a > b || (a == 0 && b == 0 && std::signbit(b) && !std::signbit(a)); }

std::optional<float> Choose(float a, float b, bool wantsLarger)
{
    if (IsDenormal(a) || IsDenormal(b))
        return std::nullopt;
    if (std::isnan(a) || std::isnan(b))
        return std::isnan(a) ? b : a;
    return IsAbove(b, a) == wantsLarger ? b : a;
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

std::optional<float> FoldFloatMax(float a, float b) { return Choose(a, b, true); }
std::optional<float> FoldFloatMin(float a, float b) { return Choose(a, b, false); }

} // namespace OXA
