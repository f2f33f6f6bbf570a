// From a domain shader to the record that its client gets.
#include "driver/domain_driver.h"
#include "driver/domain_output.h"
#include "driver/vertex_stages.h"
#include "shader/domain_shader.h"

namespace OXA {

// One body serves three record types: the type of the output picks the overload of
// FillDomainOutput, while the driver is the same.
template <class Output>
ErrorCode CDomainShader::Compile(OPTIMIZER_LEVEL level, const SVertexCompileState& state, Output*& output)
{
    // Refers to the arguments of this call, so it must not outlive it.
    const auto fill = [&](CDomainCompileDriver& driver, Output& record) {
        return FillDomainOutput(*this, driver, state, record);
    };
    return CompileVertexStage<CDomainCompileDriver, SCompilerOutputDomainShader_FamA,
                              SCompilerOutputDomainShader_FamC, SCompilerOutputDomainShader_FamD>(
        *this, level, state, output, fill);
}

// Callers in other files don't see the definition and link against these instantiations. A further
// record type needs its own here, besides an overload of FillDomainOutput.
template ErrorCode CDomainShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                          SCompilerOutputDomainShader_FamA*&);
template ErrorCode CDomainShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                          SCompilerOutputDomainShader_FamC*&);
template ErrorCode CDomainShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                          SCompilerOutputDomainShader_FamD*&);

} // namespace OXA
