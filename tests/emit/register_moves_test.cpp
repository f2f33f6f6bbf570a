// What copies, broadcasts and repacking leave in the registers.
#include "ir/classes/alu/transfer/transfer.h"
#include "shared/emit_harness.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {

using enum IROpcode;

using enum RenderCoreFamily;
constexpr RenderCoreFamily kFamilies[] = {FamA, FamB, FamC, FamD};
constexpr uint32_t kSomeChannels = 0x5A3C96E7;

struct Case
{
    IROpcode opcode;
    uint32_t width;
    uint32_t registers;
    uint32_t (*meaning)(const EmitHarness::Sources&);
};

uint32_t Source0(const EmitHarness::Sources& s) { return s[0]; }

constexpr Case kCases[] = {
    {RegisterMove, 8, 1, Source0},
    {RegisterMove, 16, 2, Source0},
    {TypedMove, 16, 2, Source0},
    {BroadcastElement, 8, 1, Source0},
    {BroadcastElement, 16, 2, Source0},
    {BroadcastElementAligned, 16, 2, Source0},
    {BroadcastQuad, 8, 1, Source0},
    {UnpackByteLowest, 8, 1, [](const auto& s) { return s[0] & 0xFF; }},
    {UnpackByteSecond, 16, 2, [](const auto& s) { return s[0] >> 8 & 0xFF; }},
    {UnpackByteThird, 16, 2, [](const auto& s) { return s[0] >> 16 & 0xFF; }},
    {UnpackByteHighest, 8, 1, [](const auto& s) { return s[0] >> 24; }},
    {UnpackWordLow, 16, 2, [](const auto& s) { return s[0] & 0xFFFF; }},
    {UnpackWordHigh, 16, 2, [](const auto& s) { return s[0] >> 16; }},
};

TEST(RegisterMoves, GiveEachChannelItsValue)
{
    for (RenderCoreFamily family : kFamilies)
        for (const Case& c : kCases)
            for (uint32_t group : {0, 2}) {
                SCOPED_TRACE(testing::Message() << "family " << int(family) << ", group " << group);
                EmitHarness harness(family);
                const auto ir = harness.Create(c.opcode, c.width, {.registers = c.registers});
                ASSERT_TRUE(ir);
                ir->channelGroup = static_cast<uint8_t>(group);
                if (ir->Source(0).elementSelected || ir->Source(0).quadReplicated)
                    ir->Source(0).element = 3;
                harness.ExpectEachChannel(*ir, c.meaning, kSomeChannels);
                ir->noMask = true;
                harness.ExpectEachChannel(*ir, c.meaning, kSomeChannels);
            }
}

} // namespace
} // namespace OXA::TestTools
