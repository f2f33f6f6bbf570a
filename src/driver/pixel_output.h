// The record of a compiled pixel shader.
#pragma once

#include "error_code.h"
#include "output_pixel.h"

namespace OXA {

class CPixelCompileDriver;
class CPixelShader;
struct SPixelCompileState;

ErrorCode FillPixelOutput(CPixelShader& shader, CPixelCompileDriver& driver, const SPixelCompileState& state,
                          SCompilerOutputPixelShader_FamA& output);
ErrorCode FillPixelOutput(CPixelShader& shader, CPixelCompileDriver& driver, const SPixelCompileState& state,
                          SCompilerOutputPixelShader_FamC& output);
ErrorCode FillPixelOutput(CPixelShader& shader, CPixelCompileDriver& driver, const SPixelCompileState& state,
                          SCompilerOutputPixelShader_FamD& output);

// Another record with the same kernels; null without memory.
template <class Output>
Output* CopyPixelOutput(const Output& output);

// Frees the record with all that it points to, and clears the pointer. Null is fine.
void DeletePixelOutput(SCompilerOutputPixelShader_FamA*& output);
void DeletePixelOutput(SCompilerOutputPixelShader_FamC*& output);
void DeletePixelOutput(SCompilerOutputPixelShader_FamD*& output);

} // namespace OXA
