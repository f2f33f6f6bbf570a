// Zeros of both signs, infinities, no numbers, and the limits of integers: programs compute the same from
// them whether compilers know them or kernels find them when they run. Random programs elsewhere know all
// results, and so have only numbers that no operation rounds.
#include "ir/values/value_fold.h"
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
// Kept as doubles because registers of doubles take them as they are, while float registers get
// them cast. They include the smallest normal float, the largest finite one, the largest of 16
// bits, and several denormals.
constexpr double kFloats[] = {0.0,      -0.0,      1.0,          -1.0,          0.5,          2.0,
                              2.5,      kInfinity, -kInfinity,   NAN,           0x1p-126,     0x1.FFFFFEp127,
                              65504.0,  65536.0,   2147483648.0, -2147483648.0, 4294967296.0, 8388609.0,
                              0x1p127,  1e-20,     1e20,         0x1.FFFFFEp-2, -0x1.0p63,    -1e-20,
                              0x1p-130, -0x1p-149, 0x1p-149,     -0x1p-127,     0x1p-20,      -0x1.8p-24};
// Of which hardly any operation makes one that 16 bits don't hold.
constexpr double kHalves[] = {0.0, -0.0, 1.0, -1.0, 0.5, -2.0, kInfinity, -kInfinity, NAN};
// Mostly the two sides of a limit: shift counts around 32 and 64, the largest and lowest signed
// values of 8, 16 and 32 bits, and masks of high bits. 0x3F800000 has the bits of the float 1.0.
constexpr uint32_t kIntegers[] = {0,          1,          2,          8,          16,         24,
                                  31,         32,         33,         63,         64,         0x7F,
                                  0x80,       0xFF,       0x7FFF,     0x8000,     0xFFFF,     0x10000,
                                  0x3F800000, 0x7FFFFFFF, 0x80000000, 0x80000001, 0xFF000000, 0xFFFF0000,
                                  0xFFFFFF80, 0xFFFFFFFE, 0xFFFFFFFF};

// Says which numbers the registers get and for which stage the program is made. FaultOfProgram
// sets hasDenormals itself from the target, whatever its caller passed.
struct Form
{
    bool hasHalves = false; // for its floats
    SHADER_TYPE stage = SHADER_TYPE::Vertex;
    bool hasDenormals = true;
};

// Gives the same numbers for the same arguments, with no state in between. WithConstants relies on
// this: it writes a constant's numbers into the text that a kernel would otherwise find when it
// runs.
ILInterpreter::Vector EdgeNumbers(uint32_t seed, const ILInterpreter::Register& reg, uint32_t value,
                                  const Form& form)
{
    // All that tells registers apart goes into the sequence, so that neighbours get unrelated
    // numbers. The engine and the sequence are fixed by the C++ standard, and so are failing seeds
    // on every platform.
    std::seed_seq sequence({seed, value, static_cast<uint32_t>(reg.kind), reg.number});
    std::mt19937 random(sequence);
    const auto oneOf = [&](const auto& numbers) { return numbers[random() % std::size(numbers)]; };
    // Rewrites know what comes of these, and look for the same in all components.
    constexpr float kNeutral[] = {0, 1, -1, 0.5f, -0.0f};
    // The draw comes last, so only constants that hold floats use one up here. About a third of
    // these get a single number in all four components.
    if (reg.kind == ILRegister::Constant && reg.number < TestTools::kFirstInteger && random() % 3 == 0) {
        const uint32_t number = std::bit_cast<uint32_t>(oneOf(kNeutral));
        return {number, number, number, number};
    }
    ILInterpreter::Vector values;
    for (uint32_t c = 0; c < 4; ++c) {
        // The number of a register decides its type, and the order of the tests matters: the
        // highest hold 0 or 1, then come integers and floats, and what remains holds doubles.
        if (reg.number > TestTools::kFirstDouble + 2) // which choose elements
            values[c] = random() % 2;
        else if (reg.number >= TestTools::kFirstInteger && reg.number < TestTools::kFirstDouble)
            values[c] = oneOf(kIntegers);
        else if (reg.number < TestTools::kFirstInteger)
            values[c] = std::bit_cast<uint32_t>(FlushDenormal(
                static_cast<float>(form.hasHalves ? oneOf(kHalves) : oneOf(kFloats)), form.hasDenormals));
        else if (c % 2 == 0)
            std::tie(values[c], values[c + 1]) = [](uint64_t bits) {
                // A double fills two components, low word first, when c is 0 or 2; at 1 and 3
                // nothing is left to do. 1.0 becomes 0 and 0x3FF00000.
                return std::pair(static_cast<uint32_t>(bits), static_cast<uint32_t>(bits >> 32));
            }(std::bit_cast<uint64_t>(oneOf(kFloats)));
    }
    return values;
}

// The program reads its constants from temporaries, into which it puts them first.
ShaderProgram WithConstants(std::string text, uint32_t seed, bool areKnown, const Form& form)
{
    // The word boundaries keep longer names such as c10 out.
    const std::regex constant("\\bc([0-8])\\b");
    // A set, so that a constant read several times is moved only once.
    std::set<std::string> names;
    for (std::sregex_iterator found(text.begin(), text.end(), constant), end; found != end; ++found)
        names.insert((*found)[1]);
    std::string before;
    for (const std::string& name : names) {
        std::string value = "c" + name;
        // Either way the program has the same moves and differs only in their sources: a constant
        // register, or four literals.
        if (areKnown) {
            // The bits are written as signed integers, which MoveUInt copies unchanged. So -0.0
            // appears as -2147483648, and infinities and NaNs need no notation of their own.
            const auto bits = std::bit_cast<std::array<int32_t, 4>>(
                EdgeNumbers(seed, {ILRegister::Constant, static_cast<uint32_t>(std::stoul(name))}, 0, form));
            value = "(" + std::to_string(bits[0]) + ", " + std::to_string(bits[1]) + ", " +
                    std::to_string(bits[2]) + ", " + std::to_string(bits[3]) + ")";
        }
        before += "MoveUInt r2" + name + " = " + value + "\n";
    }
    // c3 becomes r23. Only the old text is replaced, as the moves in front must go on reading c3
    // itself.
    text = before + std::regex_replace(text, constant, "r2$1");
    // Marks the float registers r0 to r2, r20 to r22 and v0 to v2, with the mark in front of sign
    // and bars: -|r1| becomes half -|r1|. A name followed by an index is left alone.
    if (form.hasHalves)
        text = std::regex_replace(text, std::regex("(-?\\|?)\\b((r2?|v)[0-2]\\b)(?!\\[)"), "half $1$2");
    // The lambda copies seed and form, so the program may ask for numbers after this function has
    // returned.
    return ShaderProgram(
        text,
        [=](const ILInterpreter::Register& reg, uint32_t value) {
            return EdgeNumbers(seed, reg, value, form);
        },
        form.stage);
}

// Nobody but the hardware knows the results, so that a kernel without any rewrite tells them.
std::string FaultOfProgram(const std::vector<StatementText>& statements, uint32_t seed,
                           const CompileTarget& target, Form form)
{
    // Where OpenCL lets zeros take their place, a product with 1 may be either.
    form.hasDenormals = target.client != COMPILER_CLIENT_TYPE::OpenCL ||
                        (target.keepsDenormals && target.family >= RenderCoreFamily::FamC);
    // OpenCL has all of a program's arithmetic as it is written, others what is marked.
    const std::regex operation("(^|\n)((?:\\([^)]*\\) )?\\w+\\b)(?!\\.precise)(?=[^\n]* = )");
    // The mark goes behind the operation's name and before its suffixes: CompareFloat.Less r1 =
    // r0, r1 becomes CompareFloat.precise.Less. Lines without an assignment, like If, stay as they
    // are, and so do operations already marked.
    const std::string text = target.client == COMPILER_CLIENT_TYPE::OpenCL
                                 ? ToText(statements)
                                 : std::regex_replace(ToText(statements), operation, "$1$2.precise");
    // Here the constants are still registers. A kernel without optimizer settles the results
    // first, and the optimized one is then measured against them.
    ShaderProgram found = WithConstants(text, seed, false, form);
    CompileTarget plain = target;
    plain.level = OPTIMIZER_LEVEL::None;
    if (std::string fault = found.mistakes + found.Settle(plain); !fault.empty())
        return fault;
    // Comes before the known variant, so a fault that needs no known constants is reported in its
    // simpler form.
    if (std::string fault = found.Fault(target); !fault.empty())
        return fault;
    // The same numbers, now as literals. It takes over the results from above instead of settling
    // its own, since its own might be folded and wrong in the same way.
    ShaderProgram known = WithConstants(text, seed, true, form);
    known.TakeResults(found);
    return known.Fault(target);
}

// Returns nothing for a program without fault. Otherwise it looks for a smaller program with the
// same kind of fault and adds which steps are to blame.
std::string FaultOfSmallest(std::vector<StatementText> statements, uint32_t seed, const CompileTarget& target,
                            const Form& form = {})
{
    std::string fault = FaultOfProgram(statements, seed, target, form);
    if (fault.empty())
        return fault;
    // The lambda sees the statements by reference, so each call judges the list as Shrink has just
    // changed it.
    Shrink(statements, [&] {
        const std::string smaller = FaultOfProgram(statements, seed, target, form);
        // Only wrong results count. A smaller program that fails for another reason, say because
        // it lost a definition, would lead away from the fault.
        const bool isSame = smaller.find("instead of") != std::string::npos;
        // Keeps the message of the last accepted program, so that text and statements belong
        // together at the end.
        fault = isSame ? smaller : fault;
        return isSame;
    });
    // Runs after shrinking and so asks about the small program.
    return fault +
           TestTools::StepsToBlame([&] { return FaultOfProgram(statements, seed, target, form).empty(); });
}

// Takes the generator by value, as making a program changes it. The result may be empty, and
// callers then simply compile an empty program.
std::vector<StatementText> MakeProgram(ProgramGenerator generator, uint32_t seed)
{
    generator.SaturateIntegers();
    // Every fourth seed gives a whole program, the others one to eight operations: seed 9 gives
    // two.
    std::vector<StatementText> statements =
        seed % 4 == 0 ? generator.Program() : generator.Operations(1 + seed % 8);
    // Functions and arrays leave no registers for the constants.
    if (std::regex_search(ToText(statements), std::regex("Label|x\\d\\[")))
        statements.clear();
    return statements;
}

std::string FaultOfKernels(uint32_t seed, Longs longs)
{
    const std::vector<StatementText> statements = MakeProgram(ProgramGenerator(seed, false, longs), seed);
    // Starts at the seed and counts only targets with an optimizer, so each seed takes every third
    // of them and neighbouring seeds take different ones.
    uint32_t number = seed;
    for (CompileTarget target : TestTools::kCompileTargets) {
        const bool isScalar = target.channels != 0, isLate = target.family >= RenderCoreFamily::FamC;
        // Programs with long integers need a scalar target, and a late family too unless they have
        // only sums. The optimizer level is left to others because FaultOfProgram compiles without
        // it anyway.
        if (target.level == OPTIMIZER_LEVEL::None || ++number % 3 != 0 ||
            (longs != Longs::None && !(isScalar && (isLate || longs == Longs::Sums))))
            continue;
        // Of four seeds in a row, the last two use OpenCL on scalar targets. Otherwise even seeds
        // keep variant 0 and odd ones get a number of their own: seed 1 with number 3 gives 32 + 3
        // = 35.
        if (isScalar && seed / 2 % 2 != 0)
            target.client = COMPILER_CLIENT_TYPE::OpenCL;
        else
            target.variant = seed % 2 * (32 * seed + number);
        // The number is a multiple of 3 here, so the seed alone decides: 0 to 3 keep denormals, 4
        // to 11 don't.
        target.keepsDenormals = (seed / 4 + number) % 3 == 0;
        if (std::string fault = FaultOfSmallest(statements, seed, target); !fault.empty())
            return fault;
    }
    return "";
}

// A comparison that meets no number chooses the other operand, a maximum doesn't.
TEST(EdgeNumbers, AreNoMaximaUnlessRewritesMayIgnoreThem)
{
    // Both texts look like a maximum of r0 and r1. With r0 = 1 and a NaN in r1 the comparison is
    // false and r0 stays 1; with the NaN in r0 it is false again, and the NaN stays, where a
    // maximum would give the number.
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
                // Shifts the list by register and value, so that a NaN turns up on either side.
                // For value 0, r1 has it in the first component and r0 in the third.
                for (uint32_t c = 0; c < 4; ++c)
                    values[c] = std::bit_cast<uint32_t>(kNumbers[(reg.number * 2 + value * 3 + c) % 6]);
                return values;
            });
            EXPECT_EQ(program.Fault(target), "");
        }
}

// The lowest integer has no opposite of 32 bits, but products are wider.
TEST(EdgeNumbers, HaveOppositesInProductsWhateverTheirOrder)
{
    // Looks only at the number of the register, so c4 and r4 get the same values and both orders
    // start from the same state.
    const auto fill = [](const ILInterpreter::Register& reg, uint32_t value) {
        return reg.number == 4 ? ILInterpreter::Vector{0x80000000, 3, 5, 7}
                               : ILInterpreter::Vector{0xFFFFFFFE, value, 0xFFFF0000, 0x7FFFFFFF};
    };
    // Take the first components. Negated, 0x80000000 is 2^31 in the product, and times -2 that
    // gives -2^32, with 0xFFFFFFFF in the high half. Negated in 32 bits first, it would stay
    // negative and the high half would be 1.
    constexpr const char* kPairs[][2] = {
        {"MoveUInt r4 = c4\nMultiplyInt r5, r6 = -r4, r5", "MultiplyInt r5, r6 = -c4, r5\nMoveUInt r4 = c4"},
        {"MoveUInt r4 = c4\nMultiplyInt r5, r6 = |r4|, r5",
         "MultiplyInt r5, r6 = |c4|, r5\nMoveUInt r4 = c4"},
    };
    for (const auto& [inOrder, reordered] : kPairs)
        for (const CompileTarget& target : TestTools::kCompileTargets) {
            ShaderProgram expected(inOrder, fill), program(reordered, fill);
            CompileTarget plain = target;
            plain.level = OPTIMIZER_LEVEL::None;
            ASSERT_EQ(expected.Settle(plain), "");
            // The text in order, compiled without optimizer, provides the results for the other
            // one, so a fault common to both orders in optimized kernels can't hide.
            program.TakeResults(expected);
            EXPECT_EQ(program.Fault(target), "");
        }
}

// Programs of OpenCL, which have floats of 16 bits, and integers of 8, 16 and 64.
std::string FaultOfSmallNumbers(uint32_t seed)
{
    // Changes every three seeds. With long integers the loop below starts at the third family.
    const bool hasLongs = seed / 3 % 2 != 0; // which only later generations have
    const std::vector<StatementText> statements =
        MakeProgram(ProgramGenerator(seed, false, hasLongs ? Longs::All : Longs::None, true), seed);
    for (uint32_t number = hasLongs ? 2 : 0; number < 4; ++number) {
        constexpr uint32_t kWidths[] = {8, 16, 32};
        // Kernels may keep more bits of a float than they are asked to.
        const bool hasHalves = number >= 2 && seed % 3 != 0 &&
                               !std::regex_search(ToText(statements), std::regex("ToFloat|0\\.[13]"));
        // Neighbouring families differ in level. None is not among them, as it serves to settle
        // the results.
        const auto level = (seed + number) % 2 ? OPTIMIZER_LEVEL::Default : OPTIMIZER_LEVEL::Full;
        CompileTarget target =
            TestTools::OnScalarPath(TestTools::kFamilies[number], level, kWidths[(seed / 2 + number) % 3],
                                    COMPILER_CLIENT_TYPE::OpenCL);
        target.keepsDenormals = (seed / 4 + number) % 2 == 0;
        // The braces set just hasHalves; the stage remains that of vertex shaders.
        if (std::string fault = FaultOfSmallest(statements, seed, target, {hasHalves}); !fault.empty())
            return fault;
    }
    return "";
}

std::string FaultOfPixels(uint32_t seed)
{
    ProgramGenerator generator(seed);
    generator.SaturateIntegers();
    const std::vector<StatementText> statements = generator.Operations(1 + seed % 3);
    // What is no number has several forms, which outputs of several values would show.
    const std::string text = ToText(statements);
    // Counts different names, temporaries and constants together, and not how often they are read.
    const std::regex reg("\\b[rc]\\d+");
    const std::set<std::string> registers(std::sregex_token_iterator(text.begin(), text.end(), reg), {});
    // Such programs are passed over and count as free of faults, so not every seed tests
    // something.
    if (registers.size() > 8 || std::regex_search(text, std::regex("p0|x\\d\\[|o\\d\\[")))
        return "";
    CompileTarget target = TestTools::kPixelTargets[seed % std::size(TestTools::kPixelTargets)];
    // Changes every two seeds with a period of six: 0 and 1 keep denormals, 2 to 5 don't.
    target.keepsDenormals = seed / 2 % 3 == 0;
    return FaultOfSmallest(statements, seed, target, {.stage = SHADER_TYPE::Pixel});
}

// What rewrites look for, which random programs hardly ever write. Limits of 0 and 1 get no denormals: the
// hardware hands these on, but not where a result saturates, and the APIs allow both.
constexpr const char* kKnownForms[] = {
    "MultiplyFloat r0 = r0, 2.0\nClampFloat r0 = r0, 0, 1.0",
    "ClampFloat r0 = r0, -1.0, 1.0",
    "MultiplyFloat r0 = r0, 2.0\nMaximumFloat r0 = r0, 0\nMinimumFloat r0 = r0, 1.0",
    "MultiplyFloat r0 = r0, 2.0\nMinimumFloat r0 = r0, 1.0\nMaximumFloat r0 = r0, 0",
    "MaximumFloat r0 = r0, 0.5\nMaximumFloat r0 = r0, c1",
    "MaximumFloat r0 = r0, 2.0\nMove r1 = |r0|",
    "MoveFloat sat r0 = r0",
    "AddFloat sat r0 = r0, 0",
    "MultiplyFloat sat r0 = r0, 1.0",
    "MoveFloat r0 = -r0\nMoveFloat r0 = -r0",
    "MoveFloat r0 = |r0|\nMoveFloat r0 = -r0",
    "MultiplyFloat r0 = r0, -1.0\nMultiplyFloat r0 = r0, -1.0",
    "AddFloat r0 = r0, 0",
    "AddFloat r0 = r0, -r0",
    "AddFloat r0 = r0, r0\nAddFloat r0 = r0, -r1",
    "MultiplyFloat r0 = r0, 0",
    "MultiplyAddFloat r0 = r0, 1.0, 0",
    "MultiplyAddFloat r0 = r0, -1.0, r1",
    "MultiplyAddFloat r0 = r0, r1, 0",
    "MultiplyAddFloat r0 = 0, r1, r0",
    "MultiplyAddFloat r0 = 2.0, 3.0, r0",
    "DivideFloat r0 = r0, 1.0",
    "DivideFloat r0 = r0, -1.0",
    "DivideFloat r0 = r0, 4.0\nMultiplyFloat r0 = r0, 4.0",
    "DivideFloat r0 = 1.0, r0",
    "ReciprocalFloat r0 = r0\nMultiplyFloat r0 = r0, r1",
    "SquareRootFloat r0 = r0\nReciprocalFloat r0 = r0",
    "ReciprocalSquareRootFloat r0 = r0\nReciprocalFloat r0 = r0",
    "Fraction r1 = r0\nAddFloat r0 = r0, -r1",
    "Lerp r0 = 0, r0, r1",
    "Lerp r0 = 1.0, r0, r1",
    "Lerp r0 = r0, r1, r1",
    "Lerp r0 = r0, 1.0, r1",
    "Lerp r0 = r0, r1, 0",
    "MultiplyAddFloat r0 = r0, r1, r0",
    "DivideFloat r0 = r0, r1",
    "Dot2 r0 = r0, r1",
    "Dot3 r0 = r0, r1",
    "Dot4 r0 = r0, r1",
    "DotHomogeneous r0 = r0, r1",
    "CrossProduct r0 = r0, r1",
    "Normalize3 r0 = r0",
    "ExponentNatural r0 = r0",
    "LogarithmNatural r0 = |r0|",
    "Tangent r0 = r0",
    "CompareFloat.Less r1 = r0, r1\nConditionalMove.NonZero r0 = r1, r0, 0",
    "CompareFloat.Equal r1 = r0, r0\nAnd r0 = r0, r1",
    "CompareFloat.GreaterEqual r1 = r0, 0\nAnd r1 = r1, 1.0\nMultiplyFloat r0 = r0, r1",
    "CompareSelectFloat.Greater r0 = |r0|, 0, |r0|, 0",
    "CompareSelectFloat.Less r0 = r0, r1, r0, r1",
    "CompareSelectFloat.Equal r0 = r0, 0, 0, r0",
    "AddFloat r1 = r0, -r1\nCompareFloat.Less r0 = r1, 0",
    "MultiplyFloat r1 = r0, r0\nCompareFloat.Equal r0 = r1, 0",
    "MultiplyFloat r1 = r0, r0\nMoveFloat r0 = |r1|",
    "MultiplyFloat r1 = r0, 2.0\nCompareFloat.Less r0 = r1, 4.0",
    "AddFloat r1 = r0, 2.0\nCompareFloat.Less r0 = r1, 4.0",
    "FloatToInt r1 = r0\nIntToFloat r0 = r1",
    "FloatToUInt r1 = r0\nUIntToFloat r0 = r1",
    "FloatToHalf r1 = r0\nHalfToFloat r0 = r1",
    "SignFloat r0 = r0",
    "Power r0 = |r0|, 2.0",
    "Power r0 = |r0|, 0.5",
    "Power r0 = |r0|, 1.0",
    "Power r0 = |r0|, 0",
    "Power r0 = r0, 3.0",
    "Power r0 = -r0, -1.0",
    "LogarithmBase2 r0 = |r0|\nMultiplyFloat r0 = r0, 2.0\nExponentBase2 r0 = r0",
    "LogarithmBase2 r0 = r0\nMultiplyFloat r0 = r0, 1.0\nExponentBase2 r0 = r0",
    "Move r1 = r0\nCompareFloat.NotEqual r0 = r1, 0",
    "Move r1 = r0\nCompareSelectFloat.Less r0 = r1, 0, r0, 1.0",
    "MaximumInt r4 = -r4, 0\nMaximumInt r4 = r4, 0",
    "MaximumInt r4 = |r4|, 0\nMaximumInt r4 = r4, 5",
    "MaximumInt r4 = -r4, 0\nClampInt r4 = r4, 0, 7",
};

TEST(EdgeNumbers, AreTheSameInFormsThatRewritesKnow)
{
    // Each form runs twice: seeds below the number of forms read registers, and the second half
    // adds the moves that make its inputs known.
    TestTools::ExpectNoFaults(static_cast<uint32_t>(std::size(kKnownForms)) * 2, [](uint32_t seed) {
        // In every second program compilers may know all of it, bits included.
        const std::string form = kKnownForms[seed % std::size(kKnownForms)];
        const bool isKnown = seed / std::size(kKnownForms) % 2 != 0;
        // The moves name c0 and c1, which WithConstants turns into literals. The comparison of
        // integers at the end reveals bits that floats hide: 0.0 equals 0 there, -0.0 doesn't. All
        // is a single statement, since nothing is shrunk here.
        const std::vector<StatementText> statements = {
            {isKnown ? "Move r0 = c0\nMove r1 = c1\n" + form + "\nCompareInt.Equal r2 = r0, 0" : form}};
        uint32_t number = seed / static_cast<uint32_t>(std::size(kKnownForms));
        for (CompileTarget target : TestTools::kCompileTargets) {
            if (target.level == OPTIMIZER_LEVEL::None)
                continue;
            // The count moves only at scalar targets. It starts at 0 for the first run of a form
            // and at 1 for the second, so the two swap which targets use OpenCL.
            if (target.channels != 0 && ++number % 2 != 0)
                target.client = COMPILER_CLIENT_TYPE::OpenCL;
            target.keepsDenormals = number / 2 % 2 != 0;
            if (std::string fault = FaultOfProgram(statements, seed, target, {}); !fault.empty())
                return fault;
        }
        // The other return gives a std::string, and a lambda without a declared type needs the
        // same type from both.
        return std::string();
    });
}

// Through up to three other types, which OpenCL has and rewrites would like to leave out.
std::string FaultOfConversions(uint32_t seed)
{
    constexpr const char* kTypes[] = {"UInt", "UInt16", "UInt8", "Int16", "Int8", "Int", "Float"};
    // Positions in the list above, so its order matters: from the first of them on, a source may
    // be negated.
    constexpr uint32_t kFirstWithSign = 5, kFloat = 6; // as a source may have it
    std::mt19937 random(seed);
    uint32_t type = random() % std::size(kTypes);
    // The first value comes from a float constant or an integer one, to match the type that the
    // first conversion reads.
    std::vector<StatementText> statements = {{std::string("Move r0 = ") + (type == kFloat ? "c0" : "c4")}};
    bool saturates = false;
    for (uint32_t count = 1 + seed % 3; count > 0; --count) {
        // Steps ahead by 1 to 6 of the 7 types, so no conversion leads back to its own type. From
        // 5 with a step of 4 it reaches 9 % 7 = 2, UInt8.
        const uint32_t next = (type + 1 + random() % (std::size(kTypes) - 1)) % std::size(kTypes);
        // Only conversions to integers are clamped, about a quarter of them.
        const bool isClamped = next != kFloat && random() % 4 == 0;
        saturates |= isClamped;
        statements.push_back({std::string(kTypes[type]) + "To" + kTypes[next] + (isClamped ? " sat" : "") +
                              " r0 = " + (type >= kFirstWithSign && random() % 4 == 0 ? "-r0" : "r0")});
        // The next conversion reads what this one wrote, so the chain always fits together.
        type = next;
    }
    CompileTarget target = TestTools::kCompileTargets[seed % std::size(TestTools::kCompileTargets)];
    // Targets without channels can't run OpenCL here and are replaced by the scalar path of the
    // same family and level, with 8, 16 or 32 channels.
    if (target.channels == 0)
        target = TestTools::OnScalarPath(target.family, target.level, 8 << random() % 3);
    target.client = COMPILER_CLIENT_TYPE::OpenCL;
    // Saturating chains are judged by what a kernel without optimizer computes. All others go on
    // to the loop, which settles nothing and measures each program by its own expectation.
    if (saturates)
        return FaultOfSmallest(statements, seed, target);
    // Runs the same chain with its constant in a register and then as literals, which a compiler
    // could convert itself.
    for (const bool areKnown : {false, true}) {
        const ShaderProgram program = WithConstants(ToText(statements), seed, areKnown, {});
        if (const std::string fault = program.mistakes + program.Fault(target); !fault.empty())
            return fault;
    }
    return "";
}

TEST(EdgeNumbers, AreConvertedAsTheProgramSays) { TestTools::ExpectNoFaults(300, FaultOfConversions); }

TEST(EdgeNumbers, AreTheSameForPixels) { TestTools::ExpectNoFaults(120, FaultOfPixels); }

TEST(EdgeNumbers, AreTheSameInFewBits) { TestTools::ExpectNoFaults(120, FaultOfSmallNumbers); }

TEST(EdgeNumbers, AreTheSameWhenCompilersKnowThem)
{
    TestTools::ExpectNoFaults(120, [](uint32_t seed) { return FaultOfKernels(seed, Longs::None); });
}

TEST(EdgeNumbers, AreTheSameWhenCompilersKnowThemAmongLongIntegers)
{
    // Two runs, because the kinds reach different targets: sums run on all scalar families, the
    // full set only on late ones.
    for (const Longs longs : {Longs::Sums, Longs::All})
        TestTools::ExpectNoFaults(60, [=](uint32_t seed) { return FaultOfKernels(seed, longs); });
}

} // namespace
} // namespace OXA
