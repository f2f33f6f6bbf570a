// The tables of functions that drivers get, and what stands behind them.
#include "device/compiler.h"
#include "driver/compute_output.h"
#include "driver/pixel_output.h"
#include "driver/vertex_output.h"
#include "frontend/d3d10/shader_input.h"
#include "shader/compute_compile_state.h"
#include "shader/compute_shader.h"
#include "shader/domain_shader.h"
#include "shader/function_offsets.h"
#include "shader/geometry_shader.h"
#include "shader/hull_shader.h"
#include "shader/pixel_compile_state.h"
#include "shader/pixel_shader.h"
#include "shader/vertex_compile_state.h"
#include "shader/vertex_shader.h"

#include <cstring>
#include <iterator>

namespace OXA {
namespace {

// --- Compilers

bool CreateCompiler(COMPILER_CLIENT_TYPE client, const PLATFORM_STR* platform,
                    const SBindingTableLayout* layout, const _SOxaAdapterInfo* adapter,
                    CShaderCompiler** compiler)
{
    if (!platform || !adapter)
        return false;
    *compiler = CShaderCompiler::Create(client, *platform, *adapter, layout).Detach();
    return *compiler;
}

bool CreateCompilerD3D10(const PLATFORM_STR* platform, const SBindingTableLayout* layout,
                         const _SOxaAdapterInfo* adapter, CShaderCompiler** compiler)
{
    return layout && CreateCompiler(COMPILER_CLIENT_TYPE::Direct3D10, platform, layout, adapter, compiler);
}

bool CreateCompilerD3D12(const PLATFORM_STR* platform, const void*, const _SOxaAdapterInfo* adapter,
                         CShaderCompiler** compiler)
{
    return CreateCompiler(COMPILER_CLIENT_TYPE::Direct3D12, platform, nullptr, adapter, compiler);
}

void DeleteCompiler(CShaderCompiler** compiler)
{
    RefPtr<CShaderCompiler>::Adopt(std::exchange(*compiler, nullptr));
}

// --- Records. Drivers hold them by what they have in common.

template <class Output>
Output* RecordOf(SCompilerOutputCommon* common);
template <>
SCompilerOutputVertexShader_FamA* RecordOf(SCompilerOutputCommon* common)
{
    return reinterpret_cast<SCompilerOutputVertexShader_FamA*>(common);
}
template <>
SCompilerOutputVertexShader_FamC* RecordOf(SCompilerOutputCommon* common)
{
    return static_cast<SCompilerOutputVertexShader_FamC*>(RecordOf<SCompilerOutputVertexShader_FamA>(common));
}
template <>
SCompilerOutputVertexShader_FamD* RecordOf(SCompilerOutputCommon* common)
{
    return static_cast<SCompilerOutputVertexShader_FamD*>(RecordOf<SCompilerOutputVertexShader_FamA>(common));
}
template <>
SCompilerOutputPixelShader_FamA* RecordOf(SCompilerOutputCommon* common)
{
    return reinterpret_cast<SCompilerOutputPixelShader_FamA*>(common);
}
template <>
SCompilerOutputPixelShader_FamC* RecordOf(SCompilerOutputCommon* common)
{
    return static_cast<SCompilerOutputPixelShader_FamC*>(RecordOf<SCompilerOutputPixelShader_FamA>(common));
}
template <>
SCompilerOutputPixelShader_FamD* RecordOf(SCompilerOutputCommon* common)
{
    return static_cast<SCompilerOutputPixelShader_FamD*>(RecordOf<SCompilerOutputPixelShader_FamA>(common));
}

template <class Output>
void DeleteVertex(SCompilerOutputCommon** output)
{
    Output* record = RecordOf<Output>(std::exchange(*output, nullptr));
    DeleteVertexOutput(record);
}

template <class Output>
void DeletePixel(SCompilerOutputCommon** output, SPixelOutputExtension** extension)
{
    Output* record = RecordOf<Output>(std::exchange(*output, nullptr));
    DeletePixelOutput(record);
    if (extension)
        FreeBytes(std::exchange(*extension, nullptr));
}

void DeleteCompute(SCompilerOutputCommon** output)
{
    auto* record = reinterpret_cast<SCompilerOutputComputeShader_FamA*>(std::exchange(*output, nullptr));
    DeleteComputeOutput(record);
}

// Of stages that can't be compiled there are no records.
void DeleteNothing(SCompilerOutputCommon** output) { *output = nullptr; }

// --- Compiles

template <class Output>
bool CompileVertex(const SD3D10Request& request, OPTIMIZER_LEVEL level, SCompilerOutputCommon** output)
{
    const RefPtr<CVertexShader> shader = BuildShader<CVertexShader>(request);
    Output* record = nullptr;
    if (shader && !Ok(shader->Compile(level, SVertexCompileState{}, record)))
        DeleteVertexOutput(record);
    *output = record ? &record->common : nullptr;
    return record;
}

// The driver's own constants are 8 bytes apart. For each sort that the kernel reads, the block grows.
ErrorCode DescribeExtension(const SCompilerOutputPixelShader_FamA& output, const CShaderCompiler& compiler,
                            SPixelOutputExtension*& extension)
{
    constexpr uint32_t kItemBytes = 32;
    constexpr uint32_t kItemDistance = 8;
    const Generation generation = GenerationOf(compiler.platform);
    const bool isEarly = generation <= Generation::FamB;
    const bool isPresent[] = {
        output.bringsSampleInfo != 0,
        isEarly && output.mixesCentroidAndSample != 0,
        generation == Generation::FamA && output.bringsCoverage != 0,
        isEarly && compiler.flags.Has(Workaround::CentroidFromPayload) &&
            (output.barycentrics[1] != 0 || output.barycentrics[4] != 0),
    };
    extension = static_cast<SPixelOutputExtension*>(
        AllocateZeroedBytes(isEarly ? sizeof(SPixelOutputExtension_FamA) : sizeof(SPixelOutputExtension)));
    if (!extension)
        return ErrorCode::OutOfMemory;
    uint32_t offset = 0;
    for (uint32_t i = 0; i < std::size(isPresent); ++i) {
        if (!isPresent[i])
            continue;
        extension->offsets[i] = std::exchange(offset, offset + kItemDistance);
        extension->size += kItemBytes;
    }
    return ErrorCode::Success;
}

template <class Output>
bool CompilePixel(const SD3D10Request& request, OPTIMIZER_LEVEL level, SIMD_LEVEL widths,
                  const SD3D10PixelExtra* const* extra, SCompilerOutputCommon** output,
                  SPixelOutputExtension** extension)
{
    const RefPtr<CPixelShader> shader = BuildShader<CPixelShader>(request);
    Output* record = nullptr;
    ErrorCode status =
        shader ? shader->Compile(level, widths, SPixelCompileState{}, record) : ErrorCode::Failure;
    if (Ok(status) && record)
        status = DescribeExtension(*record, *request.compiler, *extension);
    if (!Ok(status))
        DeletePixelOutput(record);
    if (record && extra && *extra && !std::is_same_v<Output, SCompilerOutputPixelShader_FamD>)
        record->stageByte = (*extra)->stageByte;
    *output = record ? &record->common : nullptr;
    return record;
}

bool CompileCompute(const SD3D10Request& request, const SD3D10ComputeOptions* options, OPTIMIZER_LEVEL level,
                    SCompilerOutputCommon** output)
{
    SComputeCompileState state;
    if (request.compiler && options && GenerationOf(request.compiler->platform) == Generation::FamD)
        state = {.limitsThreads = options->limitsThreads != 0, .mostThreads = options->mostThreads};
    const RefPtr<CComputeShader> shader = BuildShader<CComputeShader>(request);
    SCompilerOutputComputeShader_FamA* record = nullptr;
    if (shader && !Ok(shader->Compile(level, state, record)))
        DeleteComputeOutput(record);
    *output = record ? &record->common : nullptr;
    return record;
}

// The program is translated, so that what is wrong with it shows, but no driver makes a kernel of it yet.
template <class Shader>
bool CompileLater(const SD3D10Request& request, SCompilerOutputCommon** output)
{
    (void)BuildShader<Shader>(request);
    *output = nullptr;
    return false;
}

// --- The functions of Direct3D 10 and 11. The newer interfaces have longer signature elements.

using Options = const SShaderProfilingInfo*;
using Signatures = const SD3D10SignatureSet*;

template <class Output, bool isNewer>
bool CompileVertexD3D10(CShaderCompiler* compiler, const uint32_t* bytecode, Signatures signatures,
                        Options options, OPTIMIZER_LEVEL level, const void*, SCompilerOutputCommon** output)
{
    return CompileVertex<Output>({compiler, bytecode, signatures, isNewer, options}, level, output);
}

template <class Output, bool isNewer>
bool CompilePixelD3D10(CShaderCompiler* compiler, const uint32_t* bytecode, Signatures signatures,
                       Options options, OPTIMIZER_LEVEL level, SIMD_LEVEL widths,
                       const SD3D10PixelExtra* const* extra, SCompilerOutputCommon** output,
                       SPixelOutputExtension** extension)
{
    return CompilePixel<Output>({compiler, bytecode, signatures, isNewer, options}, level, widths, extra,
                                output, extension);
}

template <class Shader, bool isNewer = false>
bool CompileLaterD3D10(CShaderCompiler* compiler, const uint32_t* bytecode, Signatures signatures,
                       Options options, OPTIMIZER_LEVEL, SCompilerOutputCommon** output)
{
    return CompileLater<Shader>({compiler, bytecode, signatures, isNewer, options}, output);
}

bool CompileComputeD3D10(CShaderCompiler* compiler, const uint32_t* bytecode,
                         const SD3D10ComputeOptions* extra, Options options, OPTIMIZER_LEVEL level,
                         SCompilerOutputCommon** output)
{
    return CompileCompute({compiler, bytecode, nullptr, false, options}, extra, level, output);
}

// A record without a program asks for nothing, and that is no failure.
bool CompileStreamOutput(const SD3D10Request& request, const SD3D10StreamOutputRequest& streamOutput,
                         SCompilerOutputCommon** output)
{
    *output = nullptr;
    if (!request.bytecode)
        return true;
    (void)BuildStreamOutputShader(request, streamOutput);
    return false; // see CompileLater
}

bool CompileStreamOutputD3D10(CShaderCompiler* compiler, const void* record, Signatures signatures,
                              Options options, OPTIMIZER_LEVEL, SCompilerOutputCommon** output)
{
    const auto& from = *static_cast<const SD3D10StreamOutput*>(record);
    return CompileStreamOutput(
        {compiler, from.bytecode, signatures, false, options},
        {.entries = from.entries, .entryCount = from.entryCount, .strides = &from.stride, .strideCount = 1},
        output);
}

template <class Record>
SD3D10StreamOutputRequest LongRequest(const Record& from)
{
    return {.longEntries = from.entries,
            .entryCount = from.entryCount,
            .strides = from.strides,
            .strideCount = from.strideCount,
            .rasterizedStream = from.rasterizedStream};
}

template <bool isNewer>
bool CompileStreamOutputExD3D10(CShaderCompiler* compiler, const void* record, Signatures signatures,
                                Options options, OPTIMIZER_LEVEL, SCompilerOutputCommon** output)
{
    const auto& from = *static_cast<const SD3D10StreamOutputEx*>(record);
    return CompileStreamOutput({compiler, from.bytecode, signatures, isNewer, options}, LongRequest(from),
                               output);
}

// --- The functions of Direct3D 12

using Pipeline = const SPipelineLayoutDesc*;

template <class Output>
bool CompileVertexD3D12(CShaderCompiler* compiler, const uint32_t* bytecode, Pipeline pipeline,
                        Signatures signatures, Options options, OPTIMIZER_LEVEL level,
                        SCompilerOutputCommon** output)
{
    return CompileVertex<Output>({compiler, bytecode, signatures, true, options, pipeline}, level, output);
}

template <class Output>
bool CompilePixelD3D12(CShaderCompiler* compiler, const uint32_t* bytecode, Pipeline pipeline,
                       Signatures signatures, Options options, OPTIMIZER_LEVEL level, SIMD_LEVEL widths,
                       SCompilerOutputCommon** output, SPixelOutputExtension** extension)
{
    return CompilePixel<Output>({compiler, bytecode, signatures, true, options, pipeline}, level, widths,
                                nullptr, output, extension);
}

template <class Shader>
bool CompileLaterD3D12(CShaderCompiler* compiler, const uint32_t* bytecode, Pipeline pipeline,
                       Signatures signatures, Options options, OPTIMIZER_LEVEL,
                       SCompilerOutputCommon** output)
{
    return CompileLater<Shader>({compiler, bytecode, signatures, true, options, pipeline}, output);
}

bool CompileComputeD3D12(CShaderCompiler* compiler, const uint32_t* bytecode, Pipeline pipeline,
                         const SD3D10ComputeOptions* extra, Options options, OPTIMIZER_LEVEL level,
                         SCompilerOutputCommon** output)
{
    return CompileCompute({compiler, bytecode, nullptr, false, options, pipeline}, extra, level, output);
}

bool CompileStreamOutputD3D12(CShaderCompiler* compiler, const SD3D12StreamOutput* record, Pipeline pipeline,
                              Signatures signatures, Options options, OPTIMIZER_LEVEL,
                              SCompilerOutputCommon** output)
{
    return CompileStreamOutput({compiler, record->bytecode, signatures, true, options, pipeline},
                               LongRequest(*record), output);
}

// --- Interfaces

struct SInstanceData
{
    uint32_t words[4];

    explicit SInstanceData(uint32_t word)
        : words{word >> 12 & 0xF, word & 0xFFF, word >> 20 & 0x7F, word >> 16 & 0xF}
    {
    }
};

bool UpdateCallBuffer(const SCompilerOutputCommon* output, uint32_t count, const uint32_t* tables,
                      const uint32_t* words, uint32_t* callBuffer)
{
    constexpr uint32_t kMostInterfaces = 253;
    if (!output || !tables || !words || !callBuffer || count > kMostInterfaces)
        return false;
    for (uint32_t i = 0; i < count; ++i) {
        const SInstanceData data(words[i]);
        std::memcpy(callBuffer + i * std::size(data.words), data.words, sizeof data.words);
    }
    return output->functionOffsets &&
           Ok(output->functionOffsets->UpdateCallBuffer(callBuffer, {tables, count}));
}

// --- System routines. There are none yet.

bool CreateSystemThreadD3D10(CShaderCompiler*, SYSTEM_THREAD_MODE_ENUM, SSystemThreadKernelOutput**)
{
    return false;
}
bool CreateSystemThreadD3D12(CShaderCompiler*, SYSTEM_THREAD_MODE_ENUM, uint32_t, SSystemThreadKernelOutput**)
{
    return false;
}
void DeleteSystemThread(SSystemThreadKernelOutput** output) { *output = nullptr; }

// --- The tables

template <class VertexOutput, class PixelOutput>
constexpr SD3D10CompilerFunctions kD3D10Functions = {
    CreateCompilerD3D10,
    DeleteCompiler,
    CompileVertexD3D10<VertexOutput, false>,
    DeleteVertex<VertexOutput>,
    CompileLaterD3D10<CGeometryShader>,
    CompileStreamOutputD3D10,
    DeleteNothing,
    CompilePixelD3D10<PixelOutput, false>,
    DeletePixel<PixelOutput>,
    CompileLaterD3D10<CHullShader>,
    DeleteNothing,
    CompileLaterD3D10<CDomainShader>,
    DeleteNothing,
    CompileComputeD3D10,
    DeleteCompute,
    {UpdateCallBuffer, UpdateCallBuffer, UpdateCallBuffer, UpdateCallBuffer, UpdateCallBuffer,
     UpdateCallBuffer},
    CreateSystemThreadD3D10,
    DeleteSystemThread,
};

// For interfaces with longer signature elements.
template <class VertexOutput, class PixelOutput>
void UseNewerFunctions(SD3D10CompilerFunctions& functions)
{
    functions.compileVertexShader = CompileVertexD3D10<VertexOutput, true>;
    functions.compileGeometryShaderWithStreamOutput = CompileStreamOutputExD3D10<true>;
    functions.compilePixelShader = CompilePixelD3D10<PixelOutput, true>;
    functions.compileHullShader = CompileLaterD3D10<CHullShader, true>;
    functions.compileDomainShader = CompileLaterD3D10<CDomainShader, true>;
}

template <class VertexOutput, class PixelOutput>
constexpr SD3D12CompilerFunctions kD3D12Functions = {
    CreateCompilerD3D12,
    DeleteCompiler,
    CompileVertexD3D12<VertexOutput>,
    DeleteVertex<VertexOutput>,
    CompileLaterD3D12<CGeometryShader>,
    CompileStreamOutputD3D12,
    DeleteNothing,
    CompilePixelD3D12<PixelOutput>,
    DeletePixel<PixelOutput>,
    CompileLaterD3D12<CHullShader>,
    DeleteNothing,
    CompileLaterD3D12<CDomainShader>,
    DeleteNothing,
    CompileComputeD3D12,
    DeleteCompute,
    CreateSystemThreadD3D12,
    DeleteSystemThread,
};

struct GenerationRow
{
    RenderCoreFamily renderCore;
    const SD3D10CompilerFunctions* d3d10;
    void (*useNewerFunctions)(SD3D10CompilerFunctions& functions);
    const SD3D12CompilerFunctions* d3d12; // null where there is none
};

template <class VertexOutput, class PixelOutput>
constexpr GenerationRow MakeRow(RenderCoreFamily renderCore, bool hasD3D12)
{
    return {renderCore, &kD3D10Functions<VertexOutput, PixelOutput>,
            UseNewerFunctions<VertexOutput, PixelOutput>,
            hasD3D12 ? &kD3D12Functions<VertexOutput, PixelOutput> : nullptr};
}

constexpr GenerationRow kGenerations[] = {
    MakeRow<SCompilerOutputVertexShader_FamA, SCompilerOutputPixelShader_FamA>(RenderCoreFamily::FamA, false),
    MakeRow<SCompilerOutputVertexShader_FamA, SCompilerOutputPixelShader_FamA>(RenderCoreFamily::FamB, true),
    MakeRow<SCompilerOutputVertexShader_FamC, SCompilerOutputPixelShader_FamC>(RenderCoreFamily::FamC, true),
    MakeRow<SCompilerOutputVertexShader_FamD, SCompilerOutputPixelShader_FamD>(RenderCoreFamily::FamD, false),
    MakeRow<SCompilerOutputVertexShader_FamD, SCompilerOutputPixelShader_FamD>(RenderCoreFamily::Next, false),
};

const GenerationRow* FindGeneration(RenderCoreFamily renderCore)
{
    for (const GenerationRow& row : kGenerations)
        if (row.renderCore == renderCore)
            return &row;
    return nullptr;
}

// What versions of the driver's interface change. Others have the functions as they are.
enum class Change
{
    StreamOutput, // its record is longer
    All,
};
struct InterfaceRow
{
    uint32_t version;
    Change change;
    RenderCoreFamily lastRenderCore = RenderCoreFamily::Next;
};
constexpr InterfaceRow kInterfaces[] = {
    {0xB000A, Change::StreamOutput},
    {0xB000B, Change::StreamOutput},
    {0xB000F, Change::All},
    {0xB0010, Change::All},
    {0xB0020, Change::All, RenderCoreFamily::FamC},
    {0xC0002, Change::All},
};

} // namespace

void OpenCompiler10(SOpenCompilerArgs* arguments)
{
    const GenerationRow* const generation = FindGeneration(arguments->renderCore);
    if (!generation)
        return;
    SD3D10CompilerFunctions functions = *generation->d3d10;
    for (const InterfaceRow& row : kInterfaces) {
        if (row.version != arguments->interfaceVersion || arguments->renderCore > row.lastRenderCore)
            continue;
        if (row.change == Change::All)
            generation->useNewerFunctions(functions);
        else
            functions.compileGeometryShaderWithStreamOutput = CompileStreamOutputExD3D10<false>;
    }
    std::memcpy(arguments->functions, &functions, sizeof functions);
}

void OpenCompiler12(SOpenCompilerArgs* arguments)
{
    const GenerationRow* const generation = FindGeneration(arguments->renderCore);
    if (generation && generation->d3d12)
        std::memcpy(arguments->functions, generation->d3d12, sizeof *generation->d3d12);
}

} // namespace OXA
