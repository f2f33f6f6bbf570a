// Builds the payload of a sampler message, in the order that the unit takes, and sends it.
#include "ir/classes/message/sampling.h"

#include "ir/emit/emit_message.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kControlElement = 2; // of the header

ResourceBinding FindSurface(EmitContext& code, const CIRSample& ir)
{
    const SampledSurface surface = ir.IsVec4() ? SampledSurface::Resource : ir.Form()->surface;
    switch (surface) {
    case SampledSurface::RenderTarget:
        return {code.emitter.RenderTargetBinding(ir.sampling.slot)};
    case SampledSurface::Rasterizer:
        return {code.emitter.FirstRenderTargetBinding()};
    default:
        return FindResource(code, ir.sampling.resource, ir.sampling.number, ir.sampling.slot);
    }
}

// The descriptor, and the address register loaded where the run time completes it.
MessageDescriptor Describe(EmitContext& code, const CIRSample& ir, const MessageShape& shape,
                           SamplerLanes lanes, SamplerMessage message)
{
    const ResourceBinding binding = FindSurface(code, ir);
    const uint32_t descriptor = code.Descriptors().BuildSamplerDescriptor(
        shape, lanes, message, ir.sampling.sampler, binding.index, ir.ReturnsHalves());
    if (!ir.HasDynamicDescriptor())
        return ir.sampling.goesToTarget ? DescriptorInRegister(code, descriptor) : descriptor;
    const auto index = [&](bool isPresent, uint32_t source) {
        return isPresent ? code.Source(source).Plain().Element(0) : Immediate(0);
    };
    return DynamicDescriptor(code, descriptor, index(ir.sampling.hasResourceIndex, ir.ResourceIndexSource()),
                             binding.further, index(ir.sampling.hasSamplerIndex, ir.SamplerIndexSource()));
}

// What the end of a payload lacks counts as 0.
uint32_t CountSentParameters(const CIRSample& ir)
{
    uint32_t count = ir.ParameterCount();
    const auto isZero = [&ir](uint32_t i) {
        return ir.Source(i).isImmediate && ir.Source(i).Immediate() == 0;
    };
    while (count > ir.Form()->fewest && isZero(count - 1))
        --count;
    return count;
}

// A register of the payload: one move for each source that it takes components from.
void PutVec4Register(EmitContext& code, const CIRSample& ir, const NativeOperand& place, uint32_t first)
{
    const Vec4SamplerForm& form = *ir.Vec4Form();
    const uint32_t directions = ir.sampling.coordinates - ir.sampling.isArray;
    const auto put = [&](uint8_t mask, const NativeOperand& value) {
        if (mask != 0)
            code.Vec4SetUp(NativeOpcode::Move, NativeType::U32, ir.width).Dst(place.Masked(mask)).Src(value);
    };

    uint8_t zeros = 0, missing = 0;
    std::array<uint8_t, 4> masks{}, swizzles{};
    for (uint32_t i = 0; i < kVec4Letters / 2 && 2 * (first + i) < form.payload.size(); ++i) {
        const auto bit = static_cast<uint8_t>(1u << i);
        if (form.IsZero(first + i)) {
            zeros |= bit;
            continue;
        }
        const uint32_t source = form.SourceAt(first + i), component = form.ComponentAt(first + i);
        if (form.hasGradients && (source == 1 || source == 2) && component >= directions) {
            missing |= bit;
            continue;
        }
        masks[source] |= bit;
        swizzles[source] |=
            static_cast<uint8_t>(SwizzleComponent(ir.Source(source).swizzle, component) << 2 * i);
    }
    // Some chips read the gradients of directions that a texture lacks.
    if (missing != 0 && ir.home.hardware.Has(Workaround::Vec4PayloadZeroFill))
        zeros |= missing;
    put(zeros, Immediate(0));
    for (uint32_t source = 0; source < masks.size(); ++source) {
        if (masks[source] == 0)
            continue;
        NativeOperand value = code.Source(source);
        value.swizzle = swizzles[source];
        put(masks[source], value);
    }
}

} // namespace

void EmitSample(EmitContext& code, const CIRSample& ir)
{
    const SamplerForm& form = *ir.Form();
    const bool returns = !ir.sampling.goesToTarget;
    PayloadWriter payload(code, ir);
    payload.servesAllChannels = ir.sampling.servesNeighbours;
    if (ir.GetHeaderRegisterCount() != 0) {
        constexpr uint32_t kTargetShift = 24;
        const uint32_t target =
            ir.sampling.goesToTarget ? code.emitter.RenderTargetBinding(0) << kTargetShift : 0;
        payload.Header(code.Source(ir.HeaderSource()), kControlElement);
        payload.HeaderField(kControlElement, Immediate(ir.HeaderControl() | target));
    }
    const uint32_t count = CountSentParameters(ir);
    for (uint32_t i = 0; i < count; ++i)
        payload.Add(code.Source(i),
                    form.TakesInteger(form.parameters[i]) ? NativeType::U32 : NativeType::F32);

    const MessageShape shape = payload.Shape(returns ? ir.ResponseRegisters() : 0, ir.sampling.endsThread);
    const MessageDescriptor descriptor = Describe(
        code, ir, shape, ir.width == 16 ? SamplerLanes::Lanes16 : SamplerLanes::Lanes8, form.message);
    {
        NativeStep send = payload.Send(MessageTarget::Sampler, descriptor,
                                       ir.width == 16 ? NativeType::U16 : NativeType::U32, ir.width);
        if (ir.IsBatched())
            send.Thread(ThreadControl::KeepWithNext);
        if (returns)
            send.Dst(code.Destination(0).Plain());
        else
            send.Checked();
    }
    // A texel that the kernel writes, too, is read before anything goes on.
    if (ir.opcode == IROpcode::SampleLoadUav)
        code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(code.Null()).Src(code.Destination(0).Plain());
}

void EmitVec4Sample(EmitContext& code, const CIRSample& ir)
{
    const std::string_view letters = ir.Vec4Payload();
    PayloadWriter payload(code, ir);
    const uint32_t control = ir.HeaderControl();
    payload.Header(code.Source(ir.HeaderSource()), control != 0 ? kControlElement : kNoElement);
    if (control != 0)
        payload.HeaderField(kControlElement, Immediate(control));
    for (uint32_t first = 0; first < letters.size(); first += kVec4Letters) {
        const NativeOperand place = payload.Take();
        if (first != 0 || ir.width == 4 || ir.NeedsPayloadCopy(1, 1))
            PutVec4Register(code, ir, place, first / 2);
    }
    const MessageDescriptor descriptor =
        Describe(code, ir, payload.Shape(ir.ResponseRegisters()), SamplerLanes::Vec4, ir.Vec4Form()->message);
    code.Vec4Send(MessageTarget::Sampler, descriptor, payload.Registers(), 8)
        .Dst(code.Destination(0).Plain());
}

} // namespace OXA
