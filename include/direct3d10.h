// The way into the library for the drivers of Direct3D 10, 11 and 12.
//
//     SD3D10CompilerFunctions functions;
//     SOpenCompilerArgs open = {};
//     open.interfaceVersion = ...; open.renderCore = RenderCoreFamily::FamC; open.functions = &functions;
//     OpenCompiler10(&open);                                            // fills the table
//
//     CShaderCompiler* compiler = nullptr;                              // once for a device
//     functions.createCompiler(&platform, &layout, &adapter, &compiler);
//
//     SCompilerOutputCommon* output = nullptr;                          // the record of the generation
//     functions.compileVertexShader(compiler, bytecode, &signatures, nullptr, OPTIMIZER_LEVEL::Default,
//                                   nullptr, &output);
//     ... upload the kernel, launch it as the record says ...
//     functions.deleteVertexOutput(&output);
//     functions.deleteCompiler(&compiler);
//
// Programs are the plain tokens of shader models 4 and 5, as the runtime hands them over: from the version
// on. Those of Direct3D 12 don't compile that use more than the first 128 ranges of textures which they
// declare, as many of views, or the first 32 of samplers.
//
// Functions that return a bool tell whether they succeeded. A failed one leaves nothing behind. Deleting
// clears the caller's pointer; null is fine. Several threads may compile at once.
#pragma once

#include "client_types.h"
#include "declaration_codes.h"
#include "export.h"
#include "output_common.h"
#include "output_compute.h"
#include "output_domain.h"
#include "output_geometry.h"
#include "output_hull.h"
#include "output_pixel.h"
#include "output_vertex.h"

#include <cstddef>
#include <cstdint>

namespace OXA {

class CShaderCompiler;
struct SShaderProfilingInfo; // what to measure, see profiling_info.h; null for nothing
struct SSystemThreadKernelOutput;

// --- Signatures: what the runtime knows of a shader's inputs and outputs.
//
// Vertex, pixel and compute shaders do without. The others find by them what the stages beside them have:
// with null, or with too few, the compile succeeds, and the kernel looks in the wrong rows.
//
//     hull       inputs: all that come, also distances that nobody reads; outputs and patch constants: all
//                that the domain shader declares
//     domain     inputs and patch constants: all that the hull shader leaves, up to the highest register
//     geometry   inputs: all that come, also distances that nobody reads

struct SD3D10SignatureElement
{
    uint32_t systemValue; // by the number of its name
    uint32_t reg;
    uint8_t channels;
    uint8_t reserved[3];
};
static_assert(sizeof(SD3D10SignatureElement) == 12);

// The longer form, see SOpenCompilerArgs.
struct SD3D10SignatureElementEx : SD3D10SignatureElement
{
    uint32_t reserved12[2];
};
static_assert(sizeof(SD3D10SignatureElementEx) == 20);

struct SD3D10Signature
{
    const void* elements; // in the form of the interface
    uint32_t count;
};

struct SD3D10SignatureSet
{
    SD3D10Signature inputs;
    SD3D10Signature outputs;
    SD3D10Signature patchConstants;
};
static_assert(sizeof(SD3D10SignatureSet) == 48);

// --- Stream output of geometry shaders.

struct SD3D10StreamOutputEntry
{
    uint32_t buffer; // 0 to 3
    uint32_t reg;    // 0xFFFFFFFF leaves a gap
    uint8_t channels;
    uint8_t reserved[3];
};
static_assert(sizeof(SD3D10StreamOutputEntry) == 12);

struct SD3D10StreamOutputEntryEx
{
    uint32_t stream;
    SD3D10StreamOutputEntry entry;
};
static_assert(sizeof(SD3D10StreamOutputEntryEx) == 16);

struct SD3D10StreamOutput
{
    const uint32_t* bytecode; // null when there is nothing to compile
    const SD3D10StreamOutputEntry* entries;
    uint32_t entryCount;
    uint32_t stride;
};
static_assert(sizeof(SD3D10StreamOutput) == 24);
static_assert(offsetof(SD3D10StreamOutput, stride) == 20);

// The longer form, see SOpenCompilerArgs.
struct SD3D10StreamOutputEx
{
    const uint32_t* bytecode;
    const SD3D10StreamOutputEntryEx* entries;
    uint32_t entryCount;
    const uint32_t* strides; // of the buffers
    uint32_t strideCount;
    uint32_t rasterizedStream;
};
static_assert(sizeof(SD3D10StreamOutputEx) == 40);
static_assert(offsetof(SD3D10StreamOutputEx, strides) == 24);
static_assert(offsetof(SD3D10StreamOutputEx, rasterizedStream) == 36);

struct SD3D12StreamOutput
{
    const uint32_t* bytecode;
    uint64_t reserved8;
    const SD3D10StreamOutputEntryEx* entries;
    uint32_t entryCount;
    const uint32_t* strides;
    uint32_t strideCount;
    uint32_t rasterizedStream;
};
static_assert(sizeof(SD3D12StreamOutput) == 48);
static_assert(offsetof(SD3D12StreamOutput, entries) == 16);
static_assert(offsetof(SD3D12StreamOutput, strides) == 32);
static_assert(offsetof(SD3D12StreamOutput, rasterizedStream) == 44);

// --- Pixel shaders.

// Asks the kernels to test a byte for each pixel, and to change it. The surface has the entry behind that of
// the last render target that the program writes, or of the first one. Constant buffer 14, no place for the
// program's own then, begins with five dwords: its pitch, the bits that are compared, those that are written,
// and the reference of front and of back faces. hasNoEffect of the record doesn't count it. Not on FamA.
struct SD3D10PixelByteTest
{
    static constexpr uint32_t kIsWanted = 2;

    uint32_t flags;
    // Of front and back faces. A byte passes always (0), never (1), or when the reference is less, equal,
    // less or equal, greater, not equal, greater or equal (2 to 7).
    uint32_t functions[2];
    uint32_t changesPassed[2]; // 0: the bytes that fail
};
static_assert(sizeof(SD3D10PixelByteTest) == 20);

// Values that the driver puts in front of a kernel's constants: 32 bytes for each sort that there is. On FamA
// and FamB an input at the centroid is enough for some. In Direct3D 12 they come behind all that the pipeline
// brings.
//
//     0    with bringsSampleInfo in the record    as sampleInfo of SPixelDriverConstants
//     1    with mixesCentroidAndSample            for pixels that the primitive misses: masks of those that
//                                                 take no sample, and not their centre; the sample times 16
//     2    on FamA with bringsCoverage            as sampleMasks of SPixelDriverConstants
//     3    where hardware gets centroids wrong    a mask of pixels that take a covered sample instead
struct SPixelOutputExtension
{
    uint32_t size;       // of all blocks, in bytes
    uint32_t offsets[4]; // in dwords; also 0 for a sort that isn't there
};
static_assert(sizeof(SPixelOutputExtension) == 20);

struct SPixelOutputExtension_FamA : SPixelOutputExtension
{
    uint32_t reserved14[3];
};
static_assert(sizeof(SPixelOutputExtension_FamA) == 32);

// --- Compute shaders.

struct SD3D10ComputeOptions
{
    uint32_t reserved[3];
    // Only where a table of FamD is used; records for other generations end here. How many threads a group
    // may have: on LIM, others keep to their own number.
    uint8_t limitsThreads;
    uint32_t mostThreads; // 0 for no limit. Groups with barriers that need more don't compile.
};
static_assert(sizeof(SD3D10ComputeOptions) == 20);
static_assert(offsetof(SD3D10ComputeOptions, mostThreads) == 16);

// --- Direct3D 12: where a pipeline has its resources.

enum class D3D12RangeType : uint32_t
{
    ShaderResources = 0,
    UnorderedAccessViews = 1,
    ConstantBuffers = 2,
    Samplers = 3,
};

struct SD3D12DescriptorRange
{
    D3D12RangeType type;
    uint32_t count;
    uint32_t firstRegister;
    uint32_t space;
    uint32_t tableOffset; // 0xFFFFFFFF: behind the range before it
};
static_assert(sizeof(SD3D12DescriptorRange) == 20);

struct SD3D12RootParameter
{
    enum class Type : uint32_t
    {
        DescriptorTable = 0,
        Constants = 1,
        ConstantBuffer = 2,
        ShaderResource = 3,
        UnorderedAccessView = 4,
    };
    struct Table
    {
        uint32_t rangeCount;
        const SD3D12DescriptorRange* ranges;
    };
    struct Register
    {
        uint32_t reg;
        uint32_t space;
        // Of 32 bits. Programs that read further ones of this buffer find 0. Descriptors have something else
        // here.
        uint32_t constants;
    };

    Type type;
    union {
        Table table;
        Register value;
    };
    uint32_t visibility; // 0 for all stages, 1 to 5 for vertex, hull, domain, geometry and pixel shaders
};
static_assert(sizeof(SD3D12RootParameter) == 32);
static_assert(offsetof(SD3D12RootParameter, table) == 8);
static_assert(offsetof(SD3D12RootParameter, visibility) == 24);

struct SD3D12StaticSampler
{
    uint32_t state[10];
    uint32_t reg;
    uint32_t space;
    uint32_t visibility;
};
static_assert(sizeof(SD3D12StaticSampler) == 52);
static_assert(offsetof(SD3D12StaticSampler, reg) == 40);

struct SD3D12RootSignature
{
    uint32_t parameterCount;
    const SD3D12RootParameter* parameters;
    uint32_t staticSamplerCount;
    const SD3D12StaticSampler* staticSamplers;
    uint32_t flags; // stages that get nothing: bits 1 to 5, as visibility numbers them
};
static_assert(sizeof(SD3D12RootSignature) == 40);
static_assert(offsetof(SD3D12RootSignature, staticSamplers) == 24);

// Registers of a space that have places in the binding table.
struct SPipelineBinding
{
    enum class Kind : uint32_t
    {
        Base = 0, // the render targets: how many, and where the first one is; registers and space are 0
        ConstantBuffers = 1,
        ShaderResources = 2,
        UnorderedAccessViews = 3,
    };

    Kind kind;
    uint32_t count;
    uint32_t firstRegister;
    uint32_t space;
    uint32_t tableOffset;
};
static_assert(sizeof(SPipelineBinding) == 20);

// The payload has for each stage what is visible to it, whether the program reads it or not. Each of these
// parts begins a register of 32 bytes:
//
//     root constants     one parameter behind the other, without gaps
//     root descriptors   an address each, in the order of the parameters: 4 bytes, on NEB 8
//     samplers           a dword for each table with samplers, where the hardware finds it. All static ones
//                        of the signature lie together, also those for other stages, and have theirs as far
//                        from the first as there are ranges of samplers in tables. Where n counts these
//                        ranges, and one more if the stage sees static samplers, the part has n / 8 + 1
//                        registers, rounded down, and none for n = 0. Samplers lie 64 bytes apart
//     the driver's own   where immediate constants lie, see firstConstantBlocks: 32 bytes, on NEB 64, in
//                        programs that have such constants. Compute shaders always have 32 bytes, and
//                        the address first
//     for pixels         what SPixelOutputExtension tells of
struct SPipelineLayoutDesc
{
    struct BindingTable
    {
        uint32_t count;
        const SPipelineBinding* bindings;
    };

    const SD3D12RootSignature* rootSignature;
    uint32_t tables[kShaderTypeCount]; // which of the next a stage uses
    // With all ranges of descriptor tables that the stage sees, but samplers: a compile fails where one is
    // missing, even if the program doesn't read it.
    BindingTable bindingTables[kShaderTypeCount];
    uint32_t driverSurfaces[2]; // binding-table indices, below 250
    uint32_t threadGroupMemory; // as in SStageBindingLayout
    uint32_t nullSurface;       // a binding-table index
    // Where the address of immediate constants lies in the driver's own part of the payload, in bytes.
    uint32_t firstConstantBlocks[kShaderTypeCount - 1];
    uint32_t reserved164;
    uint32_t secondPixelBlock; // changes nothing
    // 0, then where the first four parts of the payload end, in bytes: a compile fails where it finds others.
    // All 0 where the driver goes by the list above.
    uint32_t computeOffsets[5];
};
static_assert(sizeof(SPipelineLayoutDesc) == 192);
static_assert(offsetof(SPipelineLayoutDesc, bindingTables) == 32);
static_assert(offsetof(SPipelineLayoutDesc, driverSurfaces) == 128);
static_assert(offsetof(SPipelineLayoutDesc, firstConstantBlocks) == 144);
static_assert(offsetof(SPipelineLayoutDesc, secondPixelBlock) == 168);
static_assert(offsetof(SPipelineLayoutDesc, computeOffsets) == 172);

// --- The tables. Each function serves the generation that the table was asked for.

template <class... Arguments>
using D3D10Function = bool (*)(CShaderCompiler* compiler, Arguments... arguments);
using D3D10DeleteOutput = void (*)(SCompilerOutputCommon** output);
// For programs that call methods. `tables` names a function table for each interface, which chooses the
// bodies, and `words` its instance: the first row (bits 0 to 11) in a constant buffer (12 to 15), the first
// sampler (16 to 19) and the first texture (20 to 26). The buffer has the record's interfaceSlotBytes.
using D3D10UpdateCallBuffer = bool (*)(const SCompilerOutputCommon* output, uint32_t count,
                                       const uint32_t* tables, const uint32_t* words, uint32_t* callBuffer);

struct SD3D10CompilerFunctions
{
    using Compile = D3D10Function<const uint32_t*, const SD3D10SignatureSet*, const SShaderProfilingInfo*,
                                  OPTIMIZER_LEVEL, SCompilerOutputCommon**>;

    bool (*createCompiler)(const PLATFORM_STR* platform, const SBindingTableLayout* layout,
                           const _SOxaAdapterInfo* adapter, CShaderCompiler** compiler);
    void (*deleteCompiler)(CShaderCompiler** compiler);
    // The last argument but one is not read.
    D3D10Function<const uint32_t*, const SD3D10SignatureSet*, const SShaderProfilingInfo*, OPTIMIZER_LEVEL,
                  const void*, SCompilerOutputCommon**>
        compileVertexShader;
    D3D10DeleteOutput deleteVertexOutput;
    Compile compileGeometryShader;
    // The record's form depends on the interface. Such shaders find their resources where the layout has
    // those of compute shaders, not of geometry shaders.
    D3D10Function<const void*, const SD3D10SignatureSet*, const SShaderProfilingInfo*, OPTIMIZER_LEVEL,
                  SCompilerOutputCommon**>
        compileGeometryShaderWithStreamOutput;
    D3D10DeleteOutput deleteGeometryOutput;
    // Two pixel shaders that hand values to each other are compiled one right after the other. In between, no
    // other thread may compile a pixel shader with extensions of the language by this compiler: one may fail.
    D3D10Function<const uint32_t*, const SD3D10SignatureSet*, const SShaderProfilingInfo*, OPTIMIZER_LEVEL,
                  SIMD_LEVEL, const SD3D10PixelByteTest* const*, SCompilerOutputCommon**,
                  SPixelOutputExtension**>
        compilePixelShader;
    void (*deletePixelOutput)(SCompilerOutputCommon** output, SPixelOutputExtension** extension);
    Compile compileHullShader;
    D3D10DeleteOutput deleteHullOutput;
    Compile compileDomainShader;
    D3D10DeleteOutput deleteDomainOutput;
    D3D10Function<const uint32_t*, const SD3D10ComputeOptions*, const SShaderProfilingInfo*, OPTIMIZER_LEVEL,
                  SCompilerOutputCommon**>
        compileComputeShader;
    D3D10DeleteOutput deleteComputeOutput;
    D3D10UpdateCallBuffer updateCallBuffer[6]; // all the same
    bool (*createSystemThread)(CShaderCompiler* compiler, SYSTEM_THREAD_MODE_ENUM mode,
                               SSystemThreadKernelOutput** output);
    void (*deleteSystemThread)(SSystemThreadKernelOutput** output);
};
static_assert(sizeof(SD3D10CompilerFunctions) == 184);
static_assert(offsetof(SD3D10CompilerFunctions, compilePixelShader) == 7 * 8);
static_assert(offsetof(SD3D10CompilerFunctions, updateCallBuffer) == 15 * 8);

struct SD3D12CompilerFunctions
{
    using Compile = D3D10Function<const uint32_t*, const SPipelineLayoutDesc*, const SD3D10SignatureSet*,
                                  const SShaderProfilingInfo*, OPTIMIZER_LEVEL, SCompilerOutputCommon**>;

    // Each pipeline describes its own layout.
    bool (*createCompiler)(const PLATFORM_STR* platform, const void* unused, const _SOxaAdapterInfo* adapter,
                           CShaderCompiler** compiler);
    void (*deleteCompiler)(CShaderCompiler** compiler);
    Compile compileVertexShader;
    D3D10DeleteOutput deleteVertexOutput;
    Compile compileGeometryShader;
    D3D10Function<const SD3D12StreamOutput*, const SPipelineLayoutDesc*, const SD3D10SignatureSet*,
                  const SShaderProfilingInfo*, OPTIMIZER_LEVEL, SCompilerOutputCommon**>
        compileGeometryShaderWithStreamOutput;
    D3D10DeleteOutput deleteGeometryOutput;
    D3D10Function<const uint32_t*, const SPipelineLayoutDesc*, const SD3D10SignatureSet*,
                  const SShaderProfilingInfo*, OPTIMIZER_LEVEL, SIMD_LEVEL, SCompilerOutputCommon**,
                  SPixelOutputExtension**>
        compilePixelShader;
    void (*deletePixelOutput)(SCompilerOutputCommon** output, SPixelOutputExtension** extension);
    Compile compileHullShader;
    D3D10DeleteOutput deleteHullOutput;
    Compile compileDomainShader;
    D3D10DeleteOutput deleteDomainOutput;
    D3D10Function<const uint32_t*, const SPipelineLayoutDesc*, const SD3D10ComputeOptions*,
                  const SShaderProfilingInfo*, OPTIMIZER_LEVEL, SCompilerOutputCommon**>
        compileComputeShader;
    D3D10DeleteOutput deleteComputeOutput;
    bool (*createSystemThread)(CShaderCompiler* compiler, SYSTEM_THREAD_MODE_ENUM mode, uint32_t surface,
                               SSystemThreadKernelOutput** output);
    void (*deleteSystemThread)(SSystemThreadKernelOutput** output);
};
static_assert(sizeof(SD3D12CompilerFunctions) == 136);
static_assert(offsetof(SD3D12CompilerFunctions, createSystemThread) == 15 * 8);

struct SOpenCompilerArgs
{
    // Of Direct3D 10 and 11. With 0xB000F, 0xB0010, 0xB0020 (not on FamD) and 0xC0002 signatures have their
    // longer form; geometry shaders without stream output may have either. With these, 0xB000A and 0xB000B
    // the records of stream output have theirs. All other versions, such as 0, use the short forms, and
    // Direct3D 12 the longer ones.
    uint32_t interfaceVersion;
    uint32_t reserved4[3];
    RenderCoreFamily renderCore;
    uint32_t reserved20[3];
    void* functions; // the table to fill
};
static_assert(offsetof(SOpenCompilerArgs, renderCore) == 16);
static_assert(offsetof(SOpenCompilerArgs, functions) == 32);

// For a generation that the library doesn't serve, the table stays as it was. Direct3D 12 has FamB and FamC.
OXA_EXPORT void OpenCompiler10(SOpenCompilerArgs* arguments);
OXA_EXPORT void OpenCompiler12(SOpenCompilerArgs* arguments);

} // namespace OXA
