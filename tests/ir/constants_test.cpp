/*
 * Checks the arithmetic on constants that folding relies on: widening halves, saturating floats,
 * converting a value to the form its destination stores, applying source modifiers, and looking up
 * the constant behind a source. Values travel as raw 32-bit patterns, with a float flag and a
 * packing beside them in SIRConstant. The expectations are therefore mostly bit patterns, and the
 * type passed in decides how they are read.
 */
#include "ir/constants.h"
#include "ir/values/folding.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <limits>

namespace OXA {
namespace {

TEST(Constants, WidensEveryHalfExactly)
{
    for (uint32_t half = 0; half < 0x10000; ++half) {
        const int exponent = half >> 10 & 31;
        const int fraction = half & 0x3FF;
        // Infinities and NaNs are compared as bits, since a NaN equals nothing, itself included.
        // The fraction moves up by 13 bits and the sign by 16: 0x7E00 becomes 0x7FC00000.
        if (exponent == 31) {
            const uint32_t bits = HalfToFloat(static_cast<uint16_t>(half));
            ASSERT_EQ(bits, (half & 0x8000) << 16 | 0x7F800000u | fraction << 13);
            continue;
        }
        // A normal half has an implied leading bit worth 1024: 0x3C00 has exponent 15 and gives
        // 1024 * 2^-10 = 1. With exponent 0 that bit is missing, so 0x0001 is 2^-24.
        const double magnitude =
            exponent ? std::ldexp(1024 + fraction, exponent - 25) : std::ldexp(fraction, -24);
        const double expected = half & 0x8000 ? -magnitude : magnitude;
        const float value = std::bit_cast<float>(HalfToFloat(static_cast<uint16_t>(half)));
        ASSERT_EQ(value, expected) << half;
        // Needed for 0x8000, because -0 and +0 compare as equal.
        ASSERT_EQ(std::signbit(value), (half & 0x8000) != 0) << half;
    }
}

TEST(Constants, SaturatesToTheUnitRange)
{
    // The smallest denormal must come through unchanged and not be flushed to zero.
    constexpr float kDenormal = std::numeric_limits<float>::denorm_min();
    for (const auto& [value, expected] :
         {std::pair{0.5f, 0.5f}, std::pair{2.0f, 1.0f}, std::pair{INFINITY, 1.0f}, std::pair{-3.0f, 0.0f},
          std::pair{NAN, 0.0f}, std::pair{kDenormal, kDenormal}})
        EXPECT_EQ(SaturateFloat(value), expected) << value;
    EXPECT_FALSE(std::signbit(SaturateFloat(-0.0f)));
}

TEST(Constants, ArriveAsTheDestinationStoresThem)
{
    constexpr uint32_t kOne = 0x3F800000;
    constexpr uint32_t kThird = 0x3EAAAAAB, kTenths = 0x3E99999A;
    struct Case
    {
        const char* name;
        IRDataType type;
        Packing packing;
        bool saturate, half;
        SIRConstant from;
        uint32_t to;
    };
    using enum IRDataType;
    // Saturating 300 to a byte gives 255, cutting it gives 300 - 256 = 44, and with neither flag
    // it stays. Saturated signed values keep their sign in all 32 bits, while cut ones do not.
    // Half precision rounds a float but leaves it a float: the low 13 bits of kThird, 0x0AAB, are
    // below the middle 0x1000 and drop away, whereas those of kTenths, 0x199A, round up.
    for (const Case& c : {
             Case{"u8, saturated", U32, Packing::Byte, true, false, {300}, 255},
             Case{"u8, cut", U32, Packing::Byte, false, true, {300}, 44},
             Case{"u8, left alone", U32, Packing::Byte, false, false, {300}, 300},
             Case{"s16, saturated", S32, Packing::Word, true, false, {0xFFFF0000}, 0xFFFF8000},
             Case{"s8, cut", S32, Packing::Byte, false, true, {0xFFFFFFFE}, 0xFE},
             Case{"f32, saturated", F32, Packing::Dword, true, false, {0x40000000, true}, kOne},
             Case{"half precision", F32, Packing::Word, false, true, {kThird, true}, 0x3EAAA000},
             Case{"half precision, upward", F32, Packing::Word, false, true, {kTenths, true}, 0x3E99A000},
             Case{"half bits into a float",
                  F32,
                  Packing::Dword,
                  false,
                  false,
                  {0x3C00, false, Packing::Word},
                  kOne},
             Case{"float into half bits",
                  U32,
                  Packing::Dword,
                  false,
                  false,
                  {kOne, true, Packing::Word},
                  0x3C00},
             Case{"float bits into an integer", U32, Packing::Dword, false, false, {kOne, true}, kOne},
         }) {
        SIRDestination destination;
        destination.type = c.type;
        destination.packing = c.packing;
        destination.saturate = c.saturate;
        destination.halfPrecision = c.half;
        const SIRConstant result = ConvertConstantForDestination(destination, c.from);
        EXPECT_EQ(result.value, c.to) << c.name;
        // The destination alone decides this: float bits put into an integer are no longer marked
        // as a float.
        EXPECT_EQ(result.isFloat, c.type == F32) << c.name;
        // The larger of the two in the order of the enum.
        EXPECT_EQ(result.packing, std::max(c.packing, c.from.packing)) << c.name;
    }
}

TEST(Constants, TakeTheModifiersOfASource)
{
    // The absolute value is taken before the sign is turned, so -1.0 with both stays -1.0 and 5
    // becomes -5. An unsigned value cannot be negated and gives no constant.
    EXPECT_EQ(ModifyConstant(0xBF800000, IRDataType::F32, true, true), 0xBF800000u);
    EXPECT_EQ(ModifyConstant(0xFFFFFFFB, IRDataType::S32, true, false), 5u);
    EXPECT_EQ(ModifyConstant(5, IRDataType::S32, true, true), 0xFFFFFFFBu);
    EXPECT_EQ(ModifyConstant(5, IRDataType::U32, false, true), std::nullopt);
}

TEST(Constants, AreFoundBehindRegisters)
{
    CConstantRegisterTable table;
    // Register 7 holds 5 as a whole and 9 under number 2. A lookup with number 1 finds nothing; it
    // does not fall back on the 5.
    ASSERT_TRUE(Ok(table.Insert(7, {.value = 5})));
    ASSERT_TRUE(Ok(table.Insert(7, 2, {.value = 9, .packing = Packing::Word})));
    SIRSource source;
    source.reg = 7;
    source.span = 1;
    source.negate = true;
    EXPECT_EQ(FindSourceConstant(source, IRDataType::S32, table)->value, static_cast<uint32_t>(-5));
    EXPECT_EQ(FindSourceConstant(source, IRDataType::S32, 2, table)->value, static_cast<uint32_t>(-9));
    EXPECT_EQ(FindSourceConstant(source, IRDataType::S32, 2, table)->packing, Packing::Word);
    EXPECT_FALSE(FindSourceConstant(source, IRDataType::S32, 1, table));
    EXPECT_FALSE(FindSourceConstant(source, IRDataType::U32, table)) << "no negative unsigned values";
    // The immediate has the number of the register on purpose: 5 would mean that the table was
    // asked, and -7 that the old negation was still there.
    source.MakeImmediate(7);
    EXPECT_EQ(FindSourceConstant(source, IRDataType::S32, table)->value, 7u);
    EXPECT_FALSE(FindSourceConstant(SIRSource(), IRDataType::S32, table));
}

} // namespace
} // namespace OXA
