// Random vertex programs under random states of their client: what it does to their inputs, to the position
// and to colours, its planes, and the outputs that the next stage reads.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "frontend/random_objects.h"
#include "frontend/stored_shader.h"
#include "frontend/vertex_client.h"
#include "frontend/vertex_header.h"
#include "il/program.h"
#include "shared/failures.h"
#include "shared/il_interpreter.h"
#include "shared/random_programs.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <sstream>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using TestTools::kPlanes;
using TestTools::Product;
using TestTools::StatementText;
using TestTools::Vec4;
using TestTools::VertexClient;
using TestTools::Vertices;
using Format = VERTEX_ELEMENT_FORMAT;
using Output = TestTools::VertexOutput;
using InputState = VertexClient::InputState;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// Each entry gives one channel of the result, see Transformed. Neither this matrix nor the one for
// planes is symmetric, so a kernel that takes rows for columns gets other numbers.
constexpr std::array<Vec4, 4> kPositionMatrix = {Vec4{2, 0, 0, 0}, {0, 1, 0, 1}, {0, 0, 1, -1}, {0, 0, 0, 1}};
constexpr std::array<Vec4, 4> kPlaneMatrix = {Vec4{0, 0, 1, 0}, {0, 3, 0, 0}, {0, 0, 1, 0}, {1, 0, 0, 1}};
// ReadInput reads this as c1. The client and the interpreter both get it, and must agree on it.
constexpr Vec4 kConstant = {3, -0.5f, 0.25f, 8};
constexpr Vec4 kViewport[] = {{100, 200}, {10, 20}}; // scale and offset
constexpr float kWindowHeight = 1000;
// The client gets this as the bits of an integer. ElementOf adds it to the vertex ID that the
// program should see where the state asks for that.
constexpr uint32_t kFirstVertex = 100;

// These keep the bits and convert nothing: integers travel through vectors of floats here, and a
// conversion would change them.
uint32_t U(float value) { return std::bit_cast<uint32_t>(value); }
float F(uint32_t bits) { return std::bit_cast<float>(bits); }
float F(int32_t bits) { return std::bit_cast<float>(bits); }

Vec4 Transformed(const Vec4& value, const std::array<Vec4, 4>& matrix)
{
    return {Product(value, matrix[0]), Product(value, matrix[1]), Product(value, matrix[2]),
            Product(value, matrix[3])};
}

// What the bits of an attribute mean: fields of 10, 10, 10 and 2 bits, or fixed point in some channels.
struct Fields
{
    bool isSigned = false, isNormalized = false, isInteger = false, isSwapped = false, isPacked = false;
    // How many channels, from the first one on, have 16 bits behind the point. Zero for formats
    // without fixed point.
    uint32_t fixedChannels = 0;
};
// Works from the order of the enumeration's values, so a format put in between shifts the meaning
// of those after it. The ranges are tested from the highest down, as each test has just a lower
// bound.
Fields FieldsOf(Format format)
{
    const auto code = static_cast<uint32_t>(format);
    Fields fields;
    if (format >= Format::Fixed1) {
        // Fixed1 gives 1, the format after it 2, and so on. UnsignedXYZ lies in this range too but
        // has no fixed point, so it keeps all flags false and counts as plain unsigned integers
        // that become floats.
        fields.fixedChannels =
            format == Format::UnsignedXYZ ? 0 : code - static_cast<uint32_t>(Format::Fixed1) + 1;
    } else if (format >= Format::Packed) {
        fields.isSigned = format >= Format::PackedSigned;
        fields.isNormalized = (code - static_cast<uint32_t>(Format::Packed)) % 2 != 0;
        fields.isPacked = true;
    } else if (format != Format::None) {
        // Formats come in groups of six, three unsigned and then three signed: plain, normalized,
        // integer. Code 5 gives kind 4, which is signed, and normalized as 4 % 3 is 1. Codes begin
        // at 1 because None is handled before; zero would wrap around here.
        const uint32_t kind = (code - 1) % 6;
        fields.isSigned = kind >= 3;
        fields.isNormalized = kind % 3 == 1;
        fields.isInteger = kind % 3 == 2;
        fields.isSwapped = format >= Format::SwappedUnsigned;
    }
    return fields;
}

struct Input
{
    uint32_t reg;
    Usage usage;
    // A mask with one bit for each channel, x in the lowest.
    uint32_t channels;
    Format format = Format::None;
    bool isFixed = false; // an integer that the program wants as a float

    bool IsId() const { return usage == Usage::VertexID || usage == Usage::InstanceID; }
    // Tells which type the program sees, not what is sent: an input with isFixed counts as a float
    // here, though integers may arrive for it.
    bool IsInteger() const { return IsId() || FieldsOf(format).isInteger; }
};

bool IsColor(const Output& output)
{
    constexpr Usage kColors[] = {Usage::Color, Usage::SecondaryColor, Usage::BackColor,
                                 Usage::BackSecondaryColor};
    return std::ranges::count(kColors, output.usage) != 0;
}
// These leave the shader whatever the state's readOutputs says, and with all their channels;
// ReadChannels and ExpectVertex rely on that.
bool IsReadByHardware(const Output& output)
{
    return output.IsInteger() || output.IsDistance() || output.usage == Usage::Position ||
           output.usage == Usage::PointSize;
}

// Both ends belong to it. The default of 0 to 0 stands for no range, and a single register counts
// as none as well, so ask HasSeveral before using it.
struct Range
{
    uint32_t first = 0, last = 0;
    bool HasSeveral() const { return first != last; }
};

// Up to four registers that stand side by side, and that `fits` allows.
template <class Register, class Fits>
Range RangeOf(const std::vector<Register>& registers, const Fits& fits)
{
    // Tries each register as a start and goes on while the numbers rise by one. Registers 2, 3, 4
    // and 6 give 2 to 4. The first of equally long runs stays, as a later one has to be longer.
    // Two entries with the same register end a run, and the list has to be in rising order.
    Range range;
    for (size_t i = 0; i < registers.size(); ++i)
        for (size_t k = i; k < std::min(i + 4, registers.size()) && fits(registers[k]) &&
                           registers[k].reg == registers[i].reg + k - i;
             ++k)
            if (k - i > range.last - range.first)
                range = {registers[i].reg, registers[k].reg};
    return range;
}

struct Program
{
    // ElementOf and the choice of indexed inputs recognize the last one by its address, so pass
    // references to these elements and never copies.
    std::vector<Input> inputs; // the first one is the position, the last one tells vertices apart
    std::vector<Output> outputs;
    std::vector<StatementText> statements;
    InputState state = {};
    // Runs that the program chooses from.
    Range indexedInputs, indexedOutputs;
    uint32_t elements = 0; // of its array
    uint32_t vertices = 0; // of its thread
    bool hasFewRegisters = false;

    // Gives the first output with this usage, or null. The position is found in each generated
    // program since ChooseOutputs doesn't drop it, and ExpectVertex uses the pointer unchecked.
    const Output* Find(Usage usage) const
    {
        const auto found = std::ranges::find(outputs, usage, &Output::usage);
        return found == outputs.end() ? nullptr : &*found;
    }
    std::string Text() const
    {
        std::string text = TestTools::RandomObjects::kStart;
        // The last input's x is 5 for vertex 0 and 14 for vertex 1, so conditions on r9.x can
        // differ between vertices.
        text += "MoveInt r9.x = v" + std::to_string(inputs.back().reg) + ".x\n";
        // Statements may return early or skip a write, so outputs get a value first; otherwise
        // there would be nothing definite to compare. The position is left out where the state
        // computes it from the input.
        for (const Output& output : outputs)
            if (output.usage != Usage::Position || !state.transformsPosition)
                text += "Move o" + std::to_string(output.reg) + " = " +
                        (output.IsInteger() ? "3" : "(0.5, 0.25, 2.0, -1.0)") + "\n";
        return text + TestTools::RandomObjects::Whole(TestTools::ToText(statements));
    }
};

// The base class builds the statements and calls the overrides below for reads of inputs, writes
// of outputs and early returns. These look into program_, so its inputs, outputs, state and ranges
// have to be complete before Block runs.
class Generator : private TestTools::RandomObjects
{
public:
    using RandomObjects::RandomObjects;

    Program Make()
    {
        program_ = {};
        program_.vertices = TestTools::PresentIn(Below(28));
        // The state comes after the inputs as it copies their formats, and the ranges come after
        // both lists because they hold register numbers.
        ChooseInputs();
        ChooseOutputs();
        ChooseState();
        if (Chance(3))
            program_.indexedInputs = RangeOf(program_.inputs, [&](const Input& input) {
                const bool isWhole = input.format == Format::None || input.channels == 15;
                // The last input is ruled out before the element behind it is looked at, which
                // would lie outside the vector. An input that shares its register with the next
                // one, an ID, can't be indexed.
                return isWhole && !input.IsInteger() && &input != &program_.inputs.back() &&
                       (&input)[1].reg != input.reg;
            });
        if (Chance(3))
            program_.indexedOutputs = RangeOf(program_.outputs, [&](const Output& output) {
                return !output.IsInteger() && output.usage != Usage::Position;
            });
        ChooseFunctions();
        program_.statements = Block();
        // What nobody reads doesn't arrive.
        for (size_t i = 0; i + 1 < program_.inputs.size() && program_.inputs.size() > 16; ++i) {
            // With more than 16 inputs, each but the last is read once at the very start, before
            // anything can return. The last one needs no such statement as Text reads it in its
            // first line.
            const Input& input = program_.inputs[i];
            program_.statements.insert(program_.statements.begin(),
                                       {(input.IsInteger() ? "AddInt r3 = r3, v" : "AddFloat r0 = r0, v") +
                                        std::to_string(input.reg) + Swizzle(input.channels)});
        }
        // Works on the finished statements, and gives the size of the array that Declare needs.
        program_.elements = AddFunctions(program_.statements);
        program_.hasFewRegisters = Chance(4);
        return program_;
    }

private:
    // Register numbers never fall from one input to the next. RangeOf, PutDriverConstants and Put
    // depend on this order.
    void ChooseInputs()
    {
        uint32_t reg = Below(2);
        program_.inputs.push_back({reg, Usage::Position, 15});
        constexpr Usage kUsages[] = {Usage::None, Usage::TextureCoordinate, Usage::Color};
        const uint32_t most = Chance(4) ? 12 : 4;
        // Threads for eight vertices fetch inputs where there are many, but don't convert any.
        const bool hasMany = Chance(6);
        // At most 24 here, which makes 28 with the position, two IDs and the last input.
        // PutDriverConstants has room for the codes of 32 registers.
        for (uint32_t count = hasMany ? 15 + Below(10) : 1 + Below(most); count > 0; --count) {
            // Below(3) / 2 is 0, 0 or 1, so some registers stay unused between others unless there
            // are many. Braces evaluate from left to right, which fixes the order of random draws;
            // with parentheses a seed could mean different programs.
            Input input = {reg += 1 + (hasMany ? 0 : Below(3) / 2), kUsages[Below(3)], 1 + Below(15)};
            // The state has formats just for its first kElements registers, and later code indexes
            // its arrays with the register of an input that has a format. An input gets either a
            // format or isFixed, never both.
            if (input.reg < InputState::kElements && !hasMany && Chance(4))
                input.format = static_cast<Format>(1 + Below(static_cast<uint32_t>(Format::UnsignedXYZ)));
            else
                input.isFixed = Chance(3);
            program_.inputs.push_back(input);
        }
        if (Chance(4))
            AddId(reg, Usage::VertexID);
        if (Chance(6))
            AddId(reg, Usage::InstanceID);
        // Gets a register of its own behind the others, with x to tell vertices apart and y as an
        // index of 0 or 1.
        program_.inputs.push_back({++reg, Usage::None, 3});
    }
    // Perhaps in a free channel of the register before it.
    void AddId(uint32_t& reg, Usage usage)
    {
        const uint32_t channel = 1u << Below(4);
        // Adds one only if the current register can't take the ID. Where it holds channels 3, an
        // ID in channel 4 joins it, and one in channel 1 moves on to the next register. A register
        // with a format is not shared.
        reg += std::ranges::any_of(program_.inputs, [&](const Input& other) {
            return other.reg == reg && (other.channels & channel || other.format != Format::None);
        });
        program_.inputs.push_back({reg, usage, channel});
    }

    void ChooseOutputs()
    {
        // Registers are given out below, after shuffling. Masks are never empty; that of the clip
        // distances is always odd, so it contains x.
        std::vector<Output> all = {
            {0, 15, Usage::Position},
            {0, 1 + Below(15), Usage::TextureCoordinate},
            {0, 15, Usage::TextureCoordinate},
            {0, 15, Usage::Color},
            {0, 1 + Below(15), Usage::BackSecondaryColor},
            {0, 1 + Below(15), Usage::None},
            {0, 1 + 2 * Below(8), Usage::ClipDistance},
            {0, 1 + Below(15), Usage::CullDistance},
            {0, 1u << Below(4), Usage::RenderTargetArrayIndex},
            {0, 1u << Below(4), Usage::ViewportArrayIndex},
            {0, 1u << Below(4), Usage::PointSize},
            {0, 15, Usage::ClipVertex},
        };
        // Shuffles so that the position can land in any place. It matters most when it comes last,
        // as only there keepsPositionInHeader takes away its row.
        for (size_t i = all.size(); i > 1; --i)
            std::swap(all[i - 1], all[Below(static_cast<uint32_t>(i))]);
        uint32_t reg = 0;
        for (Output& output : all) {
            if (output.usage != Usage::Position && !Chance(3))
                continue;
            output.reg = reg;
            // A gap makes an output's register differ from its place among those that are read,
            // which ReadChannels has to tell apart.
            reg += 1 + Chance(6);
            program_.outputs.push_back(output);
        }
    }

    void ChooseState()
    {
        // Inputs keep their formats here although the state converts none of them, so ask
        // IsConverted and not the format alone.
        if (Chance(4))
            return;
        InputState& state = program_.state;
        state.clipPlanes = Chance() ? 0 : static_cast<uint8_t>(Below(256));
        state.clampsColors = Chance(3);
        state.keepsPositionInHeader = Chance(3);
        state.addsToVertexId = Chance();
        state.transformsPosition = Chance(4);
        // A matrix for planes needs planes, and flipping needs a position on the screen; the state
        // never has one without the other.
        state.transformsForPlanes = state.clipPlanes != 0 && Chance(3);
        state.writesScreenPosition = Chance(4);
        state.flipsScreenPosition = state.writesScreenPosition && Chance();
        state.fixesInputs = Chance();
        for (const Input& input : program_.inputs)
            if (input.format != Format::None) {
                state.convertsElement[input.reg] = true;
                state.elementFormats[input.reg] = input.format;
            }
        // Otherwise readOutputs keeps its default. The channel masks are never empty and are
        // counted by place among the outputs read, not by register.
        if (Chance()) {
            state.common.readOutputs = Below(65536);
            for (uint32_t& channels : state.common.readOutputChannels)
                channels = Chance() ? 15 : 1 + Below(15);
        }
    }

    std::string ReadInput(bool isInteger) override
    {
        if (!isInteger && Chance(4))
            return "c1" + Swizzle();
        // Leaves out the last input. Where the chosen one has the other type, the result is empty
        // and names no operand.
        const Input& input = program_.inputs[Below(static_cast<uint32_t>(program_.inputs.size()) - 1)];
        return input.IsInteger() == isInteger ? "v" + std::to_string(input.reg) + Swizzle(input.channels)
                                              : "";
    }
    // r9.y chooses among two, as does the last input.
    std::string ElementOf(const char* kind, const Range& range)
    {
        // The fixed part stays one below the length of the range, since the index adds 0 or 1. For
        // registers 3 to 6 it is at most 2, and with an index of 1 this reaches 6. The range must
        // have several registers, or Below would get zero.
        const std::string index = Chance() ? "r9" : "v" + std::to_string(program_.inputs.back().reg);
        return kind + std::to_string(range.first) + "[" + index + ".y+" +
               std::to_string(Below(range.last - range.first)) + "]";
    }
    std::string Leave() override { return Chance(4) ? TestBit() + "ReturnConditional.NonZero r9.z" : ""; }
    std::string WriteOutput() override
    {
        const Output& output = program_.outputs[Below(static_cast<uint32_t>(program_.outputs.size()))];
        if (output.usage == Usage::Position && program_.state.transformsPosition)
            return "";
        // The index is set right before its use: r9.x of 5 or 14 gives 1 or 0, the same as the
        // last input's y for these vertices. Either way of indexing thus chooses the same
        // register.
        if (program_.indexedOutputs.HasSeveral() && Chance(3))
            return "And r9.y = r9.x, 1\nMove " + ElementOf("o", program_.indexedOutputs) + MaskText() +
                   " = " + Value(false);
        if (program_.indexedInputs.HasSeveral() && Chance(3))
            return "And r9.y = r9.x, 1\nMove r" + std::to_string(Below(3)) + MaskText() + " = " +
                   ElementOf("v", program_.indexedInputs) + Swizzle();
        // Writes the same register through a constant index: o5 with an offset of 2 becomes o3[2].
        // The offset is at most the register itself, so the base doesn't fall below zero.
        const uint32_t offset = Chance(4) ? Below(output.reg + 1) : 0;
        const std::string name =
            "o" + std::to_string(output.reg - offset) + (offset ? "[" + std::to_string(offset) + "]" : "");
        // Integer outputs are written as the second destination of an instruction whose first one
        // is null.
        if (output.IsInteger())
            return "MultiplyUInt null, " + name + " = " + Value(true) + ", 300";
        return "Move " + name + MaskText() + " = " + Value(false);
    }

    Program program_;
};

// --- What the client sends, and what the program sees of it.

struct Element
{
    // The first goes into the client's registers, the second into the interpreter's. Where nothing
    // is converted, fixed or moved, they are equal.
    Vec4 sent, seen;
};

// The format is tested first, which keeps the index inside the array: inputs without a format may
// have higher registers.
bool IsConverted(const Program& program, const Input& input)
{
    return input.format != Format::None && program.state.convertsElement[input.reg];
}

// Computes both sides from one number, so that what the kernel must undo is known exactly.
// isFixedByKernel comes from the compiled output; without the kernel's help an isFixed input is
// sent as a float.
Element ElementOf(const Program& program, const Input& input, uint32_t vertex, bool isFixedByKernel)
{
    Element element = {};
    uint32_t packed = 0;
    for (uint32_t c = 0; c < 4; ++c) {
        // Differs between the channels of a register and between its vertices, so mixed up ones
        // show. For v2, vertex 1 and channel 3 it is 3 + 2 + 15 = 20, and the float is 14.
        const int32_t number = static_cast<int32_t>(3 * vertex + input.reg + 5 * c);
        float& sent = element.sent[c];
        float& seen = element.seen[c];
        sent = seen = static_cast<float>(number) - 6;
        if (&input == &program.inputs.back()) {
            sent = seen = F(c == 1 ? 1 - static_cast<int32_t>(vertex) : 5 + 9 * static_cast<int32_t>(vertex));
        } else if (input.IsId()) {
            const bool isMoved = input.usage == Usage::VertexID && program.state.addsToVertexId;
            sent = F(number);
            seen = F(number + (isMoved ? static_cast<int32_t>(kFirstVertex) : 0));
        } else if (IsConverted(program, input)) {
            const Fields fields = FieldsOf(input.format);
            // Signed fields of 10 bits go from -512 to 511 and those of 2 bits from -2 to 1;
            // unsigned ones go up to 1023 and 3.
            const int32_t bits = c == 3 ? 2 : 10, lowest = -(1 << bits) / 2,
                          most = (1 << (bits - fields.isSigned)) - 1;
            int32_t field = (number * 77 + 13) & ((1 << bits) - 1);
            // Takes just zero, the highest value and, with a sign, the lowest. The mask turns -512
            // into its ten bits, 512.
            if (fields.isNormalized) // others would be rounded
                field = field % 3 == 0                       ? 0
                        : field % 3 == 1 || !fields.isSigned ? most
                                                             : lowest & (2 * most + 1);
            // Extends the sign: 600 in ten signed bits has the top bit set and becomes 600 - 1024
            // = -424. The raw field is what gets sent, so the kernel has to do the same.
            const int32_t value = fields.isSigned && field >> (bits - 1) ? field - (1 << bits) : field;
            // The lowest value lies a little beyond -1, as -512 / 511 does, and is clamped to -1.
            const float part = std::max(static_cast<float>(value) / static_cast<float>(most), -1.0f);
            if (fields.fixedChannels != 0) {
                // Sends the number times 65536 as an integer. Channels beyond the fixed ones go as
                // floats already, and seen keeps the plain float for both.
                sent = c < fields.fixedChannels ? F((number - 6) * 65536) : sent;
                continue;
            }
            seen = fields.isNormalized ? part : fields.isInteger ? F(value) : static_cast<float>(value);
            // The hardware knows no signs of two bits.
            const float third = static_cast<float>(field) / 3;
            // A signed w of -2 has the field 2 and is sent as 2 / 3, while the program must see
            // -1. Packed formats get raw fields here, but those are replaced after the loop.
            sent = !fields.isNormalized || fields.isPacked ? F(field) : c == 3 ? third : part;
            // The first channel ends up highest: x from bit 22, y from 12, z from 2, and w in the
            // lowest two.
            packed = packed << bits | static_cast<uint32_t>(field);
        } else if (input.isFixed && isFixedByKernel) {
            sent = F(number - 6);
        }
    }
    // Has to wait for the loop, as it needs both channels. What is sent stays in its order, and
    // the kernel does the swap.
    if (IsConverted(program, input) && FieldsOf(input.format).isSwapped)
        std::swap(element.seen[0], element.seen[2]);
    // One number carries all four fields. The other channels hold -1, so a kernel that reads them
    // gets wrong results.
    if (IsConverted(program, input) && FieldsOf(input.format).isPacked)
        element.sent = {F(packed), -1, -1, -1};
    return element;
}

void Declare(const Program& program, VertexClient& client)
{
    for (const Input& input : program.inputs)
        client.program->DeclareInput(input.reg, input.usage, static_cast<Mask>(input.channels));
    for (const Output& output : program.outputs) {
        // The usage of the last channel counts for all.
        const uint32_t first = output.channels & (0 - output.channels), others = output.channels ^ first;
        client.program->DeclareOutput(output.reg,
                                      others && output.reg % 3 == 1 ? Usage::ClipDistance : output.usage,
                                      output.reg, static_cast<Mask>(first));
        client.program->DeclareOutput(output.reg, output.usage, output.reg, static_cast<Mask>(others));
    }
    client.program->DeclareConstantRegister(1);
    if (const Range& range = program.indexedInputs; range.HasSeveral())
        client.program->DeclareIndexedInput(range.first, range.last);
    if (const Range& range = program.indexedOutputs; range.HasSeveral())
        client.program->DeclareIndexedOutput(range.first, range.last);
    for (const uint32_t temporary : TestTools::RandomObjects::kTemporaries)
        client.program->DeclareTemporaryRegister(temporary);
    client.program->DeclareIndexedTemporaryArray(0, program.elements);
}

// Needs the compiled output, which says where each kind of constant belongs. Kinds that the kernel
// doesn't use have no place and are skipped.
void PutDriverConstants(const Program& program, VertexClient& client)
{
    const SVertexDriverConstants& places = client.output->driverConstants;
    const auto put = [&](uint32_t place, const std::vector<Vec4>& values) {
        if (place != kNoDriverConstants)
            client.SetDriverConstants(place, values);
    };
    if (places.inputFixUps != kNoDriverConstants) {
        std::array<uint8_t, 32> codes = {};
        uint32_t place = 0, reg = ~0u;
        // One code for each register and not for each input: an ID that shares a register adds
        // none, since the register is the same as before. The start value of reg equals no
        // register, so the first one counts.
        for (const Input& input : program.inputs)
            if (std::exchange(reg, input.reg) != input.reg)
                codes[place++] = input.isFixed ? 0x44 : 0;
        std::vector<Vec4> rows(2);
        // Copies bytes into two rows of 16; the floats just carry them.
        std::memcpy(rows.data(), codes.data(), codes.size());
        client.SetDriverConstants(places.inputFixUps, rows);
    }
    // Has as many planes as the mask has bits, without gaps for those that are off.
    put(places.clipPlanes, {kPlanes, kPlanes + std::popcount(program.state.clipPlanes)});
    put(places.vertexIdOffset, {{F(kFirstVertex)}});
    put(places.positionMatrix, {kPositionMatrix.begin(), kPositionMatrix.end()});
    put(places.planeMatrix, {kPlaneMatrix.begin(), kPlaneMatrix.end()});
    put(places.viewport, {kViewport[0], kViewport[1]});
    put(places.windowHeight, {{0, kWindowHeight}});
}

// What its register holds of an input. An ID leaves the other channels as they are.
void Put(const Input& input, const Vec4& value, Vec4& into)
{
    // Other inputs fill the whole register, even channels they don't declare. An ID must therefore
    // be put after the input it shares with, or it would be overwritten; the order of
    // Program::inputs ensures this.
    for (uint32_t c = 0; c < 4; ++c)
        if (!input.IsId() || input.channels >> c & 1)
            into[c] = value[c];
}

// --- What leaves.

uint32_t ReadChannels(const Output& output, const SCompilerInputStateOpenGL& state)
{
    if (IsReadByHardware(output) || state.readOutputs == SCompilerInputStateOpenGL::kAllOutputsRead)
        return output.channels;
    // Counts the outputs read before this one. If bits 1, 2 and 4 are set, o4 has two in front of
    // it and takes the mask at place 2. The output itself must be among those read.
    const uint32_t place = std::popcount(state.readOutputs & ((1u << output.reg) - 1));
    return output.channels & state.readOutputChannels[place];
}

void ExpectRow(const Vec4& row, const Vec4& wanted, uint32_t channels, const std::string& name)
{
    // Comparing floats first lets zeros of either sign pass. Integers whose bits form a NaN differ
    // even from themselves, so the check of bits behind it decides about them.
    for (uint32_t c = 0; c < 4; ++c)
        if (channels >> c & 1 && row[c] != wanted[c]) { // some are integers
            EXPECT_EQ(U(row[c]), U(wanted[c])) << name << ", channel " << c;
        }
}

// Where the position appears in the window.
void ExpectOnScreen(const Vec4& row, const Vec4& position, bool isFlipped)
{
    // Divides by w, then scales and moves. A position of (1, 0.5, 0, 2) gives 60 and 70, or 930
    // for y when flipped. With w of zero there is nothing to compare.
    const float x = position[0] / position[3] * kViewport[0][0] + kViewport[1][0];
    const float y = position[1] / position[3] * kViewport[0][1] + kViewport[1][1];
    const float wanted[] = {x, isFlipped ? kWindowHeight - y : y};
    for (uint32_t c = 0; c < 2 && position[3] != 0; ++c)
        EXPECT_NEAR(row[c], wanted[c], 1e-5 * (std::fabs(wanted[c]) + kWindowHeight)) << "on the screen";
}

// `values` are those of the program's outputs.
void ExpectVertex(const Program& program, const VertexClient& client, std::map<uint32_t, Vec4> values,
                  const Vec4& input, const std::vector<Vec4>& rows)
{
    // The values are a copy, which is changed here into what the state makes of them before header
    // and rows are compared.
    const InputState& state = program.state;
    Vec4& position = values[program.Find(Usage::Position)->reg];
    if (state.transformsPosition)
        position = Transformed(input, kPositionMatrix);
    for (const Output& output : program.outputs)
        if (IsColor(output) && state.clampsColors)
            for (float& value : values[output.reg])
                value = std::clamp(value, 0.0f, 1.0f);

    // The matrix for planes applies to the input as the program sees it, not to the position that
    // was transformed already.
    const std::array<Vec4, 4> header = TestTools::HeaderOf(
        program.outputs, values, position,
        state.transformsForPlanes ? Transformed(input, kPlaneMatrix) : position, state.clipPlanes);
    // Distances add two rows to the header, so they decide where the outputs begin. A wrong count
    // here would move the comparison of each row after it.
    const bool hasDistances =
        state.clipPlanes != 0 || program.Find(Usage::ClipDistance) || program.Find(Usage::CullDistance);
    EXPECT_TRUE(state.clipPlanes == 0 || client.output->core->cullDistances == 0);
    size_t next = 0, distances = 2;
    ASSERT_GE(rows.size(), hasDistances ? 4u : 2u);
    for (; next < (hasDistances ? 4 : 2); ++next)
        ExpectRow(rows[next], header[next], 15, "header " + std::to_string(next));

    // Keeps the order of registers, in which the rows follow the header without gaps for outputs
    // that nobody reads.
    std::vector<Output> leaving;
    std::ranges::copy_if(program.outputs, std::back_inserter(leaving), [&](const Output& output) {
        return IsReadByHardware(output) || state.common.readOutputs >> output.reg & 1;
    });
    EXPECT_EQ(client.output->core->outputCount, leaving.size() + state.writesScreenPosition);
    for (const Output& output : leaving) {
        const bool isLast = output.reg == leaving.back().reg && !state.writesScreenPosition;
        // The header has this position already and no row follows. It holds only for the very last
        // output; one for the screen behind it keeps the row in place.
        if (isLast && output.usage == Usage::Position && state.keepsPositionInHeader)
            return;
        ASSERT_LT(next, rows.size());
        // Threads for two vertices repeat the distances to the client's planes there.
        const bool isReplaced =
            state.clipPlanes != 0 && output.usage == Usage::ClipDistance && !client.IsScalar();
        // The first such output compares with header row 2, and later ones would with row 3. They
        // are compared in all channels, as the planes replace what the program wrote.
        ExpectRow(rows[next++], isReplaced ? header[std::exchange(distances, 3)] : values[output.reg],
                  isReplaced ? 15 : ReadChannels(output, state.common), output.Name());
    }
    if (state.writesScreenPosition && client.family <= RenderCoreFamily::FamB) {
        ASSERT_LT(next, rows.size());
        ExpectOnScreen(rows[next], position, state.flipsScreenPosition);
    }
}

// Gives the same text to the compiler and to the interpreter, then compares vertex by vertex.
void ExpectVertices(const Program& program, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    const auto list = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    TestTools::ParseIL(program.Text(), *list);
    VertexClient client(family);
    Declare(program, client);
    client.Write(program.Text());
    if (level == OPTIMIZER_LEVEL::Default)
        TestTools::StoreAndRead(client);
    client.hasFewRegisters = program.hasFewRegisters;
    ASSERT_TRUE(client.Compile(&program.state, level));
    PutDriverConstants(program, client);
    // Known only after compiling, and needed for both sides: the inputs sent depend on whether
    // this kernel fixes them.
    const bool isFixed = client.output->driverConstants.inputFixUps != kNoDriverConstants;
    for (const Input& input : program.inputs)
        for (uint32_t vertex = 0; vertex < 2; ++vertex)
            Put(input, ElementOf(program, input, vertex, isFixed).sent, client.inputs[input.reg][vertex]);
    client.constants[1] = kConstant;
    client.vertices = program.vertices;
    const Vertices vertices = client.Run();
    // Inputs are set for two vertices, so more are not compared even if the thread has them.
    for (uint32_t vertex = 0; vertex < std::min(program.vertices, 2u); ++vertex) {
        ILInterpreter interpreter(*list);
        interpreter.keepsSignOfZero = false;
        std::map<uint32_t, Vec4> inputs;
        for (const Input& input : program.inputs)
            Put(input, ElementOf(program, input, vertex, isFixed).seen, inputs[input.reg]);
        for (const auto& [reg, value] : inputs)
            interpreter.registers[{ILRegister::Input, reg}] = std::bit_cast<ILInterpreter::Vector>(value);
        interpreter.registers[{ILRegister::Constant, 1}] = std::bit_cast<ILInterpreter::Vector>(kConstant);
        interpreter.Run();
        // Without exact results there is nothing to compare bit by bit, so this vertex and those
        // after it are left out.
        if (interpreter.inexact)
            return;
        std::map<uint32_t, Vec4> outputs;
        for (const Output& output : program.outputs)
            outputs[output.reg] =
                std::bit_cast<Vec4>(interpreter.registers[{ILRegister::Output, output.reg}]);
        SCOPED_TRACE(testing::Message() << "vertex " << vertex);
        ExpectVertex(program, client, outputs, ElementOf(program, program.inputs[0], vertex, isFixed).seen,
                     vertices.registers[vertex]);
    }
}

std::string Describe(const Program& program)
{
    std::ostringstream text;
    for (const Input& input : program.inputs)
        text << "v" << input.reg << ": usage " << int(input.usage) << ", channels " << input.channels
             << ", format " << int(input.format) << (input.isFixed ? ", fixed" : "") << "\n";
    for (const Output& output : program.outputs)
        text << "o" << output.reg << ": usage " << int(output.usage) << ", channels " << output.channels
             << "\n";
    const InputState& state = program.state;
    // Small integers are cast, as a stream would print a byte as a character. The base goes back
    // to decimal for the counts that follow.
    text << "planes " << int(state.clipPlanes) << ", clamps " << bool(state.clampsColors)
         << ", keeps position " << bool(state.keepsPositionInHeader) << ", adds to vertex "
         << bool(state.addsToVertexId) << ", transforms " << bool(state.transformsPosition)
         << bool(state.transformsForPlanes) << ", screen " << bool(state.writesScreenPosition)
         << bool(state.flipsScreenPosition) << ", fixes " << bool(state.fixesInputs) << ", reads " << std::hex
         << state.common.readOutputs << std::dec << "\n";
    text << program.vertices << " vertices, few registers " << program.hasFewRegisters << ", indexed v"
         << program.indexedInputs.first << "-" << program.indexedInputs.last << " o"
         << program.indexedOutputs.first << "-" << program.indexedOutputs.last << "\n";
    return text.str() + program.Text();
}

// Of the smallest program that still has one.
std::string FaultOfSmallest(Program program, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    std::string fault;
    // Runs the whole comparison with the statements as they are now. The message of the last
    // failing run is kept when a later attempt passes, so that it fits a program that does fail.
    const auto fails = [&] {
        const std::string found = TestTools::FailuresOf([&] { ExpectVertices(program, family, level); });
        fault = found.empty() ? fault : found;
        return !found.empty();
    };
    if (!fails())
        return "";
    // Removes statements only; inputs, outputs and state stay as they were generated, and Describe
    // prints them with what is left.
    TestTools::Shrink(program.statements, fails);
    return Describe(program) + fault;
}

TEST(OpenGLVertexRandom, VerticesAreWhatProgramAndStateSay)
{
    TestTools::ExpectNoFaultsOnFamilies(200,
                                        [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
                                            // The generator gets nothing but the seed, so families
                                            // and levels are compared on the same program.
                                            return FaultOfSmallest(Generator(seed).Make(), family, level);
                                        });
}

} // namespace
} // namespace OXA
