/*
 * Checks the pieces from which vec4 translation builds one operation, and the instructions that
 * spill and fill registers, by comparing IR text; nothing is executed here. In the fixture a test
 * fills a hand-made instruction, a Vec4Operation turns its operands into IR through a builder, and
 * the builder appends to a block that is then printed. Errors stay with the builder, which turns
 * false, so tests look at it after the calls.
 */
#include "il_instruction.h"
#include "ir/program/ir_program.h"
#include "ir/spills.h"
#include "translate/vec4_translation.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::Lines;
using TestTools::Vec4Translation;

// Members are built in the order of their declaration and later ones take earlier ones: the block
// needs the home of on, the builder needs the block, and op needs both the builder and il. Tests
// fill il when op already exists, so op must read it at the time of a call.
class Vec4Steps : public testing::Test
{
protected:
    Lines Text() { return TestTools::TextOf(*block); }

    Vec4Translation on{RenderCoreFamily::FamA};
    RefPtr<CIRBlock> block = MakeRef<CIRBlock>(on.home);
    CIRBuilder ir{*block, 8};
    CShaderInstruction il;
    const Vec4Row row = {};
    Vec4Operation op{*on.translator, ir, il, row};
};

TEST_F(Vec4Steps, ResultsFollowTheProgramsOperands)
{
    SShaderOpcodeToken header = ILOpcode::AddFloat;
    header.precise = true;
    il.SetHeader(header);
    SShaderDestinationRegisterToken destination(ILRegister::Temporary, 1, SShaderWriteMask::XY);
    destination.saturate = true;
    il.SetDestinationRegister(0, destination);
    SShaderSourceRegisterToken source(ILRegister::Input, 2, SShaderSwizzle::Of(3, 2, 1, 0));
    source.negate = source.absolute = true;
    il.SetSourceRegister(1, source);

    // Compute is evaluated before the arguments of Src, so the destination gets r0 and input 2
    // gets r1. The absolute value is taken before the sign is turned, and the immediate prints as
    // the bits of 1.0f.
    op.Compute(IROpcode::Vec4Add, IRDataType::F32).Src(IRValue::Immediate(1.0f)).Src(op.Source(1));
    EXPECT_TRUE(ir);
    EXPECT_EQ(Text(), Lines{"Vec4Add(8) r0.xy:f32.sat = 0x3f800000, -|r1.wzyx| {precise}"});
}

TEST_F(Vec4Steps, PredicatesSwitchOffWhatTheProgramSays)
{
    SShaderOpcodeToken header = ILOpcode::Move;
    header.hasPredicate = true;
    il.SetHeader(header);
    SShaderSourceRegisterToken predicate(ILRegister::Predicate, 0, SShaderSwizzle::YYYY);
    predicate.negate = true;
    il.SetPredicateRegister(predicate);

    // The predicate register, r0, is first copied to a flag, r1; the move then reads that flag
    // with the swizzle and the inversion of the token.
    op.LoadPredicate();
    op.Compute(IROpcode::Vec4Move).Src(op.Source(0));
    EXPECT_TRUE(ir);
    EXPECT_EQ(Text(),
              (Lines{"FlagCopy(8); r1 =; r0", "Vec4Move(8) r2 = r3; r1.yyyy {inversely predicated}"}));

    predicate.number = 1; // there is only one
    il.SetPredicateRegister(predicate);
    op.LoadPredicate();
    EXPECT_FALSE(ir);
}

TEST_F(Vec4Steps, AFailureEndsTheSequence)
{
    ir.Op(IROpcode::Vec4Move).Dst(1).Src(2);
    // The block ends with two instructions: this one is already in it when the surplus source is
    // refused, and the call after it adds nothing.
    ir.Op(IROpcode::Vec4Move).Dst(1).Src(2).Src(3).Src(4); // more than it has
    ir.Op(IROpcode::Vec4Move).Dst(1).Src(2);
    EXPECT_FALSE(ir);
    EXPECT_EQ(Text().size(), 2u);
}

// Compares fill one flag register and selections read it, component by component.
TEST_F(Vec4Steps, ComparesSetFlags)
{
    op.Compare(IROpcode::Vec4CompareS32, ILComparison::Less, 5, IRValue::Immediate(3u), 1);
    EXPECT_EQ(Text(), Lines{"Vec4CompareS32(8); r0 = r5, 0x3 {less}"});
}

// Whatever an operation is made of.
TEST_F(Vec4Steps, PreciseProgramsHavePreciseChoices)
{
    SShaderOpcodeToken header = ILOpcode::SignFloat;
    header.precise = true;
    il.SetHeader(header);
    // Neither call mentions precision; both take it from the header in il.
    op.Compare(IROpcode::Vec4Compare, ILComparison::Less, 5, 6);
    op.Select(7, 5, 6, 0);
    EXPECT_EQ(Text(), (Lines{"Vec4Compare(8); r0 = r5, r6 {precise} {less}",
                             "Vec4Select(8) r7 = r5, r6; r0 {precise}"}));
}

// Where 16 channels are executed, two registers hold a value, and some operations take them as one.
TEST(Vec4Parts, LieSideBySide)
{
    Vec4Translation on(RenderCoreFamily::FamA, 8, nullptr, 2);
    const auto block = MakeRef<CIRBlock>(on.home);
    CIRBuilder ir(*block, 8);
    Vec4Operation op(*on.translator, ir);
    // With two registers for a value, the next value starts two further on: source is r2 and
    // result is r4, so the parts of result are r4 and r5.
    const uint32_t source = op.SourceTemporary(0);
    const uint32_t result = op.ResultTemporary();
    EXPECT_EQ(result, source + 2);

    op.JoinParts(result);
    op.SplitParts(result);
    EXPECT_TRUE(ir);
    EXPECT_EQ(TestTools::TextOf(*block),
              (Lines{"RegisterJoinPacked(8) r4..5 = r4, r5", "RegisterSplitHalves(8) r4, r5 = r4..5"}));
}

// For the register allocators, which place what they get.
TEST(Spills, MoveRegistersUnderTheThreadsHeader)
{
    Vec4Translation on(RenderCoreFamily::FamC);
    const auto program = MakeRef<CIRProgram>(on.home.platform, on.home.hardware);
    program->context = on.context.Get();
    const auto block = MakeRef<CIRBlock>(program->home);
    const SScratchMove move = {.reg = 50, .registers = 2, .place = 7, .channelGroup = 2};
    ASSERT_TRUE(Ok(block->AppendInstruction(CreateSpill(*program, move))));
    // The spill above was made without a scratch header in the context and uses r0; from here on
    // the fill takes r99.
    on.context->scratchHeader = 99;
    ASSERT_TRUE(Ok(block->AppendInstruction(CreateFill(*program, move))));
    EXPECT_EQ(TestTools::TextOf(*block), (Lines{"ScratchSpill(8) r0..1 = r0, r50..51, 0x7 {group 2}",
                                                "ScratchFill(8) r50..51:b32 = r99, 0x7 {no-mask}"}));
    EXPECT_EQ(block->instructions.First()->channelGroup, 2);
}

} // namespace
} // namespace OXA
