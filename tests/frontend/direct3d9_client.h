// A driver of Direct3D 9. It knows the library only by what it exports, and runs kernels as their records
// say:
//
//     Direct3D9Client client(RenderCoreFamily::FamA);
//     ASSERT_TRUE(client.Compile("vs_1_1; dcl_position v0; mov oPos, v0; mov oT0, v0"));
//     client.vertices.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
//     EXPECT_EQ(client.RunVertices().registers[0].at(client.FirstRow() + 1), (Vec4{1, 2, 3, 4}));
//
//     ASSERT_TRUE(client.Compile("ps_2_0; dcl t0; mov oC0, t0"));
//     client.pixels.inputs[5] = ...;                                   // t0
//     for (const PixelWrite& pixel : client.RunPixels(0)) ...           // the kernel for 8 pixels
#pragma once

#include "direct3d9.h"
#include "frontend/direct3d_client.h"
#include "frontend/pixel_threads.h"
#include "frontend/stage_layout.h"
#include "frontend/token_assembler.h"

namespace OXA::TestTools {

constexpr OPTIMIZER_LEVEL kLevels[] = {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default,
                                       OPTIMIZER_LEVEL::Full};

// Holds one compiler, at most one shader, and the records of its last compile. Create takes tokens
// and decides the stage, Compile fills output, info and either clipPlanes or offsets, and
// RunVertices or RunPixels read these. So a run needs a successful compile of its own stage before
// it. The member vertices serves pixels as well: their constant buffers and gathered constants
// come from it.
class Direct3D9Client
{
public:
    explicit Direct3D9Client(RenderCoreFamily family, uint32_t clientMode = 2)
        : family(family), vertices(family), pixels(family)
    {
        SOpenCompiler9Args arguments = {};
        arguments.renderCore = family;
        arguments.functions = &functions;
        OpenCompiler9(&arguments);
        const PLATFORM_STR platform = PlatformOf(family);
        SBindingTableLayout layout = Direct3DLayout();
        // Both ends belong to the range, so each stage has four render targets from
        // PixelThreads::kFirstTarget on.
        for (SStageBindingLayout& stage : layout.stages) {
            stage.firstRenderTarget = PixelThreads::kFirstTarget;
            stage.lastRenderTarget = PixelThreads::kFirstTarget + 3;
        }
        // The result of OnlyFor replaces the layout as a whole, so the thread records are placed
        // afterwards.
        layout = OnlyFor(SHADER_TYPE::Pixel, layout);
        PlaceThreadRecords(layout.stages[0]);
        // Read from the finished layout, so that vertex threads look for buffers and textures
        // where the compiler was told they lie, and not at the defaults of Direct3DThreads.
        vertices.firstConstantBuffer = layout[SHADER_TYPE::Vertex].firstConstantBuffer;
        vertices.firstResource = layout[SHADER_TYPE::Vertex].firstResource;
        const _SOxaAdapterInfo adapter = AdapterOf(platform);
        EXPECT_EQ(functions.createCompiler(&platform, &layout, &adapter, clientMode, &compiler), 1);
        chip_.emplace(KernelChip(Device{platform, adapter}));
        vertices.hasLongBuffer = true;
        pixelState.colorInterpolation = pixelState.textureInterpolation = pixelState.fogInterpolation = 1;
    }
    ~Direct3D9Client()
    {
        // The shader goes first, while the compiler that made it still exists.
        DeleteShader();
        functions.deleteCompiler(&compiler);
        EXPECT_EQ(compiler, nullptr);
    }
    // The client owns its handles as plain pointers, so a copy would delete the same shader and
    // compiler twice.
    Direct3D9Client(const Direct3D9Client&) = delete;

    const RenderCoreFamily family;
    SD3D9CompilerFunctions functions = {};
    SD3D9CompilerHandle* compiler = nullptr;
    CD3D9Shader* shader = nullptr;
    // Set by Create from the first token. It also picks the function that deletes the shader, so
    // it has to stay as it is while a shader exists.
    bool isPixel = false;

    // Of the next compile.
    SD3D9VertexCompileInput vertexState = {};
    SD3D9PixelCompileInput pixelState = {};
    OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default;
    SIMD_LEVEL widths = SIMD_LEVEL::All;
    const SShaderProfilingInfo* profiling = nullptr;
    const SD3D9SlotFlagRecord* slotFlags = nullptr;
    // Only vertex compiles are told this, as only pixel compiles are told the widths.
    bool forbidsFusing = false;

    // Of the last one.
    SCompilerOutputCommon* output = nullptr;
    SD3D9ShaderInfo* info = nullptr;
    SD3D9ClipPlaneInfo* clipPlanes = nullptr;
    // Filled by pixel compiles alone, as clipPlanes is by vertex compiles. Read only the one that
    // belongs to the current stage.
    SD3D9ConstantOffsets* offsets = nullptr;

    // Of the next run. The client's own constants lie in front of the others: planes for vertices, and for
    // pixels what the record has places for.
    Direct3DThreads vertices;
    PixelThreads pixels;
    // RunVertices cuts or extends this to two planes for each register that the compile asks for,
    // so planes that a test leaves out are 0.
    std::vector<Vec4> planes;
    Vec4 fogColor = {}, fogParameters = {}; // the latter in the order of SD3D9ConstantOffsets
    struct BumpStage
    {
        Vec4 matrix = {};
        float luminanceScale = 0, luminanceOffset = 0;
    };
    BumpStage bumpStages[SD3D9PixelCompileInput::kStages];

    bool Create(const std::vector<uint32_t>& tokens, SD3D9ShaderSummary* summary = nullptr)
    {
        // Has to come before isPixel changes, or the old shader would go to the other stage's
        // delete function.
        DeleteShader();
        // The upper half of a version token names the stage: ps_2_0 is 0xFFFF0200 and counts as
        // pixel, vs_1_1 is 0xFFFE0101 and doesn't. No tokens at all go to the vertex function.
        isPixel = !tokens.empty() && tokens[0] >= 0xFFFF0000;
        const auto create = isPixel ? functions.createPixelShader : functions.createVertexShader;
        return create(static_cast<uint32_t>(tokens.size() * sizeof(uint32_t)), tokens.data(), compiler,
                      summary, &shader) == 1;
    }
    bool Compile()
    {
        const int isCompiled =
            isPixel ? functions.compilePixelShader(shader, level, widths, &pixelState, profiling, slotFlags,
                                                   &output, &info, &offsets)
                    : functions.compileVertexShader(shader, level, forbidsFusing, &vertexState, profiling,
                                                    slotFlags, &output, &info, &clipPlanes);
        // Success has to come with all three records of the stage, and a failure has to lack at
        // least one of them.
        EXPECT_EQ(isCompiled == 1, output && info && (isPixel ? offsets != nullptr : clipPlanes != nullptr));
        return isCompiled == 1;
    }
    void DeleteShader()
    {
        // Lets Create and the destructor call this whether or not there is a shader.
        if (!shader)
            return;
        (isPixel ? functions.deletePixelShader : functions.deleteVertexShader)(&shader);
        shader = nullptr;
        output = nullptr;
    }
    // The second half runs only if there is a shader to compile.
    bool Compile(const std::string& text) { return Create(Assemble(text)) && Compile(); }

    const SCompilerOutputVertexShader_FamA& VertexRecord() const
    {
        // Valid only after a successful vertex compile: the cast takes output for the beginning of
        // the larger record, and checks neither null nor the stage.
        return *reinterpret_cast<const SCompilerOutputVertexShader_FamA*>(output);
    }
    const SCompilerOutputPixelShader_FamA& PixelRecord() const
    {
        return *reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output);
    }

    Vertices RunVertices()
    {
        std::vector<float> constants;
        // A register holds eight floats and thus two planes: with 2 registers, 4 planes become 16
        // floats in front of the gathered constants.
        planes.resize(2 * clipPlanes->registers);
        for (const Vec4& plane : planes)
            constants.insert(constants.end(), plane.begin(), plane.end());
        // The rows to read back are those in front of the outputs and the outputs themselves: a
        // dispatchCode of 1 and 3 outputs make 2 + 3 = 5.
        return vertices.Run(VertexRecord(), constants, FirstRow() + VertexRecord().outputCount);
    }
    // Of a vertex: the outputs lie behind so many pairs.
    uint32_t FirstRow() const { return 2 * VertexRecord().dispatchCode; }

    bool HasKernel(unsigned kernel) const { return PixelRecord().code.isPresent[kernel] != 0; }
    std::vector<PixelWrite> RunPixels(unsigned kernel)
    {
        std::vector<Vec4> constants = PixelConstants();
        const std::vector<float> gathered = vertices.GatheredConstants(*output);
        // Goes in steps of a whole row, so it relies on a count of floats that is a multiple of
        // four.
        for (size_t i = 0; i < gathered.size(); i += 4)
            constants.push_back({gathered[i], gathered[i + 1], gathered[i + 2], gathered[i + 3]});
        // Rounds up to whole registers of two rows, so 5 rows become 6 and 6 stay 6. The row added
        // is noise, so that a kernel that reads it gives itself away.
        constants.resize((constants.size() + 1) & ~size_t{1}, NoiseRow());
        vertices.PutConstantBuffers(*output, pixels.units, kFirstConstantBuffer);
        // Positions and faces come from the hardware. Before the last model, coordinates lie in the place of
        // the face.
        constexpr uint32_t kFace = 12, kFrontFacing = 13;
        // Register 12 counts as the face if no input is listed there, or if the one listed has the
        // usage of a face. With another usage it is an ordinary attribute, and the loop below
        // notes it like the others. That loop begins at 1 because 0 is the position.
        const auto* const shared = std::ranges::find(info->inputs, kFace, &SD3D9SignatureEntry::reg);
        const bool hasFace = shared == std::end(info->inputs) || shared->usage == kFrontFacing;
        for (uint32_t reg = 1; reg < SCompilerOutputCommon::kInputs; ++reg)
            if (reg != kFace || !hasFace)
                pixels.NoteAttribute(reg);
        return pixels.Run(PixelRecord(), kernel, constants);
    }

private:
    std::vector<Vec4> PixelConstants() const
    {
        // Everything begins as noise, and only places that the record names are overwritten. A
        // kernel that reads a place the record doesn't mention thus gets a wrong value, not a
        // harmless 0.
        std::vector<Vec4> constants(2 * offsets->registers, NoiseRow());
        // Offsets are in bytes: 20 is row 1, channel 1. Several values at once have to fit into
        // the row from their first channel on, so a matrix of four needs an offset that is a
        // multiple of 16. With kNone nothing is written, and a row beyond the registers throws.
        const auto put = [&](uint32_t offset, std::span<const float> values) {
            for (uint32_t i = 0; i < values.size() && offset != SD3D9ConstantOffsets::kNone; ++i)
                constants.at(offset / 16 + i / 4)[offset / 4 % 4 + i % 4] = values[i];
        };
        put(offsets->fogColor, std::span(fogColor).first(3));
        // The channels of fogParameters in turn: x is the offset, y the scale, z the density and w
        // the squared density. Each has its own place, so the compile may ask for some and not for
        // others.
        const uint32_t places[] = {offsets->fogOffset, offsets->fogScale, offsets->fogDensity,
                                   offsets->fogSquaredDensity};
        for (uint32_t i = 0; i < 4; ++i)
            put(places[i], {&fogParameters[i], 1});
        for (uint32_t i = 0; i < std::size(bumpStages); ++i) {
            put(offsets->stages[i].bumpMatrix, bumpStages[i].matrix);
            put(offsets->stages[i].luminanceScale, {&bumpStages[i].luminanceScale, 1});
            put(offsets->stages[i].luminanceOffset, {&bumpStages[i].luminanceOffset, 1});
        }
        return constants;
    }

    // Made in the constructor's body, once platform and adapter are known, and kept as long as the
    // client.
    std::optional<KernelsFor> chip_;
};

} // namespace OXA::TestTools
