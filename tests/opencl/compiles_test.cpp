// What a runtime of OpenCL may ask of compiles: the same kernel again, little, or too much.
#include "frontend/kernel_client.h"
#include "shared/allocation_failure.h"

namespace OXA {
namespace {

using TestTools::ForEachKernel;
using TestTools::KernelClient;
using TestTools::Surface;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

TEST(OpenCLCompiles, KernelsMayDoNothing)
{
    ForEachKernel([](KernelClient& client) { client.kernel->DeclareThreadGroupSize(64, 1, 1); },
                  [](KernelClient& client) {
                      client.groupSize = {64, 1, 1};
                      client.Run({1, 1, 1});
                  });
}

// One message reads both vectors for all items. Its addresses are the same behind each store.
TEST(OpenCLCompiles, ReadsAtTheSamePlacesShareTheirAddresses)
{
    for (const RenderCoreFamily family : TestTools::kFamilies) {
        const auto bytesOf = [&](uint32_t reads) {
            KernelClient client(family);
            client.DeclareItems(64);
            client.kernel->SetRequiredSimdWidth(8);
            client.kernel->DeclareTemporaryRegisters(4);
            std::string text = "ShiftLeft r0.x = v0.x, 2\nMove r1 = 0\n";
            for (uint32_t i = 0; i < reads; ++i)
                text += "LoadRaw r2 = 56, u0\nLoadRaw r3 = 104, u0\nAddFloat r1.x = r2.x, r3.w\n"
                        "StoreRaw u0.x = r0.x, r1.x\n";
            client.Write(text);
            EXPECT_EQ(client.Compile(), ErrorCode::Success);
            return client.code.size();
        };
        // The sum and two messages, of which one wants the address beside the value.
        constexpr uint32_t kInstructions = 4, kInstructionBytes = 16;
        EXPECT_LE(bytesOf(9) - bytesOf(8), kInstructions * kInstructionBytes)
            << static_cast<uint32_t>(family);
    }
}

// Tables for these registers would take gigabytes.
TEST(OpenCLCompiles, RefusesSenselessRegisters)
{
    constexpr void (*kDeclarations[])(COpenCLKernelIfc & kernel, uint32_t reg) = {
        [](COpenCLKernelIfc& kernel, uint32_t reg) { kernel.DeclareTemporaryRegister(reg); },
        [](COpenCLKernelIfc& kernel, uint32_t reg) { kernel.DeclareTemporaryRegisters(reg); },
        [](COpenCLKernelIfc& kernel, uint32_t reg) { kernel.DeclarePointer(reg); },
    };
    for (const auto declare : kDeclarations)
        for (const uint32_t reg : {0x7FFFFFFF, -1}) {
            KernelClient client(RenderCoreFamily::FamC);
            client.kernel->DeclareThreadGroupSize(8, 1, 1);
            declare(*client.kernel, reg);
            EXPECT_EQ(client.Compile(), ErrorCode::Failure);
        }
}

// Textures and samplers are found by their numbers, which temporaries have, too.
TEST(OpenCLCompiles, RefusesOtherRegistersForBoundObjects)
{
    struct Case
    {
        const char *begin, *bound, *other, *end;
    };
    for (const Case& c : {Case{"FilterType1 r1.x = r0.xy, t0, ", "s0", "r0.x", ""},
                          {"FilterType1ToShared r1.x = r0.xy, t0, ", "s0", "3", ""},
                          {"FilterType3Variant1 r1.x = r0.xy, t0, ", "s0", "r0.xyzw", ""},
                          {"SampleLevel r1.xyzw = r0.xyxy, t0, ", "s0", "r0.x", ", 2.0"},
                          {"Target13OneSurfaceType1 r1.xyzw = ", "t0", "r0.xyzw", ", s0, r0.xyzw"},
                          {"Target13OneSurfaceType1 r1.xyzw = t0, ", "s0", "r0.xyzw", ", r0.xyzw"}})
        for (const char* const operand : {c.bound, c.other}) {
            KernelClient client(RenderCoreFamily::FamD);
            client.DeclareItems(16);
            client.kernel->DeclareTemporaryRegisters(2);
            client.kernel->DeclareRawSharedMemory(0, 512, 4);
            client.kernel->DeclareSampler(0, {});
            client.kernel->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                           SHADER_RESOURCE_RETURN_TYPE::Float);
            const std::string text = std::string(c.begin) + operand + c.end;
            client.Write("Move r0.xyzw = v0.x\nMove r1.x = 0\n" + text + "\nStoreRaw u0.x = r0.x, r1.x");
            EXPECT_EQ(Ok(client.Compile()), operand == c.bound) << text;
        }
}

// What changes nothing takes no instruction.
TEST(OpenCLCompiles, LeavesOutWhatChangesNothing)
{
    const struct
    {
        const char *begin, *idle, *end;
        RenderCoreFamily first = RenderCoreFamily::FamA; // that has the values of the program
    } cases[] = {
        {"ShiftRightLogical r2.x = r1.x, 24\n", "UnpackBytes r2.x, r2.y, r2.z, r2.w = r2.x\n", ""},
        {"UIntToFloat half r1.xy = r1.xy\nAddFloat half r2.x = half r1.x, half r1.y\n",
         "FloatToHalf r3.x = half r2.x\nHalfToFloat half r2.x = r3.x\n",
         "MultiplyFloat half r2.x = half r2.x, half r1.y\nAddFloat half r2.x = half r2.x, half r1.x\n",
         RenderCoreFamily::FamC},
    };
    for (const auto& c : cases)
        for (const RenderCoreFamily family : TestTools::kFamilies) {
            const auto countWith = [&](const std::string& idle) {
                KernelClient client(family);
                client.DeclareItems(32);
                client.kernel->SetRequiredSimdWidth(8);
                client.kernel->DeclareTemporaryRegisters(4);
                client.Write("ShiftLeft r0.x = v0.x, 3\nLoadRaw r1.xy = r0.x, u0\n" + (c.begin + idle) +
                             c.end + "StoreRaw u0.x = r0.x, r2.x");
                EXPECT_EQ(client.Compile(), ErrorCode::Success);
                return TestTools::DecodeAll(client.code, static_cast<TestTools::Family>(family)).size();
            };
            if (family >= c.first) {
                EXPECT_EQ(countWith(c.idle), countWith("")) << c.idle << static_cast<int>(family);
            }
        }
}

// Runtimes keep their kernels. What one compile asked for, or missed, doesn't show in the next.
TEST(OpenCLCompiles, CompilesTheSameKernelAgain)
{
    const auto codeOf = [](KernelClient& client) {
        EXPECT_EQ(client.Compile(), ErrorCode::Success);
        return std::vector<uint8_t>(client.code.begin(), client.code.end());
    };
    SShaderProfilingInfo profiling = {};
    profiling.mode = ProfilingMode::Counters;
    profiling.counterCount = profiling.positions[0] = 1;
    profiling.counterKinds[0] = static_cast<uint32_t>(CounterKind::Passage);
    profiling.filters = 1;
    profiling.kernelName = "measured";
    for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC})
        for (const char* name : {"measured", "other"}) {
            KernelClient fresh(family), used(family);
            for (KernelClient* client : {&fresh, &used}) {
                client->kernel->SetProfiling(name, 1, &profiling);
                client->kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
                client->kernel->DeclareUAVRaw(0, false);
                client->kernel->DeclareTemporaryRegisters(2);
                client->Write(
                    "UIntToFloat r0.x = v0.x \n MultiplyFloat r1.x = r0.x, 1.1 \n"
                    "AddFloat r1.x = r1.x, 0.7 \n CompareSelectFloat.Less r1.x = r0.x, r1.x, r0.x, r1.x \n"
                    "StoreRaw u0.x = v0.x, r1.x");
            }
            used.input.ignoresNonFinite = true;
            EXPECT_EQ(used.Compile(), ErrorCode::Failure) << "there is no size of groups";
            fresh.kernel->DeclareThreadGroupSize(8, 1, 1);
            used.kernel->DeclareThreadGroupSize(8, 1, 1);
            used.input.fusesMultiplyAdds = true;
            const std::vector<uint8_t> fused = codeOf(used);
            used.input.fusesMultiplyAdds = used.input.ignoresNonFinite = false;
            const std::vector<uint8_t> code = codeOf(used);
            EXPECT_EQ(code, codeOf(fresh)) << name;
            if (family == RenderCoreFamily::FamC) {
                EXPECT_NE(code, fused) << name;
            }
            CShaderInstruction late;
            late.SetHeader(ILOpcode::Return);
            EXPECT_EQ(used.kernel->AddInstruction(late, 0, 0), ErrorCode::Failure);
            used.kernel->SetRequiredSimdWidth(250);
            EXPECT_EQ(used.Compile(), ErrorCode::Failure);
        }
}

// Another mode may have room for fewer counters than the program has since its first compile.
TEST(OpenCLCompiles, MeasuresAKernelInAnotherMode)
{
    constexpr uint32_t kRecordDwords = 24, kFirstCounter = 4;
    for (const RenderCoreFamily family : TestTools::kFamilies) {
        KernelClient client(family);
        client.DeclareItems(8);
        client.Write("StoreRaw u0.x = 0, 0");
        SShaderProfilingInfo profiling = {};
        profiling.kernelName = "measured";
        profiling.counterCount = SShaderProfilingInfo::kCounters;
        std::ranges::fill(profiling.counterKinds, static_cast<uint32_t>(CounterKind::Passage));
        for (const ProfilingMode mode : {ProfilingMode::Counters, ProfilingMode::Accumulated}) {
            profiling.mode = mode;
            client.kernel->SetProfiling(profiling.kernelName, 1, &profiling);
            ASSERT_EQ(client.Compile(), ErrorCode::Success) << static_cast<int>(mode);
        }
        client.groupSize = {8, 1, 1};
        client.Buffer(0) = Surface::Zeros(4);
        TestTools::PutThreadRecords(client.units.surfaces);
        client.Run({1, 1, 1});
        for (uint32_t i = kFirstCounter; i < kRecordDwords; ++i)
            EXPECT_EQ(client.units.surfaces[TestTools::kThreadRecords].Dword(i), 1u) << i;
    }
}

// A runtime may begin anew with its device, and find there the GPU that the kernel was made for, or another.
TEST(OpenCLCompiles, KernelsOutliveTheirCompiler)
{
    for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC}) {
        KernelClient client(family), same(family),
            other(family == RenderCoreFamily::FamA ? RenderCoreFamily::FamB : RenderCoreFamily::FamD);
        client.DeclareItems(8);
        client.Write("StoreRaw u0.x = v0.x, v0.x");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        const std::vector<uint8_t> code(client.code.begin(), client.code.end());
        DeleteShaderCompilerOpenCL(client.compiler);
        std::swap(client.compiler, same.compiler);
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        EXPECT_TRUE(std::ranges::equal(client.code, code));
        std::swap(client.compiler, other.compiler);
        EXPECT_EQ(client.Compile(), ErrorCode::Failure);
    }
}

// Runtimes keep a kernel whose compile failed. Its program is rewritten once, and then for good.
TEST(OpenCLCompiles, KernelsCompileOnceThereIsMemoryAgain)
{
    bool isRefused = true;
    for (uint64_t allowed = 0; isRefused && !testing::Test::HasFailure(); ++allowed) {
        SCOPED_TRACE(allowed);
        KernelClient client(RenderCoreFamily::FamC);
        client.kernel->DeclareThreadGroupSize(8, 1, 1);
        client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
        client.kernel->DeclareTemporaryRegisters(4);
        client.kernel->DeclareIndexedTemporaryArray(20, 4); // which becomes single registers
        client.kernel->DeclareUAVRaw(0, false);
        client.Write(R"(
            Move x20[1].x = 0
            Move r1.x = 3
            Loop
                BreakConditional.Zero r1.x
                AddInt r1.x = r1.x, -1
                AddInt x20[1].x = x20[1].x, v0.x
            EndLoop
            ShiftLeft r2.x = v0.x, 2
            StoreRaw u0.x = r2.x, x20[1].x)");
        {
            const TestTools::FailAllocation failure(allowed);
            isRefused = !Ok(client.Compile()) || failure.Happened();
        }
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        client.RunItems(8);
        for (uint32_t i = 0; i < 8; ++i)
            EXPECT_EQ(client.Buffer(0).Dword(i), 3 * i);
    }
}

TEST(OpenCLCompiles, RefusesWhatDoesNotFit)
{
    CComputeShaderIfc* none = nullptr;
    for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC}) {
        KernelClient client(family);
        client.kernel->DeclareThreadGroupSize(8, 1, 1);
        client.kernel->DeclareUAVRaw(0, false);
        client.Write("StoreRaw u0.x = 0, 1");
        // The operation of another generation, no kernel, and no compiler.
        const bool isA = family == RenderCoreFamily::FamA;
        const auto compile = [&](bool asFamA, CShaderCompiler* compiler, CComputeShaderIfc* shader) {
            SCompilerOutputComputeShaderOpenCL_FamA* recordA = nullptr;
            SCompilerOutputComputeShaderOpenCL_FamC* recordC = nullptr;
            return asFamA ? CompileComputeShaderOpenCL_FamA(OPTIMIZER_LEVEL::Default, compiler, shader, false,
                                                            false, false, false, false, recordA)
                          : CompileComputeShaderOpenCL_FamC(OPTIMIZER_LEVEL::Default, compiler, shader,
                                                            client.input, recordC);
        };
        EXPECT_EQ(compile(!isA, client.compiler, client.shader), ErrorCode::Failure);
        EXPECT_EQ(compile(isA, client.compiler, none), ErrorCode{});
        EXPECT_EQ(compile(isA, nullptr, client.shader), ErrorCode::Failure);
        EXPECT_TRUE(Ok(client.Compile()));
        // What was prepared for one GPU is not compiled for another.
        KernelClient other(isA ? RenderCoreFamily::FamB : RenderCoreFamily::FamD);
        EXPECT_EQ(compile(isA, other.compiler, client.shader), ErrorCode::Failure);
        EXPECT_TRUE(Ok(client.Compile()));
    }
    for (const ILOpcode opcode : {ILOpcode::None, ILOpcode::Unnamed405}) {
        CShaderInstruction il;
        il.SetHeader(opcode);
        EXPECT_EQ(KernelClient(RenderCoreFamily::FamC).kernel->AddInstruction(il, 0, 0), ErrorCode::Failure);
    }
    KernelClient wide(RenderCoreFamily::FamC);
    wide.input.addressBytes = 6;
    EXPECT_EQ(wide.Compile(), ErrorCode::Failure);
}

} // namespace
} // namespace OXA
