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
};

ErrorCode Shorten(const ILShader& shader)
{
    return PeepholeOptimizeIL(shader, shader.shader->controls, shader.shader->needsPrecise);
}

void Check(std::initializer_list<Case> cases, void (*prepare)(ILShader&) = nullptr)
{
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        ILShader shader(c.before);
        shader.Split();
        if (prepare)
            prepare(shader);
        EXPECT_EQ(Shorten(shader), ErrorCode::Success);
        EXPECT_EQ(shader.Text(), Lines(c.after ? c.after : c.before));
    }
}

TEST(Peephole, FusesMultiplyAdds)
{
    Check({
        {"part of the register", R"(MultiplyFloat r0.xy = r1, r2
                                    AddFloat r0.xy = r0.xyyy, r3)",
         "MultiplyAddFloat r0.xy = r1, r2, r3"},
        {"second operand, negated", R"(MultiplyFloat r0 = r1, r2
                                       AddFloat r0 = r3, -r0)",
         "MultiplyAddFloat r0 = -r1, r2, r3"},
        {"sizes", R"(MultiplyFloat r0 = r1, -0.5
                     AddFloat r0 = -|r0|, r3)",
         "MultiplyAddFloat r0 = -|r1|, 0.5, r3"},
        {"twice the product", R"(MultiplyFloat r0.xy = r1, r2
                                 AddFloat r0.xy = r0, r0.yxxx)"},
        {"product in another component", R"(MultiplyFloat r0.xy = r1, r2
                                            AddFloat r0.xy = r0, r0.zyyy)"},
        {"component from before", R"(MultiplyFloat r0.xy = r1, r2
                                     AddFloat r0.xy = r0, r0.zwww)",
         "MultiplyAddFloat r0.xy = r1, r2, r0.zw"},
        {"product as an index", R"(MultiplyFloat r0.x = r1, r2
                                   AddFloat r0.x = r0.x, x0[r0.x])"},
        {"precise", R"(MultiplyFloat r0 = r1, r2
                       AddFloat.precise r0 = r0, r3)"},
        {"clamped between", R"(MultiplyFloat sat r0 = r1, r2
                               AddFloat r0 = r0, r3)"},
    });
    constexpr Case kFusable = {"", R"(MultiplyFloat r0 = r1, r2
                                      AddFloat r0 = r0, r3)"};
    Check({kFusable}, [](ILShader& shader) { shader.shader->needsPrecise = true; });
    Check({kFusable}, [](ILShader& shader) { shader.Program().forbidsRefactoring = true; });
    Check({kFusable}, [](ILShader& shader) { shader.Program().hasInvariantOutput = true; });
    Check({kFusable},
          [](ILShader& shader) { shader.shader->controls[CompileControl::FuseMultiplyAdds] = 0; });
}

TEST(Peephole, ChoosesWithoutBranches)
{
    Check({
        {"compare with 0", R"(
            CompareFloat.Less r0.x = r1.y, 0
            If.NonZero r0.x
                Move r2.xy = r3
            Else
                Move r2.xy = c0
            EndIf
            Return)",
         R"(CompareFloat.Less r0.x = r1.y, 0
            CompareSelectFloat.Less r2.xy = r1.y, 0, r3, c0
            Return)"},
        {"when it does not hold", R"(
            CompareSelectFloat.Less r0.x = r1.y, r1, 1.0, 0
            If.Zero r0.x
                Move r2.xy = r3
            Else
                Move r2.xy = c0
            EndIf
            Return)",
         R"(CompareSelectFloat.Less r0.x = r1.y, r1, 1.0, 0
            CompareSelectFloat.Less r2.xy = r1.y, r1.x, c0, r3
            Return)"},
        {"operand overwritten", R"(
            CompareFloat.Less r0.x = r0, 0
            If.NonZero r0.x
                Move r2 = r3
            Else
                Move r2 = c0
            EndIf
            Return)"},
        {"elements of an array", R"(
            CompareFloat.Less r0.x = r1, 0
            If.NonZero r0.x
                Move x0[1] = r3
            Else
                Move x0[2] = c0
            EndIf
            Return)"},
        {"known condition", "ConditionalMove.NonZero r0.xy = 3, r1, r2", "Move r0.xy = r1"},
        {"known, under a predicate", "(p0) ConditionalMove.Zero r0.xy = 3, r1, r2", "(p0) Move r0.xy = r2"},
        {"known per channel", "ConditionalMove.NonZero r0.xy = (1, 0, 0, 0), r1, r2"},
        {"known and in place", R"(ConditionalMove.Zero r0.xy = 3, r1, r0
                                  Return)",
         "Return"},
        {"idle", R"(Move r0.xz = r0.xyzz
                    Move r0.xy = r0.x)",
         "Move r0.xy = r0.x"},
    });
}

TEST(Peephole, FindsMinimaAndMaxima)
{
    Check({
        {"other if less", "CompareSelectFloat.Less r0 = r1, r2, r2, r1", "MaximumFloat r0 = r1, r2"},
        {"own if less", "CompareSelectFloat.LessEqual r0 = r1, r2, r1, r2", "MinimumFloat r0 = r1, r2"},
        {"other if greater", "CompareSelectFloat.GreaterEqual r0 = r1, r2, r2, r1",
         "MinimumFloat r0 = r1, r2"},
        {"opposite", "CompareSelectFloat.Less r0 = r1, 0, -r1, 0", "MaximumFloat r0 = -r1, 0"},
        {"equality", "CompareSelectFloat.Equal r0 = r1, r2, r2, r1"},
        {"precise", "CompareSelectFloat.Less.precise r0 = r1, r2, r2, r1"},
        {"under an if", R"(
            CompareFloat.Greater r0.x = r1.y, r2
            If.NonZero r0.x
                Move r2.x = r1.y
            EndIf)",
         R"(CompareFloat.Greater r0.x = r1.y, r2
            MaximumFloat r2.x = r1.y, r2)"},
        {"under another if", R"(
            CompareFloat.Greater r0.x = r1.y, r2
            If.NonZero r0.y
                Move r2.x = r1.y
            EndIf)"},
        {"several components", R"(
            CompareFloat.Greater r0.xy = r1, r2
            If.NonZero r0.x
                Move r2.xy = r1
            EndIf)"},
    });
}

TEST(Peephole, MergesScalars)
{
    Check({
        {"exponents", R"(
            ExponentBase2 r1.x = r2.x
            ExponentBase2 r1.y = r2.z
            ExponentBase2 r1.y = r2.z)",
         R"(ExponentBase2 r1.xy = r2.xzzw
            ExponentBase2 r1.y = r2.z)"},
        {"exponent of an exponent", R"(ExponentBase2 r1.x = r1.y
                                       ExponentBase2 r1.y = r1.x)"},
        {"exponents and logarithms", R"(ExponentBase2 r1.x = r2.x
                                        LogarithmBase2 r1.y = r2.y)"},
        {"loads", R"(
            LoadStructured r3.x = r1.x, 0, u0.x
            LoadStructured r3.y = r1.x, 4, u0.x
            LoadStructured r3.z = r1.x, 8, u0.x
            LoadStructured r3.w = r1.x, 12, u0.x)",
         "LoadStructured r3 = r1.x, 0, u0"},
        {"load with a gap", R"(LoadStructured r3.x = r1.x, 0, u0.x
                               LoadStructured r3.y = r1.x, 8, u0.x)"},
        {"loaded index", R"(LoadStructured r1.x = r1.x, 0, u0.x
                            LoadStructured r1.y = r1.x, 4, u0.x)"},
    });
}

TEST(Peephole, ShortensLoops)
{
    Check({
        {"break", R"(Loop
                     If.Zero r0.x
                     Break
                     EndIf
                     EndLoop)",
         R"(Loop
            BreakConditional.Zero r0.x
            EndLoop)"},
        {"continues at the end", R"(Loop
                                    Break
                                    Continue
                                    Continue
                                    EndLoop)",
         R"(Loop
            Break
            EndLoop)"},
        {"continues", R"(Loop
                         Continue
                         Continue
                         Break
                         EndLoop)",
         R"(Loop
            Continue
            Break
            EndLoop)"},
        {"continue or break", R"(Loop
                                 ContinueConditional.Zero r0.x
                                 Break
                                 EndLoop)",
         R"(Loop
            BreakConditional.NonZero r0.x
            EndLoop)"},
        {"idle continue", R"(
            Loop
                ContinueConditional.Zero r0.x
                BreakConditional.NonZero r0.x
            EndLoop)",
         R"(Loop
            BreakConditional.NonZero r0.x
            EndLoop)"},
        {"continue over more", R"(
            Loop
                ContinueConditional.Zero r0.x
                BreakConditional.NonZero r0.x
                Move o0 = v0
            EndLoop)"},
        {"inverted condition", R"(
            Loop
                CompareSelectInt.Less r1.x = r0.x, 5, 1, 0
                CompareSelectInt.Equal r2.x = r1.x, 0, 1, 0
                BreakConditional.NonZero r2.x
            EndLoop)",
         R"(Loop
            CompareInt.GreaterEqual r2.x = r0.x, 5
            BreakConditional.NonZero r2.x
            EndLoop)"},
        {"condition read again", R"(
            Loop
                CompareSelectInt.Less r1.x = r0.x, 5, 1, 0
                CompareSelectInt.Equal r2.x = r1.x, 0, 1, 0
                BreakConditional.NonZero r2.x
                Move r3 = r1
            EndLoop)"},
        {"condition of some channels", R"(
            Loop
                (p0) CompareSelectInt.Less r1.x = r0.x, 5, 1, 0
                CompareSelectInt.Equal r2.x = r1.x, 0, 1, 0
                BreakConditional.NonZero r2.x
            EndLoop)"},
        {"condition read in front", R"(
            Move r3 = r1
            Loop
                CompareSelectInt.Less r1.x = r0.x, 5, 1, 0
                CompareSelectInt.Equal r2.x = r1.x, 0, 1, 0
                BreakConditional.NonZero r2.x
            EndLoop)"},
    });
}

TEST(Peephole, DiscardsUnderTheConditionOfTheIf)
{
    const TestTools::TestShaderSetup pixel = {.stage = SHADER_TYPE::Pixel};
    for (const Case& c : {
             Case{"always", R"(If.NonZero r0.x
                               Discard.NonZero 1
                               EndIf)",
                  "Discard.NonZero r0.x"},
             Case{"comparison", R"(If.Zero r0.x
                                   DiscardCompareFloat.Less 0.5, (1.0, 2.0, 3.0, 4.0)
                                   EndIf)",
                  "Discard.Zero r0.x"},
             Case{"under a predicate",
                  R"(If.NonZero r0.x
                     (p0) Discard.NonZero 1
                     EndIf)",
                  nullptr},
             Case{"not in all channels",
                  R"(If.Zero r0.x
                     DiscardCompareFloat.Less 0.5, (1.0, 0, 3.0, 4.0)
                     EndIf)",
                  nullptr},
         }) {
        SCOPED_TRACE(c.name);
        ILShader shader(c.before, pixel);
        shader.Split();
        EXPECT_EQ(Shorten(shader), ErrorCode::Success);
        EXPECT_EQ(shader.Text(), Lines(c.after ? c.after : c.before));
    }
}

// The functions of a shader hand values over in full precision.
TEST(Peephole, KeepsMovesAtCalls)
{
    const char* const program = R"(Move r1 = r0
                                   Return
                                   Label #1
                                   Move r0 = r1
                                   Return)";
    ILShader shader(program, {.stage = SHADER_TYPE::Compute, .client = COMPILER_CLIENT_TYPE::OpenCL});
    shader.Split();
    EXPECT_EQ(Shorten(shader), ErrorCode::Success);
    EXPECT_EQ(shader.Text(), Lines(R"(Move.precise r1 = r0
                                      Return
                                      --
                                      Label #1
                                      Move.precise r0 = r1
                                      Return)"));
}

} // namespace
} // namespace OXA
