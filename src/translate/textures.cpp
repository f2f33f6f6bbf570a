/*
 * Turns what an instruction says about a texture or sampler into the descriptions that messages
 * are built from. A resource type selects a TextureShape, which DescribeSampling joins with the
 * operand's slot and number and, in its longer form, with the texel offsets of the instruction.
 * OperandsOfSample looks up in a sorted table which sources carry a level, bias, reference or
 * gradient, and in which component. Nothing here keeps state between calls.
 */
#include "translate/textures.h"

#include "il_instruction.h"
#include "translate/ir_building.h"
#include "translate/operand_location.h"

#include <algorithm>
#include <iterator>

namespace OXA {
namespace {

using enum SamplerParameter;
using Il = ILOpcode;

constexpr uint8_t kW = 3;

// Rows stand in ascending order of operation, because OperandsOfSample searches them by halves; a
// new one goes to its place by value, not to the end.
struct Row
{
    ILOpcode operation;
    // Seven is what SampleGradientClamp needs: six derivatives and a clamp. Its row has no free
    // entry left, so a search for the end must also stop at the end of the array.
    SampledSource sources[7] = {}; // those behind the last one have no parameter
    bool isProjected = false;
};
constexpr bool kProjected = true;

// clang-format off
constexpr Row kRows[] = {
    {Il::LoadTexel,                    {{Level, 0, kW}}},
    {Il::SampleClamp,                  {{Clamp, 3}}},
    {Il::SampleBias,                   {{Bias, 3}}},
    {Il::SampleBiasClamp,              {{Bias, 3}, {Clamp, 4}}},
    {Il::SampleGradient,               {{DuDx, 3, 0}, {DvDx, 3, 1}, {DrDx, 3, 2}, {DuDy, 4, 0}, {DvDy, 4, 1}, {DrDy, 4, 2}}},
    {Il::SampleGradientClamp,          {{DuDx, 3, 0}, {DvDx, 3, 1}, {DrDx, 3, 2}, {DuDy, 4, 0}, {DvDy, 4, 1}, {DrDy, 4, 2}, {Clamp, 5}}},
    {Il::SampleLevel,                  {{Level, 3}}},
    {Il::SampleProjected,              {}, kProjected},
    {Il::SampleCompare,                {{Reference, 3}}},
    {Il::SampleCompareClamp,           {{Reference, 3}, {Clamp, 4}}},
    {Il::SampleCompareLevelZero,       {{Reference, 3}}},
    {Il::SampleCompareBias,            {{Reference, 3}, {Bias, 0, kW}}},
    {Il::SampleCompareLevel,           {{Reference, 3}, {Level, 0, kW}}},
    {Il::SampleCompareProjected,       {{Reference, 3}}, kProjected},
    {Il::SampleBiasProjected,          {{Bias, 3}}, kProjected},
    {Il::SampleLevelProjected,         {{Level, 3}}, kProjected},
    {Il::SampleCompareBiasProjected,   {{Bias, 3}, {Reference, 4}}, kProjected},
    {Il::SampleCompareLevelProjected,  {{Level, 3}, {Reference, 4}}, kProjected},
    {Il::SampleCompareGradient,        {{DuDx, 3, 0}, {DvDx, 3, 1}, {DrDx, 3, 2}, {DuDy, 4, 0}, {DvDy, 4, 1}, {DrDy, 4, 2}, {Reference, 5}}},
    {Il::GatherCompare,                {{Reference, 3}}},
    {Il::GatherOffset,                 {{OffsetU, 1, 0}, {OffsetV, 1, 1}}},
    {Il::GatherOffsetCompare,          {{OffsetU, 1, 0}, {OffsetV, 1, 1}, {Reference, 4}}},
    {Il::LoadTexelUav,                 {{Level, 0, kW}}},
};
// clang-format on
static_assert(std::ranges::is_sorted(kRows, {}, &Row::operation));

} // namespace

TextureShape ShapeOf(SHADER_RESOURCE_TYPE type)
{
    // Indexed by the numeric value of the type, so the order must stay that of
    // SHADER_RESOURCE_TYPE. The layer is among the coordinates: Texture2DArray has 3, of which
    // Directions() leaves 2.
    constexpr TextureShape kShapes[] = {
        {},
        {.coordinates = 1},                                 // Buffer
        {.coordinates = 1, .offsets = 1},                   // Texture1D
        {.coordinates = 2, .isArray = true, .offsets = 1},  // Texture1DArray
        {.coordinates = 2, .offsets = 2},                   // Texture2D
        {.coordinates = 3, .isArray = true, .offsets = 2},  // Texture2DArray
        {.coordinates = 3, .offsets = 3},                   // Texture3D
        {.coordinates = 3, .isCube = true},                 // TextureCube
        {.coordinates = 4, .isArray = true, .isCube = true} // TextureCubeArray
    };
    const auto index = static_cast<uint32_t>(type);
    return index < std::size(kShapes) ? kShapes[index] : TextureShape{};
}

Sampling DescribeSampling(const STranslationSetup& setup, const MemoryOperand& texture,
                          const TextureShape& shape)
{
    return {.resource = texture.kind,
            .number = texture.number,
            .slot = texture.slot,
            .coordinates = shape.coordinates,
            .isArray = shape.isArray,
            .returnsIntegers = texture.data == SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger ||
                               texture.data == SHADER_RESOURCE_RETURN_TYPE::SignedInteger,
            .stage = setup.stage};
}

Sampling DescribeSampling(const STranslationSetup& setup, const MemoryOperand& texture,
                          const TextureShape& shape, const CShaderInstruction& il)
{
    Sampling sampling = DescribeSampling(setup, texture, shape);
    const int32_t offsets[] = {il.GetSourceAddressOffsetU(), il.GetSourceAddressOffsetV(),
                               il.GetSourceAddressOffsetW()};
    // The layer of an array is not moved: Texture2DArray takes U and V and drops W. Cubes have no
    // offsets, so theirs keep their defaults.
    for (uint32_t i = 0; i < shape.offsets; ++i)
        sampling.offsets[i] = static_cast<int8_t>(offsets[i]);
    return sampling;
}

SamplerOperand FindSampler(CIRBuilder& ir, const IStageServices& stage, const CShaderInstruction& il,
                           uint32_t source)
{
    SamplerOperand sampler;
    // A failure only goes into ir; the operand is returned all the same, so callers have to look
    // at the status of ir. The location comes first because FindTableIndex takes its number.
    ir.Check(GetSourceOperandLocation(stage, il, source, sampler.location));
    sampler.index = FindTableIndex(il, source, sampler.location.number);
    return sampler;
}

SampleOperands OperandsOfSample(ILOpcode operation)
{
    const Row* row = std::ranges::lower_bound(kRows, operation, {}, &Row::operation);
    // The search gives the first row that is not smaller, which may belong to another operation.
    // An operation without a row gets no further sources and no projection.
    if (row == std::end(kRows) || row->operation != operation)
        return {};
    // The span points into the constant table, so it stays valid after the return. SampleBiasClamp
    // gives two entries.
    const SampledSource* end = std::ranges::find(row->sources, Nothing, &SampledSource::parameter);
    return {{row->sources, end}, row->isProjected};
}

} // namespace OXA
