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
    // Fields that are inserted and shifted back
    {"BitFieldInsert r1.x = 8, 24, r0.x, 0\nShiftRightLogical r1.x = r1.x, 24",
     ".x", [](U a, U) { return a & 0xFF; }, {9, 9, 9, 9}},
    {"BitFieldInsert r1.x = 30, 2, r0.x, 0\nShiftRightLogical r1.x = r1.x, 2",
     ".x", [](U a, U) { return a & 0x3FFFFFFF; }, {9, 9, 9, 9}},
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
    constexpr RenderCoreFamily kFamilies[] = {RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                              RenderCoreFamily::FamC, RenderCoreFamily::FamD};
    for (const Case& c : kCases)
        for (uint32_t i = 0; i < std::size(kFamilies); ++i)
            if (c.instructions[i] != 0) {
                SCOPED_TRACE(testing::Message() << "generation " << i << "\n" << c.text);
                Check(c, kFamilies[i], c.instructions[i]);
            }
}

} // namespace
} // namespace OXA
