// A runtime of OpenCL, as far as kernels need one. It knows the library by what it exports, but for the
// limits that tests set, and runs the threads of each group as the compile's record says:
//
//     KernelClient client(RenderCoreFamily::FamC);
//     client.DeclareItems(64);
//     client.Write("StoreRaw u0.x = v0.x, v0.x");
//     ASSERT_TRUE(client.Compile());
//     client.Run({4, 1, 1});
#pragma once

#include "frontend/compute_threads.h"
#include "frontend/glcl/compute_kernel.h"
#include "frontend/stage_layout.h"
#include "frontend/vertex_client.h"
#include "opencl.h"
#include "opencl_kernel.h"
#include "profiling_info.h"

#include <algorithm>

namespace OXA::TestTools {

class KernelClient
{
public:
    using Size = std::array<uint32_t, 3>;
    static constexpr unsigned kFirstUAV = 64, kPrivateMemory = 200;

    explicit KernelClient(RenderCoreFamily family, uint16_t revision = 9) : family(family)
    {
        PLATFORM_STR platform = PlatformOf(family);
        platform.revision = revision;
        SBindingTableLayout layout = PlainLayout();
        for (SStageBindingLayout& stage : layout.stages) {
            stage.firstUAV = kFirstUAV;
            stage.lastUAV = kFirstUAV + 7;
            stage.threadGroupMemory = kSharedMemory;
            stage.registerKind21Memory = kPrivateMemory;
        }
        const _SOxaAdapterInfo adapter = AdapterOf(platform);
        if (CreateShaderCompilerOpenCL(platform, OnlyFor(SHADER_TYPE::Compute, layout), &adapter, nullptr,
                                       compiler) &&
            CreateComputeShaderOpenCL(SHADER_VERSION_TYPE::V4, shader))
            kernel = &KernelOf(shader);
        chip_.emplace(KernelChip(Device{platform, adapter}));
    }
    ~KernelClient()
    {
        DeleteOutput();
        DeleteComputeShaderOpenCL(shader);
        DeleteShaderCompilerOpenCL(compiler);
    }
    KernelClient(const KernelClient&) = delete;

    const RenderCoreFamily family;
    CShaderCompiler* compiler = nullptr;
    CComputeShaderIfc* shader = nullptr;
    COpenCLKernelIfc* kernel = nullptr;
    // --- Of the next compile
    SCompilerInputComputeShaderOpenCL_FamC input;
    OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default;

    // So many in a row make a group. Each has its number in v0.x, and all write to one buffer.
    void DeclareItems(uint32_t count)
    {
        kernel->DeclareThreadGroupSize(count, 1, 1);
        kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
        kernel->DeclareUAVRaw(0, false);
    }
    // Threads have so many registers for eight lanes. Most values go through memory then, where most lie far
    // off.
    void LimitRegisters(uint32_t ofEightLanes, uint32_t lanes)
    {
        constexpr uint32_t kFewPlaces = 8; // that messages reach in the usual way
        compiler->hardware.generalRegisters = ofEightLanes * std::min(lanes, 16u) / 8;
        compiler->hardware.spillRegisters = kFewPlaces;
    }
    // Functions that stay ones run in the registers of their callers.
    void ShareRegisters(bool isShared)
    {
        constexpr auto kControl = static_cast<uint32_t>(CompileControl::ConvertSubroutines);
        CComputeShader& program = *static_cast<COpenCLKernel*>(kernel)->shader;
        EXPECT_TRUE(Ok(program.SetCompileControl(kControl, isShared)));
    }
    void Write(const std::string& text)
    {
        const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
        ParseIL(text, *program);
        for (uint32_t i = 0; i < program->GetInstructionCount(); ++i)
            EXPECT_EQ(kernel->AddInstruction(*program->GetInstruction(i), 0, 0), ErrorCode::Success);
    }
    // With counters all over the program. Filters may leave out all threads, which then run a plain kernel.
    void Measure(ProfilingMode mode, bool hasFilters = false, bool areLeftOut = false)
    {
        constexpr CounterKind kKinds[] = {CounterKind::Passage, CounterKind::ChannelMask, CounterKind::Time,
                                          CounterKind::GroupX};
        SShaderProfilingInfo profiling = {};
        profiling.mode = mode;
        profiling.kernelName = "measured";
        profiling.filters = hasFilters;
        profiling.stateMask = areLeftOut ? 0 : ~0u;
        profiling.stateHighField = profiling.stateLowField = 0xFFFF;
        for (uint32_t i = 0; i < SShaderProfilingInfo::kCounters; ++i) {
            profiling.positions[i] = 3 * i;
            profiling.counterKinds[i] = static_cast<uint32_t>(kKinds[i % std::size(kKinds)]);
        }
        profiling.counterCount = SShaderProfilingInfo::kCounters;
        kernel->SetProfiling(profiling.kernelName, 1, &profiling);
        PutThreadRecords(units.surfaces);
    }
    ErrorCode Compile()
    {
        DeleteOutput();
        const ErrorCode status =
            family <= RenderCoreFamily::FamB
                ? CompileComputeShaderOpenCL_FamA(level, compiler, shader, input.ignoresZeroSign,
                                                  input.ignoresNonFinite, input.changesRounding,
                                                  input.fusesMultiplyAdds, false, recordA)
                : CompileComputeShaderOpenCL_FamC(level, compiler, shader, input, recordC);
        if (recordA) {
            Read(*recordA);
            ExpectOwnMap(recordA->common.instructionMaps);
        }
        if (recordC) {
            Read(*recordC);
            ExpectOwnMap(recordC->instructionMaps);
            ownRegistersFirst = recordC->ownRegistersFirst;
        }
        return status;
    }
    // Runtimes keep their kernels, and compile them again. What the first compile leaves there changes
    // nothing, nor does one for other arithmetic and addresses.
    ErrorCode CompileTwice()
    {
        const ErrorCode status = Compile();
        const std::vector<uint8_t> first(code.begin(), code.end());
        if (Ok(status)) {
            const SCompilerInputComputeShaderOpenCL_FamC wanted = input;
            input = {.ignoresZeroSign = !wanted.ignoresZeroSign,
                     .ignoresNonFinite = !wanted.ignoresNonFinite,
                     .changesRounding = !wanted.changesRounding,
                     .fusesMultiplyAdds = !wanted.fusesMultiplyAdds,
                     .addressBytes = 12 - wanted.addressBytes};
            (void)Compile(); // which may not suit the program
            input = wanted;
            EXPECT_EQ(Compile(), status);
            EXPECT_TRUE(std::ranges::equal(code, first));
        }
        return status;
    }
    SCompilerOutputComputeShaderOpenCL_FamA* recordA = nullptr;
    SCompilerOutputComputeShaderOpenCL_FamC* recordC = nullptr;
    // What both have.
    std::span<const uint8_t> code;
    uint32_t width = 0, driverRegisters = 0, constantRegisters = 0, scratchBytes = 0, sharedMemoryBytes = 0,
             privateMemoryBytes = 0;
    bool waitsForThreads = false, ownRegistersFirst = false;

    // --- Of the next run. The kernel finds the numbers of its lanes that it declares an input for.
    Size groupSize = {1, 1, 1};
    Size offset = {};
    uint32_t dimensions = 1; // a bit for each
    bool hasIndex = false;
    uint32_t variableBytes = 0;                        // of shared memory, behind what the record counts
    bool mayCopyUndefined = false;                     // in lanes that a branch leaves out
    std::vector<std::array<uint32_t, 8>> driverValues; // behind the first register
    std::map<uint32_t, Vec4> constants;
    SharedUnits units;
    Surface& Buffer(unsigned uav) { return units.surfaces[kFirstUAV + uav]; }

    // From the first group on, where others went before.
    void Run(const Size& groups, const Size& first = {})
    {
        for (uint32_t z = 0; z < groups[2]; ++z)
            for (uint32_t y = 0; y < groups[1]; ++y)
                for (uint32_t x = 0; x < groups[0]; ++x)
                    RunGroup({first[0] + x, first[1] + y, first[2] + z});
    }
    // One group, whose items have so many bytes of u0 each for their results.
    void RunItems(uint32_t items, uint32_t bytesOfEach = 4)
    {
        groupSize = {items, 1, 1};
        Buffer(0) = Surface::Zeros(bytesOfEach * items);
        Run({1, 1, 1});
    }

private:
    using Register = std::array<uint32_t, 8>;

    void RunGroup(const Size& group)
    {
        constexpr uint32_t kScratch = 0x40000000;
        const uint32_t lanes = groupSize[0] * groupSize[1] * groupSize[2];
        const uint32_t count = (lanes + width - 1) / width;
        units.surfaces[kSharedMemory] = Surface::Zeros(sharedMemoryBytes + variableBytes);
        units.surfaces[kPrivateMemory] = Surface::Zeros(privateMemoryBytes * width * count);
        ThreadGroup threads(code, static_cast<Family>(family), units.Target(), count, ~0u >> (32 - width),
                            ~0u >> (32 - (lanes - (count - 1) * width)));
        threads.barrier = BarrierOf(family);
        threads.hasBarrier = waitsForThreads;
        units.forgivesBounds |= HasEmptyHalf(lanes, width);
        const ScratchPlaces scratch{kScratch, scratchBytes,
                                    compiler->flags.Has(AdapterFeature::CrowdsScratch)};
        for (uint32_t i = 0; i < count; ++i) {
            units.PutScratch(scratch.Of(i), scratchBytes);
            std::vector<Register> payload = SharedRegisters();
            const std::vector<Register> own = OwnRegisters(i * width);
            payload.insert(ownRegistersFirst ? payload.begin() : payload.end(), own.begin(), own.end());
            payload.insert(payload.begin(), ThreadHeader(*threads.barrier, group, scratch, i));
            for (uint32_t reg = 0; reg < payload.size(); ++reg)
                threads[i].SetRegister(reg, payload[reg]);
        }
        threads.Run();
        for (uint32_t i = 0; i < count && !mayCopyUndefined; ++i)
            EXPECT_THAT(threads[i].notes, testing::IsEmpty());
    }

    std::vector<Register> SharedRegisters() const
    {
        std::vector<Register> values = {
            {offset[0], offset[1], offset[2], groupSize[0], groupSize[1], groupSize[2], 0, 0}};
        values.insert(values.end(), driverValues.begin(), driverValues.end());
        values.resize(driverRegisters);
        for (uint32_t pair = 0; pair < 48; ++pair) {
            const auto a = constants.find(2 * pair), b = constants.find(2 * pair + 1);
            if (a == constants.end() && b == constants.end())
                continue;
            Register& reg = values.emplace_back();
            for (uint32_t i = 0; i < 8; ++i)
                if (const auto& from = i < 4 ? a : b; from != constants.end())
                    reg[i] = std::bit_cast<uint32_t>(from->second[i % 4]);
        }
        EXPECT_EQ(values.size(), driverRegisters + constantRegisters);
        return values;
    }

    // Sixteen bits for each lane.
    std::vector<Register> OwnRegisters(uint32_t firstLane) const
    {
        std::vector<Register> values;
        const auto add = [&](auto numberOf) {
            for (uint32_t half = 0; half < std::max(width / 16, 1u); ++half) {
                Register& reg = values.emplace_back();
                for (uint32_t i = 0; i < std::min(width, 16u); ++i)
                    reg[i / 2] |= (numberOf(firstLane + 16 * half + i) & 0xFFFF) << 16 * (i % 2);
            }
        };
        if (hasIndex)
            add([](uint32_t lane) { return lane; });
        if (dimensions & 1)
            add([&](uint32_t lane) { return lane % groupSize[0]; });
        if (dimensions & 2)
            add([&](uint32_t lane) { return lane / groupSize[0] % groupSize[1]; });
        if (dimensions & 4)
            add([&](uint32_t lane) { return lane / groupSize[0] / groupSize[1]; });
        if (dimensions == 0 && ownRegistersFirst)
            values.emplace_back();
        return values;
    }

    template <class Record>
    void Read(const Record& record)
    {
        code = {static_cast<const uint8_t*>(record.kernel), record.kernelBytes};
        EXPECT_EQ(code.size() % 64, 0u); // where another kernel may begin
        width = record.simdWidth;
        driverRegisters = record.driverRegisters;
        constantRegisters = record.constantRegisters;
        scratchBytes = record.scratchBytes;
        sharedMemoryBytes = record.sharedMemoryBytes;
        privateMemoryBytes = record.privateMemoryBytes;
        waitsForThreads = record.waitsForThreads;
    }
    // Measured kernels have a map, those of other widths that were given up have none.
    void ExpectOwnMap(const uint32_t* const (&maps)[3]) const
    {
        for (uint32_t i = 0; i < std::size(maps); ++i)
            EXPECT_TRUE(!maps[i] || 8u << i == width) << i;
    }
    void DeleteOutput()
    {
        DeleteCompilerOutputComputeShaderOpenCL_FamA(recordA);
        DeleteCompilerOutputComputeShaderOpenCL_FamC(recordC);
    }

    std::optional<KernelsFor> chip_;
};

// Compiles for every generation and width.
template <class Write, class Expect>
void ForEachKernel(const Write& write, const Expect& expect)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t width : {0, 8, 16, 32}) {
            SCOPED_TRACE(testing::Message()
                         << "generation " << static_cast<int>(family) << ", width " << width);
            KernelClient client(family);
            ASSERT_TRUE(client.kernel);
            client.kernel->SetRequiredSimdWidth(width);
            write(client);
            ASSERT_EQ(client.CompileTwice(), ErrorCode::Success);
            EXPECT_TRUE(width == 0 || client.width == width) << client.width;
            expect(client);
        }
}

} // namespace OXA::TestTools
