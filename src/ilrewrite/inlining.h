// How much functions may make a program longer where they are put in the place of their calls.
#pragma once

#include <cstdint>

namespace OXA {

struct SInliningLimits
{
    // Instructions that are copied for a program. Only tests set it: with few, short programs keep some calls
    // as otherwise only long ones do, and without any they keep all.
    static inline int64_t mostCopies = 1 << 15;
};

} // namespace OXA
