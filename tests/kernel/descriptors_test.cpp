// The library's descriptors mean to the hardware what they mean to the library.
#include "native/message_descriptor.h"
#include "shared/emission.h"
#include "shared/kernel/message_sheet.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum RenderCoreFamily;
using Read = ReadMessage;
using Write = WriteMessage;
using Port = DataPortKind;
using Form = PortForm;

// Payload and response differ in length, so a descriptor that swaps the two fields is noticed.
constexpr MessageShape kShape{.payload = 3, .response = 2, .header = true};
constexpr uint32_t kBinding = 77;

// Builds the message as the model of the hardware receives it, from the target, the descriptor and
// the family. The casts rely on the library and the model numbering targets and families alike.
Message Received(RenderCoreFamily family, MessageTarget target, uint32_t descriptor)
{
    Message message{};
    message.target = static_cast<unsigned>(target);
    message.descriptor = descriptor;
    message.family = static_cast<Family>(family);
    return message;
}

// Reads a descriptor back through the model's own tables and compares it with what the library was
// asked for. The lengths and the header come from kShape, so this fits only descriptors built from
// that shape.
void ExpectMeaning(const Message& message, Form form, PortAccess access, unsigned flags)
{
    EXPECT_EQ(message.Field(25, 28), kShape.payload);
    EXPECT_EQ(message.ResponseLength(), kShape.response);
    EXPECT_TRUE(message.HasHeader());
    const PortSheet* sheet = FindPortMessage(message);
    // The sheet is dereferenced below, so an unknown message has to end the function here. That
    // leaves only this helper; the caller goes on with its next case.
    ASSERT_NE(sheet, nullptr);
    EXPECT_EQ(sheet->form, form);
    EXPECT_EQ(sheet->access, access);
    EXPECT_EQ(sheet->flags, flags);
}

struct ReadCase
{
    Read message;
    Port port;
    // The families on which the message is tried through this port. The others are not tested at
    // all, nor is the message expected to fail there.
    std::vector<RenderCoreFamily> families;
    Form form;
    unsigned flags = kPlain;
};

TEST(Descriptors, AskPortsForReads)
{
    const std::vector<RenderCoreFamily> all = {FamA, FamB, FamC, FamD}, fromB = {FamB, FamC, FamD},
                                        fromC = {FamC, FamD};
    // The same message can need another port by family: Untyped goes through Memory on FamA and
    // through Surface from FamB on. Through CompositeSurface the form stays the same but kStrided
    // is added, together with kAddress64 for the messages with long addresses.
    const ReadCase cases[] = {
        {Read::Block, Port::Memory, all, Form::Block},
        {Read::BlockUnaligned, Port::Memory, all, Form::ByteBlock},
        {Read::PairedOffset, Port::Memory, all, Form::Paired},
        {Read::Scattered, Port::Memory, all, Form::Scattered},
        {Read::Element, Port::Memory, all, Form::Element},
        {Read::Untyped, Port::Memory, {FamA}, Form::Untyped},
        {Read::Typed, Port::RenderTarget, {FamA}, Form::Typed},
        {Read::Block2D, Port::RenderTarget, {FamA, FamB}, Form::Block2D},
        {Read::Block2D, Port::ReadPort, all, Form::Block2D},
        {Read::FenceReply, Port::ReadPort, {FamB, FamC}, Form::Fence},
        {Read::Block, Port::BufferReadPort, all, Form::Block},
        {Read::PairedOffset, Port::BufferReadPort, all, Form::Paired},
        {Read::Scattered, Port::BufferReadPort, all, Form::Scattered},
        {Read::BlockUnaligned, Port::BufferReadPort, all, Form::ByteBlock},
        {Read::Untyped, Port::Surface, fromB, Form::Untyped},
        {Read::Typed, Port::Surface, fromB, Form::Typed},
        {Read::Block2D, Port::Surface, fromC, Form::Block2D},
        {Read::UntypedAddress64, Port::Surface, fromC, Form::Untyped, kAddress64},
        {Read::ElementAddress64, Port::Surface, fromC, Form::Element, kAddress64},
        {Read::BlockAddress64, Port::Surface, fromC, Form::Block, kAddress64},
        {Read::Untyped, Port::CompositeSurface, {FamD}, Form::Untyped, kStrided},
        {Read::Element, Port::CompositeSurface, {FamD}, Form::Element, kStrided},
        {Read::UntypedAddress64, Port::CompositeSurface, {FamD}, Form::Untyped, kStrided | kAddress64},
        {Read::ElementAddress64, Port::CompositeSurface, {FamD}, Form::Element, kStrided | kAddress64},
    };
    for (const ReadCase& c : cases)
        for (RenderCoreFamily family : c.families) {
            SCOPED_TRACE(testing::Message()
                         << static_cast<int>(family) << ", message " << static_cast<int>(c.message)
                         << ", port " << static_cast<int>(c.port));
            Emission emission(family);
            const uint32_t descriptor = CMessageDescriptorBuilder(emission.emitter.GetGeneration())
                                            .BuildReadDescriptor(kShape, c.port, c.message, 0, kBinding);
            // The target is taken from the library's encoder and not from the table. A wrong
            // pairing of port and target thus fails here too, since the model looks up the message
            // by both target and descriptor.
            const MessageTarget target = emission.emitter.Encoder(AccessMode::Align1).TargetOf(c.port);
            ExpectMeaning(Received(family, target, descriptor), c.form, PortAccess::Read, c.flags);
        }
}

// Unlike a read, a write names the expected target itself, because that depends on the family and
// not on a port in the table.
struct WriteCase
{
    Write message;
    MessageTarget targets[2]; // FamA, and the others
    // The earliest family to try; all later ones are tried as well.
    RenderCoreFamily first;
    Form form;
    PortAccess access = PortAccess::Write;
    unsigned flags = kPlain;
};

TEST(Descriptors, AskPortsForWritesAndAtomics)
{
    using Target = MessageTarget;
    using enum PortAccess;
    // Target::None fills the place of FamA where the message starts with a later family, and is
    // never used. Fence is built as a write message, but the model lists its access as a read.
    const WriteCase cases[] = {
        {Write::Block, {Target::Memory, Target::Memory}, FamA, Form::Block},
        {Write::PairedOffset, {Target::Memory, Target::Memory}, FamA, Form::Paired},
        {Write::Scattered, {Target::Memory, Target::Memory}, FamA, Form::Scattered},
        {Write::Element, {Target::Memory, Target::Memory}, FamA, Form::Element},
        {Write::Fence, {Target::Memory, Target::Memory}, FamA, Form::Fence, PortAccess::Read},
        {Write::Block2D, {Target::RenderTarget, Target::Surface}, FamA, Form::Block2D},
        {Write::Untyped, {Target::Memory, Target::Surface}, FamA, Form::Untyped},
        {Write::Typed, {Target::RenderTarget, Target::Surface}, FamA, Form::Typed},
        {Write::UntypedAtomic, {Target::Memory, Target::Surface}, FamA, Form::Untyped, Atomic},
        {Write::TypedAtomic, {Target::RenderTarget, Target::Surface}, FamA, Form::Typed, Atomic},
        {Write::CounterAtomic, {Target::None, Target::Surface}, FamB, Form::Counter, Atomic},
        {Write::Vec4CounterAtomic, {Target::None, Target::Surface}, FamB, Form::Counter, Atomic, kVec4},
        {Write::Vec4UntypedAtomic, {Target::None, Target::Surface}, FamB, Form::Untyped, Atomic, kVec4},
        {Write::Vec4TypedAtomic, {Target::None, Target::Surface}, FamB, Form::Typed, Atomic, kVec4},
        {Write::UntypedAddress64,
         {Target::None, Target::Surface},
         FamC,
         Form::Untyped,
         PortAccess::Write,
         kAddress64},
        {Write::ElementAddress64,
         {Target::None, Target::Surface},
         FamC,
         Form::Element,
         PortAccess::Write,
         kAddress64},
        {Write::AtomicAddress64, {Target::None, Target::Surface}, FamC, Form::Untyped, Atomic, kAddress64},
        {Write::Vec4AtomicAddress64,
         {Target::None, Target::Surface},
         FamC,
         Form::Untyped,
         Atomic,
         kAddress64 | kVec4},
        {Write::BlockAddress64,
         {Target::None, Target::Surface},
         FamC,
         Form::Block,
         PortAccess::Write,
         kAddress64},
        {Write::SecondAtomic, {Target::None, Target::Surface}, FamD, Form::Untyped, FloatAtomic},
        {Write::SecondAtomicAddress64,
         {Target::None, Target::Surface},
         FamD,
         Form::Untyped,
         FloatAtomic,
         kAddress64},
    };
    for (const WriteCase& c : cases)
        for (RenderCoreFamily family : kFamilies) {
            // Relies on the families being numbered in order from FamA to FamD.
            if (family < c.first)
                continue;
            SCOPED_TRACE(testing::Message()
                         << static_cast<int>(family) << ", message " << static_cast<int>(c.message));
            // The comparison serves as the index: 0 for FamA and 1 for the others.
            const MessageTarget target = c.targets[family != FamA];
            // The port is Memory only for the Memory target. Messages for the render target on
            // FamA are therefore asked for through Port::Surface, and the model still receives
            // them at the target of the table. The temporary Emission lives until the descriptor
            // is complete, so the builder can use its generation.
            const uint32_t descriptor =
                CMessageDescriptorBuilder(Emission(family).emitter.GetGeneration())
                    .BuildWriteDescriptor(kShape, target == Target::Memory ? Port::Memory : Port::Surface,
                                          c.message, 0, kBinding);
            ExpectMeaning(Received(family, target, descriptor), c.form, c.access, c.flags);
        }
}

TEST(Descriptors, AskTheSamplerForItsOperations)
{
    struct Case
    {
        SamplerMessage message;
        SampleOperation operation;
        SampleLevel level;
    };
    using enum SampleOperation;
    using enum SampleLevel;
    // The operation and the source of the level are checked apart, as several messages share one
    // of them: SampleLod and SampleCompareLod both get a given level, but only the second
    // compares. Load and ResourceSize also count as having their level given.
    const Case cases[] = {
        {SamplerMessage::Sample, Sample, Implicit},
        {SamplerMessage::SampleBias, Sample, Biased},
        {SamplerMessage::SampleLod, Sample, Given},
        {SamplerMessage::SampleGradient, Sample, Gradients},
        {SamplerMessage::SampleCompare, Compare, Implicit},
        {SamplerMessage::SampleCompareLod, Compare, Given},
        {SamplerMessage::Load, Load, Given},
        {SamplerMessage::Gather, Gather, Implicit},
        {SamplerMessage::GatherOffsetCompare, GatherCompare, Implicit},
        {SamplerMessage::ResourceSize, Size, Given},
        {SamplerMessage::LoadMultisample, LoadSample, Given},
    };
    // Goes through all families with the same table, so an operation has to mean the same on each
    // of them even where its encoding differs.
    for (RenderCoreFamily family : kFamilies)
        for (const Case& c : cases) {
            const ::OXA::TestTools::Message message =
                Received(family, MessageTarget::Sampler,
                         CMessageDescriptorBuilder(Emission(family).emitter.GetGeneration())
                             .BuildSamplerDescriptor(kShape, SamplerLanes::Lanes16, c.message, 11, kBinding));
            const SamplerSheet& sheet = FindSamplerMessage(message);
            EXPECT_EQ(sheet.operation, c.operation);
            EXPECT_EQ(sheet.level, c.level);
            // The sampler index 11 fits the four bits from 8 to 11, and the binding 77 fits the
            // eight below. As the two values differ, fields that trade places are noticed.
            EXPECT_EQ(message.Field(8, 11), 11u);
            EXPECT_EQ(message.Field(0, 7), kBinding);
        }
}

} // namespace
} // namespace OXA::TestTools
