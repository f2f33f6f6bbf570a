/*
 * Checks how the vec4 translator turns structured flow into labels and jumps, and what it refuses.
 * The translator remembers the open blocks from one call to the next, so the order of calls in a
 * test is the program under test. Labels and interfaces come from the fake stage, which a test can
 * prepare beforehand. The fixture also gathers the emitted lines as text, from which the first
 * test builds a graph of blocks.
 */
#include "il_instruction.h"
#include "shared/allocation_failure.h"
#include "shared/fake_stage.h"
#include "shared/interface_declarations.h"
#include "shared/ir_program_text.h"
#include "translate/vec4_translation.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::FakeStage;
using TestTools::Lines;
using TestTools::Vec4Translation;
using Op = ILOpcode;

class Vec4Flow : public testing::Test
{
protected:
    // A source is set only if one is given, as operations such as Loop and Else have none. The
    // lines are returned for this call alone, while text grows over the whole test.
    Lines Translate(SShaderOpcodeToken header, const SShaderSourceRegisterToken& source = {})
    {
        CShaderInstruction il;
        il.SetHeader(header);
        if (source.kind != ILRegister::None)
            il.SetSourceRegister(0, source);
        const Lines lines = on.Translate(il);
        for (const std::string& line : lines)
            text += line + "\n";
        return lines;
    }
    static SShaderOpcodeToken Tested(Op opcode, ILTest test = ILTest::NonZero)
    {
        SShaderOpcodeToken header(opcode);
        header.test = test;
        return header;
    }

    // Declared before the translation, which is given its address.
    FakeStage stage;
    Vec4Translation on{RenderCoreFamily::FamA, 8, &stage};
    std::string text;
    const SShaderSourceRegisterToken condition{ILRegister::Predicate, 0, SShaderSwizzle::YYYY};
};

// A jump names the end of its own block first, then where it goes.
TEST_F(Vec4Flow, BlocksFollowTheProgramsStructure)
{
    Translate(Op::Loop);
    // Takes labels 4 and 5, after the loop's 0 to 3. L5 starts the else part and L4 stands at the
    // EndIf.
    Translate(Tested(Op::If), condition);
    // Gives 0x5, 0x2: L5 ends its own block, L2 lies behind the loop.
    Translate(Op::Break);
    Translate(Op::Else);
    // Testing for zero appears as {inverse} on the jump, while the flag is copied as for NonZero.
    // It goes to L1 at the loop's end, not back to L0 at its start.
    Translate(Tested(Op::ContinueConditional, ILTest::Zero), condition);
    Translate(Op::EndIf);
    Translate(Op::EndLoop);
    Translate(Tested(Op::If), condition);
    // Gives the second If a body, b8. It has no Else, so both its labels, L8 and L7, land on the
    // EndIf.
    text += "NoOperation\n";
    Translate(Op::EndIf);
    EXPECT_EQ(on.status, ErrorCode::Success);
    const TestTools::IRProgramText program(text);
    EXPECT_EQ(program.status, ErrorCode::Success);
    EXPECT_EQ(TestTools::ToText(program.Graph()), R"(b0 -> b1
  LoopStart(8)
b1 loop 1 -> b2, b4
  L0:
  FlagCopy(8); r1 =; r0
  If(8) = 0x5, 0x4; r1.yyyy
b2 loop 1 -> b3, b7
  LoopBreak(8) = 0x5, 0x2
b3 loop 1 -> b4, b5
  Else(8) = 0x6
b4 loop 1 -> b5, b6
  L5:
  FlagCopy(8); r1 =; r0
  LoopContinueConditional(8) = 0x6, 0x1; r1.yyyy {inverse}
b5 loop 1 -> b6
  L6:
  L4:
  EndIf(8) = 0x3
b6 loop 1 -> b1
  L3:
  L1:
  LoopEnd(8) = 0x0
b7 -> b8, b9
  L2:
  FlagCopy(8); r1 =; r0
  If(8) = 0x8, 0x7; r1.yyyy
b8 -> b9
  NoOperation(0)
b9 -> b10
  L8:
  L7:
  EndIf(8) = 0x9
b10
  L9:
)");
}

TEST_F(Vec4Flow, OnlyWhatIsOpenCanBeClosedOrLeft)
{
    // Each accepted call changes what is open, so the checks below depend on their order. A
    // refused one must leave the open blocks as they were.
    const auto accepts = [&](const SShaderOpcodeToken& header) {
        Translate(header, condition);
        return Ok(on.status);
    };
    for (const Op opcode : {Op::Else, Op::EndIf, Op::EndLoop, Op::EndWhileLoop, Op::Break, Op::Continue})
        EXPECT_FALSE(accepts(opcode)) << static_cast<uint32_t>(opcode);
    EXPECT_FALSE(accepts(Tested(Op::BreakConditional)));

    EXPECT_TRUE(accepts(Op::Loop));
    EXPECT_TRUE(accepts(Tested(Op::If)));
    // A loop is open, but the If inside it is the innermost block and has to be closed first.
    EXPECT_FALSE(accepts(Op::EndLoop));
    EXPECT_TRUE(accepts(Tested(Op::BreakConditional)));
    for (const ILTest unknown : {ILTest::None, static_cast<ILTest>(3)})
        for (const Op opcode : {Op::If, Op::BreakConditional, Op::EndRepeatLoop}) {
            // A separate translation for each case, so the loop and the If open in the fixture
            // stay untouched. Its own loop gives the operation something to leave or close.
            Vec4Translation other(RenderCoreFamily::FamA);
            CShaderInstruction il;
            il.SetHeader(Op::Loop);
            other.Translate(il);
            il.SetHeader(Tested(opcode, unknown));
            il.SetSourceRegister(0, condition);
            other.Translate(il);
            EXPECT_FALSE(Ok(other.status)) << static_cast<uint32_t>(opcode);
        }
    EXPECT_TRUE(accepts(Op::EndIf));
    EXPECT_FALSE(accepts(Op::Else));
    EXPECT_TRUE(accepts(Op::EndLoop));
}

TEST_F(Vec4Flow, LongProgramsRunOutOfLabels)
{
    // Stops when the last label given out is within 3 of the limit. A loop takes four, L0 to L3 in
    // the graph above, which is more than remain.
    for (uint32_t label = 0; label + 3 < kMostLabels;)
        ASSERT_TRUE(Ok(stage.labels.AllocateLabel(label)));
    Translate(Op::Loop);
    EXPECT_FALSE(Ok(on.status));
}

TEST_F(Vec4Flow, DeepProgramsFailCleanlyWithoutMemory)
{
    CShaderInstruction loop, condition;
    loop.SetHeader(Op::Loop);
    condition.SetHeader(Tested(Op::If));
    // The local instruction hides the fixture's register of the same name, hence this.
    condition.SetSourceRegister(0, this->condition);
    // Whatever should meet a failed allocation is created inside, so each run starts with nothing
    // open.
    const uint64_t failures = TestTools::ForEachAllocationFailure([&] {
        FakeStage deep;
        const auto translator = CVec4Translator::Create(on.translator->setup, deep);
        const auto block = MakeRef<CIRBlock>(on.home);
        if (!translator || !block)
            return;
        ErrorCode status = ErrorCode::Success;
        // Opens loops and Ifs in turn, twenty deep, and closes none, so the record of open blocks
        // has to grow.
        for (uint32_t i = 0; i < 20 && Ok(status); ++i)
            status = translator->TranslateInstruction(i % 2 ? condition : loop, *block);
        EXPECT_TRUE(Ok(status) || status == ErrorCode::OutOfMemory);
    });
    // Without this the test would pass even if no allocation had ever failed.
    EXPECT_GT(failures, 5u);
}

TEST_F(Vec4Flow, InterfacesCallOneOfTheirBodies)
{
    using Declarations = TestTools::InterfaceDeclarations;
    const Declarations declarations;
    const SubroutineDeclarations declared = declarations;
    // The stage keeps only a pointer, so the declarations must live through both translations
    // below.
    stage.interfaces = &declared.interfaces;
    CShaderInstruction il;
    il.SetHeader(Op::InterfaceCall);
    il.SetLabel(Declarations::kInterface);
    il.SetSourceRegister(0, {ILRegister::Temporary, 1});
    il.SetSourceRegister(1, {ILRegister::Immediate, 1});
    // Source 0 selects the body and may differ between channels. The call takes a single number,
    // so the value of the first enabled channel is read out, without a mask.
    EXPECT_EQ(on.Translate(il),
              (Lines{"RegisterMove(8) r0 = r1", "FirstEnabledChannel(8) r3 {no-mask}",
                     "ChannelRead(8) r2 = r0.xxxx, r3 {no-mask}",
                     "Vec4InterfaceCall(8) = r2[0], 0x4, 0x0 {no-mask}", "Label(0) = 0x0"}));
    // The label behind the call is the last instruction, so the call with its table is the one
    // before.
    const std::span<const uint32_t> bodies = on.block->instructions.Last()->previous->GetJumpTable();
    EXPECT_TRUE(std::ranges::equal(bodies, Declarations::kBodies));

    const uint32_t method = 1; // there is only one
    il.SetSourceImmediateValue(1, 0, &method);
    on.Translate(il);
    EXPECT_FALSE(Ok(on.status));
}

} // namespace
} // namespace OXA
