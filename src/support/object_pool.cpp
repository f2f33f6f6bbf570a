#include "support/object_pool.h"

#include "support/heap.h"
#include "support/page_pool.h"
#include "support/poison.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

constexpr size_t kSlabBytes = 16384;
constexpr size_t kSlabsInFirstRegion = 32;  // enough for short programs
constexpr size_t kMostSlabsInRegion = 1024; // 16 MB, mostly large pages
constexpr size_t kMostSlabsInRun = 16;

// Blocks of pools are aligned on it, those of the heap's own lie between: that tells them apart.
constexpr size_t kGranule = 16;
static_assert(alignof(std::max_align_t) % kGranule == 0); // as the heap aligns what it gives
constexpr size_t kLargestBlock = 1024;

// Closest together where most IR instructions and operand arrays lie. Basic blocks take 448.
constexpr uint16_t kBlockBytes[] = {16,  32,  48,  64,  80,  96,  112, 128, 144, 160,
                                    176, 192, 208, 224, 256, 320, 448, 512, 704, kLargestBlock};

// The smallest size class that holds so many granules.
constexpr auto kClassOfGranules = [] {
    std::array<uint8_t, kLargestBlock / kGranule + 1> classes{};
    uint8_t sizeClass = 0;
    for (size_t granules = 0; granules < classes.size(); ++granules) {
        if (kBlockBytes[sizeClass] < granules * kGranule)
            ++sizeClass;
        classes[granules] = sizeClass;
    }
    return classes;
}();

// The start of a slab. Its size decides where IR instructions begin, and with them the line that holds what
// is read most: see CIRInstruction.
struct alignas(32) Slab
{
    SFixedBlockPool* pool;

    static Slab* Of(void* block) { return reinterpret_cast<Slab*>(AlignDown(block, kSlabBytes)); }
};

template <size_t... SizeClass>
std::array<SFixedBlockPool, sizeof...(SizeClass)> MakePools(SlabSource& slabs,
                                                            std::index_sequence<SizeClass...>)
{
    return {SFixedBlockPool(slabs, kBlockBytes[SizeClass])...};
}

} // namespace

SlabSource::~SlabSource()
{
    while (Region* region = regions_) {
        regions_ = region->next;
        FreeBytes(region);
    }
}

std::span<unsigned char> SlabSource::Take(size_t slabs) noexcept
{
    if (untouched_ == end_) {
        const size_t count =
            regions_ ? std::min(2 * regions_->slabs, kMostSlabsInRegion) : kSlabsInFirstRegion;
        auto* region = static_cast<Region*>(AllocateBytes(count * kSlabBytes));
        if (!region)
            return {};
        *region = {regions_, count};
        regions_ = region;
        // One is lost to the record and to alignment.
        untouched_ = AlignDown(region, kSlabBytes) + kSlabBytes;
        end_ = untouched_ + (count - 1) * kSlabBytes;
    }
    const size_t bytes = std::min<size_t>(slabs * kSlabBytes, end_ - untouched_);
    return {std::exchange(untouched_, untouched_ + bytes), bytes};
}

void* SFixedBlockPool::Allocate() noexcept
{
    void* block = released_;
    if (block) {
        Unpoison(block, blockBytes_);
        released_ = released_->next;
        return block;
    }
    if (untouched_ == end_ && !AddSlab())
        return nullptr;
    return std::exchange(untouched_, untouched_ + blockBytes_);
}

void SFixedBlockPool::Release(void* block) noexcept
{
    released_ = new (block) Released{released_};
    Poison(block, blockBytes_);
}

bool SFixedBlockPool::AddSlab() noexcept
{
    if (run_.empty()) {
        // Long lists lie in order best where their slabs do.
        run_ = slabs_.Take(slabsInRun_);
        if (run_.empty())
            return false;
        slabsInRun_ = std::min(2 * slabsInRun_, kMostSlabsInRun);
    }
    untouched_ = reinterpret_cast<unsigned char*>(new (run_.data()) Slab{this} + 1);
    end_ = untouched_ + (kSlabBytes - sizeof(Slab)) / blockBytes_ * blockBytes_;
    run_ = run_.subspan(kSlabBytes);
    return true;
}

CObjectAllocator::CObjectAllocator()
    : pools_(MakePools(slabs_, std::make_index_sequence<std::size(kBlockBytes)>()))
{
}

// Stands in front of a block that is the heap's own. These form a list, for those that nobody frees.
struct CObjectAllocator::LargeBlock
{
    LargeBlock* next;
    LargeBlock** link; // that leads here
    void* padding;     // so that the block lies where no pool has one
};

CObjectAllocator::~CObjectAllocator()
{
    while (largeBlocks_)
        Free(largeBlocks_ + 1);
}

void* CObjectAllocator::Allocate(size_t bytes) noexcept
{
    void* block = nullptr;
    if (bytes > kLargestBlock) {
        static_assert(sizeof(LargeBlock) % kGranule != 0);
        if (void* memory = AllocateBytes(sizeof(LargeBlock) + bytes)) {
            auto* large = new (memory) LargeBlock{largeBlocks_, &largeBlocks_, nullptr};
            if (largeBlocks_)
                largeBlocks_->link = &large->next;
            largeBlocks_ = large;
            block = large + 1;
        }
    } else if (AllocationAllowed()) {
        block = pools_[kClassOfGranules[(bytes + kGranule - 1) / kGranule]].Allocate();
    }
    if (!block)
        status_ = ErrorCode::OutOfMemory;
    return block;
}

void CObjectAllocator::Free(void* block) noexcept
{
    if (!block)
        return;
    if (reinterpret_cast<uintptr_t>(block) % kGranule == 0) {
        Slab::Of(block)->pool->Release(block);
        return;
    }
    LargeBlock* const large = static_cast<LargeBlock*>(block) - 1;
    *large->link = large->next;
    if (large->next)
        large->next->link = large->link;
    FreeBytes(large);
}

} // namespace OXA
