#include "driver/system_routine.h"

#include "device/compiler.h"
#include "direct3d10.h"
#include "direct3d9.h"
#include "opencl.h"
#include "opengl.h"
#include "shared/allocation_failure.h"
#include "shared/kernel/rules.h"
#include "shared/kernel/shared_units.h"
#include "shared/platform.h"

#include <gmock/gmock.h>

#include <cstring>

namespace OXA {
namespace {

using TestTools::Family;
using TestTools::KernelChip;
using TestTools::KernelsFor;
using TestTools::NativeThread;
using TestTools::SharedUnits;
using TestTools::Surface;

using enum SYSTEM_THREAD_MODE_ENUM;
constexpr auto kBoth =
    static_cast<SYSTEM_THREAD_MODE_ENUM>(uint32_t(SaveAndRestore) | uint32_t(PrebuiltKernel));
constexpr uint32_t kSurface = 7;
constexpr uint32_t kPaddingBytes = 512;

RefPtr<CShaderCompiler> CompilerFor(PLATFORM_STR platform, const SBindingTableLayout* layout = nullptr)
{
    return CShaderCompiler::Create(layout ? COMPILER_CLIENT_TYPE::OpenCL : COMPILER_CLIENT_TYPE::Direct3D12,
                                   platform, {}, layout);
}

std::span<const uint8_t> CodeOf(SSystemRoutine& routine)
{
    CChunkBuffer& bytes = routine.code.Bytes();
    return {static_cast<const uint8_t*>(bytes.Flatten()), bytes.Size() - kPaddingBytes};
}

// A thread in the middle of a program.
struct InterruptedThread
{
    static constexpr unsigned kAddress = 0x10, kAccumulator = 0x20, kState = 0x70, kControl = 0x80,
                              kPointer = 0xa0, kNotification = 0x90, kScratch = 0xf0, kTime = 0xc0;

    InterruptedThread(std::span<const uint8_t> code, RenderCoreFamily family, SharedUnits& units)
        : thread(code, static_cast<Family>(family), units.Target(), 0x5A)
    {
        for (unsigned reg = 0; reg < 128; ++reg)
            for (unsigned i = 0; i < 8; ++i)
                values[reg][i] = reg << 16 | i << 8 | 0x31;
        for (unsigned reg = 0; reg < 128; ++reg)
            thread.SetRegister(reg, values[reg]);
        for (const unsigned reg : {kState, kControl, kNotification, kScratch, kTime, 0xb0u, 0x60u})
            thread.SetArchitecture(reg, 0, 0);
        thread.SetArchitecture(kState, 0, kUnit << 8 | kThread);
        for (unsigned i = 0; i < 4; ++i)
            thread.SetArchitecture(kAddress, i, 0x100 + i);
        for (unsigned i = 0; i < 8; ++i)
            thread.SetArchitecture(kAccumulator, i, 0x3f800000 + i);
        thread.SetFlag(0, 0x1234);
        thread.SetFlag(1, 0x5678);
    }

    void ExpectRegister(unsigned reg, std::array<uint32_t, 8> actual) const
    {
        if (reg == 0) // shaders leave the element to the routine
            actual[4] = values[reg][4];
        EXPECT_EQ(actual, values[reg]) << reg;
    }

    static constexpr unsigned kUnit = 3, kThread = 2;
    std::array<std::array<uint32_t, 8>, 128> values;
    NativeThread thread;
};

TEST(SystemRoutine, ShowsTheDriverWhatAThreadHoldsAndRestoresIt)
{
    const struct
    {
        RenderCoreFamily family;
        uint32_t surface;
        bool hasExtraMemory;
    } kCases[] = {{RenderCoreFamily::FamA, kSurface, true},
                  {RenderCoreFamily::FamA, kNoSaveSurface, true},
                  {RenderCoreFamily::FamB, kSurface, false},
                  {RenderCoreFamily::FamC, kSurface, true},
                  {RenderCoreFamily::FamD, kSurface, true}};
    for (const auto& [family, surface, hasExtraMemory] : kCases) {
        SCOPED_TRACE(testing::Message() << "family " << uint32_t(family) << " surface " << surface);
        const auto compiler = CompilerFor(TestTools::PlatformOf(family));
        ASSERT_TRUE(compiler);
        compiler->flags.workarounds.Set(Workaround::SystemRoutineExtraArea, hasExtraMemory);
        SSystemRoutine routine;
        ASSERT_TRUE(Ok(BuildSystemRoutine(*compiler, SaveAndRestore, surface, {}, routine)));

        SharedUnits units;
        const std::span<const uint8_t> code = CodeOf(routine);
        InterruptedThread program(code, family, units);
        const uint32_t threads = compiler->hardware.threadsPerUnit;
        units.surfaces[kSurface] = Surface::Zeros(
            threads * compiler->hardware.unitsWithSaveArea * routine.threadBytes + routine.extraBytes);
        std::vector<uint8_t>& memory = units.memory[program.values[0][5] & ~0x3FFu];
        memory.resize(routine.threadBytes);
        uint8_t* const area =
            surface == kSurface
                ? &units.surfaces[kSurface]
                       .bytes[(InterruptedThread::kUnit * threads + InterruptedThread::kThread) *
                              size_t{routine.threadBytes}]
                : memory.data();
        const auto saved = [&](size_t byte) {
            uint32_t value;
            std::memcpy(&value, area + byte, 4);
            return value;
        };

        program.thread.SetArchitecture(InterruptedThread::kControl, 1, 0xFF000011);

        // The driver looks at the area while the thread waits, and may change what it finds.
        bool hasWaited = false;
        constexpr unsigned kChanged = 9;
        program.thread.trace = [&](const NativeThread&, const TestTools::Instruction& instruction) {
            if (instruction.opcode != 48)
                return;
            hasWaited = true;
            for (unsigned reg = 0; reg < 128; ++reg) {
                std::array<uint32_t, 8> row;
                std::memcpy(&row, area + 32 * reg, sizeof row);
                program.ExpectRegister(reg, row);
            }
            EXPECT_EQ(saved(0x1000), 0x100u); // address register
            EXPECT_EQ(saved(0x1020), 0x1234u);
            EXPECT_EQ(saved(0x1024), 0x5678u);
            if (surface == kSurface) {
                EXPECT_EQ(saved(0x103c), 0x5Au); // enabled channels
            }
            EXPECT_EQ(saved(0x1040), uint32_t{InterruptedThread::kUnit << 8 | InterruptedThread::kThread});
            EXPECT_EQ(saved(0x10e0), 0x3f800000u); // accumulator
            const uint32_t value = 42;
            std::memcpy(area + 32 * kChanged, &value, 4);
        };
        const KernelsFor chip(KernelChip(compiler->platform, compiler->flags.workarounds));
        program.thread.RunTo(static_cast<uint32_t>(code.size()));
        EXPECT_TRUE(hasWaited);
        program.values[kChanged][0] = 42;
        for (unsigned reg = 0; reg < 128; ++reg)
            program.ExpectRegister(reg, program.thread.Register(reg));
        EXPECT_EQ(program.thread.Flag(0), 0x1234u);
        EXPECT_EQ(program.thread.Flag(1), 0x5678u);
        EXPECT_EQ(program.thread.Architecture(InterruptedThread::kControl, 1),
                  surface == kSurface ? 0x11u : 0x0F000011u); // exceptions that are over
        EXPECT_EQ(program.thread.Architecture(InterruptedThread::kAddress, 2), 0x102u);
        EXPECT_EQ(program.thread.Architecture(InterruptedThread::kAccumulator, 5), 0x3f800005u);
    }
}

// The last threads of a chip save their registers far behind the first ones: units have gaps between them.
TEST(SystemRoutine, HasRoomForTheLastThreadOfTheChip)
{
    struct Chip
    {
        RenderCoreFamily family;
        uint32_t features, units;
        uint32_t lastUnit; // slice, row and place
    };
    constexpr uint32_t kLevel9 = 1 << 9;
    constexpr Chip kChips[] = {{RenderCoreFamily::FamA, 0, 0, 15},
                               {RenderCoreFamily::FamB, 0, 0, 63},
                               {RenderCoreFamily::FamC, 0, 0, 1 << 6 | 7 << 3 | 3},
                               {RenderCoreFamily::FamC, 0, 72, 2 << 6 | 7 << 3 | 3},
                               {RenderCoreFamily::FamD, kLevel9, 0, 2 << 6 | 7 << 3 | 3},
                               {RenderCoreFamily::FamD, 0, 90, 3 << 6 | 7 << 3 | 3}};
    for (const Chip& chip : kChips) {
        SCOPED_TRACE(testing::Message()
                     << "family " << uint32_t(chip.family) << ", " << chip.units << " units");
        _SOxaAdapterInfo adapter = {};
        adapter.features = chip.features;
        adapter.executionUnits = chip.units;
        adapter.threads = 7 * chip.units;
        const auto compiler = CShaderCompiler::Create(COMPILER_CLIENT_TYPE::Direct3D12,
                                                      TestTools::PlatformOf(chip.family), adapter, nullptr);
        SSystemThreadKernelOutput* output = nullptr;
        ASSERT_TRUE(Ok(CreateSystemThreadKernel(compiler.Get(), SaveAndRestore, kSurface, output)));
        SharedUnits units;
        units.surfaces[kSurface] = Surface::Zeros(output->savedBytes);
        InterruptedThread program({static_cast<const uint8_t*>(output->kernel), output->kernelBytes},
                                  chip.family, units);
        program.thread.SetArchitecture(InterruptedThread::kState, 0,
                                       chip.lastUnit << 8 | (compiler->hardware.threadsPerUnit - 1));
        program.thread.RunTo(output->kernelBytes - kPaddingBytes);
        for (unsigned reg = 0; reg < 128; ++reg)
            program.ExpectRegister(reg, program.thread.Register(reg));
        EXPECT_THAT(program.thread.notes, testing::IsEmpty());
        DeleteSystemThread(output);
    }
}

TEST(SystemRoutine, TakesThePrebuiltPartOfThePlatformAndItsRevision)
{
    // Each kernel is one instruction that tells it from the others.
    alignas(16) unsigned char contents[7][16] = {{1}, {2}, {3}, {4}, {5}, {6}, {7}};
    const SResource resources[] = {{"ELSE", "NEB_FFFF", contents[0]}, {"PESR", "NEB_000G", contents[0]},
                                   {"PESR", "NEB_", contents[0]},     {"PESR", "NEBULA_FFFF", contents[0]},
                                   {"PESR", "NEB_0001", contents[1]}, {"PESR", "NEB_0006", contents[2]},
                                   {"PESR", "NEB_0008", contents[3]}, {"PESR", "NEB_FFF0", contents[4]},
                                   {"PESR", "TUL_FFFF", contents[5]}, {"PESR", "_FFFF", contents[0]},
                                   {"PESR", "KR_FFFF", contents[6]}};
    const auto find = [&](ProductFamily product, RenderCoreFamily family, uint16_t revision) -> int {
        PLATFORM_STR platform = TestTools::PlatformOf(family);
        platform.product = product;
        platform.revision = revision;
        const auto compiler = CompilerFor(platform);
        SSystemRoutine routine;
        if (!Ok(BuildSystemRoutine(*compiler, PrebuiltKernel, kNoSaveSurface, resources, routine)))
            return -1;
        EXPECT_EQ(CodeOf(routine).size(), 16u);
        return CodeOf(routine)[0];
    };
    const struct
    {
        uint16_t revision;
        int kernel;
    } kCases[] = {{0, 2}, {1, 3}, {2, 3}, {3, 4}, {5, 5}, {15, 5}, {16, -1}};
    for (const auto& [revision, kernel] : kCases)
        EXPECT_EQ(find(ProductFamily::NEB, RenderCoreFamily::FamC, revision), kernel) << revision;
    EXPECT_EQ(find(ProductFamily::TUL, RenderCoreFamily::FamD, 3), 6);
    EXPECT_EQ(find(ProductFamily::OSK, RenderCoreFamily::FamD, 3), -1);
    EXPECT_EQ(find(ProductFamily::KRT, RenderCoreFamily::FamB, 3), 7) << "a name may be short";
}

// With both parts the exception decides, and each finds the program's flags.
TEST(SystemRoutine, ChoosesBetweenItsPartsByTheException)
{
    const struct
    {
        RenderCoreFamily family;
        ProductFamily product;
        std::string_view prebuilt;
    } kCases[] = {{RenderCoreFamily::FamB, ProductFamily::KRT, "KRT_FFFF"},
                  {RenderCoreFamily::FamC, ProductFamily::NEB, "NEB_FFFF"}};
    for (const auto& [family, product, name] : kCases) {
        const auto compiler = CompilerFor(TestTools::Platform(family, product));
        // The prebuilt part is the routine that does nothing, of the same system.
        SSystemRoutine nothing;
        ASSERT_TRUE(Ok(BuildSystemRoutine(*compiler, SYSTEM_THREAD_MODE_ENUM{}, 0, {}, nothing)));
        const SResource prebuilt[] = {{"PESR", name, CodeOf(nothing)}};
        SSystemRoutine routine;
        ASSERT_TRUE(Ok(BuildSystemRoutine(*compiler, kBoth, kSurface, prebuilt, routine)));
        for (const uint32_t exception : {0x01000000u, 0x02000000u, 0x04000000u, 0u}) {
            SCOPED_TRACE(exception);
            SharedUnits units;
            units.surfaces[kSurface] = Surface::Zeros(4 << 20);
            const std::span<const uint8_t> code = CodeOf(routine);
            InterruptedThread program(code, family, units);
            program.thread.SetArchitecture(InterruptedThread::kControl, 1, exception | 0x11);
            bool hasWaited = false;
            program.thread.trace = [&](const NativeThread&, const TestTools::Instruction& instruction) {
                hasWaited |= instruction.opcode == 48;
            };
            // The generated part leaves with its last instruction.
            const auto end = static_cast<uint32_t>(code.size());
            program.thread.RunTo(end - 16 - static_cast<uint32_t>(CodeOf(nothing).size()));
            if (!hasWaited)
                program.thread.RunTo(end);
            EXPECT_EQ(hasWaited, (exception & 0x03000000) == 0);
            EXPECT_EQ(program.thread.Flag(0), 0x1234u);
            EXPECT_EQ(program.thread.Architecture(InterruptedThread::kControl, 1), 0x11u);
        }
    }
}

TEST(SystemRoutine, ReachesEveryClientWithTheMemoryItNeeds)
{
    SBindingTableLayout layout = {};
    for (SStageBindingLayout& stage : layout.stages)
        stage.systemRoutine = kSurface;
    const auto compiler = CompilerFor(TestTools::PlatformOf(RenderCoreFamily::FamC), &layout);
    ASSERT_TRUE(compiler);
    const SHardwareInfo& hardware = compiler->hardware;

    SSystemThreadKernelOutput* output = nullptr;
    ASSERT_EQ(CreateSystemThread(compiler.Get(), SaveAndRestore, output), 1);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(output->kernel) % 16, 0u);
    EXPECT_EQ(output->prebuiltBytes, 0u);
    EXPECT_GE(output->savedBytes, 6144 * hardware.threadsPerUnit * hardware.unitsWithSaveArea);
    DeleteSystemThread(output);
    EXPECT_EQ(output, nullptr);

    // The first generation saves registers even for those who ask for the prebuilt part alone.
    const auto first = CompilerFor(TestTools::PlatformOf(RenderCoreFamily::FamA));
    ASSERT_EQ(CreateSystemThread(first.Get(), PrebuiltKernel, output), 1);
    EXPECT_EQ(output->prebuiltBytes, 0u);
    EXPECT_GE(output->savedBytes, 4416 * first->hardware.threadsPerUnit * first->hardware.unitsWithSaveArea);
    DeleteSystemThread(output);

    SSystemThreadKernelOutputOpenCL_FamC* record = nullptr;
    ASSERT_TRUE(Ok(CreateSystemThreadOpenCL_FamC(SaveAndRestore, compiler.Get(), record)));
    EXPECT_EQ(record->savedBytesOfThread, 6144u);
    DeleteSystemThreadOpenCL_FamC(record);

    // OpenCL's runtime tells apart why it has none.
    const auto codeOf = [](ErrorCode status) { return static_cast<uint32_t>(status); };
    EXPECT_EQ(codeOf(CreateSystemThreadOpenCL_FamC(PrebuiltKernel, compiler.Get(), record)), 6u);
    EXPECT_EQ(record, nullptr);
    EXPECT_EQ(codeOf(CreateSystemThreadOpenCL_FamC(PrebuiltKernel, nullptr, record)), 2u);
    TestTools::ForEachAllocationFailure([&] {
        const ErrorCode status = CreateSystemThreadOpenCL_FamC(compiler.Get(), SaveAndRestore, output);
        EXPECT_EQ(codeOf(status), output ? 1u : 2u);
        DeleteSystemThread(output);
    });

    // The library has no prebuilt kernel, and a mode without a part asks for nothing.
    EXPECT_EQ(CreateSystemThread(compiler.Get(), PrebuiltKernel, output), 0);
    EXPECT_EQ(CreateSystemThread(compiler.Get(), SYSTEM_THREAD_MODE_ENUM{}, output), 0);
    EXPECT_EQ(output, nullptr);

    // Stages must agree on the surface, unless the client names one that the hardware has.
    const_cast<SBindingTableLayout&>(compiler->layout).stages[2].systemRoutine = kSurface + 1;
    EXPECT_EQ(CreateSystemThread(compiler.Get(), SaveAndRestore, output), 0);
    EXPECT_FALSE(Ok(CreateSystemThreadOpenCL_FamC(SaveAndRestore, compiler.Get(), record)));
    EXPECT_FALSE(Ok(CreateSystemThreadKernel(compiler.Get(), SaveAndRestore,
                                             hardware.lastBindingTableIndex + 1, output)));
    EXPECT_TRUE(Ok(CreateSystemThreadKernel(compiler.Get(), SaveAndRestore, kSurface, output)));
    DeleteSystemThread(output);

    // They may also agree on none, where the thread's header says where to save it.
    for (SStageBindingLayout& stage : layout.stages)
        stage.systemRoutine = kNoSaveSurface;
    const auto without = CompilerFor(TestTools::PlatformOf(RenderCoreFamily::FamC), &layout);
    EXPECT_TRUE(Ok(CreateSystemThreadOpenCL_FamC(SaveAndRestore, without.Get(), record)));
    DeleteSystemThreadOpenCL_FamC(record);
    EXPECT_EQ(CreateSystemThread(without.Get(), SaveAndRestore, output), 0);
}

// Only those of version 12 know the surface better than the compiler's layout.
TEST(SystemRoutine, ReachesDriversOfDirect3D)
{
    SBindingTableLayout layout = {};
    for (SStageBindingLayout& stage : layout.stages)
        stage.systemRoutine = kSurface;
    constexpr RenderCoreFamily kFamily = RenderCoreFamily::FamC;
    const PLATFORM_STR platform = TestTools::PlatformOf(kFamily);
    const _SOxaAdapterInfo adapter = {};
    SD3D9CompilerFunctions table9 = {};
    SD3D10CompilerFunctions table10 = {};
    SD3D12CompilerFunctions table12 = {};
    SOpenCompiler9Args arguments9 = {};
    arguments9.renderCore = kFamily;
    arguments9.functions = &table9;
    OpenCompiler9(&arguments9);
    SOpenCompilerArgs arguments = {};
    arguments.renderCore = kFamily;
    arguments.functions = &table10;
    OpenCompiler10(&arguments);
    arguments.functions = &table12;
    OpenCompiler12(&arguments);
    SD3D9CompilerHandle* compiler9 = nullptr;
    CShaderCompiler *compiler10 = nullptr, *compiler12 = nullptr;
    ASSERT_TRUE(table9.createCompiler(&platform, &layout, &adapter, 2, &compiler9));
    ASSERT_TRUE(table10.createCompiler(&platform, &layout, &adapter, &compiler10));
    ASSERT_TRUE(table12.createCompiler(&platform, nullptr, &adapter, &compiler12));

    SSystemThreadKernelOutput* outputs[3] = {};
    EXPECT_EQ(table9.createSystemThread(compiler9, &outputs[0]), 1);
    EXPECT_TRUE(table10.createSystemThread(compiler10, SaveAndRestore, &outputs[1]));
    EXPECT_TRUE(table12.createSystemThread(compiler12, SaveAndRestore, kSurface, &outputs[2]));
    const auto codeOf = [](const SSystemThreadKernelOutput& output) {
        return std::string(static_cast<const char*>(output.kernel), output.kernelBytes);
    };
    for (const SSystemThreadKernelOutput* output : outputs) {
        ASSERT_TRUE(output);
        EXPECT_EQ(codeOf(*output), codeOf(*outputs[0]));
    }
    table9.deleteSystemThread(&outputs[0]);
    table10.deleteSystemThread(&outputs[1]);
    table12.deleteSystemThread(&outputs[2]);
    EXPECT_THAT(outputs, testing::Each(nullptr));
    table9.deleteCompiler(&compiler9);
    table10.deleteCompiler(&compiler10);
    table12.deleteCompiler(&compiler12);
}

} // namespace
} // namespace OXA
