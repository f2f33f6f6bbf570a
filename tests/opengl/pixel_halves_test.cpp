// Random pixel programs whose halves are nearly zero. They stay what they are where the program says so: all
// numbers are small multiples of the least half, so that nothing is ever rounded.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "device/compiler.h"
#include "frontend/pixel_client.h"
#include "il/program.h"
#include "shared/draws.h"
#include "shared/failures.h"
#include "shared/il_interpreter.h"
#include "shared/random_programs.h"
#include "shared/statement_text.h"

namespace OXA::TestTools {
namespace {

constexpr uint32_t kInputs = 3, kTinyConstants = 3, kFactors = 3, kLimit = 4, kTemporaries = 4, kLane = 9,
                   kFirstCounter = 10, kMostDepth = 2;
constexpr float kLeast = 0x1p-24f;

class TinyHalves : private Draws
{
public:
    using Draws::Draws;

    std::vector<StatementText> Make()
    {
        std::vector<StatementText> program;
        for (uint32_t reg = 0; reg < kTemporaries; ++reg)
            program.push_back({"Move half r" + std::to_string(reg) + " = " + Arriving()});
        const std::vector<StatementText> block = Block(0);
        program.insert(program.end(), block.begin(), block.end());
        return program;
    }

private:
    std::string Swizzle()
    {
        std::string swizzle = ".";
        for (uint32_t i = 0; i < 4; ++i)
            swizzle += "xyzw"[Below(4)];
        return swizzle;
    }
    std::string Arriving()
    {
        const std::string value =
            Chance() ? "v" + std::to_string(Below(kInputs)) : "c" + std::to_string(Below(kTinyConstants));
        return (Chance(4) ? "" : "half ") + value + Swizzle();
    }
    std::string Value()
    {
        return Chance() ? Arriving() : "half r" + std::to_string(Below(kTemporaries)) + Swizzle();
    }

    std::vector<StatementText> Block(uint32_t depth)
    {
        std::vector<StatementText> block;
        for (uint32_t count = 1 + Below(6); count > 0; --count) {
            if (depth == kMostDepth || !Chance(4)) {
                block.push_back(Operation());
                continue;
            }
            const std::string counter = "r" + std::to_string(kFirstCounter + depth);
            if (Chance())
                block.push_back({"And " + counter + ".x = r9.x, " + std::to_string(1 + Below(7)) +
                                     "\nIf.NonZero " + counter + ".x",
                                 Block(depth + 1), "Else", Block(depth + 1), "EndIf"});
            else
                block.push_back({"And " + counter + ".x = r9.x, 3\nLoop\nBreakConditional.Zero " + counter +
                                     ".x\nAddInt " + counter + ".x = " + counter + ".x, -1",
                                 Block(depth + 1),
                                 "",
                                 {},
                                 "EndLoop"});
        }
        return block;
    }

    // Sums stay below 2,048 times the least half, of which 11 bits hold any.
    StatementText Operation()
    {
        const std::string result = "half r" + std::to_string(Below(kTemporaries)),
                          factors = ", c" + std::to_string(kFactors) + Swizzle();
        const std::string operations[] = {
            "AddFloat " + result + " = " + Value() + ", " + Value(),
            "MaximumFloat " + result + " = " + Value() + ", " + Value(),
            "MultiplyFloat " + result + " = " + Value() + factors,
            "MultiplyAddFloat " + result + " = " + Value() + factors + ", " + Value(),
        };
        return {operations[Below(std::size(operations))] + "\nMinimumFloat " + result + " = " + result +
                ", c" + std::to_string(kLimit)};
    }
};

void ExpectTinyHalves(const std::vector<StatementText>& program, RenderCoreFamily family,
                      OPTIMIZER_LEVEL level)
{
    PixelClient client(family);
    static_cast<CShaderCompiler*>(client.compiler)->hardware.executionUnits = 5;
    client.flushesTinyHalves = true; // until the program says otherwise
    client.program->DeclareFloatDenormMode(OXA_FLOAT_PRECISION::Partial, OXA_FLOAT_DENORM_MODE::Keep);
    client.program->DeclareOutput(0, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
    for (uint32_t input = 0; input < kInputs; ++input) {
        client.DeclareInput(input, SHADER_USAGE::TextureCoordinate, SHADER_INTERPOLATION_MODE::Linear);
        for (uint32_t c = 0; c < 4; ++c)
            client.inputs[input][c] = {.constant = kLeast * static_cast<float>(1 + 4 * input + c)};
    }
    for (uint32_t i = 0; i < kTinyConstants; ++i)
        for (uint32_t c = 0; c < 4; ++c)
            client.constants[i][c] = kLeast * static_cast<float>(3 + 5 * i + c);
    client.constants[kFactors] = {1, 2, 3, 4};
    client.constants[kLimit].fill(200 * kLeast);
    for (uint32_t reg = 0; reg < kFirstCounter + kMostDepth; ++reg)
        client.program->DeclareTemporaryRegister(reg);
    for (uint32_t i = 0; i <= kLimit; ++i)
        client.program->DeclareConstantRegister(i);

    std::string text;
    for (uint32_t reg = 0; reg < kTemporaries; ++reg) // which a smaller program may have lost
        text += "Move half r" + std::to_string(reg) + " = 0\n";
    text += ToText(program) + "MultiplyFloat o0 = half r0, 16777216.0\nEndProgram\n";
    client.Write("LaneIndex r9.x =\n" + text);
    ASSERT_TRUE(client.Compile(nullptr, level));
    const auto list = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    ParseIL(text, *list);
    for (uint32_t kernel = 0; kernel < 3; ++kernel) {
        if (!client.HasKernel(kernel))
            continue;
        for (const PixelWrite& write : client.Run(kernel)) {
            ILInterpreter interpreter(*list);
            interpreter.registers[{ILRegister::Temporary, kLane}] = {write.pixel};
            for (const auto& [reg, value] : client.constants)
                interpreter.registers[{ILRegister::Constant, reg}] =
                    std::bit_cast<ILInterpreter::Vector>(value);
            for (uint32_t input = 0; input < kInputs; ++input)
                interpreter.registers[{ILRegister::Input, input}] =
                    std::bit_cast<ILInterpreter::Vector>(client.InputAt(input, write.pixel));
            interpreter.Run();
            ASSERT_EQ(ColorOf(write), ColorOf(interpreter.registers[{ILRegister::Output, 0}]))
                << "kernel " << kernel << ", pixel " << write.pixel;
        }
    }
}

TEST(OpenGLPixelRandom, HalvesThatAreNearlyZeroStayWhereTheProgramKeepsThem)
{
    ExpectNoFaultsOnFamilies(60, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
        std::vector<StatementText> program = TinyHalves(seed).Make();
        std::string fault;
        const auto fails = [&] {
            const std::string found = FailuresOf([&] { ExpectTinyHalves(program, family, level); });
            fault = found.empty() ? fault : found;
            return !found.empty();
        };
        if (!fails())
            return std::string();
        Shrink(program, fails);
        return ToText(program) + fault;
    });
}

} // namespace
} // namespace OXA::TestTools
