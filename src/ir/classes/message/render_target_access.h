// What the messages to render targets have in common.
#pragma once

#include "ir/emit/emit_helpers.h"
#include "ir/message.h"

namespace OXA {

struct RenderTargetAccess
{
    uint32_t target = 0;
    // The thread's own header, and behind it the mask of the pixels. Reads always have one.
    bool hasHeader = false;
    // FamD: for one sample of each pixel, which a source names. An immediate leaves it to the header.
    bool isPerSample = false;
    bool hasHalves = false; // FamC and FamD: colours are 16-bit floats
    // The program doesn't write such: a target of integers would get the bits of other numbers.
    bool needsAllBits = false;

    bool operator==(const RenderTargetAccess&) const = default;
};

constexpr uint32_t kTargetHeaderRegisters = 2;

// Copies the header from the last sources of the message to the first registers of the payload.
void PutTargetHeader(EmitContext& code, const CIRMessage& message, const RenderTargetAccess& access,
                     const NativeOperand& payload);

} // namespace OXA
