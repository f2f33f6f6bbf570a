// System routines for the drivers of OpenGL and OpenCL, see driver/system_routine.h.
#include "device/compiler.h"
#include "driver/output_record.h"
#include "driver/system_routine.h"
#include "opencl.h"
#include "opengl.h"

namespace OXA {
namespace {

template <class Output>
void Delete(Output*& output)
{
    if (output)
        FreeBytes(output->kernel);
    FreeBytes(std::exchange(output, nullptr));
}

template <class Output>
ErrorCode Create(SYSTEM_THREAD_MODE_ENUM mode, const CShaderCompiler* compiler, Output*& output)
{
    output = nullptr;
    uint32_t surface;
    if (!compiler || !Ok(FindSaveSurface(*compiler, surface)))
        return ErrorCode::Failure;
    SSystemRoutine routine;
    // The runtime knows a routine that could not be made by both bits.
    if (!Ok(BuildSystemRoutine(*compiler, mode, surface, EmbeddedResources(), routine)))
        return Fail(ErrorCode::OutOfMemory, ErrorCode::Failure);
    output = static_cast<Output*>(AllocateZeroedBytes(sizeof *output));
    if (!output)
        return ErrorCode::OutOfMemory;
    output->savedBytesOfThread = routine.threadBytes;
    ErrorCode status = CopyPlainKernel(routine.code.Bytes(), output->kernel, output->kernelBytes);
    if (!Ok(status))
        Delete(output);
    return status;
}

} // namespace

int CreateSystemThread(void* compiler, SYSTEM_THREAD_MODE_ENUM mode, SSystemThreadKernelOutput*& output)
{
    return Ok(
        CreateSystemThreadKernel(static_cast<CShaderCompiler*>(compiler), mode, kNoSaveSurface, output));
}
void DeleteSystemThread(SSystemThreadKernelOutput*& output) { DeleteSystemThreadKernel(output); }

ErrorCode CreateSystemThreadOpenCL_FamC(CShaderCompiler* compiler, SYSTEM_THREAD_MODE_ENUM mode,
                                        SSystemThreadKernelOutput*& output)
{
    return SuccessIf(CreateSystemThread(compiler, mode, output) != 0, ErrorCode::Failure);
}
ErrorCode CreateSystemThreadOpenCL_FamA(SYSTEM_THREAD_MODE_ENUM mode, CShaderCompiler* compiler,
                                        SSystemThreadKernelOutputOpenCL_FamA*& output)
{
    return Create(mode, compiler, output);
}
ErrorCode CreateSystemThreadOpenCL_FamC(SYSTEM_THREAD_MODE_ENUM mode, CShaderCompiler* compiler,
                                        SSystemThreadKernelOutputOpenCL_FamC*& output)
{
    return Create(mode, compiler, output);
}
void DeleteSystemThreadOpenCL_FamA(SSystemThreadKernelOutputOpenCL_FamA*& output) { Delete(output); }
void DeleteSystemThreadOpenCL_FamC(SSystemThreadKernelOutputOpenCL_FamC*& output) { Delete(output); }

} // namespace OXA
