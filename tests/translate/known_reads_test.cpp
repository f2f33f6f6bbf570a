// Constants that the program reads again: only where another way of the channels may lie between is there a
// second message.
#include "translate/scalar_execution.h"

#include "shared/fake_stage.h"
#include "shared/il_text.h"

#include <algorithm>

namespace OXA {
namespace {

using TestTools::FakeStage;
using TestTools::ParseIL;
using TestTools::ScalarExecution;

// The cases form one program and share one translator and block, so each expectation depends on
// the lines before it. Reading another component of cb0[1] costs nothing, while another row or
// buffer does. The read within the branch does not serve the code behind EndIf, since channels
// that skipped the branch never received it.
TEST(KnownReads, ServeAStraightRun)
{
    const struct
    {
        const char* il;
        bool reads;
    } cases[] = {
        {"AddFloat r0 = r1, cb0[1]", true},
        {"AddFloat r1 = r0, cb0[1]", false},
        {"Move r2.x = cb0[1].y", false},
        {"AddFloat r1 = r0, cb0[2]", true},
        {"AddFloat r1 = r0, cb1[1]", true},
        {"If.NonZero r0.x", false},
        {"AddFloat r2 = r2, cb0[1]", true},
        {"AddFloat r2 = r2, cb0[1]", false},
        {"EndIf", false},
        {"AddFloat r3 = r2, cb0[1]", true},
    };
    FakeStage stage;
    ScalarExecution on(RenderCoreFamily::FamC, 8, &stage);
    // This replaces the translator, so it has to come before the first instruction.
    on.ChangeSetup([](STranslationSetup& setup) { setup.sharesReads = true; });
    const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    const auto block = MakeRef<CIRBlock>(on.home);
    const auto countReads = [&] {
        return std::ranges::count(block->instructions, IROpcode::BoundBlockRead, &CIRInstruction::opcode);
    };
    for (const auto& c : cases) {
        const auto before = countReads();
        ParseIL(c.il, *program);
        // ParseIL appends to the same program, so the new instruction is the last one.
        const uint32_t last = program->GetInstructionCount() - 1;
        ASSERT_TRUE(Ok(on.translator->TranslateInstruction(*program->GetInstruction(last), *block))) << c.il;
        // The flag counts as a number: true means exactly one new message, false none.
        EXPECT_EQ(countReads() - before, c.reads) << c.il;
    }
}

} // namespace
} // namespace OXA
