// Long programs take their time, but no more than their length explains. The processor's time of this thread
// counts, so that other work on the machine hardly matters, and the limit is generous.
#include "ilrewrite/rewrites.h"
#include "shared/il_shader.h"
#include "shared/il_text.h"
#include "shared/processor_time.h"
#include "shared/scalar_compile.h"
#include "shared/vertex_compile.h"

#include <algorithm>
#include <memory>

namespace OXA {
namespace {

using TestTools::ProcessorSeconds;

constexpr uint32_t kFew = 8, kMany = 40; // temporaries; the registers have no room for so many
constexpr uint32_t kMost = 600;          // one for each case of a switch

// Only the scalar path has jumps.
std::unique_ptr<TestTools::ProgramCompile> MakeCompile(bool isScalar)
{
    if (isScalar)
        return std::make_unique<TestTools::ScalarCompile>(RenderCoreFamily::FamC,
                                                          COMPILER_CLIENT_TYPE::OpenGL, 8);
    return std::make_unique<TestTools::VertexCompile>(RenderCoreFamily::FamA);
}

double SecondsToCompile(const std::string& text, bool isScalar = false, bool keepsCalls = false)
{
    double least = 1e9;
    for (uint32_t run = 0; run < 3; ++run) {
        const std::unique_ptr<TestTools::ProgramCompile> compile = MakeCompile(isScalar);
        CVertexShader& shader = *compile->shader;
        shader.DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
        shader.DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
        for (uint32_t reg = 0; reg < kMost; ++reg)
            shader.program->temporaries->Declare(reg);
        TestTools::ParseIL(text, *shader.program->mainProgram);
        EXPECT_TRUE(Ok(
            shader.SetCompileControl(static_cast<uint32_t>(CompileControl::InlineFunctions), !keepsCalls)));
        const double start = ProcessorSeconds();
        EXPECT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
        least = std::min(least, ProcessorSeconds() - start);
    }
    return least;
}

std::string Temporary(uint32_t number, uint32_t count = kFew) { return "r" + std::to_string(number % count); }

// Each function calls the next one.
std::string CallChain(uint32_t functions)
{
    std::string text = "Move r0 = v0\nCall #0\nMove o0 = r0\nReturn\n";
    for (uint32_t i = 0; i < functions; ++i) {
        text += "Label #" + std::to_string(i) + "\nAddFloat " + Temporary(i) + " = r0, " + Temporary(i + 1) +
                "\n";
        if (i + 1 < functions)
            text += "Call #" + std::to_string(i + 1) + "\n";
        text += "Return\n";
    }
    return text;
}

// Each function calls the next one twice.
std::string CallTree(uint32_t functions)
{
    std::string text = "Move r0 = v0\nCall #0\nMove o0 = r0\nReturn\n";
    for (uint32_t i = 0; i < functions; ++i) {
        const std::string call = i + 1 < functions ? "Call #" + std::to_string(i + 1) + "\n" : "";
        text += "Label #" + std::to_string(i) + "\nAddFloat " + Temporary(i) + " = r0, " + Temporary(i + 1) +
                "\n" + call + call + "Return\n";
    }
    return text;
}

// Each function changes some of many values, and keeps the others.
std::string CallsWithManyValues(uint32_t functions)
{
    std::string text, called;
    for (uint32_t i = 0; i < kMany; ++i)
        text += "Move " + Temporary(i, kMany) + " = v0\n";
    for (uint32_t i = 0; i < functions; ++i) {
        text += "Call #" + std::to_string(i) + "\n";
        called += "Return\nLabel #" + std::to_string(i) + "\n";
        for (uint32_t k = i; k < i + 20; ++k)
            called += "MultiplyAddFloat " + Temporary(k, kMany) + " = " + Temporary(3 * k + 1, kMany) + ", " +
                      Temporary(5 * k + i, kMany) + ", " + Temporary(k, kMany) + "\n";
    }
    for (uint32_t i = 1; i < kMany; ++i)
        text += "AddFloat r0 = r0, " + Temporary(i, kMany) + "\n";
    return text + "Move o0 = r0\n" + called + "Return\n";
}

// All of them carry all values on.
std::string LoopsAndBranches(uint32_t pairs)
{
    std::string text;
    for (uint32_t i = 0; i < 8; ++i)
        text += "Move " + Temporary(i) + " = v0\n";
    for (uint32_t i = 0; i < pairs; ++i) {
        const std::string a = Temporary(i), b = Temporary(i + 3);
        text += "Loop\nAddFloat " + a + " = " + a + ", " + b + "\nBreakConditional.NonZero " + a +
                ".x\nEndLoop\n";
        text += "If.NonZero " + b + ".x\nMultiplyFloat " + b + " = " + a + ", " + b + "\nEndIf\n";
    }
    for (uint32_t i = 1; i < 8; ++i)
        text += "AddFloat r0 = r0, " + Temporary(i) + "\n";
    return text + "Move o0 = r0\n";
}

// A construct within itself.
std::string Nested(uint32_t depth, const char* begin, const char* end, const char* result = "r0")
{
    std::string text = "Move r0 = v0\nMove r1 = v0\n";
    for (uint32_t i = 0; i < depth; ++i)
        text += begin;
    for (uint32_t i = 0; i < depth; ++i)
        text += end;
    return text + "Move o0 = " + result + "\n";
}

std::string NestedBranches(uint32_t depth)
{
    return Nested(depth, "If.NonZero r1.x\nAddFloat r0 = r0, r1\n", "EndIf\n");
}

std::string NestedRepeatLoops(uint32_t depth)
{
    return Nested(depth, "RepeatLoop\nAddInt r0.x = r0, r1\nContinueConditional.Zero r0.x\n",
                  "AddInt r0.x = r0, 3\nEndRepeatLoop.NonZero r0.x\n");
}

std::string NestedSwitches(uint32_t depth)
{
    return Nested(
        depth,
        "Loop\nSwitch r0.x\nCase 1\nAddInt r0.x = r0, r1\nBreak\nDefault\nAddInt r1.x = r1, r0\nBreak\n"
        "EndSwitch\n",
        "AddInt r0.x = r0, 3\nBreakConditional.NonZero r0.x\nEndLoop\n", "r1");
}

std::string WithLabel(const char* operation, uint32_t number)
{
    return operation + (" #" + std::to_string(number)) + "\n";
}

// One place counts down to find its part, and all parts jump back there. Channels that go to a later one wait
// at its label while others run through those before it.
std::string JumpsToParts(uint32_t parts)
{
    std::string text = "Move r0 = v0\nMove r1 = v0\n" + WithLabel("JumpTarget", 0);
    for (uint32_t i = 1; i <= parts; ++i)
        text += "AddInt r0.x = r0.x, -1\n" + WithLabel("JumpConditional.Zero r0.x", i);
    text += WithLabel("Jump", parts + 1);
    for (uint32_t i = 1; i <= parts; ++i)
        text += WithLabel("JumpTarget", i) + "MultiplyFloat r0 = r0, r1\n" + WithLabel("Jump", 0);
    return text + WithLabel("JumpTarget", parts + 1) + "Move o0 = r0\n";
}

// Channels that jump wait with all their values for those that go on.
std::string JumpsToTheStart(uint32_t jumps)
{
    std::string text;
    for (uint32_t i = 0; i < 8; ++i)
        text += "Move " + Temporary(i) + " = v0\n";
    text += WithLabel("JumpTarget", 0);
    for (uint32_t i = 0; i < jumps; ++i) {
        for (uint32_t k = 5 * i; k < 5 * i + 5; ++k)
            text += "AddFloat " + Temporary(k) + " = " + Temporary(k + 5) + ", " + Temporary(k + 7) + "\n";
        text += WithLabel(("JumpConditional.Zero " + Temporary(i) + ".x").c_str(), 0);
    }
    return text + "Move o0 = r0\n";
}

// Each case has a variable of its own, which the others leave unset, or as it was.
template <bool areSet>
std::string SwitchWithVariables(uint32_t cases)
{
    std::string text = "Move r0 = v0\n", cased, sum;
    for (uint32_t i = 1; i < cases; ++i) {
        const std::string variable = Temporary(i, kMost) + ".x";
        if (areSet)
            text += "Move " + variable + " = v0.y\n";
        cased += "Case " + std::to_string(i) + "\nAddFloat " + variable + " = v0.x, v0.y\nBreak\n";
        sum += "AddFloat r0.x = r0.x, " + variable + "\n";
    }
    return text + "Switch r0.x\n" + cased + "EndSwitch\n" + sum + "Move o0 = r0\n";
}

TEST(CompileTime, FollowsTheLengthOfThePrograms)
{
    constexpr double kMostGrowth = 80;
    struct Case
    {
        const char* what;
        std::string (*write)(uint32_t length);
        uint32_t length;
        bool isScalar = false, keepsCalls = false;
    };
    for (const Case& c :
         {Case{"calls", CallChain, 25}, Case{"loops and branches", LoopsAndBranches, 40},
          Case{"nested branches", NestedBranches, 100}, Case{"nested switches", NestedSwitches, 50},
          Case{"nested repeat loops", NestedRepeatLoops, 10},
          Case{"jumps to parts", JumpsToParts, 1000, true},
          Case{"jumps to the start", JumpsToTheStart, 1000, true},
          Case{"calls with many values", CallsWithManyValues, 20, true, true},
          Case{"unset variables", SwitchWithVariables<false>, 60},
          Case{"variables with a value", SwitchWithVariables<true>, 60, true}}) {
        // Other work on the machine takes the caches away for seconds.
        double growth = 1e9;
        for (uint32_t attempt = 0; attempt < 4 && growth >= kMostGrowth; ++attempt)
            growth = SecondsToCompile(c.write(10 * c.length), c.isScalar, c.keepsCalls) /
                     SecondsToCompile(c.write(c.length), c.isScalar, c.keepsCalls);
        EXPECT_LT(growth, kMostGrowth) << c.what;
    }
}

// Loops within one another, whose lanes meet within the innermost. Behind the head of each stands where its
// lanes leave it.
std::string NestedJumps(uint32_t loops)
{
    const auto head = [](uint32_t loop) { return 3 * loop; };
    const auto exit = [](uint32_t loop) { return 3 * loop + 1; };
    const auto next = [](uint32_t loop) { return 3 * loop + 2; }; // round
    std::string heads = "Move r0 = v0\n", ends;
    for (uint32_t i = 0; i < loops; ++i) {
        heads += WithLabel("JumpTarget", head(i)) + "AddInt r0.x = r0.x, -1\n" +
                 WithLabel("JumpConditional.NonZero r0.x", head(i + 1)) + WithLabel("JumpTarget", exit(i)) +
                 WithLabel("Jump", i == 0 ? exit(loops) : next(i - 1));
        ends = WithLabel("JumpTarget", next(i)) + WithLabel("Jump", head(i)) + ends;
    }
    return heads + WithLabel("JumpTarget", head(loops)) + "LaneBallot r1.x = r0.x\n" + ends +
           WithLabel("JumpTarget", exit(loops));
}

// All lead to the next round, for which a short integer is read at each.
std::string ContinuesAmongHalves(uint32_t continues)
{
    std::string text = "WhileLoop.NonZero half r0.x\n";
    for (uint32_t i = 0; i < continues; ++i)
        text += "AddInt half r0.x = half r0.x, 65535\nContinueConditional.NonZero r1.x\n";
    return text + "EndWhileLoop\n";
}

TEST(CompileTime, OfSingleRewritesFollowsTheLengthOfPrograms)
{
    constexpr double kMostGrowth = 40;
    struct Case
    {
        const char* what;
        std::string (*write)(uint32_t length);
        ErrorCode (*rewrite)(SShaderILState& program);
        uint32_t length;
    };
    for (const Case& c : {Case{"deep loops that jump", NestedJumps, ConvertConstructsToJumps, 300},
                          Case{"continues among halves", ContinuesAmongHalves, ReadShortIntegers, 2000}}) {
        const auto seconds = [&c](uint32_t length) {
            double least = 1e9;
            for (uint32_t run = 0; run < 3; ++run) {
                TestTools::ILShader shader(c.write(length));
                shader.Split();
                const double start = ProcessorSeconds();
                EXPECT_EQ(c.rewrite(shader), ErrorCode::Success);
                least = std::min(least, ProcessorSeconds() - start);
            }
            return least;
        };
        double growth = 1e9;
        for (uint32_t attempt = 0; attempt < 4 && growth >= kMostGrowth; ++attempt)
            growth = seconds(10 * c.length) / seconds(c.length);
        EXPECT_LT(growth, kMostGrowth) << c.what;
    }
}

// Following every path through the calls would take days.
TEST(CompileTime, HasABoundWhereCallsMultiply) { EXPECT_LT(SecondsToCompile(CallTree(36)), 60); }

} // namespace
} // namespace OXA
