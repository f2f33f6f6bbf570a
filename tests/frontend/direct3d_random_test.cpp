// Random shaders of Direct3D 10 and 11, in bytecode: every kernel does what the program says. A failure shows
// the smallest program that still fails, in the input language.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "device/compiler.h"
#include "device/profiling_info.h"
#include "frontend/d3d10/translator.h"
#include "frontend/direct3d_client.h"
#include "frontend/geometry_thread.h"
#include "frontend/pixel_threads.h"
#include "frontend/random_bytecode.h"
#include "shader/geometry_shader.h"
#include "shader/pixel_shader.h"
#include "shader/vertex_shader.h"
#include "shared/environment.h"
#include "shared/il_text.h"

#include <sstream>

namespace OXA::TestTools {
namespace {

using enum OperandType;

constexpr uint32_t kKeptNumbers = 63; // small enough for exact floats

struct Program
{
    BytecodeProgram bytecode;
    uint32_t statements = 0;
    LanesState result = {};

    bool IsCertain() const { return std::ranges::none_of(result.lanes, &LaneState::isUncertain); }
};

struct Target
{
    RenderCoreFamily family;
    OPTIMIZER_LEVEL level;
    SIMD_LEVEL widths = SIMD_LEVEL::All; // pixels
    uint16_t revision = 5;               // the first chips run some programs for one object at a time
    ProfilingMode measured = ProfilingMode::None;
};
constexpr Target kTargets[] = {
    {RenderCoreFamily::FamA, OPTIMIZER_LEVEL::None},
    {RenderCoreFamily::FamA, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::All, 0},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::NoSimd8},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Full},
    {RenderCoreFamily::FamC, OPTIMIZER_LEVEL::Default},
    {RenderCoreFamily::FamD, OPTIMIZER_LEVEL::Default},
    {RenderCoreFamily::FamD, OPTIMIZER_LEVEL::Full, SIMD_LEVEL::NoSimd8},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::All, 5, ProfilingMode::Accumulated},
    {RenderCoreFamily::FamC, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::All, 5, ProfilingMode::Counters}};

// Takes the time at many instructions.
SShaderProfilingInfo ProfilingFor(const Target& target)
{
    SShaderProfilingInfo info = {};
    info.mode = target.measured;
    for (uint32_t& position : info.positions)
        position = 2 * info.counterCount++;
    return info;
}

Dwords SampleOf(float u, float v, float level)
{
    SampleRequest request{SampleOperation::Sample, SampleLevel::Given,
                          kFirstResource + RandomBytecode::kTexture, RandomBytecode::kSampler};
    request.Set(SampleParameter::U, u).Set(SampleParameter::V, v).Set(SampleParameter::Level, level);
    Dwords values;
    for (uint32_t c = 0; c < 4; ++c)
        values[c] = request.Component(c);
    return values;
}
const Texture kTextureOfPrograms = {.levels = 4};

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
    for (uint32_t c = 0; c < 4; ++c)
        if (is[c] != wanted[c] &&
            (output == 1 || std::bit_cast<float>(is[c]) != std::bit_cast<float>(wanted[c])))
            fault << "o" << output << "."
                  << "xyzw"[c] << " of " << lane << ": " << std::hex << is[c] << " instead of " << wanted[c]
                  << std::dec << "\n";
}

// --- Pixels

struct Pixels
{
    using Shader = CPixelShader;
    static constexpr uint32_t kPlace = 0, kFloats = 1, kNumbers = 2; // inputs
    static constexpr Plane kPlanes[] = {{4, 2, -3}, {-8, 4, 1}, {0, 8, 2}, {4, 0, 0}};
    static constexpr uint32_t kValues[] = {3, 0x8001, 12, ~2u};
    static constexpr LaneMask kCovered = 0xDFF7BE7D;

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        const RandomBytecodeSetup setup = {.hasQuads = true, .sample = SampleOf};
        RandomBytecode generator(seed, leftOut, setup);
        Program program{BytecodeProgram(ProgramType::Pixel)};
        BytecodeProgram& code = program.bytecode;
        code.Add(Opcode::DclInputPsSiv, {Masked(Input, kPlace, 3)}, {4 << 11, {}, {kPosition}});
        code.Add(Opcode::DclInputPs, {Masked(Input, kFloats)}, {2 << 11});
        code.Add(Opcode::DclInputPs, {Masked(Input, kNumbers)}, {1 << 11});
        code.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {RandomBytecode::kView})});
        for (uint32_t i = 0; i < kRandomOutputs; ++i)
            code.Add(Opcode::DclOutput, {Masked(Output, i)});
        generator.Declare(code);
        WriteStart(code);
        const LaneStep run = generator.Write(code, 4 + generator.Below(10));
        program.statements = generator.Statements();
        for (uint32_t i = 0; i < 32; ++i)
            StartLane(program.result.lanes[i], i);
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
        if (!client.functions.compilePixelShader(client.compiler, program.bytecode.Tokens(), nullptr,
                                                 &profiling, target.level, target.widths, &byteTest, &output,
                                                 &extension))
            return "doesn't compile";
        const auto& record = *reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output);
        std::ostringstream fault;
        for (uint32_t kernel = 0; kernel < 3 && fault.view().empty(); ++kernel)
            if (record.code.isPresent[kernel])
                RunKernel(record, kernel, program, client, fault);
        client.functions.deletePixelOutput(&output, &extension);
        return fault.str();
    }

private:
    // The number of a pixel follows from its place.
    static void WriteStart(BytecodeProgram& code)
    {
        const auto temp = [](uint32_t channel) { return Selected(Temp, 6, channel); };
        code.Add(Opcode::FToU, {Masked(Temp, 6, 3), Swizzled(Input, kPlace)});
        code.Add(Opcode::IAdd, {Masked(Temp, 6, 1), temp(0), Immediate(0u - PixelThreads::kFirstX)});
        code.Add(Opcode::And, {Masked(Temp, 6, 4), temp(0), Immediate(~1u)});
        code.Add(Opcode::IAdd, {Masked(Temp, 6, 4), temp(2), temp(2)});
        code.Add(Opcode::Bfi, {Masked(Temp, 6, 8), Immediate(1), Immediate(0), temp(0), temp(2)});
        code.Add(Opcode::Bfi, {Masked(Temp, 6, 8), Immediate(1), Immediate(1), temp(1), temp(3)});
        for (uint32_t i = 0; i < 3; ++i) {
            code.Add(Opcode::Mov, {Masked(Temp, i), Swizzled(Input, kFloats, TurnedBy(i))});
            code.Add(Opcode::IAdd,
                     {Masked(Temp, 3 + i), Swizzled(Input, kNumbers, TurnedBy(i)), Selected(Temp, 6, 3)});
            code.Add(Opcode::Mov, {Masked(Output, i), Immediate(0)});
        }
    }
    static void StartLane(LaneState& lane, uint32_t number)
    {
        for (uint32_t i = 0; i < 3; ++i)
            for (uint32_t c = 0; c < 4; ++c) {
                const float value = kPlanes[(i + c) % 4].At(PixelThreads::PositionOf(number, 0));
                lane.temps[i][c] = std::bit_cast<uint32_t>(value + 0.0f);
                lane.temps[3 + i][c] = kValues[(i + c) % 4] + number;
            }
        lane.temps[6][3] = number;
    }

    static void RunKernel(const SCompilerOutputPixelShader_FamA& record, uint32_t kernel,
                          const Program& program, const Direct3DClient& client, std::ostream& fault)
    {
        PixelThreads threads(client.family);
        for (const uint32_t input : {kPlace, kFloats, kNumbers})
            threads.NoteAttribute(input);
        threads.inputs[kFloats] = std::to_array(kPlanes);
        for (uint32_t c = 0; c < 4; ++c)
            threads.inputs[kNumbers][c].constant = std::bit_cast<float>(kValues[c]);
        threads.covered = kCovered;
        threads.units.textures[kFirstResource + RandomBytecode::kTexture] = kTextureOfPrograms;
        client.PutConstantBuffers(record.common, threads.units);
        PutThreadRecords(threads.units.surfaces);
        Surface& memory = threads.units.surfaces[kFirstView + RandomBytecode::kView];
        memory = Surface::Zeros(32 * 4 * RandomBytecode::kSlots);
        const auto pixels = threads.Run(record, kernel, RowsOf(client.GatheredConstants(record.common)));

        const LaneMask all = threads.width == 32 ? ~0u : (1u << threads.width) - 1;
        const LaneMask expected = all & kCovered & ~program.result.discarded;
        std::array<LaneMask, kRandomOutputs> written{};
        for (const PixelWrite& pixel : pixels) {
            written.at(pixel.binding) |= 1u << pixel.pixel;
            Compare(pixel.color, program.result.lanes[pixel.pixel].outputs[pixel.binding], pixel.binding,
                    pixel.pixel, fault);
        }
        for (uint32_t i = 0; i < kRandomOutputs; ++i)
            if (written[i] != expected)
                fault << "pixels of target " << i << ": " << std::hex << written[i] << " instead of "
                      << expected << std::dec << "\n";
        for (uint32_t lane = 0; lane < threads.width; ++lane)
            for (uint32_t slot = 0; slot < RandomBytecode::kSlots; ++slot) {
                const auto& stored = program.result.lanes[lane].memory;
                const auto found = stored.find(slot);
                const uint32_t value = kCovered >> lane & 1 && found != stored.end() ? found->second : 0;
                if (const uint32_t is = memory.Dword(lane * RandomBytecode::kSlots + slot); is != value)
                    fault << "memory " << slot << " of " << lane << ": " << std::hex << is << " instead of "
                          << value << std::dec << "\n";
            }
    }
};

// --- Vertices, and geometry programs that emit one for each triangle

// All temporaries follow from one input.
void StartFrom(BytecodeProgram& code, const std::function<TokenList(uint8_t swizzle)>& input)
{
    for (uint32_t i = 0; i < 3; ++i) {
        code.Add(Opcode::FToI, {Masked(Temp, 3 + i), input(TurnedBy(i))});
        code.Add(Opcode::And, {Masked(Temp, i), Swizzled(Temp, 3 + i), Immediate(kKeptNumbers)});
        code.Add(Opcode::IToF, {Masked(Temp, i), Swizzled(Temp, i)});
        code.Add(Opcode::Mov, {Masked(Output, i), Immediate(0)});
    }
}
void StartLane(LaneState& lane, const Vec4& input)
{
    for (uint32_t i = 0; i < 3; ++i)
        for (uint32_t c = 0; c < 4; ++c) {
            lane.temps[3 + i][c] = static_cast<uint32_t>(static_cast<int32_t>(input[(i + c) % 4]));
            lane.temps[i][c] =
                std::bit_cast<uint32_t>(static_cast<float>(lane.temps[3 + i][c] & kKeptNumbers));
        }
}

struct VerticesOfPrograms
{
    using Shader = CVertexShader;
    static constexpr std::array<Vec4, 2> kInputs = {Vec4{17, -5, 1030, 2}, Vec4{-64, 9, 33, 100}};

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        const RandomBytecodeSetup setup = {.sample = SampleOf};
        RandomBytecode generator(seed, leftOut, setup);
        Program program{BytecodeProgram(ProgramType::Vertex)};
        program.bytecode.Add(Opcode::DclInput, {Masked(Input, 0)});
        for (uint32_t i = 0; i < kRandomOutputs; ++i)
            program.bytecode.Add(Opcode::DclOutput, {Masked(Output, i)});
        generator.Declare(program.bytecode);
        StartFrom(program.bytecode, [](uint8_t swizzle) { return Swizzled(Input, 0, swizzle); });
        const LaneStep run = generator.Write(program.bytecode, 4 + generator.Below(10));
        program.statements = generator.Statements();
        for (uint32_t i = 0; i < 2; ++i)
            StartLane(program.result.lanes[i], kInputs[i]);
        run(program.result, 3);
        return program;
    }

    static std::string FaultOf(Program& program, const Target& target)
    {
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
    static constexpr uint32_t kObjects = 8, kVertex = 2;

    static Program Make(uint32_t seed, const std::set<uint32_t>& leftOut)
    {
        const RandomBytecodeSetup setup = {.sample = SampleOf,
                                           .writeEnd = [](BytecodeProgram& code) { code.Add(Opcode::Emit); }};
        RandomBytecode generator(seed, leftOut, setup);
        Program program{BytecodeProgram(ProgramType::Geometry)};
        BytecodeProgram& code = program.bytecode;
        constexpr uint32_t kTriangle = 3, kPoints = 1;
        code.Add(Opcode::DclInput, {Element(Input, 3, 0, Mask(15))});
        code.Add(Opcode::DclGsInputPrimitive, {}, {.controls = kTriangle << 11});
        code.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = kPoints << 11});
        for (uint32_t i = 0; i < kRandomOutputs; ++i)
            code.Add(Opcode::DclOutput, {Masked(Output, i)});
        code.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {1}});
        generator.Declare(code);
        StartFrom(code, [](uint8_t swizzle) { return Element(Input, kVertex, 0, Swizzle(swizzle)); });
        const LaneStep run = generator.Write(code, 4 + generator.Below(10));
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
        thread.surfaces = buffers.surfaces;
        PutThreadRecords(thread.surfaces);
        const std::vector<Emitted> objects = thread.Run();
        std::ostringstream fault;
        for (uint32_t i = 0; i < objects.size(); ++i) {
            EXPECT_EQ(thread.Input(0, kVertex, i), InputOf(i));
            const bool isEmitted = (program.result.returned >> i & 1) == 0;
            if (objects[i].size() != isEmitted)
                fault << objects[i].size() << " vertices of " << i << " instead of " << isEmitted << "\n";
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
        const auto first = static_cast<float>(100 * kVertex + 1000 * object);
        return {first + 1, first + 2, first + 3, first + 4};
    }
};

// ---

template <class Stage>
std::string ListingOf(Program& program)
{
    const Direct3DClient client(RenderCoreFamily::FamC);
    SShaderInputDescriptor bindings = {.hasLayout = true};
    bindings.layout = Direct3DLayout().stages[0];
    const auto shader = Stage::Shader::Create(client.compiler, bindings, SHADER_VERSION_TYPE::V3);
    return Ok(Bytecode::TranslateBytecode(program.bytecode.Tokens(), *shader))
               ? TextOf(*shader->program->mainProgram)
               : "";
}

// Leaves out what the fault doesn't need.
template <class Stage>
std::string Shrink(uint32_t seed, const Target& target, std::string fault)
{
    std::set<uint32_t> leftOut;
    const uint32_t statements = Stage::Make(seed, leftOut).statements;
    for (uint32_t i = 0; i < statements; ++i) {
        leftOut.insert(i);
        Program smaller = Stage::Make(seed, leftOut);
        if (const std::string found = smaller.IsCertain() ? Stage::FaultOf(smaller, target) : "";
            found.empty())
            leftOut.erase(i);
        else
            fault = found;
    }
    Program smallest = Stage::Make(seed, leftOut);
    return "family " + std::to_string(static_cast<int>(target.family)) + ", level " +
           std::to_string(static_cast<int>(target.level)) + "\n" + ListingOf<Stage>(smallest) + fault;
}

template <class Stage>
void ExpectSoundKernels(uint32_t programs)
{
    const uint32_t first = NumberFrom("FIRST", 0), last = first + NumberFrom("PROGRAMS", programs);
    for (uint32_t seed = first, failures = 0; seed < last && failures < 3; ++seed) {
        Program program = Stage::Make(seed, {});
        for (const Target& target : kTargets) {
            if (!program.IsCertain())
                break;
            if (const std::string fault = Stage::FaultOf(program, target); !fault.empty()) {
                ADD_FAILURE() << "program " << seed << "\n" << Shrink<Stage>(seed, target, fault);
                ++failures;
                break;
            }
        }
    }
}

TEST(Direct3DRandom, PixelsAreWhatTheirProgramSays) { ExpectSoundKernels<Pixels>(50); }
TEST(Direct3DRandom, VerticesAreWhatTheirProgramSays) { ExpectSoundKernels<VerticesOfPrograms>(50); }
TEST(Direct3DRandom, TrianglesBecomeWhatTheirProgramSays) { ExpectSoundKernels<Triangles>(50); }

} // namespace
} // namespace OXA::TestTools
