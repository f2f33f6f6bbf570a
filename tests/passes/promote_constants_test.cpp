// Constants that a program uses often share a register.
#include "passes/late/promote_constants.h"
#include "shared/program_of_path.h"
#include "shared/test_shader.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;

// Replaces constants that are used often by elements of a shared register, and checks which ones
// are chosen and how they are read. This helper runs the pass on scalar or Vec4 programs with a
// given minimum of uses, and returns the text. The tests with a shader run it themselves instead,
// because the choice is kept in that shader and is seen again by the next program compiled for it.
std::string Promote(const std::string& program, uint32_t fewest, bool isVec4 = false)
{
    const TestTools::ProgramOfPath promoted("ChannelIndex r1 \n" + program, isVec4, RenderCoreFamily::FamC);
    promoted->options[CompileOption::ConstantPromotionMinimum] = fewest;
    promoted->options[CompileOption::PromoteArithmeticConstants] = 1;
    return TestTools::TextAfter<CPromoteConstantsPass>(promoted);
}

// Four uses of 1.0 count: two reads of r2 in one instruction, the operand of r4, and 0xbf800000,
// which is the same number with its sign bit set and so is read as -r9[0]. The load of r7 feeds a
// copy of the whole register and doesn't count, so a minimum of 4 promotes and one of 5 doesn't.
TEST(ConstantPromotion, CountsLoadsAndOperands)
{
    constexpr const char* kProgram = R"(
        ScalarMove r2 = 1.0
        ScalarMultiplyAdd r3 = r1, r2, r2
        ScalarAdd r4 = r3, 1.0
        ScalarAdd r5 = r4, 0xbf800000
        ScalarAdd r6 = r5, 7.0
        ScalarMove r7 = 1.0
        RegisterMove r8 = r7
        KeepAlive = r6
        KeepAlive = r8)";
    const std::string text = Promote(kProgram, 4);
    EXPECT_THAT(text, HasSubstr("ScalarConstantVector(8) r9:u32 = 0x3f800000 {no-mask}"));
    EXPECT_THAT(text, HasSubstr("r3:f32 = r1, r9[0], r9[0]"));
    EXPECT_THAT(text, HasSubstr("r4:f32 = r3, r9[0]"));
    EXPECT_THAT(text, HasSubstr("r5:f32 = r4, -r9[0]"));
    EXPECT_THAT(text, HasSubstr("r6:f32 = r5, 0x40e00000")) << "too rare";
    EXPECT_THAT(text, HasSubstr("ScalarMove(8) r7 = 0x3f800000")) << "the copy needs all of it";
    EXPECT_THAT(Promote(kProgram, 5), Not(HasSubstr("ConstantVector")));
    EXPECT_THAT(Promote(kProgram, 4, true), Not(HasSubstr("ConstantVector")));
}

TEST(ConstantPromotion, TakesTheMostUsedOnes)
{
    std::string program;
    uint32_t reg = 1;
    // Value 100 is used twice, 101 three times, up to 109 with eleven uses. All ten reach the
    // minimum of 2 but eight are expected, most used first: 109 (0x6d) down to 102 (0x66).
    for (uint32_t value = 100; value < 110; ++value)
        for (uint32_t use = 0; use < value - 98; ++use, ++reg)
            program += "ScalarAdd r" + std::to_string(reg + 1) + " = r" + std::to_string(reg) + ", " +
                       std::to_string(value) + "\n";
    program += "KeepAlive = r" + std::to_string(reg);
    EXPECT_THAT(Promote(program, 2), HasSubstr("= 0x6d, 0x6c, 0x6b, 0x6a, 0x69, 0x68, 0x67, 0x66"));
}

// The client sends them along, with every kernel of the shader.
TEST(ConstantPromotion, TravelsWithTheThread)
{
    constexpr const char* kProgram = R"(
        ChannelIndex r1
        Vec4Move r2 = 1.5
        Vec4Add r3 = r1, r2.yxwz
        Vec4Move r4 = 1.5
        Vec4Multiply r5 = r3, r4
        Vec4Move r6 = 1.5
        ScratchPairedOffsetReadIndexed r7, r8..9 = r1, r6, 0
        KeepAlive = r5)";
    const auto shader = TestTools::TestShader::Create();
    ASSERT_TRUE(shader);
    shader->program->constantRegisters->Declare(2); // nobody reads it, but it has its place
    // The minimum is 2 at first and then 7, more than this program could reach. The second compile
    // must promote all the same, since it shares the shader.
    for (uint32_t compile = 0; compile < 2; ++compile) {
        const TestTools::ProgramOfPath program(kProgram, true, RenderCoreFamily::FamA, shader.Get());
        program->options[CompileOption::ConstantPromotionMinimum] =
            2 + 5 * compile; // chosen by the first one
        EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CPromoteConstantsPass>(*program)));
        const std::string text = TestTools::ToText(program.Graph());
        // All components are 1.5, so the order yxwz makes no difference and the first of the four
        // elements serves each.
        EXPECT_THAT(text, HasSubstr("r3:f32 = r1, r9[0..3].xxxx\n"));
        EXPECT_THAT(text, HasSubstr("r5:f32 = r3, r9[0..3].xxxx\n"));
        EXPECT_THAT(text, HasSubstr("= r1, r6, 0x0\n")) << "the place of each vertex lies in its half";
        EXPECT_THAT(std::span(shader->program->immediateConstants.begin(), 4),
                    testing::ElementsAre(0x3FC00000, 0, 0, 0));
        // Still four after the second compile: the constants are found again and not appended.
        EXPECT_EQ(shader->program->immediateConstants.Size(), 4u);
        // The declared register and the four elements of the constants.
        EXPECT_EQ(shader->program->pushedConstants.Registers().Size(), 5u);
    }
}

// One that was built without them would take them for its inputs.
TEST(ConstantPromotion, AddsNothingToThePayloadOfFinishedKernels)
{
    const auto shader = TestTools::TestShader::Create();
    ASSERT_TRUE(shader);
    // Set before the program is built. With a minimum of 1 the single use would suffice, so it is
    // this flag that keeps the constant where it was.
    shader->program->promotedConstants.isSettled = true;
    const TestTools::ProgramOfPath program(R"(
        ChannelIndex r1
        Vec4Move r2 = 1.5
        Vec4Add r3 = r1, r2
        KeepAlive = r3)",
                                           true, RenderCoreFamily::FamA, shader.Get());
    program->options[CompileOption::ConstantPromotionMinimum] = 1;
    EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CPromoteConstantsPass>(*program)));
    EXPECT_THAT(TestTools::ToText(program.Graph()), HasSubstr("r3:f32 = r1, r2\n"));
    EXPECT_EQ(shader->program->immediateConstants.Size(), 0u);
}

} // namespace
} // namespace OXA
