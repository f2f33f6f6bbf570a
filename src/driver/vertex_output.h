// The record of a compiled vertex shader.
#pragma once

#include "error_code.h"
#include "output_vertex.h"

namespace OXA {

class CVertexCompileDriver;
class CVertexShader;
struct SVertexCompileState;

ErrorCode FillVertexOutput(CVertexShader& shader, CVertexCompileDriver& driver,
                           const SVertexCompileState& state, SCompilerOutputVertexShader_FamA& output);
ErrorCode FillVertexOutput(CVertexShader& shader, CVertexCompileDriver& driver,
                           const SVertexCompileState& state, SCompilerOutputVertexShader_FamC& output);
ErrorCode FillVertexOutput(CVertexShader& shader, CVertexCompileDriver& driver,
                           const SVertexCompileState& state, SCompilerOutputVertexShader_FamD& output);

// Frees the record with all that it points to, and clears the pointer. Null is fine.
void DeleteVertexOutput(SCompilerOutputVertexShader_FamA*& output);
void DeleteVertexOutput(SCompilerOutputVertexShader_FamC*& output);
void DeleteVertexOutput(SCompilerOutputVertexShader_FamD*& output);

} // namespace OXA
