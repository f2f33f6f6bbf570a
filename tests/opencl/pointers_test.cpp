// Kernels that reach memory through addresses.
#include "frontend/glcl/compute_kernel.h"
#include "frontend/pointer_client.h"
#include "shared/kernel/decode.h"

#include <algorithm>
#include <cstring>

namespace OXA {
namespace {

using TestTools::AddOffset;
using TestTools::ForEachClient;
using TestTools::KernelClient;
using TestTools::PointerClient;
using TestTools::Surface;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// Compiles small kernel programs that load, store, compare and count through computed addresses,
// runs them on the clients that ForEachClient supplies, and compares the memory they leave with
// the same arithmetic done in C++. A test declares its memory on the kernel, hands over program
// text with Write, compiles, binds contents and extra input values, runs, and only then reads
// results or recorded messages. Unless a test asks for fewer, a group has 64 lanes, so Run({2, 1,
// 1}) means 128. Buffers mostly start with consecutive numbers, first, first + 1 and so on, so
// that a wrong result shows which place was read instead. Tests that compare message counts keep
// them in vectors outside the client loop and rely on meeting the clients in the same order each
// time.
std::vector<uint32_t> Numbers(uint32_t count, uint32_t first)
{
    std::vector<uint32_t> numbers(count);
    for (uint32_t i = 0; i < count; ++i)
        numbers[i] = first + i;
    return numbers;
}

// Each lane works on its own 16 bytes, at 16 times its number. The word load writes r2.y and so
// takes component y, the second word, while the byte load takes the first byte. The offset of 8 at
// the end comes on top of the lane's own, because AddOffset changes r0 in place; the last byte
// thus goes into the third dword.
TEST(OpenCLPointers, ReadAndWriteElementsOfAllSizes)
{
    ForEachClient([](PointerClient& client) {
        client.kernel->DeclareUAVRaw(0, false);
        client.Write("AddressOf r0.xyzw = u0\n"
                     "ShiftLeft r1.x = v0.x, 4\n" +
                     AddOffset(client, "r1.x") + R"(
                     LoadByte r2.x = r0.xy, u0, 0
                     LoadWord r2.y = r0.xy, u0, 0
                     LoadElement r3.xyzw = r0.xy, u0.yxzw, 4
                     AddInt r3.x = r3.x, r2.x
                     AddInt r3.y = r3.y, r2.y
                     StoreElement u0.xyzw = r0.xy, r3.xyzw, 4
                     StoreByte u0.x = r0.xy, 255, 0
                     ShiftRightLogical r2.x = r3.w, 8
                     Move r1.x = 8
                     )" +
                     AddOffset(client, "r1.x") + "StoreByte u0.x = r0.xy, r2.x, 0");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        std::vector<uint32_t> values = Numbers(4 * 128, 0x10203);
        client.Bind(0, values);
        client.Run({2, 1, 1});
        // Lane 0 starts with 0x10203 to 0x10206. Its first dword becomes 0x10204 + 3 = 0x10207 and
        // then 0x102FF by the byte store, the second 0x10203 + 1 = 0x10204, and the third takes
        // 0x02 from the fourth, which gives 0x10202. Both x and y are copied first, since the loop
        // overwrites them.
        for (uint32_t i = 0; i < values.size(); i += 4) {
            const uint32_t x = values[i], y = values[i + 1];
            values[i] = ((y + (x & 0xFF)) & ~0xFFu) | 0xFF;
            values[i + 1] = x + (x >> 16); // the second word
            values[i + 2] = (values[i + 2] & ~0xFFu) | (values[i + 3] >> 8 & 0xFF);
        }
        EXPECT_EQ(client.Contents(0), values);
    });
}

// One message reads both, from where the second one looks.
TEST(OpenCLPointers, ReadElementsFromBehind)
{
    ForEachClient([](PointerClient& client) {
        client.kernel->DeclareUAVRaw(0, false);
        // The first load looks 8 bytes behind the second. AddOffset moves r0 itself, so r2 keeps
        // the plain base and is copied back before the lower offset is added; otherwise the second
        // load would look at the sum of both offsets.
        client.Write(
            "AddressOf r0.xyzw = u0\nMove r2 = r0\nShiftLeft r1.x = v0.x, 4\nAddInt r1.y = r1.x, 8\n" +
            AddOffset(client, "r1.y") + "LoadElement r3.x = r0.xy, u0, 4\nMove r0 = r2\n" +
            AddOffset(client, "r1.x") +
            "LoadElement r3.y = r0.xy, u0.x, 4\nStoreElement u0.xy = r0.xy, r3.xy, 4");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        std::vector<uint32_t> values = Numbers(4 * 64, 100);
        client.Bind(0, values);
        client.Run({1, 1, 1});
        // The second dword must take the first before that one is overwritten. Lane 0 turns 100,
        // 101, 102, 103 into 102, 100, 102, 103.
        for (uint32_t i = 0; i < values.size(); i += 4) {
            values[i + 1] = values[i];
            values[i] = values[i + 2];
        }
        EXPECT_EQ(client.Contents(0), values);
    });
}

// Where the place is known, no load needs the pointer.
TEST(OpenCLPointers, ReadConstants)
{
    ForEachClient([](PointerClient& client) {
        if (client.HasAddressSpace())
            return;
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareConstantBuffer(1);
        // 20 bytes are five dwords, and the constants count from 100, so every lane loads 105 to
        // 108. The lane number only chooses the 16 bytes that the result goes to.
        client.Write(R"(
            AddressOf r0.xyzw = cb1
            AddInt r0.x = r0.x, 20
            LoadElement r3.xyzw = r0.xy, cb1, 4
            ShiftLeft r2.x = v0.x, 4
            StoreRaw u0.xyzw = r2.x, r3.xyzw)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        client.units.surfaces[TestTools::PlainLayout().stages[0].firstConstantBuffer + 1] =
            Surface::Buffer(Numbers(16, 100));
        client.Buffer(0) = Surface::Zeros(16 * 64);
        client.Run({1, 1, 1});
        for (uint32_t i = 0; i < 4 * 64; ++i)
            ASSERT_EQ(client.Buffer(0).Dword(i), 105 + i % 4);
    });
}

// Eight lanes share out what all of them want, from the lowest place on.
TEST(OpenCLPointers, ReadTheSameForAllLanes)
{
    ForEachClient([](PointerClient& client) {
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareConstantRegister(0);
        // The constant puts the base at byte 16. From there the loads begin at 16 + 40 = 56, at
        // 16, and at 16 + 20 = 36, which are the dwords 14, 4 and 9. Copying r4 back undoes the
        // 40, so that the 20 counts from 16 again. The results go behind byte 256, where none of
        // these loads look, so the order of threads doesn't matter.
        client.Write("AddressOf r0.xyzw = u0\n" + AddOffset(client, "c0.x") + "Move r4 = r0\n" +
                     AddOffset(client, "40") + "LoadElement r2.x = r0.xy, u0, 4\nMove r0 = r4\n" +
                     "LoadElement r2.y = r0.xy, u0, 4\n" + AddOffset(client, "20") +
                     "LoadElement r2.zw = r0.xy, u0.xyzx, 4\nAddInt r2.x = r2.x, v0.x\n"
                     "AddressOf r0.xyzw = u0\nShiftLeft r3.x = v0.x, 4\nAddInt r3.x = r3.x, 256\n" +
                     AddOffset(client, "r3.x") + "StoreElement u0 = r0.xy, r2, 4");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        // The register file holds floats, so the offset goes in as bits. A conversion to 16.0f
        // would give the kernel another integer.
        client.constants[0] = {std::bit_cast<float>(16u)};
        client.Bind(0, Numbers(64 + 4 * 64, 100));
        client.Run({1, 1, 1});
        // The first 64 dwords stay as they were. Behind them each lane leaves dword 14 plus its
        // number, then dword 5 because the destination is y, then dword 11 for z, and dword 9
        // because w is swizzled to x.
        std::vector<uint32_t> expected = Numbers(64, 100);
        for (uint32_t i = 0; i < 64; ++i)
            expected.insert(expected.end(), {114 + i, 105, 111, 109});
        EXPECT_EQ(client.Contents(0), expected);
    });
}

// Vectors of small elements go to memory in dwords where the address allows it.
TEST(OpenCLPointers, ShareMessagesWhereElementsFillDwords)
{
    struct Case
    {
        const char* load;
        const char* store;
        // Size of one element. A lane owns four of them, and the program shifts its number by 1 +
        // bytes, which gives 4 * bytes only for 1 and 2: shifts by 2 and 3 make 4 and 8 bytes. A
        // case with another size needs another shift.
        uint32_t bytes;
    };
    constexpr Case kCases[] = {
        {"LoadElement half r3 = r0.xy, u0, ", "StoreElement u0 = r0.xy, half r3.wxyz, ", 2},
        {"LoadWord r3 = r0.xy, u0, ", "StoreWord u0 = r0.xy, r3.wxyz, ", 2},
        {"LoadByte r3 = r0.xy, u0, ", "StoreByte u0 = r0.xy, r3.wxyz, ", 1}};
    for (const Case& c : kCases) {
        // Begins anew for each case. The pass with alignment 0 fills it and the pass with 4 reads
        // it by index, so both must meet the clients in the same order, and 0 must come first.
        std::vector<size_t> apart; // messages, for each client
        for (const char* alignment : {"0\n", "4\n"}) {
            size_t index = 0;
            ForEachClient([&](PointerClient& client) {
                client.kernel->DeclareUAVRaw(0, false);
                client.Write("AddressOf r0.xyzw = u0\nShiftLeft r2.x = v0.x, " + std::to_string(1 + c.bytes) +
                             "\n" + AddOffset(client, "r2.x") + c.load + alignment + c.store + alignment);
                ASSERT_EQ(client.Compile(), ErrorCode::Success);
                // For two-byte elements the low words run from 0x3800 to 0x387F and the high words
                // are 0x3C01. As half floats these are finite, normal numbers, so a passage
                // through 32-bit floats keeps their bits.
                std::vector<uint32_t> values = Numbers(64 * c.bytes, 0x3C013800);
                client.Bind(0, values);
                client.Run({1, 1, 1});
                for (uint32_t i = 0; i < 64; ++i) { // the last element comes first
                    uint8_t* const element = reinterpret_cast<uint8_t*>(values.data()) + 4 * c.bytes * i;
                    // The swizzle wxyz stores the old fourth element first and moves the others up
                    // by one. With bytes, 00 38 01 3C in memory becomes 3C 00 38 01.
                    std::rotate(element, element + 3 * c.bytes, element + 4 * c.bytes);
                }
                EXPECT_EQ(client.Contents(0), values);
                // The message that ends a thread is left out, as it moves no data and would blur
                // the comparison between the two passes.
                const size_t messages =
                    std::ranges::count(client.units.messages, false, &TestTools::Message::endOfThread);
                if (*alignment == '0')
                    apart.push_back(messages);
                else
                    EXPECT_LT(2 * messages, apart[index++]);
            });
        }
    }
}

// Kernels see by themselves which addresses are multiples of four. Variables that ask for no such place may
// lie anywhere.
TEST(OpenCLPointers, ShareMessagesWherePlacesAreKnown)
{
    struct Case
    {
        const char* alignment; // that the program tells
        // The alignment that the variable g1 is declared with, and the byte where the runtime puts
        // it. The place must respect the alignment: 8 is a multiple of 4, whereas 5 is possible
        // only because the last case asks for 1.
        uint32_t ofVariable, place;
    };
    constexpr Case kCases[] = {{"4\n", 4, 8}, {"0\n", 4, 8}, {"0\n", 1, 5}};
    // Filled by the first case alone, where the program promises the alignment, and compared with
    // by the later ones. It therefore lives outside the loop over cases, while the index restarts
    // for each of them.
    std::vector<size_t> told; // messages, for each client
    // The reference matters: the branch that fills the list knows the first case by its address,
    // and a copy would never match.
    for (const Case& c : kCases) {
        size_t index = 0;
        ForEachClient([&](PointerClient& client) {
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareVariableSharedMemory(0, 1);
            client.kernel->DeclareVariableSharedMemory(1, c.ofVariable);
            // The loop walks u1 in four steps of 16 bytes and leaves it at 64, adding up each
            // component in r1. Every lane then writes the sums to its own 16 bytes of g1 and reads
            // them back, so that loads and stores of shared memory count among the messages too.
            client.Write(std::string("Move r2.y = 0\nMove r1 = 0\nLoop\nAddressOf r0.xyzw = u1\n") +
                         AddOffset(client, "r2.y") + "LoadElement r4.xyzw = r0.xy, u1, " + c.alignment +
                         "AddInt r1 = r1, r4\nAddInt r2.y = r2.y, 16\nCompareUInt.Equal r2.z = r2.y, 64\n"
                         "BreakConditional.NonZero r2.z\nEndLoop\n"
                         "AddressOf r4.xyzw = g1\nShiftLeft r2.x = v0.x, 4\nAddInt r4.x = r4.x, r2.x\n"
                         "StoreElement g1 = r4.xy, r1, " +
                         c.alignment + "AddressOf r0.xyzw = u0\n" + AddOffset(client, "r2.x") +
                         "LoadElement r3.xyzw = r0.xy, u0, " + c.alignment + "LoadElement r1 = r4.xy, g1, " +
                         c.alignment + "AddInt r3 = r3, r1\nStoreElement u0 = r0.xy, r3.wxyz, " +
                         c.alignment);
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            std::vector<uint32_t> values = Numbers(4 * 64, 1000);
            client.Bind(0, values);
            client.Bind(1, Numbers(4 * 4, 1));
            // The values follow the order in which the variables were declared: 0 for the place of
            // the first, then the place of g1. Shared memory has to reach from there over 16 bytes
            // for each of 64 lanes.
            client.AddValue(0, 4);
            client.AddValue(c.place, 4);
            client.variableBytes = c.place + 16 * 64;
            client.Run({1, 1, 1});
            // Lane 0 has 1000 to 1003 and adds 28, 32, 36 and 40, which makes 1028, 1033, 1038 and
            // 1043. The swizzled store then puts 1043 in front.
            for (uint32_t i = 0; i < values.size(); i += 4) {
                for (uint32_t j = 0; j < 4; ++j)
                    values[i + j] += 28 + 4 * j; // 1 + 5 + 9 + 13 and so on
                std::rotate(&values[i], &values[i] + 3, &values[i] + 4);
            }
            EXPECT_EQ(client.Contents(0), values);
            const size_t messages =
                std::ranges::count(client.units.messages, false, &TestTools::Message::endOfThread);
            if (&c == kCases)
                told.push_back(messages);
            else if (c.ofVariable == 4)
                EXPECT_EQ(messages, told[index++]);
            else
                EXPECT_GT(messages, told[index++]);
        });
    }
}

// On request one message brings what all lanes want, unless the address has 64 bits or a lane misses it.
TEST(OpenCLPointers, ReadBlocksForAllLanes)
{
    // The lanes store their results in the first 4 * 64 dwords, and the shared block begins five
    // dwords after those. No store can thus change what a later thread still has to load.
    constexpr uint32_t kFirst = 5 + 4 * 64;
    const std::vector<uint32_t> values = Numbers(kFirst + 6, 100);
    std::vector<uint32_t> expected = values;
    // Lanes whose number has bit 1 look 8 bytes further for the second load, and replace y and w
    // of the first one inside the branch. Their w comes from dword 2 + 3 = 5 of the block, which
    // is also the last dword of the buffer, so reading any further would leave it.
    for (uint32_t i = 0; i < 64; ++i) {
        const uint32_t* const block = &values[kFirst];
        const bool isFurther = i & 2;
        const uint32_t* const other = block + (isFurther ? 2 : 0);
        expected[4 * i] = block[1] + other[0] + 16 * i;
        expected[4 * i + 1] = (isFurther ? block[3] : block[0]) + other[1];
        expected[4 * i + 2] = block[2] + block[5]; // the last one
        expected[4 * i + 3] = isFurther ? block[5] : block[3];
    }
    // Filled while the option is off and compared with while it is on, so 0 must come before 1 in
    // the loop. What counts here are registers that come back, not messages, because one message
    // for all lanes brings less data.
    std::vector<uint32_t> answers; // registers, for each client
    for (const uint32_t readsBlocks : {0, 1}) {
        size_t index = 0;
        ForEachClient(
            [&](PointerClient& client) {
                const auto option = static_cast<uint32_t>(CompileOption::ReadSharedBlocks);
                CComputeShader& shader = *static_cast<COpenCLKernel*>(client.kernel)->shader;
                ASSERT_TRUE(Ok(shader.SetCompileOption(option, readsBlocks)));
                client.kernel->DeclareUAVRaw(0, false);
                client.kernel->DeclareConstantRegister(0);
                // Before the branch all lanes agree on the address. Inside it only some lanes take
                // part, and behind it r1 differs between lanes, so that load can't be shared. The
                // load 20 bytes further starts from r0 again, which is the same for all.
                client.Write("AddressOf r0.xyzw = u0\n" + AddOffset(client, "c0.x") + R"(
                         LoadElement r3.xyzw = r0.xy, u0.yxzw, 4
                         Move r1.xyzw = r0.xyzw
                         And r2.x = v0.x, 2
                         If.NonZero r2.x
                         AddInt r1.x = r0.x, 8
                         LoadElement r3.yw = r1.xy, u0.xyzw, 4
                         EndIf
                         LoadElement r4.xy = r1.xy, u0.xyzw, 4
                         AddInt r3.xy = r3.xy, r4.xy
                         )" + AddOffset(client, "20") +
                             R"(LoadElement r4.z = r0.xy, u0.xxxx, 4
                         AddInt r3.z = r3.z, r4.z
                         AddressOf r0.xyzw = u0
                         ShiftLeft r2.x = v0.x, 4
                         )" + AddOffset(client, "r2.x") +
                             "AddInt r3.x = r3.x, r2.x\nStoreElement u0.xyzw = r0.xy, r3.xyzw, 4");
                ASSERT_EQ(client.Compile(), ErrorCode::Success);
                client.constants[0] = {std::bit_cast<float>(4 * kFirst)};
                client.Bind(0, values);
                client.Run({1, 1, 1});
                EXPECT_EQ(client.Contents(0), expected);
                uint32_t registers = 0;
                for (const TestTools::Message& message : client.units.messages)
                    registers += message.endOfThread ? 0 : message.ResponseLength();
                if (!readsBlocks)
                    answers.push_back(registers);
                else if (client.input.addressBytes == 4)
                    EXPECT_LT(registers, answers[index]);
                else
                    EXPECT_EQ(registers, answers[index]);
                ++index;
            });
    }
}

// FamD adds the parts of an address itself.
TEST(OpenCLPointers, LeadIntoArrays)
{
    ForEachClient([](PointerClient& client) {
        if (client.family != RenderCoreFamily::FamD)
            return;
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareRawSharedMemory(0, 4 * 64, 4);
        // The operands behind the base are an index, a step in bytes and an offset, so the first
        // load reads at 12 * lane + 4. Shared memory holds 64 dwords for each group, hence the
        // mask for lanes 64 to 127 of the second group. The step of the later store comes from a
        // register instead of a literal.
        client.Write(R"(
            AddressOf r0.xyzw = u0
            AddressOf r1.xyzw = g0
            And r2.x = v0.x, 63
            LoadElementComposed r3.xy = r0.xy, v0.x, 12, 4, u0.yxzw
            StoreElementComposed g0.x = r1.xy, r2.x, 4, 0, r3.x
            LoadWordComposed r3.x = r1.xy, r2.x, 4, 0, g0
            Move r2.y = 12
            StoreElementComposed u0.x = r0.xy, v0.x, r2.y, 0, r3.x
            StoreByteComposed u0.xy = r0.xy, v0.x, 12, 8, 7)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        std::vector<uint32_t> values = Numbers(3 * 128, 0x10000);
        client.Bind(0, values);
        client.Run({2, 1, 1});
        // The first dword must be set while the third still has its old low word. Lane 0 turns
        // 0x10000, 0x10001, 0x10002 into 2, 0x10001, 0x10707, where the two bytes of 7 fill the
        // low word.
        for (uint32_t i = 0; i < values.size(); i += 3) {
            values[i] = values[i + 2] & 0xFFFF;
            values[i + 2] = (values[i + 2] & 0xFFFF0000) | 0x707;
        }
        EXPECT_EQ(client.Contents(0), values);
    });
}

// Messages know one array for all lanes, with small elements. Anything else takes a sum.
TEST(OpenCLPointers, LeadIntoOtherArraysForEachLane)
{
    ForEachClient([](PointerClient& client) {
        if (client.family != RenderCoreFamily::FamD)
            return;
        for (const uint32_t uav : {0, 1, 2})
            client.kernel->DeclareUAVRaw(uav, false);
        client.kernel->DeclareRawSharedMemory(0, 512, 4);
        // Odd lanes start from u1 and even ones from u0, so the first load has no common base.
        // Inside the branch all active lanes share u0 again. In g0 each lane has a base of its
        // own, 4 bytes apart, and chooses between two halves of 256 bytes, which together fill the
        // 512 declared.
        client.Write(R"(
            AddressOf r0.xyzw = u0
            AddressOf r1.xyzw = u1
            And r2.x = v0.x, 1
            Move r3.xyzw = 0
            ConditionalMove.NonZero r0.xyzw = r2.xxxx, r1.xyzw, r0.xyzw
            LoadElementComposed r3.x = r0.xy, v0.x, 4, 8, u0
            If.NonZero r2.x
                AddressOf r0.xyzw = u0
                )" + AddOffset(client, "16") +
                     R"(
                LoadElementComposed r3.y = r0.xy, v0.x, 4, 0, u0.xxxx
            EndIf
            AddressOf r1.xyzw = g0
            ShiftLeft r4.x = v0.x, 2
            AddInt r1.x = r1.x, r4.x
            StoreElementComposed g0.x = r1.xy, r2.x, 256, 0, r3.x
            LoadElementComposed r3.z = r1.xy, r2.x, 256, 0, g0.xxxx
            LoadElementComposed r3.w = r1.xy, 1, 256, 0, g0.xxxx
            ShiftLeft r4.x = v0.x, 4
            StoreRaw u2.xyzw = r4.x, r3.xyzw)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        // The load in the branch reads dword lane + 4, at most 63 + 4 = 67, so 68 values are just
        // enough.
        client.Bind(0, Numbers(68, 100));
        client.Bind(1, Numbers(68, 5000));
        client.mayCopyUndefined = true;
        client.Buffer(2) = Surface::Zeros(16 * 64);
        client.Run({1, 1, 1});
        // The offset of 8 bytes leads to dword lane + 2. The last column reads the upper half of
        // g0, where only odd lanes have stored. Even lanes find a place that nobody wrote, and the
        // expected 0 relies on shared memory starting as zeros.
        for (uint32_t i = 0; i < 64; ++i) {
            const bool isOdd = i % 2 != 0;
            const uint32_t found = (isOdd ? 5002 : 102) + i;
            const uint32_t expected[] = {found, isOdd ? 104 + i : 0, found, isOdd ? found : 0};
            for (uint32_t c = 0; c < 4; ++c)
                EXPECT_EQ(client.Buffer(2).Dword(4 * i + c), expected[c]) << i << " " << c;
        }
    });
}

// An array may be larger than 32 bits count: neither the product nor its sum with the offset wraps.
TEST(OpenCLPointers, ReachFarElements)
{
    struct Array
    {
        // Index, step and offset as program text. They are literals or registers that the program
        // sets: r2.y is 12, r2.z is 4, and r3.x and r3.y are the lane number plus a large
        // constant.
        const char* terms; // behind the base
        // For the first lane, 357913942 * 12 is 0x100000008, and 4 more make 0x10000000C. In the
        // last entry 1073741823 * 4 is 0xFFFFFFFC, still within 32 bits, and only adding
        // 0xFFFFFFF8 leads to 0x1FFFFFFF4. The offset counts as unsigned there, not as -8.
        uint64_t distance; // of the first element
        uint32_t step;     // bytes
    };
    constexpr uint32_t kLaneBytes = 4096; // where each lane has an array of its own
    for (const bool hasOwn : {false, true})
        for (const Array& array :
             {Array{"r3.x, 12, 4", 0x10000000C, 12}, Array{"r3.x, r2.y, 4", 0x10000000C, 12},
              Array{"r3.x, 12, r2.z", 0x10000000C, 12}, Array{"1073741823, 4, 8", 0x100000004, 0},
              Array{"r3.y, 4, 4294967288", 0x1FFFFFFF4, 4}})
            ForEachClient([&](PointerClient& client) {
                if (client.family != RenderCoreFamily::FamD || client.input.addressBytes != 8)
                    return;
                SCOPED_TRACE(array.terms);
                // Distance between the places of neighbouring lanes: the step of the array, and
                // another 4096 bytes where each lane has its own base. It is also the number that
                // the kernel adds. Where it is 0, all lanes share one dword and store back what
                // they read, so their order can't matter.
                const uint32_t step = array.step + hasOwn * kLaneBytes;
                client.kernel->DeclareUAVRaw(0, false);
                client.kernel->DeclareUAVRaw(1, false);
                const std::string place = std::string(hasOwn ? "r1.xy, " : "r0.xy, ") + array.terms;
                client.Write(R"(
                    AddressOf r0.xyzw = u0
                    Move r1.xy = r0.xy
                    ShiftLeft r2.x = v0.x, 12
                    AddInt r1.x = r1.x, r2.x
                    Move r2.yz = (0, 12, 4, 0)
                    AddInt r3.x = v0.x, 357913942
                    AddInt r3.y = v0.x, 1073741823
                    LoadElementComposed r4.x = )" +
                             place + ", u0\nAddInt r4.y = r4.x, " + std::to_string(step) +
                             "\nStoreElementComposed u0.x = " + place + R"(, r4.y
                    ShiftLeft r2.x = v0.x, 2
                    StoreRaw u1.x = r2.x, r4.x)");
                ASSERT_EQ(client.Compile(), ErrorCode::Success);
                // Room for 64 lanes at the widest distance, 4096 + 12 bytes. The last lane touches
                // dword 63 * 4108 / 4 = 64701 of 65728.
                std::vector<uint32_t> values = Numbers(64 * (kLaneBytes + 12) / 4, 7);
                client.Bind(0, {});
                // The array gets a block of memory of its own, more than 4 GiB behind the base
                // address of the bound buffer. A sum cut to 32 bits would miss it: 0x10000000C
                // would become 12 bytes behind the base.
                const uint64_t begin = client.units.memory.begin()->first + array.distance;
                client.units.memory[begin] = Surface::Buffer(values).bytes;
                client.Buffer(1) = Surface::Zeros(4 * 64);
                client.Run({1, 1, 1});
                for (uint32_t i = 0; i < 64; ++i) {
                    EXPECT_EQ(client.Buffer(1).Dword(i), values[i * step / 4]) << i;
                    values[i * step / 4] += step;
                }
                EXPECT_EQ(client.units.memory[begin], Surface::Buffer(values).bytes);
            });
}

// Lanes of one thread mean different buffers.
TEST(OpenCLPointers, LeadToAnyBuffer)
{
    ForEachClient([](PointerClient& client) {
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareUAVRaw(1, false);
        client.kernel->DeclareUAVRaw(2, false);
        // The conditional move gives odd lanes the pointer to u1 and leaves even ones with u0, so
        // load and atomic operation have to reach two buffers from one thread, although the text
        // names only u0. The atomic operation returns the value from before the addition, which
        // goes to u2.
        client.Write("AddressOf r0.xyzw = u0\n"
                     "AddressOf r1.xyzw = u1\n"
                     "And r2.x = v0.x, 1\n"
                     "ConditionalMove.NonZero r0.xyzw = r2.xxxx, r1.xyzw, r0.xyzw\n"
                     "ShiftLeft r2.x = v0.x, 2\n" +
                     AddOffset(client, "r2.x") + R"(
                     LoadElement r3.x = r0.xy, u0, 4
                     AddInt r3.x = r3.x, 1000
                     MemoryAtomicAdd r4.x = u0, r0.xy, r3.x
                     AddressOf r0.xyzw = u2
                     )" +
                     AddOffset(client, "r2.x") + "StoreElement u0.x = r0.xy, r4.x, 4");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        // Only one generation has no loops for half of a wide thread.
        EXPECT_EQ(client.width, client.family == RenderCoreFamily::FamB ? std::min(client.kernelWidth, 16u)
                                                                        : client.kernelWidth);
        std::vector<uint32_t> values[] = {Numbers(128, 0), Numbers(128, 5000), Numbers(128, 0)};
        for (uint32_t i = 0; i < 3; ++i)
            client.Bind(i, values[i]);
        client.Run({2, 1, 1});
        // The old value has to be copied before it changes. Lane 1 finds 5001 in the second
        // buffer, leaves 5001 in the third one, and makes it 5001 + 6001 = 11002.
        for (uint32_t i = 0; i < 128; ++i) {
            uint32_t& value = values[i % 2][i];
            values[2][i] = value;
            value += value + 1000;
        }
        for (uint32_t i = 0; i < 3; ++i)
            EXPECT_EQ(client.Contents(i), values[i]) << i;
    });
}

// All lanes find the same pointer in memory, and need no turns for its buffer.
TEST(OpenCLPointers, LeadAllLanesToTheBufferThatMemoryNames)
{
    ForEachClient([](PointerClient& client) {
        if (client.HasAddressSpace()) // where pointers name no buffer
            return;
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareUAVRaw(1, false);
        client.Write(R"(AddressOf r0.xyzw = u0
                        LoadElement r1.xy = r0.xy, u0, 4
                        LoadElement r2.x = r1.xy, u0, 4
                        AddInt r2.x = r2.x, v0.x
                        ShiftLeft r3.x = v0.x, 2
                        StoreRaw u1.x = r3.x, r2.x)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        // Turns for different buffers would need a loop, and a loop needs a jump. Code without any
        // jump target thus shows that the kernel treats the loaded pointer as the same for all
        // lanes.
        const auto code = TestTools::DecodeAll(client.code, static_cast<TestTools::Family>(client.family));
        EXPECT_TRUE(std::ranges::none_of(code, [](const auto& ir) { return ir.jumpTarget.has_value(); }));
        // The first two dwords are the pointer itself: byte 8 of the buffer in the slot of u0. It
        // leads to the third dword, 77, to which each lane adds its number.
        client.Bind(0, {8, KernelClient::kFirstUAV, 77});
        client.Bind(1, Numbers(64, 0));
        client.Run({1, 1, 1});
        EXPECT_EQ(client.Contents(1), Numbers(64, 77));
    });
}

// Lanes read side by side, value behind value.
TEST(OpenCLPointers, LeadToBlocks)
{
    ForEachClient([](PointerClient& client) {
        if (client.kernelWidth == 32)
            return;
        client.kernel->DeclareUAVRaw(0, false);
        // A lane accounts for 8 dwords, and a thread reads 8 * width of them from the address of
        // its first lane. Component c of a lane lies at dword c * width + lane, not side by side
        // with its other components. With 8 lanes, x of lane 3 is dword 3 and y is dword 11.
        client.Write("ShiftLeft r2.x = v0.x, 5\n"
                     "AddressOf r0.xyzw = u0\n" +
                     AddOffset(client, "r2.x") + R"(
                     ReadBufferRunWide r1.xyzw, r3.xyzw = r0.xy, u0
                     ReadBufferRun r4.xy = r0.xy, u0
                     AddInt r1.x = r1.x, r4.y
                     WriteBufferRunWide u0.xyzw = r0.xy, r3.xyzw, r1.xyzw)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        std::vector<uint32_t> values = Numbers(8 * 64, 0x10000);
        client.Bind(0, values);
        client.Run({1, 1, 1});
        const uint32_t width = client.width;
        // The store swaps the halves, r3 before r1, which turns the block by 4 * width. What was x
        // now begins the second half, and there each lane adds the old y, found at width + lane.
        // The copy in old is needed because the block is changed in place.
        for (uint32_t first = 0; first < values.size(); first += 8 * width) {
            const std::vector<uint32_t> old(values.begin() + first, values.begin() + first + 8 * width);
            for (uint32_t i = 0; i < old.size(); ++i)
                values[first + i] = old[(i + 4 * width) % old.size()];
            for (uint32_t lane = 0; lane < width; ++lane)
                values[first + 4 * width + lane] += old[width + lane];
        }
        EXPECT_EQ(client.Contents(0), values);
    });
}

// An access to a run of values needs at least one component, and isn't to be had in kernels of 32
// lanes. Either reason must make compiling fail, while adding the instruction itself still
// succeeds.
TEST(OpenCLPointers, RefuseBlocksOfNothing)
{
    for (const char* const access : {"WriteBufferRun u0.x = r0.xy, r1.xyzw", "ReadBufferRun r2.x = r0.xy, u0",
                                     "WriteBufferRunWide u0.x = r0.xy, r1.xyzw, r1.xyzw"})
        for (const uint8_t mask : {1, 0})
            ForEachClient([access, mask](PointerClient& client) {
                SCOPED_TRACE(access);
                client.kernel->DeclareUAVRaw(0, false);
                client.Write("AddressOf r0.xyzw = u0\nMove r1.xyzw = v0.xxxx");
                // The access is parsed into a separate program and copied, so that its write mask
                // can be changed before the kernel receives it. Mask 1 stands for the x in the
                // text, and 0 leaves no component at all.
                const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
                TestTools::ParseIL(access, *program);
                CShaderInstruction changed;
                ASSERT_EQ(changed.CopyInstruction(*program->GetInstruction(0)), ErrorCode::Success);
                changed.GetDestinationRegister(0).writeMask = mask;
                ASSERT_EQ(client.kernel->AddInstruction(changed, 0, 0), ErrorCode::Success);
                EXPECT_EQ(Ok(client.Compile()), mask != 0 && client.kernelWidth != 32);
            });
}

// The same with words, two of which share a dword of memory. Their sum has more bits before it is stored.
TEST(OpenCLPointers, LeadToBlocksOfWords)
{
    ForEachClient([](PointerClient& client) {
        if (client.kernelWidth == 32)
            return;
        client.kernel->DeclareUAVRaw(0, false);
        // A lane accounts for two words, 4 bytes, hence the shift by 2. As with dwords, a thread
        // finds all of its x words first and then all of its y words.
        client.Write("ShiftLeft r2.x = v0.x, 2\n"
                     "AddressOf r0.xyzw = u0\n" +
                     AddOffset(client, "r2.x") + R"(
                     ReadBufferRun16 r1.xy = r0.xy, u0
                     AddUInt sat r3.x = r1.y, r1.x
                     ShiftRightLogical r3.y = r1.x, 1
                     WriteBufferRun16 u0.xy = r0.xy, r3.xy)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        std::vector<uint32_t> values(64);
        // The product spreads bits over both words, so that many sums need more than 16 bits and a
        // mix-up of the two words shows.
        for (uint32_t i = 0; i < 64; ++i)
            values[i] = i * 0x12345679;
        client.Bind(0, values);
        client.Run({1, 1, 1});
        std::vector<uint16_t> words(128);
        std::memcpy(words.data(), values.data(), 256);
        for (uint32_t first = 0; first < 128; first += 2 * client.width)
            for (uint32_t lane = first; lane < first + client.width; ++lane) {
                // The saturation of the kernel works on 32 bits and doesn't hold the sum at
                // 0xFFFF. A sum of 0x10001 is stored as 1, as the cast does here. Both words are
                // read before either is replaced.
                const uint32_t x = words[lane], y = words[lane + client.width];
                words[lane] = static_cast<uint16_t>(x + y);
                words[lane + client.width] = static_cast<uint16_t>(x >> 1);
            }
        std::memcpy(values.data(), words.data(), 256);
        EXPECT_EQ(client.Contents(0), values);
    });
}

// Pointers may live in registers declared for them, apart from r0 and its like. The second pointer
// is 4 bytes before the first, which the comparisons, the difference and a load then confirm. One
// comparison answers in a register and the other in a predicate, which turns the 0 in r3.y into
// -1.
TEST(OpenCLPointers, HaveRegistersOfTheirOwn)
{
    ForEachClient([](PointerClient& client) {
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareUAVRaw(1, false);
        client.kernel->DeclareUAVRaw(2, false);
        client.kernel->DeclarePointer(0);
        client.kernel->DeclarePointer(1);
        client.Write(R"(
            AddressOf pointer0 = u0
            AddressOf pointer1 = u1
            And r2.x = v0.x, 1
            ConditionalMove.NonZero pointer0 = r2.x, pointer1, pointer0
            ShiftLeft r2.x = v0.x, 2
            PointerAddOffset pointer0 = pointer0, r2.x
            PointerAddOffset pointer1 = pointer0, -4
            PointerCompare.Less r3.x = pointer0, pointer1
            Move r3.y = 0
            PointerCompare.GreaterEqual p0.x = pointer0, pointer1
            (p0.x) Move r3.y = -1
            PointerDifference r3.z = pointer0, pointer1
            LoadElement r3.w = pointer0, u0.xxxx, 4
            ShiftLeft r2.x = v0.x, 4
            StoreRaw u2.xyzw = r2.x, r3.xyzw)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        client.Bind(0, Numbers(64, 100));
        client.Bind(1, Numbers(64, 5000));
        client.Buffer(2) = Surface::Zeros(16 * 64);
        client.Run({1, 1, 1});
        // In lane 0 an offset of 0 less 4 wraps to 0xFFFFFFFC, so the second pointer seems to lie
        // further on and both comparisons turn round. The difference is 4 even then, since
        // subtraction wraps the same way.
        for (uint32_t i = 0; i < 64; ++i) {
            // Where buffers count from zero, nothing lies in front of the first byte.
            const bool isAround = i == 0 && !client.HasAddressSpace();
            const uint32_t expected[] = {isAround ? ~0u : 0, isAround ? 0 : ~0u, 4, (i % 2 ? 5000 : 100) + i};
            for (uint32_t c = 0; c < 4; ++c)
                EXPECT_EQ(client.Buffer(2).Dword(4 * i + c), expected[c]) << i << " " << c;
        }
    });
}

// A pointer has one predicate, that of the first component: its parts never go apart.
TEST(OpenCLPointers, AskOnePredicate)
{
    for (const bool isInverse : {false, true})
        ForEachClient([isInverse](PointerClient& client) {
            for (uint32_t i = 0; i < 3; ++i)
                client.kernel->DeclareUAVRaw(i, false);
            client.kernel->DeclarePointer(0);
            client.kernel->DeclarePointer(1);
            // The first component asks p0.y, which is bit 0 of the lane number. The others ask
            // p0.x, which is bit 1, so a pointer that moved its parts separately would mix two
            // buffers in lanes such as 1 and 2.
            const std::string predicate = isInverse ? "(!p0.yxxx) " : "(p0.yxxx) ";
            client.Write(R"(
                AddressOf pointer0 = u0
                AddressOf pointer1 = u1
                PointerAddOffset pointer1 = pointer1, 64
                And r1.xy = v0.xxxx, (2, 1, 0, 0)
                CompareInt.NotEqual p0.xy = r1.xyxy, 0
                )" + predicate +
                         R"(Move pointer0 = pointer1
                LoadElement r3.x = pointer0, u0.xxxx, 4
                ShiftLeft r2.x = v0.x, 2
                StoreRaw u2.x = r2.x, r3.x)");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.Bind(0, Numbers(64, 100));
            client.Bind(1, Numbers(64, 5000));
            client.Buffer(2) = Surface::Zeros(4 * 64);
            client.Run({1, 1, 1});
            // The second pointer is 64 bytes into u1, which is dword 16 and holds 5016. Odd lanes
            // take it, or even ones with the inverse predicate.
            for (uint32_t i = 0; i < 64; ++i)
                EXPECT_EQ(client.Buffer(2).Dword(i), (i & 1) != isInverse ? 5016 : 100) << i;
        });
}

// The runtime learns whether a kernel reaches memory that it can't foresee.
TEST(OpenCLPointers, TellWhereTheyLead)
{
    struct Case
    {
        const char* text;
        bool isKnown; // unless pointers are addresses, which tell nothing
    };
    // The kernels that stay known name their memory by a declaration or by a constant pointer. In
    // the constant pairs the second number chooses the buffer, and 71 and 72 lie on either side of
    // the limit. In the last case the pointer comes out of memory, so compiling can't tell where
    // it leads.
    constexpr Case kCases[] = {
        {"StoreRaw u0.x = 0, 1", true},
        {"AddressOf r0.xyzw = u0\nStoreElement u0.x = r0.xy, v0.x, 4", true},
        {"AddressOf r0.xyzw = g0\nStoreElement g0.x = r0.xy, v0.x, 4", true},
        {"AddressOf r0.xyzw = u0\nLoadElement r1.x = r0.xy, u0, 4\nStoreRaw u0.x = 0, r1.x", true},
        {"Move r0.xy = (0, 71, 0, 0)\nLoadElement r1.x = r0.xy, u0, 4\nStoreRaw u0.x = 0, r1.x", true},
        {"Move r0.xy = (0, 72, 0, 0)\nLoadElement r1.x = r0.xy, u0, 4\nStoreRaw u0.x = 0, r1.x", false},
        {"LoadRaw r0.xy = 0, u0\nLoadElement r1.x = r0.xy, u0, 4\nStoreRaw u0.x = 0, r1.x", false},
    };
    for (const Case& test : kCases)
        ForEachClient([&](PointerClient& client) {
            SCOPED_TRACE(test.text);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareRawSharedMemory(0, 16, 4);
            client.Write(test.text);
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            // A client fills one of two records, and the first is asked if it is there. Where
            // pointers are plain addresses the answer must be false, even for the cases that
            // aren't known.
            EXPECT_EQ(client.recordA ? client.recordA->reachesOtherMemory
                                     : client.recordC->reachesOtherMemory,
                      !test.isKnown && !client.HasAddressSpace());
        });
}

// Threads count in the memory of their group, and add up for everybody.
TEST(OpenCLPointers, CountInSharedMemory)
{
    ForEachClient([](PointerClient& client) {
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareRawSharedMemory(0, 16, 4);
        client.kernel->DeclareRawSharedMemory(1, 32, 4);
        client.kernel->DeclareInput(1, Usage::FlattenedThreadIDInGroup, Mask::X);
        // The first eight lanes of a group clear its counters. The barrier behind that keeps a
        // late zero from wiping out a count, and the second one keeps a counter from being read
        // before every lane has added to it. Because all groups add into the same eight dwords of
        // u0, that step is atomic as well.
        client.Write(R"(
            AddressOf r0.xyzw = g1
            CompareUInt.Less r1.x = v1.x, 8
            If.NonZero r1.x
                ShiftLeft r2.x = v1.x, 2
                AddInt r0.x = r0.x, r2.x
                StoreElement g1.x = r0.xy, 0, 4
            EndIf
            Synchronise.group.shared
            MultiplyAddUInt r2.x = v0.x, v0.x, 3
            And r2.x = r2.x, 7
            ShiftLeft r2.x = r2.x, 2
            AddressOf r0.xyzw = g1
            AddInt r0.x = r0.x, r2.x
            MemoryAtomicAdd r3.x = g1, r0.xy, 1
            Synchronise.group.shared
            If.NonZero r1.x
                ShiftLeft r2.x = v1.x, 2
                LoadRaw r3.x = r2.x, g1
                AddressOf r0.xyzw = u0
                )" + AddOffset(client, "r2.x") +
                     R"(
                MemoryAtomicAdd r4.x = u0, r0.xy, r3.x
            EndIf)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        client.hasIndex = true;
        client.Bind(0, std::vector<uint32_t>(8));
        client.mayCopyUndefined = true;
        client.Run({3, 1, 1});
        // Squares leave only 0, 1 or 4 when divided by 8, so with 3 added just the counters 3, 4
        // and 7 grow. The 192 lanes make them 48, 96 and 48.
        std::vector<uint32_t> counts(8);
        for (uint32_t i = 0; i < 3 * 64; ++i)
            ++counts[(i * i + 3) % 8];
        EXPECT_EQ(client.Contents(0), counts);
    });
}

// Every lane has an array of its own.
TEST(OpenCLPointers, KeepPrivateArrays)
{
    ForEachClient([](PointerClient& client) {
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareRawPrivateMemory(0, 8, 4);
        client.kernel->DeclareRawPrivateMemory(1, 16, 4);
        // Each lane fills its four dwords with its own number and replaces one of them, chosen by
        // the low two bits, with 1000. The different factors of the sum show which dword was
        // replaced, and a value from another lane would spoil it.
        client.Write(R"(
            AddressOf r0.xyzw = m1
            StoreElement m1.xyzw = r0.xy, v0.xxxx, 4
            And r1.x = v0.x, 3
            ShiftLeft r1.x = r1.x, 2
            AddInt r0.x = r0.x, r1.x
            StoreElement m1.x = r0.xy, 1000, 4
            AddressOf r0.xyzw = m1
            LoadElement r2.xyzw = r0.xy, m1, 4
            MultiplyAddUInt r3.x = r2.y, 3, r2.x
            MultiplyAddUInt r3.x = r2.z, 5, r3.x
            MultiplyAddUInt r3.x = r2.w, 7, r3.x
            ShiftLeft r1.x = v0.x, 2
            StoreRaw u0.x = r1.x, r3.x)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        client.Buffer(0) = Surface::Zeros(4 * 128);
        client.Run({2, 1, 1});
        for (uint32_t i = 0; i < 128; ++i) {
            constexpr uint32_t kFactors[] = {1, 3, 5, 7};
            // The factors add up to 16. Lane 5 replaces its second dword: 5 + 3 * 1000 + 5 * 5 + 7
            // * 5 = 3065, which is 16 * 5 + 3 * 995.
            EXPECT_EQ(client.Buffer(0).Dword(i), 16 * i + kFactors[i % 4] * (1000 - i)) << i;
        }
    });
}

// Wide threads send several messages. Those for lanes that a small group doesn't have know no address.
TEST(OpenCLPointers, CountInSmallGroups)
{
    constexpr uint32_t kFew = 5;
    ForEachClient(kFew, [](PointerClient& client) {
        client.kernel->DeclareUAVRaw(0, false);
        client.Write("AddressOf r0.xyzw = u0\nMemoryAtomicAdd r1.x = u0, r0.xy, 3");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        client.Bind(0, {1000});
        client.mayCopyUndefined = true;
        client.Run({2, 1, 1});
        // Two groups of five lanes add 3 each, so 1000 becomes 1030. Any lane beyond the fifth
        // that still took part would make it more.
        EXPECT_EQ(client.Contents(0)[0], 1000 + 2 * kFew * 3);
    });
}

// Only the address tells which memory it means.
TEST(OpenCLPointers, LeadToAnyMemory)
{
    // Where private and shared memory begin in the address space. They are static because the
    // lambda captures nothing, yet may need to bind references to them, as a map does with its
    // key.
    static constexpr uint64_t kPrivate = 0xE0000000, kShared = 0xF0000000;
    ForEachClient([](PointerClient& client) {
        if (!client.HasAddressSpace())
            return;
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareRawSharedMemory(0, 256, 4);
        client.kernel->DeclareRawPrivateMemory(0, 16, 4);
        client.kernel->DeclareInput(1, Usage::FlattenedThreadIDInGroup, Mask::X);
        // Even lanes point to g0 and odd ones to u0, and the same store, atomic operation and load
        // serve both. The value then passes through private memory, stored by plain address and
        // loaded by name. At the end g0 is read directly, which shows that the even lanes really
        // wrote there; odd lanes replace that value by 0, as nobody wrote their place.
        client.Write("AddressOf r0.xyzw = g0\n"
                     "AddressOf r1.xyzw = u0\n"
                     "And r2.x = v0.x, 1\n"
                     "ConditionalMove.NonZero r0.xyzw = r2.xxxx, r1.xyzw, r0.xyzw\n"
                     "ShiftLeft r3.x = v1.x, 2\n" +
                     AddOffset(client, "r3.x") + R"(
                     StoreElement any0.x = r0.xy, v0.x, 4
                     MemoryAtomicAdd r2.x = any0, r0.xy, 1000
                     LoadElement r2.x = r0.xy, any0, 4
                     AddressIsShared r2.y = r0.xy
                     AddressIsGlobal r2.z = r0.xy
                     AddressOf r0.xyzw = m0
                     AddressIsSecondMemory r2.w = r0.xy
                     StoreElement any0.x = r0.xy, r2.x, 4
                     LoadElement r2.x = r0.xy, m0, 4
                     LoadRaw r4.x = r3.x, g0
                     And r4.y = v0.x, 1
                     ConditionalMove.NonZero r4.x = r4.y, 0, r4.x
                     ShiftLeft r3.x = v0.x, 5
                     StoreRaw u1.xyzw = r3.x, r2.xyzw
                     AddInt r3.x = r3.x, 16
                     StoreRaw u1.x = r3.x, r4.x)");
        client.kernel->DeclareUAVRaw(1, false);
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        client.hasIndex = true;
        client.Bind(0, std::vector<uint32_t>(64));
        // These values must come in the order in which the kernel takes them: the buffer, the
        // beginnings of private and shared memory, then their sizes.
        client.AddValue(0, client.input.addressBytes); // nobody asks for the address of the other buffer
        client.AddValue(kPrivate, client.input.addressBytes);
        client.AddValue(kShared, client.input.addressBytes);
        client.AddValue(0x10000, 4);
        client.AddValue(0x10000, 4);
        client.units.memory[kPrivate].resize(0x10000);
        client.Buffer(1) = Surface::Zeros(32 * 64);
        client.Run({1, 1, 1});
        for (uint32_t i = 0; i < 64; ++i) {
            const bool isShared = i % 2 == 0;
            // The lane number plus 1000, whether the address is shared, whether it is global,
            // whether that of m0 is private, and what the lane finds in g0. Each lane has 32 bytes
            // for them, of which the last 12 stay unused.
            const uint32_t expected[] = {i + 1000, isShared ? ~0u : 0, isShared ? 0 : ~0u, ~0u,
                                         isShared ? i + 1000 : 0};
            for (uint32_t c = 0; c < 5; ++c)
                EXPECT_EQ(client.Buffer(1).Dword(8 * i + c), expected[c]) << i << " " << c;
        }
    });
}

// One that comes with the arguments leads to a buffer that no kernel declares.
TEST(OpenCLPointers, AreWaitedForAtBarriers)
{
    ForEachClient([](PointerClient& client) {
        if (!client.HasAddressSpace())
            return;
        constexpr uint32_t kAddress = 0x1000000;
        client.kernel->DeclareRawSharedMemory(0, 256, 4);
        client.kernel->DeclareConstantRegister(0);
        // Only the first component is given. The second, the upper half of the address, stays
        // zero, which suits an address below 4 GiB.
        client.constants[0] = {std::bit_cast<float>(kAddress)};
        // Each lane stores its number, waits, and loads from the place of another: 4 * lane with
        // the bits of 252 turned round is 4 * (63 - lane). Lane 0 reads what lane 63 wrote, often
        // in another thread, so both barriers stand between accesses that depend on each other.
        client.Write("ShiftLeft r2.x = v0.x, 2\nMove r0.xy = c0\n" + AddOffset(client, "r2.x") +
                     "StoreElement any0.x = r0.xy, v0.x, 4\nSynchronise.group.uavs\nMove r0.xy = c0\n" +
                     "ExclusiveOr r2.x = r2.x, 252\n" + AddOffset(client, "r2.x") +
                     "LoadElement r3.x = r0.xy, any0, 4\nSynchronise.group.uavs\n" +
                     "StoreElement any0.x = r0.xy, r3.x, 4");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        client.AddValue(0xF0000000, client.input.addressBytes); // of the group's memory
        client.AddValue(0x10000, 4);
        client.units.memory[kAddress].resize(256);
        client.Run({1, 1, 1});
        const auto isFence = [](const TestTools::Message& message) {
            return message.target == 10 && message.Field(14, 17) == 7;
        };
        // Each thread sends one fence at each of the two barriers. With 16 lanes there are 4
        // threads and so 8 fences.
        EXPECT_EQ(std::ranges::count_if(client.units.messages, isFence), 2 * 64 / client.width);
    });
}

// Each component has a predicate of its own; an atomic operation asks that of x.
TEST(OpenCLPointers, AskPredicates)
{
    for (const bool isInverse : {false, true})
        ForEachClient([isInverse](PointerClient& client) {
            const std::string memory = client.HasAddressSpace() ? "any0" : "u0";
            const std::string predicate = isInverse ? "(!p0" : "(p0";
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareRawSharedMemory(0, 256, 4);
            // Component c is on where bit c + 1 of the lane number is set. The second load
            // reverses the components, so that the predicate must follow the destination and not
            // the place in memory. Components that are off keep the 1, 2, 3 or 4 moved there
            // beforehand.
            client.Write("AddressOf r0.xyzw = u0\n"
                         "ShiftLeft r2.x = v0.x, 5\n" +
                         AddOffset(client, "r2.x") + R"(
                         And r1.xyzw = v0.xxxx, (2, 4, 8, 16)
                         CompareInt.NotEqual p0.xyzw = r1, 0
                         MultiplyAddUInt r3.xyzw = v0.xxxx, (1, 2, 3, 4), 100
                         )" +
                         predicate + ") StoreElement " + memory + ".xyzw = r0.xy, r3.xyzw, 4\n" + predicate +
                         ".x) MemoryAtomicAdd r1.x = " + memory + ", r0.xy, 10000\n" +
                         "Move r4.xyzw = (1, 2, 3, 4)\n" + predicate + ") LoadElement r4.xyzw = r0.xy, " +
                         memory + ".wzyx, 4\n" + AddOffset(client, "16") +
                         "StoreElement u0.xyzw = r0.xy, r4.xyzw, 4");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            std::vector<uint32_t> values = Numbers(8 * 64, 7);
            client.Bind(0, values);
            client.AddValue(0xF0000000, client.input.addressBytes); // of the group's memory
            client.AddValue(0x10000, 4);
            client.mayCopyUndefined = true;
            client.Run({1, 1, 1});
            // The steps keep the order of the kernel, since the loads see what the store and the
            // atomic operation left. In lane 2 only x is on at first: its dword becomes 2 + 100 +
            // 10000 = 10102, and the second half gets the untouched fourth dword, 26, followed by
            // 2, 3 and 4.
            for (uint32_t i = 0; i < 64; ++i) {
                const auto isOn = [&](uint32_t c) { return (i >> (c + 1) & 1) != isInverse; };
                uint32_t* const stored = &values[8 * i];
                for (uint32_t c = 0; c < 4; ++c)
                    stored[c] = isOn(c) ? (c + 1) * i + 100 : stored[c];
                stored[0] += isOn(0) ? 10000 : 0;
                for (uint32_t c = 0; c < 4; ++c)
                    stored[4 + c] = isOn(c) ? stored[3 - c] : c + 1;
            }
            EXPECT_EQ(client.Contents(0), values);
        });
}

// Lanes that a load leaves out may have no address.
TEST(OpenCLPointers, NeedNoAddressWhereNothingIsLoaded)
{
    for (const bool isInverse : {false, true})
        ForEachClient([isInverse](PointerClient& client) {
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareUAVRaw(1, false);
            // Lanes with neither of the low two bits set get a meaningless address, and exactly
            // these load nothing. The inverse run swaps the comparison as well as the predicate,
            // so both runs load the same components and share one expected result.
            client.Write("AddressOf r0.xy = u0\nShiftLeft r2.x = v0.x, 4\n" + AddOffset(client, "r2.x") +
                         "And r1 = v0.x, (1, 2, 3, 0)\nCompareInt." + (isInverse ? "Equal" : "NotEqual") +
                         " p0.xy = r1.xyxy, 0\n"
                         "ConditionalMove.NonZero r0.x = r1.z, r0.x, 1717986912\nMove r4 = (1, 2, 3, 4)\n" +
                         (isInverse ? "(!p0.xyyx)" : "(p0.xyyx)") +
                         " LoadElement r4.xyzw = r0.xy, u0.wzyx, 4\nStoreRaw u1.xyzw = r2.x, r4");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            const std::vector<uint32_t> values = Numbers(4 * 64, 7);
            std::vector<uint32_t> expected(4 * 64);
            // Components x and w follow bit 0 of the lane number, y and z follow bit 1, and the
            // load reverses the order. Lane 1 thus gets 14 from its fourth dword and 11 from its
            // first, and keeps 2 and 3 between them.
            for (uint32_t i = 0; i < expected.size(); ++i) {
                const uint32_t c = i % 4, bit = c == 1 || c == 2;
                expected[i] = (i / 4 >> bit & 1) ? values[i - c + 3 - c] : c + 1;
            }
            client.Bind(0, values);
            client.Buffer(1) = Surface::Zeros(16 * 64);
            client.mayCopyUndefined = true;
            client.Run({1, 1, 1});
            EXPECT_EQ(client.Buffer(1).Dwords(), expected);
        });
}

// A program may have a single buffer, which pointers need not lead to.
TEST(OpenCLPointers, KnowNull)
{
    // With 0 the results go into the buffer that the pointer names, the only one declared. With 1
    // they go into a second buffer.
    for (const uint32_t result : {0, 1})
        ForEachClient([result](PointerClient& client) {
            for (uint32_t i = 0; i <= result; ++i)
                client.kernel->DeclareUAVRaw(i, false);
            client.kernel->DeclareRawSharedMemory(0, 256, 4);
            // Null is asked for in both forms, as a value in a register and as a predicate, and
            // for shared memory as well as for a buffer. All lanes store the same four answers at
            // the same place, so it doesn't matter which comes last.
            client.Write(R"(
                AddressOf r0.xyzw = u0
                NullAddress r1.xyzw = u0
                AddressCompareNull.Equal r2.x = r0.xy, u0
                Move r2.y = 0
                AddressCompareNull.Equal p0.x = r1.xy, u0
                (p0.x) Move r2.y = -1
                AddressOf r0.xyzw = g0
                NullAddress r1.xyzw = g0
                AddressCompareNull.Equal r2.z = r0.xy, g0
                AddressCompareNull.Equal r2.w = r1.xy, g0
                StoreRaw u)" +
                         std::to_string(result) + ".xyzw = 0, r2.xyzw");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            if (client.HasAddressSpace()) {
                client.Bind(0, std::vector<uint32_t>(4));
            } else { // the units for textures know the sizes of buffers
                // The buffer of u0 has a size and the default entry has none, which is how these
                // clients can tell a real pointer from null.
                client.units.textures[KernelClient::kFirstUAV] = {.coordinates = 1, .size = {16, 1, 1}};
                client.units.textures[TestTools::PlainLayout()[SHADER_TYPE::Compute].defaultIndex] = {
                    .coordinates = 1, .size = {0, 1, 1}};
            }
            client.Buffer(result) = Surface::Zeros(16);
            client.Run({1, 1, 1});
            EXPECT_EQ(client.Buffer(result).Dwords(), (std::vector<uint32_t>{0, ~0u, 0, ~0u}));
        });
}

} // namespace
} // namespace OXA
