// Makes the n-th allocation fail, so that tests can walk every failure point of an operation.
#pragma once

#include "support/thread_pool.h"

#include <gtest/gtest.h>

#include <cstdint>

namespace OXA::TestTools {

// While alive, lets `allowed` allocations pass and refuses the next one (only that one). Counts
// every request for memory: of the heap, of a page and of a block of a pool.
class FailAllocation
{
public:
    explicit FailAllocation(uint64_t allowed);
    ~FailAllocation();
    FailAllocation(const FailAllocation&) = delete;
    FailAllocation& operator=(const FailAllocation&) = delete;

    // Whether the run got as far as the refused allocation.
    bool Happened() const;
};

// Runs `operation` again and again, each time with one later allocation refused, until a run
// needs no more allocations than were allowed. Returns the number of failure points seen. The
// operation cleans up after itself: list nodes or map entries that it leaves behind fail the test.
template <class Operation>
uint64_t ForEachAllocationFailure(Operation&& operation)
{
    const uint32_t pagesBefore = ThreadPagesInUse();
    for (uint64_t allowed = 0;; ++allowed) {
        FailAllocation failure(allowed);
        operation();
        EXPECT_EQ(ThreadPagesInUse(), pagesBefore) << "leaked when allocation " << allowed << " failed";
        if (!failure.Happened())
            return allowed;
    }
}

} // namespace OXA::TestTools
