#include "ir/classes/control/no_operation.h"

#include "ir/emit_helpers.h"

namespace OXA {

ErrorCode CIRKind35Instruction::EmitNativeCode(CNativeCodeEmitter& emitter)
{
    EmitContext code(emitter, *this);
    code.Op(NativeOpcode::NoOperation, NativeType::U32, 8);
    return code.Status();
}

RefPtr<CIRInstruction> CreateKind35Instruction(const SIRHome& home, IROpcode opcode, uint32_t width,
                                               const SIRArguments& arguments)
{
    return NewInstruction<CIRKind35Instruction>(home, opcode, width, arguments);
}

} // namespace OXA
