// Samples, gathers and texel loads.
#include "il/opcode_table.h"
#include "shader/surface_formats.h"
#include "translate/common/cubes.h"
#include "translate/common/typed_surfaces.h"
#include "translate/scalar/handlers.h"
#include "translate/scalar/sampler_request.h"
#include "translate/translator.h"

namespace OXA {
namespace {

using enum SamplerParameter;

bool LoadsTexel(ILOpcode operation)
{
    return operation == ILOpcode::LoadTexel || operation == ILOpcode::LoadTexelUav;
}
bool Gathers(ILOpcode operation)
{
    return operation == ILOpcode::Gather || operation == ILOpcode::GatherOffset ||
           operation == ILOpcode::GatherOffsetCompare;
}

// The sources of one operation, without their signs.
class SampleSources
{
public:
    SampleSources(ScalarOperation& op, const SampleOperands& operands, const Sampling& sampling) : op_(op)
    {
        // The masks are collected first, so that a source that serves several parameters is
        // fetched once with all its components. Two coordinates give 3, which is x and y.
        uint8_t components[kSources] = {static_cast<uint8_t>((1 << sampling.coordinates) - 1)};
        bool isInteger[kSources] = {LoadsTexel(op.il.GetHeader().opcode)};
        if (operands.isProjected)
            components[0] |= SShaderWriteMask::W;
        for (const SampledSource& source : operands.sources)
            if (sampling.HasParameter(source.parameter)) {
                // Parameters that this sampling lacks add no component, and a source that is left
                // with none is never fetched.
                components[source.source] |= static_cast<uint8_t>(1 << source.component);
                // The type matters when a sign is resolved in Read, since integers and floats are
                // negated differently. Offsets are integers, as are the coordinates of texel
                // loads.
                isInteger[source.source] |= source.parameter == OffsetU;
            }
        for (uint32_t i = 0; i < kSources; ++i)
            if (components[i] != 0)
                values_[i] = Read(i, components[i], isInteger[i] ? IRDataType::S32 : IRDataType::F32);
    }
    const IRValue& operator[](uint32_t source) const { return values_[source]; }

private:
    static constexpr uint32_t kSources = 6;

    IRValue Read(uint32_t source, uint8_t components, IRDataType type)
    {
        op_.FetchSource(source, components);
        const IRValue value = op_.Source(source);
        // A plain value keeps its register and swizzle. Others are copied with their sign applied,
        // because the message takes registers as they are.
        if (!value.negate && !value.absolute)
            return value;
        const uint32_t plain = op_.SourceTemporary(source);
        op_.WithComponents(components, [&] {
            op_.Op(IROpcode::Vec4Move).Dst({plain, components, type}).Src(value);
        });
        return plain;
    }

    ScalarOperation& op_;
    IRValue values_[kSources] = {0, 0, 0, 0, 0, 0};
};

// By component w, with which the reference is divided, too. Layers and directions stay.
IRValue Project(ScalarOperation& op, const TextureShape& shape, const IRValue& place, IRValue* reference)
{
    const uint32_t factor = op.Scratch(2), projected = op.Scratch(1);
    // Division by a positive w doesn't turn a direction, and SetParameters normalizes it
    // afterwards. So a cube needs w for its reference only.
    if (shape.isCube && !reference)
        return place;
    op.WithComponents(SShaderWriteMask::X, [&] {
        // One reciprocal serves the reference and all coordinates: with w = 4, everything is
        // multiplied by 0.25.
        op.Op(IROpcode::Vec4Reciprocal).Dst(factor).Src(place.Channel(3));
        if (reference) {
            // The caller's reference is redirected to the divided one, and the caller has to set
            // the parameter again.
            const uint32_t compared = op.Scratch(3);
            op.Op(IROpcode::Vec4Multiply).Dst(compared).Src(*reference).Src(factor);
            *reference = compared;
        }
    });
    if (shape.isCube)
        return place;
    // Two directions give mask 3, and 3 + 1 = 4 is component z: there the layer of an array is
    // copied undivided.
    const auto divided = static_cast<uint8_t>((1 << shape.Directions()) - 1);
    op.WithComponents(kAllComponents, [&] {
        op.Op(IROpcode::Vec4Multiply).Dst({projected, divided}).Src(place).Src(IRValue(factor).Channel(0));
        if (shape.isArray)
            op.Op(IROpcode::Vec4Move)
                .Dst({projected, static_cast<uint8_t>(divided + 1), IRDataType::F32})
                .Src(place);
    });
    return projected;
}

struct SampledTexture
{
    // Which source of the instruction names the texture. Its swizzle later orders the components
    // of the result.
    uint32_t source;
    MemoryOperand memory;
    TextureShape shape;
};

SampledTexture FindSampledTexture(ScalarOperation& op)
{
    const SShaderOpcodeToken& header = op.il.GetHeader();
    const bool loads = LoadsTexel(header.opcode);
    // Texel loads have their texture in source 1; for the others the opcode table tells.
    const uint32_t source = loads ? 1 : GetOpcodeResourceSourceIndex(header);
    const MemoryOperand memory = FindMemorySource(op.ir, op.setup, op.stage, op.il, source);
    const TextureShape shape = ShapeOf(memory.shape);
    if (shape.coordinates == 0)
        op.Refuse();
    // Whole coordinates find the faces of a cube as layers.
    return {source, memory, loads && shape.isCube ? ShapeOf(SHADER_RESOURCE_TYPE::Texture2DArray) : shape};
}

Sampling DescribeSample(ScalarOperation& op, const SampledTexture& texture, const SampleOperands& operands)
{
    const SShaderOpcodeToken& header = op.il.GetHeader();
    Sampling sampling = DescribeSampling(op.setup, texture.memory, texture.shape, op.il);
    // Adds to what the description says already: an operation with a clamp among its operands has
    // one, whatever the rest of the instruction tells.
    for (const SampledSource& operand : operands.sources)
        sampling.hasClamp |= operand.parameter == Clamp;
    // A gather names its component by the first selector of the sampler operand, so z there
    // gathers component 2.
    if (Gathers(header.opcode))
        sampling.gatheredComponent = op.il.GetSourceRegister(GetOpcodeSamplerSourceIndex(header)).Selector(0);
    return sampling;
}

IROpcode ReplaceableForm(IROpcode comparison)
{
    switch (comparison) {
    case IROpcode::SampleCompare:
        return IROpcode::SampleCompareAlternate;
    case IROpcode::SampleCompareBias:
        return IROpcode::SampleCompareBiasAlternate;
    case IROpcode::SampleCompareLod:
        return IROpcode::SampleCompareLodAlternate;
    // Messages that compare nothing have no other form and pass unchanged.
    default:
        return comparison;
    }
}

IROpcode ChooseMessage(const ScalarOperation& op, const SampledTexture& texture)
{
    if (op.stage.HasReplaceableComparisons())
        return ReplaceableForm(op.row.opcode);
    // Only the plain load differs for buffers; every other message is the one that the row names.
    const bool isBuffer = texture.memory.shape == SHADER_RESOURCE_TYPE::Buffer;
    return isBuffer && op.row.opcode == IROpcode::SampleLoad ? IROpcode::SampleLoadBuffer : op.row.opcode;
}

bool HasLevelZero(const ScalarOperation& op)
{
    // These operations have no operand for the level, so SetParameters has to give it as a
    // constant.
    const ILOpcode operation = op.il.GetHeader().opcode;
    return operation == ILOpcode::SampleCompareLevelZero ||
           (operation == ILOpcode::LoadTexelUav && op.setup.client == COMPILER_CLIENT_TYPE::OpenGL);
}

// All that the sources say.
void SetParameters(ScalarOperation& op, SamplerRequest& request, const TextureShape& shape,
                   const SampleOperands& operands, const SampleSources& sources)
{
    // Remembered apart from the request, since a projection divides it and then it must be set
    // anew.
    std::optional<IRValue> reference;
    for (const SampledSource& operand : operands.sources) {
        const IRValue value = sources[operand.source].Channel(operand.component);
        request.Set(operand.parameter, value);
        if (operand.parameter == Reference)
            reference = value;
    }
    if (HasLevelZero(op))
        request.Set(Level, IRValue::Immediate(0u));

    // The order counts: the projection reads w of the original coordinates, and normalizing comes
    // last, on what is really sent.
    IRValue place = sources[0];
    if (operands.isProjected) {
        place = Project(op, shape, place, reference ? &*reference : nullptr);
        if (reference)
            request.Set(Reference, *reference);
    }
    if (shape.isCube) {
        // Scratch 1 and 2 are free again here: for cubes Project returns the place it was given,
        // and a divided reference lies in scratch 3.
        const uint32_t direction = op.Scratch(1);
        op.WithComponents(kAllComponents, [&] { NormalizeDirection(op, place, direction, op.Scratch(2)); });
        place = direction;
    }
    request.SetCoordinates(place);
}

// The texel, and for programs that ask whether it is mapped to memory, this in their second result.
void StoreTexel(ScalarOperation& op, uint32_t texel, SShaderSwizzle swizzle, uint32_t status)
{
    if (!op.il.GetHeader().returnsMappingStatus)
        return StoreMemoryResult(op, texel, swizzle);
    // Saturation has a meaning for floats only. Without it the texel is moved as an integer, so
    // that its bits stay as they are, whatever its format.
    const bool saturates = op.il.GetDestinationRegister(0).saturate;
    op.Op(IROpcode::Vec4Move)
        .Dst({op.ResultTemporary(), op.il.GetDestinationRegister(0),
              saturates ? IRDataType::F32 : IRDataType::U32})
        .Src({texel, swizzle});
    op.Op(IROpcode::Vec4Move)
        .Dst({op.ResultTemporary(1), op.il.GetDestinationRegister(1), IRDataType::U32})
        .Src(IRValue(status).Channel(0));
    op.StorePair();
}

} // namespace

// The sampler reads no texel that is bound as two.
void TranslateTexelLoadUav(ScalarOperation& op)
{
    // A format that isn't found goes to the sampler like the ordinary ones.
    const SURFACE_FORMAT declared = op.stage.GetSurfaceFormat(op.il.GetSourceRegister(1).number);
    const std::optional<SurfaceFormat> format = FindSurfaceFormat(declared, op.setup.generation);
    format && format->fields == TexelFields::Wide ? TranslateTexelLoad(op) : TranslateSample(op);
}

void TranslateSample(ScalarOperation& op)
{
    const SShaderOpcodeToken& header = op.il.GetHeader();
    // The shape decides which coordinates exist, the sampling which parameters are read, and both
    // have to be known before a source is fetched. After that the request is filled, sent once and
    // its answer stored.
    const SampledTexture texture = FindSampledTexture(op);
    const SampleOperands operands = OperandsOfSample(header.opcode);
    const Sampling sampling = DescribeSample(op, texture, operands);
    SamplerRequest request(op, ChooseMessage(op, texture), sampling);
    request.SetTextureIndex(LoadMemoryIndex(op, texture.memory));
    // Texel loads filter nothing and name no sampler.
    if (!LoadsTexel(header.opcode))
        request.SetSampler(FindSampler(op.ir, op.stage, op.il, GetOpcodeSamplerSourceIndex(header)));
    SetParameters(op, request, texture.shape, operands, SampleSources(op, operands, sampling));

    // Scratch 0 is left alone by Project and SetParameters, which use 1 to 3. Temporary 6 lies
    // behind those of the sources 0 to 5, so the status can't overwrite a copy made by
    // SampleSources.
    const uint32_t texel = op.Scratch(0), status = op.SourceTemporary(6);
    if (header.returnsMappingStatus)
        request.ReturnStatus(status);
    request.Send(texel);
    if (header.opcode == ILOpcode::LevelOfDetail) // two numbers
        op.WithComponents(SShaderWriteMask::Z | SShaderWriteMask::W, [&] {
            // The mask around it limits this to z and w; x and y keep the answer. It has to happen
            // before the swizzle of the texture is applied.
            op.Op(IROpcode::Vec4Move)
                .Dst({texel, kAllComponents, IRDataType::U32})
                .Src(IRValue::Immediate(0u));
        });
    StoreTexel(op, texel, op.il.GetSourceRegister(texture.source).Swizzle(), status);
}

// One sample of a texel. Memory has equal ones once: a first message tells where each of them is.
void TranslateSampleLoad(ScalarOperation& op)
{
    constexpr uint32_t kLevelSource = 3;
    const SShaderOpcodeToken& header = op.il.GetHeader();
    const bool hasLevel = header.opcode == ILOpcode::LoadMultisampleExtended;
    const SampledTexture texture = FindSampledTexture(op);
    const SHADER_RESOURCE_TYPE type = texture.memory.shape;
    // Only two-dimensional textures, single or in arrays, are loaded by sample here.
    if (type != SHADER_RESOURCE_TYPE::Texture2D && type != SHADER_RESOURCE_TYPE::Texture2DArray)
        return op.Refuse();
    const Sampling sampling = DescribeSampling(op.setup, texture.memory, texture.shape, op.il);
    const std::optional<uint32_t> index = LoadMemoryIndex(op, texture.memory);
    const IRValue place = ReadMemorySource(op, 0, static_cast<uint8_t>((1 << sampling.coordinates) - 1));
    const IRValue sample = ReadMemorySource(op, 2, SShaderWriteMask::W).Channel(3);
    // Without a level the value is a filler that is never sent, since begin leaves the parameter
    // out.
    const IRValue level = hasLevel ? ReadMemorySource(op, kLevelSource).Channel(0) : IRValue(0);
    // Both messages must name the same texture, place and level, or the first would describe
    // another texel than the second reads.
    const auto begin = [&](IROpcode opcode) {
        SamplerRequest request(op, opcode, sampling);
        request.SetTextureIndex(index);
        request.SetCoordinates(place);
        if (hasLevel)
            request.Set(Level, level);
        return request;
    };

    const uint32_t control = op.Scratch(1), texel = op.Scratch(0), status = op.SourceTemporary(6);
    // This has to go first: its answer, in x and y of the control value, is a parameter of the
    // load below.
    begin(hasLevel ? IROpcode::SampleMultisampleControlLod : IROpcode::SampleMultisampleControl)
        .Send(control);
    // A level needs the wide form with a level on every generation; without one, the wide form is
    // taken from FamD on.
    SamplerRequest request =
        begin(hasLevel                                  ? IROpcode::SampleLoadMultisampleWideLod
              : op.setup.generation >= Generation::FamD ? IROpcode::SampleLoadMultisampleWide
                                                        : IROpcode::SampleLoadMultisample);
    request.Set(SampleIndex, sample);
    request.Set(Control, IRValue(control).Channel(0));
    // Set for the narrow form as well. SendPart takes only the parameters that a form lists, so it
    // does no harm where there is no place for it.
    request.Set(ControlHigh, IRValue(control).Channel(1));
    // The status belongs to the load alone; the control message is sent without one.
    if (header.returnsMappingStatus)
        request.ReturnStatus(status);
    request.Send(texel);
    StoreTexel(op, texel, op.il.GetSourceRegister(texture.source).Swizzle(), status);
}

} // namespace OXA
