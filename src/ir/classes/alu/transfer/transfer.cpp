// What transfers answer to the passes.
#include "ir/classes/alu/transfer/transfer.h"

#include "ir/values/folding.h"

namespace OXA {

using enum IROpcode;

// Answers what the passes ask about a transfer: whether two are alike, what can be folded, which
// registers may be shared and how much of a destination is written. Mostly the opcode decides, and
// cases without an answer of their own go to CIRMessage. The answers about registers belong
// together and have to match the emitters: SendsOffsetsAsTheyAre feeds NeedsTiedSources, which in
// turn decides RequiresDistinctDestination for one kind of message. A change in the order in which
// an emitter reads and writes may therefore need a change here.
bool CIRTransfer::IsEquivalentTo(const CIRInstruction& other) const
{
    if (other.kind != IRKind::Transfer)
        return false;
    const auto& same = As<CIRTransfer>(other);
    // Both comparisons are defaulted, so a field added to TransferAccess or Form takes part by
    // itself.
    return access == same.access && form_ == same.form_;
}

ErrorCode CIRTransfer::Fold(SIRFolding& propagation)
{
    switch (opcode) {
    case RegisterMove:
    case FlagCopy:
    case TypedMove:
        return propagation.constants.Copy(Source(0).reg, Destination(0));
    case RegisterArrayReplace:
        // With an immediate index the value goes whole into one move. With an index in a register,
        // WriteMaskedElements takes it apart by channel, so it is left alone.
        if (Source(1).isImmediate)
            FoldSource(*this, 2, propagation);
        return ErrorCode::Success;
    default:
        return ErrorCode::Success;
    }
}

bool CIRTransfer::IsMovableWhole(bool allowFlagDestination) const
{
    // FirstEnabledChannel is refused and ChannelRead allowed before the base class is asked.
    return opcode != FirstEnabledChannel &&
           (opcode == ChannelRead || CIRMessage::IsMovableWhole(allowFlagDestination));
}

bool CIRTransfer::RequiresDistinctDestination() const
{
    // The header comes last into the payload, and the index is read again between messages.
    if (form_.hasDynamicIndex || GetHeaderRegisterCount() != 0)
        return true;
    switch (opcode) {
    case BoundPairedOffsetReadVec4:
    case AddressPairedOffsetReadVec4:
        // Where the offsets themselves are the payload, they are meant to share a register.
        // SendsOffsetsAsTheyAre accepts just the first of these two opcodes, so the second gets
        // true.
        return !NeedsTiedSources();
    case ChannelRead:
        return width == 32; // both halves lie side by side before the channel's number is read
    case UnpackByteLowest:
    case UnpackByteSecond:
    case UnpackByteThird:
    case UnpackByteHighest:
    case UnpackWordLow:
    case UnpackWordHigh:
    case RegisterArrayRead:
    case AddressScatteredRead:
        return width > 8; // the upper half is read after the lower one is written
    default:
        return CIRMessage::RequiresDistinctDestination();
    }
}

bool CIRTransfer::IsScratchDestination(uint32_t destination) const
{
    switch (opcode) {
    case FlagCopyPerChannel:
    // Disabled channels write there, so that their moves leave the array alone.
    case RegisterArrayWrite:
        return destination == 0;
    case ChannelRead:
        return destination == 1;
    default:
        // With an auxiliary span, the last destination is working space such as a message's
        // payload.
        return auxiliarySpan != 0 && destination + 1 == DestinationCount();
    }
}

IRDataType CIRTransfer::GetSourceDataType(uint32_t source) const
{
    // Source 1 is the array, which counts as whole dwords even if the elements read are bytes or
    // words.
    if (opcode == RegisterArrayRead && source == 1)
        return IRDataType::U32;
    return CIRMessage::GetSourceDataType(source);
}

uint32_t CIRTransfer::GetDestinationFootprint(uint32_t destination, uint32_t part) const
{
    const uint32_t root = CIRMessage::GetDestinationFootprint(destination, part);
    // Comes before the opcodes, so an unmasked response counts as whole although its opcode is
    // listed under kNone.
    if (noMask || IsScratchDestination(destination))
        return Footprint::kWhole;
    switch (opcode) {
    // Responses come as the message has them.
    case BoundPairedOffsetRead:
    case BoundPairedOffsetReadVec4:
    case BoundBlockRead:
    case BoundBlockReadPrologue:
    case ScratchPairedOffsetRead:
    case ScratchPairedOffsetReadIndexed:
    case AddressPairedOffsetRead:
    case AddressPairedOffsetReadVec4:
    case AddressBlockRead:
    case SamplerLoadVec4:
    case EnabledChannelsToFlag:
        return Footprint::kNone;
    case FirstEnabledChannel: // which look at all channels, whichever run them
    case ChannelRead:
    case FlagLoadWord:
    case FlagLoadWordOrNot:
    case KeepAlive:
    case AddressTableBuild:
    case SamplePatternX:
    case SamplePatternY:
    case ControlRegisterRead:
    case BarycentricsAtSampleNonPerspective: // two registers for eight pixels, then two for the others
    case BarycentricsAtSamplePerspective:
        return Footprint::kWhole;
    default:
        return root;
    }
}

ErrorCode CIRTransfer::AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const
{
    const bool isCopy = opcode == RegisterMove || opcode == BroadcastElement;
    // A copy whose source is free of the set adds nothing to it and leaves changed as it was.
    return isCopy && IsSourceFreeOfSet(0, divisor, registers)
               ? ErrorCode::Success
               : CIRMessage::AddDestinationsToSet(divisor, registers, changed);
}

// The offsets lie in a register just as the message wants them, so that it is the payload.
bool CIRTransfer::SendsOffsetsAsTheyAre() const
{
    if (opcode != BoundPairedOffsetReadVec4 || access.pairedOffsets || GetHeaderRegisterCount() != 0)
        return false;
    const SIRSource& offsets = Source(0);
    // The one register must be used from its first element without selection or replication;
    // otherwise the offsets would have to be rearranged into a payload first.
    return auxiliarySpan == 1 && offsets.span == 1 && offsets.element == 0 && !offsets.elementSelected &&
           !offsets.quadReplicated && SwizzleComponent(offsets.swizzle, 0) == 0; // which is all that it reads
}

bool CIRTransfer::NeedsTiedSources() const
{
    switch (opcode) {
    case RegisterMove:
    case FlagCopy:
    case FlagCopyPerChannel:
    case TypedMove:
    case RegisterArrayWrite:
    case RegisterArrayReplace:
        return true;
    default:
        return SendsOffsetsAsTheyAre();
    }
}

SIRTie CIRTransfer::GetTiedSource(uint32_t destination, uint32_t offset) const
{
    switch (opcode) {
    case RegisterMove:
    case FlagCopy:
    case TypedMove:
        // A copy asks for the same place as its source, register by register. Where that is
        // granted, EmitRegisterMove has nothing to emit. Offsets past the source's span go to the
        // base class.
        if (destination < AllSourceCount() && offset < Source(destination).span)
            return {SIRTie::kOverlaps, destination, offset};
        break;
    case FlagCopyPerChannel:
        if (destination == 1)
            return {SIRTie::kOverlaps, SourceCount(), 0};
        break;
    case RegisterArrayReplace:
        // The result is the old array with one element changed, so each register is tied to the
        // one at the same offset in source 0.
        return {SIRTie::kOldValue, 0, offset};
    case BoundPairedOffsetReadVec4:
        // Destination 1 is the payload. It can be the offsets' own register only if nothing is to
        // be added: Source(1) is an immediate 0 and Source(2) is neither a register nor an
        // immediate.
        if (destination == 1 && SendsOffsetsAsTheyAre() && Source(1).isImmediate &&
            Source(1).Immediate() == 0 && !Source(2).IsRegister() && !Source(2).isImmediate)
            return {SIRTie::kOldValue, 0, 0};
        break;
    default:
        break;
    }
    return CIRMessage::GetTiedSource(destination, offset);
}

} // namespace OXA
