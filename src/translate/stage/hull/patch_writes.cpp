/*
 * Decides when patch registers that wait in PatchWrites have to reach memory before the next
 * operation.
 */
#include "translate/stage/hull/patch_writes.h"

#include "il/opcode_table.h"
#include "translate/register_index.h"

namespace OXA {
namespace {

bool IsInPatch(ILRegister kind)
{
    return kind == ILRegister::PatchOutput || kind == ILRegister::OutputControlPoint ||
           kind == ILRegister::Output;
}

} // namespace

bool PatchWrites::HinderedBy(const CShaderInstruction& il) const
{
    const SShaderOpcodeToken& header = il.GetHeader();
    if (!isAnyWaiting_)
        return false;
    // Past a branch or a barrier, the waiting values could be missing on some path or come too
    // late for other threads.
    if (IsFlowControl(header.opcode) || header.opcode == ILOpcode::Synchronise)
        return true;
    for (uint32_t i = 0; i < GetOpcodeNumSources(header); ++i)
        if (IsInPatch(il.GetSourceRegister(i).kind))
            return true;
    // An indexed write may hit a register that waits, and a later flush would then overwrite the
    // newer value.
    for (uint32_t i = 0; i < GetOpcodeNumDestinations(header); ++i)
        if (il.GetDestinationRegister(i).kind == ILRegister::PatchOutput &&
            RegisterIndex::OfDestination(il, i).addressing)
            return true;
    return false;
}

} // namespace OXA
