#include "support/binding_resolution.h"

#include <gtest/gtest.h>

namespace OXA {

void PrintTo(const SResourceBinding& binding, std::ostream* out)
{
    *out << "{" << static_cast<uint32_t>(binding.kind) << ", " << binding.first << ", " << binding.second
         << ", " << binding.third << "}";
}

namespace {

using Record = SBindingRecord::Kind;
using Result = SResourceBinding::Kind;
using Use = SRegisterBinding::Use;
constexpr SResourceBinding kNothing;

class PipelineBindings : public testing::Test
{
protected:
    SResourceBinding Find(ILRegister kind, uint32_t number, uint32_t space = 0, Use use = Use::Ordinary)
    {
        return ResolveBindingTableRange(descriptor, {kind, number, space, use});
    }
    SResourceBinding FindSampler(uint32_t number)
    {
        return ResolveSampler(input, {ILRegister::Sampler, number});
    }

    SShaderInputDescriptor descriptor = {.input = MakeRef<CCompilerInput>()};
    CCompilerInput& input = *descriptor.input;
};

TEST_F(PipelineBindings, RangesGiveTableEntriesAndWhatLiesBehind)
{
    ASSERT_TRUE(Ok(input.resources.PushBack({Record::TableRange, 4, 0, 8, 10})));
    ASSERT_TRUE(Ok(input.resources.PushBack({Record::TableRange, 0, 1, 1, 30})));
    EXPECT_EQ(Find(ILRegister::Resource, 6), (SResourceBinding{Result::TableEntry, 12, 5}));
    EXPECT_EQ(Find(ILRegister::Resource, 12), kNothing);
    EXPECT_EQ(Find(ILRegister::Resource, 3), kNothing);
    EXPECT_EQ(Find(ILRegister::Resource, 0, 1), (SResourceBinding{Result::TableEntry, 30, 0}));
    EXPECT_EQ(Find(ILRegister::UAV, 6), kNothing);
    EXPECT_EQ(Find(ILRegister::Resource, 6, 0, Use::DriverConstants), kNothing);

    uint32_t last = 0;
    ASSERT_TRUE(Ok(FindRangeEnd(input, {ILRegister::Resource, 5}, last)));
    EXPECT_EQ(last, 11u);
    EXPECT_FALSE(Ok(FindRangeEnd(input, {ILRegister::Resource, 12}, last)));
}

TEST_F(PipelineBindings, TheSystemsEntriesAreNeverHandedOut)
{
    ASSERT_TRUE(Ok(input.resources.PushBack({Record::TableRange, 0, 0, 10, 245})));
    EXPECT_EQ(Find(ILRegister::Resource, 4), (SResourceBinding{Result::TableEntry, 249, 5}));
    EXPECT_EQ(Find(ILRegister::Resource, 5), kNothing);
    ASSERT_TRUE(Ok(input.resources.PushBack({Record::TableRange, 5, 0, 1, 7})));
    EXPECT_EQ(Find(ILRegister::Resource, 5), (SResourceBinding{Result::TableEntry, 7, 0}));
}

TEST_F(PipelineBindings, RootDescriptorsLieInThePayload)
{
    input.rootDescriptorDwords = 2;
    ASSERT_TRUE(Ok(input.constantBuffers.PushBack({Record::RootDescriptor, 1, 0, 2, 0})));
    ASSERT_TRUE(Ok(input.uavs.PushBack({Record::RootDescriptor, 0, 3, 5, 0})));
    EXPECT_EQ(Find(ILRegister::ConstantBuffer, 1), (SResourceBinding{Result::RootDescriptor, 0, 4}));
    EXPECT_EQ(Find(ILRegister::UAV, 0, 3), (SResourceBinding{Result::RootDescriptor, 1, 2}));
    EXPECT_EQ(input.CountRootDescriptors(), 2u);
}

TEST_F(PipelineBindings, DriverConstantsFollowTheirBlockOrTheTable)
{
    input.stage = SHADER_TYPE::Vertex;
    input.constantBlockOffsets[0] = 68;
    input.firstDriverConstantBuffer = 15;
    ASSERT_TRUE(Ok(input.constantBuffers.PushBack({Record::TableRange, 0, 0, 2, 40})));
    ASSERT_TRUE(Ok(input.constantBuffers.PushBack({Record::TableRange, 2, 0, 2, 20})));
    EXPECT_EQ(Find(ILRegister::ConstantBuffer, 0, 0, Use::DriverConstants),
              (SResourceBinding{Result::TableEntry, 35, 0}));
    input.constantsInRegisters = true;
    EXPECT_EQ(Find(ILRegister::ConstantBuffer, 0, 0, Use::DriverConstants),
              (SResourceBinding{Result::ConstantBlock, 0, 0}))
        << "no block, and so no offset";
    input.hasConstantBlock[0] = true;
    EXPECT_EQ(Find(ILRegister::ConstantBuffer, 0, 0, Use::DriverConstants),
              (SResourceBinding{Result::ConstantBlock, 2, 1}));
}

TEST_F(PipelineBindings, SamplerRangesAppendWithinTheirTable)
{
    ASSERT_TRUE(Ok(input.samplers.PushBack({0, 0, 0, 4, 2})));
    ASSERT_TRUE(Ok(input.samplers.PushBack({0, 10, 0, 2, SSamplerRange::kAppend})));
    ASSERT_TRUE(Ok(input.samplers.PushBack({9, 20, 0, 2, SSamplerRange::kAppend})));
    ASSERT_TRUE(Ok(input.staticSamplers.PushBack({30, 0, 6})));
    EXPECT_EQ(FindSampler(1), (SResourceBinding{Result::Sampler, 0, 0, 3}));
    EXPECT_EQ(FindSampler(11), (SResourceBinding{Result::Sampler, 0, 0, 7}));
    EXPECT_EQ(FindSampler(20), (SResourceBinding{Result::Sampler, 1, 1, 0}));
    EXPECT_EQ(FindSampler(30), (SResourceBinding{Result::Sampler, 0, 3, 6}));
    EXPECT_EQ(FindSampler(31), kNothing);

    uint32_t last = 0;
    ASSERT_TRUE(Ok(FindRangeEnd(input, {ILRegister::Sampler, 10}, last)));
    EXPECT_EQ(last, 11u);
    ASSERT_TRUE(Ok(FindRangeEnd(input, {ILRegister::Sampler, 30}, last)));
    EXPECT_EQ(last, 30u);
}

// Those before the first register belong to others. Applications have 2,048 samplers at a time.
TEST_F(PipelineBindings, RangesWithoutEndReachTheLastRegister)
{
    constexpr uint32_t kNoEnd = 0xFFFFFFFF;
    ASSERT_TRUE(Ok(input.resources.PushBack({Record::TableRange, 5, 0, kNoEnd, 20})));
    ASSERT_TRUE(Ok(input.resources.PushBack({Record::TableRange, 0, 0, 2, 10})));
    ASSERT_TRUE(Ok(input.samplers.PushBack({0, 5, 0, kNoEnd, 2})));
    ASSERT_TRUE(Ok(input.samplers.PushBack({1, 0, 0, 2, 0})));
    EXPECT_EQ(FindSampler(7), (SResourceBinding{Result::Sampler, 0, 0, 4}));
    EXPECT_EQ(FindSampler(1), (SResourceBinding{Result::Sampler, 0, 1, 1}));
    for (const auto& [kind, end] :
         {std::pair(ILRegister::Resource, kNoEnd), {ILRegister::Sampler, 6 + 2047}}) {
        uint32_t last = 0;
        EXPECT_TRUE(Ok(FindRangeEnd(input, {kind, 6}, last)));
        EXPECT_EQ(last, end);
        EXPECT_TRUE(Ok(FindRangeEnd(input, {kind, 1}, last)));
        EXPECT_EQ(last, 1u);
    }
}

TEST_F(PipelineBindings, ConstantBlocksFollowEachOther)
{
    EXPECT_FALSE(input.ReadsPayloadConstants());
    input.constantsInRegisters = true;
    EXPECT_FALSE(input.ReadsPayloadConstants());

    input.rootDescriptorDwords = 2;
    input.constantBlockOffsets[0] = 64;
    input.constantBlockOffsets[1] = 160;
    input.hasConstantBlock[0] = input.hasConstantBlock[1] = input.hasConstantBlock[2] = true;
    EXPECT_EQ(input.GetConstantBlock(0).size, 64u); // five pointers of two dwords
    EXPECT_EQ(input.GetConstantBlock(2).offset, 192u);
    EXPECT_TRUE(input.ReadsPayloadConstants());
}

TEST(LayoutBindings, CountFromTheStagesRanges)
{
    SShaderInputDescriptor descriptor = {.hasLayout = true};
    descriptor.layout.firstConstantBuffer = 3;
    descriptor.layout.lastConstantBuffer = 7;
    descriptor.layout.constantBufferCount = 5;
    EXPECT_EQ(ResolveBindingTableRange(descriptor, {ILRegister::ConstantBuffer, 2}),
              (SResourceBinding{Result::TableEntry, 5, 5}));
    descriptor.layout.constantBufferCount = 0;
    EXPECT_EQ(ResolveBindingTableRange(descriptor, {ILRegister::ConstantBuffer, 2}),
              (SResourceBinding{Result::TableEntry, 5, 4}));
    EXPECT_EQ(ResolveBindingTableRange(descriptor, {ILRegister::ConstantBuffer, 0xFFFFFFFF}), kNothing);
    EXPECT_EQ(ResolveBindingTableRange({}, {ILRegister::ConstantBuffer, 2}), kNothing);
}

} // namespace
} // namespace OXA
