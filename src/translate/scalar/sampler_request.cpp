/*
 * Sends sampler messages for each half of the channels and hands back every colour component in
 * registers of its own. Send picks the half's parameters with ValuesOf, then calls SendPart
 * directly, or SendEighths where the message is too wide; that one cuts the values in two, calls
 * SendPart for both and joins the answers. ReturnStatus has to come before Send, since it changes
 * the description of the message and the length of its answer. The functions in front work out
 * sampler indices and headers that point to other states.
 */
#include "translate/scalar/sampler_request.h"

#include "ir/opcode_twins.h"
#include "ir/program/scalar_contexts.h"
#include "translate/scalar/operands.h"
#include "translate/translator.h"

#include <bit>

namespace OXA {
namespace {

constexpr uint32_t kRegisterDwords = 8, kRegisterBytes = 32;

// From a bit of the dword on.
uint32_t LoadShiftedIndex(ScalarOperation& op, const RegisterIndex& number, uint32_t bit)
{
    // The index is one number for the whole message, so it is shifted without the channel mask: it
    // must be right even if the first channels are off.
    const uint32_t index = op.context.translated.Take(1);
    LoadTableIndex(op, number, index);
    op.ir.Op(IROpcode::ScalarShiftLeft, kRegisterDwords)
        .NoMask()
        .Dst(index)
        .Src(index)
        .Src(IRValue::Immediate(bit));
    return index;
}

} // namespace

// --- Samplers

uint32_t LoadSamplerIndex(ScalarOperation& op, const RegisterIndex& number)
{
    // Headers count in pairs of states; a descriptor has the index in bits of its own.
    return LoadShiftedIndex(op, number, op.stage.HasIndexedHighSamplers() ? 5 : kSamplerBit);
}

uint32_t LoadSamplerPlace(ScalarOperation& op, const RegisterIndex& number)
{
    // The shift stands for a multiplication by the size of a state, which is exact only for a
    // power of two: with 16 bytes it would be 4, and index 3 would give 48.
    return LoadShiftedIndex(op, number, std::countr_zero(CCompilerInput::kSamplerBytes));
}

IRValue DwordOf(const ScalarOperation&, uint32_t reg, uint32_t dword) { return IRValue(reg).Element(dword); }

uint32_t MoveSamplerStates(ScalarOperation& op, uint32_t from, const IRValue& place, const IRValue& offset)
{
    const uint32_t header = op.context.translated.Take(1);
    IRValue states = place;
    // An immediate keeps its number in reg, so the addition is left out for a constant zero only.
    // A register that happens to have number 0 is still added.
    if (!offset.isImmediate || offset.reg != 0) {
        states = op.context.translated.Take(1);
        op.ir.Op(IROpcode::ScalarAddU32, kRegisterDwords).NoMask().Dst(states.reg).Src(place).Src(offset);
    }
    // The new header is a copy of the old one with a single dword replaced; other messages can go
    // on using the old one.
    op.ir.Op(IROpcode::ScalarInsertElement, kRegisterDwords)
        .NoMask()
        .Dst(header)
        .Src(from)
        .Src(IRValue::Immediate(kSamplerStatesDword))
        .Src(states);
    return header;
}

// --- Messages

SamplerRequest<ScalarOperation>::SamplerRequest(ScalarOperation& op, IROpcode opcode,
                                                const Sampling& sampling)
    : SamplerRequestBase(op, ScalarTwinOf(opcode), sampling), batch_(++op.stage.counters.samplerRequests)
{
}

void SamplerRequest<ScalarOperation>::ReturnStatus(uint32_t into)
{
    // Both are needed: the first makes SendPart take one register more for the answer, the second
    // tells the message to fill it.
    status_ = into;
    sampling_.returnsStatus = true;
}

void SamplerRequest<ScalarOperation>::Send(uint32_t into)
{
    // Decided once, from all that the sampling says, so that both halves go out in the same way.
    const bool fits = op_.setup.simdMode <= WidestSample(opcode_, op_.setup.generation, sampling_);
    for (uint32_t half = 0; half < op_.HalfCount(); ++half) {
        const uint8_t group = op_.ChannelGroup(half);
        Components components;
        for (uint32_t c = 0; c < kChannelCount; ++c)
            components[c] = op_.RegisterOf(into, c, half);
        const uint32_t mapped = fits ? SendPart(ValuesOf(half), op_.setup.simdMode, group, components)
                                     : SendEighths(ValuesOf(half), group, components);
        // Each half fills its own word of the flag, so after the loop one flag covers all
        // channels.
        if (ReturnsMask())
            op_.One(IROpcode::FlagLoadWord, half)
                .Src(mapped)
                .ExtraDst(op_.context.flags(op_.Flag(), 0, half));
    }
    if (status_)
        op_.WithComponents(SShaderWriteMask::X, [&] {
            // All ones first, then the select keeps them where the flag is set and puts 0
            // elsewhere.
            const IRTarget status(*status_, SShaderWriteMask::X, IRDataType::U32);
            op_.Op(IROpcode::Vec4Move).Dst(status).Src(IRValue::Immediate(~0u));
            op_.Select(status, *status_, IRValue::Immediate(0u), op_.Flag());
        });
}

SamplerRequest<ScalarOperation>::Values SamplerRequest<ScalarOperation>::ValuesOf(uint32_t half) const
{
    Values values;
    for (size_t i = 0; i < values.size(); ++i) {
        if (!parameters_[i] || !sampling_.HasParameter(static_cast<SamplerParameter>(i)))
            continue;
        IRValue value = *parameters_[i];
        // The swizzle is resolved into a register number here and then reset, or it would be
        // applied a second time. Immediates are the same for both halves and pass as they are.
        if (!value.isImmediate) {
            value.reg = op_.RegisterOf(value.reg, SwizzleComponent(value.swizzle, 0), half);
            value.swizzle = kIdentitySwizzle;
        }
        values[i] = value;
    }
    return values;
}

uint32_t SamplerRequest<ScalarOperation>::SendEighths(const Values& values, uint8_t group,
                                                      const Components& into)
{
    // Both start as full copies, so that immediates and absent parameters need no splitting.
    Values valuesOf[2] = {values, values};
    Components components[2];
    // If neighbours are served, the values of channels that are off matter too and must be split
    // along with the rest. The old setting returns before the messages are sent.
    const bool wasForAll = std::exchange(op_.ir.noMask, op_.ir.noMask || sampling_.servesNeighbours);
    for (size_t i = 0; i < values.size(); ++i) {
        if (!values[i] || values[i]->isImmediate)
            continue;
        const std::array<uint32_t, 2> eighths = op_.SplitEighths(values[i]->reg, group);
        for (uint32_t eighth = 0; eighth < 2; ++eighth)
            valuesOf[eighth][i]->reg = eighths[eighth];
    }
    op_.ir.noMask = wasForAll;
    uint32_t mapped[2];
    for (uint8_t i = 0; i < 2; ++i) {
        for (uint32_t& component : components[i])
            component = op_.context.translated.Take(1);
        // Groups count in eights: a half that starts at group 2 sends its parts as groups 2 and 3.
        mapped[i] = SendPart(valuesOf[i], 8, static_cast<uint8_t>(group + i), components[i]);
    }
    for (uint32_t c = 0; c < kChannelCount; ++c)
        op_.JoinEighths(into[c], {components[0][c], components[1][c]}, group);
    if (!ReturnsMask())
        return 0;
    // The second mask moves above the first: 0x0F and 0xF0 join to 0xF00F. This needs the first to
    // have nothing above bit 7.
    const uint32_t joined = op_.context.translated.Take(1);
    op_.ir.Op(IROpcode::ScalarShiftLeft, kRegisterDwords)
        .NoMask()
        .Dst(joined)
        .Src(mapped[1])
        .Src(IRValue::Immediate(8u));
    op_.ir.Op(IROpcode::ScalarOr, kRegisterDwords).NoMask().Dst(joined).Src(joined).Src(mapped[0]);
    return joined;
}

uint32_t SamplerRequest<ScalarOperation>::SendPart(const Values& values, uint32_t width, uint8_t group,
                                                   const Components& into)
{
    // With four components, 16 channels take two registers each and eight in all, and a mask makes
    // it nine; 8 channels take four or five.
    const uint32_t registers = width / 8;
    const uint32_t texel = kChannelCount * registers;
    uint32_t answer = op_.context.translated.Take(texel + ReturnsMask());
    CIRStep step = op_.ir.Op(opcode_, width, {.registers = registers, .sampling = &sampling_});
    // Without an instruction there is nothing to split, and the components stay unwritten.
    if (!step.Get())
        return 0;
    step.ChannelGroup(group).Dst(answer);
    auto& message = As<CIRSample>(*step.Get());
    // All messages of one request carry the same number.
    message.batch = batch_;
    // The form of the message sets the order. A missing parameter still takes up its place, or
    // those behind it would slip forward.
    for (uint32_t i = 0; i < message.ParameterCount(); ++i)
        if (const auto& value = values[static_cast<size_t>(message.Form()->parameters[i])])
            step.Src(*value);
        else
            step.SkipSrc();
    // These follow the parameters in a fixed order, but take no place when they are absent.
    if (textureIndex_)
        step.Src(*textureIndex_);
    if (samplerIndex_)
        step.Src(*samplerIndex_);
    if (message.GetHeaderRegisterCount() != 0)
        step.Src(header_);

    uint32_t mapped = 0;
    if (ReturnsMask()) { // behind the texel
        // Kept because answer is replaced below, while both copies read from the full block.
        const uint32_t whole = answer;
        const auto take = [&](uint32_t first, uint32_t count, uint32_t channels) {
            const uint32_t part = op_.context.translated.Take(count);
            CIRStep copy = op_.ir.Op(IROpcode::RegisterBlockCopy, channels,
                                     {.blockRegisters = count, .arrayRegisters = texel + 1});
            // The offset is in bytes: behind eight registers of texel the mask starts at 256.
            copy.Dst(part).Src(IRValue::Immediate(first * kRegisterBytes)).Src(whole);
            return std::pair(part, copy);
        };
        // The mask is one register for all channels and is copied whole; the texel follows the
        // channels of its group.
        auto [status, statusCopy] = take(texel, 1, kRegisterDwords);
        statusCopy.NoMask();
        mapped = status;
        auto [components, copy] = take(0, texel, width);
        copy.ChannelGroup(group);
        answer = components;
    }
    // From here on the answer has exactly the registers of the texel, with or without a mask.
    CIRStep split =
        op_.ir.Op(IROpcode::RegisterSplit, width, {.registers = registers, .parts = kChannelCount});
    split.ChannelGroup(group).Src(answer);
    for (const uint32_t component : into)
        split.Dst(component);
    return mapped;
}

} // namespace OXA
