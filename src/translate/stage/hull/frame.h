// What surrounds a hull program on either path: which threads run it, for which control points, and how
// often.
#pragma once

#include "ir/classes/message/synchronise.h"
#include "translate/common/flow_control.h"
#include "translate/stage/hull/dispatch.h"

namespace OXA {

struct HullFrame
{
    const SHullDispatch& dispatch;
    const SHullRole& role;
    const uint32_t point; // a register: the number of the control point, in component x

    template <class Operation>
    void Open(Operation& op) const
    {
        if (HasLoop()) {
            op.ir.Check(op.translator.constructs.Enter(ILOpcode::Loop));
            EmitLoopBegin(op, false);
            // Branches can't span all of a long program. What stands in a block of its own may lie elsewhere.
            if (IsLong(op))
                OpenIf(op, ILComparison::Less, dispatch.outputPoints);
        } else if (!role.IsForControlPoints()) {
            if (dispatch.mode != SHullDispatch::Mode::EightPatches || dispatch.threads > 1)
                OpenForThread(op, role.thread);
        } else if (HasIdlePoints()) {
            OpenIf(op, ILComparison::Less, dispatch.outputPoints);
        }
    }

    template <class Operation>
    void Close(Operation& op) const
    {
        if (!HasLoop()) {
            if (!op.stage.labels.IsBranchLabelStackEmpty())
                CloseConditional(op);
            return;
        }
        if (IsLong(op))
            CloseConditional(op);
        const IRValue step = IRValue::Immediate(dispatch.pointsOfThread);
        if constexpr (Operation::kIsVec4)
            op.Op(IROpcode::Vec4AddS32).Dst(point).Src(point).Src(step);
        else
            op.One(IROpcode::ScalarAddS32, 0).Dst(point).Src(point).Src(step);
        op.Test(IROpcode::Vec4CompareU32, ILComparison::GreaterEqual, IRValue(point).Channel(0),
                IRValue::Immediate(dispatch.outputPoints));
        JumpOut(op, IROpcode::LoopBreakConditional, op.stage.labels.GetBreakLabel()).Predicate(op.Tested(0));
        EmitLoopEnd(op);
        op.ir.Check(op.translator.constructs.Enter(ILOpcode::EndLoop));
    }

    // What is done once for a patch, the first object of a thread does.
    template <class Operation>
    void OpenForThread(Operation& op, uint32_t thread) const
    {
        OpenIf(op, ILComparison::Equal, thread * dispatch.pointsOfThread);
    }

    void AwaitOthers(CIRBuilder& ir, uint32_t threadHeader) const
    {
        ir.Op(IROpcode::ThreadGroupBarrier, 8u)
            .NoMask()
            .Src(threadHeader)
            .Src(IRValue::Immediate(dispatch.threads));
    }

private:
    // One thread does it all, some points at a time.
    bool HasLoop() const
    {
        return role.IsForControlPoints() && dispatch.threads == 1 &&
               dispatch.outputPoints > dispatch.pointsOfThread;
    }
    template <class Operation>
    static bool IsLong(const Operation& op)
    {
        constexpr uint32_t kLong = 1024; // instructions
        const STranslationSetup& setup = op.translator.setup;
        return setup.generation < Generation::FamC && setup.program->GetMainFunction()->Length() > kLong;
    }
    bool HasIdlePoints() const { return dispatch.threads * dispatch.pointsOfThread != dispatch.outputPoints; }

    template <class Operation>
    void OpenIf(Operation& op, ILComparison comparison, uint32_t number) const
    {
        op.Test(IROpcode::Vec4CompareU32, comparison, IRValue(point).Channel(0), IRValue::Immediate(number));
        OpenConditional(op, {op.Tested(0)});
    }
};

} // namespace OXA
