// Growable arrays that mostly stay short: the first entries lie in the array itself.
#pragma once

#include "support/arrays.h"

#include <type_traits>

namespace OXA {

// For entries that are plain values. A failed growth changes nothing.
template <class T, uint32_t kInside>
class ShortArray
{
public:
    // Growth copies entries and frees the old storage without running destructors, which only
    // suits entries of this kind.
    static_assert(std::is_trivially_copyable_v<T>);

    ShortArray() = default;
    ShortArray(const ShortArray&) = delete;
    // Takes over the whole union, be it entries or the pointer. The other array falls back to
    // kInside, so its destructor frees nothing and the storage keeps a single owner.
    ShortArray(ShortArray&& other) noexcept
        : entries_(other.entries_), size_(std::exchange(other.size_, 0)),
          capacity_(std::exchange(other.capacity_, kInside))
    {
    }
    ShortArray& operator=(const ShortArray&) = delete;
    ~ShortArray()
    {
        if (capacity_ > kInside)
            FreeBytes(entries_.outside);
    }

    uint32_t Size() const { return size_; }
    bool Empty() const { return size_ == 0; }
    T* begin() { return capacity_ > kInside ? entries_.outside : entries_.inside; }
    T* end() { return begin() + size_; }
    const T* begin() const { return capacity_ > kInside ? entries_.outside : entries_.inside; }
    const T* end() const { return begin() + size_; }

    T& operator[](uint32_t index)
    {
        assert(index < size_);
        return begin()[index];
    }
    const T& operator[](uint32_t index) const
    {
        assert(index < size_);
        return begin()[index];
    }
    // Needs an entry: on an empty array, size_ - 1 wraps to UINT32_MAX and trips the assert.
    const T& Back() const { return (*this)[size_ - 1]; }

    ErrorCode Reserve(uint32_t capacity);
    // The value comes as a copy, so an entry of this same array can be pushed although Reserve may
    // free the storage it lay in.
    ErrorCode PushBack(T value)
    {
        if (size_ == capacity_ && !Ok(Reserve(size_ + 1)))
            return ErrorCode::OutOfMemory;
        begin()[size_++] = value;
        return ErrorCode::Success;
    }
    void PopBack()
    {
        assert(size_ > 0);
        --size_;
    }
    void Clear() { size_ = 0; } // keeps the storage

private:
    // capacity_ tells which of the two is in use: `outside` only while it is greater than kInside.
    union {
        T inside[kInside];
        T* outside;
    } entries_ = {};
    uint32_t size_ = 0;
    uint32_t capacity_ = kInside;
};

template <class T, uint32_t kInside>
ErrorCode ShortArray<T, kInside>::Reserve(uint32_t capacity)
{
    if (capacity <= capacity_)
        return ErrorCode::Success;
    const uint32_t newCapacity = GrownCapacity(capacity_, capacity);
    auto* const entries = static_cast<T*>(AllocateBytes(newCapacity * sizeof(T)));
    if (!entries)
        return ErrorCode::OutOfMemory;
    // Has to come before `outside` is set: the pointer shares its bytes with the inside entries
    // and would overwrite the first of them.
    std::uninitialized_copy(begin(), end(), entries);
    if (capacity_ > kInside)
        FreeBytes(entries_.outside);
    entries_.outside = entries;
    capacity_ = newCapacity;
    return ErrorCode::Success;
}

} // namespace OXA
