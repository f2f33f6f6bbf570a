// What the registers hold that a thread finds filled when it starts. Stage translators declare the
// ones they read, compile drivers lay them out, and both name them by kind and index.
#pragma once

#include <cstdint>

namespace OXA {

enum class PayloadKind : uint8_t
{
    ThreadHeader = 0, // of every stage

    // Pixel. The index is the half of the dispatch.
    PixelHeader = 1,
    PerspectivePixel = 2, // barycentrics
    PerspectiveCentroid = 3,
    PerspectiveSample = 4,
    LinearPixel = 5,
    LinearCentroid = 6,
    LinearSample = 7,
    SourceDepth = 8,
    SourceW = 9,
    PositionOffset = 10,
    SampleCoverage = 11,
    // Single registers.
    SampleInfo = 12,
    Fog = 13,
    PositionCoverage = 14,
    CentroidChoice = 15,
    AlphaAdjustment = 16,
    MaskSelect = 17,
    UnpackSelect = 18,
    Pixel19 = 19,
    PixelConstants = 20, // one register for two constants
    PixelAttribute = 21, // setup data of an input register, for two channels

    // Vertex, vec4 path.
    VertexFixUp = 22,
    VertexClipPlanes = 23, // two planes a register
    VertexId = 24,
    VertexTransform = 25,
    VertexPlanePosition = 26,
    VertexExtraPosition = 27,
    VertexSecondExtraPosition = 28,
    VertexConstants = 29,
    VertexInput = 30,

    // Vertex, scalar path.
    ScalarVertexOutputHandle = 31,
    ScalarVertexFixUp = 32,
    ScalarVertexClipPlanes = 33,
    ScalarVertexMarkedInput = 34,
    ScalarVertexTransform = 35,
    ScalarVertexPlanePosition = 36,
    ScalarVertexConstants = 37,
    ScalarVertexInput = 38, // input register, channel

    // Geometry, vec4 path.
    GeometryPrimitiveId = 39,
    GeometryInputHandles = 40,
    GeometryClipPlanes = 41,
    GeometryConstants = 42,
    GeometryInput = 43, // vertex, place among all inputs

    // Geometry, scalar path.
    ScalarGeometryOutputHandle = 44,
    ScalarGeometryPrimitiveId = 45,
    ScalarGeometryInputHandle = 46,
    ScalarGeometryClipPlanes = 47,
    ScalarGeometryConstants = 48,
    ScalarGeometryInput = 49,

    // Domain, vec4 path.
    DomainHeader = 50,
    DomainClipPlanes = 51,
    DomainConstants = 52,
    DomainPatchConstants = 53,
    DomainControlPoint = 54,

    // Domain, scalar path.
    ScalarDomainPrimitiveId = 55,
    ScalarDomainPointX = 56,
    ScalarDomainPointY = 57,
    ScalarDomainPointZ = 58,
    ScalarDomainOutputHandle = 59,
    ScalarDomainLast = 60, // behind all others
    ScalarDomainClipPlanes = 61,
    ScalarDomainConstants = 62,
    ScalarDomainPatchConstants = 63,
    ScalarDomainControlPoint = 64,

    // Hull, vec4 path.
    HullInputHandles = 69,
    HullTessellationLevels = 70, // OpenGL's defaults
    HullConstants = 71,
    HullInput = 72,

    // Hull, scalar path.
    ScalarHullInputHandle = 73,
    ScalarHullTessellationLevels = 74,
    ScalarHullPrimitiveId = 75,
    ScalarHullOutputHandle = 76,
    ScalarHullConstants = 77,
    ScalarHullInput = 78,

    // Compute.
    ComputeDispatch = 85, // offsets and sizes of an OpenCL dispatch
    ComputeGroupCount = 86,
    ComputeConstants = 87,
    ComputeLocalIndex = 88, // half
    ComputeLocalId = 89,    // dimension, half
    ComputeBuffers = 90,    // offsets of eight buffers a register; the next four continue them
    ComputeBuffers91 = 91,
    ComputeBuffers92 = 92,
    ComputeBuffers93 = 93,
    ComputeBuffers94 = 94,

    // Every stage.
    Undefined = 95, // names a register, but the thread brings no value for it
    // Of an input layout that the client prepared.
    Prepared96 = 96,
    Prepared97 = 97,
    Prepared98 = 98,
    Prepared99 = 99,
    None = 100,
    HullHeader = 101, // the thread's header as it was: the kernel copies it in front of its first program
};

// Values of the channels of a wide dispatch, which passes may take apart.
constexpr bool ArrivesInQuarters(PayloadKind kind)
{
    return kind >= PayloadKind::PerspectivePixel && kind <= PayloadKind::SourceDepth;
}

} // namespace OXA
