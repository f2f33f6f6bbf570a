// Pixel shaders that write to memory do so for pixels that are there.
#include "frontend/pixel_client.h"

#include <set>

namespace OXA {
namespace {

using TestTools::PixelClient;
using TestTools::PixelWrite;
using TestTools::Surface;
using Mask = SHADER_MASK;
using Mode = SHADER_INTERPOLATION_MODE;
using Usage = SHADER_USAGE;

TEST(OpenGLPixelMemory, IsWrittenByLivePixels)
{
    constexpr unsigned kColumns = 16;
    const Surface zeros = Surface::Zeros(2 * kColumns * sizeof(uint32_t));
    for (const char* store : {"StoreRaw u0.x = r0.x, 7", "AtomicOr u0 = r0.x, 7"})
        for (const bool discards : {false, true}) {
            const auto write = [&](PixelClient& client) {
                client.DeclareInput(1, Usage::Position, Mode::Default);
                client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                client.program->DeclareTemporaryRegister(0);
                client.program->DeclareUAVRaw(0, false);
                client.Write(std::string(R"(
                    FloatToInt r0 = v1
                    AddInt r0 = r0, (-100, -40, 0, 0)
                    And r0.z = r0.x, 2
                    ShiftLeft r0.y = r0.y, 4
                    AddInt r0.x = r0.x, r0.y
                    ShiftLeft r0.x = r0.x, 2)") +
                             (discards ? "\nDiscard.NonZero r0.z" : "") + "\n" + store + "\nMove o0 = 1.0");
                client.covered = 0xDDBBFFED;
                client.units.surfaces[PixelClient::kFirstUAV] = zeros;
            };
            const auto expect = [&](PixelClient& client, const std::vector<PixelWrite>&) {
                Surface& memory = client.units.surfaces[PixelClient::kFirstUAV];
                for (unsigned pixel = 0; pixel < client.width; ++pixel) {
                    const auto [x, y] = PixelClient::PlaceOf(pixel);
                    const unsigned column = x - PixelClient::kFirstX, row = y - PixelClient::kFirstY;
                    const bool isAlive =
                        (client.covered >> pixel & 1) != 0 && !(discards && (column & 2) != 0);
                    EXPECT_EQ(memory.Dword(row * kColumns + column), isAlive ? 7u : 0u)
                        << store << (discards ? ", some discarded" : "") << ", pixel " << pixel;
                }
                memory = zeros;
            };
            TestTools::ForEachKernel(write, expect);
        }
}

// One lane adds for all, and the others learn what was there when it was their turn.
TEST(OpenGLPixelMemory, CountsLivePixels)
{
    for (const bool discards : {false, true}) {
        const auto write = [&](PixelClient& client) {
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            client.program->DeclareUAVRaw(0, false);
            client.Write(std::string("LaneIndex r0.x =\nAnd r0.x = r0.x, 2\n") +
                         (discards ? "Discard.NonZero r0.x\n" : "") +
                         "AtomicReturnAdd r0.y, u0 = 0, 1\nAtomicAdd u0 = 4, 3\nUIntToFloat o0 = r0.y");
            client.covered = 0xDDBBFFED;
            client.units.surfaces[PixelClient::kFirstUAV] = Surface::Zeros(8);
        };
        TestTools::ForEachKernel(write, [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            SCOPED_TRACE(discards ? "some discarded" : "all stay");
            Surface& memory = client.units.surfaces[PixelClient::kFirstUAV];
            EXPECT_EQ(memory.Dword(0), pixels.size());
            EXPECT_EQ(memory.Dword(1), 3 * pixels.size());
            std::set<float> numbers;
            for (const PixelWrite& pixel : pixels)
                numbers.insert(std::bit_cast<float>(pixel.color[0]));
            EXPECT_EQ(numbers.size(), pixels.size());
            EXPECT_LT(*numbers.rbegin(), static_cast<float>(pixels.size()));
            memory = Surface::Zeros(8);
        });
    }
}

// Messages for texels serve eight pixels, and each has a sum of its own.
TEST(OpenGLPixelMemory, SumsUpWhatPixelsAddToOnePlace)
{
    constexpr uint32_t kPlace = 3, kDifferent = 7; // bits of the pixel's number by which the pixels differ
    struct Case
    {
        const char* text;
        uint32_t (*added)(uint32_t number);
        SHADER_RESOURCE_TYPE type = SHADER_RESOURCE_TYPE::Texture2D;
    };
    const Case cases[] = {
        {"AtomicAdd u0 = (3, 0, 0, 0), 1", [](uint32_t) { return 1u; }},
        {"AtomicReturnAdd r1.x, u0 = (3, 0, 0, 0), r0.x", [](uint32_t number) { return number; }},
        {"AtomicReturnAdd r1.x, u0 = c0, r0.x", [](uint32_t number) { return number; },
         SHADER_RESOURCE_TYPE::Texture1D},
        {"Move r1 = 0 \n If.NonZero r0.y \n Move r1 = 12 \n AtomicAdd u0 = r1.x, r0.x \n EndIf",
         [](uint32_t number) { return number & 2 ? number : 0; }, SHADER_RESOURCE_TYPE::Buffer},
        {"Loop \n AtomicAdd u0 = (3, 0, 0, 0), r0.x \n BreakConditional.Zero r0.x \n AddInt r0.x = r0.x, -1 "
         "\n"
         "EndLoop",
         [](uint32_t number) { return number * (number + 1) / 2; }},
    };
    for (const Case& test : cases)
        for (const bool discards : {false, true}) {
            const bool isBuffer = test.type == SHADER_RESOURCE_TYPE::Buffer;
            const Surface zeros =
                isBuffer
                    ? Surface::Zeros(16)
                    : Surface::Typed(
                          std::vector<unsigned>(test.type == SHADER_RESOURCE_TYPE::Texture2D ? 2 : 1, 4), 1);
            const auto write = [&](PixelClient& client) {
                client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                client.program->DeclareTemporaryRegister(0);
                client.program->DeclareTemporaryRegister(1);
                client.program->DeclareConstantRegister(0);
                client.constants[0] = {std::bit_cast<float>(kPlace)};
                if (isBuffer)
                    client.program->DeclareUAVRaw(0, false);
                else
                    client.program->DeclareUAVTyped(0, test.type, SURFACE_FORMAT::Undeclared, {},
                                                    SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
                client.Write("LaneIndex r0.x = \n And r0 = r0.x, (7, 2, 4, 0) \n" +
                             std::string(discards ? "Discard.NonZero r0.z \n" : "") + test.text +
                             "\n Move o0 = 1.0");
                client.covered = 0xDDBBFFED;
                client.units.surfaces[PixelClient::kFirstUAV] = zeros;
            };
            TestTools::ForEachKernel(write, [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
                SCOPED_TRACE(testing::Message() << test.text << (discards ? ", some discarded" : ""));
                uint32_t sum = 0;
                for (const PixelWrite& pixel : pixels)
                    sum += test.added(pixel.pixel & kDifferent);
                EXPECT_EQ(client.units.surfaces[PixelClient::kFirstUAV].Dword(kPlace), sum);
                client.units.surfaces[PixelClient::kFirstUAV] = zeros;
            });
        }
}

// A pixel that lies outside of the primitive still tells its neighbour how the texels change.
TEST(OpenGLPixelMemory, IsReadForNeighbours)
{
    constexpr uint32_t kLeftPixels = 0x55555555;
    constexpr unsigned kColumns = 16;
    std::vector<uint32_t> dwords(4 * kColumns);
    for (unsigned column = 0; column < kColumns; ++column)
        dwords[4 * column] = std::bit_cast<uint32_t>(static_cast<float>(column * column));
    for (const SHADER_RESOURCE_TYPE type : {SHADER_RESOURCE_TYPE::Texture1D, SHADER_RESOURCE_TYPE::Buffer}) {
        const auto write = [&](PixelClient& client) {
            client.DeclareInput(1, Usage::Position, Mode::Default);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            client.program->DeclareUAVTyped(0, type, SURFACE_FORMAT::Undeclared, {},
                                            SHADER_RESOURCE_RETURN_TYPE::Float, false);
            client.Write(R"(
            FloatToInt r0 = v1
            AddInt r0 = r0, -100
            LoadUavTyped r0 = r0, u0
            DerivativeX o0 = r0.x)");
            client.covered = kLeftPixels;
            Surface& texels = client.units.surfaces[PixelClient::kFirstUAV];
            texels = Surface::Buffer(dwords);
            texels.extent = {kColumns};
        };
        const auto expect = [](const PixelClient&, const std::vector<PixelWrite>& pixels) {
            ASSERT_FALSE(pixels.empty());
            for (const PixelWrite& pixel : pixels) {
                const unsigned column = PixelClient::PlaceOf(pixel.pixel)[0] - PixelClient::kFirstX;
                EXPECT_EQ(std::bit_cast<float>(pixel.color[0]), static_cast<float>(2 * column + 1))
                    << "pixel " << pixel.pixel;
            }
        };
        TestTools::ForEachKernel(write, expect);
    }
}

} // namespace
} // namespace OXA
