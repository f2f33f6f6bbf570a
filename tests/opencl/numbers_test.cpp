// What kernels of OpenCL compute with numbers of any size and precision.
#include "frontend/kernel_client.h"

namespace OXA {
namespace {

using TestTools::ForEachKernel;
using TestTools::KernelClient;
using TestTools::Surface;

// Takes a dword apart into bytes and words and puts them together in another order, so that a part
// taken from the wrong place shows in the result.
TEST(OpenCLNumbers, PacksSmallIntegers)
{
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(64);
            client.kernel->DeclareTemporaryRegisters(5);
            // Item 0 reads 0x12345678. Its bytes from the lowest are 78, 56, 34 and 12, which
            // PackBytes turns round to 0x00563412 with the item on top. The words change places to
            // 0x56781234, and the sum is 0x56 + 0x1234 = 0x128A.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 4
                LoadRaw r1.x = r0.x, u0
                UnpackBytes r2.x, r2.y, r2.z, r2.w = r1.x
                UnpackWords r3.x, r3.y = r1.x
                PackBytes r4.x = r2.w, r2.z, r2.y, v0.x
                PackWords r4.y = r3.y, r3.x
                AddInt r4.z = r2.y, r3.y
                StoreRaw u0.xyz = r0.x, r4.xyz)");
        },
        [](KernelClient& client) {
            client.groupSize = {64, 1, 1};
            // Four dwords for each item, of which the first is the input. The kernel stores its
            // three results over it, so the checks must take the input from this vector and not
            // from the buffer.
            std::vector<uint32_t> values(4 * 64);
            for (uint32_t i = 0; i < values.size(); i += 4)
                values[i] = 0x12345678 * (i + 1);
            client.Buffer(0) = Surface::Buffer(values);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < 64; ++i) {
                const uint32_t value = values[4 * i];
                // The product binds first, then the shift, then the mask: byte(2) is (value >> 16)
                // & 0xFF.
                const auto byte = [&](uint32_t number) { return value >> 8 * number & 0xFF; };
                EXPECT_EQ(client.Buffer(0).Dword(4 * i), byte(3) | byte(2) << 8 | byte(1) << 16 | i << 24);
                EXPECT_EQ(client.Buffer(0).Dword(4 * i + 1), value >> 16 | value << 16);
                // A byte and a word may add up to more than 16 bits, at most 0xFF + 0xFFFF =
                // 0x100FE, so the sum has to be taken with 32.
                EXPECT_EQ(client.Buffer(0).Dword(4 * i + 2), byte(1) + (value >> 16));
            }
        });
}

// Registers may have anything above them. Operations take the number alone, with the sign that they know.
TEST(OpenCLNumbers, ReadsSmallIntegersByTheirType)
{
    // The numbers go from -3 for item 0 down to -1150 for item 31. All fit into 16 bits and all
    // are negative there, so extending with the wrong sign gives another result.
    constexpr uint32_t kItems = 32;
    // A piece of a kernel that leaves its result in r3.x, and the same computation in C++. The
    // piece may use r4 for itself, but has to leave the offset in r0.x alone, as the final store
    // needs it.
    struct Case
    {
        const char*
            text; // with the negative number of the item in r2.x, and the same with nothing above in r1.x
        // Gets the lower 16 bits of the number, which are 65533 for the -3 of item 0. Where the
        // operation is signed, the function itself casts to int16_t or int8_t.
        uint32_t (*expected)(uint16_t number);
    };
    // For item 0, Or gives 0x1FFFD: bits of r2.x above the word must not get in. In the case with
    // SubtractUInt, 65533 is added to itself and taken away twice, which leaves 0 in 16 bits, so
    // the branch is not taken and 5 stays. FirstBitHighSigned counts from the top of 32 bits:
    // 0xFFFF - 65533 is 2, with 30 zeros in front. The cases with atomics expect memory to hold 0
    // before, as the result is then the number itself.
    static constexpr Case kCases[] = {
        {"Or r3.x = half r2.x, 65536", [](uint16_t n) { return n | 0x10000u; }},
        {"ShiftRightLogical r3.x = half r2.x, 4", [](uint16_t n) { return uint32_t{n} >> 4; }},
        {"MaximumUInt r3.x = half r2.x, 7", [](uint16_t n) { return std::max<uint32_t>(n, 7); }},
        {"CompareUInt.Less r3.x = half r2.x, 65536", [](uint16_t) { return ~0u; }},
        {"UIntToFloat r3.x = half r2.x",
         [](uint16_t n) { return std::bit_cast<uint32_t>(static_cast<float>(n)); }},
        {"TypedMoveUInt r3.x = half r2.x", [](uint16_t n) { return uint32_t{n}; }},
        {"AddInt half r3.x = half r2.x, half r1.x\nExclusiveOr half r3.x = half r3.x, half r2.x\n"
         "And r3.x = half r3.x, -1",
         [](uint16_t n) { return ((n + n) ^ n) & 0xFFFFu; }},
        {"AddUInt half r3.x = half r1.x, half r1.x\nSubtractUInt half r3.x = half r3.x, half r1.x\n"
         "SubtractUInt half r3.x = half r3.x, half r1.x\nMove r4.x = 5\nIf.NonZero half r3.x\nMove r4.x = 7\n"
         "EndIf\nMove r3.x = r4.x",
         [](uint16_t) { return 5u; }},
        {"MaximumInt r3.x = half r1.x, -1000",
         [](uint16_t n) { return static_cast<uint32_t>(std::max<int32_t>(static_cast<int16_t>(n), -1000)); }},
        {"ShiftRightArithmetic r3.x = half r1.x, 4",
         [](uint16_t n) { return static_cast<uint32_t>(static_cast<int16_t>(n) >> 4); }},
        {"TypedMoveInt r3.x = half r1.x",
         [](uint16_t n) { return static_cast<uint32_t>(static_cast<int16_t>(n)); }},
        {"MoveUInt r3.x = half r2.x", [](uint16_t n) { return uint32_t{n}; }},
        {"MoveInt r3.x = half r1.x",
         [](uint16_t n) { return static_cast<uint32_t>(static_cast<int16_t>(n)); }},
        {"AddUInt r3.x = half r2.x, 1", [](uint16_t n) { return n + 1u; }},
        {"AddInt r3.x = half r1.x, 1",
         [](uint16_t n) { return static_cast<uint32_t>(static_cast<int16_t>(n) + 1); }},
        {"ShiftLeft r3.x = half r2.x, 4", [](uint16_t n) { return uint32_t{n} << 4; }},
        {"MultiplyAddUInt r3.x = half r1.x, 65536, half r2.x",
         [](uint16_t n) { return uint32_t{n} << 16 | n; }},
        {"AddCarryUInt r3.x, null = half r1.x, half r2.x", [](uint16_t n) { return 2u * n; }},
        {"SubtractBorrowUInt r3.x, null = half r1.x, 1", [](uint16_t n) { return n - 1u; }},
        {"FirstBitHighSigned r3.x = half r1.x",
         [](uint16_t n) { return static_cast<uint32_t>(std::countl_zero(0xFFFFu - n)); }},
        {"Move r3.x = 1\nSwitch half r1.x\nCase -3\nMove r3.x = 2\nEndSwitch\nSwitch half r2.x\nCase 65533\n"
         "AddInt r3.x = r3.x, 5\nEndSwitch",
         [](uint16_t n) { return n == 65533 ? 7u : 1u; }},
        // Constants have the sign that they are read with
        {"CompareInt.Less r3.x = half r1.x, half 65503",
         [](uint16_t n) { return static_cast<int16_t>(n) < -33 ? ~0u : 0u; }},
        {"CompareUInt.Equal r3.x = half r2.x, half -3", [](uint16_t n) { return n == 65533 ? ~0u : 0u; }},
        {"AddInt r3.x = byte r1.x, byte 253",
         [](uint16_t n) { return static_cast<uint32_t>(static_cast<int8_t>(n) - 3); }},
        {"Move r3.x = 1\nSwitch half 65533\nCase -3\nMove r3.x = 2\nEndSwitch", [](uint16_t) { return 2u; }},
        // And with 8 bits
        {"Or r3.x = byte r2.x, 65536", [](uint16_t n) { return (n & 0xFF) | 0x10000u; }},
        {"MoveInt r3.x = byte r1.x",
         [](uint16_t n) { return static_cast<uint32_t>(static_cast<int8_t>(n)); }},
        {"AddUInt half r3.x = byte r2.x, 1\nOr r3.x = half r3.x, 0",
         [](uint16_t n) { return (n & 0xFF) + 1u; }},
        {"AddUInt byte r3.x = half r2.x, byte r1.x\nMove byte r3.x = byte r3.x\nUInt8ToUInt r3.x = r3.x",
         [](uint16_t n) { return 2u * n & 0xFF; }},
        {"AddUInt16 r3.x = byte r2.x, 1", [](uint16_t n) { return (n & 0xFF) + 1u; }},
        {"Int16ToFloat r3.x = byte r1.x",
         [](uint16_t n) { return std::bit_cast<uint32_t>(static_cast<float>(static_cast<int8_t>(n))); }},
        // What memory is combined with, and where
        {"Or half r4.x = r0.x, 65536\nAtomicOr u0.x = half r4.x, half r2.x\nLoadRaw r3.x = r0.x, u0.xxxx",
         [](uint16_t n) { return uint32_t{n}; }},
        {"AtomicMinimumInt u0.x = r0.x, half r1.x\nLoadRaw r3.x = r0.x, u0.xxxx",
         [](uint16_t n) { return static_cast<uint32_t>(static_cast<int16_t>(n)); }},
        // Magnitudes go by the sign
        {"AddInt half r3.x = half |r1.x|, 0\nOr r3.x = half r3.x, 0",
         [](uint16_t n) { return 0x10000u - n; }},
        // Copies, where several ways meet
        {"And r4.x = r1.x, 1\nMove half r3.x = 55\nIf.Zero r4.x\nMove half r3.x = half r1.x\nEndIf\n"
         "Or r3.x = half r3.x, 0",
         [](uint16_t n) { return n % 2 == 0 ? n : 55u; }},
        {"And r4.x = r1.x, 1\nAddInt byte r4.y = r1.x, 256\nMove byte r4.z = byte r4.y\nIf.NonZero r4.x\n"
         "UIntToFloat r4.z = r1.x\nEndIf\nIf.NonZero r4.x\nFloatToUInt r3.x = r4.z\nElse\n"
         "MaximumUInt r3.x = byte r4.z, 3\nEndIf",
         [](uint16_t n) { return n % 2 == 0 ? std::max(n & 0xFFu, 3u) : n; }},
        {"Move half r3.x = half r1.x\nMove r4.x = 3\nLoop\nAddInt half r4.y = half r3.x, 1\n"
         "Move half r3.x = half r4.y\nAddInt r4.x = r4.x, -1\nBreakConditional.Zero r4.x\nEndLoop\n"
         "Or r3.x = half r3.x, 0",
         [](uint16_t n) { return (n + 3u) & 0xFFFF; }},
        {"And r4.x = r1.x, 1\nConditionalMove.NonZero half r3.x = r4.x, half r1.x, 55\nIf.NonZero r4.x\n"
         "SwapConditional half r3.x, half r4.y = 1, half r3.x, 7\nEndIf\nUInt16ToUInt r3.x = half r3.x",
         [](uint16_t n) { return n % 2 == 0 ? 55u : 7u; }},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.text);
        ForEachKernel(
            [&](KernelClient& client) {
                client.DeclareItems(kItems);
                client.kernel->DeclareTemporaryRegisters(5);
                // For item 1, r1.x is 40 at first, so r2.x gets -40 as a half with its upper bits
                // left open. The And then gives r1.x the clean 65496. Signed reads of r1.x
                // therefore have to extend the sign themselves, as the zeros above would make the
                // number positive.
                client.Write("ShiftLeft r0.x = v0.x, 2\nMultiplyAddUInt r1.x = v0.x, 37, 3\n"
                             "MoveInt half r2.x = half -r1.x\nAnd r1.x = r2.x, 65535\n" +
                             std::string(c.text) + "\nStoreRaw u0.x = r0.x, r3.x");
            },
            [&](KernelClient& client) {
                client.RunItems(kItems);
                // The unsigned product wraps, and the cast keeps its lower 16 bits: item 1 gives
                // 65496, the same as in the kernel. A failed assertion leaves just this lambda,
                // not the whole test.
                for (uint32_t i = 0; i < kItems; ++i)
                    ASSERT_EQ(client.Buffer(0).Dword(i), c.expected(static_cast<uint16_t>(-37 * i - 3))) << i;
            });
    }
}

// Floats that the program wants with 16 bits have those for whatever takes their bits, also in kernels that
// move none to or from memory.
TEST(OpenCLNumbers, TakesTheBitsOfHalves)
{
    constexpr uint32_t kItems = 32;
    // Five ways to the same bits. The second and third name r2.x without the mark for halves, but
    // their operations read words anyway. The fourth goes to 32 bits and back without loss. The
    // last clears the sign, which changes nothing because no item is negative.
    for (const std::string take :
         {"Or r3.x = half r2.x, 0", "UInt16ToUInt r3.x = r2.x", "PackWords r3.x = r2.x, 0",
          "HalfToFloat r3.x = half r2.x\nFloatToHalf r3.x = r3.x",
          "Move half r3.x = half r2.x\nAnd half r3.x = half r3.x, 32767\nUInt16ToUInt r3.x = half r3.x"}) {
        SCOPED_TRACE(take);
        ForEachKernel(
            [&](KernelClient& client) {
                client.DeclareItems(kItems);
                client.kernel->DeclareTemporaryRegisters(4);
                // Writes just the lower half of r2.x. A reader that took the float with 32 bits
                // instead would find 0x3F800000 for item 1, where 0x3C00 belongs.
                client.Write("ShiftLeft r0.x = v0.x, 2\nUIntToFloat half r2.x = v0.x\n" + take +
                             "\nStoreRaw u0.x = r0.x, r3.x");
            },
            [](KernelClient& client) {
                client.groupSize = {kItems, 1, 1};
                client.Buffer(0) = Surface::Zeros(4 * kItems);
                client.mayCopyUndefined = true; // beside halves
                client.Run({1, 1, 1});
                // Whole numbers up to 31 fit into a half exactly, so the rounding named here
                // doesn't decide anything. Item 3 has 0x4200. Comparing the whole dword also
                // proves that the upper word is 0.
                for (uint32_t i = 0; i < kItems; ++i)
                    ASSERT_EQ(client.Buffer(0).Dword(i),
                              TestTools::RoundToBits(i, TestTools::Type::F16, TestTools::Rounding::Even))
                        << i;
            });
    }
}

// What a function leaves is there for all channels, also where it is converted for one that writes a part.
TEST(OpenCLNumbers, FunctionsLeaveHalvesForAllItems)
{
    constexpr uint32_t kItems = 32;
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(5);
            // The function leaves -1546 in r2.x for all items, and then the addition under p0.x
            // changes it for item 5 alone. If the value were converted just for the channels that
            // the addition writes, the minimum would read something else for the other items.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 2
                UIntToFloat r1.x = v0.x
                Call #0
                CompareInt.Equal p0.x = v0.x, 5
                (p0.x) AddFloat half r2.x = half r1.x, half r2.x
                MinimumFloat half r3.x = half r1.x, half r2.x
                TypedMoveFloat r3.x = half r3.x
                StoreRaw u0.x = r0.x, r3.x
                Return
                Label #0
                Int16ToFloat half r2.x = -1546
                Return)");
        },
        [](KernelClient& client) {
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Zeros(4 * kItems);
            client.mayCopyUndefined = true; // what the thread brought, around calls
            client.Run({1, 1, 1});
            // For item 5 the minimum of 5 and 5 - 1546 is -1541. The others have the minimum of
            // their number and -1546. Halves between 1024 and 2048 are 1 apart, so both numbers
            // are exact.
            for (uint32_t i = 0; i < kItems; ++i)
                ASSERT_EQ(std::bit_cast<float>(client.Buffer(0).Dword(i)), i == 5 ? -1541 : -1546) << i;
        });
}

// Of the precision that the program declares for their destination. The oldest generations keep all bits.
TEST(OpenCLNumbers, MovesRoundInModesOfTheirOwn)
{
    // Each item writes four rows of four floats, one row for each mode, which makes the 64 bytes
    // that the shift by 6 and RunItems count with.
    constexpr uint32_t kItems = 16;
    // Adding 0.25 shows that the reader computes with 32 bits after the move has rounded: halves
    // near 4096 are 4 apart and would lose the quarter. The plain move shows the rounded value
    // itself.
    constexpr std::pair<const char*, float> kReaders[] = {{"AddFloat r3 = r2, 0.25", 0.25f},
                                                          {"Move r3 = r2", 0.0f}};
    // The lowest bit of the variant chooses between floats and integers as the source, the rest
    // chooses the reader. Variant 3 is integers with the plain move.
    for (uint32_t variant = 0; variant < 2 * std::size(kReaders); ++variant) {
        const auto& [reader, added] = kReaders[variant / 2];
        const bool isInteger = variant % 2;
        ForEachKernel(
            [reader = reader, isInteger](KernelClient& client) {
                client.DeclareItems(kItems);
                client.kernel->DeclareTemporaryRegisters(5);
                // Item 2 has 4107, -4107, 4105 and -4105 in r1. From 4096 to 8192 halves are 4
                // apart, so steps of 4 leave the remainder as it was, and each item rounds the
                // same way as item 0. Up to item 15 the numbers stay in that range, with 4159 the
                // largest.
                client.Write(R"(
                UIntToFloat r1 = v0.x
                MultiplyAddFloat r1 = r1, (4.0, -4.0, 4.0, -4.0), (4099.0, -4099.0, 4097.0, -4097.0)
                FloatToInt r4 = r1
                ShiftLeft r0.x = v0.x, 6)");
                // The order of the modes has to be that of the rows in kRounded. For RoundMode0
                // the variant with integers moves the float as well, so that row is the same in
                // both.
                for (const std::string mode : {"TowardZero", "RoundMode0", "RoundMode1", "RoundMode2"})
                    client.Write((isInteger && mode != "RoundMode0"
                                      ? "IntToFloat" + mode + " half r2 = r4\n"
                                      : "MoveFloat" + mode + " half r2 = r1\n") +
                                 reader + "\nStoreRaw u0 = r0.x, r3\nAddInt r0.x = r0.x, 16");
            },
            [added = added](KernelClient& client) {
                client.RunItems(kItems, 64);
                // Families before FamC are expected to give the numbers unrounded, from kWhole.
                const bool hasHalves = client.family >= RenderCoreFamily::FamC;
                // The rows are toward zero, to the nearest, up and down. With 4099, these give
                // 4096, 4100, 4100 and 4096; with -4099, up is -4096 and down is -4100. No number
                // lies halfway between two halves, so ties don't come up.
                constexpr float kRounded[4][4] = {{4096, -4096, 4096, -4096},
                                                  {4100, -4100, 4096, -4096},
                                                  {4100, -4096, 4100, -4096},
                                                  {4096, -4100, 4096, -4100}};
                constexpr float kWhole[4] = {4099, -4099, 4097, -4097};
                for (uint32_t i = 0; i < kItems; ++i)
                    for (uint32_t mode = 0; mode < 4; ++mode)
                        for (uint32_t c = 0; c < 4; ++c) {
                            // Odd components go down by 4 with each item and even ones go up, as
                            // the factors in the kernel have it.
                            const float further = (c % 2 ? -4.0f : 4.0f) * static_cast<float>(i);
                            const float found =
                                std::bit_cast<float>(client.Buffer(0).Dword(16 * i + 4 * mode + c));
                            // Exact comparison is right here, as all the sums fit into a float.
                            // Item 3 in row 2, component 1, with the quarter added, gives -4096 -
                            // 12 + 0.25 = -4107.75.
                            EXPECT_EQ(found, (hasHalves ? kRounded[mode][c] : kWhole[c]) + further + added)
                                << "item " << i << ", mode " << mode << ", component " << c;
                        }
            });
    }
}

// The same numbers and modes as in the test before, but with literal sources, so that the compiler
// can do the rounding itself. It must then come to what the moves give when they run.
TEST(OpenCLNumbers, MovesRoundConstantsInModesOfTheirOwn)
{
    constexpr std::pair<const char*, std::array<float, 4>> kModes[] = {
        {"TowardZero", {4096, -4096, 4096, -4096}},
        {"RoundMode0", {4100, -4100, 4096, -4096}},
        {"RoundMode1", {4100, -4096, 4100, -4096}},
        {"RoundMode2", {4096, -4100, 4096, -4100}},
    };
    ForEachKernel(
        [&](KernelClient& client) {
            client.DeclareItems(8);
            client.kernel->DeclareTemporaryRegisters(4);
            // The offset doesn't depend on the item. All eight write the same values to the same
            // 64 bytes, and one set of results is enough to check.
            client.Write("Move r0.x = 0");
            for (const auto& [mode, expected] : kModes)
                client.Write("MoveFloat" + std::string(mode) +
                             " half r2 = (4099.0, -4099.0, 4097.0, -4097.0)\nMove r3 = r2\n"
                             "StoreRaw u0 = r0.x, r3\nAddInt r0.x = r0.x, 16");
        },
        [&](KernelClient& client) {
            client.groupSize = {8, 1, 1};
            client.Buffer(0) = Surface::Zeros(16 * std::size(kModes));
            client.Run({1, 1, 1});
            // Older families still compile and run the kernel, but nothing of theirs is compared.
            // For the others, i = 5 is the second row, component 1: RoundMode0 with -4099, so
            // -4100.
            for (uint32_t i = 0; client.family >= RenderCoreFamily::FamC && i < 4 * std::size(kModes); ++i)
                EXPECT_EQ(std::bit_cast<float>(client.Buffer(0).Dword(i)), kModes[i / 4].second[i % 4])
                    << kModes[i / 4].first << " " << i % 4;
        });
}

// Later generations keep floats that are nearly zero, whether the compiler or the kernel computes with them.
TEST(OpenCLNumbers, KeepsTinyFloatsWhereDeclared)
{
    // As a float this is 2 to the power of -127, half of the smallest normal number. Flushing
    // would make it 0.
    constexpr uint32_t kTiny = 0x400000;
    // The results are given as bits. Twice the number is 0x800000, the smallest normal float, and
    // one and a half times is 0x600000. Flushed inputs would give 0 for the first four operations
    // and for the comparison.
    constexpr std::pair<const char*, uint32_t> kOperations[] = {
        {"AddFloat r1.x = r0.x, r0.x", 2 * kTiny},
        {"MultiplyFloat r1.x = r0.x, 1.0", kTiny},
        {"MultiplyAddFloat r1.x = r0.x, 0.5, r0.x", kTiny / 2 * 3},
        {"MaximumFloat r1.x = r0.x, 0.0", kTiny},
        // Signs of zeros, too:
        {"MultiplyFloat r1.x = -r0.x, 0.0\nMaximumFloat r1.x = r1.x, r1.x", 0x80000000},
        {"CompareFloat.Greater r1.x = r0.x, 0.0", ~0u}};
    ForEachKernel(
        [&](KernelClient& client) {
            // Has to be declared for the kernel, as the expected results hold just where tiny
            // floats are kept.
            client.kernel->DeclareFloatDenormMode(OXA_FLOAT_PRECISION::Single, OXA_FLOAT_DENORM_MODE::Keep);
            client.kernel->DeclareThreadGroupSize(8, 1, 1);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareTemporaryRegisters(4);
            std::string text = "Move r2.x = 0\nLoadRaw r3.x = 0, u0\n";
            // Each operation comes twice, first with the number that was loaded and then with the
            // same bits as a literal. The results lie side by side, one dword each, which is why
            // the check divides i by 2 to find the operation.
            for (const auto& [operation, result] : kOperations)
                for (const std::string& tiny : {std::string("r3.x"), std::to_string(kTiny)})
                    text += "Move r0.x = " + tiny + "\n" + operation +
                            "\nStoreRaw u0.x = r2.x, r1.x\nAddInt r2.x = r2.x, 4\n";
            client.Write(text);
        },
        [&](KernelClient& client) {
            if (client.family < RenderCoreFamily::FamC)
                return;
            client.groupSize = {8, 1, 1};
            // Two dwords for each operation. The first is also where the input is read, which
            // works because the kernel loads it into r3.x before it stores anything.
            client.Buffer(0) = Surface::Zeros(8 * std::size(kOperations));
            // Bytes go from the lowest, so 0x40 in the third one makes the first dword 0x400000.
            client.Buffer(0).bytes[2] = kTiny >> 16;
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < 2 * std::size(kOperations); ++i)
                EXPECT_EQ(client.Buffer(0).Dword(i), kOperations[i / 2].second) << kOperations[i / 2].first;
        });
}

// Whichever way tiny floats go, the compiler computes with them as the kernel does.
TEST(OpenCLNumbers, ComputesWithTinyConstantsAsWithOtherFloats)
{
    // The numbers are 0, a tiny one, its half, its negative and 1.0. Pairs of them cover tiny
    // inputs and results that turn tiny, and 0 divided by 0 gives a NaN. kNan is the one pattern
    // that stands for all of those.
    constexpr uint32_t kTiny = 0x400000, kSign = 0x80000000, kNan = 0x7FFFFFFF,
                       kNumbers[] = {0, kTiny, kTiny / 2, kSign | kTiny, 0x3F800000};
    constexpr const char* kOperations[] = {"AddFloat",
                                           "MultiplyFloat",
                                           "DivideFloat",
                                           "MaximumFloat",
                                           "MinimumFloat",
                                           "CompareFloat.Greater",
                                           "CompareFloat.LessEqual",
                                           "CompareFloat.Equal"};
    // With Flush and with Keep alike, the test doesn't say what the result should be, just that
    // all three ways to it agree.
    for (const auto mode : {OXA_FLOAT_DENORM_MODE::Flush, OXA_FLOAT_DENORM_MODE::Keep})
        ForEachKernel(
            [&](KernelClient& client) {
                client.kernel->DeclareFloatDenormMode(OXA_FLOAT_PRECISION::Single, mode);
                client.kernel->DeclareThreadGroupSize(8, 1, 1);
                client.kernel->DeclareUAVRaw(0, false);
                client.kernel->DeclareUAVRaw(1, false);
                client.kernel->DeclareTemporaryRegisters(6);
                // For each operation and pair, r0.x has the result of two loaded numbers, r0.y of
                // a literal and a loaded one, and r0.z of two literals. Both registers are loaded
                // afresh for the next pair, because the literals have replaced them.
                std::string text = "Move r2.x = 0\n";
                for (const char* operation : kOperations)
                    for (uint32_t a = 0; a < std::size(kNumbers); ++a)
                        for (uint32_t b = 0; b < std::size(kNumbers); ++b) {
                            const auto load = [](uint32_t i) {
                                return "LoadRaw r" + std::to_string(i) + ".x = ";
                            };
                            text +=
                                load(3) + std::to_string(4 * a) + ", u0\n" + load(4) + std::to_string(4 * b) +
                                ", u0\n" + operation +
                                " r0.x = r3.x, r4.x\nMoveInt r3.x = " + std::to_string(kNumbers[a]) + "\n" +
                                operation + " r0.y = r3.x, r4.x\n" +
                                "MoveInt r4.x = " + std::to_string(kNumbers[b]) + "\n" + operation +
                                " r0.z = r3.x, r4.x\nStoreRaw u1.xyz = r2.x, r0\nAddInt r2.x = r2.x, 12\n";
                        }
                client.Write(text);
            },
            [&](KernelClient& client) {
                if (client.family < RenderCoreFamily::FamC)
                    return;
                client.groupSize = {8, 1, 1};
                client.Buffer(0) = Surface::Buffer({std::begin(kNumbers), std::end(kNumbers)});
                const uint32_t count = std::size(kNumbers);
                // Three dwords for each of 25 pairs and 8 operations, which makes 2400 bytes.
                client.Buffer(1) = Surface::Zeros(12 * count * count * std::size(kOperations));
                client.Run({1, 1, 1});
                // Where they may be lost, some are all the same. Any NaN will do.
                const auto number = [&](uint32_t dword) {
                    // Results of comparisons pass through here too. True is ~0u, which is a NaN
                    // when read as a float and becomes kNan, while false stays 0, so the two
                    // remain apart.
                    const float value = std::bit_cast<float>(client.Buffer(1).Dword(dword));
                    // The limit is the smallest normal float. Below it, a result counts as zero
                    // unless tiny floats are kept, but copysign keeps the sign, so the three ways
                    // still have to agree about that.
                    const bool isLost = mode != OXA_FLOAT_DENORM_MODE::Keep && std::abs(value) < 0x1p-126f;
                    return std::isnan(value)
                               ? kNan
                               : std::bit_cast<uint32_t>(isLost ? std::copysign(0.0f, value) : value);
                };
                // i counts through operations, then first and then second numbers. For i = 57 that
                // is 57 / 25 = 2, the division, with 57 / 5 % 5 = 1 and 57 % 5 = 2: the tiny
                // number by its half. The values with literals are compared with the one that the
                // kernel computed from memory.
                for (uint32_t i = 0; i < count * count * std::size(kOperations); ++i)
                    for (uint32_t c = 1; c < 3; ++c)
                        EXPECT_EQ(number(3 * i + c), number(3 * i))
                            << kOperations[i / count / count] << " " << std::hex
                            << kNumbers[i / count % count] << ", " << kNumbers[i % count] << ", mode "
                            << static_cast<uint32_t>(mode) << ", constants " << c;
            });
}

// Numbers of 64 bits lie in two components with the lower half first. The test compares them with
// uint64_t and int64_t, at all three widths, since a pair takes twice the registers of a single
// number.
TEST(OpenCLNumbers, ComputesWithWideIntegers)
{
    constexpr uint32_t kItems = 64;
    for (const RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t width : {8, 16, 32}) {
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(width);
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(8);
            // r1.xy is -16 and r1.zw is 0x8000000000000003. From item 16 on, adding the item to
            // -16 carries out of the lower half, so the halves can't be added on their own. Four
            // rows of 16 bytes are stored, r3 to r6, with r0.x going on by 16 between them.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 6
                Move r1.xyzw = (4294967280, 4294967295, 3, 2147483648)
                UIntToInt64 r2.xy = v0.x
                AddInt64 r3.xyzw = r1.xyzw, r2.xyxy
                SubtractUInt64 r4.xy = r2.xy, r1.zw
                ExclusiveOr64 r4.zw = r1.xyxy, r2.xyxy
                StoreRaw u0.xyzw = r0.x, r3.xyzw
                AddInt r0.x = r0.x, 16
                StoreRaw u0.xyzw = r0.x, r4.xyzw
                MaximumInt64 r5.xy = r3.xy, r1.zw
                ShiftLeft64 r5.zw = r1.xyxy, r2.xyxy
                AddInt r0.x = r0.x, 16
                StoreRaw u0.xyzw = r0.x, r5.xyzw
                CompareInt64.Less r6.x = r1.xy, r3.xy
                CompareUInt64.Less r6.y = r3.xy, r1.zw
                Int64ToInt r6.z = r3.xy
                Int64ToFloat r6.w = r3.xy
                AddInt r0.x = r0.x, 16
                StoreRaw u0.xyzw = r0.x, r6.xyzw)");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.RunItems(kItems, 64);
            for (uint32_t i = 0; i < kItems; ++i) {
                // Counts in pairs of dwords from the beginning of the item, so pair(2) is in
                // dwords 4 and 5, where r4.xy is stored.
                const auto pair = [&](uint32_t number) {
                    const uint32_t first = 16 * i + 2 * number;
                    return client.Buffer(0).Dword(first) | uint64_t{client.Buffer(0).Dword(first + 1)} << 32;
                };
                const uint64_t a = -uint64_t{16}, b = 0x8000000000000003, sum = a + i;
                EXPECT_EQ(pair(0), sum);
                EXPECT_EQ(pair(1), b + i);
                EXPECT_EQ(pair(2), i - b);
                EXPECT_EQ(pair(3), a ^ i);
                // The signed maximum. As a signed number b is nearly the lowest there is, so the
                // sum wins for each item. An unsigned maximum would take b once the sum has passed
                // 0.
                EXPECT_EQ(pair(4), sum);
                // Items are below 64, so the shift stays within what C++ defines for this type.
                // Item 63 moves all bits of -16 out and gets 0.
                EXPECT_EQ(pair(5), a << i);
                const auto number = static_cast<int64_t>(sum);
                // Signed: -16 is less than its sum with any item but 0.
                EXPECT_EQ(client.Buffer(0).Dword(16 * i + 12), i != 0 ? ~0u : 0);
                // Unsigned: for items below 16 the sum is still near the top of the range and not
                // less than b. From item 16 on it has wrapped to a small number and is less.
                EXPECT_EQ(client.Buffer(0).Dword(16 * i + 13), sum < b ? ~0u : 0);
                EXPECT_EQ(client.Buffer(0).Dword(16 * i + 14), static_cast<uint32_t>(sum));
                EXPECT_EQ(client.Buffer(0).Dword(16 * i + 15),
                          std::bit_cast<uint32_t>(static_cast<float>(number)));
            }
        }
}

// A function and its caller read them as floats in blocks of the same number. Not all lanes call it.
TEST(OpenCLNumbers, ConvertsHalvesForThoseWhoRead)
{
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(64);
            client.kernel->DeclareTemporaryRegisters(9);
            // Items whose number has the bit 4 call the function and the others go past it. r6.w
            // is written as a float, and read as a half both in the function and after the call.
            // r4.w is 4 * item + 3 and so not zero, which makes the swap put r5.x into r6.w. That
            // is the same number, so callers and the others end alike.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 4
                LoadRaw r4.xyzw = r0.x, u0
                UIntToFloat r7.xyzw = r4.yyyy
                MoveFloat half r5.x = r7.x
                UIntToFloat r6.w = r4.y
                And r3.w = v0.x, 4
                CallConditional.NonZero r3.w #1
                MoveFloat r4.yz = half r5.x
                MoveFloat r4.x = half r6.w
                StoreRaw u0.xyzw = r0.x, r4.xyzw
                Return
                Label #1
                If.NonZero r4.w
                AddInt r8.z = r4.z, 1
                Else
                AddInt r8.z = r4.z, 2
                EndIf
                SwapConditional half r6.w, null = r4.w, half r6.w, half r5.x
                Return)");
        },
        [](KernelClient& client) {
            client.groupSize = {64, 1, 1};
            std::vector<uint32_t> values(4 * 64);
            // Item 1 reads 4, 5, 6 and 7 and has to leave 5.0 in its first three dwords. The
            // largest number converted is 253, which a half has exactly.
            for (uint32_t i = 0; i < values.size(); ++i)
                values[i] = i;
            client.Buffer(0) = Surface::Buffer(values);
            client.mayCopyUndefined = true; // of those that don't call
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < values.size(); i += 4)
                for (uint32_t c = 0; c < 3; ++c)
                    EXPECT_EQ(client.Buffer(0).Dword(i + c),
                              std::bit_cast<uint32_t>(static_cast<float>(values[i + 1])));
        });
}

// Small integers are read from memory with anything above their width.
TEST(OpenCLNumbers, ComputesWithSmallIntegers)
{
    using S8 = int8_t;
    using U8 = uint8_t;
    using S16 = int16_t;
    using U16 = uint16_t;
    // The meaning gets both dwords whole, as the kernel loads them, and narrows them itself. The
    // result is wider than any type tested, so that signed and unsigned numbers can both be
    // returned as they are.
    struct Case
    {
        const char* text;
        int64_t (*meaning)(uint32_t a, uint32_t b);
    };
    // With 0x9E3779B9 as a, S8(a) is -71 and DivideInt8 gives -10, as division goes toward zero.
    // U16(a) is 31161, which leaves 3 when divided by 9; the remainder is the second destination,
    // so r3.x stands there. Comparisons are negated because true is all ones in a kernel and 1 in
    // C++.
    constexpr Case kCases[] = {
        {"AddInt8 r3.x = r1.x, r2.x", [](uint32_t a, uint32_t b) -> int64_t { return S8(a + b); }},
        {"AddUInt16 r3.x = r1.x, r2.x", [](uint32_t a, uint32_t b) -> int64_t { return U16(a + b); }},
        {"SubtractUInt8 r3.x = r1.x, r2.x", [](uint32_t a, uint32_t b) -> int64_t { return U8(a - b); }},
        {"MultiplyInt16 r3.x = r1.x, r2.x", [](uint32_t a, uint32_t b) -> int64_t { return S16(a * b); }},
        {"MultiplyAddUInt8 r3.x = r1.x, r2.x, r1.x",
         [](uint32_t a, uint32_t b) -> int64_t { return U8(a * b + a); }},
        {"DivideInt8 r3.x, r4.x = r1.x, 7", [](uint32_t a, uint32_t) -> int64_t { return S8(a) / 7; }},
        {"DivideUInt16 r4.x, r3.x = r1.x, 9", [](uint32_t a, uint32_t) -> int64_t { return U16(a) % 9; }},
        {"MaximumInt16 r3.x = r1.x, r2.x",
         [](uint32_t a, uint32_t b) -> int64_t { return std::max(S16(a), S16(b)); }},
        {"MinimumUInt8 r3.x = r1.x, r2.x",
         [](uint32_t a, uint32_t b) -> int64_t { return std::min(U8(a), U8(b)); }},
        {"CompareInt8.Less r3.x = r1.x, r2.x",
         [](uint32_t a, uint32_t b) -> int64_t { return -(S8(a) < S8(b)); }},
        {"CompareUInt16.GreaterEqual r3.x = r1.x, r2.x",
         [](uint32_t a, uint32_t b) -> int64_t { return -(U16(a) >= U16(b)); }},
        {"NegateInt8 r3.x = r1.x", [](uint32_t a, uint32_t) -> int64_t { return S8(-a); }},
        {"BitCount16 r3.x = r1.x", [](uint32_t a, uint32_t) -> int64_t { return std::popcount(U16(a)); }},
        {"Int8ToInt r3.x = r1.x", [](uint32_t a, uint32_t) -> int64_t { return S8(a); }},
        {"Int8ToUInt16 r3.x = r1.x", [](uint32_t a, uint32_t) -> int64_t { return U16(S8(a)); }},
        {"UInt16ToInt8 r3.x = r1.x", [](uint32_t a, uint32_t) -> int64_t { return S8(a); }},
        {"Int16ToFloat r3.x = r1.x\nFloatToInt r3.x = r3.x",
         [](uint32_t a, uint32_t) -> int64_t { return S16(a); }},
        {"UInt8ToDouble r4.xy = r1.x\nDoubleToInt16 r3.x = r4.xy",
         [](uint32_t a, uint32_t) -> int64_t { return U8(a); }},
    };
    constexpr uint32_t kItems = 64;
    std::vector<uint32_t> numbers;
    // The product wraps and fills bits above the small types as well. Five more than there are
    // items, because the second operand of an item is the number five places on, 20 bytes in the
    // kernel.
    for (uint32_t i = 0; i < kItems + 5; ++i)
        numbers.push_back(i * 0x9E3779B9);
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const Case& test : kCases) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << ": " << test.text);
            KernelClient client(family);
            client.DeclareItems(kItems);
            // Results go to a buffer of their own. Written over the input, they could replace a
            // number that the item five places before has yet to read.
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareTemporaryRegisters(8);
            client.Write(std::string(R"(
                ShiftLeft r0.x = v0.x, 2
                LoadRaw r1.x = r0.x, u0
                AddInt r0.y = r0.x, 20
                LoadRaw r2.x = r0.y, u0
                )") + test.text +
                         "\nStoreRaw u1.x = r0.x, r3.x");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Buffer(numbers);
            client.Buffer(1) = Surface::Zeros(4 * kItems);
            client.Run({1, 1, 1});
            // The cast keeps the lower 32 bits, so a negative result is expected with its sign
            // extended through the whole dword: -10 as 0xFFFFFFF6.
            for (uint32_t i = 0; i < kItems; ++i)
                EXPECT_EQ(client.Buffer(1).Dword(i),
                          static_cast<uint32_t>(test.meaning(numbers[i], numbers[i + 5])))
                    << std::hex << numbers[i] << " and " << numbers[i + 5];
        }
}

// Of wide and of small numbers the compiler leaves out the bits that don't matter.
TEST(OpenCLNumbers, KnowsWhichBitsMatter)
{
    // Twelve dwords for each item, the 48 bytes that the kernel steps by. The first four are the
    // input, and eleven results are stored over the beginning of the twelve.
    constexpr uint32_t kItems = 64, kValues = 12;
    std::vector<uint32_t> values;
    for (uint32_t i = 0; i < kValues * kItems; ++i) {
        const uint32_t item = i / kValues;
        // 12 is a multiple of 4, so i % 4 is the component. The second is always small and the
        // first is for every fourth item. Item 3 has 0 in both, which lets the minimum with 100
        // and the maximum with 1 go the other way than for large numbers.
        const bool isSmall = i % 4 == 1 || (i % 4 == 0 && item % 4 == 3);
        values.push_back(isSmall ? item % 3 : (i + 1) * 0x9E3779B9);
    }
    for (const RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t width : {8, 16, 32}) {
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(width);
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(12);
            // Many results use just one half of a wide number, or shift one half into the place of
            // the other, so that the compiler can drop work on the rest. The last part needs the
            // upper half: zero minus r1.z borrows, and the shift by 4 brings bits of the upper
            // half down into the lower one.
            client.Write(R"(
                MultiplyAddUInt r0.x = v0.x, 48, 0
                LoadRaw r1.xyzw = r0.x, u0
                MinimumInt64 r2.xy = r1.xy, (100, 0, 100, 0)
                UIntToInt64 r3.xy = r1.x
                MaximumInt64 r3.xy = r3.xy, (1, 0, 1, 0)
                And64 r4.xy = r1.xy, r1.zw
                ShiftRightLogical64 r4.xy = r4.xy, (32, 0, 32, 0)
                ExclusiveOr64 r4.xy = r1.xy, r4.xy
                Move r5.x = r1.y
                Move r5.y = 0
                AddInt64 r5.xy = r5.xy, r1.zw
                Move r2.y = r3.x
                Move r2.z = r4.x
                Move r2.w = r5.x
                StoreRaw u0.xyzw = r0.x, r2.xyzw
                UnpackBytes r6.x, r6.y, r6.z, r6.w = r1.x
                UIntToInt64 r7.xy = r6.y
                SubtractUInt64 r7.xy = (0, 0, 0, 0), r7.xy
                UnpackBytes r8.x, r8.y, r8.z, r8.w = r1.z
                And r9.x = v0.x, 1
                Move r10.x = -1
                If.NonZero r9.x
                    Move r8.z = r6.z
                    Move r10.x = r6.x
                EndIf
                UIntToFloat r7.z = r8.z
                CompareInt.Equal r7.w = r10.x, -1
                AddInt r0.x = r0.x, 16
                StoreRaw u0.xyzw = r0.x, r7.xyzw
                UIntToInt64 r8.xy = r1.x
                ShiftRightLogical64 r8.xy = r8.xy, (32, 0, 32, 0)
                UIntToInt64 r8.zw = r1.z
                SubtractUInt64 r8.xy = r8.xy, r8.zw
                Int64ToInt r9.z = r8.xy
                ShiftRightLogical64 r9.xy = r8.xy, (4, 0, 4, 0)
                AddInt r0.x = r0.x, 16
                StoreRaw u0.xyz = r0.x, r9.xyz)");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Buffer(values);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < kItems; ++i) {
                SCOPED_TRACE(testing::Message() << "item " << i << ", width " << width);
                const uint32_t* in = &values[kValues * i];
                const auto out = [&](uint32_t number) {
                    return client.Buffer(0).Dword(kValues * i + number);
                };
                // The upper half of a is at most 2, so a is positive also when signed.
                const uint64_t a = in[0] | uint64_t{in[1]} << 32, b = in[2] | uint64_t{in[3]} << 32;
                const auto byte = [in](uint32_t value, uint32_t number) {
                    return in[value] >> 8 * number & 0xFF;
                };
                // The kernel takes a signed minimum. The unsigned one here is the same, since
                // neither number has its top bit set.
                EXPECT_EQ(out(0), std::min<uint64_t>(a, 100));
                EXPECT_EQ(out(1), std::max(in[0], 1u));
                // The shift binds before the exclusive or, so this is in[0] ^ (in[1] & in[3]): the
                // shift brings down what the upper halves have in common.
                EXPECT_EQ(out(2), static_cast<uint32_t>(a ^ (a & b) >> 32));
                EXPECT_EQ(out(3), in[1] + in[2]);
                EXPECT_EQ(out(4), -byte(0, 1));
                // The upper half of zero minus the byte. It is all ones as soon as the byte isn't
                // 0 and a borrow goes up, and the comparison with out(4) alone wouldn't notice if
                // it were left out.
                EXPECT_EQ(out(5), byte(0, 1) != 0 ? ~0u : 0);
                // Odd items go through the branch and take the third byte of the first dword. Even
                // ones keep that of the third dword.
                EXPECT_EQ(out(6), std::bit_cast<uint32_t>(static_cast<float>(byte(i % 2 ? 0 : 2, 2))));
                // Odd items replace the -1 with a byte, at most 255, so the comparison is false
                // for them. Reading that byte with its sign would make 0xFF equal to -1.
                EXPECT_EQ(out(7), i % 2 ? 0 : ~0u);
                // A dword extended with zeros and shifted right by 32 is 0, so what remains of the
                // subtraction is the negative of in[2].
                const uint64_t difference = -uint64_t{in[2]};
                EXPECT_EQ(out(8) | uint64_t{out(9)} << 32, difference >> 4);
                EXPECT_EQ(out(10), static_cast<uint32_t>(difference));
            }
        }
}

// The next round looks at more bits of a value than that what follows its shift seems to read.
TEST(OpenCLNumbers, KeepsWordsForTheNextRound)
{
    constexpr uint32_t kItems = 32;
    std::vector<uint32_t> values;
    for (uint32_t i = 0; i < kItems; ++i)
        values.push_back((i + 1) * 0x9E3779B9);
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
        SCOPED_TRACE(static_cast<int>(family));
        KernelClient client(family);
        client.DeclareItems(kItems);
        client.kernel->DeclareTemporaryRegisters(8);
        // The conversion reads the lower 16 bits of r2.x, which after the first round are bits 8
        // to 23 of r1.x. The sum goes back into r1.x in each round, so dropping its upper bits
        // would spoil the rounds after it.
        client.Write(R"(
            ShiftLeft r0.x = v0.x, 2
            LoadRaw r1.x = r0.x, u0
            Move r2.x = r1.x
            Move r3.x = 0
            And r4.x = v0.x, 7
            Loop
                Int16ToInt r5.x = r2.x
                AddInt r3.x = r3.x, r5.x
                BreakConditional.Zero r4.x
                AddInt r4.x = r4.x, -1
                AddInt r1.x = r1.x, r3.x
                ShiftRightLogical r2.x = r1.x, 8
            EndLoop
            StoreRaw u0.x = r0.x, r3.x)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        client.groupSize = {kItems, 1, 1};
        client.Buffer(0) = Surface::Buffer(values);
        client.Run({1, 1, 1});
        for (uint32_t i = 0; i < kItems; ++i) {
            // In the first round the value is read as it is, without the shift. Item 0 has no
            // further round and ends with the lower word of 0x9E3779B9, 0x79B9, which is 31161.
            uint32_t value = values[i], shifted = value, sum = 0;
            // Leaves in the middle, after the sum and before the next shift, as BreakConditional
            // does. An item goes through (i & 7) + 1 rounds, one to eight, so the lanes of one
            // thread leave at different times.
            for (uint32_t left = i & 7;; --left) {
                sum += static_cast<uint32_t>(static_cast<int16_t>(shifted));
                if (left == 0)
                    break;
                value += sum;
                shifted = value >> 8;
            }
            EXPECT_EQ(client.Buffer(0).Dword(i), sum) << i;
        }
    }
}

// Every second item continues where it could go on, and comes to the condition without what stands in front.
TEST(OpenCLNumbers, LoopsAskSmallIntegers)
{
    constexpr uint32_t kItems = 40;
    // All three go round five times. The first two count r1.x down from 5 and ask whether it is
    // zero, one before the round and one after it. The third counts r5.x up to r2.x.
    constexpr std::pair<const char*, const char*> kLoops[] = {
        {"WhileLoop.NonZero half r1.x", "EndWhileLoop"},
        {"RepeatLoop", "EndRepeatLoop.Zero half r1.x"},
        {"CountedLoop r5.x = 0, half r2.x, 1", "EndCountedLoop"},
    };
    for (const auto& [begin, end] : kLoops) {
        SCOPED_TRACE(begin);
        ForEachKernel(
            [&](KernelClient& client) {
                client.DeclareItems(kItems);
                client.kernel->DeclareTemporaryRegisters(7);
                // Adding 65536 to a half changes nothing in its 16 bits, so r2.x must still be
                // read as 5 and not as 65541. Adding 65535 takes one away in the same manner. Each
                // round adds 1 to r3.x, and even items, which don't continue early, add another
                // 100. In the last round r1.x is 0 and r3.x is above it, so r6.x adds 0 at the
                // end.
                client.Write(std::string(R"(
                    Move half r1.x = 5
                    AddInt half r2.x = half r1.x, 65536
                    Move r3.x = 0
                    And r4.x = v0.x, 1
                    )") + begin +
                             R"(
                        AddInt r3.x = r3.x, 1
                        AddInt half r1.x = half r1.x, 65535
                        CompareInt.Less r6.x = r3.x, half r1.x
                        ContinueConditional.NonZero r4.x
                        AddInt r3.x = r3.x, 100
                    )" + end +
                             R"(
                    ShiftLeft r0.x = v0.x, 2
                    AddInt r3.x = r3.x, r6.x
                    StoreRaw u0.x = r0.x, r3.x)");
            },
            [&](KernelClient& client) {
                client.RunItems(kItems);
                // Five rounds of 1 for odd items and five of 101 for even ones. A round too many
                // or too few, or a condition read with bits above the half, gives another sum.
                for (uint32_t i = 0; i < kItems; ++i)
                    EXPECT_EQ(client.Buffer(0).Dword(i), i % 2 ? 5u : 505u) << i;
            });
    }
}

} // namespace
} // namespace OXA
