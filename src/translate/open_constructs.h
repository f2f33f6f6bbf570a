// The structured control flow of a program while it is translated, and how a row of a path's table is
// applied.
#pragma once

#include "support/small_stack.h"
#include "translate/ir_building.h"
#include "translate/operation_row.h"
#include "translate/translator.h"

namespace OXA {

enum class Construct : uint8_t
{
    None,
    If,
    Loop,
    WhileLoop,
    CountedLoop,
};

// The constructs of the program that are open, from the outermost to the innermost.
class OpenConstructs
{
public:
    // Before an operation is translated. Fails when it closes what isn't the innermost construct.
    ErrorCode Enter(ILOpcode operation, STranslationCounters& counters);

    Construct Innermost() const { return constructs_.Top(); }
    // A break leaves the innermost construct; only a loop ends with it.
    bool IsInnermostLoop() const { return Innermost() >= Construct::Loop; }
    bool IsInLoop() const { return loopDepth_ != 0; }
    uint32_t IfDepth() const { return ifDepth_; }

private:
    ErrorCode Open(Construct construct, STranslationCounters& counters);
    ErrorCode Close(Construct construct);

    SmallStack<Construct> constructs_;
    uint32_t ifDepth_ = 0;
    uint32_t loopDepth_ = 0;
};

// Appends the IR of one instruction. Fails without a row, or when nobody has written its handler yet.
template <class Operation, class Translator>
ErrorCode TranslateByRow(Translator& translator, const OperationRow<Operation>* row,
                         const CShaderInstruction& il, CIRBlock& block)
{
    if (!row || !row->handler)
        return ErrorCode::Failure;
    CIRBuilder ir(block, translator.setup.simdMode, translator.DispatchedChannels());
    STranslationCounters& counters = translator.stage.counters;
    ir.Check(translator.constructs.Enter(row->operation, counters));
    if (row->branches)
        counters.NoteIfDepth(translator.constructs.IfDepth() + 1);
    if (ir) {
        Operation op(translator, ir, il, *row);
        row->handler(op);
    }
    return ir.Status();
}

} // namespace OXA
