// The tables of functions that drivers get, and what stands behind them.
#include "device/compiler.h"
#include "driver/compute_output.h"
#include "driver/system_routine.h"
#include "frontend/d3d10/pixel_pairs.h"
#include "frontend/d3d10/shader_input.h"
#include "frontend/stage_compiles.h"
#include "shader/compute_compile_state.h"
#include "shader/compute_shader.h"
#include "shader/function_offsets.h"
#include "shader/pixel_compile_state.h"
#include "support/status.h"

#include <atomic>
#include <cstring>
#include <iterator>

namespace OXA {
namespace {

// --- Compilers

bool CreateCompiler(COMPILER_CLIENT_TYPE client, const PLATFORM_STR* platform,
                    const SBindingTableLayout* layout, const _SOxaAdapterInfo* adapter,
                    CShaderCompiler** compiler)
{
    if (!platform || !adapter || !compiler)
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
    if (compiler)
        RefPtr<CShaderCompiler>::Adopt(std::exchange(*compiler, nullptr));
}

// --- Compiles

// Nothing stays of one that failed.
template <class Stage>
bool HandOver(ErrorCode status, typename Stage::Output* record, SCompilerOutputCommon** output)
{
    if (!Ok(status) || !output)
        Stage::Delete(record);
    if (output)
        *output = reinterpret_cast<SCompilerOutputCommon*>(record);
    return record;
}

template <class Stage>
void Delete(SCompilerOutputCommon** output)
{
    typename Stage::Output* record = output ? Stage::Of(std::exchange(*output, nullptr)) : nullptr;
    Stage::Delete(record);
}

template <class Stage>
bool CompileShader(const RefPtr<typename Stage::Shader>& shader, OPTIMIZER_LEVEL level,
                   SCompilerOutputCommon** output)
{
    typename Stage::Output* record = nullptr;
    const ErrorCode status = shader ? Stage::Compile(*shader, level, record) : ErrorCode::Failure;
    return HandOver<Stage>(status, record, output);
}

template <class Stage>
bool Compile(const SD3D10Request& request, OPTIMIZER_LEVEL level, SCompilerOutputCommon** output)
{
    return CompileShader<Stage>(BuildShader<typename Stage::Shader>(request), level, output);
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

SPixelByteTest ReadByteTest(const SD3D10PixelByteTest* record)
{
    SPixelByteTest test;
    if (!record)
        return test;
    test.isWanted = (record->flags & SD3D10PixelByteTest::kIsWanted) != 0;
    for (uint32_t face = 0; face < std::size(test.faces); ++face)
        test.faces[face] = {record->functions[face], record->changesPassed[face] != 0};
    return test;
}

template <class Output>
bool CompilePixel(const SD3D10Request& request, OPTIMIZER_LEVEL level, SIMD_LEVEL widths,
                  const SD3D10PixelByteTest* const* byteTest, SCompilerOutputCommon** output,
                  SPixelOutputExtension** extension)
{
    if (!output || !extension)
        return Ok(Refused());
    RefPtr<CPixelShader> shader = BuildShader<CPixelShader>(request), phase;
    SPixelCompileState state;
    state.byteTest = ReadByteTest(byteTest ? *byteTest : nullptr);
    Output* record = nullptr;
    ErrorCode status = shader ? JoinPixelShaders(request, shader, phase) : ErrorCode::Failure;
    if (Ok(status))
        status = shader->Compile(level, widths, state, record);
    SPixelOutputExtension* described = nullptr;
    if (Ok(status) && record)
        status = DescribeExtension(*record, *request.compiler, described);
    if (Ok(status))
        status = NotePixelPair(request, *shader, static_cast<bool>(phase));
    if (!Ok(status))
        FreeBytes(described);
    else if (described)
        *extension = described;
    return HandOver<PixelStage<Output>>(status, record, output);
}

template <class Output>
void DeletePixel(SCompilerOutputCommon** output, SPixelOutputExtension** extension)
{
    Delete<PixelStage<Output>>(output);
    if (extension)
        FreeBytes(std::exchange(*extension, nullptr));
}

// The same for all generations.
struct ComputeStage : StageRecord<SCompilerOutputComputeShader_FamA, SCompilerOutputComputeShader_FamA>
{
    static void Delete(Output*& record) { DeleteComputeOutput(record); }
};

bool CompileCompute(const SD3D10Request& request, const SD3D10ComputeOptions* options, OPTIMIZER_LEVEL level,
                    SCompilerOutputCommon** output)
{
    SComputeCompileState state;
    if (request.compiler && options && GenerationOf(request.compiler->platform) == Generation::FamD)
        state = {.limitsThreads = options->limitsThreads != 0, .mostThreads = options->mostThreads};
    const RefPtr<CComputeShader> shader = BuildShader<CComputeShader>(request);
    SCompilerOutputComputeShader_FamA* record = nullptr;
    const ErrorCode status = shader ? shader->Compile(level, state, record) : ErrorCode::Failure;
    return HandOver<ComputeStage>(status, record, output);
}

// --- The functions of Direct3D 10 and 11. The newer interfaces have longer signature elements.

using Options = const SShaderProfilingInfo*;
using Signatures = const SD3D10SignatureSet*;

template <class Stage, bool isNewer>
bool CompileVertexD3D10(CShaderCompiler* compiler, const uint32_t* bytecode, Signatures signatures,
                        Options options, OPTIMIZER_LEVEL level, const void*, SCompilerOutputCommon** output)
{
    return Compile<Stage>({compiler, bytecode, signatures, isNewer, options}, level, output);
}

template <class Output, bool isNewer>
bool CompilePixelD3D10(CShaderCompiler* compiler, const uint32_t* bytecode, Signatures signatures,
                       Options options, OPTIMIZER_LEVEL level, SIMD_LEVEL widths,
                       const SD3D10PixelByteTest* const* byteTest, SCompilerOutputCommon** output,
                       SPixelOutputExtension** extension)
{
    return CompilePixel<Output>({compiler, bytecode, signatures, isNewer, options}, level, widths, byteTest,
                                output, extension);
}

// Whether a driver of this process has longer signature elements.
std::atomic<bool> hasNewerInterface = false;

// Without stream output, one function serves all interfaces, and can't know which form the elements of its
// driver have.
template <class Stage>
bool CompileGeometryD3D10(CShaderCompiler* compiler, const uint32_t* bytecode, Signatures signatures,
                          Options options, OPTIMIZER_LEVEL level, SCompilerOutputCommon** output)
{
    return Compile<Stage>({compiler, bytecode, signatures, false, options, nullptr, hasNewerInterface}, level,
                          output);
}

template <class Stage, bool isNewer>
bool CompileD3D10(CShaderCompiler* compiler, const uint32_t* bytecode, Signatures signatures, Options options,
                  OPTIMIZER_LEVEL level, SCompilerOutputCommon** output)
{
    return Compile<Stage>({compiler, bytecode, signatures, isNewer, options}, level, output);
}

bool CompileComputeD3D10(CShaderCompiler* compiler, const uint32_t* bytecode,
                         const SD3D10ComputeOptions* extra, Options options, OPTIMIZER_LEVEL level,
                         SCompilerOutputCommon** output)
{
    return CompileCompute({compiler, bytecode, nullptr, false, options}, extra, level, output);
}

// A record without a program asks for nothing, and that is no failure.
template <class Stage>
bool CompileStreamOutput(const SD3D10Request& request, const SD3D10StreamOutputRequest& streamOutput,
                         OPTIMIZER_LEVEL level, SCompilerOutputCommon** output)
{
    if (request.bytecode)
        return CompileShader<Stage>(BuildStreamOutputShader(request, streamOutput), level, output);
    if (output)
        *output = nullptr;
    return output;
}

template <class Stage>
bool CompileStreamOutputD3D10(CShaderCompiler* compiler, const void* record, Signatures signatures,
                              Options options, OPTIMIZER_LEVEL level, SCompilerOutputCommon** output)
{
    if (!record)
        return Ok(Refused());
    const auto& from = *static_cast<const SD3D10StreamOutput*>(record);
    return CompileStreamOutput<Stage>({compiler, from.bytecode, signatures, false, options},
                                      {.entries = from.entries, .entryCount = from.entryCount}, level,
                                      output);
}

template <class Record>
SD3D10StreamOutputRequest LongRequest(const Record& from)
{
    return {.longEntries = from.entries,
            .entryCount = from.entryCount,
            .strideCount = from.strideCount,
            .rasterizedStream = from.rasterizedStream};
}

template <class Stage, bool isNewer>
bool CompileStreamOutputExD3D10(CShaderCompiler* compiler, const void* record, Signatures signatures,
                                Options options, OPTIMIZER_LEVEL level, SCompilerOutputCommon** output)
{
    if (!record)
        return Ok(Refused());
    const auto& from = *static_cast<const SD3D10StreamOutputEx*>(record);
    return CompileStreamOutput<Stage>({compiler, from.bytecode, signatures, isNewer, options},
                                      LongRequest(from), level, output);
}

// --- The functions of Direct3D 12

using Pipeline = const SPipelineLayoutDesc*;

template <class Output>
bool CompilePixelD3D12(CShaderCompiler* compiler, const uint32_t* bytecode, Pipeline pipeline,
                       Signatures signatures, Options options, OPTIMIZER_LEVEL level, SIMD_LEVEL widths,
                       SCompilerOutputCommon** output, SPixelOutputExtension** extension)
{
    return CompilePixel<Output>({compiler, bytecode, signatures, true, options, pipeline}, level, widths,
                                nullptr, output, extension);
}

template <class Stage>
bool CompileD3D12(CShaderCompiler* compiler, const uint32_t* bytecode, Pipeline pipeline,
                  Signatures signatures, Options options, OPTIMIZER_LEVEL level,
                  SCompilerOutputCommon** output)
{
    return Compile<Stage>({compiler, bytecode, signatures, true, options, pipeline}, level, output);
}

bool CompileComputeD3D12(CShaderCompiler* compiler, const uint32_t* bytecode, Pipeline pipeline,
                         const SD3D10ComputeOptions* extra, Options options, OPTIMIZER_LEVEL level,
                         SCompilerOutputCommon** output)
{
    return CompileCompute({compiler, bytecode, nullptr, false, options, pipeline}, extra, level, output);
}

template <class Stage>
bool CompileStreamOutputD3D12(CShaderCompiler* compiler, const SD3D12StreamOutput* record, Pipeline pipeline,
                              Signatures signatures, Options options, OPTIMIZER_LEVEL level,
                              SCompilerOutputCommon** output)
{
    if (!record)
        return Ok(Refused());
    return CompileStreamOutput<Stage>({compiler, record->bytecode, signatures, true, options, pipeline},
                                      LongRequest(*record), level, output);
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

// --- System routines

bool CreateSystemThreadD3D12(CShaderCompiler* compiler, SYSTEM_THREAD_MODE_ENUM mode, uint32_t surface,
                             SSystemThreadKernelOutput** output)
{
    return output && Ok(CreateSystemThreadKernel(compiler, mode, surface, *output));
}
bool CreateSystemThreadD3D10(CShaderCompiler* compiler, SYSTEM_THREAD_MODE_ENUM mode,
                             SSystemThreadKernelOutput** output)
{
    return CreateSystemThreadD3D12(compiler, mode, kNoSaveSurface, output);
}
void DeleteSystemThread(SSystemThreadKernelOutput** output)
{
    if (output)
        DeleteSystemThreadKernel(*output);
}

// --- The tables

template <class VertexOutput, class HullOutput, class DomainOutput, class GeometryOutput, class PixelOutput>
struct Stages
{
    using Vertex = VertexStage<VertexOutput>;
    using Hull = HullStage<HullOutput>;
    using Domain = DomainStage<DomainOutput>;
    using Geometry = GeometryStage<GeometryOutput>;
    using Pixel = PixelOutput;
};
using StagesOfFamA =
    Stages<SCompilerOutputVertexShader_FamA, SCompilerOutputHullShader_FamA, SCompilerOutputDomainShader_FamA,
           SCompilerOutputGeometryShader_FamA, SCompilerOutputPixelShader_FamA>;
using StagesOfFamC =
    Stages<SCompilerOutputVertexShader_FamC, SCompilerOutputHullShader_FamC, SCompilerOutputDomainShader_FamC,
           SCompilerOutputGeometryShader_FamC, SCompilerOutputPixelShader_FamC>;
using StagesOfFamD =
    Stages<SCompilerOutputVertexShader_FamD, SCompilerOutputHullShader_FamD, SCompilerOutputDomainShader_FamD,
           SCompilerOutputGeometryShader_FamD, SCompilerOutputPixelShader_FamD>;

template <class Of>
constexpr SD3D10CompilerFunctions kD3D10Functions = {
    CreateCompilerD3D10,
    DeleteCompiler,
    CompileVertexD3D10<typename Of::Vertex, false>,
    Delete<typename Of::Vertex>,
    CompileGeometryD3D10<typename Of::Geometry>,
    CompileStreamOutputD3D10<typename Of::Geometry>,
    Delete<typename Of::Geometry>,
    CompilePixelD3D10<typename Of::Pixel, false>,
    DeletePixel<typename Of::Pixel>,
    CompileD3D10<typename Of::Hull, false>,
    Delete<typename Of::Hull>,
    CompileD3D10<typename Of::Domain, false>,
    Delete<typename Of::Domain>,
    CompileComputeD3D10,
    Delete<ComputeStage>,
    {UpdateCallBuffer, UpdateCallBuffer, UpdateCallBuffer, UpdateCallBuffer, UpdateCallBuffer,
     UpdateCallBuffer},
    CreateSystemThreadD3D10,
    DeleteSystemThread,
};

// For interfaces with longer signature elements.
template <class Of>
void UseNewerFunctions(SD3D10CompilerFunctions& functions)
{
    hasNewerInterface = true;
    functions.compileVertexShader = CompileVertexD3D10<typename Of::Vertex, true>;
    functions.compileGeometryShaderWithStreamOutput = CompileStreamOutputExD3D10<typename Of::Geometry, true>;
    functions.compilePixelShader = CompilePixelD3D10<typename Of::Pixel, true>;
    functions.compileHullShader = CompileD3D10<typename Of::Hull, true>;
    functions.compileDomainShader = CompileD3D10<typename Of::Domain, true>;
}

// For those whose records of stream output are longer.
template <class Of>
void UseStreams(SD3D10CompilerFunctions& functions)
{
    functions.compileGeometryShaderWithStreamOutput =
        CompileStreamOutputExD3D10<typename Of::Geometry, false>;
}

template <class Of>
constexpr SD3D12CompilerFunctions kD3D12Functions = {
    CreateCompilerD3D12,
    DeleteCompiler,
    CompileD3D12<typename Of::Vertex>,
    Delete<typename Of::Vertex>,
    CompileD3D12<typename Of::Geometry>,
    CompileStreamOutputD3D12<typename Of::Geometry>,
    Delete<typename Of::Geometry>,
    CompilePixelD3D12<typename Of::Pixel>,
    DeletePixel<typename Of::Pixel>,
    CompileD3D12<typename Of::Hull>,
    Delete<typename Of::Hull>,
    CompileD3D12<typename Of::Domain>,
    Delete<typename Of::Domain>,
    CompileComputeD3D12,
    Delete<ComputeStage>,
    CreateSystemThreadD3D12,
    DeleteSystemThread,
};

using Change = void (*)(SD3D10CompilerFunctions& functions);

struct GenerationRow
{
    RenderCoreFamily renderCore;
    const SD3D10CompilerFunctions* d3d10;
    const SD3D12CompilerFunctions* d3d12; // null where there is none
    Change useStreams;
    Change useNewerFunctions;
};

template <class Of>
constexpr GenerationRow MakeRow(RenderCoreFamily renderCore, bool hasD3D12)
{
    return {renderCore, &kD3D10Functions<Of>, hasD3D12 ? &kD3D12Functions<Of> : nullptr, UseStreams<Of>,
            UseNewerFunctions<Of>};
}

constexpr GenerationRow kGenerations[] = {
    MakeRow<StagesOfFamA>(RenderCoreFamily::FamA, false),
    MakeRow<StagesOfFamA>(RenderCoreFamily::FamB, true),
    MakeRow<StagesOfFamC>(RenderCoreFamily::FamC, true),
    MakeRow<StagesOfFamD>(RenderCoreFamily::FamD, false),
    MakeRow<StagesOfFamD>(RenderCoreFamily::Next, false),
};

// Null for unknown generations, and where the client brings no table to fill.
const GenerationRow* FindGeneration(const SOpenCompilerArgs* arguments)
{
    for (const GenerationRow& row : kGenerations)
        if (arguments && arguments->functions && row.renderCore == arguments->renderCore)
            return &row;
    return nullptr;
}

// Versions of the driver's interface that change functions. Others have them as they are.
struct InterfaceRow
{
    uint32_t version;
    Change GenerationRow::*change;
    RenderCoreFamily lastRenderCore = RenderCoreFamily::Next;
};
constexpr InterfaceRow kInterfaces[] = {
    {0xB000A, &GenerationRow::useStreams},
    {0xB000B, &GenerationRow::useStreams},
    {0xB000F, &GenerationRow::useNewerFunctions},
    {0xB0010, &GenerationRow::useNewerFunctions},
    {0xB0020, &GenerationRow::useNewerFunctions, RenderCoreFamily::FamC},
    {0xC0002, &GenerationRow::useNewerFunctions},
};

} // namespace

void OpenCompiler10(SOpenCompilerArgs* arguments)
{
    const GenerationRow* const generation = FindGeneration(arguments);
    if (!generation)
        return;
    SD3D10CompilerFunctions functions = *generation->d3d10;
    for (const InterfaceRow& row : kInterfaces)
        if (row.version == arguments->interfaceVersion && arguments->renderCore <= row.lastRenderCore)
            (generation->*row.change)(functions);
    std::memcpy(arguments->functions, &functions, sizeof functions);
}

void OpenCompiler12(SOpenCompilerArgs* arguments)
{
    const GenerationRow* const generation = FindGeneration(arguments);
    if (generation && generation->d3d12)
        std::memcpy(arguments->functions, generation->d3d12, sizeof *generation->d3d12);
}

} // namespace OXA
