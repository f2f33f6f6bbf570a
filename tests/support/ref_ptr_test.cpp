/*
 * Checks that a RefPtr and its copies share one count, that the object dies with its last
 * reference, and that a failed allocation runs no constructor.
 */
#include "support/ref_ptr.h"

#include "shared/allocation_failure.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

struct Tracked : RefCounted
{
    explicit Tracked(int& alive) : alive(alive) { ++alive; }
    ~Tracked() override { --alive; }
    int& alive;
};

TEST(RefPtr, LastReferenceDestroysTheObject)
{
    int alive = 0;
    RefPtr<Tracked> first = MakeRef<Tracked>(alive);
    RefPtr<RefCounted> second = first;
    EXPECT_EQ(first->ReferenceCount(), 2u);
    first = nullptr;
    EXPECT_EQ(alive, 1);
    // Together these must leave the count at 1; one extra release would destroy the object here.
    second = RefPtr<RefCounted>::Adopt(second.Detach());
    EXPECT_EQ(alive, 1);
    second.Reset();
    EXPECT_EQ(alive, 0);
}

TEST(RefPtr, NoMemoryGivesAnEmptyPointerAndRunsNoConstructor)
{
    int alive = 0;
    const uint64_t failures = TestTools::ForEachAllocationFailure([&] {
        RefPtr<Tracked> object = MakeRef<Tracked>(alive);
        EXPECT_EQ(alive, object ? 1 : 0);
    });
    EXPECT_EQ(failures, 1u);
    EXPECT_EQ(alive, 0);
}

} // namespace
} // namespace OXA
