// The hardware has room for so many return addresses: a call that would need one more is passed over. Only
// programs that can get there count their calls.
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

constexpr uint32_t kMostCalls = 32;

// A call of a function that only calls on, see ILFunctionKind::Forwarder, is counted there.
bool IsCounted(SShaderILState& program, const CShaderInstruction& il)
{
    if (il.GetHeader().opcode == ILOpcode::InterfaceCall)
        return true;
    if (il.GetHeader().opcode != ILOpcode::Call)
        return false;
    const CShaderILFunction* callee = program.FindFunction(ILFunctionKind::Subroutine, il.GetLabel());
    return !callee || callee->Kind() != ILFunctionKind::Forwarder;
}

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
    if (!main->Calls().reachesRecursion && main->Calls().depthBelow < kMostCalls)
        return ErrorCode::Success;
    const CallCounter counter(DeclareNewTemporary(program));
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        return RewriteFunction(program, function, [&](CShaderInstructionList& old, CILEmitter& emit) {
            if (&function == main)
                counter.Begin(emit);
            for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i)
                if (IsCounted(program, *old.GetInstruction(i)))
                    counter.Guard(old, i, emit);
                else
                    emit.Move(old, i);
        });
    });
}

} // namespace OXA
