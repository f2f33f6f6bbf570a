// Writes rounds of a loop one behind the other.
#pragma once

#include "ilrewrite/emitter.h"
#include "ilrewrite/loop_analysis.h"

namespace OXA {

// One number of a temporary.
struct ILComponent
{
    uint32_t temporary;
    uint32_t component;

    operator SShaderDestinationRegisterToken() const
    {
        return {ILRegister::Temporary, temporary, 1u << component};
    }
    operator SShaderSourceRegisterToken() const
    {
        return {ILRegister::Temporary, temporary, SShaderSwizzle::Replicate(component)};
    }
};

inline void CopyInstructions(const CShaderInstructionList& old, uint32_t first, uint32_t end,
                             CILEmitter& emit)
{
    for (uint32_t i = first; emit && i < end; ++i)
        emit.Copy(*old.GetInstruction(i));
}

class CILLoopRounds
{
public:
    CILLoopRounds(const CShaderInstructionList& old, const CILLoopAnalysis& loop)
        : counter({loop.Counter().reg, loop.Counter().component}), old_(old), loop_(loop)
    {
    }

    const ILComponent counter;

    // What loops that count by themselves do in front of the first one.
    void Begin(CILEmitter& emit) const
    {
        if (loop_.isCounted)
            emit.Op(ILOpcode::MoveInt).Dst(counter).Src(ILImmediate(loop_.Counter().start.value));
    }
    // Up to the exit that asks the counter.
    void WriteTest(CILEmitter& emit) const { CopyInstructions(old_, loop_.open + 1, loop_.firstExit, emit); }
    // Without that exit.
    void WriteRound(CILEmitter& emit) const
    {
        WriteTest(emit);
        CopyInstructions(old_, loop_.firstExit + 1, loop_.close, emit);
        if (loop_.isCounted)
            emit.Op(ILOpcode::AddInt).Dst(counter).Src(counter).Src(ILImmediate(loop_.Counter().step));
    }

private:
    const CShaderInstructionList& old_;
    const CILLoopAnalysis& loop_;
};

} // namespace OXA
