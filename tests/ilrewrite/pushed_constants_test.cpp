// Constants that reach kernels in registers: programs read from those what stands in their buffers.
#include "ilrewrite/rewrites.h"
#include "shared/il_interpreter.h"
#include "shared/il_shader.h"
#include "shared/random_programs.h"

#include <random>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using TestTools::ILShader;
using TestTools::Seeds;

// WriteProgram keeps all its reads below these numbers. Whoever lowers kRows must look at the
// relative rows there, which go up to 10.
constexpr uint32_t kBuffers = 3, kRows = 12;

// Each component gets a number of its own and none gets 0, so that reading the wrong one shows in
// the sums. Buffer 2, row 11, component 3 holds 2000 + 110 + 3 + 1 = 2114.
uint32_t ValueOf(const SBufferComponent& from)
{
    return 1000 * from.buffer + 10 * from.row + from.component + 1;
}

// With what the driver puts into buffers.
std::string Interpret(SShaderILState& program)
{
    ILInterpreter interpreter(program);
    for (uint32_t buffer = 0; buffer < kBuffers; ++buffer)
        for (uint32_t row = 0; row < kRows; ++row)
            for (uint32_t c = 0; c < kChannelCount; ++c)
                interpreter.registers[{ILRegister::ConstantBuffer, buffer, row}][c] =
                    ValueOf({buffer, row, c});
    return interpreter.Run();
}

// Writes sums of constants to memory, some of them within nested Ifs. Each sum has its own 16
// bytes, so no store hides an earlier one.
std::string WriteProgram(std::mt19937& random)
{
    const auto below = [&random](uint32_t limit) { return static_cast<uint32_t>(random() >> 3) % limit; };
    const auto source = [&] {
        const char* const swizzles[] = {"", ".x", ".y", ".w", ".wzyx", ".xyxy", ".zzww", ".yzwx"};
        std::string row = std::to_string(below(kRows));
        // Such a row is known only at run time. r1.x is at most 7 by the And below and at most 3
        // is added, so it stays within the buffer's 12 rows.
        if (below(8) == 0)
            row = "r1.x+" + std::to_string(below(4));
        return "cb" + std::to_string(below(kBuffers)) + "[" + row + "]" +
               swizzles[below(std::size(swizzles))];
    };
    std::string text = "And r1.x = v0, 7\n";
    uint32_t ifs = 0;
    for (uint32_t i = 0, count = 2 + below(30); i < count; ++i) {
        text += "AddInt r0 = " + source() + ", " + (below(2) ? "-" : "") + source() + "\n";
        text += "StoreRaw u1 = " + std::to_string(16 * i) + ", r0\n";
        // 0 opens an If and 1 closes one if there is any. The other four leave the nesting as it
        // is, and what is still open gets closed after the loop.
        const uint32_t kind = below(6);
        if (kind == 0) {
            text += "If.NonZero " + source() + "\n";
            ++ifs;
        } else if (kind == 1 && ifs != 0) {
            text += "EndIf\n";
            --ifs;
        }
    }
    // The last test takes ifs past 0, where it wraps around, so it can't be used behind this loop.
    while (ifs-- != 0)
        text += "EndIf\n";
    return text;
}

TEST(PushedConstants, HoldWhatProgramsRead)
{
    uint32_t highest = 0;
    for (const uint32_t seed : Seeds(300)) {
        std::mt19937 random(seed);
        const std::string text = WriteProgram(random);
        ILShader shader(text);
        SShaderILState& program = shader.Program();
        // For a third of the seeds the client has declared registers of its own, so pushing has to
        // work around them.
        if (seed % 3 == 0)
            program.constantRegisters->Declare(random() % 90);
        for (uint32_t buffer = 0; buffer < kBuffers; ++buffer)
            program.constantBuffers->Declare(buffer); // whether or not the program reads it
        const std::string before = Interpret(program);
        shader.Split();
        // Draws tight and wide limits alike, also none at all for registers. Seed 5 gets 62 as its
        // last register and 6 rows, which is fewer than the buffers have.
        const SPushLimits limits{.registers = static_cast<uint32_t>(random() % 40),
                                 .lastRegister = seed % 2 ? 62u : 95u,
                                 .rows = seed % 5 ? 256u : 6u};
        ASSERT_EQ(PushConstants(program, limits), ErrorCode::Success);
        ASSERT_EQ(Interpret(program), before) << "seed " << seed << "\n"
                                              << text << "---- became\n"
                                              << shader.Text();

        const uint32_t registers = program.pushedConstants.Registers().Size();
        // Registers count from 0, so a last register of 62 allows a size of 63.
        EXPECT_LE(registers, limits.lastRegister + 1);
        highest = std::max(highest, registers);
        // A buffer must stay declared exactly as long as the text still reads from it.
        for (uint32_t buffer = 0; buffer < kBuffers; ++buffer)
            EXPECT_EQ(program.constantBuffers->IsDeclared(buffer),
                      shader.Text().find("cb" + std::to_string(buffer)) != std::string::npos);
    }
    // Seeds with 62 as their last register reach 63 at most, so this shows that the wider limit
    // was used too.
    EXPECT_GT(highest, 63u);
}

// There is room for two rows.
TEST(PushedConstants, AreThoseThatAreReadMostOften)
{
    // cb0[1] competes with two rows that are read once each outside. A read in a loop weighs more
    // than those and wins a place, while one that is under a condition weighs less and loses.
    constexpr struct
    {
        const char *begin, *end;
        bool isPushed;
    } kCases[] = {{"Loop", "BreakConditional.Zero r0.x\nEndLoop", true},
                  {"If.NonZero r0.x", "EndIf", false},
                  {"Switch r0.x\nCase 1", "EndSwitch", false}};
    for (const auto& [begin, end, isPushed] : kCases) {
        ILShader shader(std::string(begin) + "\nMove r1 = cb0[1]\n" + end +
                        "\nMove r2 = cb0[2]\nMove r3 = cb0[3]");
        // Switches are lowered first, so the read in Case 1 is judged in the form that the
        // lowering gives it.
        ASSERT_EQ(LowerSwitches(shader.Split()), ErrorCode::Success);
        ASSERT_EQ(PushConstants(shader.Program(), {.registers = 2, .lastRegister = 95, .rows = 256}),
                  ErrorCode::Success);
        EXPECT_EQ(shader.Text().find("cb0[1]") == std::string::npos, isPushed) << shader.Text();
    }
}

} // namespace
} // namespace OXA
