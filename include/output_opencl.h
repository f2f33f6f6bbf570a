// What a compile answers for kernels of OpenCL: the kernel, and what its runtime programs to dispatch it. The
// runtime deletes a record with the operation of opencl.h.
//
// Each thread finds behind its header what all threads share, driverRegisters and then constantRegisters, and
// the places of its lanes in the group. With ownRegistersFirst the places come first.
//
// A place has 16 bits for each lane: a register, or two where simdWidth is 32. The index in the whole group
// comes first, then x, y and z: each of the four only if the kernel asks for it. It asks for the index by
// declaring FlattenedThreadIDInGroup, and for x, y and z by the channels of ThreadID and ThreadIDInGroup that
// it declares. With ownRegistersFirst an empty register follows where it asks for none of x, y and z.
//
// The first of the driver's registers has x, y and z of the global offset, then those of the group's size.
// The others have side by side what the kernel declares, each kind in the order of its numbers:
//
//     from FamC on   addresses of raw UAVs, of raw resources, and of constant buffers, each of addressBytes
//     likewise       if AccessesAnyMemory: where the private memory of all threads begins in the address
//                    space, then where the shared memory does, each of addressBytes; then how many bytes the
//                    two have there, a dword for each. Of memory that the kernel doesn't declare there is
//                    neither
//     always         a dword for each variable of DeclareVariableSharedMemory: where it begins, counted from
//                    sharedMemoryBytes on, which suits the alignment of all. The first one begins at 0
//
// What wouldn't fit whole begins the next register. The addresses are those that AddressOf gives, and
// multiples of four. What takes places in a buffer instead, as LoadRaw, StoreRaw and AtomicAdd do, uses the
// entry firstUAV + n of the binding table for UAV n: the runtime fills in both.
//
// Kernels with ILOpcode::Printf append records to the buffer that it names. The runtime puts 4 into the first
// dword of the buffer, which says where the next record goes, and the buffer's size in bytes into x of the
// constant register GetPrintConstant, if HasPrintConstant. A record has the number of its format, then for
// each argument a dword with its type (ILPrinted) and one or two with its value. It doesn't tell how many
// these are, and a call may have more than its format names: give each call a number of its own. The first
// dword counts records without room, too: the first one of them leaves 0xFFFFFFFF behind the others, if that
// fits.
#pragma once

#include "output_common.h"

namespace OXA {

// FamC and FamD. They don't say how far the states of samplers lie apart: sampler n has place 2n in kernels
// that declare sampler 16 or a later one and choose any by an index, and place n in others.
struct SCompilerOutputComputeShaderOpenCL_FamC
{
    void* kernel;
    uint32_t kernelBytes;
    uint8_t waitsForThreads; // those of a group, which must therefore run together
    // Pointers that name an entry of the binding table lead, or may lead, behind lastUAV and to more there
    // than the kernel's own variables. 0 where pointers are addresses.
    uint8_t reachesOtherMemory;
    uint32_t simdWidth;         // 8, 16 or 32
    uint32_t constantRegisters; // of 32 bytes: constants 2n and 2n + 1, where the kernel declares one of them
    uint32_t driverRegisters;
    uint32_t pressure; // registers alive at a time
    // Of a work item. The entry registerKind21Memory has room for simdWidth of them in each of 512 threads.
    uint32_t privateMemoryBytes;
    uint32_t sharedMemoryBytes;
    uint32_t scratchBytes;     // for each thread that the chip can run
    uint8_t ownRegistersFirst; // in the payload of a thread
    // Maps of measured kernels, see SCompilerOutputCommon.
    uint32_t* instructionMaps[3];
    uint32_t instructionMapBytes[3];
    uint32_t reserved54;
};
static_assert(sizeof(SCompilerOutputComputeShaderOpenCL_FamC) == 88);
static_assert(offsetof(SCompilerOutputComputeShaderOpenCL_FamC, waitsForThreads) == 12);
static_assert(offsetof(SCompilerOutputComputeShaderOpenCL_FamC, simdWidth) == 16);
static_assert(offsetof(SCompilerOutputComputeShaderOpenCL_FamC, privateMemoryBytes) == 32);
static_assert(offsetof(SCompilerOutputComputeShaderOpenCL_FamC, ownRegistersFirst) == 44);
static_assert(offsetof(SCompilerOutputComputeShaderOpenCL_FamC, instructionMaps) == 48);

// FamA and FamB.
struct SCompilerOutputComputeShaderOpenCL_FamA
{
    SCompilerOutputCommon common;
    void* kernel;
    uint32_t kernelBytes;
    uint8_t waitsForThreads;
    uint8_t reachesOtherMemory;
    uint32_t simdWidth;
    uint32_t constantRegisters;
    uint32_t driverRegisters;
    uint32_t pressure;
    uint32_t privateMemoryBytes;
    uint32_t sharedMemoryBytes;
    uint32_t scratchBytes;
    uint8_t promotedArrays; // those of a work item, from its private memory to registers
};
static_assert(sizeof(SCompilerOutputComputeShaderOpenCL_FamA) == 512);
static_assert(offsetof(SCompilerOutputComputeShaderOpenCL_FamA, kernel) == 464);
static_assert(offsetof(SCompilerOutputComputeShaderOpenCL_FamA, simdWidth) == 480);
static_assert(offsetof(SCompilerOutputComputeShaderOpenCL_FamA, scratchBytes) == 504);

} // namespace OXA
