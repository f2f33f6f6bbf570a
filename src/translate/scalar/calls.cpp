// Functions that only this path has.
#include "translate/calls.h"

#include "ir/program/scalar_contexts.h"
#include "translate/scalar/handlers.h"

namespace OXA {

void TranslateSharedCall(ScalarOperation& op) { EmitSharedCall(op.context, op.stage, op.il, op.ir); }
void TranslateSharedFunctionEntry(ScalarOperation& op) { EmitSharedFunctionEntry(op.stage, op.il, op.ir); }
void TranslateSharedFunctionReturn(ScalarOperation& op)
{
    EmitSharedFunctionReturn(op.context, op.il, op.ir);
}

} // namespace OXA
