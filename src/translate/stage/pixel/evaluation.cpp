// Inputs at a place of the program's choice: an offset from the pixel's centre, a sample or the centroid.
#include "il/il_state.h"
#include "ir/classes/stage/pixel_auxiliary.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_payload.h"
#include "shader/pixel_shader.h"
#include "translate/common/memory_access.h"
#include "translate/operand_location.h"
#include "translate/stage/pixel/operations.h"
#include "translate/stage/pixel/translator.h"
#include "translate/stage/pixel/weights.h"

namespace OXA {
namespace {

constexpr uint32_t kNibble = 15;

// Offsets are sixteenths of a pixel: four bits with a sign, of which there is one number less above 0.
uint32_t TurnedOffset(uint32_t offset) { return offset == 8 ? 7 : -offset & kNibble; }

// The weights of two registers for each eight pixels; those of a half follow the other's.
class Weights
{
public:
    Weights(ScalarOperation& op, bool isLinear)
        : op_(op), isLinear_(isLinear), registers_(2 * op.context.registersPerValue),
          first_(op.context.translated.Take(registers_ * op.HalfCount()))
    {
    }
    uint32_t First() const { return first_; }

    template <class SetUp>
    void Ask(IROpcode opcode, uint8_t position, SetUp setUp)
    {
        for (uint32_t half = 0; half < op_.HalfCount(); ++half) {
            CIRStep step = op_.One(opcode, half);
            step.Dst(Of(half)).Set(&CIRPixelAuxiliary::samples,
                                   {.position = position, .isLinear = isLinear_});
            setUp(step, half);
        }
    }
    void Ask(IROpcode opcode, uint32_t position = 0)
    {
        Ask(opcode, static_cast<uint8_t>(position), [](CIRStep&, uint32_t) {});
    }

    void AskAtOffsets(const IRValue& x, const IRValue& y)
    {
        Ask(IROpcode::PixelEvaluateOffset, 0, [&](CIRStep& step, uint32_t half) {
            step.Dst(op_.context.translated.Take(registers_));
            for (const IRValue& offset : {x, y})
                step.Src(op_.RegisterOf(offset.reg, SwizzleComponent(offset.swizzle, 0), half));
        });
    }

    // The sample stands where the message has it.
    void AskAtSamples(uint32_t sample)
    {
        const IROpcode opcode = isLinear_ ? IROpcode::BarycentricsAtSampleNonPerspective
                                          : IROpcode::BarycentricsAtSamplePerspective;
        const uint32_t value = op_.context.TakeValue();
        op_.WithComponents(SShaderWriteMask::XY, [&] {
            op_.Op(IROpcode::Vec4Move)
                .Dst({value, SShaderWriteMask::XY, IRDataType::U32})
                .Src(IRValue::Immediate(0u));
        });
        FindWeightsAtSamples(op_, opcode, sample, value);
        for (uint32_t half = 0; half < op_.HalfCount(); ++half)
            PackWeights(op_, value, Of(half), half);
    }

private:
    uint32_t Of(uint32_t half) const { return first_ + half * registers_; }

    ScalarOperation& op_;
    const bool isLinear_;
    const uint32_t registers_;
    const uint32_t first_;
};

void AskAtOffset(ScalarOperation& op, Weights& weights, bool isTurned)
{
    const std::optional<uint32_t> right = FindImmediate(op.il, 1, 0), down = FindImmediate(op.il, 1, 1);
    if (right && down) {
        const uint32_t x = *right & kNibble, y = *down & kNibble;
        return weights.Ask(IROpcode::PixelEvaluateOffsetImmediate, x | (isTurned ? TurnedOffset(y) : y) << 4);
    }
    constexpr uint32_t kAbove = 28;
    const uint32_t offset = op.Scratch(1);
    op.WithComponents(SShaderWriteMask::XY, [&] {
        op.FetchSource(1);
        const IRTarget sixteenths(offset, SShaderWriteMask::XY, IRDataType::S32);
        op.Op(IROpcode::Vec4Move).Dst(sixteenths).Src(op.Source(1));
        op.Op(IROpcode::Vec4ShiftLeft).Dst(sixteenths).Src(offset).Src(IRValue::Immediate(kAbove));
        op.Op(IROpcode::Vec4ShiftRightSigned).Dst(sixteenths).Src(offset).Src(IRValue::Immediate(kAbove));
    });
    if (isTurned)
        op.WithComponents(SShaderWriteMask::Y, [&] {
            const IRTarget y(offset, SShaderWriteMask::Y, IRDataType::S32);
            op.Op(IROpcode::Vec4Move).Dst(y).Src(-IRValue(offset));
            op.Op(IROpcode::Vec4MinimumS32).Dst(y).Src(offset).Src(IRValue::Immediate(7u));
        });
    weights.AskAtOffsets(offset, IRValue(offset).Channel(1));
}

void AskAtSample(ScalarOperation& op, Weights& weights)
{
    if (const std::optional<uint32_t> number = FindImmediate(op.il, 1, 0))
        return weights.Ask(IROpcode::PixelEvaluateSample, (*number & kNibble) << 4);
    const uint32_t sample = op.Scratch(1);
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.FetchSource(1);
        const IRTarget number(sample, SShaderWriteMask::X, IRDataType::U32);
        op.Op(IROpcode::Vec4Move).Dst(number).Src(op.SourceFor(IROpcode::Vec4And, 1));
        op.Op(IROpcode::Vec4And).Dst(number).Src(sample).Src(IRValue::Immediate(kNibble));
        op.Op(IROpcode::Vec4ShiftLeft).Dst(number).Src(sample).Src(IRValue::Immediate(4u));
    });
    weights.AskAtSamples(sample);
}

} // namespace

uint32_t CPixelShaderTranslator::FindWeights(ScalarOperation& op, bool isLinear)
{
    Weights weights(op, isLinear);
    switch (op.il.GetHeader().opcode) {
    case ILOpcode::EvaluateAtOffset:
        AskAtOffset(op, weights, TurnsPositions());
        break;
    case ILOpcode::EvaluateAtSample:
        AskAtSample(op, weights);
        break;
    default:
        weights.Ask(IROpcode::PixelEvaluateCentroid);
        break;
    }
    return weights.First();
}

// Nothing for what is the same everywhere in the pixel.
std::optional<SHADER_INTERPOLATION_MODE> CPixelShaderTranslator::FindMode(uint32_t input,
                                                                          SHADER_CHANNEL channel) const
{
    const CShaderInputDecl& inputs = *setup.program->inputs;
    const SHADER_INTERPOLATION_MODE mode = ResolveInterpolation(state_, inputs, input, channel);
    if (!IsSetUp(shader_, inputs.GetUsage(input, channel)) || PositionsOf(mode) == PayloadKind::None)
        return {};
    return mode;
}

void CPixelShaderTranslator::EvaluateInput(ScalarOperation& op)
{
    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(0);
    const RegisterIndex index = RegisterIndex::OfSource(op.il, 0);
    const uint32_t input = index.Fixed();
    if (token.kind != ILRegister::Input || index.addressing || !setup.program->inputs->IsDeclared(input))
        return op.Refuse();

    // Of the message, unless the payload has the centroid.
    std::optional<uint32_t> weights[2];
    const bool fromPayload =
        op.il.GetHeader().opcode == ILOpcode::EvaluateAtCentroid && TakesCentroidsFromPayload(shader_);
    const uint32_t value = op.Scratch(0);
    const uint8_t wanted = ComponentsOfResult(op.il, token.Swizzle());
    for (const SHADER_CHANNEL channel : kChannels) {
        const auto number = static_cast<uint32_t>(channel);
        if (!(wanted >> number & 1))
            continue;
        const std::optional<SHADER_INTERPOLATION_MODE> mode = FindMode(input, channel);
        const bool isLinear = mode && PositionsOf(*mode) >= PayloadKind::LinearPixel;
        if (mode && !fromPayload && !weights[isLinear])
            weights[isLinear] = FindWeights(op, isLinear);
        for (uint32_t half = 0; half < op.HalfCount(); ++half) {
            const uint32_t into = op.RegisterOf(value, number, half);
            if (!mode) {
                op.One(IROpcode::RegisterMove, half)
                    .Dst(into)
                    .Src(op.RegisterOf(context_.inputs(input, 0, 0, 0), number, half));
                continue;
            }
            const uint32_t from = fromPayload ? PayloadRegister(isLinear ? PayloadKind::LinearCentroid
                                                                         : PayloadKind::PerspectiveCentroid,
                                                                half)
                                              : *weights[isLinear] + half * 2 * context_.registersPerValue;
            InterpolateBy(op, from, {input, number, *mode}, into, half);
        }
    }
    StoreMemoryResult(op, value, token.Swizzle());
}

void TranslateEvaluation(ScalarOperation& op)
{
    static_cast<CPixelShaderTranslator&>(op.stage).EvaluateInput(op);
}

} // namespace OXA
