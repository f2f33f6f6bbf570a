// Switches of which only one part can run. On a constant it is the part behind the label that the constant
// chooses, down to the break that ends it; on a register, that behind the only label.
#include "il/nesting.h"
#include "il/opcode_table.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

using Op = ILOpcode;
constexpr uint32_t kNone = 0xFFFFFFFF;

// From a label to where the switch is left.
struct Part
{
    uint32_t label = kNone;
    uint32_t end = kNone;
    bool hasOtherBreaks = false; // under a condition, or in a branch

    bool IsOpen() const { return label != kNone && end == kNone; }
};

struct Switch
{
    uint32_t begin;
    uint32_t end = kNone;
    uint32_t labels = 0;
    bool isConstant = false;
    uint32_t selector = 0;
    bool hasUnknownCase = false;
    Part chosen = {}; // by a constant, or behind the only case
    Part otherwise = {};

    const Part& Runs() const { return chosen.label != kNone ? chosen : otherwise; }
    bool IsFolded() const { return !hasUnknownCase && (isConstant || labels <= 1); }
};

class SwitchFolder
{
public:
    explicit SwitchFolder(CShaderILFunction& function) : function_(function) {}

    ErrorCode Run(SShaderILState& program)
    {
        if (const ErrorCode status = FindSwitches(); !Ok(status) || !isNeeded_)
            return status;
        return RewriteFunction(program, function_,
                               [this](CShaderInstructionList& old, CILEmitter& emit) { Rewrite(old, emit); });
    }

private:
    ErrorCode FindSwitches()
    {
        Array<uint32_t> open; // constructs: the place of a switch, or kNone
        uint32_t at = 0;
        return ForEachInstruction(function_, [&](const CShaderInstruction& il) {
            const Op opcode = il.GetHeader().opcode;
            const ILNesting nesting = NestingOf(opcode);
            ErrorCode status = ErrorCode::Success;
            if (opcode == Op::Switch) {
                status = Begin(il, at, open);
            } else if (opcode == Op::EndSwitch) {
                End(switches_[open.PopBack()], at);
            } else if (IsArmLabel(opcode)) {
                if (open.Empty() || open.Back() >= kBranch)
                    return Refused(); // belongs to no switch
                Label(switches_[open.Back()], il, at);
            } else if (IsBreak(opcode)) {
                Break(opcode, at, open);
            } else if (nesting.All() > 0) {
                // Breaks in loops are the loops' own.
                status = open.PushBack(nesting.Loops() > 0 ? kLoop : kBranch);
            } else if (nesting.All() < 0) {
                open.PopBack();
            }
            ++at;
            return status;
        });
    }

    ErrorCode Begin(const CShaderInstruction& il, uint32_t at, Array<uint32_t>& open)
    {
        Switch s{.begin = at};
        const SShaderSourceRegisterToken& selector = il.GetSourceRegister(0);
        s.isConstant = selector.kind == ILRegister::Immediate && !selector.negate && !selector.absolute;
        s.selector = il.GetSourceImmediateValue(0, 0);
        const ErrorCode status = open.PushBack(switches_.Size());
        return Ok(status) ? switches_.PushBack(s) : status;
    }

    void Label(Switch& s, const CShaderInstruction& il, uint32_t at)
    {
        ++s.labels;
        if (il.GetHeader().opcode == Op::Default) {
            s.otherwise.label = at;
            return;
        }
        s.hasUnknownCase |= il.GetSourceRegister(0).kind != ILRegister::Immediate;
        if (s.chosen.label == kNone && (!s.isConstant || il.GetSourceImmediateValue(0, 0) == s.selector))
            s.chosen = {.label = at};
    }

    // Ends what runs through to it, when it stands outside of all branches.
    void Break(Op opcode, uint32_t at, const Array<uint32_t>& open)
    {
        uint32_t place = open.Size();
        while (place > 0 && open[place - 1] == kBranch)
            --place;
        if (place == 0 || open[place - 1] == kLoop)
            return;
        Switch& s = switches_[open[place - 1]];
        for (Part* part : {&s.chosen, &s.otherwise}) {
            if (!part->IsOpen())
                continue;
            if (opcode == Op::Break && place == open.Size())
                part->end = at;
            else
                part->hasOtherBreaks = true;
        }
    }

    void End(Switch& s, uint32_t at)
    {
        s.end = at;
        for (Part* part : {&s.chosen, &s.otherwise})
            if (part->IsOpen())
                part->end = at;
        // With other breaks, a switch on a constant keeps what it chooses, and one on a register all.
        isNeeded_ |= s.IsFolded() && (!s.Runs().hasOtherBreaks || (s.isConstant && s.labels > 1));
    }

    void Rewrite(CShaderInstructionList& old, CILEmitter& emit)
    {
        uint32_t next = 0;
        Array<const Switch*> open; // null for those that stay
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
            const CShaderInstruction& il = *old.GetInstruction(i);
            const Op opcode = il.GetHeader().opcode;
            const Switch* const innermost = open.Empty() ? nullptr : open.Back();
            if (innermost && i == innermost->Runs().end) {
                Close(*open.PopBack(), il, emit);
                i = innermost->end;
                continue;
            }
            if (opcode != Op::Switch) {
                if (innermost && IsArmLabel(opcode))
                    continue; // runs on into it
                if (opcode == Op::EndSwitch)
                    open.PopBack();
                emit.Move(old, i);
                continue;
            }
            while (switches_[next].begin != i) // in what was dropped
                ++next;
            const Switch& s = switches_[next];
            const Part& runs = s.Runs();
            if (!s.IsFolded() || (runs.hasOtherBreaks && !s.isConstant)) {
                emit.Check(open.PushBack(nullptr));
                emit.Move(old, i);
            } else if (runs.label == kNone) {
                i = s.end;
            } else {
                emit.InPlaceOf(il);
                Open(s, il, *old.GetInstruction(runs.label), emit);
                emit.Check(open.PushBack(&s));
                i = runs.label;
            }
        }
    }

    static void Open(const Switch& s, const CShaderInstruction& il, const CShaderInstruction& label,
                     CILEmitter& emit)
    {
        if (s.Runs().hasOtherBreaks) {
            emit.Op(Op::Switch).SrcOf(il, 0);
            emit.Op(Op::Default);
        } else if (!s.isConstant && label.GetHeader().opcode == Op::Case) {
            emit.Op(Comparing(Op::IfCompareUInt, ILComparison::Equal)).SrcOf(il, 0).SrcOf(label, 0);
        }
    }

    static void Close(const Switch& s, const CShaderInstruction& il, CILEmitter& emit)
    {
        emit.InPlaceOf(il);
        if (s.Runs().hasOtherBreaks)
            emit.Op(Op::EndSwitch);
        else if (!s.isConstant && s.chosen.label != kNone)
            emit.Op(Op::EndIf);
    }

    static constexpr uint32_t kLoop = kNone;
    static constexpr uint32_t kBranch = kNone - 1;

    CShaderILFunction& function_;
    Array<Switch> switches_; // in the order of the program
    bool isNeeded_ = false;
};

} // namespace

ErrorCode FoldConstantSwitches(SShaderILState& program)
{
    return ForEachFunction(
        program, [&program](CShaderILFunction& function) { return SwitchFolder(function).Run(program); });
}

} // namespace OXA
