/*
 * Checks that a rewrite pass leaves the behaviour of small text programs unchanged, as given and
 * with single operations varied. ExpectSameOfVariations splits a program into lines and puts in
 * the alternatives from VariationsOf one at a time. Each resulting program is built, its behaviour
 * recorded as text, the pass run on it in place and the behaviour recorded again. Both texts must
 * be equal where only integers or precise operations are involved; elsewhere AreAlike allows
 * floats a tolerance.
 */
#include "passes/rewriting.h"

#include "ir/type_codes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <regex>
#include <set>
#include <span>
#include <sstream>
#include <vector>

namespace OXA::TestTools {
namespace {

// "ScalarAdd r5 = r4, r3" in its parts.
struct Operation
{
    std::string name;
    std::string results;
    std::string sources;
};

// Each variation changes one thing and keeps the rest. "ScalarAdd r5 = r4, r3" gives eight: one
// with .sat, one predicated, and three ways to read each of r4 and r3. Names without Scalar in
// front or with 64 in them give none.
std::vector<std::string> VariationsOf(const Operation& operation)
{
    static const std::set<std::string> kMayRunForSome = {
        "ScalarAdd",    "ScalarMultiply",   "ScalarMultiplyAdd", "ScalarInterpolate",
        "ScalarExp2",   "ScalarReciprocal", "ScalarFraction",    "ScalarAnd",
        "ScalarAddS32", "ScalarShiftLeft",  "ScalarShiftRight"};
    // The lookahead leaves the comma to the next match, which has to start with it; otherwise r3
    // in "r4, r3" would be missed. Registers that already have a sign, bars or an index do not
    // match.
    static const std::regex kRegister(R"((^|, )(r\d+)(?=$|,|;| ))");
    const auto& [name, results, sources] = operation;
    std::vector<std::string> variations;
    if (!name.starts_with("Scalar") || name.find("64") != name.npos)
        return variations;
    const std::string start = name + " " + results, equals = " = ";
    if (results.find_first_of(",;/") == results.npos && !name.starts_with("ScalarBit")) {
        if (!results.ends_with(".sat"))
            variations.push_back(start + ".sat" + equals + sources);
        // r90 is the comparison that expectSame puts ahead of the program.
        if (kMayRunForSome.contains(name) && sources.find_first_of(";{") == sources.npos)
            variations.push_back(start + equals + sources + ", old r3; r90 {predicated}");
    }
    for (std::sregex_iterator i(sources.begin(), sources.end(), kRegister); i != std::sregex_iterator();
         ++i) {
        const std::string before = sources.substr(0, i->position(2)), reg = (*i)[2],
                          after = sources.substr(before.size() + reg.size());
        if (before.find(';') == before.npos)
            for (const std::string& read : {"-" + reg, "|" + reg + "|", reg + "[2]"})
                variations.push_back(start + equals + before + read + after);
    }
    // Counts that name all bits or none, and numbers beside which others get too large.
    static const std::regex kConstant(R"((^|, )(-?\d[\dxa-f.]*)(?=$|,|;| ))");
    for (std::sregex_iterator i(sources.begin(), sources.end(), kConstant); i != std::sregex_iterator();
         ++i) {
        const std::string before = sources.substr(0, i->position(2)), number = (*i)[2],
                          after = sources.substr(before.size() + number.size());
        static constexpr const char *kFloats[] = {"0", "1.0", "-1.0", "0.5"},
                                    *kIntegers[] = {"0", "1", "31", "32", "0x7fffffff", "0x80000000", "-1"};
        // The decimal point alone decides: 2.0 is replaced by the four floats, 2 by the seven
        // integers.
        const bool isFloat = number.find('.') != number.npos;
        for (const char* other : isFloat ? std::span<const char* const>(kFloats) : kIntegers)
            variations.push_back(start + equals + before + other + after);
    }
    return variations;
}

// Floats may differ by what rounding does to them, and by the sign of zero. Integers of a few bits are none.
bool IsAlike(const std::string& actual, const std::string& expected)
{
    // Differing words of eight characters are read as the hexadecimal bits of a float; all others
    // must match as text.
    if (actual == expected || actual.size() != 8 || expected.size() != 8)
        return actual == expected;
    const auto number = [](const std::string& text) {
        return std::bit_cast<float>(static_cast<uint32_t>(std::stoul(text, nullptr, 16)));
    };
    const float a = number(actual), b = number(expected);
    // An expected infinity or NaN accepts any result. Otherwise the margin is 0.001 up to a
    // magnitude of 1 and grows beyond it, to 0.2 for 200. Integers like 00000003 and 00000004 are
    // subnormal as floats and would fall within it, so subnormals are refused.
    return !std::isfinite(b) || (a == 0 && b == 0) ||
           (std::fpclassify(a) != FP_SUBNORMAL && std::fpclassify(b) != FP_SUBNORMAL &&
            std::fabs(a - b) <= 1e-3f * std::max(1.0f, std::fabs(b)));
}

// Whether only integers follow: what rules make of them is the same to the bit, even where those bits would
// be no number as a float.
bool IsExactBehind(const CIRInstruction& start)
{
    for (const CIRInstruction* ir = start.next; ir; ir = ir->next) {
        const SIROpcodeTraits& traits = TraitsOf(ir->opcode);
        if (IsFloat(traits.sourceType) || IsFloat(traits.resultType) ||
            (ir->DestinationCount() != 0 && IsFloat(ir->Destination(0).type)))
            return false;
    }
    return true;
}

bool AreAlike(const std::string& actual, const std::string& expected)
{
    std::istringstream a(actual), b(expected);
    std::string x, y;
    while (a >> x && b >> y)
        if (!IsAlike(x, y))
            return false;
    return a.eof() && !(b >> y);
}

} // namespace

void ExpectSameOfVariations(const std::string& program, RewriteRound round, RenderCoreFamily family)
{
    static const std::regex kOperation(R"(^\s*(\w+) ([^=]*?) = (.*?)\s*$)"), kCount(R"(\br1\b)"),
        kOneResult(R"(^\s*\w+ (r\d+)(?::\w+)?(/\w+)?(?:\.sat)?(?:;.*?)? = .*)");
    const auto expectSame = [&](const std::vector<std::string>& lines, bool isPrecise = false) {
        std::string varied = std::string(kValuesToRewrite) + "ScalarCompareS32 ; r90 = r1, 4 {less}\n";
        for (const std::string& each : lines)
            varied += each + "\n";
        const ProgramOfPath changed = ProgramToRewrite(varied, false, family);
        // Settled before the pass runs, which may change the instructions. r90 is defined last
        // before the program, so what follows it is the program alone.
        const bool isExact = isPrecise || IsExactBehind(*changed->chains.Definition(90));
        const std::string before = Behaviour(*changed);
        EXPECT_TRUE(Ok(changed.status) && Ok(RunPass<CRewritePass>(*changed, round)));
        const std::string after = Behaviour(*changed);
        EXPECT_TRUE(isExact ? after == before : AreAlike(after, before))
            << varied << ToText(changed.Graph()) << after << before;
    };
    // Shifts and masks leave nothing of small numbers; the bits of r4 reach from the first to the last.
    for (const std::string& text : {program, std::regex_replace(program, kCount, "r4")}) {
        std::vector<std::string> lines;
        std::istringstream stream(text);
        for (std::string line; std::getline(stream, line);)
            lines.push_back(line);
        expectSame(lines);
        // Others may read what the rule would leave out or change.
        std::vector<std::string> readAgain = lines;
        // "ScalarAdd r5.sat = r4, r3" adds " KeepAlive = r5" at the end, behind all definitions; a
        // suffix after a slash stays with the register.
        for (const std::string& line : lines)
            if (std::smatch parts; std::regex_match(line, parts, kOneResult))
                readAgain.push_back(" KeepAlive = " + parts[1].str() + parts[2].str());
        expectSame(readAgain);
        std::vector<std::string> precise = lines;
        for (std::string& line : precise)
            if (std::regex_match(line, kOperation) && line.find("KeepAlive") == line.npos)
                line += " {precise}";
        expectSame(precise, true);
        for (std::string& line : lines) {
            std::smatch parts;
            if (!std::regex_match(line, parts, kOperation))
                continue;
            const std::string original = line;
            // The parts are copied into the Operation before line is overwritten, because the
            // match points into line.
            for (const std::string& variation : VariationsOf({parts[1], parts[2], parts[3]})) {
                line = variation;
                expectSame(lines);
            }
            // Put back so that the next line is varied beside this one as it was given.
            line = original;
        }
    }
}

} // namespace OXA::TestTools
