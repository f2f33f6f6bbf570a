#include "support/kept_blocks.h"

#include "support/poison.h"
#include "support/system.h"

#include <algorithm>
#include <cstdint>

namespace OXA {
namespace {

constexpr size_t kSmallestKept = 16384; // smaller ones the heap keeps by itself
constexpr size_t kMostKeptBytes = 32 << 20;
constexpr uint32_t kMostKeptBlocks = 256;

// Serves all threads. What waited longest makes room, so blocks of sizes that nobody wants any more leave.
class KeptBlocks
{
public:
    ~KeptBlocks()
    {
        const LockGuard guard(lock_);
        isClosed_ = true; // other threads may still be at work while the process ends
        while (count_ > 0)
            FreeOldest();
    }

    void* Take(size_t bytes)
    {
        const LockGuard guard(lock_);
        // The tightest. Much larger ones stay, because some blocks live as long as a client's shader.
        uint32_t best = count_;
        size_t bestBytes = bytes + bytes / 2 + 1;
        for (uint32_t i = 0; i < count_; ++i) {
            if (blocks_[i].bytes >= bytes && blocks_[i].bytes < bestBytes) {
                best = i;
                bestBytes = blocks_[i].bytes;
            }
        }
        if (best == count_)
            return nullptr;
        void* const start = blocks_[best].start;
        Remove(best);
        return start;
    }

    // False where the caller has to free the block itself.
    bool Keep(void* start, size_t bytes)
    {
        const LockGuard guard(lock_);
        if (isClosed_ || bytes > kMostKeptBytes)
            return false;
        while (count_ == kMostKeptBlocks || bytes_ + bytes > kMostKeptBytes)
            FreeOldest();
        blocks_[count_++] = {start, bytes};
        bytes_ += bytes;
        return true;
    }

private:
    struct Block
    {
        void* start;
        size_t bytes;
    };

    void Remove(uint32_t index)
    {
        bytes_ -= blocks_[index].bytes;
        std::copy(blocks_ + index + 1, blocks_ + count_, blocks_ + index);
        --count_;
    }
    void FreeOldest()
    {
        void* const start = blocks_[0].start;
        Remove(0);
        SystemFree(start);
    }

    SystemLock lock_;
    Block blocks_[kMostKeptBlocks] = {}; // in the order in which they came
    uint32_t count_ = 0;
    size_t bytes_ = 0;
    bool isClosed_ = false;
};

constinit KeptBlocks g_kept;

} // namespace

void* TakeKeptBlock(size_t bytes) noexcept
{
    void* const block = bytes >= kSmallestKept ? g_kept.Take(bytes) : nullptr;
    if (block)
        Unpoison(block, bytes);
    return block;
}

void ReleaseBlock(void* block) noexcept
{
    const size_t bytes = SystemBlockBytes(block);
    if (bytes >= kSmallestKept) {
        Poison(block, bytes);
        if (g_kept.Keep(block, bytes))
            return;
    }
    SystemFree(block);
}

} // namespace OXA
