/*
 * Checks the small pure functions on comparison codes and the merging of data types, without
 * building a program. Comparisons are judged by what they evaluate to: a negated or swapped code
 * is run on numbers next to the original one. Merging is fed one use after another, because its
 * result depends on what came before.
 */
#include "ir/type_codes.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <limits>

namespace OXA {
namespace {

// The six codes that have a meaning. None and Unnamed7 stay out, as the rules below do not hold
// for them.
constexpr Comparison kComparisons[] = {Comparison::Greater, Comparison::Equal,    Comparison::GreaterEqual,
                                       Comparison::Less,    Comparison::NotEqual, Comparison::LessEqual};

TEST(Comparison, NegationAndSwapKeepTheMeaning)
{
    // The values 1, 2 and 3 against 2 cover less, equal and greater, which is all that ordered
    // numbers can do.
    for (Comparison comparison : kComparisons)
        for (float a : {1.0f, 2.0f, 3.0f}) {
            EXPECT_NE(EvaluateComparison(a, 2.0f, comparison),
                      EvaluateComparison(a, 2.0f, NegateComparison(comparison)));
            EXPECT_EQ(EvaluateComparison(a, 2.0f, comparison),
                      EvaluateComparison(2.0f, a, SwapComparisonOperands(comparison)));
        }
    EXPECT_EQ(NegateComparison(Comparison::None), Comparison::Equal);
    EXPECT_EQ(NegateComparison(Comparison::Unnamed7), Comparison::Equal);
    EXPECT_EQ(SwapComparisonOperands(Comparison::None), Comparison::None);
    EXPECT_EQ(ToNativeConditionModifier(static_cast<Comparison>(8)), ConditionModifier::None);
}

TEST(Comparison, NothingButInequalityHoldsForNaN)
{
    const float nan = std::numeric_limits<float>::quiet_NaN();
    // So negation has the opposite result only for ordered numbers: with NaN both Greater and its
    // negation LessEqual are false.
    for (Comparison comparison : kComparisons)
        EXPECT_EQ(EvaluateComparison(nan, 1.0f, comparison), comparison == Comparison::NotEqual);
}

TEST(DataType, UsesOfAValueAgreeOnOneType)
{
    struct Case
    {
        std::initializer_list<IRDataType> uses;
        IRDataType type;
    };
    using enum IRDataType;
    // A typed use wins over plain bits of the same size, and None gives way to the other use. Uses
    // that disagree end as None for good: after S16 and S32 another S16 must not bring the type
    // back, so a conflict has to be told apart from having seen nothing yet.
    for (const Case& c : std::initializer_list<Case>{{{S8, Bits8}, S8},
                                                     {{Bits8, S8}, S8},
                                                     {{None, F32}, F32},
                                                     {{F32, None}, F32},
                                                     {{S16, S32}, None},
                                                     {{Bits32, F16}, None},
                                                     {{S16, S32, S16}, None}}) {
        MergedDataType merged;
        for (IRDataType use : c.uses)
            merged.Merge(use);
        EXPECT_EQ(merged.type, c.type);
    }
}

} // namespace
} // namespace OXA
