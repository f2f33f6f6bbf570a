// What each operation makes of constants, one row an operation.
#include "ir/classes/alu/fold/fold.h"
#include "ir/type_codes.h"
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

// An exact integer, of which the result keeps what fits.
using Exact = int64_t;

// Brings an exact 64-bit result into the 32 bits of a folded value. Without saturation it keeps
// the low 32 bits, even for a narrower result type. With it, 300 becomes 127 for a signed byte and
// 255 for an unsigned one, and -5 becomes 0 for the latter.
uint32_t Narrowed(Exact value, const FoldArguments& arguments)
{
    const uint32_t bits = 8 * std::min(GetDataTypeBytes(arguments.resultType), 4u);
    // Shifted in 64 bits, since the limit of a 32-bit type is 2^32.
    const Exact limit = Exact{1} << bits;
    if (!arguments.saturates)
        return static_cast<uint32_t>(value);
    return static_cast<uint32_t>(IsSigned(arguments.resultType) ? std::clamp(value, -limit / 2, limit / 2 - 1)
                                                                : std::clamp(value, Exact{0}, limit - 1));
}

// Parameters of type bool learn whether denormals are kept, the others are the sources in order.
template <class Result, class... Parameters>
std::optional<uint32_t> Call(Result (*operation)(Parameters...), const FoldArguments& arguments)
{
    // The null pointer only carries the parameter's type. The index counts bool parameters too, so
    // a bool has to stand behind all sources; in front of one it would shift that source to the
    // wrong slot.
    const auto argument = [&]<class T>(T*, size_t index) {
        if constexpr (std::is_same_v<T, bool>)
            return arguments.keepsDenormals;
        else if constexpr (std::is_same_v<T, float>)
            return FlushDenormal(std::bit_cast<float>(arguments.sources[index]), arguments.keepsDenormals);
        else if constexpr (sizeof(T) < sizeof(uint32_t))
            return static_cast<T>(arguments.sources[index]);
        else
            return std::bit_cast<T>(arguments.sources[index]);
    };
    const auto call = [&]<size_t... kIndex>(std::index_sequence<kIndex...>)
    {
        return operation(argument(static_cast<Parameters*>(nullptr), kIndex)...);
    };
    // Deduction wraps a plain result and leaves an optional as it is, so an operation may return
    // either. An empty one means that these constants are not folded.
    const std::optional result = call(std::index_sequence_for<Parameters...>());
    if (!result)
        return std::nullopt;
    // Here saturation works through Exact alone: an operation that returns U or S keeps all its
    // bits, whatever the flag says.
    if constexpr (std::is_same_v<std::decay_t<decltype(*result)>, Exact>)
        return Narrowed(*result, arguments);
    else if constexpr (std::is_same_v<std::decay_t<decltype(*result)>, float>)
        return std::bit_cast<uint32_t>(FlushDenormal(*result, arguments.keepsDenormals));
    else
        return std::bit_cast<uint32_t>(*result);
}

// Makes a fold of a function or lambda named in the table. The unary plus turns a lambda without
// captures into a function pointer, from whose type Call deduces the parameters.
template <auto kOperation>
std::optional<uint32_t> Each(const FoldArguments& arguments)
{
    return Call(+kOperation, arguments);
}

// Between any two of the types. Toward zero; what doesn't fit becomes the nearest integer, a NaN 0.
std::optional<uint32_t> Convert(const FoldArguments& arguments)
{
    FoldArguments clamped = arguments;
    // A float source is clamped to the range of the result even if the instruction does not
    // saturate.
    clamped.saturates |= IsFloat(arguments.sourceType);
    const uint32_t bits = arguments.sources[0];
    // The bits above the source's value: 24 for a byte, 0 for a dword. Shifting up and back by
    // this much drops whatever lies there. The source type may have at most 4 bytes.
    const uint32_t above = 32 - 8 * GetDataTypeBytes(arguments.sourceType);
    Exact value;
    if (IsSigned(arguments.sourceType)) {
        // The arithmetic shift back copies the sign: the byte 0xF0 becomes 0xF0000000, then -16.
        value = static_cast<int32_t>(bits << above) >> above;
    } else if (!IsFloat(arguments.sourceType)) {
        value = bits << above >> above;
    } else {
        // Beyond every 32-bit range but well inside 64 bits, so the cast is defined for infinities
        // and huge numbers, and Narrowed then finds the nearest end: 1e20 becomes 1e15, then
        // 2147483647 for a signed dword.
        constexpr double kAboveAll = 1e15;
        const double number = std::bit_cast<float>(bits);
        // NaN is sorted out first, because clamp would let it through to a cast that is undefined
        // for it.
        value = std::isnan(number) ? 0 : static_cast<Exact>(std::clamp(number, -kAboveAll, kAboveAll));
    }
    return IsFloat(arguments.resultType) ? std::bit_cast<uint32_t>(static_cast<float>(value))
                                         : Narrowed(value, clamped);
}

// One operand is widened before the sum, so no carry is lost: for signed numbers 0x7FFFFFFF + 1 is
// 2147483648, which Narrowed turns into 0x7FFFFFFF with saturation and 0x80000000 without.
template <class T>
Exact Add(T a, T b)
{
    return Exact{a} + b;
}
// 3 - 5 is -2 here and not yet wrapped, so a saturating unsigned result becomes 0; without
// saturation the bits are 0xFFFFFFFE.
Exact Subtract(U a, U b) { return Exact{a} - b; }
// The product of two signed dwords is at most 2^62 in size, so adding c cannot overflow. With
// int16_t as Factor, Call takes the low half of source 1 with its sign.
template <class Factor>
Exact MultiplyAdd(S a, Factor b, S c)
{
    return Exact{a} * b + c;
}
// T decides the order: of 0xFFFFFFFF and 1 the signed maximum is 1, the unsigned one 0xFFFFFFFF.
template <class T>
Exact Maximum(T a, T b)
{
    return std::max(a, b);
}
template <class T>
Exact Minimum(T a, T b)
{
    return std::min(a, b);
}

// One of two floats as it is.
template <std::optional<float> kChoose(float, float)>
std::optional<float> Choose(U a, U b)
{
    // As U the sources escape the flush that Call gives to float parameters, so kChoose sees
    // denormals even where they are not kept.
    return kChoose(std::bit_cast<float>(a), std::bit_cast<float>(b));
}

// The caller computes the value in either case; it is dropped if undefined. Conditions like !(a <=
// 0) in the table refuse zero and negative numbers but let a NaN through.
std::optional<float> Where(bool isDefined, float value)
{
    return isDefined ? std::optional(value) : std::nullopt;
}

// Between neighbours that hold the same number.
std::optional<float> Difference(float value) { return Where(std::isfinite(value), 0); }

template <class Integer>
Integer ShiftRight(Integer value, U count)
{
    // Copies the sign for S and brings in zeros for U. The count is taken modulo 32, so 33 shifts
    // by 1; C++ leaves larger shifts undefined.
    return value >> (count & 31);
}

// -1 where there is no such bit. Counted from the top.
U FirstBit(U value) { return value ? std::countl_zero(value) : ~0u; }

// Division by zero gives the largest number. Nothing for the one quotient that does not fit.
std::optional<S> Divide(S a, S b, bool wantsRemainder)
{
    // Quotient and remainder alike take the sign of the dividend: -7 gives the lowest number, 0
    // and 7 the highest.
    if (b == 0)
        return a < 0 ? std::numeric_limits<S>::min() : std::numeric_limits<S>::max();
    // The quotient would be 2^31. C++ leaves the remainder undefined here as well, so neither is
    // folded.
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

// Width and offset count modulo 32, so a width of 32 makes an empty mask and returns base. With
// width 8, offset 4, value 0xAB and base 0xFFFFFFFF, the mask is 0xFF0 and the result 0xFFFFFABF.
U InsertBits(U width, U offset, U value, U base)
{
    const U mask = ((1u << (width & 31)) - 1) << (offset & 31);
    return (value << (offset & 31) & mask) | (base & ~mask);
}

// How the others are rounded depends on the mode that the program chose before.
std::optional<uint32_t> ToExactHalf(const FoldArguments& arguments)
{
    const uint32_t value = arguments.sources[0];
    const uint16_t half = FloatBitsToHalf(value);
    // 1.0 folds to 0x3C00, which expands to the same bits again. 0.1 has no exact half, so it is
    // left to run time.
    return HalfToFloat(half) == value && !arguments.saturates ? std::optional<uint32_t>(half) : std::nullopt;
}

// A field that reaches the end of the value ends there.
template <class Integer>
Integer ExtractBits(U width, U offset, Integer value)
{
    width &= 31;
    offset &= 31;
    // A width of 32 has become 0 by now and ends here too.
    if (width == 0)
        return 0;
    // With offset 24 and width 16 the sum of 40 is cut to 32, which leaves the top 8 bits as the
    // field.
    const U above = 32 - std::min(width + offset, 32u);
    // Width 8 and offset 4 on 0xAB0: up by 20 to 0xAB000000, then down by 24 to 0xAB, or to -85 if
    // Integer is signed.
    return static_cast<Integer>(static_cast<U>(value) << above) >> (above + offset);
}

struct ValueRow
{
    IROpcode opcode;
    ValueFold* fold;
};

// Rows stand in opcode order. Select folds only if both of its values agree, since the fold does
// not learn which one is chosen.
constexpr ValueRow kValues[] = {
    {Vec4F32ToS32, Convert},
    {Vec4S32ToF32, Convert},
    {Vec4S16ToS32, Convert},
    {Vec4S8ToS32, Convert},
    {Vec4S8ToF32, Convert},
    {Vec4U8ToF32, Convert},
    {Vec4U8ToU32, Convert},
    {Vec4S16ToF32, Convert},
    {Vec4U16ToF32, Convert},
    {Vec4F32ToU32, Convert},
    {Vec4U32ToF32, Convert},
    {Vec4Move, Each<[](U a) { return a; }>},
    {Vec4Cos, Each<[](float a) { return std::cos(a); }>},
    {Vec4Exp2, Each<[](float a) { return std::exp2(a); }>},
    {Vec4Fraction, Each<[](float a) { return a - std::floor(a); }>},
    {Vec4Log2, Each<[](float a) { return Where(!(a <= 0), std::log2(a)); }>},
    {Vec4Reciprocal, Each<[](float a, bool keep) { return FoldFloatDivide(1, a, keep); }>},
    {Vec4ArcCos, Each<[](float a) { return Where(!(std::fabs(a) > 1), std::acos(a)); }>},
    {Vec4ArcSin, Each<[](float a) { return Where(!(std::fabs(a) > 1), std::asin(a)); }>},
    {Vec4ArcTan, Each<[](float a) { return std::atan(a); }>},
    {Vec4RoundDown, Each<[](float a) { return std::floor(a); }>},
    {Vec4RoundEven, Each<[](float a) { return std::nearbyint(a); }>},
    {Vec4RoundToZero, Each<[](float a) { return std::trunc(a); }>},
    {Vec4RoundUp, Each<[](float a) { return std::ceil(a); }>},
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
    {Vec4Power, Each<[](float a, float b) { return Where(a > 0 && std::isfinite(b), std::pow(a, b)); }>},
    {Vec4AddS32, Each<Add<S>>},
    // The low half of the product.
    {Vec4MultiplyWideS32, Each<[](U a, U b) { return a * b; }>},
    {Vec4MultiplyWideU32, Each<[](U a, U b) { return a * b; }>},
    {Vec4QuotientS32, Each<[](S a, S b) { return Divide(a, b, false); }>},
    {Vec4RemainderS32, Each<[](S a, S b) { return Divide(a, b, true); }>},
    {Vec4QuotientU32, Each<[](U a, U b) { return b ? a / b : ~0u; }>},
    {Vec4RemainderU32, Each<[](U a, U b) { return b ? a % b : ~0u; }>},
    {Vec4MultiplyAdd, Each<FoldFloatMad>},
    {Vec4MultiplyAddS32, Each<MultiplyAdd<S>>},
    {Vec4MultiplyAddU32, Each<[](U a, U b, U c) { return a * b + c; }>},
    {Vec4Select, Each<[](U a, U b) { return a == b ? std::optional(a) : std::nullopt; }>},
    {Vec4Maximum, Each<Choose<FoldFloatMax>>},
    {Vec4MaximumS32, Each<Maximum<S>>},
    {Vec4MaximumU32, Each<Maximum<U>>},
    {Vec4Minimum, Each<Choose<FoldFloatMin>>},
    {Vec4MinimumS32, Each<Minimum<S>>},
    {Vec4MinimumU32, Each<Minimum<U>>},
    {Vec4Interpolate, Each<[](float weight, float b, float c, bool keep) {
         // Weight 0.25 between 8 and 4 gives 2 + 3 = 5. Each step gets the denormal setting, so
         // intermediate results follow it too.
         return FoldFloatAdd(FoldFloatMultiply(weight, b, keep),
                             FoldFloatMultiply(FoldFloatAdd(1, -weight, keep), c, keep), keep);
     }>},
    {Vec4F32ToF16, ToExactHalf},
    {Vec4F16ToF32, Each<[](U a) { return HalfToFloat(static_cast<uint16_t>(a)); }>},
    {Vec4FirstBitHigh, Each<FirstBit>},
    {Vec4FirstBitLow, Each<[](U a) -> U { return a ? std::countr_zero(a) : ~0u; }>},
    {Vec4FirstBitHighSigned, Each<[](S a) { return FirstBit(a < 0 ? ~a : a); }>},
    {Vec4ShiftLeftAlternate, Each<[](U a, U b) { return a << (b & 31); }>},
    {Vec4ShiftRightSignedAlternate, Each<ShiftRight<S>>},
    {Vec4BitExtractU32, Each<ExtractBits<U>>},
    {Vec4BitExtractS32, Each<ExtractBits<S>>},
    {Vec4CountBits, Each<[](U a) -> U { return std::popcount(a); }>},
    {Vec4ReverseBits, Each<ReverseBits>},
    {Vec4BitInsert, Each<InsertBits>},
    {Vec4Divide, Each<FoldFloatDivide>},

    // Of the scalar path alone.
    {ScalarF32ToS8, Convert},
    {ScalarU32ToS32, Convert},
    {ScalarS32ToU32, Convert},
    {ScalarU32ToS16, Convert},
    {ScalarU32ToS8, Convert},
    {ScalarS32ToU16, Convert},
    {ScalarS32ToU8, Convert},
    {ScalarU8ToS32, Convert},
    {ScalarS32ToS16, Convert},
    {ScalarS32ToS8, Convert},
    {ScalarU16ToU32, Convert},
    {ScalarU32ToU16, Convert},
    {ScalarU32ToU8, Convert},
    {ScalarDerivativeXCoarse, Each<Difference>},
    {ScalarDerivativeYCoarse, Each<Difference>},
    {ScalarAddU32, Each<Add<U>>},
    {ScalarSubtractU32, Each<Subtract>},
    {ScalarMultiplyAddS32ByS16, Each<MultiplyAdd<int16_t>>},
    {ScalarDerivativeXFine, Each<Difference>},
    {ScalarDerivativeYFine, Each<Difference>},
};
static_assert(IsSortedByOpcode(kValues));

} // namespace

// Null if the operation has no row. A fold that is found may still return nothing for particular
// constants.
ValueFold* FindValueFold(IROpcode operation)
{
    const ValueRow* row = FindRow<kValues>(operation);
    return row ? row->fold : nullptr;
}

} // namespace OXA
