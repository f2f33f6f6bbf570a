// How the elements of a general register lie when they are narrower than the 32 bits that each
// channel owns, and what that means for types and strides.
#pragma once

#include "native/opcodes.h"

namespace OXA {

enum class Packing : uint8_t
{
    Dword = 0, // full 32-bit elements
    Word = 1,
    Byte = 2,
    ByteAlternate = 3,
};

struct PackedFormat
{
    Packing packing = Packing::Dword;
    bool halfStride = false; // elements lie twice as dense as one in each dword
    bool unitStride = false; // with halfStride: no gaps at all
};

// By NativeType. Stands outside of the function, which would set it up for every operand.
inline constexpr uint8_t kElementBytes[] = {4, 4, 2, 2, 1, 1, 4, 4, 4, 4, 2};

// Bytes of some elements in sub-register arithmetic. 64-bit types count in 32-bit halves.
constexpr uint32_t GetDataTypeSize(NativeType type, uint32_t count)
{
    const auto code = static_cast<uint8_t>(type);
    return code < sizeof kElementBytes ? kElementBytes[code] * count : 0;
}

// The type of a packed element of a 32-bit type, and the stride between such elements.
struct NarrowType
{
    NativeType type;
    uint32_t ratio;
};

// Sources may say that narrow integers extend with zeros, whatever the type is.
constexpr NarrowType NarrowDataType(PackedFormat format, NativeType type, bool toUnsigned = false)
{
    NarrowType narrow{type, 1};
    if (format.packing == Packing::Word) {
        if (type == NativeType::U32)
            narrow = {NativeType::U16, 2};
        else if (type == NativeType::S32)
            narrow = {NativeType::S16, 2};
        else if (type == NativeType::F32)
            narrow = {NativeType::F16, 2};
    } else if (format.packing != Packing::Dword) {
        if (type == NativeType::U32)
            narrow = {NativeType::U8, 4};
        else if (type == NativeType::S32)
            narrow = {NativeType::S8, 4};
    }
    if (toUnsigned && narrow.type == NativeType::S16)
        narrow.type = NativeType::U16;
    else if (toUnsigned && narrow.type == NativeType::S8)
        narrow.type = NativeType::U8;
    // An element that could not be narrowed has no gap to lose.
    if (format.halfStride)
        narrow.ratio = format.unitStride ? 1 : (narrow.ratio + 1) / 2;
    return narrow;
}

// 16-bit float of a 32-bit float's bits; the mantissa is cut off, as in immediates.
uint16_t FloatBitsToHalf(uint32_t bits);
// The nearest one, as instructions write it: of two, the even one. There is only one that is no number.
uint16_t NearestHalf(uint32_t bits);

// Restricted 8-bit floats: one sign, three exponent and four mantissa bits. False when the value
// has no such form.
bool EncodeVectorFloat8(float value, uint8_t& encoded);
float DecodeVectorFloat8(uint8_t encoded);
bool PackVectorFloat4(const float (&values)[4], uint32_t& packed);

} // namespace OXA
