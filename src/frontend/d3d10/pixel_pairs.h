// Two pixel shaders that hand values to each other. Programs ask for it by requests, see
// ilrewrite/shader_extensions.cpp.
#pragma once

#include "frontend/d3d10/shader_input.h"
#include "shader/pixel_shader.h"

namespace OXA {

// The first shader of a pair is compiled as it is. The second one runs for each sample, behind the program of
// the first: `shader` becomes that, and `phase` the client's, which has to live until the compile ends. All
// others stay as they are.
ErrorCode JoinPixelShaders(const SD3D10Request& request, RefPtr<CPixelShader>& shader,
                           RefPtr<CPixelShader>& phase);
// For a compile that has succeeded: the compiler keeps the first shader of a pair until the second one is
// done. Of one that failed nothing stays, so that the client may try again.
ErrorCode NotePixelPair(const SD3D10Request& request, const CPixelShader& shader, bool isJoined);

} // namespace OXA
