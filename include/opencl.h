// The OpenCL runtime's way into the library, in the order of the calls:
//
//     CreateShaderCompilerOpenCL(platform, layout, &adapter, nullptr, compiler);
//     CreateComputeShaderOpenCL(SHADER_VERSION_TYPE::V4, shader);
//     ... write the kernel, see opencl_kernel.h
//     CompileComputeShaderOpenCL_FamC(OPTIMIZER_LEVEL::Default, compiler, shader, input, output);
//     ... upload the kernel, and dispatch it as the record says, see output_opencl.h
//     DeleteCompilerOutputComputeShaderOpenCL_FamC(output);
//     DeleteComputeShaderOpenCL(shader);
//     DeleteShaderCompilerOpenCL(compiler);
//
// Operations that return an int answer 1 for success and 0 for failure. Deleting clears the caller's pointer;
// null is fine.
#pragma once

#include "client_types.h"
#include "error_code.h"
#include "export.h"
#include "il_tokens.h"
#include "output_opencl.h"
#include "output_system_thread.h"

namespace OXA {

class CComputeShaderIfc;
class CShaderCompiler;

// Once for a device. Fails for hardware that the library doesn't know and for a layout whose ranges make no
// sense. The debug state may be null.
OXA_EXPORT int CreateShaderCompilerOpenCL(const PLATFORM_STR& platform, const SBindingTableLayout& layout,
                                          const _SOxaAdapterInfo* adapter,
                                          const SCompilerDebugState* debugState, CShaderCompiler*& compiler);
OXA_EXPORT void DeleteShaderCompilerOpenCL(CShaderCompiler*& compiler);

// A kernel, for the runtime to fill.
OXA_EXPORT int CreateComputeShaderOpenCL(SHADER_VERSION_TYPE version, CComputeShaderIfc*& shader);
OXA_EXPORT void DeleteComputeShaderOpenCL(CComputeShaderIfc*& shader);

struct SCompilerInputComputeShaderOpenCL_FamC
{
    // What the kernel's arithmetic may ignore.
    ClientBool ignoresZeroSign = false;
    ClientBool ignoresNonFinite = false;
    ClientBool changesRounding = false;
    ClientBool fusesMultiplyAdds = false;
    uint32_t carried4 = 0;
    uint32_t addressBytes = 4; // of buffers: 4 or 8
    uint8_t carried12 = 0;
    // LIM may keep threads free that a group could have. Other chips have no such limit.
    uint8_t limitsThreads = 0;
    uint32_t mostThreads = 0; // 0 for all that the chip has
};
static_assert(sizeof(SCompilerInputComputeShaderOpenCL_FamC) == 20);
static_assert(offsetof(SCompilerInputComputeShaderOpenCL_FamC, addressBytes) == 8);
static_assert(offsetof(SCompilerInputComputeShaderOpenCL_FamC, limitsThreads) == 13);

// FamA serves FamB, too, and FamC serves FamD. A kernel may be compiled any number of times, but for one
// GPU. All are optimised alike, whatever the level. The record belongs to the runtime. A kernel is compiled
// by one thread at a time: others get Busy, and may try again.
//
// Declarations that make no sense give Failure. OutOfMemory also tells of a program that no kernel can run.
// Then there may be a record nevertheless, without its kernel: it must be deleted, too. Without a kernel
// object the answer is 0.
OXA_EXPORT ErrorCode CompileComputeShaderOpenCL_FamA(OPTIMIZER_LEVEL level, CShaderCompiler* compiler,
                                                     CComputeShaderIfc* shader, bool ignoresZeroSign,
                                                     bool ignoresNonFinite, bool changesRounding,
                                                     bool fusesMultiplyAdds, bool reserved,
                                                     SCompilerOutputComputeShaderOpenCL_FamA*& output);
OXA_EXPORT ErrorCode CompileComputeShaderOpenCL_FamC(OPTIMIZER_LEVEL level, CShaderCompiler* compiler,
                                                     CComputeShaderIfc* shader,
                                                     const SCompilerInputComputeShaderOpenCL_FamC& input,
                                                     SCompilerOutputComputeShaderOpenCL_FamC*& output);
OXA_EXPORT void
DeleteCompilerOutputComputeShaderOpenCL_FamA(SCompilerOutputComputeShaderOpenCL_FamA*& output);
OXA_EXPORT void
DeleteCompilerOutputComputeShaderOpenCL_FamC(SCompilerOutputComputeShaderOpenCL_FamC*& output);

// A kernel for the GPU's exceptions, see output_system_thread.h. FamA's record is FamC's under another name;
// the first form has no record of OpenCL's own, and is deleted as OpenGL's.
OXA_EXPORT ErrorCode CreateSystemThreadOpenCL_FamC(CShaderCompiler* compiler, SYSTEM_THREAD_MODE_ENUM mode,
                                                   SSystemThreadKernelOutput*& output);
OXA_EXPORT ErrorCode CreateSystemThreadOpenCL_FamA(SYSTEM_THREAD_MODE_ENUM mode, CShaderCompiler* compiler,
                                                   SSystemThreadKernelOutputOpenCL_FamA*& output);
OXA_EXPORT ErrorCode CreateSystemThreadOpenCL_FamC(SYSTEM_THREAD_MODE_ENUM mode, CShaderCompiler* compiler,
                                                   SSystemThreadKernelOutputOpenCL_FamC*& output);
OXA_EXPORT void DeleteSystemThreadOpenCL_FamA(SSystemThreadKernelOutputOpenCL_FamA*& output);
OXA_EXPORT void DeleteSystemThreadOpenCL_FamC(SSystemThreadKernelOutputOpenCL_FamC*& output);

// Kept for runtimes that call them: they write nothing, and succeed.
OXA_EXPORT ErrorCode DisassembleCompilerOutputComputeShaderOpenCL_FamA(const PLATFORM_STR& platform,
                                                                       const void* kernel, uint32_t bytes);
OXA_EXPORT ErrorCode DisassembleCompilerOutputComputeShaderOpenCL_FamA(
    const PLATFORM_STR& platform, SCompilerOutputComputeShaderOpenCL_FamA*& output,
    CComputeShaderIfc* shader);
OXA_EXPORT ErrorCode DisassembleCompilerOutputComputeShaderOpenCL_FamC(const PLATFORM_STR& platform,
                                                                       const void* kernel, uint32_t bytes);
OXA_EXPORT ErrorCode DisassembleCompilerOutputComputeShaderOpenCL_FamC(
    const PLATFORM_STR& platform, SCompilerOutputComputeShaderOpenCL_FamC*& output,
    CComputeShaderIfc* shader);

} // namespace OXA
