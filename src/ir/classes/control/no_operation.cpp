/*
 * Writes one native no-operation of eight channels, without operands.
 */
#include "ir/classes/control/no_operation.h"

#include "ir/emit/emit_helpers.h"

namespace OXA {

void CIRNoOperation::Emit(EmitContext& code) { code.Op(NativeOpcode::NoOperation, NativeType::U32, 8); }

} // namespace OXA
