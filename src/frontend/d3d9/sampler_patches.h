// Changes what a finished kernel asks the samplers for.
#pragma once

#include "client_types.h"

#include <cstdint>
#include <span>

namespace OXA::Tokens {

// Where samples compare, 0 makes them plain and 2 gathers texels; other values leave them. One for each
// sampler. False for hardware without native code, and without memory.
bool PatchSamplerMessages(std::span<uint8_t> kernel, const uint32_t* samplerModes,
                          const PLATFORM_STR& platform);

} // namespace OXA::Tokens
