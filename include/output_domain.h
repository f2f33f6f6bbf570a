// The record of a compiled domain shader. Drivers release it with the operation of its generation.
#pragma once

#include "output_common.h"

namespace OXA {

// FamA and FamB. Later generations add fields behind these, and leave some of these 0.
struct SCompilerOutputDomainShader_FamA
{
    SCompilerOutputCommon common;

    void* kernel;
    uint32_t kernelBytes;
    uint32_t reserved1DC;
    uint32_t samplerGroups; // fours of samplers that the program declares, wherever their registers lie
    // Up to the last entry that the program uses, with whole ranges if it has indices for them, without the
    // driver's own surfaces. Both are 0 in Direct3D 12, whose drivers lay out the table themselves.
    uint32_t bindingTableEntries;
    uint32_t bindingTableGroups; // a bit for every 32 entries that are in use; from FamB on
    uint32_t scratchBytes;       // for each thread
    uint32_t payloadStart;       // registers of the thread before what the client's driver fills
    uint32_t inputReadLength;    // pairs of rows that come from the patch; see dispatchMode
    uint32_t inputReadOffset;    // pairs of rows in front of them
    // That may run at a time, counted from 0. From FamC on as many as the chip has, however much scratch
    // memory they take.
    uint32_t lastThread;
    uint32_t isPresent;       // always 1, as isEnabled
    uint32_t reportsDispatch; // early chips of FamC must know that a thread has eight points
    uint32_t isEnabled;
    // Of a vertex, in front of its outputs; in Direct3D distances add 1. From FamC on vertexHeaderPairs has
    // them all.
    uint32_t headerPairs;
    uint32_t entrySize; // of a vertex, in pairs
    uint32_t outputCount;
    uint32_t entrySizeHalf;
    uint32_t clipDistances;
    uint32_t cullDistances;
    uint32_t domain; // as TESSELLATOR_DOMAIN_TYPE numbers them; likewise the next two
    uint32_t partitioning;
    uint32_t outputPrimitive;
    uint32_t reserved230;
    uint8_t writesViewportIndex;
    uint8_t writesRenderTargetIndex;
    uint8_t reserved236[2];
};
static_assert(sizeof(SCompilerOutputDomainShader_FamA) == 568);
static_assert(offsetof(SCompilerOutputDomainShader_FamA, kernel) == 464);
static_assert(offsetof(SCompilerOutputDomainShader_FamA, lastThread) == 508);
static_assert(offsetof(SCompilerOutputDomainShader_FamA, domain) == 548);
static_assert(offsetof(SCompilerOutputDomainShader_FamA, writesViewportIndex) == 564);

struct SCompilerOutputDomainShader_FamC : SCompilerOutputDomainShader_FamA
{
    // 0 for two points of the domain, 1 for eight, 2 for eight with a second kernel. Then the length counts
    // rows, and one more. The second kernel works on four points of each of two patches, and finds everything
    // a register later than the first: coordinates from register 2 on, rows from payloadStart + 1 on, those
    // of both patches side by side.
    uint32_t dispatchMode;
    uint32_t vertexHeaderPairs;
    uint32_t vertexOutputPairs;
    uint32_t reserved244;
};
static_assert(sizeof(SCompilerOutputDomainShader_FamC) == 584);

struct SCompilerOutputDomainShader_FamD : SCompilerOutputDomainShader_FamC
{
    void* secondKernel;
    uint32_t secondKernelBytes;
    uint32_t reserved254;
};
static_assert(sizeof(SCompilerOutputDomainShader_FamD) == 600);

} // namespace OXA
