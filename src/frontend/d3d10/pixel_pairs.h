// Two pixel shaders that hand values to each other. Programs ask for it by requests, see
// ilrewrite/shader_extensions.cpp.
#pragma once

#include "frontend/d3d10/shader_input.h"
#include "shader/pixel_shader.h"

namespace OXA {

// The first shader of a pair is compiled as it is, and kept for the second one. That runs for each sample,
// behind the program of the first: `shader` becomes that, and `phase` the client's, which has to live until
// the compile ends. All others stay as they are.
ErrorCode JoinPixelShaders(const SD3D10Request& request, RefPtr<CPixelShader>& shader,
                           RefPtr<CPixelShader>& phase);

} // namespace OXA
