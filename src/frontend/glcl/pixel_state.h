// What OpenGL's input state means for the kernels of a pixel shader, and which constants its driver has to
// send for them.
#pragma once

#include "error_code.h"

#include <cstdint>

namespace OXA {

struct SCompilerInputStatePixelShaderOpenGL;
struct SPixelCompileState;
struct SPixelDriverConstants;
struct SPixelPayload;

// Fails for codes that do not exist.
ErrorCode TranslatePixelState(const SCompilerInputStatePixelShaderOpenGL& state,
                              SPixelCompileState& compileState);

// In the order of the payload; returns their size in bytes.
uint32_t PlacePixelDriverConstants(const SPixelPayload& payload, SPixelDriverConstants& constants);

} // namespace OXA
