/*
 * Creates labels and marks their place in the emitted code, using the identifier that CreateLabel
 * stores in source 0.
 */
#include "ir/classes/control/label.h"

#include "ir/emit/emit_helpers.h"

namespace OXA {

void CIRLabel::Emit(EmitContext& code) { code.MarkLabel(Identifier()); }

CIRLabel* AsLabel(CIRInstruction* instruction)
{
    // Checks for null first, so the result of a failed creation may be passed in.
    return instruction && instruction->kind == IRKind::Label ? As<CIRLabel>(instruction) : nullptr;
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
