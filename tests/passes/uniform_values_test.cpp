// What the analysis calls the same in all channels is so when the program runs.
#include "ir/classes/control/control_flow.h"
#include "ir/program/translation_context.h"
#include "passes/analysis/lifetimes.h"
#include "passes/analysis/uniform_values.h"
#include "passes/base/program_walks.h"
#include "passes/random_flow.h"
#include "passes/ssa/resolve_phis.h"
#include "passes/ssa/unique_names.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::ElementsAre;
using TestTools::IRInterpreter;
using TestTools::IRProgramText;

// All runs here use this many channels, so a flag that holds in each of them reads as (1 << 8) - 1
// = 255.
constexpr uint32_t kChannels = 8;

// Returns how many values are uniform. Those that depend on registers which nobody writes may be anything.
uint32_t ExpectTrueClaims(const CIRProgram& program)
{
    // The program runs twice, and the second run starts with a pattern in the registers that
    // DeclareRegister names. A value that comes out different there depends on what they held
    // beforehand. The pattern has to be in place before Run.
    IRInterpreter interpreter(program, kChannels), stale(program, kChannels);
    ForEachBlock(program, [&stale](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            if (ir.opcode == IROpcode::DeclareRegister)
                stale.registers[ir.Destination(0).reg].fill(0xA5A5A5A5);
    });
    interpreter.Run();
    stale.Run();
    uint32_t uniform = 0;
    // Registers are read after the run has ended, so each holds what was last written to it, and a
    // value from a loop is judged by its last round. This tells about one instruction only while
    // no two write the same register, so callers give out unique names first.
    for (const CBasicBlock& block : program.functions[0]->flowGraph->Blocks()) {
        for (const CIRInstruction& ir : block.Instructions()) {
            if (ir.uniformity != kUniform || ir.AllDestinationCount() == 0)
                continue;
            const uint32_t reg = ir.Destination(0).reg;
            const IRInterpreter::Register& value = interpreter.registers[reg];
            const uint64_t flags = interpreter.flags[reg].to_ulong();
            // Such values are neither checked nor counted, so the result is the number of claims
            // really put to the test.
            if (stale.registers[reg] != value || stale.flags[reg] != interpreter.flags[reg])
                continue;
            EXPECT_TRUE(std::all_of(value.begin(), value.begin() + kChannels, [&value](uint32_t channel) {
                return channel == value[0];
            })) << TestTools::ToText(ir);
            // Flags have one bit for each channel. None or all eight set is uniform, but a
            // comparison that holds in channels 0 to 2 only gives 0b111 = 7 and fails.
            EXPECT_TRUE(flags == 0 || flags == (1u << kChannels) - 1) << TestTools::ToText(ir);
            ++uniform;
        }
    }
    return uniform;
}

// Returns how many values in loops one channel could compute for all. Behind a loop, those that left it early
// still know their own.
uint32_t ExpectOneWillDo(const CIRProgram& program)
{
    IRInterpreter interpreter(program, kChannels);
    // Here the marks are tried out: a run with narrows set must give what Behaviour gives for as
    // many channels, so a wrong mark is found by what it does to the outcome.
    interpreter.narrows = true;
    EXPECT_EQ(interpreter.Run(), TestTools::Behaviour(program, kChannels));
    uint32_t marked = 0;
    ForEachBlock(program, [&marked](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            marked += ir.narrowingClass != 0 && block.depths.loop != 0;
    });
    return marked;
}

TEST(UniformValues, AreTheSameInAllChannelsOfRandomPrograms)
{
    uint32_t uniform = 0, marked = 0;
    for (const uint32_t seed : TestTools::Seeds(2000)) {
        const std::string text = TestTools::RandomFlowProgram(seed, {.blocks = 2 + seed % 12});
        const IRProgramText program(text);
        CTranslationContext context({}, 1);
        program->context = &context;
        // The generated text may write a register several times, so names are made unique and phis
        // resolved before the analysis. Each step works on what the one before has left.
        ASSERT_TRUE(Ok(FindLifetimes(*program, {1000})));
        ASSERT_TRUE(Ok(RunPass<CUniqueNamesPass>(*program, 8u)) && Ok(RunPass<CResolvePhisPass>(*program)));
        ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
        uniform += ExpectTrueClaims(*program);
        marked += ExpectOneWillDo(*program);
        // HasFailure stays true once anything in the test has failed, so the first seed printed is
        // the one to look at.
        if (HasFailure())
            ADD_FAILURE() << "seed " << seed << "\n" << TestTools::ToText(program.Graph());
    }
    // Without these limits an analysis that claims nothing would pass all the checks in the loop.
    EXPECT_GT(uniform, 2000u);
    EXPECT_GT(marked, 1000u);
}

// All channels read one word, but each a bit of its own.
TEST(UniformValues, DifferByTheBitsOfAWord)
{
    // r1[5] is 5 for all channels, or 0b101. Taken as flags, it sets the bits of channels 0 and 2
    // only, and so does 0b101 & 0b111 from r1[5] and r1[7], so the selects choose differently. As
    // a number in r6 it gives 5 + 1 = 6 everywhere.
    const IRProgramText program(R"(
        ChannelIndex r1
        FlagLoadWord ; r2 = r1[5]
        FlagAndWords ; r3 = r1[5], r1[7]
        ScalarSelect r4 = 1, 2; r2
        ScalarSelect r5 = 1, 2; r3
        ScalarAddS32 r6 = r1[5], 1)");
    ASSERT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
    ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
    EXPECT_EQ(program->chains.Definition(4)->uniformity, kVarying);
    EXPECT_EQ(program->chains.Definition(5)->uniformity, kVarying);
    EXPECT_EQ(program->chains.Definition(6)->uniformity, kUniform);
}

// Each channel, and each object of a thread, finds what the one before has left.
TEST(UniformValues, DifferWhereAtomicOperationsAnswer)
{
    // All operations use the same address, so their sources alone would let each pass as uniform.
    // If the word held 0, eight channels that add 1 would get back 0 to 7. The plain read in r4
    // gives all of them the same.
    const IRProgramText program(R"(
        ScalarMove r1 = 64
        SurfaceAtomicAddReturnRaw r2 = r1, 1
        Vec4SurfaceAtomicAddReturnRaw r3 = r1, 1
        Vec4SurfaceReadRaw r4 = r1)");
    ASSERT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
    ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
    EXPECT_EQ(program->chains.Definition(2)->uniformity, kVarying);
    EXPECT_EQ(program->chains.Definition(3)->uniformity, kVarying);
    EXPECT_EQ(program->chains.Definition(4)->uniformity, kUniform);
}

// Some channels come to b3 at once, the others by way of b1, and then they all go round.
TEST(UniformValues, DifferWhereLoopsAreEnteredInTwoPlaces)
{
    // Both sources of r5 are constants, and only the way into the loop decides between them: 7 for
    // channels that come straight from b0, 9 for those that pass b2. r3 parts channels 0 to 2 from
    // the other five.
    const IRProgramText program(R"(
        b0 -> b1, b3
          ChannelIndex r1
          ScalarMove r2 = 7
          ScalarCompareU32 ; r3 = r1, 3 {less}
          LoopBreakConditional = 0, 0; r3
        b1 loop 1 -> b2
          KeepAlive = r1
        b2 loop 1 -> b3
          ScalarMove r4 = 9
        b3 loop 1 -> b4, b1
          Phi r5 = r2, r4
          KeepAlive = r5
          ScalarCompareU32 ; r6 = r1, 5 {less}
          LoopBreakConditional = 0, 0; r6
        b4)");
    ASSERT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
    ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
    EXPECT_EQ(program->chains.Definition(5)->narrowingClass, 0);
}

// All channels come to b2, where some leave with one value. The others get another one on their way.
TEST(UniformValues, DifferWhereSomeChannelsLeave)
{
    // r4 asks 7 < 9, which holds everywhere, so the If parts nobody. r3 does, as it holds for
    // channels 0 to 2 only: whoever leaves from b2 takes 9 into r6, and whoever goes on through b3
    // takes 7.
    const IRProgramText program(R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = 7
          ScalarCompareU32 ; r3 = r1, 3 {less}
          ScalarCompareU32 ; r4 = r2, 9 {less}
        b1 loop 1 -> b2, b3
          If = 0, 0; r4
        b2 loop 1 -> b4, b3
          ScalarMove r5 = 9
          LoopBreakConditional = 0, 0; r3
        b3 loop 1 -> b4
          KeepAlive = r1
        b4
          Phi r6 = r5, r2
          KeepAlive = r6)");
    ASSERT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
    ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
    EXPECT_EQ(program->chains.Definition(6)->narrowingClass, 0);
}

// A hundred jumps lead back to where the loop begins. The last one takes each channel there a number of times
// of its own.
TEST(UniformValues, DifferWhereOneOfManyJumpsDoes)
{
    // r2 is 1 after the first round, when a jump with the limit 2 takes all channels back
    // together. From then on only the last jump, which compares with r1, goes back: channels 0 to
    // 2 leave with 2, channel 7 with 7.
    std::string text = R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = 0
        b1 loop 1 -> b2
          ScalarAddS32 r2 = r2, 1
)";
    // Block 101 alone compares with r1. An analysis that looked at the other 99 jumps but not at
    // this one would take r2 for the same in all channels.
    for (uint32_t block = 2; block <= 101; ++block)
        text += "b" + std::to_string(block) + " loop 1 -> b" + std::to_string(block + 1) + ", b1\n" +
                "ScalarCompareU32 ; r3 = r2, " + (block == 101 ? "r1" : std::to_string(block % 3)) +
                " {less}\nLoopBreakConditional = 0, 0; r3\n";
    const IRProgramText program(text + "b102\nKeepAlive = r2");
    // The text writes r2 twice, so it has to go through the naming passes, where tests with unique
    // names just enable the chains.
    CTranslationContext context({}, 1);
    program->context = &context;
    ASSERT_TRUE(Ok(program.status) && Ok(FindLifetimes(*program, {1000})));
    ASSERT_TRUE(Ok(RunPass<CUniqueNamesPass>(*program, 8u)) && Ok(RunPass<CResolvePhisPass>(*program)));
    ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
    ExpectTrueClaims(*program);
    ExpectOneWillDo(*program);
}

// Each channel goes a number of inner rounds of its own, and keeps their count for the next outer one.
TEST(UniformValues, DifferWhereChannelsLeftALoopWithin)
{
    // r4 is 0, 1 and then 2, where 1 < r4 ends the outer loop after two rounds. In the inner one,
    // channel c goes on until c < r5 and leaves with c + 1. So r3 is 0 everywhere in the first
    // outer round, but in the second it is 1 in channel 0 and 8 in channel 7.
    const IRProgramText program(R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = 0
        b1 loop 1 -> b2, b7
          Phi r3 = r2, r5
          Phi r4 = r2, r8
          ScalarCompareU32 ; r10 = 1, r4 {less}
          LoopBreakConditional = 0, 0; r10
        b2 loop 1 -> b3
          ScalarAddS32 r8 = r4, 1
        b3 loop 2 -> b4, b6
          Phi r5 = r3, r6
          ScalarCompareU32 ; r7 = r1, r5 {less}
          LoopBreakConditional = 0, 0; r7
        b4 loop 2 -> b5
          ScalarAddS32 r6 = r5, 1
        b5 loop 2 -> b3
          LoopEnd = 0
        b6 loop 1 -> b1
          LoopEnd = 0
        b7
          KeepAlive = r3)");
    ASSERT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
    ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
    ExpectOneWillDo(*program);
    EXPECT_EQ(program->chains.Definition(3)->uniformity, kVarying);
}

// Nothing leads back to the start of the outer loop, which some channels enter. Of these, some leave the
// inner one in its first round.
TEST(UniformValues, DifferBehindLoopsWithinOneThatNeverGoesRound)
{
    // Channels 0 to 5 enter, and none leaves from b1, as 5 < 0 fails. In the inner loop channels 0
    // to 2 leave at once with r5 = 1, while 3 to 5 go round until r5 is 3. Then 1 < 2 sends the
    // first group to b7 with 0, and the second passes b6 and gets 9.
    const IRProgramText program(R"(
        b0 -> b1, b8
          ChannelIndex r1
          ScalarMove r2 = 0
          ScalarCompareU32 ; r3 = r1, 3 {less}
          ScalarCompareU32 ; r10 = r1, 6 {less}
          If = 0, 0; r10
        b1 loop 1 -> b2, b7
          ScalarCompareU32 ; r11 = 5, r2 {less}
          LoopBreakConditional = 0, 0; r11
        b2 loop 2 -> b3, b4
          Phi r4 = r2, r5
          ScalarAddS32 r5 = r4, 1
          If = 0, 0; r3
        b3 loop 2 -> b5
          LoopBreak = 0, 0
        b4 loop 2 -> b5, b2
          ScalarCompareU32 ; r6 = r5, 3 {less}
          LoopEndConditional = 0; r6
        b5 loop 1 -> b6, b7
          ScalarCompareU32 ; r7 = r5, 2 {less}
          LoopBreakConditional = 0, 0; r7
        b6 loop 1 -> b7
          ScalarMove r8 = 9
        b7 -> b8
          Phi r9 = r2, r2, r8
          KeepAlive = r9
        b8)");
    ASSERT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
    ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
    ExpectOneWillDo(*program);
    EXPECT_EQ(program->chains.Definition(9)->narrowingClass, 0);
}

TEST(UniformValues, MayBeComputedOnceWhereLoopsEndOneAfterTheOther)
{
    uint32_t marked = 0;
    for (const uint32_t seed : TestTools::Seeds(2000)) {
        // Lengths run from 10 to 59, and every third seed has predicates. These programs go
        // straight to EnableChains, without the naming passes that random flow goes through.
        const IRProgramText program(TestTools::RandomIRProgram(
            seed, {.length = 10 + seed % 50, .partsInLoops = true, .hasPredicates = seed % 3 == 0}));
        ASSERT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
        ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
        marked += ExpectOneWillDo(*program);
        if (HasFailure())
            ADD_FAILURE() << "seed " << seed << "\n" << TestTools::ToText(program.Graph());
    }
    EXPECT_GT(marked, 2000u);
}

TEST(UniformValues, EndInSubroutinesThatSomeChannelsCall)
{
    const char* const programs[] = {
        // They do so within a loop, and all of them behind it.
        R"(
        b0 -> b1
          ChannelIndex r1
          ScalarCompareU32 ; r3 = r1, 4 {less}
        b1 loop 1 -> b2, b3
          If = 0, 0; r3
        b2 loop 1 -> b5
          SubroutineCall = L1, 0, r60
        b3 loop 1 -> b1, b4
          LoopEndConditional = 0; r3
        b4 -> b5
          SubroutineCall = L1, 0, r60
        b5 -> b3, b6
          ScalarMove r4 = 5
          SubroutineEntry = 0
        b6
          KeepAlive = r4)",
        // Both arms of a branch within another one call, and code behind them is reached from nowhere else.
        R"(
        b0 -> b1, b6
          ChannelIndex r1
          ScalarCompareU32 ; r3 = r1, 4 {less}
          If = 0, 0; r3
        b1 -> b2, b4
          If = 0, 0; r3
        b2 -> b9
          SubroutineCall = L1, 0, r60
        b3 -> b5
          Else = 0
        b4 -> b10
          SubroutineCall = L2, 0, r60
        b5 -> b6
          ScalarMove r4 = 5
          KeepAlive = r4
        b6 -> b9
          SubroutineCall = L1, 0, r60
        b7 -> b10
          SubroutineCall = L2, 0, r60
        b8
          KeepAlive = r1
        b9 -> b3, b7
          SubroutineReturn = 0, r60
        b10 -> b5, b8
          SubroutineReturn = 0, r60)"};
    for (const char* text : programs) {
        const IRProgramText program(text);
        ASSERT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
        ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
        // r4 is a constant, so its value says nothing here. The question is whether all channels
        // run its block together: in the first program one side of r3 calls it from the loop, and
        // in the second only one side of r3 gets to b5.
        EXPECT_NE(program->chains.Definition(4)->block->controlLevel, kUniform)
            << TestTools::ToText(program.Graph());
    }
}

// The call in front seems to return into the inner loop, past the outer one, which some channels leave early.
TEST(UniformValues, DifferInLoopsWithCallsWithinOthers)
{
    // r5 asks 5 < 4, the same for all, so the inner loop itself parts nobody. r3 does, at the jump
    // back in b7. The call in b1 lies before both loops, but it shares b8 and b9 with the call in
    // b5, and b9 leads to b2 as well as to b6.
    const IRProgramText program(R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarMove r2 = 5
          ScalarCompareU32 ; r3 = r1, 4 {less}
          ScalarCompareU32 ; r5 = r2, 4 {less}
          If = 0, 0; r3
        b1 -> b8
          SubroutineCall = L1, 0, r60
        b2 -> b3
          EndIf = 0
        b3 loop 1 -> b4
          Phi r6 = r2, r4
          LoopStart
        b4 loop 2 -> b5, b7
          LoopBreakConditional = 0, 0; r5
        b5 loop 2 -> b8
          SubroutineCall = L1, 0, r60
        b6 loop 2 -> b4
          LoopEnd = 0
        b7 loop 1 -> b3, b10
          ScalarAddS32 r4 = r6, 1
          LoopEndConditional = 0; r3
        b8 -> b9
          SubroutineEntry = 0
        b9 -> b2, b6
          SubroutineReturn = 0, r60
        b10
          KeepAlive = r4)");
    ASSERT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
    ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
    // r4 is computed at the end of an outer round. Once some channels have left by r3, fewer come
    // to its block, and those that left must keep the count they had.
    const CIRInstruction& round = *program->chains.Definition(4);
    EXPECT_NE(round.block->controlLevel, kUniform);
    EXPECT_EQ(round.narrowingClass, 0);
}

// However many calls a subroutine has, who called it together goes on together.
TEST(UniformValues, GoOnBehindCalls)
{
    // b6 returns to b1 and to b3, so its successors alone don't tell the callers apart. All
    // channels make the call in b0, which comes back to b1. Only one side of r2 makes the call in
    // b2, which comes back to b3.
    const IRProgramText program(R"(
        b0 -> b5
          ChannelIndex r1
          ScalarCompareU32 ; r2 = r1, 4 {less}
          SubroutineCall = L1, 0, r60
        b1 -> b2, b4
          ScalarMove r3 = 5
          If = 0, 0; r2
        b2 -> b5
          SubroutineCall = L1, 0, r60
        b3 -> b4
          ScalarMove r4 = 5
        b4 -> b7
          EndIf = 0
        b5 -> b6
          SubroutineEntry = 0
        b6 -> b1, b3
          SubroutineReturn = 0, r60
        b7
          KeepAlive = r3
          KeepAlive = r4)");
    ASSERT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
    ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
    EXPECT_EQ(program->chains.Definition(3)->block->controlLevel, kUniform);
    EXPECT_NE(program->chains.Definition(4)->block->controlLevel, kUniform);
}

TEST(UniformValues, EndWhereChannelsPart)
{
    // The two branches differ in their conditions: r3 parts the channels, while r6 asks 5 < 4 and
    // fails for all. So r5 is 5 or 6 depending on the way taken, and r9, which adds r8 to it,
    // differs too, but r8 is 5 everywhere. r10 reads one element of r1, which is 3 for all.
    const IRProgramText program(R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarMove r2 = 5
          ScalarCompareU32 ; r3 = r1, 4 {less}
          If = 0, 0; r3
        b1 -> b2
          ScalarAddS32 r4 = r2, 1
        b2 -> b3, b4
          Phi r5 = r2, r4
          ScalarCompareU32 ; r6 = r2, 4 {less}
          If = 0, 0; r6
        b3 -> b4
          ScalarAddS32 r7 = r2, 2
        b4
          Phi r8 = r2, r7
          ScalarAddS32 r9 = r5, r8
          ScalarMove r10 = r1[3]
          KeepAlive = r9)");
    ASSERT_TRUE(Ok(program.EnableChains()));
    ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
    std::vector<uint32_t> uniform, narrow;
    for (uint32_t reg = 1; reg <= 10; ++reg) {
        const CIRInstruction& ir = *program->chains.Definition(reg);
        if (ir.uniformity == kUniform)
            uniform.push_back(reg);
        if (ir.narrowingClass != 0)
            narrow.push_back(reg);
    }
    // r4 is in the second list only: whoever takes that arm gets 5 + 1 = 6, but the others don't
    // run it. r6, whose result is a flag, is in the first list only.
    EXPECT_THAT(uniform, ElementsAre(2, 6, 7, 8, 10));
    EXPECT_THAT(narrow, ElementsAre(2, 4, 7, 8, 10)) << "those of one arm will do for its channels";
    EXPECT_EQ(program.Block(3).controlLevel, kUniform);
    EXPECT_NE(program.Block(1).controlLevel, kUniform);
}

// Channels that don't jump back wait behind the loop while the others go round, wherever these came in.
TEST(UniformValues, EndInLoopsOfJumpsWithTwoEntries)
{
    IRProgramText program(R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarCompareU32 ; r2 = r1, 4 {less}
          GotoConditional = 1, 2; r2
        b1 -> b2
        b2 -> b3, b1
          ScalarCompareU32 ; r3 = r1, 2 {less}
          GotoConditional = 3, 1; r3
        b3
    )");
    // The jump from b2 to b1 and the graph's gotos are marked by hand, which has to happen before
    // the pass runs.
    As<CIRControlFlow>(*program.Block(2).Instructions().Last()).jumpsBack = true;
    program.Graph().hasGotos = true;
    ASSERT_TRUE(Ok(program.EnableChains()) && Ok(RunPass<CUniformValuesPass>(*program, false)));
    // r3 holds for channels 0 and 1 only, so some go back to b1 and come to b2 again without the
    // others.
    EXPECT_NE(program.Block(2).controlLevel, kUniform);
}

// As the numbers of two instances, which a thread puts side by side.
TEST(UniformValues, EndWhereOneObjectGetsADwordOfItsOwn)
{
    const IRProgramText program(R"(
        b0
          Vec4Move r1 = 5
          FieldWriteImmediate r2 = r1
          Vec4Move r3 = r2
          KeepAlive = r3)");
    ASSERT_TRUE(Ok(program.EnableChains()));
    ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
    const auto isUniform = [&](uint32_t reg) {
        return program->chains.Definition(reg)->uniformity == kUniform;
    };
    EXPECT_TRUE(isUniform(1));
    EXPECT_FALSE(isUniform(2));
    EXPECT_FALSE(isUniform(3));
}

// Each half of a register belongs to a patch, and has an element of its own.
TEST(UniformValues, EndWhereTwoPatchesShareARegister)
{
    // r2 and r4 name the same element of r1, so only the operation decides: r4 hands one element
    // to all channels, while r2 takes one for each half.
    const IRProgramText program(R"(
        ChannelIndex r1
        HalfRegisterReplicate r2 = r1[2]
        HalfRegisterBroadcast r3 = r1
        BroadcastElement r4 = r1[2])");
    ASSERT_TRUE(Ok(program.status) && Ok(program.EnableChains()));
    ASSERT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, true)));
    EXPECT_EQ(program->chains.Definition(2)->uniformity, kVarying);
    EXPECT_EQ(program->chains.Definition(3)->uniformity, kVarying);
    EXPECT_EQ(program->chains.Definition(4)->uniformity, kUniform);
}

} // namespace
} // namespace OXA
