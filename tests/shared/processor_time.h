// What tests of growing times measure. Other work on the machine hardly matters to it.
#pragma once

#include <ctime>

namespace OXA::TestTools {

// Of this thread.
inline double ProcessorSeconds()
{
    timespec now = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

} // namespace OXA::TestTools
