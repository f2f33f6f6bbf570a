// Compute shaders as OpenGL's driver meets them: from its calls to groups of threads that run.
#include "frontend/compute_client.h"
#include "shared/platform.h"
#include "shared/random_programs.h"

#include <cstring>
#include <numeric>
#include <random>

namespace OXA {
namespace {

using TestTools::ComputeClient;
using TestTools::kFamilies;
using TestTools::Surface;
using Mask = SHADER_MASK;
using Size = ComputeClient::Size;
using Usage = SHADER_USAGE;

// The three channels of an input that has one number for each dimension. Inputs with a single
// number, such as the flattened index, use X alone.
constexpr Mask kXYZ = Mask::X | Mask::Y | Mask::Z;

// Gives the lanes of a group or the groups of a dispatch; a length of 0 makes the whole product 0.
constexpr uint32_t Product(const Size& size) { return size[0] * size[1] * size[2]; }

// Compiles for every generation and level, and for an early and a late revision of the chips.
template <class Write, class Expect>
void ForEachClient(const Size& groupSize, const Write& write, const Expect& expect,
                   const ComputeClient::InputState* state = nullptr)
{
    // Each combination gets a client of its own, so no program, buffer or view is left over from
    // the one before. A failed ASSERT returns from this function only: it skips the remaining
    // combinations, while the calling test goes on with its next case.
    for (const RenderCoreFamily family : kFamilies)
        for (const uint16_t revision : {0, 9})
            for (const OPTIMIZER_LEVEL level :
                 {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full}) {
                SCOPED_TRACE(testing::Message()
                             << "generation " << static_cast<int>(family) << ", revision " << revision
                             << ", level " << static_cast<int>(level) << ", group " << groupSize[0] << 'x'
                             << groupSize[1] << 'x' << groupSize[2]);
                ComputeClient client(family, groupSize, revision);
                ASSERT_TRUE(client.isCreated);
                // The callback writes the program and usually fills the buffers too. They stay in
                // the client through Compile, until expect runs the program and reads them.
                write(client);
                // A null state is handed on as it is, so by default the programs compile without
                // any input state from a driver.
                ASSERT_TRUE(client.Compile(state, level));
                expect(client);
            }
}

// The numbers of threads may have a sign, whatever reads them.
TEST(OpenGLCompute, TakesNegativeNumbersApart)
{
    // The first form puts the four bytes in four channels of one register, the second in four
    // registers from which they are gathered in r1. Both must leave the same r1 for the shared
    // StoreRaw.
    for (const char* apart : {"UnpackBytes r1.x, r1.y, r1.z, r1.w = -thread0.x",
                              "UnpackBytes r1.x, r2.x, r3.x, r4.x = -thread0.x\n"
                              "Move r1.y = r2.x\nMove r1.z = r3.x\nMove r1.w = r4.x"}) {
        SCOPED_TRACE(apart);
        ForEachClient(
            {8, 1, 1},
            [apart](ComputeClient& client) {
                client.DeclareInput(0, Usage::ThreadID, kXYZ);
                client.program->DeclareUAVRaw(0, false);
                for (uint32_t i = 0; i < 5; ++i)
                    client.program->DeclareTemporaryRegister(i);
                // Each lane has 16 bytes to itself, one dword for each of the four bytes it takes
                // apart.
                client.Write("ShiftLeft r0.x = v0.x, 4\n" + std::string(apart) + "\nStoreRaw u0 = r0.x, r1");
            },
            [](ComputeClient& client) {
                client.Buffer(0) = Surface::Zeros(16 * 8);
                client.Run({1, 1, 1});
                // Dword i belongs to lane i / 4 and holds byte i % 4 of the negated lane number.
                // Lane 3 has -3, which is 0xFFFFFFFD, so dword 12 is 0xFD and dwords 13 to 15 are
                // 0xFF. Only lane 0 has zeros throughout.
                for (uint32_t i = 0; i < 32; ++i)
                    EXPECT_EQ(client.Buffer(0).Dword(i), -(i / 4) >> i % 4 * 8 & 0xFF) << i;
            });
    }
}

// They are no floats, which would be rounded.
TEST(OpenGLCompute, CopiesIntegersOfLessPrecision)
{
    // Programs compute r1.x from the lane's number in r2.x, the last bit of which is in r0.x.
    struct Case
    {
        const char* text;
        uint32_t (*expected)(uint32_t lane);
    };
    // Every half value here fits in 16 bits, so the results must be exact. In the second case lane
    // 3 swaps: r2.y becomes 103 and r1.x 7, their sum is 110, and 110 | 103 << 8 makes 26478. Even
    // and odd lanes take different paths in most cases, so a write that ignores the condition
    // shows in half of the lanes.
    constexpr Case kCases[] = {
        {"Move half r1.x = 77\nIf.NonZero r0.x\nAddInt half r2.x = r2.x, 100\n"
         "ConditionalMove.NonZero half r1.x = v0.x, half r2.x, 3\nEndIf",
         [](uint32_t i) { return i % 2 ? i + 100 : 77; }},
        {"AddInt half r2.x = r2.x, 100\nSwapConditional half r1.x, half r2.y = r0.x, half r2.x, 7\n"
         "AddInt r1.x = half r1.x, half r2.y\nShiftLeft half r2.y = half r2.y, 8\nOr r1.x = r1.x, half r2.y",
         [](uint32_t i) { return (i + 107) | (i % 2 ? i + 100 : 7) << 8; }},
        {"MoveUInt half r1.x = r2.x\nIf.NonZero r0.x\nMoveUInt half r1.x = 32000\nEndIf\n"
         "MoveUInt r1.x = half r1.x",
         [](uint32_t i) { return i % 2 ? 32000 : i; }},
        {"AddInt half r1.x = r2.x, 1000\nCompareUInt.Equal p0.x = r0.x, 0\n(p0.x) Move half r1.x = half r2.x",
         [](uint32_t i) { return i % 2 ? i + 1000 : i; }},
        {"Move half x0[0].x = half r2.x\nMove half x0[1].x = 5000\nMove half r1.x = half x0[r0.x].x",
         [](uint32_t i) { return i % 2 ? 5000 : i; }},
        {"AddInt half r1.x = r2.x, 1000\nLaneRead half r1.x = half r1.x, 3", [](uint32_t) { return 1003u; }},
        // Beside a float that is rounded
        {"UIntToFloat half r1.y = r2.x\nAddInt half r1.x = r2.x, 300\nIf.NonZero r0.x\n"
         "Move half r1.xy = half r1.yx\nMove half r1.xy = half r1.yx\nEndIf\n"
         "FloatToUInt half r1.y = half r1.y\nAddInt r1.x = half r1.x, half r1.y",
         [](uint32_t i) { return 2 * i + 300; }},
        {"Call #0", [](uint32_t i) { return i % 2 ? 900u : i; }},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.text);
        ForEachClient(
            {16, 1, 1},
            [&](ComputeClient& client) {
                client.DeclareInput(0, Usage::ThreadID);
                client.program->DeclareUAVRaw(0, false);
                client.program->DeclareTemporaryRegisters(4);
                // Two elements suffice, as the case that uses x0 picks one by r0.x, which is 0 or
                // 1.
                client.program->DeclareIndexedTemporaryArray(0, 2);
                // The order matters: the case's text runs while r0.x is still the last bit, and
                // only then does r0.x become the lane's byte address. The first Return keeps the
                // main program from running on into the subroutine, which follows every case but
                // is reached only by the one with the Call.
                client.Write("And r0.x = v0.x, 1\nMove r2.x = v0.x\n" + std::string(c.text) +
                             "\nShiftLeft r0.x = v0.x, 2\nStoreRaw u0.x = r0.x, half r1.x\nReturn\n"
                             "Label #0\nMove half r1.x = half r2.x\nIf.NonZero r0.x\nMove half r1.x = 900\n"
                             "EndIf\nReturn");
            },
            [&](ComputeClient& client) {
                client.Buffer(0) = Surface::Zeros(4 * 16);
                client.Run({1, 1, 1});
                for (uint32_t i = 0; i < 16; ++i)
                    ASSERT_EQ(client.Buffer(0).Dword(i), c.expected(i)) << i;
            });
    }
}

// Each lane writes the same value to its place among all that are dispatched.
TEST(OpenGLCompute, KnowsWhereEachLaneStands)
{
    struct Case
    {
        const char* what;
        Usage usage;
        Mask channels;
        // Takes the lane's place in its group, the group's place in the dispatch and the size of a
        // group, and returns what the given channel of the input must hold.
        uint32_t (*expected)(const Size& lane, const Size& group, const Size& size, uint32_t channel);
    };
    const Case cases[] = {
        {"place in the group", Usage::ThreadIDInGroup, kXYZ,
         [](const Size& lane, const Size&, const Size&, uint32_t c) { return lane[c]; }},
        {"group", Usage::ThreadGroupID, kXYZ,
         [](const Size&, const Size& group, const Size&, uint32_t c) { return group[c]; }},
        {"place among all", Usage::ThreadID, kXYZ,
         [](const Size& lane, const Size& group, const Size& size, uint32_t c) {
             // With groups 5 wide, lane 3 of group 1 stands at 1 * 5 + 3 = 8.
             return group[c] * size[c] + lane[c];
         }},
        {"index", Usage::FlattenedThreadIDInGroup, Mask::X,
         [](const Size& lane, const Size&, const Size& size, uint32_t) {
             // X runs fastest, then y. In a group of 5 x 3 x 2, lane {1, 2, 1} has the index (1 *
             // 3 + 2) * 5 + 1 = 26.
             return (lane[2] * size[1] + lane[1]) * size[0] + lane[0];
         }},
        {"number of groups", Usage::ThreadGroupCount, kXYZ,
         [](const Size&, const Size&, const Size&, uint32_t c) { return 2 + c % 2; }},
    };
    // These must stay in step with the case for the number of groups above, which computes 2, 3, 2
    // as 2 + c % 2.
    const Size groups = {2, 3, 2};
    // Drivers may send the place where the GPU has the numbers of groups. A switch is any byte but 0.
    ComputeClient::InputState state;
    reinterpret_cast<uint8_t&>(state.usesSecondOffset) = 0xFF;
    // Groups of 8, 30, 64, 24 and 64 lanes, some of which fill no whole number of threads. Those
    // wider than 4 are compiled with the state and the others without, so that both ways are run.
    for (const Size& size : {Size{8, 1, 1}, Size{5, 3, 2}, Size{4, 16, 1}, Size{1, 1, 24}, Size{64, 1, 1}})
        for (const Case& test : cases)
            ForEachClient(
                size,
                [&](ComputeClient& client) {
                    client.DeclareInput(0, test.usage, test.channels);
                    // The address comes from this second input, whatever the first one is. When
                    // the case tests ThreadID itself, the same usage is declared twice.
                    client.DeclareInput(1, Usage::ThreadID, kXYZ);
                    client.program->DeclareUAVRaw(0, false);
                    client.program->DeclareTemporaryRegisters(2);
                    // The dispatch is seen as one box of lanes, and the address is ((z * height +
                    // y) * width + x) * 16. For groups of 5 x 3 x 2, width is 10 and height 9, so
                    // the lane at {7, 4, 1} writes at (13 * 10 + 7) * 16 = 2192.
                    const std::string width = std::to_string(groups[0] * size[0]);
                    const std::string height = std::to_string(groups[1] * size[1]);
                    client.Write("MultiplyAddUInt r0.x = v1.z, " + height + ", v1.y\n" +
                                 "MultiplyAddUInt r0.x = r0.x, " + width + ", v1.x\n" +
                                 "ShiftLeft r0.x = r0.x, 4\n" + "StoreRaw u0." +
                                 (test.channels == Mask::X ? "x" : "xyz") + " = r0.x, v0");
                    client.Buffer(0) = Surface::Zeros(16 * Product(groups) * Product(size));
                },
                [&](ComputeClient& client) {
                    SCOPED_TRACE(test.what);
                    client.Run(groups);
                    // Place goes up in the same order as the program's addresses, x fastest.
                    // Mismatches are counted and reported once, since a broken input could
                    // otherwise fail for thousands of lanes.
                    uint32_t place = 0, wrong = 0;
                    for (uint32_t z = 0; z < groups[2] * size[2]; ++z)
                        for (uint32_t y = 0; y < groups[1] * size[1]; ++y)
                            for (uint32_t x = 0; x < groups[0] * size[0]; ++x, ++place)
                                for (uint32_t c = 0; c < (test.channels == Mask::X ? 1 : 3); ++c)
                                    wrong += client.Buffer(0).Dword(4 * place + c) !=
                                             test.expected({x % size[0], y % size[1], z % size[2]},
                                                           {x / size[0], y / size[1], z / size[2]}, size, c);
                    EXPECT_EQ(wrong, 0u);
                },
                size[0] > 4 ? &state : nullptr);
}

// Threads bring only the numbers that the program asks for, and put those of small groups side by side.
TEST(OpenGLCompute, KnowsWhatItAsksFor)
{
    for (const uint32_t seed : TestTools::Seeds(64)) {
        // This generator turns a seed of 0 into 1, so without the addition seeds 0 and 1 would
        // give the same program.
        std::minstd_rand random(seed + 1);
        const auto below = [&](uint32_t end) { return static_cast<uint32_t>(random() >> 4) % end; };
        Size size = {1, 1, 1};
        // The limit is what the lengths chosen so far leave of 1024 lanes, as this length is still
        // 1 when the product is taken. After 40 and 25, 1024 / 1000 leaves 1 for the third. A
        // third of the lengths stay 1 without a draw.
        for (uint32_t& length : size)
            if (below(3) != 0)
                length = 1 + below(std::min(1024 / Product(size), 40u));
        const bool hasIndex = below(2) != 0;
        // Bit i of both stands for dimension i. A set bit in asked means that the program reads
        // this number, and the same bit in among chooses ThreadID in v1 over ThreadIDInGroup in
        // v0.
        const uint32_t asked = below(8), among = below(8); // all, or those of the group
        const Size group = {3, 5, 7};

        // Lanes with the same numbers write the same.
        std::string text = "Move r0.xyzw = 0\nMove r1.x = 0\n";
        // Counts the distinct slots that lanes write to. If nothing is asked for, it stays 1 and
        // all lanes write the same zeros to slot 0.
        uint32_t places = 1;
        for (uint32_t i = 0; i < 3; ++i) {
            if (!(asked >> i & 1))
                continue;
            const std::string c = std::string(".") + "xyz"[i], number = "r0" + c;
            // A number from ThreadID is brought back to the group by taking off the group's first
            // lane. In y, with a length of 5 and group 5, that is 25, so 28 becomes 3. Both inputs
            // thus lead to the same expected values.
            text += among >> i & 1
                        ? "AddInt " + number + " = v1" + c + ", -" + std::to_string(group[i] * size[i]) + "\n"
                        : "Move " + number + " = v0" + c + "\n";
            // Builds the slot digit by digit from the dimensions asked for, with the later ones
            // running faster. If x and z are asked for in a group of 4 x 2 x 3, the slot is x * 3
            // + z, there are 12 of them, and the two lanes that differ only in y share one.
            text += "MultiplyAddUInt r1.x = r1.x, " + std::to_string(size[i]) + ", " + number + "\n";
            places *= size[i];
        }
        // The index tells all lanes apart, so it replaces the slot computed above and each lane
        // gets one of its own.
        if (hasIndex) {
            text += "Move r0.w = v2.x\nMove r1.x = v2.x\n";
            places = Product(size);
        }
        text += "ShiftLeft r1.x = r1.x, 4\nStoreRaw u0.xyzw = r1.x, r0";

        ForEachClient(
            size,
            [&](ComputeClient& client) {
                // The casts need x, y and z to be the lowest three bits of the mask, in the order
                // of the dimensions. Either mask may be empty, when no number is read from that
                // input.
                client.DeclareInput(0, Usage::ThreadIDInGroup, static_cast<Mask>(asked & ~among));
                client.DeclareInput(1, Usage::ThreadID, static_cast<Mask>(asked & among));
                if (hasIndex)
                    client.DeclareInput(2, Usage::FlattenedThreadIDInGroup);
                client.program->DeclareUAVRaw(0, false);
                client.program->DeclareTemporaryRegisters(2);
                client.Write(text);
                // No expected value reaches ~0, as all are below 1024, so a slot that no lane
                // wrote is noticed.
                client.Buffer(0) = Surface::Buffer(std::vector<uint32_t>(4 * places, ~0u));
            },
            [&](ComputeClient& client) {
                client.RunGroup(group, group);
                for (uint32_t index = 0; index < Product(size); ++index) {
                    // Undoes the flattening, with x fastest: in a group of 5 x 3 x 2, index 26
                    // gives {1, 2, 1}.
                    const Size lane = {index % size[0], index / size[0] % size[1], index / size[0] / size[1]};
                    std::array<uint32_t, 4> expected = {0, 0, 0, hasIndex ? index : 0};
                    uint32_t place = 0;
                    // Must fold the dimensions in the same order as the program's MultiplyAddUInt,
                    // or the check would look in another lane's slot.
                    for (uint32_t i = 0; i < 3; ++i)
                        if (asked >> i & 1)
                            place = place * size[i] + (expected[i] = lane[i]);
                    for (uint32_t i = 0; i < 4; ++i)
                        ASSERT_EQ(client.Buffer(0).Dword(4 * (hasIndex ? index : place) + i), expected[i])
                            << "program " << seed << ", lane " << index << " " << i << "\n"
                            << text;
                }
            });
    }
}

// Every thread reads what the others wrote: a sum over all lanes up to its own.
TEST(OpenGLCompute, AddsUpInTheMemoryOfTheGroup)
{
    for (const uint32_t lanes : {16u, 64u, 256u}) {
        // Lane i starts with i * i + 1 and stores it in the group's memory. The first Synchronise
        // is needed before any lane reads a neighbour's value.
        std::string text = R"(
            ShiftLeft r0.x = v0.x, 2
            MultiplyAddUInt r1.x = v0.x, v0.x, 1
            StoreRaw g1.x = r0.x, r1.x
            Synchronise.group.shared)";
        // Sums by doubling: before a step, a lane holds the sum of the last step values up to its
        // own, and it adds the sum of the lane that many places back. Lane 5 covers 4 to 5, then 2
        // to 5, then 0 to 5, which is 61. Lanes below step skip the load, whose address would be
        // negative. One Synchronise makes the new sums visible to the next step; the one before
        // the store keeps them from replacing old ones that others still have to read.
        for (uint32_t step = 1; step < lanes; step *= 2)
            text += R"(
            IfCompareUInt.GreaterEqual v0.x, )" +
                    std::to_string(step) + R"(
                AddInt r0.y = r0.x, -)" +
                    std::to_string(4 * step) + R"(
                LoadRaw r0.z = r0.y, g1.x
                AddInt r1.x = r1.x, r0.z
            EndIf
            Synchronise.group.shared
            StoreRaw g1.x = r0.x, r1.x
            Synchronise.group.shared)";
        text += R"(
            LoadRaw r1.x = r0.x, g1.x
            StoreRaw u0.x = r0.x, r1.x)";
        ForEachClient(
            {lanes, 1, 1},
            [&](ComputeClient& client) {
                client.DeclareInput(0, Usage::FlattenedThreadIDInGroup);
                client.program->DeclareUAVRaw(0, false);
                // The program never touches g0. It is there so that g1 has to share the memory
                // with another block, whose 10 bytes are no whole number of dwords.
                client.program->DeclareTGSMRaw(0, 10, 4);
                client.program->DeclareTGSMRaw(1, 4 * lanes, 16);
                client.program->DeclareTemporaryRegisters(2);
                client.Write(text);
                client.Buffer(0) = Surface::Zeros(4 * lanes);
            },
            [&](ComputeClient& client) {
                client.Run({1, 1, 1});
                // A group that fits in one thread has no other threads to wait for, so the flag
                // must be off although the program synchronises.
                EXPECT_EQ(client.output->core->waitsForThreads, lanes > client.Width());
                std::vector<uint32_t> expected;
                for (uint32_t i = 0, sum = 0; i < lanes; ++i)
                    expected.push_back(sum += i * i + 1);
                EXPECT_EQ(client.Buffer(0).Dwords(), expected);
            });
    }
}

// Threads read what others of their group wrote. A complete fence goes to the sampler, too.
TEST(OpenGLCompute, WaitsForWhatTheGroupWrote)
{
    for (const char* scope : {"group.uavs", "group.allUavs.fence", "group.shared.uavs.allUavs.ordered.fence"})
        for (const uint32_t lanes : {8u, 64u, 1024u}) {
            SCOPED_TRACE(testing::Message() << scope << ", " << lanes << " lanes");
            ForEachClient(
                {lanes, 1, 1},
                [&](ComputeClient& client) {
                    client.DeclareInput(0, Usage::FlattenedThreadIDInGroup);
                    client.program->DeclareUAVRaw(0, false);
                    client.program->DeclareUAVRaw(1, false);
                    client.program->DeclareTemporaryRegisters(2);
                    // The exclusive or mirrors the address, so each lane reads what the lane at
                    // the other end wrote. Of 8 lanes, lane 2 reads at 8 ^ 28 = 20, where lane 5
                    // stored its number. This works only while the number of lanes is a power of
                    // two.
                    client.Write("ShiftLeft r0.x = v0.x, 2\nStoreRaw u0.x = r0.x, v0.x\nSynchronise." +
                                 std::string(scope) + "\nExclusiveOr r0.y = r0.x, " +
                                 std::to_string(4 * (lanes - 1)) +
                                 "\nLoadRaw r1.x = r0.y, u0.x\nStoreRaw u1.x = r0.x, r1.x");
                    client.Buffer(0) = client.Buffer(1) = Surface::Zeros(4 * lanes);
                },
                [&](ComputeClient& client) {
                    client.Run({1, 1, 1});
                    std::vector<uint32_t> expected;
                    // The test comes before the decrement, so the unsigned counter gives lanes - 1
                    // down to 0 and ends without wrapping inside the loop.
                    for (uint32_t i = lanes; i-- > 0;)
                        expected.push_back(i);
                    EXPECT_EQ(client.Buffer(1).Dwords(), expected);
                });
        }
}

// Images have two ways to their texels, and one of them is the sampler's, which needs a fence to see what was
// written before. Neither sees what is written later, however long the place or the data takes.
TEST(OpenGLCompute, ReadsTexelsInTheirTurn)
{
    constexpr uint32_t kLanes = 8, kOld = 100;
    struct Case
    {
        const char* text;
        // Lane i must read first + i: kOld if the read comes before the store, 0 if it comes after
        // a store of the lane's own number.
        uint32_t first; // of what the lanes read
    };
    // In the first case the read's place is known late and the store could overtake it; in the
    // second the store's place is late. Both must read the old texel and not 7. In the third the
    // stored data is late, and the read has to wait for it.
    for (const std::string read : {"LoadTexelUav", "LoadUavTyped"})
        for (const Case& test : {Case{" r2.x = r1.xxxx, u0\nStoreUavTyped u0 = v0.x, 7", kOld},
                                 Case{" r2.x = v0.xxxx, u0\nStoreUavTyped u0 = r1.x, 7", kOld},
                                 Case{" r2.x = v0.xxxx, u0", 0}}) {
            // Only a read by LoadTexelUav that follows a store gets a Synchronise. LoadUavTyped
            // must see the store without one.
            const bool isBehind = test.first == 0, isFenced = read == "LoadTexelUav";
            SCOPED_TRACE(read + test.text);
            ForEachClient(
                {kLanes, 1, 1},
                [&](ComputeClient& client) {
                    client.DeclareInput(0, Usage::ThreadID);
                    client.program->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Buffer,
                                                    SURFACE_FORMAT::Undeclared, {},
                                                    SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
                    for (const uint32_t uav : {1, 2})
                        client.program->DeclareUAVRaw(uav, false);
                    client.program->DeclareTemporaryRegisters(3);
                    // Buffer u1 holds 0 to 7, so r1.x equals v0.x, but the program learns that
                    // only when the load returns. This is what makes a place or data late without
                    // changing the expected result.
                    client.Write("ShiftLeft r0.x = v0.x, 2\nLoadRaw r1.x = r0.x, u1\n" +
                                 std::string(isBehind ? "StoreUavTyped u0 = v0.x, r1.x\n" : "") +
                                 (isBehind && isFenced ? "Synchronise.allUavs.fence\n" : "") + read +
                                 test.text + "\nStoreRaw u2.x = r0.x, r2.x");
                    client.Buffer(0) = Surface::Typed({kLanes}, 4);
                    std::vector<uint32_t> numbers(kLanes), old;
                    std::iota(numbers.begin(), numbers.end(), 0);
                    for (uint32_t i = 0; i < kLanes; ++i)
                        old.insert(old.end(), 4, kOld + i);
                    // Only the bytes are replaced, and the typed surface keeps its description.
                    // Each texel is four dwords, all of them kOld plus the lane's number.
                    client.Buffer(0).bytes = Surface::Buffer(old).bytes;
                    client.Buffer(1) = Surface::Buffer(numbers);
                    client.Buffer(2) = Surface::Zeros(4 * kLanes);
                },
                [&](ComputeClient& client) {
                    client.Run({1, 1, 1});
                    for (uint32_t i = 0; i < kLanes; ++i)
                        EXPECT_EQ(client.Buffer(2).Dword(i), test.first + i);
                });
        }
}

// Another thread counts meanwhile, and no count is older than one that was read before.
TEST(OpenGLCompute, SeesOthersCountOn)
{
    constexpr const char* kReads[] = {"LoadRaw r1.c = 0, u0.xxxx", "LoadUavTyped r1.c = 0, u1.xxxx",
                                      "LoadTexelUav r1.c = 0, u1.xxxx"};
    std::string follows = "Move r2 = r1.z\n"; // from the last one, which a compiler would like to have early
    // The twenty multiplications each need the one before, which makes a long chain behind the
    // third read. Its result is stored so that it can't be dropped as unused, but it is never
    // checked.
    for (uint32_t i = 0; i < 20; ++i)
        follows += "MultiplyFloat r2 = r2, r2\n";
    for (const char* const first : kReads)
        for (const char* const next : kReads) {
            SCOPED_TRACE(testing::Message() << first << ", then " << next);
            // Puts the channel in place of the c after the first dot, so "LoadRaw r1.c" becomes
            // "LoadRaw r1.x". The text is taken by value because it is changed.
            const auto into = [](std::string read, char channel) {
                return read.replace(read.find(".c") + 1, 1, 1, channel) + "\n";
            };
            ForEachClient(
                {8, 1, 1},
                [&](ComputeClient& client) {
                    client.program->DeclareUAVRaw(0, true);
                    client.program->DeclareUAVTyped(1, SHADER_RESOURCE_TYPE::Buffer,
                                                    SURFACE_FORMAT::Undeclared, {},
                                                    SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, true);
                    client.program->DeclareUAVRaw(2, false);
                    client.program->DeclareTemporaryRegisters(3);
                    client.Write(into(first, 'x') + into(next, 'y') + into(next, 'z') + follows +
                                 "StoreRaw u2.xyz = 0, r1\nStoreRaw u2 = 16, r2");
                    client.Buffer(0) = Surface::Buffer({1, 0, 0, 0});
                    client.Buffer(1) = Surface::Typed({1}, 4);
                    client.Buffer(1).bytes.clear();
                    client.Buffer(2) = Surface::Zeros(32);
                    // Leads u1 to the surface of u0, so raw and typed reads see the one count that
                    // goes up. The bytes of u1's own surface aren't needed and were cleared.
                    client.units.views[ComputeClient::kFirstUAV + 1] = ComputeClient::kFirstUAV;
                    // Stands in for the other thread: each call adds one to the count in the
                    // surface, which starts at 1.
                    client.units.meanwhile = [](TestTools::SharedUnits& units) {
                        const uint32_t count = units.surfaces[ComputeClient::kFirstUAV].Dword(0) + 1;
                        std::memcpy(units.surfaces[ComputeClient::kFirstUAV].bytes.data(), &count,
                                    sizeof count);
                    };
                },
                [](ComputeClient& client) {
                    client.Run({1, 1, 1});
                    // The comparison is strict, so it fails if reads change places and also if two
                    // of them are merged into one.
                    EXPECT_LT(client.Buffer(2).Dword(0), client.Buffer(2).Dword(1));
                    EXPECT_LT(client.Buffer(2).Dword(1), client.Buffer(2).Dword(2));
                });
        }
}

// What the driver needs to know to dispatch a group.
TEST(OpenGLCompute, DescribesTheDispatch)
{
    struct Case
    {
        Size size;
        bool synchronises;
        // The lanes per thread that the compiler should choose. 1024 lanes that synchronise need
        // 32 on every generation, which keeps the group at 32 threads.
        unsigned widths[4]; // by generation
    };
    for (const Case& test :
         {Case{{8, 1, 1}, false, {8, 8, 8, 8}}, Case{{8, 8, 1}, true, {16, 16, 16, 16}},
          Case{{1024, 1, 1}, false, {16, 16, 32, 32}}, Case{{1024, 1, 1}, true, {32, 32, 32, 32}}})
        for (const RenderCoreFamily family : kFamilies) {
            const uint32_t lanes = Product(test.size);
            SCOPED_TRACE(testing::Message() << static_cast<int>(family) << ", " << lanes << " lanes");
            ComputeClient client(TestTools::UsualPlatformOf(family), test.size, 9);
            client.DeclareInput(0, Usage::ThreadID);
            client.program->DeclareUAVRaw(0, false);
            client.program->DeclareTGSMRaw(0, 5000, 4);
            client.program->DeclareConstantRegister(3);
            // Declared but never read, yet it counts in the constants expected below.
            client.program->DeclareConstantRegister(4);
            client.Write("StoreRaw u0.x = v0.x, c3.x");
            if (test.synchronises)
                client.Write("Synchronise.group");
            ASSERT_TRUE(client.Compile());
            const SCompilerOutputComputeShader_FamA& core = *client.output->core;
            // The families must be numbered from 9 on, in the order of the widths, for this index
            // to hold.
            EXPECT_EQ(client.Width(), test.widths[static_cast<int>(family) - 9]);
            EXPECT_EQ(core.groupThreads, lanes);
            // Rounds up, as a thread that is only partly filled still counts. 64 lanes at a width
            // of 16 make 4 threads.
            EXPECT_EQ(core.threads, (lanes + client.Width() - 1) / client.Width());
            EXPECT_EQ(core.waitsForThreads, test.synchronises && core.threads > 1);
            EXPECT_EQ(core.sharedRegisters, 2u);
            // The 5000 bytes declared are rounded up to a power of two.
            EXPECT_EQ(core.sharedMemoryBytes, 8192u);
            EXPECT_EQ(core.bindingTableEntries, 31u);
            // Bit n stands for registers 2n and 2n + 1: c3 is in pair 1 and c4 in pair 2. They are
            // the two shared registers expected above.
            EXPECT_EQ(client.output->constantRegisterPairs, 0b110u);
            // One register for every 8 lanes, so 1, 2 or 4, and two more on FamA.
            EXPECT_EQ(core.payloadRegisters, client.Width() / 8 + (family == RenderCoreFamily::FamA ? 2 : 0));
        }
}

// Some chips of FamD share their threads with others. Drivers of earlier ones may say anything.
TEST(OpenGLCompute, GroupsTakeNoMoreThreadsThanTheirDriverLeaves)
{
    // Compiles a synchronising group and returns its number of threads. A most of 0 leaves the
    // option off, which gives the count without a limit. EXPECT_TRUE is used because ASSERT_TRUE
    // can't stand in a lambda that returns a value.
    const auto threadsWith = [](RenderCoreFamily family, uint32_t lanes, uint32_t most) {
        ComputeClient client(TestTools::Platform(family, ProductFamily::LIM), {lanes, 1, 1}, 0);
        client.DeclareInput(0, Usage::ThreadID);
        client.program->DeclareUAVRaw(0, false);
        client.Write("StoreRaw u0.x = v0.x, 1\nSynchronise.group");
        ComputeClient::InputState state = {};
        state.optionFamD = most != 0;
        state.valueFamD = most;
        EXPECT_TRUE(client.Compile(&state));
        return client.output->core->threads;
    };
    for (const uint32_t lanes : {64u, 200u, 512u, 1024u})
        for (const uint32_t most : {4u, 8u, 20u, 33u, 1000u}) {
            SCOPED_TRACE(testing::Message() << lanes << " lanes, " << most << " threads");
            // The limit can be kept only if the group fits at 32 lanes per thread. 200 lanes fit
            // in 8 threads but not in 4, which hold 128, so that pair is checked on FamC alone.
            if (lanes <= 32 * most) {
                EXPECT_LE(threadsWith(RenderCoreFamily::FamD, lanes, most), most);
            }
            // FamC must ignore the limit, so the count has to be the same with and without it.
            EXPECT_EQ(threadsWith(RenderCoreFamily::FamC, lanes, most),
                      threadsWith(RenderCoreFamily::FamC, lanes, 0));
        }
}

// An empty program must still compile, and its threads must come to an end. There is nothing to
// compare, so finishing the run is the whole test. 20 lanes fill no whole number of threads at any
// width of 8, 16 or 32.
TEST(OpenGLCompute, MayDoNothing)
{
    ForEachClient(
        {20, 1, 1}, [](ComputeClient&) {},
        [](ComputeClient& client) {
            client.Run({2, 1, 1});
        });
}

// A group that can't be dispatched is refused, and so is memory that no group has.
TEST(OpenGLCompute, RefusesWhatNoGroupHas)
{
    struct Case
    {
        Size size;
        uint32_t sharedBytes;
        Usage usage;
        Mask channels;
        bool isCompiled;
    };
    // The first case has the most lanes and memory that are accepted, 1024 and 65536 bytes. Each
    // of the others breaks one rule: 2048 lanes, a length of 0, one dword too much memory, a
    // fourth channel of a number with three, a second channel of a single number, and an input
    // that compute shaders don't have.
    for (const Case& test : {Case{{32, 32, 1}, 65536, Usage::ThreadID, kXYZ, true},
                             Case{{32, 32, 2}, 4, Usage::ThreadID, kXYZ, false},
                             Case{{0, 1, 1}, 4, Usage::ThreadID, kXYZ, false},
                             Case{{8, 1, 1}, 65540, Usage::ThreadID, kXYZ, false},
                             Case{{8, 1, 1}, 4, Usage::ThreadID, Mask::XYZW, false},
                             Case{{8, 1, 1}, 4, Usage::FlattenedThreadIDInGroup, Mask::Y, false},
                             Case{{8, 1, 1}, 4, Usage::Position, Mask::X, false}}) {
        ComputeClient client(RenderCoreFamily::FamC, test.size);
        client.DeclareInput(0, test.usage, test.channels);
        client.program->DeclareTGSMRaw(0, test.sharedBytes, 4);
        client.Write("StoreRaw g0.x = 0, 1");
        // The refusal must come as a false result from Compile. EXPECT_EQ lets the remaining cases
        // run after a failure.
        EXPECT_EQ(client.Compile(), test.isCompiled) << test.size[0] << ' ' << test.sharedBytes;
    }
}

} // namespace
} // namespace OXA
