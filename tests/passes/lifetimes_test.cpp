// Where values are alive, compared with a slow search, and what goes because nobody reads it.
#include "passes/analysis/lifetimes.h"
#include "passes/analysis/register_pressure.h"
#include "passes/analysis/remove_dead_code.h"
#include "passes/random_flow.h"
#include "shared/allocation_failure.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"
#include "shared/processor_time.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

#include <map>
#include <set>

namespace OXA {
namespace {

using testing::ElementsAre;
using TestTools::Behaviour;
using TestTools::IRProgramText;

// Compares the lifetimes that the pass finds with those of a slow search, on random flow, on loops
// that need many rounds and on programs written out by hand. A text becomes a program,
// FindLifetimes fills the live sets and takes out what nobody reads, and the tests look at the
// sets, the instructions left and the behaviour. Others bound the time taken, let allocations
// fail, measure register pressure and run the removal of dead code. The constant is a register
// count above the numbers in the texts written out here.
constexpr SOperandRegisters kRegisters{1000};

using Registers = std::set<uint32_t>;
template <class Set>
Registers ToSet(const Set& set)
{
    Registers registers;
    for (const uint32_t reg : set)
        registers.insert(reg);
    return registers;
}

// Follows every register from each of its reads back to where it is written, one at a time.
class SlowLiveOut
{
public:
    explicit SlowLiveOut(const CFlowGraph& graph)
    {
        for (const CBasicBlock& block : graph.Blocks())
            for (const CIRInstruction& ir : block.Instructions())
                for (uint32_t i = 0; i < ir.AllSourceCount(); ++i)
                    if (ir.Source(i).IsRegister())
                        Follow(block, ir, i);
    }
    std::map<const CBasicBlock*, Registers> liveOut;

private:
    // An ordinary read needs the value from above its instruction, so the search starts at the one
    // before: in r1 = r1, 1 the write must not end the life of the r1 that is read. A merge reads
    // at the end of just those predecessors that bring the value.
    void Follow(const CBasicBlock& block, const CIRInstruction& ir, uint32_t source)
    {
        const uint32_t reg = ir.Source(source).reg;
        if (!ir.IsPhi())
            return Search(block, ir.previous, reg);
        const auto& phi = As<CIRPhi>(ir);
        for (uint32_t way = phi.FirstWayOf(source); way < phi.PastWaysOf(source); ++way)
            Leave(*block.predecessors[way], reg);
    }
    void Leave(const CBasicBlock& block, uint32_t reg)
    {
        // A block that already has the register was searched before. Without this test the search
        // would run round a loop for ever.
        if (liveOut[&block].insert(reg).second)
            Search(block, block.Instructions().Last(), reg);
    }
    // Goes up from ir to the nearest write, which ends the search. If there is none, or ir is null
    // because the reader came first in its block, the register is alive at the end of every
    // predecessor.
    void Search(const CBasicBlock& block, const CIRInstruction* ir, uint32_t reg)
    {
        for (; ir; ir = ir->previous)
            for (const SIRDestination& destination : ir->AllDestinations())
                if (destination.IsRegister(reg))
                    return;
        for (const CBasicBlock* before : block.predecessors)
            Leave(*before, reg);
    }
};

// Checks the sets at the ends of the blocks, then walks each block backwards to see that every
// instruction left has effects or a result that is read. It looks at the first function only.
void ExpectExactSets(const CIRProgram& program)
{
    const CFlowGraph& graph = *program.functions[0]->flowGraph;
    SlowLiveOut expected(graph);
    for (const CBasicBlock& block : graph.Blocks()) {
        EXPECT_EQ(ToSet(block.registers.liveOut), expected.liveOut[&block]) << "block " << block.number;
        Registers live = expected.liveOut[&block];
        for (const CIRInstruction& ir : block.Instructions().Reversed()) {
            bool isRead = HasEffects(ir);
            // All results must leave the set, even after one was found alive, so this does not
            // stop early.
            for (const SIRDestination& destination : ir.AllDestinations())
                isRead |= live.erase(destination.reg) != 0;
            EXPECT_TRUE(isRead) << "dead: " << TestTools::ToText(ir);
            // Sources come in after the results went out. In r1 = r1, 1 the other order would
            // erase the r1 that is needed above.
            for (const SIRSource& source : ir.AllSources())
                if (source.IsRegister())
                    live.insert(source.reg);
        }
    }
}

void ExpectExact(const std::string& text)
{
    const IRProgramText program(text);
    ASSERT_TRUE(Ok(program.status));
    const std::string before = Behaviour(*program);
    ASSERT_TRUE(Ok(FindLifetimes(*program, kRegisters)));
    EXPECT_EQ(Behaviour(*program), before);
    ExpectExactSets(*program);
    // The next search knows that nothing is left to take out.
    EXPECT_TRUE(program->valid.allNeeded);
    ASSERT_TRUE(Ok(FindLifetimes(*program, kRegisters)));
    ExpectExactSets(*program);
}
TEST(Lifetimes, AreWhatASlowSearchFinds)
{
    for (const uint32_t seed : TestTools::Seeds(200)) {
        SCOPED_TRACE(seed);
        ExpectExact(TestTools::RandomFlowProgram(seed, {.blocks = 3 + seed % 10}));
        ExpectExact(TestTools::RandomIRProgram(seed, {.length = 40}));
    }
}

// Values that move on by two places with each round of a loop. Only the first one is read behind it, which
// makes the third one alive in the round before, and so on. Every second one is dead.
std::string ChangingPlaces(uint32_t values, bool areMerged)
{
    // Registers start at r10 and wrap round, and the merged ones follow directly behind. With 4
    // values these are r10 to r13 and r14 to r17. The third merge, r16, then reads r12 from the
    // entry and, since its index 4 wraps to 0, r14 from the loop.
    const auto value = [&](uint32_t i) { return "r" + std::to_string(10 + i % values); };
    const auto merged = [&](uint32_t i) { return "r" + std::to_string(10 + values + i % values); };
    std::string text = "b0 -> b1\n ScalarMove r1 = 0\n ChannelIndex " + value(0) + "\n";
    for (uint32_t i = 1; i < values; ++i)
        text += "ScalarAddS32 " + value(i) + " = " + value(i - 1) + ", " + std::to_string(i) + "\n";
    text += "b1 loop 1 -> b1, b2\n";
    for (uint32_t i = 0; i < values && areMerged; ++i)
        text += "Phi " + merged(i) + " = " + value(i) + ", " + merged(i + 2) + "\n";
    if (!areMerged) {
        // r8 and r9 save the first two values before they are overwritten. With 4 values the round
        // then does r10 = r12, r11 = r13, r12 = r8 and r13 = r9, where 10 + i - values gives the 8
        // and the 9.
        text += "RegisterMove r8 = " + value(0) + "\n RegisterMove r9 = " + value(1) + "\n";
        for (uint32_t i = 0; i < values; ++i)
            text += "RegisterMove " + value(i) + " = " +
                    (i + 2 < values ? value(i + 2) : "r" + std::to_string(10 + i - values)) + "\n";
    }
    return text +
           "ScalarAddS32 r1 = r1, 1\n ScalarCompareU32 ; r2 = r1, 7 {less}\n LoopEndConditional = 0; r2\n" +
           "b2\n KeepAlive = " + (areMerged ? merged(0) : value(0));
}

// Loops within one another, each of which reads a value of its own. Their ends follow one another behind the
// innermost one, and all lead out at their start.
std::string LoopsWithOwnValues(uint32_t loops)
{
    const auto block = [](uint32_t i) { return "b" + std::to_string(i); };
    std::string text = "b0 -> b1\n ScalarMove r1 = 0\n ScalarCompareU32 ; r2 = r1, 1 {less}\n", reads;
    for (uint32_t i = 1; i <= loops; ++i) {
        const std::string value = "r" + std::to_string(10 + i);
        text += "ScalarMove " + value + " = " + std::to_string(i) + "\n";
        // A loop leaves to the block behind its own end or goes one loop deeper. With 2 loops b1
        // leads to b5 or b2, and b2 to b4 or b3; b3 goes back to b2 and b4 to b1. All values are
        // set in b0, so each stays alive through the loops inside its own.
        reads += block(i) + " loop " + std::to_string(i) + " -> " + block(2 * loops - i + 2) + ", " +
                 block(i + 1) + "\n KeepAlive = " + value + "\n LoopBreakConditional = 0, 0; r2\n";
    }
    text += reads;
    for (uint32_t i = loops; i != 0; --i)
        text += block(2 * loops - i + 1) + " loop " + std::to_string(i) + " -> " + block(i) + "\n";
    return text + block(2 * loops + 1) + "\n KeepAlive = r11";
}

TEST(Lifetimes, GoRoundLoopsAgainAndAgain)
{
    const struct
    {
        std::string (*write)(uint32_t values);
        uint32_t values;
    } cases[] = {{[](uint32_t values) { return ChangingPlaces(values, false); }, 1000},
                 {[](uint32_t values) { return ChangingPlaces(values, true); }, 1000},
                 {LoopsWithOwnValues, 100}};
    for (const auto& [write, few] : cases) {
        SCOPED_TRACE(write(2));
        ExpectExact(write(100));
        const auto secondsToFind = [write](uint32_t values) {
            double least = 1e9;
            for (uint32_t run = 0; run < 3; ++run) {
                // Each run needs a new program, as the search changes the one it gets and marks
                // that nothing is left to take out.
                const IRProgramText program(write(values));
                const double start = TestTools::ProcessorSeconds();
                EXPECT_TRUE(Ok(FindLifetimes(*program, {10 + 2 * values})));
                least = std::min(least, TestTools::ProcessorSeconds() - start);
            }
            return least;
        };
        // Time in proportion to the size would give a factor of about 10, quadratic time one of
        // about 100. The bound lies below the latter and leaves room for noise.
        EXPECT_LT(secondsToFind(10 * few), 80 * secondsToFind(few));
    }
}

TEST(Lifetimes, EndAtTheEdgeThatBringsAnotherValue)
{
    const IRProgramText program(R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarMove r2 = 2
          If = 0, 0; r9
        b1 -> b3
          ScalarMove r3 = 3
        b2 -> b3
          ScalarMove r4 = 4
        b3
          Phi r5 = r3, r4
          Phi r6 = r1, r2
          Phi r7 = r2, r1
          ScalarAddS32 r8 = r6, r2
          KeepAlive = r5
          KeepAlive = r8)");
    ASSERT_TRUE(Ok(FindLifetimes(*program, kRegisters)));
    const auto liveOut = [&program](uint32_t block) { return ToSet(program.Block(block).registers.liveOut); };
    EXPECT_THAT(liveOut(0), ElementsAre(1, 2));
    EXPECT_THAT(liveOut(1), ElementsAre(1, 2, 3)) << "r2 is read in the block itself, too";
    // r1 would come along this edge only for r7, which nobody reads, so it is not alive here.
    EXPECT_THAT(liveOut(2), ElementsAre(2, 4));
    EXPECT_THAT(ToSet(program->extraRegisters), ElementsAre(9));
}

TEST(Lifetimes, CrossCalls)
{
    const IRProgramText program(R"(
        b0
          ScalarMove r1 = 1
          ScalarMove r5 = 5
          ScalarMove r6 = 6
          ScalarMove r7 = 7
          FunctionCall = 4, 0, r90
          KeepAlive = r5
          KeepAlive = r6
          KeepAlive = r7
          FunctionCall = 4, 0, r90
          KeepAlive = r3
      function 4
        b0 -> b1, b2
          ScalarMove r2 = 2
          If = 0, 0; r9
        b1 -> b3
          ScalarMove r3 = r1
        b2 -> b3
          ScalarMove r3 = 3
          ScalarMove r6 = 4
        b3
          FunctionCall = 5, 0, r90
          FunctionReturn = 0, r90
      function 5
        b0
          ScalarMove r5 = r3
          FunctionReturn = 0, r90)");
    // The index is the place in the program, not the number that calls use: function 4 is at 1 and
    // function 5 at 2.
    const auto registersOf = [&](uint32_t function) -> const SFunctionRegisters& {
        return program->functions[function]->registers;
    };
    ASSERT_TRUE(Ok(program.status) && Ok(FindLifetimes(*program, kRegisters)));
    // r3 is written in both arms and r5 by the function called within; r6 is missing because only
    // one arm writes it. r2 counts although its write is removed, as the last check shows.
    EXPECT_THAT(ToSet(registersOf(1).alwaysWritten), ElementsAre(2, 3, 5));
    EXPECT_THAT(ToSet(registersOf(1).liveIn), ElementsAre(1, 9, 90)) << "r7 is the caller's business";
    // The set joins what either call site needs afterwards: r5, r6 and r7 behind the first call,
    // r3 behind the second, and also r1 and r9, because the second call reads them again.
    EXPECT_THAT(ToSet(registersOf(1).liveOut), ElementsAre(1, 3, 5, 6, 7, 9, 90));
    ASSERT_TRUE(Ok(FindFunctionRegisters(*program, kRegisters)));
    EXPECT_THAT(ToSet(registersOf(2).all.written), ElementsAre(5));
    EXPECT_THAT(ToSet(registersOf(0).all.written), ElementsAre(1, 3, 5, 6, 7));
    EXPECT_THAT(ToSet(registersOf(0).all.readExtra), ElementsAre(9));
    EXPECT_EQ(TestTools::ToText(*program.Graph().entry->Instructions().First()->next),
              "ScalarMove(8) r6 = 0x6")
        << "both calls replace r5, and one arm leaves r6";
    EXPECT_EQ(program.Block(0, 1).Instructions().Count(), 1u) << "nobody reads r2";
}

TEST(Lifetimes, RunsOfRegistersEndOneByOne)
{
    const IRProgramText program(R"(
        b0 -> b1
          ChannelIndex r1
          ChannelIndex r2
          ChannelIndex r3
        b1
          ScalarMove r2 = 7
          RegisterSplit r5, r6, r7 = r1..3
          KeepAlive = r6)");
    ASSERT_TRUE(Ok(FindLifetimes(*program, {100, true})));
    // r2 is written anew before the split reads r1..3, so of the run only its first and last
    // register come from this block.
    EXPECT_THAT(ToSet(program.Block(0).registers.liveOut), ElementsAre(1, 3));
}

TEST(Lifetimes, DeclareWhatNobodyDefines)
{
    const IRProgramText program(R"(
        b0 -> b2
          KeepAlive = r3
          KeepAlive = r7
          If = 0, 0; r2
        b1 -> b2
          KeepAlive = r3
        b2
          NoOperation)");
    ASSERT_TRUE(Ok(FindLifetimes(*program, kRegisters)));
    // Registers below 5 count as given by the payload, so r3 needs no declaration at the entry but
    // r7 does. The flag r2 needs one in spite of its low number.
    ASSERT_TRUE(Ok(DeclareEntryRegisters(*program, 5)));
    const auto first = [&program](uint32_t block, uint32_t index) {
        CIRInstruction* ir = program.Block(block).Instructions().First();
        return TestTools::ToText(index ? *ir->next : *ir);
    };
    EXPECT_EQ(first(0, 0) + first(0, 1), "DeclareRegister(0) r7DeclareFlag(0); r2") << "r3 is in the payload";
    // No block leads to b1, so what the payload holds at the entry does not reach it and it
    // declares r3 itself.
    EXPECT_EQ(first(1, 0), "DeclareRegister(0) r3");
}

// A value that every second block may replace.
std::string ManyMerges()
{
    constexpr uint32_t kMerges = 40;
    std::string text = "b0 -> b1, b2\n ChannelIndex r1\n";
    for (uint32_t i = 1; i <= kMerges; ++i) {
        const auto name = [](const char* kind, uint32_t number) { return kind + std::to_string(number); };
        // For i = 1 this gives b1 with r2 = r1 + 1, and b2 with r3 from r1 or r2, which branches
        // to b3 and b4. The last merge is b80 with r81 and has no successors.
        const std::string merge = name("b", 2 * i), before = name("r", 2 * i - 1), other = name("r", 2 * i);
        text += name("b", 2 * i - 1) + " -> " + merge + "\n ScalarAddS32 " + other + " = " + before +
                ", 1\n" + merge + (i < kMerges ? name(" -> b", 2 * i + 1) + name(", b", 2 * i + 2) : "") +
                "\n Phi " + name("r", 2 * i + 1) + " = " + before + ", " + other + "\n";
    }
    return text + " KeepAlive = r" + std::to_string(2 * kMerges + 1);
}

TEST(Lifetimes, SurviveTheLackOfMemory)
{
    constexpr uint32_t kValues = 100;
    std::string loop = ChangingPlaces(kValues, true);
    for (uint32_t i = 0; i < kValues; ++i) // all merges, so that many are needed at once
        loop += "\n KeepAlive = r" + std::to_string(10 + kValues + i);
    for (const std::string& text : {TestTools::RandomFlowProgram(5, {.blocks = 6}), ManyMerges(), loop}) {
        // An empty set stands for failure, so the true result must not be empty. The program is
        // built anew in each call, and building it may fail as well.
        const auto liveRegisters = [&text] {
            const IRProgramText program(text);
            const bool isFound = Ok(program.status) && Ok(FindLifetimes(*program, kRegisters));
            return isFound ? ToSet(program.Block(1).registers.liveOut) : Registers();
        };
        const Registers expected = liveRegisters();
        EXPECT_FALSE(expected.empty());
        TestTools::ForEachAllocationFailure([&] {
            const Registers found = liveRegisters();
            EXPECT_TRUE(found.empty() || found == expected);
        });
    }
}

TEST(RegisterPressure, CountsWhatIsAliveAtATime)
{
    struct Case
    {
        const char* program;
        // A result may take the place of sources that end there, so r3 = r1, r2 needs 2 registers,
        // not 3. Flags do not count. In the last program r1, r2 and r3 are all alive through the
        // function, for one call or the other, and with r5 and r6 that makes 5.
        uint32_t highest;
        // Counts results and sources together, without reuse: the split of r1..4 into four parts
        // has 4 + 4 = 8.
        uint32_t widestInstruction;
    };
    const Case cases[] = {
        {"b0\n ChannelIndex r1\n ChannelIndex r2\n ScalarAddS32 r3 = r1, r2\n KeepAlive = r3", 2, 3},
        // The parts lie where the whole was.
        {"b0\n DeclareRegister r1..4\n RegisterSplit r5, r6, r7, r8 = r1..4\n ScalarAddS32 r9 = r5, r6\n"
         "KeepAlive = r9\n KeepAlive = r7\n KeepAlive = r8",
         4, 8},
        {"b0 -> b1\n ChannelIndex r1\n ChannelIndex r2\n ScalarCompareU32 ; r9 = r1, r1 {less}\n"
         "b1\n KeepAlive = r1\n KeepAlive = r2\n ScalarSelect r3 = r1, r2; r9\n KeepAlive = r3",
         2, 3},
        // A merge's copy and the value that the other branch still reads may have one register.
        {"b0 -> b1, b2\n ChannelIndex r1\n RegisterMove r2 = r1\n"
         "b1 -> b2\n ScalarAddS32 r3 = r1, r1\n"
         "b2\n Phi r4 = r2, r3\n KeepAlive = r4",
         1, 3},
        // The function keeps all three, of which either caller needs at most two.
        {"b0\n ChannelIndex r1\n ChannelIndex r2\n FunctionCall = 4, 0, r90\n KeepAlive = r1\n"
         "KeepAlive = r2\n ChannelIndex r3\n FunctionCall = 4, 0, r90\n KeepAlive = r3\n"
         "function 4\n b0\n ChannelIndex r5\n ChannelIndex r6\n ScalarAddS32 r7 = r5, r6\n KeepAlive = r7\n"
         "FunctionReturn = 0, r90",
         5, 3},
    };
    for (const Case& c : cases) {
        const IRProgramText program(c.program);
        ASSERT_TRUE(Ok(program.EnableChains()) && Ok(FindLifetimes(*program, kRegisters)));
        SRegisterPressure pressure;
        ASSERT_TRUE(Ok(MeasureRegisterPressure(*program, pressure)));
        EXPECT_EQ(pressure.highest, c.highest) << c.program;
        EXPECT_EQ(pressure.widestInstruction, c.widestInstruction) << c.program;
    }
}

// Each block reads a flag of the one before it. Those of all others must not take time there.
TEST(RegisterPressure, IsFoundAsFastBesideFlagsOfOtherBlocks)
{
    constexpr uint32_t kFew = 1000;
    const auto secondsToMeasure = [](uint32_t blocks) {
        const auto flag = [](uint32_t block) { return "r" + std::to_string(64 * (block + 1)); };
        const auto value = [](uint32_t block) { return "r" + std::to_string(64 * (block + 1) + 1); };
        std::string text = "b0 -> b1\n ChannelIndex r1\n ScalarCompareU32 ; " + flag(0) + " = r1, 9 {less}\n";
        for (uint32_t i = 1; i < blocks; ++i)
            text += "b" + std::to_string(i) + " -> b" + std::to_string(i + 1) + "\n ScalarSelect " +
                    value(i) + " = r1, 0; " + flag(i - 1) + "\n KeepAlive = " + value(i) +
                    "\n ScalarCompareU32 ; " + flag(i) + " = r1, 9 {less}\n";
        const IRProgramText program(text + "b" + std::to_string(blocks) + "\n KeepAlive = r1");
        EXPECT_TRUE(Ok(program.EnableChains()) && Ok(FindLifetimes(*program, {64 * (blocks + 1)})));
        double least = 1e9;
        for (uint32_t run = 0; run < 3; ++run) {
            SRegisterPressure pressure;
            const double start = TestTools::ProcessorSeconds();
            EXPECT_TRUE(Ok(MeasureRegisterPressure(*program, pressure)));
            least = std::min(least, TestTools::ProcessorSeconds() - start);
            EXPECT_EQ(pressure.highest, 2u);
        }
        return least;
    };
    // Ten times the blocks must take less than 30 times as long. A walk over all flags in each
    // block would be quadratic and take about 100 times.
    EXPECT_LT(secondsToMeasure(10 * kFew), 30 * secondsToMeasure(kFew));
}

TEST(DeadCode, GoesWithAllThatServedIt)
{
    const IRProgramText program(R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = r1
          ScalarMove r3 = r1 {precise}
        b1
          ScalarMove r4 = r2
          ScalarCompareU32 ; r5 = r4, 1 {less}
          SurfaceAtomicPreDecrementReturnRaw r6 = 0
          KeepAlive = r1)");
    ASSERT_TRUE(Ok(program.EnableChains()));
    // The unread flag r5 takes r4 with it, and that takes r2 in the block before. r3 stays because
    // it is precise, and the atomic because it changes memory, though nobody reads either.
    ASSERT_TRUE(Ok(RunPass<CRemoveDeadCodePass>(*program)));
    const IRProgramText expected(R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r3 = r1 {precise}
        b1
          SurfaceAtomicPreDecrementReturnRaw r6 = 0
          KeepAlive = r1)");
    EXPECT_EQ(TestTools::ToText(program.Graph()), TestTools::ToText(expected.Graph()));
}

// A counter of 64 bits, of which the program wants the low word.
TEST(DeadCode, GoesRoundLoops)
{
    const IRProgramText program(R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = 0
        b1 loop 1 -> b2, b1
          Phi r3 = r1, r5
          Phi r4 = r2, r6
          ScalarAddCarryToFlag r5; r7 = r3, 9
          ScalarAddCarryFromFlag r6 = r4, 0; r7
          ScalarCompareU32 ; r8 = r5, 100 {less}
          LoopEndConditional = 0; r8
        b2
          KeepAlive = r5)");
    ASSERT_TRUE(Ok(program.EnableChains()) && Ok(FindLifetimes(*program, kRegisters)));
    // r4 and r6 read each other round the loop, so each has a reader, and counting readers would
    // keep both. They go because neither leads to anything that has effects.
    EXPECT_EQ(program->chains.Definition(4), nullptr);
    EXPECT_EQ(program->chains.Definition(6), nullptr);
    EXPECT_NE(program->chains.Definition(5), nullptr);
}

} // namespace
} // namespace OXA
