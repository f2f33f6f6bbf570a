/*
 * Turns a small text language into IR programs for tests and writes instructions and flow graphs
 * back as text. The text is cut into functions, then lines, then operands, and a Reader consumes
 * each piece from its front. Each instruction is first created with enough operands and then
 * overwritten with what the text says, so operands have to be in place before the marks that refer
 * to them. A function's lines either name their blocks and edges or are flat code from which the
 * flow graph builder makes the blocks. Malformed text is reported as a test failure and parsing
 * goes on, while failures to build travel in an ErrorCode or a null instruction.
 */
#include "shared/ir_program_text.h"

#include "ir/classes/control/label.h"
#include "ir/classes/control/subroutine.h"
#include "ir/flat_list.h"
#include "ir/graph/flow_graph_builder.h"
#include "shared/plain_instruction.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <deque>
#include <gtest/gtest.h>
#include <iterator>
#include <map>
#include <vector>

namespace OXA::TestTools {
namespace {

using Text = std::string_view;

// Line breaks are not trimmed, because the text is split into lines before anything else. Blank
// text gives an empty view.
Text Trim(Text text)
{
    const size_t first = text.find_first_not_of(" \t\r");
    return first == text.npos ? Text() : text.substr(first, text.find_last_not_of(" \t\r") + 1 - first);
}

// The parts are trimmed views into the text, so they live no longer than it does. Empty text has
// no parts and a separator at the end adds none, but one in the middle does: "a,,b" gives "a", ""
// and "b", while "a," gives just "a".
std::vector<Text> Split(Text text, char separator)
{
    std::vector<Text> parts;
    for (size_t end; !text.empty(); text.remove_prefix(std::min(end + 1, text.size()))) {
        end = std::min(text.find(separator), text.size());
        parts.push_back(Trim(text.substr(0, end)));
    }
    return parts;
}

// Reads an operand or a line from its front.
class Reader
{
public:
    explicit Reader(Text text) : whole_(text), rest_(text) {}

    bool AtEnd() const { return rest_.empty(); }
    // Consumes the text only if it is next. Callers rely on this to try one form after another
    // without going back.
    bool Skip(Text text)
    {
        const bool found = rest_.starts_with(text);
        rest_.remove_prefix(found ? text.size() : 0);
        return found;
    }
    // Takes letters and digits only, so it stops at the dots, colons and slashes that separate the
    // parts of an operand. The word may be empty.
    Text Word()
    {
        const auto isPart = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) != 0; };
        const Text word = rest_.substr(0, std::ranges::find_if_not(rest_, isPart) - rest_.begin());
        rest_.remove_prefix(word.size());
        return word;
    }
    uint32_t Number()
    {
        const bool isHex = Skip("0x");
        uint32_t value = 0;
        const char* end =
            std::from_chars(rest_.data(), rest_.data() + rest_.size(), value, isHex ? 16 : 10).ptr;
        // Without digits from_chars doesn't move, which is how a missing number is noticed. The
        // value is 0 then.
        Expect(end != rest_.data(), "a number");
        rest_.remove_prefix(end - rest_.data());
        return value;
    }
    // A float has a point.
    uint32_t Immediate(bool isNegative)
    {
        // The first character that is no digit decides: "12" and "0x1F" are integers, "1.5" is a
        // float because a point follows the 1.
        const size_t point = rest_.find_first_not_of("0123456789");
        // The caller has consumed the sign already. An integer is negated modulo 2^32, so "-5"
        // becomes 0xFFFFFFFB.
        if (point == rest_.npos || rest_[point] != '.')
            return isNegative ? -Number() : Number();
        float value = 0;
        const char* end = std::from_chars(rest_.data(), rest_.data() + rest_.size(), value).ptr;
        rest_.remove_prefix(end - rest_.data());
        // Floats are kept as their bits: "1.5" gives 0x3FC00000 and "-1.5" gives 0xBFC00000.
        return std::bit_cast<uint32_t>(isNegative ? -value : value);
    }
    void Expect(bool present, const char* what) const
    {
        // This is a nonfatal failure, so callers go on after it and must cope with whatever they
        // have read so far.
        EXPECT_TRUE(present) << "expected " << what << " in \"" << whole_ << "\" at \"" << rest_ << '"';
    }
    void ExpectEnd() const { Expect(AtEnd(), "the end"); }

private:
    Text whole_;
    Text rest_;
};

// The last component that is named counts for those that are not.
uint32_t ReadSwizzle(Reader& reader)
{
    // Two bits for each component, the first one lowest. "xy" is read as x, y, y, y and gives 0 +
    // 4 + 16 + 64 = 0x54.
    const Text names = reader.Word();
    uint32_t swizzle = 0;
    for (uint32_t i = 0; i < 4; ++i)
        swizzle |= (Text("xyzw").find(names[std::min<size_t>(i, names.size() - 1)]) & 3) << (2 * i);
    return swizzle;
}

// Goes through the swizzle, whose repeated last component just sets the same bit again: "xz" is
// read as x, z, z, z and gives the mask 1 + 4 = 5.
uint32_t ReadMask(Reader& reader)
{
    const uint32_t swizzle = ReadSwizzle(reader);
    uint32_t mask = 0;
    for (uint32_t i = 0; i < 4; ++i)
        mask |= 1u << SwizzleComponent(static_cast<uint8_t>(swizzle), i);
    return mask;
}

void ReadRegister(Reader& reader, SIROperand& operand)
{
    operand.reg = reader.Number();
    // The text names the last register of a run and the operand holds how many there are: "r4..7"
    // gives register 4 and span 4.
    operand.span = reader.Skip("..") ? static_cast<uint8_t>(reader.Number() - operand.reg + 1) : 1;
}

void ReadStorage(Reader& reader, SIROperand& operand)
{
    // The order has to match the values of Packing from 1 on. Without a suffix the operand keeps
    // the packing it has.
    constexpr Text kPackings[] = {"/word", "/byte", "/any"};
    for (uint32_t i = 0; i < std::size(kPackings); ++i)
        if (reader.Skip(kPackings[i]))
            operand.packing = static_cast<Packing>(i + 1);
    // Comes behind the packing, as in "r2/word/half".
    operand.halfStride = reader.Skip("/half");
}

SIRDestination ReadDestination(Text text)
{
    // The position of a name is its IRDataType, so the order must follow that enumeration. The
    // empty name at 0 stands for no type.
    constexpr Text kTypes[] = {"",   "f16", "f32", "f64", "s8", "s16", "s32", "s64",
                               "u8", "u16", "u32", "u64", "b8", "b16", "b32", "b64"};
    SIRDestination destination;
    Reader reader(text);
    // A lone "-" is a destination without a register. It may still have a type or another suffix.
    if (!reader.Skip("-")) {
        reader.Expect(reader.Skip("r"), "a register");
        ReadRegister(reader, destination);
    }
    // Has to be tried before the mask, which would otherwise take the dot and read "sat" as
    // components. With a mask or a type, the suffix comes later: "r2.sat", but "r2:f32.sat".
    const bool saturatesUntyped = reader.Skip(".sat");
    if (reader.Skip("."))
        destination.writeMask = ReadMask(reader) & kAllComponents;
    if (reader.Skip(":")) {
        const auto type = std::ranges::find(kTypes, reader.Word());
        reader.Expect(type != std::end(kTypes), "a data type");
        // An unknown name is found at the end, position 16, and the mask turns that into 0, a
        // valid value.
        destination.type = static_cast<IRDataType>((type - kTypes) & 15);
    }
    ReadStorage(reader, destination);
    destination.saturate = reader.Skip(".sat") || saturatesUntyped;
    reader.ExpectEnd();
    return destination;
}

// A source as written, with the one thing that SIRSource can't tell: whether it was marked "old".
// Such sources are not counted when the instruction is created but appended to it later.
struct Source : SIRSource
{
    bool isTied = false;
};

Source ReadSource(Text text)
{
    Source source;
    Reader reader(text);
    source.isTied = reader.Skip("old ");
    // Must come before the minus is taken for a sign, as a lone "-" means no source.
    if (text == "-")
        return source;
    const bool isNegative = reader.Skip("-");
    const bool isAbsolute = reader.Skip("|");
    if (reader.Skip("r"))
        ReadRegister(reader, source);
    else if (reader.Skip("L"))
        source.MakeImmediate(reader.Number());
    else
        source.MakeImmediate(reader.Immediate(isNegative));
    // "r3[2]" selects element 2. "r3[4..7]" starts at element 4 and is replicated by quads: of the
    // number behind the dots it only matters that it isn't 0.
    if (reader.Skip("[")) {
        source.element = reader.Number() & 31;
        source.quadReplicated = reader.Skip("..") && reader.Number() != 0;
        source.elementSelected = !source.quadReplicated;
        reader.Expect(reader.Skip("]"), "a closing bracket");
    } else if (reader.Skip("<")) {
        // "r3<2>" scales the element, and "r3<2>[0]" selects it as well.
        source.element = reader.Number() & 31;
        source.elementScaled = reader.Skip(">");
        reader.Expect(source.elementScaled, "a closing bracket");
        source.elementSelected = reader.Skip("[0]");
    }
    // Tied sources keep a component mask where others keep a swizzle, and all components if none
    // are named. "old r2.xy" therefore stores 3, not the swizzle 0x54.
    if (source.isTied)
        source.swizzle = reader.Skip(".") ? ReadMask(reader) & kAllComponents : kAllComponents;
    else if (reader.Skip("."))
        source.swizzle = static_cast<uint8_t>(ReadSwizzle(reader));
    ReadStorage(reader, source);
    // The bar closes behind all suffixes, as in "-|r3.x/word|".
    reader.Expect(!isAbsolute || reader.Skip("|"), "a closing bar");
    reader.ExpectEnd();
    // The sign of an immediate is already part of its value, so the modifier would negate it
    // twice.
    source.negate = isNegative && !source.isImmediate;
    source.absolute = isAbsolute;
    return source;
}

// The operands of one side: regular ones, then the extra ones behind a semicolon.
template <class Operand>
struct Operands
{
    std::vector<Operand> regular;
    std::vector<Operand> extra;

    Operands(Text side, Operand (*read)(Text))
    {
        // Without a semicolon the end is that of the text, and the extra part below is empty. "r1,
        // 5; r3" has the regular operands r1 and 5 and the extra operand r3.
        const size_t end = std::min(side.find(';'), side.size());
        for (const Text operand : Split(side.substr(0, end), ','))
            regular.push_back(read(operand));
        for (const Text operand : Split(side.substr(std::min(end + 1, side.size())), ','))
            extra.push_back(read(operand));
    }
};

// Compares with the names in the traits table, where opcodes may have none. An unknown name fails
// the test and gives None.
IROpcode FindOpcode(Text name)
{
    for (uint32_t opcode = 0; opcode < kIROpcodeCount; ++opcode) {
        const char* known = TraitsOf(static_cast<IROpcode>(opcode)).name;
        if (known && name == known)
            return static_cast<IROpcode>(opcode);
    }
    ADD_FAILURE() << "no opcode " << name;
    return IROpcode::None;
}

// For kinds of instruction that have no factory. The operand counts are exactly those of the text.
// Null if the instruction or its operands can't be made.
RefPtr<CIRInstruction> MakePlain(const SIRHome& home, IROpcode opcode, uint32_t width,
                                 const SIROperandCounts& counts)
{
    auto plain = MakePooled<PlainInstruction>(home.pool, home, opcode, width);
    if (!plain || !Ok(plain->InitOperands(counts)))
        return {};
    return plain;
}

// Everything before the operands and behind them.
struct Line
{
    IROpcode opcode = IROpcode::None;
    uint32_t width = 8;
    Operands<SIRDestination> destinations;
    Operands<Source> sources;
    std::vector<Text> marks;

    static Line Parse(Text text)
    {
        // Example: in "ScalarAddS32(16) r2 = r1, 5 {no-mask}" the name ends at 12 and the operands
        // start at 16, behind the bracket. The width is read from "16)", where the number stops by
        // itself. A name without a width leaves it at 8.
        const size_t name = std::min(text.find_first_of(" ("), text.size());
        const size_t marks = std::min(text.find('{'), text.size());
        const size_t operands = text[std::min(name, text.size() - 1)] == '(' ? text.find(')') + 1 : name;
        // Bounded by the marks, so that an equals sign inside a mark doesn't split the operands.
        // Without one, all operands are destinations, which is why an instruction without a result
        // is written "KeepAlive = r2".
        const size_t equals = std::min(text.find('='), marks);
        // Splitting the marks at the closing brace leaves each with its opening one: "{no-mask}"
        // becomes "{no-mask". SetMark expects that form.
        Line line{
            FindOpcode(text.substr(0, name)),
            8,
            {Trim(text.substr(operands, equals - operands)), ReadDestination},
            {Trim(text.substr(std::min(equals + 1, marks), marks - std::min(equals + 1, marks))), ReadSource},
            Split(text.substr(marks), '}')};
        if (operands != name)
            line.width = Reader(text.substr(name + 1)).Number();
        return line;
    }
};

// Overwrites destinations that exist already. If the text names no type, the one that the
// instruction was created with stays.
void SetDestinations(CIRInstruction& ir, uint32_t first, const std::vector<SIRDestination>& destinations)
{
    for (const SIRDestination& parsed : destinations) {
        SIRDestination& destination = ir.Destination(first++);
        const IRDataType type = parsed.type == IRDataType::None ? destination.type : parsed.type;
        destination = parsed;
        destination.type = type;
    }
}

void SetSources(CIRInstruction& ir, uint32_t first, const std::vector<Source>& sources, bool extra)
{
    // Tied sources don't exist yet when the others do, so each is appended just before it is
    // written. In the text they have to stand behind the untied ones of their list for the index
    // to meet the new source.
    for (const Source& parsed : sources) {
        if (parsed.isTied && extra)
            ir.AppendTiedExtraSource();
        else if (parsed.isTied)
            ir.AppendTiedSource(parsed.span);
        ir.Source(first++) = parsed;
    }
}

void SetMark(CIRInstruction& ir, Text mark)
{
    // Comparisons are tried first, by their own names, and are done at once. What is left is
    // matched by its beginning.
    for (uint8_t code = 1; code < 7; ++code)
        if (const auto comparison = static_cast<Comparison>(code); mark.substr(1) == NameOf(comparison))
            return ir.SetComparison(comparison);
    Reader reader(mark);
    reader.Expect(reader.Skip("{"), "a mark");
    if (reader.Skip("group ")) {
        ir.channelGroup = static_cast<uint8_t>(reader.Number());
    } else if (reader.Skip("no-mask")) {
        ir.noMask = true;
    } else if (reader.Skip("precise")) {
        // Compared as a whole, because "{inversely predicated" begins the same way and is handled
        // at the end. The predicate is the first extra source, whose index is the number of
        // regular ones, so all sources must exist by now.
        ir.precise = true;
    } else if (mark == "{inverse") {
        return ir.SetPredicateInverse(true, ir.SourceCount());
    } else if (reader.Skip("single pass")) {
        ir.singlePass = true;
    } else if (reader.Skip("calls")) {
        // A deque doesn't move its elements when it grows, and being static it outlives the
        // programs that tests build. The pointers given to earlier instructions thus stay valid.
        static std::deque<std::vector<uint32_t>> tables; // instructions don't copy theirs
        std::vector<uint32_t>& callees = tables.emplace_back();
        while (reader.Skip(" "))
            callees.push_back(reader.Number());
        EXPECT_TRUE(Ok(ir.SetJumpTable(static_cast<uint32_t>(callees.size()), callees.data()))) << mark;
    } else {
        const bool inverse = reader.Skip("inversely ");
        reader.Expect(reader.Skip("predicated"), "a known mark");
        ir.SetPredicated(true);
        if (inverse)
            ir.SetPredicateInverse(true, ir.SourceCount());
    }
    reader.ExpectEnd();
}

template <class Operand>
uint32_t CountUntied(const std::vector<Operand>& operands)
{
    // Only sources can be tied, so destinations are counted whole.
    if constexpr (std::is_same_v<Operand, Source>)
        return static_cast<uint32_t>(std::ranges::count(operands, false, &Source::isTied));
    return static_cast<uint32_t>(operands.size());
}

RefPtr<CIRInstruction> Create(const SIRHome& home, const Line& line)
{
    const uint32_t sources = CountUntied(line.sources.regular);
    const uint32_t extraSources = CountUntied(line.sources.extra);
    const auto destinations = static_cast<uint32_t>(line.destinations.regular.size());
    // Kinds with a factory get their operands from it, guided by the counts in the text. It may
    // make more than were asked for, and ParseInstruction checks that there aren't fewer.
    if (FactoryOf(TraitsOf(line.opcode).kind))
        return CreateInstruction(home, line.opcode, line.width,
                                 {.registers = line.width > 8 ? 2u : 1u,
                                  .predicated = extraSources != 0,
                                  .sources = std::max(sources, extraSources),
                                  // A predicated compare has a scratch destination behind it.
                                  .writesRegister = destinations > (extraSources != 0),
                                  .parts = std::max({sources, extraSources, destinations})});
    return MakePlain(home, line.opcode, line.width,
                     {.sources = static_cast<uint16_t>(sources),
                      .destinations = static_cast<uint8_t>(destinations),
                      .extraSources = static_cast<uint16_t>(extraSources),
                      .extraDestinations = static_cast<uint8_t>(line.destinations.extra.size())});
}

// --- Programs.

struct Function
{
    Text kind = "function";
    uint32_t identifier = 0;
    std::vector<Text> lines;
};

// The digit keeps names that merely begin with b from counting. One such line in a function
// decides that all of it is read as blocks.
bool OpensBlock(Text line)
{
    return line.size() > 1 && line[0] == 'b' && std::isdigit(static_cast<unsigned char>(line[1]));
}

std::vector<Function> SplitFunctions(Text text)
{
    // The first entry is the main program, which has no heading: it takes all lines up to the
    // first "function", "subroutine" or "embedded".
    std::vector<Function> functions(1);
    for (const Text line : Split(text, '\n')) {
        Reader reader(line);
        const Text kind = reader.Word();
        if (kind == "function" || kind == "subroutine" || kind == "embedded") {
            reader.Expect(reader.Skip(" "), "an identifier");
            functions.push_back({kind, reader.Number(), {}});
        } else if (!line.empty()) {
            functions.back().lines.push_back(line);
        }
    }
    return functions;
}

RefPtr<CIRInstruction> ParseLine(const SIRHome& home, Text line)
{
    Reader reader(line);
    // Both ends are checked, since opcode names may begin with L too. ParseInstruction gets the
    // whole line, whatever the reader has consumed.
    if (!reader.Skip("L") || !line.ends_with(':'))
        return ParseInstruction(home, line);
    const uint32_t label = reader.Number();
    const uint32_t attribute = reader.Skip("/") ? reader.Number() : 0; // "L3/1:" names place 1
    return CreateLabel(home, label, attribute);
}

ErrorCode AddCode(CFlowGraph& graph, const std::vector<Text>& lines)
{
    const SIRHome& home = graph.program.home;
    CIRBlock code(home);
    ErrorCode status = ErrorCode::Success;
    for (const Text line : lines)
        Merge(status, code.AppendInstruction(ParseLine(home, line)));
    return Ok(status)
               ? CFlowGraphBuilder(graph, code, graph.program.options[CompileOption::LinkBlocks] != 0).Run()
               : status;
}

// Needs two passes, because an arrow may lead to a block further down: the first makes all blocks,
// the second fills and connects them. The first line must open a block, as there is no current one
// before that.
ErrorCode AddBlocks(CFlowGraph& graph, const std::vector<Text>& lines)
{
    std::map<uint32_t, CBasicBlock*> blocks;
    for (const Text line : lines) {
        if (!OpensBlock(line))
            continue;
        // The map goes by the numbers in the text, which need not be in order but must differ.
        CBasicBlock*& block = blocks[Reader(line.substr(1)).Number()];
        EXPECT_FALSE(block) << line;
        block = graph.CreateBlockBefore(nullptr, {});
        if (!block)
            return ErrorCode::OutOfMemory;
    }
    graph.entry = graph.Blocks().First();
    graph.exit = graph.Blocks().Last();

    ErrorCode status = ErrorCode::Success;
    CBasicBlock* current = nullptr;
    for (const Text line : lines) {
        if (!OpensBlock(line)) {
            Merge(status, current->AppendInstruction(ParseLine(graph.program.home, line)));
            // Looked at again after each line, so it is the last instruction that makes the block
            // an entry. The graph's own flag stays set once any block has set it.
            if (const CIRInstruction* last = current->Instructions().Last())
                current->isSubroutineEntry = last->opcode == IROpcode::SubroutineEntry;
            graph.hasSubroutines |= current->isSubroutineEntry;
            continue;
        }
        // Blocks were created in the order of the text, so the next heading belongs to the next
        // block of the graph.
        current = current ? current->next : graph.entry;
        const size_t arrow = line.find("->");
        if (const size_t loop = line.find("loop "); loop != line.npos)
            current->depths.loop = Reader(line.substr(loop + 5)).Number();
        if (arrow == line.npos)
            continue;
        // In "b1 loop 1 -> b2, b3" the edges are made in the order written. A number without a
        // block finds null in the map, which fails the test and makes no edge.
        for (const Text successor : Split(line.substr(arrow + 2), ',')) {
            CBasicBlock* to = blocks[Reader(successor.substr(1)).Number()];
            EXPECT_TRUE(to) << line;
            if (to)
                Merge(status, CFlowGraph::Connect(*current, *to));
        }
    }
    return status;
}

ErrorCode AddFunction(CIRProgram& program, const Function& text, bool isMain)
{
    auto function = MakeRef<CIRFunction>(program, text.identifier, isMain);
    if (function)
        function->flowGraph = MakeRef<CFlowGraph>(program, *function);
    if (!function || !function->flowGraph)
        return ErrorCode::OutOfMemory;
    CFlowGraph& graph = *function->flowGraph;
    const bool hasBlocks = std::ranges::any_of(text.lines, OpensBlock);
    ErrorCode status = hasBlocks ? AddBlocks(graph, text.lines) : AddCode(graph, text.lines);
    if (Ok(status))
        status = graph.ComputeTrees();
    // Subroutines are found by their identifier, the other two kinds are kept in lists.
    if (text.kind == "subroutine")
        Merge(status, program.subroutines.Insert(text.identifier, function));
    else
        Merge(status, (text.kind == "embedded" ? program.embedded : program.functions).PushBack(function));
    return status;
}

} // namespace

// The order matters: create, check the counts, write the operands, then set the marks, which count
// sources. Returns null if the instruction can't be made or the text has more operands than it
// holds.
RefPtr<CIRInstruction> ParseInstruction(const SIRHome& home, Text text)
{
    const Line line = Line::Parse(Trim(text));
    RefPtr<CIRInstruction> ir = Create(home, line);
    if (!ir)
        return ir;
    // Arithmetic may compare its result as well.
    if (ir->kind == IRKind::ScalarAlu && ir->ExtraDestinationCount() < line.destinations.extra.size() &&
        !Ok(ir->AppendExtraDestination()))
        return {};
    if (ir->DestinationCount() < line.destinations.regular.size() ||
        ir->ExtraDestinationCount() < line.destinations.extra.size() ||
        ir->SourceCount() < CountUntied(line.sources.regular) ||
        ir->ExtraSourceCount() < CountUntied(line.sources.extra)) {
        ADD_FAILURE() << "more operands than the opcode has: " << text;
        return {};
    }
    SetDestinations(*ir, 0, line.destinations.regular);
    SetDestinations(*ir, ir->DestinationCount(), line.destinations.extra);
    SetSources(*ir, 0, line.sources.regular, false);
    // The number of sources is taken after the regular ones are set, because tied ones among them
    // have moved the place where the extra ones begin.
    SetSources(*ir, ir->SourceCount(), line.sources.extra, true);
    for (const Text mark : line.marks)
        SetMark(*ir, mark);
    // The callee is written as the first source: "L3" calls the function with identifier 3.
    if (ir->IsCall())
        As<CIRSubroutine>(*ir).function = ir->Source(0).Immediate();
    return ir;
}

IRProgramText::IRProgramText(Text text, RenderCoreFamily family, const SHardwareFlags& hardware)
    : program(MakeRef<CIRProgram>(PLATFORM_STR{{}, {}, family, 0, 0, 0, 0}, hardware))
{
    if (!program) {
        status = ErrorCode::OutOfMemory;
        return;
    }
    // Each prefix must stand at the very start of what is left, so nothing may separate the two,
    // and "opencl" comes first. The option has to be set before the functions are built, as
    // AddCode reads it.
    if (Text kOpenCL = "opencl"; text.starts_with(kOpenCL)) {
        program->isOpenCL = true;
        text.remove_prefix(kOpenCL.size());
    }
    if (Text kLinked = "linked"; text.starts_with(kLinked)) {
        program->options[CompileOption::LinkBlocks] = 1;
        text.remove_prefix(kLinked.size());
    }
    // The main program comes first in the text, but is built last: it takes parts of the others.
    const std::vector<Function> functions = SplitFunctions(text);
    for (size_t i = functions.size(); i-- > 0 && Ok(status);)
        status = AddFunction(*program, functions[i], i == 0);
    // Building from the back has filled the list backwards. This restores the order of the text,
    // with the main program first.
    std::ranges::reverse(program->functions);
    if (Ok(status))
        status = program->IndexFunctions();
}

// Searches by the number that the graph gave the block. The block has to exist, as the search has
// no other end.
CBasicBlock& IRProgramText::Block(uint32_t number, uint32_t function) const
{
    CBasicBlock* block = Graph(function).Blocks().First();
    while (block->number != number)
        block = block->next;
    return *block;
}

// Registers the instructions that are there already, in program order. Only the list of functions
// is covered, not subroutines or embedded ones.
ErrorCode IRProgramText::EnableChains() const
{
    ErrorCode chained = ErrorCode::Success;
    program->chains.enabled = true;
    for (const RefPtr<CIRFunction>& function : program->functions)
        for (const CBasicBlock& block : function->flowGraph->Blocks())
            for (CIRInstruction& instruction : block.Instructions())
                Merge(chained, program->chains.Register(instruction));
    return chained;
}

std::string ToText(const CIRInstruction& instruction)
{
    // Written in the form that ParseLine reads, such as "L3/1:". An attribute of 0 is left out,
    // and reading gives 0 back.
    if (instruction.kind == IRKind::Label) {
        const auto& label = As<CIRLabel>(instruction);
        const std::string attribute = label.attribute ? "/" + std::to_string(label.attribute) : "";
        return "L" + std::to_string(label.Identifier()) + attribute + ":";
    }
    // The first call only measures. The second gets one more byte for the terminator, which falls
    // on the string's own.
    std::string text(WriteInstructionText(instruction, nullptr, 0), '\0');
    WriteInstructionText(instruction, text.data(), text.size() + 1);
    return text;
}

// Headings have the form that AddBlocks reads, such as "b1 loop 1 -> b2, b3", and a loop depth of
// 0 is left out.
std::string ToText(const CFlowGraph& graph)
{
    std::string text;
    for (const CBasicBlock& block : graph.Blocks()) {
        text += "b" + std::to_string(block.number);
        if (block.depths.loop != 0)
            text += " loop " + std::to_string(block.depths.loop);
        for (const CBasicBlock* successor : block.successors)
            text += (successor == block.successors[0] ? " -> b" : ", b") + std::to_string(successor->number);
        text += "\n";
        for (const CIRInstruction& instruction : block.Instructions())
            text += "  " + ToText(instruction) + "\n";
    }
    return text;
}

} // namespace OXA::TestTools
