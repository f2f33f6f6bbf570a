// Kernels that measure their threads. Those that a client does not want to measure run a kernel without the
// measuring, behind the first one.
#pragma once

#include "driver/compile_driver.h"
#include "profiling_info.h"
#include "shader/shader.h"

#include <bit>

namespace OXA {

// Without a plain kernel all threads are measured. Its calls of the client's methods would take more
// distances in the function tables, which have none left where several kernels call such methods.
inline bool WantsPlainKernel(const CShader& shader, uint32_t callingKernels)
{
    return shader.profiling.HasPlainKernel() && std::popcount(callingKernels) <= 1;
}

// Takes what makes a driver.
template <class Compile>
auto CompileMeasured(CShader& shader, Compile compile)
{
    auto driver = compile();
    if (!driver || !WantsPlainKernel(shader, driver->CallingKernels()))
        return driver;
    shader.profiling.mode = ProfilingMode::None;
    const auto plain = compile();
    // The registers of a thread are filled for one path only.
    const bool isSamePath = plain && plain->isScalar == driver->isScalar;
    if (!plain || (isSamePath && !Ok(driver->JoinPlainKernel(*plain))))
        driver.Reset();
    return driver;
}

} // namespace OXA
