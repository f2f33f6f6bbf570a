// Random domain shaders of Direct3D 11, in bytecode: the vertices of a patch are what the program makes of
// their places, of control points that they choose, and of what the patch has in common.
#include "frontend/patches.h"
#include "frontend/random_shaders.h"
#include "shader/domain_shader.h"

namespace OXA::TestTools::RandomShaders {
namespace {

// A random program together with the shape of the patch it reads. Make chooses the numbers and
// writes declarations that fit them, and FaultOf lays out the patch by the same numbers.
struct DomainProgram : Program
{
    // Make chooses 1 to 32 points, always a power of two, 1 to 3 registers for each, and 1 to 4
    // constants.
    uint32_t points = 1, registers = 1, constants = 1;
};

// What the random tests need to know about domain shaders. Make writes a program and works out,
// lane by lane, what it has to give. FaultOf compiles it, runs it on a patch with the same values
// and compares. Both take the values from the functions at the end, so that they can't differ in
// their inputs.
struct Domains
{
    using Program = DomainProgram;
    using Shader = CDomainShader;
    static constexpr uint32_t kVertices = 8;

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        // The scratch register lies outside of 3 to 5, the registers that readPatch reads and
        // writes, so its index doesn't disturb them.
        constexpr uint32_t kScratch = 7, kQuad = 3;
        Program program{{BytecodeProgram(ProgramType::Domain)}};
        // Apart from the generator, which alone is told what to leave out. A seed thus keeps its
        // points, registers and constants while statements are taken away. The order of the draws
        // below is part of what a seed means.
        std::mt19937 random(seed);
        const auto below = [&](uint32_t count) { return static_cast<uint32_t>(random() >> 4) % count; };
        program.points = 1 << below(6);
        program.registers = 1 + below(3);
        program.constants = 1 + below(4);
        // Writes one statement into the bytecode and returns the same step for the expected lanes.
        // The two have to agree: a change to one needs the same change to the other.
        const auto readPatch = [&](RandomBytecode& generator, BytecodeProgram& code) -> LaneStep {
            const uint32_t into = 3 + generator.Below(3), from = 3 + generator.Below(3),
                           channel = generator.Below(4), mask = program.points - 1;
            if (generator.Below(3) == 0) {
                const uint32_t constant = generator.Below(program.constants);
                code.Add(Opcode::FToI, {Masked(Temp, into), Swizzled(InputPatchConstant, constant)});
                // Captures by value, since the step runs long after this function and its
                // variables are gone.
                return [=](LanesState& state, LaneMask lanes) {
                    ForEachLane(lanes, [&](uint32_t i) {
                        state.lanes[i].temps[into] = ToIntegers(ConstantOf(constant));
                    });
                };
            }
            const uint32_t reg = generator.Below(program.registers);
            // Keeps the index inside the patch, whatever the register holds. With 8 points the
            // mask is 7, and 13 chooses point 5. This works because the number of points is a
            // power of two.
            code.Add(Opcode::And,
                     {Masked(Temp, kScratch, 8), Selected(Temp, from, channel), Immediate(mask)});
            code.Add(Opcode::FToI,
                     {Masked(Temp, into), Element(InputControlPoint, {Selected(Temp, kScratch, 3), 0}, reg)});
            return [=](LanesState& state, LaneMask lanes) {
                ForEachLane(lanes, [&](uint32_t i) {
                    // Read before the line below writes, since both registers may be the same one.
                    const uint32_t point = state.lanes[i].temps[from][channel] & mask;
                    state.lanes[i].temps[into] = ToIntegers(PointOf(point, reg));
                });
            };
        };
        const RandomBytecodeSetup setup = {.hasMethods = HasMethods(seed), .ownStatement = readPatch};
        RandomBytecode generator(seed, leftOut, setup);
        BytecodeProgram& code = program.bytecode;
        code.Add(Opcode::DclInputControlPointCount, {}, {program.points << 11});
        code.Add(Opcode::DclTessDomain, {}, {kQuad << 11});
        code.Add(Opcode::DclInput, {MakeOperand(InputDomainPoint, Mask(0b0011))});
        for (uint32_t i = 0; i < program.registers; ++i)
            code.Add(Opcode::DclInput, {Element(InputControlPoint, program.points, i, Mask(15))});
        for (uint32_t i = 0; i < program.constants; ++i)
            code.Add(Opcode::DclInput, {Masked(InputPatchConstant, i)});
        DeclareOutputs(code, 0, kRandomOutputs);
        RandomBytecode::DeclareResources(code);
        RandomBytecode::DeclareTemporaries(code);
        // Gives outputs that no statement writes a known value, as all of them are compared.
        ClearOutputs(code, 0, kRandomOutputs);
        const uint32_t point = below(program.points);
        // The statements start from a control point plus the place of the vertex, x and y taken
        // twice. This has to come before them, since readPatch uses the w of the scratch register
        // for its index.
        code.Add(Opcode::Add, {Masked(Temp, kScratch), Element(InputControlPoint, point, 0),
                               MakeOperand(InputDomainPoint, Swizzle(SShaderSwizzle::Of(0, 1, 0, 1)))});
        StartFrom(code, [](uint8_t swizzle) { return Swizzled(Temp, kScratch, swizzle); });
        const LaneStep run = generator.Write(code, CountStatements(seed));
        program.statements = generator.Statements();
        program.callsMethods = generator.CallsMethods();
        for (uint32_t i = 0; i < kVertices; ++i) {
            // The same sum for the expected lanes. For vertex 0 and point 0, the point (0, -5, 70,
            // 2) plus the place (1, -4, 1, -4) is (1, -9, 71, -2).
            Vec4 start = PointOf(point, 0);
            for (uint32_t c = 0; c < 4; ++c)
                start[c] += PlaceOf(i)[c % 2];
            StartLane(program.result.lanes[i], start);
        }
        // One bit for each of the eight vertices, so all lanes take part from the start. They have
        // to have their first values by now.
        run(program.result, (1 << kVertices) - 1);
        return program;
    }

    // Returns an empty string if every output is as expected, and otherwise a text on what
    // differs.
    static std::string FaultOf(Program& program, const Target& target)
    {
        constexpr uint32_t kHeaderRows = 2, kFactorRows = 2;
        Direct3DClient client(target.family, 0, target.revision);
        FillBuffers(client);
        SCompilerOutputCommon* output = nullptr;
        const SShaderProfilingInfo profiling = ProfilingFor(target);
        if (!client.functions.compileDomainShader(client.compiler, program.bytecode.Tokens(), nullptr,
                                                  &profiling, target.level, &output))
            return "doesn't compile";
        BindMethods(program, client, SHADER_TYPE::Domain, *output);
        SharedUnits units;
        client.PutConstantBuffers(*output, units);
        RandomBytecode::BindTextures(units.textures, kFirstResource);
        RandomBytecode::BindBuffers(units.surfaces, target.family);
        PutThreadRecords(units.surfaces);

        // Runs begin with a pair of rows.
        const auto inPairs = [](uint32_t rows) { return (rows + 1) & ~1u; };
        // With 3 constants, 1 register and 4 points, the constants take 4 rows behind the 2 of the
        // factors, the points begin at row 6, and each takes 2 rows. The patch then has 14.
        const uint32_t firstPoint = kFactorRows + inPairs(program.constants),
                       rowsOfPoint = inPairs(program.registers);
        Rows patch(firstPoint + program.points * rowsOfPoint);
        for (uint32_t i = 0; i < program.constants; ++i)
            patch[kFactorRows + i] = std::bit_cast<StageRow>(ConstantOf(i));
        for (uint32_t point = 0; point < program.points; ++point)
            for (uint32_t reg = 0; reg < program.registers; ++reg)
                patch[firstPoint + point * rowsOfPoint + reg] = std::bit_cast<StageRow>(PointOf(point, reg));
        std::vector<Vec4> places;
        for (uint32_t i = 0; i < kVertices; ++i)
            places.push_back(PlaceOf(i));
        const std::vector<Rows> vertices =
            RunDomain(*reinterpret_cast<const SCompilerOutputDomainShader_FamA*>(output), target.family,
                      patch, places, units, RowsOf(client.GatheredConstants(*output)));
        std::ostringstream fault;
        // Compares bits, since the outputs are integers by now. The header's rows lie in front of
        // them and are skipped. A vertex with too few rows throws.
        for (uint32_t i = 0; i < vertices.size(); ++i)
            for (uint32_t k = 0; k < kRandomOutputs; ++k)
                Compare(std::bit_cast<Dwords>(vertices[i].at(kHeaderRows + k)),
                        program.result.lanes[i].outputs[k], k, i, fault);
        client.functions.deleteDomainOutput(&output);
        return fault.str();
    }

private:
    // Four different whole numbers: 37 gives (37, 32, 107, 39). As they are whole, the kernel's
    // conversion to integers is exact and rounding plays no part.
    static Vec4 ValueFrom(uint32_t number)
    {
        const auto first = static_cast<float>(number);
        return {first, first - 5, first + 70, first + 2};
    }
    // With at most 3 registers, no two pairs of point and register share their first channel, so a
    // read of the wrong row shows there. Point 1, register 2 begins with 59.
    static Vec4 PointOf(uint32_t point, uint32_t reg) { return ValueFrom(37 * point + 11 * reg); }
    static Vec4 ConstantOf(uint32_t constant) { return ValueFrom(1000 + 100 * constant); }
    static Vec4 PlaceOf(uint32_t vertex) { return ValueFrom(3 * vertex + 1); }
    static Dwords ToIntegers(const Vec4& values)
    {
        Dwords integers;
        // By way of a signed integer, as FToI does: -5 becomes 0xFFFFFFFB. To convert a negative
        // float to an unsigned integer directly is undefined in C++.
        for (uint32_t c = 0; c < 4; ++c)
            integers[c] = static_cast<uint32_t>(static_cast<int32_t>(values[c]));
        return integers;
    }
};

TEST(Direct3DRandom, PlacesOfPatchesBecomeWhatTheirProgramSays) { ExpectSoundKernels<Domains>(60); }
TEST(Direct3DRandom, DamagedDomainProgramsDoNoHarm) { ExpectNoHarmFromDamage<Domains>(30); }
TEST(Direct3DRandom, DomainKernelsStayTheSame) { ExpectSameKernelsAgain<Domains>(20); }

} // namespace
} // namespace OXA::TestTools::RandomShaders
