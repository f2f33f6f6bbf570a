/*
 * Lays the registers of several sources end to end in one destination, and does the same for flag
 * registers. The opcode chosen at construction selects the emitter, and Initialize gives the parts
 * and the result their spans. The ties name, for each register of the result, the source register
 * that belongs there. The emitters skip what already lies in place, so a join whose sources were
 * placed by these ties can come out with no moves.
 */
#include "ir/classes/alu/register_join.h"

#include "ir/emit/emit_flags.h"
#include "ir/type_codes.h"
#include "ir/values/operand_runs.h"

#include <algorithm>

namespace OXA {

ErrorCode CIRRegisterJoin::Initialize(const SIRArguments& arguments)
{
    const bool joinsFlags = opcode == IROpcode::FlagJoin;
    // The way through 16 bits catches a count that does not fit: 65537 parts would become 1 and
    // differ from the argument. Spans are stored in a byte, so more than 255 registers are refused
    // as well, before any operand is set up.
    const auto parts = static_cast<uint16_t>(arguments.parts);
    const uint32_t registers = arguments.registers * parts;
    if (parts != arguments.parts || registers > UINT8_MAX)
        return Refused();
    // For flags, the parts and the result are extra operands. The one ordinary destination is the
    // temporary that EmitFlagJoin fills.
    const ErrorCode status =
        joinsFlags ? InitOperands({.destinations = 1, .extraSources = parts, .extraDestinations = 1})
                   : InitOperands({.sources = parts, .destinations = 1});
    if (!Ok(status))
        return status;
    for (SIRSource& source : AllSources())
        source.span = static_cast<uint8_t>(arguments.registers);
    // The temporary of a flag join gets the full span too, because EmitFlagJoin uses one of its
    // registers for each flag register.
    for (SIRDestination& destination : AllDestinations())
        destination.span = static_cast<uint8_t>(registers);
    return status;
}

bool CIRRegisterJoin::IsMovableWhole(bool allowFlagDestination) const
{
    return opcode == IROpcode::RegisterJoinPacked || CIRInstruction::IsMovableWhole(allowFlagDestination);
}

// Tells whether a converting join has to go eight channels at a time: EmitConvertingJoin forms no
// pair while this holds.
bool CIRRegisterJoin::IsWidthLimited() const
{
    if (opcode != IROpcode::RegisterJoinConvert)
        return false;
    const SIRDestination& whole = Destination(0);
    const SIRSource& part = Source(0);
    // This case comes before the test for floats because it holds for any type.
    if (home.generation <= Generation::FamB && !whole.halfStride && part.halfStride)
        return true;
    if (!IsFloat(whole.type))
        return false;
    if (whole.packing == Packing::Dword && part.packing != Packing::Dword)
        return home.hardware.Has(Workaround::MixedPackingInHalves);
    return whole.halfStride && part.packing == Packing::Dword;
}

// Flags are joined by way of a general register.
bool CIRRegisterJoin::IsScratchDestination(uint32_t destination) const
{
    return opcode == IROpcode::FlagJoin && destination == 0;
}

// The parts of a plain or converting join are read in the type of the result. Packed joins and
// flag joins state no type.
IRDataType CIRRegisterJoin::GetSourceDataType(uint32_t) const
{
    const bool isTyped = opcode == IROpcode::RegisterJoin || opcode == IROpcode::RegisterJoinConvert;
    return isTyped ? Destination(0).type : IRDataType::None;
}

uint32_t CIRRegisterJoin::GetDestinationFootprint(uint32_t destination, uint32_t part) const
{
    const uint32_t root = CIRInstruction::GetDestinationFootprint(destination, part);
    if (root == Footprint::kWhole)
        return root;
    // Sixteen channels over four registers leave four channels to each, so every register has a
    // nibble of its own: part 3 in channelGroup 2 gives kNibble + 7.
    if (opcode == IROpcode::RegisterJoin && width == 16 && Destination(destination).span == 4)
        return part < 4 ? Footprint::kNibble + 2 * channelGroup + part : Footprint::kWhole;
    if (opcode == IROpcode::RegisterJoinPacked && width == 4 && channelGroup != 0)
        return Footprint::kWhole;
    return root;
}

// Plain and packed joins pass values on unchanged, so nothing is added while each source is free
// of the set, and changed stays as it was. One source that is not free, or another opcode, leaves
// the decision to the base class.
ErrorCode CIRRegisterJoin::AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers,
                                                bool& changed) const
{
    const bool keepsValues = opcode == IROpcode::RegisterJoin || opcode == IROpcode::RegisterJoinPacked;
    bool isFree = keepsValues;
    for (uint32_t i = 0; i < SourceCount() && isFree; ++i)
        isFree = IsSourceFreeOfSet(i, divisor, registers);
    return isFree ? ErrorCode::Success : CIRInstruction::AddDestinationsToSet(divisor, registers, changed);
}

bool CIRRegisterJoin::NeedsTiedSources() const
{
    // If the strides differ, a register of the result holds another number of channels than a
    // register of a part at width 16, so the two cannot match register by register.
    return opcode != IROpcode::RegisterJoinConvert || Destination(0).halfStride == Source(0).halfStride;
}

SIRTie CIRRegisterJoin::GetTiedSource(uint32_t destination, uint32_t offset) const
{
    constexpr uint8_t kSameRegister = 1;
    // With one ordinary destination this compares with 0 for a register join, which is the result
    // itself, and with 1 for a flag join, which is the flag destination after the temporary.
    const bool isResult = destination == DestinationCount() - (opcode != IROpcode::FlagJoin);
    if (isResult && NeedsTiedSources()) {
        // Finds the part that holds the offset. With two parts of span 2, offset 3 is past the
        // first, becomes 1 and ties to register 1 of source 1. An offset beyond the last part goes
        // to the base class.
        uint32_t offsetInSource = offset;
        for (uint32_t i = 0; i < AllSourceCount(); ++i) {
            if (offsetInSource < Source(i).span)
                return {kSameRegister, i, offsetInSource};
            offsetInSource -= Source(i).span;
        }
    }
    return CIRInstruction::GetTiedSource(destination, offset);
}

namespace {

// The halves of sixteen channels with 64 bits each, which a move of dwords would mistake for two values.
bool JoinsWideHalves(const CIRInstruction& ir)
{
    return ir.width == 16 && ir.SourceCount() == 2 && ir.Source(0).span == 2 && ir.Source(1).span == 2;
}

void EmitWideHalves(EmitContext& code, const CIRInstruction& ir)
{
    const NativeType type = ir.home.generation <= Generation::FamB ? NativeType::F64 : NativeType::U64;
    code.ForEachWidePart([&] {
        const NativeOperand whole = code.Destination(0);
        // Each half has eight channels in two registers, so channels from 8 on come from source 1
        // and belong at the destination's register + 2.
        const uint32_t half = whole.firstChannel / 8;
        if (!ir.Source(half).IsRegister(ir.Destination(0).reg + 2 * half)) {
            NativeOperand value = code.Source(half);
            // A source counts channels from its own start: channel 12 of the whole is channel 4 of
            // the second half.
            value.firstChannel %= 8;
            code.Op(NativeOpcode::Move, type).Dst(whole).Src(value);
        }
    });
}

void EmitJoin(EmitContext& code, const CIRInstruction& ir)
{
    if (JoinsWideHalves(ir))
        return EmitWideHalves(code, ir);
    uint32_t target = ir.Destination(0).reg;
    for (uint32_t i = 0; i < ir.SourceCount(); ++i) {
        const SIRSource& part = ir.Source(i);
        // One move writes at most two registers here, so a longer part ends the emission.
        if (!code.Require(part.span <= 2))
            return;
        if (part.IsRegister() && part.reg != target) {
            // Two registers of dwords hold sixteen channels. A single one holds eight, or just
            // four if the join is that narrow.
            const uint32_t channels = part.span == 2 ? 16 : std::min<uint32_t>(ir.width, 8);
            // Only with exactly two parts does a single register stand for the upper channels.
            // Among three or more, each keeps the quarter of the first.
            const bool isSecondHalf = part.span == 1 && ir.SourceCount() == 2 && i == 1;
            code.Op(NativeOpcode::Move, NativeType::U32, channels)
                .Quarter(ir.QuarterControl(channels, isSecondHalf))
                .Dst(code.Register(target))
                .Src(code.Register(part.reg));
        }
        // Also counts a part that needed no move, so that the next one still lands behind it.
        target += part.span;
    }
}

void EmitPackedJoin(EmitContext& code, const CIRInstruction& ir)
{
    uint32_t joined = 0;
    for (const SIRSource& part : ir.Sources()) {
        const NativeOperand target = code.Destination(0, joined);
        if (part.IsRegister() && part.reg != ir.Destination(0).reg + joined) {
            NativeOperand value = code.Register(part.reg);
            // The move must read the channels in the same layout in which it writes them.
            value.format = target.format;
            code.Op(NativeOpcode::Move, NativeType::U32).Quarter(ir.channelGroup).Dst(target).Src(value);
        }
        joined += part.span;
    }
}

// Parts and whole may be packed differently, so that a register of one side holds the channels of
// two registers of the other.
void EmitConvertingJoin(EmitContext& code, const CIRInstruction& ir)
{
    const SIRDestination& whole = ir.Destination(0);
    // The first part speaks for the rest: its format is applied to each register read below.
    const PackedFormat partFormat{ir.Source(0).packing, ir.Source(0).halfStride};
    const bool isSameFormat =
        partFormat.packing == whole.packing && partFormat.halfStride == whole.halfStride;
    const auto channelsInRegister = [&ir](bool halfStride) {
        return halfStride && ir.width == 16 ? 16u : 8u;
    };
    const uint32_t inWhole = channelsInRegister(whole.halfStride);
    const uint32_t inPart = channelsInRegister(partFormat.halfStride);
    const uint32_t registers = CountRegisters(ir.Sources());

    uint32_t channels;
    for (uint32_t done = 0; done < registers * inPart; done += channels) {
        // Since done counts channels, each side divides by its own number per register. At width
        // 16, with half stride in the whole only, channel 24 is channel 8 of register 1 there and
        // channel 0 of register 3 among the parts.
        const uint32_t to = done / inWhole;
        const uint32_t from = done / inPart;
        const uint32_t reg = RegisterAt(ir.Sources(), from);
        // Parts can lie anywhere, so a move that reads two registers needs the second directly
        // after the first.
        const bool isFollowed = from + 1 < registers && RegisterAt(ir.Sources(), from + 1) == reg + 1;
        // At width 8 the second eight channels of a pair are the next register's and not further
        // channels of the instruction, so a pair needs noMask and equal strides.
        const bool allowsPair =
            ir.width == 16 ? done % 16 == 0 : ir.noMask && whole.halfStride == partFormat.halfStride;
        const bool isPair = allowsPair && !ir.IsWidthLimited() && (whole.halfStride || to + 1 < whole.span) &&
                            (partFormat.halfStride || isFollowed);

        NativeOperand target = code.Destination(0, to);
        target.firstChannel = static_cast<uint8_t>(done % inWhole);
        NativeOperand value = code.Register(reg);
        value.firstChannel = static_cast<uint8_t>(done % inPart);
        value.format = partFormat;
        // The same register is not enough to skip the move: a change of format has to be carried
        // out even in place.
        if (!isSameFormat || reg != whole.reg + to || target.firstChannel != value.firstChannel) {
            // At width 16 the quarter alternates: done 8 uses the second, done 16 the first again.
            const uint32_t half = ir.width == 8 ? 0 : done / 8 % 2;
            code.Op(NativeOpcode::Move, ToNativeType(whole.type), isPair ? 16 : 8)
                .Quarter(ir.width == 8 && isPair ? 0 : ir.channelGroup + half)
                .Dst(target)
                .Src(value);
        }
        // At width 8 a half-stride register counts as eight channels, though the move of sixteen
        // covers it whole. A step of sixteen would leave out every other register.
        channels = isPair && !(ir.width == 8 && whole.halfStride) ? 16 : 8;
    }
}

// Flag registers can't be written channel by channel except by a compare.
void EmitFlagJoin(EmitContext& code, const CIRInstruction& ir)
{
    if (!code.Require(ir.width == 16))
        return;
    // The flags pass through three loops, and the sources are read in full before the result is
    // first written. To join flags 1 and 0 into 0 and 1, a single loop would overwrite flag 0
    // before reading it.
    const SIRDestination& whole = ir.ExtraDestination(0);
    const auto forEachMissing = [&](auto body) {
        for (uint32_t i = 0; i < whole.span; ++i) {
            const uint32_t source = ir.ExtraSource(i).reg;
            NativeOperand scratch = code.Register(ir.Destination(0).reg + i);
            scratch.hasLanes = false;
            if (source != whole.reg + i)
                body(scratch, source, whole.reg + i, ir.QuarterControl(16, i == 1));
        }
    };
    const auto word = [](uint32_t value) { return Immediate(value).As(ImmediateType::U16); };

    // The next loop writes ones only where a flag is set, so the other channels need their zero
    // beforehand.
    forEachMissing([&](const NativeOperand& scratch, uint32_t, uint32_t, uint32_t quarter) {
        code.Op(NativeOpcode::Move, NativeType::U16).Quarter(quarter).Dst(scratch).Src(word(0));
    });
    forEachMissing([&](const NativeOperand& scratch, uint32_t source, uint32_t, uint32_t quarter) {
        code.Op(NativeOpcode::Move, NativeType::U16).Quarter(quarter).If(source).Dst(scratch).Src(word(1));
    });
    forEachMissing([&](const NativeOperand& scratch, uint32_t, uint32_t target, uint32_t quarter) {
        // Each part compares its own channels: part 1 takes the next quarter and starts at word 8
        // of the temporary.
        ForEachCompare(code, [&](uint32_t part) {
            code.Op(NativeOpcode::Compare, NativeType::U16)
                .Quarter(quarter + part)
                .Condition(ConditionModifier::NotEqual, target)
                .Dst(code.Null())
                .Src(scratch.At(8 * part))
                .Src(word(0));
        });
    });
}

} // namespace

void CIRRegisterJoin::Emit(EmitContext& code)
{
    switch (opcode) {
    case IROpcode::RegisterJoin:
        EmitJoin(code, *this);
        break;
    case IROpcode::RegisterJoinPacked:
        EmitPackedJoin(code, *this);
        break;
    case IROpcode::RegisterJoinConvert:
        EmitConvertingJoin(code, *this);
        break;
    default:
        EmitFlagJoin(code, *this);
        break;
    }
}

} // namespace OXA
