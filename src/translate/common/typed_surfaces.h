// Textures and buffers with a format, at whole coordinates, for both paths.
#pragma once

#include "translate/common/mapping_status.h"
#include "translate/common/texels.h"
#include "translate/translator.h"

#include <utility>

namespace OXA {

// What the sampler knows of the samples of a texel: component w has the logarithm of their number, and one
// more.
template <class Operation>
void LoadSampleLayout(Operation& op, const MemoryOperand& memory, uint32_t into)
{
    SamplerRequest question(op, IROpcode::Vec4SampleLayout, DescribeSampling(op.setup, memory, {}));
    question.SetTextureIndex(LoadMemoryIndex(op, memory));
    question.Send(into);
}

// Nothing for what has no texels.
inline SurfaceAddress AddressOfTexels(SHADER_RESOURCE_TYPE shape)
{
    // The address has as many coordinates as the shape needs, with the layer as the last one. An
    // array of lines is therefore addressed like a plane, with its layer in y.
    switch (shape) {
    case SHADER_RESOURCE_TYPE::Buffer:
    case SHADER_RESOURCE_TYPE::Texture1D:
        return SurfaceAddress::Typed1D;
    case SHADER_RESOURCE_TYPE::Texture1DArray:
    case SHADER_RESOURCE_TYPE::Texture2D:
        return SurfaceAddress::Typed2D;
    case SHADER_RESOURCE_TYPE::Texture2DArray:
    case SHADER_RESOURCE_TYPE::Texture3D:
    case SHADER_RESOURCE_TYPE::TextureCube: // faces are layers
    case SHADER_RESOURCE_TYPE::TextureCubeArray:
        return SurfaceAddress::Typed3D;
    default:
        return SurfaceAddress::Nothing;
    }
}

// What a message has to read for some components of the value.
inline uint8_t FieldsFor(const SurfaceFormat& format, uint8_t components)
{
    switch (format.fields) {
    case TexelFields::Separate:
        // Components that the format lacks are not read, since ConvertTexel fills them: asking for
        // xyzw of a format with two components reads x and y.
        return components & ((1 << format.components) - 1);
    case TexelFields::Packed:
        // Four fields of 8 bits fit one dword, four of 16 bits need two.
        return format.components * format.bits > 32 ? SShaderWriteMask::XY : SShaderWriteMask::X;
    case TexelFields::Word:
        return SShaderWriteMask::X;
    default:
        return kAllComponents;
    }
}

// Whether messages name the sample that they reach. Otherwise each has layers of its own: surfaces have to be
// bound for one or the other.
template <class Operation>
bool HasNamedSamples(Operation& op, const MemoryOperand& memory)
{
    if (op.stage.HasSampledUAV(memory.number))
        return true;
    // Records the surface as one whose samples are layers. An index that is known only when the
    // program runs may reach any surface, so it marks all of them. Numbers share bits modulo 32:
    // 35 sets bit 3.
    op.stage.counters.layeredUAVs |= memory.index ? ~0u : 1u << memory.number % 32;
    return false;
}

template <class Operation>
IRValue LayerOfSample(Operation& op, const MemoryOperand& memory, const IRValue& layer, const IRValue& sample)
{
    using enum IROpcode;
    // Without an array there is one layer of the texture, so the sample number is the layer. The
    // layer that the caller passed is not looked at.
    if (memory.shape == SHADER_RESOURCE_TYPE::Texture2D)
        return sample;
    const uint32_t into = op.NewValue();
    LoadSampleLayout(op, memory, into);
    op.WithComponents(SShaderWriteMask::W, [&] {
        const IRTarget target(into, SShaderWriteMask::W);
        // Component w has the logarithm plus one, so 1 is taken off before it serves as a shift.
        // With 4 samples w is 3 and the shift 2: sample 3 of layer 5 is at 5 * 4 + 3 = 23.
        op.Op(Vec4AddS32).Dst(target).Src(into).Src(IRValue::Immediate(~0u));
        op.Op(Vec4ShiftLeft).Dst(target).Src(layer).Src(into);
        op.Op(Vec4AddS32).Dst(target).Src(into).Src(sample);
    });
    return IRValue(into).Channel(3);
}

template <class Operation>
void ReadTexel(Operation& op, const MemoryOperand& memory, MemoryRequest& request, uint32_t texel)
{
    using enum IROpcode;
    const std::optional<SurfaceFormat> format = FindSurfaceFormat(memory.format, op.setup.generation);
    // A format that was declared but is not in the table is refused. One that was not declared is
    // read as it is, without a conversion.
    if (memory.format != SURFACE_FORMAT::Undeclared && !format)
        return op.Refuse();
    if (!format || format->value == TexelValue::AsRead)
        return ReadMemory(op, memory, request, texel);

    // From here on the request asks for the fields that the message has to read, while the
    // components that the program wants are kept for the conversion at the end.
    const uint8_t components = std::exchange(request.components, FieldsFor(*format, request.components));
    const uint32_t fields = op.NewValue();
    switch (format->fields) {
    case TexelFields::Halves:
        ReadMemory(op, memory, request, fields);
        op.WithComponents(kAllComponents, [&] { JoinTexelHalves(op, fields, texel, 0); });
        break;
    // Both reads go to neighbours in a row: x = 5 becomes texels 10 and 11. The first gives x and
    // y of the result, the second z and w.
    case TexelFields::Wide: { // twice as many texels in a row
        const IRTarget half(op.NewValue(), SShaderWriteMask::X);
        op.WithComponents(SShaderWriteMask::X, [&] {
            op.Op(Vec4ShiftLeft).Dst(half).Src(request.sources[0]).Src(IRValue::Immediate(1u));
        });
        // The request names the register, not its value, so adding 1 to that register is enough to
        // move the second read along.
        request.sources[0] = half.reg;
        for (uint32_t i : {0, 1}) {
            if (i != 0)
                op.WithComponents(SShaderWriteMask::X, [&] {
                    op.Op(Vec4AddS32).Dst(half).Src(half.reg).Src(IRValue::Immediate(1u));
                });
            // The same temporary serves both reads, which works because the halves of the first
            // are joined before the second is sent.
            ReadMemory(op, memory, request, fields);
            op.WithComponents(kAllComponents, [&] { JoinTexelHalves(op, fields, texel, 2 * i); });
        }
        break;
    }
    default:
        ReadMemory(op, memory, request, texel);
        break;
    }
    op.WithComponents(components, [&] { ConvertTexel(op, *format, texel); });
}

// The coordinates of source 0, as sources of the request. An operation on single samples has the sample in
// its last source.
template <class Operation>
SurfaceAddress AddTexelPlace(Operation& op, const MemoryOperand& memory, MemoryRequest& request,
                             bool hasSample)
{
    const SurfaceAddress address = AddressOfTexels(memory.shape);
    const uint32_t count = FormOf(address).sources;
    // Only typed surfaces of the program's unordered accesses, whose shape has coordinates, are
    // handled here. AddressOfTexels answers Nothing for the other shapes.
    if (memory.kind != ILRegister::UAV || !memory.HasFormat() || memory.HasAddress() || count == 0)
        op.Refuse();
    // Loads just the coordinates that the address has: two of them give the mask 3, for x and y.
    const IRValue place = ReadMemorySource(op, 0, static_cast<uint8_t>((1 << count) - 1));
    if (!hasSample) {
        for (uint32_t i = 0; i < count; ++i)
            request.Add(place.Channel(i));
        // Some chips look for the layers of lines where planes have theirs, too.
        const bool isLine = Operation::kIsVec4 && memory.shape == SHADER_RESOURCE_TYPE::Texture1DArray;
        // On such chips the layer, which is in y, is sent again as z, and the address has to
        // become one of three coordinates to match the added source.
        if (!isLine || !op.setup.hardware.Has(Workaround::ArrayIndexAlsoInZ))
            return address;
        request.Add(place.Channel(1));
        return SurfaceAddress::Typed3D;
    }

    const bool isArray = memory.shape == SHADER_RESOURCE_TYPE::Texture2DArray;
    if (!isArray && memory.shape != SHADER_RESOURCE_TYPE::Texture2D)
        op.Refuse();
    const IRValue sample = ReadMemorySource(op, op.SourceCount() - 1).Channel(0);
    // Named samples go in front of the coordinates, and the address returned has to fit that
    // order.
    if (HasNamedSamples(op, memory)) {
        request.Add(sample);
        for (uint32_t i = 0; i < count; ++i)
            request.Add(place.Channel(i));
        return isArray ? SurfaceAddress::Multisample2DArray : SurfaceAddress::Multisample2D;
    }
    // Here the sample is folded into the layer, so the message has x, y and one layer. For a
    // texture without layers, component 2 of the place was not loaded, but LayerOfSample returns
    // before it uses it.
    request.Add(place.Channel(0));
    request.Add(place.Channel(1));
    request.Add(LayerOfSample(op, memory, place.Channel(2), sample));
    return SurfaceAddress::Typed3D;
}

template <class Operation>
void TranslateTexelLoad(Operation& op)
{
    const SShaderSwizzle swizzle = op.il.GetSourceRegister(1).Swizzle();
    const MemoryOperand memory = FindMemorySource(op.ir, op.setup, op.stage, op.il, 1);
    // AddressOfTexels would accept cubes as layers, so loads from them have to be turned away
    // here.
    if (memory.shape == SHADER_RESOURCE_TYPE::TextureCube ||
        memory.shape == SHADER_RESOURCE_TYPE::TextureCubeArray)
        op.Refuse();
    MemoryRequest request{.components = ComponentsOfResult(op.il, swizzle)};
    const bool hasSample = op.il.GetHeader().opcode == ILOpcode::LoadUavMultisample;
    // AddTexelPlace fills in the sources of the request and tells which address they form, and the
    // opcode is chosen from that. Changing one without the other makes a message whose sources do
    // not fit its opcode.
    request.opcode = ReadMessageAt(op.setup, memory, AddTexelPlace(op, memory, request, hasSample));
    const uint32_t texel = op.NewValue();
    // The status is asked with the coordinates from source 0, not with those in the request, which
    // ReadTexel may change. 0 stands for a load that returns no status.
    const uint32_t isMapped = op.il.GetHeader().returnsMappingStatus
                                  ? AskIfMapped(op, memory, ReadMemorySource(op, 0, kAllComponents))
                                  : 0;
    ReadTexel(op, memory, request, texel);
    // The texel is still in the order of its format here, and the program's swizzle goes along
    // with it to the store.
    StoreMemoryResult(op, texel, swizzle, isMapped);
}

template <class Operation>
void TranslateTexelStore(Operation& op)
{
    using enum SurfaceAddress;
    const ILOpcode opcode = op.il.GetHeader().opcode;
    const MemoryOperand memory = FindMemoryDestination(op.ir, op.setup, op.stage, op.il, 0);
    MemoryRequest request;
    SurfaceAddress address = AddTexelPlace(op, memory, request, opcode == ILOpcode::StoreUavMultisample);
    // The extra value has to follow the coordinates, so it is added after AddTexelPlace. The
    // address then changes to its counterpart with one source more. This also suits an array of
    // lines that was given a third coordinate, as it arrives as Typed3D.
    if (opcode == ILOpcode::StoreUavTypedExtended) {
        request.Add(ReadMemorySource(op, 2).Channel(0));
        address = address == Typed1D ? Typed1DExtra : address == Typed2D ? Typed2DExtra : Typed3DExtra;
    }
    request.opcode = WriteMessageAt(op.setup, memory, address);
    // The value is handed on with all of its components, and no conversion to the format is
    // emitted here.
    WriteMemory(op, memory, request, ReadMemorySource(op, 1, kAllComponents));
}

} // namespace OXA
