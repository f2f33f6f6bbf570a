// The bits of stored shaders, packed from the highest bit of each byte down. A writer and a reader have the
// same calls: each takes a value and returns the one in the stream, so that a format is described once for
// both.
//
//     depth = stream.Below(depth, kMostDepth);
//
// Whatever goes wrong, the rest does nothing, and the end tells.
#pragma once

#include "support/status.h"

#include "stored_shaders.h"

#include <algorithm>
#include <bit>
#include <span>
#include <type_traits>

namespace OXA {

class CBitStreamWriter
{
public:
    static constexpr bool kReads = false;
    explicit CBitStreamWriter(Serialization::XRLdataSink& sink) : sink_(sink) {}

    uint32_t Bits(uint32_t value, uint32_t count);
    bool IsGood() const { return isGood_; }
    void Fail() { isGood_ = Ok(Refused()); }
    // Fills up the last byte.
    bool Finish();

private:
    Serialization::XRLdataSink& sink_;
    bool isGood_ = true;
    uint8_t pending_ = 0;
    uint32_t free_ = 8; // bits of the pending byte
};

class CBitStreamReader
{
public:
    static constexpr bool kReads = true;
    explicit CBitStreamReader(std::span<const uint8_t> bytes) : bytes_(bytes), isGood_(!bytes.empty()) {}

    uint32_t Bits(uint32_t value, uint32_t count);
    bool IsGood() const { return isGood_; }
    void Fail() { isGood_ = Ok(Refused()); }
    bool Finish() const { return isGood_; }

    uint32_t Consumed() const { return static_cast<uint32_t>((position_ + 7) / 8); } // bytes

private:
    std::span<const uint8_t> bytes_;
    bool isGood_;
    uint64_t position_ = 0; // in bits
};

// Fields of all sorts. Those that take a reference leave it alone when they write.
template <class Stream>
class CBitFields
{
public:
    static constexpr bool kReads = Stream::kReads;
    explicit CBitFields(Stream& stream) : stream(stream) {}

    Stream& stream;

    bool IsGood() const { return stream.IsGood(); }
    void Fail() { stream.Fail(); }

    // Any number. Small ones are short: their length comes first, and in front of it that of the length.
    uint32_t Number(uint32_t value);
    uint32_t Below(uint32_t value, uint32_t count)
    {
        const uint32_t coded = stream.Bits(value, std::max<uint32_t>(std::bit_width(count - 1), 1));
        if (coded < count && (kReads || value < count))
            return coded;
        Fail();
        return 0;
    }
    bool Flag(bool value) { return stream.Bits(value, 1) != 0; }

    template <class T>
    void CodeNumber(T& field)
    {
        Keep(field, Number(static_cast<uint32_t>(field)));
    }
    template <class T>
    void CodeBelow(T& field, uint32_t count)
    {
        Keep(field, Below(static_cast<uint32_t>(field), count));
    }
    // Only so many bits of it.
    template <class T>
    void CodeBits(T& field, uint32_t count)
    {
        const uint32_t mask = (1u << count) - 1;
        Keep(field, stream.Bits(static_cast<uint32_t>(field) & mask, count));
    }

    void CodeFlag(bool& field) { CodeBelow(field, 2); }

    template <class T>
    static void Keep(T& field, uint32_t coded)
    {
        if constexpr (kReads)
            field = static_cast<T>(coded);
    }
};

template <class Stream>
uint32_t CBitFields<Stream>::Number(uint32_t value)
{
    uint64_t number = uint64_t{value} + 1;
    uint32_t length = std::bit_width(number) - 1; // without the highest bit, which is always set
    if (stream.Bits(length == 0, 1) != 0)
        return 0;
    uint32_t lengthBits = kReads ? 0 : std::bit_width(length) - 1;
    constexpr uint32_t kMostLengthBits = 5;
    if constexpr (kReads) {
        while (IsGood() && lengthBits <= kMostLengthBits && stream.Bits(0, 1) == 0)
            ++lengthBits;
    } else {
        stream.Bits(1, lengthBits + 1);
    }
    if (lengthBits > kMostLengthBits)
        Fail();
    length = (1u << lengthBits) | stream.Bits(length & ((1u << lengthBits) - 1), lengthBits);
    if (length > 32 || !IsGood()) {
        Fail();
        return 0;
    }
    number = uint64_t{1} << length | stream.Bits(static_cast<uint32_t>(number), length);
    return static_cast<uint32_t>(number - 1);
}

} // namespace OXA
