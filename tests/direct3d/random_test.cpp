// Random pixel, vertex and compute shaders of Direct3D 10 and 11, in bytecode: every kernel does what the
// program says.
#include "frontend/pixel_threads.h"
#include "frontend/random_pipelines.h"
#include "frontend/random_vertices.h"
#include "shader/compute_shader.h"
#include "shader/pixel_shader.h"
#include "shader/vertex_shader.h"

namespace OXA::TestTools::RandomShaders {
namespace {

// --- Pixels

struct PixelProgram : Program
{
    // With two targets, RunKernel also expects output 1 as the second colour of target 0.
    uint32_t targets = kRandomOutputs;
    bool writesDepth = false;
    OperandType depth = OutputDepth; // or one that only moves it one way from that of the triangle
    bool writesCoverage = false;
    // An index into Pixels::kInterpolations, which pairs the mode for the bytecode with the kind
    // of position that the reference lanes use.
    uint32_t interpolation = 0; // of the floats
    bool readsCoverage = false;
    bool readsSample = false;    // its number
    bool sharesRegister = false; // with other values that the hardware generates
    bool evaluatesCentroid = false;
    // A byte for each pixel, which the kernel compares and changes.
    SD3D10PixelByteTest byteTest = {};
    // FaultOf tells the compiler through adapterFeatures, and ByteOf computes places accordingly.
    // If the two disagreed, the kernel would change other bytes than the expected ones.
    bool foldsAddresses = false; // of the surface with these bytes, as the adapter says
    bool isFrontFacing = true;
    // One bit for each of 32 pixels. Those outside begin as discarded in Make, but their lanes run
    // like the others.
    LaneMask covered = 0;
};

// Make derives the features from the seed, writes the bytecode and runs it on 32 reference lanes.
// FaultOf compiles it once and lets RunKernel execute the kernels that came out, one by one, until
// one of them shows a fault. WriteStart and StartLane must begin with the same values, one in
// bytecode and one in the lanes.
struct Pixels
{
    using Program = PixelProgram;
    using Shader = CPixelShader;
    // These are registers. From kFace on, the hardware generates the values, and PlaceOf may put
    // them all into channels of kFace instead.
    static constexpr uint32_t kPlace = 0, kFloats = 1, kNumbers = 2; // inputs
    static constexpr uint32_t kChosen = 3, kChoices = 3, kFace = 6, kPrimitive = 7, kSample = 8;
    static constexpr Plane kPlanes[] = {{4, 2, -3}, {-8, 4, 1}, {0, 8, 2}, {4, 0, 0}};
    // WriteStart and StartLane add the pixel's number to these as integers, which may wrap: ~2u +
    // 3 is 0.
    static constexpr uint32_t kValues[] = {3, 0x8001, 12, ~2u};
    // Whole squares may be missing, and halves of the thread. Each width has a pixel.
    static constexpr LaneMask kCovered[] = {0xDF07BED0, ~0u, 0x00000008, 0x0700BED0, 0x80000004, 0x00300010};
    // Each hexadecimal digit belongs to a square, the lowest to the first: square 0 has sample 7,
    // square 1 has sample 2. No digit is below 2, so RunKernel can take a first sample of up to 2
    // from all digits without a borrow.
    static constexpr uint32_t kSamples = 0x63572427; // of each square of four pixels
    // In bytecode, and where the threads have such positions.
    static constexpr std::array<uint32_t, 2> kInterpolations[] = {{2, 0}, {3, 1}, {4, 3},
                                                                  {5, 4}, {6, 2}, {7, 5}};

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        Program program{{ProgramFor(ProgramType::Pixel, seed)}};
        // Of eight seeds in a row, one has a single target, two have two and five have three. The
        // features below use other divisors so that they meet in many ways: seed 36 writes depth
        // (36 % 5 == 1) and coverage (36 % 7 == 1) with three targets.
        program.targets = seed % 8 == 0 ? 1 : seed % 8 < 3 ? 2 : 3;
        program.writesDepth = seed % 5 == 1;
        program.writesCoverage = seed % 7 == 1;
        program.isFrontFacing = seed % 4 != 1;
        program.covered = kCovered[seed / 5 % std::size(kCovered)];
        // Two of three seeds keep the first mode. Seed 16 has remainder 1 and takes entry 16 / 3 %
        // 6 = 5.
        program.interpolation = seed % 3 == 1 ? seed / 3 % std::size(kInterpolations) : 0;
        // In each pair, the first entry is for front faces and the second for back faces. Seed 8
        // gives front faces function 1, which passes nothing, and changesPassed 0, so the byte of
        // each tested pixel changes.
        if (seed % 6 == 2)
            program.byteTest = {.flags = SD3D10PixelByteTest::kIsWanted,
                                .functions = {seed / 6 % 8, seed / 48 % 8},
                                .changesPassed = {seed / 12 % 2, seed / 24 % 2}};
        program.foldsAddresses = seed / 6 % 3 == 1;
        program.readsCoverage = seed % 11 == 3;
        program.readsSample = seed % 5 == 4;
        program.sharesRegister = seed / 3 % 2 != 0;
        program.evaluatesCentroid = seed % 4 == 2;
        // Depth is written where seed % 5 is 1, so dividing by 5 goes through the three types:
        // seeds 1, 6 and 11 take entries 0, 1 and 2.
        constexpr OperandType kDepths[] = {OutputDepth, OutputDepthGreaterEqual, OutputDepthLessEqual};
        program.depth = kDepths[seed / 5 % std::size(kDepths)];
        const RandomBytecodeSetup setup = {
            .hasMany = true,
            .hasQuads = true,
            .hasMemory = true,
            .hasCounters = HasCounters(seed),
            .tellsMapping = TellsMapping(seed),
            .ownConstants = CountOwnConstants(seed),
            .isRecursive = IsRecursive(seed),
            .hasMethods = HasMethods(seed),
            .outputs = program.targets,
            .ownStatement = [&](RandomBytecode& generator,
                                BytecodeProgram& code) { return ReadInput(program, generator, code); },
            .ownShare = 8,
            .writeEnd =
                [&](auto& code) {
                    // RunKernel takes the expected depth from temporary 2, channel 1, and the
                    // coverage from temporary 5, channel 2. These operands and its indices have to
                    // stay the same.
                    if (program.writesDepth)
                        code.Add(Opcode::Mov,
                                 {MakeOperand(program.depth, kOneComponent), Selected(Temp, 2, 1)});
                    if (program.writesCoverage)
                        code.Add(Opcode::Mov,
                                 {MakeOperand(OutputCoverageMask, kOneComponent), Selected(Temp, 5, 2)});
                }};
        RandomBytecode generator(seed, leftOut, setup);
        BytecodeProgram& code = program.bytecode;
        code.Add(Opcode::DclInputPsSiv, {Masked(Input, kPlace, 3)}, {4 << 11, {}, {kPosition}});
        const auto& [mode, kind] = kInterpolations[program.interpolation];
        code.Add(Opcode::DclInputPs, {Masked(Input, kFloats)}, {mode << 11});
        code.Add(Opcode::DclInputPs, {Masked(Input, kNumbers)}, {1 << 11});
        for (uint32_t i = 0; i < kChoices; ++i)
            code.Add(Opcode::DclInputPs, {Masked(Input, kChosen + i)}, {1 << 11});
        // ReadInput reads these registers at a computed index, and the bytecode has to declare the
        // range that such an index may reach.
        code.Add(Opcode::DclIndexRange, {Masked(Input, kChosen)}, {.words = {kChoices}});
        const auto declare = [&](uint32_t reg, uint32_t systemValue) {
            // The mask has a single channel, since other generated values may lie in the same
            // register.
            const auto [place, channel] = PlaceOf(program, reg);
            code.Add(Opcode::DclInputPsSgv, {Masked(Input, place, 1 << channel)},
                     {1 << 11, {}, {systemValue}});
        };
        declare(kFace, kIsFrontFace);
        declare(kPrimitive, kPrimitiveId);
        if (program.readsSample)
            declare(kSample, kSampleIndex);
        if (program.readsCoverage)
            code.Add(Opcode::DclInput, {MakeOperand(InputCoverageMask, 0)});
        RandomBytecode::DeclareViews(code);
        DeclareOutputs(code, 0, program.targets);
        // Both outputs get zero at once, because a pixel that returns early doesn't reach
        // writeEnd. RunKernel expects zero from such pixels.
        for (const auto& [type, isWritten] :
             {std::pair{program.depth, program.writesDepth}, {OutputCoverageMask, program.writesCoverage}})
            if (isWritten)
                code.Add(Opcode::DclOutput, {MakeOperand(type, kOneComponent)})
                    .Add(Opcode::Mov, {MakeOperand(type, kOneComponent), Immediate(0)});
        RandomBytecode::DeclareResources(code, CountOwnConstants(seed));
        RandomBytecode::DeclareTemporaries(code, seed);
        // This has to come before the generator's statements: they may ask for the pixel's number,
        // which the start leaves in temporary 6.
        WriteStart(code, program.targets);
        const LaneStep run = generator.Write(code, CountStatements(seed));
        program.Note(generator);
        // All 32 lanes are prepared whatever the kernels' widths are; a narrower kernel is
        // compared with as many of the first lanes as it has pixels.
        for (uint32_t i = 0; i < 32; ++i)
            StartLane(program.result.lanes[i], i, kind);
        // Pixels outside the triangle count as discarded from the beginning, but the mask ~0u lets
        // them run, so that each square of four is complete for its neighbours.
        program.result.discarded = ~program.covered;
        run(program.result, ~0u);
        return program;
    }

    static std::string FaultOf(Program& program, const Target& target)
    {
        if (program.byteTest.flags != 0 && (target.family == RenderCoreFamily::FamA || target.hasPipeline))
            return ""; // which don't test any
        if (program.callsMethods && target.hasPipeline)
            return ""; // which has no place for the client's choice
        StageClient client(target.family, SHADER_TYPE::Pixel);
        // These kernels find centroids themselves.
        if (program.evaluatesCentroid && client.compiler->flags.Has(Workaround::CentroidFromPayload))
            return "";
        client.compiler->hardware.executionUnits = 5; // threads for 32 pixels are worth it
        // The adapter's bit is replaced rather than added, so a default of the client can't differ
        // from what ByteOf assumes.
        constexpr uint32_t kFolds = 1 << 1;
        uint32_t& features = client.compiler->flags.adapterFeatures;
        features = (features & ~kFolds) | (program.foldsAddresses ? kFolds : 0);
        LimitRegisters(program, *client.compiler);
        FillBuffers(client);
        // The byte test finds its masks and references here, where TestedByte uses the same
        // constants. The reference for back faces is alone in the second row.
        client.buffers[CPixelShader::kByteTestBuffer] = {
            std::bit_cast<Vec4>(Dwords{1, kComparedBits, kWrittenBits, kReferences[0]}),
            std::bit_cast<Vec4>(Dwords{kReferences[1]})};
        const RandomPipeline pipeline(program, SHADER_TYPE::Pixel, PlatformOf(target.family));
        SCompilerOutputCommon* output = nullptr;
        SPixelOutputExtension* extension = nullptr;
        const SD3D10PixelByteTest* byteTest = program.byteTest.flags ? &program.byteTest : nullptr;
        const bool isCompiled =
            target.hasPipeline
                ? CompileForPipeline(program, target, pipeline, output, extension)
                : client.functions.compilePixelShader(client.compiler, program.bytecode.Tokens(), nullptr,
                                                      &program.profiling, target.level, target.widths,
                                                      &byteTest, &output, &extension);
        if (!isCompiled)
            return "doesn't compile";
        const auto& record = *reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output);
        BindMethods(program, client, SHADER_TYPE::Pixel, *output);
        std::ostringstream fault;
        // The test's values would lie where the program has constants of its own.
        const bool isRun = program.byteTest.flags == 0 || !record.common.immediateConstants;
        // The loop ends with the first kernel that has a fault, so the text speaks of one width.
        // The kernels share program.result, which they leave as it is.
        for (uint32_t kernel = 0; kernel < 3 && isRun && fault.view().empty(); ++kernel)
            if (record.code.isPresent[kernel])
                RunKernel(record, kernel, program, client, *extension,
                          target.hasPipeline ? &pipeline : nullptr, fault);
        // The record lies in output, and the kernels read the extension, so both are released only
        // after the last run.
        client.functions.deletePixelOutput(&output, &extension);
        return fault.str();
    }

private:
    static constexpr uint32_t kIsFrontFace = 9, kPrimitiveId = 7, kSampleIndex = 10; // system values
    // The number needs more than 16 bits, so a kernel that keeps only a word of it is noticed.
    static constexpr uint32_t kPrimitiveNumber = 70000;
    static float ChosenValue(uint32_t reg, uint32_t channel)
    {
        // Registers are 100 apart and their channels at most 21, so all twelve values differ, and
        // some are negative: register 3, channel 0 gives -50, and register 4, channel 2 gives 64.
        return static_cast<float>(100 * reg + 7 * channel) - 350;
    }

    // What the hardware generates has registers of its own, or channels of one.
    static std::pair<uint32_t, uint32_t> PlaceOf(const Program& program, uint32_t reg)
    {
        // When they share, the channels are handed out from the last one down: the face gets
        // channel 3 of register 6, the primitive channel 2 and the sample channel 1.
        return program.sharesRegister ? std::pair(kFace, 3 - (reg - kFace)) : std::pair(reg, 0u);
    }
    static TokenList Generated(const Program& program, uint32_t reg)
    {
        const auto [place, channel] = PlaceOf(program, reg);
        return Selected(Input, place, channel);
    }

    // Of the triangle, of other places in the pixel, and of the pixel's samples.
    static LaneStep ReadInput(const Program& program, RandomBytecode& generator, BytecodeProgram& code)
    {
        constexpr uint32_t kScratch = RandomBytecode::kScratch;
        // Kinds 0 and 1 read a chosen register, 2 a generated value, 3 the position of a sample, 4
        // to 6 interpolate at a sample, an offset or the centroid, and 7 reads the coverage. Where
        // the program doesn't have kind 6 or 7, it becomes 3 or 4, so nothing undeclared is read.
        uint32_t kind = generator.Below(8);
        if ((kind == 6 && !program.evaluatesCentroid) || (kind == 7 && !program.readsCoverage))
            kind -= 3;
        // A mask from 1 to 15 has at least one channel, so the instruction always writes
        // something.
        const uint32_t mask = 1 + generator.Below(15), integer = generator.AnyInteger(),
                       from = generator.AnyInteger(), channel = generator.Below(4);
        if (kind < 2)
            return ReadChosenInput(
                generator, code,
                {.first = kChosen + generator.Below(2),
                 .operand = [](const Index& place,
                               uint8_t swizzle) { return MakeOperand(Input, Swizzle(swizzle), {place}); },
                 .valueOf =
                     [](const LaneState&, uint32_t place) {
                         return Vec4{ChosenValue(place, 0), ChosenValue(place, 1), ChosenValue(place, 2),
                                     ChosenValue(place, 3)};
                     }});
        if (kind == 2 && program.readsSample) {
            code.Add(Opcode::Mov, {Masked(Temp, integer, mask), Generated(program, kSample)});
            return generator.Store(integer, mask, [](const LaneState& lane) {
                // Dividing by 4 and multiplying again finds the square's digit: pixel 13 is in
                // square 3, so the shift is 12 and the sample 2.
                const uint32_t sample = kSamples >> lane.temps[6][3] / 4 * 4 & 15;
                return Dwords{sample, sample, sample, sample};
            });
        }
        if (kind == 2) {
            const bool isFace = generator.Below(2) == 0;
            code.Add(Opcode::Mov,
                     {Masked(Temp, integer, mask), Generated(program, isFace ? kFace : kPrimitive)});
            // Front faces read as all ones and back faces as zero, the two values that a condition
            // has in this bytecode.
            const uint32_t value = !isFace ? kPrimitiveNumber : program.isFrontFacing ? ~0u : 0;
            return generator.Store(integer, mask, [=](const LaneState&) {
                return Dwords{value, value, value, value};
            });
        }
        if (kind == 7) {
            code.Add(Opcode::Mov,
                     {Masked(Temp, integer, mask), MakeOperand(InputCoverageMask, kOneComponent)});
            return generator.Store(integer, mask, [](const LaneState& lane) {
                const uint32_t value = PixelThreads::SamplesCovered(lane.temps[6][3]);
                return Dwords{value, value, value, value};
            });
        }
        const bool isFixed = generator.Below(2) == 0;
        const uint32_t fixed = generator.Below(8);
        // This has to follow the operand named sample below: either the fixed number, or the same
        // channel of the same register with the same mask.
        const auto sampleOf = [=](const LaneState& lane) {
            return isFixed ? fixed : lane.temps[from][channel] & 7;
        };
        // The mask keeps the index between 0 and 7, which fits the eight samples that RunKernel
        // gives to the target.
        code.Add(Opcode::And, {Masked(Temp, kScratch, 15), Swizzled(Temp, from), Immediate(7)});
        const TokenList sample = isFixed ? Immediate(fixed) : Selected(Temp, kScratch, channel);
        if (kind == 3) {
            code.Add(Opcode::SamplePos,
                     {Masked(Temp, kScratch, mask), MakeOperand(Rasterizer, Swizzle()), sample});
            // The instruction counts from the pixel's centre, while PositionOfSample is half a
            // pixel larger in both directions. The other two channels are zero.
            return generator.Bounded(generator.AnyFloat(), mask, [=](const LaneState& lane) {
                const auto [x, y] = PixelThreads::PositionOfSample(sampleOf(lane));
                return std::bit_cast<Dwords>(Vec4{x - 0.5f, y - 0.5f, 0, 0});
            });
        }
        const bool isSample = kind == 4, isCentroid = kind == 6;
        if (isCentroid)
            code.Add(Opcode::EvalCentroid, {Masked(Temp, kScratch, mask), Swizzled(Input, kFloats)});
        else
            code.Add(isSample ? Opcode::EvalSampleIndex : Opcode::EvalSnapped,
                     {Masked(Temp, kScratch, mask), Swizzled(Input, kFloats),
                      isSample  ? sample
                      : isFixed ? Immediate(std::array{std::bit_cast<float>(fixed),
                                                       std::bit_cast<float>(~fixed), 0.0f, 0.0f})
                                : Swizzled(Temp, kScratch)});
        // Kinds 3 to 5 stand beside modes 4, 5 and 7, which interpolate without perspective.
        const bool isLinear = kInterpolations[program.interpolation][1] >= 3;
        return generator.Bounded(generator.AnyFloat(), mask, [=](const LaneState& lane) {
            // The request describes for the reference the place that the bytecode asked for. A
            // fixed offset leaves the mode as it is and goes into position, while offsets that
            // differ between pixels have a mode and a field of their own.
            InterpolationRequest weights{.isLinear = isLinear, .pixel = lane.temps[6][3]};
            if (isCentroid) {
                weights.mode = 2;
            } else if (isSample) {
                weights.mode = 1;
                weights.position = sampleOf(lane);
            } else if (isFixed) {
                // Four bits for each direction: fixed 3 gives 3 for x and ~3 & 15 = 12 for y,
                // together 0xC3. As a signed number of four bits, 12 is the -4 that the immediate
                // operand holds.
                weights.position = fixed | (~fixed & 15) << 4;
            } else {
                weights.mode = 3;
                weights.offset = {lane.temps[from][0] & 7, lane.temps[from][1] & 7};
            }
            // Weight returns bits, which become floats again before the planes are evaluated at
            // that place.
            const std::array place = {std::bit_cast<float>(weights.Weight(0)),
                                      std::bit_cast<float>(weights.Weight(1))};
            Dwords values;
            for (uint32_t c = 0; c < 4; ++c)
                values[c] = std::bit_cast<uint32_t>(kPlanes[c].At(place));
            return values;
        });
    }

    // The first reference is for front faces and the second for back faces. FaultOf hands these
    // values to the kernel, and TestedByte predicts with them.
    static constexpr uint32_t kComparedBits = 0x0F, kWrittenBits = 0xF1, kReferences[2] = {0x25, 0x33};

    static float DepthFor(const Program& program, float written, float ofTriangle)
    {
        // A depth with a direction can't cross that of the triangle: 0.25 written over 0.5 counts
        // as 0.5 for GreaterEqual and stays 0.25 for LessEqual.
        return program.depth == OutputDepthGreaterEqual ? std::max(written, ofTriangle)
               : program.depth == OutputDepthLessEqual  ? std::min(written, ofTriangle)
                                                        : written;
    }
    // The low bits of the coordinates take turns.
    static uint32_t ByteOf(const Program& program, uint32_t pixel)
    {
        // From bit 0 upwards the place has x0, y0, x1, y1, x2, then y2 to y5, and the rest of x
        // from bit 9. Pixel (5, 3) lies at 1 + 2 + 8 + 16 = 27.
        const auto [x, y] = PixelThreads::PlaceOf(pixel);
        const uint32_t place = (x & 1) | (x & 2) << 1 | (x & 4) << 2 | (x & ~7u) << 6 | (y & 1) << 1 |
                               (y & 2) << 2 | (y & 60) << 3;
        // Folding flips bit 6 where bit 9 is set: place 512, for x = 8 and y = 0, becomes 576. Bit
        // 9 itself stays, so places remain distinct.
        return program.foldsAddresses ? place ^ (place >> 9 & 1) << 6 : place;
    }
    static uint8_t TestedByte(const Program& program, uint8_t byte)
    {
        // The reference is the left side of each comparison and the byte the right one, and only
        // their low four bits take part.
        const uint32_t face = !program.isFrontFacing, reference = kReferences[face],
                       a = reference & kComparedBits, b = byte & kComparedBits;
        const bool passes[] = {true, false, a<b, a == b, a <= b, a> b, a != b, a >= b};
        // With reference 0x25 and byte 0x0C, function 2 asks whether 5 < 12 and passes. If
        // changesPassed is 1, the byte becomes 0x25 & 0xF1 = 0x21; if it is 0, the byte stays.
        const bool changes =
            passes[program.byteTest.functions[face]] == (program.byteTest.changesPassed[face] != 0);
        return static_cast<uint8_t>(changes ? reference & kWrittenBits : byte);
    }

    static bool CompileForPipeline(Program& program, const Target& target, const RandomPipeline& pipeline,
                                   SCompilerOutputCommon*& output, SPixelOutputExtension*& extension)
    {
        // This client only lives for the compilation. It gets the same limits as the one in
        // FaultOf, which releases the output and the extension later.
        Direct3D12Client client(target.family);
        client.compiler->hardware.executionUnits = 5;
        LimitRegisters(program, *client.compiler);
        client.BindRenderTargets(kRandomOutputs, 0);
        pipeline.Describe(client);
        return client.functions.compilePixelShader(client.compiler, program.bytecode.Tokens(),
                                                   client.Pipeline(), nullptr, &program.profiling,
                                                   target.level, target.widths, &output, &extension);
    }

    // The number of a pixel follows from its place.
    static void WriteStart(BytecodeProgram& code, uint32_t targets)
    {
        const auto temp = [](uint32_t channel) { return Selected(Temp, 6, channel); };
        code.Add(Opcode::FToU, {Masked(Temp, 6, 3), Swizzled(Input, kPlace)});
        code.Add(Opcode::IAdd, {Masked(Temp, 6, 1), temp(0), Immediate(0u - PixelThreads::kFirstX)});
        // The number is twice the even part of x, with the low bit of x in bit 0 and the low bit
        // of y in bit 1. For x = 5 and an odd y that is 8 + 1 + 2 = 11, so squares of four have
        // consecutive numbers.
        code.Add(Opcode::And, {Masked(Temp, 6, 4), temp(0), Immediate(~1u)});
        code.Add(Opcode::IAdd, {Masked(Temp, 6, 4), temp(2), temp(2)});
        code.Add(Opcode::Bfi, {Masked(Temp, 6, 8), Immediate(1), Immediate(0), temp(0), temp(2)});
        code.Add(Opcode::Bfi, {Masked(Temp, 6, 8), Immediate(1), Immediate(1), temp(1), temp(3)});
        for (uint32_t i = 0; i < 3; ++i) {
            // Temporary i takes the input turned by i channels, which StartLane repeats with (i +
            // c) % 4. The pixel's number must be complete by now, as the integers add it.
            code.Add(Opcode::Mov, {Masked(Temp, i), Swizzled(Input, kFloats, TurnedBy(i))});
            code.Add(Opcode::IAdd,
                     {Masked(Temp, 3 + i), Swizzled(Input, kNumbers, TurnedBy(i)), Selected(Temp, 6, 3)});
        }
        ClearOutputs(code, 0, targets);
    }
    static void StartLane(LaneState& lane, uint32_t number, uint32_t kind)
    {
        for (uint32_t i = 0; i < 3; ++i)
            for (uint32_t c = 0; c < 4; ++c) {
                const float value = kPlanes[(i + c) % 4].At(PixelThreads::PositionOf(number, kind));
                // Adding zero turns a negative zero into a positive one; the bits would differ
                // otherwise, although the values are equal.
                lane.temps[i][c] = std::bit_cast<uint32_t>(value + 0.0f);
                lane.temps[3 + i][c] = kValues[(i + c) % 4] + number;
            }
        lane.temps[6][3] = number;
    }

    static std::vector<Vec4> DriverValues(const SCompilerOutputPixelShader_FamA& record,
                                          const SPixelOutputExtension& extension, uint32_t samples)
    {
        std::vector<uint32_t> dwords(extension.size / sizeof(uint32_t));
        // Each square has a byte, and four squares share a dword. Digits 7, 2, 4 and 2 of squares
        // 0 to 3 become 0x02040207.
        for (uint32_t square = 0; square < 8 && record.bringsSampleInfo; ++square)
            dwords[extension.offsets[0] + square / 4] |= (samples >> 4 * square & 15) << square % 4 * 8;
        if (record.mixesCentroidAndSample) // pixels that the primitive misses have a centroid here
            std::fill_n(dwords.begin() + extension.offsets[1], 2, ~0u);
        // Only whole rows of four dwords are handed on, so a size that isn't a multiple of 16
        // bytes would lose its end.
        std::vector<Vec4> rows(dwords.size() / 4);
        for (size_t i = 0; i < rows.size() * 4; ++i)
            rows[i / 4][i % 4] = std::bit_cast<float>(dwords[i]);
        return rows;
    }

    static void RunKernel(const SCompilerOutputPixelShader_FamA& record, uint32_t kernel,
                          const Program& program, const Direct3DClient& client,
                          const SPixelOutputExtension& extension, const RandomPipeline* pipeline,
                          std::ostream& fault)
    {
        PixelThreads threads(client.family);
        // The place and the floats vary over the triangle; the numbers and the chosen registers
        // are noted as constant.
        for (uint32_t input = kPlace; input < kFace; ++input)
            threads.NoteAttribute(input, input != kPlace && input != kFloats);
        // PlaceOf decides here as it did for the declaration, since the primitive's number may lie
        // in the register of the face.
        threads.NoteAttribute(PlaceOf(program, kPrimitive).first, true);
        threads.primitive = kPrimitiveNumber;
        for (uint32_t reg = kChosen; reg < kFace; ++reg)
            for (uint32_t c = 0; c < 4; ++c)
                threads.inputs[reg][c].constant = ChosenValue(reg, c);
        threads.inputs[kFloats] = std::to_array(kPlanes);
        for (uint32_t c = 0; c < 4; ++c)
            threads.inputs[kNumbers][c].constant = std::bit_cast<float>(kValues[c]);
        threads.covered = program.covered;
        threads.units.hasSquares = true;
        threads.isFrontFacing = program.isFrontFacing;
        // Behind the render targets.
        std::vector<uint8_t>& bytes = threads.units.surfaces[program.targets].bytes;
        // In the order of ByteOf, 1 << 14 bytes are enough for x below 256 and y below 64. The
        // reference to them stays valid while BindResources adds surfaces, because these lie in a
        // map.
        bytes.resize(1 << 14);
        for (uint32_t i = 0; i < bytes.size(); ++i)
            bytes[i] = static_cast<uint8_t>(i * 3);
        // The copy has to be made before the kernel runs, which changes bytes in place.
        std::vector<uint8_t> expectedBytes = bytes;
        client.PutConstantBuffers(record.common, threads.units);
        BindResources(threads.units.textures, threads.units.surfaces, 32, client.family);
        // The positions that ReadInput expects are those of eight samples, so the target must have
        // as many.
        threads.units.textures[0].SetSamples(static_cast<Family>(client.family), 8); // a target
        // The order of the constants is part of the agreement with the kernel. With a pipeline
        // they are the gathered ones, the payload, then the driver's values; without one, the
        // driver's values come first.
        std::vector<Vec4> constants = RowsOf(client.GatheredConstants(record.common));
        if (pipeline) {
            for (size_t i = 0; i < pipeline->payload.size(); i += 4)
                constants.push_back(
                    std::bit_cast<Vec4>(Dwords{pipeline->payload[i], pipeline->payload[i + 1],
                                               pipeline->payload[i + 2], pipeline->payload[i + 3]}));
            threads.units.pipeline = pipeline->places;
        }
        // Some threads count the samples from the one that they begin with.
        threads.samples = kSamples - 0x11111111 * threads.FirstSample(PixelThreads::kWidths[kernel]);
        const std::vector<Vec4> values = DriverValues(record, extension, threads.samples);
        // Pipelines prepare them with all others.
        constants.insert(pipeline ? constants.end() : constants.begin(), values.begin(), values.end());
        const auto pixels = threads.Run(record, kernel, constants);

        // Width 32 is handled apart, since shifting a 32-bit number by 32 is undefined. For width
        // 8 the mask is 0xFF.
        const LaneMask all = threads.width == 32 ? ~0u : (1u << threads.width) - 1;
        const LaneMask expected = all & ~program.result.discarded;
        std::array<LaneMask, kRandomOutputs> written{};
        // Using at() for the binding turns a write to an unknown target into an exception instead
        // of a write behind the array.
        for (const PixelWrite& pixel : pixels) {
            written.at(pixel.binding) |= 1u << pixel.pixel;
            const LaneState& lane = program.result.lanes[pixel.pixel];
            Compare(pixel.color, lane.outputs[pixel.binding], pixel.binding, pixel.pixel, fault);
            // Target 0 carries both colours here; the loop over the targets below still expects
            // each of the two to be written.
            if (program.targets == 2 && pixel.binding == 0)
                Compare(pixel.secondColor, lane.outputs[1], 1, pixel.pixel, fault);
            // Neither has a value where the program returned early.
            const bool isWhole = (program.result.returned >> pixel.pixel & 1) == 0;
            // The triangle's depth is needed even for a pixel that returned early: its zero is
            // still held against it when the depth has a direction.
            const float depth = DepthFor(program, isWhole ? std::bit_cast<float>(lane.temps[2][1]) : 0,
                                         PixelThreads::DepthOf(pixel.pixel));
            // Only the low 16 bits of the register are expected as coverage.
            const uint32_t coverage = isWhole ? lane.temps[5][2] & 0xFFFF : 0;
            if (program.writesDepth && std::bit_cast<float>(pixel.depth) != depth)
                fault << "depth of " << pixel.pixel << ": " << std::bit_cast<float>(pixel.depth)
                      << " instead of " << depth << "\n";
            if (program.writesCoverage && pixel.coverage != coverage)
                fault << "coverage of " << pixel.pixel << ": " << std::hex << pixel.coverage << std::dec
                      << "\n";
        }
        // The bytes change for pixels that are covered and not discarded. Each of them is computed
        // from the byte before the kernel ran, as pixels have places of their own.
        for (uint32_t i = 0; i < threads.width && program.byteTest.flags != 0; ++i)
            if (expected >> i & 1)
                expectedBytes[ByteOf(program, i)] = TestedByte(program, expectedBytes[ByteOf(program, i)]);
        if (bytes != expectedBytes)
            fault << "bytes differ for " << threads.width << " pixels\n";
        // Equality catches both directions: a pixel that wasn't written and one that should have
        // been discarded.
        for (uint32_t i = 0; i < program.targets; ++i)
            if (written[i] != expected)
                fault << "pixels of target " << i << ": " << std::hex << written[i] << " instead of "
                      << expected << std::dec << "\n";
        // A pixel that the program discarded itself still counts what it counted before; pixels
        // outside the triangle count nothing.
        uint32_t counted = 0;
        for (uint32_t i = 0; i < threads.width; ++i)
            counted += program.covered >> i & 1 ? program.result.lanes[i].counted : 0;
        CompareCounter(threads.units.surfaces, counted, fault);
        // Lanes outside the triangle are compared, too, with a flag that says they weren't there.
        for (uint32_t i = 0; i < threads.width; ++i)
            RandomBytecode::CompareViews(threads.units.surfaces, program.result.lanes[i], i,
                                         (program.covered >> i & 1) != 0, fault);
    }
};

// --- Vertices

struct VertexProgram : Program
{
    bool hasMemory = false;
    VertexUse use = {};
};

// Make writes the program and runs it for two vertices. FaultOf compiles it first, because only
// the record tells where the system values go, then fills the inputs, runs the kernel, and
// compares outputs, the counter and views with the two lanes.
struct VerticesOfPrograms
{
    using Program = VertexProgram;
    using Shader = CVertexShader;
    // Register 0 is the start of the temporaries, 1 to 3 can be read by a computed index, and 4
    // holds the vertex's own number.
    static constexpr uint32_t kChosen = 1, kChoices = 3, kNumber = 4; // inputs
    static constexpr uint32_t kSystemValues = 5;                      // the first of two
    static constexpr std::array<Vec4, 2> kInputs = {Vec4{17, -5, 1030, 2}, Vec4{-64, 9, 33, 100}};

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        Program program{{ProgramFor(ProgramType::Vertex, seed)}};
        program.hasMemory = seed % 3 == 1;
        // With views there are at most two vertices, since FaultOf makes room for two writers and
        // Make runs two lanes.
        program.present = std::min(PresentIn(seed), program.hasMemory ? 2 : kMostVertices);
        // The first is register 1 or 2, which leaves one more of the three choices behind it.
        const ChosenInput chosen = {
            .first = kChosen + seed % 2,
            .operand = [](const Index& place,
                          uint8_t swizzle) { return MakeOperand(Input, Swizzle(swizzle), {place}); },
            .valueOf = [](const LaneState& lane,
                          uint32_t place) { return ValueOf(place, lane.temps[6][3]); }};
        RandomBytecodeSetup setup = {.hasMany = true,
                                     .hasMemory = program.hasMemory,
                                     .hasCounters = HasCounters(seed),
                                     .tellsMapping = TellsMapping(seed),
                                     .ownConstants = CountOwnConstants(seed),
                                     .isRecursive = IsRecursive(seed),
                                     .hasMethods = HasMethods(seed),
                                     .indexesOutputs = seed % 5 == 1};
        const bool indexesInputs = seed % 7 < 3;
        setup.ownShare = indexesInputs ? 4 : 10;
        setup.ownStatement = [&](RandomBytecode& generator, BytecodeProgram& code) {
            // Two of three own statements read by index where the program may do so. Otherwise the
            // condition ends at its first part, without a draw from the generator.
            return indexesInputs && generator.Below(3)
                       ? ReadChosenInput(generator, code, chosen)
                       : ReadSystemValue(generator, code, setup.ownConstants != 0);
        };
        RandomBytecode generator(seed, leftOut, setup);
        for (uint32_t input = 0; input < kNumber; ++input)
            program.bytecode.Add(Opcode::DclInput, {Masked(Input, input)});
        // The mask goes from 1 to 15 with the seed. Channels that it leaves out may receive system
        // values, which PutSystemValues takes into account.
        program.bytecode.Add(Opcode::DclInput, {Masked(Input, kNumber, 1 + seed % 15)});
        if (indexesInputs)
            program.bytecode.Add(Opcode::DclIndexRange, {Masked(Input, kChosen)}, {.words = {kChoices}});
        for (const uint32_t i : {0, 1})
            program.bytecode.Add(Opcode::DclInputSgv, {Masked(Input, kSystemValues + i, 1)},
                                 {.words = {i == 0 ? kVertexId : kInstanceId}});
        if (program.hasMemory)
            RandomBytecode::DeclareViews(program.bytecode);
        // The same object declares the outputs, begins them in both the bytecode and the lanes,
        // and compares them in the end, so it stays in the program.
        program.use = VertexUse(seed, setup.indexesOutputs);
        program.use.Declare(program.bytecode);
        RandomBytecode::DeclareResources(program.bytecode, CountOwnConstants(seed));
        RandomBytecode::DeclareTemporaries(program.bytecode, seed);
        program.use.Begin(program.bytecode, program.result);
        // The number is read from the lowest channel that was declared: seed 3 has mask 4, so
        // channel 2. ValueOf puts the same number into all four.
        program.bytecode.Add(
            Opcode::FToI, {Masked(Temp, 6, 8),
                           Selected(Input, kNumber, static_cast<uint32_t>(std::countr_zero(1 + seed % 15)))});
        StartFrom(program.bytecode, [](uint8_t swizzle) { return Swizzled(Input, 0, swizzle); });
        const LaneStep run = generator.Write(program.bytecode, CountStatements(seed));
        program.Note(generator);
        for (uint32_t i = 0; i < 2; ++i) {
            StartLane(program.result.lanes[i], kInputs[i]);
            program.result.lanes[i].temps[6][3] = i;
        }
        // The mask 3 runs both lanes, even if fewer vertices are present; FaultOf leaves out the
        // second one then.
        run(program.result, 3);
        return program;
    }

    static std::string FaultOf(Program& program, const Target& target)
    {
        if (program.hasMemory && target.family == RenderCoreFamily::FamA)
            return "";
        StageClient client(target.family, SHADER_TYPE::Vertex);
        LimitRegisters(program, *client.compiler);
        FillBuffers(client);
        client.inputs[0] = kInputs;
        // Inputs 1 to 4 get the same values that the reference found through ValueOf, for both
        // vertices.
        for (uint32_t input = kChosen; input <= kNumber; ++input)
            client.inputs[input] = {ValueOf(input, 0), ValueOf(input, 1)};
        BindResources(client.textures, client.surfaces, 2, target.family, 0);
        client.vertices = program.present;
        if (program.callsMethods && target.hasPipeline)
            return ""; // which has no place for the client's choice
        const RandomPipeline pipeline(program, SHADER_TYPE::Vertex, PlatformOf(target.family));
        if (target.hasPipeline) {
            client.prepared = pipeline.payload;
            client.pipeline = pipeline.places;
        }
        // Either way the result lands in client.output, from which the record, the methods and the
        // run below take it.
        if (!(target.hasPipeline
                  ? CompileForPipeline(program, target, pipeline, client.output)
                  : client.CompileVertexShader(program.bytecode.Tokens(), target.level, &program.profiling)))
            return "doesn't compile";
        BindMethods(program, client, SHADER_TYPE::Vertex, *client.output);
        // This needs the record of the compiled kernel, so it can't move before the compilation,
        // and it must precede the run.
        PutSystemValues(client);
        const Vertices vertices = client.Run();
        std::ostringstream fault;
        // The reference has two lanes, so further vertices aren't compared.
        for (uint32_t i = 0; i < std::min(program.present, 2u); ++i)
            program.use.Compare(vertices.registers[i], program.result.lanes[i].outputs, i, fault);
        const auto& lanes = program.result.lanes;
        // The second lane counts unless the kernel ran for a single vertex.
        CompareCounter(client.surfaces, lanes[0].counted + (program.present == 1 ? 0 : lanes[1].counted),
                       fault);
        for (uint32_t i = 0; i < 2 && program.hasMemory; ++i)
            RandomBytecode::CompareViews(client.surfaces, program.result.lanes[i], i, i < program.present,
                                         fault);
        return fault.str();
    }

private:
    static constexpr uint32_t kVertexId = 6, kInstanceId = 8; // system values
    static uint32_t SystemValue(uint32_t number, uint32_t vertex)
    {
        // Vertex ids are 70000 and 70001, which need more than 16 bits. Instance ids are 2 and 5,
        // small enough to choose a row of constants.
        return number == 0 ? 70000 + vertex : 2 + 3 * vertex;
    }
    // Later generations may get them in a channel that an input leaves free.
    static void PutSystemValues(Direct3DClient& client)
    {
        const SCompilerOutputVertexShader_FamA& record = client.Record();
        const uint32_t inputs[] = {record.vertexIdInput, record.instanceIdInput},
                       channels[] = {record.vertexIdChannels, record.instanceIdChannels};
        for (const uint32_t i : {0, 1}) {
            uint32_t reg = inputs[i], channel = 0;
            // Here the record counts declared inputs and not registers. Clearing the lowest bit
            // once for each input before it leaves the wanted one lowest: with declared inputs
            // 0b110001, input 1 is register 4.
            if (client.family >= RenderCoreFamily::FamC) {
                uint32_t declared = record.common.declaredInputs;
                for (uint32_t before = inputs[i]; before > 0; --before)
                    declared &= declared - 1;
                reg = static_cast<uint32_t>(std::countr_zero(declared));
                // The channel is the lowest one of the mask, so mask 8 means channel 3. The other
                // channels of that register keep the values that FaultOf put there.
                channel = static_cast<uint32_t>(std::countr_zero(channels[i]));
            }
            for (const uint32_t vertex : {0, 1})
                client.inputs[reg][vertex].at(channel) = std::bit_cast<float>(SystemValue(i, vertex));
        }
    }
    // Small ones choose a constant of the program's, too.
    static LaneStep ReadSystemValue(RandomBytecode& generator, BytecodeProgram& code, bool hasOwnConstants)
    {
        const uint32_t number = generator.Below(2), reg = generator.AnyInteger(),
                       mask = 1 + generator.Below(15);
        // Only the instance's number is used as an index. The row is one more than it, so the two
        // vertices read rows 3 and 6.
        if (number == 1 && hasOwnConstants && generator.Below(2)) {
            const Index row(Selected(Input, kSystemValues + number, 0), 1);
            code.Add(Opcode::Mov,
                     {Masked(Temp, reg, mask), MakeOperand(ImmediateConstantBuffer, Swizzle(), {row})});
            return generator.Store(reg, mask, [](const LaneState& lane) {
                return RandomBytecode::ConstantOf(1 + SystemValue(1, lane.temps[6][3]), 1);
            });
        }
        code.Add(Opcode::Mov, {Masked(Temp, reg, mask), Selected(Input, kSystemValues + number, 0)});
        return generator.Store(reg, mask, [=](const LaneState& lane) {
            const uint32_t value = SystemValue(number, lane.temps[6][3]);
            return Dwords{value, value, value, value};
        });
    }
    static Vec4 ValueOf(uint32_t input, uint32_t vertex)
    {
        // The vertex's number is the same in all channels, so that Make may read whichever one it
        // declared.
        if (const auto whole = static_cast<float>(vertex); input == kNumber)
            return {whole, whole, whole, whole};
        // Input 2 of vertex 1 gives 100 + 11 = 111, and thus 111, 51, 12321 and 111.
        const auto number = static_cast<float>(50 * input + 11 * vertex);
        return {number, number - 60, number * number, number};
    }
    static bool CompileForPipeline(Program& program, const Target& target, const RandomPipeline& pipeline,
                                   SCompilerOutputCommon*& output)
    {
        // Only the compilation uses this client; the kernel runs on the one in FaultOf, with the
        // same limits for registers.
        Direct3D12Client client(target.family);
        LimitRegisters(program, *client.compiler);
        pipeline.Describe(client);
        return client.functions.compileVertexShader(client.compiler, program.bytecode.Tokens(),
                                                    client.Pipeline(), nullptr, &program.profiling,
                                                    target.level, &output);
    }
};

// --- Groups of lanes, which leave everything in memory

struct GroupProgram : Program
{
    std::array<uint32_t, 3> size = {};
    uint32_t lanes = 0;
    uint32_t threadLanes = 0; // where the group fills the chip
    bool hasFewRegisters = false;
    // Lane i of the group is lane i % 32 of part i / 32, an order on which FaultOfResults relies.
    std::vector<LanesState> parts = {}; // of 32 lanes each
    // What lanes know: by kind of place, the directions; and their number in the group.
    std::array<uint32_t, 3> directions = {};
    bool hasIndex = false;
    bool writesPicture = false; // whose texels x alone tells, for which threads may lie along y

    uint32_t NumberOf(uint32_t lane, uint32_t direction) const
    {
        // Lanes are counted along x first, then y, then z. In a group of 4 by 4 by 2, lane 27 is
        // at x = 3, y = 27 / 4 % 4 = 2 and z = 27 / 16 % 2 = 1.
        return (direction == 0   ? lane
                : direction == 1 ? lane / size[0]
                                 : lane / size[0] / size[1]) %
               size[direction];
    }
};

// Compute programs have no outputs, so each lane stores its rows in a view at a place that follows
// from its number. Make runs the group in parts of 32 lanes. FaultOf runs the kernel for a single
// group, with or without a pipeline, and both ways end in FaultOfResults.
struct Groups
{
    using Program = GroupProgram;
    using Shader = CComputeShader;
    static constexpr uint32_t kResults = 3; // a view beside that of the program
    static constexpr uint32_t kRowsOfLane = kRandomOutputs;

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        Program program{{ProgramFor(ProgramType::Compute, seed)}};
        constexpr std::array<uint32_t, 3> kSizes[] = {{8, 1, 1}, {16, 1, 1}, {32, 1, 1}, {4, 4, 2},
                                                      {5, 3, 2}, {1, 1, 16}, {2, 16, 2}, {9, 5, 1},
                                                      {8, 8, 1}, {1, 1, 1},  {16, 4, 1}};
        // One of 17 seeds gets a long row of 1024 lanes, which makes 32 parts; the others go
        // through the table.
        program.size =
            seed % 17 == 3 ? std::array<uint32_t, 3>{1024, 1, 1} : kSizes[seed % std::size(kSizes)];
        program.lanes = program.size[0] * program.size[1] * program.size[2];
        // This is 8, 16 or 32: seed 24 gives 8 << 2 = 32.
        program.threadLanes = 8u << seed / 10 % 3;
        program.hasFewRegisters = seed / 30 % 4 == 1;
        ChooseNumbers(program, seed);
        const TokenList lane = Selected(Temp, 6, 3);
        const auto writeEnd = [&](BytecodeProgram& code) {
            // Lanes don't overlap: row i of a lane begins at byte 16 * (lane * kRowsOfLane + i).
            // FaultOfResults reads the same places, and BindEverything sizes the view for them.
            constexpr uint32_t kRowBytes = 16;
            for (uint32_t i = 0; i < kRandomOutputs; ++i) {
                code.Add(Opcode::IMad, {Masked(Temp, 6, 1), lane, Immediate(kRowBytes * kRowsOfLane),
                                        Immediate(kRowBytes * i)});
                code.Add(Opcode::StoreRaw,
                         {Bound(code, UnorderedAccessView, kResults, Mask(15)), Selected(Temp, 6, 0),
                          Swizzled(Temp, RandomBytecode::kOutputTemps + i)});
            }
        };
        // With hasOutputs off, results stay in temporaries until writeEnd stores them. Groups with
        // more than kMostExchanging lanes report 0 lanes.
        const RandomBytecodeSetup setup = {
            .hasMany = true,
            .hasMemory = true,
            .hasGroupMemory = true,
            .groupLanes = program.lanes <= RandomBytecode::kMostExchanging ? program.lanes : 0,
            .elementSlots = 1u << seed / 3 % 3,
            .hasCounters = HasCounters(seed),
            .tellsMapping = TellsMapping(seed),
            .ownConstants = CountOwnConstants(seed),
            .isRecursive = IsRecursive(seed),
            .hasMethods = HasMethods(seed),
            .hasOutputs = false,
            .ownStatement = [&](RandomBytecode& generator,
                                BytecodeProgram& to) { return ReadPlace(program, generator, to); },
            .ownShare = 10,
            .writeEnd = writeEnd};
        RandomBytecode generator(seed, leftOut, setup);
        BytecodeProgram& code = program.bytecode;
        RandomBytecode::DeclareViews(code);
        RandomBytecode::DeclareGroupMemory(code, program.lanes, setup.elementSlots);
        DeclareBound(code, Opcode::DclUavRaw, UnorderedAccessView, kResults);
        DeclareNumbers(program);
        code.Add(Opcode::DclThreadGroup, {}, {.words = {program.size[0], program.size[1], program.size[2]}});
        RandomBytecode::DeclareResources(code, CountOwnConstants(seed));
        RandomBytecode::DeclareTemporaries(code, seed);
        // The lane's number has to be there first, since the start values, the places in memory
        // and writeEnd all come from it.
        FindNumber(program);
        // The sum is made with integers and then converted as signed, as InputOf does, so that
        // both begin with the same floats.
        code.Add(Opcode::IAdd,
                 {Masked(Temp, 7), Swizzled(Temp, 6, SShaderSwizzle::WWWW),
                  Immediate(std::array{std::bit_cast<float>(kFirst[0]), std::bit_cast<float>(kFirst[1]),
                                       std::bit_cast<float>(kFirst[2]), std::bit_cast<float>(kFirst[3])})});
        code.Add(Opcode::IToF, {Masked(Temp, 7), Swizzled(Temp, 7)});
        StartFrom(code, [](uint8_t swizzle) { return Swizzled(Temp, 7, swizzle); });
        // Channels that no statement writes are stored as zero, and not as whatever the register
        // held.
        for (uint32_t i = 0; i < kRandomOutputs; ++i)
            code.Add(Opcode::Mov, {Masked(Temp, RandomBytecode::kOutputTemps + i), Immediate(0)});
        const LaneStep run = generator.Write(code, CountStatements(seed));
        program.Note(generator);
        // A group of 45 lanes makes a part of 32 and one of 13. Each part begins with an empty
        // state, so nothing that one part leaves there reaches the next.
        for (uint32_t first = 0; first < program.lanes; first += 32) {
            program.result = {};
            const uint32_t lanes = std::min(program.lanes - first, 32u);
            for (uint32_t i = 0; i < lanes; ++i) {
                StartLane(program.result.lanes[i], InputOf(first + i));
                program.result.lanes[i].temps[6][3] = first + i;
            }
            // The mask is computed in 64 bits, because a full part would shift by 32. For 13 lanes
            // it is 0x1FFF.
            run(program.result, static_cast<LaneMask>((uint64_t{1} << lanes) - 1));
            program.isUncertain |= std::ranges::any_of(program.result.lanes, &LaneState::isUncertain);
            program.parts.push_back(program.result);
        }
        return program;
    }

    static std::string FaultOf(Program& program, const Target& target)
    {
        if (target.hasPipeline)
            return FaultOfPipeline(program, target);
        StageClient client(target.family, SHADER_TYPE::Compute, target.revision);
        LimitThreads(*client.compiler, program.lanes, program.threadLanes, program.hasFewRegisters);
        FillBuffers(client);
        SCompilerOutputCommon* output = nullptr;
        if (!client.functions.compileComputeShader(client.compiler, program.bytecode.Tokens(), nullptr,
                                                   &program.profiling, target.level, &output))
            return "doesn't compile";
        const auto& record = *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output);
        SharedUnits units;
        BindMethods(program, client, SHADER_TYPE::Compute, *output);
        client.PutConstantBuffers(*output, units);
        BindEverything(program, target, units);
        const std::vector<float> constants = client.GatheredConstants(*output);
        const auto bytes = std::as_bytes(std::span(constants));
        std::vector<uint8_t> shared(bytes.size());
        // The thread takes bytes, so the constants are copied bit by bit, without a conversion of
        // their values.
        std::ranges::transform(bytes, shared.begin(), std::to_integer<uint8_t>);
        RunThreadGroup(PlatformOf(target.family), record, shared, kGroup, units, 0, true);

        client.functions.deleteComputeOutput(&output);
        return FaultOfResults(program, units.surfaces);
    }

private:
    // No direction is at zero, and the three differ, so a kernel that forgets the group's place or
    // confuses directions leaves wrong numbers.
    static constexpr std::array<uint32_t, 3> kGroup = {2, 3, 5};
    static constexpr OperandType kPlaces[] = {InputThreadIdInGroup, InputThreadId, InputThreadGroupId};
    static constexpr uint32_t kPicture = 0; // a view

    // Lanes bring what the program declares. Their number in the group must follow from it.
    static void ChooseNumbers(Program& program, uint32_t seed)
    {
        // The product scatters neighbouring seeds, so that these choices don't follow the
        // remainders by which Make picks the size and the features.
        const uint32_t choice = seed * 0x9E3779B9 >> 8;
        program.hasIndex = choice % 3 != 0;
        program.directions = {choice >> 4 & 7, choice >> 7 & 7, 7};
        // Without an index, FindNumber needs each direction that has more than one lane. One that
        // the place in the group doesn't bring is added to the place among all lanes.
        for (uint32_t i = 0; i < 3; ++i)
            if (!program.hasIndex && program.size[i] > 1 && !(program.directions[0] >> i & 1))
                program.directions[1] |= 1 << i;
        // The picture is written at x among all lanes, so this has to wait for the loop above,
        // which may still add that direction.
        program.writesPicture = (program.directions[1] & 1) != 0 && program.size[0] <= 32 && choice >> 10 & 1;
    }
    static void DeclareNumbers(Program& program)
    {
        constexpr uint32_t kPlane = 3 << 11, kUInts = 0x4444;
        BytecodeProgram& code = program.bytecode;
        if (program.hasIndex)
            code.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroupFlattened, 0)});
        for (uint32_t kind = 0; kind < std::size(kPlaces); ++kind)
            if (program.directions[kind] != 0)
                code.Add(Opcode::DclInput, {MakeOperand(kPlaces[kind], Mask(program.directions[kind]))});
        if (program.writesPicture)
            DeclareBound(code, Opcode::DclUavTyped, UnorderedAccessView, kPicture, kPlane, {kUInts});
    }
    static void FindNumber(Program& program)
    {
        BytecodeProgram& code = program.bytecode;
        const TokenList number = Selected(Temp, 6, 3), own = Selected(Temp, 6, 0);
        if (program.writesPicture) {
            // Position and value are both x, so lanes that share an x write the same texel with
            // the same value, and their order doesn't matter.
            const TokenList place = MakeOperand(InputThreadId, Swizzle(0));
            code.Add(Opcode::StoreUavTyped,
                     {Bound(code, UnorderedAccessView, kPicture, Mask(15)), place, place});
        }
        if (program.hasIndex) {
            code.Add(Opcode::Mov,
                     {Masked(Temp, 6, 8), MakeOperand(InputThreadIdInGroupFlattened, kOneComponent)});
            return;
        }
        code.Add(Opcode::Mov, {Masked(Temp, 6, 8), Immediate(0)});
        // The number is built from z down to x, each time multiplied by the size. In a group of 5
        // by 3 by 2, the last lane gives ((1 * 3) + 2) * 5 + 4 = 29. A direction of size 1 adds
        // nothing and may not be declared, so it is skipped.
        for (const uint32_t i : {2, 1, 0}) {
            if (program.size[i] == 1)
                continue;
            const bool isOwn = program.directions[0] >> i & 1;
            // A place among all lanes includes the groups before this one, kGroup[i] * size[i]
            // lanes, which are taken off again. The difference wraps as an unsigned number, and
            // the addition undoes that.
            code.Add(Opcode::IAdd, {Masked(Temp, 6, 1), MakeOperand(kPlaces[isOwn ? 0 : 1], Select(i)),
                                    Immediate(isOwn ? 0 : 0 - kGroup[i] * program.size[i])});
            code.Add(Opcode::IMad, {Masked(Temp, 6, 8), number, Immediate(program.size[i]), own});
        }
    }
    static Surface PictureOf(const Program& program)
    {
        // Group 2 with 8 lanes along x has x from 16 to 23, so a side of 3 * 8 = 24 is just
        // enough.
        const uint32_t side = program.writesPicture ? (kGroup[0] + 1) * program.size[0] : 1;
        return Surface::Typed({side, side});
    }

    // Of the lane, in three directions.
    static LaneStep ReadPlace(const Program& program, RandomBytecode& generator, BytecodeProgram& code)
    {
        // The search ends at the latest with kind 2, for which ChooseNumbers sets all three
        // directions.
        uint32_t kind = generator.Below(3);
        while (program.directions[kind] == 0)
            ++kind;
        const uint32_t reg = generator.AnyInteger(), mask = 1 + generator.Below(15);
        std::array<uint32_t, 4> directions;
        // Draws are repeated until the direction is one that the program declared, so the swizzle
        // doesn't name a channel without a value.
        for (uint32_t& direction : directions)
            do
                direction = generator.Below(3);
            while (!(program.directions[kind] >> direction & 1));
        const uint8_t swizzle =
            SShaderSwizzle::Of(directions[0], directions[1], directions[2], directions[3]);
        code.Add(Opcode::Mov, {Masked(Temp, reg, mask), MakeOperand(kPlaces[kind], Swizzle(swizzle))});
        return generator.Store(reg, mask, [=, &program](const LaneState& lane) {
            Dwords values;
            for (uint32_t c = 0; c < 4; ++c) {
                const uint32_t direction = directions[c],
                               inGroup = program.NumberOf(lane.temps[6][3], direction);
                // The place among all lanes is that in the group plus those of the groups before:
                // direction 1 with size 4 and place 2 gives 3 * 4 + 2 = 14.
                values[c] = kind == 0   ? inGroup
                            : kind == 1 ? kGroup[direction] * program.size[direction] + inGroup
                                        : kGroup[direction];
            }
            return values;
        });
    }

    static std::string FaultOfPipeline(Program& program, const Target& target)
    {
        // One product of its generation has 64-bit addresses.
        const bool isOther = target.family == RenderCoreFamily::FamC && program.seed % 2 != 0;
        const PLATFORM_STR platform =
            isOther ? Platform(target.family, ProductFamily::TUL) : PlatformOf(target.family);
        const RandomPipeline pipeline(program, SHADER_TYPE::Compute, platform);
        Direct3D12Client client(platform);
        pipeline.Describe(client);
        LimitThreads(*client.compiler, program.lanes, program.threadLanes, program.hasFewRegisters);
        SCompilerOutputCommon* output = nullptr;
        if (!client.functions.compileComputeShader(client.compiler, program.bytecode.Tokens(),
                                                   client.Pipeline(), nullptr, &program.profiling,
                                                   target.level, &output))
            return "doesn't compile";

        // The pipeline's client only compiles. Constant buffers are filled and bound through this
        // second one, as the record of the compiled kernel wants them.
        Direct3DClient buffers(target.family);
        FillBuffers(buffers);
        SharedUnits units;
        buffers.PutConstantBuffers(*output, units);
        BindEverything(program, target, units);
        units.pipeline = pipeline.places;
        // The pipeline's payload takes the place of the gathered constants, and its length is
        // counted in units of eight dwords.
        RunThreadGroup(platform, *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output),
                       Surface::Buffer(pipeline.payload).bytes, kGroup, units,
                       static_cast<uint32_t>(pipeline.payload.size() / 8), true);
        client.functions.deleteComputeOutput(&output);
        return FaultOfResults(program, units.surfaces);
    }

    static void BindEverything(const Program& program, const Target& target, SharedUnits& units)
    {
        BindResources(units.textures, units.surfaces, program.lanes, target.family);
        // These two views are set after BindResources, so they hold whatever it bound there. The
        // results begin as zeros, which is what a lane that returns early leaves behind.
        units.surfaces[kFirstView + kResults] = Surface::Zeros(program.lanes * 16 * kRowsOfLane);
        units.surfaces[kFirstView + kPicture] = PictureOf(program);
    }

    static std::string FaultOfResults(const Program& program, const std::map<uint32_t, Surface>& surfaces)
    {
        const Surface& results = surfaces.at(kFirstView + kResults);
        std::ostringstream fault;
        uint32_t counted = 0;
        for (const LanesState& part : program.parts)
            for (const LaneState& lane : part.lanes)
                counted += lane.counted;
        CompareCounter(surfaces, counted, fault);
        // The loop ends once the text has 1000 characters, since one wrong step can spoil every
        // lane.
        for (uint32_t i = 0; i < program.lanes && fault.view().size() < 1000; ++i) {
            const LanesState& part = program.parts[i / 32];
            const LaneState& lane = part.lanes[i % 32];
            for (uint32_t k = 0; k < kRandomOutputs; ++k) {
                Dwords found;
                for (uint32_t c = 0; c < 4; ++c)
                    found[c] = results.Dword(4 * (i * kRowsOfLane + k) + c);
                // A lane that returned early never reached its stores, so its rows should still be
                // the zeros of the view, whatever its outputs were by then.
                Compare(found, part.returned >> i % 32 & 1 ? Dwords{} : lane.outputs[k], k, i, fault);
            }
            RandomBytecode::CompareViews(surfaces, lane, i, true, fault);
        }
        return fault.str();
    }

    static constexpr std::array<uint32_t, 4> kFirst = {3, ~4u, 700, 31};
    static Vec4 InputOf(uint32_t lane)
    {
        Vec4 input;
        // The sum wraps as an unsigned number and is read as a signed one: ~4u stands for -5, so
        // lane 6 begins with 9, 1, 706 and 37.
        for (uint32_t c = 0; c < 4; ++c)
            input[c] = static_cast<float>(static_cast<int32_t>(kFirst[c] + lane));
        return input;
    }
};

TEST(Direct3DRandom, PixelsAreWhatTheirProgramSays) { ExpectSoundKernels<Pixels>(30); }
TEST(Direct3DRandom, VerticesAreWhatTheirProgramSays) { ExpectSoundKernels<VerticesOfPrograms>(30); }
TEST(Direct3DRandom, GroupsWriteWhatTheirProgramSays) { ExpectSoundKernels<Groups>(30); }
TEST(Direct3DRandom, DamagedPixelProgramsDoNoHarm) { ExpectNoHarmFromDamage<Pixels>(30); }
TEST(Direct3DRandom, PixelProgramsEndWithoutMemory) { ExpectNoHarmWithoutMemory<Pixels>(8); }
TEST(Direct3DRandom, DamagedVertexProgramsDoNoHarm) { ExpectNoHarmFromDamage<VerticesOfPrograms>(30); }
TEST(Direct3DRandom, VertexProgramsEndWithoutMemory) { ExpectNoHarmWithoutMemory<VerticesOfPrograms>(8); }
TEST(Direct3DRandom, DamagedComputeProgramsDoNoHarm) { ExpectNoHarmFromDamage<Groups>(30); }
TEST(Direct3DRandom, ComputeProgramsEndWithoutMemory) { ExpectNoHarmWithoutMemory<Groups>(8); }
TEST(Direct3DRandom, PixelKernelsStayTheSame) { ExpectSameKernelsAgain<Pixels>(20); }
TEST(Direct3DRandom, VertexKernelsStayTheSame) { ExpectSameKernelsAgain<VerticesOfPrograms>(20); }
TEST(Direct3DRandom, ComputeKernelsStayTheSame) { ExpectSameKernelsAgain<Groups>(20); }

} // namespace
} // namespace OXA::TestTools::RandomShaders
