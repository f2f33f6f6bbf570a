// The registers that address other operands.
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/translator.h"

namespace OXA {

// Copies the register that holds an index into one of the address registers, choosing the read by
// the kind of register, and refuses kinds that it cannot read.
void CVec4Translator::EmitRegisterMove(IR ir, uint32_t address, const SShaderSourceRegisterToken& from,
                                       uint32_t offset)
{
    const uint32_t into = AddressRegister(address);
    const uint32_t number = from.number + (from.hasIndirectOffset ? offset : 0);
    switch (from.kind) {
    case ILRegister::Temporary:
        // With an offset the number names an array: temporary 1 with offset 3 is element 3 of
        // array 1, whereas input 1 with offset 3 is input 4.
        if (from.hasIndirectOffset)
            return ReadArrayElement(ir, into, from.number, offset);
        return Move(ir, into, context.temporaries(from.number));
    case ILRegister::Input:
        return ReadInput(ir, into, number);
    case ILRegister::Constant:
        return ReadConstant(ir, into, number);
    case ILRegister::PrimitiveID:
        return Move(ir, into, context.primitiveId());
    case ILRegister::OutputControlPointID:
        return Move(ir, into, context.controlPointId());
    default:
        return ir.Refuse();
    }
}

} // namespace OXA
