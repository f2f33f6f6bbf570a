/*
 * Translates small vertex programs and, in most tests, runs the IR and looks at the vertices that
 * the thread sends. A test declares inputs and outputs, sets the client's state, translates, fills
 * the payload registers and then compares registers for the two vertices that one thread handles.
 * In the results the first index is the vertex and the second the register, with a header of two
 * or four registers before the outputs. Further tests read the IR itself, for lifetimes, reads of
 * unwritten registers and the declared payload.
 */
#include "translate/vertex_translation.h"

#include "shared/compile_host.h"
#include "shared/ir_program_text.h"
#include "shared/platform.h"

#include <gmock/gmock.h>

#include <cmath>
#include <set>

namespace OXA {
namespace {

using testing::ElementsAre;
using testing::FloatEq;
using testing::FloatNear;
using testing::IsEmpty;
using TestTools::kFamilies;
using TestTools::Lines;
using TestTools::Vec4;
using TestTools::VertexTranslation;
using TestTools::Vertices;
using enum ILRegister;
using Client = COMPILER_CLIENT_TYPE;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// The eight values all differ, so channels or vertices that change places show up in a comparison.
constexpr Vec4 kFirst = {1, -2, 3, 4};
constexpr Vec4 kSecond = {-5, 6, 7, 8};

// Hands on a position, and adds a constant to it for a texture coordinate.
TEST(VertexTranslator, SurroundsTheProgram)
{
    VertexTranslation vertex(RenderCoreFamily::FamA, Client::OpenGL);
    vertex.program->DeclareInput(0, Usage::Position, Mask::XYZW);
    vertex.program->DeclareOutput(0, Usage::Position, Mask::XYZW);
    vertex.program->DeclareOutput(1, Usage::TextureCoordinate, Mask::XYZW);
    vertex.program->constantRegisters->Declare(0);
    vertex.Add(ILOpcode::Move, {Output, 0}, {{Input, 0}});
    vertex.Add(ILOpcode::AddFloat, {Output, 1}, {{Input, 0}, {Constant, 0}});

    ASSERT_EQ(vertex.Translate(), ErrorCode::Success);
    // The program's own two instructions become the seven lines from the first RegisterMove to the
    // write of o1. Before them o1 gets its default; after them the header is built, with h0
    // cleared and the position copied to h1, and one message sends header and outputs.
    EXPECT_THAT(vertex.Text(), ElementsAre("Vec4LoadPackedImmediate(8) o1:f32 = 0x30000000", //
                                           "RegisterMove(8) t6 = v0",                        //
                                           "RegisterMove(8) t7 = t6",                        //
                                           "RegisterMove(8) o0 = t7",                        //
                                           "RegisterMove(8) t6 = v0",                        //
                                           "BroadcastQuad(8) t9 = c0[0..3]",                 //
                                           "Vec4Add(8) t7:f32 = t6, t9",                     //
                                           "RegisterMove(8) o1 = t7",                        //
                                           "FieldWriteImmediate(8) r0 = r0 {no-mask}",       //
                                           "Vec4Move(8) h0 = 0x0",                           //
                                           "RegisterMove(8) h1 = o0",                        //
                                           "Vec4StageWrite(8) t12..16 = r0, h0, h1, o0, o1"));

    vertex.SetInput(0, kFirst, kSecond);
    // BroadcastQuad repeats the first four channels for both vertices, so the second half of the
    // constant register can stay zero. The second vertex still gets -5 + 10 = 5 in x and 6 + 20 =
    // 26 in y.
    vertex.SetRegister(vertex.context->constants(0), {10, 20, 30, 40}, {});
    const Vertices vertices = vertex.Run();
    EXPECT_THAT(vertices.registers[0], ElementsAre(Vec4{}, kFirst, kFirst, Vec4{11, 18, 33, 44}));
    EXPECT_THAT(vertices.registers[1], ElementsAre(Vec4{}, kSecond, kSecond, Vec4{5, 26, 37, 48}));
}

// Some chips read the thread's header when the thread ends.
TEST(VertexTranslator, HeaderStaysAliveToTheProgramsEnd)
{
    VertexTranslation vertex;
    vertex.machine.hardware.workarounds.Set(Workaround::KeepsHeaderToThreadEnd);
    vertex.program->DeclareInput(0, Usage::Position, Mask::XYZW);
    vertex.program->DeclareOutput(0, Usage::Position, Mask::XYZW);
    vertex.Add(ILOpcode::Move, {Output, 0}, {{Input, 0}});
    ASSERT_EQ(vertex.Translate(), ErrorCode::Success);
    TestTools::CompileHost host;
    // The program is built from the function lists of a host, so main is marked as reachable and
    // put into such a list by hand.
    vertex.main->Calls().reachable = true;
    host.lists[ILFunctionKind::Forwarder] = CShaderILFunctionList::Create();
    ASSERT_TRUE(Ok(host.lists[ILFunctionKind::Forwarder]->AddFunction(vertex.main)));
    const auto program = CIRProgram::Create(host, *vertex.translator, *vertex.context);
    ASSERT_TRUE(program);
    // KeepAlive reads r0 behind the last message. Without that read the life of r0 would end at
    // the message, and its register could be given to another value. This text has plain register
    // numbers, not the names that Text gives.
    EXPECT_THAT(TestTools::ToText(*program->functions[0]->flowGraph),
                testing::EndsWith("Vec4StageWrite(8) r8..11 = r0, r6, r7, r5\n  KeepAlive(8) = r0\n"));
}

// Else every value that a long program computes in parts would be alive from its start.
TEST(VertexTranslator, ProgramsReadNothingThatTheyHaveNotWritten)
{
    for (const ILOpcode opcode : {ILOpcode::LoadRaw, ILOpcode::DivideDouble}) {
        SCOPED_TRACE(static_cast<uint32_t>(opcode));
        VertexTranslation vertex(RenderCoreFamily::FamC, Client::OpenGL);
        vertex.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        vertex.program->DeclareOutput(0, Usage::Position, Mask::XYZW);
        vertex.program->DeclareUAV(0, SResourceProperties::Raw());
        vertex.Add(ILOpcode::Move, {Output, 0}, {{Input, 0}});
        // The operation comes twice and writes only x and y. A partial write that is taken as a
        // change to an older value would count as a read of its register, and that is what must
        // not happen to a register without a value.
        for (uint32_t i = 0; i < 2; ++i)
            vertex.Add(opcode, {Output, 0, SShaderWriteMask::XY},
                       {{Input, 0}, {opcode == ILOpcode::LoadRaw ? UAV : Input, 0}});
        ASSERT_EQ(vertex.Translate(), ErrorCode::Success);

        std::set<uint32_t> written;
        std::vector<uint32_t> unknown;
        // Declarations go first, because they are what writes the payload registers.
        for (const auto* instructions : {&vertex.declarations, &vertex.block->instructions})
            for (const CIRInstruction& ir : *instructions) {
                // Sources are checked before the destinations of the same instruction are noted,
                // so an instruction that reads its own result register is caught unless something
                // earlier has written it. Any earlier write is enough, even one of a few channels.
                for (const SIRSource& source : ir.AllSources())
                    if (source.IsRegister() && !written.contains(source.reg))
                        unknown.push_back(source.reg);
                for (const SIRDestination& destination : ir.AllDestinations())
                    written.insert(destination.reg);
            }
        EXPECT_THAT(unknown, IsEmpty()) << testing::PrintToString(vertex.Text());
    }
}

// --- What leaves

struct PlacedOutput
{
    uint32_t reg;
    Usage usage;
    Mask channels;
};

// Every output register gets the input of the same number.
void HandOn(VertexTranslation& vertex, const std::vector<PlacedOutput>& outputs)
{
    for (const PlacedOutput& output : outputs) {
        // A register may be placed several times with different usages, as register 2 in the
        // header test; the input and the move are added the first time only. An input that a test
        // has declared beforehand gets no move either, so such a declaration has to follow this
        // call.
        if (!vertex.program->inputs->IsDeclared(output.reg)) {
            vertex.program->DeclareInput(output.reg, Usage::None, Mask::XYZW);
            vertex.Add(ILOpcode::Move, {Output, output.reg}, {{Input, output.reg}});
        }
        vertex.program->DeclareOutput(output.reg, output.usage, output.channels);
    }
}

TEST(VertexTranslator, HeaderHoldsWhatTheHardwareReads)
{
    for (RenderCoreFamily family : kFamilies) {
        SCOPED_TRACE(static_cast<uint32_t>(family));
        VertexTranslation vertex(family);
        // Register 2 carries three values in separate channels: point size in y, layer in z and
        // viewport in w. Clip and cull distances come from two registers and must meet in one
        // register of the header.
        HandOn(vertex, {{1, Usage::Position, Mask::XYZW},
                        {2, Usage::PointSize, Mask::Y},
                        {2, Usage::RenderTargetArrayIndex, Mask::Z},
                        {2, Usage::ViewportArrayIndex, Mask::W},
                        {4, Usage::ClipDistance, Mask::X | Mask::Y},
                        {5, Usage::CullDistance, Mask::Z},
                        {6, Usage::Color, Mask::XYZW}});
        ASSERT_EQ(vertex.Translate(), ErrorCode::Success);
        // The layer and the viewport are integers, so their bits are put into floats. The layers
        // 5000 and -1 lie outside the range on either side and come out as 2047 and 0.
        const Vec4 selections[] = {{0, 2.5, std::bit_cast<float>(5000), std::bit_cast<float>(3)},
                                   {0, 0.5, std::bit_cast<float>(-1), std::bit_cast<float>(7)}};
        vertex.SetInput(1, kFirst, kSecond);
        vertex.SetInput(2, selections[0], selections[1]);
        vertex.SetInput(4, {0.1, 0.2, 0, 0}, {0.3, 0.4, 0, 0});
        // Only z is declared as a cull distance. The nines around it must not reach the header,
        // where 0.5 follows the two clip distances directly: 0.1, 0.2, 0.5, 0.
        vertex.SetInput(5, {9, 9, 0.5, 9}, {9, 9, 0.6, 9});
        vertex.SetInput(6, {2, 2, 2, 2}, {3, 3, 3, 3});

        const Vertices vertices = vertex.Run();
        // The five declared registers 1, 2, 4, 5 and 6 follow the header without gaps, so output 1
        // is register 4 of the vertex and output 6 is register 8.
        ASSERT_EQ(vertices.registers[0].size(), 9u); // a header of four, and the outputs
        EXPECT_EQ(vertices.Bits(0, 0, 1), 2047u);    // only so many layers
        EXPECT_EQ(vertices.Bits(1, 0, 1), 0u);
        EXPECT_EQ(vertices.Bits(0, 0, 2), 3u);
        EXPECT_EQ(vertices.Bits(1, 0, 2), 7u);
        EXPECT_EQ(vertices.registers[0][0][3], 2.5f);
        EXPECT_EQ(vertices.registers[1][0][3], 0.5f);
        EXPECT_EQ(vertices.registers[0][1], kFirst);
        EXPECT_EQ(vertices.registers[1][1], kSecond);
        EXPECT_EQ(vertices.registers[0][2], (Vec4{0.1, 0.2, 0.5, 0}));
        EXPECT_EQ(vertices.registers[1][2], (Vec4{0.3, 0.4, 0.6, 0}));
        EXPECT_EQ(vertices.registers[0][3], Vec4{});
        EXPECT_EQ(vertices.registers[0][4], kFirst);
        EXPECT_EQ(vertices.registers[0][8], (Vec4{2, 2, 2, 2}));
    }
}

// Nothing of another thread's registers may leave in the place of what the program does not write.
TEST(VertexTranslator, OutputsThatAreNeverWrittenHaveDefaults)
{
    // The program has no instructions at all. The clip distance makes the header four registers
    // long, and its x, which is 0 by default, is what the header holds. Output 2 declares just x
    // and y but gets the full default of 0, 0, 0, 1.
    VertexTranslation vertex;
    vertex.program->DeclareOutput(0, Usage::TextureCoordinate, Mask::XYZW);
    vertex.program->DeclareOutput(1, Usage::ClipDistance, Mask::X);
    vertex.program->DeclareOutput(2, Usage::TextureCoordinate, Mask::X | Mask::Y);
    ASSERT_EQ(vertex.Translate(), ErrorCode::Success);
    const Vertices vertices = vertex.Run();
    constexpr Vec4 kDefault{0, 0, 0, 1};
    EXPECT_THAT(vertices.registers[1],
                ElementsAre(Vec4{}, Vec4{}, Vec4{}, Vec4{}, kDefault, kDefault, kDefault));
}

TEST(VertexTranslator, PositionMayStayInTheHeader)
{
    struct Case
    {
        Client client;
        bool asksForIt;
        uint32_t position;
        uint32_t registers;
    };
    // Two header registers and two outputs make four; three means that the position leaves in the
    // header alone. That happens when it is the last output, 1, and not when it is 0. Direct3D 9
    // needs no request for it, OpenGL does, and Direct3D 10 keeps the output even when asked. The
    // first element names its type so that the list has one.
    for (const Case& c : {Case{Client::Direct3D9, false, 1, 3},
                          {Client::Direct3D9, false, 0, 4},
                          {Client::Direct3D10, true, 1, 4},
                          {Client::OpenGL, false, 1, 4},
                          {Client::OpenGL, true, 1, 3},
                          {Client::OpenGL, true, 0, 4}}) {
        SCOPED_TRACE(testing::Message() << static_cast<uint32_t>(c.client) << " " << c.position);
        VertexTranslation vertex(RenderCoreFamily::FamA, c.client);
        vertex.state.keepsPositionInHeader = c.asksForIt;
        HandOn(vertex, {{0, Usage::Color, Mask::XYZW}, {1, Usage::Color, Mask::XYZW}});
        // Replaces the color usage that HandOn gave this register; the move from the input stays.
        vertex.program->DeclareOutput(c.position, Usage::Position, Mask::XYZW);
        ASSERT_EQ(vertex.Translate(), ErrorCode::Success);
        EXPECT_EQ(vertex.Run().registers[0].size(), c.registers);
    }
}

TEST(VertexTranslator, LongVerticesTakeSeveralMessages)
{
    VertexTranslation vertex;
    std::vector<PlacedOutput> outputs = {{0, Usage::Position, Mask::XYZW}};
    for (uint32_t i = 1; i < 28; ++i)
        outputs.push_back({i, Usage::Color, Mask::XYZW});
    HandOn(vertex, outputs);
    ASSERT_EQ(vertex.Translate(), ErrorCode::Success);
    for (uint32_t i = 0; i < 28; ++i)
        vertex.SetInput(i, {static_cast<float>(i), 0, 0, 0}, {});

    const Vertices vertices = vertex.Run();
    // Two header registers and 28 outputs make 30 registers, which are spread over three messages.
    EXPECT_EQ(vertices.messages, 3u);
    ASSERT_EQ(vertices.registers[0].size(), 30u);
    // Output i carries i in x, so a register that is lost, repeated or misplaced where one message
    // follows another breaks the row.
    for (uint32_t i = 0; i < 28; ++i)
        EXPECT_EQ(vertices.registers[0][2 + i][0], i);
}

// The plane distances that a client asks for stand in the header, and where the program has its own.
TEST(VertexTranslator, ClipsAtPlanesOfTheClient)
{
    enum class From
    {
        Position,
        ClipVertex,
        Transform,
    };
    for (From from : {From::Position, From::ClipVertex, From::Transform}) {
        SCOPED_TRACE(static_cast<uint32_t>(from));
        VertexTranslation vertex(RenderCoreFamily::FamA, Client::OpenGL);
        // Planes 0, 2 and 5. Their distances go to the channels of those numbers, x and z of the
        // first distance register and y of the second, and the channels between them are 0.
        vertex.state.clipPlanes = 0b100101;
        vertex.state.transformsForPlanes = from == From::Transform;
        vertex.program->hasClipOutputs = true;
        HandOn(vertex, {{0, Usage::Position, Mask::XYZW}, {1, Usage::ClipDistance, Mask::XYZW}});
        if (from == From::ClipVertex)
            HandOn(vertex, {{2, Usage::ClipVertex, Mask::XYZW}});
        // This has to follow HandOn, which would add no move for an input that is already
        // declared. It gives input 0 the usage that the client's transform looks for.
        vertex.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        ASSERT_EQ(vertex.Translate(), ErrorCode::Success);

        vertex.SetInput(0, kFirst, kSecond);
        // The position is set to zero here, so distances that were taken from it instead of the
        // clip vertex would all be 0.
        if (from == From::ClipVertex) {
            vertex.SetInput(0, {}, {});
            vertex.SetInput(2, kFirst, kSecond);
        }
        float scale = 1;
        if (from == From::Transform) {
            // Two rows of a matrix share a register. The four rows make twice the identity, so
            // each expected distance doubles.
            vertex.SetRegister(vertex.context->planePosition(0), {2, 0, 0, 0}, {0, 2, 0, 0});
            vertex.SetRegister(vertex.context->planePosition(1), {0, 0, 2, 0}, {0, 0, 0, 2});
            scale = 2;
        }
        // The payload has just the planes that are asked for, two in a register: the first is
        // plane 0, the second plane 2 and the third plane 5. For kFirst they give x = 1, y = -2
        // and z + w = 3 + 4 = 7, and for kSecond the third gives 7 + 8 = 15.
        vertex.SetRegister(vertex.context->clipPlanes(0), {1, 0, 0, 0}, {0, 1, 0, 0});
        vertex.SetRegister(vertex.context->clipPlanes(1), {0, 0, 1, 1}, {});

        const Vertices vertices = vertex.Run();
        EXPECT_EQ(vertices.registers[0][2], (Vec4{1 * scale, 0, -2 * scale, 0}));
        EXPECT_EQ(vertices.registers[0][3], (Vec4{0, 7 * scale, 0, 0}));
        EXPECT_EQ(vertices.registers[1][3], (Vec4{0, 15 * scale, 0, 0}));
        // Output 1 is the program's own clip distance. Its input is never set, so this equality
        // holds only if the client's distances replace what the program wrote.
        EXPECT_EQ(vertices.registers[0][5], vertices.registers[0][2]);
    }
}

TEST(VertexTranslator, ColorsAreClampedWhenOpenGLAsks)
{
    for (Client client : {Client::OpenGL, Client::Direct3D10}) {
        VertexTranslation vertex(RenderCoreFamily::FamA, client);
        vertex.state.clampsColors = true;
        // The texture coordinate gets the same values as the color and must keep them: clamping
        // goes by usage, and only OpenGL does it, though the state asks in both rounds.
        HandOn(vertex, {{0, Usage::BackColor, Mask::XYZW}, {1, Usage::TextureCoordinate, Mask::XYZW}});
        ASSERT_EQ(vertex.Translate(), ErrorCode::Success);
        vertex.SetInput(0, {-1, 0.5, 1, 2}, {});
        vertex.SetInput(1, {-1, 0.5, 1, 2}, {});
        const Vertices vertices = vertex.Run();
        EXPECT_EQ(vertices.registers[0][2],
                  client == Client::OpenGL ? Vec4({0, 0.5, 1, 1}) : Vec4({-1, 0.5, 1, 2}));
        EXPECT_EQ(vertices.registers[0][3], (Vec4{-1, 0.5, 1, 2}));
    }
}

// --- What the client's state makes of the inputs

TEST(VertexTranslator, ClientTransformsThePosition)
{
    VertexTranslation vertex(RenderCoreFamily::FamB, Client::OpenGL);
    // The position is transformed first, and the extra position is then derived from the
    // transformed one.
    vertex.state.transformsPosition = vertex.state.writesExtraPosition = vertex.state.flipsExtraPosition =
        true;
    vertex.program->DeclareInput(3, Usage::Position, Mask::XYZW);
    vertex.program->DeclareOutput(0, Usage::Position, Mask::XYZW);
    vertex.program->DeclareOutput(1, Usage::TextureCoordinate, Mask::XYZW);
    vertex.program->extraAttributeOutput = 1;
    ASSERT_EQ(vertex.Translate(), ErrorCode::Success);

    vertex.SetInput(3, {1, 2, 3, 4}, {5, 6, 7, 8});
    // The rows are 2x, y + w, z and w. For the first vertex that makes 2, 2 + 4 = 6, 3 and 4, and
    // for the second 10, 6 + 8 = 14, 7 and 8.
    vertex.SetRegister(vertex.context->positionTransform(0), {2, 0, 0, 0}, {0, 1, 0, 1});
    vertex.SetRegister(vertex.context->positionTransform(1), {0, 0, 1, 0}, {0, 0, 0, 1});
    // The extra position divides by w, then scales and adds an offset: x is 2 / 4 * 100 + 10 = 60,
    // and y is 6 / 4 * 200 + 20 = 320. The flip takes y from 1000, which leaves 680.
    vertex.SetRegister(vertex.context->extraPositions(0), {100, 200, 0, 0}, {10, 20, 0, 0});
    vertex.SetRegister(vertex.context->extraPositions(1), {0, 1000, 0, 0}, {});
    const Vertices vertices = vertex.Run();
    EXPECT_EQ(vertices.registers[0][1], (Vec4{2, 6, 3, 4}));
    EXPECT_EQ(vertices.registers[1][1], (Vec4{10, 14, 7, 8}));
    EXPECT_THAT(vertices.registers[0][3], ElementsAre(FloatEq(60), FloatEq(680), 0, 1));

    // The transform needs an input that is declared as a position. With this one redeclared as a
    // normal, translation has to fail rather than transform something else.
    vertex.program->DeclareInput(3, Usage::Normal, Mask::XYZW); // no position any more
    EXPECT_EQ(vertex.Translate(), ErrorCode::Failure);
}

TEST(VertexTranslator, VertexIdsCountOnFromTheFirstVertex)
{
    for (bool adds : {false, true}) {
        VertexTranslation vertex(RenderCoreFamily::FamA, Client::OpenGL);
        vertex.state.addsVertexId = adds;
        vertex.program->DeclareInput(0, Usage::InstanceID, Mask::X);
        // The instance ID and the vertex ID share a register, and the sum must touch the vertex ID
        // in z alone.
        vertex.program->DeclareInput(0, Usage::VertexID, Mask::Z);
        vertex.program->DeclareOutput(0, Usage::Color, Mask::XYZW);
        vertex.Add(ILOpcode::Move, {Output, 0}, {{Input, 0}});
        ASSERT_EQ(vertex.Translate(), ErrorCode::Success);
        const float instance = std::bit_cast<float>(4), last = std::bit_cast<float>(7);
        vertex.SetInput(0, {instance, 0, last, 0}, {instance, 0, 0, 0});
        // The first vertex is set in both rounds, so the round without the addition shows that it
        // is then ignored. One value serves both vertices: 7 becomes 107 and 0 becomes 100.
        vertex.SetRegister(vertex.context->vertexId(), {std::bit_cast<float>(100)}, {});
        const Vertices vertices = vertex.Run();
        EXPECT_EQ(vertices.Bits(0, 2, 0), 4u);
        EXPECT_EQ(vertices.Bits(0, 2, 2), adds ? 107u : 7u);
        EXPECT_EQ(vertices.Bits(1, 2, 2), adds ? 100u : 0u);
    }
}

// Puts the bits of integers into floats without converting them, because registers are set and
// read as Vec4.
Vec4 Integers(const std::array<int32_t, 4>& values)
{
    Vec4 bits;
    for (uint32_t i = 0; i < 4; ++i)
        bits[i] = std::bit_cast<float>(values[i]);
    return bits;
}

// 10, 10, 10 and 2 bits, x in the highest.
int32_t Packed(uint32_t x, uint32_t y, uint32_t z, uint32_t w)
{
    // The masks keep the low bits of negative values, so -1 becomes 1023 in a field of ten bits.
    // Packed(1, 1023, 5, 3) is 4194304 + 4190208 + 20 + 3 = 8384535.
    return static_cast<int32_t>((x & 1023) << 22 | (y & 1023) << 12 | (z & 1023) << 2 | (w & 3));
}

TEST(VertexTranslator, ConvertsAttributesOfOpenGL)
{
    constexpr uint32_t kSigned = 1, kNormalized = 2, kStays = 4, kSwapped = 8, kInteger = 16, kPacked = 32;
    struct Case
    {
        const char* name;
        uint32_t format;
        Vec4 input;
        Vec4 expected;
    };
    // Unpacked inputs arrive as the hardware reads them, without a sign. As signed ten-bit values
    // 1023 is -1 and 512 is -512, and a w of 3 in two bits is -1. A normalised w arrives as 1/3,
    // 2/3 or 1 and stands for 1, -2 or -1, where -2 is clamped to -1. Fixed point has 16 bits of
    // fraction: -0x18000 / 65536 = -1.5. Packed values are divided by the largest of their field,
    // as in 341 / 1023 = 1/3.
    const Case cases[] = {
        {"as it is", 0, kFirst, kFirst},
        {"unsigned", kInteger, Integers({1, 1023, 7, 3}), {1, 1023, 7, 3}},
        {"signed", kInteger | kSigned, Integers({1, 1023, 512, 3}), {1, -1, -512, -1}},
        {"swapped", kInteger | kSwapped, Integers({1, 2, 3, 0}), {3, 2, 1, 0}},
        {"normalised", kInteger | kNormalized, {0.5, 1, 0, 1}, {0.5, 1, 0, 1}},
        {"signed normalised, w 1", kInteger | kNormalized | kSigned, {0.5, 1, 0, 1 / 3.0f}, {0.5, 1, 0, 1}},
        {"signed normalised, w -2", kInteger | kNormalized | kSigned, {0.5, 1, 0, 2 / 3.0f}, {0.5, 1, 0, -1}},
        {"signed normalised, w -1", kInteger | kNormalized | kSigned, {0.5, 1, 0, 1}, {0.5, 1, 0, -1}},
        {"signed normalised, w 0", kInteger | kNormalized | kSigned, {0.5, 1, 0, 0}, {0.5, 1, 0, 0}},
        {"fixed point in y", kPacked | kSigned | 2 << 6, Integers({1, -0x18000, 1, 1}),
         Integers({1, std::bit_cast<int32_t>(-1.5f), 1, 1})},
        {"packed", kPacked | kInteger, Integers({Packed(1, 1023, 5, 3)}), {1, 1023, 5, 3}},
        {"packed signed",
         kPacked | kInteger | kSigned,
         Integers({Packed(1, -1, -512, -2)}),
         {1, -1, -512, -2}},
        {"packed normalised",
         kPacked | kInteger | kNormalized,
         Integers({Packed(0, 1023, 341, 1)}),
         {0, 1, 1 / 3.0f, 1 / 3.0f}},
        {"packed signed normalised",
         kPacked | kInteger | kSigned | kNormalized,
         Integers({Packed(0, 511, -512, -2)}),
         {0, 1, -1, -1}},
        {"stays an integer", kInteger | kStays | kSigned, Integers({1, 1023, 512, 3}),
         Integers({1, -1, -512, -1})},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        VertexTranslation vertex(RenderCoreFamily::FamA, Client::OpenGL);
        // The format belongs to input register 1, the one that the program moves to its output.
        vertex.state.attributes[1] = {true, {c.format}};
        vertex.program->DeclareInput(1, Usage::None, Mask::XYZW);
        vertex.program->DeclareOutput(0, Usage::Normal, Mask::XYZW);
        vertex.Add(ILOpcode::Move, {Output, 0}, {{Input, 1}});
        ASSERT_EQ(vertex.Translate(), ErrorCode::Success);
        vertex.SetInput(1, c.input, c.input);
        const Vertices vertices = vertex.Run();
        for (uint32_t i = 0; i < 4; ++i) {
            const float value = vertices.registers[1][2][i];
            // Bits are compared first because some expected values are integers in a float: the
            // bits of -1 are a NaN, which equals nothing, not even itself. The tolerance is for
            // normalised values such as 1/3.
            const bool isSame = std::bit_cast<uint32_t>(value) == std::bit_cast<uint32_t>(c.expected[i]);
            EXPECT_TRUE(isSame || std::abs(value - c.expected[i]) < 1e-6f) << i << ": " << value;
        }
    }
}

// Registers that a program indexes have places side by side, whatever numbers are missing between them.
TEST(VertexTranslator, ProgramsIndexInputsAndOutputs)
{
    VertexTranslation vertex;
    for (uint32_t input : {0, 1, 3, 7})
        vertex.program->DeclareInput(input, Usage::None, Mask::XYZW);
    for (uint32_t output : {0, 2, 5})
        vertex.program->DeclareOutput(output, Usage::TextureCoordinate, Mask::XYZW);
    vertex.program->DeclareIndexedInputs(0, 3);
    vertex.program->DeclareIndexedOutputs(2, 5);

    // Input 7 holds the indices, and they go to a temporary that both indirect operands below can
    // read.
    vertex.Add(ILOpcode::Move, {Temporary, 1}, {{Input, 7}});
    CShaderInstruction il;
    il.SetHeader(ILOpcode::Move);
    il.SetDestinationRegister(0, {Output, 2});
    // The instruction moves input 0 + x to output 2 + y, where x and y come from temporary 1 and
    // can differ between the two vertices.
    il.GetDestinationRegister(0).hasIndirect = true;
    il.SetDestinationIndirectRegister(0, {Temporary, 1, SShaderSwizzle::YYYY});
    il.SetSourceRegister(0, {Input, 0});
    il.GetSourceRegister(0).hasIndirect = true;
    il.SetSourceIndirectRegister(0, {Temporary, 1, SShaderSwizzle::XXXX});
    ASSERT_TRUE(Ok(vertex.main->GetInstructions()->AddInstruction(il)));
    ASSERT_EQ(vertex.Translate(), ErrorCode::Success);

    uint32_t place = vertex.context->allInputs(); // the payload has the inputs once, under both names
    // The four inputs lie in consecutive registers of the run, so input 3 has the third place. An
    // index of 3 must lead there and not to the fourth, where input 7 is. The second vertex has
    // negative values to tell it from the first.
    for (uint32_t input : {0, 1, 3, 7}) {
        const float value = static_cast<float>(input);
        vertex.SetInput(input, {value}, {-value});
        vertex.SetRegister(place++, {value}, {-value});
    }
    // This replaces input 7 under its own name only, which is where the direct move reads it.
    vertex.SetInput(7, Integers({3, 0}), Integers({1, 3})); // which input, and which output behind o2

    const Vertices vertices = vertex.Run();
    // Behind two header registers come outputs 0, 2 and 5. The first vertex reads input 3 and
    // writes output 2 + 0, the second reads input 1 and writes output 2 + 3 = 5. Outputs that a
    // vertex does not reach keep their defaults, so an indexed write must not disturb its
    // neighbours or the other vertex.
    EXPECT_THAT(vertices.registers[0],
                ElementsAre(Vec4{}, Vec4{}, Vec4{0, 0, 0, 1}, Vec4{3}, Vec4{0, 0, 0, 1}));
    EXPECT_THAT(vertices.registers[1],
                ElementsAre(Vec4{}, Vec4{}, Vec4{0, 0, 0, 1}, Vec4{0, 0, 0, 1}, Vec4{-1}));
}

// --- What the thread brings

TEST(VertexTranslator, DeclaresThePayloadThatItReads)
{
    using enum PayloadKind;
    struct Case
    {
        const char* name;
        void (*ask)(VertexTranslation& vertex);
        std::vector<std::pair<PayloadKind, uint32_t>> expected; // behind the header
    };
    // Clip planes come two to a register, so the three bits of 0b1011 take two. A constant brings
    // its pair: 5 declares 4 and 5. State alone declares nothing: adding to a vertex ID needs such
    // an input, and fixing inputs needs the workaround of the hardware. Inputs are declared in the
    // order of their numbers, whatever the order in the program, and the run that follows bears
    // the number of the first.
    const Case cases[] = {
        {"nothing", [](VertexTranslation&) {}, {}},
        {"three planes",
         [](VertexTranslation& v) { v.state.clipPlanes = 0b1011; },
         {{VertexClipPlanes, 0}, {VertexClipPlanes, 1}}},
        {"constants come in pairs",
         [](VertexTranslation& v) { v.program->constantRegisters->Declare(5); },
         {{VertexConstants, 4}, {VertexConstants, 5}}},
        {"no vertex ID to add to", [](VertexTranslation& v) { v.state.addsVertexId = true; }, {}},
        {"no need to fix inputs", [](VertexTranslation& v) { v.state.fixesInputs = true; }, {}},
        {"two registers for 33 inputs",
         [](VertexTranslation& v) {
             v.state.fixesInputs = true;
             v.machine.hardware.workarounds.Set(Workaround::VertexFormatFixUp);
             for (uint32_t i = 0; i < 33; ++i)
                 v.program->DeclareInput(i, Usage::None, Mask::XYZW);
         },
         {{VertexFixUp, 0}, {VertexFixUp, 1}}},
        {"inputs, and all of them as one run",
         [](VertexTranslation& v) {
             v.program->DeclareInput(4, Usage::None, Mask::X);
             v.program->DeclareInput(2, Usage::None, Mask::X);
         },
         {{VertexInput, 2}, {VertexInput, 4}, {VertexInput, 2}}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        VertexTranslation vertex;
        c.ask(vertex);
        ASSERT_EQ(vertex.Translate(), ErrorCode::Success);
        std::vector<std::pair<PayloadKind, uint32_t>> declared;
        for (const CIRInstruction& ir : vertex.declarations) {
            const auto& declaration = As<CIRPayloadDeclaration>(ir);
            declared.emplace_back(declaration.payloadKind, declaration.index);
        }
        // The header is there in every case and comes first, so the lists of the cases leave it
        // out.
        EXPECT_EQ(declared.front(), std::pair(ThreadHeader, 0u));
        declared.erase(declared.begin());
        // With 33 inputs the list goes on for long, so this case checks just the two registers for
        // the fix-up and that the inputs start right behind them.
        if (c.expected.empty() || c.expected.front().first != VertexFixUp)
            EXPECT_EQ(declared, c.expected);
        else
            EXPECT_THAT(std::vector(declared.begin(), declared.begin() + 3),
                        ElementsAre(c.expected[0], c.expected[1], std::pair(VertexInput, 0u)));
    }
}

// Where the hardware leaves integers in the place of floats, the payload says so for each input.
TEST(VertexTranslator, FixesInputsThatTheHardwareDidNotConvert)
{
    for (Client client : {Client::OpenGL, Client::Direct3D10}) {
        VertexTranslation vertex(RenderCoreFamily::FamA, client);
        // The workaround and the state are both set for either client, so the difference in the
        // results comes from the client alone.
        vertex.machine.hardware.workarounds.Set(Workaround::VertexFormatFixUp);
        vertex.state.fixesInputs = true;
        HandOn(vertex,
               {{1, Usage::Color, Mask::XYZW}, {2, Usage::Color, Mask::XYZW}, {7, Usage::Color, Mask::XYZW}});
        ASSERT_EQ(vertex.Translate(), ErrorCode::Success);
        for (uint32_t input : {1, 2, 7})
            vertex.SetInput(input, Integers({-2, -2, -2, -2}), {});
        // One register describes the three inputs, and each is treated differently: input 1 stays
        // as it is, input 2 is converted as unsigned and input 7 as signed.
        vertex.SetRegister(vertex.context->fixUps(0), Integers({0x448800}), {});
        const Vertices vertices = vertex.Run();
        const bool isFixed = client == Client::OpenGL;
        EXPECT_EQ(vertices.Bits(0, 2, 0), 0xFFFFFFFEu);
        // As an unsigned number the bits of -2 are 4294967294, and the nearest float is
        // 4294967296. With Direct3D 10 the bits pass unchanged.
        EXPECT_EQ(vertices.Bits(0, 3, 1), isFixed ? std::bit_cast<uint32_t>(4294967296.0f) : 0xFFFFFFFE);
        EXPECT_EQ(vertices.Bits(0, 4, 2), isFixed ? std::bit_cast<uint32_t>(-2.0f) : 0xFFFFFFFE);
    }
}

} // namespace
} // namespace OXA
