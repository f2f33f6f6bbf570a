/*
 * Builds a sampler message whose parameters share the components of a few registers. Send looks up
 * the layout for the opcode and the hardware generation and refuses if there is none. ComponentsOf
 * then places the parameters of each source, and the message is emitted with its optional indices
 * before the header. The free functions prepare sampler indices, sampler places and a header that
 * carries the place of the states.
 */
#include "translate/vec4/sampler_request.h"

#include "ir/classes/alu/field_write.h"
#include "ir/program/vec4_contexts.h"
#include "translate/translator.h"
#include "translate/vec4/operands.h"

#include <bit>

namespace OXA {

// --- Samplers

uint32_t LoadSamplerIndex(Vec4Operation& op, const RegisterIndex& number)
{
    const uint32_t index = op.NewValue();
    ReadTableIndex(op, ILRegister::Sampler, number, index);
    return index;
}

uint32_t LoadSamplerPlace(Vec4Operation& op, const RegisterIndex& number)
{
    const uint32_t place = op.NewValue();
    ReadTableIndex(op, ILRegister::Resource, number, place);
    // Turns an index into a byte offset: if a sampler took 16 bytes, index 3 would become 48. The
    // shift holds only while kSamplerBytes is a power of two.
    op.Op(IROpcode::Vec4ShiftLeft)
        .NoMask()
        .Dst(place)
        .Src(place)
        .Src(IRValue::Immediate(static_cast<uint32_t>(std::countr_zero(CCompilerInput::kSamplerBytes))));
    return place;
}

IRValue DwordOf(const Vec4Operation&, uint32_t reg, uint32_t dword)
{
    // Dword 6, for example, is component 2 of the quad that starts at dword 4.
    return IRValue(reg, ReplicateSwizzle(dword % kChannelCount)).Quad(dword / kChannelCount * kChannelCount);
}

uint32_t MoveSamplerStates(Vec4Operation& op, uint32_t from, const IRValue& place, const IRValue& offset)
{
    constexpr SRegisterField kStates = {.dword = kSamplerStatesDword};
    const uint32_t states = op.NewValue(), header = op.NewValue();
    op.Op(IROpcode::Vec4AddS32)
        .NoMask()
        .Dst({states, kAllComponents, IRDataType::U32})
        .Src(place)
        .Src(offset);
    op.Op(IROpcode::FieldWriteRegister, {.registers = op.RegistersPerValue()})
        .NoMask()
        .Dst(header)
        .Src(from)
        .Src(states)
        .Set(&CIRFieldWrite::field, kStates);
    return header;
}

// --- Messages

SamplerRequest<Vec4Operation>::Components
SamplerRequest<Vec4Operation>::ComponentsOf(const Vec4SamplerForm& form, uint32_t source) const
{
    Components components;
    const auto count = std::min<uint32_t>(form.parameters.size(), form.payload.size() / 2);
    for (uint32_t i = 0; i < count; ++i) {
        const std::optional<IRValue>& value = parameters_[static_cast<size_t>(form.parameters[i])];
        if (value && !form.IsZero(i) && form.SourceAt(i) == source)
            components[form.ComponentAt(i)] = value;
    }
    // Units look for a layer behind the coordinates of lines and planes.
    const bool hasCoordinates = parameters_[static_cast<size_t>(SamplerParameter::U)].has_value();
    // A line gets its zero in component 1 and a plane in component 2, in place of whatever the
    // form put there.
    if (source == 0 && hasCoordinates && !sampling_.isArray && sampling_.coordinates < 3)
        components[sampling_.coordinates] = IRValue::Immediate(0u);
    return components;
}

void SamplerRequest<Vec4Operation>::Send(uint32_t into)
{
    const Vec4SamplerForm* form = FindVec4SamplerForm(opcode_, op_.setup.generation);
    if (!form)
        return op_.Refuse();
    std::array<IRValue, 4> sources = {0, 0, 0, 0};
    // Putting a source together may emit instructions of its own, so this has to be finished
    // before the message is created.
    for (uint32_t i = 0; i < form->sources; ++i)
        sources[i] = PutTogether(op_, ComponentsOf(*form, i));

    CIRStep step = op_.Op(opcode_, {.registers = op_.RegistersPerValue(), .sampling = &sampling_});
    step.Dst(into);
    for (uint32_t i = 0; i < form->sources; ++i)
        step.Src(sources[i]);
    if (textureIndex_)
        step.Src(*textureIndex_);
    if (samplerIndex_)
        step.Src(*samplerIndex_);
    step.Src(header_);
    // The result arrives as one run, while other steps read a value by its parts.
    op_.SplitParts(into);
}

} // namespace OXA
