#include "native/instruction_map.h"

#include "native/finishing.h"
#include "shared/emission.h"
#include "support/chunk_buffer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace OXA {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
constexpr uint32_t kUnknown = CInstructionMapRecorder::kUnknown;

TEST(InstructionMap, FollowsTheCodeWhenItIsReordered)
{
    CInstructionMapRecorder recorder(SHADER_TYPE::Pixel);
    ASSERT_TRUE(Ok(recorder.Record(3, 7)));
    ASSERT_TRUE(Ok(recorder.Record(0, 8)));
    ASSERT_TRUE(Ok(recorder.Record(2, 9)));
    const CInstructionMapRecorder::CodeRun runs[] = {{4, 1}, {kUnknown, 1}, {0, 5}, {4, 2}};
    ASSERT_TRUE(Ok(recorder.RemapToLayout(runs)));
    EXPECT_THAT(TestTools::MapOf(recorder), ElementsAre(9, kUnknown, 7, 7, 7, 9, 9, 9, kUnknown));
}

TEST(InstructionMap, EachVariantKeepsItsFirstMap)
{
    CInstructionMapRecorder recorder(SHADER_TYPE::Geometry);
    for (uint32_t source : {1, 2}) {
        ASSERT_TRUE(Ok(recorder.Record(2, source)));
        ASSERT_TRUE(Ok(recorder.FinishVariant(1)));
    }
    uint32_t* maps[CInstructionMapRecorder::kMaxMaps] = {};
    uint32_t sizes[CInstructionMapRecorder::kMaxMaps] = {};
    ASSERT_TRUE(Ok(recorder.CopyMaps(maps, sizes)));
    EXPECT_EQ(maps[0], nullptr);
    ASSERT_EQ(sizes[1], 8u);
    EXPECT_THAT(std::span(maps[1], 2), ElementsAre(1, 1));
    FreeBytes(maps[1]);
}

TEST(KernelPadding, ZerosFollowTheCodeInOnePiece)
{
    CChunkBuffer code;
    EXPECT_EQ(AppendCodePadding(code), ErrorCode::Failure);
    EXPECT_EQ(code.Size(), 0u);

    std::vector<uint8_t> expected(560, 0);
    std::fill_n(expected.begin(), 48, 0xAB);
    std::memset(code.Allocate(48), 0xAB, 48);
    ASSERT_TRUE(Ok(AppendCodePadding(code)));
    ASSERT_EQ(code.Size(), expected.size());
    EXPECT_THAT(std::span(static_cast<const uint8_t*>(code.Flatten()), code.Size()),
                ElementsAreArray(expected));
}

} // namespace
} // namespace OXA
