// What programs ask of a resource beside its contents, for both paths.
#pragma once

#include "translate/common/sample_positions.h"
#include "translate/common/typed_surfaces.h"

namespace OXA {

// Answers the program's questions about a resource's size, mip levels and samples. Both handlers
// collect the answer in a new value, adjust it there component by component, and hand it to
// StoreMemoryResult at the end, which applies the swizzle of the resource's source. For sizes the
// sampler is asked first; then open components are cleared, samples are separated from layers,
// integers become floats, and reciprocals are taken last, because they need floats. Components
// that the hardware's answer leaves open must be cleared before the store, since the program's
// swizzle can name any of them.
template <class Operation>
void ClearComponents(Operation& op, uint32_t value, uint8_t components)
{
    // Limits the move to the components named, so that what the value already holds in the others
    // survives.
    op.WithComponents(components, [&] {
        // Zero has the same bits as an integer and as a float, so components cleared here are
        // right for queries of either type, whether or not a conversion follows.
        op.Op(IROpcode::Vec4Move).Dst({value, components, IRDataType::U32}).Src(IRValue::Immediate(0u));
    });
}

// Of lines and planes the sampler leaves the direction behind the last one open.
constexpr uint8_t OpenDirection(SHADER_RESOURCE_TYPE type)
{
    // A line has its length in x, so y is open; a plane has x and y, so z is open. A cube counts
    // as a plane here, since its size is that of a face. Any other shape gives None, and the
    // caller then keeps the sampler's answer as it came.
    switch (type) {
    case SHADER_RESOURCE_TYPE::Texture1D:
        return SShaderWriteMask::Y;
    case SHADER_RESOURCE_TYPE::Texture2D:
    case SHADER_RESOURCE_TYPE::Texture2DAlternate:
    case SHADER_RESOURCE_TYPE::TextureCube:
        return SShaderWriteMask::Z;
    default:
        return SShaderWriteMask::None;
    }
}

// Component w has the number of samples, which may lie among the layers in z.
template <class Operation>
void SeparateSamples(Operation& op, const MemoryOperand& memory, uint32_t sizes)
{
    using enum IROpcode;
    constexpr uint8_t kZ = SShaderWriteMask::Z, kW = SShaderWriteMask::W;
    // Takes the layout of the samples, of which two channels matter here: channel 0 is used as the
    // count itself when samples are named, channel 3 as a logarithm otherwise.
    const uint32_t samples = op.NewValue();
    LoadSampleLayout(op, memory, samples);
    // With named samples the count can be copied as it is, and z already holds layers alone, so
    // the shifts below must not run.
    if (HasNamedSamples(op, memory)) {
        op.WithComponents(kW, [&] {
            op.Op(Vec4Move).Dst({sizes, kW, IRDataType::U32}).Src(IRValue(samples).Channel(0));
        });
        return;
    }
    // This names a channel and does not copy it: the shifts below see what the addition has left
    // there. Until then the channel holds the logarithm plus one.
    const IRValue logarithm = IRValue(samples).Channel(3);
    // A worked case: channel 3 holds 3 and z holds 24. Adding ~0u, which is -1, leaves 2; w
    // becomes 1 << 2 = 4 samples, and z becomes 24 >> 2 = 6 layers. With 1 in the channel the
    // shift is 0, so w is 1 and z stays.
    op.WithComponents(kZ | kW, [&] {
        // Must come before both shifts, which use the reduced value.
        op.Op(Vec4AddS32).Dst({samples, kW}).Src(samples).Src(IRValue::Immediate(~0u));
        // The one that the next instruction shifts; it replaces what the sampler had put into w.
        op.Op(Vec4Move).Dst({sizes, kW, IRDataType::U32}).Src(IRValue::Immediate(1u));
        op.Op(Vec4ShiftLeft).Dst({sizes, kW}).Src(sizes).Src(logarithm);
        op.Op(Vec4ShiftRight).Dst({sizes, kZ}).Src(sizes).Src(logarithm);
    });
}

template <class Operation>
void TranslateResourceInfo(Operation& op)
{
    const ILOpcode opcode = op.il.GetHeader().opcode;
    const bool isBuffer = opcode == ILOpcode::BufferInfo;
    // A buffer's query has the resource as its first source. The other queries have the mip level
    // there, and the resource comes second.
    const uint32_t source = isBuffer ? 0 : 1;
    // Only a buffer may be found outside the binding table; the sampler request further down needs
    // a place in the table.
    const MemoryOperand memory = FindMemorySource(op.ir, op.setup, op.stage, op.il, source,
                                                  isBuffer ? MemoryPlace::Anywhere : MemoryPlace::InTable);
    // Without IR to write to, the work ends once the resource has been looked up. So the lookup
    // has to stay before this line, and whatever adds instructions after it.
    if (!op.ir)
        return;
    if (memory.HasAddress()) { // and nobody knows where the buffer ends
        const uint32_t size = op.NewValue();
        // The program is told a size of 0, in every component, so the swizzle of its source would
        // change nothing and is not applied.
        ClearComponents(op, size, kAllComponents);
        return StoreMemoryResult(op, size, SShaderSwizzle::XYZW);
    }
    const TextureShape shape = ShapeOf(memory.shape);
    SamplerRequest request(op, IROpcode::Vec4ResourceSize, DescribeSampling(op.setup, memory, shape));
    // The index is optional: it is there when the program adds a register to the place in the
    // table.
    request.SetTextureIndex(LoadMemoryIndex(op, memory));
    // Sizes are those of the mip level that the program names in its first source. A buffer has no
    // levels and no such source, so level 0 is asked for.
    request.Set(SamplerParameter::Level, isBuffer ? IRValue::Immediate(0u) : ReadMemorySource(op, 0));
    const uint32_t sizes = op.NewValue();
    request.Send(sizes);
    // None is zero, so shapes without an open direction add no instruction.
    if (const uint8_t open = OpenDirection(memory.shape))
        ClearComponents(op, sizes, open);

    const bool isReciprocal = opcode == ILOpcode::ResourceInfoReciprocal;
    // Only the multisample query of a UAV needs this; for other resources z and w stay as the
    // sampler gave them.
    if (opcode == ILOpcode::ResourceInfoMultisample && memory.kind == ILRegister::UAV)
        SeparateSamples(op, memory, sizes);
    // Converts all four components, so that the counts of layers and levels, too, reach the
    // program as floats. The remaining opcodes keep integers.
    if (opcode == ILOpcode::ResourceInfoFloat || isReciprocal)
        op.WithComponents(kAllComponents, [&] { op.Op(IROpcode::Vec4U32ToF32).Dst(sizes).Src(sizes); });
    if (isReciprocal) { // not the number of layers
        // Cubes and this kind of plane are set to two directions here, whatever the shape counts.
        const bool isPlane = shape.isCube || memory.shape == SHADER_RESOURCE_TYPE::Texture2DAlternate;
        // One bit for each direction, from x on: two give (1 << 2) - 1 = 3, which is x and y;
        // three give 7, which is x to z.
        const auto directions = static_cast<uint8_t>((1 << (isPlane ? 2 : shape.Directions())) - 1);
        if (memory.shape == SHADER_RESOURCE_TYPE::Buffer || directions == 0)
            op.Refuse();
        // A width of 256 becomes 1/256 = 0.00390625. Components outside the mask, such as w, keep
        // the plain number from the conversion above.
        op.WithComponents(directions, [&] {
            op.Op(IROpcode::Vec4Reciprocal).Dst({sizes, directions}).Src(sizes);
        });
    }
    // The one size of a buffer goes to every component.
    const SShaderSwizzle swizzle = op.il.GetSourceRegister(source).Swizzle();
    // The type stays U32 by default even when the value holds floats: the store then moves their
    // bits unchanged, unless the destination saturates, which makes it treat them as floats.
    StoreMemoryResult(op, sizes, isBuffer ? SShaderSwizzle(SShaderSwizzle::XXXX) : swizzle);
}

// The count is in x alone. The other components are set to zero, and x becomes a float if the
// opcode asks for one; then the swizzle of the source decides what each component of the
// destination gets. With 4 samples and the swizzle xyzw the program reads 4, 0, 0, 0.
template <class Operation>
void TranslateSampleCount(Operation& op)
{
    const uint32_t count = CountSamples(op);
    // Done before the store, as the swizzle may name y, z or w. The conversion below can leave
    // them out because zero is the same in both types.
    ClearComponents(op, count, SShaderWriteMask::Y | SShaderWriteMask::Z | SShaderWriteMask::W);
    if (op.il.GetHeader().opcode == ILOpcode::SampleInfoFloat)
        op.WithComponents(SShaderWriteMask::X, [&] {
            op.Op(IROpcode::Vec4U32ToF32).Dst({count, SShaderWriteMask::X}).Src(count);
        });
    StoreMemoryResult(op, count, op.il.GetSourceRegister(0).Swizzle());
}

} // namespace OXA
