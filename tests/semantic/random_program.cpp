#include "semantic/random_program.h"

#include "shared/il_text.h"

#include <algorithm>
#include <bit>
#include <cctype>

namespace OXA::TestTools {
namespace {

using Op = ILOpcode;

constexpr uint32_t kFirstCounter = 20; // of a loop for each depth
constexpr bool kFloats = true, kIntegers = false;
constexpr const char* kComparisons[] = {".Greater", ".Equal",    ".GreaterEqual",
                                        ".Less",    ".NotEqual", ".LessEqual"};
constexpr const char* kTests[] = {".Zero", ".NonZero"};

std::string Line(const std::string& text) { return text.empty() ? text : text + "\n"; }

bool WritesPredicate(ILOpcode opcode)
{
    return opcode == Op::CompareFloat || opcode == Op::CompareInt || opcode == Op::CompareUInt;
}

} // namespace

std::string ToText(const std::vector<Statement>& block)
{
    std::string text;
    for (const Statement& s : block)
        text += Line(s.head) + ToText(s.body) + Line(s.middle) + ToText(s.otherwise) + Line(s.tail);
    return text;
}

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
    {Op::LeadingZeroCount, kIntegers},
    {Op::TrailingZeroCount, kIntegers},
    {Op::BitFieldExtractUInt, kIntegers},
    {Op::BitFieldInsert, kIntegers},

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

    {Op::Normalize2, kFloats, 4},
    {Op::Normalize3, kFloats, 4},
    {Op::Normalize4, kFloats, 4},
    {Op::Cosine, kFloats, 2},
    {Op::Sine, kFloats, 2},
    {Op::SineCosine, kFloats, 2},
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

ILInterpreter::Vector RandomValues(const Operation& operation, const ILInterpreter::Register& reg,
                                   const std::array<uint32_t, 2>& seeds)
{
    std::seed_seq sequence({seeds[0], seeds[1], static_cast<uint32_t>(reg.kind), reg.number});
    std::mt19937 random(sequence);
    ILInterpreter::Vector values;
    for (uint32_t& value : values) {
        value = static_cast<uint32_t>(random());
        if (reg.number >= kFirstInteger) {
            value = value % 2 ? value : value / 2 % 8;
            continue;
        }
        // Halves, so that many results are exact.
        const auto first = static_cast<int32_t>(operation.low * 2);
        const auto count = static_cast<uint32_t>(operation.high * 2) - first + 1;
        const int32_t halves = first + static_cast<int32_t>(value % count);
        value = std::bit_cast<uint32_t>(halves == 0 && operation.steps != 0 ? 0.5f : halves / 2.0f);
    }
    return values;
}

std::string ProgramGenerator::Components(uint32_t most)
{
    std::string components = ".";
    for (uint32_t i = 0, count = 1 + Below(most); i < count; ++i)
        components += "xyzw"[Below(4)];
    return components;
}

std::string ProgramGenerator::Temporary(bool isFloat)
{
    return "r" + std::to_string(Below(3) + (isFloat ? 0 : kFirstInteger));
}

std::string ProgramGenerator::Source(ILData data, const Operation& operation)
{
    const bool isFloat = data == ILData::Float || (data == ILData::Untyped && operation.givesFloats);
    const uint32_t kind = Below(8);
    if (kind == 0)
        return isFloat ? (Chance() ? "0.5" : "(0.5, 1.5, 2.0, 3.0)")
                       : (Chance() ? std::to_string(Below(20)) : "(1, 2, 30, -8)");
    const std::string other = std::to_string(Below(2) + (isFloat ? 0 : kFirstInteger));
    std::string source = kind < 4 ? Temporary(isFloat) : (kind < 6 ? "v" : "c") + other;
    if (Chance())
        source += Components(4);
    const bool hasSign = isFloat ? operation.low < 0 : data == ILData::Int;
    if (hasSign && Chance(4))
        source = "|" + source + "|";
    return hasSign && Chance(4) ? "-" + source : source;
}

std::string ProgramGenerator::Instruction(const Operation& operation)
{
    const ILOpcodeInfo& info = InfoOf(operation.opcode);
    std::string text;
    if (info.Has(ILOpcodeInfo::Predicable) && Chance(4))
        text = std::string(Chance() ? "(!p0" : "(p0") + (Chance() ? Components(1) : "") + ") ";
    text += NameOf(operation.opcode);
    if (info.Has(ILOpcodeInfo::NeedsComparison))
        text += kComparisons[Below(6)];
    if (info.Has(ILOpcodeInfo::NeedsTest))
        text += kTests[Below(2)];
    const bool mayWritePredicate = WritesPredicate(operation.opcode) && depth_ < 2;
    const uint32_t first = Below(3), base = operation.givesFloats ? 0 : kFirstInteger;
    for (uint32_t i = 0; i < info.destinations; ++i) {
        text += i == 0 ? " " : ", ";
        text += operation.givesFloats && Chance(8) ? "sat " : "";
        text += mayWritePredicate && Chance() ? "p0" : "r" + std::to_string(base + (first + i) % 3);
        if (Chance())
            text += Components(3);
    }
    text += " = ";
    for (uint32_t i = 0; i < info.sources; ++i)
        text += (i == 0 ? "" : ", ") + Source(info.data[i], operation);
    return text;
}

std::string ProgramGenerator::Condition()
{
    return kTests[Below(2)] + (" " + (Chance() ? "p0" : Temporary(false))) + Components(1);
}

Statement ProgramGenerator::If(uint32_t depth, bool inLoop)
{
    Statement statement{"If" + Condition(), Block(depth - 1, inLoop)};
    if (Chance()) {
        statement.middle = "Else";
        statement.otherwise = Block(depth - 1, inLoop);
    }
    statement.tail = "EndIf";
    return statement;
}

Statement ProgramGenerator::Loop(uint32_t depth)
{
    const std::string counter = "r" + std::to_string(kFirstCounter + depth),
                      rounds = std::to_string(1 + Below(4));
    const std::string countDown = "\nAddInt " + counter + " = " + counter + ", -1";
    const std::vector<Statement> body = Block(depth - 1, true);
    switch (Below(3)) {
    case 0:
        return {"MoveInt " + counter + " = " + rounds + "\nLoop\nBreakConditional.Zero " + counter + ".x" +
                    countDown,
                body,
                {},
                {},
                "EndLoop"};
    case 1:
        return {"MoveInt " + counter + " = " + rounds + "\nWhileLoop.NonZero " + counter + ".x" + countDown,
                body,
                {},
                {},
                "EndWhileLoop"};
    default:
        return {"CountedLoop " + counter + " = 0, " + rounds + ", 1", body, {}, {}, "EndCountedLoop"};
    }
}

std::vector<Statement> ProgramGenerator::Block(uint32_t depth, bool inLoop)
{
    std::vector<Statement> block;
    ++depth_;
    for (uint32_t i = 0, count = 1 + Below(5); i < count; ++i) {
        const Operation* operation;
        do
            operation = &kOperations[Below(static_cast<uint32_t>(kOperations.size()))];
        while (operation->steps != 0);
        block.push_back({Instruction(*operation)});
        const uint32_t kind = Below(10);
        if (kind < 2 && depth)
            block.push_back(If(depth, inLoop));
        else if (kind == 2 && depth)
            block.push_back(Loop(depth));
        else if (kind == 3 && inLoop)
            block.push_back({(Chance() ? "BreakConditional" : "ContinueConditional") + Condition()});
    }
    --depth_;
    return block;
}

// Each of these says less than the line does.
static std::vector<std::string> SimplerLines(const std::string& line)
{
    std::vector<std::string> lines;
    if (line.starts_with("("))
        lines.push_back(line.substr(line.find(") ") + 2));
    const size_t operands = std::min(line.find(" = "), line.size());
    for (size_t i = line.rfind(' ', operands - 1); i < line.size(); ++i) {
        size_t length = line[i] == '-' ? 1 : line.substr(i, 4) == "sat " ? 4 : 0;
        if (line[i] == '.' && line.size() > operands && std::isalpha(static_cast<unsigned char>(line[i + 1])))
            length = std::min(line.find_first_of(".,| ", i + 1), line.size()) - i;
        if (length != 0)
            lines.push_back(std::string(line).erase(i, length));
        if (line[i] == '|' && line.find('|', i + 1) != line.npos)
            lines.push_back(std::string(line).erase(line.find('|', i + 1), 1).erase(i, 1));
    }
    return lines;
}

static std::vector<std::vector<Statement>> SimplerStatements(const Statement& whole)
{
    std::vector<std::vector<Statement>> simpler = {{}};
    if (!whole.body.empty())
        simpler.push_back(whole.body);
    if (!whole.otherwise.empty()) {
        simpler.push_back(whole.otherwise);
        simpler.push_back({{whole.head, whole.body, {}, {}, whole.tail}});
    }
    if (whole.tail.empty())
        for (const std::string& line : SimplerLines(whole.head))
            simpler.push_back({{line}});
    return simpler;
}

static bool ShrinkBlock(std::vector<Statement>& block, const std::function<bool()>& fails)
{
    bool shrunk = false;
    for (size_t i = 0; i < block.size(); ++i) {
        bool isGone = false;
        for (const std::vector<Statement>& simpler : SimplerStatements(block[i])) {
            const std::vector<Statement> before = block;
            block.erase(block.begin() + static_cast<ptrdiff_t>(i));
            block.insert(block.begin() + static_cast<ptrdiff_t>(i), simpler.begin(), simpler.end());
            isGone = fails();
            if (isGone)
                break;
            block = before;
        }
        if (isGone)
            --i;
        else
            isGone = ShrinkBlock(block[i].body, fails) | ShrinkBlock(block[i].otherwise, fails);
        shrunk |= isGone;
    }
    return shrunk;
}

static uint32_t LinesIn(const std::string& text)
{
    return text.empty() ? 0 : 1 + static_cast<uint32_t>(std::ranges::count(text, '\n'));
}

bool RemoveLine(std::vector<Statement>& block, uint32_t& line)
{
    for (size_t i = 0; i < block.size(); ++i) {
        Statement& s = block[i];
        if (line < LinesIn(s.head)) {
            block.erase(block.begin() + static_cast<ptrdiff_t>(i));
            return true;
        }
        line -= LinesIn(s.head);
        if (RemoveLine(s.body, line))
            return true;
        line -= LinesIn(s.middle);
        if (RemoveLine(s.otherwise, line))
            return true;
        line -= LinesIn(s.tail);
    }
    return false;
}

void Shrink(std::vector<Statement>& program, const std::function<bool()>& fails)
{
    while (ShrinkBlock(program, fails))
        ;
}

} // namespace OXA::TestTools
