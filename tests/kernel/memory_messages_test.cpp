// Buffers, typed surfaces and memory hold what messages put there, and nothing else.
#include "kernel/messages.h"

#include <gmock/gmock.h>

#include <numeric>

namespace OXA::TestTools {
namespace {

using testing::HasSubstr;

// Counts upwards from first in equal steps: Numbers(8, 4, 4) is 4, 8 and so on to 32. Sums wrap
// around at 32 bits.
std::vector<uint32_t> Numbers(unsigned count, uint32_t first = 0, uint32_t step = 1)
{
    std::vector<uint32_t> numbers(count);
    for (uint32_t i = 0; i < count; ++i)
        numbers[i] = first + i * step;
    return numbers;
}

// Type and place of a data port's message by family.
struct Port
{
    unsigned target;
    // Already shifted to its place in the descriptor, ready to be combined with the other fields.
    uint32_t type;
};
// Family A's port is passed in complete, with its type shifted, while the type for the other
// families comes as a bare number and is shifted here. Mixing up the two forms would shift a type
// twice or not at all.
Port Untyped(Family family, Port ofA, uint32_t type)
{
    return family == Family::A ? ofA : Port{12, type << 14};
}

constexpr uint32_t kEight = 2 << 12, kSixteen = 1 << 12;
constexpr uint32_t kBinding = 3;

// Reads first and then writes through the same addresses, in one or two registers of channels, for
// surfaces with a stride and without. The read is checked before the write changes the surface.
TEST(MemoryMessages, ReadAndWriteComponentsOfEnabledChannels)
{
    for (Family family : kFamilies)
        for (unsigned r : {1, 2})
            for (bool isStructured : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << static_cast<int>(family) << ", registers " << r << ", " << isStructured);
                // Bits of the mask that are set stand for channels that take part. With one
                // register only the low byte 0xC3 matters, which is channels 0, 1, 6 and 7.
                const uint32_t lanes = r == 1 ? kEight : kSixteen, channels = 0xA5C3;
                constexpr uint32_t kSkipY = 2 << 8;
                SharedUnits units;
                units.surfaces[kBinding] = Surface::Structured(Numbers(256, 1000), isStructured ? 32 : 0);
                // Element i, byte 16 of 32; or the byte itself.
                Registers payload;
                // Both forms lead channel n to dword 8 * n + 4. With a stride the payload has the
                // element's index and then byte 16 within it; without one it has the sum, 32 * n +
                // 16. All registers of indices come before those of offsets.
                for (unsigned i = 0; i < r; ++i)
                    payload.push_back(isStructured ? Numbers(8, 8 * i) : Numbers(8, 256 * i + 16, 32));
                for (unsigned i = 0; isStructured && i < r; ++i)
                    payload.push_back(std::vector<uint32_t>(8, 16));

                const Port read = Untyped(family, {10, 5 << 14}, 1);
                // Bits 8 to 11 name components to leave out. Here y and w are missing, so x and z
                // come back, each in r registers.
                const NativeThread after =
                    Send(units, family, read.target,
                         read.type | kBinding | lanes | kSkipY | 8 << 8 | Returns(2 * r), payload,
                         {.size = 8 * r, .channels = channels});
                // Components follow one another, each with all its channels. With two registers, z
                // of channel 10 is dword 2 of the fourth response register and holds 1004 + 80 + 2
                // = 1086. Channels that are switched off must leave the response as it was.
                for (unsigned lane = 0; lane < 8 * r; ++lane)
                    for (unsigned i = 0; i < 2; ++i)
                        EXPECT_EQ(after.Register(kResponse + i * r + lane / 8)[lane % 8],
                                  channels >> lane & 1 ? 1004 + 8 * lane + 2 * i : kUntouched);

                // The data go behind the addresses that are already there: three components of r
                // registers each, with 100 * component + channel as the value.
                for (unsigned i = 0; i < 3 * r; ++i)
                    payload.push_back(Numbers(8, 100 * (i / r) + 8 * (i % r)));
                const Port write = Untyped(family, {10, 13 << 14}, 9);
                Send(units, family, write.target, write.type | kBinding | lanes | kSkipY, payload,
                     {.size = 8 * r, .channels = channels});
                // Since y is left out of the message, its dword keeps the old number, and the
                // three values land at distances 0, 2 and 3 from the address. Comparing the whole
                // surface also catches stray writes.
                std::vector<uint32_t> expected = Numbers(256, 1000);
                for (unsigned lane = 0; lane < 8 * r; ++lane)
                    if (channels >> lane & 1)
                        for (unsigned i = 0; i < 3; ++i)
                            expected[8 * lane + 4 + (i ? i + 1 : 0)] = 100 * i + lane;
                EXPECT_EQ(units.surfaces[kBinding].Dwords(), expected);
            }
}

// Without a lane count in the descriptor, a register holds two objects, each with its index and
// offset in its first two dwords.
TEST(MemoryMessages, ServeTwoObjectsOfFourComponents)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        units.surfaces[kBinding] = Surface::Structured(Numbers(64), 32);
        // With a stride of 32 bytes, element 2 at byte 4 is 68, or dword 17, and element 5 at byte
        // 16 is 176, or dword 44.
        const std::vector<uint32_t> address = {2, 4, 0, 0, 5, 16, 0, 0};
        const Port read = Untyped(family, {10, 5 << 14}, 1);
        NativeThread after =
            Send(units, family, read.target, read.type | kBinding | 8 << 8 | Returns(1), {address});
        EXPECT_THAT(after.Register(kResponse),
                    testing::ElementsAre(17, 18, 19, kUntouched, 44, 45, 46, kUntouched));
        if (family == Family::A)
            continue;
        // Mask 0xC leaves x and y, so the first object stores 70 and 71 and the second 74 and 75.
        // The numbers 72, 73, 76 and 77 are not used.
        Send(units, family, 12, 9 << 14 | kBinding | 0xC << 8, {address, Numbers(8, 70)});
        constexpr uint32_t kCompareExchange = 14, kReturn = 32;
        // Each object gives the value to compare and then the new one. The first finds its 70 and
        // stores 200; the second expects 1, finds 74 and changes nothing. Both get back what was
        // there before.
        after = Send(units, family, 12, 3 << 14 | kBinding | (kCompareExchange | kReturn) << 8 | Returns(1),
                     {address, {70, 200, 0, 0, 1, 300, 0, 0}});
        std::vector<uint32_t> expected = Numbers(64);
        expected[17] = 200;
        expected[18] = 71;
        expected[44] = 74;
        expected[45] = 75;
        EXPECT_EQ(units.surfaces[kBinding].Dwords(), expected);
        EXPECT_EQ(after.Register(kResponse)[0], 70u);
        EXPECT_EQ(after.Register(kResponse)[4], 74u);
    }
}

TEST(MemoryMessages, CombineAtomically)
{
    struct Case
    {
        uint32_t operation;
        std::vector<uint32_t> operands;
        uint32_t start, expected;
        // Set where the answer is the value after the operation instead of the one before it.
        bool returnsNew = false;
    };
    // ~0u tells signed from unsigned: operations 10 and 11 take it as -1, so 3 is the larger,
    // while 12 and 13 take it as the largest number. Operations 7 and 8 wrap around, ~0u + 3
    // giving 2 and 2 - 3 giving ~0u. Operation 14 appears twice, once with a matching first
    // operand and once without.
    const Case cases[] = {
        {1, {0x0F}, 0x3C, 0x0C}, {2, {0x0F}, 0x30, 0x3F}, {3, {0x0F}, 0x3C, 0x33}, {4, {9}, 5, 9},
        {5, {}, 5, 6},           {6, {}, 5, 4},           {7, {3}, ~0u, 2},        {8, {3}, 2, ~0u},
        {10, {3}, ~0u, 3},       {11, {3}, ~0u, ~0u},     {12, {3}, ~0u, ~0u},     {13, {3}, ~0u, 3},
        {14, {5, 8}, 5, 8},      {14, {6, 8}, 5, 5},      {15, {}, 5, 4, true},
    };
    for (Family family : kFamilies)
        for (const Case& c : cases)
            for (bool returns : {false, true}) {
                SCOPED_TRACE(testing::Message() << static_cast<int>(family) << ", operation " << c.operation);
                SharedUnits units;
                // The zeros on both sides show whether an operation touches more than its own
                // dword.
                units.surfaces[kBinding] = Surface::Buffer({0, c.start, 0});
                Registers payload = {std::vector<uint32_t>(8, 4)};
                for (uint32_t operand : c.operands)
                    payload.push_back(std::vector<uint32_t>(8, operand));
                const Port port = Untyped(family, {10, 6 << 14}, 2);
                const uint32_t control = c.operation | 16 | (returns ? 32 : 0);
                // All channels have the same address, but only channel 2 is enabled, so the
                // operation happens once. Its answer belongs in dword 2, and without the bit 32 in
                // the control nothing may come back.
                const NativeThread after =
                    Send(units, family, port.target,
                         port.type | kBinding | control << 8 | (returns ? Returns(1) : 0), payload,
                         {.channels = 4});
                EXPECT_EQ(units.surfaces[kBinding].Dwords(), (std::vector<uint32_t>{0, c.expected, 0}));
                EXPECT_EQ(after.Register(kResponse)[2], !returns       ? kUntouched
                                                        : c.returnsNew ? c.expected
                                                                       : c.start);
            }
}

TEST(MemoryMessages, LetEveryChannelCountOnItsOwn)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        units.surfaces[kBinding] = Surface::Buffer({10});
        const Port port = Untyped(family, {10, 6 << 14}, 2);
        // Channels 0 and 15 both increment the dword at address 0. They do so one after the other
        // in the order of channels: the first gets 10, the second 11, and 12 remains.
        const NativeThread after =
            Send(units, family, port.target, port.type | kBinding | (5 | 32) << 8 | Returns(2),
                 {std::vector<uint32_t>(8), std::vector<uint32_t>(8)}, {16, 0, 0x8001});
        EXPECT_EQ(units.surfaces[kBinding].Dword(0), 12u);
        EXPECT_EQ(after.Register(kResponse)[0], 10u);
        EXPECT_EQ(after.Register(kResponse + 1)[7], 11u);
    }
}

// A pixel that was discarded takes no part, although its channel is enabled.
TEST(MemoryMessages, CountOnlyPixelsOfTheHeader)
{
    for (Family family : {Family::B, Family::C, Family::D})
        for (bool isShifted : {false, true}) {
            SharedUnits units;
            units.surfaces[kBinding].counter = 7;
            units.readsLowPixelMask = isShifted;
            // The last dword of the header marks pixels 0 and 2, either in its low byte or in the
            // one above, as readsLowPixelMask says.
            const std::vector<uint32_t> header = {0, 0, 0, 0, 0, 0, 0, isShifted ? 0x05u : 0x0500u};
            // The message runs on channels 8 to 15, all enabled, yet only the two marked pixels
            // count. They get 7 and 8, the counter ends at 9, and the other dwords of the response
            // stay untouched.
            const NativeThread after =
                Send(units, family, 12, 11 << 14 | kBinding | (5 | 16 | 32) << 8 | kHeader | Returns(1),
                     {header}, {.quarter = 1, .channels = 0xFF00});
            EXPECT_EQ(units.surfaces[kBinding].counter, 9u);
            EXPECT_THAT(after.Register(kResponse),
                        testing::ElementsAre(7, kUntouched, 8, kUntouched, kUntouched, kUntouched, kUntouched,
                                             kUntouched));
        }
}

TEST(MemoryMessages, CombineFloatsAtomically)
{
    // Negative numbers tell float order from integer order: the bits of -0.5 are smaller than
    // those of -1, so an integer maximum would keep -1. The exchange compares -0 with +0, which
    // are equal as floats although their bits differ.
    constexpr uint32_t kMaximum = 1, kMinimum = 2, kExchangeEqual = 3;
    SharedUnits units;
    units.surfaces[kBinding] = Surface::Buffer(Dwords({-1, -1, 0}));
    const auto combine = [&](uint32_t operation, uint32_t address, std::vector<float> operands) {
        Registers payload = {std::vector<uint32_t>(8, address)};
        for (float operand : operands)
            payload.push_back(std::vector<uint32_t>(8, Bits(operand)));
        Send(units, Family::D, 12, 27 << 14 | kBinding | (operation | 16) << 8, payload, {.channels = 1});
    };
    combine(kMaximum, 0, {-0.5f});
    combine(kMinimum, 4, {-2});
    combine(kExchangeEqual, 8, {-0.0f, 5});
    EXPECT_EQ(units.surfaces[kBinding].Dwords(), Dwords({-0.5f, -2, 5}));
}

// Coordinates, and a mask of pixels in the header.
TEST(MemoryMessages, ReachTexelsOfTypedSurfaces)
{
    for (Family family : kFamilies)
        for (bool isUpper : {false, true}) {
            // Each round uses one half of a sixteen-channel mask. The descriptor says which half,
            // in a field that lies elsewhere for family A, and the header has its seven pixels in
            // the matching byte.
            const bool isA = family == Family::A;
            SharedUnits units;
            units.surfaces[kBinding] = Surface::Typed({16, 3});
            const std::vector<uint32_t> header = {0, 0, 0, 0, 0, 0, 0, isUpper ? 0x7F00u : 0x7Fu};
            const uint32_t half = isA ? isUpper << 13 : isUpper ? 2 << 12 : 1 << 12;
            Registers payload = {header, Numbers(8), std::vector<uint32_t>(8, 2)};
            for (unsigned c = 0; c < 4; ++c)
                payload.push_back(Numbers(8, 10 * c));
            // Two masks work together here: channel 0 is switched off by the message's channels
            // and channel 7 by the header, so texels 1 to 6 are written.
            Send(units, family, isA ? 5 : 12, 13 << 14 | kBinding | half | kHeader, payload,
                 {.channels = 0xFE});
            // What remains is the header and the two coordinates, since a read carries no data.
            payload.resize(3);
            const NativeThread after =
                Send(units, family, isA ? 5 : 12, 5 << 14 | kBinding | half | 5 << 8 | kHeader | Returns(2),
                     payload);
            for (unsigned lane = 0; lane < 8; ++lane)
                for (unsigned i = 0; i < 2; ++i) {
                    // Row 2 of a surface 16 texels wide begins at texel 32, and a texel has four
                    // dwords. The read leaves out x and z, so i stands for y and w; channel 3
                    // finds 10 * 3 + 3 = 33 in w. Channel 0 does read, and finds 0, while channel
                    // 7 gets no answer.
                    const uint32_t stored = lane && lane < 7 ? 10 * (2 * i + 1) + lane : 0;
                    EXPECT_EQ(units.surfaces[kBinding].Dword(4 * (32 + lane) + 2 * i + 1), stored);
                    EXPECT_EQ(after.Register(kResponse + i)[lane], lane == 7 ? kUntouched : stored);
                }
        }
}

TEST(MemoryMessages, MoveBytesWordsAndDwords)
{
    for (Family family : kFamilies)
        for (uint32_t code : {0, 1, 2}) {
            // Four bytes need a case of their own because shifting a 32-bit number by 32 is
            // undefined.
            const uint32_t size = 1 << code, mask = size == 4 ? ~0u : (1u << 8 * size) - 1;
            SharedUnits units;
            units.surfaces[kBinding] = Surface::Zeros(64);
            // Every byte of the data has its top bit set, so a read that extended the sign would
            // be noticed: the byte of channel 0 must come back as 0x84.
            const Registers payload = {Numbers(8, 4, 4), Numbers(8, 0x81828384, 0x01010101)};
            Send(units, family, 10, 12 << 14 | kBinding | code << 10, payload, {.channels = 0x7F});
            const NativeThread after =
                Send(units, family, 10, 4 << 14 | kBinding | code << 10 | Returns(1), {payload[0]});
            for (unsigned lane = 0; lane < 8; ++lane) {
                const uint32_t expected = lane < 7 ? payload[1][lane] & mask : 0;
                EXPECT_EQ(units.surfaces[kBinding].Dword(1 + lane), expected);
                EXPECT_EQ(after.Register(kResponse)[lane], expected);
            }
        }
}

TEST(MemoryMessages, MoveBlocksAndPairs)
{
    constexpr uint32_t kTwoRegisters = 3, kFourRows = 2;
    for (Family family : kFamilies) {
        SharedUnits units;
        units.surfaces[kBinding] = Surface::Buffer(Numbers(128));
        // The offset in dword 2 counts blocks of 16 bytes for this message, so 5 means byte 80 or
        // dword 20. Two registers then hold dwords 20 to 35.
        const std::vector<uint32_t> header = {0, 0, 5, 0, 0, 0, 0, 0};
        NativeThread after = Send(units, family, 10, kBinding | kTwoRegisters << 8 | kHeader | Returns(2),
                                  {header}, {.size = 16, .channels = 0xFFFF});
        EXPECT_EQ(after.Register(kResponse)[0], 20u);
        EXPECT_EQ(after.Register(kResponse + 1)[7], 35u);
        // This message takes its offset in bytes: 20 is dword 5. Four dwords come back, and the
        // second half of the register is left alone.
        after =
            Send(units, family, 9, 1 << 14 | kBinding | kHeader | Returns(1), {{0, 0, 20, 0, 0, 0, 0, 0}});
        EXPECT_THAT(after.Register(kResponse),
                    testing::ElementsAre(5, 6, 7, 8, kUntouched, kUntouched, kUntouched, kUntouched));
        // Each half of the register reads four rows of four dwords, one row to a response
        // register. Block 1 begins at dword 4, so its last row is 16 to 19; block 8 begins at 32
        // and ends with 44 to 47.
        after = Send(units, family, 10, 2 << 14 | kBinding | kFourRows << 8 | Returns(4),
                     {{1, 1, 1, 1, 8, 8, 8, 8}});
        EXPECT_THAT(after.Register(kResponse + 3), testing::ElementsAre(16, 17, 18, 19, 44, 45, 46, 47));

        Send(units, family, 10, 8 << 14 | kBinding | kTwoRegisters << 8 | kHeader,
             {header, Numbers(8, 500), Numbers(8, 508)});
        // The halves write to blocks 0 and 30, which are dwords 0 and 120. The mask 0x7E drops the
        // first and the last channel, so 600 and 607 are not stored.
        Send(units, family, 10, 10 << 14 | kBinding, {{0, 0, 0, 0, 30, 30, 30, 30}, Numbers(8, 600)},
             {.channels = 0x7E});
        std::vector<uint32_t> expected = Numbers(128);
        std::iota(expected.begin() + 20, expected.begin() + 36, 500);
        std::iota(expected.begin() + 1, expected.begin() + 4, 601);
        std::iota(expected.begin() + 120, expected.begin() + 123, 604);
        EXPECT_EQ(units.surfaces[kBinding].Dwords(), expected);
    }
}

// A thread's own memory lies where its header says, for spilled registers as for arrays.
TEST(MemoryMessages, ShareScratchMemory)
{
    constexpr uint32_t kBase = 0x12400, kScratch = 1 << 18, kWrite = 1 << 17;
    for (Family family : kFamilies) {
        SharedUnits units;
        units.memory[kBase].resize(1024);
        const uint32_t binding = IsNew(family) ? 253 : 255;
        // The header carries the base together with low bits, 0x123, that must not shift the
        // address.
        std::vector<uint32_t> header = {0, 0, 0, 0, 0, kBase | 0x123, 0, 0};
        // Eight dwords go to spilled register 3, at byte 96. Channel 2 is switched off, so dword
        // 26 keeps its 0 and the later read finds a gap between 41 and 43.
        Send(units, family, 10, kScratch | kWrite | 3 | kHeader, {header, Numbers(8, 40)},
             {.channels = 0xFB});
        // Spilled register 3 begins at dword 24.
        NativeThread after = Send(units, family, 10, 3 << 14 | binding | 2 << 8 | kHeader | Returns(1),
                                  {header, Numbers(8, 23)});
        EXPECT_THAT(after.Register(kResponse), testing::ElementsAre(0, 40, 41, 0, 43, 44, 45, 46));
        // An offset in the header is added to that of each channel, here in dwords: channel 0 now
        // reads 23 + 1 = 24 and finds 40.
        header[2] = 1;
        after = Send(units, family, 10, 3 << 14 | binding | 2 << 8 | kHeader | Returns(1),
                     {header, Numbers(8, 23)});
        EXPECT_EQ(after.Register(kResponse)[0], 40u);
    }
}

TEST(MemoryMessages, TakeWideAddresses)
{
    // The base does not fit in 32 bits: its upper dword is 7 and its lower one 0.
    constexpr uint64_t kBase = 0x7'0000'0000;
    for (Family family : {Family::C, Family::D}) {
        SharedUnits units;
        units.memory[kBase].resize(256);
        std::vector<uint32_t> low, high;
        for (unsigned lane = 0; lane < 8; ++lane) {
            // An address takes two dwords, the lower first, so a register has room for four
            // channels and eight need two registers.
            auto& half = lane < 4 ? low : high;
            half.push_back(lane * 16);
            half.push_back(7);
        }
        Send(units, family, 12, 25u << 14 | 255 | kEight | 0xC << 8,
             {low, high, Numbers(8, 5), Numbers(8, 50)});
        NativeThread after =
            Send(units, family, 12, 17u << 14 | 255 | kEight | 0xD << 8 | Returns(1), {low, high});
        EXPECT_THAT(after.Register(kResponse), testing::ElementsAreArray(Numbers(8, 50)));
        // The atomic operation adds channel + 1 and returns the old 5 + channel. Channel 1 leaves
        // 6 + 2 = 8 at byte 16, and the block read below then finds this 8 with the untouched 51
        // behind it.
        after =
            Send(units, family, 12, 18u << 14 | 255 | (7 | 32) << 8 | Returns(1), {low, high, Numbers(8, 1)});
        EXPECT_THAT(after.Register(kResponse), testing::ElementsAreArray(Numbers(8, 5)));
        after = Send(units, family, 12, 20u << 14 | 255 | 2 << 8 | kHeader | Returns(1),
                     {{16, 7, 0, 0, 0, 0, 0, 0}});
        EXPECT_EQ(after.Register(kResponse)[0], 8u);
        EXPECT_EQ(after.Register(kResponse)[1], 51u);
    }
}

// FamD: the stride of an element stands in the descriptor, or the header.
TEST(MemoryMessages, FindElementsOfSharedMemoryByTheirStride)
{
    SharedUnits units;
    units.surfaces[units.sharedMemory] = Surface::Buffer(Numbers(64));
    // Elements 0 to 7 are found at dwords 0, 3, 6 and so on, a stride of 12 bytes, one more than
    // the 11 in the descriptor.
    NativeThread after =
        Send(units, Family::D, 4, 1 << 15 | kEight | 0xE << 8 | 0x80 | 11 | Returns(1), {Numbers(8)});
    EXPECT_THAT(after.Register(kResponse), testing::ElementsAreArray(Numbers(8, 0, 3)));
}

TEST(MemoryMessages, MoveRectangles)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        Surface& surface = units.surfaces[kBinding] = Surface::Zeros(256);
        surface.pitch = 32;
        // The byte in row y and column x holds 32 * y + x, so a value read tells where it came
        // from.
        std::iota(surface.bytes.begin(), surface.bytes.end(), 0);
        const std::vector<uint32_t> header = {9, 2, 1 << 16 | 5, 0, 0, 0, 0, 0}; // 6 bytes, 2 rows
        const uint32_t target = IsNew(family) ? 12 : 4;
        // The rectangle begins at 2 * 32 + 9 = 73, or 0x49. A row of 6 bytes is filled up to 8 in
        // the response, so the second row, from 105 or 0x69, starts at dword 2.
        const NativeThread after =
            Send(units, family, target, 4 << 14 | kBinding | kHeader | Returns(1), {header});
        EXPECT_EQ(after.Register(kResponse)[0], 0x4C4B4A49u);
        EXPECT_EQ(after.Register(kResponse)[2], 0x6C6B6A69u);
        Send(units, family, family == Family::A ? 5 : 12, 10 << 14 | kBinding | kHeader,
             {header, std::vector<uint32_t>(8, 0x11111111)});
        // Columns 9 to 14 are written. The bytes just before and just after them, 72 and 111, must
        // survive.
        EXPECT_EQ(surface.bytes[2 * 32 + 8], 72);
        EXPECT_EQ(surface.bytes[3 * 32 + 14], 0x11);
        EXPECT_EQ(surface.bytes[3 * 32 + 15], 111);
    }
}

TEST(MemoryMessages, AreRefusedForWhatIsWrongWithThem)
{
    struct Case
    {
        const char* refusal;
        // From here on a case is a message as Send takes it; the refusal needs to be only part of
        // the text that comes back.
        unsigned target;
        uint32_t descriptor;
        Registers payload;
    };
    const std::vector<uint32_t> zero(8);
    const uint32_t read = 1 << 14 | kBinding | kEight | 0xE << 8;
    // Most cases change one thing about the same valid read: the address, the binding, the number
    // of registers expected or the payload. An empty register in a payload is one that nobody has
    // written, which is refused for addresses and for data alike.
    const Case cases[] = {
        {"out of bounds: 4 bytes at 400 of binding-table index 3, which has 64",
         12,
         read | Returns(1),
         {Numbers(8, 400)}},
        {"binding-table index 4, which has no buffer", 12, (read + 1) | Returns(1), {zero}},
        {"answered 1 registers, the descriptor expects 2", 12, read | Returns(2), {zero}},
        {"the payload has 3 registers and takes 1", 12, read | Returns(1), {zero, zero, zero}},
        {"two addresses for a buffer without a stride", 12, read | Returns(1), {zero, zero}},
        {"payload register 0, which nothing has written", 12, read | Returns(1), {{}}},
        {"payload register 1, which nothing has written",
         12,
         9 << 14 | kBinding | kEight | 0xE << 8,
         {zero, {}}},
        {"the message needs a header", 10, kBinding | 2 << 8 | Returns(1), {zero}},
        {"atomic operation 0 has no meaning", 12, 2 << 14 | kBinding | 16 << 8, {zero, zero}},
        {"target 12 knows no such message", 12, 15 << 14 | kBinding, {zero}},
        {"bytes of memory at 4096", 12, 1 << 14 | 255 | kEight | 0xE << 8 | Returns(1), {Numbers(8, 4096)}},
    };
    for (const Case& c : cases) {
        SharedUnits units;
        units.surfaces[kBinding] = Surface::Zeros(64);
        EXPECT_THAT(Refusal([&] { Send(units, Family::B, c.target, c.descriptor, c.payload); }),
                    HasSubstr(c.refusal));
    }
    // A client may ask for buffers that forgive.
    SharedUnits units;
    units.surfaces[kBinding] = Surface::Zeros(64);
    units.forgivesBounds = true;
    // The addresses run from 60 to 88, and the buffer ends at 64. Channel 0 reads the last dword,
    // and the other seven are counted and get 0.
    const NativeThread after = Send(units, Family::B, 12, read | Returns(1), {Numbers(8, 60, 4)});
    EXPECT_EQ(after.Register(kResponse)[1], 0u);
    EXPECT_EQ(units.outOfRange, 7u);
}

// Values of disabled channels may lie in registers that nobody has written.
TEST(MemoryMessages, AskOnlyEnabledChannels)
{
    SharedUnits units;
    units.surfaces[kBinding] = Surface::Buffer(Numbers(16));
    // The message is sixteen channels wide, but only the first eight are enabled. The second
    // address register is empty and must not cause a refusal, and the second response register
    // stays as it was.
    const NativeThread after =
        Send(units, Family::C, 12, 1 << 14 | kBinding | kSixteen | 0xE << 8 | Returns(2),
             {Numbers(8, 0, 4), {}}, {.size = 16, .channels = 0xFF});
    EXPECT_EQ(after.Register(kResponse)[7], 7u);
    EXPECT_EQ(after.Register(kResponse + 1)[0], kUntouched);
}

TEST(MemoryMessages, ComeInTwoParts)
{
    SharedUnits units;
    units.surfaces[kBinding] = Surface::Zeros(64);
    // Register 10 holds the addresses, and registers 20 and 21 the two components, so the parts
    // need not lie side by side. Channel 7 writes 5 + 7 = 12 at byte 56 and 50 + 7 = 57 behind it.
    Code(Family::D)
        .SplitSend(12, 0, 10, 20, 2, 9 << 14 | kBinding | kEight | 0xC << 8 | 1 << 25)
        .Run({{10, Numbers(8, 0, 8)}, {20, Numbers(8, 5)}, {21, Numbers(8, 50)}}, units.Target());
    EXPECT_EQ(units.surfaces[kBinding].Dword(14), 12u);
    EXPECT_EQ(units.surfaces[kBinding].Dword(15), 57u);
}

TEST(MemoryMessages, TakeTheirDescriptorFromARegister)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        units.surfaces[kBinding] = Surface::Buffer(Numbers(16));
        const Port port = Untyped(family, {10, 5 << 14}, 1);
        Code code(family);
        // The first instruction adds the binding from register 5 to the rest of the descriptor,
        // whose low bits are free for it. It must run before the send, which takes its descriptor
        // from that sum.
        const NativeThread after =
            code.Op(64, 1, A(0x10),
                    {R(5, U32, 0, 0), I(port.type | kEight | 0xE << 8 | Returns(1) | 1 << 25)},
                    {.noMask = true})
                .Op(49, 8, R(30, U32), {R(6, U32, 0, 0), A(0x10)}, {.function = port.target})
                .Run({{5, {kBinding}}, {6, Numbers(8, 0, 4)}}, units.Target());
        EXPECT_EQ(after.Register(30)[5], 5u);
    }
}

} // namespace
} // namespace OXA::TestTools
