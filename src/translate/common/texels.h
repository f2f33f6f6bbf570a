// Texels of typed surfaces, from the bits that a message reads to the values of the format, for both paths.
#pragma once

#include "shader/surface_formats.h"
#include "translate/ir_building.h"

#include <algorithm>
#include <iterator>

namespace OXA {

// Two values of 32 bits out of four halves.
template <class Operation>
void JoinTexelHalves(Operation& op, uint32_t halves, uint32_t into, uint32_t firstComponent)
{
    // The halves x and y become the first value, z and w the second: 0x5678 and 0x1234 give
    // 0x12345678. The shift is done in place, so y and w of the halves are spent afterwards. The
    // low half is not masked, so its upper 16 bits have to be 0 already.
    for (uint32_t i = 0; i < 2; ++i) {
        const IRTarget value(into, static_cast<uint8_t>(1 << (firstComponent + i)));
        const IRValue low = IRValue(halves).Channel(2 * i), high = IRValue(halves).Channel(2 * i + 1);
        op.Op(IROpcode::Vec4ShiftLeft)
            .Dst({halves, static_cast<uint8_t>(1 << (2 * i + 1))})
            .Src(high)
            .Src(IRValue::Immediate(16u));
        op.Op(IROpcode::Vec4Or).Dst(value).Src(high).Src(low);
    }
}

// Fields of a dword to a component each. Those of floats go where a float of 16 bits has them.
template <class Operation>
void SpreadTexelFields(Operation& op, const SurfaceFormat& format, uint32_t texel)
{
    struct Field
    {
        int8_t shift; // to the right
        uint16_t mask;
    };
    // A float of 16 bits has its exponent in bits 10 to 14. The first field, bits 0 to 10, goes
    // left by 4 and the second, bits 11 to 21, right by 7, so both end in bits 4 to 14. The third
    // has 10 bits, 22 to 31, and ends in bits 5 to 14.
    constexpr Field kFloats[] = {{-4, 0x7FF0}, {7, 0x7FF0}, {17, 0x7FE0}};
    constexpr Field kIntegers[] = {{0, 0x3FF}, {10, 0x3FF}, {20, 0x3FF}, {30, 3}};

    // Goes from the last component down, because the texel is spread in place and the lower
    // components still hold the packed bits. With four fields of 16 bits, w and z are taken from y
    // before y is overwritten with the upper half of x.
    for (uint32_t c = format.components; c-- > 0;) {
        const IRTarget component(texel, static_cast<uint8_t>(1 << c));
        if (format.fields == TexelFields::Packed) {
            const uint32_t bit = c * format.bits; // conversions look at the lowest bits alone
            if (bit != 0)
                op.Op(IROpcode::Vec4ShiftRight)
                    .Dst(component)
                    .Src(IRValue(texel).Channel(bit / 32))
                    .Src(IRValue::Immediate(bit % 32));
            continue;
        }
        const Field& field = format.value == TexelValue::Float ? kFloats[c] : kIntegers[c];
        op.Op(field.shift < 0 ? IROpcode::Vec4ShiftLeft : IROpcode::Vec4ShiftRight)
            .Dst(component)
            .Src(IRValue(texel).Channel(0))
            .Src(IRValue::Immediate(static_cast<uint32_t>(std::abs(field.shift))));
        // The shift leaves the neighbouring fields in the register, and the mask removes them.
        op.Op(IROpcode::Vec4And).Dst(component).Src(texel).Src(IRValue::Immediate(uint32_t{field.mask}));
    }
}

// In place. Components that the format lacks are 0, and the last one 1.
template <class Operation>
void ConvertTexel(Operation& op, const SurfaceFormat& format, uint32_t texel)
{
    using enum IROpcode;
    struct Conversion
    {
        TexelValue value;
        uint8_t bits;
        IROpcode opcode;
    };
    // Floats of 11 bits can share the conversion of 16 bits because SpreadTexelFields has put
    // their fields in place. Fields of 10 bits are masked already, so they convert as whole
    // integers.
    constexpr Conversion kConversions[] = {
        {TexelValue::Float, 16, Vec4F16ToF32},          {TexelValue::Float, 11, Vec4F16ToF32},
        {TexelValue::SignedInteger, 16, Vec4S16ToS32},  {TexelValue::SignedInteger, 8, Vec4S8ToS32},
        {TexelValue::Normalized, 16, Vec4U16ToF32},     {TexelValue::Normalized, 10, Vec4U32ToF32},
        {TexelValue::Normalized, 8, Vec4U8ToF32},       {TexelValue::SignedNormalized, 16, Vec4S16ToF32},
        {TexelValue::SignedNormalized, 8, Vec4S8ToF32},
    };
    if (format.value == TexelValue::AsRead)
        return;
    if (format.fields == TexelFields::Packed || format.fields == TexelFields::Word)
        SpreadTexelFields(op, format, texel);
    const auto stored = static_cast<uint8_t>((1 << format.components) - 1);
    const Conversion* conversion = std::ranges::find_if(kConversions, [&](const Conversion& row) {
        return row.value == format.value && row.bits == format.bits;
    });
    if (conversion != std::end(kConversions))
        op.Op(conversion->opcode).Dst({texel, stored}).Src(texel);

    const bool isSigned = format.value == TexelValue::SignedNormalized;
    if (isSigned || format.value == TexelValue::Normalized) {
        const auto scale = [&](uint32_t components, uint32_t bits) {
            // The largest number that the bits can hold, less one bit for a sign: 8 bits give 255,
            // or 127 with a sign.
            const auto most = static_cast<float>((1u << (bits - isSigned)) - 1);
            op.Op(Vec4Multiply)
                .Dst({texel, static_cast<uint8_t>(components)})
                .Src(texel)
                .Src(IRValue::Immediate(1.0f / most));
        };
        // The first three components of a word are divided by 1023, but the last one has two bits
        // and is divided by 3.
        const bool hasNarrowAlpha = format.fields == TexelFields::Word;
        scale(hasNarrowAlpha ? 7u : stored, format.bits);
        if (hasNarrowAlpha)
            scale(8, 2);
    }
    // With 8 bits, -128 / 127 is about -1.008, which this raises to -1.
    if (isSigned) // there is one number more below 0
        op.Op(Vec4Maximum).Dst({texel, stored}).Src(texel).Src(IRValue::Immediate(-1.0f));

    const bool isInteger = format.value == TexelValue::Integer || format.value == TexelValue::SignedInteger;
    // The move below is one of integers, so 1.0 is given by its bits. A format of two components
    // gets z = 0 and w = 1, and one of four gets nothing.
    const uint32_t one = isInteger ? 1 : std::bit_cast<uint32_t>(1.0f);
    for (uint32_t c = format.components; c < kChannelCount; ++c)
        op.Op(Vec4Move)
            .Dst({texel, static_cast<uint8_t>(1 << c), IRDataType::U32})
            .Src(IRValue::Immediate(c == 3 ? one : 0));
}

} // namespace OXA
