#include "ir/message.h"

namespace OXA {

bool CIRMessage::IsBatchCandidate() const
{
    return kind == IRKind::Sample || kind == IRKind::RenderTargetWrite;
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
    for (uint32_t i = first; i < first + count; ++i) {
        const SIRTie tie = GetTiedRegister(PayloadDestination(), i);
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
