// Joins and splits: the same values, side by side or apart.
#include "shared/emit_harness.h"

#include "ir/classes/alu/register_join.h"
#include "ir/classes/alu/register_split.h"
#include "ir/propagation.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {

using enum IROpcode;
using enum RenderCoreFamily;
using testing::IsEmpty;

constexpr RenderCoreFamily kFamilies[] = {FamA, FamB, FamC, FamD};

struct Case
{
    IROpcode opcode;
    uint32_t width;
    uint32_t registers;
    uint32_t parts;
};

TEST(RegisterJoin, PutsItsSourcesSideBySide)
{
    for (RenderCoreFamily family : kFamilies)
        for (const Case& c : {Case{RegisterJoin, 8, 1, 4}, Case{RegisterJoin, 16, 1, 2},
                              Case{RegisterJoin, 16, 2, 3}, Case{RegisterJoinPacked, 8, 1, 3},
                              Case{RegisterJoinPacked, 16, 2, 2}, Case{RegisterJoinConvert, 8, 1, 4},
                              Case{RegisterJoinConvert, 16, 1, 2}, Case{RegisterJoinConvert, 16, 2, 3}}) {
            SCOPED_TRACE(testing::Message() << TraitsOf(c.opcode).name << ", family " << int(family)
                                            << ", width " << c.width << ", " << c.parts << " parts");
            EmitHarness harness(family);
            const auto ir = harness.Create(c.opcode, c.width, {.registers = c.registers, .parts = c.parts});
            // One part is in place already.
            ir->Source(1).reg = ir->Destination(0).reg + c.registers;
            Registers expected = harness.registers;
            for (uint32_t i = 0; i < c.parts; ++i)
                for (uint32_t k = 0; k < c.registers; ++k)
                    expected.general[10 + i * c.registers + k] =
                        harness.registers.general[ir->Source(i).reg + k];
            EXPECT_EQ(harness.Run(*ir).ChangesSince(harness.registers),
                      expected.ChangesSince(harness.registers));
        }
}

} // namespace
} // namespace OXA::TestTools
