// What filters of texel blocks send, and where their answers go.
#include "ir/classes/message/sampler_request.h"
#include "ir/classes/message/sampling.h"
#include "shared/emit_harness.h"

#include <gtest/gtest.h>

#include <cstring>

namespace OXA::TestTools {
namespace {

using enum IROpcode;
using enum RenderCoreFamily;

constexpr uint32_t kBinding = 20, kSampler = 2, kControl = 0x5;

// Doubles as the stage's table of resources through its private base. The stage points at this
// very object, so it must not be copied or moved before a run.
struct RequestHarness : EmitHarness, private IResourceBindings
{
    RequestHarness(RenderCoreFamily family, IROpcode opcode) : EmitHarness(family)
    {
        emitter.stage.resources = this;
        const Sampling sampling{.number = 3, .slot = 9, .sampler = kSampler};
        ir = Create(opcode, 16, {.sampling = &sampling});
        // The fence is kept away from the cast, as control is set for filters. The value 0x5
        // returns in the message as 0b101 << 19.
        if (ir && opcode != SampleFence)
            As<CIRSamplerRequest>(*ir).subject.control = kControl;
    }
    std::optional<ResourceBinding> Find(ILRegister, uint32_t number, uint32_t slot) const override
    {
        return number == 3 && slot == 9 ? std::optional(ResourceBinding{kBinding}) : std::nullopt;
    }
    uint32_t First(uint32_t source) const { return registers.general[ir->Source(source).reg][0]; }

    RefPtr<CIRInstruction> ir;
};

struct Filter
{
    IROpcode opcode;
    uint32_t type, data, variant, response;
};

TEST(SamplerRequests, NameABlockOfTexels)
{
    constexpr Filter kFilters[] = {
        {FilterType1ToShared, 1, 0, 0, 4}, {FilterType1, 1, 2, 0, 1},
        {FilterType1Block, 1, 0, 0, 4},    {FilterType3ToShared, 3, 0, 0, 8},
        {FilterType3Variant2, 3, 2, 2, 1}, {FilterType3Variant2Block, 3, 0, 2, 4},
        {FilterType3Variant1, 3, 2, 1, 1}, {FilterType3Variant1Block, 3, 0, 1, 4},
        {FilterType5ToShared, 5, 0, 0, 1}, {FilterType4ToShared, 4, 0, 0, 1},
        {FilterType2ToShared, 2, 2, 0, 1}, {FilterType7ToShared, 7, 2, 0, 4},
        {FilterType6ToShared, 6, 2, 0, 2}, {FilterType6SecondToShared, 6, 2, 0, 2},
    };
    for (RenderCoreFamily family : {FamC, FamD})
        for (const Filter& filter : kFilters) {
            SCOPED_TRACE(testing::Message() << TraitsOf(filter.opcode).name << int(family));
            RequestHarness harness(family, filter.opcode);
            ASSERT_TRUE(harness.ir);
            const CIRInstruction& ir = *harness.ir;
            // Channels 5 and 10 alone are enabled, yet the checks below compare whole registers:
            // the answer belongs to the block, not to lanes.
            const Registers after = harness.Run(*harness.ir, 0x0420);
            const Message& message = harness.units.messages.at(0);
            ASSERT_EQ(message.payload.size(), 2u);
            // 20 | 8 << 8 is 0x814: the binding sits in the low byte and four times the sampler's
            // number from bit 8 up.
            EXPECT_EQ(message.Field(0, 11), kBinding | 4 * kSampler << 8);
            ASSERT_EQ(message.ResponseLength(), filter.response);

            const bool isSpread = filter.type == 3 && filter.variant != 0;
            const auto& thread = harness.registers.general[ir.Source(ir.SourceCount() - 1).reg];
            // The thread's register passes unchanged except for dword 2, where bit 19 is set
            // besides if the answer will be spread.
            for (uint32_t i = 0; i < 8; ++i)
                EXPECT_EQ(message.Dword(0, i), i == 2 ? (isSpread ? 0x8D000u : 0xD000u) : thread[i]);
            // Sources 0, 1 and the last are there for each filter. Between them lie up to two
            // values, packed into dword 0 with the second from bit 4 up.
            const uint32_t values = ir.SourceCount() - 3;
            EXPECT_EQ(message.Dword(1, 0), values == 0   ? 0
                                           : values == 1 ? harness.First(2)
                                                         : harness.First(2) | harness.First(3) << 4);
            EXPECT_EQ(message.Dword(1, 2), harness.First(0));
            EXPECT_EQ(message.Dword(1, 3), harness.First(1));
            const uint32_t variant = filter.type == 1 && family == FamD ? 1 : filter.variant;
            // FilterType3Variant2 gives 3 << 28 | 1 << 27 | 2 << 25 | 2 << 23 | 5 << 19 =
            // 0x3D280000, with the low 18 bits of the thread's dword 5 below. Type 1 has variant 1
            // on FamD, whatever the table says.
            EXPECT_EQ(message.Dword(1, 7), (thread[5] & 0x3FFFF) | filter.type << 28 | 1 << 27 |
                                               filter.data << 25 | variant << 23 | 0b101 << 19);

            const Response answer = MadeUpAnswer(message);
            const uint32_t result = ir.Destination(0).reg, shift = filter.variant == 1 ? 16 : 0;
            for (uint32_t i = 0; i < 8 * filter.response; ++i) {
                uint32_t sent = 0;
                std::memcpy(&sent, &answer[i / 8].bytes[i % 8 * 4], 4);
                if (!isSpread) {
                    EXPECT_EQ(after.general[result + i / 8][i % 8], sent);
                    continue;
                }
                const auto place = [&](uint32_t dword) {
                    return after.general[result + dword / 8][dword % 8] & 0xFFFF;
                };
                // A spread answer takes twice the registers, with 16 bits in the low half of each
                // dword. If 0x44332211 was sent, variant 2 gives 0x2211 and 0x3322; variant 1
                // starts 16 bits higher and gives 0x4433 and 0x0044.
                EXPECT_EQ(place(2 * i), sent >> shift & 0xFFFF);
                EXPECT_EQ(place(2 * i + 1), sent >> 8 >> shift & 0xFFFF);
            }
        }
    const Emission early(FamB);
    EXPECT_FALSE(CreateInstruction(early, FilterType1, 16, {}));
}

TEST(SamplerRequests, AwaitTheirFence)
{
    for (RenderCoreFamily family : {FamC, FamD}) {
        RequestHarness harness(family, SampleFence);
        ASSERT_TRUE(harness.ir && harness.ir->MustKeep() && harness.ir->EndsBlock());
        // The fence is sent although no channel is enabled. Two instructions but one message mean
        // that the other instruction sends nothing.
        harness.Run(*harness.ir, 0);
        ASSERT_EQ(harness.units.messages.size(), 1u);
        EXPECT_EQ(harness.units.messages[0].Field(12, 16), 31u);
        EXPECT_EQ(harness.emittedInstructions, 2u);
    }
}

} // namespace
} // namespace OXA::TestTools
