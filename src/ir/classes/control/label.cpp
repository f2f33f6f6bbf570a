#include "ir/classes/control/label.h"

#include "native/emitter.h"

namespace OXA {

RefPtr<CIRInstruction> CreateLabelInstruction(const SIRHome& home, IROpcode opcode, uint32_t width,
                                              const SIRArguments& arguments)
{
    return NewInstruction<CIRLabel>(home, opcode, width, arguments);
}

ErrorCode CIRLabel::EmitNativeCode(CNativeCodeEmitter& emitter)
{
    return emitter.Code() ? emitter.Code()->MarkLabel(Identifier()) : ErrorCode::Failure;
}

CIRLabel* AsLabel(CIRInstruction* instruction)
{
    return instruction && instruction->kind == IRKind::Label ? static_cast<CIRLabel*>(instruction) : nullptr;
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
