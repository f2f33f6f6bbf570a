/*
 * Turns register numbers into rows of the patch's memory and into places in the payload, as
 * SHullDispatch lays them out. Outputs find their row through SPatchLayout, inputs by counting the
 * declared registers in front of them. The remaining functions adapt the tessellation factors to
 * the dispatch and keep the payload's registers alive for the next program.
 */
#include "translate/stage/hull/dispatch.h"

#include "ir/classes/alu/transfer/transfer.h"
#include "shader/hull_shader.h"
#include "translate/ir_building.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

bool IsOfControlPoint(ILRegister kind)
{
    return kind == ILRegister::OutputControlPoint || kind == ILRegister::Output;
}

} // namespace

uint32_t SPatchLayout::RowOf(const SPatchRegister& place) const
{
    // With three constants in rows 2 to 4, the first control point begins with row 6, because
    // FirstPoint() rounds up to an even row.
    return (IsOfControlPoint(place.kind) ? FirstPoint() : kFirstConstant) + place.number;
}

uint32_t SHullDispatch::RowOfInput(uint32_t reg) const
{
    // With `inputs` 0b1011, register 3 has two declared registers in front and gets row 2. From
    // kRegisters on the whole mask counts, without a shift.
    const uint32_t before = reg < CHullShader::kRegisters ? inputs & ((1u << reg) - 1) : inputs;
    return std::min<uint32_t>(std::popcount(before), std::max(RowsOfInputs(), 1u) - 1);
}

uint32_t SHullDispatch::CountRows(ILRegister kind) const
{
    return std::max(IsOfControlPoint(kind) ? outputPoints * patch.RowsOfPoint() : patch.constants, 1u);
}

uint32_t WrittenComponents(const CShaderInOutDecl& outputs, uint32_t reg)
{
    return outputs.IsDeclared(reg) ? static_cast<uint32_t>(outputs.GetMask(reg)) : 0;
}

SPayloadItem HullInputItem(const SHullDispatch& dispatch, PayloadKind kind, uint32_t place)
{
    switch (dispatch.mode) {
    case SHullDispatch::Mode::OnePatch:
        return {kind, place / dispatch.PairsOfPoint(), place};
    case SHullDispatch::Mode::EightPatches:
        return {kind, place / kChannelCount, place % kChannelCount};
    default:
        return {kind, place};
    }
}

STessellationFactors FactorsOfPatch(const SHullDispatch& dispatch, const CHullPhase& phase)
{
    STessellationFactors factors(*phase.patchOutputs);
    if (dispatch.insideForEdge)
        factors.sources[4] = factors.sources[3];
    if (dispatch.exchangesEdges)
        std::swap(factors.sources[6], factors.sources[7]);
    return factors;
}

void KeepPayload(CIRBuilder& ir, const CTranslationContext& context)
{
    for (const CIRInstruction& declaration : context.Declarations()) {
        CIRStep keep = ir.Op(IROpcode::KeepAlive);
        keep.Set(&CIRTransfer::access, {.readsDeclaredRegisters = true}).Src(declaration.Destination(0).reg);
        // The span must match the declaration's, or only part of a longer run would count as read.
        if (CIRInstruction* kept = keep.Get())
            kept->Source(0).span = declaration.Destination(0).span;
    }
}

} // namespace OXA
