/*
 * Translates domain programs on the vec4 path when a part of the patch may stay in memory. The
 * payload declares only what SDomainPatch says is delivered, and FetchInput reads the rest by row.
 * Such reads need a header with the patch's handle, which the prologue builds before the program
 * begins. The epilogue writes the vertex and ends the thread.
 */
#include "translate/stage/domain/vec4_translator.h"

#include "il/il_state.h"
#include "ir/classes/alu/field_write.h"
#include "ir/classes/message/stage_message.h"
#include "translate/vec4/operation.h"

#include <algorithm>

namespace OXA {
namespace {

// Both are the last channel of their quad: element 3 of the first and element 7 of the second.
constexpr uint32_t kHandleElement = 3, kPrimitiveElement = 7; // of the second header

} // namespace

CVec4DomainShaderTranslator::CVec4DomainShaderTranslator(const STranslationSetup& setup,
                                                         const SVertexCompileState& state,
                                                         const SDomainPatch& patch)
    : CVec4StageTranslator(setup, state), patch_(patch),
      context_(static_cast<CVec4DomainTranslationContext&>(setup.context))
{
}

ErrorCode CVec4DomainShaderTranslator::DeclarePayloadRegisters()
{
    ErrorCode status = ErrorCode::Success;
    const auto declare = [&](const SPayloadItem& item, uint32_t reg, uint32_t span = 1) {
        context_.DeclareSpecialRegister(status, item, reg, span);
    };
    declare({PayloadKind::ThreadHeader}, context_.threadHeader());
    declare({PayloadKind::DomainHeader}, context_.domainPoint());
    DeclareDriverValues(status, PayloadKind::DomainClipPlanes, PayloadKind::DomainConstants);
    // The delivered counts are zero for what stays in memory, so neither constants nor points get
    // registers that the payload would not fill.
    for (uint32_t i = 0; i < patch_.DeliveredConstants(); ++i)
        declare({PayloadKind::DomainPatchConstants, i}, context_.patchConstants(i));
    const uint32_t pairs = patch_.DeliveredPoints() * patch_.PairsOfPoint();
    // Without delivered points allInputs stays unset and allInputCount is not touched.
    if (pairs == 0)
        return status;
    for (uint32_t i = 0; i < pairs; ++i)
        declare({PayloadKind::DomainControlPoint, i}, context_.inputs(i));
    context_.allInputCount = pairs;
    context_.allInputs.Set(context_.translated.Take(pairs));
    declare({PayloadKind::DomainControlPoint, 0}, context_.allInputs(), pairs);
    return status;
}

ErrorCode CVec4DomainShaderTranslator::EmitPrologue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    EmitDenormModeSetup(setup, *this, ir);
    if (setup.program->usesPrimitiveId)
        ir.Op(IROpcode::Vec4Move)
            .Dst({context_.primitiveId(), kAllComponents, IRDataType::S32})
            .Src(IRValue(context_.domainPoint())
                     .Channel(kPrimitiveElement % 4)
                     .Quad(kPrimitiveElement / 4 * 4));
    // Has to precede the program, whose fetches rely on this header.
    if (patch_.HasFetches())
        PrepareReads(ir);
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    for (uint32_t i = 0; i <= outputs.GetMaxNumber(); ++i)
        if (outputs.IsDeclared(i))
            SetOutputDefault(ir, i);
    BeginProgram(ir);
    return ir.Status();
}

// --- Registers that only the memory of the patch has: of points that find no room in the payload, and
// constants that the program chooses at run time.

// Both objects belong to one patch.
void CVec4DomainShaderTranslator::PrepareReads(CIRBuilder& ir)
{
    const uint32_t header = context_.readHeader();
    // The fields are written into a copy, because the epilogue still needs the thread header as it
    // came. The move ignores the channel mask, so the copy is complete.
    ir.Op(IROpcode::RegisterMove).NoMask().Dst(header).Src(context_.threadHeader());
    // Each object has a dword of its own for the handle, and all get the same one.
    for (uint32_t object = 0; object < Objects(); ++object)
        WriteHeaderField(ir, header, {.dword = object},
                         IRValue(context_.domainPoint()).Channel(kHandleElement));
    WriteHeaderField(ir, header, {.dword = 5, .firstBit = 8, .bits = 24, .value = 0xFF});
}

void CVec4DomainShaderTranslator::FetchInput(Vec4Operation& op, const SStageInput& input, uint32_t into)
{
    const bool isConstant = input.kind == ILRegister::PatchConstant;
    const uint32_t registers = isConstant ? patch_.constants : patch_.inputs;
    // A count of zero must not get past this line, since registers - 1 below would wrap around to
    // a huge number.
    if (!patch_.HasFetches() || registers == 0 || (!isConstant && patch_.points == 0))
        return op.Refuse();
    // The offset gathers what is known now, and rows what only the running program knows.
    SStageAccess access = {.offset = isConstant ? patch_.kFactorRows : patch_.FirstRowOfPoints()};
    std::optional<uint32_t> rows;
    if (input.numberIndex)
        rows = ChooseNumber(op.ir, input.numberIndex, input.number, registers);
    else
        access.offset += std::min(input.number, registers - 1);
    // Turns the point into rows and adds the chosen number, if there is one, in the same
    // instruction. With three inputs a point has four rows, so point 2 and number 1 give 2 * 4 + 1
    // = 9. Behind three constants the points start at row 6, which makes it row 15.
    if (input.vertexIndex) {
        const uint32_t point = ChooseNumber(op.ir, input.vertexIndex, input.vertex, patch_.points);
        CIRStep step = op.Op(rows ? IROpcode::Vec4MultiplyAddS32 : IROpcode::Vec4MultiplyImmediateS32);
        step.Dst(point).Src(point).Src(IRValue::Immediate(patch_.RowsOfPoint()));
        if (rows)
            step.Src(*rows);
        // The product already includes the former rows, so it replaces them. A fixed number is in
        // the offset instead.
        rows = point;
    } else if (!isConstant) {
        // A fixed point costs no instruction, as its rows go into the offset.
        access.offset += input.vertex * patch_.RowsOfPoint();
    }
    // If point and number are both fixed, the offset alone names the row.
    if (rows)
        AddRows(op.ir, access, *rows);
    const uint32_t row = FetchRow(op.ir, access);
    op.Op(IROpcode::RegisterMove).Dst(into).Src(row);
}

ErrorCode CVec4DomainShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    // The write covers both points, so all channels are enabled first, whatever the program left.
    EnableAllChannels(ir, context_.threadHeader());
    WriteVertex(ir, context_.threadHeader(), {.endsThread = true});
    EndProgram(ir);
    return ir.Status();
}

} // namespace OXA
