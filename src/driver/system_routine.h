// System routines: kernels that the hardware runs outside any shader, when a thread meets an exception. One
// has up to two parts. The generated part keeps the thread's registers in memory while it waits for the
// driver, see system_routine_code.h; the prebuilt one is a resource of the library. Where there are both, the
// exception decides.
#pragma once

#include "client_types.h"
#include "native/code_buffer.h"
#include "output_system_thread.h"
#include "support/resources.h"

namespace OXA {

class CShaderCompiler;

constexpr uint32_t kNoSaveSurface = ~0u; // an entry of the binding table that no surface has

struct SSystemRoutine
{
    CNativeCode code;
    uint32_t threadBytes = 0; // of the memory for the registers of a thread
    uint32_t extraBytes = 0;  // behind that of all threads
};

// Fails where a prebuilt part is asked for and none fits the platform.
ErrorCode BuildSystemRoutine(const CShaderCompiler& compiler, SYSTEM_THREAD_MODE_ENUM mode, uint32_t surface,
                             std::span<const SResource> resources, SSystemRoutine& routine);

// The entry of the binding table that all stages keep for it, which may be none. Fails unless they agree.
ErrorCode FindSaveSurface(const CShaderCompiler& compiler, uint32_t& surface);

// Without a surface, the generated part uses the one of the compiler's layout. What fails leaves nothing.
ErrorCode CreateSystemThreadKernel(const CShaderCompiler* compiler, SYSTEM_THREAD_MODE_ENUM mode,
                                   uint32_t surface, SSystemThreadKernelOutput*& output);
void DeleteSystemThreadKernel(SSystemThreadKernelOutput*& output);

} // namespace OXA
