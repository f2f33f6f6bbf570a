#include "support/thread_pool.h"

#include "support/heap.h"
#include "support/page_pool.h"
#include "support/poison.h"
#include "support/system.h"

#include <cassert>
#include <new>
#include <utility>

namespace OXA {

namespace {

constexpr size_t kGranule = 8;
// The records of neighbouring pages start this far apart within their pages. Were all at the same
// place, a cache could hold only few of them.
constexpr size_t kCacheLine = 64;
constexpr size_t kRecordPlaces = 4;
constexpr size_t kBlockArea = kUsablePageBytes - (kRecordPlaces - 1) * kCacheLine - 8;

// The record of a page of equal blocks, and the blocks. A returned block starts with the offset of
// the one returned before it; the chain ends at `untouched`, from where on no block was handed out.
struct BlockPage
{
    uint16_t blocksInUse;
    uint16_t nextFree;
    uint16_t untouched;
    uint16_t blockBytes;
    unsigned char blocks[kBlockArea];

    static BlockPage* Of(void* block)
    {
        unsigned char* page = AlignDown(block, kPoolPageBytes);
        const size_t place = reinterpret_cast<uintptr_t>(page) / kPoolPageBytes % kRecordPlaces;
        return reinterpret_cast<BlockPage*>(page + place * kCacheLine);
    }
    uint16_t& LinkIn(void* block) { return *static_cast<uint16_t*>(block); }
    bool IsFull() const { return nextFree + size_t{blockBytes} > kBlockArea; }
};

// The page of each block size that this thread takes blocks from. A full page leaves its place
// and lives on until its last block comes back.
OXA_FAST_THREAD_LOCAL BlockPage* t_pages[kLargestThreadBlock / kGranule + 1];

constinit thread_local uint32_t t_pagesInUse = 0;

// A thread keeps some empty pages, because the compiles of other threads want the common pool too.
class SparePages
{
public:
    ~SparePages()
    {
        while (first_)
            FreePoolPage(Take());
        count_ = kMax; // for what the thread releases even later
    }
    void* Take()
    {
        if (!first_)
            return AllocatePoolPage();
        --count_;
        return std::exchange(first_, first_->next);
    }
    void Return(void* page)
    {
        if (count_ == kMax) {
            FreePoolPage(page);
            return;
        }
        ++count_;
        first_ = new (page) Spare{first_};
    }

private:
    static constexpr uint32_t kMax = 64;

    struct Spare
    {
        Spare* next;
    };
    Spare* first_ = nullptr;
    uint32_t count_ = 0;
};

thread_local SparePages t_sparePages;

void* TakeBlock(BlockPage& page, BlockPage*& current)
{
    void* block = page.blocks + page.nextFree;
    Unpoison(block, page.blockBytes);
    if (page.nextFree == page.untouched)
        page.nextFree = page.untouched += page.blockBytes;
    else
        page.nextFree = page.LinkIn(block);
    ++page.blocksInUse;
    if (page.IsFull())
        current = nullptr;
    return block;
}

// This and the next function stay out of the way of the common case.
[[gnu::noinline]] void* TakeFromNewPage(size_t granules)
{
    void* memory = t_sparePages.Take();
    if (!memory)
        return nullptr;
    ++t_pagesInUse;
    BlockPage* page = BlockPage::Of(memory);
    page->blocksInUse = page->nextFree = page->untouched = 0;
    page->blockBytes = static_cast<uint16_t>(granules * kGranule);
    Poison(page->blocks, kBlockArea);
    return TakeBlock(*page, t_pages[granules] = page);
}

[[gnu::noinline]] void ReleasePage(BlockPage* page)
{
    BlockPage*& current = t_pages[page->blockBytes / kGranule];
    if (current == page)
        current = nullptr;
    Unpoison(page->blocks, kBlockArea);
    t_sparePages.Return(AlignDown(page, kPoolPageBytes));
    --t_pagesInUse;
}

} // namespace

void* AllocateThreadBlock(size_t bytes) noexcept
{
    assert(bytes > 0 && bytes <= kLargestThreadBlock);
    if (!AllocationAllowed())
        return nullptr;
    const size_t granules = (bytes + kGranule - 1) / kGranule;
    BlockPage*& current = t_pages[granules];
    return current ? TakeBlock(*current, current) : TakeFromNewPage(granules);
}

void FreeThreadBlock(void* block) noexcept
{
    BlockPage* page = BlockPage::Of(block);
    if (--page->blocksInUse == 0) {
        ReleasePage(page);
        return;
    }
    page->LinkIn(block) = page->nextFree;
    page->nextFree = static_cast<uint16_t>(static_cast<unsigned char*>(block) - page->blocks);
    Poison(block, page->blockBytes);
}

uint32_t ThreadPagesInUse() noexcept { return t_pagesInUse; }

} // namespace OXA
