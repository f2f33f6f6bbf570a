// The record of a compiled geometry shader.
#pragma once

#include "error_code.h"
#include "output_geometry.h"

namespace OXA {

class CGeometryCompileDriver;
class CGeometryShader;
struct SVertexCompileState;

ErrorCode FillGeometryOutput(CGeometryShader& shader, CGeometryCompileDriver& driver,
                             const SVertexCompileState& state, SCompilerOutputGeometryShader_FamA& output);
ErrorCode FillGeometryOutput(CGeometryShader& shader, CGeometryCompileDriver& driver,
                             const SVertexCompileState& state, SCompilerOutputGeometryShader_FamC& output);

// Frees the record with all that it points to, and clears the pointer. Null is fine.
void DeleteGeometryOutput(SCompilerOutputGeometryShader_FamA*& output);
void DeleteGeometryOutput(SCompilerOutputGeometryShader_FamC*& output);
void DeleteGeometryOutput(SCompilerOutputGeometryShader_FamD*& output);

} // namespace OXA
