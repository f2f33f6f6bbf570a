// A runtime of OpenCL whose kernels reach memory through addresses.
#pragma once

#include "frontend/glcl/compute_kernel.h"
#include "frontend/kernel_client.h"
#include "ir/program/compile_options.h"

namespace OXA::TestTools {

// Buffers as the runtime makes them: places in the binding table, and on later generations addresses.
class PointerClient : public KernelClient
{
public:
    // Without bytes, an address has a place in the binding table, as earlier generations have it.
    PointerClient(RenderCoreFamily family, uint32_t addressBytes)
        : KernelClient(family), hasAddressSpace_(addressBytes != 0)
    {
        constexpr auto kOption = static_cast<uint32_t>(CompileOption::LegacyMemoryLowering);
        CComputeShader& shader = *static_cast<COpenCLKernel*>(kernel)->shader;
        EXPECT_TRUE(Ok(shader.SetCompileOption(kOption, !hasAddressSpace_)));
        input.addressBytes = hasAddressSpace_ ? addressBytes : 4;
    }
    uint32_t kernelWidth = 0; // that is required
    bool HasAddressSpace() const { return hasAddressSpace_; }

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
        Surface buffer =
            HasAddressSpace() ? Surface{.bytes = units.memory[AddressOf(uav)], .extent = {}} : Buffer(uav);
        return buffer.Dwords();
    }
    // The next of the values that the runtime tells all threads.
    void AddValue(uint64_t value, uint32_t bytes)
    {
        for (uint32_t i = 0; i < bytes / 4; ++i) {
            if (dwords_ % 8 == 0)
                driverValues.emplace_back();
            driverValues.back()[dwords_++ % 8] = static_cast<uint32_t>(value >> 32 * i);
        }
    }

private:
    const bool hasAddressSpace_;
    uint64_t AddressOf(uint32_t uav) const
    {
        const uint64_t high = input.addressBytes == 8 ? uint64_t{uav + 1} << 32 : 0;
        return high + 0x1000000 * (uav + 1);
    }
    uint32_t dwords_ = 0;
};

// For every generation, width and size of an address. Groups have one row of items.
template <class Body>
void ForEachClient(uint32_t items, const Body& body)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t addressBytes : {0, 4, 8})
            for (const uint32_t width : {8, 16, 32}) {
                if (addressBytes != 0 && family < RenderCoreFamily::FamC)
                    continue;
                SCOPED_TRACE(testing::Message()
                             << "generation " << static_cast<int>(family) << ", addresses of " << addressBytes
                             << " bytes, width " << width);
                PointerClient client(family, addressBytes);
                ASSERT_TRUE(client.kernel);
                client.kernelWidth = width;
                client.kernel->SetRequiredSimdWidth(width);
                client.kernel->DeclareThreadGroupSize(items, 1, 1);
                client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
                client.kernel->DeclareTemporaryRegisters(6);
                client.groupSize = {items, 1, 1};
                body(client);
                if (testing::Test::HasFatalFailure())
                    return;
            }
}

template <class Body>
void ForEachClient(const Body& body)
{
    ForEachClient(64, body);
}

// Adds an offset to the address in r0.
inline std::string AddOffset(const PointerClient& client, const std::string& offset)
{
    if (client.input.addressBytes == 4)
        return "AddInt r0.x = r0.x, " + offset + "\n";
    return "Move r5.x = " + offset + "\nMove r5.y = 0\nAddInt64 r0.xy = r0.xy, r5.xy\n";
}

} // namespace OXA::TestTools
