/*
 * Writes random shader programs as text, one statement at a time, and makes the register values to
 * run them on. Program and its relatives draw a main part and its functions from Block, which
 * mixes the single instructions of Operate with branches, loops, calls, jumps and samples, and
 * these come back to Block with one level less. Each instruction starts from a row of the tables
 * below, and Source, Element and Temporary fill in registers of the kind that the row asks for.
 * Members carry what later draws depend on: flags such as hasArrays_ and functions_ have to be set
 * before the first block, while firstFunction_, firstCounter_ and nextLabel_ only grow, so that
 * functions, loop registers and labels stay apart. What is drawn also has to end, so loops count
 * in registers of their own and jumps backwards use up turns.
 */
#include "semantic/random_program.h"

#include "semantic/shader_program.h"
#include "shared/il_text.h"
#include "shared/many_values.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cctype>

namespace OXA::TestTools {
namespace {

using Op = ILOpcode;

// Whoever reads an element through this register writes it right before, mostly with And and 1, so
// an earlier value never counts.
const std::string kIndex = "r10";
// RandomValues keeps this constant at 0 or 1, and Access relies on that when it takes the constant
// for an index without masking it.
constexpr uint32_t kIndexConstant = 11; // which chooses elements, too
constexpr Numbers kFloats = Numbers::Floats, kIntegers = Numbers::Integers, kDoubles = Numbers::Doubles;
// Indexed by the value of Numbers, so the order has to be that of the enumeration: floats,
// integers, doubles.
constexpr uint32_t kFirstRegister[] = {0, kFirstInteger, kFirstDouble};
// Six entries, which the draws below address with a plain Below(6); a change here has to be made
// there, too.
constexpr const char* kComparisons[] = {".Greater", ".Equal",    ".GreaterEqual",
                                        ".Less",    ".NotEqual", ".LessEqual"};
constexpr const char* kTests[] = {".Zero", ".NonZero"};

uint32_t FirstRegisterOf(Numbers numbers) { return kFirstRegister[static_cast<uint32_t>(numbers)]; }

// What a source holds; operations that read anything read what they give.
Numbers NumbersOf(ILData data, const Operation& operation)
{
    // Without this an operation on narrow data that gives floats or doubles would read its untyped
    // source from their registers.
    if (data == ILData::None && InfoOf(operation.opcode).Has(ILOpcodeInfo::NarrowData))
        return kIntegers;
    // Such a source has no type of its own, so Move as a float row reads float registers and Move
    // as an integer row reads integer ones.
    if (data == ILData::Untyped || data == ILData::None)
        return operation.gives;
    // Integers of 8, 16 and 64 bits all end up as kIntegers, because they share the integer
    // registers.
    return data == ILData::Double ? kDoubles : data == ILData::Float ? kFloats : kIntegers;
}

// Tells Instruction which results may go to p0 instead of a register. The same answer keeps "half"
// away from these destinations, whichever of the two they get.
bool WritesPredicate(ILOpcode opcode)
{
    return opcode == Op::CompareFloat || opcode == Op::CompareInt || opcode == Op::CompareUInt ||
           opcode == Op::CompareInt8 || opcode == Op::CompareUInt16 || opcode == Op::CompareDouble ||
           opcode == Op::CompareInt64 || opcode == Op::CompareUInt64;
}

} // namespace

// A row names the opcode and the kind of its result; the numbers behind are steps and the range
// from low to high of its inputs. Operate passes over each row that has steps, so those never
// appear in its programs. An opcode may stand here twice, as Move does, once for each kind of
// register it moves.
const std::vector<Operation> kOperations = {
    {Op::Move, kFloats},
    {Op::Move, kIntegers},
    {Op::MoveInt, kIntegers},
    {Op::MoveUInt, kIntegers},
    {Op::MoveFloat, kFloats},
    {Op::NegateInt, kIntegers},
    {Op::FloatToInt, kIntegers},
    {Op::FloatToUInt, kIntegers},
    {Op::IntToFloat, kFloats},
    {Op::UIntToFloat, kFloats},
    {Op::RoundNearestEven, kFloats},
    {Op::RoundDown, kFloats},
    {Op::RoundUp, kFloats},
    {Op::RoundTowardZero, kFloats},
    {Op::Fraction, kFloats},

    {Op::Not, kIntegers},
    {Op::FirstBitHigh, kIntegers},
    {Op::FirstBitLow, kIntegers},
    {Op::BitCount, kIntegers},
    {Op::BitReverse, kIntegers},
    {Op::LeadingZeroCount, kIntegers},
    {Op::TrailingZeroCount, kIntegers},
    {Op::BitFieldExtractUInt, kIntegers},
    {Op::BitFieldInsert, kIntegers},
    {Op::BitFieldExtractInt, kIntegers},
    {Op::FirstBitHighSigned, kIntegers},
    {Op::MaskedByteDifferenceSum, kIntegers},
    {Op::TypedMoveInt, kIntegers},
    {Op::TypedMoveUInt, kIntegers},
    {Op::TypedMoveFloat, kFloats},

    {Op::AddFloat, kFloats},
    {Op::MultiplyFloat, kFloats},
    {Op::AddInt, kIntegers},
    {Op::SubtractUInt, kIntegers},
    {Op::And, kIntegers},
    {Op::Or, kIntegers},
    {Op::ExclusiveOr, kIntegers},
    {Op::ShiftLeft, kIntegers},
    {Op::ShiftRightLogical, kIntegers},
    {Op::ShiftRightArithmetic, kIntegers},
    {Op::ShiftLeftInt, kIntegers},
    {Op::ShiftRightInt, kIntegers},
    {Op::MaximumFloat, kFloats},
    {Op::MinimumFloat, kFloats},
    {Op::MaximumInt, kIntegers},
    {Op::MinimumInt, kIntegers},
    {Op::MaximumUInt, kIntegers},
    {Op::MinimumUInt, kIntegers},

    {Op::CompareFloat, kIntegers},
    {Op::CompareInt, kIntegers},
    {Op::CompareUInt, kIntegers},
    {Op::CompareSelectFloat, kFloats},
    {Op::CompareSelectInt, kIntegers},
    {Op::CompareSelectUInt, kIntegers},
    {Op::ConditionalMove, kFloats},
    {Op::SwapConditional, kFloats},
    {Op::SignFloat, kFloats},
    {Op::ClampFloat, kFloats},
    {Op::ClampInt, kIntegers},
    {Op::ClampUInt, kIntegers},
    {Op::PackComponents, kFloats},

    {Op::MultiplyAddFloat, kFloats},
    {Op::MultiplyAddInt, kIntegers},
    {Op::MultiplyAddUInt, kIntegers},
    {Op::Lerp, kFloats},
    {Op::Dot2, kFloats},
    {Op::Dot3, kFloats},
    {Op::Dot4, kFloats},
    {Op::DotHomogeneous, kFloats},
    {Op::CrossProduct, kFloats},
    {Op::MultiplyInt, kIntegers},
    {Op::MultiplyUInt, kIntegers},
    {Op::AddCarryUInt, kIntegers},
    {Op::SubtractBorrowUInt, kIntegers},
    {Op::DivideInt, kIntegers},
    {Op::DivideUInt, kIntegers},

    {Op::MoveDouble, kDoubles},
    {Op::ConditionalMoveDouble, kDoubles},
    {Op::AddDouble, kDoubles},
    {Op::MultiplyDouble, kDoubles},
    {Op::MultiplyAddDouble, kDoubles},
    {Op::MinimumDouble, kDoubles},
    {Op::MaximumDouble, kDoubles},
    {Op::ClampDouble, kDoubles},
    {Op::FractionDouble, kDoubles},
    {Op::RoundNearestEvenDouble, kDoubles},
    {Op::RoundDownDouble, kDoubles},
    {Op::RoundUpDouble, kDoubles},
    {Op::RoundTowardZeroDouble, kDoubles},
    {Op::SignDouble, kDoubles},
    {Op::CompareDouble, kIntegers},
    {Op::DoubleToFloat, kFloats},
    {Op::DoubleToUInt, kIntegers},
    {Op::DoubleToInt, kIntegers},
    {Op::FloatToDouble, kDoubles},
    {Op::UIntToDouble, kDoubles},
    {Op::IntToDouble, kDoubles},

    {Op::FloatToHalf, kIntegers, 1},
    {Op::HalfToFloat, kFloats, 1, 0},
    {Op::Normalize2, kFloats, 4},
    {Op::Normalize3, kFloats, 4},
    {Op::Normalize4, kFloats, 4},
    {Op::Cosine, kFloats, 2},
    {Op::Sine, kFloats, 2},
    {Op::SineCosine, kFloats, 2},
    {Op::SineCosineLegacy, kFloats, 2},
    {Op::Tangent, kFloats, 8, -1, 1},
    {Op::ArcCosine, kFloats, 20, -1, 1},
    {Op::ArcSine, kFloats, 20, -1, 1},
    {Op::ArcTangent, kFloats, 20},
    {Op::ExponentBase2, kFloats, 2},
    {Op::ExponentNatural, kFloats, 32},
    {Op::LogarithmBase2, kFloats, 2, 2, 8},
    {Op::LogarithmNatural, kFloats, 4, 2, 8},
    {Op::ReciprocalFloat, kFloats, 1},
    {Op::ReciprocalSquareRootFloat, kFloats, 2, 0.5f},
    {Op::SquareRootFloat, kFloats, 1, 0},
    {Op::DivideFloat, kFloats, 2},
    {Op::Power, kFloats, 100, 0.5f},
};

// Each of these is in kLongOperations, too, so FindMadeOperation needn't look here.
const std::vector<Operation> kLongSums = {{Op::AddInt64, kIntegers},
                                          {Op::SubtractUInt64, kIntegers},
                                          {Op::CompareInt64, kIntegers},
                                          {Op::CompareUInt64, kIntegers}};
// Results of 64 bits count as kIntegers, since they lie in pairs of components of integer
// registers. Only conversions to float or double name another kind.
const std::vector<Operation> kLongOperations = {
    {Op::AddInt64, kIntegers},
    {Op::SubtractUInt64, kIntegers},
    {Op::AddUInt64, kIntegers},
    {Op::MoveInt64, kIntegers},
    {Op::SelectInt64, kIntegers},
    {Op::MaximumInt64, kIntegers},
    {Op::MinimumInt64, kIntegers},
    {Op::MaximumUInt64, kIntegers},
    {Op::MinimumUInt64, kIntegers},
    {Op::And64, kIntegers},
    {Op::Or64, kIntegers},
    {Op::ExclusiveOr64, kIntegers},
    {Op::Not64, kIntegers},
    {Op::ShiftLeft64, kIntegers},
    {Op::ShiftRightLogical64, kIntegers},
    {Op::CompareInt64, kIntegers},
    {Op::ShiftRightArithmetic64, kIntegers},
    {Op::CompareUInt64, kIntegers},
    {Op::IntToInt64, kIntegers},
    {Op::UIntToInt64, kIntegers},
    {Op::IntToUInt64, kIntegers},
    {Op::UIntToUInt64, kIntegers},
    {Op::Int16ToInt64, kIntegers},
    {Op::UInt16ToInt64, kIntegers},
    {Op::Int8ToInt64, kIntegers},
    {Op::UInt8ToUInt64, kIntegers},
    {Op::Int64ToInt, kIntegers},
    {Op::Int64ToUInt, kIntegers},
    {Op::UInt64ToInt, kIntegers},
    {Op::UInt64ToUInt, kIntegers},
    {Op::Int64ToInt16, kIntegers},
    {Op::Int64ToUInt16, kIntegers},
    {Op::UInt64ToInt8, kIntegers},
    {Op::UInt64ToUInt8, kIntegers},
    {Op::Int16ToUInt64, kIntegers},
    {Op::UInt16ToUInt64, kIntegers},
    {Op::Int8ToUInt64, kIntegers},
    {Op::UInt8ToInt64, kIntegers},
    {Op::Int64ToInt8, kIntegers},
    {Op::Int64ToUInt8, kIntegers},
    {Op::UInt64ToInt16, kIntegers},
    {Op::UInt64ToUInt16, kIntegers},
    {Op::Int64ToUInt64, kIntegers},
    {Op::UInt64ToInt64, kIntegers},
    {Op::FloatToInt64, kIntegers},
    {Op::FloatToUInt64, kIntegers},
    {Op::DoubleToInt64, kIntegers},
    {Op::DoubleToUInt64, kIntegers},
    {Op::Int64ToFloat, kFloats},
    {Op::UInt64ToFloat, kFloats},
    {Op::Int64ToDouble, kDoubles},
    {Op::UInt64ToDouble, kDoubles},
};

// On integers of 8 and 16 bits.
const std::vector<Operation> kSmallOperations = [] {
    // Filled once at start from what is known of each opcode, so a new opcode with narrow data
    // joins without a change here.
    std::vector<Operation> operations;
    for (uint32_t i = 0; i < kILOpcodeCount; ++i) {
        const auto opcode = static_cast<ILOpcode>(i);
        const ILOperation* const operation = FindILOperation(opcode);
        const ILWideOperation* const wide = FindILWideOperation(opcode);
        // An opcode known only as a wide operation has to give doubles to be taken. Where wide is
        // null, this condition has made sure that operation isn't, and so isFloat may be read
        // below.
        if (InfoOf(opcode).Has(ILOpcodeInfo::NarrowData) &&
            (operation || (wide && wide->gives == ILData::Double)))
            operations.push_back({opcode, wide ? kDoubles : operation->isFloat ? kFloats : kIntegers});
    }
    return operations;
}();

// Gives the first row with this opcode, or null if no table has one. For Move that is the float
// row, as it comes before the integer one. The pointer leads into a constant table and needs no
// owner.
const Operation* FindMadeOperation(ILOpcode opcode)
{
    // The order decides where an opcode stands in several tables: a row written by hand, with its
    // steps and range, wins over one that was collected.
    for (const std::vector<Operation>* const rows : {&kOperations, &kLongOperations, &kSmallOperations})
        if (const auto row = std::ranges::find(*rows, opcode, &Operation::opcode); row != rows->end())
            return &*row;
    return nullptr;
}

ILInterpreter::Vector RandomValues(const Operation& operation, const ILInterpreter::Register& reg,
                                   const std::array<uint32_t, 2>& seeds)
{
    // The kind and number of the register are part of the seed, so each register gets the same
    // values for the same two seeds, no matter when or in what order it is asked for.
    std::seed_seq sequence({seeds[0], seeds[1], static_cast<uint32_t>(reg.kind), reg.number});
    std::mt19937 random(sequence);
    ILInterpreter::Vector values;
    // Halves, so that many results are exact.
    const auto number = [&](uint32_t value) {
        // Counts in halves, both ends included. From -1 to 1 first is -2 and count is 2 + 2 + 1 =
        // 5, which gives -1, -0.5, 0, 0.5 and 1. The subtraction is unsigned and wraps to the
        // right count for a negative first; high itself must not be negative.
        const auto first = static_cast<int32_t>(operation.low * 2);
        const auto count = static_cast<uint32_t>(operation.high * 2) - first + 1;
        const int32_t halves = first + static_cast<int32_t>(value % count);
        // Operations with steps never get a zero: a square root, whose range starts at 0, reads
        // 0.5 instead.
        return halves == 0 && operation.steps != 0 ? 0.5f : halves / 2.0f;
    };
    for (uint32_t& value : values) {
        value = static_cast<uint32_t>(random());
        // Registers below kFirstInteger get floats in the range of the operation. The others keep
        // an odd draw whole and turn an even one into 0 to 7: 23 stays 23, while 22 becomes 11 and
        // then 3. So large patterns and small counts both occur.
        if (reg.kind == ILRegister::Constant && reg.number == kIndexConstant)
            value %= 2;
        else if (reg.number < kFirstInteger)
            value = std::bit_cast<uint32_t>(number(value));
        else
            value = value % 2 ? value : value / 2 % 8;
        // The latter are buffers, and what pixels have in common: see SharedInput.
        if (reg.number == kIndexRegister || reg.number == kIndexRegister - 10)
            value &= 1;
    }
    // Replaces the integers drawn above by two doubles, one in x and y, the other in z and w. Only
    // the first three registers of the kind get them, the ones that Temporary names.
    if (reg.number >= kFirstDouble && reg.number < kFirstDouble + 3)
        for (const uint32_t c : {0, 2}) {
            // The lower word goes into the first component of a pair: 1.5 becomes 0 and
            // 1073217536. The double constants in Source are written in the same order.
            const auto bits = std::bit_cast<uint64_t>(static_cast<double>(number(values[c])));
            values[c] = static_cast<uint32_t>(bits);
            values[c + 1] = static_cast<uint32_t>(bits >> 32);
        }
    return values;
}

std::string ProgramGenerator::Components(uint32_t most)
{
    // From one to most letters, in any order and also repeated, as in ".zxz". With 1 it chooses a
    // single component. The count is drawn once, before the letters.
    std::string components = ".";
    for (uint32_t i = 0, count = 1 + Below(most); i < count; ++i)
        components += "xyzw"[Below(4)];
    return components;
}

// 64-bit values take components x and y, or z and w.
std::string ProgramGenerator::WideComponents() { return Chance() ? ".xy" : ".zw"; }

std::string ProgramGenerator::Temporary(Numbers numbers)
{
    // Each kind has three such registers, for floats r0 to r2. So few make it likely that an
    // instruction reads what an earlier one wrote.
    return "r" + std::to_string(Below(3) + FirstRegisterOf(numbers));
}

std::string ProgramGenerator::Source(ILData data, const Operation& operation)
{
    // Rows follow the order of Numbers, with one value for all components first and four separate
    // ones second. The null entry stands for a small integer that is drawn below. Doubles take two
    // words each, so a text of four words holds two of them.
    constexpr const char* kConstants[][2] = {
        {"0.5", "(0.5, 1.5, 2.0, 3.0)"},
        {nullptr, "(1, 2, 30, -8)"},
        {"(0, 1071644672, 0, 1073741824)", "(0, 1074266112, 0, 1073217536)"}, // 0.5, 2.0 and 3.0, 1.5
    };
    const Numbers numbers = NumbersOf(data, operation);
    if (operation.opcode == Op::PackComponents) // of others, the two paths read different ones
        return Temporary(numbers) + Components(1);
    // Shares out the sources: 0 is a constant in the text, 1 to 3 a temporary, 4 and 5 an input, 6
    // and 7 a constant register, and 7 sometimes a buffer.
    const uint32_t kind = Below(8);
    if (numbers == kIntegers && !Is64Bit(data) && Chance(8)) // the counters of the outer loops
        return "r" + std::to_string(kFirstCounter + kDepth) + Components(4);
    // 0.1 and 0.3 have no exact binary form, so here the results have to be rounded. Instruction
    // sets isPrecise_ only for sums and products of floats, which is why no other kind of number
    // needs handling.
    if (kind == 0 && isPrecise_ && Chance())
        return Chance() ? "0.1" : "(0.3, 1.7, 0.9, 2.3)";
    if (kind == 0) {
        // Constant may give 0.0 or -3.0, which can lie outside the range of an operation with
        // steps. Doubles have no entries there.
        if (numbers != kDoubles && operation.steps == 0 && Chance())
            return Constant(numbers);
        const char* constant = kConstants[static_cast<uint32_t>(numbers)][Chance() ? 0 : 1];
        // Only a single integer has no text in the table and becomes one from 0 to 19.
        return constant ? constant : std::to_string(Below(20));
    }
    // indexes_ is set only while Operate has written the index register in front of this
    // instruction. The minus belongs to plain 32-bit integers, and 64-bit ones get no letters that
    // could tear a pair apart.
    if (indexes_ && numbers != kDoubles && Chance(3))
        return PrecisionOf(data, numbers) + (data == ILData::Int && Chance(4) ? "-" : "") +
               Element(numbers, true) + (Chance() && !Is64Bit(data) ? Components(4) : "");
    const std::string other = std::to_string(Below(2) + FirstRegisterOf(numbers));
    std::string source = kind < 4 ? Temporary(numbers) : (kind < 6 ? "v" : "c") + other;
    if (kind == 7 && Chance(4)) {
        // Numbers of 64 bits stand beside what else is read of them.
        const std::string buffer =
            numbers == kIntegers && Chance() ? std::to_string(Below(2) + kFirstDouble) : other;
        source = "cb" + buffer + "[" + std::to_string(Below(ShaderProgram::kBufferSize)) + "]";
    }
    // A 64-bit value fills two neighbouring components, so only whole pairs may move: .zwxy swaps
    // them, and .xyxy reads the first one twice.
    if (Chance())
        source += !Is64Bit(data) ? Components(4) : Chance() ? ".zwxy" : Chance() ? ".xyxy" : ".zwzw";
    const bool isSmall = hasSmall_ && (data == ILData::Int16 || data == ILData::Int8);
    // Testing the first letter covers constant registers as well as buffers, since both names
    // start with c.
    const bool isOther = (data == ILData::Int64 || isSmall) && source[0] != 'c'; // constants have none there
    // Floats and doubles may be negated only if the range of the operation goes below zero, so a
    // square root with low at 0 gets no minus.
    const bool hasSign =
        numbers == kIntegers ? data == ILData::Int || isOther : operation.low < 0 && data != ILData::None;
    // The bars have to come before the minus, so that both together read "-|v0|". PrecisionOf then
    // puts "half" in front of everything.
    if (hasSign && Chance(4))
        source = "|" + source + "|";
    if (hasSign && Chance(4))
        source = "-" + source;
    return PrecisionOf(data, numbers) + source;
}

// Integers mostly want more than 16 bits.
std::string ProgramGenerator::PrecisionOf(ILData data, Numbers numbers)
{
    // Floats are narrowed only where the operation asks for floats; an untyped float source keeps
    // its full precision. Integers are narrowed less often, as large values would lose their upper
    // bits.
    const bool isNarrow = hasHalves_ && !Is64Bit(data) && numbers != kDoubles &&
                          (data == ILData::Float ? Chance(3) : numbers == kIntegers && Chance(6));
    return isNarrow ? "half " : "";
}

// Some that rules look for, and the limits of smaller numbers.
std::string ProgramGenerator::Constant(Numbers numbers)
{
    constexpr const char* kFloatConstants[] = {"0.0",  "1.0", "-1.0", "2.0", "0.25",
                                               "-0.5", "4.0", "8.0",  "-3.0"};
    constexpr const char* kIntegerConstants[] = {
        "0",      "1",          "-1",          "2",          "3",       "4",     "5",     "7",
        "8",      "15",         "16",          "24",         "31",      "32",    "33",    "127",
        "128",    "-128",       "255",         "256",        "-32768",  "32767", "65535", "65536",
        "-65536", "2147483647", "-2147483648", "1431655765", "16777215"};
    // Knows floats and integers only; a caller with doubles would get an integer's text, so Source
    // sorts those out before.
    const auto one = [&] {
        return std::string(numbers == kFloats ? kFloatConstants[Below(std::size(kFloatConstants))]
                                              : kIntegerConstants[Below(std::size(kIntegerConstants))]);
    };
    // Either one number for all components, or four drawn one by one, as in "(0.0, 2.0, -3.0,
    // 1.0)".
    if (Chance())
        return one();
    return "(" + one() + ", " + one() + ", " + one() + ", " + one() + ")";
}

std::string ProgramGenerator::Element(Numbers numbers, bool isRead)
{
    // Arrays and outputs come first, because a destination draws from the first two entries only;
    // inputs and buffers can just be read.
    constexpr const char* kFloatKinds[] = {"x0", "o1", "v0", "cb0"};
    constexpr const char* kIntegerKinds[] = {"x1", "o4", "v4", "cb4"};
    const char* kind = (numbers == kFloats ? kFloatKinds : kIntegerKinds)[Below(isRead ? 4 : 2)];
    // Each of these indices is 0 or 1: Operate masks the index register, x1[0] starts as a copy of
    // it, and RandomValues masks the others. With the 0 or 1 added in the text, an access reaches
    // elements 0 to 2.
    const std::string index =
        hasChosenIndex_ && Chance() ? "x1[0]"
        : !Chance(4)                ? kIndex
        : Chance(3) ? "cb" + std::to_string(kIndexRegister - 10) + "[" + std::to_string(Below(8)) + "]"
                    : (Chance() ? "c" : "v") + std::to_string(kIndexRegister);
    // The digit that is added has to stay the last character but one, as in "x0[r10.y+1]".
    // Instruction overwrites it in place to get a neighbouring element.
    return std::string(kind) + "[" + index + Components(1) + "+" + std::to_string(Below(2)) + "]";
}

std::string ProgramGenerator::Instruction(const Operation& operation)
{
    // Assembles the text from left to right: predicate, name with its suffixes, destinations, an
    // equals sign, sources. What InfoOf and FindILWideOperation tell about the opcode decides
    // which of these parts it may have.
    const ILOpcodeInfo& info = InfoOf(operation.opcode);
    std::string text;
    if (info.Has(ILOpcodeInfo::Predicable) && TakesPredicate(4))
        text =
            std::string(Chance() ? "(!p0" : "(p0") + (Chance() ? Components(Chance(4) ? 4 : 1) : "") + ") ";
    text += NameOf(operation.opcode);
    // Source reads this flag for each operand below and then may choose constants that don't come
    // out exact, so it has to be set before them.
    isPrecise_ = (operation.opcode == Op::AddFloat || operation.opcode == Op::MultiplyFloat ||
                  operation.opcode == Op::MultiplyAddFloat) &&
                 Chance();
    // Others may be marked as precise, too, but without isPrecise_ their constants stay the
    // ordinary ones.
    if (isPrecise_ || Chance(8))
        text += ".precise";
    if (info.Has(ILOpcodeInfo::CarriesComparison))
        text += kComparisons[Below(6)];
    if (info.Has(ILOpcodeInfo::NeedsTest))
        text += kTests[Below(2)];
    const bool mayWritePredicate = WritesPredicate(operation.opcode);
    const ILWideOperation* wide = FindILWideOperation(operation.opcode);
    const bool givesPairs = wide && Is64Bit(wide->gives);
    const bool comparesLongs = operation.opcode == Op::CompareInt64 || operation.opcode == Op::CompareUInt64;
    // The destination is base + (first + i * step) % 3. With first at 2 the second result wraps
    // around to the first register of its kind, so it stays among those that Temporary reads.
    const uint32_t first = Below(3), base = FirstRegisterOf(operation.gives);
    const uint32_t step = Chance(8) ? 0 : 1; // both results may go to one register
    // A draw of 2 matches neither of two destinations, and then an indexed operation writes plain
    // registers.
    const uint32_t element = Below(3);       // the destination that is one
    // Both may be elements, also of one array by one index.
    const bool isPair = indexes_ && info.destinations == 2 && operation.gives != kDoubles && Chance();
    // Remembers the element of the first result for the second one. It stays empty if the first
    // went to "null".
    std::string chosen;
    for (uint32_t i = 0; i < info.destinations; ++i) {
        text += i == 0 ? " " : ", ";
        if (info.destinations == 2 && Chance(8)) { // nobody wants it
            text += "null";
            continue;
        }
        // Doubles and floats may saturate in any program, integers only where saturatesIntegers_
        // allows it.
        text += (operation.gives != kIntegers || saturatesIntegers_) && Chance(8) ? "sat " : "";
        const bool isInteger = operation.gives == kIntegers && !givesPairs && !mayWritePredicate;
        text +=
            hasHalves_ && (operation.gives == kFloats || (isInteger && Chance())) && Chance() ? "half " : "";
        if (indexes_ && (i == element || isPair) && operation.gives != kDoubles) {
            // The second result takes an element of its own or the former one with another digit.
            // Turning "x0[r10.x+0]" into "x0[r10.x+1]" gives two neighbours under one index.
            if (chosen.empty() || Chance())
                chosen = Element(operation.gives, false);
            else
                chosen[chosen.size() - 2] = Chance() ? '0' : '1';
            text += chosen;
        } else {
            text += mayWritePredicate && TakesPredicate()
                        ? "p0"
                        : "r" + std::to_string(base + (first + i * step) % 3);
        }
        // Two results that are both elements may meet in the same one. They write .xw and .yz,
        // which share no component, so the outcome doesn't depend on which is written first.
        if (comparesLongs) // generations differ in what more than two components have
            text += std::array{".xz", ".xy", ".zw", ".x", ".y"}[Below(5)];
        else if (isPair)
            text += i == 0 ? ".xw" : ".yz";
        else if (Chance())
            text += givesPairs ? WideComponents() : Components(3);
    }
    text += " = ";
    // A wide operation may read each source with a type of its own, hence ReadAs in place of the
    // general entry.
    for (uint32_t i = 0; i < info.sources; ++i)
        text += (i == 0 ? "" : ", ") + Source(wide ? info.data.ReadAs(i) : info.data[i], operation);
    // Conditions and idioms call Source as well, and without this they would go on drawing
    // constants that don't come out exact.
    isPrecise_ = false;
    return text;
}

// A jump or an if, with what decides about it.
std::string ProgramGenerator::Condition(const std::string& jump)
{
    // These two take their test directly, as in "If.Zero", while the others need a longer name, as
    // in "BreakConditional.Zero".
    const bool isIf = jump == "If" || jump == "Discard";
    // One operand with a single component. The bare constants have no minus, and hasSign is false
    // where the value is read as unsigned or only tested for zero.
    const auto value = [&](bool isFloat, bool hasSign) -> std::string {
        if (Chance(4))
            return isFloat ? "0.5" : "3";
        const Numbers numbers = isFloat ? kFloats : kIntegers;
        const std::string number = std::to_string(Below(2) + FirstRegisterOf(numbers));
        const std::string others[] = {"v" + number, "c" + number, "cb" + number + "[1]"};
        const uint32_t kind = Below(8);
        const std::string reg = (kind < 3 ? others[kind] : Temporary(numbers)) + Components(1);
        // Integer constants, in registers or buffers, take no sign; Source keeps to the same rule
        // for 64-bit and small ones.
        if (!hasSign || !Chance(4) || (!isFloat && reg[0] == 'c'))
            return reg;
        return Chance() ? "-" + reg : "-|" + reg + "|";
    };
    // Each comparison writes a component of its own in one register, and from the second on they
    // are joined in x. With three, x takes in y and then z, and the jump tests x alone. At most
    // four are drawn, as there are no more components.
    if (Chance(6)) { // comparisons that decide together
        const std::string reg = Temporary(kIntegers), join = Chance() ? "And " : "Or ";
        std::string text;
        for (uint32_t i = 0, count = 2 + Below(3); i < count; ++i) {
            const bool isFloat = Chance();
            const std::string result = reg + "." + "xyzw"[i];
            text += (isFloat ? "CompareFloat" : "CompareInt") + std::string(kComparisons[Below(6)]) + " " +
                    result + " = " + value(isFloat, true) + ", " + value(isFloat, true) + "\n";
            if (i != 0)
                text += (Chance(12) ? "ExclusiveOr " : join) + reg + ".x = " + reg + ".x, " + result + "\n";
        }
        return text + jump + (isIf ? "" : "Conditional") + kTests[Below(2)] + " " + reg + ".x";
    }
    // If and Discard may compare floats, signed or unsigned integers by themselves, Break only
    // floats. Unsigned operands are asked for without a sign.
    if ((isIf || jump == "Break") && Chance(3)) {
        const bool isFloat = !isIf || Chance(), isSigned = isFloat || Chance();
        return jump +
               (isFloat    ? "CompareFloat"
                : isSigned ? "CompareInt"
                           : "CompareUInt") +
               kComparisons[Below(6)] + " " + value(isFloat, isSigned) + ", " + value(isFloat, isSigned);
    }
    // A plain "Jump" never takes the predicate and always tests an integer.
    return jump + (isIf ? "" : "Conditional") + kTests[Below(2)] + " " +
           (jump != "Jump" && TakesPredicate() ? "p0" + Components(1) : value(false, false));
}

StatementText ProgramGenerator::Operate()
{
    // The rare forms are tried first, one after the other, and an ordinary instruction is what
    // remains.
    if (discards_ && Chance(16))
        return {Condition("Discard")};
    if (Chance(32)) { // a constant of 32 bits, half of which is enough for some readers
        // HalfToFloat reads the lower 16 bits of each component, and as halves these four are 1,
        // 2, 3 and 4.
        const std::string constant = Temporary(kIntegers);
        return {"MoveUInt " + constant + " = (15360, 16384, 16896, 17408)\nHalfToFloat " +
                Temporary(kFloats) + (Chance() ? Components(3) : "") + " = " + constant + Components(4)};
    }
    if (Chance(16))
        return {Idiom()};
    if (Chance(24))
        return Choose();
    // Half-width and long operations come only with their flags, and even then kOperations keeps
    // its share, so that they mix with ordinary ones.
    const std::vector<Operation>& operations = hasSmall_ && Chance()               ? kSmallOperations
                                               : longs_ == Longs::None || Chance() ? kOperations
                                               : longs_ == Longs::Sums             ? kLongSums
                                                                                   : kLongOperations;
    // Draws again as long as the row has steps. This ends because each table also has rows without
    // any, and a table that can be chosen must not be empty.
    const Operation* operation;
    do
        operation = &operations[Below(static_cast<uint32_t>(operations.size()))];
    while (operation->steps != 0);
    // The And in front brings the index to 0 or 1 and belongs to the same statement, so nothing
    // can be put between the two.
    if (hasArrays_ && Chance(3)) {
        indexes_ = true;
        hasChosenIndex_ = Chance(3); // in an element, which the operation may read or replace, too
        const std::string text = "And " + kIndex + " = " + Temporary(kIntegers) + ", 1\n" +
                                 (hasChosenIndex_ ? "Move x1[0] = " + kIndex + "\n" : "") +
                                 Instruction(*operation);
        // Later calls of Source have no And in front of them and would use whatever is left in the
        // index register.
        indexes_ = hasChosenIndex_ = false;
        return {text};
    }
    return {Instruction(*operation)};
}

// What rewrite rules look for, which single instructions seldom form.
std::string ProgramGenerator::Idiom()
{
    // Neither has steps, so Source may use the whole list of constants for them.
    const Operation number{Op::Move, kFloats}, integer{Op::Move, kIntegers};
    const auto floats = [&] { return Source(ILData::Float, number); };
    const auto integers = [&] { return Source(ILData::Int, integer); };
    const std::string value = Temporary(kIntegers), result = Temporary(kFloats);
    // Brings its own blanks, " sat " or " ", so the name of an instruction goes right before it
    // and the destination right behind.
    const std::string saturates = Chance(4) ? " sat " : " ",
                      written = result + (Chance() ? Components(3) : "");
    switch (Below(8)) {
    // The first form takes 8 bits from another place for each component, the second the upper 16
    // bits. Both extend the sign, so a byte of 255 becomes -1.0.
    case 0: // a part as a number
        return "BitFieldExtractInt " + value + " = " + (Chance() ? "8, (0, 8, 16, 24), " : "16, 16, ") +
               Temporary(kIntegers) + "\nIntToFloat" + saturates + written + " = " + (Chance(4) ? "-" : "") +
               value;
    // After a shift by 24 or 16 at most 255 or 65535 is left. The sign bit is clear, so the signed
    // and the unsigned conversion agree.
    case 1:
        return "ShiftRightLogical " + value + " = " + Temporary(kIntegers) + ", " + (Chance() ? "24" : "16") +
               (Chance() ? "\nUIntToFloat" : "\nIntToFloat") + saturates + written + " = " + value;
    // A comparison gives all bits or none, and 1065353216 has the bits of 1.0f. The And therefore
    // leaves 1.0 or 0.0, and the product is the other factor or zero.
    case 2: // 1 or 0 as a factor
        return "CompareFloat" + std::string(kComparisons[Below(6)]) + " " + value + " = " + floats() + ", " +
               floats() + "\nAnd " + value + " = " + value + ", 1065353216\nMultiplyFloat" + saturates +
               written + " = " + value + (Chance(4) ? Components(4) : "") + ", " + floats();
    // True has all bits set and is -1 as an integer. Equal to 0 or not equal to -1 turns the
    // answer around, and the other two pairings repeat it.
    case 3: // the opposite of a comparison
        return "CompareInt" + std::string(kComparisons[Below(6)]) + " " + value + " = " + integers() + ", " +
               integers() + "\nCompareInt" + (Chance() ? ".Equal" : ".NotEqual") +
               (hasPredicates_ ? " p0 = " : " " + value + " = ") + value + ", " + (Chance(4) ? "-1" : "0");
    // The first step fills the whole register, because the second may write fewer components but
    // reads without letters.
    case 4: { // one constant after the other
        const std::string operation = Chance() ? "MultiplyFloat " : "AddFloat ";
        return operation + result + " = " + floats() + ", c0" + (Chance() ? Components(1) : "") + "\n" +
               operation + written + " = " + (Chance(4) ? "-" : "") + "c1" + (Chance() ? Components(1) : "") +
               ", " + result;
    }
    case 5: { // a float by its bits, of which those of a zero may have any sign
        const std::string bits = value + (Chance() ? "" : Components(3)), source = Temporary(kFloats);
        // 2139095040 covers the eight bits of the exponent, and shifting by 23 moves them down:
        // 1.0 gives 127. The sign is masked away here, so nothing has to be cleared afterwards.
        if (Chance(4))
            return "And " + bits + " = " + source + ", 2139095040\nShiftRightLogical " + value + " = " +
                   value + ", 23";
        constexpr const char* kChanges[] = {"And", "ExclusiveOr", "Or"};
        const uint32_t change = Below(3);
        // And with 2147483647 drops the sign, ExclusiveOr with the highest bit turns it around,
        // and Or sets it. Finally the integer register gets a small number, since otherwise later
        // integer operations would see the bits of a zero, whose sign isn't settled.
        return std::string(kChanges[change]) + " " + value + " = " + source + ", " +
               (change == 0 ? "2147483647" : "-2147483648") +
               (Chance() ? "\nMove " + written + " = " + value
                         : "\nAddFloat" + saturates + written + " = " + (Chance(4) ? "-" : "") + value +
                               ", " + floats()) +
               "\nMoveInt " + value + " = " + std::to_string(Below(4));
    }
    case 6:
        return MeetAgain(saturates + written);
    default: { // three products and a summand
        const std::string factor = Temporary(kFloats), sum = Temporary(kFloats);
        return "Dot3 " + result + " = " + factor + ", " + floats() + "\nAddFloat" + saturates + sum +
               (Chance() ? Components(3) : "") + " = " + result + ", " + factor + Components(1);
    }
    }
}

// A number that meets itself again, which needs fewer operations.
std::string ProgramGenerator::MeetAgain(const std::string& written)
{
    const auto anySign = [&] { return Chance(4) ? "-" : ""; };
    const uint32_t turn = Below(3);
    // Starting anywhere in the circle of three gives distinct registers: turn 2 makes r2, r0 and
    // r1. If the first step wrote the number it reads, the second couldn't meet it again.
    const auto temporary = [&](uint32_t i) {
        return "r" + std::to_string(FirstRegisterOf(kFloats) + (turn + i) % 3);
    };
    // The components are drawn once and kept in the text, so both steps read the number in the
    // same arrangement.
    const std::string reg = temporary(0), first = temporary(1), other = temporary(2),
                      number = reg + (Chance() ? Components(4) : ""), read = anySign() + number;
    switch (Below(6)) {
    // A number less its fraction is the number rounded down: 2.5 - 0.5 = 2, and -0.5 - 0.5 = -1.
    case 0:
        return "Fraction " + first + " = " + read + "\nAddFloat" + written + " = " + read + ", -" + first;
    // A product and its own factor make one product: x * 4 + x is x * 5. A minus on the product
    // makes it x * -3.
    case 1:
        return "MultiplyFloat " + first + " = " + number + ", " + Constant(kFloats) + "\nAddFloat" + written +
               " = " + read + ", " + anySign() + first;
    // 4 and 0.25 cancel out exactly, which leaves the number or its opposite.
    case 2:
        return "MultiplyFloat " + first + " = " + read + ", 4.0\nMultiplyFloat" + written + " = " + first +
               ", " + anySign() + "0.25";
    // With .Greater this is |x| again, since 0 is also what the other side gives. With .Less it is
    // 0 for each number.
    case 3:
        return "CompareSelectFloat" + std::string(kComparisons[Below(6)]) + written + " = |" + number +
               "|, 0.0, |" + number + "|, 0.0";
    default: { // one of two numbers, by a weight of 1 or 0
        // The weight comes either as a mask that And turns into 1.0 or 0.0, in an integer
        // register, or straight from a select, in the float register that is still free.
        const bool isMask = Chance();
        const std::string condition = std::string(kComparisons[Below(6)]) + " ",
                          compared = " = " + read + ", " + other,
                          weight = isMask ? Temporary(kIntegers) : first,
                          chosen = weight + (Chance() ? Components(4) : "") + ", ";
        // Both endings give the first number for a weight of 1 and the other for 0. With 3 and 2
        // the second form takes 3 - 2 = 1, then 1 * 1 + 2 = 3 or 0 * 1 + 2 = 2. It overwrites the
        // first number with the difference, so nothing may read that number in between.
        return (isMask ? "CompareFloat" + condition + weight + compared + "\nAnd " + weight + " = " + weight +
                             ", 1065353216"
                       : "CompareSelectFloat" + condition + weight + compared + ", 1.0, 0.0") +
               (Chance() ? "\nLerp" + written + " = " + chosen + read + ", " + other
                         : "\nAddFloat " + reg + " = " + read + ", -" + other + "\nMultiplyAddFloat" +
                               written + " = " + chosen + reg + ", " + other);
    }
    }
}

// The smaller or larger of two numbers, as programs may ask for it. Conditions choose everything else, too.
StatementText ProgramGenerator::Choose()
{
    const Operation number{Op::Move, kFloats};
    const std::string a = Source(ILData::Float, number), b = Chance(3) ? "0" : Source(ILData::Float, number);
    const std::string comparison = kComparisons[Below(6)], result = Temporary(kFloats);
    // The select returns the two numbers it compared, in either order, so .Less gives the smaller
    // or the larger. Negating the first one makes forms like an absolute value when it is compared
    // with 0.
    if (Chance()) {
        // Removes a minus that is there and adds one that isn't: "-|v0|" becomes "|v0|".
        const std::string negative = a[0] == '-' ? a.substr(1) : "-" + a;
        // A minus can't go in front of a list in parentheses, nor in front of "half", where it
        // would come before the precision.
        const bool mayNegate = a[0] != '(' && !a.starts_with("half");
        const std::string first = Chance(4) && mayNegate ? negative : a;
        return {"CompareSelectFloat" + comparison + " " + result + (Chance() ? Components(3) : "") + " = " +
                a + ", " + b + ", " + (Chance() ? first + ", " + b : b + ", " + first)};
    }
    const std::string condition = Temporary(kIntegers) + "." + "xyzw"[Below(4)];
    // The letter of the condition, so that the Move replaces just the component whose comparison
    // was tested.
    const std::string x = Temporary(kFloats), c = "." + std::string(1, condition.back());
    // With .Less the result takes x only where x is smaller and so becomes the minimum; with
    // .Greater it becomes the maximum.
    if (Chance())
        return {"CompareFloat" + comparison + " " + condition + " = " + x + ", " + result + "\nIf.NonZero " +
                    condition,
                {{"Move " + result + c + " = " + x}},
                {},
                {},
                "EndIf"};
    const Numbers moved = Chance() ? kFloats : kIntegers;
    // Unsigned data keeps Source from adding a sign, which a plain Move of integers doesn't need.
    const ILData data = moved == kFloats ? ILData::Float : ILData::UInt;
    const Operation move{Op::Move, moved};
    // Both arms write the same components of the same register, so behind EndIf it holds one of
    // two values whichever way was taken.
    const std::string target = Temporary(moved) + (Chance() ? Components(3) : "");
    return {"CompareFloat" + comparison + " " + condition + " = " + a + ", 0\nIf" + kTests[Below(2)] + " " +
                condition,
            {{"Move " + target + " = " + Source(data, move)}},
            "Else",
            {{"Move " + target + " = " + Source(data, move)}},
            "EndIf"};
}

StatementText ProgramGenerator::Derive()
{
    // PixelProgram puts these between its outermost statements, and Instruction gives them the
    // same variety of operands as others.
    constexpr ILOpcode kDerivatives[] = {Op::DerivativeX,       Op::DerivativeY,     Op::DerivativeXCoarse,
                                         Op::DerivativeYCoarse, Op::DerivativeXFine, Op::DerivativeYFine};
    return {Instruction({kDerivatives[Below(std::size(kDerivatives))], kFloats})};
}

// Of an array, of a buffer, or of inputs and outputs as if they were one.
StatementText ProgramGenerator::Access()
{
    struct Kind
    {
        const char* name;
        // Numbers of the register or array where each kind of value begins. Arrays have one each,
        // x0 for floats and x1 for integers.
        uint32_t firstOfFloats, firstOfIntegers;
    };
    // Output 0 is the position.
    constexpr Kind kKinds[] = {
        {"x", 0, 1}, {"o", 1, kFirstInteger}, {"v", 0, kFirstInteger}, {"cb", 0, kFirstInteger}};
    const bool isFloat = Chance(), mayWrite = Chance();
    const std::string value = Temporary(isFloat ? kFloats : kIntegers);
    // Only the first two kinds, arrays and outputs, may be written, so the order of the table
    // matters.
    const Kind& kind = kKinds[Below(mayWrite ? 2 : 4)];
    const uint32_t first = isFloat ? kind.firstOfFloats : kind.firstOfIntegers, place = Below(3);
    if (*kind.name == 'x' && Chance(4)) { // every component has an address of its own
        const std::string array = "x" + std::to_string(first), components = Chance() ? Components(3) : "";
        // Makes addresses in bytes: an element from 0 to 3 times 16, plus 0, 4, 8 or 12 for the
        // component. Element 2 gives 32, 36, 40 and 44. The sum reads a single component of the
        // index, so all four stay in one element. A predicate at the end belongs to the load or
        // store that follows.
        const std::string before = "And " + kIndex + " = " + Temporary(kIntegers) + ", 3\nShiftLeft " +
                                   kIndex + " = " + kIndex + ", 4\nAddInt " + kIndex + " = " + kIndex +
                                   Components(1) + ", (0, 4, 8, 12)\n" + (TakesPredicate(4) ? "(p0) " : "");
        return {before +
                (mayWrite ? "StoreIndexedTemporary " + array + components + " = " + kIndex + ", " + value
                          : "LoadIndexedTemporary " + value + components + " = " + kIndex + ", " + array)};
    }
    // Inputs and outputs are registers, so a fixed place is part of the name, as in "v2", while
    // arrays and buffers need brackets, as in "x0[2]".
    const bool isRegister = *kind.name == 'o' || *kind.name == 'v';
    std::string before, element = kind.name + std::to_string(isRegister ? first + place : first);
    if (Chance()) {
        // The sum is what counts: the index may lie below the first element.
        const uint32_t added = Chance(3) ? Below(20) : 0;
        // A constant can't be lowered beforehand, so it serves only where nothing is added.
        const bool isConstant = added == 0 && Chance(4);
        if (!isConstant)
            before = "And " + kIndex + " = " + Temporary(kIntegers) + ", 1\n";
        // With 7 added the register holds -7 or -6 and the text adds 7 or 8, so the element is
        // again between 0 and 2.
        if (added != 0)
            before += "AddInt " + kIndex + " = " + kIndex + ", -" + std::to_string(added) + "\n";
        element = kind.name + std::to_string(first) + "[" +
                  (isConstant ? "c" + std::to_string(kIndexConstant) : kIndex) + Components(1) + "+" +
                  std::to_string(Below(2) + added) + "]";
    } else if (!isRegister) {
        element += "[" + std::to_string(place) + "]";
    }
    const std::string components = Chance() ? Components(3) : "",
                      move = hasHalves_ && Chance() ? "Move half " : "Move ";
    return {before + move +
            (mayWrite ? element + components + " = " + value : value + " = " + element + components)};
}

StatementText ProgramGenerator::If(uint32_t depth, Around around)
{
    // The body gets one level less. Block opens nothing further at level 0, and that ends the
    // recursion.
    StatementText statement{Condition("If"), Block(depth - 1, around)};
    if (Chance()) {
        statement.middle = "Else";
        // Both arms then write the same components, one with a sum and the other with 0.5.
        if (Chance(6)) { // one computes what is constant in the other
            const std::string result = Temporary(kFloats) + (Chance() ? Components(3) : "");
            const Operation number{Op::Move, kFloats};
            const std::string a = Source(ILData::Float, number), b = Source(ILData::Float, number);
            statement.body.push_back({"AddFloat " + result + " = " + a + ", " + b});
            statement.otherwise = {{"Move " + result + " = 0.5"}};
        } else {
            statement.otherwise = Block(depth - 1, around);
        }
        if (Chance(3)) { // which both compute
            // One draw copied to the front of both arms, before anything there can change its
            // operands.
            const StatementText same = Operate();
            statement.body.insert(statement.body.begin(), same);
            statement.otherwise.insert(statement.otherwise.begin(), same);
        }
    }
    statement.tail = "EndIf";
    return statement;
}

// Many branches that end together, most of them in the else of the one before.
StatementText ProgramGenerator::Chain(Around around)
{
    // Grows from the inside out: each round wraps the chain so far into a new branch, 18 to 23
    // times, so the statement drawn first ends up deepest.
    StatementText chain{Condition("If"), {Operate()}, {}, {}, "EndIf"};
    for (uint32_t i = 0, count = 18 + Below(6); i < count; ++i) {
        std::vector<StatementText> arm = {Operate()}, inner = {Operate(), std::move(chain)};
        if (around != Around::Nothing && Chance(12))
            arm.push_back(Jump(around));
        const std::string condition = Condition("If");
        // Mostly the former chain goes into the else; now and then it stays in the if and the arm
        // drawn for this round is dropped.
        chain = Chance(6) ? StatementText{condition, std::move(inner), {}, {}, "EndIf"}
                          : StatementText{condition, std::move(arm), "Else", std::move(inner), "EndIf"};
    }
    return chain;
}

// The body of a loop, in which each of many ways changes something before it leaves.
std::vector<StatementText> ProgramGenerator::Ways(Around around)
{
    std::vector<StatementText> ways;
    // Either the cases of one switch or a row of separate comparisons with r11.x. The second form
    // tests again after each way, so nothing within the ways may write r11.
    const bool areCases = Chance(3);
    for (uint32_t i = 0, count = 17 + Below(15); i < count; ++i) {
        const std::string number = std::to_string(i);
        std::vector<StatementText> way = {Operate()};
        if (Chance(4))
            way.push_back(Operate());
        // A case without a Break runs on into the next one. Outside a switch each way leaves
        // through a jump, which may carry a condition of its own, and Continue is offered only
        // where the loop can bear it.
        if (areCases && !Chance(8))
            way.push_back({"Break"});
        else if (!areCases)
            way.push_back(Chance(6)
                              ? Jump(around)
                              : StatementText{around == Around::Loop && Chance() ? "Continue" : "Break"});
        if (areCases)
            ways.push_back({"Case " + number, std::move(way)});
        else
            ways.push_back({"IfCompareInt.Equal r11.x, " + number, std::move(way), {}, {}, "EndIf"});
        if (!areCases && Chance(8))
            ways.push_back(Operate());
    }
    // The selector lies between 0 and 31, while at most the ways 0 to 30 exist, so some values
    // match none and pass through all of them.
    const std::string choose = "And r11 = " + Temporary(kIntegers) + Components(1) + ", 31";
    if (areCases)
        return {{choose + "\nSwitch r11.x", std::move(ways), {}, {}, "EndSwitch"}};
    ways.insert(ways.begin(), {choose});
    return ways;
}

StatementText ProgramGenerator::Loop(uint32_t depth)
{
    // Nested loops get a smaller depth and with it another register; firstCounter_ moves on for
    // each function, so a callee can't disturb the count of its caller.
    const std::string reg = "r" + std::to_string(firstCounter_ + depth) + ".";
    // Starts at any of the four components and goes round: with 3 the counter is w, the flag x and
    // the limit y.
    const uint32_t component = Below(4);
    const auto name = [&](uint32_t next) { return reg + "xyzw"[(component + next) % 4]; };
    const std::string counter = name(0), flag = name(1), limit = name(2);
    const std::string countUp = "AddInt " + counter + " = " + counter + ", 1";
    const std::string countDown = "AddInt " + counter + " = " + counter + ", -1";
    const uint32_t form = Below(7);
    // Forms 2 and 6 run a part of the body before they look at the counter. A count of 0 would
    // already be -1 at the first test and miss zero, so they need at least one round.
    const bool isTestedFirst = form != 2 && form != 6;
    // Channels may leave in different rounds, and some before the first one.
    std::string rounds = std::to_string(1 + Below(4)), start;
    // Takes the limit from a register, 0 to 3, one higher for the forms that test late. Otherwise
    // it is a number from 1 to 4, and 0 only for those that test first.
    if (Chance(4)) {
        start = "And " + limit + " = " + Temporary(kIntegers) + Components(1) + ", 3\n" +
                (isTestedFirst ? "" : "AddInt " + limit + " = " + limit + ", 1\n");
        rounds = limit;
    } else if (isTestedFirst && Chance(8)) {
        rounds = "0";
    }
    const std::string fromZero = start + "MoveInt " + counter + " = 0\n";
    const std::string fromRounds = start + "MoveInt " + counter + " = " + rounds + "\n";
    // Continue would skip what form 5 computes at the end of a round, and in form 6 the test amid
    // the round, and the loop might not end. Their bodies may only break.
    const Around around = form < 5 ? Around::Loop : Around::Breaks;
    std::vector<StatementText> body = isCrowded_ && Chance() ? Ways(around) : Block(depth - 1, around);
    if (!turns_.empty()) // where a jump may come in with any counter
        body.insert(body.begin(), {TakeTurn()});
    switch (form) {
    // Counts down right behind the test, so a Continue in the body can't skip it. From 2 the body
    // runs with 1 and with 0, and the third test leaves.
    case 0:
        return {fromRounds + "Loop\nBreakConditional.Zero " + counter + "\n" + countDown,
                body,
                {},
                {},
                "EndLoop"};
    case 1:
        return {fromRounds + "WhileLoop.NonZero " + counter + "\n" + countDown, body, {}, {}, "EndWhileLoop"};
    // The count goes down first and is tested at the end: from 2 the body runs with 1, then with
    // 0, and then the loop ends.
    case 2:
        return {fromRounds + "RepeatLoop\n" + countDown, body, {}, {}, "EndRepeatLoop.Zero " + counter};
    case 3: {
        // Rounds is a limit here, not a count: steps of 0.5 up to 2.0 make four rounds, and steps
        // of 2 up to 3 make two. An integer 0 has the bits of 0.0, so both types start alike, but
        // the limit has to be converted.
        const bool isFloat = Chance(4);
        const std::string type = isFloat ? "Float" : "Int", step = isFloat ? "0.5" : Chance(3) ? "2" : "1";
        std::string begin = fromZero;
        if (isFloat && rounds == limit)
            begin += "IntToFloat " + limit + " = " + limit + "\n";
        else if (isFloat)
            rounds += ".0";
        return {begin + "Loop\nCompare" + type + ".Less " + flag + " = " + counter + ", " + rounds +
                    "\nBreakConditional.Zero " + flag + "\nAdd" + type + " " + counter + " = " + counter +
                    ", " + step,
                body,
                {},
                {},
                "EndLoop"};
    }
    case 4:
        return {start + "CountedLoop " + counter + " = 0, " + rounds + ", 1", body, {}, {}, "EndCountedLoop"};
    case 5: // The end of a round tells whether there is another one.
        // The flag is computed once before the loop, too, so a limit of 0 leaves before the first
        // round.
        return {fromZero + "CompareInt.Less " + flag + " = 0, " + rounds + "\nLoop\nBreakConditional.Zero " +
                    flag,
                body,
                {},
                {},
                countUp + "\nCompareInt.Less " + flag + " = " + counter + ", " + rounds + "\nEndLoop"};
    default: // It ends amid a round.
        // Behind the test Continue is allowed again: the count isn't zero there, and the next
        // round lowers it and tests it as usual.
        return {fromRounds + "Loop\n" + countDown, body, "BreakConditional.Zero " + counter,
                Block(depth - 1, Around::Loop), "EndLoop"};
    }
}

StatementText ProgramGenerator::Switch(uint32_t depth, Around around)
{
    // Break now leaves the switch, while Continue still needs a loop outside. This keeps Loop if
    // it was there and relies on the order Nothing, Breaks, Loop.
    around = std::max(around, Around::Breaks);
    std::vector<std::string> labels = {"Case 0", "Case 1", "Case 2", "Default"};
    // Shuffled before it is cut to one to four labels, so the default may be missing or stand in
    // front of cases.
    Shuffle(labels);
    labels.resize(1 + Below(4));
    // r11 holds 0 to 3, and 3 has no case, so it goes to the default or past the switch. The input
    // and the buffer aren't masked and may hold larger numbers.
    const std::string selector = (!Chance(4) ? "r11" : Chance() ? "v4" : "cb4[2]") + Components(1);
    StatementText statement{"And r11 = " + Temporary(kIntegers) + ", 3\nSwitch " + selector};
    // Labels may have no statements or lack the Break, and then they run on into the next label.
    for (const std::string& label : labels)
        statement.body.push_back({label,
                                  Chance(4) ? std::vector<StatementText>() : Block(depth - 1, around),
                                  {},
                                  {},
                                  Chance(3) ? "" : "Break"});
    statement.tail = "EndSwitch";
    return statement;
}

StatementText ProgramGenerator::Jump(Around around)
{
    // Callers make sure that around isn't Nothing, as even a Break needs something to leave.
    const std::string jump = around == Around::Loop && Chance() ? "Continue" : "Break";
    if (Chance(8)) // so that nobody comes to what follows
        return {jump};
    if (Chance())
        return {Condition(jump)};
    return {Condition("If"), {{jump}}, {}, {}, "EndIf"};
}

StatementText ProgramGenerator::Call()
{
    // Only functions whose text is still to come can be called. A function raises firstFunction_
    // past itself before its body is drawn, so none can reach itself again. Callers check that one
    // is left, because Below needs at least one choice.
    const std::string callee = " #" + std::to_string(firstFunction_ + Below(functions_ - firstFunction_));
    return {(Chance(3) ? Condition("Call") : "Call") + callee};
}

StatementText ProgramGenerator::Keep()
{
    const uint32_t value = Below(1 << 16); // each function has a variable of its own, which others may use
    std::string text =
        KeptValues::Text(kFirstKept, Chance() ? KeptValues::WithVariable(value, firstFunction_) : value,
                         Temporary(kIntegers) + Components(1));
    text.pop_back(); // its last line ends like that of others
    return {text};
}

// Puts its text in front as a single statement, and only if values are kept. CrowdedProgram and
// AddMany count on that place when they insert something behind it.
void ProgramGenerator::BeginKept(std::vector<StatementText>& program) const
{
    std::string text = KeptValues::Begin(kFirstKept);
    text.pop_back();
    if (keepsValues_)
        program.insert(program.begin(), {text});
}

// Before the end of a function.
StatementText ProgramGenerator::Return()
{
    // Without a condition only inside a nested block; in the outermost one nothing behind it would
    // be reached.
    if (depth_ > 1 && Chance(8))
        return {"Return"};
    if (Chance())
        return {Condition("Return")};
    return {Condition("If"), {{"Return"}}, {}, {}, "EndIf"};
}

// A whole sample in parts, of which each may be another one's.
std::vector<std::string> ProgramGenerator::AskTexture()
{
    enum : uint32_t
    {
        kOffsets = 1, // of the instruction
        kMoved = 2,   // by a source
        kGathers = 4, // the sampler says which channel
        kProjected = 8,
    };
    struct Kind
    {
        const char* name;
        uint32_t further; // sources behind the sampler
        uint32_t takes = 0;
    };
    // The order matters twice: the first entry is the one that loads and has no sampler, and the
    // first eleven do without neighbours.
    constexpr Kind kKinds[] = {
        {"LoadTexel", 0},
        {"SampleLevel", 1, kOffsets},
        {"SampleCompareLevel", 1, kOffsets},
        {"SampleCompareLevelZero", 1, kOffsets},
        {"SampleGradient", 2, kOffsets},
        {"Gather", 0, kOffsets | kGathers},
        {"GatherCompare", 1, kOffsets},
        {"GatherOffset", 0, kMoved | kGathers},
        {"GatherOffsetCompare", 1, kMoved},
        {"SampleLevelProjected", 1, kOffsets | kProjected},
        {"SampleCompareLevelProjected", 2, kOffsets | kProjected},
        // With levels that follow from the neighbours, or depend on them.
        {"Sample", 0, kOffsets},
        {"SampleClamp", 1, kOffsets},
        {"SampleBias", 1, kOffsets},
        {"SampleBiasClamp", 2, kOffsets},
        {"SampleGradientClamp", 3, kOffsets},
        {"SampleCompare", 1, kOffsets},
        {"SampleCompareClamp", 2, kOffsets},
        {"SampleCompareBias", 1, kOffsets},
        {"SampleProjected", 0, kOffsets | kProjected},
        {"SampleBiasProjected", 1, kOffsets | kProjected},
        {"SampleCompareProjected", 1, kOffsets | kProjected},
        {"SampleCompareBiasProjected", 2, kOffsets | kProjected},
    };
    constexpr uint32_t kWithoutNeighbours = 11;
    const Kind& kind =
        kKinds[Below(hasNeighbours_ ? static_cast<uint32_t>(std::size(kKinds)) : kWithoutNeighbours)];
    const bool loads = &kind == kKinds;
    // A load addresses its texel with integers, the others with floats.
    const Operation operation{Op::Move, kFloats}, place{Op::Move, loads ? kIntegers : kFloats};
    const uint32_t texture = Below(ShaderProgram::kTextures);
    const bool isIndexed = Chance(4); // by what is the same for all
    std::string begin;
    // Both ways start from 0: a shift by 31 leaves 0 or 1, and one more shift leaves 0 for each
    // value of c4. Adding the number of the texture then names it, though the text only shows a
    // computed index.
    if (isIndexed)
        begin = (Chance(4) ? "MoveInt " + kIndex + " = 0\n"
                           : "ShiftRightLogical " + kIndex + " = c4, 31\nShiftRightLogical " + kIndex +
                                 " = " + kIndex + ", 1\n") +
                "AddInt " + kIndex + " = " + kIndex + ", " + std::to_string(texture) + "\n";
    std::string from = Source(loads ? ILData::Int : ILData::Float, place);
    // Dividing by 2 or -0.5 is exact in binary. The place has to be a temporary here, because its
    // w is written first.
    if (kind.takes & kProjected) { // without a rest
        from = Temporary(kFloats);
        begin += "Move " + from + ".w = " + (Chance() ? "2.0" : "-0.5") + "\n";
    }
    std::string name = kind.name;
    // With an index the text only says t0, so the name has to tell which shape is meant.
    if (isIndexed)
        name += std::string(".") + kTextureShapes[texture].name;
    std::string offsets;
    // From -8 to 7 in the first direction, -1 to 1 in the second, and 0 or 1 in the third.
    if (kind.takes & kOffsets && Chance(3))
        offsets = ".offset(" + std::to_string(static_cast<int>(Below(16)) - 8) + "," +
                  std::to_string(static_cast<int>(Below(3)) - 1) + "," + std::to_string(Below(2)) + ")";
    // Each part keeps its place even when it is empty, since Sample exchanges parts by number.
    std::vector<std::string> parts = {
        begin,
        TakesPredicate(4) ? Chance() ? "(p0) " : "(!p0.x) " : "",
        name,
        offsets,
        Chance(8) ? " sat " : " ",
        (hasHalves_ && Chance() ? "half r" : "r") + std::to_string(Below(3)),
        Chance() ? Components(3) : "",
        " = " + from,
    };
    // Parts from here on depend on the kind, so only samples of the same name can be compared part
    // by part.
    if (kind.takes & kMoved)
        parts.push_back(", " + Source(ILData::Int, {Op::Move, kIntegers}));
    parts.push_back(", t" + (isIndexed ? "0[" + kIndex + Components(1) + "]" : std::to_string(texture)));
    parts.push_back(Chance() ? Components(4) : "");
    if (!loads) {
        // Mostly s1, and s2 when the chance adds one.
        parts.push_back(", s" + std::to_string(1 + Chance(4)));
        parts.push_back(kind.takes & kGathers ? Components(1) : "");
    }
    for (uint32_t i = 0; i < kind.further; ++i)
        parts.push_back(", " + Source(ILData::Float, operation));
    return parts;
}

// Many samples repeat one but for a part, and are another one nevertheless.
StatementText ProgramGenerator::Sample()
{
    // Places in the list that AskTexture returns; they have to change together with it.
    constexpr uint32_t kBegin = 0, kName = 2, kOffsets = 3, kInto = 5, kPlace = 7;
    std::vector<std::string> parts = AskTexture();
    if (!lastQuestion_.empty() && Chance()) {
        std::vector<std::string> repeated = lastQuestion_;
        // Asks up to 20 times for a sample of the same name, then goes on with what there is.
        for (uint32_t i = 0; i < 20 && parts[kName] != repeated[kName]; ++i)
            parts = AskTexture();
        // Any part behind the name, which may also be an empty one or one that happens to be
        // equal.
        const uint32_t changed = kName + 1 + Below(static_cast<uint32_t>(repeated.size()) - kName - 1);
        // A text in front sets up the index or w for the sample behind it. Exchanging a part
        // between samples that have one could separate the two, so then only the destination
        // changes.
        if (parts[kName] == repeated[kName] && parts[kBegin].empty() && repeated[kBegin].empty())
            repeated[changed] = parts[changed];
        repeated[kInto] = parts[kInto];
        parts = repeated;
    }
    // Remembered before the offsets may be dropped, so a later repetition can bring them back with
    // another place.
    lastQuestion_ = parts;
    // Looks for a letter of a register, a buffer or a bracket. "cb0[2]" has one, but "c0" and
    // "(0.5, 1.5, 2.0, 3.0)" have none and count as constants.
    if (parts[kPlace].find_first_of("rvob[") == std::string::npos) // constants can't have any
        parts[kOffsets].clear();
    std::string text;
    for (const std::string& part : parts)
        text += part;
    return {text};
}

std::vector<StatementText> ProgramGenerator::Block(uint32_t depth, Around around)
{
    std::vector<StatementText> block;
    // Counts how deep blocks lie within each other, which Return asks for; depth in turn counts
    // down what may still be opened.
    ++depth_;
    for (uint32_t i = 0, count = 1 + Below(5); i < count; ++i) {
        block.push_back(Operate());
        // The order of the tests below matters: with samples_ set, what is left of 6 to 11 becomes
        // samples, and labels and jumps get no turn. A kind whose condition fails adds nothing, so
        // at depth 0 the first three are idle.
        const uint32_t kind = Below(12);
        if (keepsValues_ && firstFunction_ < functions_ && Chance(8))
            block.push_back(Call());
        if (keepsValues_ && Chance(functions_ != 0 ? 4 : 12))
            block.push_back(Keep());
        if (kind < 2 && depth)
            block.push_back(Chance(6)    ? Switch(depth, around)
                            : Chance(24) ? Chain(around)
                                         : If(depth, around));
        else if (kind == 2 && depth)
            block.push_back(Loop(depth));
        else if (kind == 3 && around != Around::Nothing)
            block.push_back(Jump(around));
        else if (kind == 4 && hasArrays_)
            block.push_back(Access());
        else if (kind == 5 && firstFunction_ < functions_)
            block.push_back(Call());
        else if (kind == 6 && (firstFunction_ != 0 || mainReturns_))
            block.push_back(Return());
        else if (kind > 5 && samples_)
            block.push_back(Sample());
        else if (kind == 7 && nextLabel_ < lastLabel_)
            block.push_back(JumpTarget());
        else if (kind > 7 && Chance() && !turns_.empty())
            block.push_back(GoTo(false));
    }
    --depth_;
    return block;
}

std::vector<StatementText> ProgramGenerator::Program()
{
    hasArrays_ = Chance(4);
    hasPredicates_ = !Chance(4);
    // Has to be settled before the first block, which already draws calls to these functions.
    functions_ = Chance(4) != keepsValues_ ? 1 + Below(3) : 0; // which are what finds those of earlier calls
    std::vector<StatementText> program = Block(kDepth);
    if (Chance()) // with numbers that all objects share
        program.insert(program.begin(), {"Move r0 = c0\nMove r4 = c4\nMove r5 = c5"});
    BeginKept(program);
    while (firstFunction_ < functions_) {
        const std::string label = "Label #" + std::to_string(firstFunction_++);
        // Each function counts its loops in other registers. Otherwise a call within a loop could
        // set back the counter of its caller, and the loop might never end.
        firstCounter_ += 4;
        // Functions stand behind the main program, and the Return at their end keeps one from
        // running into the next.
        program.push_back({label, Block(1 + Below(2)), {}, {}, "Return"});
    }
    if (hasMany_ && Chance(4)) // all targets take their time for these
        AddMany(program);
    return program;
}

// Around the main program, and around each of many calls behind it.
void ProgramGenerator::AddMany(std::vector<StatementText>& program)
{
    const uint32_t seed = Below(1 << 16), count = ManyValues::CountOf(seed),
                   calls = ManyValues::CallsOf(seed);
    // The first label ends the main program; without functions that is the end of the list.
    auto end = std::ranges::find_if(program, [](const auto& s) { return s.head.starts_with("Label #"); });
    const auto add = [&](std::string text) {
        text.pop_back(); // the last line ends like that of others
        // Inserting may move the whole vector, so end is taken anew each time and then points
        // behind the new statement. Texts thus keep the order in which they are added.
        end = program.insert(end, {std::move(text)}) + 1;
    };
    const std::string state = Temporary(kIntegers) + ".x";
    const ManyValues across(6 * seed, kFirstMany, ManyValues::kAcrossCalls, hasHalves_);
    // Values are written before each call and read behind it, so they have to outlast the
    // function. Without functions there is nothing to call.
    for (uint32_t i = 0; i < calls && functions_ != 0; ++i) {
        add(across.Begin(i == 0 ? "v5.x" : across.Next())); // each has others
        add("Call #0\n");
        add(across.End(state));
    }
    if (count == 0)
        return;
    // Starts behind the registers of the other set, so the two never overlap.
    const ManyValues many(seed, kFirstMany + across.RegisterCount(), count, hasHalves_);
    // The reading part goes to the end of the main program and the writing part to its front, so
    // these values stay in use all the way through.
    add("Move " + state + " = 0\n" + many.End(state)); // which may have had no value
    end = program.begin() + 1;                         // behind what BeginKept writes
    add(many.Begin("v4.x"));
}

std::vector<StatementText> ProgramGenerator::Operations(uint32_t count)
{
    // Made at full size and then filled in order. There are no blocks here, though a single draw
    // may still bring a small If of its own.
    std::vector<StatementText> program(count);
    std::ranges::generate(program, [this] { return Operate(); });
    return program;
}

std::vector<StatementText> ProgramGenerator::SamplingProgram(bool isPixel)
{
    // These have to be set before Program, since they decide what its blocks may contain. Only
    // pixels have neighbours, and with them the kinds of samples that need some.
    samples_ = true;
    hasNeighbours_ = isPixel;
    discards_ = isPixel && Chance();
    return Program();
}

std::vector<StatementText> ProgramGenerator::CrowdedProgram()
{
    isCrowded_ = true;
    // Drawn before Program, so it uses the counters of the main program, and what Program decides
    // about arrays, predicates and functions doesn't reach it yet.
    StatementText loop = Loop(1 + Below(2));
    std::vector<StatementText> program = Program();
    program.insert(program.begin() + keepsValues_, std::move(loop)); // behind what BeginKept writes
    return program;
}

std::vector<StatementText> ProgramGenerator::JumpingProgram()
{
    // Settled before the main part is drawn, as in Program, because its blocks may already call
    // the functions.
    functions_ = Chance(3) != keepsValues_ ? 1 + Below(2) : 0;
    std::vector<StatementText> program = JumpingFunction();
    BeginKept(program);
    while (firstFunction_ < functions_) {
        const std::string label = "Label #" + std::to_string(firstFunction_++);
        program.push_back({label, JumpingFunction(), {}, {}, "Return"});
    }
    return program;
}

// Whoever comes back to a label has a turn less, and at last leaves.
std::vector<StatementText> ProgramGenerator::JumpingFunction()
{
    // Reserves the numbers from firstLabel_ to lastLabel_, both included, three to seven labels.
    // Jumps stay within them and so within the function.
    firstLabel_ = nextLabel_;
    lastLabel_ = firstLabel_ + 2 + Below(5);
    // Main takes r24, and each function the register after that of the one before, so a call
    // leaves the turns of its caller alone.
    turns_ = "r" + std::to_string(24 + firstFunction_) + Components(1);
    std::vector<StatementText> function = {{"MoveInt " + turns_ + " = " + std::to_string(2 + Below(12))}};
    // A block may place labels itself, so one pass can use up several numbers, but none of them
    // takes the last.
    while (nextLabel_ < lastLabel_) {
        function.push_back(JumpTarget());
        std::ranges::move(Block(Below(4)), std::back_inserter(function));
        // Only the last jump may come without a condition, since nothing could reach another one
        // behind it.
        for (uint32_t i = Below(3); i > 0; --i)
            function.push_back(GoTo(i == 1 && Chance(4)));
    }
    // The last label stands at the end, where everyone goes who has no turns left. Afterwards
    // nextLabel_ is past it, and the next function starts with new numbers.
    function.push_back(JumpTarget());
    // For the loops of the next function, which need registers of their own.
    firstCounter_ += 4;
    return function;
}

// Numbers are given in the order of the text, which lets GoTo tell a jump backwards from one
// forwards.
StatementText ProgramGenerator::JumpTarget() { return {"JumpTarget #" + std::to_string(nextLabel_++)}; }

std::string ProgramGenerator::TakeTurn() const
{
    // With 2 turns the first pass leaves 1 and goes on; the second reaches 0 and goes to the last
    // label.
    return "AddInt " + turns_ + " = " + turns_ + ", -1\nJumpConditional.Zero " + turns_ + " #" +
           std::to_string(lastLabel_);
}

StatementText ProgramGenerator::GoTo(bool always)
{
    const uint32_t target = firstLabel_ + Below(lastLabel_ - firstLabel_ + 1);
    // A target below nextLabel_ already stands in the text, so the jump goes back and could repeat
    // forever; it costs a turn. A jump forwards doesn't need one, and loops that it may enter take
    // a turn in each round.
    return {(target < nextLabel_ ? TakeTurn() + "\n" : "") + (always ? "Jump" : Condition("Jump")) + " #" +
            std::to_string(target)};
}

std::vector<StatementText> ProgramGenerator::PixelProgram()
{
    // Drawn before the program because Operate asks for it. A program that may discard gets no
    // derivatives, and the loop below also stops at the first label, since a function may be
    // called from within a branch.
    discards_ = Chance();
    std::vector<StatementText> program = Program();
    // Neighbours have values where all pixels are together.
    for (size_t i = 0; i < program.size() && !program[i].head.starts_with("Label") && !discards_; ++i)
        if (Chance(3))
            program.insert(program.begin() + static_cast<std::ptrdiff_t>(i), Derive());
    return program;
}

} // namespace OXA::TestTools
