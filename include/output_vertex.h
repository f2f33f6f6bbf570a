// The record of a compiled vertex shader. Drivers release it with the operation of its generation.
//
// A vertex leaves in rows of 16 bytes, in which the next stage and the setup of pixels find it:
//
//     0          render target index, viewport index and point size in y, z and w
//     1          position
//     2 and 3    distances to planes, if clipDistances or cullDistances has any
//     then       the outputs that the program declares, in the order of their registers and without gaps. In
//                Direct3D 10 to 12 with gaps: output n has row 2 + n, or 4 + n behind distances, whether the
//                registers before it are declared or not
//
// What the hardware reads has a row among the outputs, too: position, point size, distances, and the indices
// of target and viewport. Only a position that would be the very last row lacks it, in Direct3D 9 and in
// OpenGL with keepsPositionInHeader. Other outputs that the next stage doesn't read have no row, see
// readOutputs. Vertices of domain and geometry shaders have the same rows.
//
// From FamC on, the first output of a vertex shader has row 2 * dispatchMode: Direct3D 9 may leave rows 2 and
// 3 free.
#pragma once

#include "output_common.h"

namespace OXA {

// FamA and FamB. Later generations add fields behind these, and leave some of these 0.
struct SCompilerOutputVertexShader_FamA
{
    SCompilerOutputCommon common;

    void* kernel; // null for a shader that has no outputs and writes no memory
    uint32_t kernelBytes;
    uint32_t reserved1DC;
    uint32_t samplerGroups; // fours of samplers that the program declares, wherever their registers lie
    // Up to the last entry that the program uses, with whole ranges if it has indices for them, without the
    // driver's own surfaces. Both are 0 in Direct3D 12, whose drivers lay out the table themselves.
    uint32_t bindingTableEntries;
    uint32_t bindingTableGroups; // a bit for every 32 entries that are in use; from FamB on
    uint32_t isOfDirect3D9;
    uint32_t scratchBytes;    // for each thread
    uint32_t payloadStart;    // the first register behind the thread's header
    uint32_t inputReadLength; // pairs of rows that the hardware brings for each vertex
    uint32_t payloadSize;     // always 0
    // That may run at a time, counted from 0. From FamC on as many as the chip has, however much scratch
    // memory they take.
    uint32_t lastThread;
    // Pairs of rows in front of the outputs, where distances count in Direct3D 9 only. From FamC on other
    // clients have 0 here, and go by dispatchMode.
    uint32_t dispatchCode;
    uint32_t entrySize;     // of a vertex, in pairs of rows: its inputs come where its outputs leave
    uint32_t outputCount;   // rows behind the header, with that of a position which lacks it
    uint32_t entrySizeHalf; // the same in units of 64 bytes
    // System values arrive in these inputs: FamA and FamB name the register, later generations count those
    // that are declared before it. In Direct3D 10 to 12 these may put them beside what another input has.
    uint32_t hasInstanceId;
    uint32_t hasVertexId;
    uint32_t instanceIdInput;
    uint32_t vertexIdInput;
    uint32_t instanceIdChannels; // a bit for each; from FamC on
    uint32_t vertexIdChannels;   // likewise
    // A bit for each distance of the vertex. OpenGL's plane n has distance n. In Direct3D 9 the planes that
    // are enabled have the first distances, whatever their numbers.
    uint32_t clipDistances;
    uint32_t cullDistances;
    // The register that writesScreenPosition adds behind all declared ones, for screenPositionInput of the
    // pixel shader. FamA and FamB.
    uint32_t extraAttributeOutput;
    uint32_t inputEnd; // behind the highest declared input; 1 without any
    uint32_t writesViewportIndex;
    uint32_t writesRenderTargetIndex;
    uint32_t reserved244;
};
static_assert(sizeof(SCompilerOutputVertexShader_FamA) == 584);
static_assert(offsetof(SCompilerOutputVertexShader_FamA, kernel) == 0x1D0);
static_assert(offsetof(SCompilerOutputVertexShader_FamA, samplerGroups) == 0x1E0);
static_assert(offsetof(SCompilerOutputVertexShader_FamA, scratchBytes) == 0x1F0);
static_assert(offsetof(SCompilerOutputVertexShader_FamA, lastThread) == 0x200);
static_assert(offsetof(SCompilerOutputVertexShader_FamA, entrySizeHalf) == 0x210);
static_assert(offsetof(SCompilerOutputVertexShader_FamA, vertexIdInput) == 0x220);
static_assert(offsetof(SCompilerOutputVertexShader_FamA, cullDistances) == 0x230);
static_assert(offsetof(SCompilerOutputVertexShader_FamA, writesRenderTargetIndex) == 0x240);

struct SCompilerOutputVertexShader_FamC : SCompilerOutputVertexShader_FamA
{
    uint32_t isScalar;      // a channel for each vertex, instead of four for two vertices
    uint32_t dispatchMode;  // pairs of rows in front of the outputs, with those that stay free
    uint32_t dispatchValue; // pairs of rows that the outputs take; unless isScalar, as outputCount counts
    uint32_t lastInputEnd;  // what inputEnd is for the others
};
static_assert(sizeof(SCompilerOutputVertexShader_FamC) == 600);

struct SCompilerOutputVertexShader_FamD : SCompilerOutputVertexShader_FamC
{
};
static_assert(sizeof(SCompilerOutputVertexShader_FamD) == 600);

} // namespace OXA
