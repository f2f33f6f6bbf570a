#include "support/heap.h"
#include "support/object_pool.h"
#include "support/page_pool.h"
#include "support/system.h"
#include "support/thread_pool.h"

#include "shared/allocation_failure.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <set>
#include <thread>
#include <vector>

namespace OXA {
namespace {

uintptr_t SegmentOf(void* page) { return reinterpret_cast<uintptr_t>(page) / kSegmentBytes; }

TEST(PagePool, FillsTheFullestSegmentAndItsLowestPageFirst)
{
    constexpr size_t kPages = kSegmentBytes / kPoolPageBytes;
    std::vector<void*> pages;
    for (size_t i = 0; i < 2 * kPages; ++i)
        pages.push_back(AllocatePoolPage());
    ASSERT_NE(SegmentOf(pages.front()), SegmentOf(pages.back()));

    // The second segment is left with more free pages than the first.
    for (size_t i : {9u, 4u, 20u, 21u, 22u})
        FreePoolPage(pages[i]);
    for (size_t i : {4u, 9u, 20u, 21u, 22u})
        EXPECT_EQ(AllocatePoolPage(), pages[i]);
    for (void* page : pages)
        FreePoolPage(page);
}

TEST(PagePool, GoesOnWithMemoryOfTheSystemWhenItsOwnIsUsedUp)
{
    constexpr size_t kMoreThanOwn = 2 * 64 * kSegmentBytes / kPoolPageBytes;
    const uint32_t pagesBefore = PoolPagesInUse();
    for (int round = 0; round < 2; ++round) {
        std::set<void*> pages;
        for (size_t i = 0; i < kMoreThanOwn; ++i) {
            void* page = AllocatePoolPage();
            ASSERT_TRUE(page);
            ASSERT_EQ(reinterpret_cast<uintptr_t>(page) % kPoolPageBytes, 0u);
            std::memset(page, 0xEE, kUsablePageBytes);
            pages.insert(page);
        }
        EXPECT_EQ(pages.size(), kMoreThanOwn);
        for (void* page : pages)
            FreePoolPage(page);
        EXPECT_EQ(PoolPagesInUse(), pagesBefore);
    }
}

// Allocates and frees blocks of all sizes at random; each must keep what was written to it.
void ChurnThreadBlocks(uint32_t seed)
{
    struct Block
    {
        unsigned char* start;
        size_t bytes;
        unsigned char mark;
    };
    std::mt19937 random(seed);
    std::vector<Block> blocks;
    const auto release = [&](size_t index) {
        const Block block = blocks[index];
        for (size_t i = 0; i < block.bytes; ++i)
            ASSERT_EQ(block.start[i], block.mark);
        FreeThreadBlock(block.start);
        blocks[index] = blocks.back();
        blocks.pop_back();
    };
    for (int step = 0; step < 20000; ++step) {
        const bool growing = step / 2500 % 2 == 0;
        if (blocks.empty() || random() % 8 < (growing ? 5 : 3)) {
            const size_t bytes = 1 + random() % kLargestThreadBlock;
            auto* start = static_cast<unsigned char*>(AllocateThreadBlock(bytes));
            ASSERT_EQ(reinterpret_cast<uintptr_t>(start) % 8, 0u);
            const auto mark = static_cast<unsigned char>(random());
            std::memset(start, mark, bytes);
            blocks.push_back({start, bytes, mark});
        } else {
            release(random() % blocks.size());
        }
    }
    while (!blocks.empty())
        release(blocks.size() - 1);
    EXPECT_EQ(ThreadPagesInUse(), 0u);
}

TEST(ThreadPool, ThreadsShareThePagesButNoBlock)
{
    const uint32_t pagesBefore = PoolPagesInUse();
    std::vector<std::thread> threads;
    for (uint32_t seed = 0; seed < 6; ++seed)
        threads.emplace_back(ChurnThreadBlocks, seed);
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(PoolPagesInUse(), pagesBefore);
}

TEST(ThreadPool, TheBlockReturnedLastIsTheNextToGo)
{
    void* blocks[3];
    for (void*& block : blocks)
        block = AllocateThreadBlock(32);
    FreeThreadBlock(blocks[0]);
    FreeThreadBlock(blocks[1]);
    EXPECT_EQ(AllocateThreadBlock(32), blocks[1]);
    EXPECT_EQ(AllocateThreadBlock(32), blocks[0]);
    for (void* block : blocks)
        FreeThreadBlock(block);
}

TEST(Heap, HoldsLargeBlocksForWhoAsksNext)
{
    for (const size_t bytes : {20'000, 3'000'000}) {
        void* const first = AllocateBytes(bytes);
        ASSERT_TRUE(first);
        std::memset(first, 0xEE, bytes);
        FreeBytes(first);
        void* const small = AllocateBytes(bytes / 2);
        EXPECT_NE(small, first); // it would waste the rest
        FreeBytes(small);
        auto* const second = static_cast<unsigned char*>(AllocateZeroedBytes(bytes - 100));
        EXPECT_EQ(second, first);
        EXPECT_EQ(std::count(second, second + bytes - 100, 0), static_cast<ptrdiff_t>(bytes) - 100);
        FreeBytes(second);
    }
}

TEST(Heap, NoBlockHasTwoUsers)
{
    constexpr size_t kSizes[] = {10'000, 20'000, 25'000, 70'000, 1'000'000, 20'000'000, 40'000'000};
    std::vector<std::thread> threads;
    for (uint32_t seed = 0; seed < 4; ++seed)
        threads.emplace_back([seed, &kSizes] {
            std::mt19937 random(seed);
            std::vector<std::pair<uint32_t*, uint32_t>> blocks(seed < 2 ? 4 : 200);
            for (uint32_t step = 0; step < 3000; ++step) {
                auto& [block, mark] = blocks[random() % blocks.size()];
                if (block) {
                    ASSERT_EQ(*block, mark);
                }
                FreeBytes(block);
                const size_t most = seed < 2 ? std::size(kSizes) : 4;
                block = static_cast<uint32_t*>(AllocateBytes(kSizes[random() % most]));
                *block = mark = random();
            }
            for (auto& [block, mark] : blocks)
                FreeBytes(block);
        });
    for (std::thread& thread : threads)
        thread.join();
}

struct Part : PooledObject
{
    Part(int& alive, CObjectAllocator& pool, size_t bytes) : alive(alive), memory(pool.Allocate(bytes))
    {
        ++alive;
    }
    ~Part() override
    {
        CObjectAllocator::Free(memory);
        --alive;
    }
    ErrorCode Initialize(ErrorCode result) { return memory ? result : ErrorCode::OutOfMemory; }

    int& alive;
    void* memory;
};

TEST(ObjectPool, ObjectsThatFailToInitializeAreReleased)
{
    int alive = 0;
    CObjectAllocator pool;
    const RefPtr<Part> part = Initialized(MakePooled<Part>(pool, alive, pool, 16), ErrorCode::Success);
    EXPECT_TRUE(part);
    EXPECT_FALSE(Initialized(MakePooled<Part>(pool, alive, pool, 16), ErrorCode::Failure));
    EXPECT_EQ(alive, 1);
    EXPECT_TRUE(Ok(pool.Status()));
}

TEST(ObjectPool, KeepsObjectsOfAllSizesApart)
{
    int alive = 0;
    {
        CObjectAllocator pool;
        std::mt19937 random(1);
        std::vector<RefPtr<Part>> parts(400);
        for (int step = 0; step < 10000; ++step) {
            const size_t bytes = random() % 1200;
            const RefPtr<Part> part = MakePooled<Part>(pool, alive, pool, bytes);
            ASSERT_EQ(reinterpret_cast<uintptr_t>(part->memory) % 8, 0u);
            std::memset(part->memory, 0xEE, bytes); // the sanitizer watches its borders
            parts[random() % parts.size()] = part;
        }
        EXPECT_GT(alive, 300);
    }
    EXPECT_EQ(alive, 0);
}

TEST(ObjectPool, RemembersThatMemoryRanOut)
{
    uint64_t failures = TestTools::ForEachAllocationFailure([] {
        int alive = 0;
        CObjectAllocator pool;
        bool complete = true;
        for (size_t bytes : {24, 200, 2000})
            complete &= !!Initialized(MakePooled<Part>(pool, alive, pool, bytes), ErrorCode::Success);
        EXPECT_EQ(Ok(pool.Status()), complete);
        EXPECT_EQ(alive, 0);
    });
    EXPECT_GE(failures, 6u);
}

} // namespace
} // namespace OXA
