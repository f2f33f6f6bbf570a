// Stored forms: values one after the other, little-endian, without padding.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace OXA {

static_assert(std::endian::native == std::endian::little, "values are copied as they are");

// Writes up to the end of the buffer and goes on counting behind it: a writer without a buffer
// measures.
class ByteWriter
{
public:
    ByteWriter() = default;
    ByteWriter(void* buffer, size_t capacity)
        : buffer_(static_cast<uint8_t*>(buffer)), capacity_(buffer ? capacity : 0)
    {
    }

    template <class T>
    void Write(const T& value)
    {
        static_assert(std::is_trivially_copyable_v<T>);
        if (void* const place = Claim(sizeof(T)))
            std::memcpy(place, &value, sizeof(T));
    }

    // For whoever writes them on their own; null where there is no room for all.
    void* Claim(size_t bytes)
    {
        void* const place =
            needed_ <= capacity_ && bytes <= capacity_ - needed_ ? buffer_ + needed_ : nullptr;
        needed_ += bytes;
        return place;
    }

    size_t Needed() const { return needed_; }
    bool Fits() const { return needed_ <= capacity_; }

private:
    uint8_t* buffer_ = nullptr;
    size_t capacity_ = 0;
    size_t needed_ = 0;
};

// A value beyond the end keeps what it held, and so do all after it.
class ByteReader
{
public:
    ByteReader(const void* stream, size_t size)
        : at_(static_cast<const uint8_t*>(stream)), left_(stream ? size : 0)
    {
    }

    template <class T>
    void Read(T& value)
    {
        static_assert(std::is_trivially_copyable_v<T>);
        if (sizeof(T) > left_) {
            left_ = 0;
            whole_ = false;
            return;
        }
        if constexpr (std::is_same_v<T, bool>)
            value = *at_ != 0;
        else
            std::memcpy(&value, at_, sizeof(T));
        at_ += sizeof(T);
        left_ -= sizeof(T);
    }

    size_t Left() const { return left_; }
    const uint8_t* Rest() const { return at_; }
    // What somebody has read on their own.
    void Skip(size_t bytes)
    {
        at_ += bytes;
        left_ -= bytes;
    }
    // Whether everything asked for was there.
    bool IsWhole() const { return whole_; }

private:
    const uint8_t* at_;
    size_t left_;
    bool whole_ = true;
};

} // namespace OXA
