// What each operation makes of constants, one row an operation.
#include "ir/classes/alu/vec4_alu/fold.h"
#include "ir/values/value_fold.h"
#include "native/packing.h"
#include "support/opcode_table.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

namespace OXA {
namespace {

using enum IROpcode;
using U = uint32_t;
using S = int32_t;

// Parameters of type bool learn whether denormals are kept, the others are the sources in order.
template <class Result, class... Parameters>
std::optional<uint32_t> Call(Result (*operation)(Parameters...), const Vec4FoldArguments& arguments)
{
    const auto argument = [&]<class T>(T*, size_t index) {
        if constexpr (std::is_same_v<T, bool>)
            return arguments.keepsDenormals;
        else
            return std::bit_cast<T>(arguments.sources[index]);
    };
    const auto call = [&]<size_t... kIndex>(std::index_sequence<kIndex...>)
    {
        return operation(argument(static_cast<Parameters*>(nullptr), kIndex)...);
    };
    const std::optional result = call(std::index_sequence_for<Parameters...>());
    return result ? std::optional(std::bit_cast<uint32_t>(*result)) : std::nullopt;
}

template <auto kOperation>
std::optional<uint32_t> Each(const Vec4FoldArguments& arguments)
{
    return Call(+kOperation, arguments);
}

// Toward zero. What doesn't fit becomes the nearest integer, a NaN 0.
template <class Integer>
Integer Truncate(float value)
{
    using Limits = std::numeric_limits<Integer>;
    if (std::isnan(value))
        return 0;
    const double whole = std::trunc(double{value});
    return static_cast<Integer>(std::clamp<double>(whole, Limits::min(), Limits::max()));
}

std::optional<float> Where(bool isDefined, float value)
{
    return isDefined ? std::optional(value) : std::nullopt;
}

template <class Integer>
Integer ShiftRight(Integer value, U count)
{
    return value >> (count & 31);
}

// -1 where there is no such bit. Counted from the top.
U FirstBit(U value) { return value ? std::countl_zero(value) : ~0u; }

// Division by zero gives the largest number. Nothing for the one quotient that does not fit.
std::optional<S> Divide(S a, S b, bool wantsRemainder)
{
    if (b == 0)
        return a < 0 ? std::numeric_limits<S>::min() : std::numeric_limits<S>::max();
    if (a == std::numeric_limits<S>::min() && b == -1)
        return std::nullopt;
    return wantsRemainder ? a % b : a / b;
}

U ReverseBits(U value)
{
    U reversed = 0;
    for (uint32_t i = 0; i < 32; ++i)
        reversed |= (value >> i & 1) << (31 - i);
    return reversed;
}

U InsertBits(U width, U offset, U value, U base)
{
    const U mask = ((1u << (width & 31)) - 1) << (offset & 31);
    return (value << (offset & 31) & mask) | (base & ~mask);
}

// How the others are rounded depends on the mode that the program chose before.
std::optional<U> ToExactHalf(U value)
{
    const uint16_t half = FloatBitsToHalf(value);
    return HalfToFloat(half) == value ? std::optional<U>(half) : std::nullopt;
}

struct ValueFold
{
    IROpcode opcode;
    Vec4ValueFold* fold;
};

constexpr ValueFold kValueFolds[] = {
    {Vec4F32ToS32, Each<[](float a) { return Truncate<S>(a); }>},
    {Vec4S32ToF32, Each<[](S a) { return static_cast<float>(a); }>},
    {Vec4S16ToS32, Each<[](U a) -> S { return static_cast<int16_t>(a); }>},
    {Vec4S8ToS32, Each<[](U a) -> S { return static_cast<int8_t>(a); }>},
    {Vec4S8ToF32, Each<[](U a) -> float { return static_cast<int8_t>(a); }>},
    {Vec4U8ToF32, Each<[](U a) -> float { return static_cast<uint8_t>(a); }>},
    {Vec4U8ToU32, Each<[](U a) -> U { return static_cast<uint8_t>(a); }>},
    {Vec4S16ToF32, Each<[](U a) -> float { return static_cast<int16_t>(a); }>},
    {Vec4U16ToF32, Each<[](U a) -> float { return static_cast<uint16_t>(a); }>},
    {Vec4F32ToU32, Each<[](float a) { return Truncate<U>(a); }>},
    {Vec4U32ToF32, Each<[](U a) { return static_cast<float>(a); }>},
    {Vec4Move, Each<[](U a) { return a; }>},
    {Vec4Cos, Each<[](float a) { return std::cos(a); }>},
    {Vec4Exp2, Each<[](float a) { return std::exp2(a); }>},
    {Vec4Fraction, Each<[](float a) { return a - std::floor(a); }>},
    {Vec4Log2, Each<[](float a) { return Where(!(a <= 0), std::log2(a)); }>},
    {Vec4Reciprocal, Each<[](float a, bool keep) { return FoldFloatDivide(1, a, keep); }>},
    {Vec4ArcCos, Each<[](float a) { return Where(!(std::fabs(a) > 1), std::acos(a)); }>},
    {Vec4ArcSin, Each<[](float a) { return Where(!(std::fabs(a) > 1), std::asin(a)); }>},
    {Vec4ArcTan, Each<[](float a) { return std::atan(a); }>},
    {Vec4Rsqrt, Each<FoldFloatRsq>},
    {Vec4Sin, Each<[](float a) { return std::sin(a); }>},
    {Vec4Sqrt, Each<[](float a) { return Where(!(a <= 0), std::sqrt(a)); }>},
    {Vec4Not, Each<[](U a) { return ~a; }>},
    {Vec4LeadingZeros, Each<[](U a) -> U { return std::countl_zero(a); }>},
    {Vec4And, Each<[](U a, U b) { return a & b; }>},
    {Vec4Or, Each<[](U a, U b) { return a | b; }>},
    {Vec4ShiftRightSigned, Each<ShiftRight<S>>},
    {Vec4ShiftLeft, Each<[](U a, U b) { return a << (b & 31); }>},
    {Vec4ShiftRight, Each<ShiftRight<U>>},
    {Vec4Xor, Each<[](U a, U b) { return a ^ b; }>},
    {Vec4Add, Each<FoldFloatAdd>},
    {Vec4Multiply, Each<FoldFloatMultiply>},
    {Vec4Power, Each<[](float a, float b) { return std::pow(a, b); }>},
    {Vec4AddS32, Each<[](U a, U b) { return a + b; }>},
    // The low half of the product.
    {Vec4MultiplyWideS32, Each<[](U a, U b) { return a * b; }>},
    {Vec4MultiplyWideU32, Each<[](U a, U b) { return a * b; }>},
    {Vec4QuotientS32, Each<[](S a, S b) { return Divide(a, b, false); }>},
    {Vec4RemainderS32, Each<[](S a, S b) { return Divide(a, b, true); }>},
    {Vec4QuotientU32, Each<[](U a, U b) { return b ? a / b : ~0u; }>},
    {Vec4RemainderU32, Each<[](U a, U b) { return b ? a % b : ~0u; }>},
    {Vec4MultiplyAdd, Each<FoldFloatMad>},
    {Vec4Select, Each<[](U a, U b) { return a == b ? std::optional(a) : std::nullopt; }>},
    {Vec4Maximum, Each<FoldFloatMax>},
    {Vec4MaximumS32, Each<[](S a, S b) { return std::max(a, b); }>},
    {Vec4MaximumU32, Each<[](U a, U b) { return std::max(a, b); }>},
    {Vec4Minimum, Each<FoldFloatMin>},
    {Vec4MinimumS32, Each<[](S a, S b) { return std::min(a, b); }>},
    {Vec4MinimumU32, Each<[](U a, U b) { return std::min(a, b); }>},
    {Vec4Interpolate, Each<[](float weight, float b, float c, bool keep) {
         return FoldFloatAdd(FoldFloatMultiply(weight, b, keep),
                             FoldFloatMultiply(FoldFloatAdd(1, -weight, keep), c, keep), keep);
     }>},
    {Vec4F32ToF16, Each<ToExactHalf>},
    {Vec4F16ToF32, Each<[](U a) { return HalfToFloat(static_cast<uint16_t>(a)); }>},
    {Vec4FirstBitHigh, Each<FirstBit>},
    {Vec4FirstBitLow, Each<[](U a) -> U { return a ? std::countr_zero(a) : ~0u; }>},
    {Vec4FirstBitHighSigned, Each<[](S a) { return FirstBit(a < 0 ? ~a : a); }>},
    {Vec4ShiftLeftAlternate, Each<[](U a, U b) { return a << (b & 31); }>},
    {Vec4ShiftRightSignedAlternate, Each<ShiftRight<S>>},
    {Vec4CountBits, Each<[](U a) -> U { return std::popcount(a); }>},
    {Vec4ReverseBits, Each<ReverseBits>},
    {Vec4BitInsert, Each<InsertBits>},
    {Vec4Divide, Each<FoldFloatDivide>},
};
static_assert(IsSortedByOpcode(kValueFolds));

} // namespace

Vec4ValueFold* FindVec4ValueFold(IROpcode opcode)
{
    const ValueFold* row = FindRow(kValueFolds, opcode);
    return row ? row->fold : nullptr;
}

} // namespace OXA
