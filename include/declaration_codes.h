// The codes with which a shader's registers and stage properties are declared. They are stored as
// they come: a code without a name here is kept and handed on.
#pragma once

#include "il_tokens.h"

#include <cstdint>

namespace OXA {

// What a channel of an input or output register carries.
enum class SHADER_USAGE : uint32_t
{
    None = 0, // plain attribute
    Position = 1,
    ClipVertex = 2, // what the client's planes are compared with; otherwise the position
    Depth = 3,
    BlendWeight = 5,
    BlendIndices = 6,
    Normal = 7,
    PointSize = 8,
    TextureCoordinate = 9,
    Tangent = 10,
    Binormal = 11,
    TessellationFactor = 12,
    Color = 13,          // of a pixel shader's output: the render target that has the register's number
    SecondaryColor = 14, // channel w carries fog
    FogCoordinate = 15,
    FogFactor = 16,
    Whole17 = 17, // reaches the kernel with all channels, whatever it reads
    BackColor = 18,
    BackSecondaryColor = 19,
    ClipDistance = 20,
    FrontFacing = 21,
    CullDistance = 22,
    RenderTargetArrayIndex = 23,
    ViewportArrayIndex = 24,
    VertexID = 25,
    PrimitiveID = 26,
    InstanceID = 27,
    SampleIndex = 28,
    SamplePosition = 29, // FamC and FamD: the standard one, whatever the driver has programmed
    CoverageMask = 30,
    QuadEdgeFactorU0 = 31,
    QuadEdgeFactorU1 = 32,
    QuadEdgeFactorV0 = 33,
    QuadEdgeFactorV1 = 34,
    QuadInsideFactorU = 35,
    QuadInsideFactorV = 36,
    TriangleEdgeFactorU0 = 37,
    TriangleEdgeFactorV0 = 38,
    TriangleEdgeFactorW0 = 39,
    TriangleInsideFactor = 40,
    LineDensityFactor = 41,
    LineDetailFactor = 42,
    ThreadID = 43,
    ThreadGroupCount = 44,
    ThreadGroupID = 45,
    ThreadIDInGroup = 46,
    FlattenedThreadIDInGroup = 47,
    DepthGreaterEqual = 48,
    DepthLessEqual = 49,
    Stencil = 50, // a flag of the shader, never a register
    PixelHeaderValue = 51,
};

// How a pixel shader's input varies over the primitive.
enum class SHADER_INTERPOLATION_MODE : uint32_t
{
    None = 0,
    Default = 1, // as the client's state asks for colours, coordinates and fog; others are flat
    Constant = 2,
    Linear = 3,
    LinearCentroid = 4,
    LinearNoPerspective = 5,
    LinearNoPerspectiveCentroid = 6,
    LinearSample = 7,
    LinearNoPerspectiveSample = 8,
};

// A bit set of channels: bit 0 is x, bit 3 is w.
enum class SHADER_MASK : uint32_t
{
    None = 0,
    X = 1,
    Y = 2,
    Z = 4,
    W = 8,
    XYZW = 15,
};

constexpr SHADER_MASK operator|(SHADER_MASK a, SHADER_MASK b)
{
    return static_cast<SHADER_MASK>(static_cast<uint32_t>(a) | static_cast<uint32_t>(b));
}
constexpr bool Contains(SHADER_MASK mask, SHADER_CHANNEL channel)
{
    return (static_cast<uint32_t>(mask) >> static_cast<uint32_t>(channel) & 1) != 0;
}
constexpr SHADER_MASK MaskOf(SHADER_CHANNEL channel)
{
    return static_cast<SHADER_MASK>(1u << static_cast<uint32_t>(channel));
}

enum class SHADER_RESOURCE_RETURN_TYPE : uint32_t
{
    None = 0,
    Float = 1,
    UnsignedNormalized = 2,
    SignedNormalized = 3,
    UnsignedInteger = 4,
    SignedInteger = 5,
    Raw = 6, // together with the resource type for buffers
    Structured = 7,
};

enum class SHADER_UAV_ACCESS_MODE : uint32_t
{
    Undeclared = 0, // codes 1 to 3 belong to the client
};

enum class SHADER_SAMPLER_TYPE : uint32_t
{
    Default = 0, // codes 1 to 9 belong to the client; with 10, video keeps its values, as y, z and x
};

// Format of a typed unordered-access view, one byte. Zero leaves the format open: kernels take the bits as
// they are. Of the others they read these:
//
//                       floats    signed, unsigned integers    from 0 to 1    from -1 to 1
//     4 of 32 bits      9         10     11
//     4 of 16 bits      48        49     50                    51             52
//     4 of 8 bits                 97     98                    99             101
//     2 of 32 bits      26        27     28
//     2 of 16 bits      64        65     66                    67             68
//     2 of 8 bits                 117    118                   119            120
//     one of 32 bits    34        35     36
//     one of 16 bits    71        72     73                    74             75
//     one of 8 bits               123    124                   125            126
//     10, 10, 10, 2                      81                    79
//     11, 11, 10        78
enum class SURFACE_FORMAT : uint32_t
{
    Undeclared = 0,
};

enum class OXA_FLOAT_PRECISION : uint32_t
{
    Partial = 0,
    Single = 1,
    Double = 2,
};

enum class OXA_FLOAT_DENORM_MODE : uint32_t
{
    Undeclared = 0,
    Flush = 1,
    Keep = 2,
};

enum class OXA_EARLY_DEPTH_STENCIL_TEST_MODE : uint32_t
{
    Undeclared = 0, // 2 has both tests run before the program, 1 goes on to the record; there are no others
};

// Pixel shaders with which the driver clears render targets.
enum class CLEAR_PS : uint32_t
{
    None = 0,
    Form1 = 1,
    Form2 = 2,
};

// The rate of a shading phase of a multi-rate pixel shader, as the client numbers them.
enum class OXA_SHADING_RATE : uint32_t
{
    Undeclared = 0,
    Pixel = 1,
    Sample = 2,
};

enum class TESSELLATOR_DOMAIN_TYPE : uint32_t
{
    Quad = 0,
    Triangle = 1,
    Isoline = 2,
};

enum class TESSELLATOR_PARTITIONING_TYPE : uint32_t
{
    Integer = 0,
    PowerOfTwo = 1,
    FractionalOdd = 2,
    FractionalEven = 3,
};

enum class TESSELLATOR_OUTPUT_PRIMITIVE_TYPE : uint32_t
{
    Point = 0,
    Line = 1,
    TriangleClockwise = 2,
    TriangleCounterClockwise = 3,
};

// Codes 22 to 53 are patches of 1 to 32 control points.
enum class PRIMITIVE_TOPOLOGY_TYPE : uint32_t
{
    PointList = 0,
    LineList = 2,
    LineListAdjacency = 3,
    LineStrip = 4,
    LineStripAdjacency = 8,
    TriangleList = 10,
    TriangleListAdjacency = 11,
    TriangleStrip = 12,
    TriangleStripAdjacency = 13,
    Undefined = 54,
};

// Codes 7 to 38 are patches of 1 to 32 control points.
enum class GSHADER_INPUT_PRIMITIVE_TYPE : uint32_t
{
    Point = 0,
    Line = 1,
    Triangle = 2,
    LineAdjacency = 3,
    TriangleAdjacency = 4,
    Quad = 5,           // this and the next come from OpenGL only
    TriangleOpenGL = 6, // whose vertices no kernel puts into their order: strips want Triangle
    Patch1 = 7,
    Patch32 = 38,
};

} // namespace OXA
