// OpenGL on FamA: what the hardware's samplers lack is written into the program.
#pragma once

#include "support/status.h"

namespace OXA {

struct SCompilerInputStateOpenGL;
struct SShaderILState;

// Swizzles the samples of textures whose state asks for it. For a main program that is not cut yet.
ErrorCode EmulateTextures(SShaderILState& program, const SCompilerInputStateOpenGL& state);

} // namespace OXA
