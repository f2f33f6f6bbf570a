// Kernels that have the most of something, or the least.
#include "frontend/pointer_client.h"
#include "shared/branch_reach.h"
#include "shared/random_programs.h"

#include <algorithm>
#include <functional>
#include <random>
#include <set>

namespace OXA {
namespace {

using TestTools::ForEachClient;
using TestTools::ForEachKernel;
using TestTools::KernelClient;
using TestTools::PointerClient;
using TestTools::Surface;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// Kernels are written as text, compiled, and checked against the limits of the hardware or of the
// library. Some tests look only at what compilation says, such as the status or the width; others
// fill buffers, run the kernel and repeat its arithmetic in C++ to get the values to expect.
// Declarations and hardware settings come before the compilation, contents of buffers and driver
// values before the run. With ForEachKernel, the first function writes the kernel and the second
// one runs and checks it. Some texts hold numbers that follow from kItems, such as 124, the byte
// offset of item 31, and have to change with it.
constexpr uint32_t kItems = 32;

// Variables whose size the dispatch gives lie behind those that the kernel declares, whatever their numbers.
TEST(OpenCLLimits, SharedMemoryGrowsAtDispatch)
{
    // One dword for each item, 128 bytes. The variables that grow get the same size as the
    // declared one, so the same offsets fit all three.
    constexpr uint32_t kBytes = 4 * kItems;
    // The number of the variable with a fixed size. With 0 it comes before those that grow and
    // with 2 behind them, while the kernel's results have to stay the same.
    for (const uint32_t declared : {0, 2})
        ForEachClient(kItems, [declared](PointerClient& client) {
            client.kernel->DeclareUAVRaw(0, false);
            std::string writes, reads;
            for (uint32_t i = 0; i < 3; ++i) {
                if (i == declared)
                    client.kernel->DeclareRawSharedMemory(i, kBytes, 4);
                else
                    client.kernel->DeclareVariableSharedMemory(i, 4);
                // Variable i is read into component i of r3, so each column of the output belongs
                // to one variable.
                const std::string variable = "g" + std::to_string(i), component(1, "xyz"[i]);
                // Both the writes and the reads use this text. What differs is r1.x, which is the
                // item's own offset for the writes and the mirrored one for the reads.
                const std::string address = "AddressOf r0.xy = " + variable + "\nAddInt r0.x = r0.x, r1.x\n";
                // The multiple of 1000 tells the variables apart. If two of them overlapped, a
                // column would show numbers of another one.
                writes += address + "AddInt r2.x = v0.x, " + std::to_string(1000 * i) + "\nStoreElement " +
                          variable + ".x = r0.xy, r2.x, 4\n";
                reads += address + "LoadElement r3." + component + " = r0.xy, " + variable + ".xxxx, 4\n";
            }
            // The exclusive or with 124 mirrors the offsets: item 3 writes at 12 and reads at 112,
            // where item 28 wrote. The synchronisation has to stand between them, as the other
            // item may belong to another thread.
            client.Write("ShiftLeft r1.x = v0.x, 2\n" + writes +
                         "Synchronise.group.shared\nExclusiveOr r1.x = r1.x, 124\n" + reads +
                         "ShiftLeft r1.x = v0.x, 4\nStoreRaw u0.xyz = r1.x, r3.xyz");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            const bool hasAddress = client.family >= RenderCoreFamily::FamC;
            std::array<uint32_t, 8> values = {};
            // The address of u0 comes first where the family has addresses, then one dword for
            // each variable that grows. The first of these stays 0 and the second is 128, the size
            // of the one before it.
            values[(hasAddress ? client.input.addressBytes / 4 : 0) + 1] = kBytes;
            // Room for the two variables that grow. The declared one isn't counted here.
            client.variableBytes = 2 * kBytes;
            client.driverValues = {values};
            client.Buffer(0) = Surface::Zeros(16 * kItems);
            client.Run({1, 1, 1});
            // Each item stores three dwords at a stride of four, so the fourth keeps its zero.
            // Dword 5 belongs to item 1 and to g1 and is 31 - 1 + 1000 = 1030.
            for (uint32_t i = 0; i < 4 * kItems; ++i)
                EXPECT_EQ(client.Buffer(0).Dword(i), i % 4 < 3 ? kItems - 1 - i / 4 + 1000 * (i % 4) : 0);
        });
}

// Their addresses take up to 25 registers, which every thread brings.
TEST(OpenCLLimits, ReadsAHundredBuffers)
{
    // With addresses of two dwords these are 200 dwords, or 25 registers of eight; with one dword
    // they take 13, the last of them half full.
    constexpr uint32_t kBuffers = 100;
    ForEachClient(kItems, [](PointerClient& client) {
        // This leaves the function for the one client only; the others still run.
        if (!client.HasAddressSpace())
            return;
        const uint32_t dwords = client.input.addressBytes / 4;
        // Buffers lie 0x1000 bytes apart, far more than the 128 bytes each one holds. Addresses of
        // 64 bits also differ in their upper half, so a kernel that drops or mixes up upper halves
        // reads the wrong place.
        const auto addressOf = [&](uint32_t i) {
            return 0x50000000 + i * 0x1000 + (dwords == 2 ? uint64_t{i + 1} << 32 : 0);
        };
        // The sum starts with a constant, so the constants have to arrive intact beside the many
        // registers of addresses.
        std::string text = "ShiftLeft r1.x = v0.x, 2\nMove r2.x = c0.x\n";
        client.kernel->DeclareConstantRegister(0);
        // Rounded up to whole registers of eight dwords.
        client.driverValues.resize((kBuffers * dwords + 7) / 8);
        for (uint32_t i = 0; i < kBuffers; ++i) {
            client.kernel->DeclareUAVRaw(i, false);
            // Adding the offset to r0.x alone is enough, since the lower half stays below
            // 0x50064000 and never carries into r0.y. The load names u0 for each buffer, so only
            // the address tells which one is read. Multiplying by 3 at each step makes the order
            // of the buffers count.
            text += "AddressOf r0.xy = u" + std::to_string(i) + R"(
                AddInt r0.x = r0.x, r1.x
                LoadElement r3.x = r0.xy, u0, 4
                MultiplyAddUInt r2.x = r2.x, 3, r3.x
                )";
            std::vector<uint32_t> values(kItems);
            // Both the buffer and the lane go into the value, so a read from a wrong buffer or a
            // wrong lane changes the sum.
            for (uint32_t lane = 0; lane < kItems; ++lane)
                values[lane] = 77 * i + lane;
            client.units.memory[addressOf(i)] = Surface::Buffer(values).bytes;
            // The lower half comes first. With two dwords, buffer 5 takes dwords 10 and 11, which
            // are elements 2 and 3 of the second register.
            for (uint32_t part = 0, at = i * dwords; part < dwords; ++part, ++at)
                client.driverValues[at / 8][at % 8] = static_cast<uint32_t>(addressOf(i) >> 32 * part);
        }
        client.Write(text + "StoreElement u0.x = r0.xy, r2.x, 4"); // where the last one was
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        // The constant registers hold floats, so the bits of the integer 5 are passed unchanged
        // instead of the number 5.0.
        client.constants[0] = {std::bit_cast<float>(5u)};
        client.Run({1, 1, 1});
        const Surface last{.bytes = client.units.memory[addressOf(kBuffers - 1)], .extent = {}};
        for (uint32_t lane = 0; lane < kItems; ++lane) {
            // The same steps as in the kernel, wrapping at 32 bits in both. Lane 0 goes from 5 to
            // 15 after the first buffer and to 3 * 15 + 77 = 122 after the second.
            uint32_t sum = 5;
            for (uint32_t i = 0; i < kBuffers; ++i)
                sum = 3 * sum + 77 * i + lane;
            EXPECT_EQ(last.Dword(lane), sum) << lane;
        }
    });
}

// Two variables of the group together take 65536 bytes and two private ones 32768. The kernel uses
// the small ones, which need the greater alignment, and the last dword of the large private one,
// so an overlap or a wrong offset shows in the results.
TEST(OpenCLLimits, FillsAllMemory)
{
    ForEachKernel(
        [](KernelClient& client) {
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(4);
            // The sizes add up to the limit exactly. Any gap that the alignment of 256 forced
            // between the two would go beyond it.
            client.kernel->DeclareRawSharedMemory(0, 65536 - 256, 4);
            client.kernel->DeclareRawSharedMemory(1, 256, 256);
            // The same for private memory: 32752 and 16 bytes, where the second variable is
            // aligned to 16.
            client.kernel->DeclareRawPrivateMemory(0, 32768 - 16, 4);
            client.kernel->DeclareRawPrivateMemory(1, 16, 16);
            // The offset 32748 is the last dword of m0, which has 32752 bytes. The 77 is written
            // after the item's number went to m1, so if it reached m1 the last load would find it.
            // The items read g1 mirrored, behind a synchronisation, since the dword they read was
            // written by another item.
            client.Write(R"(
                ShiftLeft r1.x = v0.x, 2
                AddressOf r0.xy = g1
                AddInt r0.x = r0.x, r1.x
                StoreElement g1.x = r0.xy, v0.x, 4
                AddressOf r0.xy = m1
                StoreElement m1.x = r0.xy, v0.x, 4
                AddressOf r0.xy = m0
                AddInt r0.x = r0.x, 32748
                StoreElement m0.x = r0.xy, 77, 4
                Synchronise.group.shared
                ExclusiveOr r1.y = r1.x, 124
                LoadRaw r3.x = r1.y, g1
                AddressOf r0.xy = m1
                LoadElement r3.y = r0.xy, m1.xxxx, 4
                ShiftLeft r1.x = v0.x, 3
                StoreRaw u0.xy = r1.x, r3.xy)");
        },
        [](KernelClient& client) {
            EXPECT_EQ(client.sharedMemoryBytes, 65536u);
            EXPECT_EQ(client.privateMemoryBytes, 32768u);
            // Each item stores two dwords, so its output takes 8 bytes.
            client.RunItems(kItems, 8);
            for (uint32_t i = 0; i < kItems; ++i) {
                // The first dword is what the mirrored item left in the shared memory, the second
                // is the item's own number, back from private memory.
                EXPECT_EQ(client.Buffer(0).Dword(2 * i), kItems - 1 - i);
                EXPECT_EQ(client.Buffer(0).Dword(2 * i + 1), i);
            }
        });
}

// Operations on sixteen lanes need them in groups that have fewer, too.
TEST(OpenCLLimits, SmallGroupsHaveWholeThreads)
{
    // Groups of 1 and 8 items would fit into threads of 8 lanes, so only the operation gives a
    // reason for the 16 that are expected below.
    for (const uint32_t lanes : {1, 8})
        for (const char* text : {"LaneWindow r1.x = r0.x, r0.y, 3", "HeaderCreateFromWords r1.x = r0.xy"}) {
            KernelClient client(RenderCoreFamily::FamC);
            client.DeclareItems(lanes);
            client.kernel->DeclareTemporaryRegisters(2);
            client.Write("Move r0.xy = v0.xx\n" + std::string(text) + "\nStoreRaw u0.x = r0.x, r1.x");
            EXPECT_EQ(client.Compile(), ErrorCode::Success) << text;
            EXPECT_EQ(client.width, 16u) << text;
        }
}

// Their lanes share what they copy from textures.
TEST(OpenCLLimits, CopiesHaveWideThreads)
{
    // The first pair fixes the type of the list, and the second one, in plain braces, takes it
    // over. Both kernels differ only in the operation that reads, so the width follows from that.
    for (const RenderCoreFamily family : TestTools::kFamilies)
        for (const auto& [read, width] :
             {std::pair{"ReadBlock4 r1 = r0.xy, u0, 8, 8", 16u}, {"ReadSurfaceRow r1 = r0.xy, u0", 32u}}) {
            KernelClient client(family);
            // With 64 items the size of the group leaves room for either width: four threads of 16
            // lanes or two of 32.
            client.kernel->DeclareThreadGroupSize(64, 1, 1);
            client.kernel->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Texture2D,
                                           SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
            client.kernel->DeclareTemporaryRegisters(2);
            client.Write("Move r0.xy = 0\n" + std::string(read) + "\nWriteSurfaceRow u0 = r0.xy, r1");
            EXPECT_EQ(client.Compile(), ErrorCode::Success) << read;
            EXPECT_EQ(client.width, width) << read;
        }
}

// Runtimes know how many threads wait for each other, and whether a chip has room for them.
TEST(OpenCLLimits, ThreadsThatWaitMayBeMany)
{
    KernelClient client(RenderCoreFamily::FamC);
    // With the required width of 8, these are 448 / 8 = 56 threads that wait for each other.
    // Compilation still succeeds and reports the waiting, so the caller can decide.
    client.kernel->DeclareThreadGroupSize(448, 1, 1);
    client.kernel->SetRequiredSimdWidth(8);
    client.Write("Synchronise.group");
    EXPECT_EQ(client.Compile(), ErrorCode::Success);
    EXPECT_EQ(client.width, 8u);
    EXPECT_TRUE(client.waitsForThreads);
}

// Without a width that the runtime requires, the library looks for one at which all find room.
TEST(OpenCLLimits, ThreadsThatWaitRunTogether)
{
    // The second kernel also reads a lane by its number, which keeps its threads to sixteen lanes
    // and doubles the threads that a group needs compared with 32 lanes.
    constexpr char kWaits[] = "Synchronise.group",
                   kReadsLanes[] = "LaneRead r0.x = v0.x, 3\nSynchronise.group";
    struct Row
    {
        const char* text;
        // The second group of units has allUnits - units of them, which may be more than the first
        // one has.
        uint32_t units, allUnits; // of two groups
        uint32_t threads;         // of each
        bool isCompiled;
        uint32_t items = 1024;
    };
    // 1024 items are 32 threads at the greatest width. Four units with 7 threads hold 28, too few,
    // and with 8 threads just 32. With 9 units in all, the second group has five, which hold 35.
    // Synchronising the shared memory alone makes no thread wait, so the size doesn't matter
    // there. In the last rows the larger group has 8 units and holds 56 threads of sixteen lanes,
    // or 896 items; one more item needs a 57th thread.
    for (const RenderCoreFamily family : TestTools::kFamilies)
        for (const Row& row : {Row{kWaits, 4, 8, 7, false}, Row{kWaits, 4, 8, 8, true},
                               Row{kWaits, 4, 9, 7, true}, Row{"Synchronise.shared", 4, 8, 7, true},
                               // These threads have sixteen lanes at most.
                               Row{kReadsLanes, 7, 15, 7, true, 16 * 8 * 7},
                               Row{kReadsLanes, 7, 15, 7, false, 16 * 8 * 7 + 1}}) {
            KernelClient client(family);
            // These replace the numbers of the family's own hardware and have to be set before the
            // compilation, which decides by them.
            client.compiler->hardware.unitsInFirstGroup = row.units;
            client.compiler->hardware.executionUnits = row.allUnits;
            client.compiler->hardware.groups = 2;
            client.compiler->hardware.threadsPerUnit = row.threads;
            client.DeclareItems(row.items);
            client.kernel->DeclareTemporaryRegisters(1);
            client.Write(row.text);
            EXPECT_EQ(Ok(client.Compile()), row.isCompiled)
                << row.text << ", " << row.items << " items, " << row.units * row.threads << " threads";
        }
}

// The only input has number 31, with none declared below it. A compiler that took the number for
// the input's place among the others would read something else.
TEST(OpenCLLimits, InputsHaveAnyNumber)
{
    ForEachKernel(
        [](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(kItems, 1, 1);
            client.kernel->DeclareInput(31, Usage::ThreadID, Mask::X);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareTemporaryRegisters(1);
            // The input serves as both the offset and the value, so item i has to leave i in dword
            // i.
            client.Write("ShiftLeft r0.x = v31.x, 2\nStoreRaw u0.x = r0.x, v31.x");
        },
        [](KernelClient& client) {
            client.RunItems(kItems);
            for (uint32_t i = 0; i < kItems; ++i)
                EXPECT_EQ(client.Buffer(0).Dword(i), i);
        });
}

// The count of groups is an input that the library refuses. The rest of the kernel is ordinary,
// and the compilation has to report a failure instead of storing some other value.
TEST(OpenCLLimits, ThreadsDontKnowHowManyGroupsThereAre)
{
    KernelClient client(RenderCoreFamily::FamC);
    client.kernel->DeclareThreadGroupSize(8, 1, 1);
    client.kernel->DeclareInput(0, Usage::ThreadGroupCount, Mask::X);
    client.kernel->DeclareUAVRaw(0, false);
    client.Write("StoreRaw u0.x = 0, v0.x");
    EXPECT_EQ(client.Compile(), ErrorCode::Failure);
}

// Each lane has an array of its own, and together they need more than a number of 32 bits counts.
TEST(OpenCLLimits, RefusesArraysThatNoThreadHolds)
{
    // An element takes 16 bytes. 1u << 28 of them are 2^32 bytes for a single lane, which a
    // product of 32 bits would count as 0, and the next two sizes wrap to 0 as well. 1u << 26 are
    // 2^30 bytes, which fit for one lane but wrap to 0 for eight. ~0u tries the largest number
    // there is.
    for (const uint32_t size : {1u << 26, 1u << 28, 1u << 29, 1u << 30, ~0u})
        ForEachClient(kItems, [size](PointerClient& client) {
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareIndexedTemporaryArray(100, size);
            // The index depends on the item, so the array can't be split into plain registers and
            // has to exist as a whole.
            client.Write(R"(
                           And r0.x = v0.x, 3
                           Move x100[r0.x].x = v0.x
                           Move r0.x = x100[r0.x].x
                           ShiftLeft r1.x = v0.x, 2
                           StoreRaw u0.x = r1.x, r0.x)");
            EXPECT_FALSE(Ok(client.Compile())) << size;
        });
}

// In loops that lanes leave one after the other, wide threads mostly wait. That costs little where the loops
// are short and read the memory of the group.
TEST(OpenCLLimits, WideThreadsHaveNoCostlyLoops)
{
    struct Row
    {
        // memory is what the loop reads, and left is how many rounds are left at its start.
        const char *memory, *left;
        uint32_t width;
    };
    // Starting from v0.x, each lane leaves in another round; starting from 1000, all leave in the
    // same one. Only the first row has both lanes that leave one by one and reads from a buffer,
    // and only there is the narrower width expected.
    constexpr Row kRows[] = {{"u0", "v0.x", 16}, {"g0", "v0.x", 32}, {"u0", "1000", 32}};
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const Row& row : kRows) {
            KernelClient client(family);
            client.DeclareItems(64);
            client.kernel->DeclareRawSharedMemory(0, 256, 4);
            client.kernel->DeclareTemporaryRegisters(3);
            // The address for the next load depends on the value just read, so the loads of one
            // lane can't be joined or moved out of the loop. The kernel is compiled but not run.
            client.Write("AddressOf r0.xy = " + std::string(row.memory) + "\nMove r1.x = " + row.left + R"(
                          Loop
                              LoadElement r2.x = r0.xy, )" +
                         row.memory + R"(, 4
                              AddInt r0.x = r0.x, r2.x
                              AddInt r1.x = r1.x, -1
                              BreakConditional.Zero r1.x
                          EndLoop
                          StoreRaw u0.x = v0.x, r0.x)");
            EXPECT_EQ(client.Compile(), ErrorCode::Success);
            EXPECT_EQ(client.width, row.width)
                << static_cast<int>(family) << ", " << row.memory << ", " << row.left;
        }
}

// Only FamD combines floats, in buffers and in the memory of the group.
TEST(OpenCLLimits, CombinesFloatsAtomically)
{
    ForEachClient(kItems, [](PointerClient& client) {
        if (client.family == RenderCoreFamily::FamA)
            return;
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareRawSharedMemory(0, 64, 4);
        // The buffer goes from 10.0 to 31.0, the number of the last lane, then to 9.0 and at last
        // to 5.0, which lane 0 brings after the addition. The shared memory is set to 0 before the
        // first synchronisation and read after the second, so every lane compares with 31.0. One
        // exchange succeeds; the others then find another value and change nothing.
        client.Write(R"(
                           UIntToFloat r1.x = v0.x
                           AddressOf r0.xy = u0
                           MemoryAtomicFloatCode1 r2.x = u0, r0.xy, r1.x
                           AddressOf r0.xy = g0
                           StoreElement g0.x = r0.xy, 0, 4
                           Synchronise.group.shared
                           MemoryAtomicFloatCode1 r2.x = g0, r0.xy, r1.x
                           Synchronise.group.shared
                           LoadElement r3.x = r0.xy, g0, 4
                           AddressOf r0.xy = u0
                           -- from 31 to 9, and to 5 at least
                           MemoryAtomicFloatCompareExchange r2.x = u0, r0.xy, r3.x, 1091567616
                           AddFloat r1.x = r1.x, 1084227584
                           MemoryAtomicFloatCode2 r2.x = u0, r0.xy, r1.x)");
        const ErrorCode status = client.Compile();
        // Failure is the expected outcome for the other families that get here, so the test goes
        // on to run the kernel only where it compiled.
        EXPECT_EQ(Ok(status), client.family == RenderCoreFamily::FamD);
        if (!Ok(status))
            return;
        client.Bind(0, {std::bit_cast<uint32_t>(10.0f)});
        client.Run({1, 1, 1});
        EXPECT_EQ(client.Contents(0)[0], std::bit_cast<uint32_t>(5.0f));
    });
}

// Builds a kernel that keeps 40 registers of four components alive across a synchronisation, next
// to an indexed array of the given size, and checks each value that comes back. The flag makes the
// compilation assume a chip whose threads get overlapping places in scratch memory.
void ExpectValuesBesideArray(uint32_t elements, bool crowdsScratch)
{
    constexpr uint32_t kRows = 40;
    // Spreads the four used elements over the whole array. With 700 elements they are 0, 175, 350
    // and 525, so offsets far into the array occur too.
    const uint32_t step = elements / 4;
    ForEachKernel(
        [&](KernelClient& client) {
            client.DeclareItems(kItems);
            if (crowdsScratch)
                client.compiler->flags.adapterFeatures |= 1
                                                          << static_cast<int>(AdapterFeature::CrowdsScratch);
            client.kernel->DeclareTemporaryRegisters(kRows + 4);
            client.kernel->DeclareIndexedTemporaryArray(100, elements);
            std::string text = "MultiplyAddUInt r0.x = v0.x, " + std::to_string(16 * kRows) + ", 0\n";
            // Repeats a line for each row with the register in place of the '#', moving r0.x on by
            // 16 bytes each time. At the end r0.x goes back to the item's first row, so the loads
            // and the stores use the same offsets.
            const auto each = [&](const std::string& line) {
                for (uint32_t row = 0; row < kRows; ++row) {
                    const std::string reg = "r" + std::to_string(4 + row) + ".xyzw";
                    text += line.substr(0, line.find('#')) + reg + line.substr(line.find('#') + 1) +
                            "\nAddInt r0.x = r0.x, 16\n";
                }
                // The conversion to a signed number matters: with kRows unsigned, the product
                // would wrap and be written as 4294966656 instead of -640.
                text += "AddInt r0.x = r0.x, " + std::to_string(-16 * int32_t{kRows}) + "\n";
            };
            each("LoadRaw # = r0.x, u0");
            for (uint32_t i = 0; i < 4; ++i)
                text += "Move x100[" + std::to_string(i * step) + "].x = r" + std::to_string(4 + i) + ".x\n";
            // Which element is read depends on the item, so the array has to stay in memory while
            // the rows are waiting too.
            text += "And r1.x = v0.x, 3\nMultiplyAddUInt r1.x = r1.x, " + std::to_string(step) +
                    ", 0\nMove r1.x = x100[r1.x].x\nSynchronise.group.shared\n";
            // Each row adds the one behind it in reverse order of components. Going upwards, the
            // row behind is still as it was loaded, so all rows have to be kept until their turn.
            for (uint32_t row = 0; row + 1 < kRows; ++row)
                text += "AddInt r" + std::to_string(4 + row) + ".xyzw = r" + std::to_string(4 + row) +
                        ".xyzw, r" + std::to_string(5 + row) + ".wzyx\n";
            text += "AddInt r4.x = r4.x, r1.x\n";
            each("StoreRaw u0.xyzw = r0.x, #");
            client.Write(text);
        },
        [&](KernelClient& client) {
            if (elements > 4) { // and no more memory than both need
                // The size is a power of two. With 700 elements and 16 lanes the array takes
                // 179200 bytes, which gives 262144, and the waiting values have to fit into what
                // the rounding leaves.
                EXPECT_EQ(client.scratchBytes, std::bit_ceil(elements * 16 * client.width));
            }
            std::vector<uint32_t> values(4 * kRows * kItems);
            // The multiplier is odd, so no two dwords are equal and a value from a wrong place is
            // noticed.
            for (uint32_t i = 0; i < values.size(); ++i)
                values[i] = i * 0x9E3779B9;
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Buffer(values);
            client.mayCopyUndefined = true;
            client.Run({1, 1, 1});
            for (uint32_t item = 0; item < kItems; ++item) {
                uint32_t* const own = &values[4 * kRows * item];
                // Has to be taken before the rows change, as the kernel fills the array from the
                // values it loaded. Item 6 picks element 2, the first component of its row 2.
                const uint32_t picked = own[item % 4 * 4];
                for (uint32_t row = 0; row + 1 < kRows; ++row)
                    for (uint32_t c = 0; c < 4; ++c)
                        own[4 * row + c] += own[4 * row + 7 - c];
                own[0] += picked;
            }
            EXPECT_EQ(client.Buffer(0).Dwords(), values);
        });
}

// What finds no register waits in memory, beside an array of each item. Messages for values reach only the
// first part of that, which has no room for an array like the second one. Some chips tell threads places that
// overlap.
TEST(OpenCLLimits, KeepsMoreValuesThanRegisters)
{
    // 4 elements make a small array, while 700 need 11200 bytes for each lane.
    for (const uint32_t elements : {4, 700})
        for (const bool crowdsScratch : {false, true}) {
            SCOPED_TRACE(testing::Message() << elements << ", crowded: " << crowdsScratch);
            ExpectValuesBesideArray(elements, crowdsScratch);
        }
}

// Loops that are longer than branches reach call functions, from which they may be far away.
TEST(OpenCLLimits, LongLoopsCallFunctions)
{
    // The reach is set far below what the ten parts need, so jumps around the outer loop can't be
    // made by one branch.
    constexpr uint32_t kParts = 10, kSteps = 8, kReach = 150;
    // The counter is tested before it is lowered, so starting from 2 gives two rounds. The inner
    // loops count the same way in r3.x.
    std::string text = R"(
        MultiplyAddUInt r0.x = v0.x, 40503, 7
        Move r1.x = 2
        Loop
        BreakConditional.Zero r1.x
        AddInt r1.x = r1.x, -1)";
    for (uint32_t part = 0; part < kParts; ++part) {
        text += "\nMove r3.x = 2\nLoop\nBreakConditional.Zero r3.x\nAddInt r3.x = r3.x, -1\nCall #0\n";
        // Each bit is tested on the state that the step before left behind, so lanes part ways
        // again and again and a wrong jump changes all that follows.
        for (uint32_t i = 0; i < kSteps; ++i)
            text += "And r2.x = r0.x, " + std::to_string(1 << i) +
                    "\nIf.NonZero r2.x\nMultiplyAddUInt r0.x = r0.x, 5, " + std::to_string(part) +
                    "\nElse\nExclusiveOr r0.x = r0.x, " + std::to_string(part) + "\nEndIf\n";
        text += "EndLoop";
    }
    // The first Return ends the kernel; without it, lanes would run on into the function behind
    // the label.
    text += R"(
        EndLoop
        ShiftLeft r2.x = v0.x, 2
        StoreRaw u0.x = r2.x, r0.x
        Return
        Label #0
        MultiplyAddUInt r0.x = r0.x, 3, 77
        Return)";
    ForEachKernel(
        [&](KernelClient& client) {
            // Has to come before the compilation, since that is where the jumps are laid out.
            TestTools::LimitBranches(client.compiler->hardware, client.family, kReach);
            client.DeclareItems(kItems);
            client.kernel->DeclareTemporaryRegisters(4);
            client.Write(text);
        },
        [&](KernelClient& client) {
            client.mayCopyUndefined = true;
            client.RunItems(kItems);
            for (uint32_t item = 0; item < kItems; ++item) {
                uint32_t state = item * 40503 + 7;
                // Two outer rounds of ten parts with two inner rounds each make 40. Round 25 is
                // the second outer round, and 25 / 2 % 10 gives part 2.
                for (uint32_t round = 0; round < 4 * kParts; ++round) {
                    const uint32_t part = round / 2 % kParts;
                    state = state * 3 + 77;
                    for (uint32_t i = 0; i < kSteps; ++i)
                        state = state >> i & 1 ? state * 5 + part : state ^ part;
                }
                EXPECT_EQ(client.Buffer(0).Dword(item), state) << item;
            }
        });
}

// A function finds the values of all its callers alive, though few of them are at a time.
TEST(OpenCLLimits, LongKernelsCallFunctionsBesideManyValues)
{
    constexpr uint32_t kFirst = 4, kRows = 60, kCalls = 60;
    // Lives until the end of the test, so it still exists while the kernel is compiled.
    const TestTools::KeptCalls kept(TestTools::KeptCalls::kAll);
    // Writes the number of the register twice, first as its name and then behind the given text,
    // where it serves as a constant, as the end of a register's name or as something to add.
    const auto eachRow = [](const std::string& before, const std::string& behind) {
        std::string text;
        for (uint32_t reg = kFirst; reg < kFirst + kRows; ++reg)
            text += before + "r" + std::to_string(reg) + behind + std::to_string(reg) + "\n";
        return text;
    };
    std::string text = "Move r0.x = v0.x\n" + eachRow("MultiplyAddUInt ", " = v0.x, (3, 5, 7, 9), ");
    // All 60 rows change between calls, but only for lanes whose state isn't a multiple of 4. So
    // the rows are alive at each call, and the lanes that skip the change have to keep theirs.
    for (uint32_t call = 0; call < kCalls; ++call)
        text += "And r1.x = r0.x, 3\nIf.NonZero r1.x\n" + eachRow("MultiplyAddUInt ", " = r0.x, 13, r") +
                "EndIf\nCall #0\n";
    // Folds the rows into r2, where the factor 17 makes their order count. The extra addition goes
    // to the first component only.
    text += "Move r2 = 0\n" + eachRow("MultiplyAddUInt r2 = r2, 17, ", "\nAddInt r2.x = r2.x, ") + R"(
        ShiftLeft r1.x = v0.x, 4
        StoreRaw u0 = r1.x, r2
        Return
        Label #0
        MultiplyAddUInt r0.x = r0.x, 3, 77
        Return)";
    KernelClient client(RenderCoreFamily::FamC);
    client.kernel->SetRequiredSimdWidth(32);
    client.DeclareItems(kItems);
    client.kernel->DeclareTemporaryRegisters(kFirst + kRows);
    client.Write(text);
    ASSERT_EQ(client.Compile(), ErrorCode::Success);
    client.mayCopyUndefined = true;
    client.RunItems(kItems, 16);
    for (uint32_t i = 0; i < 4 * kItems; ++i) {
        const uint32_t item = i / 4, component = i % 4;
        uint32_t state = item, added = 0, sum = 0;
        // The state moves on by what the function computes. Item 1 starts with 1 and adds 13, then
        // has 80, a multiple of 4, and adds nothing, then has 317 and adds 4121.
        for (uint32_t call = 0; call < kCalls; ++call, state = state * 3 + 77)
            added += (state & 3) != 0 ? state * 13 : 0;
        for (uint32_t reg = kFirst; reg < kFirst + kRows; ++reg)
            sum = sum * 17 + item * (3 + 2 * component) + reg + added + (component == 0 ? reg : 0);
        EXPECT_EQ(client.Buffer(0).Dword(i), sum) << i;
    }
}

// Threads bring what kernels ask for, in groups of any size: numbers of lanes, constants and addresses.
TEST(OpenCLLimits, ThreadsKnowWhatTheyAskFor)
{
    for (const uint32_t seed : TestTools::Seeds(16)) {
        std::mt19937 random(seed);
        // Gives numbers from 0 to limit - 1, without the lowest four bits of what the generator
        // returns.
        const auto below = [&random](uint32_t limit) { return static_cast<uint32_t>(random() >> 4) % limit; };
        KernelClient::Size size = {1 + below(40), 1 + below(3), 1 + below(2)};
        const KernelClient::Size offset = {below(1000), below(5), below(7)};
        if (below(2) == 0) // as long as threads are wide
            size[0] = 8u << below(3);
        // Moves the long side to any of the three dimensions, or leaves it where it is if 0 is
        // drawn.
        std::swap(size[0], size[below(3)]);
        constexpr Usage kUsages[] = {Usage::ThreadID, Usage::ThreadIDInGroup, Usage::ThreadGroupID,
                                     Usage::FlattenedThreadIDInGroup};
        std::vector<std::pair<Usage, uint32_t>> inputs; // with components
        for (const Usage usage : kUsages)
            if (below(2) == 0)
                inputs.emplace_back(usage, usage == Usage::FlattenedThreadIDInGroup ? 1 : 1 + below(7));
        std::ranges::shuffle(inputs, random);
        const uint32_t constants = below(12), buffers = 1 + below(7);
        const bool isDeclared = below(3) != 0;
        const uint32_t groups = 1 + below(3);
        const RenderCoreFamily family = TestTools::kFamilies[seed % 4];
        // 0 leaves the choice of the width to the library.
        for (const uint32_t width : {0, 8, 16, 32}) {
            // From FamC on, addresses take 4 or 8 bytes in turns of four seeds; earlier families
            // get 0.
            PointerClient client(family, family < RenderCoreFamily::FamC ? 0 : 4 + seed / 4 % 2 * 4);
            client.kernel->SetRequiredSimdWidth(width);
            if (isDeclared)
                client.kernel->DeclareThreadGroupSize(size[0], size[1], size[2]);
            else
                client.kernel->DeclareVariableThreadGroupSize();
            client.kernel->DeclareTemporaryRegisters(4);
            std::string text;
            using Place = std::array<KernelClient::Size, 3>; // of an item: all, in its group, the group
            // What each stored dword should be, as a function of the item's place, in the order in
            // which the kernel stores them.
            std::vector<std::function<uint32_t(const Place&)>> values;
            // Extends the kernel and the list of expected values together, so that the two can't
            // get out of step.
            const auto add = [&](const std::string& value, auto meaning) {
                text += "StoreRaw u0.x = r0.x, " + value + "\nAddInt r0.x = r0.x, 4\n";
                values.push_back(meaning);
            };
            // Starts from nothing and collects only the components of local and global numbers
            // that the inputs ask for.
            client.dimensions = 0;
            for (uint32_t i = 0; i < inputs.size(); ++i) {
                const auto [usage, components] = inputs[i];
                client.kernel->DeclareInput(i, usage, static_cast<Mask>(components));
                if (usage == Usage::FlattenedThreadIDInGroup)
                    client.hasIndex = true;
                else if (usage != Usage::ThreadGroupID)
                    client.dimensions |= components;
                for (uint32_t c = 0; c < 3; ++c) {
                    if (!(components >> c & 1))
                        continue;
                    const std::string number = "v" + std::to_string(i) + "." + "xyz"[c];
                    // Copies what it needs, since it is called long after this round of the loop
                    // has ended.
                    const auto valueOf = [usage, c, size](const Place& place) {
                        const KernelClient::Size& own = place[1];
                        return usage == Usage::FlattenedThreadIDInGroup
                                   ? (own[2] * size[1] + own[1]) * size[0] + own[0]
                                   : place[usage == Usage::ThreadID          ? 0
                                           : usage == Usage::ThreadIDInGroup ? 1
                                                                             : 2][c];
                    };
                    add(number, valueOf);
                    // Numbers inside a group stay below 40 * 3 * 2 = 240 and fit the table of 256
                    // entries. Global ones include an offset of up to 999 and could go beyond it.
                    if (usage == Usage::ThreadID)
                        continue;
                    // What is the same for all items of a thread is read once.
                    text += "ShiftLeft r1.x = " + number + ", 2\nLoadRaw r3.x = r1.x, u" +
                            std::to_string(buffers) + "\n";
                    add("r3.x", [valueOf](const Place& place) { return 3 * valueOf(place) + 1; });
                }
            }
            for (uint32_t i = 0; i < constants; ++i) {
                client.kernel->DeclareConstantRegister(i);
                // The first and last components differ, so reading the wrong one shows. Only every
                // third constant is used by the kernel, but all of them are declared.
                client.constants[i] = {std::bit_cast<float>(3 * i), 0, 0, std::bit_cast<float>(7 * i)};
                if (i % 3 == seed % 3)
                    add("c" + std::to_string(i) + ".w", [i](const Place&) { return 7 * i; });
            }
            client.kernel->DeclareUAVRaw(0, false);
            client.Bind(0, {0});
            for (uint32_t i = 1; i < buffers; ++i) {
                client.kernel->DeclareUAVRaw(i, false);
                // The value lies in the second dword and holds the buffer's number, so both a
                // wrong address and a wrong offset are noticed.
                client.Bind(i, {0, 1000 + i});
                if (i % 2 == seed % 2) {
                    text += "AddressOf r1.xy = u" + std::to_string(i) + "\nLoadElement r2.xy = r1.xy, u" +
                            std::to_string(i) + ", 4\n";
                    add("r2.y", [i](const Place&) { return 1000 + i; });
                }
            }
            std::vector<uint32_t> table(256);
            for (uint32_t i = 0; i < table.size(); ++i)
                table[i] = 3 * i + 1;
            // The table gets the number behind all the other buffers, as the loads above already
            // assume.
            client.kernel->DeclareUAVRaw(buffers, false);
            client.Bind(buffers, {});
            client.Buffer(buffers) = Surface::Buffer(table);
            const uint32_t lanes = size[0] * size[1] * size[2];
            // The first dword of u0 counts the bytes handed out. Each item reserves a row of its
            // own by the atomic addition and skips the counter by adding 4, so the kernel needs no
            // number that tells it where to store.
            client.Write("AtomicReturnAdd r0.x, u0 = 0, " + std::to_string(4 * values.size()) +
                         "\nAddInt r0.x = r0.x, 4\n" + text);
            SCOPED_TRACE(testing::Message()
                         << "kernel " << seed << ", generation " << static_cast<int>(family) << ", width "
                         << width << ", group of " << size[0] << " " << size[1] << " " << size[2] << "\n"
                         << text);
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = size;
            client.offset = offset;
            // 4 bytes for the counter and 4 for each value of each item. The 8 contains the factor
            // 2 for the two layers of groups in the dispatch.
            client.Buffer(0) = Surface::Zeros(4 + 8 * values.size() * lanes * groups);
            // Halves of a thread that the group lacks add nothing, anywhere.
            client.mayCopyUndefined = client.units.forgivesBounds = true;
            client.Run({groups, 1, 2});
            // Items take their rows in whatever order they come, so the rows are compared as a
            // collection and not one by one.
            std::multiset<std::vector<uint32_t>> expected, found;
            for (uint32_t item = 0; item < 2 * groups * lanes; ++item) {
                const uint32_t group = item / lanes, lane = item % lanes;
                Place place = {};
                // The first dimension runs fastest. In a group of 8 by 3 by 1, lane 13 is at 5, 1,
                // 0.
                place[1] = {lane % size[0], lane / size[0] % size[1], lane / size[0] / size[1]};
                place[2] = {group % groups, 0, group / groups};
                for (uint32_t c = 0; c < 3; ++c)
                    place[0][c] = place[2][c] * size[c] + place[1][c] + offset[c];
                std::vector<uint32_t> row, stored;
                for (const auto& value : values) {
                    // row.size() is the index of the current value, so this has to come before the
                    // push to row. The 1 skips the counter.
                    stored.push_back(
                        client.Buffer(0).Dword(1 + static_cast<uint32_t>(item * values.size() + row.size())));
                    row.push_back(value(place));
                }
                expected.insert(row);
                found.insert(stored);
            }
            ASSERT_EQ(found, expected);
        }
    }
}

// Each case changes a value of its own, which all the others leave as it was.
TEST(OpenCLLimits, ManyCasesMeet)
{
    // More cases than items, so the last eight are never chosen and their values have to pass
    // through unchanged.
    constexpr uint32_t kCases = 40;
    const auto write = [](KernelClient& client) {
        client.DeclareItems(kItems);
        client.kernel->DeclareTemporaryRegisters(kCases + 1);
        std::string begin = "ShiftLeft r0.x = v0.x, 2\n", cases = "Switch v0.x\n", sum;
        for (uint32_t i = 0; i < kCases; ++i) {
            const std::string value = "r" + std::to_string(i + 1) + ".x", number = std::to_string(i);
            // Each value depends on the lane and on its own number, so no two of a lane are the
            // same.
            begin += "AddInt " + value + " = r0.x, " + number + "\n";
            cases += "Case " + number + "\nMultiplyAddUInt " + value + " = " + value + ", 5, v0.x\nBreak\n";
            // The first value already lies in r1.x, where the sum is built, so it needs no step of
            // its own.
            sum += i == 0 ? "" : "MultiplyAddUInt r1.x = r1.x, 3, " + value + "\n";
        }
        client.Write(begin + cases + "EndSwitch\n" + sum + "StoreRaw u0.x = r0.x, r1.x");
    };
    ForEachKernel(write, [](KernelClient& client) {
        client.RunItems(kItems);
        for (uint32_t lane = 0; lane < kItems; ++lane) {
            uint32_t sum = 0;
            for (uint32_t i = 0; i < kCases; ++i)
                sum = 3 * sum + (i == lane ? 5 * (4 * lane + i) + lane : 4 * lane + i);
            EXPECT_EQ(client.Buffer(0).Dword(lane), sum) << lane;
        }
    });
}

// Items read their memory in rounds of their own. Those from which many ways lead on keep what they found.
TEST(OpenCLLimits, ReadsInRoundsBeforeManyBreaks)
{
    constexpr uint32_t kCrowdedSeed = 1, kAddress = 0x10000000;
    // Stays alive for the whole test, so that it covers the compilation of each client.
    const TestTools::CrowdedMerges crowded(kCrowdedSeed);
    std::vector<uint32_t> bytes;
    // Three bytes for each item: its number twice and then 100. As the first two are equal, the
    // second test in the loop decides nothing new.
    for (uint32_t i = 0; i < kItems; ++i)
        bytes.push_back(i | i << 8 | 100 << 16);
    for (const RenderCoreFamily family : TestTools::kFamilies)
        for (const uint32_t width : {8, 16}) {
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(width);
            client.DeclareItems(kItems);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareUAVRaw(2, false);
            client.kernel->DeclareTemporaryRegisters(8);
            // Odd items take the address of u1 and even ones that of u2. Odd ones leave at the
            // first test behind the load and even ones at the plain Break, so each item loads once
            // and has to keep what it found while others are still at work. r7 has values before
            // the loop, which the load must replace for each lane.
            client.Write(R"(
                AddressOf r3.xy = u1
                AddressOf r5.xy = u2
                And r1.x = v0.x, 1
                ConditionalMove.NonZero r3.xy = r1.xxxx, r3.xy, r5.xy
                MultiplyAddUInt r3.x = v0.x, 4, r3.x
                LoadRaw r7.xyz = 0, u0
                Move r4.x = 4
                Loop
                    BreakConditional.Zero r4.x
                    AddInt r4.x = r4.x, -1
                    LoadByte r7.xyz = r3.xy, u1, 0
                    And r1.x = r7.x, 1
                    BreakConditional.NonZero r1.x
                    And r1.x = r7.y, 1
                    BreakConditional.NonZero r1.x
                    Break
                EndLoop
                AddInt r7.x = r7.x, r7.y
                AddInt r7.x = r7.x, r7.z
                ShiftLeft r0.x = v0.x, 2
                StoreRaw u0.x = r0.x, r7.x)");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Zeros(4 * kItems);
            client.Buffer(1) = client.Buffer(2) = Surface::Buffer(bytes);
            // The number of registers is known only after the compilation.
            client.driverValues.resize(client.driverRegisters - 1);
            for (auto& values : client.driverValues)
                values.fill(kAddress);
            // Both buffers hold the same bytes and the drivers' values give the same address for
            // them, so this one piece of memory serves odd and even items alike.
            client.units.memory[kAddress] = client.Buffer(1).bytes;
            client.mayCopyUndefined = true;
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < kItems; ++i)
                ASSERT_EQ(client.Buffer(0).Dword(i), 2 * i + 100)
                    << i << ", family " << int(family) << ", width " << width;
        }
}

} // namespace
} // namespace OXA
