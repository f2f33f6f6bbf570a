// Kernels as OpenCL's runtime meets them: from its calls to groups of threads that run.
#include "frontend/kernel_client.h"
#include "shared/allocation_failure.h"

#include <cstring>
#include <functional>

namespace OXA {
namespace {

using TestTools::ForEachKernel;
using TestTools::KernelClient;
using TestTools::Surface;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// The size of a group is declared, or known to the dispatch alone. Both may begin anywhere.
TEST(OpenCL, WorkItemsKnowTheirPlace)
{
    // 16 columns and 16 rows, of which the dispatch covers only eight rows. The others show
    // whether anything is written outside of them.
    constexpr uint32_t kItems = 256;
    // The first function of ForEachKernel writes the program, the second one fills the buffers,
    // runs it and checks. Both capture by reference, so they see the same isDeclared.
    for (const bool isDeclared : {true, false})
        ForEachKernel(
            [&](KernelClient& client) {
                if (isDeclared)
                    client.kernel->DeclareThreadGroupSize(8, 8, 1);
                else
                    client.kernel->DeclareVariableThreadGroupSize();
                client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X | Mask::Y);
                client.kernel->DeclareInput(1, Usage::ThreadIDInGroup, Mask::Y);
                client.kernel->DeclareInput(2, Usage::FlattenedThreadIDInGroup, Mask::X);
                client.kernel->DeclareUAVRaw(0, false);
                client.kernel->DeclareTemporaryRegisters(2);
                client.kernel->DeclareConstantRegister(5);
                // The place in the whole dispatch chooses the dword, and the place within the
                // group goes into its value. So each of the three inputs leaves digits of its own
                // in the result.
                client.Write(R"(
                    MultiplyAddUInt r0.x = v0.y, 16, v0.x
                    ShiftLeft r0.x = r0.x, 2
                    LoadRaw r1.x = r0.x, u0.x
                    MultiplyAddUInt r1.x = r1.x, c5.y, v2.x
                    MultiplyAddUInt r1.x = v1.y, 1000, r1.x
                    StoreRaw u0.x = r0.x, r1.x)");
            },
            [&](KernelClient& client) {
                // Later generations want the address of the buffer as well.
                EXPECT_EQ(client.driverRegisters, client.family < RenderCoreFamily::FamC ? 1u : 2u);
                client.groupSize = {8, 8, 1};
                // The kernel reads x and y of its IDs and no z, and the flattened index besides.
                client.dimensions = 0b011;
                client.hasIndex = true;
                // Counted in items, not in groups: the first row that is written is row 4,
                // although a group has eight rows.
                client.offset = {0, 4, 0};
                // Constants are floats here, but the kernel multiplies with c5.y as an integer.
                // The bits have to pass unchanged, which a conversion to float would not do.
                client.constants[5] = {0, std::bit_cast<float>(100000u)};
                std::vector<uint32_t> values(kItems);
                for (uint32_t i = 0; i < kItems; ++i)
                    values[i] = i;
                client.Buffer(0) = Surface::Buffer(values);
                client.Run({2, 1, 1});
                // Two groups side by side cover 16 columns, and one group covers the rows 4 to 11.
                for (uint32_t y = 4; y < 12; ++y)
                    for (uint32_t x = 0; x < 16; ++x) {
                        const uint32_t i = 16 * y + x, row = y - 4;
                        // The item at x = 9, y = 5 has i = 89 and lies in row 1 of its group:
                        // 8900000 + 1000 + 8 + 1 = 8901009. Rows of the group count from the
                        // offset, so row differs from y.
                        values[i] = i * 100000 + row * 1000 + 8 * row + x % 8;
                    }
                EXPECT_EQ(client.Buffer(0).Dwords(), values);
            });
}

// What another thread writes ends the loop. A read in front of it would never see that.
TEST(OpenCL, LoopsReadWhatTheyWaitForInEachRound)
{
    // Nothing else writes the memory in this test, so a countdown has to end the loop. The
    // messages that were sent then tell whether each round has read.
    constexpr uint32_t kRounds = 20;
    struct Case
    {
        // Instructions for the loop's body. They have to leave in r1.x what the loop waits for.
        const char* reads;
        // A lower bound, to which the reads and the atomics of the case count.
        uint32_t messages; // of a round
        // Goes into the declaration of u0. Cases without it read shared memory, or have an atomic
        // in the loop in front of a plain load.
        bool isCoherent = false;
    };
    // An atomic Or with 0 returns the value and leaves memory as it is. The last case loads the
    // same dword twice in a round, and both loads have to stay although one would give the same
    // here.
    for (const Case& test :
         {Case{"LoadRaw r1.x = 16, u0", 1, true}, Case{"LoadRaw r1.x = 16, g0", 1},
          Case{"AtomicReturnOr r2.x, u1 = 0, 0 \n BreakConditional.NonZero r2.x \n LoadRaw r1.x = 16, u0", 2},
          Case{"AtomicReturnOr r2.x, g0 = 0, 0 \n BreakConditional.NonZero r2.x \n LoadRaw r1.x = 16, u0", 2},
          Case{"LoadRaw r1.x = 16, u0 \n LoadRaw r2.x = 16, u0 \n Or r1.x = r1.x, r2.x", 2, true}}) {
        SCOPED_TRACE(test.reads);
        ForEachKernel(
            [&](KernelClient& client) {
                client.kernel->DeclareThreadGroupSize(8, 1, 1);
                client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
                client.kernel->DeclareUAVRaw(0, test.isCoherent);
                client.kernel->DeclareUAVRaw(1, false);
                client.kernel->DeclareRawSharedMemory(0, 64, 4);
                client.kernel->DeclareTemporaryRegisters(4);
                // Item 0 counts down from 20 and item 7 from 27, so the lanes leave in different
                // rounds and the thread goes on for at least kRounds.
                client.Write("AddInt r0.x = v0.x, " + std::to_string(kRounds) + R"(
                    Loop
                        )" + test.reads +
                             R"(
                        BreakConditional.NonZero r1.x
                        AddInt r0.x = r0.x, -1
                        BreakConditional.Zero r0.x
                    EndLoop
                    StoreRaw u1.x = 16, r1.x)");
            },
            [&](KernelClient& client) {
                client.groupSize = {8, 1, 1};
                // Zeros keep the reads of these buffers from ending the loop early. Only r0.x does
                // that.
                client.Buffer(0) = client.Buffer(1) = Surface::Zeros(64);
                client.Run({1, 1, 1});
                // More messages than these are welcome, since the store behind the loop sends one
                // too. Two reads a round make at least 40. A read moved in front of the loop would
                // fall far short.
                EXPECT_GE(client.units.messages.size(), test.messages * kRounds);
            });
    }
}

// An image that a kernel reads and writes has two places in the binding table. Fences are between them.
TEST(OpenCL, ReadsWhatItWroteByAnotherBinding)
{
    constexpr uint32_t kItems = 32, kRounds = 3;
    // One read names an element and the other a byte. For item 2 these are texel 2 and byte 32,
    // the same place in texels of 16 bytes.
    for (const std::string read : {"LoadTexel r2 = v0.xxxx, t0", "LoadRaw r2.x = r1.x, t1"})
        for (const bool isLoop : {false, true}) {
            SCOPED_TRACE(testing::Message() << read << (isLoop ? " in a loop" : ""));
            // Each round has to see the store of the round before it through another binding.
            // Without the fence nothing in the program would order the two, as they name different
            // registers.
            const std::string round =
                read + "\nAddInt r3.x = r2.x, 1\nStoreRaw u0.x = r1.x, r3.x\nSynchronise.allUavs.fence\n";
            ForEachKernel(
                [&](KernelClient& client) {
                    client.DeclareItems(kItems);
                    client.kernel->DeclareUAVRaw(1, false);
                    client.kernel->DeclareResource(0, SHADER_RESOURCE_TYPE::Buffer,
                                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger);
                    client.kernel->DeclareRawResource(1);
                    client.kernel->DeclareTemporaryRegisters(5);
                    // The loop and the three copies do the same. Written out, the reads look alike
                    // and could be merged; in the loop, the read could be moved out. Either would
                    // lose a round. The last value read goes to u1.
                    client.Write("ShiftLeft r1.x = v0.x, 4\nMove r4.x = " + std::to_string(kRounds) + "\n" +
                                 (isLoop ? "Loop\n" + round +
                                               "AddInt r4.x = r4.x, -1\nBreakConditional.Zero r4.x\nEndLoop\n"
                                         : round + round + round) +
                                 "StoreRaw u1.x = r1.x, r2.x");
                },
                [&](KernelClient& client) {
                    // Where the layout of compute kernels puts t0 in the binding table. The
                    // resource t1 follows directly.
                    const unsigned first = TestTools::PlainLayout()[SHADER_TYPE::Compute].firstResource;
                    client.groupSize = {kItems, 1, 1};
                    client.Buffer(0) = client.Buffer(1) = Surface::Zeros(16 * kItems);
                    for (const unsigned resource : {first, first + 1}) {
                        // The resource has no bytes of its own. Its view leads to the surface of
                        // the first UAV, which makes t0 and t1 other names for u0.
                        client.units.surfaces[resource] = Surface::Zeros(0);
                        client.units.views[resource] = KernelClient::kFirstUAV;
                    }
                    client.Run({1, 1, 1});
                    for (uint32_t i = 0; i < kItems; ++i) {
                        // Three rounds add 1 each to a zero, so u0 ends at 3, and the last read
                        // saw the 2 of the second round. Items lie 16 bytes apart, hence 4 * i.
                        EXPECT_EQ(client.Buffer(0).Dword(4 * i), kRounds);
                        EXPECT_EQ(client.Buffer(1).Dword(4 * i), kRounds - 1);
                    }
                });
        }
}

// The items of a thread lie in rows, although the group may be as wide as a thread in another direction only.
TEST(OpenCL, ItemsOfOneThreadLieInSeveralRows)
{
    for (const RenderCoreFamily family : TestTools::kFamilies)
        for (const uint32_t width : {8u, 16u, 32u}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(family) << ", " << width << " items");
            // At a width of 8 there are four columns and eight rows: 32 items in four threads,
            // each with two whole rows.
            const uint32_t columns = width / 2, rows = width, items = columns * rows;
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(width);
            client.kernel->DeclareThreadGroupSize(columns, rows, 1);
            client.kernel->DeclareInput(0, Usage::ThreadIDInGroup, Mask::X | Mask::Y);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareTemporaryRegisters(3);
            // The address of the load depends on x alone, so lanes in different rows of a thread
            // read the same dwords. The address of the store adds the row, 4 * columns bytes for
            // each.
            client.Write("ShiftLeft r0.x = v0.x, 2\nLoadRaw r1.x = r0.x, u1\nMultiplyAddInt r0.x = v0.y, " +
                         std::to_string(4 * columns) + ", r0.x\nStoreRaw u0.x = r0.x, r1.x");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {columns, rows, 1};
            client.dimensions = 0b011;
            std::vector<uint32_t> numbers(columns), expected;
            // Steps of 7 give each column a number of its own, so a lane that takes the x of its
            // neighbour is noticed.
            for (uint32_t x = 0; x < columns; ++x)
                numbers[x] = 100 + 7 * x;
            client.Buffer(0) = Surface::Zeros(4 * items);
            client.Buffer(1) = Surface::Buffer(numbers);
            client.Run({1, 1, 1});
            // Each row repeats the numbers of the columns. With four columns, item 5 is in column
            // 1 and gets 107.
            for (uint32_t i = 0; i < items; ++i)
                expected.push_back(numbers[i % columns]);
            EXPECT_EQ(client.Buffer(0).Dwords(), expected);
        }
}

// The halves of a thread may lie in two rows of the group, of which one branches: the other needs what all
// have loaded when its turn comes.
TEST(OpenCL, RowsOfOneThreadBranchApart)
{
    // Four rows of 16 items. In a thread of 32 lanes, one half lies in an even row and the other
    // in an odd row.
    constexpr uint32_t kWidth = 16, kItems = 4 * kWidth;
    ForEachKernel(
        [](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(kWidth, kItems / kWidth, 1);
            client.kernel->DeclareInput(0, Usage::FlattenedThreadIDInGroup, Mask::X);
            client.kernel->DeclareInput(1, Usage::ThreadIDInGroup, Mask::Y);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareTemporaryRegisters(6);
            // All lanes load r2 before the branch, but only even rows use it, in the Else. The
            // other side fills r3 to r5 with values in the meantime, and must not take registers
            // from lanes that still wait with r2.
            client.Write(R"(
                LoadRaw r2 = 0, u1
                And r1.x = v1.y, 1
                If.NonZero r1.x
                    ExclusiveOr r3 = v0.x, (3, 5, 7, 9)
                    ExclusiveOr r4 = v0.x, (30, 50, 70, 90)
                    AddInt r5 = r3, r4.yzwx
                    ExclusiveOr r3 = r3, r5
                    ExclusiveOr r4 = r3, r4.wxyz
                    AddInt r3 = r3, r4
                    AddInt r3.xy = r3, r3.zwzw
                    AddInt r0.x = r3.x, r3.y
                Else
                    AddInt r2.xy = r2, r2.zwzw
                    AddInt r0.x = r2.x, r2.y
                EndIf
                ShiftLeft r1.x = v0.x, 2
                StoreRaw u0.x = r1.x, r0.x)");
        },
        [](KernelClient& client) {
            client.groupSize = {kWidth, kItems / kWidth, 1};
            client.dimensions = 0b010;
            client.hasIndex = client.mayCopyUndefined = true;
            client.Buffer(0) = Surface::Zeros(4 * kItems);
            // Even rows add up these four, which is 26.
            client.Buffer(1) = Surface::Buffer({5, 6, 7, 8});
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < kItems; ++i) {
                uint32_t sum = 0;
                for (uint32_t c = 0; c < 4; ++c) {
                    // Follows the swizzles of the kernel: yzwx takes the next component and wxyz
                    // the one before. For item 16 and c = 0, a is 19, b is 34 and before is 74, so
                    // mixed is 19 ^ 53 = 38.
                    const uint32_t a = i ^ (3 + 2 * c), b = i ^ (30 + 20 * ((c + 1) % 4)),
                                   before = i ^ (30 + 20 * ((c + 3) % 4)), mixed = a ^ (a + b);
                    // The last two additions of the kernel fold the four components together. Item
                    // 16 gets 38 + (38 ^ 74) = 146 from its first one.
                    sum += mixed + (mixed ^ before);
                }
                // Rows 1 and 3 went through the If, rows 0 and 2 through the Else.
                EXPECT_EQ(client.Buffer(0).Dword(i), i / kWidth % 2 ? sum : 5u + 6u + 7u + 8u) << i;
            }
        });
}

// Hundreds of functions that each call the next one have no registers for all their ways back. The hardware
// passes over the calls that would go too deep.
TEST(OpenCL, FunctionsCallOnAndOn)
{
    // The chain is far longer than kDepth. The second entry, kLate, is only ten functions from its
    // end, so that part runs in full.
    constexpr uint32_t kFunctions = 300, kDepth = 32, kLate = kFunctions - 10, kItems = 8;
    // The second call comes after the first chain has returned. It shows that calls passed over
    // leave the way back intact.
    std::string text = "Move r0.x = v0.x\nCall #0\nCall #" + std::to_string(kLate) +
                       "\nShiftLeft r1.x = v0.x, 2\nStoreRaw u0.x = r1.x, r0.x\nReturn\n";
    for (uint32_t i = 0; i < kFunctions; ++i) {
        const std::string next = i + 1 < kFunctions ? "Call #" + std::to_string(i + 1) + "\n" : "";
        // Each function changes r0.x before it calls on. What was done on the way down is kept
        // when the next call is passed over, and nothing is left to do on the way up.
        text += "Label #" + std::to_string(i) + "\nMultiplyAddUInt r0.x = r0.x, 3, " + std::to_string(i) +
                "\n" + next + "Return\n";
    }
    ForEachKernel(
        [&text](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(2);
            client.Write(text);
        },
        [](KernelClient& client) {
            client.groupSize = {kItems, 1, 1};
            client.mayCopyUndefined = true;
            client.Buffer(0) = Surface::Zeros(4 * kItems);
            client.Run({1, 1, 1});
            for (uint32_t item = 0; item < kItems; ++item) {
                uint32_t expected = item;
                // The first call reaches #0 to #31 and the second #290 to #299, in rising order.
                // 42 multiplications by 3 exceed 32 bits, and unsigned numbers wrap here just as
                // in the kernel.
                for (uint32_t i = 0; i < kFunctions; ++i)
                    if (i < kDepth || i >= kLate)
                        expected = 3 * expected + i;
                EXPECT_EQ(client.Buffer(0).Dword(item), expected) << item;
            }
        });
}

// Lanes go down different ways, and not equally far.
TEST(OpenCL, FunctionsCallThemselvesAndEachOther)
{
    constexpr uint32_t kItems = 64;
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(3);
            // r0.x holds what is left and r0.y the result. #0 calls itself for odd numbers and
            // goes through #1 for even ones. The inner calls overwrite r2.x, so the way back has
            // to follow the branch that was taken, not the register.
            client.Write(R"(
                Move r0.xy = v0.x
                Call #0
                ShiftLeft r1.x = v0.x, 2
                StoreRaw u0.x = r1.x, r0.y
                Return
                Label #0
                MultiplyAddUInt r0.y = r0.y, 3, r0.x
                And r2.x = r0.x, 1
                If.NonZero r2.x
                    ShiftRightLogical r0.x = r0.x, 1
                    Call #0
                    AddInt r0.y = r0.y, 7
                Else
                    Call #1
                EndIf
                Return
                Label #1
                If.NonZero r0.x
                    ShiftRightLogical r0.x = r0.x, 1
                    Call #0
                    MultiplyAddUInt r0.y = r0.y, 5, 1
                EndIf
                Return)");
        },
        [](KernelClient& client) {
            client.groupSize = {kItems, 1, 1};
            client.mayCopyUndefined = true;
            client.Buffer(0) = Surface::Zeros(4 * kItems);
            client.Run({1, 1, 1});
            for (uint32_t item = 0; item < kItems; ++item) {
                uint32_t expected = item;
                // Does the work of both functions, with #1 folded into the even case. Here left
                // outlives the inner call because it is a parameter, where the kernel relies on
                // its branch.
                const std::function<void(uint32_t)> call = [&](uint32_t left) {
                    // For item 2 this gives 8, then 25 and 75 on the way down. The way back adds 7
                    // for the 1, which makes 82, and turns that into 5 * 82 + 1 = 411 for the 2.
                    expected = 3 * expected + left;
                    // In the kernel, 0 is even and still calls #1, which then does nothing and
                    // returns.
                    if (left == 0)
                        return;
                    call(left / 2);
                    expected = left % 2 ? expected + 7 : 5 * expected + 1;
                };
                // The depth depends on the number: item 0 ends in the first #0 and its empty #1,
                // while item 32 goes through thirteen nested calls, and item 63 through seven.
                call(item);
                EXPECT_EQ(client.Buffer(0).Dword(item), expected) << item;
            }
        });
}

// The dispatch says where variables begin behind the memory whose size the kernel knows.
TEST(OpenCL, GroupsShareVariablesOfAnySize)
{
    // The known memory takes 20 bytes. Each of the two variables then needs 4 * 64 = 256 bytes,
    // one dword for each item.
    constexpr uint32_t kItems = 64, kKnownBytes = 20;
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareRawSharedMemory(0, kKnownBytes, 4);
            client.kernel->DeclareVariableSharedMemory(1, 4);
            client.kernel->DeclareVariableSharedMemory(2, 4);
            client.kernel->DeclareTemporaryRegisters(4);
            // Both variables are written before either is read, so an overlap would show in the
            // values. The addresses are stored as well, which tells where the variables begin.
            // Only at the end does r2.x become the offset into the output.
            client.Write(R"(
                ShiftLeft r2.x = v0.x, 2
                AddressOf r0.xyzw = g1
                AddInt r0.x = r0.x, r2.x
                StoreElement g1.x = r0.xy, v0.x, 4
                AddressOf r1.xyzw = g2
                AddInt r1.x = r1.x, r2.x
                StoreElement g2.x = r1.xy, r2.x, 4
                LoadElement r3.x = r0.xy, g1, 4
                LoadElement r3.y = r1.xy, g2.xxxx, 4
                Move r3.z = r0.x
                Move r3.w = r1.x
                ShiftLeft r2.x = v0.x, 4
                StoreRaw u0.xyzw = r2.x, r3.xyzw)");
        },
        [](KernelClient& client) {
            // Room for both variables, 512 bytes, in addition to the 20 that the kernel declares.
            client.variableBytes = 8 * kItems;
            // One dword for each variable, counted from the end of the known memory: g1 begins
            // right there, and g2 after 256 bytes.
            client.driverValues = {{0, 4 * kItems}};
            if (client.family >= RenderCoreFamily::FamC) // behind the buffer's address
                client.driverValues = {{0, 0, 4 * kItems}};
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Zeros(16 * kItems);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < kItems; ++i) {
                // The variables begin at byte 20 and byte 276. Item 1 stores 1, 4, 24 and 280.
                const uint32_t first = kKnownBytes + 4 * i;
                const uint32_t expected[] = {i, 4 * i, first, first + 4 * kItems};
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_EQ(client.Buffer(0).Dword(4 * i + c), expected[c]) << i << " " << c;
            }
        });
}

// Each lane reads a texel of every row.
TEST(OpenCL, CopiesRowsOfTextures)
{
    // Bytes from one row to the next, so a row has 128 texels of four bytes.
    constexpr uint32_t kPitch = 512;
    ForEachKernel(
        [](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(32, 1, 1);
            client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
            client.kernel->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Texture2D,
                                           SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
            client.kernel->DeclareTemporaryRegisters(5);
            // The read begins in row 3 and brings six rows, from r1.x for row 3 to r2.y for row 8.
            // Two writes put the last five of them into the rows 10 to 12 and 13 to 14. Row 3 is
            // read but not written, so the registers of the write don't begin where those of the
            // read do.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 2
                Move r0.y = 3
                ReadSurfaceRowWide r1.xyzw, r2.xy = r0.xy, u0
                AddInt r0.y = r0.y, 7
                WriteSurfaceRow u0.xyz = r0.xy, r1.yzw
                AddInt r0.y = r0.y, 3
                WriteSurfaceRow u0.xy = r0.xy, r2.xy)");
        },
        [](KernelClient& client) {
            client.groupSize = {32, 1, 1};
            // 20 rows whose texels hold their own index, so a misplaced texel names the place it
            // came from.
            std::vector<uint32_t> values(20 * kPitch / 4);
            for (uint32_t i = 0; i < values.size(); ++i)
                values[i] = i;
            client.Buffer(0) = Surface::Buffer(values);
            client.Buffer(0).pitch = kPitch;
            client.Run({2, 1, 1});
            // Rows 4 to 8 arrive in rows 10 to 14, in the 64 columns of the two groups. Texel 5 of
            // row 10 had 1285 and gets 4 * 128 + 5 = 517. The 64 columns to the right keep theirs.
            for (uint32_t row = 0; row < 5; ++row)
                for (uint32_t x = 0; x < 64; ++x)
                    values[(10 + row) * kPitch / 4 + x] = (4 + row) * kPitch / 4 + x;
            EXPECT_EQ(client.Buffer(0).Dwords(), values);
        });
}

// Four rows of eight texels fill 32 lanes of the values.
TEST(OpenCL, CopiesBlocksOfTextures)
{
    // Rows of 16 texels with four bytes each.
    constexpr uint32_t kPitch = 64;
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t width : {8, 16}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(family) << ", width " << width);
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(width);
            client.kernel->DeclareThreadGroupSize(width, 1, 1);
            client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
            client.kernel->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Texture2D,
                                           SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareTemporaryRegisters(5);
            client.kernel->DeclareIndexedTemporaryArray(5, 3);
            // The block begins at byte 8 of row 2 and goes to byte 0 of row 10. The index is the
            // parity of the lane, so neighbouring lanes hold their parts in different elements of
            // x5, and the block has to be gathered from them and spread over them.
            client.Write(R"(
                Move r0.xyzw = (8, 2, 0, 10)
                And r2.x = v0.x, 1
                ReadBlock4 x5[r2.x].xyzw = r0.xy, u0, 8, 4
                Move r1.xyzw = x5[r2.x]
                Move x5[r2.x+1].xyzw = r1.xyzw
                WriteBlock4 u0.xyzw = r0.zw, 8, 4, x5[r2.x+1]
                ShiftLeft r0.x = v0.x, 2
                StoreRaw u1.x = r0.x, r1.x)");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {width, 1, 1};
            client.mayCopyUndefined = true; // sixteen lanes fill only two components
            std::vector<uint32_t> values(16 * kPitch / 4);
            for (uint32_t i = 0; i < values.size(); ++i)
                values[i] = i;
            client.Buffer(0) = Surface::Buffer(values);
            client.Buffer(0).pitch = kPitch;
            client.Buffer(1) = Surface::Zeros(4 * width);
            client.Run({1, 1, 1});
            // Texels of the block lie in the lanes row by row. The source in rows 2 to 5 and the
            // target in rows 10 to 13 don't overlap, so the index of the source is still the value
            // to expect.
            for (uint32_t i = 0; i < 32; ++i) {
                // The first 2 is the row, the second the eight bytes at the left as texels. Texel
                // 9 of the block comes from row 3, column 3, which is 51, and goes to row 11,
                // column 1.
                const uint32_t from = (2 + i / 8) * kPitch / 4 + 2 + i % 8;
                values[(10 + i / 8) * kPitch / 4 + i % 8] = from;
                // Only r1.x was stored to u1, and it holds as many texels as there are lanes. The
                // rest of the block is in the other components.
                if (i < width) {
                    EXPECT_EQ(client.Buffer(1).Dword(i), from);
                }
            }
            EXPECT_EQ(client.Buffer(0).Dwords(), values);
        }
}

// A buffer as a picture of small elements, and what kernels make of them: three times as much, in another
// place.
struct SmallTexels
{
    // In bytes, whatever the size of an element, so x has to be scaled by bytes and y doesn't.
    static constexpr uint32_t kPitch = 256;

    const uint32_t bytes; // of an element
    std::vector<uint8_t> contents = std::vector<uint8_t>(32 * kPitch);

    explicit SmallTexels(uint32_t bytes) : bytes(bytes)
    {
        // Without the term for the row all rows would be equal, since 256 * 89 leaves nothing in a
        // byte. With it a mistake in the row shows as well as one in the column.
        for (uint32_t i = 0; i < contents.size(); ++i)
            contents[i] = static_cast<uint8_t>(i * 89 + i / kPitch * 7 + 13);
    }
    // The bits above a small element are zero, as value is cleared before the copy fills its
    // lowest bytes.
    uint32_t At(uint32_t x, uint32_t y) const
    {
        uint32_t value = 0;
        std::memcpy(&value, &contents[y * kPitch + x * bytes], bytes);
        return value;
    }
    // Writes into the same contents that it reads. Callers keep sources and targets apart, or a
    // later call would triple a result again.
    void Triple(uint32_t fromX, uint32_t fromY, uint32_t toX, uint32_t toY)
    {
        const uint32_t value = 3 * At(fromX, fromY);
        // Copies only the element's own bytes, so the product is cut as the kernel's store cuts
        // it. For single bytes, 200 becomes 600 and leaves 88.
        std::memcpy(&contents[toY * kPitch + toX * bytes], &value, bytes);
    }
    // Leaves out the size of the group, which callers declare themselves because it differs
    // between the tests.
    void Declare(KernelClient& client) const
    {
        client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
        client.kernel->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Texture2D,
                                       SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
        client.kernel->DeclareUAVRaw(1, false);
        client.kernel->DeclareTemporaryRegisters(8);
    }
    // Takes a copy of the contents. The caller can go on to change its own into what it expects,
    // and compare after the run.
    void Bind(KernelClient& client) const
    {
        client.Buffer(0).bytes = contents;
        client.Buffer(0).pitch = kPitch;
        // A dword for each of up to 64 items that store to u1.
        client.Buffer(1) = Surface::Zeros(4 * 64);
    }
};

TEST(OpenCL, ChangesRowsOfWords)
{
    ForEachKernel(
        [](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(32, 1, 1);
            SmallTexels(2).Declare(client);
            // The read brings rows 3 to 7, and r1.z, row 5, goes to u1 before it is tripled. The
            // tripled rows are written as one group of five from row 13 on. Then r1.y alone, which
            // is row 4, goes to row 23.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 1
                Move r0.y = 3
                ReadSurfaceRowWide16 r1.xyzw, r2.x = r0.xy, u0
                ShiftLeft r3.x = v0.x, 2
                StoreRaw u1.x = r3.x, r1.z
                AddInt r0.y = r0.y, 10
                MultiplyAddUInt r1.xyzw = r1.xyzw, 3, 0
                MultiplyAddUInt r2.x = r2.x, 3, 0
                WriteSurfaceRowWide16 u0.x = r0.xy, r1.xyzw, r2.xyzw
                AddInt r0.y = r0.y, 10
                WriteSurfaceRow16 u0.x = r0.xy, r1.y)");
        },
        [](KernelClient& client) {
            client.groupSize = {32, 1, 1};
            SmallTexels texels(2);
            texels.Bind(client);
            client.Run({2, 1, 1});
            for (uint32_t x = 0; x < 64; ++x) {
                // A word has to arrive with nothing above its 16 bits, as At gives it.
                EXPECT_EQ(client.Buffer(1).Dword(x), texels.At(x, 5)) << x;
                // The targets, rows 13 to 17 and 23, lie below all rows that were read, so the
                // order of these calls doesn't matter.
                for (uint32_t row = 0; row < 5; ++row)
                    texels.Triple(x, 3 + row, x, 13 + row);
                texels.Triple(x, 4, x, 23);
            }
            EXPECT_EQ(client.Buffer(0).bytes, texels.contents);
        });
}

TEST(OpenCL, ChangesBlocksOfSmallTexels)
{
    struct Case
    {
        // The values are those of one lane. The lanes hold at least the whole block: 16 lanes with
        // 4 values cover 8 by 8 words exactly, while 16 lanes with 16 values have more room than
        // the 64 dwords of the last case need.
        uint32_t bytes, width, values, columns, rows;
    };
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const Case& c : {Case{1, 8, 4, 8, 4},
                              {1, 16, 4, 16, 4},
                              {1, 16, 8, 32, 4},
                              {2, 8, 4, 8, 4},
                              {2, 16, 4, 8, 8},
                              {2, 16, 8, 16, 8},
                              {2, 8, 16, 16, 8},
                              {2, 16, 16, 16, 8},
                              {4, 8, 8, 8, 8},
                              {4, 8, 16, 8, 8},
                              {4, 16, 8, 8, 8},
                              {4, 16, 16, 8, 8}}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(family) << ", " << c.values << " values of "
                                            << c.bytes << " bytes, width " << c.width);
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(c.width);
            client.kernel->DeclareThreadGroupSize(c.width, 1, 1);
            SmallTexels texels(c.bytes);
            texels.Declare(client);
            std::string results, data, sums;
            // Values come in registers of four components, from r1 on, because r0 holds the two
            // positions. Sixteen values fill r1 to r4.
            for (uint32_t i = 1; i <= c.values / 4; ++i) {
                const std::string reg = "r" + std::to_string(i) + ".xyzw";
                // The results open their list, while the data follow other operands. So the first
                // result has no comma in front of it and each of the data has one.
                results += (i > 1 ? ", " : "") + reg;
                data += ", " + reg;
                sums += "MultiplyAddUInt " + reg + " = " + reg + ", 3, 0\n";
            }
            const std::string elements = "Elements" + std::to_string(8 * c.bytes) + "Bit";
            // Only elements smaller than a dword are named in the opcode. Eight words a lane give
            // Block8Elements16Bit, and eight dwords just Block8.
            const std::string block =
                "Block" + std::to_string(c.values) + (c.bytes < 4 ? elements : "") + " ";
            const std::string size = ", " + std::to_string(c.columns) + ", " + std::to_string(c.rows);
            // Both positions are in bytes across and in rows down: byte 8 of row 2 for the read,
            // byte 16 of row 12 for the write.
            client.Write("Move r0.xyzw = (8, 2, 16, 12)\nRead" + block + results + " = r0.xy, u0" + size +
                         "\n" + sums + "Write" + block + "u0.xyzw = r0.zw" + size + data);
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {c.width, 1, 1};
            texels.Bind(client);
            client.Run({1, 1, 1});
            // Bytes become elements here: for words, the block moves from column 4 to column 8. It
            // is at most eight rows high, so the source ends above row 12 and Triple meets no
            // result of its own.
            for (uint32_t i = 0; i < c.columns * c.rows; ++i)
                texels.Triple(8 / c.bytes + i % c.columns, 2 + i / c.columns, 16 / c.bytes + i % c.columns,
                              12 + i / c.columns);
            EXPECT_EQ(client.Buffer(0).bytes, texels.contents);
        }
}

// Some operations serve lanes that only threads of certain widths have.
TEST(OpenCL, FindsAWidthForWholeThreads)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const char* text : {
                 "ReadBlock4 r1.xyzw = r0.xy, t0, 8, 4",
                 "ReadBlock4Elements16Bit r1.xyzw = r0.xy, t0, 8, 4",
                 "WriteBlock4Elements8Bit u0.xyzw = r0.xy, 8, 4, r0.xyzw",
                 "AddressOf r1.xyzw = u1\nReadBufferRun16 r1.xy = r1.xy, u1",
                 "AddressOf r1.xyzw = u1\nWriteBufferRun16 u1.xy = r1.xy, r0.xy",
                 "BestOfFourRequestsToShared r1.x = r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, t0, t1, s0",
             }) {
            // No width is required of this kernel, unlike in the tests above, so the choice is the
            // compiler's.
            KernelClient client(family);
            SmallTexels(4).Declare(client);
            client.kernel->DeclareThreadGroupSize(64, 1, 1);
            client.kernel->DeclareRawSharedMemory(0, 512, 4);
            client.kernel->DeclareSampler(0, {});
            for (uint32_t texture : {0, 1})
                client.kernel->DeclareResource(texture, SHADER_RESOURCE_TYPE::Texture2D,
                                               SHADER_RESOURCE_RETURN_TYPE::Float);
            // Some of these operations write no r1.x, and the store behind them reads it, so it
            // gets a value first.
            client.Write("Move r0.xyzw = v0.xxxx\nMove r1.x = 0\n" + std::string(text) +
                         "\nStoreRaw u1.x = r0.x, r1.x");
            EXPECT_EQ(client.Compile(), ErrorCode::Success) << static_cast<int>(family) << text;
            EXPECT_EQ(client.width, 16u) << static_cast<int>(family) << text;
        }
}

// Each lane appends its number, a pair, a text and a pointer up to three times, until the buffer is full.
TEST(OpenCL, KernelsPrint)
{
    // The parts of a record in bytes: the format takes 4, the number 8, the pair 12, the text 8
    // and the pointer 12. All but the format have a dword with their type in front. That makes 44
    // bytes, or 11 dwords.
    constexpr uint32_t kItems = 64, kFormat = 77, kText = 33, kRecord = 4 + 8 + 12 + 8 + 12, kRecords = 50;
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareTemporaryRegisters(3);
            client.kernel->DeclarePointer(0);
            // The pointer holds the pair the other way round. That tells the two apart in a
            // record.
            client.Write("MultiplyAddUInt r0.xy = v0.xxxx, 3, (7, 9, 0, 0)\nMove pointer0 = r0.yxxx");
            CShaderInstruction print;
            // Two destinations and five sources: the state of the print and its buffer, then the
            // format and the four things to print.
            ASSERT_EQ(print.InitVariable(2, 5), ErrorCode::Success);
            print.GetHeader() = ILOpcode::Printf;
            // Tells each lane whether its record found room, and goes to u1 at the end.
            print.GetDestinationRegister(0) = {ILRegister::Temporary, 1, SShaderWriteMask::X};
            print.GetDestinationRegister(1) = {ILRegister::UAV, 0};
            print.GetSourceRegister(0) = {ILRegister::Immediate, 1};
            const uint32_t format = kFormat, name = kText;
            print.SetSourceImmediateValue(0, 0, &format);
            print.GetSourceRegister(1) = {ILRegister::Input, 0, SShaderSwizzle::XXXX};
            print.GetSourceRegister(2) = {ILRegister::Temporary, 0};
            print.GetSourceRegister(3) = {ILRegister::Immediate, 1};
            print.SetSourceImmediateValue(3, 0, &name);
            print.GetSourceRegister(4) = {ILRegister::Pointer, 0};
            // Types by the number of the source. The types 1, 6 and 5 of the middle three come
            // back in the record. The pointer goes in as 7 and comes back as 6, like the pair.
            for (const auto& [source, type] : {std::pair{0u, 3u}, {1u, 1u}, {2u, 6u}, {3u, 5u}, {4u, 7u}})
                print.SetPrintfDataType(source, type);
            // A lane prints as often as its number modulo 4 says, and the check in front of the
            // print keeps lanes with 0 from printing at all. Their r1.x stays 0.
            client.Write("Move r1.x = 0\nAnd r2.x = v0.x, 3\nLoop\nBreakConditional.Zero r2.x");
            // Has to come between the two calls of Write, which open and close the loop around it.
            EXPECT_EQ(client.kernel->AddInstruction(print, 0, 0), ErrorCode::Success);
            client.Write(
                "AddInt r2.x = r2.x, -1\nEndLoop\nShiftLeft r0.x = v0.x, 2\nStoreRaw u1.x = r0.x, r1.x");
        },
        [](KernelClient& client) {
            ASSERT_TRUE(client.kernel->HasPrintConstant());
            // Room for the counter, for 50 records and for 8 bytes that can't hold another. The
            // lanes want 16 * (0 + 1 + 2 + 3) = 96 records, so the buffer does fill up.
            constexpr uint32_t kBytes = 4 + kRecords * kRecord + 8;
            // The kernel learns the size of the buffer from this constant. It is an integer in the
            // bits of a float.
            client.constants[client.kernel->GetPrintConstant()] = {std::bit_cast<float>(kBytes)};
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Zeros(kBytes);
            client.Buffer(0).bytes[0] = 4; // where the first record goes
            client.Buffer(1) = Surface::Zeros(4 * kItems);
            client.Run({1, 1, 1});
            // Which lanes find room is left open, so the records are counted by lane and compared
            // with what each lane was told.
            uint32_t records[kItems] = {};
            for (uint32_t i = 0; i < kRecords; ++i) {
                // Counts from the beginning of record i, behind the dword with the counter.
                const auto dword = [&](uint32_t number) {
                    return client.Buffer(0).Dword(1 + i * kRecord / 4 + number);
                };
                const uint32_t lane = dword(2);
                // The number comes out of the buffer and becomes an index on the next line, so a
                // wrong one has to stop the test here.
                ASSERT_LT(lane, std::size(records));
                ++records[lane];
                const uint32_t expected[] = {
                    kFormat, 1, lane, 6, 3 * lane + 7, 3 * lane + 9, 5, kText, 6, 3 * lane + 9, 3 * lane + 7};
                for (uint32_t number = 0; number < std::size(expected); ++number)
                    EXPECT_EQ(dword(number), expected[number]) << i;
            }
            // The place where the next record would begin has a mark in its first dword, so a
            // reader knows where to stop.
            EXPECT_EQ(client.Buffer(0).Dword(1 + kRecords * kRecord / 4), ~0u);
            // The counter also moves on for records that were refused. It ends at 4 + 96 * 44 =
            // 4228, beyond the end of the buffer.
            EXPECT_EQ(client.Buffer(0).Dword(0), 4 + kItems / 4 * (1 + 2 + 3) * kRecord);
            // The counter only grows, so after one refusal a lane meets no more room. What its
            // last print returned therefore tells whether all of its records are there.
            for (uint32_t i = 0; i < kItems; ++i)
                EXPECT_EQ(client.Buffer(1).Dword(i), records[i] == i % 4 ? 0 : ~0u);
        });
}

TEST(OpenCL, PacksSmallIntegers)
{
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(64);
            client.kernel->DeclareTemporaryRegisters(5);
            // The parts are put together in another order than they were taken apart, so the
            // result differs from the input. The sum needs a byte and a word as whole dwords,
            // without their neighbours' bits.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 4
                LoadRaw r1.x = r0.x, u0
                UnpackBytes r2.x, r2.y, r2.z, r2.w = r1.x
                UnpackWords r3.x, r3.y = r1.x
                PackBytes r4.x = r2.w, r2.z, r2.y, v0.x
                PackWords r4.y = r3.y, r3.x
                AddInt r4.z = r2.y, r3.y
                StoreRaw u0.xyz = r0.x, r4.xyz)");
        },
        [](KernelClient& client) {
            client.groupSize = {64, 1, 1};
            std::vector<uint32_t> values(4 * 64);
            // Item 0 has 0x12345678. It gets 0x00563412 from the bytes, 0x56781234 from the words
            // and 0x56 + 0x1234 = 0x128A as the sum.
            for (uint32_t i = 0; i < values.size(); i += 4)
                values[i] = 0x12345678 * (i + 1);
            client.Buffer(0) = Surface::Buffer(values);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < 64; ++i) {
                const uint32_t value = values[4 * i];
                const auto byte = [&](uint32_t number) { return value >> 8 * number & 0xFF; };
                // The topmost byte is the number of the item, which is below 64 and loses nothing
                // there.
                EXPECT_EQ(client.Buffer(0).Dword(4 * i), byte(3) | byte(2) << 8 | byte(1) << 16 | i << 24);
                EXPECT_EQ(client.Buffer(0).Dword(4 * i + 1), value >> 16 | value << 16);
                EXPECT_EQ(client.Buffer(0).Dword(4 * i + 2), byte(1) + (value >> 16));
            }
        });
}

// Elements are chosen before any of the results is there.
TEST(OpenCL, ResultsReplaceWhatChoseElementsForOthers)
{
    constexpr uint32_t kItems = 32;
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(6);
            client.kernel->DeclareIndexedTemporaryArray(6, 3);
            // The first result replaces r2.x, which also chooses the elements for the second and
            // the fourth. They have to use the parity that r2.x held before. The array is cleared
            // because elements that got nothing are stored too.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 4
                MultiplyAddUInt r1.x = v0.x, 66051, 16909060
                Move x6[0] = 0
                Move x6[1] = 0
                Move x6[2] = 0
                And r2.x = v0.x, 1
                UnpackBytes r2.x, x6[r2.x].y, r2.z, x6[r2.x+1].x = r1.x
                Move r3.xy = x6[0]
                Move r3.zw = x6[1].xxxy
                StoreRaw u0 = r0.x, r3)");
        },
        [](KernelClient& client) {
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Zeros(16 * kItems);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < kItems; ++i) {
                // 66051 is 0x010203 and 16909060 is 0x01020304. Item 1 therefore has 0x01030507,
                // with 5 as its second byte and 1 as its last.
                const uint32_t value = i * 66051 + 16909060, second = value >> 8 & 0xFF, last = value >> 24;
                const bool isOdd = i % 2;
                // Even items fill x6[0].y and x6[1].x. Odd ones fill x6[1].y, and their last byte
                // goes to x6[2], which is not stored. Item 0 gives 0, 3, 1, 0 and item 1 gives 0,
                // 0, 0, 5.
                const uint32_t expected[] = {0, isOdd ? 0 : second, isOdd ? 0 : last, isOdd ? second : 0};
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_EQ(client.Buffer(0).Dword(4 * i + c), expected[c]) << i << " " << c;
            }
        });
}

// Of the precision that the program declares for their destination. The oldest generations keep all bits.
TEST(OpenCL, MovesRoundInModesOfTheirOwn)
{
    constexpr uint32_t kItems = 16;
    // One reader computes with the rounded value and one only copies it. Neither may go back to
    // the value before rounding. A half near 4096 can't hold the quarter, so the sum has to be in
    // full precision.
    constexpr std::pair<const char*, float> kReaders[] = {{"AddFloat r3 = r2, 0.25", 0.25f},
                                                          {"Move r3 = r2", 0.0f}};
    // Four variants: the upper bit chooses the reader, and the lower one whether the source is an
    // integer.
    for (uint32_t variant = 0; variant < 2 * std::size(kReaders); ++variant) {
        const auto& [reader, added] = kReaders[variant / 2];
        const bool isInteger = variant % 2;
        ForEachKernel(
            [reader = reader, isInteger](KernelClient& client) {
                client.DeclareItems(kItems);
                client.kernel->DeclareTemporaryRegisters(5);
                // Halves from 4096 to 8192 are 4 apart. So 4099 and 4097 lie between 4096 and
                // 4100, nearer to one or to the other, and there are no ties. Adding 4 * item
                // moves a number and its neighbours alike.
                client.Write(R"(
                UIntToFloat r1 = v0.x
                MultiplyAddFloat r1 = r1, (4.0, -4.0, 4.0, -4.0), (4099.0, -4099.0, 4097.0, -4097.0)
                FloatToInt r4 = r1
                ShiftLeft r0.x = v0.x, 6)");
                // RoundMode0 takes the float in both variants. The others read r4, which holds the
                // same whole numbers as integers.
                for (const std::string mode : {"TowardZero", "RoundMode0", "RoundMode1", "RoundMode2"})
                    client.Write((isInteger && mode != "RoundMode0"
                                      ? "IntToFloat" + mode + " half r2 = r4\n"
                                      : "MoveFloat" + mode + " half r2 = r1\n") +
                                 reader + "\nStoreRaw u0 = r0.x, r3\nAddInt r0.x = r0.x, 16");
            },
            [added = added](KernelClient& client) {
                client.groupSize = {kItems, 1, 1};
                client.Buffer(0) = Surface::Zeros(64 * kItems);
                client.Run({1, 1, 1});
                // From FamC on the destination really has the precision of a half. Before that,
                // the numbers come through unrounded.
                const bool hasHalves = client.family >= RenderCoreFamily::FamC;
                // The rows follow the order of the modes in the kernel: toward zero, to the
                // nearest, up and down. The columns are 4099 and 4097, each with both signs, which
                // tells up and down from toward zero.
                constexpr float kRounded[4][4] = {{4096, -4096, 4096, -4096},
                                                  {4100, -4100, 4096, -4096},
                                                  {4100, -4096, 4100, -4096},
                                                  {4096, -4100, 4096, -4100}};
                constexpr float kWhole[4] = {4099, -4099, 4097, -4097};
                for (uint32_t i = 0; i < kItems; ++i)
                    for (uint32_t mode = 0; mode < 4; ++mode)
                        for (uint32_t c = 0; c < 4; ++c) {
                            // What the kernel added for the item, with the sign of its component.
                            // Item 3 has 4111 and -4111 in the first two, which lie between 4108
                            // and 4112.
                            const float further = (c % 2 ? -4.0f : 4.0f) * static_cast<float>(i);
                            const float found =
                                std::bit_cast<float>(client.Buffer(0).Dword(16 * i + 4 * mode + c));
                            // Compares exactly. All of these sums are small enough for a float to
                            // hold without rounding.
                            EXPECT_EQ(found, (hasHalves ? kRounded[mode][c] : kWhole[c]) + further + added)
                                << "item " << i << ", mode " << mode << ", component " << c;
                        }
            });
    }
}

TEST(OpenCL, MovesRoundConstantsInModesOfTheirOwn)
{
    constexpr std::pair<const char*, std::array<float, 4>> kModes[] = {
        {"TowardZero", {4096, -4096, 4096, -4096}},
        {"RoundMode0", {4100, -4100, 4096, -4096}},
        {"RoundMode1", {4100, -4096, 4100, -4096}},
        {"RoundMode2", {4096, -4100, 4096, -4100}},
    };
    ForEachKernel(
        [&](KernelClient& client) {
            client.DeclareItems(8);
            client.kernel->DeclareTemporaryRegisters(4);
            // All lanes store the same values at the same place, so one set of results is enough.
            client.Write("Move r0.x = 0");
            // The source is a literal here, so the compiler may do the rounding itself. It has to
            // arrive at what the other test expects of the hardware for item 0.
            for (const auto& [mode, expected] : kModes)
                client.Write("MoveFloat" + std::string(mode) +
                             " half r2 = (4099.0, -4099.0, 4097.0, -4097.0)\nMove r3 = r2\n"
                             "StoreRaw u0 = r0.x, r3\nAddInt r0.x = r0.x, 16");
        },
        [&](KernelClient& client) {
            client.groupSize = {8, 1, 1};
            client.Buffer(0) = Surface::Zeros(16 * std::size(kModes));
            client.Run({1, 1, 1});
            // Earlier families run the kernel too, but their results are not compared.
            for (uint32_t i = 0; client.family >= RenderCoreFamily::FamC && i < 4 * std::size(kModes); ++i)
                EXPECT_EQ(std::bit_cast<float>(client.Buffer(0).Dword(i)), kModes[i / 4].second[i % 4])
                    << kModes[i / 4].first << " " << i % 4;
        });
}

// Later generations keep floats that are nearly zero, whether the compiler or the kernel computes with them.
TEST(OpenCL, KeepsTinyFloatsWhereDeclared)
{
    // The bits of 2 to the power of -127, a denormal. The smallest normal float is twice as large.
    constexpr uint32_t kTiny = 0x400000;
    // Results are given as bits. Doubled, the number becomes normal with 0x800000; one and a half
    // times as much is 0x600000 and stays denormal. A kernel that flushed would store zeros for
    // the first four.
    constexpr std::pair<const char*, uint32_t> kOperations[] = {
        {"AddFloat r1.x = r0.x, r0.x", 2 * kTiny},
        {"MultiplyFloat r1.x = r0.x, 1.0", kTiny},
        {"MultiplyAddFloat r1.x = r0.x, 0.5, r0.x", kTiny / 2 * 3},
        {"MaximumFloat r1.x = r0.x, 0.0", kTiny},
        // Signs of zeros, too:
        {"MultiplyFloat r1.x = -r0.x, 0.0\nMaximumFloat r1.x = r1.x, r1.x", 0x80000000},
        {"CompareFloat.Greater r1.x = r0.x, 0.0", ~0u}};
    ForEachKernel(
        [&](KernelClient& client) {
            client.kernel->DeclareFloatDenormMode(OXA_FLOAT_PRECISION::Single, OXA_FLOAT_DENORM_MODE::Keep);
            client.kernel->DeclareThreadGroupSize(8, 1, 1);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareTemporaryRegisters(4);
            std::string text = "Move r2.x = 0\nLoadRaw r3.x = 0, u0\n";
            // Each operation runs twice: with a number from the buffer, which the compiler can't
            // know, and with a literal, for which it may compute the result itself.
            for (const auto& [operation, result] : kOperations)
                for (const std::string& tiny : {std::string("r3.x"), std::to_string(kTiny)})
                    text += "Move r0.x = " + tiny + "\n" + operation +
                            "\nStoreRaw u0.x = r2.x, r1.x\nAddInt r2.x = r2.x, 4\n";
            client.Write(text);
        },
        [&](KernelClient& client) {
            // Families before FamC only have to compile this.
            if (client.family < RenderCoreFamily::FamC)
                return;
            client.groupSize = {8, 1, 1};
            client.Buffer(0) = Surface::Zeros(8 * std::size(kOperations));
            // Makes the first dword 0x00400000, which is kTiny. The results overwrite it in the
            // same buffer, so the kernel loads it before its first store.
            client.Buffer(0).bytes[2] = kTiny >> 16;
            client.Run({1, 1, 1});
            // Two results in a row belong to one operation, the one from memory first.
            for (uint32_t i = 0; i < 2 * std::size(kOperations); ++i)
                EXPECT_EQ(client.Buffer(0).Dword(i), kOperations[i / 2].second) << kOperations[i / 2].first;
        });
}

// Whichever way tiny floats go, the compiler computes with them as the kernel does.
TEST(OpenCL, ComputesWithTinyConstantsAsWithOtherFloats)
{
    // Zero, two denormals, a negative denormal and 1.0. Pairs of them give sums that cancel,
    // quotients of zeros and comparisons that turn out differently once denormals count as zero.
    constexpr uint32_t kTiny = 0x400000, kSign = 0x80000000, kNan = 0x7FFFFFFF,
                       kNumbers[] = {0, kTiny, kTiny / 2, kSign | kTiny, 0x3F800000};
    constexpr const char* kOperations[] = {"AddFloat",
                                           "MultiplyFloat",
                                           "DivideFloat",
                                           "MaximumFloat",
                                           "MinimumFloat",
                                           "CompareFloat.Greater",
                                           "CompareFloat.LessEqual",
                                           "CompareFloat.Equal"};
    for (const auto mode : {OXA_FLOAT_DENORM_MODE::Flush, OXA_FLOAT_DENORM_MODE::Keep})
        ForEachKernel(
            [&](KernelClient& client) {
                client.kernel->DeclareFloatDenormMode(OXA_FLOAT_PRECISION::Single, mode);
                client.kernel->DeclareThreadGroupSize(8, 1, 1);
                client.kernel->DeclareUAVRaw(0, false);
                client.kernel->DeclareUAVRaw(1, false);
                client.kernel->DeclareTemporaryRegisters(6);
                std::string text = "Move r2.x = 0\n";
                // Computes each pair three times: with both numbers from the buffer, with a as a
                // constant, and with both as constants. The register of a constant is overwritten
                // just before its use, and the results lie side by side in one store.
                for (const char* operation : kOperations)
                    for (uint32_t a = 0; a < std::size(kNumbers); ++a)
                        for (uint32_t b = 0; b < std::size(kNumbers); ++b) {
                            const auto load = [](uint32_t i) {
                                return "LoadRaw r" + std::to_string(i) + ".x = ";
                            };
                            text +=
                                load(3) + std::to_string(4 * a) + ", u0\n" + load(4) + std::to_string(4 * b) +
                                ", u0\n" + operation +
                                " r0.x = r3.x, r4.x\nMoveInt r3.x = " + std::to_string(kNumbers[a]) + "\n" +
                                operation + " r0.y = r3.x, r4.x\n" +
                                "MoveInt r4.x = " + std::to_string(kNumbers[b]) + "\n" + operation +
                                " r0.z = r3.x, r4.x\nStoreRaw u1.xyz = r2.x, r0\nAddInt r2.x = r2.x, 12\n";
                        }
                client.Write(text);
            },
            [&](KernelClient& client) {
                if (client.family < RenderCoreFamily::FamC)
                    return;
                client.groupSize = {8, 1, 1};
                client.Buffer(0) = Surface::Buffer({std::begin(kNumbers), std::end(kNumbers)});
                const uint32_t count = std::size(kNumbers);
                // 25 pairs for each of eight operations, with three dwords for each result.
                client.Buffer(1) = Surface::Zeros(12 * count * count * std::size(kOperations));
                client.Run({1, 1, 1});
                // Where they may be lost, some are all the same. Any NaN will do.
                const auto number = [&](uint32_t dword) {
                    const float value = std::bit_cast<float>(client.Buffer(1).Dword(dword));
                    const bool isLost = mode != OXA_FLOAT_DENORM_MODE::Keep && std::abs(value) < 0x1p-126f;
                    return std::isnan(value)
                               ? kNan
                               : std::bit_cast<uint32_t>(isLost ? std::copysign(0.0f, value) : value);
                };
                // The first of the three, computed by the hardware, is the measure for the other
                // two. No results are written down here, so the test holds whatever the hardware
                // does with denormals.
                for (uint32_t i = 0; i < count * count * std::size(kOperations); ++i)
                    for (uint32_t c = 1; c < 3; ++c)
                        EXPECT_EQ(number(3 * i + c), number(3 * i))
                            << kOperations[i / count / count] << " " << std::hex
                            << kNumbers[i / count % count] << ", " << kNumbers[i % count] << ", mode "
                            << static_cast<uint32_t>(mode) << ", constants " << c;
            });
}

// Lanes that wait elsewhere count for nothing, nor do those that the last thread lacks.
TEST(OpenCL, CountsLanesAtBarriers)
{
    for (const uint32_t width : {8, 16, 32})
        for (const uint32_t items : {64, 44}) {
            SCOPED_TRACE(testing::Message() << items << " items, " << width << " lanes");
            KernelClient client(RenderCoreFamily::FamD);
            client.kernel->SetRequiredSimdWidth(width);
            client.DeclareItems(items);
            client.kernel->DeclareTemporaryRegisters(3);
            // The condition is zero for each fourth item and not zero for the rest. The two forms
            // of the barrier are expected to count one kind each.
            client.Write(R"(
                And r0.x = v0.x, 3
                SynchroniseWithResult r1.x = r0.x
                SynchroniseWithResult.group.uavs.allUavs r1.y = r0.x
                ShiftLeft r0.x = v0.x, 3
                StoreRaw u0.xy = r0.x, r1.xy)");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {items, 1, 1};
            client.Buffer(0) = Surface::Zeros(8 * items);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < items; ++i) {
                // Each item gets the count of the whole group, not of its own thread. With 44
                // items these are 11 and 33.
                EXPECT_EQ(client.Buffer(0).Dword(2 * i), items / 4);
                EXPECT_EQ(client.Buffer(0).Dword(2 * i + 1), items / 4 * 3);
            }
        }
}

TEST(OpenCL, ComputesWithWideIntegers)
{
    constexpr uint32_t kItems = 64;
    for (const RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t width : {8, 16, 32}) {
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(width);
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(8);
            // The first constant is -16 in 64 bits and the second 0x8000000000000003, with the
            // lower halves first. Adding the item to -16 carries into the upper half from item 16
            // on.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 6
                Move r1.xyzw = (4294967280, 4294967295, 3, 2147483648)
                UIntToInt64 r2.xy = v0.x
                AddInt64 r3.xyzw = r1.xyzw, r2.xyxy
                SubtractUInt64 r4.xy = r2.xy, r1.zw
                ExclusiveOr64 r4.zw = r1.xyxy, r2.xyxy
                StoreRaw u0.xyzw = r0.x, r3.xyzw
                AddInt r0.x = r0.x, 16
                StoreRaw u0.xyzw = r0.x, r4.xyzw
                MaximumInt64 r5.xy = r3.xy, r1.zw
                ShiftLeft64 r5.zw = r1.xyxy, r2.xyxy
                AddInt r0.x = r0.x, 16
                StoreRaw u0.xyzw = r0.x, r5.xyzw
                CompareInt64.Less r6.x = r1.xy, r3.xy
                CompareUInt64.Less r6.y = r3.xy, r1.zw
                Int64ToInt r6.z = r3.xy
                Int64ToFloat r6.w = r3.xy
                AddInt r0.x = r0.x, 16
                StoreRaw u0.xyzw = r0.x, r6.xyzw)");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Zeros(64 * kItems);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < kItems; ++i) {
                // Puts a result together from two dwords. Each item has eight such pairs in its 64
                // bytes.
                const auto pair = [&](uint32_t number) {
                    const uint32_t first = 16 * i + 2 * number;
                    return client.Buffer(0).Dword(first) | uint64_t{client.Buffer(0).Dword(first + 1)} << 32;
                };
                const uint64_t a = -uint64_t{16}, b = 0x8000000000000003, sum = a + i;
                EXPECT_EQ(pair(0), sum);
                EXPECT_EQ(pair(1), b + i);
                EXPECT_EQ(pair(2), i - b);
                EXPECT_EQ(pair(3), a ^ i);
                // With signs, the second constant is close to the smallest number there is, so the
                // sum wins for all items. Compared without signs, it would lose from item 16 on.
                EXPECT_EQ(pair(4), sum);
                // The shifts go up to 63, so they need all six bits of the amount and carry bits
                // from the lower half into the upper one.
                EXPECT_EQ(pair(5), a << i);
                const auto number = static_cast<int64_t>(sum);
                // Signed, -16 is less than -16 + i for all items but the first, also where the sum
                // has become positive.
                EXPECT_EQ(client.Buffer(0).Dword(16 * i + 12), i != 0 ? ~0u : 0);
                // Unsigned, the sum is huge for the items 0 to 15 and then begins again at 0, so
                // it is less than b from item 16 on.
                EXPECT_EQ(client.Buffer(0).Dword(16 * i + 13), sum < b ? ~0u : 0);
                EXPECT_EQ(client.Buffer(0).Dword(16 * i + 14), static_cast<uint32_t>(sum));
                // The conversion respects the sign: item 0 gives -16.0 and item 20 gives 4.0.
                EXPECT_EQ(client.Buffer(0).Dword(16 * i + 15),
                          std::bit_cast<uint32_t>(static_cast<float>(number)));
            }
        }
}

// Small integers are read from memory with anything above their width.
TEST(OpenCL, ComputesWithSmallIntegers)
{
    using S8 = int8_t;
    using U8 = uint8_t;
    using S16 = int16_t;
    using U16 = uint16_t;
    struct Case
    {
        // Reads its operands from r1.x and r2.x and has to leave the result in r3.x. It may use r4
        // for what it doesn't need.
        const char* text;
        // The same in C++. Its casts cut the operands and the result to their width, and the 64
        // bits returned are cut to a dword later, so a negative result fills the upper bits with
        // ones.
        int64_t (*meaning)(uint32_t a, uint32_t b);
    };
    // Covers signed and unsigned forms, quotient and remainder, and conversions in which the order
    // matters: Int8ToUInt16 extends the sign first and then cuts, so 0x80 becomes 0xFF80.
    constexpr Case kCases[] = {
        {"AddInt8 r3.x = r1.x, r2.x", [](uint32_t a, uint32_t b) -> int64_t { return S8(a + b); }},
        {"AddUInt16 r3.x = r1.x, r2.x", [](uint32_t a, uint32_t b) -> int64_t { return U16(a + b); }},
        {"SubtractUInt8 r3.x = r1.x, r2.x", [](uint32_t a, uint32_t b) -> int64_t { return U8(a - b); }},
        {"MultiplyInt16 r3.x = r1.x, r2.x", [](uint32_t a, uint32_t b) -> int64_t { return S16(a * b); }},
        {"MultiplyAddUInt8 r3.x = r1.x, r2.x, r1.x",
         [](uint32_t a, uint32_t b) -> int64_t { return U8(a * b + a); }},
        {"DivideInt8 r3.x, r4.x = r1.x, 7", [](uint32_t a, uint32_t) -> int64_t { return S8(a) / 7; }},
        {"DivideUInt16 r4.x, r3.x = r1.x, 9", [](uint32_t a, uint32_t) -> int64_t { return U16(a) % 9; }},
        {"MaximumInt16 r3.x = r1.x, r2.x",
         [](uint32_t a, uint32_t b) -> int64_t { return std::max(S16(a), S16(b)); }},
        {"MinimumUInt8 r3.x = r1.x, r2.x",
         [](uint32_t a, uint32_t b) -> int64_t { return std::min(U8(a), U8(b)); }},
        {"CompareInt8.Less r3.x = r1.x, r2.x",
         [](uint32_t a, uint32_t b) -> int64_t { return -(S8(a) < S8(b)); }},
        {"CompareUInt16.GreaterEqual r3.x = r1.x, r2.x",
         [](uint32_t a, uint32_t b) -> int64_t { return -(U16(a) >= U16(b)); }},
        {"NegateInt8 r3.x = r1.x", [](uint32_t a, uint32_t) -> int64_t { return S8(-a); }},
        {"BitCount16 r3.x = r1.x", [](uint32_t a, uint32_t) -> int64_t { return std::popcount(U16(a)); }},
        {"Int8ToInt r3.x = r1.x", [](uint32_t a, uint32_t) -> int64_t { return S8(a); }},
        {"Int8ToUInt16 r3.x = r1.x", [](uint32_t a, uint32_t) -> int64_t { return U16(S8(a)); }},
        {"UInt16ToInt8 r3.x = r1.x", [](uint32_t a, uint32_t) -> int64_t { return S8(a); }},
        {"Int16ToFloat r3.x = r1.x\nFloatToInt r3.x = r3.x",
         [](uint32_t a, uint32_t) -> int64_t { return S16(a); }},
        {"UInt8ToDouble r4.xy = r1.x\nDoubleToInt16 r3.x = r4.xy",
         [](uint32_t a, uint32_t) -> int64_t { return U8(a); }},
    };
    constexpr uint32_t kItems = 64;
    std::vector<uint32_t> numbers;
    // Item i takes the numbers i and i + 5, hence five more than there are items. The product
    // wraps and fills the upper bits, which the operations have to ignore.
    for (uint32_t i = 0; i < kItems + 5; ++i)
        numbers.push_back(i * 0x9E3779B9);
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const Case& test : kCases) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << ": " << test.text);
            KernelClient client(family);
            client.DeclareItems(kItems);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareTemporaryRegisters(8);
            // Twenty bytes on is the second operand, five dwords behind the first.
            client.Write(std::string(R"(
                ShiftLeft r0.x = v0.x, 2
                LoadRaw r1.x = r0.x, u0
                AddInt r0.y = r0.x, 20
                LoadRaw r2.x = r0.y, u0
                )") + test.text +
                         "\nStoreRaw u1.x = r0.x, r3.x");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Buffer(numbers);
            client.Buffer(1) = Surface::Zeros(4 * kItems);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < kItems; ++i)
                EXPECT_EQ(client.Buffer(1).Dword(i),
                          static_cast<uint32_t>(test.meaning(numbers[i], numbers[i + 5])))
                    << std::hex << numbers[i] << " and " << numbers[i + 5];
        }
}

// Of wide and of small numbers the compiler leaves out the bits that don't matter.
TEST(OpenCL, KnowsWhichBitsMatter)
{
    // Each item has 12 dwords, of which the kernel reads the first four and overwrites the first
    // eight.
    constexpr uint32_t kItems = 64, kValues = 12;
    std::vector<uint32_t> values;
    for (uint32_t i = 0; i < kValues * kItems; ++i) {
        const uint32_t item = i / kValues;
        // The upper half of the first wide number is small in each item, between 0 and 2. Its
        // lower half is small in each fourth item only. So some of the numbers are 0 altogether
        // and others exceed 32 bits.
        const bool isSmall = i % 4 == 1 || (i % 4 == 0 && item % 4 == 3);
        values.push_back(isSmall ? item % 3 : (i + 1) * 0x9E3779B9);
    }
    for (const RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t width : {8, 16, 32}) {
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(width);
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(12);
            // Most results use just a part of what is computed: the lower half of a wide number,
            // or a byte of a dword. The compiler may narrow the work, but only as far as the
            // discarded bits can't influence the kept ones.
            client.Write(R"(
                MultiplyAddUInt r0.x = v0.x, 48, 0
                LoadRaw r1.xyzw = r0.x, u0
                MinimumInt64 r2.xy = r1.xy, (100, 0, 100, 0)
                UIntToInt64 r3.xy = r1.x
                MaximumInt64 r3.xy = r3.xy, (1, 0, 1, 0)
                And64 r4.xy = r1.xy, r1.zw
                ShiftRightLogical64 r4.xy = r4.xy, (32, 0, 32, 0)
                ExclusiveOr64 r4.xy = r1.xy, r4.xy
                Move r5.x = r1.y
                Move r5.y = 0
                AddInt64 r5.xy = r5.xy, r1.zw
                Move r2.y = r3.x
                Move r2.z = r4.x
                Move r2.w = r5.x
                StoreRaw u0.xyzw = r0.x, r2.xyzw
                UnpackBytes r6.x, r6.y, r6.z, r6.w = r1.x
                UIntToInt64 r7.xy = r6.y
                SubtractUInt64 r7.xy = (0, 0, 0, 0), r7.xy
                UnpackBytes r8.x, r8.y, r8.z, r8.w = r1.z
                And r9.x = v0.x, 1
                Move r10.x = -1
                If.NonZero r9.x
                    Move r8.z = r6.z
                    Move r10.x = r6.x
                EndIf
                UIntToFloat r7.z = r8.z
                CompareInt.Equal r7.w = r10.x, -1
                AddInt r0.x = r0.x, 16
                StoreRaw u0.xyzw = r0.x, r7.xyzw)");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Buffer(values);
            client.Run({1, 1, 1});
            // The numbers are read from values, which the run doesn't touch, as the kernel has
            // overwritten its own copy.
            for (uint32_t i = 0; i < kItems; ++i) {
                SCOPED_TRACE(testing::Message() << "item " << i << ", width " << width);
                const uint32_t* in = &values[kValues * i];
                const auto out = [&](uint32_t number) {
                    return client.Buffer(0).Dword(kValues * i + number);
                };
                const uint64_t a = in[0] | uint64_t{in[1]} << 32, b = in[2] | uint64_t{in[3]} << 32;
                const auto byte = [in](uint32_t value, uint32_t number) {
                    return in[value] >> 8 * number & 0xFF;
                };
                // The kernel compares with signs and std::min here without. Both agree because the
                // upper half of a is at most 2. Items like 3, where a is 0, show that the constant
                // isn't chosen regardless.
                EXPECT_EQ(out(0), std::min<uint64_t>(a, 100));
                EXPECT_EQ(out(1), std::max(in[0], 1u));
                // Only the upper halves of a and b reach this result through the And. The shift
                // brings them down to the half that is kept.
                EXPECT_EQ(out(2), static_cast<uint32_t>(a ^ (a & b) >> 32));
                // The upper half of the sum is never stored, so its carry doesn't matter.
                EXPECT_EQ(out(3), in[1] + in[2]);
                EXPECT_EQ(out(4), -byte(0, 1));
                // Here the upper half does count: 0 minus a byte borrows from it unless the byte
                // is 0.
                EXPECT_EQ(out(5), byte(0, 1) != 0 ? ~0u : 0);
                // Odd items replaced the byte of in[2] by one of in[0] in the branch. Both are
                // bytes, so the value stays below 256 on either way.
                EXPECT_EQ(out(6), std::bit_cast<uint32_t>(static_cast<float>(byte(i % 2 ? 0 : 2, 2))));
                // Even items keep -1, and odd ones have a byte, which can't equal it. If r10 were
                // narrowed to a byte because of the branch, -1 would become 255 and the comparison
                // would go wrong.
                EXPECT_EQ(out(7), i % 2 ? 0 : ~0u);
            }
        }
}

// The program has no instruction at all, only the size of its group. It still has to compile, and
// its threads have to end.
TEST(OpenCL, KernelsMayDoNothing)
{
    ForEachKernel([](KernelClient& client) { client.kernel->DeclareThreadGroupSize(64, 1, 1); },
                  [](KernelClient& client) {
                      client.groupSize = {64, 1, 1};
                      client.Run({1, 1, 1});
                  });
}

// Tables for these registers would take gigabytes.
TEST(OpenCL, RefusesSenselessRegisters)
{
    // None of these calls reports anything to the test, so the refusal has to show in Compile.
    constexpr void (*kDeclarations[])(COpenCLKernelIfc & kernel, uint32_t reg) = {
        [](COpenCLKernelIfc& kernel, uint32_t reg) { kernel.DeclareTemporaryRegister(reg); },
        [](COpenCLKernelIfc& kernel, uint32_t reg) { kernel.DeclareTemporaryRegisters(reg); },
        [](COpenCLKernelIfc& kernel, uint32_t reg) { kernel.DeclarePointer(reg); },
    };
    for (const auto declare : kDeclarations)
        for (const uint32_t reg : {0x7FFFFFFF, -1}) {
            KernelClient client(RenderCoreFamily::FamC);
            client.kernel->DeclareThreadGroupSize(8, 1, 1);
            declare(*client.kernel, reg);
            EXPECT_EQ(client.Compile(), ErrorCode::Failure);
        }
}

// Runtimes keep their kernels. What one compile asked for, or missed, doesn't show in the next.
TEST(OpenCL, CompilesTheSameKernelAgain)
{
    // Copies the code, so that it can be compared after the same client has compiled again.
    const auto codeOf = [](KernelClient& client) {
        EXPECT_EQ(client.Compile(), ErrorCode::Success);
        return std::vector<uint8_t>(client.code.begin(), client.code.end());
    };
    // Asks for a counter in the kernel called measured. The loop below gives one kernel that name
    // and one another, so repeated compiles are tested with a filter that fits and with one that
    // doesn't.
    SShaderProfilingInfo profiling = {};
    profiling.mode = ProfilingMode::Counters;
    profiling.counterCount = profiling.positions[0] = 1;
    profiling.counterKinds[0] = static_cast<uint32_t>(CounterKind::Passage);
    profiling.filters = 1;
    profiling.kernelName = "measured";
    for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC})
        for (const char* name : {"measured", "other"}) {
            // Both get the same program. One compiles once, with the final options. The other
            // first goes through a failure and through other options, and has to end with the same
            // bytes.
            KernelClient fresh(family), used(family);
            for (KernelClient* client : {&fresh, &used}) {
                client->kernel->SetProfiling(name, 1, &profiling);
                client->kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
                client->kernel->DeclareUAVRaw(0, false);
                client->kernel->DeclareTemporaryRegisters(2);
                // The product is used by the sum alone, so the two can become one operation when
                // fusing is allowed.
                client->Write(
                    "UIntToFloat r0.x = v0.x \n MultiplyFloat r1.x = r0.x, 1.1 \n"
                    "AddFloat r1.x = r1.x, 0.7 \n CompareSelectFloat.Less r1.x = r0.x, r1.x, r0.x, r1.x \n"
                    "StoreRaw u0.x = v0.x, r1.x");
            }
            used.input.ignoresNonFinite = true;
            // A failure that the caller can repair: the next lines declare the size, and the same
            // kernel then has to compile.
            EXPECT_EQ(used.Compile(), ErrorCode::Failure) << "there is no size of groups";
            fresh.kernel->DeclareThreadGroupSize(8, 1, 1);
            used.kernel->DeclareThreadGroupSize(8, 1, 1);
            used.input.fusesMultiplyAdds = true;
            const std::vector<uint8_t> fused = codeOf(used);
            // Takes back both options, so that used asks for the same as fresh.
            used.input.fusesMultiplyAdds = used.input.ignoresNonFinite = false;
            const std::vector<uint8_t> code = codeOf(used);
            EXPECT_EQ(code, codeOf(fresh)) << name;
            // Shows that the option had an effect on this program. Otherwise the equality above
            // would prove little.
            if (family == RenderCoreFamily::FamC) {
                EXPECT_NE(code, fused) << name;
            }
            // After a compile the program is closed, and further instructions are refused.
            CShaderInstruction late;
            late.SetHeader(ILOpcode::Return);
            EXPECT_EQ(used.kernel->AddInstruction(late, 0, 0), ErrorCode::Failure);
            // No thread has this width. The compiles that succeeded before must not hide the new
            // demand.
            used.kernel->SetRequiredSimdWidth(250);
            EXPECT_EQ(used.Compile(), ErrorCode::Failure);
        }
}

// A runtime may begin anew with its device, and find there the GPU that the kernel was made for, or another.
TEST(OpenCL, KernelsOutliveTheirCompiler)
{
    for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC}) {
        // A compiler for the same family and one for the family after it. Only their compilers are
        // used, not their kernels.
        KernelClient client(family), same(family),
            other(family == RenderCoreFamily::FamA ? RenderCoreFamily::FamB : RenderCoreFamily::FamD);
        client.DeclareItems(8);
        client.Write("StoreRaw u0.x = v0.x, v0.x");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        // A copy that doesn't depend on the compiler, which is deleted on the next line.
        const std::vector<uint8_t> code(client.code.begin(), client.code.end());
        DeleteShaderCompilerOpenCL(client.compiler);
        // The kernel stays as it is and gets a new compiler for the same family. Anything that it
        // still kept of the old one would fail here.
        std::swap(client.compiler, same.compiler);
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        EXPECT_TRUE(std::ranges::equal(client.code, code));
        std::swap(client.compiler, other.compiler);
        // The kernel has been prepared for its first family, so a compiler of the next one has to
        // refuse it.
        EXPECT_EQ(client.Compile(), ErrorCode::Failure);
    }
}

// Runtimes keep a kernel whose compile failed. Its program is rewritten once, and then for good.
TEST(OpenCL, KernelsCompileOnceThereIsMemoryAgain)
{
    // Starts as true so that the first round takes place.
    bool isRefused = true;
    // Each round lets the failure come later, until a compile gets by without one. The test also
    // ends at its first failed check, as later rounds would most likely only repeat it.
    for (uint64_t allowed = 0; isRefused && !testing::Test::HasFailure(); ++allowed) {
        SCOPED_TRACE(allowed);
        // A new kernel for each round, since the one before has already compiled.
        KernelClient client(RenderCoreFamily::FamC);
        client.kernel->DeclareThreadGroupSize(8, 1, 1);
        client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
        client.kernel->DeclareTemporaryRegisters(4);
        client.kernel->DeclareIndexedTemporaryArray(20, 4); // which becomes single registers
        client.kernel->DeclareUAVRaw(0, false);
        // Adds the item three times to an element whose index is constant. Rewriting the program
        // twice, or half, would change this sum or fail to compile.
        client.Write(R"(
            Move x20[1].x = 0
            Move r1.x = 3
            Loop
                BreakConditional.Zero r1.x
                AddInt r1.x = r1.x, -1
                AddInt x20[1].x = x20[1].x, v0.x
            EndLoop
            ShiftLeft r2.x = v0.x, 2
            StoreRaw u0.x = r2.x, x20[1].x)");
        {
            // Lives only in this block, so that the second compile gets all the memory it asks
            // for.
            const TestTools::FailAllocation failure(allowed);
            // A failure that the compile got over counts as well. Otherwise the rounds could end
            // before the later allocations had their turn.
            isRefused = !Ok(client.Compile()) || failure.Happened();
        }
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        client.groupSize = {8, 1, 1};
        client.Buffer(0) = Surface::Zeros(4 * 8);
        client.Run({1, 1, 1});
        // The results prove that the second compile made a whole program of what the first had
        // left: item 5 gets 15.
        for (uint32_t i = 0; i < 8; ++i)
            EXPECT_EQ(client.Buffer(0).Dword(i), 3 * i);
    }
}

TEST(OpenCL, RefusesWhatDoesNotFit)
{
    // Typed, so that the lambda below can take it in place of a shader.
    CComputeShaderIfc* none = nullptr;
    for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC}) {
        KernelClient client(family);
        client.kernel->DeclareThreadGroupSize(8, 1, 1);
        client.kernel->DeclareUAVRaw(0, false);
        client.Write("StoreRaw u0.x = 0, 1");
        // The operation of another generation, no kernel, and no compiler.
        const bool isA = family == RenderCoreFamily::FamA;
        // Calls the operation of either generation directly, with any compiler and shader, where
        // Compile of the client would choose what fits.
        const auto compile = [&](bool asFamA, CShaderCompiler* compiler, CComputeShaderIfc* shader) {
            SCompilerOutputComputeShaderOpenCL_FamA* recordA = nullptr;
            SCompilerOutputComputeShaderOpenCL_FamC* recordC = nullptr;
            return asFamA ? CompileComputeShaderOpenCL_FamA(OPTIMIZER_LEVEL::Default, compiler, shader, false,
                                                            false, false, false, false, recordA)
                          : CompileComputeShaderOpenCL_FamC(OPTIMIZER_LEVEL::Default, compiler, shader,
                                                            client.input, recordC);
        };
        // These three calls must not spoil the kernel, which compiles properly right after them.
        EXPECT_EQ(compile(!isA, client.compiler, client.shader), ErrorCode::Failure);
        EXPECT_EQ(compile(isA, client.compiler, none), ErrorCode{});
        EXPECT_EQ(compile(isA, nullptr, client.shader), ErrorCode::Failure);
        EXPECT_TRUE(Ok(client.Compile()));
        // What was prepared for one GPU is not compiled for another.
        KernelClient other(isA ? RenderCoreFamily::FamB : RenderCoreFamily::FamD);
        // The right operation and a good kernel, but the compiler belongs to the other family of
        // the same generation. The kernel then still works with its own.
        EXPECT_EQ(compile(isA, other.compiler, client.shader), ErrorCode::Failure);
        EXPECT_TRUE(Ok(client.Compile()));
    }
    // Opcodes that stand for no operation are refused as they are added, before any compile.
    for (const ILOpcode opcode : {ILOpcode::None, ILOpcode::Unnamed405}) {
        CShaderInstruction il;
        il.SetHeader(opcode);
        EXPECT_EQ(KernelClient(RenderCoreFamily::FamC).kernel->AddInstruction(il, 0, 0), ErrorCode::Failure);
    }
    KernelClient wide(RenderCoreFamily::FamC);
    // Addresses have 4 or 8 bytes. Nothing else about this kernel is declared.
    wide.input.addressBytes = 6;
    EXPECT_EQ(wide.Compile(), ErrorCode::Failure);
}

} // namespace
} // namespace OXA
