// What the statements of random programs have in common.
#pragma once

#include "frontend/random_bytecode.h"

#include <bit>

namespace OXA::TestTools {

constexpr uint32_t kLane = 6; // component w of this temporary has the number of the lane

inline float F(uint32_t bits) { return std::bit_cast<float>(bits); }
inline uint32_t U(float value) { return std::bit_cast<uint32_t>(value + 0.0f); } // there is one zero

inline TokenList ImmediateBits(const Dwords& values)
{
    TokenList tokens = {2 | static_cast<uint32_t>(OperandType::Immediate32) << 12};
    tokens.insert(tokens.end(), values.begin(), values.end());
    return tokens;
}

inline Dwords Swizzled(const Dwords& values, uint8_t swizzle)
{
    Dwords swizzled;
    for (uint32_t c = 0; c < 4; ++c)
        swizzled[c] = values[swizzle >> 2 * c & 3];
    return swizzled;
}

} // namespace OXA::TestTools
