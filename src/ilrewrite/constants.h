// Comparisons of values that are known before the program runs.
#pragma once

#include "il/opcode_table.h"
#include "ir/type_codes.h"

#include <bit>

namespace OXA {

constexpr bool CompareConstants(ILComparison comparison, ILData data, uint32_t a, uint32_t b)
{
    const auto relation = static_cast<Comparison>(comparison); // the numbers are the same
    if (data == ILData::Float || data == ILData::Untyped)
        return EvaluateComparison(std::bit_cast<float>(a), std::bit_cast<float>(b), relation);
    if (data == ILData::Int)
        return EvaluateComparison(std::bit_cast<int32_t>(a), std::bit_cast<int32_t>(b), relation);
    return EvaluateComparison(a, b, relation);
}

// These exist for comparisons of two values only.
constexpr ILComparison Opposite(ILComparison comparison)
{
    return static_cast<ILComparison>(NegateComparison(static_cast<Comparison>(comparison)));
}
constexpr ILComparison WithSourcesSwapped(ILComparison comparison)
{
    return static_cast<ILComparison>(SwapComparisonOperands(static_cast<Comparison>(comparison)));
}

constexpr ILTest Opposite(ILTest test) { return test == ILTest::NonZero ? ILTest::Zero : ILTest::NonZero; }
constexpr bool PassesTest(ILTest test, uint32_t value) { return (value == 0) == (test == ILTest::Zero); }

} // namespace OXA
