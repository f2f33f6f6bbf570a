// What kernels are written for: threads that share memory and wait for each other, and images.
#include "frontend/kernel_client.h"

namespace OXA {
namespace {

using TestTools::ForEachKernel;
using TestTools::KernelClient;
using TestTools::SampleParameter;
using TestTools::SampleRequest;
using TestTools::Surface;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// Tiles of both matrices go through shared memory.
TEST(OpenCLAlgorithms, MatrixProduct)
{
    constexpr uint32_t kSize = 16, kTile = 8;
    ForEachKernel(
        [](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(kTile, kTile, 1);
            client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X | Mask::Y);
            client.kernel->DeclareInput(1, Usage::ThreadIDInGroup, Mask::X | Mask::Y);
            for (uint32_t uav = 0; uav < 3; ++uav)
                client.kernel->DeclareUAVRaw(uav, false);
            client.kernel->DeclareRawSharedMemory(0, 4 * kTile * kTile, 4);
            client.kernel->DeclareRawSharedMemory(1, 4 * kTile * kTile, 4);
            client.kernel->DeclareTemporaryRegisters(8);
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
                matrices[0].push_back(std::bit_cast<uint32_t>(static_cast<float>(i % 7)));
                matrices[1].push_back(std::bit_cast<uint32_t>(static_cast<float>(i % 11) - 5));
            }
            for (uint32_t i = 0; i < kSize * kSize; ++i) {
                float sum = 0;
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
            client.Run({kSize / kTile, kSize / kTile, 1});
            EXPECT_EQ(client.Buffer(2).Dwords(), matrices[2]);
        });
}

// Each step adds the sum that lies twice as far back.
TEST(OpenCLAlgorithms, PrefixSum)
{
    constexpr uint32_t kItems = 128;
    ForEachKernel(
        [](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(kItems, 1, 1);
            client.kernel->DeclareInput(0, Usage::ThreadIDInGroup, Mask::X);
            client.kernel->DeclareUAVRaw(0, false);
            client.kernel->DeclareRawSharedMemory(0, 4 * kItems, 4);
            client.kernel->DeclareTemporaryRegisters(5);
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
            for (uint32_t i = 0; i < kItems; ++i)
                values[i] = i * i + 1;
            client.groupSize = {kItems, 1, 1};
            client.Buffer(0) = Surface::Buffer(values);
            client.Run({1, 1, 1});
            for (uint32_t i = 1; i < kItems; ++i)
                values[i] += values[i - 1];
            EXPECT_EQ(client.Buffer(0).Dwords(), values);
        });
}

TEST(OpenCLAlgorithms, Images)
{
    constexpr uint32_t kItems = 32;
    const uint32_t firstResource = TestTools::PlainLayout()[SHADER_TYPE::Compute].firstResource;
    ForEachKernel(
        [](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(kItems, 1, 1);
            client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
            client.kernel->DeclareResource(1, SHADER_RESOURCE_TYPE::Texture2D,
                                           SHADER_RESOURCE_RETURN_TYPE::Float);
            client.kernel->DeclareSampler(0, {});
            client.kernel->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Texture2D,
                                           SHADER_RESOURCE_RETURN_TYPE::Float, false);
            client.kernel->DeclareTemporaryRegisters(3);
            client.Write(R"(
                UIntToFloat r0.x = v0.x
                Move r0.y = 1.5
                SampleLevel r1.xyzw = r0.xyxy, t1, s0, 2.0
                Move r0.x = v0.x
                Move r0.y = 1
                StoreUavTyped u0.xyzw = r0.xyyy, r1.xyzw)");
        },
        [&](KernelClient& client) {
            client.groupSize = {kItems, 1, 1};
            client.units.textures[firstResource + 1] = {};
            client.Buffer(0) = Surface::Typed({kItems, 2});
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < kItems; ++i) {
                SampleRequest request{.level = TestTools::SampleLevel::Given, .texture = firstResource + 1};
                request.Set(SampleParameter::U, static_cast<float>(i))
                    .Set(SampleParameter::V, 1.5f)
                    .Set(SampleParameter::Level, 2.0f);
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_EQ(client.Buffer(0).Dword(4 * (kItems + i) + c), request.Component(c)) << i;
            }
        });
}

} // namespace
} // namespace OXA
