/*
 * Checks that arithmetic folded at compile time gives the very bits expected for infinities, NaN,
 * signed zeros and denormals. The last argument of the arithmetic folds says whether denormals are
 * kept or count as zeros. Minimum and maximum have no such argument and return an optional, which
 * is empty where they give no answer.
 */
#include "ir/values/value_fold.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstdint>
#include <limits>

namespace OXA {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kTiny = std::numeric_limits<float>::denorm_min() * 100;
// The smallest normal number, so half of it is already a denormal.
constexpr float kLeast = std::numeric_limits<float>::min();
const float kNan = std::bit_cast<float>(0x7FFFFFFFu); // the only one that arithmetic makes

TEST(ValueFold, TreatsSpecialValuesAsTheHardwareDoes)
{
    struct Case
    {
        const char* what;
        float result;
        float expected;
    };
    // In the case of one rounding the exact product is 1 - 2^-46. Rounded by itself it would
    // become 1 and the sum 0, so -2^-46 appears only if product and sum are rounded together.
    const Case cases[] = {
        {"opposite infinities", FoldFloatAdd(kInfinity, -kInfinity, false), kNan},
        {"negative zeros", FoldFloatAdd(-0.0f, -0.0f, false), -0.0f},
        {"zeros of both signs", FoldFloatAdd(-0.0f, 0.0f, false), 0.0f},
        {"denormals count as zeros", FoldFloatAdd(-kTiny, kTiny * 2, false), 0.0f},
        {"unless they are kept", FoldFloatAdd(-kTiny, kTiny * 2, true), kTiny},
        {"a denormal result becomes zero", FoldFloatMultiply(-kLeast, 0.5f, false), -0.0f},
        {"infinity times denormal", FoldFloatMultiply(kInfinity, kTiny, false), kNan},
        {"infinity times kept denormal", FoldFloatMultiply(kInfinity, kTiny, true), kInfinity},
        {"division by zero", FoldFloatDivide(-2, 0.0f, false), -kInfinity},
        {"zero by zero", FoldFloatDivide(0.0f, -0.0f, false), kNan},
        {"division by infinity", FoldFloatDivide(2, -kInfinity, false), -0.0f},
        {"root of negative zero", FoldFloatRsq(-0.0f, false), -kInfinity},
        {"root of a denormal", FoldFloatRsq(kTiny, false), kInfinity},
        {"root of a negative number", FoldFloatRsq(-4, false), kNan},
        {"one rounding", FoldFloatMad(1.0f + 0x1p-23f, 1.0f - 0x1p-23f, -1, false), -0x1p-46f},
        {"infinite addend", FoldFloatMad(2, 3, kInfinity, false), kInfinity},
        {"maximum ignores NaN", *FoldFloatMax(kNan, 2), 2},
        {"minimum ignores NaN", *FoldFloatMin(2, kNan), 2},
        {"maximum of zeros", *FoldFloatMax(-0.0f, 0.0f), 0.0f},
        {"minimum of zeros", *FoldFloatMin(0.0f, -0.0f), -0.0f},
    };
    // Compares bits, because == would take -0.0 for 0.0 and would never find NaN equal to itself.
    for (const Case& c : cases)
        EXPECT_EQ(std::bit_cast<uint32_t>(c.result), std::bit_cast<uint32_t>(c.expected)) << c.what;
    // With a denormal operand the result depends on whether denormals are kept, which these
    // functions are not told.
    EXPECT_EQ(FoldFloatMax(-kTiny, 0.0f), std::nullopt);
    EXPECT_EQ(FoldFloatMin(1.0f, kTiny), std::nullopt);
}

} // namespace
} // namespace OXA
