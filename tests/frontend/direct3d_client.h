// A driver of Direct3D 10 and 11, as far as vertex shaders need one. It knows the library only by what it
// exports, and runs kernels as the compile's record says:
//
//     Direct3DClient client(RenderCoreFamily::FamA);
//     ASSERT_TRUE(client.CompileVertexShader(program.Tokens()));
//     client.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
//     client.buffers[0] = {Vec4{1, 0, 0, 0}};
//     const Vertices vertices = client.Run();
#pragma once

#include "direct3d10.h"
#include "frontend/compute_threads.h"
#include "frontend/gathered_constants.h"
#include "frontend/record_checks.h"
#include "frontend/thread_records.h"
#include "shared/kernel/rules.h"
#include "shared/platform.h"
#include "shared/vertices.h"

#include <gmock/gmock.h>

#include <cstring>
#include <map>
#include <optional>
#include <vector>

namespace OXA::TestTools {

// Places in the binding table. Together with the lengths in Direct3DLayout they make ranges that
// don't overlap: 16 to 31 for constant buffers, 40 to 71 for resources, 80 to 87 for views and 100
// to 107 for their counters. A kernel that mixes up two kinds therefore reaches a wrong surface
// and not a right one by chance.
constexpr uint32_t kFirstConstantBuffer = 16;
constexpr uint32_t kFirstResource = 40;
constexpr uint32_t kFirstView = 80;
constexpr uint32_t kFirstCounter = 100; // FamA: of the views
// Counted from the first constant buffer, so it lies at place 30. If a record has immediate
// constants, they take this slot from what the client put into buffers[14].
constexpr uint32_t kImmediateConstantSlot = 14;

inline SBindingTableLayout Direct3DLayout()
{
    SBindingTableLayout layout = {};
    for (SStageBindingLayout& stage : layout.stages) {
        stage.firstConstantBuffer = kFirstConstantBuffer;
        // The last places are part of their ranges: 16 to 31 are sixteen buffers, as many as
        // PutConstantBuffers fills.
        stage.lastConstantBuffer = kFirstConstantBuffer + 15;
        stage.immediateConstantSlot = kImmediateConstantSlot;
        stage.interfaceCallSlot = 15;
        stage.firstResource = kFirstResource;
        stage.lastResource = kFirstResource + 31;
        stage.firstUAV = kFirstView;
        stage.lastUAV = kFirstView + 7;
        stage.firstSecondaryUAV = kFirstCounter;
        stage.lastSecondaryUAV = kFirstCounter + 7;
        stage.lastRenderTarget = 7;
        PlaceThreadRecords(stage);
        stage.threadGroupMemory = kSharedMemory;
    }
    return layout;
}

// Threads of vertex kernels, as their records say, and what kernels of any stage find in buffers.
class Direct3DThreads
{
public:
    explicit Direct3DThreads(RenderCoreFamily family) : family(family) {}

    const RenderCoreFamily family;

    // Of the next run. What is missing is 0.
    std::map<uint32_t, std::array<Vec4, 2>> inputs; // of the two vertices
    // By slot and not by place: slot 0 lies at firstConstantBuffer. A slot that isn't here counts
    // as a buffer without rows.
    std::map<uint32_t, std::vector<Vec4>> buffers;
    uint32_t firstConstantBuffer = kFirstConstantBuffer, firstResource = kFirstResource; // of the layout
    std::map<uint32_t, Texture> textures;
    std::vector<uint32_t> prepared; // that a pipeline of Direct3D 12 puts behind the constants
    std::optional<PipelinePlaces> pipeline;
    std::map<uint64_t, std::vector<uint8_t>> memory;
    bool forgivesBounds = false;          // reads of buffers, see SharedUnits
    std::map<unsigned, Surface> surfaces; // by their place in the binding table, as the last run left them
    // With 1, the second vertex's handle and inputs are noise, so that a kernel that uses them
    // anyway is found out.
    uint32_t vertices = kMostVertices;    // that a thread has
    bool hasLongBuffer = false;           // Direct3D 9: rows 256 and up of buffer 0 are gathered as buffer 1

    // The client's own constants lie in front of those of the program.
    Vertices Run(const SCompilerOutputVertexShader_FamA& record, std::vector<float> payload = {},
                 std::optional<size_t> rows = {})
    {
        constexpr uint32_t kScratch = 0x5400, kFirstHandle = 0x100;
        // Made anew for each run from what the client holds. Of what the kernel changes, only the
        // surfaces are taken back at the end.
        SharedUnits units;
        units.memory = memory;
        units.pipeline = pipeline;
        units.forgivesBounds = forgivesBounds;
        units.surfaces = surfaces;
        units.PutScratch(kScratch, record.scratchBytes);
        // Follows the copy of the surfaces, which would otherwise replace the constant buffers
        // with those of the last run.
        PutConstantBuffers(record.common, units);
        for (const auto& [number, texture] : textures)
            units.textures[firstResource + number] = texture;
        NativeThread thread({static_cast<const uint8_t*>(record.kernel), record.kernelBytes},
                            static_cast<Family>(family), units.Target(), LanesOf(vertices, IsScalar(record)));
        thread.hasInfinities = !record.isOfDirect3D9;
        // Comes before the header and the payload are set, so that it can't overwrite them.
        FillRegisters(thread);
        thread.SetRegister(
            0, StageHeader(kFirstHandle, vertices == 1 ? Noise() : kFirstHandle + 1, 0, kScratch));

        // The payload has a fixed order that the kernel counts on: the client's own constants, the
        // gathered ones, the prepared values, and then the inputs. To put anything in between
        // moves all that follows.
        const std::vector<float> gathered = GatheredConstants(record.common);
        payload.insert(payload.end(), gathered.begin(), gathered.end());
        // These are bits and not numbers, so they are carried over as they are. A conversion to
        // float would change them.
        for (const uint32_t value : prepared)
            payload.push_back(std::bit_cast<float>(value));
        const bool isScalar = IsScalar(record);
        // Only declared inputs take up room, in the order of their numbers, with four floats of
        // the first vertex and then four of the second. With declaredInputs of 0b101, input 0 and
        // input 2 follow each other directly as 16 floats. Inputs that the test didn't set are 0.
        // Scalar kernels get theirs further below.
        for (uint32_t i = 0; i < SCompilerOutputCommon::kInputs && !isScalar; ++i)
            if (record.common.declaredInputs >> i & 1)
                for (uint32_t vertex = 0; vertex < 2; ++vertex)
                    for (const float value : inputs[i][vertex])
                        payload.push_back(vertex < vertices ? value : std::bit_cast<float>(Noise()));
        // Fills the last register up with noise: 20 floats become 24, which are three registers.
        payload.resize((payload.size() + 7) / 8 * 8, std::bit_cast<float>(Noise()));
        for (uint32_t i = 0; i < payload.size() / 8; ++i)
            thread.SetFloats(record.payloadStart + i, std::span<const float>(&payload[i * 8], 8));
        // Scalar kernels have their inputs in the registers behind the constants. The payload has
        // been rounded to whole registers by now, so its size tells the first free one.
        if (isScalar)
            FillScalarVertices(thread, units, inputs, record,
                               record.payloadStart + static_cast<uint32_t>(payload.size()) / 8, vertices);
        thread.Run();
        // The next run begins with what this one wrote, and tests can look at it in between.
        surfaces = units.surfaces;
        EXPECT_THAT(thread.notes, testing::IsEmpty());
        ExpectBindingsOf(record, units, family);
        ExpectSizesOf(record, units, isScalar);
        return Vertices(units, rows.value_or(CountRows(record)), vertices);
    }

    // --- The same for all stages: what the record asks the driver for.
    void PutConstantBuffers(const SCompilerOutputCommon& record, SharedUnits& units) const
    {
        PutConstantBuffers(record, units, firstConstantBuffer);
    }
    void PutConstantBuffers(const SCompilerOutputCommon& record, SharedUnits& units, uint32_t first) const
    {
        // All sixteen slots get a surface, even those without rows. It has at least 4096 bytes,
        // which are 256 rows, and more if the buffer is longer: 300 rows take 4800 bytes.
        for (uint32_t slot = 0; slot < 16; ++slot) {
            const std::vector<Vec4> rows = BufferAt(record, slot);
            std::vector<uint8_t>& bytes = units.surfaces[first + slot].bytes;
            bytes.resize(std::max<size_t>(rows.size() * sizeof(Vec4), 4096));
            std::ranges::copy(std::as_bytes(std::span(rows)), reinterpret_cast<std::byte*>(bytes.data()));
        }
    }
    // In front of the inputs.
    std::vector<float> GatheredConstants(const SCompilerOutputCommon& record) const
    {
        // The qualified name is needed: without it, the call would find this method and not the
        // free function.
        return TestTools::GatheredConstants(record, [&](uint32_t slot) {
            std::vector<Vec4> rows = BufferAt(record, hasLongBuffer ? 0 : slot);
            // Row 256 of buffer 0 becomes row 0 of slot 1, so 300 rows leave 44. Buffer 0 needs at
            // least 256 rows when slot 1 is asked for, since the erased range has to exist.
            if (hasLongBuffer && slot == 1)
                rows.erase(rows.begin(), rows.begin() + 256);
            return rows;
        });
    }

private:
    bool IsScalar(const SCompilerOutputVertexShader_FamA& record) const
    {
        // Only from FamC on is the record of the larger type that has isScalar, so the family has
        // to be compared before the cast.
        return family >= RenderCoreFamily::FamC &&
               static_cast<const SCompilerOutputVertexShader_FamC&>(record).isScalar;
    }

    std::vector<Vec4> BufferAt(const SCompilerOutputCommon& record, uint32_t slot) const
    {
        if (slot == kImmediateConstantSlot && record.immediateConstants) {
            // Counts whole rows, while the copy takes all bytes. The size in the record therefore
            // has to be a multiple of 16.
            std::vector<Vec4> rows(record.immediateConstantBytes / sizeof(Vec4));
            std::memcpy(rows.data(), record.immediateConstants, record.immediateConstantBytes);
            return rows;
        }
        const auto found = buffers.find(slot);
        return found == buffers.end() ? std::vector<Vec4>() : found->second;
    }
};

inline SD3D10Signature SignatureOf(const std::vector<SD3D10SignatureElement>& elements)
{
    // Points into the vector, which has to live, and keep its size, as long as the signature is
    // used.
    return {elements.data(), static_cast<uint32_t>(elements.size())};
}

// Adds the compiler to the threads: it compiles a vertex shader, keeps the one record of the last
// compile and runs that. Tests of other stages call the function table themselves, and use the
// inherited buffers to set up what their kernels read.
class Direct3DClient : public Direct3DThreads
{
public:
    explicit Direct3DClient(RenderCoreFamily family, uint32_t interfaceVersion = 0,
                            std::optional<uint16_t> revision = {},
                            const SBindingTableLayout& layout = Direct3DLayout())
        : Direct3DThreads(family)
    {
        SOpenCompilerArgs arguments = {};
        arguments.interfaceVersion = interfaceVersion;
        arguments.renderCore = family;
        arguments.functions = &functions;
        OpenCompiler10(&arguments);
        PLATFORM_STR platform = PlatformOf(family);
        platform.revision = revision.value_or(platform.revision);
        // A test may pass a layout of its own, so the threads take their places from it and not
        // from the defaults.
        firstConstantBuffer = layout[SHADER_TYPE::Vertex].firstConstantBuffer;
        firstResource = layout[SHADER_TYPE::Vertex].firstResource;
        const _SOxaAdapterInfo adapter = AdapterOf(platform);
        EXPECT_TRUE(functions.createCompiler(&platform, &layout, &adapter, &compiler));
        chip_.emplace(KernelChip(Device{platform, adapter}));
    }
    ~Direct3DClient()
    {
        // Also called if nothing was compiled, with output still null.
        functions.deleteVertexOutput(&output);
        functions.deleteCompiler(&compiler);
        EXPECT_EQ(compiler, nullptr);
    }
    Direct3DClient(const Direct3DClient&) = delete;

    SD3D10CompilerFunctions functions = {};
    CShaderCompiler* compiler = nullptr;
    SCompilerOutputCommon* output = nullptr; // of a vertex shader

    bool CompileVertexShader(const uint32_t* program, OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default,
                             const SShaderProfilingInfo* profiling = nullptr)
    {
        // Releases the last record before output is written again. References from Record() end
        // here.
        functions.deleteVertexOutput(&output);
        const bool isCompiled =
            functions.compileVertexShader(compiler, program, nullptr, profiling, level, nullptr, &output);
        // A record has to exist exactly when the compile says that it succeeded.
        EXPECT_EQ(isCompiled, output != nullptr);
        return isCompiled;
    }
    const SCompilerOutputVertexShader_FamA& Record() const
    {
        return *reinterpret_cast<const SCompilerOutputVertexShader_FamA*>(output);
    }
    // Hides the Run of the base class. For a payload or a number of rows of one's own, call
    // Direct3DThreads::Run with Record(). Either way a compile has to have succeeded before.
    Vertices Run() { return Direct3DThreads::Run(Record()); }

private:
    std::optional<KernelsFor> chip_;
};

} // namespace OXA::TestTools
