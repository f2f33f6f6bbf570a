#include "support/arrays.h"
#include "support/hash_map.h"
#include "support/page_pool.h"
#include "support/ref_ptr.h"
#include "support/short_array.h"
#include "support/small_stack.h"
#include "support/sparse_set.h"

#include "shared/allocation_failure.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <vector>

namespace OXA {
namespace {

using testing::ElementsAre;

template <class Container>
auto Values(const Container& container)
{
    std::vector<std::remove_cvref_t<decltype(*container.begin())>> values;
    for (const auto& value : container)
        values.push_back(value);
    return values;
}

TEST(HashMap, TheNewestEntryOfAKeyHidesTheOthers)
{
    std::mt19937 random(1);
    HashMap<uint32_t, uint32_t> map;
    std::map<uint32_t, std::vector<uint32_t>> expected;
    uint32_t size = 0;
    for (int step = 0; step < 20000; ++step) {
        const uint32_t key = random() % 500 * 53; // all in one chain at first
        std::vector<uint32_t>& values = expected[key];
        if (random() % 8 < 5) {
            const uint32_t value = random();
            ASSERT_TRUE(Ok(map.Insert(key, value)));
            values.push_back(value);
            ++size;
        } else {
            ASSERT_EQ(map.Remove(key), !values.empty());
            if (!values.empty()) {
                values.pop_back();
                --size;
            }
        }
        ASSERT_EQ(map.Get(key), values.empty() ? 0 : values.back());
        ASSERT_EQ(map.Find(key) != nullptr, !values.empty());
        ASSERT_EQ(map.Size(), size);
    }
    for (auto [key, value] : map) {
        const auto found = std::ranges::find(expected[key], value);
        ASSERT_NE(found, expected[key].end());
        expected[key].erase(found);
        --size;
    }
    EXPECT_EQ(size, 0u);
    map.Clear();
    EXPECT_FALSE(map.Find(0));
}

TEST(Array, GrowsByDoublingAndInStepsOf32)
{
    struct Case
    {
        uint32_t capacity, size, grown;
    };
    for (const Case& c :
         {Case{0, 1, 32}, Case{32, 33, 64}, Case{64, 200, 224}, Case{0, UINT32_MAX, UINT32_MAX}})
        EXPECT_EQ(GrownCapacity(c.capacity, c.size), c.grown);
}

TEST(Array, BehavesLikeAVector)
{
    std::mt19937 random(1);
    Array<uint32_t> array;
    std::vector<uint32_t> expected;
    for (int step = 0; step < 5000; ++step) {
        const uint32_t value = random() % 300;
        switch (random() % 8) {
        case 0:
            ASSERT_TRUE(Ok(array.Resize(value)));
            expected.resize(value);
            break;
        case 1:
            ASSERT_TRUE(Ok(array.SetAt(value, value)));
            expected.resize(std::max<size_t>(expected.size(), value + 1));
            expected[value] = value;
            break;
        case 2:
            array = Array<uint32_t>(std::move(array));
            break;
        default:
            ASSERT_TRUE(Ok(array.PushBack(value)));
            expected.push_back(value);
        }
        ASSERT_EQ(Values(array), expected);
        ASSERT_EQ(array.Get(value), value < expected.size() ? expected[value] : 0);
    }
    EXPECT_FALSE(Ok(array.SetAt(UINT32_MAX, 1)));
}

TEST(ShortArray, KeepsItsEntriesWhenItMovesThemOut)
{
    ShortArray<uint32_t, 2> array;
    std::vector<uint32_t> expected;
    for (int round = 0; round < 3; ++round) {
        for (uint32_t value = 1; value <= 100; ++value) {
            ASSERT_TRUE(Ok(array.PushBack(value)));
            expected.push_back(value);
            ASSERT_EQ(Values(array), expected);
            ASSERT_EQ(array.Back(), value);
        }
        for (uint32_t value = 100; value > static_cast<uint32_t>(3 * round); --value) {
            array.PopBack();
            expected.pop_back();
        }
        ASSERT_EQ(Values(array), expected);
    }
    array.Clear();
    EXPECT_TRUE(array.Empty());
}

TEST(SmallStack, IsDeepAndForgivesAnEmptyOne)
{
    SmallStack<uint32_t> stack;
    EXPECT_EQ(stack.Pop(), 0u);
    for (int round = 0; round < 3; ++round) {
        for (uint32_t value = 1; value <= 100; ++value)
            ASSERT_TRUE(Ok(stack.Push(value)));
        for (uint32_t value = 100; value > 0; --value) {
            ASSERT_EQ(stack.Top(), value);
            ASSERT_EQ(stack.Pop(), value);
        }
        EXPECT_TRUE(stack.Empty());
        EXPECT_EQ(stack.Top(), 0u);
    }
}

TEST(SparseSet, StaleEntriesAreNoMembers)
{
    CSparseSet set;
    for (uint32_t value : {4, 7, 4, 0, 5000})
        ASSERT_TRUE(Ok(set.Insert(value)));
    EXPECT_THAT(Values(set), ElementsAre(4, 7, 0, 5000));
    set.Clear();
    EXPECT_FALSE(set.Contains(4));
    ASSERT_TRUE(Ok(set.Insert(9)));
    EXPECT_FALSE(set.Contains(4));
    EXPECT_FALSE(set.Contains(UINT32_MAX));
    EXPECT_THAT(Values(set), ElementsAre(9));
}

// Everything at once, with each allocation refused in turn: the container that misses it keeps
// what it held, and all objects and pages go back.
TEST(Containers, SurviveEveryFailedAllocation)
{
    struct Tracked : RefCounted
    {
        explicit Tracked(int& alive) : alive(alive) { ++alive; }
        ~Tracked() override { --alive; }
        int& alive;
    };
    const uint64_t failures = TestTools::ForEachAllocationFailure([] {
        int alive = 0;
        {
            HashMap<const Tracked*, RefPtr<Tracked>> map;
            Array<RefPtr<Tracked>> array;
            ShortArray<Tracked*, 2> shortArray;
            SmallStack<Tracked*> stack;
            CSparseSet set;
            uint32_t inMap = 0, inArray = 0, inShortArray = 0, inStack = 0, inSet = 0;
            for (uint32_t i = 0; i < 70; ++i) {
                const RefPtr<Tracked> object = MakeRef<Tracked>(alive);
                if (!object)
                    continue;
                inMap += Ok(map.Insert(object.Get(), object));
                inArray += Ok(array.PushBack(object));
                inShortArray += Ok(shortArray.PushBack(object.Get()));
                inStack += Ok(stack.Push(object.Get()));
                inSet += Ok(set.Insert(i * 3));
                if (i % 3 == 0)
                    inMap -= map.Remove(object.Get());
            }
            EXPECT_EQ(map.Size(), inMap);
            EXPECT_EQ(array.Size(), inArray);
            EXPECT_EQ(shortArray.Size(), inShortArray);
            EXPECT_EQ(stack.Size(), inStack);
            EXPECT_EQ(set.Size(), inSet);
            for (const RefPtr<Tracked>& object : array)
                EXPECT_EQ(&object->alive, &alive);
        }
        EXPECT_EQ(alive, 0);
    });
    EXPECT_GT(failures, 150u);
}

} // namespace
} // namespace OXA
