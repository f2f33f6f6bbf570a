/*
 * One global countdown backs the allocation gate, so two FailAllocation objects must not overlap.
 */
#include "shared/allocation_failure.h"

#include "support/heap.h"

#include <atomic>

namespace OXA::TestTools {

namespace {

std::atomic<int64_t> g_remaining{0};

// With 2 allowed, requests read 2, 1, 0: the third fails, later negatives pass.
bool Countdown() noexcept { return g_remaining.fetch_sub(1) != 0; }

} // namespace

FailAllocation::FailAllocation(uint64_t allowed)
{
    g_remaining = static_cast<int64_t>(allowed);
    SetAllocationGate(&Countdown);
}

FailAllocation::~FailAllocation() { SetAllocationGate(nullptr); }

bool FailAllocation::Happened() const { return g_remaining < 0; }

} // namespace OXA::TestTools
