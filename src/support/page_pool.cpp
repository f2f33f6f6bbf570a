#include "support/page_pool.h"

#include "support/heap.h"
#include "support/system.h"

#include <bit>

namespace OXA {

namespace {

constexpr uint32_t kPagesInSegment = kSegmentBytes / kPoolPageBytes;

struct Segment
{
    unsigned char pages[kSegmentBytes - 24];
    // The record of the segment, in the part of the last page that its user leaves alone.
    Segment* next;
    Segment* previous;
    uint64_t freePages; // a bit for each

    static Segment* Of(void* page) { return reinterpret_cast<Segment*>(AlignDown(page, kSegmentBytes)); }
};
static_assert(sizeof(Segment) == kSegmentBytes);
static_assert(kUsablePageBytes == kPoolPageBytes - (kSegmentBytes - offsetof(Segment, next)));

// Segments of the library's own, enough for nearly all compiles; the system is asked only
// when they are used up.
constexpr uint32_t kOwnSegments = 63;
unsigned char g_ownMemory[(kOwnSegments + 1) * kSegmentBytes];

// Rounded up here, because not every loader honours an alignment above the size of a page.
Segment* OwnSegment(uint32_t index) { return Segment::Of(g_ownMemory + (index + 1) * kSegmentBytes - 1); }

class PagePool
{
public:
    void* Allocate()
    {
        const LockGuard guard(lock_);
        Segment* segment = FullestSegment();
        if (segment)
            Unlink(segment);
        else if (!(segment = NewSegment()))
            return nullptr;
        const int page = std::countr_zero(segment->freePages);
        segment->freePages &= segment->freePages - 1;
        Link(segment);
        ++pagesInUse_;
        return segment->pages + page * kPoolPageBytes;
    }

    void Free(void* page)
    {
        const LockGuard guard(lock_);
        Segment* segment = Segment::Of(page);
        Unlink(segment);
        const size_t offset = static_cast<unsigned char*>(page) - segment->pages;
        segment->freePages |= uint64_t{1} << (offset / kPoolPageBytes);
        if (std::popcount(segment->freePages) == kPagesInSegment)
            ReleaseSegment(segment);
        else
            Link(segment);
        --pagesInUse_;
    }

    uint32_t PagesInUse()
    {
        const LockGuard guard(lock_);
        return pagesInUse_;
    }

private:
    // Filling up the fullest segment lets the others drain and go back.
    Segment* FullestSegment() const { return usedBins_ ? bins_[std::countr_zero(usedBins_)] : nullptr; }

    // A segment's bin is the number of its free pages; without any it is in none.
    void Link(Segment* segment)
    {
        const int bin = std::popcount(segment->freePages);
        if (bin == 0)
            return;
        segment->previous = nullptr;
        segment->next = bins_[bin];
        if (segment->next)
            segment->next->previous = segment;
        bins_[bin] = segment;
        usedBins_ |= 1u << bin;
    }

    void Unlink(Segment* segment)
    {
        const int bin = std::popcount(segment->freePages);
        if (bin == 0)
            return;
        if (segment->next)
            segment->next->previous = segment->previous;
        if (segment->previous)
            segment->previous->next = segment->next;
        else if (!(bins_[bin] = segment->next))
            usedBins_ &= ~(1u << bin);
    }

    Segment* NewSegment()
    {
        Segment* segment = returned_;
        if (segment)
            returned_ = segment->next;
        else if (untouched_ > 0)
            segment = OwnSegment(--untouched_);
        else if (!(segment = static_cast<Segment*>(AllocateSegment())))
            return nullptr;
        segment->freePages = (1u << kPagesInSegment) - 1;
        return segment;
    }

    void ReleaseSegment(Segment* segment)
    {
        const auto address = reinterpret_cast<uintptr_t>(segment);
        if (address - reinterpret_cast<uintptr_t>(g_ownMemory) >= sizeof(g_ownMemory)) {
            FreeSegment(segment);
            return;
        }
        segment->next = returned_;
        returned_ = segment;
    }

    SystemLock lock_;
    Segment* bins_[kPagesInSegment] = {};
    uint32_t usedBins_ = 0; // a bit for each bin that is not empty
    uint32_t untouched_ = kOwnSegments;
    Segment* returned_ = nullptr; // own segments that were in use before
    uint32_t pagesInUse_ = 0;
};

constinit PagePool g_pool;

} // namespace

void* AllocatePoolPage() noexcept { return AllocationAllowed() ? g_pool.Allocate() : nullptr; }

void FreePoolPage(void* page) noexcept { g_pool.Free(page); }

uint32_t PoolPagesInUse() noexcept { return g_pool.PagesInUse(); }

} // namespace OXA
