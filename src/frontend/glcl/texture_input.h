// Textures of an OpenGL draw that the hardware doesn't support as they are: the program does what samplers
// can't.
#pragma once

#include "support/status.h"

namespace OXA {

class CShader;
struct SCompilerInputStateOpenGL;

// Null for a draw without a state, whose textures may have integers all the same.
ErrorCode EmulateTextures(CShader& shader, const SCompilerInputStateOpenGL* state);

} // namespace OXA
