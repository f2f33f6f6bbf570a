// Integers of 8 and 16 bits whose registers have other bits above them, which nobody is to take for a part of
// the number.
#include "frontend/kernel_client.h"

#include <algorithm>
#include <array>
#include <bit>

namespace OXA {
namespace {

using TestTools::ForEachKernel;
using TestTools::KernelClient;
using TestTools::Surface;

// Forty items use each of the 8 elements five times, and numbers up to 39 fit in a byte with its
// sign bit clear.
constexpr uint32_t kItems = 40, kElements = 8;

// r2 has numbers with themselves above them: x the item, y an element of the array x0, z and w the same as
// bytes. r1.y is the element alone.
constexpr const char* kBegin = R"(
    Move r6 = 0
    Move r6.x = v0.x
    Move r1.x = v0.x
    And r1.y = v0.x, 7
    MultiplyAddUInt half r2.xy = r1.xyxx, 65537, 0
    MultiplyAddUInt byte r2.zw = r1.xxxy, 257, 0
)";

// A piece of a kernel and the number an item must find. The tests put code around it that stores
// r3.x. The expected number can depend on nothing but the item and constants, since a function
// pointer takes no captures.
struct Case
{
    const char* text; // leaves a number in r3.x
    uint32_t (*expected)(uint32_t item);
};

// Item 39 has 39 * 65537 = 2555943 in r2.x, so code that takes the whole register for a short
// number gets a wrong result, index or address. Loops and switches are among the cases because
// integers and floats may meet in one register there.
TEST(OpenCLShortIntegers, AreReadAlone)
{
    constexpr auto same = [](uint32_t i) { return i; };
    // Follows the array written in front of each case: item 13 reads element 5 and gets 105.
    constexpr auto element = [](uint32_t i) { return 100 + i % kElements; };
    constexpr Case kCases[] = {
        {"StoreUavTyped u1 = r6, half r2.x\nLoadUavTyped r3.x = r6, u1", same},
        {"StoreUavTyped u1 = r6, byte r2.z\nLoadUavTyped r3.x = r6, u1", same},
        {"Not half r5.x = half r2.x\nStoreUavTyped u2 = r6, half r5.x\nLoadUavTyped r3.x = r6, u2",
         [](uint32_t i) { return ~i; }},
        {"PackWords r3.x = byte r2.z, byte r2.z", [](uint32_t i) { return i * 65537; }},
        {"ShiftLeft half r5.x = half r2.x, 16\nConditionalMoveDouble r4.xy = half r5.x, 0, (1, 7, 0, 0)\n"
         "Move r3.x = r4.y",
         [](uint32_t) { return 7u; }},
        // Indices
        {"Move r3.x = x0[half r2.y].x", element},
        {"Move r3.x = x0[byte r2.w].x", element},
        {"Move r3.x = x0[half r2.y+1].x", [](uint32_t i) { return 101 + i % kElements; }},
        {"Move x0[half r2.y].x = 5\nMove r3.x = x0[r1.y].x", [](uint32_t) { return 5u; }},
        {"Move r2.z = r2.y\nMove half r2.z = x0[half r2.z].x\nMove r3.x = r2.z", element},
        {"AddInt r3.x = x0[half r2.y].x, half r2.x", [](uint32_t i) { return 100 + i % kElements + i; }},
        {"FloatToHalf half x0[half r2.y].z = 2.0\nAddFloat half r5.x = half x0[half r2.y].z, 1.0\n"
         "FloatToInt r3.x = half r5.x",
         [](uint32_t) { return 3u; }},
        // Some lanes continue where the head of their loop asks for an element.
        {R"(Move r3.x = 0
            WhileLoop.NonZero x0[half r2.y].y
                AddInt half r2.y = half r2.y, 1
                AddInt r3.x = r3.x, 1
                And r5.x = r1.x, 1
                ContinueConditional.Zero r5.x
                AddInt r3.x = r3.x, 10
            EndWhileLoop)",
         [](uint32_t i) { return (kElements - i % kElements) * (i % 2 ? 11 : 1); }},
        // The head finds a float first, and then integers.
        {R"(AddFloat half r5.x = 0.5, 0.5
            AddInt half r2.y = half r2.x, 5
            Move r3.x = 0
            WhileLoop.NonZero half r5.x
                AddInt half r2.y = half r2.y, 65535
                Move half r5.x = half r2.y
                AddInt r3.x = r3.x, 1
            EndWhileLoop)",
         [](uint32_t i) { return i + 5; }},
        // The end finds integers where lanes continue, and otherwise floats.
        {R"(Move r3.x = 0
            And r5.z = r1.x, 1
            Move half r5.w = 5
            RepeatLoop
                AddInt r3.x = r3.x, 1
                AddInt half r5.w = half r5.w, 65535
                Move half r5.x = half r5.w
                ContinueConditional.NonZero r5.z
                CompareInt.Less r5.y = r3.x, 3
                And r5.y = r5.y, 1
                UIntToFloat r5.y = r5.y
                AddFloat half r5.x = r5.y, 0.0
            EndRepeatLoop.Zero half r5.x)",
         [](uint32_t i) { return i % 2 ? 5u : 3u; }},
        // A counter takes the register of a float, and what it starts with makes room for another one.
        {R"(UIntToFloat r5.x = r1.x
            AddFloat r5.y = half r5.x, 1.0
            AddInt half r5.z = half r2.y, 0
            Move r3.x = 0
            CountedLoop r5.x = half r5.z, 9, 1
                AddInt half r4.x = half r5.x, 7
                UIntToFloat r5.z = r5.x
                AddFloat r4.y = half r5.z, 1.0
                AddInt r3.x = r3.x, 1
            EndCountedLoop
            AddFloat r5.y = r5.y, r4.y
            FloatToInt r5.y = r5.y
            MultiplyAddUInt r3.x = r5.y, 256, r3.x)",
         [](uint32_t i) { return (i + 10) * 256 + 9 - i % kElements; }},
        // The bits of a half choose the case. Another half is read in front of it.
        {R"(And r5.x = r1.x, 3
            UIntToFloat r5.x = r5.x
            AddFloat half r5.x = r5.x, 0.0
            AddFloat half r5.y = half r5.x, 1.0
            Move r3.x = 0
            Switch half r5.x
                Case 0
                    Or r3.x = half r5.y, 0
                Case 15360
                    Or r3.x = half r5.y, r3.x
                    Break
                Case 16384
                    Move r3.x = 2
            EndSwitch)",
         [](uint32_t i) {
             // By i % 4: 0.0 enters Case 0, takes the bits of 1.0 and falls through to the next
             // case, which changes nothing; 1.0 has the bits 15360 and takes those of 2.0; 2.0 has
             // 16384 and gets 2; 3.0 matches no case and keeps 0.
             return std::array{15360u, 16384u, 2u, 0u}[i % 4];
         }},
        // Memory gets the bits of a half, and addresses have no sign.
        {R"(And r5.x = r1.x, 1
            UIntToFloat r5.x = r5.x
            AddFloat half r5.x = r5.x, 1.0
            ShiftLeft r5.y = r1.x, 2
            AtomicReturnExchange null, u0.x = r5.y, half r5.x
            LoadRaw r3.x = r5.y, u0.xxxx)",
         [](uint32_t i) { return i % 2 ? 0x4000u : 0x3C00u; }},
        {R"(MultiplyAddUInt half r5.x = r1.x, 262148, 98304
            MultiplyAddUInt r5.y = r1.x, 4, 32768
            StoreElement g0.x = r5.y, r1.x, 4
            MemoryAtomicAdd null = g0, half r5.x, half r2.x
            LoadElement r3.x = r5.y, g0, 4)",
         [](uint32_t i) { return 2 * i; }},
    };
    for (const Case& c : kCases)
        for (const OPTIMIZER_LEVEL level :
             {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full}) {
            SCOPED_TRACE(testing::Message() << c.text << "\nlevel " << static_cast<int>(level));
            ForEachKernel(
                [&](KernelClient& client) {
                    client.level = level;
                    client.DeclareItems(kItems);
                    client.kernel->DeclareTemporaryRegisters(7);
                    // One element more than r1.y can reach: the case with r2.y+1 reads element 8,
                    // and the loop over the array ends there.
                    client.kernel->DeclareIndexedTemporaryArray(0, kElements + 1);
                    using enum SHADER_RESOURCE_RETURN_TYPE;
                    client.kernel->DeclareUAVTyped(1, SHADER_RESOURCE_TYPE::Texture2D, UnsignedInteger,
                                                   false);
                    // The case with Not expects all 32 bits of ~i, 0xFFFFFFFC for item 3, so the
                    // load has to fill the upper bits with the sign.
                    client.kernel->DeclareUAVTyped(2, SHADER_RESOURCE_TYPE::Texture2D, SignedInteger, false);
                    // The last case uses the address 32768 + 4 * item. Bit 15 is set there, so
                    // extending it by sign would miss the memory. Item 39 takes the last four
                    // bytes, from 32924 on.
                    client.kernel->DeclareRawSharedMemory(0, 32768 + 4 * kItems, 4);
                    std::string text = kBegin;
                    // The second number is 1 except in the ninth element, whose 0 ends the loop
                    // over the array: item 5 passes elements 5, 6 and 7 in three rounds and gets
                    // 33.
                    for (uint32_t i = 0; i <= kElements; ++i)
                        text += "Move x0[" + std::to_string(i) + "] = (" + std::to_string(100 + i) + ", " +
                                std::to_string(i < kElements) + ", 0, 0)\n";
                    // r1.x may become the address only after the case, because cases read the item
                    // from it.
                    client.Write(text + c.text + "\nShiftLeft r1.x = r1.x, 2\nStoreRaw u0.x = r1.x, r3.x");
                },
                [&](KernelClient& client) {
                    client.Buffer(1) = client.Buffer(2) = Surface::Typed({kItems, 1});
                    client.mayCopyUndefined = true;
                    client.RunItems(kItems);
                    for (uint32_t i = 0; i < kItems; ++i)
                        ASSERT_EQ(client.Buffer(0).Dword(i), c.expected(i)) << i;
                });
        }
}

// Lanes may read what others wrote before these went another way. r0.x has its number four times, and r0.y is
// a half.
TEST(OpenCLShortIntegers, ComeFromLanesThatWait)
{
    // All 16 lanes have to be in one thread, so this width is required below: lanes 8 to 15 take
    // the branch while 0 to 7 wait with what they wrote before it.
    constexpr uint32_t kLanes = 16;
    // With 12 added, lanes 8 to 11 read the waiting lanes 4 to 7, and 12 to 15 read 8 to 11, which
    // are in the branch. The window goes on in its second operand after lane 15, and r1.x adds 8:
    // lane 12 gets 8 + 15 * 0x101 = 3863, lane 14 gets 8 + 1 = 9.
    constexpr Case kCases[] = {
        {"LaneRead r3.x = half r0.x, 1", [](uint32_t) { return 0x101u; }},
        {"LaneRead half r3.x = byte r0.x, 1", [](uint32_t) { return 1u; }},
        {"LaneRead16 half r3.x = byte r0.x, 1", [](uint32_t) { return 1u; }},
        {"LaneRead r3.x = half r0.y, 1", [](uint32_t) { return 0x4000u; }},
        {"LaneRead16 r3.x = half r0.y, 1", [](uint32_t) { return 0x4000u; }},
        {"LaneReadRelative r3.x = half r0.x, half r0.x, 12",
         [](uint32_t i) { return (i + 12) % kLanes * 0x101; }},
        {"LaneRead byte r3.x = half r0.x, 1\nMoveUInt r3.x = byte r3.x", [](uint32_t) { return 1u; }},
        {"LaneReadRelative16 half r3.x = byte r0.x, half r0.x, 12\nMoveUInt r3.x = half r3.x",
         [](uint32_t i) { return (i + 12) % kLanes * 0x101; }},
        {"LaneWindow r1.y = half r0.x, byte r0.x, 3\nAddUInt r3.x = r1.y, r1.x",
         [](uint32_t i) { return 8 + (i + 3) % kLanes * (i + 3 < kLanes ? 0x101 : 1); }},
    };
    for (const Case& c : kCases)
        for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                              RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
            SCOPED_TRACE(testing::Message() << c.text << ", generation " << static_cast<int>(family));
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(kLanes);
            client.DeclareItems(kLanes);
            client.kernel->DeclareTemporaryRegisters(4);
            // 16843009 is 0x01010101, so lane 5 has 0x05050505 in r0.x, which is 0x505 as a half
            // and 5 as a byte. The address is computed only after the branch, since r1.x holds the
            // condition until then.
            client.Write(R"(
                MultiplyUInt null, r0.x = v0.x, 16843009
                UIntToFloat r0.y = v0.x
                AddFloat half r0.y = r0.y, 1.0
                Move r3.x = 0
                And r1.x = v0.x, 8
                If.NonZero r1.x
                )" + std::string(c.text) +
                         R"(
                EndIf
                ShiftLeft r1.x = v0.x, 2
                StoreRaw u0.x = r1.x, r3.x)");
            ASSERT_EQ(client.CompileTwice(), ErrorCode::Success);
            client.mayCopyUndefined = true;
            client.RunItems(kLanes);
            // Lanes 0 to 7 never enter the branch and keep the 0 that r3.x had before it.
            for (uint32_t i = 0; i < kLanes; ++i)
                EXPECT_EQ(client.Buffer(0).Dword(i), i < 8 ? 0 : c.expected(i)) << i;
        }
}

// What is brought into 16 bits for a switch has nothing above them that somebody had to clear.
TEST(OpenCLShortIntegers, ChooseCasesAtOnce)
{
    // Compiles and measures, but runs nothing. The choice is the text that ends with the Switch
    // line; each round adds one case and the end to it.
    const auto lengthOf = [](RenderCoreFamily family, const std::string& choice) {
        KernelClient client(family);
        client.DeclareItems(16);
        client.kernel->DeclareTemporaryRegisters(4);
        std::string text = "UIntToFloat r0.x = v0.x\nMove r3.x = 0\n";
        // Eight switches in a row make whatever a single one needs too much count eight times.
        for (uint32_t i = 0; i < 8; ++i)
            text += "AddFloat half r0.x = half r0.x, 1.0\n" + choice +
                    "Case 15360\nAddInt r3.x = r3.x, v0.x\nEndSwitch\n";
        client.Write(text + "ShiftLeft r1.x = v0.x, 2\nStoreRaw u0.x = r1.x, r3.x");
        EXPECT_EQ(client.Compile(), ErrorCode::Success);
        return client.code.size();
    };
    // The second kernel converts to a half in a register of its own and switches on all of it.
    // Switching on the half directly may take as much code, but no more.
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        EXPECT_LE(lengthOf(family, "Switch half r0.x\n"),
                  lengthOf(family, "FloatToHalf r1.x = r0.x\nSwitch r1.x\n"))
            << static_cast<int>(family);
}

TEST(OpenCLShortIntegers, ArePrintedAlone)
{
    constexpr uint32_t kRecord = 4 + 2 * 8; // a format and two numbers
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(7);
            client.Write(kBegin + std::string("Printf r3.x, u0 = 77, half r2.x, byte r2.z"));
        },
        [](KernelClient& client) {
            constexpr uint32_t kBytes = 4 + kItems * kRecord;
            // The constants are floats, so the size of 804 bytes goes in by its bits. A conversion
            // would change them.
            client.constants[client.kernel->GetPrintConstant()] = {std::bit_cast<float>(kBytes)};
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Zeros(kBytes);
            client.Buffer(0).bytes[0] = 4; // where the first record goes
            client.mayCopyUndefined = true;
            client.Run({1, 1, 1});
            std::vector<uint32_t> halves, bytes;
            for (uint32_t i = 0; i < kItems; ++i) {
                // A record is a dword for the format and two dwords for each number, with the
                // value in the second. Record 1 starts at byte 24, which is dword 6, and has its
                // values in dwords 8 and 10.
                halves.push_back(client.Buffer(0).Dword((4 + i * kRecord) / 4 + 2));
                bytes.push_back(client.Buffer(0).Dword((4 + i * kRecord) / 4 + 4));
            }
            // Has to come before the sort, which moves only the halves: here the two numbers of
            // each record are compared with one another.
            EXPECT_EQ(halves, bytes);
            // Record i need not belong to item i, so the order is not tested. Sorted, the numbers
            // must be 0 to 39, which also finds a record that is lost or there twice.
            std::ranges::sort(halves);
            for (uint32_t i = 0; i < kItems; ++i)
                EXPECT_EQ(halves[i], i);
        });
}

} // namespace
} // namespace OXA
