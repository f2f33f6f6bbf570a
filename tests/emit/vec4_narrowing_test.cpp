// The two 64-bit values of a vertex become components, wherever the write mask wants them.
#include "shared/emit_harness.h"

#include <bit>

namespace OXA {
namespace {

using TestTools::EmitHarness;
using TestTools::Registers;
using enum RenderCoreFamily;

// Values fill the written components from x upwards, whatever their position. With one component
// written, the second value is dropped.
TEST(Vec4Narrowing, PutsTheFirstValueIntoTheFirstWrittenComponent)
{
    struct Case
    {
        uint8_t mask;
        // Since 0 marks a component that isn't written, the values themselves have to start at 1.
        float components[4]; // of values 1 and 2; 0: as before
    };
    constexpr Case kCases[] = {
        {0b0011, {1, 2, 0, 0}},
        {0b0010, {0, 1, 0, 0}},
        {0b1010, {0, 1, 0, 2}},
        {0b1100, {0, 0, 1, 2}},
    };
    for (const RenderCoreFamily family : {FamA, FamB, FamD})
        for (const Case& c : kCases) {
            EmitHarness test(family);
            const RefPtr<CIRInstruction> ir = test.Create(IROpcode::Vec4F64ToF32, 8);
            ir->Destination(0).writeMask = c.mask;
            for (uint32_t vertex = 0; vertex < 2; ++vertex)
                for (uint32_t value = 0; value < 2; ++value) {
                    // Gives 1 and 2 for the first vertex, 11 and 12 for the second. A float holds
                    // all of them exactly, so rounding plays no part.
                    const auto bits = std::bit_cast<uint64_t>(10.0 * vertex + value + 1);
                    auto& source = test.registers.general[ir->Source(0).reg];
                    // Low word first: the second value of vertex 1 fills elements 6 and 7.
                    source[4 * vertex + 2 * value] = static_cast<uint32_t>(bits);
                    source[4 * vertex + 2 * value + 1] = static_cast<uint32_t>(bits >> 32);
                }
            const uint32_t result = ir->Destination(0).reg;
            const Registers after = test.Run(*ir);
            for (uint32_t lane = 0; lane < 8; ++lane) {
                const float component = c.components[lane % 4];
                // Mask 0b1010 expects 2 + 10 = 12 in lane 7, and in lane 4 what the register held
                // before.
                const uint32_t expected = component != 0
                                              ? std::bit_cast<uint32_t>(component + 10.0f * (lane / 4))
                                              : test.registers.general[result][lane];
                // The plus turns the uint8_t into an int, which prints as a number and not as a
                // character.
                EXPECT_EQ(after.general[result][lane], expected) << "mask " << +c.mask << " lane " << lane;
            }
        }
}

} // namespace
} // namespace OXA
