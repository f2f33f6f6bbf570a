/*
 * Links and unlinks the entries of a chained hash map, whose bucket is the key modulo the bucket
 * count. The bucket array belongs to this base, while the typed map creates and destroys the
 * entries. MakeRoom has to succeed before Insert, which relies on there being buckets. Insert puts
 * an entry at the front of its chain, so Find and Take meet the newest of a key first.
 */
#include "support/hash_map.h"

#include "support/heap.h"

namespace OXA {

namespace {

constexpr uint32_t kFirstBucketCount = 53;
constexpr uint32_t kCrowded = 4; // entries a bucket

} // namespace

HashMapBase::~HashMapBase() { FreeBytes(buckets_); }

// Only the first buckets are needed: later a map that can't grow gets slower, but still works.
bool HashMapBase::MakeRoom()
{
    // The first 53 buckets take 212 entries, and the insertion after that asks for 107 buckets.
    // Without buckets the test is 0 < 0, so the first call allocates.
    if (size_ < bucketCount_ * kCrowded)
        return true;
    // Odd, so that the even addresses of objects spread over all buckets.
    const uint32_t newCount = bucketCount_ ? 2 * bucketCount_ + 1 : kFirstBucketCount;
    auto** newBuckets = static_cast<SHashLink**>(AllocateZeroedBytes(newCount * sizeof(SHashLink*)));
    if (!newBuckets)
        return buckets_ != nullptr;

    for (uint32_t bucket = 0; bucket < bucketCount_; ++bucket) {
        // Turned round first, because moving to the front of the new chains turns round again.
        SHashLink* reversed = nullptr;
        while (SHashLink* entry = buckets_[bucket]) {
            buckets_[bucket] = entry->next;
            entry->next = reversed;
            reversed = entry;
        }
        while (SHashLink* entry = reversed) {
            reversed = entry->next;
            SHashLink*& chain = newBuckets[entry->key % newCount];
            entry->next = chain;
            chain = entry;
        }
    }
    FreeBytes(buckets_);
    buckets_ = newBuckets;
    bucketCount_ = newCount;
    return true;
}

void HashMapBase::Insert(SHashLink* entry)
{
    SHashLink*& chain = buckets_[entry->key % bucketCount_];
    entry->next = chain;
    chain = entry;
    ++size_;
}

SHashLink* HashMapBase::Find(uint64_t key) const
{
    // An empty map may have no buckets yet, and the modulo below would divide by zero.
    if (size_ == 0)
        return nullptr;
    SHashLink* entry = buckets_[key % bucketCount_];
    while (entry && entry->key != key)
        entry = entry->next;
    return entry;
}

SHashLink* HashMapBase::Take(uint64_t key)
{
    if (size_ == 0)
        return nullptr;
    // Walks the links instead of the entries, so that one write unhooks the head of a chain as
    // well as a later entry.
    SHashLink** link = &buckets_[key % bucketCount_];
    while (*link && (*link)->key != key)
        link = &(*link)->next;
    SHashLink* entry = *link;
    if (entry) {
        *link = entry->next;
        --size_;
    }
    return entry;
}

SHashLink* HashMapBase::TakeAll()
{
    SHashLink* all = nullptr;
    for (uint32_t bucket = 0; bucket < bucketCount_; ++bucket) {
        while (SHashLink* entry = buckets_[bucket]) {
            buckets_[bucket] = entry->next;
            entry->next = all;
            all = entry;
        }
    }
    size_ = 0;
    return all;
}

SHashLink* HashMapBase::Next(const SHashLink* entry) const
{
    // The entry's own key leads back to its bucket, so an iterator needs no bucket number.
    return entry->next ? entry->next : FirstFrom(static_cast<uint32_t>(entry->key % bucketCount_) + 1);
}

SHashLink* HashMapBase::FirstFrom(uint32_t bucket) const
{
    while (bucket < bucketCount_ && !buckets_[bucket])
        ++bucket;
    return bucket < bucketCount_ ? buckets_[bucket] : nullptr;
}

} // namespace OXA
