/*
 * Builds synthetic shader programs of a wanted shape, length and stage and compiles them through
 * three front ends, or loads ready bytecode from a file. StatementsOf turns a ShaderSpec into
 * neutral statements; TextOf writes these as assembly text for OpenGL and OpenCL, Add writes them
 * as Direct3D tokens. Declarations and statements take their register counts from the same
 * functions, KeptValuesOf and TemporariesOf, so a changed pattern has to keep these in step.
 * Results gather in r0 and r1, which the end of a program writes out so that the work before it
 * counts.
 */
#include "shaders.h"

#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"
#include "frontend/interface_methods.h"
#include "frontend/vertex_client.h"
#include "opencl.h"
#include "opencl_kernel.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <fstream>
#include <iterator>
#include <span>
#include <tuple>
#include <vector>

namespace OXA::Bench {
namespace {

using namespace TestTools;
using enum OperandType;

// Ordinary arithmetic wraps around within r0 to r11. Values that a pattern keeps alive come behind
// them, from r12 on.
constexpr uint32_t kTemporaries = 12, kInputs = 4, kConstants = 8, kArraySize = 8, kPoints = 4,
                   kChosenTextures = 16;

// Declared ahead because TemporariesOf needs it, while its definition needs the table of patterns
// further down.
uint32_t KeptValuesOf(const ShaderSpec& spec);
// Only bytecode compares and jumps in two steps, for which it has one more.
uint32_t TemporariesOf(const ShaderSpec& spec)
{
    // The upper bound leaves room for the one register that the bytecode adds for compares, which
    // makes 4096, the most Direct3D lets a program declare. A length of 1000 gives 500 registers
    // here, one of 10 gives the minimum of 12.
    return spec.shape == Shape::ManyValues ? std::clamp(spec.length / 2, kTemporaries, 4095u)
                                           : kTemporaries + KeptValuesOf(spec);
}
uint32_t ArraySizeOf(const ShaderSpec& spec)
{
    // Grows with the program by one element for 24 statements, so a length of 2400 gives 100
    // elements. Short programs stay at 8.
    return spec.shape == Shape::LargeArray ? std::clamp(spec.length / 24, kArraySize, 4095u) : kArraySize;
}
uint32_t TexturesOf(Shape shape)
{
    // MakeShader also asks for this number, to refuse shapes with textures for OpenCL.
    return shape == Shape::Choices ? kChosenTextures : shape == Shape::Textures ? 1 : 0;
}
bool HasArray(Shape shape)
{
    return shape == Shape::Arrays || shape == Shape::LargeArray || shape == Shape::TightArrays;
}

// --- What programs consist of, whoever hands them over.

enum class Verb : uint8_t
{
    // The values index kOpcodes, so both lists have to keep the same order. SampleChosen comes
    // last because it has no opcode there.
    MultiplyAdd,
    Dot,
    Move,
    Sample,
    StoreElement,
    LoadElement,
    If, // the first source is less than the second
    Else,
    EndIf,
    Loop,
    BreakIf,
    EndLoop,
    Continue,
    Switch,
    // Has no sources; its label is the number in Statement::to.
    Case,
    Break,
    EndSwitch,
    ReturnIf,
    DiscardIf,
    ToDouble,
    AddDouble,
    ToFloat,
    DivideDouble,
    SampleChosen,
};

// An operand without a notion of stage or API. What an input looks like in a given stage is
// decided in TextOf and TokensOf.
struct Source
{
    enum Kind : uint8_t
    {
        Temporary,
        Constant,
        Input,
        // A vector whose first component is the number and whose others are 2, 3 and 4, so
        // different numbers give different literals.
        Literal,
    } kind;
    uint32_t number;
};

// One instruction for all front ends. Verbs that only open or close a block leave both the
// destination and the sources at their defaults.
struct Statement
{
    Verb verb;
    uint32_t to = 0; // temporary
    // At most three, which is what TextOf has room for. For StoreElement the first is the index
    // and the second the value.
    std::vector<Source> from = {};
};

// Wraps within the first twelve registers, so it can't name a kept value; those are built as a
// Source directly.
Source Temporary(uint32_t number) { return {Source::Temporary, number % kTemporaries}; }
Source Constant(uint32_t number) { return {Source::Constant, number % kConstants}; }

// Lighting-like arithmetic over a dozen values.
Statement Compute(uint32_t number)
{
    // The destination moves on by one register with each number. The sources at number + 5 and
    // number + 7 were therefore last written seven and five statements before, which chains the
    // statements in a row together.
    const uint32_t to = number % kTemporaries;
    // One statement in eleven reads an input, so that fresh values keep flowing in. Number 14
    // gives a Move from input 2 to r2: 14 % 11 is 3, 14 % 4 is 2, and 14 is a multiple of 7 but
    // not of 5.
    const Source first = number % 11 == 3 ? Source{Source::Input, number % kInputs} : Temporary(number + 5);
    // Multiples of five are tested first, so 35 becomes a Dot and not a Move.
    if (number % 5 == 0)
        return {Verb::Dot, to, {first, Constant(number)}};
    if (number % 7 == 0)
        return {Verb::Move, to, {first}};
    return {Verb::MultiplyAdd, to, {first, Constant(number), Temporary(number + 7)}};
}

// Numbers that far apart give the same statements. All patterns fit into the phase.
constexpr uint32_t kPhase = 24, kPeriod = kPhase * 5 * 7 * 11, kEnd = 1000 / kPhase * kPhase;

struct PatternStep
{
    // Position within the pattern, from 0 to length - 1. Positions that no step names become
    // arithmetic.
    uint32_t step;
    Verb verb;
};

// Shapes repeat a pattern of instructions, at the end of which most close what it opened.
struct Pattern
{
    Shape shape;
    std::vector<PatternStep> steps;
    // Has to divide kPhase, as 4, 6, 12 and 24 do. Otherwise the shift in StatementsOf would start
    // programs in the middle of a pattern.
    uint32_t length = 24;
    // Around all of them
    std::vector<Verb> opens = {};
    // Mirrors opens, and comes after closesEach since blocks of the patterns lie inside those
    // around all of them.
    std::vector<Verb> closes = {};
    // At the end of the program, for each of them
    std::vector<Verb> closesEach = {};
    // Values that are set before and summed up in the end. The patterns change them in turn.
    uint32_t values = 0;
};
constexpr uint32_t kOneForEach = 1000; // patterns; more don't find a place in memory

// Shapes that are missing here get the plain pattern without steps. A block that a pattern opens
// must be closed by a later step or by closesEach: NestedIfs opens an If every four statements and
// so needs as many EndIfs at the end, while Branches closes its own at step 18.
const Pattern kPatterns[] = {
    {Shape::Branches, {{10, Verb::If}, {18, Verb::EndIf}}},
    {Shape::Loops,
     {{5, Verb::If}, {11, Verb::EndIf}, {12, Verb::Loop}, {17, Verb::BreakIf}, {23, Verb::EndLoop}}},
    {Shape::Textures, {{3, Verb::Sample}, {11, Verb::Sample}, {19, Verb::Sample}}},
    {Shape::Choices, {{3, Verb::SampleChosen}, {11, Verb::SampleChosen}, {19, Verb::SampleChosen}}},
    {Shape::Quotients, {{3, Verb::DivideDouble}, {11, Verb::DivideDouble}, {19, Verb::DivideDouble}}},
    {Shape::Arrays,
     {{2, Verb::StoreElement},
      {8, Verb::LoadElement},
      {10, Verb::If},
      {14, Verb::StoreElement},
      {18, Verb::EndIf},
      {20, Verb::LoadElement}}},
    {Shape::Breaks,
     {{1, Verb::BreakIf},
      {3, Verb::BreakIf},
      {5, Verb::BreakIf},
      {7, Verb::BreakIf},
      {9, Verb::BreakIf},
      {11, Verb::BreakIf},
      {13, Verb::BreakIf},
      {15, Verb::BreakIf},
      {17, Verb::BreakIf},
      {19, Verb::BreakIf},
      {21, Verb::BreakIf},
      {23, Verb::BreakIf}},
     24,
     {Verb::Loop},
     {Verb::EndLoop}},
    {Shape::ElseIfs, {{0, Verb::If}, {5, Verb::Else}}, 6, {}, {}, {Verb::EndIf}},
    {Shape::Cases, {{0, Verb::Case}, {5, Verb::Break}}, 6, {Verb::Switch}, {Verb::EndSwitch}},
    {Shape::NestedIfs, {{0, Verb::If}}, 4, {}, {}, {Verb::EndIf}},
    {Shape::NestedLoops, {{0, Verb::Loop}, {2, Verb::BreakIf}}, 4, {}, {}, {Verb::EndLoop}},
    {Shape::Returns, {{5, Verb::ReturnIf}, {8, Verb::DiscardIf}}, 12},
    {Shape::LargeArray, {{2, Verb::StoreElement}, {8, Verb::LoadElement}, {20, Verb::LoadElement}}},
    {Shape::TightArrays,
     {{0, Verb::If},
      {1, Verb::Loop},
      {2, Verb::StoreElement},
      {3, Verb::LoadElement},
      {7, Verb::BreakIf},
      {8, Verb::EndLoop},
      {9, Verb::EndIf},
      {10, Verb::BreakIf}},
     12,
     {Verb::Loop},
     {Verb::EndLoop},
     {},
     24},
    {Shape::LoopValues,
     {{0, Verb::Loop},
      {1, Verb::BreakIf},
      {2, Verb::Loop},
      {3, Verb::BreakIf},
      {6, Verb::EndLoop},
      {7, Verb::If},
      {9, Verb::EndIf},
      {10, Verb::EndLoop}},
     12,
     {},
     {},
     {},
     300},
    {Shape::IfValues, {{0, Verb::If}, {3, Verb::EndIf}}, 4, {}, {}, {}, kOneForEach},
    {Shape::NestedValues, {{0, Verb::If}}, 4, {}, {}, {Verb::EndIf}, kOneForEach},
    {Shape::ElseValues, {{0, Verb::If}, {3, Verb::Else}}, 4, {}, {}, {Verb::EndIf}, kOneForEach},
    {Shape::CaseValues,
     {{0, Verb::Case}, {3, Verb::Break}},
     4,
     {Verb::Switch},
     {Verb::EndSwitch},
     {},
     kOneForEach},
    {Shape::RoundValues, {{0, Verb::Loop}, {2, Verb::BreakIf}}, 4, {}, {}, {Verb::EndLoop}, kOneForEach},
    {Shape::WayValues,
     {{0, Verb::BreakIf}, {1, Verb::If}, {4, Verb::Continue}, {5, Verb::EndIf}},
     6,
     {Verb::Loop},
     {Verb::EndLoop},
     {},
     kOneForEach},
    {Shape::HalfValues, {{0, Verb::If}, {3, Verb::EndIf}}, 4, {}, {}, {}, kOneForEach},
};

// Never fails: an unlisted shape gets an empty pattern of length 24, so callers may divide by the
// length. The reference stays valid, as both the table and the plain pattern are static.
const Pattern& PatternOf(Shape shape)
{
    static const Pattern plain = {};
    const auto* const found = std::ranges::find(kPatterns, shape, &Pattern::shape);
    return found != std::end(kPatterns) ? *found : plain;
}

// How many registers behind the first twelve a program needs. The value is part of the register
// numbering, so declarations, statements and the compare register all depend on it.
uint32_t KeptValuesOf(const ShaderSpec& spec)
{
    // Two thirds of the program produce the values and one third sums them up, hence a third of
    // the length. A length of 300 gives 100 values, one of 3000 or more gives 1000.
    if (spec.shape == Shape::Doubles)
        return std::min(spec.length / 3, 1000u);
    const Pattern& pattern = PatternOf(spec.shape);
    // One value for each whole pattern up to the limit of the shape. IfValues with a length of
    // 1000 has 250 patterns of 4 and so 250 values; with 10,000 it stops at 1000 and patterns
    // share them in turn.
    return std::min(pattern.values, spec.length / pattern.length);
}

// The first source of conditions, and what most others change.
Source SubjectAt(const ShaderSpec& spec, const Pattern& pattern, uint32_t number)
{
    // Changes once per pattern and not per statement, so a whole pattern works on one value. With
    // patterns of 4 and 250 values, numbers 8 to 11 all get r14.
    const uint32_t values = KeptValuesOf(spec);
    return values == 0 ? Temporary(number)
                       : Source{Source::Temporary, kTemporaries + number / pattern.length % values};
}

// Looks for a step at this position of the pattern and otherwise gives arithmetic. The caller
// passes numbers of whole patterns only, which also means that a shape with values has at least
// one here.
Statement StatementAt(const ShaderSpec& spec, const Pattern& pattern, uint32_t number)
{
    const Source subject = SubjectAt(spec, pattern, number);
    const uint32_t to = subject.number;
    for (const PatternStep& step : pattern.steps)
        if (step.step == number % pattern.length)
            switch (step.verb) {
            case Verb::DiscardIf:
                // Only pixel shaders can discard. Elsewhere this break leaves just the switch, no
                // further step matches, and the statement becomes arithmetic, which keeps the
                // length the same for all stages.
                if (spec.stage != Stage::Pixel)
                    break;
                [[fallthrough]];
            case Verb::If:
            case Verb::BreakIf:
            case Verb::ReturnIf:
                return {step.verb, 0, {subject, Constant(number)}};
            case Verb::StoreElement:
                // A shape with kept values stores one of them, so that the array takes part in
                // what stays alive. The others store an ordinary temporary.
                return {
                    step.verb, 0, {Temporary(number + 3), pattern.values ? subject : Temporary(number + 5)}};
            case Verb::DivideDouble:
                return {step.verb, to, {Temporary(number + 5), Temporary(number + 7)}};
            case Verb::Sample:
            case Verb::SampleChosen:
            case Verb::LoadElement:
                return {step.verb, to, {Temporary(number + 5)}};
            case Verb::Case:
                // The pattern's own number serves as the label, so labels within a switch differ
                // from each other.
                return {step.verb, number / pattern.length};
            default:
                return {step.verb};
            }
    // Each number brings a literal of its own, so the program needs ever more different ones as it
    // grows.
    if (spec.shape == Shape::Literals)
        return {
            Verb::MultiplyAdd, to, {Temporary(number + 5), {Source::Literal, number}, Temporary(number + 7)}};
    // The value is both read and written, which makes it depend on the path taken through the
    // blocks around it. The temporary is only read.
    if (pattern.values)
        return {Verb::MultiplyAdd, to, {subject, Constant(number), Temporary(number)}};
    return Compute(number);
}

// Values for all of which the program has a temporary, then their sum.
Statement ManyValuesAt(const ShaderSpec& spec, uint32_t number)
{
    // The same count that is declared. With a length of 1000 it is 500: statements 0 to 499 set a
    // register each, and 500 to 999 read each of them once.
    const uint32_t count = TemporariesOf(spec);
    // The literal differs for each register, so no two of these values are the same expression.
    if (number < count)
        return {Verb::MultiplyAdd,
                number,
                {Constant(number), {Source::Input, number % kInputs}, {Source::Literal, number}}};
    // Two sums, in r0 and r1, keep the values needed until late. Above a length of 8190 the count
    // stays at 4095 and the sum goes through the registers more than once.
    return {Verb::MultiplyAdd,
            number % 2,
            {{Source::Temporary, number % count}, Constant(number), Temporary(number % 2)}};
}

// Values that come two to a register, and their sum.
Statement DoublesAt(const ShaderSpec& spec, uint32_t number)
{
    // With a length of 300 there are 100 values: numbers 0 to 199 make them in pairs of
    // statements, and 200 to 299 add them up.
    const uint32_t count = KeptValuesOf(spec);
    const auto value = [](uint32_t i) { return Source{Source::Temporary, kTemporaries + i}; };
    // As length / 3 values take 2 * count statements to make, the rest reads each at least once,
    // starting over when there are more statements than values.
    if (number >= 2 * count)
        return {Verb::AddDouble, 0, {Temporary(0), value(number % count)}};
    // Even numbers first compute a new r1, and the odd one behind it converts that into the
    // value's register. The chain through r1 makes each value differ from the last.
    if (number % 2 != 0)
        return {Verb::ToDouble, value(number / 2).number, {Temporary(1)}};
    return {Verb::MultiplyAdd, 1, {Temporary(1), Constant(number), {Source::Input, number % kInputs}}};
}

// Order matters here: temporaries and kept values are set first, then the patterns run between
// what opens and closes them, and the sums follow outside of all blocks. The list is the same for
// each stage except that discards exist for pixels alone.
std::vector<Statement> StatementsOf(const ShaderSpec& spec)
{
    std::vector<Statement> statements;
    const auto add = [&](const std::vector<Verb>& verbs) {
        for (const Verb verb : verbs)
            statements.push_back({verb});
    };
    // All twelve are set from inputs before anything reads them, as the arithmetic reads registers
    // ahead of its own.
    for (uint32_t i = 0; i < kTemporaries; ++i)
        statements.push_back({Verb::Move, i, {{Source::Input, i % kInputs}}});
    const Pattern& pattern = PatternOf(spec.shape);
    // Doubles make and sum their values within DoublesAt, so they must not be set or summed here a
    // second time.
    const uint32_t values = spec.shape == Shape::Doubles ? 0 : KeptValuesOf(spec);
    // Set before any block opens, so that each has a value on all paths, even those that skip the
    // pattern changing it.
    for (uint32_t i = 0; i < values; ++i)
        statements.push_back({Verb::MultiplyAdd,
                              kTemporaries + i,
                              {Constant(i), {Source::Input, i % kInputs}, {Source::Literal, i}}});
    // The other shapes get nothing but the twelve moves from here. Their length goes into
    // functions, jumps or methods, which ProgramText and MakeBytecode append.
    const bool isPlain =
        !HasFunctions(spec.shape) && spec.shape != Shape::Jumps && spec.shape != Shape::Interfaces;
    const uint32_t length = isPlain ? spec.length : 0;
    // Statements behind the last whole pattern are plain arithmetic, as a cut pattern could open a
    // block that nothing closes. A length of 1000 with patterns of 6 has 166 of them, 996
    // statements, and 4 left over.
    const uint32_t count = length / pattern.length, whole = count * pattern.length;
    // How a program ends decides which of its values are needed at all, so that those of 1,000, 10,000 and
    // 100,000 only compare when they end alike.
    const uint32_t shift = (kPeriod + kEnd - length / kPhase * kPhase % kPeriod) % kPeriod;
    add(pattern.opens);
    // The shift is a multiple of kPhase, so patterns still start at their first step. For a length
    // of 1000 it is 0. For 10,000 it is 240: the last whole phase ends at 9984, and 9984 + 240 is
    // 9240 + 984, which is one period after the 984 where the program of 1000 has it.
    for (uint32_t i = 0; i < length; ++i)
        statements.push_back(spec.shape == Shape::ManyValues ? ManyValuesAt(spec, i)
                             : spec.shape == Shape::Doubles  ? DoublesAt(spec, i)
                             : i < whole                     ? StatementAt(spec, pattern, i + shift)
                                                             : Compute(i + shift));
    // As many as there are whole patterns, innermost block first, since each verb closes the block
    // opened last.
    for (uint32_t i = 0; i < count; ++i)
        add(pattern.closesEach);
    add(pattern.closes);
    // Reads each kept value after all patterns, so that it stays alive across them and none can be
    // dropped as unused. Even ones go to r0, odd ones to r1.
    for (uint32_t i = 0; i < values; ++i)
        statements.push_back({Verb::MultiplyAdd,
                              i % 2,
                              {{Source::Temporary, kTemporaries + i}, Constant(i), Temporary(i % 2)}});
    // The sum in r0 is still a double, while the program's end writes out floats.
    if (spec.shape == Shape::Doubles)
        statements.push_back({Verb::ToFloat, 0, {Temporary(0)}});
    return statements;
}

// --- OpenGL

std::string Numbered(const char* prefix, uint32_t number, const char* suffix = "")
{
    return prefix + std::to_string(number) + suffix;
}

// Text of an operand without a component selection; callers append one such as ".x" where they
// need it.
std::string TextOf(const Source& source, Stage stage)
{
    switch (source.kind) {
    case Source::Temporary:
        return Numbered("r", source.number);
    case Source::Constant:
        return Numbered("c", source.number);
    case Source::Literal:
        // Number 7 becomes "(7.0, 2.0, 3.0, 4.0)".
        return Numbered("(", source.number, ".0, 2.0, 3.0, 4.0)");
    case Source::Input:
        break;
    }
    switch (stage) {
    case Stage::Hull:
        // Inputs of a hull shader belong to control points, so the text picks the one with the
        // current output point's number.
        return Numbered("v", source.number, "@[point0.x]");
    case Stage::Domain:
    case Stage::Geometry:
        // Inputs exist once per vertex or control point here. Point 1 is there in both the
        // triangle and the patch of four that are declared.
        return Numbered("v", source.number, "@[1]");
    case Stage::Compute:
        // The thread's ID is the only input of this stage, so the number plays no part.
        return "v0";
    default:
        return Numbered("v", source.number);
    }
}

// One line without its line break, which the callers add.
std::string TextOf(const Statement& statement, Stage stage)
{
    const std::string to = Numbered(" r", statement.to, " = ");
    // Entries without a source stay empty and aren't used by the verb's text.
    std::array<std::string, 3> from;
    for (size_t i = 0; i < statement.from.size(); ++i)
        from[i] = TextOf(statement.from[i], stage);
    switch (statement.verb) {
    case Verb::MultiplyAdd:
        return "MultiplyAddFloat" + to + from[0] + ", " + from[1] + ", " + from[2];
    case Verb::Dot:
        return "Dot4" + to + from[0] + ", " + from[1];
    case Verb::Move:
        return "Move" + to + from[0];
    case Verb::Sample:
        // An implicit level needs the differences between neighbouring pixels, which exist in the
        // pixel stage only. Other stages take the level from the coordinate's last component.
        return stage == Stage::Pixel ? "Sample" + to + from[0] + ", t0, s0"
                                     : "SampleLevel" + to + from[0] + ", t0, s0, " + from[0] + ".w";
    case Verb::StoreElement:
        return "Move x0[" + from[0] + ".x] = " + from[1];
    case Verb::LoadElement:
        return "Move" + to + "x0[" + from[0] + ".x]";
    case Verb::If:
        return "IfCompareFloat.Less " + from[0] + ".x, " + from[1] + ".y";
    case Verb::EndIf:
        return "EndIf";
    case Verb::Loop:
        return "Loop";
    case Verb::BreakIf:
        return "BreakCompareFloat.Less " + from[0] + ".x, " + from[1] + ".y";
    case Verb::EndLoop:
        return "EndLoop";
    case Verb::Continue:
        return "Continue";
    case Verb::Else:
        return "Else";
    case Verb::Switch:
        return "Switch r0.x";
    case Verb::Case:
        return Numbered("Case ", statement.to);
    case Verb::Break:
        return "Break";
    case Verb::EndSwitch:
        return "EndSwitch";
    case Verb::ReturnIf:
        // Tests the first source against zero and leaves the second unused, whereas the bytecode
        // in Add compares both.
        return "ReturnConditional.NonZero " + from[0] + ".x";
    case Verb::DiscardIf:
        return "DiscardCompareFloat.Less " + from[0] + ".x, " + from[1] + ".y";
    case Verb::ToDouble:
        return "FloatToDouble" + to + from[0];
    case Verb::AddDouble:
        return "AddDouble" + to + from[0] + ", " + from[1];
    case Verb::ToFloat:
        return "DoubleToFloat" + to + from[0];
    case Verb::DivideDouble:
        return "DivideDouble" + to + from[0] + ", " + from[1];
    case Verb::SampleChosen:
        // The index into the textures comes from a register, so the compiler can't know which of
        // them it samples.
        return "SampleLevel.2D" + to + from[0] + ", t0[" + from[0] + ".x], s0, " + from[0] + ".w";
    }
    return {};
}

// Brings its own line break, unlike TextOf.
std::string Call(uint32_t function) { return Numbered("Call #", function, "\n"); }

constexpr uint32_t kFunctionLength = 40, kProcedureLength = 8; // of those that call no others

// Chosen so that the work comes to about the wanted length. SameCalls has a single function, which
// is called once for every 40 of the length.
uint32_t FunctionCount(const ShaderSpec& spec)
{
    switch (spec.shape) {
    case Shape::Functions:
        // Half the number, because each function is called twice: a length of 1000 gives 12
        // functions, and 24 calls of 40 statements make 960.
        return spec.length / (2 * kFunctionLength);
    case Shape::SameCalls:
        return 1;
    case Shape::Procedures:
        return spec.length / kProcedureLength;
    default:
        return spec.length / 4;
    }
}

// Bodies for the calls that ProgramText wrote. In Calls and CallPairs each function calls the next
// one; the others call nothing. Bodies start at different numbers, so neighbours aren't equal.
std::string FunctionsOf(const ShaderSpec& spec)
{
    const bool isFlat = spec.shape != Shape::Calls && spec.shape != Shape::CallPairs;
    const uint32_t length = spec.shape == Shape::Procedures ? kProcedureLength : isFlat ? kFunctionLength : 1;
    const uint32_t count = FunctionCount(spec);
    std::string text;
    for (uint32_t i = 0; i < count; ++i) {
        text += Numbered("Label #", i, "\n");
        for (uint32_t k = 0; k < length; ++k)
            text += TextOf(Compute(i + k), spec.stage) + "\n";
        // Two calls to the next function double the paths at each step. With a length of 40 there
        // are 10 functions, and the last is reached 2^9 = 512 times, though the text only grows
        // linearly. The last function calls none, which ends the chain.
        for (uint32_t call = 0; call < (spec.shape == Shape::CallPairs ? 2 : 1) && !isFlat; ++call)
            text += i + 1 < count ? Call(i + 1) : "";
        text += "Return\n";
    }
    return text;
}

// The first one leads to the first place behind all of them, and so on.
std::string CrossingJumps(const ShaderSpec& spec)
{
    // Every round below writes two lines, so 2 * count rounds make about the wanted length. A
    // length of 16 gives jumps #0 to #3 and then targets #0 to #3: the range of each jump ends
    // inside the next one's, so they overlap without nesting.
    const uint32_t count = spec.length / 4;
    std::string text;
    for (uint32_t i = 0; i < 2 * count; ++i)
        text += Numbered(i < count ? "JumpConditional.NonZero r0.x #" : "JumpTarget #", i % count, "\n") +
                TextOf(Compute(i), spec.stage) + "\n";
    return text;
}

// Assembles the whole program: the main part, what the shape adds to it, the outputs of the stage,
// and then the functions behind a Return.
std::string ProgramText(const ShaderSpec& spec)
{
    std::string text;
    for (const Statement& statement : StatementsOf(spec))
        text += TextOf(statement, spec.stage) + "\n";
    if (spec.shape == Shape::Jumps)
        text += CrossingJumps(spec);
    if (spec.shape == Shape::HalfValues) {
        // The register right behind the program's own. It is loaded before everything else and
        // stored after it, so it lives across all patterns. The first address may use r0, as the
        // moves set that afterwards; the last uses r2, because r0 and r1 still hold the results.
        const std::string half = Numbered("half r", TemporariesOf(spec), ".x");
        text = "AddressOf r0.xy = u0\nLoadElement " + half + " = r0.xy, u0, 4\n" + text +
               "AddressOf r2.xy = u0\nStoreElement u0.x = r2.xy, " + half + ", 4\n";
    }
    // Each procedure is called once, so together they are as long as the program is meant to be.
    for (uint32_t i = 0; i < FunctionCount(spec) && spec.shape == Shape::Procedures; ++i)
        text += Call(i);
    for (uint32_t i = 0; i < FunctionCount(spec) && spec.shape == Shape::Functions; ++i)
        text += Call(i) + Call(i);
    // Arithmetic between the calls gives each one different values to work on.
    for (uint32_t i = 0; i < spec.length / kFunctionLength && spec.shape == Shape::SameCalls; ++i)
        text += TextOf(Compute(i), spec.stage) + "\n" + Call(0);
    if (spec.shape == Shape::Calls || spec.shape == Shape::CallPairs)
        text += Call(0);
    // Here r0 and r1 leave the program, and with them all that led to them. Pixel shaders have one
    // output and take the sum.
    if (spec.stage == Stage::Compute)
        text += "StoreRaw u0 = v0.x, r0\nStoreRaw u0 = v0.y, r1\n";
    else
        text += spec.stage == Stage::Pixel ? "AddFloat o0 = r0, r1\n" : "Move o0 = r0\nMove o1 = r1\n";
    // Emitting takes the outputs as they are at that point, so it has to come after they are
    // written.
    if (spec.stage == Stage::Geometry)
        text += "EmitVertex\n";
    // The Return keeps the main part from running on into the first function.
    if (HasFunctions(spec.shape))
        text += "Return\n" + FunctionsOf(spec);
    return text + "EndProgram";
}

// Each stage has entries of its own, with the same names.
#define OXA_BENCH_STAGE(stage, firstRecord)                                                                  \
    struct stage##Entries                                                                                    \
    {                                                                                                        \
        using Builder = C##stage##ShaderIfc;                                                                 \
        using Outputs = std::tuple<SCompilerOutput##stage##ShaderOpenGL_##firstRecord*,                      \
                                   SCompilerOutput##stage##ShaderOpenGL_FamC*,                               \
                                   SCompilerOutput##stage##ShaderOpenGL_FamD*>;                              \
        static int Create(Builder* program, void* compiler, void*& shader)                                   \
        {                                                                                                    \
            return Create##stage##ShaderOpenGL(program, nullptr, compiler, shader);                          \
        }                                                                                                    \
        static void Delete(void*& shader) { Delete##stage##ShaderOpenGL(shader); }                           \
        static int Compile(void* shader, auto*& output, auto... arguments)                                   \
        {                                                                                                    \
            return Compile##stage##ShaderOpenGL(shader, arguments..., nullptr, output);                      \
        }                                                                                                    \
        static void DeleteOutput(auto*& output) { DeleteCompilerOutput##stage##ShaderOpenGL(output); }       \
    };
// The name of the first output record differs for pixels, hence the second argument. The others
// follow one scheme.
OXA_BENCH_STAGE(Vertex, FamA)
OXA_BENCH_STAGE(Hull, FamA)
OXA_BENCH_STAGE(Domain, FamA)
OXA_BENCH_STAGE(Geometry, FamA)
OXA_BENCH_STAGE(Pixel, FamB)
OXA_BENCH_STAGE(Compute, FamA)
#undef OXA_BENCH_STAGE

// --- What only some stages declare.
void DeclareMore(CVertexShaderIfc&) {}
void DeclareMore(CPixelShaderIfc&) {}
// Overloads choose by the type of the program, so a stage without declarations of its own needs an
// empty one. The ID is what the text indexes the inputs with.
void DeclareMore(CHullShaderIfc& program)
{
    program.DeclareInputControlPointCount(kPoints);
    program.DeclareOutputControlPointCount(kPoints);
    program.DeclareOutputControlPointID();
}
void DeclareMore(CDomainShaderIfc& program) { program.DeclareInputControlPointCount(kPoints); }
// Three input vertices, so that the index 1 that TextOf writes is within the triangle.
void DeclareMore(CGeometryShaderIfc& program)
{
    program.DeclareInputPrimitive(GSHADER_INPUT_PRIMITIVE_TYPE::Triangle);
    program.DeclareOutputTopology(PRIMITIVE_TOPOLOGY_TYPE::TriangleStrip);
    program.DeclareMaxOutputVertexCount(3);
}
// The raw buffer u0 is where ProgramText stores the results.
void DeclareMore(CComputeShaderIfc& program)
{
    program.DeclareThreadGroupSize(64, 1, 1);
    program.DeclareUAVRaw(0, false);
}

// Declares, parses and compiles one program for the stage that Entries stands for. The constructor
// does the preparation once; Compile can then run repeatedly on the same shader.
template <class Entries>
class OpenGLShader : public BenchShader
{
public:
    explicit OpenGLShader(const ShaderSpec& spec) : spec_(spec)
    {
        const PLATFORM_STR platform = PlatformOf(spec.family);
        SBindingTableLayout layout = PlainLayout();
        for (SStageBindingLayout& stage : layout.stages) {
            stage.firstUAV = 64;
            stage.lastUAV = 71;
            stage.lastRenderTarget = 7;
        }
        const _SOxaAdapterInfo adapter = {};
        // Each step needs the one before, and the first failure skips the rest and leaves isReady_
        // false. The shader is created last, since it takes the finished program.
        isReady_ = CreateShaderCompilerOpenGL(&platform, &layout, &adapter, compiler_) &&
                   Ok(Entries::Builder::Create(SHADER_VERSION_TYPE::V4, program_)) && Write() &&
                   Entries::Create(program_, compiler_, shader_);
    }
    // In reverse order of creation: the shader was made from the program and with the compiler, so
    // it goes first.
    ~OpenGLShader() override
    {
        Entries::Delete(shader_);
        s_shader* program = program_;
        FreeShaderOpenGL(program);
        DeleteShaderCompilerOpenGL(compiler_);
    }

    // Returns false without calling the compiler if the constructor didn't get through. The output
    // is deleted again at once, as only success is of interest.
    bool Compile(OPTIMIZER_LEVEL level) override
    {
        const auto compile = [&](auto* output) {
            bool isCompiled = false;
            // The pixel entry takes the allowed SIMD widths as a further argument, so the call
            // wouldn't compile for the other stages.
            if constexpr (std::is_same_v<Entries, PixelEntries>)
                isCompiled = Entries::Compile(shader_, output, level, SIMD_LEVEL::All) == 1;
            else
                isCompiled = Entries::Compile(shader_, output, level) == 1;
            Entries::DeleteOutput(output);
            return isCompiled;
        };
        // The tuple only supplies null pointers of the three record types. Which one is passed on
        // selects the matching overloads, and the lambda works on a copy.
        const typename Entries::Outputs outputs = {};
        return isReady_ && (spec_.family <= RenderCoreFamily::FamB   ? compile(std::get<0>(outputs))
                            : spec_.family == RenderCoreFamily::FamC ? compile(std::get<1>(outputs))
                                                                     : compile(std::get<2>(outputs)));
    }

private:
    // Declares the registers that the text uses and then adds the text. A register that TextOf can
    // write has to be declared here for the same shapes and stages.
    bool Write()
    {
        CShaderIfc& program = *program_;
        if (spec_.stage == Stage::Compute)
            program.DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X | SHADER_MASK::Y | SHADER_MASK::Z);
        // Input 0 is the position before the pixel stage; pixels get four interpolated coordinates
        // instead.
        for (uint32_t i = 0; i < kInputs && spec_.stage != Stage::Compute; ++i)
            program.DeclareInput(i,
                                 i == 0 && spec_.stage != Stage::Pixel ? SHADER_USAGE::Position
                                                                       : SHADER_USAGE::TextureCoordinate,
                                 i, SHADER_MASK::XYZW,
                                 spec_.stage == Stage::Pixel ? SHADER_INTERPOLATION_MODE::Linear
                                                             : SHADER_INTERPOLATION_MODE::Default);
        if (spec_.stage == Stage::Pixel) {
            program.DeclareOutput(0, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
        } else if (spec_.stage != Stage::Compute) {
            program.DeclareOutput(0, SHADER_USAGE::Position, 0, SHADER_MASK::XYZW);
            program.DeclareOutput(1, SHADER_USAGE::TextureCoordinate, 0, SHADER_MASK::XYZW);
        }
        for (uint32_t i = 0; i < kConstants; ++i)
            program.DeclareConstantRegister(i);
        program.DeclareTemporaryRegisters(TemporariesOf(spec_));
        if (HasArray(spec_.shape))
            program.DeclareIndexedTemporaryArray(0, ArraySizeOf(spec_));
        const uint32_t textures = TexturesOf(spec_.shape);
        for (uint32_t i = 0; i < textures; ++i)
            program.DeclareResource(i, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float);
        if (textures != 0)
            program.DeclareSampler(0, {});
        DeclareMore(*program_);
        // Comes after the declarations, and its result decides whether the constructor goes on.
        return Ok(AddProgram(program, ProgramText(spec_)));
    }

    const ShaderSpec spec_;
    typename Entries::Builder* program_ = nullptr;
    void* compiler_ = nullptr;
    void* shader_ = nullptr;
    bool isReady_ = false;
};

// --- OpenCL

class OpenCLShader : public BenchShader
{
public:
    // The same preparation as for OpenGL without a separate shader object: the compiler takes the
    // kernel itself at each Compile.
    explicit OpenCLShader(const ShaderSpec& spec) : family_(spec.family)
    {
        SBindingTableLayout layout = PlainLayout();
        for (SStageBindingLayout& stage : layout.stages) {
            stage.firstUAV = 64;
            stage.lastUAV = 71;
        }
        const _SOxaAdapterInfo adapter = {};
        isReady_ =
            CreateShaderCompilerOpenCL(PlatformOf(spec.family), layout, &adapter, nullptr, compiler_) &&
            CreateComputeShaderOpenCL(SHADER_VERSION_TYPE::V4, kernel_) && Write(KernelOf(kernel_), spec);
    }
    ~OpenCLShader() override
    {
        DeleteComputeShaderOpenCL(kernel_);
        DeleteShaderCompilerOpenCL(compiler_);
    }

    // All levels are one.
    bool Compile(OPTIMIZER_LEVEL level) override
    {
        if (!isReady_)
            return false;
        SCompilerOutputComputeShaderOpenCL_FamA* outputA = nullptr;
        SCompilerOutputComputeShaderOpenCL_FamC* outputC = nullptr;
        // Families up to FamB share one entry and record, later ones the other, so one of the two
        // pointers stays null.
        const ErrorCode status =
            family_ <= RenderCoreFamily::FamB
                ? CompileComputeShaderOpenCL_FamA(level, compiler_, kernel_, false, false, false, false,
                                                  false, outputA)
                : CompileComputeShaderOpenCL_FamC(level, compiler_, kernel_, {}, outputC);
        DeleteCompilerOutputComputeShaderOpenCL_FamA(outputA);
        DeleteCompilerOutputComputeShaderOpenCL_FamC(outputC);
        return Ok(status);
    }

private:
    static bool Write(COpenCLKernelIfc& kernel, const ShaderSpec& spec)
    {
        kernel.DeclareThreadGroupSize(64, 1, 1);
        kernel.DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X | SHADER_MASK::Y | SHADER_MASK::Z);
        kernel.DeclareUAVRaw(0, false);
        for (uint32_t i = 0; i < kConstants; ++i)
            kernel.DeclareConstantRegister(i);
        // One more than the program's own, for the half value that ProgramText puts right behind
        // them.
        kernel.DeclareTemporaryRegisters(TemporariesOf(spec) + 1);
        if (HasArray(spec.shape))
            kernel.DeclareIndexedTemporaryArray(0, ArraySizeOf(spec));
        const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
        ParseIL(ProgramText(spec), *program);
        ErrorCode status = ErrorCode::Success;
        // The text is parsed into a list first and its instructions are handed to the kernel one
        // by one. The first that the kernel refuses ends the loop and makes the shader unusable.
        for (uint32_t i = 0; i < program->GetInstructionCount() && Ok(status); ++i)
            status = kernel.AddInstruction(*program->GetInstruction(i), 0, 0);
        return Ok(status);
    }

    const RenderCoreFamily family_;
    CShaderCompiler* compiler_ = nullptr;
    CComputeShaderIfc* kernel_ = nullptr;
    bool isReady_ = false;
};

// --- Direct3D

constexpr uint32_t kPlane = 3 << 11, kFloats = 0x5555, kIfNotZero = 1 << 18, kLinear = 2 << 11;

// In the order of Stage. MakeBytecode indexes it by stage, and LoadShader turns a position found
// here back into a stage.
constexpr ProgramType kProgramTypes[] = {ProgramType::Vertex,   ProgramType::Hull,  ProgramType::Domain,
                                         ProgramType::Geometry, ProgramType::Pixel, ProgramType::Compute};

// The counterpart of TextOf for bytecode. Literals and the thread's ID ignore the selection.
TokenList TokensOf(const Source& source, Stage stage, uint32_t selection = Swizzle())
{
    switch (source.kind) {
    case Source::Temporary:
        return MakeOperand(Temp, selection, {source.number});
    case Source::Constant:
        return Element(ConstantBuffer, 0, source.number, selection);
    case Source::Literal:
        return Immediate({static_cast<float>(source.number), 2, 3, 4});
    case Source::Input:
        break;
    }
    switch (stage) {
    case Stage::Hull:
        return Element(Input, Index(MakeOperand(OutputControlPointId, Select(0))), source.number, selection);
    case Stage::Domain:
        return Element(InputControlPoint, 1, source.number, selection);
    case Stage::Geometry:
        return Element(Input, 1, source.number, selection);
    case Stage::Compute:
        // The x component is repeated because DeclareStage declares no other.
        return MakeOperand(InputThreadId, Swizzle(SShaderSwizzle::XXXX));
    default:
        return MakeOperand(Input, selection, {source.number});
    }
}

constexpr Opcode kOpcodes[] = {
    Opcode::Mad,       // MultiplyAdd
    Opcode::Dp4,       // Dot
    Opcode::Mov,       // Move
    Opcode::SampleL,   // Sample
    Opcode::Mov,       // StoreElement
    Opcode::Mov,       // LoadElement
    Opcode::If,        // If
    Opcode::Else,      // Else
    Opcode::EndIf,     // EndIf
    Opcode::Loop,      // Loop
    Opcode::BreakC,    // BreakIf
    Opcode::EndLoop,   // EndLoop
    Opcode::Continue,  // Continue
    Opcode::Switch,    // Switch
    Opcode::Case,      // Case
    Opcode::Break,     // Break
    Opcode::EndSwitch, // EndSwitch
    Opcode::RetC,      // ReturnIf
    Opcode::Discard,   // DiscardIf
    Opcode::FToD,      // ToDouble
    Opcode::DAdd,      // AddDouble
    Opcode::DToF,      // ToFloat
    Opcode::DDiv,      // DivideDouble
};

// Compares go to the temporary behind the program's own ones.
void Add(BytecodeProgram& program, const Statement& statement, Stage stage, uint32_t condition)
{
    const Opcode opcode = kOpcodes[static_cast<uint32_t>(statement.verb)];
    const TokenList to = Masked(Temp, statement.to);
    // The destination is at 0, so the sources begin at 1: operands[1] is the first of them and
    // operands[2] the second.
    std::vector<TokenList> operands = {to};
    for (const Source& source : statement.from)
        operands.push_back(TokensOf(source, stage));
    // A function and not a value, as statements such as Loop have no source to read.
    const auto element = [&] { return Index(TokensOf(statement.from[0], stage, Select(0))); };
    switch (statement.verb) {
    case Verb::MultiplyAdd:
    case Verb::Dot:
    case Verb::Move:
    case Verb::ToDouble:
    case Verb::AddDouble:
    case Verb::ToFloat:
    case Verb::DivideDouble:
        program.Add(opcode, operands);
        break;
    case Verb::Sample:
        operands.push_back(Swizzled(Resource, 0));
        operands.push_back(MakeOperand(Sampler, 0, {0}));
        // The table holds the sampling with an explicit level, which needs the level as a last
        // operand. Pixels use the plain one without it.
        if (stage != Stage::Pixel)
            operands.push_back(TokensOf(statement.from[0], stage, Select(3)));
        program.Add(stage == Stage::Pixel ? Opcode::Sample : opcode, operands);
        break;
    case Verb::StoreElement:
        program.Add(opcode, {Element(IndexableTemp, 0, element(), Mask(15)), operands[2]});
        break;
    case Verb::LoadElement:
        program.Add(opcode, {to, Element(IndexableTemp, 0, element())});
        break;
    case Verb::If:
    case Verb::BreakIf:
    case Verb::ReturnIf:
    case Verb::DiscardIf:
        // Lt sets all bits of its result or none, and the jump then tests that result for being
        // nonzero. The register is used again by the next compare, so one is enough for the whole
        // program.
        program.Add(Opcode::Lt, {Masked(Temp, condition, 1), operands[1], operands[2]});
        program.Add(opcode, {Selected(Temp, condition, 0)}, {kIfNotZero});
        break;
    case Verb::Switch:
        program.Add(opcode, {Selected(Temp, 0, 0)});
        break;
    case Verb::Case:
        program.Add(opcode, {Immediate(statement.to)});
        break;
    case Verb::Else:
    case Verb::EndIf:
    case Verb::Loop:
    case Verb::EndLoop:
    case Verb::Continue:
    case Verb::Break:
    case Verb::EndSwitch:
        program.Add(opcode);
        break;
    case Verb::SampleChosen: // bytecode chooses in its newest version only
        break;
    }
}

// Stages with several vertices or points declare inputs as arrays: four points for hull and
// domain, three vertices for geometry. The compute stage's input is declared in DeclareStage.
void DeclareInputs(BytecodeProgram& program, Stage stage)
{
    for (uint32_t i = 0; i < kInputs; ++i)
        switch (stage) {
        case Stage::Pixel:
            program.Add(Opcode::DclInputPs, {Masked(Input, i)}, {kLinear});
            break;
        case Stage::Hull:
        case Stage::Geometry:
            program.Add(Opcode::DclInput, {Element(Input, stage == Stage::Hull ? kPoints : 3, i, Mask(15))});
            break;
        case Stage::Domain:
            program.Add(Opcode::DclInput, {Element(InputControlPoint, kPoints, i, Mask(15))});
            break;
        case Stage::Vertex:
            program.Add(Opcode::DclInput, {Masked(Input, i)});
            break;
        case Stage::Compute:
            break;
        }
}

void DeclareStage(BytecodeProgram& program, Stage stage)
{
    constexpr uint32_t kQuad = 3, kTriangle = 3, kTriangleStrip = 5;
    // Opens the part for declarations, so it has to be the first instruction of a hull shader.
    // MakeBytecode later opens the control point phase.
    if (stage == Stage::Hull)
        program.Add(Opcode::HsDecls);
    if (stage == Stage::Hull || stage == Stage::Domain) {
        program.Add(Opcode::DclInputControlPointCount, {}, {kPoints << 11});
        program.Add(Opcode::DclTessDomain, {}, {kQuad << 11});
    }
    if (stage == Stage::Hull)
        program.Add(Opcode::DclOutputControlPointCount, {}, {kPoints << 11});
    if (stage == Stage::Geometry) {
        program.Add(Opcode::DclGsInputPrimitive, {}, {.controls = kTriangle << 11});
        program.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = kTriangleStrip << 11});
        program.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {3}});
    }
    if (stage == Stage::Compute) {
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {0})});
        // Only x, which is also the only component that TokensOf and the final store read.
        program.Add(Opcode::DclInput, {MakeOperand(InputThreadId, Mask(1))});
        program.Add(Opcode::DclThreadGroup, {}, {.words = {64, 1, 1}});
    }
}

// Interfaces, and as many classes with a method each.
uint32_t InterfaceCount(const ShaderSpec& spec)
{
    uint32_t count = 1;
    // The largest n for which n * n * 40 fits into the length, but at least 1. Each of the n calls
    // may lead to any of n methods, so all of them written out are n * n bodies. A length of 1000
    // gives 5, as 25 * 40 is 1000.
    while (spec.shape == Shape::Interfaces && (count + 1) * (count + 1) * kFunctionLength <= spec.length)
        ++count;
    return spec.shape == Shape::Interfaces ? count : 0;
}

// Body i is the only entry of table i. Each interface lists all tables, so every call can reach
// each method.
void DeclareInterfaces(BytecodeProgram& program, uint32_t count)
{
    std::vector<uint32_t> tables;
    for (uint32_t i = 0; i < count; ++i) {
        program.Add(Opcode::DclFunctionBody, {}, {.words = {i}});
        program.Add(Opcode::DclFunctionTable, {}, {.words = {i, 1, i}});
        tables.push_back(i);
    }
    // A second loop, because the interfaces name all tables and these have to be declared and
    // collected before.
    for (uint32_t i = 0; i < count; ++i)
        DeclareInterface(program, i, 1, tables);
}

// Labels with the bodies that DeclareInterfaces announced. Compute makes no compares, so the
// register for conditions is passed on but not written.
void AddMethods(BytecodeProgram& program, const ShaderSpec& spec)
{
    for (uint32_t i = 0; i < InterfaceCount(spec); ++i) {
        program.Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {i})});
        for (uint32_t k = 0; k < kFunctionLength; ++k)
            Add(program, Compute(i + k), spec.stage, TemporariesOf(spec));
        program.Add(Opcode::Ret);
    }
}

// Declarations come first, then the statements, the outputs, and the methods behind the final Ret.
// It follows ProgramText in structure, so the same spec gives comparable programs.
BytecodeProgram MakeBytecode(const ShaderSpec& spec)
{
    BytecodeProgram program(kProgramTypes[static_cast<uint32_t>(spec.stage)]);
    DeclareStage(program, spec.stage);
    DeclareInterfaces(program, InterfaceCount(spec));
    program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, 0, kConstants)});
    if (spec.shape == Shape::Textures) {
        program.Add(Opcode::DclSampler, {MakeOperand(Sampler, 0, {0})});
        program.Add(Opcode::DclResource, {MakeOperand(Resource, 0, {0})}, {kPlane, {}, {kFloats}});
    }
    // What follows, from the inputs to the outputs, belongs to this phase, while the constants and
    // samplers above hold for the whole shader. The point's ID is needed to index the inputs.
    if (spec.stage == Stage::Hull) {
        program.Add(Opcode::HsControlPointPhase);
        program.Add(Opcode::DclInput, {MakeOperand(OutputControlPointId, 0)});
    }
    DeclareInputs(program, spec.stage);
    const uint32_t outputs = spec.stage == Stage::Compute ? 0 : spec.stage == Stage::Pixel ? 1 : 2;
    // The first output is the position, except for pixels, which write a colour, and for hull
    // shaders, whose points are passed on as plain values.
    for (uint32_t i = 0; i < outputs; ++i)
        if (i == 0 && spec.stage != Stage::Pixel && spec.stage != Stage::Hull)
            program.Add(Opcode::DclOutputSiv, {Masked(Output, i)}, {.words = {kPosition}});
        else
            program.Add(Opcode::DclOutput, {Masked(Output, i)});
    // The additional one is the register behind the program's own that Add uses for compares.
    program.Add(Opcode::DclTemps, {}, {.words = {TemporariesOf(spec) + 1}});
    if (HasArray(spec.shape))
        program.Add(Opcode::DclIndexableTemp, {}, {.words = {0, ArraySizeOf(spec), 4}});

    for (const Statement& statement : StatementsOf(spec))
        Add(program, statement, spec.stage, TemporariesOf(spec));
    for (uint32_t i = 0; i < InterfaceCount(spec); ++i)
        CallMethod(program, 0, i);
    // For pixels this is the sum of r0 and r1, as in the text. Other stages also write r1 + r2 to
    // the second output.
    for (uint32_t i = 0; i < outputs; ++i)
        program.Add(Opcode::Add, {Masked(Output, i), Swizzled(Temp, i), Swizzled(Temp, i + 1)});
    if (spec.stage == Stage::Compute)
        program.Add(Opcode::StoreRaw, {MakeOperand(UnorderedAccessView, Mask(15), {0}),
                                       MakeOperand(InputThreadId, Select(0)), Swizzled(Temp, 0)});
    if (spec.stage == Stage::Geometry)
        program.Add(Opcode::Emit);
    // Ends the main part, so the methods behind it run through calls only.
    program.Add(Opcode::Ret);
    AddMethods(program, spec);
    return program;
}

// Holds finished tokens, whether generated by MakeBytecode or read by LoadShader, and compiles
// them for one stage.
class Direct3DShader : public BenchShader
{
public:
    Direct3DShader(Stage stage, RenderCoreFamily family, TokenList tokens)
        : stage_(stage), client_(family), tokens_(std::move(tokens))
    {
    }

    bool Compile(OPTIMIZER_LEVEL level) override
    {
        const SD3D10CompilerFunctions& functions = client_.functions;
        SCompilerOutputCommon* output = nullptr;
        const uint32_t* const tokens = tokens_.data();
        // The entries share their first arguments; what a stage has in addition goes through more.
        // The output is removed after a failed compile too.
        const auto compile = [&](auto entry, auto remove, auto... more) {
            const bool isCompiled =
                entry(client_.compiler, tokens, nullptr, nullptr, level, more..., &output);
            remove(&output);
            return isCompiled;
        };
        switch (stage_) {
        case Stage::Vertex:
            return compile(functions.compileVertexShader, functions.deleteVertexOutput, nullptr);
        case Stage::Hull:
            return compile(functions.compileHullShader, functions.deleteHullOutput);
        case Stage::Domain:
            return compile(functions.compileDomainShader, functions.deleteDomainOutput);
        case Stage::Geometry:
            return compile(functions.compileGeometryShader, functions.deleteGeometryOutput);
        case Stage::Compute:
            return compile(functions.compileComputeShader, functions.deleteComputeOutput);
        case Stage::Pixel:
            break;
        }
        // Pixels don't fit the lambda above, as they have a second output that has to be passed
        // and deleted together with the first.
        SPixelOutputExtension* extension = nullptr;
        const bool isCompiled = functions.compilePixelShader(
            client_.compiler, tokens, nullptr, nullptr, level, SIMD_LEVEL::All, nullptr, &output, &extension);
        functions.deletePixelOutput(&output, &extension);
        return isCompiled;
    }

private:
    const Stage stage_;
    Direct3DClient client_;
    const TokenList tokens_;
};

} // namespace

// Null means that the API doesn't take this shape or stage. An OpenGL or OpenCL shader whose
// preparation failed is still returned, and its Compile then gives false.
std::unique_ptr<BenchShader> MakeShader(const ShaderSpec& spec)
{
    // Decided before the check below, which turns away shapes meant for OpenCL from the other two
    // APIs.
    if (spec.api == Api::OpenCL)
        return spec.stage == Stage::Compute && TexturesOf(spec.shape) == 0 && !IsOfDirect3D(spec.shape)
                   ? std::make_unique<OpenCLShader>(spec)
                   : nullptr;
    if (IsOfOpenCL(spec.shape))
        return nullptr;
    if (spec.api == Api::Direct3D) {
        if (IsOfOpenGL(spec.shape))
            return nullptr;
        BytecodeProgram program = MakeBytecode(spec);
        program.Tokens(); // notes the length
        return std::make_unique<Direct3DShader>(spec.stage, spec.family, program.Words());
    }
    if (IsOfDirect3D(spec.shape))
        return nullptr;
    switch (spec.stage) {
    case Stage::Vertex:
        return std::make_unique<OpenGLShader<VertexEntries>>(spec);
    case Stage::Hull:
        return std::make_unique<OpenGLShader<HullEntries>>(spec);
    case Stage::Domain:
        return std::make_unique<OpenGLShader<DomainEntries>>(spec);
    case Stage::Geometry:
        return std::make_unique<OpenGLShader<GeometryEntries>>(spec);
    case Stage::Pixel:
        return std::make_unique<OpenGLShader<PixelEntries>>(spec);
    case Stage::Compute:
        return std::make_unique<OpenGLShader<ComputeEntries>>(spec);
    }
    return nullptr;
}

// Looks for the shader chunk of a compiled Direct3D file by its name. A file that can't be read
// gives no bytes, and so null, as does one without a usable chunk.
std::unique_ptr<BenchShader> LoadShader(const std::string& file, RenderCoreFamily family)
{
    std::ifstream stream(file, std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(stream), {}};
    // The older and the newer name of the same kind of chunk. Name, size in bytes and tokens
    // follow each other, so the size is 4 bytes and the tokens 8 bytes behind the start.
    for (const char* chunk : {"SHDR", "SHEX"}) {
        const size_t start = bytes.find(chunk);
        uint32_t size = 0;
        if (start == std::string::npos || start + 8 > bytes.size())
            continue;
        std::memcpy(&size, &bytes[start + 4], sizeof size);
        // Two tokens are the least, one for the version and one for the length. The subtraction
        // can't wrap around, as start + 8 was found to be within the file.
        if (size < 8 || size > bytes.size() - start - 8)
            continue;
        TokenList tokens(size / sizeof(uint32_t));
        std::memcpy(tokens.data(), &bytes[start + 8], tokens.size() * sizeof(uint32_t));
        // The upper half of the first token is the kind of program and the lower half its version.
        // In 0x00010040, a vertex shader of version 4.0, the upper half is 1. An unlisted kind
        // moves on to the next name.
        const auto* const type = std::ranges::find(kProgramTypes, static_cast<ProgramType>(tokens[0] >> 16));
        if (type != std::end(kProgramTypes))
            return std::make_unique<Direct3DShader>(static_cast<Stage>(type - kProgramTypes), family,
                                                    std::move(tokens));
    }
    return nullptr;
}

} // namespace OXA::Bench
