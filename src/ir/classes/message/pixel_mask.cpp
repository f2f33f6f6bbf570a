/*
 * Makes the instructions that let one channel speak for all: they find the first enabled channel,
 * read the message's addresses there and number the channels. Nothing is inserted here; the caller
 * places the results before the message.
 */
#include "ir/classes/message/pixel_mask.h"

#include "ir/classes/factories.h"

namespace OXA {

ErrorCode BuildPixelMaskPrologue(const CIRInstruction& message, uint32_t addressSources,
                                 uint32_t registersPerValue, SRegisterNumbers& numbers,
                                 SPixelMaskPrologue& prologue)
{
    // Checked before anything is made, so a refusal takes no register numbers. A later failure
    // leaves those already taken, and the instructions made so far, in place.
    if (addressSources > SPixelMaskPrologue::kMaxAddresses || addressSources > message.SourceCount())
        return ErrorCode::Failure;
    const auto create = [&](IROpcode opcode) {
        auto ir = CreateInstruction(message.home, opcode, message.width, {.registers = registersPerValue});
        if (ir) {
            ir->sourceIndex = message.sourceIndex;
            ir->channelGroup = message.channelGroup;
            ir->Destination(0).reg = numbers.Take(ir->Destination(0).span);
        }
        return ir;
    };

    prologue.firstChannel = create(IROpcode::FirstEnabledChannel);
    if (!prologue.firstChannel)
        return ErrorCode::OutOfMemory;
    for (uint32_t i = 0; i < addressSources; ++i) {
        // An immediate is the same in every channel.
        if (message.Source(i).isImmediate)
            continue;
        RefPtr<CIRInstruction>& address = prologue.addresses[i] = create(IROpcode::ChannelRead);
        if (!address)
            return ErrorCode::OutOfMemory;
        address->Source(0) = message.Source(i);
        // The last source says which channel to read, so firstChannel has to exist by now.
        address->Source(address->SourceCount() - 1).reg = prologue.firstChannel->Destination(0).reg;
    }
    prologue.channelIndex = create(IROpcode::ChannelIndex);
    if (!prologue.channelIndex)
        return ErrorCode::OutOfMemory;
    // Channels that are not enabled get their index, too.
    prologue.channelIndex->noMask = true;
    return ErrorCode::Success;
}

} // namespace OXA
