/*
 * Moves registers to the thread's scratch memory and back, repacking values whose layout in
 * registers differs from that in memory. Initialize picks a form from data type, width and
 * register count, and that form decides the extra registers, the repacking and the message sizes
 * later on. A fill reads places and then unpacks them, in place or by way of a scratch
 * destination. A spill builds one header and reuses the data registers behind it for message after
 * message. Places too far for a message are reached by moving the memory's start in a copy of the
 * header, never in the source.
 */
#include "ir/classes/message/scratch.h"

#include "ir/emit/emit_message.h"

#include <bit>
#include <optional>

namespace OXA {
namespace {

// kPacked is how 16-bit values lie in the registers of the program, kInLanes how they lie in
// scratch memory, a dword for each channel.
constexpr PackedFormat kPacked{Packing::Dword, true};
constexpr PackedFormat kInLanes{};

// --- Operands

std::optional<ScratchForm> FindForm(const SIRArguments& arguments, uint32_t width)
{
    const bool isOdd = arguments.blockRegisters % 2 != 0;
    // A header of two registers means that each holds only half a general one, which is the vec4
    // case; only 32-bit data has a form there.
    if (arguments.registers == 2)
        return arguments.data == IRDataType::Bits32 ? std::optional(ScratchForm::Halves) : std::nullopt;
    switch (arguments.data) {
    case IRDataType::Bits16:
        if (width > 16)
            return std::nullopt;
        return width == 16 ? ScratchForm::WideWords : ScratchForm::Words;
    case IRDataType::Bits32:
        // A spill of 16 channels sends two registers in each message, so an odd count would leave
        // one without a partner.
        return width == 16 && isOdd ? std::nullopt : std::optional(ScratchForm::Whole);
    case IRDataType::Bits64:
        // This test comes before the one for odd counts, which would refuse a single register.
        // Longer values are split and joined in pairs.
        if (arguments.blockRegisters == 1)
            return ScratchForm::Whole;
        return isOdd ? std::nullopt : std::optional(ScratchForm::Qwords);
    default:
        return std::nullopt;
    }
}

// Registers that a fill needs for values in the form of scratch memory.
uint32_t CountUnpacked(ScratchForm form, uint32_t filled)
{
    // JoinQwords cannot work in place, so all registers are read elsewhere first. The other two
    // forms unpack one value at a time and use the same two registers again.
    if (form == ScratchForm::Qwords)
        return filled;
    return form == ScratchForm::Halves || form == ScratchForm::WideWords ? 2 : 0;
}

uint32_t CountMessage(ScratchForm form, uint32_t width)
{
    // The header and one register of data, each counted as two halves. Below, it is the header
    // with one whole register, or with two for 16 channels.
    if (form == ScratchForm::Halves)
        return 4;
    return width == 16 && form != ScratchForm::Qwords ? 3 : 2;
}

// --- Layouts

// 16-bit values of one register, from side by side to a dword each and back.
void MoveWords(EmitContext& code, uint32_t to, PackedFormat toFormat, uint32_t from, PackedFormat fromFormat)
{
    code.SetUp(NativeOpcode::Move, NativeType::U16, code.Width())
        .Dst(code.Register(to).In(toFormat))
        .Src(code.Register(from).In(fromFormat));
}

// Lower and upper halves of eight 64-bit values become two registers of whole ones.
void JoinQwords(EmitContext& code, uint32_t to, uint32_t from)
{
    // Older hardware writes one register at a time.
    const uint32_t channels = code.emitter.GetGeneration() >= Generation::FamC ? 8 : 4;
    // With four channels at a time, channel 5 falls in the second round: its halves come from
    // dword 5 of from and from + 1 and land in dwords 2 and 3 of to + 1. The two ranges must not
    // overlap, because early moves would destroy halves that later ones still read.
    for (uint32_t first = 0; first < 8; first += channels)
        for (uint32_t half = 0; half < 2; ++half)
            code.SetUp(NativeOpcode::Move, NativeType::U32, channels)
                .Dst(code.Register(to + first / 4).At(half))
                .Src(code.Register(from + half).At(first))
                .Encoder()
                .SetDstHorzStride(2);
}

void SplitQwords(EmitContext& code, uint32_t to, uint32_t from, uint32_t half)
{
    // The region takes every second dword of two registers: for half 1, dwords 1, 3, 5 and 7 of
    // the first, then the same of the next.
    code.SetUp(NativeOpcode::Move, NativeType::U32, 8)
        .Dst(code.Register(to))
        .Src(code.Register(from).At(half).Rows(8, 4, 2));
}

// --- Messages

// Messages reach only so far into the thread's memory.
bool IsBeyondReach(const EmitContext& code, uint32_t place, uint32_t count)
{
    return place + count > code.emitter.Limits().spillRegisters;
}

// The header tells where the memory begins, in kilobytes. Moves that close in front of the place, and returns
// how many registers lie between them.
uint32_t MoveMemory(EmitContext& code, const NativeOperand& header, uint32_t place)
{
    // A unit is 32 registers. Place 70 adds 64 * 32 = 2048 bytes to dword 5 and returns 6. The
    // addition changes the header itself, so it needs a fresh copy for each call.
    constexpr uint32_t kRegisterBytes = 32, kUnit = 1024 / kRegisterBytes;
    const NativeOperand begin = header.At(5);
    code.SetUp(NativeOpcode::Add, NativeType::U32, 1)
        .Dst(begin)
        .Src(begin.Element(0))
        .Src(Immediate(place / kUnit * kUnit * kRegisterBytes));
    return place % kUnit;
}

void CopyHeader(EmitContext& code, uint32_t to)
{
    code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(code.Register(to)).Src(0);
}

// For places beyond reach, the header is made where the answer goes.
void ReadPlaces(EmitContext& code, uint32_t reg, uint32_t count, uint32_t place)
{
    const bool isOld = code.emitter.GetGeneration() <= Generation::FamB;
    const uint32_t largest = isOld ? 4 : 8;
    for (uint32_t size; count != 0; reg += size, place += size, count -= size) {
        // Messages carry powers of two: seven registers are read as 4, 2 and 1.
        size = std::min(std::bit_floor(count), largest);
        // The code is the logarithm of the size, except that older hardware has 3 for four
        // registers.
        const uint32_t sizeCode = isOld && size == 4 ? 3 : std::countr_zero(size);
        const MessageShape shape{.payload = 1, .response = size, .header = true};
        NativeOperand header = code.Source(0);
        uint32_t offset = place;
        // The copy is made anew for each message, since MoveMemory adds to it. The answer then
        // overwrites it, so no further register is needed.
        if (IsBeyondReach(code, place, size)) {
            CopyHeader(code, reg);
            header = code.Register(reg);
            offset = MoveMemory(code, header, place);
        }
        const uint32_t descriptor = code.Descriptors().BuildScratchReadDescriptor(
            shape, !code.emitter.HasRegisterPairs(), 0, sizeCode, offset);
        const NativeType type = size > 1 ? NativeType::U16 : NativeType::U32;
        code.Send(MessageTarget::Memory, descriptor, {header.reg, 1}, type, size > 1 ? 16 : 8)
            .NoMask()
            .Dst(code.Register(reg));
    }
}

// The header's register and the one or two behind it.
void WritePlaces(EmitContext& code, uint32_t header, uint32_t count, uint32_t place, uint32_t quarter,
                 bool allChannels)
{
    // Count is 1 or 2, and its code is one less. The data must lie directly behind the header.
    const MessageShape shape{.payload = 1 + count, .header = true};
    const uint32_t descriptor = code.Descriptors().BuildScratchWriteDescriptor(
        shape, !code.emitter.HasRegisterPairs(), 0, count - 1, place);
    code.Send(MessageTarget::Memory, descriptor, {code.Register(header).reg, 1 + count},
              count > 1 ? NativeType::U16 : NativeType::U32, count > 1 ? 16 : 8)
        .NoMask(allChannels)
        .Quarter(quarter);
}

// --- Fill

void EmitFill(EmitContext& code, const CIRScratch& ir)
{
    const uint32_t filled = ir.Destination(0).reg;
    const uint32_t count = ir.Destination(0).span;
    const uint32_t place = ir.Source(1).Immediate();
    // Forms without a scratch destination are read straight into the registers to fill.
    const uint32_t packed = ir.DestinationCount() > 1 ? ir.Destination(1).reg : filled;

    switch (ir.form) {
    case ScratchForm::Whole:
        ReadPlaces(code, filled, count, place);
        break;
    case ScratchForm::Words:
        ReadPlaces(code, filled, count, place);
        // This works in place, because eight words take one register in either layout.
        for (uint32_t i = 0; i < count; ++i)
            MoveWords(code, filled + i, kPacked, filled + i, kInLanes);
        break;
    case ScratchForm::WideWords:
        for (uint32_t i = 0; i < count; ++i) {
            // Sixteen channels with a dword each take two registers, so value register i begins at
            // place + 2 * i.
            ReadPlaces(code, packed, 2, place + 2 * i);
            MoveWords(code, filled + i, kPacked, packed, kInLanes);
        }
        break;
    case ScratchForm::Halves:
        for (uint32_t i = 0; i < count; ++i) {
            // Each vec4 has a place of its own and uses the lower four dwords of it.
            ReadPlaces(code, packed, 1, place + i);
            code.SetUp(NativeOpcode::Move, NativeType::U32, 4)
                .Dst(code.Register(filled + i))
                .Src(code.Register(packed));
        }
        break;
    case ScratchForm::Qwords:
        ReadPlaces(code, packed, count, place);
        for (uint32_t i = 0; i < count; i += 2)
            JoinQwords(code, filled + i, packed + i);
        break;
    }
}

// --- Spill

// Registers that go into one message, and the places that they take.
struct Step
{
    uint32_t registers;
    uint32_t places;
};

Step StepOf(const CIRScratch& ir)
{
    // Qwords go out one register of halves at a time, whatever the width, so that each message
    // covers eight channels.
    if (ir.width != 16 || ir.form == ScratchForm::Qwords)
        return {1, 1};
    // Sixteen 32-bit values come from two registers, sixteen 16-bit ones from a single register,
    // but both fill two places.
    return {ir.form == ScratchForm::Whole ? 2u : 1u, 2};
}

// Register i of the data in the form that scratch memory keeps.
void PutData(EmitContext& code, const CIRScratch& ir, uint32_t to, uint32_t i)
{
    const uint32_t from = ir.Source(1).reg + i;
    switch (ir.form) {
    case ScratchForm::Whole:
    case ScratchForm::Halves:
        code.SetUp(NativeOpcode::Move, NativeType::U32, ir.width)
            .Dst(code.Register(to))
            .Src(code.Register(from));
        break;
    case ScratchForm::Words:
    case ScratchForm::WideWords:
        MoveWords(code, to, kInLanes, from, kPacked);
        break;
    case ScratchForm::Qwords:
        // Register i of a pair stands for one half of all its eight values: i = 3 takes the upper
        // halves from registers 2 and 3.
        SplitQwords(code, to, from - i % 2, i % 2);
        break;
    }
}

void EmitSpill(EmitContext& code, const CIRScratch& ir)
{
    const uint32_t message = ir.Destination(0).reg;
    const Step step = StepOf(ir);
    uint32_t place = ir.Source(2).Immediate();

    CopyHeader(code, message);
    // The test covers the whole range at once, because all messages below share this header and it
    // may be moved only once.
    if (IsBeyondReach(code, place, ir.Source(1).span * ir.PlacesPerRegister()))
        place = MoveMemory(code, code.Register(message), place);
    for (uint32_t i = 0; i < ir.Source(1).span; i += step.registers, place += step.places) {
        const bool isQword = ir.form == ScratchForm::Qwords;
        // For 16 channels, registers 0 and 1 belong to the first eight, 2 and 3 to the next, and 4
        // begins again with the first. Initialize keeps the width of this form at 8 or more, so
        // the divisor is not 0.
        const uint32_t quarter = ir.channelGroup + (isQword ? i / 2 % (ir.width / 8) : 0);
        PutData(code, ir, message + code.emitter.GetIndicesPerRegister(), i);
        // A lone qword register has no channels that a mask could fit, so it is written whole.
        WritePlaces(code, message, step.places, place, quarter, ir.noMask || ir.IsLoneQword());
    }
}

} // namespace

ErrorCode CIRScratch::Initialize(const SIRArguments& arguments)
{
    const bool isFill = opcode == IROpcode::ScratchFill;
    if ((!isFill && opcode != IROpcode::ScratchSpill) || arguments.blockRegisters == 0)
        return Refused();
    const std::optional<ScratchForm> found = FindForm(arguments, width);
    if (!found)
        return Refused();
    form = *found;
    // The form has to be set by now, since IsLoneQword reads it, and the width must be final
    // before CountMessage sees it. A lone qword in 16-channel code thus gets a message of 2
    // registers, not 3.
    if (form == ScratchForm::Halves)
        width = 4;
    else if (width < 8 || IsLoneQword())
        width = 8;

    const uint32_t moved = arguments.blockRegisters;
    const uint32_t block = isFill ? CountUnpacked(form, moved) : CountMessage(form, width);
    // A fill has header and place, a spill the data between them. Only a fill can do without a
    // scratch destination.
    const ErrorCode status = InitOperands({.sources = static_cast<uint16_t>(isFill ? 2 : 3),
                                           .destinations = static_cast<uint8_t>(isFill + (block != 0))});
    if (!Ok(status))
        return status;
    Source(0).span = static_cast<uint8_t>(arguments.registers);
    if (block != 0)
        Destination(isFill).span = static_cast<uint8_t>(block);
    SIROperand& value = isFill ? static_cast<SIROperand&>(Destination(0)) : Source(1);
    value.span = static_cast<uint8_t>(moved);
    if (data == IRDataType::Bits16) {
        value.packing = Packing::Word;
        value.halfStride = true;
    }
    return status;
}

IRDataType CIRScratch::GetSourceDataType(uint32_t source) const
{
    return IsSpill() && source == 1 ? data : IRDataType::None;
}

IRDataType CIRScratch::GetDestinationDataType(uint32_t destination) const
{
    return IsFill() && destination == 0 ? data : IRDataType::None;
}

uint32_t CIRScratch::GetDestinationFootprint(uint32_t destination, uint32_t part) const
{
    // Fills read with the mask off, so they write their registers whole.
    if (form == ScratchForm::Words || IsFill()) // a disabled channel gets its old value back
        return Footprint::kWhole;
    return CIRMessage::GetDestinationFootprint(destination, part);
}

void CIRScratch::Emit(EmitContext& code)
{
    // Fills read whole registers whatever the width. A spill message holds two data registers at
    // most, which is enough for 16 channels; qwords go in groups of eight and may be wider.
    if (IsFill())
        EmitFill(code, *this);
    else if (code.Require(width <= 16 || form == ScratchForm::Qwords))
        EmitSpill(code, *this);
}

} // namespace OXA
