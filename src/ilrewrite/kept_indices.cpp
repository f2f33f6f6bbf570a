/*
 * Copies destination indices that the instruction's own results may overwrite into new
 * temporaries, with moves that go out before the instruction, and points its destinations at the
 * copies, so that later steps still find the old index.
 */
#include "ilrewrite/kept_indices.h"

#include "il/opcode_table.h"
#include "ilrewrite/functions.h"

namespace OXA {
namespace {

// Arrays and plain registers of one number have nothing to do with each other.
bool MayReplace(const CShaderInstruction& il, const SShaderSourceRegisterToken& index)
{
    for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d) {
        const SShaderDestinationRegisterToken& result = il.GetDestinationRegister(d);
        // An indexed result matches only an index that is itself read from an array. Elements
        // aren't compared, so a write anywhere in the same array counts.
        if (result.kind == ILRegister::Temporary && index.kind == result.kind &&
            result.number == index.number &&
            (result.hasIndirect || result.hasIndirectOffset) == index.hasIndirectOffset)
            return true;
    }
    return false;
}

} // namespace

void KeepIndices(SShaderILState& program, CShaderInstruction& il, CILEmitter& emit)
{
    for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d) {
        SShaderSourceRegisterToken index = il.GetDestinationIndirectRegister(d);
        if (!il.GetDestinationRegister(d).hasIndirect || !MayReplace(il, index))
            continue;
        SShaderSourceRegisterToken kept(ILRegister::Temporary, DeclareNewTemporary(program),
                                        SShaderSwizzle::XXXX);
        kept.precision = index.precision;
        index.precision = ILPrecision::Full;
        emit.Op(ILOpcode::Move)
            .Dst({ILRegister::Temporary, kept.number, SShaderWriteMask::X})
            .SrcIndex(index, il.GetDestinationIndirectRegisterOffset(d));
        il.SetDestinationIndirectRegister(d, kept);
        // The move has used up the offset; the copy is a plain temporary and needs none.
        il.SetDestinationIndirectRegisterOffset(d, 0);
    }
}

} // namespace OXA
