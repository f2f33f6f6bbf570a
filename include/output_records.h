// What an OpenGL compile returns: one record for each stage and generation.
//
// `core` has the kernel and says how to launch it. The fields behind it tell the driver which constants to
// send along with each draw. In the kernel's constant area come, in this order:
//
//     the driver's own constants    driverConstantBytes, each block at its offset
//     registers of the program      remainingRegisterBlocks of two, for the lowest bits that are set in
//                                   constantRegisterPairs: bit n stands for the registers 2n and 2n + 1
//     constants of buffers          core->common.gatheredRegisters, filled as core->common.gathers says
//
// constantRegisterBytes and constantRegisterPairs count the last two together. Blocks of the driver depend on
// the input state of the compile. The driver deletes a record with the operation of its stage in opengl.h.
#pragma once

#include "output_compute.h"
#include "output_domain.h"
#include "output_geometry.h"
#include "output_hull.h"
#include "output_pixel.h"
#include "output_vertex.h"

#include <cstddef>
#include <cstdint>

namespace OXA {

// An offset in bytes for a block that the kernel doesn't read.
constexpr uint32_t kNoDriverConstants = 0xFFFFFFFF;

// Where a vertex kernel expects what its input state asked for.
struct SVertexDriverConstants
{
    // fixesInputs: a byte for each input that the program declares, also for those that declaredInputs lacks:
    // 0x44 when its signed integers and 0x88 when its unsigned ones have to become floats. Only where the
    // hardware needs it.
    uint32_t inputFixUps = kNoDriverConstants;
    uint32_t clipPlanes = kNoDriverConstants;     // clipPlanes: four floats for each plane that is enabled
    uint32_t vertexIdOffset = kNoDriverConstants; // addsToVertexId, in programs that read it: an integer
    uint32_t positionMatrix = kNoDriverConstants; // transformsPosition: four rows
    uint32_t planeMatrix = kNoDriverConstants;    // transformsForPlanes: four rows
    uint32_t viewport = kNoDriverConstants;       // writesScreenPosition: scale x, y; offset in dwords 4, 5
    uint32_t windowHeight = kNoDriverConstants;   // flipsScreenPosition: a float in the second dword
};
static_assert(sizeof(SVertexDriverConstants) == 28);

template <class CoreOutput>
struct SVertexOutputOpenGL
{
    CoreOutput* core;
    uint32_t driverConstantBytes;
    SVertexDriverConstants driverConstants;
    uint32_t constantRegisterBytes;
    uint64_t constantRegisterPairs;
    uint32_t driverConstantBlocks;    // of 32 bytes
    uint32_t remainingRegisterBlocks; // of 32 bytes: without constants of buffers
};

struct SCompilerOutputVertexShaderOpenGL_FamA : SVertexOutputOpenGL<SCompilerOutputVertexShader_FamA>
{
}; // and FamB
struct SCompilerOutputVertexShaderOpenGL_FamC : SVertexOutputOpenGL<SCompilerOutputVertexShader_FamC>
{
};
struct SCompilerOutputVertexShaderOpenGL_FamD : SVertexOutputOpenGL<SCompilerOutputVertexShader_FamD>
{
};
static_assert(sizeof(SCompilerOutputVertexShaderOpenGL_FamA) == 64);
static_assert(offsetof(SCompilerOutputVertexShaderOpenGL_FamA, driverConstants) == 12);
static_assert(offsetof(SCompilerOutputVertexShaderOpenGL_FamA, constantRegisterBytes) == 40);
static_assert(offsetof(SCompilerOutputVertexShaderOpenGL_FamA, constantRegisterPairs) == 48);
static_assert(offsetof(SCompilerOutputVertexShaderOpenGL_FamA, remainingRegisterBlocks) == 60);

// Hull, domain and geometry shaders have one block: default tessellation levels, or clip planes as above.
template <class CoreOutput>
struct SMiddleStageOutputOpenGL
{
    CoreOutput* core;
    uint32_t driverConstantBytes; // 0 without the block
    uint32_t driverConstants;     // always 0
    uint32_t constantRegisterBytes;
    uint64_t constantRegisterPairs;
    uint32_t driverConstantBlocks;
    uint32_t remainingRegisterBlocks;
};

struct SCompilerOutputHullShaderOpenGL_FamA : SMiddleStageOutputOpenGL<SCompilerOutputHullShader_FamA>
{
};
struct SCompilerOutputHullShaderOpenGL_FamC : SMiddleStageOutputOpenGL<SCompilerOutputHullShader_FamC>
{
};
struct SCompilerOutputHullShaderOpenGL_FamD : SMiddleStageOutputOpenGL<SCompilerOutputHullShader_FamD>
{
};
struct SCompilerOutputDomainShaderOpenGL_FamA : SMiddleStageOutputOpenGL<SCompilerOutputDomainShader_FamA>
{
};
struct SCompilerOutputDomainShaderOpenGL_FamC : SMiddleStageOutputOpenGL<SCompilerOutputDomainShader_FamC>
{
};
struct SCompilerOutputDomainShaderOpenGL_FamD : SMiddleStageOutputOpenGL<SCompilerOutputDomainShader_FamD>
{
};
struct SCompilerOutputGeometryShaderOpenGL_FamA : SMiddleStageOutputOpenGL<SCompilerOutputGeometryShader_FamA>
{
};
struct SCompilerOutputGeometryShaderOpenGL_FamC : SMiddleStageOutputOpenGL<SCompilerOutputGeometryShader_FamC>
{
};
struct SCompilerOutputGeometryShaderOpenGL_FamD : SMiddleStageOutputOpenGL<SCompilerOutputGeometryShader_FamD>
{
};
static_assert(sizeof(SCompilerOutputHullShaderOpenGL_FamA) == 40);
static_assert(offsetof(SCompilerOutputHullShaderOpenGL_FamA, constantRegisterBytes) == 16);
static_assert(offsetof(SCompilerOutputHullShaderOpenGL_FamA, constantRegisterPairs) == 24);
static_assert(offsetof(SCompilerOutputHullShaderOpenGL_FamA, remainingRegisterBlocks) == 36);

// Where a pixel kernel expects what its program reads or its input state asked for.
struct SPixelDriverConstants
{
    // On FamA and FamB, in threads that know their sample: a byte for each square of four pixels with the
    // number of its sample; then where the samples lie, a nibble for each in sixteenths, x in one dword and y
    // in the next.
    uint32_t sampleInfo[2];
    uint32_t fogColor;
    uint32_t fogValues[4]; // in the order of SD3D9ConstantOffsets: offset, scale and both densities
    uint32_t position; // the height of the window less one, as a float, in programs that read the position
    // readsScreenPosition: the squared radius of round points. In dwords 4 to 7 the width w of their edge, as
    // w - 1/4, -w - 1/4, -w/2 - 1/16 and w/2 - 1/16.
    uint32_t screenPosition;
    uint32_t sampleMasks; // on FamA: a bit for each pixel that runs for one sample alone
};
static_assert(sizeof(SPixelDriverConstants) == 40);

template <class CoreOutput>
struct SPixelOutputOpenGL
{
    CoreOutput* core;
    uint32_t driverConstantBytes;
    SPixelDriverConstants driverConstants;
    uint32_t constantRegisterBytes;
    uint64_t constantRegisterPairs;
    uint32_t driverConstantBlocks;
    uint32_t remainingRegisterBlocks;
    uint8_t corePixelByte; // repeats one of the core record's last fields
};

// FamA and FamB share a layout; a compile returns the record of FamB for both.
struct SCompilerOutputPixelShaderOpenGL_FamA : SPixelOutputOpenGL<SCompilerOutputPixelShader_FamA>
{
};
struct SCompilerOutputPixelShaderOpenGL_FamB : SPixelOutputOpenGL<SCompilerOutputPixelShader_FamA>
{
};
struct SCompilerOutputPixelShaderOpenGL_FamC : SPixelOutputOpenGL<SCompilerOutputPixelShader_FamC>
{
};
struct SCompilerOutputPixelShaderOpenGL_FamD : SPixelOutputOpenGL<SCompilerOutputPixelShader_FamD>
{
};
static_assert(sizeof(SCompilerOutputPixelShaderOpenGL_FamB) == 80);
static_assert(offsetof(SCompilerOutputPixelShaderOpenGL_FamB, constantRegisterBytes) == 52);
static_assert(offsetof(SCompilerOutputPixelShaderOpenGL_FamB, constantRegisterPairs) == 56);
static_assert(offsetof(SCompilerOutputPixelShaderOpenGL_FamB, corePixelByte) == 72);

template <class CoreOutput>
struct SComputeOutputOpenGL
{
    CoreOutput* core;
    uint32_t driverConstantBytes;
    // For programs that read ThreadGroupCount: x, y and z. With usesSecondOffset the second one is valid
    // instead: there a dword names the binding-table entry of a buffer that begins with them.
    uint32_t driverConstants[2];
    uint32_t constantRegisterBytes;
    uint32_t constantRegisterPairs; // bit n also stands for pair n + 32
    uint32_t driverConstantBlocks;
    uint32_t remainingRegisterBlocks;
    uint32_t reserved24;
};

struct SCompilerOutputComputeShaderOpenGL_FamA : SComputeOutputOpenGL<SCompilerOutputComputeShader_FamA>
{
};
struct SCompilerOutputComputeShaderOpenGL_FamC : SComputeOutputOpenGL<SCompilerOutputComputeShader_FamC>
{
};
struct SCompilerOutputComputeShaderOpenGL_FamD : SComputeOutputOpenGL<SCompilerOutputComputeShader_FamD>
{
};
static_assert(sizeof(SCompilerOutputComputeShaderOpenGL_FamA) == 40);
static_assert(offsetof(SCompilerOutputComputeShaderOpenGL_FamA, constantRegisterBytes) == 20);
static_assert(offsetof(SCompilerOutputComputeShaderOpenGL_FamA, remainingRegisterBlocks) == 32);

} // namespace OXA
