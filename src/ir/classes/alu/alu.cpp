/*
 * Lays out the operands by the opcode's row, if there is one; a given predicate marks the
 * instruction unless that row is other than WhenPredicated.
 */
#include "ir/classes/alu/alu.h"

#include "ir/operand_layout.h"

namespace OXA {

ErrorCode CIRAlu::LayOutAlu(std::span<const SIROperandLayout> layouts, const SIRArguments& arguments)
{
    const SIROperandLayout* layout = FindLayout(layouts, opcode);
    predicated_ = arguments.predicated && (!layout || layout->predicate == PredicateSource::WhenPredicated);
    return LayOutOperands({layout, layout ? 1u : 0u}, arguments.registers, arguments.predicated);
}

} // namespace OXA
