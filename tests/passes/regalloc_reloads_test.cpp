// Loads of spilled values that a register still holds.
#include "ir/program/translation_context.h"
#include "ir/spills.h"
#include "passes/regalloc/redundant_reloads.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using TestTools::IRProgramText;
using TestTools::ToText;

// Checks that loads of spilled values become moves, or vanish, where a register still holds the
// value, and stay where it doesn't. The table of cases runs CRedundantReloadsPass over short
// programs and compares their text with what is expected. The test of wide values inserts its
// spill and loads with CreateSpill and CreateFill, and also interprets the program before and
// after the pass, since the result must not change. In both, the program gets its context before
// the pass runs.
TEST(RedundantReloads, BecomeMovesWhereTheValueIsAtHand)
{
    struct Case
    {
        const char* what;
        const char* before;
        const char* after; // null: unchanged
        // Given to the context. The case with sixteen channels needs 2, as its flag is kept in
        // r4..5.
        uint32_t registersPerValue = 1;
    };
    // Stores r2 at place 0x3 for the enabled channels only. Each case goes on from here, so r2 can
    // stand in for that place until it is overwritten.
    constexpr const char* kSpill = "ScratchSpill(8) r8..9 = r0, r2, 0x3\n  ";
    // A load with {no-mask} may become a move from r2 only if nobody reads the other channels,
    // which the spill didn't store. Where r5..6 is loaded from place 0x2, r6 gets place 0x3 and
    // thus a copy of r2. The later load of r7 is read in all channels and so can't use r6.
    for (const Case& c : {
             Case{"from the register that was spilled", "ScratchFill(8) r5:b32 = r0, 0x3 {no-mask}\n",
                  "RegisterMove(8) r5 = r2 {no-mask}\n"},
             Case{"it is still there", "ScratchFill(8) r2:b32 = r0, 0x3 {no-mask}\n", ""},
             Case{"another place", "ScratchFill(8) r5:b32 = r0, 0x4 {no-mask}\n", nullptr},
             Case{"overwritten", "ScalarMove(8) r2 = 0x1\n  ScratchFill(8) r5:b32 = r0, 0x3 {no-mask}\n",
                  nullptr},
             Case{"other channels matter",
                  "ScratchFill(8) r5:b32 = r0, 0x3 {no-mask}\n  KeepAlive(8) = r5 {no-mask}\n", nullptr},
             Case{"from an earlier load",
                  "ScalarMove(8) r2 = 0x1\n  ScratchFill(8) r5:b32 = r0, 0x3 {no-mask}\n  "
                  "ScratchFill(8) r6:b32 = r0, 0x3 {no-mask}\n  KeepAlive(8) = r6 {no-mask}\n",
                  "ScalarMove(8) r2 = 0x1\n  ScratchFill(8) r5:b32 = r0, 0x3 {no-mask}\n  "
                  "RegisterMove(8) r6 = r5 {no-mask}\n  KeepAlive(8) = r6 {no-mask}\n"},
             Case{"from a register that only has what enabled channels stored",
                  "ScratchSpill(8) r8..9 = r0, r1, 0x2 {no-mask}\n  "
                  "ScratchFill(8) r5..6:b32 = r0, 0x2 {no-mask}\n  "
                  "ScratchFill(8) r7:b32 = r0, 0x3 {no-mask}\n  KeepAlive(8) = r7 {no-mask}\n",
                  "ScratchSpill(8) r8..9 = r0, r1, 0x2 {no-mask}\n  "
                  "RegisterMove(8) r5 = r1 {no-mask}\n  RegisterMove(8) r6 = r2 {no-mask}\n  "
                  "ScratchFill(8) r7:b32 = r0, 0x3 {no-mask}\n  KeepAlive(8) = r7 {no-mask}\n"},
             Case{"somebody else used the registers",
                  "FunctionCall(8) = L1\n  ScratchFill(8) r5:b32 = r0, 0x3 {no-mask}\n", nullptr},
             Case{"a flag that was kept and changed",
                  "FlagToInteger(8) r4 =; r1\n  ScalarCompareU32(8); r1 = r2, 0x3 {less}\n  "
                  "NonZeroToFlag(8); r1 = r4\n",
                  nullptr},
             Case{"a flag that is still there", "FlagToInteger(8) r4 =; r1\n  NonZeroToFlag(8); r1 = r4\n",
                  "FlagToInteger(8) r4 =; r1\n"},
             Case{"what the second eight channels keep of a flag changed",
                  "FlagToInteger(16) r4..5 =; r1\n  ScalarMove(8) r5 = 0x1\n  "
                  "NonZeroToFlag(16); r1 = r4..5\n",
                  nullptr, 2},
         }) {
        SCOPED_TRACE(c.what);
        const IRProgramText program("b0\n  " + std::string(kSpill) + c.before);
        const auto context = MakeRef<CTranslationContext>(SRegisterCounts{}, c.registersPerValue);
        program->context = context.Get();
        // The expected text is parsed and printed like the result, so that differences in spacing
        // don't matter.
        const IRProgramText expected("b0\n  " + std::string(kSpill) + (c.after ? c.after : c.before));
        EXPECT_TRUE(Ok(RunPass<CRedundantReloadsPass>(*program, 16u, 4u)));
        EXPECT_EQ(ToText(program.Graph()), ToText(expected.Graph()));
    }
}

// All eight channels: the upper four have theirs in the second register.
TEST(RedundantReloads, OfWideValuesBecomeMovesOfBothHalves)
{
    const IRProgramText program(R"(
        ChannelIndex r1
        ScalarPack64 r2..3 = r1, r1
        ScalarUnpack64 r12, r13 = r6..7
        KeepAlive = r12
        KeepAlive = r13)");
    const auto context = MakeRef<CTranslationContext>(SRegisterCounts{}, 1u);
    program->context = context.Get();
    context->scratchHeader = 0;
    CBasicBlock& block = *program.Graph().entry;
    // The third instruction, which reads r6..7. Messages inserted before it keep their order:
    // spill r2..3, load r4..5, load r6..7.
    CIRInstruction* const reader = block.Instructions().First()->next->next;
    const auto move = [](uint32_t reg) {
        return SScratchMove{.reg = reg, .registers = 2, .place = 3, .width = 8, .data = IRDataType::Bits64};
    };
    for (RefPtr<CIRInstruction> message :
         {CreateSpill(*program, move(2)), CreateFill(*program, move(4)), CreateFill(*program, move(6))}) {
        // Register 10 is used nowhere else in the program, so it disturbs none of the values.
        message->Destination(message->DestinationCount() - 1).reg = 10;
        EXPECT_TRUE(Ok(block.InsertInstructionBefore(reader, std::move(message))));
    }
    const auto run = [&program] {
        TestTools::IRInterpreter interpreter(*program);
        interpreter.sharesRegisters = true;
        return interpreter.Run();
    };
    // Taken first, because the pass changes the program in place.
    const std::string before = run();
    EXPECT_TRUE(Ok(RunPass<CRedundantReloadsPass>(*program, 16u, 4u)));
    // The second half of the second load comes from the first load. It must be a move of its own,
    // as r7 holds the upper four channels.
    EXPECT_THAT(ToText(program.Graph()), testing::HasSubstr("RegisterMove(8) r7 = r5 {no-mask}"));
    EXPECT_EQ(run(), before);
    // Makes sure that the values of the upper channels do appear in the output, as otherwise the
    // comparison could pass without them.
    EXPECT_THAT(before, testing::HasSubstr("00000004 00000005 00000006 00000007"));
}

} // namespace
} // namespace OXA
