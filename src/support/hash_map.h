// Maps from numbers or pointers. Entries come from the pools of the thread: a map stays on one
// thread.
#pragma once

#include "support/status.h"
#include "support/thread_pool.h"

#include <cstdint>
#include <new>
#include <type_traits>
#include <utility>

namespace OXA {

struct SHashLink
{
    SHashLink* next;
    uint64_t key;
};

// What maps of all types share: chains of entries, those of one key from new to old.
class HashMapBase
{
public:
    HashMapBase() = default;
    HashMapBase(HashMapBase&& other) noexcept
        : buckets_(std::exchange(other.buckets_, nullptr)),
          bucketCount_(std::exchange(other.bucketCount_, 0)), size_(std::exchange(other.size_, 0))
    {
    }
    HashMapBase& operator=(const HashMapBase&) = delete;

    uint32_t Size() const { return size_; }
    bool Empty() const { return size_ == 0; }

protected:
    ~HashMapBase();

    bool MakeRoom();
    void Insert(SHashLink* entry);
    SHashLink* Find(uint64_t key) const;
    // Take entries out of the map; null when there is none.
    SHashLink* Take(uint64_t key);
    SHashLink* TakeAll();

    SHashLink* First() const { return bucketCount_ ? FirstFrom(0) : nullptr; }
    SHashLink* Next(const SHashLink* entry) const;

private:
    SHashLink* FirstFrom(uint32_t bucket) const;

    SHashLink** buckets_ = nullptr;
    uint32_t bucketCount_ = 0;
    uint32_t size_ = 0;
};

// A key may be inserted again: its newest entry hides the older ones until it is removed.
template <class Key, class Value>
class HashMap : public HashMapBase
{
    struct Entry : SHashLink
    {
        Entry(uint64_t key, Value&& value) : SHashLink{nullptr, key}, value(std::move(value)) {}
        Value value;
    };
    static_assert(sizeof(Entry) <= kLargestThreadBlock && alignof(Entry) <= 8);

public:
    // Gives the entries as {key, value}, in an order that depends on the keys alone.
    class Iterator
    {
    public:
        struct Item
        {
            Key key;
            Value& value;
        };
        Item operator*() const { return {FromNumber(entry_->key), static_cast<Entry*>(entry_)->value}; }
        Iterator& operator++()
        {
            entry_ = map_->Next(entry_);
            return *this;
        }
        friend bool operator==(Iterator, Iterator) = default;

    private:
        friend HashMap;
        Iterator(const HashMap* map, SHashLink* entry) : map_(map), entry_(entry) {}
        const HashMap* map_;
        SHashLink* entry_;
    };

    HashMap() = default;
    HashMap(HashMap&&) noexcept = default;
    ~HashMap() { Clear(); }

    Iterator begin() const { return {this, First()}; }
    Iterator end() const { return {this, nullptr}; }

    ErrorCode Insert(Key key, Value value)
    {
        void* block = MakeRoom() ? AllocateThreadBlock(sizeof(Entry)) : nullptr;
        if (!block)
            return ErrorCode::OutOfMemory;
        HashMapBase::Insert(new (block) Entry(ToNumber(key), std::move(value)));
        return ErrorCode::Success;
    }

    // Null when the key is absent.
    Value* Find(Key key) const
    {
        SHashLink* entry = HashMapBase::Find(ToNumber(key));
        return entry ? &static_cast<Entry*>(entry)->value : nullptr;
    }

    // The value, or an empty one when the key is absent.
    Value Get(Key key) const
    {
        const Value* value = Find(key);
        return value ? *value : Value{};
    }

    // Removes the newest entry of the key; false when there is none.
    bool Remove(Key key)
    {
        SHashLink* entry = Take(ToNumber(key));
        if (entry)
            Destroy(entry);
        return entry != nullptr;
    }

    void Clear()
    {
        for (SHashLink* entry = TakeAll(); entry;)
            Destroy(std::exchange(entry, entry->next));
    }

private:
    static void Destroy(SHashLink* entry)
    {
        static_cast<Entry*>(entry)->~Entry();
        FreeThreadBlock(entry);
    }
    static uint64_t ToNumber(Key key)
    {
        if constexpr (std::is_pointer_v<Key>)
            return reinterpret_cast<uintptr_t>(key);
        else
            return static_cast<uint64_t>(key);
    }
    static Key FromNumber(uint64_t number)
    {
        if constexpr (std::is_pointer_v<Key>)
            return reinterpret_cast<Key>(static_cast<uintptr_t>(number));
        else
            return static_cast<Key>(number);
    }
};

} // namespace OXA
