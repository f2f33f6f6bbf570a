#include "shared/kernel/number.h"

#include <bit>
#include <cmath>
#include <limits>

namespace OXA::TestTools {

const Real kInfinity = std::numeric_limits<double>::infinity();
const Real kNaN = std::numeric_limits<double>::quiet_NaN();

namespace {

struct FloatFormat
{
    int precision; // bits with the leading one
    int lowest;    // exponent of the smallest normal number
    int highest;
    int width;
};

FloatFormat FormatOf(Type type)
{
    switch (type) {
    case Type::F16:
        return {11, -14, 15, 16};
    case Type::F64:
        return {53, -1022, 1023, 64};
    default:
        return {24, -126, 127, 32};
    }
}

// Two to the power, exact over the whole range of a double's exponents and its denormals.
Real PowerOfTwo(int exponent)
{
    return exponent >= -1022 ? static_cast<Real>(std::ldexp(1.0, exponent))
                             : static_cast<Real>(std::ldexp(1.0, exponent + 600)) * std::ldexp(1.0, -600);
}

int ExponentOf(Real size)
{
    int exponent = 0;
    const long double rounded = static_cast<long double>(size);
    std::frexp(rounded, &exponent);
    --exponent;
    // The conversion may have rounded up to the next power.
    return PowerOfTwo(exponent) > size ? exponent - 1 : exponent;
}

} // namespace

bool IsFinite(Real value) { return value - value == 0; }

bool SignOf(Real value) { return std::signbit(static_cast<double>(value)); }

Real CopySign(Real size, Real sign)
{
    const Real absolute = SignOf(size) ? -size : size;
    return SignOf(sign) ? -absolute : absolute;
}

Real MultiplyAdd(Real a, Real b, Real c)
{
    const Real product = a * b, sum = product + c; // the product of two numbers is exact
    if (!IsFinite(sum) || sum == 0)
        return sum;
    const Real part = sum - product;
    const Real lost = (product - (sum - part)) + (c - part);
    auto bits = std::bit_cast<unsigned __int128>(sum);
    if (lost != 0 && bits % 2 == 0)
        bits += SignOf(lost) == SignOf(sum) ? 1 : -1;
    return std::bit_cast<Real>(bits);
}

Number FromBits(uint64_t raw, Type type)
{
    switch (type) {
    case Type::F64:
        return Number::Of(std::bit_cast<double>(raw));
    case Type::F32:
        return Number::Of(std::bit_cast<float>(static_cast<uint32_t>(raw)));
    case Type::F16:
    case Type::ImmediateF16: {
        const int exponent = raw >> 10 & 31, fraction = raw & 1023;
        double size = exponent == 31 ? (fraction ? NAN : INFINITY)
                      : exponent     ? std::ldexp(1024 + fraction, exponent - 25)
                                     : std::ldexp(fraction, -24);
        return Number::Of(std::copysign(size, raw >> 15 & 1 ? -1.0 : 1.0));
    }
    default: {
        const unsigned width = 8 * SizeOf(type);
        const uint64_t value = width == 64 ? raw : raw & ((uint64_t{1} << width) - 1);
        const bool negative = LowestOf(type) < 0 && value >> (width - 1) & 1;
        return Number::OfInteger(static_cast<Integer>(value) - (negative ? Integer{1} << width : 0));
    }
    }
}

Real SmallestNormalOf(Type type) { return PowerOfTwo(FormatOf(type).lowest); }

uint64_t RoundToBits(Real value, Type type, Rounding mode)
{
    const FloatFormat format = FormatOf(type);
    const uint64_t sign = static_cast<uint64_t>(SignOf(value)) << (format.width - 1);
    const int fractionBits = format.precision - 1;
    const uint64_t infinity = static_cast<uint64_t>(2 * format.highest + 1) << fractionBits;
    if (value != value)
        return infinity | uint64_t{1} << (fractionBits - 1);
    const bool negative = sign != 0;
    const Real size = negative ? -value : value;
    if (size == 0)
        return sign;
    if (!IsFinite(size))
        return sign | infinity;
    const bool away = mode == (negative ? Rounding::Down : Rounding::Up);
    if (size >= PowerOfTwo(format.highest) * 2) {
        const bool toInfinity = mode == Rounding::Even || away;
        return sign | (toInfinity ? infinity : infinity - 1);
    }
    const int exponent =
        size < PowerOfTwo(format.lowest) ? format.lowest : std::max(ExponentOf(size), format.lowest);
    const Real scaled = size / PowerOfTwo(exponent - fractionBits); // exact: a power of two
    uint64_t count = static_cast<uint64_t>(scaled);
    const Real rest = scaled - static_cast<Real>(count);
    if (rest != 0 && ((mode == Rounding::Even && (rest > 0.5 || (rest == 0.5 && (count & 1)))) || away))
        ++count;
    // A count with the leading bit adds one to the exponent field, and so does a carry out of it.
    return sign | ((static_cast<uint64_t>(exponent - format.lowest) << fractionBits) + count);
}

Real RoundTo(Real value, Type type, Rounding mode)
{
    return FromBits(RoundToBits(value, type, mode), type).real;
}

Integer LowestOf(Type type)
{
    switch (type) {
    case Type::S32:
    case Type::S16:
    case Type::S8:
    case Type::S64:
        return -(Integer{1} << (8 * SizeOf(type) - 1));
    default:
        return 0;
    }
}

Integer HighestOf(Type type) { return (Integer{1} << (8 * SizeOf(type))) - 1 + LowestOf(type); }

uint64_t ToIntegerBits(const Number& value, Type type, bool saturate)
{
    const Integer low = LowestOf(type), high = HighestOf(type);
    Integer whole = value.integer;
    if (value.isReal) {
        saturate = true;
        if (value.IsNaN())
            whole = 0;
        else if (value.real > static_cast<Real>(high))
            whole = high;
        else if (value.real < static_cast<Real>(low))
            whole = low;
        else
            whole = static_cast<Integer>(value.real);
    }
    if (saturate)
        whole = std::min(std::max(whole, low), high);
    const unsigned width = 8 * SizeOf(type);
    const uint64_t bits = static_cast<uint64_t>(whole);
    return width == 64 ? bits : bits & ((uint64_t{1} << width) - 1);
}

} // namespace OXA::TestTools
