#include "support/chunk_buffer.h"

#include "shared/allocation_failure.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

namespace OXA {
namespace {

bool Append(CChunkBuffer& buffer, const std::string& text)
{
    void* place = buffer.Allocate(static_cast<uint32_t>(text.size()));
    return place && std::memcpy(place, text.data(), text.size());
}

std::string Content(CChunkBuffer& buffer)
{
    const void* bytes = buffer.Flatten();
    return bytes ? std::string(static_cast<const char*>(bytes), buffer.Size()) : std::string();
}

TEST(ChunkBuffer, JoinsWhatWasAppended)
{
    CChunkBuffer buffer;
    EXPECT_FALSE(buffer.Flatten());
    for (int round = 0; round < 2; ++round) {
        std::string expected;
        for (size_t bytes : {16, 4000, 100, 10000, 16, 0, 5000, 4000, 300}) {
            const std::string text(bytes, static_cast<char>('a' + expected.size() % 26));
            ASSERT_TRUE(Append(buffer, text));
            expected += text;
            if (bytes == 5000) {
                ASSERT_EQ(Content(buffer), expected);
                ASSERT_EQ(buffer.Flatten(), buffer.Flatten());
            }
        }
        ASSERT_EQ(Content(buffer), expected);
        EXPECT_FALSE(buffer.Allocate(UINT32_MAX - 1));
        buffer.Reset();
        EXPECT_EQ(buffer.Size(), 0u);
    }
}

TEST(ChunkBuffer, AppendingNeverMovesEarlierBytes)
{
    CChunkBuffer buffer;
    auto* first = static_cast<uint32_t*>(buffer.Allocate(16));
    *first = 42;
    for (int i = 0; i < 1000; ++i) {
        const auto* next = static_cast<uint32_t*>(buffer.Allocate(16));
        ASSERT_EQ(*next, 0u);
    }
    *first += 1;
    EXPECT_EQ(*static_cast<uint32_t*>(buffer.Flatten()), 43u);
}

TEST(ChunkBuffer, StaysWholeWithoutMemory)
{
    const uint64_t failures = TestTools::ForEachAllocationFailure([] {
        CChunkBuffer buffer;
        std::string expected;
        for (const std::string& text :
             {std::string(4000, 'a'), std::string(200, 'b'), std::string(5000, 'c')})
            if (Append(buffer, text))
                expected += text;
        // Refused at most once, and then nothing is lost.
        EXPECT_TRUE(buffer.Flatten() || buffer.Flatten());
        EXPECT_EQ(Content(buffer), expected);
    });
    EXPECT_EQ(failures, 4u);
}

} // namespace
} // namespace OXA
