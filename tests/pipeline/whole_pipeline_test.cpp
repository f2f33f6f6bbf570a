// Random programs through the whole pass pipeline: after every step they do what they did before.
#include "passes/base/recompute_features.h"
#include "passes/random_arithmetic.h"
#include "passes/random_flow.h"
#include "pipeline/pipeline_steps.h"
#include "pipeline/step_table.h"
#include "shared/allocation_failure.h"
#include "shared/ir_interpreter.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"
#include "shared/translated_program.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

namespace OXA {
namespace {

using TestTools::Behaviour;
using TestTools::TranslatedProgram;

// Takes what the interpreter makes of the program at construction as the truth, then interprets
// the program again behind the steps and compares. It must be constructed when the subject is set
// up but before the pipeline touches the program, or a changed program would become the
// expectation.
class BehaviourCheck : public IPipelineObserver
{
public:
    BehaviourCheck(const CIRProgram& program, bool hasWideValues)
        : expected_(Behaviour(program)), hasWideValues_(hasWideValues)
    {
    }
    void AfterStep(const char* step, const CIRProgram& program) override
    {
        if (hasWideValues_ && step == std::string("unique names"))
            return; // merges don't know yet how large they are
        // Once set, this stays set. The std::string makes it a comparison of characters, where two
        // plain pointers would compare addresses.
        isColored |= step == std::string("graph colouring");
        TestTools::IRInterpreter interpreter(program);
        // Holds just for programs with wide values, and for these only once the program no longer
        // awaits its registers.
        interpreter.sharesRegisters = hasWideValues_ && !program.awaitsRegisters;
        // Steps behind the first wrong one would inherit its result, so only the first is
        // reported, with the graph as that step left it. HasFailure covers the whole test, hence a
        // failure of an earlier seed silences this one as well.
        if (interpreter.Run() != expected_ && !testing::Test::HasFailure())
            ADD_FAILURE() << "after " << step << TestTools::ToText(*program.functions[0]->flowGraph);
    }
    bool isColored = false; // otherwise its registers come from the linear scan

private:
    const std::string expected_;
    const bool hasWideValues_;
};

TEST(WholePipeline, KeepsWhatProgramsDo)
{
    uint32_t scanned = 0;
    for (const uint32_t seed : TestTools::Seeds(200)) {
        // Each trait hangs on its own divisor of the seed, so a failing seed rebuilds the same
        // program. Seed 24, for example, is scalar with wide values and bytes, has length 10 + 24
        // = 34 and gets few registers. Wide values and bytes need even seeds, so no vec4 program
        // has them.
        const bool isVec4 = seed % 2 == 1, hasWideValues = seed % 8 == 0;
        const std::string text = TestTools::RandomIRProgram(seed, {.isVec4 = isVec4,
                                                                   .length = 10 + seed % 60,
                                                                   .hasUniqueNames = false,
                                                                   .hasWideValues = hasWideValues,
                                                                   .hasBytes = seed % 4 == 0});
        const TranslatedProgram program(text, isVec4);
        // Leaves the whole test, not just this round, because everything below works on the
        // translated program.
        ASSERT_TRUE(Ok(program.status));
        // Two seeds of each stage follow each other, so that scalar and vec4 programs both get
        // both stages: 0 is a scalar pixel shader, 1 a vec4 one, 2 and 3 are vertex shaders.
        program->subject.stage = seed % 4 < 2 ? SHADER_TYPE::Pixel : SHADER_TYPE::Vertex;
        // The pipeline gets only the address of the check, which therefore has to live until the
        // run is over.
        BehaviourCheck check(*program, hasWideValues);
        SExecutionLimits limits;
        // A wide program gets twice the registers of the others, but still few enough to press on
        // the allocator.
        if (seed % 3 == 0)
            limits.generalRegisters = hasWideValues ? 16 : 8; // some values must go to memory
        SPipelineResult result;
        const ErrorCode status = RunPassPipeline(
            *program, {.limits = limits, .simdWidth = isVec4 ? 0u : 8u, .observer = &check}, result);
        // Counts programs for which the observer saw no graph colouring.
        scanned += !check.isColored;
        EXPECT_TRUE(Ok(status));
        // Going over budget is accepted just from the seeds whose registers were cut above.
        EXPECT_TRUE(!result.overBudget || seed % 3 == 0);
        // Once one seed has failed, all later ones are printed too. The first seed in the output
        // is the one that belongs to the reported step.
        if (HasFailure())
            ADD_FAILURE() << "seed " << seed << "\n" << text;
    }
    // Without a single scanned program, the linear scan would have gone untested while all else
    // passed.
    EXPECT_NE(scanned, 0u);
}

// As long as lifetimes count as known, every value that a block or one behind it reads is among them.
class LifetimesCheck : public IPipelineObserver
{
public:
    // Walks each block backwards from its recorded liveOut and expects whatever is still live at
    // the top in its liveIn. This finds registers that are missing from the sets; registers listed
    // without need pass.
    void AfterStep(const char* step, const CIRProgram& program) override
    {
        if (!program.valid.liveness || !program.chains.enabled || testing::Test::HasFailure())
            return;
        // Counts the steps that were really looked at, so that the test can tell a clean result
        // from a check that always returned early.
        ++checked;
        for (const CBasicBlock& block : program.functions[0]->flowGraph->Blocks()) {
            const WordSet& known = block.registers.liveOut;
            std::set<uint32_t> live;
            for (const uint32_t reg : known)
                live.insert(reg);
            for (const CBasicBlock* behind : block.successors) {
                // A phi has one operand for each predecessor, in their order. The position of this
                // block among them picks the operand that arrives from here.
                const auto way = std::ranges::find(behind->predecessors, &block);
                for (const CIRPhi& phi : behind->Phis())
                    ExpectKnown(known, phi.FromWay(way - behind->predecessors.begin()));
                // Operands of phis depend on the way taken and are checked above, each for its own
                // way. Behind them, a block with phis is compared by what it needs after the phis,
                // and a block without by its liveIn.
                const bool merges = behind->Phis().begin() != behind->Phis().end();
                for (const uint32_t reg : merges ? behind->registers.behindPhis : behind->registers.liveIn)
                    EXPECT_TRUE(known.TestBit(reg)) << "r" << reg;
            }
            // Destinations go before sources come in. For r3 = r3, 1 the register is erased and
            // then inserted again, so it stays live above; the other order would lose it.
            for (const CIRInstruction& ir : block.Instructions().Reversed()) {
                for (const SIRDestination& destination : ir.AllDestinations())
                    live.erase(destination.reg);
                for (const SIRSource& source : ir.AllSources())
                    if (source.IsRegister())
                        live.insert(source.reg);
            }
            // Whatever is left is read here, or passes through, without being written first, so it
            // has to arrive from outside the block.
            for (const uint32_t reg : live)
                EXPECT_TRUE(block.registers.liveIn.TestBit(reg)) << "r" << reg << " in b" << block.number;
        }
        if (testing::Test::HasFailure())
            ADD_FAILURE() << "after " << step << TestTools::ToText(*program.functions[0]->flowGraph);
    }
    uint32_t checked = 0;

private:
    // Sources that are no registers pass, since they have no lifetime.
    static void ExpectKnown(const WordSet& known, const SIRSource& source)
    {
        EXPECT_TRUE(!source.IsRegister() || known.TestBit(source.reg)) << "r" << source.reg;
    }
};

// As long as dominators count as known, no way leads around them. Every reader of a value is known, too.
class WaysCheck : public IPipelineObserver
{
public:
    // Tests dominance by its definition: a block dominates another if the other can't be reached
    // once the first is taken away. That costs one search per block. The chains are tested along
    // with it, by asking for every register that is read whether its reader is listed.
    void AfterStep(const char* step, const CIRProgram& program) override
    {
        if (!program.valid.dominators || !program.chains.enabled || testing::Test::HasFailure())
            return;
        ++checked;
        const CFlowGraph& graph = *program.functions[0]->flowGraph;
        // Nothing is left out here, so this holds all that the entry reaches. Blocks that it
        // doesn't reach are not asked about as dominated ones.
        const std::set<const CBasicBlock*> all = FindReached(graph, nullptr);
        for (const CBasicBlock& block : graph.Blocks()) {
            const std::set<const CBasicBlock*> around = FindReached(graph, &block);
            // Take b0 that leads to b1 and b2, which both lead to b3. Without b1, b3 is still
            // reached through b2, so b1 must not dominate it. Without b0 nothing is reached, so b0
            // must dominate all four, itself included.
            for (const CBasicBlock* other : all)
                EXPECT_EQ(CFlowGraph::Dominates(block, *other), !around.contains(other))
                    << "b" << block.number << ", b" << other->number;
            for (const CIRInstruction& ir : block.Instructions())
                for (const SIRSource& source : ir.AllSources())
                    EXPECT_TRUE(!source.IsRegister() || program.chains.IsUser(source.reg, ir))
                        << TestTools::ToText(ir);
        }
        if (testing::Test::HasFailure())
            ADD_FAILURE() << "after " << step << TestTools::ToText(graph);
    }
    uint32_t checked = 0;

private:
    // From the entry on, without passing through the other block.
    static std::set<const CBasicBlock*> FindReached(const CFlowGraph& graph, const CBasicBlock* without)
    {
        std::set<const CBasicBlock*> reached;
        std::vector<const CBasicBlock*> waiting = {graph.entry};
        while (!waiting.empty()) {
            const CBasicBlock* block = waiting.back();
            waiting.pop_back();
            // A block is expanded only when it is first inserted, which ends the search in loops.
            // The block left out is neither inserted nor followed; if it is the entry, the result
            // is empty.
            if (block != without && reached.insert(block).second)
                for (const CBasicBlock* next : block->successors)
                    waiting.push_back(next);
        }
        return reached;
    }
};

// Runs the step tables by hand on random flow graphs, all with the same observer, whose count so
// adds up over the programs. The assertion inside leaves only this function, and the callers go on
// to their own expectations.
void ObserveRandomPrograms(IPipelineObserver& observer)
{
    for (const uint32_t seed : TestTools::Seeds(100)) {
        const TranslatedProgram program(TestTools::RandomFlowProgram(seed, {.blocks = 3 + seed % 10}), false);
        ASSERT_TRUE(Ok(program.status));
        // Odd seeds set the option and even ones clear it, so both ways of scheduling are
        // observed.
        program->options[CompileOption::SchedulePressure] = seed % 2;
        const SExecutionLimits limits;
        const SPipelineRequest request{.limits = limits, .simdWidth = 8, .observer = &observer};
        SPipelineResult result;
        CPipelineRun run(*program, request, result);
        for (const auto& steps : {kSetUpSteps, kMainSteps, kLateSteps, kMotionSteps, kBudgetSteps})
            run.Run(steps);
        EXPECT_TRUE(Ok(run.status));
        if (testing::Test::HasFailure())
            ADD_FAILURE() << "seed " << seed;
    }
}

TEST(WholePipeline, FindsLifetimesAgainOnceTheyChange)
{
    LifetimesCheck check;
    ObserveRandomPrograms(check);
    // A check that hardly ever found lifetimes valid would pass without proving anything, so a
    // minimum is asked for.
    EXPECT_GT(check.checked, 100u);
}

TEST(WholePipeline, KnowsWaysAndReadersBehindEachStep)
{
    WaysCheck check;
    ObserveRandomPrograms(check);
    EXPECT_GT(check.checked, 1000u);
}

// What was measured before counts copies apart from their values.
TEST(WholePipeline, WantsNoOtherTranslationOfWhatHasItsRegisters)
{
    // The 18 sums r2 to r19 are all computed before the first is read, so they are alive together:
    // too many for 16 registers, but not for 32.
    std::string text = "ChannelIndex r1\n", uses;
    for (uint32_t i = 2; i < 20; ++i) {
        text += "ScalarAddS32 r" + std::to_string(i) + " = r1, " + std::to_string(i) + "\n";
        uses += "KeepAlive = r" + std::to_string(i) + "\n";
    }
    for (const bool hasRoom : {true, false}) {
        const TranslatedProgram program(text + uses, false);
        ASSERT_TRUE(Ok(program.status));
        SExecutionLimits limits;
        limits.generalRegisters = hasRoom ? 32 : 16;
        const SPipelineRequest request{.limits = limits, .simdWidth = 8};
        SPipelineResult result;
        CPipelineRun run(*program, request, result);
        // Set by hand, as if an earlier measurement had found too much. The scan has to take it
        // back where the values fit and leave it where they don't.
        result.overBudget = true;
        ForbidSpills(run);
        ScanLinearly(run);
        // Too few registers are no error here: the status stays good, and only overBudget and the
        // pressure tell.
        EXPECT_TRUE(Ok(run.status));
        EXPECT_EQ(result.overBudget, !hasRoom);
        EXPECT_EQ(run.pressure > run.registers, !hasRoom);
    }
}

// Constants need no memory: they are loaded again. Long programs are judged by what is alive between blocks.
TEST(WholePipeline, GivesUpOnValuesThatNoMemoryTakes)
{
    for (const uint32_t values : {48, 11000})
        for (const bool areConstants : {false, true})
            for (const bool hasMemory : {false, true}) {
                std::string text = "ChannelIndex r1\n", uses;
                // Numbering starts at 3 because r1 is the source of the sums and r2 takes the
                // result of every use.
                for (uint32_t i = 3; i < 3 + values; ++i) {
                    const std::string reg = "r" + std::to_string(i);
                    // Sums with r1 differ between channels and can't be loaded as constants,
                    // unlike the plain moves.
                    text += (areConstants ? "ScalarMove " + reg + " = " : "ScalarAddS32 " + reg + " = r1, ") +
                            std::to_string(i) + "\n";
                    uses += "ScalarAddS32 r2 = r1, " + reg + "\nKeepAlive = r2\n";
                }
                // Stands between all definitions and all uses, so each value has to live across
                // the ends of blocks.
                const std::string branch = "ScalarCompareU32 ; r2 = r1, 2 {less}\nIf = L1, L1; r2\n"
                                           "KeepAlive = r1\nL1:\nEndIf = L1\n";
                const TranslatedProgram program(text + branch + uses, false);
                ASSERT_TRUE(Ok(program.status));
                SExecutionLimits limits;
                limits.generalRegisters = 16;
                // At 8 channels of 4 bytes a value takes 32 bytes. For 48 values that gives 32 *
                // 64 = 2048 bytes, or else 128, which hold four values while more than thirty find
                // no register.
                limits.maxScratchBytes = 32 * (hasMemory ? values + 16 : 4);
                const SPipelineRequest request{.limits = limits, .simdWidth = 8};
                SPipelineResult result;
                CPipelineRun run(*program, request, result);
                ScanLinearly(run);
                // Of the four cases for each count, only values that are no constants and have no
                // memory may fail.
                EXPECT_EQ(Ok(run.status), areConstants || hasMemory) << values;
            }
}

// Code moves towards its waits only where there are registers to spare, so that it is not at fault when the
// program needs too many elsewhere.
TEST(WholePipeline, BlamesNothingForWhatWasTooMuchBefore)
{
    for (const bool isShort : {false, true}) {
        std::string values, uses;
        // The short program keeps 4 values alive in b1, the long one 40, which is more than the 32
        // registers below.
        for (uint32_t i = 20; i < (isShort ? 24 : 60); ++i) {
            values += "ScalarAddS32 r" + std::to_string(i) + " = r1, " + std::to_string(i) + "\n";
            uses += "KeepAlive = r" + std::to_string(i) + "\n";
        }
        // The sample's result is read only after the arithmetic, which leaves b0 something to
        // move, while the pressure of the long program arises in b1.
        const TranslatedProgram program(R"(
            b0 -> b1
              ChannelIndex r1
              ScalarU32ToF32 r2 = r1
              ScalarAdd r3 = r2, r2
              ScalarMultiply r4 = r2, r3
              Sample r10..13 = r2, r2
              KeepAlive = r4
              KeepAlive = r10..13
            b1
            )" + values + uses,
                                        false);
        ASSERT_TRUE(Ok(program.status));
        program->options[CompileOption::SinkInstructions] = 0;
        program->options[CompileOption::RequestRetries] = 1;
        SExecutionLimits limits;
        limits.generalRegisters = 32;
        const SPipelineRequest request{.limits = limits, .simdWidth = 8};
        SPipelineResult result;
        CPipelineRun run(*program, request, result);
        run.Run(kSetUpSteps);
        // The tables between set-up and motion are left out, and this pass is run by hand in their
        // place.
        EXPECT_TRUE(Ok(RunPass<CRecomputeFeaturesPass>(run.program)));
        run.Run(kMotionSteps);
        EXPECT_TRUE(Ok(run.status));
        EXPECT_EQ(run.pressure > run.registers, !isShort);
        // The short program fits and is told to try again without the option. The long one exceeds
        // its registers because of b1, so the option must not be named.
        EXPECT_EQ(result.retryWithout.test(static_cast<size_t>(CompileOption::HoistLatency)), isShort);
    }
}

// Looks from the step on that lets everybody agree how many bits a value has.
class NarrowValuesCheck : public IPipelineObserver
{
public:
    NarrowValuesCheck(bool isFloat, std::string wide) : isFloat_(isFloat), wide_(std::move(wide)) {}
    void AfterStep(const char* step, const CIRProgram& program) override
    {
        // What narrow values do is known only from here on, so the expectation is taken from this
        // step's program and not from the wide one.
        if (step == std::string("precision seeds"))
            expected_ = Behaviour(program);
        // A number that outgrows its half may become anything, and so may what follows from it.
        if (isFloat_ && TestTools::DistanceOf(expected_, wide_) > 0.1f)
            expected_.clear();
        // Empty means either that the step hasn't come yet or that the numbers drifted too far
        // from the wide ones. Both skip the comparison.
        if (expected_.empty() || testing::Test::HasFailure())
            return;
        const std::string text = TestTools::ToText(*program.functions[0]->flowGraph);
        // Rewrites may round floats differently, so these need only be close, while integers have
        // to match exactly.
        if (isFloat_)
            TestTools::ExpectSameNumbers(Behaviour(program), expected_, 2e-3f);
        else
            EXPECT_EQ(Behaviour(program), expected_);
        if (testing::Test::HasFailure())
            ADD_FAILURE() << "after " << step << text << "\nbefore:\n" << text_;
        // Kept for the next step, so that a failure shows the graph on both sides of the step that
        // caused it.
        text_ = text;
    }
    bool HasLooked() const { return !expected_.empty(); }

private:
    const bool isFloat_;
    const std::string wide_; // what the program does without narrow values
    std::string expected_;
    std::string text_; // after the last step
};

TEST(WholePipeline, KeepsNarrowValues)
{
    uint32_t checked = 0;
    for (const uint32_t seed : TestTools::Seeds(400)) {
        const bool isFloat = seed % 2 != 0;
        const std::string text =
            isFloat ? TestTools::RandomArithmetic(seed).Program(4 + seed % 20)
                    : TestTools::RandomIRProgram(seed, {.length = 10 + seed % 60, .hasUniqueNames = false});
        const TranslatedProgram program(text, false, RenderCoreFamily::FamD);
        ASSERT_TRUE(Ok(program.status));
        program->subject.stage = SHADER_TYPE::Pixel;
        // Has to be taken before the loop below narrows any result.
        const std::string wide = Behaviour(*program);
        uint32_t count = 0;
        // The count comes last in the condition and so runs only over instructions that qualify:
        // the third, sixth and ninth of them are narrowed, whatever stands between.
        for (CBasicBlock& block : program.Graph().Blocks())
            for (CIRInstruction& ir : block.Instructions())
                if (ir.kind == IRKind::ScalarAlu && ir.TiedSourceCount() == 0 && ++count % 3 == 0) {
                    SIRDestination& result = ir.Destination(0);
                    // The condition covers both parts of the or: bytes come just from seeds that 4
                    // divides, such as 8, while 6 and 7 get words.
                    result.packing = isFloat || seed % 4 ? Packing::Word : Packing::Byte;
                    result.halfPrecision = true; // and never more
                }
        NarrowValuesCheck check(isFloat, wide);
        const SExecutionLimits limits;
        SPipelineResult result;
        EXPECT_TRUE(
            Ok(RunPassPipeline(*program, {.limits = limits, .simdWidth = 8, .observer = &check}, result)));
        // Float programs that were given up on the way don't count.
        checked += check.HasLooked();
        if (HasFailure())
            ADD_FAILURE() << "seed " << seed << "\n" << text;
    }
    EXPECT_GT(checked, 200u);
}

TEST(WholePipeline, FailsCleanlyWithoutMemory)
{
    // Made outside the lambda, so that building the text is not among the allocations that fail.
    const std::string text =
        TestTools::RandomIRProgram(8, {.isVec4 = true, .length = 12, .hasUniqueNames = false});
    const uint64_t failures = TestTools::ForEachAllocationFailure([&text] {
        const TranslatedProgram program(text, true);
        // Translation allocates too and may be what failed, which leaves nothing to run.
        if (!Ok(program.status))
            return;
        const SExecutionLimits limits;
        SPipelineResult result;
        const ErrorCode status = RunPassPipeline(*program, {.limits = limits}, result);
        // Any other code would mean that a step mistook missing memory for something else.
        EXPECT_TRUE(Ok(status) || status == ErrorCode::OutOfMemory);
    });
    EXPECT_GT(failures, 100u);
}

} // namespace
} // namespace OXA
