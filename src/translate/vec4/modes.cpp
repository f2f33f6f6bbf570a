// Modes of the thread's arithmetic: rounding, and what becomes of denormal numbers.
#include "translate/vec4/translator.h"

namespace OXA {

void CVec4Translator::TranslateHalfConversion(IL il, IR ir, Operation operation)
{
    ir.Op(operation.opcode);
    TranslateOperation(il, ir, {IROpcode::Vec4F32ToF16});
    ir.Op(IROpcode::RoundingModeDefault);
}

} // namespace OXA
