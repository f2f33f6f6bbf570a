// Loops of geometry programs, for both paths.
//
// An object is done when it has emitted as many vertices as the program declares: what it still computes
// can't be seen, unless it writes memory. Some loops count on that, and would go on forever.
#pragma once

#include "il/nesting.h"
#include "translate/common/flow_control.h"
#include "translate/stage/geometry/dispatch.h"

namespace OXA {

class GeometryLoops
{
public:
    // Behind an operation that may begin a loop. The emitted vertices are counted in component x.
    template <class Operation>
    void LeaveWhenDone(Operation& op, const CShaderInstruction& il, const SGeometryEmits& emits,
                       uint32_t vertexCount)
    {
        if (NestingOf(il.GetHeader().opcode).Loops() <= 0)
            return;
        const bool mayBeDone = !op.stage.IsMainFunction() || loops_++ >= emits.loopsInFront;
        if (!mayBeDone || emits.isCounted || op.setup.program->use.writesUAVs || il.GetIsSinglePassLoop())
            return;
        op.Test(IROpcode::Vec4CompareU32, ILComparison::GreaterEqual, IRValue(vertexCount).Channel(0),
                IRValue::Immediate(emits.vertices));
        JumpOut(op, IROpcode::LoopBreakConditional, op.stage.labels.GetBreakLabel()).Predicate(op.Tested(0));
    }

private:
    uint32_t loops_ = 0; // of the main program, up to here
};

} // namespace OXA
