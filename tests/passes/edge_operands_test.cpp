// Infinities, no numbers and zeros of both signs stay what they are, unless the client lets arithmetic ignore
// them: whatever rules and folds find in a program then, for each set of liberties that clients give.
#include "passes/random_arithmetic.h"
#include "passes/rewrite/rewrite.h"
#include "passes/transform/fold.h"
#include "shared/program_of_path.h"
#include "shared/random_programs.h"

#include <array>
#include <bitset>
#include <cmath>
#include <span>
#include <sstream>

namespace OXA {
namespace {

using enum CompileOption;
using TestTools::IRInterpreter;
using TestTools::ProgramOfPath;

constexpr uint32_t kFirstInput = 3, kInputs = 4; // r3 to r6

// One set of permissions, used on both sides of a test: SetOptions tells the passes what they may
// do, and Permit judges results by the same set. Each bit is one permission, so that set 5, which
// is 1 + 4, ignores the sign of zeros and changes rounding.
struct Liberties
{
    // From a number of four bits.
    explicit Liberties(uint32_t set)
        : ignoresZeroSign(set & 1), ignoresNonFinite(set & 2), changesRounding(set & 4), fuses(set & 8)
    {
    }
    bool ignoresZeroSign, ignoresNonFinite, changesRounding, fuses;

    void SetOptions(CIRProgram& program) const
    {
        // Turns every option on first, so that as many rules as possible take part. The lines
        // below must follow this loop, which would overwrite them otherwise.
        for (uint32_t& option : program.options.values)
            option = 1;
        program.options[PowerBudget] = 4;
        program.options[IgnoreZeroSign] = ignoresZeroSign;
        program.options[IgnoreNonFinite] = ignoresNonFinite;
        program.options[ChangeRounding] = changesRounding;
        program.options[FuseMultiplyAdds] = fuses;
        program.path.hasInfinities = true;
    }
    // Tells whether a result may stand in place of the one from before. The order of the checks
    // matters: what isn't finite and pairs of zeros are settled first, and only other numbers get
    // to the tolerance.
    bool Permit(float now, float before) const
    {
        // Without the liberty, a NaN may become another NaN, whatever its bits, but an infinity
        // must stay one of the same sign.
        if (!std::isfinite(before))
            return ignoresNonFinite || (std::isnan(before) ? std::isnan(now) : now == before);
        // Zeros of both signs compare as equal, so their signs have to be looked at separately.
        if (now == 0 && before == 0)
            return ignoresZeroSign || std::signbit(now) == std::signbit(before);
        // The tolerance is 0.001 for numbers up to one and grows with larger ones: -4 may be off
        // by 0.004. A result that has become infinite or NaN fails both comparisons, so it is
        // refused where the old one was finite.
        return now == before || ((changesRounding || fuses) &&
                                 std::fabs(now - before) <= 1e-3f * std::max(1.0f, std::fabs(before)));
    }
    std::string Name() const
    {
        return std::string(ignoresZeroSign ? "zero signs " : "") + (ignoresNonFinite ? "non-finite " : "") +
               (changesRounding ? "rounding " : "") + (fuses ? "fused" : "");
    }
};

using Inputs = std::array<std::array<uint32_t, 8>, kInputs>;

// What a run of a program leaves behind, kept from before the passes to compare later runs with.
struct Outcome
{
    // The interpreter's text, which FaultOf takes apart word by word.
    std::string values;
    std::bitset<8> lost; // channels in which some result wasn't finite, though later ones may be
};

// Masks look like no numbers. Channels that read one another are lost together.
std::bitset<8> FindLost(const IRInterpreter& interpreter, uint32_t together)
{
    std::bitset<8> lost;
    // Looks at what the registers hold after the run, the inputs among them. An infinite input
    // thus loses its channel even if no result depends on it. For groups of four, channel 6 gives
    // 0xF shifted by 6 / 4 * 4 = 4, which marks channels 4 to 7.
    for (const auto& [reg, values] : interpreter.registers)
        for (uint32_t channel = 0; channel < 8; ++channel)
            if (values[channel] != UINT32_MAX && !std::isfinite(std::bit_cast<float>(values[channel])))
                lost |= ((1u << together) - 1) << channel / together * together;
    return lost;
}

// Runs the program on eight channels with the inputs in r3 to r6. The last parameter has no effect
// on the values, just on which channels count as lost together.
Outcome Run(const CIRProgram& program, const Inputs& inputs, uint32_t together = 1)
{
    IRInterpreter interpreter(program, 8);
    for (uint32_t i = 0; i < kInputs; ++i)
        for (uint32_t channel = 0; channel < 8; ++channel)
            interpreter.registers[kFirstInput + i][channel] = inputs[i][channel];
    // This has to come before the search for lost channels, which reads the registers that the run
    // has filled.
    std::string values = interpreter.Run();
    return {std::move(values), FindLost(interpreter, together)};
}

// Picks each channel of each input from the given numbers and keeps the bits alone, so floats and
// integers go the same way. The type must have 32 bits, as bit_cast demands.
template <class Number>
Inputs RandomInputs(uint32_t seed, std::span<const Number> numbers)
{
    TestTools::Draws draws(seed);
    Inputs inputs;
    for (auto& input : inputs)
        for (uint32_t& value : input)
            value = std::bit_cast<uint32_t>(numbers[draws.Below(static_cast<uint32_t>(numbers.size()))]);
    return inputs;
}

// No operation has to round them, as long as they are few. The last ones aren't finite.
constexpr float kFloats[] = {0, -0.0f, 1, -1, 2, 0.5f, -4, INFINITY, -INFINITY, NAN};
// Has to match the number of values at the end of kFloats that aren't finite, since they are
// dropped by count.
constexpr uint32_t kNotFinite = 3;
// Mostly values at the borders of signed and unsigned bytes, words and dwords, where a wrong
// extension or a narrower type would show.
constexpr uint32_t kIntegers[] = {0,      1,      5,       0x7F,       0x80,       0xFF,       0x7FFF,
                                  0x8000, 0xFFFF, 0x10000, 0x7FFFFFFF, 0x80000000, 0x80000001, 0xFFFFFFFF};

// Folds before each round of rewriting, so that a round sees the constants which the one before
// has made. The program is changed in place, so results from before must be taken before this
// call.
void Simplify(const ProgramOfPath& program)
{
    for (const RewriteRound round : {RewriteRound::First, RewriteRound::Second, RewriteRound::Last})
        EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CFoldPass>(*program)) &&
                    Ok(RunPass<CRewritePass>(*program, round)));
}

// Compares two texts word by word and describes the first difference that isn't permitted. Words
// of eight characters are read as values in hexadecimal digits, others are passed over.
std::string FaultOf(const std::string& now, const Outcome& before, const Liberties& liberties)
{
    std::istringstream a(now), b(before.values);
    uint32_t channel = 0;
    for (std::string x, y; a >> x && b >> y;) {
        if (x.size() != 8 || y.size() != 8)
            continue;
        // Values come in rows of eight channels, so the eleventh one, with index 10, belongs to
        // channel 2. The count must go on for equal values too, which is why it stands before the
        // next check.
        const bool isLost = before.lost[channel++ % 8];
        if (x == y || (isLost && liberties.ignoresNonFinite))
            continue;
        // The text holds the bits of a float, so the number is parsed as an integer and
        // reinterpreted, not converted.
        const auto number = [](const std::string& text) {
            return std::bit_cast<float>(static_cast<uint32_t>(std::stoul(text, nullptr, 16)));
        };
        if (!liberties.Permit(number(x), number(y)))
            return std::to_string(number(x)) + " instead of " + std::to_string(number(y));
    }
    return "";
}

// For each set of liberties. Counts how often something changed.
std::string FaultOf(const std::string& text, bool isVec4, uint32_t seed, RenderCoreFamily family,
                    uint32_t& changed)
{
    // Brackets pick single elements of a register, by which one channel can reach all eight.
    // Vectors reach no further than their own four, and otherwise channels stay apart.
    const bool readsElements = text.find('[') != std::string::npos;
    const uint32_t together = readsElements ? 8 : isVec4 ? 4 : 1;
    // Roots are rounded. Another rounding may take what comes of them to the other side of a step.
    const size_t root = text.find("qrt");
    // The piece "qrt" is found in both ScalarSqrt and ScalarRsqrt. Without a root the position is
    // npos, from where nothing more is found, so steps count only behind a root.
    const bool hasSteps = text.find("Fraction", root) != text.npos || text.find("Compare", root) != text.npos;
    for (uint32_t set = 0; set < 16; ++set) {
        const Liberties liberties(set);
        if (hasSteps && (liberties.changesRounding || liberties.fuses))
            continue;
        // Parsed anew for each set, as the passes change the program and the options differ.
        const ProgramOfPath program(text, isVec4, family);
        liberties.SetOptions(*program);
        const std::string old = TestTools::ToText(program.Graph());
        std::vector<std::pair<Inputs, Outcome>> runs;
        // Four runs for each set, with seeds 4 * seed to 4 * seed + 3, so that no two programs
        // share their inputs. All of them come before Simplify, as they show what the program gave
        // in its first form.
        for (uint32_t i = 0; i < 4; ++i) {
            // Where such values may be ignored, inputs have none: 10 - 3 = 7 floats are left to
            // draw from. Otherwise the product is zero and all ten take part. Infinities can still
            // come up in the course of a program, which is what the lost channels are for.
            const Inputs inputs =
                RandomInputs(4 * seed + i, std::span(kFloats).first(std::size(kFloats) -
                                                                    kNotFinite * liberties.ignoresNonFinite));
            runs.emplace_back(inputs, Run(*program, inputs, together));
        }
        Simplify(program);
        const std::string now = TestTools::ToText(program.Graph());
        // A set counts if the text differs at all, whether or not any value does.
        changed += now != old;
        // Channels lost in the run from before are what counts, so this run leaves its grouping at
        // the default and uses the values alone.
        for (const auto& [inputs, before] : runs)
            if (const std::string fault = FaultOf(Run(*program, inputs).values, before, liberties);
                !fault.empty())
                return fault + ", ignoring " + liberties.Name() + "\n" + text + "\n" + now;
    }
    return "";
}

TEST(EdgeOperands, StayWhatTheyAreInRandomArithmetic)
{
    uint32_t changed = 0;
    constexpr uint32_t kPrograms = 400;
    TestTools::ExpectNoFaults(kPrograms, [&](uint32_t seed) {
        // One program in four works on vectors. The families follow a cycle of three, so that each
        // kind of program meets each family.
        const bool isVec4 = seed % 4 == 3;
        constexpr RenderCoreFamily kFamilies[] = {RenderCoreFamily::FamC, RenderCoreFamily::FamA,
                                                  RenderCoreFamily::FamD};
        return FaultOf(TestTools::RandomArithmetic(seed, isVec4).ProgramOfInputs(2 + seed % 6), isVec4, seed,
                       kFamilies[seed % 3], changed);
    });
    EXPECT_GT(changed, 0u);
}

// Integers have no liberties: the whole text of the results must stay the same. Kinds of programs
// and OpenCL follow different bits of the seed, so any four seeds in a row cover all four pairs of
// them.
std::string FaultOfIntegers(uint32_t seed)
{
    const std::string text = TestTools::RandomIntegers(seed, seed % 2).ProgramOfInputs(2 + seed % 6);
    const ProgramOfPath program(text, false, seed % 3 ? RenderCoreFamily::FamC : RenderCoreFamily::FamA);
    Liberties(0).SetOptions(*program);
    program->isOpenCL = seed / 2 % 2;
    // The type is named here because a plain array doesn't let the compiler deduce it for a span.
    const Inputs inputs = RandomInputs<uint32_t>(seed, kIntegers);
    const std::string before = Run(*program, inputs).values;
    Simplify(program);
    const std::string now = Run(*program, inputs).values;
    return now == before ? "" : now + "instead of\n" + before + text + TestTools::ToText(program.Graph());
}

TEST(EdgeOperands, StayWhatTheyAreAmongIntegers) { TestTools::ExpectNoFaults(2000, FaultOfIntegers); }

// What rules look for, which random programs hardly ever write. The last one is what the client gets.
constexpr const char* kKnownForms[] = {
    "ScalarReciprocal r10 = r3 \n ScalarMultiply r11 = r10, r4",
    "ScalarMultiply r10 = r3, 2.0 \n ScalarAdd r11 = r3, r10",
    "ScalarMultiply r10 = r3, -1.0 \n ScalarAdd r11 = r3, r10",
    "ScalarMultiply r10 = r3, -0.5 \n ScalarAdd r11 = r3, r10",
    "ScalarAdd r10 = r3, r3 \n ScalarAdd r11 = r10, r3",
    "ScalarMultiply r10 = r3, r4 \n ScalarMultiply r11 = r3, r5 \n ScalarMultiply r12 = r3, r6 \n"
    "ScalarMultiply r13 = r12, r4 \n ScalarMultiplyAdd r14 = r11, r6, r13 \n"
    "ScalarMultiplyAdd r15 = r10, r5, r14",
    "ScalarMultiply r10 = r3, r5 \n ScalarMultiply r11 = r4, r5 \n ScalarMultiply r12 = r10, r6 \n"
    "KeepAlive = r12 \n ScalarMultiply r13 = r11, r6",
    "ScalarMultiply r10 = r3, 0.5 \n ScalarMultiply r11 = r4, 0.5 \n ScalarMultiply r12 = r10, 4.0 \n"
    "KeepAlive = r12 \n ScalarMultiply r13 = r11, 4.0",
    // Large numbers, whose product is infinite, times small ones.
    "ScalarMultiply r7 = r3, 0x0D800000 {precise} \n ScalarMultiply r8 = r4, 0x0D800000 {precise} \n"
    "ScalarMultiply r10 = r7, 0x71800000 \n ScalarMultiply r11 = r8, 0x71800000 \n"
    "ScalarMultiply r12 = r10, 0x71800000 \n KeepAlive = r12 \n ScalarMultiply r13 = r11, 0x71800000 \n"
    "ScalarAdd r14 = r13, 0",
    "ScalarAdd r10 = r3, r5 \n ScalarAdd r11 = r4, r5 \n ScalarAdd r12 = r10, r6 \n"
    "KeepAlive = r12 \n ScalarAdd r13 = r11, r6",
    "ScalarMultiply r10 = r3, r4 \n ScalarAdd r11 = r10, r5",
    "ScalarAdd r10 = r3, -r4 \n ScalarMultiplyAdd r11 = r5, r10, r4",
    "ScalarCompare ; r9 = r5, 1.0 {less} \n ScalarSelect r10:f32 = 1.0, 0; r9 \n"
    "ScalarAdd r11 = r3, -r4 \n ScalarMultiplyAdd r12 = r10, r11, r4",
    "ScalarDivide r10 = r3, 4.0 \n ScalarMultiply r11 = r10, 4.0",
    "ScalarMultiply r10 = r3, 4.0 \n ScalarDivide r11 = r10, -4.0",
    "ScalarFraction r10 = r3 \n ScalarAdd r11 = r3, -r10",
    "ScalarFraction r10 = |r3| \n ScalarAdd r11 = |r3|, -r10",
    "ScalarInterpolate r10 = r5, r3, r3",
    "ScalarInterpolate r10 = 0, r3, r4",
    "ScalarInterpolate r10 = 1.0, r3, r4",
    "ScalarInterpolate r10 = r5, 0, r4",
    "ScalarInterpolate r10 = r5, 1.0, r4",
    "ScalarInterpolate r10 = r5, r3, 1.0",
    "ScalarRsqrt r10 = |r3| \n ScalarReciprocal r11 = r10",
    "ScalarSqrt r10 = r3 \n ScalarReciprocal r11 = r10",
    "ScalarLog2 r10 = r3 \n ScalarMultiply r11 = r10, 1.0 \n ScalarExp2 r12 = r11",
    "ScalarLog2 r10 = r3 \n ScalarMultiply r11 = r10, r4 \n ScalarExp2 r12 = r11",
    "ScalarMaximum r10 = -r3, 0 \n ScalarMaximum r11 = r10, 2.0",
    "ScalarMinimum r10 = r3, 2.0 \n ScalarMinimum r11 = r10, 1.0",
    "ScalarMinimum r10 = r3, 1.0 \n ScalarMaximum r11 = r10, 0",
    "ScalarMaximum r10 = r3, 0 \n ScalarMinimum r11 = r10, 1.0",
    "ScalarMinimum r10 = r3, 1.0 \n ScalarMaximum r11 = r10, 0x80000000",
    "ScalarMaximum r10 = r3, 0x80000000 \n ScalarMinimum r11 = r10, 1.0",
    "ScalarMultiply r10 = r3, r3 \n ScalarCompare r11; r9 = r10, 0 {greater}",
    "ScalarMultiply r10 = r3, r3 \n ScalarCompare r11; r9 = r10, -r10 {equal}",
    "ScalarAdd r10 = r3, r4 \n ScalarCompare r11; r9 = r10, 0 {greater}",
    "ScalarAdd r10 = r3, -r4 \n ScalarCompare r11; r9 = r10, 0 {equal}",
    "ScalarAdd r10 = r3, 2.0 \n ScalarCompare r11; r9 = r10, 1.0 {less}",
    "ScalarCompareS32 ; r9 = r4, 5 {less} \n ScalarCompare r10; r11 = r3, 2.0 {equal} \n"
    "ScalarCompareS32 r12; r13 = r10, 0; r9 {predicated} {equal} \n ScalarSelect r14:f32 = r5, r6; r13",
    "ScalarCompare r10; r9 = r3, r4 {less} \n ScalarAnd r11 = r10, 1.0 \n ScalarMultiply r12 = r11, r5",
    "ScalarCompare ; r9 = |r3|, 0 {greater} \n ScalarSelect r10:f32 = |r3|, 0; r9",
    "ScalarCompare ; r9 = |r3|, 0 {greater} \n ScalarSelect r10:f32 = |r3|, 0x80000000; r9",
    "ScalarInterpolate r10 = r5, r3, r4 \n ScalarCompare ; r9 = r5, 0 {equal} \n"
    "ScalarSelect r11:f32 = r4, r10; r9",
    "ScalarCompare ; r9 = r3, 0 {less} \n ScalarSelect r10:f32 = r4, r5; r9 \n ScalarAdd r11 = r10, r6",
    "ScalarAdd r10 = r3, 0",
    "ScalarAdd r10 = r3, 0x80000000",
    "ScalarAdd r10 = r3, -r3",
    "ScalarMultiply r10 = r3, 0",
    "ScalarMultiply r10 = r3, -1.0",
    "ScalarMultiplyAdd r10 = r3, 1.0, 0",
    "ScalarMultiplyAdd r10 = r3, 1.0, 0x80000000",
    "ScalarMultiplyAdd r10 = r3, 0, r4",
    "ScalarMultiplyAdd r10 = r3, r4, 0",
    "ScalarDivide r10 = r3, 1.0",
    "ScalarDivide r10 = 1.0, r3",
    "Vec4Move r10.xyz:f32 = r3, old r3.w \n Vec4Move r11.w:f32 = 0, old r10.xyz \n Vec4Dot4 r12 = r11, r4",
    "Vec4Move r11.w:f32 = 1.0, old r3.xyz \n Vec4Dot4 r12 = r11, r4",
    "Vec4Move r11.zw:f32 = 0, old r3.xy \n Vec4Dot4 r12 = r11, r4",
    "Vec4Dot3 r10 = r3, r4 \n Vec4Add r11 = r10, r4.wwww",
};

TEST(EdgeOperands, StayWhatTheyAreInKnownForms)
{
    uint32_t changed = 0;
    for (uint32_t form = 0; form < std::size(kKnownForms); ++form) {
        // Kept for each form, so that one which no rule changes any longer is noticed, even if all
        // the others still change.
        const uint32_t before = changed;
        const std::string text = kKnownForms[form];
        // Finds the last result, to keep it alive: from the last equals sign back to the nearest
        // name that begins with r1. In "ScalarCompare r11; r9 = r10, 0" this passes over the flag
        // r9 and gives r11. New forms must therefore number their results from r10 on and keep
        // flags below, unless the flag comes before the result.
        const size_t name = text.rfind(" r1", text.find_last_of('=')) + 1;
        const std::string last = text.substr(name, text.find_first_of(" :.;", name) - name);
        // Both families add to one count, so a form has to change in one of them only, under one
        // set of liberties at least.
        for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC})
            EXPECT_EQ(
                FaultOf(text + " \n KeepAlive = " + last, text.starts_with("Vec4"), form, family, changed),
                "");
        EXPECT_GT(changed, before) << text << " stays as it is";
    }
    // In a loop, what changes comes last. r16 and r17 are the same in each round.
    for (const std::string operation : {"ScalarAdd", "ScalarMultiply"})
        for (const std::string sign : {"", "-"}) {
            const uint32_t before = changed;
            // The counter r15 goes 1, 2, 3 and leaves after the third round. In each round r13
            // takes r16 and then r17 into the running value, two steps that can become one if the
            // two are combined outside of the loop. The sign tells whether the passes carry a
            // negated r12 along.
            EXPECT_EQ(FaultOf(R"(
                b0 -> b1
                  ScalarMove r10 = 0
                  ScalarMultiply r16 = r4, r6
                  ScalarMultiply r17 = r5, r6
                b1 loop 1 -> b1, b2
                  Phi r11 = r3, r13
                  Phi r14 = r10, r15
                  )" + operation + " r12 = r11, r16 \n " +
                                  operation + " r13 = " + sign + R"(r12, r17
                  ScalarAddS32 r15 = r14, 1
                  ScalarCompareS32 ; r9 = r15, 3 {less}
                  LoopEndConditional = 0; r9
                b2
                  KeepAlive = r13)",
                              false, 2, RenderCoreFamily::FamC, changed),
                      "");
            EXPECT_GT(changed, before) << operation << " stays as it is";
        }
}

} // namespace
} // namespace OXA
