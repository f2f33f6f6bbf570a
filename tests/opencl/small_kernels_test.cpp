// Small kernels that turn four numbers of each lane into four others, one for each way that few programs
// take.
#include "frontend/kernel_client.h"
#include "shared/random_programs.h"

#include <cstdint>

namespace OXA::TestTools {
namespace {

using U = uint32_t;
using Numbers = std::array<U, 4>;

struct Row
{
    const char* name;
    const char* text; // from r2 to r0
    Numbers (*meaning)(const Numbers& in);
};

constexpr uint64_t Pair(U low, U high) { return low | uint64_t{high} << 32; }
constexpr Numbers Words(uint64_t value, U third = 0, U fourth = 0)
{
    return {static_cast<U>(value), static_cast<U>(value >> 32), third, fourth};
}

constexpr RenderCoreFamily kWithWideIntegers[] = {RenderCoreFamily::FamC, RenderCoreFamily::FamD};

void ExpectMeaning(std::span<const Row> rows, std::span<const RenderCoreFamily> families = kWithWideIntegers)
{
    constexpr U kItems = 32;
    std::vector<U> in(4 * kItems);
    for (U i = 0; i < in.size(); ++i)
        in[i] = (i + 1) * 0x9E3779B9;
    for (const Row& row : rows)
        for (const RenderCoreFamily family : families)
            for (const U width : {8, 16, 32}) {
                SCOPED_TRACE(testing::Message() << row.name << ", generation " << static_cast<int>(family)
                                                << ", width " << width);
                KernelClient client(family);
                client.kernel->SetRequiredSimdWidth(width);
                client.kernel->DeclareTemporaryRegisters(8);
                client.DeclareItems(kItems);
                client.kernel->DeclareUAVRaw(1, false);
                client.Write(std::string("ShiftLeft r7.x = v0.x, 4\nLoadRaw r2 = r7.x, u1\n") + row.text +
                             "\nStoreRaw u0 = r7.x, r0");
                ASSERT_EQ(client.Compile(), ErrorCode::Success);
                client.mayCopyUndefined = true; // beside halves
                client.Buffer(1) = Surface::Buffer(in);
                client.RunItems(kItems, sizeof(Numbers));
                std::vector<U> expected;
                for (U i = 0; i < in.size(); i += 4) {
                    const Numbers out = row.meaning({in[i], in[i + 1], in[i + 2], in[i + 3]});
                    expected.insert(expected.end(), out.begin(), out.end());
                }
                EXPECT_EQ(client.Buffer(0).Dwords(), expected);
            }
}

// Blocks move so that all lanes are there for the ballot.
TEST(OpenCLSmallKernels, MeetBehindLoopsOfAnyForm)
{
    constexpr Row kRows[] = {
        {"ways past the head of an inner loop", R"(
            Move r0 = r2
            And r3.x = r2.x, 15
            JumpTarget #1
            AddInt r0.x = r0.x, 1
            AddInt r3.x = r3.x, -1
            CompareInt.Less r3.w = r3.x, 0
            JumpConditional.NonZero r3.w #9
            And r3.z = r3.x, 2
            JumpConditional.NonZero r3.z #3
            JumpTarget #2
            AddInt r0.y = r0.y, 1
            AddInt r3.x = r3.x, -1
            JumpTarget #3
            AddInt r0.z = r0.z, 1
            AddInt r3.x = r3.x, -1
            CompareInt.Less r3.w = r3.x, 0
            JumpConditional.NonZero r3.w #9
            And r3.z = r3.x, 1
            JumpConditional.NonZero r3.z #2
            AddInt r0.w = r0.w, 1
            Jump #1
            JumpTarget #9
            LaneBallot r5.x = 1
            And r5.x = r5.x, 0
            AddInt r0 = r0, r5.x)",
         [](const Numbers& in) {
             Numbers out = in;
             auto left = static_cast<int32_t>(in[0] & 15);
             for (bool isInner = false;;) {
                 if (!isInner) {
                     ++out[0];
                     if (--left < 0)
                         return out;
                 }
                 if (isInner || !(left & 2)) {
                     ++out[1];
                     --left;
                 }
                 ++out[2];
                 if (--left < 0)
                     return out;
                 isInner = (left & 1) != 0;
                 out[3] += !isInner;
             }
         }},
        {"the condition at the end, and an arm that leaves in between", R"(
            Move r0 = r2
            And r3.x = r2.x, 7
            Jump #2
            JumpTarget #1
            AddInt r0.x = r0.x, 3
            And r3.y = r3.x, 2
            JumpConditional.NonZero r3.y #2
            LaneBallot r5.x = 1
            And r5.x = r5.x, 0
            AddInt r0 = r0, r5.x
            Jump #9
            JumpTarget #2
            AddInt r3.x = r3.x, -1
            CompareInt.GreaterEqual r3.w = r3.x, 0
            JumpConditional.NonZero r3.w #1
            LaneBallot r5.x = 1
            And r5.x = r5.x, 0
            AddInt r0 = r0, r5.x
            AddInt r0.y = r0.y, 1
            JumpTarget #9)",
         [](const Numbers& in) {
             Numbers out = in;
             for (U left = in[0] & 7; left-- != 0;) {
                 out[0] += 3;
                 if (!(left & 2))
                     return out;
             }
             ++out[1];
             return out;
         }},
    };
    ExpectMeaning(kRows);
}

// Ways that bring the same value share its source where many meet. It is there on the last of them, too.
TEST(OpenCLSmallKernels, ComputeForEachWayThatReadsAValue)
{
    const ChangedLimit many(SMergeLimits::mostWays, 1u);
    constexpr Row kRows[] = {
        {"in an arm, and behind it", R"(
            Move r1.x = r2.x
            Loop
                MultiplyAddUInt r0.x = r1.x, 7, 5
                And r3.xyz = r1.x, (1, 4, 8, 0)
                If.NonZero r3.x
                    BreakConditional.NonZero r3.y
                EndIf
                BreakConditional.NonZero r3.y
                Move r0.x = r1.x
                BreakConditional.NonZero r3.z
                AddInt r1.x = r1.x, 1
            EndLoop
            Move r0.yzw = 0)",
         [](const Numbers& in) {
             U value = in[0];
             while (!(value & 12))
                 ++value;
             return Numbers{value & 4 ? 7 * value + 5 : value};
         }},
    };
    ExpectMeaning(kRows, kFamilies);
}

TEST(OpenCLSmallKernels, ComputeWithTheWordsOfWideIntegers)
{
    constexpr Row kRows[] = {
        {"the low words of a loop's sum", R"(
            AddInt64 r0.xy = r2.xy, r2.zw
            And r3.x = r2.x, 7
            Loop
                BreakConditional.Zero r3.x
                AddInt r3.x = r3.x, -1
                AddInt64 r0.xy = r0.xy, r2.xy
            EndLoop
            Move r0.yzw = 0)",
         [](const Numbers& in) { return Numbers{in[0] + in[2] + (in[0] & 7) * in[0]}; }},
        {"constants in a loop", R"(
            Move r4.xy = (3, 0, 0, 0)
            AddInt64 r5.xy = r4.xy, (2, 0, 0, 0)
            And r3.x = r2.x, 7
            Loop
                BreakConditional.Zero r3.x
                AddInt r3.x = r3.x, -1
                Or64 r5.xy = r5.xy, r4.xy
                ShiftLeft64 r5.xy = r5.xy, 1
                And64 r5.xy = r5.xy, (65535, 0, 0, 0)
            EndLoop
            Move r0.xy = r5.xy
            AddInt64 r0.zw = r5.xyxy, r2.xyzw)",
         [](const Numbers& in) {
             uint64_t value = 5;
             for (U i = 0; i < (in[0] & 7); ++i)
                 value = (value | 3) << 1 & 0xFFFF;
             const uint64_t sum = value + Pair(in[2], in[3]);
             return Words(value, static_cast<U>(sum), static_cast<U>(sum >> 32));
         }},
        {"constants in an arm", R"(
            And r3.x = r2.x, 1
            AddInt64 r4.xy = (5, 0, 0, 0), (7, 0, 0, 0)
            If.NonZero r3.x
                SubtractUInt64 r4.xy = (70, 1, 0, 0), (7, 0, 0, 0)
            EndIf
            ExclusiveOr64 r0.xy = r4.xy, (255, 0, 0, 0)
            Move r0.zw = r4.xyxy)",
         [](const Numbers& in) {
             return in[0] & 1 ? Numbers{63 ^ 255, 1, 63, 1} : Numbers{12 ^ 255, 0, 12, 0};
         }},
        {"bits that come from the other word", R"(
            UIntToInt64 r4.xy = r2.x
            ShiftLeft64 r4.xy = r4.xy, 8
            Move r5.x = 0
            Move r5.y = r2.y
            ShiftRightLogical64 r5.xy = r5.xy, 8
            Move r0 = (0, 0, 0, 0)
            Move r0.x = r4.y
            Move r0.y = r5.x)",
         [](const Numbers& in) {
             return Numbers{in[0] >> 24, in[1] << 24};
         }},
        {"products in words, in two orders", R"(
            AddInt64 r5.xy = r2.xy, r2.zw
            MultiplyUInt r4.y, r4.x = r5.x, 8
            MultiplyUInt null, r4.z = r5.y, 8
            AddInt r4.y = r4.z, r4.y
            AddInt64 r0.xy = r4.xy, r5.xy
            MultiplyUInt r4.y, r4.x = r5.x, 6
            MultiplyUInt null, r4.z = r5.y, 6
            AddInt r4.y = r4.y, r4.z
            AddInt64 r4.xy = r4.xy, r5.xy
            Move r0.zw = r4.xyxy)",
         [](const Numbers& in) {
             const uint64_t sum = Pair(in[0], in[1]) + Pair(in[2], in[3]);
             return Words(9 * sum, static_cast<U>(7 * sum), static_cast<U>(7 * sum >> 32));
         }},
    };
    ExpectMeaning(kRows);
}

// A register of 16 bits holds floats in some components, or in some lanes, and integers in others.
TEST(OpenCLSmallKernels, KeepFloatsAndIntegersInOneRegister)
{
    constexpr Row kRows[] = {
        {"that chooses", R"(
            And r4 = r2, 1
            IntToFloat r4 = r4
            MoveFloat half r3.xy = r4.xy
            And half r3.zw = r2, 1
            ConditionalMove.NonZero r0 = half r3, r2, r2.yzwx)",
         [](const Numbers& in) {
             Numbers out;
             for (U c = 0; c < 4; ++c)
                 out[c] = in[c] & 1 ? in[c] : in[(c + 1) % 4];
             return out;
         }},
        {"that decides by its first component", R"(
            And r4 = r2, 1
            IntToFloat r4 = r4
            MoveFloat half r3.xy = r4.xy
            And half r3.zw = r2, 1
            Move r0 = r2
            If.NonZero half r3.zxyw
                AddInt r0.x = r0.x, 7
            EndIf
            If.NonZero half r3
                AddInt r0.y = r0.y, 7
            EndIf)",
         [](const Numbers& in) {
             return Numbers{in[0] + 7 * (in[2] & 1), in[1] + 7 * (in[0] & 1), in[2], in[3]};
         }},
        {"rounded in a mode, or given", R"(
            And r4.xy = r2.xy, 0
            AddInt r4.xy = r4.xy, (1036831949, -1110651699, 0, 0)
            And r5.x = r2.x, 1
            If.NonZero r5.x
                MoveFloatRoundMode1 half r3.xy = r4.xy
            Else
                MoveUInt half r3.xy = r2.xy
            EndIf
            Move r0 = (0, 0, 0, 0)
            And r0.xy = half r3.xy, 65535)",
         [](const Numbers& in) {
             return in[0] & 1 ? Numbers{0x2E67, 0xAE66} : Numbers{in[0] & 0xFFFF, in[1] & 0xFFFF};
         }},
    };
    ExpectMeaning(kRows);
}

constexpr U ByteOf(U value, U index) { return value >> 8 * index & 0xFF; }

// The lowest byte of a number below 256 is the number, and that of any other isn't.
TEST(OpenCLSmallKernels, TakeBytesOfWhatMayBeOne)
{
    constexpr Row kRows[] = {
        {"shifted bytes and others", R"(
            UnpackBytes r3.x, r3.y, null, null = r2.x
            ShiftRightArithmetic r3.x = r3.x, r2.y
            ShiftRightLogical r3.y = r3.y, r2.y
            ShiftRightLogical r3.z = r2.z, 4
            ShiftRightArithmetic r3.w = r2.w, 12
            UnpackBytes r0.x, null, null, null = r3.x
            UnpackBytes r0.y, null, null, null = r3.y
            UnpackBytes r0.z, null, null, null = r3.z
            UnpackBytes r0.w, null, null, null = r3.w)",
         [](const Numbers& in) {
             const U count = in[1] & 31;
             return Numbers{ByteOf(in[0], 0) >> count, ByteOf(in[0], 1) >> count, in[2] >> 4 & 0xFF,
                            in[3] >> 12 & 0xFF};
         }},
        {"masked by a byte, a constant, and a number", R"(
            UnpackBytes null, null, r3.x, null = r2.x
            And r3.y = r2.y, r3.x
            And r3.z = r2.y, 77
            And r3.w = r2.y, r2.z
            UnpackBytes r0.x, null, null, null = r3.x
            UnpackBytes r0.y, null, null, null = r3.y
            UnpackBytes r0.z, null, null, null = r3.z
            UnpackBytes r0.w, null, null, null = r3.w)",
         [](const Numbers& in) {
             const U byte = ByteOf(in[0], 2);
             return Numbers{byte, byte & in[1], in[1] & 77, in[1] & in[2] & 0xFF};
         }},
        {"around a loop", R"(
            And r3.x = r2.x, 7
            UnpackBytes null, r4.x, r4.y, null = r2.y
            UnpackBytes null, null, null, r4.z = r2.y
            Loop
                BreakConditional.Zero r3.x
                AddInt r3.x = r3.x, -1
                ShiftRightLogical r4.x = r4.x, 1
                And r4.y = r4.y, r4.x
                ShiftLeft r4.z = r4.z, 1
            EndLoop
            Move r0 = (0, 0, 0, 0)
            UnpackBytes r0.x, null, null, null = r4.x
            UnpackBytes r0.y, null, null, null = r4.y
            UnpackBytes r0.z, null, null, null = r4.z)",
         [](const Numbers& in) {
             U halved = ByteOf(in[1], 1), masked = ByteOf(in[1], 2);
             for (U i = 0; i < (in[0] & 7); ++i)
                 masked &= halved >>= 1;
             return Numbers{halved, masked, ByteOf(in[1], 3) << (in[0] & 7) & 0xFF};
         }},
        {"shifted down to be packed", R"(
            ShiftRightLogical r3.x = r2.x, 8
            ShiftRightLogical r3.y = r2.y, 16
            ShiftRightLogical r3.z = r2.z, 8
            PackBytes r0.x = r3.x, r3.y, r3.x, r2.w
            PackBytes r0.y = r3.z, r3.z, r2.w, r3.z
            Move r0.z = r3.z
            Move r0.w = r2.w)",
         [](const Numbers& in) {
             const U first = ByteOf(in[0], 1), third = ByteOf(in[2], 1), last = ByteOf(in[3], 0);
             return Numbers{first * 0x10001 | ByteOf(in[1], 2) << 8 | last << 24,
                            third * 0x1000101 | last << 16, in[2] >> 8, in[3]};
         }},
    };
    ExpectMeaning(kRows, kFamilies);
}

} // namespace
} // namespace OXA::TestTools
