// The part of a program that runs for each sample, behind the one that runs for whole pixels: a loop in the
// same kernel. Inputs have other values in each round, and messages name the sample that they write.
#include "il/functions.h"
#include "il/il_state.h"
#include "il/opcode_table.h"
#include "il/program.h"
#include "ir/classes/control/label.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_payload.h"
#include "shader/pixel_shader.h"
#include "translate/common/flow_control.h"
#include "translate/common/sample_positions.h"
#include "translate/register_index.h"
#include "translate/scalar/sampler_request.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/operations.h"
#include "translate/stage/pixel/outputs.h"

namespace OXA {

bool CPixelShaderTranslator::IsInPhase() const
{
    return currentFunction_ && currentFunction_->Kind() == ILFunctionKind::Entry;
}

bool CPixelShaderTranslator::HasPhases() const
{
    const RefPtr<CShaderILFunctionList>& phases = setup.program->FunctionsOf(ILFunctionKind::Entry);
    return phases && phases->Size() != 0;
}

void CPixelShaderTranslator::FindWrittenOutputs()
{
    writtenOutputs_ = 0;
    for (const RefPtr<CShaderILFunctionList>& list : setup.program->functions)
        for (uint32_t i = 0; list && HasPhases() && i < list->Size(); ++i) {
            CShaderILFunction& function = *list->GetFunction(i);
            // Only the main program calls others.
            const bool isCalled =
                !IsInPhase() && function.Kind() != ILFunctionKind::Entry && function.Calls().reachable;
            if (&function == currentFunction_ || isCalled)
                FindOutputsWrittenBy(function);
        }
}

void CPixelShaderTranslator::FindOutputsWrittenBy(CShaderILFunction& function)
{
    const CShaderInstructionList* program = function.GetInstructions();
    for (uint32_t i = 0; program && i < program->GetInstructionCount(); ++i) {
        const CShaderInstruction* il = program->GetInstruction(i);
        for (uint32_t d = 0; il && d < GetOpcodeNumDestinations(il->GetHeader()); ++d) {
            const ILRegister kind = il->GetDestinationRegister(d).kind;
            const RegisterIndex index = RegisterIndex::OfDestination(*il, d);
            if (kind == ILRegister::Output && index.addressing)
                writtenOutputs_ |= shader_.properties->indexedOutputs[IsInPhase()];
            else if (kind == ILRegister::Output && index.Fixed() < CPixelShader::kOutputs)
                writtenOutputs_ |= 1u << index.Fixed();
            else if (kind == ILRegister::StencilReference)
                writtenOutputs_ |= 1u << kStencilOutput;
        }
    }
}

// Where it is measured from the sample, in place of the pixel.
void CPixelShaderTranslator::MoveToSample(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel)
{
    const IRValue place = IRValue(samplePlace_).Channel(static_cast<uint32_t>(channel));
    op.Op(IROpcode::ScalarAdd)
        .Dst({into, static_cast<uint8_t>(MaskOf(channel))})
        .Src(into)
        .Src(channel == SHADER_CHANNEL::Y && TurnsPositions() ? -place : place);
}

void CPixelShaderTranslator::SetUpSampleOfPhase(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel,
                                                SHADER_USAGE usage)
{
    const auto mask = static_cast<uint8_t>(MaskOf(channel));
    if (usage == SHADER_USAGE::SampleIndex) {
        op.Op(IROpcode::RegisterMove).Dst({into, mask}).Src(IRValue(sample_).Channel(0));
        return;
    }
    // Counted from the pixel's corner.
    op.Op(IROpcode::ScalarMove).Dst({into, mask, IRDataType::F32}).Src(IRValue::Immediate(0.5f));
    if (channel <= SHADER_CHANNEL::Y)
        MoveToSample(op, into, channel);
}

void CPixelShaderTranslator::OpenPhase(ScalarOperation& op)
{
    sample_ = context_.TakeValue();
    const IRValue samples(CountTargetSamples(op));
    const IRTarget counter(sample_, SShaderWriteMask::X, IRDataType::U32);
    // Messages ask the first channel, which may serve no pixel.
    op.Op(IROpcode::ScalarMove).NoMask().Dst(counter).Src(IRValue::Immediate(0u));
    if (HasDiscard())
        CopyFlags(op, kPixelMask, kKeptPixelMask);

    op.ir.Check(scalar_->constructs.Enter(ILOpcode::Loop));
    EmitLoopBegin(op, false);
    op.Test(IROpcode::Vec4CompareU32, ILComparison::GreaterEqual, sample_, samples.Channel(0));
    const IRValue isOver = op.Tested(kIdentitySwizzle); // which may take an instruction, in front of the jump
    JumpOut(op, IROpcode::LoopBreakConditional, labels.GetBreakLabel()).Predicate(isOver);
    if (HasDiscard())
        CopyFlags(op, kKeptPixelMask, kPixelMask);

    // Messages have the sample in other bits.
    const auto shifted = [&](uint32_t places) {
        const uint32_t result = context_.TakeValue();
        op.Op(IROpcode::ScalarShiftLeft)
            .NoMask()
            .Dst({result, SShaderWriteMask::X, IRDataType::U32})
            .Src(sample_)
            .Src(IRValue::Immediate(places));
        return result;
    };
    sampleOfWrites_ = shifted(6);
    const uint32_t weightOf = shifted(4), parts = context_.registersPerValue;
    for (uint32_t i = 0; i < std::size(payload_.barycentrics); ++i) {
        if (!payload_.barycentrics[i])
            continue;
        const bool isLinear =
            SPixelPayload::kFirstBarycentrics + i >= static_cast<uint32_t>(PayloadKind::LinearPixel);
        for (uint32_t half = 0; half < op.HalfCount(); ++half) {
            sampleWeights_[i][half] = context_.translated.Take(2 * parts);
            op.One(isLinear ? IROpcode::BarycentricsAtSampleNonPerspective
                            : IROpcode::BarycentricsAtSamplePerspective,
                   half)
                .Dst(sampleWeights_[i][half])
                .Src(IRValue(op.RegisterOf(weightOf, 0, half)).Element(0));
        }
    }
    samplePlace_ = context_.TakeValue();
    FindSamplePosition(op, samples.Channel(0), sample_, samplePlace_);
    const bool hasEffects = shader_.HasPhaseWithEffects();
    if (!payload_.hasCoverage || (state_.seesWholeCoverage && !hasEffects))
        return;
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        wholeCoverage_[half] = context_.translated.Take(parts);
        if (!state_.seesWholeCoverage)
            LimitCoverageToSample(op, wholeCoverage_[half], op.RegisterOf(sample_, 0, half), half);
    }
    if (hasEffects)
        KeepCoveredSamples(op);
}

// The hardware leaves out the colours of the others. Memory would take what they write.
void CPixelShaderTranslator::KeepCoveredSamples(ScalarOperation& op)
{
    constexpr uint32_t kMask = CPixelTranslationContext::kPixelMask;
    const uint32_t isCovered = context_.TakeValue();
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        op.One(IROpcode::ScalarShiftRight, half)
            .Dst({op.RegisterOf(isCovered, 0, half), kAllComponents, IRDataType::U32})
            .Src(wholeCoverage_[half])
            .Src(op.RegisterOf(sample_, 0, half));
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4And).Dst(isCovered).Src(isCovered).Src(IRValue::Immediate(1u));
        op.Compare(IROpcode::Vec4CompareU32, ILComparison::NotEqual, isCovered, IRValue::Immediate(0u), kMask)
            .Predicate(kMask);
    });
}

void CPixelShaderTranslator::ClosePhase(ScalarOperation& op)
{
    op.Op(IROpcode::ScalarAddU32)
        .NoMask()
        .Dst({sample_, SShaderWriteMask::X, IRDataType::U32})
        .Src(sample_)
        .Src(IRValue::Immediate(1u));
    EmitLoopEnd(op);
    op.ir.Check(scalar_->constructs.Enter(ILOpcode::EndLoop));
}

// The phase takes the place of a label. Behind it nothing is left but to end the thread.
void CPixelShaderTranslator::EndPhases(ScalarOperation& op)
{
    uint32_t label = 0;
    op.ir.Check(labels.AllocateLabel(label));
    const CShaderILFunction* const phase = setup.program->FunctionsOf(ILFunctionKind::Entry)->GetFunction(0);
    op.ir.Op(IROpcode::Label).Src(IRValue::Immediate(label)).Set(&CIRLabel::attribute, phase->Number());
    WriteNothing(op);
}

} // namespace OXA
