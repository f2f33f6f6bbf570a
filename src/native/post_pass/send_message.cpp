/*
 * Tells from the descriptor of a send whether it reads or writes memory, ends the thread or uses a
 * binding for reading. Tables made at compile time hold an effect for the message types of a
 * target. They begin with a general effect, and the entries of messages.def then replace it by
 * code, so a type without an entry keeps the general one. ReadSendMessage() finds the table by the
 * target and the effect by the type field.
 */
#include "native/post_pass/send_message.h"

#include "native/message_codes.h"

#include <algorithm>
#include <array>

namespace OXA {

namespace {

// The units whose messages reach memory.
struct Port
{
    MessageTarget target;
    // Where the type stands in the instruction. What is read there is an index into `effects`.
    NativeField type;
    std::array<MemoryEffect, 32> effects; // by type
    bool isForReading = false;
};

constexpr std::array<MemoryEffect, 32> AllDo(MemoryEffect effect)
{
    std::array<MemoryEffect, 32> effects;
    effects.fill(effect);
    return effects;
}

using enum MemoryEffect;

constexpr auto kMemoryEffects = [] {
    // Those of scratch memory have their kind in the top bits of the type.
    std::array<MemoryEffect, 32> effects = AllDo(Writes);
    // Types 16 to 23 are those with 10 in the top two of five bits. The named messages come
    // afterwards, so that they win.
    std::fill(effects.begin() + 16, effects.begin() + 24, Reads);
#define MEMORY_MESSAGE(name, code, effect) effects[code] = effect;
#include "native/messages.def"
    return effects;
}();
constexpr auto kSurfaceEffects = [] {
    std::array<MemoryEffect, 32> effects = AllDo(Writes);
#define SURFACE_MESSAGE(name, code, effect) effects[code] = effect;
#include "native/messages.def"
    return effects;
}();
constexpr auto kCompositeSurfaceEffects = [] {
    std::array<MemoryEffect, 32> effects = AllDo(Writes);
#define COMPOSITE_SURFACE_MESSAGE(name, code, effect) effects[code] = effect;
#include "native/messages.def"
    return effects;
}();
constexpr auto kRenderTargetEffects = [] {
    std::array<MemoryEffect, 32> effects = AllDo(Writes);
#define RENDER_TARGET_MESSAGE(name, code, effect) effects[code] = effect;
#include "native/messages.def"
    return effects;
}();
// What others read there are constants.
constexpr auto kReadPortEffects = [] {
    std::array<MemoryEffect, 32> effects = AllDo(NoAccess);
#define READ_PORT_MESSAGE(name, code, effect) effects[code] = effect;
#include "native/messages.def"
    return effects;
}();
constexpr auto kSamplerEffects = [] {
    std::array<MemoryEffect, 32> effects = AllDo(Reads);
#define SAMPLER_MESSAGE(name, code, effect) effects[code] = effect;
#include "native/messages.def"
    return effects;
}();

// A target that isn't listed leaves the message with NoAccess and not for reading.
constexpr Port kPorts[] = {
    {MessageTarget::Memory, {3, 14, 5}, kMemoryEffects},
    {MessageTarget::Surface, {3, 14, 5}, kSurfaceEffects},
    {MessageTarget::CompositeSurface, {3, 15, 4}, kCompositeSurfaceEffects},
    {MessageTarget::RenderTarget, {3, 14, 5}, kRenderTargetEffects},
    {MessageTarget::BufferReadPort, {3, 14, 5}, kReadPortEffects, true},
    {MessageTarget::Sampler, {3, 12, 5}, kSamplerEffects, true},
    {MessageTarget::SurfaceGroup, {3, 14, 5}, AllDo(Reads), true},
    {MessageTarget::SurfaceGroupSecond, {3, 14, 5}, AllDo(Reads), true},
};

} // namespace

SendMessage ReadSendMessage(const CNativeDecoder& send)
{
    SendMessage message;
    // Without a descriptor other than zero, or with the extended one in a register, the defaults
    // go back and isKnown stays false.
    if (send.GetDescriptor().value_or(0) == 0 || send.IsExtendedDescriptorInRegister())
        return message;
    const SNativeInstruction& instruction = send.Instruction();
    message.isKnown = true;
    message.endsThread = NativeFields::kEndOfThread.Read(instruction);
    message.target = send.GetSendTarget();

    // Before FamD, the port of composite surfaces can't write.
    const bool onlyReads =
        message.target == MessageTarget::ReadPort && GenerationOf(send.Family()) < Generation::FamD;
    for (const Port& port : kPorts)
        if (message.target == port.target) {
            message.effect = onlyReads ? Reads : port.effects[port.type.Read(instruction)];
            message.isForReading = port.isForReading;
        }
    return message;
}

} // namespace OXA
