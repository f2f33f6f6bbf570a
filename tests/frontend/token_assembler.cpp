/*
 * Turns the text of Direct3D 9 shaders into their tokens. `Assemble` cuts the text into lines and
 * hands them to one `Assembler`, whose `Line` takes off prefixes and chooses between version,
 * declaration, constant and instruction. Operands pass through `Destination` or `Source`, which
 * use `Parse` and `Named` to build register tokens, and everything is appended to one vector. The
 * version has to come first, because it replaces the tokens so far and decides how later addresses
 * are written. Unknown opcodes, registers and channels fail the test, while unknown suffixes throw
 * from the lookup in their map.
 */
#include "frontend/token_assembler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <map>
#include <optional>
#include <sstream>

namespace OXA::TestTools {
namespace {

// Set in every register token, and in the token for the usage of a declaration.
constexpr uint32_t kParameter = 1u << 31;
constexpr uint32_t kRelative = 1u << 13;
constexpr uint32_t kPredicated = 1u << 28, kPaired = 1u << 30;

// The low 16 bits are the opcode, and what stands above them selects a variant: "texldp" and
// "texldb" are both 66. The numbers 41 and 45 are missing because `Instruction` derives them from
// "if" and "break", and 31 because `Declare` writes it itself.
const std::map<std::string, uint32_t> kOpcodes = {
    {"nop", 0},
    {"mov", 1},
    {"add", 2},
    {"sub", 3},
    {"mad", 4},
    {"mul", 5},
    {"rcp", 6},
    {"rsq", 7},
    {"dp3", 8},
    {"dp4", 9},
    {"min", 10},
    {"max", 11},
    {"slt", 12},
    {"sge", 13},
    {"exp", 14},
    {"log", 15},
    {"lit", 16},
    {"dst", 17},
    {"lrp", 18},
    {"frc", 19},
    {"m4x4", 20},
    {"m4x3", 21},
    {"m3x4", 22},
    {"m3x3", 23},
    {"m3x2", 24},
    {"call", 25},
    {"callnz", 26},
    {"loop", 27},
    {"ret", 28},
    {"endloop", 29},
    {"label", 30},
    {"pow", 32},
    {"crs", 33},
    {"sgn", 34},
    {"abs", 35},
    {"nrm", 36},
    {"sincos", 37},
    {"rep", 38},
    {"endrep", 39},
    {"if", 40},
    {"else", 42},
    {"endif", 43},
    {"break", 44},
    {"mova", 46},
    {"defb", 47},
    {"defi", 48},
    {"texcoord", 64},
    {"texcrd", 64},
    {"texkill", 65},
    {"tex", 66},
    {"texld", 66},
    {"texbem", 67},
    {"texbeml", 68},
    {"texreg2ar", 69},
    {"texreg2gb", 70},
    {"texm3x2pad", 71},
    {"texm3x2tex", 72},
    {"texm3x3pad", 73},
    {"texm3x3tex", 74},
    {"texm3x3spec", 76},
    {"texm3x3vspec", 77},
    {"expp", 78},
    {"logp", 79},
    {"cnd", 80},
    {"def", 81},
    {"texreg2rgb", 82},
    {"texdp3tex", 83},
    {"texm3x2depth", 84},
    {"texdp3", 85},
    {"texm3x3", 86},
    {"texdepth", 87},
    {"cmp", 88},
    {"bem", 89},
    {"dp2add", 90},
    {"dsx", 91},
    {"dsy", 92},
    {"texldd", 93},
    {"setp", 94},
    {"texldl", 95},
    {"breakp", 96},
    {"phase", 0xFFFD},
    {"texldp", 66 | 1 << 16},
    {"texldb", 66 | 2 << 16},
};
// Their first operand is a source.
const char* const kWithoutResult[] = {"call", "callnz", "loop", "rep", "if", "label", "break", "breakp"};
const std::map<std::string, uint32_t> kComparisons = {{"gt", 1}, {"eq", 2}, {"ge", 3},
                                                      {"lt", 4}, {"ne", 5}, {"le", 6}};
// Flags begin at bit 20. The scale from bit 24 is a signed power of two in four bits: 1 for "x2",
// and 15, which is -1, for "d2".
const std::map<std::string, uint32_t> kResults = {{"sat", 1 << 20}, {"pp", 2 << 20},  {"centroid", 4 << 20},
                                                  {"x2", 1 << 24},  {"x4", 2 << 24},  {"x8", 3 << 24},
                                                  {"d2", 15 << 24}, {"d4", 14 << 24}, {"d8", 13 << 24}};
const std::map<std::string, uint32_t> kUsages = {
    {"position", 0}, {"blendweight", 1}, {"blendindices", 2}, {"normal", 3},     {"psize", 4},
    {"texcoord", 5}, {"tangent", 6},     {"binormal", 7},     {"tessfactor", 8}, {"positiont", 9},
    {"color", 10},   {"fog", 11},        {"depth", 12},       {"sample", 13},
};
const std::map<std::string, uint32_t> kTextures = {{"2d", 2}, {"cube", 3}, {"volume", 4}};
// By type and number.
const std::map<std::string, std::pair<uint32_t, uint32_t>> kNamed = {
    {"a0", {3, 0}},  {"oPos", {4, 0}},   {"oFog", {4, 1}},  {"oPts", {4, 2}},
    {"aL", {15, 0}}, {"oDepth", {9, 0}}, {"vPos", {17, 0}}, {"vFace", {17, 1}},
};
// "oT" and "o" are two spellings of the same type.
const std::map<std::string, uint32_t> kNumbered = {
    {"r", 0}, {"v", 1},  {"c", 2},  {"t", 3},  {"oD", 5}, {"oT", 6}, {"o", 6},
    {"i", 7}, {"b", 14}, {"s", 10}, {"l", 18}, {"oC", 8}, {"p", 19},
};
// These go to bit 24. `Source` adds 1 for a minus, so "_bx2" is 4 and its negation 5.
const std::map<std::string, uint32_t> kModifiers = {{"_bias", 2}, {"_bx2", 4}, {"_x2", 7},
                                                    {"_dz", 9},   {"_dw", 10}, {"_abs", 11}};

// The type is split: its low three bits go to bit 28, the rest to bit 11. For "s1", type 10 gives
// 2 and 1, and the token is 0xA0000801.
uint32_t Register(uint32_t type, uint32_t number)
{
    return kParameter | (type & 7) << 28 | (type >> 3) << 11 | number;
}

uint32_t Channel(char name)
{
    const std::string names = "xyzwrgba";
    const size_t place = names.find(name);
    EXPECT_NE(place, std::string::npos) << name;
    // Colour names fall on the same numbers as xyzw: "g" is at place 5 and gives 1. An unknown
    // letter fails the test and goes on as 3.
    return place % 4;
}

// Two bits for each of four channels. The last name is repeated when there are fewer: "xy" reads
// x, y, y, y, which is 0x54 before the shift. No names mean xyzw in order.
uint32_t Swizzle(const std::string& channels)
{
    uint32_t swizzle = 0;
    for (uint32_t i = 0; i < 4; ++i)
        swizzle |= channels.empty() ? i << 2 * i
                                    : Channel(channels[std::min<size_t>(i, channels.size() - 1)]) << 2 * i;
    return swizzle << 16;
}

// One bit for each channel, in whatever order they are named: "xz" is 5. No names mean all four.
uint32_t Mask(const std::string& channels)
{
    uint32_t mask = 0;
    for (const char channel : channels)
        mask |= 1 << Channel(channel);
    return (channels.empty() ? 15 : mask) << 16;
}

std::string Trimmed(const std::string& text)
{
    const size_t first = text.find_first_not_of(" \t");
    return first == std::string::npos ? "" : text.substr(first, text.find_last_not_of(" \t") - first + 1);
}

// Empty text gives no parts at all, so "nop" has no operands. Empty parts between two separators
// are kept.
std::vector<std::string> Split(const std::string& text, char separator)
{
    std::vector<std::string> parts;
    std::istringstream stream(text);
    for (std::string part; std::getline(stream, part, separator);)
        parts.push_back(Trimmed(part));
    return parts;
}

class Assembler
{
public:
    std::vector<uint32_t> tokens;

    // The plus has to be taken off before the predicate, as in "+(p0) mov r0, r1". Only
    // `Instruction` gets the predicate and the flags; the other kinds of line ignore them.
    void Line(std::string line)
    {
        uint32_t flags = 0;
        if (line.starts_with("+")) {
            flags |= kPaired;
            line = Trimmed(line.substr(1));
        }
        std::string predicate;
        if (line.starts_with("(")) {
            predicate = line.substr(1, line.find(')') - 1);
            line = Trimmed(line.substr(line.find(')') + 1));
            flags |= kPredicated;
        }
        // The first space ends the name, so suffixes must follow it without one. A line without a
        // space is all name.
        const size_t space = std::min(line.find(' '), line.size());
        const std::vector<std::string> names = Split(line.substr(0, space), '_');
        const std::vector<std::string> operands = Split(line.substr(space), ',');
        const std::string& name = names[0];
        if (name == "vs" || name == "ps")
            return Version(names);
        if (name == "dcl")
            return Declare(names, operands);
        if (name == "def" || name == "defi" || name == "defb")
            return Define(name, operands);
        Instruction(names, operands, predicate, flags);
    }

private:
    // "vs_1_1", or "ps_0_0" for texture stages.
    void Version(const std::vector<std::string>& names)
    {
        const auto number = [&](size_t i) { return static_cast<uint32_t>(std::stoul(names.at(i))); };
        // "vs_1_1" becomes 0xFFFE0101. This assigns rather than appends, so tokens from earlier
        // lines are lost.
        tokens = {(names[0] == "vs" ? 0xFFFE0000 : 0xFFFF0000) | number(1) << 8 | number(2)};
        // True for vertex shaders below 2.0 only, since tokens of pixel shaders begin at
        // 0xFFFF0000.
        isFirstModel_ = tokens[0] < 0xFFFE0200;
    }

    // "dcl_texcoord1_centroid v0.xy"
    void Declare(const std::vector<std::string>& names, const std::vector<std::string>& operands)
    {
        uint32_t declared = kParameter, result = 0;
        for (size_t i = 1; i < names.size(); ++i) {
            // Splits the index from the usage: "texcoord1" gives "texcoord" and 1. Textures are
            // looked up by the whole name instead, as "2d" has a digit of its own.
            const size_t digit = std::min(names[i].find_last_not_of("0123456789") + 1, names[i].size());
            const std::string usage = names[i].substr(0, digit);
            if (kTextures.contains(names[i]))
                declared |= kTextures.at(names[i]) << 27;
            else if (kUsages.contains(usage))
                declared |= kUsages.at(usage) |
                            (digit < names[i].size() ? std::stoul(names[i].substr(digit)) : 0) << 16;
            else
                result |= kResults.at(names[i]);
        }
        // The example above gives 31, then 0x80010005 for the usage with its index, then
        // 0x90430000 for v0 with mask 3 and the centroid flag.
        tokens.insert(tokens.end(), {31, declared});
        Destination(operands.at(0), result);
    }

    void Define(const std::string& name, const std::vector<std::string>& operands)
    {
        tokens.push_back(kOpcodes.at(name));
        Destination(operands.at(0), 0);
        // Floats are stored as their bits, so "1" in a "def" is 0x3F800000, but plain 1 in a
        // "defi". As many values are written as the line has.
        for (size_t i = 1; i < operands.size(); ++i)
            tokens.push_back(name == "def"
                                 ? std::bit_cast<uint32_t>(std::strtof(operands[i].c_str(), nullptr))
                                 : static_cast<uint32_t>(std::stol(operands[i])));
    }

    void Instruction(const std::vector<std::string>& names, const std::vector<std::string>& operands,
                     const std::string& predicate, uint32_t flags)
    {
        const std::string& name = names[0];
        // Nothing is written for an unknown name, and the lines after it are still assembled.
        if (!kOpcodes.contains(name)) {
            ADD_FAILURE() << name;
            return;
        }
        uint32_t opcode = kOpcodes.at(name), result = 0;
        for (size_t i = 1; i < names.size(); ++i) {
            if (kComparisons.contains(names[i])) {
                // "if_lt" and "break_lt" are instructions of their own.
                opcode += name == "setp" ? 0 : 1;
                // "if_lt" becomes 41 with 4 from bit 16 on, 0x40029. "setp" keeps its own opcode
                // and takes only the comparison.
                opcode |= kComparisons.at(names[i]) << 16;
            } else {
                result |= kResults.at(names[i]);
            }
        }
        tokens.push_back(opcode | flags);
        // Decides whether the first operand gets a mask or a swizzle, which share bits of the
        // token.
        const bool writes = std::ranges::find(kWithoutResult, name) == std::end(kWithoutResult);
        for (size_t i = 0; i < operands.size(); ++i) {
            if (i == 0 && writes)
                Destination(operands[i], result);
            else
                Source(operands[i]);
            // The predicate comes right after the first operand: "(p0) mov r0, r1" is written as
            // opcode, r0, p0, r1.
            if (i == 0 && !predicate.empty())
                Source(predicate);
        }
    }

    // Whole names go first, since "a0" or "vPos" cannot be found by letters and number.
    uint32_t Named(const std::string& name)
    {
        if (kNamed.contains(name))
            return Register(kNamed.at(name).first, kNamed.at(name).second);
        const size_t digit = name.find_first_of("0123456789");
        const std::string type = name.substr(0, digit);
        if (!kNumbered.contains(type)) {
            ADD_FAILURE() << name;
            return 0;
        }
        // No digits mean number 0, which the "c" of "c[a0.x + 3]" depends on.
        return Register(kNumbered.at(type), digit == std::string::npos
                                                ? 0
                                                : static_cast<uint32_t>(std::stoul(name.substr(digit))));
    }

    // "c[a0.x + 3].xyz": the token of the base, that of the address, and the channels.
    struct Operand
    {
        // The address is empty unless the operand has brackets.
        uint32_t token;
        std::optional<uint32_t> address;
        std::string channels;
    };
    Operand Parse(const std::string& text)
    {
        if (const size_t open = text.find('['); open != std::string::npos) {
            const size_t close = text.find(']');
            const std::vector<std::string> sum = Split(text.substr(open + 1, close - open - 1), '+');
            const std::vector<std::string> address = Split(sum.at(0), '.');
            const uint32_t offset = sum.size() > 1 ? static_cast<uint32_t>(std::stoul(sum[1])) : 0;
            // The offset is added to the number of the base, so "c[a0.x + 3]" and "c3[a0.x]" have
            // the same token, 0xA0002003. The address reads x if it names no channel.
            return {(Named(text.substr(0, open)) + offset) | kRelative,
                    Named(address[0]) | Swizzle(address.size() > 1 ? address[1] : "x"),
                    text.size() > close + 1 ? text.substr(close + 2) : ""};
        }
        const size_t dot = std::min(text.find('.'), text.size());
        return {Named(text.substr(0, dot)), {}, dot < text.size() ? text.substr(dot + 1) : ""};
    }

    // "half r0": 16 bits are enough.
    static uint32_t TakePrecision(std::string& text)
    {
        // Removes the word from the text of the caller, so it has to run before signs and
        // registers are looked for: "half -r0".
        constexpr std::string_view kHalf = "half ";
        const bool isHalf = text.starts_with(kHalf);
        text.erase(0, isHalf ? kHalf.size() : 0);
        return uint32_t{isHalf} << 14;
    }

    void Destination(std::string text, uint32_t result)
    {
        result |= TakePrecision(text);
        const Operand operand = Parse(text);
        tokens.push_back(operand.token | Mask(operand.channels) | result);
        // The address has to follow its register at once, before the token of the next operand.
        if (operand.address)
            tokens.push_back(*operand.address);
    }

    // Peels the text from outside in: precision, minus, "!" or "1-", then the suffix. What is left
    // for `Parse` is a register with its channels.
    void Source(std::string text)
    {
        const uint32_t precision = TakePrecision(text);
        uint32_t modifier = 0;
        const bool isNegated = text.starts_with("-");
        if (isNegated)
            text = text.substr(1);
        if (text.starts_with("!")) {
            text = text.substr(1);
            modifier = 13;
        }
        if (text.starts_with("1-")) {
            text = text.substr(2);
            modifier = 6;
        }
        // The suffix stands before the channels and is cut out between them: "r0_bx2.x" becomes
        // "r0.x".
        const size_t mark = text.find('_');
        if (mark != std::string::npos) {
            const size_t end = std::min(text.find('.', mark), text.size());
            modifier = kModifiers.at(text.substr(mark, end - mark));
            text.erase(mark, end - mark);
        }
        const Operand operand = Parse(text);
        // A minus alone makes modifier 1, and "-r0_bias" makes 3.
        tokens.push_back(operand.token | precision | Swizzle(operand.channels) |
                         (modifier + isNegated) << 24);
        // In vertex shaders of model 1 the relative bit says it all, and a token for the address
        // would be read as the next operand.
        if (operand.address && !isFirstModel_)
            tokens.push_back(*operand.address);
    }

    bool isFirstModel_ = false; // of vertex shaders
};

} // namespace

std::vector<uint32_t> Assemble(const std::string& text)
{
    std::string lines = text;
    // Semicolons end lines too, so a whole program fits in one string.
    std::ranges::replace(lines, ';', '\n');
    // One object for all lines, since the version has to be remembered until the last of them.
    Assembler assembler;
    for (const std::string& line : Split(lines, '\n'))
        if (!line.empty())
            assembler.Line(line);
    // The end token is added here, so the text needs no line for it; empty text gives this token
    // alone.
    assembler.tokens.push_back(0xFFFF);
    return assembler.tokens;
}

} // namespace OXA::TestTools
