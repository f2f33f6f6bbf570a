// A driver of OpenGL, as far as pixel shaders need one. It knows the library only by what it exports, and
// runs each kernel as the compile's record says:
//
//     PixelClient client(RenderCoreFamily::FamA);
//     client.DeclareInput(0, SHADER_USAGE::TextureCoordinate, SHADER_INTERPOLATION_MODE::Linear);
//     client.program->DeclareOutput(0, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
//     client.Write("Move o0 = v0");
//     ASSERT_TRUE(client.Compile());
//     client.inputs[0][0] = {.x = 1, .y = 2, .constant = 3};  // over the primitive, channel x
//     for (const PixelWrite& pixel : client.Run(0)) ...       // the kernel for 8 pixels
//
// The pixels of a thread are squares of 2 x 2 side by side, from kFirstX and kFirstY on.
#pragma once

#include "device/compiler.h"
#include "frontend/vertex_client.h"

#include <bit>
#include <cstring>
#include <functional>

namespace OXA::TestTools {

// An input over the primitive: x and y weigh the position between its corners.
struct Plane
{
    float x = 0;
    float y = 0;
    float constant = 0;

    float At(const std::array<float, 2>& position) const
    {
        return x * position[0] + y * position[1] + constant;
    }
};

class PixelClient
{
public:
    using InputState = SCompilerInputStatePixelShaderOpenGL;
    static constexpr unsigned kFirstX = 100, kFirstY = 40;
    static constexpr unsigned kWidths[] = {8, 16, 32};

    // Other clients' rules may be tried as well, though their entries are others.
    explicit PixelClient(RenderCoreFamily family, COMPILER_CLIENT_TYPE rules = COMPILER_CLIENT_TYPE::OpenGL)
        : family(family)
    {
        const PLATFORM_STR platform = PlatformOf(family);
        SBindingTableLayout layout = PlainLayout();
        for (SStageBindingLayout& stage : layout.stages) {
            stage.firstRenderTarget = kFirstTarget;
            stage.lastRenderTarget = kFirstTarget + 7;
            stage.renderTargetBaseOpenGL = kFirstTarget;
            stage.firstUAV = kFirstUAV;
            stage.lastUAV = kFirstUAV + 7;
        }
        const _SOxaAdapterInfo adapter = {};
        if (rules != COMPILER_CLIENT_TYPE::OpenGL)
            compiler = CShaderCompiler::Create(rules, platform, adapter, &layout).Detach();
        isCreated = (compiler || CreateShaderCompilerOpenGL(&platform, &layout, &adapter, compiler)) &&
                    Ok(CPixelShaderIfc::Create(SHADER_VERSION_TYPE::V4, program)) &&
                    CreatePixelShaderOpenGL(program, nullptr, compiler, shader);
    }
    ~PixelClient()
    {
        DeleteOutput();
        DeletePixelShaderOpenGL(shader);
        s_shader* builder = program;
        FreeShaderOpenGL(builder);
        DeleteShaderCompilerOpenGL(compiler);
    }
    PixelClient(const PixelClient&) = delete;

    static constexpr unsigned kFirstTarget = 3, kFirstUAV = 64;
    static constexpr unsigned kScratch = 0x5400;

    const RenderCoreFamily family;
    void* compiler = nullptr;
    CPixelShaderIfc* program = nullptr;
    void* shader = nullptr;
    bool isCreated = false;
    const SPixelOutputOpenGL<SCompilerOutputPixelShader_FamA>* output = nullptr; // what all generations have

    void DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_INTERPOLATION_MODE mode,
                      SHADER_MASK mask = SHADER_MASK::XYZW)
    {
        program->DeclareInput(reg, usage, 0, mask, mode);
        if (usage != SHADER_USAGE::Position && usage != SHADER_USAGE::FrontFacing &&
            usage != SHADER_USAGE::SampleIndex && usage != SHADER_USAGE::SamplePosition)
            isAttribute_[reg] = true;
    }
    void Write(const std::string& text) { EXPECT_EQ(AddProgram(*program, text), ErrorCode::Success); }
    bool Compile(const InputState* state = nullptr, OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default,
                 SIMD_LEVEL widths = SIMD_LEVEL::All)
    {
        DeleteOutput();
        if (family <= RenderCoreFamily::FamB)
            return CompileInto(recordAB_, state, level, widths);
        return family == RenderCoreFamily::FamC ? CompileInto(recordC_, state, level, widths)
                                                : CompileInto(recordD_, state, level, widths);
    }
    // What only the last generation's record has; null for others.
    const SCompilerOutputPixelShader_FamD* FamDRecord() const { return recordD_ ? recordD_->core : nullptr; }
    bool HasKernel(unsigned kernel) const { return output->core->code.isPresent[kernel] != 0; }
    std::span<const uint8_t> Kernel(unsigned kernel) const
    {
        const SCompilerOutputPixelKernels& code = output->core->code;
        return {static_cast<const uint8_t*>(code.kernels[kernel]), code.kernelBytes[kernel]};
    }

    // --- Of the next run. What is missing is 0.
    std::map<uint32_t, std::array<Plane, 4>> inputs;
    std::map<uint32_t, Vec4> constants;
    std::map<uint32_t, std::vector<Vec4>> buffers;
    std::vector<Vec4> driverConstants;
    uint32_t covered = ~0u; // a bit for each pixel
    // Four bits for each square of four pixels: the sample that they run for. FamA and FamB count it from the
    // one that the thread begins with.
    uint32_t samples = 0x67452301;
    bool isFrontFacing = true;
    bool hasOneSample = false; // the target
    SharedUnits units;
    std::map<std::pair<unsigned, unsigned>, Vec4> held; // by target and pixel, as FamD reads it

    unsigned width = 0;           // of the last run, in pixels
    bool servesFewPixels = false; // the program needs messages for one width only
    // Inputs that the client's state adds: among those of the program, or behind them.
    void NoteAttribute(uint32_t reg) { isAttribute_[reg] = true; }
    std::optional<uint32_t> lastAttribute;

    static std::array<unsigned, 2> PlaceOf(unsigned pixel)
    {
        return {kFirstX + pixel / 4 * 2 + pixel % 2, kFirstY + pixel / 2 % 2};
    }
    // Between the corners, as a kind of interpolation has it: see SCompilerOutputPixelShader_FamA.
    static std::array<float, 2> PositionOf(unsigned pixel, unsigned kind)
    {
        return {0.25f * static_cast<float>(pixel % 2 + pixel / 4) + static_cast<float>(kind),
                0.5f * static_cast<float>(pixel / 2 % 2) - static_cast<float>(kind)};
    }
    unsigned SampleOf(unsigned pixel) const
    {
        const bool begins = family <= RenderCoreFamily::FamB && width <= 16;
        return (samples >> pixel / 4 * 4 & 15) + (begins ? kFirstSample : 0);
    }
    // From the pixel's corner, where it has eight.
    static std::array<float, 2> PositionOfSample(unsigned sample)
    {
        constexpr float kPositions[][2] = {{0.0625f, -0.1875f},  {-0.0625f, 0.1875f}, {0.3125f, 0.0625f},
                                           {-0.1875f, -0.3125f}, {-0.3125f, 0.3125f}, {-0.4375f, -0.0625f},
                                           {0.1875f, 0.4375f},   {0.4375f, -0.4375f}};
        return {kPositions[sample][0] + 0.5f, kPositions[sample][1] + 0.5f};
    }
    static uint32_t SamplesCovered(unsigned pixel) { return pixel % 7 == 4 ? 0 : (pixel * 37 + 6) & 0xFF; }
    // Has one value in the upper row of each quad, and another one in the lower.
    static Plane PlaneOfRows(float upper, float lower)
    {
        return {.y = 2 * (lower - upper), .constant = upper};
    }
    static float DepthOf(unsigned pixel) { return 0.5f + static_cast<float>(pixel) / 64; }
    static float WOf(unsigned pixel) { return static_cast<float>(1u << pixel % 4); }

    std::vector<PixelWrite> RunAgain() { return Run(static_cast<unsigned>(width / 16)); }
    std::vector<PixelWrite> Run(unsigned kernel)
    {
        const SCompilerOutputPixelShader_FamA& core = *output->core;
        width = kWidths[kernel];
        units.pixels.clear();
        units.messages.clear();
        units.textures.try_emplace(kFirstTarget, Texture{.samples = 8});
        units.pixelValues = {.color = !core.hasNoEffect,
                             .coverage = core.writesCoverage != 0,
                             .depth = core.depthOutput != 0,
                             .stencil = recordD_ && recordD_->core->writesStencil};
        units.coveredPixels = covered;
        for (const auto& [place, color] : held)
            for (unsigned c = 0; c < 4; ++c)
                units.targets[{kFirstTarget + place.first, place.second}][c] =
                    std::bit_cast<uint32_t>(color[c]);
        for (const auto& [number, values] : buffers) {
            const std::span<const std::byte> bytes = std::as_bytes(std::span(values));
            std::vector<uint8_t>& surface =
                units.surfaces[PlainLayout().stages[0].firstConstantBuffer + number].bytes;
            surface.resize(bytes.size());
            std::ranges::transform(bytes, surface.begin(), std::to_integer<uint8_t>);
        }
        units.memory[kScratch].resize(core.scratchBytes);
        NativeThread thread(Kernel(kernel), static_cast<Family>(family), units.Target(),
                            static_cast<uint32_t>((uint64_t{1} << kWidths[kernel]) - 1));
        FillRegisters(thread);
        unsigned next = FillHardwareValues(thread, kernel);
        EXPECT_EQ(next, core.payloadRegisters[kernel]);
        next = FillConstants(thread, next);
        FillAttributes(thread, next);
        thread.Run();
        EXPECT_THAT(thread.notes, testing::IsEmpty());
        return units.pixels;
    }

private:
    static constexpr unsigned kFirstSample = 2;

    unsigned FillHardwareValues(NativeThread& thread, unsigned kernel) const
    {
        const SCompilerOutputPixelShader_FamA& core = *output->core;
        const unsigned channels = std::min(kWidths[kernel], 16u), halves = kWidths[kernel] / channels;
        thread.SetRegister(0, std::vector<uint32_t>{(isFrontFacing ? 0u : 0x8000u) | kFirstSample / 2 << 6, 0,
                                                    0, 0, 0, kScratch, 0, 0});
        unsigned next = 1;
        for (unsigned half = 0; half < halves; ++half) {
            std::vector<uint32_t> header(8);
            for (unsigned quad = 0; quad < 4; ++quad) {
                const auto [x, y] = PlaceOf(half * channels + 4 * quad);
                header[2 + quad] = x | y << 16;
            }
            header[0] = samples >> 16 * half & 0xFFFF;
            header[7] = covered >> half * channels & 0xFFFF;
            thread.SetRegister(next++, header);
        }
        for (unsigned half = 0; half < halves; ++half) {
            const auto fill = [&](auto valueOf) {
                for (unsigned block = 0; block < channels / 8; ++block, ++next) {
                    std::array<float, 8> values;
                    for (unsigned i = 0; i < 8; ++i)
                        values[i] = valueOf(half * channels + 8 * block + i);
                    thread.SetFloats(next, values);
                }
            };
            for (unsigned kind = 0; kind < 6; ++kind)
                for (unsigned block = 0; core.barycentrics[kind] && block < channels / 8; ++block)
                    for (unsigned axis = 0; axis < 2; ++axis, ++next) {
                        std::array<float, 8> values;
                        for (unsigned i = 0; i < 8; ++i)
                            values[i] = PositionOf(half * channels + 8 * block + i, kind)[axis];
                        thread.SetFloats(next, values);
                    }
            if (core.bringsDepth)
                fill(DepthOf);
            if (core.bringsW)
                fill(WOf);
            if (core.positionOffset != 0) {
                std::vector<uint32_t> offsets(8);
                for (unsigned i = 0; i < 2 * channels; ++i) {
                    const auto offset = PositionOfSample(SampleOf(half * channels + i / 2))[i % 2] * 16;
                    offsets[i / 4] |= static_cast<uint32_t>(offset) << i % 4 * 8;
                }
                thread.SetRegister(next++, offsets);
            }
            for (unsigned block = 0; core.bringsCoverage && block < channels / 8; ++block) {
                std::vector<uint32_t> samples(8);
                for (unsigned i = 0; i < 8; ++i)
                    samples[i] = SamplesCovered(half * channels + 8 * block + i);
                thread.SetRegister(next++, samples);
            }
        }
        return next;
    }

    unsigned FillConstants(NativeThread& thread, unsigned next)
    {
        std::vector<Vec4> values = driverConstants;
        values.resize(output->driverConstantBytes / sizeof(Vec4));
        FillSampleConstants(reinterpret_cast<uint8_t*>(values.data()));
        for (uint32_t pair = 0; pair < 64; ++pair)
            if (output->constantRegisterPairs >> pair & 1)
                values.insert(values.end(), {constants[2 * pair], constants[2 * pair + 1]});
        for (size_t i = 0; i < values.size(); i += 2)
            thread.SetFloats(next++, {values[i].data(), 8});
        return next;
    }

    void FillSampleConstants(uint8_t* bytes) const
    {
        const SPixelDriverConstants& constants = output->driverConstants;
        if (constants.sampleInfo[0] != kNoDriverConstants) {
            for (unsigned square = 0; square < 8; ++square)
                bytes[constants.sampleInfo[0] + square] = samples >> 4 * square & 15;
            uint32_t positions[2] = {};
            for (unsigned i = 0; i < 8; ++i)
                for (unsigned axis = 0; axis < 2; ++axis)
                    positions[axis] |= static_cast<uint32_t>(PositionOfSample(i)[axis] * 16) << 4 * i;
            std::memcpy(bytes + constants.sampleInfo[1], positions, sizeof positions);
        }
        if (constants.sampleMasks != kNoDriverConstants)
            std::fill_n(bytes + constants.sampleMasks, 2, hasOneSample ? 0xFF : 0);
    }

    void FillAttributes(NativeThread& thread, unsigned next)
    {
        const SCompilerOutputPixelShader_FamA& core = *output->core;
        unsigned attributes = 0;
        const auto fill = [&](uint32_t reg) {
            ++attributes;
            for (unsigned pair = 0; pair < 2; ++pair) {
                const Plane &a = inputs[reg][2 * pair], &b = inputs[reg][2 * pair + 1];
                thread.SetFloats(next++, std::array{a.x, a.y, 0.0f, a.constant, b.x, b.y, 0.0f, b.constant});
            }
        };
        for (uint32_t reg = 0; reg < SCompilerOutputCommon::kInputs; ++reg)
            if ((core.common.declaredInputs >> reg & 1) && isAttribute_[reg])
                fill(reg);
        if (lastAttribute)
            fill(*lastAttribute);
        EXPECT_EQ(attributes, core.attributes);
    }

    template <class Record>
    bool CompileInto(Record*& record, const InputState* state, OPTIMIZER_LEVEL level, SIMD_LEVEL widths)
    {
        const bool isCompiled = CompilePixelShaderOpenGL(shader, level, widths, state, record) == 1;
        EXPECT_EQ(isCompiled, record != nullptr);
        if (!record)
            return false;
        view_ = {record->core,
                 record->driverConstantBytes,
                 record->driverConstants,
                 record->constantRegisterBytes,
                 record->constantRegisterPairs,
                 record->driverConstantBlocks,
                 record->remainingRegisterBlocks,
                 record->corePixelByte};
        output = &view_;
        return isCompiled;
    }
    void DeleteOutput()
    {
        output = nullptr;
        driverConstants.clear();
        DeleteCompilerOutputPixelShaderOpenGL(recordAB_);
        DeleteCompilerOutputPixelShaderOpenGL(recordC_);
        DeleteCompilerOutputPixelShaderOpenGL(recordD_);
    }

    std::array<bool, SCompilerOutputCommon::kInputs> isAttribute_{};
    SPixelOutputOpenGL<SCompilerOutputPixelShader_FamA> view_ = {};
    SCompilerOutputPixelShaderOpenGL_FamB* recordAB_ = nullptr;
    SCompilerOutputPixelShaderOpenGL_FamC* recordC_ = nullptr;
    SCompilerOutputPixelShaderOpenGL_FamD* recordD_ = nullptr;
};

inline Vec4 ColorOf(const std::array<uint32_t, 4>& bits)
{
    Vec4 color;
    for (unsigned i = 0; i < 4; ++i)
        color[i] = std::bit_cast<float>(bits[i]);
    return color;
}
inline Vec4 ColorOf(const PixelWrite& write) { return ColorOf(write.color); }

constexpr RenderCoreFamily kFamilies[] = {RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                          RenderCoreFamily::FamC, RenderCoreFamily::FamD};

// Compiles for every generation and level, and runs every kernel.
inline void ForEachKernel(const std::function<void(PixelClient&)>& write,
                          const std::function<void(PixelClient&, const std::vector<PixelWrite>&)>& expect,
                          const PixelClient::InputState* state = nullptr,
                          COMPILER_CLIENT_TYPE rules = COMPILER_CLIENT_TYPE::OpenGL)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const OPTIMIZER_LEVEL level :
             {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full}) {
            PixelClient client(family, rules);
            ASSERT_TRUE(client.isCreated);
            write(client);
            SCOPED_TRACE(testing::Message() << "generation " << static_cast<int>(family) << ", level "
                                            << static_cast<int>(level));
            ASSERT_TRUE(client.Compile(state, level));
            for (unsigned kernel = 0; kernel < 3; ++kernel) {
                SCOPED_TRACE(testing::Message() << "kernel " << kernel);
                if (client.HasKernel(kernel))
                    expect(client, client.Run(kernel));
                else
                    // The widest is built where threads have something to wait for.
                    EXPECT_TRUE(kernel == 2 || level == OPTIMIZER_LEVEL::None || client.servesFewPixels);
            }
        }
}

} // namespace OXA::TestTools
