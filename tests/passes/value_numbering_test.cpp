// Equal values are computed once.
#include "passes/analysis/number_accesses.h"
#include "passes/transform/value_numbering.h"
#include "shared/program_of_path.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using TestTools::ProgramOfPath;

std::string Number(const std::string& text, bool isVec4 = false, ValueScope scope = ValueScope::Program)
{
    return TestTools::TextAfter<CValueNumberingPass>(text, isVec4, scope);
}

TEST(ValueNumbering, KeepsWhatRandomProgramsDo)
{
    for (const uint32_t seed : TestTools::Seeds(300))
        Number(TestTools::RandomIRProgram(seed, {.isVec4 = seed % 2 == 1,
                                                 .length = 10 + seed % 50,
                                                 .hasBroadcasts = seed % 4 < 2,
                                                 .partsInLoops = seed % 2 == 0}),
               seed % 2, seed % 8 < 2 ? ValueScope::Block : ValueScope::Program);
}

TEST(ValueNumbering, ReadsWhatWasComputedBefore)
{
    struct Case
    {
        const char* what;
        const char* program; // r1 and r2 differ
        const char* expected;
    };
    const Case cases[] = {
        {"the same operation", "ScalarAddS32 r3 = r1, r2 \n ScalarAddS32 r4 = r1, r2 \n KeepAlive = r4",
         "KeepAlive(8) = r3"},
        {"in the other order", "ScalarAddS32 r3 = r1, r2 \n ScalarAddS32 r4 = r2, r1 \n KeepAlive = r4",
         "KeepAlive(8) = r3"},
        {"through what is equal itself",
         "ScalarAddS32 r3 = r1, 5 \n ScalarAddS32 r4 = r1, 5 \n ScalarAnd r5 = r3, r2 \n "
         "ScalarAnd r6 = r4, r2 \n "
         "KeepAlive = r6",
         "KeepAlive(8) = r5"},
        {"moves", "RegisterMove r3 = r1 \n ScalarMove r4 = r3 \n ScalarOr r5 = r4, r4 \n KeepAlive = r5",
         "KeepAlive(8) = r1"},
        {"no moves that change their value",
         "ScalarMove r3 = -r1 \n ScalarMove r4:u8 = r1 \n KeepAlive = r3 \n "
         "KeepAlive = r4",
         "KeepAlive(8) = r3\n  KeepAlive(8) = r4"},
        {"nor those that read a part", "ScalarOr r3 = r1<0>/byte, r1<0>/byte \n KeepAlive = r3",
         "KeepAlive(8) = r3"},
        {"other components are another value",
         "Vec4Not r3.x = r1, old r2.yzw \n Vec4Not r4.y = r1, old r2.yzw \n KeepAlive = r4",
         "KeepAlive(8) = r4"},
    };
    for (const Case& c : cases)
        EXPECT_THAT(Number(std::string("ChannelIndex r1 \n ScalarNot r2 = r1 \n") + c.program),
                    HasSubstr(c.expected))
            << c.what;
}

// Otherwise long programs would run out of registers.
TEST(ValueNumbering, ForgetsWhatIsFarAway)
{
    const auto between = [](uint32_t others) {
        std::string text = "ChannelIndex r1 \n ScalarNot r2 = r1 \n";
        for (uint32_t i = 0; i < others; ++i)
            text += "ScalarAddS32 r" + std::to_string(i + 4) + " = r1, " + std::to_string(i + 1) + " \n";
        return Number(text + "ScalarNot r3 = r1 \n KeepAlive = r2 \n KeepAlive = r3");
    };
    EXPECT_THAT(between(500), HasSubstr("KeepAlive(8) = r2\n  KeepAlive(8) = r2"));
    EXPECT_THAT(between(5000), HasSubstr("KeepAlive(8) = r2\n  KeepAlive(8) = r3"));
}

constexpr const char* kBranch = R"(
    b0 -> b1, b2
      ChannelIndex r1
      ScalarNot r2 = r1
      ScalarCompareU32 ; r20 = r1, 3 {less}
      If = 0, 0; r20
    b1 -> b3
      ScalarNot r3 = r1
      ScalarAddS32 r4 = r1, 1
      %s
    b2 -> b3
      ScalarAddS32 r5 = r1, 1
    b3
      Phi r6 = r4, r5
      ScalarNot r7 = r1
      ScalarAddS32 r8 = r1, 1
      KeepAlive = r6
      KeepAlive = r7
      KeepAlive = r8)";

std::string BranchWith(const char* line)
{
    std::string text = kBranch;
    return text.replace(text.find("%s"), 2, line);
}

TEST(ValueNumbering, ReadsOnlyWhatEveryPathComputes)
{
    const std::string text = Number(BranchWith(""));
    EXPECT_THAT(text, HasSubstr("Phi(0) r6 = r4, r5"));
    EXPECT_THAT(text, HasSubstr("KeepAlive(8) = r2\n  KeepAlive(8) = r8")) << "neither arm reaches both";
    EXPECT_THAT(text, Not(HasSubstr("r3 =")));
}

// Register r3 is unset: whoever comes that way may find any value. One arm alone computes r4. Constants on
// all ways are left to rewriting, but for the buffer of an access to memory.
TEST(ValueNumbering, TakesAPhiForItsOnlyValue)
{
    constexpr std::string_view kHead = R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarNot r2 = r1
          DeclareRegister r3
          ScalarMove r7 = 0
          ScalarCompareU32 ; r20 = r1, 3 {less}
          If = 0, 0; r20
        b1 -> b3
          ScalarAddS32 r4 = r1, 1
        b2 -> b3
          ScalarAddS32 r5 = r1, 2
        b3
          Phi r6 = )";
    struct Case
    {
        const char* values;
        const char* read;
        const char* reader = "KeepAlive = r6";
    };
    const Case cases[] = {
        {"r2, r3", "r2"},
        {"r3, r2", "r2"},
        {"r2, r2", "r2"},
        {"r4, r3", "r6"},
        {"r2, r5", "r6"},
        {"r7, r3", "r7"},
        {"r7, r7", "r6"},
        {"r7, r7", "r1, r7, r2", "MemoryRead r10, r11, r12, r13 = r1, r6, r2"},
        {"r7, r7", "r1, 0x5, r6", "MemoryRead r10, r11, r12, r13 = r1, 5, r6"},
    };
    for (const Case& c : cases) {
        const ProgramOfPath program(std::string(kHead) + c.values + "\n" + c.reader, false);
        EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CValueNumberingPass>(*program)));
        EXPECT_THAT(TestTools::ToText(program.Graph()), EndsWith(std::string("= ") + c.read + "\n"))
            << c.values;
    }
}

// At the start of a loop, nobody knows yet what its body does to a variable.
TEST(ValueNumbering, FindsVariablesThatLoopsLeaveAsTheyWere)
{
    constexpr std::string_view kLoops = R"(
        b0 -> b1
          ChannelIndex r1
          ScalarCompareU32 ; r20 = r1, 100 {greater}
        b1 loop 1 -> b2
          Phi r2 = r1, r3
        b2 loop 2 -> b2, b3
          Phi r3 = r2, r4
          %s
          LoopEndConditional = 0; r20
        b3 loop 1 -> b1, b4
          LoopEndConditional = 0; r20
        b4
          KeepAlive = r3)";
    for (const auto& [step, read] : {std::pair{"ScalarMove r4 = r3", "r1"}, {"ScalarNot r4 = r3", "r3"}}) {
        std::string text(kLoops);
        text.replace(text.find("%s"), 2, step);
        EXPECT_THAT(Number(text), HasSubstr(std::string("KeepAlive(8) = ") + read)) << step;
    }
}

// What a loop sets to the same constant on all ways has no other value where the loop begins.
TEST(ValueNumbering, FindsConstantsThatLoopsSetAgain)
{
    EXPECT_THAT(Number(R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r7 = 5
          ScalarCompareU32 ; r20 = r1, 100 {greater}
        b1 loop 1 -> b2, b3
          Phi r2 = r7, r6
          If = 0, 0; r20
        b2 loop 1 -> b3
        b3 loop 1 -> b1, b4
          Phi r6 = r7, r7
          LoopEndConditional = 0; r20
        b4
          KeepAlive = r2)"),
                HasSubstr("r2 = r7, r7"));
}

// The same operation gives something else in another rounding mode.
TEST(ValueNumbering, StopsWhereInstructionsComputeInAnotherWay)
{
    const ProgramOfPath program(BranchWith("RoundingModeUp"), false);
    EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CValueNumberingPass>(*program)));
    EXPECT_THAT(TestTools::ToText(program.Graph()), HasSubstr("KeepAlive(8) = r7\n  KeepAlive(8) = r8"));
}

// A read gives the same again only where nothing was written in between.
TEST(AccessVersions, GrowWithWrites)
{
    const ProgramOfPath program(R"(
        b0 -> b1
          Vec4StageRead r1 = r9
          Vec4StageRead r2 = r9
          Vec4StageWrite r10 = r9
          Vec4StageRead r3 = r9
        b1 loop 1 -> b2, b3
          Vec4StageRead r4 = r9
        b2 loop 1 -> b3
          Vec4StageWrite r11 = r9
          Vec4StageRead r5 = r9
        b3 loop 1 -> b1, b4
          Vec4StageRead r6 = r9
        b4
          Vec4StageRead r7 = r9)",
                                true);
    EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CNumberAccessesPass>(*program)));
    const auto versionOf = [&program](uint32_t reg) {
        return program->chains.Definition(reg)->GetAccessVersion();
    };
    EXPECT_EQ(versionOf(1), versionOf(2));
    EXPECT_LT(versionOf(2), versionOf(3));
    EXPECT_LT(versionOf(3), versionOf(4)) << "a later round of the loop wrote before";
    EXPECT_LT(versionOf(4), versionOf(5));
    EXPECT_EQ(versionOf(6), versionOf(7));
    EXPECT_TRUE(program->valid.accessVersions);
}

// Whoever is called may write, too.
TEST(AccessVersions, GrowWithCalls)
{
    for (const char* call : {"FunctionCall = L1, 0, r60", "SubroutineCall = L1, 0, r60"}) {
        const ProgramOfPath program(
            std::string("b0 \n Vec4StageRead r1 = r9 \n") + call + "\n Vec4StageRead r2 = r9", true);
        EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CNumberAccessesPass>(*program)));
        EXPECT_LT(program->chains.Definition(1)->GetAccessVersion(),
                  program->chains.Definition(2)->GetAccessVersion())
            << call;
    }
}

// Only some clients may have bound a texture that the program writes, and few programs write any.
TEST(AccessVersions, LeaveTexturesThatNobodyWrites)
{
    for (const COMPILER_CLIENT_TYPE client : {COMPILER_CLIENT_TYPE::Direct3D10, COMPILER_CLIENT_TYPE::OpenGL})
        for (const bool reachesMemory : {false, true}) {
            const ProgramOfPath program(
                "b0 \n Sample r10..13 = r9 \n FunctionCall = L1, 0, r60 \n Sample r20..23 = r9", false);
            program->subject.client = client;
            program->features.Set(IRFeature::SynchronisedMemory, reachesMemory);
            EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CNumberAccessesPass>(*program)));
            EXPECT_EQ(program->chains.Definition(10)->GetAccessVersion() !=
                          program->chains.Definition(20)->GetAccessVersion(),
                      reachesMemory && client == COMPILER_CLIENT_TYPE::OpenGL);
        }
}

TEST(ValueNumbering, MergesCountersThatRunAlike)
{
    constexpr const char* kLoop = R"(
        b0 -> b1
          ScalarMove r1 = 0
          ChannelIndex r9
        b1 loop 1 -> b2, b1
          Phi r2 = r1, r4
          Phi r3 = r1, r5
          ScalarAddS32 %s
          ScalarAddS32 r5 = r3, 1
          KeepAlive = r3
          KeepAlive = r5
          ScalarCompareU32 ; r8 = r4, 3 {less}
          LoopEndConditional = 0; r8
        b2
          KeepAlive = r2)";
    for (const char* step : {"r4 = r2, 1", "r4 = r2, 2", "r4:s32.sat = r2, 1"}) {
        SCOPED_TRACE(step);
        const bool isSame = step == std::string("r4 = r2, 1");
        std::string text = kLoop;
        text.replace(text.find("%s"), 2, step);
        const ProgramOfPath program(text, false);
        program->simdWidth = 32;
        for (CIRInstruction& merge : program.Block(1).Phis())
            merge.narrowingClass = kNarrowedToOneRun;
        TestTools::TextAfter<CValueNumberingPass>(program);
        EXPECT_EQ(program->chains.Definition(2) && program->chains.Definition(3), !isSame);
    }
}

TEST(ValueNumbering, FailsCleanlyWithoutMemory)
{
    TestTools::ExpectCleanFailures<CValueNumberingPass>(TestTools::RandomIRProgram(5, {.length = 40}), false);
}

} // namespace
} // namespace OXA
