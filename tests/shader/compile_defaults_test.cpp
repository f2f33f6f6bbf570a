/*
 * Compares the default compile options and controls with two tables of rules, for each combination
 * of family, client, stage, level and six flags. A Compile holds one combination in plain numbers;
 * the rules read it to give the expected values, and the test translates it into the properties
 * that the real functions take. Compare then lists the numbers of the switches that differ, so an
 * empty list is a pass. A deliberate change to a default needs the same change in its rule.
 */
#include "shader/compile_defaults.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

namespace OXA {
namespace {

// A compile in the words of the rules below.
struct Compile
{
    // Kept as plain numbers and cast to the real enumerations in the test, so the rules depend on
    // the numeric values of those enumerations.
    uint32_t family, client, stage, level;
    bool scalar, refactoring, bigChip, forcesExpansion, setsExpansion, cannotPush;

    // Holds for later families too, including the very large number that the test uses for one
    // beyond those named in the rules.
    bool IsFrom(uint32_t first) const { return family >= first; }
    bool IsFamAB() const { return family <= 10; }
    // Turns the stage into its letter and looks for that letter in the list: stage 2 is P, so it
    // is found in "PC" and not in "VGHD". The stage must be below 6, the number of letters.
    bool IsStage(const char* stages) const
    {
        return std::string_view(stages).find("VGPHDC"[stage]) != std::string_view::npos;
    }
    bool IsOpenCL() const { return client == 4; }
};

struct Rule
{
    std::vector<uint32_t> numbers;
    // Returns a number because some switches hold more than on or off; a rule that yields a bool
    // gives 1 or 0.
    std::function<uint32_t(const Compile&)> value;
};

// Both ends are included, so Run(96, 103) covers eight switches.
std::vector<uint32_t> Run(uint32_t first, uint32_t last)
{
    std::vector<uint32_t> numbers;
    for (uint32_t number = first; number <= last; ++number)
        numbers.push_back(number);
    return numbers;
}

uint32_t Always(const Compile&) { return 1; }

// Switches that no rule names are off.
const Rule kOptionRules[] = {
    {{10, 11, 12, 13, 14, 16, 24, 35, 49, 50, 51, 52, 57, 58, 60, 61, 66, 85, 89}, Always},
    {Run(96, 103), Always},
    {Run(105, 110), Always},
    {Run(112, 117), Always},
    {Run(120, 127), Always},
    {Run(129, 132), Always},
    {{0, 1, 2, 4, 18, 26, 27, 33, 34, 36, 37, 74, 75}, [](const Compile& c) { return c.level > 0; }},
    {{3},
     [](const Compile& c) {
         // On above level 0, with two exceptions: hull and compute stages of family 11, and the
         // compute stage of family 12. A hull shader of family 12 at level 1 therefore has it on.
         return c.level > 0 && !(c.family == 11 && c.IsStage("HC")) && !(c.family == 12 && c.IsStage("C"));
     }},
    {{5, 25, 47, 56, 65, 78, 79, 118, 119}, [](const Compile& c) { return c.IsOpenCL(); }},
    {{6}, [](const Compile& c) { return !c.IsOpenCL() && c.level > 0; }},
    {{7}, [](const Compile& c) { return c.IsOpenCL() && !c.IsStage("V"); }},
    {{8}, [](const Compile& c) { return c.IsStage("P") && c.scalar && c.level == 1; }},
    {{9}, [](const Compile& c) { return c.family == 10 && c.IsStage("C") && c.scalar; }},
    {{15}, [](const Compile& c) { return !c.IsStage("C"); }},
    {{17, 41, 45, 48},
     [](const Compile& c) { return c.scalar && (c.IsFamAB() ? c.IsStage("PC") && c.level == 1 : true); }},
    {{19, 21, 22, 23, 69}, [](const Compile& c) { return c.IsFrom(11) && c.IsOpenCL(); }},
    {{20}, [](const Compile& c) { return c.IsFrom(10) && c.IsOpenCL(); }},
    {{28}, [](const Compile& c) { return !c.IsOpenCL() && c.IsStage("VP"); }},
    {{29}, [](const Compile& c) { return c.IsStage("C") && c.scalar; }},
    {{30, 31}, [](const Compile& c) { return c.scalar && (c.IsFrom(11) || c.IsStage("PC")); }},
    {{32}, [](const Compile& c) { return c.IsStage("VGHD") && !c.scalar && c.level > 0; }},
    {{38}, [](const Compile& c) { return c.forcesExpansion && c.client != 2; }},
    {{39},
     [](const Compile& c) {
         // Needs the workaround and scalar code in any case. Families 9 and 10 add limits on stage
         // and level: a pixel shader of family 10 has it on at level 1 and off at level 2, while
         // family 11 has it on at both.
         return c.setsExpansion && c.scalar && (c.IsFrom(11) || (c.IsStage("PC") && c.level == 1));
     }},
    {{42}, [](const Compile& c) { return c.IsStage("C") && c.level == 1; }},
    {{44}, [](const Compile& c) { return c.IsStage("VGHD") && !c.scalar; }},
    {{53}, [](const Compile& c) { return c.scalar; }},
    {{54}, [](const Compile& c) { return c.IsFamAB() || !c.IsStage("C"); }},
    {{55}, [](const Compile& c) { return c.IsFamAB(); }},
    {{59}, [](const Compile& c) { return c.IsOpenCL() && c.level > 0; }},
    {{62}, [](const Compile& c) { return c.IsFrom(12); }},
    {{63}, [](const Compile& c) { return c.family == 12 && !c.IsOpenCL() && c.IsStage("V") && c.scalar; }},
    {{64}, [](const Compile& c) { return (c.client == 0 || c.client == 3) && c.IsStage("VP"); }},
    {{72}, [](const Compile& c) { return c.family != 12; }},
    {{76}, [](const Compile& c) { return c.IsFrom(11); }},
    {{77}, [](const Compile& c) { return c.bigChip && c.IsOpenCL(); }},
    {{82, 83, 84, 95, 111}, [](const Compile& c) { return !c.IsOpenCL() && c.refactoring; }},
    {{88}, [](const Compile& c) { return c.IsStage("C"); }},
    {{90}, [](const Compile& c) { return c.scalar ? 5 : 0; }},
    {{91}, [](const Compile& c) { return c.IsFamAB() || !c.IsStage("C") ? 5 : 0; }},
    {{92}, [](const Compile& c) { return c.level == 0     ? 0
                                         : c.family == 9  ? 1
                                         : c.family == 10 ? 3
                                                          : 4; }},
    {{93, 94},
     [](const Compile& c) {
         // Level 0 is tested first and gives 0 for any family. These differ from switch 92 for
         // family 10 alone, which gets 2 here and 3 there.
         return c.level == 0 ? 0 : c.family == 9 ? 1 : c.family == 10 ? 2 : 4;
     }},
    {{128}, [](const Compile& c) { return c.scalar && c.refactoring; }},
};

// Controls are numbered separately from options, so the same number means another switch here. The
// last two rules hold amounts, not on or off.
const Rule kControlRules[] = {
    {{0, 1, 2, 3, 4, 5, 6, 8, 9, 10, 15, 19, 23, 24, 25, 28, 30, 31, 32, 36, 37}, Always},
    {{7}, [](const Compile& c) { return !c.IsOpenCL() && !c.IsStage("C"); }},
    {{11}, [](const Compile& c) { return c.client == 2 && c.IsStage("PC"); }},
    {{12},
     [](const Compile& c) {
         // For client 1 and a geometry shader it is on, unless cannotPush is set, which concerns
         // the G and H stages alone. Client 2 is left to rule 11, so the two are never on
         // together.
         return c.client != 2 && !c.IsOpenCL() && !c.IsStage("C") && !(c.cannotPush && c.IsStage("GH"));
     }},
    {{14, 18, 33}, [](const Compile& c) { return c.IsOpenCL(); }},
    {{16, 17}, [](const Compile& c) { return c.level > 0; }},
    {{20}, [](const Compile& c) { return (c.client == 0 || c.client == 3) && c.IsStage("V"); }},
    {{21}, [](const Compile& c) { return c.client == 3; }},
    {{22}, [](const Compile& c) { return c.IsFamAB() && c.IsOpenCL(); }},
    {{26, 27, 29}, [](const Compile& c) { return !(c.IsFamAB() && c.IsOpenCL()); }},
    {{34}, [](const Compile&) { return 512; }},
    {{35}, [](const Compile&) { return 32; }},
};

// The size of the table is deduced from the argument, so a rule can be added without keeping a
// count.
template <class Switches, size_t rules>
std::string Compare(const Switches& found, const Rule (&table)[rules], const Compile& compile)
{
    // Starts from the type's own initial state, which a switch without a rule keeps. If two rules
    // name the same number, the later one wins.
    Switches expected;
    for (const Rule& rule : table)
        for (uint32_t number : rule.numbers)
            expected.values[number] = rule.value(compile);
    // Each differing number is added with a space before it, so differences in 3 and 92 read " 3
    // 92".
    std::string differences;
    for (uint32_t number = 0; number < std::size(expected.values); ++number)
        if (found.values[number] != expected.values[number])
            differences += " " + std::to_string(number);
    return differences;
}

TEST(CompileDefaults, FollowTheRulesForEveryCompile)
{
    // Each family goes through 5 clients, 6 stages, 3 levels and 64 sets of flags, which makes
    // 5760 compiles.
    for (uint32_t family : {9u, 10u, 11u, 12u, 0x7ffffffeu})
        for (uint32_t bits = 0; bits < 5 * 6 * 3 * 64; ++bits) {
            // One counter is split into all the parts. For 1000 the flags are 40, which sets
            // forcesExpansion and cannotPush, and the rest is 15: client 0, stage 3, level 0.
            // Changing the number of clients or stages means changing the bound and these divisors
            // together.
            const uint32_t flags = bits % 64, rest = bits / 64;
            const Compile compile = {.family = family,
                                     .client = rest % 5,
                                     .stage = rest / 5 % 6,
                                     .level = rest / 30,
                                     .scalar = (flags & 1) != 0,
                                     .refactoring = (flags & 2) != 0,
                                     .bigChip = (flags & 4) != 0,
                                     .forcesExpansion = (flags & 8) != 0,
                                     .setsExpansion = (flags & 16) != 0,
                                     .cannotPush = (flags & 32) != 0};
            SHardwareFlags hardware;
            hardware.workarounds.Set(Workaround::ForcesMessageExpansion, compile.forcesExpansion);
            hardware.workarounds.Set(Workaround::SetsMessageExpansion, compile.setsExpansion);
            hardware.workarounds.Set(Workaround::NoHullGeometryControl12, compile.cannotPush);
            PLATFORM_STR platform = {};
            platform.renderCore = static_cast<RenderCoreFamily>(family);
            platform.product = compile.bigChip ? ProductFamily::LIM : ProductFamily::NEB;
            // Two properties are stated the other way round from the rules: isVec4 is the opposite
            // of scalar, and forbidsRefactoring the opposite of refactoring.
            const SCompileProperties properties = {.platform = platform,
                                                   .flags = hardware,
                                                   .client =
                                                       static_cast<COMPILER_CLIENT_TYPE>(compile.client),
                                                   .stage = static_cast<SHADER_TYPE>(compile.stage),
                                                   .level = static_cast<OPTIMIZER_LEVEL>(compile.level),
                                                   .isVec4 = !compile.scalar,
                                                   .forbidsRefactoring = !compile.refactoring};
            SCompileOptions options;
            SCompileControls controls;
            SetDefaultCompileOptions(properties, options);
            SetDefaultCompileControls(properties, controls);
            // The slash parts options from controls, so " 3/ 12" means option 3 and control 12.
            // ASSERT stops at the first compile that differs, since one wrong rule could otherwise
            // fail thousands of times.
            ASSERT_EQ(Compare(options, kOptionRules, compile) + "/" +
                          Compare(controls, kControlRules, compile),
                      "/")
                << "family " << family << " client " << compile.client << " stage " << compile.stage
                << " level " << compile.level << " flags " << flags;
        }
}

} // namespace
} // namespace OXA
