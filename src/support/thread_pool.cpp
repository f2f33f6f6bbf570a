#include "support/thread_pool.h"

#include "support/heap.h"
#include "support/page_pool.h"
#include "support/poison.h"

#include <cassert>
#include <cstdint>

namespace OXA {

namespace {

constexpr size_t kGranule = 8;
constexpr size_t kBlockArea = kUsablePageBytes - 8;

// A page of equal blocks. A returned block starts with the offset of the one returned before it;
// the chain ends at `untouched`, from where on no block was ever handed out.
struct BlockPage
{
    uint16_t blocksInUse;
    uint16_t nextFree;
    uint16_t untouched;
    uint16_t blockBytes;
    unsigned char blocks[kBlockArea];

    static BlockPage* Of(void* block)
    {
        return reinterpret_cast<BlockPage*>(reinterpret_cast<uintptr_t>(block) & ~(kPoolPageBytes - 1));
    }
    uint16_t& LinkIn(void* block) { return *static_cast<uint16_t*>(block); }
    bool IsFull() const { return nextFree + size_t{blockBytes} > kBlockArea; }
};
static_assert(sizeof(BlockPage) == kUsablePageBytes);

// The page of each block size that this thread takes blocks from. A full page leaves its place
// and lives on until its last block comes back.
thread_local BlockPage* t_pages[kLargestThreadBlock / kGranule + 1];

BlockPage* NewPage(size_t blockBytes)
{
    auto* page = static_cast<BlockPage*>(AllocatePoolPage());
    if (page) {
        page->blocksInUse = page->nextFree = page->untouched = 0;
        page->blockBytes = static_cast<uint16_t>(blockBytes);
        Poison(page->blocks, kBlockArea);
    }
    return page;
}

} // namespace

void* AllocateThreadBlock(size_t bytes) noexcept
{
    assert(bytes > 0 && bytes <= kLargestThreadBlock);
    const size_t granules = (bytes + kGranule - 1) / kGranule;
    BlockPage*& current = t_pages[granules];
    if (!BlockAllowed() || (!current && !(current = NewPage(granules * kGranule))))
        return nullptr;

    BlockPage& page = *current;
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

void FreeThreadBlock(void* block) noexcept
{
    BlockPage* page = BlockPage::Of(block);
    if (--page->blocksInUse > 0) {
        page->LinkIn(block) = page->nextFree;
        page->nextFree = static_cast<uint16_t>(static_cast<unsigned char*>(block) - page->blocks);
        Poison(block, page->blockBytes);
        return;
    }
    BlockPage*& current = t_pages[page->blockBytes / kGranule];
    if (current == page)
        current = nullptr;
    Unpoison(page->blocks, kBlockArea);
    FreePoolPage(page);
}

} // namespace OXA
