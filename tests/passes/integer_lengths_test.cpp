// Kernels that say more about integers than their results need, as compilers of OpenCL C write them.
// Everything in front of a rule is there, and must leave it what it looks for.
#include "frontend/kernel_client.h"

#include <array>

namespace OXA {
namespace {

using TestTools::KernelClient;
using TestTools::Surface;

using U = uint64_t;

constexpr uint32_t kItems = 16, kDwords = 4; // of each

struct Case
{
    const char* text;   // finds a number of 64 bits in r0.xy, and one of 32 bits in r0.z
    const char* result; // is in r1.x or r1.xy
    U (*meaning)(U a, U b);
    // Of the whole kernel for eight lanes, from FamA to FamD. Reading and writing take 9 of them. 0: only
    // later chips have such numbers.
    std::array<size_t, 4> instructions;
};

// clang-format off
constexpr Case kCases[] = {
    // Half of a long number
    {"UInt64ToInt r1.x = r0.xy",
     ".x", [](U a, U) { return a; }, {0, 0, 9, 9}},
    {"UInt64ToUInt16 r1.x = r0.xy\nUInt16ToUInt r1.x = r1.x",
     ".x", [](U a, U) { return a & 0xFFFF; }, {0, 0, 9, 9}},
    {"Int64ToInt8 r1.x = r0.xy\nInt8ToInt r1.x = r1.x",
     ".x", [](U a, U) { return U(static_cast<int8_t>(a)); }, {0, 0, 10, 10}},
    {"UIntToUInt64 r2.xy = r0.z\nAddUInt64 r2.xy = r0.xy, r2.xy\nUInt64ToUInt r1.x = r2.xy",
     ".x", [](U a, U b) { return a + b; }, {0, 0, 9, 9}},
    {"Int8ToInt64 r2.xy = r0.z\nAddInt64 r2.xy = r2.xy, r0.xy\nInt64ToInt r1.x = r2.xy",
     ".x", [](U a, U b) { return a + U(static_cast<int8_t>(b)); }, {0, 0, 10, 10}},
    {"ShiftRightLogical64 r2.xy = r0.xy, 40\nUInt64ToUInt r1.x = r2.xy",
     ".x", [](U a, U) { return a >> 40; }, {0, 0, 9, 9}},
    {"ShiftRightArithmetic64 r2.xy = r0.xy, 40\nInt64ToInt r1.x = r2.xy",
     ".x", [](U a, U) { return U(static_cast<int64_t>(a) >> 40); }, {0, 0, 9, 9}},
    // Long numbers by words
    {"AddInt64 r2.xy = r0.xy, r0.xy\nShiftLeft r3.x = r2.x, 5\nShiftLeft r3.y = r2.y, 5\n"
     "ShiftRightLogical r4.x = r2.x, 27\nOr r3.y = r3.y, r4.x\nAddInt64 r1.xy = r3.xy, r0.xy",
     ".xy", [](U a, U) { return 65 * a; }, {18, 18, 15, 15}},
    {"AddInt64 r2.xy = r0.xy, r0.xy\nShiftLeft r3.x = r2.x, 5\nShiftLeft r3.y = r2.y, 5\n"
     "ShiftRightLogical r4.x = r2.x, 27\nOr r3.y = r4.x, r3.y\nAddInt64 r1.xy = r3.xy, r0.xy",
     ".xy", [](U a, U) { return 65 * a; }, {18, 18, 15, 15}},
    {"ShiftRightArithmetic r2.y = r0.z, 31\nShiftLeft r3.x = r0.z, 5\nShiftLeft r3.y = r2.y, 5\n"
     "ShiftRightLogical r4.x = r0.z, 27\nOr r3.y = r3.y, r4.x\nAddInt64 r1.xy = r3.xy, r0.xy",
     ".xy", [](U a, U b) { return a + 32 * U(static_cast<int32_t>(b)); }, {16, 16, 15, 17}},
    {"AddInt64 r2.xy = r0.xy, r0.xy\nMultiplyUInt r3.y, r3.x = r2.x, 8\nMultiplyInt null, r4.x = r2.y, 8\n"
     "AddInt r3.y = r3.y, r4.x\nAddInt64 r1.xy = r3.xy, r0.xy",
     ".xy", [](U a, U) { return 17 * a; }, {20, 20, 15, 15}},
    {"AddInt64 r2.xy = r0.xy, r0.xy\nMultiplyUInt r3.y, r3.x = 10, r2.x\nMultiplyUInt null, r4.x = 10, r2.y\n"
     "AddUInt r3.y = r4.x, r3.y\nAddInt64 r1.xy = r3.xy, r0.xy",
     ".xy", [](U a, U) { return 21 * a; }, {20, 20, 17, 17}},
    // Masks of what is small enough
    {"And r1.x = r0.x, 255\nAnd r1.x = r1.x, 255\nUInt8ToUInt r1.x = r1.x",
     ".x", [](U a, U) { return a & 0xFF; }, {10, 9, 9, 9}},
    {"And r1.x = 65535, r0.x\nAnd r1.x = 65535, r1.x\nUInt16ToUInt r1.x = r1.x",
     ".x", [](U a, U) { return a & 0xFFFF; }, {11, 9, 9, 9}},
    // Counts that shifts mask themselves
    {"And r2.x = r0.z, 63\nShiftRightLogical64 r1.xy = r0.xy, r2.x",
     ".xy", [](U a, U b) { return a >> b % 64; }, {0, 0, 15, 15}},
    {"And r2.x = 63, r0.z\nShiftLeft64 r1.xy = r0.xy, r2.x",
     ".xy", [](U a, U b) { return a << b % 64; }, {0, 0, 15, 15}},
    // but not where they also move the masked number. The mask is known late here.
    {"Move r2.x = 60\nOr r2.x = r2.x, 3\nAnd r2.x = r0.z, r2.x\nUIntToUInt64 r3.xy = r2.x\n"
     "ShiftLeft64 r1.xy = r3.xy, r3.xy",
     ".xy", [](U, U b) { return b % 64 << b % 64; }, {0, 0, 13, 15}},
    // Fields that are inserted and shifted back
    {"BitFieldInsert r1.x = 8, 24, r0.x, 0\nShiftRightLogical r1.x = r1.x, 24",
     ".x", [](U a, U) { return a & 0xFF; }, {9, 9, 9, 9}},
    {"BitFieldInsert r1.x = 30, 2, r0.x, 0\nShiftRightLogical r1.x = r1.x, 2",
     ".x", [](U a, U) { return a & 0x3FFFFFFF; }, {9, 9, 9, 9}},
    // Sums with two constants
    {"AddInt r1.x = r0.x, 3\nAddInt r1.x = 4, r1.x",
     ".x", [](U a, U) { return a + 7; }, {9, 9, 9, 9}},
    {"AddInt64 r1.xy = r0.xy, (3, 1, 0, 0)\nAddInt64 r1.xy = r1.xy, (4, 0, 0, 0)",
     ".xy", [](U a, U) { return a + 0x100000007; }, {18, 18, 16, 16}},
    {"AddUInt64 r1.xy = r0.xy, (3, 0, 0, 0)\nAddUInt64 r1.xy = (4, 0, 0, 0), r1.xy",
     ".xy", [](U a, U) { return a + 7; }, {0, 0, 13, 13}},
    {"AddInt r1.x = r0.x, 3\nShiftLeft r1.x = r1.x, 2\nAddInt r1.x = r1.x, 4",
     ".x", [](U a, U) { return 4 * a + 16; }, {10, 10, 10, 10}},
    {"AddUInt64 r1.xy = r0.xy, (3, 0, 0, 0)\nShiftLeft64 r1.xy = r1.xy, 2\n"
     "AddUInt64 r1.xy = r1.xy, (4, 0, 0, 0)",
     ".xy", [](U a, U) { return 4 * a + 16; }, {0, 0, 14, 14}},
    // Bits that are shifted out and back
    {"ShiftRightLogical r1.x = r0.x, 4\nShiftLeft r1.x = r1.x, 4",
     ".x", [](U a, U) { return a & 0xFFFFFFF0; }, {9, 9, 9, 9}},
    // Tests of one bit, where all are the same
    {"CompareUInt.Less r1.x = r0.x, r0.z\nAnd r1.x = r1.x, 1\nCompareInt.Equal r1.x = r1.x, 1",
     ".x", [](U a, U b) { return uint32_t(a) < b ? ~U(0) : 0; }, {10, 10, 10, 10}},
    {"CompareUInt.Less r1.x = r0.x, r0.z\nAnd r1.x = 1, r1.x\nCompareUInt.Equal r1.x = r1.x, 0",
     ".x", [](U a, U b) { return uint32_t(a) < b ? 0 : ~U(0); }, {10, 10, 10, 10}},
};
// clang-format on

void Check(const Case& c, RenderCoreFamily family, size_t instructions)
{
    const std::string components = c.result;
    KernelClient client(family);
    client.kernel->SetRequiredSimdWidth(8);
    client.DeclareItems(kItems);
    client.kernel->DeclareTemporaryRegisters(10);
    client.Write("ShiftLeft r9.x = v0.x, 4\nLoadRaw r0.xyz = r9.x, u0\n" + std::string(c.text) +
                 "\nStoreRaw u0" + components + " = r9.x, r1" + components);
    ASSERT_EQ(client.Compile(), ErrorCode::Success);
    EXPECT_LE(DecodeAll(client.code, static_cast<TestTools::Family>(family)).size(), instructions);

    std::vector<uint32_t> numbers(kDwords * kItems);
    for (uint32_t i = 0; i < numbers.size(); ++i)
        numbers[i] = 0x9E3779B9 * (i + 1);
    client.Buffer(0) = Surface::Buffer(numbers);
    client.groupSize = {kItems, 1, 1};
    client.Run({1, 1, 1});
    for (uint32_t i = 0; i < numbers.size(); i += kDwords) {
        const U expected = c.meaning(numbers[i] | U{numbers[i + 1]} << 32, numbers[i + 2]);
        numbers[i] = static_cast<uint32_t>(expected);
        if (components == ".xy")
            numbers[i + 1] = static_cast<uint32_t>(expected >> 32);
    }
    EXPECT_EQ(client.Buffer(0).Dwords(), numbers);
}

TEST(IntegerLengths, AreThoseOfTheResults)
{
    for (const Case& c : kCases)
        for (uint32_t i = 0; i < std::size(TestTools::kFamilies); ++i)
            if (c.instructions[i] != 0) {
                SCOPED_TRACE(testing::Message() << "generation " << i << "\n" << c.text);
                Check(c, TestTools::kFamilies[i], c.instructions[i]);
            }
}

} // namespace
} // namespace OXA
