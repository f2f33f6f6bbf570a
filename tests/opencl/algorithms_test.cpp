// What kernels are written for: threads that share memory and wait for each other, and images.
#include "frontend/kernel_client.h"

#include <algorithm>

namespace OXA {
namespace {

using TestTools::ForEachKernel;
using TestTools::KernelClient;
using TestTools::SampleParameter;
using TestTools::SampleRequest;
using TestTools::Surface;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// A row of items, with their numbers in v0 and buffers from u0 on.
void Begin(KernelClient& client, uint32_t items, Usage number, uint32_t buffers, uint32_t temporaries)
{
    // The client needs the same group size as the kernel declares, so both are set here from one
    // value.
    client.groupSize = {items, 1, 1};
    client.kernel->DeclareThreadGroupSize(items, 1, 1);
    client.kernel->DeclareInput(0, number, Mask::X);
    for (uint32_t uav = 0; uav < buffers; ++uav)
        client.kernel->DeclareUAVRaw(uav, false);
    client.kernel->DeclareTemporaryRegisters(temporaries);
}

// Tiles of both matrices go through shared memory.
TEST(OpenCLAlgorithms, MatrixProduct)
{
    // The kernel's text has these as plain numbers, also within shifts: a row of a tile is 8 * 4 =
    // 32 bytes, hence the shift by 5. Whoever changes a constant must change the text with it.
    constexpr uint32_t kSize = 16, kTile = 8;
    ForEachKernel(
        [](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(kTile, kTile, 1);
            client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X | Mask::Y);
            client.kernel->DeclareInput(1, Usage::ThreadIDInGroup, Mask::X | Mask::Y);
            for (uint32_t uav = 0; uav < 3; ++uav)
                client.kernel->DeclareUAVRaw(uav, false);
            // Each of g0 and g1 holds one tile, 4 * 8 * 8 = 256 bytes, and is filled anew for
            // every step of the outer loop.
            client.kernel->DeclareRawSharedMemory(0, 4 * kTile * kTile, 4);
            client.kernel->DeclareRawSharedMemory(1, 4 * kTile * kTile, 4);
            client.kernel->DeclareTemporaryRegisters(8);
            // The outer loop takes r2.x = 0 and 8. Each item copies one element of either matrix
            // into the tiles, then adds up a row of g0 times a column of g1. The first barrier
            // makes the tiles complete before they are read, the second keeps the next step from
            // overwriting them too early. Item (9, 2) is (1, 2) in its group and writes at (2 * 8
            // + 1) * 4 = 68. In the second step it fetches row 2, column 9 of u0 and row 10,
            // column 9 of u1.
            client.Write(R"(
                Move r0.x = 0
                MultiplyAddUInt r1.x = v1.y, 8, v1.x
                ShiftLeft r1.x = r1.x, 2
                Move r2.x = 0
                Loop
                    CompareUInt.Less r3.x = r2.x, 16
                    BreakConditional.Zero r3.x
                    AddInt r3.x = r2.x, v1.x
                    MultiplyAddUInt r3.x = v0.y, 16, r3.x
                    ShiftLeft r3.x = r3.x, 2
                    LoadRaw r4.x = r3.x, u0
                    StoreRaw g0.x = r1.x, r4.x
                    AddInt r3.x = r2.x, v1.y
                    MultiplyAddUInt r3.x = r3.x, 16, v0.x
                    ShiftLeft r3.x = r3.x, 2
                    LoadRaw r4.x = r3.x, u1
                    StoreRaw g1.x = r1.x, r4.x
                    Synchronise.group.shared
                    Move r5.x = 0
                    ShiftLeft r5.y = v1.y, 5
                    ShiftLeft r5.z = v1.x, 2
                    Loop
                        CompareUInt.Less r3.x = r5.x, 8
                        BreakConditional.Zero r3.x
                        LoadRaw r6.x = r5.y, g0
                        LoadRaw r6.y = r5.z, g1.xxxx
                        MultiplyAddFloat r0.x = r6.x, r6.y, r0.x
                        AddInt r5.xyz = r5.xyz, (1, 4, 32, 0)
                    EndLoop
                    Synchronise.group.shared
                    AddInt r2.x = r2.x, 8
                EndLoop
                MultiplyAddUInt r3.x = v0.y, 16, v0.x
                ShiftLeft r3.x = r3.x, 2
                StoreRaw u2.x = r3.x, r0.x)");
        },
        [](KernelClient& client) {
            std::vector<uint32_t> matrices[3];
            const auto number = [](uint32_t bits) { return std::bit_cast<float>(bits); };
            for (uint32_t i = 0; i < kSize * kSize; ++i) {
                // Small whole numbers keep every product and sum exact in a float, so the results
                // can be compared bit by bit, however the kernel rounds or fuses.
                matrices[0].push_back(std::bit_cast<uint32_t>(static_cast<float>(i % 7)));
                // The subtraction happens in float, since an unsigned 0 - 5 would wrap around.
                matrices[1].push_back(std::bit_cast<uint32_t>(static_cast<float>(i % 11) - 5));
            }
            for (uint32_t i = 0; i < kSize * kSize; ++i) {
                float sum = 0;
                // Row i / 16 of the first matrix times column i % 16 of the second.
                for (uint32_t k = 0; k < kSize; ++k)
                    sum += number(matrices[0][i / kSize * kSize + k]) *
                           number(matrices[1][k * kSize + i % kSize]);
                matrices[2].push_back(std::bit_cast<uint32_t>(sum));
            }
            client.groupSize = {kTile, kTile, 1};
            client.dimensions = 0b011;
            for (uint32_t i = 0; i < 2; ++i)
                client.Buffer(i) = Surface::Buffer(matrices[i]);
            client.Buffer(2) = Surface::Zeros(4 * kSize * kSize);
            // Two by two groups of 8 by 8 items cover all 256 elements.
            client.Run({kSize / kTile, kSize / kTile, 1});
            EXPECT_EQ(client.Buffer(2).Dwords(), matrices[2]);
        });
}

// Each step adds the sum that lies twice as far back.
TEST(OpenCLAlgorithms, PrefixSum)
{
    // The kernel's text repeats this number as the end of its loop.
    constexpr uint32_t kItems = 128;
    ForEachKernel(
        [](KernelClient& client) {
            Begin(client, kItems, Usage::ThreadIDInGroup, 1, 5);
            client.kernel->DeclareRawSharedMemory(0, 4 * kItems, 4);
            // The distance r2.x doubles from 1 to 64, and at 128 all items leave together, so they
            // meet at the same barriers. Item 5 adds the sum of item 4, then that of item 3, which
            // covers 2 and 3, then that of item 1, which covers 0 and 1; from distance 8 on it has
            // nothing left to add. The first barrier waits until all sums of a round are in g0.
            // Without the second, a quick item could store its next sum before a neighbour has
            // read the old one.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 2
                LoadRaw r1.x = r0.x, u0
                Move r2.x = 1
                Loop
                    StoreRaw g0.x = r0.x, r1.x
                    Synchronise.group.shared
                    CompareUInt.Less r3.x = r2.x, 128
                    BreakConditional.Zero r3.x
                    CompareUInt.GreaterEqual r3.x = v0.x, r2.x
                    If.NonZero r3.x
                        AddInt r3.x = v0.x, -r2.x
                        ShiftLeft r3.x = r3.x, 2
                        LoadRaw r4.x = r3.x, g0
                        AddInt r1.x = r1.x, r4.x
                    EndIf
                    Synchronise.group.shared
                    ShiftLeft r2.x = r2.x, 1
                EndLoop
                StoreRaw u0.x = r0.x, r1.x)");
        },
        [](KernelClient& client) {
            std::vector<uint32_t> values(kItems);
            // No value is 0, so a missing summand always changes the result.
            for (uint32_t i = 0; i < kItems; ++i)
                values[i] = i * i + 1;
            client.Buffer(0) = Surface::Buffer(values);
            client.Run({1, 1, 1});
            // The input becomes the expected output in place, which has to wait until the run is
            // over.
            for (uint32_t i = 1; i < kItems; ++i)
                values[i] += values[i - 1];
            EXPECT_EQ(client.Buffer(0).Dwords(), values);
        });
}

// Neighbours at growing distances change places until all stand in order.
TEST(OpenCLAlgorithms, BitonicSort)
{
    // The exchange below pairs items by flipping one bit of their numbers, so this must be a power
    // of two. The text has it as 64.
    constexpr uint32_t kItems = 64;
    ForEachKernel(
        [](KernelClient& client) {
            Begin(client, kItems, Usage::ThreadIDInGroup, 1, 7);
            client.kernel->DeclareRawSharedMemory(0, 4 * kItems, 4);
            // r2.x is the length of the sequences being made, r2.y the distance of the partners,
            // which halves down to 1. Of each pair only the lower item compares and writes both
            // places: at distance 2, item 5 handles 5 and 7 while item 7 does nothing. The bit
            // r2.x of the item's number turns the order around, so sequences alternate between
            // rising and falling. In the last round no item has bit 64, and everything rises. The
            // barrier stands outside of the If, since the idle items must reach it, too.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 2
                LoadRaw r1.x = r0.x, u0
                StoreRaw g0.x = r0.x, r1.x
                Synchronise.group.shared
                Move r2.x = 2
                Loop
                    CompareUInt.GreaterEqual r3.x = 64, r2.x
                    BreakConditional.Zero r3.x
                    ShiftRightLogical r2.y = r2.x, 1
                    Loop
                        BreakConditional.Zero r2.y
                        ExclusiveOr r4.x = v0.x, r2.y
                        CompareUInt.Less r3.x = v0.x, r4.x
                        If.NonZero r3.x
                            ShiftLeft r4.y = r4.x, 2
                            LoadRaw r5.x = r0.x, g0
                            LoadRaw r5.y = r4.y, g0.xxxx
                            And r4.z = v0.x, r2.x
                            CompareUInt.Less r6.x = r5.y, r5.x
                            CompareUInt.NotEqual r6.y = r4.z, 0
                            ExclusiveOr r6.x = r6.x, r6.y
                            If.NonZero r6.x
                                StoreRaw g0.x = r0.x, r5.y
                                StoreRaw g0.x = r4.y, r5.x
                            EndIf
                        EndIf
                        Synchronise.group.shared
                        ShiftRightLogical r2.y = r2.y, 1
                    EndLoop
                    ShiftLeft r2.x = r2.x, 1
                EndLoop
                LoadRaw r1.x = r0.x, g0
                StoreRaw u0.x = r0.x, r1.x)");
        },
        [](KernelClient& client) {
            std::vector<uint32_t> values(kItems);
            // The product wraps around at 32 bits, which mixes up the order. As the factor is odd,
            // no value occurs twice.
            for (uint32_t i = 0; i < kItems; ++i)
                values[i] = i * 0x9E3779B9u;
            client.Buffer(0) = Surface::Buffer(values);
            client.Run({1, 1, 1});
            // Compares unsigned, as CompareUInt does in the kernel.
            std::ranges::sort(values);
            EXPECT_EQ(client.Buffer(0).Dwords(), values);
        });
}

// Lanes leave loops and rounds in their own time, with constants that tell why.
TEST(OpenCLAlgorithms, SearchUntilSomethingIsFound)
{
    // The text has the limit as 20 and, in its last shift, the 16 bytes that each item stores.
    constexpr uint32_t kItems = 64, kMost = 20;
    ForEachKernel(
        [](KernelClient& client) {
            Begin(client, kItems, Usage::ThreadIDInGroup, 1, 7);
            // r1 holds what the check below calls reason, skipped, sum and last; r5.x is the step,
            // r2.x the place and r4.x what is found there. Break and Continue stand within up to
            // three nested Ifs, so lanes of one thread part in the middle of a round and must come
            // together again at the right loop. None of r1 is reset between steps, so a wrongly
            // masked write carries on into the final sums.
            client.Write(R"(
                Move r1 = (0, 0, 0, 0)
                Move r5.x = 0
                Loop
                    CompareUInt.Equal r3.x = r5.x, 3
                    If.NonZero r3.x
                        Break
                    EndIf
                    AddInt r5.x = r5.x, 1
                    Move r2.x = 0
                    Loop
                        CompareUInt.GreaterEqual r3.x = r2.x, 20
                        If.NonZero r3.x
                            Move r1.x = 3
                            Break
                        EndIf
                        AddInt r2.x = r2.x, r5.x
                        ExclusiveOr r4.x = r2.x, v0.x
                        And r4.y = r4.x, 7
                        If.Zero r4.y
                            Move r1.y = 5
                            Continue
                        EndIf
                        AddInt r1.z = r1.z, r2.x
                        And r4.z = r4.x, 4
                        If.NonZero r4.z
                            CompareUInt.Equal r3.x = r4.x, 21
                            If.NonZero r3.x
                                Move r1.x = 9
                                Move r1.w = 1077936128
                                Break
                            EndIf
                            AddInt r1.y = r1.y, 1
                        Else
                            CompareUInt.Equal r3.x = r4.x, 11
                            If.NonZero r3.x
                                Move r1.w = 8
                                Continue
                            EndIf
                            AddInt r1.w = r1.w, 1
                        EndIf
                        AddInt r1.z = r1.z, r1.x
                    EndLoop
                EndLoop
                ShiftLeft r0.x = v0.x, 4
                StoreRaw u0 = r0.x, r1)");
        },
        [](KernelClient& client) {
            client.Buffer(0) = Surface::Zeros(16 * kItems);
            client.Run({1, 1, 1});
            std::vector<uint32_t> expected;
            for (uint32_t item = 0; item < kItems; ++item) {
                // These live through all three steps, just as r1 does. Item 20 finds 1 ^ 20 = 21
                // at once and leaves the first step with reason 9 and sum 1. In the second it
                // finds 2 ^ 20 = 22 at place 2, which brings the sum to 1 + 2 + 9 = 12.
                uint32_t reason = 0, skipped = 0, sum = 0, last = 0;
                for (uint32_t step = 1; step <= 3; ++step)
                    for (uint32_t at = 0;;) {
                        // Tested before the step is added, so the place may pass the limit: with
                        // steps of 3 it goes from 18 to 21 and is still examined there.
                        if (at >= kMost) {
                            reason = 3;
                            break;
                        }
                        at += step;
                        const uint32_t found = at ^ item;
                        if (found % 8 == 0) {
                            // Replaces what was counted so far, and later increments go on from 5.
                            skipped = 5;
                            continue;
                        }
                        sum += at;
                        // 21 has this bit and 11 has not, so each of the two can only be found in
                        // its own branch.
                        if (found & 4) {
                            if (found == 21) {
                                reason = 9;
                                last = 1077936128;
                                break;
                            }
                            ++skipped;
                        } else {
                            if (found == 11) {
                                last = 8;
                                // Skips the addition of the reason below, as the Continue in the
                                // kernel does.
                                continue;
                            }
                            ++last;
                        }
                        sum += reason;
                    }
                // In the order of r1.xyzw, since the kernel stores the whole register at 16 *
                // item.
                expected.insert(expected.end(), {reason, skipped, sum, last});
            }
            EXPECT_EQ(client.Buffer(0).Dwords(), expected);
        });
}

// Each group counts for itself first.
TEST(OpenCLAlgorithms, Histogram)
{
    // Every group must have at least as many items as there are bins, because one item each clears
    // a bin and hands it on.
    constexpr uint32_t kItems = 48, kGroups = 3, kBins = 16, kBytesPerItem = 4;
    ForEachKernel(
        [](KernelClient& client) {
            Begin(client, kItems, Usage::ThreadID, 2, 5);
            client.kernel->DeclareInput(1, Usage::ThreadIDInGroup, Mask::X);
            client.kernel->DeclareRawSharedMemory(0, 4 * kBins, 4);
            // The first 16 items of a group clear its bins, and the barrier keeps counts from
            // being lost to a late zero. Each item then counts the low four bits of its four
            // bytes: 0x9E3779B9 adds two to bin 9 and one each to 7 and 14. After the second
            // barrier the group's counts are final, and the same 16 items add them to u1. That has
            // to be atomic, since all groups share this buffer.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 2
                ShiftLeft r0.y = v1.x, 2
                CompareUInt.Less r1.x = v1.x, 16
                If.NonZero r1.x
                    StoreRaw g0.x = r0.y, 0
                EndIf
                Synchronise.group.shared
                LoadRaw r2.x = r0.x, u0
                Move r3.x = 0
                Loop
                    CompareUInt.Less r4.x = r3.x, 32
                    BreakConditional.Zero r4.x
                    ShiftRightLogical r4.x = r2.x, r3.x
                    And r4.x = r4.x, 15
                    ShiftLeft r4.x = r4.x, 2
                    AtomicAdd g0 = r4.x, 1
                    AddInt r3.x = r3.x, 8
                EndLoop
                Synchronise.group.shared
                If.NonZero r1.x
                    LoadRaw r2.x = r0.y, g0
                    AtomicAdd u1 = r0.y, r2.x
                EndIf)");
        },
        [](KernelClient& client) {
            std::vector<uint32_t> values(kItems * kGroups), bins(kBins);
            for (uint32_t i = 0; i < values.size(); ++i) {
                values[i] = i * 0x9E3779B9u;
                // Shifts before it masks: byte 2 takes the bits 16 to 19.
                for (uint32_t byte = 0; byte < kBytesPerItem; ++byte)
                    ++bins[values[i] >> 8 * byte & 15];
            }
            client.Buffer(0) = Surface::Buffer(values);
            // The kernel only adds to the bins, so they must start from zero.
            client.Buffer(1) = Surface::Zeros(4 * kBins);
            client.Run({kGroups, 1, 1});
            EXPECT_EQ(client.Buffer(1).Dwords(), bins);
        });
}

// Items leave the loop one after the other.
TEST(OpenCLAlgorithms, Mandelbrot)
{
    // An 8 by 8 grid of points; the kernel's text has its width as the mask 7 and the shift 3, and
    // the steps as 50.
    constexpr uint32_t kItems = 64, kSteps = 50;
    ForEachKernel(
        [](KernelClient& client) {
            Begin(client, kItems, Usage::ThreadID, 1, 5);
            // r0.xy is the point, r1.xy the running value and r1.z the count, an integer beside
            // two floats. A lane leaves at 50 steps or once the squares add up to more than 4, and
            // its count must then stand still while others go on. The squares in r3 and the
            // product in r4.x are taken before r1 changes, so the new y and x both come from the
            // old pair. Item 7 starts from (0.625, -1.25), leaves the circle with its second value
            // and stores 2.
            client.Write(R"(
                And r0.x = v0.x, 7
                ShiftRightLogical r0.y = v0.x, 3
                UIntToFloat r0.xy = r0.xy
                MultiplyAddFloat r0.xy = r0.xy, 0.375, (-2.0, -1.25, 0, 0)
                Move r1 = 0
                Loop
                    CompareUInt.GreaterEqual r2.x = r1.z, 50
                    BreakConditional.NonZero r2.x
                    MultiplyFloat r3.xy = r1.xy, r1.xy
                    AddFloat r3.z = r3.x, r3.y
                    CompareFloat.Less r2.x = 4.0, r3.z
                    BreakConditional.NonZero r2.x
                    MultiplyFloat r4.x = r1.x, r1.y
                    AddFloat r4.x = r4.x, r4.x
                    AddFloat r1.y = r4.x, r0.y
                    AddFloat r3.x = r3.x, -r3.y
                    AddFloat r1.x = r3.x, r0.x
                    AddInt r1.z = r1.z, 1
                EndLoop
                ShiftLeft r2.x = v0.x, 2
                StoreRaw u0.x = r2.x, r1.z)");
        },
        [](KernelClient& client) {
            client.Buffer(0) = Surface::Zeros(4 * kItems);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < kItems; ++i) {
                // 0.375, 2 and 1.25 are exact in float, too, so kernel and check start from the
                // same points, and only the iterations can round differently.
                const double a = i % 8 * 0.375 - 2, b = i / 8 * 0.375 - 1.25;
                double x = 0, y = 0;
                uint32_t steps = 0;
                for (; steps < kSteps && x * x + y * y <= 4; ++steps) {
                    // Kept apart because y still needs the old x.
                    const double next = x * x - y * y + a;
                    y = 2 * x * y + b;
                    x = next;
                }
                EXPECT_EQ(client.Buffer(0).Dword(i), steps) << i;
            }
        });
}

TEST(OpenCLAlgorithms, Images)
{
    constexpr uint32_t kItems = 32;
    // Where the layout puts t0. The kernel uses t1, so a forgotten offset would hit the wrong
    // texture.
    const uint32_t firstResource = TestTools::PlainLayout()[SHADER_TYPE::Compute].firstResource;
    ForEachKernel(
        [](KernelClient& client) {
            // No raw buffers, because u0 is an image here.
            Begin(client, kItems, Usage::ThreadID, 0, 3);
            client.kernel->DeclareResource(1, SHADER_RESOURCE_TYPE::Texture2D,
                                           SHADER_RESOURCE_RETURN_TYPE::Float);
            client.kernel->DeclareSampler(0, {});
            client.kernel->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Texture2D,
                                           SHADER_RESOURCE_RETURN_TYPE::Float, false);
            // Samples with floats but stores with integers, hence r0 is written twice. Item 3
            // samples at (3.0, 1.5) on level 2 and stores into column 3 of row 1.
            client.Write(R"(
                UIntToFloat r0.x = v0.x
                Move r0.y = 1.5
                SampleLevel r1.xyzw = r0.xyxy, t1, s0, 2.0
                Move r0.x = v0.x
                Move r0.y = 1
                StoreUavTyped u0.xyzw = r0.xyyy, r1.xyzw)");
        },
        [&](KernelClient& client) {
            client.units.textures[firstResource + 1] = {};
            // Two rows of which only the second is written, so a store that loses its y would be
            // noticed.
            client.Buffer(0) = Surface::Typed({kItems, 2});
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < kItems; ++i) {
                // The sampling that the kernel should have asked for. It answers for itself which
                // components come back, so there are no texels to prepare.
                SampleRequest request{.level = TestTools::SampleLevel::Given, .texture = firstResource + 1};
                request.Set(SampleParameter::U, static_cast<float>(i))
                    .Set(SampleParameter::V, 1.5f)
                    .Set(SampleParameter::Level, 2.0f);
                // Texels have four dwords and row 1 begins after 32 texels: component 2 of item 3
                // is dword 4 * 35 + 2 = 142.
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_EQ(client.Buffer(0).Dword(4 * (kItems + i) + c), request.Component(c)) << i;
            }
        });
}

} // namespace
} // namespace OXA
