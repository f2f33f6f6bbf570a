// Vertex shaders from their program to running kernels and the records of their clients.
#include "driver/vertex_driver.h"
#include "il/declarations_indexed_temp.h"
#include "shared/allocation_failure.h"
#include "shared/platform.h"
#include "shared/vertex_compile.h"

#include <thread>

namespace OXA {
namespace {

using testing::ElementsAre;
using TestTools::kFamilies;
using TestTools::Vec4;
using TestTools::VertexCompile;
using TestTools::Vertices;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;
using enum ILRegister;

constexpr OPTIMIZER_LEVEL kLevels[] = {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default,
                                       OPTIMIZER_LEVEL::Full};

// Hands on a position, and adds a constant to it for a texture coordinate.
void WriteProgram(VertexCompile& vertex)
{
    vertex.shader->DeclareInput(0, Usage::Position, Mask::XYZW);
    vertex.shader->DeclareOutput(0, Usage::Position, Mask::XYZW);
    vertex.shader->DeclareOutput(1, Usage::TextureCoordinate, Mask::XYZW);
    vertex.shader->program->constantRegisters->Declare(0);
    vertex.Add(ILOpcode::Move, {Output, 0}, {{Input, 0}});
    vertex.Add(ILOpcode::AddFloat, {Output, 1}, {{Input, 0}, {Constant, 0}});
}

void ExpectKernel(VertexCompile& vertex)
{
    vertex.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
    vertex.constants[0] = {10, 20, 30, 40};
    const Vertices vertices = vertex.Run();
    EXPECT_THAT(vertices.registers[0],
                ElementsAre(Vec4{}, Vec4{1, 2, 3, 4}, Vec4{1, 2, 3, 4}, Vec4{11, 22, 33, 44}));
    EXPECT_THAT(vertices.registers[1],
                ElementsAre(Vec4{}, Vec4{5, 6, 7, 8}, Vec4{5, 6, 7, 8}, Vec4{15, 26, 37, 48}));
}

// All of it, with the gaps between the fields.
void ExpectRecord(const SCompilerOutputVertexShader_FamA& record,
                  const SCompilerOutputVertexShader_FamA& expected)
{
    const auto* const words = reinterpret_cast<const uint32_t*>(&record);
    const auto* const expectedWords = reinterpret_cast<const uint32_t*>(&expected);
    for (uint32_t i = 0; i < sizeof record / sizeof *words; ++i)
        EXPECT_EQ(words[i], expectedWords[i]) << "offset " << i * sizeof *words;
}

TEST(VertexCompile, KernelsWriteWhatTheProgramSays)
{
    for (RenderCoreFamily family : kFamilies) {
        for (OPTIMIZER_LEVEL level : kLevels) {
            SCOPED_TRACE(testing::Message()
                         << static_cast<uint32_t>(family) << " " << static_cast<uint32_t>(level));
            VertexCompile vertex(family);
            WriteProgram(vertex);
            ASSERT_EQ(vertex.Compile(level), ErrorCode::Success);
            ExpectKernel(vertex);
        }
    }
}

// Passes get the memory of their instructions, which come back for the next compile.
TEST(VertexCompile, LongProgramsCompileAgain)
{
    VertexCompile vertex(RenderCoreFamily::FamC);
    WriteProgram(vertex);
    for (uint32_t i = 0; i < 10000; ++i)
        vertex.Add(ILOpcode::AddFloat, {Output, 1}, {{Input, 0}, {Constant, 0}});
    for (uint32_t compile = 0; compile < 2; ++compile) {
        ASSERT_EQ(vertex.Compile(), ErrorCode::Success);
        ExpectKernel(vertex);
    }
}

TEST(VertexCompile, RecordTellsHowToLaunchTheKernel)
{
    VertexCompile vertex(RenderCoreFamily::FamA);
    vertex.UseDevice({TestTools::UsualPlatformOf(vertex.family)});
    WriteProgram(vertex);
    ASSERT_EQ(vertex.Compile(), ErrorCode::Success);
    const SCompilerOutputVertexShader_FamA& output = *vertex.output;
    EXPECT_EQ(reinterpret_cast<uintptr_t>(output.kernel) % 16, 0u);

    SCompilerOutputVertexShader_FamA expected = {};
    expected.kernel = output.kernel;
    expected.kernelBytes = output.kernelBytes;
    expected.common.inputChannels[0] = expected.common.secondInputChannels[0] = 0xF;
    expected.common.declaredInputs = 1;
    expected.common.plainUAVs = 0xFFFFFFFF;
    expected.common.reportedMinimum = 255;
    expected.payloadStart = 1;
    expected.inputReadLength = 1;
    expected.lastThread = 127;
    expected.dispatchCode = 1;
    expected.entrySize = 2;
    expected.outputCount = 2;
    expected.entrySizeHalf = 1;
    expected.inputEnd = 1;
    ExpectRecord(output, expected);
}

// Each native instruction names the instruction of the program that it comes from.
TEST(VertexCompile, RecordMapsKernelsThatAreMeasured)
{
    constexpr uint32_t kLine = 7;
    CShaderInstruction il;
    il.SetHeader(ILOpcode::MultiplyFloat);
    il.SetDestinationRegister(0, {Output, 1});
    il.SetSourceRegister(0, {Input, 0});
    il.SetSourceRegister(1, {Input, 0});
    VertexCompile located(RenderCoreFamily::FamA);
    WriteProgram(located);
    ASSERT_TRUE(Ok(located.shader->AddInstruction(il, kLine)));
    ASSERT_EQ(located.Compile(), ErrorCode::Success);
    EXPECT_EQ(located.output->common.instructionMaps[0], nullptr);

    const auto driver = CVertexCompileDriver::Create(*located.shader, located.state);
    ASSERT_TRUE(driver);
    driver->isMeasured = true;
    auto* measured =
        static_cast<SCompilerOutputVertexShader_FamA*>(AllocateZeroedBytes(sizeof *located.output));
    ASSERT_EQ(FillVertexOutput(*located.shader, *driver, located.state, *measured), ErrorCode::Success);
    const std::span<const uint32_t> map(measured->common.instructionMaps[0],
                                        measured->common.instructionMapBytes[0] / sizeof(uint32_t));
    EXPECT_EQ(map.size(), TestTools::DecodeAll(located.Kernel(), TestTools::Family::A).size());
    EXPECT_THAT(map, testing::Contains(il.GetILInstructionIndex()));
    DeleteVertexOutput(measured);
}

TEST(VertexCompile, RecordNamesSystemValuesAndDistances)
{
    VertexCompile vertex(RenderCoreFamily::FamB, COMPILER_CLIENT_TYPE::Direct3D9);
    vertex.shader->DeclareInput(0, Usage::Position, Mask::XYZW);
    vertex.shader->DeclareInput(2, Usage::InstanceID, Mask::X);
    vertex.shader->DeclareInput(3, Usage::VertexID, Mask::X);
    vertex.shader->DeclareOutput(0, Usage::ClipDistance, Mask::XYZW);
    vertex.shader->DeclareOutput(1, Usage::CullDistance, Mask::X);
    vertex.shader->DeclareOutput(2, Usage::ViewportArrayIndex, Mask::X);
    vertex.Add(ILOpcode::Move, {Output, 0}, {{Input, 0}});
    vertex.Add(ILOpcode::Move, {Output, 1}, {{Input, 2}});
    vertex.Add(ILOpcode::Move, {Output, 2}, {{Input, 3}});
    ASSERT_EQ(vertex.Compile(), ErrorCode::Success);
    const SCompilerOutputVertexShader_FamA& output = *vertex.output;
    EXPECT_EQ(output.clipDistances, 0x0Fu);
    EXPECT_EQ(output.cullDistances, 0x10u);
    EXPECT_EQ(output.dispatchCode, 2u);
    EXPECT_EQ(output.hasInstanceId, 1u);
    EXPECT_EQ(output.instanceIdInput, 2u);
    EXPECT_EQ(output.hasVertexId, 1u);
    EXPECT_EQ(output.vertexIdInput, 3u);
    EXPECT_EQ(output.inputEnd, 4u);
    EXPECT_EQ(output.common.declaredInputs, 0b1101u);
    EXPECT_EQ(output.writesViewportIndex, 1u);
    EXPECT_EQ(output.writesRenderTargetIndex, 0u);

    vertex.state.clipPlanes = 0b101;
    ASSERT_EQ(vertex.Compile(), ErrorCode::Success);
    EXPECT_EQ(vertex.output->clipDistances, 0b101u);
}

// Later generations count inputs by their place, and tell more of the dispatch.
TEST(VertexCompile, RecordsOfLaterGenerationsAddToIt)
{
    constexpr std::pair<RenderCoreFamily, bool> kTargets[] = {{RenderCoreFamily::FamC, true},
                                                              {RenderCoreFamily::FamC, false},
                                                              {RenderCoreFamily::FamD, true},
                                                              {RenderCoreFamily::FamD, false}};
    for (const auto& [family, isScalar] : kTargets) {
        VertexCompile vertex(family);
        vertex.state.attributes[8].isConverted = !isScalar; // which one path does
        vertex.shader->DeclareInput(1, Usage::Position, Mask::XYZW);
        vertex.shader->DeclareInput(4, Usage::InstanceID, Mask::Y);
        vertex.shader->DeclareOutput(0, Usage::Position, Mask::XYZW);
        vertex.shader->DeclareOutput(1, Usage::TextureCoordinate, Mask::XYZW);
        vertex.shader->DeclareOutput(2, Usage::TextureCoordinate, Mask::XYZW);
        vertex.Add(ILOpcode::Move, {Output, 0}, {{Input, 1}});
        vertex.Add(ILOpcode::Move, {Output, 1}, {{Input, 4, SShaderSwizzle::YYYY}});
        ASSERT_EQ(vertex.Compile(), ErrorCode::Success);
        const auto& output = static_cast<const SCompilerOutputVertexShader_FamC&>(*vertex.output);
        EXPECT_EQ(output.instanceIdInput, 1u);
        EXPECT_EQ(output.instanceIdChannels, 0b0010u);
        EXPECT_EQ(output.inputEnd, 0u);
        EXPECT_EQ(output.lastInputEnd, 5u);
        EXPECT_EQ(output.isScalar, isScalar);
        EXPECT_EQ(output.dispatchMode, 1u);
        EXPECT_EQ(output.dispatchValue, 2u);
        const bool isFamD = family == RenderCoreFamily::FamD;
        EXPECT_EQ(output.common.fetchesInputs, isFamD);
        EXPECT_EQ(output.common.inputChannels[31], isFamD && !isScalar ? 0xFu : 0u);
    }
}

// Direct3D 9: outputs begin at a place that suits their number, and the record says where.
TEST(VertexCompile, OutputsLieWhereTheNextStageReadsThem)
{
    for (const RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (uint32_t outputs = 2; outputs < 6; ++outputs) {
            SCOPED_TRACE(outputs);
            VertexCompile vertex(family, COMPILER_CLIENT_TYPE::Direct3D9);
            vertex.shader->DeclareInput(0, Usage::Position, Mask::XYZW);
            for (uint32_t i = 0; i < outputs; ++i) {
                vertex.shader->DeclareOutput(i, i == 0 ? Usage::Position : Usage::TextureCoordinate,
                                             Mask::XYZW);
                vertex.Add(ILOpcode::AddFloat, {Output, i}, {{Input, 0}, {Input, 0}});
            }
            ASSERT_EQ(vertex.Compile(), ErrorCode::Success);
            const auto& output = static_cast<const SCompilerOutputVertexShader_FamC&>(*vertex.output);
            EXPECT_EQ(output.dispatchMode, outputs == 3 || outputs == 4 ? 2u : 1u);
            EXPECT_EQ(output.dispatchValue, (outputs + 1) / 2);
            EXPECT_EQ(output.entrySize, output.dispatchMode + output.dispatchValue);
            vertex.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
            const Vertices vertices = vertex.Run();
            EXPECT_EQ(vertices.registers[0].at(2 * output.dispatchMode), (Vec4{2, 4, 6, 8}));
        }
}

// Chips of FamD deliver something of each vertex, whatever the program reads.
TEST(VertexCompile, SomeInputAlwaysArrives)
{
    VertexCompile vertex(RenderCoreFamily::FamD);
    vertex.shader->DeclareInput(0, Usage::Position, Mask::XYZW);
    vertex.shader->DeclareOutput(0, Usage::Position, Mask::XYZW);
    vertex.Add(ILOpcode::Move, {Output, 0}, {{Output, 0}});
    ASSERT_EQ(vertex.Compile(), ErrorCode::Success);
    EXPECT_EQ(vertex.output->common.inputChannels[0], 1u);
}

TEST(VertexCompile, ArraysTakeMemoryOfTheThread)
{
    struct Case
    {
        uint32_t registers;
        uint32_t bytes;
        uint32_t lastThread;
    };
    for (const Case& c : {Case{200, 8192, 127}, Case{1025, 65536, 63}, Case{65536, 2097152, 1},
                          Case{65537, 0, 0}, Case{1u << 27, 0, 0}}) {
        VertexCompile vertex(RenderCoreFamily::FamA);
        vertex.UseDevice({TestTools::UsualPlatformOf(vertex.family)});
        WriteProgram(vertex);
        SShaderILState& program = *vertex.shader->program;
        program.indexedTemporaries->Declare(0);
        program.indexedTemporaries->SetArraySize(0, c.registers);
        program.indexedTemporaries->AddChannelMask(0, Mask::XYZW);
        program.temporaries->Declare(1);
        vertex.Add(ILOpcode::Move, {Temporary, 1}, {{Input, 0}});
        for (bool writes : {true, false}) {
            CShaderInstruction il;
            il.SetHeader(ILOpcode::Move);
            il.SetDestinationRegister(0, {writes ? Temporary : Output, 0});
            il.GetDestinationRegister(0).hasIndirect = writes;
            il.SetDestinationIndirectRegister(0, {Temporary, 1, SShaderSwizzle::XXXX});
            il.SetSourceRegister(0, {writes ? Input : Temporary, 0});
            il.GetSourceRegister(0).hasIndirect = !writes;
            il.SetSourceIndirectRegister(0, {Temporary, 1, SShaderSwizzle::XXXX});
            ASSERT_TRUE(Ok(vertex.shader->AddInstruction(il)));
        }
        EXPECT_EQ(Ok(vertex.Compile()), c.bytes != 0);
        EXPECT_EQ(vertex.output ? vertex.output->scratchBytes : 0, c.bytes);
        EXPECT_EQ(vertex.output ? vertex.output->lastThread : 0, c.lastThread);
    }
}

TEST(VertexCompile, ShadersWithoutOutputsHaveNoKernel)
{
    VertexCompile vertex(RenderCoreFamily::FamA);
    vertex.shader->DeclareInput(0, Usage::Position, Mask::XYZW);
    vertex.shader->program->temporaries->Declare(0);
    vertex.Add(ILOpcode::Move, {Temporary, 0}, {{Input, 0}});
    ASSERT_EQ(vertex.Compile(), ErrorCode::Success);
    SCompilerOutputVertexShader_FamA expected = {};
    expected.inputReadLength = 1;
    ExpectRecord(*vertex.output, expected);
}

// The vertex leaves all the same, with outputs that hold anything.
TEST(VertexCompile, ProgramsMayHaveNoInstructions)
{
    for (RenderCoreFamily family : kFamilies) {
        VertexCompile vertex(family);
        vertex.shader->DeclareOutput(0, Usage::Position, Mask::XYZW);
        vertex.shader->DeclareOutput(1, Usage::ClipDistance, Mask::X | Mask::Y);
        ASSERT_EQ(vertex.Compile(), ErrorCode::Success);
        EXPECT_EQ(vertex.output->clipDistances, 0b11u);
        EXPECT_EQ(vertex.Run().registers[0].size(), 6u);
    }
}

TEST(VertexCompile, LaterRecordsTellNothingOfFencesAndBindings)
{
    VertexCompile vertex(RenderCoreFamily::FamC);
    WriteProgram(vertex);
    ASSERT_EQ(vertex.compiler->PrepareShader(*vertex.shader), ErrorCode::Success);
    const RefPtr<CVertexCompileDriver> driver = CVertexCompileDriver::Create(*vertex.shader, vertex.state);
    ASSERT_TRUE(driver);
    driver->findings.emitsFence = driver->findings.sendsToDataPort = true;
    driver->findings.reportedMinimum = 7;
    auto* output = static_cast<SCompilerOutputVertexShader_FamC*>(
        AllocateZeroedBytes(sizeof(SCompilerOutputVertexShader_FamC)));
    EXPECT_EQ(FillVertexOutput(*vertex.shader, *driver, vertex.state, *output), ErrorCode::Success);
    EXPECT_EQ(output->common.reportedMinimum, 255u);
    EXPECT_EQ(output->common.emitsFence, 0u);
    EXPECT_EQ(output->common.sendsToDataPort, 1u);
    DeleteVertexOutput(output);
}

// The second one is for threads that are not measured. Each compile of a shader makes both.
TEST(VertexCompile, OnlyKnownModesOfMeasuringAddAKernel)
{
    const auto bytesWith = [](uint32_t mode) {
        VertexCompile vertex(RenderCoreFamily::FamA);
        WriteProgram(vertex);
        vertex.shader->profiling.mode = static_cast<ProfilingMode>(mode);
        vertex.shader->profiling.filters = 1;
        EXPECT_EQ(vertex.Compile(), ErrorCode::Success);
        const size_t bytes = vertex.Kernel().size();
        EXPECT_EQ(vertex.Compile(), ErrorCode::Success);
        EXPECT_EQ(vertex.Kernel().size(), bytes) << "mode " << mode;
        return bytes;
    };
    const size_t plain = bytesWith(0);
    EXPECT_EQ(bytesWith(6), plain);
    EXPECT_EQ(bytesWith(9), plain);
    EXPECT_GT(bytesWith(8), 2 * plain);
}

TEST(VertexCompile, OneCompileAtATime)
{
    VertexCompile vertex(RenderCoreFamily::FamA);
    WriteProgram(vertex);
    vertex.shader->compileLock.Enter();
    std::thread([&] { EXPECT_EQ(vertex.Compile(), ErrorCode::Busy); }).join();
    EXPECT_EQ(vertex.output, nullptr);
    vertex.shader->compileLock.Leave();
    std::thread([&] { EXPECT_EQ(vertex.Compile(), ErrorCode::Success); }).join();
}

TEST(VertexCompile, ReportsTheLackOfMemory)
{
    for (OPTIMIZER_LEVEL level : kLevels) {
        const uint32_t pages = ThreadPagesInUse();
        bool isRefused = true;
        for (uint64_t allowed = 0; isRefused; ++allowed) {
            SCOPED_TRACE(allowed);
            VertexCompile vertex(RenderCoreFamily::FamA);
            WriteProgram(vertex);
            ErrorCode status;
            {
                const TestTools::FailAllocation failure(allowed);
                status = vertex.Compile(level);
                isRefused = failure.Happened();
            }
            // Some allocations only save time or space.
            if (Ok(status))
                ExpectKernel(vertex);
            else
                EXPECT_TRUE(isRefused);
        }
        EXPECT_EQ(ThreadPagesInUse(), pages);
    }
}

} // namespace
} // namespace OXA
