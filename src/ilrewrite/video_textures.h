// Programs that sample video get red, green and blue.
#pragma once

#include "shader/video_textures.h"
#include "support/status.h"

#include <initializer_list>

namespace OXA {

class CShader;

// Gives each further plane a resource register that all parts of the program leave free. Fails when there are
// too few. Parts may be null.
ErrorCode FindPlaneRegisters(std::initializer_list<const CShader*> parts, SVideoTextures& video);

// Writes the program of a shader anew into another one, which declares the same and has no instructions yet.
// See ApplyTextureState.
ErrorCode ApplyVideoTextures(CShader& source, CShader& target, const SVideoTextures& video);

} // namespace OXA
