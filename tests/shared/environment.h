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

// Numbers of the random programs that are to be tested: PROGRAMS=5000 asks for more of them, FIRST=300 begins
// with that one.
struct ProgramRange
{
    explicit ProgramRange(uint32_t usual)
        : first(NumberFrom("FIRST", 0)), end(first + NumberFrom("PROGRAMS", usual))
    {
    }
    const uint32_t first, end;
};

} // namespace OXA::TestTools
