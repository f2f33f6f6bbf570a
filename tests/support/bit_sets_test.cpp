#include "support/bit_set.h"
#include "support/word_set.h"

#include "shared/allocation_failure.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <set>
#include <vector>

namespace OXA {
namespace {

using Bits = std::vector<bool>;

template <class Set>
Bits BitsOf(const Set& set)
{
    Bits bits(set.Size());
    for (uint32_t bit = 0; bit < set.Size(); ++bit) {
        if constexpr (requires { set.Test(bit); })
            bits[bit] = set.Test(bit);
        else
            bits[bit] = set.TestBit(bit);
    }
    return bits;
}

TEST(DynamicBitSet, BehavesLikeAVectorOfBits)
{
    std::mt19937 random(1);
    CDynamicBitSet set;
    Bits expected;
    for (int step = 0; step < 5000; ++step) {
        // Around the 64 bits that fit the object, and far beyond.
        const uint32_t bit = random() % (step % 100 < 50 ? 70 : 300);
        switch (random() % 16) {
        case 0:
            ASSERT_TRUE(Ok(set.Resize(bit)));
            expected.resize(bit);
            break;
        case 1:
            set.SetAll();
            expected.assign(expected.size(), true);
            break;
        case 2: {
            CDynamicBitSet copy;
            ASSERT_TRUE(Ok(copy.CopyFrom(set)));
            set.ClearAll();
            set = std::move(copy);
            break;
        }
        default: {
            const bool value = random() % 2;
            ASSERT_TRUE(Ok(value ? set.Set(bit) : set.ClearBit(bit)));
            expected.resize(std::max<size_t>(expected.size(), bit + 1));
            expected[bit] = value;
        }
        }
        ASSERT_EQ(BitsOf(set), expected);
        ASSERT_EQ(set.CountSet(), std::ranges::count(expected, true));
        const auto next =
            std::find(expected.begin() + std::min<size_t>(bit, expected.size()), expected.end(), true);
        ASSERT_EQ(set.FindNext(bit), next - expected.begin());
    }
}

TEST(DynamicBitSet, KeepsItsBitsWhenItCannotGrow)
{
    CDynamicBitSet set;
    ASSERT_TRUE(Ok(set.Set(63)));
    {
        TestTools::FailAllocation failure(0);
        EXPECT_FALSE(Ok(set.Set(64)));
    }
    EXPECT_FALSE(Ok(set.Set(UINT32_MAX)));
    EXPECT_EQ(set.Size(), 64u);
    EXPECT_EQ(set.FindNext(0), 63u);
}

// The sizes at which the tree gets another level lie between these.
constexpr uint32_t kSizes[] = {1, 40, 64, 65, 700, 2048, 2049, 9000, 65536, 65537, 70000};

class TreeBitSet : public testing::Test
{
protected:
    // Runs of equal bits of all lengths, so that words and whole subtrees become uniform.
    void Scribble(CTreeBitSet& set, Bits& bits)
    {
        for (uint32_t runs = random_() % 6; runs > 0; --runs) {
            const uint32_t from = random_() % set.Size();
            const uint32_t to = from + random_() % (random_() % 2 ? 100 : set.Size());
            const bool value = random_() % 2;
            value ? set.SetRange(from, to) : set.ClearRange(from, to);
            for (size_t bit = from; bit < std::min<size_t>(to, bits.size()); ++bit)
                bits[bit] = value;
        }
        for (uint32_t count = random_() % 20; count > 0; --count) {
            const uint32_t bit = random_() % set.Size();
            const bool value = random_() % 2;
            if (value)
                ASSERT_EQ(set.TestAndSet(bit), bits[bit]);
            else
                set.ClearBit(bit);
            bits[bit] = value;
        }
    }
    uint32_t AnySize() { return kSizes[random_() % std::size(kSizes)]; }

    std::mt19937 random_{1};
    CObjectAllocator pool_;
};

TEST_F(TreeBitSet, ComputesLikeVectorsOfBits)
{
    for (int round = 0; round < 400; ++round) {
        CTreeBitSet a(pool_, AnySize());
        CTreeBitSet b(pool_, AnySize());
        Bits bitsOfA(a.Size());
        Bits bitsOfB(b.Size());
        Scribble(a, bitsOfA);
        Scribble(b, bitsOfB);
        const int operation = round % 5;
        SCOPED_TRACE(testing::Message()
                     << "operation " << operation << " on " << a.Size() << ", " << b.Size());
        if (operation < 3)
            bitsOfA.resize(std::max(a.Size(), b.Size()));
        bitsOfB.resize(std::max(bitsOfA.size(), bitsOfB.size()));
        const auto combine = [&](auto meaning) {
            for (size_t bit = 0; bit < bitsOfA.size(); ++bit)
                bitsOfA[bit] = meaning(bitsOfA[bit], bitsOfB[bit]);
        };
        switch (operation) {
        case 0:
            a.UnionWith(b);
            combine([](bool x, bool y) { return x || y; });
            break;
        case 1:
            a.IntersectWith(b);
            combine([](bool x, bool y) { return x && y; });
            break;
        case 2:
            a.SubtractWith(b);
            combine([](bool x, bool y) { return x && !y; });
            break;
        case 3:
            a.Resize(b.Size());
            bitsOfA.resize(b.Size());
            a.Resize(70000); // what lay past the end must not come back
            bitsOfA.resize(70000);
            break;
        default:
            a.CopyFrom(b);
            EXPECT_TRUE(a == b);
            bitsOfA.assign(bitsOfB.begin(), bitsOfB.begin() + b.Size());
            a.TestAndSet(0) ? a.ClearBit(0) : a.SetBit(0);
            EXPECT_FALSE(a == b);
            bitsOfA[0] = !bitsOfA[0];
        }
        ASSERT_EQ(BitsOf(a), bitsOfA);
        Scribble(a, bitsOfA);
        Bits visited(a.Size());
        for (uint32_t bit : a)
            visited[bit] = true;
        ASSERT_EQ(visited, bitsOfA);
    }
    EXPECT_TRUE(Ok(pool_.Status()));
}

TEST_F(TreeBitSet, UniformSubtreesNeedNoMemory)
{
    CTreeBitSet set(pool_, 65536);
    CTreeBitSet all(pool_, 65536);
    {
        TestTools::FailAllocation failure(0);
        set.SetRange(0, 65536);
        set.SetBit(5);
        all.UnionWith(set);
        all.SubtractWith(set);
        EXPECT_FALSE(failure.Happened());
    }
    EXPECT_EQ(all.FindNextSetIndex(0), 65536u);

    // Computing collapses what became uniform, so sets that grew differently compare equal soon.
    set.ClearBit(70);
    CTreeBitSet one(pool_, 65536);
    one.SetBit(70);
    set.UnionWith(one);
    CTreeBitSet full(pool_, 65536);
    full.SetRange(0, 65536);
    EXPECT_TRUE(set == full);
}

TEST_F(TreeBitSet, GrowsWithItsHighestBit)
{
    CTreeBitSet set(pool_);
    EXPECT_FALSE(set.TestBit(0));
    set.SetBit(3);
    EXPECT_FALSE(set.TestAndSet(100000));
    set.ClearBit(200000);
    EXPECT_EQ(set.Size(), 200001u);
    std::vector<uint32_t> members;
    for (uint32_t bit : set)
        members.push_back(bit);
    EXPECT_THAT(members, testing::ElementsAre(3, 100000));
    set.SetBit(UINT32_MAX);
    EXPECT_EQ(set.Size(), 200001u);
}

TEST(TreeBitSetMemory, RunningOutShowsInThePool)
{
    TestTools::ForEachAllocationFailure([] {
        CObjectAllocator pool;
        CTreeBitSet a(pool, 100000);
        CTreeBitSet b(pool, 100);
        a.SetBit(99999);
        b.SetBit(7);
        b.UnionWith(a);
        b.SetRange(500, 70000);
        b.SubtractWith(a);
        b.Resize(80);
        a.IntersectWith(b);
        for (uint32_t bit : b)
            EXPECT_LT(bit, b.Size());
        EXPECT_TRUE(!Ok(pool.Status()) || *b.begin() == 7);
    });
}

// Members come and go, and what is kept on the way stays as it was.
TEST(WorkingSet, KeepsCopiesOfItsMembers)
{
    std::mt19937 random(3);
    CObjectAllocator pool;
    WorkingSet set;
    ASSERT_TRUE(Ok(set.Resize(1000)));
    WordSetStore store;
    WordSet before({}, 5000);
    CTreeBitSet removed(pool, 5000);
    std::set<uint32_t> expected, expectedBefore;
    for (uint32_t step = 0; step < 3000; ++step) {
        const uint32_t bit = random() % (step % 100 < 50 ? 100 : 5000);
        switch (random() % 16) {
        case 0:
            set.ClearAll();
            expected.clear();
            break;
        case 1:
            set.UnionWith(before);
            expected.insert(expectedBefore.begin(), expectedBefore.end());
            break;
        case 2:
            removed.ClearAll();
            removed.SetRange(bit, bit + 100);
            set.SubtractWith(removed);
            expected.erase(expected.lower_bound(bit), expected.lower_bound(bit + 100));
            break;
        case 3:
            set.Sort();
            ASSERT_EQ(store.Grow(before, set), !std::ranges::includes(expectedBefore, expected));
            expectedBefore.insert(expected.begin(), expected.end());
            break;
        default:
            if (random() % 3 == 0) {
                set.ClearBit(bit);
                expected.erase(bit);
            } else {
                set.SetBit(bit);
                expected.insert(bit);
            }
        }
        set.Sort();
        WordSet kept({}, 5000);
        store.Grow(kept, set);
        std::vector<uint32_t> members;
        for (const uint32_t member : kept)
            members.push_back(member);
        ASSERT_THAT(members, testing::ElementsAreArray(expected));
        ASSERT_EQ(kept.TestBit(bit), expected.contains(bit));
        ASSERT_EQ(before.TestBit(bit), expectedBefore.contains(bit));
        std::vector<uint32_t> added, expectedAdded;
        kept.ForEachBeside(before, [&added](uint32_t member) { added.push_back(member); });
        std::ranges::set_difference(expected, expectedBefore, std::back_inserter(expectedAdded));
        ASSERT_EQ(added, expectedAdded);
    }
    EXPECT_TRUE(Ok(set.Status()) && Ok(store.Status()) && Ok(pool.Status()));
}

} // namespace
} // namespace OXA
