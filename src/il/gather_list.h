// What the driver's list of pushed constants can name: see gathers in output_common.h.
#pragma once

#include <cstdint>

namespace OXA {

constexpr uint32_t kGatheredBuffers = 16, kGatheredRows = 256;

} // namespace OXA
