// What drivers get for system routines: kernels that the hardware runs outside any shader, when a thread
// meets an exception. See SYSTEM_THREAD_MODE_ENUM.
#pragma once

#include <cstddef>
#include <cstdint>

namespace OXA {

struct SSystemThreadKernelOutput
{
    void* kernel; // aligned on 16 bytes
    uint32_t kernelBytes;
    uint32_t prebuiltBytes; // of memory that the prebuilt part wants; 0 without it
    uint32_t savedBytes;    // of memory for the registers of all threads; 0 without the generated part
    uint32_t reserved14;
};
static_assert(sizeof(SSystemThreadKernelOutput) == 24);
static_assert(offsetof(SSystemThreadKernelOutput, savedBytes) == 16);

// The OpenCL runtime's.
struct SSystemThreadKernelOutputOpenCL_FamC
{
    void* kernel;
    uint32_t kernelBytes;
    uint32_t reserved0C[3];
    // Threads have their places by their unit's number, which leaves gaps: there must be as many places as
    // savedBytes above has room for.
    uint32_t savedBytesOfThread;
    uint32_t reserved1C;
};
static_assert(sizeof(SSystemThreadKernelOutputOpenCL_FamC) == 32);
static_assert(offsetof(SSystemThreadKernelOutputOpenCL_FamC, savedBytesOfThread) == 24);

struct SSystemThreadKernelOutputOpenCL_FamA : SSystemThreadKernelOutputOpenCL_FamC
{
};

} // namespace OXA
