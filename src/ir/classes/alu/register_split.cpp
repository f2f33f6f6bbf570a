/*
 * Takes one run of registers apart into destinations of equal span. Initialize gives the source
 * the sum of their spans, and the ties name the place in that run which each destination register
 * could share. Emit chooses among three ways by opcode, stride, width and span. Two of them ask
 * NeedsMove and leave out a part that already lies in its place.
 */
#include "ir/classes/alu/register_split.h"

#include "ir/emit/emit_helpers.h"
#include "ir/type_codes.h"
#include "ir/values/folding.h"

namespace OXA {

ErrorCode CIRRegisterSplit::Initialize(const SIRArguments& arguments)
{
    // The way through a byte catches a count that does not fit: 257 parts would become 1 and
    // differ from the argument.
    const auto parts = static_cast<uint8_t>(arguments.parts);
    const uint32_t registers = arguments.registers * parts;
    if (parts != arguments.parts || registers > UINT8_MAX)
        return Refused();
    const ErrorCode status = InitOperands({.sources = 1, .destinations = parts});
    if (!Ok(status))
        return status;
    Source(0).span = static_cast<uint8_t>(registers);
    for (SIRDestination& destination : Destinations())
        destination.span = static_cast<uint8_t>(arguments.registers);
    return status;
}

ErrorCode CIRRegisterSplit::Fold(SIRFolding& propagation)
{
    ErrorCode status = ErrorCode::Success;
    for (const SIRDestination& destination : AllDestinations())
        if (destination.IsRegister())
            Merge(status, propagation.constants.Copy(Source(0).reg, destination));
    return status;
}

bool CIRRegisterSplit::IsMovableWhole(bool allowFlagDestination) const
{
    return opcode == IROpcode::RegisterSplit || CIRInstruction::IsMovableWhole(allowFlagDestination);
}

// Only a split into halves derives a type from its destinations. Those without a type are passed
// over, so that they have no say in the merge.
IRDataType CIRRegisterSplit::GetSourceDataType(uint32_t) const
{
    MergedDataType merged;
    if (opcode == IROpcode::RegisterSplitHalves)
        for (const SIRDestination& destination : Destinations())
            if (destination.type != IRDataType::None)
                merged.Merge(destination.type);
    return merged.type;
}

uint32_t CIRRegisterSplit::GetDestinationFootprint(uint32_t destination, uint32_t part) const
{
    if (opcode == IROpcode::RegisterSplit)
        return CIRInstruction::GetDestinationFootprint(destination, part);
    if (noMask)
        return Footprint::kWhole;
    if (width != 16)
        return Footprint::kQuarter;
    if (channelGroup != 0 && channelGroup != 2)
        return Footprint::kWhole;
    // Here the footprint is a quarter for each half: in channelGroup 2, destination 0 gives
    // kQuarter + 2 and destination 1 gives kQuarter + 3.
    if (Destination(destination).span != 2)
        return Footprint::kQuarter + channelGroup + (destination != 0);
    // With two registers to a half, each register holds four channels: channelGroup 2, destination
    // 1 and part 1 give kNibble + 7.
    return destination < 2 && part < 2 ? Footprint::kNibble + 2 * channelGroup + 2 * destination + part
                                       : Footprint::kWhole;
}

ErrorCode CIRRegisterSplit::AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers,
                                                 bool& changed) const
{
    // The parts are plain copies, so a source that is free of the set adds nothing.
    return IsSourceFreeOfSet(0, divisor, registers)
               ? ErrorCode::Success
               : CIRInstruction::AddDestinationsToSet(divisor, registers, changed);
}

// Packed halves share each register of the source, so no destination can take over whole registers
// from it.
bool CIRRegisterSplit::NeedsTiedSources() const { return !SplitsPackedHalves(); }

SIRTie CIRRegisterSplit::GetTiedSource(uint32_t destination, uint32_t offset) const
{
    // Turns the offset into one from the start of the source: with spans of 2, register 1 of
    // destination 1 lies at offset 3.
    for (uint32_t i = 0; i < destination; ++i)
        offset += Destination(i).span;
    return {SIRTie::kOverlaps, 0, offset};
}

void CIRRegisterSplit::EmitPackedHalves(EmitContext& code) const
{
    for (uint32_t half = 0; half < 2; ++half) {
        NativeOperand value = code.Source(0);
        // Half 1 starts at channel 8 of the same source. The target takes over the source's
        // format, so the channels are laid out as they were read.
        value.firstChannel = static_cast<uint8_t>(8 * half);
        NativeOperand target = code.Destination(half);
        target.format = value.format;
        code.Op(NativeOpcode::Move, NativeType::U32, 8).Quarter(channelGroup + half).Dst(target).Src(value);
    }
}

// Of 64 bits a channel, in two registers each.
void CIRRegisterSplit::EmitWideHalves(EmitContext& code) const
{
    const NativeType type = home.generation <= Generation::FamB ? NativeType::F64 : NativeType::U64;
    code.ForEachWidePart([&] {
        const NativeOperand value = code.Source(0);
        const uint32_t half = value.firstChannel / 8;
        // Half 1 begins two registers into the source. The return leaves just this part, and the
        // other parts are still visited.
        if (!NeedsMove(half, 2 * half))
            return;
        NativeOperand target = code.Destination(half);
        // Each destination counts from its own start: channel 12 of the source becomes channel 4
        // of half 1.
        target.firstChannel %= 8;
        code.Op(NativeOpcode::Move, type).Dst(target).Src(value);
    });
}

// A destination that is no register needs no move, and neither does one that already sits at its
// offset in the source.
bool CIRRegisterSplit::NeedsMove(uint32_t part, uint32_t offset) const
{
    const SIRDestination& target = Destination(part);
    return target.IsRegister() && target.reg != Source(0).reg + offset;
}

void CIRRegisterSplit::EmitParts(EmitContext& code) const
{
    uint32_t offset = 0;
    // The offset grows in the loop header, which continue also runs, so a skipped part still
    // counts for those after it.
    for (uint32_t i = 0; i < DestinationCount(); offset += Destination(i++).span) {
        const SIRDestination& part = Destination(i);
        if (!code.Require(part.span <= 2))
            return;
        if (!NeedsMove(i, offset))
            continue;
        // Eight dwords fill a register. A single register takes the instruction's own width
        // instead if that is 4 or the part has half stride, where sixteen channels can fit.
        uint32_t channels = 8u * part.span;
        if (part.span == 1 && (width == 4 || part.halfStride))
            channels = width;
        // Only in a split into halves does a later destination stand for the upper channels.
        const bool isSecondHalf = opcode == IROpcode::RegisterSplitHalves && i != 0 && channels == 8;
        code.Op(NativeOpcode::Move, NativeType::U32, channels)
            .Quarter(QuarterControl(channels, isSecondHalf))
            .Dst(i)
            .Src(code.Source(0, offset));
    }
}

void CIRRegisterSplit::Emit(EmitContext& code)
{
    // Packed halves come first because they have the same opcode as wide halves and could pass the
    // next test too.
    if (SplitsPackedHalves())
        EmitPackedHalves(code);
    else if (opcode == IROpcode::RegisterSplitHalves && width == 16 && Destination(0).span == 2)
        EmitWideHalves(code);
    else
        EmitParts(code);
}

} // namespace OXA
