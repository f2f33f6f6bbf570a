// The subroutines that the phases of a hull shader share. Each program of the kernel gets those that it may
// call: others may use registers that it doesn't have.
#pragma once

#include "il/program.h"

namespace OXA {

class HullSubroutines
{
public:
    // Outlives this, and is complete.
    explicit HullSubroutines(CShaderInstructionList& all) : all_(all) {}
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

    CShaderInstructionList& all_;
    Array<Subroutine> subroutines_; // by their labels
};

} // namespace OXA
