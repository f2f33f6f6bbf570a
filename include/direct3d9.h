// The way into the library for the drivers of Direct3D 9.
//
//     SD3D9CompilerFunctions functions;
//     SOpenCompiler9Args open = {};
//     open.renderCore = RenderCoreFamily::FamC; open.functions = &functions;
//     OpenCompiler9(&open);                                            // fills the table
//
//     SD3D9CompilerHandle* compiler = nullptr;                         // once for a device
//     functions.createCompiler(&platform, &layout, &adapter, 2, &compiler);
//
//     CD3D9Shader* shader = nullptr;                                   // once for a program
//     functions.createVertexShader(byteSize, tokens, compiler, nullptr, &shader);
//
//     SCompilerOutputCommon* output = nullptr;                         // the record of the generation
//     SD3D9ShaderInfo* info = nullptr;
//     SD3D9ClipPlaneInfo* planes = nullptr;
//     functions.compileVertexShader(shader, OPTIMIZER_LEVEL::Default, 0, &state, nullptr, nullptr,
//                                   &output, &info, &planes);
//     ... upload the kernel, launch it as the records say ...
//     functions.deleteVertexShader(&shader);                           // and with it all of its records
//     functions.deleteCompiler(&compiler);
//
// Kernels whose record has `isOfDirect3D9` want a float mode without infinities, if the hardware has one:
// programs normalise vectors by `rsq`, and count on 0 where there is no length. With an infinity, that would
// be no number.
//
// Programs are the plain tokens of shader models 1 to 3, as the runtime hands them over: from the version on.
// Programs of version 0xFFFF0000 are made from the texture stages of the fixed pipeline. Colours of vertices
// leave between 0 and 1 up to version 2.0; later programs write them as they are.
//
// Their constants lie in constant buffer 0, in rows of 16 bytes: floats from row 0 on, integers from 256 on,
// then four booleans to a row, from 272 on for FamA and FamB, from 288 on for FamC and FamD. An index behind
// the last float, as c0[a0.x] with 256 or more, isn't compared with their number: it reads integers and
// booleans. Sampler n reads resource n.
//
// Functions return 1 when they succeeded, and 0 otherwise. A failed one leaves nothing behind. Several
// threads may compile at once, but not the same shader.
#pragma once

#include "client_types.h"
#include "export.h"
#include "output_common.h"
#include "output_pixel.h"
#include "output_vertex.h"

#include <cstddef>
#include <cstdint>

namespace OXA {

class CD3D9Shader;
struct SD3D9CompilerHandle;
struct SShaderProfilingInfo; // what to measure, see profiling_info.h; null for nothing
struct SSystemThreadKernelOutput;

// A constant that the program defines.
struct SD3D9ConstantEntry
{
    uint32_t reg;       // among those of its type
    uint32_t values[4]; // floats, or the integers of an integer constant
};
static_assert(sizeof(SD3D9ConstantEntry) == 20);

// What a program says before any compile. The constants belong to the shader. Vertex shaders of version 1
// have none here in client mode 1, only in SD3D9ShaderInfo. Pixel shaders of version 1 may have c9 and c10,
// which the library computes with.
struct SD3D9ShaderSummary
{
    uint32_t reserved0;
    uint8_t majorVersion;
    uint8_t minorVersion;
    uint32_t floatCount;
    uint32_t integerCount;
    uint32_t boolCount;
    const SD3D9ConstantEntry* floats;
    const SD3D9ConstantEntry* integers;
    const SD3D9ConstantEntry* bools;
    // Records of vertex shaders end here.
    uint32_t samplers; // a bit for each that a pixel shader may read
};
static_assert(offsetof(SD3D9ShaderSummary, floatCount) == 8);
static_assert(offsetof(SD3D9ShaderSummary, floats) == 24);
static_assert(offsetof(SD3D9ShaderSummary, samplers) == 48);

// --- The state that a compile is for.

struct SD3D9VertexCompileInput
{
    uint32_t clipPlanes; // a bit for each of the client's six
};

struct SD3D9PixelCompileInput
{
    static constexpr uint32_t kSamplers = 16;
    static constexpr uint32_t kStages = 8;

    // Of texld and texldp: texels of the key's colour discard the pixel (1 and 3), or all others do (2).
    uint32_t colorKeys[kSamplers];
    uint8_t ignoresLevels[kSamplers];
    uint8_t compares[kSamplers]; // the texture has depths: coordinate z is compared with them, but in texldd
    uint8_t gathers[kSamplers];  // four texels at a time, from model 2 on
    // The kernel is made for copies, see copyCachedPixelShader. The four above don't count then. Only one
    // compile of a shader may ask for it.
    uint8_t isCached;
    // Changes nothing: one kernel serves all ways of shading. Colours are interpolated at the centroid, and
    // for flat ones the client's setup gives the hardware the same colour everywhere.
    uint32_t colorInterpolation;
    // Texture coordinates: 0 flat, 1 with perspective; from 2 on the further ways of Direct3D 10.
    uint32_t textureInterpolation;
    uint32_t fogMode; // 0 none, 1 factor of the vertices, 2 to 4 exponential, its square and linear, 5 linear
                      // in an input
    uint32_t fogSource;        // 3 for w, others for depth
    uint32_t fogInterpolation; // changes nothing, either
    // Of programs that don't declare their textures; others are two- or three-dimensional.
    uint8_t isCube[kSamplers];
    // 0x20, 0x40 and 0x60 project 2, 3 and 4 coordinates. `texcoord` then gives quotients, which aren't cut
    // to 0..1 as other coordinates are.
    uint32_t textureTransforms[kStages];
};
static_assert(sizeof(SD3D9PixelCompileInput) == 184);
static_assert(offsetof(SD3D9PixelCompileInput, ignoresLevels) == 64);
static_assert(offsetof(SD3D9PixelCompileInput, isCached) == 112);
static_assert(offsetof(SD3D9PixelCompileInput, colorInterpolation) == 116);
static_assert(offsetof(SD3D9PixelCompileInput, fogMode) == 124);
static_assert(offsetof(SD3D9PixelCompileInput, isCube) == 136);
static_assert(offsetof(SD3D9PixelCompileInput, textureTransforms) == 152);

// Which channels of a vertex shader's outputs the next stage reads: one value for each bit of the mask.
struct SD3D9SlotFlagRecord
{
    uint8_t isPresent;
    uint32_t slots;
    uint32_t values[32];
};
static_assert(sizeof(SD3D9SlotFlagRecord) == 136);
static_assert(offsetof(SD3D9SlotFlagRecord, slots) == 4);

// --- What a compile tells beside its output record. All belongs to the shader.

struct SD3D9SignatureEntry
{
    // Not as in declarations: 1 binormal, 2 blend indices, 3 blend weight, 4 color, 5 depth, 6 fog, 7 normal,
    // 8 position, 9 point size, 10 tangent, 11 tessellation factor, 12 texture coordinate, 13 front facing.
    // Between the stages also 14 transformed position, 15 sample.
    uint32_t usage;
    uint32_t usageIndex;
    // As declaredInputs counts: not the program's own number. Vertices have a row for each, without gaps.
    uint32_t reg;
};
static_assert(sizeof(SD3D9SignatureEntry) == 12);

struct SD3D9ShaderInfo
{
    static constexpr uint32_t kInputs = 16;
    static constexpr uint32_t kOutputs = 13;

    // In the order of their registers; the rest is 0. A register whose channels have several usages has an
    // entry for each, as long as there is room for the registers behind it. With more names than entries some
    // are missing: a pixel shader doesn't find what they hand on.
    //
    // An output belongs to the input with the same usage and index. Names that share an input lie in the same
    // channels of one output, as the hardware sets up whole registers. They are interpolated alike: at the
    // centroid where one of them is, and coordinates beside other names with perspective, whatever
    // `textureInterpolation` says.
    SD3D9SignatureEntry inputs[kInputs];
    SD3D9SignatureEntry outputs[kOutputs]; // that leave the kernel
    // Constants that the program defines: the client puts them among its own.
    uint32_t floatCount;
    uint32_t integerCount;
    uint32_t boolCount;
    SD3D9ConstantEntry* floats;
    SD3D9ConstantEntry* integers;
    SD3D9ConstantEntry* bools;
    uint8_t majorVersion;
    uint8_t minorVersion;
};
static_assert(sizeof(SD3D9ShaderInfo) == 392);
static_assert(offsetof(SD3D9ShaderInfo, outputs) == 192);
static_assert(offsetof(SD3D9ShaderInfo, floatCount) == 348);
static_assert(offsetof(SD3D9ShaderInfo, floats) == 360);
static_assert(offsetof(SD3D9ShaderInfo, majorVersion) == 384);

// Where the first constants of a pixel kernel's payload want values of the client's state, in bytes.
struct SD3D9ConstantOffsets
{
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    struct Stage
    {
        uint32_t bumpMatrix; // m00, m10, m01, m11
        uint32_t luminanceScale;
        uint32_t luminanceOffset;
    };

    uint32_t registers; // of 32 bytes
    uint32_t fogColor;
    // What the formula computes the factor with, from a distance d.
    uint32_t fogOffset; // linear: offset - scale * d
    uint32_t fogScale;
    uint32_t fogDensity;        // exponential: 2^-(density * d)
    uint32_t fogSquaredDensity; // its square: 2^-(density * d)^2
    Stage stages[SD3D9PixelCompileInput::kStages];
};
static_assert(sizeof(SD3D9ConstantOffsets) == 120);

// The planes lie at the start of a vertex kernel's constants, two in a register. Plane n has the place n,
// whether those before it are enabled or not.
struct SD3D9ClipPlaneInfo
{
    uint32_t registers;
    uint32_t reserved4;
};
static_assert(sizeof(SD3D9ClipPlaneInfo) == 8);

// --- The table. Each function serves the generation that the table was asked for.

struct SD3D9CompilerFunctions
{
    // Without a summary, null.
    using Create = int (*)(uint32_t byteSize, const uint32_t* tokens, SD3D9CompilerHandle* compiler,
                           SD3D9ShaderSummary* summary, CD3D9Shader** shader);
    using Delete = void (*)(CD3D9Shader** shader);

    // `clientMode` is 2 for the current runtime; 0 and 1 are older ones, which keep all constants in the
    // buffer.
    int (*createCompiler)(const PLATFORM_STR* platform, const SBindingTableLayout* layout,
                          const _SOxaAdapterInfo* adapter, uint32_t clientMode,
                          SD3D9CompilerHandle** compiler);
    void (*deleteCompiler)(SD3D9CompilerHandle** compiler);
    void (*unused)();
    // Matches what a vertex shader writes with what a pixel shader reads. `slotKeys` is the SD3D9ShaderInfo
    // of the vertex shader, `rankSource` the output record of the pixel shader, and `keyTable` its
    // SD3D9ShaderInfo. So both are compiled before, and then the vertex shader once more, with the record.
    // False when the pixel shader reads all outputs: the first compile will do.
    bool (*buildSlotFlagRecord)(SD3D9CompilerHandle* compiler, const uint32_t* slotKeys,
                                const uint32_t* rankSource, const uint32_t* keyTable,
                                SD3D9SlotFlagRecord* record);
    void (*getShaderBytecode)(CD3D9Shader* shader, uint32_t* byteSize, const uint32_t** tokens);
    Create createVertexShader;
    Delete deleteVertexShader; // leaves the caller's pointer
    Create createPixelShader;
    Delete deletePixelShader; // and clears it
    int (*compileVertexShader)(CD3D9Shader* shader, OPTIMIZER_LEVEL level, uint8_t forbidsFusing,
                               const SD3D9VertexCompileInput* input, const SShaderProfilingInfo* profiling,
                               const SD3D9SlotFlagRecord* slotFlags, SCompilerOutputCommon** output,
                               SD3D9ShaderInfo** info, SD3D9ClipPlaneInfo** clipPlanes);
    // `slotFlags` changes nothing.
    int (*compilePixelShader)(CD3D9Shader* shader, OPTIMIZER_LEVEL level, SIMD_LEVEL widths,
                              const SD3D9PixelCompileInput* input, const SShaderProfilingInfo* profiling,
                              const SD3D9SlotFlagRecord* slotFlags, SCompilerOutputCommon** output,
                              SD3D9ShaderInfo** info, SD3D9ConstantOffsets** offsets);
    // Makes another kernel from one that was compiled for copies, without a compile. For each sampler: 0
    // samples, 1 compares, 2 gathers: the hardware's own four texels, where compiles with `gathers` begin
    // half a texel further and with the upper left one.
    int (*copyCachedPixelShader)(CD3D9Shader* shader, const uint32_t* samplerModes,
                                 SCompilerOutputCommon** output, SD3D9ShaderInfo** info,
                                 SD3D9ConstantOffsets** offsets);
    int (*createSystemThread)(SD3D9CompilerHandle* compiler, SSystemThreadKernelOutput** output);
    void (*deleteSystemThread)(SSystemThreadKernelOutput** output);
};
static_assert(sizeof(SD3D9CompilerFunctions) == 112);

struct SOpenCompiler9Args
{
    uint32_t reserved0[3];
    RenderCoreFamily renderCore;
    uint32_t reserved16[4];
    SD3D9CompilerFunctions* functions; // the table to fill
};
static_assert(offsetof(SOpenCompiler9Args, renderCore) == 12);
static_assert(offsetof(SOpenCompiler9Args, functions) == 32);

// For a generation that the library doesn't serve, the table stays as it was.
OXA_EXPORT void OpenCompiler9(const SOpenCompiler9Args* arguments);

} // namespace OXA
