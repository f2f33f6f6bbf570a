// Kernels that search for blocks of one picture in another. The model's unit makes its answers up, so the
// test knows what each request returned.
#include "frontend/kernel_client.h"

#include <cstring>

namespace OXA {
namespace {

using namespace TestTools;

constexpr uint32_t kRowDwords = 8, kRows = 32, kPitch = 64;
constexpr unsigned kFirstTexture = 32;

using Dwords = std::vector<uint32_t>;

// Both steps are odd, so no value comes twice among the 64 pixels of a row or a column, and a read
// that is off by one shows. Pixel(16, 19) is 2512, which 8 bits cut to 208.
uint8_t Pixel(uint32_t x, uint32_t y) { return static_cast<uint8_t>(x * 37 + y * 101 + 1); }

// Does its work while it is constructed: it wraps a search in a kernel, compiles and runs that,
// and keeps the requests that went out. Tests then compare Row, what reached memory, with
// AnswerRow, what the model returned.
struct Searcher : KernelClient
{
    Searcher(RenderCoreFamily family, const std::string& search, uint32_t lanes = 16) : KernelClient(family)
    {
        kernel->SetRequiredSimdWidth(lanes);
        DeclareItems(lanes);
        kernel->DeclareRawSharedMemory(0, 1024, 4);
        kernel->DeclareTemporaryRegisters(9);
        kernel->DeclareSampler(0, {});
        for (uint32_t texture = 0; texture < 4; ++texture)
            kernel->DeclareResource(texture, SHADER_RESOURCE_TYPE::Texture2D,
                                    SHADER_RESOURCE_RETURN_TYPE::Float);
        // In some threads the first lane goes another way. What it has counts all the same.
        std::string asked = search;
        // The branch begins in front of the last line of the search, so operands set on earlier
        // lines are there in all lanes. Without a line break rfind gives npos, and adding 1 wraps
        // to 0, the start. Lane 0 is even and stays outside.
        if (lanes == 16)
            asked = asked.insert(search.rfind('\n') + 1, "And r8.y = v0.x, 1\nIf.NonZero r8.y\n") + "\nEndIf";
        // r3 holds places: a pair of numbers in every lane.
        Write("MultiplyAddUInt r3.xyzw = v0.x, (3, 5, 7, 11), (100, 200, 300, 400)\nMove r8.x = 64\n" +
              asked + "\nSynchronise.group.shared\nShiftLeft r2.x = v0.x, 4");
        // Each lane copies 16 bytes, so the 1024 bytes take eight passes with 8 lanes, four with
        // 16 and two with 32. The barrier written above has to come first, or the copy could miss
        // what the search stored.
        for (uint32_t copied = 0; copied < 4 * kRowDwords * kRows; copied += 16 * lanes)
            Write("LoadRaw r0.xyzw = r2.x, g0\nStoreRaw u0.xyzw = r2.x, r0.xyzw\nAddInt r2.x = r2.x, " +
                  std::to_string(16 * lanes));
        EXPECT_EQ(Compile(), ErrorCode::Success) << search;
        groupSize = {lanes, 1, 1};
        for (const uint32_t texture : {2, 3}) {
            Surface& picture = units.surfaces[kFirstTexture + texture] = Surface::Zeros(kPitch * kPitch);
            picture.pitch = kPitch;
            for (uint32_t i = 0; i < picture.bytes.size(); ++i)
                picture.bytes[i] = Pixel(i % kPitch, i / kPitch);
        }
        Buffer(0) = Surface::Zeros(4 * kRowDwords * kRows);
        // A failed expectation does not leave the constructor. Without code nothing runs, requests
        // stays empty, and tests that assert a number of requests stop before they look into one.
        if (!code.empty())
            Run({1, 1, 1});
        for (const Message& message : units.messages)
            if (message.target == 8 || message.target == 13)
                requests.push_back(message);
    }

    std::vector<Message> requests;

    // What the search left, from its address on.
    Dwords Row(uint32_t row)
    {
        const Dwords all = Buffer(0).Dwords();
        // The kernel searched with r8.x = 64 as the address, two rows of 32 bytes, so Row(0)
        // begins at dword 16. The last row that can be asked for is 29.
        const auto first = all.begin() + (row + 2) * kRowDwords;
        return {first, first + kRowDwords};
    }
};

// Works the answer out again from the request, which needs the model to answer the same request
// the same way each time.
Dwords AnswerRow(const Message& request, uint32_t reg)
{
    Dwords row(kRowDwords);
    std::memcpy(row.data(), MadeUpAnswer(request).at(reg).bytes.data(), 4 * kRowDwords);
    return row;
}

// The mask comes last: word 5 is the upper half of row[2].
uint32_t Word(const Dwords& row, uint32_t word) { return row[word / 2] >> 16 * (word % 2) & 0xFFFF; }

TEST(OpenCLSearches, LeaveOneAnswer)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const auto& [lanes, refines] : {std::pair(8, 1), {16, 0}, {16, 1}, {32, 1}}) {
            SCOPED_TRACE(testing::Message()
                         << static_cast<int>(family) << ", " << lanes << " lanes, refines " << refines);
            Searcher search(family, "Move r0.xyzw = (0, " + std::to_string(refines) + R"(, 0, 0)
                RequestToShared r8.x = r0.xyzw, (1, 2, 0, 0), (3, 4, 0, 0), t0, t1, s0)",
                            lanes);
            const bool isOld = family == RenderCoreFamily::FamA;
            // Refining takes a second request, except with FamA, where one is expected either way.
            ASSERT_EQ(search.requests.size(), isOld ? 1u : 1 + refines);
            for (uint32_t row = 0; row < 6; ++row) {
                Dwords expected = AnswerRow(search.requests.back(), row);
                // The shift is by a bool: row 5 of FamA is expected doubled, everything else is
                // shifted by 0.
                for (uint32_t& dword : expected)
                    dword <<= isOld && row == 5;
                EXPECT_EQ(search.Row(row), expected) << row;
            }
            // An answer takes six rows. The seventh must still be zero, or the search wrote past
            // its end.
            EXPECT_EQ(search.Row(6), Dwords(kRowDwords));
        }
}

// For each of sixteen blocks the vector whose cost is the least. Blocks may be as large as four or all of
// them.
Dwords BestAnswer(const std::vector<Message>& requests, uint32_t count, uint32_t mode)
{
    // The result has six rows: row 0 of the first request, whichever wins later, then four of
    // vectors and one of costs. Resizing keeps the first 8 dwords and adds 32 zeros, two for each
    // block.
    Dwords best = AnswerRow(requests[0], 0);
    Dwords costs(kRowDwords);
    best.resize(5 * kRowDwords);
    for (uint32_t block = 0; block < 16; ++block) {
        uint32_t least = ~0u;
        for (uint32_t i = 0; i < count; ++i) {
            // Mode 0 takes word 0 as the cost of all blocks, mode 1 the word of the first block in
            // each group of four, so blocks 4 to 7 read word 4, and mode 2 the block's own word.
            const uint32_t measured = mode == 0 ? 0 : mode == 1 ? block / 4 * 4 : block;
            const uint32_t cost = Word(AnswerRow(requests[i], 5), measured);
            // On a tie the earlier request stays. The first one is always taken, as 16 bits cannot
            // reach the start value.
            if (cost >= least)
                continue;
            least = cost;
            // Block 6 has its vector in register 2 from dword 4 on. It goes to dword 8 + 12 = 20
            // of best, which is the same place in row 2.
            const Dwords vectors = AnswerRow(requests[i], 1 + block / 4);
            std::copy_n(vectors.begin() + block % 4 * 2, 2, best.begin() + kRowDwords + 2 * block);
        }
        costs[block / 2] |= least << 16 * (block % 2);
    }
    best.insert(best.end(), costs.begin(), costs.end());
    return best;
}

TEST(OpenCLSearches, KeepTheBestVectors)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const auto& [lanes, most] : {std::pair(8, 4), {8, 8}, {16, 4}, {16, 8}})
            for (const uint32_t places : {1, 3, 8})
                for (const uint32_t mode : {0, 1, 2}) {
                    const uint32_t count = std::min<uint32_t>(most, places);
                    SCOPED_TRACE(testing::Message()
                                 << static_cast<int>(family) << ", " << lanes << " lanes, " << most
                                 << " places, " << places << " wanted, mode " << mode);
                    Searcher search(
                        family,
                        "Move r0.xyzw = (" + std::to_string(mode) + ", 0, 0, 0)\nMove r1.xyzw = (" +
                            std::to_string(places) + ", 0, 0, 0)\nBestOf" + (most == 4 ? "Four" : "Eight") +
                            "RequestsToShared r8.x = r0.xyzw, r1.xyzw, (16, 32, 0, 0), r3.xyzw, t0, "
                            "t1, s0",
                        lanes);
                    ASSERT_EQ(search.requests.size(), count);
                    for (uint32_t i = 0; i < count; ++i) {
                        const uint32_t start = search.requests[0].Dword(0, 0);
                        // Lane i has 3 * i + 100 and 5 * i + 200 in r3.xy, so request i must lie i
                        // times (3, 5) from the first, x in the lower half and y in the upper. The
                        // difference removes what both have in common, such as 100 and 200.
                        EXPECT_EQ(search.requests[i].Dword(0, 0) - start, i * (3 | 5 << 16));
                    }
                    const Dwords best = BestAnswer(search.requests, count, mode);
                    for (uint32_t row = 0; row < 6; ++row)
                        EXPECT_EQ(search.Row(row), Dwords(best.begin() + row * kRowDwords,
                                                          best.begin() + (row + 1) * kRowDwords))
                            << row;
                }
    // What another request refines.
    Searcher refined(RenderCoreFamily::FamD, R"(
        BestOfFourRequestsToShared r8.x = (2, 1, 0, 0), (2, 0, 0, 0), (16, 32, 0, 0), r3.xyzw, t0, t1, s0)");
    // Two places give two searches, and the 1 in the first operand adds the request that refines
    // their result.
    ASSERT_EQ(refined.requests.size(), 3u);
    const Dwords best = BestAnswer(refined.requests, 2, 2);
    // The winning vectors are handed on in registers 4 to 7. Row 0 of best is skipped and the
    // costs are left out.
    for (uint32_t i = 0; i < 4 * kRowDwords; ++i)
        EXPECT_EQ(refined.requests[2].Dword(4 + i / kRowDwords, i % kRowDwords), best[kRowDwords + i]) << i;
    for (uint32_t row = 0; row < 6; ++row)
        EXPECT_EQ(refined.Row(row), AnswerRow(refined.requests[2], row)) << row;
}

// Registers of a request behind its header: places, what stands above the block, what stands to its left.
Dwords ExpectedPlaces(uint32_t operation, uint32_t request)
{
    // Repeats the multiply-add that fills r3 in the kernel, so both have to change together.
    // place(2, 1) is 2 * 5 + 200 = 210.
    const auto place = [](uint32_t lane, uint32_t component) {
        constexpr uint32_t kSteps[] = {3, 5, 7, 11};
        return lane * kSteps[component] + 100 * (component + 1);
    };
    Dwords places(kRowDwords);
    for (uint32_t i = 0; i < kRowDwords; ++i)
        switch (operation) {
        case 0:
            places[i] = i == 0 ? place(request, 0) : 0;
            break;
        case 1:
            places[i] = i < 2 ? place(2 * request + i, 0) : 0;
            break;
        case 2:
            places[i] = i % 2 == 0 ? place(request, i / 2) : 0;
            break;
        default:
            // Eight lanes give eight places. Requests 0 and 1 take r3.x from lanes 0 to 7 and 8 to
            // 15, requests 2 and 3 take r3.y, so this operation is tested with 16 lanes only.
            places[i] = place(8 * (request % 2) + i, request / 2);
            break;
        }
    return places;
}

TEST(OpenCLSearches, LookAtPlacesAndNeighbours)
{
    constexpr const char* kOperations[] = {
        "EightRequestsTwoCoordinatesToShared r8.x = r0.xyzw, r1.xyzw, (16, 20, 0, 0), r3.xyzw, t0, t1, t2, "
        "s0",
        "FourRequestsTwoCoordinatesToShared r8.x = r0.xyzw, r1.xyzw, (16, 20, 0, 0), (5, 6, 0, 0), r3.xyzw, "
        "r3.yyyy, t0, s0",
        "EightRequestsEightCoordinatesToShared r8.x = r0.xyzw, r1.xyzw, (16, 20, 0, 0), r3.xyzw, t0, t1, t2, "
        "s0",
        "FourRequestsEightCoordinatesToShared r8.x = r0.xyzw, r1.xyzw, (16, 20, 0, 0), (5, 6, 0, 0), "
        "r3.xyzw, r3.yyyy, t0, s0",
    };
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const auto& [lanes, operation] :
             {std::pair(8, 0u), {8, 1}, {8, 2}, {16, 0}, {16, 1}, {16, 2}, {16, 3}})
            for (const uint32_t wanted : {0, 2, 8})
                for (const bool hasNeighbours : {false, true}) {
                    SCOPED_TRACE(testing::Message() << static_cast<int>(family) << ", " << lanes << " lanes, "
                                                    << wanted << " wanted, neighbours " << hasNeighbours
                                                    << ": " << kOperations[operation]);
                    Searcher search(family,
                                    "Move r0.xyzw = (1, " + std::to_string(hasNeighbours) +
                                        ", 0, 0)\nMove r1.xyzw = (" + std::to_string(wanted) +
                                        ", 0, 0, 0)\n" + kOperations[operation],
                                    lanes);
                    const uint32_t most = operation % 2 == 0 ? 8 : 4;
                    // Neighbours raise the number to three even if none is wanted, and the limit
                    // of the operation comes last: 8 wanted are 4 requests where the name says
                    // Four.
                    const uint32_t count = std::min(most, std::max(wanted, hasNeighbours ? 3u : 0u));
                    ASSERT_EQ(search.requests.size(), count);
                    const uint32_t behind = family == RenderCoreFamily::FamB ? 3 : 4;
                    for (uint32_t i = 0; i < count; ++i) {
                        const Message& request = search.requests[i];
                        const bool looks = i < 3 && hasNeighbours;
                        std::array<uint8_t, 64> expected{};
                        const uint32_t mode = looks ? 256 : 512;
                        // Has to come before the corner at expected[7] is set, since these four
                        // bytes include it and the top byte of the mode is zero.
                        std::memcpy(&expected[4], &mode, 4);
                        // Columns 16 to 39 of row 19, right above the block at (16, 20), fill the
                        // first register to its end. The column to the left begins the second one,
                        // whose last 16 bytes stay zero.
                        for (uint32_t pixel = 0; looks && pixel < 24; ++pixel)
                            expected[8 + pixel] = Pixel(16 + pixel, 19);
                        if (looks)
                            expected[7] = Pixel(15, 19);
                        for (uint32_t pixel = 0; looks && pixel < 16; ++pixel)
                            expected[32 + pixel] = Pixel(15, 20 + pixel);
                        const Dwords places = ExpectedPlaces(operation, i);
                        for (uint32_t dword = 0; dword < kRowDwords; ++dword)
                            EXPECT_EQ(request.Dword(behind, dword), places[dword]) << i << " " << dword;
                        for (uint32_t byte = 0; byte < 64; ++byte)
                            EXPECT_EQ(request.payload[behind + 1 + byte / 32][byte % 32], expected[byte])
                                << i << " " << byte;
                        EXPECT_EQ(search.Row(i), AnswerRow(request, 5)) << i;
                        // The first three requests also leave register 0 of their answers. These
                        // rows start behind the most the operation can send, not behind the number
                        // it sent.
                        if (i < 3) {
                            EXPECT_EQ(search.Row(most + i), AnswerRow(request, 0)) << i;
                        }
                    }
                }
}

// The picture may be what the kernel writes, by another binding: a search sees what was written before it,
// and nothing else, however long the place of a write takes.
TEST(OpenCLSearches, KeepTheirPlaceAmongWrites)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
        SCOPED_TRACE(static_cast<int>(family));
        // The first write has to wait for its address to be loaded, so a search that did not keep
        // its place could overtake it. With 8 lanes the constructor adds no branch, which would go
        // around the last write here instead of the search.
        Searcher search(family, R"(Move r0.xyzw = 0
            LoadRaw r7.x = 0, u0
            StoreRaw u0.x = r7.x, 5
            RequestToShared r8.x = r0.xyzw, (1, 2, 0, 0), (3, 4, 0, 0), t0, t1, s0
            StoreRaw u0.x = 0, 6)",
                        8);
        std::string order;
        // The load from u0 has a response and so does not count as a write.
        for (const Message& message : search.units.messages)
            if (message.target == 8 || message.target == 13)
                order += "search ";
            else if (message.ResponseLength() == 0 && message.Field(0, 7) == KernelClient::kFirstUAV)
                order += "write ";
        // Only the beginning is compared, because the copy at the end of each Searcher kernel adds
        // more writes.
        EXPECT_TRUE(order.starts_with("write search write ")) << order;
    }
}

} // namespace
} // namespace OXA
