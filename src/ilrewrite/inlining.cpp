// Puts the bodies of functions in the place of their calls. Their one return stands at their end, so that a
// body without it and without its label is a block like any other.
#include "ilrewrite/inlining.h"

#include "ilrewrite/functions.h"
#include "ilrewrite/jump_labels.h"
#include "ilrewrite/rewrites.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr int64_t kCallCost = 4; // instructions that a call takes
constexpr int64_t kBudget = 512; // instructions of a program that grows by its choice
// Long functions gain little from losing their calls, as do those that go on calling others. Where each calls
// the next one twice, the program would double with each step, and fill all that is allowed.
constexpr uint32_t kLongFunction = 64;
constexpr int64_t kMostLongCopies = 2048; // instructions of such functions

struct Callee
{
    int64_t size = 0;
    uint32_t sites = 0;      // that are still to be replaced
    bool keepsCalls = false; // of functions that would have made the program too long
    bool losesCalls = false;
    bool moves = false; // to its only call
};

bool IsInlinable(const CShaderILFunction& function)
{
    const CShaderILFunction::CallGraph& calls = function.Calls();
    const auto isBody = [](const CShaderILFunction* callee) {
        return callee->Kind() == ILFunctionKind::InterfaceBody;
    };
    return function.Kind() == ILFunctionKind::Subroutine && !calls.recursive &&
           (calls.callSites < 2 || std::ranges::none_of(calls.callees, isBody));
}

class Inliner
{
public:
    Inliner(SShaderILState& program, ILInlining inlining)
        : program_(program), functions_(*program.functions[0]), inlining_(inlining),
          mostCopies_(
              std::min(SInliningLimits::mostCopies, inlining == ILInlining::Budgeted ? kBudget : INT64_MAX))
    {
    }

    ErrorCode Run()
    {
        ErrorCode status = callees_.Resize(functions_.Size());
        if (Ok(status))
            status = FindLabels();
        if (Ok(status))
            status = OrderFunctions();
        if (inlining_ != ILInlining::Budgeted || !Ok(status))
            return Ok(status) ? InlineCalls() : status;
        // A function with one caller moves there, whatever its size.
        for (uint32_t i = 0; i < functions_.Size(); ++i)
            callees_[i].sites = functions_.GetFunction(i)->Calls().callSites == 1;
        status = InlineCalls();
        if (Ok(status))
            status = BuildCallGraph(program_);
        if (Ok(status))
            status = ChooseBySize();
        return Ok(status) ? InlineCalls() : status;
    }

private:
    ErrorCode FindLabels()
    {
        return ForEachFunction(program_, [this](CShaderILFunction& function) {
            return ForEachInstruction(function, [this](const CShaderInstruction& il) {
                return IsJump(il.GetHeader().opcode) ? labels_.NoteUsed(il.GetLabel()) : ErrorCode::Success;
            });
        });
    }

    // Callees stand before their callers, except on cycles.
    ErrorCode OrderFunctions()
    {
        struct Visit
        {
            CShaderILFunction* function;
            uint32_t next = 0;
        };
        Array<bool> isFound;
        Array<Visit> open;
        ErrorCode status = isFound.Resize(functions_.Size());
        if (Ok(status))
            status = open.PushBack({functions_.GetFunction(0)});
        while (!open.Empty() && Ok(status)) {
            Visit& visit = open.Back();
            const Array<CShaderILFunction*>& callees = visit.function->Calls().callees;
            if (visit.next == callees.Size()) {
                status = order_.PushBack(open.PopBack().function);
                continue;
            }
            CShaderILFunction* callee = callees[visit.next++];
            if (callee->Kind() > ILFunctionKind::Forwarder || std::exchange(isFound[callee->Index()], true))
                continue;
            status = open.PushBack({callee});
        }
        return status;
    }

    ErrorCode InlineCalls()
    {
        ErrorCode status = FindCallers();
        for (CShaderILFunction* function : order_) {
            if (!Ok(status))
                break;
            const Callee& own = callees_[function->Index()];
            if (own.losesCalls && !own.moves)
                status = RewriteFunction(program_, *function,
                                         [this, function](CShaderInstructionList& old, CILEmitter& emit) {
                                             Expand(*function, old, emit);
                                         });
        }
        return status;
    }

    ErrorCode FindCallers()
    {
        for (Callee& callee : callees_)
            callee.moves = callee.losesCalls = false;
        for (CShaderILFunction* function : order_) {
            const ErrorCode status = ForEachInstruction(*function, [&](const CShaderInstruction& il) {
                if (const CShaderILFunction* callee = FindCallee(il)) {
                    callees_[function->Index()].losesCalls = true;
                    callees_[callee->Index()].moves = callee->Calls().callSites == 1;
                }
                return ErrorCode::Success;
            });
            if (!Ok(status))
                return status;
        }
        return ErrorCode::Success;
    }

    // Null for what stays a call.
    CShaderILFunction* FindCallee(const CShaderInstruction& il)
    {
        if (il.GetHeader().opcode != ILOpcode::Call)
            return nullptr;
        CShaderILFunction* callee = program_.FindFunction(ILFunctionKind::Subroutine, il.GetLabel());
        const bool isWanted =
            callee && (inlining_ == ILInlining::All ? callee->Kind() == ILFunctionKind::Subroutine
                                                    : IsInlinable(*callee));
        return isWanted && (inlining_ != ILInlining::Budgeted || callees_[callee->Index()].sites != 0)
                   ? callee
                   : nullptr;
    }

    // What has its only call here moves at once to where it stays, with all that moves there: in a long chain
    // of calls, each function would otherwise carry along those below it.
    void Expand(CShaderILFunction& function, CShaderInstructionList& old, CILEmitter& emit)
    {
        struct Body
        {
            CShaderILFunction* function;
            CShaderInstructionList* instructions;
            uint32_t next = 0;
        };
        Array<Body> open;
        emit.Check(open.PushBack({&function, &old}));
        while (emit && !open.Empty()) {
            Body& body = open.Back();
            Callee& own = callees_[body.function->Index()];
            if (body.next == body.instructions->GetInstructionCount()) {
                const Body done = open.PopBack();
                if (open.Empty())
                    break;
                callees_[open.Back().function->Index()].keepsCalls |= own.keepsCalls;
                emit.Check(RewriteFunction(program_, *done.function, LeaveFrame));
                continue;
            }
            const uint32_t at = body.next++;
            const CShaderInstruction& il = *body.instructions->GetInstruction(at);
            if (open.Size() > 1 && IsFrame(il))
                continue;
            CShaderILFunction* const callee = FindCallee(il);
            CShaderInstructionList* const instructions = callee ? callee->GetInstructions() : nullptr;
            if (callee && !instructions)
                emit.Check(ErrorCode::OutOfMemory);
            else if (callee && callees_[callee->Index()].moves)
                emit.Check(open.PushBack({callee, instructions}));
            else if (!callee || !Copy(*callee, *instructions, own, emit))
                emit.Move(*body.instructions, at);
        }
    }

    // Whether the function's instructions stand in the place of a call now.
    bool Copy(const CShaderILFunction& function, const CShaderInstructionList& instructions, Callee& caller,
              CILEmitter& emit)
    {
        Callee& callee = callees_[function.Index()];
        const uint32_t count = instructions.GetInstructionCount();
        if (!MayCopy(function, count)) {
            caller.keepsCalls = true;
            return false;
        }
        caller.keepsCalls |= callee.keepsCalls;
        if (inlining_ == ILInlining::Budgeted)
            --callee.sites;
        HashMap<uint32_t, uint32_t> labels;
        for (uint32_t i = 0; emit && i < count; ++i) {
            const CShaderInstruction& il = *instructions.GetInstruction(i);
            if (IsFrame(il))
                continue;
            emit.Copy(il);
            if (IsJump(il.GetHeader().opcode))
                Rename(labels, emit);
        }
        return true;
    }

    // A jump stays within its copy of the function.
    void Rename(HashMap<uint32_t, uint32_t>& labels, CILEmitter& emit)
    {
        CShaderInstruction* jump = emit.Last();
        if (!jump)
            return;
        const uint32_t old = jump->GetLabel();
        if (!labels.Find(old))
            emit.Check(labels.Insert(old, labels_.Take()));
        if (emit)
            jump->SetLabel(*labels.Find(old));
    }

    static bool IsFrame(const CShaderInstruction& il)
    {
        const ILOpcode opcode = il.GetHeader().opcode;
        return opcode == ILOpcode::Label || opcode == ILOpcode::Return;
    }

    // Counts the instructions if they may be copied. What was chosen by its size may have grown since.
    bool MayCopy(const CShaderILFunction& callee, uint32_t count)
    {
        const bool isSafe = inlining_ == ILInlining::Safe;
        const bool isLong = isSafe && count > kLongFunction;
        if (copies_ + count > mostCopies_ || (isLong && longCopies_ + count > kMostLongCopies) ||
            (isSafe && callees_[callee.Index()].keepsCalls))
            return false;
        copies_ += count;
        longCopies_ += isLong ? count : 0;
        return true;
    }

    // Of a function that nothing calls any more.
    static void LeaveFrame(CShaderInstructionList& old, CILEmitter& emit)
    {
        for (uint32_t i = 0; i < old.GetInstructionCount(); ++i)
            if (const CShaderInstruction* il = old.GetInstruction(i); il && IsFrame(*il))
                emit.Move(old, i);
    }

    // The smallest first, and of several the last one, as long as the program stays within its budget. The
    // last call that goes takes the function with it.
    ErrorCode ChooseBySize()
    {
        Array<CShaderILFunction*> candidates;
        int64_t total = 0;
        for (uint32_t i = functions_.Size(); i-- > 0;) {
            CShaderILFunction* function = functions_.GetFunction(i);
            callees_[i] = {};
            if (!function->Calls().reachable)
                continue;
            CShaderInstructionList* instructions = function->GetInstructions();
            if (!instructions)
                return ErrorCode::OutOfMemory;
            callees_[i].size = instructions->GetInstructionCount();
            total += callees_[i].size;
            if (function->Calls().callSites != 0 && IsInlinable(*function))
                if (const ErrorCode status = candidates.PushBack(function); !Ok(status))
                    return status;
        }
        std::ranges::sort(candidates, {}, [this](const CShaderILFunction* function) {
            return std::pair(callees_[function->Index()].size, ~function->Index());
        });
        for (const CShaderILFunction* function : candidates) {
            Callee& callee = callees_[function->Index()];
            const int64_t growth = callee.size - kCallCost;
            if (total >= kBudget || total + growth > kBudget)
                break;
            uint32_t left = function->Calls().callSites;
            for (; left >= 2 && total + growth <= kBudget; --left, ++callee.sites)
                total += growth;
            if (left == 1) {
                total -= kCallCost;
                ++callee.sites;
            }
        }
        return ErrorCode::Success;
    }

    SShaderILState& program_;
    CShaderILFunctionList& functions_;
    const ILInlining inlining_;
    const int64_t mostCopies_; // instructions
    FreeLabels labels_;
    Array<CShaderILFunction*> order_;
    Array<Callee> callees_;  // by the place of the function
    int64_t copies_ = 0;     // instructions
    int64_t longCopies_ = 0; // of them, those of long functions
};

} // namespace

ErrorCode InlineFunctions(SShaderILState& program, ILInlining inlining)
{
    if (inlining == ILInlining::All && program.GetMainFunction()->Calls().reachesRecursion)
        return Refused();
    const ErrorCode status =
        SInliningLimits::mostCopies != 0 ? Inliner(program, inlining).Run() : ErrorCode::Success;
    return Ok(status) ? BuildCallGraph(program) : status;
}

ErrorCode FindWhetherInlinedIsLarge(SShaderILState& program, bool& isLarge)
{
    int64_t size = 0;
    const ErrorCode status = ForEachFunction(program, [&](CShaderILFunction& function) {
        CShaderInstructionList* instructions = function.GetInstructions();
        if (!instructions)
            return ErrorCode::OutOfMemory;
        const int64_t own = instructions->GetInstructionCount();
        if (&function == program.GetMainFunction())
            size += own;
        else if (function.Kind() <= ILFunctionKind::Forwarder && function.Calls().reachable)
            size += (own - kCallCost) * function.Calls().callSites;
        return ErrorCode::Success;
    });
    isLarge = size > kBudget;
    return status;
}

} // namespace OXA
