// Programs may jump between any two labels, into branches and loops or out of them. There channels would wait
// that no end of a construct looks for. Functions with such jumps therefore get one for every construct, too:
//
//     If r0.x                JumpConditional.Zero r0.x #0
//         a                  a
//     Else                   Jump #1
//                            JumpTarget #0
//         b                  b
//     EndIf                  JumpTarget #1
#include "il/nesting.h"
#include "il/opcode_table.h"
#include "ilrewrite/block_order.h"
#include "ilrewrite/constants.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using Op = ILOpcode;
constexpr uint32_t kNone = 0xFFFFFFFF;

class ConstructRewriter
{
public:
    ConstructRewriter(SShaderILState& program, CShaderILFunction& function, FreeLabels& labels,
                      uint32_t condition)
        : program_(program), function_(function), labels_(labels), condition_(condition),
          returns_(ReturnsOf(function.Kind()))
    {
    }

    ErrorCode Run()
    {
        if (const ErrorCode status = FindArms(); !Ok(status))
            return status;
        return RewriteFunction(program_, function_,
                               [this](CShaderInstructionList& old, CILEmitter& emit) { Rewrite(old, emit); });
    }

private:
    // One that is open, with the labels of its jumps.
    struct Construct
    {
        const CShaderInstruction* begin = nullptr;
        uint32_t end = kNone;  // of an if: its other part, when it has one
        uint32_t head = kNone; // of a loop
        // Of the innermost loop or switch.
        uint32_t breaks = kNone;
        uint32_t continues = kNone;
    };
    struct Arm
    {
        const CShaderInstruction* begin;
        uint32_t label;
        uint32_t next = kNone; // of the same switch
    };

    // In the order of the program, as their switches come.
    ErrorCode FindArms()
    {
        struct Switch
        {
            uint32_t number;
            uint32_t lastArm;
        };
        Array<Switch> open;
        return ForEachInstruction(function_, [&](const CShaderInstruction& il) {
            const Op opcode = il.GetHeader().opcode;
            ErrorCode status = ErrorCode::Success;
            if (opcode == Op::Switch) {
                status = open.PushBack({firstArms_.Size(), kNone});
                Merge(status, firstArms_.PushBack(kNone));
            } else if (opcode == Op::EndSwitch && !open.Empty()) {
                open.PopBack();
            } else if (IsArmLabel(opcode)) {
                if (open.Empty())
                    return Refused();
                Switch& owner = open.Back();
                (owner.lastArm == kNone ? firstArms_[owner.number] : arms_[owner.lastArm].next) =
                    arms_.Size();
                owner.lastArm = arms_.Size();
                status = arms_.PushBack({&il, labels_.Take()});
            }
            return status;
        });
    }

    void Rewrite(CShaderInstructionList& old, CILEmitter& emit)
    {
        const uint32_t count = old.GetInstructionCount();
        uint32_t end = kNone;
        bool returns = false;
        for (uint32_t i = 0; i < count && emit; ++i) {
            const CShaderInstruction& il = *old.GetInstruction(i);
            const Op opcode = il.GetHeader().opcode;
            emit.InPlaceOf(il);
            if (opcode == returns_.plain && i + 1 == count) {
                returns = true;
            } else if (opcode == returns_.plain || opcode == returns_.conditional) {
                end = end == kNone ? labels_.Take() : end;
                opcode == returns_.plain ? Jump(end, emit) : JumpIf(true, il, end, emit);
            } else if (!Replace(il, emit)) {
                emit.Move(old, i);
            }
        }
        if (end != kNone)
            Target(end, emit);
        if (end != kNone || returns)
            emit.Op(returns_.plain);
    }

    // False for instructions that stay as they are.
    bool Replace(const CShaderInstruction& il, CILEmitter& emit)
    {
        const Op opcode = il.GetHeader().opcode;
        const ILNesting nesting = NestingOf(opcode);
        Construct innermost = open_.Empty() ? Construct() : open_.Back();
        if (opcode == Op::Else) {
            const uint32_t otherwise = std::exchange(open_.Back().end, labels_.Take());
            Jump(open_.Back().end, emit);
            Target(otherwise, emit);
        } else if (nesting.opens != ILConstruct::None) {
            innermost.begin = &il;
            innermost.end = labels_.Take();
            if (nesting.opens == ILConstruct::Switch)
                innermost.breaks = innermost.end;
            else if (IsLoop(nesting.opens))
                innermost = {&il, innermost.end, labels_.Take(), innermost.end, labels_.Take()};
            emit.Check(open_.PushBack(innermost));
            Begin(nesting.opens, innermost, emit);
        } else if (nesting.closes != ILConstruct::None) {
            if (IsLoop(nesting.closes))
                EndRound(il, innermost, emit);
            Target(innermost.end, emit);
            open_.PopBack();
        } else if (IsArmLabel(opcode)) {
            Target(arms_[nextArm_++].label, emit);
        } else if (IsBreak(opcode) || IsContinue(opcode)) {
            const uint32_t label = IsBreak(opcode) ? innermost.breaks : innermost.continues;
            emit.Check(AcceptIf(label != kNone));
            opcode == Op::Break || opcode == Op::Continue ? Jump(label, emit) : JumpIf(true, il, label, emit);
        } else {
            return false;
        }
        return true;
    }

    void Begin(ILConstruct kind, const Construct& construct, CILEmitter& emit)
    {
        const CShaderInstruction& il = *construct.begin;
        if (kind == ILConstruct::CountedLoop)
            emit.Op(Op::MoveInt).DstOf(il).SrcOf(il, 0, FirstOf(il, 0));
        if (IsLoop(kind))
            Target(construct.head, emit);
        if (kind == ILConstruct::Switch) {
            Choose(construct, emit);
        } else if (kind == ILConstruct::CountedLoop) {
            const uint32_t mask = il.GetDestinationRegister(0).writeMask;
            CILStep compare = emit.Op(Comparing(Op::CompareInt, ILComparison::Less));
            compare.Dst(Condition());
            ReadCounter(il, SShaderSwizzle::Replicate(mask ? std::countr_zero(mask) : 0), compare);
            compare.SrcOf(il, 1);
        }
        if (kind == ILConstruct::CountedLoop)
            JumpIfCondition(false, construct.end, emit);
        else if (kind == ILConstruct::If || kind == ILConstruct::WhileLoop)
            JumpIf(false, il, construct.end, emit);
    }

    void EndRound(const CShaderInstruction& end, const Construct& loop, CILEmitter& emit)
    {
        const CShaderInstruction& begin = *loop.begin;
        Target(loop.continues, emit);
        if (end.GetHeader().opcode == Op::EndCountedLoop) {
            CILStep step = emit.Op(Op::AddInt);
            step.DstOf(begin);
            ReadCounter(begin, {}, step);
            step.SrcOf(begin, 2, FirstOf(begin, 2));
        }
        if (end.GetHeader().opcode == Op::EndRepeatLoop)
            JumpIf(false, end, loop.head, emit);
        else
            Jump(loop.head, emit);
    }

    void Choose(const Construct& construct, CILEmitter& emit)
    {
        uint32_t otherwise = construct.end;
        for (uint32_t i = firstArms_[nextSwitch_++]; i != kNone; i = arms_[i].next) {
            if (arms_[i].begin->GetHeader().opcode == Op::Default) {
                otherwise = arms_[i].label;
                continue;
            }
            emit.Op(Comparing(Op::CompareUInt, ILComparison::Equal))
                .Dst(Condition())
                .SrcOf(*construct.begin, 0)
                .SrcOf(*arms_[i].begin, 0);
            JumpIfCondition(true, arms_[i].label, emit);
        }
        Jump(otherwise, emit);
    }

    // --- What a construct consists of

    static void SetLabel(const CILStep& step, uint32_t label)
    {
        if (step.Get())
            step.Get()->SetLabel(label);
    }
    static void Jump(uint32_t label, CILEmitter& emit) { SetLabel(emit.Op(Op::Jump), label); }
    static void Target(uint32_t label, CILEmitter& emit) { SetLabel(emit.Op(Op::JumpTarget), label); }

    // Where the condition of a branch holds, or where it doesn't.
    void JumpIf(bool holds, const CShaderInstruction& branch, uint32_t label, CILEmitter& emit)
    {
        SShaderOpcodeToken header = branch.GetHeader();
        const SShaderSourceRegisterToken& source = branch.GetSourceRegister(0);
        if (!InfoOf(header).Has(ILOpcodeInfo::CarriesTest)) {
            const ILData data = GetOpcodeSourceDataType(header, 0);
            header.opcode = data == ILData::Float ? Op::CompareFloat
                            : data == ILData::Int ? Op::CompareInt
                                                  : Op::CompareUInt;
            emit.Op(header).Dst(Condition()).SrcOf(branch, 0).SrcOf(branch, 1);
            return JumpIfCondition(holds, label, emit);
        }
        emit.Check(AcceptIf(header.test != ILTest::None));
        if (source.kind == ILRegister::Predicate) { // which jumps don't ask
            emit.Op(Op::MoveInt).Dst(Condition()).Src(ILImmediate(0));
            emit.Op(Op::MoveInt)
                .Dst(Condition())
                .Src(ILImmediate(1))
                .Predicate({source.kind, source.number, SShaderSwizzle::Replicate(source.Selector(0))},
                           header.test == ILTest::Zero); // whose sign doesn't count either
            return JumpIfCondition(holds, label, emit);
        }
        SetLabel(emit.Op(Testing(Op::JumpConditional, holds ? header.test : Opposite(header.test)))
                     .SrcOf(branch, 0),
                 label);
    }
    void JumpIfCondition(bool holds, uint32_t label, CILEmitter& emit)
    {
        SetLabel(emit.Op(Testing(Op::JumpConditional, holds ? ILTest::NonZero : ILTest::Zero))
                     .Src({ILRegister::Temporary, condition_, SShaderSwizzle::XXXX}),
                 label);
    }
    SShaderDestinationRegisterToken Condition() const
    {
        return {ILRegister::Temporary, condition_, SShaderWriteMask::X};
    }

    static SShaderSwizzle FirstOf(const CShaderInstruction& il, uint32_t source)
    {
        return SShaderSwizzle::Replicate(il.GetSourceRegister(source).Selector(0));
    }

    // What the destination of a counted loop holds.
    static void ReadCounter(const CShaderInstruction& loop, SShaderSwizzle swizzle, CILStep& step)
    {
        const SShaderDestinationRegisterToken& counter = loop.GetDestinationRegister(0);
        SShaderSourceRegisterToken token(counter.kind, counter.number, swizzle);
        token.hasIndirect = counter.hasIndirect;
        token.hasIndirectOffset = counter.hasIndirectOffset;
        token.precision = counter.precision;
        step.Src(token);
        if (CShaderInstruction* il = step.Get()) {
            il->SetSourceIndirectRegister(0, loop.GetDestinationIndirectRegister(0));
            il->SetSourceIndirectRegisterOffset(0, loop.GetDestinationIndirectRegisterOffset(0));
            il->SetSourceIndirectOffset(0, loop.GetDestinationIndirectOffset(0));
        }
    }

    SShaderILState& program_;
    CShaderILFunction& function_;
    FreeLabels& labels_;
    const uint32_t condition_; // a temporary
    const ReturnOpcodes returns_;
    Array<Construct> open_;
    Array<Arm> arms_;
    Array<uint32_t> firstArms_; // by switch
    uint32_t nextArm_ = 0;
    uint32_t nextSwitch_ = 0;
};

} // namespace

ErrorCode ConvertConstructsToJumps(SShaderILState& program)
{
    FreeLabels labels;
    Array<CShaderILFunction*> jumping;
    Company calls = Company::None;
    ErrorCode status = ForEachFunction(program, [&](CShaderILFunction& function) {
        return ForEachInstruction(function, [&](const CShaderInstruction& il) {
            if (function.Kind() != ILFunctionKind::Main)
                calls = std::max(calls, CompanyOf(il));
            if (!IsJump(il.GetHeader().opcode))
                return ErrorCode::Success;
            const bool isKnown = !jumping.Empty() && jumping.Back() == &function;
            const ErrorCode noted = isKnown ? ErrorCode::Success : jumping.PushBack(&function);
            return Ok(noted) ? labels.NoteUsed(il.GetLabel()) : noted;
        });
    });
    if (!Ok(status) || jumping.Empty())
        return status;
    const uint32_t condition = DeclareNewTemporary(program);
    for (CShaderILFunction* function : jumping) {
        if (Ok(status))
            status = ConstructRewriter(program, *function, labels, condition).Run();
        if (Ok(status))
            status = OrderBlocks(program, *function, labels, calls);
    }
    return status;
}

} // namespace OXA
