// For how many pixels at a time a shader gets kernels, and what its record says of them.
#include "device/compiler.h"
#include "driver/output_record.h"
#include "driver/pixel_output.h"
#include "shader/pixel_compile_state.h"
#include "shader/pixel_shader.h"
#include "shared/il_text.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using Record = SCompilerOutputPixelShader_FamD;

// Compiles a program given as text and keeps its latest record. Tests change the hardware or the
// shader through the public members between construction and Compile.
class PixelShader
{
public:
    explicit PixelShader(const std::string& program,
                         COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::OpenGL)
    {
        const PLATFORM_STR platform = TestTools::UsualPlatformOf(RenderCoreFamily::FamD);
        compiler = MakeRef<CShaderCompiler>(client, platform);
        EXPECT_TRUE(Ok(DescribeHardware(platform, {}, compiler->flags, compiler->hardware)));
        // A small number keeps short programs at all three widths; with 18 units, the widest
        // kernel of a plain move is left out.
        compiler->hardware.executionUnits = 5;
        shader = CPixelShader::Create(compiler.Get(), {}, SHADER_VERSION_TYPE::V4);
        shader->DeclareInput(0, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW, 0,
                             SHADER_INTERPOLATION_MODE::Linear);
        for (uint32_t output : {0, 1})
            shader->DeclareOutput(output, SHADER_USAGE::Color, SHADER_MASK::XYZW, output);
        // Covers the registers that KeepAlive names, which go up to r89 in these tests.
        for (uint32_t temporary = 0; temporary < 100; ++temporary)
            shader->program->temporaries->Declare(temporary);
        TestTools::ParseIL(program, *shader->program->mainProgram);
    }
    ~PixelShader() { DeletePixelOutput(record); }

    // Takes effect at the next Compile, and returns the object so that the two can be chained.
    PixelShader& KeepCalls()
    {
        EXPECT_EQ(shader->SetCompileControl(static_cast<uint32_t>(CompileControl::InlineFunctions), 0),
                  ErrorCode::Success);
        return *this;
    }

    // A bit for each kernel.
    uint32_t Compile(SIMD_LEVEL widths = SIMD_LEVEL::All)
    {
        // Every call replaces the record, so whatever a test needs from the last one has to be
        // read before.
        DeletePixelOutput(record);
        EXPECT_EQ(shader->Compile(OPTIMIZER_LEVEL::Default, widths, SPixelCompileState(), record),
                  ErrorCode::Success);
        uint32_t kernels = 0;
        // Bit 0 is the narrowest kernel and bit 2 the widest. Without a record the result is 0.
        for (uint32_t i = 0; record && i < 3; ++i)
            kernels |= record->code.isPresent[i] << i;
        return kernels;
    }

    RefPtr<CShaderCompiler> compiler;
    RefPtr<CPixelShader> shader;
    Record* record = nullptr;
};

// Reads so many values before it adds them up.
std::string KeepAlive(uint32_t values)
{
    std::string program;
    // Each value has its own factor, i + 0.5, so values that read the same channel still differ.
    for (uint32_t i = 0; i < values; ++i)
        program += "Sine r" + std::to_string(i) + " = v0." + "xyzw"[i % 4] + "\n" + "MultiplyFloat r" +
                   std::to_string(i) + " = r" + std::to_string(i) + ", " + std::to_string(i) + ".5\n";
    program += "Move o0 = r0\n";
    // Adds from the last value down to r1, after r0 has started the sum. None is used before all
    // have been computed, so they are alive together. For 40 values, i runs from 39 to 1.
    for (uint32_t i = values; i-- > 1;)
        program += "MultiplyAddFloat o0 = o0, r" + std::to_string(i) + ", r" + std::to_string(i) + "\n";
    return program;
}

TEST(PixelWidths, DependOnTheProgram)
{
    const std::string plain = "Move o0 = v0";
    EXPECT_EQ(PixelShader(plain).Compile(), 0b111u);
    EXPECT_EQ(PixelShader(plain).Compile(SIMD_LEVEL::Simd8Only), 0b001u);
    EXPECT_EQ(PixelShader(plain).Compile(SIMD_LEVEL::NoSimd8), 0b110u);
    // Functions that stay calls keep too much alive.
    const char* const call = "Call #0\nReturn\nLabel #0\nMove o0 = v0\nReturn";
    EXPECT_EQ(PixelShader(call).Compile(), 0b111u);
    PixelShader keepsCalls(call);
    // Kept calls leave the narrowest kernel alone, while the same program has all three when its
    // calls may be inlined.
    EXPECT_EQ(keepsCalls.KeepCalls().Compile(), 0b001u);
    // More live values cost widths from the top: 40 lose the widest kernel, and 90 leave just the
    // narrowest.
    EXPECT_EQ(PixelShader(KeepAlive(40)).Compile(), 0b011u);
    EXPECT_EQ(PixelShader(KeepAlive(90)).Compile(), 0b001u);
}

// Where a client switches folding off, positions reach the code as they were translated.
TEST(PixelWidths, NeedNoFolding)
{
    PixelShader shader("Move o0 = v1");
    shader.shader->DeclareInput(1, SHADER_USAGE::Position, SHADER_MASK::XYZW, 0,
                                SHADER_INTERPOLATION_MODE::LinearNoPerspective);
    constexpr auto kFolding = static_cast<uint32_t>(CompileOption::LowerInstructions);
    ASSERT_TRUE(Ok(shader.shader->SetCompileOption(kFolding, 0)));
    EXPECT_EQ(shader.Compile(), 0b111u);
}

// There are as many as have room for their memory in each group of units.
TEST(PixelWidths, ThreadsWithMuchMemoryAreFewer)
{
    constexpr uint32_t kGroups = 3, kMost = 1000;
    PixelShader shader(KeepAlive(90));
    SHardwareInfo& hardware = shader.compiler->hardware;
    hardware.groups = kGroups;
    hardware.minPixelThreads = 2;
    hardware.maxPixelThreads = kMost;
    shader.Compile(SIMD_LEVEL::Simd8Only);
    // The usual registers are enough for 90 values at this width, so memory sets no limit on
    // threads yet.
    EXPECT_EQ(shader.record->scratchBytes, 0u);
    // The field is the number of the last thread, counted from 0: 1000 less the one kept back
    // leaves 999, the last of which is 998.
    EXPECT_EQ(shader.record->lastThread, kMost - 2); // this product keeps one back

    // So few registers can't hold 90 values, and the rest go to memory.
    hardware.generalRegisters = 64;
    shader.Compile(SIMD_LEVEL::Simd8Only);
    // Stops here on zero, which would make the budget below zero too.
    ASSERT_NE(shader.record->scratchBytes, 0u);
    // Room for five threads in each of the three groups. The size comes from the record that the
    // next Compile replaces.
    hardware.scratchBudget = 5 * kGroups * shader.record->scratchBytes;
    shader.Compile(SIMD_LEVEL::Simd8Only);
    // Five threads less the one kept back are four, so the last is number 3. The minimum of 2
    // doesn't interfere.
    EXPECT_EQ(shader.record->lastThread, 5 - 2u);
}

TEST(PixelWidths, WideThreadsMustHaveSomethingToWaitFor)
{
    PixelShader shader("Move o0 = v0");
    shader.compiler->hardware.executionUnits = 18;
    const uint32_t quick = shader.Compile();
    // With zero here, the same short program gets its widest kernel back, so the limit depends on
    // this value as well as on the units.
    shader.compiler->hardware.threadsPerUnit = 0;
    EXPECT_EQ(shader.Compile(), 0b111u);
    EXPECT_EQ(quick, 0b011u);
}

TEST(PixelWidths, ThreadsThatAreNotMeasuredHaveKernelsOfTheirOwn)
{
    PixelShader plain("Move o0 = v0"), measured("Move o0 = v0");
    measured.shader->profiling.mode = ProfilingMode::ComputeThreads;
    measured.shader->profiling.filters = 1;
    EXPECT_EQ(plain.Compile(), 0b111u);
    EXPECT_EQ(measured.Compile(), 0b111u);
    // Compile must leave the mode as the client set it, although it also makes kernels that aren't
    // measured.
    EXPECT_EQ(measured.shader->profiling.mode, ProfilingMode::ComputeThreads);
    // At each width, the measured record has to hold about two kernels. One alignment step is
    // allowed for, since padding may make the plain size larger than its code.
    for (uint32_t i = 0; i < 3; ++i)
        EXPECT_GE(measured.record->code.kernelBytes[i] + kKernelAlignment,
                  2 * plain.record->code.kernelBytes[i]);
}

TEST(PixelWidths, RecordsTheChannelsThatHaveValues)
{
    PixelShader shader("Move o0.xz = v0\nMove o1.w = 1.0");
    shader.Compile();
    // x and z are bits 0 and 2, and w is bit 3. The third output was not declared and stays 0.
    EXPECT_EQ(shader.record->outputChannels[0], 0b0101u);
    EXPECT_EQ(shader.record->outputChannels[1], 0b1000u);
    EXPECT_EQ(shader.record->outputChannels[2], 0u);
}

TEST(PixelWidths, RecordsTheLastBinding)
{
    for (const COMPILER_CLIENT_TYPE client :
         {COMPILER_CLIENT_TYPE::OpenGL, COMPILER_CLIENT_TYPE::Direct3D12}) {
        PixelShader shader("Move o0 = v0\nMove o1 = v0", client);
        shader.shader->bindings.hasLayout = true;
        shader.shader->bindings.layout.firstRenderTarget = 3;
        shader.Compile();
        // Targets start at 3 and the program writes outputs 0 and 1, so the last binding is 3 + 1
        // = 4. Under OpenGL the field stays at 255.
        EXPECT_EQ(shader.record->common.reportedMinimum,
                  client == COMPILER_CLIENT_TYPE::Direct3D12 ? 4u : 255u);
    }
}

} // namespace
} // namespace OXA
