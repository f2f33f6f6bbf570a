// What the hardware reads of a vertex, whatever register of Direct3D 10 and 11 it lies in: positions,
// distances to planes, and the choice of a target and a viewport. The next stage finds the registers behind
// it.
#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"
#include "frontend/geometry_thread.h"
#include "frontend/patches.h"
#include "shared/random_programs.h"

#include <algorithm>
#include <sstream>

namespace OXA::TestTools {
namespace {

using enum OperandType;

// Their order carries meaning: the code below takes every system value from kTargetIndex up for a
// whole number and the lower ones for floats, and kClipDistance + below(4) draws one of these
// four.
constexpr uint32_t kClipDistance = 2, kCullDistance = 3, kTargetIndex = 4, kViewportIndex = 5;

// One output declaration. Several may share a register as long as their masks don't overlap, which
// the constructor of Signature sees to.
struct Element
{
    // Bit 0 of the mask is x and bit 3 is w. A systemValue of 0 marks a plain output.
    uint32_t reg, mask, systemValue;
};

// A random layout of outputs that plays both sides: Declare and Write put it into a program, while
// ValueOf and HeaderFor work out on the CPU what that program must leave behind. Compare holds the
// two against each other.
struct Signature
{
    // Sorted by register, but within a register the channels come in the order drawn, so w may
    // stand before x.
    std::vector<Element> elements;
    std::map<uint32_t, uint32_t> channels; // of each register

    // The layout depends on nothing but the generator, so a seed that fails gives the same layout
    // again. Another draw put in between would change all that follow it.
    explicit Signature(std::mt19937& random)
    {
        // The count must not be 0, since it divides.
        const auto below = [&](uint32_t count) { return static_cast<uint32_t>(random() >> 4) % count; };
        // The position may fall on last + 1, a register that the loop doesn't reach, and then the
        // program writes none. With last = 3 it is drawn from 0 to 4, and 4 means no position.
        const uint32_t last = 1 + below(9), position = below(last + 2);
        // Clip and cull distances share one count, of channels and not of elements. Bits 4 and 5
        // of chosen tell whether a target and a viewport have been given out.
        uint32_t distances = 0, chosen = 0;
        for (uint32_t reg = 0; reg <= last; ++reg) {
            if (reg == position) {
                Add(reg, 15, kPosition);
                continue;
            }
            // About a fifth of the registers become gaps. The last one is kept, so channels is not
            // empty and its highest key is the end of the layout, on which Compare relies.
            if (below(5) == 0 && reg != last)
                continue;
            // Two registers of three offer all four channels, the others a random set that has at
            // least one.
            uint32_t free = below(3) ? 15 : 1 + below(15);
            // Each round gives at least one free channel to an element, so the loop ends after
            // four rounds at most.
            while (free != 0) {
                // A third of the draws are plain outputs, the rest spread evenly over the four
                // system values.
                uint32_t systemValue = below(3) == 0 ? 0 : kClipDistance + below(4),
                         mask = free & (1 + below(15));
                // The drawn channels may all be taken: free = 4 and a draw of 3 have nothing in
                // common. Without this the round would take nothing and add an element without
                // channels.
                if (mask == 0)
                    mask = free;
                const auto count = static_cast<uint32_t>(std::popcount(mask));
                // Eight distances are the limit for both kinds together, as HeaderFor has two rows
                // for them. If six are given out and this mask has three channels, 6 + 3 exceeds 8
                // and the element becomes a plain output.
                if (systemValue == kClipDistance || systemValue == kCullDistance) {
                    if (distances + count > 8)
                        systemValue = 0;
                    else
                        distances += count;
                } else if (systemValue != 0) {
                    // An index is a single number, so just the lowest channel stays: 12 (zw)
                    // becomes 4 (z). The others remain free for the next round.
                    mask &= 0 - mask;
                    // A second target or viewport becomes a plain output, though it keeps its
                    // single channel.
                    if (chosen >> systemValue & 1)
                        systemValue = 0;
                    // After such a reset this sets bit 0, which no test looks at, because they run
                    // for nonzero values alone.
                    chosen |= 1 << systemValue;
                }
                Add(reg, mask, systemValue);
                free &= ~mask;
            }
        }
    }
    // Both members change here together, so that channels stays the union of the masks in
    // elements.
    void Add(uint32_t reg, uint32_t mask, uint32_t systemValue)
    {
        elements.push_back({reg, mask, systemValue});
        channels[reg] |= mask;
    }

    // Outputs with a system value need the other opcode, and the value follows as an extra word.
    // Write has to use the same masks.
    void Declare(BytecodeProgram& code) const
    {
        for (const Element& element : elements) {
            const TokenList reg = Masked(Output, element.reg, element.mask);
            element.systemValue ? code.Add(Opcode::DclOutputSiv, {reg}, {.words = {element.systemValue}})
                                : code.Add(Opcode::DclOutput, {reg});
        }
    }
    // The targets and viewports are numbers, the others what the input gives.
    void Write(BytecodeProgram& code, const TokenList& input) const
    {
        // The sum is formed anew for each element, even if two share a register, so no element
        // depends on what another left in the temporary. Callers must declare one temporary before
        // they call this.
        for (const Element& element : elements) {
            // The same test as in ValueOf. If one of them changed alone, indices would be compared
            // with the bits of floats.
            const bool isNumber = element.systemValue >= kTargetIndex;
            code.Add(Opcode::Add, {Masked(Temp, 0), input, Immediate(Offsets(element.reg))});
            if (isNumber)
                code.Add(Opcode::FToI, {Masked(Output, element.reg, element.mask), Swizzled(Temp, 0)});
            else
                code.Add(Opcode::Mov, {Masked(Output, element.reg, element.mask), Swizzled(Temp, 0)});
        }
    }
    // Each register adds numbers of its own, so a value found in a wrong place shows where it came
    // from: o2 adds 20 to 23. Registers 3 and 5 lie far out on either side, so a target in them
    // leaves the range from 0 to 2047 that HeaderFor clamps to.
    static Vec4 Offsets(uint32_t reg)
    {
        const auto first = reg == 3 ? 5000.0f : reg == 5 ? -5000.0f : 10 * static_cast<float>(reg);
        return {first, first + 1, first + 2, first + 3};
    }

    // As the runtime knows it.
    std::vector<SD3D10SignatureElement> Elements() const
    {
        // The masks fit into a byte, as they are at most 15.
        std::vector<SD3D10SignatureElement> all;
        for (const Element& element : elements)
            all.push_back({element.systemValue, element.reg, static_cast<uint8_t>(element.mask), {}});
        return all;
    }

    using Row = std::array<uint32_t, 4>;
    // Gives the bits that the register should have after Write ran with this input. For an input
    // of {1, 2, 3, 4}, o2.y holds 2 + 21 = 23.
    Row ValueOf(uint32_t reg, const Vec4& input) const
    {
        // Channels that no element writes stay 0 here. Compare masks them out, since a program
        // leaves them undefined.
        Row row = {};
        for (const Element& element : elements)
            for (uint32_t c = 0; c < 4 && element.reg == reg; ++c)
                if (element.mask >> c & 1) {
                    const float value = input[c] + Offsets(reg)[c];
                    // Indices go through a signed integer, as FToI does it, so negative ones keep
                    // their bits: -4999 becomes 0xFFFFEC79.
                    row[c] = element.systemValue >= kTargetIndex
                                 ? static_cast<uint32_t>(static_cast<int32_t>(value))
                                 : std::bit_cast<uint32_t>(value);
                }
        return row;
    }
    // Distances take two more header rows, so this decides where the registers begin for the stage
    // that reads them.
    bool HasDistances() const
    {
        return std::ranges::any_of(elements, [](const Element& element) {
            return element.systemValue == kClipDistance || element.systemValue == kCullDistance;
        });
    }
    // Builds the rows in front of the registers: the target in y and the viewport in z of row 0,
    // the position in row 1, and the distances in rows 2 and 3 if there are any. The bits of clips
    // and culls tell which distance is of which kind.
    std::vector<Row> HeaderFor(const Vec4& input, uint32_t& clips, uint32_t& culls) const
    {
        // Whatever the program doesn't write is expected to be 0, and Compare checks all channels
        // of these rows. Without a position, row 1 must hold zeros.
        std::vector<Row> header(HasDistances() ? 4 : 2);
        // Clip and cull distances are numbered together, by register and then by channel, whatever
        // the order of their declarations. If o1.x culls and o1.yz clip, culls is 1, clips is 6,
        // and all three lie in row 2.
        uint32_t distance = 0;
        clips = culls = 0;
        // Channels come before elements in this nesting for that reason. The other way round, an
        // element drawn first with zw would be numbered before one with xy.
        for (const auto& [reg, mask] : channels)
            for (uint32_t c = 0; c < 4; ++c)
                for (const Element& element : elements) {
                    if (element.reg != reg || !(element.mask >> c & 1))
                        continue;
                    // Just the target is clamped: 5001 from o3.x is expected as 2047, and -4999
                    // from o5.x as 0. A viewport is expected as the program wrote it.
                    const uint32_t value = ValueOf(reg, input)[c];
                    if (element.systemValue == kPosition)
                        header[1][c] = value;
                    else if (element.systemValue == kTargetIndex)
                        header[0][1] =
                            static_cast<uint32_t>(std::clamp(static_cast<int32_t>(value), 0, 2047));
                    else if (element.systemValue == kViewportIndex)
                        header[0][2] = value;
                    else if (element.systemValue != 0) {
                        (element.systemValue == kClipDistance ? clips : culls) |= 1 << distance;
                        // The fifth distance has number 4 and goes to x of row 3. The limit of
                        // eight keeps this within the four rows.
                        header[2 + distance / 4][distance % 4] = value;
                        ++distance;
                    }
                }
        return header;
    }

    // The rows hold the header and then the registers without a break. If leavesOutPosition is
    // set, the first two header rows aren't among them. Faults go to the stream, and nothing
    // written there means that all agrees.
    template <class Rows>
    void Compare(const Rows& rows, const Vec4& input, const auto& record, bool leavesOutPosition,
                 std::ostream& fault) const
    {
        uint32_t clips, culls;
        const std::vector<Row> header = HeaderFor(input, clips, culls);
        if (record.clipDistances != clips || record.cullDistances != culls)
            fault << "distances " << record.clipDistances << " " << record.cullDistances << " instead of "
                  << clips << " " << culls << "\n";
        // Moves on with each call of compare, even when the mask is 0 and nothing is checked. That
        // is how gaps between registers keep the later ones in step.
        size_t at = 0;
        const auto compare = [&](const Row& wanted, uint32_t mask, const char* what, uint32_t number) {
            // Compares bits and not floats, because indices are integers and a difference in the
            // sign of zero should show as well.
            const Row is = std::bit_cast<Row>(rows.at(at++));
            for (uint32_t c = 0; c < 4; ++c)
                if ((mask >> c & 1) && is[c] != wanted[c])
                    fault << what << number << "."
                          << "xyzw"[c] << ": " << std::hex << is[c] << " instead of " << wanted[c] << std::dec
                          << "\n";
        };
        // Starting at 2 leaves just the distances to compare, or nothing if the header has two
        // rows.
        for (uint32_t i = leavesOutPosition ? 2 : 0; i < header.size(); ++i)
            compare(header[i], 15, "header ", i);
        // Registers that the program leaves out keep their places.
        for (uint32_t reg = 0; reg <= channels.rbegin()->first; ++reg)
            compare(ValueOf(reg, input), channels.contains(reg) ? channels.at(reg) : 0, "o", reg);
    }
};

// Both the check of the vertex stage itself and that of the stages behind it build their program
// here, so they speak of the same layout. Declarations must precede the first instruction that
// Write adds.
BytecodeProgram VertexProgramOf(const Signature& signature)
{
    BytecodeProgram code(ProgramType::Vertex);
    code.Add(Opcode::DclInput, {Masked(Input, 0)});
    signature.Declare(code);
    code.Add(Opcode::DclTemps, {}, {.words = {1}});
    signature.Write(code, Swizzled(Input, 0));
    code.Add(Opcode::Ret);
    return code;
}

// Like the other functions of this kind, it gives an empty string if all is well and a description
// otherwise.
std::string FaultOfVertices(RenderCoreFamily family, const Signature& signature)
{
    BytecodeProgram code = VertexProgramOf(signature);
    Direct3DClient client(family);
    // Two vertices with different inputs, so that a mix-up between them would show.
    client.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
    if (!client.CompileVertexShader(code.Tokens()))
        return "doesn't compile";
    const Vertices vertices = client.Run();
    std::ostringstream fault;
    for (uint32_t i = 0; i < 2; ++i)
        signature.Compare(vertices.registers[i], client.inputs[0][i], client.Record(), false, fault);
    return fault.str();
}

// The outputs are the same as for vertices, but the input is the place in the domain, which has
// two numbers. They are repeated as xyxy to fill the four that Write expects.
std::string FaultOfDomain(RenderCoreFamily family, const Signature& signature)
{
    BytecodeProgram code(ProgramType::Domain);
    code.Add(Opcode::DclInputControlPointCount, {}, {1 << 11}).Add(Opcode::DclTessDomain, {}, {3 << 11});
    code.Add(Opcode::DclInput, {MakeOperand(InputDomainPoint, Mask(0b0011))});
    signature.Declare(code);
    code.Add(Opcode::DclTemps, {}, {.words = {1}});
    signature.Write(code, MakeOperand(InputDomainPoint, Swizzle(SShaderSwizzle::Of(0, 1, 0, 1))));
    code.Add(Opcode::Ret);
    Direct3DClient client(family);
    SCompilerOutputCommon* output = nullptr;
    const std::vector<SD3D10SignatureElement> elements = signature.Elements();
    // The signature of the outputs stands second in the set. The test of the next stage puts the
    // same elements first, as inputs.
    const SD3D10SignatureSet signatures = {{}, SignatureOf(elements), {}};
    if (!client.functions.compileDomainShader(client.compiler, code.Tokens(), &signatures, nullptr,
                                              OPTIMIZER_LEVEL::Default, &output))
        return "doesn't compile";
    // This refers into the output, so all reading must be over before deleteDomainOutput below.
    const auto& record = *reinterpret_cast<const SCompilerOutputDomainShader_FamA*>(output);
    std::vector<Vec4> places;
    // The points differ in both coordinates: number 2 lies at (6, 42) and is compared with an
    // input of {6, 42, 6, 42}.
    for (uint32_t i = 0; i < 8; ++i)
        places.push_back({static_cast<float>(3 * i), static_cast<float>(i + 40)});
    std::ostringstream fault;
    SharedUnits units;
    const std::vector<Rows> vertices =
        RunDomain(record, family, Rows(8), places, units, RowsOf(client.GatheredConstants(*output)));
    for (uint32_t i = 0; i < vertices.size(); ++i)
        signature.Compare(vertices[i], {places[i][0], places[i][1], places[i][0], places[i][1]}, record,
                          false, fault);
    client.functions.deleteDomainOutput(&output);
    return fault.str();
}

// Emits three vertices, each made from the input vertex of the same number, so headers must not
// only be right but belong to the right vertex.
std::string FaultOfGeometry(RenderCoreFamily family, const Signature& signature)
{
    BytecodeProgram code(ProgramType::Geometry);
    code.Add(Opcode::DclInput, {MakeOperand(Input, Mask(15), {3u, 0u})});
    code.Add(Opcode::DclGsInputPrimitive, {}, {.controls = 3 << 11});
    code.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = 5 << 11});
    signature.Declare(code);
    code.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {3}});
    code.Add(Opcode::DclTemps, {}, {.words = {1}});
    // Write runs once for each vertex, because outputs have to be written again before each Emit.
    for (uint32_t i = 0; i < 3; ++i) {
        signature.Write(code, MakeOperand(Input, Swizzle(), {i, 0u}));
        code.Add(Opcode::Emit);
    }
    code.Add(Opcode::Ret);
    Direct3DClient client(family);
    SCompilerOutputCommon* output = nullptr;
    const std::vector<SD3D10SignatureElement> elements = signature.Elements();
    const SD3D10SignatureSet signatures = {{}, SignatureOf(elements), {}};
    if (!client.functions.compileGeometryShader(client.compiler, code.Tokens(), &signatures, nullptr,
                                                OPTIMIZER_LEVEL::Default, &output))
        return "doesn't compile";
    const auto& record = *reinterpret_cast<const SCompilerOutputGeometryShader_FamA*>(output);
    std::ostringstream fault;
    // A record may have a first program with a prefix of its own. The second round takes that one,
    // and is skipped if the thread can't start there or the prefix is empty.
    for (const bool runsFirst : {false, true}) {
        // A new thread for each round, so that the second finds nothing that the first has left.
        GeometryThread thread(family, record, 3);
        if (runsFirst && (thread.IsLater() || record.prefixBytes == 0))
            continue;
        thread.runsFirstProgram = runsFirst;
        thread.constants = RowsOf(client.GatheredConstants(*output));
        const std::vector<Emitted> objects = thread.Run();
        for (uint32_t i = 0; i < objects.size(); ++i)
            for (uint32_t k = 0; k < objects[i].size(); ++k) {
                // Header and outputs come apart from the thread, but Compare counts rows through
                // both, so they are joined.
                std::vector<Vec4> rows = objects[i][k].header;
                rows.insert(rows.end(), objects[i][k].outputs.begin(), objects[i][k].outputs.end());
                signature.Compare(rows, thread.Input(0, k, i), record, runsFirst, fault);
            }
        // The loops above go over what was emitted, so missing vertices would pass unnoticed
        // without this count.
        if (objects[0].size() != 3)
            fault << objects[0].size() << " vertices\n";
    }
    client.functions.deleteGeometryOutput(&output);
    return fault.str();
}

// --- The next stage

// Of the vertices, by register: some of them, and some of their channels.
struct Reads
{
    uint32_t points; // of a primitive or patch
    std::vector<Element> elements;

    // Picks what the next stage reads from what the vertex shader writes, so that no undefined
    // channel is compared. The list may end up empty.
    Reads(const Signature& signature, std::mt19937& random)
    {
        const auto below = [&](uint32_t count) { return static_cast<uint32_t>(random() >> 4) % count; };
        // Two of three have up to 4 points, the rest up to 32, so that small and large primitives
        // both occur.
        points = below(3) ? 1 + below(4) : 1 + below(32);
        // The mask can become empty, as when the element has w alone (8) and the draw is 7, and
        // then the element is left out. So is a third of the others.
        for (const Element& element : signature.elements)
            if (const uint32_t mask = element.mask & (below(2) ? 15 : 1 + below(15)); mask && below(3))
                elements.push_back({element.reg, mask, element.systemValue});
        // After this the place in the list says nothing about the register, and output i of the
        // next stage may come from any of them.
        std::ranges::shuffle(elements, random);
    }
    // Positions and distances may keep their meaning.
    void Declare(BytecodeProgram& code, OperandType type, bool forOutputs = false) const
    {
        // Targets and viewports are declared as plain inputs here, and so is whatever has no
        // system value.
        const auto declare = [&](const Element& element, const TokenList& reg, Opcode plain, Opcode named) {
            element.systemValue != 0 && element.systemValue < kTargetIndex
                ? code.Add(named, {reg}, {.words = {element.systemValue}})
                : code.Add(plain, {reg});
        };
        for (const Element& element : elements)
            declare(element, MakeOperand(type, Mask(element.mask), {points, element.reg}), Opcode::DclInput,
                    Opcode::DclInputSiv);
        // Output i takes the channels of read i but is declared whole. With forOutputs it also
        // keeps the system value, otherwise an Element of zeros makes it plain.
        for (uint32_t i = 0; i < elements.size(); ++i)
            declare(forOutputs ? elements[i] : Element{}, Masked(Output, i), Opcode::DclOutput,
                    Opcode::DclOutputSiv);
    }
    // The caller says through rowOf where the value of read i lies, so geometry and hull shaders
    // share this in spite of their different layouts.
    void Compare(const Signature& signature, const Vec4& input, const auto& rowOf, const std::string& where,
                 std::ostream& fault) const
    {
        for (uint32_t i = 0; i < elements.size(); ++i) {
            const auto is = std::bit_cast<Signature::Row>(rowOf(i)),
                       wanted = signature.ValueOf(elements[i].reg, input);
            for (uint32_t c = 0; c < 4; ++c)
                if (elements[i].mask >> c & 1 && is[c] != wanted[c])
                    fault << where << ", o" << elements[i].reg << "."
                          << "xyzw"[c] << ": " << std::hex << is[c] << " instead of " << wanted[c] << std::dec
                          << "\n";
        }
    }
};

// The test runs the vertex shader for two of them at a time, so this must be even.
constexpr uint32_t kDifferent = 8; // vertices
// Numbers wrap around like those of the stored vertices: 9 means vertex 1 and gives {11, 12, 13,
// 14}.
Vec4 VertexInput(uint32_t number)
{
    const auto first = static_cast<float>(10 * (number % kDifferent));
    return {first + 1, first + 2, first + 3, first + 4};
}

// A geometry shader copies what it reads of each vertex of its primitive and emits it as a point,
// so each value read can be compared with what the vertex shader wrote.
std::string FaultOfPrimitives(Direct3DClient& client, const Signature& signature, const Reads& reads,
                              const SD3D10SignatureSet& signatures,
                              const std::vector<std::vector<Vec4>>& vertices, OPTIMIZER_LEVEL level)
{
    // A primitive of n points is declared as kPatch + n, so one of 3 points is number 10.
    constexpr uint32_t kPatch = 7, kPoints = 1;
    BytecodeProgram code(ProgramType::Geometry);
    code.Add(Opcode::DclGsInputPrimitive, {}, {.controls = (kPatch + reads.points) << 11});
    code.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = kPoints << 11});
    reads.Declare(code, Input);
    code.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {reads.points}});
    for (uint32_t point = 0; point < reads.points; ++point) {
        for (uint32_t i = 0; i < reads.elements.size(); ++i)
            code.Add(Opcode::Mov, {Masked(Output, i, reads.elements[i].mask),
                                   MakeOperand(Input, Swizzle(), {point, reads.elements[i].reg})});
        code.Add(Opcode::Emit);
    }
    code.Add(Opcode::Ret);
    SCompilerOutputCommon* output = nullptr;
    if (!client.functions.compileGeometryShader(client.compiler, code.Tokens(), &signatures, nullptr, level,
                                                &output))
        return "doesn't compile";
    std::ostringstream fault;
    const auto& record = *reinterpret_cast<const SCompilerOutputGeometryShader_FamA*>(output);
    GeometryThread thread(client.family, record, reads.points);
    thread.constants = RowsOf(client.GatheredConstants(*output));
    // Counts rows, while inputReadOffset counts pairs of them. An offset of 1 gives 2 rows, and 4
    // if distances add a pair.
    thread.headerRows = 2 * (record.inputReadOffset + signature.HasDistances());
    // Objects start three vertices apart whatever their size, so larger primitives overlap. Point
    // 2 of object 1 is vertex 5.
    const auto numberOf = [](uint32_t vertex, uint32_t object) { return vertex + 3 * object; };
    thread.vertexOf = [&](uint32_t vertex, uint32_t object) {
        return vertices[numberOf(vertex, object) % kDifferent];
    };
    const std::vector<Emitted> objects = thread.Run();
    // The calls of at throw if a vertex or an output is missing, and the test turns that into a
    // fault.
    for (uint32_t object = 0; object < objects.size(); ++object)
        for (uint32_t point = 0; point < reads.points; ++point)
            reads.Compare(
                signature, VertexInput(numberOf(point, object)),
                [&](uint32_t i) { return objects[object].at(point).outputs.at(i); },
                "vertex " + std::to_string(point) + " of " + std::to_string(object), fault);
    client.functions.deleteGeometryOutput(&output);
    return fault.str();
}

// The control points copy what they read of the input point with their own number, so both the
// place of the inputs and that of the outputs are checked.
std::string FaultOfPatch(Direct3DClient& client, const Signature& signature, const Reads& reads,
                         const SD3D10SignatureSet& signatures, const std::vector<std::vector<Vec4>>& vertices,
                         OPTIMIZER_LEVEL level)
{
    BytecodeProgram code(ProgramType::Hull);
    code.DeclarePatches(reads.points, reads.points);
    code.Add(Opcode::HsControlPointPhase);
    code.Add(Opcode::DclInput, {MakeOperand(OutputControlPointId, 0)});
    // The copies keep the meaning of distances, because the expected headerPairs below depends on
    // clip distances among the outputs.
    reads.Declare(code, Input, true);
    const Index own = MakeOperand(OutputControlPointId, Select(0));
    for (uint32_t i = 0; i < reads.elements.size(); ++i)
        code.Add(Opcode::Mov, {Masked(Output, i, reads.elements[i].mask),
                               MakeOperand(Input, Swizzle(), {own, reads.elements[i].reg})});
    code.Add(Opcode::Ret);
    SCompilerOutputCommon* output = nullptr;
    if (!client.functions.compileHullShader(client.compiler, code.Tokens(), &signatures, nullptr, level,
                                            &output))
        return "doesn't compile";
    const auto& record = *reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output);
    const uint32_t headerRows = signature.HasDistances() ? 4 : 2;
    ControlPoints points = {.driverConstants = RowsOf(client.GatheredConstants(*output)),
                            .headerRows = headerRows};
    // Vertices were stored with their header, but ControlPoints takes the registers alone and
    // learns the number of header rows separately. Larger patches use the eight vertices again.
    for (uint32_t point = 0; point < reads.points; ++point)
        points.inputs.emplace_back(vertices[point % kDifferent].begin() + headerRows,
                                   vertices[point % kDifferent].end());
    SharedUnits units;
    client.PutConstantBuffers(*output, units);
    const Rows patch = RunHull(record, client.family, points, units)[0];
    std::ostringstream fault;
    // Only the record of FamD has a dispatchMode, so the family must be tested before the cast.
    const bool sharesThread = client.family == RenderCoreFamily::FamD &&
                              static_cast<const SCompilerOutputHullShader_FamD&>(record).dispatchMode != 0;
    const bool clips =
        std::ranges::find(reads.elements, kClipDistance, &Element::systemValue) != reads.elements.end();
    // Two pairs of rows are expected just where threads work on several points or patches and clip
    // distances are written, and one pair in all other cases.
    if (record.headerPairs != (sharesThread && clips ? 2 : 1))
        fault << "the record tells of " << record.headerPairs << " pairs in front\n";
    // The outputs of a point fill whole pairs of rows: three reads take four. Behind the two rows
    // in front, read 1 of point 2 then lies in row 2 + 4 * 2 + 1 = 11.
    const auto rows = static_cast<uint32_t>(reads.elements.size() + 1) / 2 * 2;
    for (uint32_t point = 0; point < reads.points; ++point)
        reads.Compare(
            signature, VertexInput(point), [&](uint32_t i) { return patch.at(2 + rows * point + i); },
            "point " + std::to_string(point), fault);
    client.functions.deleteHullOutput(&output);
    return fault.str();
}

// Put in front of a fault, so that the layout can be understood without running the seed again.
// Masks are printed as decimal numbers.
std::string TextOf(const Signature& signature)
{
    std::ostringstream text;
    for (const Element& element : signature.elements)
        text << "o" << element.reg << " " << element.mask << " is " << element.systemValue << "\n";
    return text.str();
}

TEST(Direct3DHeaders, LieInFrontOfWhatTheNextStageReads)
{
    ExpectNoFaultsOnFamilies(60, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
        // The signature must be drawn before the reads, which choose among its elements with the
        // same generator.
        std::mt19937 random(seed);
        const Signature signature(random);
        const Reads reads(signature, random);
        const std::vector<SD3D10SignatureElement> elements = signature.Elements();
        // What the vertex shader puts out is what the next stage takes in, so the elements stand
        // in the first place here.
        const SD3D10SignatureSet signatures = {SignatureOf(elements), {}, {}};
        Direct3DClient client(family);
        if (!client.CompileVertexShader(VertexProgramOf(signature).Tokens(), level))
            return std::string("doesn't compile");
        std::vector<std::vector<Vec4>> vertices;
        // Each run yields two vertices, which are appended in order, so that vertices[n] belongs
        // to VertexInput(n).
        for (uint32_t i = 0; i < kDifferent; i += 2) {
            client.inputs[0] = {VertexInput(i), VertexInput(i + 1)};
            const Vertices both = client.Run();
            vertices.insert(vertices.end(), both.registers, both.registers + 2);
        }
        // Both functions take the same arguments, so one type of pointer serves for both.
        constexpr std::pair<const char*, decltype(&FaultOfPatch)> kStages[] = {
            {"geometry", FaultOfPrimitives}, {"hull", FaultOfPatch}};
        for (const auto& [name, faultOf] : kStages) {
            std::string fault;
            // An exception from the simulated thread counts as a fault too, and is reported with
            // the layout that led to it.
            try {
                // A stage that reads nothing would have nothing to compare.
                fault = reads.elements.empty()
                            ? ""
                            : faultOf(client, signature, reads, signatures, vertices, level);
            } catch (const std::exception& error) {
                fault = error.what();
            }
            // The text is cut, since a wrong offset makes nearly each channel of up to 32 points
            // differ.
            if (!fault.empty())
                return TextOf(signature) + name + " with " + std::to_string(reads.points) +
                       " points: " + fault.substr(0, 1500);
        }
        return std::string();
    });
}

TEST(Direct3DHeaders, HaveWhatTheHardwareReads)
{
    // The return type is written out, because the branches return both a string and a literal.
    ExpectNoFaults(60, [](uint32_t seed) -> std::string {
        std::mt19937 random(seed);
        // Drawn once for each seed, so all families and stages have to agree on one layout.
        const Signature signature(random);
        for (const RenderCoreFamily family : kFamilies) {
            constexpr std::pair<const char*, std::string (*)(RenderCoreFamily, const Signature&)> kStages[] =
                {{"vertex", FaultOfVertices}, {"domain", FaultOfDomain}, {"geometry", FaultOfGeometry}};
            for (const auto& [name, faultOf] : kStages) {
                // The first fault ends the seed, and the message names the stage and the family
                // beside the layout.
                std::string fault;
                try {
                    fault = faultOf(family, signature);
                } catch (const std::exception& error) {
                    fault = error.what();
                }
                if (!fault.empty())
                    return TextOf(signature) + name + " of " + std::to_string(static_cast<int>(family)) +
                           ": " + fault;
            }
        }
        return "";
    });
}

} // namespace
} // namespace OXA::TestTools
