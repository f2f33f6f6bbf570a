#include "ilrewrite/rewrites.h"
#include "shared/il_shader.h"

namespace OXA {
namespace {

using TestTools::ILShader;
using TestTools::Lines;

struct Case
{
    const char* name;
    const char* before;
    const char* after = nullptr; // null: as before
    bool replacesReads = true;
};

void Check(const Case& c, const TestTools::TestShaderSetup& setup = {})
{
    SCOPED_TRACE(c.name);
    ILShader shader(c.before, setup);
    shader.Split();
    bool changed = false;
    EXPECT_EQ(PropagateILConstants(shader, c.replacesReads, changed), ErrorCode::Success);
    EXPECT_EQ(shader.Text(), Lines(c.after ? c.after : c.before));
    EXPECT_EQ(changed, c.after != nullptr);
}

TEST(ConstantPropagation, ComputesWhatIsKnown)
{
    for (const Case& c : {
             Case{"sum", "Move r0.x = 3 \n AddInt r1.x = r0.x, 4", "Move r0.x = 3 \n MoveInt r1.x = 7"},
             Case{"four at once", "Move r0 = (1, 2, 3, 4) \n ShiftLeft r1 = r0.wzyx, 1",
                  "Move r0 = (1, 2, 3, 4) \n MoveUInt r1 = (8, 6, 4, 2)"},
             Case{"swap", "Move r0.xy = (1, 2, 0, 0) \n Move r0.xy = r0.yx \n AddInt r1.x = r0.x, 0",
                  "Move r0.xy = (1, 2, 0, 0) \n Move r0.xy = (2, 1, 1, 1) \n MoveInt r1.x = 2"},
             Case{"selection", "Move r0 = 3 \n CompareSelectInt.Less r1.x = r0.x, 4, 5, 6",
                  "Move r0 = 3 \n MoveInt r1.x = 5"},
             Case{"difference between pixels", "Move r0 = 3 \n DerivativeX r1.x = r0.x",
                  "Move r0 = 3 \n Move r1.x = 0"},
             Case{"low half of a product",
                  "Move r0 = 3 \n MultiplyUInt null, r1.x = r0.x, 5 \n Move r2.x = r1.x",
                  "Move r0 = 3 \n MultiplyUInt null, r1.x = 3, 5 \n Move r2.x = 15"},
             Case{"division by 0", "Move r0 = 0 \n DivideUInt r1.x, null = r2.x, r0.x",
                  "Move r0 = 0 \n DivideUInt r1.x, null = r2.x, 0"},
             Case{"nothing for a clamped result", "Move sat r0 = 3 \n AddInt r1.x = r0.x, 4"},
             Case{"branch", "Move r0 = 3 \n If.NonZero r0.y \n Return \n EndIf \n Move r1 = r0",
                  "Move r0 = 3 \n If.NonZero 3 \n Return \n EndIf \n Move r1 = r0", false},
         })
        Check(c);
}

// What is learned in a branch or a loop ends with it.
TEST(ConstantPropagation, KnowsWhereFactsHold)
{
    for (const Case& c : {
             Case{"other branch", "If.Zero r5.x \n Move r0.x = 3 \n Else \n AddInt r1.x = r0.x, 4 \n EndIf"},
             Case{"behind the branch",
                  "Move r0.x = 1 \n If.Zero r5.x \n Move r0.x = 3 \n EndIf \n Move r1.x = r0.x"},
             Case{"next case", R"(
                 Switch r5.x
                 Case 0
                     Move r0.x = 3
                 Case 1
                     Move r1.x = r0.x
                 EndSwitch)"},
             Case{"written in the loop",
                  "Move r0.x = 3 \n Loop \n AddInt r0.x = r0.x, 1 \n Break \n EndLoop"},
             Case{"unchanged in the loop",
                  "Move r0.x = 3 \n Loop \n AddInt r1.x = r1.x, r0.x \n Break \n EndLoop",
                  "Move r0.x = 3 \n Loop \n AddInt r1.x = r1.x, 3 \n Break \n EndLoop"},
             Case{"call in the loop", R"(
                 Move r0.x = 3
                 Loop
                     AddInt r1.x = r1.x, r0.x
                     Call #1
                     Break
                 EndLoop
                 Return
                 --
                 Label #1
                 Return)"},
             Case{"some channels", "CompareInt.Less p0 = r1, r2 \n (p0) Move r0.x = 3 \n Move r1.x = r0.x"},
         })
        Check(c);
}

TEST(ConstantPropagation, FollowsConstantRegisters)
{
    for (const Case& c : {
             Case{"copy", "Move r0 = c1.wzyx \n AddFloat r1 = r0.xxyy, r2",
                  "Move r0 = c1.wzyx \n AddFloat r1 = c1.wwzz, r2", false},
             Case{"two registers", "Move r0.x = c1 \n Move r0.yzw = c2 \n AddFloat r1 = r0, r2"},
             Case{"integer equals itself",
                  "CompareSelectInt.LessEqual r0.x = c1.x, c1.x, 1, 2 \n Move r1.x = r0.x",
                  "MoveInt r0.x = 1 \n Move r1.x = 1"},
             Case{"float may be no number",
                  "CompareSelectFloat.Equal r0.x = c1.x, c1.x, 1, 2 \n Move r1.x = r0.x"},
         })
        Check(c);
}

TEST(ConstantPropagation, ResolvesIndices)
{
    for (const Case& c : {
             Case{"element", "Move r0.x = 3 \n Move x0[r0.x+2] = x1[r0.x]",
                  "Move r0.x = 3 \n Move x0[5] = x1[3]"},
             Case{"beyond the array", "Move r0.x = 99 \n Move x0[r0.x] = r1"},
             Case{"UAV", "Move r0.x = 1 \n StoreRaw u0[r0.x] = r2.x, r1",
                  "Move r0.x = 1 \n StoreRaw u1 = r2.x, r1"},
             Case{"undeclared UAV", "Move r0.x = 7 \n StoreRaw u0[r0.x] = r2.x, r1"},
             Case{"buffer", "Move r0.x = 3 \n Move r1 = cb0[r0.x+1]", "Move r0.x = 3 \n Move r1 = cb0[4]"},
         })
        Check(c);
    // There, a register stands for a range of the client's layout.
    Check({"UAV of a range", "Move r0.x = 1 \n StoreRaw u0[r0.x] = r2.x, r1"},
          {.version = SHADER_VERSION_TYPE::V5});
}

} // namespace
} // namespace OXA
