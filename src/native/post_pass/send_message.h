// What a send does besides moving registers, as far as its descriptor tells.
#pragma once

#include "device/hardware_info.h"
#include "native/decoder.h"
#include "native/memory_effect.h"

namespace OXA {

struct SendMessage
{
    bool isKnown = false; // the rest tells nothing otherwise
    bool endsThread = false;
    MemoryEffect effect = MemoryEffect::NoAccess;
    bool isForReading = false; // the binding: the program may write the same memory by way of another
    MessageTarget target = MessageTarget::Unparsed;
};

SendMessage ReadSendMessage(const CNativeDecoder& send);

} // namespace OXA
