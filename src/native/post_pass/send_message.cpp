#include "native/post_pass/send_message.h"

#include "native/message_codes.h"

namespace OXA {

namespace {

template <class... Messages>
constexpr uint32_t Types(Messages... messages)
{
    return (0u | ... | (1u << static_cast<uint32_t>(messages)));
}

// The messages to a data port that only read. All others change memory.
struct Reads
{
    MessageTarget target;
    NativeField type;
    uint32_t types;
};

constexpr uint32_t kScratchReads = 0x00FF0000; // have their kind in the top bits of the type

constexpr Reads kReads[] = {
    {MessageTarget::Memory,
     {3, 14, 5},
     kScratchReads | Types(MemoryMessage::BlockRead, MemoryMessage::BlockReadUnaligned,
                           MemoryMessage::PairedOffsetRead, MemoryMessage::ScatteredRead,
                           MemoryMessage::ElementRead, MemoryMessage::UntypedRead)},
    {MessageTarget::Surface,
     {3, 14, 5},
     Types(SurfaceMessage::UntypedRead, SurfaceMessage::Block2DRead, SurfaceMessage::TypedRead,
           SurfaceMessage::ElementReadAddress64, SurfaceMessage::UntypedReadAddress64,
           SurfaceMessage::BlockReadAddress64)},
    {MessageTarget::CompositeSurface,
     {3, 15, 4},
     Types(CompositeSurfaceMessage::UntypedRead, CompositeSurfaceMessage::ElementRead,
           CompositeSurfaceMessage::UntypedReadAddress64, CompositeSurfaceMessage::ElementReadAddress64)},
    {MessageTarget::RenderTarget, {3, 14, 5}, 0},
};

// Messages that the ones around them must not cross.
struct Fence
{
    MessageTarget target;
    NativeField type;
    uint32_t code;
};
constexpr Fence kFences[] = {
    {MessageTarget::Memory, {3, 14, 5}, static_cast<uint32_t>(MemoryMessage::Fence)},
    {MessageTarget::RenderTarget, {3, 14, 5}, static_cast<uint32_t>(RenderTargetMessage::Fence)},
    {MessageTarget::Sampler, {3, 12, 5}, static_cast<uint32_t>(SamplerMessage::Fence)},
};

} // namespace

SendMessage ReadSendMessage(const CNativeDecoder& send)
{
    SendMessage message;
    if (send.GetDescriptor().value_or(0) == 0 || send.IsExtendedDescriptorInRegister())
        return message;
    const SNativeInstruction& instruction = send.Instruction();
    message.isKnown = true;
    message.endsThread = NativeFields::kEndOfThread.Read(instruction);
    message.target = send.GetSendTarget();
    for (const Fence& fence : kFences)
        message.isFence |= message.target == fence.target && fence.type.Read(instruction) == fence.code;

    // Before FamD, the port of composite surfaces can't write.
    const bool onlyReads =
        message.target == MessageTarget::ReadPort && GenerationOf(send.Family()) < Generation::FamD;
    for (const Reads& reads : kReads)
        if (message.target == reads.target) {
            message.readsMemory = onlyReads || reads.types >> reads.type.Read(instruction) & 1;
            message.writesMemory = !message.readsMemory;
        }
    return message;
}

} // namespace OXA
