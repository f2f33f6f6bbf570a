// What leaves a pixel: which colours go to which render targets, with depth, stencil and coverage beside
// them.
#include "translate/stage/pixel/outputs.h"

#include "il/il_state.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_payload.h"
#include "translate/profiling.h"
#include "translate/scalar/translator.h"

namespace OXA {
namespace {

constexpr bool IsDepth(SHADER_USAGE usage)
{
    return usage == SHADER_USAGE::Depth || usage == SHADER_USAGE::DepthGreaterEqual ||
           usage == SHADER_USAGE::DepthLessEqual;
}

} // namespace

bool CPixelShaderTranslator::WritesTarget(uint32_t target) const
{
    return shader_.IsRenderTarget(target) || (state_.copiedTargets >> target & 1) != 0;
}

CPixelShaderTranslator::Outputs CPixelShaderTranslator::ListOutputs() const
{
    const CShaderInOutDecl& declared = *setup.program->outputs;
    Outputs outputs;
    std::optional<uint32_t> first;
    for (uint32_t reg = CPixelShader::kOutputs; reg-- > 0;)
        if (shader_.IsRenderTarget(reg))
            first = reg;
    for (uint32_t reg = 0; reg < CPixelShader::kOutputs; ++reg) {
        const bool isColor = shader_.IsRenderTarget(reg);
        const bool isWritten = !HasPhases() || (writtenOutputs_ >> (isColor ? reg : first.value_or(0)) & 1);
        if (isWritten && (isColor || (first && state_.copiedTargets >> reg & 1))) {
            const uint32_t color = isColor ? reg : *first;
            outputs.targets[outputs.targetCount++] = {
                .number = reg,
                .color = context_.outputs(color, 0, 0, 0),
                .needsAllBits = (setup.program->use.wholeOutputs >> color & 1) != 0};
        }
        for (uint32_t i = 0; declared.IsDeclared(reg) && i < kChannelCount; ++i) {
            const SHADER_USAGE usage = declared.GetUsage(reg, kChannels[i]);
            if (IsDepth(usage)) {
                if (!outputs.depth || outputs.depth->reg != reg)
                    outputs.depth = {reg, i, usage};
            } else if (usage == SHADER_USAGE::CoverageMask && !state_.ignoresCoverageOutput) {
                outputs.coverage = {reg, i, usage};
            }
        }
    }
    outputs.hasFirstColor = first && outputs.targets[0].color == context_.outputs(*first, 0, 0, 0);
    // The state doesn't tell whether blending wants the second colour.
    outputs.hasSecondColor = outputs.targetCount == 2 && shader_.CountRenderTargets() == 2 &&
                             shader_.IsRenderTarget(0) && shader_.IsRenderTarget(1) &&
                             setup.client != COMPILER_CLIENT_TYPE::Direct3D9;
    if (HasPhases())
        return outputs;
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

std::optional<uint32_t> CPixelShaderTranslator::FindOwnRegister(ILRegister kind, uint32_t number)
{
    const SPixelProperties& properties = *shader_.properties;
    if (kind == ILRegister::StencilReference && properties.writesStencil)
        return context_.stencil();
    if (kind != ILRegister::PairedValue || number >= properties.pairedValues)
        return {};
    if (context_.phaseOutputs == 0)
        context_.ReservePhaseOutputs(properties.pairedValues);
    return context_.RegisterOf(context_.firstPhaseOutput, number * kChannelCount, 0);
}

// All messages of a thread bring depth, stencil and coverage, so those for whole pixels can't wait for a
// phase to compute them.
bool CPixelShaderTranslator::KnowsSharedValues(const Outputs& outputs) const
{
    const auto isWritten = [&](uint32_t reg) { return (writtenOutputs_ >> reg & 1) != 0; };
    return (!outputs.depth || isWritten(outputs.depth->reg)) &&
           (!outputs.coverage || isWritten(outputs.coverage->reg)) &&
           (!shader_.properties->writesStencil || isWritten(kStencilOutput));
}

void CPixelShaderTranslator::WriteOutputs(ScalarOperation& op)
{
    Outputs outputs = ListOutputs();
    if (HasPhases() && !IsInPhase() && outputs.targetCount != 0 && !KnowsSharedValues(outputs))
        op.Refuse();
    RoundPoints(op);
    ApplyFog(op, outputs);
    for (uint32_t i = 0; i < outputs.targetCount; ++i)
        Blend(op, outputs.targets[i]);
    LimitDepth(op, outputs);
    for (uint32_t i = 0; i < outputs.targetCount; ++i)
        for (uint32_t half = 0; half < op.HalfCount(); ++half)
            WriteTarget(op, outputs, outputs.targets[i], half);
    if (HasPhases())
        return;
    if (setup.hardware.Has(Workaround::KeepsHeaderToThreadEnd))
        op.ir.Op(IROpcode::KeepAlive)
            .Set(&CIRTransfer::access, {.readsDeclaredRegisters = true})
            .Src(context_.threadHeader());
}

// Ends the thread all the same.
void CPixelShaderTranslator::WriteNothing(ScalarOperation& op)
{
    Outputs outputs = ListOutputs();
    outputs.hasValues = false;
    const Target last = {.number = outputs.targetCount ? outputs.targets[outputs.targetCount - 1].number : 0,
                         .color = {},
                         .isLast = true};
    EmitProfilingEnd(setup, *this, op.ir);
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        WriteTarget(op, outputs, last, half);
}

} // namespace OXA
