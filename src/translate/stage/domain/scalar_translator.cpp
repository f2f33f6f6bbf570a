/*
 * Translates domain programs on the scalar path, for one patch or two in a thread. SDomainPatch
 * decides the layout, and the declaration of the payload and the later reads compute registers
 * from it in the same way, so a change to one must be made to the other. Inputs and constants come
 * from payload registers through ReadShared, or from the memory of the patch by its handle. The
 * prologue loads that handle before the program begins, and the epilogue writes the vertex and
 * ends the thread.
 */
#include "translate/stage/domain/scalar_translator.h"

#include "translate/payload_registers.h"
#include "translate/scalar/operands.h"
#include "translate/stage/vertex/scalar_path.h"

namespace OXA {
namespace {

constexpr uint32_t kHandleElement = 0, kPrimitiveElement = 1; // of the thread's header

} // namespace

// The handle's register is taken from domain_, so the class must go on declaring domain_ before
// patchHandle_. It is taken even if the patch has no fetches, in which case the prologue leaves it
// unset.
CScalarDomainShaderTranslator::CScalarDomainShaderTranslator(const STranslationSetup& setup,
                                                             const SVertexCompileState& state,
                                                             const SDomainPatch& patch)
    : CScalarStageTranslator(setup, state), patch_(patch),
      domain_(static_cast<CScalarDomainTranslationContext&>(setup.context)),
      patchHandle_(domain_.translated.Take(1))
{
}

ErrorCode CScalarDomainShaderTranslator::DeclarePayloadRegisters()
{
    ErrorCode status = ErrorCode::Success;
    const auto declare = [&](const SPayloadItem& item, uint32_t reg) {
        domain_.DeclareSpecialRegister(status, item, reg);
    };
    declare({PayloadKind::ThreadHeader}, domain_.threadHeader());
    // A thread for one patch finds this number in its header instead, see ReadObjectId.
    if (patch_.isOneOfTwo)
        declare({PayloadKind::ScalarDomainPrimitiveId}, domain_.primitiveId());
    declare({PayloadKind::ScalarDomainPointX}, domain_.domainPoint(0));
    declare({PayloadKind::ScalarDomainPointY}, domain_.domainPoint(1));
    declare({PayloadKind::ScalarDomainPointZ}, domain_.domainPoint(2));
    declare({PayloadKind::ScalarDomainOutputHandle}, domain_.outputHandle());
    DeclareDriverValues(status, PayloadKind::ScalarDomainClipPlanes, PayloadKind::ScalarDomainConstants);
    // Five constants make three pairs: three registers for one patch, or six when two patches
    // share each register.
    for (uint32_t i = 0; i < patch_.RegistersOfConstants() && patch_.bringsConstants; ++i)
        declare({PayloadKind::ScalarDomainPatchConstants, i}, domain_.patchConstants(i));
    // The registers of a point follow each other. With three inputs a point has two pairs, so for
    // one patch point 1 starts at register 2. Without delivered points the loop does not run.
    for (uint32_t point = 0; point < patch_.DeliveredPoints(); ++point)
        for (uint32_t i = 0; i < patch_.RegistersOfPoint(); ++i)
            declare({PayloadKind::ScalarDomainControlPoint, point, i},
                    domain_.inputs(point * patch_.RegistersOfPoint() + i, 0, 0, 0));
    return status;
}

ErrorCode CScalarDomainShaderTranslator::PrepareInputRegisters()
{
    // Counts the inputs of every point, also when the payload leaves them in memory.
    return PlaceScalarArrays(domain_, *setup.program, patch_.points * patch_.inputs);
}

// The vec4 is one of those that a register has of a patch.
void CScalarDomainShaderTranslator::ReadShared(ScalarOperation& op, uint32_t reg, uint32_t vec4,
                                               uint32_t into)
{
    // The second vec4 of a register begins one vec4 further on. With two patches vec4 is always 0,
    // because each has room for only one.
    LoadShared(op, into, kAllComponents, SharedRead(),
               [&](uint32_t component) { return IRValue(reg).Element(vec4 * kChannelCount + component); });
}

// One element for all points, or one of each patch for its own.
IROpcode CScalarDomainShaderTranslator::SharedRead() const
{
    return patch_.isOneOfTwo ? IROpcode::HalfRegisterReplicate : IROpcode::BroadcastElement;
}

void CScalarDomainShaderTranslator::FetchInput(ScalarOperation& op, uint32_t input, uint32_t into)
{
    if (!CheckInput(op, input))
        return;
    // Inputs are numbered point by point: with four to a point, input 6 is number 2 of point 1.
    // For one patch that is register 1 * 2 + 2 / 2 = 3, first vec4. In memory, behind three
    // constants, it is row 6 + 1 * 4 + 2 = 12.
    const uint32_t point = input / patch_.inputs, number = input % patch_.inputs;
    if (!patch_.bringsPoints)
        return ReadStageRow(op, patchHandle_,
                            patch_.FirstRowOfPoints() + point * patch_.RowsOfPoint() + number, into);
    const uint32_t vec4s = patch_.Vec4sOfRegister();
    ReadShared(op, domain_.inputs(point * patch_.RegistersOfPoint() + number / vec4s, 0, 0, 0),
               number % vec4s, into);
}

void CScalarDomainShaderTranslator::ReadPatchConstant(ScalarOperation& op, uint32_t number,
                                                      const std::optional<uint32_t>& index, uint32_t into)
{
    // A constant chosen at run time comes from memory, where the constants start behind the rows
    // of the factors. The chosen number is passed as rows to add to that start.
    if (index && patch_.indexesConstants) {
        const uint32_t rows = ChooseNumber(op, *index, number, patch_.constants);
        return ReadStageRow(op, patchHandle_, patch_.kFactorRows, into, rows);
    }
    // An index that the patch does not announce is refused, as is a fixed number past the last
    // constant.
    if (index || number >= patch_.constants)
        return op.Refuse();
    const uint32_t vec4s = patch_.Vec4sOfRegister();
    ReadShared(op, domain_.patchConstants(number / vec4s), number % vec4s, into);
}

void CScalarDomainShaderTranslator::ReadObjectId(ScalarOperation& op, ILRegister kind, uint32_t into)
{
    // The primitive's number is the only one that this stage can give.
    if (kind != ILRegister::PrimitiveID)
        return op.Refuse();
    const IRValue id = patch_.isOneOfTwo ? IRValue(domain_.primitiveId()).Element(0)
                                         : IRValue(domain_.threadHeader()).Element(kPrimitiveElement);
    op.One(SharedRead(), 0).Dst(into).Src(id);
}

ErrorCode CScalarDomainShaderTranslator::EmitPrologue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    EmitDenormModeSetup(setup, *this, ir);
    ClearRegisters(op);
    // This has to precede the program, since every row fetched later is addressed by this
    // register. Patches without fetches save the instruction.
    if (patch_.HasFetches()) {
        // Two patches have theirs side by side.
        op.One(patch_.isOneOfTwo ? IROpcode::HalfRegisterBroadcast : IROpcode::BroadcastElement, 0)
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
    // The write of the vertex itself ends the thread, so no separate end follows.
    WriteVertex(path, {.endsThread = true});
    EndProgram(ir);
    return ir.Status();
}

} // namespace OXA
