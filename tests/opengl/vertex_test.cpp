// Vertex shaders as OpenGL's driver meets them: from its calls to a kernel that runs, and back to nothing.
#include "frontend/vertex_client.h"
#include "shared/allocation_failure.h"
#include "shared/platform.h"

#include <malloc.h>
#include <thread>

namespace OXA {
namespace {

using testing::ElementsAre;
using testing::FloatEq;
using TestTools::kFamilies;
using TestTools::Vec4;
using TestTools::VertexClient;
using TestTools::Vertices;
using InputState = SCompilerInputStateVertexShaderOpenGL;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// Marks a place in the driver constant record that the kernel doesn't use. Zero can't do this,
// since 0 is a valid byte offset: the clip planes lie there in DriverTransformsThePosition.
constexpr uint32_t kNone = kNoDriverConstants;

// Hands on a position, and adds constants to it for a texture coordinate.
void WriteProgram(VertexClient& client)
{
    client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
    client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
    client.program->DeclareOutput(1, Usage::TextureCoordinate, 0, Mask::XYZW);
    client.program->DeclareTemporaryRegister(0);
    // The program never reads c0, but it shares a pair of registers with c1, while c5 lies in the
    // third pair. RecordPlacesTheProgramsConstants expects the gap between them, so another choice
    // of constants changes its numbers.
    for (uint32_t constant : {0, 1, 5})
        client.program->DeclareConstantRegister(constant);
    client.Write(R"(
        Move o0 = v0
        AddFloat r0 = v0, c1
        AddFloat o1 = r0, c5)");
}

// Runs the kernel that the client compiled last and checks it against WriteProgram, so a
// successful Compile has to come first. It sets the inputs and constants itself, which lets
// callers repeat it after each compilation.
void ExpectKernel(VertexClient& client)
{
    client.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
    client.constants[1] = {10, 20, 30, 40};
    client.constants[5] = {100, 200, 300, 400};
    const Vertices vertices = client.Run();
    // Rows 0 and 1 are a header: zeros, then the position. Output n follows in row 2 + n, so o0
    // repeats the position and o1 is row 3. Its x is 1 + 10 + 100 = 111 here and 5 + 10 + 100 =
    // 115 for the second vertex; a lost constant would show as a wrong digit.
    EXPECT_THAT(vertices.registers[0],
                ElementsAre(Vec4{}, Vec4{1, 2, 3, 4}, Vec4{1, 2, 3, 4}, Vec4{111, 222, 333, 444}));
    EXPECT_THAT(vertices.registers[1],
                ElementsAre(Vec4{}, Vec4{5, 6, 7, 8}, Vec4{5, 6, 7, 8}, Vec4{115, 226, 337, 448}));
}

// One client compiles the same program six times per family, with three levels and two states. A
// later compilation must therefore not suffer from an earlier one, and no state at all has to give
// the same results as a state left at its defaults.
TEST(OpenGLVertex, KernelsDoWhatTheProgramSays)
{
    const InputState empty = {};
    for (RenderCoreFamily family : kFamilies) {
        VertexClient client(family);
        WriteProgram(client);
        for (OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full})
            for (const InputState* state : {static_cast<const InputState*>(nullptr), &empty}) {
                // ASSERT rather than EXPECT, because ExpectKernel would otherwise run without a
                // fresh kernel.
                ASSERT_TRUE(client.Compile(state, level));
                ExpectKernel(client);
            }
    }
}

// The next stage waits for as many vertices as there are.
TEST(OpenGLVertex, VerticesLeaveWithoutInstructions)
{
    for (RenderCoreFamily family : kFamilies) {
        SCOPED_TRACE(static_cast<int>(family));
        VertexClient client(family);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        ASSERT_TRUE(client.Compile());
        // The program has no instruction that could cause a message, so whatever is counted here
        // was added by the compiler to hand the vertex on.
        EXPECT_NE(client.Run().messages, 0u);
    }
}

// The two vertices run together and disagree about the condition: z is -3 in the first, which
// takes c0, and 7 in the second, which keeps its input. A kernel that let one vertex decide for
// both would fail one of the checks.
TEST(OpenGLVertex, ProgramsChooseBetweenBranches)
{
    for (RenderCoreFamily family : kFamilies) {
        VertexClient client(family);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        client.program->DeclareConstantRegister(0);
        client.Write(R"(
            IfCompareFloat.Less v0.z, 0
                Move o0 = c0
            Else
                Move o0 = v0
            EndIf)");
        ASSERT_TRUE(client.Compile());
        client.constants[0] = {10, 20, 30, 40};
        client.inputs[0] = {Vec4{1, 2, -3, 4}, Vec4{5, 6, 7, 8}};
        const Vertices vertices = client.Run();
        // The colour is the last row that the program writes, so back() finds it without counting
        // the rows before it.
        EXPECT_EQ(vertices.registers[0].back(), (Vec4{10, 20, 30, 40}));
        EXPECT_EQ(vertices.registers[1].back(), (Vec4{5, 6, 7, 8}));
    }
}

// The driver's hardware gathers them.
TEST(OpenGLVertex, ConstantsOfBuffersArriveInRegisters)
{
    for (RenderCoreFamily family : kFamilies) {
        VertexClient client(family);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        client.program->DeclareConstantRegister(1);
        client.program->DeclareConstantBuffer(3);
        // The swizzle turns row 2 of the buffer into (1, 0.125, 0.25, 0.5). Its four values
        // differ, so a wrong row, a lost swizzle or a constant taken from c1 instead can't give
        // the expected sums.
        client.Write("MultiplyAddFloat o0 = v0, c1, cb3[2].wzyx");
        ASSERT_TRUE(client.Compile());
        // One bit per constant buffer: the driver has to learn from the record that buffer 3 is to
        // be gathered. Bit 3 alone is set, as the program declares no other buffer.
        EXPECT_EQ(client.output->core->common.gatheredBuffers, 1u << 3);
        client.constants[1] = {10, 20, 30, 40};
        client.buffers[3] = {{}, {}, {0.5f, 0.25f, 0.125f, 1}};
        client.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
        const Vertices vertices = client.Run();
        // For x this is 1 * 10 + 1 = 11 and for y 2 * 20 + 0.125 = 40.125. The fractions are sums
        // of powers of two, so exact comparison is sound.
        EXPECT_EQ(vertices.registers[0].back(), (Vec4{11, 40.125f, 90.25f, 160.5f}));
        EXPECT_EQ(vertices.registers[1].back(), (Vec4{51, 120.125f, 210.25f, 320.5f}));
    }
}

TEST(OpenGLVertex, RecordPlacesTheProgramsConstants)
{
    VertexClient client(RenderCoreFamily::FamA);
    WriteProgram(client);
    ASSERT_TRUE(client.Compile());
    // A bit stands for two neighbouring constant registers: c0 and c1 set bit 0, c5 sets bit 2
    // because 5 / 2 = 2. Two pairs of 32 bytes make the 64 bytes below, and the unused pair
    // between them takes no space.
    EXPECT_EQ(client.output->constantRegisterPairs, 0b101u);
    EXPECT_EQ(client.output->constantRegisterBytes, 64u);
    EXPECT_EQ(client.output->remainingRegisterBlocks, 2u);
    // Without work for the driver there are neither bytes nor blocks of its constants, and the
    // places hold kNone instead of an offset.
    EXPECT_EQ(client.output->driverConstantBytes, 0u);
    EXPECT_EQ(client.output->driverConstantBlocks, 0u);
    EXPECT_EQ(client.output->driverConstants.clipPlanes, kNone);
}

// Everything that moves the position, with the constants where the record wants them.
TEST(OpenGLVertex, DriverTransformsThePosition)
{
    for (RenderCoreFamily family : kFamilies) {
        VertexClient client(family);
        WriteProgram(client);
        InputState state;
        // Planes 0, 2 and 3 are on and plane 1 is off. The gap shows that constants are packed by
        // enabled plane, while the distances keep the number of their plane.
        state.clipPlanes = 0b1101;
        state.transformsPosition = state.transformsForPlanes = true;
        state.writesScreenPosition = state.flipsScreenPosition = true;
        ASSERT_TRUE(client.Compile(&state));
        const SVertexDriverConstants& places = client.output->driverConstants;
        EXPECT_EQ(places.inputFixUps, kNone);
        // Each row takes 16 bytes. Three planes need 48 bytes, rounded up to 64, where the
        // position matrix starts; each matrix adds 64, which gives 128 and 192. The viewport and
        // the window height take 32 bytes each, so the total is 256 bytes.
        EXPECT_EQ(places.clipPlanes, 0u);
        EXPECT_EQ(places.vertexIdOffset, kNone);
        EXPECT_EQ(places.positionMatrix, 64u);
        EXPECT_EQ(places.planeMatrix, 128u);
        // Only the families up to FamB get a screen position here. For the others its constants
        // have no place although the state asks for it, so the client must not try to set them.
        const bool hasScreen = family <= RenderCoreFamily::FamB;
        EXPECT_EQ(places.viewport, hasScreen ? 192 : kNone);
        EXPECT_EQ(places.windowHeight, hasScreen ? 224 : kNone);
        EXPECT_EQ(client.output->driverConstantBytes, hasScreen ? 256u : 192u);
        // Blocks are 32 bytes long: 256 / 32 = 8 and 192 / 32 = 6.
        EXPECT_EQ(client.output->driverConstantBlocks, hasScreen ? 8u : 6u);

        // Three rows for planes 0, 2 and 3 in that order; plane 1 has no row of its own.
        client.SetDriverConstants(places.clipPlanes, {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 0, 1}});
        client.SetDriverConstants(places.positionMatrix,
                                  {{2, 0, 0, 0}, {0, 1, 0, 1}, {0, 0, 1, 0}, {0, 0, 0, 1}});
        client.SetDriverConstants(places.planeMatrix,
                                  {{0, 0, 1, 0}, {0, 3, 0, 0}, {0, 0, 1, 0}, {1, 0, 0, 1}});
        if (hasScreen) {
            client.SetDriverConstants(places.viewport, {{100, 200}, {10, 20}});
            client.SetDriverConstants(places.windowHeight, {{0, 1000}});
        }
        client.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
        const Vertices vertices = client.Run();
        // Guards the fixed row below and stops the test before it reads past the end of a short
        // result.
        ASSERT_GE(vertices.registers[0].size(), 7u);
        EXPECT_EQ(client.output->core->clipDistances, 0b1101u);
        // The distances follow the two header rows. The plane matrix takes the program's position
        // (1, 2, 3, 4) to (3, 6, 3, 5), one dot product per row; planes 0, 2 and 3 then pick x, y
        // and w. Component 1 stays 0 for the plane that is off. The second vertex becomes (7, 18,
        // 7, 13) in the same way.
        EXPECT_EQ(vertices.registers[0][2], (Vec4{3, 0, 6, 5}));
        EXPECT_EQ(vertices.registers[1][2], (Vec4{7, 0, 18, 13}));
        if (hasScreen) {
            // The program has o0 and o1, so the driver's own output comes after them as number 2.
            EXPECT_EQ(client.output->core->extraAttributeOutput, 2u);
            // This also starts from the program's position, not from what positionMatrix makes of
            // it. After the division by w, x is 1 / 4 * 100 + 10 = 35. For y, 2 / 4 * 200 + 20 =
            // 120 is flipped in the window to 1000 - 120 = 880. FloatEq leaves room for rounding
            // in the division.
            EXPECT_THAT(vertices.registers[0].back(), ElementsAre(FloatEq(35), FloatEq(880), 0, 1));
        }
    }
}

// Covers three kinds of input: v0 with a fix-up word on the families that need one, v3 converted
// by the kernel on all of them, and v4, whose vertex number gets an offset from the driver.
TEST(OpenGLVertex, DriverConvertsElementsAndCountsVertices)
{
    for (RenderCoreFamily family : kFamilies) {
        VertexClient client(family);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareInput(3, Usage::None, Mask::XYZW);
        client.program->DeclareInput(4, Usage::VertexID, Mask::X);
        for (uint32_t i = 0; i < 3; ++i)
            client.program->DeclareOutput(i, i ? Usage::None : Usage::Position, 0, Mask::XYZW);
        client.Write(R"(
            Move o0 = v0
            Move o1 = v3
            Move o2 = v4.x)");
        InputState state;
        state.fixesInputs = true;
        state.addsToVertexId = true;
        state.convertsElement[3] = true;
        state.elementFormats[3] = VERTEX_ELEMENT_FORMAT::SwappedSigned;
        // If the compiler looked at the format without asking convertsElement, v0 would be
        // converted as well and the check of row 2 would fail.
        state.elementFormats[0] = VERTEX_ELEMENT_FORMAT::Signed; // but it is not switched on
        ASSERT_TRUE(client.Compile(&state));
        const SVertexDriverConstants& places = client.output->driverConstants;
        const bool needsFixes = family <= RenderCoreFamily::FamB;
        ASSERT_EQ(places.inputFixUps, needsFixes ? 0 : kNone);
        // The fix-up word takes a block of 32 bytes at the start where it exists, and the offset
        // for vertex numbers moves up behind it. Without that word the offset comes first.
        ASSERT_EQ(places.vertexIdOffset, needsFixes ? 32u : 0u);

        // Registers hold floats, so integers travel as bit patterns. A plain cast to float would
        // change the bits that the kernel sees.
        const auto integer = [](int32_t value) { return std::bit_cast<float>(value); };
        if (needsFixes)
            client.SetDriverConstants(places.inputFixUps, {{integer(0x44)}}); // the first input
        client.SetDriverConstants(places.vertexIdOffset, {{integer(100)}});
        // Where fix-ups are needed, v0 arrives as integers and the kernel makes floats of them.
        // The other families get the floats directly, so one expectation serves both.
        client.inputs[0] = {needsFixes ? Vec4{integer(1), integer(-2), integer(3), integer(4)}
                                       : Vec4{1, -2, 3, 4}};
        // The first three fields have ten bits and the last one two, all with a sign: 1022 - 1024
        // = -2 and 2 - 4 = -2. The format also swaps x and z, so (1, 1022, 3, 2) leaves as (3, -2,
        // 1, -2).
        client.inputs[3] = {Vec4{integer(1), integer(1022), integer(3), integer(2)}};
        client.inputs[4] = {Vec4{integer(7)}, Vec4{integer(8)}};
        const Vertices vertices = client.Run();
        EXPECT_EQ(vertices.registers[0][2], (Vec4{1, -2, 3, 4}));
        EXPECT_EQ(vertices.registers[0][3], (Vec4{3, -2, 1, -2}));
        // The vertex number must remain an integer, so its bits are compared: 7 + 100 = 107 and 8
        // + 100 = 108.
        EXPECT_EQ(vertices.Bits(0, 4, 0), 107u);
        EXPECT_EQ(vertices.Bits(1, 4, 0), 108u);

        // A value outside the enumeration must refuse the whole compilation instead of passing the
        // element through unconverted.
        state.elementFormats[3] = static_cast<VERTEX_ELEMENT_FORMAT>(22);
        EXPECT_FALSE(client.Compile(&state)) << "no such format";
    }
}

// One input register can hold both a vertex element and a number that the system provides.
// Converting the register as a whole would turn the number into a float too, so conversion has to
// stop at the components that the element declares.
TEST(OpenGLVertex, IdsStayIntegersBesideWhatBecomesFloat)
{
    const auto integer = [](uint32_t value) { return std::bit_cast<float>(value); };
    for (RenderCoreFamily family : kFamilies) {
        VertexClient client(family);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareInput(1, Usage::None, Mask::X | Mask::Y);
        // The element takes x and y of v1 and the vertex number takes w. In v2 the element has x
        // and the instance number y.
        client.program->DeclareInput(1, Usage::VertexID, Mask::W);
        client.program->DeclareInput(2, Usage::None, Mask::X);
        client.program->DeclareInput(2, Usage::InstanceID, Mask::Y);
        for (uint32_t i = 0; i < 3; ++i)
            client.program->DeclareOutput(i, i ? Usage::None : Usage::Position, 0, Mask::XYZW);
        client.Write(R"(
            Move o0 = v0
            Move o1 = v1.xyww
            Move o2 = v2.xyyy)");
        InputState state;
        state.fixesInputs = true;
        state.convertsElement[1] = true;
        state.elementFormats[1] = VERTEX_ELEMENT_FORMAT::UnsignedXYZ;
        ASSERT_TRUE(client.Compile(&state));
        const uint32_t fixUps = client.output->driverConstants.inputFixUps;
        // The fix-up word has eight bits per input: the first input uses the lowest byte, the
        // third one bits 16 to 23.
        if (fixUps != kNone)
            client.SetDriverConstants(fixUps, {{integer(0x440000)}}); // the third input
        // Both vertices get the same values, so looking at the first one is enough.
        client.inputs[1].fill({integer(5), integer(6), 0, integer(9)});
        client.inputs[2].fill({fixUps != kNone ? integer(7) : 7, integer(3)});
        const Vertices vertices = client.Run();
        EXPECT_EQ(vertices.registers[0][3][0], 5);
        EXPECT_EQ(vertices.registers[0][3][1], 6);
        // The swizzle xyww puts the vertex number into component 2 of o1. Its integer 9 has to
        // survive, whereas x and y beside it have become the floats 5 and 6.
        EXPECT_EQ(vertices.Bits(0, 3, 2), 9u);
        EXPECT_EQ(vertices.registers[0][4][0], 7);
        EXPECT_EQ(vertices.Bits(0, 4, 1), 3u);
    }
}

// Kernels with converted elements have no messages that name a sample.
TEST(OpenGLVertex, DriversLearnWhereSamplesOfImagesLie)
{
    for (const bool converts : {false, true}) {
        VertexClient client(RenderCoreFamily::FamD);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        client.program->DeclareTemporaryRegister(0);
        // Both views have the same type and differ only in how they are read: u2 with a sample
        // number, u1 without. Only the view with the sample may lose its bit.
        for (const uint32_t uav : {1, 2})
            client.program->DeclareUAVTyped(uav, SHADER_RESOURCE_TYPE::Texture2DArray, {}, {},
                                            SHADER_RESOURCE_RETURN_TYPE::Float, false);
        client.Write(R"(
            LoadUavMultisample r0 = 0, u2, 1
            LoadUavTyped r0.x = 0, u1
            Move o0 = r0)");
        InputState state;
        state.fixesInputs = converts;
        state.convertsElement[0] = converts;
        state.elementFormats[0] = VERTEX_ELEMENT_FORMAT::Signed;
        ASSERT_TRUE(client.Compile(&state));
        // There is one bit per view, set while the driver may lay it out as usual. Conversion
        // clears only bit 2, that is 1 << 2 = 4, for the view that names a sample; u1 keeps its
        // bit.
        EXPECT_EQ(client.output->core->common.plainUAVs, converts ? ~4u : ~0u);
    }
}

// Applications may want nothing else of their vertices.
TEST(OpenGLVertex, MemoryIsWrittenAlsoWhereNoOutputIsRead)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t outputs : {0, 1, 2}) { // two are indexed
            SCOPED_TRACE(testing::Message() << "generation " << static_cast<int>(family) << ", " << outputs);
            VertexClient client(family);
            client.program->DeclareInput(0, Usage::None, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            client.program->DeclareUAVRaw(0, false);
            for (uint32_t i = 0; i < outputs; ++i)
                client.program->DeclareOutput(i, Usage::TextureCoordinate, i, Mask::XYZW);
            // The move gives r0 the index 1, which only the program with two outputs uses, where
            // it reaches o1.
            client.Write("StoreRaw u0 = 16, v0\nMoveInt r0 = 1\n");
            if (outputs == 2)
                client.program->DeclareIndexedOutput(0, 1);
            if (outputs != 0)
                client.Write(outputs == 2 ? "Move o0[r0.x] = v0" : "Move o0 = v0");
            InputState state;
            // No later stage reads anything, so the compiler may drop the outputs, but the store
            // to u0 has to stay.
            state.common.readOutputs = 0;
            ASSERT_TRUE(client.Compile(&state));
            ASSERT_TRUE(client.output->core->kernel);
            client.inputs[0].fill({1, 2, 3, 4});
            client.surfaces[0] = TestTools::Surface::Zeros(32);
            client.Run();
            // The store begins at byte 16, so v0 fills dwords 4 to 7 and its w of 4 ends up in the
            // last dword of the 32 bytes. The surface starts as zeros, and a lost store would
            // leave 0 here.
            EXPECT_EQ(client.surfaces[0].Dword(7), std::bit_cast<uint32_t>(4.0f));
        }
}

TEST(OpenGLVertex, OutputsThatNobodyReadsAreDropped)
{
    VertexClient client(RenderCoreFamily::FamA);
    WriteProgram(client);
    InputState state;
    state.common.readOutputs = 0;
    ASSERT_TRUE(client.Compile(&state));
    // The position stays even though no one asked for it; o1 is dropped, and its row disappears
    // from the result with it.
    EXPECT_EQ(client.output->core->outputCount, 1u);
    client.inputs[0] = {Vec4{1, 2, 3, 4}};
    EXPECT_THAT(client.Run().registers[0], ElementsAre(Vec4{}, Vec4{1, 2, 3, 4}, Vec4{1, 2, 3, 4}));

    // The driver's own output stays.
    state.writesScreenPosition = true;
    // The same shader is compiled again with a changed state. The count rises to 2 because the
    // screen position is added for the driver, whatever readOutputs says.
    ASSERT_TRUE(client.Compile(&state));
    EXPECT_EQ(client.output->core->outputCount, 2u);
}

// The driver counts on those that it asked for; the program still reaches the others.
TEST(OpenGLVertex, OutputsThatAnIndexReachesKeepTheirRegister)
{
    for (RenderCoreFamily family : kFamilies) {
        VertexClient client(family);
        CVertexShaderIfc& program = *client.program;
        for (uint32_t i = 0; i < 4; ++i)
            program.DeclareOutput(i, i == 0 ? Usage::Position : Usage::Color, i, Mask::XYZW);
        // The indexed access may reach o1, o2 and o3, although the next stage asks only for o0 and
        // o1. The compiler can't drop o2 and o3 as if nothing wrote them: such writes must land
        // somewhere without touching o1.
        program.DeclareIndexedOutput(1, 3);
        program.DeclareInput(0, Usage::Position, Mask::XYZW);
        program.DeclareInput(1, Usage::Color, Mask::XYZW);
        client.Write(R"(
            Move o0 = v0
            Move o1 = v0.wzyx
            Move o1[v1.x+1] = v0)");
        InputState state;
        state.common.readOutputs = 0b0011;
        state.common.readOutputChannels[0] = state.common.readOutputChannels[1] = 0b1111;
        ASSERT_TRUE(client.Compile(&state));
        EXPECT_EQ(client.output->core->outputCount, 2u);
        // The first vertex writes o3, the second one o1.
        client.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
        // The index is v1.x + 1 from o1 on. With 1 the first vertex writes o1[2], which is o3;
        // with -1 the second writes o1[0], which is o1 itself.
        client.inputs[1] = {Vec4{std::bit_cast<float>(1)}, Vec4{std::bit_cast<float>(-1)}};
        const Vertices vertices = client.Run();
        // The result has rows for o0 and o1 only. The first vertex keeps (4, 3, 2, 1) in o1, since
        // its indexed write went to o3.
        EXPECT_THAT(vertices.registers[0],
                    ElementsAre(Vec4{}, Vec4{1, 2, 3, 4}, Vec4{1, 2, 3, 4}, Vec4{4, 3, 2, 1}));
        // The indexed write comes after the direct one and replaces (8, 7, 6, 5), so the order of
        // the two moves has to be kept.
        EXPECT_EQ(vertices.registers[1][3], (Vec4{5, 6, 7, 8}));
    }
}

// Where a program writes a clip vertex, the planes must use it in place of the position. The
// reversed swizzle keeps the two apart: x is 4 and 8 in the clip vertex, but 1 and 5 in the
// position.
TEST(OpenGLVertex, PlanesClipTheVertexThatTheProgramNames)
{
    // In the first turn the next stage doesn't read o1, in the second it reads only x. The
    // distances must come out the same, while the count follows what is read.
    for (uint32_t readOutputs : {0b01u, 0b11u}) {
        VertexClient client(RenderCoreFamily::FamB);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        client.program->DeclareOutput(1, Usage::ClipVertex, 0, Mask::XYZW);
        client.Write(R"(
            Move o0 = v0
            Move o1 = v0.wzyx)");
        InputState state;
        state.clipPlanes = 1;
        state.common.readOutputs = readOutputs;
        state.common.readOutputChannels[0] = 0b1111;
        state.common.readOutputChannels[1] = 0b0001;
        ASSERT_TRUE(client.Compile(&state));
        EXPECT_EQ(client.output->core->outputCount, readOutputs == 0b01 ? 1u : 2u);
        client.SetDriverConstants(client.output->driverConstants.clipPlanes, {{1, 0, 0, 0}});
        client.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
        const Vertices vertices = client.Run();
        EXPECT_EQ(vertices.registers[0][2][0], 4);
        EXPECT_EQ(vertices.registers[1][2][0], 8);
    }
}

TEST(OpenGLVertex, RefusesWhatMakesNoSense)
{
    const PLATFORM_STR platform = TestTools::PlatformOf(RenderCoreFamily::FamA);
    const SBindingTableLayout layout = TestTools::PlainLayout();
    SBindingTableLayout reversed = layout;
    // The last view lies before the first one, a range that the compiler has to refuse.
    reversed.stages[5].lastUAV = 0;
    reversed.stages[5].firstUAV = 1;
    const PLATFORM_STR unknown = {};
    const _SOxaAdapterInfo adapter = {};
    int place = 0;
    // An address that no call could return by itself, so a result that still equals it was left
    // untouched. The calls must not follow it.
    void* const mark = &place;
    void* compiler = mark;
    EXPECT_EQ(CreateShaderCompilerOpenGL(nullptr, &layout, &adapter, compiler), 0);
    EXPECT_EQ(CreateShaderCompilerOpenGL(&platform, nullptr, &adapter, compiler), 0);
    EXPECT_EQ(CreateShaderCompilerOpenGL(&platform, &layout, nullptr, compiler), 0);
    EXPECT_EQ(CreateShaderCompilerOpenGL(&platform, &reversed, &adapter, compiler), 0);
    EXPECT_EQ(CreateShaderCompilerOpenGL(&unknown, &layout, &adapter, compiler), 0);
    // A refused creation leaves the caller's pointer as it was. Compilation differs: it sets the
    // output to null when it fails, as the check further down shows.
    EXPECT_EQ(compiler, mark);

    VertexClient client(RenderCoreFamily::FamA);
    ASSERT_TRUE(client.isCreated);
    WriteProgram(client);
    void* shader = mark;
    EXPECT_EQ(CreateVertexShaderOpenGL(static_cast<s_shader*>(nullptr), nullptr, client.compiler, shader), 0);
    EXPECT_EQ(CreateVertexShaderOpenGL(client.program, nullptr, nullptr, shader), 0);
    EXPECT_EQ(shader, mark);

    constexpr auto kLevel = OPTIMIZER_LEVEL::Default;
    auto* output = reinterpret_cast<SCompilerOutputVertexShaderOpenGL_FamA*>(mark);
    EXPECT_EQ(CompileVertexShaderOpenGL(nullptr, kLevel, nullptr, output), 0);
    EXPECT_EQ(output, nullptr);
    SCompilerOutputVertexShaderOpenGL_FamC* other = nullptr;
    // The type of the output record selects the family. A shader made for FamA can't fill a record
    // of FamC.
    EXPECT_EQ(CompileVertexShaderOpenGL(client.shader, kLevel, nullptr, other), 0) << "of another generation";

    void* geometry = nullptr;
    // Refusal works in both directions: a vertex program gives no geometry shader, and a geometry
    // program gives no vertex shader.
    EXPECT_EQ(CreateGeometryShaderOpenGL(client.program, nullptr, client.compiler, geometry), 0);
    CGeometryShaderIfc* program = nullptr;
    ASSERT_EQ(CGeometryShaderIfc::Create(SHADER_VERSION_TYPE::V4, program), ErrorCode::Success);
    EXPECT_EQ(CreateVertexShaderOpenGL(program, nullptr, client.compiler, shader), 0);
    ASSERT_EQ(CreateGeometryShaderOpenGL(program, nullptr, client.compiler, geometry), 1);
    // Shaders are passed as void pointers, so the language can't tell their stages apart. The
    // library has to recognize a geometry shader by itself and refuse it here.
    EXPECT_EQ(CompileVertexShaderOpenGL(geometry, kLevel, nullptr, output), 0) << "of another stage";
    DeleteGeometryShaderOpenGL(geometry);
    EXPECT_EQ(geometry, nullptr);
    // Deleting sets the pointer to null, and a second call with null must do nothing.
    DeleteGeometryShaderOpenGL(geometry);
    // FreeShaderOpenGL changes the pointer that it gets, so it needs a variable of the base type.
    // This program was made here and not by the client, so the test has to free it.
    s_shader* builder = program;
    FreeShaderOpenGL(builder);

    // An unknown level isn't an error. The compilation must succeed and give the right kernel,
    // which also shows that the refused calls above did no harm to the client's shader.
    EXPECT_TRUE(client.Compile(nullptr, static_cast<OPTIMIZER_LEVEL>(77)));
    ExpectKernel(client);
}

// A program that was cut short, or that memory errors hit, must not pass for a whole one.
TEST(OpenGLVertex, RefusesDamagedPrograms)
{
    VertexClient client(RenderCoreFamily::FamA);
    WriteProgram(client);
    const uint32_t whole = client.program->streamBytes;
    // Cuts from 1 to 11 bytes off the end. A reader that trusted the stream instead of its length
    // would still find the bytes, since the buffer itself isn't changed.
    for (uint32_t cut = 1; cut < 12; ++cut) {
        client.program->streamBytes = whole - cut;
        EXPECT_FALSE(client.Compile()) << cut;
    }
    client.program->streamBytes = whole;
    for (uint32_t position = 0; position < whole; ++position) {
        // The reference has to stay valid during Compile, because the old byte goes back through
        // it afterwards. Only one byte is damaged at a time.
        uint8_t& byte = client.program->stream[position];
        const uint8_t old = std::exchange(byte, 0xFF);
        // The result isn't checked, as a changed byte can still form a valid program. What counts
        // is that compiling returns at all and, with sanitizers, touches no foreign memory.
        client.Compile(); // may find a meaning in it
        byte = old;
    }
    // The same client must work again once its stream is whole, so no failed attempt may leave
    // anything behind in the shader.
    ASSERT_TRUE(client.Compile());
    ExpectKernel(client);
}

// Compiling has to leave the shared shader unchanged for other threads. Four threads compile it
// ten times each while the others do the same.
TEST(OpenGLVertex, ThreadsCompileOneShader)
{
    VertexClient client(RenderCoreFamily::FamB);
    WriteProgram(client);
    std::vector<std::thread> threads;
    for (uint32_t i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (uint32_t turn = 0; turn < 10; ++turn) {
                // Each turn has its own output. Compile of the client isn't used here, because it
                // keeps its result in the client, which the threads share. The record of FamA also
                // serves a shader of FamB.
                SCompilerOutputVertexShaderOpenGL_FamA* output = nullptr;
                EXPECT_EQ(CompileVertexShaderOpenGL(client.shader, OPTIMIZER_LEVEL::Default, nullptr, output),
                          1);
                DeleteCompilerOutputVertexShaderOpenGL(output);
            }
        });
    // The threads hold references to the client, so they have to end before it goes out of scope.
    for (std::thread& thread : threads)
        thread.join();
}

// The sanitizers find what is lost; this also finds what only piles up.
TEST(OpenGLVertex, ClientsMayGoOnForEver)
{
    constexpr uint32_t kTurns = 100;
    const auto useLibrary = [] {
        for (uint32_t turn = 0; turn < kTurns; ++turn) {
            // Goes through four families in turn, so the 100 turns give each of them 25 clients.
            // The client is destroyed at the end of the turn, and everything it took has to be
            // free again by then.
            VertexClient client(kFamilies[turn % 4]);
            WriteProgram(client);
            ASSERT_TRUE(client.Compile());
        }
    };
    // The heap counts freed blocks that it keeps at hand, and takes some time to have them of every size.
    for (uint32_t round = 0; round < 4; ++round)
        useLibrary();
    const size_t before = mallinfo2().uordblks;
    useLibrary();
    // A leak in every turn would take more.
    constexpr size_t kSmallestBlock = 32;
    // The limit is 100 * 32 = 3200 bytes, what one lost block per turn would take at least. A
    // smaller rise is put down to the heap's own habits.
    EXPECT_LT(mallinfo2().uordblks, before + kTurns * kSmallestBlock);
}

// Some allocations only save time or space: without them the kernel still has to be right.
TEST(OpenGLVertex, KernelsAreWholeOrRefused)
{
    // The same client goes through all the refusals, so a failed compilation must also leave the
    // shader fit for the next one.
    VertexClient client(RenderCoreFamily::FamA);
    WriteProgram(client);
    client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float);
    const InputState state;
    uint32_t refused = 0;
    // Refuses the first allocation, then the second, and so on. The loop ends with the first
    // compilation that finishes before its turn to fail comes, which is also the one that has to
    // succeed.
    for (bool isRefused = true; isRefused;) {
        const TestTools::FailAllocation failure(refused);
        const bool isCompiled = client.Compile(&state);
        isRefused = failure.Happened();
        refused += isRefused;
        // Lifts the refusal before the kernel runs, so that allocations of the test itself can't
        // fail.
        SetAllocationGate(nullptr);
        SCOPED_TRACE(refused);
        if (isCompiled)
            ExpectKernel(client);
        else
            EXPECT_TRUE(isRefused);
    }
    // Makes sure that the loop met real allocations. If the refusals no longer reached the
    // compiler, the loop would end at once and prove nothing.
    EXPECT_GT(refused, 100u);
}

// A kernel without one of the outputs would pass for a whole one.
TEST(OpenGLVertex, RefusesProgramsThatLostADeclaration)
{
    const uint64_t failures = TestTools::ForEachAllocationFailure([] {
        VertexClient client(RenderCoreFamily::FamA);
        // Creation can be the part that fails. There is no program to declare anything in then, so
        // this turn ends early.
        if (!client.isCreated)
            return;
        // The declaration itself may fail for lack of memory, and its result isn't looked at here.
        // The program has to remember the loss so that Compile refuses it; otherwise the kernel
        // would come out with no output.
        client.program->DeclareOutput(1, Usage::TextureCoordinate, 0, Mask::XYZW);
        if (client.Compile()) {
            EXPECT_EQ(client.output->core->outputCount, 1u);
        }
    });
    EXPECT_GT(failures, 10u);
}

// From the first call to the last, with each allocation refused in turn.
TEST(OpenGLVertex, SurvivesTheLackOfMemory)
{
    InputState state;
    // Clip planes, a screen position and a texture swizzle give the compiler more work, so that
    // allocations made for these are refused as well.
    state.clipPlanes = 1;
    state.writesScreenPosition = true;
    state.common.textureSwizzles[0] = 0x1000;
    // Parsed outside the repeated part, so refusals hit the library and the copying into the
    // client's program, but not the parsing of the text.
    const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    TestTools::ParseIL("Move o0 = v0", *program);
    uint32_t compiled = 0;
    const uint64_t failures = TestTools::ForEachAllocationFailure([&] {
        VertexClient client(RenderCoreFamily::FamA);
        if (!client.isCreated)
            return;
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                        SHADER_RESOURCE_RETURN_TYPE::Float);
        if (!Ok(TestTools::AddProgram(*client.program, *program)))
            return;
        compiled += client.Compile(&state);
    });
    EXPECT_GT(failures, 100u);
    // At least one turn has to go through to a kernel. Without this check a test that always
    // stopped early would pass.
    EXPECT_GE(compiled, 1u);
}

// Direct3D looks at five bits of the width.
TEST(OpenGLVertex, BitFieldsMayHaveAllBits)
{
    for (RenderCoreFamily family : kFamilies)
        for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Full}) {
            VertexClient client(family);
            client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
            client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
            client.program->DeclareOutput(1, Usage::TextureCoordinate, 0, Mask::XYZW);
            client.program->DeclareOutput(2, Usage::TextureCoordinate, 1, Mask::XYZW);
            // The first operand holds widths, the second offsets. If only five bits of the width
            // counted, 32 would become 0 and the field would be empty. The pairs also include a
            // field that runs past the top, 32 bits from bit 4, which simply ends at bit 31.
            client.Write(R"(
                Move o0 = v0
                BitFieldExtractUInt o1 = (32, 31, 32, 8), (0, 1, 4, 24), v0
                BitFieldExtractInt o2.xy = 32, (0, 4, 0, 0), v0
                BitFieldInsert o2.zw = (0, 0, 32, 31), (0, 0, 0, 1), v0, -1)");
            ASSERT_TRUE(client.Compile(nullptr, level));
            constexpr uint32_t kBits = 0xC2345678;
            client.inputs[0].fill(Vec4{std::bit_cast<float>(kBits), std::bit_cast<float>(kBits),
                                       std::bit_cast<float>(kBits), std::bit_cast<float>(kBits)});
            const Vertices vertices = client.Run();
            // The signed extraction from bit 4 repeats the sign: 0xC2345678 becomes 0xFC234567.
            // The last insertion puts 31 bits at bit 1 and keeps bit 0 of the base, which is 1
            // because the base is -1.
            constexpr uint32_t kExpected[2][4] = {{kBits, kBits >> 1, kBits >> 4, kBits >> 24},
                                                  {kBits, 0xFC234567, kBits, kBits << 1 | 1}};
            for (uint32_t i = 0; i < 2; ++i)
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_EQ(std::bit_cast<uint32_t>(vertices.registers[0].at(3 + i)[c]), kExpected[i][c])
                        << static_cast<int>(family) << " output " << i << " component " << c;
        }
}

// Many outputs that an index reaches suit the path of two vertices, which knows no moves with a rounding
// mode: the other one then compiles the shader.
TEST(OpenGLVertex, OnePathTakesOverFromTheOther)
{
    constexpr uint32_t kOutputs = 10;
    for (const bool rounds : {false, true}) {
        VertexClient client(RenderCoreFamily::FamC);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareInput(1, Usage::None, Mask::XYZW);
        for (uint32_t i = 0; i < kOutputs; ++i)
            client.program->DeclareOutput(i, i == 0 ? Usage::Position : Usage::TextureCoordinate, 0,
                                          Mask::XYZW);
        client.program->DeclareIndexedOutput(1, kOutputs - 1);
        client.program->DeclareTemporaryRegister(0);
        client.program->DeclareTemporaryRegister(1);
        client.Write(R"(
            Move o0 = v0
            Move r0 = 0.0
            Move r1.x = v1
            CompareFloat.Less p0 = v0, (2.5, 2.5, 2.5, 2.5))");
        // Both variants give the same values, as whole numbers don't change when rounded toward
        // zero. They differ only in whether the path of two vertices can compile them.
        client.Write(rounds ? "(p0.wzyx) MoveFloatTowardZero r0 = v0" : "(p0.wzyx) Move r0 = v0");
        client.Write("Move o1[r1.x] = r0");
        ASSERT_TRUE(client.Compile());
        EXPECT_EQ(static_cast<const SCompilerOutputVertexShader_FamC*>(client.output->core)->isScalar,
                  rounds);
        constexpr uint32_t kHeaderRows = 2, kIndex = 5;
        client.inputs[0].fill(Vec4{1, 2, 3, 4});
        client.inputs[1].fill(Vec4{std::bit_cast<float>(kIndex)});
        const Vertices vertices = client.Run();
        // Of (1, 2, 3, 4) the first two are below 2.5, so p0 is (1, 1, 0, 0) and reversed (0, 0,
        // 1, 1). Only z and w of r0 are written. The index 5 counts from o1, so the value lies in
        // o6, row 2 + 1 + 5 = 8.
        EXPECT_EQ(vertices.registers[0].at(kHeaderRows + 1 + kIndex), (Vec4{0, 0, 3, 4}));
    }
}

// More than find room in the registers of a thread.
TEST(OpenGLVertex, ManyInputsArrive)
{
    // Input 7 is left out to make a gap: the inputs behind it must still arrive under their own
    // numbers.
    constexpr uint32_t kInputs = 20, kMissing = 7;
    for (RenderCoreFamily family : kFamilies)
        for (const bool isIndexed : {false, true}) {
            VertexClient client(family);
            for (uint32_t i = 0; i < kInputs; ++i)
                if (i != kMissing)
                    client.program->DeclareInput(i, i == 0 ? Usage::Position : Usage::None, Mask::XYZW);
            if (isIndexed)
                client.program->DeclareIndexedInput(9, 12);
            client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
            client.program->DeclareOutput(1, Usage::TextureCoordinate, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            client.Write("Move o0 = v0");
            client.Write("Move r0 = v1");
            for (uint32_t i = 2; i < kInputs; ++i)
                if (i != kMissing)
                    client.Write("AddFloat r0 = r0, v" + std::to_string(i));
            // The index comes from an input itself, v19.w, and stays within the declared range
            // from v9 to v12.
            client.Write(isIndexed ? "AddFloat o1 = r0, v9[v19.w]" : "Move o1 = r0");
            ASSERT_TRUE(client.Compile());
            Vec4 sums[2] = {};
            for (uint32_t i = 0; i < kInputs; ++i)
                for (uint32_t vertex = 0; vertex < 2; ++vertex)
                    for (uint32_t c = 0; c < 4; ++c) {
                        float& value = client.inputs[i][vertex][c];
                        // The value names its input, vertex and component, so a mixed-up register
                        // changes the sum. The sums are whole numbers small enough for a float to
                        // hold exactly.
                        value = static_cast<float>(1 + i + 100 * vertex + 1000 * c);
                        if (i == kInputs - 1 && c == 3)
                            value = std::bit_cast<float>(1 + vertex);
                        sums[vertex][c] += i == 0 || i == kMissing ? 0 : value;
                    }
            const Vertices vertices = client.Run();
            for (uint32_t vertex = 0; vertex < 2; ++vertex)
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_EQ(vertices.registers[vertex].at(3)[c],
                              sums[vertex][c] + (isIndexed ? client.inputs[10 + vertex][vertex][c] : 0))
                        << static_cast<int>(family) << " vertex " << vertex << " component " << c;
        }
}

// Two doubles share a register where two vertices do, and leave it together where there are too many.
TEST(OpenGLVertex, ManyDoublesAreAlive)
{
    constexpr uint32_t kValues = 200;
    for (RenderCoreFamily family : kFamilies) {
        VertexClient client(family);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        client.program->DeclareTemporaryRegisters(kValues + 1);
        // The text is built in three parts so that all 200 values are made before the branch and
        // summed only after it. They have to be alive together across the branch, more than the
        // registers hold with ease.
        std::string begin = "Move r0 = v0\n", change = "IfCompareFloat.Less v0.z, 0\n", sum;
        double sums[2][2] = {{1, 2}, {5, 6}}; // by vertex
        for (uint32_t i = 1; i <= kValues; ++i) {
            const std::string value = "r" + std::to_string(i);
            begin += "AddFloat r0 = r0, (1.0, 2.0, 0, 0)\nFloatToDouble " + value + " = r0\n";
            // Doubles only the second number, and only for the first vertex, whose z is negative.
            // Values of the second vertex in the same registers must survive unchanged.
            change += "AddDouble " + value + ".zw = " + value + ", " + value + "\n";
            sum += i == 1 ? "" : "AddDouble r1 = r1, " + value + "\n";
            for (uint32_t vertex : {0, 1})
                for (uint32_t number : {0, 1}) {
                    // Value i is the input plus i times (1, 2). Summed over 200 values, the first
                    // vertex gets 200 + 20100 = 20300 and, doubled by the branch, 2 * 40600 =
                    // 81200. The second gets 21100 and 41400. A float holds all of them exactly.
                    const double one = (vertex == 0 ? 1 : 5) + number + i * (1 + number);
                    double& all = sums[vertex][number];
                    all = (i == 1 ? 0 : all) + one * (vertex == 0 && number == 1 ? 2 : 1);
                }
        }
        client.Write(begin + change + "EndIf\n" + sum + "DoubleToFloat r0 = r1\nMove o0 = r0.xyxy");
        client.inputs[0] = {Vec4{1, 2, -3, 4}, Vec4{5, 6, 7, 8}};
        for (OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
            ASSERT_TRUE(client.Compile(nullptr, level)) << static_cast<int>(family);
            const Vertices vertices = client.Run();
            for (uint32_t vertex : {0, 1})
                for (uint32_t number : {0, 1})
                    EXPECT_EQ(vertices.registers[vertex].back()[number], sums[vertex][number])
                        << static_cast<int>(family) << " vertex " << vertex << " number " << number;
        }
    }
}

// Messages that send the same values lie in the same registers, with the header that the one before left
// there. Only what differs is copied.
TEST(OpenGLVertex, MessagesShareWhatTheySendTwice)
{
    for (const RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
        VertexClient client(family);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareInput(1, Usage::TextureCoordinate, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        for (uint32_t i = 0; i < 5; ++i)
            client.program->DeclareOutput(i + 1, Usage::TextureCoordinate, i, Mask::XYZW);
        client.program->DeclareTemporaryRegisters(3);
        // The outputs repeat one another on purpose: o5 equals o1, o3 differs from o1 in z only,
        // and o4 sends one component four times. This gives the compiler values that it can leave
        // in place between messages.
        client.Write(R"(
            MultiplyFloat r1 = v0, v1
            AddFloat r2 = v0, v1
            Move o0 = v0
            Move o1 = r1.xyyw
            Move o2 = v1
            Move o3 = r1
            Move o4 = r2.xxxx
            Move o5 = r1.xyyw)");
        ASSERT_TRUE(client.Compile());
        const auto* const kernel = static_cast<const uint8_t*>(client.output->core->kernel);
        const auto code = TestTools::DecodeAll({kernel, client.output->core->kernelBytes},
                                               static_cast<TestTools::Family>(family));
        constexpr unsigned kMove = 1;
        // An upper limit and not an exact count, so a compiler that saves more moves still passes.
        // It looks only at the code; the kernel isn't run here.
        EXPECT_LE(std::ranges::count(code, kMove, &TestTools::Instruction::opcode), 24)
            << static_cast<int>(family);
    }
}

} // namespace
} // namespace OXA
