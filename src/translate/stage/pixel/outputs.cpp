// What leaves a pixel: a message for each render target, with depth, stencil and coverage beside the colours.
#include "device/hardware_info.h"
#include "il/il_state.h"
#include "ir/classes/message/render_target_write.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_payload.h"
#include "shader/pixel_shader.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/translator.h"

#include <array>
#include <optional>

namespace OXA {
namespace {

struct OutputChannel
{
    uint32_t reg;
    uint32_t channel;
    SHADER_USAGE usage;
};

constexpr uint8_t BitOf(OutputRole role) { return static_cast<uint8_t>(1u << static_cast<uint32_t>(role)); }

} // namespace

struct CPixelShaderTranslator::Target
{
    uint32_t number = 0;
    std::optional<uint32_t> color; // output register
    bool isLast = false;
};

struct CPixelShaderTranslator::Outputs
{
    std::array<Target, CPixelShader::kOutputs> targets;
    uint32_t targetCount = 0;
    std::optional<OutputChannel> depth;
    std::optional<OutputChannel> coverage;
};

CPixelShaderTranslator::Outputs CPixelShaderTranslator::ListOutputs() const
{
    const CShaderInOutDecl& declared = *setup.program->outputs;
    Outputs outputs;
    std::optional<uint32_t> first;
    for (uint32_t reg = 0; reg < CPixelShader::kOutputs; ++reg) {
        const bool isColor = shader_.IsRenderTarget(reg);
        if (isColor && !first)
            first = reg;
        if (isColor || (first && state_.copiedTargets >> reg & 1))
            outputs.targets[outputs.targetCount++] = {reg, isColor ? reg : first};
        for (uint32_t i = 0; declared.IsDeclared(reg) && i < kChannelCount; ++i) {
            const SHADER_USAGE usage = declared.GetUsage(reg, kChannels[i]);
            if (usage == SHADER_USAGE::Depth || usage == SHADER_USAGE::DepthGreaterEqual ||
                usage == SHADER_USAGE::DepthLessEqual) {
                if (!outputs.depth || outputs.depth->reg != reg)
                    outputs.depth = {reg, i, usage};
            } else if (usage == SHADER_USAGE::CoverageMask && !state_.ignoresCoverageOutput) {
                outputs.coverage = {reg, i, usage};
            }
        }
    }
    // The thread ends with a message, also when there is nothing to tell.
    outputs.targetCount = std::max(outputs.targetCount, 1u);
    outputs.targets[outputs.targetCount - 1].isLast = true;
    return outputs;
}

// The program promised not to leave the primitive on one side.
void CPixelShaderTranslator::LimitDepth(ScalarOperation& op, const Outputs& outputs)
{
    if (!outputs.depth || outputs.depth->usage == SHADER_USAGE::Depth)
        return;
    const bool isGreater = outputs.depth->usage == SHADER_USAGE::DepthGreaterEqual;
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const uint32_t depth =
            op.RegisterOf(context_.outputs(outputs.depth->reg, 0, 0, 0), outputs.depth->channel, half);
        op.One(isGreater ? IROpcode::ScalarMaximum : IROpcode::ScalarMinimum, half)
            .Dst(depth)
            .Src(depth)
            .Src(PayloadRegister(PayloadKind::SourceDepth, half));
    }
}

void CPixelShaderTranslator::WriteOutputs(ScalarOperation& op)
{
    const Outputs outputs = ListOutputs();
    LimitDepth(op, outputs);
    for (uint32_t i = 0; i < outputs.targetCount; ++i)
        for (uint32_t half = 0; half < op.HalfCount(); ++half)
            WriteTarget(op, outputs, outputs.targets[i], half);
}

// Takes the discarded pixels out of the mask that the header carries.
uint32_t CPixelShaderTranslator::HeaderWithMask(ScalarOperation& op, uint32_t half)
{
    constexpr uint32_t kMaskElement = 7, kRegisterDwords = 8, kOtherBits = 0xFFFF0000;
    const uint32_t header = PayloadRegister(PayloadKind::PixelHeader, half);
    if (!HasDiscard())
        return header;
    const uint32_t mask = context_.translated.Take(1), changed = context_.translated.Take(1);
    const auto step = [&](IROpcode opcode) {
        CIRStep made = op.ir.Op(opcode, kRegisterDwords);
        made.NoMask();
        return made;
    };
    step(IROpcode::FlagRead)
        .Dst(mask)
        .ExtraSrc(context_.flags(CPixelTranslationContext::kPixelMask, 0, half));
    step(IROpcode::ScalarOr).Dst(mask).Src(mask).Src(IRValue::Immediate(kOtherBits));
    step(IROpcode::ScalarAnd).Dst(mask).Src(IRValue(header).Element(kMaskElement)).Src(mask);
    step(IROpcode::ScalarInsertElement)
        .Dst(changed)
        .Src(header)
        .Src(IRValue::Immediate(kMaskElement))
        .Src(mask);
    return changed;
}

void CPixelShaderTranslator::WriteTarget(ScalarOperation& op, const Outputs& outputs, const Target& target,
                                         uint32_t half)
{
    const bool isWide = setup.simdMode == 16;
    const bool isFurther = target.color && target.color != outputs.targets[0].color;
    const SRenderTargetValues values = {
        .sourceAlpha = isFurther && !state_.ignoresSourceAlpha,
        .mask = outputs.coverage.has_value(),
        .colors = target.color ? uint8_t{4} : uint8_t{0},
        .depth = outputs.depth.has_value(),
        .stencil = shader_.properties->writesStencil,
        .form = isWide ? RenderTargetForm::Lanes16 : RenderTargetForm::Lanes8,
    };
    RenderTargetAccess access;
    access.target = target.number;
    access.hasHeader = values.sourceAlpha ||
                       (target.number != 0 && !(state_.headerlessTargets >> target.number & 1)) ||
                       (values.depth && setup.hardware.Has(Workaround::HeaderForDepthOutput)) ||
                       (HasDiscard() && setup.hardware.Has(Workaround::HeaderForDiscard));
    const bool isPredicated = HasDiscard() && !access.hasHeader;

    const auto valueOf = [&](uint32_t reg, uint32_t channel) {
        return op.RegisterOf(context_.outputs(reg, 0, 0, 0), channel, half);
    };
    const uint32_t header = access.hasHeader ? HeaderWithMask(op, half) : 0;
    CIRStep write =
        op.One(RenderTargetWriteOf(values), half, {.predicated = isPredicated, .renderTarget = &access});
    if (values.sourceAlpha)
        write.Src(valueOf(*outputs.targets[0].color, 3));
    if (outputs.coverage)
        write.Src(valueOf(outputs.coverage->reg, outputs.coverage->channel));
    for (uint32_t i = 0; i < values.colors; ++i)
        write.Src(valueOf(*target.color, i));
    if (outputs.depth)
        write.Src(valueOf(outputs.depth->reg, outputs.depth->channel));
    if (values.stencil)
        op.Refuse();
    if (access.hasHeader)
        write.Src(context_.threadHeader()).Src(header);
    if (isPredicated)
        write.ExtraSrc(context_.flags(CPixelTranslationContext::kPixelMask, 0, half));

    if (auto* message = static_cast<CIRRenderTargetWrite*>(write.Get())) {
        const bool isClamped = target.color && state_.clampedTargets >> *target.color & 1;
        message->saturated = isClamped ? BitOf(OutputRole::Color) : 0;
        if (values.sourceAlpha && state_.clampedTargets >> *outputs.targets[0].color & 1)
            message->saturated |= BitOf(OutputRole::SourceAlpha);
        message->isLastTarget = target.isLast;
        message->endsThread = target.isLast && half + 1 == op.HalfCount();
        message->isHighHalf = context_.MapHalf(half) != 0;
    }
}

} // namespace OXA
