// An if whose condition is known goes, and with it the side that never runs.
#include "il/nesting.h"
#include "ilrewrite/constants.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

// Removes each if whose condition is an immediate, together with its else, its end and the side
// that does not run. RemoveDecidedBranches first has DecideILConditions work on the program, then
// looks through each function and rewrites just those with such an if. BranchRemover does this in
// one pass, in which Keeps follows the nesting and tells Run which instructions move to the new
// list.
bool IsDecided(const CShaderInstruction& il)
{
    return il.GetHeader().opcode == ILOpcode::If && il.GetSourceRegister(0).kind == ILRegister::Immediate;
}

class BranchRemover
{
public:
    void Run(CShaderInstructionList& old, CILEmitter& emit)
    {
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i)
            if (const CShaderInstruction& il = *old.GetInstruction(i); Keeps(il, emit))
                emit.Move(old, i);
    }

private:
    bool Keeps(const CShaderInstruction& il, CILEmitter& emit)
    {
        const ILNesting nesting = NestingOf(il.GetHeader().opcode);
        // Ifs in here get no entry in isDecided_, so reaching 0 takes off just the entry of the
        // decided if.
        if (dropped_ != 0) {
            // The other side of the if runs.
            if (dropped_ == 1 && nesting.closes == ILConstruct::If && nesting.opens == ILConstruct::Else) {
                dropped_ = 0;
            } else {
                dropped_ += nesting.All();
                if (dropped_ == 0)
                    isDecided_.PopBack();
            }
            return false;
        }
        if (nesting.opens == ILConstruct::If) {
            const bool isDecided = IsDecided(il);
            emit.Check(isDecided_.PushBack(isDecided));
            // Becomes 1 if the first side never runs. For "if 0, a, else, b, end" this drops a,
            // the else sets it back to 0, b stays, and the end goes.
            dropped_ = isDecided && !PassesTest(il.GetHeader().test, il.GetSourceImmediateValue(0, 0));
            return !isDecided;
        }
        // PopBack is reached only at the end of an undecided if; an else leaves the if open and
        // its entry in place.
        if (nesting.closes != ILConstruct::If || !isDecided_.Back())
            return nesting.closes != ILConstruct::If || nesting.opens == ILConstruct::Else ||
                   !isDecided_.PopBack();
        // The first side ran, so what follows the else is dropped up to the end.
        if (nesting.opens == ILConstruct::Else)
            dropped_ = 1;
        else
            isDecided_.PopBack();
        return false;
    }

    Array<bool> isDecided_; // the ifs that are open
    uint32_t dropped_ = 0;  // constructs that are open in what never runs, that if among them
};

} // namespace

ErrorCode RemoveDecidedBranches(SShaderILState& program, bool& changed, SettledPrograms* settled)
{
    changed = false;
    if (const ErrorCode status = DecideILConditions(program, settled); !Ok(status))
        return status;
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        bool isNeeded = false;
        const ErrorCode status = ForEachInstruction(function, [&](const CShaderInstruction& il) {
            isNeeded |= IsDecided(il);
            return ErrorCode::Success;
        });
        if (!Ok(status) || !isNeeded)
            return status;
        changed = true;
        return RewriteFunction(program, function, [](CShaderInstructionList& old, CILEmitter& emit) {
            // A new remover for each function starts with no open ifs.
            BranchRemover().Run(old, emit);
        });
    });
}

} // namespace OXA
