// What happens when a thread ends, and the clock that it may have read.
#include "ir/classes/alu/time_read.h"
#include "ir/values/def_use.h"
#include "ir/values/folding.h"
#include "shared/emit_harness.h"

#include <gmock/gmock.h>

#include <cstring>

namespace OXA::TestTools {
namespace {

using enum IROpcode;
using enum RenderCoreFamily;
using testing::ElementsAre;

// Emits the end of a thread and a read of the clock. The end runs against a target that records
// what it is sent, and the message must carry the source register unchanged; the clock's moves are
// compared as text, with and without an old value to keep.
TEST(EndOfThread, SendsItsRegister)
{
    for (RenderCoreFamily family : {FamA, FamB, FamC, FamD})
        for (bool isInPlace : {false, true}) {
            EmitHarness harness(family);
            std::vector<Message> sent;
            harness.target = [&](const Message& message) {
                sent.push_back(message);
                return Response{};
            };
            const auto ir = harness.Create(EndOfThread, 16);
            // In one register, source and destination need no copy before the send, so one
            // instruction is left of two.
            if (isInPlace)
                ir->Destination(0).reg = ir->Source(0).reg;
            harness.Run(*ir);
            ASSERT_EQ(sent.size(), 1u);
            EXPECT_EQ(sent[0].target, 7u);
            EXPECT_EQ(sent[0].descriptor, 0x82000010u);
            EXPECT_EQ(std::memcmp(sent[0].payload.at(0).data(),
                                  harness.registers.general[ir->Source(0).reg].data(), 32),
                      0);
            EXPECT_EQ(harness.emittedInstructions, isInPlace ? 1u : 2u);
        }
}

TEST(TimeRead, CopiesTheCounterOverTheOldValue)
{
    Emission emission(FamB);
    const auto ir = CreateInstruction(emission, IROpcode::TimeRead, 16, {.registers = 2});
    ir->Destination(0).reg = 10;
    ir->Destination(0).writeMask = 0b0011;
    EXPECT_THAT(emission.LinesOf(*ir),
                ElementsAre("move(8) r10.0.xy:u32, time0.0.xyzw(replicated):u32 {no-mask}"));
    // The write mask 0b0011 covers x and y only, so z and w must come from the tied source, r20.
    // Their move is added in front of the clock's.
    ir->AddTiedSources();
    ir->TiedSource(0).reg = 20;
    EXPECT_THAT(emission.LinesOf(*ir),
                ElementsAre("move(8) r10.0.zw:u32, r20.0.xyzw:u32 {no-mask}",
                            "move(8) r10.0.xy:u32, time0.0.xyzw(replicated):u32 {no-mask}"));
}

} // namespace
} // namespace OXA::TestTools
