// Sums that only the next additions read need no register.
#include "passes/late/use_accumulator.h"
#include "passes/random_arithmetic.h"
#include "shared/program_of_path.h"
#include "shared/random_programs.h"

namespace OXA {
namespace {

// Which of the program's sums and products lose their registers.
std::string Kept(const std::string& text)
{
    const TestTools::ProgramOfPath program("ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n" + text, false);
    TestTools::TextAfter<CUseAccumulatorPass>(program);
    std::string kept;
    ForEachBlock(*program, [&kept](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            if (ir.HasImplicitDestination())
                kept += "r" + std::to_string(ir.Destination(0).reg) + " ";
    });
    return kept;
}

TEST(Accumulator, HoldsSumsForAdditions)
{
    EXPECT_EQ(Kept("ScalarMultiply r3 = r2, r2 \n ScalarAdd r4 = r2, r3 \n KeepAlive = r4"), "r3 ");
    EXPECT_EQ(Kept("ScalarMultiply r3 = r2, r2 \n ScalarAdd r4 = r2, r3 \n ScalarAdd r5 = r4, r2 \n "
                   "KeepAlive = r5"),
              "r3 r4 ")
        << "one after the other";
    EXPECT_EQ(Kept("ScalarMultiply r3 = r2, r2 \n ScalarAdd r4 = r2, r3 \n KeepAlive = r4 \n KeepAlive = r3"),
              "")
        << "others read it";
    EXPECT_EQ(
        Kept(
            "ScalarMultiply r3 = r2, r2 \n ScalarMultiplyWideS32 r6, r7 = r1, r1 \n ScalarAdd r4 = r2, r3 \n "
            "KeepAlive = r4 \n KeepAlive = r7"),
        "")
        << "a product of integers takes its place";
    EXPECT_EQ(Kept("ScalarMultiply r3 = r2, r2 \n ScalarAdd r4 = r3, r3 \n KeepAlive = r4"), "");
}

TEST(Accumulator, KeepsWhatRandomArithmeticComputes)
{
    for (const uint32_t seed : TestTools::Seeds(2000))
        Kept(TestTools::RandomArithmetic(seed).Program(8).substr(sizeof("ChannelIndex r1")));
}

} // namespace
} // namespace OXA
