// Kernels that reach memory through addresses.
#include "frontend/kernel_client.h"

namespace OXA {
namespace {

using TestTools::KernelClient;
using TestTools::Surface;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// Buffers as the runtime makes them: places in the binding table, and on later generations addresses.
class PointerClient : public KernelClient
{
public:
    PointerClient(RenderCoreFamily family, uint32_t addressBytes) : KernelClient(family)
    {
        input.addressBytes = addressBytes;
    }
    // From FamC on, Bind hands the kernel addresses through driverValues. Before that it fills the
    // slot of the binding table.
    bool HasAddressSpace() const { return family >= RenderCoreFamily::FamC; }

    // Call it once for each buffer in rising order of uav. On later families each call appends an
    // address behind the ones before, so the order of calls decides which buffer the kernel finds
    // behind which UAV.
    void Bind(uint32_t uav, const std::vector<uint32_t>& dwords)
    {
        if (!HasAddressSpace()) {
            Buffer(uav) = Surface::Buffer(dwords);
            return;
        }
        AddValue(AddressOf(uav), input.addressBytes);
        units.memory[AddressOf(uav)] = Surface::Buffer(dwords).bytes;
    }
    std::vector<uint32_t> Contents(uint32_t uav)
    {
        // Looks where Bind has put the bytes, so a test can compare buffers without asking for the
        // family.
        Surface buffer =
            HasAddressSpace() ? Surface{.bytes = units.memory[AddressOf(uav)], .extent = {}} : Buffer(uav);
        return buffer.Dwords();
    }
    // The next of the values that the runtime tells all threads.
    void AddValue(uint64_t value, uint32_t bytes)
    {
        // The lower half goes first. An address of 8 bytes takes two turns, one of 4 bytes a
        // single turn without a shift.
        for (uint32_t i = 0; i < bytes / 4; ++i) {
            // A register holds eight dwords, so the ninth opens another one.
            if (dwords_ % 8 == 0)
                driverValues.emplace_back();
            driverValues.back()[dwords_++ % 8] = static_cast<uint32_t>(value >> 32 * i);
        }
    }

private:
    uint64_t AddressOf(uint32_t uav) const
    {
        // With 8 bytes the upper half differs for each buffer, so code that drops or mixes up
        // upper halves misses the memory. UAV 1 lies at 0x220000000, or at 0x20000000 with 4
        // bytes.
        const uint64_t high = input.addressBytes == 8 ? uint64_t{uav + 1} << 32 : 0;
        return high + 0x10000000 * (uav + 1);
    }
    uint32_t dwords_ = 0;
};

// For every generation, width and size of an address.
template <class Body>
void ForEachClient(const Body& body)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t addressBytes : {4, 8})
            for (const uint32_t width : {8, 16, 32}) {
                // Families before FamC run with 4 bytes only, which leaves 18 clients: three for
                // each of FamA and FamB, six for each of FamC and FamD.
                if (addressBytes == 8 && family < RenderCoreFamily::FamC)
                    continue;
                SCOPED_TRACE(testing::Message()
                             << "generation " << static_cast<int>(family) << ", addresses of " << addressBytes
                             << " bytes, width " << width);
                PointerClient client(family, addressBytes);
                ASSERT_TRUE(client.kernel);
                client.kernel->SetRequiredSimdWidth(width);
                client.kernel->DeclareThreadGroupSize(64, 1, 1);
                client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
                // The last of them, r5, belongs to AddOffset. Bodies keep their own values in r0
                // to r4.
                client.kernel->DeclareTemporaryRegisters(6);
                client.groupSize = {64, 1, 1};
                body(client);
                // A failed ASSERT in the body leaves only the body, so the loops have to stop here
                // themselves.
                if (testing::Test::HasFatalFailure())
                    return;
            }
}

std::vector<uint32_t> Numbers(uint32_t count, uint32_t first)
{
    std::vector<uint32_t> numbers(count);
    for (uint32_t i = 0; i < count; ++i)
        numbers[i] = first + i;
    return numbers;
}

// Adds an offset to the address in r0.
std::string AddOffset(const PointerClient& client, const std::string& offset)
{
    if (client.input.addressBytes == 4)
        return "AddInt r0.x = r0.x, " + offset + "\n";
    // The offset is widened with a zero upper half, so that a carry out of r0.x reaches r0.y.
    // Whatever r5 held is lost.
    return "Move r5.x = " + offset + "\nMove r5.y = 0\nAddInt64 r0.xy = r0.xy, r5.xy\n";
}

TEST(OpenCLPointers, ReadAndWriteElementsOfAllSizes)
{
    ForEachClient([](PointerClient& client) {
        client.kernel->DeclareUAVRaw(0, false);
        // Item i works on the 16 bytes at 16 * i. The swizzle of u0 exchanges the first two dwords
        // on loading, and the byte is stored last, because the element would overwrite it.
        client.Write("AddressOf r0.xyzw = u0\n"
                     "ShiftLeft r1.x = v0.x, 4\n" +
                     AddOffset(client, "r1.x") + R"(
                     LoadByte r2.x = r0.xy, u0, 0
                     LoadWord r2.y = r0.xy, u0, 0
                     LoadElement r3.xyzw = r0.xy, u0.yxzw, 4
                     AddInt r3.x = r3.x, r2.x
                     AddInt r3.y = r3.y, r2.y
                     StoreElement u0.xyzw = r0.xy, r3.xyzw, 4
                     StoreByte u0.x = r0.xy, 255, 0)");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
        // Two groups of 64 items own four dwords each. The first number has a low byte and an
        // upper word that are not zero, so both additions show.
        std::vector<uint32_t> values = Numbers(4 * 128, 0x10203);
        client.Bind(0, values);
        client.Run({2, 1, 1});
        for (uint32_t i = 0; i < values.size(); i += 4) {
            const uint32_t x = values[i], y = values[i + 1];
            // For item 0, x is 0x10203 and y is 0x10204. Their sum with the byte 3 is 0x10207, of
            // which the stored byte makes 0x102FF. The second dword becomes 0x10203 + 1.
            values[i] = ((y + (x & 0xFF)) & ~0xFFu) | 0xFF;
            values[i + 1] = x + (x >> 16); // the second word
        }
        EXPECT_EQ(client.Contents(0), values);
    });
}

// Lanes of one thread mean different buffers.
TEST(OpenCLPointers, LeadToAnyBuffer)
{
    ForEachClient([](PointerClient& client) {
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareUAVRaw(1, false);
        client.kernel->DeclareUAVRaw(2, false);
        // Odd items take the address of u1 and even ones that of u0, while the instructions name
        // u0 for both. The atomic returns the old value, which goes to u2 under the name of u0 as
        // well.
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
        // The second buffer begins at 5000, so a value tells which buffer it came from.
        std::vector<uint32_t> values[] = {Numbers(128, 0), Numbers(128, 5000), Numbers(128, 0)};
        for (uint32_t i = 0; i < 3; ++i)
            client.Bind(i, values[i]);
        client.Run({2, 1, 1});
        for (uint32_t i = 0; i < 128; ++i) {
            // Item i changes dword i of one buffer, and the other buffer keeps its own. Item 1
            // finds 5001 in the second one, leaves 5001 + 6001 = 11002 there and puts 5001 into
            // the third.
            uint32_t& value = values[i % 2][i];
            values[2][i] = value;
            value += value + 1000;
        }
        for (uint32_t i = 0; i < 3; ++i)
            EXPECT_EQ(client.Contents(i), values[i]) << i;
    });
}

} // namespace
} // namespace OXA
