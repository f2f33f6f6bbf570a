// Whatever a rewrite does to a program, the program does what it did.
#include "ilrewrite/functions.h"
#include "ilrewrite/ordered_accesses.h"
#include "ilrewrite/program_structure.h"
#include "ilrewrite/rewrites.h"
#include "shared/draws.h"
#include "shared/environment.h"
#include "shared/il_interpreter.h"
#include "shared/il_shader.h"
#include "shared/il_text.h"
#include "shared/random_il.h"
#include "shared/random_programs.h"
#include "shared/test_shader.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::Behaviour;
using TestTools::NumberFrom;
using TestTools::TestShader;
using TestTools::TextOfFunctions;

// One row of the table below. The test holds each rewrite to both flags, so a new row has to set
// them truthfully.
struct Rewrite
{
    const char* name;
    // A plain function pointer, so the lambdas in the table can't capture anything.
    ErrorCode (*run)(CShader& shader);
    bool changesInstructions = true; // of some programs
    // If unset, the test writes only programs without recursion for this rewrite.
    bool takesRecursion = true;
};

// Returns are structured first, and if that fails its status is handed on and nothing gets
// inlined.
template <ILInlining inlining>
ErrorCode Inline(CShader& shader)
{
    const ErrorCode status = StructureReturns(*shader.program);
    return Ok(status) ? InlineFunctions(*shader.program, inlining) : status;
}

// Inner loops that are gone may let outer ones be unrolled in the next round. Three rounds are the
// limit, and a failure or a round without change ends it earlier.
ErrorCode Unroll(CShader& shader)
{
    ErrorCode status = ErrorCode::Success;
    bool changed = true;
    for (uint32_t round = 0; round < 3 && changed && Ok(status); ++round)
        status = UnrollLoops(*shader.program, {.loop = 512, .function = 4096}, changed);
    return status;
}

ErrorCode UnrollPartly(CShader& shader)
{
    bool changed;
    return UnrollLoops(*shader.program, {.function = 4096, .partialFactor = 2}, changed);
}

// Loops as stages get them, with switches that have become some.
ErrorCode Divide(CShader& shader)
{
    SShaderILState& program = *shader.program;
    ErrorCode status = ErrorCode::Success;
    // All three run even if one of them fails, and Merge gathers what they report. Loops are
    // divided only if the gathered status is good.
    for (const auto lower : {StructureReturns, ConvertRepeatLoops, LowerSwitches})
        Merge(status, lower(program));
    bool changed;
    return Ok(status) ? DivideLongLoops(program, 5, changed) : status;
}

// As if each function had a jump.
ErrorCode Jump(CShader& shader)
{
    // Labels are numbered through the whole program and not per function, so no two jump targets
    // share one.
    uint32_t labels = 0;
    const ErrorCode status = ForEachFunction(*shader.program, [&](CShaderILFunction& function) {
        CILEmitter emit(*function.GetInstructions(), shader.version);
        emit.Op(ILOpcode::JumpTarget).Get()->SetLabel(labels++);
        return emit.Status();
    });
    return Ok(status) ? ConvertConstructsToJumps(*shader.program) : status;
}

// The first row does nothing to the program, so a failure there points at the split or the call
// graph and not at a rewrite. Some rewrites appear several times with other arguments, such as
// constants propagated with the flag on and off.
const Rewrite kRewrites[] = {
    {"split only", [](CShader&) { return ErrorCode::Success; }, false},
    {"jumps in place of constructs", Jump},
    {"structured returns", [](CShader& shader) { return StructureReturns(*shader.program); }},
    {"repeat loops", [](CShader& shader) { return ConvertRepeatLoops(*shader.program); }},
    {"switches", [](CShader& shader) { return LowerSwitches(*shader.program); }},
    {"short sequences",
     [](CShader& shader) {
         return PeepholeOptimizeIL(*shader.program, shader.controls, shader.needsPrecise);
     }},
    {"constants",
     [](CShader& shader) {
         bool changed;
         return PropagateILConstants(*shader.program, true, changed);
     }},
    {"conditions only",
     [](CShader& shader) {
         bool changed;
         return PropagateILConstants(*shader.program, false, changed);
     }},
    {"decided branches",
     [](CShader& shader) {
         bool changed;
         return RemoveDecidedBranches(*shader.program, changed);
     }},
    {"all calls inlined", Inline<ILInlining::All>, true, false},
    {"safe calls inlined", Inline<ILInlining::Safe>},
    {"some calls inlined", Inline<ILInlining::Budgeted>},
    {"unrolled loops", Unroll},
    {"partly unrolled loops", UnrollPartly},
    {"divided loops", Divide},
    {"constant switches", [](CShader& shader) { return FoldConstantSwitches(*shader.program); }},
    {"empty branches", [](CShader& shader) { return SimplifyEmptyBranches(*shader.program); }},
    {"arrays", [](CShader& shader) { return ScalarizeConstantIndexedTemps(*shader.program); }},
    {"short ifs", [](CShader& shader) { return PredicateShortIfs(*shader.program, 12); }},
    {"indexed registers", [](CShader& shader) { return RefineIndexedRegisters(*shader.program, true); },
     false},
};

TEST(RandomPrograms, DoTheSameAfterEachRewrite)
{
    const uint32_t first = NumberFrom("FIRST", 1), last = first + NumberFrom("PROGRAMS", 45);
    for (const Rewrite& rewrite : kRewrites) {
        SCOPED_TRACE(rewrite.name);
        bool changes = false;
        // Some rewrites find little to do.
        const auto goesOn = [&] { return rewrite.changesInstructions && !changes; };
        // Runs 45 seeds by default. A rewrite that should change something but hasn't yet gets up
        // to 500 more, and stops as soon as one program has changed.
        for (uint32_t seed = first; seed < last || (goesOn() && seed < last + 500); ++seed) {
            const RefPtr<TestShader> shader = TestShader::Create();
            SShaderILState& program = *shader->program;
            // Dividing by 3 before taking the remainder keeps recursion apart from depth: seeds 3
            // to 5 have none and seeds 6 to 8 may have it, each group with depths 0, 1 and 2.
            TestTools::WriteRandomProgram(
                program, seed,
                {.hasRecursion = rewrite.takesRecursion && seed / 3 % 2 == 0, .depth = seed % 3});
            ASSERT_EQ(shader->PrepareStage(), ErrorCode::Success);
            shader->FillControls();
            std::string before[2];
            for (uint32_t inputs = 0; inputs < 2; ++inputs)
                before[inputs] = Behaviour(program, inputs);
            // The behaviour was taken from the whole program, so the comparison further down
            // covers the split as well as the rewrite.
            ASSERT_EQ(SplitFunctions(*shader), ErrorCode::Success);
            ASSERT_EQ(BuildCallGraph(program), ErrorCode::Success);
            // Taken after the split, so that cutting the program into functions doesn't count as a
            // change by the rewrite.
            const std::string old = TextOfFunctions(program);
            ASSERT_EQ(rewrite.run(*shader), ErrorCode::Success);
            const std::string rewritten = TextOfFunctions(program);
            changes |= rewritten != old;
            for (uint32_t inputs = 0; inputs < 2; ++inputs)
                ASSERT_EQ(Behaviour(program, inputs), before[inputs]) << "seed " << seed << "\n"
                                                                      << old << "---- became\n"
                                                                      << rewritten;
        }
        // Works both ways: a rewrite that never found anything to do fails, and so does one that
        // altered instructions though its row says it doesn't.
        EXPECT_EQ(changes, rewrite.changesInstructions);
    }
}

// Any block may lead to any other, so that loops have several entries. Lanes look at each other in some.
std::string JumpingBlocks(uint32_t seed)
{
    TestTools::Draws draws(seed);
    const uint32_t count = 3 + draws.Below(12);
    const auto label = [](uint32_t number) { return " #" + std::to_string(number) + "\n"; };
    std::string text = "Move r0 = v0\nMove r1.x = 50\n";
    for (uint32_t i = 0; i < count; ++i) {
        // Each block counts r1.x down from 50 and goes to the end once it is 0, so whatever the
        // jumps do, the fiftieth block entered is the last. r0.x is multiplied by 5 and gets the
        // block's number added, so it depends on the order in which blocks ran.
        text += "JumpTarget" + label(i) + "AddInt r1.x = r1.x, -1\nJumpConditional.Zero r1.x" + label(count) +
                "MultiplyAddUInt r0.x = r0.x, 5, " + std::to_string(i + 1) + "\n";
        if (draws.Chance(3))
            text += "LaneRead r0.x = r0.x, 0\n";
        // Tests one of the low 12 bits of r0.x, so the way taken depends on the blocks before. A
        // target equal to count is the end.
        if (!draws.Chance(4))
            text += "And r1.y = r0.x, " + std::to_string(1 << draws.Below(12)) +
                    "\nJumpConditional.Zero r1.y" + label(draws.Below(count + 1));
        // Behind such a jump the next block can be reached only through its label.
        if (draws.Chance(3))
            text += "Jump" + label(draws.Below(count + 1));
    }
    // The last label stands behind all blocks and is the target of each exit, and r0 shows which
    // way was taken.
    return text + "JumpTarget" + label(count) + "Move o0 = r0\n";
}

TEST(RandomPrograms, MayJumpAnywhere)
{
    for (const uint32_t seed : TestTools::Seeds(4000)) {
        TestTools::ILShader shader(JumpingBlocks(seed));
        const std::string before = Behaviour(shader);
        // The programs already consist of jumps, so the conversion must cope with any graph of
        // blocks and not just with those that loops and Ifs produce.
        ASSERT_EQ(ConvertConstructsToJumps(shader.Split()), ErrorCode::Success) << "seed " << seed;
        ASSERT_EQ(Behaviour(shader), before) << "seed " << seed;
    }
}

TEST(RandomPrograms, StillWriteWhatIsReadOfTheirOutputs)
{
    bool changes = false;
    for (const uint32_t seed : TestTools::Seeds(200)) {
        const RefPtr<TestShader> shader = TestShader::Create();
        SShaderILState& program = *shader->program;
        TestTools::WriteRandomProgram(program, seed, {.readsOutputs = seed % 4 == 0, .depth = seed % 2});
        // Bit c stands for channel c. Seed 100 gives 9 for the second output, which is .x and .w,
        // and 1 for the third, which is .x alone. A mask of 0 leaves an output wholly unread.
        const uint32_t channels[] = {0b1111, seed / 4 % 16, seed / 64 % 16}; // the first one is the position
        SetConsumedOutputs(program, 0b111, channels);
        // Collects only the channels whose bits are set. The others may change freely, since
        // removing their writes is what the rewrite is for.
        const auto run = [&program, &channels] {
            TestTools::ILInterpreter interpreter(program);
            interpreter.Run();
            std::vector<uint32_t> read;
            for (uint32_t reg = 0; reg < std::size(channels); ++reg)
                for (uint32_t c = 0; c < kChannelCount; ++c)
                    if (channels[reg] >> c & 1)
                        read.push_back(interpreter.registers[{ILRegister::Output, reg}][c]);
            return read;
        };
        ASSERT_EQ(shader->PrepareStage(), ErrorCode::Success);
        const std::vector<uint32_t> before = run();
        ASSERT_EQ(SplitFunctions(*shader), ErrorCode::Success);
        // Old and new text are both taken after the split, so a difference can come only from the
        // removal.
        const std::string old = TextOfFunctions(program);
        ASSERT_EQ(RemoveUnconsumedOutputs(program), ErrorCode::Success);
        ASSERT_EQ(run(), before) << "seed " << seed << "\n"
                                 << old << "---- became\n"
                                 << TextOfFunctions(program);
        changes |= TextOfFunctions(program) != old;
    }
    // At least one program must have lost something, or the equal results would prove nothing.
    EXPECT_TRUE(changes);
}

} // namespace
} // namespace OXA
