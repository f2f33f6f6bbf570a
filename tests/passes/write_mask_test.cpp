// Passes that trim and forward partial writes of vec4 registers.
#include "passes/late/partial_writes.h"
#include "passes/late/trim_write_masks.h"
#include "shared/allocation_failure.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using TestTools::Behaviour;
using TestTools::IRProgramText;
using TestTools::RandomIRProgram;

template <class Pass>
std::string After(const std::string& text)
{
    const IRProgramText program(text);
    EXPECT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
    const std::string before = Behaviour(*program);
    EXPECT_TRUE(Ok(RunPass<Pass>(*program)));
    EXPECT_EQ(Behaviour(*program), before) << text << TestTools::ToText(program.Graph());
    return TestTools::ToText(program.Graph());
}

template <class Pass>
class WriteMaskPass : public testing::Test
{
};
using Passes = testing::Types<CTrimWriteMasksPass, CBypassPartialWritesPass, CForwardPartialWritesPass>;
TYPED_TEST_SUITE(WriteMaskPass, Passes);

TYPED_TEST(WriteMaskPass, KeepsWhatRandomProgramsDo)
{
    for (const uint32_t seed : TestTools::Seeds(200))
        After<TypeParam>(RandomIRProgram(seed, {.isVec4 = true, .length = 10 + seed % 50}));
}

struct Case
{
    const char* what;
    const char* program; // r1 counts components, the others start from it
    const char* expected;
};

template <class Pass>
void Check(std::initializer_list<Case> cases)
{
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        EXPECT_THAT(After<Pass>(std::string("ChannelIndex r1 \n ChannelIndex r9 \n") + c.program),
                    testing::HasSubstr(c.expected));
    }
}

TEST(TrimWriteMasks, ComputesOnlyWhatIsRead)
{
    Check<CTrimWriteMasksPass>({
        {"two components", "Vec4AddS32 r2 = r1, r9 \n Vec4Move r3.xy = r2.yzzz, old r9.zw \n KeepAlive = r3",
         "Vec4AddS32(8) r2.yz:s32 = r1, r9"},
        {"what the old value supplies",
         "Vec4Move r2.x = r9.w, old r1.yzw \n Vec4Move r3.xy = r2.xyyy, old r9.zw \n KeepAlive = r3",
         "r2.x = r9.wwww, old r1.y"},
        {"nothing",
         "Vec4Move r2.x = r9.w, old r1.yzw \n Vec4Move r3.xy = r2.zyyy, old r9.zw \n KeepAlive = r3",
         "r3.xy = r1.zyyy"},
        {"dot products read more than they write",
         "Vec4AddS32 r2 = r1, r9 \n Vec4Dot3 r3.x = r2, r2, old r1.yzw \n KeepAlive = r3",
         "Vec4AddS32(8) r2.xyz:s32"},
        {"copies read all", "Vec4AddS32 r2 = r1, r9 \n RegisterMove r3 = r2 \n KeepAlive = r3",
         "Vec4AddS32(8) r2:s32"},
        {"components that never got a value",
         "Vec4Move r2.x = r9.w \n Vec4Move r3.x = r9.y, old r2.yzw \n Vec4Move r4.x = r9.z, old r2.yzw \n"
         "Vec4Move r5.y = r9.z, old r2.xzw \n KeepAlive = r3 \n KeepAlive = r4",
         "r4.x = r9.zzzz, old -"},
    });
}

// Components that a loop never gives a value need no register around it.
TEST(TrimWriteMasks, DropsMergesWithNothing)
{
    constexpr const char* kLoop = R"(
      b0 -> b1
        ChannelIndex r1
        ScalarMove r2 = 0
        DeclareRegister r3
      b1 -> b2, b1
        Phi r4 = r2, r5
        Phi r6 = r3, r7
        ScalarAddS32 r5 = r4, 1
        Vec4Move r7.x = r5, old r6.yzw%s
        ScalarCompareU32 ; r8 = r5, 3 {less}
        LoopEndConditional = 0; r8
      b2
        Vec4Move r9 = r7.x
        KeepAlive = r9)";
    for (const bool isPredicated : {false, true}) {
        std::string text = kLoop;
        text.replace(text.find("%s"), 2, isPredicated ? "; r8 {predicated}" : "");
        EXPECT_EQ(After<CTrimWriteMasksPass>(text).find("Phi(0) r6") == std::string::npos, !isPredicated)
            << text;
    }
}

TEST(PartialWrites, AreBypassed)
{
    Check<CBypassPartialWritesPass>({
        {"by who reads what passed through",
         "Vec4Move r2.x = r9.w, old r1.yzw \n Vec4AddS32 r3 = r2.yzww, 1 \n KeepAlive = r3",
         "r3:s32 = r1.yzww"},
        {"not by others", "Vec4Move r2.x = r9.w, old r1.yzw \n Vec4AddS32 r3 = r2, 1 \n KeepAlive = r3",
         "r3:s32 = r2"},
        {"by the next one",
         "Vec4Move r2.x = r9.w, old r1.yzw \n Vec4Move r3.xy = r9.w, old r2.zw \n KeepAlive = r3",
         "r3.xy = r9.wwww, old r1.zw"},
        {"chains of them at once",
         "Vec4Move r2.x = r9.w, old r1.yzw \n Vec4Move r3.y = r9.w, old r2.xzw \n Vec4AddS32 r4 = r3.w, r3.x "
         "\n"
         "KeepAlive = r4",
         "r4:s32 = r1.wwww, r2.xxxx"},
        {"an old value that is none",
         "DeclareRegister r2 \n Vec4Move r3.x = r9.w, old r2.yzw \n Vec4Move r4 = r3.x \n KeepAlive = r4",
         "r3.x = r9.wwww, old -"},
    });
}

TEST(PartialWrites, AreReadInsteadOfTheOldRegister)
{
    Check<CForwardPartialWritesPass>({
        {"behind them", "Vec4Move r2.x = r9.w, old r1.yzw \n Vec4AddS32 r3 = r1.yzww, r2.x \n KeepAlive = r3",
         "r3:s32 = r2.yzww"},
        {"not before", "Vec4AddS32 r3 = r1.yzww, r9 \n Vec4Move r2.x = r3.w, old r1.yzw \n KeepAlive = r2",
         "r3:s32 = r1.yzww"},
        {"as the next old value",
         "Vec4Move r2.x = r9.w, old r1.yzw \n Vec4AddS32 r3.xy = r2.x, r9, old r1.zw \n KeepAlive = r3",
         "old r2.zw"},
    });
}

TEST(WriteMaskPass, FailsCleanlyWithoutMemory)
{
    const std::string text = RandomIRProgram(5, {.isVec4 = true, .length = 40});
    TestTools::ForEachAllocationFailure([&text] {
        const IRProgramText program(text);
        if (!Ok(program.status) || !Ok(program.EnableChains()))
            return;
        for (const ErrorCode status :
             {RunPass<CBypassPartialWritesPass>(*program), RunPass<CForwardPartialWritesPass>(*program),
              RunPass<CTrimWriteMasksPass>(*program)})
            EXPECT_TRUE(Ok(status) || status == ErrorCode::OutOfMemory);
    });
}

} // namespace
} // namespace OXA
