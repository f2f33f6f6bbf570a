// Registers that passes declare for sources without a value.
#include "ir/program/translation_context.h"
#include "passes/base/pass.h"
#include "shared/ir_program_text.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

TEST(Pass, DeclaresRegistersWithoutAValue)
{
    const TestTools::IRProgramText program("b0\n ScalarSelect(16) r1..2 = r3..4, r5..6; r7");
    CTranslationContext context({}, 1);
    // New registers are numbered from here on, which keeps them apart from r1 to r7 of the text.
    context.registers.base = 20;
    program->context = &context;
    CBasicBlock& block = program.Block(0);
    CIRInstruction& user = *block.Instructions().Last();
    CPass pass(*program);
    // Source 0 gets r20 and the flag in source 2 gets r21. The text still shows r20..21 for the
    // first, as sixteen channels print as a range while a value takes one number.
    EXPECT_EQ(pass.DeclareUndefinedRegister(user, 0, block, &user), 20u);
    EXPECT_EQ(pass.DeclareUndefinedRegister(user, 2, block, &user), 21u);
    EXPECT_TRUE(Ok(pass.Status()));
    EXPECT_THAT(TestTools::ToText(program.Graph()),
                testing::HasSubstr("DeclareRegister(0) r20..21\n  DeclareFlag(0); r21\n"));
}

} // namespace
} // namespace OXA
