#include "passes/late/output_channels.h"

#include "ir/classes/message/render_target_write.h"
#include "ir/classes/message/sampler_request.h"
#include "ir/classes/message/sampling.h"

namespace OXA {

bool COutputChannelsPass::Visit(CIRInstruction& ir)
{
    if (ir.kind == IRKind::Sample && !IsSamplerRequest(ir.opcode) && As<CIRSample>(ir).sampling.goesToTarget)
        program.host->NoteOutputChannels(0, kAllComponents);
    if (ir.kind != IRKind::RenderTargetWrite)
        return false;
    const SRenderTargetValues values = RenderTargetValuesOf(ir.opcode);
    const uint32_t first = values.sourceAlpha + values.mask;
    uint8_t channels = 0;
    for (uint32_t i = 0; i < std::min<uint32_t>(values.colors, kChannelCount); ++i) {
        // A register that is only declared has no value.
        const SIRSource& color = ir.Source(first + i);
        const CIRInstruction* definition = DefinitionOf(color);
        if (definition && definition->kind == IRKind::RegisterSplit) // for a message of eight pixels
            definition = DefinitionOf(definition->Source(0));
        if (color.isImmediate || (definition && !definition->Has(IRTrait::Undefined)))
            channels |= values.colors == 1 ? kAllComponents : 1 << i;
    }
    program.host->NoteOutputChannels(As<CIRRenderTargetWrite>(ir).access.target, channels);
    return false;
}

} // namespace OXA
