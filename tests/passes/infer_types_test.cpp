// Moves and parts of registers learn the type of what they hold.
#include "passes/analysis/infer_types.h"
#include "shared/program_of_path.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

// Checks that moves and split parts without a type take one from the value they copy or from those
// who read them, and that a merge of differing types falls back to plain bits of the same size.
// Each test runs the pass on a short program and looks for single printed instructions.
TEST(InferTypes, FromSourcesAndUsers)
{
    const std::string text = TestTools::TextAfter<CInferTypesPass>(R"(
        ChannelIndex r1
        ScalarU32ToF32 r2 = r1
        RegisterMove r3 = r2
        RegisterMove r4 = r3
        RegisterJoin r10..11 = r1, r2
        RegisterSplit r5, r6 = r10..11
        ScalarAdd r7 = r5, r4
        ScalarAddS32 r8 = r6, r6
        ScalarMultiply r9 = r6, r7
        KeepAlive = r8
        KeepAlive = r9)",
                                                                   false);
    EXPECT_THAT(text, testing::HasSubstr("RegisterMove(8) r4:f32 = r3"));
    // r5 goes into a float sum. r6 goes into an s32 sum and also into a float product, so it keeps
    // no type.
    EXPECT_THAT(text, testing::HasSubstr("RegisterSplit(8) r5:f32, r6 = r10..11"))
        << "whose readers disagree";
}

// A register of such a value has four channels, not eight.
TEST(InferTypes, KeepsTheSizeWhereTypesDisagree)
{
    const TestTools::ProgramOfPath program(R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarU32ToS64 r3..4 = r1
          ScalarCompareU32 ; r2 = r1, 4 {less}
          If = 0, 0; r2
        b1 -> b2
          ScalarLoadImmediate64 r5..6 = 0, 1
        b2
          Phi r7..8 = r3..4, r5..6
          ScalarUnpack64 r9, r10 = r7..8
          KeepAlive = r9)",
                                           false, RenderCoreFamily::FamC);
    EXPECT_THAT(TestTools::TextAfter<CInferTypesPass>(program),
                testing::HasSubstr("r7..8:b64 = r3..4, r5..6"));
}

} // namespace
} // namespace OXA
