// Buffers read through the sampler, where the data port is slower: an offset names a vec4.
#include "ir/classes/alu/transfer/emitters.h"
#include "ir/emit/emit_message.h"

namespace OXA {
namespace {

// Loads buffer elements with sampler messages, for vertices in pairs or for 8 or 16 channels. The
// emitters put offsets into a payload, with a header where the instruction has one, and SendLoad
// builds the descriptor and returns the step so that the caller can name the destination.
// EmitSamplerVertexLoad sends one message for each result register, unless LoadFour can fetch four
// elements for both vertices with a single message and rearrange the response.
NativeStep SendLoad(EmitContext& code, const CIRTransfer& ir, const MessagePayload& payload,
                    SamplerLanes lanes, uint32_t response, bool isHalf = false)
{
    const ResourceBinding binding =
        FindResource(code, ir.GetResourceKind(), ir.access.resourceIndex, ir.access.resourceSlot);
    const MessageShape shape{payload.length, response, ir.GetHeaderRegisterCount() != 0};
    const uint32_t descriptor = code.Descriptors().BuildSamplerDescriptor(shape, lanes, SamplerMessage::Load,
                                                                          0, binding.index, isHalf);
    // A Vec4 message counts as 8 channels too, four for each of two vertices.
    const uint32_t channels = lanes == SamplerLanes::Lanes16 ? 16 : 8;
    return code.Send(MessageTarget::Sampler, CompleteDescriptor(code, ir, descriptor, binding), payload,
                     channels == 16 ? NativeType::U16 : NativeType::U32, channels);
}

// Four consecutive elements for each of two vertices: eight channels read one each, those of a vertex that is
// away nothing, for it has no offset. The response has their components apart.
void LoadFour(EmitContext& code, const CIRTransfer& ir)
{
    const NativeOperand result = code.Destination(0).Plain();
    // The response needs registers apart from the result, since the rearranging below writes
    // result registers while response registers are still to be read.
    const NativeOperand response = code.Destination(ir.DestinationCount() - 1).Plain();
    PutVertexOffsets(code, ir, result);
    // Dwords 0 and 4 hold the vertices' offsets a and b. Each pass writes dwords i and i + 4,
    // which ends in a, a+1, a+2, a+3, b, b+1, b+2, b+3.
    for (uint32_t i = 1; i < 4; ++i)
        code.SetUp(NativeOpcode::Add, NativeType::S32, 2)
            .Dst(result.At(i))
            .Src(result.Rows(8, 2, 4))
            .Src(Immediate(i))
            .Encoder()
            .SetDstHorzStride(4);
    SendLoad(code, ir, {result.reg, 1}, SamplerLanes::Lanes8, 4).Dst(response);
    // Turns components apart into whole vec4s: for component 1 of element 2, dwords 2 and 6 of
    // response register 1 go to dwords 1 and 5 of result register 2.
    for (uint32_t component = 0; component < 4; ++component)
        for (uint32_t element = 0; element < 4; ++element)
            code.SetUp(NativeOpcode::Move, NativeType::U32, 2)
                .Dst(result.Next(element).At(component))
                .Src(response.Next(component).At(element).Rows(8, 2, 4))
                .Encoder()
                .SetDstHorzStride(4);
}

} // namespace

void EmitSamplerVertexLoad(EmitContext& code, const CIRTransfer& ir)
{
    if (!code.Require(ir.width == 4 || ir.width == 8))
        return;
    const uint32_t perRegister = code.emitter.GetIndicesPerRegister();
    const uint32_t registers = ir.Destination(0).span / perRegister;
    const bool hasHeader = ir.GetHeaderRegisterCount() != 0;
    if (ir.width == 8 && registers == 4 && !hasHeader && !ir.access.pairedOffsets) {
        LoadFour(code, ir);
        return;
    }
    PayloadWriter payload(code, ir);
    if (hasHeader)
        payload.LeaveHeader();
    const NativeOperand offsets = payload.Take();
    PutVertexOffsets(code, ir, offsets);
    // Source(0) is read only after the offsets are written, so the payload must not lie over it;
    // RequiresDistinctDestination sees to that.
    if (hasHeader)
        payload.Header(code.Source(0));
    for (uint32_t i = 0; i < registers; ++i) {
        // The offsets are advanced in place, so each message depends on the steps before it and
        // the payload has to survive until the last one.
        if (i != 0)
            StepVertexOffsets(code, offsets);
        SendLoad(code, ir, payload.Registers(), SamplerLanes::Vec4, 1)
            .Dst(code.Destination(0, i * perRegister));
    }
}

// Four components for each channel.
void EmitSamplerLoad(EmitContext& code, const CIRTransfer& ir)
{
    const uint32_t channels = MessageChannels(ir);
    const SIRDestination& result = ir.Destination(0);
    if (!code.Require(channels >= 8 && (result.span == 4 || result.span == 8)))
        return;
    // Also the number of sources ahead of the offset: without a header the offset is source 0 and
    // its constant source 1, with one header register they are 1 and 2.
    const uint32_t hasHeader = ir.GetHeaderRegisterCount();
    PayloadWriter payload(code, ir);
    if (hasHeader)
        payload.LeaveHeader();
    code.Op(NativeOpcode::Add, NativeType::S32, channels)
        .Dst(payload.Take(channels / 8))
        .Src(hasHeader)
        .Src(Immediate(ir.Source(hasHeader + 1).Immediate()));
    if (hasHeader)
        payload.Header(code.Source(0));
    // Four dwords for each of 16 channels fill 8 registers; as words they fill 4.
    SendLoad(code, ir, payload.Registers(), channels == 16 ? SamplerLanes::Lanes16 : SamplerLanes::Lanes8,
             result.span, result.packing == Packing::Word)
        .Dst(0);
}

} // namespace OXA
