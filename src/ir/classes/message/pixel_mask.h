// Messages that one pixel sends for all of them: an atomic adds up first what the channels add, then one
// channel does it once. Only enabled channels count, so the first of these must speak.
#pragma once

#include "ir/instruction.h"
#include "ir/register_numbers.h"

namespace OXA {

// Instructions to put before the message. Each has its result in destination 0.
struct SPixelMaskPrologue
{
    static constexpr uint32_t kMaxAddresses = 3;

    RefPtr<CIRInstruction> firstChannel;
    // What the first sources of the message hold in that channel; empty for immediates.
    RefPtr<CIRInstruction> addresses[kMaxAddresses];
    RefPtr<CIRInstruction> channelIndex;
};

// For the first `addressSources` sources of the message.
ErrorCode BuildPixelMaskPrologue(const CIRInstruction& message, uint32_t addressSources,
                                 uint32_t registersPerValue, SRegisterNumbers& numbers,
                                 SPixelMaskPrologue& prologue);

} // namespace OXA
