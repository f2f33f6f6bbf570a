// What a send does besides moving registers, as far as its descriptor tells.
#pragma once

#include "device/hardware_info.h"
#include "native/decoder.h"

namespace OXA {

enum class MessageEffect : uint8_t
{
    None,
    Reads,
    Writes, // and atomic operations
    Fences, // nothing may cross it
};

struct SendMessage
{
    bool isKnown = false; // the rest tells nothing otherwise
    bool endsThread = false;
    MessageEffect effect = MessageEffect::None;
    bool isForReading = false; // the binding: the program may write the same memory by way of another
    MessageTarget target = MessageTarget::Unparsed;
};

SendMessage ReadSendMessage(const CNativeDecoder& send);

} // namespace OXA
