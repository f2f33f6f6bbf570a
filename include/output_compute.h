// What a compile answers for compute shaders. The record is the same for all generations.
#pragma once

#include "output_common.h"

namespace OXA {

struct SCompilerOutputComputeShader_FamA
{
    SCompilerOutputCommon common;

    void* kernel;
    uint32_t kernelBytes;
    uint32_t reserved1DC[2];
    uint32_t samplerGroups; // fours of samplers that the program declares, wherever their registers lie
    // For the hardware to fetch ahead: 31 stands for any more, which work as well. 0 in Direct3D 12.
    uint32_t bindingTableEntries;
    uint32_t reserved1EC;
    uint32_t payloadRegisters; // of each thread; on FamA with the shared ones
    uint32_t threads;          // that a group takes
    uint32_t reserved1F8;
    uint32_t waitsForThreads; // those of a group, which must therefore run together
    uint32_t reserved200;
    uint32_t barrierValue; // always 0
    // Constants, and what the driver adds to them. In Direct3D 12 the payload that SPipelineLayoutDesc tells
    // of comes on top.
    uint32_t sharedRegisters;
    uint32_t scratchBytes;   // for each thread
    uint32_t reserved210[3]; // 1, 0, 0
    uint32_t reserved21C[3]; // 1, 0, 0
    uint32_t lastThread;     // that may run at a time, counted from 0
    uint32_t reserved22C;
    uint32_t payloadBytes; // of a whole group
    uint32_t reserved234;
    uint32_t simdWidth; // 0, 1 and 2 stand for 8, 16 and 32 lanes
    uint32_t sharedMemoryBytes;
    uint32_t groupThreads; // lanes that the program declares for a group
    uint32_t reserved244;
    // What the threads of a group start with, in the order in which the hardware wants it. The shared
    // registers are left to the driver: they come first, and on FamA in front of each thread's own. Null
    // where there is nothing.
    void* payload;
    uint32_t firstDimension;   // along which the lanes of the payload count: 0, 1 or 2 for x, y or z
    uint8_t ownRegistersFirst; // in each thread, before the shared ones; `payload` is the same
    uint8_t swapsGroups;       // groups must be counted along y first; no kernel asks for it yet
    uint8_t reserved256[18];
};
static_assert(sizeof(SCompilerOutputComputeShader_FamA) == 616);
static_assert(offsetof(SCompilerOutputComputeShader_FamA, kernel) == 464);
static_assert(offsetof(SCompilerOutputComputeShader_FamA, samplerGroups) == 484);
static_assert(offsetof(SCompilerOutputComputeShader_FamA, payloadRegisters) == 496);
static_assert(offsetof(SCompilerOutputComputeShader_FamA, waitsForThreads) == 508);
static_assert(offsetof(SCompilerOutputComputeShader_FamA, sharedRegisters) == 520);
static_assert(offsetof(SCompilerOutputComputeShader_FamA, lastThread) == 552);
static_assert(offsetof(SCompilerOutputComputeShader_FamA, payloadBytes) == 560);
static_assert(offsetof(SCompilerOutputComputeShader_FamA, simdWidth) == 568);
static_assert(offsetof(SCompilerOutputComputeShader_FamA, payload) == 584);
static_assert(offsetof(SCompilerOutputComputeShader_FamA, firstDimension) == 592);
static_assert(offsetof(SCompilerOutputComputeShader_FamA, swapsGroups) == 597);

// Drivers know the record by the name of their generation.
using SCompilerOutputComputeShader_FamC = SCompilerOutputComputeShader_FamA;
using SCompilerOutputComputeShader_FamD = SCompilerOutputComputeShader_FamA;

} // namespace OXA
