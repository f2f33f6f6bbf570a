// How a value differs between neighbouring pixels.
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <bit>
#include <cmath>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

TEST(PairDifference, IsTheSameForBothNeighbours)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {8, 16})
            for (bool isAbsolute : {false, true})
                for (bool isNegated : {false, true}) {
                    EmitHarness harness(family);
                    harness.FillFloats(-2, 2);
                    const auto ir = harness.Create(ScalarDerivativeXFine, width, {.registers = width / 8});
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

} // namespace
} // namespace OXA::TestTools
