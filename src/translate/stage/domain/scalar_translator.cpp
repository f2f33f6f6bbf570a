#include "translate/stage/domain/scalar_translator.h"

#include "translate/payload_registers.h"
#include "translate/scalar/operands.h"
#include "translate/stage/vertex/scalar_path.h"

namespace OXA {
namespace {

constexpr uint32_t kHandleElement = 0, kPrimitiveElement = 1; // of the thread's header

} // namespace

RefPtr<CScalarDomainShaderTranslator> CScalarDomainShaderTranslator::Create(const STranslationSetup& setup,
                                                                            const SVertexCompileState& state,
                                                                            const SDomainPatch& patch)
{
    return Initialized(MakeRef<CScalarDomainShaderTranslator>(setup, state, patch));
}

CScalarDomainShaderTranslator::CScalarDomainShaderTranslator(const STranslationSetup& setup,
                                                             const SVertexCompileState& state,
                                                             const SDomainPatch& patch)
    : CScalarStageTranslator(setup, state), patch_(patch),
      domain_(static_cast<CScalarDomainTranslationContext&>(setup.context))
{
}

ErrorCode CScalarDomainShaderTranslator::DeclarePayloadRegisters()
{
    ErrorCode status = ErrorCode::Success;
    const auto declare = [&](const SPayloadItem& item, uint32_t reg) {
        domain_.DeclareSpecialRegister(status, item, reg);
    };
    declare({PayloadKind::ThreadHeader}, domain_.threadHeader());
    declare({PayloadKind::ScalarDomainPointX}, domain_.domainPoint(0));
    declare({PayloadKind::ScalarDomainPointY}, domain_.domainPoint(1));
    declare({PayloadKind::ScalarDomainPointZ}, domain_.domainPoint(2));
    declare({PayloadKind::ScalarDomainOutputHandle}, domain_.outputHandle());
    DeclareDriverValues(status, PayloadKind::ScalarDomainClipPlanes, PayloadKind::ScalarDomainConstants);
    for (uint32_t i = 0; i < patch_.DeliveredConstants(); ++i)
        declare({PayloadKind::ScalarDomainPatchConstants, i}, domain_.patchConstants(i));
    for (uint32_t point = 0; point < patch_.DeliveredPoints(); ++point)
        for (uint32_t i = 0; i < patch_.PairsOfPoint(); ++i)
            declare({PayloadKind::ScalarDomainControlPoint, point, i},
                    domain_.inputs(point * patch_.PairsOfPoint() + i, 0, 0, 0));
    return status;
}

ErrorCode CScalarDomainShaderTranslator::PrepareInputRegisters()
{
    return PlaceScalarArrays(domain_, *setup.program, patch_.points * patch_.inputs);
}

void CScalarDomainShaderTranslator::ReadShared(ScalarOperation& op, uint32_t reg, uint32_t half,
                                               uint32_t into)
{
    LoadShared(op, into, kAllComponents, IROpcode::BroadcastElement,
               [&](uint32_t component) { return IRValue(reg).Element(half * kChannelCount + component); });
}

void CScalarDomainShaderTranslator::FetchInput(ScalarOperation& op, uint32_t input, uint32_t into)
{
    if (input >= patch_.points * patch_.inputs)
        return op.Refuse();
    const uint32_t point = input / patch_.inputs, number = input % patch_.inputs;
    if (!patch_.bringsPoints)
        return ReadStageRow(op, patchHandle_,
                            patch_.FirstRowOfPoints() + point * patch_.RowsOfPoint() + number, into);
    ReadShared(op, domain_.inputs(point * patch_.PairsOfPoint() + number / 2, 0, 0, 0), number % 2, into);
}

void CScalarDomainShaderTranslator::ReadPatchConstant(ScalarOperation& op, uint32_t number,
                                                      const std::optional<uint32_t>& index, uint32_t into)
{
    if (index && patch_.indexesConstants) {
        const uint32_t rows = domain_.translated.Take(1);
        op.One(IROpcode::ScalarAddU32, 0).Dst(rows).Src(*index).Src(IRValue::Immediate(number));
        op.One(IROpcode::ScalarMinimumU32, 0)
            .Dst(rows)
            .Src(rows)
            .Src(IRValue::Immediate(patch_.constants - 1)); // what lies behind belongs to others
        return ReadStageRow(op, patchHandle_, patch_.kFactorRows, into, rows);
    }
    if (index || number >= patch_.constants)
        return op.Refuse();
    ReadShared(op, domain_.patchConstants(number / 2), number % 2, into);
}

void CScalarDomainShaderTranslator::ReadObjectId(ScalarOperation& op, ILRegister kind, uint32_t into)
{
    if (kind != ILRegister::PrimitiveID)
        return op.Refuse();
    op.One(IROpcode::BroadcastElement, 0)
        .Dst(into)
        .Src(IRValue(domain_.threadHeader()).Element(kPrimitiveElement));
}

ErrorCode CScalarDomainShaderTranslator::EmitPrologue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    EmitDenormModeSetup(setup, *this, ir);
    ClearRegisters(op);
    if (patch_.HasFetches()) {
        patchHandle_ = domain_.translated.Take(1);
        op.One(IROpcode::BroadcastElement, 0)
            .Dst(patchHandle_)
            .Src(IRValue(domain_.threadHeader()).Element(kHandleElement));
    }
    BeginProgram(op);
    return ir.Status();
}

ErrorCode CScalarDomainShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarVertexPath path(*scalar_, ir);
    WriteVertex(path, {.endsThread = true});
    EndProgram(ir);
    return ir.Status();
}

} // namespace OXA
