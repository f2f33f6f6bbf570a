#include "translate/stage/vertex/translator.h"

#include "il/il_state.h"
#include "ir/program/vec4_contexts.h"
#include "shader/vertex_compile_state.h"
#include "translate/payload_registers.h"
#include "translate/vec4/translator.h"

namespace OXA {
namespace {

bool IsDistance(SHADER_USAGE usage)
{
    return usage == SHADER_USAGE::ClipDistance || usage == SHADER_USAGE::CullDistance;
}

template <class Declaration>
std::optional<uint32_t> FindUsage(const Declaration& registers, SHADER_USAGE usage)
{
    for (uint32_t i = 0; i <= registers.GetMaxNumber(); ++i)
        if (registers.IsDeclared(i) && registers.GetUsage(i, SHADER_CHANNEL::X) == usage)
            return i;
    return {};
}

} // namespace

RefPtr<CVertexShaderTranslator> CVertexShaderTranslator::Create(const STranslationSetup& setup,
                                                                const SVertexCompileState& state)
{
    return Initialized(MakeRef<CVertexShaderTranslator>(setup, state));
}

CVertexShaderTranslator::CVertexShaderTranslator(const STranslationSetup& setup,
                                                 const SVertexCompileState& state)
    : CILTranslator(setup), state_(state), context_(static_cast<CVertexTranslationContext&>(setup.context))
{
}

CVertexShaderTranslator::~CVertexShaderTranslator() = default;

ErrorCode CVertexShaderTranslator::Initialize()
{
    ScanOutputs();
    vec4_ = CVec4Translator::Create(setup, *this);
    return SuccessIf(static_cast<bool>(vec4_), ErrorCode::OutOfMemory);
}

// Finds the outputs that the vertex header repeats. Where several registers have the same, the last counts.
void CVertexShaderTranslator::ScanOutputs()
{
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    for (uint32_t reg = 0; reg <= outputs.GetMaxNumber(); ++reg) {
        if (!outputs.IsDeclared(reg))
            continue;
        uint32_t positionChannels = 0;
        std::optional<Channel> pointSize;
        for (uint32_t i = 0; i < kChannelCount; ++i) {
            const auto channel = static_cast<SHADER_CHANNEL>(i);
            if (!OXA::Contains(outputs.GetMask(reg), channel))
                continue;
            const SHADER_USAGE usage = outputs.GetUsage(reg, channel);
            positionChannels += usage == SHADER_USAGE::Position;
            if (usage == SHADER_USAGE::PointSize && !pointSize)
                pointSize = {reg, i};
            else if (usage == SHADER_USAGE::RenderTargetArrayIndex)
                renderTargetIndex_ = {reg, i};
            else if (usage == SHADER_USAGE::ViewportArrayIndex)
                viewportIndex_ = {reg, i};
            else if (IsDistance(usage) && distanceCount_ < kDistances)
                distances_[distanceCount_++] = {reg, i};
        }
        if (positionChannels == kChannelCount)
            position_ = reg;
        if (pointSize)
            pointSize_ = pointSize;
    }
}

std::optional<uint32_t> CVertexShaderTranslator::FindInput(SHADER_USAGE usage) const
{
    return FindUsage(*setup.program->inputs, usage);
}

std::optional<uint32_t> CVertexShaderTranslator::FindOutput(SHADER_USAGE usage) const
{
    return FindUsage(*setup.program->outputs, usage);
}

bool CVertexShaderTranslator::FixesInputs() const
{
    return state_.fixesInputs && setup.hardware.Has(Workaround::VertexFormatFixUp);
}

bool CVertexShaderTranslator::AddsVertexId() const
{
    return state_.addsVertexId && setup.program->vertexId.isDeclared;
}

// The threads of later generations don't bring what it takes.
bool CVertexShaderTranslator::WritesExtraPosition() const
{
    return state_.writesExtraPosition && setup.generation <= Generation::FamB;
}

ErrorCode CVertexShaderTranslator::PrepareInputRegisters()
{
    return AssignVec4ArrayRegisters(context_, *setup.program->indexedTemporaries);
}

ErrorCode CVertexShaderTranslator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    return vec4_->TranslateInstruction(il, block);
}

} // namespace OXA
