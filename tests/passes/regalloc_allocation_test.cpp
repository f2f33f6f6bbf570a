// The register allocators: whatever they do, every operand finds its value, and the program does what it did.
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/memory_message.h"
#include "ir/classes/message/scalar_stage_message.h"
#include "ir/classes/message/stage_message.h"
#include "passes/random_flow.h"
#include "passes/register_allocation.h"
#include "shared/allocation_failure.h"
#include "shared/emit_harness.h"
#include "shared/ir_interpreter.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

#include <map>

namespace OXA {
namespace {

using TestTools::Allocation;
using TestTools::AllocationChecker;
using TestTools::Allocator;
using TestTools::Behaviour;
using TestTools::ToText;
using TestTools::WidePrograms;

// Runs programs through both allocators and checks that they still do the same, or that values lie
// where a test wants them. A test makes an Allocation from text, notes its behaviour, declares the
// registers of the payload, calls Allocate and looks again. The behaviour has to be noted first,
// because allocation rewrites the program in place. Allocate also counts runs in the fixture, and
// the destructor uses the counts to see that the linear scan did its share. Tight budgets are
// chosen so that values must share registers, move or go to memory.
class RegisterAllocation : public testing::TestWithParam<Allocator>
{
protected:
    // The test framework makes a new fixture for each test, so the share is judged test by test.
    // At least half of the runs must count as scanned: of three programs two are enough (4 >= 3),
    // one is not (2 < 3). A test that never calls Allocate passes with 0 >= 0.
    ~RegisterAllocation() override
    {
        EXPECT_TRUE(GetParam() != Allocator::LinearScan || scanned * 2 >= programs)
            << scanned << " of " << programs;
    }
    bool Allocate(Allocation& allocation, const SRegisterBudget& budget)
    {
        const bool isDone = allocation.Run(budget, GetParam());
        ++programs;
        // A run that fails counts as scanned, so tests that expect failures under small budgets
        // don't lower the share. The count has a meaning for the linear scan alone; the destructor
        // ignores it for graph coloring.
        scanned += allocation.isScanned || !isDone;
        return isDone;
    }
    // Compares the program with itself before and after allocation. Programs that read absent
    // channels are left out before they reach Allocate, so they don't appear in the counts either.
    void ExpectKept(const std::string& text, bool isVec4, const SRegisterBudget& budget)
    {
        Allocation allocation(text, isVec4);
        // The interpreter is made here instead of calling Behaviour, because its flag for absent
        // channels is needed. The flag has to be read after Run.
        TestTools::IRInterpreter interpreter(*allocation.program);
        const std::string before = interpreter.Run();
        if (interpreter.readsAbsentChannels)
            return;
        // Register 1000 is far above the numbers that the hand-written programs here define, so
        // the header doesn't collide with one of their values.
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        EXPECT_TRUE(Allocate(allocation, budget));
        EXPECT_EQ(Behaviour(*allocation.program), before);
        // HasFailure stays true once something failed. The callers therefore return at the first
        // bad seed, or the text of each later program would be printed as well.
        if (HasFailure())
            ADD_FAILURE() << text << ToText(allocation.program.Graph());
    }

    uint32_t programs = 0;
    uint32_t scanned = 0; // most of them
};
// With an empty prefix and these names a test is called
// RegisterAllocation.KeepsWhatProgramsDo/LinearScan, which is what a filter has to match.
INSTANTIATE_TEST_SUITE_P(, RegisterAllocation,
                         testing::Values(Allocator::GraphColoring, Allocator::LinearScan),
                         [](const auto& info) {
                             return info.param == Allocator::LinearScan ? "LinearScan" : "GraphColoring";
                         });

TEST_P(RegisterAllocation, KeepsWhatProgramsDo)
{
    for (const uint32_t seed : TestTools::Seeds(300)) {
        SCOPED_TRACE(seed);
        const bool isVec4 = seed % 2 == 1;
        // The remainders mix the settings, so that one seed after the other meets another
        // combination. Seed 3 is vec4 with broadcasts, 40 registers and 4 extra ones; seed 10 is
        // not vec4, has broadcasts, 7 registers and 1 extra one. The pattern repeats after 60
        // seeds.
        ExpectKept(
            TestTools::RandomIRProgram(seed, {.isVec4 = isVec4, .length = 40, .hasBroadcasts = seed % 4 > 1}),
            isVec4, {.registers = seed % 3 ? 7u : 40u, .extraRegisters = seed % 5 ? 4u : 1u});
        if (HasFailure())
            return;
    }
}

// Where many ways lead back, a variable shares its register with what most of them leave.
TEST_P(RegisterAllocation, KeepsWhatRoundsLeave)
{
    for (const uint32_t seed : TestTools::Seeds(200)) {
        SCOPED_TRACE(seed);
        // Eight seeds in a row pass 14 to 21 with the same flag, then the next eight start over.
        // The flag is true for seeds 0 to 7, false for 8 to 23 and true again from 24, so each
        // number meets both values.
        ExpectKept(TestTools::RandomRoundsProgram(seed, 14 + seed % 8, seed / 8 % 3 == 0), false,
                   {.registers = seed % 3 ? 40u : 12u, .extraRegisters = 4});
        if (HasFailure())
            return;
    }
}

// Messages take their values from registers that lie side by side. Those of other channels may lie there,
// too.
TEST_P(RegisterAllocation, KeepsWhatProgramsSend)
{
    for (const uint32_t seed : TestTools::Seeds(300)) {
        SCOPED_TRACE(seed);
        // The divisors 3, 4, 5 and 7 have no common factor, so the options vary independently of
        // each other and of the budget. Seed 6 has broadcasts (2 > 1) and predicates (6 > 3), no
        // parts in loops (1 is not above 2), and 60 registers.
        ExpectKept(TestTools::RandomIRProgram(seed, {.length = 40,
                                                     .hasBroadcasts = seed % 4 > 1,
                                                     .partsInLoops = seed % 5 > 2,
                                                     .hasPredicates = seed % 7 > 3,
                                                     .hasMessages = true}),
                   false, {.registers = seed % 3 ? 24u : 60u, .extraRegisters = 4});
        if (HasFailure())
            return;
    }
}

// The last message lies at the end of the file, where inputs may be in its way.
TEST_P(RegisterAllocation, KeepsInputsUntilThreadsEnd)
{
    for (const uint32_t seed : TestTools::Seeds(300)) {
        SCOPED_TRACE(seed);
        constexpr uint32_t kInputs = 8;
        const std::string text = TestTools::RandomIRProgram(seed, {.length = 10 + seed % 30,
                                                                   .hasBroadcasts = seed % 4 > 1,
                                                                   .hasPredicates = seed % 7 > 3,
                                                                   .hasMessages = seed % 5 > 2,
                                                                   .inputs = kInputs,
                                                                   .endsInBranches = true});
        Allocation allocation(text, false);
        // The first eight payload kinds arrive in registers 1 to 8. They serve as the inputs of
        // the random program, whatever their kind.
        for (uint32_t i = 0; i < kInputs; ++i)
            allocation.Declare(static_cast<PayloadKind>(i), 1 + i);
        // A block without successors is where a thread ends. The cast relies on such blocks
        // closing with a scalar stage message, which the generator has to provide. The mark must
        // be set before the first run and before allocation, since it decides where the message
        // has to lie.
        ForEachBlock(*allocation.program, [](CBasicBlock& block) {
            if (block.successors.Empty())
                As<CIRScalarStageMessage>(*block.Instructions().Last()).access.endOfThread = true;
        });
        const std::string before = Behaviour(*allocation.program);
        // With 14 to 23 registers, eight of which hold inputs at the start, the message at the end
        // of the file easily meets an input that is still needed.
        EXPECT_TRUE(Allocate(allocation, {.registers = 14 + seed % 10, .extraRegisters = 4}));
        EXPECT_EQ(Behaviour(*allocation.program), before);
        if (HasFailure()) {
            ADD_FAILURE() << text << ToText(allocation.program.Graph());
            return;
        }
    }
}

// Where channels leave a loop, the others go on and write registers in which those have a value.
TEST_P(RegisterAllocation, KeepsWideValuesOfChannelsThatLeft)
{
    // A single seed may get by without memory, so the spills are summed up. A sum of zero would
    // mean that no wide value was ever stored or reloaded in this test.
    uint32_t spills = 0;
    for (const uint32_t seed : TestTools::Seeds(200)) {
        SCOPED_TRACE(seed);
        const std::string text = TestTools::RandomIRProgram(
            seed, {.length = 10 + seed % 20, .partsInLoops = true, .hasWideValues = true});
        Allocation allocation(text, false);
        // So that values lie as close together as they may, and all that leave go to memory.
        allocation.options[CompileOption::RotateRegisters] = 0;
        allocation.options[CompileOption::SpillConstants] = 0;
        const std::string before = Behaviour(*allocation.program);
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        // Odd seeds get 10 registers and may use memory. Even ones get 20 and have to manage
        // without it, which tests sharing alone.
        const bool maySpill = seed % 2 == 1;
        EXPECT_TRUE(Allocate(allocation,
                             {.registers = maySpill ? 10u : 20u, .extraRegisters = 4, .maySpill = maySpill}));
        spills += allocation.context->scratch.spills;
        TestTools::IRInterpreter after(*allocation.program);
        after.sharesRegisters = true; // a reload may have become a move of each half
        EXPECT_EQ(after.Run(), before);
    }
    EXPECT_NE(spills, 0u);
}

// Also where two values change places in every round: the copies of a merge share a register.
TEST_P(RegisterAllocation, KeepsWhatScheduledProgramsDo)
{
    // The two merges r3 and r4 read each other, so their values must be exchanged as if at once.
    // In the first round r3 is the channel index and r4 is 0, in the second it is the other way
    // round. r6 counts to 5, so after the fifth round r3 is the index again. Copying one after the
    // other without a spare place would leave the same value in both.
    Allocation swap(R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = 0
        b1 loop 1 -> b1, b2
          Phi r3 = r1, r4
          Phi r4 = r2, r3
          Phi r5 = r2, r6
          ScalarAddS32 r6 = r5, 1
          ScalarMove r10 = 7
          ScalarMove r11 = 8
          ScalarMove r12 = 9
          ScalarAddS32 r13 = r10, r11
          ScalarAddS32 r14 = r12, r13
          ScalarAddS32 r15 = r3, r14
          KeepAlive = r15
          KeepAlive = r4
          ScalarCompareU32 ; r7 = r6, 5 {less}
          LoopEndConditional = 0; r7
        b2
          KeepAlive = r3)",
                    false);
    // Noted before the scheduler runs, so the comparison covers the new order of instructions
    // together with the registers chosen for it.
    const std::string expected = Behaviour(*swap.program);
    // The scheduler must have done something here, or the rest would test the program in its old
    // order.
    EXPECT_EQ(swap.Schedule(), 1u);
    swap.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(swap, {.registers = 12, .extraRegisters = 1}));
    EXPECT_EQ(Behaviour(*swap.program), expected);

    // A constant is loaded for a merge behind all that reads the value before.
    std::string text = R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarAddS32 r2 = r1, 5
          ScalarMove r3 = 7
          ScalarCompareU32 ; r4 = r1, 4 {less}
          If = L1; r4
        b1 -> b2
          ScalarAddS32 r10 = r1, 1)";
    // This makes the branch long: 160 additions, each of which needs the one before. r170 becomes
    // 161 * r1 + 1, which is 162 in channel 1.
    for (uint32_t reg = 10; reg < 170; ++reg)
        text += "\nScalarAddS32 r" + std::to_string(reg + 1) + " = r" + std::to_string(reg) + ", r1";
    // r2 is read at the very end of the branch, and the merge r5 may share its register. Loading
    // the 7 of r3 there any earlier would destroy r2. In channel 1, r2 is 6 and r180 is 162 ^ 6 =
    // 164; with the constant in its place it would be 165.
    Allocation constant(text + R"(
          ScalarXor r180 = r170, r2
          KeepAlive = r180
        b2
          Phi r5 = r2, r3
          EndIf = L1
          KeepAlive = r5)",
                        false);
    const std::string unscheduled = Behaviour(*constant.program);
    constant.Schedule();
    constant.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(constant, {.registers = 12, .extraRegisters = 1}));
    EXPECT_EQ(Behaviour(*constant.program), unscheduled);

    uint32_t scheduled = 0;
    const TestTools::Seeds seeds(300);
    for (const uint32_t seed : seeds) {
        SCOPED_TRACE(seed);
        const bool isVec4 = seed % 4 == 1;
        // Every third seed makes a program of length 400 and gets 40 registers, the others have
        // length 60 and only 7 registers. So the scheduler sees long blocks as well as short ones
        // under pressure.
        Allocation allocation(
            TestTools::RandomIRProgram(seed, {.isVec4 = isVec4, .length = seed % 3 ? 60u : 400u}), isVec4);
        const std::string before = Behaviour(*allocation.program);
        scheduled += allocation.Schedule();
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        EXPECT_TRUE(Allocate(allocation, {.registers = seed % 3 ? 7u : 40u, .extraRegisters = 4}));
        EXPECT_EQ(Behaviour(*allocation.program), before);
    }
    // Programs that the scheduler leaves alone prove little here, so a third of the seeds is
    // demanded as the least that it has to change.
    EXPECT_GE(scheduled, seeds.Count() / 3);
}

TEST_P(RegisterAllocation, KeepsValuesThatAreEasilyLost)
{
    // The first member is the trace that a failure prints. It says what is easily lost in the
    // program.
    struct Case
    {
        const char* what;
        const char* program;
    };
    // In the first program r6 goes 33, 66, 99, so r1 has to last for three rounds although its
    // last reader stands in the middle of the loop. In the second one the round with r6 = 3 goes
    // back early and takes r3 again for r5, whereas the way through b2 brings r9. A register
    // shared by r5 and r3 would hold the wrong one of them after a round through b2.
    for (const Case& c : {
             Case{"every round of a loop reads it", R"(
                 b0 -> b1
                   ChannelIndex r1
                   ScalarMove r2 = 0
                 b1 loop 1 -> b1, b2
                   Phi r3 = r2, r6
                   ScalarAddS32 r4 = r3, r1
                   ScalarXor r5 = r4, r1
                   KeepAlive = r5
                   ScalarAddS32 r6 = r3, 33
                   ScalarCompareU32 ; r7 = r6, 99 {less}
                   LoopEndConditional = 0; r7
                 b2
                   KeepAlive = r6)"},
             Case{"two ways lead to the next round with it, and a third one with another", R"(
                 b0 -> b1
                   ChannelIndex r1
                   ScalarMove r2 = 0
                   ScalarAddS32 r3 = r1, 5
                 b1 loop 1 -> b2, b1
                   Phi r4 = r2, r6, r6
                   Phi r5 = r3, r3, r9
                   KeepAlive = r5
                   ScalarAddS32 r6 = r4, 1
                   ScalarCompareU32 ; r7 = r6, 3 {equal}
                   LoopContinueConditional = L1, L1; r7
                 b2 loop 1 -> b3, b1
                   ScalarXor r9 = r5, 77
                   ScalarCompareU32 ; r10 = r6, 6 {less}
                   LoopEndConditional = L1; r10
                 b3
                   KeepAlive = r6)"},
             Case{"an old value is copied before the sources are read", R"(
                 ChannelIndex r1
                 ScalarAddS32 r2 = r1, 3
                 ScalarAddS32 r3 = r1, 9
                 ScalarCompareU32 ; r4 = r1, 4 {less}
                 ScalarAddS32 r5 = r2, r1, old r3; r4 {predicated}
                 KeepAlive = r3
                 KeepAlive = r5)"},
             Case{"its channel left the loop, and another round writes a register for all", R"(
                 b0 -> b1
                   ChannelIndex r1
                   ScalarMove r2 = 0
                 b1 loop 1 -> b2, b3
                   Phi r3 = r2, r4
                   ScalarMove r5 = 7 {no-mask}
                   ScalarAddS32 r4 = r3, r5
                   ScalarAddS32 r6 = r4, r1
                   ScalarCompareU32 ; r7 = r1, r4 {less}
                   LoopBreakConditional = 0, 0; r7
                 b2 loop 1 -> b1
                   LoopEnd = 0
                 b3
                   KeepAlive = r6)"},
             Case{"others read it in a channel that another branch runs for", R"(
                 b0 -> b1, b2
                   ChannelIndex r1
                   ScalarAddS32 r2 = r1, 5
                   ScalarCompareU32 ; r3 = r1, 4 {less}
                   If = L1; r3
                 b1 -> b3
                   ScalarAddS32 r4 = r1, 50
                   ScalarAddS32 r5 = r4, 50
                   ScalarAddS32 r6 = r4, r5
                   KeepAlive = r4
                   KeepAlive = r6
                   Else = L2
                 b2 -> b3
                   BroadcastElement r7 = r2[0]
                   KeepAlive = r7
                 b3
                   EndIf = L2)"},
             Case{"something is computed from it for channels that another branch runs for", R"(
                 b0 -> b1, b2
                   ChannelIndex r1
                   ScalarAddS32 r2 = r1, 5
                   ScalarCompareU32 ; r3 = r1, 4 {less}
                   If = L1; r3
                 b1 -> b3
                   ScalarAddS32 r4 = r1, 50
                   ScalarAddS32 r5 = r4, 50
                   ScalarAddS32 r6 = r4, r5
                   KeepAlive = r4
                   KeepAlive = r6
                   Else = L2
                 b2 -> b3
                   ScalarAddS32 r7 = r2, 5 {no-mask}
                   BroadcastElement r8 = r7[0]
                   KeepAlive = r8
                 b3
                   EndIf = L2)"},
         }) {
        SCOPED_TRACE(c.what);
        // With 128 registers there is room for everything in these programs, so a failure there
        // points to values that share a register wrongly. With 5 and 6 it may also come from
        // moving values out and back.
        for (const uint32_t registers : {5, 6, 128}) {
            Allocation allocation(c.program, false);
            const std::string before = Behaviour(*allocation.program);
            allocation.Declare(PayloadKind::ThreadHeader, 1000);
            EXPECT_TRUE(Allocate(allocation, {.registers = registers, .extraRegisters = 2}));
            EXPECT_EQ(Behaviour(*allocation.program), before) << ToText(allocation.program.Graph());
        }
    }
}

// The hardware has read all sources when it writes, but for instructions of several steps.
TEST_P(RegisterAllocation, PutsResultsWhereSourcesEnd)
{
    TestTools::Emission emission(RenderCoreFamily::FamC);
    // Two registers are enough only if a result may take the place of a source that ends there. r1
    // and r2 are both alive when r3 is computed, so r3 has to replace one of them; otherwise three
    // would be needed.
    Allocation allocation(R"(
        ChannelIndex r1
        ScalarAddS32 r2 = r1, 5
        ScalarXor r3 = r2, r1
        ScalarMultiplyAdd r4 = r3, r3, r3
        KeepAlive = r4)",
                          false);
    // The allocator learns from the emitter what the chosen hardware does with an instruction, so
    // it has to be set before Allocate.
    allocation.program->emitter = &emission.emitter;
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 2, .extraRegisters = 1, .maySpill = false}));
    // The budget is just large enough, and the linear scan has to cope with it by itself.
    EXPECT_EQ(allocation.isScanned, GetParam() == Allocator::LinearScan);
}

// What is about to be sent or tested lies there from the start, in branches and for sixteen channels, too. It
// would be copied there otherwise.
TEST_P(RegisterAllocation, ComputesValuesWhereTheyAreWanted)
{
    struct Case
    {
        const char* name;
        const char* text;
        const char* allocated;
    };
    // The expected texts show registers after allocation. In the first, the four values lie in r1
    // to r4, right where the message r0..4 wants them. In the second, r5 to r8 suit both messages:
    // four zeros stand before the values in the first, so they are at offset 5 from r0, and at
    // offset 1 from r4 in the second. In the third, the flag that the selection tests is r0,
    // although it was computed under another flag.
    for (const Case& c : {
             Case{"message in a branch", R"(
                      b0 -> b1, b2
                        ChannelIndex r1
                        ScalarCompareU32 ; r9 = r1, 3 {less}
                        If = L1, L1; r9
                      b1 -> b2
                        ScalarXor r2 = r1, 5
                        ScalarXor r3 = r1, 6
                        ScalarXor r4 = r1, 7
                        ScalarXor r5 = r1, 8
                        MemoryWriteChannelsLowered r10..14 = 8, r1, r2, r3, r4, r5
                      b2
                        EndIf = L1)",
                  "r0..4 = 0x8, r0, r1, r2, r3, r4\n"},
             Case{"position in two messages", R"(
                      ChannelIndex r1
                      ScalarXor r2 = r1, 5
                      ScalarXor r3 = r1, 6
                      ScalarXor r4 = r1, 7
                      ScalarXor r5 = r1, 8
                      ScalarStageWrite r10..18 = r1, 0, 0, 0, 0, r2, r3, r4, r5
                      ScalarStageWrite r20..28 = r1, r2, r3, r4, r5, 0, 0, 0, 1)",
                  "r4..12 = r0, r5, r6, r7, r8, 0x0"},
             Case{"flag under a flag", R"(
                      ChannelIndex(16) r1..2
                      ScalarCompareU32(16) r3..4; r11 = r1..2, 9 {less}
                      ScalarCompareU32(16) r5..6; r12 = r1..2, 3; r11 {predicated} {greater}
                      ScalarSelect(16) r7..8 = r1..2, 7; r12
                      KeepAlive(16) = r7..8)",
                  "0x7; r0\n"},
         }) {
        SCOPED_TRACE(c.name);
        TestTools::Emission emission(RenderCoreFamily::FamC);
        Allocation allocation(c.text, false, 16);
        allocation.program->emitter = &emission.emitter;
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        EXPECT_TRUE(Allocate(allocation, {.registers = 40, .extraRegisters = 4}));
        // A part of the text is enough. It holds both the registers of the sources and those of
        // the message, so a value that was copied into place from elsewhere would not match.
        EXPECT_THAT(ToText(allocation.program.Graph()), testing::HasSubstr(c.allocated));
    }
}

// Flags have a bit for each channel, so those of one branch may lie where others wait for their own.
TEST_P(RegisterAllocation, SharesFlagsBetweenBranches)
{
    // While b1 runs, r11 and r12 wait for b2, and b1 needs r14 and r15 at the same time. Those are
    // four flags, but there are three flag registers. It works out because the channels of b1 and
    // b2 are different ones, so r14 may use the bits of r11's register that b2 will not read.
    Allocation allocation(R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarCompareU32 ; r11 = r1, 1 {less}
          ScalarCompareU32 ; r12 = r1, 2 {less}
          ScalarCompareU32 ; r13 = r1, 3 {less}
          If = L1; r13
        b1 -> b3
          ScalarCompareU32 ; r14 = r1, 4 {less}
          ScalarCompareU32 ; r15 = r1, 5 {less}
          ScalarSelect r2 = r1, 6; r14
          ScalarSelect r3 = r1, 7; r15
          KeepAlive = r2
          KeepAlive = r3
          Else = L2
        b2 -> b3
          ScalarSelect r4 = r1, 8; r11
          ScalarSelect r5 = r1, 9; r12
          KeepAlive = r4
          KeepAlive = r5
        b3
          EndIf = L2)",
                          false);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 8, .extraRegisters = 3}));
    // A flag that finds no room would be turned into an integer in an ordinary register. None may
    // be.
    EXPECT_EQ(ToText(allocation.program.Graph()).find("FlagToInteger"), std::string::npos);
}

// But not what an instruction writes for all channels.
TEST_P(RegisterAllocation, KeepsFlagsOfOtherBranchesFromWholeWrites)
{
    TestTools::Emission emission(RenderCoreFamily::FamC);
    // Both with and without an emitter, as the allocator may know less about an instruction when
    // there is none. The cast gives the list a single type.
    for (CNativeCodeEmitter* emitter : {&emission.emitter, static_cast<CNativeCodeEmitter*>(nullptr)}) {
        // r13 is written without a mask, for channels of the other branch, too. b2 runs from
        // channel 3 on, where r11 holds up to channel 6 but r13 is false. If r13 took the register
        // of r11, channels 3 to 6 would select the other source. With r12 still to be read in b1,
        // three flags compete for two registers.
        Allocation allocation(R"(
            b0 -> b1, b2
              ChannelIndex r1
              ScalarCompareU32 ; r11 = r1, 7 {less}
              ScalarCompareU32 ; r12 = r1, 3 {less}
              If = L1; r12
            b1 -> b3
              ScalarCompareU32 ; r13 = r1, 2 {less} {no-mask}
              ScalarSelect r2 = r1, 6; r13
              ScalarSelect r4 = r2, 9; r12
              KeepAlive = r4
              Else = L2
            b2 -> b3
              ScalarSelect r3 = r1, 8; r11
              KeepAlive = r3
            b3
              EndIf = L2)",
                              false);
        const std::string before = Behaviour(*allocation.program);
        allocation.program->emitter = emitter;
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        EXPECT_TRUE(Allocate(allocation, {.registers = 8, .extraRegisters = 2}));
        EXPECT_EQ(Behaviour(*allocation.program), before) << ToText(allocation.program.Graph());
    }
}

// Indexed reads find the values of an array through a table of their places.
TEST_P(RegisterAllocation, LeavesArraysWhereTablesPoint)
{
    // Behind the table, r1 to r5 and the ten values r10 to r19 are needed later, which makes 15
    // for 12 registers. Something has to go to memory, and r1 to r3 must not be what comes back in
    // another place.
    std::string text =
        "ChannelIndex r0 \n ChannelIndex r1 \n ChannelIndex r2 \n ChannelIndex r3 \n ChannelIndex r4 \n";
    for (uint32_t i = 10; i < 20; ++i)
        text += "ScalarXor r" + std::to_string(i) + " = r1, " + std::to_string(i) + "\n";
    text += "AddressTableBuild r5 = r1, r2, r3 {no-mask} \n AddressTableRead r6 = r4, r5, r4, r1, r2, r3 \n";
    for (uint32_t i = 10; i < 20; ++i)
        text += "ScalarXor r" + std::to_string(i + 10) + " = r6, r" + std::to_string(i) + "\nKeepAlive = r" +
                std::to_string(i + 10) + "\n";
    text += "AddressTableRead r7 = r4, r5, r4, r1, r2, r3 \n KeepAlive = r7";
    Allocation allocation(text, false);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 12, .extraRegisters = 1}));
    // Without spills the places would agree by themselves and the check below would prove nothing.
    EXPECT_NE(allocation.context->scratch.spills, 0u);
    const CIRInstruction* table = nullptr;
    for (const CIRInstruction& ir : allocation.program.Graph().entry->Instructions()) {
        if (ir.opcode == IROpcode::AddressTableBuild)
            table = &ir;
        // The array is in sources 3 to 5 of a read and in 0 to 2 of the instruction that builds
        // the table. The table comes first in the block, so the pointer is set when a read is
        // reached.
        for (uint32_t i = 0; i < 3 && ir.opcode == IROpcode::AddressTableRead; ++i)
            EXPECT_EQ(ir.Source(i + 3).reg, table->Source(i).reg) << ToText(allocation.program.Graph());
    }
}

// Writes change an array where it lies: a copy in memory would miss them.
TEST_P(RegisterAllocation, LeavesArraysWhereTheyAreWritten)
{
    // The block of four, r1 and the ten values r10 to r19 make 15 registers where 12 are
    // available. The array looks like a good choice for memory, since nothing touches it between
    // the two writes.
    std::string text = "DeclareRegisterBlock r40..43 \n ChannelIndex r1 \n";
    for (uint32_t i = 10; i < 20; ++i)
        text += "ScalarXor r" + std::to_string(i) + " = r1, " + std::to_string(i) + "\n";
    text += "RegisterArrayWrite r2 = r40..43, r1, r10 \n";
    for (uint32_t i = 10; i < 20; ++i)
        text += "ScalarXor r" + std::to_string(i + 10) + " = r1, r" + std::to_string(i) + "\nKeepAlive = r" +
                std::to_string(i + 10) + "\n";
    text += "RegisterArrayWrite r3 = r40..43, r1, r1 \n RegisterArrayRead r4 = r1, r40..43 \n KeepAlive = r4";
    Allocation allocation(text, false);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 12, .extraRegisters = 1}));
    EXPECT_NE(allocation.context->scratch.spills, 0u);
    std::set<uint32_t> places;
    // The array is source 0 of a write but source 1 of a read; the comparison yields just that
    // index. A second place in the set would mean that the array was moved or reloaded between its
    // uses.
    for (const CIRInstruction& ir : allocation.program.Graph().entry->Instructions())
        if (ir.opcode == IROpcode::RegisterArrayWrite || ir.opcode == IROpcode::RegisterArrayRead)
            places.insert(ir.Source(ir.opcode == IROpcode::RegisterArrayRead).reg);
    EXPECT_EQ(places.size(), 1u) << ToText(allocation.program.Graph());
}

// What a compute program leaves in memory. Its registers are numbered as those of the hardware.
std::string RunOnMemory(const CIRProgram& program, RenderCoreFamily family)
{
    TestTools::EmitHarness harness(family);
    for (const uint32_t binding : {5, 7, 8}) {
        std::vector<uint32_t> dwords(64);
        // The product wraps around, which spreads the values over 32 bits. The shift by the
        // binding makes the three buffers differ: dword 1 is 82951117 in buffer 5 and 20737779 in
        // buffer 7.
        for (uint32_t i = 0; i < dwords.size(); ++i)
            dwords[i] = (i * 2654435761u) >> binding;
        harness.units.surfaces[binding] = TestTools::Surface::Buffer(dwords);
    }
    // One byte for each lane: where its data begins. As 7 and 16 have no common factor, the 16
    // lanes get 16 different places: lanes 1, 2 and 3 have 112, 224 and 80. The largest is 240,
    // which still fits a byte. Places are 16 bytes apart, enough for the four dwords of a lane,
    // and together fill the 256 bytes of a buffer.
    std::vector<uint8_t>& offsets = harness.units.surfaces[6].bytes;
    for (uint32_t lane = 0; lane < 16; ++lane)
        offsets.push_back(static_cast<uint8_t>(lane * 7 % 16 * 16));

    // The harness takes a plain list, so the blocks are strung together in their order. The
    // instructions are cloned because the program itself is still to be allocated after the first
    // run.
    LinkedList<CIRInstruction> code;
    for (CBasicBlock& block : program.functions[0]->flowGraph->Blocks())
        for (CIRInstruction& ir : block.Instructions()) {
            RefPtr<CIRInstruction> copy = ir.Clone();
            // Buffer 6 has bytes, one for each lane, so these reads are set to elements of one
            // byte. The change is made in the copy and doesn't touch the program.
            if (copy->opcode == IROpcode::MemoryReadElementLowered)
                As<CIRMemoryMessage>(*copy).access.elementBytes = 1;
            code.Append(std::move(copy));
        }
    harness.Run(code, 0xFDBF);
    // The buffers that were just read are included as well, so a write that strays into one of
    // them is noticed.
    std::string memory;
    for (const auto& [binding, surface] : harness.units.surfaces)
        memory.append(surface.bytes.begin(), surface.bytes.end());
    return memory;
}

// Channels that wait keep their values while others send messages.
TEST_P(RegisterAllocation, KeepsWhatMessagesReadAndWrite)
{
    // The values of buffer 5 are shifted right by 5 and so lie below 0x8000000. The comparison
    // with half of that sends some lanes into the branch and lets others wait. Those still need
    // r20 to r27 for the last message, while the ones in the branch receive and send wide messages
    // in registers nearby.
    constexpr const char* kProgram = R"(
        ChannelIndex(16) r1..2
        MemoryReadElementLowered(16) r3..4, r30..31 = 6, r1..2
        MemoryReadChannelsLowered(16) r10..17, r32..33 = 5, r3..4
        RegisterSplit(16) r20..21, r22..23, r24..25, r26..27 = r10..17
        ScalarCompareU32(16) ; r0 = r22..23, 0x4000000 {less}
        If(16) = L1, L1; r0
        MemoryAtomicXorLowered(16) r40..41, r34..37 = 5, r3..4, r22..23
        MemoryWriteChannelsLowered(16) r42..51 = 7, r3..4, r40..41, r20..21, r26..27, r24..25
        MemoryReadChannelsLowered(16) r62..69, r70..71 = 7, r3..4
        RegisterSplit(16) r72..73, r74..75, r76..77, r78..79 = r62..69
        MemoryWriteChannelsLowered(16) r80..89 = 5, r3..4, r74..75, r72..73, r40..41, r78..79
      L1:
        EndIf(16) = L2
      L2:
        MemoryWriteChannelsLowered(16) r52..61 = 8, r3..4, r26..27, r24..25, r22..23, r20..21)";
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t registers : {128, 40, 32}) {
            SCOPED_TRACE(testing::Message() << int(family) << " registers " << registers);
            Allocation allocation(kProgram, false, 16, family);
            const std::string expected = RunOnMemory(*allocation.program, family);
            // An assertion rather than an expectation: the harness should not run a program that
            // still has its old register numbers in part.
            ASSERT_TRUE(Allocate(allocation, {.registers = registers, .extraRegisters = 4}));
            EXPECT_EQ(RunOnMemory(*allocation.program, family), expected);
        }
}

// Instructions that write registers as a whole, also for channels that are not enabled: some operation on the
// others or on a run of dwords may need it.
TEST_P(RegisterAllocation, StoresAllThatWasWritten)
{
    // The second of each pair says whether the instruction writes the whole register. The store
    // must then ignore the channel mask, too.
    for (const auto& [writer, isWhole] : {std::pair("ChannelIndex r1", false),
                                          {"ChannelIndex r1 {no-mask}", true},
                                          {"ScalarConstantVector r1 = 5", true},
                                          {"BoundBlockRead r1 = r1000, 4", true},
                                          {"BlockRead2D r1, r2 = r1000, r1000, 7, r1000", true}}) {
        SCOPED_TRACE(writer);
        std::string text = std::string(writer) + "\n";
        // Eight values are alive together with r1, but there are six registers. r1 is written
        // first and read last, so it is the one to go to memory.
        for (const char* verb : {"ChannelIndex r", "KeepAlive = r"})
            for (uint32_t i = 10; i < 18; ++i)
                text += verb + std::to_string(i) + "\n";
        // Reads channel 3 of r1 for everybody. If the store had left that channel out although the
        // writer filled it, the reload would bring something else.
        Allocation allocation(text + "ScalarXor r30 = r1[3], 7 \n KeepAlive = r30", false);
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        EXPECT_TRUE(Allocate(allocation, {.registers = 6, .extraRegisters = 1}));
        const CBasicBlock& block = *allocation.program.Graph().entry;
        // r1 is defined at the top, so the first store in the block is taken to be the one that
        // belongs to it.
        const CIRInstruction* store = block.Instructions().First();
        while (store && store->opcode != IROpcode::ScratchSpill)
            store = store->next;
        ASSERT_TRUE(store);
        EXPECT_EQ(store->noMask, isWhole) << ToText(allocation.program.Graph());
    }
}

// Messages leave out channels by dword, for which 64-bit values have to come apart. They stay as they are
// where no channel waits with another value.
TEST_P(RegisterAllocation, StoresWideValuesAsTheyAre)
{
    // Messages for sixteen channels begin with an even group.
    std::string writers, writersOfGroup, othersInArm, readers;
    // Ten values of two registers each make 20, and there are 14. The step of 4 leaves two more
    // numbers for the halves: value r10..11 comes apart into r12 and r13.
    for (uint32_t reg = 10; reg < 50; reg += 4) {
        const std::string value = "r" + std::to_string(reg) + ".." + std::to_string(reg + 1),
                          low = "r" + std::to_string(reg + 2), high = "r" + std::to_string(reg + 3);
        writers += " ScalarPack64 " + value + " = r1, r1\n";
        writersOfGroup += " ScalarPack64 " + value + " = r1, r1 {group 1}\n";
        othersInArm += " ScalarPack64 " + value + " = r3, r1\n";
        readers += " ScalarUnpack64 " + low + ", " + high + " = " + value + "\n KeepAlive = " + low +
                   "\n KeepAlive = " + high + "\n";
    }
    const std::string index = " ChannelIndex r1\n",
                      branch = " ScalarCompareU32 ; r2 = r1, 4 {less}\n If = 1; r2\n", arm = "b1 -> b2\n",
                      end = "b2\n EndIf = 1\n";
    struct Case
    {
        const char* name;
        std::string text;
        bool isWhole;
    };
    // In the first two cases no waiting channel has a value that the store could damage, so whole
    // registers go to memory without a mask. In the third, the arm replaces values of channels 0
    // to 3 while the others keep what they had. There the store has to respect the mask.
    for (const Case& c :
         {Case{"all channels", "b0\n" + index + writersOfGroup + readers, true},
          {"in an arm", "b0 -> b1, b2\n" + index + branch + arm + writers + readers + end, true},
          {"changed in an arm",
           "b0 -> b1, b2\n" + index + writers + branch + arm + " ScalarAddS32 r3 = r1, 7\n" + othersInArm +
               end + readers,
           false}}) {
        SCOPED_TRACE(c.name);
        Allocation allocation(c.text, false);
        allocation.Declare(PayloadKind::ThreadHeader, 1000);
        // Both runs need the setting for shared registers, since the programs write and read
        // 64-bit values by halves.
        const auto run = [&allocation] {
            TestTools::IRInterpreter interpreter(*allocation.program);
            interpreter.sharesRegisters = true;
            return interpreter.Run();
        };
        const std::string before = run();
        EXPECT_TRUE(Allocate(allocation, {.registers = 14, .extraRegisters = 2}));
        EXPECT_EQ(run(), before);
        uint32_t stores = 0;
        ForEachBlock(*allocation.program, [&](const CBasicBlock& block) {
            for (const CIRInstruction& ir : block.Instructions())
                if (ir.IsSpill() && ir.Source(1).span == 2) {
                    EXPECT_EQ(ir.IsWideData(), !c.isWhole);
                    EXPECT_EQ(ir.noMask, c.isWhole);
                    // The stores start at group 0 also where the writer belongs to group 1, as the
                    // existing message covers both halves.
                    EXPECT_EQ(ir.channelGroup, 0);
                    ++stores;
                }
        });
        EXPECT_NE(stores, 0u) << ToText(allocation.program.Graph());
    }
}

TEST_P(RegisterAllocation, FailsCleanlyWithoutMemory)
{
    std::string crowd; // each value meets more others than there are registers
    for (const char* verb : {"ChannelIndex r", "KeepAlive = r"})
        for (uint32_t i = 1; i < 10; ++i)
            crowd += verb + std::to_string(i) + "\n";
    uint64_t failures = 0;
    for (const std::string& text : {TestTools::RandomIRProgram(3, {.isVec4 = true, .length = 12}), crowd}) {
        bool happened = true;
        // Each round lets one more allocation succeed before the failure, until the pass gets
        // through without meeting it. So every point at which the pass asks for memory fails once.
        // The program is made anew for each round, because a pass that stops half way leaves it
        // changed.
        for (uint64_t allowed = 0; happened; ++allowed, ++failures) {
            Allocation allocation(text, text != crowd);
            allocation.Declare(PayloadKind::ThreadHeader, 1000);
            // Preparation and the construction of the passes come before the failure is armed.
            // Only what Run itself allocates is counted.
            allocation.Prepare();
            const SRegisterBudget budget{.registers = 6, .extraRegisters = 4};
            CGraphColoringRegisterPass coloring(*allocation.program, budget, allocation.options);
            CLinearScanRegisterPass scan(*allocation.program, budget, allocation.options);
            // Both passes are constructed, but just the one under test runs. The cast gives the
            // two branches of the choice a common type.
            CPass& pass = GetParam() == Allocator::LinearScan ? static_cast<CPass&>(scan) : coloring;
            const TestTools::FailAllocation failure(allowed);
            const ErrorCode status = pass.Run();
            happened = failure.Happened();
            EXPECT_EQ(status, happened ? ErrorCode::OutOfMemory : ErrorCode::Success)
                << "allocation " << allowed;
            // A run that gets through must have spilled, which ensures that the allocations made
            // for spilling were among those that failed earlier.
            EXPECT_NE(allocation.context->scratch.spills + happened, 0u);
        }
    }
    EXPECT_GT(failures, 100u);
}

// Two objects share the registers, four channels for each. Messages are made of whole ones.
TEST_P(RegisterAllocation, PairsHalfRegistersForMessages)
{
    uint32_t spills = 0;
    for (const uint32_t seed : TestTools::Seeds(50)) {
        SCOPED_TRACE(seed);
        Allocation allocation(TestTools::RandomIRProgram(seed, {.isVec4 = true, .length = 40}), true, 4);
        allocation.Declare(PayloadKind::ThreadHeader, 1000, 2);
        EXPECT_TRUE(Allocate(allocation, {.registers = 12, .extraRegisters = 4}));
        ForEachRegisterOperand(*allocation.program, [](const SIROperand& operand) {
            // A whole register consists of two halves, so anything wider than one half has to
            // start at an even number: r6..7 is one register, r7..8 would be parts of two.
            EXPECT_TRUE(operand.span == 1 || operand.reg % 2 == 0);
        });
        spills += allocation.context->scratch.spills;
    }
    // The spills of all seeds are summed, as one program may fit into twelve halves. Reloads have
    // to respect the pairs as well, so some must occur.
    EXPECT_NE(spills, 0u);
}

// Flags that there is no room for go to ordinary registers.
TEST_P(RegisterAllocation, KeepsFlagsWithoutMemory)
{
    std::string text = "ChannelIndex r1\n";
    // All six comparisons come before the first selection, so six flags are alive at once.
    for (uint32_t i = 0; i < 6; ++i)
        text +=
            "ScalarCompareU32 ; r" + std::to_string(10 + i) + " = r1, " + std::to_string(i + 1) + " {less}\n";
    for (uint32_t i = 0; i < 6; ++i)
        text += "ScalarSelect r" + std::to_string(20 + i) + " = r1, " + std::to_string(90 + i) + "; r" +
                std::to_string(10 + i) + "\nKeepAlive = r" + std::to_string(20 + i) + "\n";
    Allocation allocation(text, false);
    const std::string before = Behaviour(*allocation.program);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    // There are two flag registers for six flags, and memory is forbidden. At least four flags
    // have to wait in ordinary registers, for which 20 are plenty.
    EXPECT_TRUE(Allocate(allocation, {.registers = 20, .extraRegisters = 2, .maySpill = false}));
    EXPECT_EQ(Behaviour(*allocation.program), before);
    EXPECT_EQ(allocation.context->scratch.spills, 0u);
}

// Flags of both halves of a dispatch that meet in a branch come back together, each for its own channels.
TEST_P(RegisterAllocation, FlagsComeBackForTheirHalf)
{
    // Groups count eight channels, so group 2 begins at channel 16: r10 belongs to the lower half
    // of the 32 channels and r11 to the upper one. The join makes a pair of them for the branch,
    // and r10 and r11 are read again afterwards.
    std::string text = R"(
        ChannelIndex(16) r1..2
        ScalarCompareU32(16) ; r10 = r1..2, 5 {less}
        ScalarCompareU32(16) ; r11 = r1..2, 9 {less} {group 2}
        FlagJoin(32) ; r12..13 = ; r10, r11
)";
    // These six flags crowd the two flag registers, so that r10 and r11 have to leave before they
    // are read.
    for (uint32_t i = 0; i < 6; ++i)
        text += "ScalarCompareU32(16) ; r" + std::to_string(20 + i) + " = r1..2, " + std::to_string(i + 1) +
                " {less}\n";
    for (uint32_t i = 0; i < 6; ++i)
        text += "ScalarSelect(16) r" + std::to_string(40 + 2 * i) + ".." + std::to_string(41 + 2 * i) +
                " = r1..2, 90; r" + std::to_string(20 + i) + "\nKeepAlive(16) = r" +
                std::to_string(40 + 2 * i) + ".." + std::to_string(41 + 2 * i) + "\n";
    text += R"(
        ScalarSelect(16) r60..61 = r1..2, 7; r10
        ScalarSelect(16) r62..63 = r1..2, 8; r11 {group 2}
        KeepAlive(16) = r60..61
        KeepAlive(16) = r62..63
        If(32) = L1, L1; r12..13
      L1:
        EndIf(32) = L2
      L2:
        KeepAlive(16) = r1..2)";
    Allocation allocation(text, false, 16);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 40, .extraRegisters = 2, .maySpill = false}));
    std::map<uint32_t, uint32_t> groups; // by the register that keeps a flag
    for (CBasicBlock& block : allocation.program->functions[0]->flowGraph->Blocks())
        for (const CIRInstruction& ir : block.Instructions()) {
            if (ir.opcode == IROpcode::FlagToInteger)
                groups[ir.Destination(0).reg] = ir.channelGroup;
            if (ir.opcode == IROpcode::NonZeroToFlag) {
                // A flag that was saved for channels 16 to 31 must not return into the bits of 0
                // to 15. The lookup throws if nothing was saved in the register, which fails the
                // test, too. A register that is used again simply gets its newer group.
                EXPECT_EQ(ir.channelGroup, groups.at(ir.Source(0).reg)) << ToText(allocation.program.Graph());
            }
        }
    EXPECT_FALSE(groups.empty());
}

// Only the channels that wrote a half may change its copy in memory.
TEST_P(RegisterAllocation, StoresHalvesForTheirChannels)
{
    std::string text = "ChannelIndex(16) r1..2\n", ends;
    // Twelve rounds of four registers each: the two halves and a whole pair. That makes 48 numbers
    // for 16 registers, so many halves are stored right behind the split.
    for (uint32_t reg = 10; reg < 58; reg += 4) {
        const std::string first = "r" + std::to_string(reg), second = "r" + std::to_string(reg + 1),
                          whole = "r" + std::to_string(reg + 2) + ".." + std::to_string(reg + 3);
        const std::string change = "ScalarXor(16) " + whole + " = " + whole + ", 1\n"; // keeps them apart
        text += "ScalarXor(16) " + whole + " = r1..2, " + std::to_string(reg) + "\nRegisterSplitHalves(16) " +
                first + ", " + second + " = " + whole + "\n" + change;
        ends += "KeepAlive = " + first + "\nKeepAlive = " + second + "\nKeepAlive(16) = " + whole + "\n";
    }
    Allocation allocation(text + ends, false, 16);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 16, .extraRegisters = 2}));
    uint32_t stores[2] = {};
    ForEachBlock(*allocation.program, [&stores](const CBasicBlock& block) {
        const CIRInstruction* split = nullptr;
        for (const CIRInstruction& ir : block.Instructions()) {
            // Looks only at the stores that directly follow a split. The next other instruction
            // ends the search, since the registers of the halves may be reused from there on.
            if (ir.opcode == IROpcode::RegisterSplitHalves)
                split = &ir;
            for (uint32_t half = 0; half < 2 && split && ir.IsSpill(); ++half)
                if (ir.Source(1).reg == split->Destination(half).reg) {
                    // Half 0 has channels 0 to 7 and half 1 has channels 8 to 15, so the group
                    // equals the number of the half.
                    EXPECT_EQ(ir.channelGroup, half);
                    ++stores[half];
                }
            if (&ir != split && !ir.IsSpill())
                split = nullptr;
        }
    });
    // The second half is the telling one: a store that always used group 0 would be right for the
    // first.
    EXPECT_NE(stores[1], 0u) << ToText(allocation.program.Graph());
}

// Every second register of the payload is needed to the end, which leaves no four side by side.
struct CrowdedPayload : Allocation
{
    CrowdedPayload()
        : Allocation(R"(
            ChannelIndex r1
            ScalarXor r2 = r1, 3
            ScalarXor r3 = r1, 5
            ScalarXor r4 = r1, 9
            RegisterJoinPacked r10..13 = r1, r2, r3, r4
            RegisterSplit r20, r21, r22, r23 = r10..13
            KeepAlive = r20
            KeepAlive = r21
            KeepAlive = r22
            KeepAlive = r23
            KeepAlive = r102
            KeepAlive = r104
            KeepAlive = r106)",
                     false)
    {
        // The seven inputs arrive in registers 0 to 6. Those kept to the end, r102, r104 and r106,
        // are in 2, 4 and 6. Of nine registers that leaves 0, 1, 3, 5, 7 and 8, where four never
        // lie side by side unless an input moves.
        Declare(PayloadKind::ThreadHeader, 100);
        for (uint32_t i = 1; i < 7; ++i) // any others
            Declare(static_cast<PayloadKind>(static_cast<uint32_t>(PayloadKind::PixelHeader) + i), 100 + i);
    }
};

TEST_P(RegisterAllocation, MovesInputsOutOfTheWay)
{
    const auto run = [this](uint32_t registers) {
        CrowdedPayload allocation;
        EXPECT_TRUE(Allocate(allocation, {.registers = registers, .extraRegisters = 1, .maySpill = false}));
        return Behaviour(*allocation.program);
    };
    // With 128 registers there is ample room behind the payload, so that run serves as the measure
    // for the narrow one.
    EXPECT_EQ(run(9), run(128));
}

// Which looks for them where they arrived.
TEST_P(RegisterAllocation, LeavesInputsToCodeThatFollows)
{
    for (const bool maySpill : {false, true})
        for (uint32_t registers = 9; registers < 13; ++registers) {
            SCOPED_TRACE(testing::Message() << registers << maySpill);
            CrowdedPayload allocation;
            std::vector<const CIRInstruction*> last;
            ForEachBlock(*allocation.program, [&last](const CBasicBlock& block) {
                // The three instructions that keep inputs are marked before allocation and
                // remembered, because their operands are looked at afterwards.
                for (CIRInstruction& ir : block.Instructions())
                    if (ir.opcode == IROpcode::KeepAlive && ir.Source(0).reg > 100) {
                        As<CIRTransfer>(ir).access.readsDeclaredRegisters = true;
                        last.push_back(&ir);
                    }
            });
            const bool isDone =
                Allocate(allocation, {.registers = registers, .extraRegisters = 1, .maySpill = maySpill});
            // The inputs may not move here, so the first four free registers in a row are 7 to 10.
            // That takes 11 registers; with 9 or 10 the allocator may give up.
            EXPECT_TRUE(isDone || registers < 11);
            for (uint32_t i = 0; i < last.size() && isDone; ++i)
                EXPECT_EQ(last[i]->Source(0).reg, 2 * i + 2);
        }
}

// A driver that can translate the shader in another way asks for that first. Constants are no reason to: they
// are loaded again where they are needed.
TEST_P(RegisterAllocation, NeedsMemoryForComputedValuesOnly)
{
    for (const char* definition : {"ScalarMove", "ChannelIndex"}) {
        const bool isConstant = std::string(definition) == "ScalarMove";
        SCOPED_TRACE(definition);
        constexpr uint32_t kValues = 20;
        std::string text;
        // Twenty values are alive before the first is read, and there are eight registers.
        // Constants are moves of their own number, the others come from the channel index.
        for (uint32_t i = 1; i <= kValues; ++i)
            text += definition + (" r" + std::to_string(i)) + (isConstant ? " = " + std::to_string(i) : "") +
                    "\n";
        // Read in their order, one after the other.
        for (uint32_t i = 1; i <= kValues; ++i)
            text += "ScalarXor r" + std::to_string(100 + i) + " = r" + std::to_string(i == 1 ? 1 : 99 + i) +
                    ", r" + std::to_string(i) + "\n";
        text += "KeepAlive = r" + std::to_string(100 + kValues) + "\n";
        for (const bool maySpill : {false, true}) {
            Allocation allocation(text, false);
            allocation.Declare(PayloadKind::ThreadHeader, 0);
            // Constants succeed in both rounds and never touch memory. Computed values fail where
            // memory is forbidden, and otherwise succeed with spills.
            EXPECT_EQ(Allocate(allocation, {.registers = 8, .extraRegisters = 4, .maySpill = maySpill}),
                      isConstant || maySpill);
            EXPECT_EQ(allocation.context->scratch.spills != 0, !isConstant && maySpill);
        }
    }
}

// One branch loads the number as it is, the other one saturates it.
TEST_P(RegisterAllocation, TellsSaturatedConstantsFromOthers)
{
    // Both moves have the same source, but saturation turns 2.0 into 1.0. Channels 0 to 2 must end
    // up with 1.0 and the others with 2.0. An allocator that compared the sources alone would take
    // r5 for one constant and load 2.0 for everybody.
    std::string text = R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarCompareU32 ; r2 = r1, 3 {less}
          If = L1; r2
        b1 -> b3
          ScalarMove r3:f32.sat = 2.0
          Else = L2
        b2 -> b3
          ScalarMove r4:f32 = 2.0
        b3
          Phi r5 = r3, r4
          EndIf = L2
)";
    // Twelve values and r5 compete for eight registers, and r5 is read last. This makes it a
    // likely one to leave its register and be loaded again.
    constexpr uint32_t kValues = 12;
    for (uint32_t i = 0; i < kValues; ++i)
        text += "ChannelIndex r" + std::to_string(10 + i) + "\n";
    for (uint32_t i = 0; i < kValues; ++i)
        text += "KeepAlive = r" + std::to_string(10 + i) + "\n";
    text += "KeepAlive = r5\n";
    Allocation allocation(text, false);
    const std::string before = Behaviour(*allocation.program);
    allocation.Declare(PayloadKind::ThreadHeader, 1000);
    EXPECT_TRUE(Allocate(allocation, {.registers = 8, .extraRegisters = 4}));
    EXPECT_EQ(Behaviour(*allocation.program), before) << ToText(allocation.program.Graph());
}

TEST_P(RegisterAllocation, FindsRoomForRunsOfRegisters)
{
    for (uint32_t program = 0; program <= 200; ++program) {
        // In the last one a flag leaves twice, and nobody read it behind the first place.
        const uint32_t seed = program < 200 ? program : 1574;
        SCOPED_TRACE(seed);
        const std::string text = WidePrograms(seed).Run();
        const bool isVec4 = seed % 4 == 0; // which aligns pairs
        Allocation allocation(text, isVec4, isVec4 || seed % 2 ? 8 : 16);
        allocation.Declare(PayloadKind::ThreadHeader, 0);
        auto& last =
            As<CIRVec4StageMessage>(*allocation.program.Graph().Blocks().Last()->Instructions().Last());
        // This ties the registers of the last message to the end of the file. It has to be set
        // before Allocate.
        last.access.endOfThread = true;
        const uint32_t registers = seed % 3 == 0 ? 128 : 18 + seed % 6;
        EXPECT_TRUE(Allocate(allocation, {.registers = registers, .extraRegisters = seed % 2 ? 4u : 2u}));
        const uint32_t end = last.Destination(0).reg + last.Destination(0).span;
        // If pairs are aligned and the message has an odd length, one register may stay free
        // behind it: five registers in a file of 20 start at 14 instead of 15 and end at 19.
        EXPECT_TRUE(end == registers || end == registers - 1)
            << "sent from the end of the file, may be aligned";
        if (HasFailure()) {
            ADD_FAILURE() << text << ToText(allocation.program.Graph());
            return;
        }
    }
}

// A call notes the way back in a register, which the function must find again there.
TEST(ReturnAddresses, StayInTheirRegisters)
{
    for (const uint32_t seed : TestTools::Seeds(120)) {
        SCOPED_TRACE(seed);
        // The return reads r5000 at the very end, so the address has to last through the whole
        // random program in the function.
        const std::string called = WidePrograms(seed).Run() + "FunctionReturn = 0, r5000";
        Allocation allocation("b0\nFunctionCall = 4, 0, r5000\nfunction 4\nb0\n" + called, false);
        allocation.Declare(PayloadKind::ThreadHeader, 0);
        // This is a plain test without a parameter, so the seed chooses the allocator: odd ones
        // graph coloring, even ones the linear scan. The budget goes from 13 to 18 registers.
        EXPECT_TRUE(allocation.Run({.registers = 13 + seed % 6, .extraRegisters = 4},
                                   seed % 2 ? Allocator::GraphColoring : Allocator::LinearScan));
        const CIRInstruction& call = *allocation.program.Graph(0).entry->Instructions().Last();
        const CIRInstruction& back = *allocation.program.Graph(1).entry->Instructions().Last();
        // Caller and function are separate graphs that agree on nothing but this register. Had the
        // function moved the address, or the call written it elsewhere, the numbers would differ.
        EXPECT_EQ(back.Source(1).reg, call.Source(2).reg);
    }
}

} // namespace
} // namespace OXA
