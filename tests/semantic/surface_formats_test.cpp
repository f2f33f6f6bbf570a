// What typed surfaces mean in each format. Their texels begin as bits, as the client's application wrote
// them.
#include "semantic/numbered_objects.h"

#include <gtest/gtest.h>

#include <cmath>

namespace OXA::TestTools {
namespace {

enum class Value
{
    Float,
    Integer,
    Signed,
    Normalized,
    SignedNormalized,
};

struct Format
{
    uint32_t code;
    Value value;
    std::vector<uint32_t> bits; // of each component
    uint32_t field;             // bits that each component of a readable format has
};

const Format kFormats[] = {
    {9, Value::Float, {32, 32, 32, 32}, 16},
    {10, Value::Signed, {32, 32, 32, 32}, 16},
    {11, Value::Integer, {32, 32, 32, 32}, 16},
    {26, Value::Float, {32, 32}, 16},
    {27, Value::Signed, {32, 32}, 16},
    {28, Value::Integer, {32, 32}, 16},
    {48, Value::Float, {16, 16, 16, 16}, 16},
    {49, Value::Signed, {16, 16, 16, 16}, 16},
    {51, Value::Normalized, {16, 16, 16, 16}, 16},
    {52, Value::SignedNormalized, {16, 16, 16, 16}, 16},
    {64, Value::Float, {16, 16}, 16},
    {65, Value::Signed, {16, 16}, 16},
    {67, Value::Normalized, {16, 16}, 16},
    {68, Value::SignedNormalized, {16, 16}, 16},
    {71, Value::Float, {16}, 16},
    {72, Value::Signed, {16}, 16},
    {74, Value::Normalized, {16}, 16},
    {75, Value::SignedNormalized, {16}, 16},
    {78, Value::Float, {11, 11, 10}, 32},
    {79, Value::Normalized, {10, 10, 10, 2}, 32},
    {81, Value::Integer, {10, 10, 10, 2}, 32},
    {97, Value::Signed, {8, 8, 8, 8}, 8},
    {99, Value::Normalized, {8, 8, 8, 8}, 8},
    {101, Value::SignedNormalized, {8, 8, 8, 8}, 8},
    {117, Value::Signed, {8, 8}, 8},
    {119, Value::Normalized, {8, 8}, 8},
    {120, Value::SignedNormalized, {8, 8}, 8},
    {123, Value::Signed, {8}, 8},
    {125, Value::Normalized, {8}, 8},
    {126, Value::SignedNormalized, {8}, 8},
};

// Bits from the lowest one on.
using Texel = std::array<uint32_t, 4>;
uint32_t Take(const Texel& texel, uint32_t first, uint32_t count)
{
    const uint64_t dwords = texel[first / 32] | (first < 96 ? uint64_t{texel[first / 32 + 1]} << 32 : 0);
    return static_cast<uint32_t>(dwords >> first % 32 & ((uint64_t{1} << count) - 1));
}

float SmallFloat(uint32_t value, uint32_t bits) // ten and eleven bits have no sign
{
    const uint32_t mantissaBits = bits == 16 ? 10 : bits - 5;
    const int exponent = value >> mantissaBits & 31;
    const uint32_t mantissa = value & ((1u << mantissaBits) - 1);
    const double size = std::ldexp(mantissa + (exponent ? 1u << mantissaBits : 0),
                                   std::max(exponent, 1) - 15 - static_cast<int>(mantissaBits));
    return static_cast<float>(value >> 15 & 1 ? -size : size);
}

uint32_t Meaning(Value value, uint32_t field, uint32_t bits)
{
    const auto integer = static_cast<int32_t>(field << (32 - bits)) >> (32 - bits);
    switch (value) {
    case Value::Float:
        return bits == 32 ? field : std::bit_cast<uint32_t>(SmallFloat(field, bits));
    case Value::Integer:
        return field;
    case Value::Signed:
        return static_cast<uint32_t>(integer);
    case Value::Normalized:
        return std::bit_cast<uint32_t>(static_cast<float>(field) *
                                       (1.0f / static_cast<float>((1u << bits) - 1)));
    default:
        return std::bit_cast<uint32_t>(std::max(
            -1.0f, static_cast<float>(integer) * (1.0f / static_cast<float>((1u << (bits - 1)) - 1))));
    }
}

ObjectOutputs::value_type Expected(const Format& format, const Texel& texel)
{
    const bool isInteger = format.value == Value::Integer || format.value == Value::Signed;
    ObjectOutputs::value_type values = {0, 0, 0, isInteger ? 1 : std::bit_cast<uint32_t>(1.0f)};
    uint32_t first = 0;
    for (uint32_t c = 0; c < format.bits.size(); first += format.bits[c++])
        values[c] = Meaning(format.value, Take(texel, first, format.bits[c]), format.bits[c]);
    return values;
}

constexpr uint32_t kUAVs = 32, kWidth = 16;

// The texels as a message reads them.
Surface Bind(const Format& format, RenderCoreFamily family, const std::vector<Texel>& texels)
{
    const bool isNormalized = format.value == Value::Normalized || format.value == Value::SignedNormalized;
    std::vector<uint32_t> dwords;
    for (const Texel& texel : texels) {
        const auto values = Expected(format, texel);
        if (family < RenderCoreFamily::FamD && format.field < 32)
            for (uint32_t bit = 0; bit < (format.code < 12 ? 128 : 4 * format.field); bit += format.field)
                dwords.push_back(Take(texel, bit, format.field));
        else if (family == RenderCoreFamily::FamD && !isNormalized && format.field < 32)
            dwords.insert(dwords.end(), values.begin(), values.end()); // the hardware converts them
        else
            dwords.insert(dwords.end(), texel.begin(), texel.end());
    }
    Surface surface = Surface::Buffer(dwords);
    surface.extent = {static_cast<unsigned>(dwords.size() / 4)};
    return surface;
}

Texel MakeTexel(const Format& format, uint32_t number)
{
    Texel texel{};
    uint32_t first = 0;
    for (uint32_t bits : format.bits) {
        uint32_t field = number == 0   ? ~0u
                         : number == 1 ? 1u << (bits - 1)
                                       : (number * 0x9E3779B9u + bits * first) * 0x85EBCA6Bu;
        field = bits == 32 ? field : field >> 3 & ((1u << bits) - 1);
        if (format.value == Value::Float && bits < 32) // neither infinite nor no number
            field &= ~(1u << (bits == 16 ? 10 : bits - 5));
        for (uint32_t bit = 0; bit < bits; ++bit)
            texel[(first + bit) / 32] |= (field >> bit & 1) << (first + bit) % 32;
        first += bits;
    }
    return texel;
}

void CheckFormat(const Format& format, RenderCoreFamily family, uint32_t channels)
{
    std::vector<Texel> texels;
    for (uint32_t i = 0; i < kWidth; ++i)
        texels.push_back(MakeTexel(format, i));

    NumberedObjects compile(family, channels);
    compile->shader->bindings.layout.firstUAV = kUAVs;
    compile->shader->bindings.layout.lastUAV = kUAVs + 7;
    compile.Program().DeclareUAV(0, {.type = SHADER_RESOURCE_TYPE::Buffer,
                                     .returnType = SHADER_RESOURCE_RETURN_TYPE::Float,
                                     .format = static_cast<SURFACE_FORMAT>(format.code)});
    compile->shader->DeclareOutput(1, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW, 1);
    compile.Write("LoadUavTyped o0 = r0, u0\nLoadUavTyped o1.yz = r0, u0.wxyz");
    ASSERT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
    const auto& substitutes = compile->shader->uavSubstitutes;
    const uint32_t binding = substitutes.Size() != 0 && substitutes[0].isValid ? substitutes[0].binding : 0;
    compile->surfaces[kUAVs + binding] = Bind(format, family, texels);
    const std::vector<ObjectOutputs> objects = compile.RunObjects(kWidth);
    for (uint32_t i = 0; i < kWidth; ++i) {
        const auto expected = Expected(format, texels[i]);
        EXPECT_EQ(objects[i][0], expected) << "texel " << i;
        EXPECT_EQ(objects[i][1][1], expected[0]) << "texel " << i;
        EXPECT_EQ(objects[i][1][2], expected[1]) << "texel " << i;
    }
}

TEST(SurfaceFormats, GiveTheirValues)
{
    for (const Format& format : kFormats)
        for (RenderCoreFamily family :
             {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
            for (uint32_t channels : {NumberedObjects::kVertices, kWidth}) {
                if (channels != kWidth && family == RenderCoreFamily::FamA) // whose vertices write nothing
                    continue;
                SCOPED_TRACE(testing::Message() << "format " << format.code << ", family " << int(family)
                                                << ", channels " << channels);
                CheckFormat(format, family, channels);
                if (HasFailure())
                    return;
            }
}

} // namespace
} // namespace OXA::TestTools
