// Neighbouring places of memory are read and written by one message, where nothing comes between.
#include "frontend/compute_client.h"
#include "frontend/glcl/compute_kernel.h"
#include "frontend/kernel_client.h"
#include "shared/vertex_compile.h"

#include <algorithm>

namespace OXA {
namespace {

using TestTools::ComputeClient;
using TestTools::KernelClient;
using TestTools::Message;
using TestTools::Surface;

// A lane owns 4 * 8 = 32 bytes, which is why ResultsOf shifts the lane's number left by 5. If
// kDwords changes, that shift has to change with it.
constexpr uint32_t kLanes = 8, kDwords = 8; // of each lane

// One program with the number of messages it has to cost. The counts hold for the Default level in
// the four families that NeedFewerMessages goes through, and they leave out the message that ends
// the thread.
struct Case
{
    const char* what;
    const char* program; // r0.x has the first byte of a lane's places
    // Messages with a response. A load of an index from u2 counts as well, so 2 there means one
    // for the index and one for the pair, and 3 means that the pair stayed apart.
    uint32_t reads;
    uint32_t writes;
};

// The cases show where combining starts and stops. The first one reads a lane's bytes 0, 4 and 12:
// they stand within four dwords, so one message has them, though nobody wants byte 8. With 0 and
// 16 the span is five dwords and two messages stay. A write between two reads parts them if it may
// reach the same memory, as one to u2 does and one to g0 does not. Where the first address may be
// 0xFFFFFFFC, its neighbour wraps around to 0 and the reads stay apart; a mask such as 1023 rules
// that out.
constexpr Case kCases[] = {
    {"reads",
     "LoadRaw r1.x = r0.x, u0 \n AddInt r0.y = r0.x, 4 \n LoadRaw r1.y = r0.y, u0.x \n"
     "AddInt r0.y = r0.x, 12 \n LoadRaw r1.w = r0.y, u0.x \n Move r1.z = 0 \n StoreRaw u1 = r0.x, r1",
     1, 1},
    {"reads from behind",
     "AddInt r0.y = r0.x, 12 \n LoadRaw r1.x = r0.y, u0 \n AddInt r0.y = r0.x, 8 \n"
     "LoadRaw r1.y = r0.y, u0.x \n StoreRaw u1.xy = r0.x, r1",
     1, 1},
    {"reads that overlap",
     "LoadRaw r1 = r0.x, u0 \n AddInt r0.y = r0.x, 8 \n LoadRaw r2.xy = r0.y, u0 \n"
     "AddInt r1 = r1, r2.xyxy \n StoreRaw u1 = r0.x, r1",
     1, 1},
    {"reads in a row of any length up to a limit",
     "LoadRaw r3.x = 0, u2.x \n AddInt r3.x = r3.x, 8 \n And r3.x = r3.x, 1023 \n"
     "MultiplyAddInt r2.x = v0.x, r3.x, 1 \n ShiftLeft r2.x = r2.x, 2 \n AddInt r2.y = r2.x, 4 \n"
     "LoadRaw r1.x = r2.x, u0 \n LoadRaw r1.y = r2.y, u0.x \n StoreRaw u1.xy = r0.x, r1",
     2, 1},
    {"reads at an index that is a part of a number",
     "LoadRaw r3.x = 0, u2.x \n ShiftRightLogical r2.x = r3.x, 4 \n ShiftLeft r2.x = r2.x, 2 \n"
     "AddInt r2.y = r2.x, 4 \n LoadRaw r1.x = r2.x, u0 \n LoadRaw r1.y = r2.y, u0.x \n"
     "StoreRaw u1.xy = r0.x, r1",
     2, 1},
    {"reads in a row that may end behind all addresses",
     "LoadRaw r3.x = 0, u2.x \n AddInt r3.x = r3.x, 8 \n MultiplyAddInt r2.x = v0.x, r3.x, 1 \n"
     "ShiftLeft r2.x = r2.x, 2 \n AddInt r2.y = r2.x, 4 \n LoadRaw r1.x = r2.x, u0 \n"
     "LoadRaw r1.y = r2.y, u0.x \n StoreRaw u1.xy = r0.x, r1",
     3, 1},
    {"reads behind the front at least",
     "LoadRaw r3.x = 0, u2.x \n AddInt r2.x = r0.x, -r3.x \n AddInt r2.x = r2.x, -4 \n"
     "MaximumInt r2.x = r2.x, 0 \n AddInt r2.y = r2.x, 4 \n LoadRaw r1.x = r2.x, u0 \n"
     "LoadRaw r1.y = r2.y, u0.x \n StoreRaw u1.xy = r0.x, r1",
     2, 1},
    {"reads at products of small numbers",
     "And r2.y = v0.x, 7 \n MultiplyInt null, r2.x = r2.y, 8 \n MultiplyUInt null, r2.y = r2.y, 4 \n"
     "AddInt r2.x = r2.x, r2.y \n AddInt r2.y = r2.x, 4 \n LoadRaw r1.x = r2.x, u0 \n"
     "LoadRaw r1.y = r2.y, u0.x \n StoreRaw u1.xy = r0.x, r1",
     1, 1},
    {"reads where a loop has counted to",
     "Move r2.x = 0 \n Move r2.y = 0 \n Loop \n CompareInt.GreaterEqual r2.z = r2.y, v0.x \n"
     "BreakConditional.NonZero r2.z \n AddInt r2.x = r2.x, 4 \n AddInt r2.y = r2.y, 1 \n EndLoop \n"
     "AddInt r2.y = r2.x, 4 \n LoadRaw r1.x = r2.x, u0 \n LoadRaw r1.y = r2.y, u0.x \n"
     "StoreRaw u1.xy = r0.x, r1",
     1, 1},
    {"reads too far apart",
     "LoadRaw r1.x = r0.x, u0 \n AddInt r0.y = r0.x, 16 \n LoadRaw r1.y = r0.y, u0.x \n"
     "StoreRaw u1.xy = r0.x, r1",
     2, 1},
    {"reads at scaled indices",
     "AddInt r2.x = v0.x, 1 \n ShiftLeft r2.x = r2.x, 3 \n ShiftLeft r2.y = v0.x, 3 \n"
     "LoadRaw r1.x = r2.x, u0 \n LoadRaw r1.y = r2.y, u0.x \n StoreRaw u1.xy = r0.x, r1",
     1, 1},
    {"reads around a write",
     "LoadRaw r1.x = r0.x, u0 \n AddInt r0.y = r0.x, 4 \n AddInt r1.z = r1.x, 1 \n StoreRaw u0.x = r0.y, "
     "r1.z \n"
     "LoadRaw r1.y = r0.y, u0.x \n StoreRaw u1.xy = r0.x, r1",
     2, 2},
    {"reads around a write to what may be the same buffer",
     "LoadRaw r1.x = r0.x, u0 \n AddInt r0.y = r0.x, 4 \n StoreRaw u2.x = r0.x, r1.x \n"
     "LoadRaw r1.y = r0.y, u0.x \n StoreRaw u1.xy = r0.x, r1",
     2, 2},
    {"reads around a write elsewhere",
     "LoadRaw r1.x = r0.x, u0 \n AddInt r0.y = r0.x, 4 \n StoreRaw g0.x = r0.x, r1.x \n"
     "LoadRaw r1.y = r0.y, u0.x \n StoreRaw u1.xy = r0.x, r1",
     1, 2},
    {"reads and writes of buffers that an index chooses",
     "LoadRaw r3.x = 0, u2.x \n AddInt r3.y = r3.x, 1 \n AddInt r0.y = r0.x, 4 \n"
     "LoadRaw r1.x = r0.x, u0[r3.x] \n LoadRaw r1.y = r0.y, u0[r3.x] \n"
     "StoreRaw u0[r3.y].x = r0.x, r1.y \n StoreRaw u0[r3.y].x = r0.y, r1.x",
     2, 1},
    {"writes",
     "AddInt r0.y = r0.x, 4 \n StoreRaw u1.x = r0.y, v0.x \n StoreRaw u1.x = r0.x, 7 \n"
     "AddInt r0.y = r0.x, 8 \n StoreRaw u1.xy = r0.y, r0",
     0, 1},
    {"writes with a gap", "AddInt r0.y = r0.x, 8 \n StoreRaw u1.x = r0.y, v0.x \n StoreRaw u1.x = r0.x, 7", 0,
     2},
    {"writes that replace others",
     "StoreRaw u1.x = r0.x, 7 \n AddInt r0.y = r0.x, 4 \n StoreRaw u1.x = r0.y, 8 \n"
     "StoreRaw u1.x = r0.x, 9",
     0, 1},
    {"writes around a read",
     "StoreRaw u1.x = r0.x, 7 \n LoadRaw r1.x = r0.x, u1 \n AddInt r0.y = r0.x, 4 \n"
     "StoreRaw u1.x = r0.y, r1.x",
     1, 2},
    {"writes around one that may be there",
     "StoreRaw u1.x = r0.x, 7 \n And r1.x = r0.x, 32 \n StoreRaw u1.x = r1.x, 1 \n AddInt r0.y = r0.x, 4 \n"
     "StoreRaw u1.x = r0.y, 9",
     0, 3},
    {"writes behind a branch",
     "And r1.x = v0.x, 1 \n AddInt r0.y = r0.x, 4 \n If.NonZero r1.x \n"
     "StoreRaw u1.x = r0.x, 7 \n EndIf \n StoreRaw u1.x = r0.y, 9",
     0, 2},
    {"reads at an index that is shifted out",
     "Move r1 = 0 \n And r3.x = v0.x, 1 \n ShiftLeft r2.x = r0.x, 16 \n ShiftLeft r2.x = r2.x, 16 \n "
     "If.NonZero r3.x \n"
     "LoadRaw r1.x = r2.x, u0 \n AddInt r2.y = r2.x, 4 \n LoadRaw r1.y = r2.y, u0.x \n EndIf \n StoreRaw "
     "u1.xy = r0.x, r1",
     1, 1},
    {"reads in a branch",
     "LoadRaw r1 = r0.x, u0 \n And r2.x = v0.x, 1 \n AddInt r0.y = r0.x, 8 \n If.NonZero r2.x \n"
     "LoadRaw r1.x = r0.y, u0 \n EndIf \n StoreRaw u1 = r0.x, r1",
     1, 1},
};

bool ReadsMemory(const Message& message) { return !message.endOfThread && message.ResponseLength() != 0; }

// Returns buffer 1 after the run, and the messages of the run replace what the vector held. The
// result type is not void, so gtest's ASSERT macros can't be used here: a failed compile is noted
// and the run is tried all the same.
std::vector<uint32_t> ResultsOf(const Case& test, RenderCoreFamily family, OPTIMIZER_LEVEL level,
                                std::vector<Message>& messages)
{
    ComputeClient client(family, {kLanes, 1, 1});
    client.DeclareInput(0, SHADER_USAGE::ThreadID);
    client.program->DeclareTemporaryRegisters(4);
    client.program->DeclareTGSMRaw(0, 4 * kLanes * kDwords, 4);
    for (uint32_t uav = 0; uav < 3; ++uav) {
        client.program->DeclareUAVRaw(uav, false);
        // u2 stays zero, so an index loaded from it is 0 at run time while the compiler can't know
        // that. The 16 bytes beyond the lanes' 256 match the four extra values in buffer 0.
        client.Buffer(uav) = Surface::Zeros(4 * kLanes * kDwords + 16);
    }
    std::vector<uint32_t> values(kLanes * kDwords + 4);
    // Each dword has its own value, so a read from a wrong place shows: byte 36 holds 0x1009.
    for (uint32_t i = 0; i < values.size(); ++i)
        values[i] = 0x1000 + i;
    client.Buffer(0) = Surface::Buffer(values);
    client.Write(std::string("ShiftLeft r0.x = v0.x, 5\n") + test.program);
    EXPECT_TRUE(client.Compile(nullptr, level));
    client.Run({1, 1, 1});
    messages = client.units.messages;
    return client.Buffer(1).Dwords();
}

TEST(CombinedAccesses, NeedFewerMessages)
{
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.what);
        std::vector<Message> messages;
        // The expected values come from FamA without optimization, not from a table. The messages
        // of this run are not counted: the next call overwrites them.
        const std::vector<uint32_t> expected =
            ResultsOf(test, RenderCoreFamily::FamA, OPTIMIZER_LEVEL::None, messages);
        for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                              RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
            EXPECT_EQ(ResultsOf(test, family, OPTIMIZER_LEVEL::Default, messages), expected);
            // With the ends of threads gone, whatever is not a read must be a write, so the
            // subtraction below gives the writes.
            std::erase_if(messages, [](const Message& message) { return message.endOfThread; });
            const auto reads = std::ranges::count_if(messages, ReadsMemory);
            EXPECT_EQ(reads, test.reads);
            EXPECT_EQ(messages.size() - reads, test.writes);
        }
    }
}

// A lane's first places may lie in front of the buffer, by so much as no compiler can see. The others are
// there.
void ExpectPlacesBehindTheFront(const char* places)
{
    // r0.w is 8 at run time, so a lane starts at 16 * lane - 8. Lane 0 asks for -8, -4, 0 and 4,
    // lane 1 for 8, 12, 16 and 20. Of these, 0 to 16 are in the buffer of 20 bytes. A combined
    // access that is judged by its first place alone would lose 10 and 20, which lane 0 reaches
    // from in front.
    for (const RenderCoreFamily family : TestTools::kFamilies)
        for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
            SCOPED_TRACE(static_cast<int>(family));
            ComputeClient client(family, {kLanes, 1, 1});
            client.DeclareInput(0, SHADER_USAGE::ThreadID);
            client.program->DeclareTemporaryRegisters(4);
            for (uint32_t uav = 0; uav < 3; ++uav)
                client.program->DeclareUAVRaw(uav, false);
            client.Write(std::string(R"(
                LoadRaw r0.w = 0, u2.x
                ShiftLeft r1 = v0.x, 4
                AddInt r1 = r1, -r0.w)") +
                         places + R"(
                LoadRaw r2.x = r1.x, u0.x
                LoadRaw r2.y = r1.y, u0.x
                LoadRaw r2.z = r1.z, u0.x
                LoadRaw r2.w = r1.w, u0.x
                AddInt r2 = r2, 1
                StoreRaw u1.x = r1.x, r2.x
                StoreRaw u1.x = r1.y, r2.y
                StoreRaw u1.x = r1.z, r2.z
                StoreRaw u1.x = r1.w, r2.w)");
            ASSERT_TRUE(client.Compile(nullptr, level));
            // Lane 0 begins in front of the buffer and lanes 2 to 7 lie wholly behind it, so
            // accesses out of bounds belong to this test and must not fail it.
            client.units.forgivesBounds = true;
            client.Buffer(0) = Surface::Buffer({10, 20, 30, 40, 50});
            client.Buffer(1) = Surface::Zeros(20);
            client.Buffer(2) = Surface::Buffer({8});
            client.Run({1, 1, 1});
            EXPECT_EQ(client.Buffer(1).Dwords(), (std::vector<uint32_t>{11, 21, 31, 41, 51}));
        }
}

TEST(CombinedAccesses, ReachWhatStandsBehindTheFrontOfTheBuffer)
{
    ExpectPlacesBehindTheFront("\n AddInt r1 = r1, (0, 4, 8, 12)");
    // The same places counted in dwords. For lane 0, 0xFFFFFFF8 shifted right is 0x3FFFFFFE;
    // adding 0 to 3 ends at 0x40000001, and the shift back to the left drops the upper bits:
    // 0xFFFFFFF8, 0xFFFFFFFC, 0 and 4. The wrap hides in the last shift, not in an addition.
    ExpectPlacesBehindTheFront(
        "\n ShiftRightLogical r1 = r1, 2 \n AddInt r1 = r1, (0, 1, 2, 3) \n ShiftLeft r1 = r1, 2");
}

// Products, sums and what loops count wrap around, so that the first of two neighbours is the last of all
// addresses.
TEST(CombinedAccesses, ReachTheFrontFromTheEndOfAllAddresses)
{
    // Hides the outer Case in this test. The program text and the function beside it compute the
    // same address, one in the shader and one here.
    struct Case
    {
        const char* place;
        uint32_t factor;
        // Calculates in uint32_t, so that it wraps around as the shader's integers do.
        uint32_t (*placeOf)(uint32_t lane, uint32_t factor);
    };
    // Several ways to an address of 0xFFFFFFFC, where 4 more gives 0. 12 * 0x15555555 is one, 9 *
    // 477218588 in lane 7 another, and so is 0x3FFFFFFF doubled twice by the last loop. In the
    // case with If, lane 0 keeps the factor while the others load from byte 4 of u2, behind its
    // single dword, and get 0. With 20 * 0xCCCCCCC the address is 0xFFFFFFF0, so neither of the
    // two places is in the buffer.
    for (const Case& test :
         {Case{"MultiplyAddUInt r1.x = v0.x, r0.w, 0", 0xFFFFFFFC,
               [](uint32_t i, uint32_t f) { return i * f; }},
          Case{"MultiplyAddUInt r1.x = r0.w, 12, 0", 0x15555555, [](uint32_t, uint32_t f) { return 12 * f; }},
          Case{"MultiplyAddUInt r1.x = r0.w, 20, 0", 0xCCCCCCC, [](uint32_t, uint32_t f) { return 20 * f; }},
          Case{"MultiplyInt null, r1.x = r0.w, 12", 0x15555555, [](uint32_t, uint32_t f) { return 12 * f; }},
          Case{"MultiplyUInt null, r1.x = v0.x, r0.w", 0xFFFFFFFC,
               [](uint32_t i, uint32_t f) { return i * f; }},
          Case{"MinimumInt r1.x = r0.w, 4", 0xFFFFFFFC, [](uint32_t, uint32_t f) { return f; }},
          Case{"Move r1.x = 8\nLoop\nCompareInt.Equal r2.x = r1.x, r0.w\n"
               "BreakConditional.NonZero r2.x\nMinimumInt r1.x = r1.x, 4\nAddInt r1.x = r1.x, -4\nEndLoop",
               0xFFFFFFFC, [](uint32_t, uint32_t f) { return f; }},
          Case{"And r1.x = r0.w, 1073741823\nAddInt r1.x = r1.x, r1.x\nAddInt r1.x = r1.x, r1.x", ~0u,
               [](uint32_t, uint32_t f) { return (f & 0x3FFFFFFF) * 4; }},
          Case{"MaximumInt r1.x = r0.w, 0\nAddInt r1.x = r1.x, r1.x", 0x7FFFFFFE,
               [](uint32_t, uint32_t f) { return 2 * f; }},
          Case{"MaximumInt r1.x = r0.w, 0\nShiftLeft r1.x = r1.x, 2", 0x3FFFFFFF,
               [](uint32_t, uint32_t f) { return 4 * f; }},
          Case{"AddInt r1.x = v0.x, 2\nMultiplyAddUInt r1.x = r1.x, 477218588, 0", 477218588,
               [](uint32_t i, uint32_t f) { return (i + 2) * f; }},
          Case{"Move r1.x = r0.w\nIf.NonZero v0.x\nLoadRaw r1.x = 4, u2.x\nEndIf", 0xFFFFFFFC,
               [](uint32_t i, uint32_t f) { return i == 0 ? f : 0; }},
          Case{"Move r1.x = 268435452\nLoop\nCompareInt.Equal r2.x = r1.x, r0.w\n"
               "BreakConditional.NonZero r2.x\nAddInt r1.x = r1.x, 268435456\nEndLoop",
               0xFFFFFFFC, [](uint32_t, uint32_t f) { return f; }},
          Case{"Move r1.x = 1073741823\nLoop\nCompareInt.Equal r2.x = r1.x, r0.w\n"
               "BreakConditional.NonZero r2.x\nAddInt r1.x = r1.x, r1.x\nEndLoop",
               0xFFFFFFFC, [](uint32_t, uint32_t f) { return f; }}})
        for (const RenderCoreFamily family : TestTools::kFamilies) {
            SCOPED_TRACE(testing::Message() << test.place << ", family " << static_cast<int>(family));
            ComputeClient client(family, {kLanes, 1, 1});
            client.DeclareInput(0, SHADER_USAGE::ThreadID);
            client.program->DeclareTemporaryRegisters(4);
            for (uint32_t uav = 0; uav < 4; ++uav)
                client.program->DeclareUAVRaw(uav, false);
            // Reads and writes the place and its neighbour, 4 bytes further on, and keeps what was
            // read in u1 at 8 bytes a lane. Joining the two is right only if the neighbour is
            // still found after the wrap.
            client.Write(std::string("LoadRaw r0.w = 0, u2.x\n") + test.place + R"(
                AddInt r1.y = r1.x, 4
                LoadRaw r2.x = r1.x, u0.x
                LoadRaw r2.y = r1.y, u0.x
                StoreRaw u3.x = r1.x, 7
                StoreRaw u3.x = r1.y, 8
                ShiftLeft r1.z = v0.x, 3
                StoreRaw u1.xy = r1.z, r2)");
            ASSERT_TRUE(client.Compile());
            client.units.forgivesBounds = true;
            const std::vector<uint32_t> values = {10, 20, 30};
            std::vector<uint32_t> expected, written(3);
            const auto dwordOf = [](uint32_t byte) { return byte / 4; };
            // The offsets go outside because the first store of all lanes comes before the second.
            // For a place of lane * 0xFFFFFFFC, lane 0 writes 7 to dword 0, then lane 1 writes 8
            // there, from -4 + 4; the buffer ends as 8, 8, 0.
            for (const uint32_t offset : {0, 4})
                for (uint32_t i = 0; i < kLanes; ++i)
                    if (const uint32_t dword = dwordOf(test.placeOf(i, test.factor) + offset); dword < 3)
                        written[dword] = 7 + offset / 4;
            // Two results a lane: i / 2 is the lane and i % 2 chooses the place or its neighbour.
            // What lies outside the three dwords reads as 0, so for a place of lane * 0xFFFFFFFC
            // lane 1 gets 0 and 10.
            for (uint32_t i = 0; i < 2 * kLanes; ++i) {
                const uint32_t dword = dwordOf(test.placeOf(i / 2, test.factor) + i % 2 * 4);
                expected.push_back(dword < 3 ? values[dword] : 0);
            }
            client.Buffer(0) = Surface::Buffer(values);
            client.Buffer(1) = Surface::Zeros(8 * kLanes);
            client.Buffer(2) = Surface::Buffer({test.factor});
            client.Buffer(3) = Surface::Zeros(12);
            client.Run({1, 1, 1});
            EXPECT_EQ(client.Buffer(1).Dwords(), expected);
            EXPECT_EQ(client.Buffer(3).Dwords(), written);
        }
}

// The memory of the group has two ways to it.
TEST(CombinedAccesses, SeeWhatWasWrittenByAnotherWay)
{
    // The loads go through an address, the stores through g0, and both reach the same dword of a
    // lane. The second store must not make the first one look useless, and the second load must
    // not take over what the first has found: that would give 10 in place of 5 + i.
    TestTools::ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(kLanes);
            client.kernel->DeclareRawSharedMemory(0, 4 * kLanes, 4);
            client.kernel->DeclareTemporaryRegisters(4);
            client.Write(R"(
                AddressOf r1.xy = g0
                ShiftLeft r0.x = v0.x, 2
                AddInt r1.x = r1.x, r0.x
                StoreRaw g0.x = r0.x, 5
                LoadElement r2.x = r1.xy, g0, 4
                StoreRaw g0.x = r0.x, v0.x
                LoadElement r2.y = r1.xy, g0.x, 4
                AddInt r2.x = r2.x, r2.y
                StoreRaw u0.x = r0.x, r2.x)");
        },
        [](KernelClient& client) {
            client.RunItems(kLanes);
            for (uint32_t i = 0; i < kLanes; ++i)
                EXPECT_EQ(client.Buffer(0).Dword(i), 5 + i);
        });
}

TEST(CombinedAccesses, FindPartsOfStructuresInTheGroup)
{
    // Part 12 is written before parts 4 and 8 and read before them too, so the accesses have to be
    // put in order to become one. A stride of 16 is a power of two and 20 is not. The program
    // never uses g0.
    for (const uint32_t stride : {16, 20})
        TestTools::ForEachKernel(
            [stride](KernelClient& client) {
                client.DeclareItems(kLanes);
                client.kernel->DeclareRawSharedMemory(0, 20, 4);
                client.kernel->DeclareStructuredSharedMemory(1, stride, kLanes);
                client.kernel->DeclareTemporaryRegisters(4);
                client.Write(R"(
                AddInt r2.x = v0.x, 100
                StoreStructured g1.x = v0.x, 12, v0.x
                StoreStructured g1.xy = v0.x, 4, r2.x
                LoadStructured r1.x = v0.x, 12, g1.x
                LoadStructured r1.yz = v0.x, 4, g1.xyx
                ShiftLeft r2.x = v0.x, 4
                StoreRaw u0.xyz = r2.x, r1)");
            },
            [](KernelClient& client) {
                client.RunItems(kLanes, 16);
                for (uint32_t i = 0; i < kLanes; ++i) {
                    EXPECT_EQ(client.Buffer(0).Dword(4 * i), i);
                    EXPECT_EQ(client.Buffer(0).Dword(4 * i + 1), 100 + i);
                    EXPECT_EQ(client.Buffer(0).Dword(4 * i + 2), 100 + i);
                }
                // Halves of 32 lanes write in turns. One message ends the thread.
                const bool hasHalves = client.width == 32;
                EXPECT_EQ(std::ranges::count_if(client.units.messages, ReadsMemory), hasHalves ? 2 : 1);
                // In a dispatch that has no halves, 4 is one write to the group for the three
                // parts, one read, one write to u0 and the end of the thread.
                EXPECT_EQ(client.units.messages.size(), hasHalves ? 9u : 4u);
            });
}

// Messages know strides and places up to a limit. The group has 64 KB.
TEST(CombinedAccesses, ReachPartsOfAnyStructureInTheGroup)
{
    for (const uint32_t stride : {12, 60, 62, 63, 64, 68})
        for (const uint32_t lanes : {1u, kLanes})
            TestTools::ForEachKernel(
                [&](KernelClient& client) {
                    client.DeclareItems(lanes);
                    // g0 takes what g1 leaves of the 64 KB, rounded down to a dword: for 8 lanes
                    // of stride 62 that is 65536 - 496 = 65040 bytes.
                    client.kernel->DeclareRawSharedMemory(0, (0x10000 - lanes * stride) & ~3u, 4);
                    client.kernel->DeclareStructuredSharedMemory(1, stride, lanes);
                    client.kernel->DeclareTemporaryRegisters(4);
                    // The last aligned dword that fits into a structure: 56 for strides 62 and 63,
                    // since 58 and 59 are rounded down, and 64 for 68.
                    const std::string last = std::to_string((stride - 4) & ~3u);
                    // The parts are asked for in different ways: by a constant under a predicate,
                    // by a place in a register, r2.z = 4, and from element 0 for all lanes. r1
                    // starts as 7, which shows later what the loads left alone.
                    client.Write("AddInt r2.x = v0.x, 100\n ShiftLeft r2.y = v0.x, 4\n Move r2.z = 4\n"
                                 "CompareInt.GreaterEqual p0 = v0.x, 3\n Move r1 = 7\n"
                                 "StoreStructured g1.x = v0.x, " +
                                 last + ", r2.x\n StoreStructured g1.x = v0.x, 4, v0.x\n" +
                                 "(p0) LoadStructured r1.x = v0.x, " + last +
                                 ", g1.x\n LoadStructured r1.y = v0.x, r2.z, g1.x\n"
                                 "LoadStructured r1.z = 0, 4, g1.x\n StoreRaw u0 = r2.y, r1");
                },
                [&](KernelClient& client) {
                    client.RunItems(lanes, 16);
                    for (uint32_t i = 0; i < lanes; ++i) {
                        // Lanes 0 to 2 don't reach the 3 that p0 asks for, so r1.x keeps 7; lane 5
                        // reads 105. r1.z is lane 0's own number, 0, and r1.w is never loaded.
                        const uint32_t expected[] = {i < 3 ? 7 : 100 + i, i, 0, 7};
                        for (uint32_t c = 0; c < 4; ++c)
                            EXPECT_EQ(client.Buffer(0).Dword(4 * i + c), expected[c])
                                << "stride " << stride << ", lane " << i << ", result " << c;
                    }
                });
}

// What all lanes want is spread over the lanes of one message.
TEST(CombinedAccesses, ReadWhatIsTheSameForAllLanes)
{
    constexpr uint32_t kItems = 32;
    // None of the counts is a multiple of four, and up to 29 loads must become one message of a
    // thread. In a dispatch of 8 lanes, four dwords to a lane make 32 places, enough for 29.
    for (const uint32_t count : {6, 9, 17, 29})
        TestTools::ForEachKernel(
            [count](KernelClient& client) {
                client.DeclareItems(kItems);
                client.kernel->DeclareUAVRaw(1, false);
                client.kernel->DeclareTemporaryRegisters(4);
                std::string text = "AddressOf r1.xy = u0\nMove r2.x = v0.x\n";
                // Each step takes the next dword and folds it into r2.x at once. The sum depends
                // on the order, so values that change places show: item 0 goes from 0 to 7, 29 and
                // 98.
                for (uint32_t i = 0; i < count; ++i)
                    text += "LoadElement r3.x = r1.xy, u0, 4\nMultiplyAddUInt r2.x = r2.x, 3, r3.x\n"
                            "AddInt r1.x = r1.x, 4\n";
                client.Write(text + "ShiftLeft r3.x = v0.x, 2\nStoreRaw u1.x = r3.x, r2.x");
            },
            [count](KernelClient& client) {
                constexpr uint32_t kAddress = 0x10000000;
                std::vector<uint32_t> values(count); // and nothing behind
                for (uint32_t i = 0; i < count; ++i)
                    values[i] = i * i + 7;
                client.groupSize = {kItems, 1, 1};
                client.Buffer(0) = Surface::Buffer(values);
                client.Buffer(1) = Surface::Zeros(4 * kItems);
                // From FamC on the bytes also go into units.memory at kAddress, and the address
                // goes to the driver values. The copy is taken here, so buffer 0 has to be filled
                // before.
                if (client.family >= RenderCoreFamily::FamC) {
                    client.driverValues.emplace_back().fill(kAddress);
                    client.units.memory[kAddress] = client.Buffer(0).bytes;
                }
                client.Run({1, 1, 1});
                for (uint32_t i = 0; i < kItems; ++i) {
                    uint32_t expected = i;
                    for (const uint32_t value : values)
                        expected = 3 * expected + value;
                    EXPECT_EQ(client.Buffer(1).Dword(i), expected);
                }
                // A wide dispatch asks once for both of its halves.
                EXPECT_EQ(std::ranges::count_if(client.units.messages, ReadsMemory), kItems / client.width);
            });
}

// Call it before the kernel is compiled. The cast is unchecked, so client.kernel must be a
// COpenCLKernel.
void AskForStridedLoads(KernelClient& client)
{
    const auto option = static_cast<uint32_t>(CompileOption::CombineStridedLoads);
    EXPECT_TRUE(Ok(static_cast<COpenCLKernel*>(client.kernel)->shader->SetCompileOption(option, 1)));
}

// What a lane reads is what another one reads further on, and few messages have it all.
TEST(CombinedAccesses, ReadForNeighbours)
{
    constexpr uint32_t kItems = 64, kMostPlaces = 5;
    // Lane i reads the dwords from step * i + place on, for each of the places. Both lambdas use
    // the same numbers, one to write the program and one to foretell its result.
    struct Strided
    {
        const char* what;
        uint32_t step; // in dwords, from lane to lane
        uint32_t components;
        uint32_t places[kMostPlaces]; // that lane 0 reads
        // The count is for one thread of 8 or 16 lanes. A thread of 32 counts as two of 16.
        uint32_t messages[2];         // for 8 and for 16 lanes
        // Text put around the loads. If it isn't empty, the check takes it that only odd lanes
        // load, so another condition here needs a change there.
        const char* before = "";
        const char* behind = "";
        SHADER_USAGE number = SHADER_USAGE::ThreadID;
    };
    // With "numbers", 8 lanes at places 0, 2, 4, 6 and 8 want dwords 0 to 15 between them: two
    // messages of 8 in place of five. 16 lanes want 0 to 23, again two. In "one of two" the even
    // dwords 0 to 34 are 18 places, so 8 lanes need three messages. Under the If the even lanes
    // are off and can't read for others, so a lane has to fetch its own: 0 to 3, 4 to 7 and 8 make
    // three.
    const Strided cases[] = {
        {"numbers", 1, 1, {0, 4, 8, 6, 2}, {2, 2}},
        {"structures", 4, 4, {8, 0, 4, 16, 20}, {2, 2}},
        {"one of two", 2, 1, {6, 20, 2, 10, 0}, {3, 2}},
        {"their own neighbours", 1, 1, {3, 0, 2, 1, 0}, {1, 1}},
        {"by their number in the group",
         1,
         1,
         {0, 4, 8, 6, 2},
         {2, 2},
         "",
         "",
         SHADER_USAGE::ThreadIDInGroup},
        {"by their only number",
         3,
         1,
         {0, 12, 24, 6, 3},
         {2, 2},
         "",
         "",
         SHADER_USAGE::FlattenedThreadIDInGroup},
        {"not for lanes elsewhere",
         1,
         1,
         {0, 4, 8, 6, 2},
         {3, 3},
         "And r3.x = v0.x, 1\nIf.NonZero r3.x\n",
         "EndIf\n"},
    };
    for (const Strided& test : cases)
        TestTools::ForEachKernel(
            [&test](KernelClient& client) {
                AskForStridedLoads(client);
                client.kernel->DeclareThreadGroupSize(kItems, 1, 1);
                client.kernel->DeclareInput(0, test.number, SHADER_MASK::X);
                client.kernel->DeclareUAVRaw(0, false);
                client.kernel->DeclareUAVRaw(1, false);
                client.kernel->DeclareTemporaryRegisters(4);
                // The factor is the step in bytes, so r0.x is the front of what the lane reads.
                // r2.x starts as the lane's number, which stays there if the If shuts the lane
                // out.
                std::string text = "MultiplyAddUInt r0.x = v0.x, " + std::to_string(4 * test.step) +
                                   ", 0\nMove r2.x = v0.x\n" + test.before;
                // Place 8 with four components becomes an addition of 32, a load of r1.xyzw and
                // four steps of the sum, so that each component has its part in the result.
                for (const uint32_t place : test.places) {
                    const std::string channels = std::string("xyzw").substr(0, test.components);
                    text += "AddInt r0.y = r0.x, " + std::to_string(4 * place) + "\nLoadRaw r1." + channels +
                            " = r0.y, u0\n";
                    for (const char channel : channels)
                        text += std::string("MultiplyAddUInt r2.x = r2.x, 3, r1.") + channel + "\n";
                }
                client.Write(text + test.behind + "ShiftLeft r0.x = v0.x, 2\nStoreRaw u1.x = r0.x, r2.x");
            },
            [&test](KernelClient& client) {
                SCOPED_TRACE(test.what);
                std::vector<uint32_t> values(8 * kItems);
                for (uint32_t i = 0; i < values.size(); ++i)
                    values[i] = i * i + 7;
                client.groupSize = {kItems, 1, 1};
                client.Buffer(0) = Surface::Buffer(values);
                client.Buffer(1) = Surface::Zeros(4 * kItems);
                client.mayCopyUndefined = true; // from behind a register, where the right values follow
                client.Run({1, 1, 1});
                for (uint32_t i = 0; i < kItems; ++i) {
                    uint32_t expected = i;
                    for (const uint32_t place : test.places)
                        for (uint32_t c = 0; c < test.components && (*test.before == 0 || i % 2 != 0); ++c)
                            expected = 3 * expected + values[test.step * i + place + c];
                    EXPECT_EQ(client.Buffer(1).Dword(i), expected) << i;
                }
                const uint32_t lanes = std::min(client.width, 16u);
                EXPECT_EQ(std::ranges::count_if(client.units.messages, ReadsMemory),
                          kItems / lanes * test.messages[lanes == 16]);
            });
}

// A thread holds several rows of a narrow group: its lanes don't stand side by side.
TEST(CombinedAccesses, ReadByRowsOfNarrowGroups)
{
    // Items 0 to 3 have v0.y = 0 and items 4 to 7 have 1, so the address stands still along a row
    // and then goes on by 4 bytes. Taken for an even step from lane to lane, a neighbour's value
    // would be a wrong one. The test checks results and leaves the number of messages open.
    constexpr uint32_t kWidth = 4, kHeight = 16;
    static constexpr uint32_t kPlaces[] = {0, 4, 8, 6, 2};
    TestTools::ForEachKernel(
        [](KernelClient& client) {
            AskForStridedLoads(client);
            client.kernel->DeclareThreadGroupSize(kWidth, kHeight, 1);
            client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X | SHADER_MASK::Y);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareTemporaryRegisters(4);
            std::string text = "ShiftLeft r1.x = v0.y, 2\nMove r3.x = 0\n";
            for (const uint32_t place : kPlaces)
                text += "AddInt r1.y = r1.x, " + std::to_string(4 * place) +
                        "\nLoadRaw r2.x = r1.y, u0\nMultiplyAddUInt r3.x = r3.x, 3, r2.x\n";
            client.Write(text + R"(
                MultiplyAddUInt r0.x = v0.y, 4, v0.x
                ShiftLeft r0.x = r0.x, 2
                StoreRaw u1.x = r0.x, r3.x)");
        },
        [](KernelClient& client) {
            std::vector<uint32_t> values(2 * kHeight);
            for (uint32_t i = 0; i < values.size(); ++i)
                values[i] = i * i + 7;
            client.groupSize = {kWidth, kHeight, 1};
            client.dimensions = 3;
            client.Buffer(0) = Surface::Buffer(values);
            client.Buffer(1) = Surface::Zeros(4 * kWidth * kHeight);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < kWidth * kHeight; ++i) {
                uint32_t expected = 0;
                for (const uint32_t place : kPlaces)
                    expected = 3 * expected + values[i / kWidth + place];
                // The four items of a row get the same sum: for item 5, i / kWidth is 1 and the
                // first value is values[1] = 8.
                EXPECT_EQ(client.Buffer(1).Dword(i), expected) << i;
            }
        });
}

// --- Buffers and textures of vertex shaders

size_t BytesOfVertices(RenderCoreFamily family, bool isVec4, bool pairsVectors, const std::string& text)
{
    // Compiles a vertex shader and gives back the size of its kernel in bytes. Nothing is run, so
    // callers learn of shorter code and not of right results.
    TestTools::VertexCompile vertex(family);
    if (isVec4)
        vertex.KeepOnVec4Path();
    CVertexShader& shader = *vertex.shader;
    constexpr auto kOption = static_cast<uint32_t>(CompileOption::PairSimd8Loads);
    EXPECT_TRUE(Ok(shader.SetCompileOption(kOption, pairsVectors)));
    shader.bindings.hasLayout = true;
    shader.bindings.layout.firstConstantBuffer = shader.bindings.layout.lastConstantBuffer = 16;
    shader.bindings.layout.firstResource = shader.bindings.layout.lastResource = 32;
    shader.program->DeclareConstantBuffer(0);
    shader.program->DeclareResource(0, {SHADER_RESOURCE_TYPE::Texture3D, SHADER_RESOURCE_RETURN_TYPE::Float});
    shader.DeclareInput(0, SHADER_USAGE::None, SHADER_MASK::XYZW);
    shader.DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
    for (uint32_t temporary = 0; temporary < 2; ++temporary)
        shader.program->temporaries->Declare(temporary);
    TestTools::ParseIL(text, *shader.program->mainProgram);
    EXPECT_EQ(vertex.Compile(), ErrorCode::Success);
    return vertex.Kernel().size();
}

TEST(CombinedAccesses, ShortenVertexShaders)
{
    for (const RenderCoreFamily family : TestTools::kFamilies) {
        SCOPED_TRACE(static_cast<int>(family));
        // A texel whose place is computed in two ways
        const std::string place = "AddInt r0 = v0, 3 \n LoadTexel r0 = r0, t0 \n ";
        // v0 + 1 + 2 is v0 + 3, so r1 loads the texel that r0 has. The kernel must be as long as
        // one that adds r0 to itself: the second load and its additions have to go.
        EXPECT_EQ(BytesOfVertices(family, true, false,
                                  place + "AddInt r1 = v0, 1 \n AddInt r1 = r1, 2 \n "
                                          "LoadTexel r1 = r1, t0 \n AddFloat o0 = r0, r1"),
                  BytesOfVertices(family, true, false, place + "AddFloat o0 = r0, r0"));
        // Two vectors of a buffer, if the client asks for such pairs
        const std::string vectors = "Move r0 = cb0[v0.x] \n AddFloat o0 = r0, cb0[v0.x+3]";
        // The two vectors stand three apart at an index known only at run time. With the option
        // the kernel must be shorter; nothing is asked of the families before FamC.
        if (family >= RenderCoreFamily::FamC) {
            EXPECT_LT(BytesOfVertices(family, false, true, vectors),
                      BytesOfVertices(family, false, false, vectors));
        }
    }
}

} // namespace
} // namespace OXA
