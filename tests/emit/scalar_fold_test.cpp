// What folding makes of scalar instructions whose sources are known.
#include "shared/folding.h"
#include "shared/ir_program_text.h"
#include "shared/operation_harness.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {

using namespace Folding;
using enum IROpcode;
using enum RenderCoreFamily;

class ScalarFoldTest : public OperationHarness
{
public:
    using OperationHarness::OperationHarness;

    std::optional<CConstantRegisterTable> constants;

    // Some sources hold the same value in all channels, which is known.
    void ChooseConstants(const CIRInstruction& ir)
    {
        constants.emplace();
        const OperationMeaning& meaning = *MeaningOf(ir.opcode);
        for (uint32_t i = 0; i < meaning.sources.size(); ++i) {
            const SIRSource& source = ir.Source(i);
            if (!source.IsRegister() || Next() % 4 == 0)
                continue;
            const IRDataType type = meaning.sources[i].type;
            const auto value =
                static_cast<uint32_t>(meaning.sources[i].values[Next() % meaning.sources[i].values.size()]);
            for (uint32_t reg = 0; reg < source.span; ++reg)
                registers.general[source.reg + reg].fill(value);
            EXPECT_EQ(constants->Insert(source.reg, {value, IsFloat(type)}), ErrorCode::Success);
        }
    }
};

TEST(ScalarFold, ComparesAsBefore)
{
    for (const RenderCoreFamily family : {FamA, FamD}) {
        ScalarFoldTest test(family);
        uint32_t known = 0;
        for (const IROpcode opcode :
             {ScalarCompare, ScalarCompareNan, ScalarCompareS32, ScalarCompareU32, ScalarCompareS16,
              ScalarCompareU8, ScalarCompareIntoMask, ScalarCompareIntoMaskS32})
            for (uint32_t round = 0; round < 200; ++round) {
                const RefPtr<CIRInstruction> ir = test.CreateFor(opcode, 16, test.Chance());
                test.ChooseOperands(*ir);
                test.FillSources(*ir, test.Next() % 1000);
                test.ChooseConstants(*ir);
                SCOPED_TRACE(ToText(*ir));
                const Registers expected = test.Run(*ir);
                Fold(ir, 0, *test.constants, kStrict);
                EXPECT_EQ(test.Run(*ir).ChangesSince(expected), "") << ToText(*ir);
                const uint32_t flag = ir->ExtraDestination(0).reg;
                if (const SIRConstant* constant = test.constants->Find(flag)) {
                    EXPECT_EQ(expected.flags[flag], constant->value ? 0xFFFF : 0);
                    ++known;
                }
            }
        EXPECT_GT(known, 100u);
    }
}

} // namespace
} // namespace OXA::TestTools
