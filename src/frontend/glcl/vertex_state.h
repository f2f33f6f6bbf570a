// What OpenGL's input state means for a vertex kernel, and which constants its driver has to send for it.
#pragma once

#include "error_code.h"

#include <cstdint>

namespace OXA {

class CVertexShader;
struct SCompilerInputStateVertexShaderOpenGL;
struct SVertexCompileState;
struct SVertexDriverConstants;

// Fails for formats that no vertex element has.
ErrorCode TranslateVertexState(const SCompilerInputStateVertexShaderOpenGL& state,
                               SVertexCompileState& compileState);

// In the order of the kernel's payload; returns their size in bytes. `inputs` counts those that the program
// declared when the payload was laid out.
uint32_t PlaceVertexDriverConstants(const SVertexCompileState& state, const CVertexShader& shader,
                                    uint32_t inputs, SVertexDriverConstants& constants);

} // namespace OXA
