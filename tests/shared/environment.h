// Numbers by which who runs the tests asks for more of them: PROGRAMS=5000.
#pragma once

#include <cstdint>
#include <cstdlib>

namespace OXA::TestTools {

inline uint32_t NumberFrom(const char* variable, uint32_t otherwise)
{
    const char* text = std::getenv(variable);
    return text ? static_cast<uint32_t>(std::atoi(text)) : otherwise;
}

} // namespace OXA::TestTools
