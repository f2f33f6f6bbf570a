// Sequences that serve several kinds of instructions of pixel shaders.
#include "ir/classes/alu/scalar_alu/derivatives.h"
#include "ir/emit/emit_helpers.h"
#include "shared/emit_harness.h"
#include "shared/plain_instruction.h"

#include <bit>
#include <cmath>

namespace OXA::TestTools {
namespace {

using enum IROpcode;
using enum RenderCoreFamily;

// Runs one emit helper as if it were an instruction and compares its result, channel by channel,
// with a value worked out on the CPU. A small instruction type holds the helper as a function, and
// a factory gives it operands, registers and that function. The test then runs it in the harness
// for each family, two widths and the source modifiers.
constexpr RenderCoreFamily kFamilies[] = {FamA, FamB, FamC, FamD};

class Emitted : public PlainInstruction
{
public:
    using PlainInstruction::PlainInstruction;
    // Calling an empty std::function throws, so emit has to be set before the harness runs the
    // instruction.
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
                    // The absolute value is taken before the sign is flipped, so -1.5 with both
                    // modifiers set stays -1.5.
                    const auto value = [&](uint32_t channel) {
                        const float plain =
                            std::bit_cast<float>(harness.registers.Value(ir->Source(0), channel));
                        const float size = isAbsolute ? std::fabs(plain) : plain;
                        return isNegated ? -size : size;
                    };
                    Registers after = harness.Run(*ir);
                    // Channels 4 and 5 both expect value(5) - value(4), the odd neighbour less the
                    // even one.
                    for (uint32_t channel = 0; channel < width; ++channel)
                        EXPECT_EQ(std::bit_cast<float>(after.Value(ir->Destination(0), channel)),
                                  value(channel | 1) - value(channel & ~1u));
                    // One element now serves both neighbours, so they cancel out. The comparison
                    // is on bits, so -0.0 would fail.
                    ir->Source(0).elementSelected = true;
                    after = harness.Run(*ir);
                    EXPECT_EQ(after.Value(ir->Destination(0), 5), 0u);
                }
}

} // namespace
} // namespace OXA::TestTools
