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

// Writes anew the program that the shader has so far.
ErrorCode ApplyVideoTextures(CShader& shader, const SVideoTextures& video);

} // namespace OXA
