#include "native/message_descriptor.h"

#include "native/arch_register_map.h"

#include <gtest/gtest.h>

#include <initializer_list>

namespace OXA {
namespace {

using enum Generation;

// Words taken from working kernels.
TEST(MessageDescriptor, BuildsTheWordsThatTheUnitsExpect)
{
    const CMessageDescriptorBuilder a(FamA), b(FamB), c(FamC), d(FamD);
    const MessageShape kFence = {.payload = 1, .header = true};
    const MessageShape kCommittedFence = {.payload = 1, .response = 1, .header = true};
    struct Case
    {
        const char* name;
        uint32_t built, expected;
    };
    for (const Case& word : std::initializer_list<Case>{
             {"fence", a.BuildWriteDescriptor(kFence, DataPortKind::Memory, WriteMessage::Fence, 0, 0),
              0x0209C000},
             {"committed fence",
              b.BuildWriteDescriptor(kCommittedFence, DataPortKind::Memory, WriteMessage::Fence, 0x20, 0),
              0x0219E000},
             {"committed fence, FamD",
              d.BuildWriteDescriptor(kCommittedFence, DataPortKind::Memory, WriteMessage::Fence, 0x20, 0),
              0x0219E000},
             {"barrier", c.BuildGatewayDescriptor({}, GatewayFunction::Barrier), 0x02008004},
             {"thread end", a.BuildThreadEndDescriptor(), 0x82000010},
             {"weights, 8 pixels",
              a.BuildInterpolationDescriptor({.response = 2}, false, false, InterpolationMode::Sample, true),
              0x02205000},
             {"weights, 16 pixels",
              d.BuildInterpolationDescriptor({.response = 4}, false, true, InterpolationMode::Sample, false),
              0x02411000},
             {"render target read",
              d.BuildReadDescriptor({.payload = 2, .response = 4, .header = true}, DataPortKind::RenderTarget,
                                    ReadMessage::RenderTarget, 5, 3),
              0x044B6103},
             {"stage counter", b.BuildStageDataDescriptor({.response = 1}, StageDataOperation::CounterAdd, 5),
              0x0218002E},
             {"stage counter, FamC",
              c.BuildStageDataDescriptor({.response = 1}, StageDataOperation::CounterAdd, 5), 0x02180056},
         })
        EXPECT_EQ(word.built, word.expected) << word.name;
}

TEST(MessageDescriptor, EachGenerationHasItsOwnMessageTypes)
{
    const auto type = [](uint32_t descriptor) { return descriptor >> 14 & 0x1F; };
    struct Case
    {
        DataPortKind port;
        ReadMessage message;
        uint32_t types[4];
    };
    for (const Case& c : std::initializer_list<Case>{
             {DataPortKind::Memory, ReadMessage::Scattered, {3, 3, 3, 3}},
             {DataPortKind::Surface, ReadMessage::Typed, {15, 5, 5, 5}},
             {DataPortKind::Surface, ReadMessage::UntypedAddress64, {0, 0, 17, 17}},
             {DataPortKind::RenderTarget, ReadMessage::Block, {15, 15, 31, 0}},
             {DataPortKind::ReadPort, ReadMessage::Block2D, {4, 4, 4, 5}},
         })
        for (Generation generation : {FamA, FamB, FamC, FamD})
            EXPECT_EQ(
                type(CMessageDescriptorBuilder(generation).BuildReadDescriptor({}, c.port, c.message, 0, 0)),
                c.types[static_cast<int>(generation) - 1]);
}

TEST(MessageDescriptor, CompositeSurfacesCarryAnElementCountInPlaceOfAnIndex)
{
    const uint32_t descriptor = CMessageDescriptorBuilder(FamD).BuildWriteDescriptor(
        {.payload = 3}, DataPortKind::CompositeSurface, WriteMessage::Untyped, 4u << 6 | 0x2E, 7);
    EXPECT_EQ(descriptor, 0x06000000u | 9u << 15 | 0x2E00 | 0x83);
}

TEST(MessageDescriptor, KeepsEveryValueInItsField)
{
    constexpr uint32_t kAll = 0xFFFFFFFF;
    const MessageShape kShape = {.payload = 16, .response = 32};
    for (Generation generation : {FamA, FamB, FamC, FamD}) {
        const CMessageDescriptorBuilder builder(generation);
        EXPECT_EQ(builder.BuildReadDescriptor(kShape, DataPortKind::Memory, ReadMessage::Block, 0x40, 0x100),
                  0u);
        EXPECT_EQ(builder.BuildScratchReadDescriptor(kShape, false, 4, 4, 0x1000), 1u << 18);
        EXPECT_EQ(builder.BuildStageDataDescriptor(kShape, StageDataOperation::Vec4Write, 0x800), 1u << 19);
        EXPECT_EQ(builder.BuildExtendedDescriptor(0, false, 0, 0, kAll), generation < FamC ? 0 : 0x3FFFFFu);
    }
}

TEST(ArchRegisterMap, GivesTheNullRegisterForWhatAGenerationLacks)
{
    using enum ArchitectureRegister;
    struct Case
    {
        ArchitectureRegister kind;
        uint32_t index;
        uint32_t numbers[4];
    };
    for (const Case& c : std::initializer_list<Case>{
             {Accumulator, 1, {0x21, 0x21, 0x21, 0x21}},
             {InstructionPointer, 3, {0xA0, 0xA0, 0xA0, 0xA0}},
             {Unnamed80, 1, {0, 0, 0x51, 0x51}},
             {Unnamed208, 2, {0, 0xD2, 0xD2, 0xD2}},
         })
        for (Generation generation : {FamA, FamB, FamC, FamD})
            EXPECT_EQ(CArchRegisterMap(generation).GetRegisterNumber(c.kind, c.index),
                      c.numbers[static_cast<int>(generation) - 1]);
}

} // namespace
} // namespace OXA
