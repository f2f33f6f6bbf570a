// The record of a compiled hull shader. Drivers release it with the operation of its generation.
#pragma once

#include "output_common.h"

namespace OXA {

// FamA and FamB. Later generations leave some fields 0.
struct SCompilerOutputHullShader_FamA
{
    SCompilerOutputCommon common;

    uint32_t samplerGroups; // fours of samplers that the program declares, wherever their registers lie
    // Up to the last entry that the program uses, with whole ranges if it has indices for them, without the
    // driver's own surfaces. Both are 0 in Direct3D 12, whose drivers lay out the table themselves.
    uint32_t bindingTableEntries;
    uint32_t bindingTableGroups; // a bit for every 32 entries that are in use; from FamB on
    // That may run at a time, counted from 0. From FamC on as many as the chip has, however much scratch
    // memory they take.
    uint32_t lastThread;
    uint32_t isPresent; // always 1
    uint32_t threads;   // for each patch
    void* kernel;
    uint32_t kernelBytes;
    uint32_t scratchBytes; // for each thread
    uint32_t reserved1F8;
    uint32_t fetchesInputs;   // threads get handles of the control points instead
    uint32_t payloadStart;    // registers of the thread before what the client's driver fills
    uint32_t inputReadLength; // of a control point, in pairs of rows
    // Pairs of rows in front of a point's first input, in OpenGL. Drivers of Direct3D don't go by it: there
    // are 2 where the record of the vertex shader has clipDistances or cullDistances, else 1. They find 2
    // here where threads work on several patches and control points leave with clip distances.
    uint32_t headerPairs;
    uint32_t hasDefaultLevels;
    uint32_t entrySize;          // of a control point that leaves, in pairs
    uint32_t outputCount;        // always 0
    uint32_t entrySizeHalf;      // of the whole patch with its factors, in units of 64 bytes
    uint32_t hasInputHandles;    // the same as fetchesInputs
    uint32_t patchConstantPairs; // of rows, between the factors' pair and the control points
    uint32_t outputControlPoints;
    uint32_t inputControlPoints; // FamA and FamB
    uint32_t hasInstanceId;      // to FamC, and so are the next two
    uint32_t instanceIdRegister;
    uint32_t instanceIdChannels; // FamC
    uint32_t partitioning;       // as TESSELLATOR_PARTITIONING_TYPE numbers them; likewise the next two,
    uint32_t outputPrimitive;
    uint32_t domain; // which OpenGL's programs declare for the domain shader
    float mostTessellation;
    uint32_t reserved248[2];
};
static_assert(sizeof(SCompilerOutputHullShader_FamA) == 592);
static_assert(offsetof(SCompilerOutputHullShader_FamA, kernel) == 488);
static_assert(offsetof(SCompilerOutputHullShader_FamA, fetchesInputs) == 508);
static_assert(offsetof(SCompilerOutputHullShader_FamA, outputControlPoints) == 548);
static_assert(offsetof(SCompilerOutputHullShader_FamA, mostTessellation) == 580);

struct SCompilerOutputHullShader_FamC : SCompilerOutputHullShader_FamA
{
};

struct SCompilerOutputHullShader_FamD : SCompilerOutputHullShader_FamC
{
    uint32_t dispatchMode; // a thread works on one patch (0), on two (1) or on eight (2)
    uint32_t bringsPrimitiveId;
};
static_assert(sizeof(SCompilerOutputHullShader_FamD) == 600);

} // namespace OXA
