#include "ir/message.h"

#include <algorithm>

namespace OXA {

bool CIRMessage::IsBatchCandidate() const
{
    return kind == IRKind::Sample || kind == IRKind::RenderTargetWrite;
}

uint32_t CIRMessage::GetMessageLengthPart(uint32_t part, uint32_t registers) const
{
    const uint32_t inFirst = std::min<uint32_t>(registers, Destination(PayloadDestination()).span);
    if (part == 0)
        return inFirst;
    return part == 1 && UsesSplitPayload() ? registers - inFirst : 0;
}

uint32_t CIRMessage::GetPayloadElementRegister(uint32_t index) const
{
    const SIRDestination& first = Destination(PayloadDestination());
    if (index < first.span || !UsesSplitPayload())
        return first.reg + index;
    return Destination(PayloadDestination() + 1).reg + index - first.span;
}

SIRTie CIRMessage::TieToWhole(uint32_t source, uint32_t offset, PackedFormat sent) const
{
    const SIRSource& operand = Source(source);
    if (operand.isImmediate || operand.elementSelected || operand.quadReplicated || operand.HasModifier() ||
        operand.element != 0 || operand.packing != sent.packing ||
        (sent.packing != Packing::Dword && operand.halfStride != sent.halfStride))
        return {};
    return {SIRTie::kOverlaps, source, offset};
}

bool CIRMessage::NeedsPayloadCopy(uint32_t first, uint32_t count) const
{
    if (!NeedsTiedSources())
        return count != 0;
    const uint32_t destination = PayloadDestination();
    const uint32_t inFirst = Destination(destination).span;
    for (uint32_t i = first; i < first + count; ++i) {
        const SIRTie tie = UsesSplitPayload() && i >= inFirst ? GetTiedRegister(destination + 1, i - inFirst)
                                                              : GetTiedRegister(destination, i);
        if (!tie || Source(tie.source).reg + tie.offset != GetPayloadElementRegister(i))
            return true;
    }
    return false;
}

uint32_t BatchOf(const CIRInstruction& ir)
{
    if (!ir.IsBatchCandidate())
        return 0;
    const auto& message = As<CIRMessage>(ir);
    return message.HasDynamicDescriptor() ? 0 : message.batch;
}

} // namespace OXA
