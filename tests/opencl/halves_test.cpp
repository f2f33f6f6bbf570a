// Kernels that carry halves and small integers between memory, registers and textures.
#include "frontend/pointer_client.h"
#include "shared/processor_time.h"

#include <array>

namespace OXA {
namespace {

using TestTools::AddOffset;
using TestTools::ForEachClient;
using TestTools::PointerClient;
using TestTools::Surface;

uint32_t HalfOf(double value)
{
    return static_cast<uint32_t>(
        TestTools::RoundToBits(value, TestTools::Type::F16, TestTools::Rounding::Even));
}

// Pointers lead to halves that the program computes with, and to small integers that stay as they are.
TEST(OpenCLHalves, AreReadAndWritten)
{
    // The lambda runs once for each client, so a return in it, here and in the tests below, leaves
    // out that one client and not the rest.
    ForEachClient([](PointerClient& client) {
        client.kernel->DeclareUAVRaw(0, false);
        // Each item owns 12 bytes: four halves, then two short integers. With (i, 5, 2, 3i) in r3,
        // the sum with r3.yzwx is (i + 5, 7, 3i + 2, 4i). Stored as .wyxx into .xyz that becomes
        // 4i, 7, i + 5, and the fourth half has to keep its 3i. The second part moves on by 8
        // bytes, adds 7 to the first short and stores the two swapped.
        client.Write("AddressOf r0.xyzw = u0\nMultiplyAddUInt r2.x = v0.x, 12, 0\n" +
                     AddOffset(client, "r2.x") +
                     R"(
            LoadElement half r3.xyzw = r0.xy, u0, 0
            AddFloat half r4.xyzw = half r3.xyzw, half r3.yzwx
            StoreElement u0.xyz = r0.xy, half r4.wyxx, 0
            )" + AddOffset(client, "8") +
                     R"(
            LoadElement half r1.xy = r0.xy, u0, 0
            AddInt r1.x = r1.x, 7
            StoreElement u0.xy = r0.xy, half r1.yx, 0)");
        // A failed ASSERT returns from the lambda only, so that a kernel that didn't compile isn't
        // run, while the other clients still get their turn.
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        std::vector<uint32_t> values, expected;
        for (uint32_t i = 0; i < 64; ++i) {
            // Both stay below 0x8000, so that small + 7 is 0x8006 at most and fits its word. Many
            // of them would suffer if they were taken for halves: item 1 has 0x3C5, which is a
            // denormal, and item 33 has 0x7C65, which is no number.
            const uint32_t small = i * 0x3C5 & 0x7FFF, other = i * 0x7C1 & 0x7FFF;
            // Three dwords for each item, as the factor 12 in the kernel demands. The first of a
            // pair lies in the low word.
            values.insert(values.end(), {HalfOf(i) | HalfOf(5) << 16, HalfOf(2) | HalfOf(3 * i) << 16,
                                         small | other << 16});
            // For item 1 these are the halves 4, 7, 6 and 3, then other, then small + 7. The 3 was
            // never stored, so it also shows that a store of three halves leaves the fourth alone.
            expected.insert(expected.end(), {HalfOf(4 * i) | HalfOf(7) << 16,
                                             HalfOf(i + 5) | HalfOf(3 * i) << 16, other | (small + 7) << 16});
        }
        client.Bind(0, values);
        client.mayCopyUndefined = true; // beside halves
        client.Run({1, 1, 1});
        EXPECT_EQ(client.Contents(0), expected);
    });
}

// Whatever an operation takes, what it gives decides whether a store converts it.
TEST(OpenCLHalves, AreStoredAsConversionsGiveThem)
{
    // Each case leaves the number of its item in half r3.x, as a half or as an integer. The last
    // one builds the dword with the half's bits above and 16384, which is 2.0, below. Dividing by
    // 65536 gives both back as quotient and remainder: for item 1 0x3C004000 becomes 0x3C00 and
    // 0x4000. Adding them and taking 2.0 away leaves the item's number again, but only if both
    // results are read as halves.
    const struct
    {
        const char* convert; // r1.x is a float, r2.x an integer
        // Whether the 16 bits in memory are those of HalfOf(i) or those of the integer i. For item
        // 2 that is 0x4000 or 0x0002, so a conversion too many or too few shows.
        bool givesHalf;
    } cases[] = {
        {"FloatToInt half r3.x = r1.x", false},
        {"FloatToUInt half r3.x = r1.x", false},
        {"FloatToInt16 half r3.x = r1.x", false},
        {"FloatToHalf half r3.x = r1.x", true},
        {"IntToFloatTowardZero half r3.x = r2.x", true},
        {"AddFloat half r4.x = r1.x, 0\nConditionalMove.NonZero half r3.x = 1, half r4.x, half r4.x", true},
        // Two results whose bits are those of halves
        {"FloatToHalf r4.x = r1.x\nMultiplyAddUInt r4.x = r4.x, 65536, 16384\n"
         "DivideUInt half r3.x, half r4.x = r4.x, 65536\n"
         "AddFloat half r3.x = half r3.x, half r4.x\nAddFloat half r3.x = half r3.x, -2.0",
         true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.convert);
        ForEachClient([&](PointerClient& client) {
            client.kernel->DeclareUAVRaw(0, false);
            // r2.x has two uses: first the offset of the item in bytes, then its number as an
            // integer. The offset must be added to the address before the second Move, or items
            // would write to the wrong place. The store has no access to r1.x or r2.x, just to
            // what the case made of them.
            client.Write("AddressOf r0.xyzw = u0\nMultiplyAddUInt r2.x = v0.x, 4, 0\n" +
                         AddOffset(client, "r2.x") + "Move r2.x = v0.x\nIntToFloat r1.x = r2.x\n" +
                         c.convert + "\nStoreElement u0.x = r0.xy, half r3.x, 0");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            std::vector<uint32_t> expected;
            // Only the low word may change. The pattern above it is there to catch a store that
            // writes a whole dword: item 3 must end as 0xABCD4200 where the case gives a half, and
            // as 0xABCD0003 where it gives an integer.
            for (uint32_t i = 0; i < 64; ++i)
                expected.push_back(0xABCD0000 | (c.givesHalf ? HalfOf(i) : i));
            client.Bind(0, std::vector<uint32_t>(64, 0xABCD0000));
            client.mayCopyUndefined = true; // beside halves
            client.Run({1, 1, 1});
            EXPECT_EQ(client.Contents(0), expected);
        });
    }
}

// What operations make of these numbers, if only 16 bits are left of them.
constexpr float kNumbers[] = {4099, -4099, 4097, -4097};
constexpr std::pair<const char*, std::array<float, 4>> kRounded[] = {
    {"MoveFloatTowardZero", {4096, -4096, 4096, -4096}},
    {"MoveFloatRoundMode0", {4100, -4100, 4096, -4096}},
    {"MoveFloatRoundMode1", {4100, -4096, 4100, -4096}},
    {"MoveFloatRoundMode2", {4096, -4100, 4096, -4100}},
    {"IntToFloatTowardZero", {4096, -4096, 4096, -4096}},
    {"IntToFloatRoundMode1", {4100, -4096, 4100, -4096}},
};

// As the program asks for it, whatever the precision that its chip computes with.
TEST(OpenCLHalves, AreStoredAsTheyWereRounded)
{
    for (const auto& [move, expected] : kRounded) {
        SCOPED_TRACE(move);
        ForEachClient([&](PointerClient& client) {
            client.kernel->DeclareUAVRaw(0, false);
            // Each item owns 24 bytes: four dwords that it reads, and behind them, at 16, room for
            // four halves that it writes. The second offset is added to an address that already
            // has the first one, so the order of the two parts matters.
            client.Write("AddressOf r0.xyzw = u0\nMultiplyAddUInt r2.x = v0.x, 24, 0\n" +
                         AddOffset(client, "r2.x") + "LoadElement r1 = r0.xy, u0, 0\n" + move +
                         " half r3 = r1\n" + AddOffset(client, "16") + "StoreElement u0 = r0.xy, half r3, 0");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            std::vector<uint32_t> values, results;
            for (uint32_t i = 0; i < 64; ++i) {
                uint32_t halves[2] = {};
                for (uint32_t c = 0; c < 4; ++c) {
                    // The number goes through int32_t because converting a negative float straight
                    // to an unsigned type is undefined in C++. The operations on floats get the
                    // bits of the float instead.
                    values.push_back(move[0] == 'I' ? static_cast<uint32_t>(static_cast<int32_t>(kNumbers[c]))
                                                    : std::bit_cast<uint32_t>(kNumbers[c]));
                    // The expected numbers are halves already, so HalfOf rounds nothing here and
                    // can't hide a wrong mode. Components 0 and 1 share the first dword, 2 and 3
                    // the second. For MoveFloatRoundMode0 the first is 0xEC016C01: 4100 in the low
                    // word and -4100 above it.
                    halves[c / 2] |= HalfOf(expected[c]) << 16 * (c % 2);
                }
                // The input must come out unchanged, so it's copied from the end of values. This
                // has to happen before the two zeros are appended below, or the last four would no
                // longer be the numbers of this item.
                results.insert(results.end(), values.end() - 4, values.end());
                results.insert(results.end(), halves, halves + 2);
                // Room for the four halves that the kernel stores, which keeps each item at the
                // six dwords that its offset counts with.
                values.insert(values.end(), 2, 0);
            }
            client.Bind(0, values);
            client.mayCopyUndefined = true; // beside halves
            client.Run({1, 1, 1});
            EXPECT_EQ(client.Contents(0), results);
        });
    }
}

// Numbers that are known when the kernel is compiled, too.
TEST(OpenCLHalves, OfConstantsAreRoundedAsTheProgramAsks)
{
    for (const auto& [move, expected] : kRounded) {
        SCOPED_TRACE(move);
        // The numbers stand in the text of the program, with a decimal point for operations that
        // take floats and without one for those that take integers. The four are those of
        // kNumbers, in the same order, so that the rows of kRounded hold here too.
        const std::string numbers =
            move[0] == 'I' ? "(4099, -4099, 4097, -4097)" : "(4099.0, -4099.0, 4097.0, -4097.0)";
        ForEachClient([&](PointerClient& client) {
            if (client.family < RenderCoreFamily::FamC) // which compute with whole floats only
                return;
            client.kernel->DeclareUAVRaw(0, false);
            // The rounded halves are widened to whole floats before they're stored, which is
            // exact. If the compiler folded the move without rounding, 4099.0 would arrive in
            // memory instead of 4100.0 or 4096.0. Four whole floats make 16 bytes for each item.
            client.Write("AddressOf r0.xyzw = u0\nMultiplyAddUInt r2.x = v0.x, 16, 0\n" +
                         AddOffset(client, "r2.x") + move + " half r3 = " + numbers +
                         "\nMoveFloat r1 = half r3\nStoreElement u0 = r0.xy, r1, 0");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            std::vector<uint32_t> results;
            // All items compute the same four constants, so the row repeats every four dwords.
            for (uint32_t i = 0; i < 4 * 64; ++i)
                results.push_back(std::bit_cast<uint32_t>(expected[i % 4]));
            client.Bind(0, std::vector<uint32_t>(results.size()));
            client.Run({1, 1, 1});
            EXPECT_EQ(client.Contents(0), results);
        });
    }
}

// Nothing else in the kernel tells that it has any: a whole float is loaded, and one is stored.
TEST(OpenCLHalves, AreComputedWithoutMemory)
{
    // Each case has to leave the half of the item's number in the low 16 bits of r3.x, by whatever
    // way. Item 0 may skip the conversion under If.NonZero, as the 0 from before is the same half.
    // Where 32768 is combined by ExclusiveOr, the sign is flipped, and the product with -1.0 turns
    // it back. In the last case the low byte comes from PackBytes and the high one, masked with
    // 65280, from r2.x.
    constexpr const char* kCases[] = {
        // From the whole float in r1.x
        "FloatToHalf half r3.x = r1.x",
        "FloatToHalfTowardZero half r3.x = r1.x",
        "FloatToHalf r3.x = r1.x",
        "FloatToHalf r3.y = r1.x\nMove r3.x = r3.y",
        "Move r3.x = 0\nIf.NonZero v0.x\nFloatToHalf half r3.x = r1.x\nEndIf",
        "Move r3.x = 3\nLoop\nFloatToHalf half r4.x = r1.x\nAddInt r3.x = r3.x, -1\n"
        "BreakConditional.Zero r3.x\nEndLoop\nMove half r3.x = half r4.x",
        "MoveFloat half r3.x = r1.x",
        // From its 16 bits in the integer r2.x
        "MoveUInt half r3.x = r2.x",
        "IntToUInt16 half r3.x = r2.x",
        "IntToInt16 r3.x = r2.x",
        "UIntToInt16 half r3.x = r2.x",
        "AddInt half r3.x = r2.x, 0",
        "AddInt16 half r3.x = r2.x, 0",
        "Or half r3.x = r2.x, 0",
        "ShiftRightLogical half r3.x = r2.x, 0",
        "UnpackWords half r3.x, half r3.y = r2.x",
        // Operations on 32 bits that compute with the 16 of a half
        "FloatToHalf r3.y = r1.x\nExclusiveOr r3.y = r3.y, 32768\nMultiplyFloat half r3.x = half r3.y, -1.0",
        "LoadElement half r3.x = r0.xy, u0, 0\nExclusiveOr r3.x = r3.x, 32768\n"
        "MultiplyFloat half r3.x = half r3.x, -1.0",
        "AddInt r3.x = r2.x, 0",
        "ShiftLeft r3.x = r2.x, 16\nShiftRightLogical r3.x = r3.x, 16",
        "UIntToFloat r4.x = r2.x\nFloatToUInt half r3.x = r4.x",
        "UIntToFloat r4.x = r2.x\nFloatToInt16 half r3.x = r4.x",
        "UIntToFloat r4.x = r2.x\nFloatToUInt16 r3.x = r4.x",
        "LoadWord r3.x = r0.xy, u0, 0",
        "LoadWord half r3.x = r0.xy, u0, 0",
        "DivideUInt half r3.x, r3.y = r2.x, 1",
        "BitFieldInsert half r3.x = 16, 0, r2.x, 0",
        "LaneIndex r4.x =\nMoveUInt half r3.y = r2.x\nLaneRead16 half r3.x = half r3.y, r4.x",
        "Call #7",
        "PackBytes half r3.x = r2.x, 0, 0, 0\nAnd half r4.x = r2.x, 65280\nOr half r3.x = half r3.x, half "
        "r4.x",
    };
    for (const std::string text : kCases) {
        SCOPED_TRACE(text);
        ForEachClient([&](PointerClient& client) {
            if (client.kernelWidth == 32 && text.find("LaneRead") != text.npos)
                return; // it has none
            client.kernel->DeclareUAVRaw(0, false);
            // Every case starts from the same two registers: r2.x, which gives up the offset for
            // the dword in memory, and r1.x, the item's number as a whole float. What follows the
            // case reads r3.x as a half and stores a whole float. The subroutine at label 7 is
            // part of each kernel, though just one case calls it, and the Return before it keeps
            // the main program from running into it.
            client.Write("AddressOf r0.xyzw = u0\nMultiplyAddUInt r2.x = v0.x, 4, 0\n" +
                         AddOffset(client, "r2.x") +
                         "LoadElement r2.x = r0.xy, u0, 0\n"
                         "UIntToFloat r1.x = v0.x\n" +
                         text +
                         "\nAddFloat r4.x = half r3.x, 1.0\nStoreElement u0.x = r0.xy, r4.x, 0\n"
                         "Return\nLabel #7\nFloatToHalf half r3.x = r1.x\nReturn");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            std::vector<uint32_t> values, expected;
            for (uint32_t i = 0; i < 64; ++i) {
                // The upper word is 0, so that cases which read all 32 bits of r2.x get the same
                // number as those which read 16.
                values.push_back(HalfOf(i));
                // The 1.0 shows that r3.x was read as a half and not copied: item 3 finds 0x4200
                // in memory and leaves 0x40800000, which is 4.0 as a whole float.
                expected.push_back(std::bit_cast<uint32_t>(static_cast<float>(i + 1)));
            }
            client.Bind(0, values);
            client.mayCopyUndefined = true; // beside halves
            client.Run({1, 1, 1});
            EXPECT_EQ(client.Contents(0), expected);
        });
    }
}

// Steps are rounded the same way, whether the compiler knows where they end or not.
TEST(OpenCLHalves, CountTheSameRounds)
{
    // The numbers are kept as text, since they go into the program as they stand. The end is also
    // parsed for the buffer, so both loops compare with the same number.
    struct Case
    {
        const char *start, *step, *end;
    };
    // Rounding after each step decides the count. From 2048 on halves are 2 apart, so 2049.5 goes
    // to 2050, and five steps reach 2058 where unrounded sums would take seven. Near 65000 they
    // are 32 apart, and 66000 is more than the largest half, 65504: that loop ends only when the
    // sum has become infinite, after 64992, 65088 and so on up to 65472.
    for (const Case& c : {Case{"0.0", "0.0999756", "1.0"}, Case{"2048.0", "1.5", "2058.0"},
                          Case{"65000.0", "100.0", "66000.0"}, Case{"0.0", "0.25", "2.0"}})
        for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                              RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
            // r2.x counts for both loops and so is set to 0 just once, before the first. r0.x gets
            // the end from memory, where the compiler can't see it.
            std::string text = "Move r2.x = 0\nLoadRaw r0.x = 0, u0\n";
            // The same loop is written twice, first with the end as a constant and then with the
            // one in r0.x. It tests before it steps, so the step that reaches the end is counted,
            // and none after it. The shift by 8 behind each loop makes room for the next count: 5
            // and 5 rounds give 0x500, then 0x505, then 0x50500.
            for (const char* const end : {c.end, "r0.x"})
                text += "Move half r1.x = " + std::string(c.start) +
                        "\nLoop\nCompareFloat.GreaterEqual r3.x = half r1.x, " + end +
                        "\nBreakConditional.NonZero r3.x\nAddFloat half r1.x = half r1.x, " + c.step +
                        "\nAddInt r2.x = r2.x, 1\nEndLoop\nShiftLeft r2.x = r2.x, 8\n";
            TestTools::KernelClient client(family);
            client.DeclareItems(1);
            client.kernel->DeclareTemporaryRegisters(4);
            client.Write(text + "StoreRaw u0.x = 4, r2.x");
            // This stands in the test itself and not in a lambda, so a failure here ends the test
            // for the remaining cases and families as well.
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {1, 1, 1};
            // The first dword is the end that the kernel loads from 0, and the second takes the
            // count that it stores at 4.
            client.Buffer(0) = TestTools::Surface::Buffer(
                std::vector<uint32_t>{std::bit_cast<uint32_t>(std::stof(c.end)), 0});
            client.mayCopyUndefined = true;
            client.Run({1, 1, 1});
            const uint32_t rounds = client.Buffer(0).Dword(1);
            // The count of the first loop lies from bit 16 on, that of the second from bit 8.
            // Taking known << 8 from both leaves the second alone: 0x505 - 0x500 is 5. This holds
            // while the second loop takes fewer than 256 rounds, and new cases have to stay below
            // that.
            const uint32_t known = rounds >> 16, both = rounds >> 8;
            // Without this, two loops that both end before their first step would pass as equal.
            EXPECT_NE(known, 0u);
            EXPECT_EQ(both - (known << 8), known) << c.step << ", generation " << static_cast<int>(family);
        }
}

// A short integer for item i with bit 15 clear, so that the cases may add up to 3 to it without
// leaving 16 bits. It is 0 for item 0, 0x3C5 for item 1, and for item 33 0x7C65, which as a half
// would be no number. Code that treats it as a float can therefore change it.
uint32_t ShortOf(uint32_t i) { return i * 0x3C5 & 0x7FFF; }

// What the program computes with as a half may go through anything else that takes halves, and its register
// may have another type before, afterwards, and in the next component.
TEST(OpenCLHalves, AreCarriedAnywhere)
{
    // A case is a piece of a program, and what it must leave in the two words of r4.xy. Besides r3
    // it may read r5.x, the sum of r3.x with itself, and it may overwrite the item's own dword in
    // u0, as r4.xy is stored there at the end.
    struct Case
    {
        const char* text; // from r3.x, which was added to itself, and the short in r3.y, to r4
        // The low word for item i, from r4.x. It must fit in 16 bits, or it would spill into the
        // second one when the two are joined.
        uint32_t (*expected)(uint32_t i);
        // The high word, from r4.y. Most cases just carry the short there, so they can leave this
        // out.
        uint32_t (*second)(uint32_t i) = ShortOf;
    };
    const auto same = [](uint32_t i) { return HalfOf(i); };
    const auto twice = [](uint32_t i) { return HalfOf(2 * i); };
    // The minus comes before the mask and wraps around in 32 bits. The mask cuts that to a
    // negative number of 16 bits: item 1 gives 0xFC3B, and item 0 stays 0.
    const auto negative = [](uint32_t i) { return -ShortOf(i) & 0xFFFF; };
    // Arrays are addressed in bytes by the indexed operations, 16 for each element, so 16 is
    // x0[1].x and 20 is x0[1].y. Comparing bits works for halves that aren't negative, as they
    // grow with the number: 2i < 8.0 holds for items 0 to 3, and 2i is 2.0 for item 1, whose short
    // thus grows by 1 + 2. In the Switch with Case 1 and Case 2, the first falls through, so items
    // with i % 4 == 1 get both changes.
    const Case cases[] = {
        {"Move half r4.xy = half r3.xy", same},
        {"AddFloat half r4.x = half r3.x, half r3.x\nAddInt16 half r4.y = half r3.y, 1", twice,
         [](uint32_t i) { return ShortOf(i) + 1; }},
        {"TypedMoveFloat half r4.x = half r3.x\nMove r4.y = r3.y", same},
        {"Move half r4.x = -1.5\nMove half r4.y = half r3.y", [](uint32_t) { return HalfOf(-1.5); }},
        {"Move half r4.x = half r3.y\nMove half r4.y = 49152", ShortOf, [](uint32_t) { return HalfOf(-2); }},
        {"StoreElement u0.x = r0.xy, half 1.5, 4\nLoadElement half r4.x = r0.xy, u0, 4\n"
         "Move half r4.y = half r3.y",
         [](uint32_t) { return HalfOf(1.5); }},
        {"StoreElement u0.xy = r0.xy, half (0.7, 3, 0, 0), 4\nLoadElement half r4.xy = r0.xy, u0, 4",
         [](uint32_t) { return HalfOf(0.7); }, [](uint32_t) { return 3u; }},
        {"PackComponents half r4 = 1.5, half r3.y, half r3.x, half r3.y",
         [](uint32_t) { return HalfOf(1.5); }},
        {"Move r1.x = 16\nStoreIndexedTemporary x0.x = r1.x, half 1.5\nMove half r4.x = half x0[1].x\n"
         "Move half r4.y = half r3.y",
         [](uint32_t) { return HalfOf(1.5); }},
        {"TypedMoveInt r4.x = half r5.x\nTypedMoveUInt half r4.y = half r3.y", twice},
        {"HalfToFloat r1.x = half r3.x\nAddFloat half r4.x = r1.x, r1.x\nMove half r4.y = half r3.y", twice},
        {"HalfToFloat r1.x = r3.x\nFloatToHalf r4.x = r1.x\nMove r4.y = r3.y", same},
        {"And half r4.x = half r3.x, 32767\nAddFloat half r4.x = half r4.x, half r3.x\nOr r4.y = r3.y, 0",
         twice},
        {"LaneIndex r1.x =\nLaneRead half r4.xy = half r3.xy, r1.x\nAddFloat half r4.x = half r4.x, half "
         "r3.x",
         twice},
        {"LaneIndex r1.x =\nLaneRead16 half r4.x = half r3.x, r1.x\nAddFloat half r4.x = half r4.x, half "
         "r3.x\n"
         "LaneRead16 half r4.y = half r3.y, r1.x",
         twice},
        {"If.NonZero half r3.x\nMove half r4.x = half r3.x\nElse\nMove half r4.x = 0\nEndIf\n"
         "ConditionalMove.NonZero half r4.y = half r3.x, half r3.y, half r3.y",
         same},
        {"StoreElement u0.x = r0.xy, half 1.5, 4\nLoadElement half r4.x = r0.xy, u0, 4\nMove half r4.y = "
         "half r3.y\n"
         "Move r1.x = 2\nRepeatLoop\nAddInt r1.x = r1.x, -1\nContinueConditional.NonZero r1.x\n"
         "Move half r4.x = half r3.x\nEndRepeatLoop.NonZero r1.x\nAddFloat half r4.x = half r4.x, half r4.x",
         [](uint32_t) { return HalfOf(3); }},
        {"Move r1.x = 3\nLoop\nMove half r4.x = half r3.x\nMove half r3.x = half r3.y\n"
         "AddInt16 half r4.y = half r3.x, 0\nMove half r3.x = half r4.x\nAddInt r1.x = r1.x, -1\n"
         "BreakConditional.Zero r1.x\nEndLoop",
         same},
        {"Move half r1.x = half r3.x\nMove half r3.x = half r3.y\nMove half r3.y = half r1.x\n"
         "AddFloat half r3.y = half r3.y, half r1.x\nMove half r4.xy = half r3.yx",
         twice},
        {"And r1.x = v0.x, 1\nJumpConditional.NonZero r1.x #1\nAddInt16 half r3.y = half r3.y, 0\n"
         "JumpTarget #1\nMove half r4.xy = half r3.xy",
         same},
        {"And r1.x = v0.x, 3\nMove half r4.xy = half r3.xy\nSwitch r1.x\nCase 1\n"
         "AddInt16 half r4.y = half r4.y, 1\nCase 2\nMove half r4.x = half r5.x\nBreak\nDefault\n"
         "Move half r4.x = half r3.x\nEndSwitch",
         [](uint32_t i) { return HalfOf(i % 4 == 1 || i % 4 == 2 ? 2 * i : i); },
         [](uint32_t i) { return ShortOf(i) + (i % 4 == 1); }},
        // Constants that all lanes share lie side by side, but for operations that want whole ones.
        {"Move half r1.xy = (-7.0, -9.0, 0.0, 0.0)\nAnd r1.z = v0.x, 1\n"
         "ConditionalMove.NonZero half r4.x = r1.z, half |r1.x|, half 5.0\n"
         "ConditionalMove.NonZero half r1.w = r1.z, half |r1.y|, half 6.0\n"
         "AddFloat half r4.x = half r4.x, half r1.w\nMove half r4.y = half r3.y",
         [](uint32_t i) { return HalfOf(i % 2 ? 16 : 11); }},
        {"Move half r4.xy = half r3.xy\nIfCompareUInt.Less half r5.x, 18432\n"      // which is 8.0
         "AddInt16 half r4.y = half r4.y, 1\nEndIf\nSwitch half r5.x\nCase 16384\n" // 2.0
         "AddInt16 half r4.y = half r4.y, 2\nEndSwitch",
         same, [](uint32_t i) { return ShortOf(i) + (i < 4) + (i == 1 ? 2 : 0); }},
        {"And r1.x = v0.x, 3\nMove half r4.xy = half r3.xy\nLoop\nSwitch r1.x\nCase 0\nBreak\nDefault\n"
         "AddInt r1.x = r1.x, -1\nIf.NonZero r1.x\nContinue\nEndIf\nMove half r4.x = half r5.x\nEndSwitch\n"
         "Break\nEndLoop",
         [](uint32_t i) { return HalfOf(i % 4 ? 2 * i : i); }},
        {"LaneReadRelative16 half r4.x = half r3.x, half r3.x, 0\nAddFloat half r4.x = half r4.x, half r3.x\n"
         "LaneReadRelative16 half r4.y = half r3.y, half r3.y, 0",
         twice},
        {"StoreElementComposed u0.x = r0.xy, v0.x, 0, 0, half r5.x\n"
         "LoadElementComposed half r4.x = r0.xy, v0.x, 0, 0, u0\nMove half r4.y = half r3.y",
         twice},
        {"Move half x0[1].xy = half r3.xy\nMove half r4.xy = half x0[1].xy", same},
        {"Move half x0[1].xy = half r3.xy\nAddFloat half r4.x = half x0[1].x, half r3.x\n"
         "Move half r4.y = half x0[1].y",
         twice},
        {"LoadElement half x0[1].xy = r0.xy, u0, 4\nAddFloat half r4.x = half x0[1].x, half r3.x\n"
         "Move half r4.y = half x0[1].y",
         twice},
        {"And r1.x = v0.x, 3\nMove half x0[r1.x].xy = half r3.xy\nAddFloat half x0[r1.x].x = half r3.x, half "
         "x0[r1.x].x\n"
         "Move half r4.xy = half x0[r1.x].xy",
         twice},
        {"And r1.x = v0.x, 3\nLoadElement half x0[r1.x].xy = r0.xy, u0, 4\nAddFloat half x0[r1.x].x = half "
         "r3.x, half x0[r1.x].x\n"
         "Move half r4.xy = half x0[r1.x].xy",
         twice},
        {"LoadElement half r4.x = r0.xy, u0, 4\nMove half x0[1].x = half r5.x\n"
         "Move half x0[1].y = half r4.x\nMove r1.x = 20\nLoadIndexedTemporary half r1.x = r1.x, x0\n"
         "Move half r4.y = half r1.x\nMove half r4.x = half x0[1].x",
         twice, same},
        {"LoadElement half r4.x = r0.xy, u0, 4\nMove half x0[1].x = half r5.x\nMove r1.x = 20\n"
         "StoreIndexedTemporary x0.x = r1.x, half r4.x\nMove half r4.xy = half x0[1].xy",
         twice, same},
        {"Move half r4.x = half r3.x\nMoveInt half r4.y = half -r3.y", same, negative},
        {"Move half r4.x = half r3.x\nInt16ToUInt16 half r4.y = half -r3.y", same, negative},
        {"Move half r4.x = half r3.x\nNegateInt16 half r4.y = half r3.y", same, negative},
        {"Move half r4.x = half r3.x\nAnd half r4.y = half r3.y, 16383\nOr half r4.y = half r4.y, 1024\n"
         "Move sat half r4.y = half r4.y",
         same, [](uint32_t i) { return std::min((ShortOf(i) & 0x3FFF) | 0x400, HalfOf(1)); }},
        // What memory is combined with, or read by dwords, may share a register with floats
        {"StoreElement u0.x = r0.xy, r3.y, 4\nMemoryAtomicOr half r4.y = u0, r0.xy, 0\n"
         "Move half r1.x = half r5.x\nAddFloat half r4.x = half r1.x, 0.0\nCompareInt.Less p0.x = 0, 1\n"
         "(p0.x) Move half r1.x = half r4.y\nInt16ToUInt16 half r4.y = half r1.x",
         twice},
        {"PackWords r1.x = half r3.x, half r3.y\nUnpackWords half r4.x, half r4.y = r1.x", same},
        {"PackWords r1.x = half r5.x, half r3.y\nUnpackWords half r4.x, half r4.y = r1.x", twice},
        {"ShiftLeft r1.x = half r3.y, 16\nOr r1.x = half r5.x, r1.x\nUnpackWords half r4.x, half r4.y = r1.x",
         twice},
        {"ShiftLeft r1.x = half r5.x, 16\nOr r1.x = half r3.y, r1.x\nUnpackWords half r4.y, half r4.x = r1.x",
         twice},
        {"MoveUInt r1.x = half r5.x\nMultiplyAddUInt r1.x = half r3.y, 65536, r1.x\n"
         "UnpackWords half r4.x, half r4.y = r1.x",
         twice},
        {"UInt16ToUInt r1.x = half r5.x\nMultiplyAddUInt r1.x = half r3.y, 65536, r1.x\n"
         "UnpackWords half r4.x, half r4.y = r1.x",
         twice},
        {"MultiplyAddUInt r1.x = half r3.y, 65536, half r5.x\nUnpackWords half r4.x, half r4.y = r1.x",
         twice},
        {"BitFieldInsert r1.x = 16, 16, half r3.y, half r5.x\nUnpackWords half r4.x, half r4.y = r1.x",
         twice},
        {"PackComponents half r4 = half r5.x, half r3.y, half r3.x, half r3.y", twice},
        {"UnpackBytes r1.x, r1.y, r1.z, r1.w = half r5.x\nPackBytes half r4.x = r1.x, r1.y, r1.z, r1.w\n"
         "Move half r4.y = half r3.y",
         twice},
        {"Call #7\nMove half r4.xy = half r3.xy\nReturn\nLabel #7\n"
         "AddFloat half r3.x = half r3.x, half r3.x\nReturn",
         twice},
        // Number 0 isn't that of the main program.
        {"And r1.x = v0.x, 1\nIf.NonZero r1.x\nMove r1.y = 0\nEndIf\nLoadElement half r3.xy = r0.xy, u0, 4\n"
         "Call #0\nAddFloat half r4.x = half r3.x, half r3.x\nMove half r4.y = half r3.y\nReturn\nLabel #0\n"
         "Return",
         twice},
        // One that leaves a register alone gives back what each caller had.
        {"Call #7\nAddFloat half r4.x = half r3.x, half r3.x\nIntToUInt16 r3.x = r3.y\nCall #7\n"
         "NegateInt half r4.y = half r3.x\nReturn\nLabel #7\nMove r1.x = 0\nReturn",
         twice, negative},
        {"MoveFloat r1.x = half r5.x\nShiftRightLogical r4.x = r1.x, 16\nMove half r4.y = half r3.y",
         [](uint32_t i) { return std::bit_cast<uint32_t>(2.0f * static_cast<float>(i)) >> 16; }},
        {"UIntToFloat r1.x = v0.x\nMoveFloat half r4.x = r1.x\nMove half r4.y = half r3.y", same},
        {"LaneWindow half r4.x = half r3.x, half r3.x, 0\nMove half r4.y = half r3.y", same},
        {"MoveInt64 r4.xy = r3.xyxy", same},
        {"Move r1.xy = (1, 0, 0, 0)\nSelectInt64 r4.xy = r1.xyxy, r3.xyxy, r3.xyxy", same},
        // What a sum leaves above a short integer is no part of it.
        {"ShiftLeft half r1.x = v0.x, 15\nMove half r4.xy = half r3.xy\nJumpConditional.Zero half r1.x #1\n"
         "Move half r4.x = half r5.x\nJumpTarget #1",
         [](uint32_t i) { return HalfOf(i % 2 ? 2 * i : i); }},
        {"ShiftLeft half r1.x = v0.x, 15\nUnpackBytes r1.x, r1.y, r1.z, r1.w = half r1.x\n"
         "UIntToFloat half r1.z = r1.z\nAddFloat half r4.x = half r3.x, half r1.z\nMove half r4.y = half "
         "r3.y",
         same},
        {"ShiftLeft r1.x = v0.x, 16\nAddInt half r1.x = r1.x, 16\nMove half x0[1].x = half r3.x\n"
         "LoadIndexedTemporary half r1.y = half r1.x, x0\nStoreIndexedTemporary x0.x = half r1.x, half r5.x\n"
         "Move half r4.x = half x0[1].x\nAddFloat half r4.x = half r4.x, half -r1.y\nMove half r4.y = half "
         "r3.y",
         same},
        // Whole operands see a half, too, where nothing else was written.
        {"And half r1.x = half r3.x, 32767\nAddFloat half r4.x = r1.x, r1.x\nMove half r4.y = half r3.y",
         twice},
        {"Move r1.x = half r3.x\nAnd r1.y = r1.x, 255\nAddFloat half r4.x = r1.x, r1.x\n"
         "Move half r4.y = half r3.y",
         twice},
        {"Move r1.x = half r3.x\nMove r1.y = half -r3.x\nAddInt16 half r1.z = half r3.x, 0\n"
         "AddFloat half r4.x = r1.x, r1.x\nMove half r4.y = half r3.y",
         twice},
        // A sign makes another value: a whole float here, of what stays 16 bits.
        {"And half r1.x = half r5.x, 32767\nMove r4.x = half -r1.x\nMove half r4.y = half r3.y",
         [](uint32_t i) { return HalfOf(2 * i) ^ 0x8000; }},
        {"Move half r4.x = half r3.x\nAddInt r4.y = half r3.y, 0\nMove r1.x = half -r4.y", same},
        {"StoreWord u0.x = r0.xy, r5.x, 4\nLoadWord r4.x = r0.xy, u0, 4\nMove half r4.y = half r3.y", twice},
        {"PackWords r1.x = r5.x, r3.y\nUnpackWords half r4.x, half r4.y = r1.x", twice},
        {"UInt8ToUInt r1.x = r5.x\nAnd r1.y = half r5.x, 65280\nOr r4.x = r1.x, r1.y\n"
         "Move half r4.y = half r3.y",
         twice},
        // Elements of an array may be of different types.
        {"AddFloat half x0[1].x = half r3.x, half r3.x\nUIntToFloat x0[2].x = v0.x\n"
         "IntToUInt16 x0[3].x = r3.y\nMoveFloat r1.x = x0[2].x\nAddFloat half r4.x = half x0[1].x, r1.x\n"
         "Or half r4.y = half x0[3].x, 0",
         [](uint32_t i) { return HalfOf(3 * i); }},
        // What memory has may be an integer, which not every conversion keeps.
        {"And r1.y = v0.x, 1\nMove half r1.x = half r3.y\nIf.NonZero r1.y\n"
         "AddFloat half r1.x = half r3.x, half r3.x\nEndIf\nMove half r4.x = half r3.x\n"
         "AddInt16 half r4.y = half r1.x, 0",
         same, [](uint32_t i) { return i % 2 ? HalfOf(2 * i) : ShortOf(i); }},
        {"And r1.y = v0.x, 1\nMove half r4.x = half r3.x\nIf.NonZero r1.y\n"
         "AddFloat half r4.y = half r3.x, half r3.x\nElse\nAddInt r4.y = half r3.y, 0\nEndIf",
         same, [](uint32_t i) { return i % 2 ? HalfOf(2 * i) : ShortOf(i); }},
        {"LoadElement half r1.xy = r0.xy, u0, 4\nMove r4.xy = r1.xy\nAddFloat r1.xy = r4.xy, r4.xy", same},
        {"LoadElement half r4.xy = r0.xy, u0, 4\nMove half r1.xy = half -r4.xy", same},
        {"LoadElement half r1.xy = r0.xy, u0, 4\nAnd r4.xy = r1.xy, 65535\nAddFloat r2.zw = r1.xy, r1.xy\n"
         "StoreElement u0.xy = r0.xy, half r1.xy, 4",
         same},
        // The second value becomes the second pair.
        {"LoadElement half r1.x = r0.xy, u0, 4\nMove half r1.y = half r1.x\nFloatToInt64 r2.zw = half r1\n"
         "Move r4.x = r2.z\nMove half r4.y = half r3.y",
         [](uint32_t i) { return i; }},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.text);
        ForEachClient([&](PointerClient& client) {
            client.kernel->DeclareUAVRaw(0, false);
            // Four elements, because cases index x0 with v0.x & 3 and go up to x0[3]. It is
            // declared for cases without an array, too.
            client.kernel->DeclareIndexedTemporaryArray(0, 4);
            const std::string text = c.text, store = "\nStoreElement u0.xy = r0.xy, half r4.xy, 4";
            // The store has to go in before the main program returns, and subroutines have to stay
            // behind it. So the text is cut at its first Return, which in a case with subroutines
            // must be that of the main program. Without one, find gives npos, min makes that the
            // length of the text, and nothing is left to put behind the store.
            const size_t end = std::min(text.find("\nReturn"), text.size());
            // These look for parts of names, so one search covers a whole group: LaneRead also
            // finds LaneRead16 and LaneReadRelative16, Jump finds the jump and its target, and
            // Int64 finds moves, selections and conversions. A new case with such a name is left
            // out on the same clients.
            if ((client.kernelWidth == 32 && text.find("LaneRead") != text.npos) ||
                (client.kernelWidth != 16 && text.find("LaneWindow") != text.npos) ||
                (client.family < RenderCoreFamily::FamC &&
                 (text.find("Jump") != text.npos || text.find("Int64") != text.npos)) ||
                (client.family < RenderCoreFamily::FamD && text.find("Composed") != text.npos))
                return; // they have none
            // Each item owns one dword, with its half in the low word and its short in the high
            // one. Both are loaded as halves, although the second is an integer, and it's up to
            // the case to say what they are. r5.x is computed before the case, so its register
            // already has a float when the case begins.
            client.Write(
                "AddressOf r0.xyzw = u0\nMultiplyAddUInt r2.x = v0.x, 4, 0\n" + AddOffset(client, "r2.x") +
                "LoadElement half r3.xy = r0.xy, u0, 4\nAddFloat half r5.x = half r3.x, half r3.x\n" +
                text.substr(0, end) + store + text.substr(end));
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            std::vector<uint32_t> values, expected;
            for (uint32_t i = 0; i < 64; ++i) {
                values.push_back(HalfOf(i) | ShortOf(i) << 16);
                // With same and the default, item 1 must leave its dword as it was: 0x3C00 below
                // and 0x03C5 above, together 0x03C53C00.
                expected.push_back(c.expected(i) | c.second(i) << 16);
            }
            client.Bind(0, values);
            client.mayCopyUndefined = true; // beside halves
            client.Run({1, 1, 1});
            EXPECT_EQ(client.Contents(0), expected);
        });
    }
}

// Items of even numbers leave a whole float in r1.x, where the others have something of 16 bits. Each takes
// it for what it is.
TEST(OpenCLHalves, ShareRegistersWithWholeFloats)
{
    // The last case has a branch that no item takes: only odd items come there, and the short of
    // an odd number below 64 is never 0. Hence 3i is right for all of them, but the compiler can't
    // know that, and has to provide for an integer in r1.x as well as for a half.
    const struct
    {
        const char* leave; // made from the half r3.x, the short r3.y and the whole float r2.x
        // Run by the odd items only, and it reads r1.x, which the same items have filled in the
        // block before.
        const char* take;
        // For odd items only, and without the short that stays in the upper word. Even items
        // expect their own number as a half.
        uint32_t (*expected)(uint32_t i);
    } cases[] = {
        {"IntToUInt16 r1.x = r3.y", "Or half r4.x = half r1.x, 0", ShortOf},
        {"AddInt half r1.x = half r3.y, 0", "UInt16ToInt16 r4.x = r1.x", ShortOf},
        {"Move half r1.x = half r3.y", "UInt16ToInt16 r4.x = r1.x", ShortOf},
        {"And r1.x = r3.y, 255", "AddInt half r4.x = half r1.x, 1",
         [](uint32_t i) { return (ShortOf(i) & 255) + 1; }},
        {"Move r1.x = 29", "Or half r4.x = half r1.x, 0", [](uint32_t) { return 29u; }},
        {"MoveUInt half r1.x = half 29", "Or half r4.x = half r1.x, 0", [](uint32_t) { return 29u; }},
        {"FloatToHalf r1.x = r2.x", "UInt16ToInt16 r4.x = r1.x", [](uint32_t i) { return HalfOf(i); }},
        {"AddFloat half r1.x = half r3.x, half r3.x", "UInt16ToInt16 r4.x = r1.x",
         [](uint32_t i) { return HalfOf(2 * i); }},
        {"AddFloat half r1.x = half r3.x, half r3.x", "AddFloat half r4.x = half r1.x, half r3.x",
         [](uint32_t i) { return HalfOf(3 * i); }},
        {"AddFloat half r1.x = half r3.x, half r3.x\nIf.Zero r3.y\nIntToUInt16 r1.x = r3.y\nEndIf",
         "AddFloat half r4.x = half r1.x, half r3.x", [](uint32_t i) { return HalfOf(3 * i); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.leave);
        ForEachClient([&](PointerClient& client) {
            client.kernel->DeclareUAVRaw(0, false);
            // Two blocks ask the same question of r1.y. Between them the paths meet, and there
            // r1.x is a whole float in some lanes and 16 bits in others, so neither type fits the
            // whole register. r2.x is the offset first and the item's number as a float
            // afterwards, which is why the address is made before the conversion.
            client.Write(
                "AddressOf r0.xyzw = u0\nMultiplyAddUInt r2.x = v0.x, 4, 0\n" + AddOffset(client, "r2.x") +
                "LoadElement half r3.xy = r0.xy, u0, 4\nUIntToFloat r2.x = v0.x\n"
                "And r1.y = v0.x, 1\nIf.NonZero r1.y\n" +
                c.leave + "\nElse\nMove r1.x = r2.x\nEndIf\nIf.NonZero r1.y\n" + c.take +
                "\nElse\nMoveFloat half r4.x = r1.x\nEndIf\nStoreElement u0.x = r0.xy, half r4.x, 4");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            std::vector<uint32_t> values, expected;
            for (uint32_t i = 0; i < 64; ++i) {
                values.push_back(HalfOf(i) | ShortOf(i) << 16);
                // Just r4.x is stored, so the short above it has to survive. Item 2 gets its
                // number back through the whole float and keeps 0x078A4000.
                expected.push_back((i % 2 ? c.expected(i) : HalfOf(i)) | ShortOf(i) << 16);
            }
            client.Bind(0, values);
            client.mayCopyUndefined = true; // beside halves
            client.Run({1, 1, 1});
            EXPECT_EQ(client.Contents(0), expected);
        });
    }
}

// Lanes move them side by side, and small integers, whatever copied these.
TEST(OpenCLHalves, AreCarriedThroughBlocks)
{
    // Each case changes r3.x between a read and a write of a block. In the one with NegateInt,
    // item 0 keeps its own half, which is 0, and the others get -2 in 16 bits, 0xFFFE.
    const struct
    {
        const char* text; // to r3.x
        // Whether r3.x is named as a half where the block is read and written. If not, it's a
        // whole register with a small integer in it, and the case runs with BufferRun16 alone.
        bool isHalf;
        uint32_t (*expected)(uint32_t i);
    } cases[] = {
        {"AddFloat half r3.x = half r3.x, half r3.x", true, [](uint32_t i) { return HalfOf(2 * i); }},
        {"Move half r3.x = half -r3.x", true, [](uint32_t i) { return HalfOf(i) ^ 0x8000; }},
        {"Move r4.x = r3.x\nMove r3.x = r4.x", false, [](uint32_t i) { return HalfOf(i); }},
        {"ConditionalMove.NonZero r3.x = v0.x, r3.x, 5", false, [](uint32_t i) { return i ? HalfOf(i) : 5; }},
        {"NegateInt half r4.x = half 2\nConditionalMove.NonZero r3.x = v0.x, r4.x, r3.x", false,
         [](uint32_t i) { return i ? 0xFFFEu : 0u; }},
        {"AddInt r3.x = r3.x, 1", false, [](uint32_t i) { return HalfOf(i) + 1; }},
    };
    for (const auto& c : cases)
        for (const std::string operation : {"BufferRun16 ", "BufferRun "}) {
            if (!c.isHalf && operation == "BufferRun ")
                continue; // of dwords
            SCOPED_TRACE(operation + c.text);
            ForEachClient([&](PointerClient& client) {
                if (client.kernelWidth == 32)
                    return;
                // The read and the write must name the register the same way, so both use this
                // text.
                const std::string data = c.isHalf ? "half r3.x" : "r3.x";
                client.kernel->DeclareUAVRaw(0, false);
                // Items lie 2 bytes apart, so that neighbouring lanes have neighbouring halves.
                // Read and Write are put before the name of the operation, which brings its own
                // space.
                client.Write("ShiftLeft r2.x = v0.x, 1\nAddressOf r0.xyzw = u0\n" +
                             AddOffset(client, "r2.x") + "Read" + operation + data + " = r0.xy, u0\n" +
                             c.text + "\nWrite" + operation + "u0.x = r0.xy, " + data);
                ASSERT_EQ(client.Compile(), ErrorCode::Success);
                std::vector<uint32_t> values, expected;
                // One dword holds two items, the even one in the low word, so 64 items take 32
                // dwords. In the first case items 2 and 3 leave 4.0 and 6.0, together 0x46004400.
                for (uint32_t i = 0; i < 64; i += 2) {
                    values.push_back(HalfOf(i) | HalfOf(i + 1) << 16);
                    expected.push_back(c.expected(i) | c.expected(i + 1) << 16);
                }
                client.Bind(0, values);
                client.mayCopyUndefined = true; // beside halves
                client.Run({1, 1, 1});
                EXPECT_EQ(client.Contents(0), expected);
            });
        }
}

// Views and textures of floats have them whole.
TEST(OpenCLHalves, AreCarriedThroughTextures)
{
    using Type = SHADER_RESOURCE_RETURN_TYPE;
    // Each case ends with the item's number as a half in r4.x, taken from the half r3.x, its copy
    // r3.y or the whole float r2.y. The one with LoadTexel reads the same texel as a half and as a
    // whole float that it converts. Equal bits cancel out in the ExclusiveOr, and adding r3.y to
    // that 0 gives the number, whatever the texture has.
    constexpr struct
    {
        const char* text;
        // The type of u1 only; the texture t2 is of floats in every case.
        Type type = Type::Float;
    } kCases[] = {
        {"StoreUavTyped u1 = r1, half r3.x\nLoadUavTyped r4.x = r1, u1\nFloatToHalf r4.x = r4.x"},
        {"StoreUavTypedExtended u1 = r1, half r3.x, 0\nLoadUavTyped r4.x = r1, u1\nFloatToHalf r4.x = r4.x"},
        {"StoreUavTyped u1 = r1, r2.y\nLoadUavTyped half r4.x = r1, u1"},
        {"StoreUavTyped u1 = r1, r2.y\nLoadUavTyped half r4.x = r1, u1\nAddFloat half r5.x = half r4.x, half "
         "r4.x"},
        {"LoadTexel half r4.x = r1, t2\nLoadTexel r2.x = r1, t2\nFloatToHalf r2.x = r2.x\n"
         "ExclusiveOr half r4.x = half r4.x, r2.x\nAddInt16 half r4.x = half r4.x, half r3.y"},
        // Integers may be the bits of whole floats: here of 1.0.
        {"StoreUavTyped u1 = r1, 1065353216\nLoadUavTyped r4.x = r1, u1\nMultiplyFloat half r4.x = r4.x, "
         "r2.y",
         Type::UnsignedInteger},
        {"StoreUavTyped u1 = r1, r2.y\nLoadUavTyped r4.x = r1, u1\nAddInt r4.x = r4.x, 0\n"
         "FloatToHalf r4.x = r4.x",
         Type::SignedInteger},
        {"StoreUavTyped u1 = r1, half r3.x\nLoadUavTyped half r4.x = r1, u1", Type::UnsignedInteger},
    };
    for (const auto& [text, type] : kCases) {
        SCOPED_TRACE(text);
        ForEachClient([&](PointerClient& client) {
            client.kernel->DeclareUAVRaw(0, false);
            // With an integer type the view keeps bits as they are, and the case itself has to
            // know whether these are a whole float or a half.
            client.kernel->DeclareUAVTyped(1, SHADER_RESOURCE_TYPE::Texture2D, type, false);
            client.kernel->DeclareResource(2, SHADER_RESOURCE_TYPE::Texture2D, Type::Float);
            // r1 is where the item finds its texel: its number in x, and 0 in the rest, which the
            // first Move sets before the second one fills x. Thus no two items write to the same
            // texel of u1.
            client.Write("AddressOf r0.xyzw = u0\nMultiplyAddUInt r2.x = v0.x, 4, 0\n" +
                         AddOffset(client, "r2.x") +
                         "LoadElement half r3.xy = r0.xy, u0, 4\nAddFloat half r5.x = half r3.x, half r3.x\n"
                         "Move r1 = 0\nMove r1.x = v0.x\nUIntToFloat r2.y = v0.x\n" +
                         text + "\nStoreElement u0.x = r0.xy, half r4.x, 4");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            std::vector<uint32_t> values, expected;
            for (uint32_t i = 0; i < 64; ++i) {
                // The same half in both words, so that r3.x and r3.y are equal. The case with
                // LoadTexel needs that, since it takes its result from r3.y.
                values.push_back(HalfOf(i) | HalfOf(i) << 16);
                // The number that r4.x brings back is the one that was loaded, so the dword ends
                // as it began.
                expected.push_back(values.back());
            }
            client.Bind(0, values);
            // One texel for each of the 64 items, in a single row, as the coordinates are (i, 0).
            client.Buffer(1) = Surface::Typed({64, 1});
            // This is the place of t2: textures of all shader types share one list, in which those
            // of compute shaders begin at firstResource.
            client.units.textures[TestTools::PlainLayout()[SHADER_TYPE::Compute].firstResource + 2] = {};
            client.mayCopyUndefined = true; // beside halves
            client.Run({1, 1, 1});
            EXPECT_EQ(client.Contents(0), expected);
        });
    }
}

// Each copy of a half goes by what the others who read it want.
TEST(OpenCLHalves, WithManyCopiesCompileInTheTimeOfTheirNumber)
{
    constexpr uint32_t kCopies = 1000;
    // Ten times the copies should take about ten times as long. If each copy looked at all readers
    // of r1.x, whose number grows with the copies, it would be about a hundred times. The limit
    // lies between the two, with room for times that vary.
    constexpr double kMostGrowth = 40;
    // Gives the time that one compilation takes with so many copies. The kernel is compiled but
    // never run, so no buffers are bound.
    const auto seconds = [](uint32_t copies) {
        std::string text = "AddressOf r0.xyzw = u0\nLoadElement half r1.x = r0.xy, u0, 4\n"
                           "AddFloat half r1.y = half r1.x, 1.0\n";
        // Every round adds a copy of r1.x and stores both the copy and r1.x itself. So r1.x gets
        // two more readers each time, while r2.x is written anew and has one reader for each copy.
        for (uint32_t i = 0; i < copies; ++i)
            text += "Move half r2.x = half r1.x\nStoreElement u0.x = r0.xy, half r2.x, 4\n"
                    "StoreElement u0.x = r0.xy, half r1.x, 4\n";
        PointerClient client(RenderCoreFamily::FamD, 4);
        client.DeclareItems(64);
        client.kernel->DeclareTemporaryRegisters(3);
        client.Write(text);
        double least = 1e9;
        // The least of three runs counts, because other work on the machine can make a run slower
        // but hardly faster than it is.
        for (uint32_t run = 0; run < 3; ++run) {
            const double start = TestTools::ProcessorSeconds();
            // An ASSERT can't stand here, as it returns without a value and this lambda gives a
            // double.
            EXPECT_EQ(client.Compile(), ErrorCode::Success);
            least = std::min(least, TestTools::ProcessorSeconds() - start);
        }
        return least;
    };
    double growth = 1e9;
    // A single bad measurement doesn't fail the test: it's repeated up to four times and stops at
    // the first growth below the limit. The large number that growth starts with makes sure that
    // the first attempt is made.
    for (uint32_t attempt = 0; attempt < 4 && growth >= kMostGrowth; ++attempt)
        growth = seconds(10 * kCopies) / seconds(kCopies);
    EXPECT_LT(growth, kMostGrowth);
}

} // namespace
} // namespace OXA
