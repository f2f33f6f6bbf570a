// The matrix: a small shader for each client and stage, which every generation, optimizer level and dispatch
// width has to compile and run. A row tells how; what the library refuses on purpose is a row of exceptions.
#include "frontend/compute_client.h"
#include "frontend/d3d9/shader_object.h"
#include "frontend/direct3d9_client.h"
#include "frontend/geometry_client.h"
#include "frontend/kernel_client.h"
#include "frontend/pixel_client.h"

namespace OXA::TestTools {
namespace {

using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

struct Target
{
    RenderCoreFamily family;
    OPTIMIZER_LEVEL level;
    uint32_t width; // 0 where the stage leaves no choice
};

enum class Outcome
{
    Refused,
    Wrong,
    Right
};
Outcome Judge(bool isRight) { return isRight ? Outcome::Right : Outcome::Wrong; }

const std::array<Vec4, 2> kVertices = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
constexpr Vec4 kAdded = {10, 20, 30, 40};
constexpr std::array<Vec4, 2> kSums = {Vec4{11, 22, 33, 44}, Vec4{15, 26, 37, 48}};

// The widest kernels for pixels are for products with few units, whose threads wait most.
constexpr uint32_t kFewUnits = 5;

// Groups that must run at once take as wide a kernel as they need.
constexpr uint32_t LanesFor(uint32_t width) { return width == 32 ? 1024 : width; }

// --- OpenGL

Outcome OpenGLVertex(const Target& target)
{
    VertexClient client(target.family);
    client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
    client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
    client.program->DeclareConstantRegister(1);
    client.Write("AddFloat o0 = v0, c1");
    if (!client.Compile(nullptr, target.level))
        return Outcome::Refused;
    client.inputs[0] = kVertices;
    client.constants[1] = kAdded;
    const Vertices vertices = client.Run();
    return Judge(client.output->core->common.declaredInputs == 1 &&
                 vertices.registers[0].back() == kSums[0] && vertices.registers[1].back() == kSums[1]);
}

Outcome OpenGLGeometry(const Target& target)
{
    GeometryClient client(target.family);
    client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
    client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
    client.Declare(GSHADER_INPUT_PRIMITIVE_TYPE::Triangle, PRIMITIVE_TOPOLOGY_TYPE::TriangleStrip, 3);
    client.Write("Move o0 = v0@[1]\nEmitVertex");
    if (!client.Compile(nullptr, target.level))
        return Outcome::Refused;
    const std::vector<Emitted> objects = client.Run();
    bool isRight = client.output->core->outputCount == 1 && !objects.empty();
    for (uint32_t i = 0; i < objects.size(); ++i)
        isRight &= objects[i].size() == 1 && objects[i][0].outputs[0] == client.Input(0, 1, i);
    return Judge(isRight);
}

Outcome OpenGLPixel(const Target& target)
{
    PixelClient client(target.family);
    client.DeclareInput(0, Usage::TextureCoordinate, SHADER_INTERPOLATION_MODE::Linear);
    client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
    client.program->DeclareConstantRegister(1);
    client.Write("AddFloat o0 = v0, c1");
    static_cast<CShaderCompiler*>(client.compiler)->hardware.executionUnits = kFewUnits;
    const uint32_t kernel = target.width / 16;
    if (!client.Compile(nullptr, target.level) || !client.HasKernel(kernel))
        return Outcome::Refused;
    client.constants[1] = kAdded;
    client.inputs[0][2] = {.x = 2, .y = 1, .constant = 3};
    const std::vector<PixelWrite> pixels = client.Run(kernel);
    bool isRight = client.output->core->attributes == 1 && pixels.size() == target.width;
    for (const PixelWrite& write : pixels) {
        const float z = client.inputs[0][2].At(PixelClient::PositionOf(write.pixel, 0));
        isRight &= ColorOf(write) == Vec4{10, 20, 30 + z, 40};
    }
    return Judge(isRight);
}

Outcome OpenGLCompute(const Target& target)
{
    const uint32_t lanes = LanesFor(target.width);
    ComputeClient client(target.family, {lanes, 1, 1});
    client.DeclareInput(0, Usage::ThreadID);
    client.program->DeclareUAVRaw(0, false);
    client.program->DeclareTemporaryRegister(0);
    client.Write("ShiftLeft r0.x = v0.x, 2\nSynchronise.group\nStoreRaw u0.x = r0.x, v0.x");
    if (!client.Compile(nullptr, target.level))
        return Outcome::Refused;
    client.Buffer(0) = Surface::Zeros(2 * lanes * sizeof(uint32_t));
    client.Run({2, 1, 1});
    bool isRight = client.Width() == target.width && client.output->core->threads == lanes / target.width;
    for (uint32_t i = 0; i < 2 * lanes; ++i)
        isRight &= client.Buffer(0).Dword(i) == i;
    return Judge(isRight);
}

// --- OpenCL

Outcome OpenCLKernel(const Target& target)
{
    constexpr uint32_t kItems = 64;
    KernelClient client(target.family);
    client.kernel->SetRequiredSimdWidth(target.width);
    client.kernel->DeclareThreadGroupSize(kItems, 1, 1);
    client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
    client.kernel->DeclareUAVRaw(0, false);
    client.kernel->DeclareTemporaryRegisters(1);
    client.Write("ShiftLeft r0.x = v0.x, 2\nStoreRaw u0.x = r0.x, v0.x");
    client.level = target.level;
    if (client.Compile() != ErrorCode::Success)
        return Outcome::Refused;
    client.groupSize = {kItems, 1, 1};
    client.Buffer(0) = Surface::Zeros(2 * kItems * sizeof(uint32_t));
    client.Run({2, 1, 1});
    bool isRight = client.width == target.width;
    for (uint32_t i = 0; i < 2 * kItems; ++i)
        isRight &= client.Buffer(0).Dword(i) == i;
    return Judge(isRight);
}

// --- Direct3D 9

Outcome Direct3D9Vertex(const Target& target)
{
    Direct3D9Client client(target.family);
    client.level = target.level;
    if (!client.Compile("vs_2_0; dcl_position v0; mov oPos, v0; add oT0, v0, c1"))
        return Outcome::Refused;
    client.vertices.inputs[0] = kVertices;
    client.vertices.buffers[0] = {Vec4{}, kAdded};
    const Vertices vertices = client.RunVertices();
    const uint32_t row = client.FirstRow() + 1; // behind the position
    return Judge(client.output->declaredInputs == 1 && vertices.registers[0].at(row) == kSums[0] &&
                 vertices.registers[1].at(row) == kSums[1]);
}

Outcome Direct3D9Pixel(const Target& target)
{
    Direct3D9Client client(target.family);
    client.level = target.level;
    client.compiler->compiler->hardware.executionUnits = kFewUnits;
    const uint32_t kernel = target.width / 16;
    if (!client.Compile("ps_2_0; dcl t0; add r0, t0, c1; mov oC0, r0") || !client.HasKernel(kernel))
        return Outcome::Refused;
    client.vertices.buffers[0] = {Vec4{}, kAdded};
    for (uint32_t c = 0; c < 4; ++c)
        client.pixels.inputs[5][c] = {.constant = kVertices[0][c]};
    const std::vector<PixelWrite> pixels = client.RunPixels(kernel);
    bool isRight = pixels.size() == target.width;
    for (const PixelWrite& write : pixels)
        isRight &= ColorOf(write) == kSums[0];
    return Judge(isRight);
}

// --- All of them

struct Row
{
    const char* name;
    std::vector<uint32_t> widths;
    Outcome (*run)(const Target&);
};
const std::vector<uint32_t> kOneWidth = {0}, kAllWidths = {8, 16, 32};

const Row kRows[] = {
    {"OpenGL vertex", kOneWidth, OpenGLVertex},       {"OpenGL geometry", kOneWidth, OpenGLGeometry},
    {"OpenGL pixel", kAllWidths, OpenGLPixel},        {"OpenGL compute", kAllWidths, OpenGLCompute},
    {"OpenCL kernel", kAllWidths, OpenCLKernel},      {"Direct3D 9 vertex", kOneWidth, Direct3D9Vertex},
    {"Direct3D 9 pixel", kAllWidths, Direct3D9Pixel},
};

struct Exception
{
    const char* reason;
    bool (*holds)(std::string_view row, const Target&);
};
const Exception kExceptions[] = {
    {"pixels that aren't optimised run in the narrowest kernel only",
     [](std::string_view row, const Target& target) {
         return row.ends_with("pixel") && target.level == OPTIMIZER_LEVEL::None && target.width > 8;
     }},
};

TEST(Matrix, EveryCombinationCompilesAndRuns)
{
    for (const Row& row : kRows)
        for (const RenderCoreFamily family : kFamilies)
            for (const OPTIMIZER_LEVEL level : kLevels)
                for (const uint32_t width : row.widths) {
                    const Target target = {family, level, width};
                    SCOPED_TRACE(testing::Message()
                                 << row.name << ", generation " << static_cast<int>(family) << ", level "
                                 << static_cast<int>(level) << ", width " << width);
                    const auto* exception = std::ranges::find_if(
                        kExceptions, [&](const Exception& e) { return e.holds(row.name, target); });
                    const Outcome outcome = row.run(target);
                    if (exception != std::end(kExceptions))
                        EXPECT_EQ(outcome, Outcome::Refused) << exception->reason;
                    else
                        EXPECT_EQ(outcome, Outcome::Right);
                }
}

} // namespace
} // namespace OXA::TestTools
