// From a geometry shader to the record that its client gets.
#include "driver/geometry_driver.h"
#include "driver/geometry_output.h"
#include "driver/vertex_stages.h"
#include "shader/geometry_shader.h"

namespace OXA {

// The three record types differ only in the overload of FillGeometryOutput that they select; path,
// kernels and findings come from the same driver class.
template <class Output>
ErrorCode CGeometryShader::Compile(OPTIMIZER_LEVEL level, const SVertexCompileState& state, Output*& output)
{
    // Captures by reference, which holds as long as this call runs.
    const auto fill = [&](CGeometryCompileDriver& driver, Output& record) {
        return FillGeometryOutput(*this, driver, state, record);
    };
    return CompileVertexStage<CGeometryCompileDriver, SCompilerOutputGeometryShader_FamA,
                              SCompilerOutputGeometryShader_FamC, SCompilerOutputGeometryShader_FamD>(
        *this, level, state, output, fill);
}

// The template is defined in this file alone, so each record type that a caller may pass has to be
// instantiated here. Without its line, a new type would compile elsewhere but fail to link.
template ErrorCode CGeometryShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                            SCompilerOutputGeometryShader_FamA*&);
template ErrorCode CGeometryShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                            SCompilerOutputGeometryShader_FamC*&);
template ErrorCode CGeometryShader::Compile(OPTIMIZER_LEVEL, const SVertexCompileState&,
                                            SCompilerOutputGeometryShader_FamD*&);

} // namespace OXA
