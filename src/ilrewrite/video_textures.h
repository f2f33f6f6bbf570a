// Programs that sample video get red, green and blue.
#pragma once

#include "shader/video_textures.h"
#include "support/status.h"

namespace OXA {

class CShader;

// Gives each further plane a resource register that the program leaves free. Fails when there are too few.
ErrorCode FindPlaneRegisters(const CShader& shader, SVideoTextures& video);

// Writes the program of a shader anew into another one, which declares the same and has no instructions yet.
// See ApplyTextureState.
ErrorCode ApplyVideoTextures(CShader& source, CShader& target, const SVideoTextures& video);

} // namespace OXA
