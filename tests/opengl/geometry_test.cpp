// Geometry shaders as OpenGL's driver meets them. What each thread emits is read back from the data of its
// stage, as the hardware would.
#include "device/compiler.h"
#include "frontend/geometry_client.h"

#include <cstring>

namespace OXA {
namespace {

using testing::ElementsAre;
using TestTools::Emitted;
using TestTools::EmittedVertex;
using TestTools::GeometryClient;
using TestTools::GeometryThread;
using TestTools::Vec4;
using InputState = SCompilerInputStateGeometryShaderOpenGL;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;
using Primitive = GSHADER_INPUT_PRIMITIVE_TYPE;
using Topology = PRIMITIVE_TOPOLOGY_TYPE;

// ProgramsReadAndWriteBuffers picks chips from this list by index, so inserting or reordering
// entries changes which families it runs. FamA and FamB stand here twice, the second time with an
// explicit 0 behind the family.
constexpr GeometryClient::Chip kChips[] = {{RenderCoreFamily::FamA}, {RenderCoreFamily::FamA, 0},
                                           {RenderCoreFamily::FamB}, {RenderCoreFamily::FamB, 0},
                                           {RenderCoreFamily::FamC}, {RenderCoreFamily::FamD}};

// FamC works on two patches of so many points at a time, not on eight.
constexpr auto kPatch7 = Primitive{13};

// Inputs 0 and 3, outputs 0 and 2, and temporaries. The first chip of FamA runs programs that know the number
// of their primitive for one at a time.
void DeclareRegisters(GeometryClient& client)
{
    // Programs name these registers v0, v3, o0 and o2. The numbers have gaps but the outputs read
    // back do not: o2 is the second element of a vertex's outputs, not the third.
    client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
    client.program->DeclareInput(3, Usage::None, Mask::XYZW);
    client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
    client.program->DeclareOutput(2, Usage::TextureCoordinate, 0, Mask::XYZW);
    // Programs read this as primitive0. It is declared even for those that never use it, so every
    // test that calls this function also runs under the limit described above for FamA.
    client.program->DeclarePrimitiveID();
    client.program->DeclareTemporaryRegister(0);
    client.program->DeclareTemporaryRegister(1);
}

// A mark tells what came with a vertex: 1 if a cut follows it, 0 if none does, and the number of
// the stream where the program names one. The result keeps the order of emission.
std::vector<uint32_t> MarksOf(const Emitted& vertices)
{
    std::vector<uint32_t> marks;
    for (const EmittedVertex& vertex : vertices)
        marks.push_back(vertex.mark);
    return marks;
}

// The program reads the positions from the last vertex to the first and the coordinates from the
// first to the last, so a mix-up of vertices or of outputs can't cancel out. The cut leaves strips
// of two vertices and of one, and still all three must be found in the stage's data.
TEST(OpenGLGeometry, VerticesLeaveInTheirOrder)
{
    const struct
    {
        Primitive primitive;
        OPTIMIZER_LEVEL level;
    } kCases[] = {{Primitive::Triangle, OPTIMIZER_LEVEL::None},
                  {Primitive::Triangle, OPTIMIZER_LEVEL::Default},
                  {kPatch7, OPTIMIZER_LEVEL::Default}};
    for (const GeometryClient::Chip& chip : kChips)
        for (const auto& [primitive, level] : kCases) {
            // Each case needs a fresh client, because declarations and program text accumulate in
            // it: Write appends to what was written before. All registers must be declared before
            // Compile, and the data that a program reads must be in place before Run, which
            // returns one list of vertices for each object.
            GeometryClient client(chip);
            DeclareRegisters(client);
            // The 6 is only an upper limit. The program emits three vertices, so a stage that
            // reported the declared number instead of the emitted one would fail the size check
            // below.
            client.Declare(primitive, Topology::TriangleStrip, 6);
            client.Write(R"(
                Move o0 = v0@[2]
                Move o2 = v3@[0]
                EmitVertex
                Move o0 = v0@[1]
                Move o2 = v3@[1]
                EmitVertexThenCut
                Move o0 = v0
                Move o2 = v3@[2]
                EmitVertex
                EndProgram)");
            ASSERT_TRUE(client.Compile(nullptr, level));
            // FamD gets scalar code for each of these cases, FamA and FamB for none. FamC gets it
            // for triangles but not for patches of seven points.
            EXPECT_EQ(client.IsScalar(), chip.family == RenderCoreFamily::FamD ||
                                             (chip.family == RenderCoreFamily::FamC && primitive != kPatch7));
            const std::vector<Emitted> objects = client.Run();
            for (uint32_t object = 0; object < objects.size(); ++object) {
                const Emitted& vertices = objects[object];
                ASSERT_EQ(vertices.size(), 3u);
                EXPECT_THAT(MarksOf(vertices), ElementsAre(0, 1, 0));
                // The source vertex of each emitted one, as in the program. The last position is 0
                // because v0 without a vertex in brackets means vertex 0.
                constexpr uint32_t kPositions[] = {2, 1, 0}, kCoordinates[] = {0, 1, 2};
                for (uint32_t i = 0; i < 3; ++i) {
                    // The arguments are the number of the register, the vertex within the
                    // primitive, and the object. The register number is the declared one, gaps
                    // included.
                    const Vec4 position = client.Input(0, kPositions[i], object);
                    // The header is a row of zeros followed by the position. With clip planes it
                    // grows by two rows, as VerticesGetTheirDistancesToPlanes shows.
                    EXPECT_THAT(vertices[i].header, ElementsAre(Vec4{}, position));
                    EXPECT_THAT(vertices[i].outputs,
                                ElementsAre(position, client.Input(3, kCoordinates[i], object)));
                }
            }
        }
}

// In registers, except on some chips.
TEST(OpenGLGeometry, ProgramsReadBuffers)
{
    for (const GeometryClient::Chip& chip : kChips) {
        GeometryClient client(chip);
        DeclareRegisters(client);
        // A point has one vertex and the limit is one, which keeps the output small: only the ways
        // by which constants arrive are at stake here.
        client.Declare(Primitive::Point, Topology::PointList, 1);
        client.program->DeclareConstantRegister(0);
        client.program->DeclareConstantBuffer(2);
        client.Write(R"(
            Move o0 = cb2[1].yxwz
            AddFloat o2 = c0, cb2[3]
            EmitVertex
            EndProgram)");
        ASSERT_TRUE(client.Compile());
        // c0 is added to row 3 of the buffer: 10 + 5, 20 + 6, 30 + 7 and 40 + 8 give the 15, 26,
        // 37 and 48 expected below.
        client.constants[0] = {10, 20, 30, 40};
        // Rows 0, 2 and 4 are zero, so an offset that is wrong by one row yields zeros in place of
        // the expected numbers. The reference is to the client's own buffer, which the copy below
        // reads.
        const std::vector<Vec4>& rows = client.buffers[2] = {{}, {1, 2, 3, 4}, {}, {5, 6, 7, 8}, {}};
        // The same rows also go into the surface that the binding table holds for buffer 2, since
        // some chips don't get them in registers. Both copies must agree, or the result would
        // depend on the chip's way of reading.
        const uint32_t place = TestTools::PlainLayout().stages[0].firstConstantBuffer + 2;
        std::vector<uint8_t>& bytes = client.surfaces[place].bytes;
        // The surface must have its size before the copy: five rows of 16 bytes make 80.
        bytes.resize(rows.size() * sizeof(Vec4));
        std::memcpy(bytes.data(), rows.data(), bytes.size());
        for (const Emitted& vertices : client.Run()) {
            ASSERT_EQ(vertices.size(), 1u);
            // Row 1 is {1, 2, 3, 4}, and the swizzle yxwz turns it into {2, 1, 4, 3}.
            EXPECT_THAT(vertices[0].outputs, ElementsAre(Vec4{2, 1, 4, 3}, Vec4{15, 26, 37, 48}));
        }
    }
}

// So many values at a time find no room in the registers of eight objects.
TEST(OpenGLGeometry, LongComputationsTakeThePathWithRoom)
{
    // Each of r0 to r44 is computed before the first of them is consumed, so 45 vectors are live
    // at once. With far fewer, FamC might find room for scalar code and the check of IsScalar
    // would no longer hold.
    constexpr uint32_t kValues = 45;
    for (const GeometryClient::Chip& chip : kChips) {
        GeometryClient client(chip);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        client.Declare(Primitive::Point, Topology::PointList, 1);
        // The loop includes kValues itself, because r45 collects the maximum behind the 45 values
        // r0 to r44.
        for (uint32_t i = 0; i <= kValues; ++i)
            client.program->DeclareTemporaryRegister(i);
        const auto number = [](uint32_t i) { return std::to_string(i); };
        client.Write("Move r0 = v0");
        // Each value depends on the one before and on the input, and the rotation by one component
        // ties the four components together, so none of the chain can be dropped or computed
        // apart.
        for (uint32_t i = 1; i < kValues; ++i)
            client.Write("AddFloat r" + number(i) + " = r" + number(i - 1) + ".yzwx, v0");
        client.Write("Move r" + number(kValues) + " = v0");
        // Consumption runs backwards, from r44 to r0. The value computed first is needed last,
        // which stretches the lifetimes as far as they go. The test in the loop's head ends it
        // after i was 0, without the unsigned counter wrapping into the body.
        for (uint32_t i = kValues; i-- != 0;)
            client.Write("MaximumFloat r" + number(kValues) + " = r" + number(i) + ", -r" + number(kValues) +
                         ".wxyz");
        client.Write("Move o0 = r" + number(kValues) + "\nEmitVertex\nEndProgram");
        ASSERT_TRUE(client.Compile());
        // FamC, which gets scalar code for other points, must fall back here. Only FamD stays
        // scalar.
        EXPECT_EQ(client.IsScalar(), chip.family == RenderCoreFamily::FamD);
        const std::vector<Emitted> objects = client.Run();
        for (uint32_t object = 0; object < objects.size(); ++object) {
            const Vec4 input = client.Input(0, 0, object);
            // From here on the program is repeated on the CPU, step by step and in the same order,
            // so that the floating-point results agree exactly.
            std::vector<Vec4> values = {input};
            for (uint32_t i = 1; i < kValues; ++i) {
                const Vec4 last = values.back();
                // This is the swizzle yzwx: component x takes the last value's y, and w takes its
                // x.
                values.push_back(
                    {last[1] + input[0], last[2] + input[1], last[3] + input[2], last[0] + input[3]});
            }
            Vec4 most = input;
            for (uint32_t i = kValues; i-- != 0;) {
                // A copy is needed, since the loop below overwrites the components of the maximum
                // while later ones still read the old values.
                const Vec4 last = most;
                // The swizzle wxyz takes the component before: for c = 0 the index is 3, which is
                // w, and for c = 1 it is 0, which is x.
                for (uint32_t c = 0; c < 4; ++c)
                    most[c] = std::max(values[i][c], -last[(c + 3) % 4]);
            }
            ASSERT_EQ(objects[object].size(), 1u);
            EXPECT_THAT(objects[object][0].outputs, ElementsAre(most));
        }
    }
}

// Each object emits as many vertices as its primitive's number says, and no more than were declared.
TEST(OpenGLGeometry, ObjectsDecideHowManyVerticesTheyEmit)
{
    const struct
    {
        // The primitive stands last and has a default, so only the cases with patches name it.
        Topology topology;
        // This limit also selects the factor in the program: above 9 each object asks for 10
        // vertices per step of its number, otherwise for 2.
        uint32_t most;
        const char* emit;
        // Gives the mark expected for a vertex by its index. The texts in emit derive the same
        // from r0.y, which counts the vertices, and may use r1.z only, as r1.x and r1.y belong to
        // the loop around them.
        uint32_t (*markOf)(uint32_t vertex);
        Primitive primitive = Primitive::Line;
    } kCases[] = {
        {Topology::LineStrip, 9, R"(
            EmitVertex
            And r1.z = r0.y, 1
            If.NonZero r1.z
                CutPrimitive
            EndIf)",
         [](uint32_t vertex) { return vertex % 2; }},
        {Topology::LineStrip, 70, "EmitVertexThenCut", [](uint32_t) { return 1u; }},
        {Topology::LineStrip, 70, "EmitVertexThenCut", [](uint32_t) { return 1u; }, kPatch7},
        {Topology::PointList, 9, R"(
            And r1.z = r0.y, 1
            If.NonZero r1.z
                EmitVertexStream #3
            Else
                EmitVertexStream #1
            EndIf)",
         [](uint32_t vertex) { return vertex % 2 ? 3u : 1u; }},
        {Topology::TriangleStrip, 9, "EmitVertex", [](uint32_t) { return 0u; }},
        {Topology::TriangleStrip, 9, "EmitVertex", [](uint32_t) { return 0u; }, kPatch7},
    };
    for (const GeometryClient::Chip& chip : kChips)
        for (const auto& test : kCases) {
            SCOPED_TRACE(test.emit);
            GeometryClient client(chip);
            DeclareRegisters(client);
            // With a limit of 9 the objects ask for 0, 2, 4 and so on, so the sixth, which asks
            // for 10, is the first one to be cut short. With 70 the eighth asks for exactly the
            // limit.
            client.Declare(test.primitive, test.topology, test.most);
            // Numbers from 5 on: the first object emits none, the last 14 or 70.
            client.Write(R"(
                AddInt r0.x = primitive0, -5
                MultiplyAddInt r0.x = r0.x, )" +
                         std::to_string(test.most > 9 ? 10 : 2) + R"(, 0
                Move r0.y = 0
                Loop
                    CompareInt.GreaterEqual r1.x = r0.y, r0.x
                    BreakConditional.NonZero r1.x
                    IntToFloat r1.y = r0.y
                    Move o0 = v0@[1]
                    Move o2 = r1.y)");
            // Goes into the loop body after both outputs were written, and before the counter
            // advances, so each vertex carries its own index in all components of o2.
            client.Write(test.emit);
            client.Write(R"(
                    AddInt r0.y = r0.y, 1
                EndLoop
                EndProgram)");
            ASSERT_TRUE(client.Compile());
            const std::vector<Emitted> objects = client.Run();
            for (uint32_t object = 0; object < objects.size(); ++object) {
                const Emitted& vertices = objects[object];
                // Object 3 emits 6 vertices with the small factor and 30 with the large one;
                // object 6 would emit 12 with the small one, and the limit makes that 9.
                const uint32_t emitted = std::min(test.most, object * (test.most > 9 ? 10 : 2));
                // Some chips want something from each thread that ends strips.
                const bool closesStrips =
                    static_cast<CShaderCompiler*>(client.compiler)->flags.Has(Workaround::ClosesOpenStrips) &&
                    test.topology == Topology::LineStrip;
                // On chips with this workaround, an object that emits nothing into a line strip
                // still leaves one vertex. With other topologies and on other chips the count is
                // exact.
                ASSERT_EQ(vertices.size(), closesStrips ? std::max(emitted, 1u) : emitted);
                // The one vertex that may be left by the workaround has no content the program
                // defines, so nothing more is compared.
                if (emitted == 0)
                    continue;
                for (uint32_t i = 0; i < vertices.size(); ++i) {
                    const auto number = static_cast<float>(i);
                    EXPECT_THAT(vertices[i].outputs, ElementsAre(client.Input(0, 1, object),
                                                                 Vec4{number, number, number, number}));
                    // Behind the last one that was declared, a strip ends anyway.
                    if (i + 1 != test.most || test.topology != Topology::LineStrip) {
                        EXPECT_EQ(vertices[i].mark, test.markOf(i)) << i;
                    }
                }
            }
        }
}

// Subroutines emit, and some objects leave the program, or a subroutine, before others do.
TEST(OpenGLGeometry, SubroutinesEmitVertices)
{
    // Both levels matter, because calls and early returns must work whether or not the optimizer
    // has changed the flow of control.
    for (const GeometryClient::Chip& chip : kChips)
        for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
            SCOPED_TRACE(testing::Message()
                         << int(chip.family) << " " << chip.revision << " level " << int(level));
            GeometryClient client(chip);
            DeclareRegisters(client);
            // No object comes near the limit of 9: two calls of two vertices make four at the
            // most, so every difference in the counts stems from the returns.
            client.Declare(Primitive::Line, Topology::LineStrip, 9);
            client.Write(R"(
                Move r0 = 0
                And r1.x = primitive0, 1
                And r1.y = primitive0, 2
                Call #0
                ReturnConditional.NonZero r1.x
                AddInt r0.x = r0.x, 10
                Call #0
                Return
                Label #0
                IntToFloat o2 = r0.x
                Move o0 = v0@[1]
                EmitVertexThenCut
                AddInt r0.x = r0.x, 1
                ReturnConditional.NonZero r1.y
                IntToFloat o2 = r0.x
                EmitVertex
                Return
                EndProgram)");
            ASSERT_TRUE(client.Compile(nullptr, level));
            const std::vector<Emitted> objects = client.Run();
            for (uint32_t object = 0; object < objects.size(); ++object) {
                // Bit 0 of the number makes the main program return after the first call, bit 1
                // makes the subroutine return after its first vertex. Four objects in a row thus
                // cover each combination.
                const uint32_t id = GeometryThread::PrimitiveId(object);
                std::vector<float> numbers;
                std::vector<uint32_t> marks;
                float number = 0;
                // Number 8 has neither bit and gives 0, 1, 11, 12 with the marks 1, 0, 1, 0.
                // Number 5 gives 0 and 1, number 6 gives 0 and 11, and number 7 only 0.
                for (uint32_t call = 0; call < (id & 1 ? 1 : 2); ++call, number += 10) {
                    numbers.push_back(number++);
                    marks.push_back(1);
                    // The increment by 10 still runs after this, as the program's own addition
                    // does between its calls. Number 6 goes from 1 to 11.
                    if (id & 2)
                        continue;
                    numbers.push_back(number);
                    marks.push_back(0);
                }
                EXPECT_EQ(MarksOf(objects[object]), marks);
                // The sizes must agree before the loop below uses an index into both lists.
                ASSERT_EQ(objects[object].size(), numbers.size());
                for (size_t i = 0; i < numbers.size(); ++i)
                    EXPECT_THAT(objects[object][i].outputs,
                                ElementsAre(client.Input(0, 1, object),
                                            Vec4{numbers[i], numbers[i], numbers[i], numbers[i]}));
            }
        }
}

// Behind the last vertex of an object the others go on.
TEST(OpenGLGeometry, FunctionsThatCallThemselvesEmitVertices)
{
    // Object 4 reaches this limit exactly, with 2 * 4 + 1 vertices. Later objects pass it inside
    // the recursion and must stop emitting while the rest of the thread continues.
    constexpr uint32_t kMost = 9;
    for (const GeometryClient::Chip& chip : kChips)
        for (const Primitive primitive : {Primitive::Line, kPatch7})
            for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
                SCOPED_TRACE(testing::Message()
                             << int(chip.family) << " " << chip.revision << " level " << int(level));
                GeometryClient client(chip);
                DeclareRegisters(client);
                client.Declare(primitive, Topology::LineStrip, kMost);
                // Only r0.x counts down, while r0.y keeps the object's number. On the way down the
                // function emits r0.x, and on the way back r0.y with a cut. Object 2 gives 2, 1,
                // 0, 2, 2, where the cuts follow the last two.
                client.Write(R"(
                    AddInt r0 = primitive0, -5
                    Call #0
                    Return
                    Label #0
                    IntToFloat o2 = r0.x
                    Move o0 = v0@[1]
                    EmitVertex
                    If.NonZero r0.x
                        AddInt r0.x = r0.x, -1
                        Call #0
                        IntToFloat o2 = r0.y
                        EmitVertexThenCut
                    EndIf
                    Return
                    EndProgram)");
                ASSERT_TRUE(client.Compile(nullptr, level));
                const std::vector<Emitted> objects = client.Run();
                for (uint32_t object = 0; object < objects.size(); ++object) {
                    // Object n emits n + 1 vertices going down and n coming back. For object 7
                    // that would be 15, of which 9 remain.
                    const uint32_t count = std::min(2 * object + 1, kMost);
                    ASSERT_EQ(objects[object].size(), count);
                    for (uint32_t i = 0; i < count; ++i) {
                        if (i + 1 != count) { // where the last strip ends anyway
                            EXPECT_EQ(objects[object][i].mark, i > object);
                        }
                        // The first n + 1 vertices count down from n to 0, and those behind them
                        // all carry n. The subtraction can't wrap, because it is used only while i
                        // is at most the object's number.
                        EXPECT_EQ(objects[object][i].outputs[1][0], i > object ? object : object - i);
                    }
                }
            }
}

// Programs name vertices and inputs at run time; and instances share their primitive. Where the payload has
// no room for all vertices, the kernel fetches them.
TEST(OpenGLGeometry, ProgramsChooseAmongVertices)
{
    // Both follow the scheme of kPatch7: the value is the number of points plus 6.
    constexpr auto kPatch6 = Primitive{12}, kPatch20 = Primitive{26};
    const struct
    {
        Primitive primitive;
        uint32_t instances;
        // These are never read by the program. They only enlarge each vertex, so that the payload
        // runs out of room with fewer vertices.
        uint32_t moreInputs;
    } kCases[] = {{Primitive::Triangle, 1, 0},
                  {Primitive::TriangleAdjacency, 8, 0},
                  {Primitive::TriangleAdjacency, 1, 16},
                  {kPatch6, 1, 0},
                  {kPatch6, 1, 3},
                  {kPatch20, 1, 0},
                  {kPatch20, 1, 3},
                  {kPatch20, 5, 0},
                  {kPatch20, 5, 9}};
    for (const GeometryClient::Chip& chip : kChips)
        for (const auto& test : kCases) {
            SCOPED_TRACE(testing::Message() << int(chip.family) << " " << chip.revision << " primitive "
                                            << int(test.primitive) << " instances " << test.instances);
            GeometryClient client(chip);
            DeclareRegisters(client);
            // The instance number is declared only where the program reads it, which it does only
            // when there is more than one instance.
            if (test.instances > 1)
                client.program->DeclareInvocationID();
            client.program->DeclareInvocationCount(test.instances);
            for (uint32_t i = 0; i < test.moreInputs; ++i)
                client.program->DeclareInput(4 + i, Usage::None, Mask::XYZW);
            client.Declare(test.primitive, Topology::PointList, 3);
            // Whichever number it is, the program then reduces it to 0 or 1: the mask leaves 0 to
            // 3, and the minimum turns 2 and 3 into 1. So no index goes beyond vertex 2, which the
            // triangles have, too.
            client.Write(test.instances > 1 ? "Move r0.x = instance0" : "AddInt r0.x = primitive0, -5");
            client.Write(R"(
                And r0.x = r0.x, 3
                MinimumInt r0.x = r0.x, 1
                Move o0 = v0@[r0.x+1]
                Move o2 = v3@[0]
                EmitVertex
                Move o2 = v3@[r0.x]
                EmitVertex
                MultiplyAddInt r0.y = r0.x, 3, 0
                Move o2 = v0[r0.y]@[1]
                EmitVertex
                EndProgram)");
            // The program picks register 0 or 3 by r0.y, so the whole range from 0 to 3 is
            // declared as indexed. This has to happen before Compile, but may follow the text.
            client.program->DeclareIndexedInput(0, 3);
            ASSERT_TRUE(client.Compile());
            client.finishedThreads = test.instances / 2; // this one is the last
            const std::vector<Emitted> objects = client.Run();
            for (uint32_t object = 0; object < objects.size(); ++object) {
                // The same mask and minimum as in the program: objects 0 and 4 get 0, the others
                // in between get 1.
                const uint32_t vertex = std::min(object & 3, 1u);
                ASSERT_EQ(objects[object].size(), 3u);
                // o0 is written once, from vertex 1 or 2, and must still be there in the second
                // and third vertex.
                const Vec4 position = client.Input(0, 1 + vertex, object);
                EXPECT_THAT(objects[object][0].outputs, ElementsAre(position, client.Input(3, 0, object)));
                EXPECT_THAT(objects[object][1].outputs,
                            ElementsAre(position, client.Input(3, vertex, object)));
                // Here the register varies and the vertex is fixed: r0.y is 0 or 3, always read
                // from vertex 1.
                EXPECT_THAT(objects[object][2].outputs,
                            ElementsAre(position, client.Input(3 * vertex, 1, object)));
            }
        }
}

// An index may be what the thread knows of its objects, or a constant.
TEST(OpenGLGeometry, ProgramsChooseInputsByTheNumberOfThePrimitive)
{
    // Object n reads register n, so there must be as many registers as a thread can have objects:
    // numbers 5 to 12 choose inputs 0 to 7.
    constexpr uint32_t kInputs = 8;
    for (const GeometryClient::Chip& chip : kChips)
        for (const Primitive primitive : {Primitive::Triangle, kPatch7})
            for (const uint32_t moreInputs : {0, 20}) { // with so many, FamA and FamB fetch them
                SCOPED_TRACE(testing::Message()
                             << int(chip.family) << " " << chip.revision << " " << moreInputs);
                GeometryClient client(chip);
                DeclareRegisters(client);
                // Starts at 1, because input 0 keeps the usage as position that DeclareRegisters
                // gave it.
                for (uint32_t i = 1; i < kInputs + moreInputs; ++i)
                    client.program->DeclareInput(i, Usage::None, Mask::XYZW);
                client.program->DeclareIndexedInput(0, kInputs);
                client.program->DeclareInvocationID(); // 0 where there is one
                client.program->DeclareConstantRegister(1);
                // The program uses these as integers, so their bits are put into the vector
                // unchanged. Converted to floats, the 2 and the 1 would be huge indices.
                client.constants[1] = std::bit_cast<Vec4>(std::array<uint32_t, 4>{0, 2, 1, 3});
                // With a single instance, instance0 is 0, and r0.x becomes 0 + 1. All vertices
                // chosen in this program are therefore vertex 1, and only the registers differ.
                client.Declare(primitive, Topology::PointList, 1);
                client.Write(R"(
                    Move o0 = v0[primitive0.z-5]@[1]
                    AddInt r0.x = instance0, c1.z
                    AddFloat o2 = v0[c1.y+1]@[c1.z], v0@[r0.x]
                    EmitVertex
                    EndProgram)");
                ASSERT_TRUE(client.Compile());
                const std::vector<Emitted> objects = client.Run();
                for (uint32_t object = 0; object < objects.size(); ++object) {
                    ASSERT_EQ(objects[object].size(), 1u);
                    // c1.y + 1 is 3 and c1.z is 1, so the first summand is register 3 of vertex 1;
                    // the second, v0 at r0.x, is register 0 of the same vertex.
                    Vec4 sum = client.Input(3, 1, object);
                    for (uint32_t c = 0; c < 4; ++c)
                        sum[c] += client.Input(0, 1, object)[c];
                    // The register equals the object's index, since the program subtracts 5 from
                    // numbers that start at 5.
                    EXPECT_THAT(objects[object][0].outputs,
                                ElementsAre(client.Input(object, 1, object), sum));
                }
            }
}

// An input may choose, too. Instances share theirs, which then lie side by side.
TEST(OpenGLGeometry, InputsChooseVertices)
{
    for (const GeometryClient::Chip& chip : kChips)
        for (const uint32_t instances : {1, 2}) {
            SCOPED_TRACE(testing::Message() << int(chip.family) << " " << chip.revision << " " << instances);
            GeometryClient client(chip);
            DeclareRegisters(client);
            if (instances > 1)
                client.program->DeclareInvocationID();
            client.program->DeclareInvocationCount(instances);
            // The index comes out of this input, whose value the program reads from vertex 0 as an
            // integer without converting it.
            client.program->DeclareInput(28, Usage::None, Mask::XYZW);
            client.Declare(Primitive::Triangle, Topology::PointList, 1);
            client.Write(R"(
                Move o0 = v0@[v28.x-1133281279]
                Move o2 = v3@[1]
                EmitVertex
                EndProgram)"); // the bits of 281.0 come to 1
            ASSERT_TRUE(client.Compile());
            client.finishedThreads = instances / 2;
            // Only the first object is compared. The number subtracted in the program fits the
            // bits of that object's input, so it says nothing about what the others choose.
            const Emitted vertices = client.Run()[0];
            ASSERT_EQ(vertices.size(), 1u);
            EXPECT_THAT(vertices[0].outputs, ElementsAre(client.Input(0, 1, 0), client.Input(3, 1, 0)));
        }
}

// Programs may name a vertex that their primitives don't have, and get the last one, wherever inputs lie.
TEST(OpenGLGeometry, TheLastVertexStandsForThoseThatAreMissing)
{
    for (const GeometryClient::Chip& chip : kChips)
        for (const uint32_t moreInputs : {0, 27})
            for (const uint32_t instances : {1, 2}) {
                SCOPED_TRACE(testing::Message() << int(chip.family) << " " << chip.revision << " "
                                                << moreInputs << " " << instances);
                GeometryClient client(chip);
                DeclareRegisters(client);
                // With 27 more, the inputs reach from 4 to 30, which makes six vertices too large
                // for the payload on some chips. The clamp has to work on fetched vertices as well
                // as on those in registers.
                for (uint32_t i = 0; i < moreInputs; ++i)
                    client.program->DeclareInput(4 + i, Usage::None, Mask::XYZW);
                client.program->DeclareInvocationCount(instances);
                client.Declare(Primitive::TriangleAdjacency, Topology::PointList, 1);
                // A triangle with adjacency has vertices 0 to 5. So v0 names the last one
                // properly, while v3 names one behind it and must get vertex 5 as well.
                client.Write("Move o0 = v0@[5]\nMove o2 = v3@[6]\nEmitVertex\nEndProgram");
                ASSERT_TRUE(client.Compile());
                client.finishedThreads = instances / 2;
                const std::vector<Emitted> objects = client.Run();
                for (uint32_t object = 0; object < objects.size(); ++object) {
                    ASSERT_EQ(objects[object].size(), 1u);
                    EXPECT_THAT(objects[object][0].outputs,
                                ElementsAre(client.Input(0, 5, object), client.Input(3, 5, object)));
                }
            }
}

// Six vertices and all constants would fill the payload: the program then fetches the vertices.
TEST(OpenGLGeometry, ManyConstantsLeaveRoomToWork)
{
    constexpr uint32_t kInputs = 16;
    for (const GeometryClient::Chip& chip : kChips)
        for (const uint32_t constants : {56, 58, 96}) {
            SCOPED_TRACE(testing::Message() << int(chip.family) << " " << chip.revision << " " << constants);
            GeometryClient client(chip);
            DeclareRegisters(client);
            // Declares 0 and 3 once more, and 0 therefore keeps its usage as position here.
            for (uint32_t i = 0; i < kInputs; ++i)
                client.program->DeclareInput(i, i == 0 ? Usage::Position : Usage::None, Mask::XYZW);
            client.Declare(Primitive::TriangleAdjacency, Topology::PointList, 1);
            client.Write("Move r0 = 0");
            float sum = 0;
            // Every constant takes part in the sum, so none can be left out of the program, and
            // one that is missing or read twice changes the result.
            for (uint32_t i = 0; i < constants; ++i) {
                client.program->DeclareConstantRegister(i);
                const float value = 1 + i;
                client.constants[i] = {value, value, value, value};
                // The sums are small whole numbers, 1596 for 56 constants and 4656 for 96, which
                // floats hold exactly. The comparison needs no tolerance.
                sum += value;
                client.Write("AddFloat r0 = r0, c" + std::to_string(i));
            }
            // The highest register of the last vertex lies furthest back among the inputs, so it
            // is the first to suffer if they are laid out or fetched wrongly.
            client.Write("Move o0 = v15@[5]\nMove o2 = r0\nEmitVertex\nEndProgram");
            ASSERT_TRUE(client.Compile());
            const std::vector<Emitted> objects = client.Run();
            for (uint32_t object = 0; object < objects.size(); ++object) {
                ASSERT_EQ(objects[object].size(), 1u);
                EXPECT_THAT(objects[object][0].outputs,
                            ElementsAre(client.Input(15, 5, object), Vec4{sum, sum, sum, sum}));
            }
        }
}

// Of two instances one chooses a vertex while the other one is switched off.
TEST(OpenGLGeometry, InstancesChooseVerticesInDifferentBranches)
{
    for (const GeometryClient::Chip& chip : kChips)
        for (const uint32_t moreInputs : {0, 27}) { // with so many, FamA and FamB fetch them
            SCOPED_TRACE(testing::Message() << int(chip.family) << " " << chip.revision << " " << moreInputs);
            GeometryClient client(chip);
            DeclareRegisters(client);
            for (uint32_t i = 0; i < moreInputs; ++i)
                client.program->DeclareInput(4 + i, Usage::None, Mask::XYZW);
            client.program->DeclareInvocationID();
            client.program->DeclareInvocationCount(2);
            client.Declare(Primitive::TriangleAdjacency, Topology::PointList, 1);
            // In the else branch r0.x is 0, so even instances read vertex 1. The odd ones are
            // switched off there with r0.x = 1; an index taken from them would choose vertex 2,
            // which no instance expects.
            client.Write(R"(
                And r0.x = instance0, 1
                If.NonZero r0.x
                    Move o2 = v3@[3]
                Else
                    Move o2 = v3@[r0.x+1]
                EndIf
                Move o0 = v0@[0]
                EmitVertex
                EndProgram)");
            ASSERT_TRUE(client.Compile());
            const std::vector<Emitted> objects = client.Run();
            for (uint32_t object = 0; object < objects.size(); ++object) {
                ASSERT_EQ(objects[object].size(), 1u);
                EXPECT_THAT(
                    objects[object][0].outputs,
                    ElementsAre(client.Input(0, 0, object), client.Input(3, object % 2 ? 3 : 1, object)));
            }
        }
}

// The client's planes clip, and every other triangle of a strip is turned back.
TEST(OpenGLGeometry, VerticesGetTheirDistancesToPlanes)
{
    InputState state = {};
    // Planes 0, 2 and 4 are on. The gaps between them show whether a distance goes to the slot of
    // its plane or merely to the next free one.
    state.clipPlanes = 0b10101;
    for (const GeometryClient::Chip& chip : kChips) {
        GeometryClient client(chip);
        DeclareRegisters(client);
        client.Declare(Primitive::Point, Topology::PointList, 1);
        client.Write(R"(
            Move o0 = v0
            Move o2 = v3
            EmitVertex
            EndProgram)");
        ASSERT_TRUE(client.Compile(&state));
        // The equations are packed: one row for each plane that is on, in ascending order, with no
        // rows for planes 1 and 3.
        client.driverConstants = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 1}};
        const std::vector<Emitted> objects = client.Run();
        for (uint32_t object = 0; object < objects.size(); ++object) {
            const Vec4 p = client.Input(0, 0, object);
            ASSERT_EQ(objects[object].size(), 1u);
            // Each distance is the dot product of position and plane. Plane 0 yields p[0], plane 2
            // yields p[1], and plane 4 yields p[2] + p[3], which opens the second row of
            // distances. Slots of planes that are off hold 0.
            EXPECT_THAT(objects[object][0].header,
                        ElementsAre(Vec4{}, p, Vec4{p[0], 0, p[1], 0}, Vec4{p[2] + p[3]}));
        }
    }
}

// Every other triangle of a strip arrives with its vertices in another order.
TEST(OpenGLGeometry, TrianglesOfStripsAreTurnedBack)
{
    const struct
    {
        Primitive primitive;
        uint32_t topology;
        // Must agree with the topology: it is true for 5 and 12 and false for 4. Lists arrive in
        // their proper order and must not be turned.
        bool isStrip;
        uint32_t instances = 1;
        uint32_t moreInputs = 0;  // so many that most chips fetch them
        uint32_t moreOutputs = 0; // among which the program chooses, so that FamC takes the other path
    } kCases[] = {{Primitive::Triangle, 5, true},
                  {Primitive::Triangle, 4, false},
                  {Primitive::Triangle, 5, true, 2},
                  {Primitive::Triangle, 5, true, 1, 1},
                  {Primitive::Triangle, 5, true, 2, 1},
                  {Primitive::Triangle, 5, true, 1, 40},
                  {Primitive::Triangle, 4, false, 1, 40},
                  {Primitive::Triangle, 5, true, 2, 70},
                  {Primitive::TriangleAdjacency, 12, true},
                  {Primitive::TriangleAdjacency, 12, true, 1, 1},
                  {Primitive::TriangleAdjacency, 12, true, 1, 20},
                  {Primitive::TriangleAdjacency, 12, true, 2, 40},
                  {Primitive::Triangle, 5, true, 1, 0, 9},
                  {Primitive::Triangle, 5, true, 1, 40, 9},
                  {Primitive::Triangle, 5, true, 2, 0, 9}};
    for (const GeometryClient::Chip& chip : kChips)
        for (const auto& test : kCases) {
            SCOPED_TRACE(testing::Message()
                         << int(chip.family) << " " << chip.revision << " topology " << test.topology
                         << " instances " << test.instances << " inputs " << test.moreInputs);
            GeometryClient client(chip);
            DeclareRegisters(client);
            for (uint32_t i = 0; i < test.moreInputs; ++i)
                client.program->DeclareInput(4 + i, Usage::None, Mask::XYZW);
            // These are o3 and those behind it, up to o11 for nine.
            for (uint32_t i = 0; i < test.moreOutputs; ++i)
                client.program->DeclareOutput(3 + i, Usage::TextureCoordinate, 0, Mask::XYZW);
            client.program->DeclareInvocationCount(test.instances);
            client.Declare(test.primitive, Topology::PointList, 2);
            client.Write(R"(
                Move o0 = v0@[0]
                Move o2 = v3@[2]
                EmitVertex)");
            // Of those that the client binds, the kernel may read all to choose one.
            client.Write(test.moreInputs < 30 ? "MinimumInt r0.x = primitive0, 1" : "Move r0.x = 1");
            // Numbers start at 5, so the minimum with 1 is 1, the same as the constant of the
            // other form. Vertex 1 is what the checks expect in either case.
            client.Write("Move o0 = v0@[r0.x]");
            if (test.moreOutputs != 0) {
                // The range runs from o3 to the last one declared, and the masked number picks o3
                // to o6 from it.
                client.program->DeclareIndexedOutput(3, 2 + test.moreOutputs);
                client.Write("And r0.y = primitive0, 3\nMove o3[r0.y] = v0@[2]");
            }
            client.Write("EmitVertex\nEndProgram");
            ASSERT_TRUE(client.Compile());
            // Choosing among outputs at run time takes FamC off the scalar path, while many inputs
            // or a second instance don't.
            EXPECT_EQ(client.IsScalar(), chip.family == RenderCoreFamily::FamD ||
                                             (chip.family == RenderCoreFamily::FamC && !test.moreOutputs));
            // The client's topology is set only after Compile, so one program must serve strips
            // and lists and can tell them apart only when it runs.
            client.topology = test.topology;
            // Other chips do it themselves, which the record asks of those that could leave it.
            const bool rotates =
                client.family == RenderCoreFamily::FamA || client.output->core->reorders == 0;
            const uint32_t vertices = test.primitive == Primitive::Triangle ? 3 : 6;
            const std::vector<Emitted> objects = client.Run();
            for (uint32_t object = 0; object < objects.size(); ++object) {
                // Instances share one primitive, so all objects then have the number of the first.
                const uint32_t primitive = test.instances > 1 ? 0 : object;
                // Numbers start at 5, which is odd: object 0 is turned, object 1 is not. With
                // several instances all of them are.
                const bool isTurned = GeometryThread::PrimitiveId(primitive) % 2 && test.isStrip && rotates;
                const auto original = [&](uint32_t vertex) {
                    // A turned triangle is moved by one corner, which is one vertex, or two with
                    // adjacency: vertex 0 of the program is 2 of 3, or 4 of 6. Adding the number
                    // of vertices first keeps the unsigned difference from wrapping, which would
                    // spoil the remainder.
                    return (vertex + vertices - (isTurned ? vertices / 3 : 0)) % vertices;
                };
                ASSERT_EQ(objects[object].size(), 2u);
                const auto outputs = [&](uint32_t vertex) {
                    const std::vector<Vec4>& all = objects[object][vertex].outputs;
                    // Only o0 and o2 are compared here. Of the additional outputs the program
                    // writes a single one, which has its own check below.
                    return std::vector<Vec4>(all.begin(), all.begin() + 2);
                };
                const Vec4 last = client.Input(3, original(2), object);
                EXPECT_THAT(outputs(0), ElementsAre(client.Input(0, original(0), object), last));
                EXPECT_THAT(outputs(1), ElementsAre(client.Input(0, original(1), object), last));
                if (test.moreOutputs != 0) {
                    // Index 2 is o3, as o0 and o2 come before it. Number 6 leaves the remainder 2
                    // and so writes o5, which is index 4.
                    EXPECT_EQ(objects[object][1].outputs[2 + GeometryThread::PrimitiveId(primitive) % 4],
                              client.Input(0, original(2), object));
                }
            }
        }
}

// The last ones lie further behind than a message can say.
TEST(OpenGLGeometry, ThousandVerticesLeaveOneAfterTheOther)
{
    constexpr uint32_t kMost = 1024;
    for (const GeometryClient::Chip& chip : kChips)
        for (const Primitive primitive : {Primitive::Point, kPatch7}) {
            SCOPED_TRACE(testing::Message() << int(chip.family) << " " << int(primitive));
            GeometryClient client(chip);
            client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
            client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
            client.Declare(primitive, Topology::LineStrip, kMost);
            // The whole input is moved just once. Later only x changes, so y, z and w have to
            // survive more than a thousand emissions.
            std::string text = "Move o0 = v0\n";
            // There is no loop in the program: each vertex has its own instructions, and its
            // position in the output is known when the program is compiled. Vertices 2, 7, 12 and
            // so on end a strip.
            for (uint32_t i = 0; i < kMost; ++i)
                text += "Move o0.x = " + std::to_string(i) + ".0\n" +
                        (i % 5 == 2 ? "EmitVertexThenCut\n" : "EmitVertex\n");
            client.Write(text + "EndProgram");
            ASSERT_TRUE(client.Compile());
            const std::vector<Emitted> objects = client.Run();
            for (uint32_t object = 0; object < objects.size(); ++object) {
                ASSERT_EQ(objects[object].size(), kMost);
                Vec4 position = client.Input(0, 0, object);
                for (uint32_t i = 0; i < kMost; ++i) {
                    position[0] = static_cast<float>(i);
                    // Asserts, so that one wrong offset ends the test at the first bad vertex and
                    // doesn't report each of the following ones.
                    ASSERT_THAT(objects[object][i].outputs, ElementsAre(position));
                    ASSERT_EQ(objects[object][i].mark, i % 5 == 2);
                }
            }
        }
}

TEST(OpenGLGeometry, ThirtyTwoInstancesHaveNumbers)
{
    // 32 is the largest number of instances that compiles, and 33 must be refused by Compile
    // itself.
    for (const GeometryClient::Chip& chip : kChips)
        for (const uint32_t instances : {32, 33}) {
            GeometryClient client(chip);
            DeclareRegisters(client);
            client.program->DeclareInvocationCount(instances);
            client.Declare(Primitive::Point, Topology::PointList, 1);
            client.Write("Move o0 = v0@[0]\nEmitVertex\nEndProgram");
            EXPECT_EQ(client.Compile(), instances == 32);
        }
}

TEST(OpenGLGeometry, CutsWithoutVerticesAndTooManyVertices)
{
    for (const GeometryClient::Chip& chip : kChips) {
        GeometryClient client(chip);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        // The limit of 1024 only reserves room. The count that is read back must be zero, even
        // though the program does cut.
        client.Declare(Primitive::Triangle, Topology::TriangleStrip, 1024);
        client.Write("CutPrimitive\nEndProgram");
        ASSERT_TRUE(client.Compile());
        for (const Emitted& vertices : client.Run())
            EXPECT_TRUE(vertices.empty());
        // The same client compiles again with an absurd limit. Computing the size of the output
        // from it must end in a failure, not in an overflow that looks like a small size.
        client.program->DeclareMaxOutputVertexCount(~0u);
        EXPECT_FALSE(client.Compile());
    }
}

TEST(OpenGLGeometry, ProgramsReadAndWriteBuffers)
{
    constexpr uint32_t kUAV = 0, kResource = 32; // in the binding table
    // Of large patches, FamA and FamB take one at a time.
    constexpr auto kLargePatch = static_cast<Primitive>(static_cast<uint32_t>(Primitive::Patch1) + 16);
    // The indices select one chip of each family. FamA and FamB run twice, since the size of the
    // patch decides how many objects share a thread.
    const std::pair<GeometryClient::Chip, Primitive> kRuns[] = {
        {kChips[0], Primitive::Triangle}, {kChips[0], kLargePatch},         {kChips[2], Primitive::Triangle},
        {kChips[2], kLargePatch},         {kChips[4], Primitive::Triangle}, {kChips[5], Primitive::Triangle}};
    for (const auto& [chip, primitive] : kRuns) {
        SCOPED_TRACE(testing::Message() << int(chip.family) << " primitive " << int(primitive));
        // Programs for FamA only load here, so the UAV is neither declared nor named in their
        // text.
        const bool writes = chip.family != RenderCoreFamily::FamA;
        GeometryClient client(chip);
        DeclareRegisters(client);
        client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Buffer, SHADER_RESOURCE_RETURN_TYPE::Raw);
        if (writes)
            client.program->DeclareUAVRaw(0, false);
        client.Declare(primitive, Topology::PointList, 1);
        // A shift by 4 gives each primitive 16 bytes of its own, so objects of one thread don't
        // disturb each other. The second load fills only y and z, and its swizzle swaps the two
        // middle dwords: r1 holds dwords 0, 2, 1, 3.
        client.Write(R"(
            ShiftLeft r0 = primitive0.x, 4
            LoadRaw r1 = r0.x, t0
            LoadRaw r1.yz = r0.y, t0.xzyw
            Move o0 = r1)" +
                     std::string(writes ? R"(
            StoreRaw u0.xyz = r0.x, r1.wzyx
            AtomicReturnAdd r1.y, u0 = r0.x, 1
            AddInt o0.x = r1.y, 1)"
                                        : "") +
                     "\nEmitVertex\nEndProgram");
        ASSERT_TRUE(client.Compile());
        std::vector<uint32_t> dwords;
        // 64 dwords are 16 groups of four, enough for the numbers 5 to 12, which reach up to dword
        // 51. All values differ, so a load from the wrong place is noticed.
        for (uint32_t i = 0; i < 64; ++i)
            dwords.push_back(0x3F800000 + i);
        client.surfaces[kResource] = client.surfaces[kUAV] = TestTools::Surface::Buffer(dwords);
        const std::vector<Emitted> objects = client.Run();
        for (uint32_t object = 0; object < objects.size(); ++object) {
            const uint32_t first = 4 * TestTools::GeometryThread::PrimitiveId(object);
            // This is r1 after both loads, with the middle dwords exchanged.
            std::array<uint32_t, 4> expected = {dwords[first], dwords[first + 2], dwords[first + 1],
                                                dwords[first + 3]};
            if (writes) {
                // The store puts w of r1, which is dword 3, into the first place, and the atomic
                // addition then adds 1 to it. In the other order the store would wipe out the
                // addition.
                EXPECT_EQ(client.surfaces[kUAV].Dword(first), expected[3] + 1);
                EXPECT_EQ(client.surfaces[kUAV].Dword(first + 1), expected[2]);
                EXPECT_EQ(client.surfaces[kUAV].Dword(first + 2), expected[1]);
                // The store's mask is xyz, so the fourth dword must keep what it had.
                EXPECT_EQ(client.surfaces[kUAV].Dword(first + 3), dwords[first + 3]);
                // The atomic returns the value from before its addition. The program adds 1 to
                // that, which gives what the buffer now holds.
                expected[0] = expected[3] + 1;
            }
            ASSERT_EQ(objects[object].size(), 1u);
            // Compared as integers, bit by bit, because the outputs only carry the loaded dwords.
            EXPECT_EQ(std::bit_cast<decltype(expected)>(objects[object][0].outputs[0]), expected);
        }
    }
}

// A message has one index for all objects: that of one which the branch lets through.
TEST(OpenGLGeometry, ProgramsChooseBuffersToWriteInBranches)
{
    // Buffer 2 can be reached only through the addition inside the branch. An index taken from the
    // first object, which skips the branch, would be 0 and hit another buffer.
    constexpr uint32_t kBuffers = 4, kChosen = 2;
    for (const GeometryClient::Chip& chip : kChips)
        for (const std::string text : {"StoreRaw u0[r0.x].x = 0, 1", "AtomicAdd u0[r0.x] = 0, 1",
                                       "AtomicReturnAdd r2.x, u0[r0.x] = 0, 1"}) {
            if (chip.family == RenderCoreFamily::FamA) // whose vec4 programs write nothing
                continue;
            SCOPED_TRACE(testing::Message() << text << ", family " << int(chip.family));
            GeometryClient client(chip);
            DeclareRegisters(client);
            // r2 receives the result of AtomicReturnAdd. DeclareRegisters stops at r1.
            client.program->DeclareTemporaryRegister(2);
            for (uint32_t i = 0; i < kBuffers; ++i)
                client.program->DeclareUAVRaw(i, false);
            client.Declare(Primitive::Triangle, Topology::PointList, 1);
            // For number 6 the comparison gives a mask, from which r0 keeps 1, and the branch adds
            // 1 to reach buffer 2. All three instructions leave a 1 in its first dword, as the
            // buffers start with zeros.
            client.Write("CompareInt.Equal r1 = primitive0, 6\n" // the second object
                         "And r0 = r1, 1\n"
                         "If.NonZero r1.x\n"
                         "    AddInt r0.x = r0.x, 1\n" +
                         text + "\nEndIf\nMove o0 = r1\nEmitVertex\nEndProgram");
            ASSERT_TRUE(client.Compile());
            for (uint32_t i = 0; i < kBuffers; ++i)
                client.surfaces[i] = TestTools::Surface::Zeros(4);
            // A thread with a single object has only number 5, which doesn't enter the branch.
            // Then no buffer may change.
            const bool hasSecond = client.Run().size() > 1;
            for (uint32_t i = 0; i < kBuffers; ++i)
                EXPECT_EQ(client.surfaces[i].Dword(0), hasSecond && i == kChosen) << "buffer " << i;
        }
}

// Without outputs, and without a program that emits anything, one vertex of zeros passes; a primitive that
// can never be complete gives none.
TEST(OpenGLGeometry, ProgramsWithoutVertices)
{
    for (const GeometryClient::Chip& chip : kChips)
        for (const bool hasOutputs : {false, true}) {
            GeometryClient client(chip);
            client.program->DeclareInput(1, Usage::Position, Mask::XYZW);
            if (hasOutputs)
                client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
            // The limit of two is what matters for the strip: a triangle needs three vertices, so
            // whatever the program emits, none can be completed and the emission leaves nothing
            // behind.
            client.Declare(Primitive::Triangle, hasOutputs ? Topology::TriangleStrip : Topology::PointList,
                           2);
            // Declarations alone don't make a program. The failed attempt must not spoil the
            // client, which compiles properly once the text is there.
            EXPECT_FALSE(client.Compile()) << "there is no program yet";
            client.Write(hasOutputs ? "EmitVertex\nEndProgram" : "EndProgram");
            ASSERT_TRUE(client.Compile());
            for (const Emitted& vertices : client.Run()) {
                // The program with an output does emit and yet gives nothing; the one without
                // outputs never emits and yet gives one vertex, whose single output row is zero.
                ASSERT_EQ(vertices.size(), hasOutputs ? 0u : 1u);
                for (const EmittedVertex& vertex : vertices)
                    EXPECT_THAT(vertex.outputs, ElementsAre(Vec4{}));
            }
        }
}

} // namespace
} // namespace OXA
