// The table of meanings. A row: the operation on the scalar and on the vec4 path, what it computes, and what
// else there is to know about it.
#include "shared/operation_meanings.h"

#include "shared/operation_signature.h"

#include <algorithm>

namespace OXA::TestTools {
namespace {

using F = float;
using D = double;
using S = int32_t;
using U = uint32_t;
using S8 = int8_t;
using U8 = uint8_t;
using S16 = int16_t;
using U16 = uint16_t;
using S64 = int64_t;
using U64 = uint64_t;

// --- Values worth trying, where not all are.

// Counts and places of bits count modulo the width of what they work on.
constexpr auto kCounts = std::to_array<uint64_t>({0, 1, 4, 7, 15, 16, 31, 32, 33, 63, 64, 0xFFFFFFFF});
using Count = Among<U, kCounts>;
using WideCount = Among<U64, kCounts>;
// Whole dwords from 0 to 28, so that offset / 4 in the indexed reads picks one of the elements 0
// to 7.
constexpr auto kBytes = std::to_array<uint64_t>({0, 4, 8, 12, 16, 20, 24, 28});
using ByteOffset = Among<U, kBytes>;
// All below 8, because they serve as the place of a dword in InsertElement and as the register
// number in ReadFixedRegister. There, register 7 reaches up to dword 8 * 7 + 7 = 63, so the file
// of a run needs at least 64 dwords.
constexpr auto kElements = std::to_array<uint64_t>({0, 1, 3, 4, 5, 7});
// Both ends matter: 0 takes only the first source, and 8, in a run of eight channels, only the
// second.
constexpr auto kWindows = std::to_array<uint64_t>({0, 1, 3, 4, 7, 8});
constexpr auto kWordParts = std::to_array<uint64_t>({0, 1});
constexpr auto kByteParts = std::to_array<uint64_t>({0, 1, 2, 3});
constexpr auto kFields = std::to_array<uint64_t>({0x6000, 0x1000, 0xF00, 7, 0xFFFFFFFF});
constexpr auto kControlDwords = std::to_array<uint64_t>({0, 1, 2});
constexpr auto kFlagRegisters = std::to_array<uint64_t>({0, 1, 2, 3});
// A bit mask that a field's width and place gave.
constexpr auto kMasks =
    std::to_array<uint64_t>({0xFF, 0, 1, 0xF0, 0xFF00, 0x80000000, 0x7FFFFFFE, 0xFFFFFFFF});
using Mask = Among<U, kMasks>;

constexpr auto kNumbers = RawValues<F>(1, 2, -1, 0.5f, 3.75f, -7.3f, 1000.1f, -0.001f, 12345.6f, 0);
using Number = Among<F, kNumbers>; // where not-a-numbers and infinities mean nothing
constexpr auto kWeights = RawValues<F>(0, 1, 0.5f, 0.25f, 0.9f, 0.1f);
using Weight = Among<F, kWeights>;
// Bases of Power. Zero is not among them, so that a negative exponent such as -7.3 never turns
// into a division by zero.
constexpr auto kPositive = RawValues<F>(1, 2, 0.5f, 3.75f, 10.1f, 0.01f, 1000);
using Positive = Among<F, kPositive>;
// Very small and very large divisors, and the zeros, the infinity and the not-a-number for which
// MacroDivide sets its flag.
constexpr auto kDivisors = RawValues<F>(1, -3, 7.1f, 1e-10f, 1e10f, 0, -0.0f, kInfinite, kNoNumber);
using Divisor = Among<F, kDivisors>;
// Lists of one value, for sources that are worth trying with that value alone.
constexpr auto kZero = RawValues<D>(0), kOne = RawValues<D>(1), kOneHalf = RawValues<D>(0.5);

// --- Computations that rows share.

// To integers: cut to a whole number, and the nearest value that the type has. A not-a-number is 0.
template <class To>
Exact<To> Truncated(double value)
{
    using Limits = std::numeric_limits<To>;
    // This has to come first: a not-a-number fails both comparisons below and would reach the cast
    // to an integer, which is undefined for it.
    if (std::isnan(value))
        return {0};
    const double whole = std::trunc(value);
    // 300.7 becomes 300 and then 127 as an S8; -1.5 becomes -1 and then 0 as a U8. The comparisons
    // include the limits themselves because the largest S64 is no double: it rounds up to 2^63,
    // which must end here and not in the cast. The next double below that fits.
    return {whole <= static_cast<double>(Limits::min())   ? Integer{Limits::min()}
            : whole >= static_cast<double>(Limits::max()) ? Integer{Limits::max()}
                                                          : static_cast<Integer>(whole)};
}

// Three ways to convert, chosen by the types. To a float, the language's cast rounds, also between
// F32 and F64. From a float to an integer, the value is held within the limits of the type.
// Between integers nothing is cut here: 300 on its way to a U8 is still 300 in the Exact, so that
// wrapping and saturating can be told apart afterwards.
template <class To, class From>
auto Converted(From value)
{
    if constexpr (std::is_floating_point_v<To>)
        return static_cast<To>(value);
    else if constexpr (std::is_floating_point_v<From>)
        return Truncated<To>(value);
    else
        return Exact<To>{value};
}
template <class From, class To>
constexpr auto kConvert = [](From value) { return Converted<To>(value); };

// Rounds to F32 in the mode that the row names, which a plain cast would not do. 16777217 lies
// between two floats: down and to zero give 16777216, up gives 16777218. For -16777217, down gives
// -16777218 and to zero gives -16777216.
template <Rounding kRounding, class From>
constexpr auto kConvertRounding =
    [](From value) { return FromRaw<F>(RoundToBits(static_cast<Real>(value), Type::F32, kRounding)); };
template <Rounding kRounding>
constexpr auto kToHalf = [](F value) { return ToHalf(value, kRounding); };

// The sum is formed in Integer and does not wrap: 0xFFFFFFFF + 1 is 2^32 here, of which a wrapping
// result keeps 0 and a saturating one makes 0xFFFFFFFF.
template <class T>
constexpr auto kAdd = [](T a, T b) { return Exact<T>{Integer{a} + b}; };
// As with sums, the difference keeps its true value: 0 - 1 is -1 even for U, which a saturating
// result can still turn into 0.
template <class T>
constexpr auto kSubtract = [](T a, T b) { return Exact<T>{Integer{a} - b}; };
// Not exact where it saturates: only the low half of the product is there to be added to.
template <class T>
constexpr auto kMultiplyAdd = [](T a, T b, T c) { return static_cast<T>(Integer{a} * b + c); };

// A number beats what is none, and the zeros have an order.
template <class T>
constexpr auto kMaximum = [](T a, T b) {
    // Equal values are handled apart because +0 == -0: of the two, the one without the sign is
    // returned. A not-a-number is equal to nothing and goes to std::fmax, which returns the other
    // operand if that is a number.
    if constexpr (std::is_floating_point_v<T>)
        return a == b ? (std::signbit(a) ? b : a) : std::fmax(a, b);
    else
        return std::max(a, b);
};
template <class T>
constexpr auto kMinimum = [](T a, T b) {
    // The mirror image of the maximum: of two equal values the one with the sign wins, so the
    // minimum of +0 and -0 is -0 in either order.
    if constexpr (std::is_floating_point_v<T>)
        return a == b ? (std::signbit(b) ? b : a) : std::fmin(a, b);
    else
        return std::min(a, b);
};

template <class T>
constexpr auto kCompare =
    [](T a, T b, Comparison comparison) { return Truth{EvaluateComparison<T>(a, b, comparison)}; };
template <class T>
constexpr auto kSelect = [](T a, T b, Flag flag) { return flag ? a : b; };
// The condition is a source of its own, a dword that counts as set when it is not zero, where
// kSelect reads the channel's flag.
template <class T>
constexpr auto kConditionalMove =
    [](U condition, T ifSet, T ifClear) { return condition != 0 ? ifSet : ifClear; };

// The width counts modulo 32, so 4 gives 0xF and 33 gives 1, but 32 gives 0 and not all ones. No
// width yields more than 31 bits.
U LowBits(U width) { return (1u << (width & 31)) - 1; }
// Bits that the offset pushes past the top are lost: width 4 at offset 30 gives 0xC0000000.
U FieldMask(U width, U offset) { return LowBits(width) << (offset & 31); }
// Takes the bits under the mask from the inserted value, which must already be shifted into place,
// and the others from the base: Merge(0xF0, 0x50, 0x123) is 0x153.
U Merge(U mask, U inserted, U base) { return (inserted & mask) | (base & ~mask); }

// Counts from the top: 0x80000000 gives 0 and 1 gives 31. Zero needs its own case, since
// std::countl_zero would return 32 for it, which is what LeadingZeros wants but not the searches
// for a bit.
U HighestBit(U value) { return value ? std::countl_zero(value) : ~0u; }

// Division by zero has a result, too: the largest value, with the dividend's sign where there is one.
S DividedByZero(S dividend) { return dividend < 0 ? INT32_MIN : INT32_MAX; }

// Both halves of a dword.
template <class Operation>
U OnHalves(Operation operation, U a, U b, U c = 0)
{
    // Computes one half at the given shift. The cast to U16 drops the other half, and the work is
    // done in double: the sum or the product of two halves is exact there, so that only ToHalf
    // rounds it. Operations on two operands ignore the third, which is 0.
    const auto part = [&](uint32_t shift) {
        const auto half = [&](U value) { return ToDouble({static_cast<U16>(value >> shift)}); };
        return U{ToHalf(operation(half(a), half(b), half(c))).bits} << shift;
    };
    return part(0) | part(16);
}

// The four pixels that belong together begin at the first one.
constexpr uint32_t Quad(uint32_t element) { return element & ~3u; }

// --- Mask words: the low word of a header's last dword has a bit a channel.

constexpr uint32_t kMaskDword = 7;
U MaskWord(const All<U, Extent::Register>& header) { return header[kMaskDword] & 0xFFFF; }

// --- Sums over channels.

template <class Counts>
U PrefixSum(const OperationRun& run, uint32_t last, Counts counts)
{
    U sum = 0;
    // The channel itself is included, and channels that are not enabled add nothing. With values
    // 5, 6, 7, 8 and enabled = 0b1011, channel 3 gets 5 + 6 + 8 = 19. The mask has 32 bits, so
    // last must stay below 32.
    for (uint32_t channel = 0; channel <= last; ++channel)
        if (run.enabled >> channel & 1)
            sum += counts(channel);
    return sum;
}

// Where a pixel lies in memory that is tiled: the bits of x and y take turns.
U TiledOffset(U pitch, U x, U y)
{
    const auto bit = [](U value, uint32_t from, uint32_t to) { return (value >> from & 1) << to; };
    // Place within a tile of 64 by 64 bytes. The lowest three bits of x and y alternate, beginning
    // with x, in bits 0 to 5; the next three of y fill bits 6 to 8, and the next three of x bits 9
    // to 11. x = 5 and y = 3 give 1 + 16 from x and 2 + 8 from y, which is 27.
    const U place = bit(x, 0, 0) | bit(y, 0, 1) | bit(x, 1, 2) | bit(y, 1, 3) | bit(x, 2, 4) | bit(y, 2, 5) |
                    (y >> 3 & 7) << 6 | (x >> 3 & 7) << 9;
    // A tile has 4096 bytes, and a row of tiles has 64 lines of pitch bytes. With pitch 128, x =
    // 70 and y = 65 this is 8192 for the row above, 4096 for the tile to the left and 22 within
    // the tile: 12310.
    return (pitch << 6) * (y >> 6) + (x >> 6 << 12) + place;
}

// --- The table.

struct Steps
{
    // A type of its own instead of a bare number, so that the overloads of Row::Take can tell it
    // from other facts.
    uint32_t count;
};
enum class Saturation : uint8_t
{
    None,
};
// One row of the table: the opcodes of both paths and their common meaning. MeaningFrom derives
// the operands from the function's parameters and result; after that, each further argument goes
// to the Take overload for its type and overwrites one default. The facts may therefore stand in
// any order, and a new kind of fact needs a type and a Take of its own.
struct Row
{
    template <class Function, class... Facts>
    Row(std::array<IROpcode, 2> opcodes, Function function, Facts... facts)
        : opcodes(opcodes), meaning(MeaningFrom(function))
    {
        (Take(facts), ...);
    }
    void Take(Steps steps) { meaning.steps = steps.count; }
    // Rows that do not say this stay at the default, FamA.
    void Take(Generation first) { meaning.first = first; }
    void Take(Rounding rounding) { meaning.rounding = rounding; }
    // Changes only the first result, so a row that says this must have one.
    void Take(Saturation) { meaning.results[0].saturates = false; }
    void Take(NumberedFile file) { meaning.file = file; }
    void Take(Judged judged) { meaning.judged = judged; }

    // The second is IROpcode{} where only one path has the operation. Meanings() skips that value,
    // so no row can describe the opcode that is zero.
    std::array<IROpcode, 2> opcodes;
    OperationMeaning meaning;
};

// Both paths have most operations, under names that differ in their first word.
#define BOTH(name)                                                                                           \
    {                                                                                                        \
        IROpcode::Scalar##name, IROpcode::Vec4##name                                                         \
    }
#define SCALAR(name)                                                                                         \
    {                                                                                                        \
        IROpcode::Scalar##name, IROpcode {}                                                                  \
    }

using enum IROpcode;
using enum Generation;
using enum Judged;

// Dword moves take U and not F: integer results must agree bit for bit in IsAsGood, so a
// not-a-number has to arrive with the same bits. The moves typed D are compared as floats, for
// which any not-a-number equals another.
const Row kMoves[] = {
    {BOTH(Move), [](U a) { return a; }},
    {{RegisterMove, TypedMove}, [](U a) { return a; }},
    {{ScalarLoadImmediate, ScalarLoadRawImmediate}, [](Constant<kAnyInteger> a) { return U{a}; }},
    {BOTH(Select), kSelect<U>},
    {BOTH(MoveF64), [](D a) { return a; }},
    {BOTH(SelectF64), kSelect<D>},
    {BOTH(ConditionalMoveF64), kConditionalMove<D>},
    {SCALAR(MoveS64), [](S64 a) { return Exact<S64>{a}; }, FamC},
    {SCALAR(ConditionalMoveS64), kConditionalMove<S64>, FamC},
    {SCALAR(LoadImmediate64),
     [](Constant<kAnyInteger> low, Constant<kAnyInteger> high) { return low | U64{high} << 32; }, FamB},
    {{ScalarPack64}, [](U low, U high) { return low | U64{high} << 32; }},
    {{ScalarUnpack64}, [](U64 a) { return std::pair(static_cast<U>(a), static_cast<U>(a >> 32)); }},
    {{FlagToInteger}, [](Flag flag) { return U{flag}; }},
    {{UnpackByteLowest}, [](U a) { return a & 0xFF; }},
    {{UnpackByteSecond}, [](U a) { return a >> 8 & 0xFF; }},
    {{UnpackByteThird}, [](U a) { return a >> 16 & 0xFF; }},
    {{UnpackByteHighest}, [](U a) { return a >> 24; }},
    {{UnpackWordLow}, [](U a) { return a & 0xFFFF; }},
    {{UnpackWordHigh}, [](U a) { return a >> 16; }},
    // Behind the values stand the parts of them that are taken.
    {{PackWords},
     [](U a, U b, Constant<kWordParts> ofA, Constant<kWordParts> ofB) {
         // The part of b needs no mask, because shifting it up by 16 drops what lies above it.
         // With a = 0x11112222, b = 0x33334444, ofA = 1 and ofB = 0, the result is 0x44441111.
         return (a >> 16 * ofA & 0xFFFF) | (b >> 16 * ofB) << 16;
     }},
    {{PackBytes},
     [](U a, U b, U c, U d, Constant<kByteParts> ofA, Constant<kByteParts> ofB, Constant<kByteParts> ofC,
        Constant<kByteParts> ofD) {
         const auto byte = [](U value, U part) { return value >> 8 * part & 0xFF; };
         return byte(a, ofA) | byte(b, ofB) << 8 | byte(c, ofC) << 16 | byte(d, ofD) << 24;
     }},
    {SCALAR(SelectByZeroCompare),
     [](F a, F b, F tested, Comparison comparison) {
         // The comparison is made with the third source against zero, within the operation, so no
         // flag is read.
         return EvaluateComparison(tested, 0.0f, comparison) ? a : b;
     },
     FamC},
};

const Row kCompares[] = {
    {BOTH(Compare), kCompare<F>},
    {BOTH(CompareS32), kCompare<S>},
    {BOTH(CompareU32), kCompare<U>},
    {BOTH(CompareF64), kCompare<D>},
    {SCALAR(CompareS64), kCompare<S64>, FamC},
    {SCALAR(CompareU64), kCompare<U64>, FamC},
    // A half that passes is all ones; a channel has no flag of its own.
    {SCALAR(CompareF16Pair),
     [](U a, U b, Comparison comparison) {
         const auto part = [&](uint32_t shift) {
             const auto half = [&](U value) { return ToDouble({static_cast<U16>(value >> shift)}); };
             return (EvaluateComparison(half(a), half(b), comparison) ? 0xFFFFu : 0) << shift;
         };
         return part(0) | part(16);
     },
     FamC},
};

// A row without Steps allows no distance at all: the result must match except for the bits of a
// not-a-number and the sign of a zero. Steps(n) admits results up to n floats away. The
// multiply-adds use std::fma since they round once, after the addition; a separate product would
// already be rounded.
const Row kFloats[] = {
    {BOTH(Add), [](F a, F b) { return a + b; }},
    {BOTH(Multiply), [](F a, F b) { return a * b; }},
    {BOTH(MultiplyAdd), [](F a, F b, F c) { return std::fma(a, b, c); }},
    {BOTH(Interpolate),
     [](Weight t, Number a, Number b) {
         // The second value is the larger of the two summands, which IsAsGood uses as its scale
         // when they cancel. With t = 0.5, a = 1 and b = -1 the result is 0 and the summand 0.5;
         // counted in floats from 0, even a tiny error would be an enormous distance.
         return Sum{t * a + (1 - t) * b, std::max(std::fabs(t * a), std::fabs((1 - t) * b))};
     },
     Steps(2)},
    {BOTH(Maximum), kMaximum<F>},
    {BOTH(Minimum), kMinimum<F>},
    {BOTH(Divide), [](F a, F b) { return a / b; }, Steps(1)},
    {BOTH(Reciprocal), [](F a) { return 1 / a; }, Steps(1)},
    {BOTH(Sqrt), [](F a) { return std::sqrt(a); }, Steps(1)},
    {BOTH(Rsqrt), [](F a) { return 1 / std::sqrt(a); }, Steps(2)},
    {BOTH(Exp2), [](F a) { return std::exp2(a); }, Steps(2)},
    {BOTH(Log2), [](F a) { return std::log2(a); }, Steps(2)},
    {BOTH(Power), [](Positive a, Number b) { return std::pow(std::fabs(F{a}), F{b}); }, Steps(2)},
    {BOTH(Sin), [](Number a) { return std::sin(F{a}); }, Steps(2)},
    {BOTH(Cos), [](Number a) { return std::cos(F{a}); }, Steps(2)},
    {BOTH(Fraction), [](F a) { return a - std::floor(a); }},
    {BOTH(RoundDown), [](F a) { return std::floor(a); }},
    {BOTH(RoundUp), [](F a) { return std::ceil(a); }},
    {BOTH(RoundEven), [](F a) { return std::nearbyint(a); }},
    {BOTH(RoundToZero), [](F a) { return std::trunc(a); }},

    {BOTH(AddF64), [](D a, D b) { return a + b; }},
    {BOTH(MultiplyF64), [](D a, D b) { return a * b; }},
    // The model of the hardware loses summands that are much smaller.
    {BOTH(MultiplyAddF64), [](D a, D b, D c) { return std::fma(a, b, c); }, Steps(1)},
    {BOTH(MaximumF64), kMaximum<D>},
    {BOTH(MinimumF64), kMinimum<D>},
    {BOTH(DivideF64), [](D a, D b) { return a / b; }, Never},
    {BOTH(ReciprocalF64), [](D a) { return 1 / a; }, Never},
    // The constants are terms of the refinement.
    {BOTH(MacroDivideF64), [](D a, D b, Among<D, kZero>, Among<D, kOne>) { return a / b; }, FamC,
     Saturation::None},
    {BOTH(MacroSqrtF64),
     [](D a, Among<D, kZero>, Among<D, kOne>, Among<D, kOneHalf>) { return std::sqrt(a); }, FamC,
     Saturation::None},

    {SCALAR(AddF16Pair), [](U a, U b) { return OnHalves([](D x, D y, D) { return x + y; }, a, b); }, FamC},
    {SCALAR(MultiplyF16Pair), [](U a, U b) { return OnHalves([](D x, D y, D) { return x * y; }, a, b); },
     FamC},
    {SCALAR(MultiplyAddF16Pair),
     [](U a, U b, U c) { return OnHalves([](D x, D y, D z) { return x * y + z; }, a, b, c); }, FamC},

    // Steps of quotients and roots. The first ones are approximations, but final where the flag is set.
    {SCALAR(MacroMultiplyAdd), [](F a, F b, F c) { return std::fma(b, c, a); }, FamC, InSequence},
    {SCALAR(MacroDivide),
     [](Number a, Divisor b) {
         // Zeros, infinities and not-a-numbers on either side settle the quotient at once: 2 / 0
         // returns infinity with the flag set. Otherwise the flag is clear and the result is only
         // the reciprocal of b, about 0.141 for 2 and 7.1, with which the later steps go on.
         const bool isFinal = a == 0 || b == 0 || !std::isfinite(F{a}) || !std::isfinite(F{b});
         return WithFlag<F>{isFinal ? a / b : 1 / b, isFinal};
     },
     FamC, Steps(8)},
    {SCALAR(MacroRsqrt),
     [](F a) {
         // Written as !(a > 0) so that a not-a-number is final as well, which a <= 0 would miss.
         // Final results are the root itself: 0 for 0, infinity for infinity, not-a-number for -1.
         // For 4 the result is 0.5, the reciprocal root, with the flag clear.
         const bool isFinal = !(a > 0) || std::isinf(a);
         return WithFlag<F>{isFinal ? std::sqrt(a) : 1 / std::sqrt(a), isFinal};
     },
     FamC, Steps(8)},
    {SCALAR(Dot3), [](F a, F b, F c, F x, F y, F z) { return a * x + b * y + c * z; }, Never},
    {SCALAR(Dot4), [](F a, F b, F c, F d, F x, F y, F z, F w) { return a * x + b * y + c * z + d * w; },
     Never},
};

// Each conversion goes straight from the source type to the destination type. The integers that
// become F32 are not led through F64 first, since a 64-bit value would then be rounded twice and
// could end up on another float.
const Row kConversions[] = {
    {BOTH(F32ToS32), kConvert<F, S>},
    {BOTH(F32ToU32), kConvert<F, U>},
    {SCALAR(F32ToS8), kConvert<F, S8>},
    {SCALAR(F32ToS64), kConvert<F, S64>, FamC},
    {SCALAR(F32ToU64), kConvert<F, U64>, FamC},
    {BOTH(F32ToF64), kConvert<F, D>},

    {BOTH(F64ToF32), kConvert<D, F>},
    {BOTH(F64ToS32), kConvert<D, S>},
    {BOTH(F64ToU32), kConvert<D, U>},
    {SCALAR(F64ToS16), kConvert<D, S16>},
    {SCALAR(F64ToU16), kConvert<D, U16>},
    {SCALAR(F64ToS8), kConvert<D, S8>},
    {SCALAR(F64ToU8), kConvert<D, U8>},
    {SCALAR(F64ToS64), kConvert<D, S64>, FamC},
    {SCALAR(F64ToU64), kConvert<D, U64>, FamC},

    {BOTH(S32ToF32), kConvert<S, F>},
    {SCALAR(S32ToF32RoundDown), kConvertRounding<Rounding::Down, S>, Rounding::Down},
    {SCALAR(S32ToF32RoundUp), kConvertRounding<Rounding::Up, S>, Rounding::Up},
    {SCALAR(S32ToF32RoundToZero), kConvertRounding<Rounding::ToZero, S>, Rounding::ToZero},
    {BOTH(U32ToF32), kConvert<U, F>},
    {SCALAR(U32ToF32RoundDown), kConvertRounding<Rounding::Down, U>, Rounding::Down},
    {SCALAR(U32ToF32RoundUp), kConvertRounding<Rounding::Up, U>, Rounding::Up},
    {SCALAR(U32ToF32RoundToZero), kConvertRounding<Rounding::ToZero, U>, Rounding::ToZero},
    {{ScalarS16ToF32, Vec4S16ToF32}, kConvert<S16, F>},
    {{ScalarU16ToF32, Vec4U16ToF32}, kConvert<U16, F>},
    {{ScalarS8ToF32, Vec4S8ToF32}, kConvert<S8, F>},
    {{ScalarU8ToF32, Vec4U8ToF32}, kConvert<U8, F>},
    {SCALAR(S64ToF32), kConvert<S64, F>, FamC},
    {SCALAR(U64ToF32), kConvert<U64, F>, FamC},

    {BOTH(S32ToF64), kConvert<S, D>},
    {BOTH(U32ToF64), kConvert<U, D>},
    {SCALAR(S16ToF64), kConvert<S16, D>},
    {SCALAR(U16ToF64), kConvert<U16, D>},
    {SCALAR(S8ToF64), kConvert<S8, D>},
    {SCALAR(U8ToF64), kConvert<U8, D>},
    {SCALAR(S64ToF64), kConvert<S64, D>, FamC},
    {SCALAR(U64ToF64), kConvert<U64, D>, FamC},

    {BOTH(F16ToF32), [](Half a) { return static_cast<F>(ToDouble(a)); }},
    {BOTH(F32ToF16), kToHalf<Rounding::Even>},

    // Between integers the low bits go on, unless the result saturates.
    {SCALAR(U32ToS32), kConvert<U, S>},
    {SCALAR(S32ToU32), kConvert<S, U>},
    {SCALAR(U32ToS16), kConvert<U, S16>},
    {SCALAR(U32ToS8), kConvert<U, S8>},
    {SCALAR(S32ToU16), kConvert<S, U16>},
    {SCALAR(S32ToU8), kConvert<S, U8>},
    {SCALAR(U8ToS32), kConvert<U8, S>},
    {BOTH(S16ToS32), kConvert<S16, S>},
    {SCALAR(S32ToS16), kConvert<S, S16>},
    {BOTH(S8ToS32), kConvert<S8, S>},
    {SCALAR(S32ToS8), kConvert<S, S8>},
    {SCALAR(U16ToU32), kConvert<U16, U>},
    {SCALAR(U32ToU16), kConvert<U, U16>},
    {BOTH(U8ToU32), kConvert<U8, U>},
    {SCALAR(U32ToU8), kConvert<U, U8>},

    {SCALAR(S32ToS64), kConvert<S, S64>, FamC},
    {BOTH(U32ToS64), kConvert<U, S64>, FamC},
    {SCALAR(S16ToS64), kConvert<S16, S64>, FamC},
    {SCALAR(U16ToS64), kConvert<U16, S64>, FamC},
    {SCALAR(S8ToS64), kConvert<S8, S64>, FamC},
    {SCALAR(U8ToS64), kConvert<U8, S64>, FamC},
    {SCALAR(S32ToU64), kConvert<S, U64>, FamC},
    {BOTH(U32ToU64), kConvert<U, U64>, FamC},
    {SCALAR(S16ToU64), kConvert<S16, U64>, FamC},
    {SCALAR(U16ToU64), kConvert<U16, U64>, FamC},
    {SCALAR(S8ToU64), kConvert<S8, U64>, FamC},
    {SCALAR(U8ToU64), kConvert<U8, U64>, FamC},
    {SCALAR(S64ToS32), kConvert<S64, S>, FamC},
    {SCALAR(S64ToU32), kConvert<S64, U>, FamC},
    {SCALAR(S64ToS16), kConvert<S64, S16>, FamC},
    {SCALAR(S64ToU16), kConvert<S64, U16>, FamC},
    {SCALAR(S64ToS8), kConvert<S64, S8>, FamC},
    {SCALAR(S64ToU8), kConvert<S64, U8>, FamC},
    {SCALAR(U64ToS32), kConvert<U64, S>, FamC},
    {SCALAR(U64ToU32), kConvert<U64, U>, FamC},
    {SCALAR(U64ToS16), kConvert<U64, S16>, FamC},
    {SCALAR(U64ToU16), kConvert<U64, U16>, FamC},
    {SCALAR(U64ToS8), kConvert<U64, S8>, FamC},
    {SCALAR(U64ToU8), kConvert<U64, U8>, FamC},
    {SCALAR(U64ToS64), kConvert<U64, S64>, FamC},
    {SCALAR(S64ToU64), kConvert<S64, U64>, FamC},
};

// Sums and differences with an Exact result may saturate; the carry and borrow rows work in plain
// U and wrap. Signed quotients and remainders are taken in S64 because INT32_MIN / -1 does not fit
// in 32 bits and would be undefined there; cut back to S, the quotient is INT32_MIN again.
const Row kIntegers[] = {
    {BOTH(AddS32), kAdd<S>},
    {SCALAR(AddU32), kAdd<U>},
    {BOTH(AddS64), kAdd<S64>, FamC},
    {BOTH(AddU64), kAdd<U64>, FamC},
    {SCALAR(SubtractU32), kSubtract<U>},
    {SCALAR(SubtractU64), kSubtract<U64>, FamC},
    {BOTH(MultiplyWideS32),
     [](S a, S b) {
         // Widening one factor makes the whole product 64 bits wide. The high half is the first
         // result and the low half the second: 0x10000 times 0x10000 gives 1 and 0.
         const S64 product = S64{a} * b;
         return std::pair(static_cast<S>(product >> 32), static_cast<S>(product));
     }},
    {BOTH(MultiplyWideU32),
     [](U a, U b) {
         const U64 product = U64{a} * b;
         return std::pair(static_cast<U>(product >> 32), static_cast<U>(product));
     }},
    {BOTH(QuotientS32), [](S a, S b) { return b ? static_cast<S>(S64{a} / b) : DividedByZero(a); }},
    {BOTH(RemainderS32), [](S a, S b) { return b ? static_cast<S>(S64{a} % b) : DividedByZero(a); }},
    {BOTH(QuotientU32), [](U a, U b) { return b ? a / b : ~0u; }},
    {BOTH(RemainderU32), [](U a, U b) { return b ? a % b : ~0u; }},
    {BOTH(MultiplyAddS32), kMultiplyAdd<S>},
    {BOTH(MultiplyAddU32), kMultiplyAdd<U>},
    {SCALAR(MultiplyAddS32ByS16), [](S a, S16 b, S c) { return static_cast<S>(Integer{a} * b + c); }},
    {SCALAR(AddCarryToFlag),
     [](U a, U b) {
         // An unsigned sum that wrapped is smaller than either operand: 0xFFFFFFFF + 2 is 1, and
         // the flag is set.
         return WithFlag<U>{a + b, a + b < a};
     }},
    {SCALAR(AddCarryFromFlag), [](U a, U b, Flag carry) { return a + b + carry; }},
    {SCALAR(SubtractBorrowToFlag),
     [](U a, U b) {
         // The difference wraps exactly when a is below b: 3 - 5 is 0xFFFFFFFE with the flag set.
         return WithFlag<U>{a - b, a < b};
     }},
    {SCALAR(SubtractBorrowFromFlag), [](U a, U b, Flag borrow) { return a - b - borrow; }},
    {BOTH(AddCarry), [](U a, U b) { return std::pair(a + b, U{a + b < a}); }},
    {BOTH(SubtractBorrow), [](U a, U b) { return std::pair(a - b, U{a < b}); }},

    {BOTH(MaximumS32), kMaximum<S>},
    {BOTH(MaximumU32), kMaximum<U>},
    {SCALAR(MaximumS64), kMaximum<S64>, FamC},
    {SCALAR(MaximumU64), kMaximum<U64>, FamC},
    {BOTH(MinimumS32), kMinimum<S>},
    {BOTH(MinimumU32), kMinimum<U>},
    {SCALAR(MinimumS64), kMinimum<S64>, FamC},
    {SCALAR(MinimumU64), kMinimum<U64>, FamC},
};

// Shift counts are masked here because a shift by the full width or more is undefined in C++. A
// count of 32 leaves a dword as it is, and 33 shifts it by one. Right shifts of S and S64 copy the
// sign into the free places.
const Row kBits[] = {
    {BOTH(Not), [](U a) { return ~a; }},
    {BOTH(And), [](U a, U b) { return a & b; }},
    {BOTH(Or), [](U a, U b) { return a | b; }},
    {BOTH(Xor), [](U a, U b) { return a ^ b; }},
    {BOTH(ShiftLeft), [](U a, Count b) { return a << (b & 31); }},
    {BOTH(ShiftLeftAlternate), [](U a, Count b) { return a << (b & 31); }},
    {BOTH(ShiftRight), [](U a, Count b) { return a >> (b & 31); }},
    {BOTH(ShiftRightSigned), [](S a, Count b) { return a >> (b & 31); }},
    {BOTH(ShiftRightSignedAlternate), [](S a, Count b) { return a >> (b & 31); }},
    {SCALAR(Not64), [](U64 a) { return ~a; }, FamC},
    {SCALAR(And64), [](U64 a, U64 b) { return a & b; }, FamC},
    {SCALAR(Or64), [](U64 a, U64 b) { return a | b; }, FamC},
    {SCALAR(Xor64), [](U64 a, U64 b) { return a ^ b; }, FamC},
    {SCALAR(ShiftLeft64), [](U64 a, WideCount b) { return a << (b & 63); }, FamC},
    {SCALAR(ShiftRight64), [](U64 a, WideCount b) { return a >> (b & 63); }, FamC},
    {SCALAR(ShiftRightSigned64), [](S64 a, WideCount b) { return a >> (b & 63); }, FamC},

    {BOTH(CountBits), [](U a) { return static_cast<U>(std::popcount(a)); }},
    {BOTH(LeadingZeros), [](U a) { return static_cast<U>(std::countl_zero(a)); }},
    // Places of bits: all ones where there is no such bit.
    {BOTH(FirstBitHigh), HighestBit},
    {BOTH(FirstBitHighSigned), [](S a) { return HighestBit(static_cast<U>(a < 0 ? ~a : a)); }},
    {BOTH(FirstBitLow), [](U a) { return a ? static_cast<U>(std::countr_zero(a)) : ~0u; }},
    {BOTH(ReverseBits),
     [](U a) {
         U reversed = 0;
         // Bit 0 is taken first and then pushed up by the 31 that follow, so it ends as bit 31.
         for (uint32_t bit = 0; bit < 32; ++bit)
             reversed = reversed << 1 | (a >> bit & 1);
         return reversed;
     }},
    {BOTH(BitExtractU32), [](Count width, Count offset, U a) { return a >> (offset & 31) & LowBits(width); }},
    {BOTH(BitExtractS32),
     [](Count width, Count offset, S a) {
         const U field = static_cast<U>(a >> (offset & 31)) & LowBits(width);
         // The top bit of the field, or 0 for an empty field. Flipping that bit and subtracting it
         // extends the sign: for a width of 4 and a field of 15, the sign is 8 and (15 ^ 8) - 8 is
         // -1. A width of 0 or 32 gives 0.
         const U sign = (LowBits(width) + 1) >> 1;
         return static_cast<S>((field ^ sign) - sign);
     }},
    {BOTH(BitMerge),
     [](Mask mask, U inserted, U base) {
         // The inserted value is moved up to the lowest bit of the mask: 5 under 0xF0 becomes
         // 0x50. An empty mask has no lowest bit, and std::countr_zero would return 32, an
         // undefined shift, so the base is returned instead.
         return mask ? Merge(mask, inserted << std::countr_zero(U{mask}), base) : base;
     }},
    {BOTH(BitInsert),
     [](Count width, Count offset, U inserted, U base) {
         // Here the offset places the value and not the mask, so an empty field needs no case of
         // its own: a width of 0 or 32 makes the mask 0 and leaves the base.
         return Merge(FieldMask(width, offset), inserted << (offset & 31), base);
     }},
};

// These functions take All, because a channel reads values of others, and Element to know which
// channel it is. For channel 7 the coarse differences are a[5] - a[4] in x and a[6] - a[4] in y,
// the fine ones a[7] - a[6] and a[7] - a[5].
const Row kAcrossChannels[] = {
    // Differences within the two by two pixels that belong together: one for all, or one a row or column.
    {SCALAR(DerivativeXCoarse), [](All<F> a, Element i) { return a[Quad(i) + 1] - a[Quad(i)]; }},
    {SCALAR(DerivativeYCoarse), [](All<F> a, Element i) { return a[Quad(i) + 2] - a[Quad(i)]; }},
    {SCALAR(DerivativeXFine), [](All<F> a, Element i) { return a[i | 1] - a[i & ~1u]; }},
    {SCALAR(DerivativeYFine), [](All<F> a, Element i) { return a[i | 2] - a[i & ~2u]; }},

    {{ScalarIndexedRead, ScalarIndirectRead}, [](All<U> run, ByteOffset offset) { return run[offset / 4]; }},
    {SCALAR(RegisterWindowMove),
     [](All<U> first, All<U> second, Constant<kWindows> start, Element i, const OperationRun& run) {
         // The two sources are read as one sequence. With eight channels and start 3, channels 0
         // to 4 get first[3] to first[7], and channels 5 to 7 get second[0] to second[2].
         return i + start < run.width ? first[i + start] : second[i + start - run.width];
     }},
    {SCALAR(InsertElement),
     [](All<U, Extent::Register> old, Constant<kElements> place, All<U, Extent::Register> inserted,
        Element i) { return Whole<U>{i == place ? inserted[0] : old[i]}; }},
    {SCALAR(ConstantVector),
     [](Constant<kAnyInteger> a, Constant<kAnyInteger> b, Constant<kAnyInteger> c, Constant<kAnyInteger> d,
        Constant<kAnyInteger> e, Constant<kAnyInteger> f, Constant<kAnyInteger> g, Constant<kAnyInteger> h,
        Element i) {
         return Whole<U>{std::array<U, 8>{a, b, c, d, e, f, g, h}[i]};
     }},

    {SCALAR(PrefixSum),
     [](All<U> a, Element i, const OperationRun& run) {
         return PrefixSum(run, i, [&](uint32_t channel) { return a[channel]; });
     }},
    {SCALAR(PrefixSumMasked),
     [](All<U> a, All<U> bit, All<U, Extent::Register> header, Element i, const OperationRun& run) {
         return PrefixSum(run, i, [&](uint32_t channel) {
             // Each channel names a bit of the mask word and adds its value only if that bit is
             // set. MaskWord keeps 16 bits, so channels that name bit 16 or above add nothing.
             return MaskWord(header) >> (bit[channel] & 31) & 1 ? a[channel] : 0;
         });
     }},
    // The second source is one value for all channels.
    {SCALAR(OffsetUpdate), [](U a, All<U> base, U back) { return a + base[0] - back; }},

    // c0 x + c1 y + c3, with the x and y of eight channels in alternating registers.
    {SCALAR(Plane),
     [](All<F, Extent::Register, kNumbers> plane, All<F, Extent::TwiceChannels, kNumbers> position,
        Element i) {
         // Every sixteen elements hold x for eight channels and then y for the same eight. Channel
         // 10 reads its x from element 16 + 2 = 18 and its y from element 26.
         const D x = position[i / 8 * 16 + i % 8], y = position[i / 8 * 16 + 8 + i % 8];
         // plane[2] has no part in this. The constant term counts among the summands too, since it
         // can cancel the others.
         return Sum{plane[0] * x + plane[1] * y + plane[3],
                    std::max({std::fabs(plane[0] * x), std::fabs(plane[1] * y), std::fabs(D{plane[3]})})};
     },
     Steps(2)},
};

// What belongs to the thread as a whole.
const Row kThreadState[] = {
    // Threads of a group have scratch memory of 2^n KB each; the header was made for n + 1 of them.
    {SCALAR(ScratchHeader),
     [](All<U, Extent::Register> header, Element i) {
         const U thread = header[5] & 0xFF, size = header[3] & 0xF;
         // The header already contains thread * (size + 1) KB, and the difference to thread *
         // 2^size KB is added. For thread 2 and size 3 that is 2 * 1024 * (8 - 4) = 8192 bytes,
         // from 8 KB to the 16 KB needed. For sizes 0 and 1 both agree and nothing changes.
         const U start = (header[5] & ~0x3FFu) + thread * 1024 * ((1u << size) - (size + 1));
         // Only dword 5 changes, and its low ten bits, which hold the thread's number among
         // others, are put back. The new start is a multiple of 1024 and leaves them free.
         return Whole<U>{i == 5 ? start | (header[5] & 0x3FF) : header[i]};
     }},
    {SCALAR(TiledOffset),
     [](All<U, Extent::Register> pitch, All<U, Extent::Register> pixels, Element i, const OperationRun& run) {
         // Element i stands for four pixels: their position is in dword 2 + i, with x in the low
         // and y in the high word, and their mask is four bits from bit 4 * i. Element 1 reads
         // dword 3 and bits 4 to 7.
         const U at = pixels[2 + i % 4], mask = pixels[kMaskDword] >> 4 * i & 0xF;
         // A run has width / 4 such groups, two for eight channels. Elements beyond them, and
         // groups with an empty mask, receive 1 instead of an offset.
         const bool isQuad = i < run.width / 4 && mask != 0;
         return Whole<U>{isQuad ? TiledOffset(pitch[0], at & 0xFFFF, at >> 16) : 1};
     }},
    {SCALAR(ReadLowNineBits), [](All<U, Extent::Register> header) { return header[0] & 0x1FF; }},
    {SCALAR(ReadStateField),
     [](Constant<kFields> mask, const OperationRun& run) { return run.file[0] & mask; }, NumberedFile::State},
    {SCALAR(ReadControlRegister),
     [](Constant<kControlDwords> dword, const OperationRun& run) { return run.file[dword]; },
     NumberedFile::Control},
    {SCALAR(ReadFlagRegister),
     [](Constant<kFlagRegisters> flag, const OperationRun& run) {
         // Flag registers are 16 bits wide and lie in pairs in a dword: number 3 is the high half
         // of file[1].
         return run.file[flag / 2] >> 16 * (flag % 2) & 0xFFFF;
     },
     NumberedFile::Flags},
    {SCALAR(ReadFixedRegister),
     [](Constant<kElements> reg, Element i, const OperationRun& run) { return run.file[8 * reg + i]; },
     NumberedFile::General},
};

#undef BOTH
#undef SCALAR

// Opcode to meaning, built on the first call and then kept. The entries point into the row arrays
// above, which stay in place for the whole run. Those arrays are filled during static
// initialization, so nothing may ask before that: the table would be built from empty rows and
// stay so.
const std::array<const OperationMeaning*, kIROpcodeCount>& Meanings()
{
    static const auto kMeanings = [] {
        std::array<const OperationMeaning*, kIROpcodeCount> meanings{};
        // A new array of rows must be added to this list to be found. If two rows name the same
        // opcode, the later one replaces the earlier without notice.
        for (const std::span<const Row> rows : std::initializer_list<std::span<const Row>>{
                 kMoves, kCompares, kFloats, kConversions, kIntegers, kBits, kAcrossChannels, kThreadState})
            for (const Row& row : rows)
                for (const IROpcode opcode : row.opcodes)
                    if (opcode != IROpcode{})
                        meanings[static_cast<uint32_t>(opcode)] = &row.meaning;
        return meanings;
    }();
    return kMeanings;
}

// How many floats lie between two: 0 for equal bits, 1 for neighbours.
Integer StepsBetween(uint64_t a, uint64_t b, uint32_t width)
{
    const uint64_t sign = uint64_t{1} << (width - 1);
    // Float bits are a sign and a size, so the sizes of negative values are negated to put all
    // floats on one line of integers. Both zeros become 0 and are no step apart; the smallest
    // positive and the smallest negative number are two steps apart.
    const auto ordered = [sign](uint64_t bits) {
        const Integer size = bits & (sign - 1);
        return bits & sign ? -size : size;
    };
    const Integer apart = ordered(a) - ordered(b);
    return apart < 0 ? -apart : apart;
}

} // namespace

// The opcode is used as an index without a check, so it must be below kIROpcodeCount. Opcodes
// without a row give null.
const OperationMeaning* MeaningOf(IROpcode opcode) { return Meanings()[static_cast<uint32_t>(opcode)]; }

// Judges in order of strictness: equal bits pass, integers have no other chance, not-a-numbers
// match only each other, and the remaining floats are measured against the row's steps, either
// relative to the largest summand or as a count of floats.
bool IsAsGood(const OperationMeaning& meaning, uint32_t result, uint64_t value,
              const OperationResult& expected)
{
    const IRDataType type = meaning.results[result].type;
    const uint32_t width = 8 * GetDataTypeBytes(type);
    // 64 bits need their own case because a shift by the full width is undefined. Both values are
    // masked, since anything may stand above a narrower one.
    const uint64_t mask = width == 64 ? ~uint64_t{0} : (uint64_t{1} << width) - 1;
    const uint64_t wanted = expected.values[result] & mask;
    value &= mask;
    if (value == wanted || !IsFloat(type))
        return value == wanted;
    const Type native = type == IRDataType::F64 ? Type::F64 : type == IRDataType::F32 ? Type::F32 : Type::F16;
    const double a = static_cast<double>(FromBits(value, native).real);
    const double b = static_cast<double>(FromBits(wanted, native).real);
    // Must come before the distances: infinity and the first not-a-number have neighbouring bits
    // and would be one step apart, and any comparison with a not-a-number is false.
    if (std::isnan(a) || std::isnan(b))
        return std::isnan(a) && std::isnan(b);
    // An absolute bound for sums that may cancel. With two steps and a summand of 0.5 the results
    // may differ by 2 * 0.5 * 2^-23, about 1.2e-7, however close to zero the sum itself is.
    if (expected.summand != 0)
        return std::fabs(a - b) <= meaning.steps * expected.summand * std::numeric_limits<float>::epsilon();
    // With no steps allowed, this still accepts zeros of different sign. The largest finite number
    // and infinity count as neighbours, so a row with steps lets one stand for the other.
    return StepsBetween(value, wanted, width) <= meaning.steps;
}

} // namespace OXA::TestTools
