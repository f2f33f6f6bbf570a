// How a thread computes with floats while the library compiles. Its process may have it round otherwise, take
// denormals for zeros, or stop at a division by zero: the library computes what the GPU does, and chooses the
// same registers whoever calls it.
#pragma once

#include <cfenv>

namespace OXA {

class StandardFloats
{
public:
    StandardFloats()
    {
        std::fegetenv(&callers_);
        std::fesetenv(FE_DFL_ENV);
    }
    ~StandardFloats() { std::fesetenv(&callers_); }
    StandardFloats(const StandardFloats&) = delete;
    StandardFloats& operator=(const StandardFloats&) = delete;

private:
    std::fenv_t callers_;
};

} // namespace OXA
