// Compares with zero become part of the operation that computes the value.
#include "passes/late/fold_compares.h"
#include "passes/random_arithmetic.h"
#include "shared/program_of_path.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;

// Where a compare with zero can go, the add before it has to write the flag r9 itself. The text
// after the pass tells which of the two instructions writes it.
TEST(FoldCompares, IntoTheProducer)
{
    // As a float 0xc0800000 is -4.0, so the sign of r3 changes at r2 = 4. The select at the end
    // reads r9, which gives the flag a reader.
    const char* start = "ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n ScalarAdd r3 = r2, 0xc0800000 \n ";
    const char* end = " \n ScalarSelect r5:f32 = r2, r3; r9 \n KeepAlive = r5";
    struct Case
    {
        const char* compare;
        const char* expected;
    };
    // A zero on the left or a minus on r3 mirrors the condition: 0 > r3 is r3 < 0, and -r3 >= 0 is
    // r3 <= 0. The compare stays where the other side is 1.0, where it reads |r3|, where its
    // result r4 has a reader, and where it takes the bits of a float for an integer.
    for (const Case& c : {
             Case{"ScalarCompare ; r9 = r3, 0 {greater}",
                  "ScalarAdd(8) r3:f32; r9 = r2, 0xc0800000 {greater}"},
             Case{"ScalarCompare ; r9 = 0, r3 {greater}", "ScalarAdd(8) r3:f32; r9 = r2, 0xc0800000 {less}"},
             Case{"ScalarCompare ; r9 = -r3, 0 {greater or equal}",
                  "ScalarAdd(8) r3:f32; r9 = r2, 0xc0800000 {less or equal}"},
             Case{"ScalarCompare ; r9 = r3, 1.0 {greater}", "ScalarCompare(8); r9 = r3"},
             Case{"ScalarCompare ; r9 = |r3|, 0 {greater}", "ScalarCompare(8); r9 = |r3|"},
             Case{"ScalarCompare r4; r9 = r3, 0 {greater} \n KeepAlive = r4", "ScalarCompare(8) r4"},
             Case{"ScalarCompareS32 ; r9 = r3, 0 {greater}", "ScalarCompareS32(8); r9 = r3"},
         })
        EXPECT_THAT(
            TestTools::TextAfter<CFoldComparesPass>(std::string(start) + c.compare + end, false, false),
            HasSubstr(c.expected));
}

// What is left of a packed result may be zero although the result wasn't.
TEST(FoldCompares, SeesWhatPackingLeaves)
{
    // With r1 = 1 both the shift and the add give 0x10000, which isn't zero, but the word that is
    // left of it is. A flag made from all 32 bits would be wrong then. The text is dropped, so a
    // failure has to come from within TextAfter.
    for (const char* compare :
         {"ScalarMultiply r4:f32/word = r3, 1.0e-9 \n ScalarCompare ; r9 = r4/word, 0 {greater}",
          "ScalarShiftLeft r4:s32/word = r1, 16 \n ScalarCompareS32 ; r9 = r4/word, 0 {not equal}",
          "ScalarAddS32 r4:s32/word = r1, 0xffff \n ScalarCompareS32 ; r9 = r4/word, 0 {not equal}"})
        TestTools::TextAfter<CFoldComparesPass>(
            std::string("ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n ScalarExp2 r3 = r2 \n ") + compare +
                " \n ScalarSelect r5:f32 = r2, r3; r9 \n KeepAlive = r5",
            false, false);
}

TEST(FoldCompares, KeepsWhatRandomArithmeticComputes)
{
    for (const uint32_t seed : TestTools::Seeds(1000)) {
        TestTools::TextAfter<CFoldComparesPass>(TestTools::RandomArithmetic(seed).Program(8), false, false);
        TestTools::TextAfter<CFoldComparesPass>(TestTools::RandomIntegers(seed, true).Program(8), false,
                                                false);
    }
}

TEST(FoldCompares, FailsCleanlyWithoutMemory)
{
    // The compare with zero comes right after an integer add, and r3 keeps its flag in use, so the
    // pass has a candidate to work on.
    TestTools::ExpectCleanFailures<CFoldComparesPass>(
        "ChannelIndex r1 \n ScalarAddS32 r2 = r1, 1 \n ScalarCompareS32 ; r9 = r2, 0 {greater} \n "
        "FlagToInteger r3 = ; r9 \n KeepAlive = r3",
        false, false);
}

} // namespace
} // namespace OXA
