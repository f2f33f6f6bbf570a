#include "il_instruction.h"
#include "translate/vec4_translation.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::Lines;
using TestTools::Vec4Translation;

class OperandStage : public IStageServices
{
public:
    uint32_t inputs = 8;
    StageStorage storage = StageStorage::Vertex;

    StageStorage GetStorageKind() const override { return storage; }
    uint32_t GetInputCount() const override { return inputs; }
    uint32_t GetMaxInputRegister() const override { return 7; }
    bool IsInputDeclared(uint32_t) const override { return true; }
    bool IsOutputDeclared(uint32_t) const override { return true; }
    bool IsOutputIndexed(uint32_t output) const override { return output >= 4; }
};

// Temporaries have the numbers 100 and up, inputs 200, outputs 300.
class Vec4Operands : public testing::Test
{
protected:
    void Start(uint32_t simdMode = 8)
    {
        on = std::make_unique<Vec4Translation>(RenderCoreFamily::FamA, simdMode, &stage,
                                               simdMode == 4 ? 2 : 1);
        for (uint32_t i = 0; i < 8; ++i) {
            on->context->temporaries.Set(100 + i, i);
            on->context->inputs.Set(200 + i, i);
            on->context->outputs.Set(300 + i, i);
        }
        block = MakeRef<CIRBlock>(on->home);
    }
    Lines Fetch(const SShaderSourceRegisterToken& token, uint8_t mask = kAllComponents)
    {
        il.SetSourceRegister(0, token);
        return Run([&](CIRBuilder& ir) { on->translator->FetchSourceOperand(il, ir, 0, mask); });
    }
    template <class Work>
    Lines Run(const Work& work)
    {
        block = MakeRef<CIRBlock>(on->home);
        CIRBuilder ir(*block, on->translator->setup.simdMode);
        work(ir);
        status = ir.Status();
        return TestTools::TextOf(*block);
    }

    OperandStage stage;
    std::unique_ptr<Vec4Translation> on;
    RefPtr<CIRBlock> block;
    CShaderInstruction il;
    ErrorCode status = ErrorCode::Success;
};

TEST_F(Vec4Operands, PlainRegistersAreCopied)
{
    Start();
    EXPECT_EQ(Fetch({ILRegister::Temporary, 1}), Lines{"RegisterMove(8) r0 = r101"});
    EXPECT_EQ(Fetch({ILRegister::Input, 1}), Lines{"RegisterMove(8) r0 = r201"});
    EXPECT_EQ(Fetch({ILRegister::Output, 1}), Lines{"RegisterMove(8) r0 = r301"});
    // A register of the payload holds two constants.
    EXPECT_EQ(Fetch({ILRegister::Constant, 4}), Lines{"BroadcastQuad(8) r0 = r1[0..3]"});
    EXPECT_EQ(Fetch({ILRegister::Constant, 5}), Lines{"BroadcastQuad(8) r0 = r2[4..7]"});
    EXPECT_EQ(Fetch({ILRegister::PrimitiveID, 0}), Lines{"Vec4Move(8) r0:f32 = r3.xxxx"});

    EXPECT_EQ(Fetch({ILRegister::Rasterizer, 0}), Lines{});
    EXPECT_FALSE(Ok(status));

    // Four channels fill half a register of the thread, so that each constant has one for itself.
    Start(4);
    EXPECT_EQ(Fetch({ILRegister::Constant, 5}), Lines{"RegisterMove(4) r0 = r2"});
}

TEST_F(Vec4Operands, ImmediatesTakeAsFewInstructionsAsPossible)
{
    Start();
    const auto fetch = [&](uint32_t count, std::array<uint32_t, 4> values, uint8_t mask = kAllComponents) {
        for (uint32_t i = 0; i < 4; ++i)
            il.SetSourceImmediateValue(0, i, &values[i]);
        return Fetch({ILRegister::Immediate, count}, mask);
    };
    EXPECT_EQ(fetch(1, {77, 1, 2, 3}), Lines{"Vec4Move(8) r0 = 0x4d"});
    EXPECT_EQ(fetch(4, {0x3F800000, 0, 0x40000000, 0xBF800000}),
              Lines{"Vec4LoadPackedImmediate(8) r0:f32 = 0xb0400030"});
    EXPECT_EQ(fetch(4, {77, 88, 77, 88}),
              (Lines{"Vec4Move(8) r0 = 0x0", "Vec4Move(8) r0.xz = 0x4d", "Vec4Move(8) r0.yw = 0x58"}));
    EXPECT_EQ(fetch(4, {77, 88, 77, 99}, 0b0011),
              (Lines{"Vec4Move(8) r0 = 0x0", "Vec4Move(8) r0.x = 0x4d", "Vec4Move(8) r0.y = 0x58"}));
    // The second half of a double comes from the second component.
    il.SetHeader(ILOpcode::IntToDouble);
    EXPECT_EQ(fetch(4, {77, 88, 99, 99}, 0b1100), (Lines{"Vec4Move(8) r0 = 0x0", "Vec4Move(8) r0.y = 0x58"}));
}

TEST_F(Vec4Operands, ResultsGoToTheProgramsRegisters)
{
    Start();
    const auto store = [&](const SShaderDestinationRegisterToken& token, uint8_t mask = kAllComponents) {
        il.SetDestinationRegister(0, token);
        return Run([&](CIRBuilder& ir) { on->translator->StoreDestinationOperand(il, ir, 0, mask); });
    };
    EXPECT_EQ(store({ILRegister::Temporary, 1}), Lines{"RegisterMove(8) r101 = r0"});
    EXPECT_EQ(store({ILRegister::Output, 1}, 0b0101), Lines{"Vec4Move(8) r301.xz:f32 = r0"});
    EXPECT_EQ(store({ILRegister::Predicate, 0}), Lines{"FlagCopy(8); r2 =; r1"});
    store({ILRegister::Immediate, 1});
    EXPECT_FALSE(Ok(status));
}

} // namespace
} // namespace OXA
