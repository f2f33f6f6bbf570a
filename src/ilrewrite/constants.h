// Comparisons of values that are known before the program runs.
#pragma once

#include "il/opcode_table.h"
#include "ir/constants.h"
#include "ir/type_codes.h"

namespace OXA {

// Empty where the hardware has to say.
inline std::optional<bool> DecideComparison(ILComparison comparison, ILData data, uint32_t a, uint32_t b)
{
    const IRDataType type = data == ILData::Float ? IRDataType::F32
                            : data == ILData::Int ? IRDataType::S32
                                                  : IRDataType::U32;
    return DecideComparison(type, a, b, static_cast<Comparison>(comparison)); // the numbers are the same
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
