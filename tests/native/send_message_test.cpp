/*
 * Checks that ReadSendMessage recognizes the memory effect of messages made by the descriptor
 * builder. A table names the reads and writes for each port and range of families; each descriptor
 * is built, encoded into a send, decoded and classified. Scratch messages and fences, which come
 * from the Memory port only, are checked apart from the table.
 */
#include "native/post_pass/send_message.h"

#include "native/code.h"
#include "native/message_descriptor.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using enum RenderCoreFamily;

// Takes the descriptor through a whole encoded instruction, so the target comes from the decoded
// bits as well. The decoder has to be given the instruction before ReadSendMessage looks at it.
SendMessage Parse(RenderCoreFamily family, MessageTarget target, uint32_t descriptor)
{
    TestTools::Code code(family);
    code.Send(target, 0, 2, descriptor);
    code.decoder->Decode(code.instructions[0]);
    return ReadSendMessage(*code.decoder);
}

// Whatever emitters can build is known for what it does.
TEST(SendMessage, TellsWritesFromReads)
{
    struct Case
    {
        // Both ends are included, and the comparison in the loop relies on the enumerators being
        // declared in the order of the families.
        RenderCoreFamily first, last;
        DataPortKind port;
        MessageTarget target;
        std::vector<ReadMessage> reads;
        std::vector<WriteMessage> writes;
    };
    using Port = DataPortKind;
    using Read = ReadMessage;
    using Write = WriteMessage;
    // The same message can belong to different ports: Untyped goes through Memory on FamA, but
    // through Surface from FamB on. Atomics count as writes, also where they may return a value.
    for (const Case& c : std::initializer_list<Case>{
             {FamA,
              FamD,
              Port::Memory,
              MessageTarget::Memory,
              {Read::Block, Read::PairedOffset, Read::Scattered, Read::BlockUnaligned, Read::Element},
              {Write::Block, Write::PairedOffset, Write::Scattered, Write::Element}},
             {FamA,
              FamA,
              Port::Memory,
              MessageTarget::Memory,
              {Read::Untyped},
              {Write::Untyped, Write::UntypedAtomic}},
             {FamA,
              FamA,
              Port::RenderTarget,
              MessageTarget::RenderTarget,
              {},
              {Write::Typed, Write::TypedAtomic}},
             {FamA, FamD, Port::RenderTarget, MessageTarget::RenderTarget, {}, {Write::RenderTarget}},
             {FamB,
              FamD,
              Port::Surface,
              MessageTarget::Surface,
              {Read::Untyped, Read::Typed},
              {Write::Untyped, Write::Typed, Write::UntypedAtomic, Write::TypedAtomic, Write::CounterAtomic,
               Write::Vec4CounterAtomic, Write::Vec4UntypedAtomic, Write::Vec4TypedAtomic}},
             {FamC,
              FamD,
              Port::Surface,
              MessageTarget::Surface,
              {Read::UntypedAddress64, Read::ElementAddress64, Read::BlockAddress64},
              {Write::UntypedAddress64, Write::ElementAddress64, Write::AtomicAddress64,
               Write::Vec4AtomicAddress64, Write::BlockAddress64}},
             {FamD,
              FamD,
              Port::Surface,
              MessageTarget::Surface,
              {},
              {Write::SecondAtomic, Write::Unnamed24, Write::SecondAtomicAddress64, Write::Unnamed26}},
             {FamD,
              FamD,
              Port::CompositeSurface,
              MessageTarget::CompositeSurface,
              {Read::Element, Read::Untyped, Read::UntypedAddress64, Read::ElementAddress64},
              {Write::Element, Write::Untyped, Write::UntypedAddress64, Write::ElementAddress64}},
         })
        for (const RenderCoreFamily family : TestTools::kFamilies) {
            if (family < c.first || family > c.last)
                continue;
            // The builder has to be for the same family as the decoder in Parse, since ports and
            // messages differ between them.
            const CMessageDescriptorBuilder build(GenerationOf(family));
            // Besides telling writes from reads, this demands that the message is known and that
            // its effect is either a read or a change, so an unrecognized message cannot pass as a
            // read.
            const auto writes = [&](uint32_t descriptor) {
                const SendMessage message = Parse(family, c.target, descriptor);
                EXPECT_TRUE(message.isKnown &&
                            (message.effect == MemoryEffect::Reads || ChangesMemory(message.effect)));
                return ChangesMemory(message.effect);
            };
            for (const Read read : c.reads)
                EXPECT_FALSE(writes(build.BuildReadDescriptor({}, c.port, read, 64, 1)))
                    << static_cast<int>(read);
            for (const Write write : c.writes)
                EXPECT_TRUE(writes(build.BuildWriteDescriptor({}, c.port, write, 64, 1)))
                    << static_cast<int>(write);
            // Two rows of the table use this port on FamA, so the checks below run twice for that
            // family.
            if (c.port != Port::Memory)
                continue;
            for (const uint32_t mode : {0, 1, 2, 3}) {
                EXPECT_FALSE(writes(build.BuildScratchReadDescriptor({}, true, mode, 1, 5)));
                EXPECT_TRUE(writes(build.BuildScratchWriteDescriptor({}, true, mode, 1, 5)));
            }
            // A fence is built like a write but has an effect of its own, which is why it is
            // missing from the lists of writes above.
            const uint32_t fence = build.BuildWriteDescriptor({}, c.port, Write::Fence, 0, 0);
            EXPECT_EQ(Parse(family, c.target, fence).effect, MemoryEffect::Fences);
        }
}

} // namespace
} // namespace OXA
