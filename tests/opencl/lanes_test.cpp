// What the lanes of one thread tell each other: sub-groups, as kernels call them.
#include "frontend/kernel_client.h"

#include <bit>

namespace OXA {
namespace {

using TestTools::KernelClient;
using TestTools::Surface;

// Each item owns 16 dwords of the buffer, hence the shift by 6 that makes its byte address below.
// The stride changes with kResults, the shift does not.
constexpr uint32_t kItems = 64, kResults = 16;

// The factor is odd, so different items get different values even after wrapping, and the + 1
// keeps item 0 from having 0, which is what an unwritten result holds.
uint32_t ValueOf(uint32_t item) { return (item + 1) * 0x9E3779B9; }

// Runs a program whose lanes leave up to sixteen results in r4 to r7. They find their value in r0.x, their
// lane in r0.y and the number of lanes in r0.z.
template <class Expect>
void ExpectResults(const std::string& text, uint32_t most, const Expect& expect, uint32_t least = 8)
{
    // Each program runs on four families, at two levels and at each width from least to most. The
    // same expect serves them all, so it has to work from the width it is given.
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Full})
            for (uint32_t width = least; width <= most; width *= 2) {
                SCOPED_TRACE(testing::Message() << "generation " << static_cast<int>(family) << ", width "
                                                << width << ", level " << static_cast<int>(level));
                KernelClient client(family);
                client.level = level;
                client.kernel->SetRequiredSimdWidth(width);
                client.DeclareItems(kItems);
                // Enough for r8 to r37, which MoveWindowsOfManyNumbers fills.
                client.kernel->DeclareTemporaryRegisters(40);
                // r1.x keeps the item's address until the stores at the end, so a test's text must
                // leave it alone; r1.y is free. Results that a program doesn't set stay 0, as in
                // the expected array.
                client.Write(R"(
                    ShiftLeft r1.x = v0.x, 6
                    LoadRaw r0.x = r1.x, u0
                    LaneIndex r0.y =
                    LaneCount r0.z =
                    Move r4.xyzw = 0
                    Move r5.xyzw = 0
                    Move r6.xyzw = 0
                    Move r7.xyzw = 0
                    )" + text);
                // Writes r4 to r7 behind each other, 16 bytes apiece, so component c of r(4 + i)
                // becomes result 4 * i + c.
                for (uint32_t i = 0; i < 4; ++i)
                    client.Write("StoreRaw u0.xyzw = r1.x, r" + std::to_string(4 + i) +
                                 ".xyzw\nAddInt r1.x = r1.x, 16");
                ASSERT_EQ(client.Compile(), ErrorCode::Success);
                client.groupSize = {kItems, 1, 1};
                client.Buffer(0) = Surface::Zeros(4 * kResults * kItems);
                std::vector<uint32_t> values(kItems * kResults);
                // The value lies where the item's own result 0 goes later. A program that reads
                // another item's value from the buffer must therefore not let that item change it.
                for (uint32_t i = 0; i < kItems; ++i)
                    values[i * kResults] = ValueOf(i);
                client.Buffer(0) = Surface::Buffer(values);
                client.mayCopyUndefined = true;
                client.Run({1, 1, 1});
                for (uint32_t i = 0; i < kItems; ++i) {
                    std::array<uint32_t, kResults> expected = {};
                    expect(i, width, expected);
                    for (uint32_t r = 0; r < kResults; ++r)
                        EXPECT_EQ(client.Buffer(0).Dword(i * kResults + r), expected[r])
                            << "item " << i << ", result " << r;
                }
            }
}

TEST(OpenCLLanes, VoteAndCount)
{
    // LaneBallot has a bit for each running lane whose operand isn't 0, so inside If and Else the
    // lanes of the other arm are missing from it. In the loop r5.w is overwritten each round and
    // keeps the mask of the item's last one.
    ExpectResults(R"(
        Move r4.x = r0.y
        Move r4.y = r0.z
        And r2.x = v0.x, 5
        LaneBallot r4.z = r2.x
        ActiveLaneMask r4.w =
        And r2.y = v0.x, 2
        If.NonZero r2.y
            LaneBallot r5.x = r2.x
            ActiveLaneMask r5.y =
        Else
            LaneBallot r5.z = r2.x
        EndIf
        Move r3.x = v0.x
        Loop
            And r3.y = r3.x, 3
            BreakConditional.Zero r3.y
            AddInt r3.x = r3.x, 1
            ActiveLaneMask r5.w =
        EndLoop)",
                  32, [](uint32_t item, uint32_t width, std::array<uint32_t, kResults>& results) {
                      const uint32_t first = item / width * width;
                      // Rebuilds a ballot from item numbers, with bit 0 for the thread's first
                      // item. For i & 5 at width 8 this gives 0xFA, as items 0 and 2 have neither
                      // bit.
                      const auto vote = [&](auto holds) {
                          uint32_t mask = 0;
                          for (uint32_t lane = 0; lane < width; ++lane)
                              mask |= uint32_t{holds(first + lane)} << lane;
                          return mask;
                      };
                      results = {item % width, width, vote([](uint32_t i) { return (i & 5) != 0; }),
                                 ~0u >> (32 - width)};
                      // The results of the arm not taken stay 0, the start value of r5.
                      if (item & 2) {
                          results[4] = vote([](uint32_t i) { return (i & 2) && (i & 5); });
                          results[5] = vote([](uint32_t i) { return (i & 2) != 0; });
                      } else {
                          results[6] = vote([](uint32_t i) { return !(i & 2) && (i & 5); });
                      }
                      // The last round of an item finds those that have as many.
                      const uint32_t rounds = -item & 3;
                      // Items with 1, 2, 3 in their low bits go round 3, 2, 1 times. Item 2 leaves
                      // after its second round, which items 1 and 2 of every four reach, so at
                      // width 8 it sees 0x66.
                      if (rounds != 0)
                          results[7] = vote([&](uint32_t i) { return (-i & 3) >= rounds; });
                  });
}

TEST(OpenCLLanes, ReadEachOther)
{
    // LaneRead takes the number of a lane, and LaneReadRelative a distance from the own one, going
    // on in the second operand behind the thread's end. In the loop lanes add up pairs, then
    // fours, then eights, as r3.x doubles; after three rounds at width 8 each holds the sum of the
    // whole thread.
    ExpectResults(R"(
        ExclusiveOr r2.x = r0.y, 3
        LaneRead r4.x = r0.x, r2.x
        LaneRead r4.y = r0.x, 5
        LaneRead16 r4.z = r0.x, r2.x
        LaneRead8 r4.w = r0.x, r2.x
        Not r2.y = r0.x
        LaneReadRelative r5.x = r0.x, r2.y, 3
        LaneReadRelative16 r5.y = r0.x, r2.y, r0.z
        LaneReadRelative8 r5.z = r0.x, r2.y, 0
        LaneRead r6.xyzw = r0.xxyz, r2.x
        Move r3.x = 1
        Move r5.w = r0.x
        Loop
            CompareUInt.Less r3.y = r3.x, r0.z
            BreakConditional.Zero r3.y
            ExclusiveOr r3.y = r0.y, r3.x
            LaneRead r3.z = r5.w, r3.y
            AddInt r5.w = r5.w, r3.z
            ShiftLeft r3.x = r3.x, 1
        EndLoop)",
                  16, [](uint32_t item, uint32_t width, std::array<uint32_t, kResults>& results) {
                      const uint32_t first = item / width * width, lane = item % width;
                      const uint32_t other = ValueOf(first + (lane ^ 3));
                      // At width 8, lane 6 plus 3 is 9, so it gets the inverted value of lane 1,
                      // whose item is item + 3 - 8.
                      const uint32_t next = lane + 3 < width ? ValueOf(item + 3) : ~ValueOf(item + 3 - width);
                      uint32_t sum = 0;
                      for (uint32_t i = 0; i < width; ++i)
                          sum += ValueOf(first + i);
                      // A distance as large as the width reaches the same lane of the second
                      // operand, so result 5 is the own value inverted. A distance of 0 leaves the
                      // own value as it is.
                      results = {other,
                                 ValueOf(first + 5),
                                 other & 0xFFFF,
                                 other & 0xFF,
                                 next,
                                 ~ValueOf(item) & 0xFFFF,
                                 ValueOf(item) & 0xFF,
                                 sum,
                                 other,
                                 other,
                                 lane ^ 3,
                                 width};
                  });
}

// Sixteen lanes of two values that stand one behind the other.
TEST(OpenCLLanes, MoveAWindow)
{
    // Starts at width 16, because the windows are laid over sixteen lanes. At 32 each half has a
    // window of its own, which is why the lane is taken modulo 16 below while the lane numbers
    // still run to 31.
    ExpectResults(
        R"(
        Not r2.x = r0.x
        LaneWindow r4.x = r0.x, r2.x, 0
        LaneWindow r4.y = r0.x, r2.x, 3
        LaneWindow r4.z = r0.x, r2.x, 15
        LaneWindow r4.w = r0.x, r2.x, 16
        LaneWindow r5.x = r0.x, r2.x, 20
        LaneWindow r5.yz = r0.yyxx, r2.x, 1
        LaneWindow r5.w = r0.z, r0.z, 13
        AddInt r5.w = r5.w, 1
        And r1.y = r0.y, 2
        AddInt r6.x = r0.y, 9
        If.NonZero r1.y
            LaneWindow r6.x = r0.x, r2.x, 6
        EndIf)",
        32,
        [](uint32_t item, uint32_t width, std::array<uint32_t, kResults>& results) {
            // With a start of 3, item 5 gets the value of item 8. Item 14 reaches place 17, which
            // is place 1 of the second operand: the inverted value of item 1.
            const auto from = [&](uint32_t first) {
                const uint32_t lane = item % 16 + first;
                return lane < 16 ? ValueOf(item + first) : ~ValueOf(item + first - 16);
            };
            // A start of 16 gives just the second operand, and for 20 the same is expected as for
            // 0.
            results = {from(0), from(3), from(15), from(16), from(0)};
            // The first operand is the lane number here and the second the inverted value, so lane
            // 15 of a half gets a value of the other kind.
            results[5] = item % 16 == 15 ? from(1) : item % width + 1;
            results[6] = from(1);
            results[7] = width + 1;
            // Lanes in the branch also read from lanes outside it: lane 2 with a start of 6 takes
            // its value from lane 8, which skips the If.
            results[8] = item & 2 ? from(6) : item % width + 9;
        },
        16);
}

// Some of these numbers lie in the last register, behind which a window must not read.
TEST(OpenCLLanes, MoveWindowsOfManyNumbers)
{
    constexpr uint32_t kVectors = 30, kFirst = 8, kStart = 3;
    std::string numbers, windows;
    // All 120 numbers are made before the first window reads one, and each vector is added to r5
    // only behind its own windows. So they have to be held at the same time, up to the last
    // register.
    for (uint32_t i = 0; i < kVectors; ++i) {
        const std::string vector = "r" + std::to_string(kFirst + i);
        numbers += "MultiplyUInt null, " + vector + " = r0.x, (" + std::to_string(4 * i + 1) + ", " +
                   std::to_string(4 * i + 2) + ", " + std::to_string(4 * i + 3) + ", " +
                   std::to_string(4 * i + 4) + ")\n";
        // Both operands are the same number, so the window wraps round within the thread's eight
        // lanes.
        for (const char* component : {".x", ".y", ".z", ".w"})
            windows += "LaneWindow r2.x = " + vector + component + ", " + vector + component + ", " +
                       std::to_string(kStart) + "\nAddInt r4.x = r4.x, r2.x\n";
        windows += "AddInt r5 = r5, " + vector + "\n";
    }
    ExpectResults(
        numbers + windows, 8, [](uint32_t item, uint32_t width, std::array<uint32_t, kResults>& results) {
            constexpr uint32_t kNumbers = 4 * kVectors;
            const uint32_t lane = item % width;
            // The factors 1 to 120 add up to 120 * 121 / 2 = 7260. Item 6 reads lane (6 + 3) % 8 =
            // 1, so it expects ValueOf(1) * 7260, modulo 2 to the 32nd.
            results[0] = ValueOf(item - lane + (lane + kStart) % width) * (kNumbers * (kNumbers + 1) / 2);
            for (uint32_t c = 0; c < 4; ++c)
                for (uint32_t i = 0; i < kVectors; ++i)
                    results[4 + c] += ValueOf(item) * (4 * i + c + 1);
        });
}

// Only some lanes use the answer, and the others go first.
TEST(OpenCLLanes, AnswerBeforeTheyPart)
{
    // Only the Else arm uses r3, so a compiler may want to compute it there. By then the lanes
    // asked have gone the other way: at width 8 the ballot would see lanes 0 to 3 alone and give
    // 0x0C, not 0xCC.
    ExpectResults(R"(
        MultiplyAddUInt r2.x = v0.x, 7, 5
        ExclusiveOr r2.y = r0.y, 4
        LaneRead r3.x = r2.x, r2.y
        Not r2.z = r2.x
        LaneReadRelative r3.y = r2.x, r2.z, 4
        And r2.w = v0.x, 2
        LaneBallot r3.z = r2.w
        And r1.y = r0.y, 4
        If.NonZero r1.y
            MultiplyAddUInt r4.x = v0.x, 3, 1
            ExclusiveOr r4.y = r4.x, r0.x
            CompareUInt.Less r4.z = r4.y, r4.x
            AddInt r4.w = r4.y, r4.z
        Else
            Move r4.xyz = r3
        EndIf)",
                  16, [](uint32_t item, uint32_t width, std::array<uint32_t, kResults>& results) {
                      // A comparison that holds gives all ones, so adding isLess takes 1 away.
                      const uint32_t lane = item % width, own = item * 3 + 1, mixed = own ^ ValueOf(item),
                                     isLess = mixed < own ? ~0u : 0;
                      if (lane & 4)
                          results = {own, mixed, isLess, mixed + isLess};
                      else
                          results = {(item + 4) * 7 + 5, (item + 4) * 7 + 5, width == 8 ? 0xCCu : 0xCCCCu};
                  });
}

// What is the same for all of them, the last one has, too.
TEST(OpenCLLanes, ReadWhatAllShare)
{
    // Every thread loads dword 0, perhaps after item 0 has stored its results. Keeping r0.x in
    // r4.x makes item 0 write back the value it found, so the load gives the same at any time.
    ExpectResults(R"(
        Move r4.x = r0.x
        LoadRaw r2.x = 0, u0
        AddInt r2.y = r0.z, -1
        And r2.y = r2.y, r2.x
        MultiplyUInt null, r2.z = r2.x, 3
        LaneRead r4.y = r2.z, r2.y
        LaneReadRelative r4.z = r2.z, r2.x, r2.y
        And r2.w = r4.y, 4
        LoadRaw r4.w = r2.w, u0.x)",
                  16, [](uint32_t item, uint32_t width, std::array<uint32_t, kResults>& results) {
                      // The low bits of ValueOf(0) are 0xB9, so the distance is 1 at width 8 and 9
                      // at width 16. At width 8 only lane 7 reads past the end and gets the plain
                      // value instead of its triple.
                      const uint32_t shared = ValueOf(0), distance = shared & (width - 1);
                      const bool isBehind = item % width + distance >= width;
                      results = {ValueOf(item), 3 * shared, isBehind ? shared : 3 * shared, shared};
                  });
}

// Which thread of its group it is, and what the hardware says of the place where it runs.
TEST(OpenCLLanes, KnowTheirThread)
{
    TestTools::ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(4);
            // Two rows of four dwords per item, 32 bytes apart. p0 is false only in y for items 0
            // to 2, so these keep the 100 there; r1.w is written by none and keeps it everywhere.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 5
                AddInt r0.y = r0.x, 16
                Move r1 = 100
                CompareUInt.GreaterEqual p0 = v0.x, (0, 3, 0, 0)
                ReadThreadField r1.x =
                (p0) ReadStateBits13To14 r1.yz =
                ReadStateBit12 r2.x =
                ReadStateBits8To11 r2.y =
                ReadStateBits0To2 r2.zw =
                StoreRaw u0 = r0.x, r1
                StoreRaw u0 = r0.y, r2)");
        },
        [](KernelClient& client) {
            client.RunItems(kItems, 32);
            constexpr uint32_t kState = TestTools::kStateOfThread;
            const bool isOld = client.family <= RenderCoreFamily::FamB;
            // The names of the instructions give the bits of the two older families. On later ones
            // the upper field starts at bit 14, and the middle one is two bits wide, 12 and 13.
            const uint32_t high = isOld ? kState >> 13 & 3 : kState >> 14 & 3,
                           middle = isOld ? kState >> 12 & 1 : kState >> 12 & 3;
            for (uint32_t i = 0; i < kItems; ++i) {
                const uint32_t expected[] = {i / client.width, i < 3 ? 100 : high, high,       100,
                                             middle,           kState >> 8 & 15,   kState & 7, kState & 7};
                for (uint32_t r = 0; r < std::size(expected); ++r)
                    EXPECT_EQ(client.Buffer(0).Dword(8 * i + r), expected[r])
                        << "item " << i << ", result " << r;
            }
        });
}

// By their numbers. The first one has the thread's header, whose second dword says which group it is.
TEST(OpenCLLanes, ReadRegistersOfTheHardware)
{
    // More than one group is needed to see the group's number change. v0.x counts on through all
    // groups, so each item has its own 16 bytes.
    constexpr uint32_t kGroups = 3;
    TestTools::ForEachKernel(
        [](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(kItems, 1, 1);
            client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareTemporaryRegisters(2);
            // Each lane reads its own dword of the register. Only odd items do the second read,
            // under p0, while even ones keep 100 in r1.w.
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 4
                Move r1 = 100
                And r0.y = v0.x, 1
                CompareInt.NotEqual p0 = r0.y, 0
                ReadFixedRegister r1.x = 0
                (p0) ReadFixedRegister r1.w = 0
                ReadControlRegister r1.y = 0
                ReadFlagRegister r1.z = 1
                StoreRaw u0 = r0.x, r1)");
        },
        [](KernelClient& client) {
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Zeros(16 * kItems * kGroups);
            client.Run({kGroups, 1, 1});
            for (uint32_t i = 0; i < kItems * kGroups; ++i) {
                uint32_t results[4];
                for (uint32_t r = 0; r < 4; ++r)
                    results[r] = client.Buffer(0).Dword(4 * i + r);
                EXPECT_EQ(results[3], i % 2 ? results[0] : 100) << i;
                // The control register holds the same for every lane and thread, so item 0's
                // reading serves as the expected value.
                EXPECT_EQ(results[1], client.Buffer(0).Dword(1)) << i;
                // Lane 1 of a group's first thread reads the second dword of register 0: item 1
                // finds 0, item 65 finds 1, item 129 finds 2.
                if (i % kItems == 1) {
                    EXPECT_EQ(results[0], i / kItems);
                }
            }
        });
}

} // namespace
} // namespace OXA
