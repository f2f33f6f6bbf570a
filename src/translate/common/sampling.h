// Samples, gathers and texel loads, for both paths.
#pragma once

#include "il/il_state.h"
#include "il/opcode_table.h"
#include "translate/common/cubes.h"
#include "translate/common/mapping_status.h"
#include "translate/common/sampler_request.h"
#include "translate/common/typed_surfaces.h"
#include "translate/register_index.h"
#include "translate/translator.h"

#include <utility>

namespace OXA {

// The texture of an operation.
struct SampledTexture
{
    // For texel loads this is 1, otherwise what the opcode's table says. Its swizzle is applied
    // when the result is stored.
    uint32_t source;
    MemoryOperand memory;
    // May differ from the shape in memory: a texel load from a cube has the shape of a 2D array
    // here.
    TextureShape shape;
    std::optional<uint32_t> index = {}; // that the program adds to its place

    bool IsBuffer() const { return memory.shape == SHADER_RESOURCE_TYPE::Buffer; }
};

// These operations take whole coordinates. Callers go by this to read the place as integers, and
// to skip the sampler and the limit of layers, which compares floats.
constexpr bool LoadsTexel(ILOpcode operation)
{
    return operation == ILOpcode::LoadTexel || operation == ILOpcode::LoadTexelUav;
}

template <class Operation>
SampledTexture FindSampledTexture(Operation& op)
{
    const SShaderOpcodeToken& header = op.il.GetHeader();
    const bool loads = LoadsTexel(header.opcode);
    const uint32_t source = loads ? 1 : GetOpcodeResourceSourceIndex(header);
    const MemoryOperand memory = FindMemorySource(op.ir, op.setup, op.stage, op.il, source);
    const TextureShape shape = ShapeOf(memory.shape);
    // A shape without coordinates gives a message no place to read from.
    if (shape.coordinates == 0)
        op.Refuse();
    // Whole coordinates find the faces of a cube as layers.
    return {source, memory, loads && shape.isCube ? ShapeOf(SHADER_RESOURCE_TYPE::Texture2DArray) : shape,
            op.ir ? LoadMemoryIndex(op, memory) : std::nullopt};
}

// The sources of one operation, without their signs.
template <class Operation>
class SampleSources
{
public:
    // Gathers first which components the message needs of each source, then reads them. Parameters
    // that share a source thus share one read: a projected 2D place needs x, y and w, which makes
    // the mask 3 | 8 = 11.
    SampleSources(Operation& op, const SampleOperands& operands, const Sampling& sampling) : op_(op)
    {
        using enum SamplerParameter;
        uint8_t components[kSources] = {static_cast<uint8_t>((1 << sampling.coordinates) - 1)};
        bool isInteger[kSources] = {LoadsTexel(op.il.GetHeader().opcode)};
        if (operands.isProjected)
            components[0] |= SShaderWriteMask::W;
        // A parameter that the message lacks doesn't cause a read. SetIn may still pass on the
        // initial value of such a source, which the request leaves out.
        for (const SampledSource& source : operands.sources)
            if (sampling.HasParameter(source.parameter)) {
                components[source.source] |= static_cast<uint8_t>(1 << source.component);
                // The type matters where Read has to resolve a sign, as a negated integer has
                // other bits than a negated float.
                isInteger[source.source] |= source.parameter == OffsetU;
            }
        for (uint32_t i = 0; i < kSources; ++i)
            if (components[i] != 0)
                values_[i] = Read(i, components[i], isInteger[i] ? IRDataType::S32 : IRDataType::F32);
    }
    const IRValue& operator[](uint32_t source) const { return values_[source]; }
    // Replaces the place after it was read. Must come before SampleParameters::SetIn, which takes
    // source 0 from here.
    void SetPlace(const IRValue& place) { values_[0] = place; }

private:
    // Bounds the masks and types in the constructor as well as the values. Operands have to name
    // sources below it, since the arrays are indexed without a check.
    static constexpr uint32_t kSources = 6;

    // A source without modifiers is handed on as it stands, at no cost. Others go through a move
    // that works the modifier into the bits.
    IRValue Read(uint32_t source, uint8_t components, IRDataType type)
    {
        op_.FetchSource(source, components);
        const IRValue value = op_.Source(source);
        if (!value.negate && !value.absolute)
            return value;
        // With S32, minus 3 becomes 0xFFFFFFFD. A move as F32 would flip the top bit alone and
        // give 0x80000003.
        const uint32_t plain = op_.NewValue();
        op_.WithComponents(components, [&] {
            op_.Op(IROpcode::Vec4Move).Dst({plain, components, type}).Src(value);
        });
        return plain;
    }

    Operation& op_;
    IRValue values_[kSources] = {0, 0, 0, 0, 0, 0};
};

// By component w, with which the reference is divided, too. Layers and directions stay.
template <class Operation>
IRValue ProjectPlace(Operation& op, const TextureShape& shape, const IRValue& place, IRValue* reference)
{
    // Nothing is left to divide here, so no reciprocal is written.
    if (shape.isCube && !reference)
        return place;
    // One reciprocal in component x serves both the reference and the coordinates.
    const uint32_t factor = op.NewValue();
    const IRValue factorOf = IRValue(factor).Channel(0);
    op.WithComponents(SShaderWriteMask::X, [&] {
        const auto into = [](uint32_t value) { return IRTarget(value, SShaderWriteMask::X); };
        op.Op(IROpcode::Vec4Reciprocal).Dst(into(factor)).Src(place.Channel(3));
        // The caller's reference is replaced by the divided one. The caller has to set it in the
        // request again.
        if (reference) {
            const uint32_t compared = op.NewValue();
            op.Op(IROpcode::Vec4Multiply).Dst(into(compared)).Src(*reference).Src(factorOf);
            *reference = IRValue(compared).Channel(0);
        }
    });
    if (shape.isCube)
        return place;
    const uint32_t projected = op.NewValue();
    // One bit for each direction, without the layer. For a 2D array that is 3, and divided + 1 = 4
    // is the bit of z, where the layer is copied undivided. For a 1D array the two masks are 1 and
    // 2.
    const auto divided = static_cast<uint8_t>((1 << shape.Directions()) - 1);
    op.WithComponents(kAllComponents, [&] {
        op.Op(IROpcode::Vec4Multiply).Dst({projected, divided}).Src(place).Src(factorOf);
        if (shape.isArray)
            op.Op(IROpcode::Vec4Move)
                .Dst({projected, static_cast<uint8_t>(divided + 1), IRDataType::F32})
                .Src(place);
    });
    return projected;
}

// The level that fits to gradients, for chips that compare with none: the logarithm of the longer one in
// texels.
template <class Operation>
IRValue LevelOfGradients(Operation& op, const SampledTexture& texture, const IRValue& place,
                         const IRValue (&gradients)[2])
{
    using enum IROpcode;
    // Components x and y of `lengths` take the squared lengths of the two gradients. At the end, x
    // holds the level.
    const uint32_t size = op.NewValue(), lengths = op.NewValue();
    SamplerRequest question(op, Vec4ResourceSize, DescribeSampling(op.setup, texture.memory, texture.shape));
    question.SetTextureIndex(texture.index);
    // Sizes are asked of level 0, so that the gradients are measured in its texels and the result
    // counts from it.
    question.Set(SamplerParameter::Level, IRValue::Immediate(0u));
    question.Send(size);
    // The gradients of a cube have been projected by the time they are measured, so two components
    // remain of three.
    const uint32_t directions = texture.shape.isCube ? 2 : texture.shape.Directions();
    const auto sides = static_cast<uint8_t>((1 << directions) - 1);
    // The message returns whole numbers, while the multiplications below work on floats.
    op.WithComponents(kAllComponents, [&] { op.Op(Vec4U32ToF32).Dst({size, sides}).Src(size); });

    IRValue moves[] = {gradients[0], gradients[1]}, texelsOf = size;
    if (texture.shape.isCube) { // a face is square, and reaches from -1 to 1
        // Both gradients are projected on the face that the place selects, and at the same point
        // of it. Otherwise their lengths could not be compared.
        CubeFace face(op, place);
        const uint32_t seen = face.See(place);
        for (IRValue& move : moves)
            move = face.Project(move, seen);
        // A side is two units long, so a face of 256 texels has 128 for each unit.
        op.WithComponents(kAllComponents, [&] {
            op.Op(Vec4Multiply).Dst({size, sides}).Src(size).Src(IRValue::Immediate(0.5f));
        });
        // One number serves both directions, as the sides are equal.
        texelsOf = IRValue(size).Channel(0);
    }
    op.WithComponents(kAllComponents, [&] {
        for (uint32_t i = 0; i < 2; ++i) {
            const uint32_t texels = op.NewValue();
            const IRTarget length(lengths, static_cast<uint8_t>(1 << i));
            op.Op(Vec4Multiply).Dst({texels, sides}).Src(moves[i]).Src(texelsOf);
            // Sums the squares of the components. The first product starts the sum, because
            // `lengths` holds nothing yet; the later ones add to it.
            for (uint32_t c = 0; c < directions; ++c) {
                const IRValue side = IRValue(texels).Channel(c);
                if (c == 0)
                    op.Op(Vec4Multiply).Dst(length).Src(side).Src(side);
                else
                    op.Op(Vec4MultiplyAdd).Dst(length).Src(side).Src(side).Src(lengths);
            }
        }
        // Works on squares to save the roots: halving the logarithm does the same. Gradients of
        // (3, 4) and (0, 2) texels give 25 and 4; the greater is 25, its logarithm about 4.64, and
        // half of that about 2.32, the logarithm of 5.
        const IRTarget level(lengths, SShaderWriteMask::X);
        op.Op(Vec4Maximum).Dst(level).Src(lengths).Src(IRValue(lengths).Channel(1));
        op.Op(Vec4Log2).Dst(level).Src(lengths);
        op.Op(Vec4Multiply).Dst(level).Src(lengths).Src(IRValue::Immediate(0.5f)); // of a square
    });
    return IRValue(lengths).Channel(0);
}

// Texel loads of the first chips ignore offsets, so the program moves the coordinates.
template <class Operation>
IRValue MoveTexel(Operation& op, const IRValue& place, std::array<int8_t, 3>& offsets)
{
    // Takes the offsets away from the caller's description, so that the message doesn't carry them
    // as well. From here on `offsets` is all zero, which the next comparison relies on.
    const std::array<int8_t, 3> distance = std::exchange(offsets, {});
    if (distance == offsets)
        return place;
    const uint32_t moved = op.NewValue();
    op.WithComponents(kAllComponents, [&] {
        // Copies the components without an offset too, since the result takes the place of the
        // whole source.
        op.Op(IROpcode::Vec4Move).Dst({moved, kAllComponents, IRDataType::S32}).Src(place);
        // The cast extends the sign: an offset of -1 becomes 0xFFFFFFFF, and adding that wraps
        // around to one less.
        for (uint32_t c = 0; c < distance.size(); ++c)
            if (distance[c] != 0)
                op.Op(IROpcode::Vec4AddS32)
                    .Dst({moved, static_cast<uint8_t>(1 << c)})
                    .Src(moved)
                    .Src(IRValue::Immediate(static_cast<uint32_t>(distance[c])));
    });
    return moved;
}

// All that the sources of one sample say.
template <class Operation>
class SampleParameters
{
public:
    SampleParameters(Operation& op, const SampledTexture& texture, const SampleOperands& operands,
                     const SampleSources<Operation>& sources)
        : op_(op), texture_(texture), operands_(operands), sources_(sources)
    {
    }

    // Later calls of Set replace earlier ones, so the order counts: first the values as the
    // sources have them, then fixed levels, the divided reference and the computed level, and the
    // coordinates last.
    void SetIn(SamplerRequest<Operation>& request, bool hasLevelForGradients) const
    {
        using enum SamplerParameter;
        const ILOpcode operation = op_.il.GetHeader().opcode;
        std::optional<IRValue> reference;
        bool hasGradients = false;
        for (const SampledSource& operand : operands_.sources) {
            IRValue value = sources_[operand.source].Channel(operand.component);
            if (operand.parameter == Reference)
                reference = value;
            // Zero stands in for a component that was not written. As a level it means the largest
            // one, and as a clamp it excludes none.
            if ((operand.parameter == Level || operand.parameter == Clamp) && IsUndeclaredInput(operand))
                value = IRValue::Immediate(0u);
            hasGradients |= operand.parameter == DuDx;
            request.Set(operand.parameter, value);
        }
        if (operation == ILOpcode::SampleCompareLevelZero ||
            (operation == ILOpcode::LoadTexelUav && op_.setup.client == COMPILER_CLIENT_TYPE::OpenGL))
            request.Set(Level, IRValue::Immediate(0u));

        IRValue place = sources_[0];
        // Comes before the steps below, so that levels, faces and layers are found from the
        // divided place.
        if (operands_.isProjected) {
            place = ProjectPlace(op_, texture_.shape, place, reference ? &*reference : nullptr);
            if (reference)
                request.Set(Reference, *reference);
        }
        // The gradients set above stay in the request, but the message with a level has no use for
        // them.
        if (hasLevelForGradients)
            request.Set(Level, LevelOfGradients(op_, texture_, place, {sources_[kDx], sources_[kDy]}));
        // SetOnFace sets the coordinates itself. The steps below would overwrite them with the
        // direction.
        if (texture_.shape.isCube && hasGradients && !hasLevelForGradients)
            return SetOnFace(request, place);
        if (texture_.shape.isCube)
            place = NormalizeDirection(op_, place, operands_.isProjected);
        // Layers of texel loads are integers, which the float minimum in LimitLayer would misread.
        if (Operation::kIsVec4 && !LoadsTexel(operation))
            place = LimitLayer(place);
        request.SetCoordinates(place);
        // Q is where a cube array has its layer. A plain cube has three coordinates, so
        // SetCoordinates doesn't reach it.
        if (texture_.shape.isCube && !texture_.shape.isArray)
            request.Set(Q, IRValue::Immediate(0u));
    }

private:
    // Holds for operations with gradients. In others, source 3 can be a reference or a level, so
    // these are used just where gradients are known to exist.
    static constexpr uint32_t kDx = 3, kDy = 4; // sources

    // Programs may take levels from where the stage before writes nothing.
    bool IsUndeclaredInput(const SampledSource& operand) const
    {
        const SShaderSourceRegisterToken& token = op_.il.GetSourceRegister(operand.source);
        const RegisterIndex index = RegisterIndex::OfSource(op_.il, operand.source);
        // A register found by an index can't be checked here, and without a program there are no
        // declarations. The value is then used as it is.
        if (token.kind != ILRegister::Input || index.addressing || !op_.setup.program)
            return false;
        const CShaderInputDecl& inputs = *op_.setup.program->inputs;
        const auto channels = static_cast<uint32_t>(inputs.GetMask(index.Fixed()));
        // True for a declared register that lacks this component. With the mask 3 (x and y) and a
        // selector of 2, 3 >> 2 & 1 is 0, so z counts as unwritten. A register without a
        // declaration gives false.
        return inputs.IsDeclared(index.Fixed()) && !(channels >> token.Selector(operand.component) & 1);
    }

    // Units take gradients along the sides of a face only, and the face's number behind its coordinates.
    void SetOnFace(SamplerRequest<Operation>& request, const IRValue& direction) const
    {
        using enum SamplerParameter;
        CubeFace face(op_, direction);
        const uint32_t place = face.See(direction);
        request.Set(U, IRValue(place).Channel(0));
        request.Set(V, IRValue(place).Channel(1));
        request.Set(R, face.FaceNumber());
        // The layer comes from the direction itself, since `place` holds coordinates on the face.
        request.Set(Q, texture_.shape.isArray ? LimitLayer(direction).Channel(3) : IRValue::Immediate(0u));
        const uint32_t dx = face.Project(sources_[kDx], place), dy = face.Project(sources_[kDy], place);
        // One row for each component of the projected gradients, with the x derivative first and
        // the y derivative second.
        constexpr SamplerParameter kParameters[][2] = {{DuDx, DuDy}, {DvDx, DvDy}, {DrDx, DrDy}};
        for (uint32_t c = 0; c < 3; ++c) {
            request.Set(kParameters[c][0], IRValue(dx).Channel(c));
            request.Set(kParameters[c][1], IRValue(dy).Channel(c));
        }
    }

    // Some chips don't find the last layer for greater numbers.
    IRValue LimitLayer(const IRValue& place) const
    {
        // Hands the place back unchanged where no limit applies, so SetOnFace can call it for
        // either path.
        if (!Operation::kIsVec4 || !texture_.shape.isArray ||
            !op_.setup.hardware.Has(Workaround::GatherClampsArrayIndex))
            return place;
        const uint32_t limited = op_.NewValue();
        // The layer follows the directions: z (1 << 2) in a 2D array, w (1 << 3) in a cube array.
        const auto layer = static_cast<uint8_t>(1 << texture_.shape.Directions());
        op_.WithComponents(kAllComponents, [&] {
            op_.Op(IROpcode::Vec4Move).Dst({limited, kAllComponents, IRDataType::F32}).Src(place);
            // Overwrites the layer in the copy. A layer of 600 becomes 511, or 84 in a cube array;
            // smaller ones stay.
            op_.Op(IROpcode::Vec4Minimum)
                .Dst({limited, layer})
                .Src(place)
                .Src(IRValue::Immediate(texture_.shape.isCube ? 84.0f : 511.0f));
        });
        return limited;
    }

    Operation& op_;
    // These are references, so the texture, operands and sources must outlive this object.
    // TranslateSample uses it within one statement.
    const SampledTexture& texture_;
    const SampleOperands& operands_;
    const SampleSources<Operation>& sources_;
};

// Of comparisons that the client may replace in the kernel.
constexpr IROpcode ReplaceableForm(IROpcode comparison)
{
    // Messages without such a form come back unchanged, so the caller may pass whichever it has
    // chosen.
    switch (comparison) {
    case IROpcode::SampleCompare:
        return IROpcode::SampleCompareAlternate;
    case IROpcode::SampleCompareBias:
        return IROpcode::SampleCompareBiasAlternate;
    case IROpcode::Vec4SampleCompareLod:
        return IROpcode::SampleCompareLodAlternate;
    default:
        return comparison;
    }
}

// Whether pixels that ask for a level by their neighbours have parted from these, for each texture or sampler
// that one of them has chosen.
inline bool MayMissNeighbours(const CShaderInstruction& il, IROpcode message, SHADER_TYPE stage)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    // A non-uniform index of either the texture or the sampler is enough. The trait picks the
    // messages whose result hangs on neighbouring pixels.
    return stage == SHADER_TYPE::Pixel && TraitsOf(message).Has(IRTrait::StopsSinking) &&
           (il.GetSourceRegister(GetOpcodeResourceSourceIndex(header)).nonUniformIndex ||
            il.GetSourceRegister(GetOpcodeSamplerSourceIndex(header)).nonUniformIndex);
}

// First settles the message, as its parameters decide what is read, then reads the sources, fills
// the request, sends it and stores the texel. The description must be complete before the request
// is made, because the request keeps a copy.
template <class Operation>
void TranslateSample(Operation& op)
{
    const SShaderOpcodeToken& header = op.il.GetHeader();
    const SampledTexture texture = FindSampledTexture(op);
    const SampleOperands operands = OperandsOfSample(header.opcode);
    Sampling sampling = DescribeSampling(op.setup, texture.memory, texture.shape, op.il);
    for (const SampledSource& operand : operands.sources)
        sampling.hasClamp |= operand.parameter == SamplerParameter::Clamp;
    // A gather returns one component of four texels. The program names it by the first selector of
    // the sampler operand: s0.y gathers the second component.
    if (header.opcode == ILOpcode::Gather || header.opcode == ILOpcode::GatherOffset ||
        header.opcode == ILOpcode::GatherOffsetCompare)
        sampling.gatheredComponent = op.il.GetSourceRegister(GetOpcodeSamplerSourceIndex(header)).Selector(0);

    const bool hasLevelForGradients = header.opcode == ILOpcode::SampleCompareGradient &&
                                      op.setup.hardware.Has(Workaround::GradientCompareEmulated);
    // The emulated comparison takes a level in place of gradients. It is chosen before
    // ReplaceableForm, which knows this message too.
    IROpcode message = hasLevelForGradients ? IROpcode::Vec4SampleCompareLod : op.row.opcode;
    if (!Operation::kIsVec4 && texture.IsBuffer() && header.opcode == ILOpcode::LoadTexel)
        message = IROpcode::SampleLoadBuffer;
    if (op.stage.HasReplaceableComparisons())
        message = ReplaceableForm(message);
    const uint32_t sampler = op.il.GetSourceRegister(GetOpcodeSamplerSourceIndex(header)).number;
    // Applies to the plain sample alone; messages changed above keep their opcode.
    if (message == IROpcode::Sample && op.stage.HasColorKey(sampler))
        message = IROpcode::SampleInstrumented;
    sampling.servesNeighbours = !Operation::kIsVec4 && MayMissNeighbours(op.il, message, sampling.stage);
    // While this is set, the instructions that prepare the parameters run for switched-off
    // channels too, so that neighbours have valid coordinates. A setting that was already on stays
    // on.
    const bool wasForAll = std::exchange(op.ir.noMask, op.ir.noMask || sampling.servesNeighbours);
    SampleSources sources(op, operands, sampling);
    // Has to happen before the request copies `sampling`, as MoveTexel clears the offsets in it.
    if (Operation::kIsVec4 && LoadsTexel(header.opcode) &&
        op.setup.hardware.Has(Workaround::NoTexelLoadOffsets))
        sources.SetPlace(MoveTexel(op, sources[0], sampling.offsets));
    SamplerRequest request(op, message, sampling);
    request.SetTextureIndex(texture.index);
    if (!LoadsTexel(header.opcode))
        request.SetSampler(FindSampler(op.ir, op.stage, op.il, GetOpcodeSamplerSourceIndex(header)));
    SampleParameters(op, texture, operands, sources).SetIn(request, hasLevelForGradients);
    // Goes back before the result is stored, so that switched-off channels don't have their
    // registers overwritten on account of the neighbours.
    op.ir.noMask = wasForAll;

    const uint32_t texel = op.NewValue(), status = op.NewValue();
    if (header.returnsMappingStatus)
        request.ReturnStatus(status);
    request.Send(texel);
    // Decided at compile time, so that the call isn't instantiated for the vec4 path.
    if constexpr (!Operation::kIsVec4)
        if (message == IROpcode::SampleInstrumented)
            op.stage.ApplyColorKey(op, sampler);
    // Done before the result is stored, because the swizzle there may pick these components.
    if (header.opcode == ILOpcode::LevelOfDetail) // two numbers
        op.WithComponents(SShaderWriteMask::Z | SShaderWriteMask::W, [&] {
            op.Op(IROpcode::Vec4Move)
                .Dst({texel, SShaderWriteMask::Z | SShaderWriteMask::W, IRDataType::U32})
                .Src(IRValue::Immediate(0u));
        });
    StoreMemoryResult(op, texel, op.il.GetSourceRegister(texture.source).Swizzle(), status,
                      DataOf(texture.memory.data));
}

// The sampler reads no texel that is bound as two, and its messages don't wait for earlier threads.
template <class Operation>
void TranslateTexelLoadUav(Operation& op)
{
    const SURFACE_FORMAT declared = op.stage.GetSurfaceFormat(op.il.GetSourceRegister(1).number);
    const std::optional<SurfaceFormat> format = FindSurfaceFormat(declared, op.setup.generation);
    // A format that isn't found counts as not wide, and the load goes to the sampler unless it is
    // ordered.
    const bool isWide = format && format->fields == TexelFields::Wide;
    isWide || op.il.GetHeader().scope == ILScope::Ordered ? TranslateTexelLoad(op) : TranslateSample(op);
}

// One sample of a texel. Memory has equal ones once: a first message tells where each of them is.
template <class Operation>
void TranslateSampleLoad(Operation& op)
{
    using enum SamplerParameter;
    constexpr uint32_t kLevelSource = 3;
    const SShaderOpcodeToken& header = op.il.GetHeader();
    const bool hasLevel = header.opcode == ILOpcode::LoadMultisampleExtended;
    const SampledTexture texture = FindSampledTexture(op);
    const SHADER_RESOURCE_TYPE type = texture.memory.shape;
    // Other shapes have no samples to choose from.
    if (type != SHADER_RESOURCE_TYPE::Texture2D && type != SHADER_RESOURCE_TYPE::Texture2DArray)
        return op.Refuse();
    const Sampling sampling = DescribeSampling(op.setup, texture.memory, texture.shape, op.il);
    const IRValue place = ReadMemorySource(op, 0, static_cast<uint8_t>((1 << sampling.coordinates) - 1));
    const IRValue sample = ReadMemorySource(op, 2, SShaderWriteMask::W).Channel(3);
    // Without a level in the program, zero is set for both messages.
    const IRValue level = hasLevel ? ReadMemorySource(op, kLevelSource).Channel(0) : IRValue::Immediate(0u);
    // Both messages start from the same texture, place and level. They must mean the same texel,
    // or the control value would not describe the samples that the second one reads.
    const auto begin = [&](IROpcode opcode) {
        SamplerRequest request(op, opcode, sampling);
        request.SetTextureIndex(texture.index);
        request.SetCoordinates(place);
        request.Set(Level, level);
        return request;
    };

    const uint32_t control = op.NewValue(), texel = op.NewValue(), status = op.NewValue();
    // Must be sent first: its result is a parameter of the second message.
    begin(hasLevel ? IROpcode::SampleMultisampleControlLod : IROpcode::Vec4MultisampleControlRead)
        .Send(control);
    IROpcode message = op.row.opcode;
    if (!Operation::kIsVec4 && op.setup.generation >= Generation::FamD)
        message = hasLevel ? IROpcode::SampleLoadMultisampleWideLod : IROpcode::SampleLoadMultisampleWide;
    SamplerRequest request = begin(message);
    // The sample's number goes along with the two control dwords, by which the sampler finds the
    // stored sample that it shares.
    request.Set(SampleIndex, sample);
    request.Set(Control, IRValue(control).Channel(0));
    request.Set(ControlHigh, IRValue(control).Channel(1));
    // The status belongs to the message that reads the texel; the first one isn't asked for it.
    if (header.returnsMappingStatus)
        request.ReturnStatus(status);
    request.Send(texel);
    StoreMemoryResult(op, texel, op.il.GetSourceRegister(texture.source).Swizzle(), status);
}

} // namespace OXA
