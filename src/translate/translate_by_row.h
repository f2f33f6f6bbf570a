// How a row of a path's table is applied.
#pragma once

#include "il/nesting.h"
#include "il/opcode_table.h"
#include "il_instruction.h"
#include "translate/ir_building.h"
#include "translate/operand_location.h"
#include "translate/operation_row.h"
#include "translate/translator.h"

namespace OXA {

// Whether lanes may wait elsewhere while others run what comes next. Functions don't know who calls them, and
// behind a jump or a discard some may be gone.
template <class Translator>
bool MayLanesWait(Translator& translator)
{
    const CNamedLabels* const labels = translator.stage.GetProgramLabels();
    return !translator.constructs.Empty() || !translator.stage.IsMainFunction() ||
           translator.stage.HasDiscard() || (labels && !labels->Empty());
}

// Appends the IR of one instruction. Fails without a row. `around` calls the row's handler itself.
template <class Operation, class Translator>
ErrorCode TranslateByRow(Translator& translator, const OperationRow<Operation>* row,
                         const CShaderInstruction& il, CIRBlock& block,
                         void (*around)(Operation& op) = nullptr)
{
    if (!row || !HasItsBindings(il))
        return Refused();
    CIRBuilder ir(block, translator.setup.simdMode, translator.DispatchedChannels());
    STranslationCounters& counters = translator.stage.counters;
    ir.Check(translator.constructs.Enter(row->operation));
    counters.NoteIfDepth(translator.constructs.IfDepth() + row->branches);
    counters.NoteLoopDepth(translator.constructs.LoopDepth());
    if (ir) {
        ir.noMask = RunsForAllLanes(il.GetHeader()) && MayLanesWait(translator);
        Operation op(translator, ir, il, *row);
        (around ? around : row->handler)(op);
    }
    return ir.Status();
}

} // namespace OXA
