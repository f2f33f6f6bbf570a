// Random kernels whose lanes have arrays of their own. Where these fit, registers take the place of memory.
// FIRST=300 begins with that one, PROGRAMS=5000 tries more of them.
#include "frontend/kernel_client.h"
#include "shared/branching_program.h"
#include "shared/random_programs.h"

#include <array>
#include <cstring>

namespace OXA {
namespace {

using TestTools::KernelClient;
using TestTools::Seeds;
using TestTools::Statement;
using TestTools::Surface;

// Lane::Mix and the text from Writer::Mix share kFactor and kStep, so the host and the kernel do
// the same arithmetic.
constexpr uint32_t kLanes = 32, kFactor = 1664525, kStep = 77;
constexpr uint32_t kBytes[] = {16, 32, 3}; // of each array

// The largest number PickedPlace can return. BurstOf keeps this much room behind an indexed place,
// so the mask there and this constant have to change together.
constexpr uint32_t kMostPicked = 3;

struct Access
{
    uint32_t array;
    bool writes;
    bool isIndexed; // from a place on that the state picks
    uint32_t bytes; // of an element
    uint32_t place; // in dwords, or where bytes are meant, in these
    uint32_t count;

    // Words advance by 4 as well, so each of them begins at a multiple of four bytes. This is why
    // Writer::Mix may state an alignment of 4 for anything but bytes.
    uint32_t Step() const { return bytes == 1 ? 1 : 4; }
};

// What one number stands for. Most reads want several dwords, which is when registers pay off.
std::vector<Access> BurstOf(uint32_t value)
{
    // Writer::Mix and Lane::Mix both call this with the same value and must get the same burst.
    // The standard fixes the numbers of mt19937 for a given seed, and the remainder below adds
    // nothing that a library could do differently.
    std::mt19937 random(value);
    const auto below = [&random](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
    std::vector<Access> burst;
    for (uint32_t i = 0, count = 1 + below(4); i < count; ++i) {
        // Braces evaluate their elements from left to right, so the order of the draws is fixed.
        // Changing it changes the program that a seed stands for.
        Access access = {below(8) % 3, below(3) == 0, below(2) == 0, 4, 0, 0};
        if (access.array == 2 || below(6) == 0)
            access.bytes = access.array == 2 ? 1 : 1 + below(2);
        // Bytes and words come one at a time. Dwords are written one to four at a time and read
        // two to four at a time.
        access.count = access.bytes != 4 ? 1 : access.writes ? 1 + below(4) : 2 + below(3);
        // The last place at which count elements still fit. Four dwords of the 32 bytes in array 1
        // leave 8 - 4 = 4, and one byte of array 2 leaves 3 - 1 = 2.
        const uint32_t room = kBytes[access.array] / access.Step() - access.count;
        // With less room, a picked place could lead past the end. Array 2 has room for 2 at most
        // and so is never indexed.
        access.isIndexed &= room >= kMostPicked;
        // With a room of 4, an indexed access begins at 0 or 1. The picked 3 then leads to 4 at
        // most, and four dwords from there end with the last of the array.
        access.place = below(room - (access.isIndexed ? kMostPicked : 0) + 1);
        burst.push_back(access);
    }
    return burst;
}

// Has to match the shift by 7 and the mask of 3 with which the text of Writer::Mix begins.
uint32_t PickedPlace(uint32_t state) { return state >> 7 & 3; }

// Follows on the host what one lane of the kernel does. The arrays start as zeros, as KernelText
// stores zeros in those of the kernel.
struct Lane
{
    uint32_t state;
    std::array<std::array<uint8_t, 32>, 3> arrays = {};

    void Mix(uint32_t value)
    {
        // Taken once, before the burst changes the state, because the kernel also computes r1.x
        // only once for a burst.
        const uint32_t picked = PickedPlace(state);
        for (const Access& access : BurstOf(value)) {
            const uint32_t first = access.place + (access.isIndexed ? picked : 0);
            uint8_t* place = &arrays[access.array][access.Step() * first];
            for (uint32_t i = 0; i < access.count; ++i, place += access.bytes) {
                // The first element gets the state itself, the next ones the state plus 1, 2 and
                // 3. Narrow elements keep only the low bytes.
                uint32_t number = state + i;
                if (access.writes) {
                    std::memcpy(place, &number, access.bytes);
                    continue;
                }
                // A byte or word fills only the low part, so the rest must be zero first.
                number = 0;
                std::memcpy(&number, place, access.bytes);
                state = state * kFactor + number;
            }
            // The step comes after the whole access, so its elements share one state and the next
            // write stores other numbers.
            if (access.writes)
                state += kStep;
        }
    }
    bool Has(uint32_t bits, uint32_t) const { return (state & bits) != 0; }
};

// The state is in r0.x, the place that it picks in r1.x, four numbers from 0 on in r2. Pointers to the arrays
// are in r7 to r9.
class Writer : public TestTools::BranchingText
{
public:
    Writer() : BranchingText("r3.x", 10) {}

    // Puts into text what Lane::Mix computes, access by access and in the same order. A change to
    // one needs the same change in the other.
    std::string Mix(uint32_t value) const override
    {
        std::string text = "ShiftRightLogical r1.x = r0.x, 7\nAnd r1.x = r1.x, 3\n";
        for (const Access& access : BurstOf(value)) {
            // Indexed by the bytes of an element, of which 1, 2 and 4 occur.
            constexpr const char* kSizes[] = {"", "Byte", "Word", "", "Element"};
            const std::string array = std::to_string(access.array),
                              pointer = "r" + std::to_string(7 + access.array);
            const std::string channels = std::string("xyzw").substr(0, access.count);
            const std::string size = kSizes[access.bytes], alignment = access.bytes == 1 ? "0" : "4";
            // The address goes to r4, so that r7 to r9 still point to the beginnings for later
            // accesses. Place 3 of dwords adds 12 bytes, place 2 of bytes adds 2.
            text += "AddInt r4.x = " + pointer + ".x, " + std::to_string(access.Step() * access.place) +
                    "\nMove r4.y = " + pointer + ".y\n";
            if (access.isIndexed)
                text += "MultiplyAddUInt r4.x = r1.x, " + std::to_string(access.Step()) + ", r4.x\n";
            if (access.writes) {
                text += "AddInt r5 = r0.x, r2\nStore" + size + " m" + array + "." + channels +
                        " = r4.xy, r5, " + alignment + "\nAddInt r0.x = r0.x, " + std::to_string(kStep) +
                        "\n";
                continue;
            }
            text += "Load" + size + " r6." + channels + " = r4.xy, m" + array + ", " + alignment + "\n";
            // One channel after the other, since each product takes in the sum before it and
            // another order would give another state.
            for (const char channel : channels)
                text += "MultiplyAddUInt r0.x = r0.x, " + std::to_string(kFactor) + ", r6." + channel + "\n";
        }
        return text;
    }
};

std::string KernelText(uint32_t seed, const std::vector<Statement>& statements, bool usesJumps)
{
    Writer writer;
    if (usesJumps)
        writer.UseJumps();
    // All bytes of the arrays are cleared before the first access: 16 of m0, twice 16 of m1 and 3
    // of m2. A burst may read what the lane has never written. The test starts its Lane with the
    // same v0.x * 40503 + seed.
    std::string text = "AddressOf r7.xy = m0\nAddressOf r8.xy = m1\nAddressOf r9.xy = m2\n"
                       "Move r2 = (0, 1, 2, 3)\nMove r3 = 0\n"
                       "StoreElement m0 = r7.xy, r3, 4\nStoreElement m1 = r8.xy, r3, 4\n"
                       "AddInt r4.x = r8.x, 16\nMove r4.y = r8.y\nStoreElement m1 = r4.xy, r3, 4\n"
                       "StoreByte m2.xyz = r9.xy, r3, 0\n"
                       "MultiplyAddUInt r0.x = v0.x, 40503, " +
                       std::to_string(seed) + "\n";
    return text + writer.Write(statements) + "ShiftLeft r3.x = v0.x, 2\nStoreRaw u0.x = r3.x, r0.x\n";
}

// Looks at the messages of the compiled kernel, so it tells whether arrays stayed in memory
// whatever the results are. Messages that end the thread do not count.
bool AccessesMemoryOfLanes(const KernelClient& client)
{
    return std::ranges::any_of(client.units.messages, [](const TestTools::Message& message) {
        return !message.endOfThread && message.Field(0, 7) == KernelClient::kPrivateMemory;
    });
}

TEST(PrivateArrays, HoldWhatEachLaneWrites)
{
    uint32_t kernels = 0, inRegisters = 0;
    for (const uint32_t seed : Seeds(48, true)) {
        // Only the kinds up to kLoop are kept from the outermost block. Kernel and host both work
        // from this filtered list.
        std::vector<Statement> statements;
        for (const Statement& statement : TestTools::StatementGenerator(seed).Block(2))
            if (statement.kind <= Statement::kLoop)
                statements.push_back(statement);
        // The family, the level and the use of jumps come from different digits of the seed, so 24
        // seeds in a row meet each combination. Seed 14 means FamA + 2, level 0 and, if the family
        // permits, jumps.
        const auto family =
            static_cast<RenderCoreFamily>(static_cast<uint32_t>(RenderCoreFamily::FamA) + seed % 4);
        for (const uint32_t width : {8, 16, 32}) {
            SCOPED_TRACE(testing::Message() << "kernel " << seed << ", width " << width);
            KernelClient client(family);
            client.level = static_cast<OPTIMIZER_LEVEL>(seed / 4 % 3);
            client.kernel->SetRequiredSimdWidth(width);
            client.kernel->DeclareThreadGroupSize(kLanes, 1, 1);
            client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
            client.kernel->DeclareTemporaryRegisters(20);
            client.kernel->DeclareUAVRaw(0, false);
            // The three bytes of array 2 are no multiple of four, so it is declared with 1 in
            // place of 4.
            for (uint32_t array = 0; array < std::size(kBytes); ++array)
                client.kernel->DeclareRawPrivateMemory(array, kBytes[array], kBytes[array] % 4 ? 1 : 4);
            client.Write(
                KernelText(seed, statements, family >= RenderCoreFamily::FamC && seed / 12 % 2 != 0));
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.mayCopyUndefined = true;
            client.RunItems(kLanes);
            for (uint32_t i = 0; i < kLanes; ++i) {
                // A fresh lane for each number, with the state that the kernel computes from v0.x.
                Lane lane{i * 40503 + seed};
                for (const Statement& statement : statements)
                    TestTools::Follow({statement}, lane);
                EXPECT_EQ(client.Buffer(0).Dword(i), lane.state) << "lane " << i;
            }
            ++kernels;
            inRegisters += !AccessesMemoryOfLanes(client);
            // A kernel that reports its arrays as promoted must not send messages to private
            // memory.
            EXPECT_FALSE(client.recordA && client.recordA->promotedArrays && AccessesMemoryOfLanes(client));
        }
    }
    // The division rounds down, so fewer than 16 kernels ask for nothing. A single program, which
    // gives three, passes even if its arrays stay in memory.
    EXPECT_GE(inRegisters, kernels / 16); // a third of many; few programs may have none
}

// The function is too long to be put in where it is called.
TEST(PrivateArrays, AreSharedWithFunctions)
{
    // Relies on r1.xy, which the caller has pointed to m0. It passes its results back through the
    // array, so a second call continues from what the first has stored.
    std::string function = "Label #0\nLoadElement r2 = r1.xy, m0, 4\n";
    for (uint32_t i = 0; i < 600; ++i)
        function += "MultiplyAddUInt r2.x = r2.x, r2.y, r2.z\n";
    function += "AddInt r2.y = r2.y, 2\nStoreElement m0 = r1.xy, r2, 4\nReturn\n";
    TestTools::ForEachKernel(
        [&](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(kLanes, 1, 1);
            client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
            client.kernel->DeclareTemporaryRegisters(5);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareRawPrivateMemory(0, 16, 4);
            // Odd lanes call the function a second time, within a branch, while the even ones
            // wait. The Return stands before the function's text, so that the kernel does not run
            // on into the label.
            client.Write(R"(
                AddressOf r1.xy = m0
                AddInt r2 = v0.x, (1, 2, 3, 4)
                StoreElement m0 = r1.xy, r2, 4
                Call #0
                And r3.x = v0.x, 1
                If.NonZero r3.x
                    Call #0
                EndIf
                LoadElement r4 = r1.xy, m0, 4
                ShiftLeft r3.x = v0.x, 4
                StoreRaw u0 = r3.x, r4
                Return
                )" + function);
        },
        [](KernelClient& client) {
            client.mayCopyUndefined = true;
            client.RunItems(kLanes, 16);
            EXPECT_FALSE(AccessesMemoryOfLanes(client));
            EXPECT_TRUE(!client.recordA || client.recordA->promotedArrays);
            for (uint32_t lane = 0; lane < kLanes; ++lane) {
                // Follows the calls on the host. Lane 1 begins with 2, 3, 4, 5, multiplies by 3
                // during its first call and by 5 during its second.
                uint32_t values[] = {lane + 1, lane + 2, lane + 3, lane + 4};
                for (uint32_t call = 0; call < 1 + lane % 2; ++call, values[1] += 2)
                    for (uint32_t i = 0; i < 600; ++i)
                        values[0] = values[0] * values[1] + values[2];
                for (uint32_t i = 0; i < 4; ++i)
                    EXPECT_EQ(client.Buffer(0).Dword(4 * lane + i), values[i]) << lane;
            }
        });
}

// Sixteen lanes find room, and need no memory.
TEST(PrivateArrays, MakeKernelsNarrower)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
        KernelClient client(family);
        client.kernel->DeclareThreadGroupSize(kLanes, 1, 1);
        client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
        client.kernel->DeclareTemporaryRegisters(5);
        client.kernel->DeclareUAVRaw(0, false);
        // At 96 bytes a lane, 32 lanes would need 3072 bytes of registers and sixteen need 1536.
        // No width is required here, so the choice is the compiler's. The kernel is compiled but
        // not run.
        client.kernel->DeclareRawPrivateMemory(0, 96, 4);
        client.Write(R"(
            AddressOf r1.xy = m0
            StoreElement m0 = r1.xy, v0.x, 4
            LoadElement r4 = r1.xy, m0, 4
            ShiftLeft r3.x = v0.x, 4
            StoreRaw u0 = r3.x, r4)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        EXPECT_EQ(client.width, 16u) << static_cast<int>(family);
    }
}

} // namespace
} // namespace OXA
