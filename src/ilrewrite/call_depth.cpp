// The hardware has room for so many return addresses: a call that would need one more is passed over. Only
// programs that can get there count their calls.
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

// Guard compares after it has added the new call, so the 32nd open call still runs and the 33rd
// does not.
constexpr uint32_t kMostCalls = 32;

// A call of a function that only calls on, see ILFunctionKind::Forwarder, is counted there.
bool IsCounted(SShaderILState& program, const CShaderInstruction& il)
{
    if (il.GetHeader().opcode == ILOpcode::InterfaceCall)
        return true;
    if (il.GetHeader().opcode != ILOpcode::Call)
        return false;
    // A label for which no subroutine is found counts as a call too.
    const CShaderILFunction* callee = program.FindFunction(ILFunctionKind::Subroutine, il.GetLabel());
    return !callee || callee->Kind() != ILFunctionKind::Forwarder;
}

// Fills CallGraph::mayCall. Only functions that some ways reach with calls to spare, and others without, have
// to count.
ErrorCode FindCallers(SShaderILState& program, bool& mustCount)
{
    Array<CShaderILFunction*> reached; // by so many calls
    ErrorCode status = ForEachFunction(program, [&reached](CShaderILFunction& function) {
        const bool isStart =
            function.Kind() == ILFunctionKind::Main || function.Kind() == ILFunctionKind::Entry;
        return isStart ? reached.PushBack(&function) : ErrorCode::Success;
    });
    // Each round handles the functions that exactly this many counted calls lead to. The fixed
    // number of rounds, 0 to 32, also brings recursion to an end.
    for (uint32_t calls = 0; calls <= kMostCalls && Ok(status); ++calls) {
        Array<CShaderILFunction*> next;
        // The size is read anew on each turn, because callees that cost no call are appended to
        // this same list and belong to the same round.
        for (uint32_t i = 0; i < reached.Size(); ++i) {
            CShaderILFunction::CallGraph& own = reached[i]->Calls();
            // Expands a function once a round, however many callers it has, and stops uncounted
            // calls that go in a circle. What stays in callsAbove is the highest round that
            // reached the function.
            if (std::exchange(own.callsAbove, calls) == calls)
                continue;
            const bool mayCall = calls < kMostCalls;
            for (CShaderILFunction* callee : own.callees) {
                const bool isCounted =
                    callee->Kind() != ILFunctionKind::Forwarder && callee->Kind() != ILFunctionKind::Shared;
                // A function that calls itself and is first reached in round 1 has mayCall set by
                // round 32, where no call is left. The same code then needs both answers, which
                // only a counter can give.
                mustCount |= isCounted && own.mayCall && !mayCall;
                Merge(status, (isCounted ? next : reached).PushBack(callee));
            }
            own.mayCall |= mayCall;
        }
        reached = std::move(next);
    }
    return status;
}

// The number of open calls lies in x of one temporary that all functions use, so Begin has to run
// before any guarded call.
class CallCounter
{
public:
    explicit CallCounter(uint32_t counter)
        : write_(ILRegister::Temporary, counter, SShaderWriteMask::X),
          read_(ILRegister::Temporary, counter, SShaderSwizzle::XXXX)
    {
    }

    void Begin(CILEmitter& emit) const { emit.Op(ILOpcode::Move).Dst(write_).Src(ILImmediate(0)); }

    void Guard(CShaderInstructionList& old, uint32_t call, CILEmitter& emit) const
    {
        emit.InPlaceOf(*old.GetInstruction(call));
        Add(1, emit);
        emit.Op(Comparing(ILOpcode::IfCompareInt, ILComparison::LessEqual))
            .Src(read_)
            .Src(ILImmediate(kMostCalls));
        emit.Move(old, call);
        emit.Op(ILOpcode::EndIf);
        // Stands behind the EndIf so that a call passed over gives its count back too. Adding
        // UINT32_MAX wraps around and takes one away: 33 becomes 32.
        Add(UINT32_MAX, emit);
    }

private:
    void Add(uint32_t value, CILEmitter& emit) const
    {
        emit.Op(ILOpcode::AddInt).Dst(write_).Src(read_).Src(ILImmediate(value));
    }

    SShaderDestinationRegisterToken write_;
    SShaderSourceRegisterToken read_;
};

} // namespace

ErrorCode GuardCallDepth(SShaderILState& program)
{
    const CShaderILFunction* const main = program.GetMainFunction();
    // Reads the call graph, which must be up to date by now.
    if (!main->Calls().reachesRecursion && main->Calls().depthBelow < kMostCalls)
        return ErrorCode::Success;
    bool mustCount = false;
    ErrorCode status = FindCallers(program, mustCount);
    if (!Ok(status))
        return status;
    // The 0 is never used as a register, since Begin and Guard are reached only with mustCount.
    const CallCounter counter(mustCount ? DeclareNewTemporary(program) : 0);
    status = ForEachFunction(program, [&](CShaderILFunction& function) {
        return RewriteFunction(program, function, [&](CShaderInstructionList& old, CILEmitter& emit) {
            if (&function == main && mustCount)
                counter.Begin(emit);
            // A counted call is guarded, moved as it is, or left out. It is left out where mayCall
            // is false: in a plain chain, the function behind 32 calls loses its own calls without
            // any counter.
            for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i)
                if (const bool isCounted = IsCounted(program, *old.GetInstruction(i));
                    isCounted && mustCount && function.Calls().mayCall)
                    counter.Guard(old, i, emit);
                else if (!isCounted || function.Calls().mayCall)
                    emit.Move(old, i);
        });
    });
    // Calls may have been left out, so the graph is built again for whoever reads it next.
    return Ok(status) ? BuildCallGraph(program) : status;
}

} // namespace OXA
