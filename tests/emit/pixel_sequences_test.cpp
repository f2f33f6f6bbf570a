// Sequences that serve several kinds of instructions of pixel shaders.
#include "ir/classes/alu/scalar_alu/derivatives.h"
#include "ir/classes/message/pixel_mask.h"
#include "ir/emit/emit_helpers.h"
#include "shared/emit_harness.h"
#include "shared/plain_instruction.h"

#include <bit>
#include <cmath>

namespace OXA::TestTools {
namespace {

using enum IROpcode;
using enum RenderCoreFamily;

constexpr RenderCoreFamily kFamilies[] = {FamA, FamB, FamC, FamD};

class Emitted : public PlainInstruction
{
public:
    using PlainInstruction::PlainInstruction;
    void Emit(EmitContext& code) override { emit(code); }
    std::function<void(EmitContext&)> emit;
};

RefPtr<Emitted> Create(EmitHarness& harness, IROpcode opcode, uint32_t width, uint16_t sources,
                       std::function<void(EmitContext&)> emit)
{
    auto ir = MakePooled<Emitted>(harness.pool, harness, opcode, width);
    EXPECT_EQ(ir->InitOperands({.sources = sources, .destinations = 1}), ErrorCode::Success);
    for (SIRSource& source : ir->Sources())
        source.span = static_cast<uint8_t>(width / 8);
    ir->Destination(0).span = static_cast<uint8_t>(width / 8);
    EmitHarness::AssignRegisters(*ir);
    ir->emit = std::move(emit);
    return ir;
}

TEST(PairDifference, IsTheSameForBothNeighbours)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {8, 16})
            for (bool isAbsolute : {false, true})
                for (bool isNegated : {false, true}) {
                    EmitHarness harness(family);
                    harness.FillFloats(-2, 2);
                    const auto ir = Create(harness, ScalarDerivativeXFine, width, 1, EmitPairDifference);
                    ir->Source(0).absolute = isAbsolute;
                    ir->Source(0).negate = isNegated;
                    const auto value = [&](uint32_t channel) {
                        const float plain =
                            std::bit_cast<float>(harness.registers.Value(ir->Source(0), channel));
                        const float size = isAbsolute ? std::fabs(plain) : plain;
                        return isNegated ? -size : size;
                    };
                    Registers after = harness.Run(*ir);
                    for (uint32_t channel = 0; channel < width; ++channel)
                        EXPECT_EQ(std::bit_cast<float>(after.Value(ir->Destination(0), channel)),
                                  value(channel | 1) - value(channel & ~1u));
                    ir->Source(0).elementSelected = true;
                    after = harness.Run(*ir);
                    EXPECT_EQ(after.Value(ir->Destination(0), 5), 0u);
                }
}

TEST(PixelMask, FindsTheAddressesOfTheFirstEnabledChannel)
{
    constexpr uint32_t kChannels = 0xA5C0;
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {8, 16}) {
            EmitHarness harness(family);
            const auto message = Create(harness, SurfaceReadRaw, width, 3, nullptr);
            message->Source(1).MakeImmediate(4);
            SRegisterNumbers numbers{100, 2};
            SPixelMaskPrologue prologue;
            ASSERT_EQ(BuildPixelMaskPrologue(*message, 3, width / 8, numbers, prologue), ErrorCode::Success);
            EXPECT_FALSE(prologue.addresses[1]);

            LinkedList<CIRInstruction> program;
            program.Append(prologue.firstChannel);
            program.Append(prologue.addresses[0]);
            program.Append(prologue.addresses[2]);
            const Registers after = harness.Run(program, kChannels);
            for (uint32_t i : {0, 2})
                EXPECT_EQ(after.general[prologue.addresses[i]->Destination(0).reg][0],
                          harness.registers.Value(message->Source(i), 6));
            EXPECT_TRUE(prologue.channelIndex->noMask);
            const SIRDestination& last = prologue.channelIndex->Destination(0);
            EXPECT_EQ(last.span, width / 8);
            EXPECT_EQ(numbers.Bound(), last.reg + last.span) << "the next register is free";
        }
}

} // namespace
} // namespace OXA::TestTools
