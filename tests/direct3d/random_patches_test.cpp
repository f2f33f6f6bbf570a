// Random hull shaders of Direct3D 11, in bytecode: control points, and phases with any number of instances,
// leave in the patch's memory and in a view what the program says.
#include "frontend/patches.h"
#include "frontend/random_pipelines.h"
#include "shader/hull_shader.h"

namespace OXA::TestTools::RandomShaders {
namespace {

// One row of four dwords that a phase leaves in the reference run. Run sets isInteger for a
// phase's second output, k == 1, so that FaultOf can tell Compare which rows hold integers.
struct PatchRow
{
    Dwords value = {};
    bool isInteger = false;
};

struct PatchProgram : Program
{
    static constexpr uint32_t kPatches = 8;

    uint32_t points = 3;    // that come
    uint32_t newPoints = 3; // that leave
    uint32_t input = 0;     // of the points' registers, the one that is read
    uint32_t constants = 0; // rows behind the factors, then those of the control points
    bool hasMemory = false;
    const Domain* domain = &kDomains[0];
    bool hasFactors = false;
    // Factor i of the domain is the first channel of register factors[i]. DeclareConstants appends
    // to it in the order of the domain's system values, and FaultOf looks for it at
    // domain->dwords[i], so the order must not change.
    std::vector<uint32_t> factors = {}; // rows that begin with one, in their order
    // Shared state: Run sets it before it runs the lanes of a patch, and the steps made in Write
    // read it to find the input they should have seen.
    uint32_t patch = 0;                 // that runs
    std::vector<std::shared_ptr<LaneStep>> functions = {};
    // Rows lie as in the kernel's output: patch constants by register, an empty row if their
    // number is odd, then kPointOutputs rows for each control point.
    std::array<std::vector<PatchRow>, kPatches> patches = {};
    std::array<std::map<uint32_t, LaneState>, kPatches> writers = {}; // of memory, by their number
};

// Make writes a control point phase, fork phases and join phases, and then runs them in the same
// order on lanes of its own, since later phases read rows of earlier ones. FaultOf compiles the
// bytecode, runs the kernel, and compares its rows, factors and views with what those lanes left.
struct Patches
{
    using Program = PatchProgram;
    using Shader = CHullShader;
    static constexpr uint32_t kPointOutputs = 2, kPatches = PatchProgram::kPatches;
    static constexpr uint32_t kMostPoints = 32, kMostInputs = 16, kMostInstances = 16, kMostPhases = 16,
                              kMostConstants = 32;
    // Each writer of a patch has a number of its own: control points take 0 to 31, and phase i
    // after them begins at 32 + 16 * i. That makes 32 + 16 * 16 = 288 for a patch, so the numbers
    // of patch 2 begin at 576.
    static constexpr uint32_t kWritersOfPatch = kMostPoints + kMostPhases * kMostInstances;

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        // The limit keeps kPhaseSeeds * seed + i + 1 within 32 bits. Write divides a phase's seed
        // by kPhaseSeeds to get the program's seed back, which needs fewer phases than
        // kPhaseSeeds.
        seed %= UINT32_MAX / RandomBytecode::kPhaseSeeds; // phases have numbers of their own
        Program program{{ProgramFor(ProgramType::Hull, seed)}};
        BytecodeProgram& code = program.bytecode;
        // What a seed means depends on the order of the draws: one more call of below changes
        // everything that is drawn after it.
        std::mt19937 random(seed);
        const auto below = [&](uint32_t count) { return static_cast<uint32_t>(random() >> 4) % count; };
        const bool hasManyPhases = below(8) == 0;
        // There are at most 11 forks and 4 joins. These 15 phases stay within kMostPhases, on
        // which the writers' numbers rely.
        const uint32_t forks = below(hasManyPhases ? 12 : 4), joins = below(hasManyPhases ? 5 : 3),
                       phases = forks + joins;
        program.points = below(3) == 0 ? 1 + below(kMostPoints) : 3;
        program.newPoints = below(3) == 0 ? 1 + below(kMostPoints) : program.points;
        program.hasMemory = below(3) == 0;
        program.fewRegisters = 116; // the other phases find all inputs in theirs
        program.present = PresentIn(seed);
        program.input = below(2) ? 0 : below(kMostInputs);
        program.domain = &kDomains[below(std::size(kDomains))];
        program.hasFactors = below(3) != 0;
        code.DeclarePatches(program.points, program.newPoints, program.domain->code);
        RandomBytecode::DeclareResources(code, CountOwnConstants(seed));
        if (HasMethods(seed))
            RandomBytecode::DeclareInterfaces(code, below(24));
        if (program.hasMemory)
            RandomBytecode::DeclareViews(code);

        code.Add(Opcode::HsControlPointPhase);
        code.Add(Opcode::DclInput, {MakeOperand(OutputControlPointId, 0)});
        // The registers below the one that is read are declared, too. FaultOf fills them with
        // nines, so that a kernel that takes the wrong one gives itself away.
        for (uint32_t i = 0; i <= program.input; ++i)
            code.Add(Opcode::DclInput, {Element(Input, program.points, i, Mask(15))});
        // New points begin with those in their places, or all with the last one where there are more of them.
        const bool hasOwn = program.newPoints <= program.points;
        const uint32_t lastPoint = program.points - 1;
        // With 3 points that come and 5 that leave, ids 3 and 4 would name points that don't
        // exist, so all five read point 2. This operand and valueOf below have to make the same
        // choice.
        const Index own = hasOwn ? Index(MakeOperand(OutputControlPointId, Select(0))) : Index(lastPoint);
        std::array<std::vector<PatchRow>, kPatches> points;
        // The phase keeps firstWriter at 0, by which Write and ChoosesOutput recognize it. Its
        // instances are the new points, up to 32, which is as many as the mask of lanes in Run has
        // bits.
        Phase phase = {.seed = RandomBytecode::kPhaseSeeds * seed,
                       .isLast = phases == 0,
                       .instances = program.newPoints,
                       .outputs = kPointOutputs,
                       .points = program.points,
                       .instance = MakeOperand(OutputControlPointId, Select(0))};
        phase.input = [&](uint8_t swizzle) { return Element(Input, own, program.input, Swizzle(swizzle)); };
        phase.valueOf = [=](uint32_t patch, uint32_t point) {
            return InputOf(patch, hasOwn ? point : lastPoint);
        };
        phase.point = [&](const Index& point, uint8_t swizzle) {
            return Element(Input, point, program.input, Swizzle(swizzle));
        };
        phase.pointOf = InputOf;
        phase.hasInputPoints = true;
        std::vector<std::function<void()>> runs; // once the functions are written, too
        // Write is called here, while the capture is made, so the phases enter the bytecode in
        // their order; Run waits until the end of Make. The phase is copied, because the loop
        // below assigns new ones to the same variable.
        runs.push_back(
            [&, phase, run = Write(program, leftOut, phase)] { Run(program, phase, run, points); });

        std::vector<uint32_t> floats; // rows that a phase may read
        for (uint32_t i = 0; i < phases; ++i) {
            const bool isJoin = i >= forks;
            code.Add(isJoin ? Opcode::HsJoinPhase : Opcode::HsForkPhase);
            phase = {.seed = RandomBytecode::kPhaseSeeds * seed + i + 1,
                     .isLast = i + 1 == phases,
                     .firstWriter = kMostPoints + i * kMostInstances,
                     .firstOutput = program.constants,
                     .instances = below(2) ? 1 : 1 + below(below(6) == 0 ? kMostInstances : 4),
                     .outputs = 1 + below(kRandomOutputs)};
            // Others need their registers, too.
            const uint32_t left = kMostConstants - program.constants - (phases - i - 1);
            // One register is kept for each phase that follows. The first of 15 phases may take 32
            // - 0 - 14 = 18, and however many it takes, there is at least one for the next.
            phase.instances = std::min(phase.instances, left);
            phase.outputs = std::min(phase.outputs, left);
            if (phase.instances > 1) {
                const OperandType id = isJoin ? InputJoinInstanceId : InputForkInstanceId;
                code.Add(isJoin ? Opcode::DclHsJoinPhaseInstanceCount : Opcode::DclHsForkPhaseInstanceCount,
                         {}, {.words = {phase.instances}});
                code.Add(Opcode::DclInput, {MakeOperand(id, 0)});
                // An instance writes the single register firstOutput plus its number, so the phase
                // leaves one row for each instance.
                phase.outputs = 1;
                phase.instance = MakeOperand(id, Select(0));
            }
            // Sources are the points that come (0), the points that leave (1) and, for joins, a
            // patch constant (2). The list of floats holds only rows of earlier phases at this
            // moment, so no phase waits for its own output.
            const uint32_t source = below(isJoin && !floats.empty() ? 3 : 2),
                           read = source == 2   ? floats[below(static_cast<uint32_t>(floats.size()))]
                                  : source == 1 ? below(program.newPoints)
                                                : below(program.points);
            const OperandType type = source == 0   ? InputControlPoint
                                     : source == 1 ? OutputControlPoint
                                                   : InputPatchConstant;
            const uint32_t row = source == 0 ? program.input : 0;
            phase.points = source == 0 ? program.points : program.newPoints;
            code.Add(Opcode::DclInput,
                     {source == 2 ? Masked(type, read) : Element(type, phase.points, row, Mask(15))});
            phase.input = [=](uint8_t swizzle) {
                return source == 2 ? Swizzled(type, read, swizzle)
                                   : Element(type, read, row, Swizzle(swizzle));
            };
            // This is called from Run, after the earlier phases have left their rows. The first
            // output of point 4 is row 4 * 2 = 8. A patch constant's row equals its register, as
            // rows are appended in the order in which registers were given out.
            phase.valueOf = [&, source, read](uint32_t patch, uint32_t) {
                return source == 0   ? InputOf(patch, read)
                       : source == 1 ? std::bit_cast<Vec4>(points[patch][read * kPointOutputs].value)
                                     : std::bit_cast<Vec4>(program.patches[patch][read].value);
            };
            if (source != 2) {
                phase.point = [=](const Index& point, uint8_t swizzle) {
                    return Element(type, point, row, Swizzle(swizzle));
                };
                phase.pointOf = [&, source](uint32_t patch, uint32_t point) {
                    return source == 0 ? InputOf(patch, point)
                                       : std::bit_cast<Vec4>(points[patch][point * kPointOutputs].value);
                };
            }
            phase.hasInputPoints = source == 0;
            // The second output of a single instance holds integers and isn't offered as a float.
            // With several instances, row k is the first output of instance k, so all of these
            // rows qualify.
            for (uint32_t k = 0; k < phase.instances * phase.outputs; ++k)
                if (phase.instances > 1 || k != 1)
                    floats.push_back(program.constants + k);
            runs.push_back([&, phase, run = Write(program, leftOut, phase)] {
                Run(program, phase, run, program.patches);
            });
            program.constants += phase.instances * phase.outputs;
        }
        for (const std::function<void()>& run : runs)
            run();
        for (uint32_t patch = 0; patch < kPatches; ++patch) {
            // Control points begin at an even row: 5 constants leave row 5 empty and points begin
            // at row 6, while 6 constants leave no gap. This has to follow the runs, which append
            // their rows by register.
            program.patches[patch].resize((program.constants + 1) & ~1u);
            program.patches[patch].insert(program.patches[patch].end(), points[patch].begin(),
                                          points[patch].end());
        }
        return program;
    }

    static std::string FaultOf(Program& program, const Target& target)
    {
        constexpr uint32_t kFactorRows = 2;
        // An empty string means that there is no fault, so programs with views are passed over for
        // this family.
        if (program.hasMemory && target.family == RenderCoreFamily::FamA)
            return "";
        StageClient client(target.family, SHADER_TYPE::Hull, target.revision);
        FillBuffers(client);
        SCompilerOutputCommon* output = nullptr;
        const RandomPipeline pipeline(program, SHADER_TYPE::Hull, PlatformOf(target.family));
        if (!Compile(program, target, client, pipeline, &SD3D10CompilerFunctions::compileHullShader,
                     &SD3D12CompilerFunctions::compileHullShader, output))
            return "doesn't compile";
        BindMethods(program, client, SHADER_TYPE::Hull, *output);
        SharedUnits units;
        if (target.hasPipeline)
            units.pipeline = pipeline.places;
        client.PutConstantBuffers(*output, units);
        // The views need room for each number that Write computes from the primitive's id: 288 * 8
        // = 2304.
        BindResources(units.textures, units.surfaces, kWritersOfPatch * kPatches, target.family);
        ControlPoints points = {.inputs = {},
                                .driverConstants = PayloadFor(pipeline, target, client, *output),
                                .primitive = 0,
                                .mostPatches = program.present};
        // Rows 0 to input - 1 hold nines, and the one after them holds what the phases read. The
        // points are given for patch 0; InputOf makes each channel larger by the patch's number.
        for (uint32_t point = 0; point < program.points; ++point)
            (points.inputs.emplace_back(program.input, Vec4{9, 9, 9, 9})).push_back(InputOf(0, point));
        const std::vector<Rows> patches = RunHull(
            *reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output), target.family, points, units);
        ExpectLastEntryOf(*output, units);
        std::ostringstream fault;
        for (uint32_t patch = 0; patch < patches.size(); ++patch) {
            for (uint32_t row = 0; row < program.patches[patch].size(); ++row) {
                const bool isHole = row == program.constants && row % 2 == 1;
                const PatchRow& expected = program.patches[patch][row];
                if (!isHole)
                    Compare(std::bit_cast<Dwords>(patches[patch].at(kFactorRows + row)), expected.value,
                            expected.isInteger, 1000 * patch + row, fault);
            }
            for (uint32_t i = 0; i < program.factors.size(); ++i) {
                // Dword 7, for example, is channel 3 of row 1. The values are compared as floats,
                // so zeros of either sign count as equal.
                const uint32_t dword = program.domain->dwords[i],
                               wanted = program.patches[patch][program.factors[i]].value[0],
                               is = patches[patch].at(dword / 4)[dword % 4];
                if (std::bit_cast<float>(is) != std::bit_cast<float>(wanted))
                    fault << "factor " << i << " of " << patch << ": " << std::hex << is << " instead of "
                          << wanted << std::dec << "\n";
            }
            // The number must be the one that Write puts into the last channel of register 6. For
            // patch 1, phase 2 and instance 3 it is 288 + 32 + 2 * 16 + 3 = 355.
            for (const auto& [number, writer] : program.writers[patch])
                RandomBytecode::CompareViews(units.surfaces, writer, patch * kWritersOfPatch + number, true,
                                             fault);
        }
        client.functions.deleteHullOutput(&output);
        return fault.str().substr(0, 2000);
    }

private:
    // What Write needs to put a phase into bytecode and Run to predict it. Reading has two sides
    // that must agree: operands for the bytecode (input, point) and the values expected there
    // (valueOf, pointOf).
    struct Phase
    {
        uint32_t seed;
        bool isLast = false; // functions stand behind it
        uint32_t firstWriter = 0;
        uint32_t firstOutput = 0;
        uint32_t instances, outputs;
        uint32_t points = 0;     // that it may read
        TokenList instance = {}; // its number, if there are several
        std::function<TokenList(uint8_t swizzle)> input = {};
        std::function<Vec4(uint32_t patch, uint32_t instance)> valueOf = {};
        // Any control point, unless the phase has none.
        std::function<TokenList(const Index& point, uint8_t swizzle)> point = {};
        std::function<Vec4(uint32_t patch, uint32_t point)> pointOf = {};
        bool hasInputPoints = false; // which are those of the patch before

        // Several instances of a fork or join phase share one body, so the register has to follow
        // from the instance's number. Control points, with firstWriter 0, have outputs of their
        // own.
        bool ChoosesOutput() const { return firstWriter != 0 && instances > 1; }
    };

    // Instances of a phase have a register each; control points have theirs anyway.
    static LaneStep Write(Program& program, const std::set<uint32_t>& leftOut, const Phase& phase)
    {
        BytecodeProgram& code = program.bytecode;
        const bool choosesOutput = phase.ChoosesOutput();
        // This is the output register firstOutput plus channel 0 of temporary 6, so the instance's
        // number has to be moved there before the first write through it.
        const TokenList chosen =
            MakeOperand(Output, Mask(15), {Index(Selected(Temp, 6, 0), phase.firstOutput)});
        // Dividing gives the program's seed, so that the phases agree with the constants and
        // interfaces that Make declared once for all of them.
        RandomBytecodeSetup setup = {.hasMemory = program.hasMemory,
                                     .ownConstants =
                                         CountOwnConstants(phase.seed / RandomBytecode::kPhaseSeeds),
                                     .isRecursive = IsRecursive(phase.seed / RandomBytecode::kPhaseSeeds),
                                     .hasMethods = HasMethods(phase.seed / RandomBytecode::kPhaseSeeds),
                                     .sharedFunctions = &program.functions,
                                     .isLastPart = phase.isLast,
                                     .firstStatement = program.statements,
                                     .firstOutput = phase.firstOutput,
                                     .outputs = phase.outputs,
                                     .hasOutputs = !choosesOutput};
        if (choosesOutput)
            setup.writeEnd = [&](BytecodeProgram& to) {
                to.Add(Opcode::Mov, {chosen, Swizzled(Temp, RandomBytecode::kOutputTemps)});
            };
        // The first point is at most points - 2, which leaves room for another one behind it. A
        // single point offers nothing to choose from.
        if (phase.point && phase.points > 1)
            setup.ownStatement = [&](RandomBytecode& generator, BytecodeProgram& to) {
                return ReadChosenInput(
                    generator, to,
                    {.first = generator.Below(phase.points - 1),
                     .operand = phase.point,
                     .valueOf = [&program, pointOf = phase.pointOf](const LaneState&, uint32_t point) {
                         return pointOf(program.patch, point);
                     }});
            };
        if (phase.hasInputPoints)
            setup.input = [&](RandomBytecode& generator) -> StageFloat {
                const uint32_t point = generator.Below(program.points), channel = generator.Below(4);
                return {phase.point(point, SShaderSwizzle::Replicate(channel).value),
                        [=, &program](const LaneState&) { return InputOf(program.patch, point)[channel]; }};
            };
        RandomBytecode generator(phase.seed, leftOut, setup);
        const uint32_t declared = choosesOutput ? phase.instances : phase.outputs;
        if (phase.firstWriter == 0)
            DeclareOutputs(code, 0, declared);
        else
            DeclareConstants(program, phase.firstOutput, declared, choosesOutput);
        if (choosesOutput)
            code.Add(Opcode::DclIndexRange, {Masked(Output, phase.firstOutput)}, {.words = {declared}});
        if (program.hasMemory)
            code.Add(Opcode::DclInput, {MakeOperand(InputPrimitiveId, 0)});
        RandomBytecode::DeclareTemporaries(code, phase.seed / RandomBytecode::kPhaseSeeds);
        if (!phase.instance.empty())
            code.Add(Opcode::Mov, {Masked(Temp, 6, 1), phase.instance});
        // Zeros are written first, because an instance that returns early doesn't reach writeEnd.
        // Run expects an empty row from it.
        if (choosesOutput) {
            code.Add(Opcode::Mov, {chosen, Immediate(0)});
            code.Add(Opcode::Mov, {Masked(Temp, RandomBytecode::kOutputTemps), Immediate(0)});
        } else {
            ClearOutputs(code, phase.firstOutput, phase.outputs);
        }
        StartFrom(code, phase.input);
        // This gives instances different integers to begin with. Run adds the same number to
        // temporaries 3 to 5 of its lanes.
        for (uint32_t i = 3; i < 6 && choosesOutput; ++i)
            code.Add(Opcode::IAdd, {Masked(Temp, i), Swizzled(Temp, i), Selected(Temp, 6, 0)});
        if (program.hasMemory) {
            code.Add(Opcode::IMad, {Masked(Temp, 6, 8), MakeOperand(InputPrimitiveId, kOneComponent),
                                    Immediate(kWritersOfPatch), Immediate(phase.firstWriter)});
            if (!phase.instance.empty())
                code.Add(Opcode::IAdd, {Masked(Temp, 6, 8), Selected(Temp, 6, 3), Selected(Temp, 6, 0)});
        }
        const LaneStep run = generator.Write(code, 1 + (phase.seed / 5) % 9);
        program.Note(generator);
        return run;
    }

    // The hardware reads the first floats of a patch as its factors.
    static void DeclareConstants(Program& program, uint32_t first, uint32_t count, bool areFloats)
    {
        // A register with a factor is declared twice: mask 14 for its last three channels, and
        // mask 1 with the system value. The second output of a single instance holds integers and
        // is passed over. The count goes on from phase to phase through program.factors.
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t reg = first + i, factor = static_cast<uint32_t>(program.factors.size());
            const bool isFactor =
                program.hasFactors && factor < program.domain->systemValues.size() && (areFloats || i != 1);
            program.bytecode.Add(Opcode::DclOutput, {Masked(Output, reg, isFactor ? 14 : 15)});
            if (!isFactor)
                continue;
            program.bytecode.Add(Opcode::DclOutputSiv, {Masked(Output, reg, 1)},
                                 {.words = {program.domain->systemValues[factor]}});
            program.factors.push_back(reg);
        }
    }

    static void Run(Program& program, const Phase& phase, const LaneStep& run,
                    std::array<std::vector<PatchRow>, kPatches>& rows)
    {
        const bool choosesOutput = phase.ChoosesOutput();
        for (uint32_t patch = 0; patch < kPatches; ++patch) {
            LanesState state;
            program.patch = patch;
            for (uint32_t i = 0; i < phase.instances; ++i) {
                StartLane(state.lanes[i], phase.valueOf(patch, i));
                for (uint32_t reg = 3; reg < 6 && choosesOutput; ++reg)
                    for (uint32_t& value : state.lanes[i].temps[reg])
                        value += i;
            }
            // The shift has 64 bits because there may be 32 control points: 1 << 32, less one,
            // selects all 32 lanes, whereas a 32-bit shift by 32 is undefined.
            run(state, static_cast<LaneMask>((uint64_t{1} << phase.instances) - 1));
            for (uint32_t i = 0; i < phase.instances; ++i) {
                const LaneState& lane = state.lanes[i];
                // An instance that returned early hasn't copied its temporaries to the chosen
                // register. Other phases write their outputs directly, so what the lane holds
                // counts even then.
                const bool isEmpty = choosesOutput && (state.returned >> i & 1);
                for (uint32_t k = 0; k < phase.outputs; ++k)
                    rows[patch].push_back({isEmpty ? Dwords{} : lane.outputs[k], k == 1});
                if (program.hasMemory)
                    program.writers[patch][phase.firstWriter + i] = lane;
                program.isUncertain |= lane.isUncertain;
            }
        }
    }

    static Vec4 InputOf(uint32_t patch, uint32_t point)
    {
        // Patches stay below 37, so two pairs of patch and point don't share a number. Patch 2 and
        // point 1 give 39, and thus 42, 34, 109 and 39, which floats hold exactly.
        const auto first = static_cast<float>(patch + 37 * point);
        return {first + 3, first - 5, first + 70, first};
    }
};

// Make and FaultOf aren't called by name here: the templates take them from the type that they are
// given.
TEST(Direct3DRandom, PatchesHaveWhatTheirPhasesSay) { ExpectSoundKernels<Patches>(60); }
TEST(Direct3DRandom, DamagedHullProgramsDoNoHarm) { ExpectNoHarmFromDamage<Patches>(30); }
TEST(Direct3DRandom, HullProgramsEndWithoutMemory) { ExpectNoHarmWithoutMemory<Patches>(8); }
TEST(Direct3DRandom, HullKernelsStayTheSame) { ExpectSameKernelsAgain<Patches>(20); }

} // namespace
} // namespace OXA::TestTools::RandomShaders
