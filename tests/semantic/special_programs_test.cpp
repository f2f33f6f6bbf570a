// Programs that a comparison with their meaning doesn't cover alone: very large ones, those with several
// right answers, and those whose native code matters, too.
#include "semantic/numbered_objects.h"
#include "semantic/random_program.h"
#include "semantic/shader_program.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

#include <numeric>

namespace OXA {
namespace {

using TestTools::ILInterpreter;

// Builds shaders as text, compiles them for several hardware families and widths, runs the kernels
// and judges the results. Where a test generates its text, a function beside it computes the same
// in C++, so any change to the text needs the same change there, in the same order. Such tests run
// NumberedObjects, and an object's number, counted in the order of the results, is the input of
// the computation. Most short programs written by hand go through ShaderProgram::Fault instead,
// where an empty string is success. Others compare two kernels or two ways of computing with each
// other, so that no right answer has to be known. Row pairs one of those texts with a name for
// failure messages.
struct Row
{
    const char* name;
    const char* text;
};

// Far more values than registers change places in a circle: those on their way need some, and the others may
// take no more memory than messages reach.
TEST(Programs, TurnThousandsOfValuesInACircle)
{
    using Vector = std::array<uint32_t, 4>;
    // The rows are r1 to r950. r951 keeps the first row during a turn, r952 counts the rounds, and
    // r0 is the object's number first and the collected sum later.
    constexpr uint32_t kRows = 950, kRounds = 3;
    const auto row = [](uint32_t i) { return "r" + std::to_string(i + 1); };
    const std::string counter = row(kRows + 1);
    std::string text = "AddInt r1 = r0, 1\nAddInt r1.yz = r0, 2\nMove r1.w = 9\n";
    // Each row depends on the one before, so all of them differ. Object 0 begins with r1 = (1, 2,
    // 2, 9), which gives r2 = (2 * 5 + 1, 2 * 5 + 1, 9 * 5 + 1, 1 * 5 + 1) = (11, 11, 46, 6).
    for (uint32_t i = 1; i < kRows; ++i)
        text += "MultiplyAddInt " + row(i) + " = " + row(i - 1) + ".yzwx, 5, " + std::to_string(i) + "\n";
    text += "Move " + counter + ".x = 0\nLoop\n";
    // The first row must be saved before the moves overwrite it. They go upwards, so each reads
    // its neighbour while that still has its old value, and the last one takes the saved row from
    // r951.
    text += "Move " + row(kRows) + " = r1\n";
    for (uint32_t i = 0; i < kRows; ++i)
        text += "Move " + row(i) + " = " + row(i + 1) + "\n";
    // The counter grows before it is compared, so the body runs exactly kRounds times.
    text += "AddInt " + counter + ".x = " + counter + ".x, 1\nIfCompareInt.GreaterEqual " + counter + ".x, " +
            std::to_string(kRounds) + "\nBreak\nEndIf\nEndLoop\n";
    // The factor and the turned components make the sum depend on the order of the rows: two that
    // were exchanged would show, which a plain sum would hide.
    for (uint32_t i = 0; i < kRows; ++i)
        text += "MultiplyAddInt r0 = r0.yzwx, 3, " + row(i) + "\n";
    text += "Move o0 = r0";

    // One MultiplyAddInt with .yzwx on its first operand. Unsigned arithmetic wraps at 32 bits, as
    // the long chains of products need.
    const auto add = [](const Vector& turned, uint32_t factor, const Vector& added) {
        Vector sum;
        for (uint32_t c = 0; c < 4; ++c)
            sum[c] = turned[(c + 1) % 4] * factor + added[c];
        return sum;
    };
    const auto expected = [&](uint32_t number) {
        std::vector<Vector> rows = {{number + 1, number + 2, number + 2, 9}};
        for (uint32_t i = 1; i < kRows; ++i)
            rows.push_back(add(rows.back(), 5, {i, i, i, i}));
        Vector sum = {number, number, number, number};
        // Each round moves every row down by one place, so after three of them row 0 holds what
        // began in row 3, and row 949 what began in row 2.
        for (uint32_t i = 0; i < kRows; ++i)
            sum = add(sum, 3, rows[(i + kRounds) % kRows]);
        return sum;
    };
    for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC}) {
        TestTools::NumberedObjects compile(family, 8);
        compile.Program().temporaries->Declare(kRows + 2);
        compile.Write(text);
        ASSERT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
        uint32_t number = 0;
        for (const TestTools::ObjectOutputs& object : compile.RunObjects(8))
            EXPECT_THAT(object[0], testing::ElementsAreArray(expected(number++)));
    }
}

// Each of many cases, or branches that end together, changes one or two of them: the others must not take
// part, and cost nothing there. Some are changed so often that not all of their values can be compared. The
// one that they begin with is needed behind. Channels may choose each for itself, or all alike,
// and what they change may become alike, too.
class ChangedVariables : public testing::TestWithParam<std::tuple<std::string, bool, bool>>
{
protected:
    // An object's case is who * kStep + round * kRoundStep: object 2 takes 14, 25 and 36. Object 7
    // reaches 49 + 22 = 71 in its last round, which is past the last case, so that no equality
    // holds there. Only a who below kFew makes the second change of an odd case.
    static constexpr uint32_t kCases = 60, kStep = 7, kRoundStep = 11, kRounds = 3, kBegin = 5, kFew = 4;
    // "ElseIfs" sets neither of the first two flags; any other unknown name would run as that
    // shape, too.
    const bool isSwitch_ = std::get<0>(GetParam()) == "Switch", isNested_ = std::get<0>(GetParam()) == "Ifs",
               areAlike_ = std::get<1>(GetParam()), changeAlike_ = std::get<2>(GetParam());

    // When changes are alike, every branch writes who + 1, and only the place still tells which
    // one ran.
    uint32_t AddedBy(uint32_t branch) const { return changeAlike_ ? 1 : branch; }

    std::string Text(uint32_t variables) const
    {
        // r1.w counts the rounds from 1 and is the same for all objects, so they all choose the
        // same case: 7, then 25, then 43. r0.x differs for each of them.
        const std::string who = areAlike_ ? "r1.w" : "r0.x";
        // With GreaterEqual, each condition stands inside the one before, so an object passes
        // through every case up to its own, and later writes win over earlier ones.
        const std::string arm = isSwitch_   ? "Case "
                                : isNested_ ? "IfCompareInt.GreaterEqual r1.y, "
                                            : "IfCompareInt.Equal r1.y, ";
        const auto variable = [variables](uint32_t i) {
            return "r" + std::to_string(i % variables + 3) + ".x";
        };
        std::string text = "MoveInt r1 = (0, 0, 0, 1)\nMoveInt r2 = 0\nLoop\nAddInt r1.z = " + who + ", " +
                           std::to_string(kBegin) + "\n";
        // The sum takes r1.z first, which is the value that the variables began with, so it has to
        // outlive all branches. The blocks of both If shapes stay open until the last case and
        // need one EndIf for each; a switch needs a single end.
        std::string sum = "AddInt r2.x = r2.x, r1.z\n", ends = isSwitch_ ? "EndSwitch\n" : "";
        for (uint32_t i = 0; i < variables; ++i) {
            // Every round sets all variables anew, so only the sum in r2.x carries results from
            // one round to the next.
            text += "MoveInt " + variable(i) + " = r1.z\n";
            sum += "MultiplyAddInt r2.x = r2.x, 3, " + variable(i) + "\n";
        }
        text += "MultiplyAddInt r1.y = " + who + ", " + std::to_string(kStep) + ", r1.x\n";
        text += isSwitch_ ? "Switch r1.y\n" : "";
        for (uint32_t i = 0; i < kCases; ++i) {
            const std::string number = std::to_string(i);
            text += arm + number + "\nAddInt " + variable(i) + " = " + who + ", " +
                    std::to_string(AddedBy(i)) + "\n";
            // The index wraps: of 30 variables, case 29 changes number 29 and then number 0.
            if (i % 2 != 0)
                text += "IfCompareInt.Less " + who + ", " + std::to_string(kFew) + "\nMoveInt " +
                        variable(i + 1) + " = " + number + "\nEndIf\n";
            text += isSwitch_ ? "Break\n" : isNested_ ? "" : "Else\n";
            ends += isSwitch_ ? "" : "EndIf\n";
        }
        // The mask .xw leaves the other components alone. r1.x becomes 11, 22 and 33, and the last
        // of these ends the loop after kRounds rounds.
        return text + ends + sum + "AddInt r1.xw = r1, (" + std::to_string(kRoundStep) +
               ", 0, 0, 1)\nIfCompareInt.GreaterEqual r1.x, " + std::to_string(kRounds * kRoundStep) +
               "\nBreak\nEndIf\nEndLoop\nMove o0 = r2.x";
    }

    uint32_t Expected(uint32_t variables, uint32_t number) const
    {
        uint32_t all = 0;
        for (uint32_t round = 0; round < kRounds; ++round) {
            const uint32_t who = areAlike_ ? round + 1 : number, chosen = who * kStep + round * kRoundStep;
            std::vector<uint32_t> values(variables, who + kBegin);
            // Nested conditions apply all cases from 0 on, the other shapes just the chosen one.
            // Object 2 in its second round has chosen = 14 + 11 = 25: with 6 variables, number 1
            // becomes 2 + 25 = 27, number 2 becomes 25 because 25 is odd and 2 is below kFew, and
            // the others stay 7.
            for (uint32_t i = isNested_ ? 0 : chosen; i <= chosen && i < kCases; ++i) {
                values[i % variables] = who + AddedBy(i);
                if (i % 2 != 0 && who < kFew)
                    values[(i + 1) % variables] = i;
            }
            all += who + kBegin;
            // The same order as in the text: the first value, then each variable by its index.
            for (const uint32_t value : values)
                all = all * 3 + value;
        }
        return all;
    }
};

TEST_P(ChangedVariables, BeginAlike)
{
    // With 60 variables each case has a first variable of its own; with 6, ten cases share each
    // one.
    for (const uint32_t variables : {60u, 30u, 6u})
        for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC})
            for (const uint32_t channels : {8u, 16u, TestTools::NumberedObjects::kVertices})
                for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
                    if (channels == TestTools::NumberedObjects::kVertices && family != RenderCoreFamily::FamA)
                        continue;
                    SCOPED_TRACE(testing::Message() << variables << " variables, family " << int(family)
                                                    << ", " << channels << " channels");
                    TestTools::NumberedObjects compile(family, channels);
                    compile.Program().temporaries->Declare(variables + 3);
                    compile.Write(Text(variables));
                    ASSERT_EQ(compile->Compile(level), ErrorCode::Success);
                    uint32_t number = 0;
                    for (const TestTools::ObjectOutputs& object : compile.RunObjects(8))
                        EXPECT_EQ(object[0][0], Expected(variables, number++));
                }
}

// Three shapes, with both answers to whether objects choose alike and whether changes are alike:
// twelve combinations, in the order in which the fixture reads its tuple.
INSTANTIATE_TEST_SUITE_P(Programs, ChangedVariables,
                         testing::Combine(testing::Values("Switch", "ElseIfs", "Ifs"), testing::Bool(),
                                          testing::Bool()));

// Each of many ways into the next round changes a variable or two, or lets two change places, and leaves the
// others as they are. Cases of a switch meet before that, continues only there.
TEST(Programs, ChangeVariablesInFrontOfTheNextRound)
{
    constexpr uint32_t kWays = 60, kStep = 7, kRoundStep = 11, kLeastRounds = 3;
    // Object 1 with 6 variables begins with 1 to 6 and makes four rounds. The first chooses 7 + 11
    // = 18: variable 0 becomes 1 * 3 + 18 = 21 and changes places with variable 2, which held 3.
    // The second chooses 29: variable 5 becomes 6 * 3 + 29 = 47, and variable 0 gets a copy.
    const auto expected = [](uint32_t variables, uint32_t number) {
        std::vector<uint32_t> values(variables);
        std::iota(values.begin(), values.end(), number);
        uint32_t chosen = number * kStep;
        for (uint32_t round = 0; round < number % 4 + kLeastRounds; ++round) {
            chosen += kRoundStep;
            // Without a matching way, variable 0 grows by one. The reference names a place, not a
            // value, so the copy and the exchange below work on what was just written.
            uint32_t& value = values[chosen < kWays ? chosen % variables : 0];
            value = chosen < kWays ? value * 3 + chosen : value + 1;
            if (chosen < kWays && chosen % 2 != 0)
                values[(chosen + 1) % variables] = value;
            // The exchange comes after the copy. For a way such as 51, which does both, the other
            // order would copy the wrong value.
            if (chosen < kWays && chosen % 3 == 0)
                std::swap(value, values[(chosen + 2) % variables]);
        }
        uint32_t all = 0;
        for (const uint32_t value : values)
            all = all * 3 + value;
        return all;
    };
    // r1.x counts the rounds and r1.y is the chosen way; r2.x collects the sum, r2.y holds how
    // many rounds the object makes, from 3 to 6, and r2.z helps to exchange. The variables begin
    // at r3.
    const auto text = [](uint32_t variables, bool isSwitch) {
        const auto variable = [variables](uint32_t i) {
            return "r" + std::to_string(i % variables + 3) + ".x";
        };
        std::string begin = "MoveInt r1 = 0\nMoveInt r2 = 0\nAnd r2.y = r0.x, 3\nAddInt r2.y = r2.y, " +
                            std::to_string(kLeastRounds) + "\nMultiplyAddInt r1.y = r0.x, " +
                            std::to_string(kStep) + ", 0\n";
        // The test and both steps stand at the top, because a Continue returns there and would
        // skip them at the end of the body. Objects leave after different numbers of rounds, so
        // some wait while others still change their variables.
        std::string ways =
            "Loop\nIfCompareInt.GreaterEqual r1.x, r2.y\nBreak\nEndIf\nAddInt r1.xy = r1, (1, " +
            std::to_string(kRoundStep) + ", 0, 0)\n" + (isSwitch ? "Switch r1.y\n" : "");
        std::string sum;
        for (uint32_t i = 0; i < variables; ++i) {
            begin += "AddInt " + variable(i) + " = r0.x, " + std::to_string(i) + "\n";
            sum += "MultiplyAddInt r2.x = r2.x, 3, " + variable(i) + "\n";
        }
        for (uint32_t i = 0; i < kWays; ++i) {
            const std::string number = std::to_string(i);
            ways += (isSwitch ? "Case " : "IfCompareInt.Equal r1.y, ") + number + "\nMultiplyAddInt " +
                    variable(i) + " = " + variable(i) + ", 3, " + number + "\n";
            if (i % 2 != 0)
                ways += "MoveInt " + variable(i + 1) + " = " + variable(i) + "\n";
            // r2.z keeps the old value while the two variables change places; the first move would
            // lose it otherwise.
            if (i % 3 == 0)
                ways += "MoveInt r2.z = " + variable(i) + "\nMoveInt " + variable(i) + " = " +
                        variable(i + 2) + "\nMoveInt " + variable(i + 2) + " = r2.z\n";
            // A Break only leaves the switch, and all cases then meet in front of EndLoop. A
            // Continue makes each way its own jump into the next round.
            ways += isSwitch ? "Break\n" : "Continue\nEndIf\n";
        }
        // Without a switch, every matching way has left by its Continue, so only objects without
        // one get here. With a switch, the same addition has to stand under Default.
        return begin + ways + (isSwitch ? "Default\n" : "") + "AddInt " + variable(0) + " = " + variable(0) +
               ", 1\n" + (isSwitch ? "Break\nEndSwitch\n" : "") + "EndLoop\n" + sum + "Move o0 = r2.x";
    };
    for (const bool isSwitch : {false, true})
        for (const uint32_t variables : {60u, 30u, 6u})
            for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC})
                for (const uint32_t channels : {8u, 16u}) {
                    SCOPED_TRACE(testing::Message() << variables << " variables, family " << int(family)
                                                    << ", " << channels << " channels, " << isSwitch);
                    TestTools::NumberedObjects compile(family, channels);
                    compile.Program().temporaries->Declare(variables + 3);
                    compile.Write(text(variables, isSwitch));
                    ASSERT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
                    uint32_t number = 0;
                    for (const TestTools::ObjectOutputs& object : compile.RunObjects(8))
                        EXPECT_EQ(object[0][0], expected(variables, number++));
                }
}

// Some operations take them for zeros, and the compiler may know what is read.
TEST(Programs, ReadDenormalConstantsAsTheHardwareDoes)
{
    // r1 is zero because the numbers of the objects have no top bit. So r3 has the same bits as
    // r2, but they come from an input rather than from constants alone. Read as floats, 1,
    // -2147483647 (0x80000001) and 5 are denormals.
    std::string text = R"(
        ShiftRightLogical r1 = r0, 31
        MoveInt r2 = (1, -2147483647, 0, 5)
        Or r3 = r1, r2
        MoveInt r4 = 0
        MoveInt r5 = 0)";
    // Appends the same questions for either source and packs the answers into one register.
    // Multiplying by 3, which is odd, keeps different 32-bit sums different, so a later step can't
    // hide a single earlier answer that differs.
    const auto ask = [&text](const std::string& values, const std::string& results) {
        for (const std::string& operation : {"MoveFloat r6 = -" + values, "MoveFloat r6 = |" + values + "|",
                                             "MoveFloat sat r6 = " + values, "SignFloat r6 = " + values})
            text += "\n" + operation + "\nMultiplyAddInt " + results + " = " + results + ", 3, r6";
        for (const char* relation : {"Less", "Equal", "GreaterEqual"}) {
            const std::string next = "\nMultiplyAddInt " + results + " = " + results + ", 3, ";
            text += "\nCompareFloat." + std::string(relation) + " r6 = 7, " + values + next + "r6";
            text += "\nCompareSelectFloat." + std::string(relation) + " r6 = " + values + ", 7, 1, 2" + next +
                    "r6";
            // A branch depends on one component, so each is asked separately. A taken branch turns
            // the sum into three times itself plus 1, and one that isn't taken leaves it.
            for (const char* component : {".x", ".y", ".z", ".w"})
                text += "\nIfCompareFloat." + std::string(relation) + " " + values + component + ", 7" +
                        next + "1\nEndIf";
        }
    };
    ask("r2", "r4");
    ask("r3", "r5");
    // Zero in every component means that both sources gave the same answers. Which answers these
    // are doesn't matter, as families may differ in them.
    text += "\nExclusiveOr o0 = r4, r5";
    for (RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamD})
        for (uint32_t channels : {TestTools::NumberedObjects::kVertices, 16u})
            for (OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
                TestTools::NumberedObjects compile(family, channels);
                for (uint32_t i = 0; i < 7; ++i)
                    compile.Program().temporaries->Declare(i);
                compile.Write(text);
                ASSERT_EQ(compile->Compile(level), ErrorCode::Success);
                for (const TestTools::ObjectOutputs& object : compile.RunObjects(channels))
                    EXPECT_THAT(object[0], testing::Each(0)) << int(family) << ", channels " << channels;
            }
}

// The native instruction can't repeat a pair that is the same for all channels.
TEST(Programs, MultiplyPairsOfHalvesByConstants)
{
    for (RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (uint32_t channels : {8, 16, 32})
            for (OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
                SCOPED_TRACE(testing::Message() << "family " << int(family) << ", channels " << channels);
                TestTools::NumberedObjects compile(family, channels);
                // 1073757184 is 0x40003C00, the halves 1 (low) and 2 (high); adding 1024 for odd
                // objects makes the low one 2. The factor -1006617600 is 0xC4003C00, which is 1
                // and -4. As the pair is also added, the low half becomes 1 * 1 + 1 = 2 or 2 * 1 +
                // 2 = 4, and the high one 2 * -4 + 2 = -6.
                compile.Write(R"(
                    And r0 = r0, 1
                    MultiplyAddInt r0 = r0, 1024, 1073757184
                    MultiplyAddHalfPair o0 = r0, -1006617600, r0)"); // (1 or 2, 2) times (1, -4)
                ASSERT_EQ(compile->Compile(level), ErrorCode::Success);
                uint32_t number = 0;
                for (const TestTools::ObjectOutputs& object : compile.RunObjects(channels))
                    EXPECT_EQ(object[0][0], number++ % 2 ? 0xC6004400 : 0xC6004000); // (2 or 4, -6)
            }
}

TEST(Programs, JumpToTheirOwnLabels)
{
    // The masks in front keep the counts small, so that loops end soon. In "backwards", a start of
    // 3 passes the target four times, until r4.x is -1. In "round and round", r4.x is doubled and
    // thus never 3, so the first jump is always taken and the endless loop behind it stays
    // unreached, though it must still compile.
    const Row programs[] = {
        {"forwards", R"(
            Move r0 = r1
            JumpConditional.NonZero r4.x #1
            Move r0 = r2
            Jump #2
            JumpTarget #1
            JumpConditional.Zero r5.y #2
            AddInt r6 = r6, 1
            JumpTarget #2
            Move r1.x = r0.y)"},
        {"backwards", R"(
            And r4 = r4, 3
            JumpTarget #7
            AddInt r5 = r5, r4
            AddInt r4.x = r4.x, -1
            IfCompareInt.Greater r4.x, 0
                AddInt r6 = r6, 1
            EndIf
            CompareInt.GreaterEqual r6.w = r4.x, 0
            JumpConditional.NonZero r6.w #7)"},
        {"round and round, where nobody gets", R"(
            And r4 = r4, 7
            AddInt r4.x = r4.x, r4.x
            CompareInt.NotEqual r5.w = r4.x, 3
            JumpConditional.NonZero r5.w #2
            JumpTarget #1
            AddInt r6 = r6, 1
            Jump #1
            JumpTarget #2
            AddInt r6 = r6, r4)"},
        {"in each copy of a function", R"(
            And r4 = r4, 3
            Call #5
            AddInt r4.x = r4.y, 1
            Call #5
            Label #5
            JumpTarget #1
            AddInt r6 = r6, r4
            AddInt r4.x = r4.x, -1
            CompareInt.Greater r5.w = r4.x, 0
            JumpConditional.NonZero r5.w #1
            Return)"},
        {"into a loop", R"(
            And r4 = r4, 7
            JumpConditional.Zero r4.y #3
            JumpTarget #1
            AddInt r4.x = r4.x, 3
            JumpTarget #3
            AddInt r4.x = r4.x, -1
            AddInt r6 = r6, r4
            IfCompareInt.Less r4.x, 9
                AddInt r5 = r5, r4
            EndIf
            CompareInt.Less r6.w = r4.x, 20
            JumpConditional.Zero r6.w #2
            Jump #1
            JumpTarget #2)"},
        {"from one part of a branch into the other", R"(
            CompareInt.Equal r4 = r4, 4
            If.NonZero r4.z
                AddInt r5 = r5, 1
                Jump #1
            Else
                AddInt r5 = r5, 2
                JumpConditional.Zero r4.z #2
                JumpTarget #1
                AddInt r5 = r5, 4
            EndIf
            JumpTarget #2
            AddInt r6 = r6, r5)"},
        {"behind a return", R"(
            Call #0
            Label #0
            JumpConditional.NonZero r4.x #1
            AddInt r5 = r5, 1
            Return
            JumpTarget #1
            AddInt r5 = r5, 2
            Return)"},
        {"past a loop that nobody reaches", R"(
            LeadingZeroCount r4 = (1, 2, 30, 8)
            MaximumInt r5 = (4, 32, 256, 65535), c5
            Jump #3
            JumpTarget #2
            SubtractBorrowUInt r5, r6 = r5, r5
            JumpConditional.NonZero r4.y #3
            AddInt r7 = r7, 1
            JumpConditional.Zero r7 #4
            JumpConditional.Zero r6 #2
            JumpTarget #3
            JumpTarget #4)"},
    };
    for (const Row& row : programs) {
        SCOPED_TRACE(row.name);
        const TestTools::ShaderProgram program(
            row.text, [](const ILInterpreter::Register& reg, uint32_t value) {
                return TestTools::RandomValues(TestTools::kOperations[0], reg, {1, value});
            });
        // A rounded result would make the program unsound as well; the message shows only the
        // mistakes, so it is empty in that case.
        EXPECT_TRUE(program.IsSound()) << program.mistakes;
        for (const RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD})
            for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Full})
                for (const uint32_t channels : {8, 16, 32}) {
                    const std::string fault = program.Fault(TestTools::OnScalarPath(family, level, channels));
                    EXPECT_TRUE(fault.empty()) << fault;
                }
        // On this target the same programs must be reported as failing. Any text of a fault will
        // do; only an empty one breaks the expectation.
        const TestTools::CompileTarget old =
            TestTools::OnScalarPath(RenderCoreFamily::FamB, OPTIMIZER_LEVEL::None, 8);
        EXPECT_FALSE(program.Fault(old).empty());
    }
}

// Clients draw with several programs that compute the same output, and count on the same bits. So it must not
// matter whether something else reads a part of what an invariant one comes from.
TEST(Programs, ComputeInvariantOutputsAlikeWhateverElseTheyDo)
{
    const Row rows[] = {{"in a function that is called", R"(
        Call #1
        Call #1
        MoveFloat r3 = 0
        Label #1
        MultiplyFloat r3 = r0, r1
        MoveFloat r4 = read
        AddFloat r0 = r3, r2
        Return)"},
                        {"as often as a sum is small", R"(
        Loop
            AddFloat r3 = r1, 0.1
            MoveFloat r4 = read
            CompareFloat.Less r3 = r3, 0.3
            BreakConditional.Zero r3.x
            AddFloat r0 = r0, 1.0
            AddFloat r1 = r1, 1.0
        EndLoop
        MoveFloat r3 = 0)"},
                        {"with a part that needs 16 bits only", R"(
        ClampFloat half r3 = r1, r2, r0
        MultiplyAddFloat r4 = r0, read, r0
        Fraction r0 = r3
        MoveFloat r3 = 0)"}};
    // 1.1 and 0.2 have no exact float, so a different order or number of roundings can show in the
    // last bits.
    constexpr float kValues[] = {1.1f, 0.2f, -0.25f, 0, 0};
    for (const Row& row : rows)
        for (const RenderCoreFamily family :
             {RenderCoreFamily::FamA, RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
            // Compiles the row with one register in place of the word "read" and returns the
            // output that was marked invariant, as the first object has it. What the replaced
            // operand feeds is r4, which the invariant value doesn't need.
            const auto run = [&](const std::string& read) {
                std::string text = row.text;
                // Only the first occurrence is replaced, so a row has to contain the word exactly
                // once; without it, replace would throw.
                text.replace(text.find("read"), 4, read);
                const TestTools::ShaderProgram program(
                    text, [](const ILInterpreter::Register&, uint32_t) { return ILInterpreter::Vector(); });
                TestTools::VertexCompile compile(family);
                program.Write(compile);
                compile.shader->program->SetOutputInvariant(1);
                EXPECT_TRUE(Ok(compile.shader->SetCompileControl(
                    static_cast<uint32_t>(CompileControl::InlineFunctions), 0)));
                EXPECT_EQ(compile.Compile(), ErrorCode::Success);
                for (uint32_t i = 0; i < std::size(kValues); ++i)
                    for (TestTools::Vec4& value : compile.inputs[i])
                        value.fill(kValues[i]);
                return compile.RunObjects().at(0).at(1);
            };
            // Nothing says which bits are right, only that both kernels agree. With r3, the
            // intermediate value has a second reader, which could keep a compiler from fusing a
            // product into a sum and so change the rounding. In the loop, 0.2 + 0.1 against 0.3 is
            // decided by rounding, and with it whether r0 grows by 1.
            EXPECT_EQ(run("r2"), run("r3")) << row.name;
        }
}

// Some variables have their first value in a function or a loop, and nothing else reads or writes them. Calls
// stay, as in long programs.
TEST(Programs, FunctionsAndLoopsKeepTheirOwnValues)
{
    // The first program reads r32.x only from the second call on, when an earlier call has set it:
    // if r5.x begins as v, r4.x gains v + 7 and then v + 8. In the second, each round but the
    // first adds what the round before left in r32.x: three rounds add v and v + 10, and r34.x
    // ends as 2.
    constexpr const char* kPrograms[] = {R"(
        MoveInt r33.w = 0
        Call #0
        Call #0
        Call #0
        Label #0
        If.NonZero r33.w
        AddInt r4.x = r4.x, r32.x
        EndIf
        AddInt r32.x = r5.x, 7
        AddInt r5.x = r5.x, 1
        MoveInt r33.w = 1
        Return)",
                                         R"(
        MoveInt r12.x = 0
        And r11.y = r5.y, 3
        AddInt r11.y = r11.y, 1
        Loop
        CompareInt.Less r11.x = r12.x, r11.y
        BreakConditional.Zero r11.x
        MultiplyAddInt r33.x = r12.x, 10, r5.x
        If.NonZero r12.x
        AddInt r4.x = r4.x, r32.x
        EndIf
        MoveInt r32.x = r33.x
        MoveInt r34.x = r12.x
        AddInt r12.x = r12.x, 1
        EndLoop
        Call #0
        Call #0
        AddInt r6.x = r6.x, r34.x
        Label #0
        AddInt r6 = r6, r5
        Return)"};
    // Nothing reads this object. It has to live across all compiles below, so it stands in front
    // of the loops.
    const TestTools::KeptCalls kept(TestTools::KeptCalls::kAll);
    for (const char* text : kPrograms)
        for (const SHADER_TYPE stage : {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel}) {
            const TestTools::ShaderProgram program(
                text,
                [](const ILInterpreter::Register& reg, uint32_t value) {
                    return TestTools::RandomValues(TestTools::kOperations[0], reg, {1, value});
                },
                stage, TestTools::RegistersWithoutValue(0));
            EXPECT_TRUE(program.IsSound()) << program.mistakes;
            // The stage decides the list: pixel shaders run on their own targets, vertex shaders
            // on the general ones.
            for (const TestTools::CompileTarget& target : TestTools::TargetsOf(stage))
                EXPECT_EQ(program.Fault(target), "");
        }
}

// Lanes that miss the second call of a function keep what the first one gave them, though all lanes of each
// call got the same.
TEST(Programs, KeepWhatAnEarlierCallFound)
{
    struct Case
    {
        const char* function;
        uint32_t first, second; // what it finds
    };
    // The raw load finds the zero of the new buffer, then the 8 stored between the calls. The lane
    // read finds r4.x, which is 32 and then 40; the last function makes 32 * 2 + 8 = 72 and 40 * 2
    // + 8 = 88 of these.
    constexpr Case kCases[] = {{"LoadRaw r3.x = 16, u0", 0, 8},
                               {"LaneRead r3.x = r4.x, 1", 32, 40},
                               {"LaneRead r3.x = r4.x, 1\nMultiplyAddInt r3.x = r3.x, 2, 8", 72, 88}};
    const TestTools::KeptCalls kept(TestTools::KeptCalls::kAll);
    for (const COMPILER_CLIENT_TYPE client : {COMPILER_CLIENT_TYPE::Direct3D10, COMPILER_CLIENT_TYPE::OpenCL})
        for (const RenderCoreFamily family :
             {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
            for (const Case& row : kCases) {
                SCOPED_TRACE(testing::Message() << "client " << int(client) << ", family " << int(family)
                                                << ", " << row.function);
                TestTools::NumberedObjects run(family, 8, client);
                constexpr auto kControl = static_cast<uint32_t>(CompileControl::ConvertSubroutines);
                ASSERT_TRUE(Ok(run->shader->SetCompileControl(kControl, 1)));
                for (uint32_t i = 1; i < 6; ++i)
                    run.Program().temporaries->Declare(i);
                SStageBindingLayout& layout = run->shader->bindings.layout;
                // Slot 32 must agree with the index into surfaces below; the program itself calls
                // the buffer u0.
                layout.firstUAV = layout.lastUAV = 32;
                run.Program().DeclareUAV(0, SResourceProperties::Raw());
                run->surfaces[32] = TestTools::Surface::Buffer(std::vector<uint32_t>(32));
                // Only odd lanes make the second call. Lane 1 is one of them, so the lane that is
                // read takes part in both calls. The store and the addition to r4.x must stand
                // between the calls, or both would find the same.
                run.Write(std::string(R"(
                    And r2.x = r0.x, 1
                    MoveInt r4.x = 32
                    Call #0
                    StoreRaw u0.x = 16, 8
                    AddInt r4.x = r4.x, 8
                    If.NonZero r2.x
                    Call #0
                    EndIf
                    AddInt r5.x = r3.x, 32
                    AtomicAdd u0 = r5.x, 1
                    Move o0 = r3.x
                    Return
                    Label #0
                    )") + row.function +
                          "\nReturn");
                ASSERT_EQ(run->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
                const std::vector<TestTools::ObjectOutputs> lanes = run.RunObjects(8);
                // Even lanes must still have the first value, though the second call wrote the
                // same register for their neighbours.
                for (uint32_t i = 0; i < lanes.size(); ++i)
                    EXPECT_EQ(lanes[i][0][0], i % 2 ? row.second : row.first) << "lane " << i;
                // Each lane adds 1 at the byte address of its value plus 32, which shows that the
                // value is also right as an address. The offset keeps the counters clear of the
                // dword stored at byte 16, and the largest, (88 + 32) / 4 = 30, fits into the 32
                // dwords. Four of the eight lanes hold each value.
                for (const uint32_t found : {row.first, row.second})
                    EXPECT_EQ(run->surfaces[32].Dword((found + 32) / 4), 4u) << found;
            }
}

// Only a branch that nobody takes calls this one, which goes on calling itself.
TEST(Programs, LoseFunctionsThatNothingCalls)
{
    // The inner condition repeats the outer one, so its Else can't be reached whatever r4.y is.
    // With that call gone, only the function's call of itself remains, which mustn't keep it
    // alive.
    const TestTools::ShaderProgram program(
        R"(
        If.NonZero r4.y
        If.NonZero r4.y
        Else
        Call #2
        EndIf
        EndIf
        Label #2
        Move x0[r6.y].zw = r5
        AddInt r6.w = r6.w, -1
        Call #2
        Return)",
        [](const ILInterpreter::Register&, uint32_t) {
            return ILInterpreter::Vector{1, 1, 1, 1};
        });
    // This leaves two targets, both of FamB: one on the vec4 path and one with 32 channels.
    for (const TestTools::CompileTarget& target : TestTools::kCompileTargets)
        if (target.client == COMPILER_CLIENT_TYPE::OpenGL) { // others refuse it
            EXPECT_EQ(program.Fault(target), "");
        }
}

} // namespace
} // namespace OXA
