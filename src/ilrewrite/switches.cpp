// Stages know no switches. One becomes a loop that runs once, which its breaks leave, and each label an if:
//
//     Switch r0.x            active = 0, untaken = all ones
//                            RepeatLoop
//     Case 1                     active = r0.x == 1 ? all ones : active
//         a                      If active; untaken = 0; a
//         Break                  Break; EndIf
//     Default                    active = active | untaken
//         b                      If active; b; EndIf
//     EndSwitch              EndRepeatLoop
//
// A channel that comes to the end of a case is still active at the next label.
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
        uint32_t untaken = 0;
        uint32_t continues = 0;

        bool isPastDefault = false;
        bool isInCase = false; // an if is open
    };
    struct LateCase
    {
        const CShaderInstruction* label;
        uint32_t next;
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
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
            const CShaderInstruction& il = *old.GetInstruction(i);
            const Op opcode = il.GetHeader().opcode;
            Switch* const current = Innermost();
            emit.InPlaceOf(il);
            const bool isBeforeLabel =
                i + 1 == old.GetInstructionCount() || EndsArm(old.GetInstruction(i + 1)->GetHeader().opcode);
            if (opcode == Op::Switch) {
                emit.Check(open_.PushBack(next));
                Begin(switches_[next], emit);
                if (!isBeforeLabel) // no channel comes there
                    BeginCase(switches_[next], emit);
                ++next;
            } else if (current && EndsArm(opcode)) {
                opcode == Op::EndSwitch ? End(*current, emit) : Label(*current, il, isBeforeLabel, emit);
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

    // A function that comes back to itself has used the same registers. They hold what they do in any case
    // that runs.
    void Restore(CILEmitter& emit)
    {
        for (const uint32_t place : open_) {
            if (place == kNone)
                continue;
            const Switch& s = switches_[place];
            emit.Op(Op::MoveInt).Dst(Write(s.active)).Src(ILImmediate(UINT32_MAX));
            if (s.hasDefault && !s.isPastDefault)
                emit.Op(Op::MoveInt).Dst(Write(s.untaken)).Src(ILImmediate(0));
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
        if (s.hasDefault) {
            s.untaken = DeclareNewTemporary(program_);
            Start(s.untaken, UINT32_MAX, emit);
            for (uint32_t i = s.lateCases; i != kNone; i = lateCases_[i].next)
                Select(s, *lateCases_[i].label, s.untaken, 0, emit);
        }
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

    void Label(Switch& s, const CShaderInstruction& label, bool isEmpty, CILEmitter& emit)
    {
        EndCase(s, emit);
        const bool isDefault = label.GetHeader().opcode == Op::Default;
        if (isDefault)
            emit.Op(Op::Or).Dst(Write(s.active)).Src(Read(s.active)).Src(Read(s.untaken));
        else
            Select(s, label, s.active, UINT32_MAX, emit);
        s.isPastDefault |= isDefault;
        if (isEmpty)
            return;
        BeginCase(s, emit);
        if (s.hasDefault && !s.isPastDefault)
            emit.Op(Op::MoveInt).Dst(Write(s.untaken)).Src(ILImmediate(0));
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
};

} // namespace

ErrorCode LowerSwitches(SShaderILState& program)
{
    return ForEachFunction(
        program, [&program](CShaderILFunction& function) { return SwitchRewriter(program, function).Run(); });
}

} // namespace OXA
