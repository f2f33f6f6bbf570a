/*
 * Lays out and emits the messages by which vec4 kernels write and read the data of their stage.
 * Operands come from one of two tables, chosen by whether the header takes one register or two;
 * plain writes, whose number of values varies, are sized in Initialize instead. Each emitter puts
 * the header first, adds the values if there are any, and only then describes the message, because
 * the descriptor contains the payload's length. With register pairs, patched writes and reads send
 * a changed header, and the ties and footprints take account of that.
 */
#include "ir/classes/message/stage_message.h"

#include "ir/emit/emit_message.h"
#include "ir/operand_layout.h"

#include <algorithm>

namespace OXA {
namespace {

// Destinations: what a read returns, the header as the message changed it, the payload. A write of
// several values has no row, because it takes any number of them.
constexpr SIROperandLayout kOperands[] = {
    {IROpcode::Vec4StageWritePatched, {2}, {1, 1}},
    {IROpcode::Vec4StageRead, {1, 1}, {1}},
    {IROpcode::Vec4StageIndirectWithResponse, {1, 1}, {1, 1}},
    {IROpcode::Vec4StageIndirect, {1}, {1, 1}},
};
static_assert(IsOrdered(kOperands));

// The same where two IR registers share a general one, and a header takes both.
constexpr SIROperandLayout kOperandsOfPairs[] = {
    {IROpcode::Vec4StageWritePatched, {2, 4}, {2, 1}},
    {IROpcode::Vec4StageRead, {2, 2, 2}, {2}},
    {IROpcode::Vec4StageIndirectWithResponse, {2, 2}, {2, 1}},
    {IROpcode::Vec4StageIndirect, {2}, {2, 1}},
};
static_assert(IsOrdered(kOperandsOfPairs));

// In general registers, with the header among them.
constexpr uint32_t kLongestMessage = 15;

uint32_t DescribeMessage(EmitContext& code, const CIRVec4StageMessage& ir, const PayloadWriter& payload,
                         StageDataOperation operation, uint32_t response = 0)
{
    // A message that ends the thread gets no answer, whatever the caller asks for. The payload
    // must be complete here, as Shape reports its length.
    const SStageAccess& access = ir.access;
    return code.Descriptors().BuildStageDataDescriptor(
        payload.Shape(access.endOfThread ? 0 : response, access.endOfThread), operation, access.offset,
        {
            .slot = access.isInterleaved && !code.emitter.HasRegisterPairs(),
            .descriptor = access.addsHeaderOffset,
            .sideEffect = access.releasesInput && operation == StageDataOperation::Vec4ReadPatched,
        });
}

NativeStep Send(PayloadWriter& payload, const MessageDescriptor& descriptor)
{
    return payload.Send(MessageTarget::StageData, descriptor, NativeType::U32, 8);
}

// A vec4 fills half a register, and the header says which half. Rows of the stage's data begin in the lower
// one.
NativeOperand PatchHeader(EmitContext& code, uint32_t destination)
{
    constexpr uint32_t kUpperHalf = 0x10000; // in dword 5
    const NativeOperand header = code.Destination(destination).Plain();
    // The copy is left out where the allocator gave both the same register. It has to come before
    // the And, which reads and writes the destination alone.
    if (code.ir.Destination(destination).reg != code.ir.Source(0).reg)
        code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(header).Src(0);
    const NativeOperand place = header.Element(5);
    // Only bit 16 is cleared: 0x10040 becomes 0x40, and the rest of the dword stays.
    code.SetUp(NativeOpcode::And, NativeType::U32, 1).Dst(place).Src(place).Src(Immediate(~kUpperHalf));
    return header;
}

void EmitStageWrite(EmitContext& code, const CIRVec4StageMessage& ir)
{
    const bool isPatched = ir.opcode == IROpcode::Vec4StageWritePatched;
    const std::span<const SIRSource> values = ir.Sources().subspan(1, ir.GetRegularSourceCount() - 1);
    // The payload takes one register for each value, so wider sources cannot be sent.
    if (!code.Require(std::ranges::all_of(values, [](const SIRSource& value) { return value.span == 1; })))
        return;

    PayloadWriter payload(code, ir);
    // The changed header is destination 0 of a patched write, and exists only with register pairs.
    // Other writes send source 0 as it is.
    payload.Header(isPatched && code.emitter.HasRegisterPairs() ? PatchHeader(code, 0) : code.Source(0));
    payload.AddSources(1, ir.GetRegularSourceCount());
    Send(payload,
         DescribeMessage(code, ir, payload,
                         isPatched ? StageDataOperation::Vec4WritePatched : StageDataOperation::Vec4Write))
        .NoMask(code.emitter.HasRegisterPairs());
}

void EmitStageRead(EmitContext& code, const CIRVec4StageMessage& ir)
{
    PayloadWriter payload(code, ir);
    // Destination 0 is the answer, so the changed header is destination 1 here. There are no
    // values to add.
    payload.Header(code.emitter.HasRegisterPairs() ? PatchHeader(code, 1) : code.Source(0));
    Send(payload, DescribeMessage(code, ir, payload, StageDataOperation::Vec4ReadPatched, 1)).Dst(0);
}

// Source 1 completes the descriptor.
void EmitStageIndirect(EmitContext& code, const CIRVec4StageMessage& ir, StageDataOperation operation,
                       uint32_t response)
{
    const bool returns = response != 0 && !ir.access.endOfThread;
    PayloadWriter payload(code, ir);
    payload.Header(code.Source(0));
    const uint32_t descriptor = code.Descriptors().BuildStageDataDescriptor(
        payload.Shape(returns, ir.access.endOfThread), operation, 0);
    // The descriptor must be in the address register before the message is sent. Or can set bits
    // but not clear them, so source 1 has to be 0 wherever the fixed part has its own value.
    code.Vec4SetUp(NativeOpcode::Or, NativeType::U32, 1)
        .Dst(code.Address())
        .Src(1)
        .Src(Immediate(descriptor));
    Send(payload, MessageDescriptor::InAddressRegister()).Dst(returns ? code.Destination(0) : code.Null());
}

} // namespace

ErrorCode CIRVec4StageMessage::Initialize(const SIRArguments& arguments)
{
    // One register, or two where a pair makes up a general one.
    const uint32_t header = arguments.registers;
    if (opcode != IROpcode::Vec4StageWrite)
        return LayOutOperands(header == 1 ? std::span(kOperands) : std::span(kOperandsOfPairs), 1, false);

    // This wraps around for 0 sources, which the next test refuses first. Of 15 registers the
    // header takes one, which leaves 14 values, or 28 with pairs.
    const uint32_t values = arguments.sources - 1;
    if (arguments.sources == 0 || values > (kLongestMessage - 1) * header)
        return Refused();
    const ErrorCode status =
        InitOperands({.sources = static_cast<uint16_t>(arguments.sources), .destinations = 1});
    if (!Ok(status))
        return status;
    for (SIRSource& source : Sources())
        source.span = 1;
    Source(0).span = static_cast<uint8_t>(header);
    // Values are rounded up to whole general registers. Five values with pairs need 3 and the
    // header 1, so the payload spans 4 * 2 = 8; without pairs it spans 6.
    const uint32_t registers = (values + header - 1) / header + 1;
    Destination(0).span = static_cast<uint8_t>(registers * header);
    return status;
}

bool CIRVec4StageMessage::PatchesHeader() const
{
    return Source(0).span == 2 &&
           (opcode == IROpcode::Vec4StageWritePatched || opcode == IROpcode::Vec4StageRead);
}

SIRTie CIRVec4StageMessage::GetTiedRegister(uint32_t destination, uint32_t offset) const
{
    const uint32_t header = Source(0).span;
    if (!IsScratchDestination(destination))
        return {};
    // A changed header is no copy of its source, which may have other users.
    if (offset < header)
        return PatchesHeader() ? SIRTie{} : SIRTie{SIRTie::kOverlaps, 0, offset};
    // With a header of two, offset 2 belongs to source 1 and offset 3 to source 2. Five values
    // leave offset 7 as padding, which has no source to tie to, and an immediate has no register.
    const uint32_t source = offset - header + 1;
    if (source >= GetRegularSourceCount() || Source(source).isImmediate)
        return {};
    return {SIRTie::kOverlaps, source, 0};
}

uint32_t CIRVec4StageMessage::GetDestinationFootprint(uint32_t destination, uint32_t part) const
{
    // The first registers of the payload are the header, which counts as written whole even when
    // the values behind it do not.
    const bool isHeader = IsScratchDestination(destination) && part < Source(0).span;
    return noMask || isHeader || channelGroup != 0 ? Footprint::kWhole : Footprint::kQuarter;
}

void CIRVec4StageMessage::Emit(EmitContext& code)
{
    switch (opcode) {
    case IROpcode::Vec4StageWrite:
    case IROpcode::Vec4StageWritePatched:
        EmitStageWrite(code, *this);
        break;
    case IROpcode::Vec4StageRead:
        EmitStageRead(code, *this);
        break;
    // The two indirect opcodes share an emitter and differ in their operation and in whether an
    // answer comes back.
    case IROpcode::Vec4StageIndirectWithResponse:
        EmitStageIndirect(code, *this, StageDataOperation::CounterIncrement, 1);
        break;
    case IROpcode::Vec4StageIndirect:
        EmitStageIndirect(code, *this, StageDataOperation::Unnamed4, 0);
        break;
    default:
        return code.Fail();
    }
}

} // namespace OXA
