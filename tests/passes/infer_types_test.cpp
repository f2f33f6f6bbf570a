// Moves and parts of registers learn the type of what they hold.
#include "passes/analysis/infer_types.h"
#include "shared/program_of_path.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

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
    EXPECT_THAT(text, testing::HasSubstr("RegisterSplit(8) r5:f32, r6 = r10..11"))
        << "whose readers disagree";
}

} // namespace
} // namespace OXA
