// Pixel shaders that write to memory do so for pixels that are there.
#include "frontend/pixel_client.h"
#include "shared/random_programs.h"

#include <set>

namespace OXA {
namespace {

using TestTools::ColorOf;
using TestTools::PixelClient;
using TestTools::PixelWrite;
using TestTools::Surface;
using TestTools::Vec4;
using Mask = SHADER_MASK;
using Mode = SHADER_INTERPOLATION_MODE;
using Usage = SHADER_USAGE;

// A colour, r0 and so on, and memory.
void DeclareRegisters(PixelClient& client, uint32_t temporaries)
{
    client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
    client.program->DeclareTemporaryRegisters(temporaries);
    client.program->DeclareUAVRaw(0, false);
}

TEST(OpenGLPixelMemory, IsWrittenByLivePixels)
{
    constexpr unsigned kColumns = 16;
    const Surface zeros = Surface::Zeros(2 * kColumns * sizeof(uint32_t));
    for (const char* store : {"StoreRaw u0.x = r0.x, 7", "AtomicOr u0 = r0.x, 7"})
        for (const bool discards : {false, true}) {
            const auto write = [&](PixelClient& client) {
                client.DeclareInput(1, Usage::Position, Mode::Default);
                DeclareRegisters(client, 1);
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

// Pixels that memory doesn't know wait, too, and must not wait forever.
TEST(OpenGLPixelMemory, EndsLoopsOfAllPixels)
{
    const TestTools::KeptCalls kept(TestTools::KeptCalls::kAll);
    struct Case
    {
        const char* text; // each pixel has a place of its own
        uint32_t start, end;
        bool servesFewPixels = false;
    };
    const Case cases[] = {
        {"Loop \n AtomicReturnExchange r1.x, u0 = r0.x, 1 \n BreakConditional.Zero r1.x \n EndLoop", 0, 1},
        // Others may have changed what was read.
        {"Loop \n LoadRaw r1.x = r0.x, u0 \n AddInt r1.y = r1.x, 5 \n"
         "AtomicReturnCompareExchange r1.z, u0 = r0.x, r1.x, r1.y \n CompareInt.Equal r1.w = r1.z, r1.x \n"
         "BreakConditional.NonZero r1.w \n EndLoop",
         7, 12},
        {"StoreRaw u0.x = r0.x, 9 \n Loop \n LoadRaw r1.x = r0.x, u0 \n CompareInt.Equal r1.x = r1.x, 9 \n"
         "BreakConditional.NonZero r1.x \n EndLoop",
         2, 9},
        {"Move r1 = 1 \n WhileLoop.NonZero r1.x \n AtomicReturnAdd r1.x, u0 = r0.x, 1 \n"
         "CompareInt.Less r1.x = r1.x, 3 \n EndWhileLoop",
         1, 4},
        {"RepeatLoop \n AtomicReturnAdd r1.x, u0 = r0.x, 1 \n CompareInt.Equal r1.x = r1.x, 3 \n"
         "EndRepeatLoop.NonZero r1.x",
         1, 4},
        {"Move r1 = 0 \n Loop \n Loop \n AtomicReturnAdd r1.x, u0 = r0.x, 1 \n And r1.y = r1.x, 1 \n"
         "BreakConditional.NonZero r1.y \n EndLoop \n CompareInt.Less r1.z = r1.x, 5 \n"
         "BreakConditional.Zero r1.z \n EndLoop",
         0, 6},
        {"If.NonZero r0.w \n Loop \n AtomicReturnOr r1.x, u0 = r0.x, 8 \n If.NonZero r1.x \n Break \n EndIf "
         "\n"
         "EndLoop \n Else \n Loop \n AtomicReturnAdd r1.x, u0 = r0.x, 8 \n BreakConditional.NonZero r1.x \n"
         "EndLoop \n AtomicAdd u0 = r0.x, -8 \n EndIf",
         0, 8},
        // Live pixels wait for the others.
        {"Loop \n AtomicReturnOr r1.x, u0 = r0.x, 1 \n CompareInt.Equal r1.x = r1.x, 0 \n"
         "LaneBallot r1.x = r1.x \n BreakConditional.Zero r1.x \n EndLoop",
         0, 1},
        // Nobody would wait for so many rounds.
        {"Move r1 = 0 \n Loop \n CompareInt.GreaterEqual r1.y = r1.x, 3000 \n BreakConditional.NonZero r1.y "
         "\n"
         "AddInt r1.x = r1.x, 1 \n Move r1.z = 0 \n Loop \n CompareInt.GreaterEqual r1.y = r1.z, 3000 \n"
         "BreakConditional.NonZero r1.y \n AddInt r1.z = r1.z, 1 \n AtomicReturnOr r1.w, u0 = r0.x, 1 \n"
         "BreakConditional.NonZero r1.w \n EndLoop \n BreakConditional.NonZero r1.w \n EndLoop",
         0, 1},
        // The program counts on the answer, not on so many rounds.
        {"CountedLoop r1.x = 0, 1000000000, 1 \n AtomicReturnAdd r1.y, u0 = r0.x, 1 \n"
         "BreakConditional.NonZero r1.y \n EndCountedLoop",
         0, 2},
        // No discard gives them a new start.
        {"Loop \n CompareInt.Equal r1.y = r0.x, -1 \n Discard.NonZero r1.y \n"
         "AtomicReturnOr r1.x, u0 = r0.x, 1 \n BreakConditional.NonZero r1.x \n EndLoop",
         0, 1},
        // Functions have such loops, too.
        {"Call #1 \n Return \n Label #1 \n Loop \n AtomicReturnAdd r1.x, u0 = r0.x, 1 \n"
         "BreakConditional.NonZero r1.x \n EndLoop",
         0, 2, true},
    };
    for (const Case& test : cases)
        for (const uint32_t others : {1, 2, 3}) {
            const bool discards = (others & 1) != 0, hasHelpers = (others & 2) != 0;
            SCOPED_TRACE(testing::Message() << test.text << (discards ? ", some discarded" : "")
                                            << (hasHelpers ? ", some run for others" : ""));
            const Surface start = Surface::Buffer(std::vector<uint32_t>(32, test.start));
            const auto write = [&](PixelClient& client) {
                DeclareRegisters(client, 3);
                client.Write(
                    "LaneIndex r0.x = \n And r0.zw = r0.x, (0, 0, 2, 4) \n ShiftLeft r0.x = r0.x, 2 \n" +
                    std::string(hasHelpers ? "DerivativeX r2 = r0 \n" : "Move r2 = 1.0 \n") +
                    (discards ? "Discard.NonZero r0.z \n" : "") + test.text + "\n Move o0 = r2 \n Return");
                client.covered = 0xDDBBFFED;
                client.servesFewPixels = test.servesFewPixels;
                client.units.surfaces[PixelClient::kFirstUAV] = start;
            };
            const auto expect = [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
                Surface& memory = client.units.surfaces[PixelClient::kFirstUAV];
                EXPECT_FALSE(pixels.empty());
                for (unsigned pixel = 0; pixel < client.width; ++pixel) {
                    const bool isAlive =
                        (client.covered >> pixel & 1) != 0 && !(discards && (pixel & 2) != 0);
                    EXPECT_EQ(memory.Dword(pixel), isAlive ? test.end : test.start) << "pixel " << pixel;
                }
                memory = start;
            };
            TestTools::ForEachKernel(write, expect);
        }
}

// The part for samples goes on with what the one for pixels left.
TEST(OpenGLPixelMemory, EndsLoopsOfBothPhases)
{
    const struct
    {
        std::string pixel, sample;
    } cases[] = {
        {"Move pair0 = r1 \n", "Move r1 = pair0 \n Loop \n BreakConditional.NonZero r1.x \n EndLoop \n"},
        {"If.NonZero r0.w \n Discard.NonZero r1.x \n EndIf \n",
         "Loop \n BreakConditional.Zero r0.w \n EndLoop \n"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.pixel);
        PixelClient client(RenderCoreFamily::FamD);
        CPixelShaderIfc* const phase = client.AddPhase();
        const std::string begin = "LaneIndex r0.x = \n And r0.w = r0.x, 4 \n ShiftLeft r0.x = r0.x, 2 \n"
                                  "DerivativeX r2 = r0 \n AtomicReturnOr r1.x, u0 = r0.x, 0 \n";
        for (CPixelShaderIfc* part : {client.program, phase}) {
            part->DeclarePixelToSampleRegisters(1);
            part->DeclareOutput(part == phase, Usage::Color, part == phase, Mask::XYZW);
            part->DeclareTemporaryRegisters(3);
            part->DeclareUAVRaw(0, false);
        }
        client.Write(begin + test.pixel + "Move o0 = r2");
        EXPECT_EQ(TestTools::AddProgram(*phase, begin + test.sample + "Move o1 = r2"), ErrorCode::Success);
        client.covered = 0xDDBBFFED;
        client.units.surfaces[PixelClient::kFirstUAV] = Surface::Buffer(std::vector<uint32_t>(32, 1));
        ASSERT_TRUE(client.Compile());
        for (unsigned kernel = 0; kernel < 3; ++kernel)
            EXPECT_TRUE(!client.HasKernel(kernel) || !client.Run(kernel).empty());
    }
}

// What it waited for may be what let the program discard it.
TEST(OpenGLPixelMemory, DiscardedPixelsLeaveLoops)
{
    constexpr const char* kLoops[] = {
        "Loop \n CompareInt.GreaterEqual r2.x = r1.x, 5 \n BreakConditional.NonZero r2.x \n"
        "AddInt r1.xy = r1, r0 \n EndLoop",
        // It counts, but the limit may have been why.
        "AddInt r2.y = r0.x, -1 \n And r2.y = r2.y, 1073741824 \n Or r2.y = r2.y, 5 \n"
        "Loop \n CompareInt.GreaterEqual r2.x = r1.x, r2.y \n BreakConditional.NonZero r2.x \n"
        "AddInt r1.x = r1.x, 1 \n AddInt r1.y = r1.y, r0.y \n EndLoop",
        // It counts to so many that it ends before.
        "CountedLoop r2.y = 0, 1000000000, 1 \n CompareInt.GreaterEqual r2.x = r1.x, 5 \n"
        "BreakConditional.NonZero r2.x \n AddInt r1.xy = r1, r0 \n EndCountedLoop",
        "CountedLoop r2.y = 0, c0.x, 1 \n CompareInt.GreaterEqual r2.x = r1.x, 5 \n"
        "BreakConditional.NonZero r2.x \n AddInt r1.xy = r1, r0 \n EndCountedLoop",
        "CountedLoop r2.y = 0, 1000, 1 \n CompareInt.GreaterEqual r2.x = r1.x, 5 \n"
        "BreakConditional.NonZero r2.x \n MultiplyAddInt r1.xy = r0, 5, r1 \n CountedLoop r2.z = 0, 3000, 1 "
        "\n"
        "AddInt r1.z = r1.z, r0.x \n EndCountedLoop \n EndCountedLoop",
    };
    for (const char* loop : kLoops)
        for (const bool hasDerivatives : {false, true}) {
            const auto write = [&](PixelClient& client) {
                client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                client.program->DeclareTemporaryRegisters(3);
                client.program->DeclareConstantRegister(0);
                client.constants[0] = {std::bit_cast<float>(1000000000)};
                // Derivatives of squares with discarded pixels have no meaning.
                const std::string kept = hasDerivatives ? "2" : "1";
                client.Write("LaneIndex r0.xy = \n ShiftRightLogical r0.x = r0.x, " + kept +
                             "\n And r0 = r0, 1 \n Discard.Zero r0.x \n Move r1 = 0 \n" + loop +
                             "\n IntToFloat r1 = r1 \n" +
                             (hasDerivatives ? "DerivativeX o0 = r1.y" : "Move o0 = r1.x"));
                client.covered = 0xDDBBFFED;
            };
            TestTools::ForEachKernel(write, [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
                SCOPED_TRACE(loop);
                uint32_t written = 0;
                for (const PixelWrite& pixel : pixels) {
                    written |= 1u << pixel.pixel;
                    EXPECT_EQ(ColorOf(pixel)[0], 5);
                }
                EXPECT_EQ(written, client.covered & (hasDerivatives ? 0xF0F0F0F0 : 0xCCCCCCCC) &
                                       ((uint64_t{1} << client.width) - 1));
            });
        }
}

// As rays do that miss. The derivatives tell how many rounds they stayed in it, and in the next one.
TEST(OpenGLPixelMemory, PixelsLeaveTheLoopThatDiscardsThem)
{
    const auto write = [](PixelClient& client) {
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        client.program->DeclareTemporaryRegisters(3);
        client.Write(R"(
            LaneIndex r0.x =
            And r0.x = r0.x, 1
            Move r1 = 0
            Loop
            AddInt r1.x = r1.x, 1
            Discard.NonZero r0.x
            CompareInt.Less r2.x = r1.x, 5
            Or r2.x = r2.x, r0.x
            BreakConditional.Zero r2.x
            EndLoop
            LaneIndex r0.x =
            And r0.x = r0.x, 64
            Loop
            AddInt r1.y = r1.y, 1
            CompareInt.Less r2.x = r1.y, 5
            Or r2.x = r2.x, r0.x
            BreakConditional.Zero r2.x
            EndLoop
            IntToFloat r1.xy = r1.xy
            DerivativeX o0 = r1.xyyy)");
    };
    TestTools::ForEachKernel(write, [](PixelClient&, const std::vector<PixelWrite>& pixels) {
        ASSERT_FALSE(pixels.empty());
        for (const PixelWrite& pixel : pixels)
            EXPECT_EQ(ColorOf(pixel), (Vec4{-4, 0, 0, 0}));
    });
}

// Others cost what the program says.
TEST(OpenGLPixelMemory, OnlyEndsLoopsThatMayWait)
{
    constexpr const char *kCounts = "AddInt r1.x = r1.x, 1 \n", *kWaits = "AddInt r1.x = r1.x, r0.x \n";
    const std::string write = "AtomicAdd u0 = 0, 1 \n", discard = "Discard.NonZero r0.x \n",
                      derive = "DerivativeX r2.y = r0.x \n", count = "AtomicReturnAdd r2.z, u0 = 0, 1 \n",
                      inner =
                          "CountedLoop r2.y = 0, 2000, 1 \n AddInt r2.z = r2.z, r0.x \n EndCountedLoop \n",
                      follow = "And r2.z = r2.z, 1 \n AddInt r1.x = r1.x, r2.z \n AddInt r1.x = r1.x, 1 \n";
    const struct
    {
        std::string before, step;
        uint32_t ended; // loops
        uint32_t loops = 1;
    } cases[] = {
        {"", kWaits + count, 0},      // no other pixel runs
        {derive, kCounts + count, 0}, // as many rounds for all
        {derive, kWaits, 0},
        {discard, kWaits, 1},
        {discard, kCounts, 0},
        {discard, kCounts + inner, 0, 2},
        {discard, kWaits + inner, 2, 2}, // which would run in each round of the other
        {discard, kWaits + count, 1},
        {derive, kWaits + count, 1},
        {discard, kWaits + write, 1},
        {derive, kWaits + write, 0}, // has no answer
        {derive, write + "LoadTexelUav r2.zw = r0, u1 \n" + follow, 1},
        {derive, "LoadTexelUav r2.zw = r0, u1 \n" + follow, 0},      // nobody writes
        {derive, write + "LoadTexel r2.zw = r0, t0 \n" + follow, 0}, // nor there, ever
    };
    for (const auto& test : cases) {
        const auto start = [&](PixelClient& client) {
            DeclareRegisters(client, 3);
            client.program->DeclareConstantRegister(0);
            client.program->DeclareUAVTyped(1, SHADER_RESOURCE_TYPE::Texture2D, SURFACE_FORMAT::Undeclared,
                                            {}, SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
            client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                            SHADER_RESOURCE_RETURN_TYPE::Float);
            client.Write("LaneIndex r0.x = \n AddInt r0.x = r0.x, 1 \n" + test.before +
                         "Move r1 = 0 \n Loop \n CompareInt.GreaterEqual r2.x = r1.x, c0.x \n"
                         "BreakConditional.NonZero r2.x \n" +
                         test.step + "EndLoop \n UIntToFloat o0 = r1.x");
            client.units.surfaces[PixelClient::kFirstUAV] = Surface::Zeros(64);
        };
        TestTools::ForEachKernel(start, [&](PixelClient& client, const std::vector<PixelWrite>&) {
            constexpr unsigned kLoopExit = 40;
            const unsigned kernel = client.width / 16;
            const auto instructions =
                TestTools::DecodeAll(client.Kernel(kernel), static_cast<TestTools::Family>(client.family));
            EXPECT_EQ(std::ranges::count(instructions, kLoopExit, &TestTools::Instruction::opcode),
                      test.loops + test.ended)
                << test.before << test.step;
        });
    }
}

// Those beyond the primitive's edge stay as long as the program says, although it could have discarded them,
// and where they read what nobody writes.
TEST(OpenGLPixelMemory, NeighboursStayInLoops)
{
    constexpr uint32_t kLeftPixels = 0x55555555;
    for (const bool discards : {false, true}) {
        const auto write = [&](PixelClient& client) {
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegisters(3);
            if (!discards)
                client.program->DeclareUAVRaw(0, false);
            client.Write(R"(
                LaneIndex r0.x =
                And r0.xy = r0.x, (1, 64, 0, 0)
                AddInt r0.z = r0.y, 1
                Move r1 = 0
                MultiplyAddInt r0.x = r0.x, 7, )" +
                         std::string(discards ? "1500\nDiscard.NonZero r0.y" : "3") + R"(
                Loop
                    CompareInt.GreaterEqual r2.x = r1.x, r0.x
                    BreakConditional.NonZero r2.x)" +
                         (discards ? "" : "\nLoadRaw r0.z = 4, u0.x") + R"(
                    AddInt r1.x = r1.x, r0.z
                EndLoop
                IntToFloat r1 = r1
                DerivativeX o0 = r1.x)");
            client.covered = kLeftPixels;
            client.units.surfaces[PixelClient::kFirstUAV] = Surface::Buffer({0, 1});
        };
        TestTools::ForEachKernel(write, [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            SCOPED_TRACE(discards ? "discards" : "reads");
            EXPECT_EQ(pixels.size(), client.width / 2);
            for (const PixelWrite& pixel : pixels)
                EXPECT_EQ(ColorOf(pixel)[0], 7);
        });
    }
}

// So they do where memory has answers for others only, even if they wait for one in each round.
TEST(OpenGLPixelMemory, NeighboursCountToTheEnd)
{
    const TestTools::KeptCalls kept(TestTools::KeptCalls::kAll);
    constexpr uint32_t kLeftPixels = 0x55555555;
    const std::string ask = "AtomicReturnAdd r2.z, u0 = 0, 1\n", count = "AddInt r1.x = r1.x, 1\n",
                      compare = "CompareInt.GreaterEqual r2.x = r1.x, r0.x\n",
                      test = compare + "BreakConditional.NonZero r2.x\n", end = "EndLoop\n",
                      wait = "Loop\n" + ask + "BreakConditional.NonZero r2.z\n" + end;
    const struct
    {
        std::string loop;
        std::string called = "";
        bool servesFewPixels = false;
    } cases[] = {
        {"Loop\n" + test + "Call #1\n" + count + end, ask, true},
        {"Loop\n" + test + "Call #1\n" + count + end, wait, true},
        {"Loop\nLoop\n" + test + "Call #1\n" + count + end + test + end, wait, true},
        {"Call #1\n",
         "And r2.y = r0.x, 8\nDiscard.NonZero r2.y\nAddInt r0.x = r0.x, 840\nLoop\n" + test + count + end,
         true},
        {"Loop\n" + test + wait + count + end},
        {"Loop\n" + wait + "Loop\n" + test + count + end + test + end},
        {"Loop\n" + test + ask + count + end},
        {"Loop\n" + ask + count + test + end},
        {"Loop\n" + test + count + ask + "ContinueConditional.NonZero r0.y\n" + ask + end},
        {"RepeatLoop\n" + ask + count + compare + "EndRepeatLoop.NonZero r2.x\n"},
    };
    for (const auto& [loop, called, servesFewPixels] : cases) {
        const auto write = [&](PixelClient& client) {
            DeclareRegisters(client, 3);
            client.Write(
                "LaneIndex r0.x =\nAnd r0.xy = r0.x, (1, 2, 0, 0)\nMultiplyAddInt r0.x = r0.x, 7, 3\n"
                "Move r1 = 0\n" +
                loop +
                "AtomicReturnAnd r2.w, u0 = 4, 0\nReturnConditional.NonZero r2.w\n"
                "IntToFloat r1 = r1\nDerivativeX o0 = r1.x\nReturn\nLabel #1\n" +
                called + "Return");
            client.covered = kLeftPixels;
            client.servesFewPixels = servesFewPixels;
            client.units.surfaces[PixelClient::kFirstUAV] = Surface::Zeros(8);
        };
        TestTools::ForEachKernel(write, [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            SCOPED_TRACE(loop);
            EXPECT_EQ(pixels.size(), client.width / 2);
            for (const PixelWrite& pixel : pixels)
                EXPECT_EQ(ColorOf(pixel)[0], 7);
        });
    }
}

// One lane adds for all, and the others learn what was there when it was their turn.
TEST(OpenGLPixelMemory, CountsLivePixels)
{
    for (const bool discards : {false, true}) {
        const auto write = [&](PixelClient& client) {
            DeclareRegisters(client, 1);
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

// What earlier primitives left at the same place is there, and what they will read still is.
TEST(OpenGLPixelMemory, IsReachedInOrder)
{
    struct Case
    {
        const char* text;
        bool isTyped = false;
        const char* begin = "OrderedAccessBegin";
    };
    constexpr Case kCases[] = {
        {"LoadRaw r1 = r0.x, u0 \n Move o0 = r1"},
        {"LoadRaw r1 = 0, u0 \n LoadRaw r2 = 16, u0 \n AddFloat o0 = r1, r2"},
        {"LoadRaw r1.x = 4, u0 \n LoadRaw r1.y = r0.y, u0 \n AddFloat o0 = r1.x, r1.y"},
        {"StoreRaw u0.xy = r0.x, 2.0 \n Move o0 = 1.0"},
        {"AtomicAdd u0 = r0.x, 1 \n Move o0 = 1.0"},
        {"AtomicReturnAdd r1, u0 = 0, 1 \n Move o0 = r1"},
        {"LoadUavTyped r1 = r0, u0 \n Move o0 = r1", true},
        {"LoadTexelUav r1 = r0, u0 \n Move o0 = r1", true},
        {"StoreUavTyped u0 = r0, 1.0 \n Move o0 = 1.0", true},
        {"AtomicAdd u0 = r0, 1 \n Move o0 = 1.0", true},
        {"LoadRaw r1 = r0.x, u0 \n Move o0 = r1", false, "Synchronise.allUavs.ordered"},
    };
    for (const Case& test : kCases) {
        const auto write = [&](PixelClient& client) {
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            for (uint32_t i = 0; i < 3; ++i)
                client.program->DeclareTemporaryRegister(i);
            if (test.isTyped)
                client.program->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Texture2D,
                                                SURFACE_FORMAT::Undeclared, {},
                                                SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
            else
                client.program->DeclareUAVRaw(0, false);
            client.Write("LaneIndex r0.x = \n And r0 = r0.x, (4, 4, 0, 0) \n " + std::string(test.begin) +
                         "\n" + test.text);
            client.units.surfaces[PixelClient::kFirstUAV] =
                test.isTyped ? Surface::Typed({8, 8}, 1) : Surface::Zeros(64);
        };
        TestTools::ForEachKernel(write, [&](PixelClient& client, const std::vector<PixelWrite>&) {
            SCOPED_TRACE(test.text);
            bool isOrdered = false, isReached = false;
            for (const TestTools::Message& message : client.units.messages) {
                isOrdered |= message.awaitsEarlierThreads;
                if (message.Field(0, 7) != PixelClient::kFirstUAV)
                    continue;
                isReached = true;
                EXPECT_TRUE(isOrdered);
            }
            EXPECT_TRUE(isReached);
            client.units.messages.clear();
        });
    }
}

// Several places are read with one message, and each pixel has all of them, however many share a thread.
TEST(OpenGLPixelMemory, IsReadAtKnownPlaces)
{
    struct Case
    {
        const char* text;
        Vec4 expected; // by the first pixel
        float step = 0;
    };
    const Case cases[] = {
        {"LoadRaw r0 = 0, u1 \n LoadRaw r1 = 16, u1 \n AddFloat o0 = r0, r1", {6, 8, 10, 12}},
        {"LoadRaw r0.x = 44, u1 \n LoadRaw r0.yz = 4, u1 \n LoadRaw r0.w = 24, u1 \n Move o0 = r0",
         {12, 3, 4, 10}},
        // An index that all channels share, but that the program computes.
        {"And r3 = r2, 0 \n LoadRaw r0.x = r2.y, u0[r3.x+1] \n Move o0 = r0.x", {1, 1, 1, 1}, 1},
        {"If.NonZero r2.x \n Move r3 = 1 \n Else \n Move r3 = 1 \n EndIf \n LoadRaw o0 = r2.y, u0[r3.x]",
         {1, 2, 3, 4},
         1},
        // The first pixel isn't there.
        {"Move r0 = 1.0 \n If.NonZero r2.x \n ShiftRightLogical r3 = r2, 8 \n MinimumUInt r3 = r3, r2.x \n"
         "LoadRaw r0.x = r2.y, u0[r3.x+1] \n EndIf \n Move o0 = r0.x",
         {1, 1, 1, 1},
         1},
        {"And r3 = r2, 0 \n StoreRaw u0[r3.x+1].x = r2.y, 7.0 \n LoadRaw r0.x = r2.y, u1 \n Move o0 = r0.x",
         {7, 7, 7, 7}},
    };
    std::vector<uint32_t> dwords(40);
    for (uint32_t i = 0; i < dwords.size(); ++i)
        dwords[i] = std::bit_cast<uint32_t>(static_cast<float>(i + 1));
    for (const Case& test : cases) {
        const auto write = [&](PixelClient& client) {
            DeclareRegisters(client, 4);
            client.program->DeclareUAVRaw(1, false);
            client.Write("LaneIndex r2 = \n ShiftLeft r2.y = r2.x, 2 \n" + std::string(test.text));
            client.units.surfaces[PixelClient::kFirstUAV] = Surface::Zeros(sizeof(uint32_t) * dwords.size());
            client.units.surfaces[PixelClient::kFirstUAV + 1] = Surface::Buffer(dwords);
        };
        TestTools::ForEachKernel(write, [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            SCOPED_TRACE(test.text);
            EXPECT_EQ(pixels.size(), client.width);
            for (const PixelWrite& pixel : pixels) {
                Vec4 expected = test.expected;
                for (float& component : expected)
                    component += test.step * static_cast<float>(pixel.pixel);
                EXPECT_EQ(ColorOf(pixel.color), expected) << "pixel " << pixel.pixel;
            }
            client.units.surfaces[PixelClient::kFirstUAV + 1] = Surface::Buffer(dwords);
        });
    }
}

// Other threads write what the loop waits for.
TEST(OpenGLPixelMemory, IsReadInEachRoundWhereOthersWrite)
{
    static constexpr uint32_t kRounds = 20;
    const auto write = [](PixelClient& client) {
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        client.program->DeclareTemporaryRegister(0);
        client.program->DeclareUAVRaw(0, true);
        client.Write("LaneIndex r0.x = \n AddInt r0.x = r0.x, " + std::to_string(kRounds) + R"(
            Loop
                LoadRaw r0.y = 16, u0.x
                BreakConditional.NonZero r0.y
                AddInt r0.x = r0.x, -1
                BreakConditional.Zero r0.x
            EndLoop
            Move o0 = r0.y)");
        client.units.surfaces[PixelClient::kFirstUAV] = Surface::Zeros(64);
    };
    TestTools::ForEachKernel(write, [](PixelClient& client, const std::vector<PixelWrite>&) {
        EXPECT_GE(client.units.messages.size(), kRounds);
        client.units.messages.clear();
    });
}

// Some chips want a message for each pixel.
TEST(OpenGLPixelMemory, GetsTheTexelOfEachPixel)
{
    constexpr uint32_t kPixels = 32;
    for (const bool sendsEach : {false, true}) {
        const auto write = [&](PixelClient& client) {
            if (sendsEach)
                static_cast<CShaderCompiler*>(client.compiler)
                    ->flags.workarounds.Set(Workaround::TypedWritesPerLane);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            client.program->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Texture1D, SURFACE_FORMAT::Undeclared,
                                            {}, SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
            client.Write("LaneIndex r0.x = \n StoreUavTyped u0 = r0.x, r0.x \n Move o0 = 1.0");
            client.covered = 0xDDBBFFED;
            client.units.surfaces[PixelClient::kFirstUAV] = Surface::Typed({kPixels}, 1);
        };
        TestTools::ForEachKernel(write, [&](PixelClient& client, const std::vector<PixelWrite>&) {
            SCOPED_TRACE(sendsEach ? "each its own message" : "one message");
            Surface& texels = client.units.surfaces[PixelClient::kFirstUAV];
            for (uint32_t pixel = 0; pixel < client.width; ++pixel)
                EXPECT_EQ(texels.Dword(pixel), (client.covered >> pixel & 1) != 0 ? pixel : 0u);
            texels = Surface::Typed({kPixels}, 1);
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
