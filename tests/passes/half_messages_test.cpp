// Texels that become halves come as such.
#include "passes/transform/half_messages.h"
#include "shared/program_of_path.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;

// Samples a texel and makes a half of its first component, r20. The readers decide what becomes of
// the second, r21, and with it whether the whole message can return halves.
std::string After(const std::string& readers, RenderCoreFamily family = RenderCoreFamily::FamD)
{
    const TestTools::ProgramOfPath program(
        "ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n "
        "Sample r10..13 = r2, r2 \n RegisterSplit r20, r21, -, - = r10..13 \n "
        "ScalarMove r30:f32/word/half = r20 \n" +
            readers,
        false, family);
    // The family comes from the program, so the same text can give different results for two
    // families.
    EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CHalfMessagesPass>(*program)));
    TestTools::ExpectTrueChains(*program);
    return TestTools::ToText(program.Graph());
}

TEST(HalfMessages, ReturnTexels)
{
    const char* halves = "ScalarMove r31:f32/word/half = r21 \n KeepAlive = r31/word/half \n "
                         "KeepAlive = r30/word/half";
    // The sample and the split both change their type, and the moves to halves disappear. Their
    // readers take r20 and r21 directly.
    EXPECT_THAT(After(halves), HasSubstr("Sample(8) r10..13/word/half, r0..1 = r2, r2\n"
                                         "  RegisterSplit(8) r20:f32/word/half, r21:f32/word/half, -, - = "
                                         "r10..13/word/half\n"
                                         "  KeepAlive(8) = r21/word/half\n  KeepAlive(8) = r20/word/half"));
    // The same readers change nothing on FamC.
    EXPECT_THAT(After(halves, RenderCoreFamily::FamC), Not(HasSubstr("Sample(8) r10..13/word")));
    // r21 is read with 32 bits here. The components share one message, so this single reader keeps
    // r20 at full width too.
    EXPECT_THAT(After("KeepAlive = r30/word/half \n KeepAlive = r21"),
                Not(HasSubstr("Sample(8) r10..13/word")))
        << "somebody wants all bits";
    // A move that saturates does more than convert, so it can't be replaced by the type of the
    // message.
    EXPECT_THAT(After("KeepAlive = r30/word/half \n ScalarMove r31:f32/word/half.sat = r21 \n KeepAlive = "
                      "r31/word/half"),
                Not(HasSubstr("Sample(8) r10..13/word")));
}

TEST(HalfMessages, WriteColors)
{
    // Widens the half r3 to r4 and writes r4 as three colors. The message can take halves only if
    // alpha, the fourth source, fits one as well.
    const auto after = [](const char* alpha, RenderCoreFamily family = RenderCoreFamily::FamD) {
        const TestTools::ProgramOfPath program(std::string(R"(
            ChannelIndex r1
            ScalarU32ToF32 r2 = r1
            ScalarMove r3:f32/word/half = r2
            ScalarMove r4:f32 = r3/word/half
            RenderTargetWriteNarrow r50..53 = r4, -r4, r4, )") +
                                                   alpha,
                                               false, family);
        EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CHalfMessagesPass>(*program)));
        TestTools::ExpectTrueChains(*program);
        return TestTools::ToText(program.Graph());
    };
    // The write reads r3 in place of r4 and keeps the minus of the second source. 1.0 is exact as
    // a half, so it is no obstacle.
    EXPECT_THAT(after("1.0"), HasSubstr("r3:f32/word/half = r2\n  RenderTargetWriteNarrow(8) r50..53 = "
                                        "r3/word/half, -r3/word/half, r3/word/half, 0x3f800000\n"));
    // 0.1 has fraction bits below the ten that a half keeps, so all four sources stay as they
    // were.
    EXPECT_THAT(after("0.1"), HasSubstr("r4, -r4, r4, 0x3dcccccd")) << "not a constant that needs more";
    // r2 is a full float that wasn't widened from a half, and passing it as one would lose bits.
    EXPECT_THAT(after("r2"), HasSubstr("r4, -r4, r4, r2"));
    EXPECT_THAT(after("1.0", RenderCoreFamily::FamC), HasSubstr("r4, -r4, r4, 0x3f800000"));
}

} // namespace
} // namespace OXA
