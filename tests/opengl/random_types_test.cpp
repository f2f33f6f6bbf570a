// Random programs of OpenGL's stages whose variables have types: they keep them, and their values.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "frontend/compute_client.h"
#include "frontend/geometry_client.h"
#include "frontend/pixel_client.h"
#include "frontend/vertex_client.h"
#include "opengl/typed_program.h"
#include "shared/failures.h"
#include "shared/random_programs.h"

#include <cstring>
#include <map>

namespace OXA::TestTools {
namespace {

using Program = TypedProgram;
using enum Program::Given;
using Results = Program::Results;
using Lanes = std::vector<std::pair<uint32_t, Results>>; // by their numbers

constexpr uint32_t kResultBytes = 16 * Program::kVariables;
// Buffers: what lanes compute, their numbers, what they keep there for a while, and two pictures.
constexpr uint32_t kResults = 0, kInputs = 1, kKept = 2, kPictures = 3;

std::string Name(const char* kind, uint32_t number) { return kind + std::to_string(number); }

// `surfaces` are those of the client, whose driver may also copy constants into registers.
template <class Client>
bool Compile(Client& client, std::map<unsigned, Surface>& surfaces, const Program& program,
             OPTIMIZER_LEVEL level, const std::string& begin, const std::string& end)
{
    constexpr uint32_t kFirstConstantBuffer = 16, kRows = Program::kBufferRows + 4; // more are read at once
    // Seeds 3, 10, 17 and so on get few registers. The array's size below goes by seed / 7
    // instead, so the two choices mix: those three seeds have kElements, 15 and 160 elements.
    client.hasFewRegisters = program.seed % 7 == 3;
    client.program->DeclareTemporaryRegisters(Program::kTemporaries);
    // Registers may have room for some of them only.
    client.program->DeclareIndexedTemporaryArray(
        0, std::array{Program::kElements, 15u, 160u}[program.seed / 7 % 3]);
    // The same numbers are given twice, as a constant register and as a constant buffer. The
    // register gets row 0 only, hence the sizeof(Vec4) copied; the buffer gets all kRows.
    for (uint32_t given = 0; given < GivenCount; ++given) {
        client.program->DeclareConstantRegister(given);
        client.program->DeclareConstantBuffer(given);
        std::vector<uint32_t> numbers;
        for (uint32_t i = 0; i < 4 * kRows; ++i)
            numbers.push_back(program.NumberAt(given, i % 4, i / 4));
        std::memcpy(client.constants[given].data(), numbers.data(), sizeof(Vec4));
        surfaces[kFirstConstantBuffer + given] = Surface::Buffer(numbers);
        // Only clients that have a `buffers` member get the rows here too. The check is made at
        // compile time, so the others still compile.
        if constexpr (requires { client.buffers; }) {
            client.buffers[given].resize(kRows);
            std::memcpy(client.buffers[given].data(), numbers.data(), kRows * sizeof(Vec4));
        }
    }
    client.Write(program.Text(begin, end));
    return client.Compile(nullptr, level);
}

// --- Lanes that find their numbers in buffers, and leave their results there
std::string PassRows(const char* access, uint32_t first, uint32_t count)
{
    // r9.x becomes the byte offset of the lane's own block: with 3 rows, lane 2 begins at 96. The
    // high half of the product is dropped. Each row then moves it on by 16.
    std::string text = "MultiplyUInt null, r9.x = r21.x, " + std::to_string(16 * count) + "\n";
    for (uint32_t i = 0; i < count; ++i) {
        // The space belongs to the word, as `access` is also pasted into the text. LoadRaw fills
        // registers from u1, kInputs; anything else stores them to u0, kResults.
        const bool isRead = std::string_view(access) == "LoadRaw ";
        text += access +
                (isRead ? Name("r", first + i) + " = r9.x, u1" : "u0 = r9.x, " + Name("r", first + i)) +
                "\nAddInt r9.x = r9.x, 16\n";
    }
    return text;
}
// Wraps the program for stages that work through buffers. `findsLane` has to leave the lane's
// number in r21.x, since the offsets come from it: r22.x is the lane's number times 16, and r23
// the number with zeros behind it. Then the given rows are loaded, and at the end the gathered
// variables are stored.
template <class Client>
bool CompileForBuffers(Client& client, const Program& program, OPTIMIZER_LEVEL level,
                       const std::string& findsLane)
{
    for (const uint32_t buffer : {kResults, kInputs, kKept})
        client.program->DeclareUAVRaw(buffer, false);
    constexpr SHADER_RESOURCE_RETURN_TYPE kTypes[] = {SHADER_RESOURCE_RETURN_TYPE::Float,
                                                      SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger};
    for (uint32_t i = 0; i < std::size(kTypes); ++i)
        client.program->DeclareUAVTyped(kPictures + i, SHADER_RESOURCE_TYPE::Buffer,
                                        SURFACE_FORMAT::Undeclared, {}, kTypes[i], false);
    return Compile(client, client.units.surfaces, program, level,
                   findsLane + "\nShiftLeft r22.x = r21.x, 4\nMove r23 = 0\nMove r23.x = r21.x\n" +
                       PassRows("LoadRaw ", Program::kNumbers, GivenCount),
                   PassRows("StoreRaw ", Program::kGathered, Program::kVariables));
}
template <class Client>
void PutBuffers(Client& client, const Program& program, uint32_t lanes)
{
    std::vector<uint32_t> numbers;
    // Lane by lane, and within a lane one row for each given: the layout that PassRows reads. With
    // three givens, word 17 would be channel 1 of given 1 for lane 1.
    for (uint32_t i = 0; i < 4 * GivenCount * lanes; ++i)
        numbers.push_back(program.NumberAt(i / 4 % GivenCount, i % 4, i / 4 / GivenCount));
    const auto put = [&](uint32_t buffer, const Surface& surface) {
        client.units.surfaces[Client::kFirstUAV + buffer] = surface;
    };
    put(kResults, Surface::Zeros(kResultBytes * lanes));
    put(kInputs, Surface::Buffer(numbers));
    put(kKept, Surface::Zeros(16 * lanes));
    put(kPictures, Surface::Typed({lanes}));
    put(kPictures + 1, Surface::Typed({lanes}));
}
// The block begins where StoreRaw put it, at kResultBytes * lane. The words of Results behind the
// variables stay zero here; RunPixels fills them.
template <class Client>
Results ResultsOf(const Client& client, uint32_t lane)
{
    Results results = {};
    std::memcpy(results.data(),
                &client.units.surfaces.at(Client::kFirstUAV + kResults).bytes[kResultBytes * lane],
                kResultBytes);
    return results;
}

Lanes RunGroup(const Program& program, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    // Changes every five seeds: 0 to 4 have 8 threads, 5 to 9 have 16.
    const uint32_t count = std::array{8u, 16u, 24u, 40u}[program.seed / 5 % 4];
    ComputeClient client(family, {count, 1, 1});
    client.DeclareInput(0, SHADER_USAGE::ThreadIDInGroup);
    client.program->DeclareTGSMRaw(0, 16 * count, 4);
    if (!CompileForBuffers(client, program, level, "Move r21.x = v0.x"))
        return {};
    PutBuffers(client, program, count);
    client.mayCopyUndefined = true;
    // A single group, so a thread's number in the group is also its lane's place in the buffers.
    client.Run({1, 1, 1});
    Lanes lanes;
    for (uint32_t lane = 0; lane < count; ++lane)
        lanes.emplace_back(lane, ResultsOf(client, lane));
    return lanes;
}

Lanes RunPixels(const Program& program, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    constexpr uint32_t kMostPixels = 32;
    PixelClient client(family);
    static_cast<CShaderCompiler*>(client.compiler)->hardware.executionUnits = 5;
    for (uint32_t target = 0; target < Program::kTargets; ++target)
        client.program->DeclareOutput(target, SHADER_USAGE::Color, target, SHADER_MASK::XYZW);
    for (uint32_t given = 0; given < Program::kPixelInputs; ++given) {
        // Only floats may be interpolated; the other numbers have to reach a pixel with their bits
        // unchanged.
        client.DeclareInput(given, SHADER_USAGE::TextureCoordinate,
                            given == Floats ? SHADER_INTERPOLATION_MODE::Linear
                                            : SHADER_INTERPOLATION_MODE::Constant);
        for (uint32_t c = 0; c < 4; ++c)
            client.inputs[given][c] = program.PlaneOf(given, c);
    }
    if (!CompileForBuffers(client, program, level, "LaneIndex r21.x ="))
        return {};
    Lanes lanes;
    for (uint32_t kernel = 0; kernel < 3; ++kernel) {
        if (!client.HasKernel(kernel))
            continue;
        // Put anew for each kernel, or results of the one before could pass for this one's.
        PutBuffers(client, program, kMostPixels);
        std::map<uint32_t, Results> pixels;
        // A pixel can have several writes, one for each target. The first takes the pixel's
        // variables from the buffer, and later ones find that entry. Each adds its color behind
        // the variables, target 1 at word 4 * (kVariables + 1).
        for (const PixelWrite& write : client.Run(kernel)) {
            Results& results = pixels.try_emplace(write.pixel, ResultsOf(client, write.pixel)).first->second;
            std::ranges::copy(write.color, &results[4 * (Program::kVariables + write.target)]);
        }
        lanes.insert(lanes.end(), pixels.begin(), pixels.end());
    }
    return lanes;
}

// --- Those that have inputs and outputs
template <class Client>
bool CompileForOutputs(Client& client, const Program& program, OPTIMIZER_LEVEL level, std::string begin,
                       const char* source, const char* index)
{
    // Fills the same registers that PassRows loads for the other stages, so the body needn't know
    // where its numbers came from. A source of "cb" with an index gives cb0[r21.x], for example.
    for (uint32_t given = 0; given < GivenCount; ++given)
        begin += "Move " + Name("r", Program::kNumbers + given) + " = " + Name(source, given) + index + "\n";
    client.program->DeclareOutput(0, SHADER_USAGE::Position, 0, SHADER_MASK::XYZW);
    std::string end = "Move o0 = 0\n";
    for (uint32_t i = 0; i < Program::kVariables; ++i) {
        client.program->DeclareOutput(1 + i, SHADER_USAGE::TextureCoordinate, i, SHADER_MASK::XYZW);
        end += "Move " + Name("o", 1 + i) + " = " + Name("r", Program::kGathered + i) + "\n";
    }
    // Has to come after the moves to the outputs, as it sends what they hold at that time.
    if (program.stage == Program::Stage::Geometry)
        end += "EmitVertex\n";
    return Compile(client, client.surfaces, program, level, begin, end);
}
// `position` is the row of the first output.
Results ResultsIn(const std::vector<Vec4>& rows, uint32_t position)
{
    Results results = {};
    // The row at `position` itself is skipped, since o0 holds only zeros. Bits are taken as they
    // are, as a conversion would change integers.
    for (uint32_t i = 0; i < 4 * Program::kVariables; ++i)
        results[i] = std::bit_cast<uint32_t>(rows.at(position + 1 + i / 4)[i % 4]);
    return results;
}

Lanes RunVertices(const Program& program, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    constexpr uint32_t kHeaderRows = 2;
    VertexClient client(family);
    for (uint32_t given = 0; given < GivenCount; ++given) {
        client.program->DeclareInput(given, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW);
        // i / 4 is the vertex and also the row of numbers, so vertices 0 and 1 are checked as
        // lanes 0 and 1.
        for (uint32_t i = 0; i < 8; ++i)
            client.inputs[given][i / 4][i % 4] = std::bit_cast<float>(program.NumberAt(given, i % 4, i / 4));
    }
    if (!CompileForOutputs(client, program, level, "", "v", ""))
        return {};
    const Vertices vertices = client.Run();
    return {{0, ResultsIn(vertices.registers[0], kHeaderRows)},
            {1, ResultsIn(vertices.registers[1], kHeaderRows)}};
}

// The input of each point tells which row of all buffers it has.
Lanes RunPoints(const Program& program, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    GeometryClient client(family);
    client.program->DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
    client.Declare(GSHADER_INPUT_PRIMITIVE_TYPE::Point, PRIMITIVE_TOPOLOGY_TYPE::PointList, 1);
    // An x from 2000 to 2999 selects row 2. Lanes are numbered in the order of emission below, so
    // the points have to come in the order of their rows.
    if (!CompileForOutputs(client, program, level,
                           "FloatToInt r21.x = v0@[0].x\nDivideUInt r21.x, null = r21.x, 1000\n", "cb",
                           "[r21.x]"))
        return {};
    Lanes lanes;
    for (const Emitted& emitted : client.Run())
        lanes.emplace_back(lanes.size(), ResultsIn(emitted.at(0).outputs, 0));
    return lanes;
}

std::string FaultOf(const Program& program, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    // Indexed by program.stage, so the order has to be that of the enumerators.
    constexpr std::array kStages = {RunGroup, RunPixels, RunVertices, RunPoints};
    const Lanes lanes = kStages[static_cast<uint32_t>(program.stage)](program, family, level);
    // The test tells a program without a kernel by the first letter, n, so no text from FaultIn
    // may begin with it.
    return lanes.empty() ? "no kernel for\n" + program.Text() : program.FaultIn(lanes);
}

TEST(OpenGLRandomTypes, AreKept)
{
    ExpectNoFaultsOnFamilies(40, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
        Program program(seed, family);
        std::string fault = FaultOf(program, family, level);
        if (fault.empty())
            return fault;
        const bool hasKernel = fault[0] != 'n';
        // A smaller program is kept only if it fails in the same manner: with or without a kernel
        // as before, and with no other test failures on the way. `fault` follows the last one
        // kept, so the text returned belongs to the final program.
        program.Shrink([&] {
            std::string found;
            const std::string others = FailuresOf([&] { found = FaultOf(program, family, level); });
            const bool isSame = others.empty() && !found.empty() && (found[0] != 'n') == hasKernel;
            fault = isSame ? found : fault;
            return isSame;
        });
        return fault;
    });
}

} // namespace
} // namespace OXA::TestTools
