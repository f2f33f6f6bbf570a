// The 16-byte form of an 8-byte instruction.
#pragma once

#include "shared/kernel/decode.h"

namespace OXA::TestTools {

std::array<uint32_t, 4> ExpandCompacted(uint32_t first, uint32_t second, Family family, bool packsHalves);

} // namespace OXA::TestTools
