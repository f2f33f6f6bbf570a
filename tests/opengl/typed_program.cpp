/*
 * Makes random programs of IL from a seed, works out what each lane has to leave in its registers,
 * and tells where a found result differs. The generator draws nested statements whose operands
 * respect a type for each component; numbers stay placeholders that become a literal, a register
 * or a buffer only when the text is put together. The constructor interprets that text lane by
 * lane and removes statements until no result is inexact. Comparing uses the same text and
 * interpreter again, so text, registers and inputs must take their values from the same function.
 */
#include "opengl/typed_program.h"

#include "il/program.h"
#include "shared/draws.h"
#include "shared/il_interpreter.h"
#include "shared/il_text.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <map>
#include <set>
#include <sstream>

namespace OXA::TestTools {
namespace {

using Stage = TypedProgram::Stage;
using enum TypedProgram::Given;
using Block = std::vector<StatementText>;

// The order counts. LetterOf indexes its letters by it and Begin its first numbers, the types
// below Mixed are dealt out to components by a remainder, and from Double on a value takes two
// components, which the generator tests with >=.
enum class Kind : uint8_t
{
    Float,
    Integer,
    Half,
    Boolean,
    Short,
    Mixed, // those above lie side by side
    Double = Mixed,
    Long,
};

// Variables begin with r0, and behind them come the elements of an array. r9 and r10 have anything for a
// while, and r11.x the index of an element.
constexpr uint32_t kMixed = 6, kDoubles = kMixed + TypedProgram::kElements, kLongs = kDoubles + 1,
                   kVariables = TypedProgram::kVariables, kFirstCounter = 12, kMostDepth = 2, kFunctions = 2;
// The names follow from this layout: r0 to r5, the elements of x0, then r6 with doubles and r7
// with longs. A count in the header that differs would let the loops over kVariables miss one or
// name one without a type.
static_assert(kVariables == kLongs + 1);
constexpr auto kMixedTypes = static_cast<uint32_t>(Kind::Mixed);

// %r is the result, and the same register %o; %f, %i, %b, %s, %d and %l are sources of a type, %n is a
// negative integer or its size, %q a square number, %z the bits of a float, and %= has the result's own type.
// %t and %u have no type. %? compares somehow.
struct Row
{
    const char* results; // the types that it gives
    const char* text;
};
// A row serves the types whose letters it lists. Constants keep results in range: Or with 1 keeps
// a divisor from being zero, And with 127 leaves integers that a float holds exactly, and
// 1065353216 has the bits of 1.0, so And turns a boolean into 0.0 or 1.0. For powers of two, a
// shift by 27 leaves 0 to 31, and adding 1006632960, an exponent field of 120, gives 2^-7 to 2^24.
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
    {"f", "RoundNearestEven %t = %f\nClampFloat %t = %t, -3.0, 3.0\nExponentBase2 %r = %t"},
    {"f", "ReciprocalFloat %r = %q"},
    {"f", "ReciprocalSquareRootFloat %r = %q"},
    {"f", "SquareRootFloat %r = %q"},
    {"f", "LogarithmBase2 %r = %q"},
    {"f", "DivideFloat %r = %f, %q"},
    {"f", "Power %r = %q, (0.5, 1.0, 2.0, 0.5)"},
    {"f", "CrossProduct %r = %f, %f"},
    {"f", "And %t = %b, %z\nMoveFloat %r = %t"},
    {"f", "BitFieldInsert %t = 23, 0, 0, %z\nMoveFloat %r = %t"},
    {"f", "ShiftRightLogical %t = %i, 27\nShiftLeft %t = %t, 23\nAddInt %t = %t, 1006632960\nMove %r = %t"},
    {"f", "MultiplyFloat %t = %f, %f\nMultiplyAddFloat %r = %q, %t, %f"},
    {"f", "CompareSelectFloat%? %r = %f, %f, %=, %="},
    {"f", "DoubleToFloat %r = %d"},
    {"fisb", "CompareSelectInt%? %r = %i, %i, %=, %="},
    {"fisb", "ConditionalMove.NonZero %r = %b, %=, %="},
    {"fisb", "ConditionalMove.Zero %r = %i, %=, %="},
    {"fisb", "CompareInt%? p0 = %i, %i\n(p0) Move %r = %="},
    {"fisb", "CompareFloat%? p0 = %f, %f\n(!p0.yzwx) Move %r = %="},
    {"i", "CompareInt%? p0 = %s, %s\n(p0.x) AddInt %r = %i, %i"},
    {"fisb", "Move %r = %="},
    {"fisb", "Move %t = %=\nMove %r = %t"},

    {"i", "AddInt %r = %i, %i"},
    {"i", "AddInt %r = %i, %n"},
    {"i", "MoveInt %r = %n"},
    {"i", "MaximumInt %r = %n, %n"},
    {"i", "MultiplyInt null, %r = %n, %i"},
    {"i", "And %t = %i, 32\nShiftLeftInt %r = %n, %t"}, // by nothing
    {"i", "And %t = %i, 96\nShiftRightArithmetic %r = %n, %t"},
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
    {"i", "BitFieldExtractUInt %r = 8, 23, %z"},
    {"i", "And %t = %s, 15\nBitFieldExtractInt %r = %t, %t, %i"},
    {"i", "MultiplyUInt %t, %u = %i, %i\nExclusiveOr %r = %t, %u"},
    {"i", "ShiftLeft %t = %i, 16\nBitFieldExtractUInt %u = 16, 16, %i\nOr %r = %t, %u"},
    {"i", "FirstBitHigh %r = %i"},
    {"i", "Move %r = %d"},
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
    {"b", "CompareInt%? %r = %n, %i"},
    {"b", "CompareUInt%? %r = %i, %i"},
    {"b", "CompareInt.NotEqual %r = %i, 0"},
    {"b", "Or %t = %i, 2139095040\nCompareFloat.NotEqual %r = %t, %t"}, // no number
    {"b", "Or %t = %i, 2139095040\nCompareFloat.Equal %r = |%t|, 2139095040"},
    {"b", "CompareFloat.Equal %r = %f, 2139095040"},
    {"b", "CompareDouble%? %r = %d, %d"},

    {"d", "AddDouble %r = %d, %d"},
    {"d", "MultiplyDouble %r = %d, %d"},
    {"d", "MultiplyAddDouble %r = %d, %d, %d"},
    {"d", "MaximumDouble %r = %d, %d"},
    {"d", "MoveDouble %r = %d"},
    {"d", "ConditionalMoveDouble %r = %b, %d, %d"},
    {"d", "FloatToDouble %r = %f"},
    {"d", "DivideDouble %r = %d, (0, 1073741824, 0, -1072693248)"},
    {"d", "RoundDownDouble %r = %d"},
    {"d", "FractionDouble %r = %d"},
    {"d", "ClampDouble %r = %d, (0, -1071644672, 0, -1071644672), (0, 1075838976, 0, 1075838976)"},
    {"d", "IntToDouble %r = %i"},
    {"d", "UIntToDouble %r = %i"},

    {"l", "Move %r = %i"},
};
// Not for pairs of vertices. Earlier chips have the first ones of them.
constexpr uint32_t kLongSums = 2;
// The first kLongSums rows go to families before FamC too, so a new row belongs behind them. The
// shifts before conversions leave few enough bits to convert exactly: 58 of 64 leaves -32 to 31
// for a float, and 20 leaves 44 bits for a double, which holds 53.
constexpr Row kLongRows[] = {
    {"l", "AddInt64 %r = %l, %l"},
    {"l", "SubtractUInt64 %r = %l, %l"},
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

// Each lane has a place of its own in %m, and in two pictures.
constexpr Row kMemoryRows[] = {
    {"fisb", "StoreRaw %m = r22.x, %=\nLoadRaw %r = r22.x, %m"},
    {"fisb", "StoreRaw %m = r22.x, %=\nLoadRaw %r = r22.x, %m.yzwx"},
    {"i", "StoreRaw %m = r22.x, %i\nAtomicReturnAdd %r, %m = r22.x, %i"},
    {"i", "StoreRaw %m = r22.x, %i\nAtomicMaximumInt %m = r22.x, %s\nLoadRaw %r = r22.x, %m"},
    {"f", "StoreUavTyped u3 = r23, %=\nLoadUavTyped %r = r23, u3"},
    {"isb", "StoreUavTyped u4 = r23, %=\nLoadUavTyped %r = r23, u4"},
    {"d", "StoreRaw %m = r22.x, %d\nLoadRaw %r = r22.x, %m"},
};

constexpr const char* kComparisons[] = {".Greater", ".Equal",    ".GreaterEqual",
                                        ".Less",    ".NotEqual", ".LessEqual"};
constexpr char kComponents[] = "xyzw";

// Which type a component has. In half of the programs all of a register have one.
struct Types
{
    uint32_t seed;
    std::map<std::pair<uint32_t, uint32_t>, Kind> borrowed = {}; // for a while, from other variables

    // A borrowed type goes first. The elements of the array all count as variable 6, so that
    // x0[r11.x] has the same type whatever the index is. With an even seed r1 is Integer
    // throughout; with an odd one r1.x is Integer, r1.y is Half, and r4.y is Float again, as (4 +
    // 1) % 5 = 0.
    Kind Of(uint32_t variable, uint32_t component) const
    {
        if (const auto found = borrowed.find({variable, component}); found != borrowed.end())
            return found->second;
        const uint32_t first = std::min(variable, kMixed);
        return variable == kDoubles ? Kind::Double
               : variable == kLongs ? Kind::Long
                                    : static_cast<Kind>((first + (seed % 2 ? component : 0)) % kMixedTypes);
    }
};
char LetterOf(Kind type) { return "fifbsdl"[static_cast<uint32_t>(type)]; }
bool IsShort(Kind type) { return type == Kind::Half || type == Kind::Short; }
std::string NameOf(uint32_t variable)
{
    return variable < kMixed     ? "r" + std::to_string(variable)
           : variable < kDoubles ? "x0[" + std::to_string(variable - kMixed) + "]"
                                 : "r" + std::to_string(variable - TypedProgram::kElements);
}

// True for seeds 0 to 4, 20 to 24 and so on. The generator then marks sums and products as
// precise, and NumberAt gives some floats that make them round. Both have to ask here, or rounding
// would come up without the mark.
bool IsPrecise(uint32_t seed) { return seed / 5 % 4 == 0; }

// Draws a whole program in its constructor. As the choices come from one sequence of draws, an
// additional draw changes what follows for the same seed. MakeBlock picks statements, the nested
// ones call it again with more depth, and Operation fills a row with operands that fit the types
// at that moment.
class Generator : Draws
{
public:
    Generator(uint32_t seed, TypedProgram::Stage stage, RenderCoreFamily family)
        : Draws(seed), types_{seed}, stage_(stage), isPrecise_(IsPrecise(seed))
    {
        rows_.assign(std::begin(kRows), std::end(kRows));
        if (stage < Stage::Vertex) {
            const bool isLate = family >= RenderCoreFamily::FamC;
            rows_.insert(rows_.end(), kLongRows, isLate ? std::end(kLongRows) : kLongRows + kLongSums);
            rows_.insert(rows_.end(), std::begin(kMemoryRows), std::end(kMemoryRows));
        }
        // The block made with function_ = 2 becomes Label #1 and the one with 1 becomes Label #0,
        // because each goes to the front. So Label #0 can call #1 only, #1 calls nothing, and no
        // call can come back to itself.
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
    std::string Number(TypedProgram::Given given)
    {
        const bool isShort = (given == Floats || given == Squares || given == Shorts) && Chance(3);
        // The placeholder is @, a digit for the kind of number, and a swizzle, as in @1.xzzy.
        // Placed reads just one digit, so the values of Given have to stay below 10.
        std::string text = (isShort ? "half @" : "@") + std::to_string(given) + ".";
        if (given == Doubles || given == Longs)
            return text + OneOf(std::array{"xyzw", "zwxy", "xyxy"});
        for (uint32_t c = 0; c < 4; ++c)
            text += kComponents[Below(4)];
        return text;
    }
    std::string Variable(char letter, char modifier, Kind own)
    {
        const auto isWanted = [&](Kind type) {
            return letter == '='   ? type == own
                   : letter == 's' ? type == Kind::Short
                   : letter == 'i' ? type == Kind::Integer || type == Kind::Boolean
                                   : LetterOf(type) == letter;
        };
        // Tries the components one after another from a random one, and ends only where one has
        // the wanted type. It can rely on finding one because the x components of r0 to r4 alone
        // begin with the five mixed types, and Reuse borrows just one component for each level of
        // depth.
        for (uint32_t i = 0, first = Below(4 * kVariables);; ++i) {
            const uint32_t variable = (first + i) / 4 % kVariables, component = (first + i) % 4;
            const Kind type = types_.Of(variable, component);
            if (!isWanted(type))
                continue;
            const bool isChosen = variable >= kMixed && variable < kDoubles && Chance();
            std::string text = isChosen ? "x0[r11.x]" : NameOf(variable);
            text = (IsShort(type) ? "half " : "") + std::string(modifier & 1 ? "-" : "") +
                   (modifier & 2 ? "|" : "") + text + ".";
            if (type >= Kind::Double)
                return text + OneOf(std::array{"xyzw", "xyzw", "zwxy", "xyxy", "zwzw"});
            // A component of another type is drawn again, so the swizzle stays within the type.
            // Where an odd seed gives r1 four types, an Integer operand comes out as r1.xxxx.
            for (uint32_t c = 0; c < 4;)
                if (const uint32_t chosen = Chance() ? c : Below(4); types_.Of(variable, chosen) == type)
                    ++c, text += kComponents[chosen];
            return text + (modifier & 2 ? "|" : "");
        }
    }
    std::string Source(char letter, Kind own)
    {
        if (letter == 'z') { // zeros may have any sign
            // A zero compares as equal to 0.0, so its mask is 0 and And makes it the plain zero:
            // the bits 0x80000000 become 0, while other numbers keep theirs. These lines go before
            // the operation and leave the value in r9, which is %t as well. So a row can have one
            // %z and must read it before a later statement uses what it wrote to %t.
            before_ = "MoveFloat r10 = " + Source('f', own) +
                      "\nCompareFloat.NotEqual r9 = r10, 0.0\nAnd r9 = r9, r10\n";
            return "r9";
        }
        if (letter == 'q')
            return Number(Squares);
        const char kind = letter == '=' ? LetterOf(own) : letter;
        const bool isNegative = letter == 'n';
        const char modifier = isNegative || (letter == 'f' && Chance(4)) ? 1 + Below(3) : 0;
        if (kind == 'b' || !Chance(4))
            return Variable(isNegative ? 'i' : letter, modifier, own);
        return kind == 'f'                         ? Number(Floats)
               : kind == 's' || own == Kind::Short ? Number(Shorts)
               : kind == 'd'                       ? Number(Doubles)
               : kind == 'l'                       ? Number(Longs)
                                                   : Number(Integers);
    }

    // --- Statements
    std::string Fill(const std::string& text, Kind type, const std::string& variable, uint32_t mask)
    {
        // Chosen once for the row, since a load has to read the memory that the store before it
        // wrote.
        const std::string memory = stage_ == Stage::Compute && Chance() ? "g0" : "u2";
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
                // A component outside the mask is read as the first one inside it: mask 6, which
                // is yz, gives yyzy.
                for (uint32_t c = 0; c < 4; ++c)
                    filled += kComponents[mask >> c & 1 ? c : std::countr_zero(mask)];
            } else if (letter == 'm') {
                filled += memory;
            } else if (letter == '?') {
                filled += OneOf(kComparisons);
            } else if (letter == 't' || letter == 'u') {
                filled += letter == 't' ? "r9" : "r10";
            } else {
                filled += Source(letter, type);
            }
        }
        return filled;
    }

    StatementText Operation()
    {
        // Renews the index that x0[r11.x] and the buffers use. And with 3 keeps it within 0 to 3.
        if (Chance(12))
            return {Fill("And r11.x = %i, 3", Kind::Integer, "", 0)};
        const uint32_t variable = Below(kVariables), first = Below(4);
        const Kind type = types_.Of(variable, first);
        const bool isChosen = variable >= kMixed && variable < kDoubles && Chance();
        const char letter = type == Kind::Short ? 's' : LetterOf(type);
        std::vector<std::string> possible;
        for (const Row& row : rows_)
            if (std::string_view(row.results).find(letter) != std::string_view::npos)
                possible.push_back(row.text);
        std::string text = possible[Below(static_cast<uint32_t>(possible.size()))];
        uint32_t mask = 0;
        // A write covers only components of one type, because the others would take bits that mean
        // something else to them.
        for (uint32_t c = 0; c < 4; ++c)
            if (c == first || (Chance() && types_.Of(variable, c) == type))
                mask |= 1u << c;
        const bool readsPairs = text.find("%d") != text.npos || text.find("%l") != text.npos;
        // Doubles and longs are written in whole pairs: 3 is xy and 12 is zw. Another result
        // computed from pairs has one value for two components, so a wider mask loses its lowest
        // bits until two are left, 15 to 14 to 12. A plain Move copies words and keeps its mask.
        if (type >= Kind::Double)
            mask = OneOf(std::array{3u, 12u, 15u});
        else if (readsPairs && text.find("Move ") == text.npos) // which give one number for two components
            while (std::popcount(mask) > 2)
                mask &= mask - 1;
        // Holds floats near zero, and in the second form without a fraction. Otherwise long chains
        // of sums and products would soon need more bits than a float has, and the constructor
        // would remove them.
        if (letter == 'f' && !Chance(4))
            text += Chance() ? "\nClampFloat %r = %o, -64.0, 64.0"
                             : "\nRoundNearestEven %r = %o\nClampFloat %r = %o, -16.0, 16.0";
        // With the operands within 100, a product plus another short is at most 10100, which still
        // fits into 16 bits with a sign.
        if (letter == 's' && !Chance(4))
            text += "\nClampInt %r = %o, -100, 100";
        // MultiplyAddFloat gets the mark too, for its name ends with AddFloat. The mark goes in
        // front of the blank, so the search doesn't find the same place again.
        if (isPrecise_) // how sums and products are rounded counts, too
            for (const std::string name : {"AddFloat ", "MultiplyFloat "})
                for (size_t place = text.find(name); place != text.npos; place = text.find(name, place + 1))
                    text.insert(place + name.size() - 1, ".precise");
        text = Fill(text, type, isChosen ? "x0[r11.x]" : NameOf(variable), mask);
        return {std::exchange(before_, {}) + text};
    }

    // One component of an operand.
    std::string Scalar(char letter)
    {
        const std::string source = Source(letter, Kind::Integer);
        // Searches for the last dot, because x0[r11.x].yzwx has one in its index as well; this
        // gives x0[r11.x].y.
        return source.substr(0, source.rfind('.') + 2);
    }
    std::string Condition(const std::string& opcode)
    {
        return opcode + (Chance() ? ".NonZero " : ".Zero ") + Scalar(Chance(3) ? 'i' : 'b');
    }
    StatementText Branch(uint32_t depth)
    {
        const char letter = Chance() ? 's' : 'i';
        const std::string head = Chance(3) ? "IfCompareInt" + std::string(OneOf(kComparisons)) + " " +
                                                 Scalar(letter) + ", " + Scalar(letter)
                                           : Condition("If");
        if (Chance())
            return {head, MakeBlock(depth + 1), {}, {}, "EndIf"};
        return {head, MakeBlock(depth + 1), "Else", MakeBlock(depth + 1), "EndIf"};
    }
    StatementText Choice(uint32_t depth)
    {
        // The value is 0 to 3. In the first form case 1 breaks, and 0, 2 and 3 run the second
        // block. In the other one case 1 runs on into case 2, and 0 and 3 run neither.
        return {"And r9.x = " + Scalar('i') + ", 3\nSwitch r9.x\nCase 1", MakeBlock(depth + 1),
                Chance() ? "Break\nCase 2\nDefault" : "Case 2", MakeBlock(depth + 1), "EndSwitch"};
    }
    StatementText Loop(uint32_t depth)
    {
        // Each function and depth has a counter of its own, so that neither an inner loop nor a
        // called function changes one in use: function_ 2 at depth 1 has r19.x, from 12 + 2 * 3 +
        // 1.
        const std::string counter = "r" +
                                    std::to_string(kFirstCounter + function_ * (kMostDepth + 1) + depth) +
                                    ".x",
                          rounds = std::to_string(1 + Below(4)),
                          begin = "Move " + counter + " = " + rounds + "\n",
                          count = "\nAddInt " + counter + " = " + counter + ", -1";
        // The forms that count down do so ahead of the body, so a continue in it can't skip the
        // count. There is at least one round, which RepeatLoop needs, as it subtracts before its
        // first test.
        const std::pair<std::string, std::string> forms[] = {
            {begin + "Loop\nBreakConditional.Zero " + counter + count, "EndLoop"},
            {begin + "WhileLoop.NonZero " + counter + count, "EndWhileLoop"},
            {begin + "RepeatLoop" + count, "EndRepeatLoop.Zero " + counter},
            {"CountedLoop " + counter + " = 0, " + rounds + ", 1", "EndCountedLoop"}};
        auto [head, tail] = OneOf(forms);
        if (Chance()) // below the number of elements
            head += "\nMove r11.x = " + counter;
        ++loops_;
        Block body = MakeBlock(depth + 1);
        --loops_;
        return {head, std::move(body), {}, {}, tail};
    }
    // Compilers give a component to another variable where nobody needs the first one.
    StatementText Reuse(uint32_t depth)
    {
        // Takes from r0 to r5 only: an element may also be reached by an index, where its type has
        // to be that of the others.
        const std::pair place(Below(kMixed), Below(4));
        const auto type = static_cast<Kind>(Below(kMixedTypes)), old = types_.Of(place.first, place.second);
        const auto give = [&](Kind given) {
            return Fill("Move %r = %=", given, NameOf(place.first), 1u << place.second);
        };
        if (types_.borrowed.contains(place) || type == old)
            return Operation();
        // The order keeps each source right. The first move is drawn while the component still has
        // its old type, and the last one while it is borrowed, so neither picks this component as
        // a source of the type that it is about to get.
        std::string head = give(type);
        types_.borrowed[place] = type;
        // A break out of the body would go past the tail, and the component would keep bits of the
        // borrowed type where later statements expect the old one.
        const uint32_t loops = std::exchange(loops_, 0); // which nobody leaves from here
        Block body = MakeBlock(depth + 1);
        loops_ = loops;
        std::string tail = give(old);
        types_.borrowed.erase(place);
        return {std::move(head), std::move(body), {}, {}, std::move(tail)};
    }

    Block MakeBlock(uint32_t depth)
    {
        Block block;
        for (uint32_t count = 2 + Below(depth != 0 ? 4 : Chance(4) ? 40 : 8); count > 0; --count) {
            // At kMostDepth only 0 to 11 come up, which ends the nesting. A kind whose condition
            // doesn't hold, such as a break outside of loops, falls to an ordinary operation.
            const uint32_t kind = Below(depth < kMostDepth ? 18 : 12);
            const bool isWhole = types_.borrowed.empty(); // functions have types of their own
            if (kind == 16 || kind == 17)
                block.push_back(Reuse(depth));
            else if (kind == 14 || kind == 15)
                block.push_back(Branch(depth));
            else if (kind == 13)
                block.push_back(Choice(depth));
            else if (kind == 12)
                block.push_back(Loop(depth));
            else if (kind == 11 && loops_ != 0)
                block.push_back({Condition(Chance() ? "BreakConditional" : "ContinueConditional")});
            else if (kind == 11 && function_ != 0 && isWhole)
                block.push_back({Condition("ReturnConditional")});
            else if (kind == 10 && function_ < kFunctions && isWhole)
                block.push_back({"Call #" + std::to_string(function_ + Below(kFunctions - function_))});
            else
                block.push_back(Operation());
        }
        return block;
    }

    Types types_;
    const Stage stage_;
    const bool isPrecise_;
    std::vector<Row> rows_;
    uint32_t function_ = 0, loops_ = 0;
    std::string before_; // what an operation needs
};

// With what gives their variables other types.
void NoteLines(const Block& block, std::set<std::string>& lines, const std::string& reuse = "")
{
    for (const StatementText& s : block) {
        lines.insert(reuse + s.head);
        // Only Reuse makes a tail that begins with Move. Lines inside it are noted together with
        // both moves, so the same line outside of them counts as another.
        const std::string inner = s.tail.starts_with("Move ") ? reuse + s.head + s.tail : reuse;
        NoteLines(s.body, lines, inner);
        NoteLines(s.otherwise, lines, inner);
    }
}

std::string TextOf(float number)
{
    char text[32];
    std::snprintf(text, sizeof text, "%.12f", number);
    return text;
}

// How a component is read and written, and what copies it.
std::string OperandOf(uint32_t variable, uint32_t component, Kind type)
{
    return (IsShort(type) ? "half " : "") + NameOf(variable) + "." + kComponents[component];
}
std::string MoveOf(Kind type)
{
    return type == Kind::Half ? "MoveFloat " : type == Kind::Short ? "MoveInt " : "Move ";
}

} // namespace

// Six seeds in a row share a stage, and 24 a place for a given family. The family is added to the
// place, so the same seed puts its numbers elsewhere on the next family.
TypedProgram::TypedProgram(uint32_t seed, RenderCoreFamily family)
    : seed(seed), stage(static_cast<Stage>(seed / 6 % static_cast<uint32_t>(Stage::Count))),
      place_(static_cast<Place>((seed / 24 + static_cast<uint32_t>(family)) % 5))
{
    Generator generator(seed, stage, family);
    main_ = std::move(generator.main);
    functions_ = std::move(generator.functions);
    // What would have to be rounded stays out.
    constexpr uint32_t kMostLanes = 40;
    // The program has to pass 40 lanes in a row. Removing a statement changes what later ones
    // read, so the text is parsed anew and the lanes begin again at 0. Each round without success
    // takes something away, so this ends.
    for (uint32_t lane = 0; lane < kMostLanes;) {
        const auto list = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
        ParseIL(Text(), *list);
        const uint32_t* inexact = nullptr;
        for (std::variant<Results, uint32_t> result; !inexact && lane < kMostLanes; ++lane) {
            result = Run(*list, lane);
            inexact = std::get_if<uint32_t>(&result);
            if (inexact)
                Remove(*inexact);
        }
        lane = inexact ? 0 : lane;
    }
}

// --- Numbers
uint32_t TypedProgram::NumberAt(uint32_t given, uint32_t component, uint32_t lane) const
{
    constexpr uint32_t kIntegers[] = {0,       1,       2,          5,          8,      31,
                                      32,      0x7F,    0x80,       0xFF,       0x7FFF, 0x8000,
                                      0xFFFF,  0x10000, ~0u,        0x3F800000, 100000, 0x3C00,
                                      0x12345, ~1u,     0x7FFFFFFF, 0x80000000, 3,      0xFFFF8000};
    const uint32_t hash = ((seed * 64 + lane) * 32 + given * 4 + component) * 0x9E3779B1u,
                   mixed = (hash ^ hash >> 15) * 0x85EBCA6B >> 8;
    const bool isExact = !IsPrecise(seed) || given != Floats || component % 2 != 0;
    // From -8 to 8 in steps of a half, so that sums and products need few bits. In precise
    // programs x and z of Floats are multiplied by 0.7, which makes results round.
    const float number = (static_cast<float>(mixed % 33) / 2 - 8) * (isExact ? 1 : 0.7f);
    switch (given) {
    case Floats:
        return std::bit_cast<uint32_t>(number);
    case Squares:
        // 0.0625, 0.25, 1, 4 or 16: powers of four, whose square roots, reciprocals and logarithms
        // are exact.
        return std::bit_cast<uint32_t>(std::ldexp(0.0625f, 2 * static_cast<int>(mixed % 5)));
    case Shorts:
        return mixed % 201 - 100;
    case Doubles:
        // Components y and w hold the high word, and x and z are 0. Such short numbers have
        // nothing in the low word, so the pair is still the same double: 1.0 is 0 and 0x3FF00000.
        return static_cast<uint32_t>(std::bit_cast<uint64_t>(static_cast<double>(number)) >> 32) *
               (component % 2);
    default:
        return kIntegers[mixed % std::size(kIntegers)];
    }
}

// Only Floats slope over the pixels; with seed 1 their y component grows by 4 along x and by 1
// along y. The others are bits of integers or doubles, which mean nothing when interpolated, so
// they stay flat.
Plane TypedProgram::PlaneOf(uint32_t given, uint32_t component) const
{
    Plane plane = {.constant = std::bit_cast<float>(NumberAt(given, component, 0))};
    if (given == Floats) {
        plane.x = static_cast<float>((seed + component) % 3 * 2);
        plane.y = static_cast<float>(component);
    }
    return plane;
}
uint32_t TypedProgram::InputAt(uint32_t given, uint32_t component, uint32_t lane) const
{
    if (stage == Stage::Pixel && given == Floats)
        return std::bit_cast<uint32_t>(PlaneOf(given, component).At(PixelThreads::PositionOf(lane, 0)));
    return NumberAt(given, component, stage == Stage::Pixel ? 0 : lane);
}

// Gives each number its place.
std::string TypedProgram::Placed(const std::string& text) const
{
    std::string placed;
    uint32_t number = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '@') {
            placed += text[i];
            continue;
        }
        // The choice depends on the seed and on how many numbers came before, so a number may move
        // to another place when a statement ahead of it is removed.
        const uint32_t given = text[i + 1] - '0', choice = (++number + seed) * 0x9E3779B1u >> 8;
        const Place own = place_ == Place::Mixed ? static_cast<Place>(choice % 4) : place_;
        const bool isInput = stage == Stage::Vertex || (stage == Stage::Pixel && given < kPixelInputs);
        if (own != Place::Text) {
            const std::string index = choice / 4 % 2 ? "r11.x" : std::to_string(choice / 8 % kBufferRows);
            placed += own == Place::Lanes && isInput && choice / 8 % 2 != 0 ? "v" + std::to_string(given)
                      : own == Place::Lanes   ? "r" + std::to_string(kNumbers + given)
                      : own == Place::Buffers ? "cb" + std::to_string(given) + "[" + index + "]"
                                              : "c" + std::to_string(given);
            ++i;
            continue;
        }
        std::string values;
        // Skips @, the digit and the dot. The letter w comes before x, so it needs a case of its
        // own to become 3. The null behind the text ends the run as well.
        for (i += 3; text[i] >= 'w' && text[i] <= 'z'; ++i) {
            const uint32_t component = text[i] == 'w' ? 3 : text[i] - 'x',
                           value = NumberAt(given, component, 0);
            values += (values.empty() ? "" : ", ") + (given == Floats || given == Squares
                                                          ? TextOf(std::bit_cast<float>(value))
                                                          : std::to_string(static_cast<int32_t>(value)));
        }
        placed += values.find(',') == values.npos ? values : "(" + values + ")";
        --i;
    }
    return placed;
}

// --- The whole text
std::string TypedProgram::Begin() const
{
    // Comes first because numbers in the lines below may be read from a buffer at r11.x.
    std::string text = "And r11.x = r31.x, 3\n";
    for (uint32_t i = 0; i < 4 * kVariables; ++i) {
        const Kind type = Types{seed}.Of(i / 4, i % 4);
        constexpr Given kFirst[] = {Floats, Integers, Squares, Integers, Shorts, Doubles, Longs};
        const std::string name = OperandOf(i / 4, i % 4, type),
                          value = "@" + std::to_string(kFirst[static_cast<uint32_t>(type)]) + "." +
                                  kComponents[i % 4] + "\n";
        text += type == Kind::Boolean ? "CompareInt.Less " + name + " = 20, " + value
                                      : MoveOf(type) + name + " = " + value;
    }
    return text;
}
std::string TypedProgram::End() const
{
    std::string text;
    for (uint32_t i = 0; i < 4 * kVariables; ++i) {
        const Kind type = Types{seed}.Of(i / 4, i % 4);
        const std::string component = std::string(".") + kComponents[i % 4],
                          name = OperandOf(i / 4, i % 4, type);
        // Gathers each variable in registers of full width, where Run finds it. By now borrowed
        // types have been given back, so those of the seed hold.
        text += MoveOf(type) + "r" + std::to_string(kGathered + i / 4) + component + " = " + name + "\n";
        if (stage == Stage::Pixel && i < 4 * kTargets)
            text += "Move" + std::string(type == Kind::Half ? "Float half o" : " o") + std::to_string(i / 4) +
                    component + " = " + (LetterOf(type) == 'f' ? name : "1.0") + "\n";
    }
    return text;
}
std::string TypedProgram::Functions() const
{
    std::string text;
    for (uint32_t i = 0; i < kFunctions; ++i)
        text += "Label #" + std::to_string(i) + "\n" + ToText(functions_[i]) + "Return\n";
    return text;
}
std::string TypedProgram::Text(const std::string& begin, const std::string& end) const
{
    // Remove counts lines in this order and has to change with it. Placed leaves line breaks as
    // they are, so the lines can be counted in the text without places.
    return begin + Placed(Begin() + ToText(main_) + End()) + end + "Return\n" + Placed(Functions());
}

// The line is one of Text() without begin and end. What lies before a block is subtracted until
// the rest falls into the block. RemoveLine has to subtract the lines of a block itself when it
// finds nothing, since pass isn't called for them.
void TypedProgram::Remove(uint32_t line)
{
    const auto pass = [&line](const std::string& text) {
        line -= static_cast<uint32_t>(std::ranges::count(text, '\n'));
    };
    pass(Begin());
    if (RemoveLine(main_, line))
        return;
    pass(End() + "Return\n");
    for (Block& function : functions_) {
        pass("Label\n");
        if (RemoveLine(function, line))
            return;
        pass("Return\n");
    }
    // Without this the constructor would find the same line again and never end.
    throw std::runtime_error("inexact outside of statements:\n" + Text());
}

void TypedProgram::Shrink(const std::function<bool()>& fails)
{
    // Others would read numbers as something else.
    std::vector<Block*> blocks = {&main_, &functions_[0], &functions_[1]};
    std::set<std::string> possible;
    for (const Block* const block : blocks)
        NoteLines(*block, possible);
    for (Block* const block : blocks)
        TestTools::Shrink(*block, [&] {
            std::set<std::string> lines;
            NoteLines(*block, lines);
            // A body that lost its moves shows lines without their prefix, which are not among the
            // possible ones unless they also stood outside. Such an attempt is refused before
            // fails() runs.
            return std::ranges::includes(possible, lines) && fails();
        });
}

// --- What it means
// The results of a lane, or the line that isn't exact.
std::variant<TypedProgram::Results, uint32_t> TypedProgram::Run(CShaderInstructionList& list,
                                                                uint32_t lane) const
{
    ILInterpreter interpreter(list);
    interpreter.hasSignedShorts = true;
    auto& registers = interpreter.registers;
    // Puts the same numbers wherever Placed may point to. Temporaries and inputs go by lane,
    // constants have the number of lane 0, and the row of a buffer takes the number that a lane
    // with its index would have.
    for (uint32_t given = 0; given < GivenCount; ++given)
        for (uint32_t c = 0; c < 4; ++c) {
            registers[{ILRegister::Temporary, kNumbers + given}][c] = NumberAt(given, c, lane);
            registers[{ILRegister::Input, given}][c] = InputAt(given, c, lane);
            registers[{ILRegister::Constant, given}][c] = NumberAt(given, c, 0);
            for (uint32_t row = 0; row < kBufferRows; ++row)
                registers[{ILRegister::ConstantBuffer, given, row}][c] = NumberAt(given, c, row);
        }
    // Each lane stores at 16 bytes of its own, enough for four components, and at its own place in
    // the pictures, so no lane reads what another one wrote.
    registers[{ILRegister::Temporary, 22}] = {16 * lane};
    registers[{ILRegister::Temporary, 23}] = {lane};
    interpreter.Run();
    if (interpreter.inexact)
        return *interpreter.inexact;
    Results results = {};
    for (uint32_t i = 0; i < results.size(); ++i)
        results[i] = i < 4 * kVariables ? registers[{ILRegister::Temporary, kGathered + i / 4}][i % 4]
                                        : registers[{ILRegister::Output, i / 4 - kVariables}][i % 4];
    return results;
}

std::string TypedProgram::FaultIn(const std::vector<std::pair<uint32_t, Results>>& lanes) const
{
    const auto list = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    ParseIL(Text(), *list);
    for (const auto& [lane, found] : lanes) {
        const std::variant<Results, uint32_t> result = Run(*list, lane);
        // Shrinking can leave a statement that is no longer exact. Nothing more is compared then,
        // and the program counts as one without a fault.
        if (result.index() != 0)
            return "";
        const Results& expected = std::get<Results>(result);
        for (uint32_t i = 0; i < found.size(); ++i) {
            const bool isColor = i >= 4 * kVariables;
            const Kind type = isColor ? Kind::Float : Types{seed}.Of(i / 4, i % 4);
            const bool hasSign = LetterOf(type) == 'f' || (type == Kind::Double && i % 2 != 0);
            // The shift drops the sign, so 0x80000000 and 0 pass as equal where the component has
            // one. A double has it in the high word, so only y and w may differ by it.
            if (found[i] == expected[i] || (hasSign && (expected[i] | found[i]) << 1 == 0)) // zeros have any
                continue;
            std::ostringstream fault;
            fault << (isColor ? "o" + std::to_string(i / 4 - kVariables) : NameOf(i / 4)) << "."
                  << kComponents[i % 4] << " of lane " << lane << " is " << std::hex << found[i]
                  << " instead of " << expected[i] << " after\n"
                  << Placed(ToText(main_) + "--\n" + Functions()) << "-- as\n"
                  << Text();
            return fault.str();
        }
    }
    return "";
}

} // namespace OXA::TestTools
