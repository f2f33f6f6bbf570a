// Passes that move code: where it goes, and that programs still do the same.
#include "ir/classes/message/sampling.h"
#include "ir/classes/message/surface_access.h"
#include "passes/analysis/lifetimes.h"
#include "passes/analysis/number_accesses.h"
#include "passes/motion/cluster_samples.h"
#include "passes/motion/hoist_from_loops.h"
#include "passes/motion/hoist_latency.h"
#include "passes/motion/share_between_arms.h"
#include "passes/motion/sink_instructions.h"
#include "passes/schedule/schedule_blocks.h"
#include "shared/program_of_path.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;
using TestTools::ProgramOfPath;

// Runs passes that move or reorder instructions on small IR programs written as text, then
// compares where opcodes, registers and literals stand in the printed result. Access numbers and
// lifetimes are computed in front of a pass where a test hands them to it, and a pass that takes a
// register limit gets 100 to leave it free or a small number to hold it back. The tests at the end
// run random programs and also demand that the pass changed enough of them.
constexpr uint32_t kManyRegisters = 100;

// Numbers the accesses and then runs Pass with the remaining arguments, such as a register limit.
// A failed numbering is reported with EXPECT and not ASSERT, because ASSERT returns without a
// value and can't be used in a function that returns a string.
template <class Pass, class... Arguments>
std::string After(const std::string& text, Arguments... arguments)
{
    const ProgramOfPath program(text, false);
    EXPECT_TRUE(Ok(RunPass<CNumberAccessesPass>(*program)));
    return TestTools::TextAfter<Pass>(program, arguments...);
}

// r3 and r4 are the same in both arms, and r5 in the branch behind them.
constexpr const char* kArms = R"(
    b0 -> b1, b2
      ChannelIndex r1
      ScalarCompareS32 ; r9 = r1, 4 {less}
      If = L1, L2; r9
    b1 -> b3
      ScalarAddS32 r3 = r1, 5
      ScalarXor r4 = r3, 9
      KeepAlive = r4
      Else = L2
    b2 -> b3
      L1:
      ScalarAddS32 r13 = r1, 5
      ScalarXor r14 = r13, 9
      ScalarNot r5 = r14
      KeepAlive = r5
    b3 -> b4, b5
      L2:
      EndIf = L3
      L3:
      ScalarCompareS32 ; r19 = r1, 2 {greater}
      If = L4, L4; r19
    b4 -> b5
      ScalarAddS32 r23 = r1, 5
      ScalarXor r24 = r23, 9
      ScalarNot r25 = r24
      KeepAlive = r25
    b5
      L4:
      EndIf = L5
      L5:
      KeepAlive = r1)";

TEST(ShareBetweenArms, ComputesInFrontOfThem)
{
    // Goes on one character behind each match until find gives npos, so a part that doesn't occur
    // counts as 0.
    const auto count = [](const std::string& text, const char* part) {
        size_t found = 0;
        for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1))
            ++found;
        return found;
    };
    // The addition and the ScalarXor stand in b1, b2 and b4, the ScalarNot only in b2 and b4. One
    // copy of each can serve all its readers only from b0, because b4 is also reached through b1,
    // where nothing from b2 has run.
    const std::string text = After<CShareBetweenArmsPass>(kArms, kManyRegisters);
    EXPECT_EQ(count(text, "ScalarAddS32"), 1u) << text;
    EXPECT_EQ(count(text, "ScalarXor"), 1u) << text;
    EXPECT_EQ(count(text, "ScalarNot"), 1u) << text;
    // All three copies of the ScalarXor stay. The additions aren't counted here, as the one
    // register may go to them.
    EXPECT_EQ(count(After<CShareBetweenArmsPass>(kArms, 1u), "ScalarXor"), 3u)
        << "no register is left for it";
}

// A value that is merged would need a copy.
TEST(ShareBetweenArms, LeavesWhatPhisRead)
{
    const std::string text = After<CShareBetweenArmsPass>(R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarCompareS32 ; r9 = r1, 4 {less}
          If = L1, L2; r9
        b1 -> b3
          ScalarAddS32 r3 = r1, 5
          Else = L2
        b2 -> b3
          L1:
          ScalarAddS32 r4 = r1, 5
          KeepAlive = r4
        b3
          L2:
          EndIf = L3
          L3:
          Phi r5 = r3, r1
          KeepAlive = r5)",
                                                          kManyRegisters);
    // The second arm keeps its own addition although r3 is the same sum. Literals are printed in
    // hexadecimal, so the 5 of the program is searched for as 0x5.
    EXPECT_THAT(text, HasSubstr("r4:s32 = r1, 0x5"));
}

// Only one arm reads r2, both read r3, and r4 is read from another channel.
TEST(SinkInstructions, IntoTheArmThatReadsThem)
{
    const std::string text = After<CSinkInstructionsPass>(R"(
        ChannelIndex r1
        ScalarAddS32 r2 = r1, 1
        ScalarAddS32 r3 = r1, 2
        ScalarAddS32 r4 = r1, 3
        ScalarCompareS32 ; r9 = r1, 4 {less}
        If = L1, L1; r9
        KeepAlive = r2
        KeepAlive = r3
        ScalarAddS32 r5 = r1, r4[7]
        KeepAlive = r5
        Else = L2
      L1:
        KeepAlive = r3
      L2:
        EndIf = L3
      L3:
        KeepAlive = r1)");
    // Everything printed above the branch. Were no If(8) found, this would be the whole text, and
    // the check for the sunk addition would fail instead of passing unnoticed.
    const std::string before = text.substr(0, text.find("If(8)"));
    // The literals tell the additions apart: 1 belongs to r2, which may sink, 2 to r3 and 3 to r4.
    EXPECT_THAT(before, Not(HasSubstr("r1, 0x1")));
    EXPECT_THAT(before, HasSubstr("r1, 0x2"));
    // r4[7] reads channel 7 whether or not that channel takes the arm. Computed inside the arm, r4
    // would be left unwritten for channel 7 when the branch has switched it off.
    EXPECT_THAT(before, HasSubstr("r1, 0x3"));
}

// Once all channels have left the loop, its last block runs for none of them.
TEST(SinkInstructions, NotWhereNoChannelIsTheFirst)
{
    const std::string text = After<CSinkInstructionsPass>(R"(
        b0 -> b1
          ChannelIndex r1
          LoopStart
        b1 loop 1 -> b2, b3
          Phi r2 = r1, r5
          FirstEnabledChannel r3
          ChannelRead r4 = r1, r3
          ScalarAddS32 r5 = r4, 41
          ScalarCompareS32 ; r9 = r2, 40 {greater}
          LoopBreakConditional = L1, L2; r9
        b2 loop 1 -> b1
          Label = L1
          LoopEnd = L3
        b3
          Label = L2
          KeepAlive = r2)");
    // r5 is read only by the Phi of the next round, so its addition can sink behind the break into
    // b2. FirstEnabledChannel depends on which channels are running and has to stay above the
    // break, where at least one still is. Where ChannelRead ends up is left open.
    const std::string before = text.substr(0, text.find("LoopBreakConditional"));
    EXPECT_THAT(before, HasSubstr("FirstEnabledChannel"));
    EXPECT_THAT(before, Not(HasSubstr("ScalarAddS32")));
}

TEST(HoistFromLoops, TakesWhatTheLoopDoesNotChange)
{
    const std::string loops = R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = 0
          LoopStart
        b1 loop 1 -> b2
          Phi r3 = r2, r9
          ScalarAddS32 r4 = r1, 1
          LoopStart
        b2 loop 2 -> b3, b2
          Phi r5 = r3, r8
          ScalarXor r6 = r4, 64
          ScalarXor r10 = r6, 32
          ScalarAddS32 r7 = r5, r10
          ScalarMaximumU32 r8 = r7, r5
          ScalarCompareU32 ; r20 = r8, 50 {less}
          LoopEndConditional = L1; r20
        b3 loop 1 -> b4, b1
          ScalarAddS32 r9 = r8, 1
          ScalarCompareU32 ; r21 = r9, 90 {less}
          LoopEndConditional = L2; r21
        b4
          KeepAlive = r9
          KeepAlive = r1
          KeepAlive = r4)";
    // The header of b1 is the border: what is printed above it runs once, in front of both loops.
    // r4 is r1 + 1 and r6 is r4 with 64, so r6 can leave the inner loop and, once r4 has left the
    // outer one, that loop too.
    const std::string text = After<CHoistFromLoopsPass>(loops, kManyRegisters);
    EXPECT_THAT(text.substr(0, text.find("b1 loop")), HasSubstr("r1, 0x1"));
    EXPECT_THAT(text.substr(0, text.find("b1 loop")), HasSubstr(", 0x40")) << "out of both";
    // With a limit of 1 only the place in front of both loops is ruled out for r6; the check
    // allows it between the two loop heads.
    const std::string tight = After<CHoistFromLoopsPass>(loops, 1u);
    EXPECT_THAT(tight.substr(0, tight.find("b1 loop")), Not(HasSubstr(", 0x40"))) << "registers are short";
    const std::string enough = After<CHoistFromLoopsPass>(loops, 2u);
    // r10 is the only reader of r6. Once both are computed in front of the loops, r6 is dead there
    // and r10 alone has to be kept, so two registers are enough for r4 and r10.
    EXPECT_THAT(enough.substr(0, enough.find("b1 loop")), HasSubstr(", 0x20")) << "in place of r6";
}

TEST(HoistFromLoops, StopsWhereNoRegisterIsLeft)
{
    const std::string text = After<CHoistFromLoopsPass>(R"(
        b0 -> b1
          ChannelIndex r1
          LoopStart
        b1 loop 1 -> b2, b1
          ScalarAddS32 r2 = r1, 2
          ScalarAddS32 r3 = r1, 3
          ScalarAddS32 r4 = r1, 4
          KeepAlive = r2
          KeepAlive = r3
          KeepAlive = r4
          ScalarCompareU32 ; r20 = r1, 0 {less}
          LoopEndConditional = L1; r20
        b2
          KeepAlive = r1)",
                                                        2u);
    // Each of the three sums is read inside the loop, so each one moved out holds a register
    // through all rounds. With a limit of 2, r2 and r3 use up the room and r4 stays, although it
    // doesn't change either.
    const std::string before = text.substr(0, text.find("b1 loop"));
    EXPECT_THAT(before, HasSubstr("r1, 0x3"));
    EXPECT_THAT(before, Not(HasSubstr("r1, 0x4")));
}

// Switches are such loops.
TEST(HoistFromLoops, LeavesWhatRunsOnceAnyway)
{
    const ProgramOfPath program(R"(
        b0 -> b1
          ChannelIndex r1
          LoopStart
        b1 loop 1 -> b2
          ScalarAddS32 r2 = r1, 2
          LoopStart
        b2 loop 2 -> b3
          ScalarAddS32 r3 = r1, 3
          KeepAlive = r2
          KeepAlive = r3
          LoopEnd = L2
        b3 loop 1 -> b4, b1
          ScalarCompareU32 ; r20 = r1, 0 {less}
          LoopEndConditional = L1; r20
        b4
          KeepAlive = r1)",
                                false);
    ASSERT_TRUE(Ok(program.status));
    // Marks the instructions at both ends of each loop: blocks 0 and 3 hold the start and end of
    // the outer loop, 1 and 2 those of the inner one, which runs once in both calls. The calls
    // share one program, so the one that must move nothing has to come first; instructions hoisted
    // by the other would already be in front.
    const auto beforeTheLoops = [&](bool outerRunsOnce) {
        for (const uint32_t block : {0, 3})
            program.Block(block).Instructions().Last()->singlePass = outerRunsOnce;
        for (const uint32_t block : {1, 2})
            program.Block(block).Instructions().Last()->singlePass = true;
        EXPECT_TRUE(Ok(RunPass<CHoistFromLoopsPass>(*program, kManyRegisters)));
        const std::string text = TestTools::ToText(program.Graph());
        return text.substr(0, text.find("b1 loop"));
    };
    EXPECT_THAT(beforeTheLoops(true), Not(HasSubstr("r1, 0x")));
    // Only the outer loop repeats now. r3 sits in the inner loop, which runs once, but is still
    // computed anew in each outer round, so it has to leave both loops just like r2.
    EXPECT_THAT(beforeTheLoops(false), testing::AllOf(HasSubstr("r1, 0x2"), HasSubstr("r1, 0x3")));
}

// The loop changes neither r1 nor what is a copy of it.
TEST(HoistFromLoops, LooksThroughCopies)
{
    const std::string text = After<CHoistFromLoopsPass>(R"(
        b0 -> b1
          ChannelIndex r1
          LoopStart
        b1 loop 1 -> b2, b1
          Phi r5 = r1, r6
          RegisterMove r2 = r1
          RegisterMove r3 = r2
          RegisterMove r4 = r5
          ScalarAddS32 r7 = r3, 7
          ScalarAddS32 r6 = r4, 6
          KeepAlive = r3
          ScalarCompareU32 ; r20 = r6, r7 {less}
          LoopEndConditional = L1; r20
        b2
          KeepAlive = r6)",
                                                        kManyRegisters);
    // r3 copies r2 and r2 copies r1, so the hoisted sum reads r1 itself and doesn't depend on
    // copies that stand inside the loop.
    EXPECT_THAT(text.substr(0, text.find("b1 loop")), HasSubstr("r1, 0x7"));
    // r4 is a copy too, but of the Phi r5, which takes r6 from the round before. Its sum is
    // different in each round and stays.
    EXPECT_THAT(text.substr(text.find("b1 loop")), HasSubstr("r4, 0x6"));
}

// The next round would begin with a copy of it, which is no cheaper.
TEST(HoistFromLoops, LeavesWhatOnlyTheNextRoundReads)
{
    const std::string text = After<CHoistFromLoopsPass>(R"(
        b0 -> b1
          ChannelIndex r1
          LoopStart
        b1 loop 1 -> b2, b1
          Phi r2 = r1, r4
          ScalarAddS32 r3 = r1, 3
          ScalarAddS32 r4 = r3, 4
          ScalarCompareU32 ; r20 = r2, 5 {less}
          LoopEndConditional = L1; r20
        b2
          KeepAlive = r2)",
                                                        kManyRegisters);
    // r3 and r4 are both the same in every round. r3 has a reader inside the round and goes out;
    // r4 is read only by the Phi r2 on the way back to the top, so hoisting it would keep a
    // register busy through the loop and still leave a copy into r2.
    const std::string before = text.substr(0, text.find("b1 loop"));
    EXPECT_THAT(before, HasSubstr("r1, 0x3"));
    EXPECT_THAT(before, Not(HasSubstr("r3, 0x4")));
}

// In front of the loop it would round otherwise.
TEST(HoistFromLoops, LeavesWhatRoundsInItsOwnWay)
{
    // r2 never changes in either program, so only the rounding mode keeps the product in place.
    // The first program sets the mode in the same loop as the product. The second sets it in an
    // inner loop, and it still holds in b4 when that loop has ended.
    for (const char* loops : {R"(
        b1 loop 1 -> b2
          RoundingModeTowardZero
        b2 loop 1 -> b3
          ScalarMultiply r3 = r2, 0.1
          RoundingModeDefault
        b3 loop 1 -> b4, b1
          KeepAlive = r3
          ScalarCompareU32 ; r20 = r1, 50 {less}
          LoopEndConditional = L1; r20
        b4)",
                              R"(
        b1 loop 1 -> b2
          LoopStart
        b2 loop 2 -> b3
          RoundingModeTowardZero
        b3 loop 2 -> b4, b2
          ScalarCompareU32 ; r21 = r1, 40 {less}
          LoopEndConditional = L2; r21
        b4 loop 1 -> b5, b1
          ScalarMultiply r3 = r2, 0.1
          KeepAlive = r3
          ScalarCompareU32 ; r20 = r1, 50 {less}
          LoopEndConditional = L1; r20
        b5
          RoundingModeDefault)"}) {
        // The loops are put between a common head and a last KeepAlive, which lands in the final
        // block of either program, b4 or b5.
        const ProgramOfPath program(std::string(R"(
            b0 -> b1
              ChannelIndex r1
              ScalarU32ToF32 r2 = r1
              LoopStart)") + loops + "\nKeepAlive = r1",
                                    false);
        ASSERT_TRUE(Ok(program.status) && Ok(RunPass<CNumberAccessesPass>(*program)) &&
                    Ok(RunPass<CHoistFromLoopsPass>(*program, kManyRegisters)));
        const std::string text = TestTools::ToText(program.Graph());
        // 0.1 has no exact binary form, so the product can differ in its last bit between the two
        // modes and must stay below the switch to rounding toward zero.
        EXPECT_LT(text.find("RoundingModeTowardZero"), text.find("ScalarMultiply")) << text;
    }
}

TEST(ClusterSamples, BringsTheirPartsTogether)
{
    std::string text = "ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n";
    // Register names are put together from digits: for 4 the coordinate is r14, the unrelated
    // product r74, the sample r40..43 and its parts r44..47. The three groups follow each other,
    // each with its own KeepAlives, so the passes have something to bring together.
    for (const char* sample : {"2", "3", "4"}) {
        const std::string n = sample;
        text += "ScalarAdd r1" + n + " = r2, " + n + ".0 \n ScalarMultiply r7" + n + " = r2, r2 \n Sample r" +
                n + "0.." + n + "3 = r1" + n + ", r1" + n + " \n RegisterSplit r" + n + "4, r" + n + "5, r" +
                n + "6, r" + n + "7 = r" + n + "0.." + n + "3 \n KeepAlive = r" + n + "4 \n KeepAlive = r7" +
                n + "\n";
    }
    const ProgramOfPath program(text, false);
    ASSERT_TRUE(Ok(program.status) && Ok(RunPass<CNumberAccessesPass>(*program)) &&
                Ok(RunPass<CClusterSamplesPass>(*program)));
    const std::string after = TestTools::ToText(program.Graph());
    // The last split has to come before the very first KeepAlive, which reads a part of the first
    // sample. So all three samples are moved above any use of their parts.
    EXPECT_LT(after.find("RegisterSplit(8) r44"), after.find("KeepAlive")) << after;
    EXPECT_LT(after.find("ScalarAdd(8) r14"), after.find("Sample(8) r40")) << after;
    // The product r74 stood in front of its sample, but no sample reads it, so it must not be
    // carried up along with r14.
    EXPECT_GT(after.find("ScalarMultiply(8) r74"), after.find("RegisterSplit(8) r44"))
        << "nobody needs it there";
    TestTools::ExpectTrueChains(*program);
}

// r5 is what the call leaves.
TEST(ClusterSamples, StayBehindCallsThatTheyNeed)
{
    const ProgramOfPath program(R"(
        ChannelIndex r1
        Sample r10..13 = r1, r1
        RegisterSplit r14, r15, r16, r17 = r10..13
        FunctionCall = 4, 0, r90
        DeclareRegisterBlock r5
        ScalarAdd r6 = r5, 1.0
        Sample r20..23 = r6, r1
        RegisterSplit r24, r25, r26, r27 = r20..23
        KeepAlive = r14
        KeepAlive = r24)",
                                false);
    ASSERT_TRUE(Ok(program.status) && Ok(RunPass<CNumberAccessesPass>(*program)) &&
                Ok(RunPass<CClusterSamplesPass>(*program)));
    const std::string text = TestTools::ToText(program.Graph());
    // The second sample needs r6, r6 needs r5, and r5 is declared behind the call. Bringing that
    // chain up to the first sample would read the register before the call has filled it.
    EXPECT_LT(text.find("FunctionCall"), text.find("DeclareRegisterBlock")) << text;
    EXPECT_LT(text.find("DeclareRegisterBlock"), text.find("r24")) << text;
}

// A sample goes up to what it needs, if there are registers for its answer on the way.
TEST(HoistLatency, SendsEarly)
{
    // Each call builds a new program, since the pass rearranges the one it gets. The count for the
    // lifetimes lies above the highest register number in use, here 20 for r13.
    const auto after = [](uint32_t registers) {
        const ProgramOfPath program(R"(
            ChannelIndex r1
            ScalarU32ToF32 r2 = r1
            ScalarAdd r3 = r2, r2
            ScalarMultiply r4 = r2, r3
            ScalarMultiply r5 = r4, r3
            Sample r10..13 = r2, r2
            KeepAlive = r5
            KeepAlive = r10..13)",
                                    false);
        EXPECT_TRUE(Ok(FindLifetimes(*program, {.count = 20})) &&
                    Ok(RunPass<CHoistLatencyPass>(*program, registers, false)));
        TestTools::ExpectTrueChains(*program);
        return TestTools::ToText(program.Graph());
    };
    // The sample reads only r2, so with room to spare it goes out right behind it. Its answer
    // fills the four registers r10..13, which would then be held beside r3, r4 and r5; with a
    // limit of 6 it stays behind r5.
    EXPECT_THAT(after(kManyRegisters), HasSubstr("r2:f32 = r1\n  Sample(8)"));
    EXPECT_THAT(after(6), HasSubstr("r5:f32 = r4, r3\n  Sample(8)"));
}

// Both halves of a sample go out together, behind what either of them needs.
TEST(HoistLatency, KeepsBatchesWhole)
{
    for (const bool keepsBatches : {false, true}) {
        const ProgramOfPath program(R"(
            ChannelIndex r1
            Sample r10..13, r40..41 = r1, r1
            Sample r14..17, r42..43 = r1, r1
            ScalarU32ToF32 r2 = r1
            ScalarAdd r3 = r2, r2
            ScalarMultiply r4 = r3, r3
            Sample r20..23, r44..45 = r2, r2
            Sample r24..27, r46..47 = r3, r3
            Sample r30..33, r48..49 = r1, r1
            KeepAlive = r4
            KeepAlive = r10..13
            KeepAlive = r14..17
            KeepAlive = r20..23
            KeepAlive = r24..27
            KeepAlive = r30..33)",
                                    false);
        ASSERT_TRUE(Ok(program.status));
        std::string order;
        uint32_t samples = 0;
        // Pairs the samples in program order: the first two get batch 1, the next two batch 2, and
        // the fifth is alone in batch 3.
        for (CIRInstruction& ir : program.Graph().entry->Instructions())
            if (ir.kind == IRKind::Sample)
                As<CIRSample>(ir).batch = 1 + samples++ / 2;
        ASSERT_TRUE(Ok(FindLifetimes(*program, {.count = 50})) &&
                    Ok(RunPass<CHoistLatencyPass>(*program, kManyRegisters, keepsBatches)));
        TestTools::ExpectTrueChains(*program);
        // Notes the first register that each instruction writes, so the sample into r10..13 and
        // r40..41 appears as r10. KeepAlive is left out of the order.
        for (const CIRInstruction& ir : program.Graph().entry->Instructions())
            if (ir.opcode != IROpcode::KeepAlive)
                order += " r" + std::to_string(ir.Destination(0).reg);
        // Alone, r20 goes up behind r2 and r24 behind r3. As a batch they wait for r3, the later
        // of their two inputs, and go out side by side. The samples that read only r1 all rise to
        // the top, where a later one passes those before it: r30, r14, r10. A batch keeps its
        // inner order, so there r10 stays in front of r14.
        EXPECT_EQ(order,
                  keepsBatches ? " r1 r30 r10 r14 r2 r3 r20 r24 r4" : " r1 r30 r14 r10 r2 r20 r3 r24 r4");
    }
}

TEST(HoistLatency, StaysBehindWritesToWhatItReads)
{
    const ProgramOfPath program(R"(
        ChannelIndex r1
        SurfaceWriteTyped2D = r1, r1, r1, r1, r1, r1
        ScalarAddS32 r2 = r1, 1
        Sample r10..13 = r1, r1
        KeepAlive = r2
        KeepAlive = r10..13)",
                                false);
    ASSERT_TRUE(Ok(program.status));
    // The write and the sample are both set to the same resource, so the sample may read what was
    // just written. Their registers alone wouldn't show this, as both need nothing but r1.
    for (CIRInstruction& ir : program.Graph().entry->Instructions()) {
        if (ir.kind == IRKind::SurfaceWrite)
            As<CIRSurfaceAccess>(ir).access.resource = ILRegister::UAV;
        else if (ir.kind == IRKind::Sample)
            As<CIRSample>(ir).sampling.resource = ILRegister::UAV;
    }
    ASSERT_TRUE(Ok(FindLifetimes(*program, {.count = 20})) &&
                Ok(RunPass<CHoistLatencyPass>(*program, kManyRegisters, false)));
    const std::string text = TestTools::ToText(program.Graph());
    EXPECT_LT(text.find("SurfaceWrite"), text.find("Sample(8)")) << text;
    // The write holds the sample back, yet the sample still passes the addition, so the pass
    // hasn't simply given up on it.
    EXPECT_LT(text.find("Sample(8)"), text.find("ScalarAddS32")) << text;
}

// Both passes find the read ready long before the write in front of it.
TEST(MemoryArrays, AreReadBehindEarlierWrites)
{
    const std::string text = R"(
        b0 -> b1
          ChannelIndex r1
          ScalarU32ToF32 r2 = r1
          Sample r30..33 = r2, r2
          RegisterSplit r34, r35, r36, r37 = r30..33
          LoopStart
        b1 loop 1 -> b2, b1
          Sample r40..43 = r2, r2
          RegisterSplit r44, r45, r46, r47 = r40..43
          ScalarReciprocal r3 = r2
          ScalarReciprocal r4 = r3
          ScalarReciprocal r5 = r4
          ScratchScatteredWrite r90 = r1, r1, r5
          ScratchScatteredRead r10, r91 = r1, r1
          Sample r50..53 = r10, r10
          RegisterSplit r54, r55, r56, r57 = r50..53
          ScalarAdd r11 = r10, r44
          ScalarAdd r12 = r11, r54
          ScalarCompare ; r20 = r12, r5 {less}
          LoopEndConditional = L1; r20
        b2
          KeepAlive = r12)";
    // Builds a new program for each pass, so the second doesn't start from what the first has
    // moved. The lambda returns nothing, which ASSERT needs.
    const auto expectOrderAfter = [&text](auto run) {
        const ProgramOfPath program(text, false);
        ASSERT_TRUE(Ok(program.status) && Ok(RunPass<CNumberAccessesPass>(*program)) &&
                    Ok(FindLifetimes(*program, {.count = 100})));
        program->valid.dominators = true;
        EXPECT_TRUE(Ok(run(*program)));
        const std::string after = TestTools::ToText(program.Graph());
        // The write waits for r5 at the end of three reciprocals, while the read needs only r1 and
        // feeds the sample r50..53. Both use the same address operands, so a read that went first
        // would get the value from before the write.
        EXPECT_LT(after.find("ScratchScatteredWrite"), after.find("ScratchScatteredRead")) << after;
    };
    expectOrderAfter([](CIRProgram& program) { return RunPass<CClusterSamplesPass>(program); });
    expectOrderAfter(
        [](CIRProgram& program) { return RunPass<CScheduleBlocksPass>(program, kManyRegisters); });
}

TEST(ScheduleBlocks, KeepsReturnsBehindWhatFunctionsCompute)
{
    std::string text = R"(
        b0
          ScalarMove r1 = 1
          FunctionCall = 4, 0, r90
          KeepAlive = r200
      function 4
        b0)";
    // Adds r2 to r200 as one chain, each sum reading the one before, so nothing in it can run
    // early. The return reads only r90 and none of these sums; going by registers alone, it would
    // be ready at once.
    for (uint32_t reg = 1; reg < 200; ++reg)
        text += "\n          ScalarAdd r" + std::to_string(reg + 1) + " = r" + std::to_string(reg) + ", r1";
    const ProgramOfPath program(text + "\n          FunctionReturn = 0, r90", false);
    ASSERT_TRUE(Ok(program.status) && Ok(RunPass<CNumberAccessesPass>(*program)) &&
                Ok(FindLifetimes(*program, {.count = 201})));
    EXPECT_TRUE(Ok(RunPass<CScheduleBlocksPass>(*program, kManyRegisters)));
    // Function 4 is the second one in the program, behind the code that calls it. It has a single
    // block, which is therefore also its exit.
    const CBasicBlock& function = *program->functions[1]->flowGraph->exit;
    EXPECT_EQ(function.Instructions().Last()->opcode, IROpcode::FunctionReturn);
}

// Runs Pass on random programs of 15 to 54 instructions' length setting. Every fourth seed gives a
// vec4 program without parts in loops: seed 83 is vec4, has length 18 and, being odd, no
// broadcasts.
template <class Pass, class... Arguments>
void ExpectTheSameOfRandomPrograms(Arguments... arguments)
{
    uint32_t changed = 0;
    for (const uint32_t seed : TestTools::Seeds(1500)) {
        const bool isVec4 = seed % 4 == 3;
        const ProgramOfPath program(TestTools::RandomIRProgram(seed, {.isVec4 = isVec4,
                                                                      .length = 15 + seed % 40,
                                                                      .hasBroadcasts = seed % 2 == 0,
                                                                      .partsInLoops = !isVec4}),
                                    isVec4);
        EXPECT_TRUE(Ok(RunPass<CNumberAccessesPass>(*program)));
        TestTools::TextAfter<Pass>(program, arguments...);
        changed += program->features.Has(IRFeature::Changed);
    }
    // A pass that moves nothing would keep every program as it was, so more than 50 of them must
    // be marked as changed for the run to mean anything.
    EXPECT_GT(changed, 50u);
}

// This pass takes no register limit, so the argument pack stays empty.
TEST(SinkInstructions, KeepsWhatRandomProgramsDo) { ExpectTheSameOfRandomPrograms<CSinkInstructionsPass>(); }
TEST(HoistFromLoops, KeepsWhatRandomProgramsDo)
{
    // The wide limit lets the pass move as much as it can, which puts the most strain on the
    // comparison.
    ExpectTheSameOfRandomPrograms<CHoistFromLoopsPass>(kManyRegisters);
}
TEST(ShareBetweenArms, KeepsWhatRandomProgramsDo)
{
    ExpectTheSameOfRandomPrograms<CShareBetweenArmsPass>(kManyRegisters);
}

} // namespace
} // namespace OXA
