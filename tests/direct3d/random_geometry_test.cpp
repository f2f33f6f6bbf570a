// Random geometry shaders of Direct3D 10 and 11, in bytecode: what they emit for each triangle, with its cuts
// and streams, is what the program says.
#include "frontend/geometry_thread.h"
#include "frontend/random_pipelines.h"
#include "frontend/random_vertices.h"
#include "shader/geometry_shader.h"

namespace OXA::TestTools::RandomShaders {
namespace {

// Random geometry programs are checked against a simulation of what they emit. Make picks inputs,
// topology, streams and limits from the seed, writes the bytecode, and collects for each object
// the vertices that should come out, cut to the declared maximum. FaultOf compiles the program,
// runs it in a GeometryThread, in some cases a second time with its first program, and lets
// CompareVertices hold the emitted vertices against those lists. InputOf gives the simulation its
// inputs, which must match those of the thread, and w of temporary 6 carries the number of the
// object in bytecode and lanes alike.
struct Topology
{
    uint32_t code; // in bytecode
    uint32_t vertices;
};
// The second number is also the fewest vertices that make a primitive; a program whose maximum is
// lower is expected to give none.
constexpr Topology kTopologies[] = {{1, 1}, {3, 2}, {5, 3}}; // points, and strips of lines or triangles

// Codes 6 and 7 are lines and triangles with their neighbours, of 4 and 6 vertices; beyond them, 7
// + n is a patch of n control points.
constexpr Topology kInputs[] = {{3, 3}, {1, 1},     {2, 2},       {6, 4},
                                {7, 6}, {7 + 5, 5}, {7 + 16, 16}, {7 + 32, 32}};

struct TriangleProgram : Program
{
    Topology input = kInputs[0]; // from the sixth on patches of so many points
    Topology topology = kTopologies[0];
    // Make sets this for points alone, the one topology for which Direct3D 11 allows several
    // streams.
    bool hasStreams = false;
    uint32_t mostVertices = 1, instances = 1;
    bool hasMemory = false;
    LaneMask full = 0; // had emitted all that they may, before the program ended
    VertexUse use = {};

    bool HasStrips() const { return topology.vertices != 1; }
};

struct Triangles
{
    using Program = TriangleProgram;
    using Shader = CGeometryShader;
    static constexpr uint32_t kObjects = 8, kRegisters = 3,
                              kObjectStep = 1000; // which follow from the first input

    // The shape follows from arithmetic on the seed and not from draws, so seeds in a row go
    // through the combinations; the generator draws the statements. The callbacks refer to
    // program, so its input, limits and instances have to be set before the generator writes.
    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        constexpr uint32_t kMost[] = {1, 2, 3, 5, 9, 32, 33, 64, 65, 129};
        Program program{{ProgramFor(ProgramType::Geometry, seed)}};
        const bool isPlain = seed % 4 == 0; // emits one vertex for each triangle
        if (!isPlain) {
            // Seed 27, for example: 27 / 4 = 6 gives entry 0, points; 27 / 16 = 1 is odd and gives
            // streams; 27 / 8 = 3 gives at most 5 vertices; and 27 % 4 = 3 gives 1 + 6 % 5 = 2
            // instances.
            program.topology = kTopologies[seed / 4 % std::size(kTopologies)];
            program.hasStreams = !program.HasStrips() && seed / 16 % 2 != 0;
            program.mostVertices = kMost[seed / 8 % std::size(kMost)];
            program.instances = seed % 4 == 3 ? 1 + seed / 4 % 5 : 1;
        }
        const auto emit = [&](BytecodeProgram& code, uint32_t stream, bool cuts) {
            if (program.hasStreams)
                code.Add(cuts ? Opcode::EmitThenCutStream : Opcode::EmitStream,
                         {MakeOperand(Stream, 0, {stream})});
            else
                code.Add(cuts ? Opcode::EmitThenCut : Opcode::Emit);
        };
        // Of six kinds, 0 cuts, 1 emits and cuts, 2 may emit in a loop, and the rest emit once.
        // The returned step changes the vertices of the lanes in the same way, with the outputs as
        // they are at that moment.
        const auto writeVertex = [&](RandomBytecode& generator, BytecodeProgram& code) -> LaneStep {
            const uint32_t kind = generator.Below(6), stream = program.hasStreams ? generator.Below(4) : 0;
            if (kind == 0) {
                program.hasStreams ? code.Add(Opcode::CutStream, {MakeOperand(Stream, 0, {stream})})
                                   : code.Add(Opcode::Cut);
                return [](LanesState& state, LaneMask lanes) {
                    // A cut before the first vertex has nothing to end and leaves the lane as it
                    // is.
                    ForEachLane(lanes, [&](uint32_t i) {
                        if (!state.lanes[i].vertices.empty())
                            state.lanes[i].vertices.back().isLast = true;
                    });
                };
            }
            // A loop may leave it to the last vertex to end it.
            if (kind == 2 && !program.hasMemory && program.mostVertices >= program.topology.vertices) {
                // The loop has no way out of its own: it ends because the program ends at its
                // maximum of vertices. With a maximum of 5 and 2 vertices emitted, the step adds 3
                // equal ones; std::max keeps a longer list from being shortened. The lanes go on
                // after the loop, and what they add is cut off at the end of Make.
                code.Add(Opcode::Loop);
                emit(code, stream, false);
                code.Add(Opcode::EndLoop);
                return [=, most = program.mostVertices](LanesState& state, LaneMask lanes) {
                    ForEachLane(lanes, [&](uint32_t i) {
                        LaneState& lane = state.lanes[i];
                        lane.vertices.resize(std::max<size_t>(lane.vertices.size(), most),
                                             {lane.outputs, stream, false});
                    });
                };
            }
            emit(code, stream, kind == 1);
            return [=](LanesState& state, LaneMask lanes) {
                ForEachLane(lanes, [&](uint32_t i) {
                    state.lanes[i].vertices.push_back({state.lanes[i].outputs, stream, kind == 1});
                });
            };
        };
        // Two of three seeds take triangles, and the others go through the table: seed 27 takes
        // entry 9 % 8 = 1, a single point.
        program.input = seed % 3 ? kInputs[0] : kInputs[seed / 3 % std::size(kInputs)];
        const uint32_t corners = program.input.vertices, vertex = corners - 1;
        // In some programs, a register with a single component lies in front of the others.
        const uint32_t firstRegister = seed / 2 % 2;
        const auto readCorner = [&](RandomBytecode& generator, BytecodeProgram& code) -> LaneStep {
            if (generator.Below(6) == 0) {
                const uint32_t reg = generator.AnyInteger(), mask = 1 + generator.Below(15);
                code.Add(Opcode::Mov,
                         {Masked(Temp, reg, mask), MakeOperand(InputPrimitiveId, kOneComponent)});
                // Instances share one primitive, so all of them expect the number of primitive 0.
                return generator.Store(reg, mask, [&program](const LaneState& lane) {
                    const uint32_t id =
                        GeometryThread::PrimitiveId(program.instances > 1 ? 0 : lane.temps[6][3]);
                    return Dwords{id, id, id, id};
                });
            }
            // One index is fixed and the other chosen at run time. Corners are chosen only if
            // there are three or more, because first may be 1 and the choice goes on from there;
            // registers that may be indexed are three in any case.
            const bool isRegister = corners < 3 || generator.Below(2) == 0; // or a corner
            const uint32_t fixed =
                isRegister ? generator.Below(corners) : firstRegister + generator.Below(kRegisters);
            return ReadChosenInput(generator, code,
                                   {.first = generator.Below(2) + (isRegister ? firstRegister : 0),
                                    .operand =
                                        [=](const Index& place, uint8_t swizzle) {
                                            return isRegister
                                                       ? Element(Input, fixed, place, Swizzle(swizzle))
                                                       : Element(Input, place, fixed, Swizzle(swizzle));
                                        },
                                    .valueOf =
                                        [=, &program](const LaneState& lane, uint32_t place) {
                                            // InputOf takes the register before the corner,
                                            // Element the corner before the register.
                                            return isRegister
                                                       ? InputOf(program, place, fixed, lane.temps[6][3])
                                                       : InputOf(program, fixed, place, lane.temps[6][3]);
                                        }});
        };
        const auto anyInput = [&](RandomBytecode& generator) -> StageFloat {
            // The narrow register in front has x alone, so its channel has to be 0.
            const uint32_t corner = generator.Below(corners),
                           reg = generator.Below(firstRegister + kRegisters),
                           channel = reg < firstRegister ? 0 : generator.Below(4);
            return {Element(Input, corner, reg, Select(channel)), [=, &program](const LaneState& lane) {
                        return InputOf(program, reg, corner, lane.temps[6][3])[channel];
                    }};
        };
        program.hasMemory = seed / 4 % 3 == 1;
        program.present = PresentIn(seed);
        // A plain program gets no statements that emit, so its one vertex is that of writeEnd; the
        // others call writeVertex in about three of four of their own statements. The vertex of
        // writeEnd goes to stream 0 and is added to the lanes after their run.
        RandomBytecodeSetup setup = {.hasMemory = program.hasMemory,
                                     .ownConstants = CountOwnConstants(seed),
                                     .isRecursive = IsRecursive(seed),
                                     .hasMethods = HasMethods(seed),
                                     .indexesOutputs = seed / 2 % 3 == 1,
                                     .ownStatement =
                                         [&](RandomBytecode& generator, BytecodeProgram& code) {
                                             return isPlain || generator.Below(4) == 0
                                                        ? readCorner(generator, code)
                                                        : writeVertex(generator, code);
                                         },
                                     .ownShare = isPlain ? 8u : 3u,
                                     .input = anyInput,
                                     .writeEnd = [&](BytecodeProgram& code) { emit(code, 0, false); }};
        program.use = VertexUse(seed, setup.indexesOutputs);
        RandomBytecode generator(seed, leftOut, setup);
        BytecodeProgram& code = program.bytecode;
        if (firstRegister != 0)
            code.Add(Opcode::DclInput, {Element(Input, corners, 0, Mask(1))});
        for (uint32_t reg = firstRegister; reg < firstRegister + kRegisters; ++reg)
            code.Add(Opcode::DclInput, {Element(Input, corners, reg, Mask(15))});
        // The range begins behind the narrow register, which is why readCorner adds firstRegister
        // to the registers it chooses.
        code.Add(Opcode::DclIndexRange, {Element(Input, corners, firstRegister, Mask(15))},
                 {.words = {kRegisters}});
        code.Add(Opcode::DclInput, {MakeOperand(InputPrimitiveId, 0)});
        if (program.hasMemory)
            RandomBytecode::DeclareViews(code);
        code.Add(Opcode::DclGsInputPrimitive, {}, {.controls = program.input.code << 11});
        code.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = program.topology.code << 11});
        // Output declarations belong to the last stream declared before them, so stream 0 has to
        // come before the outputs of program.use.
        if (program.hasStreams)
            code.Add(Opcode::DclStream, {MakeOperand(Stream, 0, {0})});
        program.use.Declare(code);
        // The others have the same registers, which mean something else there.
        for (uint32_t stream = 1; stream < 4 && program.hasStreams; ++stream) {
            code.Add(Opcode::DclStream, {MakeOperand(Stream, 0, {stream})});
            VertexUse(seed + stream, setup.indexesOutputs).Declare(code);
        }
        code.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {program.mostVertices}});
        if (program.instances > 1) {
            code.Add(Opcode::DclGsInstanceCount, {}, {.words = {program.instances}});
            code.Add(Opcode::DclInput, {MakeOperand(InputGsInstanceId, 0)});
        }
        RandomBytecode::DeclareResources(code, CountOwnConstants(seed));
        RandomBytecode::DeclareTemporaries(code, seed);
        program.use.Begin(code, program.result);
        // The last corner gives the start values, and from their x follows the number of the
        // object. For object 5, corner 2 and register 1, x is 5211; taking off 100 * 2 leaves
        // 5011, and the unsigned division by 1000 drops the rest and gives 5.
        StartFrom(code,
                  [=](uint8_t swizzle) { return Element(Input, vertex, firstRegister, Swizzle(swizzle)); });
        // The number of the object.
        if (program.instances > 1)
            code.Add(Opcode::Mov, {Masked(Temp, 6, 8), MakeOperand(InputGsInstanceId, kOneComponent)});
        else
            code.Add(Opcode::IAdd, {Masked(Temp, 6, 8), Swizzled(Temp, 3, SShaderSwizzle::XXXX),
                                    Immediate(0 - 100 * vertex)})
                .Add(Opcode::UDiv, {Masked(Temp, 6, 8), MakeOperand(Null, 0), Selected(Temp, 6, 3),
                                    Immediate(kObjectStep)});
        // All instances start from the same input, so each adds its number to the integer
        // registers 3 to 5; otherwise a kernel that mixes up instances could pass. The lanes
        // repeat this below.
        for (uint32_t i = 3; i < 6 && program.instances > 1; ++i)
            code.Add(Opcode::IAdd,
                     {Masked(Temp, i), Swizzled(Temp, i), MakeOperand(InputGsInstanceId, kOneComponent)});
        // The number of the instance serves as an index at run time; for this row, the lanes add
        // ConstantOf(i) to register 5.
        const Index chosen(MakeOperand(InputGsInstanceId, kOneComponent)); // each object has a row
        if (program.instances > 1)
            code.Add(Opcode::IAdd, {Masked(Temp, 5), Swizzled(Temp, 5), RandomBytecode::RowOf(code, chosen)});
        const LaneStep run = generator.Write(code, CountStatements(seed));
        program.Note(generator);
        for (uint32_t i = 0; i < kObjects; ++i) {
            LaneState& lane = program.result.lanes[i];
            StartLane(lane, InputOf(program, firstRegister, vertex, i));
            lane.temps[6][3] = i;
            for (uint32_t reg = 3; reg < 6 && program.instances > 1; ++reg)
                for (uint32_t c = 0; c < 4; ++c)
                    lane.temps[reg][c] += i + (reg == 5 ? RandomBytecode::ConstantOf(i)[c] : 0);
        }
        run(program.result, (1 << kObjects) - 1);
        // The order matters: full is judged by what the statements emitted, then lanes that have
        // not returned get the vertex of writeEnd, and last the list is cut. With a maximum of 3
        // and 4 vertices emitted, the object is full and keeps 3; a maximum of 2 leaves no
        // vertices for strips of triangles.
        for (uint32_t i = 0; i < kObjects; ++i) {
            LaneState& lane = program.result.lanes[i];
            const bool hasPrimitive = program.mostVertices >= program.topology.vertices;
            program.full |= LaneMask{hasPrimitive && lane.vertices.size() >= program.mostVertices} << i;
            if (!(program.result.returned >> i & 1))
                lane.vertices.push_back({lane.outputs});
            lane.vertices.resize(hasPrimitive ? std::min<size_t>(lane.vertices.size(), program.mostVertices)
                                              : 0);
        }
        return program;
    }

    static std::string FaultOf(Program& program, const Target& target)
    {
        if (program.hasMemory && target.family == RenderCoreFamily::FamA)
            return "";
        // Those with stream output look where compute shaders have their resources.
        const bool streamsOut = !target.hasPipeline && program.seed % 4 == 1;
        StageClient client(target.family, streamsOut ? SHADER_TYPE::Compute : SHADER_TYPE::Geometry,
                           target.revision);
        FillBuffers(client);
        SCompilerOutputCommon* output = nullptr;
        const RandomPipeline pipeline(program, SHADER_TYPE::Geometry, PlatformOf(target.family));
        const bool isCompiled = streamsOut ? CompileWithStreamOutput(program, target, client, output)
                                           : Compile(program, target, client, pipeline,
                                                     &SD3D10CompilerFunctions::compileGeometryShader,
                                                     &SD3D12CompilerFunctions::compileGeometryShader, output);
        if (!isCompiled)
            return "doesn't compile";
        const auto& record = *reinterpret_cast<const SCompilerOutputGeometryShader_FamA*>(output);
        BindMethods(program, client, SHADER_TYPE::Geometry, *output);
        std::ostringstream fault;
        // The second round also runs the first program, if the record has one. Each round makes
        // its thread and buffers anew, or CompareViews would find what the round before had
        // written.
        for (const bool runsFirst : {false, true}) {
            GeometryThread thread(target.family, record, program.input.vertices, program.present);
            if (runsFirst && (thread.IsLater() || record.prefixBytes == 0))
                continue;
            thread.runsFirstProgram = runsFirst;
            if (target.hasPipeline)
                thread.pipeline = pipeline.places;
            thread.constants = PayloadFor(pipeline, target, client, *output);
            SharedUnits buffers;
            client.PutConstantBuffers(*output, buffers);
            thread.surfaces = buffers.surfaces;
            BindResources(thread.textures, thread.surfaces, kObjects, target.family);
            const std::vector<Emitted> objects = thread.Run();
            for (uint32_t i = 0; i < objects.size(); ++i) {
                // The thread and InputOf have formulas of their own for the inputs; if they drift
                // apart, this tells it directly, before the outputs differ for no visible reason.
                EXPECT_EQ(thread.Input(0, 1, i), InputOf(program, 0, 1, i));
                CompareVertices(program, thread, objects[i], program.result.lanes[i].vertices, i, fault);
                // Those that are full write on only where the compiler has counted for them.
                if (program.hasMemory && !(program.full >> i & 1))
                    RandomBytecode::CompareViews(thread.surfaces, program.result.lanes[i], i, true, fault);
            }
        }
        // The record is a reference into the output, which therefore has to last through both
        // rounds.
        client.functions.deleteGeometryOutput(&output);
        return fault.str();
    }

private:
    static bool CompileWithStreamOutput(Program& program, const Target& target, const Direct3DClient& client,
                                        SCompilerOutputCommon*& output)
    {
        LimitRegisters(program, *client.compiler);
        const SD3D10StreamOutput record = {program.bytecode.Tokens(), nullptr, 0, 0};
        return client.functions.compileGeometryShaderWithStreamOutput(
            client.compiler, &record, nullptr, &program.profiling, target.level, &output);
    }

    // Instances have the primitive in common.
    static Vec4 InputOf(const Program& program, uint32_t reg, uint32_t vertex, uint32_t object)
    {
        // Register 2 of corner 1 of object 3 gives 20 + 100 + 3000, so {3121, 3122, 3123, 3124};
        // with instances, the object drops out and it is {121, 122, 123, 124}.
        const auto first =
            static_cast<float>(10 * reg + 100 * vertex + (program.instances > 1 ? 0 : kObjectStep * object));
        return {first + 1, first + 2, first + 3, first + 4};
    }

    static void CompareVertices(const Program& program, const GeometryThread& thread, const Emitted& vertices,
                                const std::vector<LaneVertex>& expected, uint32_t object, std::ostream& fault)
    {
        const SCompilerOutputGeometryShader_FamA& record = thread.record;
        // The first chips of FamC and FamD want something from each thread that ends strips.
        if (expected.empty() && vertices.size() == 1 && program.HasStrips() && record.markBlocks != 0)
            return;
        // Vertices are paired by index below, which means nothing unless the counts agree.
        if (vertices.size() != expected.size()) {
            fault << vertices.size() << " vertices of " << object << " instead of " << expected.size()
                  << "\n";
            return;
        }
        for (uint32_t i = 0; i < vertices.size() && fault.tellp() < 1000; ++i) {
            std::vector<Vec4> rows = vertices[i].header;
            rows.insert(rows.end(), vertices[i].outputs.begin(), vertices[i].outputs.end());
            program.use.Compare(rows, expected[i].outputs, 100 * object + i, fault, !thread.runsFirstProgram);
            // The mark has two meanings: the stream of a point if the record marks streams, and
            // for strips whether the vertex ends one. Without marked streams, all points are taken
            // to go to the stream of the record.
            const uint32_t stream = record.marksStreams ? vertices[i].mark : record.stream;
            if (!program.HasStrips() && stream != expected[i].stream)
                fault << "vertex " << i << " of " << object << " goes to stream " << stream << "\n";
            // The last strip ends anyway.
            if (program.HasStrips() && i + 1 != vertices.size() && vertices[i].mark != expected[i].isLast)
                fault << "vertex " << i << " of " << object << " is marked " << vertices[i].mark << "\n";
        }
    }
};

TEST(Direct3DRandom, TrianglesBecomeWhatTheirProgramSays) { ExpectSoundKernels<Triangles>(60); }
TEST(Direct3DRandom, DamagedGeometryProgramsDoNoHarm) { ExpectNoHarmFromDamage<Triangles>(30); }
TEST(Direct3DRandom, GeometryProgramsEndWithoutMemory) { ExpectNoHarmWithoutMemory<Triangles>(8); }
TEST(Direct3DRandom, GeometryKernelsStayTheSame) { ExpectSameKernelsAgain<Triangles>(20); }

} // namespace
} // namespace OXA::TestTools::RandomShaders
