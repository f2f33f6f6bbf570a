/*
 * Checks the analysis that finds which components of a temporary may be read before the program
 * has written them. Each case is a short program in text form, which ILShader takes in and splits
 * for FindInitialValues. The answer is a mask for each temporary, and the cases compare that of
 * temporary 1.
 */
#include "translate/stage/initial_values.h"

#include "shared/il_shader.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using TestTools::ILShader;

// Of the temporary 1: what the program may read before it writes it needs a value.
TEST(InitialValues, AreForWhatMayBeReadBeforeItIsWritten)
{
    // One bit for each component, x = 1, y = 2, z = 4 and w = 8, so zw is 12.
    constexpr uint8_t kNone = 0, kX = 1, kXY = 3, kZW = 12;
    // A write within a branch counts up to its EndIf only: x needs a value behind the branch even
    // where both sides write it. A write before the branch still counts, which leaves y alone, 3 &
    // ~1 = 2. In the loop, the first round reads x before any write, while y is written first.
    struct
    {
        const char* name;
        const char* program;
        uint8_t needed;
    } const cases[] = {
        {"written first", "Move r1 = v0 \n Move o0 = r1", kNone},
        {"never read", "Move r1.x = v0.x", kNone},
        {"in part", "Move r1.xy = v0.xy \n Move o0 = r1", kZW},
        {"by its own instruction", "AddFloat r1.x = r1.x, v0.x", kX},
        {"on one side of a branch", R"(If.NonZero v0.x
                                         Move r1.xy = v0.xy
                                       Else
                                         Move r1.x = v0.x
                                       EndIf
                                       Move o0.xy = r1.xyyy)",
         kXY},
        {"within a branch", R"(If.NonZero v0.x
                                 Move r1.x = v0.x
                                 Move o0.x = r1.xxxx
                               EndIf)",
         kNone},
        {"behind a branch", R"(Move r1.x = v0.x
                               If.NonZero v0.x
                                 Move r1.xy = v0.xy
                               EndIf
                               Move o0.xy = r1.xyyy)",
         kXY & ~kX},
        {"in the next round", R"(Loop
                                   BreakConditional.NonZero r1.x
                                   Move r1.xy = v0.xy
                                   Move o0.y = r1.yyyy
                                 EndLoop)",
         kX},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ILShader shader(c.program);
        Array<uint8_t> components;
        ASSERT_EQ(FindInitialValues(shader.Split(), components), ErrorCode::Success);
        EXPECT_EQ(components.Get(1), c.needed);
    }
}

} // namespace
} // namespace OXA
