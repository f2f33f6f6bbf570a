// Pictures that kernels of OpenCL read, and that they copy and change a row or a block at a time.
#include "frontend/kernel_client.h"
#include "shared/kernel/decode.h"

#include <cstring>

namespace OXA {
namespace {

using TestTools::ForEachKernel;
using TestTools::KernelClient;
using TestTools::Surface;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// Each lane reads a texel of every row.
TEST(OpenCLTexels, CopiesRowsOfTextures)
{
    constexpr uint32_t kPitch = 512;
    ForEachKernel(
        [](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(32, 1, 1);
            client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
            client.kernel->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Texture2D,
                                           SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
            client.kernel->DeclareTemporaryRegisters(5);
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 2
                Move r0.y = 3
                ReadSurfaceRowWide r1.xyzw, r2.xy = r0.xy, u0
                AddInt r0.y = r0.y, 7
                WriteSurfaceRow u0.xyz = r0.xy, r1.yzw
                AddInt r0.y = r0.y, 3
                WriteSurfaceRow u0.xy = r0.xy, r2.xy)");
        },
        [](KernelClient& client) {
            client.groupSize = {32, 1, 1};
            std::vector<uint32_t> values(20 * kPitch / 4);
            for (uint32_t i = 0; i < values.size(); ++i)
                values[i] = i;
            client.Buffer(0) = Surface::Buffer(values);
            client.Buffer(0).pitch = kPitch;
            client.Run({2, 1, 1});
            for (uint32_t row = 0; row < 5; ++row)
                for (uint32_t x = 0; x < 64; ++x)
                    values[(10 + row) * kPitch / 4 + x] = (4 + row) * kPitch / 4 + x;
            EXPECT_EQ(client.Buffer(0).Dwords(), values);
        });
}

// Four rows of eight texels fill 32 lanes of the values.
TEST(OpenCLTexels, CopiesBlocksOfTextures)
{
    constexpr uint32_t kPitch = 64;
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const uint32_t width : {8, 16}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(family) << ", width " << width);
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(width);
            client.kernel->DeclareThreadGroupSize(width, 1, 1);
            client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
            client.kernel->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Texture2D,
                                           SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
            client.kernel->DeclareUAVRaw(1, false);
            client.kernel->DeclareTemporaryRegisters(5);
            client.kernel->DeclareIndexedTemporaryArray(5, 3);
            client.Write(R"(
                Move r0.xyzw = (8, 2, 0, 10)
                And r2.x = v0.x, 1
                ReadBlock4 x5[r2.x].xyzw = r0.xy, u0, 8, 4
                Move r1.xyzw = x5[r2.x]
                Move x5[r2.x+1].xyzw = r1.xyzw
                WriteBlock4 u0.xyzw = r0.zw, 8, 4, x5[r2.x+1]
                ShiftLeft r0.x = v0.x, 2
                StoreRaw u1.x = r0.x, r1.x)");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {width, 1, 1};
            client.mayCopyUndefined = true; // sixteen lanes fill only two components
            std::vector<uint32_t> values(16 * kPitch / 4);
            for (uint32_t i = 0; i < values.size(); ++i)
                values[i] = i;
            client.Buffer(0) = Surface::Buffer(values);
            client.Buffer(0).pitch = kPitch;
            client.Buffer(1) = Surface::Zeros(4 * width);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < 32; ++i) {
                const uint32_t from = (2 + i / 8) * kPitch / 4 + 2 + i % 8;
                values[(10 + i / 8) * kPitch / 4 + i % 8] = from;
                if (i < width) {
                    EXPECT_EQ(client.Buffer(1).Dword(i), from);
                }
            }
            EXPECT_EQ(client.Buffer(0).Dwords(), values);
        }
}

// A buffer as a picture of small elements, and what kernels make of them: three times as much, in another
// place.
struct SmallTexels
{
    static constexpr uint32_t kPitch = 256;

    const uint32_t bytes; // of an element
    std::vector<uint8_t> contents = std::vector<uint8_t>(32 * kPitch);

    explicit SmallTexels(uint32_t bytes) : bytes(bytes)
    {
        for (uint32_t i = 0; i < contents.size(); ++i)
            contents[i] = static_cast<uint8_t>(i * 89 + i / kPitch * 7 + 13);
    }
    uint32_t At(uint32_t x, uint32_t y) const
    {
        uint32_t value = 0;
        std::memcpy(&value, &contents[y * kPitch + x * bytes], bytes);
        return value;
    }
    void Triple(uint32_t fromX, uint32_t fromY, uint32_t toX, uint32_t toY)
    {
        const uint32_t value = 3 * At(fromX, fromY);
        std::memcpy(&contents[toY * kPitch + toX * bytes], &value, bytes);
    }
    void Declare(KernelClient& client) const
    {
        client.kernel->DeclareInput(0, Usage::ThreadID, Mask::X);
        client.kernel->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Texture2D,
                                       SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
        client.kernel->DeclareUAVRaw(1, false);
        client.kernel->DeclareTemporaryRegisters(8);
    }
    void Bind(KernelClient& client) const
    {
        client.Buffer(0).bytes = contents;
        client.Buffer(0).pitch = kPitch;
        client.Buffer(1) = Surface::Zeros(4 * 64);
    }
};

TEST(OpenCLTexels, ChangesRowsOfWords)
{
    ForEachKernel(
        [](KernelClient& client) {
            client.kernel->DeclareThreadGroupSize(32, 1, 1);
            SmallTexels(2).Declare(client);
            client.Write(R"(
                ShiftLeft r0.x = v0.x, 1
                Move r0.y = 3
                ReadSurfaceRowWide16 r1.xyzw, r2.x = r0.xy, u0
                ShiftLeft r3.x = v0.x, 2
                MultiplyAddUInt r3.y = r1.z, 65793, 77
                StoreRaw u1.x = r3.x, r3.y
                AddInt r0.y = r0.y, 10
                MultiplyAddUInt r1.xyzw = r1.xyzw, 3, 0
                MultiplyAddUInt r2.x = r2.x, 3, 0
                WriteSurfaceRowWide16 u0.x = r0.xy, r1.xyzw, r2.xyzw
                AddInt r0.y = r0.y, 10
                WriteSurfaceRow16 u0.x = r0.xy, r1.y)");
        },
        [](KernelClient& client) {
            client.groupSize = {32, 1, 1};
            SmallTexels texels(2);
            texels.Bind(client);
            client.Run({2, 1, 1});
            for (uint32_t x = 0; x < 64; ++x) {
                EXPECT_EQ(client.Buffer(1).Dword(x), texels.At(x, 5) * 65793 + 77) << x;
                for (uint32_t row = 0; row < 5; ++row)
                    texels.Triple(x, 3 + row, x, 13 + row);
                texels.Triple(x, 4, x, 23);
            }
            EXPECT_EQ(client.Buffer(0).bytes, texels.contents);
        });
}

TEST(OpenCLTexels, ChangesBlocksOfSmallTexels)
{
    struct Case
    {
        uint32_t bytes, width, values, columns, rows;
    };
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const Case& c : {Case{1, 8, 4, 8, 4},
                              {1, 16, 4, 16, 4},
                              {1, 16, 8, 32, 4},
                              {2, 8, 4, 8, 4},
                              {2, 16, 4, 8, 8},
                              {2, 16, 8, 16, 8},
                              {2, 8, 16, 16, 8},
                              {2, 16, 16, 16, 8},
                              {4, 8, 8, 8, 8},
                              {4, 8, 16, 8, 8},
                              {4, 16, 8, 8, 8},
                              {4, 16, 16, 8, 8}}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(family) << ", " << c.values << " values of "
                                            << c.bytes << " bytes, width " << c.width);
            KernelClient client(family);
            client.kernel->SetRequiredSimdWidth(c.width);
            client.kernel->DeclareThreadGroupSize(c.width, 1, 1);
            SmallTexels texels(c.bytes);
            texels.Declare(client);
            std::string results, data, sums;
            for (uint32_t i = 1; i <= c.values / 4; ++i) {
                const std::string reg = "r" + std::to_string(i) + ".xyzw";
                results += (i > 1 ? ", " : "") + reg;
                data += ", " + reg;
                sums += "MultiplyAddUInt " + reg + " = " + reg + ", 3, 0\n";
            }
            const std::string elements = "Elements" + std::to_string(8 * c.bytes) + "Bit";
            const std::string block =
                "Block" + std::to_string(c.values) + (c.bytes < 4 ? elements : "") + " ";
            const std::string size = ", " + std::to_string(c.columns) + ", " + std::to_string(c.rows);
            client.Write("Move r0.xyzw = (8, 2, 16, 12)\nRead" + block + results + " = r0.xy, u0" + size +
                         "\n" + sums + "Write" + block + "u0.xyzw = r0.zw" + size + data);
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {c.width, 1, 1};
            texels.Bind(client);
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < c.columns * c.rows; ++i)
                texels.Triple(8 / c.bytes + i % c.columns, 2 + i / c.columns, 16 / c.bytes + i % c.columns,
                              12 + i / c.columns);
            EXPECT_EQ(client.Buffer(0).bytes, texels.contents);
        }
}

// Four times the last width is 32, as for the first one, in a number of 32 bits.
TEST(OpenCLTexels, RefusesWideBlocks)
{
    for (const uint32_t columns : {8u, 12u, (1u << 30) + 8}) {
        KernelClient client(RenderCoreFamily::FamC);
        SmallTexels(4).Declare(client);
        client.kernel->DeclareThreadGroupSize(64, 1, 1);
        client.kernel->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                       SHADER_RESOURCE_RETURN_TYPE::Float);
        client.Write("Move r0.xyzw = v0.xxxx\nReadBlock4 r1.xyzw = r0.xy, t0, " + std::to_string(columns) +
                     ", 4\nStoreRaw u1.x = r0.x, r1.x");
        EXPECT_EQ(Ok(client.Compile()), columns == 8) << columns;
    }
}

// Some operations serve lanes that only threads of certain widths have.
TEST(OpenCLTexels, FindsAWidthForWholeThreads)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const char* text : {
                 "ReadBlock4 r1.xyzw = r0.xy, t0, 8, 4",
                 "ReadBlock4Elements16Bit r1.xyzw = r0.xy, t0, 8, 4",
                 "WriteBlock4Elements8Bit u0.xyzw = r0.xy, 8, 4, r0.xyzw",
                 "AddressOf r1.xyzw = u1\nReadBufferRun16 r1.xy = r1.xy, u1",
                 "AddressOf r1.xyzw = u1\nWriteBufferRun16 u1.xy = r1.xy, r0.xy",
                 "BestOfFourRequestsToShared r1.x = r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, t0, t1, s0",
             }) {
            KernelClient client(family);
            SmallTexels(4).Declare(client);
            client.kernel->DeclareThreadGroupSize(64, 1, 1);
            client.kernel->DeclareRawSharedMemory(0, 512, 4);
            client.kernel->DeclareSampler(0, {});
            for (uint32_t texture : {0, 1})
                client.kernel->DeclareResource(texture, SHADER_RESOURCE_TYPE::Texture2D,
                                               SHADER_RESOURCE_RETURN_TYPE::Float);
            client.Write("Move r0.xyzw = v0.xxxx\nMove r1.x = 0\n" + std::string(text) +
                         "\nStoreRaw u1.x = r0.x, r1.x");
            EXPECT_EQ(client.Compile(), ErrorCode::Success) << static_cast<int>(family) << text;
            EXPECT_EQ(client.width, 16u) << static_cast<int>(family) << text;
        }
}

// Three reads, each with a long computation behind it, and what stands between that and the next. The answers
// arrive while others are under way, unless what is read may have been written in between.
TEST(OpenCLTexels, SendsReadsTogether)
{
    struct Case
    {
        const char *read, *between;
        bool staysApart;
    };
    constexpr const char *kSample = "SampleLevel r1.xyzw = r0.xyxy, t1, s0, 2.0",
                         *kPlaceFromBuffer = "AddInt r3.x = r3.x, 8\nLoadRaw r0.xy = r3.x, u0\n"
                                             "SampleLevel r1.xyzw = r0.xyxy, t1, s0, 2.0",
                         *kPlaceFromGroup = "AddInt r3.x = r3.x, 8\nLoadRaw r0.xy = r3.x, g0\n"
                                            "SampleLevel r1.xyzw = r0.xyxy, t1, s0, 2.0";
    const auto compile = [](KernelClient& client, const Case& c, bool isInLoop) {
        SmallTexels(4).Declare(client);
        client.kernel->DeclareThreadGroupSize(32, 1, 1);
        client.kernel->DeclareRawSharedMemory(0, 512, 4);
        client.kernel->DeclareSampler(0, {});
        client.kernel->DeclareResource(1, SHADER_RESOURCE_TYPE::Texture2D,
                                       SHADER_RESOURCE_RETURN_TYPE::Float);
        client.kernel->DeclareUAVTyped(2, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float,
                                       false);
        std::string text = "UIntToFloat r0.xyzw = v0.x\nMove r2.xyzw = v0.x\nShiftLeft r3.x = v0.x, 4\n"
                           "Move r4.xyzw = r0.xyzw\n";
        text += isInLoop ? "Loop\n" : "";
        for (uint32_t i = 0; i < 3; ++i) {
            text += "AddFloat r0.xy = r0.xy, 0.5\nAddInt r2.xy = r2.xy, 1\n" + std::string(c.read) + "\n";
            for (uint32_t k = 0; k < 14; ++k)
                text += "AddFloat r1.xyzw = r1.xyzw, r4.xyzw\nMultiplyFloat r1.xyzw = r1.xyzw, r4.xyzw\n";
            text += "AddFloat r4.xyzw = r4.xyzw, r1.xyzw\n" + std::string(c.between) + "\n";
        }
        text += isInLoop ? "BreakConditional.NonZero r4.x\nEndLoop\n" : "";
        client.Write(text + "StoreRaw u1.xyzw = r3.x, r4.xyzw");
        ASSERT_EQ(client.Compile(), ErrorCode::Success);
    };
    for (const RenderCoreFamily family : TestTools::kFamilies)
        for (const bool isInLoop : {false, true})
            for (const Case& c : {Case{kSample, "", false},
                                  {"LoadTexel r1.xyzw = r2.xyzw, t1", "", false},
                                  {kPlaceFromBuffer, "", false},
                                  {kPlaceFromGroup, "", false},
                                  {kSample, "StoreUavTyped u2.xyzw = r2.xyyy, r1.xyzw", true},
                                  {kPlaceFromGroup, "StoreRaw g0.x = r3.x, r1.x", true},
                                  {kPlaceFromGroup, "Synchronise.group.shared", true},
                                  {kPlaceFromBuffer, "Synchronise.group.uavs", true}}) {
                SCOPED_TRACE(testing::Message()
                             << static_cast<int>(family) << c.read << c.between << isInLoop);
                KernelClient client(family);
                client.kernel->SetRequiredSimdWidth(8);
                compile(client, c, isInLoop);
                std::vector<uint32_t> places;
                for (const TestTools::Instruction& ir :
                     TestTools::DecodeAll(client.code, static_cast<TestTools::Family>(family)))
                    if (ir.IsSend() && ir.function == 2)
                        places.push_back(ir.offset / 16);
                ASSERT_EQ(places.size(), 3u);
                EXPECT_EQ(places[2] - places[0] > 100, c.staysApart)
                    << places[0] << " " << places[1] << " " << places[2];
            }
}

} // namespace
} // namespace OXA
