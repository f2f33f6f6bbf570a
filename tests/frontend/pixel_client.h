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
#pragma once

#include "device/compiler.h"
#include "frontend/gathered_constants.h"
#include "frontend/opengl_client.h"
#include "frontend/pixel_threads.h"

#include <bit>
#include <cstring>
#include <functional>

namespace OXA::TestTools {

// Compiles pixel shaders through the exported OpenGL functions and runs the kernels on simulated
// threads. PixelStage tells the OpenGLClient template which functions and records belong to this
// stage, and PixelClient joins that client with PixelThreads, which does the running. A test
// declares inputs and outputs, writes the program, compiles it, then sets inputs and constants and
// runs a kernel. Compile has to succeed first, because HasKernel, Kernel and Run read the record
// that it leaves in output. ForEachKernel goes through this order for each generation and three
// optimizer levels.
struct PixelStage
{
    using InputState = SCompilerInputStatePixelShaderOpenGL;
    using Builder = CPixelShaderIfc;
    using Output = SPixelOutputOpenGL<SCompilerOutputPixelShader_FamA>;
    using Records = std::tuple<SCompilerOutputPixelShaderOpenGL_FamB*, SCompilerOutputPixelShaderOpenGL_FamC*,
                               SCompilerOutputPixelShaderOpenGL_FamD*>;
    static int Create(Builder* program, void* compiler, void*& shader)
    {
        return CreatePixelShaderOpenGL(program, nullptr, compiler, shader);
    }
    static void Delete(void*& shader) { DeletePixelShaderOpenGL(shader); }
    // The record's type depends on the generation, so the pointer is deduced and one function
    // serves all the types in Records.
    static int Compile(void* shader, OPTIMIZER_LEVEL level, SIMD_LEVEL widths, const InputState* state,
                       auto*& record)
    {
        return CompilePixelShaderOpenGL(shader, level, widths, state, record);
    }
    static void DeleteRecord(auto*& record) { DeleteCompilerOutputPixelShaderOpenGL(record); }
};

class PixelClient : public PixelThreads, public OpenGLClient<PixelStage>
{
public:
    using PixelThreads::family;

    // Other clients' rules may be tried as well, though their entries are others.
    explicit PixelClient(RenderCoreFamily family, COMPILER_CLIENT_TYPE rules = COMPILER_CLIENT_TYPE::OpenGL)
        : PixelThreads(family), OpenGLClient(PlatformOf(family), Layout(), CompilerWith(rules, family))
    {
        listsTargets = rules != COMPILER_CLIENT_TYPE::OpenGL;
    }

    // Takes a whole device, so that the compiler is created for its adapter too, where the other
    // constructor knows just a generation.
    explicit PixelClient(const Device& device)
        : PixelThreads(device.platform),
          OpenGLClient(device.platform, Layout(), CompilerFor(device, COMPILER_CLIENT_TYPE::OpenGL))
    {
        listsTargets = false;
    }

    static constexpr unsigned kNullSurface = TestTools::kNullSurface, kFirstUAV = 64;
    static constexpr unsigned kAskedTarget = 103; // the first one once more, for questions about its samples

    void DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_INTERPOLATION_MODE mode,
                      SHADER_MASK mask = SHADER_MASK::XYZW)
    {
        program->DeclareInput(reg, usage, 0, mask, mode);
        // These four usages are not noted as attributes. For others the note is empty with the
        // Default mode, true for Constant and false for modes that interpolate.
        if (usage != SHADER_USAGE::Position && usage != SHADER_USAGE::FrontFacing &&
            usage != SHADER_USAGE::SampleIndex && usage != SHADER_USAGE::SamplePosition)
            NoteAttribute(reg, mode == SHADER_INTERPOLATION_MODE::Default
                                   ? std::nullopt
                                   : std::optional(mode == SHADER_INTERPOLATION_MODE::Constant));
    }
    // A second part of the program, which runs for each sample of the pixels.
    CPixelShaderIfc* AddPhase()
    {
        // Stays null if no phase is created: the EXPECT checks report a failure but don't stop, so
        // the caller would get the null pointer.
        CPixelShaderIfc* phase = nullptr;
        EXPECT_EQ(program->SetIsMultiRateShader(), ErrorCode::Success);
        // The part written so far is set to run once for a pixel, which leaves the rate of samples
        // to the new phase.
        program->SetShadingRate(OXA_SHADING_RATE::Pixel);
        EXPECT_EQ(program->CreateShadingPhase(OXA_SHADING_RATE::Sample, phase), ErrorCode::Success);
        return phase;
    }
    bool Compile(const InputState* state = nullptr, OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default,
                 SIMD_LEVEL widths = SIMD_LEVEL::All)
    {
        // Driver constants belong to one compile, so a test has to set them after this call, not
        // before.
        driverConstants.clear();
        // Taken from the state at each compile, so that a client compiled again without one
        // doesn't keep the old answer.
        namesSamples = state && state->sampleOptions[2];
        return OpenGLClient::Compile(state, level, widths);
    }
    // What only the last generation's record has; null for others.
    const SCompilerOutputPixelShader_FamD* FamDRecord() const
    {
        return RecordOfFamD() ? RecordOfFamD()->core : nullptr;
    }
    bool HasKernel(unsigned kernel) const { return output->core->code.isPresent[kernel] != 0; }
    std::span<const uint8_t> Kernel(unsigned kernel) const { return KernelOf(*output->core, kernel); }

    // --- Of the next run, beside those of every client. What is missing is 0.
    std::map<uint32_t, Vec4> constants;
    std::vector<Vec4> driverConstants;
    // Run fills the constants up to a multiple of this.
    size_t constantsAtATime = 2; // that the chip takes
    bool hasOneSample = false;   // the target

    // At the pixel's centre.
    Vec4 InputAt(uint32_t input, uint32_t pixel) const
    {
        Vec4 value;
        for (unsigned i = 0; i < 4; ++i)
            value[i] = inputs.at(input)[i].At(PositionOf(pixel, 0));
        return value;
    }

    // The colour of a target that has not been written, as the sampler finds it.
    Vec4 HeldBy(unsigned target, unsigned pixel, std::optional<unsigned> sample) const
    {
        const auto [x, y] = PlaceOf(pixel);
        const auto ask = [&](SampleOperation operation) {
            SampleRequest request{operation, SampleLevel::Given, kFirstTarget + target};
            request.Set(SampleParameter::U, static_cast<int>(x)).Set(SampleParameter::V, static_cast<int>(y));
            return request;
        };
        // A surface that the test hasn't described has scale 1. The lookup uses find, since this
        // method is const and must not add an entry.
        const auto texture = units.textures.find(kFirstTarget + target);
        const float scale = texture != units.textures.end() ? texture->second.scale : 1;
        const auto answer = [&](const SampleRequest& request, unsigned component) {
            return std::bit_cast<float>(request.Component(component)) * scale;
        };
        SampleRequest color = ask(sample ? SampleOperation::LoadSample : SampleOperation::Load);
        if (sample) {
            color.Set(SampleParameter::Sample, static_cast<int>(*sample));
            // To load one sample, the sampler wants the control value of the same place, so that
            // is asked for first and passed on.
            color.Set(SampleParameter::Control, answer(ask(SampleOperation::LoadSampleControl), 0));
        }
        return {answer(color, 0), answer(color, 1), answer(color, 2), answer(color, 3)};
    }

    // Turns the width of the last run back into its kernel's number: 8 / 16 = 0, 16 / 16 = 1 and
    // 32 / 16 = 2. It therefore needs an earlier run.
    std::vector<PixelWrite> RunAgain() { return Run(static_cast<unsigned>(width / 16)); }
    std::vector<PixelWrite> Run(unsigned kernel)
    {
        writesStencil = FamDRecord() && FamDRecord()->writesStencil;
        // The first target is copied to its second entry at each run, so that changes made between
        // runs reach questions about samples too. Without a described target, those find 8
        // samples.
        const auto target = units.textures.find(kFirstTarget);
        units.textures[kAskedTarget] =
            target != units.textures.end() ? target->second : Texture{.samples = 8};
        return PixelThreads::Run(*output->core, kernel, Constants());
    }

private:
    static SBindingTableLayout Layout()
    {
        // Targets and UAVs get eight entries each, the UAVs 64 to 71. HeldBy and the tests count
        // targets from the same kFirstTarget, so the numbers here and there have to stay equal.
        return PlainLayout([](SStageBindingLayout& stage) {
            stage.firstRenderTarget = kFirstTarget;
            stage.lastRenderTarget = kFirstTarget + 7;
            stage.renderTargetBaseOpenGL = kAskedTarget;
            stage.defaultIndex = kNullSurface;
            stage.firstUAV = kFirstUAV;
            stage.lastUAV = kFirstUAV + 7;
        });
    }
    static void* CompilerWith(COMPILER_CLIENT_TYPE rules, RenderCoreFamily family)
    {
        // Null for OpenGL's own rules; a compiler is created here just for the rules of other
        // clients.
        return rules != COMPILER_CLIENT_TYPE::OpenGL ? CompilerFor({PlatformOf(family)}, rules) : nullptr;
    }
    static void* CompilerFor(const Device& device, COMPILER_CLIENT_TYPE rules)
    {
        const SBindingTableLayout layout = OnlyFor(SHADER_TYPE::Pixel, Layout());
        // Detach gives the reference to the caller; otherwise the compiler would be released at
        // the end of this statement.
        return CShaderCompiler::Create(rules, device.platform, device.adapter, &layout).Detach();
    }

    std::vector<Vec4> Constants() const
    {
        std::vector<Vec4> values = driverConstants;
        // Brings the driver's part to the size in the record, with zeros for what the test hasn't
        // set. This has to come before the sample constants, whose offsets lie in that part, and
        // before the registers, which follow it.
        values.resize(output->driverConstantBytes / sizeof(Vec4));
        FillSampleConstants(reinterpret_cast<uint8_t*>(values.data()));
        const std::vector<Vec4> registers = ConstantRegistersOf(*output, constants, buffers);
        values.insert(values.end(), registers.begin(), registers.end());
        // Rounds up to whole loads: 5 rows at 2 a time become (5 + 1) / 2 * 2 = 6. The added rows
        // hold noise instead of zeros, so that a kernel which uses them by mistake gives wrong
        // results.
        values.resize((values.size() + constantsAtATime - 1) / constantsAtATime * constantsAtATime,
                      NoiseRow());
        return values;
    }

    void FillSampleConstants(uint8_t* bytes) const
    {
        const SPixelDriverConstants& constants = output->driverConstants;
        // The record marks constants that the kernel doesn't use with kNoDriverConstants, which is
        // no offset and must not be written to.
        if (constants.sampleInfo[0] != kNoDriverConstants) {
            // Spreads the packed samples to one byte for each square: with samples = 0x3210,
            // square 2 gets 0x3210 >> 8 & 15 = 2.
            for (unsigned square = 0; square < 8; ++square)
                bytes[constants.sampleInfo[0] + square] = samples >> 4 * square & 15;
            uint32_t positions[2] = {};
            // Packs one word for each axis, with 4 bits per sample in sixteenths of a pixel. A
            // position of 0.5625 is 9, and for sample 2 it goes to 9 << 8 = 0x900. Positions must
            // be at least 0 and below 1, or they would spill into the next sample's bits.
            for (unsigned i = 0; i < 8; ++i)
                for (unsigned axis = 0; axis < 2; ++axis)
                    positions[axis] |= static_cast<uint32_t>(PositionOfSample(i)[axis] * 16) << 4 * i;
            std::memcpy(bytes + constants.sampleInfo[1], positions, sizeof positions);
        }
        // Two bytes, with all bits set for a target of one sample and none otherwise.
        if (constants.sampleMasks != kNoDriverConstants)
            std::fill_n(bytes + constants.sampleMasks, 2, hasOneSample ? 0xFF : 0);
    }
};

// Compiles for every generation and level, and runs every kernel.
inline void ForEachKernel(const std::function<void(PixelClient&)>& write,
                          const std::function<void(PixelClient&, const std::vector<PixelWrite>&)>& expect,
                          const PixelClient::InputState* state = nullptr,
                          COMPILER_CLIENT_TYPE rules = COMPILER_CLIENT_TYPE::OpenGL)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const OPTIMIZER_LEVEL level :
             {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full}) {
            // A new client for each round, so that no declarations, inputs or target contents are
            // left from the one before.
            PixelClient client(family, rules);
            // A failed ASSERT leaves this function, so the remaining generations and levels are
            // not tried, though the calling test goes on.
            ASSERT_TRUE(client.isCreated);
            // Runs before the compile, as it writes the program. Inputs and textures set here are
            // there for the first run.
            write(client);
            static_cast<CShaderCompiler*>(client.compiler)->hardware.executionUnits = 5;
            SCOPED_TRACE(testing::Message() << "generation " << static_cast<int>(family) << ", level "
                                            << static_cast<int>(level));
            ASSERT_TRUE(client.Compile(state, level));
            for (unsigned kernel = 0; kernel < 3; ++kernel) {
                SCOPED_TRACE(testing::Message() << "kernel " << kernel);
                // A kernel may be missing if it is the widest, if nothing is optimized or if the
                // client serves few pixels. In other cases its absence is a failure.
                if (client.HasKernel(kernel))
                    expect(client, client.Run(kernel));
                else
                    // The widest is built where threads have something to wait for.
                    EXPECT_TRUE(kernel == 2 || level == OPTIMIZER_LEVEL::None || client.servesFewPixels);
            }
        }
}

} // namespace OXA::TestTools
