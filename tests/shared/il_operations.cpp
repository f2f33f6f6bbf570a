// What the operations of the input language compute.
#include "shared/il_interpreter.h"

#include "il/opcode_table.h"
#include "ir/constants.h"
#include "native/packing.h"
#include "shared/conversion.h"

#include <algorithm>
#include <bit>
#include <cfenv>
#include <cmath>
#include <limits>

namespace OXA::TestTools {
namespace {

using Op = ILOpcode;
using Vector = ILInterpreter::Vector;
using F = float;
using S = int32_t;
using U = uint32_t;
using S16 = int16_t;
using U16 = uint16_t;
using S8 = int8_t;
using U8 = uint8_t;

// Reads a register's 32 bits as another type without changing them: 0x3F800000 as a float is 1. T
// has to be four bytes wide, or the cast does not compile.
template <class T>
T As(uint32_t bits)
{
    return std::bit_cast<T>(bits);
}

// Lets a meaning in numbers work on the bits of registers; one with a pair of results writes both.
template <class T, class Meaning, class Result, class... Numbers>
void Compute(const ILLane& lane, uint32_t (&results)[2], Result (*)(Numbers...))
{
    // The function pointer is never called. It is there so that the compiler deduces Numbers, and
    // the index sequence then takes as many sources as the meaning has parameters: one with two
    // reads s[0] and s[1].
    const Result value = [&]<size_t... I>(std::index_sequence<I...>)
    {
        // The meaning is made anew from its type, which works for lambdas without captures. A row
        // can therefore not carry state into its operation.
        return Meaning{}(As<T>(lane.s[I])...);
    }
    (std::index_sequence_for<Numbers...>());
    // A pair is recognised by its member `first`. A single result leaves results[1] as the caller
    // set it.
    if constexpr (requires { value.first; }) {
        results[0] = std::bit_cast<uint32_t>(value.first);
        results[1] = std::bit_cast<uint32_t>(value.second);
    } else {
        // The cast asks for a result of exactly 32 bits, so a meaning that returns a bool, a short
        // or a double does not compile here. That is why comparisons in the table are widened
        // before they are returned.
        results[0] = std::bit_cast<uint32_t>(value);
    }
}

// The second argument gives its type alone. The unary plus turns the lambda into a function
// pointer, from which Compute deduces the parameters.
template <class T, class Meaning>
constexpr ILOperation Row(Op opcode, Meaning, ILData reads)
{
    // isFloat follows T, the type that the sources are read as, and not the result: FloatToInt has
    // it, IntToFloat does not.
    return {opcode,
            [](const ILLane& lane, uint32_t(&results)[2]) { Compute<T, Meaning>(lane, results, +Meaning{}); },
            std::is_same_v<T, float>, reads};
}
// Arithmetic in these rows is done by the host's floats, so it leaves the host's floating-point
// flags behind, FE_INEXACT for one when a sum is rounded.
constexpr ILOperation Float(Op opcode, auto meaning) { return Row<F>(opcode, meaning, ILData::Float); }
constexpr ILOperation Signed(Op opcode, auto meaning) { return Row<S>(opcode, meaning, ILData::Int); }
constexpr ILOperation Unsigned(Op opcode, auto meaning) { return Row<U>(opcode, meaning, ILData::UInt); }
// Whose bits are the same with a sign and without one.
constexpr ILOperation Bits(Op opcode, auto meaning) { return Row<U>(opcode, meaning, ILData::None); }

// The type of the data is a template argument, since a lambda that captured it could not become
// the plain function pointer that a row holds. The comparison differs from instruction to
// instruction and comes with the lane.
template <ILData kData>
constexpr ILOperation Select(Op opcode)
{
    return {opcode,
            [](const ILLane& lane, uint32_t(&results)[2]) {
                // Sources 0 and 1 are compared, 2 is the answer if the comparison holds and 3 if
                // not. With Less and the sources 1, 2, 7 and 9, the result is 7. The chosen bits
                // are passed on untouched, whatever type was compared.
                results[0] = ILCompare(lane.comparison, kData, lane.s[0], lane.s[1]) ? lane.s[2] : lane.s[3];
            },
            false, kData};
}
template <ILData kData>
constexpr ILOperation Compare(Op opcode)
{
    return {opcode,
            [](const ILLane& lane, uint32_t(&results)[2]) {
                // True is a register full of ones, so that bitwise operations can combine and
                // negate the results of comparisons.
                results[0] = ILCompare(lane.comparison, kData, lane.s[0], lane.s[1]) ? UINT32_MAX : 0;
            },
            false, kData};
}

// Direct3D reads five bits of the width, OpenGL all of them.
U Mask(U width)
{
    // From 32 on the two readings part, so the flag marks the result as one that not everybody
    // would give, although no float is computed here.
    if (width > 31)
        std::feraiseexcept(FE_OVERFLOW);
    // A width of 5 gives 0x1F. A width of 32 counts as 0 and gives an empty mask, one of 33 counts
    // as 1. Cutting the width also keeps the shift below 32, beyond which C++ does not define it.
    return (1u << (width & 31)) - 1;
}

// What a number has behind its point goes, which makes nothing inexact.
template <class T>
T Floor(T a)
{
    // nearbyint is chosen because it does not raise FE_INEXACT when it drops a fraction, as rint
    // does.
    const T nearest = std::nearbyint(a);
    // Rounding to nearest may have gone up, which is taken back: 2.7 becomes 3 and then 2, and
    // -2.5 becomes -2 and then -3. Subtracting 1 is exact, as numbers too large to have a fraction
    // do not get here. A NaN fails the comparison and is returned.
    return nearest > a ? nearest - 1 : nearest;
}
template <class T>
T Truncate(T a)
{
    // The magnitude is rounded down and the sign put back, so -2.7 gives -2 and not -3. For -0.5
    // the result is -0, as the sign survives even where nothing else does.
    return std::copysign(Floor(std::fabs(a)), a);
}
template <class T>
auto ToInteger(auto number)
{
    // The fraction is removed before the conversion, so that Convert gets a whole number and a
    // lost fraction does not count as rounding. What becomes of numbers outside the range of T is
    // decided by Convert.
    return Convert<T>(Truncate(number));
}

// Of sources only the low bits count; results fill a register with their sign.
template <class From, class To, class Meaning, class Result, class... Numbers>
void ComputeSmall(const ILLane& lane, uint32_t (&results)[2], Result (*)(Numbers...))
{
    // Works as Compute does, with a function pointer to count the sources, but the meaning always
    // computes in 32-bit signed integers, whatever From is.
    const Result value = [&]<size_t... I>(std::index_sequence<I...>)
    {
        // The inner cast drops the upper bits and the outer one widens by the sign of From: 0x1FF
        // is -1 as S8 and 255 as U8.
        return Meaning{}(static_cast<S>(static_cast<From>(lane.s[I]))...);
    }
    (std::index_sequence_for<Numbers...>());
    // Here the type of the result decides. A sum of 200 becomes -56 as S8, which fills the
    // register as 0xFFFFFFC8, and stays 200 as U8. For a float the number itself is converted, so
    // 1 becomes 0x3F800000.
    const auto extend = [](S number) {
        if constexpr (std::is_same_v<To, F>)
            return std::bit_cast<U>(static_cast<F>(number));
        else
            return static_cast<U>(static_cast<To>(number));
    };
    // Both halves of a pair, such as quotient and remainder, are narrowed in the same way.
    if constexpr (requires { value.first; }) {
        results[0] = extend(value.first);
        results[1] = extend(value.second);
    } else {
        results[0] = extend(value);
    }
}
// To is the same as From unless a row converts. Unlike in Row, isFloat follows the type of the
// result here, so Int8ToFloat has it. `reads` is left at None for these rows.
template <class From, class To = From, class Meaning>
constexpr ILOperation Small(Op opcode, Meaning)
{
    return {opcode,
            [](const ILLane& lane, uint32_t(&results)[2]) {
                ComputeSmall<From, To, Meaning>(lane, results, +Meaning{});
            },
            std::is_same_v<To, F>};
}
template <class T>
constexpr ILOperation SmallFromFloat(Op opcode)
{
    // ToInteger returns the narrow type, and the assignment widens it by its sign: -1 as S8 fills
    // the register with ones, 255 as U8 stays 255.
    return {opcode,
            [](const ILLane& lane, uint32_t(&results)[2]) { results[0] = ToInteger<T>(As<F>(lane.s[0])); }};
}
template <class T>
void CompareSmall(const ILLane& lane, uint32_t (&results)[2])
{
    // After widening, a signed comparison is right for both kinds, as an unsigned number of 8 or
    // 16 bits never reaches the sign bit. 0xFF against 1 is less as S8, where it is -1, and
    // greater as U8, where it is 255.
    const auto extend = [](U value) { return static_cast<U>(static_cast<T>(value)); };
    results[0] =
        ILCompare(lane.comparison, ILData::Int, extend(lane.s[0]), extend(lane.s[1])) ? UINT32_MAX : 0;
}

// A conversion needs no arithmetic of its own. Narrowing to From before and extending to To
// afterwards do the work.
constexpr auto kCopy = [](S a) { return a; };
// The rows that use this give it at most 16 bits a source, so the sum fits into 32 bits and the
// signed addition cannot overflow.
constexpr auto kSum = [](S a, S b) { return a + b; };
constexpr auto kDifference = [](S a, S b) { return a - b; };
// Multiplies without signs, because 65535 * 65535 is too large for a signed integer, whose
// overflow is undefined. Unsigned it wraps to 0xFFFE0001, and the low 16 bits that are kept, 1,
// are the right ones.
constexpr auto kProduct = [](S a, S b) { return As<S>(static_cast<U>(a) * static_cast<U>(b)); };
// Product and sum wrap for the same reason as in kProduct. The low bits are the same with a sign
// and without one.
constexpr auto kProductAndSum = [](S a, S b, S c) {
    return As<S>(static_cast<U>(a) * static_cast<U>(b) + static_cast<U>(c));
};
// For the smallest S8, -128, this is 128, which the extension turns back into -128.
constexpr auto kNegative = [](S a) { return -a; };
constexpr auto kLarger = [](S a, S b) { return std::max(a, b); };
constexpr auto kSmaller = [](S a, S b) { return std::min(a, b); };
// Gives the quotient, then the remainder, which has the sign of the dividend: -7 by 2 is -3 and
// -1. Division of -128 by -1 gives 128, which fits here and narrows to -128.
constexpr auto kQuotient = [](S a, S b) {
    if (b == 0)
        std::feraiseexcept(FE_DIVBYZERO);
    // Without a divisor both results are -1, which narrows to all ones: 0xFF, for instance, as U8.
    // The division is never executed then, as C++ does not define it.
    return std::pair(b ? a / b : -1, b ? a % b : -1);
};

// Moves go through integers even when they are of floats, so a NaN keeps its bits and -0 its sign.
constexpr auto kSame = [](U a) { return a; };
// Serves signed and unsigned sums alike, as both wrap to the same bits: 0xFFFFFFFF + 1 is 0,
// whether that was -1 or the largest number.
constexpr auto kAdd = [](U a, U b) { return a + b; };
constexpr auto kZero = [](F) { return 0.0f; }; // one thread has no neighbours

// Parameters of a meaning stand in the order of the instruction's sources, which is why the bit
// field rows begin with the width. Results may come with floating-point flags: from the arithmetic
// itself, or raised by hand where an answer differs between machines. A new row needs an opcode
// that has none yet, since a search stops at the first match.
constexpr ILOperation kOperations[] = {
    Bits(Op::Move, kSame),
    Bits(Op::MoveInt, kSame),
    Bits(Op::MoveUInt, kSame),
    Bits(Op::MoveFloat, kSame),
    Select<ILData::Float>(Op::CompareSelectFloat),
    Select<ILData::Int>(Op::CompareSelectInt),
    Select<ILData::UInt>(Op::CompareSelectUInt),
    {Op::ConditionalMove,
     [](const ILLane& lane, uint32_t (&results)[2]) {
         // The two tests are folded into one comparison. With the test Zero, a source of 0 selects
         // s[1]; with another test, a source that is not 0 does. The source is tested as an
         // integer, so a float's -0 does not count as 0.
         results[0] = (lane.s[0] == 0) == (lane.test == ILTest::Zero) ? lane.s[1] : lane.s[2];
     }},
    Unsigned(Op::SwapConditional,
         [](U condition, U a, U b) { return condition ? std::pair(b, a) : std::pair(a, b); }),

    Float(Op::AddFloat, [](F a, F b) { return a + b; }),
    Float(Op::ArcCosine, [](F a) { return std::acos(a); }),
    Float(Op::ArcSine, [](F a) { return std::asin(a); }),
    Float(Op::ArcTangent, [](F a) { return std::atan(a); }),
    Float(Op::ClampFloat, [](F a, F b, F c) { return std::fmin(std::fmax(a, b), c); }),
    Float(Op::Cosine, [](F a) { return std::cos(a); }),
    Float(Op::DivideFloat, [](F a, F b) { return a / b; }),
    Float(Op::ExponentBase2, [](F a) { return std::exp2(a); }),
    Float(Op::ExponentNatural, [](F a) { return std::exp(a); }),
    Float(Op::Fraction, [](F a) { return a - Floor(a); }),
    Float(Op::Lerp,
          [](F t, F a, F b) {
              // The first source is the weight of the second: with t = 0.25, a = 8 and b = 4 the
              // result is 5.
              const F result = t * (a - b) + b;
              // With t = 1 and both a and b at -0, the difference a - b is 0 and the first form
              // ends at 0, while this one adds -0 to -0 and stays there.
              const F asKernels = t * a + (1 - t) * b; // which may be a zero of the other sign
              // Bits are compared because == takes 0 and -0 for the same. If the forms disagree,
              // in the sign of a zero or in rounding, the result is marked as inexact, so that
              // nobody insists on one of them.
              if (std::bit_cast<U>(result) != std::bit_cast<U>(asKernels))
                  std::feraiseexcept(FE_INEXACT);
              return result;
          }),
    Float(Op::LogarithmBase2, [](F a) { return std::log2(a); }),
    Float(Op::LogarithmNatural, [](F a) { return std::log(a); }),
    Float(Op::MultiplyAddFloat, [](F a, F b, F c) { return std::fma(a, b, c); }),
    Float(Op::MaximumFloat, [](F a, F b) { return std::fmax(a, b); }),
    Float(Op::MinimumFloat, [](F a, F b) { return std::fmin(a, b); }),
    Float(Op::MultiplyFloat, [](F a, F b) { return a * b; }),
    Float(Op::Power, [](F a, F b) { return std::pow(a, b); }),
    Float(Op::ReciprocalFloat, [](F a) { return 1 / a; }),
    Float(Op::RoundNearestEven, [](F a) { return std::nearbyint(a); }),
    Float(Op::RoundDown, [](F a) { return Floor(a); }),
    Float(Op::RoundUp, [](F a) { return -Floor(-a); }),
    Float(Op::RoundTowardZero, [](F a) { return Truncate(a); }),
    Float(Op::ReciprocalSquareRootFloat, [](F a) { return 1 / std::sqrt(a); }),
    Float(Op::SignFloat, [](F a) { return static_cast<F>((a > 0) - (a < 0)); }),
    Float(Op::Sine, [](F a) { return std::sin(a); }),
    Float(Op::SineCosine, [](F a) { return std::pair(std::sin(a), std::cos(a)); }),
    Float(Op::DivideFloatMacro, [](F a, F b) { return a / b; }),
    Float(Op::SquareRootFloatMacro, [](F a) { return std::sqrt(a); }),
    Float(Op::SquareRootFloat, [](F a) { return std::sqrt(a); }),
    Float(Op::Tangent, [](F a) { return std::tan(a); }),
    Float(Op::DerivativeX, kZero),
    Float(Op::DerivativeY, kZero),
    Float(Op::DerivativeXCoarse, kZero),
    Float(Op::DerivativeXFine, kZero),
    Float(Op::DerivativeYCoarse, kZero),
    Float(Op::DerivativeYFine, kZero),

    Bits(Op::AddInt, kAdd),
    Bits(Op::AddUInt, kAdd),
    Bits(Op::SubtractUInt, [](U a, U b) { return a - b; }),
    Signed(Op::DivideInt,
           [](S a, S b) {
               if (b == 0) // each generation has its own answer
                   std::feraiseexcept(FE_DIVBYZERO);
               // Divides in 64 bits, since the smallest integer by -1 is 2147483648, which
               // overflows 32. Narrowed again it is the smallest integer, with a remainder of 0. A
               // divisor of 0 gives -1 for both results.
               return std::pair(b ? S(int64_t{a} / b) : -1, b ? S(int64_t{a} % b) : -1);
           }),
    Unsigned(Op::DivideUInt, [](U a, U b) { return std::pair(b ? a / b : UINT32_MAX, b ? a % b : UINT32_MAX); }),
    Bits(Op::MultiplyAddInt, [](U a, U b, U c) { return a * b + c; }),
    Bits(Op::MultiplyAddUInt, [](U a, U b, U c) { return a * b + c; }),
    Signed(Op::MaximumInt, [](S a, S b) { return std::max(a, b); }),
    Signed(Op::MinimumInt, [](S a, S b) { return std::min(a, b); }),
    Signed(Op::ClampInt, [](S a, S b, S c) { return std::min(std::max(a, b), c); }),
    Signed(Op::MultiplyInt, [](S a, S b) { return std::pair(S(int64_t{a} * b >> 32), S(int64_t{a} * b)); }),
    Bits(Op::NegateInt, [](U a) { return 0 - a; }),
    Unsigned(Op::MaximumUInt, [](U a, U b) { return std::max(a, b); }),
    Unsigned(Op::MinimumUInt, [](U a, U b) { return std::min(a, b); }),
    Unsigned(Op::ClampUInt, [](U a, U b, U c) { return std::min(std::max(a, b), c); }),
    Unsigned(Op::MultiplyUInt, [](U a, U b) { return std::pair(U(uint64_t{a} * b >> 32), U(uint64_t{a} * b)); }),
    Unsigned(Op::AddCarryUInt, [](U a, U b) { return std::pair(a + b, U{a + b < a}); }),
    Unsigned(Op::SubtractBorrowUInt, [](U a, U b) { return std::pair(a - b, U{a < b}); }),
    Unsigned(Op::FirstBitHigh, [](U a) { return a ? U(std::countl_zero(a)) : UINT32_MAX; }),
    Unsigned(Op::FirstBitLow, [](U a) { return a ? U(std::countr_zero(a)) : UINT32_MAX; }),
    Unsigned(Op::LeadingZeroCount, [](U a) { return U(std::countl_zero(a)); }),
    Unsigned(Op::TrailingZeroCount, [](U a) { return U(std::countr_zero(a)); }),
    Unsigned(Op::BitCount, [](U a) { return U(std::popcount(a)); }),
    Unsigned(Op::BitFieldExtractUInt,
         [](U width, U offset, U value) { return value >> (offset & 31) & Mask(width); }),
    {Op::BitFieldExtractInt,
     [](const ILLane& lane, uint32_t (&results)[2]) {
         // Counting the bits of the mask gives the width as Mask understood it, with its cut to
         // five bits and its flag: 8 for 0xFF.
         const U width = std::popcount(Mask(lane.s[0])), unused = 32 - width;
         // Shifts with the sign, so a field that reaches beyond bit 31 is filled up with copies of
         // that bit.
         const S field = As<S>(lane.s[2]) >> (lane.s[1] & 31);
         // Pushes the field to the top and back, so that its highest bit becomes the sign. With
         // width 4, offset 4 and value 0xF0 the field is 0xF, goes to 0xF0000000 and returns as
         // -1. Width 0 is treated apart, as it would need a shift by 32.
         results[0] = width ? static_cast<S>(static_cast<U>(field) << unused) >> unused : 0;
     }},
    Signed(Op::FirstBitHighSigned,
           [](S a) {
               // Looks for the highest bit that differs from the sign. Inverting a negative number
               // turns that into a search for a one: -2 becomes 1, with 31 zeros before it.
               const U differing = a < 0 ? ~U(a) : U(a);
               // 0 and -1 have no such bit and give all ones, which no count can be.
               return differing ? U(std::countl_zero(differing)) : UINT32_MAX;
           }),
    Unsigned(Op::BitReverse,
         [](U a) {
             U reversed = 0;
             // Bit 0 goes to bit 31, bit 1 to bit 30 and so on, so 6 becomes 0x60000000.
             for (U bit = 0; bit < 32; ++bit)
                 reversed |= (a >> bit & 1) << (31 - bit);
             return reversed;
         }),
    Unsigned(Op::MaskedByteDifferenceSum,
         [](U reference, U other, U sum) {
             // Goes through the four bytes and adds their distances to the sum. A reference byte
             // of 0 is masked and adds nothing, whatever the other byte is. With the reference
             // 0x0503 and the other 0xFF000101, the bytes add 2 and 4, and the top one nothing.
             for (U shift = 0; shift < 32; shift += 8)
                 if (const S byte = reference >> shift & 0xFF)
                     sum += std::abs(byte - S(other >> shift & 0xFF));
             return sum;
         }),
    Unsigned(Op::BitFieldInsert,
         [](U width, U offset, U value, U base) {
             // Bits of the field that the shift moves beyond bit 31 are lost, so a field that does
             // not fit is cut and does not wrap around.
             const U field = Mask(width) << (offset & 31);
             // The mask removes what the value has above its width. Width 4, offset 8, value 0x12
             // and a base of ones give a field of 0xF00, of which the value sets 0x200, and
             // 0xFFFFF2FF in total.
             return (value << (offset & 31) & field) | (base & ~field);
         }),
    Bits(Op::ShiftLeftInt, [](U a, U b) { return a << (b & 31); }),
    Signed(Op::ShiftRightInt, [](S a, S b) { return a >> (b & 31); }),
    Unsigned(Op::And, [](U a, U b) { return a & b; }),
    Unsigned(Op::Not, [](U a) { return ~a; }),
    Unsigned(Op::Or, [](U a, U b) { return a | b; }),
    Signed(Op::ShiftRightArithmetic, [](S a, S b) { return a >> (b & 31); }),
    Bits(Op::ShiftLeft, [](U a, U b) { return a << (b & 31); }),
    Unsigned(Op::ShiftRightLogical, [](U a, U b) { return a >> (b & 31); }),
    Unsigned(Op::ExclusiveOr, [](U a, U b) { return a ^ b; }),
    Compare<ILData::Float>(Op::CompareFloat),
    Compare<ILData::Int>(Op::CompareInt),
    Compare<ILData::UInt>(Op::CompareUInt),

    {Op::FloatToHalf,
     [](const ILLane& lane, uint32_t (&results)[2]) {
         results[0] = FloatBitsToHalf(lane.s[0]);
         // Going back to 32 bits shows whether the half could hold the number: 1 returns
         // unchanged, 0.1 does not. The flag is raised by hand, so that it does not depend on how
         // the conversion works.
         if (HalfToFloat(static_cast<uint16_t>(results[0])) != lane.s[0])
             std::feraiseexcept(FE_INEXACT);
     },
     true},
    Bits(Op::HalfToFloat, [](U a) { return HalfToFloat(static_cast<uint16_t>(a)); }),
    Bits(Op::TypedMoveInt, kSame),
    Bits(Op::TypedMoveUInt, kSame),
    Bits(Op::TypedMoveFloat, kSame),
    Float(Op::FloatToInt, [](F a) { return ToInteger<S>(a); }),
    Float(Op::FloatToUInt, [](F a) { return ToInteger<U>(a); }),
    Signed(Op::IntToFloat, [](S a) { return static_cast<F>(a); }),
    Unsigned(Op::UIntToFloat, [](U a) { return static_cast<F>(a); }),
    Bits(Op::IntToUInt, kSame),
    Bits(Op::UIntToInt, kSame),

    Small<S8>(Op::AddInt8, kSum),
    Small<S8>(Op::DivideInt8, kQuotient),
    Small<S8>(Op::MultiplyAddInt8, kProductAndSum),
    Small<S8>(Op::MaximumInt8, kLarger),
    Small<S8>(Op::MinimumInt8, kSmaller),
    Small<S8>(Op::MultiplyInt8, kProduct),
    Small<S8>(Op::NegateInt8, kNegative),
    SmallFromFloat<S8>(Op::FloatToInt8),
    {Op::CompareInt8, CompareSmall<S8>},
    Small<U8>(Op::AddUInt8, kSum),
    Small<U8>(Op::DivideUInt8, kQuotient),
    Small<U8>(Op::MultiplyAddUInt8, kProductAndSum),
    Small<U8>(Op::MaximumUInt8, kLarger),
    Small<U8>(Op::MinimumUInt8, kSmaller),
    Small<U8>(Op::MultiplyUInt8, kProduct),
    Small<U8>(Op::SubtractUInt8, kDifference),
    SmallFromFloat<U8>(Op::FloatToUInt8),
    {Op::CompareUInt8, CompareSmall<U8>},
    Small<U8>(Op::LeadingZeroCount8, [](S a) { return std::countl_zero(static_cast<U8>(a)); }),
    Small<U8>(Op::TrailingZeroCount8, [](S a) { return std::countr_zero(static_cast<U8>(a)); }),
    Small<U8>(Op::BitCount8, [](S a) { return std::popcount(static_cast<U8>(a)); }),
    Small<S16>(Op::AddInt16, kSum),
    Small<S16>(Op::DivideInt16, kQuotient),
    Small<S16>(Op::MultiplyAddInt16, kProductAndSum),
    Small<S16>(Op::MaximumInt16, kLarger),
    Small<S16>(Op::MinimumInt16, kSmaller),
    Small<S16>(Op::MultiplyInt16, kProduct),
    Small<S16>(Op::NegateInt16, kNegative),
    SmallFromFloat<S16>(Op::FloatToInt16),
    {Op::CompareInt16, CompareSmall<S16>},
    Small<U16>(Op::AddUInt16, kSum),
    Small<U16>(Op::DivideUInt16, kQuotient),
    Small<U16>(Op::MultiplyAddUInt16, kProductAndSum),
    Small<U16>(Op::MaximumUInt16, kLarger),
    Small<U16>(Op::MinimumUInt16, kSmaller),
    Small<U16>(Op::MultiplyUInt16, kProduct),
    Small<U16>(Op::SubtractUInt16, kDifference),
    SmallFromFloat<U16>(Op::FloatToUInt16),
    {Op::CompareUInt16, CompareSmall<U16>},
    Small<U16>(Op::LeadingZeroCount16, [](S a) { return std::countl_zero(static_cast<U16>(a)); }),
    Small<U16>(Op::TrailingZeroCount16, [](S a) { return std::countr_zero(static_cast<U16>(a)); }),
    Small<U16>(Op::BitCount16, [](S a) { return std::popcount(static_cast<U16>(a)); }),
    Small<S, S16>(Op::IntToInt16, kCopy),
    Small<S, U16>(Op::IntToUInt16, kCopy),
    Small<S, S8>(Op::IntToInt8, kCopy),
    Small<S, U8>(Op::IntToUInt8, kCopy),
    Small<U, S16>(Op::UIntToInt16, kCopy),
    Small<U, U16>(Op::UIntToUInt16, kCopy),
    Small<U, S8>(Op::UIntToInt8, kCopy),
    Small<U, U8>(Op::UIntToUInt8, kCopy),
    Small<S16, S>(Op::Int16ToInt, kCopy),
    Small<S16, U>(Op::Int16ToUInt, kCopy),
    Small<S16, U16>(Op::Int16ToUInt16, kCopy),
    Small<S16, S8>(Op::Int16ToInt8, kCopy),
    Small<S16, U8>(Op::Int16ToUInt8, kCopy),
    Small<S16, F>(Op::Int16ToFloat, kCopy),
    Small<U16, S>(Op::UInt16ToInt, kCopy),
    Small<U16, U>(Op::UInt16ToUInt, kCopy),
    Small<U16, S16>(Op::UInt16ToInt16, kCopy),
    Small<U16, S8>(Op::UInt16ToInt8, kCopy),
    Small<U16, U8>(Op::UInt16ToUInt8, kCopy),
    Small<U16, F>(Op::UInt16ToFloat, kCopy),
    Small<S8, S>(Op::Int8ToInt, kCopy),
    Small<S8, U>(Op::Int8ToUInt, kCopy),
    Small<S8, S16>(Op::Int8ToInt16, kCopy),
    Small<S8, U16>(Op::Int8ToUInt16, kCopy),
    Small<S8, U8>(Op::Int8ToUInt8, kCopy),
    Small<S8, F>(Op::Int8ToFloat, kCopy),
    Small<U8, S>(Op::UInt8ToInt, kCopy),
    Small<U8, U>(Op::UInt8ToUInt, kCopy),
    Small<U8, S16>(Op::UInt8ToInt16, kCopy),
    Small<U8, U16>(Op::UInt8ToUInt16, kCopy),
    Small<U8, S8>(Op::UInt8ToInt8, kCopy),
    Small<U8, F>(Op::UInt8ToFloat, kCopy),
};

// --- 64-bit values

template <class T>
bool Holds(ILComparison comparison, T a, T b)
{
    // T decides the order, so one function serves floats, doubles and integers. With a NaN on
    // either side NotEqual holds and the other comparisons fail.
    switch (comparison) {
    case ILComparison::Greater:
        return a > b;
    case ILComparison::Equal:
        return a == b;
    case ILComparison::GreaterEqual:
        return a >= b;
    case ILComparison::Less:
        return a < b;
    case ILComparison::NotEqual:
        return a != b;
    case ILComparison::LessEqual:
        return a <= b;
    // No comparison, or one that is not listed, holds for nothing.
    default:
        return false;
    }
}

template <class T>
T FromBits(uint64_t bits)
{
    // Types of 32 bits take the lower half, and what is in the upper half makes no difference.
    if constexpr (sizeof(T) == sizeof(bits))
        return std::bit_cast<T>(bits);
    else
        return std::bit_cast<T>(static_cast<uint32_t>(bits));
}
uint64_t ToBits(auto value)
{
    // A result of 32 bits leaves the upper half 0, even if it is negative: the int -1 becomes
    // 0x00000000FFFFFFFF. Rows that give 64-bit integers therefore widen inside their meaning,
    // where the sign is still known.
    if constexpr (sizeof(value) == sizeof(uint64_t))
        return std::bit_cast<uint64_t>(value);
    else
        return std::bit_cast<uint32_t>(value);
}

template <class T, class Meaning, class Result, class... Numbers>
uint64_t ComputeWide(const uint64_t (&s)[3], Result (*)(Numbers...))
{
    // T is the type of the sources alone. ToBits looks at what the meaning returns, so a row can
    // read doubles and give an integer. At most three sources are available.
    return [&]<size_t... I>(std::index_sequence<I...>) { return ToBits(Meaning{}(FromBits<T>(s[I])...)); }
    (std::index_sequence_for<Numbers...>());
}
template <class T, class Meaning>
constexpr ILWideOperation Wide(Op opcode, ILData gives, Meaning)
{
    // What a row gives is named separately, since a conversion reads one type and gives another.
    // The comparison is ignored; rows that need it have a function of their own.
    return {opcode, gives,
            [](const uint64_t(&s)[3], ILComparison) { return ComputeWide<T, Meaning>(s, +Meaning{}); }};
}
using D = double;
constexpr ILWideOperation Doubles(Op opcode, auto meaning)
{
    return Wide<D>(opcode, ILData::Double, meaning);
}

using S64 = int64_t;
using U64 = uint64_t;
// Sums, bitwise operations and shifts to the left have the same bits with and without a sign, and
// unsigned ones may wrap. Where the sign matters, as in MaximumInt64 or an arithmetic shift, the
// table uses Wide with S64.
constexpr ILWideOperation Longs(Op opcode, auto meaning) { return Wide<U64>(opcode, ILData::Int64, meaning); }
template <class T>
uint64_t CompareWide(const uint64_t (&s)[3], ILComparison comparison)
{
    // True is ones in the lower half alone, as the result is a 32-bit one: ~0u is widened without
    // a sign.
    return Holds(comparison, std::bit_cast<T>(s[0]), std::bit_cast<T>(s[1])) ? ~0u : 0;
}

// Results narrower than 32 bits are widened within the meaning, as ToBits takes four or eight
// bytes. The narrow type decides how: from 0x1FF, Int64ToInt8 gives -1 and Int64ToUInt8 gives 255.
constexpr ILWideOperation kWideOperations[] = {
    Doubles(Op::MoveDouble, [](D a) { return a; }),
    {Op::ConditionalMoveDouble, ILData::Double,
     [](const uint64_t (&s)[3], ILComparison) { return s[0] ? s[1] : s[2]; }},
    Doubles(Op::AddDouble, [](D a, D b) { return a + b; }),
    Doubles(Op::MultiplyDouble, [](D a, D b) { return a * b; }),
    Doubles(Op::MultiplyAddDouble, [](D a, D b, D c) { return std::fma(a, b, c); }),
    Doubles(Op::MinimumDouble, [](D a, D b) { return std::fmin(a, b); }),
    Doubles(Op::MaximumDouble, [](D a, D b) { return std::fmax(a, b); }),
    Doubles(Op::ClampDouble, [](D a, D b, D c) { return std::fmin(std::fmax(a, b), c); }),
    Doubles(Op::FractionDouble, [](D a) { return a - Floor(a); }),
    Doubles(Op::ReciprocalSquareRootDouble, [](D a) { return 1 / std::sqrt(a); }),
    Doubles(Op::RoundNearestEvenDouble, [](D a) { return std::nearbyint(a); }),
    Doubles(Op::RoundDownDouble, [](D a) { return Floor(a); }),
    Doubles(Op::RoundUpDouble, [](D a) { return -Floor(-a); }),
    Doubles(Op::RoundTowardZeroDouble, [](D a) { return Truncate(a); }),
    Doubles(Op::SignDouble, [](D a) { return static_cast<D>((a > 0) - (a < 0)); }),
    Wide<D>(Op::DoubleToFloat, ILData::Float, [](D a) { return static_cast<F>(a); }),
    Wide<D>(Op::DoubleToUInt, ILData::UInt, [](D a) { return ToInteger<U>(a); }),
    Wide<D>(Op::DoubleToInt, ILData::Int, [](D a) { return ToInteger<S>(a); }),
    Wide<D>(Op::DoubleToInt16, ILData::Int, [](D a) { return static_cast<S>(ToInteger<S16>(a)); }),
    Wide<D>(Op::DoubleToUInt16, ILData::UInt, [](D a) { return static_cast<U>(ToInteger<U16>(a)); }),
    Wide<D>(Op::DoubleToInt8, ILData::Int, [](D a) { return static_cast<S>(ToInteger<S8>(a)); }),
    Wide<D>(Op::DoubleToUInt8, ILData::UInt, [](D a) { return static_cast<U>(ToInteger<U8>(a)); }),
    Wide<S>(Op::Int16ToDouble, ILData::Double, [](S a) { return static_cast<D>(static_cast<S16>(a)); }),
    Wide<S>(Op::UInt16ToDouble, ILData::Double, [](S a) { return static_cast<D>(static_cast<U16>(a)); }),
    Wide<S>(Op::Int8ToDouble, ILData::Double, [](S a) { return static_cast<D>(static_cast<S8>(a)); }),
    Wide<S>(Op::UInt8ToDouble, ILData::Double, [](S a) { return static_cast<D>(static_cast<U8>(a)); }),
    Wide<F>(Op::FloatToDouble, ILData::Double, [](F a) { return static_cast<D>(a); }),
    Wide<U>(Op::UIntToDouble, ILData::Double, [](U a) { return static_cast<D>(a); }),
    Wide<S>(Op::IntToDouble, ILData::Double, [](S a) { return static_cast<D>(a); }),
    Doubles(Op::DivideDouble, [](D a, D b) { return a / b; }),
    Doubles(Op::ReciprocalDouble, [](D a) { return 1 / a; }),
    Doubles(Op::SquareRootDouble, [](D a) { return std::sqrt(a); }),
    {Op::CompareDouble, ILData::UInt, CompareWide<D>},

    {Op::CompareInt64, ILData::UInt, CompareWide<S64>},
    {Op::CompareUInt64, ILData::UInt, CompareWide<U64>},
    {Op::SelectInt64, ILData::Int64, [](const uint64_t (&s)[3], ILComparison) { return s[0] ? s[1] : s[2]; }},
    Longs(Op::AddInt64, [](U64 a, U64 b) { return a + b; }),
    Longs(Op::AddUInt64, [](U64 a, U64 b) { return a + b; }),
    Longs(Op::SubtractUInt64, [](U64 a, U64 b) { return a - b; }),
    Longs(Op::MoveInt64, [](U64 a) { return a; }),
    Longs(Op::And64, [](U64 a, U64 b) { return a & b; }),
    Longs(Op::Or64, [](U64 a, U64 b) { return a | b; }),
    Longs(Op::ExclusiveOr64, [](U64 a, U64 b) { return a ^ b; }),
    Longs(Op::Not64, [](U64 a) { return ~a; }),
    Longs(Op::ShiftLeft64, [](U64 a, U64 b) { return a << (b & 63); }),
    Longs(Op::ShiftRightLogical64, [](U64 a, U64 b) { return a >> (b & 63); }),
    Wide<S64>(Op::ShiftRightArithmetic64, ILData::Int64, [](S64 a, S64 b) { return a >> (b & 63); }),
    Longs(Op::MaximumUInt64, [](U64 a, U64 b) { return std::max(a, b); }),
    Longs(Op::MinimumUInt64, [](U64 a, U64 b) { return std::min(a, b); }),
    Wide<S64>(Op::MaximumInt64, ILData::Int64, [](S64 a, S64 b) { return std::max(a, b); }),
    Wide<S64>(Op::MinimumInt64, ILData::Int64, [](S64 a, S64 b) { return std::min(a, b); }),
    Wide<S>(Op::IntToInt64, ILData::Int64, [](S a) { return static_cast<S64>(a); }),
    Wide<S>(Op::IntToUInt64, ILData::UInt64, [](S a) { return static_cast<S64>(a); }),
    Wide<U>(Op::UIntToInt64, ILData::Int64, [](U a) { return static_cast<S64>(a); }),
    Wide<U>(Op::UIntToUInt64, ILData::UInt64, [](U a) { return static_cast<S64>(a); }),
    Wide<U64>(Op::Int64ToInt, ILData::Int, [](U64 a) { return static_cast<U>(a); }),
    Wide<U64>(Op::Int64ToUInt, ILData::UInt, [](U64 a) { return static_cast<U>(a); }),
    Wide<U64>(Op::UInt64ToInt, ILData::Int, [](U64 a) { return static_cast<U>(a); }),
    Wide<U64>(Op::UInt64ToUInt, ILData::UInt, [](U64 a) { return static_cast<U>(a); }),
    Wide<S>(Op::Int16ToInt64, ILData::Int64, [](S a) { return static_cast<S64>(static_cast<S16>(a)); }),
    Wide<S>(Op::UInt16ToInt64, ILData::Int64, [](S a) { return static_cast<S64>(static_cast<U16>(a)); }),
    Wide<S>(Op::Int8ToInt64, ILData::Int64, [](S a) { return static_cast<S64>(static_cast<S8>(a)); }),
    Wide<S>(Op::UInt8ToUInt64, ILData::UInt64, [](S a) { return static_cast<S64>(static_cast<U8>(a)); }),
    Wide<U64>(Op::Int64ToInt16, ILData::Int, [](U64 a) { return static_cast<S>(static_cast<S16>(a)); }),
    Wide<U64>(Op::Int64ToUInt16, ILData::UInt, [](U64 a) { return static_cast<S>(static_cast<U16>(a)); }),
    Wide<U64>(Op::UInt64ToInt8, ILData::Int, [](U64 a) { return static_cast<S>(static_cast<S8>(a)); }),
    Wide<U64>(Op::UInt64ToUInt8, ILData::UInt, [](U64 a) { return static_cast<S>(static_cast<U8>(a)); }),
    Wide<S>(Op::Int16ToUInt64, ILData::UInt64, [](S a) { return static_cast<S64>(static_cast<S16>(a)); }),
    Wide<S>(Op::UInt16ToUInt64, ILData::UInt64, [](S a) { return static_cast<S64>(static_cast<U16>(a)); }),
    Wide<S>(Op::Int8ToUInt64, ILData::UInt64, [](S a) { return static_cast<S64>(static_cast<S8>(a)); }),
    Wide<S>(Op::UInt8ToInt64, ILData::Int64, [](S a) { return static_cast<S64>(static_cast<U8>(a)); }),
    Wide<U64>(Op::Int64ToInt8, ILData::Int, [](U64 a) { return static_cast<S>(static_cast<S8>(a)); }),
    Wide<U64>(Op::Int64ToUInt8, ILData::UInt, [](U64 a) { return static_cast<S>(static_cast<U8>(a)); }),
    Wide<U64>(Op::UInt64ToInt16, ILData::Int, [](U64 a) { return static_cast<S>(static_cast<S16>(a)); }),
    Wide<U64>(Op::UInt64ToUInt16, ILData::UInt, [](U64 a) { return static_cast<S>(static_cast<U16>(a)); }),
    Longs(Op::Int64ToUInt64, [](U64 a) { return a; }),
    Longs(Op::UInt64ToInt64, [](U64 a) { return a; }),
    Wide<S64>(Op::Int64ToFloat, ILData::Float, [](S64 a) { return static_cast<F>(a); }),
    Wide<U64>(Op::UInt64ToFloat, ILData::Float, [](U64 a) { return static_cast<F>(a); }),
    Wide<S64>(Op::Int64ToDouble, ILData::Double, [](S64 a) { return static_cast<D>(a); }),
    Wide<U64>(Op::UInt64ToDouble, ILData::Double, [](U64 a) { return static_cast<D>(a); }),
    Wide<F>(Op::FloatToInt64, ILData::Int64, [](F a) { return ToInteger<S64>(a); }),
    Wide<F>(Op::FloatToUInt64, ILData::UInt64, [](F a) { return ToInteger<U64>(a); }),
    Wide<D>(Op::DoubleToInt64, ILData::Int64, [](D a) { return ToInteger<S64>(a); }),
    Wide<D>(Op::DoubleToUInt64, ILData::UInt64, [](D a) { return ToInteger<U64>(a); }),
};

// The first operand is the new value or what is combined with the old one; in the compare rows it
// is what the old value has to equal, and the second operand replaces it. Op::None keeps the
// column of a form that does not exist. With returnsNew, a counter at 5 gives 5 when incremented,
// and 5 again when then decremented from 6. The float rows keep the old value if a NaN is
// compared.
constexpr ILAtomicOperation kAtomicOperations[] = {
    {{Op::AtomicAnd, Op::AtomicReturnAnd, Op::AtomicMultisampleAnd, Op::MemoryAtomicAnd},
     [](U old, U a, U) { return old & a; }},
    {{Op::AtomicOr, Op::AtomicReturnOr, Op::AtomicMultisampleOr, Op::MemoryAtomicOr},
     [](U old, U a, U) { return old | a; }},
    {{Op::AtomicExclusiveOr, Op::AtomicReturnExclusiveOr, Op::AtomicMultisampleExclusiveOr,
      Op::MemoryAtomicExclusiveOr},
     [](U old, U a, U) { return old ^ a; }},
    {{Op::AtomicCompareStore, Op::AtomicReturnCompareExchange, Op::AtomicMultisampleCompareExchange,
      Op::MemoryAtomicCompareExchange},
     [](U old, U a, U b) { return old == a ? b : old; }},
    {{Op::AtomicAdd, Op::AtomicReturnAdd, Op::AtomicMultisampleAdd, Op::MemoryAtomicAdd},
     [](U old, U a, U) { return old + a; }},
    {{Op::AtomicMaximumInt, Op::AtomicReturnMaximumInt, Op::AtomicMultisampleMaximumInt,
      Op::MemoryAtomicMaximumInt},
     [](U old, U a, U) { return static_cast<U>(std::max(static_cast<S>(old), static_cast<S>(a))); }},
    {{Op::AtomicMinimumInt, Op::AtomicReturnMinimumInt, Op::AtomicMultisampleMinimumInt,
      Op::MemoryAtomicMinimumInt},
     [](U old, U a, U) { return static_cast<U>(std::min(static_cast<S>(old), static_cast<S>(a))); }},
    {{Op::AtomicMaximumUInt, Op::AtomicReturnMaximumUInt, Op::AtomicMultisampleMaximumUInt,
      Op::MemoryAtomicMaximumUInt},
     [](U old, U a, U) { return std::max(old, a); }},
    {{Op::AtomicMinimumUInt, Op::AtomicReturnMinimumUInt, Op::AtomicMultisampleMinimumUInt,
      Op::MemoryAtomicMinimumUInt},
     [](U old, U a, U) { return std::min(old, a); }},
    {{Op::AtomicFloatFirst}, [](U old, U a, U) { return As<F>(old) < As<F>(a) ? a : old; }},
    {{Op::AtomicFloatSecond}, [](U old, U a, U) { return As<F>(a) < As<F>(old) ? a : old; }},
    {{Op::AtomicFloatCompareStore}, [](U old, U a, U b) { return As<F>(old) == As<F>(a) ? b : old; }},
    {{Op::None, Op::AtomicReturnExchange, Op::AtomicMultisampleExchange, Op::MemoryAtomicExchange},
     [](U, U a, U) { return a; }},
    {{Op::None, Op::AtomicReturnDecrement}, [](U old, U, U) { return old - 1; }, true},
    {{Op::None, Op::CounterIncrement}, [](U old, U, U) { return old + 1; }},
    {{Op::None, Op::CounterDecrement}, [](U old, U, U) { return old - 1; }, true},
};

template <uint32_t kComponents>
float DotProduct(const Vector& a, const Vector& b)
{
    // Starting from 0 instead would lose the sign, as 0 + -0 is 0.
    float sum = As<F>(a[0]) * As<F>(b[0]); // which may be -0
    // Adds from the second channel upwards. Each step may round, so another order can end in other
    // bits.
    for (uint32_t c = 1; c < kComponents; ++c)
        sum += As<F>(a[c]) * As<F>(b[c]);
    return sum;
}

// Takes a float and stores its bits in each channel, so an integer argument such as 1 arrives as
// 1.0.
Vector Replicate(float value)
{
    Vector result;
    result.fill(std::bit_cast<uint32_t>(value));
    return result;
}

template <uint32_t kComponents>
Vector Dot(const std::vector<Vector>& s)
{
    // Channels from kComponents on are not read, while the result goes to the whole vector.
    return Replicate(DotProduct<kComponents>(s[0], s[1]));
}

template <uint32_t kComponents>
Vector Normalize(const std::vector<Vector>& s)
{
    // The length comes from the first kComponents channels. A vector of length 0 makes the scale
    // infinite, and its zeros become NaN.
    const float scale = 1 / std::sqrt(DotProduct<kComponents>(s[0], s[0]));
    Vector result;
    // Channels that did not count for the length are scaled as well: Normalize2 turns 3, 4, 10, 5
    // into about 0.6, 0.8, 2 and 1.
    for (uint32_t c = 0; c < kChannelCount; ++c)
        result[c] = std::bit_cast<uint32_t>(As<F>(s[0][c]) * scale);
    return result;
}

// These mix channels, so they get whole vectors in place of the single channels of an ILLane. Each
// indexes its sources without a check and relies on the caller to pass as many as it reads.
constexpr ILVectorOperation kVectorOperations[] = {
    {Op::PackComponents,
     [](const std::vector<Vector>& s) {
         // Each source gives the channel of its own position: x of the first, y of the second, z
         // of the third and w of the fourth.
         return Vector{s[0][0], s[1][1], s[2][2], s[3][3]};
     }},
    {Op::SineCosineLegacy,
     [](const std::vector<Vector>& s) {
         // The cosine is of the source's x and the sine of its y, so both are of one angle only if
         // the operand repeats it.
         return Vector{std::bit_cast<U>(std::cos(As<F>(s[0][0]))), std::bit_cast<U>(std::sin(As<F>(s[0][1]))),
                       0, std::bit_cast<U>(1.0f)};
     }},
    {Op::Dot2, Dot<2>},
    {Op::Dot3, Dot<3>},
    {Op::Dot4, Dot<4>},
    {Op::DotHomogeneous,
     [](const std::vector<Vector>& s) { return Replicate(DotProduct<3>(s[0], s[1]) + As<F>(s[1][3])); }},
    {Op::Normalize2, Normalize<2>},
    {Op::Normalize3, Normalize<3>},
    {Op::Normalize4, Normalize<4>},
    {Op::CrossProduct,
     [](const std::vector<Vector>& s) {
         // Fills the vector with 1.0. The loop replaces x, y and z, and w keeps it.
         Vector result = Replicate(1);
         for (uint32_t c = 0; c < 3; ++c) {
             // The two other axes in cyclic order: 1 and 2 for x, 2 and 0 for y, 0 and 1 for z.
             // Swapping them would negate the result. The x axis with the y axis gives 1 in z.
             const uint32_t d = (c + 1) % 3, e = (c + 2) % 3;
             result[c] =
                 std::bit_cast<uint32_t>(As<F>(s[0][d]) * As<F>(s[1][e]) - As<F>(s[0][e]) * As<F>(s[1][d]));
         }
         return result;
     }},
};

template <class Operation, size_t kCount>
const Operation* Find(const Operation (&operations)[kCount], ILOpcode opcode)
{
    // Searches from the front, comparing the member `opcode` of each row. The pointer that is
    // returned leads into a constant table and stays valid; null means that the table has no row.
    const auto found = std::ranges::find(operations, opcode, &Operation::opcode);
    return found == std::end(operations) ? nullptr : found;
}

} // namespace

const ILOperation* FindILOperation(ILOpcode opcode) { return Find(kOperations, opcode); }
const ILWideOperation* FindILWideOperation(ILOpcode opcode) { return Find(kWideOperations, opcode); }
const ILVectorOperation* FindILVectorOperation(ILOpcode opcode) { return Find(kVectorOperations, opcode); }
const ILAtomicOperation* FindILAtomicOperation(ILOpcode opcode)
{
    // A row has several opcodes, so Find does not fit. Op::None is turned away because it fills
    // gaps in several rows and would match the first of them.
    for (const ILAtomicOperation& operation : kAtomicOperations)
        if (opcode != Op::None && std::ranges::count(operation.opcodes, opcode) != 0)
            return &operation;
    return nullptr;
}

bool ILCompare(ILComparison comparison, ILData data, uint32_t a, uint32_t b)
{
    // The same bits can be ordered in three ways: 0x80000000 against 0 is equal as floats, where
    // it is -0, less as Int and greater as UInt.
    if (data == ILData::Float)
        return Holds(comparison, As<F>(a), As<F>(b));
    if (data == ILData::Int)
        return Holds(comparison, As<S>(a), As<S>(b));
    // Whatever is neither Float nor Int is compared without a sign, None included.
    return Holds(comparison, a, b);
}

} // namespace OXA::TestTools
