#include "translate/stage/pixel/translator.h"

#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_compile_state.h"
#include "shader/pixel_payload.h"
#include "shader/pixel_shader.h"
#include "translate/payload_registers.h"
#include "translate/profiling.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/operations.h"

#include <algorithm>

namespace OXA {

CPixelShaderTranslator::CPixelShaderTranslator(const STranslationSetup& setup,
                                               const SPixelTranslation& translation)
    : CILTranslator(setup), shader_(translation.shader), state_(translation.state),
      payload_(translation.payload), loopsToLeave_(translation.loopsToLeave),
      context_(static_cast<CPixelTranslationContext&>(setup.context))
{
}

CPixelShaderTranslator::~CPixelShaderTranslator() = default;

ErrorCode CPixelShaderTranslator::Initialize()
{
    scalar_ = CScalarTranslator::Create(setup, *this);
    if (!loopsToLeave_.Empty() && shader_.properties->use.needsDerivatives) {
        patience_ = context_.translated.Take(context_.halves * context_.registersPerValue);
        const uint32_t reserve = std::ranges::max(loopsToLeave_, {}, &SLoopToLeave::reserve).reserve;
        limitedPatience_ = static_cast<float>(kPatience + reserve);
    }
    return SuccessIf(static_cast<bool>(scalar_), ErrorCode::OutOfMemory);
}

// Inputs that an index reaches can't be spilled. More of them, or those of wider kernels, would leave no
// register to the program.
ErrorCode CPixelShaderTranslator::PrepareInputRegisters()
{
    constexpr uint32_t kMostInRegisters = 16;
    const bool staysInRegisters = context_.halves == 1 && context_.registersPerValue == 1 &&
                                  setup.program->inputs->GetMaxIndexedInputRegisterNum() < kMostInRegisters;
    return PlaceScalarArrays(context_, *setup.program, staysInRegisters ? kNoInputArray : 0);
}

bool CPixelShaderTranslator::HasDiscard() const
{
    return shader_.properties->use.discards || state_.Discards(setup.program->use.samplers) ||
           shader_.HasPhaseWithEffects();
}

bool CPixelShaderTranslator::HasReplaceableComparisons() const { return state_.hasReplaceableComparisons; }

bool CPixelShaderTranslator::HasColorKey(uint32_t sampler) const
{
    return sampler < SPixelCompileState::kKeyedSamplers && state_.colorKeys[sampler] != ColorKey::None;
}

void CPixelShaderTranslator::ApplyColorKey(ScalarOperation& op, uint32_t sampler)
{
    const IRTarget lacksColor(op.Scratch(1), SShaderWriteMask::X, IRDataType::U32);
    // The program's own operation keeps pixels of that colour, whatever the state says.
    const bool isOwn = op.il.GetHeader().opcode == ILOpcode::SampleInstrumented;
    const uint32_t wanted = !isOwn && state_.colorKeys[sampler] == ColorKey::Discards;
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4Move).Dst(lacksColor).Src(IRValue::Immediate(1u));
        op.Select(lacksColor, lacksColor.reg, IRValue::Immediate(0u), op.Flag());
        KeepPixelsWhere(op, IROpcode::Vec4CompareU32, ILComparison::Equal, lacksColor.reg,
                        IRValue::Immediate(wanted));
    });
}

bool CPixelShaderTranslator::CountsLinesFromBelow() const { return state_.countsLinesFromBelow; }

bool CPixelShaderTranslator::TurnsPositions() const
{
    return state_.countsLinesFromBelow != shader_.properties->countsLinesFromBelow;
}

// The rate of the part that runs: a phase has the one behind that of the main program.
uint32_t CPixelShaderTranslator::GetStageValue() const
{
    const auto rate = static_cast<uint32_t>(shader_.properties->shadingRate);
    return IsInPhase() ? rate + 1 : IsMainFunction() ? rate : 0;
}

ErrorCode CPixelShaderTranslator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    const SLoopToLeave* const loop = FindLoopToLeave(il);
    if (loop && loop->startsPatience && HasPatience()) {
        CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
        ScalarOperation op(*scalar_, ir);
        StartPatience(op);
    }
    const ErrorCode status = TranslateOperation(il, block);
    return Ok(status) && loop && loop->price != 0 ? LeaveWithoutEffect(*loop, block) : status;
}

ErrorCode CPixelShaderTranslator::TranslateOperation(const CShaderInstruction& il, CIRBlock& block)
{
    const ILOpcode opcode = il.GetHeader().opcode;
    const ScalarRow* row = FindPixelRow(opcode);
    const bool isInConstruct = !scalar_->constructs.Empty();
    const ErrorCode status = row ? TranslateByRow<ScalarOperation>(*scalar_, row, il, block)
                                 : scalar_->TranslateInstruction(il, block);
    NoteDiscard(opcode);
    return Ok(status) && isInConstruct ? EndEmptyThread(block) : status;
}

ErrorCode CPixelShaderTranslator::EmitPrologue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    FindWrittenOutputs();
    if (IsInPhase()) {
        OpenPhase(op);
    } else {
        EmitProfilingStart(setup, *this, ir);
        EmitDenormModeSetup(setup, *this, ir);
        CorrectCentroids(op);
    }
    ReadTestedBytes(op);
    SetUpInputs(op);
    if (payload_.hasCoverage && !IsInPhase())
        LimitCoverage(op);
    SetUpFog(op);
    StoreIndexedInputs(op);
    if (HasDiscard() && !IsInPhase())
        LoadPixelMask(op, kPixelMask);
    BeginWithPatience(op);
    if (shader_.properties->use.ChangesMemory())
        RoundPoints(op, true); // memory would take what the others write before the program's end
    FindEarlyDiscards();
    if (context_.returnStackSize && !IsInPhase())
        ir.Op(IROpcode::ReturnStackInitialise).Src(context_.returnStack());
    return ir.Status();
}

ErrorCode CPixelShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    LoadIndexedOutputs(op);
    if (!HasPhases())
        EmitProfilingEnd(setup, *this, ir);
    TestBytes(op);
    WriteOutputs(op);
    if (IsInPhase())
        ClosePhase(op);
    else if (HasPhases())
        EndPhases(op);
    return ir.Status();
}

} // namespace OXA
