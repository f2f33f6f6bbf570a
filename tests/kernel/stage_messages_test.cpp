// Output targets, interpolation weights and the data of stages.
#include "kernel/messages.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The operation stands from bit 14 up and the binding-table index in the lowest bits, which is why
// the writes below are expected with .binding = 7.
constexpr uint32_t kOutput = 12 << 14 | 7; // binding-table index 7
// The layouts of the colours are counted from bit 8. kWide is zero, so naming it in a send changes
// no bit and only says which layout is meant. kLast is bit 12, apart from those numbers, and can
// be combined with any of them.
constexpr uint32_t kWide = 0 << 8, kReplicated = 1 << 8, kDualHigh = 3 << 8, kNarrow = 4 << 8,
                   kLast = 16 << 8;

// A register whose eight channels hold the same float, so that a result tells which register it
// came from.
std::vector<uint32_t> All(float value) { return std::vector<uint32_t>(8, Bits(value)); }

TEST(OutputWrites, CarryTheColoursOfEnabledPixels)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        Registers payload;
        for (unsigned i = 0; i < 8; ++i)
            payload.push_back(All(static_cast<float>(i)));
        // Only channels 0 and 15 are enabled, so two pixels are written. With sixteen channels
        // each component takes two registers, the second for channels 8 to 15: pixel 15 finds its
        // components in registers 1, 3, 5 and 7.
        Send(units, family, 5, kOutput | kWide | kLast, payload, {.size = 16, .channels = 0x8001});
        PixelWrite expected{
            .binding = 7, .pixel = 15, .color = {Bits(1), Bits(3), Bits(5), Bits(7)}, .isLastTarget = true};
        ASSERT_EQ(units.pixels.size(), 2u);
        EXPECT_EQ(units.pixels[1], expected);

        payload.resize(4);
        // Eight channels need one register for each component, so four are enough. Mask 2 enables
        // channel 1 alone.
        Send(units, family, 5, kOutput | kNarrow, payload, {.channels = 2});
        expected = {.binding = 7, .pixel = 1, .color = {0, Bits(1), Bits(2), Bits(3)}};
        EXPECT_EQ(units.pixels.back(), expected);

        // One register serves all pixels: its first four values are the colour, so pixel 3 gets 4,
        // 5, 6, 7 and not just the element of its own channel.
        Send(units, family, 5, kOutput | kReplicated, {Dwords({4, 5, 6, 7, 0, 0, 0, 0})},
             {.size = 16, .channels = 8});
        expected = {.binding = 7, .pixel = 3, .color = {Bits(4), Bits(5), Bits(6), Bits(7)}};
        EXPECT_EQ(units.pixels.back(), expected);
    }
}

// The header names the target and the pixels, and tells of the first target's alpha.
TEST(OutputWrites, CarryWhatStandsBesideTheColours)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        // The descriptor doesn't say that the payload holds these values. The units know it, and
        // the registers must follow in this order: header, alpha, coverage, colours, depth,
        // stencil.
        units.pixelValues = {.coverage = true, .depth = true, .stencil = true};
        // Bit 11 of the first dword announces the alpha, and the third dword is the target. The
        // last dword is a mask of pixels: 0x84 allows 2 and 7, the send enables channels 0 to 6,
        // so only pixel 2 is left.
        Registers payload = {{1 << 11, 0, 4, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 0, 0, 0x84}};
        payload.push_back(All(0.5f));                                                    // alpha
        // Coverage takes 16 bits a pixel: pixel 2 is the lower half of the second dword,
        // 0x00040003, hence 3.
        payload.push_back({0x00020001, 0x00040003, 0x00060005, 0x00080007, 0, 0, 0, 0}); // coverage
        for (unsigned i = 0; i < 4; ++i)
            payload.push_back(All(static_cast<float>(i)));
        payload.push_back(All(0.75f));                                 // depth
        // Stencil takes a byte a pixel: pixel 2 is the third byte from the bottom of 0x13121110,
        // hence 0x12.
        payload.push_back({0x13121110, 0x17161514, 0, 0, 0, 0, 0, 0}); // stencil
        Send(units, family, 5, kOutput | kNarrow | kHeader, payload, {.channels = 0x7F});
        const PixelWrite expected{.binding = 7,
                                  .target = 4,
                                  .pixel = 2,
                                  .color = {0, Bits(1), Bits(2), Bits(3)},
                                  .sourceAlpha = Bits(0.5f),
                                  .coverage = 3,
                                  .depth = Bits(0.75f),
                                  .stencil = 0x12};
        EXPECT_THAT(units.pixels, ElementsAre(expected));
    }
}

TEST(OutputWrites, CarryTwoSetsOfColoursAndHalves)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        Registers payload;
        for (unsigned i = 0; i < 8; ++i)
            payload.push_back(All(static_cast<float>(i)));
        // Registers 0 to 3 hold the first colour and 4 to 7 the second.
        Send(units, family, 5, kOutput | kDualHigh, payload, {.channels = 1});
        EXPECT_EQ(units.pixels[0].secondColor, (std::array{Bits(4), Bits(5), Bits(6), Bits(7)}));
        if (!IsNew(family))
            continue;
        constexpr uint32_t kHalves = 1 << 30;
        // A register holds sixteen halves, so four are enough for a wide write. Channel 1 is the
        // upper half of the first dword, 0x3C00 or 1.0, and channel 2 the lower half of the
        // second, 0x3800 or 0.5. The pixels keep them widened to 32 bits.
        Send(units, family, 5, kOutput | kWide | kHalves, Registers(4, std::vector<uint32_t>(8, 0x3C003800)),
             {.size = 16, .channels = 6});
        EXPECT_EQ(units.pixels[1].color[3], Bits(1));
        EXPECT_EQ(units.pixels[2].color[3], Bits(0.5f));
    }
}

TEST(OutputWrites, AreRefusedForMissingValues)
{
    SharedUnits units;
    units.pixelValues.depth = true;
    // The four colours alone would do, but the units ask for depth as well, which makes a fifth
    // register.
    EXPECT_THAT(Refusal([&] { Send(units, Family::C, 5, kOutput | kNarrow, Registers(4, All(1))); }),
                HasSubstr("the payload has 4 registers and takes 5, depth"));
}

TEST(OutputWrites, MayEndTheThread)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        const uint32_t write = kOutput | kNarrow | 4 << 25;
        Code code(family);
        // Bit 31 ends the thread with the first send, so the second one must not add another
        // pixel.
        code.Op(50, 8, A(0), {R(2, U32, 0, 0), I(write | kLast | 1u << 31)}, {.function = 5})
            .Op(50, 8, A(0), {R(2, U32, 0, 0), I(write)}, {.function = 5})
            .Run({{2, std::vector<uint32_t>(32)}}, units.Target(), 1);
        EXPECT_EQ(units.pixels.size(), 1u);
    }
}

TEST(OutputReads, ReturnWhatWasWritten)
{
    SharedUnits units;
    Registers payload;
    for (unsigned i = 0; i < 4; ++i)
        payload.push_back(All(static_cast<float>(i)));
    // Channel 7 is off, so its pixel stays unwritten and must read back as zero, while pixel 6
    // returns its third component, 2.
    Send(units, Family::D, 5, kOutput | kNarrow, payload, {.channels = 0x7F});
    const Registers header(2, std::vector<uint32_t>(8));
    const NativeThread after = Send(units, Family::D, 5, 0x004B6100 | 7, header);
    EXPECT_EQ(after.Register(kResponse + 2)[6], Bits(2));
    EXPECT_EQ(after.Register(kResponse + 2)[7], 0u);
}

TEST(InterpolationWeights, FollowFromPositionAndPixel)
{
    constexpr uint32_t kMode = 1 << 12, kWidePixels = 1 << 16, kLinear = 1 << 14;
    for (Family family : kFamilies) {
        SharedUnits units;
        const std::vector<uint32_t> any(8);
        // Sixteen pixels return four registers: both weights of pixels 0 to 7, then both weights
        // of pixels 8 to 15. Pixel 11 is therefore element 3 of the last two, and pixel 12, the
        // first one disabled, leaves element 4 untouched.
        NativeThread after = Send(units, family, 11, kMode | kWidePixels | kLinear | 3 << 4 | Returns(4),
                                  {any}, {.size = 16, .channels = 0x0FFF});
        // The expected weights come from the request's own Weight, so this checks how a message is
        // split into requests and not the formula itself.
        const InterpolationRequest sample{.mode = 1, .isLinear = true, .position = 3, .pixel = 11};
        EXPECT_EQ(after.Register(kResponse + 2)[3], sample.Weight(0));
        EXPECT_EQ(after.Register(kResponse + 3)[3], sample.Weight(1));
        EXPECT_EQ(after.Register(kResponse + 3)[4], kUntouched);
        // In mode 3 each pixel brings its own offset, one register for x and one for y.
        after = Send(units, family, 11, 3 * kMode | Returns(2), {All(0.25f), All(-0.5f)});
        const InterpolationRequest offset{.mode = 3, .offset = {Bits(0.25f), Bits(-0.5f)}, .pixel = 7};
        EXPECT_EQ(after.Register(kResponse + 1)[7], offset.Weight(1));
    }
}

struct StageFields
{
    uint32_t operation;
    uint32_t offset = 0;
    bool flag = false;
    bool addsOffsets = false;
};
// Newer families keep the offset one bit higher, and everything above it moves along: an offset of
// 1 is 16 there and 8 on the others.
uint32_t Describe(Family family, const StageFields& fields)
{
    const uint32_t shift = IsNew(family) ? 4 : 3;
    return kHeader | fields.operation | fields.offset << shift | fields.flag << (shift + 11) |
           fields.addsOffsets << (shift + 13);
}

constexpr uint32_t kFirst = 100, kSecond = 200; // handles

TEST(StageData, KeepsRowsOfTwoObjects)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        // The second object lacks y.
        const std::vector<uint32_t> header = {kFirst, kSecond, 0, 0, 1, 0xDF00, 0, 0};
        // With the flag set, each data register holds a row of the first object in its lower half
        // and one of the second in its upper half. This write counts offsets in pairs of rows: the
        // first object gets rows 2 and 3, the second, with 1 more from the header, rows 4 and 5.
        // Mask bits 8 to 11 belong to the first object and 12 to 15 to the second, so 0xDF00
        // leaves out bit 13.
        Send(units, family, 6,
             Describe(family, {.operation = 0, .offset = 1, .flag = true, .addsOffsets = true}),
             {header, {1, 2, 3, 4, 5, 6, 7, 8}, {11, 12, 13, 14, 15, 16, 17, 18}});
        ASSERT_EQ(units.stageData[kFirst].size(), 4u);
        EXPECT_THAT(units.stageData[kFirst][3], ElementsAre(11, 12, 13, 14));
        ASSERT_EQ(units.stageData[kSecond].size(), 6u);
        EXPECT_THAT(units.stageData[kSecond][4], ElementsAre(5, 0, 7, 8));
        // The read counts single rows, so offset 3 means row 3 of the first object and 3 + 1 = 4
        // of the second.
        const NativeThread after = Send(
            units, family, 6,
            Describe(family, {.operation = 3, .offset = 3, .flag = true, .addsOffsets = true}) | Returns(1),
            {header});
        EXPECT_THAT(after.Register(kResponse), ElementsAre(11, 12, 13, 14, 5, 0, 7, 8));
    }
}

// One object: two rows to a register, or one in the half that the header names.
TEST(StageData, KeepsRowsOfOneObject)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        std::vector<uint32_t> header = {kFirst, 0, 0, 0, 0, 0xFF00, 0, 0};
        Send(units, family, 6, Describe(family, {.operation = 0, .offset = 1}),
             {header, {1, 2, 3, 4, 5, 6, 7, 8}});
        EXPECT_THAT(units.stageData[kFirst][3], ElementsAre(5, 6, 7, 8));
        // Bit 16 picks the upper half of the register, and 0x300 lets only x and y through, so z
        // and w of row 2 keep 3 and 4.
        header[5] = 0x10300;
        Send(units, family, 6, Describe(family, {.operation = 1, .offset = 2}),
             {header, {0, 0, 0, 0, 9, 9, 9, 9}});
        EXPECT_THAT(units.stageData[kFirst][2], ElementsAre(9, 9, 3, 4));
        // The mask doesn't limit a read: all four components return, in the upper half that the
        // same header names.
        const NativeThread after =
            Send(units, family, 6, Describe(family, {.operation = 3, .offset = 2}) | Returns(1), {header});
        EXPECT_THAT(after.Register(kResponse),
                    ElementsAre(kUntouched, kUntouched, kUntouched, kUntouched, 9, 9, 3, 4));
    }
}

TEST(StageData, KeepsValuesOfEightObjects)
{
    for (Family family : {Family::C, Family::D}) {
        SharedUnits units;
        const std::vector<uint32_t> handles = {1, 2, 3, 4, 5, 6, 7, 8}, offsets = {0, 1, 2, 3, 4, 5, 6, 7};
        Registers payload = {handles, offsets, std::vector<uint32_t>(8, 0xEF << 16)};
        for (uint32_t i = 0; i < 8; ++i)
            payload.push_back(std::vector<uint32_t>(8, 10 + i));
        // Channel 6 writes object 7 from row 3 + 6 = 9 on. Eight values fill two rows, and 0xEF
        // lacks bit 4, so the fifth value, 14, is dropped and row 10 starts with 0. Channel 7 is
        // off, so object 8 gets nothing.
        Send(units, family, 6,
             Describe(family, {.operation = 7, .offset = 3, .flag = true, .addsOffsets = true}), payload,
             {.channels = 0x7F});
        EXPECT_THAT(units.stageData[7][9], ElementsAre(10, 11, 12, 13));
        EXPECT_THAT(units.stageData[7][10], ElementsAre(0, 15, 16, 17));
        EXPECT_EQ(units.stageData.count(8), 0u);
        const NativeThread after =
            Send(units, family, 6, Describe(family, {.operation = 8, .offset = 10}) | Returns(4), {handles},
                 {.channels = 1 << 6});
        EXPECT_EQ(after.Register(kResponse + 3)[6], 17u);
        // Now other channels read too, and object 1 ends with row 4. A row that was never reached
        // is refused, unlike a masked component, which reads as 0.
        EXPECT_THAT(Refusal([&] {
                        Send(units, family, 6, Describe(family, {.operation = 8, .offset = 9}) | Returns(4),
                             {handles});
                    }),
                    HasSubstr("row 9 of"));
    }
}

TEST(StageData, Counts)
{
    SharedUnits units;
    const uint32_t add = Describe(Family::B, {.operation = 6, .offset = 4}) | Returns(1);
    Send(units, Family::B, 6, add, {{0, 0, 5, 0, 0, 0, 0, 0}});
    // The message returns the value from before its own addition, so the second one sees 5 while
    // the counter holds 10.
    EXPECT_EQ(Send(units, Family::B, 6, add, {{0, 0, 5, 0, 0, 0, 0, 0}}).Register(kResponse)[0], 5u);
    EXPECT_EQ((units.counters[{0, 4}]), 10u);
}

} // namespace
} // namespace OXA::TestTools
