// Operands whose encoding depends on something else: the execution size, the packing of elements,
// the form of a value.
#include "native/decoder.h"
#include "native/encoder.h"
#include "shared/kernel/number.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>

namespace OXA {
namespace {

using TestTools::Platform;
using enum RenderCoreFamily;
using File = RegisterFile;
using Type = NativeType;

class NativeOperands : public testing::Test
{
protected:
    NativeOperands() { Reset(8); }

    void Reset(uint32_t channels)
    {
        code->ResetToNop();
        code->SetOpcode(NativeOpcode::Add);
        code->SetExecSize(channels);
        decoder->Decode(code->Instruction());
    }
    RefPtr<CNativeEncoder> code = CreateAlign1Encoder(Platform(FamC));
    RefPtr<CNativeDecoder> decoder = CreateNativeDecoder(Platform(FamC));
};

TEST_F(NativeOperands, QuartersNeedASizeThatFitsThem)
{
    for (const auto& [channels, quarter, expected] :
         {std::array{8u, 3u, 3u}, std::array{1u, 2u, 2u}, std::array{2u, 2u, 0u}, std::array{32u, 1u, 0u},
          std::array{16u, 4u, 0u}}) {
        Reset(channels);
        code->SetQuarterControl(1);
        code->SetQuarterControl(quarter);
        EXPECT_EQ(decoder->GetQuarterControl(), expected) << channels << " channels";
    }
}

TEST_F(NativeOperands, ImmediatesTakeTheFormOfTheirType)
{
    struct Case
    {
        uint32_t value;
        Type type;
        PackedFormat format;
        bool toUnsigned;
        uint32_t stored;
        ImmediateType storedType;
    };
    const uint32_t one = std::bit_cast<uint32_t>(1.0f);
    for (const Case& c : {Case{0x12345678, Type::U32, {}, false, 0x12345678, ImmediateType::U32},
                          Case{0x1234, Type::U16, {}, false, 0x12341234, ImmediateType::U16},
                          Case{0x1234, Type::S32, {Packing::Word}, true, 0x12341234, ImmediateType::U16},
                          Case{one, Type::F32, {}, false, one, ImmediateType::F32},
                          Case{one, Type::F32, {Packing::Word}, false, 0x3c003c00, ImmediateType::F16},
                          // The codes of the 8-bit types stand for packed vectors.
                          Case{0xfe, Type::U32, {Packing::Byte}, false, 0x00fe00fe, ImmediateType::U16},
                          Case{0xfe, Type::S32, {Packing::Byte}, false, 0xfffefffe, ImmediateType::S16}}) {
        SCOPED_TRACE(testing::Message() << std::hex << c.value << ", type " << static_cast<int>(c.type));
        code->SetImmediateSource(1, c.value, c.type, c.format, c.toUnsigned);
        EXPECT_EQ(code->Instruction().word[3], c.stored);
        EXPECT_EQ(decoder->GetSrcRegFile(1), File::Immediate);
        EXPECT_EQ(decoder->GetImmediateType(1), c.storedType);
    }
}

TEST(NativePacking, HalfFloatsCutTheMantissa)
{
    for (const auto& [value, half] :
         {std::pair{0.0f, 0x0000}, std::pair{-0.0f, 0x8000}, std::pair{1.0f, 0x3c00},
          std::pair{-2.5f, 0xc100}, std::pair{65504.0f, 0x7bff}, std::pair{65536.0f, 0x7c00},
          std::pair{0x1p-14f, 0x0400}, std::pair{0x1p-24f, 0x0001}, std::pair{0x1.8p-15f, 0x0300},
          std::pair{0x1p-25f, 0x0000}, std::pair{1.0f + 0x1.8p-10f, 0x3c01}, std::pair{-HUGE_VALF, 0xfc00}})
        EXPECT_EQ(FloatBitsToHalf(std::bit_cast<uint32_t>(value)), half) << value;
}

// Floats beside each half, in the middle between two, and beside that.
TEST(NativePacking, NearestHalvesAreThoseOfInstructions)
{
    const auto floatOf = [](uint32_t half) {
        return static_cast<float>(TestTools::FromBits(half, TestTools::Type::F16).real);
    };
    const auto expectNearest = [](uint32_t bits) {
        const float value = std::bit_cast<float>(bits);
        EXPECT_EQ(NearestHalf(bits),
                  TestTools::RoundToBits(value, TestTools::Type::F16, TestTools::Rounding::Even))
            << value;
    };
    for (uint32_t half = 1; half < 0x7c00; ++half) {
        const float value = floatOf(half), next = half == 0x7bff ? 0x1p16f : floatOf(half + 1);
        for (const float between : {value, (value + next) / 2})
            for (const uint32_t step : {~0u, 0u, 1u})
                expectNearest(std::bit_cast<uint32_t>(between) + step);
    }
    for (const float value :
         {0.0f, 0x1p-140f, 0x1p-26f, 0x1p-25f, 0x1.000002p-25f, 0x1p16f, 1e30f, HUGE_VALF})
        for (const float number : {value, -value})
            expectNearest(std::bit_cast<uint32_t>(number));
    for (const uint32_t noNumber : {0x7F800001u, 0x7FC00000u, 0xFF801FFFu, 0xFFFFFFFFu})
        EXPECT_GT(NearestHalf(noNumber) & 0x7FFF, 0x7C00) << noNumber;
}

TEST(NativePacking, RestrictedFloatsTakeExactValuesOnly)
{
    for (const auto& [value, expected] :
         {std::pair{1.0f, 0x30}, std::pair{-2.0f, 0xc0}, std::pair{0.25f, 0x10}, std::pair{0.1328125f, 0x01},
          std::pair{0.0f, 0x00}, std::pair{-0.0f, 0x80}, std::pair{31.0f, 0x7f}}) {
        uint8_t encoded;
        ASSERT_TRUE(EncodeVectorFloat8(value, encoded)) << value;
        EXPECT_EQ(encoded, expected) << value;
    }
    for (float value : {0.125f, 32.0f, 1.01f, HUGE_VALF, std::bit_cast<float>(0x7fc00000), 0x1p-140f}) {
        uint8_t encoded;
        EXPECT_FALSE(EncodeVectorFloat8(value, encoded)) << value;
    }
    uint32_t packed = 0;
    EXPECT_TRUE(PackVectorFloat4({1.0f, 0.0f, -2.0f, 0.25f}, packed));
    EXPECT_EQ(packed, 0x10c00030u);
    EXPECT_FALSE(PackVectorFloat4({1.0f, 0.0f, 0.3f, 0.25f}, packed));
}

} // namespace
} // namespace OXA
