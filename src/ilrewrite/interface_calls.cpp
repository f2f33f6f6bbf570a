// Calls through interfaces take all bodies that they may reach along. Two changes leave fewer copies:
//
//     a call that all bodies end with follows the call of the bodies instead;
//     one that stands in several places becomes a function of its own.
#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"
#include "ilrewrite/rewrites.h"
#include "support/hash_map.h"

#include <algorithm>

namespace OXA {
namespace {

using Op = ILOpcode;

// The register that holds the client's choice.
bool HasFixedSource(const CShaderInstruction& call) { return !IsChosenAtRunTime(call.GetSourceRegister(0)); }
// Whether both calls are certain to reach the same body. A source that is chosen at run time may
// hold different values in the two places, so such a call does not even equal itself. Testing `a`
// for this is enough, since the sources are equal.
bool IsSameCall(const CShaderInstruction& a, const CShaderInstruction& b)
{
    const SShaderSourceRegisterToken& source = a.GetSourceRegister(0);
    return a.GetLabel() == b.GetLabel() && MethodOf(a) == MethodOf(b) && source == b.GetSourceRegister(0) &&
           HasFixedSource(a) && a.GetSourceImmediateValue(0, 0) == b.GetSourceImmediateValue(0, 0) &&
           (!source.hasIndirectOffset || a.GetSourceIndirectOffset(0) == b.GetSourceIndirectOffset(0));
}

template <class Visit>
ErrorCode ForEachInterfaceCall(SShaderILState& program, Visit visit)
{
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        return ForEachInstruction(function, [&](const CShaderInstruction& il) {
            return il.GetHeader().opcode == Op::InterfaceCall ? visit(il) : ErrorCode::Success;
        });
    });
}

// Where three bodies end with the same call, and that call may reach four others, expanding it
// takes 3 * 4 = 12 copies of those. Behind the call of the three bodies it stands once and takes
// four. This holds only while no other call reaches the three bodies, as that one would lose its
// tail; callers_ keeps track of it.
class TailCallMover
{
public:
    explicit TailCallMover(SShaderILState& program) : program_(program) {}

    ErrorCode Run(bool& changed)
    {
        const CShaderILFunctionList* bodies = program_.FunctionsOf(ILFunctionKind::InterfaceBody).Get();
        if (!bodies)
            return ErrorCode::Success;
        ErrorCode status = callers_.Resize(bodies->Size());
        // The counts must be complete for the whole program before the first function is
        // rewritten: a body that seems to have one caller may have another in a function further
        // on.
        if (Ok(status))
            status = ForEachInterfaceCall(
                program_, [this](const CShaderInstruction& call) { return CountCall(call, 1); });
        return Ok(status) ? ForEachFunction(program_, [&](CShaderILFunction& f) { return Visit(f, changed); })
                          : status;
    }

private:
    // Adds so many callers to each body that the call may reach.
    ErrorCode CountCall(const CShaderInstruction& call, int32_t callers)
    {
        // The counts are unsigned, and adding -1 wraps to one less: 3 becomes 2.
        return ForEachBody(program_, call,
                           [&](const CShaderILFunction& body) { callers_[body.Index()] += callers; });
    }

    // Null unless it stands right in front of the return.
    static const CShaderInstruction* FindTailCall(CShaderILFunction& body)
    {
        CShaderInstructionList* instructions = body.GetInstructions();
        const uint32_t count = instructions ? instructions->GetInstructionCount() : 0;
        // The call has to be the last instruction but one: of five, number 3 counting from 0.
        // Anything between it and the return, even a label, rules it out. Bodies of fewer than two
        // instructions have no tail.
        const CShaderInstruction* call = count >= 2 ? instructions->GetInstruction(count - 2) : nullptr;
        const CShaderInstruction* end = call ? instructions->GetInstruction(count - 1) : nullptr;
        return end && end->GetHeader().opcode == Op::InterfaceBodyReturn &&
                       call->GetHeader().opcode == Op::InterfaceCall
                   ? call
                   : nullptr;
    }

    // Only bodies that no other call reaches can give theirs away.
    const CShaderInstruction* FindCommonTail(const CShaderInstruction& call)
    {
        const CShaderInstruction* common = nullptr;
        bool isCommon = true;
        const ErrorCode status = ForEachBody(program_, call, [&](CShaderILFunction& body) {
            // The first tail becomes the measure and is compared with itself too, so that a single
            // body with a call chosen at run time is refused as well. One body without a tail is
            // enough to refuse all. If no body is reached, `common` stays null.
            const CShaderInstruction* tail = callers_[body.Index()] == 1 ? FindTailCall(body) : nullptr;
            common = common ? common : tail;
            isCommon &= tail && IsSameCall(*tail, *common);
        });
        return Ok(status) && isCommon ? common : nullptr;
    }

    ErrorCode Visit(CShaderILFunction& function, bool& changed)
    {
        // Looks first and rewrites only where there is something to gain, so that `changed` stays
        // as it is for a program without common tails.
        bool isNeeded = false;
        const ErrorCode status = ForEachInstruction(function, [&](const CShaderInstruction& il) {
            isNeeded |= il.GetHeader().opcode == Op::InterfaceCall && FindCommonTail(il);
            return ErrorCode::Success;
        });
        if (!Ok(status) || !isNeeded)
            return status;
        changed = true;
        return RewriteFunction(program_, function, [this](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
                emit.Move(old, i);
                while (TakeTail(emit)) // which may bring another one along
                    ;
            }
        });
    }

    // Writes what all bodies of the last call end with behind that call.
    bool TakeTail(CILEmitter& emit)
    {
        const CShaderInstruction* call = emit.Last();
        const CShaderInstruction* tail =
            call && call->GetHeader().opcode == Op::InterfaceCall ? FindCommonTail(*call) : nullptr;
        if (!tail)
            return false;
        // The copy has to come first, since `tail` points into one of the bodies that RemoveTails
        // rewrites.
        emit.Copy(*tail);
        emit.Check(RemoveTails(*call));
        return true;
    }

    ErrorCode RemoveTails(const CShaderInstruction& call)
    {
        ErrorCode status = ErrorCode::Success;
        bool isFirst = true;
        const ErrorCode found = ForEachBody(program_, call, [&](CShaderILFunction& body) {
            // With three bodies, the target of their tails was counted three times; two calls go
            // and one stays behind the moved call. The count falls to 1, which lets TakeTail go on
            // with the target's own tail. The tail must be read before RemoveTail takes it out.
            if (!std::exchange(isFirst, false)) // all but one of the calls are gone
                Merge(status, CountCall(*FindTailCall(body), -1));
            Merge(status, RemoveTail(body));
        });
        Merge(status, found);
        return status;
    }

    ErrorCode RemoveTail(CShaderILFunction& body)
    {
        return RewriteFunction(program_, body, [](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i = 0; i < old.GetInstructionCount(); ++i)
                if (i + 2 != old.GetInstructionCount())
                    emit.Move(old, i);
        });
    }

    SShaderILState& program_;
    Array<uint32_t> callers_; // by body
};

// Gives a repeated interface call one function, a forwarder, that holds the call, and makes its
// places call that function. A call in three places that may reach four bodies then takes four
// copies instead of twelve. Run collects the calls, creates the forwarders, and only then replaces
// the calls.
class CallWrapper
{
public:
    explicit CallWrapper(SShaderILState& program)
        : program_(program), nextNumber_(program.GetNextFunctionNumber())
    {
    }

    ErrorCode Run(bool& changed)
    {
        bool isNeeded = false;
        ErrorCode status = ForEachInterfaceCall(program_, [&](const CShaderInstruction& call) {
            if (Site* site = places_.Find(KeyOf(call))) {
                site->isRepeated = isNeeded = true;
                // The key leaves out the interface's source, so that calls for different elements
                // of an array meet here. If one differs from the first, or is chosen at run time,
                // the forwarder has to be told which is meant.
                site->isChosen |= !IsSameCall(call, *site->first);
                return ErrorCode::Success;
            }
            return places_.Insert(KeyOf(call), {&call});
        });
        if (!Ok(status) || !isNeeded)
            return status;
        changed = true;
        for (const auto [key, site] : places_)
            if (site.isRepeated && Ok(status))
                status = CreateFunction(site);
        return Ok(status) ? ForEachFunction(program_, [this](CShaderILFunction& f) { return Visit(f); })
                          : status;
    }

private:
    struct Site
    {
        // Points into a function of the program and is valid only until that is rewritten. All
        // forwarders are therefore created before the first Visit.
        const CShaderInstruction* first;
        bool isRepeated = false;
        bool isChosen = false; // the calls are for several interfaces of an array
        uint32_t choice = 0;   // the temporary that says for which
        RefPtr<CShaderILFunction> function = {};
    };
    static uint64_t KeyOf(const CShaderInstruction& call)
    {
        // Label 3 and method 2 give 0x0000000300000002. The label is widened before the shift, as
        // 32 bits cannot be shifted by 32.
        return uint64_t{call.GetLabel()} << 32 | MethodOf(call);
    }

    ErrorCode CreateFunction(Site& site)
    {
        const uint32_t number = nextNumber_++;
        site.function = CShaderILFunction::Create(program_.version, ILFunctionKind::Forwarder, number,
                                                  program_.GetMainFunction()->Locations());
        CShaderInstructionList* body = site.function ? site.function->GetInstructions() : nullptr;
        if (!body)
            return ErrorCode::OutOfMemory;
        CILEmitter emit(*body, program_.version);
        emit.InPlaceOf(*site.first);
        WriteWithLabel(Op::Label, number, emit);
        if (site.isChosen)
            CallChosen(site, emit);
        else
            emit.Copy(*site.first);
        emit.Op(Op::Return);
        // The emitter keeps its failures, so one test at the end is enough; an incomplete function
        // is not added to the program.
        return emit ? program_.AddFunction(site.function) : emit.Status();
    }

    void CallChosen(Site& site, CILEmitter& emit)
    {
        site.choice = DeclareNewTemporary(program_);
        CILStep call = emit.Op(Op::InterfaceCall);
        // The calls of a site agree in label and method, so those can come from the first. Source
        // 0 is what differs, and it arrives in the temporary that Visit fills in front of each
        // call.
        call.Src({ILRegister::Temporary, site.choice}).SrcOf(*site.first, 1);
        if (call.Get())
            call.Get()->SetLabel(site.first->GetLabel());
    }

    static void WriteWithLabel(Op opcode, uint32_t label, CILEmitter& emit)
    {
        const CILStep step = emit.Op(opcode);
        if (step.Get())
            step.Get()->SetLabel(label);
    }

    ErrorCode Visit(CShaderILFunction& function)
    {
        // A forwarder holds the very call that is being replaced. Rewritten like the others, it
        // would call itself without end.
        if (function.Kind() == ILFunctionKind::Forwarder)
            return ErrorCode::Success;
        return RewriteFunction(program_, function, [this](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
                const CShaderInstruction& il = *old.GetInstruction(i);
                const Site* site =
                    il.GetHeader().opcode == Op::InterfaceCall ? places_.Find(KeyOf(il)) : nullptr;
                // Calls that stand in one place only have a site but no function, and are moved
                // unchanged.
                if (site && site->function) {
                    emit.InPlaceOf(il);
                    // The source is read at the place of the original call, where an index chosen
                    // at run time has its right value.
                    if (site->isChosen)
                        emit.Op(Op::Move).Dst({ILRegister::Temporary, site->choice}).SrcOf(il, 0);
                    WriteWithLabel(Op::Call, site->function->Number(), emit);
                } else {
                    emit.Move(old, i);
                }
            }
        });
    }

    SShaderILState& program_;
    uint32_t nextNumber_;
    HashMap<uint64_t, Site> places_; // by interface and method
};

// How many instructions the calls of a function copy. Each body takes further copies along, of `growth`
// instructions.
ErrorCode CountCopied(SShaderILState& program, CShaderILFunction& caller, const Array<uint64_t>& growth,
                      uint64_t& copied)
{
    copied = 0;
    return ForEachInstruction(caller, [&](const CShaderInstruction& il) {
        if (il.GetHeader().opcode != Op::InterfaceCall)
            return ErrorCode::Success;
        return ForEachBody(program, il, [&](const CShaderILFunction& body) {
            // A body of 10 instructions without calls has a growth of 0. One of 20 that calls it
            // twice grows by 20, and a function that calls that one twice copies 2 * (20 + 20) =
            // 80. The growth of the bodies must be known before their callers are counted.
            copied += body.Length() + growth.Get(body.Index());
        });
    });
}

// Gigabytes would go before the compile ends in any other way. Copies have copies of what they call: a few
// functions that call others twice each may have millions of them.
ErrorCode CheckCopies(SShaderILState& program)
{
    Array<CShaderILFunction*> callers; // callees come first
    ErrorCode status = ForEachFunction(program, [&callers](CShaderILFunction& function) {
        return function.Calls().reachable ? callers.PushBack(&function) : ErrorCode::Success;
    });
    std::ranges::sort(callers, {}, [](const CShaderILFunction* f) { return f->Calls().depthBelow; });

    Array<uint64_t> growth; // by body
    uint64_t copied = 0;    // of all functions that stay where they are
    for (CShaderILFunction* caller : callers) {
        uint64_t own = 0;
        Merge(status, CountCopied(program, *caller, growth, own));
        // One that may come back to itself is copied nowhere: calls of it fail later.
        if (caller->Kind() == ILFunctionKind::InterfaceBody && !caller->Calls().recursive)
            Merge(status, growth.SetAt(caller->Index(), own));
        else
            copied += own;
        // Tested after each caller and not just at the end: where 70 bodies each call the next one
        // twice, the sum would wrap around 64 bits and could look small again.
        Merge(status, AcceptIf(std::max(own, copied) <= kMostCopiedInstructions));
        if (!Ok(status))
            break;
    }
    return status;
}

} // namespace

ErrorCode SimplifyInterfaceCalls(SShaderILState& program)
{
    bool changed = false;
    // Tails go first: the wrapper turns repeated interface calls into plain ones, which
    // FindTailCall does not recognise. A call that has moved out of several bodies may also stand
    // only once by then and need no forwarder.
    ErrorCode status = TailCallMover(program).Run(changed);
    if (Ok(status))
        status = CallWrapper(program).Run(changed);
    // CheckCopies relies on the graph for reachability, depth and recursion, and both steps change
    // who calls whom. If neither changed anything, the graph that the program came with is used,
    // so it has to be up to date on entry.
    if (Ok(status) && changed)
        status = BuildCallGraph(program);
    return Ok(status) ? CheckCopies(program) : status;
}

} // namespace OXA
