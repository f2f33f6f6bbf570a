/*
 * Reads and writes registers that lie in a patch instead of in the thread's own registers. Here
 * the operand of the instruction becomes a place: a fixed number, and an index in scratch 1 if
 * anything is chosen at run time. Control point and register are folded into that one number by
 * the pitch of a control point. The stage then does the access itself, so the index must be
 * complete before it is called.
 */
#include "translate/scalar/operands.h"

#include "ir/program/scalar_contexts.h"
#include "translate/stage_services.h"

namespace OXA {
namespace {

// Moves as an integer, so that an index is not taken for a floating-point number.
void LoadNumber(ScalarOperation& op, uint32_t into, const IRValue& number)
{
    op.Op(IROpcode::Vec4Move).Dst({into, kAllComponents, IRDataType::S32}).Src(number);
}

} // namespace

// Decides whether a source must go through ReadPatchSource. An output counts only if it names a
// control point, and a patch constant only where the stage keeps a hull patch.
bool IsInPatch(const ScalarOperation& op, uint32_t source)
{
    switch (op.il.GetSourceRegister(source).kind) {
    case ILRegister::OutputControlPoint:
    case ILRegister::PatchOutput:
        return true;
    case ILRegister::PatchConstant: // domain kernels find them in their payload
        return op.stage.GetStorageKind() == StageStorage::HullPatch;
    case ILRegister::Output:
        return NamesControlPoint(op.il, source);
    default:
        return false;
    }
}

void ReadPatchSource(ScalarOperation& op, uint32_t source, uint32_t into)
{
    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(source);
    const RegisterIndex index = RegisterIndex::OfSource(op.il, source);
    const uint32_t pitch = op.stage.GetControlPointPitch(token.kind);
    const uint32_t number = op.Scratch(1), named = op.Scratch(2);
    SPatchRegister place = {token.kind, index.Fixed(), {}};
    // A fixed control point goes into the number: at pitch 4, register 1 of point 2 is 9.
    if (token.hasAccessOffset)
        place.number += pitch * op.il.GetSourceAccessOffset(source);
    // Either choice needs the index, also if the register itself is fixed.
    if (index.addressing || token.hasAccess)
        place.index = number;
    op.WithComponents(SShaderWriteMask::X, [&] {
        // Zero stands in for a register that is not chosen, since the sum below adds to it.
        if (place.index)
            LoadNumber(op, number, index.addressing ? ReadIndex(op, index) : IRValue::Immediate(0u));
        if (!token.hasAccess)
            return;
        const IRValue point =
            ReadIndex(op, {0, 0, &op.il.GetSourceAccessRegister(source),
                           static_cast<uint32_t>(op.il.GetSourceAccessRegisterOffset(source)), false});
        // Point times pitch plus register, computed in scratch 2 and moved back because the place
        // refers to scratch 1.
        op.Op(IROpcode::Vec4MultiplyAddS32).Dst(named).Src(point).Src(IRValue::Immediate(pitch)).Src(number);
        LoadNumber(op, number, named);
    });
    op.stage.ReadPatchRegister(op, place, into);
}

void WritePatchDestination(ScalarOperation& op, uint32_t destination, uint32_t from)
{
    const SShaderDestinationRegisterToken& token = op.il.GetDestinationRegister(destination);
    const RegisterIndex index = RegisterIndex::OfDestination(op.il, destination);
    SPatchRegister place = {token.kind, index.Fixed(), {}};
    if (index.addressing) {
        // The index is set only for an addressed register; without it, the place is the fixed
        // number alone.
        place.index = op.Scratch(1);
        op.WithComponents(SShaderWriteMask::X, [&] { LoadNumber(op, *place.index, ReadIndex(op, index)); });
    }
    op.stage.WritePatchRegister(op, place, from, token.writeMask);
}

} // namespace OXA
