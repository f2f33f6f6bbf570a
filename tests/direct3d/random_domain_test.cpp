// Random domain shaders of Direct3D 11, in bytecode: the vertices of a patch are what the program makes of
// their places, of control points that they choose, and of what the patch has in common.
#include "frontend/patches.h"
#include "frontend/random_pipelines.h"
#include "frontend/random_vertices.h"
#include "shader/domain_shader.h"

namespace OXA::TestTools::RandomShaders {
namespace {

// Random domain programs are made from a seed, and what they should give is worked out beside
// them. Make writes the bytecode, gets a step that does the same on simulated lanes, and runs it
// to fill program.result. FaultOf compiles that program for a target, lays out a patch in memory,
// runs the kernel and compares its vertices and memory with those lanes. Both sides take their
// inputs from PointOf, ConstantOf and PlaceOf and their sizes from the counts in the program, so
// Make has to come before FaultOf.
struct DomainProgram : Program
{
    uint32_t points = 1, registers = 1, constants = 1;
    bool hasMemory = false, indexesOutputs = false;
    VertexUse use = {};
};

// Everything is static, since the Expect templates get this as a type and not as an object;
// Triangles has the same names for geometry shaders.
struct Domains
{
    using Program = DomainProgram;
    using Shader = CDomainShader;
    static constexpr uint32_t kVertices = 8;

    // Two sources of chance are at work: random settles the shape of the program, the generator
    // its statements. A call of below put in between changes what the later calls get for the same
    // seed.
    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        constexpr uint32_t kScratch = 7, kQuad = 3;
        Program program{{ProgramFor(ProgramType::Domain, seed)}};
        std::mt19937 random(seed);
        const auto below = [&](uint32_t count) { return static_cast<uint32_t>(random() >> 4) % count; };
        // From 1 to 32 points in powers of two: a draw of 3 gives 8, and 5 gives 32, the most that
        // Direct3D 11 allows.
        program.points = 1 << below(6);
        program.registers = 1 + below(3);
        program.constants = 1 + below(4);
        program.hasMemory = below(4) == 0;
        program.present = PresentIn(seed);
        program.indexesOutputs = below(3) == 0;
        program.use = VertexUse(seed, program.indexesOutputs);
        // Writes one read of the patch and returns the step that does the same on the lanes. The
        // operand and valueOf have to name the same place, or the comparison fails for a sound
        // kernel. The inner lambdas copy their numbers, because the step runs after this call has
        // ended.
        const auto readPatch = [&](RandomBytecode& generator, BytecodeProgram& code) -> LaneStep {
            if (generator.Below(3) == 0) {
                const uint32_t constant = generator.Below(program.constants);
                // Two choices reach constant + 1, which must exist: of three constants, the last
                // is read directly, and the first two may be indexed.
                const bool isChosen = constant + 1 < program.constants && generator.Below(2) == 0;
                return ReadChosenInput(
                    generator, code,
                    {.first = constant,
                     .choices = isChosen ? 2u : 1u,
                     .operand =
                         [=](const Index& place, uint8_t swizzle) {
                             return isChosen ? MakeOperand(InputPatchConstant, Swizzle(swizzle), {place})
                                             : Swizzled(InputPatchConstant, constant, swizzle);
                         },
                     .valueOf = [](const LaneState&, uint32_t place) { return ConstantOf(place); }});
            }
            const uint32_t reg = generator.Below(program.registers);
            const bool isChosen = reg + 1 < program.registers && generator.Below(2) == 0;
            const uint32_t point = generator.Below(program.points);
            if (isChosen) // a register of a point that is known
                return ReadChosenInput(
                    generator, code,
                    {.first = reg,
                     .operand =
                         [=](const Index& place, uint8_t swizzle) {
                             return Element(InputControlPoint, point, place, Swizzle(swizzle));
                         },
                     .valueOf = [=](const LaneState&, uint32_t place) { return PointOf(point, place); }});
            // Here the point is indexed and the register fixed. The choice goes over all points,
            // so it needs no guard, even with a single point.
            return ReadChosenInput(
                generator, code,
                {.choices = program.points,
                 .operand =
                     [=](const Index& place, uint8_t swizzle) {
                         return Element(InputControlPoint, place, reg, Swizzle(swizzle));
                     },
                 .valueOf = [=](const LaneState&, uint32_t place) { return PointOf(place, reg); }});
        };
        const auto anyInput = [&](RandomBytecode& generator) -> StageFloat {
            const uint32_t point = generator.Below(program.points), channel = generator.Below(4),
                           reg = generator.Below(program.registers);
            return {Element(InputControlPoint, point, reg, Select(channel)),
                    [=](const LaneState&) { return PointOf(point, reg)[channel]; }};
        };
        const RandomBytecodeSetup setup = {.hasMemory = program.hasMemory,
                                           .ownConstants = CountOwnConstants(seed),
                                           .isRecursive = IsRecursive(seed),
                                           .hasMethods = HasMethods(seed),
                                           .indexesOutputs = program.indexesOutputs,
                                           .ownStatement = readPatch,
                                           .input = anyInput};
        RandomBytecode generator(seed, leftOut, setup);
        BytecodeProgram& code = program.bytecode;
        code.Add(Opcode::DclInputControlPointCount, {}, {program.points << 11});
        code.Add(Opcode::DclTessDomain, {}, {kQuad << 11});
        code.Add(Opcode::DclInput, {MakeOperand(InputDomainPoint, Mask(0b0011))});
        const bool readsNumber = below(3) == 0; // of the patch
        if (readsNumber)
            code.Add(Opcode::DclInput, {MakeOperand(InputPrimitiveId, 0)});
        // In a declaration, the first index is the size of the array of points and not a point.
        for (uint32_t i = 0; i < program.registers; ++i)
            code.Add(Opcode::DclInput, {Element(InputControlPoint, program.points, i, Mask(15))});
        for (uint32_t i = 0; i < program.constants; ++i)
            code.Add(Opcode::DclInput, {Masked(InputPatchConstant, i)});
        // Registers may be indexed only within a declared range, and readPatch indexes both the
        // constants and the registers of a point.
        code.Add(Opcode::DclIndexRange, {Masked(InputPatchConstant, 0)}, {.words = {program.constants}});
        code.Add(Opcode::DclIndexRange, {Element(InputControlPoint, program.points, 0, Mask(15))},
                 {.words = {program.registers}});
        if (program.hasMemory)
            RandomBytecode::DeclareViews(code);
        program.use.Declare(code);
        RandomBytecode::DeclareResources(code, CountOwnConstants(seed));
        RandomBytecode::DeclareTemporaries(code, seed);
        program.use.Begin(code, program.result);
        // Each vertex finds its number in the first coordinate of its place: PlaceOf(2) begins
        // with 7, so w of register 6 becomes 7. The lanes get the same from NumberOf below.
        code.Add(Opcode::FToI, {Masked(Temp, 6, 8), MakeOperand(InputDomainPoint, Swizzle(0))});
        const uint32_t point = below(program.points);
        // The swizzle repeats the two coordinates, which the lanes mirror with c % 2. For point 1
        // and vertex 2, {37, 32, 107, 39} and the coordinates 7 and 2 make {44, 34, 114, 41}.
        code.Add(Opcode::Add, {Masked(Temp, kScratch), Element(InputControlPoint, point, 0),
                               MakeOperand(InputDomainPoint, Swizzle(SShaderSwizzle::Of(0, 1, 0, 1)))});
        // The number of the patch is an integer, so the sum is made in integers; x holds a whole
        // number, and the conversion loses nothing. The lanes add kPatchNumber to the same
        // component.
        if (readsNumber) {
            const TokenList number = Masked(Temp, kScratch, 1);
            code.Add(Opcode::FToI, {number, Selected(Temp, kScratch, 0)});
            code.Add(Opcode::IAdd,
                     {number, Selected(Temp, kScratch, 0), MakeOperand(InputPrimitiveId, kOneComponent)});
            code.Add(Opcode::IToF, {number, Selected(Temp, kScratch, 0)});
        }
        StartFrom(code, [](uint8_t swizzle) { return Swizzled(Temp, kScratch, swizzle); });
        const LaneStep run = generator.Write(code, CountStatements(seed));
        program.Note(generator);
        for (uint32_t i = 0; i < kVertices; ++i) {
            Vec4 start = PointOf(point, 0);
            for (uint32_t c = 0; c < 4; ++c)
                start[c] += PlaceOf(i)[c % 2];
            start[0] += readsNumber ? kPatchNumber : 0;
            StartLane(program.result.lanes[i], start);
            program.result.lanes[i].temps[6][3] = NumberOf(i);
        }
        // One bit for each lane, 255 for eight. All of them run here, whatever program.present
        // says.
        run(program.result, (1 << kVertices) - 1);
        return program;
    }

    static std::string FaultOf(Program& program, const Target& target)
    {
        constexpr uint32_t kFactorRows = 2;
        if (program.hasMemory && target.family == RenderCoreFamily::FamA)
            return "";
        StageClient client(target.family, SHADER_TYPE::Domain, target.revision);
        FillBuffers(client);
        SCompilerOutputCommon* output = nullptr;
        const RandomPipeline pipeline(program, SHADER_TYPE::Domain, PlatformOf(target.family));
        if (!Compile(program, target, client, pipeline, &SD3D10CompilerFunctions::compileDomainShader,
                     &SD3D12CompilerFunctions::compileDomainShader, output))
            return "doesn't compile";
        BindMethods(program, client, SHADER_TYPE::Domain, *output);
        SharedUnits units;
        if (target.hasPipeline)
            units.pipeline = pipeline.places;
        client.PutConstantBuffers(*output, units);
        BindResources(units.textures, units.surfaces, NumberOf(kVertices), target.family);

        // Runs begin with a pair of rows.
        const auto inPairs = [](uint32_t rows) { return (rows + 1) & ~1u; };
        // With 3 constants and 3 registers, both round up to 4 rows: the points begin at row 2 + 4
        // = 6, and register 2 of point 1 lies in row 6 + 4 + 2 = 12. Without the rounding, odd
        // counts would shift all that follows.
        const uint32_t firstPoint = kFactorRows + inPairs(program.constants),
                       rowsOfPoint = inPairs(program.registers);
        Rows patch(firstPoint + program.points * rowsOfPoint);
        for (uint32_t i = 0; i < program.constants; ++i)
            patch[kFactorRows + i] = std::bit_cast<StageRow>(ConstantOf(i));
        for (uint32_t point = 0; point < program.points; ++point)
            for (uint32_t reg = 0; reg < program.registers; ++reg)
                patch[firstPoint + point * rowsOfPoint + reg] = std::bit_cast<StageRow>(PointOf(point, reg));
        std::vector<Vec4> places;
        for (uint32_t i = 0; i < program.present; ++i)
            places.push_back(PlaceOf(i));
        const std::vector<Rows> vertices =
            RunDomain(*reinterpret_cast<const SCompilerOutputDomainShader_FamA*>(output), target.family,
                      patch, places, units, PayloadFor(pipeline, target, client, *output));
        ExpectLastEntryOf(*output, units);
        std::ostringstream fault;
        for (uint32_t i = 0; i < vertices.size(); ++i)
            program.use.Compare(vertices[i], program.result.lanes[i].outputs, i, fault);
        // Goes over all eight lanes and tells CompareViews which of them had a vertex in this run.
        for (uint32_t i = 0; i < kVertices && program.hasMemory; ++i)
            RandomBytecode::CompareViews(units.surfaces, program.result.lanes[i], NumberOf(i),
                                         i < vertices.size(), fault);
        client.functions.deleteDomainOutput(&output);
        return fault.str();
    }

private:
    static Vec4 ValueFrom(uint32_t number)
    {
        // Four different whole numbers, which floats hold exactly, so that a wrong swizzle shows:
        // 7 gives {7, 2, 77, 9}.
        const auto first = static_cast<float>(number);
        return {first, first - 5, first + 70, first + 2};
    }
    // The factors keep the first components of all registers apart: register 2 adds 22, less than
    // the 37 to the next point. Register 1 of point 2 begins with 85.
    static Vec4 PointOf(uint32_t point, uint32_t reg) { return ValueFrom(37 * point + 11 * reg); }
    static Vec4 ConstantOf(uint32_t constant) { return ValueFrom(1000 + 100 * constant); }
    // Gives 1, 4, 7 and so on up to 22, which differs from the index of the vertex, so mixing up
    // the two shows.
    static uint32_t NumberOf(uint32_t vertex) { return 3 * vertex + 1; }
    static Vec4 PlaceOf(uint32_t vertex) { return ValueFrom(NumberOf(vertex)); }
};

TEST(Direct3DRandom, PlacesOfPatchesBecomeWhatTheirProgramSays) { ExpectSoundKernels<Domains>(60); }
TEST(Direct3DRandom, DamagedDomainProgramsDoNoHarm) { ExpectNoHarmFromDamage<Domains>(30); }
TEST(Direct3DRandom, DomainProgramsEndWithoutMemory) { ExpectNoHarmWithoutMemory<Domains>(8); }
TEST(Direct3DRandom, DomainKernelsStayTheSame) { ExpectSameKernelsAgain<Domains>(20); }

} // namespace
} // namespace OXA::TestTools::RandomShaders
