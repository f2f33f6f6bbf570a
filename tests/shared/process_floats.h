// A thread whose process rounds down, takes denormals for zeros, and stops at operations without a result, as
// games and programs of some languages have it:
//
//     const ProcessFloats floats;
//     ... // calls of the library
//     EXPECT_TRUE(floats.AreUntouched());
#pragma once

#include <cfenv>
#ifdef __SSE__
#include <xmmintrin.h>
#endif

namespace OXA::TestTools {

class ProcessFloats
{
public:
    ProcessFloats()
    {
        std::fegetenv(&usual_);
        std::fesetround(FE_DOWNWARD);
        feenableexcept(kSignals);
#ifdef __SSE__
        constexpr unsigned kZerosForDenormals = 0x8040;
        _mm_setcsr(_mm_getcsr() | kZerosForDenormals);
#endif
    }
    ~ProcessFloats() { std::fesetenv(&usual_); }
    ProcessFloats(const ProcessFloats&) = delete;

    bool AreUntouched() const { return std::fegetround() == FE_DOWNWARD && fegetexcept() == kSignals; }

private:
    static constexpr int kSignals = FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW;

    std::fenv_t usual_;
};

} // namespace OXA::TestTools
