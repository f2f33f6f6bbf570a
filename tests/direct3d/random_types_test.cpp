// Registers that change their type, as compilers of shading languages write them: bits of floats are
// integers, masks of comparisons cut floats, and numbers of 16 bits share registers with whole ones, through
// conditions, loops and arrays. Programs give the same for numbers in their text, in a constant buffer and in
// memory.
#include "frontend/bytecode_program.h"
#include "frontend/d3d10/opcodes.h"
#include "frontend/direct3d_client.h"
#include "frontend/random_bytecode_parts.h"
#include "il/opcode_table.h"
#include "ir/values/value_fold.h"
#include "shared/draws.h"
#include "shared/il_text.h"
#include "shared/random_programs.h"

#include <cmath>
#include <sstream>

namespace OXA::TestTools {
namespace {

using enum OperandType;

// Eight rows of numbers are tried. ForLanes cuts offsets with 16 * (kItems - 1), so kItems has to
// stay a power of two, and ResultsOfVertices takes two rows at a time, so it has to be even.
// kInputs and kResults are the slots of the two raw views.
constexpr uint32_t kItems = 8, kMostStatements = 25, kInputs = 1, kResults = 2; // views
// Only r0 to r3 have tracked types and give results. The others are helpers, which a statement
// writes before it reads them. kDouble has to stay the highest, as DclTemps declares kDouble + 1
// registers. The texts "r6.x" and "r7.x" are spelled out further down and have to follow kChosen
// and kScratch.
constexpr uint32_t kRegisters = 4, kCounters = 4, kChosen = 6, kScratch = 7, kInput = 8, kPlace = 9,
                   kDouble = 10;
// Indices into x0 are cut with kElements - 1, so this has to be a power of two as well.
constexpr uint32_t kElements = 4;

// What a component of a register has.
enum class Type : uint8_t
{
    // Comes from Common, where two paths leave types that don't go together. Sources pass over
    // such a component until something writes it again, and the end of the program puts 0 there.
    None,
    Number, // a float that may be a NaN or a zero with any sign: only its value counts
    Float,  // of which all bits are known
    // All 32 bits are known and compared, as for Float.
    Integer,
    // Read and written with 16 bits, and kept within -8 to 8, so that the value is the same if a
    // chip computes it with more bits.
    Half,
    // Kept within -100 to 100.
    Short,
    // Kept within 0 to 127.
    UShort
};
// Indexed by Type, so both lists have to keep the same order. 0 stands for registers of full
// width.
constexpr uint32_t kPrecisions[] = {0, 0, 0, 0, kHalfPrecision, 4, 5};
uint32_t PrecisionOf(Type type) { return kPrecisions[static_cast<uint32_t>(type)]; }
// Relies on the order of Type: Number, Float and Integer lie between None and Half.
bool IsWhole(Type type) { return type != Type::None && type < Type::Half; }

using Types = std::array<Type, 4>;
// Where ways meet.
Type Common(Type a, Type b)
{
    // Types of 16 bits survive only here, where both paths agree on them.
    if (a == b)
        return a;
    // Sorting the two leaves one order of each pair to look at. Float with Number gives Number,
    // since the bits are known on one path only. Float with Integer gives Integer, as both have
    // known bits. Number with Integer gives None: its bits can't be compared, and its value may be
    // anything.
    const auto [first, second] = std::minmax(a, b);
    return first == Type::None || second > Type::Integer    ? Type::None
           : first == Type::Number && second == Type::Float ? Type::Number
           : first == Type::Float                           ? Type::Integer
                                                            : Type::None;
}

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kEdgeFloats[] = {0.0f,    -0.0f,         1.0f,           -1.5f,         0.1f,      0.5f,
                                 2.5f,    3.5f,          65504.0f,       65520.0f,      kInfinity, -kInfinity,
                                 NAN,     2147483648.0f, -2147483648.0f, 4294967296.0f, 1e-39f,    -1e-39f,
                                 -129.0f, 255.5f,        0x1p-126f,      3.402823e38f,  0x1p-20f,  31.0f};
// For programs that aren't exact. The finest step is 0.25 and the largest magnitude 7.5, so sums
// and products need few bits and don't depend on how operations are joined.
constexpr float kPlainFloats[] = {0.5f, 1, 2, 3, 4, -1, -2, 0.25f, 6, -0.5f, 7.5f, -4};
// Halves read this channel, so each number has to fit 16 bits without rounding, and none may
// exceed kMostSmall.
constexpr float kSmallFloats[] = {0.5f, 1, 2, 3, 4, -1, -2, -0.5f, 6, 7.5f, -8, 8};
constexpr uint32_t kIntegers[] = {
    0,          1,          2,          5,          8,          16,     31,     32,      33,
    63,         0x7F,       0x80,       0xFF,       0x7FFF,     0x8000, 0xFFFF, 0x10000, 0x3F800000,
    0x7FFFFFFF, 0x80000000, 0x80000001, 0xFFFF8000, 0xFFFFFF80, ~1u,    ~0u};

// How many operands an opcode takes. With two results, a statement keeps one and sends the other
// to a null operand.
struct Row
{
    Opcode opcode;
    uint32_t sources, results = 1;
};
// Frc has to stay last: exact programs shorten the list by one to leave it out.
constexpr Row kFloatOperations[] = {{Opcode::Add, 2},     {Opcode::Mul, 2},     {Opcode::Mad, 3},
                                    {Opcode::Min, 2},     {Opcode::Max, 2},     {Opcode::Mov, 1},
                                    {Opcode::RoundNe, 1}, {Opcode::RoundNi, 1}, {Opcode::RoundPi, 1},
                                    {Opcode::RoundZ, 1},  {Opcode::Frc, 1}};
// And, IShl and UShr are listed twice, so they are drawn twice as often as the others.
constexpr Row kIntegerOperations[] = {
    {Opcode::IAdd, 2},        {Opcode::And, 2},       {Opcode::Or, 2},         {Opcode::Xor, 2},
    {Opcode::Not, 1},         {Opcode::IMin, 2},      {Opcode::IMax, 2},       {Opcode::UMin, 2},
    {Opcode::UMax, 2},        {Opcode::IShl, 2},      {Opcode::IShr, 2},       {Opcode::UShr, 2},
    {Opcode::IMad, 3},        {Opcode::UMad, 3},      {Opcode::IMul, 2, 2},    {Opcode::UMul, 2, 2},
    {Opcode::UDiv, 2, 2},     {Opcode::UBfe, 3},      {Opcode::IBfe, 3},       {Opcode::Bfi, 4},
    {Opcode::BfRev, 1},       {Opcode::CountBits, 1}, {Opcode::FirstBitHi, 1}, {Opcode::FirstBitLo, 1},
    {Opcode::FirstBitSHi, 1}, {Opcode::UAddC, 2, 2},  {Opcode::USubB, 2, 2},   {Opcode::And, 2},
    {Opcode::IShl, 2},        {Opcode::UShr, 2}};
constexpr Row kHalfOperations[] = {{Opcode::Add, 2}, {Opcode::Mul, 2}, {Opcode::Mad, 3},
                                   {Opcode::Min, 2}, {Opcode::Max, 2}, {Opcode::Mov, 1}};
constexpr Row kShortOperations[] = {{Opcode::IAdd, 2}, {Opcode::And, 2},  {Opcode::Or, 2},
                                    {Opcode::Xor, 2},  {Opcode::IMin, 2}, {Opcode::IMax, 2},
                                    {Opcode::Not, 1},  {Opcode::IMad, 3}, {Opcode::Mov, 1}};
constexpr Row kDoubleOperations[] = {{Opcode::DAdd, 2}, {Opcode::DMul, 2}, {Opcode::DMin, 2},
                                     {Opcode::DMax, 2}, {Opcode::DFma, 3}, {Opcode::DMov, 1},
                                     {Opcode::DDiv, 2}, {Opcode::DRcp, 1}};
constexpr Opcode kDoubleRelations[] = {Opcode::DEq, Opcode::DNe, Opcode::DLt, Opcode::DGe};
constexpr Opcode kFloatRelations[] = {Opcode::Eq, Opcode::Ne, Opcode::Lt, Opcode::Ge};
constexpr Opcode kIntegerRelations[] = {Opcode::IEq, Opcode::INe, Opcode::ILt,
                                        Opcode::IGe, Opcode::ULt, Opcode::UGe};

// Bits of the first token of an instruction: a condition that holds for values other than zero, a
// result clamped to 0 to 1, and one precise bit for each of the four components.
constexpr uint32_t kIfNotZero = 1 << 18, kSaturate = 1 << 13, kPrecise = 15 << 19;
// With halves of at most 8, a Mad gives at most 8 * 8 + 8 = 72 before Bound cuts it back, which 16
// bits hold exactly even in steps of a quarter.
constexpr float kMostSmall = 8;

// Where a program finds its numbers.
enum class Place
{
    // The order counts: AddLines draws one of the first three with % 3, and ForVertices takes
    // everything from Memory on as needing the row in r8.
    Text,
    Buffer,
    Memory,
    Mixed // each operand somewhere else
};

struct Part // of an instruction
{
    // An empty list marks an operand that reads the row of numbers. Its tokens are made by
    // NumberIn once the place and the item are known, from the three fields below.
    TokenList tokens; // none for a row of numbers
    uint32_t swizzle = 0, modifier = 0, precision = 0;
    // Only for the listing in Text, so it names the operand without its place.
    std::string text;
};
struct Line
{
    // One recorded instruction, still independent of where the numbers come from.
    Opcode opcode;
    uint32_t controls;
    std::vector<Part> parts;
};

// The constructor draws one list of lines from the seed and tracks in types_ what each component
// holds, so that operands are only taken where their bits or values are predictable. ForVertices
// and ForLanes then wrap the same lines in a vertex or a compute program for any place, without
// drawing again. This is what makes their results comparable.
class TypedProgram : private Draws
{
    // Takes one draw, so adding or removing a call changes all programs that follow from a seed.
    // The list must not be empty.
    template <class List>
    auto OneOf(const List& list)
    {
        return list[Below(static_cast<uint32_t>(std::size(list)))];
    }

public:
    // The base is constructed first, so isExact_ can already draw from it. It is settled before
    // the body, which chooses numbers and operations by it.
    TypedProgram(uint32_t seed, uint32_t statements) : Draws(seed), isExact_(Chance())
    {
        // The channels have fixed roles: x is a float, y a small float that fits 16 bits, z an
        // integer, and w a number from 0 to 15 that fits a short. The channel masks of the sources
        // below depend on this.
        for (uint32_t i = 0; i < kItems; ++i)
            numbers.push_back({std::bit_cast<uint32_t>(isExact_ ? OneOf(kEdgeFloats) : OneOf(kPlainFloats)),
                               std::bit_cast<uint32_t>(OneOf(kSmallFloats)), OneOf(kIntegers), Below(16)});
        // Every component starts with a known type, so the first statements have something to
        // read: floats in r0 and r2, integers in r1 and r3.
        for (uint32_t r = 0; r < kRegisters; ++r)
            Give(r, 15, r % 2 ? Type::Integer : Type::Float);
        // The swizzle takes x, y and z in order and any channel for w: 0x24 has 0, 1, 2 and 0 in
        // its pairs of bits, and the draw fills the last pair. So xy of each element are floats
        // and zw are just bits, which the statement with x0 preserves.
        for (uint32_t i = 0; i < kElements; ++i)
            Add(Opcode::Mov,
                {Reg(MakeOperand(IndexableTemp, Mask(15), {0, i}), "x0[" + std::to_string(i) + "]"),
                 Number(Below(4) * 0x40 | 0x24)}); // two floats first
        for (uint32_t i = 0; i < statements; ++i)
            Statement(0);
        // Kept as they are before the moves below, since FaultOf has to know that a component was
        // a half even after it is widened.
        types = types_;
        // Outputs and stores read whole registers of 32 bits. A component without a type gets 0,
        // because its content may differ between ways, and one with 16 bits is read at its own
        // precision and written back at full width.
        for (uint32_t r = 0; r < kRegisters; ++r)
            for (uint32_t c = 0; c < 4; ++c)
                if (types[r][c] == Type::None)
                    Add(Opcode::Mov, {Written(r, 1 << c), Literal(0u)});
                else if (!IsWhole(types[r][c]))
                    Add(Opcode::Mov, {Written(r, 1 << c), Read(r, c * 0x55, types[r][c])});
    }

    // One row for each item, as raw bits.
    std::vector<Dwords> numbers;
    // What each component of the results was at the end, which decides how strictly it is
    // compared.
    std::array<Types, kRegisters> types{};
    bool IsExact() const { return isExact_; }

    // Of vertices, which have their numbers as an input, and one row of them else.
    BytecodeProgram ForVertices(Place place, uint32_t item) const
    {
        // The item matters for numbers in the text, in the buffer and in a mixture, which become
        // part of the program. With Memory, r8 is filled from the vertex's own input, so one
        // program suits any vertex.
        BytecodeProgram program(ProgramType::Vertex);
        if (place == Place::Buffer || place == Place::Mixed)
            program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, 0, kItems)});
        program.Add(Opcode::DclInput, {Masked(Input, 0)});
        program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
        for (uint32_t r = 0; r < kRegisters; ++r)
            program.Add(Opcode::DclOutput, {Masked(Output, 1 + r)});
        program.Add(Opcode::DclTemps, {}, {.words = {kDouble + 1}});
        program.Add(Opcode::DclIndexableTemp, {}, {.words = {0, kElements, 4}});
        program.Add(Opcode::Mov, {Masked(Output, 0), Immediate(0)});
        // Has to come before the lines, as NumberIn reads r8 for operands in memory.
        if (place >= Place::Memory)
            program.Add(Opcode::Mov, {Masked(Temp, kInput), Swizzled(Input, 0)});
        AddLines(program, place, item);
        for (uint32_t r = 0; r < kRegisters; ++r)
            program.Add(Opcode::Mov, {Masked(Output, 1 + r), Swizzled(Temp, r)});
        return program.Add(Opcode::Ret);
    }

    // Lanes find them in memory, and one lane computes all else.
    BytecodeProgram ForLanes(Place place, uint32_t lanes) const
    {
        // With Memory, each lane computes one item. Otherwise the group is a single thread and the
        // lines are repeated for each of the eight items, each time with the numbers of that item.
        BytecodeProgram program(ProgramType::Compute);
        if (place == Place::Buffer || place == Place::Mixed)
            program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, 0, kItems)});
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {kInputs})});
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {kResults})});
        program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroupFlattened, 0)});
        program.Add(Opcode::DclTemps, {}, {.words = {kDouble + 1}});
        program.Add(Opcode::DclIndexableTemp, {}, {.words = {0, kElements, 4}});
        program.Add(Opcode::DclThreadGroup, {}, {.words = {place == Place::Memory ? lanes : 1, 1, 1}});
        if (place == Place::Memory) {
            // Lane * 16 is the offset of a row. The mask wraps it after eight rows: lane 9 has
            // 144, and 144 & 112 = 16, which is row 1.
            program.Add(Opcode::IShl,
                        {Masked(Temp, kPlace, 1), MakeOperand(InputThreadIdInGroupFlattened, kOneComponent),
                         Immediate(4)});
            program.Add(Opcode::And,
                        {Masked(Temp, kInput, 1), Selected(Temp, kPlace, 0), Immediate(16 * (kItems - 1))});
            program.Add(Opcode::LdRaw, {Masked(Temp, kInput), Selected(Temp, kInput, 0),
                                        MakeOperand(UnorderedAccessView, Swizzle(), {kInputs})});
            // Results take four registers of 16 bytes for each lane, so the offset grows to lane *
            // 64. For lane 9 that is 576, and its r2 goes to 576 + 32 = 608. This has to follow
            // the load, which needs the offset of the row.
            program.Add(Opcode::IMul, {MakeOperand(Null, 0), Masked(Temp, kPlace, 1),
                                       Selected(Temp, kPlace, 0), Immediate(kRegisters)});
        }
        // No registers are cleared between items. The lines begin by writing r0 to r3 and x0 anew,
        // so nothing of the item before shows through.
        for (uint32_t item = 0; item < (place == Place::Memory ? 1 : kItems); ++item) {
            if (place == Place::Mixed)
                program.Add(Opcode::LdRaw, {Masked(Temp, kInput), Immediate(16 * item),
                                            MakeOperand(UnorderedAccessView, Swizzle(), {kInputs})});
            AddLines(program, place, item);
            for (uint32_t r = 0; r < kRegisters; ++r) {
                // The same order as in ResultsOfVertices: by item, then register, then component.
                const uint32_t offset = 16 * (kRegisters * item + r);
                // r7 is free here, since the lines of the program are done with it.
                if (place == Place::Memory)
                    program.Add(Opcode::IAdd,
                                {Masked(Temp, kScratch, 1), Selected(Temp, kPlace, 0), Immediate(offset)});
                program.Add(Opcode::StoreRaw,
                            {MakeOperand(UnorderedAccessView, Mask(15), {kResults}),
                             place == Place::Memory ? Selected(Temp, kScratch, 0) : Immediate(offset),
                             Swizzled(Temp, r)});
            }
        }
        return program.Add(Opcode::Ret);
    }

    std::string Text() const
    {
        std::string text;
        for (const Line& line : lines_) {
            const Bytecode::OpcodeInfo* const info = Bytecode::FindOpcode(static_cast<uint32_t>(line.opcode));
            // The number after the name tells opcodes apart that have the same translation.
            text += std::string(NameOf(info->translation)) + "#" +
                    std::to_string(static_cast<uint32_t>(line.opcode)) +
                    (line.controls & kSaturate ? " sat" : "");
            for (const Part& part : line.parts)
                text += " " + part.text;
            text += "\n";
        }
        return text;
    }

private:
    const bool isExact_; // each operation by itself, with all numbers there are
    // The state at the point where lines are being added. It has to be updated after the operands
    // of a statement are chosen and before the next ones are.
    std::array<Types, kRegisters> types_{};
    std::vector<Line> lines_;
    // Loops that are open now, which is also the component of r4 that the next one counts in.
    uint32_t loops_ = 0;

    void AddLines(BytecodeProgram& program, Place place, uint32_t item) const
    {
        for (uint32_t number = 0; const Line& line : lines_) {
            std::vector<TokenList> operands;
            for (const Part& part : line.parts) {
                // Computed from the position of the operand and the item instead of drawn, so a
                // mixture is the same each time it is built, yet differs between items. Registers
                // and literals are counted too, though they ignore the choice.
                const uint32_t choice = (++number + item) * 0x9E3779B9 >> 8;
                const Place own = place == Place::Mixed ? static_cast<Place>(choice % 3) : place;
                operands.push_back(!part.tokens.empty() ? part.tokens : NumberIn(own, item, part));
            }
            program.Add(line.opcode, operands, {.controls = line.controls});
        }
    }

    // --- Operands
    static std::string Channels(uint32_t swizzle)
    {
        // Two bits for each component, the lowest for x: 0xE4 gives .xyzw and 0x11 gives .yxyx.
        std::string text = ".";
        for (uint32_t c = 0; c < 4; ++c)
            text += "xyzw"[swizzle >> 2 * c & 3];
        return text;
    }
    static Part Reg(TokenList tokens, std::string text)
    {
        return {std::move(tokens), 0, 0, 0, std::move(text)};
    }
    static TokenList Modify(TokenList tokens, uint32_t modifier, uint32_t precision)
    {
        return modifier || precision ? Modified(std::move(tokens), modifier, precision) : tokens;
    }
    static std::string Suffix(uint32_t modifier, uint32_t precision)
    {
        // Bit 0 negates and bit 1 takes the magnitude, so 3 is the negative of the magnitude.
        return (modifier & 2 ? "|abs" : "") + std::string(modifier & 1 ? "|neg" : "") +
               (precision ? "{" + std::to_string(precision) + "}" : "");
    }
    static Part Written(uint32_t reg, uint32_t mask, Type type = Type::Integer)
    {
        // The type only selects the precision here. Number, Float and Integer give the same
        // operand, and callers record the type with SetType.
        std::string text = "r" + std::to_string(reg) + ".";
        for (uint32_t c = 0; c < 4; ++c)
            if (mask >> c & 1)
                text += "xyzw"[c];
        return Reg(Modify(Masked(Temp, reg, mask), 0, PrecisionOf(type)),
                   text + Suffix(0, PrecisionOf(type)));
    }
    static Part Read(uint32_t reg, uint32_t swizzle, Type type = Type::Integer, uint32_t modifier = 0)
    {
        return Reg(Modify(Swizzled(Temp, reg, swizzle), modifier, PrecisionOf(type)),
                   "r" + std::to_string(reg) + Channels(swizzle) + Suffix(modifier, PrecisionOf(type)));
    }
    static Part Number(uint32_t swizzle, Type type = Type::Integer, uint32_t modifier = 0)
    {
        // Leaves the tokens empty, so that AddLines asks NumberIn for them.
        return {{},
                swizzle,
                modifier,
                PrecisionOf(type),
                "in" + Channels(swizzle) + Suffix(modifier, PrecisionOf(type))};
    }
    // Arguments need a suffix, as in 0u or 1.0f: a plain int would fit both overloads equally
    // well.
    static Part Literal(uint32_t value) { return Reg(Immediate(value), std::to_string(value)); }
    static Part Literal(float value)
    {
        return Reg(Immediate(std::array{value, value, value, value}), std::to_string(value));
    }
    TokenList NumberIn(Place place, uint32_t item, const Part& part) const
    {
        // The text has no swizzle of its own, so the components are put in order before they
        // become an immediate.
        if (place == Place::Text)
            return Modify(
                ImmediateBits(TestTools::Swizzled(numbers[item], static_cast<uint8_t>(part.swizzle))),
                part.modifier, 0);
        // Only here does the operand carry the precision of its type. Immediates and r8 hold 32
        // bits, and the numbers read as halves or shorts are small enough to be the same either
        // way.
        if (place == Place::Buffer)
            return Modify(Element(ConstantBuffer, 0, item, Swizzle(part.swizzle)), part.modifier,
                          part.precision);
        return Modify(Swizzled(Temp, kInput, part.swizzle), part.modifier, 0);
    }

    void Add(Opcode opcode, std::vector<Part> parts, uint32_t controls = 0)
    {
        // Conditions, loops and their ends have one operand or none, while operations on data have
        // a target and at least one source. Only these are marked as precise, and only in exact
        // programs.
        const bool isFlow = parts.size() < 2;
        lines_.push_back({opcode, controls | (isExact_ && !isFlow ? kPrecise : 0), std::move(parts)});
    }

    // Of any component of a register with one of the types, or of the numbers.
    Part Source(std::initializer_list<Type> wanted, Type type, uint32_t channels, uint32_t modifier = 0)
    {
        // Tries one register only. If none of its components has a wanted type, the operand falls
        // back to the row of numbers, so a source is found in any state of types_.
        if (!Chance(4)) {
            const uint32_t reg = Below(kRegisters);
            std::vector<uint32_t> found;
            for (uint32_t c = 0; c < 4; ++c)
                if (std::ranges::find(wanted, types_[reg][c]) != wanted.end())
                    found.push_back(c);
            if (!found.empty()) {
                uint32_t swizzle = 0;
                // All four components of the swizzle point at suitable ones, whatever the mask of
                // the target. With x and z found, y has to become x or z, while x and z may stay
                // or move.
                for (uint32_t c = 0; c < 4; ++c) {
                    const bool stays = std::ranges::find(found, c) != found.end() && !Chance(4);
                    swizzle |= (stays ? c : OneOf(found)) << 2 * c;
                }
                return Read(reg, swizzle, type, modifier);
            }
        }
        // The mask must have at least one bit, or OneOf would have nothing to choose from.
        std::vector<uint32_t> possible;
        for (uint32_t c = 0; c < 4; ++c)
            if (channels >> c & 1)
                possible.push_back(c);
        uint32_t swizzle = 0;
        for (uint32_t c = 0; c < 4; ++c)
            swizzle |= OneOf(possible) << 2 * c;
        return Number(swizzle, type, modifier);
    }
    Part FloatSource()
    {
        // Exact programs may also read integers as floats, so NaNs and denormals turn up, and they
        // use all channels. The others keep to x and y, whose floats are plain.
        const uint32_t modifier = Chance(4) ? Below(4) : 0;
        return isExact_ ? Source({Type::Number, Type::Float, Type::Integer}, Type::Float, 15, modifier)
                        : Source({Type::Number, Type::Float}, Type::Float, 3, modifier);
    }
    // Number is left out, since the bits of a NaN or the sign of a zero would become visible in an
    // integer.
    Part IntegerSource() { return Source({Type::Float, Type::Integer}, Type::Integer, 15); }
    // Without modifiers and without Number, so the result can be used bit by bit.
    Part BitsOfFloat() { return Source({Type::Float}, Type::Float, 3); }
    // Channel y, whose numbers are exact in 16 bits.
    Part HalfSource() { return Source({Type::Half}, Type::Half, 2, Chance(4) ? Below(4) : 0); }
    // Channel w, whose numbers fit both kinds of shorts.
    Part ShortSource(Type type) { return Source({type}, type, 8); }

    void SetType(uint32_t reg, uint32_t mask, Type type)
    {
        for (uint32_t c = 0; c < 4; ++c)
            if (mask >> c & 1)
                types_[reg][c] = type;
    }
    // Any value of the type.
    void Give(uint32_t reg, uint32_t mask, Type type)
    {
        // Indexed by Type. Floats take xyxy, integers zwzw, halves y and shorts w, in line with
        // the roles of the channels.
        constexpr uint32_t kChannels[] = {0xAA, 0x44, 0x44, 0xEE, 0x55, 0xFF, 0xFF};
        Add(Opcode::Mov, {Written(reg, mask, type), Number(kChannels[static_cast<uint32_t>(type)], type)});
        SetType(reg, mask, type);
    }
    // So that results are exact in each precision, however operations are joined.
    void Bound(uint32_t reg, uint32_t mask, Type type, float most, bool rounds)
    {
        // Rounding comes first, so the limits, which are whole, hold for what is left: 70.4
        // becomes 70 and then 64. A NaN ends as the upper limit, as Min returns its other operand.
        // Sources of at most 64 give a Mad of at most 64 * 64 + 64 = 4160, far within the 24 bits
        // of a float.
        const Part into = Written(reg, mask, type), result = Read(reg, SShaderSwizzle::XYZW, type);
        if (rounds)
            Add(Opcode::RoundNe, {into, result});
        Add(Opcode::Min, {into, result, Literal(most)});
        Add(Opcode::Max, {into, result, Literal(-most)});
    }

    // --- Statements
    void Statement(uint32_t depth)
    {
        // The four kinds from 20 on contain blocks, so they are left out from depth 2, which ends
        // the recursion. The mask is at least 1, so something is written.
        const uint32_t kind = Below(depth < 2 ? 24 : 20), reg = Below(kRegisters),
                       mask = Chance() ? 15 : 1 + Below(15);
        switch (kind) {
        case 0:
        case 1:
        case 2: {
            // Chips round fractions just below 1 in their own way.
            const Row& row = kFloatOperations[Below(std::size(kFloatOperations) - isExact_)];
            // The sources are chosen with the types from before this statement, since an
            // instruction reads its operands before it writes.
            std::vector<Part> parts = {Written(reg, mask)};
            for (uint32_t i = 0; i < row.sources; ++i)
                parts.push_back(FloatSource());
            Add(row.opcode, parts, Chance(5) ? kSaturate : 0);
            // Operations with one source add no finer fractions, so they are only limited.
            // Products would gain bits with each step and are rounded too.
            if (!isExact_)
                Bound(reg, mask, Type::Number, 64, row.sources > 1);
            SetType(reg, mask, Type::Number);
            break;
        }
        case 3:
        case 4:
        case 5:
        case 6: {
            const Row& row = kIntegerOperations[Below(std::size(kIntegerOperations))];
            // Both results start as null, and one of them is replaced, so a UDiv gives either the
            // quotient or the remainder.
            std::vector<Part> parts(row.results, Reg(MakeOperand(Null, 0), "null"));
            parts[Below(row.results)] = Written(reg, mask);
            for (uint32_t i = 0; i < row.sources; ++i)
                parts.push_back(IntegerSource());
            Add(row.opcode, parts);
            SetType(reg, mask, Type::Integer);
            break;
        }
        case 7:
        case 8: { // a mask, which may cut a float
            Compare(reg, mask);
            // Has to come before BitsOfFloat below, which might otherwise choose a component of
            // this register that was a float until the comparison replaced it.
            SetType(reg, mask, Type::Integer);
            if (Chance())
                break;
            const Part kept = Chance() ? Literal(1.0f) : BitsOfFloat();
            // The mask is all ones or zero, so the result is either the whole float or +0, and all
            // its bits are known.
            Add(Opcode::And, {Written(reg, mask), Read(reg, SShaderSwizzle::XYZW), kept});
            SetType(reg, mask, Type::Float);
            break;
        }
        case 9: { // the bits of a result, where it is a number other than 0
            const auto [number, magnitude] = NumberAndMagnitude();
            // Zeros of both signs and NaNs fail this comparison and become +0 in the And, which is
            // why a Number turns into a Float here. The comparison comes before the Mov, since the
            // number may be in the register that is overwritten.
            Add(Opcode::Lt, {Written(kScratch, mask), Literal(0.0f), magnitude});
            Add(Opcode::Mov, {Written(reg, mask), number});
            Add(Opcode::And,
                {Written(reg, mask), Read(reg, SShaderSwizzle::XYZW), Read(kScratch, SShaderSwizzle::XYZW)});
            SetType(reg, mask, Type::Float);
            break;
        }
        case 10: {
            const bool isFloat = Chance();
            const Part condition = IntegerSource();
            const Part a = isFloat ? FloatSource() : IntegerSource(),
                       b = isFloat ? FloatSource() : IntegerSource();
            Add(Opcode::MovC, {Written(reg, mask), condition, a, b});
            // Floats are only Number afterwards, as their sources may be such or have modifiers.
            SetType(reg, mask, isFloat ? Type::Number : Type::Integer);
            break;
        }
        case 11: {
            // The last form, F32ToF16, is left to programs that aren't exact.
            const uint32_t form = Below(isExact_ ? 5 : 6);
            if (form < 2) {
                Add(form ? Opcode::FToI : Opcode::FToU, {Written(reg, mask), FloatSource()});
                SetType(reg, mask, Type::Integer);
            } else if (form < 5) {
                constexpr Opcode kOpcodes[] = {Opcode::IToF, Opcode::UToF, Opcode::F16ToF32};
                Add(kOpcodes[form - 2], {Written(reg, mask), IntegerSource()});
                if (!isExact_)
                    Bound(reg, mask, Type::Number, 64, true);
                SetType(reg, mask, Type::Number);
            } else {
                Add(Opcode::F32ToF16, {Written(reg, mask), BitsOfFloat()});
                SetType(reg, mask, Type::Integer);
            }
            break;
        }
        case 12:
        case 13: {
            const Row& row = kHalfOperations[Below(std::size(kHalfOperations))];
            std::vector<Part> parts = {Written(reg, mask, Type::Half)};
            for (uint32_t i = 0; i < row.sources; ++i)
                parts.push_back(HalfSource());
            Add(row.opcode, parts, Chance(5) ? kSaturate : 0);
            // Runs at the same 16 bits as the operation, and leaves whole numbers from -8 to 8.
            Bound(reg, mask, Type::Half, kMostSmall, true);
            SetType(reg, mask, Type::Half);
            break;
        }
        case 14:
        case 15: {
            const Type type = Chance() ? Type::Short : Type::UShort;
            const Row& row = kShortOperations[Below(std::size(kShortOperations))];
            std::vector<Part> parts = {Written(reg, mask, type)};
            for (uint32_t i = 0; i < row.sources; ++i)
                parts.push_back(ShortSource(type));
            Add(row.opcode, parts);
            const Part into = Written(reg, mask, type), result = Read(reg, SShaderSwizzle::XYZW, type);
            // The low bits are the same whether a chip computed with 16 bits or 32: the Not of 5
            // ends in 0xFFFA, and & 127 leaves 122. The largest Mad, 127 * 127 + 127 = 16256,
            // doesn't overflow 16 bits.
            if (type == Type::UShort) {
                Add(Opcode::And, {into, result, Literal(127u)});
            } else {
                Add(Opcode::IMin, {into, result, Literal(100u)});
                // 0u - 100 wraps to the bits of -100. A Mad of shorts stays within -10100 to
                // 10100, so the limits see the true value.
                Add(Opcode::IMax, {into, result, Literal(0u - 100)});
            }
            SetType(reg, mask, type);
            break;
        }
        case 16:
            ChangePrecision(reg, mask);
            break;
        case 17: { // two floats and two integers
            // Brings any integer into 0 to 3, so the index stays within x0.
            Add(Opcode::And, {Written(kChosen, 1), IntegerSource(), Literal(kElements - 1)});
            const Index place(Selected(Temp, kChosen, 0));
            // Writes touch either xy with a float or zw with an integer, and 0xB1 is yxwz, which
            // swaps only within these pairs. So every element keeps two floats and two integers,
            // and the types of x0 need no tracking, even where paths meet.
            const uint32_t written = Chance() ? 3 : 12, swizzle = Chance() ? 0xE4 : 0xB1;
            if (Chance()) {
                Add(Opcode::Mov, {Reg(MakeOperand(IndexableTemp, Mask(written), {0, place}),
                                      written == 3 ? "x0[r6.x].xy" : "x0[r6.x].zw"),
                                  written == 3 ? BitsOfFloat() : IntegerSource()});
            }
            Add(Opcode::Mov,
                {Written(reg, mask), Reg(MakeOperand(IndexableTemp, Swizzle(swizzle), {0, place}),
                                         "x0[r6.x]" + Channels(swizzle))});
            // Either mask may be empty, and then SetType changes nothing.
            SetType(reg, mask & 3, Type::Float);
            SetType(reg, mask & 12, Type::Integer);
            break;
        }
        case 18: { // one of two with 16 bits
            const Type type = std::array{Type::Half, Type::Short, Type::UShort}[Below(3)];
            // The comparison leaves masks of 32 bits in r7, which then choose between values of 16
            // bits.
            Compare(kScratch, mask);
            const auto source = [&] { return type == Type::Half ? HalfSource() : ShortSource(type); };
            const Part a = source(), b = source();
            Add(Opcode::MovC, {Written(reg, mask, type), Read(kScratch, SShaderSwizzle::XYZW), a, b});
            SetType(reg, mask, type);
            break;
        }
        case 19:
            ComputeDoubles(reg);
            break;
        case 20:
        case 21:
            Branch(depth);
            break;
        case 22:
            Choose(depth);
            break;
        default:
            Repeat(depth);
            break;
        }
    }
    void Block(uint32_t depth)
    {
        // One to three statements, each a level deeper.
        for (uint32_t i = 1 + Below(3); i > 0; --i)
            Statement(depth + 1);
    }

    std::pair<Part, Part> NumberAndMagnitude()
    {
        const uint32_t reg = Below(kRegisters);
        // The whole register has to suit, because it is read without a swizzle for any mask.
        // Otherwise both parts use yxyx of the row, as they have to be the same number.
        if (std::ranges::all_of(types_[reg], [&](Type type) {
                return type == Type::Number || type == Type::Float || (isExact_ && type == Type::Integer);
            }))
            return {Read(reg, SShaderSwizzle::XYZW), Read(reg, SShaderSwizzle::XYZW, Type::Float, 2)};
        return {Number(0x11), Number(0x11, Type::Float, 2)};
    }
    void Compare(uint32_t reg, uint32_t mask)
    {
        // The target is written with 32 bits in each case, also where the sources have 16. Callers
        // set the type.
        const uint32_t kind = Below(4);
        if (kind == 0)
            Add(OneOf(kIntegerRelations), {Written(reg, mask), IntegerSource(), IntegerSource()});
        else if (kind == 1)
            Add(OneOf(kFloatRelations), {Written(reg, mask), HalfSource(), HalfSource()});
        else if (kind == 2)
            Add(OneOf(kIntegerRelations),
                {Written(reg, mask), ShortSource(Type::Short), ShortSource(Type::Short)});
        else
            Add(OneOf(kFloatRelations), {Written(reg, mask), FloatSource(), FloatSource()});
    }

    void ComputeDoubles(uint32_t reg)
    {
        // A register holds two doubles, in xy and zw, so comparisons and conversions of doubles
        // give two components. Hence each mask has two bits.
        constexpr uint32_t kMasks[] = {3, 12, 5, 10};
        const uint32_t mask = OneOf(kMasks);
        // These only describe operands, so they can be made before the lines that fill r7 and r10.
        const Part a = Read(kScratch, SShaderSwizzle::XYZW), b = Read(kDouble, SShaderSwizzle::XYZW);
        Add(Opcode::FToD, {Written(kScratch, 15), FloatSource()});
        if (Chance())
            Add(Opcode::FToD, {Written(kDouble, 15), FloatSource()});
        else
            Add(Chance() ? Opcode::IToD : Opcode::UToD, {Written(kDouble, 15), IntegerSource()});
        const Row& row = kDoubleOperations[Below(std::size(kDoubleOperations))];
        // The list is cut to what the operation takes: a for one source, a and b for two, and a,
        // b, b for DFma. The result replaces a in r7, and the lines after it read that.
        std::vector<Part> parts = {Written(kScratch, 15), a, b, b};
        parts.resize(1 + row.sources);
        if (!isExact_ && (row.opcode == Opcode::DDiv || row.opcode == Opcode::DRcp)) {
            constexpr uint32_t kAbsolute = 2; // zeros may have any sign, infinities don't
            // The divisor is the last source, b for DDiv and a for DRcp. Without the magnitude, 1
            // / -0 would give minus infinity and 1 / +0 plus infinity, and Bound would turn these
            // into -64 and 64.
            parts.back() = Read(row.opcode == Opcode::DDiv ? kDouble : kScratch, SShaderSwizzle::XYZW,
                                Type::Integer, kAbsolute);
        }
        Add(row.opcode, parts);
        const uint32_t kind = Below(4);
        if (kind == 0)
            Add(OneOf(kDoubleRelations), {Written(reg, mask), a, b});
        else if (kind == 1)
            Add(Opcode::DToF, {Written(reg, mask), a});
        else
            Add(kind == 2 ? Opcode::DToI : Opcode::DToU, {Written(reg, mask), a});
        if (kind == 1 && !isExact_)
            Bound(reg, mask, Type::Number, 64, true);
        SetType(reg, mask, kind == 1 ? Type::Number : Type::Integer);
    }

    void ChangePrecision(uint32_t reg, uint32_t mask)
    {
        const Type shortType = Chance() ? Type::Short : Type::UShort;
        const Part scratch = Read(kScratch, SShaderSwizzle::XYZW);
        switch (Below(6)) {
        case 0:
            // Widens a half, whose value survives but which may be a zero of either sign.
            Add(Opcode::Mov, {Written(reg, mask), HalfSource()});
            SetType(reg, mask, Type::Number);
            break;
        case 1:
            Add(Opcode::Mov, {Written(reg, mask), ShortSource(shortType)});
            SetType(reg, mask, Type::Integer);
            break;
        case 2:
            // Limits the float at full width first, so that nothing is rounded when it becomes a
            // half.
            Add(Opcode::Mov, {Written(kScratch, mask), FloatSource()});
            Bound(kScratch, mask, Type::Number, kMostSmall, true);
            Add(Opcode::Mov, {Written(reg, mask, Type::Half), scratch});
            SetType(reg, mask, Type::Half);
            break;
        case 3:
            // At most 100 is left, which fits signed and unsigned shorts: 0xFF & 100 is 100.
            Add(Opcode::And, {Written(kScratch, mask), IntegerSource(), Literal(100u)});
            Add(Opcode::Mov, {Written(reg, mask, shortType), scratch});
            SetType(reg, mask, shortType);
            break;
        case 4:
            Add(Opcode::IToF, {Written(reg, mask, Type::Half), ShortSource(Type::Short)});
            // Needs no rounding, as the number was an integer.
            Bound(reg, mask, Type::Half, kMostSmall, false);
            SetType(reg, mask, Type::Half);
            break;
        default:
            // Halves may be negative, so only a signed short is written.
            Add(Opcode::FToI, {Written(reg, mask, Type::Short), HalfSource()});
            SetType(reg, mask, Type::Short);
            break;
        }
    }

    void Meet(const std::array<Types, kRegisters>& other)
    {
        // Called with the state of another path. Afterwards types_ only promises what holds on
        // both.
        for (uint32_t r = 0; r < kRegisters; ++r)
            for (uint32_t c = 0; c < 4; ++c)
                types_[r][c] = Common(types_[r][c], other[r][c]);
    }
    Part Condition()
    {
        if (Chance(3))
            return Scalar(IntegerSource());
        // Compares into r7.x, which the flow instruction then reads.
        Compare(kScratch, 1);
        return Reg(Selected(Temp, kScratch, 0), "r7.x");
    }
    // Of a vector.
    Part Scalar(Part part)
    {
        // Sources come with four components and flow instructions take one, so the first goes
        // through r7.x.
        Add(Opcode::Mov, {Written(kScratch, 1), std::move(part)});
        return Reg(Selected(Temp, kScratch, 0), "r7.x");
    }

    void Branch(uint32_t depth)
    {
        // The arguments are evaluated first, so the lines that compute the condition stand before
        // the If.
        Add(Opcode::If, {Condition()}, Chance() ? kIfNotZero : 0);
        const auto before = types_;
        Block(depth);
        // Without an Else, the other path is the one that skips the block. With one, it is the end
        // of the first block, and the second starts again from the types before the If. An integer
        // that only one path turns into a half becomes None.
        auto other = before;
        if (Chance()) {
            Add(Opcode::Else, {});
            other = std::exchange(types_, before);
            Block(depth);
        }
        Add(Opcode::EndIf, {});
        Meet(other);
    }

    void Choose(uint32_t depth)
    {
        // Cases 0 and 1 are named, and 2 and 3 go to the default.
        Add(Opcode::And, {Written(kScratch, 1), IntegerSource(), Literal(3u)});
        Add(Opcode::Switch, {Reg(Selected(Temp, kScratch, 0), "r7.x")});
        const auto before = types_;
        std::optional<std::array<Types, kRegisters>> behind;
        for (uint32_t i = 0; i < 3; ++i) {
            if (i < 2)
                Add(Opcode::Case, {Literal(i)});
            else
                Add(Opcode::Default, {});
            // Each block ends with a Break, so none falls into the next, and each finds the types
            // from before the Switch.
            types_ = before;
            Block(depth);
            Add(Opcode::Break, {});
            // The first block has nothing to meet. Later ones meet what all blocks before them
            // left in common.
            if (behind)
                Meet(*behind);
            behind = types_;
        }
        Add(Opcode::EndSwitch, {});
    }

    // Each round finds the types of the first one.
    void Repeat(uint32_t depth)
    {
        // A loop within a loop needs its own counter, so the outer one uses r4.x and the inner one
        // r4.y. Statement nests at most two, so the four components suffice.
        const uint32_t channel = loops_++, counter = channel * 0x55;
        Add(Opcode::Mov, {Written(kCounters, 1 << channel), Literal(0u)});
        Add(Opcode::Loop, {});
        // The test comes first and the count right after it, before the block, so a limit of 2
        // gives two rounds unless the BreakC at the end leaves earlier.
        Add(Opcode::UGe, {Written(kScratch, 1), Read(kCounters, counter), Literal(1 + Below(3))});
        Add(Opcode::BreakC, {Reg(Selected(Temp, kScratch, 0), "r7.x")}, kIfNotZero);
        Add(Opcode::IAdd, {Written(kCounters, 1 << channel), Read(kCounters, counter), Literal(1u)});
        const auto before = types_;
        Block(depth);
        // The next round runs lines that were chosen for the types before the block, so each
        // component whose type changed gets a new value of its old type. Those that had none
        // aren't read by these lines and are just marked so again below.
        for (uint32_t r = 0; r < kRegisters; ++r)
            for (uint32_t c = 0; c < 4; ++c)
                if (before[r][c] != types_[r][c] && before[r][c] != Type::None)
                    Give(r, 1 << c, before[r][c]);
        types_ = before;
        // Stands behind the repair, so leaving here and leaving at the top give the same types.
        if (Chance())
            Add(Opcode::BreakC, {Condition()}, kIfNotZero);
        Add(Opcode::EndLoop, {});
        --loops_;
    }
};

struct Way
{
    Place place;
    RenderCoreFamily family;
    OPTIMIZER_LEVEL level;
    uint32_t lanes; // of a thread, or none where vertices run it
    bool hasFewRegisters = false;
};

std::vector<uint32_t> ResultsOfVertices(const TypedProgram& typed, Direct3DClient& client, const Way& way)
{
    // Outputs follow the header rows, and o0 is the position, so the results start one row later,
    // at o1.
    constexpr uint32_t kHeaderRows = 2, kFirst = kHeaderRows + 1;
    std::vector<uint32_t> results;
    for (uint32_t item = 0; item < kItems; item += 2) {
        // Both vertices of a run get their own rows.
        for (uint32_t i = 0; i < 2; ++i)
            client.inputs[0][i] = std::bit_cast<Vec4>(typed.numbers[item + i]);
        for (uint32_t i = 0; i < 2; ++i) {
            // The program is made for one of the two items, so only the registers of that vertex
            // are kept and the other one's are dropped.
            BytecodeProgram program = typed.ForVertices(way.place, item + i);
            if (!client.CompileVertexShader(program.Tokens(), way.level))
                return {};
            const std::vector<Vec4> rows = client.Run().registers[i];
            for (uint32_t r = 0; r < kRegisters; ++r)
                for (const float value : rows.at(kFirst + r))
                    results.push_back(std::bit_cast<uint32_t>(value));
        }
    }
    return results;
}

std::vector<uint32_t> ResultsOf(const TypedProgram& typed, const Way& way)
{
    Direct3DClient client(way.family);
    std::vector<uint32_t> numbers;
    for (const Dwords& row : typed.numbers) {
        // The same rows serve as memory and as constant buffer 0, and the program decides which it
        // reads.
        numbers.insert(numbers.end(), row.begin(), row.end());
        client.buffers[0].push_back(std::bit_cast<Vec4>(row));
    }
    if (way.lanes == 0)
        return ResultsOfVertices(typed, client, way);
    SCompilerOutputCommon* output = nullptr;
    BytecodeProgram program = typed.ForLanes(way.place, way.lanes);
    // Both limits are the same, which leaves the compiler no other width.
    LimitThreads(*client.compiler, way.lanes, way.lanes, way.hasFewRegisters);
    if (!client.functions.compileComputeShader(client.compiler, program.Tokens(), nullptr, nullptr, way.level,
                                               &output))
        return {};
    SharedUnits units;
    client.PutConstantBuffers(*output, units);
    units.surfaces[kFirstView + kInputs] = Surface::Buffer(numbers);
    // Room for every lane, as with Memory 32 lanes write 32 sets of results.
    units.surfaces[kFirstView + kResults] = Surface::Zeros(16 * kRegisters * std::max(kItems, way.lanes));
    const std::vector<float> constants = client.GatheredConstants(*output);
    const auto* const bytes = reinterpret_cast<const uint8_t*>(constants.data()); // null where there are none
    const std::vector<uint8_t> shared(bytes, bytes + constants.size() * sizeof(float));
    RunThreadGroup(PlatformOf(way.family),
                   *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output), shared, {}, units, 0,
                   true);
    // Comes after the run, which still reads the kernel from the output.
    client.functions.deleteComputeOutput(&output);
    std::vector<uint32_t> results = units.surfaces[kFirstView + kResults].Dwords();
    // Lanes from the ninth on repeat rows, so only the first eight sets, 128 numbers, are
    // compared.
    results.resize(4 * kRegisters * kItems);
    return results;
}

std::string FaultOf(uint32_t seed, uint32_t statements, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    const TypedProgram program(seed, statements);
    constexpr uint32_t kLanes[] = {0, 8, 16, 32};
    // The number of statements repeats after 25 seeds and this changes every 25, so each length
    // meets each width: seeds 0 to 24 run as vertices and 25 to 49 with 8 lanes.
    const uint32_t lanes = kLanes[seed / kMostStatements % std::size(kLanes)];
    // The reference is the same for each family and level: without optimization, one lane for each
    // item, and numbers from memory, which the compiler can't fold.
    const std::vector<uint32_t> expected =
        ResultsOf(program, {Place::Memory, RenderCoreFamily::FamC, OPTIMIZER_LEVEL::None, 8});
    for (const Place place : {Place::Memory, Place::Buffer, Place::Text, Place::Mixed}) {
        const std::vector<uint32_t> results =
            ResultsOf(program, {place, family, level, lanes, seed % 7 == 3});
        // An empty list means that compiling failed.
        if (results.empty() || expected.empty())
            return "no kernel for\n" + program.Text();
        for (uint32_t i = 0; i < results.size(); ++i) {
            // For i = 37, 37 / 4 = 9, so it is r1 of item 2, and 37 % 4 = 1 makes it y.
            const uint32_t reg = i / 4 % kRegisters, item = i / 4 / kRegisters;
            const bool isValue =
                program.types[reg][i % 4] == Type::Number || program.types[reg][i % 4] == Type::Half;
            // Operations that only hand floats on may make a zero of a denormal one, or leave it.
            const float a = FlushDenormal(F(results[i]), false), b = FlushDenormal(F(expected[i]), false);
            // Float and Integer need equal bits. Number and Half may be any two NaNs or equal
            // values, and in exact programs zeros need the same sign too.
            if (results[i] == expected[i] ||
                (isValue && ((std::isnan(a) && std::isnan(b)) ||
                             (a == b && (!program.IsExact() || std::signbit(a) == std::signbit(b))))))
                continue;
            std::ostringstream fault;
            // The stream is hexadecimal throughout, so 16 lanes are printed as 10.
            fault << std::hex << lanes << " lanes, place " << static_cast<uint32_t>(place) << ", item "
                  << item << ": r" << reg << "."
                  << "xyzw"[i % 4] << " is " << results[i] << ", and " << expected[i]
                  << " as it was written, from";
            for (const uint32_t number : program.numbers[item])
                fault << " " << number;
            return fault.str() + " by\n" + program.Text();
        }
    }
    return "";
}

TEST(Direct3DRandomTypes, GiveTheSameFromEverywhere)
{
    ExpectNoFaultsOnFamilies(60, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
        const uint32_t statements = 1 + seed % kMostStatements;
        if (FaultOf(seed, statements, family, level).empty())
            return std::string();
        // A seed draws the same statements in the same order, so a smaller count gives the
        // beginning of the same program. The search ends at the latest with the full count, which
        // has just failed.
        for (uint32_t first = 0;; ++first) // the first ones that fail
            if (const std::string fault = FaultOf(seed, first, family, level); !fault.empty())
                return fault;
    });
}

} // namespace
} // namespace OXA::TestTools
