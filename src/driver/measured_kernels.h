// Kernels that measure their threads. Those that a client does not want to measure run a kernel without the
// measuring, behind the first one.
#pragma once

#include "driver/compile_driver.h"
#include "profiling_info.h"
#include "shader/shader.h"

#include <utility>

namespace OXA {

// `compile(measured)` makes a driver: first without one, then for the plain kernel behind that of `measured`.
template <class Driver, class Compile>
RefPtr<Driver> CompileMeasured(CShader& shader, Compile compile)
{
    if (!shader.profiling.IsActive())
        shader.profiling.filters = 0; // all threads run the one kernel that there is
    RefPtr<Driver> driver = compile(static_cast<const Driver*>(nullptr));
    if (!driver || !shader.profiling.HasPlainKernel())
        return driver;
    // The next compile of the shader measures again.
    const ProfilingMode mode = std::exchange(shader.profiling.mode, ProfilingMode::None);
    const RefPtr<Driver> plain = compile(driver.Get());
    shader.profiling.mode = mode;
    // The registers of a thread are filled for one path only, and with the inputs of one kernel: what the
    // optimizer finds out between two marks of the time may leave more of them out. Otherwise all threads are
    // measured.
    bool findsItsValues = true;
    if constexpr (requires { driver->isScalar; })
        findsItsValues = plain && plain->isScalar == driver->isScalar;
    if constexpr (requires { driver->findings; })
        findsItsValues = findsItsValues && plain && plain->findings.ReadsInputsOf(driver->findings);
    if (!plain || (findsItsValues && !Ok(driver->JoinPlainKernel(*plain))))
        driver.Reset();
    return driver;
}

} // namespace OXA
