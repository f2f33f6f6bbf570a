// Samples follow from everything that a message asks, and from nothing else.
#include "kernel/messages.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {

using testing::HasSubstr;
using P = SampleParameter;
using enum SampleOperation;
using enum SampleLevel;

// Runs sampler messages through Send and compares the outcome with a SampleRequest that is built
// by hand. The units record the requests they serve, and the components in the response depend on
// what was asked, so a misread parameter shows up as a wrong number. Descriptors are put together
// from Kind, a size, flags and Returns, while Send adds the length of the payload. As Send fills
// the response registers beforehand, the tests also see which lanes and registers a message leaves
// alone.
constexpr uint32_t kTexture = 5, kSampler = 2;
// The sampler has bits 8 to 11, the texture those below: Kind(7) is 0x7205. Adding 1 to it names
// the next texture, as 5 + 1 doesn't carry into the sampler.
constexpr uint32_t Kind(uint32_t type) { return type << 12 | kSampler << 8 | kTexture; }
constexpr uint32_t kEight = 1 << 17, kSixteen = 2 << 17;

// A value for each channel of each parameter.
float ValueOf(unsigned parameter, unsigned lane)
{
    // With fewer than 32 lanes the fraction stays below 1, so no two pairs share a value, and a
    // float holds it exactly: parameter 2 in lane 5 gives 2.15625. That allows comparisons without
    // a tolerance.
    return static_cast<float>(parameter) + static_cast<float>(lane) / 32;
}

struct Case
{
    uint32_t type;
    uint32_t families; // a bit each
    SampleOperation operation;
    SampleLevel level;
    std::vector<P> payload;
};

const Case kCases[] = {
    {0, 15, Sample, Implicit, {P::U, P::V, P::R, P::A, P::Clamp}},
    {1, 15, Sample, Biased, {P::Bias, P::U, P::V}},
    {2, 15, Sample, Given, {P::Level, P::U, P::V, P::R}},
    {3, 15, Compare, Implicit, {P::Reference, P::U, P::V}},
    {4, 15, Sample, Gradients, {P::U, P::DuDx, P::DuDy, P::V, P::DvDx, P::DvDy}},
    {6, 15, Compare, Given, {P::Reference, P::Level, P::U, P::V}},
    {8, 15, Gather, Implicit, {P::U, P::V, P::R}},
    {24, 8, Sample, Given, {P::U, P::V}},
    {25, 8, Compare, Given, {P::Reference, P::U, P::V}},
};

TEST(SamplerMessages, ReturnWhatTheirParametersAskFor)
{
    for (Family family : kFamilies)
        for (const Case& c : kCases)
            for (unsigned r : {1, 2}) {
                if (!(c.families >> (static_cast<int>(family) - static_cast<int>(Family::A)) & 1))
                    continue;
                SCOPED_TRACE(testing::Message()
                             << static_cast<int>(family) << ", type " << c.type << ", " << r);
                SharedUnits units;
                units.textures[kTexture] = {.coordinates = 4, .isArray = true};
                Registers payload;
                // A parameter takes r registers in a row. With r = 2, register 3 belongs to
                // parameter 1 and holds its lanes 8 to 15.
                for (unsigned i = 0; i < c.payload.size() * r; ++i) {
                    payload.emplace_back();
                    for (unsigned lane = 0; lane < 8; ++lane)
                        payload.back().push_back(Bits(ValueOf(i / r, i % r * 8 + lane)));
                }
                const uint32_t channels = 0x5A3C;
                const NativeThread after = Send(units, family, 2, Kind(c.type) | r << 17 | Returns(4 * r),
                                                payload, {.size = 8 * r, .channels = channels});
                for (unsigned lane = 0; lane < 8 * r; ++lane) {
                    SampleRequest expected{c.operation, c.level, kTexture, kSampler};
                    for (unsigned i = 0; i < c.payload.size(); ++i)
                        expected.Set(c.payload[i], ValueOf(i, lane));
                    // Components follow each other, r registers apiece: with r = 2, component 3 of
                    // lane 9 lies in register 50 + 6 + 1, element 1. Lanes that are off must still
                    // hold the filling.
                    for (unsigned component = 0; component < 4; ++component)
                        EXPECT_EQ(after.Register(kResponse + component * r + lane / 8)[lane % 8],
                                  channels >> lane & 1 ? expected.Component(component) : kUntouched);
                }
            }
}

// The other tests rest on this one: if two different requests gave the same value, a misread
// parameter could go unnoticed.
TEST(SamplerMessages, DistinguishAllThatIsAsked)
{
    SampleRequest request{Sample, Given, kTexture, kSampler};
    std::vector<uint32_t> values = {request.Component(0), request.Component(1)};
    for (size_t i = 1; i < request.parameters.size(); ++i) {
        SampleRequest other = request;
        other.parameters[i] = 1;
        values.push_back(other.Component(0));
    }
    for (SampleRequest other : {SampleRequest{Compare, Given, kTexture, kSampler},
                                {Sample, Biased, kTexture, kSampler},
                                {Sample, Given, kTexture + 1, kSampler},
                                {Sample, Given, kTexture, kSampler + 1},
                                {Sample, Given, kTexture, kSampler, 1}})
        values.push_back(other.Component(0));
    std::sort(values.begin(), values.end());
    // unique drops equal neighbours, hence the sort before it. It returns the end just when no two
    // values agree.
    EXPECT_EQ(std::unique(values.begin(), values.end()), values.end());
}

// Dword 2 of the header: offsets, the gathered channel, components that nobody wants.
TEST(SamplerMessages, ReadTheirHeader)
{
    for (Family family : kFamilies)
        for (unsigned r : {1, 2}) {
            SharedUnits units;
            units.textures[kTexture] = {.coordinates = 2};
            // Offsets 1, -2, 3; without y and z; channel 2.
            const std::vector<uint32_t> header = {9, 9, 0x1E3 | 6 << 12 | 2 << 16, 9, 9, 9, 9, 9};
            // In 0x1E3 each offset has four bits, U on top: 1, then 0xE for -2, then 3. 6 << 12
            // sets bits 13 and 14, which leave out components 1 and 2. The 9s in the other dwords
            // mustn't change the request.
            Registers payload = {header};
            for (unsigned i = 0; i < 2 * r; ++i)
                payload.push_back(std::vector<uint32_t>(8, Bits(0.5f)));
            // Where IsNew is false, an answer for eight lanes keeps the places of the components
            // left out, so component 3 stays in the fourth register. Otherwise the two that are
            // wanted are packed, and component 3 lies r registers behind component 0.
            const bool hasGaps = r == 1 && !IsNew(family);
            const NativeThread after =
                Send(units, family, 2, Kind(8) | r << 17 | kHeader | Returns(hasGaps ? 4 : 2 * r), payload,
                     {.size = 8 * r});
            SampleRequest expected{Gather, Implicit, kTexture, kSampler, 2};
            expected.Set(P::U, 0.5f)
                .Set(P::V, 0.5f)
                .Set(P::OffsetU, 1)
                .Set(P::OffsetV, -2)
                .Set(P::OffsetR, 3);
            EXPECT_EQ(units.samples.back(), expected);
            EXPECT_EQ(after.Register(kResponse)[7], expected.Component(0));
            EXPECT_EQ(after.Register(kResponse + (hasGaps ? 3 : r))[7], expected.Component(3));
            if (hasGaps) {
                EXPECT_EQ(after.Register(kResponse + 1)[7], kUntouched);
            }
        }
}

TEST(SamplerMessages, ServeTwoObjects)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        units.textures[kTexture] = {.coordinates = 3};
        const std::vector<uint32_t> header(8);
        // A descriptor without a size serves two objects of four channels. Their coordinates share
        // one register, 1 to 4 and 5 to 8, and the next holds reference and level of both. The 8
        // is not asked for, as the texture has three coordinates. Bit 3 is off in 0xF7, so the
        // first object's last component stays untouched.
        const NativeThread after =
            Send(units, family, 2, Kind(6) | kHeader | Returns(1),
                 {header, Dwords({1, 2, 3, 4, 5, 6, 7, 8}), Dwords({0.25f, 9, 0, 0, 0.75f, 10, 0, 0})},
                 {.channels = 0xF7});
        SampleRequest expected{Compare, Given, kTexture, kSampler};
        expected.Set(P::U, 5.0f)
            .Set(P::V, 6.0f)
            .Set(P::R, 7.0f)
            .Set(P::Reference, 0.75f)
            .Set(P::Level, 10.0f);
        EXPECT_EQ(units.samples.back(), expected);
        EXPECT_EQ(after.Register(kResponse)[5], expected.Component(1));
        EXPECT_EQ(after.Register(kResponse)[3], kUntouched);
    }
}

TEST(SamplerMessages, ReturnHalvesAndTheMappingStatus)
{
    const auto half = [](uint32_t value) {
        return static_cast<uint32_t>(RoundToBits(FromBits(value, F32).real, F16, Rounding::Even));
    };
    constexpr uint32_t kHalves = 1 << 30, kHalfParameters = 1 << 29, kWithStatus = 1 << 23;
    SharedUnits units;
    units.textures[kTexture] = {.coordinates = 1};
    // U is 0.5 and 1 in alternating channels.
    const Registers payload = {{0, 0, kWithStatus, 0, 0, 0, 0, 0}, std::vector<uint32_t>(8, 0x3C003800)};
    // Sixteen halves fit into one register, so U needs one, and the answer has one for each of two
    // components and one for the status.
    const NativeThread after =
        Send(units, Family::D, 2, Kind(0) | kSixteen | kHalves | kHalfParameters | kHeader | Returns(3),
             payload, {.size = 16, .channels = 0x7FFF});
    SampleRequest even{Sample, Implicit, kTexture, kSampler}, odd = even;
    even.Set(P::U, 0.5f);
    odd.Set(P::U, 1.0f);
    // Two of four components, then the status.
    EXPECT_EQ(after.Register(kResponse + 1)[3], half(even.Component(1)) | half(odd.Component(1)) << 16);
    // Dword 7 holds channels 14 and 15. The latter is off in 0x7FFF, so its half must survive the
    // write of its neighbour.
    EXPECT_EQ(after.Register(kResponse + 1)[7], half(even.Component(1)) | (kUntouched & 0xFFFF0000));
    EXPECT_EQ(after.Register(kResponse + 2)[0], 0x7FFFu);
    EXPECT_EQ(after.Register(kResponse + 3)[0], kUntouched);
}

TEST(SamplerMessages, ServeTheUpperHalfOf32Channels)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        units.textures[kTexture] = {.coordinates = 1};
        Registers payload(2);
        for (unsigned lane = 0; lane < 16; ++lane)
            payload[lane / 8].push_back(Bits(ValueOf(0, lane)));
        // Quarter 2 begins at lane 16, so bits 16 and 31 of the mask turn on the first and the
        // last lane of this instruction. Payload and response still count from 0.
        const NativeThread after = Send(units, family, 2, Kind(0) | kSixteen | Returns(8), payload,
                                        {.size = 16, .quarter = 2, .channels = 0x80010000});
        SampleRequest expected{Sample, Implicit, kTexture, kSampler};
        EXPECT_EQ(after.Register(kResponse)[0], expected.Component(0));
        EXPECT_EQ(after.Register(kResponse)[1], kUntouched);
        // Set changes the request itself, so this check has to come after the one for the first
        // lane, whose U is 0.
        EXPECT_EQ(after.Register(kResponse + 7)[7], expected.Set(P::U, ValueOf(0, 15)).Component(3));
    }
}

TEST(SamplerMessages, PaintPixels)
{
    SharedUnits units;
    units.textures[kTexture] = {.coordinates = 1};
    // Nothing returns to registers here, as the color goes to a pixel. The upper byte of the
    // header's dword 2 names binding 9, and the one lane that is on, bit 2, becomes pixel 2.
    Send(units, Family::C, 2, Kind(0) | kEight | kHeader,
         {{0, 0, 9u << 24, 0, 0, 0, 0, 0}, std::vector<uint32_t>(8, Bits(0.5f))}, {.channels = 4});
    SampleRequest sample{Sample, Implicit, kTexture, kSampler};
    sample.Set(P::U, 0.5f);
    const PixelWrite expected{.binding = 9, .pixel = 2, .color = sample.Components()};
    EXPECT_THAT(units.pixels, testing::ElementsAre(expected));
}

// Headers lead to samplers that a descriptor can't name.
TEST(SamplerMessages, FindFurtherSamplers)
{
    SharedUnits units;
    units.textures[kTexture] = {};
    units.samplerStates = 0x1000;
    // The descriptor's four bits reach samplers 0 to 15. Dword 3 of the header points 0x100 bytes
    // behind samplerStates, which is 16 states of 16 bytes, so sampler 2 becomes 18. The 7 in the
    // low bits mustn't count.
    Send(units, Family::C, 2, Kind(0) | kEight | kHeader | Returns(4),
         {{0, 0, 0, 0x1100 | 7, 0, 0, 0, 0}, std::vector<uint32_t>(8)});
    EXPECT_EQ(units.samples.back().sampler, 16 + kSampler);
}

// Coordinates of texels stand elsewhere on FamD, and multisampled textures have more of them.
TEST(SamplerMessages, LoadTexels)
{
    for (Family family : kFamilies) {
        const bool isD = family == Family::D;
        SharedUnits units;
        units.textures[kTexture] = {.coordinates = 2};
        // Gives each value a register of its own, the same in eight lanes. Texel coordinates are
        // integers, so they go in without Bits.
        const auto registers = [](std::vector<uint32_t> values) {
            Registers payload;
            for (uint32_t value : values)
                payload.push_back(std::vector<uint32_t>(8, value));
            return payload;
        };
        Send(units, family, 2, Kind(7) | kEight | Returns(4),
             registers(isD ? std::vector<uint32_t>{11, 12, 3} : std::vector<uint32_t>{11, 3, 12}));
        SampleRequest expected{Load, Given, kTexture};
        EXPECT_EQ(units.samples.back(), expected.Set(P::U, 11).Set(P::V, 12).Set(P::Level, 3));
        Send(units, family, 2, Kind(30) | kEight | Returns(4), registers({6, 77, 11, 12}));
        expected = {LoadSample, Given, kTexture};
        EXPECT_EQ(units.samples.back(),
                  expected.Set(P::U, 11).Set(P::V, 12).Set(P::Sample, 6).Set(P::Control, 77));
    }
}

TEST(SamplerMessages, ReadBuffersAndSizes)
{
    for (Family family : kFamilies) {
        SharedUnits units;
        units.surfaces[kTexture] = Surface::Buffer({0, 1, 2, 3, 4, 5, 6, 7});
        // All components of a coordinate hold the same.
        NativeThread after = Send(units, family, 2, Kind(7) | Returns(1), {{1, 1, 1, 1, 0, 0, 0, 0}});
        // The first object reads element 1, the second element 0, and an element has four dwords.
        EXPECT_THAT(after.Register(kResponse), testing::ElementsAre(4, 5, 6, 7, 0, 1, 2, 3));
        units.textures[kTexture + 1] = {
            .coordinates = 3, .isArray = true, .size = {64, 32, 6}, .levels = 7, .samples = 4};
        after = Send(units, family, 2, (Kind(10) + 1) | kEight | Returns(4), {std::vector<uint32_t>(8, 2)});
        // At level 2, 64 and 32 are halved twice, to 16 and 8. The 6 counts layers of the array
        // and isn't halved; the 7 is the number of levels.
        for (unsigned c = 0; c < 4; ++c)
            EXPECT_EQ(after.Register(kResponse + c)[3], (std::array{16u, 8u, 6u, 7u}[c]));
        after = Send(units, family, 2, (Kind(11) + 1) | kEight | kHeader | Returns(4),
                     {std::vector<uint32_t>(8)});
        EXPECT_EQ(after.Register(kResponse)[3], 4u);
    }
}

TEST(SamplerMessages, AreRefusedForWhatIsWrongWithThem)
{
    const std::vector<uint32_t> zero(8);
    struct Case
    {
        const char* refusal;
        uint32_t descriptor;
        Registers payload;
        unsigned size = 8;
    };
    // For sixteen channels a parameter takes two registers, so three of them cut the second one in
    // half. In the last case the empty register counts in the descriptor's length, but Send
    // doesn't fill it, so the message reads what was never written.
    const Case cases[] = {
        {"which has no texture", (Kind(0) + 1) | kEight | Returns(4), {zero}},
        {"answered 4 registers, the descriptor expects 3", Kind(0) | kEight | Returns(3), {zero}},
        {"has 6 registers of parameters and takes 5", Kind(2) | kEight | Returns(4), Registers(6, zero)},
        {"the last parameter of a sampler message is cut off", Kind(0) | kSixteen | Returns(8),
         Registers(3, zero), 16},
        {"needs a header", Kind(11) | kEight | Returns(4), {zero}},
        {"message of 8 channels, sent for 16", Kind(0) | kEight | Returns(4), {zero}, 16},
        {"no message of type 13", Kind(13) | kEight | Returns(4), {zero}},
        {"which nothing has written", Kind(0) | kEight | Returns(4), {{}}},
    };
    for (const Case& c : cases) {
        SharedUnits units;
        units.textures[kTexture] = {};
        EXPECT_THAT(Refusal([&] { Send(units, Family::C, 2, c.descriptor, c.payload, {.size = c.size}); }),
                    HasSubstr(c.refusal));
    }
}

} // namespace
} // namespace OXA::TestTools
