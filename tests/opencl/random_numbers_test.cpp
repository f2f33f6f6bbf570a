// Random kernels that compute with integers of 8, 16, 32 and 64 bits, in branches and loops.
#include "frontend/kernel_client.h"
#include "frontend/random_kernels.h"
#include "shared/kept_values.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <sstream>

namespace OXA {
namespace {

using TestTools::KernelClient;
using TestTools::Rounding;
using TestTools::Statement;
using TestTools::Surface;
using TestTools::Type;

// Random integer programs are compiled and run as kernels, while the same programs are followed
// item by item in plain C++. Each row of kOperations pairs kernel text with its meaning, and a
// Step draws row, registers and constants from one number. Writer turns a Step into text and Lane
// applies it to numbers, so both have to build it from the same value, hasWide and count. FaultOf
// puts loads and stores around the text, runs it for all items and reports the first value that
// differs. The tests at the end choose operations, families, widths and element sizes.
constexpr uint32_t kItems = 43, kValues = 8, kFactor = 1664525, kFewRegisters = 20;

using U = uint64_t;

// In the text, d is the destination, a to c are the sources and t is free. Capitals mean pairs of 64 bits.
struct Operation
{
    // Lines are parted by a line break, with none at the end, since Writer adds that one. A letter
    // is an operand where IsOperand() says so; names such as r3.xy pass unchanged. "D =" anywhere
    // in the text makes Lane write two values instead of one.
    const char* text;
    // A plain pointer: lambdas in the table cannot capture, and default arguments do not count, so
    // all three numbers are passed. Sources of 32 bits come with a clear upper half, pairs come
    // whole. Of the result Lane takes the low 32 bits for d and all 64 for D, so the upper bits of
    // a result for d may hold anything.
    U (*meaning)(U a, U b, U c);
    bool isWide = false; // needs registers of 64 bits
};

template <class T>
constexpr T As(U value)
{
    // Cuts to the low bits and reads them as T: 0x1FF is 511 as uint16_t, 255 as uint8_t and -1 as
    // int8_t. Going back to U then extends the sign, so -1 becomes all ones.
    return static_cast<T>(value);
}
template <class To, class From>
U Clamped(U value)
{
    // The text goes through a float as well, so the number is rounded before it is clamped. The
    // limits of the 8 and 16 bit types in use are exact as floats. Clamping has to come before the
    // cast, which is undefined for numbers out of range. For int8_t 300 becomes 127, and -200
    // becomes -128, or 0xFFFFFF80 in the result.
    const float number = static_cast<float>(As<From>(value));
    const float low = std::numeric_limits<To>::min(), high = std::numeric_limits<To>::max();
    return As<uint32_t>(static_cast<U>(static_cast<To>(std::min(std::max(number, low), high))));
}
template <class From>
U Float(U value)
{
    // The bits of the float, not its value as an integer: 1 gives 0x3F800000. Past 24 bits the
    // cast rounds, in the usual mode to the nearest with ties to even: 16777217 becomes 16777216.
    return std::bit_cast<uint32_t>(static_cast<float>(As<From>(value)));
}
// In a mode of the operation's own; those around it have the thread's.
template <class From, Rounding kRounding>
U RoundedFloat(U value, U, U)
{
    return TestTools::RoundToBits(As<From>(value), Type::F32, kRounding);
}
template <Rounding kRounding>
U RoundedHalf(U value, U, U)
{
    const auto number = static_cast<float>(As<int32_t>(value));
    return TestTools::RoundToBits(number, Type::F16, kRounding);
}
// A sign counts before the number is rounded, or behind that.
template <class From, Rounding kRounding>
U RoundedOpposite(U value, U, U)
{
    // Taken from 0 as U, where the lowest integer wraps to itself instead of overflowing. With Up,
    // 16777217 becomes -16777217 first and then -16777216; OppositeOfRounded gives -16777218 for
    // it.
    return TestTools::RoundToBits(As<From>(0 - value), Type::F32, kRounding);
}
template <class From, Rounding kRounding>
U OppositeOfRounded(U value, U, U)
{
    // Flips just the sign bit of the finished float. So 0 gives 0x80000000, negative zero, where
    // RoundedOpposite starts from the integer 0, which has no sign.
    return TestTools::RoundToBits(As<From>(value), Type::F32, kRounding) ^ 0x80000000;
}
template <Rounding kRounding>
U RoundedOppositeHalf(U value, U, U)
{
    return TestTools::RoundToBits(-static_cast<float>(As<int32_t>(value)), Type::F16, kRounding);
}
// Rows without c go through a lambda, so that c stays 0. Named directly in such a row, the
// function would add the third source.
template <class T>
U Product(U a, U b, U c = 0)
{
    // The low bits of a product and a sum do not depend on signs, so one unsigned multiplication
    // serves signed and unsigned types of up to 32 bits. It is done in uint32_t because uint16_t
    // would be promoted to int, and 65535 * 65535 overflows that. For int8_t, 100 * 3 is 300 and
    // comes out as 44.
    return static_cast<U>(As<T>(As<uint32_t>(a) * As<uint32_t>(b) + As<uint32_t>(c)));
}
template <class T>
U Magnitude(U value)
{
    // Widened first, so that the opposite of the lowest number of a smaller type fits: -128 gives
    // 128. Rows that bring this back to int8_t get -128 again, the wrapped result they expect
    // without sat.
    const auto number = static_cast<int64_t>(As<T>(value));
    return static_cast<U>(std::abs(number));
}
// From any bits.
template <class T>
U FromFloat(U a, U = 0, U = 0)
{
    // A double holds the limits of the types used here exactly. As a float, INT32_MAX would round
    // up to 2147483648, and casting a number clamped to that would be undefined.
    const double number = std::bit_cast<float>(As<uint32_t>(a));
    const double low = std::numeric_limits<T>::min(), high = std::numeric_limits<T>::max();
    // NaN is asked for first, since clamping would leave it NaN, and gives 0. Infinities go to the
    // limits, and the cast cuts toward zero: -1.5 gives -1 as int8_t and, clamped before, 0 as
    // uint8_t.
    return std::isnan(number) ? 0 : static_cast<U>(static_cast<T>(std::clamp(number, low, high)));
}
template <class T>
U FromDouble(U a, U, U)
{
    const double number = std::bit_cast<double>(a), low = std::numeric_limits<T>::min(),
                 high = std::numeric_limits<T>::max();
    return std::isnan(number) ? 0 : static_cast<U>(static_cast<T>(std::clamp(number, low, high)));
}
// The nearest number of a type. Results lie far inside 128 bits.
template <class To>
U Nearest(__int128 value)
{
    // A signed type of 128 bits holds the limits of int64_t and uint64_t side by side, so no
    // comparison mixes signs: -5 goes to 0 for uint64_t, and UINT64_MAX goes to INT64_MAX for
    // int64_t.
    const __int128 low = std::numeric_limits<To>::min(), high = std::numeric_limits<To>::max();
    return static_cast<U>(std::clamp(value, low, high));
}
template <class To, class From>
U Saturated(U value, U, U)
{
    // The source is read in its own type before it is clamped: the bits 0xFF are -1 as int8_t and
    // give 0 for uint8_t, while as uint8_t they are 255 and give 127 for int8_t.
    return Nearest<To>(As<From>(value));
}
template <class T>
U SaturatedSum(U a, U b, U)
{
    return Nearest<T>(__int128{As<T>(a)} + As<T>(b));
}
template <class T>
U SaturatedDifference(U a, U b, U)
{
    // Also stands for sums with -b. The exact difference is clamped, so -b does not wrap by
    // itself: 0 and -128 give 128 and then 127 for int8_t. Unsigned types stop at 0, as with 3 -
    // 5.
    return Nearest<T>(__int128{As<T>(a)} - As<T>(b));
}
template <class T>
U SaturatedProduct(U a, U b, U)
{
    return Nearest<T>(__int128{As<T>(a)} * As<T>(b));
}
template <class T>
U SaturatedProductAndSum(U a, U b, U c)
{
    // Clamped once, after the sum. For int8_t, 100, 2 and -100 give 200 - 100 = 100; clamping the
    // product first would leave 27.
    return Nearest<T>(__int128{As<T>(a)} * As<T>(b) + As<T>(c));
}
// Both halves lie between 2 and 4, and double.
U DoubledHalves(U a, U, U) { return (a & 0x03FF03FF) + 0x44004400; }
// The row that uses this masks each half to its ten low bits and sets 0x4000, which is 2, so the
// ten bits place the half between 2 and 4. It compares with 1107313152, or 0x42004200, the half 3
// in both places. Less than 3 therefore means that the ten bits are below 0x200.
U LesserHalves(U a, U, U)
{
    // Each half answers for itself with 16 ones or zeros. 0x01FF0200 has exactly 3 in its lower
    // half, which is not less, and a bit under 3 in its upper one: the result is 0xFFFF0000.
    return ((a & 0x3FF) < 0x200 ? 0xFFFF : 0) | ((a >> 16 & 0x3FF) < 0x200 ? 0xFFFF0000 : 0);
}
U Reversed(U value, U, U)
{
    U reversed = 0;
    for (uint32_t bit = 0; bit < 32; ++bit)
        reversed |= (value >> bit & 1) << (31 - bit);
    return reversed;
}
template <class T>
U All(bool holds)
{
    return holds ? ~T{0} : 0;
}

// clang-format off
constexpr Operation kOperations[] = {
    {"AddInt8 d = a, b", [](U a, U b, U) { return U(As<int8_t>(a + b)); }},
    {"AddUInt8 d = a, b", [](U a, U b, U) { return U(As<uint8_t>(a + b)); }},
    {"SubtractUInt8 d = a, b", [](U a, U b, U) { return U(As<uint8_t>(a - b)); }},
    {"AddInt16 d = a, -b", [](U a, U b, U) { return U(As<int16_t>(a - b)); }},
    {"AddUInt16 d = a, b", [](U a, U b, U) { return U(As<uint16_t>(a + b)); }},
    {"MultiplyAddInt8 d = a, b, c", Product<int8_t>},
    {"MultiplyAddUInt16 d = a, b, c", Product<uint16_t>},
    {"MultiplyInt16 d = a, b", [](U a, U b, U) { return Product<int16_t>(a, b); }},
    {"MultiplyUInt8 d = a, b", [](U a, U b, U) { return Product<uint8_t>(a, b); }},
    {"NegateInt8 d = a", [](U a, U, U) { return U(As<int8_t>(-a)); }},
    {"NegateInt16 d = a", [](U a, U, U) { return U(As<int16_t>(-a)); }},
    {"MaximumInt8 d = a, b", [](U a, U b, U) { return U(std::max(As<int8_t>(a), As<int8_t>(b))); }},
    {"MinimumUInt8 d = a, b", [](U a, U b, U) { return U(std::min(As<uint8_t>(a), As<uint8_t>(b))); }},
    {"MinimumInt16 d = a, b", [](U a, U b, U) { return U(std::min(As<int16_t>(a), As<int16_t>(b))); }},
    {"MaximumUInt16 d = a, b", [](U a, U b, U) { return U(std::max(As<uint16_t>(a), As<uint16_t>(b))); }},
    {"Or t = b, 1\nDivideInt8 d, t = a, t", [](U a, U b, U) { return U(As<int8_t>(As<int8_t>(a) / As<int8_t>(b | 1))); }},
    {"Or t = b, 1\nDivideUInt16 t, d = a, t", [](U a, U b, U) { return U(As<uint16_t>(a) % As<uint16_t>(b | 1)); }},
    {"Or t = b, 1\nDivideInt16 t, d = a, t", [](U a, U b, U) { return U(As<int16_t>(a) % As<int16_t>(b | 1)); }},
    {"Or t = b, 1\nDivideUInt t, d = a, t", [](U a, U b, U) { return U(As<uint32_t>(a) % As<uint32_t>(b | 1)); }},
    {"Or t = b, 3\nDivideInt d, t = a, t", [](U a, U b, U) { return U(As<int64_t>(As<int32_t>(a)) / As<int32_t>(b | 3)); }},
    {"CompareInt8.Less d = a, b", [](U a, U b, U) { return All<uint32_t>(As<int8_t>(a) < As<int8_t>(b)); }},
    {"CompareUInt8.GreaterEqual d = a, b", [](U a, U b, U) { return All<uint32_t>(As<uint8_t>(a) >= As<uint8_t>(b)); }},
    {"CompareInt16.Greater d = a, b", [](U a, U b, U) { return All<uint32_t>(As<int16_t>(a) > As<int16_t>(b)); }},
    {"CompareUInt16.Equal d = a, b", [](U a, U b, U) { return All<uint32_t>(As<uint16_t>(a) == As<uint16_t>(b)); }},
    {"SubtractUInt16 d = a, b", [](U a, U b, U) { return U(As<uint16_t>(a - b)); }},
    {"AddInt8 d = -a, |b|", [](U a, U b, U) { return U(As<int8_t>(Magnitude<int8_t>(b) - a)); }},
    {"AddInt16 d = |a|, b", [](U a, U b, U) { return U(As<int16_t>(Magnitude<int16_t>(a) + b)); }},
    {"MultiplyInt8 d = a, |b|", [](U a, U b, U) { return Product<int8_t>(a, Magnitude<int8_t>(b)); }},
    {"MultiplyAddInt16 d = |a|, b, -|c|", [](U a, U b, U c) { return Product<int16_t>(Magnitude<int16_t>(a), b, 0 - Magnitude<int16_t>(c)); }},
    {"NegateInt8 d = |a|", [](U a, U, U) { return U(As<int8_t>(0 - Magnitude<int8_t>(a))); }},
    {"MultiplyUInt16 d = a, b", [](U a, U b, U) { return Product<uint16_t>(a, b); }},
    {"MultiplyAddUInt8 d = a, b, c", Product<uint8_t>},
    {"MinimumInt8 d = a, b", [](U a, U b, U) { return U(std::min(As<int8_t>(a), As<int8_t>(b))); }},
    {"MaximumInt16 d = a, b", [](U a, U b, U) { return U(std::max(As<int16_t>(a), As<int16_t>(b))); }},
    {"MaximumUInt8 d = a, b", [](U a, U b, U) { return U(std::max(As<uint8_t>(a), As<uint8_t>(b))); }},
    {"MinimumUInt16 d = a, b", [](U a, U b, U) { return U(std::min(As<uint16_t>(a), As<uint16_t>(b))); }},
    {"Or t = b, 1\nDivideUInt8 d, t = a, t", [](U a, U b, U) { return U(As<uint8_t>(a) / As<uint8_t>(b | 1)); }},
    {"Or t = b, 1\nDivideInt8 t, d = a, t", [](U a, U b, U) { return U(As<int8_t>(As<int8_t>(a) % As<int8_t>(b | 1))); }},
    {"LeadingZeroCount16 d = a", [](U a, U, U) { return U(std::countl_zero(As<uint16_t>(a))); }},
    {"TrailingZeroCount8 d = a", [](U a, U, U) { return U(std::countr_zero(As<uint8_t>(a))); }},
    {"BitCount8 d = a", [](U a, U, U) { return U(std::popcount(As<uint8_t>(a))); }},
    {"LeadingZeroCount8 d = a", [](U a, U, U) { return U(std::countl_zero(As<uint8_t>(a))); }},
    {"TrailingZeroCount16 d = a", [](U a, U, U) { return U(std::countr_zero(As<uint16_t>(a))); }},
    {"BitCount16 d = a", [](U a, U, U) { return U(std::popcount(As<uint16_t>(a))); }},

    {"IntToInt8 d = a", [](U a, U, U) { return U(As<int8_t>(a)); }},
    {"IntToUInt16 d = a", [](U a, U, U) { return U(As<uint16_t>(a)); }},
    {"UIntToInt16 d = a", [](U a, U, U) { return U(As<int16_t>(a)); }},
    {"Int8ToInt d = a", [](U a, U, U) { return U(As<int8_t>(a)); }},
    {"Int8ToUInt16 d = a", [](U a, U, U) { return U(As<uint16_t>(As<int8_t>(a))); }},
    {"UInt8ToInt16 d = a", [](U a, U, U) { return U(As<uint8_t>(a)); }},
    {"Int16ToInt d = a", [](U a, U, U) { return U(As<int16_t>(a)); }},
    {"Int16ToUInt8 d = a", [](U a, U, U) { return U(As<uint8_t>(a)); }},
    {"UInt16ToUInt d = a", [](U a, U, U) { return U(As<uint16_t>(a)); }},
    {"Int8ToFloat d = a", [](U a, U, U) { return Float<int8_t>(a); }},
    {"UInt16ToFloat d = a", [](U a, U, U) { return Float<uint16_t>(a); }},
    {"IntToFloat d = a", [](U a, U, U) { return Float<int32_t>(a); }},
    {"IntToFloat t = a\nFloatToInt8 d = t", [](U a, U, U) { return Clamped<int8_t, int32_t>(a); }},
    {"UIntToFloat t = a\nFloatToUInt16 d = t", [](U a, U, U) { return Clamped<uint16_t, uint32_t>(a); }},
    {"IntToFloat t = a\nFloatToUInt8 d = t", [](U a, U, U) { return Clamped<uint8_t, int32_t>(a); }},
    {"IntToFloat t = a\nFloatToInt16 d = t", [](U a, U, U) { return Clamped<int16_t, int32_t>(a); }},

    {"FloatToInt8 d = a", FromFloat<int8_t>},
    {"FloatToUInt8 d = a", FromFloat<uint8_t>},
    {"FloatToInt16 d = a", FromFloat<int16_t>},
    {"FloatToUInt16 d = a", FromFloat<uint16_t>},
    {"FloatToInt d = a", FromFloat<int32_t>},
    {"FloatToUInt d = a", FromFloat<uint32_t>},
    {"Int16ToInt8 d = a", [](U a, U, U) { return U(As<int8_t>(a)); }},
    {"Int16ToUInt8 d = |a|", [](U a, U, U) { return U(As<uint8_t>(Magnitude<int16_t>(a))); }},
    {"Int8ToUInt8 d = |a|", [](U a, U, U) { return U(As<uint8_t>(Magnitude<int8_t>(a))); }},
    {"Int16ToUInt d = a", [](U a, U, U) { return U(As<int16_t>(a)); }},
    {"Int16ToInt d = -a", [](U a, U, U) { return 0 - U(As<int16_t>(a)); }},
    {"Int16ToUInt16 d = a", [](U a, U, U) { return U(As<uint16_t>(a)); }},
    {"Int8ToInt16 d = a", [](U a, U, U) { return U(As<int8_t>(a)); }},
    {"Int8ToUInt d = a", [](U a, U, U) { return U(As<int8_t>(a)); }},
    {"Int8ToUInt8 d = a", [](U a, U, U) { return U(As<uint8_t>(a)); }},
    {"IntToInt16 d = a", [](U a, U, U) { return U(As<int16_t>(a)); }},
    {"IntToUInt8 d = -a", [](U a, U, U) { return U(As<uint8_t>(0 - a)); }},
    {"UInt16ToInt d = a", [](U a, U, U) { return U(As<uint16_t>(a)); }},
    {"UInt16ToInt16 d = a", [](U a, U, U) { return U(As<int16_t>(a)); }},
    {"UInt16ToInt8 d = a", [](U a, U, U) { return U(As<int8_t>(a)); }},
    {"UInt16ToUInt8 d = a", [](U a, U, U) { return U(As<uint8_t>(a)); }},
    {"UInt8ToInt d = a", [](U a, U, U) { return U(As<uint8_t>(a)); }},
    {"UInt8ToInt8 d = a", [](U a, U, U) { return U(As<int8_t>(a)); }},
    {"UInt8ToUInt16 d = a", [](U a, U, U) { return U(As<uint8_t>(a)); }},
    {"UIntToInt8 d = a", [](U a, U, U) { return U(As<int8_t>(a)); }},
    {"UIntToUInt16 d = a", [](U a, U, U) { return U(As<uint16_t>(a)); }},
    {"UIntToUInt8 d = a", [](U a, U, U) { return U(As<uint8_t>(a)); }},
    {"Int16ToFloat d = a", [](U a, U, U) { return Float<int16_t>(a); }},
    {"UInt8ToFloat d = a", [](U a, U, U) { return Float<uint8_t>(a); }},

    {"IntToFloatTowardZero d = a", RoundedFloat<int32_t, Rounding::ToZero>},
    {"IntToFloatRoundMode1 d = a", RoundedFloat<int32_t, Rounding::Up>},
    {"IntToFloatRoundMode2 d = a", RoundedFloat<int32_t, Rounding::Down>},
    {"UIntToFloatTowardZero d = a", RoundedFloat<uint32_t, Rounding::ToZero>},
    {"UIntToFloatRoundMode1 d = a", RoundedFloat<uint32_t, Rounding::Up>},
    {"UIntToFloatRoundMode2 d = a", RoundedFloat<uint32_t, Rounding::Down>},
    {"IntToFloat t = a\nMultiplyFloat d = t, 0.7", [](U a, U, U) { return U(std::bit_cast<uint32_t>(static_cast<float>(As<int32_t>(a)) * 0.7f)); }},
    {"IntToFloat t = a\nAddFloat d = t, 0.7", [](U a, U, U) { return U(std::bit_cast<uint32_t>(static_cast<float>(As<int32_t>(a)) + 0.7f)); }},
    {"IntToFloat t = a\nFloatToHalf d = t", RoundedHalf<Rounding::Even>},
    {"IntToFloat t = a\nFloatToHalfTowardZero d = t", RoundedHalf<Rounding::ToZero>},
    {"IntToFloat t = a\nFloatToHalfRoundMode1 d = t", RoundedHalf<Rounding::Up>},
    {"IntToFloat t = a\nFloatToHalfRoundMode2 d = t", RoundedHalf<Rounding::Down>},

    {"PackBytes d = a, b, c, a", [](U a, U b, U c) { return U(As<uint8_t>(a) | As<uint8_t>(b) << 8 | As<uint8_t>(c) << 16 | U(As<uint8_t>(a)) << 24); }},
    {"PackWords d = a, b", [](U a, U b, U) { return As<uint16_t>(a) | U(As<uint16_t>(b)) << 16; }},
    {"UnpackWords t, d = a", [](U a, U, U) { return U(As<uint32_t>(a) >> 16); }},
    {"UnpackBytes t, t, d, t = a", [](U a, U, U) { return a >> 16 & 0xFF; }},
    {"UnpackWords d, t = a\nPackWords d = d, t", [](U a, U, U) { return a; }},
    {"UnpackWords d, t = a\nPackWords d = t, d", [](U a, U, U) { return U(std::rotl(As<uint32_t>(a), 16)); }},
    {"ShiftRightArithmetic d = a, b", [](U a, U b, U) { return U(As<int32_t>(a) >> b % 32); }},
    {"ShiftLeft d = a, b", [](U a, U b, U) { return a << b % 32; }},
    {"MultiplyAddInt d = a, b, c", Product<int32_t>},
    {"MultiplyInt d, t = a, b", [](U a, U b, U) { return U(As<int64_t>(As<int32_t>(a)) * As<int32_t>(b) >> 32); }},
    {"MultiplyUInt d, t = a, b", [](U a, U b, U) { return As<uint32_t>(a) * U(As<uint32_t>(b)) >> 32; }},
    {"BitFieldExtractInt d = 5, 7, a", [](U a, U, U) { return U(As<int32_t>(a << 20) >> 27); }},
    {"ConditionalMove.NonZero d = a, b, c", [](U a, U b, U c) { return As<uint32_t>(a) != 0 ? b : c; }},
    {"ShiftRightLogical d = a, b", [](U a, U b, U) { return U(As<uint32_t>(a) >> b % 32); }},
    {"ShiftLeftInt d = a, b", [](U a, U b, U) { return a << b % 32; }},
    {"ShiftRightInt d = a, b", [](U a, U b, U) { return U(As<int32_t>(a) >> b % 32); }},
    {"AddCarryUInt d, t = a, b", [](U a, U b, U) { return a + b; }},
    {"AddCarryUInt t, d = a, b", [](U a, U b, U) { return U(As<uint32_t>(a + b) < As<uint32_t>(a)); }},
    {"SubtractBorrowUInt d, t = a, b", [](U a, U b, U) { return a - b; }},
    {"SubtractBorrowUInt t, d = a, b", [](U a, U b, U) { return U(As<uint32_t>(a) < As<uint32_t>(b)); }},
    {"MaximumInt d = a, b", [](U a, U b, U) { return U(std::max(As<int32_t>(a), As<int32_t>(b))); }},
    {"MinimumInt d = a, b", [](U a, U b, U) { return U(std::min(As<int32_t>(a), As<int32_t>(b))); }},
    {"MaximumUInt d = a, b", [](U a, U b, U) { return U(std::max(As<uint32_t>(a), As<uint32_t>(b))); }},
    {"MinimumUInt d = a, b", [](U a, U b, U) { return U(std::min(As<uint32_t>(a), As<uint32_t>(b))); }},
    {"ClampInt d = a, -300, 70000", [](U a, U, U) { return U(std::clamp(As<int32_t>(a), -300, 70000)); }},
    {"ClampUInt d = a, 300, 70000", [](U a, U, U) { return U(std::clamp(As<uint32_t>(a), 300u, 70000u)); }},
    {"LeadingZeroCount d = a", [](U a, U, U) { return U(std::countl_zero(As<uint32_t>(a))); }},
    {"TrailingZeroCount d = a", [](U a, U, U) { return U(std::countr_zero(As<uint32_t>(a))); }},
    {"BitCount d = a", [](U a, U, U) { return U(std::popcount(As<uint32_t>(a))); }},
    {"FirstBitLow d = a", [](U a, U, U) { return As<uint32_t>(a) != 0 ? U(std::countr_zero(As<uint32_t>(a))) : ~U{0}; }},
    {"FirstBitHigh d = a", [](U a, U, U) { return As<uint32_t>(a) != 0 ? U(std::countl_zero(As<uint32_t>(a))) : ~U{0}; }},
    {"BitReverse t = a\nBitReverse t = t\nShiftRightLogical d = t, 3", [](U a, U, U) { return U(As<uint32_t>(a) >> 3); }},
    {"BitReverse d = a", Reversed},
    {"BitFieldExtractUInt d = 13, 11, a", [](U a, U, U) { return a >> 11 & 0x1FFF; }},
    {"BitFieldInsert d = 13, 11, a, b", [](U a, U b, U) { return (b & ~U{0xFFF800}) | (a & 0x1FFF) << 11; }},
    {"MultiplyInt t, d = a, b", [](U a, U b, U) { return Product<int32_t>(a, b); }},
    {"Not d = a", [](U a, U, U) { return ~a; }},
    {"And d = a, b", [](U a, U b, U) { return a & b; }},
    {"ExclusiveOr d = a, b", [](U a, U b, U) { return a ^ b; }},
    {"CompareInt.Less d = a, b", [](U a, U b, U) { return All<uint32_t>(As<int32_t>(a) < As<int32_t>(b)); }},
    {"CompareUInt.GreaterEqual d = a, b", [](U a, U b, U) { return All<uint32_t>(As<uint32_t>(a) >= As<uint32_t>(b)); }},
    {"CompareSelectUInt.Less d = a, b, c, a", [](U a, U b, U c) { return As<uint32_t>(a) < As<uint32_t>(b) ? c : a; }},
    {"FloatToInt t = a\nMove d = t", FromFloat<int32_t>},
    {"FloatToUInt t = a\nMove d = t", FromFloat<uint32_t>},
    {"AddUInt sat t = a, b\nMove d = t", SaturatedSum<uint32_t>},
    {"AddInt sat t = a, b\nMoveInt d = t", SaturatedSum<int32_t>},
    {"IntToUInt sat t = a\nMoveUInt d = t", Saturated<uint32_t, int32_t>},
    {"MaximumInt t = a, b\nMoveInt d = -t", [](U a, U b, U) { return 0 - U(std::max(As<int32_t>(a), As<int32_t>(b))); }},
    {"Or t = b, 3\nDivideInt t, d = a, t\nMove d = d", [](U a, U b, U) { return U(As<int64_t>(As<int32_t>(a)) % As<int32_t>(b | 3)); }},
    {"BitFieldExtractInt t = 17, 9, a\nMove d = t", [](U a, U, U) { return U(As<int32_t>(a << 6) >> 15); }},
    {"ShiftRightArithmetic t = a, 3\nMoveInt d = t", [](U a, U, U) { return U(As<int32_t>(a) >> 3); }},
    {"MultiplyUInt t, d = a, b\nMove d = t", [](U a, U b, U) { return As<uint32_t>(a) * U(As<uint32_t>(b)) >> 32; }},
    {"FloatToInt t = a\nShiftRightLogical d = t, 8", [](U a, U, U) { return U(As<uint32_t>(FromFloat<int32_t>(a)) >> 8); }},
    {"ShiftRightLogical t = a, 8\nInt16ToInt d = t", [](U a, U, U) { return U(As<int16_t>(As<uint32_t>(a) >> 8)); }},
    {"ShiftRightLogical t = a, 8\nUInt16ToFloat d = t", [](U a, U, U) { return Float<uint16_t>(As<uint32_t>(a) >> 8); }},
    {"ShiftRightArithmetic t = a, 16\nInt8ToFloat d = t", [](U a, U, U) { return Float<int8_t>(As<uint32_t>(a) >> 16); }},

    {"And t = a, 67044351\nOr t = t, 1073758208\nAddHalfPair d = t, t", DoubledHalves, true},
    {"And t = a, 67044351\nOr t = t, 1073758208\nMultiplyHalfPair d = t, 1073758208", DoubledHalves, true},
    {"And t = a, 67044351\nOr t = t, 1073758208\nMultiplyAddHalfPair d = t, 1006648320, t", DoubledHalves, true},

    {"And t = a, 67044351\nOr t = t, 1073758208\nCompareHalfPair.Less d = t, 1107313152", LesserHalves, true},
    {"IntToFloat t = a\nMoveFloatTowardZero d = t", [](U a, U, U) { return Float<int32_t>(a); }},
    {"IntToFloat t = a\nMoveFloatRoundMode0 d = t", [](U a, U, U) { return Float<int32_t>(a); }},
    {"UIntToFloat t = a\nMoveFloatRoundMode1 d = t", [](U a, U, U) { return Float<uint32_t>(a); }},
    {"IntToFloat t = a\nMoveFloatRoundMode2 d = t", [](U a, U, U) { return Float<int32_t>(a); }},

    {"IntToFloatTowardZero d = -a", RoundedOpposite<int32_t, Rounding::ToZero>},
    {"IntToFloatRoundMode1 d = -a", RoundedOpposite<int32_t, Rounding::Up>},
    {"IntToFloatRoundMode2 d = -a", RoundedOpposite<int32_t, Rounding::Down>},
    {"IntToFloatRoundMode1 t = a\nMoveFloat d = -t", OppositeOfRounded<int32_t, Rounding::Up>},
    {"IntToFloatRoundMode2 t = a\nMoveFloat d = -t", OppositeOfRounded<int32_t, Rounding::Down>},
    {"UIntToFloatRoundMode1 t = a\nMoveFloatRoundMode2 d = -t", OppositeOfRounded<uint32_t, Rounding::Up>},
    {"IntToFloat t = a\nFloatToHalfRoundMode1 d = -t", RoundedOppositeHalf<Rounding::Up>},
    {"IntToFloat t = a\nFloatToHalfRoundMode2 d = -t", RoundedOppositeHalf<Rounding::Down>},
    {"IntToFloat t = a\nMoveFloat t = -t\nFloatToHalfRoundMode2 d = t", RoundedOppositeHalf<Rounding::Down>},

    {"UInt16ToDouble D = a", [](U a, U, U) { return std::bit_cast<U>(static_cast<double>(As<uint16_t>(a))); }},
    {"UInt8ToDouble D = a", [](U a, U, U) { return std::bit_cast<U>(static_cast<double>(As<uint8_t>(a))); }},
    {"DoubleToInt16 d = A", FromDouble<int16_t>},
    {"DoubleToInt16 d = -A", [](U a, U b, U c) { return FromDouble<int16_t>(a ^ 1ull << 63, b, c); }},
    {"DoubleToUInt8 d = |A|", [](U a, U b, U c) { return FromDouble<uint8_t>(a & ~(1ull << 63), b, c); }},
    {"DoubleToUInt16 d = A", FromDouble<uint16_t>},
    {"DoubleToInt8 d = A", FromDouble<int8_t>},
    {"DoubleToUInt8 d = A", FromDouble<uint8_t>},
    {"IntToDouble D = a\nDoubleToInt16 t = D\nIntToInt64 D = t", [](U a, U, U) { return Nearest<int16_t>(As<int32_t>(a)); }, true},
    {"IntToDouble D = a\nDoubleToUInt16 t = D\nUIntToInt64 D = t", [](U a, U, U) { return Nearest<uint16_t>(As<int32_t>(a)); }, true},
    {"IntToDouble D = a\nDoubleToInt8 t = D\nIntToInt64 D = t", [](U a, U, U) { return Nearest<int8_t>(As<int32_t>(a)); }, true},
    {"UIntToDouble D = a\nDoubleToUInt8 t = D\nUIntToInt64 D = t", [](U a, U, U) { return Nearest<uint8_t>(As<uint32_t>(a)); }, true},

    {"AddInt64 D = A, B", [](U a, U b, U) { return a + b; }},
    {"SubtractUInt64 D = A, B", [](U a, U b, U) { return a - b; }},
    {"CompareUInt64.Less d = A, B", [](U a, U b, U) { return All<uint32_t>(a < b); }},
    {"CompareInt64.GreaterEqual d = A, B", [](U a, U b, U) { return All<uint32_t>(As<int64_t>(a) >= As<int64_t>(b)); }},
    {"MaximumInt64 D = A, B", [](U a, U b, U) { return U(std::max(As<int64_t>(a), As<int64_t>(b))); }, true},
    {"MinimumUInt64 D = A, B", [](U a, U b, U) { return std::min(a, b); }, true},
    {"MinimumInt64 D = A, B", [](U a, U b, U) { return U(std::min(As<int64_t>(a), As<int64_t>(b))); }, true},
    {"And64 D = A, B", [](U a, U b, U) { return a & b; }, true},
    {"ExclusiveOr64 D = A, B", [](U a, U b, U) { return a ^ b; }, true},
    {"Not64 D = A", [](U a, U, U) { return ~a; }, true},
    {"ShiftLeft64 D = A, B", [](U a, U b, U) { return a << b % 64; }, true},
    {"ShiftRightLogical64 D = A, B", [](U a, U b, U) { return a >> b % 64; }, true},
    {"ShiftRightArithmetic64 D = A, B", [](U a, U b, U) { return U(As<int64_t>(a) >> b % 64); }, true},
    {"IntToInt64 D = a", [](U a, U, U) { return U(As<int32_t>(a)); }, true},
    {"UIntToInt64 D = a", [](U a, U, U) { return U(As<uint32_t>(a)); }, true},
    {"Int8ToInt64 D = a", [](U a, U, U) { return U(As<int8_t>(a)); }, true},
    {"UInt8ToUInt64 D = a", [](U a, U, U) { return U(As<uint8_t>(a)); }, true},
    {"Int16ToInt64 D = a", [](U a, U, U) { return U(As<int16_t>(a)); }, true},
    {"UInt16ToInt64 D = a", [](U a, U, U) { return U(As<uint16_t>(a)); }, true},
    {"Int16ToInt64 D = |a|", [](U a, U, U) { return Magnitude<int16_t>(a); }, true},
    {"Int8ToUInt64 D = |a|", [](U a, U, U) { return Magnitude<int8_t>(a); }, true},
    {"Int16ToDouble D = |a|", [](U a, U, U) { return std::bit_cast<U>(static_cast<double>(Magnitude<int16_t>(a))); }},
    {"Int16ToInt64 D = -a", [](U a, U, U) { return 0 - U(As<int16_t>(a)); }, true},
    {"Int8ToUInt64 D = -a", [](U a, U, U) { return 0 - U(As<int8_t>(a)); }, true},
    {"Int8ToInt64 D = -|a|", [](U a, U, U) { return 0 - Magnitude<int8_t>(a); }, true},
    {"Int16ToUInt64 D = |a|", [](U a, U, U) { return Magnitude<int16_t>(a); }, true},
    {"Int8ToDouble D = |a|", [](U a, U, U) { return std::bit_cast<U>(static_cast<double>(Magnitude<int8_t>(a))); }},
    {"Int16ToDouble D = -a", [](U a, U, U) { return std::bit_cast<U>(static_cast<double>(0 - static_cast<int>(As<int16_t>(a)))); }},
    {"Int64ToInt d = A", [](U a, U, U) { return a; }, true},
    {"Int64ToInt8 d = A\nInt8ToInt d = d", [](U a, U, U) { return U(As<int8_t>(a)); }, true},
    {"UInt64ToUInt16 d = A\nUInt16ToUInt d = d", [](U a, U, U) { return U(As<uint16_t>(a)); }, true},
    {"Int64ToFloat d = A", [](U a, U, U) { return Float<int64_t>(a); }, true},
    {"UInt64ToFloat d = A", [](U a, U, U) { return Float<uint64_t>(a); }, true},

    {"AddInt8 sat d = a, b", SaturatedSum<int8_t>},
    {"AddInt8 sat d = a, -b", SaturatedDifference<int8_t>},
    {"MultiplyInt8 sat d = a, b", SaturatedProduct<int8_t>},
    {"MultiplyAddInt8 sat d = a, b, c", SaturatedProductAndSum<int8_t>},
    {"AddUInt8 sat d = a, b", SaturatedSum<uint8_t>},
    {"SubtractUInt8 sat d = a, b", SaturatedDifference<uint8_t>},
    {"MultiplyUInt8 sat d = a, b", SaturatedProduct<uint8_t>},
    {"MultiplyAddUInt8 sat d = a, b, c", SaturatedProductAndSum<uint8_t>},
    {"AddInt16 sat d = a, b", SaturatedSum<int16_t>},
    {"AddInt16 sat d = a, -b", SaturatedDifference<int16_t>},
    {"MultiplyInt16 sat d = a, b", SaturatedProduct<int16_t>},
    {"MultiplyAddInt16 sat d = a, b, c", SaturatedProductAndSum<int16_t>},
    {"AddUInt16 sat d = a, b", SaturatedSum<uint16_t>},
    {"SubtractUInt16 sat d = a, b", SaturatedDifference<uint16_t>},
    {"MultiplyUInt16 sat d = a, b", SaturatedProduct<uint16_t>},
    {"MultiplyAddUInt16 sat d = a, b, c", SaturatedProductAndSum<uint16_t>},
    {"AddInt sat d = a, b", SaturatedSum<int32_t>},
    {"AddInt sat d = a, -b", SaturatedDifference<int32_t>},
    {"AddUInt sat d = a, b", SaturatedSum<uint32_t>},
    {"SubtractUInt sat d = a, b", SaturatedDifference<uint32_t>},
    {"NegateInt8 sat d = a", [](U a, U, U) { return Nearest<int8_t>(-As<int8_t>(a)); }},
    {"NegateInt16 sat d = a", [](U a, U, U) { return Nearest<int16_t>(-As<int16_t>(a)); }},
    {"Or t = b, 1\nDivideInt8 sat d, t = a, t", [](U a, U b, U) { return Nearest<int8_t>(As<int8_t>(a) / As<int8_t>(b | 1)); }},
    {"MaximumInt16 sat d = |a|, b", [](U a, U b, U) { return Nearest<int16_t>(std::max<int64_t>(std::abs(As<int16_t>(a)), As<int16_t>(b))); }},
    {"AddInt8 sat d = -a, |b|", [](U a, U b, U) { return Nearest<int8_t>(std::abs(As<int8_t>(b)) - As<int8_t>(a)); }},
    {"Int8ToUInt8 sat d = a", Saturated<uint8_t, int8_t>},
    {"Int8ToInt16 sat d = a", Saturated<int16_t, int8_t>},
    {"Int8ToUInt16 sat d = a", Saturated<uint16_t, int8_t>},
    {"Int8ToInt sat d = a", Saturated<int32_t, int8_t>},
    {"Int8ToUInt sat d = a", Saturated<uint32_t, int8_t>},
    {"Int8ToInt64 sat D = a", Saturated<int64_t, int8_t>, true},
    {"Int8ToUInt64 sat D = a", Saturated<uint64_t, int8_t>, true},
    {"UInt8ToInt8 sat d = a", Saturated<int8_t, uint8_t>},
    {"UInt8ToInt16 sat d = a", Saturated<int16_t, uint8_t>},
    {"UInt8ToUInt16 sat d = a", Saturated<uint16_t, uint8_t>},
    {"UInt8ToInt sat d = a", Saturated<int32_t, uint8_t>},
    {"UInt8ToUInt sat d = a", Saturated<uint32_t, uint8_t>},
    {"UInt8ToInt64 sat D = a", Saturated<int64_t, uint8_t>, true},
    {"UInt8ToUInt64 sat D = a", Saturated<uint64_t, uint8_t>, true},
    {"Int16ToInt8 sat d = a", Saturated<int8_t, int16_t>},
    {"Int16ToUInt8 sat d = a", Saturated<uint8_t, int16_t>},
    {"Int16ToUInt16 sat d = a", Saturated<uint16_t, int16_t>},
    {"Int16ToInt sat d = a", Saturated<int32_t, int16_t>},
    {"Int16ToUInt sat d = a", Saturated<uint32_t, int16_t>},
    {"Int16ToInt64 sat D = a", Saturated<int64_t, int16_t>, true},
    {"Int16ToUInt64 sat D = a", Saturated<uint64_t, int16_t>, true},
    {"UInt16ToInt8 sat d = a", Saturated<int8_t, uint16_t>},
    {"UInt16ToUInt8 sat d = a", Saturated<uint8_t, uint16_t>},
    {"UInt16ToInt16 sat d = a", Saturated<int16_t, uint16_t>},
    {"UInt16ToInt sat d = a", Saturated<int32_t, uint16_t>},
    {"UInt16ToUInt sat d = a", Saturated<uint32_t, uint16_t>},
    {"UInt16ToInt64 sat D = a", Saturated<int64_t, uint16_t>, true},
    {"UInt16ToUInt64 sat D = a", Saturated<uint64_t, uint16_t>, true},
    {"IntToInt8 sat d = a", Saturated<int8_t, int32_t>},
    {"IntToUInt8 sat d = a", Saturated<uint8_t, int32_t>},
    {"IntToInt16 sat d = a", Saturated<int16_t, int32_t>},
    {"IntToUInt16 sat d = a", Saturated<uint16_t, int32_t>},
    {"IntToUInt sat d = a", Saturated<uint32_t, int32_t>},
    {"IntToInt64 sat D = a", Saturated<int64_t, int32_t>, true},
    {"IntToUInt64 sat D = a", Saturated<uint64_t, int32_t>, true},
    {"UIntToInt8 sat d = a", Saturated<int8_t, uint32_t>},
    {"UIntToUInt8 sat d = a", Saturated<uint8_t, uint32_t>},
    {"UIntToInt16 sat d = a", Saturated<int16_t, uint32_t>},
    {"UIntToUInt16 sat d = a", Saturated<uint16_t, uint32_t>},
    {"UIntToInt sat d = a", Saturated<int32_t, uint32_t>},
    {"UIntToInt64 sat D = a", Saturated<int64_t, uint32_t>, true},
    {"UIntToUInt64 sat D = a", Saturated<uint64_t, uint32_t>, true},
    {"Int64ToInt8 sat d = A\nInt8ToInt d = d", Saturated<int8_t, int64_t>, true},
    {"Int64ToUInt8 sat d = A\nUInt8ToUInt d = d", Saturated<uint8_t, int64_t>, true},
    {"Int64ToInt16 sat d = A\nInt16ToInt d = d", Saturated<int16_t, int64_t>, true},
    {"Int64ToUInt16 sat d = A\nUInt16ToUInt d = d", Saturated<uint16_t, int64_t>, true},
    {"Int64ToInt sat d = A", Saturated<int32_t, int64_t>, true},
    {"Int64ToUInt sat d = A", Saturated<uint32_t, int64_t>, true},
    {"Int64ToUInt64 sat D = A", Saturated<uint64_t, int64_t>, true},
    {"UInt64ToInt8 sat d = A\nInt8ToInt d = d", Saturated<int8_t, uint64_t>, true},
    {"UInt64ToUInt8 sat d = A\nUInt8ToUInt d = d", Saturated<uint8_t, uint64_t>, true},
    {"UInt64ToInt16 sat d = A\nInt16ToInt d = d", Saturated<int16_t, uint64_t>, true},
    {"UInt64ToUInt16 sat d = A\nUInt16ToUInt d = d", Saturated<uint16_t, uint64_t>, true},
    {"UInt64ToInt sat d = A", Saturated<int32_t, uint64_t>, true},
    {"UInt64ToUInt sat d = A", Saturated<uint32_t, uint64_t>, true},
    {"UInt64ToInt64 sat D = A", Saturated<int64_t, uint64_t>, true},
    {"AddInt64 sat D = A, B", SaturatedSum<int64_t>},
    {"AddInt64 sat D = A, -B", SaturatedDifference<int64_t>},
    {"Int64ToInt sat d = -A", [](U a, U, U) { return Nearest<int32_t>(-__int128{As<int64_t>(a)}); }, true},
    {"SubtractUInt64 sat D = A, B", SaturatedDifference<uint64_t>},
    {"AddUInt64 sat D = A, B", SaturatedSum<uint64_t>, true},
    {"IntToFloat d = -a", [](U a, U, U) { return Float<int32_t>(0 - a); }},
    {"IntToFloat sat d = a", [](U a, U, U) { return Float<int32_t>(As<int32_t>(a) > 0); }},
    {"UInt8ToFloat sat d = a", [](U a, U, U) { return Float<int32_t>(As<uint8_t>(a) > 0); }},
    {"CompareInt8.Less d = -a, |b|", [](U a, U b, U) { return All<uint32_t>(-As<int8_t>(a) < std::abs(As<int8_t>(b))); }},
    {"CompareInt16.GreaterEqual d = |a|, b", [](U a, U b, U) { return All<uint32_t>(std::abs(As<int16_t>(a)) >= As<int16_t>(b)); }},
    {"MultiplyAddInt d = -a, b, |c|", [](U a, U b, U c) { return U(As<uint32_t>(Magnitude<int32_t>(c) - a * b)); }},
    {"ShiftRightArithmetic d = -a, b", [](U a, U b, U) { return U(As<int32_t>(0 - a) >> b % 32); }},
    // C knows no opposite of the lowest integer.
    {"ShiftRightArithmetic t = b, 1\nCompareSelectInt.Less d = a, -t, c, a", [](U a, U b, U c) { return As<int32_t>(a) < -(As<int32_t>(b) >> 1) ? c : a; }},
    {"MoveInt64 D = -A", [](U a, U, U) { return 0 - a; }, true},
    {"MaximumInt64 D = -A, B", [](U a, U b, U) { return U(std::max(As<int64_t>(0 - a), As<int64_t>(b))); }, true},
    {"CompareInt64.Less d = -A, |B|", [](U a, U b, U) { return All<uint32_t>(As<int64_t>(0 - a) < As<int64_t>(Magnitude<int64_t>(b))); }},
    {"AddInt64 D = |A|, -|B|", [](U a, U b, U) { return Magnitude<int64_t>(a) - Magnitude<int64_t>(b); }},
    {"Int64ToFloat d = -A", [](U a, U, U) { return Float<int64_t>(0 - a); }, true},
    {"Int64ToInt d = |A|", [](U a, U, U) { return Magnitude<int64_t>(a); }, true},

    // With more than the result needs. r3 is free for these.
    {"And t = b, 63\nShiftRightLogical64 D = A, t", [](U a, U b, U) { return a >> b % 64; }, true},
    {"And t = 63, b\nShiftLeft64 D = A, t", [](U a, U b, U) { return a << b % 64; }, true},
    {"Move t = 60\nOr t = t, 3\nAnd t = b, t\nIntToInt64 r3.xy = t\nShiftLeft64 D = r3.xyxy, r3.xyxy", [](U, U b, U) { return b % 64 << b % 64; }, true},
    {"UIntToUInt64 r3.xy = b\nAddUInt64 r3.xy = r3.xyxy, A\nUInt64ToUInt d = r3.xyxy", [](U a, U b, U) { return a + As<uint32_t>(b); }, true},
    {"Int8ToInt64 r3.xy = b\nExclusiveOr64 r3.xy = r3.xyxy, A\nShiftRightLogical64 r3.xy = r3.xyxy, 9\nInt64ToInt d = r3.xyxy", [](U a, U b, U) { return (a ^ U(As<int8_t>(b))) >> 9; }, true},
    {"UInt16ToInt64 r3.xy = b\nShiftLeft64 r3.xy = r3.xyxy, 13\nAddInt64 D = r3.xyxy, A", [](U a, U b, U) { return a + (U(As<uint16_t>(b)) << 13); }, true},
    {"ShiftRightArithmetic64 r3.xy = A, 40\nInt64ToInt16 t = r3.xyxy\nInt16ToInt d = t", [](U a, U, U) { return U(As<int16_t>(As<int64_t>(a) >> 40)); }, true},
    {"IntToUInt64 r3.xy = a\nShiftRightArithmetic64 r3.xy = r3.xyxy, 7\nUInt64ToUInt d = r3.xyxy", [](U a, U, U) { return U(As<int32_t>(a) >> 7); }, true},
    {"AddInt64 r3.xy = A, B\nShiftLeft r3.z = r3.x, 5\nShiftLeft r3.w = r3.y, 5\nShiftRightLogical r3.y = r3.x, 27\nOr r3.w = r3.y, r3.w\nAddInt64 D = r3.zwzw, A", [](U a, U b, U) { return (a + b) * 32 + a; }},
    {"ShiftRightArithmetic r3.y = a, 31\nShiftLeft r3.z = a, 9\nShiftLeft r3.w = r3.y, 9\nShiftRightLogical r3.y = a, 23\nOr r3.w = r3.w, r3.y\nAddInt64 D = r3.zwzw, B", [](U a, U b, U) { return U(As<int32_t>(a)) * 512 + b; }},
    {"AddInt64 r3.xy = A, B\nMultiplyUInt r3.w, r3.z = r3.x, 10\nMultiplyInt null, r3.y = r3.y, 10\nAddInt r3.w = r3.w, r3.y\nAddInt64 D = r3.zwzw, A", [](U a, U b, U) { return (a + b) * 10 + a; }},
    {"AddInt64 r3.xy = A, (3, 1, 3, 1)\nAddInt64 D = r3.xyxy, (4, 0, 4, 0)", [](U a, U, U) { return a + 0x100000007; }},
    {"And t = 255, a\nAnd t = t, 255\nUInt8ToUInt d = t", [](U a, U, U) { return a & 0xFF; }},
    {"BitFieldInsert t = 8, 24, a, 0\nShiftRightLogical d = t, 24", [](U a, U, U) { return a & 0xFF; }},
    {"AddInt t = a, 3\nAddInt t = 4, t\nShiftLeft d = t, 2", [](U a, U, U) { return (a + 7) * 4; }},
};
// clang-format on

// Whether a letter of the text stands for a register.
bool IsOperand(std::string_view text, size_t i)
{
    // A space, minus or bar has to stand before the letter, and a comma, bar, space, line break or
    // the end of the text behind it. In AddInt8 d = -a, |b| this accepts d, a and b, but not the
    // d's of Add. The first test keeps i - 1 inside the text, and | 32 lets capitals pass as well.
    return i != 0 && std::strchr(" -|", text[i - 1]) &&
           (i + 1 == text.size() || std::strchr(",| \n", text[i + 1])) && std::strchr("abcdt", text[i] | 32);
}
// Case counts here, so 'A' asks for a pair and finds none in a row that has just a. The A that
// begins AddInt64 is found and refused, so the search has to go on behind it.
bool Names(std::string_view text, char letter)
{
    for (size_t i = text.find(letter); i != text.npos; i = text.find(letter, i + 1))
        if (IsOperand(text, i))
            return true;
    return false;
}

// What one number stands for. Constants take the place of some sources.
struct Step
{
    static constexpr uint32_t kChosenLanes = 0x400; // in their state

    const Operation& operation;
    bool isPredicated;
    uint32_t destination;
    uint32_t sources[3];
    std::optional<uint32_t> constants[3];

    // The draws follow one another in a fixed order: the destination, then for each source its
    // place, whether it is constant and perhaps which constant, and the predicate last. Another
    // draw in between changes what comes behind it. Text and expected numbers would still agree,
    // as both come from here, but a value would then stand for another step. The count changes the
    // places too, so Writer and Lane must pass the same one.
    Step(uint32_t value, bool hasWide, uint32_t count) : operation(Choose(value, hasWide))
    {
        uint32_t bits = value * 0x9E3779B9;
        const auto below = [&bits](uint32_t limit) {
            bits = bits * kFactor + 1013904223;
            // The low bits of such a generator repeat after few draws, so the lowest eight are
            // dropped.
            return (bits >> 8) % limit;
        };
        destination = below(count);
        for (uint32_t i = 0; i < 3; ++i) {
            sources[i] = below(count);
            // Around the borders of 8, 16 and 32 bits, with shift counts such as 7, 8 and 16 among
            // them. They are unsigned, so the text writes the last one as 4294967295.
            constexpr uint32_t kConstants[] = {0,    1,    7,      8,      16,         0x7F,
                                               0x80, 0xFF, 0x8000, 0xFFFF, 0x80000000, ~0u};
            const std::string_view text = operation.text;
            bool hasModifier = false;
            // Looks for a minus or bar in front of the operand. Such a source gets no constant, as
            // the text would then hold -7 or |7| instead of a modified register. Capitals count
            // too, so -A is found for source 0.
            for (size_t at = 1; at < text.size(); ++at)
                hasModifier |= (text[at] | 32) == static_cast<char>('a' + i) && IsOperand(text, at) &&
                               text[at - 1] != ' ';
            // The draw stands on the left, so it is made in any case; just the second one, for
            // which constant, depends on the outcome. About one in five sources without a modifier
            // becomes constant.
            if (below(5) == 0 && !hasModifier)
                constants[i] = kConstants[below(std::size(kConstants))];
        }
        isPredicated = below(4) == 0 && TestTools::IsPredicable(operation.text);
    }

    static const Operation& Choose(uint32_t value, bool hasWide)
    {
        uint32_t row = value % std::size(kOperations);
        // Where a family has no wide rows, another row takes their place, found by the same jumps
        // each time. From row 0 the next is 0 again, so the first row must not be wide. Nor may
        // wide rows lead back to one another, or this does not end.
        while (kOperations[row].isWide && !hasWide)
            row = row * 7 % std::size(kOperations) / 2;
        return kOperations[row];
    }
};

constexpr uint32_t kFirstKept = 16;
// Whether a number stands for what is kept for another round.
bool IsKept(uint32_t value) { return value >> 29 == 5; }

// One item's run on the CPU. state goes with r0.x, values with r4, r5 and the registers of
// MoreValues, and kept with those from kFirstKept on. What Mix() does here has to match the text
// of Writer::Mix(), down to what is read before it is overwritten.
struct Lane
{
    uint32_t state;
    bool hasWide;
    std::vector<uint32_t> values;
    TestTools::KeptValues kept = {};

    void Mix(uint32_t value)
    {
        if (IsKept(value))
            return kept.Follow(value, state);
        const Step step(value, hasWide, static_cast<uint32_t>(values.size()));
        U sources[3];
        const std::string_view text = step.operation.text;
        for (uint32_t i = 0; i < 3; ++i) {
            const bool isWide = Names(text, static_cast<char>('A' + i));
            // A pair begins at an even place: source 7 reads values 6 and 7, the lower half first,
            // which the text calls r5.zwzw. The number of values is a multiple of 4, so first + 1
            // exists.
            const uint32_t first = step.sources[i] & ~1u;
            sources[i] = isWide ? values[first] | U{values[first + 1]} << 32 : values[step.sources[i]];
            // Takes the place of the register read above. The text names one number for a pair of
            // 64 bits, and both halves get it: 1 stands for 0x0000000100000001.
            if (step.constants[i])
                sources[i] = *step.constants[i] | (isWide ? U{*step.constants[i]} << 32 : 0);
        }
        const U result = step.operation.meaning(sources[0], sources[1], sources[2]);
        // A lane that is not chosen still mixes the old value of its destination into the state,
        // since that last line of the text has no predicate.
        if (step.isPredicated && !(state & Step::kChosenLanes)) {
            // keeps its values
        } else if (text.find("D =") != text.npos) {
            values[step.destination & ~1u] = static_cast<uint32_t>(result);
            values[step.destination | 1] = static_cast<uint32_t>(result >> 32);
        } else {
            values[step.destination] = static_cast<uint32_t>(result);
        }
        // Later predicates and the answers of Has() depend on the state, so a wrong result also
        // changes what follows. The drawn place is used, not the start of the pair: after a wide
        // result for place 5 it is the upper half.
        state = state * kFactor + values[step.destination];
    }
    bool Has(uint32_t bits, uint32_t) const { return (state & bits) != 0; }
};

// Long programs have more values than registers. What begins as others, and goes into the first one at last:
struct MoreValues
{
    const uint32_t end; // they follow the usual ones

    static MoreValues Of(uint32_t seed, uint32_t width)
    {
        // Four values at a time, so no register is half used. With width 16 there are up to 31
        // registers more, or 124 values; width 8 allows 63 registers and width 32 just 15. So the
        // further values of a thread stay under 2048 numbers of 32 bits.
        return {kValues + (TestTools::IsLong(seed) ? 4 * (seed / 8 % (512 / width)) : 0)};
    }
    static std::string NameOf(uint32_t value)
    {
        // Value 5 is in r5, and value 8 in the first register behind the kept ones: kFirst is two
        // registers short of that, and 8 / 4 adds them. The caller appends the component, v % 4.
        return "r" + std::to_string((value < kValues ? 4 : kFirst) + value / 4) + ".";
    }
    // Writes v0.x * factor + v for each further value; the other Begin() must give the same for an
    // item. Value 10 has the factor 1, so item 5 starts it with 15.
    std::string Begin() const
    {
        std::string text;
        for (uint32_t v = kValues; v < end; ++v)
            text += "MultiplyAddUInt " + NameOf(v) + "xyzw"[v % 4] + " = v0.x, " +
                    std::to_string(FactorOf(v)) + ", " + std::to_string(v) + "\n";
        return text;
    }
    // Folds the further values into r4.x in rising order. Each step multiplies what is already
    // there, so the order counts and has to be that of the other End(). Since they are read here,
    // they must survive the whole program, and a damaged one shows in value 0 without being stored
    // itself.
    std::string End() const
    {
        std::string text;
        for (uint32_t v = kValues; v < end; ++v)
            text += "MultiplyAddUInt r4.x = r4.x, " + std::to_string(kFactor) + ", " + NameOf(v) +
                    "xyzw"[v % 4] + "\n";
        return text;
    }
    void Begin(uint32_t item, std::vector<uint32_t>& values) const
    {
        for (uint32_t v = kValues; v < end; ++v)
            values.push_back(item * FactorOf(v) + v);
    }
    void End(std::vector<uint32_t>& values) const
    {
        for (uint32_t v = kValues; v < end; ++v)
            values[0] = values[0] * kFactor + values[v];
    }

private:
    // Behind the registers of the others.
    static constexpr uint32_t kFirst = kFirstKept + TestTools::KeptValues::kRegisters - kValues / 4;

    static uint32_t FactorOf(uint32_t value) { return value % 3 == 0 ? 0x9E3779B9 : value % 3; }
};

// The first values are in r4 and r5.
class Writer : public TestTools::BranchingText
{
public:
    Writer(bool hasWide, uint32_t count) : BranchingText("r1.x", 8), hasWide_(hasWide), count_(count) {}

    std::string Mix(uint32_t value) const override
    {
        if (IsKept(value))
            return TestTools::KeptValues::Text(kFirstKept, value, "r0.x");
        const Step step(value, hasWide_, count_);
        // A destination names its pair once, as xy or zw; a source names it twice, as xyxy or
        // zwzw. Of the numbers in r5, 5 as a written pair gives r5.xy, 7 gives r5.zw, and 6 alone
        // gives r5.z.
        const auto name = [](uint32_t number, bool isWide, bool isWritten) {
            const std::string reg = MoreValues::NameOf(number);
            const char* const pairs[] = {isWritten ? "xy" : "xyxy", isWritten ? "zw" : "zwzw"};
            return reg + (isWide ? pairs[number / 2 % 2] : std::string(1, "xyzw"[number % 4]));
        };
        const std::string predicate = step.isPredicated ? "(p0) " : "";
        std::string text = predicate;
        // These two lines have no predicate themselves, and they read r0.x before the step changes
        // it. r2.z is free for that, while r2.x and r2.y hold offsets that are needed again at the
        // end.
        if (step.isPredicated)
            text = "And r2.z = r0.x, " + std::to_string(Step::kChosenLanes) +
                   "\nCompareInt.NotEqual p0 = r2.z, 0\n" + predicate;
        const std::string_view form = step.operation.text;
        for (size_t i = 0; i < form.size(); ++i) {
            const char letter = form[i], lower = static_cast<char>(letter | 32);
            const uint32_t source = lower - 'a';
            // A row may have several lines, and each needs the predicate: a lane that is left out
            // must not change its destination in any of them. The first line has it already.
            if (i != 0 && form[i - 1] == '\n')
                text += predicate;
            // Operands are replaced and the rest is copied. d can be a source too, as in Move d =
            // d: then '=' stands two places before it, and a pair is written as a source. Behind a
            // comma it would be taken for a destination, which matters for D alone, as just pairs
            // are written differently.
            if (!IsOperand(form, i))
                text += letter;
            else if (lower == 't')
                text += "r1.y";
            else if (lower == 'd')
                text += name(step.destination, letter == 'D', form[i - 2] != '=');
            else if (step.constants[source])
                text += std::to_string(*step.constants[source]);
            else
                text += name(step.sources[source], letter != lower, false);
        }
        // The number written here is kFactor, and Lane::Mix() ends with the same sum. The
        // destination is named as a single component even for D, so one half of the pair enters
        // the state.
        return text + "\nMultiplyAddUInt r0.x = r0.x, 1664525, " + name(step.destination, false, false) +
               "\n";
    }

private:
    const bool hasWide_;
    const uint32_t count_; // of values
};

// Small elements of a picture, four rows for each register of a thread.
struct Blocks
{
    static constexpr uint32_t kPitch = 64;

    const uint32_t bytes, width; // of an element, and of a thread

    // 1 gives 0xFF and 2 gives 0xFFFF. 4 shifts by 0 and keeps all bits, so the comparison in
    // FaultOf serves buffers as well. 0 is not allowed, as it would shift by 32.
    uint32_t Mask() const { return ~0u >> (32 - 8 * bytes); }
    // The second register has small numbers from the beginning.
    std::string Read() const
    {
        // Finds the row from the item: the number of its thread times 8, then 4 more for the
        // second register. With width 16, item 21 gives 21 >> 1 = 10, then 8 without the low three
        // bits, and 12 in the end. PlaceOf() says the same for value 4: 21 / 16 * 8 + 4. The items
        // of a thread thus agree on one row.
        return "ShiftRightLogical r6.y = v0.x, " + std::to_string(width / 16) +
               "\nAnd r6.y = r6.y, 65528\nAddInt r6.y = r6.y, 4\nMove r6.x = 0\n" + "Read" + Name() +
               "r5.xyzw = r6.xy, u2" + Size() + "\n";
    }
    std::string Write() const
    {
        // r6.y still points at the rows of r5 since Read(), so r5 is written first, and r4 after
        // going up four rows. Nothing between the two may change r6.
        return "Write" + Name() + "u2.xyzw = r6.xy" + Size() + ", r5.xyzw\nAddInt r6.y = r6.y, -4\nWrite" +
               Name() + "u2.xyzw = r6.xy" + Size() + ", r4.xyzw";
    }
    Surface Fill(const std::vector<uint32_t>& values) const
    {
        Surface picture = Surface::Zeros(kPitch * kRows);
        picture.pitch = kPitch;
        // With elements of 4 bytes the picture stays zero, as the kernel uses buffers then.
        // Otherwise the first bytes of each value are copied, which are its low ones on a
        // little-endian host.
        for (uint32_t i = 0; i < values.size() && bytes < 4; ++i)
            std::memcpy(&picture.bytes[PlaceOf(i / kValues, i % kValues)], &values[i], bytes);
        return picture;
    }
    uint32_t Find(const Surface& picture, uint32_t item, uint32_t value) const
    {
        uint32_t found = 0;
        std::memcpy(&found, &picture.bytes[PlaceOf(item, value)], bytes);
        return found;
    }

private:
    // Enough for the narrowest width, 8: 43 items make 6 threads and so 48 rows. The last place,
    // value 7 of item 42, is in row 47.
    static constexpr uint32_t kRows = (kItems + 7) / 8 * kValues;

    uint32_t PlaceOf(uint32_t item, uint32_t value) const
    {
        // Each thread has eight rows, one for each value, and its items stand side by side. With
        // width 16 and 2 bytes, value 6 of item 21 is in row 14 at byte 10.
        return (item / width * kValues + value) * kPitch + item % width * bytes;
    }
    std::string Name() const { return "Block4Elements" + std::to_string(8 * bytes) + "Bit "; }
    std::string Size() const { return ", " + std::to_string(width) + ", 4"; }
};

// How the kernel fails to do what the program says; empty when it does. Elements of less than four bytes come
// and go in blocks, so that the compiler knows how many bits of its numbers others look at.
std::string FaultOf(const std::vector<Statement>& statements, const TestTools::KernelTarget& target,
                    uint32_t elementBytes)
{
    const bool hasWide = target.family >= RenderCoreFamily::FamC;
    const MoreValues more = MoreValues::Of(target.seed, target.width);
    KernelClient client(target.family);
    client.level = target.level;
    if (target.seed % 3 == 2) // so that some numbers wait in memory
        client.LimitRegisters(kFewRegisters, target.width);
    client.kernel->SetRequiredSimdWidth(target.width);
    // 43 is no multiple of 8, 16 or 32, so the last thread is partly filled: at width 8 it has 3
    // items.
    client.kernel->DeclareThreadGroupSize(kItems, 1, 1);
    client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
    // more.end / 4 also counts the two registers of the first eight values, which lie in r4 and
    // r5, so two are left to spare.
    client.kernel->DeclareTemporaryRegisters(kFirstKept + TestTools::KeptValues::kRegisters + more.end / 4);
    client.kernel->DeclareUAVRaw(0, false);
    client.kernel->DeclareUAVRaw(1, false);
    client.kernel->DeclareUAVTyped(2, SHADER_RESOURCE_TYPE::Texture2D,
                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
    Writer writer(hasWide, more.end);
    if (hasWide && target.width == 16)
        writer.UseJumps();
    const std::string text = writer.Write(statements);
    const bool hasBlocks = elementBytes < 4;
    const Blocks blocks{elementBytes, target.width};
    // r0.x starts as the state of the lanes below, 40503 * item + 12345. Each item owns 32 bytes
    // of a buffer: r2.x points at values 0 to 3, and r2.y, 16 bytes on, at 4 to 7. Without blocks
    // the latter come from u1 through its address, two as words and two as bytes. The address
    // moves 4 bytes each time, so just the low part of each number is read.
    client.Write(R"(
        MultiplyAddUInt r0.x = v0.x, 40503, 12345
        ShiftLeft r2.x = v0.x, 5
        LoadRaw r4.xyzw = r2.x, u0
        AddInt r2.y = r2.x, 16
        )" + (hasBlocks ? blocks.Read() : std::string(R"(AddressOf r3.xy = u1
        AddInt r3.x = r3.x, r2.y
        LoadWord r5.x = r3.xy, u1, 4
        AddInt r3.x = r3.x, 4
        LoadWord r5.y = r3.xy, u1.xxxx, 4
        AddInt r3.x = r3.x, 4
        LoadByte r5.z = r3.xy, u1.xxxx, 4
        AddInt r3.x = r3.x, 4
        LoadByte r5.w = r3.xy, u1.xxxx, 4
        )")) + TestTools::KeptValues::Begin(kFirstKept) +
                 more.Begin() + text + more.End() + (hasBlocks ? blocks.Write() : std::string(R"(
        StoreRaw u0.xyzw = r2.x, r4.xyzw
        StoreRaw u0.xyzw = r2.y, r5.xyzw)")));
    if (client.Compile() != ErrorCode::Success)
        return "no kernel for\n" + text;
    client.groupSize = {kItems, 1, 1};
    std::vector<uint32_t> values(kItems * kValues);
    // Three kinds in turn: large numbers, small ones from -3 to 3, and numbers below 4096. For i =
    // 1 this is 1 - 3 = -2, or 0xFFFFFFFE. kValues is no multiple of 3, so a place meets all three
    // kinds in different items.
    for (uint32_t i = 0; i < values.size(); ++i)
        values[i] = i % 3 == 0 ? i * 0x9E3779B9 : i % 3 == 1 ? i % 7 - 3 : i * 0x9E3779B9 >> 20;
    client.Buffer(0) = client.Buffer(1) = Surface::Buffer(values);
    client.Buffer(2) = blocks.Fill(values);
    if (target.family >= RenderCoreFamily::FamC) {
        constexpr uint32_t kAddress = 0x10000000;
        client.driverValues.emplace_back().fill(kAddress);
        // The text loads the second register through the address of u1. The memory there has to
        // hold the bytes of buffer 1, or the loads would see other numbers than the lanes.
        client.units.memory[kAddress] = client.Buffer(1).bytes;
    }
    client.mayCopyUndefined = true;
    client.Run({1, 1, 1});
    for (uint32_t i = 0; i < kItems; ++i) {
        Lane lane{
            i * 40503 + 12345, hasWide, {values.begin() + i * kValues, values.begin() + (i + 1) * kValues}};
        // Does to the numbers what loading did: values 4 and 5 came as words, 6 and 7 as bytes, or
        // all four as elements of a block. So 0xFFFFFFFE is 65534 as value 4 from the buffer, and
        // 254 as value 6. The first four were loaded whole.
        for (uint32_t v = 4; v < kValues; ++v) // the others come from smaller numbers
            lane.values[v] &= hasBlocks ? blocks.Mask() : v < 6 ? 0xFFFF : 0xFF;
        // They have to be there before the program is followed, since Mix() takes the number of
        // values as the count of its steps, and the writer was given more.end for it.
        more.Begin(i, lane.values);
        TestTools::Follow(statements, lane);
        more.End(lane.values);
        // Just the first eight are stored; the others show in value 0 after End(). Blocks return
        // the low bytes alone, so the expected number is masked for the comparison, while the
        // message shows it whole.
        for (uint32_t v = 0; v < kValues; ++v)
            if (const uint32_t found =
                    hasBlocks ? blocks.Find(client.Buffer(2), i, v) : client.Buffer(0).Dword(i * kValues + v);
                found != (lane.values[v] & blocks.Mask())) {
                std::ostringstream fault;
                fault << "value " << v << " of lane " << i << " is " << found << " instead of "
                      << lane.values[v] << " after\n"
                      << text << "\nin elements of " << elementBytes << " bytes";
                return fault.str();
            }
    }
    return "";
}

// Nothing else in the kernel tells that it has small numbers.
TEST(OpenCLRandomNumbers, ComputeAlone)
{
    // Three rounds through the table, one for each width: the remainder chooses the row and the
    // quotient the width. Values this small are not kept ones, so each makes a Step. Registers,
    // constants and predicates are drawn from the whole value and so can differ between rounds.
    for (uint32_t value = 0; value < 3 * std::size(kOperations); ++value)
        for (const RenderCoreFamily family : TestTools::kFamilies) {
            constexpr uint32_t kWidths[] = {8, 16, 32};
            const TestTools::KernelTarget target = {family, kWidths[value / std::size(kOperations)],
                                                    OPTIMIZER_LEVEL::Default};
            EXPECT_EQ(FaultOf({{.kind = Statement::kMix, .value = value}}, target, 4), "");
        }
}

TEST(OpenCLRandomNumbers, ComputeAloneForBlocks)
{
    for (uint32_t value = 0; value < 4 * std::size(kOperations); ++value) {
        const uint32_t round = value / std::size(kOperations);
        // Rounds 0 and 1 have width 8, rounds 2 and 3 width 16; even rounds use elements of 1 byte
        // and odd ones of 2. So a value's remainder meets each pair of them once. The family
        // changes from value to value, instead of all being tried for each.
        const TestTools::KernelTarget target = {TestTools::kFamilies[(value + round) % 4],
                                                8 + 8 * (round / 2), OPTIMIZER_LEVEL::Default};
        EXPECT_EQ(FaultOf({{.kind = Statement::kMix, .value = value}}, target, 1 + round % 2), "");
    }
}

TEST(OpenCLRandomNumbers, KeepTheWidthOfTheirTypes)
{
    TestTools::ExpectRandomKernelsToWork(24, [](const auto& statements, const auto& target) {
        // Threads of width 32 stay with buffers. For the others, seeds 8 to 15 use elements of 1
        // byte and 24 to 31 of 2, while 0 to 7 and 16 to 23 use buffers, and so on in turns of 32.
        const bool hasBlocks = target.width < 32 && target.seed / 8 % 2 != 0;
        return FaultOf(statements, target, hasBlocks ? 1 + target.seed / 16 % 2 : 4);
    });
}

} // namespace
} // namespace OXA
