#include "ir/classes/control/label.h"

#include "native/emitter.h"

namespace OXA {

RefPtr<CIRInstruction> CreateKind34Instruction(const SIRHome& home, IROpcode opcode, uint32_t width,
                                               const SIRArguments& arguments)
{
    return NewInstruction<CIRKind34Instruction>(home, opcode, width, arguments);
}

ErrorCode CIRKind34Instruction::EmitNativeCode(CNativeCodeEmitter& emitter)
{
    return emitter.Code() ? emitter.Code()->MarkLabel(Identifier()) : ErrorCode::Failure;
}

CIRKind34Instruction* AsLabel(CIRInstruction* instruction)
{
    return instruction && instruction->kind == IRKind::Label ? static_cast<CIRKind34Instruction*>(instruction)
                                                             : nullptr;
}

RefPtr<CIRInstruction> CreateLabel(const SIRHome& home, uint32_t identifier, uint32_t attribute)
{
    RefPtr<CIRInstruction> label = CreateInstruction(home, IROpcode::Label, 0, {});
    if (label) {
        label->Source(0).MakeImmediate(identifier);
        AsLabel(label.Get())->attribute = attribute;
    }
    return label;
}

} // namespace OXA
