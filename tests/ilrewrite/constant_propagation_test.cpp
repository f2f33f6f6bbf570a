/*
 * Checks what PropagateILConstants makes of small programs in which some values are known
 * beforehand. Each row gives a program and, where something should change, the expected text;
 * Check splits the shader, runs the rewrite, and compares both the text and the reported flag. The
 * tests go from computing results, through the places where a known value stops holding and
 * constant registers as sources, to indices. Programs are not executed here, so an expected text
 * must be right in itself.
 */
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
    // Passed on to the rewrite. With false, the rows still expect a constant in an If and a
    // constant register in an AddFloat, but a Move of a known value keeps its register.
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
    // Ties the flag to the text: a change reported for a program that stays the same fails just as
    // an unreported one does.
    EXPECT_EQ(changed, c.after != nullptr);
}

// Values are known per channel. ShiftLeft reads r0.wzyx as (4, 3, 2, 1) and gives (8, 6, 4, 2).
// The swap reads both channels before it writes either, so r0.xy becomes (2, 1) and r1.x is 2.
TEST(ConstantPropagation, ComputesWhatIsKnown)
{
    // An instruction may stay while what is known about it is still used: the product keeps its
    // MultiplyUInt, yet r2.x receives 15. A division by 0 is not computed, only its operand is
    // filled in. A sat result counts as unknown, so the AddInt behind it stays.
    for (const Case& c : {
             Case{"sum", R"(Move r0.x = 3
                            AddInt r1.x = r0.x, 4)",
                  R"(Move r0.x = 3
                     MoveInt r1.x = 7)"},
             Case{"four at once", R"(Move r0 = (1, 2, 3, 4)
                                     ShiftLeft r1 = r0.wzyx, 1)",
                  R"(Move r0 = (1, 2, 3, 4)
                     MoveUInt r1 = (8, 6, 4, 2))"},
             Case{"swap", R"(Move r0.xy = (1, 2, 0, 0)
                             Move r0.xy = r0.yx
                             AddInt r1.x = r0.x, 0)",
                  R"(Move r0.xy = (1, 2, 0, 0)
                     Move r0.xy = (2, 1, 1, 1)
                     MoveInt r1.x = 2)"},
             Case{"selection", R"(Move r0 = 3
                                  CompareSelectInt.Less r1.x = r0.x, 4, 5, 6)",
                  R"(Move r0 = 3
                     MoveInt r1.x = 5)"},
             Case{"comparison of floats, which gives a short integer",
                  R"(CompareFloat.Less half r1.x = 1.0, 2.0
                     Move r2.x = r1.x)",
                  R"(MoveUInt half r1.x = half -1
                     Move r2.x = -1)"},
             Case{"difference between pixels", R"(Move r0 = 3
                                                  DerivativeX r1.x = r0.x)",
                  R"(Move r0 = 3
                     Move r1.x = 0)"},
             Case{"low half of a product",
                  R"(Move r0 = 3
                     MultiplyUInt null, r1.x = r0.x, 5
                     Move r2.x = r1.x)",
                  R"(Move r0 = 3
                     MultiplyUInt null, r1.x = 3, 5
                     Move r2.x = 15)"},
             Case{"division by 0", R"(Move r0 = 0
                                      DivideUInt r1.x, null = r2.x, r0.x)",
                  R"(Move r0 = 0
                     DivideUInt r1.x, null = r2.x, 0)"},
             Case{"nothing for a clamped result", R"(Move sat r0 = 3
                                                     AddInt r1.x = r0.x, 4)"},
             Case{"branch", R"(Move r0 = 3
                               If.NonZero r0.y
                               Return
                               EndIf
                               Move r1 = r0)",
                  R"(Move r0 = 3
                     If.NonZero 3
                     Return
                     EndIf
                     Move r1 = r0)",
                  false},
         })
        Check(c);
}

// What is learned in a branch or a loop ends with it.
TEST(ConstantPropagation, KnowsWhereFactsHold)
{
    // A value survives only if it holds on each way to the read. Behind the branch r0.x is 1 or 3;
    // Case 1 can be entered straight from the switch; a loop's first line is also reached from its
    // end, so a write or a Call inside makes the value unknown from the top. A predicated Move may
    // leave the old value in place.
    for (const Case& c : {
             Case{"other branch", R"(If.Zero r5.x
                                     Move r0.x = 3
                                     Else
                                     AddInt r1.x = r0.x, 4
                                     EndIf)"},
             Case{"behind the branch",
                  R"(Move r0.x = 1
                     If.Zero r5.x
                     Move r0.x = 3
                     EndIf
                     Move r1.x = r0.x)"},
             Case{"next case", R"(
                 Switch r5.x
                 Case 0
                     Move r0.x = 3
                 Case 1
                     Move r1.x = r0.x
                 EndSwitch)"},
             Case{"written in the loop",
                  R"(Move r0.x = 3
                     Loop
                     AddInt r0.x = r0.x, 1
                     Break
                     EndLoop)"},
             Case{"unchanged in the loop",
                  R"(Move r0.x = 3
                     Loop
                     AddInt r1.x = r1.x, r0.x
                     Break
                     EndLoop)",
                  R"(Move r0.x = 3
                     Loop
                     AddInt r1.x = r1.x, 3
                     Break
                     EndLoop)"},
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
             Case{"some channels", R"(CompareInt.Less p0 = r1, r2
                                      (p0) Move r0.x = 3
                                      Move r1.x = r0.x)"},
         })
        Check(c);
}

TEST(ConstantPropagation, FollowsConstantRegisters)
{
    // r0.x is c1.w and r0.y is c1.z, so r0.xxyy turns into c1.wwzz. A value gathered from c1 and
    // c2 cannot be named by one operand and stays in r0. An unknown integer is still LessEqual to
    // itself, which gives 1, but a float could be NaN, for which Equal is false.
    for (const Case& c : {
             Case{"copy", R"(Move r0 = c1.wzyx
                             AddFloat r1 = r0.xxyy, r2)",
                  R"(Move r0 = c1.wzyx
                     AddFloat r1 = c1.wwzz, r2)",
                  false},
             Case{"two registers", R"(Move r0.x = c1
                                      Move r0.yzw = c2
                                      AddFloat r1 = r0, r2)"},
             Case{"integer equals itself",
                  R"(CompareSelectInt.LessEqual r0.x = c1.x, c1.x, 1, 2
                     Move r1.x = r0.x)",
                  R"(MoveInt r0.x = 1
                     Move r1.x = 1)"},
             Case{"float may be no number",
                  R"(CompareSelectFloat.Equal r0.x = c1.x, c1.x, 1, 2
                     Move r1.x = r0.x)"},
         })
        Check(c);
}

TEST(ConstantPropagation, ResolvesIndices)
{
    // The known index is added to the fixed part: x0[r0.x+2] with 3 is x0[5], and cb0[2]@[r0.x]
    // picks buffer 3, element 2. An index stays as it is where the result would lie outside what
    // is declared, such as x0[99] or u7.
    for (const Case& c : {
             Case{"element", R"(Move r0.x = 3
                                Move x0[r0.x+2] = x1[r0.x])",
                  R"(Move r0.x = 3
                     Move x0[5] = x1[3])"},
             Case{"beyond the array", R"(Move r0.x = 99
                                         Move x0[r0.x] = r1)"},
             Case{"UAV", R"(Move r0.x = 1
                            StoreRaw u0[r0.x] = r2.x, r1)",
                  R"(Move r0.x = 1
                     StoreRaw u1 = r2.x, r1)"},
             Case{"UAV that is read", R"(Move r0.x = 1
                                         LoadRaw r1 = r2.x, u0[r0.x])",
                  R"(Move r0.x = 1
                     LoadRaw r1 = r2.x, u1)"},
             Case{"undeclared UAV", R"(Move r0.x = 7
                                       StoreRaw u0[r0.x] = r2.x, r1)"},
             Case{"buffer", R"(Move r0.x = 3
                               Move r1 = cb0[r0.x+1])",
                  R"(Move r0.x = 3
                     Move r1 = cb0[4])"},
             Case{"buffer among others", R"(Move r0.x = 3
                                            Move r1 = cb0[2]@[r0.x])",
                  R"(Move r0.x = 3
                     Move r1 = cb3[2])"},
         })
        Check(c);
    // There, a register stands for a range of the client's layout.
    Check({"UAV of a range", R"(Move r0.x = 1
                                StoreRaw u0[r0.x] = r2.x, r1)"},
          {.version = SHADER_VERSION_TYPE::V5});
}

} // namespace
} // namespace OXA
