// Kernels that write requests for the unit that compares pictures, and read its answers. The unit itself is
// not asked: sixteen lanes are the sixteen dwords of a header.
#include "device/compiler.h"
#include "frontend/pointer_client.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>

namespace OXA {
namespace {

using TestTools::KernelClient;
using TestTools::PointerClient;
using TestTools::Surface;

constexpr RenderCoreFamily kFamilies[] = {RenderCoreFamily::FamC, RenderCoreFamily::FamD};

void Declare(KernelClient& client, uint32_t items)
{
    client.DeclareItems(items);
    client.kernel->DeclareTemporaryRegisters(8);
    client.kernel->DeclareSampler(0, {});
    for (uint32_t texture = 0; texture < 3; ++texture)
        client.kernel->DeclareResource(texture, SHADER_RESOURCE_TYPE::Texture2D,
                                       SHADER_RESOURCE_RETURN_TYPE::Float);
    client.groupSize = {items, 1, 1};
}

struct Outcome
{
    std::vector<uint32_t> lanes, image;

    bool operator==(const Outcome&) const = default;
};

// Runs a program whose sixteen lanes leave a value each in r7.x. In r0 they find numbers of their own.
Outcome OutcomeOf(RenderCoreFamily family, const std::string& text)
{
    KernelClient client(family);
    Declare(client, 16);
    client.kernel->SetRequiredSimdWidth(16);
    client.kernel->DeclareIndexedTemporaryArray(0, 4);
    client.kernel->DeclareRawSharedMemory(0, 1024, 4);
    client.kernel->DeclareUAVTyped(1, SHADER_RESOURCE_TYPE::Texture2D,
                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
    client.kernel->DeclareConstantRegister(0);
    client.constants[0] = {1.0f, 2.0f, 3.0f, 4.0f};
    client.kernel->DeclareConstantBuffer(0);
    client.units.surfaces[TestTools::PlainLayout().stages[0].firstConstantBuffer] =
        Surface::Buffer({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16});
    client.Write(R"(
        MultiplyAddUInt r0.x = v0.x, 50529027, 16909060
        AddInt r0.y = r0.x, 1073741824
        AddInt r0.z = r0.y, 1073741824
        AddInt r0.w = r0.z, 1073741824
        Move r7.xyzw = 0
        )" + text +
                 R"(
        ShiftLeft r1.x = v0.x, 2
        StoreRaw u0.x = r1.x, r7.x)");
    EXPECT_EQ(client.CompileTwice(), ErrorCode::Success) << text;
    EXPECT_EQ(client.width, 16u) << text;
    client.Buffer(0) = Surface::Zeros(64);
    std::vector<uint32_t> image(16 * 64);
    std::iota(image.begin(), image.end(), 1000);
    client.Buffer(1) = Surface::Buffer(image);
    client.Buffer(1).pitch = 256;
    client.mayCopyUndefined = true;
    if (!client.code.empty() && text.find("Target") == std::string::npos)
        client.Run({1, 1, 1});
    return {client.Buffer(0).Dwords(), client.Buffer(1).Dwords()};
}

std::vector<uint32_t> LanesOf(RenderCoreFamily family, const std::string& text)
{
    return OutcomeOf(family, text).lanes;
}

// What the program's r0 holds as a dword of an answer.
uint32_t AnswerDword(uint32_t number)
{
    return number % 16 * 0x3030303 + 0x1020304 + number / 16 * 0x40000000;
}

TEST(OpenCLRequests, SetBitsOfHeaders)
{
    struct Bit
    {
        const char* operation;
        uint32_t dword, bit;
    };
    for (const RenderCoreFamily family : kFamilies)
        for (const Bit& set : {Bit{"HeaderSetDword15Bit21", 15, 21}, Bit{"HeaderSetDword9Bit29", 9, 29},
                               Bit{"HeaderSetDword15Bit18", 15, 18}, Bit{"HeaderSetDword8Bit7", 8, 7},
                               Bit{"HeaderSetDword9Bit28", 9, 28}, Bit{"HeaderSetDword8Bit2", 8, 2}}) {
            const std::vector<uint32_t> header =
                LanesOf(family, set.operation + std::string(" r7.xyzw = r0.xyzw"));
            for (uint32_t i = 0; i < 16; ++i)
                EXPECT_EQ(header[i], AnswerDword(i) | uint32_t{i == set.dword} << set.bit)
                    << set.operation << i;
        }
}

// Other dwords than these have fields of 8 and 16 bits, which take no more in any case.
TEST(OpenCLRequests, TakeShortNumbersAlone)
{
    for (const RenderCoreFamily family : kFamilies) {
        EXPECT_EQ(LanesOf(family, "HeaderSetDword11 r7.xyzw = half r0.x, r0.xyzw")[11],
                  AnswerDword(0) & 0xFFFF);
        EXPECT_EQ(
            LanesOf(family, "RequestSetByteFields r7.xyzw = r0, r0, r0, r0, r0, r0, byte r0.x, r0.xyzw")[3],
            AnswerDword(3) | (AnswerDword(0) & 0xFF));
        EXPECT_EQ(LanesOf(family, "RequestSetFlagsAndBlock r7.xyzw = 0, r0, r0, 0, half r0.x, r0.xyzw")[3],
                  AnswerDword(3) | (AnswerDword(0) & 0xFFFF));
    }
}

// The number is that of the first lane, also where it goes another way. Headers are whole there, too.
TEST(OpenCLRequests, TakeShortNumbersOfLanesThatWait)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const std::string text : {
                 "HeaderSetDword11 r7.xyzw = half r0.x, r0.xyzw",
                 "RequestSetByteFields r7.xyzw = r0, r0, r0, r0, r0, r0, byte r0.x, r0.xyzw",
                 "RequestSetFlagsAndBlock r7.xyzw = 0, r0, r0, 0, half r0.x, r0.xyzw",
                 "HeaderCreateFromWords r7.xyzw = byte r0.xyzw",
                 "HeaderCreateFromPosition r7.xyzw = r0.xyzw, r0.xyzw, byte r0.xyzw",
                 "HeaderSetPosition r7.xyzw = byte r0.xyzw, 1, r0.xyzw",
             })
            EXPECT_EQ(LanesOf(family, "And r1.x = v0.x, 8\nIf.NonZero r1.x\n" + text + "\nEndIf"),
                      LanesOf(family, text))
                << text;
}

// Also what has to be done for an operand is done for those lanes.
TEST(OpenCLRequests, ReadLanesThatWait)
{
    // Halves that are floats, small numbers with others above them, and elements
    const std::string begin = R"(
        Move x0[0] = r0.xyzw
        Move x0[1] = r0.yzwx
        Move x0[2] = r0.zwxy
        Move x0[3] = r0.wxyz
        UIntToFloat r2.x = v0.x
        AddFloat half r2.x = r2.x, 1.0
        And r2.y = v0.x, 3
        ExclusiveOr r2.y = r2.y, 3
        MultiplyAddUInt half r2.zw = r2.yyyy, (0, 0, 65537, 1048592), 0
        Move r3.xyz = (64, 48, 3, 0)
        )";
    const std::string shared = R"(
        Synchronise.group.shared
        ShiftLeft r4.x = v0.x, 4
        LoadRaw r7 = r4.x, g0
        ExclusiveOr r7.xy = r7.xy, r7.zw
        ExclusiveOr r7.x = r7.x, r7.y)";
    using enum RenderCoreFamily;
    struct Row
    {
        RenderCoreFamily first;
        const char* text;
        std::string end = {};
    };
    const Row rows[] = {
        {FamC, "HeaderSetDword11 r7.xyzw = half r2.x, r0.xyzw"},
        {FamC, "HeaderSetDword11 r7.xyzw = x0[r2.y].x, r0.xyzw"},
        {FamC, "HeaderSetDword11 r7.xyzw = cb0[half r2.z].x, r0.xyzw"},
        {FamC, "HeaderSetDword11 r7.xyzw = x0[cb0[0].y].x, x0[r2.y].xyzw"},
        {FamC, "HeaderCreateFromWords r7.xyzw = half r2.xxxx"},
        {FamC, "HeaderSetPosition r7.xyzw = half r2.xyzw, 1, r0.xyzw"},
        {FamC, "JoinNeighbourHalves r7.x = 5, c0.x"},
        {FamC, "JoinNeighbourHalves r7.x = half r2.x, half r2.x"},
        {FamC, "ResponseWord4 r7.x = x0[half r2.z].xyzw"},
        {FamA, "ReadSurfaceRow r7.x = half r2.wz, u1"},
        {FamA, "WriteSurfaceRow u1.x = half r2.wz, x0[half r2.z].x"},
        {FamA, "WriteSurfaceRow u1.x = r3.yz, half r2.x"},
        {FamA, "ReadBlock4 r7.xyzw = half r2.wz, u1, 8, 2"},
        {FamA, "WriteBlock4 u1.xyzw = half r2.wz, 8, 2, half r2.xzzz"},
        {FamA, "RequestToShared r3.x = half r2.zzzz, half r2.wzzz, half r2.zwzw, t0, t1, s0", shared},
        {FamB,
         "BestOfFourRequestsToShared r3.x = half r2.zzzz, half r2.zzzz, half r2.zwzw, half r2.x, t0, t1, s0",
         shared},
        {FamB,
         "EightRequestsTwoCoordinatesToShared r3.x = (1, 0, 0, 0), half r2.zzzz, half r2.zwzw, half r2.x, "
         "t0, t1, t2, s0",
         shared},
    };
    for (const Row& row : rows)
        for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD}) {
            if (family < row.first)
                continue;
            const auto outcomeOf = [&](const std::string& text) {
                Outcome outcome = OutcomeOf(family, begin + text + row.end);
                if (row.end.empty()) // the first lane has none
                    outcome.lanes.erase(outcome.lanes.begin());
                return outcome;
            };
            const std::string text = row.text;
            const Outcome expected = outcomeOf(text);
            EXPECT_TRUE(outcomeOf("If.NonZero v0.x\n" + text + "\nEndIf") == expected)
                << text << ", generation " << static_cast<int>(family);
            const bool waitsForAll = !row.end.empty();
            EXPECT_TRUE(waitsForAll || outcomeOf("If.Zero v0.x\nReturn\nEndIf\n" + text) == expected)
                << text << " behind a return, generation " << static_cast<int>(family);
        }
}

// The last thread of a group may lack lanes. The dwords of a header are there all the same.
TEST(OpenCLRequests, HaveWholeHeadersInThreadsThatLackLanes)
{
    constexpr uint32_t kPresent = 4;
    for (const RenderCoreFamily family : kFamilies)
        for (const std::string number : {"5", "half c0.x", "half cb0[0].x"}) {
            KernelClient client(family);
            Declare(client, 16 + kPresent);
            client.kernel->SetRequiredSimdWidth(16);
            client.kernel->DeclareConstantRegister(0);
            client.constants[0] = {std::bit_cast<float>(5u)};
            client.kernel->DeclareConstantBuffer(0);
            client.units.surfaces[TestTools::PlainLayout().stages[0].firstConstantBuffer] =
                Surface::Buffer(std::vector<uint32_t>(8, 5));
            client.Write("JoinNeighbourHalves r7.x = " + number +
                         ", 6\nShiftLeft r1.x = v0.x, 2\nStoreRaw u0.x = r1.x, r7.x");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.Buffer(0) = Surface::Zeros(4 * (16 + kPresent));
            client.mayCopyUndefined = true;
            client.Run({1, 1, 1});
            for (uint32_t lane = 16; lane < 16 + kPresent; ++lane)
                EXPECT_EQ(client.Buffer(0).Dword(lane), 5u) << number << " for lane " << lane;
        }
}

// A byte is all that goes there, also of constants.
TEST(OpenCLRequests, TakeBytesOfPositions)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const char* const first : {"r0.x", "3"})
            EXPECT_EQ(LanesOf(family, "HeaderCreateFromPosition r7.xyzw = r0.xyzw, " + std::string(first) +
                                          ", byte -1"),
                      LanesOf(family,
                              "HeaderCreateFromPosition r7.xyzw = r0.xyzw, " + std::string(first) + ", 255"))
                << first;
    // Nobody takes away what isn't read.
    const auto lengthOf = [](const std::string& size) {
        KernelClient client(RenderCoreFamily::FamC);
        Declare(client, 16);
        client.Write("LoadRaw r0 = 0, u0\nHeaderCreateFromPosition r7.xyzw = r0, r0, " + size +
                     "r0\nShiftLeft r1.x = v0.x, 2\nStoreRaw u0.x = r1.x, r7.x");
        EXPECT_EQ(client.Compile(), ErrorCode::Success);
        return client.code.size();
    };
    EXPECT_EQ(lengthOf("byte "), lengthOf(""));
}

// Positions fill two blocks of a header; what surrounds them comes from the first component of another.
TEST(OpenCLRequests, KeepTheRestOfHeaders)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const char* text : {"HeaderSetPosition r7.xyzw = r0.xyzw, 1, r0.xyzw",
                                 "HeaderSetTwoPositions r7.xyzw = r0.xyzw, r0.xyzw, 1, r0.xyzw"})
            for (const char* component : {"y", "w"}) {
                const std::vector<uint32_t> header =
                    LanesOf(family, text + std::string("\nMove r7.x = r7.") + component);
                for (uint32_t i = 0; i < 16; ++i)
                    EXPECT_EQ(header[i], AnswerDword(i)) << text << component << i;
            }
}

TEST(OpenCLRequests, TakeOneNumberForAllComponents)
{
    for (const RenderCoreFamily family : kFamilies)
        EXPECT_EQ(LanesOf(family, "HeaderCreateFromWords r7.xyzw = 5"),
                  LanesOf(family, "HeaderCreateFromWords r7.xyzw = (5, 5, 5, 5)"));
}

// A header has the same fields whether the program has the number itself or finds it in a buffer.
TEST(OpenCLRequests, TakeNumbersFromAnywhere)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const std::string text :
             {"HeaderPairSetFields r7.xyzw = $, $, $, r0.xyzw", "HeaderCreateFromPosition r7.xyzw = $, $, $",
              "HeaderSetTwoPositions r7.xyzw = $, $, 1, r0.xyzw",
              "RequestBuildWithExtraByte r7.xyzw = $, $, $, $, $, $, $, $",
              "RequestSetByteFields r7.xyzw = $, $, $, $, $, $, $, r0.xyzw",
              "RequestSetFlagsAndBlock r7.xyzw = $, $, $, $, $, r0.xyzw"}) {
            const auto lanesWith = [&](size_t place, const std::string& number) {
                std::string program = text;
                for (size_t at = program.find('$'), i = 0; at != program.npos;
                     at = program.find('$', at), ++i)
                    program.replace(at, 1, i == place ? number : "cb0[0].xxxx");
                return LanesOf(family, program);
            };
            const auto numbers = static_cast<size_t>(std::ranges::count(text, '$'));
            for (size_t place = 0; place < numbers; ++place)
                EXPECT_EQ(lanesWith(place, "(2, 2, 2, 2)"), lanesWith(place, "cb0[0].yyyy"))
                    << text << ", number " << place;
        }
}

// Groups of eight items have the other half of a header, too, whatever ways lead to its use.
TEST(OpenCLRequests, KeepHeadersInSmallGroups)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const char* const construct :
             {"If.Zero r0.x\n%EndIf\n", "Move r4.x = 3\nLoop\nBreakConditional.Zero r4.x\n"
                                        "AddInt r4.x = r4.x, -1\n%EndLoop\n"}) {
            SCOPED_TRACE(construct);
            KernelClient client(family);
            client.DeclareItems(8);
            client.kernel->DeclareTemporaryRegisters(8);
            std::string text = construct;
            text.replace(text.find('%'), 1, "HeaderSetDword8Bit2 r6.xyzw = r6.xyzw\n");
            client.Write("LoadRaw r0 = 32, u0\nHeaderSetDword8Bit7 r6.xyzw = r0.xyzw\nMove r5 = r6\n" + text +
                         R"(
                ResponseRegister1Dword0 r7.x = r6.xyzw
                And r7.x = r7.x, 132
                ResponseRegister1Dword0 r1.x = r5.xyzw
                And r1.x = r1.x, 128
                ShiftLeft r1.x = r1.x, 8
                AddInt r7.x = r7.x, r1.x
                ShiftLeft r1.x = v0.x, 2
                StoreRaw u0.x = r1.x, r7.x)");
            ASSERT_EQ(client.Compile(), ErrorCode::Success);
            client.groupSize = {8, 1, 1};
            client.Buffer(0) = Surface::Zeros(64);
            client.mayCopyUndefined = true;
            client.Run({1, 1, 1});
            for (uint32_t i = 0; i < 8; ++i)
                EXPECT_EQ(client.Buffer(0).Dword(i), 0x8084u) << i;
        }
}

// The model makes an answer up. Groups of eight items have all of it, whatever ways lead to its use.
TEST(OpenCLRequests, KeepAnswersInSmallGroups)
{
    struct Field
    {
        const char* operation;
        uint32_t dword, mask;
    };
    constexpr Field kFields[] = {{"ResponseWord4", 2, 0xFFFF},
                                 {"ResponseRegister1Dword0", 8, ~0u},
                                 {"ResponseRegister5Word0", 40, 0xFFFF},
                                 {"ResponseRegister6Dword1", 49, ~0u}};
    constexpr const char* kWays[] = {
        "%", "If.Zero r4.x\n%EndIf\n", "%Move r3 = r6\nMove r6 = 0\nIf.Zero r4.x\nMove r6 = r3\nEndIf\n",
        "Loop\nBreakConditional.NonZero r4.x\nAddInt r4.x = r4.x, 1\n%EndLoop\n",
        // It changes places with another value in each of three rounds.
        "%Move r2 = 0\nLoop\nCompareUInt.Equal r5.x = r4.x, 3\nBreakConditional.NonZero r5.x\n"
        "AddInt r4.x = r4.x, 1\nMove r3 = r2\nMove r2 = r6\nMove r6 = r3\nEndLoop\nMove r6 = r2\n"};
    for (const RenderCoreFamily family : kFamilies)
        for (const char* const request :
             {"Target8TwoSurfacesMode0 r6.xyzw = t0, t1, s0, r0.xyzw\n",
              "Target8ThreeSurfacesMode3 r6.xyzw, r5.xyzw = t0, t1, t2, s0, r0.xyzw, r0.xyzw\n",
              "Target13OneSurfaceType1 r6.xyzw = t0, s0, r0.xyzw\n"})
            for (const char* const way : kWays)
                for (const bool hasFewRegisters : {false, true}) {
                    SCOPED_TRACE(testing::Message() << static_cast<int>(family) << ", few registers "
                                                    << hasFewRegisters << ", " << request << way);
                    KernelClient client(family);
                    if (hasFewRegisters)
                        client.compiler->hardware.generalRegisters = 24;
                    Declare(client, 8);
                    std::string text = way;
                    text.replace(text.find('%'), 1, request);
                    text += "ShiftLeft r1.x = v0.x, 4\n";
                    for (const Field& field : kFields)
                        text += field.operation + std::string(" r7.x = r6.xyzw\nStoreRaw u0.x = r1.x, r7.x\n"
                                                              "AddInt r1.x = r1.x, 4\n");
                    client.Write("LoadRaw r4.x = 0, u0\nMove r0 = 5\nHeaderCreateFromWords r0 = r0\n"
                                 "Move r6 = 0\n" +
                                 text);
                    ASSERT_EQ(client.Compile(), ErrorCode::Success);
                    client.Buffer(0) = Surface::Zeros(16 * 8);
                    client.mayCopyUndefined = true;
                    client.Run({1, 1, 1});
                    const auto message = std::ranges::find_if(
                        client.units.messages, [](uint32_t target) { return target == 8 || target == 13; },
                        &TestTools::Message::target);
                    ASSERT_NE(message, client.units.messages.end());
                    const TestTools::Response answer = MadeUpAnswer(*message);
                    for (uint32_t i = 0; i < 8 * std::size(kFields); ++i) {
                        const Field& field = kFields[i % std::size(kFields)];
                        uint32_t dword;
                        std::memcpy(&dword, &answer[field.dword / 8].bytes[field.dword % 8 * 4], 4);
                        EXPECT_EQ(client.Buffer(0).Dword(i), dword & field.mask) << i;
                    }
                }
}

TEST(OpenCLRequests, JoinHalvesOfNeighbours)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const bool isSecond : {false, true}) {
            const std::vector<uint32_t> lanes =
                LanesOf(family, isSecond ? "JoinNeighbourHalvesTwice r7.xy = r0.x, r0.yz\nMove r7.x = r7.y"
                                         : "JoinNeighbourHalves r7.x = r0.x, r0.y");
            for (uint32_t i = 0; i < 16; ++i)
                EXPECT_EQ(lanes[i], AnswerDword(i + 8 + 16 * isSecond)) << i;
        }
}

TEST(OpenCLRequests, ReadFieldsOfAnswers)
{
    struct Field
    {
        const char* operation;
        uint32_t value;
    };
    const Field fields[] = {
        {"ResponseWord4", AnswerDword(2) & 0xFFFF},     {"ResponseWord6", AnswerDword(3) & 0xFFFF},
        {"ResponseByte0Bits0To1", AnswerDword(0) & 3},  {"ResponseByte0Bits4To5", AnswerDword(0) >> 4 & 3},
        {"ResponseByte25", AnswerDword(6) >> 8 & 0xFF}, {"ResponseByte26", AnswerDword(6) >> 16 & 0xFF},
        {"ResponseRegister1Dword0", AnswerDword(8)},    {"ResponseRegister6Dword1", AnswerDword(49)},
    };
    for (const RenderCoreFamily family : kFamilies) {
        for (const Field& field : fields)
            EXPECT_EQ(LanesOf(family, field.operation + std::string(" r7.x = r0.xyzw")),
                      std::vector<uint32_t>(16, field.value))
                << field.operation;
        // Also those that came to lanes which go another way.
        for (const char* const text :
             {"ResponseWord4 r7.x = r0.xyzw", "ResponseRegister6Dword1 r7.x = r0.xyzw",
              "ResponseSelectDwords r7.x = r0.x, r0.yz, 1, 1",
              "ResponseSelectWords r7.x = r0.x, r0.yz, 1, 1"})
            for (const uint32_t readers : {1, 8}) {
                std::vector<uint32_t> expected = LanesOf(family, text);
                for (uint32_t i = 0; i < 16; ++i)
                    expected[i] = (i & readers) != 0 ? expected[i] : 0;
                EXPECT_EQ(LanesOf(family, "And r1.x = v0.x, " + std::to_string(readers) +
                                              "\nIf.NonZero r1.x\n" + text + "\nEndIf"),
                          expected)
                    << text << " for lanes with " << readers;
            }
    }
}

TEST(OpenCLRequests, AllCompile)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const char* text : {
                 "HeaderPairSetFields r7.xyzw = r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw",
                 "HeaderSetDword11 r7.xyzw = r0.xyzw, r0.xyzw",
                 "HeaderCreateFromPosition r7.xyzw = r0.xyzw, r0.xyzw, r0.xyzw",
                 "HeaderSetPosition r7.xyzw = r0.xyzw, 1, r0.xyzw",
                 "HeaderSetTwoPositions r7.xyzw = r0.xyzw, r0.xyzw, 1, r0.xyzw",
                 "HeaderCreateFromWords r7.xyzw = r0.xyzw",
                 "RequestBuild r7.xyzw = r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw",
                 "RequestBuildWithExtraByte r7.xyzw = r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, "
                 "r0.xyzw, r0.xyzw",
                 "RequestSetByteFields r7.xyzw = r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, "
                 "r0.xyzw, r0.xyzw",
                 "RequestSetFlagsAndBlock r7.xyzw = r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw, r0.xyzw",
                 "RequestSetQword6 r7.xyzw = r0.xyzw, r0.xyzw",
                 "Target8TwoSurfacesMode0 r7.xyzw = t0, t1, s0, r0.xyzw",
                 "Target8ThreeSurfacesMode1 r7.xyzw, r6.xyzw = t0, t1, t2, s0, r0.xyzw",
                 "Target8ThreeSurfacesMode2 r7.xyzw = t0, t1, t2, s0, r0.xyzw, r0.xyzw",
                 "Target8TwoSurfacesMode3 r7.xyzw, r6.xyzw = t0, t1, s0, r0.xyzw, r0.xyzw",
                 "Target13OneSurfaceType1 r7.xyzw = t0, s0, r0.xyzw",
                 "FilterType1 r7.x = r0.xy, t0, s0",
                 "FilterType1Block r7.xyzw = r0.xy, t0, s0",
                 "FilterType3Variant2 r7.x = r0.xy, t0, s0",
                 "FilterType3Variant1Block r7.xyzw = r0.xy, t0, s0",
                 "ResponseRegisters1To4 r7.xy = r0.xyzw",
                 "ResponseRegister5Words r7.x = r0.xyzw",
                 "ResponseWord0Bit15 r7.x = r0.xyzw",
                 "ResponseByte4Nibble r7.x = 1, r0.xyzw",
                 "ResponseRegister5Word0 r7.x = r0.xyzw",
                 "ResponseQword2 r7.xy = r0.xyzw",
                 "ResponseRegister6Qword1 r7.xy = r0.xyzw",
             })
            LanesOf(family, text);
}

// The model makes an answer up. Some lanes ask, and the first one says where the answer of several goes.
TEST(OpenCLRequests, FiltersAnswerToSharedMemory)
{
    struct Filter
    {
        const char* text;
        uint32_t registers;
    };
    for (const RenderCoreFamily family : kFamilies)
        for (const bool isFirst : {true, false})
            for (const Filter& filter : {Filter{"FilterType1ToShared r1.x = r0.xy, t0, s0", 4},
                                         Filter{"FilterType3ToShared r1.x = r0.xy, t0, s0", 8},
                                         Filter{"FilterType2ToShared r1.x = r0.xy, t0", 1},
                                         Filter{"FilterType7ToShared r1.x = r0.xy, r0.z, t0", 4},
                                         Filter{"FilterType6ToShared r1.x = r0.xy, r0.z, r0.w, t0", 2}}) {
                KernelClient client(family);
                client.DeclareItems(16);
                client.kernel->DeclareRawSharedMemory(0, 512, 4);
                client.kernel->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                               SHADER_RESOURCE_RETURN_TYPE::Float);
                client.kernel->DeclareSampler(0, {});
                client.kernel->DeclareTemporaryRegisters(3);
                const std::string begin = "Move r0.xyzw = (1, 2, 3, 4)\nAddInt r1.x = v0.x, 32\n";
                client.Write((isFirst ? "If.Zero v0.x\n" + begin : begin + "If.NonZero v0.x\n") +
                             filter.text +
                             R"(
                EndIf
                Synchronise.group.shared
                ShiftLeft r2.x = v0.x, 4
                LoadRaw r0.xyzw = r2.x, g0
                StoreRaw u0.xyzw = r2.x, r0.xyzw)");
                ASSERT_EQ(client.Compile(), ErrorCode::Success) << filter.text;
                client.RunItems(16, 16);
                for (uint32_t i = 0; i < 64; ++i)
                    EXPECT_EQ(client.Buffer(0).Dword(i) != 0, i >= 8 && i < 8 + 8 * filter.registers)
                        << filter.text << i;
            }
}

// In kernels with pointers to any memory, that of the group has addresses. They may also give its bytes.
TEST(OpenCLRequests, FiltersAnswerToAddresses)
{
    constexpr uint32_t kItems = 16, kWindow = 0x40000000, kWindowBytes = 0x10000;
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t addressBytes : {4, 8})
            for (const char* const place : {"AddressOf r1.xy = g1", "Move r1.x = 64"}) {
                SCOPED_TRACE(place);
                PointerClient client(family, addressBytes);
                Declare(client, kItems);
                for (const uint32_t variable : {0, 1})
                    client.kernel->DeclareRawSharedMemory(variable, 64, 4);
                client.Write("AddressOf r2.xy = g0\n"
                             "AddressIsShared r3.x = r2.xy\n"
                             "Move r0.xy = (1, 2, 0, 0)\n" +
                             std::string(place) + R"(
                             FilterType2ToShared r1.x = r0.xy, t0
                             Synchronise.group.shared
                             ShiftLeft r2.x = v0.x, 2
                             LoadRaw r4.x = r2.x, g1
                             And r4.x = r4.x, r3.x
                             StoreRaw u0.x = r2.x, r4.x)");
                ASSERT_EQ(client.Compile(), ErrorCode::Success);
                client.Bind(0, {0});
                client.AddValue(kWindow, addressBytes);
                client.AddValue(kWindowBytes, 4);
                client.Buffer(0) = Surface::Zeros(4 * kItems);
                client.Run({1, 1, 1});
                for (uint32_t i = 0; i < kItems; ++i)
                    EXPECT_EQ(client.Buffer(0).Dword(i) != 0, i < 8) << i;
            }
}

// Sixteen lanes share a request, which takes its place from the first of them, though that may go another
// way.
TEST(OpenCLRequests, FiltersAnswerToLanes)
{
    struct Filter
    {
        const char* name;
        uint32_t components;
        std::optional<uint32_t> half; // of a dword, with two texels
    };
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t width : {0, 8, 16, 32})
            for (const uint32_t first : {0, 1})
                for (const Filter& filter :
                     {Filter{"FilterType1", 1, {}}, Filter{"FilterType1Block", 4, {}},
                      Filter{"FilterType3Variant2", 1, 0}, Filter{"FilterType3Variant2Block", 4, 0},
                      Filter{"FilterType3Variant1", 1, 1}, Filter{"FilterType3Variant1Block", 4, 1}}) {
                    SCOPED_TRACE(testing::Message()
                                 << filter.name << ", width " << width << ", from lane " << first);
                    KernelClient client(family);
                    client.kernel->SetRequiredSimdWidth(width);
                    client.DeclareItems(32);
                    client.kernel->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                                   SHADER_RESOURCE_RETURN_TYPE::Float);
                    client.kernel->DeclareSampler(0, {});
                    client.kernel->DeclareTemporaryRegisters(3);
                    const std::string begin =
                        "And r2.x = v0.x, 3\nIfCompareInt.GreaterEqual r2.x, " + std::to_string(first) + "\n";
                    client.Write("ExclusiveOr r0.x = v0.x, 64\nMove r0.y = 7\nMove r1.xyzw = 0\n" + begin +
                                 std::string(filter.name) + (filter.components == 1 ? " r1.x" : " r1.xyzw") +
                                 " = r0.xy, t0, s0\nEndIf\nShiftLeft r2.x = v0.x, 4\nStoreRaw u0.xyzw = "
                                 "r2.x, r1.xyzw");
                    ASSERT_EQ(client.Compile(), ErrorCode::Success);
                    ASSERT_EQ(client.width, width == 0 ? 16 : width);
                    client.RunItems(32, 16);

                    const uint32_t lanes = std::min(client.width, 16u);
                    std::map<uint32_t, TestTools::Response> answers; // by the first lane
                    for (const TestTools::Message& message : client.units.messages)
                        if (message.target == 2) {
                            EXPECT_EQ(message.Dword(1, 3), 7u);
                            answers[message.Dword(1, 2) ^ 64] = MadeUpAnswer(message);
                        }
                    ASSERT_EQ(answers.size(), 32 / lanes);
                    for (uint32_t i = 0; i < 32 * filter.components; ++i) {
                        const uint32_t lane = i % 32, texel = lane % lanes;
                        const uint8_t* const row = answers.at(lane - texel)[i / 32].bytes.data();
                        const uint32_t expected = filter.half
                                                      ? row[texel / 2 * 4 + 2 * *filter.half + texel % 2]
                                                      : row[2 * texel] | row[2 * texel + 1] << 8;
                        EXPECT_EQ(client.Buffer(0).Dword(4 * lane + i / 32), lane % 4 < first ? 0 : expected)
                            << i;
                    }
                }
}

} // namespace
} // namespace OXA
