// The functions of the driver's table that compile shaders, and copy cached ones.
#pragma once

#include "direct3d9.h"

namespace OXA::Tokens {

// Replaces those that each generation has of its own. False for one that doesn't exist.
bool SetCompiles(RenderCoreFamily renderCore, SD3D9CompilerFunctions& functions);

} // namespace OXA::Tokens
