#include "support/object_pool.h"

#include "support/heap.h"
#include "support/poison.h"

#include <algorithm>
#include <utility>

namespace OXA {

// Stands in front of every block.
struct SPooledBlockHeader
{
    union {
        SFixedBlockPool* pool;    // while in use; null: the block is the heap's own
        SPooledBlockHeader* next; // while released
    };

    static SPooledBlockHeader* Of(void* block) { return static_cast<SPooledBlockHeader*>(block) - 1; }
    void* Block() { return this + 1; }
};

struct SFixedBlockPool::Chunk
{
    Chunk* next;
    size_t blocks;
};

namespace {

// Each chunk has twice the blocks of the one before, up to the most.
constexpr size_t kBlocksInFirstChunk = 127;
constexpr size_t kMostBlocksInChunk = 8 * kBlocksInFirstChunk;
constexpr size_t kGranule = 8;
constexpr size_t kLargestBlock = 1024;

// Closest together where most IR instructions and operand arrays lie.
constexpr uint16_t kBlockBytes[] = {16,  24,  32,  40,  48,  64,  80,  96,  112, 128, 152,
                                    160, 176, 192, 208, 224, 256, 320, 400, 512, 704, kLargestBlock};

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

template <size_t... SizeClass>
std::array<SFixedBlockPool, sizeof...(SizeClass)> MakePools(std::index_sequence<SizeClass...>)
{
    return {SFixedBlockPool(kBlockBytes[SizeClass])...};
}

} // namespace

SFixedBlockPool::~SFixedBlockPool()
{
    while (Chunk* chunk = chunks_) {
        chunks_ = chunk->next;
        FreeBytes(chunk);
    }
}

void* SFixedBlockPool::Allocate() noexcept
{
    SPooledBlockHeader* header = released_;
    if (header) {
        released_ = header->next;
    } else {
        if (untouched_ == end_ && !AddChunk())
            return nullptr;
        header = reinterpret_cast<SPooledBlockHeader*>(untouched_);
        untouched_ += sizeof(SPooledBlockHeader) + blockBytes_;
    }
    header->pool = this;
    Unpoison(header->Block(), blockBytes_);
    return header->Block();
}

void SFixedBlockPool::Release(void* block) noexcept
{
    SPooledBlockHeader* header = SPooledBlockHeader::Of(block);
    Poison(block, blockBytes_);
    header->next = released_;
    released_ = header;
}

bool SFixedBlockPool::AddChunk() noexcept
{
    const size_t stride = sizeof(SPooledBlockHeader) + blockBytes_;
    const size_t blocks = chunks_ ? std::min(2 * chunks_->blocks, kMostBlocksInChunk) : kBlocksInFirstChunk;
    auto* chunk = static_cast<Chunk*>(AllocateBytes(sizeof(Chunk) + blocks * stride));
    if (!chunk)
        return false;
    *chunk = {chunks_, blocks};
    chunks_ = chunk;
    untouched_ = reinterpret_cast<unsigned char*>(chunk + 1);
    end_ = untouched_ + blocks * stride;
    return true;
}

CObjectAllocator::CObjectAllocator() : pools_(MakePools(std::make_index_sequence<std::size(kBlockBytes)>()))
{
}

CObjectAllocator::~CObjectAllocator() = default;

void* CObjectAllocator::Allocate(size_t bytes) noexcept
{
    void* block = nullptr;
    if (bytes > kLargestBlock) {
        if (void* memory = AllocateBytes(sizeof(SPooledBlockHeader) + bytes)) {
            auto* header = static_cast<SPooledBlockHeader*>(memory);
            header->pool = nullptr;
            block = header->Block();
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
    SPooledBlockHeader* header = SPooledBlockHeader::Of(block);
    if (header->pool)
        header->pool->Release(block);
    else
        FreeBytes(header);
}

} // namespace OXA
