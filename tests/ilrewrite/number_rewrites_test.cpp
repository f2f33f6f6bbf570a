// Numbers of 64, 16 and 8 bits, and pointers to constants.
#include "ilrewrite/rewrites.h"
#include "shared/il_interpreter.h"
#include "shared/il_shader.h"

#include <bit>
#include <cmath>
#include <limits>
#include <random>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using TestTools::ILShader;
using TestTools::Lines;

ILInterpreter::Vector Words(double first, double second)
{
    const auto a = std::bit_cast<uint64_t>(first), b = std::bit_cast<uint64_t>(second);
    return {static_cast<uint32_t>(a), static_cast<uint32_t>(a >> 32), static_cast<uint32_t>(b),
            static_cast<uint32_t>(b >> 32)};
}

// r0 of a program that gets it from r1.
ILInterpreter::Vector Evaluate(SShaderILState& program, const ILInterpreter::Vector& input)
{
    ILInterpreter interpreter(program);
    interpreter.registers[{ILRegister::Temporary, 1}] = input;
    interpreter.Run();
    return interpreter.registers[{ILRegister::Temporary, 0}];
}

TEST(WideOperations, AreExact)
{
    struct Case
    {
        const char* operation;
        double (*meaning)(double);
    };
    constexpr double kInfinite = std::numeric_limits<double>::infinity();
    std::mt19937_64 random(3);
    const double special[] = {
        0,    -0.0, 0.5,  -0.5,      1.5,    2.5,        -2.5,        0x1p-1074,           -0x1p-1060,
        1e-9, -1,   1e18, kInfinite, -1e300, 0x1p52 + 1, -0x1p52 - 1, 0x1.fffffffffffffp51};
    for (const Case& c : {
             Case{"RoundTowardZeroDouble", [](double a) { return std::trunc(a); }},
             {"RoundDownDouble", [](double a) { return std::floor(a); }},
             {"RoundUpDouble", [](double a) { return std::ceil(a); }},
             {"RoundNearestEvenDouble", [](double a) { return std::nearbyint(a); }},
             {"FractionDouble", [](double a) { return a - std::floor(a); }},
             {"SignDouble", [](double a) { return a > 0   ? 1.0
                                                  : a < 0 ? -1.0
                                                          : 0.0; }},
             {"SquareRootDouble", [](double a) { return std::sqrt(a); }},
             {"ReciprocalSquareRootDouble", [](double a) { return 1 / std::sqrt(a); }},
         }) {
        ILShader shader(std::string(c.operation) + " r0 = r1.zwxy");
        EXPECT_EQ(ExpandDoubles(shader.Split(), false), ErrorCode::Success);
        for (uint32_t i = 0; i < 400; ++i) {
            const auto pick = [&] {
                return i < 2 * std::size(special)
                           ? special[i / 2]
                           : std::ldexp(static_cast<double>(static_cast<int64_t>(random())),
                                        static_cast<int>(random() % 80) - 75);
            };
            const double a = pick(), b = pick();
            const ILInterpreter::Vector result = Evaluate(shader, Words(a, b));
            const ILInterpreter::Vector expected = Words(c.meaning(b), c.meaning(a));
            const auto isNumber = [](double value) { return !std::isnan(value); };
            if (isNumber(c.meaning(a)) && isNumber(c.meaning(b))) {
                ASSERT_EQ(result, expected) << c.operation << " " << a << " " << b;
            }
        }
    }

    // The operands of a clamp keep their signs; the result saturates, and only where the predicate holds.
    ILShader shader(R"(CompareInt.Equal p0 = 0, 1
                       ClampDouble r0 = -r1, (0, 0, 0, 0), (0, 1072693248, 0, 1072693248)
                       FractionDouble sat r0.zw = r1.zwxy
                       (p0.x) SignDouble r0 = r1)");
    EXPECT_EQ(ExpandDoubles(shader.Split(), false), ErrorCode::Success);
    EXPECT_EQ(Evaluate(shader, Words(-0.25, 7)), Words(0.25, 0.75));
}

TEST(NarrowIntegers, KeepTheWidthOfTheirType)
{
    struct Case
    {
        const char* operation;
        int32_t expected;
    };
    for (const Case& c : {
             Case{"AddInt8 r0.x = 100, 100", -56},
             {"AddUInt8 r0.x = 200, 100", 44},
             {"SubtractUInt16 r0.x = 1, 2", 65535},
             {"MultiplyInt16 r0.x = 300, 300", 24464},
             {"MultiplyAddUInt16 r0.x = 300, 300, 5", 24469},
             {"DivideInt8 r0.x, r2.x = -128, -1", -128},
             {"DivideInt16 r2.x, r0.x = -7, 2", -1},
             {"MaximumInt8 r0.x = -3, 2", 2},
             {"NegateInt8 r0.x = -128", -128},
             {"LeadingZeroCount8 r0.x = 1", 7},
             {"LeadingZeroCount16 r0.x = -1", 0},
             {"TrailingZeroCount8 r0.x = 0", 8},
             {"BitCount8 r0.x = -1", 8},
             {"FloatToInt8 r0.x = 300.0", 127},
             {"FloatToUInt8 r0.x = 300.0", 255},
             {"FloatToInt16 r0.x = -40000.0", -32768},
             {"IntToInt8 r0.x = 511", -1},
             {"Int8ToUInt16 r0.x = -1", 65535},
             {"UInt8ToInt r0.x = 200", 200},
             {"CompareInt8.Less r0.x = -1, 0", -1},
             // Bits above don't count.
             {"Int8ToInt r0.x = 255", -1},
             {"UInt8ToFloat r0.x = -1", std::bit_cast<int32_t>(255.0f)},
             {"Move r1.x = 65535\nMaximumInt16 r0.x = -r1.x, 0", 1},
             {"Move r1.x = 511\nDivideUInt8 r0.x, r2.x = r1.x, 3", 85},
             {"Move r1.y = 384\nCompareInt8.Less r0.x = r1.y, -127", -1},
             // The first result replaces what chooses the place of the second.
             {"Move r1.x = 1\nDivideInt8 r1.x, x0[r1.x].x = 23, 6\nMove r0.x = x0[1]", 5},
             {"Move x0[2] = 1\nDivideUInt16 x0[2].x, x0[x0[2].x].x = 23, 6\nMove r0.x = x0[1]", 5},
         }) {
        ILShader shader(c.operation);
        EXPECT_EQ(LowerNarrowIntegers(shader.Split()), ErrorCode::Success);
        EXPECT_EQ(static_cast<int32_t>(Evaluate(shader, {})[0]), c.expected) << c.operation;
    }
}

// The client may leave anything above them.
TEST(ShortIntegers, HaveTheirSizeWhereTheClientWroteThem)
{
    for (const ILRegister kind : {ILRegister::Constant, ILRegister::Input, ILRegister::ConstantBuffer}) {
        const std::string from = kind == ILRegister::Constant ? "c1"
                                 : kind == ILRegister::Input  ? "v1"
                                                              : "cb1[0]";
        const std::pair<std::string, uint32_t> cases[] = {
            {"MaximumInt r0 = half " + from + ", -9", static_cast<uint32_t>(-3)},
            {"MaximumUInt r0 = half " + from + ", 9", 65533},
            {"MoveInt r0 = byte " + from, static_cast<uint32_t>(-3)},
            {"Move r0 = 1\nSwitch half " + from + ".x\nCase -3\nMove r0 = 2\nEndSwitch", 2}};
        for (const auto& [text, expected] : cases) {
            ILShader shader(text);
            SShaderILState& program = shader.Split();
            EXPECT_EQ(FitShortIntegers(program), ErrorCode::Success);
            EXPECT_EQ(ReadShortIntegers(program), ErrorCode::Success);
            ILInterpreter interpreter(shader);
            interpreter.registers[{kind, 1}].fill(0x5FFFD);
            interpreter.Run();
            const ILInterpreter::Vector result = interpreter.registers[{ILRegister::Temporary, 0}];
            EXPECT_EQ(result, (ILInterpreter::Vector{expected, expected, expected, expected})) << text;
        }
    }
}

// A float is whole already: only the way into 16 bits has the mode of the program's move.
TEST(Halves, AreRoundedOnce)
{
    ILShader shader(R"(MoveFloatTowardZero half r1.x = r0.x
                       IntToFloatTowardZero half r2.x = r0.y
                       AddFloat half r1.x = half r1.x, half r2.x
                       StoreElement u0.x = r0.xy, half r1.x, 0)");
    EXPECT_EQ(ConvertHalfAccesses(shader.Split()), ErrorCode::Success);
    EXPECT_EQ(shader.Text(), Lines(R"(MoveFloat r1.x = r0.x
                                      FloatToHalfTowardZero r1.x = r1
                                      HalfToFloat r1.x = r1
                                      IntToFloatTowardZero r2.x = r0.y
                                      FloatToHalfTowardZero r2.x = r2
                                      HalfToFloat r2.x = r2
                                      AddFloat half r1.x = half r1.x, half r2.x
                                      FloatToHalf r11.x = r1
                                      StoreElement u0.x = r0.xy, half r11.x, 0)"));
}

TEST(ConstantPointers, BecomeReadsOfTheBuffer)
{
    struct Case
    {
        const char* name;
        const char* before;
        const char* after;
    };
    for (const Case& c : {
             Case{"the beginning", R"(
                 AddressOf r1 = cb2
                 LoadElement r0 = r1.xy, cb2, 4)",
                  R"(AddressOf r1 = cb2
                     Move r0 = cb2[0])"},
             {"across rows", R"(
                 AddressOf r1 = cb2
                 Move r2.xy = (20, 0, 0, 0)
                 AddInt64 r3.xy = r1.xy, r2.xy
                 LoadElement r0.xyzw = r3.xy, cb2, 4)",
              R"(AddressOf r1 = cb2
                 Move r2.xy = (20, 0, 0, 0)
                 AddInt64 r3.xy = r1.xy, r2.xy
                 Move r0.xyz = cb2[1].yzwx
                 Move r0.w = cb2[2].x)"},
             {"the pointer moves in a loop", R"(
                 AddressOf r1 = cb2
                 Loop
                     LoadElement r0 = r1.xy, cb2, 4
                     AddInt r1.x = r1.x, 16
                     BreakConditional.Zero r0.x
                 EndLoop)",
              R"(AddressOf r1 = cb2
                 Loop
                 LoadElement r0 = r1.xy, cb2, 4
                 AddInt r1.x = r1.x, 16
                 BreakConditional.Zero r0.x
                 EndLoop)"},
             {"between elements", R"(
                 AddressOf r1 = cb2
                 AddInt r1.x = r1.x, 6
                 LoadElement r0 = r1.xy, cb2, 4)",
              R"(AddressOf r1 = cb2
                 AddInt r1.x = r1.x, 6
                 LoadElement r0 = r1.xy, cb2, 4)"},
         }) {
        SCOPED_TRACE(c.name);
        ILShader shader(c.before, {.stage = SHADER_TYPE::Compute, .client = COMPILER_CLIENT_TYPE::OpenCL});
        EXPECT_EQ(FoldConstantPointers(shader.Split()), ErrorCode::Success);
        EXPECT_EQ(shader.Text(), Lines(c.after));
    }
}

TEST(ConstantLoads, BecomeReadsOfTheBuffer)
{
    ILShader shader(R"(
        LoadRaw r0 = 32, cb1
        Move r1.x = 20
        LoadRaw r0.xyw = r1.x, cb1.yxzw
        LoadRaw r0 = 6, cb1
        LoadRaw r0 = v0.x, cb1
        LoadRaw r0 = 32, u1)");
    EXPECT_EQ(FoldConstantLoads(shader.Split()), ErrorCode::Success);
    EXPECT_EQ(shader.Text(), Lines(R"(
        Move r0 = cb1[2]
        Move r1.x = 20
        Move r0.xy = cb1[1].zyxx
        Move r0.w = cb1[2].x
        LoadRaw r0 = 6, cb1
        LoadRaw r0 = v0.x, cb1
        LoadRaw r0 = 32, u1)"));
}

} // namespace
} // namespace OXA
