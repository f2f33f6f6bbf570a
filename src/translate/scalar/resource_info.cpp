// What programs ask of a resource beside its contents.
#include "translate/common/typed_surfaces.h"
#include "translate/scalar/handlers.h"
#include "translate/scalar/sample_positions.h"
#include "translate/scalar/sampler_request.h"
#include "translate/translator.h"

namespace OXA {
namespace {

using enum IROpcode;
using Mask = SShaderWriteMask;

// A step is made when its statement ends, which is inside the body here, so it still sees the
// narrowed components. The others keep their values although the target names all four.
void Clear(ScalarOperation& op, uint32_t value, uint8_t components)
{
    op.WithComponents(components, [&] {
        op.Op(Vec4Move).Dst({value, kAllComponents, IRDataType::U32}).Src(IRValue::Immediate(0u));
    });
}

// Of lines and planes the sampler leaves the direction behind the last one open.
uint8_t OpenDirection(SHADER_RESOURCE_TYPE type)
{
    switch (type) {
    case SHADER_RESOURCE_TYPE::Texture1D:
        return Mask::Y;
    case SHADER_RESOURCE_TYPE::Texture2D:
    case SHADER_RESOURCE_TYPE::Texture2DAlternate:
    case SHADER_RESOURCE_TYPE::TextureCube:
        return Mask::Z;
    // Zero components to clear: the caller then skips the step.
    default:
        return Mask::None;
    }
}

// Not the number of layers.
uint8_t SizesOf(SHADER_RESOURCE_TYPE type)
{
    const TextureShape shape = ShapeOf(type);
    // One bit for each direction: two directions give (1 << 2) - 1 = 0b0011, so X and Y. A cube
    // counts as two, for its faces are no size.
    return (1 << (shape.isCube ? 2 : shape.Directions())) - 1;
}

// Kernels find the samples of a texel in layers of their own.
void SeparateSamples(ScalarOperation& op, const MemoryOperand& memory, uint32_t sizes)
{
    // The second scratch value, because the caller holds the sizes in the first.
    const uint32_t samples = op.Scratch(1);
    LoadSampleLayout(op, memory, samples);
    // This names a register and doesn't read it yet. The layout's W is one above the logarithm, so
    // the shifts below must come after the subtraction. With 3 in W the logarithm is 2, the sample
    // count 1 << 2 = 4, and 12 layers become 12 >> 2 = 3.
    const IRValue logarithm = IRValue(samples).Channel(3);
    op.WithComponents(Mask::W, [&] {
        op.Op(Vec4AddS32).Dst(samples).Src(samples).Src(IRValue::Immediate(~0u));
        op.Op(Vec4Move).Dst({sizes, Mask::W, IRDataType::U32}).Src(IRValue::Immediate(1u));
        op.Op(Vec4ShiftLeft).Dst(sizes).Src(sizes).Src(logarithm);
    });
    op.WithComponents(Mask::Z, [&] { op.Op(Vec4ShiftRight).Dst(sizes).Src(sizes).Src(logarithm); });
}

} // namespace

void TranslateResourceInfo(ScalarOperation& op)
{
    const ILOpcode opcode = op.il.GetHeader().opcode;
    const bool isBuffer = opcode == ILOpcode::BufferInfo;
    // A buffer query has no level operand, so its resource comes first. Elsewhere source 0 is the
    // level.
    const uint32_t source = isBuffer ? 0 : 1;
    const MemoryOperand memory = FindMemorySource(op.ir, op.setup, op.stage, op.il, source);
    SamplerRequest request(op, SampleResourceSize,
                           DescribeSampling(op.setup, memory, ShapeOf(memory.shape), op.il));
    request.SetTextureIndex(LoadMemoryIndex(op, memory));
    request.Set(SamplerParameter::Level, isBuffer ? IRValue::Immediate(0u) : ReadMemorySource(op, 0));
    const uint32_t sizes = op.Scratch(0);
    request.Send(sizes);
    if (const uint8_t open = OpenDirection(memory.shape))
        Clear(op, sizes, open);

    const bool isReciprocal = opcode == ILOpcode::ResourceInfoReciprocal;
    if (opcode == ILOpcode::ResourceInfoMultisample && memory.kind == ILRegister::UAV)
        SeparateSamples(op, memory, sizes);
    // Conversion has to wait until the layers are separated, since the shifts need integers. It
    // covers all components because the swizzle picks among them only at the store.
    if (opcode == ILOpcode::ResourceInfoFloat || isReciprocal)
        op.WithComponents(kAllComponents, [&] { op.Op(Vec4U32ToF32).Dst(sizes).Src(sizes); });
    // Layers and levels stay plain floats: 256 by 128 with 6 layers gives 1/256, 1/128 and 6.0.
    if (isReciprocal)
        op.WithComponents(SizesOf(memory.shape), [&] { op.Op(Vec4Reciprocal).Dst(sizes).Src(sizes); });
    // The one size of a buffer goes to every component.
    const SShaderSwizzle swizzle = op.il.GetSourceRegister(source).Swizzle();
    StoreMemoryResult(op, sizes, isBuffer ? SShaderSwizzle(SShaderSwizzle::XXXX) : swizzle);
}

// The count is made in X and the rest is zeroed, so that any swizzle of the surface finds a
// defined value. The rasterizer has no memory operand and is asked for with null.
void TranslateSampleCount(ScalarOperation& op)
{
    const SShaderSourceRegisterToken& surface = op.il.GetSourceRegister(0);
    uint32_t count;
    if (surface.kind == ILRegister::Rasterizer) {
        count = AskForSamples(op, nullptr);
    } else {
        const MemoryOperand memory = FindMemorySource(op.ir, op.setup, op.stage, op.il, 0);
        count = AskForSamples(op, &memory);
    }
    Clear(op, count, Mask::Y | Mask::Z | Mask::W);
    // X alone needs converting, as zero has the same bits in both types.
    if (op.il.GetHeader().opcode == ILOpcode::SampleInfoFloat)
        op.WithComponents(Mask::X, [&] { op.Op(Vec4U32ToF32).Dst(count).Src(count); });
    StoreMemoryResult(op, count, surface.Swizzle());
}

} // namespace OXA
