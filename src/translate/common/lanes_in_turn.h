// Messages name one texture and one sampler for all lanes, where each lane may have chosen its own. Then the
// operation stands in a loop. Each round serves the lanes that chose as the first one did, and these leave.
#pragma once

#include "il/opcode_table.h"
#include "translate/common/flow_control.h"
#include "translate/common/sampler_request.h"
#include "translate/register_index.h"

namespace OXA {

inline bool LanesPartFor(const SShaderSourceRegisterToken& token)
{
    return token.hasAccess && token.nonUniformIndex &&
           (token.kind == ILRegister::Resource || token.kind == ILRegister::Sampler);
}

inline bool LanesPart(const IStageServices& stage, const CShaderInstruction& il)
{
    // What begins or ends a construct reads no memory, whatever a client writes there.
    if (!stage.UsesIndexedResourceAccess() || NestingOf(il.GetHeader().opcode).All() != 0)
        return false;
    const uint32_t sources = GetOpcodeNumSources(il.GetHeader());
    for (uint32_t i = 0; i < sources; ++i)
        if (LanesPartFor(il.GetSourceRegister(i)))
            return true;
    return false;
}

template <class Operation>
void ServeLanesInTurn(Operation& op)
{
    ILOpenConstructs& constructs = op.translator.constructs;
    op.ir.Check(constructs.Enter(ILOpcode::Loop));
    op.stage.counters.NoteLoopDepth(constructs.LoopDepth());
    EmitLoopBegin(op, false);
    const uint32_t sources = GetOpcodeNumSources(op.il.GetHeader()), branches = constructs.IfDepth();
    for (uint32_t i = 0; i < sources; ++i) {
        if (!LanesPartFor(op.il.GetSourceRegister(i)))
            continue;
        const IRValue own = ReadIndex(op, RegisterIndex::OfAccess(op.il, i));
        const uint32_t first = op.NewValue();
        ReadFirstChannel(op, own, first);
        op.Test(IROpcode::Vec4CompareU32, ILComparison::Equal, own, DwordOf(op, first, 0));
        op.ir.Check(constructs.Enter(ILOpcode::If));
        OpenConditional(op, {op.Tested(own.swizzle)});
    }
    op.stage.counters.NoteIfDepth(constructs.IfDepth() + op.row.branches);
    op.row.handler(op);
    EmitBreak(op);
    while (op.ir && constructs.IfDepth() > branches) {
        op.ir.Check(constructs.Enter(ILOpcode::EndIf));
        CloseConditional(op);
    }
    op.ir.Check(constructs.Enter(ILOpcode::EndLoop));
    EmitLoopEnd(op);
}

} // namespace OXA
