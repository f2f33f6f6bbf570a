// Loops that tell their rounds, and calls.
#include "il/il_state.h"
#include "ilrewrite/rewrites.h"
#include "shared/allocation_failure.h"
#include "shared/il_interpreter.h"
#include "shared/il_shader.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;
using TestTools::Behaviour;
using TestTools::ILShader;
using TestTools::Lines;

// Every round shows in the memory that the program writes.
std::string Loop(const std::string& before, const std::string& body, const std::string& loop = "Loop",
                 const std::string& end = "EndLoop")
{
    // The added step moves r5.x by 16 and stores r0 there, so each round that gets this far leaves
    // its own trace. Breaks and continues in the body come before it and skip both instructions.
    return before + "\n" + loop + "\n" + body + "\nAddInt r5.x = r5.x, 16\nStoreRaw u1 = r5.x, r0\n" + end;
}

// A loop can be unrolled in full when constants give the number of its rounds: the start, a step
// taken once in each round and the test that leaves. In the first case r0.x is 0, 1 and 2 in the
// rounds that store and 3 when the loop ends, so three copies of the body do.
TEST(UnrolledLoops, TellTheirRounds)
{
    struct Case
    {
        const char* name;
        std::string program;
        bool isUnrolled;
    };
    // In the refused cases, steps of -2 from 5 give 3, 1 and -1 and never meet 0, a step under If
    // depends on v0.x, and the Continue in the Switch skips the step in the round where r2.x is 1.
    // A thousand rounds would exceed the limit of 512. A second break on an unknown value is no
    // obstacle, as the constant test still bounds the rounds.
    for (const Case& c : {
             Case{"tested first", Loop("Move r0.x = 0", R"(CompareInt.GreaterEqual r1.x = r0.x, 3
                                                          BreakConditional.NonZero r1.x
                                                          AddInt r0.x = r0.x, 1)"),
                  true},
             {"counted first", Loop("Move r0.x = 0", R"(AddInt r0.x = r0.x, 1
                                                       CompareInt.Less r1.x = 3, r0.x
                                                       BreakConditional.NonZero r1.x)"),
              true},
             {"down to 0", Loop("Move r0.x = 6", R"(AddInt r0.x = r0.x, -2
                                                   BreakConditional.Zero r0.x)"),
              true},
             {"past 0", Loop("Move r0.x = 5", R"(AddInt r0.x = r0.x, -2
                                                BreakConditional.Zero r0.x
                                                BreakConditional.NonZero v0.x)"),
              false},
             {"tested last", Loop("Move r0.x = 0\nMove r1.x = 1", R"(BreakConditional.Zero r1.x
                                                                   AddInt r0.x = r0.x, 1
                                                                   CompareInt.Less r1.x = r0.x, 3)"),
              true},
             {"floats", Loop("Move r0.x = 0", R"(CompareFloat.Less r1.x = r0.x, 2.0
                                                BreakConditional.Zero r1.x
                                                AddFloat r0.x = r0.x, 0.5)"),
              true},
             {"counted", Loop("", "Move r0.y = r0.x", "CountedLoop r0.x = 2, 9, 3", "EndCountedLoop"), true},
             {"another way out", Loop("Move r0.x = 0", R"(CompareInt.GreaterEqual r1.x = r0.x, 3
                                                         BreakConditional.NonZero r1.x
                                                         AddInt r0.x = r0.x, 1
                                                         BreakConditional.NonZero v0.x)"),
              true},
             {"the counter steps in some rounds",
              Loop("Move r0.x = 0",
                   R"(CompareInt.GreaterEqual r1.x = r0.x, 3
                                                          BreakConditional.NonZero r1.x
                                                          AddInt r0.x = r0.x, 1
                                                          If.NonZero v0.x
                                                              AddInt r0.x = r0.x, 1
                                                          EndIf)"),
              false},
             {"a switch goes on with the loop",
              Loop("Move r0.x = 0\nMove r2.x = 0",
                   R"(CompareInt.GreaterEqual r1.x = r0.x, 3
                                                        BreakConditional.NonZero r1.x
                                                        AddInt r2.x = r2.x, 1
                                                        Switch r2.x
                                                        Case 1
                                                            Continue
                                                        EndSwitch
                                                        AddInt r0.x = r0.x, 1)"),
              false},
             {"a single round", Loop("", "If.Zero r1.x\nMove r0 = v0\nEndIf\nStoreRaw u1 = 0, r0\nBreak"),
              true},
             {"too many", Loop("Move r0.x = 0", R"(CompareInt.GreaterEqual r1.x = r0.x, 1000
                                                  BreakConditional.NonZero r1.x
                                                  AddInt r0.x = r0.x, 1)"),
              false},
         }) {
        SCOPED_TRACE(c.name);
        ILShader shader(c.program);
        const std::string before = Behaviour(shader);
        bool changed = false;
        EXPECT_EQ(UnrollLoops(shader.Split(), {.loop = 512, .function = 4096}, changed), ErrorCode::Success);
        EXPECT_EQ(changed, c.isUnrolled);
        EXPECT_EQ(Behaviour(shader), before);
        const std::string text = shader.Text();
        // A loop that is left over shows as a line beginning with Loop, so a RepeatLoop, which can
        // also serve as a mere block to break out of, isn't taken for one.
        EXPECT_EQ(text.starts_with("Loop") || text.find("\nLoop") != std::string::npos ||
                      text.find("CountedLoop") != std::string::npos,
                  !c.isUnrolled)
            << text;
    }
}

// Only the kernel knows the bound in r5. A new loop does three rounds in one, and the old one does the rest.
TEST(UnrolledLoops, DoSeveralRoundsInOne)
{
    constexpr uint32_t kFactor = 3;
    // r5 holds the address for the stores in x, the bound 7 in y, and in z the 2 at which one case
    // leaves early.
    const auto upTo = [](const std::string& bound, const std::string& body) {
        return Loop("Move r5 = (0, 7, 2, 0)\nMove r0.x = 0", "CompareInt.GreaterEqual r1.x = r0.x, " + bound +
                                                                 "\nBreakConditional.NonZero r1.x\n" + body);
    };
    const std::string step = "AddInt r0.x = r0.x, 1\n";
    struct Case
    {
        const char* name;
        std::string program;
        // False where one test can't speak for three rounds: the step or the bound changes within
        // the loop, the counter moves away from the bound, or a derivative needs its neighbours in
        // the same round. With the bound in c1.x all pixels do equally many rounds, so that
        // derivative is allowed.
        bool isUnrolled;
    };
    // With steps of 1 the new loop covers the counters 0 to 5 in two rounds, and the old one does
    // 6. Steps of 2 give 0, 2, 4 and 6: one joined round and one left over. In the downward case
    // the counter is unsigned: two steps below 2 it wraps to a huge number that still looks
    // greater than 1, so a plain look ahead would run too far.
    for (const Case& c : {
             Case{"one by one", upTo("r5.y", step), true},
             {"in larger steps", upTo("r5.y", "AddInt r0.x = r0.x, 2"), true},
             {"down", Loop("Move r5.y = 1\nMove r0.x = 12", R"(CompareUInt.Greater r1.x = r0.x, r5.y
                                                              BreakConditional.Zero r1.x
                                                              AddInt r0.x = r0.x, -2)"),
              true},
             {"floats that are rounded",
              Loop("Move r5.y = 2.0\nMove r0.x = 0",
                   R"(CompareFloat.Less r1.x = r0.x, r5.y
                                                 BreakConditional.Zero r1.x
                                                 AddFloat r0.x = r0.x, 0.1)"),
              true},
             {"counted", Loop("Move r5.y = 9", "", "CountedLoop r0.x = 1, r5.y, 2", "EndCountedLoop"), true},
             {"left in the middle",
              upTo("r5.y", step + "CompareInt.Equal r1.y = r0.x, r5.z\n" + "BreakConditional.NonZero r1.y"),
              true},
             {"the counter steps in some rounds", upTo("r5.y", step + "If.NonZero v0.x\n" + step + "EndIf"),
              false},
             {"the bound moves", upTo("r5.y", step + "AddInt r5.y = r5.y, -1"), false},
             {"the bound moves in an array",
              "Move x1[2].y = 7\n" + upTo("x1[2].y", step + "AddInt x1[2].y = x1[2].y, -1"), false},
             {"away from the bound", upTo("r5.y", "AddInt r0.x = r0.x, -1\nBreak"), false},
             {"pixels that look at others", upTo("r5.y", step + "DerivativeX r2 = v0"), false},
             {"pixels that look at others with the same bound", upTo("c1.x", step + "DerivativeX r2 = v0"),
              true},
             {"what has no form for 32 lanes", upTo("r5.y", step + "DivideFloatMacro r2 = v0, v1"), true},
         }) {
        SCOPED_TRACE(c.name);
        ILShader shader(c.program);
        const std::string before = Behaviour(shader);
        bool changed = false;
        EXPECT_EQ(UnrollLoops(shader.Split(), {.function = 4096, .partialFactor = kFactor}, changed),
                  ErrorCode::Success);
        EXPECT_EQ(changed, c.isUnrolled);
        // The case that is left in the middle steps to 2 in its second round and meets r5.z there.
        // It has to leave from inside the first joined round, after a single store.
        EXPECT_EQ(Behaviour(shader), before) << shader.Text();
    }
    for (const char* question :
         {"LaneBallot r2.x = r0.x", "ActiveLaneMask r2.x =", "SynchroniseWithResult.group r2.x = r0.x",
          "ReadSurfaceRow r2 = v0, u1", "WriteSurfaceRow u1 = v0, r0"}) {
        ILShader shader(upTo("r5.y", step + question));
        // Starts as true, so that the check also shows that UnrollLoops clears the flag itself.
        bool changed = true;
        EXPECT_EQ(UnrollLoops(shader.Split(), {.function = 4096, .partialFactor = kFactor}, changed),
                  ErrorCode::Success);
        EXPECT_FALSE(changed) << question << " finds the lanes that are in the same round";
    }
    // However many rounds one asks for, the program stays as long as it may be.
    for (const uint32_t factor : {100u, UINT32_MAX}) {
        ILShader shader(upTo("r5.y", step));
        bool changed = true;
        // A round has five instructions, so a hundred of them are 500 already, and the old loop
        // has to fit into the 512 as well. With UINT32_MAX the product exceeds 32 bits, and a
        // wrapped result could look small enough.
        EXPECT_EQ(UnrollLoops(shader.Split(), {.function = 512, .partialFactor = factor}, changed),
                  ErrorCode::Success);
        EXPECT_FALSE(changed);
    }
}

TEST(UnrolledLoops, MakeIndicesConstant)
{
    ILShader shader(R"(
        CountedLoop r0.x = 0, 3, 1
            Move x0[r0.x+1] = v0
        EndCountedLoop
    )");
    shader.Split();
    bool changed = false;
    EXPECT_EQ(UnrollLoops(shader, {.loop = 512, .function = 4096}, changed), ErrorCode::Success);
    // Unrolling has to come first: until then r0.x has no single value within the loop. In each
    // copy it is known, and propagation turns r0.x+1 into 1, 2 and 3.
    EXPECT_EQ(PropagateILConstants(shader, true, changed), ErrorCode::Success);
    for (const char* element : {"x0[1]", "x0[2]", "x0[3]"})
        EXPECT_THAT(shader.Text(), HasSubstr(element));
    EXPECT_THAT(shader.Text(), Not(HasSubstr("[r0")));
}

// Each loop that is cut has a temporary, which lives through all loops within.
TEST(LongLoops, AreCutWhereTheyAreLongWithoutThoseWithin)
{
    constexpr uint32_t kLoops = 300, kLong = 100, kSection = 8;
    // With empty loop and end the helper gives just the five instructions of a round. All loops
    // count the same r0.x, so once the innermost has reached 1000, each outer one leaves in its
    // next round and the nest ends.
    const std::string round = Loop("", R"(AddInt r0.x = r0.x, 1
                                          CompareInt.GreaterEqual r1.x = r0.x, 1000
                                          BreakConditional.NonZero r1.x)",
                                   "", "");
    std::string text = "Move r0.x = 0";
    for (uint32_t i = 0; i < kLoops; ++i) {
        text += "\nLoop" + round;
        // Only loop 100 gets sixteen more rounds, which makes 85 instructions of its own against a
        // section of 8. The others have 5 each, however much lies within them.
        for (uint32_t k = 0; k < 2 * kSection && i == kLong; ++k)
            text += round;
    }
    for (uint32_t i = 0; i < kLoops; ++i)
        text += "\nEndLoop";
    ILShader shader(text);
    const std::string before = Behaviour(shader);
    const uint32_t temporaries = shader.Program().temporaries->GetMaxNumber();
    bool changed = false;
    EXPECT_EQ(DivideLongLoops(shader.Split(), kSection, changed), ErrorCode::Success);
    EXPECT_TRUE(changed);
    // One cut loop takes one temporary. If the instructions of inner loops counted too, the loops
    // around them would be cut as well and need more.
    EXPECT_EQ(shader.Program().temporaries->GetMaxNumber(), temporaries + 1);
    EXPECT_EQ(Behaviour(shader), before);
}

// The sections of a cut loop would keep them.
TEST(LongLoops, DropWhatNobodyReadsBehindThem)
{
    struct Case
    {
        const char* name;
        const char* body; // of an if that leaves the loop
        const char* behind;
        bool isDropped;
    };
    // The If runs once, in the third round, and its break follows at once. What it computes
    // matters only if a store before the break or code behind the loop reads it; the loop's own
    // stores of r2 don't, as no round follows. In part means that r2.x is replaced, but y, z and w
    // still come from the AddInt. Through another one, the value of r2 lives on in r3.
    for (const Case& c : {
             Case{"nobody", "AddInt r3 = r2, 7", "", true},
             {"only the loop", "AddInt r2 = r2, 7", "", true},
             {"another one that nobody needs", "AddInt r3 = r2, 7\nAddInt r4 = r3, r3", "", true},
             {"behind the loop", "AddInt r3 = r2, 7", "StoreRaw u1 = 0, r3", false},
             {"another loop", "AddInt r3 = r2, 7", "Loop\nStoreRaw u1 = 0, r3\nBreak\nEndLoop", false},
             {"up to the break", "AddInt r2 = r2, 7\nStoreRaw u1 = 64, r2", "", false},
             {"in part", "AddInt r2 = r2, 7\nMove r2.x = 1\nStoreRaw u1 = 64, r2", "", false},
             {"through another one", "AddInt r2 = r2, 7\nMove r3 = r2", "StoreRaw u1 = 0, r3", false},
         }) {
        SCOPED_TRACE(c.name);
        ILShader shader(
            std::string("Move r0.x = 0\nMove r2 = v0\nMove r3 = v1\nLoop\nAddInt r0.x = r0.x, 1\n") +
            "CompareInt.Equal r1.x = r0.x, 3\nIf.NonZero r1.x\n" + c.body + "\nBreak\nEndIf\n" +
            "StoreRaw u1 = 32, r2\nStoreRaw u1 = 48, r2\nEndLoop\n" + c.behind);
        const std::string before = Behaviour(shader);
        bool changed = false;
        EXPECT_EQ(DivideLongLoops(shader.Split(), 2, changed), ErrorCode::Success);
        EXPECT_TRUE(changed);
        // No other operand of these programs is 7, so its absence shows that the AddInt is gone.
        EXPECT_EQ(shader.Text().find(", 7") == std::string::npos, c.isDropped) << shader.Text();
        EXPECT_EQ(Behaviour(shader), before);
    }
}

// The inner call comes to the end of its loop, and the outer one leaves before.
TEST(LongLoops, KnowAfterCallsOfTheirFunctionWhereTheyLeave)
{
    // The function runs three times within itself, with r0.x at 2, 1 and 0. The innermost run
    // stores 2, 3 and 4 and comes to the end of its loop; the two around it then return from their
    // calls and break. Registers are shared by all runs, as r0.x shows, and so is a temporary that
    // the cut adds. What the inner run leaves in it must not decide where the outer ones go.
    ILShader shader(R"(
        Move r0.x = 3
        Call #1
        Return
        Label #1
        RepeatLoop
            AddInt r0.x = r0.x, -1
            If.NonZero r0.x
                Call #1
                Break
            EndIf
            AddInt r5.x = r5.x, 16
            StoreRaw u1 = r5.x, 2
            AddInt r5.x = r5.x, 16
            StoreRaw u1 = r5.x, 3
            AddInt r5.x = r5.x, 16
            StoreRaw u1 = r5.x, 4
            AddInt r5.x = r5.x, 16
        EndRepeatLoop.Zero r0.x
        Return)");
    const std::string before = Behaviour(shader);
    ASSERT_EQ(BuildCallGraph(shader.Split()), ErrorCode::Success);
    bool changed = false;
    EXPECT_EQ(DivideLongLoops(shader, 4, changed), ErrorCode::Success);
    EXPECT_TRUE(changed);
    EXPECT_EQ(Behaviour(shader), before) << shader.Text();
}

// A shader that compiled once keeps its program.
TEST(LongLoops, StayWholeWithoutMemory)
{
    constexpr uint32_t kSection = 8;
    const std::string round = "AddInt r5.x = r5.x, 16\nStoreRaw u1 = r5.x, r0\n";
    // Rounds 1, 3 and 5 store 17 times each, round 2 continues before it stores, round 4 stores 24
    // times and continues from within the If, and round 6 breaks. The cut has to carry each of
    // these jumps past the sections that they skip.
    std::string text = R"(
        Move r0.x = 0
        Loop
            AddInt r0.x = r0.x, 1
            CompareInt.GreaterEqual r1.x = r0.x, 6
            BreakConditional.NonZero r1.x
            CompareInt.Equal r1.x = r0.x, 2
            ContinueConditional.NonZero r1.x
    )";
    for (uint32_t i = 0; i < 2 * kSection; ++i)
        text += round;
    text += "CompareInt.Equal r1.x = r0.x, 4\nIf.NonZero r1.x\n";
    for (uint32_t i = 0; i < kSection; ++i)
        text += round;
    text += "Continue\nEndIf\n" + round + "EndLoop";
    const std::string before = Behaviour(ILShader(text));

    bool isRefused = true;
    // Each run allows one allocation more than the last, until one gets through without a failure,
    // so the passes are interrupted at one point after the other. HasFailure ends the loop at the
    // first failed check; otherwise a pass that is refused each time would keep it going.
    for (uint64_t allowed = 0; isRefused && !HasFailure(); ++allowed) {
        SCOPED_TRACE(allowed);
        ILShader shader(text);
        SShaderILState& program = shader.Split();
        const std::string whole = shader.Text();
        bool isLong = false, changed = false;
        ErrorCode status;
        {
            // The braces end the injected failure before the checks, which build strings and need
            // memory themselves. Happened has to be asked while the object still exists.
            const TestTools::FailAllocation failure(allowed);
            status = FindLoopsBeyond(program, 4, isLong);
            EXPECT_EQ(isLong, Ok(status));
            if (Ok(status))
                status = DivideLongLoops(program, kSection, changed);
            isRefused = failure.Happened();
        }
        EXPECT_EQ(status, isRefused ? ErrorCode::OutOfMemory : ErrorCode::Success);
        EXPECT_EQ(changed, !isRefused);
        // All or nothing: a refused run leaves the text exactly as it was, even if memory runs out
        // late in the cut.
        EXPECT_EQ(shader.Text() == whole, isRefused);
        EXPECT_EQ(Behaviour(shader), before);
    }
}

TEST(Inlining, StaysWithinBounds)
{
    // Each function calls the next one twice: 2^20 bodies.
    std::string text = "Call #0\nReturn\n";
    for (uint32_t i = 0; i < 20; ++i) {
        const std::string call = i == 19 ? "" : "Call #" + std::to_string(i + 1) + "\n";
        // Function i adds 1 and calls function i + 1 twice, except for the last, which calls
        // nothing. Taking in all calls would give 2^20 - 1 additions.
        text += "Label #" + std::to_string(i) + "\nAddInt r0.x = r0.x, 1\n" + call + call + "Return\n";
    }
    const struct
    {
        ILInlining inlining;
        uint32_t most;
    } kCases[] = {{ILInlining::All, 70000}, {ILInlining::Safe, 3000}, {ILInlining::Budgeted, 600}};
    for (const auto& [inlining, most] : kCases) {
        ILShader shader(text);
        shader.Split();
        EXPECT_EQ(BuildCallGraph(shader), ErrorCode::Success);
        EXPECT_EQ(InlineFunctions(shader, inlining), ErrorCode::Success);
        // Only functions that can still be reached count, as one whose calls have all been taken
        // in is no longer needed.
        uint32_t instructions = 0;
        const CShaderILFunctionList& functions = *shader.Program().functions[0];
        for (uint32_t f = 0; f < functions.Size(); ++f)
            if (functions.GetFunction(f)->Calls().reachable)
                instructions += functions.GetFunction(f)->GetInstructions()->GetInstructionCount();
        EXPECT_LT(instructions, most);
        EXPECT_GT(instructions, 30u);
    }
}

// Shaders as they are: every function helps some others, and the longest has a few callers.
TEST(Inlining, TakesInAllOfAnOrdinaryShader)
{
    const auto repeated = [](const char* line, uint32_t times) {
        std::string text;
        while (times-- > 0)
            text += line;
        return text;
    };
    // One body of #0 with three copies of #1 has 200 + 60 additions, and six of them make 1560.
    // That is below the 3000 that Safe may reach in the test before, so no call has to remain.
    ILShader shader(repeated("Call #0\n", 6) + "Return\nLabel #0\n" +
                    repeated("AddInt r0.x = r0.x, 1\n", 200) + repeated("Call #1\n", 3) +
                    "Return\nLabel #1\n" + repeated("AddInt r1.x = r1.x, r0.x\n", 20) + "Return\n");
    shader.Split();
    EXPECT_EQ(BuildCallGraph(shader), ErrorCode::Success);
    EXPECT_EQ(InlineFunctions(shader, ILInlining::Safe), ErrorCode::Success);
    EXPECT_THAT(shader.Text(), Not(HasSubstr("Call")));
}

TEST(Inlining, LeavesCycles)
{
    const char* const recursive = R"(
        Call #1
        Call #2
        Return
        Label #1
        AddInt r0.x = r0.x, 1
        StoreRaw u1 = 0, r0
        Call #1
        Return
        Label #2
        Move r1 = v0
        Return
    )";
    ILShader refused(recursive);
    refused.Split();
    EXPECT_EQ(BuildCallGraph(refused), ErrorCode::Success);
    // #1 calls itself without a condition, so taking in all calls would never end.
    EXPECT_EQ(InlineFunctions(refused, ILInlining::All), ErrorCode::Failure);

    ILShader shader(recursive);
    shader.Split();
    EXPECT_EQ(BuildCallGraph(shader), ErrorCode::Success);
    // The guard uses the call graph and has to come before the inlining: it bounds the recursion,
    // after which Safe may leave the call of #1 in place and still take in #2.
    EXPECT_EQ(GuardCallDepth(shader), ErrorCode::Success);
    EXPECT_EQ(InlineFunctions(shader, ILInlining::Safe), ErrorCode::Success);
    // No more than 32 activations, of which each writes.
    const std::string done = Behaviour(shader);
    // The program with nothing but Return gives the lines that are there anyway. Each store of r0
    // adds four, one for each channel, although all of them go to address 0.
    EXPECT_EQ(std::ranges::count(done, '\n') - std::ranges::count(Behaviour(ILShader("Return")), '\n'),
              4 * 32);
    EXPECT_THAT(shader.Text(), Not(HasSubstr("Call #2")));

    ILShader shallow("Call #1\nReturn\nLabel #1\nReturn");
    shallow.Split();
    EXPECT_EQ(BuildCallGraph(shallow), ErrorCode::Success);
    EXPECT_EQ(GuardCallDepth(shallow), ErrorCode::Success);
    EXPECT_EQ(shallow.Text(), Lines("Call #1\nReturn\n--\nLabel #1\nReturn"));
}

TEST(CallDepth, DropsCallsThatNeverRun)
{
    // A chain of 100 functions, into which the main program calls at two places.
    const auto chain = [](uint32_t second) {
        std::string text = "Call #0\nCall #" + std::to_string(second) + "\nReturn\n";
        for (uint32_t i = 0; i < 100; ++i)
            text += "Label #" + std::to_string(i) + "\nStoreRaw u1 = 0, " + std::to_string(i) + "\n" +
                    (i == 99 ? "" : "Call #" + std::to_string(i + 1) + "\n") + "Return\n";
        return text;
    };
    for (const bool meets : {false, true}) {
        // From 60 the second chain runs #60 to #91, apart from #0 to #31. From 10 it runs #10 to
        // #41, and #31 lies in both: coming from #0 it is the 32nd function and must stop, coming
        // from #10 it is the 22nd and must go on.
        const uint32_t second = meets ? 10 : 60;
        ILShader shader(chain(second));
        shader.Split();
        EXPECT_EQ(BuildCallGraph(shader), ErrorCode::Success);
        EXPECT_EQ(GuardCallDepth(shader), ErrorCode::Success);
        const std::string done = Behaviour(shader);
        EXPECT_EQ(std::ranges::count(done, '\n') - std::ranges::count(Behaviour(ILShader("Return")), '\n'),
                  4 * 2 * 32);
        const CShaderILFunctionList& functions = *shader.Program().functions[0];
        uint32_t reachable = 0;
        for (uint32_t f = 0; f < functions.Size(); ++f)
            reachable += functions.GetFunction(f)->Calls().reachable;
        // Chains that meet share #10 to #31, which leaves the 42 functions #0 to #41; chains apart
        // have 32 each. The 1 is the main program.
        EXPECT_EQ(reachable, meets ? 1 + 10 + 32 : 1 + 2 * 32);
        // Only where the last function of one chain stands within the other does it take counting.
        EXPECT_EQ(shader.Text().find("AddInt") != std::string::npos, meets);
    }
}

TEST(InterfaceCalls, LeaveFewCopiesOfTheirBodies)
{
    // The selector, such as cb3[2].x, picks the table: method 0 leads to body 5 or 7, method 1 to
    // 6 or 8. When several places call the same method, they pass their selector in r10 to one new
    // function, so the choice between the bodies is written only once.
    const auto simplify = [](const char* program) {
        ILShader shader(program);
        SShaderILState& state = shader;
        // Two types, each with bodies for the methods 0 and 1.
        const uint32_t tables[] = {0, 1}, bodies[2][2] = {{5, 6}, {7, 8}};
        for (uint32_t table : tables)
            EXPECT_TRUE(state.DeclareFunctionTable(table, 2, bodies[table]));
        EXPECT_TRUE(state.DeclareInterface(0, 1, 2, 2, tables));
        shader.Split();
        EXPECT_EQ(BuildCallGraph(state), ErrorCode::Success);
        EXPECT_EQ(SimplifyInterfaceCalls(state), ErrorCode::Success);
        return shader.Text();
    };
    const char* const others = R"(
        InterfaceBodyLabel #6
        Move r2 = v0
        InterfaceBodyReturn
        InterfaceBodyLabel #8
        Move r3 = v0
        InterfaceBodyReturn
    )";
    const auto bodies = [&](const char* first, const char* second) {
        return std::string("InterfaceBodyLabel #5\n") + first +
               "\nInterfaceBodyReturn\nInterfaceBodyLabel #7\n" + second + "\nInterfaceBodyReturn\n" + others;
    };
    // If both bodies end in this same call with the same selector, it can move behind the call
    // that led to them and be written once. If only one does, it has to stay in that body.
    const char* const tail = "Move r0 = v0\nInterfaceCall cb3[2].x, 1 #0";
    // Both end alike.
    EXPECT_EQ(simplify(("InterfaceCall cb3[2].x, 0 #0\nReturn\n" + bodies(tail, tail)).c_str()),
              Lines(R"(InterfaceCall cb3[2].x, 0 #0
                       InterfaceCall cb3[2].x, 1 #0
                       Return
                       --
                       InterfaceBodyLabel #5
                       Move r0 = v0
                       InterfaceBodyReturn
                       --
                       InterfaceBodyLabel #7
                       Move r0 = v0
                       InterfaceBodyReturn
                       --
                       InterfaceBodyLabel #6
                       Move r2 = v0
                       InterfaceBodyReturn
                       --
                       InterfaceBodyLabel #8
                       Move r3 = v0
                       InterfaceBodyReturn)"));
    // Only one of them calls on.
    EXPECT_THAT(simplify(("InterfaceCall cb3[2].x, 0 #0\nReturn\n" + bodies(tail, "Move r1 = v0")).c_str()),
                HasSubstr("InterfaceCall cb3[2].x, 1 #0\nInterfaceBodyReturn"));
    // Three places, one with a choice of its own.
    EXPECT_THAT(simplify((std::string("InterfaceCall cb3[2].x, 0 #0\nInterfaceCall cb3[2].x, 0 #0\n") +
                          "InterfaceCall cb3[4].x, 0 #0\nReturn\n" + bodies("Move r1 = v0", "Move r0 = v0"))
                             .c_str()),
                testing::StartsWith(Lines(R"(Move r10 = cb3[2].x
                                             Call #1
                                             Move r10 = cb3[2].x
                                             Call #1
                                             Move r10 = cb3[4].x
                                             Call #1
                                             Return
                                             --
                                             Label #1
                                             InterfaceCall r10, 0 #0
                                             Return)")));
}

TEST(InterfaceCalls, RefusesTooManyCopies)
{
    constexpr uint32_t kLength = 1 << 15, kMostCalls = kMostCopiedInstructions / kLength;
    std::string body = "InterfaceBodyLabel #5\n";
    // Starts at 2 because the label and the return are part of the kLength instructions.
    for (uint32_t i = 2; i < kLength; ++i)
        body += "Move r0 = v0\n";
    for (const uint32_t calls : {kMostCalls, kMostCalls + 1}) {
        std::string text;
        for (uint32_t i = 0; i < calls; ++i)
            text += "InterfaceCall cb3[2].x, 0 #" + std::to_string(i) + "\n";
        ILShader shader((text + "Return\n" + body + "InterfaceBodyReturn").c_str());
        SShaderILState& state = shader;
        constexpr uint32_t kTable = 0, kBody = 5;
        EXPECT_TRUE(state.DeclareFunctionTable(kTable, 1, &kBody));
        // All interfaces lead to the same body, but each call has one of its own. Places that use
        // the same interface and method could share one function, as in the test before.
        for (uint32_t i = 0; i < calls; ++i)
            EXPECT_TRUE(state.DeclareInterface(i, 1, 1, 1, &kTable));
        shader.Split();
        EXPECT_EQ(BuildCallGraph(state), ErrorCode::Success);
        // Each call needs a copy of the body: kMostCalls copies still fit into
        // kMostCopiedInstructions, one more doesn't.
        EXPECT_EQ(SimplifyInterfaceCalls(state),
                  calls == kMostCalls ? ErrorCode::Success : ErrorCode::Failure);
    }
}

// Functions call the next one, the first of each 32 even twice, through interfaces of their own.
TEST(InterfaceCalls, CountCopiesWithinCopies)
{
    // Copies multiply along the chain: 16 functions give 2^15 copies of the last one, 32 give
    // 2^31. Of 48 functions, #0 to #11 and #32 to #43 call twice. The main program enters at #0
    // and #16, so each call lies within 32 steps of it with only 12 doublings on the way, but from
    // #0 to #47 there are 24.
    constexpr struct
    {
        const char* name;
        uint32_t functions, callTwice;
        uint32_t last; // function that the last interface leads to
        // The first body then calls itself through the last interface, and the main program has
        // only its call of #0. In this case 32 functions double, which makes 2^32 copies, a number
        // that would wrap to 0 in 32 bits.
        bool isCalledByFirst;
        bool isAccepted;
    } kCases[] = {
        {"few", 16, 16, 15, false, true},
        {"many", 32, 32, 31, false, false},
        {"by ways longer than calls may lead, where each call is on a short one", 48, 12, 16, false, false},
        {"in functions that only one calls which comes back to itself", 33, 32, 0, true, false},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.name);
        const uint32_t last = 2 * test.functions - 1;
        // The Move keeps the call from standing last in a body, from where it could move into the
        // caller.
        const std::string lastCall =
            "InterfaceCall cb3[2].x, 0 #" + std::to_string(last) + "\nMove r0 = v0\n";
        std::string text =
            "InterfaceCall cb3[2].x, 0 #0\n" + (test.isCalledByFirst ? "" : lastCall) + "Return\n";
        for (uint32_t i = 0; i < test.functions; ++i) {
            text += "InterfaceBodyLabel #" + std::to_string(i) + "\n";
            const uint32_t calls = i + 1 == test.functions ? 0 : i % 32 < test.callTwice ? 2 : 1;
            for (uint32_t next = 2 * i + 1; next < 2 * i + 1 + calls; ++next)
                text += "InterfaceCall cb3[2].x, 0 #" + std::to_string(next) + "\nMove r0 = v0\n";
            text += (i == 0 && test.isCalledByFirst ? lastCall : "") + "InterfaceBodyReturn\n";
        }
        ILShader shader(text.c_str());
        SShaderILState& state = shader;
        for (uint32_t i = 0; i < test.functions; ++i)
            EXPECT_TRUE(state.DeclareFunctionTable(i, 1, &i));
        for (uint32_t i = 0; i <= last; ++i) {
            // Function i calls through the interfaces 2i + 1 and 2i + 2, and both lead to function
            // i + 1: for i = 3 these are 7 and 8, and both give table 4. Interface 0 gives table
            // 0, and the last one goes where the case says.
            const uint32_t table = i == last ? test.last : (i + 1) / 2;
            EXPECT_TRUE(state.DeclareInterface(i, 1, 1, 1, &table));
        }
        shader.Split();
        EXPECT_EQ(BuildCallGraph(state), ErrorCode::Success);
        EXPECT_EQ(SimplifyInterfaceCalls(state), test.isAccepted ? ErrorCode::Success : ErrorCode::Failure);
    }
}

} // namespace
} // namespace OXA
