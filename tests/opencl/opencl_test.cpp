// Kernels as OpenCL's runtime meets them: from its calls to groups of threads that run.
#include "frontend/kernel_client.h"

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
    // The two groups touch only dwords 64 to 191. The rest must keep the numbers the buffer starts
    // with, so a store that goes astray shows up too.
    constexpr uint32_t kItems = 256;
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
                // Each item finds its dword at 16 * y + x, loads the number that lies there and
                // packs three things into it: the loaded number times c5.y, its row in the group
                // times 1000, and its flattened number. A wrong input thus shows in its own
                // decimal digits.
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
                // The size is set here even when the kernel declares none, so both variants run
                // through the same dispatch.
                client.groupSize = {8, 8, 1};
                // One bit for each axis whose position the kernel reads, here x and y.
                client.dimensions = 0b011;
                client.hasIndex = true;
                // Thread IDs begin at y = 4, while rows within the group still count from 0. The
                // expectation below therefore needs both y and y - 4.
                client.offset = {0, 4, 0};
                // Constants are held as floats, so the integer goes in by its bits. A conversion
                // by value would give c5.y another bit pattern, and the integer multiplication
                // would go wrong.
                client.constants[5] = {0, std::bit_cast<float>(100000u)};
                std::vector<uint32_t> values(kItems);
                for (uint32_t i = 0; i < kItems; ++i)
                    values[i] = i;
                client.Buffer(0) = Surface::Buffer(values);
                client.Run({2, 1, 1});
                for (uint32_t y = 4; y < 12; ++y)
                    for (uint32_t x = 0; x < 16; ++x) {
                        // For x = 9 and y = 5, i is 89 and row is 1. The item is number 8 + 1 = 9
                        // of the second group, so the dword becomes 8900000 + 1000 + 9 = 8901009.
                        const uint32_t i = 16 * y + x, row = y - 4;
                        values[i] = i * 100000 + row * 1000 + 8 * row + x % 8;
                    }
                EXPECT_EQ(client.Buffer(0).Dwords(), values);
            });
}

// What another thread writes ends the loop. A read in front of it would never see that.
TEST(OpenCL, LoopsReadWhatTheyWaitForInEachRound)
{
    // No case ever finds a non-zero value in zeroed memory, so the counter has to end the loop,
    // and this is the fewest rounds that a lane makes.
    constexpr uint32_t kRounds = 20;
    struct Case
    {
        const char* reads;
        uint32_t messages; // of a round
        bool isCoherent = false;
    };
    // A load is repeated either because its buffer is declared coherent, because it reads shared
    // memory, or because an atomic stands in front of it in the loop. The atomics themselves leave
    // memory as it is: one combines with 0, the other exchanges 0 for 0.
    for (const Case& test :
         {Case{"LoadRaw r1.x = 16, u0", 1, true}, Case{"LoadRaw r1.x = 16, g0", 1},
          Case{"AtomicReturnOr r2.x, u1 = 0, 0 \n BreakConditional.NonZero r2.x \n LoadRaw r1.x = 16, u0", 2},
          Case{"AtomicReturnOr r2.x, g0 = 0, 0 \n BreakConditional.NonZero r2.x \n LoadRaw r1.x = 16, u0", 2},
          Case{"LoadRaw r1.x = 16, u0 \n LoadRaw r2.x = 16, u0 \n Or r1.x = r1.x, r2.x", 2, true},
          Case{"AtomicReturnCompareExchange r1.x, u1 = 16, 0, 0", 1},
          Case{"AtomicReturnCompareExchange r1.x, g0 = 16, 0, 0 \n"
               "AtomicReturnCompareExchange r2.x, g0 = 16, 0, 0 \n Or r1.x = r1.x, r2.x",
               2}}) {
        SCOPED_TRACE(test.reads);
        ForEachKernel(
            [&](KernelClient& client) {
                client.kernel->DeclareThreadGroupSize(8, 1, 1);
                client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
                client.kernel->DeclareUAVRaw(0, test.isCoherent);
                client.kernel->DeclareUAVRaw(1, false);
                client.kernel->DeclareRawSharedMemory(0, 64, 4);
                client.kernel->DeclareTemporaryRegisters(4);
                // Lane 0 starts at 20 and leaves after 20 rounds, lane 7 starts at 27 and leaves
                // after 27. The store behind the loop uses r1.x, so the value that was read last
                // is needed.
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
                client.Buffer(0) = client.Buffer(1) = Surface::Zeros(64);
                client.Run({1, 1, 1});
                // This is a lower bound, since lanes with higher numbers stay longer and the final
                // store sends a message as well. A case with two messages needs at least 40; a
                // read moved in front of the loop would leave far fewer.
                EXPECT_GE(client.units.messages.size(), test.messages * kRounds);
            });
    }
}

// What a kernel reads and writes has two places in the binding table. Images have fences between them, and
// buffers that change in place have none.
TEST(OpenCL, ReadsWhatItWroteByAnotherBinding)
{
    constexpr uint32_t kItems = 32, kRounds = 3;
    for (const std::string read : {"LoadTexel r2 = v0.xxxx, t0", "LoadRaw r2.x = r1.x, t1"})
        for (const auto& [isLoop, fence] : {std::pair(false, "Synchronise.allUavs.fence\n"),
                                            {true, "Synchronise.allUavs.fence\n"},
                                            {false, ""},
                                            {true, ""}}) {
            // Only the raw read must see the store without a fence between them, so the typed read
            // is left out there.
            if (read.starts_with("LoadTexel") && *fence == 0)
                continue;
            SCOPED_TRACE(testing::Message() << read << (isLoop ? " in a loop" : "") << fence);
            // Each round reads the item's counter through the resource and stores it plus one
            // through u0. The next round comes out right only if its read sees that store.
            const std::string round = read + "\nAddInt r3.x = r2.x, 1\nStoreRaw u0.x = r1.x, r3.x\n" + fence;
            ForEachKernel(
                [&](KernelClient& client) {
                    client.DeclareItems(kItems);
                    client.kernel->DeclareUAVRaw(1, false);
                    client.kernel->DeclareResource(0, SHADER_RESOURCE_TYPE::Buffer,
                                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger);
                    client.kernel->DeclareRawResource(1);
                    client.kernel->DeclareTemporaryRegisters(5);
                    // r1.x is the item's byte address, 16 bytes apart, which matches element v0.x
                    // of the typed read. r4.x counts rounds in the loop alone; the other form
                    // writes the same round out three times. What r2.x last read goes to u1.
                    client.Write("ShiftLeft r1.x = v0.x, 4\nMove r4.x = " + std::to_string(kRounds) + "\n" +
                                 (isLoop ? "Loop\n" + round +
                                               "AddInt r4.x = r4.x, -1\nBreakConditional.Zero r4.x\nEndLoop\n"
                                         : round + round + round) +
                                 "StoreRaw u1.x = r1.x, r2.x");
                },
                [&](KernelClient& client) {
                    const unsigned first = TestTools::PlainLayout()[SHADER_TYPE::Compute].firstResource;
                    client.groupSize = {kItems, 1, 1};
                    client.Buffer(0) = client.Buffer(1) = Surface::Zeros(16 * kItems);
                    // Both t0 and t1 become views of the surface behind u0. The kernel itself
                    // declares them as separate bindings, so nothing in its text says that they
                    // overlap.
                    for (const unsigned resource : {first, first + 1}) {
                        client.units.surfaces[resource] = Surface::Zeros(0);
                        client.units.views[resource] = KernelClient::kFirstUAV;
                    }
                    client.Run({1, 1, 1});
                    // The reads return 0, 1 and 2, so the buffer ends at 3 and the last read gives
                    // 2. If every read returned the old zero, the results would be 1 and 0.
                    for (uint32_t i = 0; i < kItems; ++i) {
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
            // With 16 lanes this makes a group of 8 columns and 16 rows, so one thread's worth of
            // items fills two whole rows. The number of rows equals the width of a thread, which
            // must not be mistaken for x running across all lanes.
            const uint32_t columns = width / 2, rows = width, items = columns * rows;
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(width);
            client.kernel->DeclareThreadGroupSize(columns, rows, 1);
            client.kernel->DeclareInput(0, Usage::ThreadIDInGroup, Mask::X | Mask::Y);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareTemporaryRegisters(3);
            // The load depends on x alone and the store on both x and y. With 16 lanes, the item
            // at x = 1, y = 1 reads byte 4 of u1 and writes byte 32 + 4 = 36 of u0. If x were
            // taken to run on from lane to lane, it would read element 9 rather than element 1.
            client.Write("ShiftLeft r0.x = v0.x, 2\nLoadRaw r1.x = r0.x, u1\nMultiplyAddInt r0.x = v0.y, " +
                         std::to_string(4 * columns) + ", r0.x\nStoreRaw u0.x = r0.x, r1.x");
            // This test compiles for itself because it picks the width, and it must stop here on
            // failure, as there would be nothing to run.
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {columns, rows, 1};
            client.dimensions = 0b011;
            std::vector<uint32_t> numbers(columns), expected;
            // The numbers all differ, so a load from the wrong column cannot pass unnoticed.
            for (uint32_t x = 0; x < columns; ++x)
                numbers[x] = 100 + 7 * x;
            client.Buffer(0) = Surface::Zeros(4 * items);
            client.Buffer(1) = Surface::Buffer(numbers);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < items; ++i)
                expected.push_back(numbers[i % columns]);
            EXPECT_EQ(client.Buffer(0).Dwords(), expected);
        }
}

// The halves of a thread may lie in two rows of the group, of which one branches: the other needs what all
// have loaded when its turn comes.
TEST(OpenCL, RowsOfOneThreadBranchApart)
{
    // A thread of 32 lanes holds two rows of 16, one even and one odd, so its halves part at the
    // branch. Narrower threads stay within a row.
    constexpr uint32_t kWidth = 16, kItems = 4 * kWidth;
    ForEachKernel(
        [](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(kWidth, kItems / kWidth, 1);
            client.kernel->DeclareInput(0, Usage::FlattenedThreadIDInGroup, Mask::X);
            client.kernel->DeclareInput(1, Usage::ThreadIDInGroup, Mask::Y);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareTemporaryRegisters(6);
            // r2 is loaded before the branch and read only under Else. Lanes of the same thread
            // may run the other side first, and that side needs many registers for r3, r4 and r5.
            // None of them may take the place of r2, although nothing on that side reads it.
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
            // Only y of the position in the group is read; the flattened number is asked for
            // separately by hasIndex.
            client.dimensions = 0b010;
            client.hasIndex = client.mayCopyUndefined = true;
            client.Buffer(0) = Surface::Zeros(4 * kItems);
            client.Buffer(1) = Surface::Buffer({5, 6, 7, 8});
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < kItems; ++i) {
                uint32_t sum = 0;
                for (uint32_t c = 0; c < 4; ++c) {
                    // This follows the swizzles above: yzwx pairs component c with c + 1, and wxyz
                    // pairs it with c + 3, both modulo 4. For i = 16 and c = 0, a is 19, b is 34
                    // and before is 74, so mixed is 19 ^ 53 = 38 and the component adds 38 + 108 =
                    // 146.
                    const uint32_t a = i ^ (3 + 2 * c), b = i ^ (30 + 20 * ((c + 1) % 4)),
                                   before = i ^ (30 + 20 * ((c + 3) % 4)), mixed = a ^ (a + b);
                    sum += mixed + (mixed ^ before);
                }
                // Odd rows, items 16 to 31 and 48 to 63, took the long side. The others add up
                // what was loaded, 26.
                EXPECT_EQ(client.Buffer(0).Dword(i), i / kWidth % 2 ? sum : 5u + 6u + 7u + 8u) << i;
            }
        });
}

// Hundreds of functions that each call the next one have no registers for all their ways back, where the main
// program calls enough of them that each one may run. The hardware passes over the calls that would go too
// deep.
class OpenCLCalls : public testing::TestWithParam<uint32_t>
{
};
// At a distance of 30, the main program makes ten calls, #0 to #270, and their chains overlap a
// little. At 290 it calls only #0 and #290, so the functions from #32 to #289 never get to run.
INSTANTIATE_TEST_SUITE_P(Distances, OpenCLCalls, testing::Values(30, 290));

TEST_P(OpenCLCalls, GoOnAndOn)
{
    // kDepth is how many functions of a chain run for one call from the main program. The call
    // that would enter one more is passed over, and the chain returns from there.
    constexpr uint32_t kFunctions = 300, kDepth = 32, kItems = 8;
    std::string text = "Move r0.x = v0.x\n";
    for (uint32_t first = 0; first < kFunctions; first += GetParam())
        text += "Call #" + std::to_string(first) + "\n";
    text += "ShiftLeft r1.x = v0.x, 2\nStoreRaw u0.x = r1.x, r0.x\nReturn\n";
    // Function i turns r0.x into 3 * r0.x + i before it calls the next one, and nothing but Return
    // follows the call. A call that is passed over therefore leaves the result of the functions
    // before it intact. The factor makes the result depend on their order, not just on their
    // number.
    for (uint32_t i = 0; i < kFunctions; ++i) {
        const std::string next = i + 1 < kFunctions ? "Call #" + std::to_string(i + 1) + "\n" : "";
        text += "Label #" + std::to_string(i) + "\nMultiplyAddUInt r0.x = r0.x, 3, " + std::to_string(i) +
                "\n" + next + "Return\n";
    }
    ForEachKernel(
        [&text](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(2);
            client.Write(text);
        },
        [&](KernelClient& client) {
            client.mayCopyUndefined = true;
            client.RunItems(kItems);
            for (uint32_t item = 0; item < kItems; ++item) {
                uint32_t expected = item;
                // The call of #270 reaches the last function after 30 steps, and the call of #290
                // after 10, hence the limit by kFunctions. At a distance of 30, functions such as
                // #30 and #31 count twice, once for each chain. Products wrap at 32 bits.
                for (uint32_t first = 0; first < kFunctions; first += GetParam())
                    for (uint32_t i = first; i < std::min(first + kDepth, kFunctions); ++i)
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
            // r0.x carries the argument and is not restored, so only r0.y has a meaning after a
            // call. Inner calls also overwrite r2.x, yet each lane must come back to the side of
            // the branch it left. Item 32 goes deepest, with 13 functions open at once: seven
            // times #0 and six times #1.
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
            client.mayCopyUndefined = true;
            client.RunItems(kItems);
            for (uint32_t item = 0; item < kItems; ++item) {
                uint32_t expected = item;
                // One call stands for #0 together with the #1 it may go through. Item 2 starts
                // with 2, goes down by 8, 25 and 75, then comes back up by 75 + 7 = 82 and 5 * 82
                // + 1 = 411.
                const std::function<void(uint32_t)> call = [&](uint32_t left) {
                    expected = 3 * expected + left;
                    // For 0 the kernel still calls #1, which finds nothing to do and returns, so
                    // nothing is added on the way back.
                    if (left == 0)
                        return;
                    call(left / 2);
                    expected = left % 2 ? expected + 7 : 5 * expected + 1;
                };
                call(item);
                EXPECT_EQ(client.Buffer(0).Dword(item), expected) << item;
            }
        });
}

// The dispatch says where variables begin behind the memory whose size the kernel knows.
TEST(OpenCL, GroupsShareVariablesOfAnySize)
{
    constexpr uint32_t kItems = 64, kKnownBytes = 20;
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareRawSharedMemory(0, kKnownBytes, 4);
            client.kernel->DeclareVariableSharedMemory(1, 4);
            client.kernel->DeclareVariableSharedMemory(2, 4);
            client.kernel->DeclareTemporaryRegisters(4);
            // Each item stores its number in g1 and four times its number in g2, then loads both
            // again. The addresses it used are written out as well, so the test sees where the
            // variables lie and not only that they keep their values.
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
            // Both variables take 4 bytes for each item, 256 apiece. The kernel was compiled
            // without knowing this.
            client.variableBytes = 8 * kItems;
            // These are the offsets of g1 and g2, counted from the end of the 20 bytes that the
            // kernel declares itself. g1 thus begins at byte 20 and g2 at byte 276.
            client.driverValues = {{0, 4 * kItems}};
            if (client.family >= RenderCoreFamily::FamC) // behind the buffer's address
                client.driverValues = {{0, 0, 4 * kItems}};
            client.RunItems(kItems, 16);
            for (uint32_t i = 0; i < kItems; ++i) {
                // Item 3 expects 3 and 12 as values, and 20 + 12 = 32 and 32 + 256 = 288 as
                // addresses.
                const uint32_t first = kKnownBytes + 4 * i;
                const uint32_t expected[] = {i, 4 * i, first, first + 4 * kItems};
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_EQ(client.Buffer(0).Dword(4 * i + c), expected[c]) << i << " " << c;
            }
        });
}

// Each lane appends its number, a pair, a text and a pointer up to three times, until the buffer is full.
TEST(OpenCL, KernelsPrint)
{
    // A record takes 44 bytes: the format alone, then a tag in front of each argument, with one
    // dword for the number and the text and two for the pair and the pointer. The lanes ask for 96
    // records, so 50 cannot hold them all.
    constexpr uint32_t kItems = 64, kFormat = 77, kText = 33, kRecord = 4 + 8 + 12 + 8 + 12, kRecords = 50;
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareTemporaryRegisters(3);
            client.kernel->DeclarePointer(0);
            // The pair is 3 * lane + 7 and 3 * lane + 9. The pointer takes the same two values the
            // other way round, so that the record shows which argument is which.
            client.Write("MultiplyAddUInt r0.xy = v0.xxxx, 3, (7, 9, 0, 0)\nMove pointer0 = r0.yxxx");
            // The instruction is put together by hand: two destinations, the result in r1.x and
            // the buffer u0, and five sources that begin with the format.
            CShaderInstruction print;
            ASSERT_EQ(print.InitVariable(2, 5), ErrorCode::Success);
            print.GetHeader() = ILOpcode::Printf;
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
            // There is one type for each source, in the same order.
            constexpr ILPrinted kTypes[] = {ILPrinted::Format, ILPrinted::Dword1, ILPrinted::Pair6,
                                            ILPrinted::Text, ILPrinted::Pointer};
            for (uint32_t i = 0; i < std::size(kTypes); ++i)
                print.SetPrintfDataType(i, static_cast<uint32_t>(kTypes[i]));
            // A lane prints as often as the low two bits of its number say. r1.x starts at 0 so
            // that a lane which never prints also reports success.
            client.Write("Move r1.x = 0\nAnd r2.x = v0.x, 3\nLoop\nBreakConditional.Zero r2.x");
            EXPECT_EQ(client.kernel->AddInstruction(print, 0, 0), ErrorCode::Success);
            client.Write(
                "AddInt r2.x = r2.x, -1\nEndLoop\nShiftLeft r0.x = v0.x, 2\nStoreRaw u1.x = r0.x, r1.x");
        },
        [](KernelClient& client) {
            ASSERT_TRUE(client.kernel->HasPrintConstant());
            // The first dword holds the position, 50 records follow, and 8 bytes are left over,
            // too few for another record: 4 + 2200 + 8 = 2212.
            constexpr uint32_t kBytes = 4 + kRecords * kRecord + 8;
            // The kernel learns the size of the buffer from a constant register of its own
            // choosing, so it must be asked which one. The size again goes in by its bits.
            client.constants[client.kernel->GetPrintConstant()] = {std::bit_cast<float>(kBytes)};
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Zeros(kBytes);
            client.Buffer(0).bytes[0] = 4; // where the first record goes
            client.Buffer(1) = Surface::Zeros(4 * kItems);
            client.Run({1, 1, 1});
            uint32_t records[kItems] = {};
            for (uint32_t i = 0; i < kRecords; ++i) {
                const auto dword = [&](uint32_t number) {
                    return client.Buffer(0).Dword(1 + i * kRecord / 4 + number);
                };
                // Lanes append in no fixed order, so the record itself has to tell whose it is.
                // The number stands behind the format and its tag.
                const uint32_t lane = dword(2);
                ASSERT_LT(lane, std::size(records));
                ++records[lane];
                // Pair and pointer share the tag 6 and differ only in the order of their halves.
                const uint32_t expected[] = {
                    kFormat, 1, lane, 6, 3 * lane + 7, 3 * lane + 9, 5, kText, 6, 3 * lane + 9, 3 * lane + 7};
                for (uint32_t number = 0; number < std::size(expected); ++number)
                    EXPECT_EQ(dword(number), expected[number]) << i;
            }
            // The first record that does not fit leaves all ones behind the last complete one,
            // here in dword 551.
            EXPECT_EQ(client.Buffer(0).Dword(1 + kRecords * kRecord / 4), ~0u);
            // The position moves on even for records that find no room: 16 lanes each print once,
            // twice and three times, which makes 4 + 96 * 44 = 4228, well beyond the buffer.
            EXPECT_EQ(client.Buffer(0).Dword(0), 4 + kItems / 4 * (1 + 2 + 3) * kRecord);
            // r1.x keeps the result of a lane's last print. As the position only grows and all
            // records are equally long, no print succeeds after a failed one, so the last result
            // tells whether any of them was lost.
            for (uint32_t i = 0; i < kItems; ++i)
                EXPECT_EQ(client.Buffer(1).Dword(i), records[i] == i % 4 ? 0 : ~0u);
        });
}

// Debuggers ask for it by the number that maps of kernels have.
TEST(OpenCL, RuntimesLearnWhereInstructionsStandInTheText)
{
    constexpr uint32_t kFile = 2, kFirst = 100;
    KernelClient client(RenderCoreFamily::FamD);
    client.DeclareItems(8);
    // The text is parsed into a list of its own first, so that each instruction can be handed to
    // the kernel with its own location.
    const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    TestTools::ParseIL("ShiftLeft r0.x = v0.x, 2\nAddInt r0.y = v0.x, 3\nStoreRaw u0.x = r0.x, r0.y",
                       *program);
    client.kernel->DeclareTemporaryRegister(0);
    for (uint32_t i = 0; i < program->GetInstructionCount(); ++i)
        ASSERT_TRUE(Ok(client.kernel->AddInstruction(*program->GetInstruction(i), kFirst + i, kFile)));
    // Locations are finished after the last instruction has been added and before the kernel is
    // compiled.
    ASSERT_TRUE(Ok(client.kernel->FinishLocations()));
    ASSERT_TRUE(Ok(client.Compile()));
    for (uint32_t i = 0; i < program->GetInstructionCount(); ++i) {
        uint32_t location = 0, file = 0;
        // Instructions are asked for by their number in the order they were added, so number 1
        // gives location 101 in file 2.
        client.kernel->GetLocation(i, location, file);
        EXPECT_EQ(location, kFirst + i);
        EXPECT_EQ(file, kFile);
    }
    client.RunItems(8);
    EXPECT_EQ(client.Buffer(0).Dword(7), 10u);
}

// Elements are chosen before any of the results is there.
TEST(OpenCL, ResultsReplaceWhatChoseElementsForOthers)
{
    constexpr uint32_t kItems = 32;
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(6);
            // Three elements are needed, since odd items write to x6[1] and x6[2].
            client.kernel->DeclareIndexedTemporaryArray(6, 3);
            // r2.x is both the first result and the index of two others. Were it written first,
            // item 1 would go on with index 7 instead of 1 and leave the array.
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
            client.RunItems(kItems, 16);
            for (uint32_t i = 0; i < kItems; ++i) {
                // Item 1 unpacks 0x01030507, whose bytes from the lowest are 7, 5, 3 and 1. As it
                // is odd, 5 goes to x6[1].y and 1 to x6[2].x, which is not read back, so it
                // expects 0, 0, 0, 5. Item 0 expects 0, 3, 1, 0.
                const uint32_t value = i * 66051 + 16909060, second = value >> 8 & 0xFF, last = value >> 24;
                const bool isOdd = i % 2;
                const uint32_t expected[] = {0, isOdd ? 0 : second, isOdd ? 0 : last, isOdd ? second : 0};
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_EQ(client.Buffer(0).Dword(4 * i + c), expected[c]) << i << " " << c;
            }
        });
}

// Lanes that wait elsewhere count for nothing, nor do those that the last thread lacks.
TEST(OpenCL, CountsLanesAtBarriers)
{
    // 44 items leave the last thread partly empty at every width: 4 of 8 lanes, 12 of 16 and 12 of
    // 32.
    for (const uint32_t width : {8, 16, 32})
        for (const uint32_t items : {64, 44}) {
            SCOPED_TRACE(testing::Message() << items << " items, " << width << " lanes");
            KernelClient client(RenderCoreFamily::FamD);
            client.kernel->SetRequiredSimdWidth(width);
            client.DeclareItems(items);
            client.kernel->DeclareTemporaryRegisters(3);
            client.Write(R"(
                And r0.x = v0.x, 3
                SynchroniseWithResult r1.x = r0.x
                SynchroniseWithResult.group.uavs.allUavs r1.y = r0.x
                ShiftLeft r0.x = v0.x, 3
                StoreRaw u0.xy = r0.x, r1.xy)");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.RunItems(items, 8);
            for (uint32_t i = 0; i < items; ++i) {
                // Every item must get the count of the whole group, not that of its own thread. Of
                // 44 items, r0.x is zero in 11, which matches the first result, and non-zero in
                // 33, which matches the second.
                EXPECT_EQ(client.Buffer(0).Dword(2 * i), items / 4);
                EXPECT_EQ(client.Buffer(0).Dword(2 * i + 1), items / 4 * 3);
            }
        }
}

} // namespace
} // namespace OXA
