// Random shaders of Direct3D 10 and 11, in bytecode: every kernel does what the program says. A failure shows
// the smallest program that still fails, in the input language.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "device/compiler.h"
#include "frontend/d3d10/translator.h"
#include "frontend/direct3d12_client.h"
#include "frontend/direct3d_client.h"
#include "frontend/geometry_thread.h"
#include "frontend/patches.h"
#include "frontend/pixel_threads.h"
#include "frontend/random_bytecode.h"
#include "profiling_info.h"
#include "shader/compute_shader.h"
#include "shader/geometry_shader.h"
#include "shader/hull_shader.h"
#include "shader/pixel_shader.h"
#include "shader/vertex_shader.h"
#include "shared/environment.h"
#include "shared/il_text.h"

#include <sstream>

namespace OXA::TestTools {
namespace {

using enum OperandType;

// Also the mask that StartFrom and StartLane put on the integer inputs, so both must use this one.
// It clears the sign as well: -5 becomes 59 and -64 becomes 0, so the floats in temporaries 0 to 2
// start between 0 and 63.
constexpr uint32_t kKeptNumbers = 63; // small enough for exact floats

// A program together with what it must do. Make of a stage writes the bytecode and runs the same
// statements on lanes in plain C++. FaultOf of that stage then compiles the bytecode, runs the
// kernel and compares it with the lanes kept here.
struct Program
{
    BytecodeProgram bytecode;
    // How many statements the generator has numbered, which is the range that Shrink tries to
    // leave out. Patches passes it on from phase to phase, so a number means one statement of the
    // whole program.
    uint32_t statements = 0;
    // What the lanes hold at the end. Groups and Patches overwrite it for each part or phase, so
    // there it is just the last one, and the earlier ones are in parts or patches.
    LanesState result = {};
    // Pixels
    uint32_t targets = kRandomOutputs;
    bool writesDepth = false;
    bool writesCoverage = false;
    // Of groups, 32 lanes each
    uint32_t lanes = 0;
    // Lane i of a group is parts[i / 32].lanes[i % 32]: lane 70 is lane 6 of part 2.
    std::vector<LanesState> parts = {};
    // Of patches: rows of their memory behind the factors.
    std::array<std::vector<Dwords>, 8> patches = {};

    bool isUncertain = false; // in an earlier part
    // An uncertain lane has no single right result to compare with, so such a program isn't run at
    // all. The flag is needed beside the lanes because result no longer has those of earlier
    // parts.
    bool IsCertain() const
    {
        return !isUncertain && std::ranges::none_of(result.lanes, &LaneState::isUncertain);
    }
};

// One way to compile and run a program. Stages ignore what they have no use for: the revision
// reaches the clients of geometry, groups and patches, widths and hasPipeline matter to pixels
// alone.
struct Target
{
    RenderCoreFamily family;
    OPTIMIZER_LEVEL level;
    SIMD_LEVEL widths = SIMD_LEVEL::All; // pixels
    uint16_t revision = 5;               // the first chips run some programs for one object at a time
    ProfilingMode measured = ProfilingMode::None;
    bool hasPipeline = false; // pixels: Direct3D 12

    // Groups and Patches run plain targets only and report no fault for the others.
    bool IsPlain() const { return measured == ProfilingMode::None && !hasPipeline; }
};
// The order counts: a program stops at its first target with a fault, and Shrink then works with
// that target. The first seven are plain, so Groups and Patches see those and skip the last four.
constexpr Target kTargets[] = {
    {RenderCoreFamily::FamA, OPTIMIZER_LEVEL::None},
    {RenderCoreFamily::FamA, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::All, 0},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::NoSimd8},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Full},
    {RenderCoreFamily::FamC, OPTIMIZER_LEVEL::Default},
    {RenderCoreFamily::FamD, OPTIMIZER_LEVEL::Default},
    {RenderCoreFamily::FamD, OPTIMIZER_LEVEL::Full, SIMD_LEVEL::NoSimd8},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::All, 5, ProfilingMode::Accumulated},
    {RenderCoreFamily::FamC, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::All, 5, ProfilingMode::Counters},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::All, 5, ProfilingMode::None, true},
    {RenderCoreFamily::FamC, OPTIMIZER_LEVEL::Full, SIMD_LEVEL::All, 5, ProfilingMode::None, true}};

// Takes the time at many instructions.
SShaderProfilingInfo ProfilingFor(const Target& target)
{
    // Places a counter at every second position until the array is full. With the count starting
    // at zero, the positions are 0, 2, 4 and so on, and the count ends as their number. They are
    // filled in even if the mode is None.
    SShaderProfilingInfo info = {};
    info.mode = target.measured;
    for (uint32_t& position : info.positions)
        position = 2 * info.counterCount++;
    return info;
}

// What a texture instruction must return, for the lanes that run in C++. It asks the same
// SampleRequest model of a texture instead of a kernel, so the generator needs to know nothing
// about textures.
Dwords SampleOf(const TextureAccess& access)
{
    using enum SampleParameter;
    // The request names the slot where the runners bind the texture, not the register of the
    // program, hence the offset.
    constexpr uint32_t kTexture = kFirstResource + RandomBytecode::kTexture;
    SampleRequest request{SampleOperation::Sample, SampleLevel::Implicit, kTexture, RandomBytecode::kSampler};
    request.Set(U, access.u).Set(V, access.v);
    switch (access.opcode) {
    case Opcode::SampleL:
        request.level = SampleLevel::Given;
        request.Set(Level, access.value);
        break;
    case Opcode::SampleB:
        request.level = SampleLevel::Biased;
        request.Set(Bias, access.value);
        break;
    case Opcode::SampleD:
        request.level = SampleLevel::Gradients;
        // The program gives one value for all four derivatives, so they are equal here too.
        for (const SampleParameter gradient : {DuDx, DuDy, DvDx, DvDy})
            request.Set(gradient, access.value);
        break;
    case Opcode::Gather4:
        request.operation = SampleOperation::Gather;
        request.gatheredChannel = access.channel;
        break;
    case Opcode::Ld:
        // Replaces the whole request, with the coordinates set above: a load takes integers and no
        // sampler. The casts cut off fractions, so 2.0 becomes texel 2, and pass an int to Set
        // instead of a float.
        request = {SampleOperation::Load, SampleLevel::Given, kTexture, 0};
        request.Set(U, static_cast<int>(access.u)).Set(V, static_cast<int>(access.v));
        request.Set(Level, static_cast<int>(access.value));
        break;
    // Other opcodes keep the request as it began: a sample whose level is implicit.
    default:
        break;
    }
    Dwords values;
    for (uint32_t c = 0; c < 4; ++c)
        values[c] = request.Component(c);
    return values;
}
// Each runner binds this texture in the slot that SampleOf asks for. A runner with another one
// would report faults in correct kernels.
const Texture kTextureOfPrograms = {.levels = 4};

// Some programs need more registers than there are.
uint32_t CountStatements(uint32_t seed) { return seed % 10 == 9 ? 50 : 4 + seed % 10; }

// Gives constant buffer 0 the rows that the generator expects there, bit for bit, as they needn't
// be floats. It appends, so call it once for each client, and before the constants are gathered.
void FillBuffers(Direct3DClient& client)
{
    for (uint32_t row = 0; row < RandomBytecode::kRows; ++row)
        client.buffers[0].push_back(std::bit_cast<Vec4>(RandomBytecode::ConstantOf(row)));
}

// Each register begins with another component.
uint8_t TurnedBy(uint32_t i) { return SShaderSwizzle::Of(i, (i + 1) % 4, (i + 2) % 4, (i + 3) % 4); }

// What differs from the program's; output 1 has integers.
void Compare(const Dwords& is, const Dwords& wanted, uint32_t output, uint32_t lane, std::ostream& fault)
{
    // Equal bits always pass, even those of a NaN. Different bits still pass if they are equal as
    // floats, which lets 0 and -0 match, but not for output 1, where 0x80000000 and 0 are
    // different integers. A NaN with other bits than wanted is a fault.
    for (uint32_t c = 0; c < 4; ++c)
        if (is[c] != wanted[c] &&
            (output == 1 || std::bit_cast<float>(is[c]) != std::bit_cast<float>(wanted[c])))
            fault << "o" << output << "."
                  << "xyzw"[c] << " of " << lane << ": " << std::hex << is[c] << " instead of " << wanted[c]
                  << std::dec << "\n";
}

// Takes a range, because a phase of a patch declares just the outputs it writes, which needn't
// begin at 0.
void DeclareOutputs(BytecodeProgram& code, uint32_t first, uint32_t count)
{
    for (uint32_t i = first; i < first + count; ++i)
        code.Add(Opcode::DclOutput, {Masked(Output, i)});
}
// What a program that returns early leaves.
void ClearOutputs(BytecodeProgram& code, uint32_t first, uint32_t count)
{
    for (uint32_t i = first; i < first + count; ++i)
        code.Add(Opcode::Mov, {Masked(Output, i), Immediate(0)});
}

// Each lane has kSlots dwords of its own, one lane after the other, so lane 2 begins at dword 2 *
// kSlots.
void CompareMemory(const Surface& memory, const LaneState& lane, uint32_t number, bool writes,
                   std::ostream& fault)
{
    for (uint32_t slot = 0; slot < RandomBytecode::kSlots; ++slot) {
        const auto found = lane.memory.find(slot);
        // The surfaces begin as zeros, so a slot must still be zero if the program didn't store
        // there or if the lane may not write. This finds stray stores as well as missing ones.
        const uint32_t value = writes && found != lane.memory.end() ? found->second : 0;
        if (const uint32_t is = memory.Dword(number * RandomBytecode::kSlots + slot); is != value)
            fault << "memory " << slot << " of " << number << ": " << std::hex << is << " instead of "
                  << value << std::dec << "\n";
    }
}

// --- Pixels

struct Pixels
{
    using Shader = CPixelShader;
    // Registers of the three inputs: the position, floats that change over the triangle, and
    // integers that are the same for all pixels.
    static constexpr uint32_t kPlace = 0, kFloats = 1, kNumbers = 2; // inputs
    static constexpr Plane kPlanes[] = {{4, 2, -3}, {-8, 4, 1}, {0, 8, 2}, {4, 0, 0}};
    // Integers passed as the bits of floats. Adding the pixel's number may wrap: ~2u plus 3 is 0,
    // in the kernel as in StartLane.
    static constexpr uint32_t kValues[] = {3, 0x8001, 12, ~2u};
    // Pixels 1, 7, 8, 14, 19 and 29 are not covered. Each lies in another quad, so those quads
    // have to run with a pixel whose color and stores must not show.
    static constexpr LaneMask kCovered = 0xDFF7BE7D;

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        Program program{BytecodeProgram(ProgramType::Pixel)};
        // Of eight seeds, 0 has one target, 1 and 2 have two, and 3 to 7 have three. Two is a case
        // of its own, because RunKernel then also checks the second color.
        program.targets = seed % 8 == 0 ? 1 : seed % 8 < 3 ? 2 : 3;
        program.writesDepth = seed % 5 == 1;
        program.writesCoverage = seed % 7 == 1;
        // writeEnd adds the moves that come after the random statements. The sources, channel 1 of
        // temporary 2 for depth and channel 2 of temporary 5 for coverage, must be those that
        // RunKernel compares with.
        const RandomBytecodeSetup setup = {
            .hasQuads = true,
            .hasMemory = true,
            .outputs = program.targets,
            .sample = SampleOf,
            .writeEnd = [&](auto& code) {
                if (program.writesDepth)
                    code.Add(Opcode::Mov, {MakeOperand(OutputDepth, kOneComponent), Selected(Temp, 2, 1)});
                if (program.writesCoverage)
                    code.Add(Opcode::Mov,
                             {MakeOperand(OutputCoverageMask, kOneComponent), Selected(Temp, 5, 2)});
            }};
        RandomBytecode generator(seed, leftOut, setup);
        BytecodeProgram& code = program.bytecode;
        code.Add(Opcode::DclInputPsSiv, {Masked(Input, kPlace, 3)}, {4 << 11, {}, {kPosition}});
        code.Add(Opcode::DclInputPs, {Masked(Input, kFloats)}, {2 << 11});
        code.Add(Opcode::DclInputPs, {Masked(Input, kNumbers)}, {1 << 11});
        code.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {RandomBytecode::kView})});
        DeclareOutputs(code, 0, program.targets);
        // Depth and coverage are declared only if they are written, and begin as zero. RunKernel
        // expects that zero of a pixel that returned before the moves of writeEnd.
        for (const auto& [type, isWritten] :
             {std::pair{OutputDepth, program.writesDepth}, {OutputCoverageMask, program.writesCoverage}})
            if (isWritten)
                code.Add(Opcode::DclOutput, {MakeOperand(type, kOneComponent)})
                    .Add(Opcode::Mov, {MakeOperand(type, kOneComponent), Immediate(0)});
        RandomBytecode::DeclareResources(code);
        RandomBytecode::DeclareTemporaries(code);
        WriteStart(code, program.targets);
        // Write does two things: it adds the statements to the bytecode and returns the step that
        // does the same to lanes. Everything StartLane puts into a lane must therefore have been
        // written by WriteStart before.
        const LaneStep run = generator.Write(code, CountStatements(seed));
        program.statements = generator.Statements();
        for (uint32_t i = 0; i < 32; ++i)
            StartLane(program.result.lanes[i], i);
        // All 32 lanes run here, covered or not, whatever the width of a kernel. A kernel for 8
        // pixels is compared with the first 8 lanes.
        run(program.result, ~0u);
        return program;
    }

    static std::string FaultOf(Program& program, const Target& target)
    {
        Direct3DClient client(target.family);
        client.compiler->hardware.executionUnits = 5; // threads for 32 pixels are worth it
        FillBuffers(client);
        SCompilerOutputCommon* output = nullptr;
        SPixelOutputExtension* extension = nullptr;
        const SD3D10PixelByteTest* byteTest = nullptr;
        const SShaderProfilingInfo profiling = ProfilingFor(target);
        // Both ways give the same kind of output. The constants and the run come from this client
        // in either case, which is why its buffers are filled even for a pipeline.
        const bool isCompiled = target.hasPipeline
                                    ? CompileForPipeline(program, target, output, extension)
                                    : client.functions.compilePixelShader(
                                          client.compiler, program.bytecode.Tokens(), nullptr, &profiling,
                                          target.level, target.widths, &byteTest, &output, &extension);
        if (!isCompiled)
            return "doesn't compile";
        const auto& record = *reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output);
        std::ostringstream fault;
        // There may be up to three kernels for one program. The first with a fault ends the loop,
        // so the text describes one kernel and doesn't mix several.
        for (uint32_t kernel = 0; kernel < 3 && fault.view().empty(); ++kernel)
            if (record.code.isPresent[kernel])
                RunKernel(record, kernel, program, client, target.hasPipeline, fault);
        client.functions.deletePixelOutput(&output, &extension);
        return fault.str();
    }

private:
    // Everything is bound where the other clients have it.
    static bool CompileForPipeline(Program& program, const Target& target, SCompilerOutputCommon*& output,
                                   SPixelOutputExtension*& extension)
    {
        using Kind = SPipelineBinding::Kind;
        // Each binding leads to the slot that the other way of compiling uses, such as
        // kFirstResource + kTexture. RunKernel can then prepare its units alike for both, except
        // for the samplers.
        Direct3D12Client client(target.family);
        client.compiler->hardware.executionUnits = 5;
        client.BindRenderTargets(kRandomOutputs, 0);
        client.Bind(D3D12RangeType::ConstantBuffers, Kind::ConstantBuffers, 0, 1, kFirstConstantBuffer);
        client.Bind(D3D12RangeType::ShaderResources, Kind::ShaderResources, RandomBytecode::kTexture, 1,
                    kFirstResource + RandomBytecode::kTexture);
        client.Bind(D3D12RangeType::UnorderedAccessViews, Kind::UnorderedAccessViews, RandomBytecode::kView,
                    1, kFirstView + RandomBytecode::kView);
        // The count is one more than the register, so that the sampler of the program is the last
        // one bound.
        client.BindSamplers(RandomBytecode::kSampler + 1);
        return client.functions.compilePixelShader(client.compiler, program.bytecode.Tokens(),
                                                   client.Pipeline(), nullptr, nullptr, target.level,
                                                   target.widths, &output, &extension);
    }

    // The number of a pixel follows from its place.
    static void WriteStart(BytecodeProgram& code, uint32_t targets)
    {
        const auto temp = [](uint32_t channel) { return Selected(Temp, 6, channel); };
        code.Add(Opcode::FToU, {Masked(Temp, 6, 3), Swizzled(Input, kPlace)});
        // Turns the place into the lane's number, in temporary 6. For x = 5 behind kFirstX and an
        // odd y, channel 2 becomes 4, then 8. The first Bfi puts the low bit of x into bit 0,
        // which gives 9, the second the low bit of y into bit 1, which gives 11. Only that one bit
        // of y counts, enough for two rows of pixels.
        code.Add(Opcode::IAdd, {Masked(Temp, 6, 1), temp(0), Immediate(0u - PixelThreads::kFirstX)});
        code.Add(Opcode::And, {Masked(Temp, 6, 4), temp(0), Immediate(~1u)});
        code.Add(Opcode::IAdd, {Masked(Temp, 6, 4), temp(2), temp(2)});
        code.Add(Opcode::Bfi, {Masked(Temp, 6, 8), Immediate(1), Immediate(0), temp(0), temp(2)});
        code.Add(Opcode::Bfi, {Masked(Temp, 6, 8), Immediate(1), Immediate(1), temp(1), temp(3)});
        // Temporaries 0 to 2 get the floats and 3 to 5 the integers plus the pixel's number.
        // Channel c of register i comes from component (i + c) % 4, exactly as StartLane computes
        // it.
        for (uint32_t i = 0; i < 3; ++i) {
            code.Add(Opcode::Mov, {Masked(Temp, i), Swizzled(Input, kFloats, TurnedBy(i))});
            code.Add(Opcode::IAdd,
                     {Masked(Temp, 3 + i), Swizzled(Input, kNumbers, TurnedBy(i)), Selected(Temp, 6, 3)});
        }
        ClearOutputs(code, 0, targets);
    }
    // The C++ side of WriteStart: any change to one must be made in the other. Channels 0 to 2 of
    // temporary 6 are left out, as they are only steps towards the number in channel 3.
    static void StartLane(LaneState& lane, uint32_t number)
    {
        for (uint32_t i = 0; i < 3; ++i)
            for (uint32_t c = 0; c < 4; ++c) {
                const float value = kPlanes[(i + c) % 4].At(PixelThreads::PositionOf(number, 0));
                // Adding 0.0f turns -0 into 0 and leaves other values alone, so that the sign of a
                // zero can't make integer operations on these bits differ.
                lane.temps[i][c] = std::bit_cast<uint32_t>(value + 0.0f);
                lane.temps[3 + i][c] = kValues[(i + c) % 4] + number;
            }
        lane.temps[6][3] = number;
    }

    // Runs one kernel on a fresh set of threads and memory, so nothing is left over from the
    // kernel before it.
    static void RunKernel(const SCompilerOutputPixelShader_FamA& record, uint32_t kernel,
                          const Program& program, const Direct3DClient& client, bool hasPipeline,
                          std::ostream& fault)
    {
        PixelThreads threads(client.family);
        for (const uint32_t input : {kPlace, kFloats, kNumbers})
            threads.NoteAttribute(input);
        threads.inputs[kFloats] = std::to_array(kPlanes);
        // The integers travel as the constant term of a plane. The cast keeps their bits; a
        // conversion to float would lose them.
        for (uint32_t c = 0; c < 4; ++c)
            threads.inputs[kNumbers][c].constant = std::bit_cast<float>(kValues[c]);
        threads.covered = kCovered;
        threads.units.textures[kFirstResource + RandomBytecode::kTexture] = kTextureOfPrograms;
        client.PutConstantBuffers(record.common, threads.units);
        PutThreadRecords(threads.units.surfaces);
        Surface& memory = threads.units.surfaces[kFirstView + RandomBytecode::kView];
        // Bytes for 32 lanes, four for each slot, even if the kernel is narrower.
        memory = Surface::Zeros(32 * 4 * RandomBytecode::kSlots);
        std::vector<Vec4> constants = RowsOf(client.GatheredConstants(record.common));
        if (hasPipeline) { // a register with the place of the samplers, which lie further apart there
            constexpr uint32_t kSamplers = 0x3000, kPipelineStep = 64, kStep = 16;
            constants.push_back({std::bit_cast<float>(kSamplers)});
            constants.push_back({});
            // The kernel's sampler lies kSampler * 64 bytes behind 0x3000, but the simulated units
            // step by 16. Moving their base by the difference of 48 for each sampler makes both
            // meet: for register 1, 0x3030 + 16 is 0x3040. This holds for this one register only.
            threads.units.samplerStates = kSamplers + RandomBytecode::kSampler * (kPipelineStep - kStep);
        }
        const auto pixels = threads.Run(record, kernel, constants);

        // A shift by 32 is undefined in C++, so the full width needs its own case. A width of 8
        // gives 0xFF.
        const LaneMask all = threads.width == 32 ? ~0u : (1u << threads.width) - 1;
        const LaneMask expected = all & kCovered & ~program.result.discarded;
        std::array<LaneMask, kRandomOutputs> written{};
        for (const PixelWrite& pixel : pixels) {
            // at() throws if a kernel writes to a target beyond those there are. The masks are
            // checked after the loop, since a pixel that is never written doesn't come by here.
            written.at(pixel.binding) |= 1u << pixel.pixel;
            const LaneState& lane = program.result.lanes[pixel.pixel];
            Compare(pixel.color, lane.outputs[pixel.binding], pixel.binding, pixel.pixel, fault);
            // With two targets, output 1 has to arrive twice: as the color of target 1 and as the
            // second color of target 0.
            if (program.targets == 2 && pixel.binding == 0)
                Compare(pixel.secondColor, lane.outputs[1], 1, pixel.pixel, fault);
            // Neither has a value where the program returned early.
            const bool isWhole = (program.result.returned >> pixel.pixel & 1) == 0;
            const auto expect = [&](const char* name, bool isWritten, uint32_t is, uint32_t wanted) {
                if (isWritten && is != (isWhole ? wanted : 0))
                    fault << name << " of " << pixel.pixel << ": " << std::hex << is << std::dec << "\n";
            };
            constexpr uint32_t kMinusZero = 1u << 31;
            // A depth of -0 counts as 0, since these bits are compared as integers.
            expect("depth", program.writesDepth, pixel.depth == kMinusZero ? 0 : pixel.depth,
                   lane.temps[2][1]);
            // The coverage has 16 bits here, so the upper half of the temporary is dropped.
            expect("coverage", program.writesCoverage, pixel.coverage, lane.temps[5][2] & 0xFFFF);
        }
        // Finds pixels that are missing as well as those that should have been discarded or
        // weren't covered.
        for (uint32_t i = 0; i < program.targets; ++i)
            if (written[i] != expected)
                fault << "pixels of target " << i << ": " << std::hex << written[i] << " instead of "
                      << expected << std::dec << "\n";
        // Lanes that aren't covered run too, but their slots must still be zero.
        for (uint32_t i = 0; i < threads.width; ++i)
            CompareMemory(memory, program.result.lanes[i], i, (kCovered >> i & 1) != 0, fault);
    }
};

// --- Vertices, and geometry programs that emit one for each triangle

// All temporaries follow from one input.
void StartFrom(BytecodeProgram& code, const std::function<TokenList(uint8_t swizzle)>& input)
{
    // Register 3 + i gets the input as integers, register i their lowest six bits as floats again.
    // Callers pass how to read their input with a swizzle, since a vertex, a triangle and a patch
    // each address it differently.
    for (uint32_t i = 0; i < 3; ++i) {
        code.Add(Opcode::FToI, {Masked(Temp, 3 + i), input(TurnedBy(i))});
        code.Add(Opcode::And, {Masked(Temp, i), Swizzled(Temp, 3 + i), Immediate(kKeptNumbers)});
        code.Add(Opcode::IToF, {Masked(Temp, i), Swizzled(Temp, i)});
    }
}
// The C++ side of StartFrom. The input has to be what the kernel reads, component for component,
// or all results of the lane are off.
void StartLane(LaneState& lane, const Vec4& input)
{
    for (uint32_t i = 0; i < 3; ++i)
        for (uint32_t c = 0; c < 4; ++c) {
            // By way of int32_t, because converting a negative float straight to an unsigned type
            // is undefined. -5 becomes 0xFFFFFFFB, like the result of FToI.
            lane.temps[3 + i][c] = static_cast<uint32_t>(static_cast<int32_t>(input[(i + c) % 4]));
            lane.temps[i][c] =
                std::bit_cast<uint32_t>(static_cast<float>(lane.temps[3 + i][c] & kKeptNumbers));
        }
}

struct VerticesOfPrograms
{
    using Shader = CVertexShader;
    // Two vertices, with negative numbers and some above 63, so that masking makes a difference:
    // 1030 becomes 6 and 100 becomes 36.
    static constexpr std::array<Vec4, 2> kInputs = {Vec4{17, -5, 1030, 2}, Vec4{-64, 9, 33, 100}};

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        const RandomBytecodeSetup setup = {.sample = SampleOf};
        RandomBytecode generator(seed, leftOut, setup);
        Program program{BytecodeProgram(ProgramType::Vertex)};
        program.bytecode.Add(Opcode::DclInput, {Masked(Input, 0)});
        DeclareOutputs(program.bytecode, 0, kRandomOutputs);
        RandomBytecode::DeclareResources(program.bytecode);
        RandomBytecode::DeclareTemporaries(program.bytecode);
        ClearOutputs(program.bytecode, 0, kRandomOutputs);
        StartFrom(program.bytecode, [](uint8_t swizzle) { return Swizzled(Input, 0, swizzle); });
        const LaneStep run = generator.Write(program.bytecode, CountStatements(seed));
        program.statements = generator.Statements();
        for (uint32_t i = 0; i < 2; ++i)
            StartLane(program.result.lanes[i], kInputs[i]);
        // The mask has a bit for each of the two vertices.
        run(program.result, 3);
        return program;
    }

    static std::string FaultOf(Program& program, const Target& target)
    {
        // The outputs of the program begin behind these rows of each vertex.
        constexpr uint32_t kHeaderRows = 2;
        Direct3DClient client(target.family);
        FillBuffers(client);
        client.inputs[0] = kInputs;
        client.textures[RandomBytecode::kTexture] = kTextureOfPrograms;
        PutThreadRecords(client.surfaces);
        const SShaderProfilingInfo profiling = ProfilingFor(target);
        if (!client.CompileVertexShader(program.bytecode.Tokens(), target.level, &profiling))
            return "doesn't compile";
        const Vertices vertices = client.Run();
        std::ostringstream fault;
        for (uint32_t i = 0; i < 2; ++i)
            for (uint32_t output = 0; output < kRandomOutputs; ++output)
                Compare(std::bit_cast<Dwords>(vertices.registers[i].at(kHeaderRows + output)),
                        program.result.lanes[i].outputs[output], output, i, fault);
        return fault.str();
    }
};

struct Triangles
{
    using Shader = CGeometryShader;
    // The programs read the last vertex of each of eight triangles, one triangle per lane.
    static constexpr uint32_t kObjects = 8, kVertex = 2;

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        // The vertex is emitted at the very end. A lane that returns early therefore emits none,
        // and FaultOf counts on that.
        const RandomBytecodeSetup setup = {.sample = SampleOf,
                                           .writeEnd = [](BytecodeProgram& code) { code.Add(Opcode::Emit); }};
        RandomBytecode generator(seed, leftOut, setup);
        Program program{BytecodeProgram(ProgramType::Geometry)};
        BytecodeProgram& code = program.bytecode;
        constexpr uint32_t kTriangle = 3, kPoints = 1;
        code.Add(Opcode::DclInput, {Element(Input, 3, 0, Mask(15))});
        code.Add(Opcode::DclGsInputPrimitive, {}, {.controls = kTriangle << 11});
        code.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = kPoints << 11});
        DeclareOutputs(code, 0, kRandomOutputs);
        code.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {1}});
        RandomBytecode::DeclareResources(code);
        RandomBytecode::DeclareTemporaries(code);
        ClearOutputs(code, 0, kRandomOutputs);
        StartFrom(code, [](uint8_t swizzle) { return Element(Input, kVertex, 0, Swizzle(swizzle)); });
        const LaneStep run = generator.Write(code, CountStatements(seed));
        program.statements = generator.Statements();
        for (uint32_t i = 0; i < kObjects; ++i)
            StartLane(program.result.lanes[i], InputOf(i));
        run(program.result, (1 << kObjects) - 1);
        return program;
    }

    static std::string FaultOf(Program& program, const Target& target)
    {
        Direct3DClient client(target.family, 0, target.revision);
        FillBuffers(client);
        SCompilerOutputCommon* output = nullptr;
        const SShaderProfilingInfo profiling = ProfilingFor(target);
        if (!client.functions.compileGeometryShader(client.compiler, program.bytecode.Tokens(), nullptr,
                                                    &profiling, target.level, &output))
            return "doesn't compile";
        GeometryThread thread(target.family,
                              *reinterpret_cast<const SCompilerOutputGeometryShader_FamA*>(output), 3);
        thread.constants = RowsOf(client.GatheredConstants(*output));
        thread.textures[kFirstResource + RandomBytecode::kTexture] = kTextureOfPrograms;
        SharedUnits buffers;
        client.PutConstantBuffers(*output, buffers);
        // Replaces all surfaces of the thread, so the thread records have to be put in afterwards.
        thread.surfaces = buffers.surfaces;
        PutThreadRecords(thread.surfaces);
        const std::vector<Emitted> objects = thread.Run();
        std::ostringstream fault;
        for (uint32_t i = 0; i < objects.size(); ++i) {
            // InputOf repeats the numbers that GeometryThread makes up for its vertices. If the
            // two ever disagree, the expected results are wrong and not the kernel, and this check
            // tells them apart.
            EXPECT_EQ(thread.Input(0, kVertex, i), InputOf(i));
            const bool isEmitted = (program.result.returned >> i & 1) == 0;
            // The flag counts as a number here: 1 vertex, or 0 if the lane returned early.
            if (objects[i].size() != isEmitted)
                fault << objects[i].size() << " vertices of " << i << " instead of " << isEmitted << "\n";
            // Without a vertex there is nothing to compare. The condition also keeps objects[i][0]
            // from reaching into an empty list.
            for (uint32_t k = 0; k < kRandomOutputs && isEmitted && !objects[i].empty(); ++k)
                Compare(std::bit_cast<Dwords>(objects[i][0].outputs.at(k)),
                        program.result.lanes[i].outputs[k], k, i, fault);
        }
        client.functions.deleteGeometryOutput(&output);
        return fault.str();
    }

private:
    static Vec4 InputOf(uint32_t object)
    {
        // Object 1 has 1201, 1202, 1203 and 1204: its vertex 2 adds 200 and the object 1000.
        const auto first = static_cast<float>(100 * kVertex + 1000 * object);
        return {first + 1, first + 2, first + 3, first + 4};
    }
};

// --- Groups of lanes, which leave everything in memory

struct Groups
{
    using Shader = CComputeShader;
    // Must differ from RandomBytecode::kView, or the results would overwrite what the statements
    // store.
    static constexpr uint32_t kResults = 3; // a view beside that of the program
    static constexpr uint32_t kRowsOfLane = kRandomOutputs;

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        Program program{BytecodeProgram(ProgramType::Compute)};
        // The shift applies to seed % 3, so groups have 8, 16 or 32 lanes. Seeds 3, 19 and so on
        // have 1024 instead, which takes 32 parts.
        program.lanes = seed % 16 == 3 ? 1024 : 8 << seed % 3; // many have threads of 32
        const TokenList lane = Selected(Temp, 6, 3);
        // There are no output registers, so the end of the program stores the temporaries that
        // stand in for them. Output i of a lane goes to row lane * kRowsOfLane + i. A lane that
        // returns early doesn't get here, and its rows stay zero.
        const auto writeEnd = [&](BytecodeProgram& code) {
            constexpr uint32_t kRowBytes = 16;
            for (uint32_t i = 0; i < kRandomOutputs; ++i) {
                code.Add(Opcode::IMad, {Masked(Temp, 6, 1), lane, Immediate(kRowBytes * kRowsOfLane),
                                        Immediate(kRowBytes * i)});
                code.Add(Opcode::StoreRaw,
                         {MakeOperand(UnorderedAccessView, Mask(15), {kResults}), Selected(Temp, 6, 0),
                          Swizzled(Temp, RandomBytecode::kOutputTemps + i)});
            }
        };
        const RandomBytecodeSetup setup = {
            .hasMemory = true, .hasOutputs = false, .sample = SampleOf, .writeEnd = writeEnd};
        RandomBytecode generator(seed, leftOut, setup);
        BytecodeProgram& code = program.bytecode;
        // Two views: one for the stores among the random statements, one for the results.
        for (const uint32_t view : {RandomBytecode::kView, kResults})
            code.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {view})});
        code.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroupFlattened, 0)});
        code.Add(Opcode::DclThreadGroup, {}, {.words = {program.lanes, 1, 1}});
        RandomBytecode::DeclareResources(code);
        RandomBytecode::DeclareTemporaries(code);
        code.Add(Opcode::Mov,
                 {Masked(Temp, 6, 8), MakeOperand(InputThreadIdInGroupFlattened, kOneComponent)});
        // The immediate takes floats, but the addition is one of integers, so the bits of kFirst
        // are passed as they are. Lane 2 gets 5, -3, 702 and 33, which InputOf computes too.
        code.Add(Opcode::IAdd,
                 {Masked(Temp, 7), Swizzled(Temp, 6, SShaderSwizzle::WWWW),
                  Immediate(std::array{std::bit_cast<float>(kFirst[0]), std::bit_cast<float>(kFirst[1]),
                                       std::bit_cast<float>(kFirst[2]), std::bit_cast<float>(kFirst[3])})});
        code.Add(Opcode::IToF, {Masked(Temp, 7), Swizzled(Temp, 7)});
        StartFrom(code, [](uint8_t swizzle) { return Swizzled(Temp, 7, swizzle); });
        // Temporaries have no defined value at first. The lanes in C++ begin with zeros, and a
        // program may leave one of these unwritten.
        for (uint32_t i = 0; i < kRandomOutputs; ++i)
            code.Add(Opcode::Mov, {Masked(Temp, RandomBytecode::kOutputTemps + i), Immediate(0)});
        const LaneStep run = generator.Write(code, CountStatements(seed));
        program.statements = generator.Statements();
        // LanesState has 32 lanes, so larger groups are computed in parts, each from a fresh
        // state.
        for (uint32_t first = 0; first < program.lanes; first += 32) {
            program.result = {};
            const uint32_t lanes = std::min(program.lanes - first, 32u);
            for (uint32_t i = 0; i < lanes; ++i) {
                StartLane(program.result.lanes[i], InputOf(first + i));
                // The number within the whole group, not within the part, since it chooses the
                // lane's place in memory.
                program.result.lanes[i].temps[6][3] = first + i;
            }
            // A part can have all 32 lanes, and shifting a 32-bit 1 that far is undefined. With 64
            // bits the mask becomes ~0u as it should.
            run(program.result, static_cast<LaneMask>((uint64_t{1} << lanes) - 1));
            // Has to be noted now, because the next part overwrites the result.
            program.isUncertain |= std::ranges::any_of(program.result.lanes, &LaneState::isUncertain);
            program.parts.push_back(program.result);
        }
        return program;
    }

    static std::string FaultOf(Program& program, const Target& target)
    {
        if (!target.IsPlain())
            return "";
        Direct3DClient client(target.family, 0, target.revision);
        FillBuffers(client);
        SCompilerOutputCommon* output = nullptr;
        if (!client.functions.compileComputeShader(client.compiler, program.bytecode.Tokens(), nullptr,
                                                   nullptr, target.level, &output))
            return "doesn't compile";
        const auto& record = *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output);
        SharedUnits units;
        client.PutConstantBuffers(*output, units);
        units.textures[kFirstResource + RandomBytecode::kTexture] = kTextureOfPrograms;
        Surface& memory = units.surfaces[kFirstView + RandomBytecode::kView];
        Surface& results = units.surfaces[kFirstView + kResults];
        // Sizes are in bytes: four for each slot here, sixteen for each row of the results below.
        memory = Surface::Zeros(program.lanes * 4 * RandomBytecode::kSlots);
        results = Surface::Zeros(program.lanes * 16 * kRowsOfLane);
        const std::vector<float> constants = client.GatheredConstants(*output);
        // RunThreadGroup takes the constants as bytes, so the floats are copied without any
        // conversion.
        const auto bytes = std::as_bytes(std::span(constants));
        std::vector<uint8_t> shared(bytes.size());
        std::ranges::transform(bytes, shared.begin(), std::to_integer<uint8_t>);
        RunThreadGroup(target.family, record, shared, {0, 0, 0}, units, 0, true);

        std::ostringstream fault;
        // Stops after about 1000 characters, as one wrong instruction can spoil all 1024 lanes.
        for (uint32_t i = 0; i < program.lanes && fault.view().size() < 1000; ++i) {
            const LanesState& part = program.parts[i / 32];
            const LaneState& lane = part.lanes[i % 32];
            for (uint32_t k = 0; k < kRandomOutputs; ++k) {
                Dwords found;
                for (uint32_t c = 0; c < 4; ++c)
                    found[c] = results.Dword(4 * (i * kRowsOfLane + k) + c);
                // A lane that returned early never stored its outputs, so zeros are expected. Its
                // other memory is compared in full below, as stores before the return remain.
                Compare(found, part.returned >> i % 32 & 1 ? Dwords{} : lane.outputs[k], k, i, fault);
            }
            CompareMemory(memory, lane, i, true, fault);
        }
        client.functions.deleteComputeOutput(&output);
        return fault.str();
    }

private:
    static constexpr std::array<uint32_t, 4> kFirst = {3, ~4u, 700, 31};
    static Vec4 InputOf(uint32_t lane)
    {
        Vec4 input;
        for (uint32_t c = 0; c < 4; ++c)
            input[c] = static_cast<float>(static_cast<int32_t>(kFirst[c] + lane));
        return input;
    }
};

// --- Patches: what control points, and one phase after the other, leave in their memory

struct Patches
{
    using Shader = CHullShader;
    // Eight patches of three points make 24 lanes in the control point phase, which still fit into
    // one LanesState.
    static constexpr uint32_t kPoints = 3, kPointOutputs = 2, kPatches = 8;

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        Program program{BytecodeProgram(ProgramType::Hull)};
        BytecodeProgram& code = program.bytecode;
        // One to three forks and up to two joins. Seed 7 has two of each, so four phases, and
        // seeds 0 to 8 go through all nine combinations.
        const uint32_t forks = 1 + seed % 3, joins = seed / 3 % 3, phases = forks + joins;
        code.Add(Opcode::HsDecls);
        code.Add(Opcode::DclInputControlPointCount, {}, {kPoints << 11});
        code.Add(Opcode::DclOutputControlPointCount, {}, {kPoints << 11});
        code.Add(Opcode::DclTessDomain, {}, {2 << 11});
        RandomBytecode::DeclareResources(code);

        std::array<std::vector<Dwords>, kPatches> constants, points;
        // Writes the body of one phase and runs it on lanes at once. The caller adds the opcode of
        // the phase and its inputs before, and must take the outputs from program.result
        // afterwards, since the next phase overwrites it.
        const auto writePhase = [&](uint32_t number, uint32_t firstOutput, uint32_t outputs, uint32_t lanes,
                                    const auto& input, const auto& valueOf) {
            // Statement numbers go on where the last phase stopped. If each phase began at 0,
            // leaving out one statement would remove one from every phase.
            const RandomBytecodeSetup setup = {.hasFunctions = false,
                                               .firstStatement = program.statements,
                                               .firstOutput = firstOutput,
                                               .outputs = outputs,
                                               .sample = SampleOf};
            // Phases are numbered from 0 to 5 at most, so 16 for each program keeps their seeds
            // apart.
            const uint32_t phaseSeed = 16 * seed + number;
            RandomBytecode generator(phaseSeed, leftOut, setup);
            DeclareOutputs(code, firstOutput, outputs);
            RandomBytecode::DeclareTemporaries(code);
            ClearOutputs(code, firstOutput, outputs);
            StartFrom(code, input);
            const LaneStep run = generator.Write(code, 1 + (phaseSeed / 5) % 9);
            program.statements = generator.Statements();
            program.result = {};
            for (uint32_t i = 0; i < lanes; ++i)
                StartLane(program.result.lanes[i], valueOf(i));
            run(program.result, static_cast<LaneMask>((uint64_t{1} << lanes) - 1));
            program.isUncertain |= std::ranges::any_of(program.result.lanes, &LaneState::isUncertain);
        };

        code.Add(Opcode::HsControlPointPhase);
        code.Add(Opcode::DclInput, {MakeOperand(OutputControlPointId, 0)});
        code.Add(Opcode::DclInput, {Element(Input, kPoints, 0, Mask(15))});
        // The register index is the control point's own number, so each lane reads the point that
        // it writes.
        const Index own = MakeOperand(OutputControlPointId, Select(0));
        writePhase(
            0, 0, kPointOutputs, kPatches * kPoints,
            [&](uint8_t swizzle) { return Element(Input, own, 0, Swizzle(swizzle)); },
            [](uint32_t lane) { return InputOf(lane / kPoints, lane % kPoints); });
        // Point after point, with all outputs of one point together. FaultOf relies on this order
        // when it tells integers from floats.
        for (uint32_t lane = 0; lane < kPatches * kPoints; ++lane)
            for (uint32_t i = 0; i < kPointOutputs; ++i)
                points[lane / kPoints].push_back(program.result.lanes[lane].outputs[i]);

        for (uint32_t phase = 0; phase < phases; ++phase) {
            const bool isJoin = phase >= forks;
            // A join reads what an earlier phase wrote. There is at least one fork, so phase isn't
            // zero here and the remainder is below it: seed 7 and phase 2 give 9 % 2, constant 1.
            // Forks take turns with the three control points.
            const uint32_t read = isJoin ? (seed + phase) % phase : phase % kPoints;
            code.Add(isJoin ? Opcode::HsJoinPhase : Opcode::HsForkPhase);
            if (isJoin)
                code.Add(Opcode::DclInput, {Masked(InputPatchConstant, read)});
            else
                code.Add(Opcode::DclInput, {Element(InputControlPoint, kPoints, 0, Mask(15))});
            // Each phase writes one output whose register is the number of the phase. The seed
            // uses phase + 1, because 0 belongs to the control points.
            writePhase(
                phase + 1, phase, 1, kPatches,
                [&](uint8_t swizzle) {
                    return isJoin ? Swizzled(InputPatchConstant, read, swizzle)
                                  : Element(InputControlPoint, read, 0, Swizzle(swizzle));
                },
                [&](uint32_t patch) {
                    return isJoin ? std::bit_cast<Vec4>(constants[patch][read]) : InputOf(patch, read);
                });
            // Needed before the next phase is written, as a join starts its lanes from these
            // values.
            for (uint32_t patch = 0; patch < kPatches; ++patch)
                constants[patch].push_back(program.result.lanes[patch].outputs[0]);
        }
        for (uint32_t patch = 0; patch < kPatches; ++patch) {
            program.patches[patch] = constants[patch];
            // The points begin at an even row. Three phases get a fourth row that no phase writes,
            // and FaultOf skips it.
            program.patches[patch].resize((phases + 1) & ~1u);
            program.patches[patch].insert(program.patches[patch].end(), points[patch].begin(),
                                          points[patch].end());
        }
        // For patches this is the number of constants, from which FaultOf finds the unwritten row
        // and the first row of the points.
        program.targets = phases;
        return program;
    }

    static std::string FaultOf(Program& program, const Target& target)
    {
        constexpr uint32_t kFactorRows = 2;
        if (!target.IsPlain())
            return "";
        Direct3DClient client(target.family, 0, target.revision);
        FillBuffers(client);
        SCompilerOutputCommon* output = nullptr;
        if (!client.functions.compileHullShader(client.compiler, program.bytecode.Tokens(), nullptr, nullptr,
                                                target.level, &output))
            return "doesn't compile";
        SharedUnits units;
        client.PutConstantBuffers(*output, units);
        units.textures[kFirstResource + RandomBytecode::kTexture] = kTextureOfPrograms;
        ControlPoints points = {.inputs = {}, .driverConstants = RowsOf(client.GatheredConstants(*output))};
        // Only the points of patch 0 are given. The expected results take it that those of each
        // further patch are greater by one in every component, as InputOf has them.
        for (uint32_t point = 0; point < kPoints; ++point)
            points.inputs.push_back({InputOf(0, point)});
        const std::vector<Rows> patches = RunHull(
            *reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output), target.family, points, units);
        std::ostringstream fault;
        for (uint32_t patch = 0; patch < patches.size(); ++patch)
            for (uint32_t row = 0; row < program.patches[patch].size(); ++row) {
                // With three phases, row 3 is the unused one. With four, row 4 already belongs to
                // the first point.
                const bool isHole = row == program.targets && row % 2 == 1;
                // Wraps around for rows before the points, which does no harm: the next line uses
                // it only for later rows.
                const uint32_t point = row - ((program.targets + 1) & ~1u);
                const bool isInteger = row > program.targets && point % kPointOutputs == 1;
                // The flag stands in for the output's number, so 1 makes Compare insist on equal
                // bits. The lane in the message is 100 * patch + row: 203 is row 3 of patch 2.
                if (!isHole)
                    Compare(std::bit_cast<Dwords>(patches[patch].at(kFactorRows + row)),
                            program.patches[patch][row], isInteger, 100 * patch + row, fault);
            }
        client.functions.deleteHullOutput(&output);
        return fault.str();
    }

private:
    static Vec4 InputOf(uint32_t patch, uint32_t point)
    {
        // Point 1 of patch 2 begins with 2 + 37 = 39 and has 42, 34, 109 and 39.
        const auto first = static_cast<float>(patch + 37 * point);
        return {first + 3, first - 5, first + 70, first};
    }
};

// ---

template <class Stage>
std::string ListingOf(Program& program)
{
    // The listing is of the translated program, before any kernel is made, so one family does for
    // all targets.
    const Direct3DClient client(RenderCoreFamily::FamC);
    SShaderInputDescriptor bindings = {.hasLayout = true};
    bindings.layout = Direct3DLayout().stages[0];
    const auto shader = Stage::Shader::Create(client.compiler, bindings, SHADER_VERSION_TYPE::V3);
    // Without a translation the listing is empty, and the message still has the family, the level
    // and the fault.
    if (!Ok(Bytecode::TranslateBytecode(program.bytecode.Tokens(), *shader)))
        return "";
    // A hull shader has a program of its own for each phase, the others have a single one.
    if constexpr (std::is_same_v<Stage, Patches>) {
        std::string text;
        for (const RefPtr<SHullPhase>& phase : shader->properties->phases)
            text += "-- phase\n" + TextOf(*phase->program->mainProgram);
        return text;
    }
    return TextOf(*shader->program->mainProgram);
}

// Leaves out what the fault doesn't need.
template <class Stage>
std::string Shrink(uint32_t seed, const Target& target, std::string fault)
{
    // Tries each statement once, in order. It stays out if a fault remains without it, and comes
    // back otherwise. If only statement 2 of four matters, 0, 1 and 3 end up left out. Each try
    // makes, compiles and runs a program anew.
    std::set<uint32_t> leftOut;
    const uint32_t statements = Stage::Make(seed, leftOut).statements;
    for (uint32_t i = 0; i < statements; ++i) {
        leftOut.insert(i);
        Program smaller = Stage::Make(seed, leftOut);
        // A smaller program may become uncertain, for example without the statement that gave a
        // value. Its expected results mean nothing then, so this counts as no fault and the
        // statement is kept.
        if (const std::string found = smaller.IsCertain() ? Stage::FaultOf(smaller, target) : "";
            found.empty())
            leftOut.erase(i);
        else
            fault = found;
    }
    // Made again, because the last one tried may have been rejected. The fault is always that of
    // the last program accepted, so it fits this listing.
    Program smallest = Stage::Make(seed, leftOut);
    return "family " + std::to_string(static_cast<int>(target.family)) + ", level " +
           std::to_string(static_cast<int>(target.level)) + "\n" + ListingOf<Stage>(smallest) + fault;
}

// The loop behind all tests. Stage supplies Make, FaultOf and the Shader for listings. A seed
// always has to give the same program, as Shrink makes it again from the seed alone.
template <class Stage>
void ExpectSoundKernels(uint32_t programs)
{
    // FIRST=300 without PROGRAMS runs seeds 300 up to 300 + programs - 1.
    const uint32_t first = NumberFrom("FIRST", 0), last = first + NumberFrom("PROGRAMS", programs);
    // Three failures are enough: shrinking each takes many compilations, and more of them often
    // have the same cause.
    for (uint32_t seed = first, failures = 0; seed < last && failures < 3; ++seed) {
        Program program = Stage::Make(seed, {});
        for (const Target& target : kTargets) {
            // Certainty doesn't depend on the target, so an uncertain program is dropped for all
            // of them.
            if (!program.IsCertain())
                break;
            if (const std::string fault = Stage::FaultOf(program, target); !fault.empty()) {
                ADD_FAILURE() << "program " << seed << "\n" << Shrink<Stage>(seed, target, fault);
                ++failures;
                // The other targets are skipped, so one program is reported once.
                break;
            }
        }
    }
}

// Thirty seeds reach the long programs of 50 statements three times, with 9, 19 and 29.
TEST(Direct3DRandom, PixelsAreWhatTheirProgramSays) { ExpectSoundKernels<Pixels>(30); }
TEST(Direct3DRandom, VerticesAreWhatTheirProgramSays) { ExpectSoundKernels<VerticesOfPrograms>(30); }
TEST(Direct3DRandom, GroupsWriteWhatTheirProgramSays) { ExpectSoundKernels<Groups>(30); }
TEST(Direct3DRandom, PatchesHaveWhatTheirPhasesSay) { ExpectSoundKernels<Patches>(30); }
TEST(Direct3DRandom, TrianglesBecomeWhatTheirProgramSays) { ExpectSoundKernels<Triangles>(30); }

} // namespace
} // namespace OXA::TestTools
