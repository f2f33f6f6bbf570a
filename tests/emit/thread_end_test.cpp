// What happens when a thread ends, and the clock that it may have read.
#include "ir/classes/alu/time_read.h"
#include "ir/classes/stage/vertex_handover.h"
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
    ir->AddTiedSources();
    ir->TiedSource(0).reg = 20;
    EXPECT_THAT(emission.LinesOf(*ir),
                ElementsAre("move(8) r10.0.zw:u32, r20.0.xyzw:u32 {no-mask}",
                            "move(8) r10.0.xy:u32, time0.0.xyzw(replicated):u32 {no-mask}"));
}

// A constant that all components share needs no register.
TEST(VertexHandover, KeepsOnlyRegistersThatItNeeds)
{
    EmitHarness harness(FamA);
    const auto ir = CreateInstruction(harness, VertexHandover, 8, {.sources = 5});
    ASSERT_TRUE(ir);
    constexpr uint32_t kOne = 0x3F800000, kTwo = 0x40000000;
    const uint32_t registers[] = {7, 8, 8, 9, 7};
    for (uint32_t i = 0; i < 5; ++i)
        ir->Source(i).reg = registers[i];
    ir->Source(0).negate = true;
    ir->Source(2).swizzle = ReplicateSwizzle(1);

    CConstantRegisterTable constants;
    for (uint32_t component = 0; component < 4; ++component) {
        ASSERT_EQ(constants.Insert(7, component, {kOne, true}), ErrorCode::Success);
        ASSERT_EQ(constants.Insert(8, component, {component == 1 ? kTwo : kOne, true}), ErrorCode::Success);
    }
    const auto chains = MakeRef<CDefUseChains>();
    ASSERT_EQ(chains->Reset(10), ErrorCode::Success);
    chains->enabled = true;
    ASSERT_EQ(chains->Register(*ir), ErrorCode::Success);
    SIRFolding propagation{constants, chains.Get()};
    ASSERT_EQ(ir->Fold(propagation), ErrorCode::Success);

    EXPECT_EQ(propagation.changes, 3u);
    EXPECT_EQ(ir->Source(0).Immediate(), kOne | 0x80000000);
    EXPECT_TRUE(ir->Source(1).IsRegister(8));
    EXPECT_EQ(ir->Source(2).Immediate(), kTwo);
    EXPECT_TRUE(ir->Source(3).IsRegister(9));
    EXPECT_EQ(ir->Source(4).Immediate(), kOne);
    EXPECT_FALSE(chains->IsUser(7, *ir));
    EXPECT_TRUE(chains->IsUser(8, *ir));
    EXPECT_TRUE(harness.LinesOf(*ir).empty());

    EXPECT_FALSE(CreateInstruction(harness, VertexHandover, 8, {.sources = 16}));
    EXPECT_FALSE(CreateInstruction(IRHome(FamC), VertexHandover, 8, {.sources = 3}));
}

} // namespace
} // namespace OXA::TestTools
