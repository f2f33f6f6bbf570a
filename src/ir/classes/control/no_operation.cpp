#include "ir/classes/control/no_operation.h"

#include "ir/emit/emit_helpers.h"

namespace OXA {

ErrorCode CIRNoOperation::EmitNativeCode(CNativeCodeEmitter& emitter)
{
    EmitContext code(emitter, *this);
    code.Op(NativeOpcode::NoOperation, NativeType::U32, 8);
    return code.Status();
}

RefPtr<CIRInstruction> CreateNoOperationInstruction(const SIRHome& home, IROpcode opcode, uint32_t width,
                                                    const SIRArguments& arguments)
{
    return NewInstruction<CIRNoOperation>(home, opcode, width, arguments);
}

} // namespace OXA
