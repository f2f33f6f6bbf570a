// The operands of transfers.
#include "ir/classes/alu/transfer/transfer.h"

#include "il_tokens.h"
#include "ir/operand_layout.h"
#include "support/opcode_table.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

// Opcodes whose operands follow from the opcode alone.
constexpr SIROperandLayout kRows[] = {
    {.opcodes = RegisterMove, .destinations = {kValue}, .sources = {kValue}},
    {.opcodes = FlagCopy, .extraSources = {1}, .extraDestinations = {1}},
    {.opcodes = FlagCopyPerChannel, .destinations = {kValue}, .extraSources = {1}, .extraDestinations = {1}},
    {.opcodes = {FlagToInteger, FlagRead}, .destinations = {kValue}, .extraSources = {1}},
    {.opcodes = FlagAndImmediate, .destinations = {kValue}, .sources = {kValue}, .extraSources = {1}},
    {.opcodes = NonZeroToFlag, .sources = {kValue}, .extraDestinations = {1}},
    {.opcodes = {FlagLoadWord, FlagLoadWordOrNot}, .sources = {1}, .extraDestinations = {1}},
    {.opcodes = FlagAndWords, .sources = {1, 1}, .extraDestinations = {1}},
    {.opcodes = ChannelIndex, .destinations = {kValue}},
    {.opcodes = {BroadcastElement, BroadcastQuad}, .destinations = {kValue}, .sources = {1}},
    {.opcodes = {UnpackByteLowest, UnpackWordHigh}, .destinations = {kValue}, .sources = {kValue}},
    {.opcodes = PackBytes, .destinations = {kValue}, .sources = SIRSpans::Same(8, kValue)},
    {.opcodes = PackWords, .destinations = {kValue}, .sources = SIRSpans::Same(4, kValue)},
    {.opcodes = KeepAlive, .sources = {kValue}},
    {.opcodes = TypedMove, .destinations = {kValue}, .sources = {kValue}},
    {.opcodes = EnabledChannelsToFlag, .extraDestinations = {1}},
    {.opcodes = AddressScatteredRead, .destinations = {kValue}, .sources = {Values(2)}},
    {.opcodes = FirstEnabledChannel, .destinations = {1}},
    {.opcodes = ChannelRead, .destinations = {1}, .sources = {kValue, 1}},
    {.opcodes = {RoundingModeTowardZero, SharedMemoryStateLoad}},
    {.opcodes = {DenormModeFlush, DenormModeKeep}, .sources = {1}},
    {.opcodes = {SamplePatternX, SamplePatternY}, .destinations = {2}},
    {.opcodes = ControlRegisterRead, .destinations = {1}},
    {.opcodes = ControlRegisterWrite, .sources = {1}},
    {.opcodes = {BarycentricsAtSampleNonPerspective, BarycentricsAtSamplePerspective},
     .destinations = {Values(2)},
     .sources = {1}},
};
// Rows follow the opcode order. Two opcodes in one row are the ends of a run, so UnpackByteLowest
// to UnpackWordHigh also covers the unpacks between them.
static_assert(IsOrdered(kRows));

enum class Header : uint8_t
{
    WithoutTable, // only for messages that do not go through the binding table
    Always,
};

// Steers GetDataPort and GetResourceKind; the layout of the operands does not depend on it.
enum class Port : uint8_t
{
    Buffers,
    Scratch,
    Surfaces,
    Sampler,
};

// A message reads its header, the sources given here, the address of its memory if it does not go
// through the binding table, and the run-time index into that table.
struct MessageLayout
{
    IROpcode opcode;
    Port port;
    Header header;
    // A first span without registers means that the message has no separate run-time offset.
    // GetReadAddress tests exactly that, so the order of these spans matters.
    SIRSpans sources;
    // Sized apart from the sources, since the two can differ: ScratchPairedOffsetWriteImmediate
    // reads one value but sends a further register ahead of it.
    SIRSpans payload; // behind the header
    // False for the scratch writes, which then get no response destination and an empty read
    // address.
    bool hasResponse = true;
};

// clang-format off
constexpr MessageLayout kMessages[] = {
    {BoundScatteredRead,                Port::Buffers,  Header::WithoutTable, {kValue, kNoRegister}, {kValue}},
    {BoundPairedOffsetRead,             Port::Buffers,  Header::WithoutTable, {kNoRegister, kNoRegister}, {kValue}},
    {BoundPairedOffsetReadVec4,         Port::Buffers,  Header::WithoutTable, {1, kNoRegister, kNoRegister}, {1}},
    {BoundBlockRead,                    Port::Buffers,  Header::Always,       {kNoRegister}, {}},
    {BoundBlockReadPrologue,            Port::Buffers,  Header::Always,       {kNoRegister}, {}},
    {ScratchScatteredRead,              Port::Scratch,  Header::Always,       {kValue, kNoRegister}, {kValue}},
    {ScratchPairedOffsetRead,           Port::Scratch,  Header::Always,       {kNoRegister}, {kValue}},
    {ScratchPairedOffsetReadIndexed,    Port::Scratch,  Header::Always,       {1, kNoRegister}, {1}},
    {ScratchScatteredWrite,             Port::Scratch,  Header::Always,       {kValue, kValue, kNoRegister}, {kValue, kValue}, false},
    {ScratchPairedOffsetWriteImmediate, Port::Scratch,  Header::Always,       {kValue, kNoRegister}, {1, kValue}, false},
    {ScratchPairedOffsetWrite,          Port::Scratch,  Header::Always,       {kValue, kValue, kNoRegister}, {kValue, kValue}, false},
    {AddressPairedOffsetRead,           Port::Surfaces, Header::Always,       {kNoRegister, kNoRegister}, {kValue}},
    {AddressPairedOffsetReadVec4,       Port::Surfaces, Header::Always,       {1, kNoRegister, kNoRegister}, {1}},
    {AddressBlockRead,                  Port::Surfaces, Header::Always,       {kNoRegister}, {}},
    {SamplerLoadVec4,                   Port::Sampler,  Header::WithoutTable, {1, kNoRegister, kNoRegister}, {kValue}},
    {SamplerLoad,                       Port::Sampler,  Header::WithoutTable, {kValue, kNoRegister}, {kValue}},
};
// clang-format on
static_assert(IsSortedByOpcode(kMessages));

} // namespace

// The form is stored before any operand exists, because the header and the trailing sources that
// LayOutMessage adds depend on it. Initialize makes the operands afterwards.
CIRTransfer::CIRTransfer(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments)
    : CIRMessage(home, IRKind::Transfer, opcode, width), form_{arguments.usesBindingTable,
                                                               arguments.dynamicIndex}
{
}

uint32_t CIRTransfer::GetHeaderRegisterCount() const
{
    const MessageLayout* message = FindRow<kMessages>(opcode);
    // Yields 0 or 1, from a bool. GetReadAddress uses it as the index of the first source behind
    // the header, which holds even at width 4, where that one header source spans two registers.
    // Opcodes outside kMessages give 0.
    return message && (message->header == Header::Always || !form_.usesBindingTable);
}

bool CIRTransfer::HasFixedLastSources() const
{
    return FindRow<kMessages>(opcode) || opcode == AddressScatteredRead ||
           opcode == BarycentricsAtSampleNonPerspective || opcode == BarycentricsAtSamplePerspective;
}

ILRegister CIRTransfer::GetResourceKind() const
{
    const MessageLayout* message = FindRow<kMessages>(opcode);
    // Every port but Scratch counts as a buffer here, the sampler's included. AddressScatteredRead
    // has no message row and is therefore named by itself.
    const bool isBuffer = message ? message->port != Port::Scratch : opcode == AddressScatteredRead;
    return isBuffer ? ILRegister::ConstantBuffer : ILRegister::None;
}

DataPortKind CIRTransfer::GetDataPort() const
{
    const MessageLayout* message = FindRow<kMessages>(opcode);
    // Opcodes without a message row fall back to the surface port.
    const Port port = message ? message->port : Port::Surfaces;
    if (port == Port::Surfaces)
        return DataPortKind::Surface;
    if (port != Port::Buffers)
        return DataPortKind::Memory;
    // Asked before the binding table, so on hardware with this workaround a buffer read takes the
    // read port in either form.
    if (home.hardware.Has(Workaround::MessagesThroughDataCache))
        return DataPortKind::ReadPort;
    return form_.usesBindingTable ? DataPortKind::BufferReadPort : DataPortKind::Memory;
}

SReadAddress CIRTransfer::GetReadAddress() const
{
    const MessageLayout* message = FindRow<kMessages>(opcode);
    if (!message || !message->hasResponse)
        return {};
    const bool hasOffset = message->sources.spans[0].Registers(1) != 0;
    // For AddressPairedOffsetReadVec4 the header is source 0, so first is 1, the offset is source
    // 1 and the position source 2. For AddressBlockRead, which has no offset, the position itself
    // is source 1.
    const uint32_t first = GetHeaderRegisterCount();
    // The pointers refer to the instruction's own sources. The index is taken from the very end,
    // which relies on LayOutMessage appending it after everything else.
    return {
        .resourceIndex = access.resourceIndex,
        .resourceSlot = access.resourceSlot,
        .offset = hasOffset ? &Source(first) : nullptr,
        .position = &Source(first + hasOffset),
        .component = access.component,
        .memory = form_.usesBindingTable ? nullptr : &Source(GetPayloadSourceIndex()),
        .index = form_.hasDynamicIndex ? &Source(SourceCount() - 1) : nullptr,
    };
}

ErrorCode CIRTransfer::LayOut(const SIROperandLayout& row, uint32_t registersPerValue)
{
    return LayOutOperands({&row, 1}, registersPerValue, false);
}

ErrorCode CIRTransfer::LayOutMessage(uint32_t registers)
{
    // The row is used without a null test, so callers must make sure that the opcode is a message.
    // Initialize and Widened both look it up first.
    const MessageLayout& message = *FindRow<kMessages>(opcode);
    // Kept before the division below. A SamplerLoad of 8 registers has a response of 8, while its
    // value-sized sources and payload take 2.
    const uint32_t response = registers;
    // Four components for each channel.
    if (opcode == SamplerLoad && registers >= 4)
        registers /= 4;
    // Four channels fill half a register, but a message takes whole ones.
    const uint32_t step = width == 4 ? 2 : 1;
    // At width 4 a count of 1 becomes 2 and 3 becomes 4; at other widths the step is 1 and counts
    // stay as they are.
    const auto roundUp = [step](uint32_t count) { return (count + step - 1) / step * step; };

    SIROperandLayout row{.opcodes = opcode};
    const auto append = [](SIRSpans& spans, SIRSpan span) { spans.spans[spans.count++] = span; };
    uint32_t payload = 0;
    // The header is both a source and the start of the payload, so the payload count begins with
    // its registers.
    if (GetHeaderRegisterCount() != 0) {
        append(row.sources, static_cast<int>(step));
        payload = step;
    }
    for (uint32_t i = 0; i < message.sources.count; ++i)
        append(row.sources, message.sources.spans[i]);
    // Sources end with the memory address, if no binding table is used, and then the run-time
    // index. GetReadAddress finds them by this order.
    if (!form_.usesBindingTable)
        append(row.sources, 1);
    if (form_.hasDynamicIndex)
        append(row.sources, 1);

    // Each part is rounded by itself. A ScratchScatteredWrite of one register per value at width 4
    // counts 2 for the header and 2 for each of its two values, 6 in all; at width 16 with two
    // registers per value it is 1 + 2 + 2 = 5.
    for (uint32_t i = 0; i < message.payload.count; ++i)
        payload += roundUp(message.payload.spans[i].Registers(registers));
    auxiliarySpan = static_cast<uint8_t>(payload);
    if (message.hasResponse)
        append(row.destinations, static_cast<int>(response));
    // The payload gets registers of its own as the last destination, behind the response. A write
    // has no response, so there the payload is destination 0.
    append(row.destinations, static_cast<int>(payload));
    return LayOut(row, registers);
}

// Headers stay as they are, and messages count what they carry.
RefPtr<CIRInstruction> CIRTransfer::Widened() const
{
    // Only messages need their own way, since their payload has to be counted anew; other
    // transfers widen as the base class does.
    if (!FindRow<kMessages>(opcode))
        return CIRMessage::Widened();
    RefPtr<CIRInstruction> created = Clone();
    if (!created)
        return {};
    auto& wide = As<CIRTransfer>(*created);
    // The width must change before the layout, which derives its rounding from it. Two registers
    // hold a 32-bit value of sixteen channels.
    wide.width = 16;
    if (!Ok(wide.LayOutMessage(2)))
        return {};
    // Taken over only once the wide operands exist. If the layout fails, the copy is dropped and
    // this instruction stays as it was.
    wide.TakeOperandsOf(*this);
    return created;
}

// Registers of a list that the creator names one by one, behind the first sources.
ErrorCode CIRTransfer::LayOutList(const SIROperandLayout& row, uint32_t registers, uint32_t count)
{
    const auto sources = static_cast<uint16_t>(row.sources.count + count);
    // The cast would wrap a total above 65535: 3 fixed sources and 65534 listed ones would become
    // 1. The comparison notices this and refuses before anything is allocated.
    if (sources != row.sources.count + count)
        return Refused();
    const ErrorCode status = InitOperands({.sources = sources, .destinations = 1});
    if (!Ok(status))
        return status;
    Destination(0).span = row.destinations.spans[0].Registers(registers);
    // The row's spans cover the first sources and each listed one takes a single register. An
    // AddressTableRead with 4 listed sources has 7, of which the last 4 span one register each.
    for (uint32_t i = 0; i < sources; ++i)
        Source(i).span = i < row.sources.count ? row.sources.spans[i].Registers(registers) : uint8_t{1};
    return status;
}

// Chooses among three ways to lay out operands: messages by kMessages, shapes that depend on the
// arguments or the width by the switch, and the rest by kRows. Messages must leave first, because
// kRows has no rows for them.
ErrorCode CIRTransfer::Initialize(const SIRArguments& arguments)
{
    const uint32_t registers = arguments.registers;
    const SIRSpan array = static_cast<int>(arguments.arrayRegisters);
    // They look at all channels to choose one.
    noMask = opcode == FirstEnabledChannel || opcode == ChannelRead;
    if (FindRow<kMessages>(opcode))
        return LayOutMessage(registers);

    SIROperandLayout row{.opcodes = opcode};
    switch (opcode) {
    case ChannelRead:
        // Narrower reads leave the switch and take their row from kRows. At 32 channels the value
        // comes as two sources, and a second destination of four registers gives room to join
        // them.
        if (width != 32)
            break;
        row.destinations = {1, 4}; // the halves side by side
        row.sources = {kValue, kValue, 1};
        return LayOut(row, registers);
    case RegisterArrayRead:
        row.destinations = {kValue};
        row.sources = {kValue, array};
        return LayOut(row, registers);
    case RegisterArrayWrite:
        row.destinations = {1};
        row.sources = {array, kValue, kValue};
        return LayOut(row, registers);
    case RegisterArrayReplace:
        row.destinations = {array};
        row.sources = {array, kValue, kValue};
        return LayOut(row, registers);
    case AddressTableRead:
        row.destinations = {1};
        row.sources = {1, array, kValue};
        return LayOutList(row, registers, arguments.sources);
    case AddressTableBuild:
        // No fixed sources here, so the listed registers start at source 0.
        row.destinations = {array};
        return LayOutList(row, registers, arguments.sources);
    default:
        break;
    }
    const ErrorCode status = LayOutOperands(kRows, registers, false);
    // Source 0 can be marked only after the layout succeeded, since that is what creates it.
    if (Ok(status) && opcode == BroadcastQuad)
        Source(0).quadReplicated = true;
    else if (Ok(status) && opcode == BroadcastElement)
        Source(0).elementSelected = true;
    return status;
}

} // namespace OXA
