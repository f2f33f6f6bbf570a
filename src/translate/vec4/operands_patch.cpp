// Registers of the tessellation stages that lie in the patch: the stage reads and writes them, wherever it
// keeps them. And values that the hardware gives each thread.
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/register_index.h"
#include "translate/vec4/translator.h"

namespace OXA {

// Outputs of another control point than the thread's own.
bool CVec4Translator::NamesControlPoint(IL il, uint32_t source)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    // A control point chosen at run time is judged by the kind of the register alone: the thread's
    // own ID gives false, any other register true. Without such a register, a constant other than
    // 0 gives true.
    if (token.hasAccess)
        return il.GetSourceAccessRegister(source).kind != ILRegister::OutputControlPointID;
    return token.hasAccessOffset && il.GetSourceAccessOffset(source) != 0;
}

void CVec4Translator::FetchPatchRegister(IL il, IR ir, uint32_t source)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    const SVec4RegisterIndex index = SVec4RegisterIndex::OfSource(il, source);
    const uint32_t into = SourceTemporary(source);
    const uint32_t pitch = stage.GetControlPointPitch(token.kind);

    // The place has two parts that the stage adds up: a number known now, and an index register
    // that stays unset if nothing is chosen at run time.
    SPatchRegister place = {token.kind, index.Fixed(), {}};
    // Number 1 at control point 2 with a pitch of 4 gives 9.
    if (token.hasAccessOffset)
        place.number += pitch * il.GetSourceAccessOffset(source);
    // The index has to be in `into` before AddVertex adds the control point's share to it.
    if (index.addressing)
        MoveIndex(ir, index, into);
    if (token.hasAccess)
        AddVertex(il, ir, source, pitch);
    if (index.addressing || token.hasAccess)
        place.index = into;
    stage.ReadPatchRegister(ir, place, into);
}

void CVec4Translator::FetchPatchConstant(IL il, IR ir, uint32_t source, uint8_t mask)
{
    const SVec4RegisterIndex index = SVec4RegisterIndex::OfSource(il, source);
    // Outside the domain stage the constants are read from the patch, with or without an index.
    // `mask` has no part in that and serves the indexed read below alone.
    if (stage.GetStorageKind() != StageStorage::Domain)
        return FetchPatchRegister(il, ir, source);
    if (index.addressing)
        return stage.FetchIndexedInput(il, ir, source, mask);
    // Constant 3 is the second half of register 1, and the broadcast gives it to both halves of
    // the temporary.
    ir.Op(IROpcode::BroadcastQuad)
        .Dst(SourceTemporary(source))
        .Src(IRValue(context.patchConstants(index.Fixed() / 2)).Quad(index.Fixed() % 2 * 4));
}

// Patch constants that the program itself writes.
void CVec4Translator::ReadPatchOutput(IR ir, const SVec4RegisterIndex& index, uint32_t into)
{
    SPatchRegister place = {ILRegister::PatchOutput, index.Fixed(), {}};
    // Without an index the place keeps an empty one, and the number alone says where to read.
    if (index.addressing)
        place.index = MoveIndex(ir, index, AddressRegister(0));
    stage.ReadPatchRegister(ir, place, into);
}

void CVec4Translator::WritePatchOutput(IR ir, const SVec4RegisterIndex& index, uint32_t from, uint8_t mask)
{
    SPatchRegister place = {ILRegister::PatchOutput, index.Fixed(), {}};
    // Address register 0 is overwritten here, so the value in `from` must not be there.
    if (index.addressing)
        place.index = MoveIndex(ir, index, AddressRegister(0));
    stage.WritePatchRegister(ir, place, from, mask);
}

} // namespace OXA
