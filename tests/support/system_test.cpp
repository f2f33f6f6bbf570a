/*
 * Checks that the thread holding a SystemLock can enter it again, while another thread's TryEnter
 * fails until the holder has left.
 */
#include "support/system.h"

#include <gtest/gtest.h>

#include <thread>

namespace OXA {
namespace {

TEST(SystemLock, RefusesOtherThreadsAtOnceButNotItsHolder)
{
    SystemLock lock;
    const auto enterElsewhere = [&lock] {
        bool entered = false;
        std::thread([&] {
            entered = lock.TryEnter();
            if (entered)
                lock.Leave();
        }).join();
        return entered;
    };
    {
        const LockGuard guard(lock);
        // This second entry needs its own Leave.
        ASSERT_TRUE(lock.TryEnter());
        lock.Leave();
        EXPECT_FALSE(enterElsewhere());
    }
    EXPECT_TRUE(enterElsewhere());
}

} // namespace
} // namespace OXA
