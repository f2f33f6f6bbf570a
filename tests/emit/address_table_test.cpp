// Inputs that the program indexes at run time, read through a table of their addresses.
#include "declarations.h"
#include "shared/emit_harness.h"

namespace OXA::TestTools {
namespace {

using enum IROpcode;
using enum RenderCoreFamily;

constexpr uint32_t kIndexed[] = {0, 3, 17, 18};
constexpr uint32_t kInputs = std::size(kIndexed);

class AddressTable : public testing::Test
{
protected:
    AddressTable()
    {
        EXPECT_TRUE(Ok(CShaderInputDecl::Create(32, inputs_)));
        for (uint32_t number : kIndexed) {
            inputs_->Declare(number);
            inputs_->SetIndexed(number, true);
        }
        inputs_->SetIndexed(5, true); // in the range, but the program doesn't have it
    }
    ~AddressTable() override { CShaderInputDecl::Delete(inputs_); }

    RefPtr<CIRInstruction> CreateTable(EmitHarness& harness)
    {
        harness.emitter.stage.inputs = inputs_;
        auto table = harness.Create(AddressTableBuild, 8, {.sources = kInputs, .arrayRegisters = 2});
        for (uint32_t i = 0; i < kInputs; ++i)
            table->Source(i).reg = 50 + 3 * i;
        return table;
    }

    CShaderInputDecl* inputs_ = nullptr;
};

TEST_F(AddressTable, LeadsEveryChannelToItsInput)
{
    for (RenderCoreFamily family : {FamA, FamB, FamC, FamD})
        for (bool isUniform : {false, true}) {
            EmitHarness harness(family);
            const auto table = CreateTable(harness);
            harness.registers = harness.Run(*table, 0);

            const auto read = harness.Create(AddressTableRead, 8, {.sources = kInputs, .arrayRegisters = 2});
            read->Destination(0).reg = 30;
            read->Source(0).reg = 31; // offsets in the table
            read->Source(0).elementSelected = isUniform;
            read->Source(0).element = isUniform ? 2 : 0;
            read->Source(1).reg = table->Destination(0).reg;
            read->Source(2).reg = 32; // offsets in the input's register
            for (uint32_t channel = 0; channel < 8; ++channel) {
                harness.registers.general[31][channel] = 2 * kIndexed[channel % kInputs];
                harness.registers.general[32][channel] = 4 * channel;
            }
            const Registers after = harness.Run(*read, 0xB7);
            for (uint32_t channel = 0; channel < 8; ++channel) {
                const uint32_t input = 50 + 3 * (isUniform ? 2 : channel % kInputs);
                EXPECT_EQ(after.general[30][channel],
                          harness.registers.general[0xB7 >> channel & 1 ? input : 30][channel]);
            }
        }
}

TEST_F(AddressTable, WritesOnlyWhatDiffers)
{
    EmitHarness harness(FamB);
    const auto table = CreateTable(harness);
    // One for each register, then one each for inputs 3, 17 and 18.
    EXPECT_EQ(harness.LinesOf(*table).size(), 5u);
    harness.emitter.stage.inputs = nullptr;
    EXPECT_EQ(harness.LinesOf(*table).size(), 2u);
}

} // namespace
} // namespace OXA::TestTools
