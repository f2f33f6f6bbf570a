// What objects of a geometry program do behind their last vertex, for both paths.
//
// An object is done when it has emitted as many vertices as the program declares: what it still computes
// can't be seen. Some loops count on that, and would go on forever. Where the program writes views, too,
// objects of Direct3D leave those alone from then on, and those of OpenGL go on as if nothing had happened.
// So do all whose vertices the compiler can count: no loop of theirs waits for the last one.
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
        const auto compare = [&](ILComparison comparison) {
            op.Test(IROpcode::Vec4CompareU32, comparison, IRValue(vertexCount).Channel(0),
                    IRValue::Immediate(emits.vertices));
            return op.Tested(0);
        };
        const bool isView = writesViews && WritesView(il);
        if (isView)
            OpenConditional(op, {compare(ILComparison::Less)});
        op.ir.Check(translate());
        if (isView)
            CloseConditional(op);
        if (op.ir && MayBeginWhenDone(op, il, emits)) {
            const IRValue isDone = compare(ILComparison::GreaterEqual);
            JumpOut(op, IROpcode::LoopBreakConditional, op.stage.labels.GetBreakLabel()).Predicate(isDone);
        }
        return op.ir.Status();
    }

private:
    static bool WritesView(const CShaderInstruction& il)
    {
        for (uint32_t d = 0; d < il.GetNumDestinations(); ++d)
            if (il.GetDestinationRegister(d).kind == ILRegister::UAV)
                return true;
        return false;
    }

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
