// What an OpenGL driver tells a compile about its state: one record for each stage.
//
// Start from an empty record, which asks for nothing, and set what the kernel has to do:
//
//     SCompilerInputStateVertexShaderOpenGL state = {};
//     state.clipPlanes = 0b11;
//
// The library reads the record only during the call. Bytes between the fields don't matter.
#pragma once

#include "client_types.h"
#include "declaration_codes.h"

#include <cstddef>
#include <cstdint>

namespace OXA {

// The state that all stages share.
struct SCompilerInputStateOpenGL
{
    static constexpr uint32_t kTextures = 32;
    static constexpr uint32_t kAllOutputsRead = 0xFFFFFFFF;

    // FamA has no hardware for these, so that the kernel does the work. By texture: four selectors of three
    // bits for the channels r, g, b and a of a sample (0 to 3 take x, y, z or w, 4 is zero, 5 is one), then a
    // bit that switches them on.
    uint16_t textureSwizzles[kTextures] = {};
    // By sampler, for gathers from integer textures: how coordinates beyond the texture wrap (0 repeats,
    // 1 mirrors, 2 clamps to the edge, 3 to the border), and the border's value. The texture ends at 1 there,
    // whatever its sampler says: a program that has coordinates in texels divides them by the size.
    uint32_t wrapModes[3][kTextures] = {}; // along s, t and r
    uint32_t borderValues[kTextures][kChannelCount] = {};

    uint32_t clientState = 0; // the driver's own word; it changes no kernel

    // Vertex shaders: outputs that the next stage reads. Only registers whose bit is set are kept, besides
    // those that the hardware reads. Each set bit, from the lowest on, has a word with the channels in bits 0
    // to 3: with 0 the output keeps its row, but not its values. The next stage must declare all that are
    // kept, the position as well: it counts its inputs as output_vertex.h counts rows. Pixel shaders get only
    // what the driver sets up for them. Their declaredInputs name neither a fogInput that the program doesn't
    // declare nor the colours of back faces: add those. Other stages keep all of their outputs, and domain
    // shaders must declare those of the hull shader up to the highest.
    uint32_t readOutputs = kAllOutputsRead;
    uint32_t readOutputChannels[32] = {};

    uint8_t switches[32] = {}; // no vertex kernel depends on them
};
static_assert(sizeof(SCompilerInputStateOpenGL) == 1128);
static_assert(offsetof(SCompilerInputStateOpenGL, wrapModes) == 64);
static_assert(offsetof(SCompilerInputStateOpenGL, borderValues) == 448);
static_assert(offsetof(SCompilerInputStateOpenGL, clientState) == 960);
static_assert(offsetof(SCompilerInputStateOpenGL, readOutputChannels) == 968);
static_assert(offsetof(SCompilerInputStateOpenGL, switches) == 1096);

// How an attribute lies in memory where the hardware reads it only in part. The kernel does the rest.
enum class VERTEX_ELEMENT_FORMAT : uint32_t
{
    None = 0,
    // 10, 10, 10 and 2 bits, which the hardware takes apart without knowing all signs. They become floats of
    // the same value, floats from -1 or 0 to 1, or stay integers. It brings unsigned integers, but normalized
    // ones as floats: x, y and z with their signs, w always from 0 to 1.
    Unsigned = 1,
    UnsignedNormalized = 2,
    UnsignedInteger = 3,
    Signed = 4,
    SignedNormalized = 5,
    SignedInteger = 6,
    // The same with x and z in each other's place.
    SwappedUnsigned = 7,
    SwappedUnsignedNormalized = 8,
    SwappedUnsignedInteger = 9,
    SwappedSigned = 10,
    SwappedSignedNormalized = 11,
    SwappedSignedInteger = 12,
    // The same bits, still together in channel x: those of x are the highest, those of w the lowest.
    Packed = 13,
    PackedNormalized = 14,
    PackedSigned = 15,
    PackedSignedNormalized = 16,
    // 16.16 fixed point, in one to four channels, which the hardware brings as signed integers.
    Fixed1 = 17,
    Fixed2 = 18,
    Fixed3 = 19,
    Fixed4 = 20,
    UnsignedXYZ = 21, // integers that become floats
};

struct SCompilerInputStateVertexShaderOpenGL
{
    static constexpr uint32_t kElements = 16;

    SCompilerInputStateOpenGL common;

    // Most switches need values that the driver puts among its constants: see SVertexDriverConstants.
    ClientBool fixesInputs = false;
    ClientBool convertsElement[kElements] = {}; // by input register; the next tells how
    VERTEX_ELEMENT_FORMAT elementFormats[kElements] = {};
    ClientBool clampsColors = false;
    // A bit for each plane that is enabled. Their distances replace those that the program writes, for the
    // hardware. In the rows of the program's own outputs they do so only where a kernel of vertex or domain
    // shaders works on two vertices: what pixels read there is unknown. Only the last stage in front of
    // pixels may have any planes: one behind it would look for its inputs in other rows.
    uint8_t clipPlanes = 0;
    ClientBool addsToVertexId = false;
    // A position that is the last output has no other place. Only in front of pixels: other stages look for
    // a row of its own.
    ClientBool keepsPositionInHeader = false;
    // A matrix makes the position of the input with that usage, unless the program writes it; likewise the
    // one that is compared with the planes.
    ClientBool transformsPosition = false;
    ClientBool transformsForPlanes = false;
    ClientBool writesScreenPosition = false; // as a further output, from the position; 0 on FamC, FamD
    ClientBool flipsScreenPosition = false;  // where window or pixel program (not both) count from below
};
static_assert(sizeof(SCompilerInputStateVertexShaderOpenGL) == 1220);
static_assert(offsetof(SCompilerInputStateVertexShaderOpenGL, convertsElement) == 1129);
static_assert(offsetof(SCompilerInputStateVertexShaderOpenGL, elementFormats) == 1148);
static_assert(offsetof(SCompilerInputStateVertexShaderOpenGL, clampsColors) == 1212);
static_assert(offsetof(SCompilerInputStateVertexShaderOpenGL, flipsScreenPosition) == 1219);

struct SCompilerInputStateHullShaderOpenGL
{
    SCompilerInputStateOpenGL common;

    // Clamps colours; the inner factor serves as an edge's, too; lines have their factors in the other order;
    // inner factors of quads are raised, where the hardware needs it.
    uint8_t options[4] = {};
    // The driver's constants have tessellation factors. The program declares all of them as patch constants,
    // and replaces those that it writes. They are eight dwords, as the tessellator reads them: from dword 2
    // on inner v and u, then the edges v1, u1, v0 and u0; of triangles from 4 on inner, w, v and u; of lines
    // 6 density and 7 detail. The options change them like the program's own: the third exchanges 6 and 7. As
    // many control points leave as come in, whatever the program declares.
    ClientBool hasDefaultLevels = false;
    uint32_t controlPoints = 0; // of a patch; 0 leaves them to the program
};
static_assert(sizeof(SCompilerInputStateHullShaderOpenGL) == 1140);
static_assert(offsetof(SCompilerInputStateHullShaderOpenGL, hasDefaultLevels) == 1132);
static_assert(offsetof(SCompilerInputStateHullShaderOpenGL, controlPoints) == 1136);

struct SCompilerInputStateDomainShaderOpenGL
{
    SCompilerInputStateOpenGL common;

    ClientBool option = false;  // clamps colours
    uint32_t controlPoints = 0; // of a patch; 0 leaves them to the program
    uint8_t clipPlanes = 0;     // as of vertex shaders: none with a geometry shader behind
};
static_assert(sizeof(SCompilerInputStateDomainShaderOpenGL) == 1140);
static_assert(offsetof(SCompilerInputStateDomainShaderOpenGL, controlPoints) == 1132);
static_assert(offsetof(SCompilerInputStateDomainShaderOpenGL, clipPlanes) == 1136);

struct SCompilerInputStateGeometryShaderOpenGL
{
    SCompilerInputStateOpenGL common;

    ClientBool option = false; // clamps colours
    uint8_t clipPlanes = 0;
};
static_assert(sizeof(SCompilerInputStateGeometryShaderOpenGL) == 1132);
static_assert(offsetof(SCompilerInputStateGeometryShaderOpenGL, clipPlanes) == 1129);

struct SCompilerInputStateComputeShaderOpenGL
{
    SCompilerInputStateOpenGL common;

    ClientBool usesSecondOffset = false; // of the two in the compile's result
    // FamD only: as limitsThreads and mostThreads in opencl.h.
    ClientBool optionFamD = false;
    uint32_t valueFamD = 0;
};
static_assert(sizeof(SCompilerInputStateComputeShaderOpenGL) == 1136);
static_assert(offsetof(SCompilerInputStateComputeShaderOpenGL, valueFamD) == 1132);

struct SCompilerInputStatePixelShaderOpenGL
{
    static constexpr uint32_t kSamplers = 32;

    SCompilerInputStateOpenGL common;

    // By sampler: whether it reads video, of which the kernel makes colours. Textures with planes of their
    // own are converted in any case.
    ClientBool convertsVideo[kSamplers] = {};
    uint8_t carriedSamplerBytes[kSamplers] = {};
    // 0 standard definition, 1 high definition, 2 standard definition in full range.
    uint32_t videoStandards[kSamplers] = {};
    uint32_t swapsChroma[kSamplers] = {}; // 1: its values come in the other order

    // For inputs that the program declares with the default mode.
    SHADER_INTERPOLATION_MODE colorInterpolation = SHADER_INTERPOLATION_MODE::None;
    SHADER_INTERPOLATION_MODE textureInterpolation = SHADER_INTERPOLATION_MODE::None; // None: no perspective

    ClientBool appliesFog = false; // w of secondary colours is 0 then, and the fog's where it is evaluated
    uint32_t fogMode = 0;          // 0: an input has the factor, 1 to 3: exponential, its square, linear
    uint32_t fogSource = 0;        // of the distance: 0 depth, 1 w, 2 an input
    // The register of that input, and its channel. If the program doesn't declare it, declaredInputs lacks
    // it, and it is the last attribute. Beside a flat colour it would be flat, too, for constantAttributes
    // name whole registers; and clampsColors of the stage before cuts w of secondary colours. Constant beside
    // what varies, it has the value of the first vertex.
    uint32_t fogInput = 0;
    uint32_t fogVariant = 0;
    SHADER_INTERPOLATION_MODE fogInterpolation = SHADER_INTERPOLATION_MODE::None;
    uint32_t carriedFogWords[8] = {};

    // For windows whose rows count from below. Positions are turned, too, unless the program counts like that
    // itself: SetIsYPositionInverted.
    ClientBool negatesDerivativesY = false;
    uint32_t carriedWord = 0;
    ClientBool clampsColors = false;
    // A bit for each of eight; colours are cut behind fog and blending, both of dual sources by target 0's.
    uint32_t clampedTargets = 0;
    ClientBool hasOutputPass = false; // no kernel can do it: compiles fail
    uint32_t outputPass = 0;          // four bits
    uint8_t renderTargets = 0; // a bit for each; those that the program doesn't write get its first colour
    ClientBool ignoresCoverageOutput = false;
    ClientBool optionA = false; // primitives were cut in two: their number is halved
    // By texture: 0 has colours, the others video with further planes, for which the program's resource
    // registers that are free are taken. 1 has two more, 2 one with both chroma values, 3 the same in the
    // other order. Loads take the same texel of each, and know no sampler's state.
    uint32_t videoPlanes[32] = {};
    ClientBool seesWholeCoverage = false; // also in a thread that runs for one sample: from FamB on

    // Where the vertex shader wrote its position on the screen. A phase scales alpha as its program does. The
    // kernel asks for the position, too: a program without it gets it in the lowest free register, of which
    // declaredInputs tells. It is no attribute.
    ClientBool readsScreenPosition = false;
    uint32_t screenPositionInput = 0;
    ClientBool hasNoScreenConstants = false; // the input has the edge's width in z, the squared radius in w

    // The kernel blends with the target's colour, both multiplied by their alpha: 1 multiply, 2 screen,
    // 3 overlay, 4 darken, 5 lighten, 6 colour dodge, 7 colour burn, 8 hard light, 9 soft light, 10
    // difference, 11 exclusion, then hue, saturation, colour and luminosity.
    uint32_t blendEquation = 0;
    // Inputs stay where they are, but for z and w of the position: see interpolatesPerSample.
    ClientBool runsPerSample = false;
    // A bit for each target whose messages have no header; further targets do without the first one's alpha;
    // threads know their sample.
    uint8_t sampleOptions[3] = {};
    ClientBool interpolatesPerSample = false; // inputs that the program declares as linear
};
static_assert(sizeof(SCompilerInputStatePixelShaderOpenGL) == 1692);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, videoStandards) == 1192);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, colorInterpolation) == 1448);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, fogMode) == 1460);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, fogInterpolation) == 1476);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, negatesDerivativesY) == 1512);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, clampsColors) == 1520);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, hasOutputPass) == 1528);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, renderTargets) == 1536);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, videoPlanes) == 1540);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, readsScreenPosition) == 1669);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, screenPositionInput) == 1672);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, blendEquation) == 1680);
static_assert(offsetof(SCompilerInputStatePixelShaderOpenGL, interpolatesPerSample) == 1688);

} // namespace OXA
