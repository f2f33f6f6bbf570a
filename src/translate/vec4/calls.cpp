/*
 * Hands calls, function entries, returns and interface operations to the shared emitters, with the
 * context and stage they need.
 */
#include "translate/calls.h"

#include "il_instruction.h"
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/translator.h"

namespace OXA {

void CVec4Translator::TranslateCall(IL il, IR ir) { EmitCall(context, stage, il, ir); }
void CVec4Translator::TranslateFunctionEntry(IL il, IR ir) { EmitFunctionEntry(stage, il, ir); }
void CVec4Translator::TranslateReturn(IL il, IR ir) { EmitReturn(context, stage, il, ir); }

void CVec4Translator::TranslateInterfaceCall(IL il, IR ir)
{
    // The shared emitter takes a single value for the whole instruction, so x alone is fetched and
    // its channel 0 passed on.
    FetchSourceOperand(il, ir, 0, SShaderWriteMask::X);
    EmitInterfaceCall(stage, il, ir, IRValue(SourceTemporary(0)).Channel(0), true);
}
void CVec4Translator::TranslateLabeledMarker(IL il, IR ir) { EmitInterfaceBody(il, ir); }
void CVec4Translator::TranslateInterfaceReturn(IL, IR ir) { EmitInterfaceReturn(ir); }

} // namespace OXA
