#include "native/post_pass/send_message.h"

namespace OXA {

namespace {

template <class... Types>
constexpr uint32_t Messages(Types... types)
{
    return (0u | ... | (1u << types));
}

// The message types of a target that read memory and those that write it. Each generation adds to what
// the ones before it had.
struct MemoryMessages
{
    Generation since;
    MessageTarget target;
    NativeField type;
    uint32_t reads;
    uint32_t writes;
};

constexpr MemoryMessages kMemoryMessages[] = {
    {Generation::FamA,
     MessageTarget::Memory,
     {3, 14, 4},
     Messages(0, 1, 2, 3, 4, 5, 6, 7),
     Messages(6, 7, 8, 9, 10, 11, 12, 13, 14, 15)},
    {Generation::FamB,
     MessageTarget::Surface,
     {3, 14, 4},
     Messages(1, 2, 3, 4, 5, 6, 7, 11, 12),
     Messages(2, 3, 6, 7, 9, 10, 11, 12, 13)},
    {Generation::FamC,
     MessageTarget::Surface,
     {3, 14, 5},
     Messages(1, 2, 3, 4, 5, 6, 7, 11, 12, 16, 17, 18, 19, 20),
     Messages(2, 3, 6, 7, 9, 10, 11, 12, 13, 18, 19, 21, 25, 26, 27, 29)},
    {Generation::FamD,
     MessageTarget::CompositeSurface,
     {3, 15, 4},
     Messages(1, 2, 3, 4),
     Messages(9, 10, 11, 12)},
};
constexpr uint32_t kFence = 7; // of MessageTarget::Memory

// Only FamD's port can write; before it, it serves constants.
constexpr bool IsReadPort(Generation generation, MessageTarget target)
{
    return generation < Generation::FamD && target == MessageTarget::ReadPort;
}

} // namespace

SendMessage ReadSendMessage(const CNativeDecoder& send)
{
    SendMessage message;
    const uint32_t descriptor = send.GetDescriptor().value_or(0);
    if (descriptor == 0 || send.IsExtendedDescriptorInRegister())
        return message;
    message.isKnown = true;
    message.endsThread = NativeFields::kEndOfThread.Read(send.Instruction());
    message.target = send.GetSendTarget();

    const Generation generation = GenerationOf(send.Family());
    message.readsMemory = IsReadPort(generation, message.target);
    message.writesMemory = message.target == MessageTarget::RenderTarget;
    for (const MemoryMessages& messages : kMemoryMessages) {
        if (generation < messages.since || message.target != messages.target)
            continue;
        const uint32_t type = messages.type.Read(send.Instruction());
        message.readsMemory |= messages.reads >> type & 1;
        message.writesMemory |= messages.writes >> type & 1;
        message.isFence |= message.target == MessageTarget::Memory && type == kFence;
    }
    return message;
}

} // namespace OXA
