// What objects of a geometry program do behind their last vertex, for both paths.
//
// An object is done when it has emitted as many vertices as the program declares: what it still computes
// can't be seen, but for what it writes to views, which is there however the object emits. Some loops of
// Direct3D count on the last vertex, and would go on forever. Where the compiler can count the vertices, none
// waits for it.
#pragma once

#include "il/nesting.h"
#include "translate/common/flow_control.h"
#include "translate/stage/geometry/dispatch.h"

namespace OXA {

class LastVertex
{
public:
    // Around the translation of an operation that emits nothing. The vertices are counted in component x.
    template <class Operation, class Translate>
    ErrorCode TranslateBeside(Operation& op, const CShaderInstruction& il, const SGeometryEmits& emits,
                              uint32_t vertexCount, const Translate& translate)
    {
        const bool writesViews = op.setup.program->use.writesUAVs;
        if (emits.isCounted || (writesViews && op.setup.client == COMPILER_CLIENT_TYPE::OpenGL))
            return translate();
        op.ir.Check(translate());
        if (op.ir && MayBeginWhenDone(op, il, emits)) {
            op.Test(IROpcode::Vec4CompareU32, ILComparison::GreaterEqual, IRValue(vertexCount).Channel(0),
                    IRValue::Immediate(emits.vertices));
            JumpOut(op, IROpcode::LoopBreakConditional, op.stage.labels.GetBreakLabel())
                .Predicate(op.Tested(0));
        }
        return op.ir.Status();
    }

private:
    // Loops do.
    template <class Operation>
    bool MayBeginWhenDone(const Operation& op, const CShaderInstruction& il, const SGeometryEmits& emits)
    {
        if (NestingOf(il.GetHeader().opcode).Loops() <= 0)
            return false;
        const bool isBehindVertex = !op.stage.IsMainFunction() || loops_++ >= emits.loopsInFront;
        return isBehindVertex && !il.GetIsSinglePassLoop();
    }

    uint32_t loops_ = 0; // of the main program, up to here
};

} // namespace OXA
