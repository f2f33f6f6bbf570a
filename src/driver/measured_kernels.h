// Kernels that measure their threads. Those that a client does not want to measure run a kernel without the
// measuring, behind the first one.
#pragma once

#include "driver/compile_driver.h"
#include "profiling_info.h"
#include "shader/shader.h"

namespace OXA {

// Takes what makes a driver.
template <class Compile>
auto CompileMeasured(CShader& shader, Compile compile)
{
    auto driver = compile();
    if (!driver || !shader.profiling.HasPlainKernel())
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
