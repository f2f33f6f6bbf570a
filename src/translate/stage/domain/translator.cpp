/*
 * Translates domain programs on the vec4 path when the payload brings the whole patch, so nothing
 * is fetched from memory. Constants and control points are declared in pairs of vec4s, two to a
 * register. The prologue sets up the primitive's number and the defaults of the outputs before the
 * program begins, and the epilogue writes the vertex and ends the thread.
 */
#include "translate/stage/domain/translator.h"

#include "il/il_state.h"

namespace OXA {

RefPtr<CDomainShaderTranslator> CDomainShaderTranslator::Create(const STranslationSetup& setup,
                                                                const SVertexCompileState& state,
                                                                const SDomainPatch& patch)
{
    return Initialized(MakeRef<CDomainShaderTranslator>(setup, state, patch));
}

CDomainShaderTranslator::CDomainShaderTranslator(const STranslationSetup& setup,
                                                 const SVertexCompileState& state, const SDomainPatch& patch)
    : CVec4StageTranslator(setup, state), patch_(patch),
      context_(static_cast<CDomainTranslationContext&>(setup.context))
{
}

ErrorCode CDomainShaderTranslator::DeclarePayloadRegisters()
{
    ErrorCode status = ErrorCode::Success;
    const auto declare = [&](const SPayloadItem& item, uint32_t reg, uint32_t span = 1) {
        context_.DeclareSpecialRegister(status, item, reg, span);
    };
    declare({PayloadKind::ThreadHeader}, context_.threadHeader());
    declare({PayloadKind::DomainHeader}, context_.domainPoint());
    DeclareDriverValues(status, PayloadKind::DomainClipPlanes, PayloadKind::DomainConstants);
    for (uint32_t i = 0; i < patch_.PairsOfConstants(); ++i)
        declare({PayloadKind::DomainPatchConstants, i}, context_.patchConstants(i));
    // Each point is rounded up to whole pairs on its own: three points of three inputs take 3 * 2
    // = 6 registers, not 5.
    const uint32_t pairs = patch_.points * patch_.PairsOfPoint();
    // Leaves before an empty run of registers would be taken and declared.
    if (pairs == 0)
        return status;
    for (uint32_t i = 0; i < pairs; ++i)
        declare({PayloadKind::DomainControlPoint, i}, context_.inputs(i));
    // The same inputs are declared once more as a single item that spans them all, in registers
    // taken together, beside the separate ones above.
    context_.allInputCount = pairs;
    context_.allInputs.Set(context_.translated.Take(pairs));
    declare({PayloadKind::DomainControlPoint, 0}, context_.allInputs(), pairs);
    return status;
}

ErrorCode CDomainShaderTranslator::EmitPrologue(CIRBlock& block)
{
    constexpr uint32_t kPrimitiveElement = 7; // of the second header
    CIRBuilder ir(block, setup.simdMode);
    EmitDenormModeSetup(setup, *this, ir);
    // Element 7 is channel 3 of the quad that starts at element 4.
    if (setup.program->usesPrimitiveId)
        ir.Op(IROpcode::Vec4Move)
            .Dst({context_.primitiveId(), kAllComponents, IRDataType::S32})
            .Src(IRValue(context_.domainPoint())
                     .Channel(kPrimitiveElement % 4)
                     .Quad(kPrimitiveElement / 4 * 4));
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    // The highest number is included, and gaps between the outputs are skipped. Defaults come
    // before the program, so that what it writes replaces them.
    for (uint32_t i = 0; i <= outputs.GetMaxNumber(); ++i)
        if (outputs.IsDeclared(i))
            SetOutputDefault(ir, i);
    BeginProgram(ir);
    return ir.Status();
}

ErrorCode CDomainShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    // Has to come before the write, which would otherwise depend on the channels that the program
    // left enabled.
    EnableAllChannels(ir, context_.threadHeader());
    WriteVertex(ir, context_.threadHeader(), {.endsThread = true});
    EndProgram(ir);
    return ir.Status();
}

} // namespace OXA
