/*
 * Sets up, ties and emits the messages that carry scalar-path data between a kernel and its stage,
 * eight objects at a time. Initialize keeps the access and sizes the payload from it, the ties ask
 * for sources to sit in the payload already, and Emit gathers and sends them. Both Initialize and
 * Emit take the length from PayloadRegisters, so the registers reserved and the registers sent
 * agree.
 */
#include "ir/classes/message/scalar_stage_message.h"

#include "ir/emit/emit_message.h"
#include "ir/values/folding.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kObjects = 8; // that an instruction serves
constexpr uint32_t kLongestMessage = 15;

} // namespace

// Writes that begin with an even row fill two rows, whatever they carry.
uint32_t CIRScalarStageMessage::PayloadRegisters() const
{
    // Five sources at row 2, the handles and four components, give max(5, 1 + 0 + 8) = 9
    // registers.
    constexpr uint32_t kTwoRows = 8;
    const uint32_t registers = GetRegularSourceCount();
    const bool fillsRows = opcode == IROpcode::ScalarStageWrite && access.row % 2 == 0 && !access.addsRows;
    return fillsRows ? std::max(registers, 1 + access.choosesComponents + kTwoRows) : registers;
}

ErrorCode CIRScalarStageMessage::Initialize(const SIRArguments& arguments)
{
    if (arguments.stage)
        access = *arguments.stage;
    const bool isRead = opcode == IROpcode::ScalarStageRead;
    const uint32_t fixed = 1u + access.addsRows + access.choosesComponents;
    // Padding reaches 1 + 1 + 8 = 10 registers at most, so a payload of up to 15 sources stays
    // within the limit.
    if (width != kObjects || arguments.sources < fixed || arguments.sources > kLongestMessage ||
        (isRead && (access.choosesComponents || arguments.sources != fixed)))
        return Refused();
    const ErrorCode status = InitOperands({.sources = static_cast<uint16_t>(arguments.sources),
                                           .destinations = static_cast<uint8_t>(1 + isRead)});
    if (!Ok(status))
        return status;
    for (SIRSource& source : Sources())
        source.span = 1;
    if (isRead)
        Destination(0).span = static_cast<uint8_t>(arguments.blockRegisters);
    // Index 0 for a write, 1 for a read, whose answer comes first. PayloadRegisters needs the
    // access and the operands in place.
    Destination(isRead).span = static_cast<uint8_t>(PayloadRegisters());
    return status;
}

bool CIRScalarStageMessage::IsEquivalentTo(const CIRInstruction& other) const
{
    const auto& message = As<CIRScalarStageMessage>(other);
    return access == message.access && accessVersion == message.accessVersion;
}

SIRTie CIRScalarStageMessage::GetTiedRegister(uint32_t destination, uint32_t offset) const
{
    // Sources span one register each, so payload register n ties to source n; the padding behind
    // them has no tie.
    return IsScratchDestination(destination) && offset < GetRegularSourceCount() ? TieToWhole(offset, 0)
                                                                                 : SIRTie{};
}

ErrorCode CIRScalarStageMessage::Fold(SIRFolding& folding)
{
    for (uint32_t i = 0; i < GetRegularSourceCount(); ++i)
        FoldSource(*this, i, folding);
    return ErrorCode::Success;
}

void CIRScalarStageMessage::Emit(EmitContext& code)
{
    const bool isRead = opcode == IROpcode::ScalarStageRead;
    PayloadWriter payload(code, *this);
    payload.AddSources(0, GetRegularSourceCount());
    // The padding must be counted before Shape is taken, or the descriptor would give the shorter
    // length.
    payload.Take(PayloadRegisters() - payload.Length());
    const uint32_t descriptor = code.Descriptors().BuildStageDataDescriptor(
        payload.Shape(isRead ? Destination(0).span : 0, access.endOfThread),
        isRead ? StageDataOperation::ScalarRead : StageDataOperation::ScalarWrite, access.row,
        {.slot = access.choosesComponents, .descriptor = access.addsRows});
    NativeStep send = payload.Send(MessageTarget::StageData, descriptor, NativeType::U32, kObjects);
    send.Dst(isRead ? code.Destination(0).Plain() : code.Null());
}

} // namespace OXA
