// One message to a render target: what it brings, and how it leaves out the pixels that were discarded.
#include "device/hardware_info.h"
#include "il/il_state.h"
#include "ir/classes/message/render_target_write.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_payload.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/outputs.h"

#include <cassert>

namespace OXA {
namespace {

constexpr uint8_t BitOf(OutputRole role) { return static_cast<uint8_t>(1u << static_cast<uint32_t>(role)); }

} // namespace

struct CPixelShaderTranslator::TargetWrite
{
    SRenderTargetValues values;
    IROpcode opcode = IROpcode::None;
    RenderTargetAccess access;
    uint8_t saturated = 0;
    bool isPredicated = false;
    bool isEmpty = false; // reaches no pixel
    bool lacksColor = false;
    uint8_t eighth = 0; // messages for eight pixels serve those before or behind the middle of sixteen

    static constexpr uint32_t kMost = 12;
    IRValue sources[kMost] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    uint32_t sourceCount = 0;

    void Add(const IRValue& value)
    {
        assert(sourceCount < kMost);
        sources[sourceCount++] = value;
    }
};

void CPixelShaderTranslator::WriteTarget(ScalarOperation& op, const Outputs& outputs, const Target& target,
                                         uint32_t half)
{
    const bool isWide = setup.simdMode == 16;
    // Clearing blends nothing. With a depth, its first form is an ordinary write.
    const CLEAR_PS clear = shader_.properties->clearType;
    const bool clears = clear == CLEAR_PS::Form2 || (clear == CLEAR_PS::Form1 && !outputs.depth);
    const bool isFurther =
        !clears && target.color && outputs.hasFirstColor && target.color != outputs.targets[0].color;
    const auto valueOf = [&](const OutputChannel& output) -> IRValue {
        if (!outputs.hasValues)
            return IRValue::Immediate(0u);
        return op.RegisterOf(context_.outputs(output.reg, 0, 0, 0), output.channel, half);
    };
    TargetWrite write;
    write.values = {.sourceAlpha = isFurther && !state_.ignoresSourceAlpha,
                    .mask = outputs.coverage.has_value(),
                    .depth = outputs.depth.has_value(),
                    .stencil = shader_.properties->writesStencil,
                    .form = isWide ? RenderTargetForm::Lanes16 : RenderTargetForm::Lanes8};
    if (write.values.sourceAlpha)
        write.Add(op.RegisterOf(*outputs.targets[0].color, 3, half));
    if (outputs.coverage)
        write.Add(valueOf(*outputs.coverage));
    clears ? AddClearColor(op, target, half, write) : AddColors(op, outputs, target, half, write);
    if (outputs.depth)
        write.Add(valueOf(*outputs.depth));
    if (write.values.stencil) {
        // Drivers of older generations never learn that there is one.
        if (setup.generation < Generation::FamD)
            op.Refuse();
        write.Add(outputs.hasValues ? context_.stencil() : context_.threadHeader());
    }

    write.access.needsAllBits = target.needsAllBits ||
                                (write.values.sourceAlpha && outputs.targets[0].needsAllBits) ||
                                (outputs.hasSecondColor && outputs.targets[1].needsAllBits);

    const SHardwareFlags& hardware = setup.hardware;
    const bool isDual = write.values.form == RenderTargetForm::DualSourceLow;
    write.access.target = target.number;
    write.access.hasHeader =
        write.values.sourceAlpha ||
        (target.number != 0 && !(state_.headerlessTargets >> target.number & 1)) ||
        (write.values.depth && hardware.Has(Workaround::HeaderForDepthOutput)) ||
        (HasDiscard() && hardware.Has(Workaround::HeaderForDiscard)) ||
        (isDual && !write.values.stencil && hardware.Has(Workaround::HeaderForDualSource));
    write.access.isPerSample = IsInPhase();
    write.access.hasHeader |= IsInPhase() || !outputs.hasValues;
    write.isEmpty = !outputs.hasValues;
    write.isPredicated = HasDiscard() && !write.access.hasHeader;
    if (write.opcode == IROpcode::None)
        write.opcode = RenderTargetWriteOf(write.values);
    if (!isDual || !isWide)
        return Send(op, write, target, half);

    // Messages with two colours serve eight pixels.
    TargetWrite eighths[2] = {write, write};
    for (uint32_t i = 0; i < write.sourceCount; ++i) {
        const std::array<uint32_t, 2> parts = op.SplitEighths(write.sources[i].reg, op.ChannelGroup(half));
        for (uint32_t eighth = 0; eighth < 2; ++eighth)
            eighths[eighth].sources[i] = parts[eighth];
    }
    eighths[1].eighth = 1;
    eighths[1].values.form = RenderTargetForm::DualSourceHigh;
    eighths[1].opcode = RenderTargetWriteOf(eighths[1].values);
    for (const TargetWrite& eighth : eighths)
        Send(op, eighth, target, half);
}

void CPixelShaderTranslator::AddColors(ScalarOperation& op, const Outputs& outputs, const Target& target,
                                       uint32_t half, TargetWrite& write)
{
    if (!target.color)
        return;
    const auto isClamped = [&](uint32_t number) { return (state_.clampedTargets >> number & 1) != 0; };
    const auto addFrom = [&](uint32_t color) {
        for (uint32_t i = 0; i < kChannelCount; ++i)
            write.Add(op.RegisterOf(color, i, half));
        write.values.colors += kChannelCount;
    };
    if (write.values.sourceAlpha && isClamped(outputs.targets[0].number))
        write.saturated |= BitOf(OutputRole::SourceAlpha);
    if (isClamped(target.number))
        write.saturated |= BitOf(OutputRole::Color);
    if (write.values.sourceAlpha && payload_.HasSingle(PayloadKind::AlphaAdjustment)) {
        const uint32_t alpha = op.RegisterOf(*target.color, 3, half);
        op.One(IROpcode::ScalarMaximum, half)
            .NoMask()
            .Dst(alpha)
            .Src(IRValue(PayloadRegister(PayloadKind::AlphaAdjustment, half)).Element(0))
            .Src(alpha);
    }
    addFrom(*target.color);
    if (outputs.hasSecondColor && target.number == 0) {
        write.values.form = RenderTargetForm::DualSourceLow;
        addFrom(*outputs.targets[1].color);
        if (isClamped(target.number)) // where both colours go
            write.saturated |= BitOf(OutputRole::SecondColor);
    }
}

// Clearing writes one colour to all pixels. Messages that need it only once serve sixteen of them.
void CPixelShaderTranslator::AddClearColor(ScalarOperation& op, const Target& target, uint32_t half,
                                           TargetWrite& write)
{
    constexpr uint32_t kPlaneElements = 4, kConstantElement = 3;
    const bool isWide = setup.simdMode == 16;
    if (write.values.stencil)
        return op.Refuse();
    if (state_.clampedTargets >> target.number & 1)
        write.saturated = BitOf(OutputRole::Color);
    if (isWide)
        write.values.form = RenderTargetForm::Lanes16Replicated;

    // In the second form, pixels 0 to 3 have the four channels.
    if (shader_.properties->clearType == CLEAR_PS::Form2) {
        if (!target.color || write.values.mask || write.values.depth)
            return op.Refuse();
        const IRValue color(op.RegisterOf(*target.color, 0, half));
        write.values.colors = isWide ? 1 : kChannelCount;
        if (isWide)
            write.opcode = IROpcode::RenderTargetWriteClearChannel;
        for (uint32_t i = 0; i < write.values.colors; ++i)
            write.Add(isWide ? color : color.Element(i));
        return;
    }

    // In the first, it is the last colour that comes in.
    const CShaderInputDecl& inputs = *setup.program->inputs;
    std::optional<uint32_t> input;
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber(); ++reg)
        for (const SHADER_CHANNEL channel : kChannels)
            if (inputs.IsDeclared(reg) && inputs.GetUsage(reg, channel) == SHADER_USAGE::Color)
                input = reg;
    write.lacksColor = !input;
    if (!input || !target.color)
        return;
    const uint32_t pairs[2] = {context_.attributeSetup(*input, 0), context_.attributeSetup(*input, 1)};
    write.values.colors = isWide ? 1 : kChannelCount;
    if (isWide) {
        const uint32_t both = context_.translated.Take(2);
        op.ir.Op(IROpcode::RegisterJoin, {.parts = 2}).Dst(both).Src(pairs[0]).Src(pairs[1]);
        return write.Add(both);
    }
    for (uint32_t i = 0; i < kChannelCount; ++i)
        write.Add(IRValue(pairs[i / 2]).Element(i % 2 * kPlaneElements + kConstantElement));
}

void CPixelShaderTranslator::Send(ScalarOperation& op, const TargetWrite& write, const Target& target,
                                  uint32_t half)
{
    const bool servesSixteen = write.values.form == RenderTargetForm::Lanes16 ||
                               write.values.form == RenderTargetForm::Lanes16Replicated;
    const uint32_t width = servesSixteen ? 16 : 8;
    const uint32_t header = write.access.hasHeader ? HeaderWithMask(op, half, write.isEmpty) : 0;
    CIRStep step =
        op.ir.Op(write.opcode, width,
                 {.registers = width / 8, .predicated = write.isPredicated, .renderTarget = &write.access});
    step.ChannelGroup(op.ChannelGroup(half) + write.eighth);
    for (uint32_t i = 0; i < write.sourceCount; ++i)
        step.Src(write.sources[i]);
    if (write.access.isPerSample)
        step.Src(sampleOfWrites_);
    if (write.access.hasHeader)
        step.Src(context_.threadHeader()).Src(header);
    if (write.isPredicated)
        step.ExtraSrc(context_.flags(CPixelTranslationContext::kPixelMask, 0, half));
    if (auto* message = As<CIRRenderTargetWrite>(step.Get())) {
        message->saturated = write.saturated;
        message->isLastTarget = target.isLast;
        message->endsThread = target.isLast && half + 1 == op.HalfCount();
        message->isHighHalf = half != 0;
        message->lacksColor = write.lacksColor;
    }
}

// Takes the discarded pixels out of the mask that the header carries.
uint32_t CPixelShaderTranslator::HeaderWithMask(ScalarOperation& op, uint32_t half, bool isEmpty)
{
    constexpr uint32_t kMaskElement = 7, kRegisterDwords = 8, kOtherBits = 0xFFFF0000;
    const uint32_t header = PayloadRegister(PayloadKind::PixelHeader, half);
    if (!HasDiscard() && !isEmpty)
        return header;
    const uint32_t mask = context_.translated.Take(1), changed = context_.translated.Take(1);
    const auto step = [&](IROpcode opcode) {
        CIRStep made = op.ir.Op(opcode, kRegisterDwords);
        made.NoMask();
        return made;
    };
    if (isEmpty) {
        step(IROpcode::ScalarMove).Dst({mask, kAllComponents, IRDataType::U32}).Src(IRValue::Immediate(0u));
    } else {
        step(IROpcode::FlagRead)
            .Dst(mask)
            .ExtraSrc(context_.flags(CPixelTranslationContext::kPixelMask, 0, half));
        step(IROpcode::ScalarOr).Dst(mask).Src(mask).Src(IRValue::Immediate(kOtherBits));
        step(IROpcode::ScalarAnd).Dst(mask).Src(IRValue(header).Element(kMaskElement)).Src(mask);
    }
    step(IROpcode::ScalarInsertElement)
        .Dst(changed)
        .Src(header)
        .Src(IRValue::Immediate(kMaskElement))
        .Src(mask);
    return changed;
}

} // namespace OXA
