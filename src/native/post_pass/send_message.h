// What a send does besides moving registers, as far as its descriptor tells.
#pragma once

#include "device/hardware_info.h"
#include "native/decoder.h"

namespace OXA {

struct SendMessage
{
    bool isKnown = false; // the rest tells nothing otherwise
    bool endsThread = false;
    bool readsMemory = false;
    bool writesMemory = false;
    bool isFence = false;
    MessageTarget target = MessageTarget::Unparsed;
};

SendMessage ReadSendMessage(const CNativeDecoder& send);

} // namespace OXA
