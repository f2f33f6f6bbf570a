// Long programs take their time, but no more than their length explains. The processor's time of this thread
// counts, so that other work on the machine does not matter, and the limit is generous.
#include "shared/il_text.h"
#include "shared/vertex_compile.h"

#include <algorithm>
#include <ctime>

namespace OXA {
namespace {

double ProcessorSeconds()
{
    timespec now = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

double SecondsToCompile(const std::string& text)
{
    double least = 1e9;
    for (uint32_t run = 0; run < 3; ++run) {
        TestTools::VertexCompile compile(RenderCoreFamily::FamA);
        compile.shader->DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
        compile.shader->DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
        for (uint32_t reg = 0; reg < 8; ++reg)
            compile.shader->program->temporaries->Declare(reg);
        TestTools::ParseIL(text, *compile.shader->program->mainProgram);
        const double start = ProcessorSeconds();
        EXPECT_EQ(compile.Compile(), ErrorCode::Success);
        least = std::min(least, ProcessorSeconds() - start);
    }
    return least;
}

std::string Temporary(uint32_t number) { return "r" + std::to_string(number % 8); }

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

std::string NestedBranches(uint32_t depth)
{
    std::string text = "Move r0 = v0\nMove r1 = v0\n";
    for (uint32_t i = 0; i < depth; ++i)
        text += "If.NonZero r1.x\nAddFloat r0 = r0, r1\n";
    for (uint32_t i = 0; i < depth; ++i)
        text += "EndIf\n";
    return text + "Move o0 = r0\n";
}

TEST(CompileTime, FollowsTheLengthOfThePrograms)
{
    struct Case
    {
        const char* what;
        std::string (*write)(uint32_t length);
        uint32_t length;
    };
    for (const Case& c : {Case{"calls", CallChain, 25}, Case{"loops and branches", LoopsAndBranches, 40},
                          Case{"nested branches", NestedBranches, 100}}) {
        const double once = SecondsToCompile(c.write(c.length));
        const double tenTimes = SecondsToCompile(c.write(10 * c.length));
        EXPECT_LT(tenTimes, 80 * once) << c.what;
    }
}

// Following every path through the calls would take days.
TEST(CompileTime, HasABoundWhereCallsMultiply) { EXPECT_LT(SecondsToCompile(CallTree(36)), 60); }

} // namespace
} // namespace OXA
