// The subroutines that the phases of a hull shader share. Each program of the kernel gets those that it may
// call: others may use registers that it doesn't have.
#pragma once

#include "il/il_state.h"

namespace OXA {

class HullSubroutines
{
public:
    // Both outlive this, and are complete. The declarations are those that all phases share.
    HullSubroutines(CShaderInstructionList& all, const SShaderILState& declared)
        : all_(all), declared_(declared)
    {
    }
    ErrorCode Initialize();

    // Their instructions, in the order of the client.
    ErrorCode FindCalled(const CShaderInstructionList& program, Array<CShaderInstruction*>& called);

private:
    struct Subroutine
    {
        ILOpcode label;
        uint32_t number;
        uint32_t begin, end;
        bool isCalled;
    };

    ErrorCode NoteCall(const CShaderInstruction& call, Array<Subroutine*>& called);
    ErrorCode Note(ILOpcode label, uint32_t number, Array<Subroutine*>& called);

    CShaderInstructionList& all_;
    const SShaderILState& declared_;
    Array<Subroutine> subroutines_; // by their labels
    Array<uint32_t> written_;       // the body with code for each that is a copy, counted from 1
};

} // namespace OXA
