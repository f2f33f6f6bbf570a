// Arms of branches that only load constants go.
#include "passes/late/constant_arms.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;

// Registers have their places: r10 is that of a merge.
std::string Merge(const std::string& first, const std::string& second)
{
    // Channels 0 to 3 take the first arm and the others the second. Before the branch r10 is 7 and
    // r11 is 8, so an arm that reads r10 or leaves it alone shows when something was moved over
    // it. There are no phis: both arms write the same register, and the reader behind the branch
    // takes what is there.
    const TestTools::IRProgramText program(R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarMove r10 = 7
          ScalarAddS32 r11 = r10, 1
          ScalarCompareS32 ; r2 = r1, 4 {less}
          If = L1, L2; r2
        b1 -> b3
          )" + first + R"(
          Else = L2
        b2 -> b3
          L1:
          )" + second + R"(
        b3
          L2:
          EndIf = L3
          L3:
          KeepAlive = r10
          KeepAlive = r11)");
    // The pass changes the program in place, so its behaviour has to be recorded first.
    const std::string before = TestTools::Behaviour(*program);
    EXPECT_TRUE(Ok(RunPass<CConstantArmsPass>(*program)));
    EXPECT_EQ(TestTools::Behaviour(*program), before) << TestTools::ToText(program.Graph());
    return TestTools::ToText(program.Graph());
}

// This arm writes r10 without reading what it held, which is what allows the other arm's value to
// be put there beforehand.
constexpr const char* kCompute = "ScalarAddS32 r12 = r1, 3 \n ScalarXor r10 = r12, r1";
constexpr const char* kLoad = "ScalarMove r10 = 0x3f800000";

TEST(ConstantArms, StandInFrontOfTheOthers)
{
    // The constant is loaded in front of the branch for all channels, and the computing arm then
    // writes over it in its own. Channel 5 keeps the constant, channel 1 gets its computed value,
    // and the second arm is empty.
    EXPECT_THAT(Merge(kCompute, kLoad), Not(HasSubstr("Else")));
    EXPECT_THAT(Merge(kLoad, kCompute), Not(HasSubstr("Else")));
    // With two constants, one moves to the front and the other remains as the only arm.
    EXPECT_THAT(Merge(kLoad, "ScalarLoadImmediate r10 = 5"), Not(HasSubstr("Else")));
}

TEST(ConstantArms, CopyRegistersInFrontOfTheOthersToo)
{
    constexpr const char* kCopy = "ScalarMove r10 = r1";
    EXPECT_THAT(Merge(kCompute, kCopy), Not(HasSubstr("Else")));
    EXPECT_THAT(Merge(kCompute, "RegisterMove r10 = r1"), Not(HasSubstr("Else")));
    EXPECT_THAT(Merge(kCopy, kCompute), Not(HasSubstr("Else")));
    // The other arm may write over the source, for its own channels.
    EXPECT_THAT(Merge("ScalarAddS32 r1 = r1, 3 \n ScalarAddS32 r10 = r1, 2", kCopy), Not(HasSubstr("Else")));
    // Here the arm reads r10 first. With the copy in front, channel 2 would compute 2 + 3 = 5
    // instead of 7 + 3 = 10.
    EXPECT_THAT(Merge("ScalarAddS32 r10 = r10, 3", kCopy), HasSubstr("Else"));
}

TEST(ConstantArms, GoWhereNothingIsLeft)
{
    // A copy of a register to itself does nothing, so this arm counts as empty.
    constexpr const char* kIdle = "RegisterMove r10 = r10";
    // "EndIf(" contains "If(" too, so this rules out both ends of the branch.
    EXPECT_THAT(Merge(kIdle, kIdle), Not(HasSubstr("If(")));
    for (const std::string& text : {Merge(kCompute, kIdle), Merge(kIdle, kCompute)}) {
        EXPECT_THAT(text, Not(HasSubstr("Else")));
        // The arm that computes still needs its branch, whichever side it was on.
        EXPECT_THAT(text, HasSubstr("EndIf("));
    }
}

TEST(ConstantArms, LeaveLoopsUnderTheFlagOfTheBranch)
{
    for (const std::string jump : {"LoopBreak", "LoopContinue"}) {
        // The arm in b2 ends with a jump out of the branch, so the channels that enter it never
        // reach the EndIf. Only the others run the addition in b3.
        const TestTools::IRProgramText program(R"(
            b0 -> b1
              LoopStart
            b1 loop 1 -> b2, b3
              If = L1, L2; r2
            b2 loop 1 -> b4
              ScalarLoadImmediate r1 = 7
              )" + jump + R"( = L1, L4
            b3 loop 1 -> b1, b4
              L1:
              L2:
              EndIf = L3
              ScalarAddS32 r1 = r1, 1
              L3:
              LoopEndConditional = 0; r2
            b4
              L4:
              KeepAlive = r1)");
        EXPECT_TRUE(Ok(RunPass<CConstantArmsPass>(*program)));
        const std::string text = TestTools::ToText(program.Graph());
        // The load needs the predicate, since the other channels still add 1 to the r1 they had.
        EXPECT_THAT(text, HasSubstr("r1:u32 = 0x7; r2 {predicated}"));
        // The jump takes the flag of the branch as its condition. Its first target was L1, inside
        // the branch; with the branch gone it is L3, in front of the end of the loop.
        EXPECT_THAT(text, HasSubstr(jump + "Conditional(8) = 0x3, 0x4; r2"));
        EXPECT_THAT(text, Not(HasSubstr("If(")));
        EXPECT_THAT(text, Not(HasSubstr("EndIf(")));
    }
}

TEST(ConstantArms, StayWhereTheOtherArmNeedsTheRegister)
{
    // In the second case, for example, channels 0 to 3 must still find 7 in r10 behind the branch,
    // and a constant loaded in front would have replaced it.
    for (const char* other : {
             "ScalarAddS32 r10 = r10, 3",                          // reads what it held
             "ScalarAddS32 r12 = r1, 3",                           // leaves it alone
             "ScalarAddS32 r10 = r1, 3 {no-mask}",                 // writes it for all channels
             "ScalarAddS32 r10 = r1, 3, old r10; r2 {predicated}", // or only for some
             "ScalarMove r13 = 9 \n ScalarAddS32 r10 = r1, r13 \n KeepAlive = r11 \n ScalarMove r11 = r10[2]",
         }) {
        // The last case is the one that may change. It reads r10 too, but only after writing it,
        // and channel 2, whose element it reads, is among those that take this arm.
        const bool mayGo = std::string(other).starts_with("ScalarMove r13");
        EXPECT_EQ(Merge(other, kLoad).find("Else") == std::string::npos, mayGo) << other;
    }
    // The second arm now also computes a sum, so moving its load would not empty it.
    EXPECT_THAT(Merge(kCompute, std::string(kLoad) + " \n ScalarAddS32 r11 = r1, 1"), HasSubstr("Else"));
}

// One method writes the register, but another one, which may run in its place, needs what it held.
TEST(ConstantArms, StayWhereTheOtherArmChoosesAMethod)
{
    // b2 stands before b3 in the text, but a channel that is sent to b3 has not run b2. The write
    // in b2 therefore doesn't protect the read in b3, which would find the 7 if that were moved in
    // front of the branch.
    const TestTools::IRProgramText program(R"(
        b0 -> b1, b5
          If = L1, L2; r2
        b1 -> b2, b3
          InterfaceCall = r1, 0, 0
        b2 -> b4
          ScalarAddS32 r10 = r1, 3
          InterfaceReturn = L3
        b3 -> b4
          ScalarAddS32 r10 = r10, 3
        b4 -> b6
          L3:
          Else = L2
        b5 -> b6
          L1:
          ScalarMove r10 = 7
        b6
          L2:
          EndIf = L4
          L4:
          KeepAlive = r10)");
    EXPECT_TRUE(Ok(RunPass<CConstantArmsPass>(*program)));
    EXPECT_THAT(TestTools::ToText(program.Graph()), HasSubstr("Else"));
}

// Branches of 32 channels have their flags joined by way of a register that holds nothing at that time.
TEST(ConstantArms, StandBehindTheFlagsOfTheBranch)
{
    // r10..11 serves twice: FlagJoin writes it on the way to the flag r3..4, and both arms write
    // it as their result.
    const TestTools::IRProgramText program(R"(
        b0 -> b1, b2
          FlagJoin(16) r10..11 ; r3..4 = ; r5, r6
          If(32) = L1, L2; r3..4
        b1 -> b3
          ScalarAddS32(16) r10..11 = r12..13, 3
          Else(32) = L2
        b2 -> b3
          L1:
          ScalarMove(16) r10..11 = 7
        b3
          L2:
          EndIf(32) = L3
          L3:
          KeepAlive(16) = r10..11)");
    EXPECT_TRUE(Ok(RunPass<CConstantArmsPass>(*program)));
    const std::string text = TestTools::ToText(program.Graph());
    EXPECT_THAT(text, Not(HasSubstr("Else")));
    // In front of FlagJoin the constant would be overwritten, and channels of the second arm would
    // find the joined flags in r10..11.
    EXPECT_LT(text.find("FlagJoin"), text.find("ScalarMove")) << text;
    // Behind the If it would no longer reach the channels that skip the first arm.
    EXPECT_LT(text.find("ScalarMove"), text.find("If(")) << text;
}

} // namespace
} // namespace OXA
