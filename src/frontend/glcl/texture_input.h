// Textures of an OpenGL draw that the hardware doesn't support as they are.
#pragma once

#include "support/ref_ptr.h"

namespace OXA {

class CShader;
struct SCompilerInputStateOpenGL;
struct SVideoTextures;

// A shader of the same stage whose program does what the samplers can't. Empty when there is no need for one,
// and after a failure.
RefPtr<CShader> EmulateTextures(CShader& shader, const SCompilerInputStateOpenGL& state, ErrorCode& status);
// The same for textures with video, whose further planes have their registers.
RefPtr<CShader> ConvertVideo(CShader& shader, const SVideoTextures& video, ErrorCode& status);

} // namespace OXA
