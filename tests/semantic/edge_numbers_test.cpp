// Zeros of both signs, infinities, no numbers, and the limits of integers: programs compute the same from
// them whether compilers know them or kernels find them when they run. Random programs elsewhere know all
// results, and so have only numbers that no operation rounds.
#include "semantic/random_program.h"
#include "semantic/shader_program.h"
#include "shared/random_programs.h"
#include "shared/step_finder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <regex>
#include <set>

namespace OXA {
namespace {

using TestTools::CompileTarget;
using TestTools::ILInterpreter;
using TestTools::Longs;
using TestTools::ProgramGenerator;
using TestTools::ShaderProgram;
using TestTools::StatementText;

constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kFloats[] = {0.0,     -0.0,      1.0,          -1.0,          0.5,          2.0,
                              2.5,     kInfinity, -kInfinity,   NAN,           0x1p-126,     0x1.FFFFFEp127,
                              65504.0, 65536.0,   2147483648.0, -2147483648.0, 4294967296.0, 8388609.0,
                              0x1p127, 1e-20,     1e20,         0x1.FFFFFEp-2, -0x1.0p63,    -1e-20};
constexpr uint32_t kIntegers[] = {0,          1,          2,          8,          16,         24,
                                  31,         32,         33,         63,         64,         0x7F,
                                  0x80,       0xFF,       0x7FFF,     0x8000,     0xFFFF,     0x10000,
                                  0x3F800000, 0x7FFFFFFF, 0x80000000, 0x80000001, 0xFF000000, 0xFFFF0000,
                                  0xFFFFFF80, 0xFFFFFFFE, 0xFFFFFFFF};

ILInterpreter::Vector EdgeNumbers(uint32_t seed, const ILInterpreter::Register& reg, uint32_t value)
{
    std::seed_seq sequence({seed, value, static_cast<uint32_t>(reg.kind), reg.number});
    std::mt19937 random(sequence);
    const auto oneOf = [&](const auto& numbers) { return numbers[random() % std::size(numbers)]; };
    ILInterpreter::Vector values;
    for (uint32_t c = 0; c < 4; ++c) {
        if (reg.number > TestTools::kFirstDouble + 2) // which choose elements
            values[c] = random() % 2;
        else if (reg.number >= TestTools::kFirstInteger && reg.number < TestTools::kFirstDouble)
            values[c] = oneOf(kIntegers);
        else if (reg.number < TestTools::kFirstInteger)
            values[c] = std::bit_cast<uint32_t>(static_cast<float>(oneOf(kFloats)));
        else if (c % 2 == 0)
            std::tie(values[c], values[c + 1]) = [](uint64_t bits) {
                return std::pair(static_cast<uint32_t>(bits), static_cast<uint32_t>(bits >> 32));
            }(std::bit_cast<uint64_t>(oneOf(kFloats)));
    }
    return values;
}

// The program reads its constants from temporaries, into which it puts them first.
ShaderProgram WithConstants(std::string text, uint32_t seed, bool areKnown)
{
    const std::regex constant("\\bc([0-8])\\b");
    std::set<std::string> names;
    for (std::sregex_iterator found(text.begin(), text.end(), constant), end; found != end; ++found)
        names.insert((*found)[1]);
    std::string before;
    for (const std::string& name : names) {
        std::string value = "c" + name;
        if (areKnown) {
            const auto bits = std::bit_cast<std::array<int32_t, 4>>(
                EdgeNumbers(seed, {ILRegister::Constant, static_cast<uint32_t>(std::stoul(name))}, 0));
            value = "(" + std::to_string(bits[0]) + ", " + std::to_string(bits[1]) + ", " +
                    std::to_string(bits[2]) + ", " + std::to_string(bits[3]) + ")";
        }
        before += "MoveUInt r2" + name + " = " + value + "\n";
    }
    text = before + std::regex_replace(text, constant, "r2$1");
    return ShaderProgram(text, [seed](const ILInterpreter::Register& reg, uint32_t value) {
        return EdgeNumbers(seed, reg, value);
    });
}

// Nobody but the hardware knows the results, so that a kernel without any rewrite tells them.
std::string FaultOfProgram(const std::vector<StatementText>& statements, uint32_t seed,
                           const CompileTarget& target)
{
    // OpenCL has all of a program's arithmetic as it is written, others what is marked.
    const std::regex operation("(^|\n)((?:\\([^)]*\\) )?\\w+\\b)(?!\\.precise)(?=[^\n]* = )");
    const std::string text = target.client == COMPILER_CLIENT_TYPE::OpenCL
                                 ? ToText(statements)
                                 : std::regex_replace(ToText(statements), operation, "$1$2.precise");
    ShaderProgram found = WithConstants(text, seed, false);
    CompileTarget plain = target;
    plain.level = OPTIMIZER_LEVEL::None;
    if (std::string fault = found.mistakes + found.Settle(plain); !fault.empty())
        return fault;
    if (std::string fault = found.Fault(target); !fault.empty())
        return fault;
    ShaderProgram known = WithConstants(text, seed, true);
    known.TakeResults(found);
    return known.Fault(target);
}

std::string FaultOfKernels(uint32_t seed, Longs longs)
{
    ProgramGenerator generator(seed, false, longs);
    std::vector<StatementText> statements =
        seed % 4 == 0 ? generator.Program() : generator.Operations(1 + seed % 8);
    // Weights of 0 and 1 choose a value without a look at the other. Functions and arrays leave no registers
    // for the constants.
    if (std::regex_search(ToText(statements), std::regex("Lerp|Label|x\\d\\[")))
        return "";
    uint32_t number = seed;
    for (CompileTarget target : TestTools::kCompileTargets) {
        const bool isScalar = target.channels != 0, isLate = target.family >= RenderCoreFamily::FamC;
        if (target.level == OPTIMIZER_LEVEL::None || ++number % 3 != 0 ||
            (longs != Longs::None && !(isScalar && (isLate || longs == Longs::Sums))))
            continue;
        if (isScalar && seed / 2 % 2 != 0)
            target.client = COMPILER_CLIENT_TYPE::OpenCL;
        else
            target.variant = seed % 2 * (32 * seed + number);
        std::string fault = FaultOfProgram(statements, seed, target);
        if (fault.empty())
            continue;
        Shrink(statements, [&] {
            const std::string smaller = FaultOfProgram(statements, seed, target);
            const bool isSame = smaller.find("instead of") != std::string::npos;
            fault = isSame ? smaller : fault;
            return isSame;
        });
        return fault +
               TestTools::StepsToBlame([&] { return FaultOfProgram(statements, seed, target).empty(); });
    }
    return "";
}

// A comparison that meets no number chooses the other operand, a maximum doesn't.
TEST(EdgeNumbers, AreNoMaximaUnlessRewritesMayIgnoreThem)
{
    for (const char* text :
         {"CompareSelectFloat.Less r0 = r0, r1, r1, r0",
          "CompareFloat.Greater r4.x = r0.x, r1.x\nIf.NonZero r4.x\nMove r1.x = r0.x\nEndIf"})
        for (CompileTarget target : TestTools::kCompileTargets) {
            if (target.channels == 0)
                continue;
            target.client = COMPILER_CLIENT_TYPE::OpenCL;
            const ShaderProgram program(text, [](const ILInterpreter::Register& reg, uint32_t value) {
                constexpr float kNumbers[] = {1, 2, NAN, 4, 5, 6};
                ILInterpreter::Vector values;
                for (uint32_t c = 0; c < 4; ++c)
                    values[c] = std::bit_cast<uint32_t>(kNumbers[(reg.number * 2 + value * 3 + c) % 6]);
                return values;
            });
            EXPECT_EQ(program.Fault(target), "");
        }
}

TEST(EdgeNumbers, AreTheSameWhenCompilersKnowThem)
{
    TestTools::ExpectNoFaults(120, [](uint32_t seed) { return FaultOfKernels(seed, Longs::None); });
}

TEST(EdgeNumbers, AreTheSameWhenCompilersKnowThemAmongLongIntegers)
{
    for (const Longs longs : {Longs::Sums, Longs::All})
        TestTools::ExpectNoFaults(60, [=](uint32_t seed) { return FaultOfKernels(seed, longs); });
}

} // namespace
} // namespace OXA
