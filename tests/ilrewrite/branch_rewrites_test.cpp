// Branches, switches and loops whose way is known. random_programs_test.cpp tells that programs keep doing
// what they did; here stands what becomes of them.
#include "ilrewrite/rewrites.h"
#include "shared/il_interpreter.h"
#include "shared/il_shader.h"

namespace OXA {
namespace {

using TestTools::Behaviour;
using TestTools::ILShader;
using TestTools::Lines;

// All three fields are given in each row: a program that must stay as it is appears twice, and an
// empty after means that nothing of it is left.
struct Case
{
    const char* name;
    const char* before;
    const char* after;
};

// Checks two things for each program: that its text becomes what the row says, and that it still
// does what it did. The second check also catches a row whose expected text is itself wrong.
template <class Rewrite>
void ExpectRewrites(std::initializer_list<Case> cases, Rewrite rewrite)
{
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        ILShader shader(c.before);
        // Taken before the rewrite, which alters the shader in place; afterwards there would be
        // nothing left to compare with.
        const std::string before = Behaviour(shader);
        EXPECT_EQ(rewrite(shader.Split()), ErrorCode::Success);
        EXPECT_EQ(shader.Text(), Lines(c.after));
        EXPECT_EQ(Behaviour(shader), before);
    }
}

TEST(DecidedBranches, FollowFromWhatIsKnown)
{
    const auto rewrite = [](ILShader& shader) {
        bool changed;
        return RemoveDecidedBranches(shader, changed);
    };
    // The inner Equal 5 holds up to its EndIf; then "not 0" holds again and removes If.Zero. A
    // write inside a loop ends the fact for the code behind it. Float equality with 0 also holds
    // for -0, whose bits are not 0, so If.Zero stays. Case 3 is entered only from the switch, so
    // r1.x is 3 there; Case 4 is also reached by running on from Case 3, with r1.x still 3, so its
    // comparison stays.
    ExpectRewrites(
        {
            {"constant", R"(If.NonZero 0
                                Move r0 = v0
                            Else
                                Move r1 = v1
                            EndIf)",
             "Move r1 = v1"},
            {"the same condition within", R"(
                 IfCompareInt.Equal r1.x, 7
                     IfCompareUInt.NotEqual r1.x, 7
                         Move r0 = v0
                     EndIf
                     If.NonZero r1.x
                         Move r2 = v0
                     EndIf
                 EndIf)",
             R"(IfCompareInt.Equal r1.x, 7
                Move r2 = v0
                EndIf)"},
            {"what a value is not", R"(
                 If.NonZero r1.x
                     IfCompareInt.Greater r1.x, 5
                         Move r0 = v0
                     EndIf
                     If.Zero r1.x
                         Move r1 = v0
                     EndIf
                 EndIf)",
             R"(If.NonZero r1.x
                IfCompareInt.Greater r1.x, 5
                Move r0 = v0
                EndIf
                EndIf)"},
            {"the older fact holds again", R"(
                 If.NonZero r1.x
                     IfCompareInt.Equal r1.x, 5
                         Move r0 = v0
                     EndIf
                     If.Zero r1.x
                         Move r2 = v0
                     EndIf
                 EndIf)",
             R"(If.NonZero r1.x
                IfCompareInt.Equal r1.x, 5
                Move r0 = v0
                EndIf
                EndIf)"},
            {"a loop writes the value", R"(
                 IfCompareInt.Equal r1.x, 0
                     Loop
                         Move r1.x = r2
                         Break
                     EndLoop
                     If.NonZero r1.x
                         Move r0 = v0
                     EndIf
                 EndIf)",
             R"(IfCompareInt.Equal r1.x, 0
                Loop
                Move r1.x = r2
                Break
                EndLoop
                If.NonZero r1.x
                Move r0 = v0
                EndIf
                EndIf)"},
            {"zeros have two signs", R"(
                 IfCompareFloat.Equal r1.x, 0
                     If.Zero r1.x
                         Move r0 = v0
                     EndIf
                 EndIf)",
             R"(IfCompareFloat.Equal r1.x, 0
                If.Zero r1.x
                Move r0 = v0
                EndIf
                EndIf)"},
            {"case", R"(
                 Switch r1.x
                 Case 3
                     IfCompareInt.Equal r1.x, 3
                         Move r0 = v0
                     EndIf
                 Case 4
                     IfCompareInt.Equal r1.x, 4
                         Move r2 = v0
                     EndIf
                     Break
                 EndSwitch)",
             R"(Switch r1.x
                Case 3
                Move r0 = v0
                Case 4
                IfCompareInt.Equal r1.x, 4
                Move r2 = v0
                EndIf
                Break
                EndSwitch)"},
        },
        rewrite);
}

// Indices of what a hull shader's thread writes name the register itself.
TEST(ControlPoints, AreNamedWhereTheyAreUsed)
{
    // r1.x is a copy of point0.x and r2.y a copy of that copy, so both give way to point0.x where
    // they are read, in an index as well as in the AddInt. The If may set r1.x to 0; behind it the
    // value depends on the path taken, and the last index has to keep r1.x.
    ILShader shader(R"(
        Move r1.x = point0.x
        Move r2.y = r1.x
        Move r3 = o0[r2.y]
        AddInt r4.x = r1.x, 1
        If.NonZero v0.x
            Move r1.x = 0
        EndIf
        Move r3 = o0[r1.x]
    )",
                    {.stage = SHADER_TYPE::Hull, .client = COMPILER_CLIENT_TYPE::OpenGL});
    EXPECT_EQ(SplitFunctions(shader), ErrorCode::Success); // only shaders of the stage have the register
    EXPECT_EQ(PropagateControlPointNumber(shader), ErrorCode::Success);
    // The copies themselves stay, even r2.y, which nothing reads any more. Behaviour is not
    // compared here, so this text is the only check of the result.
    EXPECT_EQ(shader.Text(), Lines(R"(
        Move r1.x = point0.x
        Move r2.y = point0.x
        Move r3 = o0[point0.x]
        AddInt r4.x = point0.x, 1
        If.NonZero v0.x
        Move r1.x = 0
        EndIf
        Move r3 = o0[r1.x]
    )"));
}

// With selector 3, Case 1 is dropped, the code from Case 3 runs on through Default up to the first
// Break, and Case 4 behind that Break is dropped too. The Break must go with the switch, since it
// would otherwise leave an outer loop or have nothing to leave. If no label fits and there is no
// Default, nothing remains.
TEST(ConstantSwitches, KeepWhatTheyChoose)
{
    // A switch with one part needs no constant selector: a lone Default runs in any case, and a
    // lone Case 5 is an If that compares with 5. In the nested row, the inner Break and EndSwitch
    // must not be taken for the end of Case 1. In the last row BreakConditional leaves from the
    // middle, so a switch has to stay around the chosen part; a single Default will do.
    ExpectRewrites(
        {
            {"only part", R"(
                 Switch r0.x
                 Default
                     Move r1 = v0
                     Break
                 EndSwitch)",
             "Move r1 = v0"},
            {"only case", R"(
                 Switch r0.x
                 Case 5
                     Move r1 = v0
                 EndSwitch)",
             R"(IfCompareUInt.Equal r0.x, 5
                Move r1 = v0
                EndIf)"},
            {"one of several, which runs on into the next", R"(
                 Switch 3
                 Case 1
                     Move r1 = v0
                     Break
                 Case 3
                     Move r2 = v0
                 Default
                     Move r3 = v0
                     Break
                 Case 4
                     Move r4 = v0
                 EndSwitch)",
             R"(Move r2 = v0
                Move r3 = v0)"},
            {"a switch within what goes", R"(
                 Switch 3
                 Case 1
                     Switch r0.x
                     Case 7
                         Move r1 = v0
                         Break
                     EndSwitch
                     Break
                 Case 3
                     Move r2 = v0
                     Break
                 EndSwitch)",
             "Move r2 = v0"},
            {"none", R"(
                 Switch 3
                 Case 1
                     Move r1 = v0
                 EndSwitch)",
             ""},
            {"left early", R"(
                 Switch 1
                 Case 1
                     BreakConditional.Zero r0.x
                     Move r1 = v0
                     Break
                 Case 2
                     Move r2 = v0
                 EndSwitch)",
             R"(Switch 1
                Default
                BreakConditional.Zero r0.x
                Move r1 = v0
                EndSwitch)"},
        },
        [](ILShader& shader) { return FoldConstantSwitches(shader); });
}

// Whoever is still there at a label has fallen into it, or taken no case before.
TEST(Switches, AskOnlyWhatIsOpen)
{
    // The switch becomes a loop of one round, so Break still works, and r10.x says whether a part
    // runs. If the cases before all leave, a plain comparison is enough. Otherwise the select
    // keeps the old flag: with r0.x 1 and r0.y 0 it is -1 from Case 1 and stays -1 at Case 2, so
    // r2 is written too. For the Default in front of Case 4 the flag is set to -1, then cleared if
    // r0.x is 4. So 4 writes r4 alone, while 9 writes r3 and r4.
    ExpectRewrites(
        {
            {"cases that all leave, each in its way", R"(
                 Switch r0.x
                 Case 1
                     Move r1 = v0
                     Break
                 Case 2
                     If.NonZero r0.y
                         Break
                     Else
                         Move r2 = v0
                         Break
                     EndIf
                 Case 3
                     Move r3 = v0
                     Break
                 Default
                     Move r4 = v0
                 EndSwitch)",
             R"(MoveInt r10 = 0
                RepeatLoop
                CompareUInt.Equal r10.x = r0.x, 1
                If.NonZero r10.x
                Move r1 = v0
                Break
                EndIf
                CompareUInt.Equal r10.x = r0.x, 2
                If.NonZero r10.x
                If.NonZero r0.y
                Break
                Else
                Move r2 = v0
                Break
                EndIf
                EndIf
                CompareUInt.Equal r10.x = r0.x, 3
                If.NonZero r10.x
                Move r3 = v0
                Break
                EndIf
                Move r4 = v0
                EndRepeatLoop.Zero 0)"},
            {"cases that run on, one behind the default, and a break that nothing follows", R"(
                 Switch r0.x
                 Case 1
                     BreakConditional.NonZero r0.y
                     Move r1 = v0
                 Case 2
                     Move r2 = v0
                     Break
                 Default
                     Move r3 = v0
                 Case 4
                     Move r4 = v0
                     Break
                 EndSwitch)",
             R"(MoveInt r10 = 0
                RepeatLoop
                CompareUInt.Equal r10.x = r0.x, 1
                If.NonZero r10.x
                BreakConditional.NonZero r0.y
                Move r1 = v0
                EndIf
                CompareSelectUInt.Equal r10.x = r0.x, 2, -1, r10.x
                If.NonZero r10.x
                Move r2 = v0
                Break
                EndIf
                MoveInt r10 = -1
                CompareSelectUInt.Equal r10.x = r0.x, 4, 0, r10.x
                If.NonZero r10.x
                Move r3 = v0
                EndIf
                CompareSelectUInt.Equal r10.x = r0.x, 4, -1, r10.x
                If.NonZero r10.x
                Move r4 = v0
                EndIf
                EndRepeatLoop.Zero 0)"},
        },
        [](ILShader& shader) { return LowerSwitches(shader); });
}

// The outer If is empty only once the inner one has gone, and a single call has to remove both.
TEST(EmptyBranches, Go)
{
    // An empty first side is removed by turning the condition round: Zero becomes NonZero, and
    // integer Less becomes GreaterEqual. For floats that would change the program: if r0.x is NaN,
    // Less is false and the Else side runs, but GreaterEqual is false as well, so the turned
    // branch would skip the Move.
    ExpectRewrites(
        {
            {"one within the other", R"(
                 If.Zero r0.x
                     If.NonZero r1.x
                     Else
                     EndIf
                 EndIf)",
             ""},
            {"without a first side", R"(
                 If.Zero r0.x
                 Else
                     Move r1 = v0
                 EndIf
                 IfCompareInt.Less r0.x, 3
                 Else
                     Move r1 = v0
                 EndIf)",
             R"(If.NonZero r0.x
                Move r1 = v0
                EndIf
                IfCompareInt.GreaterEqual r0.x, 3
                Move r1 = v0
                EndIf)"},
            {"with a value that is no number, neither holds", R"(
                 IfCompareFloat.Less r0.x, 3
                 Else
                     Move r1 = v0
                 EndIf)",
             R"(IfCompareFloat.Less r0.x, 3
                Else
                Move r1 = v0
                EndIf)"},
        },
        [](ILShader& shader) { return SimplifyEmptyBranches(shader); });
}

// A predicate takes the place of the jump. p0.x is true when r0.x is 0, so the NonZero side
// carries !p0.x and the Else side p0.x. The comparison has to stand in front of both: AddFloat
// overwrites r0, and testing r0.x again for the second side would see the new value.
TEST(ShortBranches, BecomePredicated)
{
    // With a limit of 4, one instruction per side is short enough and a side of four is not.
    const auto rewrite = [](ILShader& shader) { return PredicateShortIfs(shader, 4); };
    // The second program writes p0 itself and reads p0.x after the branch. A predicate put into
    // p0.x in between would change what If.Zero p0.x sees, so the If on r0.x stays although it is
    // short.
    ExpectRewrites({{"both sides", R"(
                         If.NonZero r0.x
                             AddFloat r0 = v0, v1
                         Else
                             MultiplyFloat r1 = v0, v1
                         EndIf
                         If.Zero r1.x
                             AddFloat r2 = v0, v1
                             AddFloat r2 = v0, v1
                             AddFloat r2 = v0, v1
                             AddFloat r2 = v0, v1
                         EndIf)",
                     R"(CompareInt.Equal p0.x = r0.xxxx, 0
                        (!p0.x) AddFloat r0 = v0, v1
                        (p0.x) MultiplyFloat r1 = v0, v1
                        If.Zero r1.x
                        AddFloat r2 = v0, v1
                        AddFloat r2 = v0, v1
                        AddFloat r2 = v0, v1
                        AddFloat r2 = v0, v1
                        EndIf)"},
                    {"the program has predicates of its own", R"(
                         CompareInt.Equal p0 = r0, r1
                         If.NonZero r0.x
                             AddFloat r0 = v0, v1
                         EndIf
                         If.Zero p0.x
                             Move r1 = v0
                         EndIf)",
                     R"(CompareInt.Equal p0 = r0, r1
                        If.NonZero r0.x
                        AddFloat r0 = v0, v1
                        EndIf
                        If.Zero p0.x
                        Move r1 = v0
                        EndIf)"}},
                   rewrite);
}

} // namespace
} // namespace OXA
