// Growable arrays.
#pragma once

#include "support/heap.h"
#include "support/status.h"

#include <cassert>
#include <cstdint>
#include <memory>
#include <new>
#include <utility>

namespace OXA {

// The capacity for `size` entries: at least doubled, and in steps of 32 beyond that.
uint32_t GrownCapacity(uint32_t capacity, uint32_t size);

// Entries that were never written are zero (a new T{}). A failed growth changes nothing.
template <class T>
class Array
{
public:
    Array() = default;
    Array(const Array&) = delete;
    // The members start out empty, so the swap leaves the other array empty and usable.
    Array(Array&& other) noexcept { Swap(other); }
    Array& operator=(const Array&) = delete;
    // The temporary takes the new entries, then swaps them for the old ones and frees those at the
    // end of the statement. Assigning an array to itself keeps its entries.
    Array& operator=(Array&& other) noexcept
    {
        Array(std::move(other)).Swap(*this);
        return *this;
    }
    ~Array()
    {
        Clear();
        FreeBytes(entries_);
    }

    uint32_t Size() const { return size_; }
    bool Empty() const { return size_ == 0; }
    // A const array still gives out writable entries; only its size and storage are fixed. Null
    // until something was reserved.
    T* Data() const { return entries_; }
    T* begin() const { return entries_; }
    T* end() const { return entries_ + size_; }

    T& operator[](uint32_t index) const
    {
        assert(index < size_);
        return entries_[index];
    }
    // For an index that may lie past the end: a T{} is there.
    T Get(uint32_t index) const { return index < size_ ? entries_[index] : T{}; }
    T& Back() const { return (*this)[size_ - 1]; }

    ErrorCode Reserve(uint32_t capacity);
    // Shrinking destroys entries from the end but keeps the storage.
    ErrorCode Resize(uint32_t size)
    {
        if (size > capacity_ && !Ok(Reserve(size)))
            return ErrorCode::OutOfMemory;
        while (size_ > size)
            entries_[--size_].~T();
        // After shrinking, this range is empty. When growing, it makes each new entry a T{}, which
        // is zero for plain types.
        std::uninitialized_value_construct(entries_ + size_, entries_ + size);
        size_ = size;
        return ErrorCode::Success;
    }
    // Grows the array up to the index where needed.
    ErrorCode SetAt(uint32_t index, T value)
    {
        // The largest index is refused, because adding 1 would wrap to 0 and Resize would then
        // empty the array.
        if (index >= size_ && (index == UINT32_MAX || !Ok(Resize(index + 1))))
            return ErrorCode::OutOfMemory;
        entries_[index] = std::move(value);
        return ErrorCode::Success;
    }
    // The value is a copy of its own, so an entry of this same array can be pushed even though
    // Reserve frees the old storage.
    ErrorCode PushBack(T value)
    {
        if (size_ == capacity_ && !Ok(Reserve(size_ + 1)))
            return ErrorCode::OutOfMemory;
        new (&entries_[size_++]) T(std::move(value));
        return ErrorCode::Success;
    }
    // The array must not be empty: the index of the last entry would wrap around.
    T PopBack()
    {
        T last = std::move(Back());
        entries_[--size_].~T();
        return last;
    }
    bool Contains(const T& value) const
    {
        for (const T& entry : *this)
            if (entry == value)
                return true;
        return false;
    }
    // Keeps the storage for the next entries.
    void Clear()
    {
        while (size_ > 0)
            entries_[--size_].~T();
    }

    void Swap(Array& other) noexcept
    {
        std::swap(entries_, other.entries_);
        std::swap(size_, other.size_);
        std::swap(capacity_, other.capacity_);
    }

private:
    T* entries_ = nullptr;
    uint32_t size_ = 0;
    uint32_t capacity_ = 0;
};

template <class T>
ErrorCode Array<T>::Reserve(uint32_t capacity)
{
    if (capacity <= capacity_)
        return ErrorCode::Success;
    const uint32_t newCapacity = GrownCapacity(capacity_, capacity);
    // Comes before any change to the members, so that a failure can simply return.
    auto* newEntries = static_cast<T*>(AllocateBytes(newCapacity * sizeof(T)));
    if (!newEntries)
        return ErrorCode::OutOfMemory;
    std::uninitialized_move(begin(), end(), newEntries);
    // Entries that were moved from are still objects and need their destructors before the raw
    // storage is freed.
    std::destroy(begin(), end());
    FreeBytes(entries_);
    entries_ = newEntries;
    capacity_ = newCapacity;
    return ErrorCode::Success;
}

} // namespace OXA
