// Stages know no switches. One becomes a loop that runs once, which its breaks leave, and each label an if:
//
//     Switch r0.x            RepeatLoop
//     Case 1                     active = r0.x == 1
//         a                      If active; a; EndIf
//     Case 2                     active = r0.x == 2 ? all ones : active
//         b; Break               If active; b; Break; EndIf
//     Default
//         c                      c
//     EndSwitch              EndRepeatLoop
//
// A channel that comes to the end of a case is still active at the next label. At the default, all others
// that are still there have taken no case. Only those that a case behind it wants must pass it by.
#include "il/nesting.h"
#include "il/opcode_table.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

using Op = ILOpcode;
constexpr uint32_t kNone = 0xFFFFFFFF;

SShaderDestinationRegisterToken Write(uint32_t temporary)
{
    return {ILRegister::Temporary, temporary, SShaderWriteMask::X};
}
SShaderSourceRegisterToken Read(uint32_t temporary)
{
    return {ILRegister::Temporary, temporary, SShaderSwizzle::XXXX};
}

bool EndsArm(Op opcode) { return IsArmLabel(opcode) || opcode == Op::EndSwitch; }

class SwitchRewriter
{
public:
    SwitchRewriter(SShaderILState& program, CShaderILFunction& function)
        : program_(program), function_(function)
    {
    }

    ErrorCode Run()
    {
        if (const ErrorCode status = FindSwitches(); !Ok(status) || switches_.Empty())
            return status;
        return RewriteFunction(program_, function_,
                               [this](CShaderInstructionList& old, CILEmitter& emit) { Rewrite(old, emit); });
    }

private:
    struct Switch
    {
        const CShaderInstruction* selector = nullptr;
        bool hasDefault = false;
        bool continuesLoop = false; // the loop around it, from inside
        uint32_t lateCases = kNone; // behind the default

        // Temporaries
        uint32_t active = 0;
        uint32_t continues = 0;

        bool isInCase = false; // an if is open
    };
    struct LateCase
    {
        const CShaderInstruction* label;
        uint32_t next;
    };
    // Whether channels come to a construct, and past what was open last in it.
    struct Way
    {
        bool isReached;
        bool goesOn;
    };

    // Loops and switches that are open, the outermost first: the place of a switch, or kNone for a loop.
    ErrorCode FindSwitches()
    {
        return ForEachInstruction(function_, [this](const CShaderInstruction& il) {
            const Op opcode = il.GetHeader().opcode;
            ErrorCode status = ErrorCode::Success;
            if (opcode == Op::Switch) {
                status = open_.PushBack(switches_.Size());
                Merge(status, switches_.PushBack({&il}));
            } else if (NestingOf(opcode).Loops() > 0) {
                status = open_.PushBack(kNone);
            } else if (open_.Empty()) {
                return status;
            } else if (opcode == Op::EndSwitch || NestingOf(opcode).Loops() < 0) {
                open_.PopBack();
            } else if (IsContinue(opcode)) {
                for (uint32_t i = open_.Size(); i-- > 0 && open_[i] != kNone;)
                    switches_[open_[i]].continuesLoop = true;
            } else if (Switch* current = Innermost(); current && opcode == Op::Default) {
                current->hasDefault = true;
            } else if (current && opcode == Op::Case && current->hasDefault) {
                status = lateCases_.PushBack({&il, current->lateCases});
                current->lateCases = lateCases_.Size() - 1;
            }
            return status;
        });
    }

    // Null in a loop.
    Switch* Innermost()
    {
        const uint32_t place = open_.Empty() ? kNone : open_[open_.Size() - 1];
        return place == kNone ? nullptr : &switches_[place];
    }

    void Rewrite(CShaderInstructionList& old, CILEmitter& emit)
    {
        uint32_t next = 0;
        open_.Clear();
        isReached_ = true;
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
            const CShaderInstruction& il = *old.GetInstruction(i);
            const Op opcode = il.GetHeader().opcode;
            Switch* const current = Innermost();
            const bool fallsThrough = isReached_;
            emit.Check(Follow(il));
            emit.InPlaceOf(il);
            const bool isBeforeLabel = i + 1 == old.GetInstructionCount() ||
                                       EndsArm(old.GetInstruction(i + 1)->GetHeader().opcode) ||
                                       IsLastBreak(old, i + 1);
            if (opcode == Op::Switch) {
                emit.Check(open_.PushBack(next));
                Begin(switches_[next], emit);
                if (!isBeforeLabel) // no channel comes there
                    BeginCase(switches_[next], emit);
                ++next;
            } else if (current && EndsArm(opcode)) {
                if (opcode == Op::EndSwitch)
                    End(*current, emit);
                else if (opcode == Op::Default)
                    Default(*current, fallsThrough, isBeforeLabel, emit);
                else
                    Case(*current, il, fallsThrough, isBeforeLabel, emit);
            } else if (IsLastBreak(old, i)) {
                continue;
            } else if (current && opcode == Op::Continue) {
                Continue(*current, emit);
            } else if (current && opcode == Op::ContinueConditional) {
                emit.Op(Testing(Op::If, il.GetHeader().test)).SrcOf(il, 0);
                Continue(*current, emit);
                emit.Op(Op::EndIf);
            } else {
                if (NestingOf(opcode).Loops() > 0)
                    emit.Check(open_.PushBack(kNone));
                else if (NestingOf(opcode).Loops() < 0 && !open_.Empty())
                    open_.PopBack();
                emit.Move(old, i);
                if (IsCall(opcode) && function_.Calls().recursive)
                    Restore(emit);
            }
        }
    }

    // The switch ends there anyway.
    static bool IsLastBreak(const CShaderInstructionList& old, uint32_t i)
    {
        const SShaderOpcodeToken& header = old.GetInstruction(i)->GetHeader();
        return header.opcode == Op::Break && !header.hasPredicate && i + 1 < old.GetInstructionCount() &&
               old.GetInstruction(i + 1)->GetHeader().opcode == Op::EndSwitch;
    }

    // All may have left by a break or a `continue`.
    ErrorCode Follow(const CShaderInstruction& il)
    {
        const Op opcode = il.GetHeader().opcode;
        const ILNesting nesting = NestingOf(opcode);
        if (nesting.opens == ILConstruct::Else && !ways_.Empty()) {
            ways_.Back().goesOn = std::exchange(isReached_, ways_.Back().isReached);
        } else if (nesting.opens != ILConstruct::None) {
            const Way way = {isReached_, isReached_};
            isReached_ &= opcode != Op::Switch; // whose channels go to the labels
            return ways_.PushBack(way);
        } else if (nesting.closes != ILConstruct::None && !ways_.Empty()) {
            isReached_ |= ways_.PopBack().goesOn;
        } else if (IsArmLabel(opcode)) {
            isReached_ = true;
        } else if ((opcode == Op::Break || opcode == Op::Continue) && !il.GetHeader().hasPredicate) {
            isReached_ = false;
        }
        return ErrorCode::Success;
    }

    // A function that comes back to itself has used the same registers. They hold what they do in any case
    // that runs.
    void Restore(CILEmitter& emit)
    {
        for (const uint32_t place : open_) {
            if (place == kNone)
                continue;
            const Switch& s = switches_[place];
            emit.Op(Op::MoveInt).Dst(Write(s.active)).Src(ILImmediate(UINT32_MAX));
            if (s.continuesLoop)
                emit.Op(Op::MoveInt).Dst(Write(s.continues)).Src(ILImmediate(0));
        }
    }

    // All components get the value, although one is read: what the others held would go around all loops
    // outside.
    static void Start(uint32_t temporary, uint32_t value, CILEmitter& emit)
    {
        emit.Op(Op::MoveInt).Dst({ILRegister::Temporary, temporary}).Src(ILImmediate(value));
    }

    void Begin(Switch& s, CILEmitter& emit)
    {
        s.active = DeclareNewTemporary(program_);
        Start(s.active, 0, emit);
        if (s.continuesLoop) {
            s.continues = DeclareNewTemporary(program_);
            Start(s.continues, 0, emit);
        }
        if (CShaderInstruction* loop = emit.Op(Op::RepeatLoop).Get())
            loop->SetIsSinglePassLoop(true);
    }

    // Where the case is chosen, the temporary gets the value.
    void Select(const Switch& s, const CShaderInstruction& label, uint32_t temporary, uint32_t value,
                CILEmitter& emit)
    {
        emit.Op(Comparing(Op::CompareSelectUInt, ILComparison::Equal))
            .Dst(Write(temporary))
            .SrcOf(*s.selector, 0)
            .SrcOf(label, 0)
            .Src(ILImmediate(value))
            .Src(Read(temporary));
    }

    void Case(Switch& s, const CShaderInstruction& label, bool fallsThrough, bool isEmpty, CILEmitter& emit)
    {
        EndCase(s, emit);
        if (fallsThrough)
            Select(s, label, s.active, UINT32_MAX, emit);
        else
            emit.Op(Comparing(Op::CompareUInt, ILComparison::Equal))
                .Dst(Write(s.active))
                .SrcOf(*s.selector, 0)
                .SrcOf(label, 0);
        if (!isEmpty)
            BeginCase(s, emit);
    }

    void Default(Switch& s, bool fallsThrough, bool isEmpty, CILEmitter& emit)
    {
        EndCase(s, emit);
        if (s.lateCases == kNone)
            return;
        const uint32_t untaken = fallsThrough ? DeclareNewTemporary(program_) : s.active;
        Start(untaken, UINT32_MAX, emit);
        for (uint32_t i = s.lateCases; i != kNone; i = lateCases_[i].next)
            Select(s, *lateCases_[i].label, untaken, 0, emit);
        if (fallsThrough)
            emit.Op(Op::Or).Dst(Write(s.active)).Src(Read(s.active)).Src(Read(untaken));
        if (!isEmpty)
            BeginCase(s, emit);
    }

    void BeginCase(Switch& s, CILEmitter& emit)
    {
        emit.Op(Testing(Op::If, ILTest::NonZero)).Src(Read(s.active));
        s.isInCase = true;
    }

    void EndCase(Switch& s, CILEmitter& emit)
    {
        if (s.isInCase)
            emit.Op(Op::EndIf);
        s.isInCase = false;
    }

    void End(Switch& s, CILEmitter& emit)
    {
        EndCase(s, emit);
        emit.Op(Testing(Op::EndRepeatLoop, ILTest::Zero)).Src(ILImmediate(0));
        open_.PopBack();
        if (!s.continuesLoop)
            return;
        if (Switch* const outer = Innermost()) {
            emit.Op(Testing(Op::If, ILTest::NonZero)).Src(Read(s.continues));
            Continue(*outer, emit);
            emit.Op(Op::EndIf);
        } else {
            emit.Op(Testing(Op::ContinueConditional, ILTest::NonZero)).Src(Read(s.continues));
        }
    }

    // The loop that stands for the switch must not take it for its own.
    void Continue(const Switch& s, CILEmitter& emit)
    {
        emit.Op(Op::MoveInt).Dst(Write(s.continues)).Src(ILImmediate(1));
        emit.Op(Op::Break);
    }

    SShaderILState& program_;
    CShaderILFunction& function_;
    Array<Switch> switches_; // in the order of the program
    Array<LateCase> lateCases_;
    Array<uint32_t> open_;
    Array<Way> ways_; // through the constructs that are open
    bool isReached_ = true;
};

} // namespace

ErrorCode LowerSwitches(SShaderILState& program)
{
    return ForEachFunction(
        program, [&program](CShaderILFunction& function) { return SwitchRewriter(program, function).Run(); });
}

} // namespace OXA
