// Numbers keep to the limits that addresses count on, in whatever round of a loop.
#include "passes/analysis/number_bounds.h"
#include "shared/draws.h"
#include "shared/program_of_path.h"
#include "shared/random_programs.h"

namespace OXA {
namespace {

using TestTools::ProgramOfPath;

// A loop that computes with what it was given, and with what the last round left.
class RandomRounds : TestTools::Draws
{
public:
    explicit RandomRounds(uint32_t seed) : Draws(seed) {}

    // Writes a start block, a loop and a block after it. The counter r50 starts at 0 and r51 is
    // one more, so the loop goes on while r51 is below 5 and ends after five rounds.
    std::string Program()
    {
        static constexpr const char* kFirst[] = {"0", "1", "100", "-1", "0x7fffffff", "0x80000000"};
        std::string begin = "b0 -> b1 \n ChannelIndex r1 \n ScalarMove r2 = 0 \n ", merges, rounds;
        for (uint32_t i = 0; i < 3; ++i)
            begin += "ScalarMove " + Take() + " = " + kFirst[Below(std::size(kFirst))] + " \n ";
        // r1 to r5 exist before the loop. The two after them, r6 and r7, are kept for the merged
        // values, so what the rounds compute starts at r8.
        const uint32_t given = names_;
        names_ += kMerged;
        // The limit is drawn again at each test, which gives two to five operations. Names thus
        // end at r12 at most, far below r50 to r52.
        for (uint32_t i = 0; i < 2 + Below(4); ++i)
            rounds += Operate();
        // Written after the operations were drawn, though it precedes them in the text: the second
        // source is what the last round left and may be any of their results.
        for (uint32_t i = 1; i <= kMerged; ++i)
            merges += "Phi r" + std::to_string(given + i) + " = r" + std::to_string(1 + Below(given)) + ", " +
                      Any() + " \n ";
        return begin + "b1 loop 1 -> b1, b2 \n Phi r50 = r2, r51 \n " + merges + rounds +
               "ScalarAddS32 r51 = r50, 1 \n ScalarCompareS32 ; r52 = r51, 5 {less} \n "
               "LoopEndConditional = 0; r52 \n b2 \n KeepAlive = r51";
    }

private:
    std::string Take() { return "r" + std::to_string(++names_); }
    // Mostly one of the last.
    std::string Any() { return "r" + std::to_string(names_ - Below(Below(4) ? 3 : names_)); }
    std::string Operate()
    {
        static constexpr const char* kOperations[] = {"AddS32",     "AddS32",     "MinimumS32", "MaximumS32",
                                                      "MinimumU32", "ShiftRight", "ShiftLeft",  "And"};
        // Both sources are drawn before Take() names the result, so no operation reads itself.
        const std::string operation = kOperations[Below(std::size(kOperations))], first = Any();
        const std::string second = operation.starts_with("Shift") ? std::to_string(Below(32))
                                   : Below(3)                     ? Any()
                                                                  : "4";
        return "Scalar" + operation + " " + Take() + " = " + first + ", " + second + " \n ";
    }

    static constexpr uint32_t kMerged = 2;
    // The highest number given out so far. r1 and r2 are taken from the start.
    uint32_t names_ = 2;
};

TEST(NumberBounds, HoldInEachRound)
{
    uint32_t known = 0;
    TestTools::ExpectNoFaults(5000, [&known](uint32_t seed) -> std::string {
        const std::string text = RandomRounds(seed).Program();
        const ProgramOfPath program(text, false);
        if (!Ok(program.status))
            return "no program\n" + text;
        TestTools::IRInterpreter interpreter(*program);
        interpreter.Run();
        const CPass pass(*program);
        // Compares what the run left in the registers with what the finder claims without running
        // anything.
        for (const auto& [reg, values] : interpreter.registers) {
            SIRSource source;
            source.reg = reg;
            source.span = 1;
            const NumberBounds bounds = CBoundsFinder(pass).BoundsOf(source);
            known += !bounds.mayBeNegative;
            // Two claims are tested: no value lies above most, and none is below zero unless that
            // was admitted. There is no lower limit to test.
            for (uint32_t channel = 0; channel < 8; ++channel)
                if (const auto value = static_cast<int32_t>(values[channel]);
                    value > bounds.most || (value < 0 && !bounds.mayBeNegative))
                    return "r" + std::to_string(reg) + " is " + std::to_string(value) + "\n" + text;
        }
        return "";
    });
    // A finder that admits negative numbers everywhere would tell little, so some register must be
    // known to have none.
    EXPECT_GT(known, 0u);
}

} // namespace
} // namespace OXA
