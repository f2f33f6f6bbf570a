// Random compute shaders whose variables have types, as compilers of GLSL write them: floats and integers of
// any precision, booleans, doubles and integers of 64 bits. Components of one register may have different
// ones. The same numbers stand in the program, in constants and in memory.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "frontend/compute_client.h"
#include "il/program.h"
#include "shared/draws.h"
#include "shared/failures.h"
#include "shared/il_interpreter.h"
#include "shared/random_programs.h"
#include "shared/statement_text.h"

#include <set>
#include <sstream>

namespace OXA::TestTools {
namespace {

enum Type : uint8_t
{
    Float,
    Integer,
    Half,
    Boolean,
    Short,
    MixedTypes, // those above lie side by side
    Double = MixedTypes,
    Long,
};

// Variables begin with r0, and behind them come the elements of an array.
constexpr uint32_t kMixed = 6, kElements = 4, kDoubles = kMixed + kElements, kLongs = kDoubles + 1,
                   kVariables = kLongs + 1;
constexpr uint32_t kScratch = 9, kIndex = 11, kFirstCounter = 12, kNumbers = 30, kMostDepth = 2,
                   kFunctions = 2, kMostLanes = 40;
constexpr uint32_t kInputs = 1, kResults = 0; // buffers

// What the client's numbers are, by their register.
enum Given : uint32_t
{
    Floats,
    Integers,
    Shorts,
    DoubleNumbers,
    LongNumbers,
    GivenCount
};

// %r is the result, and the same register %o; %f, %i, %b, %s, %d and %l are sources of a type, %n is a
// negative integer, %z the bits of a float, and %= has the result's own type. %t and %u have no type. %?
// compares somehow.
struct Row
{
    const char* results; // the types that it gives
    const char* text;
};
constexpr Row kRows[] = {
    {"f", "AddFloat %r = %f, %f"},
    {"f", "AddFloat sat %r = %f, %f"},
    {"f", "MultiplyFloat %r = %f, %f"},
    {"f", "MultiplyAddFloat %r = %f, %f, %f"},
    {"f", "MaximumFloat %r = %f, %f"},
    {"f", "MinimumFloat %r = %f, %f"},
    {"f", "ClampFloat %r = %f, -3.0, 5.5"},
    {"f", "RoundDown %r = %f"},
    {"f", "RoundNearestEven %r = %f"},
    {"f", "RoundTowardZero %r = %f"},
    {"f", "Fraction %r = %f"},
    {"f", "SignFloat %r = %f"},
    {"f", "Lerp %r = %f, %f, %f"},
    {"f", "Dot3 %r = %f, %f"},
    {"f", "Dot4 %t.x = %f, %f\nDot4 %t.y = %f, %f\nMoveFloat %r = %t.xyxy"},
    {"f", "MoveFloat %r = %f"},
    {"f", "IntToFloat %r = %s"},
    {"f", "And %t = %i, 127\nUIntToFloat %r = %t"},
    {"f", "BitFieldExtractInt %t = 7, (0, 8, 16, 24), %i\nIntToFloat %r = %t"},
    {"f", "And %t = %b, 1065353216\nMoveFloat %r = %t"},
    {"f", "And %t = %z, 2147483647\nMoveFloat %r = %t"},
    {"f", "ExclusiveOr %t = %z, -2147483648\nAddFloat %r = %t, %f"},
    {"f", "FloatToHalf %t = %f\nHalfToFloat %r = %t"},
    {"f", "CompareSelectFloat%? %r = %f, %f, %=, %="},
    {"f", "DoubleToFloat %r = %d"},
    {"fisb", "CompareSelectInt%? %r = %i, %i, %=, %="},
    {"fisb", "ConditionalMove.NonZero %r = %b, %=, %="},
    {"fisb", "ConditionalMove.Zero %r = %i, %=, %="},
    {"fisb", "Move %r = %="},
    {"fisb", "Move %t = %=\nMove %r = %t"},

    {"i", "AddInt %r = %i, %i"},
    {"i", "AddInt %r = %i, %n"},
    {"i", "MultiplyAddUInt %r = %i, %i, %i"},
    {"i", "MultiplyInt %r, null = %i, %i"},
    {"i", "MultiplyUInt null, %r = %i, %i"},
    {"i", "Or %t = %i, 1\nDivideUInt %r, null = %i, %t"},
    {"i", "Or %t = %s, 1\nDivideInt null, %r = %i, %t"},
    {"i", "MaximumInt %r = %i, %i"},
    {"i", "MinimumUInt %r = %i, %i"},
    {"i", "ClampInt %r = %i, -128, 127"},
    {"ib", "And %r = %=, %="},
    {"ib", "Or %r = %=, %="},
    {"isb", "ExclusiveOr %r = %=, %="},
    {"isb", "Not %r = %="},
    {"i", "And %r = %i, 65535"},
    {"i", "And %r = %i, 1"},
    {"i", "And %r = %b, 1"},
    {"i", "ShiftLeft %r = %i, %i"},
    {"i", "ShiftRightLogical %r = %i, (16, 8, 31, 1)"},
    {"i", "ShiftRightArithmetic %r = %i, %i"},
    {"i", "BitFieldExtractUInt %r = 8, (0, 8, 16, 24), %i"},
    {"i", "BitFieldExtractInt %r = (16, 5, 1, 8), 16, %i"},
    {"i", "BitFieldInsert %r = 8, (0, 8, 16, 24), %i, %i"},
    {"i", "BitReverse %r = %i"},
    {"i", "BitCount %r = %i"},
    {"i", "FirstBitLow %r = %i"},
    {"i", "FirstBitHighSigned %r = %i"},
    {"i", "AddCarryUInt %r, null = %i, %i"},
    {"i", "SubtractBorrowUInt null, %r = %i, %i"},
    {"i", "MoveInt %r = %s"},
    {"i", "FloatToUInt %r = %f"},
    {"i", "Move %r = %z"},
    {"i", "FloatToHalf %t = %z\nShiftLeft %u = %t.yxwz, 16\nOr %r = %t, %u"},
    {"i", "MultiplyFloat sat %t = %f, 0.5\nMultiplyFloat %t = %t, 255.0\nRoundNearestEven %t = %t\n"
          "FloatToUInt %t = %t\nBitFieldInsert %r = 8, 8, %t.yxwz, %t"},
    {"i", "DoubleToInt %r = %d"},
    {"i", "Move %r = %l"},

    {"is", "FloatToInt %r = %f"},
    {"s", "AddInt %r = %s, %s"},
    {"s", "MultiplyInt null, %r = %s, %s"},
    {"s", "MultiplyAddInt %r = %s, %s, %s"},
    {"s", "MaximumInt %r = %s, %s"},
    {"s", "MinimumInt %r = %s, %s"},
    {"s", "And %r = %s, %s"},
    {"s", "ShiftLeft %r = %s, 3"},
    {"s", "ShiftRightArithmetic %r = %s, 2"},
    {"s", "NegateInt %r = %s"},
    {"s", "And %t = %i, 100\nMoveInt %r = %t"},
    {"s", "BitFieldExtractInt %t = 8, 8, %i\nMoveInt %r = %t"},

    {"b", "CompareFloat%? %r = %f, %f"},
    {"b", "CompareInt%? %r = %i, %i"},
    {"b", "CompareInt%? %r = %s, %s"},
    {"b", "CompareUInt%? %r = %i, %i"},
    {"b", "CompareInt.NotEqual %r = %i, 0"},
    {"b", "CompareDouble%? %r = %d, %d"},

    {"d", "AddDouble %r = %d, %d"},
    {"d", "MultiplyDouble %r = %d, %d"},
    {"d", "MultiplyAddDouble %r = %d, %d, %d"},
    {"d", "MaximumDouble %r = %d, %d"},
    {"d", "MoveDouble %r = %d"},
    {"d", "ConditionalMoveDouble %r = %b, %d, %d"},
    {"d", "FloatToDouble %r = %f"},
    {"d", "IntToDouble %r = %i"},
    {"d", "UIntToDouble %r = %i"},

    {"l", "AddInt64 %r = %l, %l"},
    {"l", "SubtractUInt64 %r = %l, %l"},
    {"l", "Move %r = %i"},
};
// Earlier chips only add and compare numbers of 64 bits.
constexpr Row kLongRows[] = {
    {"b", "CompareInt64%? %r = %l, %l"},
    {"b", "CompareUInt64%? %r = %l, %l"},
    {"f", "ShiftRightArithmetic64 %t = %l, (58, 0, 60, 0)\nInt64ToFloat %r = %t"},
    {"i", "Int64ToInt %r = %l"},
    {"d", "ShiftRightArithmetic64 %t = %l, (20, 0, 31, 0)\nInt64ToDouble %r = %t"},
    {"l", "MoveInt64 %r = %l"},
    {"l", "SelectInt64 %r = %b, %l, %l"},
    {"l", "MaximumInt64 %r = %l, %l"},
    {"l", "MinimumUInt64 %r = %l, %l"},
    {"l", "And64 %r = %l, %l"},
    {"l", "ExclusiveOr64 %r = %l, %l"},
    {"l", "ShiftLeft64 %r = %l, (3, 0, 33, 0)"},
    {"l", "ShiftRightLogical64 %r = %l, (32, 0, 7, 0)"},
    {"l", "IntToInt64 %r = %i"},
    {"l", "UIntToUInt64 %r = %i"},
    {"l", "FloatToInt64 %r = %f"},
};

constexpr const char* kComparisons[] = {".Greater", ".Equal",    ".GreaterEqual",
                                        ".Less",    ".NotEqual", ".LessEqual"};
constexpr char kComponents[] = "xyzw";

using Block = std::vector<StatementText>;

// Which type a component has all the time. In half of the programs all of a register have one.
struct Types
{
    uint32_t seed;

    Type Of(uint32_t variable, uint32_t component) const
    {
        const uint32_t first = std::min(variable, kMixed);
        return variable == kDoubles ? Double
               : variable == kLongs ? Long
                                    : static_cast<Type>((first + (seed % 2 ? component : 0)) % MixedTypes);
    }
};
char LetterOf(Type type) { return "fifbsdl"[type]; }
bool IsShort(Type type) { return type == Half || type == Short; }
std::string NameOf(uint32_t variable)
{
    return variable < kMixed     ? "r" + std::to_string(variable)
           : variable < kDoubles ? "x0[" + std::to_string(variable - kMixed) + "]"
                                 : "r" + std::to_string(variable - kElements);
}

class Generator : Draws
{
public:
    Generator(uint32_t seed, bool hasLongs) : Draws(seed), types_{seed}
    {
        rows_.assign(std::begin(kRows), std::end(kRows));
        if (hasLongs)
            rows_.insert(rows_.end(), std::begin(kLongRows), std::end(kLongRows));
        for (uint32_t i = 0; i < kFunctions; ++i) {
            function_ = kFunctions - i; // which call those behind them
            functions.insert(functions.begin(), MakeBlock(1));
        }
        function_ = 0;
        main = MakeBlock(0);
    }

    Block main;
    std::vector<Block> functions;

private:
    template <class List>
    auto OneOf(const List& list)
    {
        return list[Below(static_cast<uint32_t>(std::size(list)))];
    }

    // --- Operands
    std::string Number(Given given, uint32_t components = 15)
    {
        std::string text = "@" + std::to_string(given) + ".";
        if (given >= DoubleNumbers)
            return text + OneOf(std::array{"xyzw", "zwxy", "xyxy"});
        for (uint32_t c = 0; c < 4;)
            if (const uint32_t chosen = Below(4); components >> chosen & 1)
                ++c, text += kComponents[chosen];
        return text;
    }
    std::string Variable(char letter, char modifier, Type own)
    {
        const auto isWanted = [&](Type type) {
            return letter == '='   ? type == own
                   : letter == 's' ? type == Short
                   : letter == 'i' ? type == Integer || type == Boolean
                                   : LetterOf(type) == letter;
        };
        for (uint32_t i = 0, first = Below(4 * kVariables);; ++i) {
            const uint32_t variable = (first + i) / 4 % kVariables, component = (first + i) % 4;
            const Type type = types_.Of(variable, component);
            if (!isWanted(type))
                continue;
            const bool isChosen = variable >= kMixed && variable < kDoubles && Chance();
            std::string text = isChosen ? "x0[r11.x]" : NameOf(variable);
            text = (IsShort(type) ? "half " : "") + std::string(modifier & 1 ? "-" : "") +
                   (modifier & 2 ? "|" : "") + text + ".";
            if (type >= Double)
                return text + OneOf(std::array{"xyzw", "xyzw", "zwxy", "xyxy", "zwzw"});
            for (uint32_t c = 0; c < 4;)
                if (const uint32_t chosen = Chance() ? c : Below(4); types_.Of(variable, chosen) == type)
                    ++c, text += kComponents[chosen];
            return text + (modifier & 2 ? "|" : "");
        }
    }
    std::string Source(char letter, Type own)
    {
        if (letter == 'z') { // zeros may have any sign
            before_ = "MoveFloat r10 = " + Source('f', own) +
                      "\nCompareFloat.NotEqual r9 = r10, 0.0\nAnd r9 = r9, r10\n";
            return "r9";
        }
        const char kind = letter == '=' ? LetterOf(own) : letter;
        const bool isNegative = letter == 'n';
        const char modifier = isNegative ? 1 : letter == 'f' && Chance(4) ? 1 + Below(3) : 0;
        if (kind == 'b' || !Chance(4))
            return Variable(isNegative ? 'i' : letter, modifier, own);
        return kind == 'f'                   ? Number(Floats)
               : kind == 's' || own == Short ? Number(Shorts)
               : kind == 'd'                 ? Number(DoubleNumbers)
               : kind == 'l'                 ? Number(LongNumbers)
                                             : Number(Integers);
    }

    // --- Statements
    std::string Fill(const std::string& text, Type type, const std::string& variable, uint32_t mask)
    {
        std::string filled;
        for (size_t i = 0; i < text.size(); ++i) {
            if (text[i] != '%') {
                filled += text[i];
                continue;
            }
            const char letter = text[++i];
            if (letter == 'r') {
                filled += (IsShort(type) ? "half " : "") + variable + ".";
                for (uint32_t c = 0; c < 4; ++c)
                    filled += mask >> c & 1 ? std::string(1, kComponents[c]) : "";
            } else if (letter == 'o') { // others have other types
                filled += (IsShort(type) ? "half " : "") + variable + ".";
                for (uint32_t c = 0; c < 4; ++c)
                    filled += kComponents[mask >> c & 1 ? c : std::countr_zero(mask)];
            } else if (letter == '?') {
                filled += OneOf(kComparisons);
            } else if (letter == 't' || letter == 'u') {
                filled += "r" + std::to_string(kScratch + (letter == 'u'));
            } else {
                filled += Source(letter, type);
            }
        }
        return filled;
    }

    StatementText Operation()
    {
        if (Chance(12))
            return {Fill("And r11.x = %i, 3", Integer, "", 0)};
        const uint32_t variable = Below(kVariables), first = Below(4);
        const Type type = types_.Of(variable, first);
        const bool isChosen = variable >= kMixed && variable < kDoubles && Chance();
        const char letter = type == Short ? 's' : LetterOf(type);
        std::vector<std::string> possible;
        for (const Row& row : rows_)
            if (std::string_view(row.results).find(letter) != std::string_view::npos)
                possible.push_back(row.text);
        std::string text = possible[Below(static_cast<uint32_t>(possible.size()))];
        uint32_t mask = 0;
        for (uint32_t c = 0; c < 4; ++c)
            if (c == first || (Chance() && types_.Of(variable, c) == type))
                mask |= 1u << c;
        const bool readsPairs = text.find("%d") != text.npos || text.find("%l") != text.npos;
        if (type >= Double)
            mask = OneOf(std::array{3u, 12u, 15u});
        else if (readsPairs && text.find("Move ") == text.npos) // which give one number for two components
            while (std::popcount(mask) > 2)
                mask &= mask - 1;
        if (letter == 'f' && !Chance(4))
            text += Chance() ? "\nClampFloat %r = %o, -64.0, 64.0"
                             : "\nRoundNearestEven %r = %o\nClampFloat %r = %o, -16.0, 16.0";
        if (letter == 's' && !Chance(4))
            text += "\nClampInt %r = %o, -100, 100";
        text = Fill(text, type, isChosen ? "x0[r11.x]" : NameOf(variable), mask);
        return {std::exchange(before_, {}) + text};
    }

    std::string Condition(const std::string& opcode)
    {
        constexpr const char* kConditions[] = {".NonZero %b", ".Zero %b", ".NonZero %i"};
        return Fill(opcode + OneOf(kConditions), Boolean, "", 0);
    }

    Block MakeBlock(uint32_t depth)
    {
        Block block;
        for (uint32_t count = 2 + Below(depth == 0 ? 8 : 4); count > 0; --count) {
            const uint32_t kind = Below(depth < kMostDepth ? 16 : 12);
            const uint32_t counter = kFirstCounter + function_ * (kMostDepth + 1) + depth;
            const std::string rounds = "r" + std::to_string(counter) + ".x";
            if (kind == 15) {
                block.push_back(
                    {Condition("If"), MakeBlock(depth + 1), "Else", MakeBlock(depth + 1), "EndIf"});
            } else if (kind == 14) {
                block.push_back({Condition("If"), MakeBlock(depth + 1), {}, {}, "EndIf"});
            } else if (kind == 13) {
                block.push_back({Fill("And %t.x = %i, 3\nSwitch %t.x\nCase 1", Integer, "", 0),
                                 MakeBlock(depth + 1), "Break\nCase 2\nDefault", MakeBlock(depth + 1),
                                 "EndSwitch"});
            } else if (kind == 12) {
                ++loops_;
                Block body = MakeBlock(depth + 1);
                --loops_;
                block.push_back({"Move " + rounds + " = " + std::to_string(1 + Below(4)) +
                                     "\nLoop\nBreakConditional.Zero " + rounds + "\nAddInt " + rounds +
                                     " = " + rounds + ", -1",
                                 std::move(body),
                                 {},
                                 {},
                                 "EndLoop"});
            } else if (kind == 11 && loops_ != 0) {
                block.push_back({Condition(Chance() ? "BreakConditional" : "ContinueConditional")});
            } else if (kind == 10 && function_ < kFunctions) {
                block.push_back({"Call #" + std::to_string(function_ + Below(kFunctions - function_))});
            } else {
                block.push_back(Operation());
            }
        }
        return block;
    }

    const Types types_;
    std::vector<Row> rows_;
    uint32_t function_ = 0, loops_ = 0;
    std::string before_; // what an operation needs
};

// --- Where the numbers are
enum class Place
{
    Memory,
    Constants,
    Text,
    Mixed, // each operand somewhere else
};

uint32_t NumberAt(uint32_t given, uint32_t component, uint32_t lane, uint32_t seed)
{
    constexpr uint32_t kIntegers[] = {0,       1,       2,          5,          8,      31,
                                      32,      0x7F,    0x80,       0xFF,       0x7FFF, 0x8000,
                                      0xFFFF,  0x10000, ~0u,        0x3F800000, 100000, 0x3C00,
                                      0x12345, ~1u,     0x7FFFFFFF, 0x80000000, 3,      0xFFFF8000};
    const uint32_t hash = ((seed * 64 + lane) * 32 + given * 4 + component) * 0x9E3779B1u,
                   mixed = (hash ^ hash >> 15) * 0x85EBCA6B >> 8;
    const float number = static_cast<float>(mixed % 33) / 2 - 8;
    switch (given) {
    case Floats:
        return std::bit_cast<uint32_t>(number);
    case Shorts:
        return mixed % 201 - 100;
    case DoubleNumbers:
        return static_cast<uint32_t>(std::bit_cast<uint64_t>(static_cast<double>(number)) >> 32) *
               (component % 2);
    default:
        return kIntegers[mixed % std::size(kIntegers)];
    }
}

std::string Placed(const std::string& text, Place place, uint32_t seed)
{
    std::string placed;
    uint32_t number = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '@') {
            placed += text[i];
            continue;
        }
        const uint32_t given = text[i + 1] - '0', choice = (++number + seed) * 0x9E3779B1u >> 8;
        const Place own = place == Place::Mixed ? static_cast<Place>(choice % 3) : place;
        if (own != Place::Text) {
            placed +=
                own == Place::Memory ? "r" + std::to_string(kNumbers + given) : "c" + std::to_string(given);
            ++i;
            continue;
        }
        std::string values;
        for (i += 3; text[i] >= 'w' && text[i] <= 'z'; ++i) {
            const uint32_t component = text[i] == 'w' ? 3 : text[i] - 'x',
                           value = NumberAt(given, component, 0, seed);
            values += (values.empty() ? "" : ", ") + (given == Floats
                                                          ? std::to_string(std::bit_cast<float>(value))
                                                          : std::to_string(static_cast<int32_t>(value)));
        }
        placed += values.find(',') == values.npos ? values : "(" + values + ")";
        --i;
    }
    return placed;
}

struct Program
{
    uint32_t seed;
    RenderCoreFamily family;
    OPTIMIZER_LEVEL level;
    Generator statements{seed, family >= RenderCoreFamily::FamC};

    Place place = static_cast<Place>((seed / 3 + static_cast<uint32_t>(family)) % 4);
    uint32_t lanes = std::array{8u, 16u, 24u, kMostLanes}[seed / 5 % 4];
    std::string begin = {}, end = {}; // around the main program

    std::string Text()
    {
        begin = "MultiplyUInt null, r9.x = v0.x, " + std::to_string(16 * GivenCount) + "\n";
        for (uint32_t i = 0; i < GivenCount; ++i)
            begin += "LoadRaw r" + std::to_string(kNumbers + i) + " = r9.x, u1\nAddInt r9.x = r9.x, 16\n";
        begin += "And r11.x = v0.x, 3\n";
        end = "MultiplyUInt null, r10.x = v0.x, " + std::to_string(16 * kVariables) + "\n";
        const Types types = {seed};
        for (uint32_t variable = 0; variable < kVariables; ++variable) {
            for (uint32_t c = 0; c < 4; ++c) {
                const Type type = types.Of(variable, c);
                const std::string component = std::string(".") + kComponents[c],
                                  name = (IsShort(type) ? "half " : "") + NameOf(variable) + component,
                                  move = IsShort(type) ? type == Half ? "MoveFloat " : "MoveInt " : "Move ";
                constexpr Given kFirst[] = {Floats, Integers,      Floats,     Integers,
                                            Shorts, DoubleNumbers, LongNumbers};
                const std::string value = "@" + std::to_string(kFirst[type]) + component;
                begin += type == Boolean ? "CompareInt.Less " + name + " = " + value + ", 20\n"
                                         : move + name + " = " + value + "\n";
                end += move + "r9" + component + " = " + name + "\n";
            }
            end += "StoreRaw u0 = r10.x, r9\nAddInt r10.x = r10.x, 16\n";
        }
        end += "Return\n";
        return Placed(begin + ToText(statements.main) + end + Functions(), place, seed);
    }
    // What differs from program to program.
    std::string OwnText() const
    {
        return Placed(ToText(statements.main) + "--\n" + Functions(), place, seed);
    }

    std::string Functions() const
    {
        std::string text;
        for (uint32_t i = 0; i < kFunctions; ++i)
            text += "Label #" + std::to_string(i) + "\n" + ToText(statements.functions[i]) + "Return\n";
        return text;
    }

    // The line that has to be rounded.
    void Remove(uint32_t line)
    {
        line -= static_cast<uint32_t>(std::ranges::count(begin, '\n'));
        bool isGone = RemoveLine(statements.main, line);
        line -= isGone ? 0 : static_cast<uint32_t>(std::ranges::count(end, '\n'));
        for (Block& function : statements.functions) {
            --line;
            isGone = isGone || RemoveLine(function, line);
            --line;
        }
        if (!isGone)
            throw std::runtime_error("inexact outside of the program's statements\n" + Text());
    }
};

constexpr uint32_t kResultBytes = 16 * kVariables;

// Results of all lanes, or the line that is not exact.
std::optional<uint32_t> Interpret(Program& program, std::vector<uint32_t>& results)
{
    results.clear();
    const auto list = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    ParseIL(program.Text(), *list);
    for (uint32_t lane = 0; lane < program.lanes; ++lane) {
        ILInterpreter interpreter(*list);
        interpreter.hasSignedShorts = true;
        interpreter.registers[{ILRegister::Input, 0}] = {lane};
        for (uint32_t given = 0; given < GivenCount; ++given)
            for (uint32_t c = 0; c < 4; ++c) {
                interpreter
                    .registers[{ILRegister::UAV, kInputs, 0, 16 * (lane * GivenCount + given) + 4 * c}] = {
                    NumberAt(given, c, lane, program.seed)};
                interpreter.registers[{ILRegister::Constant, given}][c] = NumberAt(given, c, 0, program.seed);
            }
        interpreter.Run();
        if (interpreter.inexact)
            return interpreter.inexact;
        for (uint32_t byte = 0; byte < kResultBytes; byte += 4)
            results.push_back(
                interpreter.registers[{ILRegister::UAV, kResults, 0, lane * kResultBytes + byte}][0]);
    }
    return std::nullopt;
}

// Leaves out what would have to be rounded.
void MakeExact(Program& program)
{
    std::vector<uint32_t> results;
    while (const std::optional<uint32_t> inexact = Interpret(program, results))
        program.Remove(*inexact);
}

std::string FaultOf(Program& program)
{
    std::vector<uint32_t> expected;
    if (Interpret(program, expected))
        return "";
    const std::string text = program.Text();
    ComputeClient client(program.family, {program.lanes, 1, 1});
    client.hasFewRegisters = program.seed % 7 == 3;
    client.DeclareInput(0, SHADER_USAGE::ThreadIDInGroup);
    client.program->DeclareUAVRaw(kResults, false);
    client.program->DeclareUAVRaw(kInputs, false);
    client.program->DeclareTemporaryRegisters(kNumbers + GivenCount);
    client.program->DeclareIndexedTemporaryArray(0, kElements);
    std::vector<uint32_t> inputs;
    for (uint32_t lane = 0; lane < program.lanes; ++lane)
        for (uint32_t i = 0; i < 4 * GivenCount; ++i)
            inputs.push_back(NumberAt(i / 4, i % 4, lane, program.seed));
    for (uint32_t i = 0; i < GivenCount; ++i) {
        client.program->DeclareConstantRegister(i);
        for (uint32_t c = 0; c < 4; ++c)
            client.constants[i][c] = std::bit_cast<float>(NumberAt(i, c, 0, program.seed));
    }
    client.Write(text);
    if (!client.Compile(nullptr, program.level))
        return "no kernel for\n" + text;
    client.Buffer(kInputs) = Surface::Buffer(inputs);
    client.Buffer(kResults) = Surface::Zeros(program.lanes * kResultBytes);
    client.mayCopyUndefined = true;
    client.Run({1, 1, 1});
    for (uint32_t i = 0; i < expected.size(); ++i) {
        const uint32_t found = client.Buffer(kResults).Dword(i), variable = i / 4 % kVariables;
        const Type type = Types{program.seed}.Of(variable, i % 4);
        const bool isZero =
            (type == Double ? i % 2 != 0 : LetterOf(type) == 'f') && (expected[i] | found) << 1 == 0;
        if (found == expected[i] || isZero)
            continue;
        std::ostringstream fault;
        fault << NameOf(variable) << "." << kComponents[i % 4] << " of lane " << i / 4 / kVariables << " is "
              << std::hex << found << " instead of " << expected[i] << " after\n"
              << program.OwnText() << "--\n"
              << text;
        return fault.str();
    }
    return "";
}

void NoteLines(const Block& block, std::set<std::string>& lines)
{
    for (const StatementText& s : block) {
        lines.insert(s.head);
        NoteLines(s.body, lines);
        NoteLines(s.otherwise, lines);
    }
}

std::string FaultOfSmallest(Program program)
{
    MakeExact(program);
    std::string fault = FaultOf(program);
    if (fault.empty())
        return "";
    // Others would read numbers as something else.
    std::set<std::string> possible;
    std::vector<Block*> blocks = {&program.statements.main};
    for (Block& function : program.statements.functions)
        blocks.push_back(&function);
    for (const Block* const block : blocks)
        NoteLines(*block, possible);
    const bool hasKernel = fault[0] != 'n';
    for (Block* const block : blocks)
        Shrink(*block, [&] {
            std::set<std::string> lines;
            NoteLines(*block, lines);
            std::string found;
            if (!std::ranges::includes(possible, lines) ||
                !FailuresOf([&] { found = FaultOf(program); }).empty() || found.empty() ||
                (found[0] != 'n') != hasKernel)
                return false;
            fault = found;
            return true;
        });
    return fault + "\n";
}

TEST(OpenGLRandomTypes, AreKept)
{
    ExpectNoFaultsOnFamilies(60, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
        return FaultOfSmallest({seed, family, level});
    });
}

} // namespace
} // namespace OXA::TestTools
