// Kernels that need far more values at a time than a thread has registers: numbers, which go to its memory,
// and results of comparisons, which take ordinary registers before they do.
#include "frontend/kernel_client.h"
#include "passes/base/program_walks.h"
#include "pipeline/pass_pipeline.h"
#include "shared/processor_time.h"
#include "shared/random_programs.h"

#include <vector>

namespace OXA {
namespace {

using TestTools::KernelClient;
using TestTools::Surface;

constexpr uint32_t kLanes = 32;
constexpr uint32_t kHalf = 1 << 28; // of what three shifts leave

// How long the kernel gets, at that width and with so many registers.
size_t CountBytes(RenderCoreFamily family, uint32_t width, uint32_t registers, const std::string& text)
{
    KernelClient client(family);
    client.kernel->SetRequiredSimdWidth(width);
    client.DeclareItems(kLanes);
    client.kernel->DeclareTemporaryRegisters(registers);
    client.Write(text);
    EXPECT_TRUE(Ok(client.Compile()));
    return client.code.size();
}

// All values of the kernel have room in registers.
void ExpectNoSpills(uint32_t width, uint32_t registers, const std::string& text)
{
    for (const RenderCoreFamily family : TestTools::kFamilies) {
        KernelClient client(family);
        client.kernel->SetRequiredSimdWidth(width);
        client.DeclareItems(kLanes);
        client.kernel->DeclareTemporaryRegisters(registers);
        client.Write(text);
        ASSERT_TRUE(Ok(client.Compile()));
        EXPECT_EQ(client.scratchBytes, 0u) << static_cast<int>(family);
    }
}

// What each round computes from r1, keeps, and then brings into r2.
struct Crowd
{
    const char* name;
    uint32_t numbers, comparisons, rounds;
    bool callsFunction; // with all of them alive; it changes r1 and r2
    bool branches;      // on the comparisons; otherwise they select
    bool loops = false; // around all rounds
};
constexpr uint32_t kTimes = 3; // that a loop runs

constexpr Crowd kCrowds[] = {
    {"comparisons that select", 0, 400, 1, false, false},
    {"comparisons that branch", 0, 34, 4, false, true},
    {"comparisons in a loop", 10, 60, 1, false, true, true},
    {"values of a hundred calls", 10, 0, 100, true, false},
    {"many values of each call", 200, 0, 6, true, false},
    {"both, of calls in a loop", 20, 40, 8, true, true, true},
};

// Too long to be put in where it is called.
constexpr uint32_t kFunctionSteps = 80;

std::string TextOf(const Crowd& crowd)
{
    constexpr uint32_t kFirst = 10;
    const auto name = [](uint32_t i) { return "r" + std::to_string(kFirst + i) + ".x"; };
    const uint32_t all = crowd.numbers + crowd.comparisons;
    std::string text = "Move r1.x = v0.x\nMove r2.x = 7\n";
    if (crowd.loops)
        text += "Move r4.x = 0\nLoop\n";
    for (uint32_t round = 0; round < crowd.rounds; ++round) {
        for (uint32_t i = 0; i < all; ++i) {
            text += "MultiplyAddUInt r1.x = r1.x, 1664525, 1013904223\nShiftRightLogical r3.x = r1.x, 3\n";
            text += i < crowd.numbers
                        ? "Move " + name(i) + " = r3.x\n"
                        : "CompareUInt.Less " + name(i) + " = r3.x, " + std::to_string(kHalf) + "\n";
        }
        text += crowd.callsFunction ? "Call #0\n" : "";
        for (uint32_t i = 0; i < crowd.numbers; ++i)
            text += "MultiplyAddUInt r2.x = r2.x, 3, " + name(i) + "\n";
        for (uint32_t i = crowd.numbers; i < all; ++i) {
            const std::string add = "MultiplyAddUInt r3.x = r2.x, 5, " + std::to_string(i) + "\n";
            text += crowd.branches ? "If.NonZero " + name(i) + "\n" + add + "Move r2.x = r3.x\nEndIf\n"
                                   : add + "ConditionalMove.NonZero r2.x = " + name(i) + ", r3.x, r2.x\n";
        }
    }
    if (crowd.loops)
        text += "AddInt r4.x = r4.x, 1\nCompareInt.GreaterEqual r3.x = r4.x, " + std::to_string(kTimes) +
                "\nIf.NonZero r3.x\nBreak\nEndIf\nEndLoop\n";
    text += "ShiftLeft r3.x = v0.x, 2\nStoreRaw u0.x = r3.x, r2.x\nReturn\n";
    if (crowd.callsFunction) {
        text += "Label #0\n";
        for (uint32_t i = 0; i < kFunctionSteps; ++i)
            text += "MultiplyAddUInt r1.x = r1.x, " + std::to_string(2 * i + 3) +
                    ", r2.x\nShiftRightLogical r3.x = r1.x, 7\nExclusiveOr r2.x = r2.x, r3.x\n";
        text += "Return\n";
    }
    return text;
}

uint32_t ResultOf(const Crowd& crowd, uint32_t lane)
{
    uint32_t a = lane, b = 7;
    std::vector<uint32_t> kept(crowd.numbers + crowd.comparisons);
    for (uint32_t round = 0; round < crowd.rounds * (crowd.loops ? kTimes : 1); ++round) {
        for (uint32_t& value : kept)
            value = (a = a * 1664525 + 1013904223) >> 3;
        for (uint32_t i = 0; crowd.callsFunction && i < kFunctionSteps; ++i) {
            a = a * (2 * i + 3) + b;
            b ^= a >> 7;
        }
        for (uint32_t i = 0; i < kept.size(); ++i)
            if (i < crowd.numbers)
                b = b * 3 + kept[i];
            else if (kept[i] < kHalf)
                b = b * 5 + i;
    }
    return b;
}

TEST(OpenCLCrowdedKernels, KeepAllValues)
{
    for (const Crowd& crowd : kCrowds) {
        SCOPED_TRACE(crowd.name);
        const std::string text = TextOf(crowd);
        TestTools::ForEachKernel(
            [&text](KernelClient& client) {
                client.DeclareItems(kLanes);
                client.kernel->DeclareTemporaryRegisters(500);
                client.Write(text);
            },
            [&crowd](KernelClient& client) {
                client.mayCopyUndefined = true;
                client.RunItems(kLanes);
                for (uint32_t lane = 0; lane < kLanes; ++lane)
                    EXPECT_EQ(client.Buffer(0).Dword(lane), ResultOf(crowd, lane)) << "lane " << lane;
            });
        if (testing::Test::HasFailure())
            return;
    }
}

// A function keeps what its callers need. Where that is too much, a value of each caller goes to memory, and
// not one by one what the function computes: so each further value costs hardly more than those that have
// room.
TEST(OpenCLCrowdedKernels, SpillWhatCallersKeep)
{
    const auto countBytes = [](RenderCoreFamily family, uint32_t numbers) {
        std::string text = TextOf({"", numbers, 0, 4, true, false});
        const std::string call = "Call #0\n",
                          branch = "CompareUInt.Less r3.x = r1.x, r2.x\nIf.NonZero r3.x\n" + call + "EndIf\n";
        for (size_t at = 0; (at = text.find(call, at)) != std::string::npos; at += branch.size())
            text.replace(at, call.size(), branch);
        return CountBytes(family, 8, 500, text);
    };
    for (const RenderCoreFamily family : TestTools::kFamilies) {
        const size_t withRoom = countBytes(family, 90), more = countBytes(family, 115);
        EXPECT_LE(more - withRoom, (withRoom - countBytes(family, 65)) * 5 / 4) << static_cast<int>(family);
    }
}

// What only some cases of a switch set takes no register in the others, as long as they need these: neither
// where it was unset, nor where all of it began as the same value.
void ExpectRoom(bool isSet)
{
    constexpr uint32_t kCases = 20, kVariables = 16, kNumbers = 56, kFirst = 10, kFirstNumber = 30;
    const auto name = [](uint32_t i) { return "r" + std::to_string(i) + ".x"; };
    std::string text = "Move r1.x = 1\n", sum;
    for (uint32_t i = 0; i < kVariables && isSet; ++i)
        text += "Move " + name(kFirst + i) + " = v0.x\n";
    text += "Switch v0.x\n";
    for (uint32_t i = 0; i < kCases; ++i) {
        text += "Case " + std::to_string(i) + "\nMove r2.x = v0.x\n";
        for (uint32_t number = 0; number < kNumbers; ++number)
            text += "MultiplyAddUInt r2.x = r2.x, r2.x, 7\nMove " + name(kFirstNumber + number) + " = r2.x\n";
        for (uint32_t number = kNumbers; number > 0; --number)
            text += "MultiplyAddUInt r1.x = r1.x, r1.x, " + name(kFirstNumber + number - 1) + "\n";
        text += "Move " + name(kFirst + i % kVariables) + " = r1.x\nBreak\n";
    }
    for (uint32_t i = 0; i < kVariables; ++i)
        sum += "MultiplyAddUInt r1.x = r1.x, 5, " + name(kFirst + i) + "\n";
    ExpectNoSpills(16, kFirstNumber + kNumbers,
                   text + "EndSwitch\n" + sum +
                       "ShiftLeft r3.x = v0.x, 2\nStoreRaw u0.x = r3.x, r1.x\nReturn\n");
}
TEST(OpenCLCrowdedKernels, UnsetVariablesLeaveRoom) { ExpectRoom(false); }
TEST(OpenCLCrowdedKernels, EqualVariablesLeaveRoom) { ExpectRoom(true); }

// Variables that only breaks change take no registers from a loop behind these, which needs them all.
TEST(OpenCLCrowdedKernels, BreaksLeaveRoomInLoopsBehindThem)
{
    constexpr uint32_t kBreaks = 20, kNumbers = 105, kFirst = 10, kFirstNumber = kFirst + kBreaks;
    const auto name = [](uint32_t i) { return "r" + std::to_string(i) + ".x"; };
    std::string text = "AddInt r0.x = v0.x, 3\nMove r1.x = 1\n", breaks, numbers, sum;
    for (uint32_t i = kFirst; i < kFirst + kBreaks; ++i) {
        text += "Move " + name(i) + " = r0.x\n";
        breaks += "And r3.x = r0.x, " + std::to_string(1 << (i - kFirst)) +
                  "\nIf.NonZero r3.x\nMultiplyAddUInt " + name(i) + " = " + name(i) +
                  ", 5, r1.x\nBreak\nEndIf\n";
        sum += "MultiplyAddUInt r1.x = r1.x, 5, " + name(i) + "\n";
    }
    for (uint32_t i = 0; i < kNumbers; ++i)
        numbers += "MultiplyAddUInt r1.x = r1.x, r1.x, 7\nMove " + name(kFirstNumber + i) + " = r1.x\n";
    for (uint32_t i = kNumbers; i-- > 0;)
        numbers += "MultiplyAddUInt r1.x = r1.x, r1.x, " + name(kFirstNumber + i) + "\n";
    text += "Loop\n" + breaks + "Move r4.x = 10\nLoop\nBreakConditional.Zero r4.x\nAddInt r4.x = r4.x, -1\n" +
            numbers + "EndLoop\nMultiplyAddUInt r0.x = r0.x, 69069, 1\nEndLoop\n" + sum;
    ExpectNoSpills(8, kFirstNumber + kNumbers,
                   text + "ShiftLeft r3.x = v0.x, 2\nStoreRaw u0.x = r3.x, r1.x\nReturn\n");
}

// Samples leave one behind the other where there are registers for their answers, and only there: otherwise
// other values would go to memory.
TEST(OpenCLCrowdedKernels, SamplesTakeNoRegistersThatOthersNeed)
{
    constexpr uint32_t kNumbers = 56, kSamples = 24, kFirst = 10;
    std::string text = "IntToFloat r0.xy = v0.xx\nMove r1.x = v0.x\nMove r4.xy = 0\n", sum;
    const auto name = [](uint32_t i) { return "r" + std::to_string(kFirst + i % kNumbers) + ".x"; };
    for (uint32_t i = 0; i < kNumbers; ++i) {
        text += "MultiplyAddUInt r1.x = r1.x, 5, 3\nMove " + name(i) + " = r1.x\n";
        sum = "MultiplyAddUInt r1.x = r1.x, 3, " + name(i) + "\n" + sum;
    }
    for (uint32_t i = 0; i < kSamples; ++i) {
        text += "AddFloat r0.x = r0.x, 1.5\nSampleLevel r3.xyzw = r0.xyxy, t0, s0, 2.0\n";
        for (const char* channel : {"x", "y", "z", "w"})
            text += "AddFloat r4.x = r4.x, r3." + std::string(channel) + "\n";
        for (uint32_t k = 4 * i; k < 4 * i + 4; ++k)
            text += "MultiplyAddUInt r4.y = r4.y, 3, " + name(k) + "\n";
    }
    text += sum + "AddInt r1.x = r1.x, r4.x\nExclusiveOr r1.x = r1.x, r4.y\nShiftLeft r3.x = v0.x, 2\n"
                  "StoreRaw u0.x = r3.x, r1.x\nReturn\n";
    for (const RenderCoreFamily family : TestTools::kFamilies) {
        KernelClient client(family);
        client.kernel->SetRequiredSimdWidth(16);
        client.DeclareItems(kLanes);
        client.kernel->DeclareTemporaryRegisters(kFirst + kNumbers);
        client.kernel->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                       SHADER_RESOURCE_RETURN_TYPE::Float);
        client.kernel->DeclareSampler(0, {});
        client.Write(text);
        ASSERT_TRUE(Ok(client.Compile()));
        EXPECT_EQ(client.scratchBytes, 0u) << static_cast<int>(family);
    }
}

// Variables that begin as the same value need copies of it in front of a switch, not in its cases: how deep
// switches are nested, each has the registers that the cases of the others leave free.
TEST(OpenCLCrowdedKernels, EqualVariablesTakeNoCopiesInNestedCases)
{
    constexpr uint32_t kCases = 20, kDepth = 4, kVariables = 80, kFirst = 10;
    const auto name = [](uint32_t i) { return "r" + std::to_string(kFirst + i % kVariables) + ".x"; };
    const auto countBytes = [&name](RenderCoreFamily family, bool areEqual) {
        std::string text = "IntToFloat r1.x = v0.x\nMove r2.x = r1.x\n", sum, ends;
        for (uint32_t i = 0; i < kVariables; ++i) {
            text += areEqual ? "Move " + name(i) + " = r1.x\n"
                             : "AddFloat " + name(i) + " = r1.x, " + std::to_string(i + 3) + "\n";
            sum += "AddFloat r2.x = r2.x, " + name(i) + "\n";
        }
        for (uint32_t depth = 0, changed = 0; depth < kDepth; ++depth) {
            text += "MultiplyAddUInt r0.x = r0.x, 5, v0.x\nSwitch r0.x\n";
            for (uint32_t i = 0; i < kCases; ++i, ++changed)
                text += "Case " + std::to_string(i) + "\nMultiplyFloat " + name(changed) + " = " +
                        name(changed) + ", r1.x\n" + (i + 1 == kCases ? "" : "Break\n");
            ends += "Break\nEndSwitch\n";
        }
        return CountBytes(family, 8, kFirst + kVariables,
                          text + ends + sum +
                              "ShiftLeft r3.x = v0.x, 2\nStoreRaw u0.x = r3.x, r2.x\nReturn\n");
    };
    for (const RenderCoreFamily family : TestTools::kFamilies)
        EXPECT_LE(countBytes(family, true), countBytes(family, false) * 5 / 4) << static_cast<int>(family);
}

// Where lanes jump together, they wait in every other block only. Nested switches take no longer there than
// where lanes part and wait all the time.
TEST(OpenCLCrowdedKernels, CompileAsFastWhereLanesJumpTogether)
{
    constexpr uint32_t kCases = 18, kDepth = 180, kVariables = 40, kFirst = 10;
    const auto name = [](uint32_t i) { return "r" + std::to_string(kFirst + i % kVariables) + ".x"; };
    const auto secondsToCompile = [&name](const std::string& number) {
        std::string text = "Move r0.x = " + number + "\n", sum, ends;
        for (uint32_t i = 0; i < kVariables; ++i) {
            text += "Move " + name(i) + " = v0.x\n";
            sum += "MultiplyAddUInt r1.x = r1.x, 5, " + name(i) + "\n";
        }
        for (uint32_t depth = 0; depth < kDepth; ++depth) {
            text += "MultiplyAddUInt r0.x = r0.x, 5, " + number + "\nSwitch r0.x\n";
            for (uint32_t i = 0; i < kCases; ++i)
                text += "Case " + std::to_string(i) + "\nMultiplyAddUInt " + name(depth + i) + " = " +
                        name(depth + i) + ", 3, r0.x\n" + (i + 1 == kCases ? "" : "Break\n");
            ends += "Break\nEndSwitch\n";
        }
        KernelClient client(RenderCoreFamily::FamC);
        client.kernel->SetRequiredSimdWidth(8);
        client.DeclareItems(kLanes);
        client.kernel->DeclareConstantRegister(0);
        client.kernel->DeclareTemporaryRegisters(kFirst + kVariables);
        client.Write(text + ends + "Move r1.x = 0\n" + sum +
                     "ShiftLeft r0.x = v0.x, 2\nStoreRaw u0.x = r0.x, r1.x\nReturn\n");
        const double start = TestTools::ProcessorSeconds();
        EXPECT_TRUE(Ok(client.Compile()));
        return TestTools::ProcessorSeconds() - start;
    };
    constexpr double kMostTimes = 4;
    double times = kMostTimes;
    for (uint32_t attempt = 0; attempt < 4 && times >= kMostTimes; ++attempt)
        times = secondsToCompile("c0.x") / secondsToCompile("v0.x");
    EXPECT_LT(times, kMostTimes);
}

// A case that leaves a variable as it is costs a comparison and a way out, whatever the others make of it:
// half of them or a few, with the last one among them.
TEST(OpenCLCrowdedKernels, CasesLeaveVariablesInTheirRegister)
{
    const auto countBytes = [](RenderCoreFamily family, uint32_t cases, uint32_t changing) {
        std::string text = "Move r1.x = v0.x\nSwitch v0.x\n";
        for (uint32_t i = 0; i < cases; ++i)
            text +=
                "Case " + std::to_string(i) + "\n" +
                (cases - i > changing ? ""
                                      : "MultiplyAddUInt r1.x = r1.x, r1.x, " + std::to_string(i) + "\n") +
                "Break\n";
        return CountBytes(family, 16, 4,
                          text + "EndSwitch\nShiftLeft r3.x = v0.x, 2\nAddInt r2.x = r1.x, v0.x\n"
                                 "StoreRaw u0.x = r3.x, r2.x\nReturn\n");
    };
    constexpr uint32_t kMore = 20, kMostBytes = 40; // of two instructions
    for (const uint32_t changing : {6, 16})
        for (const RenderCoreFamily family : TestTools::kFamilies)
            EXPECT_LE(countBytes(family, 2 * kMore + changing, changing),
                      countBytes(family, kMore + changing, changing) + kMore * kMostBytes)
                << changing << " of them, " << static_cast<int>(family);
}

// So does one of switches within cases, and where each round remembers what the variable was before.
TEST(OpenCLCrowdedKernels, CasesInRoundsLeaveVariablesInTheirRegister)
{
    struct Cases
    {
        uint32_t empty, nested; // of the loop's switch; the nested ones have switches of their own
        uint32_t inner;         // empty ones of each of these
        bool remembers;
    };
    const auto countBytes = [](RenderCoreFamily family, const Cases& cases) {
        uint32_t number = 0;
        const auto next = [&number] { return "Case " + std::to_string(number++) + "\n"; };
        const std::string change = "MultiplyAddUInt r1.x = r1.x, 5, 6\nBreak\n",
                          changeOther = "MultiplyAddUInt r5.x = r5.x, 5, 7\nBreak\n";
        std::string text = "Move r1.x = v0.x\nMove r2.x = v0.x\nMove r5.x = v0.x\nLoop\n"
                           "BreakConditional.Zero r2.x\nAddInt r2.x = r2.x, -1\n";
        text += cases.remembers ? "Move r5.x = r1.x\n" : "";
        text += "AddInt r3.x = r2.x, v0.x\nSwitch r3.x\n";
        for (uint32_t i = 0; i < cases.empty; ++i)
            text += next() + "Break\n";
        for (uint32_t i = 0; i < cases.nested; ++i) {
            text += next() + "MultiplyAddUInt r4.x = r2.x, r2.x, v0.x\nSwitch r4.x\n" + next() + change;
            text += cases.remembers ? next() + changeOther : "";
            for (uint32_t inner = 0; inner < cases.inner; ++inner)
                text += next() + "Break\n";
            text += "EndSwitch\nBreak\n";
        }
        return CountBytes(family, 16, 6,
                          text +
                              "EndSwitch\nEndLoop\nShiftLeft r3.x = v0.x, 2\n"
                              "MultiplyAddUInt r1.x = r1.x, 3, r5.x\nStoreRaw u0.x = r3.x, r1.x\nReturn\n");
    };
    constexpr uint32_t kMostBytes = 40; // of two instructions
    for (const Cases& few : {Cases{14, 6, 20, false}, Cases{20, 1, 20, true}})
        for (const RenderCoreFamily family : TestTools::kFamilies) {
            const Cases more = {2 * few.empty, few.nested, 2 * few.inner, few.remembers};
            EXPECT_LE(countBytes(family, more),
                      countBytes(family, few) + (few.empty + few.nested * few.inner) * kMostBytes)
                << few.nested << " nested, " << static_cast<int>(family);
        }
}

// A loop that all lanes go through together. Where its variable can't have the register that it begins in,
// the switch within a case keeps that one: its other cases need no copies.
TEST(OpenCLCrowdedKernels, InnerCasesLeaveVariablesInTheirRegister)
{
    const auto countBytes = [](RenderCoreFamily family, uint32_t innerCases) {
        const auto writeEmpty = [](uint32_t count) {
            std::string text;
            for (uint32_t i = 0; i < count; ++i)
                text += "Case " + std::to_string(100 + i) + "\nBreak\n";
            return text;
        };
        KernelClient client(family);
        client.kernel->SetRequiredSimdWidth(16);
        client.DeclareItems(kLanes);
        client.kernel->DeclareConstantRegister(0);
        client.kernel->DeclareConstantBuffer(0);
        client.kernel->DeclareTemporaryRegisters(6);
        client.Write(R"(
            AddInt r2.x = c0.x, 9
            Move r1.xy = r2.x
            Move r3.x = c0.z
            Move r4.x = c0.y
            Loop
                BreakConditional.Zero r4.x
                AddInt r4.x = r4.x, -1
                Switch r3.x
                Case 6
                    And r3.x = r3.x, 63
                    Switch r3.x
                    Case 5
                        Move r1.x = r2.x
                        Break
                    EndSwitch
                    Move r1.y = r3.x
                    Break
                Case 7
                    Move r1.x = r1.y
                    And r3.x = c0.x, 64
                    If.NonZero r3.x
                        If.NonZero r3.x
                            Break
                        EndIf
                    EndIf
                    Break
                Case 11
                    Move r1.x = r2.x
                    Break
                Case 21
                    ShiftRightLogical r5.x = c0.x, 9
                    Switch r5.x
                    Case 5
                        Move r1.x = r2.x
                        Break
                    )" +
                     writeEmpty(innerCases) + "EndSwitch\nBreak\n" + writeEmpty(16) + R"(
                EndSwitch
            EndLoop
            And r3.x = r1.x, 7
            Move r3.x = cb0[r3.x].x
            ShiftLeft r1.x = v0.x, 2
            StoreRaw u0.x = r1.x, r3.x)");
        EXPECT_TRUE(Ok(client.Compile()));
        return client.code.size();
    };
    constexpr uint32_t kFew = 20, kMostBytes = 56; // of three instructions
    for (const RenderCoreFamily family : TestTools::kFamilies)
        EXPECT_LE(countBytes(family, 2 * kFew), countBytes(family, kFew) + kFew * kMostBytes)
            << static_cast<int>(family);
}

// Lanes go from many places to one, each behind a write to a variable of its own. All components get the same
// value. The other ways bring each variable as it is, which takes no copies there.
TEST(OpenCLCrowdedKernels, GrowWithTheWaysToOnePlace)
{
    struct Shape
    {
        const char *begin, *write, *leave, *end;
        RenderCoreFamily first;
    };
    static constexpr Shape kShapes[] = {
        {"", "If.Zero r0.x\n", "Jump #0\nEndIf\n", "JumpTarget #0\n", RenderCoreFamily::FamC},
        {"Loop\nAddInt r0.x = r0.x, -1\nBreakConditional.Zero r0.x\n", "", "ContinueConditional.Zero r0.x\n",
         "EndLoop\n", RenderCoreFamily::FamA}};
    const auto countBytes = [](const Shape& shape, RenderCoreFamily family, uint32_t ways) {
        std::string text = "Move r0.x = v0.x\nIntToFloat r1 = v0.x\nMove r2 = r1\n", sum;
        text += shape.begin;
        for (uint32_t i = 0; i < ways; ++i) {
            const std::string variable = "r" + std::to_string(10 + i), value = std::to_string(i + 7);
            text += std::string("AddInt r0.x = r0.x, -1\n") + shape.write + "AddFloat " + variable +
                    " = r1, " + value + "\n" + shape.leave;
            sum += "AddFloat r2 = r2, " + variable + "\n";
        }
        return CountBytes(
            family, 16, 500,
            text + shape.end + sum +
                "AddFloat r2.x = r2.x, r2.y\nAddFloat r2.x = r2.x, r2.z\nAddFloat r2.x = r2.x, r2.w\n"
                "ShiftLeft r3.x = v0.x, 2\nStoreRaw u0.x = r3.x, r2.x\n");
    };
    for (const Shape& shape : kShapes)
        for (const RenderCoreFamily family : TestTools::kFamilies)
            EXPECT_TRUE(family < shape.first ||
                        countBytes(shape, family, 160) <= 5 * countBytes(shape, family, 40))
                << shape.leave << static_cast<int>(family);
}

// How many instructions a program has when it has most of them.
struct MostInstructions : IPipelineObserver
{
    uint32_t most = 0;

    void AfterStep(const char*, const CIRProgram& program) override
    {
        uint32_t count = 0;
        ForEachBlock(program, [&](const CBasicBlock& block) { count += block.Instructions().Count(); });
        most = std::max(most, count);
    }
};

// Each state of a machine changes a variable of its own, and leaves the others as they are. That takes no
// copies of them, wherever it goes on.
TEST(OpenCLCrowdedKernels, GrowWithTheStatesOfAMachine)
{
    for (const std::string next : {"Break", "Continue"}) {
        const auto countInstructions = [&next](uint32_t states) {
            std::string text = "Move r0.x = v0.x\nLoop\nAddInt r0.x = r0.x, -1\nBreakConditional.Zero r0.x\n"
                               "Switch r0.x\n",
                        sum;
            for (uint32_t i = 0; i < states; ++i) {
                const std::string number = std::to_string(i), variable = "r" + std::to_string(10 + i) + ".x";
                text += "Case " + number + "\nAddInt " + variable + " = r1.x, " + number + "\n" + next + "\n";
                sum += "MultiplyAddUInt r1.x = r1.x, 5, " + variable + "\n";
            }
            KernelClient client(RenderCoreFamily::FamC);
            client.kernel->SetRequiredSimdWidth(16);
            client.DeclareItems(kLanes);
            client.kernel->DeclareTemporaryRegisters(10 + states);
            client.Write(text + "EndSwitch\nAddInt r1.x = r1.x, 3\nEndLoop\n" + sum +
                         "ShiftLeft r0.x = v0.x, 2\nStoreRaw u0.x = r0.x, r1.x\n");
            MostInstructions instructions;
            const TestTools::ChangedLimit<IPipelineObserver*> watched(IPipelineObserver::ofAllCompiles,
                                                                      &instructions);
            EXPECT_TRUE(Ok(client.Compile()));
            return instructions.most;
        };
        EXPECT_LE(countInstructions(160), 5 * countInstructions(40)) << next;
    }
}

} // namespace
} // namespace OXA
