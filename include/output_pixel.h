// The record of a compiled pixel shader. Drivers release it with the operation of its generation.
#pragma once

#include "output_common.h"

namespace OXA {

// A pixel shader has up to three kernels: for 8, 16 and 32 pixels at a time.
struct SCompilerOutputPixelKernels
{
    void* kernels[3]; // null where there is none
    uint32_t kernelBytes[3];
    uint32_t isPresent[3];
};
static_assert(sizeof(SCompilerOutputPixelKernels) == 48);

// Of a texture with video: the resource registers that stand for its further planes. Without any, its own.
struct SPlaneRegisters
{
    uint32_t first;
    uint32_t second;
};

// FamA and FamB. Later generations add fields behind these.
struct SCompilerOutputPixelShader_FamA
{
    SCompilerOutputCommon common;

    SCompilerOutputPixelKernels code;
    // Inputs that the hardware sets up, in the order of their registers: those of declaredInputs but for the
    // front face and what is known of a sample. In OpenGL and Direct3D 9 the position is none, either.
    uint32_t attributes;
    uint32_t isOfDirect3D9;
    // Up to the last entry that the program uses, with whole ranges if it has indices for them, without the
    // driver's own surfaces. Both are 0 in Direct3D 12, whose drivers lay out the table themselves.
    uint32_t bindingTableEntries;
    uint32_t bindingTableGroups; // a bit for every 32 entries that are in use; from FamB on
    uint32_t samplerGroups;      // fours of samplers that the program declares, wherever their registers lie
    uint32_t needsDerivatives;
    uint32_t isSingleBlock;
    uint32_t scratchBytes;   // for each thread
    uint32_t positionOffset; // 0 none, 2 of the centroid, 3 of the sample
    uint32_t writesCoverage;
    uint32_t hasAttributes;
    uint32_t hasConstants; // of the program, or for fog: others that the driver sends don't count
    uint32_t reserved230;
    // How many threads may run at a time, less one, and on NEB and TUL less two. From FamC on each group of
    // execution units has as many, and scratch memory must be enough for all groups.
    uint32_t lastThread;
    uint32_t payloadRegisters[3]; // in front of the constants, for each kernel
    uint32_t bringsCoverage;
    // Perspective at the pixel, the centroid and the sample, then the same without perspective.
    uint32_t barycentrics[6];
    uint32_t positionInterpolation; // numbers as positionOffset
    uint32_t bringsW;
    uint32_t bringsDepth;
    uint32_t earlyDepthStencil; // 2 where the program wants it, 1 where it declares UAVs or that code
    uint32_t depthOutput;       // 0 none, 1 any, 2 not smaller, 3 not greater than the primitive's
    uint32_t discards;
    uint32_t accessesMemory; // writes or changes it: reads alone don't count
    uint32_t renderTargets;  // a bit for each that is written; OpenGL: that the client's state names
    uint32_t hasNoEffect;    // neither colours nor unordered accesses, but perhaps a depth, or fewer pixels
    uint32_t runsPerSample;
    uint32_t bringsSampleInfo;
    uint32_t mixesCentroidAndSample; // FamA
    // The primitive's number arrives in these channels of an attribute. Where a geometry shader writes it,
    // the driver leaves the attribute as it is.
    uint32_t readsPrimitiveId;
    uint32_t primitiveIdAttribute;
    uint32_t primitiveIdChannels[4];
    uint32_t samplers;           // a bit for each
    uint32_t constantAttributes; // likewise: the same for all pixels of a primitive
    SPlaneRegisters planeRegisters[32];
    uint32_t reserved3B0[7];
    uint8_t isWorthWidening; // of a compile for 8 pixels only: another one for more may be faster
    uint8_t queriesSamplePositions;
    uint8_t reserved3CE[14];
    uint8_t stageByte;
    uint8_t reserved3DD[3];
};
static_assert(sizeof(SCompilerOutputPixelShader_FamA) == 992);
static_assert(offsetof(SCompilerOutputPixelShader_FamA, code) == 0x1D0);
static_assert(offsetof(SCompilerOutputPixelShader_FamA, samplerGroups) == 0x210);
static_assert(offsetof(SCompilerOutputPixelShader_FamA, lastThread) == 0x234);
static_assert(offsetof(SCompilerOutputPixelShader_FamA, barycentrics) == 0x248);
static_assert(offsetof(SCompilerOutputPixelShader_FamA, depthOutput) == 0x270);
static_assert(offsetof(SCompilerOutputPixelShader_FamA, readsPrimitiveId) == 0x290);
static_assert(offsetof(SCompilerOutputPixelShader_FamA, planeRegisters) == 0x2B0);
static_assert(offsetof(SCompilerOutputPixelShader_FamA, isWorthWidening) == 0x3CC);
static_assert(offsetof(SCompilerOutputPixelShader_FamA, stageByte) == 0x3DC);

struct SCompilerOutputPixelShader_FamC : SCompilerOutputPixelShader_FamA
{
    uint32_t readsFrontFacing;
    uint32_t hasNoColors;
};
static_assert(sizeof(SCompilerOutputPixelShader_FamC) == 1000);

struct SCompilerOutputPixelShader_FamD : SCompilerOutputPixelShader_FamC
{
    uint8_t reserved3E8[128];
    uint32_t outputChannels[10]; // that the program writes
    uint32_t coverageMode;
    uint32_t evaluatesInputs;
    uint32_t writesStencil;
    uint8_t reserved49C[12];
};
static_assert(sizeof(SCompilerOutputPixelShader_FamD) == 1192);

} // namespace OXA
