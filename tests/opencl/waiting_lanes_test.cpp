// Lanes that wait elsewhere show the others what they had when these went another way, and find it there when
// they go on.
#include "frontend/kernel_client.h"
#include "shared/kernel/decode.h"
#include "shared/random_programs.h"

namespace OXA {
namespace {

using TestTools::KernelClient;
using TestTools::Surface;

struct Case
{
    const char* what;
    const char* text;     // leaves a number in r3.x; r0.x is the lane, r1.x its lowest bit, and r4.x 3 * r0.x
    const char* function; // that it calls
    uint32_t (*expected)(uint32_t lane);
    uint32_t registers = 0; // of the chip for eight lanes, if few
};

// What each lane has in r3.x.
std::vector<uint32_t> NumbersAfter(const Case& row, RenderCoreFamily family, uint32_t width,
                                   bool sharesRegisters)
{
    KernelClient client(family);
    if (row.registers != 0)
        client.LimitRegisters(row.registers, width);
    client.ShareRegisters(sharesRegisters);
    client.kernel->SetRequiredSimdWidth(width);
    client.DeclareItems(width);
    client.kernel->DeclareTemporaryRegisters(10);
    client.Write("Move r0.x = v0.x\nMove r3.x = 0\nMultiplyInt null, r4.x = r0.x, 3\nAnd r1.x = r0.x, 1\n" +
                 std::string(row.text) +
                 "\nShiftLeft r2.x = v0.x, 2\nStoreRaw u0.x = r2.x, r3.x\nReturn\nLabel #0\n" + row.function +
                 "\nReturn");
    EXPECT_EQ(client.Compile(), ErrorCode::Success);
    client.mayCopyUndefined = true;
    client.RunItems(width);
    return client.Buffer(0).Dwords();
}

// Each call brings another argument, and needs a place for it that is neither r6 nor r7.
constexpr const char* kThreeCalls = R"(
    Move r6.x = r4.x
    AddInt r7.x = r4.x, 4096
    If.NonZero r1.x
    Call #0
    EndIf
    Move r4.x = r7.x
    If.NonZero r1.x
    Call #0
    EndIf
    Move r4.x = r6.x
    If.NonZero r1.x
    Call #0
    EndIf
    AddInt r3.x = r3.x, r6.x
    AddInt r3.x = r3.x, r7.x)";

TEST(OpenCLWaitingLanes, KeepAndShowTheirValues)
{
    constexpr Case kCases[] = {
        {"an argument that changes in a branch", R"(
            Call #0
            If.NonZero r1.x
            LaneReadRelative r4.x = r4.x, r4.x, 0
            AddInt r4.x = r4.x, 4096
            Call #0
            EndIf
            AddInt r3.x = r4.x, r5.x)",
         "And r5.x = r0.x, 2", [](uint32_t i) { return 3 * i + i % 2 * 4096 + (i & 2); }},
        {"the same, read in the function", R"(
            Call #0
            If.NonZero r1.x
            AddInt r4.x = r4.x, 4096
            Call #0
            EndIf
            AddInt r3.x = r4.x, r5.x)",
         "LaneReadRelative r5.x = r4.x, r4.x, 0", [](uint32_t i) { return 2 * (3 * i + i % 2 * 4096); }},
        {"the same, read behind the calls as well", R"(
            Call #0
            If.NonZero r1.x
            AddInt r4.x = r4.x, 4096
            Call #0
            EndIf
            LaneReadRelative r3.x = r4.x, r4.x, 0)",
         "LaneReadRelative r5.x = r4.x, r4.x, 0", [](uint32_t i) { return 3 * i + i % 2 * 4096; }},
        {"a variable, while others go on to change theirs in a function that counts", R"(
            AddInt r6.x = r0.x, 100
            Move r5.x = 0
            Call #0
            If.NonZero r1.x
            MultiplyAddUInt r6.x = r6.x, 3, r5.x
            Call #0
            Else
            LaneReadRelative r6.x = r6.x, r6.x, 0
            EndIf
            Move r3.x = r6.x)",
         R"(
            Move r7.x = r0.x
            Loop
            BreakConditional.Zero r7.x
            AddInt r7.x = r7.x, -1
            AddInt r5.x = r5.x, 1
            EndLoop)",
         [](uint32_t i) { return i % 2 ? 3 * (100 + i) + i : 100 + i; }},
        {"an argument of the third lane", kThreeCalls, "LaneRead r5.x = r4.x, 2\nAddInt r3.x = r3.x, r5.x",
         [](uint32_t i) { return 6 * i + 4096 + i % 2 * (3 * 6 + 4096); }},
        {"an argument of a lane that the program computes", kThreeCalls,
         "And r5.x = r0.x, 6\nLaneRead r5.x = r4.x, r5.x\nAddInt r3.x = r3.x, r5.x",
         [](uint32_t i) { return 6 * i + 4096 + i % 2 * (3 * 3 * (i & 6) + 4096); }},
        {"a half that a function hands on", R"(
            ShiftRightLogical r5.x = r4.x, 9
            UIntToFloat half r6.x = r5.x
            AddFloat half r6.x = half r6.x, 3.0
            If.NonZero r1.x
            Call #0
            EndIf
            AddFloat half r6.x = half r6.x, 1.0
            Call #0)",
         R"(
            LaneReadRelative half r5.x = half r6.x, half r6.x, 1
            FloatToUInt r5.x = half r5.x
            AddInt r3.x = r3.x, r5.x)",
         [](uint32_t i) { return 4 + i % 2 * 3; }},
        {"a half that a call brought, read in a loop behind others' calls", R"(
            UIntToFloat half r6.x = r4.x
            Call #0
            If.NonZero r1.x
            AddFloat half r6.x = half r6.x, 64.0
            Call #0
            EndIf
            Move r9.x = 0
            Move r5.x = 2
            Loop
            AddFloat r9.x = r9.x, half r6.x
            BreakConditional.Zero r5.x
            AddInt r5.x = r5.x, -1
            EndLoop
            FloatToUInt r3.x = r9.x)",
         "FloatToUInt r7.x = half r6.x", [](uint32_t i) { return 3 * (3 * i + i % 2 * 64); }},
        {"a half of those that are gone", R"(
            UIntToFloat half r6.x = r4.x
            If.NonZero r1.x
            Return
            EndIf
            LaneReadRelative half r5.x = half r6.x, half r6.x, 1
            FloatToUInt r3.x = half r5.x)",
         "", [](uint32_t i) { return i % 2 ? 0 : 3 * (i + 1); }},
        {"registers that the other arm could use", R"(
            If.NonZero r1.x
            MultiplyAddInt r5.x = r0.x, r0.x, 7
            MultiplyAddInt r6.x = r5.x, r0.x, 9
            MultiplyAddInt r8.x = r6.x, r0.x, 9
            MultiplyAddInt r9.x = r5.x, r8.x, 9
            MultiplyAddInt r3.x = r9.x, r8.x, r6.x
            And r3.x = r3.x, 255
            Else
            AddInt r7.x = r0.x, 1
            LaneRead r3.x = r4.x, r7.x
            EndIf)",
         "",
         [](uint32_t i) {
             const uint32_t a = i * i + 7, b = a * i + 9, c = b * i + 9;
             return i % 2 ? ((a * c + 9) * c + b) % 256 : 3 * (i + 1);
         },
         10},
    };
    const TestTools::KeptCalls kept(TestTools::KeptCalls::kAll);
    for (const Case& row : kCases)
        for (const RenderCoreFamily family : TestTools::kFamilies)
            for (const uint32_t width : {8, 16})
                for (const bool sharesRegisters : {false, true}) {
                    std::vector<uint32_t> expected;
                    for (uint32_t lane = 0; lane < width; ++lane)
                        expected.push_back(row.expected(lane));
                    EXPECT_EQ(NumbersAfter(row, family, width, sharesRegisters), expected)
                        << row.what << ", family " << int(family) << (sharesRegisters ? ", shared" : "");
                }
}

// How often a kernel converts a half that all lanes read of others, and in this way.
uint32_t CountConversions(const char* read)
{
    KernelClient client(RenderCoreFamily::FamC);
    client.kernel->SetRequiredSimdWidth(16);
    client.DeclareItems(16);
    client.kernel->DeclareTemporaryRegisters(10);
    client.Write(std::string(R"(
        UIntToFloat half r4.x = v0.x
        And r1.x = v0.x, 1
        If.NonZero r1.x
        AddFloat half r4.x = half r4.x, 3.0
        EndIf
        LaneReadRelative half r5.x = half r4.x, half r4.x, 1
        TypedMoveFloat r5.x = half r5.x
        )") + read +
                 R"(
        AddFloat r5.x = r5.x, r6.x
        ShiftLeft r2.x = v0.x, 2
        StoreRaw u0.x = r2.x, r5.x)");
    EXPECT_EQ(client.Compile(), ErrorCode::Success);
    const std::string text = TestTools::Disassemble(client.code, TestTools::Family::C);
    uint32_t count = 0;
    for (size_t at = text.find("f32, r"); at != std::string::npos; at = text.find("f32, r", at + 1))
        count += text.substr(at, text.find('\n', at) - at).ends_with(":f16");
    return count;
}

TEST(OpenCLWaitingLanes, CostNothingWhereNobodyWaits)
{
    EXPECT_EQ(CountConversions("TypedMoveFloat r6.x = half r4.x"), CountConversions("Move r6.x = v0.x"));
}

} // namespace
} // namespace OXA
