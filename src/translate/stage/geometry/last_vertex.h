// What objects of a geometry program do behind their last vertex, for both paths.
//
// An object is done when it has emitted as many vertices as the program declares: what it still computes
// can't be seen, but for what it writes to views, which is there however the object emits. Only loops may
// count on the last vertex, and would go on forever.
#pragma once

#include "translate/common/flow_control.h"
#include "translate/stage/geometry/dispatch.h"

#include <algorithm>
#include <functional>

namespace OXA {

// Behind the translation of an operation: each round of such a loop begins with it. The vertices are counted
// in component x.
template <class Operation>
void LeaveLoopBehindLastVertex(Operation& op, const CShaderInstruction& il, const SGeometryEmits& emits,
                               uint32_t vertexCount)
{
    if (!std::ranges::binary_search(emits.endingLoops, &il, std::less()))
        return;
    op.Test(IROpcode::Vec4CompareU32, ILComparison::GreaterEqual, IRValue(vertexCount).Channel(0),
            IRValue::Immediate(emits.vertices));
    JumpOut(op, IROpcode::LoopBreakConditional, op.stage.labels.GetBreakLabel()).Predicate(op.Tested(0));
}

} // namespace OXA
